// The lock of a disk that isn't open for I/O, for the time of one change.
#pragma once

#include <cerrno>

#include "base/hostType.h"
#include "disk/diskLibError.h"
#include "io/fileIO.h"
#include "io/fileLock.h"

class DescriptorLock {
public:
    // Waits at most so many milliseconds for others. A shared lock keeps only writers out.
    DiskLibError Take(const char* path, bool shared, uint32_t wait) {
        if (HostType_OSIsMlb()) {  // the files themselves are locked there
            return DISKLIB_SUCCESS;
        }
        int error = 0;
        token = FileLock_Lock(path, shared, wait, &error, nullptr);
        if (token != nullptr) {
            return DISKLIB_SUCCESS;
        }
        // On a full volume there is no room for the lock's file. That nobody else has one can be
        // seen without.
        if (error == ENOSPC && !FileLock_IsLocked(path, &error, nullptr) && error == 0) {
            return DISKLIB_SUCCESS;
        }
        return DISKLIB_LOCKED;
    }
    ~DescriptorLock() {
        if (token != nullptr) {
            FileLock_Unlock(token, nullptr, nullptr);
        }
    }
    DescriptorLock() = default;
    DescriptorLock(const DescriptorLock&) = delete;
    DescriptorLock& operator=(const DescriptorLock&) = delete;

private:
    FileLockToken* token = nullptr;
};
