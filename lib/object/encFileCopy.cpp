// Copies of encrypted files, and new keys for them by way of a copy.
#include <errno.h>
#include <stdlib.h>

#include <algorithm>
#include <memory>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "io/file.h"
#include "object/encFileInt.h"
#include "platform/cryptoRandom.h"

struct EncFileRekey {
    Owned<char> path;
    Owned<char> copy;
};

namespace {

constexpr uint64_t plainPiece = 16384;
constexpr uint64_t blocksInPiece = 64;

struct Closer {
    void operator()(EncFile* file) const {
        EncFile_Close(file);
    }
};
using OwnedEncFile = std::unique_ptr<EncFile, Closer>;

// The copy counts only once it is on storage: the file itself may be deleted next.
EncFileError CopyAndClose(EncFile* source, uint64_t size, EncFile* destination) {
    EncFileError error = EncFile_CopyData(source, destination, size);
    if (error == FILEIO_SUCCESS) {
        error = EncFile_Commit(destination);
    }
    if (error == FILEIO_SUCCESS) {
        error = FileIO_Sync(&destination->file);
    }
    const int kept = errno;
    const bool closed = EncFile_Close(destination) == 0;
    if (error != FILEIO_SUCCESS) {
        errno = kept;
        return error;
    }
    return closed ? FILEIO_SUCCESS : FILEIO_ERROR;
}

}  // namespace

EncFileError EncFile_CopyData(EncFile* source, EncFile* destination, uint64_t length) {
    const EncFile* encrypted = source->key != nullptr ? source : destination;
    CryptoBlock piece;
    piece.length =
        encrypted->key != nullptr ? blocksInPiece * encrypted->header.dataBytes : plainPiece;
    piece.data = static_cast<uint8_t*>(UtilSafeMalloc0(piece.length));
    EncFileError error = FILEIO_SUCCESS;
    while (length > 0 && error == FILEIO_SUCCESS) {
        const uint64_t bytes = std::min<uint64_t>(length, piece.length);
        error = EncFile_Read(source, piece.data, bytes, nullptr);
        if (error == FILEIO_SUCCESS) {
            error = EncFile_Write(destination, piece.data, bytes, nullptr);
        }
        length -= bytes;
    }
    return error;
}

EncFileError EncFile_Copy(const char* sourcePath, const CryptoKey* sourceKey,
                          const char* destinationPath, const CryptoKey* destinationKey,
                          bool overwrite) {
    if (File_IsSameFile(sourcePath, destinationPath)) {
        errno = EEXIST;
        return FILEIO_EXISTS;
    }
    EncFile* opened;
    EncFileError error =
        EncFile_Open(&opened, sourcePath, FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN, sourceKey);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    const OwnedEncFile source(opened);
    const uint64_t size = EncFile_GetSize(source.get());
    if (size == UINT64_MAX) {
        return FILEIO_ERROR;
    }
    EncFile* destination;
    error = EncFile_Open(&destination, destinationPath,
                         FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                         overwrite ? FILEIO_OPEN_REPLACE : FILEIO_OPEN_CREATE_NEW, destinationKey);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    error = CopyAndClose(source.get(), size, destination);
    if (error != FILEIO_SUCCESS) {
        const int kept = errno;
        File_UnlinkIfExists(destinationPath);
        errno = kept;
    }
    return error;
}

EncFileError EncFile_RekeyStart(const char* path, const CryptoKey* oldKey, const CryptoKey* newKey,
                                EncFileRekey** rekey) {
    *rekey = nullptr;
    uint32_t number;
    if (CryptoRandom_GetBytes(&number, sizeof number) != CRYPTO_ERROR_SUCCESS) {
        return ENCFILE_CRYPTO;
    }
    auto started = std::make_unique<EncFileRekey>();
    started->path.reset(UtilSafeStrdup0(path));
    started->copy.reset(Str_SafeAsprintf(nullptr, "%s.tmp%08lx", path, uint64_t{number}));
    const EncFileError error = EncFile_Copy(path, oldKey, started->copy.get(), newKey, false);
    if (error == FILEIO_SUCCESS) {
        *rekey = started.release();
    }
    return error;
}

EncFileError EncFile_RekeyCommit(EncFileRekey* rekey) {
    const std::unique_ptr<EncFileRekey> owner(rekey);
    if (File_Replace(rekey->path.get(), rekey->copy.get())) {
        return FILEIO_SUCCESS;
    }
    const int kept = errno;
    File_UnlinkIfExists(rekey->copy.get());
    errno = kept;
    return FILEIO_ERROR;
}

void EncFile_RekeyAbort(EncFileRekey* rekey) {
    const std::unique_ptr<EncFileRekey> owner(rekey);
    File_UnlinkIfExists(rekey->copy.get());
}
