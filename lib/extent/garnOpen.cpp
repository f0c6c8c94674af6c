// Opening extents on the hypervisor's volumes.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/hostType.h"
#include "base/owned.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibObjectsInt.h"
#include "extent/garnInt.h"
#include "extent/nasPluginInt.h"
#include "extent/seSparseInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileVolume.h"
#include "system/err.h"
#include "system/posix.h"

namespace {

bool IsSparse(ExtentType type) {
    return type == EXTENT_GARN_SPARSE || type == EXTENT_GARN_LEGACY_SPARSE ||
           type == EXTENT_SE_SPARSE || type == EXTENT_BREL_SPARSE;
}

// One extent on its way. A function that fails leaves the reason.
class Opening {
public:
    explicit Opening(GarnExtent* extent) : mExtent(extent) {}

    DiskLibError Run(const char* text) {
        DiskLibError error = Parse(text);
        const bool isParsed = DiskLibOk(error);
        if (isParsed) {
            error = (mExtent->params.openFlags & OPEN_NOIO) != 0 ? OpenWithoutIO() : OpenWithIO();
        }
        if (DiskLibOk(error)) {
            GARN_LOG("\"%s\" : open successful (%d) size = %ld, hd = %u. Type %u",
                     mExtent->fileName.c_str(), mExtent->params.openFlags, mExtent->fileSize,
                     mExtent->objHandle, mExtent->type);
            return error;
        }
        GARN_LOG("\"%s\" : failed to %s (%s): %s. Type %u",
                 isParsed ? mExtent->fileName.c_str() : text, isParsed ? "open" : "parse",
                 DiskLib_Err2String(error), mReason, mExtent->type);
        if (error == DISKLIB_LOCKED) {
            DiskLibGatherFileLockInfo(mExtent->fileName.c_str(), mExtent->params.messages);
        }
        CloseObject();
        return error;
    }

private:
    DiskLibError Fail(DiskLibError error, const char* reason) {
        mReason = reason;
        return error;
    }
    DiskLibError Fail(ObjLibError error, const char* reason) {
        return Fail(DiskLib_MakeErrorFromObj(error), reason);
    }

    bool IsInfoOnly() const {
        return (mExtent->params.openFlags & OPEN_INFO_ONLY) == OPEN_INFO_ONLY;
    }
    const char* Name() const {
        return mExtent->fileName.c_str();
    }

    DiskLibError Parse(const char* text) {
        const char* first = strchr(text, '"');
        const char* last = strrchr(text, '"');
        if (first == nullptr || first == last) {
            return Fail(DISKLIB_INVALIDDISK, first == nullptr
                                                 ? "Failed to parse first quote in extent line."
                                                 : "Failed to parse last quote in extent line.");
        }
        std::string name(first + 1, last);
        const std::string& directory = mExtent->directory;
        bool isLegacy = false;
        if (!ObjLib_IsFile(name.c_str())) {
            if (ObjLib_IsLegacyUri(name.c_str(), &isLegacy) == OBJLIB_SUCCESS && isLegacy) {
                char* converted = nullptr;
                const ObjLibError error =
                    ObjLib_LegacyUri2New(directory.c_str(), name.c_str(), &converted);
                const Owned<char> id(converted);
                if (error != OBJLIB_SUCCESS) {
                    return Fail(error, "ObjLib_LegacyUri2New failed");
                }
                name = id.get();
            }
        } else if (File_IsFullPath(name.c_str()) ? !IsInfoOnly()
                                                 : name.find('/') != std::string::npos) {
            const std::string joined =
                File_IsFullPath(name.c_str()) || directory.empty() ? name : directory + '/' + name;
            const Owned<char> full(File_FullPath(joined.c_str()));
            if (full == nullptr) {
                return Fail(DISKLIB_INVAL, "cannot get full path");
            }
            name = full.get();
        } else if (!File_IsFullPath(name.c_str()) && !directory.empty()) {
            name = directory + '/' + name;
        }
        mExtent->fileName = name;
        return DISKLIB_SUCCESS;
    }

    void CloseObject() {
        if (mExtent->objHandle != 0) {
            ObjLib_Close(&mExtent->objHandle);
            mExtent->objHandle = 0;
        }
    }

