// Creating, copying, sizing, snapshotting and deleting objects.
#include <algorithm>
#include <string>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/filePath.h"
#include "object/objLib.h"
#include "object/objLibInt.h"
#include "platform/kernel.h"
#include "platform/log.h"

namespace {

// Creates, copies, resizes, snapshots, clones and deletes objects by choosing a back end and
// calling its slot. Calls that name an object by id take the back end from the id, through
// ObjLibCallByID or Operation; calls on handles hold an ObjLibUse until the back end returns, and
// those on several handles also require one common back end. Creation goes by the type in the
// extension parameters, after a check of the object's class. ObjLib_CreateAndOpenEx and
// ObjLib_Copy are built from the smaller calls: create, then open, and for a copy also transfer,
// close and, on failure, unlink.
constexpr uint64_t twoTiB = uint64_t{2} << 40;
// Upper bound for the capacity that ObjLib_GetMaxSizeInfo reports: 62 TiB, whatever the back end
// says.
constexpr uint64_t largestCapacity = uint64_t{62} << 40;
constexpr uint64_t copyBlock = 1 << 20;

// OBJLIB_PENDING and OBJLIB_QUEUED have a nonzero low byte as well, so code that starts
// asynchronous work compares with them directly and doesn't rely on this.
bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Gives NULL both for a type without a back end and for a back end without the operation, so one
// test covers the two. It doesn't tell whether the layer is initialised; callers that must report
// that check the state themselves.
template <typename Slot>
Slot Operation(ObjType type, Slot ObjLibBEInterface::*slot) {
    const ObjLibBEInterface* interface = ObjLib_GetInterface(type);
    return interface == nullptr ? nullptr : interface->*slot;
}

// Whether an object may have the class; says so when it may not.
bool ClassAllowed(const char* path, DDB* keys, ObjClass objClass, ObjType type,
                  const char* caller) {
    // Starts as false and counts only together with a successful lookup, so a lookup that fails
    // refuses the class.
    bool valid = false;
    if (ObjLib_ObjClassValidForBackendByPath(path, keys, objClass, type, &valid) !=
            OBJLIB_SUCCESS ||
        !valid) {
        Log("OBJLIB-LIB: %s: Invalid object class.\n", caller);
        return false;
    }
    return true;
}

// The back end of a new object for a path or of the object that it already names.
ObjLibError TypeOfPathOrID(const char* pathOrID, const char* caller, ObjType* type) {
    *type = ObjLibTypeOfID(pathOrID);
    // Any other type settles the question from the id alone. OBJ_TYPE_FILE is also what a plain
    // path gives, so for it the location is asked which back end it belongs to.
    if (*type != OBJ_TYPE_FILE) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_PathToType(pathOrID, type);
    if (error != OBJLIB_SUCCESS) {
        Log("OBJLIB-LIB: %s: failed to figure out the backend type from the path: %s, Error: %s\n",
            caller, pathOrID, ObjLib_Err2String(error));
    }
    return error;
}

// Calls an operation on several handles of one back end. The first of them decides which; a base of
// 0 passes NULL where it is allowed.
template <typename Slot, typename... Arguments>
ObjLibError CallWithBase(ObjHandle handle, ObjHandle base, bool baseOptional,
                         Slot ObjLibBEInterface::*slot, Arguments... arguments) {
    // Both uses last until the operation has returned, so both handles stay counted throughout.
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS) {
        return use.error();
    }
    const Slot operation = use.interface()->*slot;
    // If the base is not optional, 0 goes on to the lookup below and fails there, because
    // ObjLib_Open never gives out 0 as a handle.
    if (base == 0 && baseOptional) {
        return operation == nullptr ? OBJLIB_UNSUPPORTED
                                    : operation(use.object(), nullptr, arguments...);
    }
    const ObjLibUse baseUse(base);
    if (baseUse.error() != OBJLIB_SUCCESS) {
        return baseUse.error();
    }
    // The operation belongs to the first handle's back end and gets both objects as its own kind,
    // so an object of another back end must not reach it.
    if (baseUse.interface() != use.interface()) {
        return OBJLIB_INVALID;
    }
    return operation == nullptr ? OBJLIB_UNSUPPORTED
                                : operation(use.object(), baseUse.object(), arguments...);
}

