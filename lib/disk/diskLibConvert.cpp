// Names of types, and conversions between the numberings of disks and objects.
#include <strings.h>

#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLinkInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objLib.h"

namespace {

constexpr const char* adapterNames[] = {"ide", "buslogic", "lsilogic", "legacyQlx"};

// Flags that reach the objects behind a disk.
struct FlagMapping {
    DiskLibOpenFlags disk;
    uint32_t object;
};
constexpr FlagMapping flagMappings[] = {
    {OPEN_SYNC, FILEIO_OPEN_ACCESS_SYNC},
    {OPEN_DIRECT, FILEIO_OPEN_ACCESS_UNBUFFERED},
    {OPEN_NOIO, OBJ_OPEN_NO_IO},
    {OPEN_SESSION_LOCK, OBJ_OPEN_SESSION_LOCK},
};

bool IsCreateTypeKnown(DiskLibCreateType type) {
    return type >= DISKLIB_CREATE_CUSTOM && type < DISKLIB_CREATE_INVALID;
}

}  // namespace

DiskLibAdapterType DiskLibStr2AdapterType(const char* name) {
    for (uint32_t i = 0; i < std::size(adapterNames); i++) {
        if (strcasecmp(name, adapterNames[i]) == 0) {
            return i + DISKLIB_ADAPTER_IDE;
        }
    }
    return 0;
}

char* DiskLibAdapterType2Str(DiskLibAdapterType type) {
    VERIFY(type >= DISKLIB_ADAPTER_IDE && type < DISKLIB_ADAPTER_NONE);
    return UtilSafeStrdup0(adapterNames[type - DISKLIB_ADAPTER_IDE]);
}

DiskLibError DiskLib_GetAdapterType(DiskLibHandle handle, DiskLibAdapterType* type) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(handle, "adapterType", &text);
    const Owned<char> name(text);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get adapter type: %s", DiskLib_Err2String(error));
        return error;
    }
    if (name == nullptr) {
        *type = DISKLIB_ADAPTER_NONE;
        return DISKLIB_SUCCESS;
    }
    const DiskLibAdapterType found = DiskLibStr2AdapterType(name.get());
    if (found == 0) {
        MISC_LOG(logError, "Invalid adapter type.");
        return DISKLIB_INVAL;
    }
    *type = found;
    return DISKLIB_SUCCESS;
}

const char* DiskLibAllocateType2Str(DiskLibAllocateType type) {
    switch (type) {
        case DISKLIB_ALLOCATE_ON_DEMAND:
            return "ON_DEMAND_ALLOCATE";
        case DISKLIB_ALLOCATE_SCRUBBED:
            return "GARN_SCRUBBED_PRE_ALLOCATE";
        case DISKLIB_ALLOCATE_ZEROED:
            return "ZERO_PRE_ALLOCATE";
        default:
            return "INVALID";
    }
}

DiskLibAllocateType DiskLib_FileAllocTypeToAllocType(DiskLibFileAllocationType type) {
    switch (type) {
        case DISKLIB_FILE_ALLOCATION_ZEROED:
            return DISKLIB_ALLOCATE_EAGER_ZEROED;
        case DISKLIB_FILE_ALLOCATION_SCRUBBED:
            return DISKLIB_ALLOCATE_SCRUBBED;
        case DISKLIB_FILE_ALLOCATION_THIN:
        case DISKLIB_FILE_ALLOCATION_NFS_THIN:
            return DISKLIB_ALLOCATE_ON_DEMAND;
        default:
            return DISKLIB_ALLOCATE_NONE;
    }
}

bool DiskLib_FileAllocTypeIsThin(DiskLibFileAllocationType type) {
    return type == DISKLIB_FILE_ALLOCATION_THIN || type == DISKLIB_FILE_ALLOCATION_NFS_THIN;
}

bool DiskLibIsLinkThinlyAllocated(const DiskLinkInfo* info) {
    return !info->extents.empty() && info->extents[0]->hasAllocation &&
           DiskLib_FileAllocTypeIsThin(info->extents[0]->allocType);
}

DiskLibFileAllocationType DiskLib_ObjToFileAllocType(uint32_t objAllocType) {
    switch (objAllocType) {
        case OBJ_ALLOC_THICK:
        case OBJ_ALLOC_EAGER_ZEROED_THICK:
            return DISKLIB_FILE_ALLOCATION_ZEROED;
        case OBJ_ALLOC_ZEROED_THICK:
            return DISKLIB_FILE_ALLOCATION_SCRUBBED;
        case OBJ_ALLOC_THIN:
            return DISKLIB_FILE_ALLOCATION_THIN;
        default:
            return DISKLIB_FILE_ALLOCATION_UNKNOWN;
    }
}