    // --- The object

    DiskLibError OpenObject(uint32_t flags, bool withIO) {
        const ExtentOpenParams& params = mExtent->params;
        const char* manager = params.ioMgrName;
        if (manager == nullptr && (params.openFlags & OPEN_DIRECT) != 0) {
            manager = diskLibMiscOptions.aioMgrDirectName;
        }
        ObjOpenParams open = {};
        open.objectID = Name();
        open.openFlags = flags;
        open.basePath = mExtent->directory.c_str();
        open.objClass = OBJ_CLASS_VDISK;
        if (withIO) {
            open.ioManager = manager != nullptr ? manager : diskLibMiscOptions.aioMgrName;
            open.lockRetries =
                (params.openFlags & OPEN_NO_LOCK_RETRY) != 0 ? 0 : diskLibMiscOptions.lockRetries;
        }
        const ObjLibError error = ObjLib_Open(&open, &mExtent->objHandle);
        if (error == ObjLib_MakeError(OBJLIB_ERRNO, EDEADLK)) {
            return Fail(DISKLIB_INVALIDMULTIWRITER, "ObjLib_Open failed");
        }
        return Fail(error, "ObjLib_Open failed");
    }

    // What the kernel leaves to the library when it finds a file of a sparse type.
    DiskLibError CheckHeader(bool readOnly, uint32_t objFlags) {
        if (!HostType_OSIsMlb()) {
            return DISKLIB_SUCCESS;
        }
        DiskLibError error = DISKLIB_SUCCESS;
        if (mExtent->type == EXTENT_GARN_SPARSE) {
            bool isUnclean = false;
            error = GarnSparseCheckHeader(mExtent, &isUnclean);
            if (DiskLibOk(error) && isUnclean) {
                CloseObject();
                error = GarnExtentCheckHostedSparse(mExtent);
                return DiskLibOk(error) ? OpenObject(objFlags, true)
                                        : Fail(error, "Error checking sparse file header");
            }
        } else if (mExtent->type == EXTENT_SE_SPARSE) {
            error = GarnExtentCheckSparseHeader(mExtent->objHandle, Name(), readOnly,
                                                &mExtent->grainSize);
        }
        return Fail(error, "Error checking sparse file header");
    }

    DiskLibError OpenAndCheck(DiskLibOpenFlags flags) {
        uint32_t objFlags = GarnFlatGetObjOpenFlags(flags);
        if (ObjLib_IsFile(Name())) {
            objFlags |= FILEIO_OPEN_ACCESS_NOFOLLOW;
        }
        if (IsSparse(mExtent->type) && (objFlags & FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK) != 0) {
            return Fail(DISKLIB_INVALIDMULTIWRITER,
                        "ObjLib_Open failed to open sparse extents in multiwriter lock mode");
        }
        const DiskLibError error = OpenObject(objFlags, true);
        return DiskLibOk(error) ? CheckHeader((flags & OPEN_RDONLY) != 0, objFlags) : error;
    }

    // A journal that a crash left needs a handle that writes, whatever the disk is opened for.
    DiskLibError OpenAndReplay() {
        const DiskLibOpenFlags flags = mExtent->params.openFlags;
        DiskLibError error = OpenAndCheck(flags);
        if (error != DISKLIB_RDONLY || mExtent->type != EXTENT_SE_SPARSE) {
            return error;
        }
        const DiskLibOpenFlags writing = OPEN_LOCK;
        GARN_LOG("Reopening extent (flags 0x%x) to replay journal", writing);
        CloseObject();
        error = OpenAndCheck(writing);
        if (!DiskLibOk(error)) {
            return error;
        }
        GARN_LOG("Reopening extent (flags 0x%x) after journal replay", flags);
        CloseObject();
        return OpenAndCheck(flags);
    }

