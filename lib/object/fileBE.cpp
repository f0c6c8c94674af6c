// The back end of plain files: an object is the file at its id, read and written through an I/O
// manager. It keeps no state outside its open objects and takes no lock.
#include <errno.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/owned.h"
#include "base/poolCtx.h"
#include "base/util.h"
#include "io/aioMgrInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileVolume.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "object/plainFileInt.h"
#include "platform/log.h"
#include "system/posix.h"
#include "system/preference.h"

namespace {

struct FileBEHandle : ObjLibObject {
    uint32_t openFlags;
    AIOHandle* io;  // NULL for an object opened without I/O
    char* path;
    PoolCtx wrappers;
};

struct Wrapper {
    ObjCompletionFn completion;
    void* clientData;
};

FileBEHandle* Of(ObjLibObject* object) {
    return static_cast<FileBEHandle*>(object);
}

ObjLibError FileBEAIOErrorToObjError(AIOMgrError error) {
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return OBJLIB_SUCCESS;
        case AIOMGR_ERRNO:
            return ObjLib_MakeError(OBJLIB_ERRNO, AIOMgr_ErrorCode(error));
        case AIOMGR_FILEIO:
            return ObjLibFromFileIO(static_cast<FileIOResult>(AIOMgr_ErrorCode(error)));
        case AIOMGR_END_OF_FILE:
            return OBJLIB_READ_EOF;
        case AIOMGR_UNSUPPORTED:
            return OBJLIB_UNSUPPORTED;
        default:
            return ObjLib_MakeError(OBJLIB_AIOMGR, error);
    }
}

void FileBEIoDone(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error) {
    const Wrapper wrapper = *static_cast<Wrapper*>(clientData);
    // First, so that the completion may queue the next request with it.
    PoolCtx_Release(clientData);
    wrapper.completion(wrapper.clientData, token, bytes, FileBEAIOErrorToObjError(error));
}

// Calls `submit` with the completion and client data for the I/O manager, and takes the wrapper
// back when no completion will follow. What fails goes to `log`.
template <typename Submit, typename LogFailure>
ObjLibError WithCompletion(FileBEHandle* handle, ObjCompletionFn completion, void* clientData,
                           const Submit& submit, const LogFailure& log) {
    Wrapper* wrapper = nullptr;
    if (completion != nullptr) {
        wrapper = static_cast<Wrapper*>(PoolCtx_Get(&handle->wrappers));
        *wrapper = {completion, clientData};
    }
    const AIOMgrError error = submit(wrapper == nullptr ? nullptr : FileBEIoDone, wrapper);
    if (error == AIOMGR_ASYNC) {
        return OBJLIB_QUEUED;
    }
    PoolCtx_Release(wrapper);
    if (AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
        log(error);
    }
    return FileBEAIOErrorToObjError(error);
}

