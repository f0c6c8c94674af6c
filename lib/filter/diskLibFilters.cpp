// A disk and its filters: when they are there, and what they are told.
#include "disk/diskLibFilters.h"

#include "base/hostType.h"
#include "base/owned.h"
#include "companion/diskLibDigest.h"
#include "disk/changeTrackingInt.h"
#include "disk/digestsInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"
#include "filter/diskLibFilterConfigInt.h"
#include "filter/diskLibVDFM.h"
#include "object/keySafe.h"
#include "object/keySafeUserRing.h"
#include "system/msgList.h"

namespace {

// Loads and unloads the filter context of a disk and tells the filters what happens to that disk,
// from its creation to its deletion. The context sits in handle->filtLib, where null means that
// none is loaded; DiskLibFiltLibInit fills it and DiskLibFiltLibExit empties it. Sidecars are
// opened before the context and closed after it, because the filters keep data in them. Growth,
// deletion and collapse borrow a context for the length of the call if the handle has none, while
// a new disk keeps the one it gets. FiltLib's statuses are turned into DiskLib errors on the way
// out.
constexpr char filtersKey[] = "iofilters";
// Either flag alone is enough: the filters of such a handle are loaded only by force.
constexpr DiskLibOpenFlags withoutUse = OPEN_NOIO | OPEN_NOFILTERS;

// Hands the error back unchanged, so that a call can be wrapped where its result is returned or
// assigned. Success isn't logged.
DiskLibError Failed(const char* what, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to %s: %s (0x%x).\n", what, DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError Failed(const char* what, DulseStatus status) {
    return Failed(what, DiskLib_MakeErrorFromFiltLib(status));
}

// The record gets its owner before the error is looked at, so it is freed on failure too.
DiskLibError GetInfo(DiskLibHandle handle, OwnedDiskLibInfo* info) {
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &record);
    info->reset(record);
    return Failed("get disk info", error);
}

}  // namespace

// --- When they are there

DiskLibError DiskLibFiltLibInit(DiskLibHandle handle, const DiskLibInfo* info, bool force) {
    // True only if both flags are clear, which means that requests will really run through the
    // filters.
    const bool isUsed = (handle->openFlags & withoutUse) == 0;
    force |= (handle->openFlags & OPEN_FORCE_FILTERS) != 0;
    // A context that is there stays, even with `force`. To get a new one the old must go first, as
    // in DiskLibFilterAndSidecarReInit.
    if (handle->filtLib != nullptr || (!isUsed && !force)) {
        return DISKLIB_SUCCESS;
    }
    // Declared out here because `info` may point into it until the context has been created.
    OwnedDiskLibInfo own;
    if (info == nullptr) {
        const DiskLibError error = GetInfo(handle, &own);
        if (!DiskLibOk(error)) {
            return error;
        }
        info = own.get();
    }
    // With `force` a disk without filters gets a context as well.
    if (info->numIOFilters == 0 && !force) {
        return DISKLIB_SUCCESS;
    }
    // A copy, since the flags are changed for the context alone and the caller's info must stay as
    // it is.
    DiskLibInfo described = *info;
    if (!isUsed) {
        described.openFlags |= OPEN_NOIO;  // no request will pass them
    } else if (!HostType_OSIsMlb()) {
        // Reached by a handle that does I/O on another host. One with filters is refused here, as
        // its requests would bypass them.
        if (info->numIOFilters > 0) {
            Log("DISKLIB-LIB   : Only the hypervisor's kernel leads the requests of '%s' through "
                "its I/O filters.\n",
                info->linkFileNames[0]);
            return DISKLIB_NOTSUPPORTED;
        }
        // Only a forced load comes this far without filters, because the unforced one has returned
        // above.
        described.openFlags &= ~OPEN_FORCE_FILTERS;
    }
    const DulseStatus status = FiltLib_CreateContext(handle, &described, &handle->filtLib);
    // Takes back the mark that DiskLibFiltLibExit leaves when it removes a context with filters.
    if (status == DULSE_SUCCESS) {
        DiskLibVDFMSetLacking(handle, false);
    }
    return Failed("create filtLib context", status);
}

