// Which create type a child gets. Hosts may ask for any, but the hypervisor's volumes don't take
// every type, and a chain stays with one sparse format.
#include <string>

#include "base/owned.h"
#include "io/file.h"
#include "io/fileVolume.h"
#include "lifecycle/diskLibChildInt.h"
#include "object/objLib.h"
#include "system/featureState.h"

namespace {

constexpr uint32_t seSparseGrain = 8;
constexpr uint16_t garnSparseVolumes[] = {0xF530, 0xF531};

DiskLibError GetDirectory(const char* path, std::string* directory) {
    const Owned<char> full(File_FullPath(path));
    if (full == nullptr) {
        DISKLIB_LOG(logError, "LIB_CREATE   ", "Failed to get full path for '%s'.", path);
        return DISKLIB_INVAL;
    }
    char* text = nullptr;
    File_GetPathName(full.get(), &text, nullptr);
    const Owned<char> folder(text);
    *directory = *folder != '\0' ? folder.get() : "/";
    return DISKLIB_SUCCESS;
}

// How large a garnSparse file can get, in sectors.
uint64_t GarnSparseSize(uint64_t capacity) {
    const uint64_t tables = (capacity + 4095) / 4096;
    const uint64_t directory = (tables * 4 + 511) / 512 + 4;
    return capacity + tables * 32 + (directory + 7) / 8 * 8;
}

void UseSeSparse(DiskLibCreateParam* param) {
    param->createType = DISKLIB_CREATE_SE_SPARSE;
    param->cowGran = seSparseGrain;
}

void UseBrelSparse(DiskLibCreateParam* param) {
    param->createType = DISKLIB_CREATE_BREL_SPARSE;
    param->allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    param->cowGran = 1;
}

// Whether the storage has a sparse format of its own, and the library knows it.
bool HasNativeSparse(const ChainInfo* parent, const DiskLibCreateParam* param) {
    const DiskLinkInfo* top = parent->links.front();
    ObjType type = OBJ_TYPE_NONE;
    if ((param->flags & CREATE_NO_NATIVE_SPARSE) != 0 ||
        ObjLib_SupportsNativeSparse(param->fileName, top->objParams, &type) != OBJLIB_SUCCESS) {
        return false;
    }
    if (type != OBJ_TYPE_BREL) {
        DISKLIB_LOG(logWarning, "LIB_CREATE   ",
                    "Object backing type '%s' claims native sparse support, but DiskLib does not "
                    "know how. Declining native sparse request.",
                    ObjLib_Type2Str(type));
        return false;
    }
    return top->createType == DISKLIB_CREATE_GARN || top->createType == DISKLIB_CREATE_BREL_SPARSE;
}

// Why a garnSparse child can't be one; NULL when it can.
DiskLibError WhyNotGarnSparse(const DiskLibInfo* parent, const char* name, const char** reason) {
    *reason = nullptr;
    if (FeatureState_IsOn(FEATURE_SE_SPARSE_REDO) &&
        !DiskLibAllowGarnSparse(name, parent->capacity)) {
        *reason = "garnSparse is only allowed in garn5";
    } else if (parent->logicalSectorSize == 4096) {
        *reason = "parent sector size is 4KN";
    } else if (GarnSparseSize(parent->capacity) > UINT32_MAX) {
        *reason = "capacity is > 2TB";
    } else {
        std::string directory;
        const DiskLibError error = GetDirectory(name, &directory);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (!DiskLib_IsGarnSparseSupported(directory.c_str())) {
            *reason = "the filesystem does not support GARNSPARSE";
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

bool DiskLibAllowGarnSparse(const char* path, uint64_t capacity) {
    std::string directory;
    uint16_t type = 0;
    if (GarnSparseSize(capacity) > UINT32_MAX || !DiskLibOk(GetDirectory(path, &directory))) {
        return false;
    }
    if (File_GetGarnFSType(directory.c_str(), -1, &type) != 0) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Failed to get GARN filesystem type on '%s'.",
                    directory.c_str());
        return false;
    }
    return type == garnSparseVolumes[0] || type == garnSparseVolumes[1];
}

DiskLibError DiskLibAdjustDataDiskCreateType(DiskLibHandle parent, const DiskLibInfo* parentInfo,
                                             const ChainInfo* parentChain,
                                             DiskLibCreateParam* param) {
    const DiskLibCreateType wanted = param->createType;
    if (!DiskLib_IsGarn(wanted)) {
        return DISKLIB_SUCCESS;
    }
    bool dictated = false;
    DiskLibCreateType type = 0;
    uint32_t grain = 0;
    DiskLibError error = DiskLib_GetSparseDiskInfo(parent, &dictated, &type, &grain);
    if (!DiskLibOk(error)) {
        return error;
    }
    const char* reason = nullptr;
    if (dictated) {
        reason = "its parents have that type";
        param->createType = type;
        param->grainSize = param->cowGran = grain;
        if (type == DISKLIB_CREATE_BREL_SPARSE) {
            param->allocType = DISKLIB_ALLOCATE_ON_DEMAND;
        }
    } else if ((wanted == DISKLIB_CREATE_GARN_SPARSE || wanted == DISKLIB_CREATE_SE_SPARSE) &&
               HasNativeSparse(parentChain, param)) {
        reason = "the storage supports it";
        UseBrelSparse(param);
    } else if (wanted == DISKLIB_CREATE_GARN_SPARSE) {
        error = WhyNotGarnSparse(parentInfo, param->fileName, &reason);
        if (DiskLibOk(error) && reason != nullptr) {
            UseSeSparse(param);
        }
    }
    if (param->createType != wanted) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                    "Overriding create type of child disk '%s' from %s to %s because %s.",
                    param->fileName, DiskLib_CreateTypeStr(wanted),
                    DiskLib_CreateTypeStr(param->createType), reason);
    }
    return error;
}

