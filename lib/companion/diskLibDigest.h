// Digests of disks: a hash of each block, kept beside the disk.
//
// A disk with a digest opens it with itself. Writes don't change the hashes, but end the validity
// of all of them: nobody ever gets the hash of other data. They come back with
// DiskLib_DigestRecompute.
//
// The digest of dir/vm.qld is dir/vm-digest.qld. Each link of a chain has one, and so has each
// snapshot that the storage took. Digests need the hypervisor kernel's options (group "Digest").
// Encrypted disks, and those in files that grow, have none.
#pragma once

#include "companion/digestLib.h"

constexpr uint32_t DIGEST_ATTACH_IF_NONE = 0x1;  // fails when the disk has a digest
constexpr uint32_t DIGEST_ATTACH_REPLACE = 0x2;  // in the place of the one that it has
constexpr uint32_t DIGEST_ATTACH_CREATE = 0x4;   // new ones for the whole chain
constexpr uint32_t DIGEST_ATTACH_NATIVE = 0x8;   // those of the storage's snapshots always are such

extern "C" {

// --- By path

// Makes digests for all links of a chain, and hashes what they hold.
DiskLibError DiskLib_DigestEnable(const char* path, KeySafeUserRing* ring,
                                  DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_DigestEnableWithParam(const char* path, KeySafeUserRing* ring,
                                           DiskLibProgressFunc progress, void* progressData,
                                           const DigestConfigOptions* options);
// Makes the digests that are missing, without hashing anything.
DiskLibError DiskLib_DigestRecover(const char* path, KeySafeUserRing* ring,
                                   DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLib_DigestReconstructChain(const char* path, KeySafeUserRing* ring,
                                            DiskLibProgressFunc progress, void* progressData);
// Deletes the digest of a disk without parents, or with `force` those of a whole chain.
DiskLibError DiskLib_DigestDisable(const char* path, KeySafeUserRing* ring, bool force);
// Hashes what has no valid hash, or with `full` everything into a new digest.
DiskLibError DiskLib_DigestRecompute(const char* path, KeySafeUserRing* ring,
                                     DiskLibProgressFunc progress, void* progressData, bool full);
// With options always everything.
DiskLibError DiskLib_DigestRecomputeWithParam(const char* path, KeySafeUserRing* ring,
                                              DiskLibProgressFunc progress, void* progressData,
                                              const DigestConfigOptions* options);
DiskLibError DiskLib_DigestNeedRecompute(const char* path, KeySafeUserRing* ring, bool* needed);
// Compares the hashes with the data. The list is freed with DiskLib_DigestFreeDiskError; `flag` has
// no effect.
DiskLibError DiskLib_DigestCheck(const char* path, KeySafeUserRing* ring, bool flag,
                                 DiskLibProgressFunc progress, void* progressData, uint32_t* count,
                                 DigestDiskError** errors);
void DiskLib_DigestFreeDiskError(uint32_t count, DigestDiskError* errors);
// Gives the disk an existing digest, or with DIGEST_ATTACH_CREATE new ones. Those need no data: the
// disk may be in use, and gets them when it is opened next.
DiskLibError DiskLib_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options,
                                      DiskLibProgressFunc progress, void* progressData);

// --- Of an open disk

bool DiskLib_HasDigestDisk(DiskLibHandle handle);
DiskLibHandle DiskLib_GetDigestDiskHandle(DiskLibHandle handle);
DiskLibError DiskLib_ClearDigestDiskHandle(DiskLibHandle handle);  // closes the digest
DiskLibError DiskLib_DigestGetFormatVersion(DiskLibHandle handle, uint32_t* version);
// `info` may be NULL, and `digest` becomes NULL for a disk without one. Freed with
// DiskLib_DigestFreeInfo.
DiskLibError DiskLib_DigestGetInfo(DiskLibHandle handle, DiskLibInfo** info,
                                   DiskLibDigestInfo** digest);
void DiskLib_DigestFreeInfo(DiskLibDigestInfo* digest);
// The hashes of the blocks that begin at these sectors, which are sorted on the way. `valid` gets a
// bit for each; the others' hashes aren't written.
DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle handle, uint64_t count, uint64_t* sectors,
                                           BitVector* valid, uint8_t* hashes);
DiskLibError DiskLib_InvalidateDigestHashes(DiskLibHandle handle);
// For a disk whose filters were loaded after it was opened.
DiskLibError DiskLibDigestInitAsMultiWriter(DiskLibHandle handle);
// What the kernel is told about an attached digest. The text has room for 128 bytes.
DiskLibError DiskLib_GetDigestAttachOptions(const DiskLibInfo* info, const void* reserved,
                                            uint64_t digestFid, char* text);

// --- New digests

DiskLibError DiskLib_DigestGetDefaultConfigOptions(DigestConfigOptions* options);
char* DiskLib_GenerateDigestFileName(const char* path);
// Where the digest with this name lies, of a disk with that path.
char* DiskLib_DigestGetDigestPathname(const char* dataPath, const char* digestName);
DiskLibError DiskLib_CreateDigestObjExtParams(const char* path, DiskLibCreateType type,
                                              uint32_t objType, const char* policy, DDB* keys,
                                              ObjExtParams** params);
// `parent` is what the parent's digest was made with, or NULL.
DiskLibError DiskLib_CreateChildDigestObjExtParams(const char* path, DiskLibCreateType type,
                                                   uint32_t objType, const char* policy, DDB* keys,
                                                   const ObjExtParams* parent,
                                                   ObjExtParams** params);
// For a copy of the digest that `source` describes.
DiskLibError DiskLib_CloneDigestCreateObjExtParams(const DiskLibInfo* source, const char* path,
                                                   DiskLibCreateType type, uint32_t objType,
                                                   const char* policy, DDB* keys,
                                                   DiskLibCreateFlags flags, ObjExtParams** params);
}
