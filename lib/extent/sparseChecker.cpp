// Finding damage in hosted sparse extents.
//
// Every table entry exists twice. Each copy is put in a category, and the pair of categories tells
// which of the two can be trusted. The names of the pairs have one letter for each copy: G for a
// good grain, Z for none, E for one beyond the end of the file, D for one that several entries
// name, X for a place where no grain can be.
#include "extent/sparseChecker.h"

#include <string.h>

#include <algorithm>
#include <bit>
#include <map>

#include "base/byteReader.h"
#include "base/verify.h"
#include "disk/diskLib.h"
#include "extent/sparseCheckerInt.h"

namespace {

// Compares the metadata of a sparse extent with the size of the file and with its own second copy,
// and collects what is wrong as flags, counts and a list of fixes for a later repair. Checker::Run
// goes from the header to the directories and then the tables, and stops early at a header whose
// offsets can't be relied on. The tables are walked twice: the first walk learns which grains are
// named more than once, the second puts each pair of copies in a class and resolves it. Pairs that
// hang on a shared grain wait in mClaims until the walk is over and FindOwners can compare them.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// The values are digits of the index into pairClasses, so they must keep to the order of its rows
// and columns.
enum Category : uint32_t { GOOD = 0, ZERO = 1, END = 2, DUPLICATE = 3, STRAY = 4 };
constexpr uint32_t numCategories = 6;  // the last stands for "the same, but not equal"

// What Resolve does with a pair. The FIND_OWNER actions decide nothing yet: they file a claim, and
// Settle later resolves the pair again under another class.
enum Action : uint32_t {
    NOTHING,
    USE_PRIMARY,
    USE_REDUNDANT,
    CLEAR,
    GIVE_UP,
    FIND_OWNER_OF_PRIMARY,
    FIND_OWNER_OF_REDUNDANT,
    FIND_OWNER_OF_BOTH,
    UNRESOLVED,
    IMPOSSIBLE,
};

struct PairClass {
    const char* name;
    Action action;
    uint32_t priority;  // of the pair as the owner of a grain; the lowest is the likeliest
    bool afterCrash;    // a crash leaves such pairs, and mending them loses nothing
};

// Six rows per category of the primary copy, in each the categories of the redundant one, so the
// place of a row is its meaning. EG is at 2 * 6 + 0 = 12.
constexpr PairClass pairClasses[] = {
    {"GG", NOTHING, 0, false},
    {"GZ", USE_PRIMARY, 0, true},
    {"GE", USE_PRIMARY, 0, false},
    {"GD", USE_PRIMARY, 3, false},
    {"GX", USE_PRIMARY, 0, false},
    {"GG2", GIVE_UP, 0, false},
    {"ZG", USE_REDUNDANT, 0, true},
    {"ZZ", NOTHING, 0, false},
    {"ZE", USE_PRIMARY, 0, true},
    {"ZD", FIND_OWNER_OF_REDUNDANT, 3, false},
    {"ZX", USE_PRIMARY, 0, false},
    {"INVALID", IMPOSSIBLE, 0, false},
    {"EG", USE_REDUNDANT, 0, false},
    {"EZ", USE_REDUNDANT, 0, true},
    {"EE", CLEAR, 0, true},
    {"ED", FIND_OWNER_OF_REDUNDANT, 2, false},
    {"EX", UNRESOLVED, 0, false},
    {"EE2", UNRESOLVED, 0, false},
    {"DG", USE_REDUNDANT, 3, false},
    {"DZ", FIND_OWNER_OF_PRIMARY, 3, false},
    {"DE", FIND_OWNER_OF_PRIMARY, 2, false},
    {"DD", FIND_OWNER_OF_PRIMARY, 0, false},
    {"DX", FIND_OWNER_OF_PRIMARY, 1, false},
    {"DD2", FIND_OWNER_OF_BOTH, 4, false},
    {"XG", USE_REDUNDANT, 0, false},
    {"XZ", USE_REDUNDANT, 0, false},
    {"XE", UNRESOLVED, 0, false},
    {"XD", FIND_OWNER_OF_REDUNDANT, 1, false},
    {"XX", UNRESOLVED, 0, false},
    {"XX2", UNRESOLVED, 0, false},
};
// 3 * 6 + 5 = 23, the place of DD2.
constexpr uint32_t bothDuplicateButDifferent = DUPLICATE * numCategories + 5;

struct Pair {
    uint32_t gdIndex;
    uint32_t gtIndex;
    uint32_t entry;
    uint32_t redundant;
};

class Checker {
public:
    Checker(SparseExtent* extent, SparseCheckerResults* results)
        : mExtent(extent), mResults(results), mHeader(*extent->header), mLayout(extent->layout) {}

