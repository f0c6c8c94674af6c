// A hypervisor kernel that locks files as they are opened, for all processes of this machine.
#pragma once

#include "support/hypervisorHost.h"

class LockingKernel {
public:
    LockingKernel() : mHost(&table) {}

private:
    static int Open(const char* path, int flags, uint32_t lock, mode_t mode);

    static const KernelInterface table;
    HypervisorHost mHost;
};
