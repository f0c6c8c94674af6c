// What the hypervisor's kernel is asked, and how: the numbers of its system calls, and the records
// that they and the ioctls of kernel.h take. All records are little-endian; unless a comment says
// otherwise sizes are in bytes and what isn't the kernel's answer is the question.
//
// Three subjects have headers of their own: the sys-info tree (kso/ksoKernelInt.h), filters
// (kernelFiltersInt.h) and virtual volumes (plox/ploxLibDeviceInt.h).
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/kernel.h"

enum KernelSyscallNumber : uint32_t {
    SYSCALL_GET_API_CHECKSUM = 1024,
    SYSCALL_START_PROGRAM = 1025,
    SYSCALL_GET_CPU_DESCRIPTION = 1029,
    SYSCALL_GET_CPU_SPEED = 1049,
    SYSCALL_GET_FIRMWARE_UUID = 1209,
    SYSCALL_MAP_DEVICE = 1211,  // to a small file: its path, the device's name, two ids, the mode
    SYSCALL_MAKE_NODE = 1212,   // below /garn/devices: the driver's name, and what that one wants
    SYSCALL_GET_MEMORY_SIZES = 1215,
    SYSCALL_GET_UPTIME = 1216,
    SYSCALL_GET_CPU_COUNT = 1221,
    // Ranges of pages for the heaps of filters.
    SYSCALL_PAGES_RESERVE = 16449,
    SYSCALL_PAGES_COMMIT = 16450,
    SYSCALL_PAGES_GIVE_BACK = 16451,
    SYSCALL_PAGES_RELEASE = 16452,
    // Descriptors that processes share.
    SYSCALL_CROSS_FD_CREATE = 16489,
    SYSCALL_CROSS_FD_SHARE = 16490,
    SYSCALL_CROSS_FD_TAKE = 16491,
    // Objects in persistent memory, by their UUIDs.
    SYSCALL_PMEM_CREATE = 16503,
    SYSCALL_PMEM_FINALIZE = 16504,
    SYSCALL_PMEM_RESIZE = 16505,
    SYSCALL_PMEM_REMOVE = 16507,
    SYSCALL_PMEM_EXISTS = 16509,
    SYSCALL_PMEM_GET_SIZES = 16510,
    SYSCALL_PMEM_GET_MAXIMUM_SIZE = 16511,
    SYSCALL_PMEM_GET_ALLOCATED = 16512,
    SYSCALL_PMEM_GET_DIFFERENCE = 16513,
    SYSCALL_WAIT_FOR_REAPING = 16630,
};

// --- Nodes of devices

// For SYSCALL_MAKE_NODE, when the driver is the one of delta disks: the links that the node shows
// as one disk. Those of other drivers have the same size and name.
struct [[gnu::packed]] KernelNodeLink {
    uint64_t fileID;
    uint64_t offset;
    uint32_t kind;
    uint64_t immutableLength;
};
struct [[gnu::packed]] KernelNodeRequest {
    char name[128];
    uint32_t reserved;
    KernelNodeLink links[256];  // the base first
    uint32_t numLinks;
    uint32_t reserved2;
    uint64_t capacity;
    uint64_t argument;  // these three for a node that shows the chain from one link on
    uint32_t linkOffset;
    uint8_t isFromLink;
    uint8_t readOnly;
    uint8_t reserved3;
};
static_assert(sizeof(KernelNodeLink) == 28);
static_assert(offsetof(KernelNodeRequest, links) == 132);
static_assert(offsetof(KernelNodeRequest, numLinks) == 7300);
static_assert(offsetof(KernelNodeRequest, isFromLink) == 7328);
static_assert(sizeof(KernelNodeRequest) == 7331);

// The driver of persistent memory.
struct [[gnu::packed]] KernelPmemNodeRequest {
    char name[128];
    uint32_t reserved;
    char object[128];
    uint8_t reserved2[7071];
};
static_assert(offsetof(KernelPmemNodeRequest, object) == 132);
static_assert(sizeof(KernelPmemNodeRequest) == sizeof(KernelNodeRequest));

// IOCTLCMD_GARN_DELTADISKS, for a node of delta disks.
enum KernelDeltaDiskOperation : uint32_t {
    KERNEL_DELTA_COMBINE = 1,
    KERNEL_DELTA_PRESERVE = 2,  // the name of the node
    KERNEL_DELTA_ALLOCATED_GRAINS = 4,
    KERNEL_DELTA_SIZE = 7,           // of a space-efficient sparse file, like the next
    KERNEL_DELTA_SHRINK_CANCEL = 8,  // ends a shrink that is running
};
struct [[gnu::packed]] KernelDeltaDiskRequest {
    KernelDeltaDiskOperation operation;
    union {
        uint8_t data[4096];  // also the answer: a bit for each grain, the lowest one first
        char name[4096];
        uint64_t size;  // answer
        struct [[gnu::packed]] {
            uint32_t level;     // the link whose grains go...
            uint32_t topLink;   // ...into this one
            uint64_t position;  // answer: where to go on, or all ones when it is done
            uint64_t moved;     // answer
        } combine;
        struct [[gnu::packed]] {
            uint64_t first;
            uint64_t count;
            uint32_t linkOffset;
        } grains;
    };
};
static_assert(offsetof(KernelDeltaDiskRequest, combine.position) == 12);
static_assert(offsetof(KernelDeltaDiskRequest, grains.linkOffset) == 20);
static_assert(sizeof(KernelDeltaDiskRequest) == 4100);

