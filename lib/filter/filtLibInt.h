// What the pieces of the filter framework share: the filters of one open disk, and one filter of
// them.
#pragma once

#include <array>
#include <atomic>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "filter/filtLib.h"
#include "platform/log.h"

struct DULSE_InternalApi;
struct FiltLibDiskIOState;
struct FiltLibPluginEntry;
struct FiltLibUpcallChannel;
struct Histogram;
struct MXUserExclLock;
struct MXUserRecLock;

// Also the order of the filters on a disk, which has one of a class at most.
enum FiltLibDiskFilterClass : uint32_t {
    FILTLIB_DISK_FILTER_CLASS_INVALID = 0,
    FILTLIB_DISK_FILTER_CLASS_REMOTE_READ = 1,  // no filter: who opened the disk for itself
    FILTLIB_DISK_FILTER_CLASS_DATA_PROVIDER = 2,
    FILTLIB_DISK_FILTER_CLASS_INSPECTION = 3,
    FILTLIB_DISK_FILTER_CLASS_DATA_CAPTURE = 4,
    FILTLIB_DISK_FILTER_CLASS_REPLICATION = 5,
    FILTLIB_DISK_FILTER_CLASS_COMPRESSION = 6,
    FILTLIB_DISK_FILTER_CLASS_ENCRYPTION = 7,
    FILTLIB_DISK_FILTER_CLASS_CACHE = 8,
    FILTLIB_DISK_FILTER_CLASS_DATASTORE_IO_CONTROL = 9,
};
constexpr uint32_t filtLibNumClasses = 10;
constexpr uint32_t filtLibMaxOutstandingIOs = 6144;

// Which walks over the filters are going on. The services allow some calls only during some of
// them.
enum FiltLibStateFlags : uint32_t {
    FILTLIB_STATE_ATTACH = 1,
    FILTLIB_STATE_DETACH = 2,
    FILTLIB_STATE_OPEN = 4,
    FILTLIB_STATE_CLOSE = 8,
    FILTLIB_STATE_RELEASE = 16,
    FILTLIB_STATE_SET_PROPERTIES = 32,
    FILTLIB_STATE_SNAPSHOT = 64,
    FILTLIB_STATE_COLLAPSE = 128,
    FILTLIB_STATE_GROW = 256,
    FILTLIB_STATE_CLONE = 512,
    FILTLIB_STATE_MIGRATION = 1024,
    FILTLIB_STATE_STUN = 2048,
    FILTLIB_STATE_PRIVATE_OP = 4096,
};

enum FiltLibInterfaceVersion : uint32_t {
    FILTLIB_INTERFACE_1_0 = 1,
    FILTLIB_INTERFACE_2_0 = 2,
    FILTLIB_INTERFACE_2_5 = 3,
    FILTLIB_INTERFACE_2_7 = 4,
    FILTLIB_INTERFACE_2_8 = 5,
    FILTLIB_INTERFACE_2_9 = 6,
};

