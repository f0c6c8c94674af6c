// Moving disks to where they can't be renamed: by a copy that takes their place.
#include <cstdlib>
#include <memory>
#include <string>

#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibInfoInt.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCloneInt.h"
#include "lifecycle/diskLibRenameInt.h"

namespace {

constexpr uint32_t likeTheSource = 1;
constexpr uint32_t keepIdentity = 0x3;  // the database's keys that a copy doesn't get else

// Lets a unique_ptr destroy the parameters on every way out of DiskLibCopyKeepingKeys.
struct CryptoParamDeleter {
    void operator()(DiskLibCryptoCreateParam* param) const {
        DiskLibCryptoCreateParam_Destroy(param);
    }
};

// A child keeps the name of its parent as it is, wherever it goes: chains move link by link.
DiskLibError KeepParentName(DiskLibHandle source, const char* destination,
                            KeySafeUserRing* cryptoParams) {
    // The hint is taken from the source's own descriptor and written into the finished copy, which
    // has to be opened again for that. The source must still be open, as the string belongs to it.
    // Without a hint the copy isn't touched.
    const char* hint = source->chain->links->descriptor->parentFileNameHint;
    if (hint == nullptr) {
        return DISKLIB_SUCCESS;
    }
    DiskLibHandle copy = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error = DiskLib_OpenWithInfo(destination, OPEN_LOCK, cryptoParams, &copy, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return error;
    }
    free(info->parentFileNameHint);
    info->parentFileNameHint = UtilSafeStrdup0(hint);
    error = DiskLib_SetInfo(copy, info.get());
    const DiskLibError closeError = DiskLib_Close(copy);
    return DiskLibOk(error) ? closeError : error;
}

// Takes the disk's name from it while nobody else can have it open.
DiskLibError SetAside(DiskLibHandle handle, std::string* path) {
    // Each round lengthens the name that was tried last: a.vmdk-moved, then a.vmdk-moved-moved.
    // Only a taken name leads to another round; success, another error or the hundredth attempt
    // ends the loop. On success path holds the name that the disk got, which the caller needs to
    // delete it.
    constexpr int attempts = 100;
    DiskLibError error = DISKLIB_FILEEXISTS;
    for (int i = 0; i < attempts && error == DISKLIB_FILEEXISTS; i++) {
        *path += "-moved";  // leftovers of another move may have such names
        error = DiskLibRenameFiles(handle, path->c_str(), false);
    }
    return error;
}

}  // namespace

// Copies as param says at first. Only if that fails for want of a key, and the caller has a key
// ring, is the copy tried once more with encryption parameters made from that ring. The flags
// added for the second attempt stay set in param afterwards.
DiskLibError DiskLibCopyKeepingKeys(DiskLibHandle source, DiskLibCreateParam* param,
                                    KeySafeUserRing* cryptoParams, bool grow,
                                    DiskLibProgressFunc progress, void* progressData) {
    const bool wholeChain = source->chain->links->parent == nullptr;
    // Holds param by reference, so that the second call sees the encryption and the flags that
    // were set in between.
    const auto copy = [&] {
        return DiskLibCloneGrow(source, nullptr, param, progress, progressData, grow, wholeChain,
                                0);
    };
    const DiskLibError error = copy();
    if (DiskLibErrorCode(error) != DISKLIB_NOKEY || cryptoParams == nullptr) {
        return error;
    }
    // Who may open the disk can't be told from its key safe alone. Whoever moves it may.
    const std::unique_ptr<DiskLibCryptoCreateParam, CryptoParamDeleter> crypto(
        DiskLibCryptoCreateParam_Create(1));
    DiskLibCryptoCreateParam_SetUserRing(crypto.get(), cryptoParams);
    param->crypto = crypto.get();
    param->flags |= CREATE_CHANGE_CONFIG | CREATE_NO_FILTERS;
    const DiskLibError cryptoError = DiskLibCreateChildOrCloneCrypto(source, param);
    const DiskLibError result = DiskLibOk(cryptoError) ? copy() : cryptoError;
    // The parameters are destroyed on return, so the caller's param must not go on pointing to
    // them.
    param->crypto = nullptr;
    return result;
}

// The copy takes its type from the source and, if the first extent is sparse, also the grain size,
// the compression and whether there is just one extent. A capacity of 0 leaves the size that
// DiskLib_CloneCreateParam filled in; any other value replaces it and asks the copy to grow.
DiskLibError DiskLibMakeReplacement(DiskLibHandle source, const char* destination,
                                    uint64_t capacity, KeySafeUserRing* cryptoParams,
                                    DiskLibProgressFunc progress, void* progressData) {
    DiskLibCreateParam param = {};
    DiskLibError error =
        DiskLib_CloneCreateParam(source, likeTheSource, destination, 0, 0, 0, nullptr, &param);
    DiskLinkInfo* record = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLinkGetInfo(source->chain->links, &record);
    }
    // A unique_ptr doesn't call its deleter for null, so this also holds when there is no record.
    // The hint file in param points into the record, which therefore has to live until the copy is
    // done.
    const std::unique_ptr<DiskLinkInfo, void (*)(DiskLinkInfo*)> link(record, DiskLinkFreeInfo);
    if (!DiskLibOk(error)) {
        return error;
    }
    const ExtentInfo* first = link->extents.front();
    param.createType = link->createType;
    param.ddbCopyMask = keepIdentity;
    param.hintFile = link->fileName;
    if (first->type == EXTENT_SPARSE) {
        param.grainSize = first->grainSize;
        param.compressAlgorithm = first->compressAlgorithm;
        param.singleExtent = link->extents.size() == 1;
    }
    if (capacity != 0) {
        param.capacity = capacity;
    }
    return DiskLibCopyKeepingKeys(source, &param, cryptoParams, capacity != 0, progress,
                                  progressData);
}

// The copy is finished and has its parent's name before the source is touched. Then the source is
// renamed aside while its lock is held, closed, and deleted under the new name.
DiskLibError DiskLibMoveByCopy(const char* source, const char* destination,
                               KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                               void* progressData) {
    DiskLibHandle handle = nullptr;
    DiskLibError error = DiskLib_Open(source, OPEN_LOCK | OPEN_PARENT, cryptoParams, &handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    std::string aside = DiskLinkFileName(handle->chain->links);
    error = DiskLibMakeReplacement(handle, destination, 0, cryptoParams, progress, progressData);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB   ", "failed to copy disk '%s': %s (%d).", source,
                    DiskLib_Err2String(error), error);
    } else {
        error = KeepParentName(handle, destination, cryptoParams);
        if (DiskLibOk(error)) {
            error = SetAside(handle, &aside);
        }
        if (!DiskLibOk(error)) {
            // The source couldn't be set aside or wasn't touched yet, so it remains the disk and
            // the copy has to go.
            DiskLib_Unlink(destination, cryptoParams);
        }
    }
    // Closed before the deletion, because this handle still holds the lock on the source.
    DiskLib_Close(handle);
    if (DiskLibOk(error)) {
        // The disk is complete at its destination by now. A source that can't be deleted is
        // therefore only logged, and stays under the name from SetAside.
        const DiskLibError unlinkError = DiskLib_Unlink(aside.c_str(), cryptoParams);
        if (!DiskLibOk(unlinkError)) {
            DISKLIB_LOG(logError, "LIB   ", "failed to unlink source file '%s': %s (%d).",
                        aside.c_str(), DiskLib_Err2String(unlinkError), unlinkError);
        }
    }
    return error;
}