    DiskLibError Run(bool quick) {
        uint64_t fileSize;
        const ObjLibError error = ObjLib_GetSize(mExtent->handle, &fileSize);
        if (error != OBJLIB_SUCCESS) {
            return DiskLib_MakeErrorFromObj(error);
        }
        const bool packed = mExtent->compressor != nullptr || mExtent->HasFlag(SPARSE_FLAG_MARKERS);
        // Packed grains may begin at any sector, the others only at multiples of the grain size.
        mUnit = packed ? 1 : mLayout.grainSize;
        mResults->fileSize = fileSize;
        // With sectors of 512 bytes and grains of 128 sectors, a file of 200000 bytes has three
        // whole units of 65536, hence 3392 excess bytes and 384 sectors that count.
        mResults->excessBytes = fileSize % (mUnit * sectorSize);
        mFileSectors = (fileSize - mResults->excessBytes) / sectorSize;
        if (mResults->excessBytes != 0) {
            SPARSECHK_LOG(logInfo, mExtent, "%lu excess bytes at end of file",
                          mResults->excessBytes);
            summary.needsRepair = true;
        }
        CheckHeader();
        // The check itself has succeeded; what it found is in the summary. Going on would mean
        // reading from offsets that were just refused.
        if (summary.headerUnusable) {
            return DISKLIB_SUCCESS;
        }
        if (mExtent->HasFlag(SPARSE_FLAG_MARKERS)) {
            return quick ? DISKLIB_SUCCESS : CheckStream();
        }
        const DiskLibError directories = CheckDirectories();
        // Bad directories don't keep the tables from being checked, as SparseCheckerWalk computes
        // where each table lies. Only a failed read ends the check here.
        return !DiskLibOk(directories) || quick ? directories : CheckTables();
    }

    DiskLibCheckResults summary = {};

private:
    // For damage that leaves the offsets useless: headerUnusable makes Run stop, which
    // Inconsistent doesn't do.
    void BadHeader(const char* what, uint64_t value) {
        SPARSECHK_LOG(logWarning, mExtent, "Invalid %s: %lu", what, value);
        mResults->badHeader = true;
        summary.needsRepair = summary.unrepairable = summary.dataLoss = true;
        summary.headerUnusable = true;
    }

    // For contradictions that the check can't decide. They rule out a repair, but the check goes
    // on and may find more.
    void Inconsistent() {
        mResults->inconsistent = true;
        summary.needsRepair = summary.unrepairable = summary.dataLoss = true;
    }

