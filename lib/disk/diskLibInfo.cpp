// What a disk tells about itself.
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/hashTable.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorInt.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibPartitionsInt.h"
#include "io/fileIO.h"
#include "partition/partition.h"
#include "platform/cryptoSector.h"

namespace {

constexpr uint32_t freshDiskCID = 0xFFFFFFFE;  // of a disk that was never written
constexpr size_t rawDeviceInfoSize = 78;
constexpr int32_t highestDescriptorVersion = 7;

// Names the database entries of one geometry. A disk can have two, and the functions below pick
// the set by their bios argument.
struct GeometryKeys {
    const char* cylinders;
    const char* heads;
    const char* sectors;
};
constexpr GeometryKeys physicalKeys = {"geometry.cylinders", "geometry.heads", "geometry.sectors"};
constexpr GeometryKeys biosKeys = {"geometry.biosCylinders", "geometry.biosHeads",
                                   "geometry.biosSectors"};

char* CopyOrNull(const char* text) {
    return text != nullptr ? UtilSafeStrdup0(text) : nullptr;
}

void CopyLinkFields(const std::vector<DiskLinkInfo*>& links, DiskLibInfo* info) {
    // The links run from the top one, which is written to, down to the lowest that is part of this
    // chain. There has to be at least one.
    const DiskLinkInfo* top = links.front();
    const DiskLinkInfo* lowest = links.back();
    info->capacity = top->capacity;
    // A child starts with its parent's ID and gets its own with the first change, so an equal ID
    // means that nothing was written yet. A base disk has the fresh ID instead.
    info->cidUnchanged =
        top->cid == top->parentCID || top->cid == top->nativeParentCID || top->cid == freshDiskCID;
    info->deletable = top->deletable;
    info->CID = top->cid;
    info->encodingExplicit = top->encodingExplicit;
    info->encoding = top->encoding;
    info->keyID = top->keyID;
    info->digestFilename = CopyOrNull(top->digestFilename);
    info->digestType = CopyOrNull(top->digestType);
    info->encrypted = top->encrypted;
    info->hasKeySafe = top->hasKeySafe;
    // Not copied, and not among what DiskLib_FreeInfo releases.
    info->cipher =
        top->cipherCtx != nullptr ? CryptoSector_CipherCtxGetCipher(top->cipherCtx) : nullptr;
    info->topCreateType = top->createType;

    // The type and the parent are those of the lowest link, because its parent is the one outside
    // this chain. In a chain of three, the parents of the upper two are links themselves and show
    // up in linkFileNames.
    info->createType = lowest->createType;
    info->parentCID = lowest->parentCID;
    info->nativeParentCID = lowest->nativeParentCID;
    info->parentFileNameHint = CopyOrNull(lowest->parentFileNameHint);
    info->nativeParentHint = CopyOrNull(lowest->nativeParentHint);
    info->immutableLength = lowest->immutableLength;

    info->numLinks = static_cast<int32_t>(links.size());
    // One entry more than there are links, left null, is where DiskLib_FreeInfo stops.
    info->linkFileNames = static_cast<char**>(UtilSafeCalloc0(links.size() + 1, sizeof(char*)));
    for (size_t i = 0; i < links.size(); i++) {
        info->linkFileNames[i] = UtilSafeStrdup0(links[i]->fileName);
        // Starts from the zero of the fresh record and ends as the highest version of all links.
        info->maxDescVersion = std::max(info->maxDescVersion, links[i]->version);
    }
}

void CopyExtentFields(const DiskLinkInfo* top, DiskLibInfo* info) {
    // Stands unless the first extent knows better; a disk without extents keeps it.
    info->fileAllocType = DISKLIB_FILE_ALLOCATION_UNKNOWN;
    if (top->extents.empty()) {
        return;
    }
    // The first extent speaks for all of them.
    const ExtentInfo* extent = top->extents.front();
    info->extentValue = extent->compressAlgorithm;
    if (extent->hasAllocation) {
        info->extentDetail1 = extent->detail1;
        info->extentDetail2 = extent->detail2;
        info->extentDetail3 = extent->detail3;
        info->extentDetail4 = extent->detail4;
        info->fileAllocType = extent->allocType;
    }
}

// Disks over devices name them.
void CopyDeviceFields(const DiskLinkInfo* lowest, DiskLibInfo* info) {
    if (lowest->extents.empty()) {
        return;
    }
    const ExtentInfo* extent = lowest->extents.front();
    switch (info->createType) {
        case DISKLIB_CREATE_FULL_DEVICE:
        case DISKLIB_CREATE_LEGACY_SAFE_RAW:
        case DISKLIB_CREATE_GARN_RAW:
            // For these types the extent's file is the device itself.
            info->devicePath = CopyOrNull(extent->fileName);
            return;
        default:
            break;
    }
    if (DiskLib_IsGarn(info->createType) && extent->deviceInfo != nullptr) {
        // Exactly this many bytes are copied, so what deviceInfo points to must be at least as
        // long.
        info->rawDeviceInfo = static_cast<uint8_t*>(UtilSafeMalloc0(rawDeviceInfoSize));
        memcpy(info->rawDeviceInfo, extent->deviceInfo, rawDeviceInfoSize);
        info->devicePath = CopyOrNull(extent->deviceID);
    }
}

void AddDigestField(DiskLibHandle handle, DiskLibInfo* info) {
    ChainInfo* record = nullptr;
    // The digest is a disk of its own with its own chain. If there is none or it can't be queried,
    // the field stays zero and the main query goes on.
    if (DiskLibDigestDisk(handle) != nullptr &&
        DiskLibOk(DiskChainGetInfo(DiskLibDigestDisk(handle)->chain, &record))) {
        const OwnedChainInfo digest(record);
        const std::vector<ExtentInfo*>& extents = digest->links.front()->extents;
        info->digestDetail = !extents.empty() ? extents.front()->detail1 : 0;
    }
}

DiskLibError AddFilters(DiskLibHandle handle, DiskLibInfo* info) {
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(handle, "iofilters", true, &text);
    // Takes the text before the error is looked at, so it is freed on every way out.
    const Owned<char> list(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to get the IO filter list.\n");
        return error;
    }
    // No entry means no filters; the list stays null and its count zero.
    if (list == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // The table keeps each name once, so "a,b,a" gives two filters. Their order is the table's,
    // not that of the text.
    HashTable* items = DiskLibDelimitedStringToHashTable(list.get(), ',', false);
    const void** keys = nullptr;
    size_t count = 0;
    HashTable_KeyArray(items, &keys, &count);
    info->ioFilters = static_cast<char**>(UtilSafeCalloc0(count + 1, sizeof(char*)));
    for (size_t i = 0; i < count; i++) {
        // Copied because the table and its array of keys are freed below, while the info lives on.
        info->ioFilters[i] = UtilSafeStrdup0(static_cast<const char*>(keys[i]));
    }
    info->numIOFilters = static_cast<uint32_t>(count);
    free(keys);
    HashTable_Free(items);
    return DISKLIB_SUCCESS;
}

DiskLibError AddDatabaseFields(DiskLibHandle handle, DiskLibInfo* info) {
    // Set before the reads, whose results are ignored: disks needn't have these entries.
    info->logicalSectorSize = DISKLIB_SECTOR_SIZE;
    info->physicalSectorSize = DISKLIB_SECTOR_SIZE;
    DiskLibDBGetUint32(handle, "logicalSectorSize", false, &info->logicalSectorSize);
    DiskLibDBGetUint32(handle, "physicalSectorSize", false, &info->physicalSectorSize);
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, "isNativeLinkedClone", &text);
    const Owned<char> clone(text);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to get DDB entry DDB_NATIVE_LINKED_CLONE_FLAG.\n");
        return error;
    }
    // Only "true", in upper or lower case, counts. A missing entry means no.
    info->isNativeLinkedClone = clone != nullptr && strcasecmp(clone.get(), "true") == 0;
    return AddFilters(handle, info);
}