// Without a context this succeeds and does nothing, so it can be called again after a failure. The
// context is gone afterwards whatever the result.
DiskLibError DiskLibFiltLibExit(DiskLibHandle handle) {
    if (handle->filtLib == nullptr) {
        return DISKLIB_SUCCESS;
    }
    DiskLibError error = DISKLIB_SUCCESS;
    // Requests must be finished and the disk synced while the context still exists. A failed sync
    // is remembered but doesn't stop the removal.
    if (handle->filtered) {
        DiskLibWaitForRequests(handle);  // filters have some of them
        error = Failed("sync the disk", DiskLib_Sync(handle, nullptr, nullptr));
    }
    // The context must be asked for its filters before it is destroyed, and the handle lets go of
    // it first, so that it never points to a destroyed one.
    FiltLibContext* context = handle->filtLib;
    DiskLibVDFMSetLacking(handle, FiltLib_HasFilters(context));  // until they are back
    handle->filtLib = nullptr;
    const DiskLibError destroyError =
        Failed("destroy filtLib context", FiltLib_DestroyContext(context));
    // The earlier error wins: if both the sync and the destruction fail, the caller gets that of
    // the sync.
    return DiskLibOk(error) ? destroyError : error;
}

// If the sidecars fail, the filters aren't tried. If the filters fail, the sidecars stay open and
// the caller has to close them.
DiskLibError DiskLibFilterAndSidecarInit(DiskLibHandle handle, const DiskLibInfo* info,
                                         bool force) {
    const DiskLibError error = Failed("initialize sidecars", DiskLibSidecarInit(handle, force));
    return DiskLibOk(error) ? DiskLibFiltLibInit(handle, info, force) : error;
}

// An error from the filters leaves the sidecars open. As the context is gone by then, a second
// call goes straight on to close them.
DiskLibError DiskLibFilterAndSidecarExit(DiskLibHandle handle) {
    const DiskLibError error = DiskLibFiltLibExit(handle);
    if (DiskLibOk(error)) {
        DiskLibSidecarExit(handle);
    }
    return error;
}

// The way to replace a context, since DiskLibFiltLibInit alone would keep the old one. If the exit
// fails, nothing is loaded again.
DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle handle, const DiskLibInfo* info,
                                           bool force) {
    const DiskLibError error = DiskLibFilterAndSidecarExit(handle);
    return DiskLibOk(error) ? DiskLibFilterAndSidecarInit(handle, info, force) : error;
}

// What the handle has is noted before anything is loaded, for the destructor to go by. `info` may
// be null and is then fetched during the load. Callers must look at `error` before they use the
// context.
BorrowedFilters::BorrowedFilters(DiskLibHandle handle, const DiskLibInfo* info)
    : mHandle(handle),
      mHadSidecars(handle->sidecars != nullptr),
      mHadFilters(handle->filtLib != nullptr) {
    if (!mHadFilters) {
        error = DiskLibFilterAndSidecarInit(handle, info, true);
    }
}

// Takes down only what the constructor put up, also after a load that failed halfway. Sidecars
// that were open before stay open, which is why the two exits are called separately here.
BorrowedFilters::~BorrowedFilters() {
    if (!mHadFilters && !keep) {
        DiskLibFiltLibExit(mHandle);
        if (!mHadSidecars) {
            DiskLibSidecarExit(mHandle);
        }
    }
}

DiskLibError DiskLib_ForceLoadFilters(DiskLibHandle handle, bool handOff) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    if ((handle->openFlags & OPEN_NOFILTERS) == 0) {
        return DISKLIB_SUCCESS;  // by an earlier call
    }
    DiskLibInfo* record = nullptr;
    ChainInfo* chainRecord = nullptr;
    // The chain's info is fetched along with the disk's because block tracking needs it further
    // down.
    DiskLibError error = DiskLibGetInfo(handle, &record, false, false, &chainRecord);
    const OwnedDiskLibInfo info(record);
    const OwnedChainInfo chain(chainRecord);
    if (!DiskLibOk(error)) {
        return Failed("get disk info", error);
    }
    Log("DISKLIB-LIB   : Disk was opened with OPEN_NOFILTERS. Forcing a delayed load of all "
        "filters.\n");
    // Decides both how the filters are loaded and how that is undone, so the two branches on it
    // must match.
    const bool hasIO = (handle->openFlags & OPEN_NOIO) == 0;
    // Must be cleared before the load, because DiskLibFiltLibInit takes a handle with this flag
    // for one that doesn't use its filters.
    handle->openFlags &= ~OPEN_NOFILTERS;
    // With `handOff` the description also loses OPEN_MULTIWRITER, while the handle keeps it. A
    // handle with both flags thus ends up with OPEN_MULTIWRITER, and its info with neither.
    info->openFlags &= ~(OPEN_NOFILTERS | (handOff ? OPEN_MULTIWRITER : 0));
    handle->mwHandoff = handOff;
    error = hasIO ? DiskLib_VDFMFilterAttachAll(handle, info.get())
                  : DiskLibFilterAndSidecarInit(handle, info.get(), true);
    if (DiskLibOk(error)) {
        error = Failed("resume block tracking", DiskLibBlockTrackResume(handle, chain.get()));
    }
    // The mark is for the time of the load, so it goes before the result is judged, on success and
    // failure alike.
    handle->mwHandoff = false;
    if (!DiskLibOk(error)) {
        if (hasIO) {
            DiskLib_VDFMFilterDetachAll(handle, false);
        } else {
            DiskLibFilterAndSidecarExit(handle);
        }
        // Without the flag a later call would return success at the top with no filters loaded.
        // With it back, the load can be tried again.
        handle->openFlags |= OPEN_NOFILTERS;
        return Failed("load filters", error);
    }
    if (DiskLibDigestDisk(handle) != nullptr) {  // the disk is as good without
        Failed("initialize digest", DiskLibDigestInitAsMultiWriter(handle));
    }
    return DISKLIB_SUCCESS;
}

