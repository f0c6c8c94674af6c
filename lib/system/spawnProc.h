// Starting programs through the hypervisor kernel.
#pragma once

#include <cstdint>

extern "C" {

// As pipe(); neither end is passed on to programs.
int SpawnProc_CreatePipe(int descriptors[2]);

// Starts the program at argv[0] and returns the kernel's status, with errno when it names an error;
// elsewhere than on the hypervisor the call is refused. A NULL environment is the process's own.
// With a NULL `pid` nobody learns the new process's id. The meaning of the numbered arguments is
// the kernel's.
uint32_t SpawnProc_Spawn(char* const* argv, char* const* envp, int32_t argument3, void* argument4,
                         uint32_t argument5, uint32_t argument6, uint32_t argument7,
                         uint32_t unused, int32_t* pid);
}
