#include "extent/legacyChecker.h"

#include <string.h>
#include <strings.h>

#include <algorithm>
#include <memory>

#include "disk/diskLib.h"
#include "extent/backMap.h"
#include "extent/sparseInt.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

struct BlockMap : BackMap {
    BlockMap() {
        BackMap_Init(this);
    }
    ~BlockMap() {
        BackMap_Terminate(this);
    }
    BlockMap(const BlockMap&) = delete;
    BlockMap& operator=(const BlockMap&) = delete;
};

bool IsTable(const BackMapEntry* block) {
    return block->gtIndex == BACKMAP_TABLE;
}

template <size_t size>
bool Equals(const char (&field)[size], const char* text) {
    return strncasecmp(field, text, size) == 0;
}

}  // namespace

struct LegacyCheckerResults {
    std::vector<uint32_t> directory;
    BlockMap valid;
    BlockMap invalid;
    bool corruptHeader;
    bool staleFreeSector;  // the header says that room which is in use is free
    uint32_t unambiguous;  // entries that point to nowhere, and room behind the last block
    uint32_t ambiguous;    // blocks that overlap
    uint32_t holes;
    uint64_t lastHole;   // sectors behind the last block
    uint64_t endOfData;  // in sectors
};

namespace {

class Checker {
public:
    Checker(SparseExtent* extent, LegacyCheckerResults* results)
        : mExtent(extent), mResults(results), mHeader(*extent->legacy), mLayout(extent->layout) {}

    DiskLibError Run() {
        uint64_t bytes;
        const ObjLibError error = ObjLib_GetSize(mExtent->handle, &bytes);
        if (error != OBJLIB_SUCCESS) {
            return DiskLib_MakeErrorFromObj(error);
        }
        mFileSectors = bytes / sectorSize;
        if (mFileSectors > SPARSE_MAX_SECTOR) {
            Log("DISKLIB-LEGCHK: \"%s\" is too large for its format.\n", mExtent->path.c_str());
            return DISKLIB_INVALIDDISK;
        }
        if (!IsHeaderSound()) {
            Log("DISKLIB-LEGCHK: Corrupt legacy header\n");
            SparseUtil_DumpLegacyHeader(mExtent->path.c_str(), &mHeader);
            mResults->corruptHeader = true;
            return DISKLIB_SUCCESS;
        }
        const DiskLibError scanned = ScanBlocks();
        if (!DiskLibOk(scanned)) {
            return scanned;
        }
        BackMap_Sort(&mResults->valid);
        BackMap_Sort(&mResults->invalid);
        FindHoles();
        FindOverlaps();
        return DISKLIB_SUCCESS;
    }

private:
    bool IsHeaderSound() const {
        Log_Level(logDetail, "DISKLIB-LEGCHK:  Performing header analysis on '%s'...\n",
                  mExtent->path.c_str());
        bool sound = true;
        if (mHeader.version < 1 || mHeader.version > 3) {
            Log("DISKLIB-LEGCHK: Invalid header version %d\n", mHeader.version);
            sound = false;
        }
        if ((mHeader.flags & SPARSE_LEGACY_ROOT) != 0) {
            sound &= IsRootSound();
        }
        if (mHeader.grainSize > SPARSE_LEGACY_MAX_GRAIN_SIZE) {
            Log("DISKLIB-LEGCHK: Cannot handle grainSize: %d\n", mHeader.grainSize);
            sound = false;
        }
        constexpr uint32_t knownFlags = 0x1F;
        if ((mHeader.flags & ~knownFlags) != 0) {
            Log("DISKLIB-LEGCHK: Invalid flags %d found during virtual disk header analysis.\n",
                mHeader.flags);
        }
        if (mHeader.rootOffset != SparseUtil_LegacyHdrNumSectors()) {
            Log("DISKLIB-LEGCHK: Non-default offset to the grain directory: %d -ok\n",
                mHeader.rootOffset);
        }
        if (!mExtent->isGarn && mHeader.freeSector != mFileSectors) {
            Log("DISKLIB-LEGCHK: Invalid offset of next sector to allocate: %d (should be %lu) "
                "-ok\n",
                mHeader.freeSector, mFileSectors);
        }
        if (mHeader.freeSector == 0 &&
            !(Equals(mHeader.name, "nothing") && Equals(mHeader.description, "nothing"))) {
            Log("DISKLIB-LEGCHK: Invalid freeSector, non-default node file name and\n"
                "node description in header -ok\n");
        }
        return sound;
    }

