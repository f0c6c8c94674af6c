// Identifiers of 16 bytes, and that of the host.
//
// Texts returned are new and freed by the caller. All functions may be called from any thread.
#pragma once

#include <cstdint>

extern "C" {

// "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff"
char* UUID_ConvertToText(const uint8_t id[16]);

// The identity of this host, the same for as long as the process lives.
char* UUID_GetHostUUID();
// One made of the host's hardware address or, when it has none, its name.
char* UUID_ProperHostUUID();
}
