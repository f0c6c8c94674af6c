/*
 * Answers the calls that a disk makes to its companions while it is opened, grown, copied,
 * combined or deleted. The functions keep no state and don't look at the handles they get, so
 * paired calls such as start and end depend on nothing from each other here. Progress functions
 * are never called. Results that stand for an attached object come back as NULL or false, which
 * tells the caller that there is nothing to undo later.
 */
#include "disk/companionHooksInt.h"

DiskLibError DiskLibDigestOpen(DiskLibHandle, const DiskLibOpenParam*, const DiskLibInfo*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibDigestClose(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibVDFMInit(DiskLibHandle, const ChainInfo*, const char*) {
    return DISKLIB_SUCCESS;
}

void DiskLibVDFMShutdown(DiskLibHandle) {}

DiskLibError DiskLibSidecarInit(DiskLibHandle, bool) {
    return DISKLIB_SUCCESS;
}

void DiskLibSidecarExit(DiskLibHandle) {}

DiskLibError DiskLibFiltLibInit(DiskLibHandle, const DiskLibInfo*, bool) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibFiltLibExit(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

// False says that no filter let go, so the disk has to be taken as still locked.
bool DiskLibNotifyDiskLocked(const DiskLibOpenParam*) {
    return false;
}

void DiskLibMarkChanged(DiskLibHandle, uint64_t, uint64_t) {}

DiskLibError DiskLibBlockTrackResume(DiskLibHandle, const char*, DiskLibOpenFlags,
                                     const ChainInfo*) {
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackShutdown(DiskLibHandle, uint32_t) {}

// Adds nothing to `files`; whatever the caller had in the list stays there.
DiskLibError DiskLibNotifyDelete(DiskLibHandle, bool, std::vector<std::string>*) {
    return DISKLIB_SUCCESS;
}

void DiskLibDigestUnlink(const char*, const char*) {}

DiskLibError DiskLibRenameCompanions(DiskLibHandle, const char*, const char*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibPrepareGrow(DiskLibHandle, uint64_t, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibFinishGrow(DiskLibHandle, uint64_t) {
    return DISKLIB_SUCCESS;
}

// Owns `info` from here on and frees it at once, since no sub-chain keeps it. The caller must
// neither use nor free it afterwards, even though the call succeeds.
DiskLibError ChainQlxOpenSubChain(DiskChain*, DiskLibOpenFlags, ChainInfo* info) {
    DiskChainFreeInfo(info);
    return DISKLIB_SUCCESS;
}

DiskLibError ChainQlxCloseSubChain(DiskChain*, bool) {
    return DISKLIB_SUCCESS;
}

// `node` and `handleID` are left unwritten, so they mean nothing after this error.
DiskLibError ChainQlxOpenCOWNodeAtOffset(DiskChain*, uint32_t, uint64_t, void*, uint32_t*,
                                         uint64_t*) {
    return DISKLIB_NOTSUPPORTED;
}

// Both results are NULL even when a policy or a list of filters is given: it is neither checked
// nor reported as ignored.
DiskLibError DiskLibGetFilterConfig(const char*, const char*, void*, char** normalisedPolicy,
                                    void** config) {
    *normalisedPolicy = nullptr;
    *config = nullptr;
    return DISKLIB_SUCCESS;
}

void DiskLibFilterConfigFree(void*) {}

// Fits DiskLibGetFilterConfig, which gives out no configuration but NULL.
bool DiskLibFilterConfigEncrypts(const void*) {
    return false;
}

DiskLibError DiskLibFilterAndSidecarReInit(DiskLibHandle, const DiskLibInfo*, bool) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifyDiskCreate(DiskLibHandle, const void*, const DiskLibInfo*,
                                     DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

// With `detached` false the caller has no filters to attach again once the child is made.
DiskLibError DiskLibVDFMDetachFilters(DiskLibHandle, bool* detached) {
    *detached = false;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibVDFMAttachFilters(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

bool DiskLibHasOpenDigest(DiskLibHandle) {
    return false;
}

DiskLibError DiskLibDigestCreateChild(DiskLibHandle, DiskLibCreateParam*, DiskLibProgressFunc,
                                      void*) {
    return DISKLIB_SUCCESS;
}

// DiskLibDigestCreateChild makes nothing, so there is nothing to take back.
void DiskLibDigestRollback(DiskLibHandle, DiskLibCreateParam*) {}

DiskLibError DiskLibDigestAttachToChild(DiskLibHandle, DiskLibHandle, const DiskLibCreateParam*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibBlockTrackPreChild(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_BlockTrackClone(DiskLibHandle, DiskLibHandle, const char*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibSidecarClone(DiskLibHandle, DiskLibHandle, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibSidecarReInit(DiskLibHandle) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibNotifySnapshot(DiskLibHandle, const char*, const DiskLibInfo*, uint32_t) {
    return DISKLIB_SUCCESS;
}

// The NULL goes back into DiskLibBlockTrackEndCombine, which ignores it whether the combine
// succeeded or not.
DiskLibError DiskLibBlockTrackStartCombine(DiskLibHandle, uint32_t, void** tracking) {
    *tracking = nullptr;
    return DISKLIB_SUCCESS;
}

void DiskLibBlockTrackEndCombine(DiskLibHandle, void*, bool) {}

DiskLibError DiskLibNotifyCollapse(DiskLibHandle, uint32_t, uint32_t, DiskLibProgressFunc, void*) {
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibCreateChildNative(DiskLibHandle, DiskLibCreateParam*, DiskLibProgressFunc,
                                      void*) {
    return DISKLIB_NOTSUPPORTED;
}

// The parameters aren't looked at, so a dry run gets the same refusal as a real copy. The code
// differs from the DISKLIB_NOTSUPPORTED of DiskLibCreateChildNative, so a test for one doesn't
// catch the other.
DiskLibError DiskLibCloneNative(DiskLibHandle, DiskLibCreateParam*) {
    return DISKLIB_UNSUPPORTEDFEATURE;
}

// Refuses before any range is copied, so the destination is as it was and the whole copy is still
// to be done.
DiskLibError DiskLibOffloadCopy(DiskLibHandle, DiskLibHandle, const DiskLibCopyRange*, uint32_t,
                                bool, uint32_t, DiskLibProgressFunc, void*) {
    return DISKLIB_NOTSUPPORTED;
}
