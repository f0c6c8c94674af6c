// Compressed encrypted files: their data is a row of records, each compressed on its own.
#include <errno.h>
#include <limits.h>
#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "object/encFileFastLZ.h"
#include "object/encFileInt.h"
#include "platform/log.h"

namespace {

// Stands ahead of a record. Equal lengths say that it isn't compressed.
struct RecordHeader {
    uint64_t length;
    uint64_t storedLength;
};

constexpr uint64_t longestRecord = 16 << 20;
constexpr uint64_t shortestCompressed = 16;
constexpr uint64_t highestRatio = 255;  // of what a byte can stand for

// The length may come from a damaged file: no reason to end the process.
bool Allocate(CryptoBlock* block, uint64_t length) {
    block->Clear();
    block->data = static_cast<uint8_t*>(malloc(length));
    block->length = block->data == nullptr ? 0 : length;
    return block->data != nullptr;
}

EncFileError WriteRecord(EncFile* file, const uint8_t* data, uint64_t length) {
    CryptoBlock record;
    if (!Allocate(&record, sizeof(RecordHeader) + length + length / 16 + 66)) {
        return ENCFILE_NO_MEMORY;
    }
    RecordHeader header = {length, length};
    uint8_t* const stored = record.data + sizeof header;
    if (length >= shortestCompressed) {
        const int size = encfile_fastlz_compress(data, static_cast<int>(length), stored);
        if (size <= 0) {
            Warning("%s: compression failure\n", "EncFileWriteCompressed");
            return ENCFILE_CORRUPT;
        }
        header.storedLength = std::min(length, static_cast<uint64_t>(size));
    }
    if (header.storedLength == length) {
        memcpy(stored, data, length);
    }
    memcpy(record.data, &header, sizeof header);
    const uint64_t start = file->position;
    uint64_t done;
    const EncFileError error =
        EncFileWriteData(file, record.data, sizeof header + header.storedLength, &done);
    if (error != FILEIO_SUCCESS) {
        // Half a record would make all that follow unreadable.
        file->position = start;
        EncFileShrinkData(file, start);
        return error;
    }
    file->plainPosition += length;
    file->header.plainSize = file->plainPosition;
    return FILEIO_SUCCESS;
}

EncFileError ReadStored(EncFile* file, const RecordHeader& header, uint8_t* output) {
    uint64_t done;
    if (header.storedLength == header.length) {
        return EncFileReadData(file, output, header.length, &done);
    }
    CryptoBlock stored;
    if (!Allocate(&stored, header.storedLength)) {
        return ENCFILE_NO_MEMORY;
    }
    const EncFileError error = EncFileReadData(file, stored.data, stored.length, &done);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    const int length = static_cast<int>(header.length);
    if (encfile_fastlz_decompress(stored.data, static_cast<int>(stored.length), output, length) !=
        length) {
        Warning("%s: decompression error\n", "EncFileReadCompressed");
        return ENCFILE_CORRUPT;
    }
    return FILEIO_SUCCESS;
}

// Reads the next record: into the buffer when all of it fits, else beside it.
EncFileError ReadRecord(EncFile* file, uint8_t* buffer, uint64_t room, uint64_t* done) {
    RecordHeader header;
    uint64_t headerBytes;
    EncFileError error = EncFileReadData(file, &header, sizeof header, &headerBytes);
    if (error != FILEIO_SUCCESS) {
        return error == FILEIO_END_OF_FILE && headerBytes > 0 ? ENCFILE_CORRUPT : error;
    }
    const bool isCompressed = header.storedLength != header.length;
    if (header.storedLength > file->header.dataSize - file->position ||
        (isCompressed && (header.length > INT_MAX || header.storedLength > INT_MAX ||
                          header.length / highestRatio > header.storedLength))) {
        return ENCFILE_CORRUPT;
    }
    if (header.length <= room) {
        error = ReadStored(file, header, buffer);
        *done = error == FILEIO_SUCCESS ? header.length : 0;
        return error;
    }
    if (!Allocate(&file->record, header.length)) {
        return ENCFILE_NO_MEMORY;
    }
    error = ReadStored(file, header, file->record.data);
    file->recordLeft = error == FILEIO_SUCCESS ? header.length : 0;
    return error;
}

}  // namespace

EncFileError EncFileWriteCompressed(EncFile* file, const void* buffer, uint64_t length,
                                    uint64_t* done) {
    // A record in the place of another would seldom have its length.
    if (file->position != file->header.dataSize || file->recordLeft > 0) {
        errno = ESPIPE;
        return FILEIO_ERROR;
    }
    for (*done = 0; *done < length;) {
        const uint64_t piece = std::min(length - *done, longestRecord);
        const EncFileError error =
            WriteRecord(file, static_cast<const uint8_t*>(buffer) + *done, piece);
        if (error != FILEIO_SUCCESS) {
            return error;
        }
        *done += piece;
    }
    return FILEIO_SUCCESS;
}

EncFileError EncFileReadCompressed(EncFile* file, void* buffer, uint64_t length, uint64_t* done) {
    auto* bytes = static_cast<uint8_t*>(buffer);
    for (*done = 0; *done < length;) {
        uint64_t piece = std::min(file->recordLeft, length - *done);
        if (piece > 0) {
            memcpy(bytes + *done, file->record.data + file->record.length - file->recordLeft,
                   piece);
            file->recordLeft -= piece;
        } else {
            const uint64_t start = file->position;
            const EncFileError error = ReadRecord(file, bytes + *done, length - *done, &piece);
            if (error != FILEIO_SUCCESS) {
                file->position = start;
                return error;
            }
        }
        *done += piece;
        file->plainPosition += piece;
    }
    return FILEIO_SUCCESS;
}
