/*
 * Sends calls meant for the kernel through a replaceable table of functions. Until a table is
 * installed, and again after NULL is, the built-in one answers: it refuses system calls and
 * private ioctls and opens files with plain open, adding a lock if the host setting asks for it.
 * The table and the host setting are atomics, so that they can be read without a lock.
 */
#include "platform/kernel.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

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

// 0 or an errno value. Those who only read share the file.
int Lock(int file, const char* path, int flags) {
    // LOCK_NB makes a conflict return at once, as EBUSY, instead of waiting for the other holder.
    const int lock = (flags & O_ACCMODE) == O_RDONLY ? LOCK_SH : LOCK_EX;
    if (flock(file, lock | LOCK_NB) != 0) {
        return errno == EWOULDBLOCK ? EBUSY : errno;
    }
    struct stat opened;
    struct stat named;
    const bool isNamed = fstat(file, &opened) == 0 && stat(path, &named) == 0 &&
                         opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
    return isNamed ? 0 : ENOENT;  // else it was renamed before it was locked
}

int OpenOnLinux(const char* path, int flags, uint32_t lock, mode_t mode) {
    const int file = open(path, flags, mode);
    // A lock is taken only if the caller wants one and the host was set to LockingLinux.
    if (file < 0 || lock == 0 || Kernel_GetHost() != KernelHost::LockingLinux) {
        return file;
    }
    const int error = Lock(file, path, flags);
    if (error == 0) {
        return file;
    }
    close(file);
    // Set after close, which may change errno itself.
    errno = error;
    return -1;
}

const KernelInterface absentKernel = {
    .Syscall = RefuseSyscall,
    .Ioctl = RefuseIoctl,
    .Open = OpenOnLinux,
};

std::atomic<const KernelInterface*> installed{&absentKernel};
std::atomic<KernelHost> chosenHost{KernelHost::Detected};

const KernelInterface& Table() {
    return *installed.load(std::memory_order_acquire);
}

}  // namespace

// Only the pointer is stored, so the table must stay alive while it is installed. Release here and
// acquire in Table let a thread that sees the pointer see the table's contents, too.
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
    // The table reports errors as negative errno values: -2 becomes errno 2, ENOENT. With 0 errno
    // keeps its old value.
    if (errorNumber != 0) {
        errno = -errorNumber;
    }
    return status;
}

int Kernel_Ioctl(int descriptor, uint32_t command, void* argument) {
    // Both ends of the range belong to it. Other commands go straight to the system, whatever
    // table is installed.
    if ((command >= IOCTLCMD_GARN_START && command <= IOCTLCMD_GARN_END) ||
        command == IOCTLCMD_SCSI) {
        return Table().Ioctl(descriptor, command, argument);
    }
    return ioctl(descriptor, command, argument);
}

int Kernel_Open(const char* path, int flags, uint32_t lock, mode_t mode) {
    return Table().Open(path, flags, lock, mode);
}
