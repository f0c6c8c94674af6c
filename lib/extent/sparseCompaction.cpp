// Dropping grains of a hosted sparse extent in place.
//
// The last grains of the file move into the room of dropped ones, and the file is cut. Every step
// is on disk before the next one relies on it: room is written to only when no table names it any
// more, and cut off only when what it held is named elsewhere. So a crash costs nothing but room.
#include <algorithm>

#include "base/isZeroInt.h"
#include "extent/cryptoSectorIOInt.h"
#include "extent/sparseInt.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t batchSectors = 65536;  // moved between two changes of the tables

struct Grain {
    uint32_t number;  // in the extent
    uint32_t place;   // in the file, in sectors
};

// What an entry is to hold.
struct Change {
    uint32_t number;
    uint32_t entry;
};

class Compaction {
public:
    // Says whether a grain is to go.
    typedef std::function<DiskLibError(const Grain& grain, bool* drop)> Decide;

    Compaction(const char* name, SparseExtent* extent, DiskLibProgressRecord* progress)
        : mName(name),
          mExtent(extent),
          mProgress(progress),
          mGrainBytes(extent->layout.grainSize * sectorSize),
          mBuffer(SparseNewBlock(mGrainBytes)) {}

    DiskLibError Run(const Decide& decide) {
        SparseExtentSetGate(mExtent, SPARSE_GATE_SHUT);
        DiskLibError error = SparseExtentFlushTableChanges(mExtent, true);
        if (DiskLibOk(error) && mExtent->cutDue) {  // what was kept for new grains goes first
            error = CutAt(mExtent->endOfFile);
        }
        SparseExtentSetGate(mExtent, SPARSE_GATE_READS_ONLY);
        if (DiskLibOk(error)) {
            error = ListGrains();
        }
        mEnd = mGrains.size();
        while (DiskLibOk(error) && mNext < mEnd && !IsCancelled()) {
            error = RunBatch(decide);
        }
        if (DiskLibOk(error) && !mGrains.empty()) {
            Log("DISKLIB-SPARSE: %lu grains left in disk.\n", mEnd);
        }
        SparseExtentSetGate(mExtent, SPARSE_GATE_OPEN);
        return DiskLibOk(error) && IsCancelled() ? DISKLIB_CANCELLED : error;
    }

    DiskLibError ReadGrain(const Grain& grain) {
        const struct iovec entry = {mBuffer.get(), mGrainBytes};
        const uint64_t sector =
            mExtent->params.startSector + grain.number * mExtent->layout.grainSize;
        return Logged("read", grain,
                      DiskLib_MakeErrorFromObj(CryptoSectorCipherCtxRWv(
                          mExtent->cipher, mExtent->handle, &entry, 1, false,
                          grain.place * sectorSize, mGrainBytes, nullptr, nullptr, sector)));
    }

    const char* buffer() const {
        return mBuffer.get();
    }

private:
    bool IsCancelled() const {
        return mProgress != nullptr && mProgress->cancel;
    }

