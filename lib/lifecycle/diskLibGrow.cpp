// Growing disks.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/companionsInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibChildInt.h"
#include "lifecycle/diskLibCreateInt.h"
#include "lifecycle/diskLibRenameInt.h"
#include "object/objLib.h"
#include "partition/geometry.h"

namespace {

// One grow on its way through this file. The caller's values are set in Grow; info and chain are
// filled by DiskLibGrowInt and freed with the struct, so Link() must not be called before that.
// Capacity counts sectors and may be rounded up by SettleCapacity, so later steps have to read it
// from here and not from the caller's argument.
struct GrowRequest {
    DiskLibHandle handle;
    KeySafeUserRing* cryptoParams;
    uint64_t capacity;
    bool preGrow;
    DiskLibProgressFunc progress;
    void* progressData;
    OwnedDiskLibInfo info;
    OwnedChainInfo chain;

    const DiskLinkInfo* Link() const {
        return chain->links.front();
    }
};

// Lets a check log its reason and hand back its error in a single return statement.
template <typename... Arguments>
DiskLibError Refuse(DiskLibError error, const char* format, Arguments... arguments) {
    Log(format, arguments...);
    return error;
}

// --- Whether the disk can grow

DiskLibError CheckDisk(const GrowRequest& request) {
    // A link without object parameters counts as a plain file, so it passes the type check below.
    const DiskLinkInfo* link = request.Link();
    const ObjType objType =
        link->objParams != nullptr ? link->objParams->objType : ObjType{OBJ_TYPE_FILE};
    if ((request.handle->openFlags & (OPEN_NOIO | OPEN_RDONLY)) != 0) {
        return DISKLIB_RDONLY;
    }
    if (objType == OBJ_TYPE_NONE || objType == OBJ_TYPE_ENCFILE || objType > OBJ_TYPE_PMEM) {
        return Refuse(DISKLIB_NOTSUPPORTED,
                      "DISKLIB-LIB   : Grow operation not supported for disks backed with '%s' "
                      "type\n",
                      ObjLib_Type2Str(objType));
    }
    // From here on the one link that Link() gives is treated as the whole disk, which holds only
    // while it has no parent.
    if (link->parentCID != DISKLIB_NO_PARENT) {
        return Refuse(DISKLIB_PARTIALCHAIN, "DISKLIB-LIB   : Cannot grow child disk.\n");
    }
    const char* type = DiskLib_CreateTypeStr(link->createType);
    // Pre-growing asks for more than growing: the type must be growable and also be one of the
    // garn types. A growable type outside garn can therefore be grown but not pre-grown.
    if (!DiskLib_IsGrowable(link->createType) ||
        (request.preGrow && !DiskLib_IsGarn(link->createType))) {
        return Refuse(DISKLIB_INVAL,
                      "DISKLIB-LIB   : %s operation not implemented for createType = %s\n",
                      request.preGrow ? "Pre-grow" : "Grow", type);
    }
    Log("DISKLIB-LIB   : %s disk '%s': createType = %s, capacity = %lu sectors, new capacity = %lu "
        "sectors\n",
        request.preGrow ? "Pre-growing" : "Growing", link->fileName, type, link->capacity,
        request.capacity);
    return DISKLIB_SUCCESS;
}

// Settles the capacity that the disk gets.
DiskLibError SettleCapacity(GrowRequest* request) {
    const DiskLinkInfo* link = request->Link();
    // An equal capacity is let through. DiskLibGrowInt then ends with success before any file is
    // touched.
    if (request->capacity < link->capacity) {
        return Refuse(DISKLIB_INVAL, "DISKLIB-LIB   : Capacity cannot be smaller than %lu (%lu)\n",
                      link->capacity, request->capacity);
    }
    // Sparse disks are rounded up to whole grains: with a grain of 128, a request for 1000 leaves
    // 104 over, so 24 are added and the disk gets 1024. A request for the present capacity is
    // exempt, or a disk whose size is no multiple of the grain would grow when nothing was asked
    // of it.
    const uint64_t grain = link->extents.front()->grainSize;
    if (DiskLib_IsSparse(link->createType) && grain != 0 && request->capacity % grain != 0 &&
        request->capacity != link->capacity) {
        const uint64_t missing = grain - request->capacity % grain;
        // Tested before the addition, because the unsigned sum would wrap to a small capacity.
        if (missing > UINT64_MAX - request->capacity) {
            return DISKLIB_INVAL;
        }
        request->capacity += missing;
        Log_Level(logDetail, "DISKLIB-LIB   : Capacity rounded up to grain size: %lu.\n",
                  request->capacity);
    }
    // Works on the rounded capacity. With logical sectors of 4096 bytes the quotient is 8 and the
    // capacity must be a multiple of 8; with 512 it is 1 and there is nothing to check.
    const uint32_t sectorSize = request->info->logicalSectorSize / DISKLIB_SECTOR_SIZE;
    if (sectorSize > 1 && request->capacity % sectorSize != 0) {
        return Refuse(DISKLIB_INVAL,
                      "DISKLIB-LIB   : Capacity %lu is not a multiple of logicalSectorSize %u.\n",
                      request->capacity, request->info->logicalSectorSize);
    }
    // Keeps the size in bytes within a signed 64-bit number, so that later products with
    // DISKLIB_SECTOR_SIZE, as in GrowFiles, cannot overflow.
    if (request->capacity > INT64_MAX / DISKLIB_SECTOR_SIZE) {
        return DISKLIB_INVAL;
    }
    return DiskLibIsCapacitySupported(request->capacity, link->createType, false, link->fileName);
}

// --- Growing by more room in the disk's files, and by more files

// The new and changed extents of a disk, with what they point to.
class GrownExtents {
public:
    explicit GrownExtents(const DiskLinkInfo* info) : link(info) {}
    // Entries own their backingName and object parameters, which are freed here. The backingFile
    // pointers lead into the names member and must not be freed.
    ~GrownExtents() {
        for (DiskLibExtentCreateParam& extent : list) {
            free(extent.backingName);
            DiskLib_FreeObjExtParams(&extent.objParams);
        }
    }
    // A copy would free the same pointers a second time.
    GrownExtents(const GrownExtents&) = delete;
    GrownExtents& operator=(const GrownExtents&) = delete;

