#include "object/encFile.h"

#include <errno.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <memory>

#include "object/encFileInt.h"
#include "platform/log.h"
#include "system/msgId.h"

namespace {

constexpr uint64_t allOnes = UINT64_MAX;

// What the blocks of so much data would take is still a length that a file can have.
constexpr uint64_t largestSize = INT64_MAX / 2;

constexpr const char* messages[] = {
    "@&!*@*@(msg.encfile.badMagic)Encrypted data file signature bytes missing.",
    "@&!*@*@(msg.encfile.badversion)Unsupported encrypted file version.",
    "@&!*@*@(msg.encfile.badmac)Message authentication code mismatch.",
    "@&!*@*@(msg.encfile.nomem)Memory exhausted.",
    "@&!*@*@(msg.encfile.corrupt)Encrypted data file corrupt.",
    "@&!*@*@(msg.encfile.crypto)Encryption operation failed.",
    "@&!*@*@(msg.encfile.needkey)Cannot open the encrypted file without a key.",
};

bool IsCompressed(const EncFile* file) {
    return (file->header.flags & ENCFILE_COMPRESSED) != 0;
}

// For calls that would change what only a later one writes.
bool MayWrite(const EncFile* file) {
    if (!file->IsWritable()) {
        errno = EBADF;
    }
    return file->IsWritable();
}

bool TakeKey(EncFile* file, const CryptoKey* key) {
    file->key.reset(CryptoKey_Clone(key));
    return file->key != nullptr &&
           CryptoKeyedHash_FromString("HMAC-SHA-1-128", &file->hash) == CRYPTO_ERROR_SUCCESS &&
           CryptoCipher_CreateIV(CryptoKey_GetCipher(key), 0, 0, &file->vector.data,
                                 &file->vector.length) == CRYPTO_ERROR_SUCCESS;
}

EncFileError OpenPlain(EncFile* file) {
    uint32_t magic;
    return EncFileReadStart(&file->file, &magic, sizeof magic) == FILEIO_SUCCESS &&
                   magic == encFileMagic
               ? ENCFILE_NEED_KEY
               : FILEIO_SUCCESS;
}

EncFileError OpenEncrypted(EncFile* file, uint32_t flags) {
    const int64_t size = FileIO_GetSize(&file->file);
    if (size != 0) {
        return size < 0 ? FILEIO_ERROR : EncFileFind(file, static_cast<uint64_t>(size));
    }
    return file->IsWritable() ? EncFileStart(file, flags) : ENCFILE_BAD_MAGIC;
}

// Makes room for the block `number`, which the data doesn't reach yet: the ones before it become
// zeros.
EncFileError GrowTo(EncFile* file, uint64_t number) {
    const uint64_t end = file->BlockCount();
    if (file->header.dataSize % file->header.dataBytes != 0) {
        // What lies behind the end of the last block was hidden by the size alone.
        const EncFileError error = EncFileReadBlock(file, end - 1);
        if (error != FILEIO_SUCCESS) {
            return error;
        }
        file->cacheChanged = true;
    }
    return EncFileWriteBlocks(file, end, number - end, nullptr);
}

// Logs at which of its steps a write failed.
EncFileError Step(int step, EncFileError error) {
    if (error != FILEIO_SUCCESS) {
        const int kept = errno;
        Log("%s: error %d.", "EncFile_Write", step);
        errno = kept;
    }
    return error;
}

EncFileError WriteWhole(EncFile* file, uint64_t number, uint64_t count, const uint8_t* data) {
    const EncFileError error = EncFileWriteBlocks(file, number, count, data);
    if (error == FILEIO_SUCCESS && file->cachedNumber - number < count) {
        file->cachedNumber = 0;
        file->cacheChanged = false;
    }
    return error;
}

EncFileError WritePart(EncFile* file, uint64_t number, uint64_t offset, uint64_t length,
                       const uint8_t* data) {
    const bool isNew = number >= file->BlockCount();
    const EncFileError error =
        isNew ? Step(1, EncFileWriteBlock(file)) : Step(3, EncFileReadBlock(file, number));
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    if (isNew) {
        memset(file->cache.data, 0, file->cache.length);
        file->cachedNumber = number;
    }
    memcpy(file->cache.data + offset, data, length);
    file->cacheChanged = true;
    return FILEIO_SUCCESS;
}

}  // namespace

// --- Opening and closing

EncFileError EncFile_Create(EncFile** result, const char* path, uint32_t access, uint32_t action,
                            uint32_t mode, uint32_t flags, const CryptoKey* key) {
    *result = nullptr;
    auto file = std::make_unique<EncFile>();
    FileIO_Invalidate(&file->file);
    access |= FILEIO_OPEN_ACCESS_READ;
    if (key != nullptr) {
        if (!TakeKey(file.get(), key)) {
            return ENCFILE_CRYPTO;
        }
        // Blocks have their places.
        file->appends = (access & FILEIO_OPEN_ACCESS_APPEND) != 0;
        access &= ~FILEIO_OPEN_ACCESS_APPEND;
    }
    const FileIOResult opened = FileIO_Create(
        &file->file, path, access, static_cast<FileIOOpenAction>(action), static_cast<int>(mode));
    if (opened != FILEIO_SUCCESS) {
        return opened;
    }
    const EncFileError error =
        key == nullptr ? OpenPlain(file.get()) : OpenEncrypted(file.get(), flags);
    if (error != FILEIO_SUCCESS) {
        const int kept = errno;
        if (action == FILEIO_OPEN_CREATE_NEW) {
            FileIO_CloseAndUnlink(&file->file);
        } else {
            FileIO_Close(&file->file);
        }
        errno = kept;
        return error;
    }
    *result = file.release();
    return FILEIO_SUCCESS;
}