    DiskLibError Logged(const char* what, const Grain& grain, DiskLibError error) const {
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: %s: Could not %s grain %u in \"%s\": %s (%d).\n", mName, what,
                grain.number, mExtent->path.c_str(), DiskLib_Err2String(error), error);
        }
        return error;
    }

    // All grains in the order of the file. Every move trusts this list.
    DiskLibError ListGrains() {
        const SparseLayout& layout = mExtent->layout;
        const DiskLibError error = SparseUtil_IterateAllGTEs(
            mExtent, false,
            [](SparseExtent* extent, uint32_t gdIndex, uint32_t gtIndex, const uint32_t* table,
               void* grains) {
                if (table[gtIndex] != SPARSE_GTE_ABSENT && table[gtIndex] != SPARSE_GTE_ZERO) {
                    static_cast<std::vector<Grain>*>(grains)->push_back(
                        {(gdIndex << extent->layout.tableShift) + gtIndex, table[gtIndex]});
                }
            },
            &mGrains);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: %s: could not iterate GTEs\n", "SparseExtentLookupInfoInit");
            return error;
        }
        const uint64_t numGrains = SparseUtil_NumGTEs(mExtent->params.size, layout.grainSize);
        std::ranges::sort(mGrains, {}, &Grain::place);
        uint64_t end = layout.overHead;
        for (const Grain& grain : mGrains) {
            if (grain.number >= numGrains || grain.place < end ||
                grain.place + layout.grainSize > mExtent->endOfFile) {
                Log("DISKLIB-SPARSE: Corrupted sparse metadata in disk \"%s\": grain index %u at "
                    "%u\n",
                    mExtent->path.c_str(), grain.number, grain.place);
                return DISKLIB_NEEDSREPAIR;
            }
            end = grain.place + layout.grainSize;
        }
        return DISKLIB_SUCCESS;
    }

    // Looks for grains to drop from the start on, and for others to take their places from the end
    // back. Those between the two indexes are undecided.
    DiskLibError RunBatch(const Decide& decide) {
        std::vector<Change> drops;
        std::vector<std::pair<Grain, uint32_t>> moves;
        DiskLibError error = DISKLIB_SUCCESS;
        const uint64_t maxMoves = std::max<uint64_t>(1, batchSectors / mExtent->layout.grainSize);
        while (mNext < mEnd && moves.size() < maxMoves && !IsCancelled()) {
            bool drop = false;
            error = decide(mGrains[mEnd - 1], &drop);
            if (!DiskLibOk(error)) {
                break;
            }
            if (drop) {
                drops.push_back({mGrains[--mEnd].number, SPARSE_GTE_ABSENT});
                continue;
            }
            for (; mNext < mEnd - 1 && !drop && !IsCancelled(); mNext += drop ? 0 : 1) {
                error = decide(mGrains[mNext], &drop);
                if (!DiskLibOk(error)) {
                    break;
                }
            }
            if (!drop) {
                mNext += DiskLibOk(error) && !IsCancelled() ? 1 : 0;  // met the last one
                break;
            }
            Grain& hole = mGrains[mNext++];
            drops.push_back({hole.number, SPARSE_GTE_ABSENT});
            moves.push_back({mGrains[--mEnd], hole.place});
            hole.number = mGrains[mEnd].number;
        }
        // What was decided is carried out also after a failure.
        const DiskLibError result = Apply(drops, moves);
        return DiskLibOk(error) ? result : error;
    }

    DiskLibError Apply(const std::vector<Change>& drops,
                       const std::vector<std::pair<Grain, uint32_t>>& moves) {
        if (drops.empty()) {
            return DISKLIB_SUCCESS;
        }
        DiskLibError error = Assign(drops);
        std::vector<Change> changes;
        for (const auto& [grain, place] : moves) {
            if (!DiskLibOk(error)) {
                return error;
            }
            error = Move(grain, place);
            changes.push_back({grain.number, place});
        }
        if (DiskLibOk(error) && !moves.empty()) {
            error = Assign(changes);
        }
        return DiskLibOk(error) ? Cut() : error;
    }

    // As it is: the cipher goes by the grain's number.
    DiskLibError Move(const Grain& grain, uint32_t place) {
        const DiskLibError error =
            Logged("read", grain,
                   SparseUtil_RWBlock(mExtent->handle, mGrainBytes, false, mBuffer.get(),
                                      grain.place * sectorSize));
        return DiskLibOk(error) ? Logged("write", grain,
                                         SparseUtil_RWBlock(mExtent->handle, mGrainBytes, true,
                                                            mBuffer.get(), place * sectorSize))
                                : error;
    }

    // Changes table entries on disk and in memory. Were a crash to leave a different place in each
    // copy of an entry, nobody could tell which is right: one copy is emptied first.
    DiskLibError Assign(std::vector<Change> changes) {
        std::ranges::sort(changes, {}, &Change::number);
        SparseExtentSetGate(mExtent, SPARSE_GATE_SHUT);
        SparseUtil_SetUnclean(mExtent);
        const bool redundant = mExtent->KeepsRedundantTables();
        DiskLibError error = Sync();
        if (DiskLibOk(error) && redundant) {
            error = WriteTables(changes, true, true);
        }
        if (DiskLibOk(error)) {
            error = WriteTables(changes, false, false);
        }
        if (DiskLibOk(error) && redundant && changes.front().entry != SPARSE_GTE_ABSENT) {
            error = WriteTables(changes, true, false);
        }
        SparseExtentSetGate(mExtent, SPARSE_GATE_READS_ONLY);
        return error;
    }

    DiskLibError WriteTables(const std::vector<Change>& changes, bool redundant, bool clear) {
        const SparseLayout& layout = mExtent->layout;
        const Owned<char> block = SparseNewBlock(layout.gtSectors * sectorSize);
        auto* table = reinterpret_cast<uint32_t*>(block.get());
        for (auto next = changes.begin(); next != changes.end();) {
            const uint32_t gdIndex = next->number >> layout.tableShift;
            const uint64_t sector =
                redundant ? GDCacheGetRGDE(mExtent, gdIndex) : GDCacheGetGDE(mExtent->gd, gdIndex);
            DiskLibError error = SparseUtil_RWGT(mExtent, false, sector, 1, table);
            for (; next != changes.end() && next->number >> layout.tableShift == gdIndex; ++next) {
                table[next->number & (layout.numGTEsPerGT - 1)] =
                    clear ? SPARSE_GTE_ABSENT : next->entry;
            }
            if (DiskLibOk(error)) {
                error = SparseUtil_RWGT(mExtent, true, sector, 1, table);
            }
            if (!DiskLibOk(error)) {
                Log("DISKLIB-SPARSE: %s: Could not write GT %u of \"%s\": %s (%d).\n", mName,
                    gdIndex, mExtent->path.c_str(), DiskLib_Err2String(error), error);
                return error;
            }
            const std::lock_guard lock(mExtent->lock);
            if (uint32_t* cached = redundant ? nullptr : GTCacheFindGT(mExtent->gt, gdIndex)) {
                std::copy(table, table + layout.numGTEsPerGT, cached);
            }
        }
        return Sync();
    }

    DiskLibError Sync() {
        return DiskLib_MakeErrorFromObj(ObjLib_Sync(mExtent->handle));
    }

    // Ends the file behind its last grain or table. Older files have tables among the grains.
    DiskLibError Cut() {
        const SparseLayout& layout = mExtent->layout;
        uint64_t end = layout.overHead;
        if (mEnd > 0) {
            end = mGrains[mEnd - 1].place + layout.grainSize;
        }
        for (uint32_t i = 0; i < layout.numGDEs; i++) {
            if (GDCacheGTExists(mExtent->gd, i)) {
                end = std::max<uint64_t>(end, GDCacheGetGDE(mExtent->gd, i) + layout.gtSectors);
            }
        }
        SparseExtentSetGate(mExtent, SPARSE_GATE_SHUT);
        const DiskLibError error = CutAt(end);
        SparseExtentSetGate(mExtent, SPARSE_GATE_READS_ONLY);
        return error;
    }

    // While the gate is shut.
    DiskLibError CutAt(uint64_t end) {
        const ObjLibError error = ObjLib_Truncate(mExtent->handle, end * sectorSize, 0);
        if (error == OBJLIB_SUCCESS) {
            mExtent->endOfFile = end;
            mExtent->fileSize = end * sectorSize;
            mExtent->cutDue = false;
            mExtent->headerDirty |= mExtent->legacy != nullptr;  // it says where the file ends
            std::erase_if(mExtent->unused, [=](const auto& room) { return room.second > end; });
        } else {
            Log("DISKLIB-SPARSE: %s: Could not truncate extent \"%s\": %s (%lx).\n", mName,
                mExtent->path.c_str(), ObjLib_Err2String(error), error);
        }
        return DiskLib_MakeErrorFromObj(error);
    }

    const char* mName;
    SparseExtent* mExtent;
    DiskLibProgressRecord* mProgress;
    size_t mGrainBytes;
    Owned<char> mBuffer;
    std::vector<Grain> mGrains;
    size_t mNext = 0;
    size_t mEnd = 0;
};

}  // namespace

