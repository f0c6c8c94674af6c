#include "disk/quvTranslateDisk.h"

#include <iterator>

#include "disk/snapshotErrorInt.h"
#include "net/quvTranslate.h"
#include "platform/log.h"

namespace {

// Those without a further code in their upper bits; what isn't here is QUV_E_FAIL.
constexpr struct {
    DiskLibError from;
    QuvError to;
} diskErrors[] = {
    {DISKLIB_SUCCESS, QUV_OK},
    {DISKLIB_INVAL, QUV_E_DISK_INVAL},
    {DISKLIB_NOINIT, QUV_E_DISK_NOINIT},
    {DISKLIB_ASYNC, QUV_OK},
    {DISKLIB_NOIO, QUV_E_DISK_NOIO},
    {DISKLIB_PARTIALCHAIN, QUV_E_DISK_PARTIALCHAIN},
    {DISKLIB_RDONLY, QUV_E_FILE_READ_ONLY},
    {DISKLIB_TOOBIGFORFS, QUV_E_FILE_TOO_BIG},
    {DISKLIB_NOSPACE, QUV_E_DISK_FULL},
    {DISKLIB_NEEDSREPAIR, QUV_E_DISK_NEEDSREPAIR},
    {DISKLIB_INVALIDDISK, QUV_E_DISK_INVALIDDISK},
    {DISKLIB_PERMISSIONS, QUV_E_FILE_ACCESS_ERROR},
    {DISKLIB_OUTOFRANGE, QUV_E_DISK_OUTOFRANGE},
    {DISKLIB_CID_MISMATCH, QUV_E_DISK_CID_MISMATCH},
    {DISKLIB_CANTSHRINK, QUV_E_DISK_CANTSHRINK},
    {DISKLIB_INVALIDDEVICE, QUV_E_HOST_DISK_INVALID_VALUE},
    {DISKLIB_PARTMISMATCH, QUV_E_DISK_PARTMISMATCH},
    {DISKLIB_UNSUPPORTEDDISKVERSION, QUV_E_DISK_UNSUPPORTEDDISKVERSION},
    {DISKLIB_OPENPARENT, QUV_E_DISK_OPENPARENT},
    {DISKLIB_NOTSUPPORTED, QUV_E_DISK_NOTSUPPORTED},
    {DISKLIB_FILENOTFOUND, QUV_E_FILE_NOT_FOUND},
    {DISKLIB_NEEDKEY, QUV_E_DISK_NEEDKEY},
    {DISKLIB_NOKEYOVERRIDE, QUV_E_DISK_NOKEYOVERRIDE},
    {DISKLIB_NOTENCRYPTED, QUV_E_DISK_NOTENCRYPTED},
    {DISKLIB_NOKEY, QUV_E_DISK_NOKEY},
    {DISKLIB_INVALIDPARTITIONTABLE, QUV_E_DISK_INVALIDPARTITIONTABLE},
    {DISKLIB_NOTNORMAL, QUV_E_DISK_NOTNORMAL},
    {DISKLIB_NOTENCDESC, QUV_E_DISK_NOTENCDESC},
    {DISKLIB_CANCELLED, QUV_E_CANCELLED},
    {DISKLIB_NOTGARN, QUV_E_DISK_NEEDGARN},
    {DISKLIB_RAWTOOBIG, QUV_E_DISK_RAWTOOBIG},
    {DISKLIB_FILENOPERMISSION, QUV_E_FILE_ACCESS_ERROR},
    {DISKLIB_FILEEXISTS, QUV_E_FILE_ALREADY_EXISTS},
    {DISKLIB_TOOMANYOPENFILES, QUV_E_DISK_TOOMANYOPENFILES},
    {DISKLIB_TOOMANYREDO, QUV_E_DISK_TOOMANYREDO},
    {DISKLIB_RAWTOOSMALL, QUV_E_DISK_RAWTOOSMALL},
    {DISKLIB_INVALIDCHAIN, QUV_E_DISK_INVALIDCHAIN},
    {DISKLIB_ENCODING, QUV_E_DISK_ENCODING},
    {DISKLIB_NODEVICE, QUV_E_DISK_NODEVICE},
    {DISKLIB_UNSUPPORTEDDEVICE, QUV_E_DISK_UNSUPPORTEDDEVICE},
    {DISKLIB_CAPACITY_MISMATCH, QUV_E_DISK_CAPACITY_MISMATCH},
    {DISKLIB_PARENT_NOTALLOWED, QUV_E_DISK_PARENT_NOTALLOWED},
    {DISKLIB_ATTACH_ROOTLINK, QUV_E_DISK_ATTACH_ROOTLINK},
    {DISKLIB_BUSY, QUV_E_OBJECT_IS_BUSY},
};

constexpr int snapshotFileIO = 3;
constexpr int snapshotDiskLib = 5;
constexpr QuvError snapshotErrors[] = {
    QUV_OK,
    QUV_E_SNAPSHOT_INVAL,
    QUV_E_OUT_OF_MEMORY,
    QUV_E_FILE_ERROR,  // of a file
    QUV_E_SNAPSHOT_DUMPER,
    QUV_E_SNAPSHOT_DISKLIB,  // of a disk
    QUV_E_CANNOT_READ_VM_CONFIG,
    QUV_E_FILE_NOT_FOUND,
    QUV_E_SNAPSHOT_EXISTS,
    QUV_E_SNAPSHOT_VERSION,
    QUV_E_SNAPSHOT_NOPERM,
    QUV_E_SNAPSHOT_CONFIG,
    QUV_E_SNAPSHOT_NOCHANGE,
    QUV_E_SNAPSHOT_CHECKPOINT,
    QUV_E_SNAPSHOT_LOCKED,
    QUV_E_SNAPSHOT_INCONSISTENT,
    QUV_E_SNAPSHOT_NAMETOOLONG,
    QUV_E_FILE_NOT_FOUND,
    QUV_E_SNAPSHOT_QUVFILE,
    QUV_E_TEMPLATE_VM,
    QUV_E_SNAPSHOT_DISKLOCKED,
    QUV_E_SNAPSHOT_DUPLICATEDDISK,
    QUV_E_FAIL,
    QUV_E_FAIL,
    QUV_E_SNAPSHOT_MEMORY_ON_INDEPENDENT_DISK,
    QUV_E_DISK_FULL,
    QUV_E_SNAPSHOT_MAXSNAPSHOTS,
    QUV_E_SNAPSHOT_MIN_FREE_SPACE,
    QUV_E_SNAPSHOT_NOTFOUND,
    QUV_E_SNAPSHOT_QUIESCING_ERROR,
    QUV_E_FAIL,
    QUV_E_FAIL,
    QUV_E_SNAPSHOT_QUIESCING_UNAVAILABLE,
};
static_assert(std::size(snapshotErrors) == 33);

bool IsUnknown(QuvError error) {
    return (error & 0xFFFF) == QUV_E_FAIL;
}

}  // namespace