EncFileError EncFile_Open(EncFile** result, const char* path, uint32_t access, uint32_t action,
                          const CryptoKey* key) {
    return EncFile_Create(result, path, access, action, 0600, 0, key);
}

int EncFile_Close(EncFile* file) {
    if (file == nullptr) {
        return 0;
    }
    const std::unique_ptr<EncFile> owner(file);
    const EncFileError error = EncFile_Commit(file);
    const int kept = errno;
    const FileIOResult closed = FileIO_Close(&file->file);
    if (error != FILEIO_SUCCESS) {
        errno = kept;
    }
    return error == FILEIO_SUCCESS && closed == FILEIO_SUCCESS ? 0 : -1;
}

EncFileError EncFile_Commit(EncFile* file) {
    if (file->key == nullptr || !file->IsWritable()) {
        return FILEIO_SUCCESS;
    }
    EncFileError error = EncFileWriteBlock(file);
    if (error == FILEIO_SUCCESS && file->headerChanged) {
        error = EncFileWriteBlocks(file, 0, 1, nullptr);
    }
    if (error == FILEIO_SUCCESS) {
        error = EncFileBringHome(file);
    }
    if (error == FILEIO_SUCCESS) {
        file->headerChanged = false;
        file->keptBlocks = file->BlockCount();
    }
    return error;
}

// --- Reading and writing

EncFileError EncFileReadData(EncFile* file, void* buffer, uint64_t length, uint64_t* done) {
    const uint64_t dataBytes = file->header.dataBytes;
    auto* bytes = static_cast<uint8_t*>(buffer);
    for (*done = 0; *done < length;) {
        if (file->position >= file->header.dataSize) {
            return FILEIO_END_OF_FILE;
        }
        const uint64_t left = std::min(length - *done, file->header.dataSize - file->position);
        const uint64_t number = file->position / dataBytes + 1;
        const uint64_t offset = file->position % dataBytes;
        uint64_t whole = offset == 0 ? std::min(left / dataBytes, file->runBlocks) : 0;
        if (file->cachedNumber >= number) {
            whole = std::min(whole, file->cachedNumber - number);
        }
        const EncFileError error = whole == 0
                                       ? EncFileReadBlock(file, number)
                                       : EncFileReadBlocks(file, number, whole, bytes + *done);
        if (error != FILEIO_SUCCESS) {
            return error;
        }
        uint64_t piece = whole * dataBytes;
        if (whole == 0) {
            piece = std::min(dataBytes - offset, left);
            memcpy(bytes + *done, file->cache.data + offset, piece);
        }
        *done += piece;
        file->position += piece;
    }
    return FILEIO_SUCCESS;
}

EncFileError EncFileWriteData(EncFile* file, const void* buffer, uint64_t length, uint64_t* done) {
    *done = 0;
    if (length > largestSize || file->position > largestSize - length) {
        errno = EFBIG;
        return FILEIO_FILE_TOO_LARGE;
    }
    const uint64_t dataBytes = file->header.dataBytes;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    while (*done < length) {
        const uint64_t left = length - *done;
        const uint64_t number = file->position / dataBytes + 1;
        const uint64_t offset = file->position % dataBytes;
        const uint64_t whole = offset == 0 ? std::min(left / dataBytes, file->runBlocks) : 0;
        const uint64_t piece = whole == 0 ? std::min(dataBytes - offset, left) : whole * dataBytes;
        const bool grows = number >= file->BlockCount();
        EncFileError error = grows ? Step(2, GrowTo(file, number)) : FILEIO_SUCCESS;
        if (error == FILEIO_SUCCESS) {
            error = whole == 0 ? WritePart(file, number, offset, piece, bytes + *done)
                               : WriteWhole(file, number, whole, bytes + *done);
        }
        if (error != FILEIO_SUCCESS) {
            if (grows) {
                const int kept = errno;
                EncFileCut(file);
                errno = kept;
            }
            return error;
        }
        *done += piece;
        file->position += piece;
        if (file->position > file->header.dataSize) {
            file->header.dataSize = file->position;
            file->headerChanged = true;
        }
    }
    return FILEIO_SUCCESS;
}

