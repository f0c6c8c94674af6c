// What the operations on the digests of disks share.
#pragma once

#include <string>
#include <vector>

#include "companion/digestInt.h"
#include "companion/diskLibDigest.h"
#include "disk/digestsInt.h"

// Logs what failed and returns the error, as one of disks.
DiskLibError DigestFailed(const char* what, const char* path, DiskLibError error);
DiskLibError DigestLibFailed(const char* what, const char* path, DigestLibError error);

bool DigestSupportsType(DiskLibCreateType type);
// The disk names the digest as its own from now on, or none.
DiskLibError DigestRegister(DiskLibHandle disk, const char* digestPath, bool onBrel);
DiskLibError DigestUnregister(DiskLibHandle disk);
// Deletes a digest that has the path of a new one. Another file there is DISKLIB_FILEEXISTS.
DiskLibError DigestMakeRoom(const char* path);

// --- diskLibDigestEnable.cpp

// A disk of a chain whose links have digests.
struct DigestChainEntry {
    std::string path;
    bool isSnapshot;  // that the storage took: it holds all of its data itself
};
// From the disk down to its base, by way of the storage's snapshots, too. What a linked clone was
// made of isn't the chain's.
DiskLibError DiskLibDigestGetChainList(const char* path, KeySafeUserRing* ring,
                                       std::vector<DigestChainEntry>* chain);
// Whether a disk may have a digest of this version.
DiskLibError DigestCheckDisk(const DiskLibInfo* info, const DigestVersionParams& version);
// That of a delta disk which has one of its own, else 1.
uint32_t DigestDataGrain(DiskLibHandle handle, const DiskLibInfo* info);
DiskLibError DiskLibDigestDisableInt(const char* path, KeySafeUserRing* ring, bool force);
// The disk for the digest of a link, on top of that of the link below if there is one. It has a
// header only as far as it has that one's.
DiskLibError DigestCreateDisk(const char* path, DiskLibHandle link, const DiskLibInfo* info,
                              bool isSnapshot, const std::string& below,
                              const DigestConfigOptions* options,
                              const DigestVersionParams& version);
