// The back end of virtual volumes: its table, its start and end, and the names of its objects.
//
// It works on the hypervisor only; on other hosts its objects can be named, not used.
#include <algorithm>
#include <cstring>
#include <string_view>

#include "base/escape.h"
#include "base/hostType.h"
#include "base/str.h"
#include "io/file.h"
#include "io/filePath.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxObjInt.h"
#include "system/featureState.h"
#include "system/utilPath.h"

namespace {

// Connects the object library to virtual volumes through one table of functions, and translates
// names and errors between the two sides. An object is named by a URI made of the prefix, a
// container id, a slash and a volume id. PloxObjParseURI splits such a text into a PloxObjId and
// PloxObjBuildURI joins one, and the other functions that read or make URIs go through these two.
// Library errors become object library errors in PloxLibToObjLibError, which the batch code uses
// as well. Nothing here keeps state between calls.
constexpr std::string_view prefix = "plox://";
// PloxObjGetNSPathFromUri appends to this without a slash of its own, and
// PloxObjIsNamespaceDirPath counts its three slashes, so a change here affects both.
constexpr std::string_view volumes = "/garn/volumes/";

// On other hosts this answers true without starting the library, so a false means that
// PloxLib_Init itself failed. The delta mode is set up only once the library has started.
bool PloxObjInit() {
    if (!HostType_OSIsMlb()) {
        return true;
    }
    if (!PloxLib_Init(nullptr, nullptr)) {
        PLOXOBJ_LOG("Could not initialize Plox library.\n");
        return false;
    }
    FeatureState_InitDeltaMode();
    return true;
}

// Repeats the host test of PloxObjInit, so that the library is ended only where it could have been
// started.
void PloxObjExit() {
    if (HostType_OSIsMlb()) {
        PloxLib_Exit();
    }
}

// Without a client there are no tasks, and nothing that a host could miss.
bool PloxObjInitAsync() {
    if (HostType_OSIsMlb() && !PloxLib_InitAsync()) {
        PLOXOBJ_LOG("Could not enable Async Tasks for the Plox library.\n");
        return false;
    }
    return true;
}

// Uses the same host test as PloxObjInitAsync, which starts nothing elsewhere.
void PloxObjExitAsync() {
    if (HostType_OSIsMlb()) {
        PloxLib_ExitAsync();
    }
}

// A code that needs more than 32 bits is capped before the cast. Cut to 32 bits, 0x100000000 would
// read as 0 and get the text of another code; here it becomes 0xFFFFFFFF.
const char* PloxObjErr2MsgString(uint64_t code) {
    return PloxLib_Err2MsgString(static_cast<PloxLibError>(std::min<uint64_t>(code, UINT32_MAX)));
}

// FALSE for an empty part, and for one that holds a NUL.
bool Unescape(std::string_view part, std::string* text) {
    size_t length = 0;
    const Owned<char> undone(Escape_Undo('|', part.data(), part.size(), &length));
    // Only the length can show a NUL inside the text: five bytes with a NUL as the third have a
    // strlen of 2. Such an id would be cut short wherever it is used as a C string. On failure
    // *text stays as it was.
    if (undone == nullptr || length == 0 || strlen(undone.get()) != length) {
        return false;
    }
    *text = undone.get();
    return true;
}

// Works on the text of the URI alone, so getting an id does not prove that the volume exists.
// *uniqueID is written only on success, and the copy is the caller's to free.
ObjLibError PloxObjGetUniqueID(const char* uri, char** uniqueID) {
    PloxObjId id;
    const ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    *uniqueID = UtilSafeStrdup0(id.v());
    return OBJLIB_SUCCESS;
}

// Joins the container that the path lies in with the given volume id. *uri is written only on
// success and then belongs to the caller; PloxObjGetNSObjUriFromPath takes it into an Owned.
ObjLibError PloxObjGenerateURI(const char* path, const char* volume, char** uri) {
    const Owned<char> container(PloxLib_GetContainerIDByPath(path));
    if (container == nullptr) {
        PLOXOBJ_LOG("Failed to acquire container ID from path '%s'\n", path);
        return OBJLIB_INVALID;
    }
    *uri = PloxObjBuildURI({container.get(), volume});
    return OBJLIB_SUCCESS;
}

// Asks the library for information on the volume and drops it, since only its arrival matters. A
// false can also mean a bad URI or a failed query, not just a missing volume.
bool PloxObjExists(const char* uri) {
    if (uri == nullptr) {
        PLOXOBJ_LOG("Invalid objectID\n");
        return false;
    }
    PloxObjId id;
    if (PloxObjFailed(PloxObjParseURI(uri, &id))) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return false;
    }
    PloxInfo* found = nullptr;
    const PloxLibError error = PloxLib_GetPloxInfo(id.c(), id.v(), &found);
    // Takes the record over before the result is tested, so that it is freed either way.
    const OwnedPloxInfo info(found);
    return error == PLOXLIB_SUCCESS && info != nullptr;
}

}  // namespace

