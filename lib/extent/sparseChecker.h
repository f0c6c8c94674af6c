// Finds and mends damage in the metadata of hosted sparse extents.
//
// Both work on the file alone, through synchronous I/O, while the caller has the extent to itself
// and nothing changed is left in memory.
#pragma once

#include "disk/diskLibError.h"

struct DiskLibCheckResults;
struct SparseCheckerResults;
struct SparseExtent;

extern "C" {

// What is wrong is added to the summary; `results` are NULL when nothing is. A quick check leaves
// the tables out.
DiskLibError SparseChecker_Check(SparseExtent* extent, bool quick, DiskLibCheckResults* summary,
                                 SparseCheckerResults** results);
// Refuses with DISKLIB_NEEDSREPAIR what it can't mend, before it changes anything.
DiskLibError SparseChecker_Repair(SparseExtent* extent, SparseCheckerResults* results);
void SparseChecker_CheckResultsFree(SparseCheckerResults* results);
}
