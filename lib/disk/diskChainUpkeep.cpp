// Operations that go from link to link.
#include <memory>
#include <string>

#include "base/bitVector.h"
#include "disk/diskChainInt.h"

namespace {

// Calls the function on each link of the range, with its number; the first failure ends the walk.
template <typename Function>
DiskLibError ForLinks(const DiskChain* chain, uint32_t first, uint32_t count, Function function) {
    // Link 0 is the disk itself, and each step to a parent adds one.
    uint32_t index = 0;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent, index++) {
        // The first test keeps the subtraction from wrapping, and comparing the difference instead
        // of first + count keeps a count of UINT32_MAX from overflowing. With first 1 and count 2,
        // links 1 and 2 pass; link 0 fails the first test and link 3 the second, as 3 - 1 is 2.
        if (index < first || index - first >= count) {
            continue;
        }
        const DiskLibError error = function(link, index);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    // A range that lies partly or wholly beyond the last link is no error: the walk just ends,
    // perhaps without a single call.
    return DISKLIB_SUCCESS;
}

// Treats the whole chain as a range from link 0 and drops the link number for callers that don't
// need it.
template <typename Function>
DiskLibError ForEachLink(const DiskChain* chain, Function function) {
    return ForLinks(chain, 0, UINT32_MAX, [&](DiskLink* link, uint32_t) { return function(link); });
}

// Defragments one link after the other, from the disk itself down.
struct Defragmentation {
    // The link in work; LinkDefragmented moves it on to the parent.
    DiskLink* link;
    // One record for all links, so that progress runs on over the chain instead of starting again
    // with each link.
    std::unique_ptr<DiskLibProgressRecord> progress;
    DiskLibCompletionCB done;
    void* doneData;
    // A copy, since the caller's string may be gone by the time a later link starts.
    std::string alternateDirectory;
    // Tells a null directory from an empty one, which the string alone can't.
    bool hasDirectory;
};

// Declared ahead because the two functions need each other: DefragmentLink passes LinkDefragmented
// as the completion, and that starts the next link.
DiskLibError DefragmentLink(Defragmentation* state);

// Completion of one link. After a success it goes on with the parent; at the last link or at the
// first error it reports to the caller and frees the state.
void LinkDefragmented(void* data, DiskLibError error) {
    auto* state = static_cast<Defragmentation*>(data);
    if (DiskLibOk(error) && state->link->parent != nullptr) {
        state->link = state->link->parent;
        DefragmentLink(state);
        return;
    }
    // Takes the state back from the raw pointer that went through the callbacks, so that it is
    // freed once done has returned.
    const std::unique_ptr<Defragmentation> owned(state);
    state->done(state->doneData, error);
}

// The state must outlive this call, as the link gets pointers to it and to its directory string.
// Nothing may use the state afterwards, since a completion could already have freed it.
DiskLibError DefragmentLink(Defragmentation* state) {
    return DiskLinkDefragment(state->link, state->progress.get(), LinkDefragmented, state,
                              state->hasDirectory ? state->alternateDirectory.c_str() : nullptr);
}

// Lets a unique_ptr release the keys through the library's own function, on early returns too.
struct DataKeysDeleter {
    void operator()(DiskLibDataKeys* keys) const {
        DiskLibDataKeysDestroy(keys);
    }
};

}  // namespace

// Adds up the counts and divides once, so that large links weigh more than small ones. Links with
// 50 of 100 and 0 of 900 give 50 * 100 / 1000 = 5, not the average of 25. After a failure the
// percentage covers just the links before the failing one.
DiskLibError DiskChainGetFragmentation(DiskChain* chain, uint32_t* percent) {
    // 64 bits, so that sums of 32-bit counts have room, and the multiplication by 100 as well.
    uint64_t fragmented = 0;
    uint64_t allocated = 0;
    const DiskLibError error = ForEachLink(chain, [&](DiskLink* link) {
        uint32_t a = 0;
        uint32_t b = 0;
        const DiskLibError result = DiskLinkGetFragmentation(link, &a, &b);
        if (DiskLibOk(result)) {
            fragmented += a;
            allocated += b;
        }
        return result;
    });
    *percent = allocated != 0 ? static_cast<uint32_t>(fragmented * 100 / allocated) : 0;
    return error;
}

