// Types that hosts and every part of the disk library share.
#pragma once

#include <cstddef>
#include <cstdint>

#include "disk/diskLibError.h"

struct CryptoCipher;
struct KeySafeUserRing;
struct MsgList;
struct ObjExtParams;
struct PartitionEntry;
struct PartitionList;

constexpr uint32_t DISKLIB_SECTOR_SIZE = 512;
constexpr uint32_t DISKLIB_NO_PARENT = 0xFFFFFFFF;  // as a parent's content ID

// How a disk is opened. For I/O that is nearly always OPEN_LOCK | OPEN_PARENT. Bits above 0xFFFFFF
// that have no name here make an open fail.
typedef uint32_t DiskLibOpenFlags;
// Only what describes the disk: information and the disk database, no data. Needs no lock; without
// one, changes fail as an open does while somebody has the disk open for writing.
constexpr DiskLibOpenFlags OPEN_NOIO = 0x1;
// With its parents, down to the base. Without it only what the disk itself holds is there: a
// snapshot reads as zeros wherever its parent has the data, and a write there makes them stay.
// Leave it out to copy or mend a single link, never to use a disk.
constexpr DiskLibOpenFlags OPEN_PARENT = 0x2;
constexpr DiskLibOpenFlags OPEN_RDONLY = 0x4;
// Needed for I/O: one writer, or any number of readers. While another process has the disk, the
// open waits for it, nearly a minute, and then fails with DISKLIB_LOCKED. A lock whose owner has
// died is taken over. The lock is a file beside the disk, so no disk opens on a volume without room
// for it.
constexpr DiskLibOpenFlags OPEN_LOCK = 0x8;
constexpr DiskLibOpenFlags OPEN_BUFFERED = 0x10;  // has no effect any more
constexpr DiskLibOpenFlags OPEN_SYNC = 0x20;      // each write lasts when it is reported
// Parents are writable, too, as a combine needs it; on the hypervisor's volumes several hosts may
// write.
constexpr DiskLibOpenFlags OPEN_MULTIWRITER = 0x40;
constexpr DiskLibOpenFlags OPEN_HOSTEDIO = 0x100;  // by itself where the kernel can't; never needed
constexpr DiskLibOpenFlags OPEN_KEEP_CID = 0x200;  // writes leave the content ID as it is
// With OPEN_NOIO: data files that are missing don't keep the disk from opening.
constexpr DiskLibOpenFlags OPEN_FILLER_EXTENTS = 0x400;
// After a crash a disk may fail to open with DISKLIB_NEEDSREPAIR. With this flag it is checked,
// repaired if no data is lost by that, and opened; with the next one whatever is lost. See
// DiskLib_Check for asking first.
constexpr DiskLibOpenFlags OPEN_CHECK_REPAIR = 0x800;
constexpr DiskLibOpenFlags OPEN_FORCE_REAPIR = 0x1000;
constexpr DiskLibOpenFlags OPEN_LOCKFORNS = 0x2000;      // the lock that guards names, for one link
constexpr DiskLibOpenFlags OPEN_NO_LOCK_RETRY = 0x4000;  // don't wait for a locked disk
// Past the system's cache, through the I/O manager that the options name for it. Buffers must begin
// at a multiple of the device's block size: 4096 always fits.
constexpr DiskLibOpenFlags OPEN_DIRECT = 0x8000;
constexpr DiskLibOpenFlags OPEN_INFO = 0x10000;            // leaves the partitions of a device out
constexpr DiskLibOpenFlags OPEN_WRONLY = 0x20000;          // has no effect any more
constexpr DiskLibOpenFlags OPEN_NOFILTERS = 0x80000;       // without the disk's I/O filters
constexpr DiskLibOpenFlags OPEN_INFO_ONLY = 0x100000;      // OPEN_NOIO and OPEN_INFO
constexpr DiskLibOpenFlags OPEN_FORCE_FILTERS = 0x200000;  // I/O filters in spite of the two above
constexpr DiskLibOpenFlags OPEN_SESSION_LOCK = 0x400000;   // OPEN_LOCK for a session of the storage
constexpr DiskLibOpenFlags OPEN_DESCRIPTOR_ONLY = 0x1000000;     // the library's own
constexpr DiskLibOpenFlags OPEN_SPECIAL_FASTUPDATE = 0x2000000;  // the library's own