// Null for an invalid handle as well as for one without a context. The handle keeps ownership, so
// the pointer is good until the filters are unloaded.
FiltLibContext* DiskLib_GetFiltLibContext(DiskLibHandle handle) {
    return DiskLibHandleIsValid(handle) ? handle->filtLib : nullptr;
}

DiskLibError DiskLib_NotifyUnstun(DiskLibHandle handle) {
    return DiskLib_VDFMNotifyUnstun(handle);
}

// --- New disks

DiskLibError DiskLibGetFilterConfig(const char* policy, const char* specList,
                                    FiltLibContext* parentFilters, char** normalisedPolicy,
                                    FiltLibFilterConfig** result) {
    *normalisedPolicy = nullptr;
    *result = nullptr;
    // Collects the messages of both calls below; they are logged whatever the outcome and freed on
    // return.
    FilterMessages messages;
    FiltLibFilterConfig* record = nullptr;
    DulseStatus status = FiltLib_GetFilterConfig(policy, specList, parentFilters, &record,
                                                 normalisedPolicy, &messages.list);
    OwnedFiltLibConfig config(record);
    // Success without a configuration means that no filters are wanted. There is nothing to
    // validate then, and the caller gets null with DISKLIB_SUCCESS.
    if (status == DULSE_SUCCESS && config != nullptr) {
        status = FiltLib_ValidateConfig(parentFilters, config.get(), &messages.list);
    }
    MsgList_Log(messages.list);
    // A configuration that didn't pass stays with its owner here and is freed. The policy isn't
    // taken back, so the caller may have to free one after an error too.
    if (status == DULSE_SUCCESS) {
        *result = config.release();
    }
    return Failed("get filter config", status);
}

void DiskLibFilterConfigFree(FiltLibFilterConfig* config) {
    FiltLib_FreeFilterConfig(config);
}

bool DiskLibFilterConfigEncrypts(const FiltLibFilterConfig* config) {
    return FiltLib_ConfigHasDiskEncryption(config);
}

// Reloads by force, so that the filters see the new disk's info and not that of an older context.
// The context stays loaded afterwards.
DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle handle, const FiltLibFilterConfig* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc progress,
                                     void* progressData) {
    if (config == nullptr) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = DiskLibFilterAndSidecarReInit(handle, info, true);
    return DiskLibOk(error) ? Failed("notify filters of the new disk",
                                     FiltLib_NotifyDiskCreate(handle->filtLib, config, info,
                                                              progress, progressData))
                            : error;
}