ObjLibError FileBECreate(ObjCreateParams* params) {
    if (params->extParams->backEndText != nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    FileIOResult result = FileIO_Create(&file, params->objectID, params->access,
                                        static_cast<FileIOOpenAction>(params->openAction),
                                        static_cast<int>(params->mode));
    if (result != FILEIO_SUCCESS) {
        const ObjLibError error = ObjLibFromFileIO(result);
        Log("OBJLIB-FILEBE : Error creating file '%s': %d (%s).\n", params->objectID, result,
            FileIO_ErrorEnglish(result));
        return error;
    }
    ObjLibError error = OBJLIB_SUCCESS;
    result = FileIO_Close(&file);
    if (result != FILEIO_SUCCESS) {
        error = ObjLibFromFileIO(result);
        Log("OBJLIB-FILEBE : Failed to close the file '%s' (%d)\n", params->objectID, result);
    }
    if (params->applyMode) {
        Posix_Chmod(params->objectID, params->mode);
    }
    return error;
}

ObjLibError FileBEOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object) {
    AIOHandle* io = nullptr;
    uint32_t flags = 0;
    if ((params->openFlags & OBJ_OPEN_NO_IO) == 0) {
        AIOMgrError result =
            AIOMgr_OpenWithRetry(&io, params->objectID, params->openFlags, params->openAction,
                                 params->ioManager, params->lockRetries);
        ObjLibError error = FileBEAIOErrorToObjError(result);
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-FILEBE : %s: can't open '%s' : %s (%lu).\n", "FileBEOpen", params->objectID,
                ObjLib_Err2String(error), error);
            return error;
        }
        result = AIOMgr_GetFlags(io, &flags);
        error = FileBEAIOErrorToObjError(result);
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-FILEBE : %s: can't get the open flags '%s' : %s (%lu).\n", "FileBEOpen",
                params->objectID, ObjLib_Err2String(error), error);
            AIOMgr_Close(io);
            return error;
        }
    }
    constexpr size_t size = (sizeof(FileBEHandle) + 15) & ~size_t{15};
    auto* handle = static_cast<FileBEHandle*>(UtilSafeCalloc0(1, size + recordSize));
    handle->backEnd = &fileBE;
    handle->record = reinterpret_cast<ObjLibHandleRecord*>(reinterpret_cast<char*>(handle) + size);
    handle->record->object = handle;
    handle->openFlags = flags == 0 ? params->openFlags : flags;
    handle->io = io;
    handle->path = UtilSafeStrdup0(params->objectID);
    PoolCtx_Init(&handle->wrappers, sizeof(Wrapper));
    *object = handle;
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEClose(ObjLibObject* object) {
    FileBEHandle* handle = Of(object);
    ObjLibError error = OBJLIB_SUCCESS;
    if (handle->io != nullptr) {
        error = FileBEAIOErrorToObjError(AIOMgr_Close(handle->io));
        if (error != OBJLIB_SUCCESS) {
            Log("OBJLIB-FILEBE : %s: could not close handle: %lu\n", "FileBEClose", error);
        }
    }
    PoolCtx_FreeAll(&handle->wrappers);
    free(handle->path);
    free(handle);
    return error;
}

uint32_t FileBEGetOpenFlags(ObjLibObject* object) {
    return Of(object)->openFlags;
}

ObjLibError FileBEGetUniqueID(const char* objectID, char** uniqueID) {
    *uniqueID = File_FullPath(objectID);
    return *uniqueID == nullptr ? ObjLibFromErrno(ENOENT) : OBJLIB_SUCCESS;
}

ObjLibError FileBEUnlink(const char* objectID, uint32_t, const char*) {
    const int32_t wait = Preference_GetLong(2000, "file.WaitMilliSec");
    const int error = File_UnlinkRetry(objectID, static_cast<uint32_t>(std::max(wait, 0)));
    if (error != 0) {
        Log("OBJLIB-FILEBE :%s : Failed to unlink the file '%s' : %u\n", "FileBEUnlink", objectID,
            error);
    }
    return error == 0 ? OBJLIB_SUCCESS : ObjLibFromErrno(error);
}

ObjLibError FileBEQueue(ObjLibObject* object, const ObjIORequest* request) {
    FileBEHandle* handle = Of(object);
    return WithCompletion(
        handle, request->completion, request->clientData,
        [&](AIOMgrCmplFn completion, void* clientData) {
            return AIOMgr_Queue(handle->io, request->entries, request->count, request->write != 0,
                                request->offset, request->length, request->token, completion,
                                clientData);
        },
        [&](AIOMgrError error) {
            Log("OBJLIB-FILEBE : %s: could not queue the operation on '%s' : %s (%lu)\n",
                "FileBEQueue", handle->path, AIOMgr_Err2String(error), error);
        });
}

ObjLibError FileBEIoctl(ObjLibObject* object, const ObjIoctlRequest* request) {
    FileBEHandle* handle = Of(object);
    const auto command = static_cast<int32_t>(request->command);
    return WithCompletion(
        handle, request->completion, request->clientData,
        [&](AIOMgrCmplFn completion, void* clientData) {
            return AIOMgr_PosixIoctl(handle->io, command, reinterpret_cast<uint64_t>(request->data),
                                     request->token, completion, clientData);
        },
        [&](AIOMgrError error) {
            Log("OBJLIB-FILEBE : %s: ioctl operation %s(%d) failed on '%s' : %s (%lu)\n",
                "FileBEIoctl", ObjLibIoctlCmdToString(command), command, handle->path,
                AIOMgr_Err2String(error), error);
        });
}