    void CheckHeader() {
        // Comes first and ends the header check, since a conversion of line ends may have changed
        // and shifted all that follows.
        if (mExtent->HasFlag(SPARSE_FLAG_LINE_ENDS) &&
            memcmp(mHeader.lineEnds, SPARSE_LINE_ENDS, sizeof mHeader.lineEnds) != 0) {
            SPARSECHK_LOG(logWarning, mExtent,
                          "The file appears to have been copied in text mode, with newline "
                          "conversion.");
            mResults->badHeader = true;
            summary.needsRepair = summary.unrepairable = summary.headerUnusable = true;
            return;
        }
        if (mHeader.uncleanShutdown != 0) {
            mResults->unclean = true;
            // This replaces the whole summary. At this point only needsRepair can have been set,
            // for excess bytes, so nothing is lost; further down it would wipe out other findings.
            // The unclean flag must also be known before the tables are checked, because Resolve
            // judges data loss by it.
            summary = {.needsRepair = true};
        }
        constexpr uint32_t knownFlags = SPARSE_KNOWN_INCOMPATIBLE_FLAGS | SPARSE_FLAG_LINE_ENDS |
                                        SPARSE_FLAG_REDUNDANT | SPARSE_FLAG_ZERO_GRAINS;
        if ((mHeader.flags & ~knownFlags) != 0) {
            SPARSECHK_LOG(logInfo, mExtent, "Unknown flags: %08x -ok", mHeader.flags);
        }
        if (mExtent->HasFlag(SPARSE_FLAG_COMPRESSED) && mHeader.compressAlgorithm == 0) {
            SPARSECHK_LOG(logInfo, mExtent, "Compressed flag set but extent not compressed");
            mResults->compressedByName = true;
            summary.needsRepair = true;
        }
        const uint64_t offset = mHeader.descriptorOffset;
        const uint64_t size = mHeader.descriptorSize;
        // Two zeros mean that there is no embedded descriptor. Any other must lie behind the
        // header and inside the file. A wrong one doesn't make the header unusable, so the tables
        // are still checked.
        if ((offset != 0 || size != 0) &&
            (offset < SparseUtil_HdrNumSectors() || !Fits(offset, size))) {
            SPARSECHK_LOG(logWarning, mExtent, "Invalid descriptor offset (%lu) or size (%lu)",
                          offset, size);
            mResults->badHeader = true;
            summary.needsRepair = summary.unrepairable = summary.dataLoss = true;
        }
        if (mExtent->HasFlag(SPARSE_FLAG_MARKERS)) {
            return;
        }
        const uint64_t areaSize = SparseUtil_GrainMetadataSizeInSectorsFromExtent(mExtent);
        uint64_t areasEnd = 0;
        // Each area holds a directory and its tables. Both must lie in the file before anything is
        // read from them.
        for (const auto& [what, start] :
             {std::pair("rgdOffset", mLayout.rgdOffset), std::pair("gdOffset", mLayout.gdOffset)}) {
            if (start == 0 || !Fits(start, areaSize)) {
                BadHeader(what, start);
                return;
            }
            areasEnd = std::max(areasEnd, start + areaSize);
        }
        // Grains begin here, so neither area may reach beyond it. With areas at 1 and 101 of 100
        // sectors each, the least value is 201. The upper bound also keeps the subtraction in
        // CountOrphans from wrapping.
        if (mLayout.overHead < areasEnd || mLayout.overHead > mFileSectors) {
            BadHeader("overHead", mLayout.overHead);
        }
    }

    DiskLibError CheckStream() {
        const DiskLibError error = SparseStreamFindLost(mExtent, mFileSectors, &mResults->lost);
        if (!mResults->lost.empty()) {
            summary.needsRepair = true;
            // After an unclean shutdown lost grains are to be expected and don't count as lost
            // data.
            summary.dataLoss |= !mResults->unclean;
        }
        return error;
    }

    bool Fits(uint64_t start, uint64_t count) const {
        return LiesWithin(start, count, mFileSectors);
    }

    // The tables lie one after another behind their directory, so each entry can be computed and
    // compared. That is also why a wrong directory isn't marked as unrepairable.
    DiskLibError CheckDirectories() {
        const Owned<char> blocks[] = {SparseNewBlock(mLayout.gdSectors * sectorSize),
                                      SparseNewBlock(mLayout.gdSectors * sectorSize)};
        auto* directory = reinterpret_cast<uint32_t*>(blocks[0].get());
        auto* redundant = reinterpret_cast<uint32_t*>(blocks[1].get());
        DiskLibError error = SparseUtil_RWGD(mExtent, false, false, directory);
        if (!DiskLibOk(error)) {
            SPARSECHK_LOG(logWarning, mExtent, "Couldn't read GD");
            return error;
        }
        error = SparseUtil_RWGD(mExtent, false, true, redundant);
        if (!DiskLibOk(error)) {
            SPARSECHK_LOG(logWarning, mExtent, "Couldn't read RGD");
            return error;
        }
        for (uint32_t i = 0; i < mLayout.numGDEs; i++) {
            const uint32_t expected =
                SparseUtil_ComputeGDE(mLayout.gdOffset, mLayout.gdSectors, mLayout.gtSectors, i);
            const uint32_t expectedRedundant =
                SparseUtil_ComputeGDE(mLayout.rgdOffset, mLayout.gdSectors, mLayout.gtSectors, i);
            if (directory[i] != expected || redundant[i] != expectedRedundant) {
                SPARSECHK_LOG(logWarning, mExtent, "Invalid GD or RGD [%d]: %u,%u vs. %u,%u", i,
                              directory[i], redundant[i], expected, expectedRedundant);
                mResults->badDirectories = true;
                summary.needsRepair = summary.dataLoss = true;
                // One wrong entry condemns both directories, so the rest needn't be compared.
                break;
            }
        }
        return DISKLIB_SUCCESS;
    }