// A filter's operations as the framework calls them: with the filter as the thread's current one,
// and with a status that exists, which is DULSE_ASYNC only where the filter may defer its answer.
// What the filter doesn't have is NULL. Either form of attach and open is there, by the filter's
// interface.
struct FiltLibFilterOps {
    decltype(DULSE_DiskFilterOps::diskDetach) detach;
    decltype(DULSE_DiskFilterOps::diskClose) close;
    decltype(DULSE_DiskFilterOps::diskRelease) release;
    decltype(DULSE_DiskFilterOps::diskPropertiesSet) propertiesSet;
    decltype(DULSE_DiskFilterOps::diskPropertiesGet) propertiesGet;
    decltype(DULSE_DiskFilterOps::diskPropertiesFree) propertiesFree;
    decltype(DULSE_DiskFilterOps::diskSnapshot) snapshot;
    decltype(DULSE_DiskFilterOps::diskCollapse) collapse;
    decltype(DULSE_DiskFilterOps::diskGrow) grow;
    decltype(DULSE_DiskFilterOps::diskClone) clone;
    decltype(DULSE_DiskFilterOps::diskVmMigration) vmMigration;
    decltype(DULSE_DiskFilterOps::diskIOStart) ioStart;
    decltype(DULSE_DiskFilterOps::diskIOAbort) ioAbort;
    decltype(DULSE_DiskFilterOps::diskIOsReset) iosReset;
    decltype(DULSE_DiskFilterOps::diskStun) stun;
    decltype(DULSE_DiskFilterOps::diskUnstun) unstun;
    decltype(DULSE_DiskFilterOps::diskDeleteBlocksPrepare) deleteBlocksPrepare;
    decltype(DULSE_DiskFilterOps::diskDeletedBlocks) deletedBlocks;
    decltype(DULSE_DiskFilterOps::diskExtentGetPre) extentGetPre;
    decltype(DULSE_DiskFilterOps::diskExtentGetPost) extentGetPost;
    // The filter's own functions, also called without a filter: the caller sets the current one.
    decltype(DULSE_DiskFilterOps::diskPropertiesValid) propertiesValid;
    decltype(DULSE_DiskFilterOps::diskRequirements) requirements;
    decltype(DULSE_DiskFilterOpsV1::diskAttach) attachV1;
    decltype(DULSE_DiskFilterOpsV1::diskOpen) openV1;
    decltype(DULSE_DiskFilterOps::diskAttach) attach;
    decltype(DULSE_DiskFilterOps::diskOpen) open;
    decltype(DULSE_DiskFilterOps::diskEnvironmentValid) environmentValid;
    decltype(DULSE_DiskFilterOps::diskPrivateOp) privateOp;
};

// One filter on one disk, made and freed by FiltLibDiskLoadFilter and FiltLibDiskUnloadFilter. In
// the slot of class 1 there is a record without operations, info and plug-in: walks over the
// filters test for NULL everywhere.
struct FiltLibDiskFilter {
    FiltLibContext* context;  // NULL when it was loaded for a question alone
    FiltLibDiskFilterClass filterClass;
    FiltLibInterfaceVersion version;
    FiltLibFilterOps ops;
    const DULSE_DiskFilterInfo* info;
    PluginLdrPlugin* plugin;
    void* privateData;
    std::atomic<uint64_t> heapBytes;
    std::atomic<uint64_t> maxHeapBytes;  // all ones until somebody needs it
    FiltLibPluginEntry* entry;
    Histogram* latencyDown;  // in the area shared with the kernel, or NULL
    Histogram* latencyUp;
    FiltLibDiskFilter* owner;  // of the record of class 1: the filter that opened the disk
    const char* name;
    bool specList;
};

// Shared by all disks that use the plug-in.
struct FiltLibPluginEntry {
    const DULSE_DiskFilterInfo* info;
    uint32_t references;
    std::atomic<uint64_t> globalHeapBytes;
    std::atomic<uint64_t> maxGlobalHeapBytes;  // all ones until somebody needs it
};

// Callbacks that the framework has put off for one disk; closing and syncing it runs what is left.
// Used with the poll lock held.
struct FiltLibDeferredCallback;
struct FiltLibQueue {
    void* head;
    MXUserExclLock* lock;
};

// The filters of one open disk.
struct FiltLibContext {
    DiskLibHandle disk;
    uint64_t fileId;  // the kernel's, of the file behind its filters; all ones without I/O
    std::string diskPath;
    std::unordered_map<std::string, FiltLibSidecar*> sidecars;  // open ones, by "FILTER_KEY"
    std::array<FiltLibDiskFilter*, filtLibNumClasses> filters;  // by class, from 1
    std::atomic<bool> storageChange;  // for FiltLib_MigrationStorageChange
    FiltLibQueue deferredCallbacks;
    std::atomic<uint32_t> state;        // FiltLibStateFlags
    std::atomic<uint32_t> outstanding;  // the kernel's requests that filters have
    std::atomic<uint32_t> allocated;    // filters' own
    std::atomic<uint32_t> submitted;    // of filters' own, in the kernel
    // The way to the kernel's filter module while the context is attached to it, with the
    // statistics that they share; else NULL.
    FiltLibUpcallChannel* channel;
    bool openedWithoutIO;
    std::atomic<int32_t> stunCount;
    uint64_t capacity;  // in bytes
    uint32_t logicalSectorSize;
    uint32_t physicalSectorSize;
};

