// What happens to many virtual volumes at once: they are bound before a virtual machine starts, and
// change their binding when it moves to another host.
//
// The array takes all volumes of one container in one request; else each gets its own.
#include <algorithm>

#include "plox/ploxLibBatchBind.h"
#include "plox/ploxLibMigration.h"
#include "plox/ploxObjInt.h"

namespace {

// Turns lists of URIs into requests to the volume library, and its answers into one error per
// volume in the order of the URIs. PloxObjPreOpenVec packs all ids into a single bind request. The
// three Glidora hints share ForAll, which parses the URIs with Volumes, chooses between one
// request and many, and leaves the library call itself to a small function given by the hint. A
// returned success speaks for the operation as a whole, so callers must also look at the errors in
// the batch result. The platform hints only switch the memory cache.
constexpr uint32_t mostVolumes = 4096;

using OwnedBatchResult =
    std::unique_ptr<PloxLibBatchResult, PloxRecordDeleter<PloxLib_FreeBatchResult>>;

// --- Binding

// Only texts that fit their field with its end name a volume.
bool Store(const std::string& text, char* field, size_t size) {
    // A text as long as the field is refused too, as its NUL would not fit: a field of 64 bytes
    // takes 63 characters at most. The NUL itself is not written, so the field must hold zeros
    // already; PloxObjConvertToBindVector gets them from its calloc.
    if (text.size() >= size) {
        return false;
    }
    std::copy(text.begin(), text.end(), field);
    return true;
}

// Puts the header and all entries into one block. A single URI that cannot be parsed or stored
// gives nullptr for the whole list, so a request is never sent partly filled.
Owned<PloxLibBatchBindEntries> PloxObjConvertToBindVector(const ObjPreOpenList& list) {
    Owned<PloxLibBatchBindEntries> entries(static_cast<PloxLibBatchBindEntries*>(UtilSafeCalloc0(
        1, sizeof(PloxLibBatchBindEntries) + list.count * sizeof(PloxLibBatchBindEntry))));
    entries->count = list.count;
    for (uint32_t i = 0; i < list.count; i++) {
        PloxLibBatchBindEntry& entry = entries->entries[i];
        PloxObjId id;
        if (PloxObjFailed(PloxObjParseURI(list.entries[i].objectID, &id)) ||
            !Store(id.container, entry.containerId, sizeof entry.containerId) ||
            !Store(id.volume, entry.ploxId, sizeof entry.ploxId)) {
            PLOXOBJ_WARN("Could not parse the object uri '%s'.\n", list.entries[i].objectID);
            return nullptr;
        }
        entry.type = PloxObjClassToPloxType(list.entries[i].objClass);
    }
    return entries;
}

// clientData is the ObjBatchProgress that PloxObjPreOpenVec put there. Its function is called
// without a test because this callback is set only when there is one.
void PloxObjAsyncBatchOperationCB(PloxLibBatchBindParams* params) {
    auto* progress = static_cast<ObjBatchProgress*>(params->clientData);
    progress->total = params->progressScale;
    progress->done = params->progress;
    progress->function(progress);
}

// --- Changes of binding

// The volumes of several URIs; the container is "" unless they share one.
struct Volumes {
    std::string container;
    std::vector<PloxObjId> ids;
    std::vector<const char*> volumes;

