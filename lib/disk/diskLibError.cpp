/*
 * Packs the errors of the layers below into 32-bit disk library results, and turns such results
 * back into names and texts. On the way in, each layer's function first looks for a common code
 * that says the same, and packs the layer's own error above the code byte only where there is
 * none. Wrapped errors are unwrapped by calls from one function to the next, from objects to
 * asynchronous I/O to files to errno. On the way out, the code byte picks either a text from the
 * table or the layer that can explain the upper bits, so both directions must agree on the shifts.
 */
#include "disk/diskLibError.h"

#include <cerrno>
#include <cstddef>

#include "disk/diskPluginsInt.h"
#include "disk/ioFiltersInt.h"
#include "disk/snapshotErrorInt.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "net/quvError.h"
#include "object/keySafeError.h"
#include "object/objLib.h"
#include "platform/cryptoError.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/msgId.h"

namespace {

// One row for each code. `text` is null for codes whose message comes from another layer; each of
// these needs its own case in DiskLib_Err2MsgString, or callers would get a null text.
struct Message {
    const char* name;
    const char* text;
};

// The name is used unexpanded, both as the row's name and in the message id: CORE(INVAL, "...")
// gives "INVAL" and a text that starts with "@&!*@*@(msg.disklib.INVAL)".
#define CORE(name, text) \
    { #name, "@&!*@*@(msg.disklib." #name ")" text }

// Indexed by the code itself, so the rows must stand in the order of the DISKLIB_ constants: IOMGR
// is 7 and must be the eighth row. A new code needs its row at the same position.
constexpr Message messages[] = {
    CORE(SUCCESS, "The operation completed successfully"),
    CORE(INVAL, "One of the parameters supplied is invalid"),
    CORE(NOINIT, "The disk library has not been initialized"),
    CORE(ASYNC, "Operation completes asynchronously"),
    CORE(NOIO, "The called function requires the virtual disk to be opened for I/O"),
    CORE(PARTIALCHAIN,
         "The called function cannot be performed on partial chains. Open the parent virtual disk"),
    CORE(RDONLY,
         "This function requires virtual disk write access but was called on a virtual disk that "
         "is opened as read-only"),
    {"IOMGR", nullptr},
    {"FILEIO", nullptr},
    {"SYSTEM", nullptr},
    {"CRYPTO", nullptr},
    {"KEYSAFE", nullptr},
    CORE(TOOBIGFORFS, "The destination file system does not support large files"),
    CORE(NOSPACE, "There is not enough space on the file system for the selected operation"),
    CORE(NEEDSREPAIR, "The specified virtual disk needs repair"),
    CORE(INVALIDDISK, "The file specified is not a virtual disk"),
    CORE(PERMISSIONS,
         "You have requested access to an area of the virtual disk that is prohibited"),
    CORE(OUTOFRANGE,
         "You have requested access to an area of the virtual disk that is out of bounds"),
    CORE(CID_MISMATCH,
         "The parent virtual disk has been modified since the child was created. The content ID of "
         "the parent virtual disk does not match the corresponding parent content ID in the child"),
    CORE(CANTSHRINK,
         "The specified virtual disk cannot be shrunk because it is not the parent disk"),
    CORE(INVALIDDEVICE, "The specified device is not a valid physical disk device"),
    CORE(PARTMISMATCH,
         "The partition table on the physical disk has changed since the disk was created. Remove "
         "the physical disk from the virtual machine, then add it again"),
    CORE(UNSUPPORTEDDISKVERSION,
         "The version of the virtual disk is newer than the version supported by this program"),
    CORE(OPENPARENT, "The parent of this virtual disk could not be opened"),
    CORE(NOTSUPPORTED, "The specified feature is not supported by this version"),
    CORE(FILENOTFOUND, "The system cannot find the file specified"),
    CORE(NEEDKEY, "Cannot decrypt disk because key or password is incorrect"),
    CORE(NOKEYOVERRIDE,
         "Will not create an unencrypted child of an encrypted disk without explicit request"),
    CORE(NOTENCRYPTED, "Not an encrypted disk"),
    CORE(NOKEY, "No keys supplied for encrypting the disk"),
    CORE(INVALIDPARTITIONTABLE, "The partition table is invalid"),
    CORE(NOTNORMAL, "Only sparse extents with embedded descriptors may be encrypted"),
    CORE(NOTENCDESC, "Not an encrypted descriptor file"),
    CORE(CANCELLED, "Operation was cancelled"),
    {"NBD", nullptr},
    CORE(NOTGARN, "File system is not GARN"),
    CORE(BLKLSTDEPRECATED, "Block list server error should follow"),
    CORE(RAWTOOBIG, "The physical disk is too big"),
    CORE(FILENOPERMISSION, "Insufficient permission to access file"),
    CORE(FILEEXISTS, "The file already exists"),
    CORE(TOOMANYOPENFILES, "Reached the host's limit for open files"),
    CORE(TOOMANYREDO, "Too many levels of redo logs"),
    CORE(RAWTOOSMALL, "The physical disk is too small"),
    CORE(INVALIDCHAIN, "Invalid disk chain: cannot mix QLX & hosted style disks in the same chain"),
    {"THIRDPARTY", nullptr},
    CORE(NAMETOOLONG, "The filename is too long"),
    CORE(CMPRDONLY, "Cannot open the compressed disk for writing"),
    CORE(CANTCMP, "Cannot compress this type of disk"),
    CORE(CMPUNSUP, "Unsupported compression algorithm"),
    CORE(INVALIDMULTIWRITER, "Thin/TBZ/Sparse disks cannot be opened in multiwriter mode"),
    CORE(GENFILE, "Genfile error"),
    CORE(INVCHILDGEN, "Parent generation disk has been modified"),
    CORE(INVGENATTACH, "Trying to open or attach invalid genlink chain"),
    CORE(INVGENCREATE, "Unsupported number of genlinks in the chain"),
    CORE(INVGENCREATEOPENCHAIN, "Genlinks can be created only by opening the complete chain"),
    CORE(UPDATEGEN, "Generation update error"),
    CORE(ZLIB, "Compression error"),
    CORE(UNSUPPORTEDFEATURE, "The virtual disk requires a feature not supported by this program"),
    CORE(NOPERMISSION, "Insufficient permission to perform this operation"),
    CORE(MARKEDASNODELETE, "The disk cannot be deleted"),
    CORE(CHANGETRACK, "A change tracking operation has failed"),
    CORE(ENCODING, "Disk encoding error"),
    {"PLUGIN", nullptr},
    CORE(NODEVICE, "The device does not exist"),
    CORE(UNSUPPORTEDDEVICE, "The operation is not supported on this type of device"),
    CORE(FALLBACK, "The operation needs to fall back to an alternate path,"),
    CORE(DIGEST, "A digest operation has failed"),
    CORE(CAPACITY_MISMATCH,
         "The capacity of the parent virtual disk and the capacity of the child disk are "
         "different"),
    CORE(PARENT_NOTALLOWED, "Disk type cannot be allowed as parent"),
    CORE(ATTACH_ROOTLINK, "Both parent and child virtual disks are root links"),
    CORE(OPENRDONLY, "Cannot open the disk for writing"),
    CORE(BUSY, "Insufficient resources to execute the operation at this time"),
    {"SNAPSHOT", nullptr},
    CORE(RAWDISKINUSE, "The physical disk is already in use"),
    CORE(WRONLY,
         "The function was called on a virtual disk that is opened as write-only, but it requires "
         "read access to the virtual disk"),
    {"OBJLIB", nullptr},
    CORE(OBJ_HOSTEDIO_REQUIRED, "Object type requires hosted I/O"),
    CORE(INVALID_POLICY, "Invalid policy specified for virtual disk"),
    {"FILTLIB", nullptr},
    CORE(DIRTY, "The disk state is inconsistent"),
    CORE(X_FS, "Operation across different filesystems or volumes is invalid."),
};
// Catches a row that was forgotten or added twice, but not two rows that changed places. It names
// the last code, so it must be changed when a code is added after DISKLIB_X_FS.
static_assert(std::size(messages) == DISKLIB_X_FS + 1);

// The code must fit in the low byte, or it would run into the sub error. The shift is done in 64
// bits and the result then cut to 32, so with a shift of 8 the low 24 bits of the sub error
// survive, with 12 the low 20 and with 16 the low 16.
constexpr DiskLibError Compose(DiskLibError code, uint64_t subError, uint32_t shift = 8) {
    return static_cast<DiskLibError>(code | subError << shift);
}
// The header writes this constant as a plain number; here it is tied to the form that
// DiskLib_MakeErrorFromFileIO produces. With a sub error of 4, 4 << 12 is 0x4000, and the code 8
// makes it 0x4008. Callers can therefore compare a whole result with DISKLIB_LOCKED.
static_assert(DISKLIB_LOCKED == Compose(DISKLIB_FILEIO, FILEIO_LOCK_FAILED, 12));

}  // namespace

// Codes with a translation of their own go through it, so the result may have another code than
// the one passed in: DISKLIB_SYSTEM with ENOENT comes back as DISKLIB_FILENOTFOUND, and with 0 as
// success. The others are packed as they are, and with a sub error of 0 the result equals the
// code.
DiskLibError DiskLib_MakeError(uint32_t code, uint64_t subError) {
    switch (code) {
        case DISKLIB_IOMGR:
            return DiskLib_MakeErrorFromAIOMgr(subError);
        case DISKLIB_FILEIO:
            return DiskLib_MakeErrorFromFileIO(static_cast<uint32_t>(subError));
        case DISKLIB_SYSTEM:
            return DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(subError));
        case DISKLIB_NBD:
            return DiskLib_MakeErrorFromNBD(static_cast<uint32_t>(subError));
        case DISKLIB_OBJLIB:
            return DiskLib_MakeErrorFromObj(subError);
        case DISKLIB_FILTLIB:
            return DiskLib_MakeErrorFromFiltLib(static_cast<uint32_t>(subError));
        default:
            return Compose(code, subError);
    }
}

