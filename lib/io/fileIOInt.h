// What the modules that deal with open files share.
#pragma once

#include <unistd.h>

#include "io/fileIO.h"

// The result for a failure with this errno value; FILEIO_ERROR for most.
FileIOResult FileIOErrno2Result(int errorNumber);

// Whether a single call moved all of a single buffer, as for most requests. If not, the request may
// be made again as a whole, to deal with the rest or to learn what is wrong.
inline bool FileIOMoveAtOnce(const FileIODescriptor* fd, bool write, const iovec* entries,
                             uint32_t count, uint64_t offset, size_t total) {
    if (count != 1 || entries->iov_len != total || total == 0) {
        return false;
    }
    const auto position = static_cast<off_t>(offset);
    return (write ? pwrite(fd->descriptor, entries->iov_base, total, position)
                  : pread(fd->descriptor, entries->iov_base, total, position)) ==
           static_cast<ssize_t>(total);
}