void EncFileShrinkData(EncFile* file, uint64_t size) {
    file->header.dataSize = size;
    file->headerChanged = true;
    const uint64_t used = size % file->header.dataBytes;
    if (file->cachedNumber >= file->BlockCount()) {
        file->cachedNumber = 0;
        file->cacheChanged = false;
    } else if (file->cachedNumber + 1 == file->BlockCount() && used != 0) {
        memset(file->cache.data + used, 0, file->cache.length - used);
    }
}

EncFileError EncFile_Read(EncFile* file, void* buffer, uint64_t length, uint64_t* bytesRead) {
    uint64_t done = 0;
    const EncFileError error =
        file->key == nullptr ? FileIO_Read(&file->file, buffer, length, &done)
        : IsCompressed(file) ? EncFileReadCompressed(file, buffer, length, &done)
                             : EncFileReadData(file, buffer, length, &done);
    if (bytesRead != nullptr) {
        *bytesRead = done;
    }
    return error;
}

EncFileError EncFile_Write(EncFile* file, const void* buffer, uint64_t length,
                           uint64_t* bytesWritten) {
    uint64_t done = 0;
    EncFileError error;
    if (file->key == nullptr) {
        error = FileIO_Write(&file->file, buffer, length, &done);
    } else if (!MayWrite(file)) {
        error = FILEIO_ERROR;
    } else if (IsCompressed(file)) {
        error = EncFileWriteCompressed(file, buffer, length, &done);
    } else {
        file->position = file->appends ? file->header.dataSize : file->position;
        error = EncFileWriteData(file, buffer, length, &done);
    }
    if (bytesWritten != nullptr) {
        *bytesWritten = done;
    }
    return error;
}

uint64_t EncFile_Seek(EncFile* file, int64_t offset, uint32_t whence) {
    if (file->key == nullptr) {
        return static_cast<uint64_t>(FileIO_Seek(&file->file, offset, static_cast<int>(whence)));
    }
    if (whence > SEEK_END) {
        errno = EINVAL;
        return allOnes;
    }
    const uint64_t current = IsCompressed(file) ? file->plainPosition : file->position;
    const uint64_t base = whence == SEEK_SET   ? 0
                          : whence == SEEK_CUR ? current
                                               : EncFile_GetSize(file);
    const uint64_t target = base + static_cast<uint64_t>(offset);
    if (offset < 0 && target > base) {
        file->position = file->plainPosition = file->recordLeft = 0;
        return 0;
    }
    if (offset > 0 && target < base) {
        errno = EOVERFLOW;
        return allOnes;
    }
    if (!IsCompressed(file)) {
        file->position = target;
    } else if (target != current) {
        errno = ESPIPE;
        return allOnes;
    }
    return target;
}

bool EncFile_Truncate(EncFile* file, uint64_t size) {
    if (file->key == nullptr) {
        return FileIO_Truncate(&file->file, size);
    }
    if (!MayWrite(file)) {
        return false;
    }
    if (size == EncFile_GetSize(file)) {
        return true;
    }
    if (IsCompressed(file)) {
        errno = EINVAL;
        return false;
    }
    if (size < file->header.dataSize) {
        EncFileShrinkData(file, size);
        return true;
    }
    const uint64_t position = file->position;
    file->position = size - 1;
    uint64_t done;
    const EncFileError error = EncFileWriteData(file, "", 1, &done);
    file->position = position;
    if (error == FILEIO_NO_SPACE || error >= ENCFILE_BAD_MAGIC) {
        errno = error == FILEIO_NO_SPACE ? ENOSPC : EIO;  // no system call has said so
    }
    return error == FILEIO_SUCCESS;
}

uint64_t EncFile_GetSize(EncFile* file) {
    return file->key == nullptr ? static_cast<uint64_t>(FileIO_GetSize(&file->file))
           : IsCompressed(file) ? file->header.plainSize
                                : file->header.dataSize;
}

// --- The file underneath, and errors

bool EncFile_IsEncrypted(const EncFile* file) {
    return file->key != nullptr;
}

EncFileError EncFile_IsEncFile(const char* path) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    const FileIOResult opened =
        FileIO_Create(&file, path, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN, 0600);
    if (opened != FILEIO_SUCCESS) {
        return opened;
    }
    uint32_t magic;
    const FileIOResult result = EncFileReadStart(&file, &magic, sizeof magic);
    const int kept = errno;
    FileIO_Close(&file);
    errno = kept;
    return result != FILEIO_SUCCESS ? result
           : magic == encFileMagic  ? FILEIO_SUCCESS
                                    : ENCFILE_BAD_MAGIC;
}

FileIODescriptor* EncFile_GetFileIODescriptor(EncFile* file) {
    return &file->file;
}

// Nothing to do: blocks are read and written at their places, wherever the file's position is.
void EncFile_ResetFileIODescriptor(EncFile*) {}

const char* EncFile_MsgError(EncFileError error) {
    return error >= ENCFILE_BAD_MAGIC && error <= ENCFILE_NEED_KEY
               ? messages[error - ENCFILE_BAD_MAGIC]
               : FileIO_MsgError(static_cast<FileIOResult>(error));
}

const char* EncFile_ErrorEnglish(EncFileError error) {
    return SplitMsgId(EncFile_MsgError(error)).english;
}
