// Combining: the data of neighbouring links is folded into the lowest of them, the destination.
//
// Each chunk of the disk is read from the uppermost link, the source, with a copy context: the
// links hand over what they hold, run by run, and whatever isn't the destination's already is
// written to it. The links above stay whole until the caller deletes them, so that the disk reads
// the same at any moment. All of this happens on one thread, which may be the combine's own.
#include <sys/uio.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLinkLockInt.h"
#include "disk/nativeSnapshotsInt.h"

namespace {

// Of a combine that isn't done in steps. Limits the memory that is in use at a time.
constexpr uint64_t chunkSectors = 0x8000;
// At least 64 full chunks of chunkSectors lie between two checkpoints, as 0x200000 / 0x8000 = 64.
constexpr uint64_t checkpointSectors = 0x200000;
constexpr size_t bufferAlignment = 4096;

// The first three keys are written to the source together and make up a checkpoint. The last is
// set in the destination's child while the destination's content ID changes.
constexpr char resumeSectorKey[] = "resumeConsolidateSector";
constexpr char resumeNameKey[] = "consolidateDestFileName";
constexpr char resumeCIDKey[] = "consolidateDestCID";
constexpr char alternateCIDKey[] = "alternateParentCID";

// Eight digits and the terminating zero fill the nine bytes. The fixed width matters, since
// FindCheckpoint compares such texts: 0x1a is "0000001a".
std::string Hex(uint32_t value) {
    char text[9];
    snprintf(text, sizeof text, "%08x", value);
    return text;
}

DiskLibError GetCID(DiskLink* link, uint32_t* cid) {
    DiskLinkInfo* info = nullptr;
    const DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "Failed to get link info: %s", DiskLib_Err2String(error));
        return error;
    }
    *cid = info->cid;
    DiskLinkFreeInfo(info);
    return DISKLIB_SUCCESS;
}

// The younger a link, the more its values count.
DiskLibError CopyDatabase(DiskLink* destination, const DiskLink* source) {
    DiskLibError error = DISKLIB_SUCCESS;
    for (DiskLink* link = destination->child;; link = link->child) {
        char** keys = DiskLinkDDBEnum(link);
        for (char** key = keys; key != nullptr && *key != nullptr; key++) {
            const Owned<char> name(*key);
            const bool own = (DatabaseKeyOf(name.get()).rules & DBKEY_NOT_COMBINED) != 0;
            char* text = nullptr;
            if (own || !DiskLibOk(error) || !DiskLibOk(DiskLinkDDBGet(link, name.get(), &text)) ||
                text == nullptr) {
                continue;
            }
            const Owned<char> value(text);
            error = DiskLinkDDBSet(destination, name.get(), value.get(), true);
        }
        free(keys);
        if (!DiskLibOk(error)) {
            DISKCHAIN_LOG(logError, "Failed to set DDB entry: %s", DiskLib_Err2String(error));
            return error;
        }
        if (link == source) {
            return DISKLIB_SUCCESS;
        }
    }
}

// Gives the destination another content ID. Its child can be opened over it at every step, for it
// names both IDs while they change.
DiskLibError ChangeCID(DiskLink* destination, uint32_t cid) {
    DiskLink* child = destination->child;
    uint32_t old = 0;
    DiskLibError error = GetCID(destination, &old);
    if (!DiskLibOk(error) || old == cid) {
        return error;
    }
    // For a change from 11111111 to 22222222, the child names 11111111 as its parent's ID and
    // notes 22222222 beside it before the destination changes. So it fits the destination both
    // before and after the next call.
    error = DiskLinkDDBSet(child, alternateCIDKey, Hex(cid).c_str(), false);
    if (DiskLibOk(error)) {
        error = DiskChainUpdateCIDOrParentCID(destination, false, cid);
    }
    if (DiskLibOk(error)) {
        error = DiskLinkDDBRemove(child, alternateCIDKey, true);
    }
    if (DiskLibOk(error)) {
        error = DiskChainUpdateCIDOrParentCID(child, true, cid);
    }
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "Failed to update the content ID of the destination: %s",
                      DiskLib_Err2String(error));
    }
    return error;
}

