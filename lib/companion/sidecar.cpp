/*
 * Keeps a list of sidecars under keys and opens, creates, resizes, closes and deletes the files or
 * objects behind them. Sidecar_Open does most of the work: it opens or creates the path, gives a
 * new file its size, and enters the handle in the context, if there is one. Paths that ObjDescLib
 * supports go through it, and the rest are treated as plain files. An entry owns its key, its path
 * and its open handle; a handle of 0 means that it is closed. Entries can be added before they are
 * opened, and closing keeps them, while deleting removes them.
 */
#include "companion/sidecar.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objDesc.h"
#include "platform/log.h"

struct SidecarContext {
    // Erasing an entry or freeing the context closes a handle that is still open. The file itself
    // stays.
    struct InfoDeleter {
        void operator()(SidecarInfo* info) const {
            if (info->handle != 0) {
                ObjLib_Close(&info->handle);
            }
            free(info->key);
            free(info->path);
            delete info;
        }
    };
    // Each entry is allocated on its own, so a SidecarInfo pointer stays valid while the vector
    // grows or shifts, until that entry is erased.
    std::vector<std::unique_ptr<SidecarInfo, InfoDeleter>> infos;

    // The one place where keys are compared: "Abc" and "ABC" are the same entry. An iterator is
    // returned because erasing needs one.
    auto Find(const char* key) {
        return std::find_if(infos.begin(), infos.end(),
                            [&](const auto& info) { return strcasecmp(info->key, key) == 0; });
    }
};

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

#define SIDECAR_LOG(format, ...) Log("%s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

// Only the low byte tells success from failure; the bits above it carry details, such as an errno.
constexpr bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// 0 is mapped to plain success, so that results of the file functions can be passed through
// unchecked.
ObjLibError FromErrno(int error) {
    return error != 0 ? ObjLib_MakeError(OBJLIB_ERRNO, static_cast<uint64_t>(error))
                      : OBJLIB_SUCCESS;
}

// The entry of a key; NULL, with a line in the log, when there is none.
SidecarInfo* Find(SidecarContext* context, const char* key) {
    const auto found = context->Find(key);
    if (found == context->infos.end()) {
        SIDECAR_LOG("There is no sidecar configured for key %s.", key);
        return nullptr;
    }
    return found->get();
}

// Calls `act` with the handle of an open sidecar.
template <typename Act>
ObjLibError WithOpen(SidecarContext* context, const char* key, const char* what, Act act) {
    // A missing entry and a closed one end alike in OBJLIB_INVALID, before `act` runs, so `act`
    // never gets a handle of 0.
    SidecarInfo* info = Find(context, key);
    if (info == nullptr || info->handle == 0) {
        SIDECAR_LOG("Failed to %s of the sidecar file '%s', it's not opened.", what, key);
        return OBJLIB_INVALID;
    }
    const ObjLibError error = act(info->handle);
    if (Failed(error)) {
        SIDECAR_LOG("Failed to %s of the sidecar file '%s': %s (%lx).", what, info->path,
                    ObjLib_Err2String(error), error);
    }
    return error;
}

// --- Opening and creating

ObjLibError OpenObject(const char* path, uint32_t flags, KeySafeUserRing* keyRing,
                       ObjHandle* handle) {
    // Both branches take the same flags and key ring, so callers needn't know which kind of path
    // they have.
    if (ObjDescLib_IsSupported(path)) {
        return ObjDescLib_OpenEx(path, flags, keyRing, handle);
    }
    const ObjOpenParams open = {
        .objectID = path,
        .openFlags = flags,
        .openAction = FILEIO_OPEN,
        .keyRing = keyRing,
        .objClass = OBJ_CLASS_SIDECAR,
    };
    return ObjLib_Open(&open, handle);
}

