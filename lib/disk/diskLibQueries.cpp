// What callers ask about single links of an open chain. A link is named by its offset: 0 is the
// disk itself, its parents follow.
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/nativeSnapshotsInt.h"
#include "object/objLib.h"

namespace {

DiskLibError RefuseOffset(const char* function, int32_t offset) {
    Log("DISKLIB-LIB   : %s: Invalid handle or offset: %d.\n", function, offset);
    return DISKLIB_INVAL;
}

DiskLibError ReadChain(const char* function, DiskLibHandle handle, OwnedChainInfo* info) {
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &record);
    info->reset(record);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : %s: Failed to get disk info : %s (%d).\n", function,
            DiskLib_Err2String(error), error);
    }
    return error;
}

// The link at the offset stays the information's.
DiskLibError ReadLink(const char* function, DiskLibHandle handle, int32_t offset,
                      OwnedChainInfo* info, const DiskLinkInfo** link) {
    if (!DiskLibHandleIsValid(handle) || offset < 0) {
        return RefuseOffset(function, offset);
    }
    const DiskLibError error = ReadChain(function, handle, info);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (static_cast<size_t>(offset) >= (*info)->links.size()) {
        return RefuseOffset(function, offset);
    }
    *link = (*info)->links[offset];
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_OpenCOWNodeAtOffset(DiskLibHandle handle, int32_t offset, uint64_t argument,
                                         void* record, uint32_t* node, uint64_t* handleID) {
    if (!DiskLibHandleIsValid(handle) || offset < 0) {
        return RefuseOffset(__func__, offset);
    }
    const DiskLibError error =
        ChainQlxOpenCOWNodeAtOffset(handle->chain, offset, argument, record, node, handleID);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB   ", "Failed to get sparse disk FHID: %s (%d).",
                    DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError DiskLib_GetDiskFHIDAtOffset(DiskLibHandle handle, int32_t offset, uint64_t* handleID,
                                         uint32_t* descriptor) {
    OwnedChainInfo info;
    const DiskLinkInfo* link = nullptr;
    const DiskLibError error = ReadLink(__func__, handle, offset, &info, &link);
    if (!DiskLibOk(error)) {
        return error;
    }
    const size_t numExtents = info->links.front()->extents.size();
    if (numExtents > 1) {
        DISKLIB_LOG(logError, "LIB   ",
                    "Failed to get disk FHID. Number of extents(%zu) exceeds the supported "
                    "limit(1).",
                    numExtents);
        return DISKLIB_NOTSUPPORTED;
    }
    const ExtentVolumeFile* file =
        !link->extents.empty() ? link->extents.front()->volumeFile : nullptr;
    if (file == nullptr) {
        return DISKLIB_NOTSUPPORTED;
    }
    if (handleID != nullptr) {
        *handleID = file->handleID;
    }
    if (descriptor != nullptr) {
        *descriptor = file->descriptor;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetDiskPathAtOffset(DiskLibHandle handle, int32_t offset, char** path) {
    if (path == nullptr) {
        return DISKLIB_INVAL;
    }
    *path = nullptr;
    OwnedChainInfo info;
    const DiskLinkInfo* link = nullptr;
    const DiskLibError error = ReadLink(__func__, handle, offset, &info, &link);
    if (DiskLibOk(error)) {
        *path = UtilSafeStrdup0(link->fileName);
    }
    return error;
}

DiskLibError DiskLib_GetDiskCreateTypeAtOffset(DiskLibHandle handle, int32_t offset,
                                               DiskLibCreateType* type) {
    OwnedChainInfo info;
    const DiskLinkInfo* link = nullptr;
    const DiskLibError error = ReadLink(__func__, handle, offset, &info, &link);
    if (DiskLibOk(error)) {
        *type = link->createType;
    }
    return error;
}

DiskLibError DiskLib_GetFileAllocTypeAtOffset(DiskLibHandle handle, int32_t offset,
                                              DiskLibFileAllocationType* type) {
    OwnedChainInfo info;
    const DiskLinkInfo* link = nullptr;
    const DiskLibError error = ReadLink(__func__, handle, offset, &info, &link);
    if (DiskLibOk(error)) {
        const ExtentInfo* first = !link->extents.empty() ? link->extents.front() : nullptr;
        *type = first != nullptr && first->hasAllocation ? first->allocType
                                                         : DISKLIB_FILE_ALLOCATION_UNKNOWN;
    }
    return error;
}

DiskLibError DiskLib_IsPromoteAllowed(DiskLibHandle handle, int32_t offset, int32_t numLinks,
                                      bool* allowed) {
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB   ", "Invalid handle: %d.", offset);
        return DISKLIB_INVAL;
    }
    OwnedChainInfo info;
    const DiskLibError error = ReadChain(__func__, handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const auto length = static_cast<int32_t>(info->links.size());
    if (offset < 0 || numLinks < 0 || offset >= length || numLinks > length - offset) {
        DISKLIB_LOG(logError, "LIB   ",
                    "Invalid offset %d or number of links to be deleted %d. Total number of links "
                    "in the chain %d.",
                    offset, numLinks, length);
        return DISKLIB_INVAL;
    }
    const auto isNativeChild = [&](int32_t index) {
        const char* hint = info->links[index]->nativeParentHint;
        return hint != nullptr && *hint != '\0';
    };
    *allowed =
        !isNativeChild(offset) || (numLinks <= 1 && (offset == 0 || !isNativeChild(offset - 1)));
    return DISKLIB_SUCCESS;
}
