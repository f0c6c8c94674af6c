/*
 * Works out where the regions of a space-efficient sparse file lie, and checks the headers of
 * existing files by the same arithmetic. SESparseLayOut and SESparseAreHeadersValid share
 * SizeRegions and AlignmentOf, so a change to either helper alters both the files that are made
 * and those that are accepted. The layout packs the regions as closely as alignment allows, while
 * the check also takes gaps and larger tables, but no other order. A version has to be chosen
 * first, since its unit is the measure of nearly every number here.
 */
#include "base/byteReader.h"
#include "extent/seSparseFormatInt.h"

#include "disk/diskLibTypes.h"
#include "system/featureState.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;
constexpr uint64_t journalHeaderBytes = 1024;
constexpr uint64_t journalUnits = 2048;
constexpr uint64_t entrySize = 8;  // in directory, tables and back map
constexpr uint64_t minTableEntries = 512;
constexpr uint64_t maxTableEntries = 4096;

uint64_t DivideUp(uint64_t value, uint64_t by) {
    // Doesn't add to the value first, so it can't overflow for large ones. The divisor must not be
    // 0.
    return value / by + (value % by != 0);
}

// Headers and grains lie close, the tables between them apart.
uint64_t AlignmentOf(const SESparseVersion* version, uint32_t region) {
    // Relies on the order of the region enum. A mebibyte is 2048 units in version 2 and 256 in
    // version 3.
    return region >= SESPARSE_JOURNAL && region <= SESPARSE_BACK_MAP ? mebibyte / version->unit : 1;
}

// In units, except for the grain table's.
void SizeRegions(const SESparseVersion* version, uint64_t capacity, uint64_t grain,
                 uint64_t tableSize, uint64_t sizes[SESPARSE_NUM_REGIONS]) {
    // 64 in version 2, 512 in version 3.
    const uint64_t entries = version->unit / entrySize;  // in a unit
    const uint64_t grains = DivideUp(capacity, grain);
    // One entry a grain: a disk of 1 GiB in version 2 with grains of 8 sectors has 262144 grains,
    // so 4096 units of tables.
    const uint64_t tableUnits = DivideUp(grains, entries);
    sizes[SESPARSE_VOLATILE_HEADER] = 1;
    sizes[SESPARSE_JOURNAL_HEADER] = DivideUp(journalHeaderBytes, version->unit);
    sizes[SESPARSE_JOURNAL] = journalUnits;
    // One entry a table: those 4096 units are 64 tables of 64 units, whose entries fill a single
    // unit before rounding.
    sizes[SESPARSE_GRAIN_DIRECTORY] = DivideUp(DivideUp(tableUnits, tableSize), entries);
    sizes[SESPARSE_GRAIN_TABLES] = tableUnits;
    // One bit a grain.
    sizes[SESPARSE_FREE_BITMAP] = DivideUp(grains, uint64_t{version->unit} * 8);
    sizes[SESPARSE_BACK_MAP] = tableUnits;
    sizes[SESPARSE_GRAINS] = capacity;
    // Sizes are rounded like offsets, so a region ends where the next aligned one can begin. The
    // single unit of directory above becomes 2048.
    for (uint32_t i = 0; i < SESPARSE_NUM_REGIONS; i++) {
        const uint64_t alignment = AlignmentOf(version, i);
        sizes[i] = DivideUp(sizes[i], alignment) * alignment;
    }
}

}  // namespace

const SESparseVersion* SESparseFindVersion(uint32_t major) {
    for (const SESparseVersion* version : {&seSparseSectorVersion, &seSparseBlockVersion}) {
        if (version->major == major) {
            return version;
        }
    }
    return nullptr;
}

const SESparseVersion* SESparseChooseVersion(uint32_t logicalSectorSize,
                                             uint32_t physicalSectorSize) {
    const uint32_t block = seSparseBlockVersion.unit;
    // Both sizes must be 4096: a disk with logical sectors of 512 on physical ones of 4096 gets
    // the version that counts sectors.
    return FeatureState_IsOn(FEATURE_4K_NATIVE_DISKS) && logicalSectorSize == block &&
                   physicalSectorSize == block
               ? &seSparseBlockVersion
               : &seSparseSectorVersion;
}