// The destination now holds what the source reads as, so it takes the source's content ID as well.
// A link above the source names that ID as its parent's and fits the destination once the links
// between are gone.
DiskLibError FinishDescriptors(DiskLink* destination, DiskLink* source, uint32_t sourceCID) {
    DiskLibError error = CopyDatabase(destination, source);
    if (DiskLibOk(error)) {
        error = ChangeCID(destination, sourceCID);
    }
    // For the case that the content ID is an old one.
    return DiskLibOk(error) ? DiskLinkDDBSet(destination, nullptr, nullptr, false) : error;
}

DiskLibError FindRange(DiskChain* chain, uint32_t firstLink, uint32_t numLinks, DiskLink** source,
                       DiskLink** destination) {
    uint32_t length = 0;
    for (const DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        length++;
    }
    // The number of links is checked first, so that the subtraction can't wrap. With 4 links in
    // the chain and numLinks 3, firstLink may be 0 or 1; for 1 the source is link 1 and the
    // destination link 3.
    if (numLinks < 2 || numLinks > length || firstLink > length - numLinks) {
        DISKCHAIN_LOG(logError, "bogus numLinks or linkOffset: %u %u, chainLen = %u", numLinks,
                      firstLink, length);
        return DISKLIB_INVAL;
    }
    *source = DiskChainGetLink(chain, firstLink);
    *destination = DiskChainGetLink(chain, firstLink + numLinks - 1);
    for (const DiskLink* link = *source;; link = link->parent) {
        if ((link->openFlags & OPEN_RDONLY) != 0) {
            DISKCHAIN_LOG(logError, "'%s' isn't open for writing.", link->descriptor->logName);
            return DISKLIB_RDONLY;
        }
        if (link == *destination) {
            return DISKLIB_SUCCESS;
        }
    }
}

}  // namespace

// What a running combine shares with the rest of the chain. As a DiskCopyContext it travels with
// the read requests, so that TakeRun finds it again. The chain holds a shared pointer to it while
// the combine runs, and a canceller takes another, so that it is still there after the combine has
// let go of it. `lock` guards the fields below it; nextSector is advanced under it too, as
// DiskChainCombineNextChunk looks at it from other threads.
struct DiskChainCombineState : DiskCopyContext {
    DiskChain* chain;
    DiskLink* source;
    DiskLink* destination;
    uint32_t sourceCID;
    std::unique_ptr<DiskLibProgressRecord> progress;
    uint64_t nextSector;  // everything below is in the destination
    uint64_t sinceCheckpoint;
    std::atomic<bool> hasCopied;  // something since the last checkpoint
    std::atomic<bool> cancelled;

    // The combine's own thread waits for one of these.
    std::mutex lock;
    std::condition_variable changed;
    bool chunkWanted;
    bool ended;
    // Lets DiskChainCombineCancel see that it is called from within the combine, where waiting for
    // the end would never return.
    std::thread::id thread;
};

