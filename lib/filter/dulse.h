// What an I/O filter and this library know of each other: the contract with every filter plug-in.
//
// A filter is a shared library "libdulse-disk-NAME.so" (or "libNAME.so") below the product's
// plug-in folder. It exports "NAME_DulseInitDiskFilter", a PluginLdrEntryFn (system/pluginLdr.h),
// and answers questions for DULSE_FILTER_INFO_INTERFACE with its information block. In return it
// asks for the tables of services below. All records are little-endian, with 64-bit pointers; a new
// version of a table is a new name, and an old name never changes.
//
// Operations run on whatever thread needs them. "Deferred" means: the answer is DULSE_ASYNC, and
// the filter calls the completion function that it was given later, from any thread, once.
#pragma once

#include <cstddef>
#include <cstdint>

#include "system/pluginLdr.h"

enum DulseStatus : uint32_t {
    DULSE_SUCCESS = 0,
    DULSE_FAILURE = 1,
    DULSE_NO_MEMORY = 2,
    DULSE_BAD_PARAM = 3,
    DULSE_ASYNC = 4,  // deferred
    DULSE_NO_IO = 5,
    DULSE_READ_ONLY = 6,
    DULSE_NO_SPACE = 7,
    DULSE_OUT_OF_RANGE = 8,
    DULSE_INVALID_DISK = 9,
    DULSE_NOT_SUPPORTED = 10,
    DULSE_NOT_FOUND = 11,
    DULSE_NO_RESOURCES = 12,
    DULSE_SIDECAR_LIMIT = 13,
    DULSE_CANCELLED = 14,
    DULSE_IO_ABORTED = 15,
    DULSE_ALREADY_EXISTS = 16,
    DULSE_MISALIGNED = 17,
    DULSE_BUSY = 18,
    DULSE_NO_CONNECTION = 19,
    DULSE_PERM_DEV_LOSS = 20,
    DULSE_LIMIT_EXCEEDED = 21,
    DULSE_IO_ERROR = 22,
    DULSE_RETRY = 23,
    DULSE_INVALID_ADDRESS = 24,
    DULSE_NO_ACCESS = 25,
    DULSE_SCSI_RESERVATION_CONFLICT = 26,
    DULSE_TIMEOUT = 27,
    DULSE_SYSTEM_ERROR = 28,
    DULSE_FILTER_FAILURE = 29,
    DULSE_INVALID_FILTER_NAME = 30,
    DULSE_UNSUPPORTED_POLICY = 31,
    DULSE_PLUGIN_ERROR = 32,
    DULSE_STUN_REQUIRED = 33,
};
constexpr uint32_t DULSE_NUM_STATUSES = 34;

// What the library hands out and filters only hand back.
struct FiltLibDiskFilter;  // the filter on one disk
struct FiltLibContext;     // the filters of one disk
struct DiskLibHandleInt;   // an open disk
struct Heap;
struct FiltLibSidecar;
struct FiltLibDiskScan;
struct WorkerGroup;
struct FiltLibAioContext;

typedef DulseStatus (*DULSE_ProgressFn)(FiltLibDiskFilter* filter, uint32_t percent);
typedef DulseStatus (*DULSE_CompletionFn)(FiltLibDiskFilter* filter, DulseStatus status);

// The filter

// Lists end with NULL. Those that a filter gets are the library's, and last as long as the call.
struct DULSE_DiskProperty {
    char* key;
    char* value;
};

enum DULSE_DiskOpenFlags : uint8_t {
    DULSE_OPEN_NO_IO = 0x01,
    DULSE_OPEN_READ_ONLY = 0x02,
    DULSE_OPEN_CREATING = 0x04,
    DULSE_OPEN_SHARED = 0x08,  // several hosts write
    DULSE_OPEN_SYNC = 0x10,    // each write must last when it is reported
};

