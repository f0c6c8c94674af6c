// The back end of encrypted files: an object is an encrypted data file, and the first key of the
// caller's ring is its key. Everything is done on the calling thread. A lock in each object lets
// any thread use it: the file's position and its cached block are one for all.
#include <errno.h>
#include <string.h>
#include <strings.h>

#include "base/owned.h"
#include "base/str.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "io/file.h"
#include "object/encFile.h"
#include "object/keySafeUserRing.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"
#include "thread/mxUser.h"

namespace {

// Carries out the object library's calls on an EncFile; they come in through the table at the end.
// EncFileBEOpen makes the handle that later calls get back, and EncFileBEClose commits, closes and
// frees it. Requests, resizes, syncs and size queries turn away a handle without a file, then hold
// its lock from their first step on the file to their last. Failures come back as ObjLibErrors
// that carry the encrypted file's own codes along, and EncFileBEErr2MsgString turns those codes
// into text.
struct EncFileBEHandle : ObjLibObject {
    uint64_t openFlags;
    EncFile* file;  // NULL for an object opened without I/O
    char* path;
    MXUserExclLock* lock;
};

EncFileBEHandle* Of(ObjLibObject* object) {
    return static_cast<EncFileBEHandle*>(object);
}

// --- Errors. They are made before anything is logged, which may change errno.

ObjLibError EncFileBEErrnoToObjError() {
    // A failure that left errno at 0 becomes EIO, so that it can't be taken for a success.
    return ObjLibFromErrno(errno == 0 ? EIO : errno);
}

// Codes 0 to 11 are FileIOResults and take the library's own conversion, success included, so
// callers may convert first and compare with OBJLIB_SUCCESS afterwards. From 12 on the code is
// kept inside the error: ENCFILE_BAD_MAC becomes OBJLIB_ENCFILE with 14.
ObjLibError EncFileBEToObjError(EncFileError error) {
    return error < ENCFILE_BAD_MAGIC ? ObjLibFromFileIO(static_cast<FileIOResult>(error))
                                     : ObjLib_MakeError(OBJLIB_ENCFILE, error);
}

// --- Ids

constexpr const char* prefix = "encfile://";

// What follows the prefix, or all of an id without one.
const char* PathOf(const char* objectID) {
    return StrUtil_StartsWith(objectID, prefix) ? objectID + strlen(prefix) : objectID;
}

// The path in an id that must have the prefix, or NULL.
const char* EncFileBEParseUri(const char* caller, const char* objectID) {
    // Stricter than PathOf: callers of this refuse a plain path, while creating and opening accept
    // one.
    if (!StrUtil_StartsWith(objectID, prefix)) {
        Log("OBJLIB-ENCFILEBE : %s: Could not parse the object uri '%s'.\n", caller, objectID);
        return nullptr;
    }
    return objectID + strlen(prefix);
}

// Logs a failure in the given form, which takes the caller, the text and the number of the error.
OwnedCryptoKey FirstKey(const KeySafeUserRing* ring, const char* format, const char* caller) {
    CryptoKey* key = nullptr;
    // A missing ring counts as a missing key. The reason goes to the log alone; callers see an
    // empty result and answer with ENCFILE_CRYPTO.
    const KeySafeError error =
        ring == nullptr ? KEYSAFE_ERROR_NEED_KEY : KeySafeUserRing_GetKey(ring, 0, &key);
    if (error != KEYSAFE_ERROR_SUCCESS) {
        Log(format, caller, KeySafeError_ToString(error), error);
    }
    return OwnedCryptoKey(key);
}

// --- Creating, opening and closing

bool IsSet(const DDB* keys, const char* name) {
    // The text from DDBGet is owned here and freed on return. Only "true", in upper or lower case,
    // sets a flag; "1" and "yes" don't.
    const Owned<char> value(keys == nullptr ? nullptr : DDBGet(keys, name));
    return value != nullptr && strcasecmp(value.get(), "true") == 0;
}

ObjLibError EncFileBECreate(ObjCreateParams* params) {
    const ObjExtParams* ext = params->extParams;
    if (ext->backEndText != nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const uint32_t flags = (IsSet(ext->keys, "encfile.compressed") ? ENCFILE_COMPRESSED : 0) |
                           (IsSet(ext->keys, "encfile.nosha") ? ENCFILE_NO_MAC : 0);
    const OwnedCryptoKey key = FirstKey(
        ext->keyRing, "OBJLIB-ENCFILEBE : %s: Failed to get key: %s (%d).\n", "EncFileBECreate");
    if (key == nullptr) {
        return ObjLib_MakeError(OBJLIB_ENCFILE, ENCFILE_CRYPTO);
    }
    const char* path = PathOf(params->objectID);
    EncFile* file;
    const EncFileError error = EncFile_Create(&file, path, params->access, params->openAction,
                                              params->mode, flags, key.get());
    if (error != FILEIO_SUCCESS) {
        return EncFileBEToObjError(error);
    }
    // Nothing stays open: the caller gets an id, not a handle. Closing commits, so its result
    // decides whether the creation succeeded.
    if (EncFile_Close(file) != 0) {
        return EncFileBEErrnoToObjError();
    }
    // The mode given at creation is cut by the process's umask; chmod() sets it in full.
    if (params->applyMode) {
        Posix_Chmod(path, params->mode);
    }
    // The new id is built before the old one is freed, because path points into the old one.
    // Afterwards the id has the prefix even if the caller gave a plain path, as EncFileBEUnlink
    // and EncFileBEExists demand.
    char* objectID = Str_SafeAsprintf(nullptr, "%s%s", prefix, path);
    free(params->objectID);
    params->objectID = objectID;
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBEOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object) {
    const char* path = PathOf(params->objectID);
    EncFile* file = nullptr;
    // Without I/O no key is fetched and file stays NULL, so that path and flags are all the handle
    // knows.
    if ((params->openFlags & OBJ_OPEN_NO_IO) == 0) {
        const OwnedCryptoKey key =
            FirstKey(params->keyRing, "OBJLIB-ENCFILEBE :%s: Failed to get key: %s (%d).\n",
                     "EncFileBEOpen");
        if (key == nullptr) {
            return ObjLib_MakeError(OBJLIB_ENCFILE, ENCFILE_CRYPTO);
        }
        const EncFileError result =
            EncFile_Open(&file, path, params->openFlags, params->openAction, key.get());
        if (result != FILEIO_SUCCESS) {
            const ObjLibError error = EncFileBEToObjError(result);
            Log("OBJLIB-ENCFILEBE : %s: can't open '%s' : %s (%lu).\n", "EncFileBEOpen", path,
                ObjLib_Err2String(error), error);
            return error;
        }
    }
    // The handle and the caller's record share one allocation, freed as one in EncFileBEClose. The
    // handle's size is rounded up to a multiple of 16 to keep the record aligned: 72 bytes would
    // become (72 + 15) & ~15 = 80.
    constexpr size_t size = (sizeof(EncFileBEHandle) + 15) & ~size_t{15};
    auto* handle = static_cast<EncFileBEHandle*>(UtilSafeCalloc0(1, size + recordSize));
    handle->backEnd = &encFileBE;
    handle->record = reinterpret_cast<ObjLibHandleRecord*>(reinterpret_cast<char*>(handle) + size);
    handle->record->object = handle;
    handle->openFlags = params->openFlags;
    handle->file = file;
    handle->path = UtilSafeStrdup0(path);
    handle->lock = MXUser_CreateExclLock("encFileBELock", RANK_LEAF);
    *object = handle;
    return OBJLIB_SUCCESS;
}

// No lock is taken: no other call may be running on the object, which is gone afterwards even when
// an error is returned.
ObjLibError EncFileBEClose(ObjLibObject* object) {
    EncFileBEHandle* handle = Of(object);
    ObjLibError error = OBJLIB_SUCCESS;
    if (handle->file != nullptr) {
        // A commit of its own comes first because it returns a precise error, where closing has
        // only -1 and errno. The file is closed even if this fails, and the first error is the one
        // returned.
        const EncFileError result = EncFile_Commit(handle->file);
        if (result != FILEIO_SUCCESS) {
            error = EncFileBEToObjError(result);
            Log("OBJLIB-ENCFILEBE : %s: could not commit changes to encrypted file '%s' : (%u)\n",
                "EncFileBEClose", handle->path, result);
        }
        if (EncFile_Close(handle->file) != 0) {
            error = error == OBJLIB_SUCCESS ? EncFileBEErrnoToObjError() : error;
            Log("OBJLIB-ENCFILEBE : %s: could not close handle: %lu\n", "EncFileBEClose", error);
        }
    }
    MXUser_DestroyExclLock(handle->lock);
    free(handle->path);
    free(handle);
    return error;
}

uint32_t EncFileBEGetOpenFlags(ObjLibObject* object) {
    return static_cast<uint32_t>(Of(object)->openFlags);
}

// --- Requests

ObjLibError EncFileBEQueue(ObjLibObject* object, const ObjIORequest* request) {
    constexpr const char* caller = "EncFileBEQueue";
    EncFileBEHandle* handle = Of(object);
    if (handle->file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const struct iovec* entry = request->entries;
    // One buffer has to span the whole request, and the transfer is over when this returns.
    // Several buffers are refused, not gathered.
    if (request->completion != nullptr || request->count != 1 ||
        entry->iov_len != request->length) {
        Log("OBJLIB-ENCFILEBE : %s: EncFile backend does not support asynchronous operations\n",
            caller);
        return OBJLIB_INVALID;
    }
    // Held over seek and transfer together; otherwise another thread could move the position
    // between them and the bytes would go to the wrong place.
    const MXUserExclGuard locked(handle->lock);
    // Any position but the wanted one is a failure. An offset of 2^63 or more turns negative in
    // the cast, lands at the start and so doesn't match.
    if (EncFile_Seek(handle->file, static_cast<int64_t>(request->offset), SEEK_SET) !=
        request->offset) {
        const int reason = errno;
        const ObjLibError error = EncFileBEErrnoToObjError();
        Log("OBJLIB-ENCFILEBE : %s: Could not seek to %lu in the file '%s' : %s/%d)\n", caller,
            request->offset, handle->path, Err_Errno2String(reason), reason);
        return error;
    }
    const bool write = request->write != 0;
    uint64_t done;
    // The number of bytes moved isn't passed on: a read that meets the end of the data comes back
    // as the error for FILEIO_END_OF_FILE.
    const EncFileError result =
        write ? EncFile_Write(handle->file, entry->iov_base, entry->iov_len, &done)
              : EncFile_Read(handle->file, entry->iov_base, entry->iov_len, &done);
    const ObjLibError error = EncFileBEToObjError(result);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-ENCFILEBE : %s: Could not %s %lu bytes %s file '%s': %s (%lu).\n", caller,
            write ? "write" : "read", request->length, write ? "to" : "from", handle->path,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError EncFileBEIoctl(ObjLibObject* object, const ObjIoctlRequest* request) {
    EncFileBEHandle* handle = Of(object);
    if (handle->file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    if (request->completion != nullptr) {
        Log("OBJLIB-ENCFILEBE : %s: EncFile backend does not support asynchronous operations\n",
            "EncFileBEIoctl");
        return OBJLIB_INVALID;
    }
    const MXUserExclGuard locked(handle->lock);
    // The command acts on the file underneath, with its enciphered blocks. Results of 0 and above
    // count as success, and the value itself is dropped.
    if (Kernel_Ioctl(EncFile_GetFileIODescriptor(handle->file)->descriptor, request->command,
                     request->data) >= 0) {
        return OBJLIB_SUCCESS;
    }
    const int reason = errno;
    const ObjLibError error = EncFileBEErrnoToObjError();
    Log("OBJLIB-ENCFILEBE : %s: ioctl operation failed on '%s' : %s/%d)\n", "EncFileBEIoctl",
        handle->path, Err_Errno2String(reason), reason);
    return error;
}

ObjLibError EncFileBETruncate(ObjLibObject* object, uint64_t size, uint64_t) {
    EncFileBEHandle* handle = Of(object);
    if (handle->file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const MXUserExclGuard locked(handle->lock);
    if (EncFile_Truncate(handle->file, size)) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = EncFileBEErrnoToObjError();
    Log("OBJLIB-ENCFILEBE : %s: could not truncate the file '%s'.\n", "EncFileBETruncate",
        handle->path);
    return error;
}

ObjLibError EncFileBESync(ObjLibObject* object) {
    EncFileBEHandle* handle = Of(object);
    if (handle->file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const MXUserExclGuard locked(handle->lock);
    // The commit brings what was written into the file, and the sync puts the file on storage; the
    // other way round the newest data would miss the sync. The lock covers both, so no write gets
    // in between.
    const EncFileError committed = EncFile_Commit(handle->file);
    if (committed != FILEIO_SUCCESS) {
        const ObjLibError error = EncFileBEToObjError(committed);
        Log("OBJLIB-ENCFILEBE : %s: could not commit changes to encrypted file '%s' : (%u)\n",
            "EncFileBESync", handle->path, committed);
        return error;
    }
    const ObjLibError error =
        ObjLibFromFileIO(FileIO_Sync(EncFile_GetFileIODescriptor(handle->file)));
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-ENCFILEBE :Failed to sync '%s': %s (%lu).\n", handle->path,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError EncFileBEIsHandleAsync(ObjLibObject*, bool* async) {
    *async = false;
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBEForceSyncMode(ObjLibObject*, bool on) {
    // Requests are finished before EncFileBEQueue returns, so turning this on takes nothing and
    // turning it off is refused.
    return on ? OBJLIB_SUCCESS : OBJLIB_INVALID;
}

// --- Sizes

void ClearOthers(ObjAllocSizeInfo* info) {
    info->others[1] = info->others[2] = info->others[4] = 0;
}

ObjLibError EncFileBEGetAllocSize(ObjLibObject* object, uint32_t, ObjAllocSizeInfo* info) {
    EncFileBEHandle* handle = Of(object);
    if (handle->file == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    ClearOthers(info);
    const MXUserExclGuard locked(handle->lock);
    // The logical size counts the data, the allocated one the storage of the file underneath, with
    // vectors and MACs.
    info->logicalSize = EncFile_GetSize(handle->file);
    const FileIOResult result = FileIO_GetAllocSize(EncFile_GetFileIODescriptor(handle->file),
                                                    nullptr, &info->allocatedSize);
    const ObjLibError error = ObjLibFromFileIO(result);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-ENCFILEBE : %s: could not get size for '%s' : (%u)\n", "EncFileBEGetAllocSize",
            handle->path, result);
    }
    return error;
}

// Without the key nobody knows how much data there is.
ObjLibError EncFileBEGetAllocSizeByPath(const char* objectID, uint32_t, ObjAllocSizeInfo* info) {
    const char* path = EncFileBEParseUri("EncFileBEGetAllocSizeByPath", objectID);
    if (path == nullptr) {
        return OBJLIB_INVALID;
    }
    ClearOthers(info);
    const FileIOResult result = FileIO_GetAllocSizeByPath(path, nullptr, &info->allocatedSize);
    const ObjLibError error = ObjLibFromFileIO(result);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-ENCFILEBE : %s: could not get size for '%s' : %d\n",
            "EncFileBEGetAllocSizeByPath", path, result);
    }
    info->logicalSize = info->allocatedSize;
    return error;
}

ObjLibError EncFileBESetAllocSize(ObjLibObject*, uint64_t, ObjCompletionFn, void*) {
    return OBJLIB_UNSUPPORTED;
}

// Asks for room for the enciphered file, not just the data: for 1048576 bytes that is 1048576 +
// 8256 + 8192 = 1065024. Sizes from INT64_MAX up are passed on unchanged, so the sum can't wrap
// around.
ObjLibError EncFileBESupportsSize(const char* pathOrID, uint64_t size) {
    // What belongs to the blocks takes a 127th of the data, and the header a block.
    const uint64_t length = size < INT64_MAX ? size + size / 127 + 8192 : size;
    return File_SupportsFileSize(PathOf(pathOrID), length) ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

// --- Objects by their ids

ObjLibError EncFileBEGetUniqueID(const char* objectID, char** uniqueID) {
    *uniqueID = UtilSafeStrdup0(PathOf(objectID));
    return OBJLIB_SUCCESS;
}

ObjLibError EncFileBEUnlink(const char* objectID, uint32_t, const char*) {
    const char* path = EncFileBEParseUri("EncFileBEUnlink", objectID);
    if (path == nullptr) {
        return OBJLIB_INVALID;
    }
    // File_Unlink returns the errno value itself, 0 for success, so errno isn't looked at.
    const int reason = File_Unlink(path);
    if (reason == 0) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = ObjLibFromErrno(reason);
    Log("OBJLIB-ENCFILEBE :%s : Failed to unlink the file '%s' : %lu\n", "EncFileBEUnlink", path,
        error);
    return error;
}

bool EncFileBEExists(const char* objectID) {
    const char* path = EncFileBEParseUri("EncFileBEExists", objectID);
    return path != nullptr && File_Exists(path);
}

ObjLibError EncFileBECreateExtParams(const char*, DDB* extraKeys, ObjExtParams* params) {
    if (params == nullptr) {
        return OBJLIB_INVALID;
    }
    // EncFileBECreate looks up these two names; other extra keys are dropped without an error.
    // Values are copied as they are, so "false" arrives there and is read as not set.
    for (const char* name : {"encfile.compressed", "encfile.nosha"}) {
        const Owned<char> value(extraKeys == nullptr ? nullptr : DDBGet(extraKeys, name));
        if (value != nullptr) {
            DDBSet(params->keys, name, "%s", value.get());
        }
    }
    return OBJLIB_SUCCESS;
}

// Files have no policy; none is accepted so that callers need not ask.
ObjLibError EncFileBESetExtParams(const char*, uint32_t mask, ObjExtParams* values, void*,
                                  ObjPolicyCompletion*, MsgList**) {
    // The mask must be exactly 1, for the policy alone: with another bit set the call is refused
    // even if the policy is empty.
    return mask == 1 && (values->policy == nullptr || *values->policy == '\0') ? OBJLIB_SUCCESS
                                                                               : OBJLIB_UNSUPPORTED;
}

const char* EncFileBEErr2MsgString(uint64_t code) {
    return EncFile_MsgError(static_cast<EncFileError>(code));
}

}  // namespace

// The functions above have internal linkage and are reached through this table. Designated
// initializers must follow the order in which the interface declares its members.
const ObjLibBEInterface encFileBEInterface = {
    .Create = EncFileBECreate,
    .Open = EncFileBEOpen,
    .Close = EncFileBEClose,
    .GetOpenFlags = EncFileBEGetOpenFlags,
    .GetUniqueID = EncFileBEGetUniqueID,
    .Unlink = EncFileBEUnlink,
    .Queue = EncFileBEQueue,
    .Ioctl = EncFileBEIoctl,
    .Truncate = EncFileBETruncate,
    .GetAllocSize = EncFileBEGetAllocSize,
    .GetAllocSizeByPath = EncFileBEGetAllocSizeByPath,
    .SetAllocSize = EncFileBESetAllocSize,
    .SupportsSize = EncFileBESupportsSize,
    .IsHandleAsync = EncFileBEIsHandleAsync,
    .Sync = EncFileBESync,
    .ForceSyncMode = EncFileBEForceSyncMode,
    .Exists = EncFileBEExists,
    .CreateExtParams = EncFileBECreateExtParams,
    .SetExtParams = EncFileBESetExtParams,
    .Err2MsgString = EncFileBEErr2MsgString,
};