    bool IsRootSound() const {
        bool sound = true;
        const auto& root = mHeader.root;
        if (root.heads > 255) {
            Log("DISKLIB-LEGCHK: Number of heads too large: %d\n", root.heads);
        }
        if (root.sectors > 63) {
            Log("DISKLIB-LEGCHK: Number of sectors too large: %d\n", root.sectors);
        }
        if (mExtent->isGarn) {
            return sound;
        }
        if (mHeader.numSectors != uint64_t{root.cylinders} * root.heads * root.sectors) {
            Log("DISKLIB-LEGCHK: Capacity/Geometry mismatch %d vs. %lu (%d/%d/%d)\n",
                mHeader.numSectors, uint64_t{root.cylinders} * root.heads * root.sectors,
                root.cylinders, root.heads, root.sectors);
            sound = false;
        }
        const uint64_t coverage = mLayout.grainSize * mLayout.numGTEsPerGT;
        if (mHeader.numRootEntries != (mHeader.numSectors + coverage - 1) / coverage) {
            Log("DISKLIB-LEGCHK: Invalid number of root entries: %d\n", mHeader.numRootEntries);
            sound = false;
        }
        return sound;
    }

    // Whether a block lies in the file, behind what has to be before it.
    bool IsPlaceValid(const char* what, uint32_t index, uint64_t start, uint64_t size,
                      uint64_t minimum) const {
        if (start < minimum) {
            Log("DISKLIB-LEGCHK:  The %s offset [%u] points to an invalid block of sectors\n", what,
                index);
            return false;
        }
        if (start + size > mFileSectors) {
            Log("DISKLIB-LEGCHK:  The %s offset [%u] points to a block of sectors beyond EOF\n",
                what, index);
            return false;
        }
        return true;
    }

    void Add(uint32_t offset, uint32_t gdIndex, uint16_t gtIndex, bool valid) {
        const BackMapEntry block = {
            .offset = offset,
            .gdIndexLow = static_cast<uint16_t>(gdIndex),
            .gtIndex = gtIndex,
            .overlap = 0,
            .repaired = 0,
            .invalid = !valid,
            .gdIndexHigh = static_cast<uint8_t>(gdIndex >> 16),
        };
        BackMap_Append(valid ? &mResults->valid : &mResults->invalid, &block);
        mResults->unambiguous += valid ? 0 : 1;
    }

    DiskLibError ScanBlocks() {
        Log_Level(logDetail, "DISKLIB-LEGCHK:  Performing block map analysis on '%s'...\n",
                  mExtent->path.c_str());
        Log_Level(logDetail, "DISKLIB-LEGCHK:  The size of the file '%s' is %lu sectors.\n",
                  mExtent->path.c_str(), mFileSectors);
        std::vector<uint32_t>& directory = mResults->directory;
        directory.resize(mLayout.gdSectors * sectorSize / sizeof(uint32_t));
        DiskLibError error = SparseUtil_RWGD(mExtent, false, false, directory.data());
        if (!DiskLibOk(error)) {
            Warning("DISKLIB-LEGCHK: Unable to read the grain directory.\n");
            return error;
        }
        std::vector<uint32_t> table(mLayout.gtSectors * sectorSize / sizeof(uint32_t));
        for (uint32_t i = 0; i < mLayout.numGDEs; i++) {
            if (directory[i] == 0) {
                continue;
            }
            const bool valid =
                IsPlaceValid("root", i, directory[i], mLayout.gtSectors, mLayout.overHead);
            Add(directory[i], i, BACKMAP_TABLE, valid);
            if (!valid) {
                Log("DISKLIB-LEGCHK: The GDE [%u] is invalid (%u)\n", i, directory[i]);
                continue;
            }
            error = SparseUtil_RWGT(mExtent, false, directory[i], 1, table.data());
            if (!DiskLibOk(error)) {
                Warning("DISKLIB-LEGCHK: Unable to read a GT.\n");
                return error;
            }
            ScanTable(i, table);
        }
        return DISKLIB_SUCCESS;
    }