// Falls back to the folder when the path itself has no canonical form. The result then lacks the
// last part: for "/a/b/new" it is the canonical form of "/a/b". Callers must not expect the file's
// name in it.
Owned<char> PloxObjCanonicalPath(const char* path) {
    Owned<char> canonical(Util_GetCanonicalPath(path));
    if (canonical == nullptr) {
        char* folder;
        File_GetPathName(path, &folder, nullptr);
        const Owned<char> directory(folder);
        canonical.reset(Util_GetCanonicalPath(folder));
    }
    return canonical;
}

// The version is that of the namespace which holds the path, so the id of the namespace is looked
// up first and the version is asked for with it. Both failures become OBJLIB_INVALID and leave
// *version unwritten; the real cause is only in the log.
ObjLibError PloxObjGetObjTypeVersion(const char* path, uint32_t* version) {
    const Owned<char> canonical = PloxObjCanonicalPath(path);
    char* id = nullptr;
    const ObjLibError error = ObjLib_GetNameSpaceObjectUniqueIdFromPath(canonical.get(), &id);
    // Owns the id from here on, so the early returns free it, while the plain pointer stays usable
    // below.
    const Owned<char> nameSpace(id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_WARN("Failed to get config plox-id, path: %s %s", path, ObjLib_Err2String(error));
        return OBJLIB_INVALID;
    }
    uint32_t found = 0;
    const PloxLibError answer = PloxLib_GetNSVersion(id, canonical.get(), &found);
    if (answer != PLOXLIB_SUCCESS) {
        PLOXOBJ_WARN("Failed to get config-plox/namespace version: %s", PloxLib_Err2String(answer));
        return OBJLIB_INVALID;
    }
    // Callers get only 1 or 2. A 0 or a 3 from the library is turned into 1, and the call still
    // succeeds.
    if (found != 1 && found != 2) {
        PLOXOBJ_WARN("Unexpected NS version, defaulting to legacy: %s", path);
        found = 1;
    }
    *version = found;
    PLOXOBJ_LOG("Returning NS version: %d for path: %s", found, path);
    return OBJLIB_SUCCESS;
}

// --- Errors

ObjLibError PloxLibToObjLibError(PloxLibError error) {
    static constexpr auto ofErrno = [](uint32_t number) {
        return ObjLib_MakeError(OBJLIB_ERRNO, number);
    };
    // Causes with a counterpart in errno or in the object library are told in those terms, so
    // callers need not know this back end: PLOXLIB_NOT_FOUND becomes an OBJLIB_ERRNO error with
    // ENOENT.
    switch (error) {
        case PLOXLIB_SUCCESS:
            return OBJLIB_SUCCESS;
        case PLOXLIB_BAD_PARAM:
            return OBJLIB_INVALID;
        case PLOXLIB_TASK:
            return OBJLIB_PENDING;
        case PLOXLIB_PERMISSION_DENIED:
            return ofErrno(EPERM);
        case PLOXLIB_NOT_FOUND:
            return ofErrno(ENOENT);
        case PLOXLIB_NOT_SUPPORTED:
        case PLOXLIB_NOT_IMPLEMENTED:
            return OBJLIB_UNSUPPORTED;
        case PLOXLIB_RESOURCE_IN_USE:
            return ofErrno(EBUSY);
        case PLOXLIB_CANCELED:
            return OBJLIB_CANCELLED;
        case PLOXLIB_NO_MEMORY:
            return ofErrno(ENOMEM);
        case PLOXLIB_OUT_OF_RESOURSE:
            return ofErrno(ENOSPC);
        case PLOXLIB_SNAP_TOO_MANY:
            return OBJLIB_TOO_MANY_SNAPSHOTS;
        case PLOXLIB_INCOMPAT_VOLUME:
            return OBJLIB_INCOMPATIBLE;
        case PLOXLIB_INVALID_PROFILE:
            return OBJLIB_INVALID_POLICY;
        case PLOXLIB_EXISTS:
            return ofErrno(EEXIST);
        default:
            // A library code without a counterpart travels on inside an OBJLIB_PLOX error and is
            // not lost. PLOXLIB_UNKNOWN is the highest number passed on like this; a higher one is
            // logged and becomes EIO.
            if (error <= PLOXLIB_UNKNOWN) {
                return ObjLib_MakeError(OBJLIB_PLOX, error);
            }
            PLOXOBJ_LOG("Unknown PloxLib Error: %d\n", error);
            return ofErrno(EIO);
    }
}

