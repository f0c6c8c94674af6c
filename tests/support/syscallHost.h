// Answers the hypervisor kernel's system calls while the object lives. One at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "support/hypervisorHost.h"

class SyscallHost {
public:
    // Gets the number and the arguments; returns the kernel's status.
    using Answer = std::function<uint32_t(uint32_t number, const uint64_t* arguments)>;

    explicit SyscallHost(Answer answer) : mHost(&table) {
        current = std::move(answer);
    }

    // What the kernel reports as its error number from here on.
    static inline int32_t errorNumber = 0;

private:
    static uint32_t Call(uint32_t number, const uint64_t* arguments, int32_t* error) {
        *error = errorNumber;
        return current(number, arguments);
    }

    static inline Answer current;
    static constexpr KernelInterface table = {.Syscall = Call};
    HypervisorHost mHost;
};

// What an argument of a system call points to.
template <typename T>
T* ArgumentAt(uint64_t address) {
    return reinterpret_cast<T*>(address);
}
