// Chains: opening, closing and the way of a request through the links.
#include "disk/diskChainInt.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <set>
#include <string>
#include <thread>

#include "base/iov.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/nativeSnapshotsInt.h"
#include "io/file.h"

namespace {

// Builds a chain out of a disk and its parents, sends requests into the top link, and decides run
// by run whether a link serves a piece or its parent does. The links are a doubly linked list:
// `parent` leads down to the base and `child` back up to chain->links. DiskChainOpen fills the
// list through OpenLinks and then opens the sub-chain over it; DiskChainClose stops a combine,
// closes the sub-chain and then the links. DiskChainAttach closes both sub-chains before it joins
// two lists. Requests finish through completion records, and DiskChainAwait lets a thread wait for
// one.
struct DataKeysDeleter {
    void operator()(DiskLibDataKeys* keys) const {
        DiskLibDataKeysDestroy(keys);
    }
};
using OwnedDataKeys = std::unique_ptr<DiskLibDataKeys, DataKeysDeleter>;

// An error doesn't stop the walk, as the links below would stay open. The last error is the one
// returned, and NULL, an empty chain, counts as success.
DiskLibError CloseLinks(DiskLink* link) {
    DiskLibError result = DISKLIB_SUCCESS;
    while (link != nullptr) {
        DiskLink* parent = link->parent;
        const DiskLibError error = DiskLinkClose(link);
        if (!DiskLibOk(error)) {
            result = error;
        }
        link = parent;
    }
    return result;
}

void LogChain(const DiskChain* chain) {
    constexpr uint32_t level = logDetail + 1;
    if (!Log_IsEnabled(level)) {
        return;
    }
    const DiskLink* link = chain->links;
    while (link->parent != nullptr) {
        link = link->parent;
    }
    for (; link != nullptr; link = link->child) {
        Log_Level(level, "DISKLIB-CHAIN : %s/----------------------------------------\n",
                  link->parent != nullptr ? "`" : " ");
        DiskLinkLogInfo(link);
        Log_Level(level, "DISKLIB-CHAIN : %s\\----------------------------------------\n",
                  link->child != nullptr ? "," : " ");
        if (link->child != nullptr) {
            Log_Level(level, "DISKLIB-CHAIN : |\n");
        }
    }
}

// The flags for the link that is the `depth`th parent. Parents are only read, unless several
// writers share the chain or a name space is being locked through the first of them.
DiskLibError LinkFlags(DiskLibOpenFlags flags, uint32_t depth, DiskLibOpenFlags* linkFlags) {
    *linkFlags = flags;
    if (depth == 0) {
        return DISKLIB_SUCCESS;
    }
    // With OPEN_LOCKFORNS the first parent keeps the caller's flags and so stays writable, while
    // the second gets OPEN_RDONLY as usual. Hence OPEN_RDONLY and OPEN_MULTIWRITER are refused
    // together with it.
    if (depth == 1 && (flags & OPEN_LOCKFORNS) != 0) {
        if ((flags & (OPEN_MULTIWRITER | OPEN_RDONLY)) != 0) {
            Log_Level(logDetail + 1,
                      "DISKLIB-CHAIN : OPEN_LOCKFORNS conflict with MW/RO - flags 0x%x\n", flags);
            return DISKLIB_INVAL;
        }
        return DISKLIB_SUCCESS;
    }
    if ((flags & OPEN_MULTIWRITER) == 0) {
        *linkFlags |= OPEN_RDONLY;
    }
    return DISKLIB_SUCCESS;
}

// The path of the link's parent, or nothing for a base.
DiskLibError FindParent(DiskLink* link, const char* path, Owned<char>* parentPath) {
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "failed to get info: %s", DiskLib_Err2String(error));
        return error;
    }
    if (info->parentFileNameHint != nullptr) {
        char* resolved = nullptr;
        error = DiskLibGetParentFullPathInt(path, info->parentFileNameHint, true, &resolved);
        // Taken over before the error is looked at, so that the text is freed in either case.
        parentPath->reset(resolved);
        if (!DiskLibOk(error)) {
            DISKCHAIN_LOG(logError, "Failed to get full path for '%s': %s",
                          info->parentFileNameHint, DiskLib_Err2String(error));
        } else if (strcmp(resolved, path) == 0) {
            DISKCHAIN_LOG(logError, "Disk '%s' points to itself as parent", path);
            error = DISKLIB_INVALIDDISK;
        }
    }
    DiskLinkFreeInfo(info);
    return error;
}

