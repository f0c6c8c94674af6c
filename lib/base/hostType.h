// Which kind of host the process runs on, and the clocks.
#pragma once

#include <cstdint>

extern "C" {

// TRUE on the hypervisor kernel's own host type. It decides between the kernel's path and the
// plain Linux one all over the library; what the kernel is asked is in platform/kernel.h, which
// also lets a test choose the answer.
bool HostType_OSIsMlb();

// TRUE on a simulated hypervisor host, known by a marker file.
bool HostType_OSIsSimulator();

// The monotonic clock, in nanoseconds.
uint64_t Hostinfo_SystemTimerNS();

// The time of day, in microseconds since 1970.
void Hostinfo_GetTimeOfDay(int64_t* microseconds);
}