QuvError Quv_TranslateDiskLibError(DiskLibError error) {
    const uint32_t code = DiskLibErrorCode(error);
    const uint32_t subError = error >> 8;
    switch (code) {
        case DISKLIB_IOMGR:
            return Quv_TranslateAioError(subError);
        case DISKLIB_FILEIO:
            return Quv_TranslateFileioError(static_cast<FileIOResult>(subError >> 4 & 0xF));
        case DISKLIB_SYSTEM:
            return Quv_TranslateSystemError(static_cast<int>(error >> 16));
        case DISKLIB_CRYPTO:
            return Quv_TranslateCryptoError(static_cast<int>(subError));
        case DISKLIB_KEYSAFE:
            return Quv_TranslateKeySafeError(static_cast<KeySafeError>(subError));
        case DISKLIB_NBD:
            return Quv_TranslateNbdError(subError);
        case DISKLIB_THIRDPARTY:
            return Quv_TranslateV2IError(static_cast<int>(subError));
        case DISKLIB_PLUGIN:
            return subError;
        case DISKLIB_SNAPSHOT:
            return subError == SNAPSHOT_ERROR_TOO_MANY_LEVELS ? QUV_E_SNAPSHOT_HIERARCHY_TOODEEP
                   : subError == SNAPSHOT_ERROR_TOO_MANY_SNAPSHOTS ? QUV_E_SNAPSHOT_MAXSNAPSHOTS
                                                                   : QUV_E_SNAPSHOT_INVAL;
    }
    for (const auto& row : diskErrors) {
        if (row.from == code) {
            return row.to;
        }
    }
    return QUV_E_FAIL;
}

QuvError Quv_TranslateKeySafeError(KeySafeError error) {
    switch (error) {
        case KEYSAFE_ERROR_SUCCESS:
            return QUV_OK;
        case KEYSAFE_ERROR_NO_MEMORY:
            return QUV_E_OUT_OF_MEMORY;
        case KEYSAFE_ERROR_CRYPTO:
        case KEYSAFE_ERROR_UNKNOWN:
            return QUV_E_CRYPTO_ERROR;
        case KEYSAFE_ERROR_NEED_KEY:
            return QUV_E_CRYPTO_NEED_PASSWORD;
        case KEYSAFE_ERROR_BAD_FORMAT:
            return QUV_E_CRYPTO_BAD_FORMAT;
        case KEYSAFE_ERROR_LOCKED:
            return QUV_E_CRYPTO_LOCKED;
        case KEYSAFE_ERROR_EMPTY:
            return QUV_E_CRYPTO_EMPTY;
        case KEYSAFE_ERROR_IO:
            Log("%s: key safe error = %d\n", "Quv_TranslateKeySafeError", error);
            return QUV_E_FILE_ERROR;
        case KEYSAFE_ERROR_LOCATOR:
            return QUV_E_CRYPTO_KEYSAFE_LOCATOR;
        case KEYSAFE_ERROR_BAD_PARAMETER:
            return QUV_E_INVALID_ARG;
    }
    return QUV_E_FAIL;
}

QuvError Quv_TranslateV2IError(int error) {
    // Those from 16044 on have no texts of their own.
    static constexpr QuvError errors[] = {
        QUV_OK,
        16044,
        16046,
        16045,
        QUV_E_OUT_OF_MEMORY,
        16048,
        QUV_E_INVALID_ARG,
        16049,
        16050,
        16051,
        QUV_E_FILE_ACCESS_ERROR,
    };
    return static_cast<uint32_t>(error) < std::size(errors) ? errors[error] : QUV_E_FAIL;
}

QuvError Quv_TranslateSnapshotError(int error, int subError) {
    constexpr const char* caller = "Quv_TranslateSnapshotError";
    if (error == snapshotFileIO) {
        const QuvError cause = Quv_TranslateFileioError(static_cast<FileIOResult>(subError));
        if (!IsUnknown(cause)) {
            return cause;
        }
        Log("%s: file IO error = %d\n", caller, subError);
    } else if (error == snapshotDiskLib) {
        const QuvError cause = Quv_TranslateDiskLibError(subError);
        if (!IsUnknown(cause)) {
            return cause;
        }
    }
    return static_cast<uint32_t>(error) < std::size(snapshotErrors) ? snapshotErrors[error]
                                                                    : QUV_E_FAIL;
}