DiskLibAllocateType DiskLib_ObjToDiskAllocType(uint32_t objAllocType) {
    switch (objAllocType) {
        case OBJ_ALLOC_THICK:
            return DISKLIB_ALLOCATE_ZEROED;
        case OBJ_ALLOC_EAGER_ZEROED_THICK:
            return DISKLIB_ALLOCATE_EAGER_ZEROED;
        case OBJ_ALLOC_ZEROED_THICK:
            return DISKLIB_ALLOCATE_SCRUBBED;
        case OBJ_ALLOC_THIN:
            return DISKLIB_ALLOCATE_ON_DEMAND;
        default:
            return DISKLIB_ALLOCATE_NONE;
    }
}

uint32_t DiskLib_DiskToObjAllocType(DiskLibAllocateType type) {
    switch (type) {
        case DISKLIB_ALLOCATE_ON_DEMAND:
            return OBJ_ALLOC_THIN;
        case DISKLIB_ALLOCATE_EAGER_ZEROED:
            return OBJ_ALLOC_EAGER_ZEROED_THICK;
        case DISKLIB_ALLOCATE_ZEROED:
            return OBJ_ALLOC_THICK;
        default:
            return OBJ_ALLOC_ZEROED_THICK;
    }
}

bool DiskLibIsObjTypeSupported(DiskLibCreateType createType, uint32_t objType) {
    if (!IsCreateTypeKnown(createType)) {
        MISC_LOG(logError, "Invalid create type (%d)", createType);
        return false;
    }
    if (objType == 0 || !ObjLib_IsTypeValid(objType)) {
        return false;
    }
    if (createType == DISKLIB_CREATE_BREL_SPARSE) {
        return objType == OBJ_TYPE_BREL;
    }
    switch (objType) {
        case OBJ_TYPE_FILE:
            return true;
        case OBJ_TYPE_PLOX:
        case OBJ_TYPE_BREL:
            return DiskLib_IsGarn(createType) && !DiskLib_IsRaw(createType) &&
                   !DiskLib_IsLegacy(createType);
        case OBJ_TYPE_RERO:
        case OBJ_TYPE_PMEM:
            return createType == DISKLIB_CREATE_GARN;
        default:
            return false;
    }
}

DiskLibError DiskLibGetDefaultObjType(const char* path, DiskLibCreateType createType,
                                      uint32_t* objType) {
    if (!IsCreateTypeKnown(createType)) {
        MISC_LOG(logError, "Invalid create type (%d)", createType);
        return DISKLIB_INVAL;
    }
    if (objType == nullptr) {
        return DISKLIB_INVAL;
    }
    if (path == nullptr || *path == '\0') {
        MISC_LOG(logError, "Cannot get type for empty path name.");
        return DISKLIB_INVAL;
    }
    if (createType == DISKLIB_CREATE_BREL_SPARSE) {
        *objType = OBJ_TYPE_BREL;
        return DISKLIB_SUCCESS;
    }
    ObjType type = OBJ_TYPE_FILE;
    if (!DiskLib_IsRaw(createType)) {
        const Owned<char> full(File_FullPath(path));
        if (full == nullptr) {
            MISC_LOG(logError, "Failed to get full path for '%s'.", path);
            return DISKLIB_INVAL;
        }
        char* directory = nullptr;
        File_GetPathName(full.get(), &directory, nullptr);
        const Owned<char> folder(directory);
        const ObjLibError error =
            ObjLib_PathToType(*folder.get() != '\0' ? folder.get() : "/", &type);
        if (error != OBJLIB_SUCCESS) {
            MISC_LOG(logError, "Failed to get the default object type: %s",
                     ObjLib_Err2String(error));
            return DiskLib_MakeErrorFromObj(error);
        }
    }
    if (!DiskLibIsObjTypeSupported(createType, type)) {
        MISC_LOG(logError, "%s is not supported on %s.", DiskLib_CreateTypeStr(createType),
                 ObjLib_Type2Str(type));
        return DISKLIB_NOTSUPPORTED;
    }
    *objType = type;
    return DISKLIB_SUCCESS;
}

uint32_t DiskLibFlagsToObjFlags(DiskLibOpenFlags flags) {
    uint32_t result = 0;
    if ((flags & OPEN_RDONLY) == 0) {
        result |= FILEIO_OPEN_ACCESS_WRITE;
    }
    if ((flags & OPEN_LOCK) != 0 && diskLibMiscOptions.objLockOnOpenLock) {
        result |= FILEIO_OPEN_ACCESS_LOCK;
    }
    for (const FlagMapping& mapping : flagMappings) {
        if ((flags & mapping.disk) != 0) {
            result |= mapping.object;
        }
    }
    return result;
}

DiskLibError DiskLib_CopyObjExtParams(const ObjExtParams* params, ObjExtParams** copy) {
    const ObjLibError error = ObjLib_CopyExtParams(params, copy);
    if (error != OBJLIB_SUCCESS) {
        MISC_LOG(logError, "Failed to copy object params: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

void DiskLib_FreeObjExtParams(ObjExtParams** params) {
    if (params != nullptr && *params != nullptr) {
        ObjLib_FreeExtParams(params);
    }
}
