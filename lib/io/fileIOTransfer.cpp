// Reading and writing open files.
#include <errno.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>

#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "io/fileIO.h"
#include "io/fileIOInt.h"
#include "system/config.h"

namespace {

// Moves bytes between memory and open files, and turns short or failed system calls into one
// result and a count of bytes done. The public functions pack descriptor, direction and position
// into a Request. Single buffers at the current position go straight to MoveBuffer; vectors and
// positioned requests go through MoveVector, which picks between MoveEntries and MoveCoalesced.
// Every path ends in Call, and the running `done` is both the progress and the distance from the
// starting offset. The settings are read once and then shared by all requests.
constexpr size_t maximumRequest = INT32_MAX;
// Linux moves no more than this in one call, wherever in a buffer that ends.
constexpr size_t maximumCall = 0x7FFFF000;
constexpr size_t pageSize = 4096;

// When many small buffers travel through one big one: a copy is cheaper than their handling.
struct Coalescing {
    // Governs only the choice made in advance by WorthCoalescing; MoveEntries can still fall back
    // to one buffer when this is off.
    bool enabled;
    // Asks for page-aligned buffers even where the descriptor isn't unbuffered.
    bool aligned;
    // A request needs more entries than this to be coalesced.
    int32_t count;
    // The average entry length, in bytes, must be below this.
    int32_t size;
    int32_t entriesPerCall;
};

Coalescing ReadSettings() {
    // A negative answer is taken as no limit, so the cap becomes INT32_MAX.
    const long limit = sysconf(_SC_IOV_MAX);
    return {
        .enabled = Config_GetBool(true, "filePosix.coalesce.enable"),
        .aligned = Config_GetBool(false, "filePosix.coalesce.aligned"),
        .count = Config_GetLong(5, "filePosix.coalesce.count"),
        .size = Config_GetLong(16384, "filePosix.coalesce.size"),
        .entriesPerCall = limit < 0 ? INT32_MAX : static_cast<int32_t>(limit),
    };
}

// The first call reads the configuration, and later changes to it have no effect. Initialization
// of a function's static is thread-safe, so no lock is needed.
const Coalescing& Settings() {
    static const Coalescing settings = ReadSettings();
    return settings;
}

// One request: which way the bytes go, and from or to where in the file.
struct Request {
    const FileIODescriptor* fd;
    bool write;
    bool positioned;  // else at the current position, which moves on
    // Ignored unless `positioned` is set.
    uint64_t offset;

