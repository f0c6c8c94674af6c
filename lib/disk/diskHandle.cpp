// Opening and closing disks, with everything that is attached to them; checks and repairs.
#include <chrono>
#include <cstring>
#include <memory>

#include "base/owned.h"
#include "base/util.h"
#include "disk/changeTrackingInt.h"
#include "disk/companionsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInfoInt.h"
#include "disk/diskLibPartitionsInt.h"
#include "disk/diskLibSizeInt.h"
#include "disk/ioFiltersInt.h"
#include "io/file.h"

namespace {

// The low 24 bits. DiskLib_OpenExWithInfo refuses a request with a flag above them: 0x1000001
// leaves 0x1000000 after masking, which isn't zero.
constexpr DiskLibOpenFlags namedFlags = 0xFFFFFF;

// Measures latencies for the log, from its construction on. The steady clock isn't adjusted, so a
// change of the system time doesn't distort the result.
class Stopwatch {
public:
    uint64_t Microseconds() const {
        using std::chrono::steady_clock;
        return std::chrono::duration_cast<std::chrono::microseconds>(steady_clock::now() - start)
            .count();
    }

private:
    std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
};

// Removes flags that have no effect any more and adds what others stand for.
DiskLibError NormaliseFlags(DiskLibOpenFlags* flags) {
    // Must come before OPEN_BUFFERED is removed, or the conflict would go unnoticed. It counts
    // with OPEN_NOIO too, which drops OPEN_DIRECT only further down.
    if ((*flags & OPEN_DIRECT) != 0 && (*flags & OPEN_BUFFERED) != 0) {
        Log("DISKLIB-LIB   : OPEN_DIRECT and OPEN_BUFFERED are mutually exclusive.\n");
        return DISKLIB_INVAL;
    }
    if ((*flags & OPEN_WRONLY) != 0) {
        Warning("DISKLIB-LIB   : Removing obsolete flag OPEN_WRONLY.\n");
        *flags &= ~OPEN_WRONLY;
    }
    if ((*flags & OPEN_BUFFERED) != 0) {
        Warning("DISKLIB-LIB   : Removing obsolete flag OPEN_BUFFERED.\n");
        *flags &= ~OPEN_BUFFERED;
    }
    // This expansion and the next come before the lock test because they decide it: OPEN_INFO_ONLY
    // brings OPEN_NOIO and so needs no lock, and OPEN_SESSION_LOCK brings the OPEN_LOCK that the
    // test asks for.
    if ((*flags & OPEN_INFO_ONLY) != 0) {
        *flags |= OPEN_NOIO | OPEN_INFO;
    }
    if ((*flags & OPEN_SESSION_LOCK) != 0) {
        *flags |= OPEN_LOCK;
    }
    // An open without I/O may do without a lock, and direct access means nothing to it; other
    // opens must ask for the lock.
    if ((*flags & OPEN_NOIO) != 0) {
        *flags &= ~OPEN_DIRECT;
    } else if ((*flags & OPEN_LOCK) == 0) {
        Log("DISKLIB-LIB   : OPEN_LOCK required unless OPEN_NOIO!\n");
        return DISKLIB_INVAL;
    }
    return DISKLIB_SUCCESS;
}

// Names of objects and of disks on other machines stay as they are; paths become absolute.
DiskLibError ResolveName(const char* name, Owned<char>* path) {
    constexpr char fullPathScheme[] = "fullpath://";
    if (strncmp(name, fullPathScheme, strlen(fullPathScheme)) == 0) {
        path->reset(UtilSafeStrdup0(name + strlen(fullPathScheme)));
        return DISKLIB_SUCCESS;
    }
    // Only a colon after the first @ marks a disk on another machine. The name user@host:disk is
    // kept, while in C:/a@b the colon comes before the @, so that name goes to File_FullPath.
    const char* at = strchr(name, '@');
    if (DiskLibIsPluginPath(name) || (at != nullptr && strchr(at, ':') != nullptr)) {
        path->reset(UtilSafeStrdup0(name));
        return DISKLIB_SUCCESS;
    }
    path->reset(File_FullPath(name));
    if (*path == nullptr) {
        const Owned<char> logName(DiskLibSanitizeFileName(name));
        DISKLIB_LOG(logError, "LIB   ", "Failed to get full path for '%s'.", logName.get());
        return DISKLIB_INVALIDDISK;
    }
    return DISKLIB_SUCCESS;
}

// Opens the chain and tries once more in two cases: if the disk needs hosted I/O, or if it is
// locked and DiskLibNotifyDiskLocked returns true. There is no third try.
DiskLibError OpenChain(DiskLibOpenParam* request, const char* logName, DiskChain** chain) {
    DiskLibError error = DiskChainOpen(request, chain);
    if (error == DISKLIB_OBJ_HOSTEDIO_REQUIRED && (request->flags & OPEN_HOSTEDIO) == 0) {
        DISKLIB_LOG(
            logDetail + 1, "LIB   ",
            "Chain open failed due to HOSTEDIO_REQUIRED, so retrying with OPEN_HOSTEDIO...");
        // Stays set in the caller's request, so that the handle's openFlags and the companions get
        // the mode in which the chain was really opened.
        request->flags |= OPEN_HOSTEDIO;
        // If the second try fails too, its error is dropped and the caller gets
        // DISKLIB_OBJ_HOSTEDIO_REQUIRED.
        if (DiskLibOk(DiskChainOpen(request, chain))) {
            error = DISKLIB_SUCCESS;
        }
    } else if (error == DISKLIB_LOCKED && (request->flags & OPEN_NOIO) == 0 &&
               DiskLibNotifyDiskLocked(request)) {
        error = DiskChainOpen(request, chain);
    }
    if (!DiskLibOk(error)) {
        Log_Level(logDetail + 1, "DISKLIB-LIB   :%s: chain %s open failed %s.\n", __func__, logName,
                  DiskLib_Err2String(error));
    }
    return error;
}

// Logs a failed close and leaves its weight to the caller: DiskLib_Check ignores it, as its
// findings are complete by then, while DiskLib_Repair returns it if the repair itself went well.
DiskLibError CloseAfter(DiskLibHandle handle, const char* fileName, const char* operation) {
    const DiskLibError error = DiskLib_Close(handle);
    if (!DiskLibOk(error)) {
        const Owned<char> logName(DiskLibSanitizeFileName(fileName));
        Log("DISKLIB-LIB   : Failed to close disk '%s' after %s: %s (%d).\n", logName.get(),
            operation, DiskLib_Err2String(error), error);
    }
    return error;
}

// --- Opening a disk that may need repair

// What came of a check: whether to open again, or the open's final result.
DiskLibError RepairIfSafe(const DiskLibOpenParam* param, const DiskLibCheckResults* results) {
    const Owned<char> logName(DiskLibSanitizeFileName(param->fileName));
    // Tested first, since not even OPEN_FORCE_REAPIR helps here: DiskLib_Repair refuses such
    // results.
    if (results->unrepairable) {
        Log("DISKLIB-LIB   : The disk %s has one or more internal errors that cannot be fixed. "
            "Restore from a backup copy of this disk. This is bug 1683.\n",
            logName.get());
        return DISKLIB_NEEDSREPAIR;
    }
    // Sectors that might be lost count like lost ones. With sectorsLost 0 and sectorsMaybeLost 8,
    // an open with OPEN_CHECK_REPAIR alone ends with DISKLIB_NEEDSREPAIR, and only
    // OPEN_FORCE_REAPIR goes on.
    const bool losesData =
        results->dataLoss || results->sectorsLost > 0 || results->sectorsMaybeLost > 0;
    if (losesData && (param->flags & OPEN_FORCE_REAPIR) == 0) {
        Log("DISKLIB-LIB   : Disk \"%s\" needs repair. Either restore from the backup copy of the "
            "disk or pass OPEN_FORCE_REAPIR flag which might cause data loss.\n",
            logName.get());
        return DISKLIB_NEEDSREPAIR;
    }
    Log("DISKLIB-LIB   : Attempting to repair the disk \"%s\"\n", logName.get());
    if (losesData) {
        Log_Level(logDetail + 2,
                  "DISKLIB-LIB   : %ld sectors of data will be lost and an additional %ld sectors "
                  "might be lost in the recovery process.\n",
                  results->sectorsLost, results->sectorsMaybeLost);
    }
    const DiskLibError error = DiskLib_Repair(param->fileName, param->cryptoParams,
                                              const_cast<DiskLibCheckResults*>(results));
    // Whatever stopped the repair, the caller learns just that the disk still needs one.
    return DiskLibOk(error) ? DISKLIB_SUCCESS : DISKLIB_NEEDSREPAIR;
}

// Works by file name, as check and repair each open the disk themselves and ask for its lock; the
// caller must not hold it open. Success means that another open is worth trying, also when the
// check found nothing to repair.
DiskLibError CheckAndRepair(const DiskLibOpenParam* param) {
    DiskLibCheckResults* results = nullptr;
    DiskLibError error = DiskLib_Check(param->fileName, param->cryptoParams, &results);
    if (!DiskLibOk(error)) {
        const Owned<char> logName(DiskLibSanitizeFileName(param->fileName));
        Log("DISKLIB-LIB   : Cannot check disk '%s' : %s.\n", logName.get(),
            DiskLib_Err2String(error));
        return error;
    }
    if (results->needsRepair || results->unrepairable) {
        error = RepairIfSafe(param, results);
    }
    DiskLib_CheckResultsFree(results);
    return error;
}

// Declared ahead because RepairParents calls it for the parent, which may have a parent to repair
// in its turn. The recursion goes from disk to disk until one opens or fails for good.
DiskLibError OpenAndRepair(const DiskLibOpenParam* param, DiskLibHandle* handle,
                           DiskLibInfo** info);

// Repairs the parents of a disk, of which one could not be opened.
DiskLibError RepairParents(const DiskLibOpenParam* param) {
    const Owned<char> logName(DiskLibSanitizeFileName(param->fileName));
    DiskLibOpenParam request = *param;
    // Here the child is opened without its parent, just to learn where that parent is.
    request.flags &= ~(OPEN_PARENT | OPEN_CHECK_REPAIR | OPEN_FORCE_REAPIR);
    DiskLibHandle child = nullptr;
    DiskLibInfo* childInfo = nullptr;
    DiskLibError error = DiskLibOpenInt(&request, true, false, &child, &childInfo, nullptr);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Cannot open child disk '%s' : %s.\n", logName.get(),
            DiskLib_Err2String(error));
        return error;
    }
    // Owns the info from here on, so that it outlives the child's handle and is freed on each
    // return.
    const OwnedDiskLibInfo info(childInfo);
    char* text = nullptr;
    error = DiskLib_GetParentFullPath(info->linkFileNames[0], info->parentFileNameHint, &text);
    const Owned<char> parentPath(text);
    DiskLib_Close(child);  // its lock would be in the way
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB   : Failed to get parent full path for '%s' : '%s'.\n", logName.get(),
            DiskLib_Err2String(error));
        return error;
    }
    // Starts again from the caller's parameters, so that the flags removed above are back if they
    // were set. OPEN_FORCE_REAPIR thus decides about losing data in the parents as well.
    request = *param;
    request.fileName = parentPath.get();
    // Enough for this open, which only shows that the parent can be opened. A repair on the way
    // goes through DiskLib_Repair, which opens the disk anew without this flag.
    request.flags |= OPEN_RDONLY;
    DiskLibHandle parent = nullptr;
    error = OpenAndRepair(&request, &parent, nullptr);
    if (!DiskLibOk(error)) {
        const Owned<char> parentName(DiskLibSanitizeFileName(parentPath.get()));
        Log("DISKLIB-LIB   : Cannot open parent disk '%s' : %s.\n", parentName.get(),
            DiskLib_Err2String(error));
        return error;
    }
    // Not kept open, because the caller opens the child again, and its parents with it.
    return DiskLib_Close(parent);
}

