// Extents over a whole device of the hypervisor's host: through a small file that maps it, or by
// the device's own name.
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibObjectsInt.h"
#include "extent/garnInt.h"
#include "io/file.h"
#include "system/id.h"
#include "system/mlbStatus.h"
#include "system/mlbSyscall.h"
#include "system/posix.h"

#define RDM_LOG(format, ...) \
    Log("DISKLIB-GARN_RDM : %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr char unknownDevice[] = "none:0:0:0";

const char* DeviceIDOf(const KernelRawDiskQuery& query) {
    return query.deviceID[0] != '\0' ? query.deviceID : unknownDevice;
}

DiskLibError QueryRDM(const char* path, KernelRawDiskQuery* query) {
    *query = {};
    char* folderText = nullptr;
    char* baseText = nullptr;
    File_GetPathName(path, &folderText, &baseText);
    const Owned<char> folder(folderText);
    const Owned<char> base(baseText);
    const Owned<char> full(File_FullPath(folder.get()));
    if (full == nullptr) {
        RDM_LOG("Failed to get full path for '%s'.", path);
        return DISKLIB_INVAL;
    }
    if (strlen(base.get()) >= sizeof query->name) {
        return DISKLIB_NAMETOOLONG;
    }
    strcpy(query->name, base.get());
    const int descriptor = Posix_Open(full.get(), O_RDONLY | O_CLOEXEC);
    if (descriptor < 0) {
        RDM_LOG("Could not open '%s'.", full.get());
        return DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(errno));
    }
    const int error =
        Kernel_Ioctl(descriptor, IOCTLCMD_GARN_QUERY_RAW_DISK, query) == 0 ? 0 : errno;
    close(descriptor);
    if (error != 0) {
        return DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(error));
    }
    query->deviceID[sizeof query->deviceID - 1] = '\0';
    return DISKLIB_SUCCESS;
}

DiskLibError VerifyRawDevice(const DiskLibExtentCreateParam* param) {
    const char* device = param->flat.devicePath;
    if (device == nullptr) {
        GARN_LOG("No device path specified");
        return DISKLIB_INVAL;
    }
    if (!File_Exists(device)) {
        GARN_LOG("raw device '%s' not found.", device);
        return DISKLIB_FILENOTFOUND;
    }
    if (!DiskLibIsExtentPathSecure("", device, EXTENT_GARN_RAW)) {
        GARN_LOG("'%s' is not a raw disk", device);
        return DISKLIB_INVALIDDEVICE;
    }
    return DISKLIB_SUCCESS;
}

// The kernel only lets the super-user map devices.
class SuperUser {
public:
    SuperUser() : mReal(getuid()), mEffective(geteuid()) {
        Id_SetRESUid(0, 0, static_cast<uid_t>(-1));
    }
    ~SuperUser() {
        Id_SetRESUid(mReal, mEffective, static_cast<uid_t>(-1));
    }
    SuperUser(const SuperUser&) = delete;
    SuperUser& operator=(const SuperUser&) = delete;

private:
    uid_t mReal;
    uid_t mEffective;
};

DiskLibError CreateRDM(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                       DiskLibProgressRecord*) {
    if (!param->create) {
        return DISKLIB_SUCCESS;
    }
    const Owned<char> path(File_FullPath(param->backingFile));
    const char* given = param->flat.devicePath;
    const Owned<char> device(given != nullptr ? Posix_RealPath(given) : nullptr);
    if (path == nullptr || device == nullptr) {
        RDM_LOG("Failed to resolve either '%s' or '%s'", param->backingFile,
                given != nullptr ? given : "");
        return DISKLIB_INVALIDDEVICE;
    }
    const SuperUser rights;
    RDM_LOG("'%s:%s", path.get(), device.get());
    const DiskLibError error = VerifyRawDevice(param);
    if (!DiskLibOk(error)) {
        return error;
    }
    char reason[256];
    if (!MlbSyscall_Init(false, reason, sizeof reason)) {
        RDM_LOG("Failed to initialize molbane syscall interface: %s", reason);
        return DiskLib_MakeErrorFromSystem(ENOSYS);
    }
    const char* name = strrchr(device.get(), '/') + 1;
    const MLB_ReturnStatus status = Kernel_Syscall(SYSCALL_MAP_DEVICE, path.get(), name,
                                                   geteuid() & 0xFFFF, getegid() & 0xFFFF, 0600);
    if (status != MLB_OK) {
        const DiskLibError result =
            DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(MLB_ReturnStatusToErrno(status)));
        RDM_LOG("failed to create map: %s (0x%x, %s)", DiskLib_Err2String(result), status,
                MLB_ReturnStatusToString(status));
        return result;
    }
    return DISKLIB_SUCCESS;
}

// The device is there already.
DiskLibError CreateRaw(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                       DiskLibProgressRecord*) {
    const DiskLibError error = VerifyRawDevice(param);
    Log("DISKLIB-GARN_RAW : \"%s\" : %s\n", param->backingFile,
        DiskLibOk(error) ? "success" : DiskLib_Err2String(error));
    return error;
}