ObjLibError SidecarOpenInt(const char* path, uint32_t flags, KeySafeUserRing* keyRing,
                           ObjHandle* handle) {
    *handle = 0;
    // The unbuffered flag is added to whatever the caller asked for; WriteZeros keeps to whole,
    // aligned blocks because of it.
    ObjLibError error = OpenObject(path, flags | FILEIO_OPEN_ACCESS_UNBUFFERED, keyRing, handle);
    // The whole value is compared, not just its code, so other errors, such as a missing file, are
    // returned without a second try.
    if (error == FromErrno(EINVAL)) {  // not every file system can do without its cache
        // The flag is taken out even if the caller had set it, or the second try would fail like
        // the first.
        error = OpenObject(path, flags & ~FILEIO_OPEN_ACCESS_UNBUFFERED, keyRing, handle);
    }
    if (Failed(error)) {
        SIDECAR_LOG("Failed to open sidecar '%s' with flags %x, %s (%lx).", path, flags,
                    ObjLib_Err2String(error), error);
    }
    return error;
}

// Makes the file without a size and leaves no handle open. Sidecar_Open opens it afterwards, and
// Fill sets the size.
ObjLibError CreateFileObject(const char* path, KeySafeUserRing* keyRing) {
    ObjExtParams* params = nullptr;
    ObjLibError error = ObjLib_CreateExtParams(path, OBJ_TYPE_FILE, OBJ_CLASS_SIDECAR,
                                               OBJ_ALLOC_ZEROED_THICK, nullptr, nullptr, &params);
    if (Failed(error)) {
        return error;
    }
    params->keyRing = keyRing;
    ObjCreateParams create = {};
    // `objectID` gets a copy that lives just for the call and is freed right after it, as are the
    // extended parameters.
    create.objectID = UtilSafeStrdup0(path);
    create.openAction = FILEIO_OPEN_CREATE_NEW;
    create.access = readWrite;
    // Readable and writable by the owner alone.
    create.mode = 0600;
    create.extParams = params;
    error = ObjLib_Create(&create);
    free(create.objectID);
    ObjLib_FreeExtParams(&params);
    return error;
}

ObjLibError SidecarCreateInt(const char* path, uint64_t size, bool zeroed,
                             KeySafeUserRing* keyRing) {
    // `size` and `zeroed` count only for descriptor paths, whose object is made in full size at
    // once. For plain files they are left to Fill.
    const ObjLibError error =
        ObjDescLib_IsSupported(path)
            ? ObjDescLib_CreateEx(path, nullptr, OBJ_CLASS_SIDECAR,
                                  zeroed ? OBJ_ALLOC_EAGER_ZEROED_THICK : OBJ_ALLOC_ZEROED_THICK,
                                  size, keyRing)
            : CreateFileObject(path, keyRing);
    if (Failed(error)) {
        SIDECAR_LOG("Failed to create sidecar file '%s', '%s' (%lx).", path,
                    ObjLib_Err2String(error), error);
    }
    return error;
}

// Writes zeros over the whole size in pieces of 1 MiB. A size of 1050000 takes a full piece and
// then 1424 bytes, rounded up to 4096; the file is then 1052672 bytes long until the truncation
// brings it back to 1050000.
ObjLibError WriteZeros(ObjHandle handle, uint64_t size) {
    constexpr uint64_t pieceSize = 1 << 20;
    constexpr size_t alignment = 4096;
    // Unbuffered input and output needs aligned memory as well as aligned lengths. The piece must
    // stay a multiple of the alignment, as aligned_alloc asks for that.
    const Owned<void> zeros(aligned_alloc(alignment, pieceSize));
    std::fill_n(static_cast<char*>(zeros.get()), pieceSize, '\0');
    ObjLibError error = OBJLIB_SUCCESS;
    for (uint64_t offset = 0; offset < size && !Failed(error); offset += pieceSize) {
        // Unbuffered writes take whole blocks; the size is set again behind them.
        const uint64_t length = std::min(size - offset, pieceSize);
        error = ObjLib_Pwrite(handle, zeros.get(), (length + alignment - 1) / alignment * alignment,
                              offset);
    }
    return Failed(error) ? error : ObjLib_Truncate(handle, size, 0);
}

