// A link: one descriptor with its extents. A chain is made of links.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "base/owned.h"
#include "disk/blockHoldersInt.h"
#include "disk/diskLibInt.h"
#include "disk/extentInt.h"

#define LINK_LOG(level, format, ...) DISKLIB_LOG(level, "LINK  ", format __VA_OPT__(, ) __VA_ARGS__)

struct BitVector;
struct Descriptor;
struct DiskLink;
struct DynArray;
struct KeySafe;
struct MXUserExclLock;

// Counts the bytes of one request that are still on their way. Any thread may account bytes.
struct DiskLinkCompletionRecord {
    // One piece's share, the client data of its object request.
    struct QueueParam {
        uint64_t bytes;
        std::atomic<DiskLinkCompletionRecord*> record;  // NULL: free
    };

    std::atomic<uint64_t> outstanding;  // the maker starts with all bytes of the request
    std::atomic<DiskLibError> error;    // of the failed piece that was accounted last
    DiskLibCompletionCB doneFn;         // called once, when nothing is outstanding
    void* doneData;
    bool freeWhenDone;  // with delete
    bool awaited;       // by the calling thread, which may as well do the work
    QueueParam slot;    // for the first piece
    std::atomic<uint32_t> numSplit;
    std::atomic<uint32_t> numMerged;
};

// In the linkFlags of an open request: a combine has given the disk up, others may take it over.
constexpr uint32_t DISKLIB_LINK_IS_ABANDONED = 0x1;

struct DiskLink {
    DiskLink* parent;  // in the chain, which sets both
    DiskLink* child;
    Extent* extents;  // in the order of the descriptor's lines, linked by `next`
    std::vector<Extent*> extentsBySector;  // the same
    uint64_t capacity;
    Descriptor* descriptor;
    char* trackFileName;
    DiskLibOpenFlags openFlags;
    uint32_t openOptions;  // the linkFlags of the open request
    // Around changes of the descriptor, and of the next two, which any thread may read.
    MXUserExclLock* lock;
    std::atomic<bool> contentIdUpdated;             // by the first write
    std::atomic<uint64_t> resumeConsolidateSector;  // 0: nothing to resume
    std::unique_ptr<BlockHolders> holders;          // of the uppermost link; may be NULL
};

// Freed with DiskLinkFreeInfo.
struct DiskLinkInfo {
    char* fileName;
    char* trackFileName;
    bool encodingExplicit;
    uint32_t encoding;
    uint64_t capacity;
    DiskLibCreateType createType;
    char* parentFileNameHint;
    ObjExtParams* objParams;
    char* nativeParentHint;
    char* digestFilename;
    char* digestType;
    uint32_t cid;
    uint32_t parentCID;
    uint32_t nativeParentCID;
    bool deletable;
    uint64_t immutableLength;
    uint32_t keyID;
    std::vector<ExtentInfo*> extents;
    CryptoSectorCipherCtx* cipherCtx;
    bool encrypted;
    bool hasKeySafe;
    int32_t version;
};

struct DiskLinkSpaceUsed {
    std::vector<ExtentSpaceUsed> extents;
    DynArray* nodes;  // of DiskLibSpaceUsedNode
};

struct DiskLinkCheckResults {
    struct One {
        const ExtentInterface* interface;
        void* result;  // NULL: nothing wrong
    };
    std::vector<One> extents;
};

extern "C" {

// --- Completion records

void DiskLinkCompletionRecordUpdate(DiskLinkCompletionRecord* record, uint64_t bytes,
                                    DiskLibError error);
// A share of the record for one object request, whose completion function is
// DiskLinkSafeQueueDone with this as its client data.
DiskLinkCompletionRecord::QueueParam* DiskLinkAllocSafeQueueParam(DiskLinkCompletionRecord* record,
                                                                  uint64_t bytes);
void DiskLinkSafeQueueDone(void* param, uint32_t token, uint64_t bytes, uint64_t objError);

const char* DiskLinkFileName(const DiskLink* link);  // the link's
}

// Sets up a record in storage of the caller.
void DiskLinkCompletionRecordInit(DiskLinkCompletionRecord* record, uint64_t bytes,
                                  DiskLibCompletionCB doneFn, void* doneData, bool awaited = false);

// --- Open and close