// The disk, for filters of interface 1.0...
struct DULSE_DiskOpenParamsV1 {
    uint64_t capacity;  // in bytes
    uint32_t numLinks;
    const char* const* linkNames;  // the disk itself first
    uint8_t flags;                 // DULSE_DiskOpenFlags
    uint8_t diskKind;              // how its file has its space: 1 all zeroed, 2 zeroed on first
                                   // use, 3 and 4 on demand; 0: it isn't known
};
// ... and for later ones, which find the older form behind the newer.
struct DULSE_DiskOpenParams {
    uint64_t capacity;
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
    uint32_t numLinks;
    const char* const* linkNames;
    uint8_t flags;
    uint8_t diskKind;
    DULSE_DiskOpenParamsV1 v1;
};

// The functions are there only when the filter may defer its answer.
struct DULSE_DiskDetachParams {
    uint64_t deleting;  // 1: the disk goes
    DULSE_ProgressFn progress;
    DULSE_CompletionFn completion;
};

enum DULSE_EnvironmentKind : uint32_t {
    DULSE_ENVIRONMENT_CLEARTEXT = 1,  // do filters above see the disk's data in the clear?
    DULSE_ENVIRONMENT_SNAPSHOTS = 2,  // may the properties change on a disk with snapshots?
};
struct DULSE_EnvironmentQuestion {
    uint32_t kind;
    uint64_t zero;
};
struct DULSE_DiskEnvironment {
    const DULSE_EnvironmentQuestion* question;
    uint64_t zero;
    DULSE_EnvironmentQuestion descriptor;
    uint8_t answer;  // 1: yes
};

// In bytes. What a filter takes of memory at most.
struct DULSE_DiskRequirements {
    int64_t perMB;  // for each MiB of the disk's capacity
    int64_t perIO;  // for each outstanding request
    int64_t fixed;
    int64_t global;  // for all disks together
};

enum DULSE_SnapshotPhase : uint32_t {
    DULSE_SNAPSHOT_PREPARE = 1,
    DULSE_SNAPSHOT_TAKEN = 2,
    DULSE_SNAPSHOT_FAILED = 3,
};
struct DULSE_DiskSnapshotParams {
    uint32_t phase;
    uint32_t zero1;
    DULSE_ProgressFn progress;
    DULSE_CompletionFn completion;  // NULL: no deferred answer
    uint32_t type;                  // of the snapshot that was taken, 0 to 7
    uint32_t zero2;
};

struct DULSE_DiskGrowParams {
    uint64_t capacity;  // in bytes
    DULSE_ProgressFn progress;
};

struct DULSE_DiskCloneParams {
    DULSE_ProgressFn progress;
    uint32_t phase;  // 1, then 2 on the open disk
    uint32_t reserved;
};

struct DULSE_DiskMigrationParams {
    uint32_t event;  // 1: prepare, 2: it failed
    uint32_t type;
    uint32_t destinationKind;
    uint8_t destination[16];
    uint32_t zero;
    DULSE_ProgressFn progress;
    DULSE_CompletionFn completion;
};

struct DULSE_DiskStunParams {
    uint64_t failureAllowed;
    DULSE_ProgressFn progress;  // may be NULL
};

struct DULSE_DiskPrivateOpParams {
    void* buffer;
    uint64_t size;
    DULSE_ProgressFn progress;
    DULSE_CompletionFn completion;  // NULL: no deferred answer
};

// One request. The vectors follow the record.
struct DULSE_IOVector {
    void* data;
    uint64_t length;
};
enum DULSE_DiskIOFlags : uint8_t {
    DULSE_IO_WRITE = 0x02,
};
struct DULSE_DiskIO {
    uint64_t producer;  // belongs to whoever made the request
    uint8_t flags;
    uint8_t spare[3];
    uint32_t numVectors;
    uint64_t offset;  // on the disk, in bytes
    DULSE_IOVector vectors[0];
};

// A question for what is used of the disk, or has changed. Filters may move it before the disk is
// asked, and change the answer afterwards.
struct DULSE_DiskExtentQuery {
    uint64_t queryOffset;
    uint64_t offset;
    uint64_t length;
    uint8_t topLink;  // whether the disk's own link is asked
};