    DiskLibError OpenWithIO() {
        // First: nothing of a file that the descriptor mustn't name is touched.
        if (!DiskLibIsExtentPathSecure(mExtent->directory.c_str(), Name(), mExtent->type)) {
            return Fail(DISKLIB_INVALIDDEVICE,
                        "DiskLibIsExtentPathSecure claims extent path is "
                        "insecure, failing disk open.");
        }
        DiskLibError error = OpenAndReplay();
        if (!DiskLibOk(error)) {
            return error;
        }
        const ObjLibError sizeError = ObjLib_GetSize(mExtent->objHandle, &mExtent->fileSize);
        if (sizeError != OBJLIB_SUCCESS) {
            return Fail(sizeError, "ObjLib_GetSize failed");
        }
        const uint64_t sectors = mExtent->fileSize / DISKLIB_SECTOR_SIZE;
        if (HostType_OSIsMlb()) {
            error = GarnFlatGetFileHandle(mExtent->objHandle, &mExtent->volume.handleID);
            if (!DiskLibOk(error)) {
                return Fail(error, "Failed to get GARN fileHandleID");
            }
            mExtent->volume.descriptor =
                static_cast<uint32_t>(ObjLib_GetPosixFD(mExtent->objHandle));
            if (mExtent->type == EXTENT_GARN && mExtent->params.size > sectors) {
                GARN_LOG("possible extent truncation (?) realSize is %lu, size in descriptor %lu.",
                         sectors, mExtent->params.size);
                return Fail(DISKLIB_INVALIDDISK,
                            "Size of extent in descriptor file larger than real size");
            }
        }
        const uint64_t capacity = mExtent->params.size != 0
                                      ? mExtent->params.size
                                      : sectors + (mExtent->fileSize % DISKLIB_SECTOR_SIZE != 0);
        error = FindAllocation(capacity);
        return DiskLibOk(error) ? Settle() : error;
    }

    DiskLibError OpenWithoutIO() {
        GARN_LOG("Open: OPEN_NOIO specified. Not opening extent file.");
        if (IsInfoOnly()) {
            return TakeType();
        }
        const DiskLibError error = FindAllocation(mExtent->params.size);
        if (!DiskLibOk(error)) {
            return error;
        }
        ObjType type = OBJ_TYPE_FILE;
        ObjLib_GetObjType(Name(), &type);
        ObjAllocSizeInfo size = {};
        if (type != OBJ_TYPE_PLOX) {
            if (ObjLib_GetAllocSizeByPath(Name(), 0, &size) != OBJLIB_SUCCESS) {
                GARN_LOG("'%s': could not get size.", Name());
                size.logicalSize = mExtent->params.size * DISKLIB_SECTOR_SIZE;
            }
            mExtent->fileSize = size.logicalSize;
        }
        if (DiskLibOk(OpenObject(OBJ_OPEN_NO_IO, false)) && type == OBJ_TYPE_PLOX) {
            ObjLib_GetSize(mExtent->objHandle, &mExtent->fileSize);
        }
        return Settle();
    }

    // --- What is known of it

    DiskLibError TakeType() {
        ObjExtParams* params = nullptr;
        ObjType type = OBJ_TYPE_FILE;
        ObjLib_GetObjType(Name(), &type);
        const ObjLibError error = ObjLib_CreateExtParams(nullptr, type, OBJ_CLASS_VDISK,
                                                         OBJ_ALLOC_NONE, nullptr, nullptr, &params);
        mExtent->objParams.reset(params);
        return Fail(error, "ObjLib_CreateExtParams failed");
    }

    // Some storage keeps what it knows of an object beside the descriptor.
    ObjLibError ReadParams() {
        const std::string& directory = mExtent->directory;
        ObjExtParams* params = nullptr;
        const ObjLibError error = ObjLib_GetExtParams(
            Name(), directory.empty() ? 0 : reinterpret_cast<uint64_t>(directory.c_str()), &params);
        mExtent->objParams.reset(params);
        return error;
    }

    DiskLibError Settle() {
        if (mExtent->objParams == nullptr) {
            const ObjLibError error = ReadParams();
            if (error != OBJLIB_SUCCESS) {
                return Fail(error, "ObjLib_GetExtParams failed");
            }
        }
        const ExtentType type = mExtent->type;
        if (mExtent->params.size == 0 && type != EXTENT_GARN_LEGACY && type != EXTENT_GARN_RDM &&
            type != EXTENT_GARN_LEGACY_SPARSE && type != EXTENT_GARN_LEGACY_RDM) {
            mExtent->params.size = mExtent->fileSize / DISKLIB_SECTOR_SIZE;
        }
        mExtent->handle = mExtent->objHandle;
        mExtent->ioFileID = mExtent->volume.handleID;
        if (mExtent->HasIO()) {
            mExtent->Opened();
        }
        return DISKLIB_SUCCESS;
    }