    void ScanTable(uint32_t gdIndex, const std::vector<uint32_t>& table) {
        const uint32_t before = mResults->unambiguous;
        const uint64_t minimum = uint64_t{mResults->directory[gdIndex]} + mLayout.gtSectors;
        for (uint32_t i = 0; i < mLayout.numGTEsPerGT; i++) {
            if (table[i] == 0) {
                continue;
            }
            const bool valid = IsPlaceValid("leaf", i, table[i], mLayout.grainSize, minimum);
            Add(table[i], gdIndex, static_cast<uint16_t>(i), valid);
            if (!valid) {
                Log("DISKLIB-LEGCHK: The GTE [%u] in GT [%u] is invalid (%u)\n", i, gdIndex,
                    table[i]);
            }
        }
        if (mResults->unambiguous != before) {
            Log("DISKLIB-LEGCHK: Found %d unambiguous errors in GT [%u]\n",
                mResults->unambiguous - before, gdIndex);
        }
    }

    uint64_t EndOf(const BackMapEntry* block) const {
        return block->offset + (IsTable(block) ? mLayout.gtSectors : mLayout.grainSize);
    }

    void FindHoles() {
        BackMap* blocks = &mResults->valid;
        const uint32_t count = BackMap_Size(blocks);
        for (uint32_t i = 1; i < count; i++) {
            const BackMapEntry* a = BackMap_Get(blocks, i - 1);
            const BackMapEntry* b = BackMap_Get(blocks, i);
            if (b->offset > EndOf(a)) {
                Log_Level(logDetail,
                          "DISKLIB-LEGCHK: There is a hole of %lu sectors after block [%u][%u]\n",
                          b->offset - EndOf(a), BackMapGDIndex(a), a->gtIndex);
                mResults->holes++;
            }
        }
        if (mResults->holes != 0) {
            Log("DISKLIB-LEGCHK: Found %d hole%s\n", mResults->holes,
                mResults->holes > 1 ? "s" : "");
        }
        if (count == 0) {
            return;
        }
        const BackMapEntry* last = BackMap_Get(blocks, count - 1);
        const uint64_t end = mExtent->isGarn ? mHeader.freeSector : mFileSectors;
        mResults->endOfData = EndOf(last);
        if (end < EndOf(last)) {
            mResults->staleFreeSector = true;
        } else if (IsTable(last)) {
            Log_Level(logDetail, "DISKLIB-LEGCHK: The last block is not a grain.\n");
        } else if (end > EndOf(last)) {
            mResults->lastHole = end - EndOf(last);
            mResults->unambiguous++;
            Log("DISKLIB-LEGCHK: Repairable hole of %lu sectors after the last block.\n",
                mResults->lastHole);
        }
    }

    void FindOverlaps() {
        BackMap* blocks = &mResults->valid;
        for (uint32_t i = 1; i < BackMap_Size(blocks); i++) {
            BackMapEntry* a = BackMap_Get(blocks, i - 1);
            BackMapEntry* b = BackMap_Get(blocks, i);
            if (b->offset >= EndOf(a)) {
                continue;
            }
            Log("DISKLIB-LEGCHK: The %s [%u][%u] and the %s [%u][%u] overlap (%u and %u)\n",
                IsTable(a) ? "GT" : "grain", BackMapGDIndex(a), a->gtIndex,
                IsTable(b) ? "GT" : "grain", BackMapGDIndex(b), b->gtIndex, a->offset, b->offset);
            mResults->ambiguous += a->overlap != 0 ? 1 : 2;
            a->overlap = b->overlap = 1;
        }
    }

    SparseExtent* mExtent;
    LegacyCheckerResults* mResults;
    const SparseLegacyHeader& mHeader;
    const SparseLayout& mLayout;
    uint64_t mFileSectors = 0;
};

// Clears the entries of one table that are on the list from `first` on.
DiskLibError ClearEntries(SparseExtent* extent, LegacyCheckerResults* results, uint32_t first) {
    BackMap* blocks = &results->invalid;
    const uint32_t gdIndex = BackMapGDIndex(BackMap_Get(blocks, first));
    const uint32_t sector = results->directory[gdIndex];
    std::vector<uint32_t> table(extent->layout.gtSectors * sectorSize / sizeof(uint32_t));
    DiskLibError error = SparseUtil_RWGT(extent, false, sector, 1, table.data());
    if (!DiskLibOk(error)) {
        Warning("DISKLIB-LEGCHK: Unable to read a GT.\n");
        return error;
    }
    for (uint32_t i = first; i < BackMap_Size(blocks); i++) {
        BackMapEntry* block = BackMap_Get(blocks, i);
        if (!IsTable(block) && BackMapGDIndex(block) == gdIndex) {
            Log("DISKLIB-LEGCHK: Clearing GTE [%u] in GT [%u]\n", block->gtIndex, gdIndex);
            table[block->gtIndex] = 0;
            block->repaired = 1;
        }
    }
    error = SparseUtil_RWGT(extent, true, sector, 1, table.data());
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LEGCHK: Unable to write GT after repairing it.\n");
    }
    return error;
}

