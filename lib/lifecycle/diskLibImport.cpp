// Disks of objects that are there already.
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibNative.h"
#include "extent/garnInt.h"
#include "io/file.h"

namespace {

// Logs which step failed and returns the error, so callers can do both in one return. The overload
// below first converts an object library error.
DiskLibError Failed(DiskLibError error, const char* what) {
    Log("DISKLIB-LIB_CREATE   : Failed to %s: %s\n", what, DiskLib_Err2String(error));
    return error;
}
DiskLibError Failed(ObjLibError error, const char* what) {
    return Failed(DiskLib_MakeErrorFromObj(error), what);
}

// Type is both input and output: a nonzero value from the caller stands, and 0 means finding it
// out from the object's ID. If that says plain file, the default type for the path is used
// instead.
DiskLibError FindType(const char* path, const char* objectID, ObjType* type) {
    if (*type != 0) {
        return DISKLIB_SUCCESS;
    }
    const ObjLibError error = ObjLib_GetObjType(objectID, type);
    if (error != OBJLIB_SUCCESS) {
        return Failed(error, "get objectType from UUID");
    }
    return *type == OBJ_TYPE_FILE ? DiskLibGetDefaultObjType(path, DISKLIB_CREATE_GARN, type)
                                  : DISKLIB_SUCCESS;
}

}  // namespace

// Makes a new descriptor at path for an object that exists already. The object's URI is built from
// the path's directory, the type and the ID; its size, policy and keys are then read and carried
// over into the new disk's parameters.
DiskLibError DiskLib_ImportUnmanagedObject(const char* path, uint32_t objType,
                                           const char* objectID) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (path == nullptr || objectID == nullptr) {
        return DISKLIB_INVAL;
    }
    ObjType type = objType;
    DiskLibError error = FindType(path, objectID, &type);
    if (!DiskLibOk(error)) {
        return error;
    }
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        return DiskLibRefuse(DISKLIB_INVAL,
                             "DISKLIB-LIB_CREATE   : Failed to get full path for '%s'.\n", path);
    }
    char* text = nullptr;
    File_GetPathName(full.get(), &text, nullptr);
    const Owned<char> directory(text);
    // Cleared because the directory owns that pointer now; if no URI were made, uri would
    // otherwise free it again.
    text = nullptr;
    ObjLibError objError = ObjLib_GenerateURI(directory.get(), type, objectID, &text);
    const Owned<char> uri(text);
    if (objError != OBJLIB_SUCCESS) {
        return Failed(objError, "generate object URI");
    }
    if (!ObjLib_Exists(uri.get())) {
        return DiskLibRefuse(DISKLIB_FILENOTFOUND,
                             "DISKLIB-LIB_CREATE   : Object '%s' does not exist!\n", uri.get());
    }
    ObjExtParams* record = nullptr;
    objError = ObjLib_GetExtParams(uri.get(), reinterpret_cast<uint64_t>(directory.get()), &record);
    const OwnedObjExtParams theirs(record);
    if (objError != OBJLIB_SUCCESS) {
        return Failed(objError, "get ext params");
    }
    // What a thin object has allocated is only a part of it.
    ObjAllocSizeInfo size = {};
    objError = ObjLib_GetAllocSizeByPath(uri.get(), 0, &size);
    if (objError != OBJLIB_SUCCESS) {
        return Failed(objError, "get size");
    }
    // Cleared for the same reason: theirs owns the old record, and a failed call must not leave it
    // to a second owner.
    record = nullptr;
    error = DiskLib_CreateObjExtParams(path, DISKLIB_CREATE_GARN, type, theirs->policy,
                                       theirs->keys, &record);
    const OwnedObjExtParams objParams(record);
    if (!DiskLibOk(error)) {
        return Failed(error, "create object params for new descriptor");
    }
    // This ties the descriptor to the existing object. It is a duplicate, since uri frees its own
    // text.
    objParams->backEndText = UtilSafeStrdup0(uri.get());
    // A writable copy of the path, which has to live until DiskLib_Create is done.
    std::string name = path;
    DiskLibCreateParam param = {};
    param.adapterType = DISKLIB_ADAPTER_LSILOGIC;
    param.createType = DISKLIB_CREATE_GARN;
    param.fileName = name.data();
    // Whole sectors only: 1,000,000 bytes give 1953, and the last 64 bytes are left out.
    param.capacity = size.logicalSize / DISKLIB_SECTOR_SIZE;
    param.allocType = DiskLib_ObjToDiskAllocType(theirs->allocType);
    param.objParams = objParams.get();
    error = DiskLib_Create(&param, nullptr, nullptr);
    return DiskLibOk(error) ? error : Failed(error, "create new descriptor");
}