// Hands the error back, so that callers can log and return in one statement.
DiskLibError Fail(const char* what, DiskLibError error) {
    Log("DISKLIB-LIB   : Failed to %s info : %s (%d).\n", what, DiskLib_Err2String(error), error);
    return error;
}

void ReplaceText(char** place, const char* text) {
    // The old text is freed before the new one is copied, so the two mustn't be the same string.
    free(*place);
    *place = CopyOrNull(text);
}

}  // namespace

DiskLibError DiskLibGetInfo(DiskLibHandle handle, DiskLibInfo** result, bool wantPartitions,
                            bool skipObjParams, ChainInfo** chainResult) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle) || result == nullptr) {
        return DISKLIB_INVAL;
    }
    ChainInfo* chainInfo = nullptr;
    DiskLibError error = DiskChainGetInfo(handle->chain, &chainInfo);
    if (!DiskLibOk(error)) {
        return Fail("get", error);
    }
    // Starts as zeros, which is what lets DiskLib_FreeInfo take a record that was filled only in
    // part.
    auto* info = static_cast<DiskLibInfo*>(UtilSafeCalloc0(1, sizeof(DiskLibInfo)));
    info->openFlags = handle->openFlags;
    DiskLibCountRequests(handle, &info->numIOs, &info->numMergedIOs, &info->numSplitIOs);
    CopyLinkFields(chainInfo->links, info);
    CopyExtentFields(chainInfo->links.front(), info);
    CopyDeviceFields(chainInfo->links.back(), info);
    AddDigestField(handle, info);
    if (!skipObjParams && chainInfo->links.front()->objParams != nullptr) {
        error = DiskLib_CopyObjExtParams(chainInfo->links.front()->objParams, &info->objParams);
    }
    // Only partitioned devices have a list, and reading it is skipped for disks opened with
    // OPEN_INFO. The device path then comes from the list.
    if (DiskLibOk(error) && wantPartitions && (handle->openFlags & OPEN_INFO) == 0 &&
        info->createType == DISKLIB_CREATE_PARTITIONED_DEVICE) {
        error = DiskLibGetPartitionList(chainInfo->links.back(), &info->partitionList);
        if (DiskLibOk(error)) {
            info->devicePath = UtilSafeStrdup0(info->partitionList->devicePath);
        } else {
            Log("DISKLIB-LIB   : Failed to get partition list\n");
        }
    }
    // Each step runs only if those before it succeeded, so all failures meet in the one cleanup
    // below.
    if (DiskLibOk(error)) {
        error = AddDatabaseFields(handle, info);
    }
    if (!DiskLibOk(error)) {
        // Neither output has been written by now, so on failure the caller has nothing to free.
        DiskChainFreeInfo(chainInfo);
        DiskLib_FreeInfo(info);
        return Fail("get", error);
    }
    // A caller that asks for the chain's info takes it over and has to free it with
    // DiskChainFreeInfo. Otherwise it ends here, which is possible because the texts in info were
    // copied.
    if (chainResult != nullptr) {
        *chainResult = chainInfo;
    } else {
        DiskChainFreeInfo(chainInfo);
    }
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_GetInfo(DiskLibHandle handle, DiskLibInfo** info) {
    return DiskLibGetInfo(handle, info, true, false, nullptr);
}

