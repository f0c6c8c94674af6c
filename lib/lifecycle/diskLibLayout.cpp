/*
 * Turns the wish for a disk of some type into a list of extents and creates the disk from it. The
 * functions for the create types fill a DiskLibLayout through Add, which also keeps the names and
 * object parameters the extents point to. Create then passes the finished list to
 * DiskLibCreateCustom, which validates it and checks the room before anything goes to
 * DiskLinkCreate. An error while adding is remembered and comes out in Create, so the layout must
 * be complete by then. Partitioned devices need a further file with their partition tables,
 * written after the walk over the device because the walk may change them.
 */
#include "lifecycle/diskLibLayoutInt.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibNamesInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkInt.h"
#include "extent/seSparseFormatInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objLib.h"
#include "partition/geometry.h"
#include "partition/partition.h"

namespace {

// 4,192,256 sectors are 2047 MB, so such a file stays below 2 GB, and they divide evenly into
// grains of 128.
constexpr uint64_t legacyExtentSize = 0x3FF800;  // sectors, like the next four
constexpr uint64_t legacyGrain = 128;
// 128 GB for IDE, and 256 GB for SCSI in the next line.
constexpr uint64_t largestLegacyIde = 0x10000000;
constexpr uint64_t largestLegacyScsi = 0x20000000;
constexpr uint64_t defaultGrain = 128;
// One byte less than 2 TB.
constexpr uint64_t largestGarnSparse = 0x1FFFFFFFFFF;  // bytes

// Extents of zeros have no file; this is what their record says in its place.
constexpr char noFile[] = "*!?\\/@#$";

// Rounds up: 1000 by 128 gives 8. The divisor must not be 0, and value + by - 1 must fit in 64
// bits.
uint64_t DivideUp(uint64_t value, uint64_t by) {
    return (value + by - 1) / by;
}

uint64_t RoundUp(uint64_t value, uint64_t to) {
    return DivideUp(value, to) * to;
}

// What a garnSparse file keeps beside the data, in bytes.
uint64_t GarnSparseOverhead(uint64_t length, uint64_t grain) {
    // One table serves 4096 grains and takes 32 sectors; the directory has 4 bytes for each table,
    // plus 4 sectors, rounded up to 8. For 2,097,152 sectors with a grain of 1 that is 512 tables,
    // 16,384 sectors for them and 8 for the directory, together 8,392,704 bytes. A grain of 0 is
    // counted as 1 to avoid dividing by zero.
    const uint64_t tables = DivideUp(length, std::max<uint64_t>(grain, 1) * 4096);
    return (tables * 32 + RoundUp(DivideUp(tables * 4, 512) + 4, 8)) * DISKLIB_SECTOR_SIZE;
}

// Sparse files of the hypervisor's volumes: these can't be asked for free space, only for the size
// of the file.
DiskLibError CheckVolumeSparse(const DiskLibCreateParam* param) {
    // Only the first extent is looked at. Its type decides what is added to the data; an
    // EXTENT_BREL_SPARSE extent gets no overhead.
    const DiskLibExtentCreateParam& extent = param->extents[0];
    uint64_t overhead = 0;
    if (extent.extentType == EXTENT_GARN_SPARSE) {
        overhead = GarnSparseOverhead(extent.length, extent.sparse.grainSize);
    } else if (extent.extentType == EXTENT_SE_SPARSE) {
        const SESparseVersion* version =
            SESparseChooseVersion(extent.logicalSectorSize, extent.physicalSectorSize);
        SESparseRegion regions[SESPARSE_NUM_REGIONS];
        // A copy, because the layout function takes the grain size by pointer and the extent's own
        // value should stay as it was given.
        uint64_t grainSize = extent.sparse.grainSize;
        if (!SESparseLayOut(version, extent.length, &grainSize, regions)) {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                        "Failed to get SE overhead. capacity %lu sectors, grainSz %lu",
                        extent.length, extent.sparse.grainSize);
            return DISKLIB_INVAL;
        }
        // Whatever lies before the grains counts as overhead, so the place where they begin is its
        // size.
        overhead = regions[SESPARSE_GRAINS].offset * version->unit;
    }
    const char* name = param->fileName != nullptr ? param->fileName : extent.backingFile;
    const uint64_t bytes = extent.length * DISKLIB_SECTOR_SIZE;
    // Asks for the largest case, in which each sector has been written: all data plus the tables
    // must fit into one file.
    if (!DiskLibSupportsSize(name, bytes + overhead, true)) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                    "Disk capacity (%lu bytes) unsupported, or grainSize %lu is too large for garn "
                    "file size.",
                    bytes, extent.sparse.grainSize);
        return DISKLIB_TOOBIGFORFS;
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLibCreateCustom(DiskLibCreateParam* param, DiskLibProgressFunc progress,
                                 void* progressData) {
    DiskLibError error = DiskLinkIsCreateParamValid(param);
    if (!DiskLibOk(error)) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Invalid params: %s", DiskLib_Err2String(error));
        return error;
    }
    // The first extent's type selects the check for the whole disk. Either check has to succeed
    // before DiskLinkCreate is called.
    switch (param->extents[0].extentType) {
        case EXTENT_GARN_SPARSE:
        case EXTENT_SE_SPARSE:
        case EXTENT_BREL_SPARSE:
            error = CheckVolumeSparse(param);
            break;
        default:
            error = DiskLibCheckFreeSpace(param);
            if (!DiskLibOk(error)) {
                DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Failed free space check: %s",
                            DiskLib_Err2String(error));
            }
    }
    return DiskLibOk(error) ? DiskLinkCreate(param, progress, progressData) : error;
}

