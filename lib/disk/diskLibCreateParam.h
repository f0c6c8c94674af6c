// What a host says about a disk to be created. Start from a zeroed record; texts and records in it
// stay the caller's.
#pragma once

#include <cstdint>

#include "disk/diskLibCrypto.h"
#include "disk/diskLibTypes.h"

typedef uint32_t DiskLibCreateFlags;
constexpr DiskLibCreateFlags CREATE_NO_NATIVE_CLONE = 0x1;
constexpr DiskLibCreateFlags CREATE_NATIVE_SNAPSHOT = 0x2;
constexpr DiskLibCreateFlags CREATE_NATIVE_NO_POSTPROCESS = 0x4;
constexpr DiskLibCreateFlags CREATE_NO_DIGEST = 0x8;
constexpr DiskLibCreateFlags CREATE_FILTER_KIND2 = 0x10;
constexpr DiskLibCreateFlags CREATE_NEW_IDENTITY = 0x20;
constexpr DiskLibCreateFlags CREATE_NATIVE_KEEP_OBJECT = 0x40;
constexpr DiskLibCreateFlags CREATE_NATIVE_CLONE_OPTION = 0x80;
// Without I/O filters. An encrypted disk that no filter encrypts needs it: the library does so
// itself.
constexpr DiskLibCreateFlags CREATE_NO_FILTERS = 0x100;
constexpr DiskLibCreateFlags CREATE_FINALIZE_COPIED_CHILD = 0x200;
constexpr DiskLibCreateFlags CREATE_NO_NATIVE_SPARSE = 0x400;
constexpr DiskLibCreateFlags CREATE_NATIVE_WRITABLE = 0x800;
constexpr DiskLibCreateFlags CREATE_CHANGE_CONFIG = 0x1000;
constexpr DiskLibCreateFlags CREATE_NATIVE_RESUME = 0x2000;
constexpr DiskLibCreateFlags CREATE_FILTER_KIND3 = 0x4000;
constexpr DiskLibCreateFlags CREATE_FILTER_KIND7 = 0x8000;
constexpr DiskLibCreateFlags CREATE_NATIVE_FORCE = 0x10000;
constexpr DiskLibCreateFlags CREATE_NATIVE_FALLBACK = 0x20000;
constexpr DiskLibCreateFlags CREATE_FINALIZE_OBJECT_CHILD = 0x40000;

// Access to an extent, in its line of the descriptor.
constexpr uint32_t EXTENT_RDONLY = 1;
constexpr uint32_t EXTENT_RW = 2;
constexpr uint32_t EXTENT_NOACCESS = 3;

constexpr uint32_t COMPRESS_NONE = 0;
constexpr uint32_t COMPRESS_DEFLATE = 1;

constexpr uint32_t SPARSE_KIND_NEW = 1;
constexpr uint32_t SPARSE_KIND_LEGACY = 2;

extern "C" {

// Values for the header of a legacy sparse extent.
struct DiskLibLegacyMagic {
    bool isRoot;
    const char* driveType;  // "ide" or "scsi"
    uint32_t virtualHWVersion;
    uint32_t toolsVersion;
    uint32_t generation;
    uint32_t totalCylinders;  // these three of a root
    uint32_t totalHeads;
    uint32_t totalSectors;
    uint32_t parentGeneration;  // these two of a child
    char parentFileName[1024];
    uint32_t diskNum;
    uint32_t numDisks;
    uint32_t totalCapacity;
    uint32_t singleCOWDiskSize;
};

struct DiskLibExtentCreateParam {
    char* backingFile;     // NULL: the back end chooses
    char* backingName;     // set by the extent's Create: the object it made; malloc'ed
    const char* basePath;  // for relative object ids
    uint32_t perm;         // EXTENT_RDONLY and so on
    const char* hintFile;  // new files take its permissions
    uint64_t length;       // in sectors
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
    bool create;  // else the object is there already
    uint32_t extentType;
    const char* ioMgrName;
    ObjExtParams* objParams;
    struct {  // sparse extents
        uint64_t grainSize;
        uint64_t embeddedDescSize;  // in sectors
        uint32_t sparseLegacyType;  // SPARSE_KIND_...
        DiskLibLegacyMagic* legacyMagic;
        bool dynamicAllocGT;
        bool streamOptimized;
        uint32_t compressAlgorithm;
    } sparse;
    struct {                         // flat extents
        uint64_t backingFileOffset;  // in sectors: where its data starts in the object
        DiskLibAllocateType allocateType;
        bool cloneTarget;  // write nothing into the new object
        uint32_t cowGran;
        const char* devicePath;
    } flat;
    struct {  // snapshots that the storage takes
        const char* descriptorPath;
        bool swapped;  // the disk goes on with the new object, and the old one becomes its parent
    } snapshot;
};

// The fields of the create types lie side by side; each type reads its own and `capacity`.
struct DiskLibCreateParam {
    DiskLibAdapterType adapterType;
    DiskLibCreateType createType;
    uint32_t ddbCopyMask;
    bool allowExtraLink;
    uint32_t logicalSectorSize;  // 512 or 4096; 0: the library chooses
    uint32_t physicalSectorSize;
    DiskLibCreateFlags flags;
    ObjExtParams* objParams;  // NULL: the library makes them
    bool nativePossible;      // both filled for children
    bool nativeSnapRWPossible;
    DiskLibCryptoCreateParam* crypto;  // NULL for a plain disk; see CREATE_NO_FILTERS
    const char* hintFile;              // new files take its permissions
    DiskLibGeometry geometry;  // to record in place of the computed one when sectors isn't 0
    const char* spifSpecList;
    const char* ioMgrName;
    void* objExtra;
    char* fileName;     // of the descriptor; NULL in a custom record: it lies in the first extent
    uint64_t capacity;  // in sectors

    // "monolithicSparse", "twoGbMaxExtentSparse", "streamOptimized"
    uint64_t grainSize;  // in sectors; 0: the default
    uint32_t compressAlgorithm;
    bool singleExtent;
    uint64_t splitSize;  // sectors an extent, also of "twoGbMaxExtentFlat"; 0: as the volume allows

    bool dynamicAllocGT;  // "legacySparse"
    bool allocate;        // "twoGbMaxExtentFlat": write zeros

    // "monolithicFlat" and the types of the hypervisor's volumes
    DiskLibAllocateType allocType;
    uint32_t cowGran;
    const char* devicePath;  // raw device maps, "garnRaw", "fullDevice"

    // "partitionedDevice"
    DiskLibPartitionList* partitions;
    bool hideFirstArea;  // before the first partition

    // "custom"
    int32_t numExtents;
    DiskLibExtentCreateParam* extents;
    bool writeEncoding;
    uint32_t encoding;
    DiskLibCreateType descriptorCreateType;
};

constexpr uint32_t CREATE_PARAM_GET_CAPACITY = 1;
constexpr uint32_t CREATE_PARAM_GET_FILE_NAME = 2;
constexpr uint32_t CREATE_PARAM_GET_GRAIN_SIZE = 4;
constexpr uint32_t CREATE_PARAM_SET_CAPACITY = 8;
constexpr uint32_t CREATE_PARAM_SET_FILE_NAME = 16;
constexpr uint32_t CREATE_PARAM_SET_GRAIN_SIZE = 32;

struct DiskLibCreateParamQuery {
    uint32_t mask;  // asked for; on return: what was done
    uint64_t capacity;
    char* fileName;
    uint64_t grainSize;
};
}