void DiskLib_FreeInfo(DiskLibInfo* info) {
    if (info == nullptr) {
        return;
    }
    // Both lists end with a null entry. A list that was never made is null itself and is passed
    // over.
    for (char** list : {info->linkFileNames, info->ioFilters}) {
        for (char** text = list; text != nullptr && *text != nullptr; text++) {
            free(*text);
        }
        free(list);
    }
    for (char* text : {info->parentFileNameHint, info->devicePath, info->nativeParentHint,
                       info->digestFilename, info->digestType}) {
        free(text);
    }
    free(info->rawDeviceInfo);
    DiskLib_FreePartitionList(info->partitionList);
    DiskLib_FreeObjExtParams(&info->objParams);
    free(info);
}

DiskLibError DiskLib_SetInfo(DiskLibHandle handle, const DiskLibInfo* info) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle) || info == nullptr) {
        return DISKLIB_INVAL;
    }
    // Refused here, before anything is read or changed.
    if ((handle->openFlags & OPEN_RDONLY) != 0) {
        return Fail("set", DISKLIB_RDONLY);
    }
    ChainInfo* chainInfo = nullptr;
    // The current state is read, a few fields are replaced and the whole is written back. All
    // other fields of the caller's info are ignored.
    DiskLibError error = DiskChainGetInfo(handle->chain, &chainInfo);
    if (!DiskLibOk(error)) {
        return Fail("set", error);
    }
    DiskLinkInfo* lowest = chainInfo->links.back();
    // A disk without a type doesn't open again, and children of such an ID count as base disks.
    const DiskLinkInfo* top = chainInfo->links.front();
    // Only a change is checked. A value that equals the present one passes, so an info that was
    // just read can always be set again.
    if ((info->createType != lowest->createType &&
         DiskLibCreateTypeStr(info->createType) == nullptr) ||
        (info->CID != top->cid && info->CID == DISKLIB_NO_PARENT)) {
        DiskChainFreeInfo(chainInfo);
        return Fail("set", DISKLIB_INVAL);
    }
    // Mirrors CopyLinkFields: the type and the parent go to the lowest link, the content ID and
    // the key to the top one. Change the two together, or an info that is read and set again would
    // end up in the wrong links.
    lowest->createType = info->createType;
    ReplaceText(&lowest->parentFileNameHint, info->parentFileNameHint);
    ReplaceText(&lowest->nativeParentHint, info->nativeParentHint);
    lowest->parentCID = info->parentCID;
    lowest->nativeParentCID = info->nativeParentCID;
    lowest->immutableLength = info->immutableLength;
    chainInfo->links.front()->cid = info->CID;
    chainInfo->links.front()->keyID = info->keyID;
    error = DiskChainSetInfo(handle->chain, chainInfo);
    DiskChainFreeInfo(chainInfo);
    return DiskLibOk(error) ? error : Fail("set", error);
}