bool SESparseLayOut(const SESparseVersion* version, uint64_t capacity, uint64_t* grainSize,
                    SESparseRegion regions[SESPARSE_NUM_REGIONS]) {
    const uint64_t sectors = version->unit / DISKLIB_SECTOR_SIZE;  // in a unit
    // Fewer sectors than a unit has give 0, which IsGrainValid refuses: 4 sectors in version 3,
    // for example.
    const uint64_t grain = *grainSize != 0 ? *grainSize / sectors : version->minGrain;
    if (capacity == 0 || capacity > SESPARSE_LARGEST_CAPACITY / DISKLIB_SECTOR_SIZE ||
        !version->IsGrainValid(grain)) {
        return false;
    }
    *grainSize = grain;
    uint64_t sizes[SESPARSE_NUM_REGIONS];
    SizeRegions(version, DivideUp(capacity, sectors), grain, version->TableSize(), sizes);
    uint64_t position = 1;  // behind the constant header
    for (uint32_t i = 0; i < SESPARSE_NUM_REGIONS; i++) {
        const uint64_t alignment = AlignmentOf(version, i);
        // In version 2 the two headers take units 1 to 3, so the journal moves from 4 to 2048 and
        // the directory starts at 4096. In version 3 they are at 256 and 2304.
        regions[i] = {DivideUp(position, alignment) * alignment, sizes[i]};
        position = regions[i].offset + regions[i].size;
    }
    return true;
}

bool SESparseAreHeadersValid(const SESparseVersion* version, const SESparseConstHeader* header,
                             const SESparseVolatileHeader* volatileHeader, uint64_t fileSize) {
    const uint64_t unit = version->unit;
    const uint64_t grain = header->grainSize != 0 ? header->grainSize : version->minGrain;
    // These limits must hold before SizeRegions runs, which divides by the grain and by the table
    // size. A table may have 8 to 64 units in version 2 and 1 to 8 in version 3.
    if (header->magic != SESPARSE_CONST_MAGIC || volatileHeader->magic != SESPARSE_VOLATILE_MAGIC ||
        header->capacity == 0 || header->capacity > SESPARSE_LARGEST_CAPACITY / unit ||
        !version->IsGrainValid(grain) ||
        // Files of sectors may leave it out.
        (version == &seSparseBlockVersion && header->metadataAlignment != unit) ||
        header->grainTableSize < minTableEntries * entrySize / unit ||
        header->grainTableSize > maxTableEntries * entrySize / unit) {
        return false;
    }
    uint64_t sizes[SESPARSE_NUM_REGIONS];
    SizeRegions(version, header->capacity, grain, header->grainTableSize, sizes);
    const SESparseRegion* regions = header->regions;
    // Tables may be larger than needed but not smaller, or some grains would have no entry. The
    // journal's size isn't compared.
    for (uint32_t i = SESPARSE_GRAIN_DIRECTORY; i <= SESPARSE_BACK_MAP; i++) {
        if (regions[i].size < sizes[i]) {
            return false;
        }
    }
    // Headers are read from fixed places, and written where the table says.
    uint64_t position = 1;
    // Rounded down, so a unit that the file holds only in part doesn't count.
    const uint64_t fileUnits = fileSize / unit;
    // The grains are left out because a new file may end where they begin.
    for (uint32_t i = 0; i < SESPARSE_GRAINS; i++) {
        const auto [offset, size] = regions[i];
        const uint64_t alignment = AlignmentOf(version, i);
        // Starting no earlier than the previous region's end rules out overlaps and a different
        // order; gaps are allowed.
        if (offset < position || size == 0 || offset % alignment != 0 || size % alignment != 0 ||
            !LiesWithin(offset, size, fileUnits)) {
            return false;
        }
        position = offset + size;
    }
    // With the journal header at 2, the volatile header can only be one unit long.
    return regions[SESPARSE_VOLATILE_HEADER].offset == 1 &&
           regions[SESPARSE_JOURNAL_HEADER].offset == 2 &&
           regions[SESPARSE_GRAINS].offset >= position;
}