    // Appends one extent in the disk's own manner: grain size and compression come from its first
    // extent, the allocation from its last file. Length is the extent's whole length in sectors,
    // also for one that exists already and is only made longer (create is false then).
    DiskLibError Add(ExtentType type, const std::string& name, uint64_t length, bool create) {
        DiskLibExtentCreateParam extent = {};
        names.push_back(name);
        extent.backingFile = names.back().data();
        extent.perm = EXTENT_RW;
        extent.hintFile = link->fileName;
        extent.length = length;
        extent.create = create;
        extent.extentType = type;
        extent.sparse.sparseLegacyType = SPARSE_KIND_NEW;
        extent.sparse.grainSize = link->extents.front()->grainSize;
        extent.sparse.compressAlgorithm = link->extents.front()->compressAlgorithm;
        extent.flat.allocateType = AllocateType();
        const DiskLibError error = DiskLib_CopyObjExtParams(link->objParams, &extent.objParams);
        // The entry is stored even when copying the object parameters failed, so that the
        // destructor frees whatever the copy had made by then.
        list.push_back(extent);
        return error;
    }

    std::vector<DiskLibExtentCreateParam> list;

private:
    // As the disk's last file has it.
    DiskLibAllocateType AllocateType() const {
        // A file with at least as many bytes allocated as its size is taken as fully allocated,
        // and new room is then allocated and zeroed too. A file with holes, or one whose size
        // can't be read, leads to allocation on demand.
        uint64_t size = 0;
        uint64_t allocated = 0;
        const char* name = link->extents.back()->fileName;
        return FileIO_GetAllocSizeByPath(name, &size, &allocated) == FILEIO_SUCCESS &&
                       allocated >= size
                   ? DISKLIB_ALLOCATE_ZEROED
                   : DISKLIB_ALLOCATE_ON_DEMAND;
    }

