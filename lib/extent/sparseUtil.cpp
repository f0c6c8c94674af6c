/*
 * Recognises sparse and legacy extents by their headers, computes how large the parts of an extent
 * are and where they lie, and moves headers, directories and tables between memory and disk. Sizes
 * for a new extent are built up from creation parameters, while those of an open one come from its
 * layout. Block transfers go through SparseUtil_RWBlock, which copes with odd buffers and lengths,
 * and end in SparseUtil_RWIov, which hands the request to the object library. Changing an entry
 * rewrites its whole table, and walking the entries combines the directory and table caches with
 * batched reads, holding the extent's lock only while the caches are in use.
 */
#include "extent/sparseUtil.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>
#include <bit>

#include "base/byteReader.h"
#include "base/owned.h"
#include "base/verify.h"
#include "disk/diskLibCreateParam.h"
#include "extent/sparseInt.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint32_t legacyGTEsPerGT = 512;

// Rounds up without the usual value + divisor - 1, which could overflow: 1025 / 512 gives 2 plus 1
// for the remainder, so 3. The divisor must not be 0.
uint64_t DivideUp(uint64_t value, uint64_t divisor) {
    return value / divisor + (value % divisor != 0);
}

// A failed read and a wrong magic number both give false, so a caller can't tell them apart. The
// header's contents count only after true.
bool ReadHeader(ObjHandle handle, uint64_t sector, SparseHeader* header) {
    return DiskLibOk(
               SparseUtil_RWBlock(handle, sizeof *header, false, header, sector * sectorSize)) &&
           header->magicNumber == SPARSE_MAGIC;
}

bool IsLegacy(const DiskLibExtentCreateParam* param) {
    return param->sparse.sparseLegacyType == SPARSE_KIND_LEGACY;
}

// The legacy format has a fixed table size, while other new extents follow a library option. The
// sizes computed below therefore depend on that option too.
uint32_t GTEsPerGT(const DiskLibExtentCreateParam* param) {
    return IsLegacy(param) ? legacyGTEsPerGT : diskLibMiscOptions.numGTEsPerGT;
}

// A legacy extent that isn't a root takes its size from the legacy parameters instead of the
// length asked for. Without those parameters the length is used.
uint64_t Capacity(const DiskLibExtentCreateParam* param) {
    const DiskLibLegacyMagic* legacy = param->sparse.legacyMagic;
    return IsLegacy(param) && legacy != nullptr && !legacy->isRoot ? legacy->totalCapacity
                                                                   : param->length;
}

// The vector lives on this stack frame, so the request must be finished with it by the time the
// call returns.
DiskLibError Transfer(ObjHandle handle, size_t bytes, bool write, void* buffer, uint64_t offset) {
    const struct iovec entry = {buffer, bytes};
    return SparseUtil_RWIov(handle, bytes, write, &entry, 1, offset);
}

}  // namespace

// The contents are uninitialised. The alignment of 4096 is a multiple of the sector size, so
// SparseUtil_RWBlock transfers whole sectors to or from such a block directly, without a second
// copy. Failure is caught by VERIFY, which is why callers don't test for null.
Owned<char> SparseNewBlock(size_t bytes) {
    void* block = nullptr;
    VERIFY(posix_memalign(&block, 4096, bytes) == 0);
    return Owned<char>(static_cast<char*>(block));
}

bool SparseExtentIsSparseExtent(ObjHandle handle, uint64_t sector, const void* buffer,
                                size_t bufferSize, uint64_t* descriptorOffset,
                                uint64_t* descriptorSize, uint64_t* capacity) {
    SparseHeader header;
    // A handle takes precedence over the buffer, and `sector` matters only with a handle.
    if (handle != 0) {
        if (!ReadHeader(handle, sector, &header)) {
            return false;
        }
    } else {
        if (buffer == nullptr || bufferSize < sizeof header) {
            return false;
        }
        // Copying the header out lets the buffer have any alignment.
        memcpy(&header, buffer, sizeof header);
        if (header.magicNumber != SPARSE_MAGIC) {
            return false;
        }
    }
    // Results are written only once the magic number has matched, so on false the caller's
    // variables are untouched. Unlike the two descriptor values, the capacity stays in sectors.
    if (descriptorOffset != nullptr) {
        *descriptorOffset = header.descriptorOffset * sectorSize;
    }
    if (descriptorSize != nullptr) {
        *descriptorSize = header.descriptorSize * sectorSize;
    }
    if (capacity != nullptr) {
        *capacity = header.capacity;
    }
    return true;
}

