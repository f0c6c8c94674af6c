// The filters' statuses: their texts, and what the results of the layers below become among them.
//
// Back ends, I/O managers and poll loops can be the host's own, and so can their errors: whatever
// isn't known here is a plain failure.
#include <cerrno>

#include "base/verify.h"
#include "disk/diskLibError.h"
#include "disk/ioFiltersInt.h"
#include "filter/filtLibInt.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "system/mlbStatus.h"
#include "system/msgId.h"

namespace {

// What each status becomes among the disk library's results; DISKLIB_FILTLIB keeps it.
struct Status {
    // Adjacent literals form it at compile time, so a pointer to it stays valid for the whole run
    // and is not to be freed.
    const char* text;  // with its message id
    // The default doubles as a mark: DiskLib_MakeErrorFromFiltLib packs the status number into the
    // result only where it finds this value. An entry with a code of its own gives that code
    // alone.
    DiskLibError error = DISKLIB_FILTLIB;
};
// The name becomes part of the id and the literals join, so STATUS(busy, "Busy") is
// "@&!*@*@(msg.iofilter.busy)Busy". The text must therefore be a string literal, not a variable.
#define STATUS(name, text) "@&!*@*@(msg.iofilter." #name ")" text
// Indexed by the number of the status, so the entries must stand in the order of DulseStatus:
// success is 0, badParam 3, notFound 11, stunError 33. A new status needs its entry at the same
// position.
constexpr Status allStatuses[] = {
    {STATUS(success, "Operation successful"), DISKLIB_SUCCESS},
    {STATUS(failure, "Operation failed")},
    {STATUS(noMemory, "Memory allocation failed")},
    {STATUS(badParam, "Bad parameter"), DISKLIB_INVAL},
    {STATUS(async, "IO deferred"), DISKLIB_ASYNC},
    {STATUS(noIO, "Disk opened NO_IO"), DISKLIB_NOIO},
    {STATUS(readOnly, "Disk read-only"), DISKLIB_RDONLY},
    {STATUS(noSpace, "Not enough space"), DISKLIB_NOSPACE},
    {STATUS(outOfRange, "Access out of range"), DISKLIB_OUTOFRANGE},
    {STATUS(invalidDisk, "Invalid disk handle"), DISKLIB_INVALIDDISK},
    {STATUS(notSupported, "Operation not supported"), DISKLIB_UNSUPPORTEDFEATURE},
    {STATUS(notFound, "Object not found")},
    {STATUS(noResources, "Not enough resources")},
    {STATUS(sidecarLimit, "Sidecar limit reached")},
    {STATUS(cancelled, "Operation cancelled"), DISKLIB_CANCELLED},
    {STATUS(ioAborted, "IO was aborted")},
    {STATUS(alreadyExists, "File already exists"), DISKLIB_FILEEXISTS},
    {STATUS(misaligned, "Parameters misaligned")},
    {STATUS(busy, "Busy"), DISKLIB_BUSY},
    {STATUS(noConnection, "No connection")},
    {STATUS(permDevLoss, "Device is permanently unavailable")},
    {STATUS(limitExceeded, "Limit exceeded")},
    {STATUS(ioError, "IO error")},
    {STATUS(retry, "Retry operation")},
    {STATUS(invalidAddress, "Invalid address")},
    {STATUS(noAccess, "Permission denied"), DISKLIB_NOPERMISSION},
    {STATUS(scsiReservationConflict, "SCSI reservation conflict")},
    {STATUS(timeout, "Timeout")},
    {STATUS(systemError, "System error")},
    {STATUS(filterFailure, "Filter failure")},
    {STATUS(invalidFilterName, "Invalid filter name")},
    {STATUS(unsupportedPolicy, "Unsupported policy")},
    {STATUS(pluginError, "Plugin loading error")},
    {STATUS(stunError, "Stun required")},
};
// This proves only that the number of entries is right. Two entries that changed places would
// still pass, and each status would then get the other's text and error.
static_assert(std::size(allStatuses) == DULSE_NUM_STATUSES);

// The array's length is deduced from the argument, so a table can grow without a change here. The
// index is 64 bits wide so that a large result is compared whole and not cut down to a valid index
// first.
template <size_t count>
DulseStatus Lookup(const DulseStatus (&statuses)[count], uint64_t index) {
    return index < count ? statuses[index] : DULSE_FAILURE;
}

}  // namespace

// For callers that hold a genuine status: a number outside the table is a broken precondition here
// and ends in NOT_REACHED. Numbers from elsewhere go through FiltLibCheckedStatus first, or to
// DiskLibFilterStatusToMsgString.
const char* FiltLib_ErrorToMsgString(DulseStatus status) {
    if (status >= DULSE_NUM_STATUSES) {
        NOT_REACHED();
    }
    return allStatuses[status].text;
}