// The thread's current filter: whose code runs on it, or NULL. Services charge it for what they do.
FiltLibDiskFilter* FiltLibTraceGetCurrentFilter();
void FiltLibTraceSetCurrentFilter(FiltLibDiskFilter* filter);

class FiltLibCurrentFilter {  // while the object lives
public:
    explicit FiltLibCurrentFilter(FiltLibDiskFilter* filter)
        : mBefore(FiltLibTraceGetCurrentFilter()) {
        FiltLibTraceSetCurrentFilter(filter);
    }
    ~FiltLibCurrentFilter() {
        FiltLibTraceSetCurrentFilter(mBefore);
    }
    FiltLibCurrentFilter(const FiltLibCurrentFilter&) = delete;
    FiltLibCurrentFilter& operator=(const FiltLibCurrentFilter&) = delete;

private:
    FiltLibDiskFilter* mBefore;
};

// A filter's properties as they are now, without those that lack a key or a value.
class FiltLibFilterProperties {
public:
    explicit FiltLibFilterProperties(FiltLibDiskFilter* filter);
    ~FiltLibFilterProperties();
    FiltLibFilterProperties(const FiltLibFilterProperties&) = delete;
    FiltLibFilterProperties& operator=(const FiltLibFilterProperties&) = delete;

    DULSE_DiskProperty* const* get() const {  // ends with NULL; NULL when there is no list
        return mList != nullptr ? mSound.data() : nullptr;
    }
    auto begin() const {
        return mSound.begin();
    }
    auto end() const {
        return mSound.end() - 1;
    }

private:
    FiltLibDiskFilter* mFilter;
    DULSE_DiskProperty** mList = nullptr;
    std::vector<DULSE_DiskProperty*> mSound;  // and NULL
};

// The results of the layers below, and back.
DulseStatus FiltLibErrnoToDULSEStatus(int error);
DulseStatus FiltLibFileIOResultToDULSEStatus(uint32_t result);
DulseStatus FiltLibAIOMgrErrorToDULSEStatus(uint64_t error);
DulseStatus FiltLibObjLibErrorToDULSEStatus(ObjLibError error);
DulseStatus FiltLibDiskLibErrorToDULSEStatus(DiskLibError error);
DulseStatus FiltLibZandorStatusToDULSEStatus(uint32_t status);  // of poll loop and worker pool
DulseStatus FiltLibDiskMLBToDULSECompletionStatus(uint32_t status);
// What a plug-in returned: DULSE_FAILURE for statuses that don't exist.
DulseStatus FiltLibCheckedStatus(uint32_t status);
// The same where the filter got no function to answer with later.
constexpr DulseStatus FiltLibNotDeferred(DulseStatus status) {
    return status == DULSE_ASYNC ? DULSE_FILTER_FAILURE : status;
}

// Adds the message, and logs its text (filterContext.cpp).
void FiltLibTell(MsgList** messages, const char* idFormat, ...) QUELLIXER_PRINTF(2, 3);

// Configurations (filterConfig.cpp).
FiltLibFilterConfig* FiltLibCloneFilterConfig(const FiltLibFilterConfig* config);
uint32_t FiltLibConfigCount(const FiltLibFilterConfig* config);
FiltLibFilterEntry* FiltLibConfigFind(const FiltLibFilterConfig* config, const char* name,
                                      MsgList** messages);
