// I/O filters: plug-ins through which a disk's requests pass, and which hear of all that happens to
// it.
//
// A disk names its filters in its database, under "iofilters". The filters of an open disk are a
// FiltLibContext, which belongs to its handle; one thread at a time works on it, while requests
// pass on any. A disk without filters has no context: all functions take NULL for one, and then
// have nothing to do.
#pragma once

#include "disk/diskLib.h"
#include "filter/dulse.h"
#include "object/objLib.h"
#include "thread/poll.h"

struct Dictionary;

// An entry came from a list that the user wrote, else from a storage policy.
constexpr int32_t FILTLIB_ENTRY_SPEC_LIST = 1;
struct FiltLibFilterEntry {
    char* name;
    char* className;  // may be NULL
    int32_t flags;
    DULSE_DiskProperty** properties;  // ends with NULL
};
// Which filters a disk is to have.
struct FiltLibFilterConfig {
    FiltLibFilterEntry** entries;  // ends with NULL, or is NULL
};

// The outcome of what goes on by itself. The messages are the caller's for the call.
typedef void (*FiltLibCompletionFunc)(void* data, MsgList* messages, DiskLibError error);
typedef void (*FiltLibEnumFunc)(void* data, const char* filter, const char* className,
                                uint8_t specList, const char* key, const char* value);

// What the host asks of the filters when its virtual machine moves.
struct FiltLibMigrationRequest {
    uint32_t type;  // 1, 2 or 4
    uint8_t destination[16];
    uint32_t subtype;                    // 4 or 6, for type 1
    bool (*progress)(uint32_t percent);  // FALSE: stop
    uint8_t storageChange;
};

// The threads that serve the hypervisor's kernel, for hosts that make their own.
struct FiltLibPlatformFunctions {
    bool (*CreateThread)(const char* name, void (*main)(void* data), void* data);
    void (*DestroyThreads)(void);
    uint32_t (*GetUpcallVersion)(void);
};

// The kind of adapter that a disk is connected to, 0 to 4; FALSE when it isn't known.
typedef bool (*FiltLibDiskAdapterFunc)(const char* diskPath, uint32_t* kind);

