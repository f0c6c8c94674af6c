// Headers and tables of sparse files as text for the log.
#include <stdio.h>
#include <string.h>

#include <string>

#include "extent/sparseInt.h"
#include "platform/log.h"

namespace {

// Each line starts with the index of its first entry, so ten entries give two lines, labelled 0
// and 8, the second with two numbers. A count of zero logs nothing, and entries isn't read then.
void DumpEntries(const uint32_t* entries, uint32_t count) {
    constexpr uint32_t perLine = 8;
    for (uint32_t i = 0; i < count; i += perLine) {
        std::string line;
        // The test against count cuts the last line short; without it the loop would read past the
        // table whenever count isn't a multiple of eight.
        for (uint32_t k = i; k < count && k < i + perLine; k++) {
            // A space and the ten digits of the largest 32-bit number take 12 bytes with the
            // terminator, so 16 are enough.
            char number[16];
            snprintf(number, sizeof number, " %8u", entries[k]);
            line += number;
        }
        Log("%4u: %s\n", i, line.c_str());
    }
}

}  // namespace

// Only reads the header, which must not be NULL. The fields are printed as they are, without a
// check, so a damaged header can be dumped too.
void SparseUtil_DumpSparseHeader(const char* name, const SparseHeader* header) {
    Log("DISKLIB-SPUTIL: ****** Dumping sparse header of \"%s\" ******\n", name);
    Log("DISKLIB-SPUTIL: \tmagicNumber:      %#x\n", header->magicNumber);
    Log("DISKLIB-SPUTIL: \tversion:          %u\n", header->version);
    Log("DISKLIB-SPUTIL: \tflags:            %#x\n", header->flags);
    Log("DISKLIB-SPUTIL: \tcapacity:         %lu\n", header->capacity);
    Log("DISKLIB-SPUTIL: \tgrainSize:        %lu\n", header->grainSize);
    Log("DISKLIB-SPUTIL: \tdescriptorOffset: %lu\n", header->descriptorOffset);
    Log("DISKLIB-SPUTIL: \tdescriptorSize:   %lu\n", header->descriptorSize);
    Log("DISKLIB-SPUTIL: \tnumGTEsPerGT:     %u\n", header->numGTEsPerGT);
    Log("DISKLIB-SPUTIL: \trgdOffset:        %lu\n", header->rgdOffset);
    Log("DISKLIB-SPUTIL: \tgdOffset:         %lu\n", header->gdOffset);
    Log("DISKLIB-SPUTIL: \toverHead:         %lu\n", header->overHead);
    Log("DISKLIB-SPUTIL: ****** end of sparse header dump ******\n");
}

// Goes out through Warning, where the other dumps here use Log. The ROOT flag alone decides which
// part of the header is shown: the geometry of a root, or the name and generation of a parent.
void SparseUtil_DumpLegacyHeader(const char* name, const SparseLegacyHeader* header) {
    const uint32_t flags = header->flags;
    const bool root = (flags & SPARSE_LEGACY_ROOT) != 0;
    Warning("DISKLIB-SPUTIL: ****** Dumping legacy header of \"%s\" ******\n", name);
    Warning("\tmagicNumber: %#x\n", header->magicNumber);
    Warning("\tversion: %u\n", header->version);
    // The number shows bits that have no name here as well. With ROOT and VERSIONED set, the text
    // behind the colon is "ROOT VERSIONED ".
    Warning("\tflags: %#x : %s%s%s%s%s\n", flags, root ? "ROOT " : "",
            (flags & SPARSE_LEGACY_BIG) != 0 ? "BIG " : "",
            (flags & SPARSE_LEGACY_VERSIONED) != 0 ? "VERSIONED " : "",
            (flags & SPARSE_LEGACY_CHECKCAPABLE) != 0 ? "CHECKCAPABLE " : "",
            (flags & SPARSE_LEGACY_INCONSISTENT) != 0 ? "INCONSISTENT" : "");
    Warning("\tnumSectors: %u\n", header->numSectors);
    Warning("\tgrainSize: %u\n", header->grainSize);
    Warning("\trootOffset: %u\n", header->rootOffset);
    Warning("\tnumRootEntries: %u\n", header->numRootEntries);
    Warning("\tfreeSector: %u\n", header->freeSector);
    if (root) {
        Warning("\tcylinders: %u\n", header->root.cylinders);
        Warning("\theads: %u\n", header->root.heads);
        Warning("\tsectors: %u\n", header->root.sectors);
    } else {
        // The text is a temporary that lives until the whole call has ended, so its c_str() is
        // valid while Warning formats it. Don't keep that pointer in a variable.
        Warning("\tparentFileName: %s\n", SparseTextOf(header->child.parentFileName).c_str());
        Warning("\tparentGeneration: %u\n", header->child.parentGeneration);
    }
    Warning("\tgeneration: %u\n", header->generation);
    Warning("\tname: %s\n", SparseTextOf(header->name).c_str());
    Warning("\tdescription: %s\n", SparseTextOf(header->description).c_str());
    Warning("\tsavedGeneration: %u\n", header->savedGeneration);
    Warning("\tdriveType: %s\n", SparseTextOf(header->driveType).c_str());
    Warning("\tdiskNum: %u\n", header->diskNum);
    Warning("\tnumDisks: %u\n", header->numDisks);
    Warning("\ttotalCylinders: %u\n", header->totalCylinders);
    Warning("\ttotalHeads: %u\n", header->totalHeads);
    Warning("\ttotalSectors: %u\n", header->totalSectors);
    Warning("\ttotalCapacity: %u\n", header->totalCapacity);
    Warning("\tsequenceNumber: %u\n", header->sequenceNumber);
    Warning("\tsingleCOWDiskSize: %u\n", header->singleCOWDiskSize);
    Warning("\tvirtualHWVersion: %u\n", header->virtualHWVersion);
    Warning("\ttoolsVersion: %u\n", header->toolsVersion);
}

// The caller vouches for count: entries must hold that many numbers.
void SparseUtil_DumpGD(const uint32_t* entries, uint32_t count) {
    Log("DISKLIB-SPUTIL: GD of %u entries\n", count);
    DumpEntries(entries, count);
}

// The index and the sector only go into the heading; they don't select anything from entries,
// which is printed from its start.
void SparseUtil_DumpGT(uint32_t gdIndex, uint32_t sector, const uint32_t* entries, uint32_t count) {
    Log("DISKLIB-SPUTIL: GT #%u @%u\n", gdIndex, sector);
    DumpEntries(entries, count);
}

int sparse_StatsLog(uint32_t, void (*)(const char* format, ...), ...) {
    return 0;
}

void SparseUtil_DumpExtent(const SparseExtent*) {}
