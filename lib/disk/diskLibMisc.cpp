// Queries and small services.
#include <strings.h>

#include <cerrno>
#include <cstring>
#include <memory>

#include "base/hashTable.h"
#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/diskChainInt.h"
#include "io/file.h"
#include "object/objLib.h"
#include "system/err.h"
#include "system/featureState.h"
#include "system/msgList.h"

namespace {

constexpr uint32_t largeSectorSize = 4096;

// Bits of a volume's support for sector sizes.
constexpr uint32_t supports512 = 0x1;
// The bits can be combined: a volume that takes both sizes is reported as 0x1 | 0x4 = 0x5.
constexpr uint32_t supports4096 = 0x4;

// Volumes below this version are reported as supporting 512 only, without a look at their sector
// format.
constexpr uint32_t firstVersionWithFormats = 6;
constexpr uint16_t typesWithoutSparse[] = {0xF532, 0xF533};

// Copies one field of a disk's information.
template <typename Out, typename Get>
DiskLibError QueryInfo(const char* operation, DiskLibHandle handle, Out* out, Get get) {
    // A missing output is refused before the disk is asked. On every failure *out keeps its old
    // value, so callers that need a default must set it beforehand.
    if (out == nullptr) {
        Log("DISKLIB-LIB_MISC   : %s: Output parameter required.\n", operation);
        return DISKLIB_INVAL;
    }
    DiskLibInfo* text = nullptr;
    const DiskLibError error = DiskLib_GetInfo(handle, &text);
    // The information is freed when this function returns, error or not. What the getter returns
    // must therefore be a value of its own and not point into the DiskLibInfo.
    const OwnedDiskLibInfo info(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to get disk info: %s\n", operation,
            DiskLib_Err2String(error));
        return error;
    }
    *out = get(info.get());
    return DISKLIB_SUCCESS;
}

// The state of the library is checked before the handle, so a caller can tell DISKLIB_NOINIT from
// a bad handle, which gives DISKLIB_INVAL.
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

// Opens a disk only to be asked something.
DiskLibError OpenForQuery(const char* operation, const char* path, KeySafeUserRing* ring,
                          DiskLibHandle* handle, OwnedDiskLibInfo* info) {
    DiskLibInfo* text = nullptr;
    // The flags open the disk read-only and for information only. After success the caller has to
    // end with CloseAfterQuery; after an error it returns without closing.
    const DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_INFO_ONLY | OPEN_RDONLY, ring, handle, &text);
    // Ownership moves to the caller's holder before the error is checked, so whatever the open
    // returned is freed on both paths.
    info->reset(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to open disk '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
    }
    return error;
}

// The handle is closed whatever the query gave. The first error wins: a failed query keeps its own
// code even if closing fails too, and a close error is returned only after a query that succeeded.
DiskLibError CloseAfterQuery(const char* operation, const char* path, DiskLibHandle handle,
                             DiskLibError result) {
    const DiskLibError error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to close disk '%s': %s\n", operation, path,
            DiskLib_Err2String(error));
    }
    return DiskLibOk(result) ? error : result;
}

// Works out which sector sizes a volume takes. Without the large-sector feature 4096 is never
// reported. With it, a volume gets 0x5 unless its version or sector format narrows the answer to
// one size.
uint32_t MaskForVolume(const GarnAttributes* attributes, bool large) {
    const uint32_t all = large ? supports512 | supports4096 : supports512;
    for (const char* name : {"brel", "NFS", "PMEM", "plox"}) {
        // Only as many characters as the name has are compared, ignoring case, so a type such as
        // "nfs41" counts as "NFS".
        if (strncasecmp(attributes->fsType, name, strlen(name)) == 0) {
            return all;
        }
    }
    // Unknown file systems and old GARN versions share the cautious answer, 512 only. The version
    // is read only once the type is known to begin with GARN.
    if (strncasecmp(attributes->fsType, "GARN", 4) != 0 ||
        attributes->version < firstVersionWithFormats) {
        return supports512;
    }
    // Just the formats 2 and 3 tie a volume to its own logical sector size; other formats take all
    // the sizes the feature allows.
    if (attributes->sectorFormat != 2 && attributes->sectorFormat != 3) {
        return all;
    }
    if (attributes->logicalSectorSize == DISKLIB_SECTOR_SIZE) {
        return supports512;
    }
    // The result can be 0. A volume with 4096-byte logical sectors while the feature is off gives
    // no bit at all, and DiskLib_CheckSectorSizeSupport then refuses both 512 and 4096 on it.
    return attributes->logicalSectorSize == largeSectorSize && large ? supports4096 : 0;
}

}  // namespace