    // What it means when a call moves nothing: a read has met the end of the file, a write has
    // found no room.
    FileIOResult EndOfFile() const {
        return write ? FILEIO_NO_SPACE : FILEIO_END_OF_FILE;
    }
};

// One system call, for the bytes from `done` on; repeated when a signal came first.
ssize_t Call(const Request& request, const iovec* entries, int count, size_t done) {
    const int fd = request.fd->descriptor;
    const auto position = static_cast<off_t>(request.offset + done);
    ssize_t moved;
    // EINTR is reported only when no byte was moved, so the repetition can't transfer anything
    // twice.
    do {
        if (!request.positioned) {
            moved = request.write ? writev(fd, entries, count) : readv(fd, entries, count);
        } else if (count == 1) {
            moved = request.write ? pwrite(fd, entries->iov_base, entries->iov_len, position)
                                  : pread(fd, entries->iov_base, entries->iov_len, position);
        } else {
            moved = request.write ? pwritev(fd, entries, count, position)
                                  : preadv(fd, entries, count, position);
        }
    } while (moved == -1 && errno == EINTR);
    return moved;
}

void ReportShortWrite(size_t written, size_t asked) {
    static std::atomic<bool> reported{false};
    // The exchange lets one thread through, once per process, so that a full disk doesn't flood
    // the log.
    if (!reported.exchange(true)) {
        Log("FILE: %s wrote %zu out of %zu bytes.\n", "FileIOPwritevCoalesced", written, asked);
    }
}

// Moves one buffer, in several calls if need be. `done` counts on.
FileIOResult MoveBuffer(const Request& request, void* buffer, size_t length, size_t* done) {
    auto* next = static_cast<char*>(buffer);
    // A length of 0 makes no system call and succeeds.
    while (length > 0) {
        const iovec rest = {next, length};
        const ssize_t moved = Call(request, &rest, 1, *done);
        if (moved == -1) {
            return FileIOErrno2Result(errno);
        }
        // A short call isn't yet an error; the next one tells. Reading 10000 bytes where 6000 are
        // left moves 6000, then 0, and returns FILEIO_END_OF_FILE with `done` at 6000.
        if (moved == 0) {
            return request.EndOfFile();
        }
        const auto bytes = static_cast<size_t>(moved);
        if (bytes < length && request.write && request.positioned) {
            ReportShortWrite(bytes, length);
        }
        next += bytes;
        length -= bytes;
        *done += bytes;
    }
    return FILEIO_SUCCESS;
}

Owned<void> BounceBuffer(const Request& request, size_t size) {
    if (!Settings().aligned && !(request.fd->access & FILEIO_OPEN_ACCESS_UNBUFFERED)) {
        return Owned<void>(UtilSafeMalloc0(size));
    }
    // The size is rounded up because aligned_alloc wants a multiple of the alignment: 5000 becomes
    // 8192.
    Owned<void> buffer(aligned_alloc(pageSize, (size + pageSize - 1) / pageSize * pageSize));
    VERIFY(buffer != nullptr);
    return buffer;
}

// Moves what is left of the entries after `done` bytes through one buffer.
FileIOResult MoveCoalesced(const Request& request, const iovec* entries, int count, size_t total,
                           size_t* done) {
    // Not 0 when MoveEntries hands over midway. The buffer then holds only the remainder, and
    // `start` is where that begins within the entries.
    const size_t start = *done;
    const size_t rest = total - start;
    const Owned<void> buffer = BounceBuffer(request, rest);
    if (request.write) {
        IOV_WriteIovToBufPlus(entries, count, buffer.get(), rest, start);
    }
    const FileIOResult result = MoveBuffer(request, buffer.get(), rest, done);
    // Done after a failure too, so that the bytes that did arrive reach the caller's entries. Only
    // that many are copied, not the whole buffer.
    if (!request.write) {
        IOV_WriteBufToIovPlus(buffer.get(), *done - start, entries, count, start);
    }
    return result;
}

// Moves the entries with as few calls as the system allows.
FileIOResult MoveEntries(const Request& request, const iovec* entries, int count, size_t total,
                         size_t* done) {
    const iovec* entry = entries;
    const iovec* const end = entries + count;
    size_t passed = 0;  // the length of the entries before `entry`
    size_t lastMoved = 0;
    while (*done < total) {
        // Steps over finished entries, and empty ones as well. With lengths 100, 200 and 300 and
        // `done` at 300, `passed` becomes 300 and `entry` is the third.
        for (; entry < end && entry->iov_len <= *done - passed; entry++) {
            passed += entry->iov_len;
        }
        // The entries are shorter together than `total` claims. What was moved before stays
        // counted in `done`.
        if (entry == end) {
            errno = EINVAL;
            return FILEIO_ERROR;
        }
        // True when the last call stopped inside an entry: with lengths 100 and 200 and `done` at
        // 150, `passed` stays at 100.
        if (*done != passed) {
            // A call that ends inside an entry has met the end of the file or of the space, unless
            // it was the system that cut it off.
            return lastMoved == maximumCall ? MoveCoalesced(request, entries, count, total, done)
                                            : request.EndOfFile();
        }
        // More entries than the system takes go in turns: with a limit of 1024, 3000 entries need
        // at least three calls.
        const int left = std::min(static_cast<int>(end - entry), Settings().entriesPerCall);
        const ssize_t moved = Call(request, entry, left, *done);
        if (moved == -1) {
            // These values can mean that the vector call itself was refused, so a positioned
            // request is tried again with one buffer and plain pread or pwrite. A single entry has
            // already gone that way in Call, and repeating it would gain nothing.
            const bool vectorRefused = errno == EINVAL || errno == ENOSYS || errno == ENOMEM;
            return request.positioned && vectorRefused && count > 1
                       ? MoveCoalesced(request, entries, count, total, done)
                       : FileIOErrno2Result(errno);
        }
        // The loop above leaves a non-empty entry in front, so 0 can't come from a request for
        // nothing.
        if (moved == 0) {
            return request.EndOfFile();
        }
        lastMoved = static_cast<size_t>(moved);
        *done += lastMoved;
    }
    return FILEIO_SUCCESS;
}

// With the defaults, 6 entries of 60000 bytes in total average 10000 and are coalesced; at 120000
// bytes they average 20000 and are not. Testing `count` against 1 keeps a lone buffer out even if
// the configured count is 0.
bool WorthCoalescing(int count, size_t total) {
    const Coalescing& settings = Settings();
    return settings.enabled && count > 1 && count > settings.count &&
           static_cast<int64_t>(total / count) < settings.size;
}

FileIOResult MoveVector(const Request& request, const iovec* entries, int count, size_t total,
                        size_t* actual) {
    // The permitted total is up to 4095 bytes more than one call can move, which is why
    // MoveEntries compares against maximumCall.
    VERIFY(total <= maximumRequest);
    size_t done = 0;
    FileIOResult result = FILEIO_ERROR;
    if (count < 1) {
        // Positioned requests are never coalesced in advance, only after the system has refused
        // the vector.
        errno = EINVAL;
    } else if (!request.positioned && WorthCoalescing(count, total)) {
        result = MoveCoalesced(request, entries, count, total, &done);
    } else {
        result = MoveEntries(request, entries, count, total, &done);
    }
    // Set on failure too, so a caller can tell how far a partial transfer came.
    if (actual != nullptr) {
        *actual = done;
    }
    return result;
}

// Has no upper bound on `length`, unlike MoveVector, since MoveBuffer simply repeats the call.
FileIOResult MoveSequentially(const Request& request, void* buffer, size_t length, size_t* actual) {
    size_t done = 0;
    const FileIOResult result = MoveBuffer(request, buffer, length, &done);
    if (actual != nullptr) {
        *actual = done;
    }
    return result;
}

}  // namespace