// Copies in blocks of up to 1 MiB with synchronous reads and writes. A source of 2.5 MiB takes
// three rounds, at offsets 0, 1048576 and 2097152, the last of 524288 bytes. It doesn't clean up
// after an error; ObjLib_Copy does.
ObjLibError CopyContents(ObjHandle source, ObjHandle destination) {
    constexpr const char* caller = "ObjLib_Copy";
    uint64_t size;
    ObjLibError error = ObjLib_GetSize(source, &size);
    if (Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to get size for srcHandle: %s.\n", caller,
            ObjLib_Err2String(error));
        return error;
    }
    // A source smaller than a block gets a buffer of its own size and is done in one round. For an
    // empty source the buffer is empty too, but the loop is never entered, so its step of 0 can't
    // matter.
    std::vector<char> buffer(std::min(size, copyBlock));
    for (uint64_t offset = 0; offset < size; offset += buffer.size()) {
        const uint64_t length = std::min<uint64_t>(size - offset, buffer.size());
        error = ObjLib_Pread(source, buffer.data(), length, offset);
        if (Failed(error)) {
            Log("OBJLIB-LIB:  %s: failed to read from srcHandle: %s.\n", caller,
                ObjLib_Err2String(error));
            return error;
        }
        error = ObjLib_Pwrite(destination, buffer.data(), length, offset);
        if (Failed(error)) {
            Log("OBJLIB-LIB:  %s: failed to write into dstHandle: %s.\n", caller,
                ObjLib_Err2String(error));
            return error;
        }
    }
    return OBJLIB_SUCCESS;
}

// What a snapshot that is being prepared gives back to its caller.
struct PreparedSnapshot {
    // The caller's own completion and client data, set aside while the fields in the parameters
    // hold this layer's.
    void (*completion)(ObjSnapshotParams* params);
    ObjLibHandleRecord* record;
    void* clientData;
};

// Puts the caller's values back before calling it, so that its completion finds its own client
// data in the parameters. The handle's count is dropped first, and neither the record nor the
// parameters are touched after the call.
void ObjLibPrepareSnapshotDone(ObjSnapshotParams* params) {
    auto* prepared = static_cast<PreparedSnapshot*>(params->clientData);
    params->completion = prepared->completion;
    params->clientData = prepared->clientData;
    prepared->record->inUse--;
    delete prepared;
    params->completion(params);
}

}  // namespace

// Checks the class and then leaves the work to the back end. The parameters aren't const: a back
// end may change them, and callers read the object's id from them afterwards.
ObjLibError ObjLib_Create(ObjCreateParams* params) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (params == nullptr || params->extParams == nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjExtParams* ext = params->extParams;
    ObjType type = ext->objType;
    if (!ObjLib_IsTypeValid(type)) {
        Log("OBJLIB-LIB: Invalid object type.\n");
        return OBJLIB_INVALID;
    }
    // Checked against the type that was asked for, before a key ring changes it, so the class has
    // to suit the underlying back end and not the encrypting one.
    if (!ClassAllowed(nullptr, ext->keys, ext->objClass, type, "ObjLib_Create")) {
        return OBJLIB_INVALID;
    }
    // Only the choice of back end changes. `ext->objType` keeps the type asked for, so the
    // encrypting back end can still read it from the parameters.
    if (ext->keyRing != nullptr && type != OBJ_TYPE_ENCFILE && type != OBJ_TYPE_ENCOBJ) {
        type = OBJ_TYPE_ENCOBJ;
    }
    static constexpr const char* allocTypes[] = {"Invalid", "Thick", "Eager Zeroed Thick",
                                                 "Zeroed thick", "Thin"};
    Log_Level(11,
              "OBJLIB-LIB:  %s: Creating obj '%s': type=%s sz=%lu class=%s alloc='%s' access=%d "
              "perm=%d.\n",
              "ObjLib_Create", params->objectID, ObjLib_Type2Str(type), params->size,
              ObjLib_ObjClassToString(ext->objClass),
              allocTypes[ext->allocType <= OBJ_ALLOC_THIN ? ext->allocType : 0], params->access,
              params->mode);
    const auto Create = Operation(type, &ObjLibBEInterface::Create);
    return Create == nullptr ? OBJLIB_UNSUPPORTED : Create(params);
}

ObjLibError ObjLib_CreateAndOpen(const char* path, uint32_t action, uint32_t access, uint32_t mode,
                                 ObjClass objClass, ObjAllocType allocType,
                                 KeySafeUserRing* keyRing, ObjHandle* handle) {
    return ObjLib_CreateAndOpenEx(path, action, access, mode, objClass, allocType, nullptr, keyRing,
                                  nullptr, nullptr, handle);
}