DiskLibError DiskChainDefragment(DiskChain* chain, DiskLibProgressFunc progress, void* progressData,
                                 DiskLibCompletionCB done, void* doneData,
                                 const char* alternateDirectory) {
    uint64_t total = 0;
    bool possible = false;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        uint64_t work = 0;
        // One link that can be worked on is enough to start; a link that can't adds nothing to the
        // total.
        if (DiskLinkGetWorkNeeded(EXTENT_WORK_DEFRAGMENT, link, 0, 0, &work)) {
            total += work;
            possible = true;
        }
    }
    // Covers an empty chain too, so that DefragmentLink doesn't start with a null link. The error
    // goes to done, and the return value only says that the result comes that way.
    if (!possible) {
        done(doneData, DISKLIB_RDONLY);
        return DISKLIB_ASYNC;
    }
    std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(total, progress, progressData));
    // Not freed here: the raw pointer travels through the completions, and LinkDefragmented
    // deletes it at the end.
    auto* state = new Defragmentation{chain->links,
                                      std::move(record),
                                      done,
                                      doneData,
                                      alternateDirectory != nullptr ? alternateDirectory : "",
                                      alternateDirectory != nullptr};
    return DefragmentLink(state);
}

// Rekeys the disk itself, link 0. Keys that the caller gives are passed on as they are; without
// them the parents' data keys are first collected from the open links.
DiskLibError DiskChainRekey(DiskChain* chain, DiskLibDataKeys* keys, KeySafeUserRing* ring) {
    if (keys != nullptr) {
        return DiskLinkRekey(chain->links, keys, ring);
    }
    // The parents' keys can be collected only if all parents are open; in a partial chain some
    // would be missing.
    if (!chain->complete) {
        DISKCHAIN_LOG(logError, "cannot apply to partial chain");
        return DISKLIB_PARTIALCHAIN;
    }
    const std::unique_ptr<DiskLibDataKeys, DataKeysDeleter> parents(DiskLibDataKeysCreate());
    // Starts at 1 because link 0 is the one to be rekeyed. A disk without parents gives an empty
    // set and still goes on to the rekey.
    const DiskLibError error = ForLinks(chain, 1, UINT32_MAX, [&](DiskLink* link, uint32_t) {
        DiskLinkInfo* info = nullptr;
        DiskLibError result = DiskLinkGetInfo(link, &info);
        if (!DiskLibOk(result)) {
            return result;
        }
        // A link with neither a cipher context nor a key safe adds no key and is no error.
        if (info->cipherCtx != nullptr) {
            DiskLibDataKeysAdd(parents.get(), info->keyID, info->cipherCtx);
        } else if (info->hasKeySafe) {  // opened without I/O, so that its key isn't known
            result = DISKLIB_NOIO;
        }
        // Must be reached with DISKLIB_NOIO as well, which is why that case sets the result
        // instead of returning.
        DiskLinkFreeInfo(info);
        return result;
    });
    return DiskLibOk(error) ? DiskLinkRekey(chain->links, parents.get(), ring) : error;
}