uint64_t FileBEWait(ObjLibObject* object, uint32_t, uint64_t) {
    return AIOMgr_Wait(Of(object)->io);
}

ObjLibError FileBETruncate(ObjLibObject* object, uint64_t size, uint64_t) {
    const AIOMgrError error = AIOMgr_Truncate(Of(object)->io, size);
    if (error != AIOMGR_SUCCESS) {
        Log("OBJLIB-FILEBE : %s: could not truncate the file '%s' : (%lu)\n", "FileBETruncate",
            Of(object)->path, error);
    }
    return FileBEAIOErrorToObjError(error);
}

// The other words are cleared but for two, which other back ends fill in on top of this.
void ClearOthers(ObjAllocSizeInfo* info) {
    info->others[1] = info->others[2] = info->others[4] = 0;
}

ObjLibError FileBEGetAllocSize(ObjLibObject* object, uint32_t, ObjAllocSizeInfo* info) {
    const AIOMgrError error =
        AIOMgr_GetAllocSize(Of(object)->io, &info->logicalSize, &info->allocatedSize);
    if (error != AIOMGR_SUCCESS) {
        Log("OBJLIB-FILEBE : %s: could not get size for '%s' : (%lu)\n", "FileBEGetAllocSize",
            Of(object)->path, error);
    }
    ClearOthers(info);
    return FileBEAIOErrorToObjError(error);
}

ObjLibError FileBEGetAllocSizeByPath(const char* objectID, uint32_t, ObjAllocSizeInfo* info) {
    const FileIOResult result =
        FileIO_GetAllocSizeByPath(objectID, &info->logicalSize, &info->allocatedSize);
    const ObjLibError error = ObjLibFromFileIO(result);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-FILEBE : %s: could not get size for '%s' : %d\n", "FileBEGetAllocSizeByPath",
            objectID, result);
    }
    ClearOthers(info);
    return error;
}

ObjLibError FileBESetAllocSize(ObjLibObject* object, uint64_t size, ObjCompletionFn completion,
                               void* clientData) {
    FileBEHandle* handle = Of(object);
    return WithCompletion(
        handle, completion, clientData,
        [&](AIOMgrCmplFn done, void* data) {
            return AIOMgr_SetAllocSize(handle->io, size, done, data);
        },
        [](AIOMgrError error) {
            Log("OBJLIB-FILEBE : %s: could not set alloc size (%lu)\n", "FileBESetAllocSize",
                error);
        });
}

