// New space-efficient sparse extents: headers in front of tables that are all zeros. The kernel
// does the rest.
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/hostType.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibSizeInt.h"
#include "extent/seSparseFormatInt.h"
#include "extent/seSparseInt.h"
#include "io/fileIO.h"

namespace {

constexpr uint64_t journalVersion = 1;

// One extent in the making.
struct NewExtent {
    DiskLibExtentCreateParam* param;
    const SESparseVersion* version;
    SESparseRegion regions[SESPARSE_NUM_REGIONS];
    uint64_t grainSize;  // in units
    ObjHandle handle;

    uint64_t PositionOf(uint32_t region) const {
        return regions[region].offset * version->unit;
    }

    DiskLibError CreateObject();
    DiskLibError Open();
    ObjLibError WriteHeaders() const;
    DiskLibError Fill();
};

DiskLibError NewExtent::CreateObject() {
    ObjExtParams* copy = nullptr;
    DiskLibError error = DiskLib_CopyObjExtParams(param->objParams, &copy);
    if (!DiskLibOk(error)) {
        return error;
    }
    copy->allocType = OBJ_ALLOC_THIN;
    copy->sparse = 1;
    const uint64_t grainBytes = grainSize * version->unit;
    const uint64_t bytes = param->length * DISKLIB_SECTOR_SIZE;
    ObjCreateParams create = {};
    create.objectID = UtilSafeStrdup0(param->backingFile != nullptr ? param->backingFile : "");
    create.extParams = copy;
    create.size = (bytes + grainBytes - 1) / grainBytes * grainBytes;
    create.extraSize = PositionOf(SESPARSE_GRAINS);
    error = DiskLibCreateObj(&create, param->hintFile, false);
    DiskLib_FreeObjExtParams(&copy);
    if (!DiskLibOk(error)) {
        free(create.objectID);
        return error;
    }
    free(param->backingName);
    param->backingName = create.objectID;
    return DISKLIB_SUCCESS;
}

DiskLibError NewExtent::Open() {
    ObjOpenParams open = {};
    open.objectID = param->backingName;
    open.openFlags = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    open.lockRetries = diskLibMiscOptions.lockRetries;
    open.ioManager = "simple";
    open.basePath = param->basePath;
    open.objClass = OBJ_CLASS_VDISK;
    return DiskLib_MakeErrorFromObj(ObjLib_Open(&open, &handle));
}

ObjLibError NewExtent::WriteHeaders() const {
    SESparseConstHeader header = {};
    header.magic = SESPARSE_CONST_MAGIC;
    header.minorVersion = version->minor;
    header.majorVersion = version->major;
    header.capacity = regions[SESPARSE_GRAINS].size;
    header.grainSize = grainSize;
    header.grainTableSize = version->TableSize();
    header.metadataAlignment = version->unit;
    memcpy(header.regions, regions, sizeof regions);
    const SESparseVolatileHeader changing = {.magic = SESPARSE_VOLATILE_MAGIC};
    std::vector<uint8_t> bytes(version->HeaderBytes());
    memcpy(bytes.data(), &header, sizeof header);
    memcpy(&bytes[version->unit], &changing, sizeof changing);
    SESPARSE_LOG("Const Header: ver %u.%u capacity %lu grainSize %lu grainTableSize %lu",
                 header.majorVersion, header.minorVersion, header.capacity, header.grainSize,
                 header.grainTableSize);
    ObjLibError error = ObjLib_Pwrite(handle, bytes.data(), bytes.size(), 0);
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("writing SE sparse header (ver: %u) failed %s.", version->major,
                     ObjLib_Err2String(error));
        return error;
    }
    const SESparseJournalHeader journal = {.magic = SESPARSE_JOURNAL_MAGIC,
                                           .version = journalVersion};
    bytes.assign(regions[SESPARSE_JOURNAL_HEADER].size * version->unit, 0);
    memcpy(bytes.data(), &journal, sizeof journal);
    error = ObjLib_Pwrite(handle, bytes.data(), bytes.size(), PositionOf(SESPARSE_JOURNAL_HEADER));
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("writing SE sparse journal header (ver: %u) failed %s.", version->major,
                     ObjLib_Err2String(error));
    }
    return error;
}

DiskLibError NewExtent::Fill() {
    ObjLibError error = WriteHeaders();
    ObjType type = OBJ_TYPE_FILE;
    ObjLib_GetObjType(param->backingName, &type);
    if (error == OBJLIB_SUCCESS && type != OBJ_TYPE_PLOX && type != OBJ_TYPE_BREL) {
        // The tables, which are zeros, are there; the grains come with the data.
        error = ObjLib_Truncate(handle, PositionOf(SESPARSE_GRAINS), 0);
        if (error != OBJLIB_SUCCESS) {
            SESPARSE_LOG("truncating SE sparse file (ver %d) failed %s.", version->major,
                         ObjLib_Err2String(error));
        }
    }
    const ObjLibError closeError = ObjLib_Close(&handle);
    if (closeError != OBJLIB_SUCCESS) {
        SESPARSE_LOG("Failed to close objhandle: %s", ObjLib_Err2String(closeError));
    }
    return DiskLib_MakeErrorFromObj(error != OBJLIB_SUCCESS ? error : closeError);
}

DiskLibError Fail(const DiskLibExtentCreateParam* param, const char* reason, DiskLibError error) {
    const char* name = param->backingFile != nullptr ? param->backingFile : "";
    SESPARSE_LOG("Failed to create extent %s: %s (%d).", name, reason, error);
    return error;
}

}  // namespace

DiskLibError seSparseExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                                  DiskLibProgressRecord* progress) {
    if (!HostType_OSIsMlb()) {
        SESPARSE_LOG(
            "Failed to create seSparse extent. Can only create GARN disks on GARN "
            "volumes");
        return Fail(param, "Filesystem isn't garn", DISKLIB_NOTGARN);
    }
    if (!param->create) {
        SESPARSE_LOG("skipping create");
        return DISKLIB_SUCCESS;
    }
    NewExtent extent = {
        .param = param,
        .version = SESparseChooseVersion(param->logicalSectorSize, param->physicalSectorSize),
        .grainSize = param->sparse.grainSize};
    SESPARSE_LOG("sector sz logical: %u physical: %u ver: %u", param->logicalSectorSize,
                 param->physicalSectorSize, extent.version->major);
    if (!SESparseLayOut(extent.version, param->length, &extent.grainSize, extent.regions)) {
        return Fail(param, "Failed to calculate the overhead size", DISKLIB_INVAL);
    }
    DiskLibError error = extent.CreateObject();
    if (!DiskLibOk(error)) {
        return Fail(param, "DiskLibObjCreate failed", error);
    }
    const char* reason = "ObjLib_Open failed";
    error = extent.Open();
    if (DiskLibOk(error)) {
        reason = "Failed to write SE sparse header";
        error = extent.Fill();
    }
    if (DiskLibOk(error)) {
        DiskLibProgressRecordUpdate(progress, param->length * DISKLIB_SECTOR_SIZE);
        if (progress != nullptr && progress->cancel) {
            reason = "Disk creation was cancelled";
            error = DISKLIB_CANCELLED;
        }
    }
    if (!DiskLibOk(error)) {
        ObjLib_Unlink(param->backingName, 0, param->basePath);
        return Fail(param, reason, error);
    }
    SESPARSE_LOG("\"%s\" : success", param->backingName);
    return DISKLIB_SUCCESS;
}
