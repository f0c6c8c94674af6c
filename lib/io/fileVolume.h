// The volumes behind paths: which one it is, how large its files may become, and what the
// hypervisor's cluster file system tells of itself.
//
// Off the hypervisor's host type the questions about the cluster file system answer FALSE or -1.
// Texts returned are new and freed by the caller.
#pragma once

#include <cstddef>
#include <cstdint>

// What the kernel tells of a volume.
struct [[gnu::packed]] GarnAttributes {
    uint8_t unused1;
    char fsType[12];  // "GARN", "NFS...", "brel", "plox", "PMEM"
    uint32_t version;
    uint8_t unused2[141];
    char subVolume[256];
    char remote[1024];  // server and share of a network volume, with a blank between them
    char subtype[16];   // "brel", "plox"
    uint32_t sectorFormat;
    uint32_t physicalSectorSize;
    uint32_t logicalSectorSize;
    uint32_t fileBlockSize;
    uint8_t unused3[163];
    uint32_t query[2];
    uint8_t unused4[4129];
};
static_assert(sizeof(GarnAttributes) == 5770 && offsetof(GarnAttributes, version) == 13 &&
              offsetof(GarnAttributes, subVolume) == 158 &&
              offsetof(GarnAttributes, remote) == 414 &&
              offsetof(GarnAttributes, subtype) == 1438 &&
              offsetof(GarnAttributes, sectorFormat) == 1454 &&
              offsetof(GarnAttributes, fileBlockSize) == 1466 &&
              offsetof(GarnAttributes, query) == 1633);

extern "C" {

// Names the file system that holds the path; equal for two paths on one volume. NULL when unknown.
char* File_GetUniqueFileSystemID(const char* path);

// Sizes in bytes. The largest is 64 TiB.
bool File_GetMaxFileSize(const char* path, uint64_t* maxFileSize);
bool File_SupportsFileSize(const char* path, uint64_t size);
bool File_SupportsLargeFiles(const char* path);

// 0 or negative. The record is freed by the caller.
int File_GetGarnAttributes(const char* path, GarnAttributes** attributes);
int File_GetGarnMountInfo(const char* path, char** fsType, uint32_t* version, char** remoteServer,
                          char** remoteShare, char** uniqueFileSystemID);
int File_GetFSMountInfo(const char* path, char** fsType, uint32_t* version, char** remoteServer,
                        char** remoteShare, char** uniqueFileSystemID);
int File_GetGarnFSType(const char* path, int descriptor, uint16_t* type);
int File_GetGarnVersion(const char* path, uint32_t* version);
int File_GetGarnBlockSize(const char* path, uint32_t* blockSize);
int File_GetGarnLockInfo(const char* path, uint32_t* word1, uint32_t* word2, char** text,
                         char** holderUuid, uint32_t* lockMode);

bool File_SupportsZeroedThick(const char* path);
bool File_SupportsMultiWriter(const char* path);
bool File_SupportsOptimisticLock(const char* path);
bool File_DoesVolumeSupportConvertBlocks(const char* path);
}