// --- Information

DiskLibError DiskLib_GetCipher(DiskLibHandle handle, const CryptoCipher** cipher) {
    // Only the pointer to the cipher is copied out, not the cipher itself.
    return QueryInfo(__func__, handle, cipher,
                     [](const DiskLibInfo* info) { return info->cipher; });
}

DiskLibError DiskLib_GetCompressAlgorithm(DiskLibHandle handle, uint32_t* algorithm) {
    // The output is cleared before the query, so a failing call leaves 0 instead of an old value.
    // A null pointer is skipped here and refused by QueryInfo.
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
    // A null output is refused without an entry in the log, unlike the bad handle above it.
    return percent != nullptr ? DiskChainGetFragmentation(handle->chain, percent) : DISKLIB_INVAL;
}

DiskLibError DiskLib_GetUnmapInfo(DiskLibHandle handle, DiskLibUnmapInfo* info) {
    const DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (info == nullptr) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Output parameter required.");
        return DISKLIB_INVAL;
    }
    return DiskLinkGetUnmapInfo(handle->chain->links, info);
}

// An invalid handle gives DISKLIB_INVAL without a log entry, and no separate check tells whether
// the library was started.
DiskLibError DiskLib_RefreshDescriptor(DiskLibHandle handle, KeySafeUserRing* cryptoParams) {
    return DiskLibHandleIsValid(handle) ? DiskChainRefreshDescriptor(handle->chain, cryptoParams)
                                        : DISKLIB_INVAL;
}

DiskLibError DiskLib_SetPerformanceHint(DiskLibHandle handle, uint32_t hint) {
    const DiskLibError error = CheckHandle(__func__, handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The hint is unsigned, so this one comparison bounds it on both sides;
    // DISKLIB_HINT_SYNCHRONOUS is the largest value let through to the chain.
    if (hint > DISKLIB_HINT_SYNCHRONOUS) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid performance hint %d.", hint);
        return DISKLIB_INVAL;
    }
    return DiskChainSetPerformanceHint(handle->chain, hint);
}

// Completion callback that takes ownership of its data: the context is deleted on return, so it
// has to come from new and nobody may use it afterwards. The client's callback runs before that,
// while the context still exists.
void DiskLibRestoreDiskPolicyCB(void* data, DiskLibError result) {
    const std::unique_ptr<DiskLibRestorePolicyCtx> context(
        static_cast<DiskLibRestorePolicyCtx*>(data));
    if (context == nullptr) {
        return;
    }
    const DiskLibError error = DiskLib_SetPerformanceHint(context->handle, DISKLIB_HINT_NORMAL);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to restore normal disk performance hint.");
        // The result of the finished operation comes first. An error from restoring the hint is
        // reported only when the operation itself succeeded.
        if (DiskLibOk(result)) {
            result = error;
        }
    }
    // This hint is set after the normal one, whether or not that call succeeded, and its own
    // result isn't passed on to the client.
    DiskLib_SetPerformanceHint(context->handle, DISKLIB_HINT_ASYNCHRONOUS);
    if (context->callback != nullptr) {
        context->callback(context->clientData, result);
    }
}

