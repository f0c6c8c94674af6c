// Disks from before the hypervisor's had descriptors: one file each, which ends with a sector that
// says so and keeps what a descriptor would. They are opened, never made.
#include <cerrno>
#include <cstddef>
#include <cstring>

#include "base/hostType.h"
#include "base/util.h"
#include "extent/garnInt.h"
#include "extent/sparseUtil.h"
#include "partition/geometry.h"

#define LEGACY_LOG(format, ...) \
    Log("DISKLIB-GARN_LEGACY : %s: " format "\n", __func__ __VA_OPT__(, ) __VA_ARGS__)

namespace {

constexpr uint32_t tailMagic = 0x83563204;
constexpr char tailText[] = "This is a Zandor Qlx Server disk image.";  // with its NUL

struct __attribute__((packed)) DiskTail {
    uint32_t magic;
    char text[40];
    uint64_t fileSize;    // without the tail
    uint32_t generation;  // the content ID
    uint32_t reserved;
    uint32_t toolsVersion;
    uint32_t virtualHWVersion;
    uint8_t rest[444];
};
static_assert(sizeof tailText == sizeof(DiskTail::text));
static_assert(sizeof(DiskTail) == DISKLIB_SECTOR_SIZE);

// `position` is where the tail lies, whatever it says itself: elsewhere there may be data.
ObjLibError ReadTail(ObjHandle handle, DiskTail* tail, uint64_t* position) {
    uint64_t size = 0;
    ObjLibError error = ObjLib_GetSize(handle, &size);
    if (error != OBJLIB_SUCCESS) {
        LEGACY_LOG("GetSize failed: '%s'", ObjLib_Err2String(error));
        return error;
    }
    if (size < sizeof *tail) {
        return ObjLib_MakeError(OBJLIB_ERRNO, EINVAL);
    }
    *position = size - sizeof *tail;
    error = ObjLib_Pread(handle, tail, sizeof *tail, *position);
    if (error != OBJLIB_SUCCESS) {
        LEGACY_LOG("failed to get disk tail: %s", ObjLib_Err2String(error));
        return error;
    }
    const bool isTail =
        tail->magic == tailMagic && memcmp(tail->text, tailText, sizeof tailText) == 0;
    return isTail ? OBJLIB_SUCCESS : ObjLib_MakeError(OBJLIB_ERRNO, EINVAL);
}

// Changes what the tail keeps.
template <typename Change>
DiskLibError UpdateTail(const GarnExtent* extent, Change change) {
    DiskTail tail;
    uint64_t position = 0;
    ObjLibError error = ReadTail(extent->objHandle, &tail, &position);
    if (error == OBJLIB_SUCCESS) {
        const DiskTail old = tail;
        change(&tail);
        if (memcmp(&old, &tail, sizeof tail) != 0) {
            LEGACY_LOG("writing tail to offset %lu, gen = %#x", position, tail.generation);
            error = ObjLib_Pwrite(extent->objHandle, &tail, sizeof tail, position);
        }
    }
    if (error != OBJLIB_SUCCESS) {
        LEGACY_LOG("failed to write tail: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// --- Opening

// Without I/O there would be no tail.
DiskLibError OpenWithTail(const ExtentInterface* interface, ExtentType type,
                          const ExtentOpenParams* params, const char* text, const char* directory,
                          Extent** extent) {
    ExtentOpenParams withIO = *params;
    withIO.openFlags &= ~(OPEN_NOIO | OPEN_INFO_ONLY);
    const DiskLibError error =
        GarnExtentCommonOpen(interface, type, &withIO, text, directory, extent);
    const uint64_t sectors = DiskLibOk(error) ? GarnOf(*extent)->fileSize / DISKLIB_SECTOR_SIZE : 0;
    if (sectors > 0) {
        (*extent)->params.size = sectors - 1;
    }
    return error;
}

DiskLibError OpenFlat(const ExtentOpenParams* params, const char* text, const char* directory,
                      CryptoSectorCipherCtx*, Extent** extent) {
    return OpenWithTail(&garnLegacyExtentInterface, EXTENT_GARN_LEGACY, params, text, directory,
                        extent);
}

DiskLibError OpenRDM(const ExtentOpenParams* params, const char* text, const char* directory,
                     CryptoSectorCipherCtx*, Extent** extent) {
    return OpenWithTail(&garnLegacyRDMExtentInterface, EXTENT_GARN_LEGACY_RDM, params, text,
                        directory, extent);
}

DiskLibError OpenSparse(const ExtentOpenParams* params, const char* text, const char* directory,
                        CryptoSectorCipherCtx*, Extent** result) {
    if (!HostType_OSIsMlb()) {
        LEGACY_LOG("Only the hypervisor can read %s.", text);
        return DISKLIB_NOTSUPPORTED;
    }
    DiskLibError error = OpenWithTail(&garnLegacySparseExtentInterface, EXTENT_GARN_LEGACY_SPARSE,
                                      params, text, directory, result);
    if (!DiskLibOk(error)) {
        return error;
    }
    GarnExtent* extent = GarnOf(*result);
    SparseLegacyHeader header;
    error = DiskLib_MakeErrorFromObj(ObjLib_Pread(extent->objHandle, &header, sizeof header, 0));
    if (DiskLibOk(error) && (header.magicNumber != SPARSE_LEGACY_MAGIC || header.grainSize == 0)) {
        error = DISKLIB_INVALIDDISK;
    }
    if (!DiskLibOk(error)) {
        LEGACY_LOG("failed to read cow header: %d", error);
        GarnExtentCommonClose(extent);
        return error;
    }
    const auto& child = header.child;
    extent->parentFileName.assign(child.parentFileName,
                                  strnlen(child.parentFileName, sizeof child.parentFileName));
    extent->parentGeneration = child.parentGeneration;
    extent->params.size = header.numSectors;
    extent->grainSize = header.grainSize;
    LEGACY_LOG("parent = %s(%d) size %u, grain %d", extent->parentFileName.c_str(),
               extent->parentGeneration, header.numSectors, header.grainSize);
    return DISKLIB_SUCCESS;
}

DiskLibError Create(DiskLibExtentCreateParam*, CryptoSectorCipherCtx*, uint64_t,
                    DiskLibProgressRecord*) {
    Warning("ExtentCreate: creation of legacy disks not supported\n");
    return DISKLIB_NOTSUPPORTED;
}

// --- What the tail keeps

DiskLibError GetInfo(Extent* base, ExtentInfo** result) {
    const GarnExtent* extent = GarnOf(base);
    DiskLibError error = GarnExtentCommonGetInfo(base, result);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskTail tail;
    uint64_t position = 0;
    const ObjLibError tailError = ReadTail(extent->objHandle, &tail, &position);
    if (tailError == OBJLIB_SUCCESS) {
        (*result)->contentID = tail.generation;
    } else if (tailError != ObjLib_MakeError(OBJLIB_ERRNO, EBADF)) {  // the kernel has the file
        error = DiskLib_MakeErrorFromObj(tailError);
    }
    if (DiskLibOk(error) && extent->type == EXTENT_GARN_LEGACY_RDM) {
        error = GarnRDMExtentPopulateDeviceInfo(extent, *result);
    }
    if (!DiskLibOk(error)) {
        ExtentInfoFree(*result);
    }
    return error;
}

DiskLibError SetInfo(Extent* base, const ExtentInfo* info) {
    GarnExtent* extent = GarnOf(base);
    if (info->fileName != nullptr) {
        extent->fileName = info->fileName;
    }
    return UpdateTail(extent, [=](DiskTail* tail) { tail->generation = info->contentID; });
}

DiskLibError GetLegacyInfo(Extent* base, DiskLibLegacyInfo** result) {
    const GarnExtent* extent = GarnOf(base);
    DiskTail tail;
    uint64_t position = 0;
    const ObjLibError error = ReadTail(extent->objHandle, &tail, &position);
    if (error != OBJLIB_SUCCESS) {
        LEGACY_LOG("failed to get legacy info: %s", ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    Geometry geometry = {};
    const bool isSparse = extent->type == EXTENT_GARN_LEGACY_SPARSE;
    if (!isSparse &&
        !Geometry_Capacity2CHS(DISKLIB_ADAPTER_LEGACY, extent->params.size, false, &geometry)) {
        return DISKLIB_INVAL;
    }
    auto* info = static_cast<DiskLibLegacyInfo*>(UtilSafeCalloc0(1, sizeof(DiskLibLegacyInfo)));
    info->numMembers = 1;
    info->capacity = extent->params.size;
    info->CID = tail.generation;
    info->toolsVersion = tail.toolsVersion;
    info->virtualHWVersion = tail.virtualHWVersion;
    info->adapterType = DISKLIB_ADAPTER_LEGACY;
    info->hasParent = isSparse;
    if (isSparse) {
        info->parentCID = extent->parentGeneration;
        info->parentFileName = UtilSafeStrdup0(extent->parentFileName.c_str());
    } else {
        info->geometry = {geometry.cylinders, geometry.heads, geometry.sectors};
    }
    *result = info;
    return DISKLIB_SUCCESS;
}

DiskLibError SetLegacyInfo(Extent* base, const DiskLibLegacyInfo* info) {
    LEGACY_LOG("called for %s. tools = %d, hw = %d", GarnOf(base)->fileName.c_str(),
               info->toolsVersion, info->virtualHWVersion);
    return UpdateTail(GarnOf(base), [=](DiskTail* tail) {
        tail->generation = info->CID;
        tail->toolsVersion = info->toolsVersion;
        tail->virtualHWVersion = info->virtualHWVersion;
    });
}

// The three types differ in how they are opened.
constexpr ExtentInterface MakeInterface(const char* name, decltype(ExtentInterface::Open) open) {
    return {
        .name = name,
        .Open = open,
        .Close = GarnExtentCommonClose,
        .RWv = GarnExtentCommonRWv,
        .DoRWv = GarnExtentCommonDoRWv,
        .Direct = GarnExtentCommonDirect,
        .Create = Create,
        .WriteDescriptorLine = GarnExtentCommonWriteDescriptorLine,
        .GetExtentLine = GarnExtentCommonGetExtentLine,
        .GetInfo = GetInfo,
        .SetInfo = SetInfo,
        .GetLegacyInfo = GetLegacyInfo,
        .SetLegacyInfo = SetLegacyInfo,
        .Wait = GarnExtentCommonWait,
        .SyncData = GarnExtentCommonSyncData,
        .GetSize = GarnExtentCommonGetSize,
        .GetSpaceUsedInfo = GarnExtentCommonGetSpaceUsedInfo,
        .GetObjHandle = GarnExtentCommonGetObjHandle,
    };
}

}  // namespace

bool GarnExtentIsLegacyDisk(ObjHandle handle) {
    DiskTail tail;
    uint64_t position = 0;
    return ReadTail(handle, &tail, &position) == OBJLIB_SUCCESS;
}

bool GarnLegacyExtentDestroyTailer(ObjHandle handle) {
    DiskTail tail;
    uint64_t position = 0;
    if (ReadTail(handle, &tail, &position) != OBJLIB_SUCCESS) {
        return false;
    }
    if (position != tail.fileSize) {
        Warning("Actual filesize and disktail filesize disagree: %lu != %lu\n",
                position + sizeof tail, tail.fileSize);
        return false;
    }
    return ObjLib_Truncate(handle, position, 0) == OBJLIB_SUCCESS;
}

const ExtentInterface garnLegacyExtentInterface = MakeInterface("garnLegacy", OpenFlat);
const ExtentInterface garnLegacySparseExtentInterface =
    MakeInterface("garnLegacySparse", OpenSparse);
const ExtentInterface garnLegacyRDMExtentInterface = MakeInterface("garnLegacyRDM", OpenRDM);
