#include "net/quvTranslate.h"

#include <string.h>

#include <cerrno>
#include <iterator>

#include "platform/cryptoError.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

template <size_t size>
QuvError Look(const QuvError (&table)[size], uint32_t code) {
    return code < size ? table[code] : QUV_E_FAIL;
}

// The texts that the library or a virtual machine posts; the first that fits counts.
constexpr struct {
    const char* part;
    const char* otherPart;
    QuvError error;
    bool namesFile;
} postedMessages[] = {
    {"The configuration file does not specify a guest operating system.", "",
     QUV_E_NO_GUEST_OS_INSTALLED},
    {"Not enough physical memory is available to power on this virtual machine.", "",
     QUV_E_VM_INSUFFICIENT_HOST_MEMORY},
    {"No free data blocks.", "", QUV_E_DISK_FULL},
    {"This virtual machine is configured to run with 2 CPUs, but the host only has 1 CPU", "",
     QUV_E_VM_NOT_ENOUGH_CPUS},
    {"cannot find the virtual disk", "", QUV_E_FILE_NOT_FOUND, true},
    {"Device or resource busy", "", QUV_E_FILE_ALREADY_LOCKED},
    {"Reason: Failed to lock the file", "", QUV_E_FILE_ALREADY_LOCKED, true},
    {"Cannot power on virtual machine: Too many virtual machines.", "", QUV_E_TOO_MANY_VMS},
    {"Busy", "Failed to initialize swap file", QUV_E_FILE_ALREADY_LOCKED},
    {"No space left on device", "", QUV_E_DISK_FULL},
    {"Out of memory", "", QUV_E_VM_INSUFFICIENT_HOST_MEMORY},
    {"Lock was not free", "", QUV_E_FILE_ALREADY_LOCKED},
};

QuvError ErrnoMeaning(int errorNumber) {
    switch (errorNumber) {
        case EPERM:
        case EACCES:
            return QUV_E_FILE_ACCESS_ERROR;
        case ENOENT:
        case ENODEV:
            return QUV_E_FILE_NOT_FOUND;
        case ESRCH:
            return QUV_E_NO_SUCH_PROCESS;
        case EIO:
        case ENFILE:
        case EMFILE:
        case EROFS:
        case EMLINK:
        case ENOBUFS:
        case ETIMEDOUT:
            Log("%s: errno = %d\n", "Quv_TranslateErrno", errorNumber);
            return QUV_E_FILE_ERROR;
        case EAGAIN:
        case EBUSY:
            return QUV_E_OBJECT_IS_BUSY;
        case ENOMEM:
        case ELOOP:
            return QUV_E_OUT_OF_MEMORY;
        case EEXIST:
            return QUV_E_FILE_ALREADY_EXISTS;
        case ENOTDIR:
            return QUV_E_NOT_A_DIRECTORY;
        case EISDIR:
            return QUV_E_NOT_A_FILE;
        case EINVAL:
        case EMSGSIZE:
            return QUV_E_INVALID_ARG;
        case EFBIG:
            return QUV_E_FILE_TOO_BIG;
        case ENOSPC:
            return QUV_E_DISK_FULL;
        case ENAMETOOLONG:
            return QUV_E_FILE_NAME_TOO_LONG;
        case ENOTEMPTY:
            return QUV_E_DIRECTORY_NOT_EMPTY;
        default:
            return QUV_E_FAIL;
    }
}

}  // namespace

QuvError Quv_TranslateFileioError(FileIOResult result) {
    static constexpr QuvError errors[] = {
        QUV_OK,
        QUV_E_CANCELLED,
        QUV_E_FILE_ERROR,
        QUV_E_FILE_ALREADY_EXISTS,
        QUV_E_FILE_ALREADY_LOCKED,
        QUV_E_HOST_FILE_ERROR_EOF,
        QUV_E_FILE_NOT_FOUND,
        QUV_E_FILE_ACCESS_ERROR,
        QUV_E_FILE_NAME_TOO_LONG,
        QUV_E_FILE_TOO_BIG,
        QUV_E_DISK_FULL,
        QUV_E_DISK_FULL,
    };
    static_assert(std::size(errors) == FILEIO_QUOTA_EXCEEDED + 1);
    return Look(errors, result);
}