// Attaching, opening, closing and detaching is never deferred, and neither are the properties.
struct DULSE_DiskFilterOps {
    DulseStatus (*diskAttach)(FiltLibDiskFilter* filter, DULSE_DiskProperty* const* properties,
                              const DULSE_DiskOpenParams* disk);
    DulseStatus (*diskDetach)(FiltLibDiskFilter* filter, const DULSE_DiskDetachParams* params);
    DulseStatus (*diskOpen)(FiltLibDiskFilter* filter, const DULSE_DiskOpenParams* disk);
    DulseStatus (*diskClose)(FiltLibDiskFilter* filter);
    DulseStatus (*diskRelease)(FiltLibDiskFilter* filter);  // lets go of a disk that others want
    DulseStatus (*diskPropertiesSet)(FiltLibDiskFilter* filter,
                                     DULSE_DiskProperty* const* properties);
    void (*diskPropertiesGet)(FiltLibDiskFilter* filter, DULSE_DiskProperty*** properties);
    void (*diskPropertiesFree)(FiltLibDiskFilter* filter, DULSE_DiskProperty** properties);
    // `filter` is NULL when the disk doesn't have the filter.
    DulseStatus (*diskPropertiesValid)(FiltLibDiskFilter* filter,
                                       DULSE_DiskProperty* const* properties);
    DulseStatus (*diskEnvironmentValid)(FiltLibDiskFilter* filter,
                                        DULSE_DiskProperty* const* properties,
                                        DULSE_DiskEnvironment* environment);
    DulseStatus (*diskRequirements)(DULSE_DiskRequirements* requirements);
    DulseStatus (*diskSnapshot)(FiltLibDiskFilter* filter, const DULSE_DiskSnapshotParams* params);
    DulseStatus (*diskCollapse)(FiltLibDiskFilter* filter, void* unused);
    DulseStatus (*diskGrow)(FiltLibDiskFilter* filter, const DULSE_DiskGrowParams* params);
    DulseStatus (*diskClone)(FiltLibDiskFilter* filter, const DULSE_DiskCloneParams* params);
    DulseStatus (*diskVmMigration)(FiltLibDiskFilter* filter,
                                   const DULSE_DiskMigrationParams* params);
    // Deferred: the filter has the request and passes it on or completes it later. Every other
    // answer lets it pass, errors too: a filter that fails a request completes it and defers.
    DulseStatus (*diskIOStart)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    DulseStatus (*diskIOAbort)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    void (*diskIOsReset)(FiltLibDiskFilter* filter, uint64_t argument);
    DulseStatus (*diskStun)(FiltLibDiskFilter* filter, const DULSE_DiskStunParams* params);
    void (*diskUnstun)(FiltLibDiskFilter* filter);
    DulseStatus (*diskDeleteBlocksPrepare)(FiltLibDiskFilter* filter, uint64_t argument);
    void (*diskDeletedBlocks)(FiltLibDiskFilter* filter, uint64_t argument, DulseStatus status);
    DulseStatus (*diskExtentGetPre)(FiltLibDiskFilter* filter, DULSE_DiskExtentQuery* query);
    DulseStatus (*diskExtentGetPost)(FiltLibDiskFilter* filter, DULSE_DiskExtentQuery* query);
    DulseStatus (*diskPrivateOp)(FiltLibDiskFilter* filter,
                                 const DULSE_DiskPrivateOpParams* params);  // since 2.5
};
constexpr size_t DULSE_NUM_FILTER_OPS_V2 = 25;  // the last one is missing in 2.0

