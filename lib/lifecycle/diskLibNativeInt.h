// Disks that the storage makes of others.
#pragma once

#include <string>

#include "disk/diskLibInt.h"

// A record for a disk with one extent, whose object the storage makes. It has copies of all that it
// takes from the caller's, but for the encryption.
class DiskLibNativeRecord {
public:
    // The type is that of the source, whose encoding the descriptor gets.
    DiskLibNativeRecord(const DiskLibCreateParam* source, DiskLibCreateType type,
                        bool writeEncoding, uint32_t encoding);
    ~DiskLibNativeRecord();
    DiskLibNativeRecord(const DiskLibNativeRecord&) = delete;
    DiskLibNativeRecord& operator=(const DiskLibNativeRecord&) = delete;

    DiskLibError CopyObjParams(const ObjExtParams* objParams);

    DiskLibCreateParam param;
    DiskLibExtentCreateParam extent;

private:
    std::string mName;
    std::string mHint;
    std::string mFile;
};

extern "C" {

// DISKLIB_NOTSUPPORTED for parents whose storage takes no snapshots.
DiskLibError DiskLibCreateChildNative(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);
// A copy that storage makes of the disk's object; for a dry run there is none in the end.
DiskLibError DiskLibCloneNative(DiskLibHandle source, DiskLibCreateParam* param,
                                DiskLibProgressFunc progress, void* progressData);
// File servers copy the files of a disk, into an open one or to a path. See diskLinkNativeInt.h for
// the flags.
DiskLibError DiskLibNativeGarnClone(DiskLibHandle source, DiskLibHandle destination,
                                    const char* path, uint32_t flags,
                                    const DiskLibCryptoCreateParam* crypto,
                                    DiskLibProgressFunc progress, void* progressData);
// Whether distributed storage may take snapshots of an object by itself.
DiskLibError DiskLibSetNativeCapability(const char* name, const char* objectID,
                                        ObjExtParams* objParams, bool activate);
}