namespace {

bool IsCancelled(const DiskChainCombineState* state) {
    return state->cancelled || (state->progress != nullptr && state->progress->cancel);
}

bool IsDone(const DiskChainCombineState* state) {
    return state->nextSector == state->chain->capacity;
}

// --- Copying

// A run of sectors on its way to the destination.
struct PieceCopy {
    DiskChainCombineState* state;
    DiskLinkCompletionRecord* chunk;
    Owned<char> buffer;  // NULL for zeros
    IOVector* vector;
    // The two are used one after the other: `read` leads to PieceRead, which starts the write, and
    // `write` leads to PieceWritten. Zeros need no read and skip the first.
    DiskLinkCompletionRecord read;
    DiskLinkCompletionRecord write;
};

// The end of each piece, whether it was copied or failed. The copy is taken over and freed here.
// The chunk's record comes last, for once its bytes are complete CopyChunk may return, and the
// record is on its stack.
void PieceWritten(void* data, DiskLibError error) {
    const std::unique_ptr<PieceCopy> copy(static_cast<PieceCopy*>(data));
    const uint64_t bytes = copy->vector->numBytes;
    IOV_Free(copy->vector);
    if (DiskLibOk(error)) {
        DiskLibProgressRecordUpdate(copy->state->progress.get(), bytes);
    }
    DiskLinkCompletionRecordUpdate(copy->chunk, bytes, error);
}

void PieceRead(void* data, DiskLibError error) {
    auto* copy = static_cast<PieceCopy*>(data);
    if (!DiskLibOk(error)) {
        PieceWritten(copy, error);
        return;
    }
    copy->vector->read = false;
    DiskLinkCompletionRecordInit(&copy->write, copy->vector->numBytes, PieceWritten, copy, true);
    DiskLinkRWv(copy->state->destination, {copy->state->chain, &copy->write}, copy->vector);
}

// A vector over the piece's sectors and the given memory, which is used over and over.
IOVector* MakeVector(const IOVector* piece, void* memory, uint64_t size) {
    // Rounds up: a piece of 10240 bytes over 4096 bytes of memory gets 3 entries of 4096, 4096 and
    // 2048 bytes. When the memory is as large as the piece, there is one entry.
    const auto count = static_cast<uint32_t>((piece->numBytes + size - 1) / size);
    IOVector* vector = IOV_Allocate(count);
    vector->startSector = piece->startSector;
    vector->numSectors = piece->numSectors;
    vector->numBytes = piece->numBytes;
    vector->read = true;
    for (uint32_t i = 0; i < count; i++) {
        vector->entries[i] = {memory, std::min(piece->numBytes - i * size, size)};
    }
    return vector;
}

void CopyPiece(DiskChainCombineState* state, Extent* extent, const IOVector* piece,
               DiskLinkCompletionRecord* record, bool zeros) {
    state->hasCopied = true;
    auto* copy = new PieceCopy;
    copy->state = state;
    copy->chunk = record;
    // Zeros are written although nothing has to be read, because the destination may hold older
    // data there that the zeros hide.
    if (zeros) {
        copy->vector =
            MakeVector(piece, const_cast<void*>(diskLibZeroBuffer), diskLibZeroBufferSize);
        PieceRead(copy, DISKLIB_SUCCESS);
        return;
    }
    void* block = nullptr;
    VERIFY(posix_memalign(&block, bufferAlignment, piece->numBytes) == 0);
    copy->buffer.reset(static_cast<char*>(block));
    copy->vector = MakeVector(piece, block, piece->numBytes);
    DiskLinkCompletionRecordInit(&copy->read, piece->numBytes, PieceRead, copy, true);
    IOVector* own = IOV_Duplicate(copy->vector);  // which the extent may change
    const DiskLibError error = DiskLinkExtentDoRWvRebased(extent, {state->chain, &copy->read}, own);
    IOV_Free(own);
    // With DISKLIB_ASYNC the read record calls PieceRead, or already has, and the copy is no
    // longer to be touched. After any other result, success included, the next step has to be
    // started here.
    if (error != DISKLIB_ASYNC) {
        PieceRead(copy, error);
    }
}

// Takes what a link has for a part of the chunk.
DiskLibError TakeRun(Extent* extent, const DiskRequest& request, IOVector* piece, ExtentRun run) {
    auto* state = static_cast<DiskChainCombineState*>(request.copy);
    DiskLinkCompletionRecord* record = request.record;
    DiskLink* parent = extent->link->parent;
    // Once a piece of the chunk has failed or the combine is cancelled, nothing more is copied.
    // The bytes are still counted, since the chunk ends only when its record has heard of all of
    // them.
    const DiskLibError failed = record->error.load(std::memory_order_relaxed);
    if (!DiskLibOk(failed) || IsCancelled(state)) {
        DiskLinkCompletionRecordUpdate(record, piece->numBytes,
                                       !DiskLibOk(failed) ? failed : DISKLIB_CANCELLED);
    } else if (run != EXTENT_RUN_ABSENT) {
        CopyPiece(state, extent, piece, record, run == EXTENT_RUN_ZERO);
    } else if (parent != state->destination) {
        // The request keeps its copy context, so the parent's runs come back to this function.
        DiskLinkRWv(parent, request, piece);
    } else {  // the destination has it
        DiskLibProgressRecordUpdate(state->progress.get(), piece->numBytes);
        DiskLinkCompletionRecordUpdate(record, piece->numBytes, DISKLIB_SUCCESS);
    }
    IOV_Free(piece);
    return DISKLIB_ASYNC;
}

// Reads a chunk through the source and waits until its bytes are all accounted for. Of 8 sectors,
// the source may hold 4, a link in the middle 2 and the destination 2: the first 6 are copied, the
// last 2 only counted. The record, the vector and the result are on the stack, so there must be no
// return before the end.
DiskLibError CopyChunk(DiskChainCombineState* state, uint64_t numSectors) {
    IOVector vector;
    struct iovec entry;
    IOV_MakeSingleIOV(&vector, &entry, state->nextSector, numSectors, DISKLIB_SECTOR_SIZE,
                      reinterpret_cast<void*>(iovNoData), true);
    entry.iov_len = 0;
    std::atomic<DiskLibError> result = DISKLIB_ASYNC;
    DiskLinkCompletionRecord record;
    DiskLinkCompletionRecordInit(&record, vector.numBytes, DiskLibAsyncDone, &result, true);
    DiskLinkRWv(state->source, {state->chain, &record, state}, &vector);
    return DiskChainAwait(state->chain, &result, &vector);
}

// --- Start, checkpoints and end

DiskLibError FlushDestination(const DiskChainCombineState* state) {
    while (DiskLinkWait(state->destination)) {
    }
    return DiskLinkSyncData(state->destination);
}

// Notes in the source how far the destination has come. That counts for exactly this content of the
// destination: it gets a new content ID whenever somebody else writes to it, or combines other
// links into it.
void Checkpoint(DiskChainCombineState* state) {
    state->sinceCheckpoint = 0;
    state->hasCopied = false;
    uint32_t cid = 0;
    // The data has to be on storage before the note says so, or a combine that goes on from there
    // could leave a gap.
    DiskLibError error = FlushDestination(state);
    if (DiskLibOk(error)) {
        error = GetCID(state->destination, &cid);
    }
    if (DiskLibOk(error)) {
        const std::string sector = std::to_string(state->nextSector);
        const std::string cidText = Hex(cid);
        const DiskLibDBEntry entries[] = {
            {resumeSectorKey, sector.c_str()},
            {resumeNameKey, DiskLinkFileName(state->destination)},
            {resumeCIDKey, cidText.c_str()},
        };
        error = DiskLinkDDBEntriesSet(state->source, entries, std::size(entries));
    }
    if (DiskLibOk(error)) {
        DiskLinkSetResumeConsolidateSector(state->source, state->nextSector);
        // Read after the note is written, so that a write to the source between the start and now
        // shows as another content ID.
        error = GetCID(state->source, &cid);
    }
    if (DiskLibOk(error) && cid != state->sourceCID) {
        // Somebody wrote to the source, maybe where it was copied already. Later writes take the
        // note back themselves.
        error = DiskLinkDDBSet(state->source, resumeSectorKey, "0", false);
        DiskLinkSetResumeConsolidateSector(state->source, 0);
    }
    // Only a warning, as the copying itself isn't affected. A later attempt merely may have less
    // to go on from.
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logWarning, "Failed to note how far the combine is: %s",
                      DiskLib_Err2String(error));
    }
}

