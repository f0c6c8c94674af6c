// Disks whose object is an archive over the object that they had before.
//
// An ordinary disk comes back in steps, and its database says how far it is: the archive is
// committed into a new object ("Rero_Basedisk"), the disk names that one, the archive
// ("Rero_Archive") is deleted, and the keys go.
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "companion/diskLibBlockTrack.h"
#include "disk/digestsInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibNative.h"
#include "extent/garnInt.h"
#include "io/file.h"
#include "io/fileIO.h"

namespace {

constexpr char baseKey[] = "Rero_Basedisk";
constexpr char baseCIDKey[] = "Rero_BasediskCID";  // what the disk held when it was committed
constexpr char archiveKey[] = "Rero_Archive";

constexpr uint32_t commitCommand = 3087;
constexpr uint32_t commitRequest = 27;

struct __attribute__((packed)) CommitPayload {
    char snapshot[4096];  // empty: the archive as it is
    uint8_t flag;
    ObjProgress* progress;
    char base[2048];  // the answer
};
static_assert(sizeof(CommitPayload) == 6153);

struct __attribute__((packed)) CommitRequest {
    uint32_t request;
    uint32_t size;
    uint32_t zero1;
    CommitPayload* payload;
    uint32_t zero2;
};
static_assert(sizeof(CommitRequest) == 24);

DiskLibError Failed(const char* what, const std::string& path, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : RERO: Failed to %s '%s': %s\n", what, path.c_str(),
            DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError ReroError(uint64_t code) {
    return DiskLib_MakeErrorFromObj(ObjLib_MakeError(OBJLIB_RERO, code));
}

DiskLibError GetFullPath(const char* path, std::string* full) {
    const Owned<char> text(path != nullptr ? File_FullPath(path) : nullptr);
    if (text == nullptr) {
        MISC_LOG(logError, "Failed to get full path for '%s'.", path != nullptr ? path : "");
        return DISKLIB_INVAL;
    }
    *full = text.get();
    return DISKLIB_SUCCESS;
}

struct DiskCloser {
    void operator()(DiskLibHandleInt* handle) const {
        DiskLib_Close(handle);
    }
};
using OpenDisk = std::unique_ptr<DiskLibHandleInt, DiskCloser>;

DiskLibError Open(const std::string& path, DiskLibOpenFlags flags, OpenDisk* disk,
                  OwnedDiskLibInfo* info) {
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLib_OpenWithInfo(path.c_str(), flags, nullptr, &handle, &record);
    disk->reset(DiskLibOk(error) ? handle : nullptr);
    info->reset(record);
    return error;
}

DiskLibError GetObjectID(const OpenDisk& disk, std::string* objectID) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_GetObjectId(disk.get(), &text);
    const Owned<char> owned(text);
    *objectID = owned != nullptr ? owned.get() : "";
    return error;
}

void Answer(char** result, const std::string& objectID) {
    if (result != nullptr) {
        *result = UtilSafeStrdup0(objectID.c_str());
    }
}

// --- Enabling

DiskLibError CheckDisk(const OpenDisk& disk, const DiskLibInfo* info, const std::string& path) {
    if (info->createType != DISKLIB_CREATE_GARN || info->nativeParentHint != nullptr) {
        MISC_LOG(logError, "Cannot enable RERO on '%s'", path.c_str());
        return DISKLIB_NOTSUPPORTED;
    }
    if (DiskLib_BlockTrackIsActive(disk.get()) || info->digestFilename != nullptr) {
        MISC_LOG(logError,
                 "Cannot enable RERO on '%s' while changed-block tracking or the digest-based read "
                 "cache is enabled.",
                 path.c_str());
        return DISKLIB_NOTSUPPORTED;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError CreateArchive(const std::string& path, const DiskLibInfo* info,
                           const std::string& base, std::string* archive) {
    ObjExtParams* record = nullptr;
    ObjLibError error = ObjLib_CreateExtParams(
        path.c_str(), OBJ_TYPE_RERO, OBJ_CLASS_VDISK,
        DiskLib_DiskToObjAllocType(DiskLib_FileAllocTypeToAllocType(info->fileAllocType)), nullptr,
        nullptr, &record);
    const OwnedObjExtParams params(record);
    if (error != OBJLIB_SUCCESS) {
        return Failed("create object extparams for", path, DiskLib_MakeErrorFromObj(error));
    }
    free(params->backEndText);
    params->backEndText = UtilSafeStrdup0(base.c_str());
    ObjCreateParams request = {};
    request.size = info->capacity * DISKLIB_SECTOR_SIZE;
    request.openAction = FILEIO_OPEN_CREATE_NEW;
    request.extParams = params.get();
    error = ObjLib_Create(&request);
    const Owned<char> objectID(request.objectID);
    *archive = objectID != nullptr ? objectID.get() : "";
    return Failed("create RERO archive for", path, DiskLib_MakeErrorFromObj(error));
}

// --- Disabling

// How far a disk is on its way back.
struct Return {
    std::string path;
    OpenDisk disk;
    OwnedDiskLibInfo info;
    DiskLibError openError = DISKLIB_SUCCESS;  // with I/O; the disk is open without, then
    std::string objectID;
    bool isArchive = false;
    std::string base;  // these three from its database
    std::string baseCID;
    std::string archive;

    std::string ContentID() const {
        return std::to_string(info->CID);
    }
    // Somebody wrote to the archive after it was committed.
    bool IsOutdated() const {
        return !baseCID.empty() && baseCID != ContentID();
    }
};

DiskLibError ReadKey(const OpenDisk& disk, const char* key, std::string* value) {
    char* text = nullptr;
    const DiskLibError error = DiskLibDBGet(disk.get(), key, false, &text);
    const Owned<char> owned(text);
    *value = owned != nullptr ? owned.get() : "";
    return error;
}

// An archive that is gone, or half gone, can't be opened. Somebody else's lock is no sign of that.
DiskLibError OpenAny(Return* state) {
    state->openError = Open(state->path, OPEN_LOCK, &state->disk, &state->info);
    if (DiskLibOk(state->openError) || state->openError == DISKLIB_LOCKED) {
        return state->openError;
    }
    return Open(state->path, OPEN_INFO_ONLY | OPEN_FILLER_EXTENTS, &state->disk, &state->info);
}

DiskLibError ReadState(Return* state) {
    DiskLibError error = Failed("open", state->path, OpenAny(state));
    if (DiskLibOk(error)) {
        error =
            Failed("get backing file for", state->path, GetObjectID(state->disk, &state->objectID));
    }
    ObjType type = OBJ_TYPE_NONE;
    if (DiskLibOk(error)) {
        error = Failed("determine object type of", state->objectID,
                       DiskLib_MakeErrorFromObj(ObjLib_GetObjType(state->objectID.c_str(), &type)));
    }
    state->isArchive = type == OBJ_TYPE_RERO;
    for (const auto& [key, value] :
         {std::pair(baseKey, &state->base), std::pair(baseCIDKey, &state->baseCID),
          std::pair(archiveKey, &state->archive)}) {
        if (DiskLibOk(error)) {
            error = Failed("get basedisk entry from descriptor of", state->path,
                           ReadKey(state->disk, key, value));
        }
    }
    return error;
}

// Refuses what isn't on its way.
DiskLibError CheckState(const Return& state) {
    const bool hasIO = DiskLibOk(state.openError);
    if (!hasIO && (!state.isArchive || state.base.empty())) {
        MISC_LOG(logError, "Disk '%s' may be corrupted.", state.path.c_str());
        return DISKLIB_INVAL;
    }
    if (!hasIO && state.IsOutdated() && ObjLib_Exists(state.objectID.c_str())) {
        return state.openError;  // the archive holds what its base doesn't
    }
    if (!state.isArchive && state.base.empty()) {
        MISC_LOG(logError, "Disk '%s' is not an RERO disk.", state.path.c_str());
        return ReroError(2);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError Commit(Return* state, const char* snapshot, uint8_t flag, DiskLibProgressFunc progress,
                    void* progressData) {
    const ObjHandle object = ExtentGetObjHandle(state->disk->chain->links->extents);
    const std::unique_ptr<DiskLibProgressRecord> record(
        DiskLibProgressRecordCreate(state->info->capacity, progress, progressData));
    GarnProgress objProgress(record.get());
    const auto payload = std::make_unique<CommitPayload>();
    strncpy(payload->snapshot, snapshot, sizeof payload->snapshot - 1);
    payload->flag = flag;
    payload->progress = record != nullptr ? &objProgress.block : nullptr;
    CommitRequest data = {commitRequest, sizeof(CommitPayload), 0, payload.get(), 0};
    const ObjIoctlRequest request = {.command = commitCommand, .data = &data};
    const ObjLibError objError = object != 0 ? ObjLib_Ioctl(object, &request) : OBJLIB_UNSUPPORTED;
    payload->base[sizeof payload->base - 1] = '\0';
    DiskLibError error = DiskLib_MakeErrorFromObj(objError);
    if (DiskLibOk(error) && payload->base[0] == '\0') {
        error = DISKLIB_INVALIDDISK;
    }
    if (!DiskLibOk(error)) {
        return Failed("commit to image", state->path, error);
    }
    state->base = payload->base;
    const std::string contentID = state->ContentID();
    const DiskLibDBEntry entries[] = {{baseKey, state->base.c_str()},
                                      {baseCIDKey, contentID.c_str()}};
    return Failed("set basedisk entry in descriptor of", state->path,
                  DiskLib_DBEntriesSet(state->disk.get(), entries, std::size(entries)));
}

// Nobody can write to the archive between its commit and this.
DiskLibError NameBase(Return* state) {
    DiskLibError error =
        DiskLibDBSet(state->disk.get(), archiveKey, state->objectID.c_str(), false, true);
    if (DiskLibOk(error)) {
        error = DiskLib_SetObjectId(state->disk.get(), state->base.c_str(), false);
    }
    if (DiskLibOk(error)) {
        state->archive = state->objectID;
    }
    return Failed("set flat extent in", state->path, error);
}

DiskLibError UnlinkArchive(const std::string& archive) {
    const DiskLibError error = DiskLib_MakeErrorFromObj(ObjLib_Unlink(archive.c_str(), 0, nullptr));
    return error == DISKLIB_FILENOTFOUND ? DISKLIB_SUCCESS
                                         : Failed("unlink the RERO archive", archive, error);
}

DiskLibError Finish(Return* state) {
    state->disk.reset();  // which has the archive open
    DiskLibError error = !state->archive.empty() ? UnlinkArchive(state->archive) : DISKLIB_SUCCESS;
    if (DiskLibOk(error)) {
        error = Failed(
            "open", state->path,
            Open(state->path, OPEN_INFO_ONLY | OPEN_FILLER_EXTENTS, &state->disk, &state->info));
    }
    if (DiskLibOk(error)) {
        const char* const keys[] = {baseKey, baseCIDKey, archiveKey};
        error = Failed("remove basedisk entry from", state->path,
                       DiskLib_DBEntriesRemove(state->disk.get(), keys, std::size(keys)));
    }
    return error;
}

}  // namespace

DiskLibError DiskLib_EnableRero(const char* path, char** archiveURI) {
    if (archiveURI != nullptr) {
        *archiveURI = nullptr;
    }
    std::string full;
    OpenDisk disk;
    OwnedDiskLibInfo info;
    DiskLibError error = GetFullPath(path, &full);
    if (DiskLibOk(error)) {
        error = Failed("open", full, Open(full, OPEN_NOIO, &disk, &info));
    }
    std::string base;
    if (DiskLibOk(error)) {
        error = Failed("get backing file for", full, GetObjectID(disk, &base));
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    if (info->objParams != nullptr && info->objParams->objType == OBJ_TYPE_RERO) {
        MISC_LOG(logError, "RERO is already enabled '%s'.", full.c_str());
        Answer(archiveURI, base);
        return ReroError(1);
    }
    error = CheckDisk(disk, info.get(), full);
    std::string archive;
    if (DiskLibOk(error)) {
        error = CreateArchive(full, info.get(), base, &archive);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    error = Failed("set backing object (RERO URI) for", full,
                   DiskLib_SetObjectId(disk.get(), archive.c_str(), false));
    if (!DiskLibOk(error)) {
        UnlinkArchive(archive);
        return error;
    }
    Answer(archiveURI, archive);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_DisableRero(const char* path, uint8_t flag, const char* snapshotURI,
                                 DiskLibProgressFunc progress, void* progressData, char** baseURI) {
    if (baseURI != nullptr) {
        *baseURI = nullptr;
    }
    if (snapshotURI != nullptr) {
        ObjType type = OBJ_TYPE_NONE;
        const ObjLibError error = ObjLib_GetObjType(snapshotURI, &type);
        if (error != OBJLIB_SUCCESS) {
            return Failed("determine object type of", snapshotURI, DiskLib_MakeErrorFromObj(error));
        }
        if (type != OBJ_TYPE_RERO || strlen(snapshotURI) >= sizeof CommitPayload::snapshot) {
            MISC_LOG(logError, "Snapshot URI is not of type RERO.");
            return DISKLIB_INVAL;
        }
    }
    Return state;
    DiskLibError error = GetFullPath(path, &state.path);
    if (DiskLibOk(error)) {
        error = ReadState(&state);
    }
    if (DiskLibOk(error)) {
        error = CheckState(state);
    }
    if (DiskLibOk(error) && state.isArchive && DiskLibOk(state.openError) &&
        (state.base.empty() || state.IsOutdated())) {
        error =
            Commit(&state, snapshotURI != nullptr ? snapshotURI : "", flag, progress, progressData);
    }
    if (DiskLibOk(error) && state.isArchive) {
        error = NameBase(&state);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    Answer(baseURI, state.base);
    return Finish(&state);
}