// Finds the answer by trying to open the path as a descriptor. False therefore covers every
// failure to open, such as a missing file, and doesn't prove that the content is something else.
// The failure is logged as information because it is an ordinary answer.
bool DiskLib_IsDescriptorFile(const char* path) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_NOIO | OPEN_DESCRIPTOR_ONLY;
    DiskChain* chain = nullptr;
    // A null path becomes DISKLIB_INVAL without an attempt to open, and the log below prints
    // "(null)" for it.
    const DiskLibError error = path != nullptr ? DiskChainOpen(&request, &chain) : DISKLIB_INVAL;
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "LIB_MISC   ", "Failed to open '%s': %s",
                    path != nullptr ? path : "(null)", DiskLib_Err2String(error));
    }
    return DiskLibOk(error);
}

// Success means that none of the files exists. The search ends at the first one that does, so only
// that one is logged, and a count of 0 succeeds.
DiskLibError DiskLibFilesExist(uint32_t count, const char* const* paths) {
    for (uint32_t i = 0; i < count; i++) {
        if (File_Exists(paths[i])) {
            DISKLIB_LOG(logError, "LIB_MISC   ", "File '%s' already exists.", paths[i]);
            return DISKLIB_FILEEXISTS;
        }
    }
    return DISKLIB_SUCCESS;
}

// The name is freed before the structure that holds its pointer. Both go to free(), so both must
// come from malloc or its relatives.
void DiskLibFreeLegacyInfo(DiskLibLegacyInfo* info) {
    if (info != nullptr) {
        free(info->parentFileName);
        free(info);
    }
}

const char* DiskLib_TransportPluginGetList() {
    // This is a string literal, so callers must neither free nor change it.
    return "file:nbdssl:nbd";
}

// --- Sector sizes

DiskLibError DiskLib_GetStorageSectorSizeSupport(const char* path, uint32_t* mask) {
    *mask = 0;
    if (!HostType_OSIsMlb()) {  // only the hypervisor's volumes tell
        *mask = supports512;
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    const DiskLibError error = DiskLib_MakeErrorFromObj(ObjLib_PathToVCFSRoot(path, true, &text));
    Owned<char> root(text);
    // DISKLIB_INVAL doesn't end the query: the directory of the full path is then asked instead of
    // a volume root. Other errors go back to the caller, with *mask still 0.
    if (error == DISKLIB_INVAL) {
        const Owned<char> full(File_FullPath(path));
        if (full == nullptr) {
            DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get VCFS root for '%s': %s", path,
                        DiskLib_Err2String(error));
            return DISKLIB_FILENOTFOUND;
        }
        // This overwrites the local pointer while root still owns the earlier text; the reset
        // below frees that one and takes the new.
        File_GetPathName(full.get(), &text, nullptr);
        root.reset(text);
    } else if (!DiskLibOk(error)) {
        return error;
    }
    GarnAttributes* record = nullptr;
    if (File_GetGarnAttributes(root.get(), &record) != 0) {
        // errno is saved at once, because logging may make calls that change it.
        const int systemError = errno;
        DISKLIB_LOG(logError, "LIB_MISC   ", "File_GetGarnAttributes failed: %s: %s", root.get(),
                    Err_Errno2String(systemError));
        // EIO stands in when errno is 0; otherwise a failed call could be turned into a success
        // code while *mask is still 0.
        return DiskLib_MakeErrorFromSystem(systemError != 0 ? systemError : EIO);
    }
    // From here the attributes are freed on return. The mask is built from them and from the
    // feature switch, so the same volume can give 0x5 with the feature on and 0x1 with it off.
    const Owned<GarnAttributes> attributes(record);
    *mask = MaskForVolume(attributes.get(), FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS));
    return DISKLIB_SUCCESS;
}