DiskLibError DiskLib_GetGeometry(DiskLibHandle handle, DiskLibGeometry* geometry, bool bios) {
    const GeometryKeys& keys = bios ? biosKeys : physicalKeys;
    DiskLibGeometry found = {};
    DiskLib_DBGetUint32(handle, keys.cylinders, &found.cylinders);
    DiskLib_DBGetUint32(handle, keys.heads, &found.heads);
    DiskLib_DBGetUint32(handle, keys.sectors, &found.sectors);
    // All three have to make sense, or all are reported as zero: 1024/255/63 is kept, while
    // 1024/257/63 gives 0/0/0. The call succeeds either way, so callers have to look for zeros.
    const bool usable = found.cylinders != 0 && found.heads >= 1 && found.heads <= 256 &&
                        found.sectors >= 1 && found.sectors <= 63;
    // Larger counts are cut so that they still fit a signed 32-bit integer.
    found.cylinders = std::min<uint32_t>(found.cylinders, INT32_MAX);
    *geometry = usable ? found : DiskLibGeometry{};
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibSetGeometry(DiskLibHandle handle, const DiskLibGeometry* geometry, bool bios,
                                bool wholeChain, bool delayed) {
    const GeometryKeys& keys = bios ? biosKeys : physicalKeys;
    const auto set = [&](const char* key, uint32_t value, bool later) {
        return DiskLibDBSet(handle, key, std::to_string(value).c_str(), wholeChain, later);
    };
    // The first two values are always delayed, and only the last follows the caller's wish, so the
    // three needn't be written out one by one. After a failure the remaining ones aren't set.
    DiskLibError error = set(keys.cylinders, geometry->cylinders, true);
    if (DiskLibOk(error)) {
        error = set(keys.heads, geometry->heads, true);
    }
    return DiskLibOk(error) ? set(keys.sectors, geometry->sectors, delayed) : error;
}

DiskLibError DiskLib_UpdateGptHeader(DiskLibHandle handle, bool* changed) {
    if (!DiskLibHandleIsValid(handle)) {
        DISKLIB_LOG(logError, "LIB   ", "Invalid disk handle passed.");
        return DISKLIB_INVAL;
    }
    bool moved = false;
    // The disk is both source and destination, read and written synchronously through its handle.
    // The headers are placed by the capacity of the chain, which may have changed since they were
    // written.
    if (!Partition_RewriteGptHeaders(DiskLibReadSectors, handle, DiskLibWriteSectors, handle,
                                     DISKLIB_SECTOR_SIZE, handle->chain->capacity, &moved)) {
        DISKLIB_LOG(logError, "LIB   ", "Failed to rewrite the GPT headers.");
        // The partition code says only that it failed, so a general I/O error stands for all
        // causes.
        return DiskLib_MakeErrorFromFileIO(FILEIO_ERROR);
    }
    // Callers that don't care may pass null. After a failure the flag isn't written.
    if (changed != nullptr) {
        *changed = moved;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_SetExtentCallback(DiskLibHandle handle, uint32_t kind, void* callback) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        Log("DISKLIB-LIB   : Failed to set callback on invalid handle: %s (%d).\n",
            DiskLib_Err2String(DISKLIB_INVAL), DISKLIB_INVAL);
        return DISKLIB_INVAL;
    }
    DiskChainSetCallback(handle->chain, kind, callback);
    return DISKLIB_SUCCESS;
}

bool DiskLib_IsDiskEmptyChild(const DiskLibInfo* info) {
    // A fresh base disk has an unchanged ID as well, so there must be a second link. A child that
    // was opened without its parent therefore doesn't count.
    return info->cidUnchanged && info->numLinks > 1;
}

bool DiskLib_IsDiskSBD(const DiskLibInfo* info) {
    // Goes by the count, so without filters the null list isn't touched. The name has to match
    // exactly, including case.
    for (uint32_t i = 0; i < info->numIOFilters; i++) {
        if (strcmp(info->ioFilters[i], "dulseSBD") == 0) {
            return true;
        }
    }
    return false;
}

int32_t DiskLib_GetMaxDescVersionSupported() {
    // The counterpart of maxDescVersion in the info, which holds the highest version found in a
    // chain.
    return highestDescriptorVersion;
}
