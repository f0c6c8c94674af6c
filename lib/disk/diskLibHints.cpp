// What storage is told when a virtual machine moves to another host.
#include <string>

#include "base/hostType.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibNative.h"
#include "object/objLibVec.h"

namespace {

// Tells the storage of the disk's object, if it wants to know.
template <typename Send>
DiskLibError Hint(const char* operation, const char* what, const char* path, Send send) {
    // Other hosts have no such storage to tell, so the hint counts as delivered there and the path
    // isn't even looked at.
    if (!HostType_OSIsMlb()) {
        return DISKLIB_SUCCESS;
    }
    std::string name;
    // Runs once per extent and overwrites the name each time, so after the enumeration it holds
    // that of the last extent. An extent without a name leaves an empty string.
    const auto keepLast = [](void* data, const char* extent, uint32_t, uint32_t) {
        *static_cast<std::string*>(data) = extent != nullptr ? extent : "";
    };
    const DiskLibError error = DiskLib_EnumExtents(path, nullptr, keepLast, &name);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_MISC   : %s: Failed to get URI/UID from file '%s': %s\n", operation,
            path != nullptr ? path : "", DiskLib_Err2String(error));
        return error;
    }
    // The object calls work on batches, so a single ID goes as an array of one. It points into
    // name, which has to stay unchanged until the result has been judged.
    const char* objectID = name.c_str();
    ObjLibBatchResult* result = nullptr;
    const ObjLibError objError = send(&objectID, &result);
    // Storage that doesn't support the hint isn't a failure of the move, so this one error passes
    // as success.
    const ObjLibError tolerated = OBJLIB_UNSUPPORTED;
    if (ObjLib_IsBatchResultSuccess(objError, &tolerated, 1, &objectID, 1, result, operation)) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LIB_MISC   : %s: Failed to send %s hint on file '%s': %s\n", operation, what, path,
        ObjLib_Err2String(objError));
    return DiskLib_MakeErrorFromObj(objError);
}

}  // namespace

DiskLibError DiskLib_GlidoraHintBegin(const char* path, const char* destinationHost,
                                      void* context) {
    return Hint(__func__, "begin", path,
                [&](const char* const* objectID, ObjLibBatchResult** result) {
                    return ObjLib_GlidoraHintBegin(objectID, 1, destinationHost, context, result);
                });
}

DiskLibError DiskLib_GlidoraHintComplete(const char* path) {
    return Hint(__func__, "complete", path,
                [](const char* const* objectID, ObjLibBatchResult** result) {
                    return ObjLib_GlidoraHintComplete(objectID, 1, result);
                });
}