extern "C" {

const char* FiltLib_ErrorToString(DulseStatus status);
const char* FiltLib_ErrorToMsgString(DulseStatus status);

// What a policy, a list of the user's and a disk's present filters make together; each may be NULL.
// In a list "NAME@CLASS:KEY=VALUE", class and properties may be missing. *config is NULL when there
// is nothing to have.
DulseStatus FiltLib_GetFilterConfig(const char* policy, const char* specList,
                                    FiltLibContext* context, FiltLibFilterConfig** config,
                                    char** policyId, MsgList** messages);
void FiltLib_FreeFilterConfig(FiltLibFilterConfig* config);
bool FiltLib_ConfigHasDiskEncryption(const FiltLibFilterConfig* config);
bool FiltLib_IsHalvexInFilterString(const char* filters, bool withPrefix);
bool FiltLib_IsFilterPolicy(const char* policy);
char* FiltLib_CreatePolicy(const char* filters);

DulseStatus FiltLib_QueryDiskRequirements(const char* filter, DULSE_DiskRequirements* requirements,
                                          MsgList** messages);
DulseStatus FiltLib_QueryAllDiskRequirements(const char* filters, Dictionary* dictionary);

// The filters of an open disk.
DulseStatus FiltLib_CreateContext(DiskLibHandle disk, const DiskLibInfo* info,
                                  FiltLibContext** context);
DulseStatus FiltLib_CreateContextFromFilters(DiskLibHandle disk, const DiskLibInfo* info,
                                             const char* filters, FiltLibContext** context);
DulseStatus FiltLib_DestroyContext(FiltLibContext* context);
bool FiltLib_HasFilters(const FiltLibContext* context);
const char* FiltLib_GetDiskPath(const FiltLibContext* context);
DulseStatus FiltLib_EnumFilters(FiltLibContext* context, FiltLibEnumFunc callback, void* data);
DulseStatus FiltLib_PrivateOp(FiltLibContext* context, const char* filter, void* buffer,
                              uint64_t size, DiskLibProgressFunc progress, void* progressData,
                              FiltLibCompletionFunc completion, void* completionData);
DulseStatus FiltLib_DiskSync(FiltLibContext* context);
DulseStatus FiltLib_MapDiskToAdapter(FiltLibContext* context, uint32_t adapter, uint32_t target,
                                     void* unused1, void* unused2, void* unused3);
void FiltLib_DiskAdapterCallbackSet(FiltLibDiskAdapterFunc function);

// While the filters are stunned no request passes them. Each stun needs an unstun, failed ones too.
DulseStatus FiltLib_DiskStun(FiltLibContext* context, bool failureAllowed,
                             DiskLibProgressFunc progress, void* progressData, MsgList** messages);
void FiltLib_DiskUnstun(FiltLibContext* context);
bool FiltLib_FiltersStunned(const FiltLibContext* context);
DulseStatus FiltLib_DiskExtentGetChangedOrUsed(FiltLibContext* context, uint32_t firstLink,
                                               uint32_t numLinks, uint64_t chunkSectors,
                                               uint64_t startSector, uint64_t numSectors,
                                               uint32_t flags, DiskLibProgressFunc progress,
                                               void* progressData, BitVector* chunks);

// Giving an open disk other filters.
DulseStatus FiltLib_ValidateConfig(FiltLibContext* context, const FiltLibFilterConfig* config,
                                   MsgList** messages);
DulseStatus FiltLib_MatchConfig(FiltLibContext* context, const FiltLibFilterConfig* config,
                                MsgList** messages);
DulseStatus FiltLibDisk_AllowPolicyChangeWithSnapshots(FiltLibContext* context,
                                                       const FiltLibFilterConfig* config,
                                                       MsgList** messages);
DulseStatus FiltLib_Reconfigure(FiltLibContext* context, const FiltLibFilterConfig* config,
                                DiskLibProgressFunc progress, void* progressData,
                                FiltLibCompletionFunc completion, void* completionData,
                                MsgList** messages);
DulseStatus FiltLib_ReconfigureSync(FiltLibContext* context, const FiltLibFilterConfig* config,
                                    DiskLibProgressFunc progress, void* progressData,
                                    MsgList** messages);
DulseStatus FiltLib_ReconfigureAsync(FiltLibContext* context, const FiltLibFilterConfig* config,
                                     DiskLibProgressFunc progress, void* progressData,
                                     FiltLibCompletionFunc completion, void* completionData);

// What happens to the disk.
DulseStatus FiltLib_NotifyDiskCreate(FiltLibContext* context, const FiltLibFilterConfig* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc progress,
                                     void* progressData);
DulseStatus FiltLib_NotifyDiskDelete(FiltLibContext* context);
DulseStatus FiltLib_NotifyDiskLocked(DiskLibHandle disk, const char* filters,
                                     const DiskLibInfo* info);
DulseStatus FiltLib_NotifySnapshotPrepare(FiltLibContext* context, FiltLibCompletionFunc completion,
                                          void* completionData, DiskLibProgressFunc progress,
                                          void* progressData);
DulseStatus FiltLib_NotifySnapshot(DiskLibHandle disk, const char* filters, const DiskLibInfo* info,
                                   uint32_t type);
DulseStatus FiltLib_NotifySnapshotFailure(FiltLibContext* context);
DulseStatus FiltLib_NotifyDiskGrow(FiltLibContext* context, uint64_t capacity,
                                   DiskLibProgressFunc progress, void* progressData);
DulseStatus FiltLib_NotifyDiskClone(DiskLibHandle disk, const char* filters,
                                    const DiskLibInfo* info, DiskLibProgressFunc progress,
                                    void* progressData);
DulseStatus FiltLib_NotifyDiskCollapse(FiltLibContext* context);
DulseStatus FiltLib_MigrationPrepare(FiltLibContext* context,
                                     const FiltLibMigrationRequest* request);
void FiltLib_MigrationFailure(FiltLibContext* context);
bool FiltLib_MigrationStorageChange(const FiltLibContext* context);

// Disks of the filters' own. DiskLib_ functions do the same for hosts.
DulseStatus FiltLib_DiskDelete(const char* path, uint32_t flags);
DulseStatus FiltLib_DiskRename(const char* oldPath, const char* newPath);
DulseStatus FiltLib_UncheckedSetSidecarSize(FiltLibSidecar* sidecar, uint64_t size);
DulseStatus FiltLib_UpdateSidecarHandle(FiltLibContext* context, const char* key, ObjHandle object);

// What a filter may ask for, by the names in filter/dulse.h; NULL for others.
const void* FiltLib_GetApi(const char* interfaceName);

// The table must stay; NULL brings the library's own back. Not while disks with filters are open.
void FiltLib_SetPlatformFunctions(const FiltLibPlatformFunctions* functions);
void FiltLib_VMUUIDSet(const char* uuid);

// Which of the host's poll classes runs the filters' callbacks; 1 unless set.
PollClassSet FiltLib_GetPollClassSet(void);
void FiltLib_SetPollClassSet(PollClassSet set);
void FiltLib_ClearPollClassSet(void);
}