DiskLibError DiskLib_MakeErrorFromSystem(uint32_t systemError) {
    switch (systemError) {
        case 0:
            return DISKLIB_SUCCESS;
        case ENOENT:
            return DISKLIB_FILENOTFOUND;
        case EACCES:
            return DISKLIB_FILENOPERMISSION;
        case EEXIST:
            return DISKLIB_FILEEXISTS;
        case EMFILE:
            return DISKLIB_TOOMANYOPENFILES;
        case ENOSPC:
            return DISKLIB_NOSPACE;
        case ENAMETOOLONG:
            return DISKLIB_NAMETOOLONG;
        default:
            // An errno sits in the upper half, and bits 8 to 15 stay 0. On Linux EIO is 5, which
            // gives 0x50009; DiskLib_Err2MsgString gets the 5 back by shifting right by 16.
            return Compose(DISKLIB_SYSTEM, systemError, 16);
    }
}

DiskLibError DiskLib_MakeErrorFromFileIO(uint32_t result) {
    switch (result) {
        case FILEIO_SUCCESS:
            return DISKLIB_SUCCESS;
        case FILEIO_ERROR:
            // FILEIO_ERROR only says that errno has the reason, so nothing that may change errno
            // should run between the failed call and this one. An errno of 0 is replaced by EIO,
            // because DiskLib_MakeErrorFromSystem would turn 0 into success and the failure would
            // be lost.
            return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : EIO);
        case FILEIO_EXISTS:
            return DISKLIB_FILEEXISTS;
        case FILEIO_NOT_FOUND:
            return DISKLIB_FILENOTFOUND;
        case FILEIO_NO_PERMISSION:
            return DISKLIB_FILENOPERMISSION;
        case FILEIO_NAME_TOO_LONG:
            return DISKLIB_NAMETOOLONG;
        case FILEIO_NO_SPACE:
        case FILEIO_QUOTA_EXCEEDED:
            return DISKLIB_NOSPACE;
        default:
            // A failed lock ends here too and becomes DISKLIB_LOCKED. The shift of 12 leaves bits
            // 8 to 11 at 0, and the message lookup skips them and reads the four bits above.
            return Compose(DISKLIB_FILEIO, result, 12);
    }
}