bool SparseExtentIsLegacyExtent(ObjHandle handle, uint32_t* diskNum, uint32_t* numDisks) {
    SparseLegacyHeader header;
    // Version 1 is turned down even with the right magic number. The legacy header spans four
    // sectors, so a file too short to deliver them fails here as well.
    if (!DiskLibOk(SparseUtil_RWBlock(handle, sizeof header, false, &header, 0)) ||
        header.magicNumber != SPARSE_LEGACY_MAGIC || header.version == 1) {
        return false;
    }
    if (diskNum != nullptr) {
        *diskNum = header.diskNum;
    }
    if (numDisks != nullptr) {
        *numDisks = header.numDisks;
    }
    return true;
}

bool SparseExtentIsDescriptorAreaValid(ObjHandle handle) {
    SparseHeader header;
    uint64_t fileSize;
    if (!ReadHeader(handle, 0, &header) || ObjLib_GetSize(handle, &fileSize) != OBJLIB_SUCCESS) {
        return false;
    }
    // What follows the descriptor; an offset of 0 tells that there is no such area.
    uint64_t limit = fileSize / sectorSize;
    // The lowest of these bounds the descriptor: with tables at 21 and 150, an overhead of 384 and
    // a larger file, the limit is 21. SPARSE_IN_FOOTER as gdOffset is the largest value there is
    // and so never lowers it.
    for (const uint64_t next : {header.rgdOffset, header.gdOffset, header.overHead}) {
        limit = next == 0 ? limit : std::min(limit, next);
    }
    // Starting after the header's own sector keeps a descriptor from overwriting the header, and
    // an empty area doesn't count as valid.
    return header.descriptorOffset >= SparseUtil_HdrNumSectors() && header.descriptorSize > 0 &&
           LiesWithin(header.descriptorOffset, header.descriptorSize, limit);
}

uint32_t SparseUtil_HdrNumSectors(void) {
    return sizeof(SparseHeader) / sectorSize;
}

uint32_t SparseUtil_LegacyHdrNumSectors(void) {
    return sizeof(SparseLegacyHeader) / sectorSize;
}

// Incompatible flags outrank zero grains: 0x10004 gives 3, 0x4 alone gives 2, and 0x3 gives 1.
uint32_t SparseUtil_CalculateVersionGivenFlags(uint32_t flags) {
    if ((flags & SPARSE_INCOMPATIBLE_FLAGS) != 0) {
        return 3;
    }
    return (flags & SPARSE_FLAG_ZERO_GRAINS) != 0 ? 2 : 1;
}

// A last grain that is only partly covered still needs an entry of its own.
uint64_t SparseUtil_NumGTEs(uint64_t sectors, uint64_t grainSize) {
    return DivideUp(sectors, grainSize);
}

// 512 entries of 4 bytes are 2048 bytes, or 4 sectors. Widening before the multiplication keeps a
// large count from wrapping.
uint32_t SparseUtil_GTSizeInSectors(uint32_t entries) {
    return static_cast<uint32_t>(DivideUp(uint64_t{entries} * sizeof(uint32_t), sectorSize));
}

// One directory entry covers a full table of grains. With 512 entries and grains of 128 sectors
// that is 65536 sectors, so a capacity of 2097152 needs 32 entries.
uint64_t SparseUtil_NumGDEsFromEcp(const DiskLibExtentCreateParam* param) {
    return DivideUp(Capacity(param), GTEsPerGT(param) * param->sparse.grainSize);
}

uint64_t SparseUtil_GDSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param) {
    return DivideUp(SparseUtil_NumGDEsFromEcp(param) * sizeof(uint32_t), sectorSize);
}

// With tables allocated on demand only the directory is counted. Otherwise 32 tables of 4 sectors
// and a directory of 1 make 129.
uint64_t SparseUtil_GrainMetadataSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param) {
    const uint64_t directory = SparseUtil_GDSizeInSectorsFromEcp(param);
    return param->sparse.dynamicAllocGT
               ? directory
               : directory + SparseUtil_NumGDEsFromEcp(param) *
                                 SparseUtil_GTSizeInSectors(GTEsPerGT(param));
}

uint64_t SparseUtil_OverHeadSizeInSectorsFromEcp(const DiskLibExtentCreateParam* param) {
    const uint64_t metadata = SparseUtil_GrainMetadataSizeInSectorsFromEcp(param);
    if (IsLegacy(param)) {
        return SparseUtil_LegacyHdrNumSectors() + metadata;
    }
    const uint64_t grainSize = param->sparse.grainSize;
    // Room for both copies of the metadata is rounded up so that the first grain starts on a grain
    // boundary. Header 1, descriptor 20 and twice 129 make 279, which becomes 384 with grains of
    // 128. The legacy form above has one copy and no rounding.
    return DivideUp(SparseUtil_HdrNumSectors() + param->sparse.embeddedDescSize + 2 * metadata,
                    grainSize) *
           grainSize;
}

