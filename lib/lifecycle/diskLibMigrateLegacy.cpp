// Bringing disks of old types to current ones.
#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNamesInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "lifecycle/diskLibLayoutInt.h"

namespace {

constexpr uint32_t ownIdentity = 0x2;  // for DiskLib_DBCopyIgnoreKey: the disk keeps its UUID
constexpr uint64_t defaultGrain = 128;

// Hands the same code back, so that a caller can log a failure and return it in one expression.
DiskLibError Failed(DiskLibError error, const char* path, const char* what) {
    Log("DISKLIB-MIGRATE   : \"%s\" : failed to migrate (%d) %s.\n", path, error, what);
    return error;
}

// The converter does all the work here: monolithic chooses between one sparse file and two-GB
// sparse pieces, and this is the only migration that gets the progress callback. The context is
// used only if the start succeeded, and the commit's result then is the result of the whole
// migration.
DiskLibError MigrateSparse(const char* path, bool monolithic, DiskLibProgressFunc progress,
                           void* progressData) {
    DiskLibCreateParam param = {};
    param.createType = monolithic ? DISKLIB_CREATE_MONOLITHIC_SPARSE : DISKLIB_CREATE_TWOGB_SPARSE;
    param.hintFile = path;
    param.grainSize = defaultGrain;
    DiskLibConvertContext* context = nullptr;
    const DiskLibError error =
        DiskLib_ConvertStart(path, nullptr, &param, progress, progressData, &context);
    return DiskLibOk(error) ? DiskLib_ConvertCommit(context) : error;
}

// What becomes of an old disk.
struct NewFormat {
    DiskLibCreateType oldType;
    DiskLibCreateType type;
    ExtentType extentType;
    DiskLibAllocateType allocateType;
};
// DiskLib_MigrateLegacy searches these rows by the old type and stops at the first match, so their
// order doesn't matter as long as no old type stands twice. A type whose case there dereferences
// the row that was found must have one here.
constexpr NewFormat newFormats[] = {
    {DISKLIB_CREATE_LEGACY_PLAIN, DISKLIB_CREATE_MONOLITHIC_FLAT, EXTENT_FLAT,
     DISKLIB_ALLOCATE_ON_DEMAND},
    {DISKLIB_CREATE_GARN_LEGACY, DISKLIB_CREATE_GARN, EXTENT_GARN, DISKLIB_ALLOCATE_SCRUBBED},
    {DISKLIB_CREATE_GARN_LEGACY_SPARSE, DISKLIB_CREATE_GARN_SPARSE, EXTENT_GARN_SPARSE,
     DISKLIB_ALLOCATE_SCRUBBED},
    {DISKLIB_CREATE_GARN_LEGACY_RDM, DISKLIB_CREATE_GARN_RDM, EXTENT_GARN_RDM,
     DISKLIB_ALLOCATE_SCRUBBED},
};

// A disk that kept its content ID keeps its parent and its children, too.
void KeepPlace(const DiskLinkInfo* link, DiskLibInfo* info) {
    // The record owns its hint, so the old string is freed and the new one is a copy: the string
    // in link belongs to the old disk's record. A disk without a hint gets none.
    free(info->parentFileNameHint);
    info->parentFileNameHint =
        link->parentFileNameHint != nullptr ? UtilSafeStrdup0(link->parentFileNameHint) : nullptr;
    info->parentCID = link->parentCID;
    info->CID = link->cid;
}

// A new descriptor over the data files that an old disk names, or over the one that was its only
// file and is called `dataFile` now.
DiskLibError DescribeFiles(DiskLibHandle old, const NewFormat& format, const char* path,
                           const char* name, const char* dataFile) {
    // There are two ways through. Without dataFile each extent keeps the file name that the old
    // disk has for it, and the new disk becomes a base with a fresh content ID. With dataFile the
    // extents all point to that file, and parent and content ID are carried over. The old disk
    // must stay open until the end, since its chain is read first and its database last.
    ChainInfo* record = nullptr;
    DiskLibError error = DiskChainGetInfo(old->chain, &record);
    const OwnedChainInfo info(record);
    ObjExtParams* objParams = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLib_CreateObjExtParams(path, format.type, 0, nullptr, nullptr, &objParams);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    std::vector<DiskLibExtentCreateParam> extents;
    // Only the first link is described. A parent appears in the new disk at most as the hint and
    // ID that KeepPlace carries over.
    for (const ExtentInfo* extent : info->links.front()->extents) {
        DiskLibExtentCreateParam one = {};
        // The name is borrowed from the caller or from info, so both must live until
        // DiskLibCreateCustom has returned.
        one.backingFile = dataFile != nullptr ? const_cast<char*>(dataFile) : extent->fileName;
        one.perm = extent->access;
        one.hintFile = path;
        one.length = extent->capacity;
        one.extentType = format.extentType;
        one.objParams = objParams;
        one.flat.allocateType = format.allocateType;
        extents.push_back(one);
        // One extent on a device is enough to refuse the disk: the loop runs on, but the error
        // stays set and nothing is created. With dataFile given the device fields aren't looked
        // at.
        if (dataFile == nullptr && (extent->deviceInfo != nullptr || extent->deviceID != nullptr)) {
            error = Failed(DISKLIB_INVAL, path, "Partition based extent migration not Implemented");
        }
    }
    DiskLibCreateParam param = {};
    param.createType = DISKLIB_CREATE_CUSTOM;
    // The number of extents decides what the descriptor calls itself. A plain disk with one extent
    // becomes monolithic flat as the table says, one with three becomes two-GB flat.
    param.descriptorCreateType = extents.size() == 1 ? format.type : DISKLIB_CREATE_TWOGB_FLAT;
    param.fileName = const_cast<char*>(name);
    param.hintFile = path;
    param.objParams = objParams;
    param.extents = extents.data();
    param.numExtents = static_cast<int32_t>(extents.size());
    if (DiskLibOk(error)) {
        error = DiskLibCreateCustom(&param, nullptr, nullptr);
    }
    // The extents and param only borrow objParams, so it can't be freed before the create call. It
    // must be freed after a failure, too, which is why the error is returned only further down.
    DiskLib_FreeObjExtParams(&objParams);
    DiskLibHandle disk = nullptr;
    DiskLibInfo* diskRecord = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLib_OpenWithInfo(name, OPEN_NOIO, nullptr, &disk, &diskRecord);
    }
    const OwnedDiskLibInfo diskInfo(diskRecord);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (dataFile != nullptr) {
        KeepPlace(info->links.front(), diskInfo.get());
    } else {
        diskInfo->parentCID = DISKLIB_NO_PARENT;
        diskInfo->CID = DiskLibGenerateContentID(diskInfo->CID, DISKLIB_NO_PARENT);
    }
    // Asked only now because both branches above set parentCID. The old disk's database is copied
    // to a base only, not to a child.
    const bool isBase = diskInfo->parentCID == DISKLIB_NO_PARENT;
    error = DiskLib_SetInfo(disk, diskInfo.get());
    if (DiskLibOk(error) && isBase) {
        error = DiskLib_DBCopy(old, disk, ownIdentity);
    }
    // The disk is closed whatever happened before, and an error from closing counts only if
    // nothing failed earlier.
    const DiskLibError closeError = DiskLib_Close(disk);
    return DiskLibOk(error) ? closeError : error;
}