FiltLibFilterEntry* FiltLibConfigAllocFilterInfo(const char* name, const char* className,
                                                 int32_t flags);
DULSE_DiskProperty* FiltLibConfigAllocProp(const char* key, const char* value);
DulseStatus FiltLibDiskRecreateConfig(FiltLibContext* context, int32_t flags,
                                      FiltLibFilterConfig** config);
// A policy for one filter with its properties as they are, whatever characters they hold. NULL
// when one lacks its key or value.
char* FiltLibCreatePolicyForFilter(const char* name, DULSE_DiskProperty* const* properties);
// Storage policies, by the library that knows them (storagePolicy.cpp).
DulseStatus FiltLibSOAP_GetFilterConfig(const char* policy, FiltLibFilterConfig** config,
                                        char** policyId, MsgList** messages);
void FiltLibSOAP_FreeFilterConfig(FiltLibFilterConfig* config);
bool FiltLibSOAP_IsFilterPolicy(const char* text);

// Plug-ins (filterPlugin.cpp).
DulseStatus FiltLibDiskLoadFilter(const char* name, bool specList, FiltLibContext* context,
                                  FiltLibDiskFilter** filter, MsgList** messages);
void FiltLibDiskUnloadFilter(FiltLibDiskFilter* filter);
bool FiltLibSupportedClass(const char* name, FiltLibDiskFilterClass* filterClass);
// Fills the filter's operations from its information (filterOps.cpp).
void FiltLibTraceWrapFilterOperations(FiltLibDiskFilter* filter);
// Leaves it those that need no open disk. No request passes it until they are all back.
void FiltLibTraceBlockFilterOperations(FiltLibDiskFilter* filter);

// The names in a value like that of "iofilters", without their "spif:".
struct FiltLibListedFilter {
    std::string name;
    bool specList;
};
std::vector<FiltLibListedFilter> FiltLibSplitFilterList(const char* filters);

// The filters of a disk (filterContext.cpp). A callback put off runs once, on the poll loop or when
// the disk is synced or closed. FALSE: it can't be, and the caller has to run it.
bool FiltLibSchedulePoll(FiltLibContext* context, PollClassSet classes, void (*function)(void*),
                         void* data);
FiltLibDiskFilter* FiltLibDiskFindFilter(const FiltLibContext* context, const char* name);
uint32_t FiltLibDiskGetFilterCount(const FiltLibContext* context);
// What filters are told of a disk when they are attached and opened.
DULSE_DiskOpenParams FiltLibDiskGetOpenParams(const FiltLibContext* context,
                                              const DiskLibInfo* info, bool creating);
DulseStatus FiltLibDiskAttachFilter(FiltLibDiskFilter* filter,
                                    DULSE_DiskProperty* const* properties,
                                    const DULSE_DiskOpenParams* params);
DulseStatus FiltLibDiskOpenFilter(FiltLibDiskFilter* filter, const DULSE_DiskOpenParams* params);
DulseStatus FiltLibDiskDetachFilter(FiltLibDiskFilter* filter, bool deleting);
// Adds the filter to a list in the disk's database, such as "iofilters", or removes it.
DiskLibError FiltLibDiskSetListed(const FiltLibDiskFilter* filter, const char* key, bool listed);
void FiltLibDiskCloseFilters(FiltLibContext* context, uint32_t firstClass);
// Whom FiltLib_DiskAdapterCallbackSet named, or NULL.
FiltLibDiskAdapterFunc FiltLibDiskAdapterCallback();
DulseStatus FiltLibEnableDiskIO(FiltLibContext* context);
void FiltLibDisableDiskIO(FiltLibContext* context);
// Whether a filter that needs the data in the clear stands beside one that would hide it
// (filterReconfigure.cpp).
bool FiltLibDiskHasCleartextConflict(FiltLibContext* context);

