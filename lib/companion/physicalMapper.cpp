/*
 * Walks a disk or file from a byte position and tells, one piece per call, what holds the data
 * there and at which offset. A start function builds the handle and QlxMapper_NextMapping does
 * each step: it gets a layout from an allocation bitmap or from the kernel, turns it into a type
 * and a device id, and moves the position on by the length it returns. The handle owns its
 * key/value pairs, the cached bitmap and the one mapping it lends out, which the next call
 * overwrites. The object handles in it are borrowed and must outlive the walk.
 */
#include "companion/physicalMapper.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "base/bitVector.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "companion/diskId.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibInt.h"
#include "platform/kernel.h"
#include "platform/kernelCalls.h"
#include "platform/log.h"

// `kernelObject` gets the ioctls, while `object` is asked for its type and its allocation. A file
// walk uses the same handle for both.
struct QlxMapperHandle {
    uint64_t longest;
    bool tellsHoles;
    ObjHandle kernelObject;
    ObjHandle object;
    bool hasManyLinks = false;
    std::vector<QlxKeyValue> pairs;
    uint64_t size = 0;
    uint64_t position = 0;
    // A cache of ReadAllocation's last answer. Bit n stands for the sector that starts at
    // `allocatedFrom` + n sectors, so the two fields must change together.
    OwnedBitVector allocated;    // sectors with storage
    uint64_t allocatedFrom = 0;  // the byte of its first bit
    // Lent to the caller by QlxMapper_NextMapping, so its address must stay the same for the life
    // of the handle.
    QlxMapping mapping = {};

    // The pairs are plain pointers to texts from UtilSafeStrdup0, which the vector wouldn't free.
    // The two object handles are left open, as they belong to the caller.
    ~QlxMapperHandle() {
        for (const QlxKeyValue& pair : pairs) {
            free(pair.key);
            free(pair.value);
        }
    }
};