// Interface 1.0: without diskEnvironmentValid and diskPrivateOp.
struct DULSE_DiskFilterOpsV1 {
    DulseStatus (*diskAttach)(FiltLibDiskFilter* filter, DULSE_DiskProperty* const* properties,
                              const DULSE_DiskOpenParamsV1* disk);
    decltype(DULSE_DiskFilterOps::diskDetach) diskDetach;
    DulseStatus (*diskOpen)(FiltLibDiskFilter* filter, const DULSE_DiskOpenParamsV1* disk);
    decltype(DULSE_DiskFilterOps::diskClose) diskClose;
    decltype(DULSE_DiskFilterOps::diskRelease) diskRelease;
    decltype(DULSE_DiskFilterOps::diskPropertiesSet) diskPropertiesSet;
    decltype(DULSE_DiskFilterOps::diskPropertiesGet) diskPropertiesGet;
    decltype(DULSE_DiskFilterOps::diskPropertiesFree) diskPropertiesFree;
    decltype(DULSE_DiskFilterOps::diskPropertiesValid) diskPropertiesValid;
    decltype(DULSE_DiskFilterOps::diskRequirements) diskRequirements;
    decltype(DULSE_DiskFilterOps::diskSnapshot) diskSnapshot;
    decltype(DULSE_DiskFilterOps::diskCollapse) diskCollapse;
    decltype(DULSE_DiskFilterOps::diskGrow) diskGrow;
    decltype(DULSE_DiskFilterOps::diskClone) diskClone;
    decltype(DULSE_DiskFilterOps::diskVmMigration) diskVmMigration;
    decltype(DULSE_DiskFilterOps::diskIOStart) diskIOStart;
    decltype(DULSE_DiskFilterOps::diskIOAbort) diskIOAbort;
    decltype(DULSE_DiskFilterOps::diskIOsReset) diskIOsReset;
    decltype(DULSE_DiskFilterOps::diskStun) diskStun;
    decltype(DULSE_DiskFilterOps::diskUnstun) diskUnstun;
    decltype(DULSE_DiskFilterOps::diskDeleteBlocksPrepare) diskDeleteBlocksPrepare;
    decltype(DULSE_DiskFilterOps::diskDeletedBlocks) diskDeletedBlocks;
    decltype(DULSE_DiskFilterOps::diskExtentGetPre) diskExtentGetPre;
    decltype(DULSE_DiskFilterOps::diskExtentGetPost) diskExtentGetPost;
};

// Which operations a filter must have is in filter/filterPlugin.cpp.
struct DULSE_DiskFilterInfo {
    const char* name;
    const char* vendor;
    const char* version;
    const char* filterClass;  // "dataProvider", "inspection", "dataCapture", "replication",
                              // "compression", "encryption", "cache" or "datastoreIoControl"
    const void* ops;          // DULSE_DiskFilterOps, or DULSE_DiskFilterOpsV1
};
// The versions are "1.0", "2.0", "2.5", "2.7", "2.8" and "2.9"; the newest that a filter answers is
// used.
#define DULSE_FILTER_INFO_INTERFACE(version) \
    PLUGIN_INTERFACE("plugin.iofilter.disk.filterInfo", version)

// Services for filters: disks

// Runs when the request comes back up to the filter. Deferred: the filter completes it again later.
typedef DulseStatus (*DULSE_IOCompletionFn)(FiltLibDiskFilter* filter, DULSE_DiskIO* request,
                                            void* data, DulseStatus status);

enum DULSE_DiskType : uint32_t {
    DULSE_DISK_THICK = 0,
    DULSE_DISK_THIN = 1,
    DULSE_DISK_ZEROED_THICK = 2,
};