// The types marked with a star are made from a record that names a file and a capacity. Custom,
// full and partitioned devices need more (see DiskLibCreateParam). The others can only be opened,
// or live on the hypervisor's volumes.
typedef uint32_t DiskLibCreateType;
constexpr DiskLibCreateType DISKLIB_CREATE_CUSTOM = 1;  // made of extents that the record lists
constexpr DiskLibCreateType DISKLIB_CREATE_MONOLITHIC_SPARSE = 2;  // * grows as it is written to
constexpr DiskLibCreateType DISKLIB_CREATE_MONOLITHIC_FLAT = 3;    // * has all its space
constexpr DiskLibCreateType DISKLIB_CREATE_LEGACY_SPARSE = 4;
constexpr DiskLibCreateType DISKLIB_CREATE_LEGACY_PLAIN = 5;
constexpr DiskLibCreateType DISKLIB_CREATE_LEGACY_SAFE_RAW = 6;
constexpr DiskLibCreateType DISKLIB_CREATE_TWOGB_SPARSE = 7;  // * the first in files of 2 GB
constexpr DiskLibCreateType DISKLIB_CREATE_TWOGB_FLAT = 8;    // * the second in files of 2 GB
constexpr DiskLibCreateType DISKLIB_CREATE_FULL_DEVICE = 9;   // a disk of the host
constexpr DiskLibCreateType DISKLIB_CREATE_PARTITIONED_DEVICE = 10;  // some of its partitions
constexpr DiskLibCreateType DISKLIB_CREATE_GARN = 11;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_SPARSE = 12;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_LEGACY = 13;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_LEGACY_SPARSE = 14;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_LEGACY_RDM = 15;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_RDM = 16;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_PASSTHROUGH_RDM = 17;
constexpr DiskLibCreateType DISKLIB_CREATE_GARN_RAW = 19;
constexpr DiskLibCreateType DISKLIB_CREATE_VPC_FLAT = 20;
constexpr DiskLibCreateType DISKLIB_CREATE_VPC_SPARSE = 21;
constexpr DiskLibCreateType DISKLIB_CREATE_STREAM_OPTIMIZED = 22;  // * compressed, written in order
constexpr DiskLibCreateType DISKLIB_CREATE_PARALLELS = 23;
constexpr DiskLibCreateType DISKLIB_CREATE_PLUGIN = 24;
constexpr DiskLibCreateType DISKLIB_CREATE_SE_SPARSE = 26;
constexpr DiskLibCreateType DISKLIB_CREATE_BREL_SPARSE = 27;
constexpr DiskLibCreateType DISKLIB_CREATE_VHDX = 28;
constexpr DiskLibCreateType DISKLIB_CREATE_INVALID = 29;  // behind the last

typedef uint32_t DiskLibAdapterType;
constexpr DiskLibAdapterType DISKLIB_ADAPTER_IDE = 1;
constexpr DiskLibAdapterType DISKLIB_ADAPTER_BUSLOGIC = 2;
constexpr DiskLibAdapterType DISKLIB_ADAPTER_LSILOGIC = 3;
constexpr DiskLibAdapterType DISKLIB_ADAPTER_LEGACY = 4;
constexpr DiskLibAdapterType DISKLIB_ADAPTER_NONE = 5;

// How the data of a new disk gets its space.
typedef uint32_t DiskLibAllocateType;
constexpr DiskLibAllocateType DISKLIB_ALLOCATE_NONE = 0;
constexpr DiskLibAllocateType DISKLIB_ALLOCATE_ON_DEMAND = 1;
constexpr DiskLibAllocateType DISKLIB_ALLOCATE_SCRUBBED = 3;  // zeroed on first use
constexpr DiskLibAllocateType DISKLIB_ALLOCATE_EAGER_ZEROED = 4;
constexpr DiskLibAllocateType DISKLIB_ALLOCATE_ZEROED = 5;

// What an existing data file has.
typedef int32_t DiskLibFileAllocationType;
constexpr DiskLibFileAllocationType DISKLIB_FILE_ALLOCATION_UNKNOWN = -1;
constexpr DiskLibFileAllocationType DISKLIB_FILE_ALLOCATION_ZEROED = 0;
constexpr DiskLibFileAllocationType DISKLIB_FILE_ALLOCATION_SCRUBBED = 1;
constexpr DiskLibFileAllocationType DISKLIB_FILE_ALLOCATION_THIN = 2;
constexpr DiskLibFileAllocationType DISKLIB_FILE_ALLOCATION_NFS_THIN = 3;

