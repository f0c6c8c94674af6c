// How large disks may be, what they need and what they use.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/dynArray.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibSizeInt.h"
#include "io/file.h"
#include "object/objLib.h"

namespace {

// Capacities up to this one, 4261664768 sectors, pass DiskLibIsCapacitySupported without a look at
// the path or the type.
constexpr uint64_t alwaysSupported = 0xFE03D800;  // sectors
// In sectors: 0xFFFFFFFF * 512 bytes is 2 TB less 512 bytes, the figure in the log message below.
constexpr uint64_t oldPassthroughLimit = 0xFFFFFFFF;
constexpr uint32_t firstVersionOfLargePassthrough = 4;
// 0x3E is 62 and the ten zeros after it are 40 bits, so this is 62 TiB.
constexpr uint64_t hostLargestDisk = 0x3E0000000000;  // bytes

// 0xFE000000 * 512 bytes is 2032 GiB. The floor is 4064 MiB, or 127 times the rounding unit of 32
// MiB, so taking the floor still gives a multiple of that unit.
constexpr uint64_t splitCap = 0xFE000000;  // all in sectors
constexpr uint64_t splitFloor = 0x7F0000;
constexpr uint64_t splitRounding = 65536;
constexpr uint64_t splitPieces = 32;

// The folder part of a path, never empty: a bare "a.vmdk" gives "." and a file right under the
// root gives "/". The result can thus be passed on as a path of its own.
Owned<char> DirectoryOf(const char* path) {
    char* directory = nullptr;
    File_GetPathName(path, &directory, nullptr);
    if (*directory == '\0') {
        free(directory);
        return Owned<char>(UtilSafeStrdup0(File_IsFullPath(path) ? "/" : "."));
    }
    return Owned<char>(directory);
}

// Why a set of new files doesn't fit their file systems: a folder that isn't there, or their size.
DiskLibError WhyTooBig(const DiskLibSpaceReqList* list) {
    // Without a list there is no path to look at, so errno is all that is left to tell the reason.
    // DiskLibCheckFreeSpace clears it before it asks for the list, and EIO stands in if it is
    // still 0.
    if (list == nullptr) {
        return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : EIO);
    }
    // The first missing folder decides the error. Only when every folder exists is size left as
    // the reason.
    for (; list != nullptr; list = list->next) {
        const Owned<char> full(File_FullPath(list->path));
        const Owned<char> directory = DirectoryOf(full != nullptr ? full.get() : list->path);
        Log("DISKLIB-LIB_SIZE   : Existence check: '%s' for '%s'\n", directory.get(), list->path);
        if (!File_Exists(directory.get())) {
            return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : ENOENT);
        }
    }
    return DISKLIB_TOOBIGFORFS;
}

// Compares each entry with the free space of its file system. Requests for the same file system
// must have been added up before, as DiskLibInternal_AddToSpaceReqList does; separate entries
// would each be held against the same free sectors.
DiskLibError CheckFreeSpace(const DiskLibSpaceReqList* list) {
    for (; list != nullptr; list = list->next) {
        const uint64_t bytes = File_GetFreeSpace(list->path, false);
        if (bytes == UINT64_MAX) {
            DISKLIB_LOG(logError, "LIB_SIZE   ", "free space check failed on %s.", list->path);
            return DISKLIB_INVAL;
        }
        // Rounds down, so a partly free sector doesn't count.
        const uint64_t free = bytes / DISKLIB_SECTOR_SIZE;
        const uint64_t reserve = diskLibMiscOptions.spaceReserveSectors;
        Log("DISKLIB-LIB_SIZE   : Disk space check '%s': %lu sectors needed, %lu free\n",
            list->path, list->sectors, free);
        // The first test keeps the subtraction from wrapping below zero. With 1000 sectors free
        // and a reserve of 200, a need of 800 passes and 801 fails.
        if (free < reserve || list->sectors > free - reserve) {
            return DISKLIB_NOSPACE;
        }
    }
    return DISKLIB_SUCCESS;
}

// The pointer leads into the array's own storage. Look a node up again after DynArray_SetCount
// instead of keeping it, since growing may move the elements.
DiskLibSpaceUsedNode* NodeAt(const DynArray* nodes, uint32_t index) {
    return static_cast<DiskLibSpaceUsedNode*>(DynArray_AddressOf(nodes, index));
}

}  // namespace

