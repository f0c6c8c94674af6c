#include "platform/kernel.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/ioctl.h>

#include <atomic>

namespace {

constexpr uint32_t statusNotSupported = 0xBAD0020;

uint32_t RefuseSyscall(uint32_t, const uint64_t*, int32_t*) {
    return statusNotSupported;
}

int RefuseIoctl(int descriptor, uint32_t command, void* argument) {
    if (command == IOCTLCMD_SCSI) {  // Linux has it, too, and sees by itself what isn't for it
        return ioctl(descriptor, command, argument);
    }
    errno = ENOTTY;
    return -1;
}

int OpenWithoutLock(const char* path, int flags, uint32_t, mode_t mode) {
    return open(path, flags, mode);
}

const KernelInterface absentKernel = {
    .Syscall = RefuseSyscall,
    .Ioctl = RefuseIoctl,
    .Open = OpenWithoutLock,
};

std::atomic<const KernelInterface*> installed{&absentKernel};
std::atomic<KernelHost> chosenHost{KernelHost::Detected};

const KernelInterface& Table() {
    return *installed.load(std::memory_order_acquire);
}

}  // namespace

void Kernel_Install(const KernelInterface* table) {
    installed.store(table == nullptr ? &absentKernel : table, std::memory_order_release);
}

void Kernel_SetHost(KernelHost host) {
    chosenHost.store(host, std::memory_order_relaxed);
}

KernelHost Kernel_GetHost() {
    return chosenHost.load(std::memory_order_relaxed);
}

uint32_t Kernel_SyscallWithArguments(uint32_t number, const uint64_t arguments[6]) {
    int32_t errorNumber = 0;
    const uint32_t status = Table().Syscall(number, arguments, &errorNumber);
    if (errorNumber != 0) {
        errno = -errorNumber;
    }
    return status;
}

int Kernel_Ioctl(int descriptor, uint32_t command, void* argument) {
    if ((command >= IOCTLCMD_GARN_START && command <= IOCTLCMD_GARN_END) ||
        command == IOCTLCMD_SCSI) {
        return Table().Ioctl(descriptor, command, argument);
    }
    return ioctl(descriptor, command, argument);
}

int Kernel_Open(const char* path, int flags, uint32_t lock, mode_t mode) {
    return Table().Open(path, flags, lock, mode);
}
