// Starting programs, as daemons or as children.
//
// Descriptors 0, 1 and 2 and those in `keepFds` are passed on to the program; all others are closed
// in it, signals and timers are reset. Argument lists end with NULL.
#pragma once

#include <cstddef>
#include <cstdint>

// What Hostinfo_Daemonize does otherwise than usual.
enum HostinfoDaemonizeFlags : uint32_t {
    HOSTINFO_DAEMONIZE_KEEP_DIRECTORY = 0x1,  // instead of changing to "/"
    HOSTINFO_DAEMONIZE_KEEP_SESSION = 0x2,    // also keeps standard input, output and error
    HOSTINFO_DAEMONIZE_EXIT = 0x4,            // the calling process ends after a success
    HOSTINFO_DAEMONIZE_LOCK_PID_FILE = 0x8,   // for as long as the daemon runs
};

extern "C" {

// Starts the program at `path` and returns when it runs. Its process id goes to the file `pidPath`,
// which may be NULL. FALSE with errno when the program couldn't be started, and the file is gone
// then, unless another daemon holds it.
bool Hostinfo_Daemonize(const char* path, char* const* arguments, uint32_t flags,
                        const char* pidPath, const int* keepFds, size_t numKeepFds);

// Starts a program, which is looked up in PATH. Without `wait` 0, else its wait status as from
// waitpid(), with exit status 127 when it couldn't be run. -1 after a failure, 1 without a path.
int Hostinfo_Execute(const char* path, char* const* arguments, bool wait, const int* keepFds,
                     size_t numKeepFds);

// Gives a freshly forked child the state of a new process. 0, or -1 with errno when the limit of
// its address space couldn't be raised.
int Hostinfo_ResetProcessState(const int* keepFds, size_t numKeepFds);
}
