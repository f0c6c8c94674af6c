// Maintenance of open disks.
#include <memory>

#include "disk/changeTrackingInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibUpkeepInt.h"
#include "object/keySafeUserRing.h"

namespace {

DiskLibError Check(const char* operation, DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : %s: Invalid handle.\n", operation);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

const char* Kind(DiskLibCompletionCB callback) {
    return callback != nullptr ? "Asynchronous" : "Synchronous";
}

// Runs an operation that reports its end to a completion function, and without one waits for it.
template <typename Start>
DiskLibError Run(DiskLibHandle handle, DiskLibCompletionCB callback, void* clientData,
                 Start start) {
    if (callback != nullptr) {
        return start(callback, clientData);
    }
    std::atomic<DiskLibError> result = DISKLIB_ASYNC;
    const DiskLibError error = start(DiskLibAsyncDone, &result);
    if (error != DISKLIB_ASYNC) {
        return error;
    }
    while (result.load(std::memory_order_acquire) == DISKLIB_ASYNC) {
        DiskLib_Wait(handle);
    }
    return result;
}

struct UnmapRequest {
    DiskLibHandle handle;
    uint64_t startSector;
    uint64_t numSectors;
    DiskLibCompletionCB done;
    void* doneData;
};

void UnmapDone(void* data, DiskLibError error) {
    const std::unique_ptr<UnmapRequest> request(static_cast<UnmapRequest*>(data));
    DiskLibMarkChanged(request->handle, request->startSector, request->numSectors);
    request->done(request->doneData, error);
}

}  // namespace

DiskLibError DiskLib_Unmap(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors,
                           DiskLibProgressFunc progress, void* progressData,
                           DiskLibCompletionCB callback, void* clientData) {
    const DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    if ((handle->openFlags & (OPEN_NOIO | OPEN_RDONLY)) != 0) {
        return DISKLIB_RDONLY;
    }
    DiskLibForgetChanges(handle);
    const DiskLibError writeError =
        DiskLinkPrepareWrite(handle->chain->links, (handle->openFlags & OPEN_KEEP_CID) == 0);
    if (!DiskLibOk(writeError)) {
        return writeError;
    }
    Log("DISKLIB-LIB   : (%s) unmap from sector %lu for %lu sectors chain %p.\n", Kind(callback),
        startSector, numSectors, static_cast<void*>(handle->chain));
    return Run(handle, callback, clientData, [&](DiskLibCompletionCB done, void* data) {
        auto request = std::make_unique<UnmapRequest>(handle, startSector, numSectors, done, data);
        const DiskLibError result = DiskLinkUnmap(handle->chain->links, startSector, numSectors,
                                                  progress, progressData, UnmapDone, request.get());
        if (result == DISKLIB_ASYNC) {
            request.release();
        }
        return result;
    });
}

DiskLibError DiskLib_Shrink(DiskLibHandle handle, DiskLibProgressFunc progress, void* progressData,
                            DiskLibCompletionCB callback, void* clientData, uint32_t mode,
                            const char* alternateDirectory) {
    DiskLibError error = Check(__func__, handle);
    if (DiskLibOk(error)) {
        error = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_LONG_OPERATION);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    Log("DISKLIB-LIB   : Shrink (%s) chain %p.\n", Kind(callback),
        static_cast<void*>(handle->chain));
    error = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_SYNCHRONOUS);
    if (!DiskLibOk(error)) {
        DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_NORMAL);
        return error;
    }
    return Run(handle, callback, clientData, [&](DiskLibCompletionCB done, void* data) {
        auto* context = new DiskLibRestorePolicyCtx{done, data, handle};
        return DiskLinkShrink(handle->chain->links, progress, progressData,
                              DiskLibRestoreDiskPolicyCB, context, mode, alternateDirectory);
    });
}

DiskLibError DiskLib_ShrinkCancel(DiskLibHandle handle, DiskLibCompletionCB callback,
                                  void* clientData) {
    const DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    Log("DISKLIB-LIB   : Shrink cancel (%s) chain %p.\n", Kind(callback),
        static_cast<void*>(handle->chain));
    return Run(handle, callback, clientData, [&](DiskLibCompletionCB done, void* data) {
        return DiskLinkShrinkCancel(handle->chain->links, done, data);
    });
}

bool DiskLib_IsShrinkable(DiskLibHandle handle) {
    bool sparse = false;
    DiskLibCreateType type = 0;
    uint32_t grain = 0;
    return DiskLibOk(DiskLib_GetSparseDiskInfo(handle, &sparse, &type, &grain)) && sparse &&
           type == DISKLIB_CREATE_SE_SPARSE;
}

