// The back end of persistent memory: objects in a store of the hypervisor's kernel, which knows
// them by a UUID.
//
// A file in the file system names each object. Beside it lies a lock file, which is held while the
// object is open or being deleted. Data is read and written through a device that exists only while
// the object is open.
#include <cerrno>
#include <cstring>
#include <string>

#include "base/bitVector.h"
#include "base/escape.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/aioMgr.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"
#include "system/mlbStatus.h"
#include "system/utilSleep.h"

namespace {

constexpr char prefix[] = "pmem://";
constexpr char pathKey[] = "pmem.objpath";
constexpr char deviceClass[] = "PMemDisk";
constexpr char deviceFolder[] = "/garn/devices/PMemDisk/";
constexpr size_t uuidSize = 73;
constexpr int nodeAttempts = 6;
constexpr int createAttempts = 6;
constexpr uint32_t busyPause = 300000;  // microseconds

// Flags of ObjLib_Unlink.
constexpr uint32_t unlinkLockFile = 0x1;
constexpr uint32_t unlinkLocked = 0x2;  // the caller has the lock

struct PmemObjHandle : ObjLibObject {
    char* uuid;
    uint32_t openFlags;
    AIOHandle* io;  // NULL for an object opened without I/O
    FileIODescriptor lock;
};

PmemObjHandle* Of(ObjLibObject* object) {
    return static_cast<PmemObjHandle*>(object);
}

bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Calls the kernel; what fails is logged with the object's name.
template <typename... Arguments>
ObjLibError AskKernel(const char* what, const char* name, KernelSyscallNumber call,
                      Arguments... arguments) {
    const MLB_ReturnStatus status = Kernel_Syscall(call, arguments...);
    if (status == MLB_OK) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = ObjLibFromErrno(MLB_ReturnStatusToErrno(status));
    Log("OBJLIB-PMEMOBJ: Failed to %s '%s': %s\n", what, name, MLB_ReturnStatusToString(status));
    return ObjLib_ErrorCode(error) != 0 ? error : OBJLIB_SUCCESS;
}

ObjLibError FromAIO(AIOMgrError error) {
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return OBJLIB_SUCCESS;
        case AIOMGR_ERRNO:
            return ObjLibFromErrno(static_cast<int>(AIOMgr_ErrorCode(error)));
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

// --- Ids and names

// The UUID in an id. It becomes a part of paths, so nothing else may be in it.
ObjLibError PmemObjParseUri(const char* objectID, Owned<char>* uuid) {
    const size_t length = strlen(prefix);
    if (objectID != nullptr && strncmp(objectID, prefix, length) == 0) {
        const char* text = objectID + length;
        uuid->reset(Escape_Undo('|', text, strcspn(text, " \t"), nullptr));
    }
    if (*uuid == nullptr || **uuid == '\0' || strlen(uuid->get()) >= uuidSize ||
        strchr(uuid->get(), '/') != nullptr) {
        Log("OBJLIB-PMEMOBJ: Could not parse the object uri '%s'.\n",
            objectID != nullptr ? objectID : "");
        return OBJLIB_INVALID;
    }
    return OBJLIB_SUCCESS;
}

std::string LockFileOf(const char* folder, const char* uuid) {
    return std::string(folder) + "/." + uuid + ".lck";
}

std::string DeviceOf(const char* uuid) {
    return std::string(deviceFolder) + uuid;
}

// --- Locks and devices

// Opens the object's lock file, which is made when it is missing.
FileIOResult OpenLockFile(const char* path, uint32_t access, FileIODescriptor* lock) {
    FileIOResult result = FileIO_Open(lock, path, access, FILEIO_OPEN);
    for (int i = 0; result == FILEIO_NOT_FOUND && i < createAttempts; i++) {
        result = FileIO_Create(lock, path, access, FILEIO_OPEN_CREATE_NEW, 0600);
        if (result == FILEIO_EXISTS) {  // somebody else was first
            result = FileIO_Open(lock, path, access, FILEIO_OPEN);
        }
    }
    return result;
}

ObjLibError PmemObjLock(const char* folder, const char* uuid, uint32_t access, uint32_t retries,
                        FileIODescriptor* lock) {
    FileIO_Invalidate(lock);
    const std::string path = LockFileOf(folder, uuid);
    FileIOResult result = OpenLockFile(path.c_str(), access, lock);
    for (; result == FILEIO_LOCK_FAILED && retries > 0; retries--) {
        Log("OBJLIB-PMEMOBJ: Object '%s' locked, retrying\n", uuid);
        Util_Usleep(busyPause);
        result = OpenLockFile(path.c_str(), access, lock);
    }
    const ObjLibError error = ObjLibFromFileIO(result);
    if (Failed(error)) {
        Log("OBJLIB-PMEMOBJ: %s: Could not lock object '%s': %s (%d).\n", __func__, uuid,
            FileIO_ErrorEnglish(result), result);
    }
    return error;
}

ObjLibError CreateNode(const char* uuid) {
    KernelPmemNodeRequest request = {};
    Str_Strcpy(request.name, uuid, sizeof request.name);
    Str_Strcpy(request.object, uuid, sizeof request.object);
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAKE_NODE, deviceClass, &request);
    if (status == MLB_OK || status == MLB_EXISTS) {
        return OBJLIB_SUCCESS;
    }
    Log("OBJLIB-PMEMOBJ: %s: could not make FDS node for object '%s': '%s'.\n", __func__, uuid,
        MLB_ReturnStatusToString(status));
    return ObjLibFromErrno(MLB_ReturnStatusToErrno(status));
}

// The device can go between its making and its opening, when another user of it closes.
ObjLibError OpenDevice(const ObjOpenParams* params, const char* uuid, AIOHandle** io) {
    const std::string device = DeviceOf(uuid);
    const AIOMgrError notFound = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NOT_FOUND);
    AIOMgrError result = notFound;
    for (int i = 0; i < nodeAttempts && result == notFound; i++) {
        const ObjLibError error = CreateNode(uuid);
        if (Failed(error)) {
            return error;
        }
        result = AIOMgr_OpenWithRetry(io, device.c_str(),
                                      params->openFlags | FILEIO_OPEN_ACCESS_UNBUFFERED,
                                      params->openAction != 0 ? FILEIO_OPEN_TRUNCATE : FILEIO_OPEN,
                                      params->ioManager, params->lockRetries);
    }
    const ObjLibError error = FromAIO(result);
    if (Failed(error)) {
        Log("OBJLIB-PMEMOBJ: %s: can't open '%s' : %s (%lu).\n", __func__, device.c_str(),
            ObjLib_Err2String(error), error);
        File_UnlinkIfExists(device.c_str());
    }
    return error;
}