// Puts a new descriptor in the place of the old one and leaves the data files alone. For a.vmdk it
// is built as a.vmdk-migratetmp, so the old descriptor stays as it is until the rename at the end,
// and after a failure only the temporary file has to go.
DiskLibError MigratePlain(const char* path, const NewFormat& format) {
    const std::string name = std::string(path) + "-migratetmp";
    DiskLibHandle old = nullptr;
    DiskLibError error = DiskLib_Open(path, OPEN_LOCK, nullptr, &old);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open file");
    }
    // Only the descriptor is new: the files that it names are the disk's own.
    File_UnlinkIfExists(name.c_str());
    error = DescribeFiles(old, format, path, name.c_str(), nullptr);
    // Closed before the rename, which replaces the file that this handle has locked. If closing
    // fails, the rename doesn't happen.
    const DiskLibError closeError = DiskLib_Close(old);
    error = DiskLibOk(error) ? closeError : error;
    if (DiskLibOk(error) && File_Rename(name.c_str(), path) != 0) {
        error = DiskLib_MakeErrorFromSystem(errno);
    }
    if (!DiskLibOk(error)) {
        File_UnlinkIfExists(name.c_str());
        return Failed(error, path, "Couldn't MigrateLegacyPlain");
    }
    return DISKLIB_SUCCESS;
}