// Logical and physical size must be equal in every case, so 512 logical on 4096 physical is
// refused whatever the volume supports. The type then decides which further conditions apply.
DiskLibError DiskLib_CheckSectorSizeSupport(DiskLibCreateType type, uint64_t capacity,
                                            uint32_t logicalSize, uint32_t physicalSize,
                                            uint32_t mask, const char* path) {
    bool supported = logicalSize == physicalSize;
    switch (type) {
        // For these types only 512-byte sectors pass. Neither the mask nor the path is consulted,
        // so the caller's mask matters just for the log.
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
        case DISKLIB_CREATE_GARN_RAW:
            supported = supported && logicalSize == DISKLIB_SECTOR_SIZE;
            break;
        default:
            // With a path, the volume's own answer replaces the mask that was passed in. The
            // caller's mask counts only when path is null.
            if (path != nullptr) {
                const DiskLibError error = DiskLib_GetStorageSectorSizeSupport(path, &mask);
                if (!DiskLibOk(error)) {
                    DISKLIB_LOG(logError, "LIB_MISC   ",
                                "Failed to get storage sector size support for \"%s\": %s", path,
                                DiskLib_Err2String(error));
                    return error;
                }
            }
            if (logicalSize == DISKLIB_SECTOR_SIZE) {
                supported = supported && (mask & supports512) != 0;
            } else if (logicalSize == largeSectorSize) {
                // Capacity counts 512-byte sectors, and 4096 / 512 = 8, so it must be a multiple
                // of 8 to fill whole large sectors: 2048 passes, while 2049 would leave one over
                // and is refused.
                supported = supported && (mask & supports4096) != 0 &&
                            capacity % (largeSectorSize / DISKLIB_SECTOR_SIZE) == 0;
            } else {
                // Besides the two real sizes only 1 is accepted, which with the equality above
                // means 1 for both sizes. The mask isn't tested for it.
                supported = supported && logicalSize == 1;
            }
    }
    if (!supported) {
        DISKLIB_LOG(logError, "LIB_MISC   ",
                    "Unsupported virtual disk sector sizes. Path is \"%s\", create type is %s, "
                    "logical sector size is %u, physical sector size is %u, supported flags are "
                    "0x%x.",
                    path != nullptr ? path : "", DiskLib_CreateTypeStr(type), logicalSize,
                    physicalSize, mask);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

// The physical size is copied only after the logical one succeeded. If the second copy fails, the
// first isn't undone, so the destination may hold a new logical size beside its old physical size.
DiskLibError DiskLibCopySectorSize(DiskLibHandle source, DiskLibHandle destination) {
    const DiskLibError error =
        DiskLibDBCopyEntry(source, destination, "logicalSectorSize", false, true);
    return DiskLibOk(error)
               ? DiskLibDBCopyEntry(source, destination, "physicalSectorSize", false, true)
               : error;
}

DiskLibError DiskLib_GetStorageBlockSizes(DiskLibHandle handle, uint32_t sizes[3]) {
    // The check must come before the chain is read below. The caller's array needs room for three
    // values.
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid handle.");
        return DISKLIB_INVAL;
    }
    const DiskLibError error = DiskLinkGetBlockSizes(handle->chain->links, sizes);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get storage block sizes: %s",
                    DiskLib_Err2String(error));
    }
    return error;
}

// An answer of false also covers a path whose type can't be read. Types that aren't on the refused
// list count as supported.
bool DiskLib_IsGarnSparseSupported(const char* path) {
    uint16_t type = 0;
    if (File_GetGarnFSType(path, -1, &type) != 0) {
        DISKLIB_LOG(logInfo, "LIB_MISC   ", "Failed to get GARN filesystem type on '%s'.", path);
        return false;
    }
    for (const uint16_t refused : typesWithoutSparse) {
        if (type == refused) {
            DISKLIB_LOG(logInfo, "LIB_MISC   ", "garnsparse is not supported on '%s' type %0x.",
                        path, type);
            return false;
        }
    }
    return true;
}

// --- Flags in the disk database