// The filters are named by the text, and no context is loaded for this. Null stands for none and
// is a success.
DiskLibError DiskLibNotifySnapshot(DiskLibHandle destination, const char* filters,
                                   const DiskLibInfo* destinationInfo, uint32_t kind) {
    return filters != nullptr
               ? Failed("notify filters of the snapshot",
                        FiltLib_NotifySnapshot(destination, filters, destinationInfo, kind))
               : DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifyClone(DiskLibHandle destination, const char* filters,
                                const DiskLibInfo* destinationInfo, DiskLibProgressFunc progress,
                                void* progressData) {
    if (filters == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // Copied because the flag below is meant for the filters alone.
    DiskLibInfo info = *destinationInfo;
    if (!HostType_OSIsMlb()) {
        info.openFlags |= OPEN_NOIO;  // no request will pass them
    }
    return Failed("notify filters of the clone",
                  FiltLib_NotifyDiskClone(destination, filters, &info, progress, progressData));
}

// --- What happens to a disk

DiskLibError DiskLibNotifyGrow(DiskLibHandle handle, uint64_t capacity,
                               DiskLibProgressFunc progress, void* progressData) {
    OwnedDiskLibInfo info;
    DiskLibError error = GetInfo(handle, &info);
    // For a disk without filters `error` is a success here, so one return serves both cases.
    if (!DiskLibOk(error) || info->numIOFilters == 0) {
        return error;
    }
    // Declared after `info`, so that the context is given back first. That happens after the
    // notification has returned.
    const BorrowedFilters filters(handle, info.get());
    return DiskLibOk(filters.error)
               ? Failed("send disk grow notification to filters",
                        FiltLib_NotifyDiskGrow(handle->filtLib, capacity, progress, progressData))
               : filters.error;
}

DiskLibError DiskLibNotifyFiltersOfDelete(DiskLibHandle handle, bool marked) {
    OwnedDiskLibInfo info;
    const DiskLibError error = GetInfo(handle, &info);
    if (!DiskLibOk(error) || info->numIOFilters == 0) {
        return error;
    }
    // Changes only the info that was fetched here for the filters, before they are loaded with it.
    if (marked && info->logicalSectorSize == 1) {
        info->logicalSectorSize = DISKLIB_SECTOR_SIZE;
    }
    const BorrowedFilters filters(handle, info.get());
    if (!DiskLibOk(filters.error)) {
        return Failed("initialize filters and their sidecars, failing delete operation",
                      filters.error);
    }
    // Unlike a failed load, which stops the deletion, an error from the filters themselves is
    // logged and dropped, and the deletion goes on.
    Failed("notify filters of the deletion", FiltLib_NotifyDiskDelete(handle->filtLib));
    return DISKLIB_SUCCESS;
}

// True only if the disk could be opened, names filters, and they accepted the notification. False
// therefore doesn't tell a failure from a disk without filters.
bool DiskLibNotifyDiskLocked(const DiskLibOpenParam* param) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    const DiskLibError error =
        DiskLib_OpenWithInfo(param->fileName, OPEN_NOIO | OPEN_RDONLY | OPEN_NOFILTERS,
                             param->cryptoParams, &handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return false;
    }
    char* text = nullptr;
    DiskLib_DBGet(handle, filtersKey, &text);
    const Owned<char> filters(text);
    // The order counts: sidecars are opened only for a disk that names filters, and must be there
    // before these are told.
    const bool released =
        filters != nullptr && *filters != '\0' && DiskLibOk(DiskLibSidecarReInit(handle, true)) &&
        FiltLib_NotifyDiskLocked(handle, filters.get(), info.get()) == DULSE_SUCCESS;
    DiskLib_Close(handle);
    return released;
}

namespace {

DiskLibError NotifyCollapse(DiskLibHandle handle) {
    const BorrowedFilters filters(handle);
    return DiskLibOk(filters.error) ? Failed("send collapse notification to filters",
                                             FiltLib_NotifyDiskCollapse(handle->filtLib))
                                    : filters.error;
}

// A link that is open as part of a chain, by itself.
DiskLibError NotifyCollapseOfLink(const DiskLink* link, KeySafeUserRing* ring) {
    DiskLibHandle handle = nullptr;
    // With OPEN_NOIO the filters are loaded only by force, which is what NotifyCollapse does for
    // the length of its call.
    DiskLibError error =
        Failed("open a link", DiskLib_Open(DiskLinkFileName(link), OPEN_NOIO, ring, &handle));
    if (DiskLibOk(error)) {
        error = NotifyCollapse(handle);
        DiskLib_Close(handle);
    }
    return error;
}

// With the keys that the disk was opened with, as far as they can be had without the host.
DiskLibError MakeRing(DiskLibHandle handle, OwnedKeySafeUserRing* ring) {
    KeySafe* record = nullptr;
    const DiskLibError error = DiskLib_GetKeySafe(handle, &record);
    const OwnedKeySafe keySafe(record);
    // A disk without a key safe is a success that leaves the ring empty, and its links are then
    // opened with a null ring.
    if (!DiskLibOk(error) || keySafe == nullptr) {
        return error;
    }
    KeySafeUserRing* made = nullptr;
    const KeySafeError keyError = KeySafe_RegenerateUserRing(keySafe.get(), nullptr, &made);
    ring->reset(made);
    return keyError == KEYSAFE_ERROR_SUCCESS ? DISKLIB_SUCCESS
                                             : DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
}

}  // namespace

DiskLibError DiskLib_NotifyCollapse(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                    KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                                    void* progressData) {
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : Invalid handle.\n");
        return DISKLIB_INVAL;
    }
    // At least two links are needed, one to collapse and one to receive it. The sum is checked
    // before it is used: firstLink UINT32_MAX with numLinks 2 would wrap round to link 0. Links 2
    // to 4 are firstLink 2 and numLinks 3, so the destination is 2 + 3 - 1 = 4.
    DiskLink* destination = numLinks >= 2 && firstLink <= UINT32_MAX - numLinks
                                ? DiskChainGetLink(handle->chain, firstLink + numLinks - 1)
                                : nullptr;
    if (destination == nullptr) {
        Log("DISKLIB-LIB   : Invalid numLinks, linkOffset or their sum:%u %u\n", numLinks,
            firstLink);
        return DISKLIB_INVAL;
    }
    DiskLink* top = DiskChainGetLink(handle->chain, firstLink);
    const uint32_t last = firstLink + numLinks - 1;
    // A top link that names no filters has nobody to tell, so just the sidecars are collapsed.
    if (DiskLinkValue(top, filtersKey) == nullptr) {
        return DiskLibSidecarCollapse(handle, firstLink, last, progress, progressData);
    }
    OwnedKeySafeUserRing own;
    DiskLibError error = cryptoParams == nullptr ? MakeRing(handle, &own) : DISKLIB_SUCCESS;
    // The caller's ring goes first. The regenerated one belongs to `own`, which has to last until
    // the final link has been opened.
    KeySafeUserRing* ring = cryptoParams != nullptr ? cryptoParams : own.get();
    // What they keep in their sidecars is complete when they are closed. They come back whatever
    // fails: the disk mustn't be used without them.
    const bool wasLoaded = firstLink == 0 && handle->filtLib != nullptr;
    // The argument is evaluated before the call, so the work in it is done even if there is an
    // error already, and only its result is dropped. The reload below depends on this.
    const auto keepFirst = [&](DiskLibError next) { error = DiskLibOk(error) ? next : error; };
    if (wasLoaded) {
        keepFirst(DiskLibFiltLibExit(handle));
    }
    if (DiskLibOk(error)) {
        error = DiskLibSidecarCollapse(handle, firstLink, last, progress, progressData);
    }
    if (wasLoaded) {
        keepFirst(DiskLibFilterAndSidecarReInit(handle, nullptr, true));
    }
    if (DiskLibOk(error)) {
        // The handle itself stands for link 0. Any other link has to be opened by itself to be
        // told.
        error = firstLink == 0 ? NotifyCollapse(handle) : NotifyCollapseOfLink(top, ring);
    }
    // Tells the links between the top one and the destination, but not the destination. With links
    // 0 to 2, link 0 was told above, link 1 is told here and the loop ends at link 2.
    for (const DiskLink* link = top->parent; link != destination && DiskLibOk(error);
         link = link->parent) {
        error = NotifyCollapseOfLink(link, ring);
    }
    return error;
}