struct DULSE_DiskApiV1 {
    uint32_t (*GetMaxOutstandingIOs)(void);
    DulseStatus (*CreateDisk)(const char* path, uint32_t type, uint64_t capacity,
                              const char* filterName, DULSE_DiskProperty* const* properties);
    // DULSE_OPEN_NO_IO, _READ_ONLY and _SHARED. A disk that a filter opens read-only from inside an
    // operation is open for it.
    DulseStatus (*OpenDisk)(const char* path, uint32_t flags, DiskLibHandleInt** disk);
    DulseStatus (*CloseDisk)(DiskLibHandleInt* disk);
    // Of requests that the filter has.
    void (*PassOn)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    void (*Complete)(FiltLibDiskFilter* filter, DULSE_DiskIO* request, DulseStatus status);
    DulseStatus (*SetDirty)(FiltLibDiskFilter* filter, bool dirty);  // while it opens or closes
    void* (*GetPrivateData)(FiltLibDiskFilter* filter);
    void (*SetPrivateData)(FiltLibDiskFilter* filter, void* data);
    void (*SetCompletion)(FiltLibDiskFilter* filter, DULSE_DiskIO* request,
                          DULSE_IOCompletionFn function, void* data);
    // Sidecars: files that go with the disk. Keys are 1 to 5; sizes, offsets and buffers are
    // multiples of 4096.
    DulseStatus (*CreateSidecar)(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                 FiltLibSidecar** sidecar);
    DulseStatus (*DeleteSidecar)(FiltLibDiskFilter* filter, uint32_t key);
    DulseStatus (*OpenSidecar)(FiltLibDiskFilter* filter, uint32_t key, FiltLibSidecar** sidecar);
    DulseStatus (*CloseSidecar)(FiltLibSidecar* sidecar);
    DulseStatus (*ReadSidecar)(FiltLibSidecar* sidecar, void* buffer, uint64_t length,
                               uint64_t offset);
    DulseStatus (*WriteSidecar)(FiltLibSidecar* sidecar, const void* buffer, uint64_t length,
                                uint64_t offset);
    DulseStatus (*GetSidecarSize)(FiltLibSidecar* sidecar, uint64_t* size);
    DulseStatus (*SetSidecarSize)(FiltLibSidecar* sidecar, uint64_t size);
    // Requests of the filter's own, which the filters below it see.
    DulseStatus (*AllocIO)(FiltLibDiskFilter* filter, Heap* heap, uint32_t numVectors,
                           DULSE_DiskIO** request);
    DulseStatus (*AllocIOWithBuffers)(FiltLibDiskFilter* filter, Heap* heap,
                                      const DULSE_DiskIO* like, DULSE_DiskIO** request);
    void (*HoldAndPassOn)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    DulseStatus (*AbortBelow)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    void (*Release)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    // What is used: of the disk's own link, or of the whole chain.
    DulseStatus (*BeginScan)(FiltLibDiskFilter* filter, Heap* heap, FiltLibDiskScan** scan);
    DulseStatus (*NextChangedExtent)(FiltLibDiskScan* scan, uint64_t* offset, uint64_t* length);
    DulseStatus (*NextUsedExtent)(FiltLibDiskScan* scan, uint64_t* offset, uint64_t* length);
    void (*EndScan)(FiltLibDiskScan* scan);
    DulseStatus (*GetDiskUUID)(FiltLibDiskFilter* filter, uint8_t uuid[16]);
    DulseStatus (*GetDiskAdapter)(FiltLibDiskFilter* filter, uint32_t* kind);
};
#define DULSE_DISK_API_V1 PLUGIN_INTERFACE("plugin.iofilter.disk.api", "1.0")

// Later tables hold only what is new; what is empty is reserved.
struct DULSE_DiskInfo {
    uint64_t capacity;
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
};
struct DULSE_DiskApiV2 {
    void* reserved1[3];
    // Of a disk that is open for a filter.
    DulseStatus (*GetOpener)(DiskLibHandleInt* disk, FiltLibDiskFilter** opener);
    FiltLibContext* (*GetDiskInfo)(DiskLibHandleInt* disk, DULSE_DiskInfo* info);
    void* reserved2[26];
    uint64_t (*GetScanSize)(void);  // that a scan takes of a heap
};
#define DULSE_DISK_API_V2 PLUGIN_INTERFACE("plugin.iofilter.disk.api", "2.0")

struct DULSE_DiskApiV25 {
    void* reserved1[25];
    // Lets a request of the filter's own that was held and has come back be passed on once more.
    void (*Rearm)(FiltLibDiskFilter* filter, DULSE_DiskIO* request);
    void* reserved2[7];
};
#define DULSE_DISK_API_V25 PLUGIN_INTERFACE("plugin.iofilter.disk.api", "2.5")

struct DULSE_DiskApiReserved {
    void* reserved[33];
};
#define DULSE_DISK_API_V26 PLUGIN_INTERFACE("plugin.iofilter.disk.api", "2.6")
#define DULSE_DISK_API_V27 PLUGIN_INTERFACE("plugin.iofilter.disk.api", "2.7")

// Services for filters: memory, time and work