// Whether an earlier attempt at the same combine can go on.
bool FindCheckpoint(DiskChainCombineState* state, uint32_t destinationCID) {
    DiskLinkUpdateConsolidateInfo(state->source, DiskLinkFileName(state->destination));
    const uint64_t sector = DiskLinkGetResumeConsolidateSector(state->source);
    char* text = nullptr;
    DiskLinkDDBGet(state->source, resumeCIDKey, &text);
    const Owned<char> cid(text);
    // Sector 0 leaves nothing to go on from. Another content ID means that the destination has
    // changed since the note was made, so the copying starts from the beginning.
    if (sector == 0 || sector > state->chain->capacity || cid == nullptr ||
        Hex(destinationCID) != cid.get()) {
        return false;
    }
    state->nextSector = sector;
    DiskLibProgressRecordUpdate(state->progress.get(), sector * DISKLIB_SECTOR_SIZE);
    return true;
}

// While it is written to, the destination is neither what it was nor what it will be. A new content
// ID keeps its other children from being opened over that.
DiskLibError MarkDestination(DiskChainCombineState* state) {
    uint32_t cid = 0;
    const DiskLibError error = GetCID(state->destination, &cid);
    // With a usable checkpoint the content ID stays as it is, for the note is bound to it and a
    // new one would make it worthless.
    if (!DiskLibOk(error) || FindCheckpoint(state, cid)) {
        return error;
    }
    return ChangeCID(state->destination, DiskLibGenerateContentID(cid, state->sourceCID));
}