// Opens the disk and, if asked, its parents. What was opened is in the chain also after a failure.
DiskLibError OpenLinks(const DiskLibOpenParam* request, const char* logName, DiskChain* chain) {
    const OwnedDataKeys keys(DiskLibDataKeysCreate());
    std::set<std::string> visited;
    Owned<char> path(UtilSafeStrdup0(request->fileName));
    DiskLink* last = nullptr;
    for (uint32_t depth = 0; path != nullptr; depth++) {
        DiskLibOpenParam linkRequest = *request;
        linkRequest.fileName = path.get();
        DiskLibError error = LinkFlags(request->flags, depth, &linkRequest.flags);
        if (!DiskLibOk(error)) {
            return error;
        }
        // Stops a loop of parents: for A, B and A again the third insert fails, where the walk
        // would otherwise not end.
        if (!visited.insert(path.get()).second) {
            return DISKLIB_INVALIDDISK;
        }
        DiskLink* link = nullptr;
        error = DiskLinkOpen(&linkRequest, keys.get(), &link);
        // Ends after the first disk in either case. Nothing has been put in the chain, so
        // DiskChainOpen has no links to close.
        if ((request->flags & OPEN_DESCRIPTOR_ONLY) != 0) {
            return error;
        }
        if (!DiskLibOk(error)) {
            // These errors reach the caller as they are even when a parent causes them. Other
            // failures of a parent become DISKLIB_OPENPARENT, which tells them from a failure of
            // the disk itself.
            if (depth == 0 || error == DISKLIB_NOSPACE || error == DISKLIB_NEEDKEY ||
                error == DISKLIB_TOOMANYOPENFILES) {
                return error;
            }
            const Owned<char> parentName(DiskLibSanitizeFileName(path.get()));
            DISKCHAIN_LOG(logError, "\"%s\": Failed to open parent \"%s\": %s", logName,
                          parentName.get(), DiskLib_Err2String(error));
            return DISKLIB_OPENPARENT;
        }
        link->child = last;
        if (last == nullptr) {
            chain->links = link;
        } else {
            last->parent = link;
            // Checked once the link is in the list, so that DiskChainOpen closes it too if the two
            // don't fit.
            error = DiskLinkIsAttachPossible(link, last);
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        last = link;
        // Without OPEN_PARENT the walk ends here, though the disk may have a parent. DiskChainOpen
        // then finds a parent's content ID in the last link and leaves `complete` false.
        if ((linkRequest.flags & OPEN_PARENT) == 0) {
            break;
        }
        Owned<char> parentPath;
        error = FindParent(link, path.get(), &parentPath);
        if (!DiskLibOk(error)) {
            return error;
        }
        path = std::move(parentPath);
    }
    return DISKLIB_SUCCESS;
}

bool IsZeros(const IOVector* vector) {
    return !IOV_HasData(vector) || IOV_IsZero(vector);
}

}  // namespace

// Replaces the vector's memory with the shared zero buffer, repeated as often as needed. With a
// buffer of Z bytes and 2 * Z + 512 bytes to cover, the count rounds up to 3 and the entries get
// Z, Z and 512 bytes. The buffer is const, so the vector may only be written to disk from then on,
// not read into.
void DiskLibPointAtZeros(IOVector* vector) {
    const uint64_t count = (vector->numBytes + diskLibZeroBufferSize - 1) / diskLibZeroBufferSize;
    if (vector->numEntries < count) {
        free(vector->ownedEntries);
        vector->ownedEntries =
            static_cast<struct iovec*>(UtilSafeCalloc0(count, sizeof(struct iovec)));
        vector->entries = vector->ownedEntries;
    }
    vector->numEntries = static_cast<uint32_t>(count);
    uint64_t left = vector->numBytes;
    for (uint64_t i = 0; i < count; i++) {
        const size_t length = std::min<uint64_t>(left, diskLibZeroBufferSize);
        vector->entries[i] = {const_cast<void*>(diskLibZeroBuffer), length};
        left -= length;
    }
}

