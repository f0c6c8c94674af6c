// Makes the library take itself to run on the hypervisor while the object lives.
#pragma once

#include "platform/kernel.h"

class HypervisorHost {
public:
    // Without a table the kernel refuses every call.
    explicit HypervisorHost(const KernelInterface* kernel = nullptr) {
        Kernel_Install(kernel);
        Kernel_SetHost(KernelHost::Hypervisor);
    }
    ~HypervisorHost() {
        Kernel_SetHost(KernelHost::Detected);
        Kernel_Install(nullptr);
    }
    HypervisorHost(const HypervisorHost&) = delete;
    HypervisorHost& operator=(const HypervisorHost&) = delete;
};