namespace {

// 512 MiB bounds the bitmap's memory: with sectors of 512 bytes it has 1048576 bits, or 128 KiB.
// An extent that crosses the end of a window is returned in more than one piece.
constexpr uint64_t window = uint64_t{512} << 20;  // of which the allocation is asked at once
// Must equal the number of pairs that ReadDatabase adds after its loop, because
// QlxMapper_GetKeyValueList subtracts it from the total.
constexpr uint32_t databasePairsAfterKeys = 2;

// The kernel's answer: what holds the data.
enum Place : uint32_t {
    PLACE_NONE = 0,
    PLACE_SCSI = 1,
    PLACE_VOLUME = 2,
    PLACE_LOGICAL_VOLUME = 3,
    PLACE_KERNEL = 4,
};

using OwnedMapper = std::unique_ptr<QlxMapperHandle>;

// A limit of 0 becomes the greatest number, so that the std::min in QlxMapper_NextMapping needs no
// special case for "no limit".
OwnedMapper NewMapper(ObjHandle kernelObject, ObjHandle object, bool tellsHoles, uint64_t longest) {
    OwnedMapper mapper(new QlxMapperHandle{.longest = longest != 0 ? longest : UINT64_MAX,
                                           .tellsHoles = tellsHoles,
                                           .kernelObject = kernelObject,
                                           .object = object});
    return mapper;
}

ObjLibError Ask(const QlxMapperHandle* mapper, uint32_t command, void* data) {
    const ObjIoctlRequest request = {.command = command, .data = data};
    return ObjLib_Ioctl(mapper->kernelObject, &request);
}

void AddPair(QlxMapperHandle* mapper, const std::string& key, const char* value) {
    mapper->pairs.push_back({UtilSafeStrdup0(key.c_str()), UtilSafeStrdup0(value)});
}

// Fills the pairs in a fixed order: first the database keys with "ddb." before them, then CID and
// KEYID. The first failure is kept and returned, and no further value is read after it.
BlkListError ReadDatabase(DiskLibHandle disk, const DiskLibInfo* info, QlxMapperHandle* mapper) {
    char** keys = DiskLib_DBEnum(disk);
    DiskLibError error = DISKLIB_SUCCESS;
    // The loop runs to the end even after an error, because each key is a text of its own that has
    // to be freed here.
    for (char** key = keys; key != nullptr && *key != nullptr; key++) {
        if (DiskLibOk(error)) {
            char* value = nullptr;
            error = DiskLib_DBGet(disk, *key, &value);
            const Owned<char> owned(value);
            if (DiskLibOk(error)) {
                AddPair(mapper, std::string("ddb.") + *key, value != nullptr ? value : "");
            } else {
                Log("Failed to obtain value for disk database key %s: %s %d\n", *key,
                    DiskLib_Err2String(error), error);
            }
        }
        free(*key);
    }
    free(keys);
    // Eight hexadecimal digits and the terminating zero.
    char text[9];
    Str_Sprintf(text, sizeof text, "%08x", info->CID);
    AddPair(mapper, "CID", text);
    Str_Sprintf(text, sizeof text, "%08x", info->keyID);
    AddPair(mapper, "KEYID", text);
    return QlxMapper_ConvertError(error);
}

// Chooses between the two ways to a layout. When the type can't be found out, the answer is false
// and the kernel is asked instead.
bool QlxMapperObjUsesBitmapExtents(ObjHandle object) {
    ObjType type;
    if (ObjLib_GetObjTypeFromHandle(object, &type) != OBJLIB_SUCCESS) {
        Log("%s: Failed to get object type, assume no bitmap support\n", __func__);
        return false;
    }
    return type == OBJ_TYPE_PLOX || type == OBJ_TYPE_BREL;
}

// Caches the allocation of up to one window around the position. The position must be below the
// size, or the subtraction for the length would wrap around; QlxMapper_NextMapping checks this
// first.
bool ReadAllocation(QlxMapperHandle* mapper) {
    // Rounded down to a sector: with sectors of 512 bytes, position 1000 gives start 512.
    const uint64_t start = mapper->position / DISKLIB_SECTOR_SIZE * DISKLIB_SECTOR_SIZE;
    const uint64_t length = std::min(mapper->size - start, window);
    // Rounded up, so that a last sector which the file fills only in part still has a bit.
    const uint64_t sectors = (length + DISKLIB_SECTOR_SIZE - 1) / DISKLIB_SECTOR_SIZE;
    mapper->allocated.reset(BitVector_Alloc(sectors));
    if (mapper->allocated == nullptr) {
        Log("%s: Failed to allocate BV for extent acquisition\n", __func__);
        return false;
    }
    const ObjLibError error = ObjLib_GetAllocatedBitmap(
        mapper->object, start, length, DISKLIB_SECTOR_SIZE, mapper->allocated.get(), 0);
    if (error != OBJLIB_SUCCESS) {
        Log("%s: Failed to acquire bitmap for object requesting  bitmap extent tracking: %lx %s\n",
            __func__, error, ObjLib_Err2String(error));
        // Without this, a bitmap that was never filled would pass for a known answer on the next
        // call.
        mapper->allocated.reset();
        return false;
    }
    mapper->allocatedFrom = start;
    return true;
}

// Answers from the bitmap and reads a new one only when the position lies outside the cached
// range, be it before or behind it. Such objects get no physical address: the physical offset is
// the logical one.
bool QlxMapperGetPhysicalMappingByBV(QlxMapperHandle* mapper, KernelPhysicalLayout* layout) {
    const uint64_t position = mapper->position;
    const BitVector* known = mapper->allocated.get();
    const bool isKnown = known != nullptr && position >= mapper->allocatedFrom &&
                         position - mapper->allocatedFrom < known->numBits * DISKLIB_SECTOR_SIZE;
    if (!isKnown && !ReadAllocation(mapper)) {
        return false;
    }
    // Computed only now, since ReadAllocation may have moved `allocatedFrom`. For the same reason
    // the bitmap is fetched from the mapper again below: `known` may point to one that is already
    // freed.
    const uint64_t ahead = position - mapper->allocatedFrom;
    bool isAllocated = false;
    uint32_t run = 0;
    BitVector_GetExtent(mapper->allocated.get(), static_cast<uint32_t>(ahead / DISKLIB_SECTOR_SIZE),
                        &isAllocated, &run);
    layout->place = isAllocated ? PLACE_VOLUME : PLACE_NONE;
    layout->physicalOffset = position;
    // The run counts whole sectors from the one that holds the position, so the bytes before the
    // position come off. With 512-byte sectors, a bitmap from 0 and position 700, the sector is 1;
    // a run of 3 gives 1536 - 188 = 1348 bytes, which ends at 2048, the end of sector 3.
    layout->length = uint64_t{run} * DISKLIB_SECTOR_SIZE - ahead % DISKLIB_SECTOR_SIZE;
    return true;
}

// `layout` is both question and answer: offset and mode go in, and the rest is filled by the
// bitmap or by the kernel.
bool QlxMapperGetPhysicalMapping(QlxMapperHandle* mapper, KernelPhysicalLayout* layout) {
    layout->offset = mapper->position;
    layout->mode = mapper->tellsHoles ? 1 : 0;
    if (QlxMapperObjUsesBitmapExtents(mapper->object)) {
        if (!QlxMapperGetPhysicalMappingByBV(mapper, layout)) {
            Log("%s: Failed to prepare mapper bitmap\n", __func__);
            return false;
        }
        return true;
    }
    const ObjLibError error = Ask(mapper, IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT, layout);
    if (error != OBJLIB_SUCCESS) {
        Log("%s: Failed to get physical mapping: %lx %s\n", __func__, error,
            ObjLib_Err2String(error));
        return false;
    }
    return true;
}

// FALSE: the kernel's answer names no device.
bool NameDevice(const KernelPhysicalLayout& layout, bool tellsHoles, QlxMapping* mapping) {
    const uint8_t* device = layout.device;
    char* text = mapping->deviceId;
    switch (layout.place) {
        case PLACE_NONE:
            mapping->type = tellsHoles ? QLXMAPPING_UNMAPPED : QLXMAPPING_DEVICE;
            // A hole that is reported as such needs no id. Otherwise it passes for a device with
            // the zero id, so that the caller still gets a mapping for the range.
            return tellsHoles || DiskId_MakeZeroDeviceId(text) != nullptr;
        case PLACE_SCSI: {
            mapping->type = QLXMAPPING_DEVICE;
            // A hole within a SCSI device keeps the device type even when holes are told; it is
            // known by its zero id.
            if (tellsHoles && layout.isHole != 0) {
                return DiskId_MakeZeroDeviceId(text) != nullptr;
            }
            constexpr size_t idAt = 2;  // after its type and its length
            // The length comes from the answer itself, so it is cut to what is left of the array
            // behind the two leading bytes. Otherwise the id could be read from beyond it.
            const uint32_t length = std::min<uint32_t>(device[1], sizeof layout.device - idAt);
            return DiskId_MakeLegacySCSIId(device[0], length, device + idAt,
                                           static_cast<int32_t>(layout.logicalUnit),
                                           text) != nullptr;
        }
        case PLACE_VOLUME:
            mapping->type = QLXMAPPING_VOLUME;
            return DiskId_MakeGarnId(device, text) != nullptr;
        case PLACE_LOGICAL_VOLUME: {
            constexpr size_t groupAt = 20;  // after the logical volume
            mapping->type = QLXMAPPING_VOLUME;
            return DiskId_MakeLVMId(device + groupAt, device, text) != nullptr;
        }
        case PLACE_KERNEL:
            mapping->type = QLXMAPPING_KERNEL;
            // No id is written; the text stays empty, as QlxMapper_NextMapping cleared it.
            return true;
        default:
            Warning("UNKNOWN LABEL RETURNED: %d\n", static_cast<int32_t>(layout.place));
            return false;
    }
}

}  // namespace

