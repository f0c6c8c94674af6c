// Digests: a disk beside the disk that holds a hash of each of its blocks. This is what the disk
// needs of it.
#pragma once

#include "disk/diskChainInt.h"

extern "C" {

DiskLibError DiskLibDigestOpen(DiskLibHandle handle, const DiskLibOpenParam* param,
                               const DiskLibInfo* info);
DiskLibError DiskLibDigestClose(DiskLibHandle handle);
void DiskLibDigestUnlink(const char* diskPath, const char* digestName);
// The digest's own disk; NULL when the disk has none that is open.
DiskLibHandle DiskLibDigestDisk(DiskLibHandle handle);
// The digest of a parent gets a child of its own before the parent does, which is taken back when
// that fails.
DiskLibError DiskLibDigestCreateChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);
void DiskLibDigestRollback(DiskLibHandle parent, DiskLibCreateParam* param);
DiskLibError DiskLibDigestAttachToChild(DiskLibHandle parent, DiskLibHandle child,
                                        const DiskLibCreateParam* param);
}