uint32_t SparseUtil_NumGDEsFromExtent(const SparseExtent* extent) {
    return extent->layout.numGDEs;
}

uint32_t SparseUtil_GDSizeInSectorsFromExtent(const SparseExtent* extent) {
    return extent->layout.gdSectors;
}

// Counts a single copy, with every table included whether or not the directory points to it.
uint64_t SparseUtil_GrainMetadataSizeInSectorsFromExtent(const SparseExtent* extent) {
    const SparseLayout& layout = extent->layout;
    return layout.gdSectors + uint64_t{layout.numGDEs} * layout.gtSectors;
}

uint64_t SparseUtil_OverHeadSizeInSectorsFromExtent(const SparseExtent* extent) {
    return extent->layout.overHead;
}

// Assumes that the tables follow their directory in index order. An area at 21 with a directory of
// 1 sector and tables of 4 has table 2 at 21 + 1 + 8 = 30.
uint32_t SparseUtil_ComputeGDE(uint64_t areaStart, uint64_t gdSectors, uint64_t gtSectors,
                               uint64_t index) {
    return static_cast<uint32_t>(areaStart + gdSectors + index * gtSectors);
}

// The sector counts from the start of the extent. With shifts of 7 and 9, sector 70000 >> 16 is
// directory entry 1.
uint32_t SparseUtil_GetGDIndex(uint64_t sector, const SparseLayout* layout) {
    return static_cast<uint32_t>(sector >> (layout->grainShift + layout->tableShift));
}

// The mask works only because the table size is a power of two. Sector 70000 >> 7 is grain 546,
// and 546 & 511 is entry 34.
uint32_t SparseUtil_GetGTIndex(uint64_t sector, const SparseLayout* layout) {
    return static_cast<uint32_t>(sector >> layout->grainShift) & (layout->numGTEsPerGT - 1);
}

// Reverses the two index functions, down to the start of the grain, and adds where the extent
// begins: entries 1 and 34 give (512 + 34) * 128 = 69888 plus the start sector.
uint64_t SparseUtil_GetLogicalSectorOffset(const SparseExtent* extent, uint32_t gdIndex,
                                           uint32_t gtIndex) {
    const SparseLayout& layout = extent->layout;
    return extent->params.startSector +
           (uint64_t{gdIndex} * layout.numGTEsPerGT + gtIndex) * layout.grainSize;
}

// `bytes` is passed on as the length of the request and must agree with the sum of the entries,
// which isn't checked here.
DiskLibError SparseUtil_RWIov(ObjHandle handle, size_t bytes, bool write,
                              const struct iovec* entries, uint32_t count, uint64_t offset) {
    if (handle == 0) {
        return DISKLIB_INVAL;
    }
    const ObjIORequest request = {
        .entries = entries, .count = count, .write = write, .offset = offset, .length = bytes};
    return DiskLib_MakeErrorFromObj(ObjLib_Queue(handle, &request));
}