// --- Creating and deleting

ObjLibError PmemObjCreate(ObjCreateParams* params) {
    const ObjExtParams* ext = params->extParams;
    if (ext->allocType < OBJ_ALLOC_THICK || ext->allocType > OBJ_ALLOC_THIN) {
        Log("OBJLIB-PMEMOBJ: %s: Invalid allocation type: %d\n", __func__, ext->allocType);
        return OBJLIB_INVALID;
    }
    if (ext->backEndText != nullptr) {  // an object that is there already
        free(params->objectID);
        params->objectID = UtilSafeStrdup0(ext->backEndText);
        return OBJLIB_SUCCESS;
    }
    const Owned<char> path(ext->keys != nullptr ? DDBGet(ext->keys, pathKey) : nullptr);
    const Owned<char> full(path != nullptr ? File_FullPath(path.get()) : nullptr);
    if (full == nullptr) {
        Log("OBJLIB-PMEMOBJ: %s: No object path specified.\n", __func__);
        return OBJLIB_INVALID;
    }
    char uuid[uuidSize] = {};
    const ObjLibError error = AskKernel("create the object of", full.get(), SYSCALL_PMEM_CREATE,
                                        full.get(), params->size, uuid, sizeof uuid);
    if (Failed(error)) {
        return error;
    }
    uuid[sizeof uuid - 1] = '\0';
    // Without it the first open makes the lock file.
    char* text = nullptr;
    File_GetPathName(full.get(), &text, nullptr);
    const Owned<char> folder(text);
    FileIODescriptor lock;
    FileIO_Invalidate(&lock);
    if (FileIO_Create(&lock, LockFileOf(folder.get(), uuid).c_str(), 0, FILEIO_OPEN_CREATE_NEW,
                      0600) == FILEIO_SUCCESS) {
        FileIO_Close(&lock);
    }
    free(params->objectID);
    params->objectID = Str_SafeAsprintf(nullptr, "%s%s", prefix, uuid);
    return OBJLIB_SUCCESS;
}