// One repair for a disk, and one for its parents: what isn't whole then never will be.
DiskLibError OpenAndRepair(const DiskLibOpenParam* param, DiskLibHandle* handle,
                           DiskLibInfo** info) {
    // The order matters. A disk that has been repaired may then report its parent and gets the
    // second step, but one that asks for a repair after its parents were done is returned as
    // failed. That makes three opens at most, and no loop.
    DiskLibError error = DiskLibOpenInt(param, true, false, handle, info, nullptr);
    if (error == DISKLIB_NEEDSREPAIR) {
        error = CheckAndRepair(param);
        if (DiskLibOk(error)) {
            error = DiskLibOpenInt(param, true, false, handle, info, nullptr);
        }
    }
    if (error == DISKLIB_OPENPARENT) {
        error = RepairParents(param);
        if (DiskLibOk(error)) {
            error = DiskLibOpenInt(param, true, false, handle, info, nullptr);
        }
    }
    return error;
}

}  // namespace

// Goes in stages: flags and name, chain, handle, checks, companions. Until the handle exists an
// error just returns; after that it has to go through DiskLib_Close. The caller's result pointers
// are written only when all stages have succeeded.
DiskLibError DiskLibOpenInt(const DiskLibOpenParam* param, bool checkCapacity, bool skipObjParams,
                            DiskLibHandle* result, DiskLibInfo** infoResult,
                            ChainInfo** chainInfoResult) {
    const Stopwatch stopwatch;
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (param->fileName == nullptr || result == nullptr) {
        return DISKLIB_INVAL;
    }
    const Owned<char> logName(DiskLibSanitizeFileName(param->fileName));
    // Logs the flags as the caller passed them, not the normalised ones.
    const auto fail = [&](DiskLibError error) {
        Log("DISKLIB-LIB   : Failed to open '%s' with flags %#x %s (%d).\n", logName.get(),
            param->flags, DiskLib_Err2String(error), error);
        return error;
    };
    // A copy, since normalising and the second try in OpenChain change the flags, and the caller's
    // parameters must stay as they are.
    DiskLibOpenParam request = *param;
    Owned<char> path;
    DiskLibError error = NormaliseFlags(&request.flags);
    if (DiskLibOk(error)) {
        error = ResolveName(param->fileName, &path);
    }
    if (!DiskLibOk(error)) {
        return fail(error);
    }
    // Borrowed from path, which therefore has to live as long as the request.
    request.fileName = path.get();
    Log_Level(logDetail, "DISKLIB-LIB   : Opening \"%s\": flags \"0x%08x\"\n", logName.get(),
              request.flags);
    DiskChain* chain = nullptr;
    error = OpenChain(&request, logName.get(), &chain);
    if (!DiskLibOk(error)) {
        return fail(error);
    }
    auto* handle = new DiskLibHandleInt();
    handle->chain = chain;
    handle->openFlags = request.flags;
    // Pool and list entry must be in place before the next step that can fail: DiskLib_Close
    // refuses a handle that it can't validate, and closing empties the pool.
    PoolCtx_Init(&handle->requestPool, DiskLibRequestSize());
    DiskLibAddHandleToList(handle);

    DiskLibInfo* infoText = nullptr;
    ChainInfo* chainText = nullptr;
    error = DiskLibGetInfo(handle, &infoText, true, skipObjParams, &chainText);
    // Ownership is taken before the error is looked at, so that whatever came back is freed on the
    // failing way too.
    OwnedDiskLibInfo info(infoText);
    OwnedChainInfo chainInfo(chainText);
    if (DiskLibOk(error) && checkCapacity) {
        error = DiskLibIsCapacitySupported(chain->capacity, info->topCreateType, false, path.get());
    }
    if (DiskLibOk(error) && (request.flags & OPEN_NOIO) == 0) {
        error = DiskLibPartitionedDeviceSanity(handle, chainInfo.get());
    }
    // Comes last, so that no companions are started for a disk that one of the checks refuses.
    if (DiskLibOk(error)) {
        error = DiskLibStartCompanions(handle, &request, info.get(), chainInfo.get());
    }
    if (!DiskLibOk(error)) {
        // Undoes everything since the chain was opened, the chain included. An error of its own is
        // dropped in favour of the one that led here.
        DiskLib_Close(handle);
        return fail(error);
    }
    // Has to come before the releases below, after which info is empty and its createType can't be
    // read.
    Log_Level(logDetail,
              "DISKLIB-LIB   : Opened \"%s\" (flags %#x, type %s, handle %p, latencyUS %lu).\n",
              logName.get(), request.flags, DiskLib_CreateTypeStr(info->createType),
              static_cast<void*>(handle), stopwatch.Microseconds());
    // Without a taker the info stays with its owner and is freed on return.
    if (infoResult != nullptr) {
        *infoResult = info.release();
    }
    if (chainInfoResult != nullptr) {
        *chainInfoResult = chainInfo.release();
    }
    *result = handle;
    return DISKLIB_SUCCESS;
}