// The type of the error tells how its code is to be read: as an errno, as a FileIOResult, or not
// at all.
ObjLibError PloxObjAIOMgrToObjLibError(AIOMgrError error) {
    const uint32_t code = AIOMgr_ErrorCode(error);
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return OBJLIB_SUCCESS;
        case AIOMGR_ERRNO:
            // An errno of 0 is no failure and must not become an error with nothing in it.
            return code == 0 ? OBJLIB_SUCCESS : ObjLib_MakeError(OBJLIB_ERRNO, code);
        case AIOMGR_FILEIO:
            return ObjLibFromFileIO(static_cast<FileIOResult>(code));
        case AIOMGR_END_OF_FILE:
            return OBJLIB_READ_EOF;
        case AIOMGR_UNSUPPORTED:
            return OBJLIB_UNSUPPORTED;
        default:
            // Passes on the whole error and not just its code, as the type would be lost
            // otherwise.
            return ObjLib_MakeError(OBJLIB_AIOMGR, error);
    }
}

// Gives one error for each of the count volumes, matched by position. With 3 codes for 5 volumes
// the last two keep OBJLIB_UNKNOWN; with 5 codes for 3 volumes the surplus is ignored. codes may
// be NULL if codeCount is 0.
ObjLibBatchResult* PloxObjBatchResultToObjLib(const PloxLibError* codes, uint32_t codeCount,
                                              uint32_t count) {
    ObjLibBatchResult* result;
    ObjLib_InitBatchResult(&result, static_cast<int32_t>(count), OBJLIB_UNKNOWN);
    std::transform(codes, codes + std::min(codeCount, count), result->errors, PloxLibToObjLibError);
    return result;
}

// --- Names

bool PloxObjId::isNull() const {
    return volume == "rfc4122.ffffffff-ffff-ffff-ffff-ffffffffffff";
}

// The volume's id becomes a part of paths.
ObjLibError PloxObjParseURI(const char* uri, PloxObjId* id) {
    // A NULL is read as an empty text, which has no slash and fails below.
    const std::string_view text = uri == nullptr ? "" : uri;
    // The search starts behind the prefix, whose own slashes would be found first otherwise.
    const size_t slash = text.find('/', prefix.size());
    if (slash == std::string_view::npos) {
        return OBJLIB_INVALID;
    }
    const size_t start = std::min(text.find_first_not_of(" \t", slash + 1), text.size());
    const size_t end = text.find_first_of(" \t", start);
    // Filled aside and moved out last, so *id is untouched on failure. The batch code relies on
    // this: an id whose volume is still empty marks a URI that could not be parsed.
    PloxObjId found;
    if (!Unescape(text.substr(prefix.size(), slash - prefix.size()), &found.container) ||
        !Unescape(text.substr(start, end - start), &found.volume) ||
        found.volume.find('/') != std::string::npos) {
        return OBJLIB_INVALID;
    }
    *id = std::move(found);
    return OBJLIB_SUCCESS;
}

char* PloxObjBuildURI(const PloxObjId& id) {
    return UtilSafeStrdup0((std::string(prefix) + id.container + "/" + id.volume).c_str());
}

// Both ids become parts of a path. The parser refuses a slash in the volume, but one in the
// container can come out of the unescaping, hence the second test. Container "c" and volume "v"
// give "/garn/volumes/plox:c/v"; an empty text means failure.
std::string PloxObjGetNSPathFromUri(const char* uri) {
    PloxObjId id;
    if (PloxObjFailed(PloxObjParseURI(uri, &id)) || id.container.find('/') != std::string::npos) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return "";
    }
    return std::string(volumes) + "plox:" + id.container + "/" + id.volume;
}

std::string PloxObjGetNSObjUriFromPath(const char* path) {
    char* text = nullptr;
    ObjLibError error = ObjLib_GetNameSpaceObjectUniqueIdFromPath(path, &text);
    const Owned<char> id(text);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to acquire namespace object ID from path '%s': %s (%lu)\n", path,
                    ObjLib_Err2String(error), error);
        return "";
    }
    // The first text belongs to id already. If the pointer kept it and no URI were made, uri would
    // take it over too and it would be freed twice.
    text = nullptr;
    error = PloxObjGenerateURI(path, id.get(), &text);
    const Owned<char> uri(text);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to generate URI for path '%s' and object '%s' : %s (%lu)\n", path,
                    id.get(), ObjLib_Err2String(error), error);
        return "";
    }
    return uri.get();
}

// A path whose type cannot be found out counts as not being one, so callers cannot tell the two
// cases apart.
bool PloxObjIsPathPloxNamespace(const char* path) {
    ObjType type = OBJ_TYPE_NONE;
    const ObjLibError error = ObjLib_PathToType(path, &type);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to determine path for '%s': %s (%lu).\n", path,
                    ObjLib_Err2String(error), error);
        return false;
    }
    return type == OBJ_TYPE_PLOX;
}

