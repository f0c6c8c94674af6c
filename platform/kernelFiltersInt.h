// What the library and the filters inside the hypervisor's kernel tell each other. All records are
// little-endian.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// --- A disk's filters in the kernel. For each such disk the kernel makes a node, which shows the
// disk's file behind the filters, and which takes IOCTLCMD_GARN_FILTERS with one of these requests.

enum KernelFilterRequestType : uint32_t {
    KERNEL_FILTER_ATTACH = 1,
    KERNEL_FILTER_DETACH = 2,  // the payload is the filter's handle
    KERNEL_FILTER_NOTIFY = 3,
    KERNEL_FILTER_CONTROL = 4,
    KERNEL_FILTER_SET_FILE = 5,  // the payload is the number of the file behind the node
    KERNEL_FILTER_SET_SIZE = 6,  // the payload is that file's size
};
struct __attribute__((packed)) KernelFilterRequest {
    KernelFilterRequestType type;
    void* payload;
    uint32_t size;
};
static_assert(sizeof(KernelFilterRequest) == 16);

constexpr uint32_t KERNEL_FILTER_READ_ONLY = 0x2;
constexpr uint32_t KERNEL_FILTER_SHARED = 0x4;  // several hosts write
struct __attribute__((packed)) KernelFilterAttach {
    char name[33];
    uint32_t flags;
    uint64_t argument;
    uint32_t handle;  // the answer; never 0
};
static_assert(sizeof(KernelFilterAttach) == 49);

enum KernelFilterEvent : uint32_t {
    KERNEL_FILTER_STUN = 1,
    KERNEL_FILTER_UNSTUN = 2,
    KERNEL_FILTER_SIDECAR = 3,  // the value is its new handle
};
struct __attribute__((packed)) KernelFilterNotify {
    uint32_t handle;  // 0: the whole disk
    uint64_t value;
    KernelFilterEvent event;
};
static_assert(sizeof(KernelFilterNotify) == 16);

constexpr uint32_t KERNEL_FILTER_MAX_CONTROL = 0x100000;
struct __attribute__((packed)) KernelFilterControl {
    uint32_t handle;
    void* data;
    uint32_t size;
};
static_assert(sizeof(KernelFilterControl) == 16);

// --- The module "FiltMod", one of these filters. It hands the disk's requests to filters outside
// of the kernel, and takes them back: those that go on, and those that are done.

enum KernelFilterModuleCall : uint32_t {
    KERNEL_FILTMOD_ATTACH = 16441,
    KERNEL_FILTMOD_RELEASE = 16442,  // MLB_BUSY while requests are outside
    KERNEL_FILTMOD_JOIN = 16443,     // from here on the kernel calls the handlers
    KERNEL_FILTMOD_SERVE = 16444,    // lends the kernel the calling thread
    KERNEL_FILTMOD_WAKE = 16445,
    KERNEL_FILTMOD_SUBMIT = 16446,  // a request for which the ring has no room
    KERNEL_FILTMOD_ABORT = 16447,
    KERNEL_FILTMOD_MAP = 16448,  // to which adapter of the virtual machine the disk belongs
    KERNEL_FILTMOD_RUN = 16453,
    KERNEL_FILTMOD_RETURN = 0x7FFFCA11,  // ends every function that the kernel calls
};
constexpr uint32_t KERNEL_FILTMOD_VERSION = 4;  // older ones need a thread to be lent

// Requests have a number below this one, and a place each of the size in the kernel's table.
constexpr uint32_t KERNEL_FILTMOD_REQUESTS = 6144;
constexpr uint32_t KERNEL_FILTMOD_REQUEST_SIZE = 1384;

// Whose turn an entry of a ring is. The state is written last.
enum KernelRingState : uint8_t {
    KERNEL_RING_TAKEN = 1,   // what the kernel posted
    KERNEL_RING_FILLED = 3,  // for the kernel
    KERNEL_RING_FREE = 4,    // for the library to fill
    KERNEL_RING_POSTED = 5,  // for the library to take
};
struct KernelRingEntry {
    uint8_t state;
    uint8_t spare;
    uint16_t request;
};
static_assert(sizeof(KernelRingEntry) == 4);
struct KernelCompletionEntry {
    uint8_t state;
    uint8_t spare;
    uint16_t request;
    uint32_t status;
};
static_assert(sizeof(KernelCompletionEntry) == 8);
struct __attribute__((packed)) KernelDoneEntry {
    uint8_t state;
    uint8_t spare;
    uint16_t request;
    uint64_t bytes;
    uint32_t status;
};
static_assert(sizeof(KernelDoneEntry) == 16);

