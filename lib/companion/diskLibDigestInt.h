// What the operations on the digests of disks share.
#pragma once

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

// Whether a disk may have a digest of this version.
DiskLibError DigestCheckDisk(const DiskLibInfo* info, const DigestVersionParams& version);
// That of a delta disk which has one of its own, else 1.
uint32_t DigestDataGrain(DiskLibHandle handle, const DiskLibInfo* info);
DiskLibError DiskLibDigestDisableInt(const char* path, KeySafeUserRing* ring, bool force);
// The disk for the digest of a base disk, as yet empty.
DiskLibError DigestCreateBase(const char* path, DiskLibHandle disk, const DiskLibInfo* info,
                              const DigestConfigOptions* options,
                              const DigestVersionParams& version);