    // Counts units from the end of the metadata: with 128 for both, sector 384 is number 2. The
    // entry must not lie before overHead, which Categorise has ruled out for GOOD and DUPLICATE.
    uint32_t GrainNumber(uint32_t entry) const {
        return static_cast<uint32_t>((entry - mLayout.overHead) / mUnit);
    }

    // The tests build on each other: the bitmap is asked last, when the entry is known to name a
    // place for a grain inside the file. The answer for a shared grain is final only after the
    // first walk of CheckTables, and mShared must exist before any call.
    Category Categorise(uint32_t entry) const {
        if (entry == SPARSE_GTE_ABSENT || entry == SPARSE_GTE_ZERO) {
            return ZERO;
        }
        if (entry % mUnit != 0 || entry < mLayout.overHead) {
            return STRAY;
        }
        // The whole grain must fit. With 384 sectors and a unit of 128, 256 is still good and 384
        // is beyond the end.
        if (entry + mUnit > mFileSectors) {
            return END;
        }
        return Bitmap_Get(mShared.get(), GrainNumber(entry)) ? DUPLICATE : GOOD;
    }

    // Gives the index into pairClasses. Two good copies that name different grains give 0 * 6 + 5
    // = 5, which is GG2; one beyond the end and an empty one give 2 * 6 + 1 = 13, which is EZ. Two
    // empty copies count as equal even if one says absent and the other zero.
    uint32_t Classify(const Pair& pair) const {
        const Category primary = Categorise(pair.entry);
        const Category redundant = Categorise(pair.redundant);
        const bool differ = primary == redundant && primary != ZERO && pair.entry != pair.redundant;
        return primary * numCategories + (differ ? numCategories - 1 : redundant);
    }

    // The bit's former value tells whether the grain was named before. From the second naming on
    // Categorise calls it a duplicate, so it isn't marked again and mNumPresent counts it once.
    void Mark(uint32_t entry) {
        const uint32_t grain = GrainNumber(entry);
        if (Bitmap_Set(mResults->present.get(), grain, true)) {
            SPARSECHK_LOG(logInfo, mExtent, "Grain #%u @%u is pointed to by multiple GTEs", grain,
                          entry);
            Bitmap_Set(mShared.get(), grain, true);
        } else {
            mNumPresent++;
        }
    }

    // Both copies of an entry as far as they count.
    Pair MakePair(uint32_t gdIndex, uint32_t gtIndex, uint32_t entry, uint32_t redundant) {
        // Where the second copy isn't kept up, the first one stands for both, so only classes with
        // two equal categories can come up.
        if (mExtent->KeepsRedundantTables()) {
            return {gdIndex, gtIndex, entry, redundant};
        }
        // Both walks come through here, so the flag also keeps the message and the finding to a
        // single time.
        if (Categorise(redundant) != ZERO && !mResults->strayRedundant) {
            SPARSECHK_LOG(logInfo, mExtent, "Non-zero RGTE[%d][%d] = %u", gdIndex, gtIndex,
                          redundant);
            mResults->strayRedundant = true;
            summary.needsRepair = summary.dataLoss = true;
        }
        return {gdIndex, gtIndex, entry, entry};
    }