// Creates an object in the folder of `path` and opens it with the same key ring and class.
// `access` serves twice, as the access for creating and as the flags for opening.
ObjLibError ObjLib_CreateAndOpenEx(const char* path, uint32_t action, uint32_t access,
                                   uint32_t mode, ObjClass objClass, ObjAllocType allocType,
                                   const char* policy, KeySafeUserRing* keyRing, DDB* keys,
                                   char** objectID, ObjHandle* handle) {
    // Cleared before anything can fail, so the caller finds NULL, not an old pointer, if no object
    // is created.
    if (objectID != nullptr) {
        *objectID = nullptr;
    }
    char* folder;
    File_GetPathName(path, &folder, nullptr);
    const Owned<char> directory(folder);
    ObjExtParams* extParams;
    ObjLibError error = ObjLib_CreateExtParams(directory.get(), OBJ_TYPE_FILE, objClass, allocType,
                                               policy, keys, &extParams);
    if (Failed(error)) {
        Log("OBJLIB-LIB: Could not create ext params for '%s': %s (%lx)\n", path,
            ObjLib_Err2String(error), error);
        return error;
    }
    extParams->keyRing = keyRing;
    // The id is a copy on the heap because the back end may put another string in its place.
    ObjCreateParams create = {
        .objectID = UtilSafeStrdup0(path),
        .openAction = action,
        .access = access,
        .mode = mode,
        .extParams = extParams,
    };
    error = ObjLib_Create(&create);
    // Freed before the result is looked at, so that success and failure share this one call. The
    // id is taken over only now, from the structure, since that is where the string valid after
    // creation is found.
    ObjLib_FreeExtParams(&extParams);
    Owned<char> id(create.objectID);
    if (Failed(error)) {
        Log("OBJLIB-LIB: Could not create object '%s': %s (%lx)\n", path, ObjLib_Err2String(error),
            error);
        return error;
    }
    const ObjOpenParams open = {
        .objectID = id.get(),
        .openFlags = access,
        .basePath = directory.get(),
        .keyRing = keyRing,
        .objClass = objClass,
    };
    error = ObjLib_Open(&open, handle);
    if (Failed(error)) {
        Log("OBJLIB-LIB:  Failed to open object '%s' (%s): %s (%lx)\n", path, id.get(),
            ObjLib_Err2String(error), error);
    }
    // The id goes out even if opening failed, because the object exists by then and the caller may
    // want to open or delete it. The caller owns the string; without `objectID` it is freed on
    // return.
    if (objectID != nullptr) {
        *objectID = id.release();
    }
    return error;
}

// Creates the destination, fills it from the open source and closes it again; the source handle
// stays open. Only files and the two encrypted types can be destinations, others give
// OBJLIB_UNSUPPORTED.
ObjLibError ObjLib_Copy(ObjHandle source, ObjCreateParams* destination) {
    constexpr const char* caller = "ObjLib_Copy";
    if (destination == nullptr || destination->objectID == nullptr ||
        destination->extParams == nullptr) {
        Log("OBJLIB-LIB:  %s: Input dstCreateParams is invalid.\n", caller);
        return OBJLIB_INVALID;
    }
    const ObjType type = destination->extParams->objType;
    if (type != OBJ_TYPE_FILE && type != OBJ_TYPE_ENCFILE && type != OBJ_TYPE_ENCOBJ) {
        return OBJLIB_UNSUPPORTED;
    }
    ObjLibError error = ObjLib_Create(destination);
    // Returns without the unlink below, so that an object which already had this id, and perhaps
    // made the creation fail, isn't deleted.
    if (Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to create destination file %s: %s.\n", caller,
            destination->objectID, ObjLib_Err2String(error));
        return error;
    }
    const ObjOpenParams open = {
        .objectID = destination->objectID,
        .openFlags = destination->access,
        .keyRing = destination->extParams->keyRing,
        .objClass = destination->extParams->objClass,
    };
    ObjHandle handle = 0;
    error = ObjLib_Open(&open, &handle);
    if (Failed(error)) {
        Log("OBJLIB-LIB:  %s: failed to open destination file %s: %s.\n", caller,
            destination->objectID, ObjLib_Err2String(error));
    } else {
        error = CopyContents(source, handle);
        // An encrypted object writes its last block and its header only now.
        const ObjLibError closed = ObjLib_Close(&handle);
        // The first error wins. If the transfer went well, a failed close still makes the copy a
        // failure, and the object is removed below.
        error = Failed(error) ? error : closed;
    }
    if (Failed(error)) {
        // Also reached when the new object couldn't be opened. The result of the unlink is
        // dropped, so the caller sees the error that led here.
        ObjLib_Unlink(destination->objectID, 0, destination->objectID);
    }
    return error;
}