ObjLibError PmemObjCreateFinalize(const char* objectID, void* argument) {
    const auto* ext = static_cast<const ObjExtParams*>(argument);
    Owned<char> uuid;
    if (ext != nullptr && ext->backEndText != nullptr) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = PmemObjParseUri(objectID, &uuid);
    return Failed(error)
               ? error
               : AskKernel("finalize the object", uuid.get(), SYSCALL_PMEM_FINALIZE, uuid.get());
}

ObjLibError PmemObjUnlink(const char* objectID, uint32_t flags, const char* folder) {
    Owned<char> uuid;
    ObjLibError error = PmemObjParseUri(objectID, &uuid);
    if (Failed(error)) {
        return error;
    }
    FileIODescriptor lock;
    FileIO_Invalidate(&lock);
    if ((flags & unlinkLocked) == 0 && folder != nullptr) {
        error = PmemObjLock(folder, uuid.get(),
                            FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_MANDATORY_LOCK, 0, &lock);
        if (Failed(error)) {
            return error;
        }
    }
    error = AskKernel("delete the object", uuid.get(), SYSCALL_PMEM_REMOVE, uuid.get());
    if (!FileIO_IsValid(&lock)) {
        return error;
    }
    if (Failed(error) && (flags & unlinkLockFile) == 0) {
        FileIO_Close(&lock);
        return error;
    }
    const ObjLibError lockError = ObjLibFromFileIO(FileIO_CloseAndUnlink(&lock));
    return Failed(error) ? error : lockError;
}

// --- Opening and closing

ObjLibError PmemObjOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object) {
    Owned<char> uuid;
    ObjLibError error = PmemObjParseUri(params->objectID, &uuid);
    FileIODescriptor lock;
    FileIO_Invalidate(&lock);
    AIOHandle* io = nullptr;
    uint32_t flags = 0;
    if (!Failed(error) && (params->openFlags & OBJ_OPEN_NO_IO) == 0) {
        error = params->basePath != nullptr
                    ? PmemObjLock(params->basePath, uuid.get(), params->openFlags,
                                  params->lockRetries, &lock)
                    : static_cast<ObjLibError>(OBJLIB_INVALID);
        if (!Failed(error)) {
            error = OpenDevice(params, uuid.get(), &io);
        }
        if (!Failed(error)) {
            error = FromAIO(AIOMgr_GetFlags(io, &flags));
        }
    }
    if (Failed(error)) {
        if (io != nullptr) {
            AIOMgr_Close(io);
            File_UnlinkIfExists(DeviceOf(uuid.get()).c_str());
        }
        FileIO_Close(&lock);
        return error;
    }
    constexpr size_t size = (sizeof(PmemObjHandle) + 15) & ~size_t{15};
    auto* handle = static_cast<PmemObjHandle*>(UtilSafeCalloc0(1, size + recordSize));
    handle->backEnd = &pmemObjBE;
    handle->record = reinterpret_cast<ObjLibHandleRecord*>(reinterpret_cast<char*>(handle) + size);
    handle->record->object = handle;
    handle->uuid = uuid.release();
    handle->openFlags = flags != 0 ? flags : params->openFlags;
    handle->io = io;
    handle->lock = lock;
    *object = handle;
    return OBJLIB_SUCCESS;
}