    // One walk wouldn't do: when the first entry that names a grain is met, nobody knows yet
    // whether another will follow. So the first walk only fills the bitmaps, and the second sorts
    // the pairs by them.
    DiskLibError CheckTables() {
        mResults->present.reset(Bitmap_CreateEmpty());
        mShared.reset(Bitmap_CreateEmpty());
        DiskLibError error = SparseCheckerWalk(mExtent, [this](uint32_t gdIndex, uint32_t gtIndex,
                                                               uint32_t entry, uint32_t redundant) {
            const Pair pair = MakePair(gdIndex, gtIndex, entry, redundant);
            if (Categorise(pair.entry) == GOOD) {
                Mark(pair.entry);
            }
            // Equal copies are marked once, or every healthy entry would make its own grain look
            // shared.
            if (pair.redundant != pair.entry && Categorise(pair.redundant) == GOOD) {
                Mark(pair.redundant);
            }
            return DISKLIB_SUCCESS;
        });
        if (!DiskLibOk(error)) {
            SPARSECHK_LOG(logWarning, mExtent, "Unable to generate bitmaps and classify");
            return error;
        }
        error = SparseCheckerWalk(mExtent, [this](uint32_t gdIndex, uint32_t gtIndex,
                                                  uint32_t entry, uint32_t redundant) {
            const Pair pair = MakePair(gdIndex, gtIndex, entry, redundant);
            Resolve(pair, Classify(pair));
            return DISKLIB_SUCCESS;
        });
        if (!DiskLibOk(error)) {
            return error;
        }
        // Must come before the orphans are counted, since settling claims can add unresolved
        // entries, and those decide what an orphan means.
        FindOwners();
        CountOrphans();
        return DISKLIB_SUCCESS;
    }

    void Fix(const Pair& pair, uint32_t value) {
        SPARSECHK_LOG(logInfo, mExtent, "Resolving      GT[%d][%d] = %u", pair.gdIndex,
                      pair.gtIndex, value);
        mResults->fixes.push_back({pair.gdIndex, pair.gtIndex, value});
    }

    // Files the pair under the grain it contends for. Each list stays sorted by priority with the
    // lowest in front, which is where FindOwners looks for the owner.
    void Claim(const Pair& pair, uint32_t pairClass, bool primary) {
        std::vector<Claimant>& claimants =
            mClaims[GrainNumber(primary ? pair.entry : pair.redundant)];
        const Claimant claimant = {pair, pairClass, primary};
        claimants.insert(
            std::ranges::lower_bound(claimants, claimant.Priority(), {}, &Claimant::Priority),
            claimant);
    }

    // Runs for each pair in the second walk and once more for claims that Settle has given a new
    // class.
    void Resolve(const Pair& pair, uint32_t index) {
        const PairClass& pairClass = pairClasses[index];
        if (pairClass.action == NOTHING) {
            return;
        }
        SPARSECHK_LOG(logInfo, mExtent, "GT Error (%s): GT[%d][%d] = %u / %u", pairClass.name,
                      pair.gdIndex, pair.gtIndex, pair.entry, pair.redundant);
        summary.needsRepair = true;
        // A pair is put down to a crash only if the header tells of one and the class is typical
        // of it. GZ in an extent that was closed properly still counts as lost data.
        if (!mResults->unclean || !pairClass.afterCrash) {
            summary.dataLoss = true;
        }
        switch (pairClass.action) {
            case USE_PRIMARY:
                Fix(pair, pair.entry);
                break;
            case USE_REDUNDANT:
                Fix(pair, pair.redundant);
                break;
            case CLEAR:
                Fix(pair, SPARSE_GTE_ABSENT);
                break;
            case GIVE_UP:
                Inconsistent();
                break;
            case FIND_OWNER_OF_PRIMARY:
                Claim(pair, index, true);
                break;
            case FIND_OWNER_OF_REDUNDANT:
                Claim(pair, index, false);
                break;
            case FIND_OWNER_OF_BOTH:
                // The copies name two different shared grains, so the pair competes for each of
                // them separately.
                Claim(pair, index, true);
                Claim(pair, index, false);
                break;
            case UNRESOLVED:
                // CountOrphans looks at this number before it takes unnamed grains for orphans.
                mResults->numUnresolved++;
                summary.unrepairable = true;
                break;
            // INVALID would need two empty copies that differ, which Classify never reports, and
            // NOTHING has returned above.
            default:
                NOT_REACHED();
        }
    }

