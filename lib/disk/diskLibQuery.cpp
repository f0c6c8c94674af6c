// Single facts of an open disk.
#include "disk/diskChainInt.h"
#include "disk/diskLibInfoInt.h"

namespace {

// Copies one field of a disk's information.
template <typename Out, typename Get>
DiskLibError QueryInfo(const char* operation, DiskLibHandle handle, Out* out, Get get) {
    if (out == nullptr) {
        Log("DISKLIB-LIB_MISC   : %s: Output parameter required.\n", operation);
        return DISKLIB_INVAL;
    }
    DiskLibInfo* text = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &text);
    const OwnedDiskLibInfo info(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to get disk info: %s\n", operation,
            DiskLib_Err2String(error));
        return error;
    }
    *out = get(info.get());
    return DISKLIB_SUCCESS;
}

DiskLibError CheckHandle(const char* operation, DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        Log("DISKLIB-LIB_MISC   : %s: DiskLib not initialized.\n", operation);
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB_MISC   : %s: Invalid handle.\n", operation);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_GetCipher(DiskLibHandle handle, const CryptoCipher** cipher) {
    return QueryInfo(__func__, handle, cipher,
                     [](const DiskLibInfo* info) { return info->cipher; });
}

DiskLibError DiskLib_GetCompressAlgorithm(DiskLibHandle handle, uint32_t* algorithm) {
    if (algorithm != nullptr) {
        *algorithm = 0;
    }
    return QueryInfo(__func__, handle, algorithm,
                     [](const DiskLibInfo* info) { return info->extentValue; });
}

DiskLibError DiskLib_GetKeyID(DiskLibHandle handle, uint32_t* keyID) {
    return QueryInfo(__func__, handle, keyID, [](const DiskLibInfo* info) { return info->keyID; });
}

DiskLibError DiskLib_GetFragmentation(DiskLibHandle handle, uint32_t* percent) {
    const DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    return percent != nullptr ? DiskChainGetFragmentation(handle->chain, percent) : DISKLIB_INVAL;
}

DiskLibError DiskLib_GetUnmapInfo(DiskLibHandle handle, DiskLibUnmapInfo* info) {
    const DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (info == nullptr) {
        MISC_LOG(logError, "Output parameter required.");
        return DISKLIB_INVAL;
    }
    return DiskLinkGetUnmapInfo(handle->chain->links, info);
}
