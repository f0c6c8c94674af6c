// What belongs to an open disk beside its chain, as a whole: its digest, its sidecars, its I/O
// filters and its change tracking. Each has a header of its own.
#pragma once

#include <string>
#include <vector>

#include "disk/diskChainInt.h"

// Attaches everything that the disk has, after its chain was opened, and lets go of it before that
// is closed. After a failed start the stop is called, too.
DiskLibError DiskLibStartCompanions(DiskLibHandle handle, const DiskLibOpenParam* request,
                                    const DiskLibInfo* info, const ChainInfo* chainInfo);
DiskLibError DiskLibStopCompanions(DiskLibHandle handle);

// The open disk is about to be deleted, with the files that this lists: its sidecars and its change
// tracking file.
DiskLibError DiskLibNotifyDelete(DiskLibHandle handle, bool marked,
                                 std::vector<std::string>* files);
// The files of the open disk have new names, and its new descriptor stands: lets change tracking,
// sidecars and the digest follow. After a failure they have their old names.
DiskLibError DiskLibRenameCompanions(DiskLibHandle handle, const char* source,
                                     const char* destination);

// The open disk is about to grow, in sectors: I/O filters may refuse, and so does a digest that
// can't cover the disk any more. Change tracking ends until the second call, which says what size
// the disk has then.
DiskLibError DiskLibPrepareGrow(DiskLibHandle handle, uint64_t capacity,
                                DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibFinishGrow(DiskLibHandle handle, uint64_t capacity);