DiskLibError DiskChainOpen(const DiskLibOpenParam* request, DiskChain** result) {
    const Owned<char> logName(DiskLibSanitizeFileName(request->fileName));
    Log_Level(logDetail + 3, "DISKLIB-CHAIN : %s Opening \"%s\": flags \"0x%08x\"\n", __func__,
              logName.get(), request->flags);
    auto* chain = new DiskChain();
    chain->openFlags = request->flags;
    chain->openReserved = request->reserved;
    DiskLibError error = OpenLinks(request, logName.get(), chain);
    // Success without a chain: `result` isn't set.
    if (DiskLibOk(error) && (request->flags & OPEN_DESCRIPTOR_ONLY) != 0) {
        delete chain;
        return error;
    }
    if (DiskLibOk(error)) {
        ChainInfo* info = nullptr;
        error = DiskChainGetInfo(chain, &info);
        if (DiskLibOk(error)) {
            chain->capacity = info->links[0]->capacity;
            // If the last link opened names no parent, the chain reaches down to the base.
            chain->complete = info->links.back()->parentCID == DISKLIB_NO_PARENT;
            chain->links->holders = BlockHolders::Create(chain->links, *info);
            LogChain(chain);
            error = ChainQlxOpenSubChain(chain, request->flags, info);
        }
    }
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "\"%s\": failed to open: %s.", logName.get(),
                      DiskLib_Err2String(error));
        // OpenLinks leaves the links it got in the chain, so a failure at any step is cleaned up
        // here.
        CloseLinks(chain->links);
        delete chain;
        return error;
    }
    Log_Level(logDetail + 3, "DISKLIB-CHAIN : %s \"%s\" : open successful.\n", __func__,
              logName.get());
    *result = chain;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainClose(DiskChain* chain) {
    // Comes first, for a combine may still be using the links on its own thread. The call waits
    // for its end, unless it is made on that thread.
    DiskChainCombineCancel(chain);
    const DiskLibError nodeError = ChainQlxCloseSubChain(chain, true);
    const DiskLibError error = CloseLinks(chain->links);
    delete chain;
    DISKCHAIN_LOG(logDetail + 3, "chain closed.");
    return DiskLibOk(error) ? nodeError : error;
}

const char* DiskChainFileName(const DiskChain* chain) {
    return DiskLinkFileName(chain->links);
}

// Offset 0 is the top link. In a chain of three, 2 is the base and 3 gives NULL.
DiskLink* DiskChainGetLink(const DiskChain* chain, uint32_t offset) {
    DiskLink* link = chain->links;
    while (link != nullptr && offset-- > 0) {
        link = link->parent;
    }
    return link;
}

DiskLibError DiskChainRWv(DiskChain* chain, const IOVector* vector,
                          DiskLinkCompletionRecord* record) {
    const DiskRequest request = {
        .chain = chain,
        .record = record,
        .updateCID = (chain->openFlags & OPEN_KEEP_CID) == 0,
    };
    return DiskLinkRWv(chain->links, request, vector);
}

// The piece is owned here and freed on each path, or passed to the copy handler along with that
// duty. DISKLIB_ASYNC means that the record has been or will be told of the bytes.
DiskLibError DiskChainCopyRWv(Extent* extent, const DiskRequest& request, IOVector* piece,
                              ExtentRun run) {
    if (request.copy != nullptr) {
        return request.copy->handler(extent, request, piece, run);
    }
    const DiskLink* link = extent->link;
    const bool ownsRun = run == EXTENT_RUN_HELD || !piece->read;
    if (!ownsRun) {
        // An absent run is the parent's to answer. With no parent open, or for a run known to be
        // zero, the reader gets zeros.
        if (run == EXTENT_RUN_ABSENT && link->parent != nullptr) {
            DiskLinkRWv(link->parent, request, piece);
        } else {
            IOV_Zero(piece);
            DiskLinkCompletionRecordUpdate(request.record, piece->numBytes, DISKLIB_SUCCESS);
        }
        IOV_Free(piece);
        return DISKLIB_ASYNC;
    }
    if (run != EXTENT_RUN_HELD && IsZeros(piece)) {
        // Without a parent below, whether it is open or not, the run reads as zeros already.
        if (run == EXTENT_RUN_ZERO || !DiskLinkHasParent(link)) {
            DiskLinkCompletionRecordUpdate(request.record, piece->numBytes, DISKLIB_SUCCESS);
            IOV_Free(piece);
            return DISKLIB_ASYNC;
        }
        // Here the parent may hold other data for the run, so the zeros have to be written to hide
        // it. They come from the shared buffer, as the piece may carry no data.
        DiskLibPointAtZeros(piece);
    }
    const DiskLibError error = DiskLinkExtentDoRWvRebased(extent, request, piece);
    IOV_Free(piece);
    return error;
}