// Takes the same entry as FiltLib_ErrorToMsgString, with the same precondition, and keeps only the
// English part of what SplitMsgId makes of it.
const char* FiltLib_ErrorToString(DulseStatus status) {
    return SplitMsgId(FiltLib_ErrorToMsgString(status)).english;
}

// Compares the raw number before the cast, so that the result can always index allStatuses. With
// 34 statuses 33 stays as it is, while 34 becomes DULSE_FAILURE.
DulseStatus FiltLibCheckedStatus(uint32_t status) {
    return status < DULSE_NUM_STATUSES ? static_cast<DulseStatus>(status) : DULSE_FAILURE;
}

// Accepts any number, unlike FiltLib_ErrorToMsgString: 200, say, gives the text of DULSE_FAILURE.
// The message id is still in front of the text.
const char* DiskLibFilterStatusToMsgString(uint32_t status) {
    return allStatuses[FiltLibCheckedStatus(status)].text;
}

// The way back is FiltLibDiskLibErrorToDULSEStatus. Number 11, not found, has no code of its own
// and becomes DISKLIB_FILTLIB | 0xB00, from which 11 can be read again. Number 3, a bad parameter,
// becomes plain DISKLIB_INVAL. An unknown number is made DULSE_FAILURE first, so it travels as
// 0x100.
DiskLibError DiskLib_MakeErrorFromFiltLib(uint32_t number) {
    const DulseStatus status = FiltLibCheckedStatus(number);
    const DiskLibError error = allStatuses[status].error;
    // The low eight bits hold the disk library's code and the status goes above them. The shift
    // binds tighter than the OR, so only the status is moved.
    return error == DISKLIB_FILTLIB ? error | status << 8 : error;
}

// Expects the positive values of errno; a negated one matches no case. The layers above end here
// when their error wraps one of the system's.
DulseStatus FiltLibErrnoToDULSEStatus(int error) {
    switch (error) {
        case 0:
            return DULSE_SUCCESS;
        case ENOENT:
            return DULSE_NOT_FOUND;
        case EIO:
            return DULSE_IO_ERROR;
        // Both mean that something has run out for now, so they share a status; EAGAIN doesn't
        // become DULSE_RETRY.
        case EAGAIN:
        case EMFILE:
            return DULSE_NO_RESOURCES;
        case ENOMEM:
            return DULSE_NO_MEMORY;
        case EBUSY:
            return DULSE_BUSY;
        case EEXIST:
            return DULSE_ALREADY_EXISTS;
        case EINVAL:
            return DULSE_BAD_PARAM;
        case ENOSPC:
            return DULSE_NO_SPACE;
        case ERANGE:
            return DULSE_OUT_OF_RANGE;
        case ETIMEDOUT:
            return DULSE_TIMEOUT;
        default:
            return DULSE_FAILURE;
    }
}

DulseStatus FiltLibFileIOResultToDULSEStatus(uint32_t result) {
    // Indexed by the FileIO result itself, so the order must follow the values named beside the
    // entries. Results 0 to 11 have an entry.
    static constexpr DulseStatus statuses[] = {
        DULSE_SUCCESS,         // FILEIO_SUCCESS
        DULSE_CANCELLED,       // FILEIO_CANCELLED
        DULSE_FAILURE,         // FILEIO_ERROR
        DULSE_ALREADY_EXISTS,  // FILEIO_EXISTS
        DULSE_BUSY,            // FILEIO_LOCK_FAILED
        DULSE_OUT_OF_RANGE,    // FILEIO_END_OF_FILE
        DULSE_NOT_FOUND,       // FILEIO_NOT_FOUND
        DULSE_FAILURE,         // FILEIO_NO_PERMISSION
        DULSE_BAD_PARAM,       // FILEIO_NAME_TOO_LONG
        DULSE_OUT_OF_RANGE,    // FILEIO_FILE_TOO_LARGE
        DULSE_NO_SPACE,        // FILEIO_NO_SPACE
        DULSE_NO_SPACE,        // FILEIO_QUOTA_EXCEEDED
    };
    return Lookup(statuses, result);
}