    // Borrowed from the request's chain, which has to outlive this object.
    const DiskLinkInfo* link;
    // A deque, because the extents keep pointers into these strings: appending to a deque leaves
    // the earlier elements where they are, while a growing vector could move them.
    std::deque<std::string> names;
};

// Where the data of the disk's last extent begins in its file, in sectors.
uint64_t OffsetOfLast(const Descriptor* descriptor) {
    // The number is read behind the last quotation mark, so digits or spaces in the file name
    // can't be mistaken for it: a line ending in "name" 128 gives 128. If no number follows the
    // mark, strtoull yields 0. The descriptor must have at least one extent.
    const char* text = descriptor->extents[descriptor->numExtents - 1].text;
    const char* end = strrchr(text, '"');
    const char* offset = end != nullptr ? end + 1 : strchr(text, ' ');
    return offset != nullptr ? strtoull(offset, nullptr, 10) : 0;
}

// Adds files of at most the usual length. Names that are taken, as after a grow that was killed,
// are passed over.
DiskLibError AddFiles(const DiskLinkInfo* link, uint64_t sectors, uint64_t split,
                      GrownExtents* extents) {
    const bool sparse = link->createType == DISKLIB_CREATE_TWOGB_SPARSE;
    // Names are numbered from 0 when a split disk is laid out, so a disk of three extents has used
    // 0 to 2 and the search begins at 3.
    auto index = static_cast<uint32_t>(link->extents.size());
    DiskLibError error = DISKLIB_SUCCESS;
    while (sectors > 0 && DiskLibOk(error)) {
        const Owned<char> name(sparse ? DiskLibSplitSparseExtentName(link->fileName, index++)
                                      : DiskLibSplitFlatExtentName(link->fileName, index++));
        // A symbolic link is asked about separately, since the name is taken even if its target is
        // gone. The number of sectors left falls only when a name was free; otherwise the loop
        // just goes on to the next index. With 10,000,000 sectors and a split of 4,000,000 it adds
        // files of 4,000,000, 4,000,000 and 2,000,000.
        if (!File_Exists(name.get()) && !File_IsSymLink(name.get())) {
            const uint64_t length = std::min(sectors, split);
            error = extents->Add(sparse ? EXTENT_SPARSE : EXTENT_FLAT, name.get(), length, true);
            sectors -= length;
        }
    }
    return error;
}

// Divides the added sectors between the last extent and new files. Sparse disks get new files
// only. Take a flat disk split at 4,000,000 whose last extent has 3,000,000, growing by 2,500,000:
// the last extent is filled up with 1,000,000 and AddFiles places the other 1,500,000. A
// monolithic flat disk keeps the unlimited split, so its one file takes everything and AddFiles
// has nothing to do.
DiskLibError LayOut(const GrowRequest& request, GrownExtents* extents, bool* growLast) {
    const DiskLinkInfo* link = request.Link();
    // Can't wrap, because SettleCapacity has refused anything smaller than the present capacity.
    const uint64_t added = request.capacity - link->capacity;
    uint64_t split = UINT64_MAX;
    if (!DiskLib_IsMonolithic(link->createType)) {
        const DiskLibError error =
            DiskLib_SuggestSplitExtentSize(link->fileName, request.capacity, &split);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    const ExtentInfo* last = link->extents.back();
    uint64_t more = 0;  // for the last extent
    if (!DiskLib_IsSparse(link->createType)) {
        // The inner minimum covers a last extent that is already longer than the split suggested
        // now: the room is then 0 instead of a wrapped, huge number.
        more = std::min(added, split - std::min(split, last->capacity));
    }
    *growLast = more > 0;
    if (*growLast) {
        // Must be the first entry added: the offset below is written to the front of the list, and
        // growLast tells DiskLinkGrow that the list has a changed extent besides new ones.
        const DiskLibError error =
            extents->Add(last->type, last->fileName, last->capacity + more, false);
        if (!DiskLibOk(error)) {
            return error;
        }
        // The data has to go on beginning at the same place in its file, so the offset is taken
        // from the open disk's descriptor.
        extents->list.front().flat.backingFileOffset =
            OffsetOfLast(request.handle->chain->links->descriptor);
    }
    return AddFiles(link, added - more, split, extents);
}

// Presents the extents as a custom disk about to be created, so that the free space check for
// creation can be used. The parameters only borrow their pointers; nothing here is freed.
DiskLibError CheckSpace(const DiskLinkInfo* link, GrownExtents* extents) {
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_CUSTOM;
    param.fileName = link->fileName;
    param.objParams = link->objParams;
    param.extents = extents->list.data();
    param.numExtents = static_cast<int32_t>(extents->list.size());
    return DiskLibCheckFreeSpace(&param);
}

// Layout and space check come first, so a lack of room is reported before DiskLinkGrow is reached.
// The extents are planned from the request's info, but the link that is grown is the live one of
// the open handle.
DiskLibError GrowInPlace(const GrowRequest& request) {
    const DiskLinkInfo* link = request.Link();
    GrownExtents extents(link);
    bool growLast = false;
    DiskLibError error = LayOut(request, &extents, &growLast);
    if (DiskLibOk(error)) {
        error = CheckSpace(link, &extents);
    }
    if (DiskLibOk(error)) {
        error = DiskLinkGrow(request.handle->chain->links, extents.list.data(),
                             static_cast<int32_t>(extents.list.size()), growLast, !request.preGrow,
                             request.progress, request.progressData);
    }
    return error;
}

// --- Growing by a larger copy that takes the disk's place

DiskLibError CheckSpaceForCopy(const GrowRequest& request, const std::string& copy) {
    // UINT64_MAX is the answer for a failed query and would otherwise pass as endless room.
    const uint64_t free = File_GetFreeSpace(copy.c_str(), false);
    if (free == UINT64_MAX) {
        return Refuse(DISKLIB_INVAL, "DISKLIB-LIB   : free space check failed on %s.\n",
                      copy.c_str());
    }
    uint64_t used = 0;
    const DiskLibError error = DiskLib_BottomLinkSpaceUsed(request.handle, true, &used);
    if (!DiskLibOk(error)) {
        return error;
    }
    const uint64_t reserve = diskLibMiscOptions.spaceReserveSectors * DISKLIB_SECTOR_SIZE;
    // What the old disk uses now stands for the need of the copy, compared in bytes. The first
    // comparison protects the subtraction: with 1 GB free and a reserve of 2 GB the difference
    // would wrap and look like plenty.
    return free >= reserve && free - reserve >= used ? DISKLIB_SUCCESS : DISKLIB_NOSPACE;
}

// Opens the finished copy under its temporary name, with a lock, and renames its files to the
// disk's name. The old disk's handle must be closed by then, as GrowByCopy sees to.
DiskLibError Replace(const std::string& disk, const std::string& copy,
                     KeySafeUserRing* cryptoParams) {
    DiskLibHandle handle = nullptr;
    DiskLibError error = DiskLib_Open(copy.c_str(), OPEN_LOCK, cryptoParams, &handle);
    if (DiskLibOk(error)) {
        error = DiskLibRenameFiles(handle, disk.c_str(), true);
        DiskLib_Close(handle);
    }
    return DiskLibOk(error) ? error
                            : Refuse(error, "DISKLIB-LIB   : Failed to rename temporary disk: %s\n",
                                     DiskLib_Err2String(error));
}

// The old disk stands until the new one has its name. Its lock is held all the time.
DiskLibError GrowByCopy(const GrowRequest& request, DiskLibHandle* newHandle, bool* closed) {
    const std::string disk = request.Link()->fileName;
    const std::string copy = disk + diskLibMiscOptions.tmpSuffix;
    // The name that the copy's data file gets in the end. It has to be free, and is checked only
    // after the leftovers are removed, because a killed grow may be what occupies it.
    const Owned<char> data(DiskLibSplitSparseExtentName(disk.c_str(), 0));
    const char* newFile = data.get();
    DiskLibError error = DiskLibRemoveGrowLeftover(disk.c_str());
    if (DiskLibOk(error)) {
        error = DiskLibFilesExist(1, &newFile);
    }
    if (DiskLibOk(error)) {
        error = CheckSpaceForCopy(request, copy);
    }
    if (DiskLibOk(error)) {
        error =
            DiskLibMakeReplacement(request.handle, copy.c_str(), request.capacity,
                                   request.cryptoParams, request.progress, request.progressData);
    }
    // Up to here the caller's handle is untouched and closed is still false, so the caller simply
    // goes on using it.
    if (!DiskLibOk(error)) {
        return error;
    }
    std::vector<std::string> sidecars;  // the copy has its own
    // Side files and open flags can be had only from the open handle, so both are collected before
    // it is closed.
    DiskLibSidecarFiles(request.handle, &sidecars);
    const DiskLibOpenFlags flags = request.handle->openFlags;
    Descriptor* descriptor = request.handle->chain->links->descriptor;
    // The lock is moved out of the descriptor, and the original is invalidated so that
    // DiskLib_Close doesn't release it. Without this, somebody else could open the disk between
    // the close and the rename.
    FileIODescriptor lock = descriptor->lockFile;
    FileIO_Invalidate(&descriptor->lockFile);
    // The handle counts as gone whatever this returns, hence closed is set before the error is
    // looked at. After a failed close the old disk is not replaced.
    error = DiskLib_Close(request.handle);
    *closed = true;
    if (DiskLibOk(error)) {
        error = Replace(disk, copy, request.cryptoParams);
    }
    // Only when the new disk is in place are the old side files superfluous; after a failure the
    // old disk still needs them.
    for (const std::string& sidecar : DiskLibOk(error) ? sidecars : std::vector<std::string>()) {
        File_UnlinkIfExists(sidecar.c_str());
    }
    if (!DiskLibOk(error)) {
        DiskLib_Unlink(copy.c_str(), request.cryptoParams);
    }
    // Given up before the disk is opened again, since the same open flags may ask for that very
    // lock. A null path means that the old handle held none.
    if (lock.path != nullptr) {
        FileIO_Unlock(&lock);
        FileIO_Cleanup(&lock);
    }
    // Opens whichever disk has the name now, the larger one or, after a failure, the old one. So
    // the caller can get a usable handle along with an error; the error of the grow itself takes
    // precedence over that of the opening.
    const DiskLibError openError =
        DiskLib_Open(disk.c_str(), flags, request.cryptoParams, newHandle);
    if (!DiskLibOk(openError)) {
        Log("DISKLIB-LIB   : Unable to open disk '%s' : %s\n", disk.c_str(),
            DiskLib_Err2String(openError));
    }
    return DiskLibOk(error) ? openError : error;
}

// --- After it

// Keeps heads and sectors, by which partitions may have been laid out.
DiskLibError UpdateGeometry(DiskLibHandle handle, uint64_t capacity) {
    constexpr uint64_t mostCylinders = INT32_MAX;
    DiskLibGeometry geometry = {};
    DiskLib_GetGeometry(handle, &geometry, false);
    // Only the cylinders are computed anew, rounded down: 16,777,216 sectors with 255 heads and 63
    // sectors give 1044. The test for zero also protects the divisions. Without a usable geometry,
    // one is computed from the adapter type and the capacity.
    if (geometry.heads != 0 && geometry.sectors != 0) {
        geometry.cylinders = static_cast<uint32_t>(
            std::min(capacity / geometry.heads / geometry.sectors, mostCylinders));
    } else {
        DiskLibAdapterType adapter = DISKLIB_ADAPTER_NONE;
        DiskLib_GetAdapterType(handle, &adapter);
        Geometry computed = {};
        if (!Geometry_Capacity2CHS(adapter, capacity, false, &computed)) {
            return Refuse(DISKLIB_INVAL,
                          "DISKLIB-LIB   : Invalid disk size of %lu sectors specified\n", capacity);
        }
        geometry = {computed.cylinders, computed.heads, computed.sectors};
    }
    const DiskLibError error = DiskLibSetGeometry(handle, &geometry, false, true, false);
    return DiskLibOk(error) ? error
                            : Refuse(error, "DISKLIB-LIB   : Unable to set geometry: %s\n",
                                     DiskLib_Err2String(error));
}

// The filters of the hypervisor's kernel let go of the file meanwhile.
DiskLibError GrowFiles(const GrowRequest& request, DiskLibHandle* newHandle, bool* closed) {
    bool detached = false;
    DiskLibError error = DiskLibVDFMDetachFilters(request.handle, &detached);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A monolithic sparse disk is grown by a copy; all others, and each pre-grow, grow in their
    // own files.
    const bool byCopy =
        !request.preGrow && request.Link()->createType == DISKLIB_CREATE_MONOLITHIC_SPARSE;
    error = byCopy ? GrowByCopy(request, newHandle, closed) : GrowInPlace(request);
    // Once the old handle is closed, nothing can be attached through it. Otherwise the filters
    // come back after a failure too, but hear of the new size only after a success, and before
    // they are attached.
    if (detached && !*closed) {
        if (DiskLibOk(error)) {
            DiskLibVDFMUpdateFileSize(request.handle, request.capacity * DISKLIB_SECTOR_SIZE);
        }
        DiskLibVDFMAttachFilters(request.handle);
    }
    return error;
}

// Runs the whole grow: gather info, check, settle the capacity, prepare, change the files, set the
// geometry, finish. The order matters, because the checks read the info and everything later
// relies on the settled capacity.
DiskLibError DiskLibGrowInt(GrowRequest* request, DiskLibHandle* newHandle, bool* closed) {
    DiskLibInfo* info = nullptr;
    ChainInfo* chain = nullptr;
    DiskLibError error = DiskLibGetInfo(request->handle, &info, false, false, &chain);
    // Both results are taken over before the error is looked at, so whatever was returned is freed
    // on each path.
    request->info.reset(info);
    request->chain.reset(chain);
    if (DiskLibOk(error)) {
        error = CheckDisk(*request);
    }
    if (DiskLibOk(error)) {
        error = SettleCapacity(request);
    }
    if (!DiskLibOk(error) || request->capacity == request->Link()->capacity) {
        return error;
    }
    // A pre-grow only enlarges the files: it skips preparing, geometry and finishing.
    if (request->preGrow) {
        return GrowFiles(*request, newHandle, closed);
    }
    error = DiskLibPrepareGrow(request->handle, request->capacity, request->progress,
                               request->progressData);
    if (!DiskLibOk(error)) {
        return error;
    }
    error = GrowFiles(*request, newHandle, closed);
    // After a grow by copy the old handle is dead and the work goes on with the new one. That is
    // null if the disk couldn't be opened again, and then there is nothing left to finish.
    DiskLibHandle handle = *closed ? *newHandle : request->handle;
    if (handle == nullptr) {
        return error;
    }
    if (DiskLibOk(error)) {
        error = UpdateGeometry(handle, request->capacity);
    }
    // Closes what DiskLibPrepareGrow began, after a failure as well, and is then given the old
    // capacity. That is still readable when the handle is closed, because the request has its own
    // chain info.
    const DiskLibError finishError =
        DiskLibFinishGrow(handle, DiskLibOk(error) ? request->capacity : request->Link()->capacity);
    return DiskLibOk(error) ? finishError : error;
}

// Common entry of the public functions. When closed comes back true, the handle passed in must not
// be used any more and newHandle takes its place, or is null if the disk could not be opened
// again. When it is false, the old handle stays with the caller.
DiskLibError Grow(DiskLibHandle handle, KeySafeUserRing* cryptoParams, uint64_t capacity,
                  bool preGrow, DiskLibProgressFunc progress, void* progressData,
                  DiskLibHandle* newHandle, bool* closed) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle) || newHandle == nullptr || closed == nullptr) {
        return DISKLIB_INVAL;
    }
    *newHandle = nullptr;
    *closed = false;
    GrowRequest request = {};
    request.handle = handle;
    request.cryptoParams = cryptoParams;
    request.capacity = capacity;
    request.preGrow = preGrow;
    request.progress = progress;
    request.progressData = progressData;
    const DiskLibError error = DiskLibGrowInt(&request, newHandle, closed);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to grow disk: %s (%d).\n", DiskLib_Err2String(error), error);
    }
    return error;
}

}  // namespace