// A heap is the filter's, and all of its heaps together stay below its requirements.
struct HeapRequest;
struct DULSE_HeapApiV1 {
    // All ones: no heap can hold so much.
    uint64_t (*GetHeapSize)(const HeapRequest* requests, uint32_t count);
    DulseStatus (*CreateHeap)(uint64_t size, Heap** heap);
    void (*DestroyHeap)(Heap* heap);
    void* (*Allocate)(Heap* heap, uint64_t size, uint64_t caller);
    void* (*AllocateAligned)(Heap* heap, uint64_t size, uint64_t alignment, uint64_t caller);
    void (*Free)(Heap* heap, void* block);
};
#define DULSE_HEAP_API_V1 PLUGIN_INTERFACE("plugin.iofilter.heap.api", "1.0")

struct DULSE_HeapApiV2 {
    void* reserved1[2];
    DulseStatus (*CreateGlobalHeap)(uint64_t size, Heap** heap);  // for all disks of the filter
    void* reserved2[4];
};
#define DULSE_HEAP_API_V2 PLUGIN_INTERFACE("plugin.iofilter.heap.api", "2.0")

enum DULSE_PollEvent : uint32_t {
    DULSE_POLL_READ = 2,
    DULSE_POLL_WRITE = 4,
};
typedef uint64_t DULSE_PollHandle;  // 0: none

// Callbacks run on the host's poll loop until they are removed, or the plug-in is unloaded.
struct DULSE_PollApiV1 {
    DulseStatus (*Add)(int32_t descriptor, uint32_t event, void (*function)(void* data), void* data,
                       DULSE_PollHandle* handle);
    DulseStatus (*Remove)(DULSE_PollHandle handle);
};
#define DULSE_POLL_API_V1 PLUGIN_INTERFACE("plugin.iofilter.poll.api", "1.0")

struct DULSE_TimerApiV1 {
    DulseStatus (*Add)(uint64_t microseconds, void (*function)(void* data), void* data,
                       DULSE_PollHandle* handle);  // again and again
    DulseStatus (*Remove)(DULSE_PollHandle handle);
};
#define DULSE_TIMER_API_V1 PLUGIN_INTERFACE("plugin.iofilter.timer.api", "1.0")

struct DULSE_WorkApiV1 {
    WorkerGroup* (*AllocateGroup)(uint32_t maxThreads);
    void (*FreeGroup)(WorkerGroup* group);  // waits for its work
    bool (*WaitForGroup)(WorkerGroup* group);
    DulseStatus (*Queue)(WorkerGroup* group, void (*function)(void* data), void* data);
};
#define DULSE_WORK_API_V1 PLUGIN_INTERFACE("plugin.iofilter.work.api", "1.0")

// Services for filters: files and devices

enum DULSE_AioOperation : uint32_t {
    DULSE_AIO_READ = 0,
    DULSE_AIO_WRITE = 1,
    DULSE_AIO_READV = 2,
    DULSE_AIO_WRITEV = 3,
};
struct __attribute__((packed)) DULSE_AioRequest {
    uint8_t kernel[64];  // the service's own
    uint32_t operation;
    int32_t descriptor;
    uint64_t offset;
    uint64_t length;  // or the number of vectors
    void* buffer;     // or the vectors, as struct iovec
    uint32_t flags;   // of preadv2 and pwritev2; all ones for none
    uint32_t bytes;   // the service's own, too
    void (*completion)(void* data, DulseStatus status);
    void* data;
};
static_assert(sizeof(DULSE_AioRequest) == 120);

constexpr uint32_t DULSE_AIO_OWN_EVENTFD = 0x1;  // the caller watches it, and calls Deliver
struct DULSE_AioParams {
    Heap* heap;
    uint32_t flags;
    int32_t eventfd;
};
struct DULSE_AioApiV1 {
    uint64_t (*GetContextSize)(void);  // that a context takes of a heap
    DulseStatus (*Create)(const DULSE_AioParams* params, FiltLibAioContext** context);
    void (*Destroy)(FiltLibAioContext* context);
    // Without `submitted` all are submitted, whatever it takes.
    DulseStatus (*Submit)(FiltLibAioContext* context, DULSE_AioRequest** requests, uint32_t count,
                          uint32_t* submitted);
    DulseStatus (*Cancel)(FiltLibAioContext* context, DULSE_AioRequest* request,
                          DulseStatus* status);
    void (*Deliver)(FiltLibAioContext* context, uint64_t count);
};
#define DULSE_AIO_API_V1 PLUGIN_INTERFACE("plugin.iofilter.aio.api", "1.0")