BlkListError QlxMapper_StartDiskMapping(DiskLibHandle disk, ObjHandle object, bool tellsHoles,
                                        uint64_t longest, QlxMapperHandle** result) {
    *result = nullptr;
    DiskLibInfo* read = nullptr;
    ChainInfo* readChain = nullptr;
    const DiskLibError error = DiskLibHandleIsValid(disk)
                                   ? DiskLibGetInfo(disk, &read, false, true, &readChain)
                                   : DISKLIB_INVAL;
    // Both are owned before the error is looked at, so that each return below frees them.
    const OwnedDiskLibInfo info(read);
    const OwnedChainInfo chain(readChain);
    if (!DiskLibOk(error)) {
        Log("Failed to get info on disk: %s %d\n", DiskLib_Err2String(error), error);
        return BLKLIST_UNSPECIFIED;
    }
    // Only the first extent of the first link gives the kernel handle. Without extents, or with a
    // handle of 0, there is nothing to send ioctls to.
    const std::vector<ExtentInfo*>& extents = chain->links.front()->extents;
    const ObjHandle kernelObject = !extents.empty() ? extents.front()->kernelObject : 0;
    if (kernelObject == 0) {
        return BLKLIST_NO_FILE_HANDLE;
    }
    OwnedMapper mapper = NewMapper(kernelObject, object, tellsHoles, longest);
    mapper->hasManyLinks = info->numLinks > 1;
    // The capacity is in sectors, while the walk counts in bytes.
    mapper->size = info->capacity * DISKLIB_SECTOR_SIZE;
    // On failure the mapper is destroyed with its pairs when the function returns, and the
    // caller's result stays NULL.
    const BlkListError failure = ReadDatabase(disk, info.get(), mapper.get());
    if (failure == BLKLIST_SUCCESS) {
        *result = mapper.release();
    }
    return failure;
}

