// A pair of descriptors: after a signal at the one, the other polls readable.
#pragma once

#include <errno.h>
#include <fcntl.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdint>

// Owns nothing by itself, so that it can be kept in records that are copied and swapped.
struct WakeFd {
    int wait = -1;
    int signal = -1;

    // Neither end blocks. FALSE with errno when the system has no more descriptors.
    bool Open() {
        wait = signal = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
        if (wait != -1 || (errno != EINVAL && errno != ENOSYS)) {
            return wait != -1;
        }
        int ends[2];  // a kernel without event descriptors still has pipes
        if (pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) {
            return false;
        }
        wait = ends[0];
        signal = ends[1];
        return true;
    }
    void Close() {
        if (signal != wait) {
            close(signal);
        }
        close(wait);
    }

    // Both leave EAGAIN when there is no room for a signal, or none to take.
    bool Signal() const {
        const uint64_t one = 1;
        return write(signal, &one, sizeof one) > 0;
    }
    bool Take() const {
        uint64_t count;
        return read(wait, &count, sizeof count) > 0;
    }
};