    DiskLibError FindAllocation(uint64_t capacity) {
        if (ObjLib_IsFile(Name())) {
            return FindFileAllocation(capacity);
        }
        const ObjLibError error = ReadParams();
        if (error != OBJLIB_SUCCESS) {
            return Fail(error, "Could not get objExtent params");
        }
        mExtent->allocType = DiskLib_ObjToFileAllocType(mExtent->objParams->allocType);
        return mExtent->allocType != DISKLIB_FILE_ALLOCATION_UNKNOWN
                   ? DISKLIB_SUCCESS
                   : Fail(DISKLIB_INVAL, "Invalid allocation type for object");
    }

    DiskLibError FindFileAllocation(uint64_t capacity) {
        char* folderText = nullptr;
        char* baseText = nullptr;
        File_GetPathName(Name(), &folderText, &baseText);
        const Owned<char> folder(folderText);
        const Owned<char> base(baseText);
        KernelVirtualDiskQuery query = {};
        if (strlen(base.get()) >= sizeof query.name) {
            return Fail(DISKLIB_NAMETOOLONG, "Filename is too long");
        }
        strcpy(query.name, base.get());
        const int descriptor =
            Posix_Open(*folder != '\0' ? folder.get() : "/", O_RDONLY | O_CLOEXEC);
        if (descriptor < 0) {
            return Fail(DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(errno)),
                        "Directory open failed");
        }
        const int error =
            Kernel_Ioctl(descriptor, IOCTLCMD_GARN_QUERY_VIRTUALDISK, &query) == 0 ? 0 : errno;
        close(descriptor);
        if (error == 0) {
            mExtent->allocType = static_cast<DiskLibFileAllocationType>(query.allocType);
            return DISKLIB_SUCCESS;
        }
        if (error == ENOENT) {
            return Fail(DISKLIB_FILENOTFOUND, Err_Errno2String(error));
        }
        mExtent->allocType = GarnRDMIsLegacyMapping(Name()) ? DISKLIB_FILE_ALLOCATION_ZEROED
                                                            : GuessAllocation(capacity);
        return DISKLIB_SUCCESS;
    }

    // On volumes of others, mostly network ones.
    DiskLibFileAllocationType GuessAllocation(uint64_t capacity) const {
        if (mExtent->type == EXTENT_SE_SPARSE) {
            return DISKLIB_FILE_ALLOCATION_THIN;
        }
        NasExtStats stats = {.allocationType = UINT64_MAX};
        ObjAllocSizeInfo size = {};
        ObjLibError error = OBJLIB_SUCCESS;
        if (!DiskLibOk(DiskLibNasPluginGetExtStats(Name(), &stats))) {
            error = ObjLib_GetAllocSizeByPath(Name(), 0, &size);
        } else if (stats.allocationType <= uint64_t{DISKLIB_FILE_ALLOCATION_NFS_THIN}) {
            return static_cast<DiskLibFileAllocationType>(stats.allocationType);
        } else {
            size.allocatedSize = stats.allocatedBytes;
        }
        if (error != OBJLIB_SUCCESS || size.allocatedSize / DISKLIB_SECTOR_SIZE >= capacity) {
            return DISKLIB_FILE_ALLOCATION_ZEROED;
        }
        return File_SupportsMultiWriter(Name()) ? DISKLIB_FILE_ALLOCATION_THIN
                                                : DISKLIB_FILE_ALLOCATION_NFS_THIN;
    }

    GarnExtent* mExtent;
    const char* mReason = "";
};

}  // namespace

DiskLibError GarnExtentCommonOpen(const ExtentInterface* interface, ExtentType type,
                                  const ExtentOpenParams* params, const char* text,
                                  const char* directory, Extent** result) {
    auto extent = std::make_unique<GarnExtent>();
    extent->interface = interface;
    extent->type = type;
    extent->params = *params;
    extent->directory = directory;
    const DiskLibError error = Opening(extent.get()).Run(text);
    if (DiskLibOk(error)) {
        *result = extent.release();
    }
    return error;
}