template <typename Entry>
struct KernelRing {
    Entry* entries;
    uint32_t count;
};
// The places of the library in the rings, each on a cache line of its own.
struct KernelRingPlaces {
    alignas(64) std::atomic<uint32_t> posted;
    alignas(64) std::atomic<uint32_t> issued;
    alignas(64) std::atomic<uint32_t> completed;
    alignas(64) std::atomic<uint32_t> done;
};
struct KernelFilterRegion {
    uint64_t spare1;
    KernelRingPlaces* places;
    uint8_t* requests;
    uint64_t spare2;
    KernelRing<KernelRingEntry> posted;  // new requests
    KernelRing<KernelRingEntry> issued;  // they passed the filters on their way down
    KernelRing<KernelCompletionEntry> completed;
    KernelRing<KernelDoneEntry> done;  // they passed the filters on their way up
};
static_assert(sizeof(KernelFilterRegion) == 96);

// Requests of the filters' own. The lower half of the control word counts the free entries, the
// upper one is the place of the next. An entry is claimed before it is filled, the address last.
struct KernelSubmissionRing {
    static constexpr uint32_t numEntries = 255;
    struct Entry {
        std::atomic<uint64_t> request;
        uint32_t size;
        uint32_t spare;
    };
    std::atomic<uint32_t> control;
    uint32_t spare[3];
    Entry entries[numEntries];
};
// Those that the kernel is done with.
struct KernelCompletionBatch {
    struct Entry {
        uint64_t request;
        uint32_t status;
        uint32_t spare;
    };
    std::atomic<uint32_t> count;
    uint32_t spare[3];
    Entry entries[];
};

enum KernelUpcallKind : uint32_t {
    KERNEL_UPCALL_STUN = 1,
    KERNEL_UPCALL_UNSTUN = 2,
    KERNEL_UPCALL_ABORT = 3,  // the argument is the request's number; the result 1: aborted
    KERNEL_UPCALL_RESET = 4,
    KERNEL_UPCALL_DELETE_BLOCKS = 5,
    KERNEL_UPCALL_DELETED_BLOCKS = 6,  // the result is what became of it
    KERNEL_UPCALL_SPAN = 9,
};
struct KernelUpcall {
    KernelUpcallKind kind;
    uint32_t spare;
    uint64_t argument;
    uint32_t result;
};

// What the kernel tells its users of the filters, by their classes. It switches the times on.
struct KernelFilterStatistics {
    static constexpr uint32_t numClasses = 10;
    struct __attribute__((packed)) Ticks {
        uint64_t value;
    };
    struct __attribute__((packed)) Slot {  // for a request that is measured now
        uint64_t start;                    // 0: none
        uint32_t filterClass;
    };
    alignas(8) uint8_t histograms[numClasses + 1][2][120];  // of the ways down and up
    uint8_t measures;
    uint32_t openClasses;  // a bit for each
    uint32_t numSlots;
    uint32_t errors[numClasses];
    Ticks ticks[numClasses];
    Slot slots[];
};
static_assert(offsetof(KernelFilterStatistics, measures) == 2640);
static_assert(offsetof(KernelFilterStatistics, openClasses) == 2644);
static_assert(offsetof(KernelFilterStatistics, errors) == 2652);
static_assert(offsetof(KernelFilterStatistics, ticks) == 2692);
static_assert(offsetof(KernelFilterStatistics, slots) == 2772);

// What the kernel gives for an attachment, beside the region.
struct KernelFilterAreas {
    KernelUpcall* upcall;
    KernelFilterStatistics* statistics;
    void* states;  // one of the library's for each request, of the size that it named
    KernelSubmissionRing* submissions;
    KernelCompletionBatch* batch;
};

// A thread that sleeps sets the flag; who clears it wakes the thread.
struct KernelWakeEntry {
    uint32_t id;
    std::atomic<uint32_t> isAsleep;
};