DiskLibError DiskLibRemoveGrowLeftover(const char* disk) {
    const std::string copy = std::string(disk) + diskLibMiscOptions.tmpSuffix;
    const Owned<char> data(DiskLibSplitSparseExtentName(copy.c_str(), 0));
    const Owned<char> moved(DiskLibSplitSparseExtentName(disk, 0));
    const Owned<char> half(FileIO_AtomicTempPath(copy.c_str()));
    // The first data file of the copy and the half-written descriptor bear the temporary name, so
    // they can go in any case.
    std::vector<const char*> names = {data.get(), half.get()};
    if (File_Exists(copy.c_str())) {
        // The copy's descriptor is the evidence that a data file under the final name came from a
        // killed grow. It is deleted last: if this is interrupted as well, the next run still
        // finds the evidence and deletes the rest.
        names.insert(names.end(), {moved.get(), copy.c_str()});
    }
    for (const char* name : names) {
        const DiskLibError error = DiskLibUnlinkDescriptor(name);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// The unnamed flag has no effect.
DiskLibError DiskLib_GrowWithHandle(DiskLibHandle handle, KeySafeUserRing* cryptoParams,
                                    uint64_t newCapacity, bool, DiskLibProgressFunc progress,
                                    void* progressData, DiskLibHandle* newHandle, bool* closed) {
    return Grow(handle, cryptoParams, newCapacity, false, progress, progressData, newHandle,
                closed);
}

// Needs neither the new handle nor the closed flag, because a pre-grow is never done by copy: the
// caller's handle stays open and valid.
DiskLibError DiskLib_PreGrowExtent(DiskLibHandle handle, uint64_t newCapacity,
                                   DiskLibProgressFunc progress, void* progressData) {
    DiskLibHandle newHandle = nullptr;
    bool closed = false;
    return Grow(handle, nullptr, newCapacity, true, progress, progressData, &newHandle, &closed);
}

// Opens the disk by name with a lock, grows it and closes it again. An error of the close is
// reported only if the grow itself succeeded.
DiskLibError DiskLib_Grow(const char* fileName, KeySafeUserRing* cryptoParams, uint64_t newCapacity,
                          bool flag, DiskLibProgressFunc progress, void* progressData) {
    DiskLibHandle handle = nullptr;
    DiskLibError error = DiskLib_Open(fileName, OPEN_LOCK, cryptoParams, &handle);
    if (!DiskLibOk(error)) {
        return Refuse(error, "DISKLIB-LIB   : Failed to open disk '%s': %s\n",
                      fileName != nullptr ? fileName : "(null)", DiskLib_Err2String(error));
    }
    DiskLibHandle newHandle = nullptr;
    bool closed = false;
    error = DiskLib_GrowWithHandle(handle, cryptoParams, newCapacity, flag, progress, progressData,
                                   &newHandle, &closed);
    // Either the old handle or its replacement is open, never both; it is null if the disk was
    // replaced and could not be opened again.
    DiskLibHandle open = closed ? newHandle : handle;
    const DiskLibError closeError = open != nullptr ? DiskLib_Close(open) : DISKLIB_SUCCESS;
    return DiskLibOk(error) ? closeError : error;
}
