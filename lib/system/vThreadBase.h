// What every thread knows of itself, whoever started it: its identity, its name and whether it is
// in a signal handler.
#pragma once

#include <cstdint>

typedef uint64_t VThreadID;

extern "C" {

VThreadID VThreadBase_CurID(void);
// As the kernel numbers it; also right in a child after fork().
int64_t VThreadBase_GetKernelID(void);

// Names of at most 31 bytes. A thread without one is called "host-" and its kernel id.
const char* VThreadBase_CurName(void);
void VThreadBase_SetName(const char* name);
void VThreadBase_SetNamePrefix(const char* prefix);  // adds the kernel id
void VThreadBase_ForgetSelf(void);

// Called with TRUE on the way into a signal handler and with FALSE on the way out.
void VThreadBase_SetIsInSignal(bool isInSignal);
bool VThreadBase_IsInSignal(void);
}