// The error has a type and, for some types, a code that belongs to another layer. AIOMGR_ERRNO and
// AIOMGR_FILEIO hand that code on, so a wrapped ENOENT comes out as DULSE_NOT_FOUND, just as a
// bare one does.
DulseStatus FiltLibAIOMgrErrorToDULSEStatus(uint64_t error) {
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return DULSE_SUCCESS;
        case AIOMGR_ASYNC:
            return DULSE_ASYNC;
        case AIOMGR_ERRNO:
            return FiltLibErrnoToDULSEStatus(static_cast<int>(AIOMgr_ErrorCode(error)));
        case AIOMGR_FILEIO:
            return FiltLibFileIOResultToDULSEStatus(AIOMgr_ErrorCode(error));
        case AIOMGR_END_OF_FILE:
            return DULSE_OUT_OF_RANGE;
        case AIOMGR_READ_ONLY:
            return DULSE_READ_ONLY;
        case AIOMGR_UNSUPPORTED:
            return DULSE_NOT_SUPPORTED;
        default:
            return DULSE_FAILURE;
    }
}

DulseStatus FiltLibObjLibErrorToDULSEStatus(ObjLibError error) {
    // Its meaning depends on the type, so only the three cases that wrap another layer's error use
    // it.
    const uint64_t code = ObjLib_ErrorCode(error);
    switch (ObjLib_GetErrorType(error)) {
        case OBJLIB_SUCCESS:
            return DULSE_SUCCESS;
        // The code is a whole AIOMgr error with its own type, which may in turn wrap an errno or a
        // FileIO result; it is unpacked one layer at a time.
        case OBJLIB_AIOMGR:
            return FiltLibAIOMgrErrorToDULSEStatus(code);
        case OBJLIB_FILEIO:
            return FiltLibFileIOResultToDULSEStatus(static_cast<uint32_t>(code));
        case OBJLIB_ERRNO:
            return FiltLibErrnoToDULSEStatus(static_cast<int>(code));
        // Running past the end gives the same status here as AIOMGR_END_OF_FILE and
        // FILEIO_END_OF_FILE do, so callers needn't know which layer noticed it.
        case OBJLIB_READ_EOF:
        case OBJLIB_WRITE_EOF:
            return DULSE_OUT_OF_RANGE;
        case OBJLIB_READ_ONLY:
            return DULSE_READ_ONLY;
        case OBJLIB_INVALID_OBJID:
        case OBJLIB_INVALID:
        case OBJLIB_INVALID_BACKEND:
        case OBJLIB_INVALID_POLICY:
            return DULSE_BAD_PARAM;
        case OBJLIB_UNSUPPORTED:
        case OBJLIB_UNSUPPORTED_VERSION:
        case OBJLIB_INCOMPATIBLE:
            return DULSE_NOT_SUPPORTED;
        case OBJLIB_CANCELLED:
            return DULSE_CANCELLED;
        // Not a final outcome: it corresponds to AIOMGR_ASYNC and must stay distinct from both
        // success and failure.
        case OBJLIB_PENDING:
            return DULSE_ASYNC;
        case OBJLIB_INVALID_DEVICE:
            return DULSE_INVALID_DISK;
        case OBJLIB_NO_PERMISSION:
            return DULSE_NO_ACCESS;
        default:
            return DULSE_FAILURE;
    }
}

