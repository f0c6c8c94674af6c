// What is attached to an open disk beside its chain: digests, sidecars, change tracking, I/O
// filters and the kernel's view of the chain. None of it exists yet, so everything here attaches
// nothing and succeeds.
#pragma once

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

// Takes the chain's information.
DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* info);
DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing);