// --- A layout in the making

DiskLibLayout::DiskLibLayout(const DiskLibCreateParam* source, bool writeEncoding,
                             uint32_t encoding)
    : param(source), record(*source) {
    // The record is created as a custom disk, since its extents are listed one by one; the type
    // that was asked for is kept for the descriptor.
    record.createType = DISKLIB_CREATE_CUSTOM;
    record.descriptorCreateType = source->createType;
    record.writeEncoding = writeEncoding;
    record.encoding = encoding;
    // The record began as a plain copy of the source, so the source's extents are dropped here.
    // Create puts in its own list.
    record.extents = nullptr;
    record.numExtents = 0;
}

// Frees what the extents own; names and legacy magics go with their containers.
DiskLibLayout::~DiskLibLayout() {
    for (DiskLibExtentCreateParam& extent : extents) {
        free(extent.backingName);
        DiskLib_FreeObjExtParams(&extent.objParams);
    }
}

// Appends an extent with the common settings and returns it, so that the caller can fill in what
// its type needs. The name is copied, so the caller may free its own afterwards.
DiskLibExtentCreateParam* DiskLibLayout::Add(uint32_t type, const char* name, uint64_t length) {
    names.emplace_back(name);
    DiskLibExtentCreateParam& extent = extents.emplace_back();
    extent.backingFile = names.back().data();
    extent.perm = EXTENT_RW;
    extent.hintFile = param->hintFile;
    extent.length = length;
    extent.extentType = type;
    extent.sparse.sparseLegacyType = SPARSE_KIND_NEW;
    const DiskLibError copyError = DiskLib_CopyObjExtParams(param->objParams, &extent.objParams);
    if (!DiskLibOk(copyError)) {
        // Add returns a pointer and can't report this, so the error is kept and Create refuses to
        // go on.
        error = copyError;
    }
    return &extent;
}

// The layout owns the magic; an extent only points to it.
DiskLibLegacyMagic* DiskLibLayout::AddLegacyMagic() {
    return &magics.emplace_back();
}

// Sum of the extents in sectors, areas of zeros included.
uint64_t DiskLibLayout::Capacity() const {
    uint64_t capacity = 0;
    for (const DiskLibExtentCreateParam& extent : extents) {
        capacity += extent.length;
    }
    return capacity;
}

DiskLibError DiskLibLayout::Create(DiskLibProgressFunc progress, void* progressData) {
    if (!DiskLibOk(error)) {
        return error;
    }
    // The record wants a plain array, so the extents are copied into one for the duration of the
    // call.
    std::vector<DiskLibExtentCreateParam> list(extents.begin(), extents.end());
    record.extents = list.data();
    record.numExtents = static_cast<int32_t>(list.size());
    const DiskLibError result = DiskLibCreateCustom(&record, progress, progressData);
    // Done after a failure too: names that were made by then must get back into the layout, whose
    // destructor frees them.
    std::copy(list.begin(), list.end(), extents.begin());  // with the names that were made
    // The array ends with this function, so no pointer to it may stay behind.
    record.extents = nullptr;
    return result;
}