BlkListError QlxMapper_StartFileMapping(ObjHandle object, bool tellsHoles, uint64_t longest,
                                        QlxMapperHandle** result) {
    *result = nullptr;
    OwnedMapper mapper = NewMapper(object, object, tellsHoles, longest);
    // The handle itself isn't used; what counts is whether the ioctl succeeds on this object.
    uint8_t fileHandle[16] = {};
    ObjLibError error = Ask(mapper.get(), IOCTLCMD_GARN_GET_FILE_HANDLE, fileHandle);
    if (error != OBJLIB_SUCCESS) {
        Warning("Could not determine Qlx file handle ID: %s\n", ObjLib_Err2String(error));
        return BLKLIST_NO_FILE_HANDLE;
    }
    error = ObjLib_GetSize(object, &mapper->size);
    if (error != OBJLIB_SUCCESS) {
        Warning("Could not determine file size: %s\n", ObjLib_Err2String(error));
        return BLKLIST_UNSPECIFIED;
    }
    if (mapper->size != 0) {  // a file that can't be mapped is told now
        // The last byte is tried, through the normal step. An empty file skips this, because size
        // - 1 would wrap around.
        mapper->position = mapper->size - 1;
        const QlxMapping* mapping = nullptr;
        const BlkListError failure = QlxMapper_NextMapping(mapper.get(), &mapping);
        if (failure != BLKLIST_SUCCESS) {
            return failure;
        }
        // The trial moved the position to the end. It may also have left a bitmap of the last
        // sector, which does no harm: position 0 is outside its range unless the file is that
        // small, so it is read anew.
        mapper->position = 0;
    }
    *result = mapper.release();
    return BLKLIST_SUCCESS;
}

void QlxMapper_ReleaseMapping(QlxMapperHandle* mapper) {
    delete mapper;
}