// Descriptors that processes share, by the hypervisor's kernel.
struct DULSE_CrossFdApiV1 {
    DulseStatus (*Create)(uint64_t first, uint64_t second, uint64_t third);
    DulseStatus (*Share)(uint64_t first, uint64_t second, uint64_t third);
    DulseStatus (*Take)(uint64_t first, uint64_t second, uint64_t third);
};
#define DULSE_CROSSFD_API_V1 PLUGIN_INTERFACE("plugin.iofilter.crossfd.api", "1.0")

struct DULSE_FailureApiV1 {
    DulseStatus (*Report)(const char* filterName, const char* reason);  // the filter is out of work
};
#define DULSE_FAILURE_API_V1 PLUGIN_INTERFACE("plugin.iofilter.failure.api", "1.0")

struct __attribute__((packed)) DULSE_ScsiCommand {
    void (*completion)(void* data, DulseStatus status);
    void* data;
    void* buffer;
    uint64_t length;
    uint64_t timeout;  // in milliseconds
    uint32_t flags;    // 1: to the device, 2: from the device, 4: the alternative request flags
    uint32_t spare1;
    const uint8_t* command;
    uint8_t commandLength;  // 1 to 16
    uint8_t scsiStatus;     // this and what follows, up to the sense buffer, are answers
    uint16_t hostStatus;
    uint16_t driverStatus;
    uint16_t spare2;
    uint32_t transferred;
    uint32_t senseLength;  // 1 to 252; the caller's
    uint8_t* sense;
};
static_assert(sizeof(DULSE_ScsiCommand) == 80);
struct FiltLibScsiDevice;
struct DULSE_ScsiApiV1 {
    DulseStatus (*Open)(Heap* heap, const char* name, FiltLibScsiDevice** device);
    // Waits for its commands. DULSE_BUSY: they don't end, and the device is still open.
    DulseStatus (*Close)(FiltLibScsiDevice* device);
    DulseStatus (*Send)(FiltLibScsiDevice* device, DULSE_ScsiCommand** commands, uint32_t count,
                        uint32_t* accepted);
    uint64_t (*GetHeapSize)(uint32_t numDevices, uint32_t numCommands);
};
#define DULSE_SCSI_API_V1 PLUGIN_INTERFACE("plugin.iofilter.api.scsi", "1.0")

// Files on the host's flash volume.
struct DULSE_CacheFileCreateParams {
    const char* name;
    uint64_t size;  // in MiB
    uint8_t allocate;
};
struct FLCacheFile;
struct DULSE_CacheFileApiV1 {
    DulseStatus (*Create)(const DULSE_CacheFileCreateParams* params);
    DulseStatus (*Delete)(const char* name);
    uint64_t (*GetHandleSize)(void);
    DulseStatus (*Open)(const char* name, Heap* heap, FLCacheFile** file, int32_t* descriptor);
    void (*Close)(FLCacheFile* file);
    DulseStatus (*Unmap)(FLCacheFile* file, uint64_t offset, uint64_t length, uint64_t* unmapped);
    DulseStatus (*Resize)(const char* name, uint64_t size);
    DulseStatus (*GetBlockSize)(uint32_t* size);
    DulseStatus (*GetFreeSpace)(uint64_t* size);  // in MiB
    bool (*IsVolumePresent)(void);
};
#define DULSE_CACHEFILE_API_V1 PLUGIN_INTERFACE("plugin.iofilter.cachefile.api", "1.0")

struct DULSE_VmApiV1 {
    DulseStatus (*GetVmUUID)(uint8_t uuid[16]);
};
#define DULSE_VM_API_V1 PLUGIN_INTERFACE("plugin.iofilter.vm.api", "1.0")