// --- The create types

namespace {

// Extents of one size, as the volume allows when that is 0, and the rest.
template <typename Fill>
DiskLibError LayOutPieces(const DiskLibCreateParam* param, uint64_t size, DiskLibLayout* layout,
                          uint32_t type, char* (*makeName)(const char* path, uint32_t index),
                          Fill fill) {
    if (size == 0) {
        const DiskLibError error =
            DiskLib_SuggestSplitExtentSize(param->fileName, param->capacity, &size);
        if (!DiskLibOk(error)) {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Failed to get split extent size: %s",
                        DiskLib_Err2String(error));
            return error;
        }
    }
    uint32_t index = 0;
    // The last piece takes what is left: 10,000,000 sectors in pieces of 4,192,256 give two full
    // ones and one of 1,615,488. A capacity of 0 yields no extents at all.
    for (uint64_t covered = 0; covered < param->capacity; covered += size) {
        const Owned<char> name(makeName(param->fileName, index++));
        fill(layout->Add(type, name.get(), std::min(size, param->capacity - covered)));
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

DiskLibError DiskLibLayOutSplitSparse(const DiskLibCreateParam* param, DiskLibLayout* layout) {
    // With singleExtent the piece is as large as the disk, so the loop in LayOutPieces runs once.
    // Otherwise a splitSize of 0 leaves the size to the volume.
    return LayOutPieces(
        param, param->singleExtent ? param->capacity : param->splitSize, layout, EXTENT_SPARSE,
        DiskLibSplitSparseExtentName, [param](DiskLibExtentCreateParam* extent) {
            extent->sparse.grainSize = param->grainSize != 0 ? param->grainSize : defaultGrain;
            extent->sparse.compressAlgorithm = param->compressAlgorithm;
        });
}

// One compressed extent in the file that the disk itself is named after, which is why room for the
// descriptor is reserved inside it.
void DiskLibLayOutStreamOptimized(const DiskLibCreateParam* param, DiskLibLayout* layout) {
    DiskLibExtentCreateParam* extent = layout->Add(EXTENT_SPARSE, param->fileName, param->capacity);
    extent->sparse.grainSize = param->grainSize != 0 ? param->grainSize : defaultGrain;
    extent->sparse.embeddedDescSize = diskLibMiscOptions.embeddedDescSectors;
    extent->sparse.streamOptimized = true;
    extent->sparse.compressAlgorithm = COMPRESS_DEFLATE;
    layout->EmbedDescriptor();
}

DiskLibError DiskLibLayOutLegacySparse(DiskLibCreateParam* param, bool isRoot,
                                       DiskLibLayout* layout) {
    const bool ide = param->adapterType == DISKLIB_ADAPTER_IDE;
    if (!ide && param->adapterType != DISKLIB_ADAPTER_BUSLOGIC) {
        // Only a type within the known range is turned into text; other values are logged as
        // invalid.
        const bool named = param->adapterType > 0 && param->adapterType < DISKLIB_ADAPTER_NONE;
        const Owned<char> adapter(named ? DiskLibAdapterType2Str(param->adapterType)
                                        : UtilSafeStrdup0("Invalid"));
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Invalid adapter type '%s'", adapter.get());
        return DISKLIB_INVAL;
    }
    if (param->capacity > (ide ? largestLegacyIde : largestLegacyScsi)) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Too big a disk for legacy use (%lu)",
                    param->capacity);
        return DISKLIB_INVAL;
    }
    // Stays all zero for a disk that is not a root, and its magics then carry zeros for the
    // geometry.
    Geometry geometry = {};
    if (isRoot) {
        uint32_t capped = 0;
        if (!Geometry_LegacyCapacity2CapCHS(ide ? GEOMETRY_ADAPTER_IDE : GEOMETRY_ADAPTER_SCSI,
                                            param->capacity, &capped, &geometry) ||
            capped == 0) {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ", "Disk is too small");
            return DISKLIB_INVAL;
        }
        // A root disk gets the capacity that its geometry can express. The change is made in the
        // caller's parameters, and the number and lengths of the extents below depend on it.
        param->capacity = capped;
    }
    // 8,388,608 sectors give 3 files: two full ones and one with the remaining 4096.
    const auto count = static_cast<uint32_t>(DivideUp(param->capacity, legacyExtentSize));
    for (uint32_t i = 0; i < count; i++) {
        const Owned<char> name(DiskLibLegacyExtentName(param->fileName, i));
        DiskLibLegacyMagic* magic = layout->AddLegacyMagic();
        *magic = {};
        magic->isRoot = isRoot;
        magic->driveType = ide ? "ide" : "scsi";
        magic->diskNum = i;
        magic->numDisks = count;
        // Fits in 32 bits, since the limits checked above are far below that.
        magic->totalCapacity = static_cast<uint32_t>(param->capacity);
        magic->totalCylinders = geometry.cylinders;
        magic->totalHeads = geometry.heads;
        magic->totalSectors = geometry.sectors;
        DiskLibExtentCreateParam* extent = layout->Add(
            EXTENT_SPARSE, name.get(),
            std::min(legacyExtentSize, param->capacity - uint64_t{i} * legacyExtentSize));
        extent->sparse.grainSize = legacyGrain;
        extent->sparse.sparseLegacyType = SPARSE_KIND_LEGACY;
        // Leads into the layout, which therefore has to live until the disk is created.
        extent->sparse.legacyMagic = magic;
        extent->sparse.dynamicAllocGT = param->dynamicAllocGT;
    }
    layout->EmbedDescriptor();
    return DISKLIB_SUCCESS;
}