std::shared_ptr<DiskChainCombineState> Running(DiskChain* chain) {
    const std::lock_guard guard(chain->combineLock);
    return chain->combineState;
}

// Test and set happen under one lock, so a chain has one combine at a time.
bool Claim(DiskChain* chain, const std::shared_ptr<DiskChainCombineState>& state) {
    const std::lock_guard guard(chain->combineLock);
    if (chain->combineState != nullptr) {
        return false;
    }
    chain->combineState = state;
    return true;
}

void GiveUp(DiskChain* chain) {
    const std::lock_guard guard(chain->combineLock);
    chain->combineState = nullptr;
}

void SetThread(DiskChainCombineState* state) {
    const std::lock_guard guard(state->lock);
    state->thread = std::this_thread::get_id();
}

void AnnounceEnd(DiskChainCombineState* state) {
    const std::lock_guard guard(state->lock);
    state->ended = true;
    state->changed.notify_all();
}

DiskLibError Begin(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                   DiskLibProgressFunc progress, void* progressData,
                   std::shared_ptr<DiskChainCombineState>* result) {
    auto state = std::make_shared<DiskChainCombineState>();
    DiskLibError error = FindRange(chain, firstLink, numLinks, &state->source, &state->destination);
    if (DiskLibOk(error)) {
        error = GetCID(state->source, &state->sourceCID);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    state->handler = TakeRun;
    state->chain = chain;
    state->progress.reset(DiskLibProgressRecordCreate(chain->capacity, progress, progressData));
    if (!Claim(chain, state)) {
        DISKCHAIN_LOG(logError, "combine is already in progress.");
        return DISKLIB_INVAL;
    }
    {
        // A write to the source from now on shows in its content ID.
        const DiskLinkLock lock(state->source);
        state->source->contentIdUpdated = false;
    }
    error = MarkDestination(state.get());
    if (!DiskLibOk(error)) {
        GiveUp(chain);
        // Somebody may have found the state since Claim and be waiting for the end in
        // DiskChainCombineCancel.
        AnnounceEnd(state.get());
        return error;
    }
    *result = std::move(state);
    return DISKLIB_SUCCESS;
}

uint32_t IndexOf(const DiskLink* link) {
    uint32_t index = 0;
    for (; link->child != nullptr; link = link->child) {
        index++;
    }
    return index;
}

DiskLibError CombineInKernel(DiskChainCombineState* state) {
    // The range is passed on as an offset and a number of links: for a source at 1 and a
    // destination at 3 that is 1 and 3 - 1 + 1 = 3. The callback answers true as long as the
    // combine isn't cancelled.
    const uint32_t first = IndexOf(state->source);
    const DiskLibError error = GarnSparseExtentCombine(
        state->chain, first, IndexOf(state->destination) - first + 1, state->progress.get(),
        [](void* data) { return !IsCancelled(static_cast<DiskChainCombineState*>(data)); }, state);
    if (DiskLibOk(error)) {
        const std::lock_guard guard(state->lock);
        state->nextSector = state->chain->capacity;
    }
    return error;
}

DiskLibError NextChunk(DiskChainCombineState* state, uint64_t longest) {
    if (IsCancelled(state)) {
        return DISKLIB_CANCELLED;
    }
    if (state->chain->kernelNode != nullptr) {
        return CombineInKernel(state);
    }
    // The last chunk is cut at the end of the disk: with a capacity of 0x12000 and chunks of
    // 0x8000, the third has 0x2000 sectors.
    const uint64_t count = std::min(longest, state->chain->capacity - state->nextSector);
    const DiskLibError error = CopyChunk(state, count);
    if (!DiskLibOk(error)) {
        return error;
    }
    {
        const std::lock_guard guard(state->lock);
        state->nextSector += count;
    }
    state->sinceCheckpoint += count;
    // If nothing was copied, a note would save a later attempt little, as it only has to ask the
    // links again. At the end of the disk, End takes over.
    if (state->sinceCheckpoint >= checkpointSectors && state->hasCopied && !IsDone(state)) {
        Checkpoint(state);
    }
    return DISKLIB_SUCCESS;
}

// The data is on storage before any content ID says so, for the source is deleted next.
DiskLibError End(DiskChainCombineState* state, DiskLibError error) {
    // A cancelled combine can go on later from here. After other errors the last regular
    // checkpoint, if there is one, has to do.
    if (error == DISKLIB_CANCELLED && state->nextSector > 0) {
        Checkpoint(state);
    }
    uint32_t cid = 0;
    if (DiskLibOk(error)) {
        error = FlushDestination(state);
    }
    if (DiskLibOk(error)) {
        error = GetCID(state->source, &cid);
    }
    // A write to the source may have hit sectors that were copied already, so the destination must
    // not take over its content ID.
    if (DiskLibOk(error) && cid != state->sourceCID) {
        DISKCHAIN_LOG(logError, "The disk was written to while it was combined.");
        error = DISKLIB_CID_MISMATCH;
    }
    if (DiskLibOk(error)) {
        error = FinishDescriptors(state->destination, state->source, cid);
    }
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "Combine failed: %s.", DiskLib_Err2String(error));
    }
    return error;
}