// Keeps one entry for each file system, found by its ID; the path of an entry is the first one
// that was added for it. A path without an ID gets a warning and no entry, and the caller isn't
// told.
void DiskLibInternal_AddToSpaceReqList(DiskLibSpaceReqList** list, const char* path,
                                       uint64_t sectors) {
    Owned<char> id(File_GetUniqueFileSystemID(path));
    if (id == nullptr) {
        Warning("DISKLIB-LIB_SIZE   : Unable to get file system ID for filename '%s'\n", path);
        return;
    }
    Log("DISKLIB-LIB_SIZE   : UniqueFileSystemID(%s)=%s\n", path, id.get());
    for (DiskLibSpaceReqList* entry = *list; entry != nullptr; entry = entry->next) {
        if (strcmp(entry->fileSystemID, id.get()) == 0) {
            // The sum stops at UINT64_MAX instead of wrapping to a small number that would seem to
            // fit.
            entry->sectors =
                sectors > UINT64_MAX - entry->sectors ? UINT64_MAX : entry->sectors + sectors;
            return;
        }
    }
    *list = new DiskLibSpaceReqList{id.release(), UtilSafeStrdup0(path), sectors, *list};
}

// The texts come from malloc and the entries from new, so each needs its own way of being freed.
// An empty list is fine.
void DiskLibInternal_DeleteSpaceReqList(DiskLibSpaceReqList* list) {
    while (list != nullptr) {
        DiskLibSpaceReqList* next = list->next;
        free(list->fileSystemID);
        free(list->path);
        delete list;
        list = next;
    }
}

// Checks before a disk is created whether its files will fit. Only disks kept in plain files are
// looked at; anything else, also a record without object parameters, passes unchecked.
DiskLibError DiskLibCheckFreeSpace(const DiskLibCreateParam* param) {
    if (param->objParams == nullptr || param->objParams->objType != OBJ_TYPE_FILE) {
        return DISKLIB_SUCCESS;
    }
    DiskLibSpaceReqList* list = nullptr;
    bool supported = true;
    // WhyTooBig reads errno later, and a value left by some earlier call would be taken for the
    // reason.
    errno = 0;
    DiskLibError error = DiskLinkCreateSpaceRequired(param, &list, &supported);
    if (DiskLibOk(error)) {
        error = supported ? CheckFreeSpace(list) : WhyTooBig(list);
    }
    // Reached on every path, since the list may hold entries even if the request failed.
    DiskLibInternal_DeleteSpaceReqList(list);
    return error;
}

// With useDirectory the folder is asked in place of the file, which suits a file that doesn't
// exist yet. Any error from the object library counts as "not supported".
bool DiskLibSupportsSize(const char* path, uint64_t bytes, bool useDirectory) {
    const Owned<char> directory = useDirectory ? DirectoryOf(path) : nullptr;
    return ObjLib_SupportsSize(useDirectory ? directory.get() : path, bytes) == OBJLIB_SUCCESS;
}

DiskLibError DiskLibGetMaxSizeInfo(const char* path, bool useDirectory, uint64_t* maxFileSize,
                                   uint64_t* maxCapacity) {
    const Owned<char> directory = useDirectory ? DirectoryOf(path) : nullptr;
    return DiskLib_MakeErrorFromObj(
        ObjLib_GetMaxSizeInfo(useDirectory ? directory.get() : path, maxFileSize, maxCapacity));
}

// The capacity is in sectors, while the limit that the storage reports is in bytes. Cheap answers
// come first: small capacities, then passthrough disks by version, and only then a query of the
// path.
DiskLibError DiskLibIsCapacitySupported(uint64_t capacity, DiskLibCreateType createType,
                                        bool useDirectory, const char* path) {
    if (capacity <= alwaysSupported) {
        return DISKLIB_SUCCESS;
    }
    if (createType == DISKLIB_CREATE_GARN_PASSTHROUGH_RDM) {
        uint32_t version = 0;
        if (File_GetGarnVersion(path, &version) != 0) {
            return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : EIO);
        }
        // Below version 4 a capacity of 0xFFFFFFFF sectors still passes and 0x100000000 fails.
        // From version 4 on no limit is applied here.
        if (version < firstVersionOfLargePassthrough && capacity > oldPassthroughLimit) {
            Log("DISKLIB-LIB_SIZE   :Only disks up to 2TB-512B are supported for '%s' disk on garn "
                "version <= %u\n",
                DiskLib_CreateTypeStr(createType), version);
            return DISKLIB_TOOBIGFORFS;
        }
        return DISKLIB_SUCCESS;
    }
    uint64_t maxCapacity = 0;
    const DiskLibError error = DiskLibGetMaxSizeInfo(path, useDirectory, nullptr, &maxCapacity);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_SIZE   :Failed to get the max virtual disk capacity for path: %s. Error: "
            "%s (%u)\n",
            path, DiskLib_Err2String(error), error);
        return error;
    }
    // Dividing the limit avoids an overflow that multiplying a huge capacity could cause. A limit
    // of 62 TiB allows 133143986176 sectors.
    if (capacity > maxCapacity / DISKLIB_SECTOR_SIZE) {
        DISKLIB_LOG(
            logInfo, "LIB_SIZE   ",
            "Unsupported disk capacity %lu sectors. Allowed disk capacity %lu bytes. Filename: %s.",
            capacity, maxCapacity, path);
        return DISKLIB_TOOBIGFORFS;
    }
    return DISKLIB_SUCCESS;
}