DiskLibError SparseUtil_RWBlock(ObjHandle handle, size_t bytes, bool write, void* buffer,
                                uint64_t offset) {
    // Both length and address must fit whole sectors for a direct transfer. The offset isn't
    // tested, so callers have to pass a multiple of the sector size.
    if (bytes % sectorSize == 0 && reinterpret_cast<uintptr_t>(buffer) % sectorSize == 0) {
        return Transfer(handle, bytes, write, buffer, offset);
    }
    // For 700 bytes `whole` is 512 and `rounded` is 1024. The two are equal when only the buffer's
    // address was unsuitable.
    const size_t whole = bytes / sectorSize * sectorSize;
    const size_t rounded = DivideUp(bytes, sectorSize) * sectorSize;
    const Owned<char> block = SparseNewBlock(rounded);
    if (!write) {
        // The caller's buffer is filled only after a successful read, and only with the bytes
        // asked for.
        const DiskLibError error = Transfer(handle, rounded, false, block.get(), offset);
        if (DiskLibOk(error)) {
            memcpy(buffer, block.get(), bytes);
        }
        return error;
    }
    // A write that ends inside a sector must first fetch that sector, or the bytes after the
    // caller's data would be lost. With 700 bytes, the last 324 of the second sector are written
    // back as they were. Nothing else locks the sector between the read and the write.
    if (whole != rounded) {
        const DiskLibError error =
            Transfer(handle, sectorSize, false, block.get() + whole, offset + whole);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    memcpy(block.get(), buffer, bytes);
    return Transfer(handle, rounded, true, block.get(), offset);
}

// `entries` must have room for all the directory's sectors, not just for numGDEs entries. Ask for
// the redundant copy only if rgdOffset isn't 0, since sector 0 is the header.
DiskLibError SparseUtil_RWGD(SparseExtent* extent, bool write, bool redundant, uint32_t* entries) {
    const SparseLayout& layout = extent->layout;
    return SparseUtil_RWBlock(extent->handle, layout.gdSectors * sectorSize, write, entries,
                              (redundant ? layout.rgdOffset : layout.gdOffset) * sectorSize);
}

// `sector` is a table's place as the directory names it. An entry of 0 means that there is no
// table and must be sorted out by the caller.
DiskLibError SparseUtil_RWGT(SparseExtent* extent, bool write, uint64_t sector, uint32_t count,
                             uint32_t* entries) {
    return SparseUtil_RWBlock(extent->handle, count * extent->layout.gtSectors * sectorSize, write,
                              entries, sector * sectorSize);
}

DiskLibError SparseUtil_WriteHeader(SparseExtent* extent) {
    DiskLibError error;
    // An extent has either this header or the legacy one, and the presence of this one decides
    // which is written.
    if (extent->header != nullptr) {
        error =
            SparseUtil_RWBlock(extent->handle, sizeof(SparseHeader), true, extent->header.get(), 0);
    } else {
        if (!extent->isGarn) {
            uint64_t bytes;
            const ObjLibError result = ObjLib_GetSize(extent->handle, &bytes);
            if (result != OBJLIB_SUCCESS) {
                return DiskLib_MakeErrorFromObj(result);
            }
            // The end of the file, rounded down to whole sectors, is recorded as the next free
            // sector, so the size has to be fetched before the header goes out.
            extent->legacy->freeSector = static_cast<uint32_t>(bytes / sectorSize);
        }
        error = SparseUtil_RWBlock(extent->handle, sizeof(SparseLegacyHeader), true,
                                   extent->legacy.get(), 0);
    }
    // After a failure the flag stays as it was, so the header still counts as unwritten.
    if (DiskLibOk(error)) {
        extent->headerDirty = false;
    }
    return error;
}

void SparseUtil_SetUnclean(SparseExtent* extent) {
    // A dirty header hides a mark that couldn't be written before.
    if (extent->header == nullptr ||
        (extent->header->uncleanShutdown != 0 && !extent->headerDirty)) {
        return;
    }
    extent->header->uncleanShutdown = 1;
    // Set before the write, so that if it fails the next call tries again instead of trusting the
    // mark in memory.
    extent->headerDirty = true;
    DiskLibError error = SparseUtil_WriteHeader(extent);
    if (DiskLibOk(error)) {
        // The mark must be there before anything that it stands for.
        error = DiskLib_MakeErrorFromObj(ObjLib_Sync(extent->handle));
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPUTIL:  Failed to mark disk as unclean : %s (%d).\n",
            DiskLib_Err2String(error), error);
    }
}

// Reads the whole table, changes one entry and writes it back. The table's place is computed from
// the layout, not read from the directory, and neither the table cache nor the extent's lock is
// involved. `gtIndex` must lie within the table.
DiskLibError SparseUtil_WriteGTECopy(SparseExtent* extent, bool redundant, uint32_t gdIndex,
                                     uint32_t gtIndex, uint32_t value) {
    const SparseLayout& layout = extent->layout;
    const Owned<char> block = SparseNewBlock(layout.gtSectors * sectorSize);
    auto* table = reinterpret_cast<uint32_t*>(block.get());
    const char* name = redundant ? "RGT" : "GT";
    const uint64_t sector = SparseUtil_ComputeGDE(redundant ? layout.rgdOffset : layout.gdOffset,
                                                  layout.gdSectors, layout.gtSectors, gdIndex);
    DiskLibError error = SparseUtil_RWGT(extent, false, sector, 1, table);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPUTIL: [%s] Unable to read in %s.\n", extent->path.c_str(), name);
        return error;
    }
    table[gtIndex] = value;
    error = SparseUtil_RWGT(extent, true, sector, 1, table);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPUTIL: [%s] Unable to write out %s.\n", extent->path.c_str(), name);
    }
    return error;
}