// Gives a new sidecar its size.
ObjLibError Fill(const char* path, ObjHandle handle, uint64_t size, bool zeroed) {
    // Objects behind a descriptor already got their size when they were created, and a size of 0
    // needs no work.
    if (size == 0 || ObjDescLib_IsSupported(path)) {
        return OBJLIB_SUCCESS;
    }
    // Without `zeroed`, extending the file is enough: the size is set and no data is written.
    const ObjLibError error = zeroed ? WriteZeros(handle, size) : ObjLib_Truncate(handle, size, 0);
    if (Failed(error)) {
        SIDECAR_LOG("Failed to set the size of '%s': %s (%lx).", path, ObjLib_Err2String(error),
                    error);
    }
    return error;
}

// Whether a sidecar that can't be opened may be made anew: it is missing, or its object is.
bool MayRecreate(const char* path) {
    if (!File_Exists(path)) {
        return true;
    }
    // This has a side effect: the leftover descriptor is deleted, so that a new one can take its
    // place. The order matters, since the deletion may run only once the object has proved
    // inaccessible. A plain file that exists is never deleted here, whatever kept it from opening.
    return ObjDescLib_IsSupported(path) && Failed(ObjDescLib_CheckAccessibility(path)) &&
           !Failed(Sidecar_DeleteByPath(path));
}

// Works for a sidecar that Sidecar_Add has already listed as well as for a new one. A listed one
// gets the handle but keeps its stored path.
ObjLibError Enter(SidecarContext* context, const char* key, const char* path, ObjHandle handle) {
    const auto found = context->Find(key);
    if (found == context->infos.end()) {
        const ObjLibError error = Sidecar_Add(context, key, path);
        return Failed(error) ? error : Sidecar_ChangeHandle(context, key, handle);
    }
    (*found)->handle = handle;
    return OBJLIB_SUCCESS;
}

}  // namespace

SidecarContext* Sidecar_CreateContext() {
    return new SidecarContext();
}

void Sidecar_FreeContext(SidecarContext* context) {
    delete context;
}

// Only lists the sidecar, with copies of key and path and a handle of 0; nothing is opened. A key
// that differs just in case from a listed one is a duplicate.
ObjLibError Sidecar_Add(SidecarContext* context, const char* key, const char* path) {
    if (context->Find(key) != context->infos.end()) {
        SIDECAR_LOG("Duplicate filter names detected, '%s'.", key);
        return OBJLIB_INVALID;
    }
    context->infos.emplace_back(new SidecarInfo{UtilSafeStrdup0(key), UtilSafeStrdup0(path), 0});
    return OBJLIB_SUCCESS;
}

bool Sidecar_Exists(const SidecarContext* context, const char* key, char** path,
                    ObjHandle* handle) {
    // Find isn't const, but nothing is changed through this pointer.
    auto* own = const_cast<SidecarContext*>(context);
    const auto found = own->Find(key);
    if (found == own->infos.end()) {
        return false;
    }
    // The caller gets a copy of its own and has to free it. The handle below stays the context's
    // and is 0 for a closed sidecar.
    if (path != nullptr) {
        *path = UtilSafeStrdup0((*found)->path);
    }
    if (handle != nullptr) {
        *handle = (*found)->handle;
    }
    return true;
}

// The array is the caller's to free, but the entries in it still belong to the context and end
// with it. One more element than needed is allocated, so the array ends with NULL and is never of
// size 0.
void Sidecar_GetInfo(const SidecarContext* context, SidecarInfo*** infos, uint32_t* count) {
    *count = static_cast<uint32_t>(context->infos.size());
    *infos = static_cast<SidecarInfo**>(UtilSafeCalloc0(*count + 1, sizeof(SidecarInfo*)));
    std::transform(context->infos.begin(), context->infos.end(), *infos,
                   [](const auto& info) { return info.get(); });
}

bool Sidecar_HasSidecars(const SidecarContext* context) {
    return context != nullptr && !context->infos.empty();
}