DiskLibError DiskLibIsDeletable(DiskLibHandle handle, const char* key, bool wholeChain,
                                bool* deletable) {
    // Just these two keys are accepted, spelled exactly so. For another key *deletable isn't
    // written at all.
    if (strcmp(key, "deletable") != 0 && strcmp(key, "backingDeletable") != 0) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid entry %s", key);
        return DISKLIB_INVAL;
    }
    *deletable = true;
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, key, wholeChain, &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "LIB_MISC   ", "Failed to get %s: %s", key, DiskLib_Err2String(error));
        return error;
    }
    // A missing entry means deletable, so only an explicit "false" protects a disk. Case is
    // ignored in both words.
    if (value == nullptr || strcasecmp(value.get(), "true") == 0) {
        return DISKLIB_SUCCESS;
    }
    // A value that is neither word is treated as a damaged disk. By then *deletable is already
    // true, as it also is when the entry can't be read, so callers must check the error before
    // using it.
    if (strcasecmp(value.get(), "false") != 0) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid value of %s = '%s'", key, value.get());
        return DISKLIB_INVALIDDISK;
    }
    *deletable = false;
    return DISKLIB_SUCCESS;
}

// The flag is looked up with wholeChain set, and a disk without the entry is reported as
// deletable.
DiskLibError DiskLib_IsDeletable(DiskLibHandle handle, bool* deletable) {
    return DiskLibIsDeletable(handle, "deletable", true, deletable);
}

// Here a missing entry or an unknown word simply means no, whereas DiskLibIsDeletable takes a
// missing entry as yes and refuses unknown words.
DiskLibError DiskLib_IsDigest(DiskLibHandle handle, bool* digest) {
    *digest = false;
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, "isDigest", &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "LIB_MISC   ", "Failed to get DDB digest flag: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    *digest = value != nullptr && strcasecmp(value.get(), "true") == 0;
    return DISKLIB_SUCCESS;
}

// A missing entry means that no filter left the disk dirty, so the call succeeds with false. When
// the entry can't be read *dirty is false as well, and only the error tells the two apart.
DiskLibError DiskLibIsDirtyByFilter(DiskLibHandle handle, const char* filter, bool* dirty) {
    *dirty = false;
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, "iofilters.dirty", false, &text);
    const Owned<char> value(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get DDB entry '%s': %s", "iofilters.dirty",
                    DiskLib_Err2String(error));
        return error;
    }
    if (value != nullptr) {
        // The entry is a list of names separated by commas. Looking up whole names in a table
        // avoids partial matches: with "abc,d" the filter "d" is found, but "ab" isn't, as it
        // would be in a plain text search.
        HashTable* names = DiskLibDelimitedStringToHashTable(value.get(), ',', true);
        *dirty = HashTable_Lookup(names, filter, nullptr);
        HashTable_Free(names);
    }
    return DISKLIB_SUCCESS;
}

// Nothing is copied: the result points into the text that was passed and lives no longer than it.
// "spif:abc" gives "abc" and sets *skipped to true; "abc" comes back unchanged with false.
const char* DiskLib_SkipSpifPrefix(const char* text, bool* skipped) {
    constexpr char prefix[] = "spif:";
    const bool found = strncmp(text, prefix, strlen(prefix)) == 0;
    if (skipped != nullptr) {
        *skipped = found;
    }
    return found ? text + strlen(prefix) : text;
}

// --- Objects and parents

DiskLibError DiskLib_GetObjectIdByLinkOffset(DiskLibHandle handle, uint32_t link, char** objectID) {
    if (!DiskLibHandleIsValid(handle) || objectID == nullptr) {
        return DISKLIB_INVAL;
    }
    ChainInfo* text = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "error getting ChainInfo: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    // Links are counted from 0, so a chain of 3 links accepts 0 to 2 and refuses 3.
    if (link >= info->links.size()) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Link number %zu is less than required offset %u",
                    info->links.size(), link);
        return DISKLIB_INVAL;
    }
    const DiskLinkInfo* one = info->links[link];
    // The object is named by the link's single extent, so a link with several extents has no one
    // answer and is refused. Testing the count first also keeps extents[0] from being read when
    // there is none. The name is then duplicated because the chain information is freed on return;
    // the caller frees the copy.
    if (one->extents.size() != 1 || one->extents[0]->fileName == nullptr) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Link %s expecting 1 extent; got %zu", one->fileName,
                    one->extents.size());
        return DISKLIB_INVAL;
    }
    *objectID = UtilSafeStrdup0(one->extents[0]->fileName);
    return DISKLIB_SUCCESS;
}