// There is no way back: when a link fails, those before it have already been re-encrypted.
DiskLibError DiskChainReencryptDescriptor(DiskChain* chain, KeySafeUserRing* ring) {
    const DiskLibError error =
        ForEachLink(chain, [&](DiskLink* link) { return DiskLinkReencryptDescriptor(link, ring); });
    if (!DiskLibOk(error)) {
        DISKCHAIN_LOG(logError, "link ReencryptDescriptor failed: %s", DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError DiskChainCheck(DiskChain* chain, DiskLibCheckResults* summary,
                            DiskChainCheckResults** results) {
    auto list = std::make_unique<DiskChainCheckResults>();
    bool any = false;
    const DiskLibError error = ForEachLink(chain, [&](DiskLink* link) {
        // The place is made before the check, so that the results stand at the link's number even
        // if other links have none; DiskChainRepair relies on this. If only link 2 has something
        // to report, the list is null, null, results.
        list->links.push_back(nullptr);
        const DiskLibError result = DiskLinkCheck(link, summary, &list->links.back());
        any |= list->links.back() != nullptr;
        return result;
    });
    // The caller's pointer is written only if some link returned results. It must therefore be
    // null beforehand, and null after a success means that there is nothing to repair.
    if (!DiskLibOk(error)) {
        DiskChainCheckResultsFree(list.release());
    } else if (any) {
        *results = list.release();
    }
    return error;
}

DiskLibError DiskChainRepair(DiskChain* chain, const DiskChainCheckResults* results) {
    if (results == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Results and links are matched by number alone, so the chain must have the same links in the
    // same order as at the check. The list's length as the count keeps the index inside the list.
    return ForLinks(chain, 0, static_cast<uint32_t>(results->links.size()),
                    [&](DiskLink* link, uint32_t index) {
                        DiskLinkCheckResults* result = results->links[index];
                        return result != nullptr ? DiskLinkRepair(link, result) : DISKLIB_SUCCESS;
                    });
}

void DiskChainCheckResultsFree(DiskChainCheckResults* results) {
    if (results == nullptr) {
        return;
    }
    for (DiskLinkCheckResults* link : results->links) {
        DiskLinkCheckResultsFree(link);
    }
    delete results;
}

DiskLibError DiskChainSetPerformanceHint(DiskChain* chain, uint32_t hint) {
    return ForEachLink(chain,
                       [&](DiskLink* link) { return DiskLinkSetPerformanceHint(link, hint); });
}

DiskLibError DiskChainInvalidateSectorChunks(DiskChain* chain, uint32_t firstLink, uint32_t count,
                                             uint64_t chunkSize, DiskLibProgressFunc progress,
                                             void* progressData, const BitVector* chunks) {
    const std::unique_ptr<DiskLibProgressRecord> record(DiskLibProgressRecordCreate(
        BitVector_NumBitsSet(chunks) * chunkSize, progress, progressData));
    // All or none: a link that can't be changed, or whose child couldn't follow, is found first.
    DiskLibError error = ForLinks(chain, firstLink, count, [&](DiskLink* link, uint32_t) {
        // The child counts too, because a change to a link can give it another content ID, which
        // the child then has to take over. The disk itself has no child.
        if (!DiskLinkIsWritable(link) ||
            (link->child != nullptr && !DiskLinkIsWritable(link->child))) {
            return DISKLIB_RDONLY;
        }
        return DiskLinkCanInvalidateSectorChunks(link) ? DISKLIB_SUCCESS : DISKLIB_INVAL;
    });
    // Up to here nothing has been changed. In the second pass a failure leaves the links before it
    // invalidated.
    if (!DiskLibOk(error)) {
        return error;
    }
    return ForLinks(chain, firstLink, count, [&](DiskLink* link, uint32_t) {
        const DiskLibError linkError =
            DiskLinkInvalidateSectorChunks(link, chunkSize, record.get(), chunks);
        // Also after a failure the link may have another content ID.
        const DiskLibError childError =
            link->child != nullptr ? DiskLinkFollowParent(link->child) : DISKLIB_SUCCESS;
        // The link's own error comes first, and the child's counts only if the link succeeded.
        // Either one ends the walk.
        return DiskLibOk(linkError) ? childError : linkError;
    });
}

DiskLibError DiskChainGetAllocatedSectorChunks(DiskChain* chain, uint32_t firstLink, uint32_t count,
                                               uint64_t chunkSize, uint64_t start,
                                               uint64_t numSectors, uint32_t flags,
                                               DiskLibProgressFunc progress, void* progressData,
                                               BitVector* chunks) {
    // The count is widened to 64 bits by the multiplication: 3 links of 2000000000 sectors give
    // 6000000000, which 32 bits couldn't hold.
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(count * numSectors, progress, progressData));
    if (record != nullptr) {
        record->step = 1;
    }
    // The number passed on is counted from the disk itself and not from firstLink: with firstLink
    // 2, the first call gets 2.
    return ForLinks(chain, firstLink, count, [&](DiskLink* link, uint32_t index) {
        return DiskLinkGetAllocatedSectorChunks(link, chunkSize, start, numSectors, index, flags,
                                                record.get(), chunks);
    });
}

DiskLibError DiskChainSetTrackFileName(DiskChain* chain, uint32_t offset, const char* path) {
    DiskLink* link = DiskChainGetLink(chain, offset);
    if (link == nullptr) {
        DISKCHAIN_LOG(logInfo, "linkOffsetFromBottom parameter is too large");
        return DISKLIB_INVAL;
    }
    return DiskLinkSetTrackFileName(link, path);
}

DiskLibError DiskChainRefreshDescriptor(DiskChain* chain, KeySafeUserRing* ring) {
    return ForEachLink(chain,
                       [&](DiskLink* link) { return DiskLinkRefreshDescriptor(link, ring); });
}

DiskLibError DiskChainGetSize(DiskChain* chain, uint32_t firstLink, uint32_t count, uint32_t flags,
                              DiskLibSizeInfo* size) {
    *size = {};
    // All bits set is the neutral start for the AND below, where a flag survives only if each link
    // reports it: 0x3 and 0x1 give 0x1. A range without links leaves all bits set and the sizes
    // zero.
    size->flags = UINT32_MAX;
    return ForLinks(chain, firstLink, count, [&](DiskLink* link, uint32_t) {
        DiskLibSizeInfo one = {};
        const DiskLibError error = DiskLinkGetSize(link, flags, &one);
        // After a failure the sums of the earlier links stay in size, so they are complete only
        // together with a success.
        if (DiskLibOk(error)) {
            for (size_t i = 0; i < std::size(one.sizes); i++) {
                size->sizes[i] += one.sizes[i];
            }
            size->flags &= one.flags;
        }
        return error;
    });
}

// Goes on after a failure, unlike ForEachLink, so that one bad link doesn't keep the others from
// being flushed. Of several errors the last is returned; the log has them all.
DiskLibError DiskChainSyncData(DiskChain* chain) {
    DiskLibError result = DISKLIB_SUCCESS;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        const DiskLibError error = DiskLinkSyncData(link);
        if (!DiskLibOk(error)) {
            DISKCHAIN_LOG(logInfo, "failed to flush link: %s", DiskLib_Err2String(error));
            result = error;
        }
    }
    return result;
}

DiskLibError DiskChainGetSpaceUsedInfo(DiskChain* chain, DiskChainSpaceUsed** used) {
    auto list = std::make_unique<DiskChainSpaceUsed>();
    const DiskLibError error = ForEachLink(chain, [&](DiskLink* link) {
        DiskLinkSpaceUsed* one = nullptr;
        const DiskLibError result = DiskLinkGetSpaceUsedInfo(link, &one);
        if (DiskLibOk(result)) {
            // Added only after a success, so that the cleanup below frees just what links have
            // returned.
            list->links.push_back(one);
        }
        return result;
    });
    if (!DiskLibOk(error)) {
        DiskChainFreeSpaceUsedInfo(list.release());
        return error;
    }
    *used = list.release();
    return DISKLIB_SUCCESS;
}

void DiskChainFreeSpaceUsedInfo(DiskChainSpaceUsed* used) {
    if (used == nullptr) {
        return;
    }
    for (DiskLinkSpaceUsed* link : used->links) {
        DiskLinkFreeSpaceUsedInfo(link);
    }
    delete used;
}

// Walks the links itself, as there is no error that could end the walk early.
void DiskChainSetCallback(DiskChain* chain, uint32_t kind, void* callback) {
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        DiskLinkSetCallback(link, kind, callback);
    }
}