void DiskLibLayOutMonoFlat(const DiskLibCreateParam* param, bool cloneTarget,
                           DiskLibLayout* layout) {
    // The data gets a file of its own beside the descriptor, covering the whole capacity.
    const Owned<char> name(DiskLibMonoFlatExtentName(param->fileName));
    DiskLibExtentCreateParam* extent = layout->Add(EXTENT_FLAT, name.get(), param->capacity);
    extent->create = true;
    extent->flat.allocateType = param->allocType;
    extent->flat.cloneTarget = cloneTarget;
}

DiskLibError DiskLibLayOutSplitFlat(const DiskLibCreateParam* param, bool cloneTarget,
                                    DiskLibLayout* layout) {
    return LayOutPieces(param, param->splitSize, layout, EXTENT_FLAT, DiskLibSplitFlatExtentName,
                        [&](DiskLibExtentCreateParam* extent) {
                            // Flat pieces are real files that must be made. The allocation comes
                            // from the plain allocate flag here, not from allocType as for a
                            // monolithic flat disk.
                            extent->create = true;
                            extent->flat.allocateType = param->allocate
                                                            ? DISKLIB_ALLOCATE_ZEROED
                                                            : DISKLIB_ALLOCATE_ON_DEMAND;
                            extent->flat.cloneTarget = cloneTarget;
                        });
}

void DiskLibLayOutFullDevice(const DiskLibCreateParam* param, uint64_t capacity,
                             DiskLibLayout* layout) {
    // The extent is the device itself, so unlike in the flat types above nothing is marked for
    // creation.
    DiskLibExtentCreateParam* extent = layout->Add(EXTENT_FLAT, param->devicePath, capacity);
    extent->flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
}

// --- Partitioned devices