// The other public open functions end here. It filters the caller's flags and chooses between a
// plain open and one with repair; DiskLibOpenInt has neither filter, so that code inside the
// library can pass flags that are stopped here.
DiskLibError DiskLib_OpenExWithInfo(const DiskLibOpenParam* param, DiskLibHandle* handle,
                                    DiskLibInfo** info) {
    DiskLibOpenParam request = *param;
    if ((request.flags & OPEN_SPECIAL_FASTUPDATE) != 0) {
        const Owned<char> logName(DiskLibSanitizeFileName(param->fileName));
        Log("DISKLIB-LIB   : Ignoring externally specified OPEN_SPECIAL_FASTUPDATE on \"%s\".\n",
            logName.get());
        // Dropped and not refused, so the open goes on without it.
        request.flags &= ~OPEN_SPECIAL_FASTUPDATE;
    }
    if ((request.flags & ~namedFlags) != 0) {
        Log("DISKLIB-LIB   : Special flags overlap (0x%x)?\n", request.flags);
        return DISKLIB_INVAL;
    }
    // Either flag is enough: OPEN_FORCE_REAPIR alone starts check and repair, too.
    if ((request.flags & (OPEN_CHECK_REPAIR | OPEN_FORCE_REAPIR)) != 0) {
        return OpenAndRepair(&request, handle, info);
    }
    // Without I/O a disk that the host can't use may still be opened, for instance by
    // DiskLib_Check.
    const bool checkCapacity = (request.flags & OPEN_NOIO) == 0;
    return DiskLibOpenInt(&request, checkCapacity, false, handle, info, nullptr);
}