DiskLibError DiskLib_PrepareFiltersForMigration(DiskLibHandle handle,
                                                const FiltLibMigrationRequest* request) {
    return DiskLibHandleIsValid(handle) ? Failed("prepare filtlib filters for migration",
                                                 FiltLib_MigrationPrepare(handle->filtLib, request))
                                        : DISKLIB_INVAL;
}

void DiskLib_NotifyFiltersMigrationFailure(DiskLibHandle handle) {
    if (DiskLibHandleIsValid(handle)) {
        FiltLib_MigrationFailure(handle->filtLib);
    }
}

// The result says whether there are filters to ask, not whether they answered well. After false,
// `error` and `chunks` are untouched; after true, `error` must be checked.
bool DiskLibGetChunksOfFilters(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                               uint64_t chunkSize, uint64_t start, uint64_t numSectors,
                               uint32_t flags, DiskLibProgressFunc progress, void* progressData,
                               BitVector* chunks, DiskLibError* error) {
    if (!FiltLib_HasFilters(handle->filtLib)) {
        return false;
    }
    *error = Failed(
        "get allocated sectors from filters",
        FiltLib_DiskExtentGetChangedOrUsed(handle->filtLib, firstLink, numLinks, chunkSize, start,
                                           numSectors, flags, progress, progressData, chunks));
    return true;
}
