// What is attached to an open disk beside its chain: digests, sidecars, change tracking, I/O
// filters and the kernel's view of the chain. None of it exists yet, so everything here attaches
// nothing and succeeds; only what the storage itself would copy is refused, and nodes of the
// kernel.
#pragma once

#include <string>
#include <vector>

#include "disk/diskChainInt.h"

DiskLibError DiskLibDigestOpen(DiskLibHandle handle, const DiskLibOpenParam* param,
                               const DiskLibInfo* info);
DiskLibError DiskLibDigestClose(DiskLibHandle handle);
DiskLibError DiskLibVDFMInit(DiskLibHandle handle, const ChainInfo* info, const char* aioMgrName);
void DiskLibVDFMShutdown(DiskLibHandle handle);
DiskLibError DiskLibSidecarInit(DiskLibHandle handle, bool force);
void DiskLibSidecarExit(DiskLibHandle handle);
DiskLibError DiskLibFiltLibInit(DiskLibHandle handle, const DiskLibInfo* info, bool force);
DiskLibError DiskLibFiltLibExit(DiskLibHandle handle);
// Asks the filters of a locked disk to let go of it. Whether they did.
bool DiskLibNotifyDiskLocked(const DiskLibOpenParam* param);
// A range of the disk was written.
void DiskLibMarkChanged(DiskLibHandle handle, uint64_t startSector, uint64_t numSectors);
DiskLibError DiskLibBlockTrackResume(DiskLibHandle handle, const char* path, DiskLibOpenFlags flags,
                                     const ChainInfo* info);
void DiskLibBlockTrackShutdown(DiskLibHandle handle, uint32_t mode);
// The open disk is about to be deleted, with the files that this lists: its sidecars and its change
// tracking file.
DiskLibError DiskLibNotifyDelete(DiskLibHandle handle, bool marked,
                                 std::vector<std::string>* files);
void DiskLibDigestUnlink(const char* diskPath, const char* digestName);
// The files of the open disk have new names, and its new descriptor stands: lets change tracking,
// sidecars and the digest follow. After a failure they have their old names.
DiskLibError DiskLibRenameCompanions(DiskLibHandle handle, const char* source,
                                     const char* destination);

// The open disk is about to grow, in sectors: I/O filters may refuse, and so does a digest that
// can't cover the disk any more. Change tracking ends until the second call, which says what size
// the disk has then.
DiskLibError DiskLibPrepareGrow(DiskLibHandle handle, uint64_t capacity,
                                DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibFinishGrow(DiskLibHandle handle, uint64_t capacity);

// Takes the chain's information.
DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* info);
DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing);
DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain* chain, uint32_t offset, uint64_t argument,
                                         void* record, uint32_t* node, uint64_t* handleID);

// --- Children and copies

// A storage policy or a list of filters, as the configuration of a new disk's I/O filters; NULL for
// none. The policy may come back in another form, malloc'ed. Freed with DiskLibFilterConfigFree.
DiskLibError DiskLibGetFilterConfig(const char* policy, const char* specList, void* parentFilters,
                                    char** normalisedPolicy, void** config);
void DiskLibFilterConfigFree(void* config);
bool DiskLibFilterConfigEncrypts(const void* config);
// What a new disk's own database asks for. `force`: also on a disk open without I/O.
DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle handle, const DiskLibInfo* info,
                                           bool force);
DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle handle, const void* config,
                                     const DiskLibInfo* info, DiskLibProgressFunc progress,
                                     void* progressData);
// Kernel filters let go of a parent while its child is made. `detached` says whether to attach them
// again.
DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle handle, bool* detached);
DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle handle);
bool DiskLibHasOpenDigest(DiskLibHandle handle);
// The digest of a parent gets a child of its own before the parent does, which is taken back when
// that fails.
DiskLibError DiskLibDigestCreateChild(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);
void DiskLibDigestRollback(DiskLibHandle parent, DiskLibCreateParam* param);
DiskLibError DiskLibDigestAttachToChild(DiskLibHandle parent, DiskLibHandle child,
                                        const DiskLibCreateParam* param);
// Whether change tracking allows a child now.
DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle parent);
DiskLibError DiskLib_BlockTrackClone(DiskLibHandle source, DiskLibHandle destination,
                                     const char* destinationName);
DiskLibError DiskLibSidecarClone(DiskLibHandle source, DiskLibHandle destination,
                                 DiskLibProgressFunc progress, void* progressData);
DiskLibError DiskLibSidecarReInit(DiskLibHandle handle);
DiskLibError DiskLibNotifySnapshot(DiskLibHandle destination, const char* filters,
                                   const DiskLibInfo* destinationInfo, uint32_t kind);

// --- Combining

// Prepares the tracking of the link that gets the data of those above it, and ends that.
DiskLibError DiskLibBlockTrackStartCombine(DiskLibHandle handle, uint32_t destination,
                                           void** tracking);
void DiskLibBlockTrackEndCombine(DiskLibHandle handle, void* tracking, bool succeeded);
// Tells the I/O filters, and copies sidecars to the destination.
DiskLibError DiskLibNotifyCollapse(DiskLibHandle handle, uint32_t firstLink, uint32_t numLinks,
                                   DiskLibProgressFunc progress, void* progressData);

// --- Snapshots and copies that the storage itself makes

DiskLibError DiskLibCreateChildNative(DiskLibHandle parent, DiskLibCreateParam* param,
                                      DiskLibProgressFunc progress, void* progressData);

// A copy that the storage makes; for a dry run only the answer whether it can.
DiskLibError DiskLibCloneNative(DiskLibHandle source, DiskLibCreateParam* param);
// The hypervisor's data mover copies the ranges for a world.
DiskLibError DiskLibOffloadCopy(DiskLibHandle source, DiskLibHandle destination,
                                const DiskLibCopyRange* ranges, uint32_t count, bool skipZeros,
                                uint32_t worldID, DiskLibProgressFunc progress, void* progressData);