// The way to the kernel (filterUpcall.cpp).
DulseStatus FiltLibAttachToFiltMod(FiltLibContext* context);
void FiltLibDetachFromFiltMod(FiltLibContext* context);
// While the kernel holds new requests back: until the filters are through with those that they
// have. FALSE when they keep some.
bool FiltLibWaitForFilters(const FiltLibContext* context);
// Statistics of a filter's requests; nothing happens while the context isn't attached.
void FiltLibStatisticsOpened(FiltLibDiskFilter* filter);
void FiltLibStatisticsClosed(FiltLibDiskFilter* filter);
void FiltLibStatisticsCountError(FiltLibDiskFilter* filter);

// Requests (filterIO.cpp).
FiltLibDiskIOState* FiltLibDiskIOStateOf(FiltLibContext* context, DULSE_DiskIO* request);
void FiltLibDiskIOHoldIO(FiltLibDiskIOState* io);
void FiltLibDiskIOReleaseIO(FiltLibDiskIOState* io);
void FiltLibDiskIOHandleIO(FiltLibDiskIOState* io);
void FiltLibDiskIOCompleteIO(FiltLibDiskIOState* io);

// Memory (heapServices.cpp).
uint64_t FiltLibAllocationSize(uint64_t size, uint64_t alignment);
void* FiltLibAllocate(Heap* heap, uint64_t size, uint64_t caller);
void* FiltLibAllocateAligned(Heap* heap, uint64_t size, uint64_t alignment, uint64_t caller);
void FiltLibFree(Heap* heap, void* block);

// Callbacks and work (pollServices.cpp). The lock is held while callbacks run.
MXUserRecLock* FiltLibPollGetLock();
void FiltLibQueueInit(FiltLibQueue* queue);
void FiltLibQueueEnqueue(FiltLibQueue* queue, void* element);  // which begins with a pointer
void* FiltLibQueueDequeue(FiltLibQueue* queue);                // the last one; NULL when empty
DulseStatus FiltLibAddPollCallback(int32_t descriptor, uint32_t event, void (*function)(void*),
                                   void* data, DULSE_PollHandle* handle);
DulseStatus FiltLibRemovePollCallback(DULSE_PollHandle handle);
// For a filter that goes and has left callbacks behind. They stay as long as other disks use its
// plug-in. Called with the poll lock held.
void FiltLibForgetCallbacks(const FiltLibDiskFilter* filter, bool isPluginUnused);

// Whether the kernel's sys-info tree is the one that this library knows (kernelServices.cpp).
DulseStatus FiltLibInitKSO();

// The services' tables, each in the file of its services, by the names in dulse.h.
extern "C" {
extern const DULSE_AioApiV1 dulseAioApiV1;
extern const DULSE_CacheFileApiV1 dulseCacheFileApiV1;
extern const DULSE_CrossFdApiV1 dulseCrossfdApiV1;
extern const DULSE_DiskApiV1 dulseDiskApiV1;
extern const DULSE_DiskApiV2 dulseDiskApiV2;
extern const DULSE_DiskApiV25 dulseDiskApiV25;
extern const DULSE_DiskApiReserved dulseDiskApiV26;
extern const DULSE_DiskApiReserved dulseDiskApiV27;
extern const DULSE_DiskApiReserved dulseDiskApiV28;
extern const DULSE_DiskApiReserved dulseDiskApiV29;
extern const DULSE_FailureApiV1 dulseFailureApiV1;
extern const DULSE_HeapApiV1 dulseHeapApiV1;
extern const DULSE_HeapApiV2 dulseHeapApiV2;
extern const DULSE_InternalApi dulseInternalApi;  // filter/dulseInternal.h
extern const DULSE_PollApiV1 dulsePollApiV1;
extern const DULSE_ScsiApiV1 dulseScsiApiV1;
extern const DULSE_TimerApiV1 dulseTimerApiV1;
extern const DULSE_VmApiV1 dulseVmApiV1;
extern const DULSE_WorkApiV1 dulseWorkApiV1;
}