// Picks the extent size for a disk split into files, aiming at 32 pieces at most. Nothing is
// stored in sectors unless the folder's file system takes files of that size.
DiskLibError DiskLib_SuggestSplitExtentSize(const char* path, uint64_t capacity,
                                            uint64_t* sectors) {
    uint64_t size = splitCap;
    if (capacity < splitCap) {
        // Both divisions round up, so that 32 pieces cover the capacity. 2147483649 sectors give a
        // piece of 67108865, rounded to 1025 * 65536 = 67174400. 209715200 sectors (100 GiB) give
        // 6553600, which the floor raises to 8323072, so fewer pieces are needed.
        const uint64_t piece = (capacity + splitPieces - 1) / splitPieces;
        size = std::max(splitFloor, (piece + splitRounding - 1) / splitRounding * splitRounding);
    }
    if (!DiskLibSupportsSize(path, size * DISKLIB_SECTOR_SIZE, true)) {
        return DISKLIB_TOOBIGFORFS;
    }
    *sectors = size;
    return DISKLIB_SUCCESS;
}

// A fixed number; the host isn't asked.
DiskLibError DiskLib_HostMaxVirtualDiskCapacity(uint64_t* bytes) {
    if (bytes == nullptr) {
        return DISKLIB_INVAL;
    }
    *bytes = hostLargestDisk;
    return DISKLIB_SUCCESS;
}