// An errno or file error inside is taken out and translated as if it had come directly, so the
// same cause gives the same code by either way.
DiskLibError DiskLib_MakeErrorFromAIOMgr(uint64_t error) {
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
            return DISKLIB_SUCCESS;
        case AIOMGR_ERRNO:
            return DiskLib_MakeErrorFromSystem(AIOMgr_ErrorCode(error));
        case AIOMGR_FILEIO:
            return DiskLib_MakeErrorFromFileIO(AIOMgr_ErrorCode(error));
        case AIOMGR_READ_ONLY:
            return DISKLIB_RDONLY;
        default:
            // Keeps the whole error, type included, since AIOMgr_Err2MsgString is later given what
            // was stored here. Only its low 24 bits have room.
            return Compose(DISKLIB_IOMGR, error);
    }
}

// Errors can be wrapped twice: ENOENT inside an AIOMgr error inside an object error passes through
// three functions and ends as DISKLIB_FILENOTFOUND.
DiskLibError DiskLib_MakeErrorFromObj(uint64_t error) {
    switch (ObjLib_GetErrorType(error)) {
        case OBJLIB_SUCCESS:
            return DISKLIB_SUCCESS;
        case OBJLIB_AIOMGR:
            return DiskLib_MakeErrorFromAIOMgr(ObjLib_ErrorCode(error));
        case OBJLIB_FILEIO:
            return DiskLib_MakeErrorFromFileIO(static_cast<uint32_t>(ObjLib_ErrorCode(error)));
        case OBJLIB_ERRNO:
            return DiskLib_MakeErrorFromSystem(static_cast<uint32_t>(ObjLib_ErrorCode(error)));
        case OBJLIB_READ_ONLY:
            return DISKLIB_RDONLY;
        case OBJLIB_INVALID:
            return DISKLIB_INVAL;
        case OBJLIB_UNSUPPORTED:
            return DISKLIB_UNSUPPORTEDFEATURE;
        case OBJLIB_CANCELLED:
            return DISKLIB_CANCELLED;
        case OBJLIB_PENDING:
            // Not a failure: the request is under way, and callers must test for this before
            // DiskLibOk, which is false for it.
            return DISKLIB_ASYNC;
        case OBJLIB_TOO_MANY_SNAPSHOTS:
            // Filed as a snapshot error, so that DiskLibSnapshotErrorToMsgString supplies the
            // text.
            return Compose(DISKLIB_SNAPSHOT, SNAPSHOT_ERROR_TOO_MANY_SNAPSHOTS);
        case OBJLIB_INCOMPATIBLE:
            return DISKLIB_UNSUPPORTEDDEVICE;
        case OBJLIB_INVALID_POLICY:
            return DISKLIB_INVALID_POLICY;
        case OBJLIB_INVALID_DEVICE:
            return DISKLIB_INVALIDDEVICE;
        case OBJLIB_NO_PERMISSION:
            return DISKLIB_FILENOPERMISSION;
        default:
            return Compose(DISKLIB_OBJLIB, error);
    }
}