// How an open disk is going to be used, for DiskLib_SetPerformanceHint. The first two say when
// tables are written, the others whether requests wait for their end where they are made.
constexpr uint32_t DISKLIB_HINT_NORMAL = 0;
constexpr uint32_t DISKLIB_HINT_LONG_OPERATION = 1;
constexpr uint32_t DISKLIB_HINT_ASYNCHRONOUS = 2;
constexpr uint32_t DISKLIB_HINT_SYNCHRONOUS = 3;

extern "C" {

// Called once for an asynchronous call, on the thread that completes it: that may be the caller's
// own, before the call returns.
typedef void (*DiskLibCompletionCB)(void* clientData, DiskLibError error);
// The same with messages for the user, which may be NULL and are lent for the call.
typedef void (*DiskLibMessageCB)(void* clientData, MsgList* messages, DiskLibError error);
// FALSE asks the operation to stop. Both numbers are sectors.
typedef bool (*DiskLibProgressFunc)(void* clientData, uint64_t done, uint64_t total);

struct DiskLibOpenParam {
    const char* fileName;  // a descriptor's path, or the URI of an object
    DiskLibOpenFlags flags;
    uint32_t linkFlags;             // for every link of the chain
    KeySafeUserRing* cryptoParams;  // of an encrypted disk, else NULL
    const char* aioMgrName;         // NULL for the one in the options
    void* reserved;
    MsgList** msgList;  // gets what the disk's I/O filters tell the user; may be NULL
};

struct DiskLibGeometry {
    uint32_t cylinders;
    uint32_t heads;
    uint32_t sectors;
};

// What is known of a device, or of a disk that is looked at like one.
struct DiskLibDeviceFacts {
    uint64_t capacity;  // in bytes
    uint32_t sectorSize;
    uint32_t physicalSectorSize;
    DiskLibGeometry geometry;
    DiskLibGeometry biosGeometry;
    bool ide;
    PartitionList* tables;
};

struct DiskLibPartition {
    bool selected;   // the disk maps it
    uint64_t start;  // in sectors of 512 bytes, like the next
    uint64_t size;
    char* typeName;
    PartitionEntry* entry;  // of the tables
};

// The partitions of a device. Freed with DiskLib_FreePartitionList.
struct DiskLibPartitionList {
    char* devicePath;
    int32_t count;
    DiskLibPartition* partitions;  // in the order of the device
    DiskLibDeviceFacts facts;
};

// One pair for the disk database. Both texts stay the caller's.
struct DiskLibDBEntry {
    const char* key;
    const char* value;
};

struct DiskLibConvertContext;  // a conversion between its start and its end

struct DiskLibReparentParam {
    const char* child;
    const char* parent;
    KeySafeUserRing* ring;
    bool markNativeLinkedClone;
    bool preferNative;     // change the parent that the storage knows, if there is one
    bool updateContentID;  // take the new parent as it is, also with other contents
};

// Sectors to copy from one disk to another.
struct DiskLibCopyRange {
    uint64_t sourceStart;
    uint64_t numSectors;
    uint64_t destinationStart;
};

struct DiskLibUnmapInfo {
    uint8_t supported;
    uint64_t granularity;  // in bytes, like the next
    uint64_t alignment;
    uint8_t readsZeros;  // from unmapped sectors
};

// Sizes of what a link keeps in files, in bytes, added up over extents and links.
constexpr size_t DISKLIB_SIZE_LOGICAL = 0;
constexpr size_t DISKLIB_SIZE_ALLOCATED = 1;
constexpr size_t DISKLIB_SIZE_UNIQUE = 2;  // of the last, what no other disk shares
constexpr size_t DISKLIB_SIZE_IN_USE = 3;  // as the storage tells it; most leave it 0
struct DiskLibSizeInfo {
    uint64_t sizes[4];  // by the numbers above
    uint32_t flags;     // those that hold for all
    uint32_t delta;     // the low half of the unique size, before corrections
};
// For DiskLib_GetSizeEx: the size in use is wanted also where only the kernel knows it.
constexpr uint32_t DISKLIB_GET_SIZE_IN_USE = 0x1;

// For the chunks of DiskLib_GetAllocatedChunks: what a native snapshot has from its parent counts
// as its own.
constexpr uint32_t DISKLIB_CHUNKS_WITH_NATIVE_PARENT = 0x1;

// What DiskLib_GetInfo tells about an open disk; freed with DiskLib_FreeInfo. "Settable" fields may
// be changed (texts replaced by other malloc'ed ones) and written back with DiskLib_SetInfo. "The
// lowest" is the last link that was opened: the disk itself, or with OPEN_PARENT its base.
struct DiskLibInfo {
    uint64_t capacity;             // in sectors
    DiskLibCreateType createType;  // of the lowest; settable
    ObjExtParams* objParams;
    bool encodingExplicit;
    uint32_t encoding;
    char* parentFileNameHint;  // of the lowest; settable
    char** linkFileNames;      // `numLinks` of them, the disk itself first
    uint32_t CID;              // settable
    uint32_t parentCID;        // of the lowest; settable
    uint32_t keyID;
    int32_t numLinks;
    bool cidUnchanged;                    // nothing was written since the disk was made
    DiskLibPartitionList* partitionList;  // of a partitioned device
    char* devicePath;                     // of a raw or device disk
    uint8_t* rawDeviceInfo;               // 78 bytes, or NULL
    DiskLibOpenFlags openFlags;
    const CryptoCipher* cipher;  // NULL for a plain disk
    uint32_t extentDetail1;
    uint32_t extentDetail2;
    uint64_t extentDetail3;
    uint64_t extentDetail4;
    DiskLibFileAllocationType fileAllocType;
    uint32_t numIOs;
    uint32_t numMergedIOs;
    uint32_t numSplitIOs;
    bool encrypted;  // the descriptor itself
    bool hasKeySafe;
    uint32_t extentValue;    // the compression algorithm of a sparse disk
    char* nativeParentHint;  // of the lowest; settable
    char* digestFilename;
    char* digestType;
    char** ioFilters;
    uint32_t numIOFilters;
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
    uint64_t immutableLength;  // of the lowest; settable
    bool deletable;
    bool isNativeLinkedClone;
    uint32_t digestDetail;
    uint32_t nativeParentCID;         // of the lowest; settable
    DiskLibCreateType topCreateType;  // of the disk itself
    int32_t maxDescVersion;           // among the links
};

// The library's settings. DiskLib_Init gives them their defaults; a host changes them after that
// and before it opens disks. Texts stay the host's.
struct DiskLibMiscOptions {
    uint64_t zeroChunkSectors;     // written at a time into a new flat extent
    uint64_t spaceReserveSectors;  // wanted free beside what an operation needs
    uint64_t embeddedDescSectors;  // kept for the descriptor inside new sparse extents
    uint32_t numGTEsPerGT;
    uint32_t gtCacheSizeKB;
    const char* aioMgrName;
    const char* aioMgrDirectName;  // for OPEN_DIRECT; NULL: as above
    const char* tmpSuffix;
    bool objLockOnOpenLock;
    bool sparseRedundantGT;
    bool sparseCheckerDisabled;
    bool ignoreExtentAccess;
    int32_t ioTraceLevel;  // 0 to 5
    uint32_t sparseHintNormal[2];
    uint32_t sparseHintSequential[2];
    bool sparseAllocSwitch;
    uint32_t maxMergedGrains;
    uint32_t sparseAllocThreshold;
    int32_t copyChunkSectors;
    uint64_t moveDataChunk;
    const char* cipherName;
    const char* macName;
    uint32_t sparseMaxIOSectors;  // 0: no limit
    bool legacyIgnoreHoles;
    uint32_t capacityRoundSectors;
    bool sparseCheckOnClose;
    bool checkFileSizeSupport;
    uint32_t combineChunkSectors;
    uint64_t sparsePreallocSize;
    const char* sparsePreallocMode;
    uint64_t reserved1;
    // 0: new files are the owner's alone; 1: for everybody; 2: as a hint file. Any other value is a
    // DiskLibCreateObjFunc that creates the object itself.
    uintptr_t createObjMode;
    uint64_t flatExtendStep;
    uint32_t lockRetries;
    int32_t deflateLevel;
    uint64_t (*adjustOverheadMem)(int64_t amount);
    uint64_t reserved2;
};

extern DiskLibMiscOptions diskLibMiscOptions;
extern const DiskLibMiscOptions defaultDiskLibMiscOptions;
}