void AwaitRequest(DiskChainCombineState* state) {
    std::unique_lock lock(state->lock);
    // Also wakes for a cancel, so that NextChunk can report it. Clearing the flag lets the next
    // request be made while this chunk is copied.
    state->changed.wait(lock, [&] { return state->chunkWanted || state->cancelled; });
    state->chunkWanted = false;
}

}  // namespace

DiskLibError DiskChainCombine(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                              DiskLibProgressFunc progress, void* progressData) {
    std::shared_ptr<DiskChainCombineState> state;
    DiskLibError error = Begin(chain, firstLink, numLinks, progress, progressData, &state);
    if (!DiskLibOk(error)) {
        return error;
    }
    SetThread(state.get());
    while (DiskLibOk(error) && !IsDone(state.get())) {
        error = NextChunk(state.get(), chunkSectors);
    }
    error = End(state.get(), error);
    // The chain isn't used after this call: whoever closes it may find no combine any more and
    // delete it without waiting.
    GiveUp(chain);
    AnnounceEnd(state.get());
    return error;
}

DiskLibError DiskChainCombineStart(DiskChain* chain, uint32_t firstLink, uint32_t numLinks,
                                   DiskLibProgressFunc progress, void* progressData,
                                   DiskChainCombineFinish finish, DiskLibCompletionCB done,
                                   void* doneData, DiskLibCompletionCB chunkDone, void* chunkData) {
    std::shared_ptr<DiskChainCombineState> state;
    const DiskLibError beginError =
        Begin(chain, firstLink, numLinks, progress, progressData, &state);
    if (!DiskLibOk(beginError)) {
        return beginError;
    }
    state->chunkWanted = true;
    // Whoever closes the chain waits for the end, after which only the state is used.
    std::thread([=] {
        SetThread(state.get());
        DiskLibError error = DISKLIB_SUCCESS;
        while (DiskLibOk(error) && !IsDone(state.get())) {
            AwaitRequest(state.get());
            error = NextChunk(state.get(), diskLibMiscOptions.combineChunkSectors);
            // The end of the last chunk and a failure are reported by `done` alone.
            if (DiskLibOk(error) && !IsDone(state.get())) {
                chunkDone(chunkData, DISKLIB_SUCCESS);
            }
        }
        // `finish` gets the result of the combine and decides what `done` is told. It still runs
        // with the chain claimed, so no second combine can start meanwhile.
        error = finish(doneData, End(state.get(), error));
        GiveUp(chain);
        done(doneData, error);
        AnnounceEnd(state.get());
    }).detach();
    return DISKLIB_ASYNC;
}