DiskLibError DiskLib_MakeErrorFromChangeTracker(uint32_t error) {
    // The tracker's error stays in the upper bits for callers to read; the message is the table's
    // general one for any value.
    return error == 0 ? DISKLIB_SUCCESS : Compose(DISKLIB_CHANGETRACK, error);
}

DiskLibError DiskLib_MakeErrorFromPlugin(uint64_t error) {
    // The test for 0 looks at the whole error and comes before the mask. An error of 0x10000 keeps
    // no bits after it, but still gives DISKLIB_PLUGIN and not success.
    return error == 0 ? DISKLIB_SUCCESS : Compose(DISKLIB_PLUGIN, error & 0xFFFF);
}

// Here 0 does not mean success: it gives plain DISKLIB_NBD, which DiskLibOk takes for a failure.
// Call it only when there is an error to report.
DiskLibError DiskLib_MakeErrorFromNBD(uint32_t error) {
    return Compose(DISKLIB_NBD, error);
}

const char* DiskLib_Err2MsgString(DiskLibError error) {
    const uint32_t code = DiskLibErrorCode(error);
    const uint32_t subError = error >> 8;
    // The code byte can hold up to 255 but the table ends at 80, so this check must come before
    // the lookup at the end.
    if (code >= std::size(messages)) {
        Log("DISKLIB-LIB_ERROR   : Err2MsgString: invalid DiskLibError: 0x%x\n", error);
        return "@&!*@*@(msg.disklib.invalid)Invalid Disklib error";
    }
    switch (code) {
        case DISKLIB_OBJLIB:
            return ObjLib_Err2MsgString(subError);
        case DISKLIB_FILTLIB:
            return DiskLibFilterStatusToMsgString(subError);
        case DISKLIB_IOMGR:
            return AIOMgr_Err2MsgString(subError);
        case DISKLIB_FILEIO:
            // Undoes the shift of 12: 8 bits are already gone, 4 more go here. For 0x4008
            // `subError` is 0x40, and 0x40 >> 4 is 4.
            return FileIO_MsgError(static_cast<FileIOResult>(subError >> 4 & 0xF));
        case DISKLIB_SYSTEM:
            return Err_Errno2String(static_cast<int32_t>(error >> 16));
        case DISKLIB_CRYPTO:
            return CryptoError_ToMsgString(static_cast<CryptoError>(subError));
        case DISKLIB_KEYSAFE:
            return KeySafeError_ToMsgString(subError);
        case DISKLIB_NBD:
            return diskPlugins.NetworkBlockDeviceError(static_cast<uint32_t>(subError));
        case DISKLIB_PLUGIN:
            // The result is a failure even when the sub error is QUV_OK, so a general failure is
            // reported in place of a text that speaks of success.
            return Quv_GetErrorMsg(subError == QUV_OK ? QUV_E_FAIL : subError);
        case DISKLIB_THIRDPARTY:
            return diskPlugins.ThirdPartyError(subError);
        case DISKLIB_SNAPSHOT:
            return DiskLibSnapshotErrorToMsgString(subError);
        default:
            return messages[code].text;
    }
}

const char* DiskLib_Err2String(DiskLibError error) {
    return SplitMsgId(DiskLib_Err2MsgString(error)).english;
}

// Names the code alone and ignores the upper bits, so DISKLIB_LOCKED gives "FILEIO".
const char* DiskLib_Err2Name(DiskLibError error) {
    const uint32_t code = DiskLibErrorCode(error);
    return code < std::size(messages) ? messages[code].name : "UNKNOWN";
}
