// What is asked of a new disk, and the objects that it is made of.
#include "disk/diskLibCreateParam.h"

#include <cstring>
#include <memory>
#include <string>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibSizeInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objLib.h"

namespace {

constexpr uint64_t defaultGrain = 128;
constexpr int ownerMode = 0600;
constexpr int everybodyMode = 0666;

// Which fields of a record a create type has.
enum Fields : uint32_t {
    capacityField = CREATE_PARAM_GET_CAPACITY | CREATE_PARAM_SET_CAPACITY,
    nameField = CREATE_PARAM_GET_FILE_NAME | CREATE_PARAM_SET_FILE_NAME,
    grainField = CREATE_PARAM_GET_GRAIN_SIZE | CREATE_PARAM_SET_GRAIN_SIZE,
};

bool IsHostedSparse(DiskLibCreateType type) {
    return DiskLib_HostedSparseOnly(type);
}

uint32_t FieldsOf(DiskLibCreateType type) {
    if (IsHostedSparse(type)) {
        return capacityField | nameField | grainField;
    }
    switch (type) {
        case DISKLIB_CREATE_MONOLITHIC_FLAT:
        case DISKLIB_CREATE_LEGACY_SPARSE:
        case DISKLIB_CREATE_TWOGB_FLAT:
            return capacityField | nameField;
        case DISKLIB_CREATE_FULL_DEVICE:
            return CREATE_PARAM_GET_FILE_NAME;
        case DISKLIB_CREATE_PARTITIONED_DEVICE:
        case DISKLIB_CREATE_CUSTOM:
            return CREATE_PARAM_GET_FILE_NAME | CREATE_PARAM_GET_CAPACITY;
        default:
            return DiskLib_IsGarn(type) ? capacityField | nameField | grainField : 0;
    }
}

uint64_t CapacityOf(const DiskLibCreateParam* param) {
    uint64_t capacity = param->capacity;
    if (param->createType == DISKLIB_CREATE_PARTITIONED_DEVICE) {
        capacity = param->partitions->facts.capacity / DISKLIB_SECTOR_SIZE;
    } else if (param->createType == DISKLIB_CREATE_CUSTOM) {
        capacity = 0;
        for (int32_t i = 0; i < param->numExtents; i++) {
            const uint64_t length = param->extents[i].length;
            capacity = length > UINT64_MAX - capacity ? UINT64_MAX : capacity + length;
        }
    }
    return capacity;
}

constexpr char invalid[] = "*INVALID*";

const char* YesNo(bool value) {
    return value ? "TRUE" : "FALSE";
}

const char* OrEmpty(const char* text) {
    return text != nullptr ? text : "";
}

#define DUMP(format, ...) Log("DISKLIB-LIB_CREATE   : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

const char* ExtentFamily(uint32_t type) {
    switch (type) {
        case EXTENT_SPARSE:
            return "SPARSE";
        case EXTENT_FLAT:
            return "FLAT";
        case EXTENT_GARN:
        case EXTENT_GARN_LEGACY:
        case EXTENT_GARN_SPARSE:
        case EXTENT_GARN_RDM:
        case EXTENT_GARN_RAW:
        case EXTENT_GARN_LEGACY_SPARSE:
        case EXTENT_GARN_LEGACY_RDM:
        case EXTENT_SE_SPARSE:
            return "GARN";
        default:
            return invalid;
    }
}

void DumpLegacyMagic(const DiskLibLegacyMagic& magic) {
    DUMP("legacyMagic.isRoot: %s", YesNo(magic.isRoot));
    DUMP("legacyMagic.generation: %d", magic.generation);
    DUMP("legacyMagic.driveType: %s", OrEmpty(magic.driveType));
    DUMP("legacyMagic.virtualHWVersion: %d", magic.virtualHWVersion);
    DUMP("legacyMagic.toolsVersion: %d", magic.toolsVersion);
    DUMP("legacyMagic.diskNum: %d", magic.diskNum);
    DUMP("legacyMagic.numDisks: %d", magic.numDisks);
    if (magic.isRoot) {
        DUMP("legacyMagic.totalCylinders: %d", magic.totalCylinders);
        DUMP("legacyMagic.totalHeads: %d", magic.totalHeads);
        DUMP("legacyMagic.totalSectors: %d", magic.totalSectors);
    } else {
        DUMP("legacyMagic.parentGeneration: %d", magic.parentGeneration);
        DUMP("legacyMagic.parentFileName: %s", magic.parentFileName);
    }
    DUMP("legacyMagic.totalCapacity: %d", magic.totalCapacity);
    DUMP("legacyMagic.singleCOWDiskSize: %d", magic.singleCOWDiskSize);
}

void DumpExtent(const DiskLibExtentCreateParam& extent) {
    constexpr const char* access[] = {invalid, "Read Only", "Read/Write", "No Access"};
    constexpr const char* kinds[] = {invalid, "NEW", "LEGACY"};
    const auto name = [](const auto& names, uint32_t value) {
        return names[value < std::size(names) ? value : 0];
    };
    const char* family = ExtentFamily(extent.extentType);
    DUMP("DiskLibDumpExtentCreateParam: %p", static_cast<const void*>(&extent));
    DUMP("----------------------------------");
    DUMP("backingFile: %s", OrEmpty(extent.backingFile));
    DUMP("perm: %s", name(access, extent.perm));
    DUMP("hintFile: %s", OrEmpty(extent.hintFile));
    DUMP("length: %lu", extent.length);
    DUMP("type: %s", family);
    if (extent.extentType == EXTENT_SPARSE) {
        DUMP("grainSize: %lu", extent.sparse.grainSize);
        DUMP("embeddedDescSize: %lu", extent.sparse.embeddedDescSize);
        DUMP("sparseLegacyType: %s", name(kinds, extent.sparse.sparseLegacyType));
        DUMP("dynamicAllocGT: %s", YesNo(extent.sparse.dynamicAllocGT));
        if (extent.sparse.legacyMagic == nullptr) {
            DUMP("legacyMagic: (NULL)");
        } else {
            DumpLegacyMagic(*extent.sparse.legacyMagic);
        }
    } else if (extent.extentType == EXTENT_FLAT) {
        DUMP("allocate: %s", DiskLibAllocateType2Str(extent.flat.allocateType));
        DUMP("create: %s", YesNo(extent.create));
        DUMP("backingFileOffset: %lu", extent.flat.backingFileOffset);
    } else if (family != invalid && extent.extentType != EXTENT_GARN_LEGACY) {
        DUMP("create: %s", YesNo(extent.create));
        DUMP("allocateOnDemand: %d", extent.flat.allocateType == DISKLIB_ALLOCATE_ON_DEMAND);
        DUMP("cowGran: %d", extent.flat.cowGran);
        DUMP("devicePath: '%s'", OrEmpty(extent.flat.devicePath));
    }
}

std::string TypeInfo(DiskLibCreateParam* param) {
    switch (param->createType) {
        case DISKLIB_CREATE_CUSTOM:
            for (int32_t i = 0; param->extents != nullptr && i < param->numExtents; i++) {
                DumpExtent(param->extents[i]);
            }
            return "numExtents=" + std::to_string(param->numExtents);
        case DISKLIB_CREATE_MONOLITHIC_SPARSE:
        case DISKLIB_CREATE_TWOGB_SPARSE:
        case DISKLIB_CREATE_STREAM_OPTIMIZED:
            return "grainSize=" + std::to_string(param->grainSize);
        case DISKLIB_CREATE_MONOLITHIC_FLAT:
            return std::string("allocateType=") + DiskLibAllocateType2Str(param->allocType);
        case DISKLIB_CREATE_LEGACY_SPARSE:
            return std::string("dynamicAllocGT=") + YesNo(param->dynamicAllocGT);
        case DISKLIB_CREATE_TWOGB_FLAT:
            return std::string("allocate=") + YesNo(param->allocate);
        case DISKLIB_CREATE_FULL_DEVICE:
            return std::string("device='") + OrEmpty(param->devicePath) + "'";
        case DISKLIB_CREATE_GARN:
        case DISKLIB_CREATE_GARN_SPARSE:
        case DISKLIB_CREATE_SE_SPARSE:
        case DISKLIB_CREATE_BREL_SPARSE:
            return "cowGran=" + std::to_string(param->cowGran) +
                   " allocType=" + std::to_string(param->allocType);
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
        case DISKLIB_CREATE_GARN_RAW:
            return std::string("devicePath='") + OrEmpty(param->devicePath) + "'";
        default:
            return "";
    }
}

DiskLibError AskCapability(const ObjExtParams* parent, const char* capability, const char* child,
                           bool* capable) {
    const ObjLibError error =
        ObjLib_IsCapabilitySupportedByObjID(nullptr, parent, capability, capable);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-LIB_CREATE   : Failed to obtain %s capability for creating child '%s': %s\n",
            capability, child, ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// The type that suits a child of the disk on this host.
DiskLibError ChooseChildType(const DiskLibInfo* parent, const char* child,
                             DiskLibCreateParam* param) {
    if (HostType_OSIsMlb()) {
        const ObjExtParams* objParams = parent->objParams;
        if (objParams != nullptr &&
            (objParams->objType != OBJ_TYPE_PLOX || !DiskLib_IsSparse(parent->topCreateType))) {
            DiskLibError error =
                AskCapability(objParams, "nativePossible", child, &param->nativePossible);
            if (DiskLibOk(error)) {
                error = AskCapability(objParams, "nativeSnapRWPossible", child,
                                      &param->nativeSnapRWPossible);
            }
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        if (objParams != nullptr && objParams->objType == OBJ_TYPE_PMEM) {
            param->createType = DISKLIB_CREATE_GARN;
            return DISKLIB_SUCCESS;
        }
        if (DiskLib_IsGarn(parent->createType) ||
            parent->createType == DISKLIB_CREATE_MONOLITHIC_FLAT) {
            param->createType = DISKLIB_CREATE_GARN_SPARSE;
            param->cowGran = 1;
            return DISKLIB_SUCCESS;
        }
    }
    if (DiskLib_IsLegacy(parent->createType)) {
        param->createType = DISKLIB_CREATE_LEGACY_SPARSE;
        return DISKLIB_SUCCESS;
    }
    // One file, if the volume takes it with all of the disk's data.
    const uint64_t tables = (parent->capacity + defaultGrain * 512 - 1) / (defaultGrain * 512);
    const bool oneFile =
        !HostType_OSIsMlb() && DiskLib_IsMonolithic(parent->createType) &&
        DiskLibSupportsSize(child, (parent->capacity + tables * 8) * DISKLIB_SECTOR_SIZE, true);
    param->createType = oneFile ? DISKLIB_CREATE_MONOLITHIC_SPARSE : DISKLIB_CREATE_TWOGB_SPARSE;
    param->grainSize = defaultGrain;
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_CreateParamGetOrSet(DiskLibCreateParam* param,
                                         DiskLibCreateParamQuery* query) {
    const DiskLibCreateParamQuery wanted = *query;
    *query = {};
    if (param->createType == DISKLIB_CREATE_CUSTOM && param->extents == nullptr) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Invalid extent descriptor");
        return DISKLIB_SUCCESS;
    }
    uint32_t fields = FieldsOf(param->createType);
    if (param->createType == DISKLIB_CREATE_PARTITIONED_DEVICE && param->partitions == nullptr) {
        fields &= ~CREATE_PARAM_GET_CAPACITY;
    }
    const auto decide = [&](uint32_t set, uint32_t get) {
        const uint32_t bit = (wanted.mask & set) != 0 ? set : wanted.mask & get;
        return bit & fields;
    };
    switch (decide(CREATE_PARAM_SET_CAPACITY, CREATE_PARAM_GET_CAPACITY)) {
        case CREATE_PARAM_SET_CAPACITY:
            param->capacity = wanted.capacity;
            query->mask |= CREATE_PARAM_SET_CAPACITY;
            break;
        case CREATE_PARAM_GET_CAPACITY:
            query->capacity = CapacityOf(param);
            query->mask |= CREATE_PARAM_GET_CAPACITY;
            break;
    }
    switch (decide(CREATE_PARAM_SET_FILE_NAME, CREATE_PARAM_GET_FILE_NAME)) {
        case CREATE_PARAM_SET_FILE_NAME:
            param->fileName = wanted.fileName;
            query->mask |= CREATE_PARAM_SET_FILE_NAME;
            break;
        case CREATE_PARAM_GET_FILE_NAME:
            query->fileName = param->fileName == nullptr &&
                                      param->createType == DISKLIB_CREATE_CUSTOM &&
                                      param->numExtents > 0
                                  ? param->extents[0].backingFile
                                  : param->fileName;
            query->mask |= CREATE_PARAM_GET_FILE_NAME;
            break;
    }
    const bool hosted = IsHostedSparse(param->createType);
    switch (decide(CREATE_PARAM_SET_GRAIN_SIZE, CREATE_PARAM_GET_GRAIN_SIZE)) {
        case CREATE_PARAM_SET_GRAIN_SIZE:
            if (hosted) {
                param->grainSize = wanted.grainSize;
            } else {
                param->cowGran = static_cast<uint32_t>(wanted.grainSize);
            }
            query->mask |= CREATE_PARAM_SET_GRAIN_SIZE;
            break;
        case CREATE_PARAM_GET_GRAIN_SIZE:
            query->grainSize = hosted ? param->grainSize : param->cowGran;
            query->mask |= CREATE_PARAM_GET_GRAIN_SIZE;
            break;
    }
    return DISKLIB_SUCCESS;
}

KeySafeUserRing* DiskLibRingOf(const DiskLibCreateParam* param) {
    return param->crypto != nullptr && param->crypto->mode != 0 ? param->crypto->userRing : nullptr;
}

void DiskLibDumpCreateParam(DiskLibCreateParam* param, bool asChild) {
    if (param == nullptr) {
        return;
    }
    const std::string info = TypeInfo(param);
    DiskLibCreateParamQuery query = {};
    query.mask =
        CREATE_PARAM_GET_CAPACITY | CREATE_PARAM_GET_FILE_NAME | CREATE_PARAM_GET_GRAIN_SIZE;
    DiskLib_CreateParamGetOrSet(param, &query);
    const bool compressed = param->createType == DISKLIB_CREATE_STREAM_OPTIMIZED ||
                            (IsHostedSparse(param->createType) && param->compressAlgorithm != 0);
    const char* type = OrEmpty(DiskLib_CreateTypeStr(param->createType));
    const char* policy = param->objParams != nullptr ? OrEmpty(param->objParams->policy) : "";
    if (asChild) {
        Log("DISKLIB-LIB_CREATE   : Child \"%s\" -- %s %s%s%s policy='%s' spifSpecList='%s' "
            "logicalSectorSize=%u, physicalSectorSize=%u\n",
            OrEmpty(query.fileName), type, compressed ? "COMPRESSED " : "",
            param->crypto != nullptr ? "ENCRYPTED " : "", info.c_str(), policy,
            OrEmpty(param->spifSpecList), param->logicalSectorSize, param->physicalSectorSize);
        return;
    }
    const Owned<char> size(
        StrUtil_FormatSizeInBytesUnlocalized(query.capacity * DISKLIB_SECTOR_SIZE));
    const bool named =
        param->adapterType >= DISKLIB_ADAPTER_IDE && param->adapterType < DISKLIB_ADAPTER_NONE;
    const Owned<char> adapter(named ? DiskLibAdapterType2Str(param->adapterType)
                                    : UtilSafeStrdup0("Invalid"));
    Log("DISKLIB-LIB_CREATE   : \"%s\" -- %s capacity=%lu (%s) adapter=%s%s%s info=%s objType=%s "
        "policy='%s' spifSpecList='%s'\n",
        OrEmpty(query.fileName), type, query.capacity, size.get(), adapter.get(),
        compressed ? " COMPRESSED" : "", param->crypto != nullptr ? " ENCRYPTED" : "", info.c_str(),
        param->objParams != nullptr ? ObjLib_Type2Str(param->objParams->objType) : "", policy,
        OrEmpty(param->spifSpecList));
}

DiskLibError DiskLib_CreateChildCreateParam(DiskLibHandle parent, const char* childFileName,
                                            DiskLibCreateParam* param) {
    DiskLibInfo* info = nullptr;
    DiskLibError error = DiskLib_GetInfo(parent, &info);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Failed to get disk info: %s",
                    DiskLib_Err2String(error));
        return error;
    }
    *param = {};
    error = ChooseChildType(info, childFileName, param);
    param->fileName = const_cast<char*>(childFileName);
    DiskLib_FreeInfo(info);
    return error;
}

DiskLibError DiskLibCreateObjExtParamsInt(const char* path, DiskLibCreateType createType,
                                          uint32_t objType, uint32_t objClass, const char* policy,
                                          DDB* initialKeys, ObjExtParams** params) {
    if (path == nullptr || params == nullptr) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Invalid parameters.");
        return DISKLIB_INVAL;
    }
    if (objType == 0 || !ObjLib_IsTypeValid(objType)) {
        Log("DISKLIB-LIB_CREATE   : CreateObjExtParams: Object backing type %u is invalid. "
            "Figuring "
            "out the most suitable backing type...\n",
            objType);
        const DiskLibError error = DiskLibGetDefaultObjType(path, createType, &objType);
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ", "failed to determine the object type: %s",
                        DiskLib_Err2String(error));
            return error;
        }
    }
    if (!DiskLibIsObjTypeSupported(createType, objType)) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Object backing type '%s' not supported.",
                    ObjLib_Type2Str(objType));
        return DISKLIB_NOTSUPPORTED;
    }
    const ObjLibError error = ObjLib_CreateExtParams(path, objType, objClass, OBJ_ALLOC_NONE,
                                                     policy, initialKeys, params);
    if (error != OBJLIB_SUCCESS) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "failed to get object params: %s",
                    ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError DiskLib_CreateObjExtParams(const char* path, DiskLibCreateType createType,
                                        uint32_t objType, const char* policy, DDB* initialKeys,
                                        ObjExtParams** params) {
    return DiskLibCreateObjExtParamsInt(path, createType, objType, OBJ_CLASS_VDISK, policy,
                                        initialKeys, params);
}