DiskLibError SparseExtentShrinkInPlace(SparseExtent* extent, DiskLibProgressRecord* progress) {
    Compaction compaction("SparseExtentInPlaceShrink", extent, progress);
    const size_t grainBytes = extent->layout.grainSize * sectorSize;
    return compaction.Run([&](const Grain& grain, bool* drop) {
        const DiskLibError error = compaction.ReadGrain(grain);
        *drop = DiskLibOk(error) && IsZero(compaction.buffer(), grainBytes);
        DiskLibProgressRecordUpdate(progress, grainBytes);
        return error;
    });
}

DiskLibError SparseExtentInvalidateSectorChunks(Extent* base, uint64_t chunkSize,
                                                DiskLibProgressRecord* progress,
                                                const BitVector* chunks) {
    SparseExtent* extent = SparseOf(base);
    const uint64_t grainSize = extent->layout.grainSize;
    if (extent->handle == 0 || extent->gt == nullptr || chunkSize == 0 || chunkSize > grainSize) {
        return DISKLIB_INVAL;
    }
    if (extent->compressor != nullptr || extent->HasFlag(SPARSE_FLAG_MARKERS)) {
        return DISKLIB_NOTSUPPORTED;  // grains of different sizes can't take each other's places
    }
    if (chunks == nullptr) {
        return DISKLIB_SUCCESS;
    }
    // A grain goes only when nothing of it is to stay.
    const auto IsMarked = [&](const Grain& grain) {
        const uint64_t first = grain.number * grainSize;
        const uint64_t end = std::min(first + grainSize, extent->params.size);
        const uint64_t start = extent->params.startSector;
        for (uint64_t i = (start + first) / chunkSize; i * chunkSize < start + end; i++) {
            if (i >= chunks->numBits || !BitVector_GetBit(chunks, i)) {
                return false;
            }
        }
        return true;
    };
    Compaction compaction("SparseExtentInvalidateGrains", extent, progress);
    return compaction.Run([&](const Grain& grain, bool* drop) {
        *drop = IsMarked(grain);
        if (*drop) {
            DiskLibProgressRecordUpdate(progress, grainSize * sectorSize);
        }
        return DISKLIB_SUCCESS;
    });
}