ObjLibError FileBESupportsSize(const char* path, uint64_t size) {
    return File_SupportsFileSize(path, size) ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

ObjLibError FileBEIsHandleAsync(ObjLibObject* object, bool* async) {
    *async = AIOMgr_IsHandleAsync(Of(object)->io);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBESync(ObjLibObject* object) {
    const ObjLibError error = FileBEAIOErrorToObjError(AIOMgr_Sync(Of(object)->io));
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-FILEBE :Failed to sync '%s': %s (%lu).\n", Of(object)->path,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError FileBEForceSyncMode(ObjLibObject* object, bool on) {
    AIOMgr_ForceSyncMode(Of(object)->io, on);
    return OBJLIB_SUCCESS;
}

bool FileBEExists(const char* objectID) {
    return File_Exists(objectID);
}

// Files have no policy; one alone is accepted so that callers need not ask.
ObjLibError FileBESetExtParams(const char*, uint32_t mask, ObjExtParams*, void*,
                               ObjPolicyCompletion*, MsgList**) {
    return mask == 1 ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

ObjLibError FileBECreateIODevice(const char* objectID, ObjClass, char** device) {
    *device = UtilSafeStrdup0(objectID);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEDestroyIODevice(const char*) {
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEGetBlockSizes(ObjLibObject* object, uint32_t sizes[3]) {
    GarnAttributes* found = nullptr;
    if (File_GetGarnAttributes(Of(object)->path, &found) < 0) {
        Log("OBJLIB-FILEBE :Failed to get block sizes '%s': %s (%lu).\n", Of(object)->path,
            ObjLib_Err2String(OBJLIB_UNKNOWN), OBJLIB_UNKNOWN);
        return OBJLIB_UNKNOWN;
    }
    const Owned<GarnAttributes> attributes(found);
    sizes[0] = attributes->physicalSectorSize;
    sizes[1] = attributes->logicalSectorSize;
    sizes[2] = static_cast<uint32_t>(attributes->fileBlockSize);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEGetMaxSizeInfo(const char* path, uint64_t* maxObjectSize, uint64_t* maxCapacity) {
    constexpr uint64_t twoTiB = uint64_t{2} << 40;
    constexpr uint64_t lastOfSmall = twoTiB - 512;
    if (!File_GetMaxFileSize(path, maxObjectSize)) {
        return OBJLIB_UNKNOWN;
    }
    // Above 2 TiB a hundredth is kept for what a disk holds beside its data.
    *maxCapacity = *maxObjectSize > twoTiB ? std::max(*maxObjectSize * 100 / 101, lastOfSmall)
                                           : std::min(*maxObjectSize, lastOfSmall);
    return OBJLIB_SUCCESS;
}

ObjLibError FileBEGetPosixFD(ObjLibObject* object, int32_t* descriptor) {
    *descriptor = -1;
    return Of(object)->io == nullptr
               ? OBJLIB_SUCCESS
               : FileBEAIOErrorToObjError(AIOMgr_GetFD(Of(object)->io, descriptor));
}

}  // namespace

ObjLibObject* ObjLibPlainFile(ObjHandle handle) {
    const ObjLibUse use(handle);
    return use.error() == OBJLIB_SUCCESS && use.interface() == &fileBEInterface &&
                   AIOMgrIsBuiltIn(Of(use.object())->io)
               ? use.object()
               : nullptr;
}

ObjLibError ObjLibPlainTransfer(ObjLibObject* file, const ObjIORequest* request) {
    const AIOMgrError error =
        AIOMgr_Queue(Of(file)->io, request->entries, request->count, request->write != 0,
                     request->offset, request->length, 0, nullptr, nullptr);
    if (error == AIOMGR_SUCCESS) {
        return OBJLIB_SUCCESS;
    }
    Log("OBJLIB-FILEBE : %s: could not transfer data of '%s' : %s (%lu)\n", __func__,
        Of(file)->path, AIOMgr_Err2String(error), error);
    return FileBEAIOErrorToObjError(error);
}

AIOHandle* ObjLibPlainIO(ObjLibObject* file) {
    return Of(file)->io;
}

const ObjLibBEInterface fileBEInterface = {
    .Create = FileBECreate,
    .Open = FileBEOpen,
    .Close = FileBEClose,
    .GetOpenFlags = FileBEGetOpenFlags,
    .GetUniqueID = FileBEGetUniqueID,
    .Unlink = FileBEUnlink,
    .Queue = FileBEQueue,
    .Ioctl = FileBEIoctl,
    .Wait = FileBEWait,
    .Truncate = FileBETruncate,
    .GetAllocSize = FileBEGetAllocSize,
    .GetAllocSizeByPath = FileBEGetAllocSizeByPath,
    .SetAllocSize = FileBESetAllocSize,
    .SupportsSize = FileBESupportsSize,
    .IsHandleAsync = FileBEIsHandleAsync,
    .Sync = FileBESync,
    .ForceSyncMode = FileBEForceSyncMode,
    .Exists = FileBEExists,
    .SetExtParams = FileBESetExtParams,
    .CreateIODevice = FileBECreateIODevice,
    .DestroyIODevice = FileBEDestroyIODevice,
    .GetBlockSizes = FileBEGetBlockSizes,
    .GetMaxSizeInfo = FileBEGetMaxSizeInfo,
    .GetPosixFD = FileBEGetPosixFD,
};