// Reads the settings now instead of during the first transfer that needs them.
void FileIO_OptionalSafeInitialize() {
    Settings();
}

FileIOResult FileIO_Read(const FileIODescriptor* fd, void* buffer, size_t length, size_t* actual) {
    return MoveSequentially({.fd = fd}, buffer, length, actual);
}

FileIOResult FileIO_Write(const FileIODescriptor* fd, const void* buffer, size_t length,
                          size_t* actual) {
    // The cast only serves the shared signature; in the write direction the buffer is just read
    // from.
    return MoveSequentially({.fd = fd, .write = true}, const_cast<void*>(buffer), length, actual);
}

FileIOResult FileIO_Readv(const FileIODescriptor* fd, const iovec* entries, int count, size_t total,
                          size_t* actual) {
    return MoveVector({.fd = fd}, entries, count, total, actual);
}

FileIOResult FileIO_Writev(const FileIODescriptor* fd, const iovec* entries, int count,
                           size_t total, size_t* actual) {
    return MoveVector({.fd = fd, .write = true}, entries, count, total, actual);
}

// Leaves the current position of the file as it is.
FileIOResult FileIO_Preadv(const FileIODescriptor* fd, const iovec* entries, int count,
                           uint64_t offset, size_t total, size_t* actual) {
    return MoveVector({.fd = fd, .positioned = true, .offset = offset}, entries, count, total,
                      actual);
}

FileIOResult FileIO_Pwritev(const FileIODescriptor* fd, const iovec* entries, int count,
                            uint64_t offset, size_t total, size_t* actual) {
    return MoveVector({.fd = fd, .write = true, .positioned = true, .offset = offset}, entries,
                      count, total, actual);
}

// Passes no place for the count, so after a short read the caller learns the result but not how
// many bytes arrived. Going through MoveVector, `length` is bound by maximumRequest.
FileIOResult FileIO_Pread(const FileIODescriptor* fd, void* buffer, size_t length,
                          uint64_t offset) {
    const iovec entry = {buffer, length};
    return FileIO_Preadv(fd, &entry, 1, offset, length, nullptr);
}

FileIOResult FileIO_Pwrite(const FileIODescriptor* fd, const void* buffer, size_t length,
                           uint64_t offset) {
    const iovec entry = {const_cast<void*>(buffer), length};
    return FileIO_Pwritev(fd, &entry, 1, offset, length, nullptr);
}