    // ids has its full size from the start, as the loop fills it by index. A bad URI only leaves
    // its element empty; ForAll turns that into an error for this volume.
    Volumes(const char* const* uris, uint32_t count) : ids(count) {
        bool isShared = true;
        for (uint32_t i = 0; i < count; i++) {
            if (PloxObjFailed(PloxObjParseURI(uris[i], &ids[i]))) {
                Warning("OBJLIB-PLOXOBJ : %s: Could not parse the object uri '%s'.\n",
                        "PloxObjIsVectorOp", uris[i]);
            }
            // One bad URI or one different container is enough to end the sharing for good.
            // Containers A, A and B leave container empty, and so do A, A and a URI that cannot be
            // parsed.
            isShared = isShared && !ids[i].volume.empty() && ids[i].container == ids[0].container;
            volumes.push_back(ids[i].v());
        }
        // Reads the first element, so there must be at least one URI; ForAll refuses a count of 0
        // before it gets here.
        container = isShared ? ids[0].container : "";
    }
};

// Calls `change` for all volumes, or for one after the other: with the container, the volumes and
// their number, the number of the first, and a place for the results.
template <typename Change>
ObjLibError ForAll(const char* caller, const char* operation, const char* const* uris,
                   uint32_t count, ObjLibBatchResult** result, Change change) {
    if (uris == nullptr || count == 0 || result == nullptr) {
        return OBJLIB_INVALID;
    }
    const Volumes all(uris, count);
    if (!all.container.empty()) {
        OwnedBatchResult told;
        const PloxLibError error =
            change(all.container.c_str(), all.volumes.data(), count, 0, &told);
        // With a single request its failure is the failure of the call, and *result is not
        // written. In the loop below, the same failure touches only one volume's error.
        if (error != PLOXLIB_SUCCESS) {
            Warning("OBJLIB-PLOXOBJ : %s: %s failed for %u ploxs: '%s'\n", caller, operation, count,
                    PloxLib_Err2String(error));
            return PloxLibToObjLibError(error);
        }
        // Even after a success there may be no codes. Then none are read, and the volumes keep
        // OBJLIB_UNKNOWN.
        const bool isTold = told != nullptr && told->count > 0;
        *result = PloxObjBatchResultToObjLib(
            isTold ? told->codes : nullptr, isTold ? static_cast<uint32_t>(told->count) : 0, count);
        return OBJLIB_SUCCESS;
    }
    *result = PloxObjBatchResultToObjLib(nullptr, 0, count);
    // From here on the call succeeds whatever happens to single volumes. A failure does not stop
    // the loop, and each error stands at the index of its URI.
    for (uint32_t i = 0; i < count; i++) {
        ObjLibError& mine = (*result)->errors[i];
        if (all.ids[i].volume.empty()) {
            Log("OBJLIB-PLOXOBJ : %s: Could not parse the object URI '%s'.\n", caller, uris[i]);
            mine = OBJLIB_INVALID;
            continue;
        }
        OwnedBatchResult told;
        // A request for one volume has the same form as one for all: the address of its element
        // serves as a list of length 1. The index goes along so that progress can be placed within
        // the whole.
        const PloxLibError error = change(all.ids[i].c(), &all.volumes[i], 1, i, &told);
        if (error != PLOXLIB_SUCCESS) {
            Warning("OBJLIB-PLOXOBJ : %s: %s failed for plox '%s': '%s'\n", caller, operation,
                    all.volumes[i], PloxLib_Err2String(error));
            mine = PloxLibToObjLibError(error);
        } else if (told != nullptr && told->count > 0) {
            mine = PloxLibToObjLibError(told->codes[0]);
        }
    }
    return OBJLIB_SUCCESS;
}

// The progress of one volume among several.
struct ItemProgress {
    ObjProgress* whole;
    // The part of the total that falls to each volume.
    uint64_t share;
    // Counts from 0, so it is also the number of volumes dealt with before this one.
    uint32_t number;
};

// Places the percentage of one volume within the whole. With a total of 1000 and 4 volumes the
// share is 250, so the third one (number 2) at 40 percent gives 500 + 100 = 600. The answer of the
// caller's function goes back to the library; without a function it is true.
bool PloxObjItemProgressCB(PloxLibTaskParams* params) {
    const auto* item = static_cast<ItemProgress*>(params->progressData);
    // The cap keeps a volume from reaching into the share of the next one.
    const uint64_t percent = std::min<uint64_t>(params->lastProgress, 100);
    ObjProgress* whole = item->whole;
    whole->done = item->number * item->share + percent * item->share / 100;
    return whole->function == nullptr || whole->function(whole);
}

}  // namespace

// Binds the whole list with one request, even across containers. An empty list is refused like a
// bad URI. data may be NULL, which means no progress, and *result is written only on success.
ObjLibError PloxObjPreOpenVec(ObjPreOpenList* list, ObjLibBatchResult** result, void* data) {
    auto* progress = static_cast<ObjBatchProgress*>(data);
    // Comes before the conversion, which computes the size of its block from this count.
    if (list->count > mostVolumes) {
        Log("OBJLIB-PLOXOBJ : %s:No of argument %u are more then supported (%u)\n", __func__,
            list->count, mostVolumes);
        return OBJLIB_INVALID;
    }
    const Owned<PloxLibBatchBindEntries> entries =
        list->count == 0 ? nullptr : PloxObjConvertToBindVector(*list);
    if (entries == nullptr) {
        PLOXOBJ_LOG("Invalid argument in batch bind\n");
        return OBJLIB_INVALID;
    }
    PloxLibBatchBindParams params = {};
    // The scale is the number of volumes, so for 8 volumes progress runs towards 8 and not towards
    // 100. Without a function the parameters stay zero and no callback is set.
    if (progress != nullptr && progress->function != nullptr) {
        progress->total = list->count;
        params.progressScale = list->count;
        params.progressPeriodMs = progress->periodMs;
        params.pollClasses = progress->pollClasses;
        params.clientData = progress;
        params.callback = PloxObjAsyncBatchOperationCB;
    }
    const PloxLibError error = PloxLib_BatchBind(entries.get(), &params);
    // Takes over the answer before the error is looked at, so that it is freed on both ways out.
    const Owned<PloxLibBatchBindResult> bound(params.result);
    if (error != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed batch bind request due to : %s \n", PloxLib_Err2MsgString(error));
        return PloxLibToObjLibError(error);
    }
    PLOXOBJ_LOG("Succesful Batch bind for %u Ploxs\n", list->count);
    *result = PloxObjBatchResultToObjLib(bound->codes, bound->count, list->count);
    return OBJLIB_SUCCESS;
}

