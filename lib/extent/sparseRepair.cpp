// Mending hosted sparse extents.
#include "disk/diskLibInt.h"
#include "extent/sparseChecker.h"
#include "extent/sparseCheckerInt.h"

namespace {

// Applies a checker's findings to a hosted sparse extent. SparseChecker_Repair turns down results
// it cannot use, cuts excess bytes and leaves the rest to RepairTables, which either drops the
// lost grains of a stream or corrects directories, tables and single entries and then closes the
// holes that orphans leave. The steps share extent->endOfFile, in sectors, which must be set
// before RepairTables runs. The first error ends the work before uncleanShutdown is cleared.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// The sizes kept in the extent change only after the cut has succeeded, so a failure leaves them
// at the old length.
DiskLibError Truncate(SparseExtent* extent, uint64_t sectors) {
    const ObjLibError error = ObjLib_Truncate(extent->handle, sectors * sectorSize, 0);
    if (error != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(error);
    }
    extent->endOfFile = sectors;
    extent->fileSize = sectors * sectorSize;
    return DISKLIB_SUCCESS;
}

DiskLibError Sync(SparseExtent* extent) {
    return DiskLib_MakeErrorFromObj(ObjLib_Sync(extent->handle));
}

// Both directories have one right form.
DiskLibError RewriteDirectories(SparseExtent* extent) {
    const SparseLayout& layout = extent->layout;
    SPARSECHK_LOG(logInfo, extent, "Rewriting GD/RGD to pregenerated values");
    for (const bool redundant : {false, true}) {
        std::vector<uint32_t> entries(layout.gdSectors * sectorSize / sizeof(uint32_t));
        for (size_t i = 0; i < entries.size(); i++) {
            // An entry follows from its index and the layout alone, so nothing of the damaged
            // directory has to be read.
            entries[i] = SparseUtil_ComputeGDE(redundant ? layout.rgdOffset : layout.gdOffset,
                                               layout.gdSectors, layout.gtSectors, i);
        }
        const DiskLibError error = SparseUtil_RWGD(extent, true, redundant, entries.data());
        if (!DiskLibOk(error)) {
            SPARSECHK_LOG(logWarning, extent, "Unable to write out corrected %s",
                          redundant ? "RGD" : "GD");
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError ClearRedundantTables(SparseExtent* extent) {
    const SparseLayout& layout = extent->layout;
    std::vector<uint32_t> zeros(layout.gtSectors * sectorSize / sizeof(uint32_t));
    for (uint32_t i = 0; i < layout.numGDEs; i++) {
        // The table's place is computed, not looked up, which agrees with an RGD in the form that
        // RewriteDirectories writes.
        const DiskLibError error = SparseUtil_RWGT(
            extent, true,
            SparseUtil_ComputeGDE(layout.rgdOffset, layout.gdSectors, layout.gtSectors, i), 1,
            zeros.data());
        if (!DiskLibOk(error)) {
            SPARSECHK_LOG(logWarning, extent, "Unable to write out corrected RGT");
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

// A grain that takes the room of one that no table names.
struct Move {
    uint32_t gdIndex;
    uint32_t gtIndex;
    uint32_t source;
    uint32_t target;
};

// Finds room for the grains that lie behind the new end.
DiskLibError PlanMoves(SparseExtent* extent, const SparseCheckerResults& results, uint64_t newEnd,
                       std::vector<Move>* moves) {
    const SparseLayout& layout = extent->layout;
    // Grains are counted from the end of the overhead, as in results.present. With overHead 128,
    // grainSize 128 and newEnd 640, end is 4: grains 0 to 3 stay.
    const auto end = static_cast<uint32_t>((newEnd - layout.overHead) / layout.grainSize);
    uint32_t next = 0;  // no orphan lies before this grain
    return SparseCheckerWalk(
        extent, [&](uint32_t gdIndex, uint32_t gtIndex, uint32_t entry, uint32_t) {
            if (entry < newEnd) {
                return DISKLIB_SUCCESS;
            }
            // A set bit marks a grain in use. The cursor outlives each callback and only rises, so
            // no hole is given away twice.
            while (next < end && Bitmap_Get(results.present.get(), next)) {
                next++;
            }
            // Running out of holes means that the orphan count doesn't fit the tables. No grain
            // has been copied yet, since this only plans.
            if (next >= end) {
                SPARSECHK_LOG(logWarning, extent, "No room for grain GT[%d][%d] = %u", gdIndex,
                              gtIndex, entry);
                return DISKLIB_NEEDSREPAIR;
            }
            const uint64_t target = layout.overHead + next++ * layout.grainSize;
            moves->push_back({gdIndex, gtIndex, entry, static_cast<uint32_t>(target)});
            return DISKLIB_SUCCESS;
        });
}

// Points one copy of the tables to the new places, or to none.
DiskLibError WriteEntries(SparseExtent* extent, const std::vector<Move>& moves, bool redundant,
                          bool clear) {
    for (const Move& move : moves) {
        const DiskLibError error = SparseUtil_WriteGTECopy(
            extent, redundant, move.gdIndex, move.gtIndex, clear ? SPARSE_GTE_ABSENT : move.target);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    return Sync(extent);
}

// Moves the last grains into the room of those that no table names, and cuts the file. Each step is
// on storage before the next one relies on it.
DiskLibError RemoveOrphans(SparseExtent* extent, const SparseCheckerResults& results) {
    const uint64_t grainSize = extent->layout.grainSize;
    // 1152 sectors with 2 orphans of 128 sectors each become 896.
    const uint64_t newEnd = extent->endOfFile - results.numOrphans * grainSize;
    std::vector<Move> moves;
    // After a failed plan nothing is copied: the loop returns at its first move, and without moves
    // the checks behind it lead to the return.
    DiskLibError error = PlanMoves(extent, results, newEnd, &moves);
    std::vector<char> grain(grainSize * sectorSize);
    for (const Move& move : moves) {
        if (!DiskLibOk(error)) {
            return error;
        }
        SPARSECHK_LOG(logInfo, extent, "Moving grain GT[%d][%d] = %u to @%u to fill hole",
                      move.gdIndex, move.gtIndex, move.source, move.target);
        // The target is a hole and the source stays as it is, so an interruption while copying
        // leaves the entries naming intact data.
        error = SparseUtil_RWBlock(extent->handle, grain.size(), false, grain.data(),
                                   move.source * sectorSize);
        if (DiskLibOk(error)) {
            error = SparseUtil_RWBlock(extent->handle, grain.size(), true, grain.data(),
                                       move.target * sectorSize);
        }
    }
    // Were a crash to leave a different place in each copy of an entry, nobody could tell which is
    // right: one copy is emptied first.
    const bool redundant = extent->KeepsRedundantTables();
    if (DiskLibOk(error)) {
        // Both branches end in a sync, which also gets the copied grains to storage before a table
        // names their new places.
        error = redundant ? WriteEntries(extent, moves, true, true) : Sync(extent);
    }
    if (DiskLibOk(error)) {
        error = WriteEntries(extent, moves, false, false);
    }
    if (DiskLibOk(error) && redundant) {
        error = WriteEntries(extent, moves, true, false);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    SPARSECHK_LOG(logInfo, extent, "Truncating %d grain(s) for orphan removal", results.numOrphans);
    // The cut comes last: until the entries were rewritten, the tables still named grains behind
    // the new end.
    return Truncate(extent, newEnd);
}

DiskLibError RepairTables(SparseExtent* extent, const SparseCheckerResults& results) {
    if (!results.lost.empty()) {
        return SparseStreamDropLost(extent, extent->endOfFile, results.lost);
    }
    DiskLibError error = results.badDirectories ? RewriteDirectories(extent) : DISKLIB_SUCCESS;
    // Clearing goes before the single fixes, or it would wipe what they put into the redundant
    // tables.
    if (DiskLibOk(error) && results.strayRedundant) {
        error = ClearRedundantTables(extent);
    }
    // Fixes run from the last to the first, so of two for the same entry the one recorded earlier
    // has the final word.
    for (auto fix = results.fixes.rbegin(); DiskLibOk(error) && fix != results.fixes.rend();
         ++fix) {
        error = SparseUtil_WriteGTE(extent, fix->gdIndex, fix->gtIndex, fix->value);
    }
    // Orphans go last because PlanMoves walks the tables and has to see the corrected entries.
    return DiskLibOk(error) && results.numOrphans != 0 ? RemoveOrphans(extent, results) : error;
}

}  // namespace

DiskLibError SparseChecker_Repair(SparseExtent* extent, SparseCheckerResults* results) {
    if (results->badHeader || results->inconsistent || results->numUnresolved != 0) {
        return DISKLIB_NEEDSREPAIR;
    }
    uint64_t fileSize;
    const ObjLibError sizeError = ObjLib_GetSize(extent->handle, &fileSize);
    if (sizeError != OBJLIB_SUCCESS) {
        return DiskLib_MakeErrorFromObj(sizeError);
    }
    // The places in the results are tied to the file as it was; applied to another state they
    // could overwrite good grains.
    if (fileSize != results->fileSize) {
        SPARSECHK_LOG(logWarning, extent, "The file has changed since it was checked");
        return DISKLIB_NEEDSREPAIR;
    }
    const uint64_t newSize = fileSize - results->excessBytes;
    // Set even when nothing is cut, because RemoveOrphans counts back from it. With 512-byte
    // sectors, 1049088 bytes of which 512 are in excess give 2048 sectors.
    extent->endOfFile = newSize / sectorSize;
    if (results->excessBytes != 0) {
        SPARSECHK_LOG(logInfo, extent, "Truncating %lu bytes from EOF (newsize: %lu)",
                      results->excessBytes, newSize);
        const DiskLibError error = Truncate(extent, newSize / sectorSize);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    SparseHeader* header = extent->header.get();
    if (results->compressedByName) {
        header->flags &= ~SPARSE_FLAG_COMPRESSED;
        header->version = SparseUtil_CalculateVersionGivenFlags(header->flags);
    }
    // A repair that is interrupted must be taken up again.
    SparseUtil_SetUnclean(extent);
    DiskLibError error = RepairTables(extent, *results);
    if (DiskLibOk(error)) {
        error = Sync(extent);
    }
    if (DiskLibOk(error)) {
        // Cleared only once the repaired tables are synced, so that no header calls the extent
        // clean before they are on storage.
        header->uncleanShutdown = 0;
        error = SparseUtil_WriteHeader(extent);
        if (!DiskLibOk(error)) {
            Warning("DISKLIB-SPARSECHK: %s: failed to write out header: %s (%d).\n",
                    "SparseCheckerRepairHeader", DiskLib_Err2String(error), error);
        }
    }
    return error;
}
