// Which sector and block sizes storage supports.
#include <strings.h>

#include <cerrno>
#include <cstring>

#include "base/hostType.h"
#include "base/owned.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibSectorSizeInt.h"
#include "io/file.h"
#include "object/objLib.h"
#include "system/err.h"
#include "system/featureState.h"

namespace {

constexpr uint32_t largeSectorSize = 4096;

// Bits of a volume's support for sector sizes.
constexpr uint32_t supports512 = 0x1;
constexpr uint32_t supports4096 = 0x4;

constexpr uint32_t firstVersionWithFormats = 6;
constexpr uint16_t typesWithoutSparse[] = {0xF532, 0xF533};

uint32_t MaskForVolume(const GarnAttributes* attributes, bool large) {
    const uint32_t all = large ? supports512 | supports4096 : supports512;
    for (const char* name : {"brel", "NFS", "PMEM", "plox"}) {
        if (strncasecmp(attributes->fsType, name, strlen(name)) == 0) {
            return all;
        }
    }
    if (strncasecmp(attributes->fsType, "GARN", 4) != 0 ||
        attributes->version < firstVersionWithFormats) {
        return supports512;
    }
    if (attributes->sectorFormat != 2 && attributes->sectorFormat != 3) {
        return all;
    }
    if (attributes->logicalSectorSize == DISKLIB_SECTOR_SIZE) {
        return supports512;
    }
    return attributes->logicalSectorSize == largeSectorSize && large ? supports4096 : 0;
}

}  // namespace

DiskLibError DiskLib_GetStorageSectorSizeSupport(const char* path, uint32_t* mask) {
    *mask = 0;
    if (!HostType_OSIsMlb()) {  // only the hypervisor's volumes tell
        *mask = supports512;
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    const DiskLibError error = DiskLib_MakeErrorFromObj(ObjLib_PathToVCFSRoot(path, true, &text));
    Owned<char> root(text);
    if (error == DISKLIB_INVAL) {
        const Owned<char> full(File_FullPath(path));
        if (full == nullptr) {
            MISC_LOG(logError, "Failed to get VCFS root for '%s': %s", path,
                     DiskLib_Err2String(error));
            return DISKLIB_FILENOTFOUND;
        }
        File_GetPathName(full.get(), &text, nullptr);
        root.reset(text);
    } else if (!DiskLibOk(error)) {
        return error;
    }
    GarnAttributes* record = nullptr;
    if (File_GetGarnAttributes(root.get(), &record) != 0) {
        const int systemError = errno;
        MISC_LOG(logError, "File_GetGarnAttributes failed: %s: %s", root.get(),
                 Err_Errno2String(systemError));
        return DiskLib_MakeErrorFromSystem(systemError != 0 ? systemError : EIO);
    }
    const Owned<GarnAttributes> attributes(record);
    *mask = MaskForVolume(attributes.get(), FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS));
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_CheckSectorSizeSupport(DiskLibCreateType type, uint64_t capacity,
                                            uint32_t logicalSize, uint32_t physicalSize,
                                            uint32_t mask, const char* path) {
    bool supported = logicalSize == physicalSize;
    switch (type) {
        case DISKLIB_CREATE_GARN_LEGACY_RDM:
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
        case DISKLIB_CREATE_GARN_RAW:
            supported = supported && logicalSize == DISKLIB_SECTOR_SIZE;
            break;
        default:
            if (path != nullptr) {
                const DiskLibError error = DiskLib_GetStorageSectorSizeSupport(path, &mask);
                if (!DiskLibOk(error)) {
                    MISC_LOG(logError, "Failed to get storage sector size support for \"%s\": %s",
                             path, DiskLib_Err2String(error));
                    return error;
                }
            }
            if (logicalSize == DISKLIB_SECTOR_SIZE) {
                supported = supported && (mask & supports512) != 0;
            } else if (logicalSize == largeSectorSize) {
                supported = supported && (mask & supports4096) != 0 &&
                            capacity % (largeSectorSize / DISKLIB_SECTOR_SIZE) == 0;
            } else {
                supported = supported && logicalSize == 1;
            }
    }
    if (!supported) {
        MISC_LOG(logError,
                 "Unsupported virtual disk sector sizes. Path is \"%s\", create type is %s, "
                 "logical sector size is %u, physical sector size is %u, supported flags are "
                 "0x%x.",
                 path != nullptr ? path : "", DiskLib_CreateTypeStr(type), logicalSize,
                 physicalSize, mask);
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibCopySectorSize(DiskLibHandle source, DiskLibHandle destination) {
    const DiskLibError error =
        DiskLibDBCopyEntry(source, destination, "logicalSectorSize", false, true);
    return DiskLibOk(error)
               ? DiskLibDBCopyEntry(source, destination, "physicalSectorSize", false, true)
               : error;
}

DiskLibError DiskLib_GetStorageBlockSizes(DiskLibHandle handle, uint32_t sizes[3]) {
    if (!DiskLibHandleIsValid(handle)) {
        MISC_LOG(logError, "Invalid handle.");
        return DISKLIB_INVAL;
    }
    const DiskLibError error = DiskLinkGetBlockSizes(handle->chain->links, sizes);
    if (!DiskLibOk(error)) {
        MISC_LOG(logError, "Failed to get storage block sizes: %s", DiskLib_Err2String(error));
    }
    return error;
}

bool DiskLib_IsGarnSparseSupported(const char* path) {
    uint16_t type = 0;
    if (File_GetGarnFSType(path, -1, &type) != 0) {
        MISC_LOG(logInfo, "Failed to get GARN filesystem type on '%s'.", path);
        return false;
    }
    for (const uint16_t refused : typesWithoutSparse) {
        if (type == refused) {
            MISC_LOG(logInfo, "garnsparse is not supported on '%s' type %0x.", path, type);
            return false;
        }
    }
    return true;
}