// Judges by the text alone and looks nothing up. Runs of slashes count as one and a last one is
// dropped, then exactly four must be left: "/garn//volumes/plox:c/v/" passes as
// "/garn/volumes/plox:c/v", while "/garn/volumes/plox:c/v/disk" has five and fails. path must not
// be NULL.
bool PloxObjIsNamespaceDirPath(const char* path) {
    std::string single;
    for (const char* next = path; *next != '\0'; next++) {
        if (*next != '/' || !single.ends_with('/')) {
            single += *next;
        }
    }
    if (single.ends_with('/')) {
        single.pop_back();
    }
    return single.starts_with(volumes) && std::count(single.begin(), single.end(), '/') == 4;
}

// Designated initializers have to follow the order in which ObjLibBEInterface declares its
// members. One that is left out is zero unless it has a default of its own, so a new operation
// needs its line here to be reached.
const ObjLibBEInterface ploxObjBEInterface = {
    .Init = PloxObjInit,
    .Exit = PloxObjExit,
    .Create = PloxObjCreate,
    .Open = PloxObjOpen,
    .Close = PloxObjClose,
    .GetOpenFlags = PloxObjGetOpenFlags,
    .GetUniqueID = PloxObjGetUniqueID,
    .Unlink = PloxObjUnlink,
    .Queue = PloxObjQueue,
    .Ioctl = PloxObjIoctl,
    .Wait = PloxObjWait,
    .Truncate = PloxObjTruncate,
    .TruncateByObjID = PloxObjTruncateByObjID,
    .GetAllocSize = PloxObjGetAllocSize,
    .GetAllocSizeByPath = PloxObjGetAllocSizeByPath,
    .SupportsSize = PloxObjSupportsSize,
    .IsHandleAsync = PloxObjIsHandleAsync,
    .Sync = PloxObjSync,
    .ForceSyncMode = PloxObjForceSyncMode,
    .Exists = PloxObjExists,
    .CreateExtParams = PloxObjCreateExtParams,
    .GetExtParams = PloxObjGetExtParams,
    .CopyExtParams = PloxObjCopyExtParams,
    .CloneExtParams = PloxObjCloneExtParams,
    .SetExtParams = PloxObjSetExtParams,
    .PrepareSnapshot = PloxObjPrepareSnapshot,
    .Snapshot = PloxObjSnapshot,
    .RevertSnapshot = PloxObjRevertSnapshot,
    .GetSnapshotList = PloxObjGetSnapshotList,
    .FreeSnapshotList = PloxObjFreeSnapshotList,
    .GetAllocatedBitmap = PloxObjGetAllocatedBitmap,
    .DiffAllocatedChunksBV = PloxObjDiffAllocatedChunksBV,
    .DiffAllocatedChunks = PloxObjDiffAllocatedChunks,
    .CopyDiffs = PloxObjCopyDiffs,
    .Clone = PloxObjClone,
    .CreateIODevice = PloxObjCreateIODevice,
    .DestroyIODevice = PloxObjDeleteIODevice,
    .GetDefaultPolicy = PloxObjGetDefaultPolicy,
    .GetBlockSizes = PloxObjGetBlockSizes,
    .GetMaxSizeInfo = PloxObjGetMaxSize,
    .SetOpenFlags = PloxObjSetOpenFlags,
    .GenerateURI = PloxObjGenerateURI,
    .CreateFinalize = PloxObjCreateFinalize,
    .GlidoraHintBegin = PloxObjGlidoraHintBegin,
    .GlidoraHintCancel = PloxObjGlidoraHintCancel,
    .GlidoraHintComplete = PloxObjGlidoraHintComplete,
    .Err2MsgString = PloxObjErr2MsgString,
    .SetObjectId = PloxObjSetObjectId,
    .GetPolicy = PloxObjGetPolicy,
    .InitAsync = PloxObjInitAsync,
    .ExitAsync = PloxObjExitAsync,
    .PlatformHintBegin = PloxObjPlatformHintBegin,
    .PlatformHintEnd = PloxObjPlatformHintEnd,
    .GetPosixFD = PloxObjGetPosixFD,
    .StartBlockAllocTracking = PloxObjStartBlockAllocTracking,
    .EndBlockAllocTracking = PloxObjEndBlockAllocTracking,
    .PreOpenVec = PloxObjPreOpenVec,
    .NotifySnapshotPrepare = PloxObjNotifySnapshotPrepare,
    .NotifySnapshot = PloxObjNotifySnapshot,
    .NotifySnapshotDone = PloxObjNotifySnapshotDone,
    .GetObjTypeVersion = PloxObjGetObjTypeVersion,
};