// With OPEN_DESCRIPTOR_ONLY no link is made. `keys` opens encrypted descriptors and gains keys.
DiskLibError DiskLinkOpen(const DiskLibOpenParam* request, DiskLibDataKeys* keys, DiskLink** link);
DiskLibError DiskLinkClose(DiskLink* link);  // frees the link whatever happens
DiskLibError DiskLinkCloseExtents(Extent* extents);
void DiskLinkLogInfo(const DiskLink* link);
bool DiskLinkHasParent(const DiskLink* link);  // whether that is open or not
inline bool DiskLinkIsWritable(const DiskLink* link) {
    return (link->openFlags & (OPEN_NOIO | OPEN_RDONLY)) == 0;
}

// --- Reading and writing

// Always DISKLIB_ASYNC; the outcome goes to the record. The vector stays the caller's and may go as
// soon as this returns.
DiskLibError DiskLinkRWv(DiskLink* link, const DiskRequest& request, const IOVector* vector);
// Does a request for the uppermost link at once when it is a simple one; anything else goes the
// long way.
ExtentDirect DiskLinkDirect(DiskLink* link, const IOVector* vector, const ExtentAnswer* answer);
// For an extent's RWv: passes on a piece in sectors of the extent, which it takes.
DiskLibError DiskLinkExtentRWvToChain(Extent* extent, const DiskRequest& request, IOVector* piece,
                                      ExtentRun run);
// For the chain: lets the extent serve a piece in sectors of the link, which stays the caller's.
DiskLibError DiskLinkExtentDoRWvRebased(Extent* extent, const DiskRequest& request,
                                        IOVector* piece);
// The first write after the disk was opened gives it a new content ID, so that children made before
// it are told apart, and ends a consolidation that could be resumed. Both must be on storage before
// any data changes. Writers that come meanwhile wait.
DiskLibError DiskLinkPrepareWrite(DiskLink* link, bool updateCID);
// Somebody knows the disk's data by its content ID: the next write changes that, even through a
// handle that did so before.
void DiskLinkExpectNewContentID(DiskLink* link);
// Waits for what is in flight at the call; whether there was anything. More may have come since.
bool DiskLinkWait(DiskLink* link);
DiskLibError DiskLinkSyncData(DiskLink* link);
// For one who writes a lot in a row: keeps that from filling the memory of the machine. The sectors
// are those written since the last call.
void DiskLinkWriteBehind(const DiskLink* link, uint64_t startSector, uint64_t numSectors);

// --- Creation and growth

DiskLibError DiskLinkIsCreateParamValid(const DiskLibCreateParam* param);
DiskLibError DiskLinkCreateSpaceRequired(const DiskLibCreateParam* param,
                                         DiskLibSpaceReqList** list, bool* supported);
DiskLibError DiskLinkCreate(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                            void* progressData);
// Deletes the files that creating the first `count` extents of the record has made.
void DiskLinkRemoveExtents(const DiskLibCreateParam* param, int32_t count);
// Adds extents. With `growLast` the first request stands for the last extent, at its new length.
// `growNow`: the capacity is left as it is until the disk is opened again.
DiskLibError DiskLinkGrow(DiskLink* link, DiskLibExtentCreateParam* extents, int32_t count,
                          bool growLast, bool growNow, DiskLibProgressFunc progress,
                          void* progressData);
DiskLibError DiskLinkGetBasePath(const DiskLibCreateParam* param, char** directory);
DiskLibError DiskLinkCreateCipherCtx(const DiskLibCryptoCreateParam* crypto,
                                     CryptoSectorCipherCtx** cipher);
DiskLibError DiskLinkCreateFinalize(const DiskLibCreateParam* param);

// --- Disk database. With `defer` the descriptor is written with the next change.

DiskLibError DiskLinkDDBGet(DiskLink* link, const char* key, char** value);
Owned<char> DiskLinkValue(DiskLink* link, const char* key);  // NULL when there is none
DiskLibError DiskLinkDDBSet(DiskLink* link, const char* key, const char* value, bool defer);
DiskLibError DiskLinkDDBRemove(DiskLink* link, const char* key, bool defer);
char** DiskLinkDDBEnum(DiskLink* link);  // ends with NULL
DiskLibError DiskLinkDDBEntriesSet(DiskLink* link, const DiskLibDBEntry* entries, uint32_t count);
DiskLibError DiskLinkDDBEntriesRemove(DiskLink* link, const char* const* keys, uint32_t count);

// Gives the disk a new content ID, or with 0 one that is made up; ends any resumable
// consolidation of the link.
DiskLibError DiskLinkUpdateContentID(DiskLink* link, uint32_t contentID);
// The link's open parent has changed: names its content ID of now.
DiskLibError DiskLinkFollowParent(DiskLink* link);