QuvError Quv_TranslateAioError(AIOMgrError error) {
    const uint32_t code = AIOMgr_ErrorCode(error);
    switch (AIOMgr_ErrorType(error)) {
        case AIOMGR_SUCCESS:
        case AIOMGR_ASYNC:
            return QUV_OK;
        case AIOMGR_ERRNO:
            return Quv_TranslateSystemError(static_cast<int>(code));
        case AIOMGR_FILEIO:
            return Quv_TranslateFileioError(static_cast<FileIOResult>(code));
        case AIOMGR_SECTOR_CHECK:
            return QUV_E_HOST_DISK_SECTORSIZE;
        case AIOMGR_END_OF_FILE:
            return QUV_E_HOST_FILE_ERROR_EOF;
        default:
            return QUV_E_FAIL;
    }
}

QuvError Quv_TranslateErrno(int errorNumber) {
    const QuvError error = ErrnoMeaning(errorNumber);
    Log("Kilnery operation failed with system error: %s (%d), translated to %ld\n",
        Err_Errno2String(errorNumber), errorNumber, static_cast<long>(error));
    return error;
}

QuvError Quv_TranslateSystemError(int errorNumber) {
    return Quv_TranslateErrno(errorNumber);
}

QuvError Quv_TranslateNbdError(uint32_t error) {
    constexpr uint32_t hashFileCreation = 14;
    constexpr uint32_t hashFileIO = 16;
    constexpr uint32_t writeFailed = 17;
    constexpr uint32_t serverShutdown = 21;
    static constexpr QuvError errors[] = {
        QUV_OK,
        QUV_E_FAIL,
        QUV_E_INVALID_ARG,
        QUV_E_OUT_OF_MEMORY,
        QUV_E_FAIL,
        QUV_E_INVALID_ARG,
        QUV_E_HOST_NETBLKDEV_HANDSHAKE,
        QUV_E_HOST_SOCKET_CREATION_ERROR,
        QUV_E_HOST_SERVER_NOT_FOUND,
        QUV_E_HOST_NETWORK_CONN_REFUSED,
        QUV_E_HOST_TCP_SOCKET_ERROR,
        QUV_E_HOST_TCP_SOCKET_ERROR,
        QUV_E_HOST_TCP_CONN_LOST,
        QUV_E_HOST_NBD_HASHFILE_VOLUME,
        QUV_E_FILE_ERROR,
        QUV_E_HOST_NBD_HASHFILE_INIT,
        QUV_E_FILE_ERROR,
        QUV_E_FILE_ERROR,
        QUV_E_FAIL,
        QUV_E_FAIL,
        QUV_E_FAIL,
        QUV_E_HOST_SERVER_SHUTDOWN,
    };
    static_assert(std::size(errors) == serverShutdown + 1);
    if (error == hashFileCreation || error == hashFileIO || error == writeFailed ||
        error == serverShutdown) {
        Log("%s: received Nbd Error %d\n", "Quv_TranslateNbdError", error);
    }
    return Look(errors, error);
}

QuvError Quv_TranslateCryptoError(int error) {
    constexpr int failedIO = 8;
    static constexpr QuvError errors[] = {
        QUV_OK,
        QUV_E_GUEST_USER_PERMISSIONS,
        QUV_E_CRYPTO_UNKNOWN_ALGORITHM,
        QUV_E_CRYPTO_BAD_BUFFER_SIZE,
        QUV_E_CRYPTO_INVALID_OPERATION,
        QUV_E_OUT_OF_MEMORY,
        QUV_E_CRYPTO_NEED_PASSWORD,
        QUV_E_CRYPTO_BAD_PASSWORD,
        QUV_E_FILE_ERROR,
        QUV_E_FAIL,
        QUV_E_CRYPTO_NOT_IN_DICTIONARY,
        QUV_E_CRYPTO_NO_CRYPTO,
    };
    if (error == failedIO) {
        Log("%s: crypto error = %d\n", "Quv_TranslateCryptoError", error);
    }
    return Look(errors, error);
}