DiskLibError DiskLibAdjustDigestCreateType(const DiskLibInfo* dataInfo, DiskLibCreateParam* param,
                                           const char* digestName) {
    const ObjExtParams* dataParams = dataInfo->objParams;
    const bool onBrel = dataParams != nullptr && dataParams->objType == OBJ_TYPE_BREL;
    if (DiskLib_IsSparse(dataInfo->topCreateType)) {
        param->createType = dataInfo->topCreateType;
        if (param->createType == DISKLIB_CREATE_BREL_SPARSE) {
            UseBrelSparse(param);
        }
    } else if (param->createType != DISKLIB_CREATE_GARN_SPARSE) {
        param->createType = DISKLIB_CREATE_SE_SPARSE;
    } else {
        std::string directory;
        const DiskLibError error = GetDirectory(digestName, &directory);
        if (!DiskLibOk(error)) {
            return error;
        }
        if (FeatureState_IsOn(FEATURE_SE_SPARSE_REDO) &&
            !DiskLibAllowGarnSparse(digestName, dataInfo->capacity)) {
            param->createType = DISKLIB_CREATE_SE_SPARSE;
        }
        if (dataInfo->logicalSectorSize == 4096 ||
            !DiskLib_IsGarnSparseSupported(directory.c_str())) {
            param->createType = DISKLIB_CREATE_SE_SPARSE;
            bool valid = false;
            const ObjLibError objError =
                onBrel ? ObjLib_ObjClassValidForBackendByPath(digestName, nullptr, OBJ_CLASS_DIGEST,
                                                              OBJ_TYPE_BREL, &valid)
                       : OBJLIB_SUCCESS;
            if (objError != OBJLIB_SUCCESS) {
                DISKLIB_LOG(logError, "LIB_CREATE   ",
                            "Failed to check if digest can be backed by Brel object: %s.",
                            ObjLib_Err2String(objError));
                return DiskLib_MakeErrorFromObj(objError);
            }
            if (valid) {
                UseBrelSparse(param);
            }
        }
    }
    if (param->objParams != nullptr && param->objParams->objType == OBJ_TYPE_BREL &&
        dataParams != nullptr && !onBrel) {
        param->objParams->objType = dataParams->objType;
    }
    DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Create type of digest disk '%s' is chosen as %s.",
                digestName, DiskLib_CreateTypeStr(param->createType));
    return DISKLIB_SUCCESS;
}