DiskLibError DiskLibCreateObj(ObjCreateParams* request, const char* hintFile, bool replace) {
    int mode = ownerMode;
    switch (diskLibMiscOptions.createObjMode) {
        case 0:
            break;
        case 1:
            mode = everybodyMode;
            break;
        case 2:
            if (hintFile != nullptr && File_GetFilePermissions(hintFile, &mode)) {
                mode &= everybodyMode;
            } else {
                DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                            "Cannot get file permission (hint '%s'), using default",
                            hintFile != nullptr ? hintFile : "<none>");
                mode = ownerMode;
            }
            break;
        default: {
            using CreateFunction = DiskLibError (*)(ObjCreateParams*, const char*, bool);
            const auto create = reinterpret_cast<CreateFunction>(diskLibMiscOptions.createObjMode);
            return create(request, hintFile, replace);
        }
    }
    request->openAction = replace ? FILEIO_OPEN_REPLACE : FILEIO_OPEN_CREATE_NEW;
    request->access = FILEIO_OPEN_ACCESS_WRITE;
    request->mode = static_cast<uint32_t>(mode);
    const ObjLibError error = ObjLib_Create(request);
    if (error != OBJLIB_SUCCESS) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Cannot create the requested object: %s",
                    ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

DiskLibError DiskLibCreateFile(const char* path, const char* hintFile, bool replace) {
    ObjExtParams params = {};
    params.objType = OBJ_TYPE_FILE;
    params.objClass = OBJ_CLASS_GENERIC;
    ObjCreateParams request = {};
    request.objectID = UtilSafeStrdup0(path);
    request.extParams = &params;
    const DiskLibError error = DiskLibCreateObj(&request, hintFile, replace);
    free(request.objectID);
    return error;
}
