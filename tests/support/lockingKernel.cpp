#include "support/lockingKernel.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string_view>

namespace {

constexpr uint32_t mandatory = 0x10000000;

uint32_t RefuseSyscall(uint32_t, const uint64_t*, int32_t* error) {
    *error = ENOSYS;
    return 0xBAD0000;
}

int RefuseIoctl(int, uint32_t, void*) {
    errno = ENOTTY;
    return -1;
}

// 0 or an errno value.
int Lock(int file, const char* path) {
    if (flock(file, LOCK_EX | LOCK_NB) != 0) {
        return EBUSY;
    }
    struct stat opened;
    struct stat named;
    if (fstat(file, &opened) != 0 || stat(path, &named) != 0 || opened.st_ino != named.st_ino) {
        return ENOENT;  // renamed since it was opened
    }
    // Those who read tidies take no lock, but keep them from being deleted. Nobody else may have a
    // file open that is leased for writing.
    if (std::string_view(path).find("/tidy/") != std::string_view::npos) {
        if (fcntl(file, F_SETLEASE, F_WRLCK) != 0) {
            return EBUSY;
        }
        fcntl(file, F_SETLEASE, F_UNLCK);
    }
    return 0;
}

}  // namespace

const KernelInterface LockingKernel::table = {
    .Syscall = RefuseSyscall,
    .Ioctl = RefuseIoctl,
    .Open = Open,
};

int LockingKernel::Open(const char* path, int flags, uint32_t lock, mode_t mode) {
    const int file = open(path, flags | O_CLOEXEC, mode);
    if (file < 0 || !(lock & mandatory)) {
        return file;
    }
    const int error = Lock(file, path);
    if (error == 0) {
        return file;
    }
    close(file);
    errno = error;
    return -1;
}