// The only file of an old disk, on its way to become the data of a new one. It ends with a sector
// that makes it a disk, and loses that on the way.
class OldFile {
public:
    OldFile(const char* path, const std::string& place) : mPath(path), mPlace(place) {}

    // Remembers the last sector, then renames the file. Reading comes first, so that a file whose
    // tail couldn't be kept isn't moved. If a sector has 512 bytes and the file 1049088, the tail
    // is read from offset 1048576.
    DiskLibError MoveAway() {
        FileIODescriptor file;
        FileIOResult result =
            FileIO_Open(&file, mPath.c_str(), FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN);
        if (result == FILEIO_SUCCESS) {
            mSize = FileIO_GetSize(&file);
            result = FileIO_Pread(&file, mTail, sizeof mTail, mSize - sizeof mTail);
            FileIO_Close(&file);
        }
        if (result != FILEIO_SUCCESS) {
            return DiskLib_MakeErrorFromFileIO(result);
        }
        const int error = File_Rename(mPath.c_str(), mPlace.c_str());
        return error == 0 ? DISKLIB_SUCCESS : DiskLib_MakeErrorFromSystem(error);
    }

    // Undoes MoveAway and may be called only after that succeeded, because mSize and mTail are
    // filled there. Writing the tail at its old offset also gives a shortened file its old length
    // again. The name comes last, so the file is a whole disk when it is back at its path.
    void ComeBack() const {
        FileIODescriptor file;
        if (FileIO_Open(&file, mPlace.c_str(), FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                        FILEIO_OPEN) == FILEIO_SUCCESS) {
            FileIO_Pwrite(&file, mTail, sizeof mTail, mSize - sizeof mTail);
            FileIO_Close(&file);
        }
        File_Rename(mPlace.c_str(), mPath.c_str());
    }

private:
    const std::string mPath;
    const std::string mPlace;
    uint64_t mSize = 0;
    char mTail[DISKLIB_SECTOR_SIZE];
};

// The disk's only file becomes the extent of a new disk. It moves to one temporary name, a
// descriptor for it is written under another, and DiskLib_Rename then gives both their final
// names. The file has to leave path first, since DiskLib_Rename refuses a destination that exists.
DiskLibError MigrateGarn(const char* path, const NewFormat& format) {
    const std::string name = std::string(path) + "-migrateTmpDesc";
    const std::string dataFile = std::string(path) + "-migrateTmpExtent";
    const char* const names[] = {name.c_str(), dataFile.c_str()};
    // Both temporary names must be free. A file found under the second may be the only data of a
    // disk whose migration was interrupted, so it can't be deleted as MigratePlain does with its
    // leftover descriptor.
    DiskLibError error = DiskLibFilesExist(std::size(names), names);
    DiskLibHandle old = nullptr;
    if (DiskLibOk(error)) {
        error = DiskLib_Open(path, OPEN_LOCK | OPEN_RDONLY, nullptr, &old);
    }
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open file");
    }
    OldFile file(path, dataFile);
    error = file.MoveAway();
    // Tells a failed move from later failures: only a file that has moved may be brought back.
    const bool isMoved = DiskLibOk(error);
    if (isMoved) {
        error = DescribeFiles(old, format, path, name.c_str(), dataFile.c_str());
    }
    DiskLib_Close(old);
    if (DiskLibOk(error)) {
        error = DiskLib_Rename(name.c_str(), path, nullptr);
    }
    if (!DiskLibOk(error) && isMoved) {
        // A failed DiskLib_Rename takes back its own steps, so the descriptor is looked for under
        // its temporary name. It goes before the data file returns to path.
        File_UnlinkIfExists(name.c_str());
        file.ComeBack();
    }
    return DiskLibOk(error) ? error : Failed(error, path, "Couldn't MigrateLegacyGarn");
}