DulseStatus FiltLibDiskLibErrorToDULSEStatus(DiskLibError error) {
    // What lies above the eight bits of the code. Each wrapping code lays it out in its own way,
    // so the cases below shift it differently.
    const uint32_t subError = error >> 8;
    switch (DiskLibErrorCode(error)) {
        case DISKLIB_SUCCESS:
            return DULSE_SUCCESS;
        case DISKLIB_INVAL:
            return DULSE_BAD_PARAM;
        case DISKLIB_ASYNC:
            return DULSE_ASYNC;
        case DISKLIB_NOIO:
            return DULSE_NO_IO;
        // Three codes merge into one status, so the way back is not exact:
        // DiskLib_MakeErrorFromFiltLib gives DISKLIB_RDONLY for each.
        case DISKLIB_RDONLY:
        case DISKLIB_CMPRDONLY:
        case DISKLIB_OPENRDONLY:
            return DULSE_READ_ONLY;
        case DISKLIB_IOMGR:
            return FiltLibAIOMgrErrorToDULSEStatus(subError);
        case DISKLIB_FILEIO:
            // The FileIO result is in bits 12 to 15 of the whole error; the four bits below it are
            // dropped. A 6 there selects DULSE_NOT_FOUND. The mask lets 12 to 15 through too, but
            // Lookup catches them, as the table ends at 11.
            return FiltLibFileIOResultToDULSEStatus(subError >> 4 & 0xF);
        case DISKLIB_SYSTEM:
            // The errno starts at bit 16 of the whole error: 8 bits are already gone from
            // subError, and 8 more go here.
            return FiltLibErrnoToDULSEStatus(static_cast<int>(subError >> 8));
        case DISKLIB_NOSPACE:
            return DULSE_NO_RESOURCES;
        case DISKLIB_INVALIDDISK:
        case DISKLIB_INVALIDDEVICE:
            return DULSE_INVALID_DISK;
        case DISKLIB_PERMISSIONS:
        case DISKLIB_OUTOFRANGE:
            return DULSE_OUT_OF_RANGE;
        case DISKLIB_UNSUPPORTEDDISKVERSION:
        case DISKLIB_NOTSUPPORTED:
        case DISKLIB_UNSUPPORTEDFEATURE:
        case DISKLIB_UNSUPPORTEDDEVICE:
            return DULSE_NOT_SUPPORTED;
        case DISKLIB_FILENOTFOUND:
            return DULSE_NOT_FOUND;
        case DISKLIB_CANCELLED:
            return DULSE_CANCELLED;
        case DISKLIB_FILEEXISTS:
            return DULSE_ALREADY_EXISTS;
        case DISKLIB_TOOMANYOPENFILES:
        case DISKLIB_TOOMANYREDO:
        case DISKLIB_RAWTOOSMALL:
            return DULSE_NO_SPACE;
        case DISKLIB_NOPERMISSION:
            return DULSE_NO_ACCESS;
        case DISKLIB_BUSY:
            return DULSE_BUSY;
        // The deepest nesting: the object library's error may hold an AIOMgr error, and that an
        // errno. Only as much of it as fits above the code arrives here.
        case DISKLIB_OBJLIB:
            return FiltLibObjLibErrorToDULSEStatus(subError);
        // Undoes the packing of DiskLib_MakeErrorFromFiltLib: 0xB00 above the code gives 11 again.
        // The number is checked because it is about to become an enum value that indexes
        // allStatuses.
        case DISKLIB_FILTLIB:
            return FiltLibCheckedStatus(subError);
        default:
            return DULSE_FAILURE;
    }
}

DulseStatus FiltLibZandorStatusToDULSEStatus(uint32_t status) {
    // Indexed by the status, 0 to 4, so the order carries the meaning: 2 is DULSE_NO_MEMORY, 3 is
    // DULSE_NO_RESOURCES.
    static constexpr DulseStatus statuses[] = {DULSE_SUCCESS, DULSE_FAILURE, DULSE_NO_MEMORY,
                                               DULSE_NO_RESOURCES, DULSE_BAD_PARAM};
    return Lookup(statuses, status);
}

DulseStatus FiltLibDiskMLBToDULSECompletionStatus(uint32_t status) {
    switch (status) {
        case MLB_OK:
            return DULSE_SUCCESS;
        case MLB_BUSY:
            return DULSE_BUSY;
        case MLB_LIMIT_EXCEEDED:
            return DULSE_LIMIT_EXCEEDED;
        case MLB_BAD_PARAM:
            return DULSE_BAD_PARAM;
        case MLB_IO_ERROR:
            return DULSE_IO_ERROR;
        // The hint that a retry may help is lost here; only MLB_STORAGE_RETRY_OPERATION becomes
        // DULSE_RETRY.
        case MLB_NO_MEMORY:
        case MLB_NO_MEMORY_RETRY:
            return DULSE_NO_MEMORY;
        case MLB_NO_RESOURCES:
            return DULSE_NO_RESOURCES;
        case MLB_NOT_SUPPORTED:
            return DULSE_NOT_SUPPORTED;
        case MLB_TIMEOUT:
            return DULSE_TIMEOUT;
        case MLB_READ_ONLY:
            return DULSE_READ_ONLY;
        // Keeps a status of its own, which the disk library has no code for; it passes through
        // there as DISKLIB_FILTLIB with 26 above the code.
        case MLB_RESERVATION_CONFLICT:
            return DULSE_SCSI_RESERVATION_CONFLICT;
        case MLB_INVALID_ADDRESS:
            return DULSE_INVALID_ADDRESS;
        case MLB_NO_CONNECT:
        case MLB_ADDR_UNMAPPED:
            return DULSE_NO_CONNECTION;
        case MLB_NO_ACCESS:
            return DULSE_NO_ACCESS;
        case MLB_UNALIGNED_ADDRESS:
            return DULSE_MISALIGNED;
        case MLB_STORAGE_RETRY_OPERATION:
            return DULSE_RETRY;
        case MLB_NO_SPACE:
            return DULSE_NO_SPACE;
        case MLB_ABORTED:
        case MLB_GARN_ABORTED:
            return DULSE_IO_ABORTED;
        case MLB_PERM_DEV_LOSS:
            return DULSE_PERM_DEV_LOSS;
        default:
            return DULSE_FAILURE;
    }
}