DiskLibError DiskLib_OpenEx(const DiskLibOpenParam* param, DiskLibHandle* handle) {
    return DiskLib_OpenExWithInfo(param, handle, nullptr);
}

DiskLibError DiskLib_OpenWithInfo(const char* fileName, DiskLibOpenFlags flags,
                                  KeySafeUserRing* cryptoParams, DiskLibHandle* handle,
                                  DiskLibInfo** info) {
    // Zeroed, so that fields that aren't set here have a defined value.
    DiskLibOpenParam param = {};
    param.fileName = fileName;
    param.flags = flags;
    param.cryptoParams = cryptoParams;
    return DiskLib_OpenExWithInfo(&param, handle, info);
}

DiskLibError DiskLib_Open(const char* fileName, DiskLibOpenFlags flags,
                          KeySafeUserRing* cryptoParams, DiskLibHandle* handle) {
    return DiskLib_OpenWithInfo(fileName, flags, cryptoParams, handle, nullptr);
}

DiskLibError DiskLibCloseChainOfHandle(DiskLibHandle handle) {
    const DiskLibError error =
        handle->chain != nullptr ? DiskChainClose(handle->chain) : DISKLIB_SUCCESS;
    PoolCtx_FreeAll(&handle->requestPool);  // requests that the chain waited for are back in it
    // Freed even if the chain failed to close, so the handle must not be used again whatever is
    // returned.
    delete handle;
    return error;
}