ObjLibError PmemObjClose(ObjLibObject* object) {
    PmemObjHandle* handle = Of(object);
    ObjLibError error = OBJLIB_SUCCESS;
    if (handle->io != nullptr) {
        error = FromAIO(AIOMgr_Close(handle->io));
        File_UnlinkIfExists(DeviceOf(handle->uuid).c_str());
        FileIO_Close(&handle->lock);
    }
    free(handle->uuid);
    free(handle);
    return error;
}

uint32_t PmemObjGetOpenFlags(ObjLibObject* object) {
    return Of(object)->openFlags;
}

// --- Requests

struct Wrapper {
    ObjCompletionFn completion;
    void* clientData;
};

void PmemObjIoDone(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error) {
    const Wrapper wrapper = *static_cast<Wrapper*>(clientData);
    delete static_cast<Wrapper*>(clientData);
    wrapper.completion(wrapper.clientData, token, bytes, FromAIO(error));
}

// Calls `submit` with the completion and client data for the I/O manager.
template <typename Submit>
ObjLibError WithCompletion(PmemObjHandle* handle, ObjCompletionFn completion, void* clientData,
                           Submit submit) {
    if (handle->io == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    Wrapper* wrapper = completion != nullptr ? new Wrapper{completion, clientData} : nullptr;
    const AIOMgrError error = submit(wrapper != nullptr ? PmemObjIoDone : nullptr, wrapper);
    if (error == AIOMGR_ASYNC) {
        return OBJLIB_QUEUED;
    }
    delete wrapper;
    if (AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
        Log("OBJLIB-PMEMOBJ: queue failed on object %s : %s (0x%lx)\n", handle->uuid,
            AIOMgr_Err2String(error), error);
    }
    return FromAIO(error);
}

ObjLibError PmemObjQueue(ObjLibObject* object, const ObjIORequest* request) {
    PmemObjHandle* handle = Of(object);
    return WithCompletion(handle, request->completion, request->clientData,
                          [&](AIOMgrCmplFn completion, void* clientData) {
                              return AIOMgr_Queue(handle->io, request->entries, request->count,
                                                  request->write != 0, request->offset,
                                                  request->length, request->token, completion,
                                                  clientData);
                          });
}

ObjLibError PmemObjIoctl(ObjLibObject* object, const ObjIoctlRequest* request) {
    PmemObjHandle* handle = Of(object);
    if (request->command == IOCTLCMD_GARN_SET_FILE_LENGTH) {  // objects have their size
        if (request->completion == nullptr) {
            return OBJLIB_SUCCESS;
        }
        request->completion(request->clientData, request->token, 0, OBJLIB_SUCCESS);
        return OBJLIB_PENDING;
    }
    return WithCompletion(handle, request->completion, request->clientData,
                          [&](AIOMgrCmplFn completion, void* clientData) {
                              return AIOMgr_PosixIoctl(handle->io,
                                                       static_cast<int32_t>(request->command),
                                                       reinterpret_cast<uint64_t>(request->data),
                                                       request->token, completion, clientData);
                          });
}

uint64_t PmemObjWait(ObjLibObject* object, uint32_t, uint64_t) {
    return Of(object)->io != nullptr && AIOMgr_Wait(Of(object)->io) ? 1 : 0;
}

ObjLibError PmemObjSync(ObjLibObject*) {
    return OBJLIB_SUCCESS;
}

// --- Sizes and allocation

ObjLibError Resize(const char* uuid, uint64_t size) {
    return AskKernel("resize the object", uuid, SYSCALL_PMEM_RESIZE, uuid, size);
}

ObjLibError GetSizes(const char* uuid, ObjAllocSizeInfo* info) {
    info->others[1] = info->others[2] = info->others[4] = 0;
    return AskKernel("get size info for the object", uuid, SYSCALL_PMEM_GET_SIZES, uuid,
                     &info->logicalSize, &info->allocatedSize);
}

ObjLibError PmemObjTruncate(ObjLibObject* object, uint64_t size, uint64_t) {
    return Resize(Of(object)->uuid, size);
}

ObjLibError PmemObjTruncateByObjID(const char* objectID, uint64_t size, ObjClass, uint64_t) {
    Owned<char> uuid;
    const ObjLibError error = PmemObjParseUri(objectID, &uuid);
    return Failed(error) ? error : Resize(uuid.get(), size);
}

ObjLibError PmemObjGetAllocSize(ObjLibObject* object, uint32_t, ObjAllocSizeInfo* info) {
    return GetSizes(Of(object)->uuid, info);
}

ObjLibError PmemObjGetAllocSizeByPath(const char* objectID, uint32_t, ObjAllocSizeInfo* info) {
    Owned<char> uuid;
    const ObjLibError error = PmemObjParseUri(objectID, &uuid);
    return Failed(error) ? error : GetSizes(uuid.get(), info);
}

ObjLibError PmemObjGetMaxSizeInfo(const char* path, uint64_t* maxObjectSize,
                                  uint64_t* maxCapacity) {
    uint64_t record[16] = {};
    const ObjLibError error =
        AskKernel("get max size info of", path, SYSCALL_PMEM_GET_MAXIMUM_SIZE, record);
    *maxObjectSize = *maxCapacity = record[0];
    return error;
}

ObjLibError PmemObjSupportsSize(const char* path, uint64_t size) {
    uint64_t most = 0;
    const ObjLibError error = PmemObjGetMaxSizeInfo(path, &most, &most);
    return Failed(error) || size <= most ? error : OBJLIB_UNSUPPORTED;
}

ObjLibError PmemObjGetAllocatedBitmap(ObjLibObject* object, uint64_t offset, uint64_t length,
                                      uint64_t chunkSize, void* bits, uint64_t) {
    const char* uuid = Of(object)->uuid;
    return AskKernel("get the allocated bitmap for the object", uuid, SYSCALL_PMEM_GET_ALLOCATED,
                     uuid, offset, length, chunkSize, bits,
                     static_cast<BitVector*>(bits)->numWords);
}

ObjLibError PmemObjDiffAllocatedChunksBV(ObjLibObject* object, ObjLibObject* base, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bits) {
    if (base == nullptr) {
        return PmemObjGetAllocatedBitmap(object, offset, length, chunkSize, bits, 0);
    }
    struct __attribute__((packed)) {
        void* bits;
        uint32_t numWords;
    } vectors[2];
    vectors[0] = vectors[1] = {bits, static_cast<BitVector*>(bits)->numWords};
    const char* uuid = Of(object)->uuid;
    return AskKernel("get the DiffAllocated bitmap for the object", uuid,
                     SYSCALL_PMEM_GET_DIFFERENCE, uuid, Of(base)->uuid, offset, length, chunkSize,
                     vectors);
}

// --- Ids, parameters and devices

ObjLibError PmemObjGetUniqueID(const char* objectID, char** uniqueID) {
    Owned<char> uuid;
    const ObjLibError error = PmemObjParseUri(objectID, &uuid);
    *uniqueID = uuid.release();
    return error;
}

bool PmemObjExists(const char* objectID) {
    Owned<char> uuid;
    uint8_t exists = 0;
    return !Failed(PmemObjParseUri(objectID, &uuid)) &&
           !Failed(AskKernel("check the existence of the object", uuid.get(), SYSCALL_PMEM_EXISTS,
                             uuid.get(), &exists)) &&
           exists != 0;
}

void CopyPath(const DDB* source, ObjExtParams* destination) {
    const Owned<char> path(source != nullptr ? DDBGet(source, pathKey) : nullptr);
    if (path != nullptr) {
        DDBSet(destination->keys, pathKey, "%s", path.get());
    }
}

ObjLibError PmemObjCreateExtParams(const char* path, DDB* extraKeys, ObjExtParams* params) {
    if (path != nullptr) {
        DDBSet(params->keys, pathKey, "%s", path);
    } else {
        CopyPath(extraKeys, params);
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PmemObjGetExtParams(const char* objectID, uint64_t basePath, ObjExtParams* params) {
    if (objectID == nullptr || params == nullptr || params->keys == nullptr) {
        return OBJLIB_INVALID;
    }
    params->allocType = OBJ_ALLOC_THICK;
    if (basePath != 0) {
        DDBSet(params->keys, pathKey, "%s", reinterpret_cast<const char*>(basePath));
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PmemObjCopyExtParams(const ObjExtParams* source, ObjExtParams* destination) {
    if (source == nullptr || destination == nullptr) {
        return OBJLIB_INVALID;
    }
    CopyPath(source->keys, destination);
    return OBJLIB_SUCCESS;
}

ObjLibError PmemObjCloneExtParams(const ObjExtParams* source, const char* destinationPath,
                                  DDB* keys, uint32_t, ObjExtParams* destination) {
    if (source == nullptr || destination == nullptr) {
        return OBJLIB_INVALID;
    }
    CopyPath(source->keys, destination);
    CopyPath(keys, destination);
    if (destinationPath != nullptr) {
        DDBSet(destination->keys, pathKey, "%s", destinationPath);
    }
    return OBJLIB_SUCCESS;
}

// There is no policy here; one alone is accepted so that callers need not ask.
ObjLibError PmemObjSetExtParams(const char*, uint32_t mask, ObjExtParams*, void*,
                                ObjPolicyCompletion*, MsgList**) {
    return mask == 1 ? OBJLIB_SUCCESS : OBJLIB_UNSUPPORTED;
}

ObjLibError PmemObjCreateIODevice(const char* objectID, ObjClass, char** device) {
    *device = nullptr;
    Owned<char> uuid;
    ObjLibError error = PmemObjParseUri(objectID, &uuid);
    if (!Failed(error)) {
        error = CreateNode(uuid.get());
    }
    if (!Failed(error)) {
        *device = UtilSafeStrdup0(DeviceOf(uuid.get()).c_str());
    }
    return error;
}

ObjLibError PmemObjDeleteIODevice(const char* objectID) {
    Owned<char> uuid;
    const ObjLibError error = PmemObjParseUri(objectID, &uuid);
    if (!Failed(error)) {
        File_UnlinkIfExists(DeviceOf(uuid.get()).c_str());
    }
    return error;
}

ObjLibError PmemObjGenerateURI(const char*, const char* uuid, char** uri) {
    if (uuid == nullptr || uri == nullptr) {
        Log("OBJLIB-PMEMOBJ: %s: Failed to generate URI. Bad arguments.\n", __func__);
        return OBJLIB_INVALID;
    }
    *uri = Str_SafeAsprintf(nullptr, "%s%s", prefix, uuid);
    return OBJLIB_SUCCESS;
}

}  // namespace

const ObjLibBEInterface pmemObjBEInterface = {
    .Create = PmemObjCreate,
    .Open = PmemObjOpen,
    .Close = PmemObjClose,
    .GetOpenFlags = PmemObjGetOpenFlags,
    .GetUniqueID = PmemObjGetUniqueID,
    .Unlink = PmemObjUnlink,
    .Queue = PmemObjQueue,
    .Ioctl = PmemObjIoctl,
    .Wait = PmemObjWait,
    .Truncate = PmemObjTruncate,
    .TruncateByObjID = PmemObjTruncateByObjID,
    .GetAllocSize = PmemObjGetAllocSize,
    .GetAllocSizeByPath = PmemObjGetAllocSizeByPath,
    .SupportsSize = PmemObjSupportsSize,
    .Sync = PmemObjSync,
    .Exists = PmemObjExists,
    .CreateExtParams = PmemObjCreateExtParams,
    .GetExtParams = PmemObjGetExtParams,
    .CopyExtParams = PmemObjCopyExtParams,
    .CloneExtParams = PmemObjCloneExtParams,
    .SetExtParams = PmemObjSetExtParams,
    .GetAllocatedBitmap = PmemObjGetAllocatedBitmap,
    .DiffAllocatedChunksBV = PmemObjDiffAllocatedChunksBV,
    .CreateIODevice = PmemObjCreateIODevice,
    .DestroyIODevice = PmemObjDeleteIODevice,
    .GetMaxSizeInfo = PmemObjGetMaxSizeInfo,
    .GenerateURI = PmemObjGenerateURI,
    .CreateFinalize = PmemObjCreateFinalize,
};
