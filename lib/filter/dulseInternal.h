// More services, for the filters that come with the host. They are asked for like those in
// filter/dulse.h.
#pragma once

#include "filter/dulse.h"

struct MXUserRecLock;

// The path and the pairs are for the storage.
enum DULSE_NativeSnapshotFlags : uint32_t {
    DULSE_NATIVE_SNAPSHOT_WRITABLE = 0x1,
    DULSE_NATIVE_SNAPSHOT_DISCARD = 0x2,
    DULSE_NATIVE_SNAPSHOT_SWAPPED = 0x4,  // the disk goes on with the new object
    DULSE_NATIVE_SNAPSHOT_OF_SNAPSHOT = 0x8,
};
struct DULSE_NativeSnapshotRequest {
    const char* path;  // may be NULL
    uint32_t flags;
    uint32_t numPairs;
    const DULSE_DiskProperty* pairs;
};

enum DULSE_UnlinkSnapshotFlags : uint32_t {
    DULSE_UNLINK_SNAPSHOT_FORCED = 0x1,
    DULSE_UNLINK_SNAPSHOT_LATER = 0x2,
};

typedef void (*DULSE_EnumFilterFn)(void* data, const char* filter, const char* className,
                                   uint8_t specList, const char* key, const char* value);
typedef void (*DULSE_SidecarIOFn)(DulseStatus status, void* buffer, void* data);

// Texts that come from a heap go back to it.
struct DULSE_InternalApi {
    // Callbacks of the host's poll loop (thread/poll.h); `lock` may be NULL.
    uint32_t (*AddPollCallback)(uint32_t flags, void (*function)(void* data), void* data,
                                uint32_t event, int64_t info, MXUserRecLock* lock);
    bool (*RemovePollCallback)(uint32_t flags, void (*function)(void* data), void* data,
                               uint32_t event);
    MXUserRecLock* (*CreateLock)(const char* name, uint32_t rank);
    void (*AcquireLock)(MXUserRecLock* lock);
    void (*ReleaseLock)(MXUserRecLock* lock);
    void (*DestroyLock)(MXUserRecLock* lock);  // NULL is ignored
    bool (*IsLockHeld)(MXUserRecLock* lock);   // by this thread

    bool (*HasMigrationStorageChange)(FiltLibDiskFilter* filter);
    const char* (*GetDiskPath)(FiltLibDiskFilter* filter);

    // Light-weight disks: a filter's own, beside the one that it works on.
    DulseStatus (*CreateLwdDisk)(const char* path, uint32_t type, uint64_t capacity,
                                 const char* filters, const char* referencePath);
    DulseStatus (*OpenLwdDisk)(const char* path, DiskLibHandleInt** disk, int32_t* descriptor);
    DulseStatus (*CloseLwdDisk)(const char* path, DiskLibHandleInt** disk);
    DulseStatus (*DeleteDisk)(const char* path, uint32_t flags);  // 1: whoever uses it
    DulseStatus (*RenameDisk)(const char* oldPath, const char* newPath);
    DulseStatus (*GetBackingType)(const char* path, uint32_t* type);
    // Sizes of 0 are the defaults.
    DulseStatus (*BeginScan)(FiltLibDiskFilter* filter, Heap* heap, uint32_t chunkSize,
                             uint32_t maxChunks, FiltLibDiskScan** scan);

    // Snapshots that the storage takes of the filter's disk, and names of objects there.
    DulseStatus (*TakeNativeSnapshot)(FiltLibDiskFilter* filter, Heap* heap,
                                      const DULSE_NativeSnapshotRequest* request,
                                      const char* parentPath, char** objectID);
    DulseStatus (*UnlinkNativeSnapshot)(const char* objectID, uint32_t flags, const char* basePath,
                                        void* extra);
    DulseStatus (*GetUniqueID)(Heap* heap, const char* objectID, char** uniqueID);
    DulseStatus (*GetObjectID)(Heap* heap, const char* path, const char* uniqueID, char** objectID);

    DulseStatus (*EnumFilters)(DiskLibHandleInt* disk, DULSE_EnumFilterFn callback, void* data);

    bool (*IsSidecarAsync)(FiltLibSidecar* sidecar);
    DulseStatus (*ReadSidecarAsync)(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                    void* buffer, uint64_t length, uint64_t offset,
                                    DULSE_SidecarIOFn callback, void* data);
    DulseStatus (*WriteSidecarAsync)(FiltLibSidecar* sidecar, Heap* heap, FiltLibAioContext* aio,
                                     const void* buffer, uint64_t length, uint64_t offset,
                                     DULSE_SidecarIOFn callback, void* data);
    uint64_t (*GetSidecarRequestSize)(void);  // that a request takes of a heap
    DulseStatus (*CreateSidecar)(FiltLibDiskFilter* filter, uint32_t key, uint64_t size,
                                 uint32_t zeroed, FiltLibSidecar** sidecar);
    DulseStatus (*SetSidecarSize)(FiltLibSidecar* sidecar, uint64_t size);  // at any time

    // Resource groups of the host's own processes.
    DulseStatus (*GetGroup)(const char* name, uint64_t* group);
    DulseStatus (*GetGroupMembers)(uint64_t group, char*** names, uint32_t* count);
    void (*FreeNames)(char** names, uint32_t count);

    // Whether the disk is an object that is written to, not a snapshot.
    DulseStatus (*IsRunningPoint)(FiltLibDiskFilter* filter, bool* isRunningPoint);
};
static_assert(sizeof(DULSE_InternalApi) == 31 * sizeof(void*));
#define DULSE_INTERNAL_API PLUGIN_INTERFACE("plugin.iofilter.zdr.api", "0")