ObjLibError Sidecar_Open(SidecarContext* context, const char* key, const char* path, uint64_t size,
                         uint32_t openFlags, uint32_t action, KeySafeUserRing* keyRing,
                         ObjHandle* handle) {
    // This relies on SIDECAR_CREATE_ZEROED being the highest action; one with a higher number
    // would be refused here.
    if (action > SIDECAR_CREATE_ZEROED) {
        SIDECAR_LOG("Failed to open sidecar '%s', invalid sidecar open action %d.", path, action);
        return OBJLIB_INVALID;
    }
    const bool mayExist = action == SIDECAR_OPEN || action == SIDECAR_OPEN_OR_RECREATE;
    const bool zeroed = action == SIDECAR_CREATE_ZEROED;
    // Remembers whether this call made the file. Only then may a later failure delete it; a
    // sidecar that was there before must survive.
    bool created = false;
    ObjHandle opened = 0;
    ObjLibError error =
        mayExist ? SidecarOpenInt(path, openFlags, keyRing, &opened) : OBJLIB_SUCCESS;
    // The pure create actions come here directly. SIDECAR_OPEN_OR_RECREATE comes only after a
    // failed open, and MayRecreate is asked last because it may delete a descriptor.
    if (!mayExist || (Failed(error) && action == SIDECAR_OPEN_OR_RECREATE && MayRecreate(path))) {
        error = SidecarCreateInt(path, size, zeroed, keyRing);
        created = !Failed(error);
        if (created) {
            // Creating gives no handle, so the new sidecar is opened in a second step, with the
            // caller's flags.
            error = SidecarOpenInt(path, openFlags, keyRing, &opened);
        }
        if (!Failed(error)) {
            error = Fill(path, opened, size, zeroed);
        }
    }
    // Without a context the caller alone holds the handle, and `key` isn't used.
    if (!Failed(error) && context != nullptr) {
        error = Enter(context, key, path, opened);
    }
    if (!Failed(error)) {
        *handle = opened;
        return error;
    }
    // Undone in reverse order: first the handle is closed, then the file is deleted. The error
    // returned is the first one, not that of the clean-up.
    if (opened != 0) {
        ObjLib_Close(&opened);
    }
    if (created) {
        const ObjLibError deleteError = Sidecar_DeleteByPath(path);
        if (Failed(deleteError)) {
            Warning("%s: Failed to delete sidecar file '%s', %s (%lx).\n", __func__, path,
                    ObjLib_Err2String(deleteError), deleteError);
        }
    }
    return error;
}