DiskLibError OpenRDM(const ExtentOpenParams* params, const char* text, const char* directory,
                     CryptoSectorCipherCtx*, Extent** extent) {
    const DiskLibError error = GarnExtentCommonOpen(&garnRDMExtentInterface, EXTENT_GARN_RDM,
                                                    params, text, directory, extent);
    if (DiskLibOk(error) && GarnOf(*extent)->fileSize != 0) {
        (*extent)->params.size = GarnOf(*extent)->fileSize / DISKLIB_SECTOR_SIZE;
    }
    return error;
}

DiskLibError OpenRaw(const ExtentOpenParams* params, const char* text, const char* directory,
                     CryptoSectorCipherCtx*, Extent** extent) {
    return GarnExtentCommonOpen(&garnRawExtentInterface, EXTENT_GARN_RAW, params, text, directory,
                                extent);
}

DiskLibError GetInfo(Extent* extent, ExtentInfo** result) {
    DiskLibError error = GarnExtentCommonGetInfo(extent, result);
    if (DiskLibOk(error) && (extent->params.openFlags & OPEN_INFO_ONLY) == 0) {
        error = GarnRDMExtentPopulateDeviceInfo(GarnOf(extent), *result);
        if (!DiskLibOk(error)) {
            ExtentInfoFree(*result);
        }
    }
    return error;
}

// The device has all its space.
DiskLibError GetSize(Extent* extent, uint32_t, DiskLibSizeInfo* size) {
    const DiskLibError error = GarnExtentCommonGetPosixSize(extent, size);
    size->sizes[DISKLIB_SIZE_ALLOCATED] = size->sizes[DISKLIB_SIZE_UNIQUE] =
        size->sizes[DISKLIB_SIZE_LOGICAL];
    return error;
}

DiskLibError GetSpaceUsedInfo(Extent* extent, ExtentSpaceUsed* used) {
    KernelRawDiskQuery query;
    const DiskLibError error = QueryRDM(GarnOf(extent)->fileName.c_str(), &query);
    if (DiskLibOk(error)) {
        *used = {UtilSafeStrdup0(DeviceIDOf(query)), extent->params.size * DISKLIB_SECTOR_SIZE};
    }
    return error;
}

char* GetRawExtentLine(Extent* extent) {
    const std::string& name = GarnOf(extent)->fileName;
    const Owned<char> device(Posix_RealPath(name.c_str()));
    return UtilSafeStrdup0(('"' + (device != nullptr ? device.get() : name) + '"').c_str());
}

}  // namespace

bool GarnRDMIsLegacyMapping(const char* path) {
    KernelRawDiskQuery query;
    return DiskLibOk(QueryRDM(path, &query));
}

DiskLibError GarnRDMExtentPopulateDeviceInfo(const GarnExtent* extent, ExtentInfo* info) {
    KernelRawDiskQuery query;
    const DiskLibError error = QueryRDM(extent->fileName.c_str(), &query);
    if (!DiskLibOk(error)) {
        RDM_LOG("Could not query raw disk: %s", DiskLib_Err2String(error));
        return error;
    }
    info->deviceID = UtilSafeStrdup0(DeviceIDOf(query));
    info->deviceInfo = static_cast<uint8_t*>(UtilSafeMalloc0(sizeof query.deviceInfo));
    memcpy(info->deviceInfo, query.deviceInfo, sizeof query.deviceInfo);
    return DISKLIB_SUCCESS;
}

const ExtentInterface garnRDMExtentInterface = {
    .name = "garnRDM",
    .Open = OpenRDM,
    .Close = GarnExtentCommonClose,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Direct = GarnExtentCommonDirect,
    .Create = CreateRDM,
    .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
    .GetExtentLine = GarnExtentCommonGetExtentLine,
    .GetInfo = GetInfo,
    .SetInfo = GarnExtentCommonSetInfo,
    .Wait = GarnExtentCommonWait,
    .SyncData = GarnExtentCommonSyncData,
    .GetSize = GetSize,
    .GetSpaceUsedInfo = GetSpaceUsedInfo,
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};

const ExtentInterface garnRawExtentInterface = {
    .name = "garnRaw",
    .Open = OpenRaw,
    .Close = GarnExtentCommonClose,
    .RWv = GarnExtentCommonRWv,
    .DoRWv = GarnExtentCommonDoRWv,
    .Direct = GarnExtentCommonDirect,
    .Create = CreateRaw,
    .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
    .GetExtentLine = GetRawExtentLine,
    .GetInfo = GarnExtentCommonGetInfo,
    .SetInfo = GarnExtentCommonSetInfo,
    .Wait = GarnExtentCommonWait,
    .SyncData = GarnExtentCommonSyncData,
    .GetSize = GarnExtentCommonGetSize,
    .GetSpaceUsedInfo = GarnExtentCommonGetSpaceUsedInfo,
    .GetObjHandle = GarnExtentCommonGetObjHandle,
};
