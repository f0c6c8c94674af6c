// What a crash leaves in a stream: tables that name grains which never got to storage.
#include <string.h>

#include <algorithm>
#include <map>

#include "extent/sparseCheckerInt.h"
#include "extent/sparseCompressionInt.h"

namespace {

// Finds grains that the tables name but the file doesn't fully hold, and empties their entries.
// SparseStreamFindLost and SparseStreamDropLost both go through WalkTables, which visits the
// tables in directory order. So the list that the first one builds rises, and the second one can
// match it to the tables with a single cursor. Grains are numbered through the whole extent, table
// after table.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// Calls back for every table, which may lie anywhere, with its first grain and its place.
DiskLibError WalkTables(SparseExtent* extent, uint64_t fileSectors,
                        const std::function<DiskLibError(uint64_t firstGrain, uint64_t sector,
                                                         std::vector<uint32_t>* table)>& visit) {
    const SparseLayout& layout = extent->layout;
    std::vector<uint32_t> directory(layout.gdSectors * sectorSize / sizeof(uint32_t));
    std::vector<uint32_t> table(layout.gtSectors * sectorSize / sizeof(uint32_t));
    DiskLibError error = SparseUtil_RWGD(extent, false, false, directory.data());
    directory.resize(layout.numGDEs);
    // Tables that don't overlap can't take more room than the file has. With gtSectors 4 and 1000
    // sectors, 250 tables pass and 251 are refused, which also limits the reading below.
    const uint64_t numTables = directory.size() - std::ranges::count(directory, 0U);
    if (DiskLibOk(error) && numTables * layout.gtSectors > fileSectors) {
        SPARSECHK_LOG(logWarning, extent, "The directory names more tables than the file can hold");
        return DISKLIB_NEEDSREPAIR;
    }
    for (uint32_t i = 0; DiskLibOk(error) && i < directory.size(); i++) {
        const uint64_t sector = directory[i];
        if (sector == 0 || sector + layout.gtSectors > fileSectors) {
            continue;
        }
        error = SparseUtil_RWGT(extent, false, sector, 1, table.data());
        if (DiskLibOk(error)) {
            // The visitor gets the table's place as well, so that it can write a changed table
            // back. With 512 entries per table, table 3 starts at grain 1536.
            error = visit(uint64_t{i} * layout.numGTEsPerGT, sector, &table);
        }
    }
    return error;
}

// The sector of the disk whose grain lies there in one piece, or one that no disk has.
DiskLibError ReadOwner(SparseExtent* extent, uint32_t sector, uint64_t fileSectors,
                       uint64_t* diskSector) {
    char start[sectorSize];
    const DiskLibError error =
        SparseUtil_RWBlock(extent->handle, sizeof start, false, start, sector * sectorSize);
    uint32_t length;
    memcpy(diskSector, start, sizeof *diskSector);
    memcpy(&length, start + sizeof *diskSector, sizeof length);
    // A stored grain starts with 8 bytes of disk sector and 4 of length, and the data follows. If
    // 1024 bytes are left in the file, a length of up to 1012 fits; a longer one means that the
    // grain was cut off.
    if (sizeof *diskSector + sizeof length + length > (fileSectors - sector) * sectorSize) {
        *diskSector = UINT64_MAX;
    }
    return error;
}

}  // namespace

DiskLibError SparseStreamFindLost(SparseExtent* extent, uint64_t fileSectors,
                                  std::vector<uint64_t>* lost) {
    const SparseLayout& layout = extent->layout;
    const uint64_t longest =
        extent->compressor == nullptr
            ? layout.grainSize
            : DiskLibMaxCompressedSectors(extent->compressor, extent->cipher, layout.grainSize);
    std::map<uint32_t, uint64_t> owners;  // of the last grains, which alone can be cut
    const auto Look = [&](uint64_t grain, uint32_t entry, bool* found) {
        *found = entry <= SPARSE_GTE_ZERO || entry + longest <= fileSectors;
        // Only the doubtful range is read. With 1000 sectors and longest 130, an entry of 870 is
        // certainly whole and one of 1000 is lost, while one of 900 depends on what is stored
        // there. Without a compressor there is no such record, and a cut grain counts as lost.
        if (*found || entry >= fileSectors || extent->compressor == nullptr) {
            return DISKLIB_SUCCESS;
        }
        // Entries that name the same place share one read, and only the one whose disk sector is
        // recorded there counts as found. The record counts from the start of the disk, hence
        // startSector below.
        const auto [owner, isNew] = owners.emplace(entry, UINT64_MAX);
        const DiskLibError error =
            isNew ? ReadOwner(extent, entry, fileSectors, &owner->second) : DISKLIB_SUCCESS;
        *found = owner->second == extent->params.startSector + grain * layout.grainSize;
        return error;
    };
    return WalkTables(extent, fileSectors,
                      [&](uint64_t firstGrain, uint64_t, const std::vector<uint32_t>* table) {
                          DiskLibError error = DISKLIB_SUCCESS;
                          for (uint32_t i = 0; DiskLibOk(error) && i < layout.numGTEsPerGT; i++) {
                              bool found;
                              error = Look(firstGrain + i, (*table)[i], &found);
                              if (!found) {
                                  lost->push_back(firstGrain + i);
                              }
                          }
                          return error;
                      });
}

DiskLibError SparseStreamDropLost(SparseExtent* extent, uint64_t fileSectors,
                                  const std::vector<uint64_t>& lost) {
    SPARSECHK_LOG(logInfo, extent, "Dropping %zu grain(s) that were not stored", lost.size());
    auto next = lost.begin();
    return WalkTables(extent, fileSectors,
                      [&](uint64_t firstGrain, uint64_t sector, std::vector<uint32_t>* table) {
                          const uint64_t end = firstGrain + extent->layout.numGTEsPerGT;
                          if (next == lost.end() || *next >= end) {
                              return DISKLIB_SUCCESS;
                          }
                          // The index relies on a rising list whose grains all belong to tables
                          // that this walk visits; a grain before firstGrain would land outside
                          // the table.
                          for (; next != lost.end() && *next < end; ++next) {
                              (*table)[*next - firstGrain] = SPARSE_GTE_ABSENT;
                          }
                          return SparseUtil_RWGT(extent, true, sector, 1, table->data());
                      });
}
