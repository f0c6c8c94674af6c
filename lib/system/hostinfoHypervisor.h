// Whether the process runs in a virtual machine, and of which hypervisor.
//
// Any thread may call. On a host where a question makes no sense the answer is FALSE, 0 or NULL.
// Texts returned are new and freed by the caller.
#pragma once

#include <cstdint>

extern "C" {

// What the hypervisor calls itself: 12 bytes, followed by zeros up to 16.
char* Hostinfo_HypervisorCPUIDSig();
// Which interface it offers: 4 bytes, followed by zeros up to 8.
char* Hostinfo_HypervisorInterfaceSig();
void Hostinfo_LogHypervisorCPUID();

bool Hostinfo_HyperV();
bool Hostinfo_TouchXen();  // a paravirtual guest of it
bool Hostinfo_TouchVirtualPC();

// These ask our own hypervisor over its guest channel.
bool Hostinfo_TouchBackDoor();
bool Hostinfo_NestingSupported();
bool Hostinfo_VCPUInfoBackdoor(uint32_t bit);
uint32_t Hostinfo_GetNestedBuildNum();
}
