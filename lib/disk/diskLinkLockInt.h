// Holds a link's lock for a scope.
#pragma once

#include "disk/diskLinkInt.h"
#include "thread/mxUser.h"

// The constructor waits for the lock and the destructor gives it back, so early returns in a scope
// need no unlocking.
class DiskLinkLock {
public:
    explicit DiskLinkLock(const DiskLink* link) : lock(link->lock) {
        MXUser_AcquireExclLock(lock);
    }
    ~DiskLinkLock() {
        MXUser_ReleaseExclLock(lock);
    }
    DiskLinkLock(const DiskLinkLock&) = delete;
    DiskLinkLock& operator=(const DiskLinkLock&) = delete;

private:
    MXUserExclLock* lock;
};