bool DiskChainWait(DiskChain* chain) {
    bool waited = false;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        waited |= DiskLinkWait(link);
    }
    return waited;
}

DiskLibError DiskChainAwait(DiskChain* chain, const std::atomic<DiskLibError>* result,
                            const IOVector* vector) {
    // How often a request may be found missing, with nothing in flight, before it counts as lost:
    // at first without a pause, then about a minute. Turns, as a clock runs on while a process is
    // stopped.
    constexpr int turnsWithoutPause = 1000;
    constexpr int turnsUntilLost = turnsWithoutPause + 60000;
    // It can go on with further I/O of its own between two looks at the chain.
    for (int turns = 0;; turns++) {
        const DiskLibError error = result->load(std::memory_order_acquire);
        if (error != DISKLIB_ASYNC) {
            return error;
        }
        // I/O found in flight starts the count again. Otherwise turns 1001 to 61000 sleep a
        // millisecond each, at least a minute in all, and the turn after them panics.
        if (DiskChainWait(chain)) {
            turns = 0;
        } else if (turns > turnsUntilLost) {
            Log("DISKLIB-LIB   : no answer. numBytes didn't reach 0. Dumping iov.\n");
            IOV_Log(vector);
            Panic("DISKLIB-LIB   : a request was lost.\n");
        } else if (turns > turnsWithoutPause) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        } else {
            std::this_thread::yield();
        }
    }
}

void DiskChainPeriodic(DiskChain* chain) {
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        DiskLinkPeriodic(link);
    }
}

DiskLibError DiskChainIsAttachPossible(DiskChain* parent, DiskChain* child) {
    DiskLink* last = child->links;
    while (last->parent != nullptr) {
        last = last->parent;
    }
    return DiskLinkIsAttachPossible(parent->links, last);
}

// On success the parent's links belong to the child and the parent chain is deleted. On failure
// both chains keep their own links and remain the caller's.
DiskLibError DiskChainAttach(DiskChain* parent, DiskChain* child) {
    DiskLibError error = DiskChainIsAttachPossible(parent, child);
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "Failed to attach: %s", DiskLib_Err2String(error));
        return error;
    }
    const auto reopen = [](DiskChain* chain) {
        const DiskLibError result = ChainQlxOpenSubChain(chain, chain->openFlags, nullptr);
        if (!DiskLibOk(result)) {
            DISKCHAIN_LOG(logWarning, "Failed to reopen chain: %s", DiskLib_Err2String(result));
        }
        return result;
    };
    // No sub-chain may be open over a list that is about to change. If the second close fails,
    // both are opened again and the error of that close is returned.
    error = ChainQlxCloseSubChain(child, false);
    if (DiskLibOk(error)) {
        error = ChainQlxCloseSubChain(parent, false);
        if (!DiskLibOk(error)) {
            reopen(parent);
            reopen(child);
        }
    }
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "Failed to close a subchain: %s", DiskLib_Err2String(error));
        return error;
    }
    DiskLink* last = child->links;
    while (last->parent != nullptr) {
        last = last->parent;
    }
    const bool wasComplete = child->complete;
    last->parent = parent->links;
    parent->links->child = last;
    // The joined chain reaches the base exactly if the parent did.
    child->complete = parent->complete;
    error = reopen(child);
    if (!DiskLibOk(error)) {
        // The lists are parted before either sub-chain is opened again, as each is to cover its
        // own links alone.
        last->parent = nullptr;
        parent->links->child = nullptr;
        child->complete = wasComplete;
        reopen(parent);
        reopen(child);
        return error;
    }
    // Otherwise DiskChainClose would close the links that the child has just taken over.
    parent->links = nullptr;
    DiskChainClose(parent);
    child->links->holders = nullptr;  // which knew the old parents alone
    LogChain(child);
    return DISKLIB_SUCCESS;
}