DiskLibError SparseUtil_WriteGTE(SparseExtent* extent, uint32_t gdIndex, uint32_t gtIndex,
                                 uint32_t value) {
    // The first copy goes first, and the second is touched only if that worked and redundant
    // tables are kept. The result is that of the last write tried.
    const DiskLibError error = SparseUtil_WriteGTECopy(extent, false, gdIndex, gtIndex, value);
    return DiskLibOk(error) && extent->KeepsRedundantTables()
               ? SparseUtil_WriteGTECopy(extent, true, gdIndex, gtIndex, value)
               : error;
}

DiskLibError SparseUtil_IterateOverGTEs(SparseExtent* extent, bool useCache, uint64_t startSector,
                                        uint64_t numSectors, SparseUtilGTECallback callback,
                                        void* clientData) {
    if (extent->gd == nullptr || extent->handle == 0) {
        return DISKLIB_INVAL;
    }
    constexpr uint32_t batch = 32;
    const SparseLayout& layout = extent->layout;
    const size_t tableBytes = layout.gtSectors * sectorSize;
    const Owned<char> block = SparseNewBlock(batch * tableBytes);
    // Tables lie in the block at whole-sector strides, just as on disk, so one read can fill
    // several.
    const auto Table = [&](uint32_t index) {
        return reinterpret_cast<uint32_t*>(block.get() + index * tableBytes);
    };
    const uint64_t coverage = layout.grainSize * layout.numGTEsPerGT;
    // The second test catches a range whose end would overflow and treats it as reaching the end.
    // With tables covering 65536 sectors, a start of 65000 and a count of 1000 give tables 0 and
    // 1, and the callback sees all their entries, even those outside the range.
    const uint64_t end =
        numSectors == 0 || numSectors > UINT64_MAX - startSector
            ? layout.numGDEs
            : std::min<uint64_t>(layout.numGDEs, DivideUp(startSector + numSectors, coverage));
    for (uint64_t i = startSector / coverage; i < end;) {
        const auto first = static_cast<uint32_t>(i);
        uint32_t count = 1;
        // Taken anew for each round, so others can use the extent while tables are read or
        // callbacks run.
        std::unique_lock lock(extent->lock);
        const uint32_t sector = GDCacheGetGDE(extent->gd, first);
        // No table exists, so a zeroed one stands in and its entries all read as absent.
        if (sector == 0) {
            memset(Table(0), 0, tableBytes);
        } else if (const uint32_t* table = GTCacheFindGT(extent->gt, first)) {
            // It may be newer than what is on disk.
            memcpy(Table(0), table, tableBytes);
        } else {
            // Gathers up to 32 tables that lie back to back on disk into one read. A cached table
            // ends the run, because its copy in memory may be newer than the one the read would
            // bring.
            while (first + count < end && count < batch &&
                   GDCacheGetGDE(extent->gd, first + count) == sector + count * layout.gtSectors &&
                   !GTCacheGTIsCached(extent->gt, first + count)) {
                count++;
            }
            // The first table can have a slot even though the lookup gave no contents. Then no
            // slots are allocated and the batch is read for this walk alone.
            const bool keep = useCache && !GTCacheGTIsCached(extent->gt, first);
            for (uint32_t k = 0; keep && k < count; k++) {
                // Slots are claimed before the lock is dropped, so that the cache knows of these
                // tables during the read.
                GTCacheAllocateSlot(extent->gt, first + k);
            }
            lock.unlock();
            const DiskLibError error = SparseUtil_RWGT(extent, false, sector, count, Table(0));
            if (!DiskLibOk(error)) {
                Log("DISKLIB-SPUTIL:  failed to read %d GTs, starting from #%d\n", count, first);
            }
            lock.lock();
            // Each claimed slot is told the result, even after a failed read, so this must come
            // before the error is returned.
            for (uint32_t k = 0; keep && k < count; k++) {
                memcpy(GTCacheGetPtrToGT(extent->gt, first + k), Table(k), tableBytes);
                GTCacheLoaded(extent->gt, first + k, error, lock);
            }
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        // The callbacks get private copies from the block and run without the lock. Changes made
        // to the cached tables in the meantime don't show in them.
        lock.unlock();
        for (uint32_t k = 0; k < count; k++) {
            for (uint32_t entry = 0; entry < layout.numGTEsPerGT; entry++) {
                callback(extent, first + k, entry, Table(k), clientData);
            }
        }
        i += count;
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SparseUtil_IterateAllGTEs(SparseExtent* extent, bool useCache,
                                       SparseUtilGTECallback callback, void* clientData) {
    return SparseUtil_IterateOverGTEs(extent, useCache, 0, 0, callback, clientData);
}
