// Which chunks of a link hold data.
#include <algorithm>
#include <cstdlib>

#include "base/bitVector.h"
#include "base/owned.h"
#include "disk/diskLinkInt.h"
#include "object/objLib.h"

namespace {

// Asks an extent for which chunks of a range hold data, in pieces of the asked size or, where the
// extent doesn't begin on a piece's edge, in smaller ones that do, so that no piece is missed.
DiskLibError AddExtentChunks(Extent* extent, Extent* parentExtent, bool parentFirst,
                             uint64_t chunkSize, uint64_t rangeStart, uint64_t start,
                             uint64_t count, uint32_t option, void* argument, BitVector* chunks) {
    const uint64_t lead = start - rangeStart;
    uint64_t piece = chunkSize;
    while (lead % piece != 0 || chunkSize % piece != 0) {
        piece = piece % 2 == 0 ? piece / 2 : 1;
    }
    const uint64_t bits = (count + piece - 1) / piece;
    BitVector* found = BitVector_SafeAlloc(bits);
    DiskLibAdjOvhdMem(static_cast<int64_t>(bits / 8));
    const uint64_t extentStart = start - extent->params.startSector;
    DiskLibError error = DISKLIB_NOTSUPPORTED;
    if (parentExtent != nullptr) {
        error = ExtentDiffAllocatedSectorChunks(parentFirst ? parentExtent : extent,
                                                parentFirst ? extent : parentExtent, piece,
                                                extentStart, count, found);
    }
    if (error == DISKLIB_NOTSUPPORTED) {
        error = ExtentGetAllocatedSectorChunks(extent, piece, extentStart, count, option, argument,
                                               found);
    }
    if (DiskLibOk(error)) {
        uint64_t first = 0;
        uint64_t length = 0;
        for (uint64_t next = 0; BitVector_NextExtent64(found, next, true, &first, &length);
             next = first + length) {
            const uint64_t firstChunk = (lead + first * piece) / chunkSize;
            const uint64_t lastChunk = (lead + (first + length) * piece - 1) / chunkSize;
            for (uint64_t i = firstChunk; i <= lastChunk && i < chunks->numBits; i++) {
                BitVector_SetBit(chunks, i, true);
            }
        }
    } else {
        Log("DISKLIB-LINK  : %s: Failed to get allocated sector chunks: %s\n",
            "DiskLinkGetAllocatedSectorChunks", DiskLib_Err2String(error));
    }
    DiskLibAdjOvhdMem(-static_cast<int64_t>(bits / 8));
    BitVector_Free(found);
    return error;
}

// The parent of a native child, whose objects can tell how the two differ.
DiskLibError OpenNativeParent(DiskLink* link, DiskLink** parent) {
    const Owned<char> hint = DiskLinkValue(link, "nativeParentHint");
    if (hint == nullptr || *hint == '\0') {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    DiskLibError error = DiskLib_GetParentFullPath(DiskLinkFileName(link), hint.get(), &text);
    const Owned<char> path(text);
    if (DiskLibOk(error)) {
        DiskLibOpenParam request = {};
        request.fileName = path.get();
        request.flags = OPEN_RDONLY | OPEN_LOCK;
        request.aioMgrName = "Simple";
        error = DiskLinkOpen(&request, nullptr, parent);
    }
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to open parent '%s': %s", hint.get(), DiskLib_Err2String(error));
    }
    return error;
}

Extent* ExtentAt(const DiskLink* link, uint64_t sector) {
    Extent* extent = link != nullptr ? link->extents : nullptr;
    while (extent != nullptr && extent->params.startSector != sector) {
        extent = extent->next;
    }
    return extent;
}

}  // namespace

DiskLibError DiskLinkGetAllocatedSectorChunks(DiskLink* link, uint64_t chunkSize, uint64_t start,
                                              uint64_t count, uint32_t option, uint32_t flags,
                                              void* argument, BitVector* chunks) {
    if (chunkSize == 0) {
        return DISKLIB_INVAL;
    }
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        LINK_LOG(logError, "Failed to get disk info: %s", DiskLib_Err2String(error));
        return error;
    }
    const bool isPersistentMemory =
        info->objParams != nullptr && info->objParams->objType == OBJ_TYPE_PMEM;
    DiskLinkFreeInfo(info);

    DiskLink* parent = nullptr;
    if ((flags & DISKLIB_CHUNKS_WITH_NATIVE_PARENT) == 0) {
        error = OpenNativeParent(link, &parent);
    }
    bool parentFirst = isPersistentMemory;
    if (parent != nullptr && !parentFirst) {
        parentFirst = DiskLinkValue(link, "isNativeLinkedClone") != nullptr;
    }
    const uint64_t end = count > UINT64_MAX - start ? UINT64_MAX : start + count;
    for (Extent* extent = link->extents; extent != nullptr && DiskLibOk(error);
         extent = extent->next) {
        const uint64_t extentStart = extent->params.startSector;
        const uint64_t from = std::max(start, extentStart);
        const uint64_t to = std::min(end, extentStart + extent->params.size);
        if (from < to) {
            error = AddExtentChunks(extent, ExtentAt(parent, extentStart), parentFirst, chunkSize,
                                    start, from, to - from, option, argument, chunks);
        }
    }
    if (parent != nullptr) {
        DiskLinkClose(parent);
    }
    return error;
}