DiskLibError DiskChainCombineNextChunk(DiskChain* chain) {
    const std::shared_ptr<DiskChainCombineState> state = Running(chain);
    if (state == nullptr) {
        DISKCHAIN_LOG(logError,
                      "either combine is not set up for asynchronous mode or has been completed or "
                      "cancelled.");
        return DISKLIB_INVAL;
    }
    const std::lock_guard guard(state->lock);
    // One request can wait while a chunk is being copied, but not two, as the flag doesn't count.
    if (IsDone(state.get()) || state->chunkWanted) {
        DISKCHAIN_LOG(logInfo, "enough work has been started already.");
        return DISKLIB_INVAL;
    }
    state->chunkWanted = true;
    state->changed.notify_all();
    return DISKLIB_ASYNC;
}

DiskLibError DiskChainCombineCancel(DiskChain* chain) {
    const std::shared_ptr<DiskChainCombineState> state = Running(chain);
    if (state == nullptr) {
        return DISKLIB_INVAL;
    }
    std::unique_lock lock(state->lock);
    // Set under the lock, so that AwaitRequest can't miss it between its test and its sleep.
    state->cancelled = true;
    state->changed.notify_all();
    // The combine's own thread would wait for itself. Other callers return only after `ended` is
    // set, by which time the combine may also have completed.
    if (state->thread != std::this_thread::get_id()) {
        state->changed.wait(lock, [&] { return state->ended; });
    }
    return DISKLIB_SUCCESS;
}

// Does what End does to the descriptors, without copying data or checking for writes to the
// source. The data has to be in the destination beforehand.
DiskLibError DiskChainFixDescriptorAfterCombine(DiskChain* chain, uint32_t firstLink,
                                                uint32_t numLinks) {
    DiskLink* source = nullptr;
    DiskLink* destination = nullptr;
    uint32_t cid = 0;
    DiskLibError error = FindRange(chain, firstLink, numLinks, &source, &destination);
    if (DiskLibOk(error)) {
        error = GetCID(source, &cid);
    }
    return DiskLibOk(error) ? FinishDescriptors(destination, source, cid) : error;
}
