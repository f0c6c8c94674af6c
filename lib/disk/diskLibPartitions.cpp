// Disks that map selected partitions of a device.
#include <strings.h>

#include <cstring>
#include <memory>
#include <vector>

#include "base/util.h"
#include "disk/diskChainInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibPartitionsInt.h"
#include "io/fileIO.h"
#include "object/hostDisk.h"
#include "object/objLib.h"
#include "partition/partition.h"

namespace {

constexpr uint32_t bootFlag = 0x80;

// Types that a disk shows for partitions that it hides.
constexpr const char* hiddenTypes[] = {"Zandor Hidden", "Zandor Reserved"};

struct PartitionListDeleter {
    void operator()(DiskLibPartitionList* list) const {
        DiskLib_FreePartitionList(list);
    }
};
using OwnedList = std::unique_ptr<DiskLibPartitionList, PartitionListDeleter>;

struct ObjectReader {
    ObjHandle handle;
    uint32_t sectorSize;
};

bool ReadObject(void* context, uint64_t sector, uint64_t count, void* buffer) {
    const auto* reader = static_cast<const ObjectReader*>(context);
    return ObjLib_Pread(reader->handle, buffer, count * reader->sectorSize,
                        sector * reader->sectorSize) == OBJLIB_SUCCESS;
}

struct DiskReader {
    DiskLibHandle handle;
    uint32_t sectorSize;
};

bool ReadDisk(void* context, uint64_t sector, uint64_t count, void* buffer) {
    const auto* reader = static_cast<const DiskReader*>(context);
    const uint32_t factor = reader->sectorSize / DISKLIB_SECTOR_SIZE;
    return DiskLibReadSectors(reader->handle, sector * factor, count * factor, buffer);
}

DiskLibError BadTable(const char* why) {
    Log("DEVCREAT: Bogus partition table detected. %s\n", why);
    return DISKLIB_INVALIDPARTITIONTABLE;
}

DiskLibError Mismatch(const char* why) {
    Log("DEVCREAT: %s\n", why);
    return DISKLIB_PARTMISMATCH;
}

// Reads the tables and lists what can be mapped. The facts are those of the device, with its sector
// size.
DiskLibError BuildList(DiskLibPartitionList* list, PartitionReadFn read, void* context) {
    DiskLibDeviceFacts& facts = list->facts;
    const uint64_t sectors = facts.capacity / facts.sectorSize;
    facts.tables = Partition_Scan(read, context, sectors, facts.sectorSize);
    if (facts.tables == nullptr) {
        Warning("DEVCREAT: Unable to read partitions from device\n");
        return DISKLIB_INVALIDPARTITIONTABLE;
    }
    std::vector<DiskLibPartition> found;
    for (PartitionEntry* entry = facts.tables->entries; entry != nullptr; entry = entry->next) {
        if (Partition_IsExtended(entry)) {
            continue;
        }
        if (entry->kind != PARTITION_MBR && entry->kind != PARTITION_GPT) {
            Log("DEVCREAT: Unsupported partition type encountered. Skipping.\n");
        } else if (entry->size == 0) {
            Log("DEVCREAT: Zero size partition encountered. Skipping.\n");
        } else if (entry->firstSector == 0) {
            Log("DEVCREAT: Start sector 0 partition encountered. Skipping.\n");
        } else if (entry->kind == PARTITION_MBR && entry->bootIndicator != 0 &&
                   entry->bootIndicator != bootFlag) {
            return BadTable("Invalid active flag.");
        } else if (entry->firstSector >= sectors || entry->size > sectors - entry->firstSector) {
            return BadTable("Invalid start/size.");
        } else {
            const uint32_t factor = facts.sectorSize / DISKLIB_SECTOR_SIZE;
            found.push_back({false, entry->firstSector * factor, entry->size * factor,
                             const_cast<char*>(Partition_GetSysName(entry)), entry});
        }
    }
    list->count = static_cast<int32_t>(found.size());
    list->partitions =
        static_cast<DiskLibPartition*>(UtilSafeCalloc0(found.size() + 1, sizeof(DiskLibPartition)));
    for (size_t i = 0; i < found.size(); i++) {
        list->partitions[i] = found[i];
        list->partitions[i].typeName = UtilSafeStrdup0(found[i].typeName);
    }
    Log("DEVCREAT: PartitionTables : %d\n", facts.tables->tableCount);
    for (int32_t i = 0; i < facts.tables->tableCount; i++) {
        Log("DEVCREAT: At %ld\n", facts.tables->tables[i].firstSector);
    }
    return DISKLIB_SUCCESS;
}

OwnedList NewList(const char* devicePath) {
    OwnedList list(
        static_cast<DiskLibPartitionList*>(UtilSafeCalloc0(1, sizeof(DiskLibPartitionList))));
    list->devicePath = UtilSafeStrdup0(devicePath);
    return list;
}

DiskLibError ReadDeviceFacts(const char* device, DiskLibDeviceFacts* facts) {
    Geometry physical = {};
    Geometry bios = {};
    const ObjLibError error =
        HostDisk_GetDeviceFacts(device, &facts->capacity, &facts->sectorSize,
                                &facts->physicalSectorSize, &physical, &bios, &facts->ide);
    facts->geometry = {physical.cylinders, physical.heads, physical.sectors};
    facts->biosGeometry = {bios.cylinders, bios.heads, bios.sectors};
    return DiskLib_MakeErrorFromObj(error);
}

const char* FindDevice(const DiskLinkInfo* link) {
    for (const ExtentInfo* extent : link->extents) {
        if (extent->fileName != nullptr && HostDisk_IsDisk(extent->fileName)) {
            Log("DEVCREAT: Found a device: %s\n", extent->fileName);
            return extent->fileName;
        }
    }
    Log("DEVCREAT: Your disk doesn't have a single partition selected.  Please regenerate.\n");
    return nullptr;
}

// A partition is selected when the disk's extent at its start has data behind it.
DiskLibError SelectPartitions(const DiskLinkInfo* link, DiskLibPartitionList* list) {
    size_t next = 0;
    uint64_t offset = 0;
    for (int32_t i = 0; i < list->count; i++) {
        DiskLibPartition& partition = list->partitions[i];
        while (offset < partition.start && next < link->extents.size()) {
            offset += link->extents[next++]->capacity;
        }
        if (offset != partition.start || next == link->extents.size()) {
            return Mismatch("Partition mismatch!");
        }
        partition.selected = link->extents[next]->type == EXTENT_FLAT;
    }
    return DISKLIB_SUCCESS;
}

bool IsHiddenType(const char* name) {
    for (const char* hidden : hiddenTypes) {
        if (strcmp(name, hidden) == 0) {
            return true;
        }
    }
    return false;
}

DiskLibError Compare(const DiskLibPartitionList& device, const DiskLibPartitionList& disk) {
    if (device.count != disk.count) {
        return Mismatch("num Partition mismatch!");
    }
    for (int32_t i = 0; i < device.count; i++) {
        const DiskLibPartition& a = device.partitions[i];
        const DiskLibPartition& b = disk.partitions[i];
        if (a.start != b.start || a.size != b.size) {
            return Mismatch("Partition start or size mismatch");
        }
        if (!IsHiddenType(b.typeName) && strcasecmp(a.typeName, b.typeName) != 0) {
            return Mismatch("Partition type mismatch");
        }
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLib_GetPartitionListFromDevice(const char* device, DiskLibPartitionList** result) {
    if (!HostDisk_IsDisk(device)) {
        Log("DEVCREAT: '%s' does not appear to be a device\n", device);
        return DISKLIB_INVALIDDEVICE;
    }
    ObjOpenParams params = {};
    params.objectID = device;
    params.openFlags = FILEIO_OPEN_ACCESS_READ;
    params.ioManager = diskLibMiscOptions.aioMgrName;
    params.objClass = OBJ_CLASS_VDISK;
    ObjHandle handle = 0;
    const ObjLibError openError = ObjLib_Open(&params, &handle);
    if (openError != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(openError);
    }
    OwnedList list = NewList(device);
    DiskLibError error = ReadDeviceFacts(device, &list->facts);
    if (DiskLibOk(error)) {
        ObjectReader reader = {handle, list->facts.sectorSize};
        error = BuildList(list.get(), ReadObject, &reader);
    }
    ObjLib_Close(&handle);
    if (!DiskLibOk(error)) {
        Log("DEVCREAT: Failed to get partition list of '%s': %s (%d).\n", device,
            DiskLib_Err2String(error), error);
        return error;
    }
    *result = list.release();
    return DISKLIB_SUCCESS;
}

void DiskLib_FreePartitionList(DiskLibPartitionList* list) {
    if (list == nullptr) {
        return;
    }
    for (int32_t i = 0; i < list->count; i++) {
        free(list->partitions[i].typeName);
    }
    free(list->partitions);
    free(list->devicePath);
    Partition_FreeList(list->facts.tables);
    free(list);
}

DiskLibError DiskLibGetPartitionList(const DiskLinkInfo* link, DiskLibPartitionList** result) {
    const char* device = FindDevice(link);
    if (device == nullptr) {
        return DISKLIB_PARTMISMATCH;
    }
    DiskLibPartitionList* text = nullptr;
    DiskLibError error = DiskLib_GetPartitionListFromDevice(device, &text);
    OwnedList list(text);
    if (DiskLibOk(error)) {
        error = SelectPartitions(link, list.get());
    }
    if (!DiskLibOk(error)) {
        Log("DEVCREAT: GetPartitionList failed: %s (%d).\n", DiskLib_Err2String(error), error);
        return error;
    }
    *result = list.release();
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibPartitionedDeviceSanity(DiskLibHandle handle, const ChainInfo* info) {
    const DiskLinkInfo* base = info->links.back();
    if (base->createType != DISKLIB_CREATE_PARTITIONED_DEVICE) {
        return DISKLIB_SUCCESS;
    }
    const char* device = FindDevice(base);
    if (device == nullptr) {
        return DISKLIB_PARTMISMATCH;
    }
    DiskLibPartitionList* text = nullptr;
    DiskLibError error = DiskLib_GetPartitionListFromDevice(device, &text);
    const OwnedList onDevice(text);
    if (!DiskLibOk(error)) {
        return error;
    }
    const OwnedList onDisk = NewList(base->fileName);
    onDisk->facts.capacity = handle->chain->capacity * DISKLIB_SECTOR_SIZE;
    onDisk->facts.sectorSize = DISKLIB_SECTOR_SIZE;
    DiskLibDBGetUint32(handle, "logicalSectorSize", false, &onDisk->facts.sectorSize);
    if (onDisk->facts.sectorSize != DISKLIB_SECTOR_SIZE && onDisk->facts.sectorSize != 4096) {
        return DISKLIB_INVALIDDISK;
    }
    DiskReader reader = {handle, onDisk->facts.sectorSize};
    error = BuildList(onDisk.get(), ReadDisk, &reader);
    return DiskLibOk(error) ? Compare(*onDevice, *onDisk) : error;
}