DiskLibError ClearInvalid(SparseExtent* extent, LegacyCheckerResults* results) {
    uint32_t numTables = 0;
    for (uint32_t i = 0; i < BackMap_Size(&results->invalid); i++) {
        BackMapEntry* block = BackMap_Get(&results->invalid, i);
        if (block->repaired != 0) {
            continue;
        }
        if (IsTable(block)) {
            Log("DISKLIB-LEGCHK: Clearing GDE [%u]\n", BackMapGDIndex(block));
            results->directory[BackMapGDIndex(block)] = 0;
            block->repaired = 1;
            numTables++;
            continue;
        }
        const DiskLibError error = ClearEntries(extent, results, i);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    if (numTables == 0) {
        return DISKLIB_SUCCESS;
    }
    Log("DISKLIB-LEGCHK: Repaired %d unambiguous errors in the grain directory.\n", numTables);
    const DiskLibError error = SparseUtil_RWGD(extent, true, false, results->directory.data());
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LEGCHK: Unable to write grain directory after repairing it.\n");
    }
    return error;
}

}  // namespace

DiskLibError LegacyChecker_Check(SparseExtent* extent, DiskLibCheckResults* summary,
                                 LegacyCheckerResults** results) {
    *results = nullptr;
    if (extent->handle == 0) {
        return DISKLIB_INVAL;
    }
    auto found = std::make_unique<LegacyCheckerResults>();
    const DiskLibError error = Checker(extent, found.get()).Run();
    if (!DiskLibOk(error)) {
        return error;
    }
    if (found->corruptHeader) {
        summary->needsRepair = summary->unrepairable = summary->dataLoss = true;
        *results = found.release();
        return DISKLIB_SUCCESS;
    }
    if (found->holes != 0 && diskLibMiscOptions.legacyIgnoreHoles) {
        Warning("DISKLIB-LEGCHK:  Ignoring holes in extent. --Ok\n");
        found->holes = 0;
    }
    if (found->unambiguous == 0 && found->ambiguous == 0 && found->holes == 0 &&
        !found->staleFreeSector) {
        return DISKLIB_SUCCESS;
    }
    summary->needsRepair = true;
    if (found->unambiguous != 0 && found->holes != 0) {
        Log("DISKLIB-LEGCHK: Unrepairable disk due to unambiguous errors with holes\n");
        summary->unrepairable = true;
    }
    if (found->ambiguous != 0) {
        Log("DISKLIB-LEGCHK: Unrepairable disk due to ambiguous errors\n");
        summary->unrepairable = true;
    }
    summary->sectorsLost +=
        static_cast<int64_t>(extent->layout.grainSize * found->unambiguous + found->lastHole);
    *results = found.release();
    return DISKLIB_SUCCESS;
}

DiskLibError LegacyChecker_Repair(SparseExtent* extent, LegacyCheckerResults* results) {
    if (results->corruptHeader || results->ambiguous != 0) {
        return DISKLIB_NEEDSREPAIR;
    }
    if (results->holes != 0) {
        Log("DISKLIB-LEGCHK: Unable to fix internal holes.  Please run defragment.\n");
    }
    DiskLibError error = ClearInvalid(extent, results);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (extent->isGarn) {
        // The file may go on behind what is in use.
        if (results->endOfData != 0) {
            extent->legacy->freeSector = static_cast<uint32_t>(results->endOfData);
        }
    } else if (results->lastHole != 0) {
        error = DiskLib_MakeErrorFromObj(
            ObjLib_Truncate(extent->handle, results->endOfData * sectorSize, 0));
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    return SparseUtil_WriteHeader(extent);  // which also takes in where the file ends now
}

void LegacyChecker_CheckResultsFree(LegacyCheckerResults* results) {
    delete results;
}