DiskLibError DiskLib_Defragment(DiskLibHandle handle, DiskLibProgressFunc progress,
                                void* progressData, const char* alternateDirectory) {
    DiskLibError error = Check(__func__, handle);
    if (DiskLibOk(error)) {
        error = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_LONG_OPERATION);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    Log("DISKLIB-LIB   : Defragment chain %p.\n", static_cast<void*>(handle->chain));
    error = Run(handle, nullptr, nullptr, [&](DiskLibCompletionCB done, void* data) {
        return DiskChainDefragment(handle->chain, progress, progressData, done, data,
                                   alternateDirectory);
    });
    const DiskLibError hintError = DiskLib_SetPerformanceHint(handle, DISKLIB_HINT_NORMAL);
    return DiskLibOk(error) ? hintError : error;
}

DiskLibError DiskLib_Rekey(DiskLibHandle handle, KeySafeUserRing* ring) {
    const DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (ring == nullptr || KeySafeUserRing_IsEmpty(ring)) {
        return DISKLIB_NOKEY;
    }
    const KeySafeError keyError = KeySafeUserRing_FollowAllLocators(nullptr, ring);
    if (keyError != KEYSAFE_ERROR_SUCCESS) {
        return DiskLib_MakeError(DISKLIB_KEYSAFE, keyError);
    }
    Log("DISKLIB-LIB   : Shallow rekey chain %p.\n", static_cast<void*>(handle->chain));
    return DiskChainRekey(handle->chain, nullptr, ring);
}

DiskLibError DiskLib_RekeyByFQID(DiskLibHandle handle, const char* providerID, const char* keyID) {
    if (keyID == nullptr) {
        return DiskLib_Rekey(handle, nullptr);
    }
    KeySafeUserRing* record = nullptr;
    KeySafeError error = KeySafeUserRing_Create(&record);
    const OwnedKeySafeUserRing ring(record);
    if (error == KEYSAFE_ERROR_SUCCESS) {
        error = KeySafeUserRing_AddFQID(record, providerID != nullptr ? providerID : "", keyID,
                                        nullptr);
    }
    return error == KEYSAFE_ERROR_SUCCESS ? DiskLib_Rekey(handle, record)
                                          : DiskLib_MakeError(DISKLIB_KEYSAFE, error);
}

DiskLibError DiskLib_ReencryptDescriptor(DiskLibHandle handle, KeySafeUserRing* ring) {
    if (!DiskLibIsInitialized()) {
        Warning("DiskLib_ReencryptDescriptor called on uninitialized DiskLib\n");
        return DISKLIB_INVAL;
    }
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : incorrect ReencryptDescriptor operation\n");
        return DISKLIB_INVAL;
    }
    // The parents of a disk that may change are encrypted with it.
    return (handle->openFlags & OPEN_RDONLY) == 0
               ? DiskChainReencryptDescriptor(handle->chain, ring)
               : DISKLIB_RDONLY;
}

DiskLibError DiskLib_SetPerformanceHint(DiskLibHandle handle, uint32_t hint) {
    const DiskLibError error = Check(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (hint > DISKLIB_HINT_SYNCHRONOUS) {
        MISC_LOG(logError, "Invalid performance hint %d.", hint);
        return DISKLIB_INVAL;
    }
    return DiskChainSetPerformanceHint(handle->chain, hint);
}

void DiskLibRestoreDiskPolicyCB(void* data, DiskLibError result) {
    const std::unique_ptr<DiskLibRestorePolicyCtx> context(
        static_cast<DiskLibRestorePolicyCtx*>(data));
    if (context == nullptr) {
        return;
    }
    const DiskLibError error = DiskLib_SetPerformanceHint(context->handle, DISKLIB_HINT_NORMAL);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to restore normal disk performance hint.");
        if (DiskLibOk(result)) {
            result = error;
        }
    }
    DiskLib_SetPerformanceHint(context->handle, DISKLIB_HINT_ASYNCHRONOUS);
    if (context->callback != nullptr) {
        context->callback(context->clientData, result);
    }
}

DiskLibError DiskLib_ConvertAllocationType(DiskLibHandle handle, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Invalid handle.");
        return DISKLIB_INVAL;
    }
    if (type != DISKLIB_ALLOCATE_EAGER_ZEROED && type != DISKLIB_ALLOCATE_ZEROED) {
        MISC_LOG(logError, "Conversion only allowed to eager-zeroed thick.");
        return DISKLIB_INVAL;
    }
    ChainInfo* text = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get chain info: %s", DiskLib_Err2String(error));
        return error;
    }
    if (info->links.size() != 1 || info->links[0]->extents.size() != 1) {
        MISC_LOG(logError, "expecting 1 link and 1 extent; got %zu and %zu", info->links.size(),
                 info->links[0]->extents.size());
        return DISKLIB_INVAL;
    }
    const ExtentInfo* extent = info->links[0]->extents[0];
    if (extent->hasAllocation && DiskLib_FileAllocTypeToAllocType(extent->allocType) == type) {
        MISC_LOG(logInfo, "Disk is already of the requested alloc type (%u)", type);
        return DISKLIB_SUCCESS;
    }
    return DiskLinkConvertAllocationType(handle->chain->links, type, progress, progressData);
}
