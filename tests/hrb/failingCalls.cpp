/*
 * Puts its own versions of several system calls in front of the real ones. Each version that can
 * fail asks Fails first, and either returns -1 or hands the call on to the next definition. A
 * FailingCall sets the count that Fails runs down. The count is shared by the whole process, so
 * two objects at a time would disturb each other.
 */
#include "failingCalls.h"

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstring>

namespace {

std::atomic<int> left;  // until the call that fails
bool endsProcess;
std::string failed;

// Whether this is the call that fails. Calls that would let others wait for a lock aren't counted.
bool Fails(const char* call, const std::string& path) {
    const bool isRemoval = strcmp(call, "unlink") == 0;
    // The count goes down last, so calls ruled out before it don't use it up. With 3, two calls
    // pass (3 to 2, 2 to 1) and the third fails (1 to 0). At 0 nothing more is counted.
    if (left <= 0 || path.find("/garn/volumes/") == std::string::npos ||
        path.find(".lck") != std::string::npos ||
        (isRemoval && path.find("/mutex/") != std::string::npos) || --left != 0) {
        return false;
    }
    if (endsProcess) {
        _exit(FailingCall::kExitStatus);
    }
    failed = std::string(call) + " " + path;
    // Set last, as building the string above could change errno.
    errno = isRemoval || strcmp(call, "rename") == 0 ? EIO : ENOSPC;
    return true;
}

bool Fails(const char* call, int descriptor) {
    // Saves looking up the path while nothing is to fail.
    if (left <= 0) {
        return false;
    }
    // readlink adds no final zero. The zeros here and the byte held back provide it.
    char path[4096] = "";
    const std::string link = "/proc/self/fd/" + std::to_string(descriptor);
    return readlink(link.c_str(), path, sizeof path - 1) > 0 && Fails(call, std::string(path));
}

template <typename Function>
Function Next(const char* name) {
    // RTLD_NEXT skips the definitions here, which would otherwise call themselves.
    return reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// These stand in for the system's own functions, also for the library.
extern "C" {

int open(const char* path, int flags, ...) {
    static const auto next = Next<int (*)(const char*, int, ...)>("open");
    mode_t mode = 0;
    // Without O_CREAT the caller may have passed no mode, and there would be nothing to read.
    if ((flags & O_CREAT) != 0) {
        va_list rest;
        va_start(rest, flags);
        mode = va_arg(rest, mode_t);
        va_end(rest);
    }
    return (flags & O_CREAT) != 0 && Fails("create", std::string(path)) ? -1
                                                                        : next(path, flags, mode);
}

ssize_t pwrite(int descriptor, const void* data, size_t size, off_t offset) {
    static const auto next = Next<decltype(&pwrite)>("pwrite");
    return Fails("write", descriptor) ? -1 : next(descriptor, data, size, offset);
}

ssize_t pwritev(int descriptor, const struct iovec* entries, int count, off_t offset) {
    static const auto next = Next<decltype(&pwritev)>("pwritev");
    return Fails("write", descriptor) ? -1 : next(descriptor, entries, count, offset);
}

int ftruncate(int descriptor, off_t size) noexcept {
    static const auto next = Next<decltype(&ftruncate)>("ftruncate");
    return Fails("resize", descriptor) ? -1 : next(descriptor, size);
}

int fallocate(int descriptor, int mode, off_t offset, off_t size) {
    static const auto next = Next<decltype(&fallocate)>("fallocate");
    return Fails("allocate", descriptor) ? -1 : next(descriptor, mode, offset, size);
}

int fsync(int) {
    return 0;
}

int rename(const char* from, const char* to) noexcept {
    static const auto next = Next<decltype(&rename)>("rename");
    return Fails("rename", std::string(from)) ? -1 : next(from, to);
}

int unlink(const char* path) noexcept {
    static const auto next = Next<decltype(&unlink)>("unlink");
    return Fails("unlink", std::string(path)) ? -1 : next(path);
}
}

FailingCall::FailingCall(int number, bool ends) {
    endsProcess = ends;
    failed.clear();
    // Set last, since this is what starts the counting.
    left = number;
}

FailingCall::~FailingCall() {
    // A call that was never reached must not fail later on.
    left = 0;
}

std::string FailingCall::Name() const {
    return failed;
}