// After DISKLIB_NOINIT or DISKLIB_INVAL nothing has been touched. With any other result, errors
// included, the handle is gone and must not be closed a second time.
DiskLibError DiskLib_Close(DiskLibHandle handle) {
    if (!DiskLibIsInitialized()) {
        return DISKLIB_NOINIT;
    }
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    const Stopwatch stopwatch;
    const auto address = reinterpret_cast<uintptr_t>(handle);  // for the log, when it is gone
    Log_Level(logDetail + 4, "DISKLIB-LIB   : %s(%#lx)\n", __func__, address);
    // Comes first, while the companions still have an open chain beneath them. An error is kept
    // for the end and doesn't stop the closing.
    const DiskLibError digestError = DiskLibStopCompanions(handle);
    DiskLibRemoveDiskHandle(handle);
    const DiskLibError error = DiskLibCloseChainOfHandle(handle);
    if (!DiskLibOk(error) || !DiskLibOk(digestError)) {
        Log("DISKLIB-LIB   : Failed to close handle \"%#lx\".\n", address);
        // An error of the chain outranks one of the companions, which is reported as
        // DISKLIB_DIGEST whatever its own code was.
        return !DiskLibOk(error) ? error : DISKLIB_DIGEST;
    }
    Log_Level(logDetail + 4, "DISKLIB-LIB   : Closed %#lx (latencyUS %lu).\n", address,
              stopwatch.Microseconds());
    return DISKLIB_SUCCESS;
}