// --- Files

// IOCTLCMD_GARN_SET_FILE_LENGTH
constexpr uint32_t KERNEL_LENGTH_ALLOCATES = 0x400;
constexpr uint32_t KERNEL_LENGTH_ZEROES = 0x2000;
struct [[gnu::packed]] KernelFileLength {
    uint64_t length;
    uint32_t flags;
};
static_assert(sizeof(KernelFileLength) == 12);

// IOCTLCMD_GARN_SET_FILE_TYPE
enum KernelFileType : uint32_t {
    KERNEL_FILE_THIN = 1,
    KERNEL_FILE_ZEROED_THICK = 2,
    KERNEL_FILE_EAGER_ZEROED = 4,
};

// IOCTLCMD_GARN_CONVERT_ALLOCATION
struct [[gnu::packed]] KernelConversion {
    uint32_t mode;
    uint32_t sectorSize;
    uint64_t firstSector;
    uint32_t numSectors;
    uint32_t numConverted;  // answer
};
static_assert(sizeof(KernelConversion) == 24);

// IOCTLCMD_GARN_BLOCK_UNMAP
struct [[gnu::packed]] KernelUnmapRequest {
    uint64_t firstUnit;
    uint32_t numUnits;
    uint32_t unitSize;
    uint32_t numUnmapped;  // answer
    uint32_t reserved;
};
static_assert(sizeof(KernelUnmapRequest) == 24);

// The answer to IOCTLCMD_GARN_GET_UNMAP_GRANULARITY. Sizes are in blocks of the device but for the
// first.
struct [[gnu::packed]] KernelUnmapGranularity {
    uint32_t diskBlockSize;
    uint32_t maxUnmapLbaCount;
    uint32_t maxUnmapDescriptorCount;
    uint32_t optimalUnmapGranularity;
    uint32_t optimalUnmapGranAlignment;
    uint8_t isAlignmentValid;
    uint8_t thinProvisioned;
    uint8_t reserved[2];
    uint32_t readBack;
    uint32_t reserved2;
};
static_assert(offsetof(KernelUnmapGranularity, isAlignmentValid) == 20);
static_assert(sizeof(KernelUnmapGranularity) == 32);

// IOCTLCMD_GARN_GET_UNIQUE_BLOCKS
struct [[gnu::packed]] KernelUniqueBlocks {
    uint64_t otherFile;
    uint64_t offset;
    uint64_t left;
    uint32_t bytesPerBit;  // answer, like the next two
    uint32_t numBits;
    uint8_t bits[4104];  // the lowest one first
};
static_assert(sizeof(KernelUniqueBlocks) == 4136);

// IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT: where a piece of a file lies on the storage.
struct [[gnu::packed]] KernelPhysicalLayout {
    uint64_t offset;
    uint8_t mode;  // 1: pieces without storage are told apart
    // The answer, for the piece that begins at the offset.
    uint32_t place;
    uint8_t device[48];  // how it is named depends on the place
    uint32_t logicalUnit;
    uint8_t reserved[112];
    uint64_t physicalOffset;
    uint64_t length;
    uint8_t isHole;
};
static_assert(offsetof(KernelPhysicalLayout, logicalUnit) == 61);
static_assert(offsetof(KernelPhysicalLayout, physicalOffset) == 177);
static_assert(sizeof(KernelPhysicalLayout) == 194);

// IOCTLCMD_GARN_CHANGE_LAYOUT_1 and 2
struct [[gnu::packed]] KernelLayoutChange {
    uint64_t first;
    uint64_t second;
    uint8_t value;
    uint32_t result;  // answer
};
static_assert(sizeof(KernelLayoutChange) == 21);

// IOCTLCMD_GARN_MOVEDATA
struct [[gnu::packed]] KernelMoveData {
    uint64_t source;
    uint64_t destination;
    uint32_t flags;
    uint32_t reserved;
    uint32_t option;
    uint32_t numEntries;
    uint32_t entriesDone;  // answer, like the next
    uint64_t bytesMoved;
    struct [[gnu::packed]] {
        uint64_t length;
        uint64_t sourceOffset;
        uint64_t destinationOffset;
    } entries[168];
    uint8_t rest[20];
};
static_assert(offsetof(KernelMoveData, entries) == 44);
static_assert(sizeof(KernelMoveData) == 4096);

// --- Files by their name in a folder, which is the one that is asked

// IOCTLCMD_GARN_QUERY_VIRTUALDISK
struct [[gnu::packed]] KernelVirtualDiskQuery {
    char name[128];
    uint32_t allocType;  // answer
};
static_assert(sizeof(KernelVirtualDiskQuery) == 132);

// IOCTLCMD_GARN_QUERY_RAW_DISK
struct [[gnu::packed]] KernelRawDiskQuery {
    uint8_t deviceInfo[78];  // answer, like the next
    char deviceID[128];
    char name[128];
};
static_assert(sizeof(KernelRawDiskQuery) == 334);
