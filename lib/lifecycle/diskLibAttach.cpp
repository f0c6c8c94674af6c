// Joining a chain that was opened in two pieces.
#include "companion/digestLib.h"
#include "disk/changeTrackingInt.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/sidecarsInt.h"

namespace {

DiskLibError StartCompanions(DiskLibHandle handle) {
    DiskLibInfo* record = nullptr;
    ChainInfo* chainRecord = nullptr;
    DiskLibError error = DiskLibGetInfo(handle, &record, false, false, &chainRecord);
    const OwnedDiskLibInfo info(record);
    const OwnedChainInfo chain(chainRecord);
    if (DiskLibOk(error)) {
        error = DiskLibVDFMInit(handle, chain.get(), nullptr);
    }
    if (DiskLibOk(error)) {
        error = DiskLibSidecarInit(handle, false);
    }
    if (DiskLibOk(error)) {
        error = DiskLibFiltLibInit(handle, info.get(), false);
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to attach what belongs to the disk: %s (0x%x).\n",
            DiskLib_Err2String(error), error);
    }
    return error;
}

void StopCompanions(DiskLibHandle handle) {
    DiskLibFiltLibExit(handle);
    DiskLibSidecarExit(handle);
    DiskLibVDFMShutdown(handle);
}

DiskLibError Join(DiskLibHandle parent, DiskLibHandle child, bool* joined);

// The digest of the child is on top of the parent's from now on.
DiskLibError JoinDigests(DiskLibHandle parent, DiskLibHandle child) {
    for (const DiskLibHandle disk : {parent, child}) {
        if (DigestLib_ForceSync(disk->digest) != DIGESTLIB_SUCCESS) {
            Log("DISKLIB-LIB_CHAINMODIFY   : %s: could not sync header for digest disk.\n",
                "DiskLib_Attach");
        }
    }
    bool joined = false;
    const DiskLibError error = Join(DiskLibDigestDisk(parent), DiskLibDigestDisk(child), &joined);
    if (joined) {
        DigestLib_FileReleaseResources(parent->digest);
        parent->digest = nullptr;
    }
    DigestLib_ResumeSync(child->digest);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: could not attach digest disks: %s (%d).\n",
            "DiskLib_Attach", DiskLib_Err2String(error), error);
    }
    return error;
}

// `joined`: the parent's handle is gone.
DiskLibError Join(DiskLibHandle parent, DiskLibHandle child, bool* joined) {
    DiskLibError error = DiskLib_IsAttachPossible(parent, child);
    if (DiskLibOk(error) &&
        (DiskLibDigestDisk(parent) == nullptr) != (DiskLibDigestDisk(child) == nullptr)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : %s: digest disks absent on one of the chain.\n",
            "DiskLib_Attach");
        error = DISKLIB_INVAL;
    }
    if (DiskLibOk(error) && DiskLibDigestDisk(parent) != nullptr) {
        error = JoinDigests(parent, child);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLib_Wait(child);
    DiskLib_Wait(parent);
    DiskLibBlockTrackShutdown(child, TrackingEnd::Pause);
    StopCompanions(child);
    DiskLibBlockTrackShutdown(parent, TrackingEnd::Suspend);
    StopCompanions(parent);
    error = DiskChainAttach(parent->chain, child->chain);
    if (DiskLibOk(error)) {
        parent->chain = nullptr;  // the child has all of it
        DiskLibRemoveDiskHandle(parent);
        DiskLibCloseChainOfHandle(parent);
        *joined = true;
    }
    const DiskLibError companionError = StartCompanions(child);
    DiskLibBlockTrackContinue(child);
    return DiskLibOk(error) ? companionError : error;
}

}  // namespace

DiskLibError DiskLib_IsAttachPossible(DiskLibHandle parent, DiskLibHandle child) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(parent) || !DiskLibHandleIsValid(child) || parent == child) {
        return DISKLIB_INVAL;
    }
    return DiskChainIsAttachPossible(parent->chain, child->chain);
}

DiskLibError DiskLib_Attach(DiskLibHandle parent, DiskLibHandle child) {
    bool joined = false;
    const DiskLibError error = Join(parent, child, &joined);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_CHAINMODIFY   : Failed to attach %p to %p: %s.\n", child, parent,
            DiskLib_Err2String(error));
    }
    if (!joined && parent != child && DiskLibHandleIsValid(parent)) {
        const DiskLibError closeError = DiskLib_Close(parent);
        if (!DiskLibOk(closeError)) {
            DISKLIB_LOG(logInfo, "LIB_CHAINMODIFY   ", "failed to close parent: %s (%d)",
                        DiskLib_Err2String(closeError), closeError);
        }
    }
    return error;
}