QuvError Quv_TranslateConnectError(int error) {
    switch (error) {
        case 0:
            return QUV_OK;
        case 2:
            return QUV_E_HOST_TCP_SOCKET_ERROR;
        case 4:
            return QUV_E_HOST_USER_PERMISSIONS;
        default:
            return QUV_E_CANNOT_CONNECT_TO_VM;
    }
}

QuvError Quv_TranslateVmStoreError(int error) {
    switch (error) {
        case 0:
        case 1:
        case 2:
            return QUV_OK;
        case -1:
        case -44:
        case -57:
            return QUV_E_FAIL;
        case -6:
            return QUV_E_INVALID_ARG;
        case -7:
            return QUV_E_OUT_OF_MEMORY;
        case -14:
        case -31:
        case -32:
        case -33:
        case -41:
        case -45:
        case -51:
            return QUV_E_VM_NOT_RUNNING;
        case -21:
            return QUV_E_OPERATION_ALREADY_IN_PROGRESS;
        case -37:
        case -38:
        case -39:
            return QUV_E_FILE_ACCESS_ERROR;
        case -46:
            return QUV_E_CANNOT_POWER_ON_VM;
        case -48:
            return QUV_E_CANCELLED;
        case -54:
            return QUV_E_NEED_KEY;
        case -55:
            return QUV_E_FILE_NOT_FOUND;
        case -58:
            return QUV_E_CANNOT_READ_VM_CONFIG;
        case -62:
            return QUV_E_VM_EXCEEDS_HOST_RESOURCE_LIMIT;
        default:
            return QUV_E_VMSTORE;
    }
}

QuvError Quv_TranslateVmStoreErrorString(const char* text) {
    return text != nullptr && strstr(text, "Login (username/password) incorrect") != nullptr
               ? QUV_E_HOST_USER_PERMISSIONS
               : QUV_E_VMSTORE;
}

QuvError Quv_TranslateSharedFolderError(int status) {
    static constexpr QuvError errors[] = {
        QUV_OK,
        QUV_E_FILE_NOT_FOUND,
        QUV_E_FAIL,
        QUV_E_FAIL,
        QUV_E_FILE_ALREADY_EXISTS,
        QUV_E_FILE_ERROR,
        QUV_E_FILE_ERROR,
        QUV_E_FAIL,
        QUV_E_FILE_ACCESS_ERROR,
        QUV_E_FILE_NAME_INVALID,
        QUV_E_FAIL,
        QUV_E_FILE_ACCESS_ERROR,
        QUV_E_DISK_FULL,
        QUV_E_NOT_SUPPORTED,
        QUV_E_FILE_NAME_TOO_LONG,
    };
    const QuvError error = Look(errors, status);
    if (error == QUV_E_FILE_ERROR) {
        Log("%s: shared folder status = %d\n", "Quv_TranslateSharedFolderError", status);
    }
    return error;
}

QuvError Quv_TranslateGuestRegistryError(int) {
    return QUV_E_FAIL;
}

bool Quv_TranslateMsgPostError(const char* text, QuvError* error, char** fileName) {
    if (text == nullptr || error == nullptr) {
        return false;
    }
    for (const auto& message : postedMessages) {
        if (strstr(text, message.part) == nullptr || strstr(text, message.otherPart) == nullptr) {
            continue;
        }
        if (message.namesFile && fileName != nullptr) {
            Quv_GetFileNameFromMsgPostError(text, fileName);
        }
        *error = message.error;
        return true;
    }
    Log("%s: No translation found for error message \"%s\".\n", "Quv_TranslateMsgPostError", text);
    return false;
}

QuvError Quv_GetFileNameFromMsgPostError(const char* text, char** fileName) {
    constexpr const char* caller = "Quv_GetFileNameFromMsgPostError";
    if (text == nullptr || fileName == nullptr) {
        Log("%s: QUV_E_INVALID_ARG\n", caller);
        return QUV_E_INVALID_ARG;
    }
    const char* start = strchr(text, '\'');
    const char* end = start == nullptr ? nullptr : strchr(++start, '\'');
    if (end == nullptr || end == start) {
        return QUV_OK;
    }
    *fileName = strndup(start, end - start);
    if (*fileName == nullptr) {
        Log("%s: QUV_E_OUT_OF_MEMORY\n", caller);
        return QUV_E_OUT_OF_MEMORY;
    }
    return QUV_OK;
}
