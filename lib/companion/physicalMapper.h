// Where the data of a disk or file lies on the hypervisor's storage, piece by piece.
//
// A walk belongs to one caller at a time. What it maps must stay open.
#pragma once

#include "companion/blkList.h"
#include "disk/diskLib.h"
#include "object/objLib.h"

struct QlxMapperHandle;

enum QlxMappingType : uint32_t {
    QLXMAPPING_UNMAPPED = 1,  // no data, and the caller asked to be told so
    QLXMAPPING_DEVICE = 2,    // a SCSI disk, or the id that stands for no device
    QLXMAPPING_VOLUME = 3,
    QLXMAPPING_KERNEL = 4,  // known to the kernel alone
};

struct QlxMapping {
    QlxMappingType type;
    char deviceId[116];
    uint64_t logicalOffset;  // these in bytes
    uint64_t physicalOffset;
    uint64_t length;
    uint8_t flag;       // the kernel's
    bool hasManyLinks;  // the disk is more than this one file
};

struct QlxKeyValue {
    char* key;
    char* value;
};

extern "C" {

// `tellsHoles` makes ranges without data mappings of their own type. A longest mapping of 0 bytes
// sets no limit. `object` tells what has storage.
BlkListError QlxMapper_StartDiskMapping(DiskLibHandle disk, ObjHandle object, bool tellsHoles,
                                        uint64_t longest, QlxMapperHandle** mapper);
BlkListError QlxMapper_StartFileMapping(ObjHandle object, bool tellsHoles, uint64_t longest,
                                        QlxMapperHandle** mapper);
void QlxMapper_ReleaseMapping(QlxMapperHandle* mapper);

// BLKLIST_OUT_OF_RANGE: the walk is over. The mapping is valid until the next call.
BlkListError QlxMapper_NextMapping(QlxMapperHandle* mapper, const QlxMapping** mapping);
BlkListError QlxMapper_SetMapStart(QlxMapperHandle* mapper, uint64_t position);
uint64_t QlxMapper_GetSize(const QlxMapperHandle* mapper);
// The disk's database, as its descriptor has it; the count is returned. Two more pairs follow it:
// "CID" and "KEYID". All of them stay the walk's.
uint32_t QlxMapper_GetKeyValueList(const QlxMapperHandle* mapper, const QlxKeyValue** pairs);

// Commands 1 and 2. Returns 0, or 1 after a failure.
int QlxMapper_ChangeBlockLayout(QlxMapperHandle* mapper, uint32_t command, uint64_t first,
                                uint64_t second, uint8_t value);

BlkListError QlxMapper_ConvertError(DiskLibError error);
}