namespace {

// The device's partition tables, as the disk will show them.
struct TableRegion {
    uint64_t start;   // in sectors of 512 bytes
    uint64_t length;  // the same
    // Borrowed from the device facts and not copied, so changes made to the tables during the walk
    // show up when the shadow file is written.
    const DynBuf* data;
};

std::vector<TableRegion> TableRegions(const DiskLibDeviceFacts& facts) {
    std::vector<TableRegion> regions;
    // Device sectors are converted to 512-byte ones: with 4096-byte sectors the factor is 8, and a
    // table at sector 6 starts at 48. Lengths are rounded up, so 1000 bytes take 2 sectors.
    const uint32_t factor = facts.sectorSize / DISKLIB_SECTOR_SIZE;
    for (int32_t i = 0; i < facts.tables->tableCount; i++) {
        const PartitionTable& table = facts.tables->tables[i];
        regions.push_back({table.firstSector * factor,
                           DivideUp(table.data.size, DISKLIB_SECTOR_SIZE), &table.data});
    }
    // The walk takes the regions in ascending order, and the shadow file is written in this same
    // order; only so do the offsets of both agree.
    std::sort(regions.begin(), regions.end(),
              [](const TableRegion& a, const TableRegion& b) { return a.start < b.start; });
    return regions;
}

// Writes the tables one after another into a new file. It has to run after DeviceWalk::Run, which
// hides partitions in those tables.
DiskLibError WriteShadowFile(const char* path, const char* hintFile,
                             const std::vector<TableRegion>& regions) {
    DiskLibError error = DiskLibCreateFile(path, hintFile, false);
    if (!DiskLibOk(error)) {
        return error;
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    FileIOResult result =
        FileIO_Open(&file, path, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN);
    uint64_t offset = 0;
    for (const TableRegion& region : regions) {
        if (result == FILEIO_SUCCESS) {
            result = FileIO_Pwrite(&file, region.data->data, region.data->size, offset);
        }
        // Advances by whole sectors, as the walk does in writeOffset: a table of 1000 bytes puts
        // the next one at 1024.
        offset += region.length * DISKLIB_SECTOR_SIZE;
    }
    // The last table may end within a sector; this extends the file to the full sector that its
    // extent expects.
    if (result == FILEIO_SUCCESS && !FileIO_Truncate(&file, offset)) {
        result = FILEIO_ERROR;
    }
    error = DiskLib_MakeErrorFromFileIO(result);
    if (FileIO_IsValid(&file)) {
        // An error on closing counts only if none came before, since data can still be lost at
        // that point.
        const FileIOResult closed = FileIO_Close(&file);
        if (DiskLibOk(error)) {
            error = DiskLib_MakeErrorFromFileIO(closed);
        }
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CREATE   : Failed to create shadow partition: %s\n",
            DiskLib_Err2String(error));
        // A partly written file is not left behind. If creating it failed, the function has
        // returned earlier and deletes nothing.
        File_Unlink(path);
    }
    return error;
}

// Goes over the device from sector 0 to its end and adds an extent for each stretch, without holes
// or overlaps. For a device of 1000 sectors with a table of 1 at 0 and a partition of 900 at 63,
// the lengths are 1, 62, 900 and 37. Partitions must be listed by ascending start, or they are
// refused as overlapping. The shadow path is held by reference and must outlive the walk.
class DeviceWalk {
public:
    DeviceWalk(const DiskLibCreateParam* source, DiskLibLayout* result, const std::string& shadow)
        : param(source),
          device(source->partitions),
          layout(result),
          shadowFile(shadow),
          regions(TableRegions(device->facts)),
          end(device->facts.capacity / DISKLIB_SECTOR_SIZE) {}

