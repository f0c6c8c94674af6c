// Finds and mends damage in sparse extents of the legacy layout. As for the other checker, the
// caller has the extent to itself.
#pragma once

#include "disk/diskLibError.h"

struct DiskLibCheckResults;
struct LegacyCheckerResults;
struct SparseExtent;

extern "C" {

// What is wrong is added to the summary; `results` are NULL when nothing is.
DiskLibError LegacyChecker_Check(SparseExtent* extent, DiskLibCheckResults* summary,
                                 LegacyCheckerResults** results);
// Clears entries that point to nowhere and cuts off what lies behind the last block.
DiskLibError LegacyChecker_Repair(SparseExtent* extent, LegacyCheckerResults* results);
void LegacyChecker_CheckResultsFree(LegacyCheckerResults* results);
}
