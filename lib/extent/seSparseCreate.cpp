// New space-efficient sparse extents: headers in front of tables that are all zeros. The kernel
// does the rest.
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/hostType.h"
#include "extent/garnInt.h"
#include "extent/seSparseFormatInt.h"
#include "extent/seSparseInt.h"

namespace {

constexpr uint64_t journalVersion = 1;

// One extent in the making.
struct NewExtent {
    DiskLibExtentCreateParam* param;
    const SESparseVersion* version;
    SESparseRegion regions[SESPARSE_NUM_REGIONS];
    // Begins as the parameter's number of sectors; SESparseLayOut turns it into units, so it is
    // good for the header only after that.
    uint64_t grainSize;  // in units
    // Open from GarnCreateSparseObject until Fill, which closes it whatever happens.
    ObjHandle handle;

    uint64_t PositionOf(uint32_t region) const {
        // In bytes: an offset of 2 is byte 1024 in version 2 and byte 8192 in version 3.
        return regions[region].offset * version->unit;
    }

    ObjLibError WriteHeaders() const;
    DiskLibError Fill();
};

ObjLibError NewExtent::WriteHeaders() const {
    SESparseConstHeader header = {};
    header.magic = SESPARSE_CONST_MAGIC;
    header.minorVersion = version->minor;
    header.majorVersion = version->major;
    // The grains' region is as large as the disk, in units rounded up: 9 sectors become 2 units in
    // version 3.
    header.capacity = regions[SESPARSE_GRAINS].size;
    header.grainSize = grainSize;
    header.grainTableSize = version->TableSize();
    header.metadataAlignment = version->unit;
    memcpy(header.regions, regions, sizeof regions);
    // The other fields are zero, replayJournal among them, so a new file has nothing to replay.
    const SESparseVolatileHeader changing = {.magic = SESPARSE_VOLATILE_MAGIC};
    // Zeroed and two units long, so one write puts both headers in place and clears what lies
    // behind each of them.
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
    // 1024 bytes in version 2 and 4096 in version 3. Only the journal's header is written; its
    // slots are left alone.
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
    // Preset because the result of the query isn't checked: if the type isn't filled in, the
    // object is treated as a plain file.
    ObjType type = OBJ_TYPE_FILE;
    ObjLib_GetObjType(param->backingName, &type);
    // Objects of these two types keep the size that they were created with.
    if (error == OBJLIB_SUCCESS && type != OBJ_TYPE_PLOX && type != OBJ_TYPE_BREL) {
        // The tables, which are zeros, are there; the grains come with the data.
        error = ObjLib_Truncate(handle, PositionOf(SESPARSE_GRAINS), 0);
        if (error != OBJLIB_SUCCESS) {
            SESPARSE_LOG("truncating SE sparse file (ver %d) failed %s.", version->major,
                         ObjLib_Err2String(error));
        }
    }
    // Closed after a failure too, so the caller can unlink the object without an open handle on
    // it.
    const ObjLibError closeError = ObjLib_Close(&handle);
    if (closeError != OBJLIB_SUCCESS) {
        SESPARSE_LOG("Failed to close objhandle: %s", ObjLib_Err2String(closeError));
    }
    // The first error wins; that of closing counts only when the rest went well.
    return DiskLib_MakeErrorFromObj(error != OBJLIB_SUCCESS ? error : closeError);
}

DiskLibError Fail(const DiskLibExtentCreateParam* param, const char* reason, DiskLibError error) {
    // The name may be NULL, which the %s of the log must not get.
    const char* name = param->backingFile != nullptr ? param->backingFile : "";
    SESPARSE_LOG("Failed to create extent %s: %s (%d).", name, reason, error);
    return error;
}

}  // namespace

DiskLibError seSparseExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                                  DiskLibProgressRecord* progress) {
    // Tested even when nothing is to be created, so such a call fails on other volumes as well.
    if (!HostType_OSIsMlb()) {
        SESPARSE_LOG(
            "Failed to create seSparse extent. Can only create GARN disks on GARN "
            "volumes");
        return Fail(param, "Filesystem isn't garn", DISKLIB_NOTGARN);
    }
    // Success without a file; the length and grain size haven't been checked at this point.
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
    // Fills the regions and converts the grain size, which everything below depends on. Nothing
    // exists yet, so a failure leaves nothing to remove.
    if (!SESparseLayOut(extent.version, param->length, &extent.grainSize, extent.regions)) {
        return Fail(param, "Failed to calculate the overhead size", DISKLIB_INVAL);
    }
    // Back to sectors, to match the length: the smallest grain is 8 in both versions, as 8 units
    // of one sector or 1 unit of eight.
    const uint64_t grain = extent.grainSize * (extent.version->unit / DISKLIB_SECTOR_SIZE);
    // Up to a whole grain: 1001 sectors with grains of 8 become 1008. The header still gets the
    // capacity that was asked for.
    const uint64_t rounded = (param->length + grain - 1) / grain * grain;
    DiskLibError error =
        GarnCreateSparseObject(param, rounded, extent.PositionOf(SESPARSE_GRAINS), &extent.handle);
    if (!DiskLibOk(error)) {
        return Fail(param, "DiskLibObjCreate failed", error);
    }
    const char* reason = "Failed to write SE sparse header";
    error = extent.Fill();
    if (DiskLibOk(error)) {
        DiskLibProgressRecordUpdate(progress, param->length * DISKLIB_SECTOR_SIZE);
        // Looked at only once the file is complete, so a cancellation here ends like a failure and
        // the file is removed.
        if (progress != nullptr && progress->cancel) {
            reason = "Disk creation was cancelled";
            error = DISKLIB_CANCELLED;
        }
    }
    if (!DiskLibOk(error)) {
        // Fill has closed the handle by now. Without this a half-written extent would stay behind
        // under its name.
        ObjLib_Unlink(param->backingName, 0, param->basePath);
        return Fail(param, reason, error);
    }
    SESPARSE_LOG("\"%s\" : success", param->backingName);
    return DISKLIB_SUCCESS;
}