// --- Information and upkeep

DiskLibError DiskLinkIsAttachPossible(DiskLink* parent, DiskLink* child);
DiskLibError DiskLinkGetInfo(DiskLink* link, DiskLinkInfo** info);
DiskLibError DiskLinkSetInfo(DiskLink* link, const DiskLinkInfo* info);
void DiskLinkFreeInfo(DiskLinkInfo* info);
DiskLibError DiskLinkGetFragmentation(DiskLink* link, uint32_t* fragmented, uint32_t* allocated);
// This and the next three call `done` with the outcome when they return DISKLIB_ASYNC.
DiskLibError DiskLinkDefragment(DiskLink* link, DiskLibProgressRecord* progress,
                                DiskLibCompletionCB done, void* doneData,
                                const char* alternateDirectory);
DiskLibError DiskLinkShrink(DiskLink* link, DiskLibProgressFunc progress, void* progressData,
                            DiskLibCompletionCB done, void* doneData, uint32_t mode,
                            const char* alternateDirectory);
DiskLibError DiskLinkShrinkCancel(DiskLink* link, DiskLibCompletionCB done, void* doneData);
DiskLibError DiskLinkUnmap(DiskLink* link, uint64_t start, uint64_t count,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB done, void* doneData);
bool DiskLinkGetWorkNeeded(ExtentWork work, DiskLink* link, uint64_t argument1, uint64_t argument2,
                           uint64_t* sectors);
DiskLibError DiskLinkRekey(DiskLink* link, DiskLibDataKeys* keys, KeySafeUserRing* ring);
DiskLibError DiskLinkReencryptDescriptor(DiskLink* link, KeySafeUserRing* ring);
DiskLibError DiskLinkGetKeySafe(DiskLink* link, KeySafe** keySafe);
DiskLibError DiskLinkSetEncryptionKey(DiskLink* link, const char* keySafeText, uint32_t keyID);
DiskLibError DiskLinkCheck(DiskLink* link, DiskLibCheckResults* summary,
                           DiskLinkCheckResults** results);
DiskLibError DiskLinkRepair(DiskLink* link, DiskLinkCheckResults* results);
void DiskLinkCheckResultsFree(DiskLinkCheckResults* results);
DiskLibError DiskLinkSetPerformanceHint(DiskLink* link, uint32_t hint);
void DiskLinkPeriodic(DiskLink* link);
bool DiskLinkCanInvalidateSectorChunks(const DiskLink* link);
DiskLibError DiskLinkInvalidateSectorChunks(DiskLink* link, uint64_t chunkSize,
                                            DiskLibProgressRecord* progress,
                                            const BitVector* chunks);
DiskLibError DiskLinkGetAllocatedSectorChunks(DiskLink* link, uint64_t chunkSize, uint64_t start,
                                              uint64_t count, uint32_t option, uint32_t flags,
                                              void* argument, BitVector* chunks);
DiskLibError DiskLinkSetTrackFileName(DiskLink* link, const char* path);
DiskLibError DiskLinkRefreshDescriptor(DiskLink* link, KeySafeUserRing* ring);
void DiskLinkUpdateConsolidateInfo(DiskLink* link, const char* destination);
uint64_t DiskLinkGetResumeConsolidateSector(const DiskLink* link);
void DiskLinkSetResumeConsolidateSector(DiskLink* link, uint64_t sector);
DiskLibError DiskLinkGetSize(DiskLink* link, uint32_t flags, DiskLibSizeInfo* size);
DiskLibError DiskLinkGetSpaceUsedInfo(DiskLink* link, DiskLinkSpaceUsed** used);
void DiskLinkFreeSpaceUsedInfo(DiskLinkSpaceUsed* used);
DiskLibError DiskLinkCloneFileCopy(DiskLink* source, DiskLink* destination, uint8_t option,
                                   uint32_t optionWord, void* argument1, void* argument2);
DiskLibError DiskLinkGetUnmapInfo(DiskLink* link, DiskLibUnmapInfo* info);
DiskLibError DiskLinkGetBlockSizes(DiskLink* link, uint32_t sizes[3]);
void DiskLinkSetCallback(DiskLink* link, uint32_t kind, void* callback);
DiskLibError DiskLinkMoveDescriptor(DiskLink* link, const char* oldPath, const char* newPath);
DiskLibError DiskLinkConvertAllocationType(DiskLink* link, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData);