// Success means that the check ran, not that the disk is whole: that is in the results, which the
// caller frees with DiskLib_CheckResultsFree.
DiskLibError DiskLib_Check(const char* fileName, KeySafeUserRing* cryptoParams,
                           DiskLibCheckResults** results) {
    DiskLibHandle handle = nullptr;
    // OPEN_NOIO also leaves out the tests of capacity and partitions, so disks that a normal open
    // refuses can be checked. OPEN_HOSTEDIO from the start spares the second try in OpenChain.
    DiskLibError error = DiskLib_Open(fileName, OPEN_NOIO | OPEN_RDONLY | OPEN_LOCK | OPEN_HOSTEDIO,
                                      cryptoParams, &handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    auto summary = std::make_unique<DiskLibCheckResults>();
    DiskChainCheckResults* chainResults = nullptr;
    error = DiskChainCheck(handle->chain, summary.get(), &chainResults);
    // Set before the error is tested, so that the summary owns it either way. It is null if no
    // link had anything to report or if the check failed.
    summary->chainResults = chainResults;
    CloseAfter(handle, fileName, "check");
    if (!DiskLibOk(error)) {
        DiskLib_CheckResultsFree(summary.release());
        return error;
    }
    *results = summary.release();
    return DISKLIB_SUCCESS;
}

// Applies the results of an earlier DiskLib_Check. The chain is opened anew and results are
// matched to links by number, so its links must not have changed in between. The results still
// belong to the caller afterwards.
DiskLibError DiskLib_Repair(const char* fileName, KeySafeUserRing* cryptoParams,
                            DiskLibCheckResults* results) {
    if (results == nullptr) {
        return DISKLIB_INVAL;
    }
    if (results->unrepairable) {
        Log("DISKLIB-LIB   : Can't repair unrepairable disk\n");
        return DISKLIB_INVAL;
    }
    // Returns before the disk is opened, so one that needs no repair isn't even locked.
    if (!results->needsRepair) {
        return DISKLIB_SUCCESS;
    }
    DiskLibHandle handle = nullptr;
    // The flags of the check without OPEN_RDONLY, since a repair has to write.
    DiskLibError error =
        DiskLib_Open(fileName, OPEN_NOIO | OPEN_LOCK | OPEN_HOSTEDIO, cryptoParams, &handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Done before the repair, so that it holds even if the repair stops halfway.
    handle->writesUntracked = true;  // what is lost has changed, too
    DiskLibForgetChanges(handle);
    error =
        DiskChainRepair(handle->chain, static_cast<DiskChainCheckResults*>(results->chainResults));
    const DiskLibError closeError = CloseAfter(handle, fileName, "repair ");
    return DiskLibOk(error) ? closeError : error;
}

void DiskLib_CheckResultsFree(DiskLibCheckResults* results) {
    if (results == nullptr) {
        return;
    }
    // Null here is normal, as a check without findings leaves no chain results.
    DiskChainCheckResultsFree(static_cast<DiskChainCheckResults*>(results->chainResults));
    delete results;
}

DiskLibError DiskLib_RefreshDescriptor(DiskLibHandle handle, KeySafeUserRing* cryptoParams) {
    return DiskLibHandleIsValid(handle) ? DiskChainRefreshDescriptor(handle->chain, cryptoParams)
                                        : DISKLIB_INVAL;
}

bool DiskLib_IsDescriptorFile(const char* path) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_NOIO | OPEN_DESCRIPTOR_ONLY;
    DiskChain* chain = nullptr;
    // A null path isn't opened but takes the same way as a failed open, to the log line and false.
    const DiskLibError error = path != nullptr ? DiskChainOpen(&request, &chain) : DISKLIB_INVAL;
    if (!DiskLibOk(error)) {
        MISC_LOG(logInfo, "Failed to open '%s': %s", path != nullptr ? path : "(null)",
                 DiskLib_Err2String(error));
    }
    return DiskLibOk(error);
}
