// Binding many virtual volumes to this host in one operation of the array.
#pragma once

#include <cstdint>

#include "plox/ploxLibBind.h"
#include "plox/ploxLibIds.h"
#include "thread/poll.h"

struct PloxLibBatchBindEntry {
    char containerId[PLOXLIB_CONTAINER_ID_SIZE];
    char ploxId[PLOXLIB_VOLUME_ID_SIZE];
    PloxType type;
};

struct PloxLibBatchBindEntries {
    uint32_t count;
    PloxLibBatchBindEntry entries[];
};

// What became of each volume, in the order of the entries.
struct PloxLibBatchBindResult {
    uint32_t count;
    PloxLibError codes[];
};

struct PloxLibBatchBindParams {
    PloxLibBatchBindResult* result;  // new, released with free()
    uint32_t progressScale;          // what `progress` counts up to
    uint32_t progress;
    uint32_t progressPeriodMs;  // 0: 500
    uintptr_t pollClasses;      // where the callback runs
    void* clientData;
    void (*callback)(PloxLibBatchBindParams* params);  // told of the progress; may be NULL
};

extern "C" {

// Returns when all is done, after at most some five minutes. After a success the result has a code
// for each volume; after a failure there is none. The volumes aren't open afterwards.
PloxLibError PloxLib_BatchBind(const PloxLibBatchBindEntries* entries,
                               PloxLibBatchBindParams* params);
}