ObjLibError ObjLib_Unlink(const char* objectID, uint32_t flags, const char* basePath) {
    // The first argument only selects the back end; the operation needs the id as well, hence the
    // repetition here and in similar calls.
    return ObjLibCallByID(objectID, &ObjLibBEInterface::Unlink, objectID, flags, basePath);
}

ObjLibError ObjLib_UnlinkExt(void* record) {
    // The record must begin with a pointer to the id, as that is what is read here. A NULL record
    // becomes a NULL id, for which ObjLibCallByID answers OBJLIB_INVALID.
    const char* objectID = record == nullptr ? nullptr : *static_cast<const char**>(record);
    return ObjLibCallByID(objectID, &ObjLibBEInterface::UnlinkExt, record);
}

ObjLibError ObjLib_CreateFinalize(const char* objectID, void* argument) {
    return ObjLibCallByID(objectID, &ObjLibBEInterface::CreateFinalize, objectID, argument);
}

ObjLibError ObjLib_CreateIODevice(const char* objectID, ObjClass objClass, char** device) {
    const auto slot = &ObjLibBEInterface::CreateIODevice;
    if (ObjLibGetState() != nullptr && objectID != nullptr) {
        const ObjType type = ObjLibTypeOfID(objectID);
        // The class is checked only where the operation exists, so a back end without it gives
        // OBJLIB_UNSUPPORTED and not a complaint about the class. A NULL id or a missing state is
        // left for ObjLibCallByID to report.
        if (Operation(type, slot) != nullptr &&
            !ClassAllowed(objectID, nullptr, objClass, type, "ObjLib_CreateIODevice")) {
            return OBJLIB_INVALID;
        }
    }
    return ObjLibCallByID(objectID, slot, objectID, objClass, device);
}

ObjLibError ObjLib_DestroyIODevice(const char* objectID) {
    return ObjLibCallByID(objectID, &ObjLibBEInterface::DestroyIODevice, objectID);
}

// False also covers a layer that isn't initialised, a NULL id and a back end that can't tell, so
// it is no proof that the object is absent.
bool ObjLib_Exists(const char* objectID) {
    if (ObjLibGetState() == nullptr) {
        Log("OBJLIB-LIB: %s : Objlib not initialized.\n", "ObjLib_Exists");
        return false;
    }
    const auto Exists = objectID == nullptr
                            ? nullptr
                            : Operation(ObjLibTypeOfID(objectID), &ObjLibBEInterface::Exists);
    return Exists != nullptr && Exists(objectID);
}

