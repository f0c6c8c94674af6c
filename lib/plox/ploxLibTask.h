// Long-running work of the storage array, seen as one call.
//
// The caller fills a record and starts an operation with it. Without a completion the operation
// returns when the work has ended, with its result. With one it returns PLOXLIB_TASK, and the
// record belongs to the client until the poll loop calls the completion; that needs
// PloxLib_InitAsync. Work that makes no progress for a long time is cancelled.
#pragma once

#include <cstdint>

#include "plox/ploxLibRecords.h"

struct PloxLibTaskParams {
    PloxLibError result;
    // New, and the caller's: by the kind of operation.
    union {
        struct {
            char* newId;           // of the volume created or cloned, or of the snapshot prepared
            PloxInfo* parentInfo;  // this and the next with a prepared snapshot
        };
        PloxLibBatchResult batch;  // of a change of binding
    };
    PloxSpaceStatsInfo* parentStats;
    uint32_t lastProgress;  // in percent
    int64_t lastProgressTime;
    uint32_t maxPollMs;  // set by the caller: the longest pause between two questions
    // Both may be NULL. FALSE from the first cancels the work.
    bool (*progress)(PloxLibTaskParams* params);
    void* progressData;
    void (*completion)(PloxLibTaskParams* params);
    void* completionData;
    // For the client.
    uint32_t tag;
    uint32_t pollCount;
    int64_t taskStartMs;
    uint32_t nextPollMs;
};
