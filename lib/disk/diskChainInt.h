// A chain: an open disk with the parents below it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "disk/diskLinkInt.h"

#define DISKCHAIN_LOG(level, format, ...) \
    DISKLIB_LOG(level, "CHAIN ", format __VA_OPT__(, ) __VA_ARGS__)

struct DiskChainCombineState;

// Lets a clone or a combine take the pieces of a request in place of the chain. Its users derive
// their state from it.
struct DiskCopyContext {
    uint32_t kind;
    DiskLibError (*handler)(Extent* extent, const DiskRequest& request, IOVector* piece,
                            ExtentRun run);
};

struct DiskChain {
    DiskLink* links;  // the disk itself; its parents follow by `parent`
    uint64_t capacity;
    bool complete;  // the last link has no parent
    DiskLibOpenFlags openFlags;
    std::mutex combineLock;                               // around the next
    std::shared_ptr<DiskChainCombineState> combineState;  // while a combine runs
    void* openReserved;
    void* kernelNode;  // of nativeSnapshotsInt.h
};

// Freed with DiskChainFreeInfo.
struct ChainInfo {
    std::vector<DiskLinkInfo*> links;  // the disk itself first
    bool complete;
    void* openReserved;
};

struct DiskChainSpaceUsed {
    std::vector<DiskLinkSpaceUsed*> links;
};

struct DiskChainCheckResults {
    std::vector<DiskLinkCheckResults*> links;  // an entry is NULL when its link is fine
};

// With OPEN_DESCRIPTOR_ONLY no chain is made.
DiskLibError DiskChainOpen(const DiskLibOpenParam* request, DiskChain** chain);
DiskLibError DiskChainClose(DiskChain* chain);  // frees the chain whatever happens
const char* DiskChainFileName(const DiskChain* chain);

// DISKLIB_ASYNC when the request was taken; the outcome goes to the record.
DiskLibError DiskChainRWv(DiskChain* chain, const IOVector* vector,
                          DiskLinkCompletionRecord* record);
// For a link: takes a piece in sectors of the link and frees it.
DiskLibError DiskChainCopyRWv(Extent* extent, const DiskRequest& request, IOVector* piece,
                              ExtentRun run);
// Waits for what is in flight at the call; whether there was anything. More may have come since.
bool DiskChainWait(DiskChain* chain);
// Waits for the end of a request that the calling thread has made, which changes `result` from
// DISKLIB_ASYNC. The vector is for the log.
DiskLibError DiskChainAwait(DiskChain* chain, const std::atomic<DiskLibError>* result,
                            const IOVector* vector);
DiskLibError DiskChainSyncData(DiskChain* chain);
void DiskChainPeriodic(DiskChain* chain);

DiskLibError DiskChainGetInfo(DiskChain* chain, ChainInfo** info);
DiskLibError DiskChainSetInfo(DiskChain* chain, const ChainInfo* info);
void DiskChainFreeInfo(ChainInfo* info);
// 0 asks for a new one.
DiskLibError DiskChainUpdateContentID(DiskChain* chain, uint32_t contentID);
DiskLibError DiskChainUpdateCIDOrParentCID(DiskLink* link, bool parent, uint32_t value);

// `wholeChain`: the caller means the disk as a whole, so that a partial chain may have to refuse.
DiskLibError DiskChainDBGet(DiskChain* chain, const char* key, bool wholeChain, char** value);
DiskLibError DiskChainDBSet(DiskChain* chain, const char* key, const char* value, bool wholeChain,
                            bool defer);
DiskLibError DiskChainDBRemove(DiskChain* chain, const char* key, bool defer);
char** DiskChainDBEnum(DiskChain* chain, bool skipPerLinkKeys);  // ends with NULL; NULL: no keys
DiskLibError DiskChainDBEntriesSet(DiskChain* chain, const DiskLibDBEntry* entries, uint32_t count,
                                   bool wholeChain);
DiskLibError DiskChainDBEntriesRemove(DiskChain* chain, const char* const* keys, uint32_t count);

// The link at an offset from the disk itself, or NULL.
DiskLink* DiskChainGetLink(const DiskChain* chain, uint32_t offset);

