// What the pieces of the disk library share behind its interface.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/poolCtx.h"
#include "base/threadSlots.h"
#include "disk/diskLib.h"
#include "disk/diskLibProgressInt.h"
#include "platform/log.h"

struct ChangeTracker;
struct DigestLibFile;
struct DiskChain;
struct FiltLibContext;
struct IOVector;
struct SidecarContext;
struct VDFMContext;

// Requests that are over.
struct DiskLibRequestCounts {
    std::atomic<uint32_t> all;
    std::atomic<uint32_t> split;   // some data that follows each other didn't in its file
    std::atomic<uint32_t> merged;  // several grains came in one transfer
};

// An open disk. What its companions point to is theirs; NULL: the disk has none.
struct DiskLibHandleInt {
    DiskChain* chain;
    DiskLibOpenFlags openFlags;
    std::atomic<ChangeTracker*> changeTracker;
    std::vector<std::shared_ptr<void>> endedTrackers;  // writes may still be on their way to them
    std::atomic<bool> writesUntracked;  // the disk has a history that its next write ends
    VDFMContext* vdfm;
    std::atomic<bool> filtered;  // requests pass filters of the kernel
    DigestLibFile* digest;
    FiltLibContext* filtLib;
    SidecarContext* sidecars;
    DiskLibHandleInt* next;
    bool mwHandoff;

    // Every request changes these, and should leave the others in each processor's cache.
    ThreadSlots<DiskLibRequestCounts> requests;
    std::atomic<uint32_t> requestsInFlight;  // of those with a callback
    PoolCtx requestPool;
};

// 2 MiB that read as zeros, while the library is started.
constexpr size_t diskLibZeroBufferSize = 0x200000;
extern const void* diskLibZeroBuffer;
// Lets a vector write zeros: over this one stretch of them, however long it is.
void DiskLibPointAtZeros(IOVector* vector);

// One entry of the log in the form of this library: the component as it is written, with its
// blanks ("LIB   ", "LINK  ", "CHAIN "), then the function, then the text. Layers with much to say
// have a form for their own component, as MISC_LOG.
#define DISKLIB_LOG(level, component, format, ...) \
    Log_Level(level, "DISKLIB-" component ": %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)
#define MISC_LOG(level, format, ...) \
    DISKLIB_LOG(level, "LIB_MISC   ", format __VA_OPT__(, ) __VA_ARGS__)

// Logs why something is refused and returns the error.
template <typename... Arguments>
DiskLibError DiskLibRefuse(DiskLibError error, const char* format, Arguments... arguments) {
    Log(format, arguments...);
    return error;
}

extern "C" {

bool DiskLibIsInitialized(void);
uint64_t DiskLibAdjOvhdMem(int64_t amount);
void DiskLibAddHandleToList(DiskLibHandle handle);
void DiskLibRemoveDiskHandle(DiskLibHandle handle);
bool DiskLibHandleIsValid(DiskLibHandle handle);
void DiskLibShrinkLockAcquire(void);  // around changes of diskLibMiscOptions.maxMergedGrains
void DiskLibShrinkLockRelease(void);
}