    struct Claimant {
        Pair pair;
        uint32_t pairClass;
        bool primary;

        uint32_t Priority() const {
            return pairClasses[pairClass].priority;
        }
    };

    // Settles a pair, in whose class its claim now counts as something else.
    void Settle(const Claimant& claimant, Category category) {
        // This pair has claims on two grains, and the outcome for one says nothing about the
        // other. A single category can't replace both.
        if (claimant.pairClass == bothDuplicateButDifferent) {
            Inconsistent();
            return;
        }
        // Takes the index apart again and puts the outcome in place of the duplicate. DZ is 3 * 6
        // + 1 = 19. As the owner it becomes GZ, 1, and keeps the grain; as the loser it becomes
        // XZ, 25, and takes the empty redundant copy.
        uint32_t primary = claimant.pairClass / numCategories;
        uint32_t redundant = claimant.pairClass % numCategories;
        primary = primary == DUPLICATE ? category : primary;
        redundant = redundant == DUPLICATE ? category : redundant;
        Resolve(claimant.pair, primary * numCategories + redundant);
    }

    // Gives each grain that several entries name to the likeliest of them.
    void FindOwners() {
        // Settling can't add claims while the map is being walked: no duplicate remains in the new
        // class, and only classes with one ask for an owner.
        for (const auto& [grain, claimants] : mClaims) {
            const uint32_t best = claimants.front().Priority();
            uint32_t numBest = 0;
            for (const Claimant& claimant : claimants) {
                if (claimant.Priority() == best) {
                    numBest++;
                } else {
                    // Whoever has a worse priority loses the grain, even when the best ones turn
                    // out to be tied.
                    Settle(claimant, STRAY);
                }
            }
            // A single best claimant is at the front of the sorted list. Of DD with priority 0 and
            // DZ with 3, DD keeps the grain. Two equals can't be told apart, so the extent is
            // given up as inconsistent.
            if (numBest == 1) {
                Settle(claimants.front(), GOOD);
            } else {
                SPARSECHK_LOG(logWarning, mExtent, "Grain #%u has %u owners", grain, numBest);
                Inconsistent();
            }
        }
    }

    void CountOrphans() {
        // Compressed grains differ in size, so the room in the file doesn't tell how many there
        // are.
        if (mExtent->compressor != nullptr) {
            return;
        }
        // No entry could name what lies further back.
        const uint64_t end = std::min(mFileSectors, SPARSE_MAX_SECTOR + 1);
        // Compares the places for grains with the grains that are named. With an end of 1280 and
        // 128 for both the overhead and the grain size there are 9 places; if 7 are named, 2 are
        // orphans.
        const uint64_t total = (end - mLayout.overHead) / mLayout.grainSize;
        const auto numOrphans = static_cast<uint32_t>(total - std::min(total, mNumPresent));
        if (numOrphans == 0) {
            return;
        }
        summary.needsRepair = true;
        summary.dataLoss |= !mResults->unclean;
        // While some entries have no usable copy, an unnamed grain may be just the one that such
        // an entry ought to name, so it can't be written off as an orphan.
        if (mResults->numUnresolved == 0) {
            SPARSECHK_LOG(logInfo, mExtent, "%u orphan(s) detected", numOrphans);
            mResults->numOrphans = numOrphans;
        } else {
            Inconsistent();
        }
    }