    DiskLibError Run() {
        while (position < end) {
            // When no table or partition is left, the end of the device takes its place, so the
            // last gap needs no special case.
            const uint64_t region = nextRegion < regions.size() ? regions[nextRegion].start : end;
            const uint64_t partition =
                nextPartition < device->count ? device->partitions[nextPartition].start : end;
            const uint64_t boundary = std::min(region, partition);
            // A boundary behind the position means that the next item starts inside an area
            // already covered.
            if (boundary < position || boundary > end) {
                return Overlap();
            }
            DiskLibError error = DISKLIB_SUCCESS;
            if (position < boundary) {
                AddGap(boundary - position);
            } else if (partition < region) {
                error = AddPartition();
            } else {
                // A table that starts at the same sector as a partition also comes here, gets no
                // room before the partition and is refused in AddTable.
                error = AddTable(partition);
            }
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        // Reaching the end isn't enough: an item that was not used starts at the end or beyond it.
        return nextPartition == device->count && nextRegion == regions.size() ? DISKLIB_SUCCESS
                                                                              : Overlap();
    }

    const std::vector<TableRegion>& Regions() const {
        return regions;
    }

private:
    static DiskLibError Overlap() {
        Log("DISKLIB-LIB_CREATE   : The device's partitions overlap or lie outside it.\n");
        return DISKLIB_INVAL;
    }

    void AddGap(uint64_t length) {
        // The area before the first partition, where boot code may lie, is shown from the device
        // itself but read-only. With hideFirstArea, and for all later gaps, the disk shows zeros.
        if (nextPartition == 0 && !param->hideFirstArea) {
            DiskLibExtentCreateParam* extent = layout->Add(EXTENT_FLAT, device->devicePath, length);
            extent->perm = EXTENT_RDONLY;
            extent->flat.backingFileOffset = position;
            extent->flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
        } else {
            layout->Add(EXTENT_ZERO, noFile, length);
        }
        position += length;
    }

    DiskLibError AddPartition() {
        const DiskLibPartition& partition = device->partitions[nextPartition++];
        // Written as a subtraction so that a huge size can't wrap. A size of 0 would not move the
        // walk forward and is refused.
        if (partition.size == 0 || partition.size > end - position) {
            return Overlap();
        }
        if (partition.selected) {
            DiskLibExtentCreateParam* extent =
                layout->Add(EXTENT_FLAT, device->devicePath, partition.size);
            extent->flat.backingFileOffset = partition.start;
            extent->flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
            // Selected partitions are written on the device itself, so they count as filled by
            // somebody else.
            extent->flat.cloneTarget = true;
        } else {
            layout->Add(EXTENT_ZERO, noFile, partition.size);
            // The disk shows zeros for this partition, so its entry is hidden in the tables in
            // memory. Those go into the shadow file later.
            if (!Partition_Hide(device->facts.tables, partition.entry, device->facts.sectorSize)) {
                Log("DISKLIB-LIB_CREATE   : Failed to hide partition\n");
                return DISKLIB_INVAL;
            }
        }
        position += partition.size;
        return DISKLIB_SUCCESS;
    }

    DiskLibError AddTable(uint64_t partitionStart) {
        const TableRegion& region = regions[nextRegion++];
        // A table reaching past the start of the next partition is cut there: 63 sectors with a
        // partition 34 further on become 34.
        const uint64_t length = std::min(region.length, partitionStart - position);
        if (length == 0 || length > end - position) {
            return Overlap();
        }
        DiskLibExtentCreateParam* extent = layout->Add(EXTENT_FLAT, shadowFile.c_str(), length);
        extent->flat.backingFileOffset = writeOffset;
        extent->flat.allocateType = DISKLIB_ALLOCATE_ON_DEMAND;
        extent->flat.cloneTarget = true;
        // Moves on by the uncut length, because WriteShadowFile writes the table whole. With the
        // cut length, the tables after it would be read from the wrong place.
        writeOffset += region.length;
        position += length;
        return DISKLIB_SUCCESS;
    }

    const DiskLibCreateParam* param;
    const DiskLibPartitionList* device;
    DiskLibLayout* layout;
    const std::string& shadowFile;
    std::vector<TableRegion> regions;
    // End and position count 512-byte sectors of the device; writeOffset counts them in the shadow
    // file.
    uint64_t end;
    uint64_t position = 0;
    uint64_t writeOffset = 0;
    size_t nextRegion = 0;
    int32_t nextPartition = 0;
};

}  // namespace

DiskLibError DiskLibLayOutPartitionedDevice(const DiskLibCreateParam* param, DiskLibLayout* layout,
                                            std::string* shadowFile) {
    const Owned<char> name(DiskLibGenerateName(param->fileName, DISKLIB_NO_INDEX, "pt"));
    const std::string path = name.get();
    DeviceWalk walk(param, layout, path);
    DiskLibError error = walk.Run();
    // The file is written only if the walk succeeded, and its path is handed out only once it is
    // complete, so a caller with a path has a file to look after.
    if (DiskLibOk(error)) {
        error = WriteShadowFile(path.c_str(), param->hintFile, walk.Regions());
    }
    if (DiskLibOk(error)) {
        *shadowFile = path;
    }
    return error;
}

// --- The hypervisor's volumes

DiskLibError DiskLibLayOutGarn(const DiskLibCreateParam* param, DiskLibLayout* layout) {
    const DiskLibCreateType type = param->createType;
    const char* typeName = DiskLib_CreateTypeStr(type);
    // The file's greatest size, data and tables together, has to stay within the limit; the
    // capacity alone could pass and still be too much.
    if (type == DISKLIB_CREATE_GARN_SPARSE &&
        param->capacity * DISKLIB_SECTOR_SIZE +
                GarnSparseOverhead(param->capacity, param->cowGran) >
            largestGarnSparse) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                    "Failed to create the disk. Maximum estimated file size for GARNSPARSE disk "
                    "type should be < 2TB.");
        return DISKLIB_INVAL;
    }
    if (DiskLib_IsRaw(type) && param->crypto != nullptr) {
        DISKLIB_LOG(logInfo, "LIB_CREATE   ",
                    "Encrypted disks are incompatible with create type %s.", typeName);
        return DISKLIB_INVAL;
    }
    const bool newBrelObject = type == DISKLIB_CREATE_BREL_SPARSE &&
                               (param->flags & (CREATE_NEW_IDENTITY | CREATE_NATIVE_FALLBACK)) != 0;
    // Types without a case of their own become plain EXTENT_GARN extents.
    uint32_t extentType = EXTENT_GARN;
    bool sparse = false;
    switch (type) {
        case DISKLIB_CREATE_GARN_SPARSE:
            extentType = EXTENT_GARN_SPARSE;
            sparse = true;
            break;
        case DISKLIB_CREATE_SE_SPARSE:
            extentType = EXTENT_SE_SPARSE;
            sparse = true;
            break;
        case DISKLIB_CREATE_BREL_SPARSE:
            // Not marked as sparse, so this type gets the flat settings further down, allocation
            // included.
            extentType = EXTENT_BREL_SPARSE;
            break;
        case DISKLIB_CREATE_GARN_RDM:
        case DISKLIB_CREATE_GARN_PASSTHROUGH_RDM:
            extentType = EXTENT_GARN_RDM;
            break;
        case DISKLIB_CREATE_GARN_RAW:
            extentType = EXTENT_GARN_RAW;
            break;
        default:
            break;
    }
    // A raw disk uses the device's path as it is; the other types get a name derived from the
    // disk's.
    const Owned<char> name(type == DISKLIB_CREATE_GARN_RAW
                               ? UtilSafeStrdup0(param->devicePath)
                               : DiskLibGarnExtentName(type, param->fileName));
    DiskLibExtentCreateParam* extent = layout->Add(extentType, name.get(), param->capacity);
    extent->create = true;
    extent->logicalSectorSize = param->logicalSectorSize;
    extent->physicalSectorSize = param->physicalSectorSize;
    extent->ioMgrName = param->ioMgrName;
    if (extent->objParams != nullptr) {
        // The key store is made on demand, because the name hint below needs one to be written to.
        if (extent->objParams->keys == nullptr) {
            extent->objParams->keys = DDBCreate();
        }
        DDBSet(extent->objParams->keys, "obj.backingFileNameHint", "%s", name.get());
        extent->objParams->backEndFlags |= newBrelObject ? OBJ_EXTENT_IS_NEW : 0;
        if (!DiskLib_IsRaw(type) &&
            !ObjLib_IsCapabilitySupported(extent->objParams->objType, "namespaceFileNeeded")) {
            // Such objects need no file in the directory, so the name survives only as the hint
            // set above. Raw types are exempt and keep theirs.
            extent->backingFile = nullptr;
        }
    }
    if (sparse) {
        // The same parameter serves both kinds: as the grain size here and as cowGran in the flat
        // settings.
        extent->sparse.grainSize = param->cowGran;
    } else {
        extent->flat.allocateType = param->allocType;
        if (param->allocType == DISKLIB_ALLOCATE_NONE) {
            DISKLIB_LOG(logInfo, "LIB_CREATE   ", "No allocation given: assuming zeroedthick.");
            // Replaces only a missing choice; the other allocation types are passed on unchanged.
            extent->flat.allocateType = DISKLIB_ALLOCATE_SCRUBBED;
        }
        extent->flat.cowGran = param->cowGran;
        extent->flat.devicePath = param->devicePath;
    }
    return DISKLIB_SUCCESS;
}
