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
DiskLibError DiskLibBlockTrackResume(DiskLibHandle handle, const char* path, DiskLibOpenFlags flags,
                                     const ChainInfo* info);
void DiskLibBlockTrackShutdown(DiskLibHandle handle, uint32_t mode);

// Takes the chain's information.
DiskLibError ChainQlxOpenSubChain(DiskChain* chain, DiskLibOpenFlags flags, ChainInfo* info);
DiskLibError ChainQlxCloseSubChain(DiskChain* chain, bool closing);
