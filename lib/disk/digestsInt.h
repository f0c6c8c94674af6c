// Digests: a disk beside the disk that holds a hash of each of its blocks. This is what the disk
// needs of it.
#pragma once

#include <string>

#include "disk/diskChainInt.h"

// In the linkFlags of an open request: the disk is a digest, and has none of its own.
constexpr uint32_t DISKLIB_LINK_IS_DIGEST = 0x80000000;

// Lets work on a digest and then on its disk report as one operation.
struct DiskLibDigestProgressRecord {
    DiskLibProgressFunc function;  // the caller's, or NULL
    void* clientData;
    bool isSecond;
};

extern "C" {

// A DiskLibProgressFunc whose client data is the record.
bool DiskLibDigestProgress(void* record, uint64_t done, uint64_t total);

DiskLibError DiskLibDigestOpen(DiskLibHandle handle, const DiskLibOpenParam* param,
                               const DiskLibInfo* info);
DiskLibError DiskLibDigestClose(DiskLibHandle handle);
void DiskLibDigestUnlink(const char* diskPath, const char* digestName);
// The digest's own disk; NULL when the disk has none that is open.
DiskLibHandle DiskLibDigestDisk(DiskLibHandle handle);
DiskLibError DiskLibDigestSetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set);
// DISKLIB_INVAL for a disk that names a digest which isn't open, and so can't follow the disk.
DiskLibError DiskLib_HasDigestAndOpened(DiskLibHandle handle, bool* has);
// The digest of a parent gets a child of its own before the parent does, which is taken back when
// that fails.
DiskLibError DiskLibDigestCreateChild(DiskLibHandle parent, const DiskLibCreateParam* param);
void DiskLibDigestRollback(DiskLibHandle parent, const DiskLibCreateParam* param);
DiskLibError DiskLibDigestAttachToChild(DiskLibHandle parent, DiskLibHandle child,
                                        const DiskLibCreateParam* param);
// The parent's digest becomes that of the child's. `isNative`: the child is a snapshot of it that
// the storage took. Then it can be made a disk of its own, too.
DiskLibError DiskLibDigestReparent(DiskLibHandle child, const char* newParent, bool isNative,
                                   bool updateContentID);
DiskLibError DiskLibDigestRemoveNativeParent(DiskLibHandle child);
// The disk has a new path. Its digest isn't open afterwards.
DiskLibError DiskLibDigestRename(DiskLibHandle handle, const char* source, const char* destination);
// Before a disk grows, and after it.
DiskLibError DiskLibDigestPrepareGrow(DiskLibHandle handle, uint64_t capacity);
DiskLibError DiskLibDigestFinishGrow(DiskLibHandle handle, uint64_t capacity);
// The copy of a disk has a digest. The last two arguments describe the source.
DiskLibError DiskLib_DigestPostClone(DiskLibHandle source, DiskLibHandle clone,
                                     const DiskLibCreateParam* param, const DiskLibInfo* info,
                                     const ChainInfo* chain);
}

// Makes the digest for a copy of the disk that is about to be made as the record says: of its top
// link alone if not of the whole chain. `path` stays empty when the copy gets none.
DiskLibError DiskLibDigestClone(DiskLibHandle source, const char* parent,
                                const DiskLibCreateParam* param, bool wholeChain,
                                std::string* path);