// Upkeep. Ranges of links count from the disk itself; a range beyond the chain selects fewer links.
DiskLibError DiskChainGetFragmentation(DiskChain* chain, uint32_t* percent);
// Calls `done` for any outcome and returns DISKLIB_ASYNC.
DiskLibError DiskChainDefragment(DiskChain* chain, DiskLibProgressFunc progress, void* progressData,
                                 DiskLibCompletionCB done, void* doneData,
                                 const char* alternateDirectory);
// Without `keys` those of the open parents are used.
DiskLibError DiskChainRekey(DiskChain* chain, DiskLibDataKeys* keys, KeySafeUserRing* ring);
DiskLibError DiskChainReencryptDescriptor(DiskChain* chain, KeySafeUserRing* ring);
// What is found is told in the summary, which the caller zeroes, and for a repair in the results.
DiskLibError DiskChainCheck(DiskChain* chain, DiskLibCheckResults* summary,
                            DiskChainCheckResults** results);
DiskLibError DiskChainRepair(DiskChain* chain, const DiskChainCheckResults* results);
void DiskChainCheckResultsFree(DiskChainCheckResults* results);
DiskLibError DiskChainSetPerformanceHint(DiskChain* chain, uint32_t hint);
DiskLibError DiskChainInvalidateSectorChunks(DiskChain* chain, uint32_t firstLink, uint32_t count,
                                             uint64_t chunkSize, DiskLibProgressFunc progress,
                                             void* progressData, const BitVector* chunks);
DiskLibError DiskChainGetAllocatedSectorChunks(DiskChain* chain, uint32_t firstLink, uint32_t count,
                                               uint64_t chunkSize, uint64_t start,
                                               uint64_t numSectors, uint32_t flags,
                                               DiskLibProgressFunc progress, void* progressData,
                                               BitVector* chunks);
DiskLibError DiskChainSetTrackFileName(DiskChain* chain, uint32_t link, const char* path);
DiskLibError DiskChainRefreshDescriptor(DiskChain* chain, KeySafeUserRing* ring);
DiskLibError DiskChainGetSize(DiskChain* chain, uint32_t firstLink, uint32_t count, uint32_t flags,
                              DiskLibSizeInfo* size);
DiskLibError DiskChainGetSpaceUsedInfo(DiskChain* chain, DiskChainSpaceUsed** used);
void DiskChainFreeSpaceUsedInfo(DiskChainSpaceUsed* used);
void DiskChainSetCallback(DiskChain* chain, uint32_t kind, void* callback);

struct ChainInfoDeleter {
    void operator()(ChainInfo* info) const {
        DiskChainFreeInfo(info);
    }
};
using OwnedChainInfo = std::unique_ptr<ChainInfo, ChainInfoDeleter>;

// Combining (diskChainCombine.cpp): the lowest link of the range gets the data of those above it,
// which stay as they are.

// The result is the outcome.
DiskLibError DiskChainCombine(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                              DiskLibProgressFunc progress, void* progressData);
// Returns DISKLIB_ASYNC and works on a thread of its own, one chunk at a time. `chunkDone` is
// called when a chunk is done and more are left; then DiskChainCombineNextChunk goes on. At the end
// `finish` may still change the outcome, while nobody can close the chain, which `done` may do. For
// any other result neither is called.
typedef DiskLibError (*DiskChainCombineFinish)(void* doneData, DiskLibError error);
DiskLibError DiskChainCombineStart(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                                   DiskLibProgressFunc progress, void* progressData,
                                   DiskChainCombineFinish finish, DiskLibCompletionCB done,
                                   void* doneData, DiskLibCompletionCB chunkDone, void* chunkData);
DiskLibError DiskChainCombineNextChunk(DiskChain* chain);
// Waits for the end, unless one of the combine's own functions calls it.
DiskLibError DiskChainCombineCancel(DiskChain* chain);
// Only what a combine does to descriptors.
DiskLibError DiskChainFixDescriptorAfterCombine(DiskChain* chain, uint32_t firstLink,
                                                uint32_t numLinks);

// Whether the first chain can go below the second, and doing it: the child takes over the links of
// the parent, whose chain is gone afterwards unless this fails.
DiskLibError DiskChainIsAttachPossible(DiskChain* parent, DiskChain* child);
DiskLibError DiskChainAttach(DiskChain* parent, DiskChain* child);