// False is also the answer when the object ID can't be found, so it doesn't prove that the disk is
// writable.
bool DiskLib_IsDiskReadOnly(DiskLibHandle handle) {
    char* text = nullptr;
    if (!DiskLibOk(DiskLib_GetObjectIdByLinkOffset(handle, 0, &text))) {
        return false;
    }
    const Owned<char> objectID(text);
    // Both conditions are needed: the first link's object must be of the brel kind and its ID must
    // contain "::".
    return ObjLib_IsBrel(objectID.get()) && strstr(objectID.get(), "::") != nullptr;
}

DiskLibError DiskLib_GetNativeParent(const char* path, KeySafeUserRing* cryptoParams,
                                     char** parentHint) {
    *parentHint = nullptr;
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
    // The information only lives as long as this function, so the hint is duplicated below for the
    // caller to free.
    const DiskLibError error = OpenForQuery(__func__, path, cryptoParams, &handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A disk without a parent hint, or with an empty one, still succeeds, and *parentHint stays
    // null.
    if (info->nativeParentHint != nullptr && *info->nativeParentHint != '\0') {
        *parentHint = UtilSafeStrdup0(info->nativeParentHint);
    }
    return CloseAfterQuery(__func__, path, handle, DISKLIB_SUCCESS);
}

DiskLibError DiskLib_GetUniqueID(const char* path, char** uniqueID, uint32_t* objType) {
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;
    DiskLibError error = OpenForQuery(__func__, path, nullptr, &handle, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // The type is written before the ID is looked up, so it may be set although the call fails
    // later. Without object parameters it is left as the caller had it.
    if (objType != nullptr && info->objParams != nullptr) {
        *objType = info->objParams->objType;
    }
    char* text = nullptr;
    // Link 0 stands for the disk here; its object ID is only an intermediate step and is freed on
    // return, while the unique ID derived from it goes to the caller.
    error = DiskLib_GetObjectIdByLinkOffset(handle, 0, &text);
    const Owned<char> objectID(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get disk ID of '%s': %s", path,
                    DiskLib_Err2String(error));
    } else {
        error = DiskLib_MakeErrorFromObj(ObjLib_GetUniqueID(objectID.get(), uniqueID));
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get disk uuid of '%s': %s", path,
                        DiskLib_Err2String(error));
        }
    }
    // Failures since the open don't return early but end up here, so the handle is closed on those
    // paths too and the earlier error is kept.
    return CloseAfterQuery(__func__, path, handle, error);
}

// --- Changes

DiskLibError DiskLib_ConvertAllocationType(DiskLibHandle handle, DiskLibAllocateType type,
                                           DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Invalid handle.");
        return DISKLIB_INVAL;
    }
    // Only these two target types are accepted; a request for another one is refused before the
    // chain is queried.
    if (type != DISKLIB_ALLOCATE_EAGER_ZEROED && type != DISKLIB_ALLOCATE_ZEROED) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Conversion only allowed to eager-zeroed thick.");
        return DISKLIB_INVAL;
    }
    ChainInfo* text = nullptr;
    const DiskLibError error = DiskChainGetInfo(handle->chain, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to get chain info: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    // The conversion works on one extent of one link, so a disk with a parent or split into
    // several extents is refused.
    if (info->links.size() != 1 || info->links[0]->extents.size() != 1) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "expecting 1 link and 1 extent; got %zu and %zu",
                    info->links.size(), info->links[0]->extents.size());
        return DISKLIB_INVAL;
    }
    const ExtentInfo* extent = info->links[0]->extents[0];
    // A disk that already has the wanted type succeeds without any work or progress calls. If the
    // extent doesn't tell its allocation, nothing can be compared and the conversion goes ahead.
    if (extent->hasAllocation && DiskLib_FileAllocTypeToAllocType(extent->allocType) == type) {
        DISKLIB_LOG(logInfo, "LIB_MISC   ", "Disk is already of the requested alloc type (%u)",
                    type);
        return DISKLIB_SUCCESS;
    }
    return DiskLinkConvertAllocationType(handle->chain->links, type, progress, progressData);
}