// With a context, the handle must be the one listed for the key, so that no other sidecar's handle
// is closed by mistake. The entry stays listed and can be opened again.
ObjLibError Sidecar_Close(SidecarContext* context, const char* key, ObjHandle* handle) {
    if (*handle == 0) {
        return OBJLIB_INVALID;
    }
    if (context != nullptr) {
        SidecarInfo* info = Find(context, key);
        if (info == nullptr || info->handle != *handle) {
            SIDECAR_LOG("Invalid object handle for key %s.", key);
            return OBJLIB_INVALID;
        }
        // Cleared before the close, so the entry counts as closed even if closing fails, and
        // InfoDeleter won't close the handle a second time.
        info->handle = 0;
    }
    const ObjLibError error = ObjLib_Close(handle);
    if (Failed(error)) {
        SIDECAR_LOG("Failed to close sidecar object handle for key '%s', %s (%lx).", key,
                    ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError Sidecar_Delete(SidecarContext* context, const char* key, bool* deleted) {
    *deleted = false;
    SidecarInfo* info = Find(context, key);
    const ObjLibError error =
        info != nullptr ? Sidecar_DeleteByInfo(info) : static_cast<ObjLibError>(OBJLIB_INVALID);
    if (!Failed(error)) {
        // Erased only after the file is gone: if deleting fails, the entry remains and the call
        // can be repeated.
        context->infos.erase(context->Find(key));
        *deleted = true;
    }
    return error;
}

// Stops at the first failure; the entries already deleted are gone from the list and the rest
// stay. An empty list is a success with `allDeleted` false, as nothing was deleted.
ObjLibError Sidecar_DeleteAll(SidecarContext* context, bool* allDeleted) {
    *allDeleted = false;
    const bool any = !context->infos.empty();
    while (!context->infos.empty()) {
        const ObjLibError error = Sidecar_DeleteByInfo(context->infos.front().get());
        if (Failed(error)) {
            return error;
        }
        context->infos.erase(context->infos.begin());
    }
    *allDeleted = any;
    return OBJLIB_SUCCESS;
}

// A file that is already missing counts as deleted, so this can be repeated.
ObjLibError Sidecar_DeleteByPath(const char* path) {
    return ObjDescLib_IsSupported(path) ? ObjDescLib_UnlinkIfExists(path, false, nullptr)
                                        : FromErrno(File_UnlinkIfExists(path));
}

// Leaves the entry itself alone; Sidecar_Delete and Sidecar_DeleteAll erase it after success. An
// open handle is closed first, and the result of that close doesn't stop the deletion.
ObjLibError Sidecar_DeleteByInfo(SidecarInfo* info) {
    if (info->handle != 0) {
        Warning("%s: Sidecar file '%s' is currently open, closing it before deleting it.\n",
                __func__, info->path);
        ObjLib_Close(&info->handle);
    }
    const ObjLibError error = Sidecar_DeleteByPath(info->path);
    if (Failed(error)) {
        SIDECAR_LOG("Failed to delete the sidecar file '%s', '%s' (%lx).", info->path,
                    ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError Sidecar_GetSize(SidecarContext* context, const char* key, uint64_t* size) {
    return WithOpen(context, key, "get size",
                    [&](ObjHandle handle) { return ObjLib_GetSize(handle, size); });
}

ObjLibError Sidecar_Truncate(SidecarContext* context, const char* key, uint64_t size) {
    return WithOpen(context, key, "change the size",
                    [&](ObjHandle handle) { return ObjLib_Truncate(handle, size, 0); });
}

ObjLibError Sidecar_SetOpenFlags(SidecarContext* context, const char* key, uint32_t openFlags,
                                 bool set) {
    SidecarInfo* info = Find(context, key);
    if (info == nullptr) {
        return OBJLIB_INVALID;
    }
    // A closed sidecar is no failure: it has no handle to change, and Sidecar_Open is given its
    // flags anew each time.
    if (info->handle == 0) {
        Warning("%s: Sidecar %s is not opened, skipping setting the open flags.\n", __func__, key);
        return OBJLIB_SUCCESS;
    }
    return ObjLib_SetOpenFlags(info->handle, openFlags, set);
}

// Changes only the name in the list. The file isn't renamed, and an open handle stays as it is.
ObjLibError Sidecar_UpdatePath(SidecarContext* context, const char* key, const char* path) {
    SidecarInfo* info = Find(context, key);
    if (info == nullptr) {
        return OBJLIB_INVALID;
    }
    // Copied before the old text is freed, since `path` may be that very text.
    char* copy = UtilSafeStrdup0(path);
    free(info->path);
    info->path = copy;
    return OBJLIB_SUCCESS;
}

// Puts another handle in the entry, which InfoDeleter then closes with it. The former handle isn't
// closed here. 0 is refused, so an entry can't be marked closed this way.
ObjLibError Sidecar_ChangeHandle(SidecarContext* context, const char* key, ObjHandle handle) {
    SidecarInfo* info = handle != 0 ? Find(context, key) : nullptr;
    if (info == nullptr) {
        return OBJLIB_INVALID;
    }
    info->handle = handle;
    return OBJLIB_SUCCESS;
}

// Matters only when the disk is a PLOX object and the sidecar has a descriptor; other pairs are
// left alone. Each path returns success, so callers can't learn of a failure except from the log.
ObjLibError Sidecar_UpdateVmId(const char* path, const char* diskObjectID) {
    if (!ObjLib_IsPlox(diskObjectID) || !ObjDescLib_IsSupported(path)) {
        return OBJLIB_SUCCESS;
    }
    char* text = nullptr;
    ObjLibError error = ObjDescLib_GetObjectURI(path, &text);
    const Owned<char> uri(text);
    if (!Failed(error)) {
        error = ObjLib_UpdateVmId(diskObjectID, uri.get());
    }
    if (Failed(error)) {  // the sidecar works without
        SIDECAR_LOG("Failed to update ZDR_VmID for sidecar object: %s err: %s", path,
                    ObjLib_Err2String(error));
    }
    return OBJLIB_SUCCESS;
}