ObjLibError ObjLib_SetObjectId(ObjSetIdentityParams* params) {
    constexpr const char* caller = "ObjLib_SetObjectId";
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (params == nullptr || params->currentID == nullptr || params->namespacePath == nullptr) {
        Log("OBJLIB-LIB: %s: Invalid ObjSetIdentityParams\n", caller);
        return OBJLIB_INVALID;
    }
    const ObjType type = ObjLibTypeOfID(params->currentID);
    // Without a new id there is nothing to compare, so the current type stands for both. With one,
    // the two must match, because a single back end handles the whole change.
    const ObjType newType = params->newID == nullptr ? type : ObjLibTypeOfID(params->newID);
    if (type != newType) {
        Log("OBJLIB-LIB: %s: Source object type (%s) does not match target object type (%s)\n",
            caller, ObjLib_Type2Str(type), ObjLib_Type2Str(newType));
        return OBJLIB_INVALID;
    }
    const auto Set = Operation(type, &ObjLibBEInterface::SetObjectId);
    const ObjLibError error = Set == nullptr ? OBJLIB_UNSUPPORTED : Set(params);
    // A back end without the operation is reported to the caller but not logged.
    if (Failed(error) && Set != nullptr) {
        Log("OBJLIB-LIB: %s: Failed to change identity for object '%s' to '%s': %s (%lu).\n",
            caller, params->currentID, params->newID, ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_SetReadMirror(const char* objectID, uint32_t index) {
    // Gives a NULL id its own result, where ObjLibCallByID would say OBJLIB_INVALID. If the layer
    // isn't initialised, the call goes on and gets OBJLIB_NOT_INITED.
    if (ObjLibGetState() != nullptr && objectID == nullptr) {
        return OBJLIB_INVALID_OBJID;
    }
    const ObjLibError error =
        ObjLibCallByID(objectID, &ObjLibBEInterface::SetReadMirror, objectID, index);
    if (Failed(error) && error != OBJLIB_UNSUPPORTED && error != OBJLIB_NOT_INITED) {
        Log("OBJLIB-LIB: %s: Failed to set read mirror index %s (%lu).\n", "ObjLib_SetReadMirror",
            ObjLib_Err2String(error), error);
    }
    return error;
}

// The counterpart of ObjLib_Ioctl for an object that isn't open. `request` must not be NULL, as
// even the early errors are delivered through its fields.
ObjLibError ObjLib_IoctlByObjectID(const char* objectID, const ObjIoctlRequest* request) {
    const auto Ioctl =
        ObjLibGetState() == nullptr || objectID == nullptr
            ? nullptr
            : Operation(ObjLibTypeOfID(objectID), &ObjLibBEInterface::IoctlByObjectID);
    if (Ioctl == nullptr) {
        const ObjLibError error = ObjLibGetState() == nullptr ? OBJLIB_NOT_INITED
                                  : objectID == nullptr       ? OBJLIB_INVALID
                                                              : OBJLIB_UNSUPPORTED;
        return ObjLibAnswer(error, request->token, request->completion, request->clientData);
    }
    if (request->completion == nullptr) {
        return Ioctl(objectID, request);
    }
    // There is no handle and so no pool to take the wrapper from. It comes from the heap, and its
    // NULL record tells ObjLibRequestDone to delete it and to leave use counts alone.
    auto* wrapper = new ObjLibCompletionWrapper{request->completion, nullptr, request->clientData};
    ObjIoctlRequest own = *request;
    own.completion = ObjLibRequestDone;
    own.clientData = wrapper;
    const ObjLibError error = Ioctl(objectID, &own);
    // Otherwise the wrapper belongs to ObjLibRequestDone, which may have deleted it already.
    if (error != OBJLIB_QUEUED && error != OBJLIB_PENDING) {
        delete wrapper;
    }
    return error;
}

// The names are string literals, which the caller must not free; a command not listed gives
// "unknown".
const char* ObjLibIoctlCmdToString(int32_t command) {
    switch (command) {
        case IOCTLCMD_GARN_START:
            return "IOCTLCMD_GARN_START";
        case IOCTLCMD_GARN_FS_GET_ATTR:
            return "IOCTLCMD_GARN_FS_GET_ATTR";
        case IOCTLCMD_GARN_GET_FILE_HANDLE:
            return "IOCTLCMD_GARN_GET_FILE_HANDLE";
        case IOCTLCMD_GARN_MOVEDATA:
            return "IOCTLCMD_GARN_MOVEDATA";
        case IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE:
            return "IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE";
        case IOCTLCMD_GARN_END:
            return "IOCTLCMD_GARN_END";
        default:
            return "unknown";
    }
}

ObjLibError ObjLib_TruncateByObjID(const char* objectID, uint64_t size, ObjClass objClass,
                                   uint64_t argument) {
    constexpr const char* caller = "ObjLib_TruncateByObjID";
    const auto slot = &ObjLibBEInterface::TruncateByObjID;
    if (ObjLibGetState() != nullptr && objectID != nullptr) {
        const ObjType type = ObjLibTypeOfID(objectID);
        // OBJ_CLASS_INVALID means that the caller names no class, and skips the check. As in
        // ObjLib_CreateIODevice, a back end without the operation skips it too.
        if (objClass != OBJ_CLASS_INVALID && Operation(type, slot) != nullptr &&
            !ClassAllowed(objectID, nullptr, objClass, type, caller)) {
            return OBJLIB_INVALID;
        }
    }
    const ObjLibError error = ObjLibCallByID(objectID, slot, objectID, size, objClass, argument);
    if (Failed(error) && error != OBJLIB_UNSUPPORTED && error != OBJLIB_NOT_INITED) {
        Log("OBJLIB-LIB: %s: Failed to truncate object %s: %s (%lu).\n", caller, objectID,
            ObjLib_Err2String(error), error);
    }
    return error;
}

ObjLibError ObjLib_Resize(const char* objectID, uint64_t size) {
    if (objectID != nullptr) {
        Log("OBJLIB-LIB: %s : objectID %s, new size (%lu).", "ObjLib_Resize", objectID, size);
    }
    return ObjLibCallByID(objectID, &ObjLibBEInterface::Resize, objectID, size);
}

ObjLibError ObjLib_GetAllocSizeByPath(const char* objectID, uint32_t flags,
                                      ObjAllocSizeInfo* info) {
    return info == nullptr ? OBJLIB_INVALID
                           : ObjLibCallByID(objectID, &ObjLibBEInterface::GetAllocSizeByPath,
                                            objectID, flags, info);
}

// Builds the object's id from the path and UUID, then asks for its size by that id. If no id can
// be built, `*allocatedSize` is left unchanged.
ObjLibError ObjLib_GetAllocSizeFromPathAndUUID(const char* path, const char* uuid,
                                               uint64_t* allocatedSize) {
    char* found = nullptr;
    ObjLibError error = ObjLib_GenerateURI(path, 0, uuid, &found);
    const Owned<char> uri(found);
    if (Failed(error)) {
        return error;
    }
    // Zeroed, so that a size call which fails before filling it in leaves 0 in `*allocatedSize`.
    ObjAllocSizeInfo info = {};
    error = ObjLib_GetAllocSizeByPath(uri.get(), 0, &info);
    *allocatedSize = info.allocatedSize;
    return error;
}

ObjLibError ObjLib_SupportsSize(const char* pathOrID, uint64_t size) {
    constexpr const char* caller = "ObjLib_SupportsSize";
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    ObjType type;
    if (const ObjLibError error = TypeOfPathOrID(pathOrID, caller, &type)) {
        return error;
    }
    // A back end with its own check has the last word, even for sizes above 2 TiB.
    if (const auto Supports = Operation(type, &ObjLibBEInterface::SupportsSize)) {
        return Supports(pathOrID, size);
    }
    Log("OBJLIB-LIB: %s: Backend (%s) doesn't support SupportsSize API. Assuming 2TB as max "
        "supported.\n",
        caller, ObjLib_Type2Str(type));
    // The limit itself is still accepted: 2199023255552 bytes pass, one byte more gives
    // OBJLIB_UNSUPPORTED.
    return size > twoTiB ? OBJLIB_UNSUPPORTED : OBJLIB_SUCCESS;
}

// Either output may be NULL, but not both. They are written only on success, so after an error the
// caller's values are unchanged.
ObjLibError ObjLib_GetMaxSizeInfo(const char* path, uint64_t* maxObjectSize,
                                  uint64_t* maxCapacity) {
    constexpr const char* caller = "ObjLib_GetMaxSizeInfo";
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (maxObjectSize == nullptr && maxCapacity == nullptr) {
        Log("OBJLIB-LIB: %s: Invalid args passed.\n", caller);
        return OBJLIB_INVALID;
    }
    ObjType type;
    if (const ObjLibError error = TypeOfPathOrID(path, caller, &type)) {
        return error;
    }
    // These stand when the back end has no GetMaxSizeInfo; one that has it gets them as starting
    // values and overwrites them.
    uint64_t objectSize = twoTiB;
    uint64_t capacity = 0x1FC07B00000;
    if (const auto GetMaxSizeInfo = Operation(type, &ObjLibBEInterface::GetMaxSizeInfo)) {
        if (const ObjLibError error = GetMaxSizeInfo(path, &objectSize, &capacity)) {
            Log("OBJLIB-LIB: %s: failed. Obj backend type: %s, Path: %s, Error: %s\n", caller,
                ObjLib_Type2Str(type), path, ObjLib_Err2String(error));
            return error;
        }
    } else {
        Log("OBJLIB-LIB: %s: Backend (%s) doesn't support GetMaxSize API. Assuming 2TB as max file "
            "size.\n",
            caller, ObjLib_Type2Str(type));
    }
    if (maxObjectSize != nullptr) {
        *maxObjectSize = objectSize;
    }
    // Only the capacity is capped, not the object size: a back end that reports 64 TiB comes out
    // as 62 TiB.
    if (maxCapacity != nullptr) {
        *maxCapacity = std::min(capacity, largestCapacity);
    }
    return OBJLIB_SUCCESS;
}

// Two conditions must hold: the parent's back end supports native sparse for it, and the child's
// folder belongs to that same back end. `*type` is written only when both do.
ObjLibError ObjLib_SupportsNativeSparse(const char* childPath, const ObjExtParams* parent,
                                        ObjType* type) {
    constexpr const char* caller = "ObjLib_SupportsNativeSparse";
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    const auto Supports =
        parent == nullptr ? nullptr
                          : Operation(parent->objType, &ObjLibBEInterface::SupportsNativeSparse);
    if (Supports == nullptr || Failed(Supports(nullptr, parent))) {
        return OBJLIB_UNSUPPORTED;
    }
    const char* parentName = ObjLib_Type2Str(parent->objType);
    Log("OBJLIB-LIB:  %s: Parent disk supports native sparse. Parent object BE is '%s'. Child path "
        "is '%s'\n",
        caller, parentName, childPath);
    // Matches no valid parent type, so a NULL child path or a folder that can't be resolved ends
    // in OBJLIB_UNSUPPORTED.
    ObjType container = OBJ_TYPE_NONE;
    if (childPath != nullptr) {
        char* folder;
        File_GetPathName(childPath, &folder, nullptr);
        const Owned<char> directory(folder);
        if (Failed(ObjLib_PathToType(directory.get(), &container))) {
            Log("OBJLIB-LIB: %s: Failed to get backing object type for '%s'.\n", caller, childPath);
            // Set again because the failed call may have stored something in it.
            container = OBJ_TYPE_NONE;
        }
    }
    if (container == parent->objType) {
        *type = container;
        return OBJLIB_SUCCESS;
    }
    Log("OBJLIB-LIB: %s: Native sparse is not supported for '%s' because parent BE (%s) doesn't "
        "match container BE (%s).\n",
        caller, childPath, parentName,
        ObjLib_IsTypeValid(container) ? ObjLib_Type2Str(container) : "n/a");
    return OBJLIB_UNSUPPORTED;
}

// Works synchronously or through `params->completion`. In the second case every error after the
// argument checks, a missing operation included, arrives in `params->result` through the
// completion, and the caller gets OBJLIB_PENDING.
ObjLibError ObjLib_PrepareSnapshot(ObjHandle handle, ObjSnapshotParams* params) {
    ObjLibUse use(handle);
    if (use.error() == OBJLIB_NOT_INITED) {
        return use.error();
    }
    // The destination must have the source's type, since the source's back end does the work on
    // both. Errors found here are returned directly, and the completion isn't called.
    if (params == nullptr || use.error() != OBJLIB_SUCCESS ||
        params->destination->objType != ObjLibTypeOfObject(use.object())) {
        return OBJLIB_INVALID;
    }
    const bool async = params->completion != nullptr;
    if (async) {
        // Saved before the two fields are overwritten; ObjLibPrepareSnapshotDone restores them and
        // deletes this.
        params->clientData =
            new PreparedSnapshot{params->completion, use.record(), params->clientData};
        params->completion = ObjLibPrepareSnapshotDone;
    }
    const auto Prepare = use.interface()->PrepareSnapshot;
    const ObjLibError error = Prepare == nullptr
                                  ? OBJLIB_UNSUPPORTED
                                  : Prepare(use.object(), params, params->destination);
    if (!async) {
        // With no back end to fill in the result, it is set here so that the parameters agree with
        // the return value.
        if (Prepare == nullptr) {
            params->result = error;
        }
        return error;
    }
    // Comes before the direct call of ObjLibPrepareSnapshotDone below, which drops the count
    // itself; otherwise the destructor would drop it a second time.
    use.Keep();
    // The completion may have run by now and the caller may have freed `params`, so they aren't
    // touched on this path.
    if (error == OBJLIB_PENDING || error == OBJLIB_QUEUED) {
        return error;
    }
    params->result = error;
    ObjLibPrepareSnapshotDone(params);
    return OBJLIB_PENDING;
}

// Unlike ObjLib_PrepareSnapshot it passes the parameters on unchanged, so the handle is counted in
// use only until the back end returns.
ObjLibError ObjLib_Snapshot(ObjHandle handle, ObjSnapshotParams* params) {
    const ObjLibUse use(handle);
    if (use.error() == OBJLIB_NOT_INITED) {
        return use.error();
    }
    if (params == nullptr || use.error() != OBJLIB_SUCCESS ||
        params->destination->objType != ObjLibTypeOfObject(use.object())) {
        return OBJLIB_INVALID;
    }
    const auto Snapshot = use.interface()->Snapshot;
    return Snapshot == nullptr ? OBJLIB_UNSUPPORTED
                               : Snapshot(use.object(), params, params->destination);
}

ObjLibError ObjLib_RevertSnapshot(ObjHandle handle, ObjHandle snapshot, uint64_t argument) {
    // The snapshot is required: 0 is looked up like any other handle and gives OBJLIB_INVALID.
    return CallWithBase(handle, snapshot, false, &ObjLibBEInterface::RevertSnapshot, argument);
}

ObjLibError ObjLib_GetSnapshotList(const char* objectID, void** list) {
    if (ObjLibGetState() != nullptr && objectID == nullptr) {
        Log("OBJLIB-LIB: Empty objURI.\n");
    }
    return ObjLibCallByID(objectID, &ObjLibBEInterface::GetSnapshotList, objectID, list);
}

ObjLibError ObjLib_FreeSnapshotList(void** list, uint64_t argument) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    // An empty list needs no freeing, so it counts as success and callers may pass on what they
    // have without a test.
    if (list == nullptr || *list == nullptr) {
        return OBJLIB_SUCCESS;
    }
    // Every list begins with the type of its back end.
    const auto Free =
        Operation(*static_cast<const ObjType*>(*list), &ObjLibBEInterface::FreeSnapshotList);
    return Free == nullptr ? OBJLIB_UNSUPPORTED : Free(list, argument);
}

// Needs source and destination of one type. The operation is looked up before the handle, so a
// type that can't clone gives OBJLIB_UNSUPPORTED even with a bad handle.
ObjLibError ObjLib_Clone(ObjHandle handle, ObjCloneParams* params) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (params == nullptr || params->destination == nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjType type = params->destination->objType;
    const auto Clone = Operation(type, &ObjLibBEInterface::Clone);
    if (Clone == nullptr) {
        return OBJLIB_UNSUPPORTED;
    }
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS || ObjLibTypeOfObject(use.object()) != type) {
        return OBJLIB_INVALID;
    }
    return Clone(use.object(), params, params->destination);
}

// For an id that isn't of the brel back end this does nothing and reports success, so callers
// needn't tell the types apart.
ObjLibError ObjLib_DemoteWritableSnapshot(const char* objectID) {
    return ObjLib_IsBrel(objectID)
               ? ObjLibCallByID(objectID, &ObjLibBEInterface::DemoteWritableSnapshot, objectID)
               : OBJLIB_SUCCESS;
}

ObjLibError ObjLib_GetObjectUuidFromUniqueId(ObjType type, const char* uniqueID, char** uuid) {
    const auto Get = Operation(type, &ObjLibBEInterface::GetObjectUuidFromUniqueId);
    // Success without the operation leaves `*uuid` untouched, so a caller should set it to NULL
    // beforehand to notice that.
    return Get == nullptr ? OBJLIB_SUCCESS : Get(uniqueID, uuid);
}

ObjLibError ObjLib_GetAllocatedBitmap(ObjHandle handle, uint64_t offset, uint64_t length,
                                      uint64_t blockSize, void* bitmap, uint64_t argument) {
    return ObjLibCall(handle, &ObjLibBEInterface::GetAllocatedBitmap, offset, length, blockSize,
                      bitmap, argument);
}

ObjLibError ObjLib_DiffAllocatedChunksBV(ObjHandle handle, ObjHandle base, uint64_t offset,
                                         uint64_t length, uint64_t chunkSize, void* bitVector) {
    // A base of 0 is allowed and reaches the back end as NULL; any other base must be an open
    // handle of the same back end.
    return CallWithBase(handle, base, true, &ObjLibBEInterface::DiffAllocatedChunksBV, offset,
                        length, chunkSize, bitVector);
}

ObjLibError ObjLib_DiffAllocatedChunks(ObjHandle handle, ObjHandle base, uint64_t offset,
                                       uint64_t length, uint64_t chunkSize, void* chunks) {
    return CallWithBase(handle, base, true, &ObjLibBEInterface::DiffAllocatedChunks, offset, length,
                        chunkSize, chunks);
}

// All three objects must share a back end. This compares a with c, and CallWithBase compares a
// with b, which covers the remaining pair. The use of c lasts until the operation is done, as its
// object is passed along as a bare pointer.
ObjLibError ObjLib_CopyDiffs(ObjHandle a, ObjHandle b, ObjHandle c, uint64_t argument) {
    const ObjLibUse useC(c);
    if (useC.error() != OBJLIB_SUCCESS) {
        return useC.error();
    }
    const ObjLibUse useA(a);
    // A bad handle in a isn't reported here but by CallWithBase, which looks it up again and
    // returns the error.
    if (useA.error() == OBJLIB_SUCCESS && useA.interface() != useC.interface()) {
        return OBJLIB_INVALID;
    }
    return CallWithBase(a, b, false, &ObjLibBEInterface::CopyDiffs, useC.object(), argument);
}