// Adds the sizes of the digest disk, if there is one, to those of the disk itself, for the same
// range of links. The flags and the delta stay those of the disk alone.
DiskLibError DiskLib_GetSizeEx(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                               uint32_t flags, DiskLibSizeInfo* size) {
    if (size == nullptr || !DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    // Stays all zeros without a digest, so the loop below needs no case for that. The digest is
    // asked first, and if that fails the caller's structure hasn't been touched.
    DiskLibSizeInfo digest = {};
    if (DiskLibDigestDisk(handle) != nullptr) {
        const DiskLibError error =
            DiskChainGetSize(DiskLibDigestDisk(handle)->chain, firstLink, count, flags, &digest);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    const DiskLibError error = DiskChainGetSize(handle->chain, firstLink, count, flags, size);
    for (size_t i = 0; DiskLibOk(error) && i < std::size(size->sizes); i++) {
        size->sizes[i] += digest.sizes[i];
    }
    return error;
}

DiskLibError DiskLib_GetSize(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                             DiskLibSizeInfo* size) {
    return DiskLib_GetSizeEx(handle, firstLink, count, 0, size);
}

// Adds bytes to the node with this key, or appends a node with its own copy of the key. Adding A
// 100, B 50 and A 20 leaves A 120 and B 50.
DiskLibError DiskLibAddToSpaceUsedNodeArray(const char* key, uint64_t bytes, DynArray* nodes) {
    if (key == nullptr || nodes == nullptr) {
        return DISKLIB_INVAL;
    }
    const uint32_t count = DynArray_Count(nodes);
    for (uint32_t i = 0; i < count; i++) {
        if (strcmp(NodeAt(nodes, i)->key, key) == 0) {
            NodeAt(nodes, i)->bytes += bytes;
            return DISKLIB_SUCCESS;
        }
    }
    if (!DynArray_SetCount(nodes, count + 1)) {
        return DISKLIB_INVAL;
    }
    *NodeAt(nodes, count) = {UtilSafeStrdup0(key), bytes};
    return DISKLIB_SUCCESS;
}

// Frees the keys, the storage and the DynArray itself, which therefore must come from malloc, as
// in MergeLinks, and not from the stack.
void DiskLib_FreeSpaceUsedNodeArray(DynArray* nodes) {
    if (nodes == nullptr) {
        return;
    }
    for (uint32_t i = 0; i < DynArray_Count(nodes); i++) {
        free(NodeAt(nodes, i)->key);
    }
    DynArray_Destroy(nodes);
    free(nodes);
}

namespace {

// Adds one link's nodes to the running totals. A null `used` counts as nothing to add, which is
// how a disk without a digest gets through.
DiskLibError MergeNodes(const DiskChainSpaceUsed* used, uint32_t link, DynArray* nodes) {
    if (used == nullptr ||
        link >= used->links.size()) {  // a digest can have fewer links than its disk
        return DISKLIB_SUCCESS;
    }
    const DynArray* more = used->links[link]->nodes;
    for (uint32_t i = 0; i < DynArray_Count(more); i++) {
        const DiskLibSpaceUsedNode* node = NodeAt(more, i);
        const DiskLibError error = DiskLibAddToSpaceUsedNodeArray(node->key, node->bytes, nodes);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError MergeLinks(const DiskChainSpaceUsed* used, const DiskChainSpaceUsed* digest,
                        uint32_t firstLink, uint32_t count, DynArray** result) {
    // Checked before the count, so that the subtraction below can't wrap. With 3 links and a first
    // link of 1, a count of 2 passes and 3 fails. This also keeps firstLink + count from
    // overflowing in the loop.
    if (firstLink >= used->links.size()) {
        Log("DISKLIB-LIB_SIZE   : Bogus linkOffset: %d. Total number of links: %d\n", firstLink,
            static_cast<uint32_t>(used->links.size()));
        return DISKLIB_INVAL;
    }
    if (count > used->links.size() - firstLink) {
        Log("DISKLIB-LIB_SIZE   : Bogus numLinks:%d\n", count);
        return DISKLIB_INVAL;
    }
    // Allocated separately because it is handed to the caller, who frees it with
    // DiskLib_FreeSpaceUsedNodeArray. A count of 0 gives an empty array, not an error.
    auto* nodes = static_cast<DynArray*>(UtilSafeCalloc0(1, sizeof(DynArray)));
    DynArray_Init(nodes, 0, sizeof(DiskLibSpaceUsedNode));
    DiskLibError error = DISKLIB_SUCCESS;
    for (uint32_t i = firstLink; i < firstLink + count && DiskLibOk(error); i++) {
        error = MergeNodes(used, i, nodes);
        if (DiskLibOk(error)) {
            error = MergeNodes(digest, i, nodes);
        }
    }
    if (!DiskLibOk(error)) {
        DiskLib_FreeSpaceUsedNodeArray(nodes);
        return error;
    }
    *result = nodes;
    return DISKLIB_SUCCESS;
}

}  // namespace

// Space used by a range of links, one node for each file system, with the digest's share unless it
// is excluded. Once the arguments are accepted, a failure leaves *nodes null.
DiskLibError DiskLib_DiskSpaceUsed(DiskLibHandle handle, uint32_t firstLink, uint32_t count,
                                   bool excludeDigest, DynArray** nodes) {
    if (!DiskLibHandleIsValid(handle) || nodes == nullptr) {
        return DISKLIB_INVAL;
    }
    *nodes = nullptr;
    DiskChainSpaceUsed* used = nullptr;
    DiskChainSpaceUsed* digest = nullptr;
    DiskLibError error = DiskChainGetSpaceUsedInfo(handle->chain, &used);
    if (DiskLibOk(error) && !excludeDigest && DiskLibDigestDisk(handle) != nullptr) {
        error = DiskChainGetSpaceUsedInfo(DiskLibDigestDisk(handle)->chain, &digest);
    }
    if (DiskLibOk(error)) {
        error = MergeLinks(used, digest, firstLink, count, nodes);
    }
    // The result holds copies of the keys, so it outlives both of these. Either may still be null
    // here.
    DiskChainFreeSpaceUsedInfo(used);
    DiskChainFreeSpaceUsedInfo(digest);
    return error;
}

// Adds up what link 0 uses on all file systems. The handle is checked by DiskLib_DiskSpaceUsed,
// and *bytes is written only on success.
DiskLibError DiskLib_BottomLinkSpaceUsed(DiskLibHandle handle, bool excludeDigest,
                                         uint64_t* bytes) {
    if (bytes == nullptr) {
        return DISKLIB_INVAL;
    }
    DynArray* nodes = nullptr;
    const DiskLibError error = DiskLib_DiskSpaceUsed(handle, 0, 1, excludeDigest, &nodes);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logError, "LIB_SIZE   ", "Failed to get the space used: %s (%d).",
                    DiskLib_Err2String(error), error);
        return error;
    }
    *bytes = 0;
    for (uint32_t i = 0; i < DynArray_Count(nodes); i++) {
        *bytes += NodeAt(nodes, i)->bytes;
    }
    DiskLib_FreeSpaceUsedNodeArray(nodes);
    return DISKLIB_SUCCESS;
}