    SparseExtent* mExtent;
    // Belongs to SparseChecker_Check, which drops it when Run fails.
    SparseCheckerResults* mResults;
    const SparseHeader& mHeader;
    const SparseLayout& mLayout;
    uint64_t mUnit = 0;  // what the places of grains are multiples of, in sectors
    // Whole units only, without the excess bytes, so a grain cut short by the end of the file
    // counts as beyond it.
    uint64_t mFileSectors = 0;
    // Distinct grains, however many entries name them.
    uint64_t mNumPresent = 0;
    OwnedBitmap mShared;  // grains that several entries name
    // By grain number, each list in order of priority.
    std::map<uint32_t, std::vector<Claimant>> mClaims;
};

}  // namespace

DiskLibError SparseCheckerWalk(
    SparseExtent* extent,
    const std::function<DiskLibError(uint32_t gdIndex, uint32_t gtIndex, uint32_t entry,
                                     uint32_t redundant)>& visit) {
    // Tables are adjacent within their area, so a batch is read in one go: 70 tables take reads of
    // 32, 32 and 6.
    constexpr uint32_t batch = 32;
    const SparseLayout& layout = extent->layout;
    // Tables fill whole sectors, so table i of a batch begins at i times this. Four sectors of 512
    // bytes hold 512 entries.
    const size_t stride = layout.gtSectors * sectorSize / sizeof(uint32_t);
    std::vector<uint32_t> tables(batch * stride);
    // Stays empty when there is no second area, and the code below takes that as the sign for it.
    std::vector<uint32_t> redundant(extent->layout.rgdOffset == 0 ? 0 : batch * stride);
    for (uint32_t first = 0; first < layout.numGDEs; first += batch) {
        const uint32_t count = std::min(batch, layout.numGDEs - first);
        const auto Read = [&](uint64_t area, std::vector<uint32_t>* into, const char* name) {
            const DiskLibError error = SparseUtil_RWGT(
                extent, false,
                SparseUtil_ComputeGDE(area, layout.gdSectors, layout.gtSectors, first), count,
                into->data());
            if (!DiskLibOk(error)) {
                SPARSECHK_LOG(logWarning, extent, "Couldn't read %s", name);
            }
            return error;
        };
        DiskLibError error = Read(layout.gdOffset, &tables, "GT");
        if (DiskLibOk(error) && !redundant.empty()) {
            error = Read(layout.rgdOffset, &redundant, "RGT");
        }
        // Both loops test the error, so the first failed visit or read ends the walk and is what
        // the caller gets.
        for (uint32_t i = 0; DiskLibOk(error) && i < count; i++) {
            for (uint32_t k = 0; DiskLibOk(error) && k < layout.numGTEsPerGT; k++) {
                const uint32_t entry = tables[i * stride + k];
                error = visit(first + i, k, entry,
                              redundant.empty() ? entry : redundant[i * stride + k]);
            }
        }
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError SparseChecker_Check(SparseExtent* extent, bool quick, DiskLibCheckResults* summary,
                                 SparseCheckerResults** results) {
    *results = nullptr;
    if (diskLibMiscOptions.sparseCheckerDisabled) {
        Warning("DISKLIB-SPARSECHK:  Sparse checker has been disabled\n");
        return DISKLIB_SUCCESS;
    }
    if (extent->handle == 0) {
        return DISKLIB_INVAL;
    }
    auto found = std::make_unique<SparseCheckerResults>();
    Checker checker(extent, found.get());
    const DiskLibError error = checker.Run(quick);
    // What was found up to a failure is thrown away, and the summary stays as the caller had it.
    if (!DiskLibOk(error)) {
        return error;
    }
    // The summary may hold what another extent of the disk has.
    summary->needsRepair |= checker.summary.needsRepair;
    summary->unrepairable |= checker.summary.unrepairable;
    summary->dataLoss |= checker.summary.dataLoss;
    summary->headerUnusable |= checker.summary.headerUnusable;
    // From here on the results belong to the caller, who gives them back through
    // SparseChecker_CheckResultsFree.
    if (found->IsAnythingWrong()) {
        *results = found.release();
    }
    return DISKLIB_SUCCESS;
}

void SparseChecker_CheckResultsFree(SparseCheckerResults* results) {
    // NULL is allowed, so a caller needn't ask whether there were results.
    delete results;
}