// Adds explanations to an error that the caller already has, so it returns success even when
// nothing could be learned about the lock. The return value doesn't tell whether a message was
// added.
DiskLibError DiskLibGatherFileLockInfo(const char* path, MsgList** messages) {
    uint32_t openFlags = 0;
    uint32_t worldID = 0;
    uint32_t lockMode = 0;
    char* worldText = nullptr;
    char* holderText = nullptr;
    if (File_GetGarnLockInfo(path, &openFlags, &worldID, &worldText, &holderText, &lockMode) != 0) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> world(worldText);
    const Owned<char> holder(holderText);
    // The local owner and the on-disk holder are known independently of each other, so the list
    // may gain two messages, one or none. A caller without a list still gets the log entry.
    if (messages != nullptr && world != nullptr) {
        MsgList_Append(
            messages,
            "@&!*@*@(msg.disklib.lockinfo.local)Locking conflict for file \"%s\". Kernel "
            "open flags are 0x%x. Owner process on this host is world ID %u with world "
            "name %s.\n",
            path, openFlags, worldID, world.get());
    }
    if (messages != nullptr && holder != nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.disklib.lockinfo.garn)Locking conflict for file \"%s\". GARN "
                       "on-disk lock owner is host with MAC address %s and GARN lock mode 0x%x.\n",
                       path, holder.get(), lockMode);
    }
    // Replaces a missing name, since passing a null pointer for %s is undefined.
    const auto orNone = [](const Owned<char>& text) {
        return text != nullptr ? text.get() : "<none>";
    };
    DISKLIB_LOG(logInfo, "LIB_MISC   ",
                "Lock conflict on \"%s\", FSS openFlags 0x%x, possible local worldID: %u and "
                "worldName %s, possible GARN on-disk MAC address %s and lock mode 0x%x",
                path, openFlags, worldID, orNone(world), orNone(holder), lockMode);
    return DISKLIB_SUCCESS;
}

// The two flags aren't written, so callers must go by the error.
DiskLibError DiskLib_GetNASNelkSupportStatus(const char* path, bool*, bool*) {
    DISKLIB_LOG(logDetail, "LIB_MISC   ", "Getting NELK support status for %s", path);
    return DISKLIB_NOTSUPPORTED;  // told by plug-ins for network storage, of which there are none
}

DiskLibError DiskLib_EnumExtents(const char* path, const char* ioMgrName, DiskLibExtentCB callback,
                                 void* clientData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr || callback == nullptr) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Called with invalid parameters.");
        return DISKLIB_INVAL;
    }
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_INFO_ONLY | OPEN_INFO | OPEN_RDONLY;
    request.aioMgrName = ioMgrName;
    DiskLibHandle handle = nullptr;
    ChainInfo* text = nullptr;
    // The chain information is asked for together with the open, so the extents can be listed
    // after the handle is gone.
    DiskLibError error = DiskLibOpenInt(&request, false, false, &handle, nullptr, &text);
    const OwnedChainInfo info(text);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_MISC   ", "Failed to open '%s': %s", path,
                    DiskLib_Err2String(error));
        return error;
    }
    // The disk is closed before the first callback, so callbacks run without this handle being
    // open. If closing fails, no extent is reported.
    error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Only link 0 is walked, so extents of further links in the chain aren't reported.
    const std::vector<ExtentInfo*>& extents = info->links[0]->extents;
    for (uint32_t i = 0; i < extents.size(); i++) {
        // The callback gets the total and then an index from 0: three extents give (3, 0), (3, 1)
        // and (3, 2). The file name belongs to the chain information and is freed when this
        // function returns, so a callback that wants to keep it must copy it.
        callback(clientData, extents[i]->fileName, static_cast<uint32_t>(extents.size()), i);
    }
    return DISKLIB_SUCCESS;
}
