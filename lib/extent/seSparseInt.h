// Space-efficient sparse extents: what the extents of the hypervisor's volumes call when they make
// or open one.
#pragma once

#include "disk/extentInt.h"
#include "object/objLib.h"
#include "platform/log.h"

#define SESPARSE_LOG(format, ...) Log("DISKLIB-SESPARSE : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

struct SESparseConstHeader;
struct SESparseJournalHeader;
struct SESparseVersion;
struct SESparseVolatileHeader;

extern "C" {

// For an open file: checks its headers, and replays a journal that a crash left. DISKLIB_RDONLY:
// that has to be done, and needs a handle that writes. `grainSize` is in sectors.
DiskLibError GarnExtentCheckSparseHeader(ObjHandle handle, const char* path, bool readOnly,
                                         uint32_t* grainSize);

// Brings what the journal holds to its places. Both headers are updated; `replayed` says whether
// there was anything.
DiskLibError SESparseExtentReplayJournal(ObjHandle handle, const SESparseConstHeader* header,
                                         SESparseVolatileHeader* volatileHeader,
                                         SESparseJournalHeader* journalHeader, bool* replayed);

// Ends a shrink that may be running, before the handle that it uses is closed.
void SESparseStopShrink(Extent* extent);

DiskLibError seSparseExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                                  uint64_t firstSector, DiskLibProgressRecord* progress);
}