// data may be NULL or an ObjProgress. The function given to ForAll runs once for all volumes or
// once for each, and has to report progress rightly in both cases.
ObjLibError PloxObjGlidoraHintBegin(const char* const* uris, uint32_t count,
                                    const char* destinationHost, void* data,
                                    ObjLibBatchResult** result) {
    PLOXOBJ_LOG("called for %u ploxs with DestHostId %s.\n", count,
                destinationHost == nullptr ? "NULL" : destinationHost);
    auto* progress = static_cast<ObjProgress*>(data);
    return ForAll(__func__, "PrepareForBindingChange", uris, count, result,
                  [&](const char* container, const char* const* volumes, uint32_t volumeCount,
                      uint32_t number, OwnedBatchResult* told) {
                      PloxLibTaskParams task = PloxObjTask(progress);
                      ItemProgress item = {progress, 0, number};
                      // The numbers differ only when ForAll goes volume by volume, with 1 against
                      // a larger count. Then the progress of each task has to be fitted into the
                      // whole; a single request reports as PloxObjTask has set it up.
                      if (volumeCount != count && task.progress != nullptr) {
                          // The division drops the remainder: a total of 100 for 3 volumes gives
                          // shares of 33, and the last volume ends at 99.
                          item.share = progress->total / count;
                          task.progress = PloxObjItemProgressCB;
                          // item lives only as long as this call, so the pointer must not be used
                          // after it returns.
                          task.progressData = &item;
                      }
                      const PloxLibError error = PloxLib_PrepareForBindingChange(
                          container, volumes, volumeCount, destinationHost, &task);
                      // This operation leaves its answer in the task, unlike the other two hints,
                      // which get a record from the library. On an error told stays empty, and
                      // ForAll does not read it then.
                      if (error == PLOXLIB_SUCCESS) {
                          told->reset(PloxNewRecord(task.batch));
                      }
                      return error;
                  });
}

ObjLibError PloxObjGlidoraHintCancel(const char* const* uris, uint32_t count,
                                     ObjLibBatchResult** result) {
    PLOXOBJ_LOG("called for %u ploxs.\n", count);
    return ForAll(__func__, "CancelBindingChange", uris, count, result,
                  [](const char* container, const char* const* volumes, uint32_t volumeCount,
                     uint32_t, OwnedBatchResult* told) {
                      PloxLibBatchResult* found = nullptr;
                      const PloxLibError error =
                          PloxLib_CancelBindingChange(container, volumes, volumeCount, &found);
                      // Taken over on an error as well: ForAll ignores the record then, but its
                      // deleter still frees it.
                      told->reset(found);
                      return error;
                  });
}

// Takes the same way through ForAll as PloxObjGlidoraHintCancel, so a single bad URI does not keep
// the other volumes from being completed; they just get a request each.
ObjLibError PloxObjGlidoraHintComplete(const char* const* uris, uint32_t count,
                                       ObjLibBatchResult** result) {
    PLOXOBJ_LOG("called for %u ploxs.\n", count);
    return ForAll(__func__, "BindingChangeComplete", uris, count, result,
                  [](const char* container, const char* const* volumes, uint32_t volumeCount,
                     uint32_t, OwnedBatchResult* told) {
                      PloxLibBatchResult* found = nullptr;
                      const PloxLibError error =
                          PloxLib_BindingChangeComplete(container, volumes, volumeCount, &found);
                      told->reset(found);
                      return error;
                  });
}

// The objects are not looked at, and count and hint are only logged. Any hint makes this back end
// use the memory cache, until PloxObjPlatformHintEnd leaves it.
ObjLibError PloxObjPlatformHintBegin(const char* const*, uint32_t count, uint32_t hint) {
    Log("OBJLIB-PLOXOBJ :%s: Platform hint for  %d objects, Hint type %d", __func__, count, hint);
    PloxObjUseMemCache();
    return OBJLIB_SUCCESS;
}

// Leaves the cache whatever the count and hint, without comparing them with those given at the
// beginning.
ObjLibError PloxObjPlatformHintEnd(const char* const*, uint32_t count, uint32_t hint) {
    Log("OBJLIB-PLOXOBJ :%s: Platform hint END for %d objects, Hint type %d", __func__, count,
        hint);
    PloxObjLeaveMemCache();
    return OBJLIB_SUCCESS;
}
