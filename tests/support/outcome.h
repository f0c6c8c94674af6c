// The outcome of a call that reports it to a DiskLibCompletionCB, on whatever thread: pass Store
// and the address.
#pragma once

#include <atomic>

#include "disk/diskLinkInt.h"

struct Outcome {
    std::atomic<int> calls = 0;
    std::atomic<DiskLibError> error = DISKLIB_ASYNC;

    static void Store(void* data, DiskLibError result) {
        auto* outcome = static_cast<Outcome*>(data);
        outcome->calls++;
        outcome->error = result;
        outcome->error.notify_all();
    }
    DiskLibError Wait() const {
        error.wait(DISKLIB_ASYNC);
        return error;
    }
};

// The same for a call that accounts its bytes to a record.
struct Accounted : Outcome {
    explicit Accounted(uint64_t bytes) {
        DiskLinkCompletionRecordInit(&record, bytes, Store, static_cast<Outcome*>(this));
    }
    DiskLinkCompletionRecord record = {};
};