// The file that maps a device stays what it is until the upgrade of its volume is over. The new
// descriptor waits for that elsewhere.
DiskLibError MigrateMapping(const char* path, const NewFormat& format) {
    // The part of the full path after this prefix is used again below the folder for waiting
    // descriptors: /garn/volumes/v1/a.vmdk leads to /var/log/garnupgrade/v1/a.vmdk. A path that
    // can't be resolved or lies elsewhere ends with ENOENT.
    constexpr std::string_view volumes = "/garn/volumes/";
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr || !std::string_view(full.get()).starts_with(volumes)) {
        return DiskLib_MakeErrorFromSystem(ENOENT);
    }
    const std::string name = "/var/log/garnupgrade/" + std::string(full.get() + volumes.size());
    DiskLibHandle old = nullptr;
    DiskLibError error = DiskLib_Open(path, OPEN_LOCK | OPEN_RDONLY, nullptr, &old);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open file");
    }
    // The data file is given by its full path, because the descriptor lies in another folder, from
    // where a relative name wouldn't lead to it.
    error = DescribeFiles(old, format, path, name.c_str(), full.get());
    DiskLib_Close(old);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't MigrateLegacyGarn");
    }
    Log("DISKLIB-MIGRATE   : \"%s\" is an rdm.  Postponing final rename until after garn upgrade.  "
        "Temporary descriptor is \"%s\"\n",
        path, name.c_str());
    return DISKLIB_SUCCESS;
}

}  // namespace

// Opens the disk once to learn the type of its top link, then leaves the work to the function for
// that type. The key ring serves this first open only, and monolithic and the progress callback
// matter only for old sparse disks.
DiskLibError DiskLib_MigrateLegacy(const char* path, bool monolithic, KeySafeUserRing* ring,
                                   DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr) {
        return DISKLIB_INVAL;
    }
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    DiskLibError error =
        DiskLib_OpenWithInfo(path, OPEN_NOIO | OPEN_RDONLY, ring, &handle, &record);
    const OwnedDiskLibInfo info(record);
    if (!DiskLibOk(error)) {
        return Failed(error, path, "Couldn't open disk and get info");
    }
    // Closed before any migration starts, since MigratePlain, MigrateGarn and MigrateMapping open
    // the disk again with a lock.
    DiskLib_Close(handle);
    // For a type without a row this is the end of the table, so it may be dereferenced only in
    // cases whose types stand in newFormats.
    const auto* format = std::ranges::find(newFormats, info->topCreateType, &NewFormat::oldType);
    switch (info->topCreateType) {
        case DISKLIB_CREATE_LEGACY_SPARSE:
            error = MigrateSparse(path, monolithic, progress, progressData);
            break;
        case DISKLIB_CREATE_LEGACY_PLAIN:
            error = MigratePlain(path, *format);
            break;
        case DISKLIB_CREATE_LEGACY_SAFE_RAW:
            error = Failed(DISKLIB_INVAL, path, "Not Implemented yet...");
            break;
        case DISKLIB_CREATE_GARN_LEGACY:
        case DISKLIB_CREATE_GARN_LEGACY_SPARSE:
            error = MigrateGarn(path, *format);
            break;
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
            error = MigrateMapping(path, *format);
            break;
        case DISKLIB_CREATE_VPC_FLAT:
        case DISKLIB_CREATE_VPC_SPARSE:
        case DISKLIB_CREATE_PARALLELS:
        case DISKLIB_CREATE_PLUGIN:
        case DISKLIB_CREATE_VHDX:
            error = DISKLIB_NOTSUPPORTED;
            break;
        // The error still holds the success of the open, so a disk that needs no migration counts
        // as migrated.
        default:  // a current format
            break;
    }
    return error;
}