// One step of the walk. The position moves only on success, so a call after a failure tries the
// same place again.
BlkListError QlxMapper_NextMapping(QlxMapperHandle* mapper, const QlxMapping** mapping) {
    *mapping = nullptr;
    if (mapper->position >= mapper->size) {
        return BLKLIST_OUT_OF_RANGE;
    }
    // The smaller of the caller's limit and what is left: with a size of 10 MiB, a limit of 4 MiB
    // and position 8 MiB, it is 2 MiB.
    const uint64_t limit = std::min(mapper->longest, mapper->size - mapper->position);
    KernelPhysicalLayout layout = {};
    if (!QlxMapperGetPhysicalMapping(mapper, &layout)) {
        return BLKLIST_UNSPECIFIED;
    }
    QlxMapping& found = mapper->mapping;
    // Cleared first, since NameDevice doesn't write an id in each case and the one of the previous
    // piece would remain.
    found = {};
    if (!NameDevice(layout, mapper->tellsHoles, &found)) {
        return BLKLIST_INVALID_DEVICE_ID;
    }
    found.logicalOffset = mapper->position;
    found.physicalOffset = layout.place != PLACE_NONE ? layout.physicalOffset : 0;
    found.length = std::min<uint64_t>(layout.length, limit);
    found.flag = layout.isHole;
    found.hasManyLinks = mapper->hasManyLinks;
    if (found.length == 0) {  // the walk would never end
        Log("%s: Failed to get physical mapping: no length at %lu\n", __func__, mapper->position);
        return BLKLIST_UNSPECIFIED;
    }
    mapper->position += found.length;
    *mapping = &found;
    return BLKLIST_SUCCESS;
}

// The bitmap may stay, since its range is checked against the position on each use. The size
// itself is refused as a position, so an empty file has no valid start.
BlkListError QlxMapper_SetMapStart(QlxMapperHandle* mapper, uint64_t position) {
    if (position >= mapper->size) {
        return BLKLIST_OUT_OF_RANGE;
    }
    mapper->position = position;
    return BLKLIST_SUCCESS;
}

uint64_t QlxMapper_GetSize(const QlxMapperHandle* mapper) {
    return mapper->size;
}

uint32_t QlxMapper_GetKeyValueList(const QlxMapperHandle* mapper, const QlxKeyValue** pairs) {
    *pairs = mapper->pairs.data();
    const auto count = static_cast<uint32_t>(mapper->pairs.size());
    // Five pairs are reported as 3, with CID at index 3 and KEYID at index 4. A file walk has no
    // pairs at all, and 0 - 2 would wrap around.
    return count != 0 ? count - databasePairsAfterKeys : 0;
}

int QlxMapper_ChangeBlockLayout(QlxMapperHandle* mapper, uint32_t command, uint64_t first,
                                uint64_t second, uint8_t value) {
    if (command != 1 && command != 2) {
        Warning("Internal error: Unknown block change command %d.\n",
                static_cast<int32_t>(command));
        return 1;
    }
    KernelLayoutChange change = {first, second, value, 0};
    const ObjLibError error =
        Ask(mapper, command == 1 ? IOCTLCMD_GARN_CHANGE_LAYOUT_1 : IOCTLCMD_GARN_CHANGE_LAYOUT_2,
            &change);
    // Success of the ioctl isn't enough: the kernel's result must also equal `second`.
    if (error != OBJLIB_SUCCESS || change.result != second) {
        Warning("Could not change block map: %lx %s.\n", error, ObjLib_Err2String(error));
        return 1;
    }
    return 0;
}

BlkListError QlxMapper_ConvertError(DiskLibError error) {
    switch (DiskLibErrorCode(error)) {
        case DISKLIB_SUCCESS:
            return BLKLIST_SUCCESS;
        case DISKLIB_INVAL:
            return BLKLIST_INVALID_ARGUMENT;
        case DISKLIB_SYSTEM:
            // The bits above the low 16 hold the errno of a system error, and only EBUSY has a
            // counterpart of its own here.
            return error >> 16 == EBUSY ? BLKLIST_LOCKED : BLKLIST_UNSPECIFIED;
        case DISKLIB_OUTOFRANGE:
            return BLKLIST_OUT_OF_RANGE;
        case DISKLIB_FILENOTFOUND:
            return BLKLIST_NOT_FOUND;
        default:
            return BLKLIST_UNSPECIFIED;
    }
}
