// Progress of a long operation, shared by the pieces that do its work.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "disk/diskLibTypes.h"

struct DiskLibProgressRecord {
    std::mutex lock;  // taken by the update function
    uint64_t max;     // all three in sectors
    uint64_t cur;
    uint64_t step;  // between two reports
    DiskLibProgressFunc function;
    void* clientData;
    std::atomic<bool> cancel;  // the function said so
    bool maxReported;
};

extern "C" {
// Adds work and reports when a step is full. The record may be NULL.
void DiskLibProgressRecordUpdate(DiskLibProgressRecord* record, uint64_t bytesDone);
}

// A record over `total` sectors that reports a thousand times; NULL without a function.
DiskLibProgressRecord* DiskLibProgressRecordCreate(uint64_t total, DiskLibProgressFunc function,
                                                   void* clientData);
