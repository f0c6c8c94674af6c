// I/O filters of disks: plug-ins that see, and may change, what is read and written.
//
// A disk names its filters in its database, under "iofilters", and is never open for I/O without
// them: where they can't be loaded, and on hosts without the hypervisor's kernel, which leads the
// requests through them, such an open fails. OPEN_NOFILTERS opens the disk as its filters left it,
// which only copies of the whole are good for.
//
// Which filters a disk is to have is said by a storage policy or by a list such as
// "NAME@CLASS:KEY=VALUE,OTHER"; either may be NULL.
//
// With a completion function these functions return DISKLIB_ASYNC, and it gets the outcome with
// messages for the user, perhaps before they return. Without one the outcome is the result, and the
// messages are added to the caller's list, which may be NULL.
#pragma once

#include "disk/diskLib.h"

struct Dictionary;
struct FiltLibContext;
struct FiltLibMigrationRequest;

// Called for each property of a filter, or once with NULL for one without.
typedef void (*DiskLibFilterCB)(void* clientData, const char* filter, const char* className,
                                uint8_t fromList, const char* key, const char* value);

extern "C" {

// --- Which filters a disk has

// Changing the filters of a disk that is in use takes two calls: one with a completion function,
// which ends with the filters' status DULSE_STUN_REQUIRED, and after DiskLib_FlushFilters one
// without. Requests wait for the end of that; but none may be made meanwhile when the disk was
// opened without filters and gets its first ones.
DiskLibError DiskLib_SetSpifFilters(DiskLibHandle handle, const char* specList,
                                    DiskLibProgressFunc progress, void* progressData,
                                    DiskLibMessageCB completion, void* completionData,
                                    MsgList** messages);
DiskLibError DiskLib_ChangeFilterPolicy(DiskLibHandle handle, const char* policy,
                                        DiskLibProgressFunc progress, void* progressData,
                                        MsgList** messages);
// `scrubbedPolicy`, what the policy says to the storage, and `match` may be NULL.
DiskLibError DiskLib_MatchFilterConfig(const char* path, const char* policy, const char* specList,
                                       char** scrubbedPolicy, MsgList** messages, bool* match);
DiskLibError DiskLib_MatchFilterConfigWithHandle(DiskLibHandle handle, const char* policy,
                                                 const char* specList, char** scrubbedPolicy,
                                                 MsgList** messages, bool* match);
DiskLibError DiskLib_EnumIOFilters(const char* path, DiskLibFilterCB callback, void* clientData);
DiskLibError DiskLib_EnumIOFiltersWithHandle(DiskLibHandle handle, DiskLibFilterCB callback,
                                             void* clientData);
// What the filters take of memory, as "NAME.per-mb" and so on.
DiskLibError DiskLib_QueryAllDiskRequirements(DiskLibHandle handle, Dictionary* requirements);

// Gives the disk's objects another storage policy, and the disk the filters that it names. What
// fails is taken back.
DiskLibError DiskLib_ChangePolicy(const char* path, const char* policy,
                                  DiskLibProgressFunc progress, void* progressData,
                                  MsgList** messages);
DiskLibError DiskLib_ChangePolicyWithHandle(DiskLibHandle handle, const char* policy,
                                            DiskLibProgressFunc progress, void* progressData,
                                            DiskLibMessageCB completion, void* completionData,
                                            MsgList** messages);

// --- The filters of an open disk

// Of a disk that was opened with OPEN_NOFILTERS. `handOff`: its other writers are gone. After a
// failure the disk is as it was.
DiskLibError DiskLib_ForceLoadFilters(DiskLibHandle handle, bool handOff);
FiltLibContext* DiskLib_GetFiltLibContext(DiskLibHandle handle);  // NULL without filters
DiskLibError DiskLib_DoFilterPrivateOp(DiskLibHandle handle, const char* filter, void* buffer,
                                       uint64_t size, DiskLibProgressFunc progress,
                                       void* progressData, DiskLibMessageCB completion,
                                       void* completionData, MsgList** messages);
DiskLibError DiskLib_SyncFilters(DiskLibHandle handle);
// Lets the filters write out what they hold, and rest until the next request.
DiskLibError DiskLib_FlushFilters(DiskLibHandle handle, DiskLibProgressFunc progress,
                                  void* progressData, MsgList** messages);
DiskLibError DiskLib_NotifyUnstun(DiskLibHandle handle);
DiskLibError DiskLib_MapDiskToAdapter(DiskLibHandle handle, uint32_t adapter, uint32_t target,
                                      void* unused1, void* unused2, void* unused3);

// --- What filters are told

// The links were combined into the lowest of them, which gets the sidecars of the uppermost. The
// ring is for encrypted links, and made from the disk's own keys if it is NULL.
DiskLibError DiskLib_NotifyCollapse(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                    KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                                    void* progressData);
DiskLibError DiskLib_PrepareFiltersForMigration(DiskLibHandle handle,
                                                const FiltLibMigrationRequest* request);
void DiskLib_NotifyFiltersMigrationFailure(DiskLibHandle handle);

// --- Mirrors, by which the hypervisor's kernel writes to two places while a disk is moved

// Lets the disk's requests go through the kernel's node. Those in flight are waited for; no others
// may be made meanwhile. `metadata`: only those that come from the kernel's own filters. The old
// pair is for the detach, the new one belongs to the caller, who closes the object at the end.
// `openFlags` may be NULL.
DiskLibError DiskLib_InstallMirrorDriver(DiskLibHandle handle, const char* node, bool metadata,
                                         uint32_t* oldObject, uint64_t* oldFile,
                                         uint32_t* newObject, uint64_t* newFile,
                                         uint32_t* openFlags);
DiskLibError DiskLib_DetachMirrorDriver(DiskLibHandle handle, uint32_t object, uint64_t file,
                                        bool metadata);
}
