// Whether the hypervisor kernel's system calls are those that the library was built for.
#pragma once

#include <cstddef>

extern "C" {

// TRUE once the check has passed; it isn't repeated then. FALSE, without any call, on hosts that
// don't run on the hypervisor kernel.
//
// What went wrong goes into the caller's buffer, or without one to standard error. With exitOnError
// a failed check ends the process.
bool MlbSyscall_Init(bool exitOnError, char* errorText, size_t size);
}
