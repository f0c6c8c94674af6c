// None of it exists yet.
#include "disk/digestsInt.h"
#include "disk/diskLibDigest.h"

// Digest functions that do no work: the steps for opening, closing and child disks report success
// and so let their caller go on, while calls that attach a digest, read from it or set up its
// creation answer DISKLIB_NOTSUPPORTED.
DiskLibError DiskLibDigestOpen(DiskLibHandle, const DiskLibOpenParam*, const DiskLibInfo*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibDigestClose(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

void DiskLibDigestUnlink(const char*, const char*) {}

// NULL for each disk, so none appears to have a digest that is open.
DiskLibHandle DiskLibDigestDisk(DiskLibHandle) {
    return nullptr;
}

DiskLibError DiskLibDigestCreateChild(DiskLibHandle, DiskLibCreateParam*, DiskLibProgressFunc,
                                      void*) {
    return DISKLIB_SUCCESS;
}

void DiskLibDigestRollback(DiskLibHandle, DiskLibCreateParam*) {}

DiskLibError DiskLibDigestAttachToChild(DiskLibHandle, DiskLibHandle, const DiskLibCreateParam*) {
    return DISKLIB_SUCCESS;
}

// Neither pointer is written, so the caller has nothing to read or free after the error.
DiskLibError DiskLib_DigestGetInfo(DiskLibHandle, DiskLibInfo**, DiskLibDigestInfo**) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DigestDiskAttach(const char*, const char*, KeySafeUserRing*, uint32_t,
                                      DiskLibProgressFunc, void*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle, uint32_t, uint64_t, BitVector*,
                                           uint8_t*) {
    return DISKLIB_NOTSUPPORTED;
}

DiskLibError DiskLib_CreateDigestObjExtParams(const char*, DiskLibCreateType, uint32_t, const char*,
                                              DDB*, ObjExtParams**) {
    return DISKLIB_NOTSUPPORTED;
}
