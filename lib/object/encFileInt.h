// The inside of an encrypted data file.
//
// The file is a row of blocks of equal size. Block 0 holds the header, the others the data; each
// ends with the vector it was enciphered with and a code over its number, its bytes and the vector.
//
// What a commit has left is never written over before the next one: should the power fail, half a
// block would remain and its code refuse all of it. New versions of such blocks go aside, each as
// far behind its own place as all the others, and go home when they are certain to be on storage.
#pragma once

#include <cstdint>

#include "base/bitVector.h"
#include "base/owned.h"
#include "object/encFile.h"
#include "object/keySafeInt.h"

struct EncFileHeader {
    uint32_t magic;
    uint32_t version;
    uint32_t dataBytes;  // of a block, and what follows them
    uint32_t ivBytes;
    uint32_t macBytes;
    uint32_t extraBytes;
    uint64_t dataSize;   // of all blocks
    uint64_t plainSize;  // of what the records of a compressed file hold
    uint32_t flags;
    uint32_t reserved;
};
static_assert(sizeof(EncFileHeader) == 48);

constexpr uint32_t encFileMagic = 0x8943DD9E;

struct EncFile {
    FileIODescriptor file;  // first: hosts take an EncFile for its descriptor
    OwnedCryptoKey key;     // NULL: everything goes straight to the file
    const CryptoKeyedHash* hash;
    bool appends;

    EncFileHeader header;
    bool headerChanged;
    uint64_t position;  // in the data

    CryptoBlock vector;  // for the next block that is enciphered
    Owned<uint8_t> run;  // blocks on their way from or to the file
    uint64_t runBlocks;
    CryptoBlock cache;      // the data of one block
    uint64_t cachedNumber;  // 0: none
    bool cacheChanged;

    uint64_t keptBlocks;   // by the last commit
    OwnedBitVector aside;  // which of them have a new version aside; NULL while none has
    uint64_t asideStart;   // the place of such a version of block 0
    uint64_t homeLength;   // of the file without them

    uint64_t plainPosition;  // of a compressed file, where its caller is
    CryptoBlock record;      // the last record that was read, up to there
    uint64_t recordLeft;     // bytes at its end that nobody has read yet

    bool IsWritable() const {
        return (file.access & FILEIO_OPEN_ACCESS_WRITE) != 0;
    }
    uint64_t BlockBytes() const {
        return uint64_t{header.dataBytes} + header.ivBytes + header.macBytes + header.extraBytes;
    }
    // How many blocks the data needs, with block 0.
    uint64_t BlockCount() const {
        return header.dataSize / header.dataBytes + (header.dataSize % header.dataBytes != 0) + 1;
    }
};

// --- Blocks (encFileBlocks.cpp)

// Makes a header and the first block of a new file, or reads and checks those of an existing one.
EncFileError EncFileStart(EncFile* file, uint32_t flags);
EncFileError EncFileFind(EncFile* file, uint64_t fileSize);

// Whole blocks from a number on, for as long as they have a place. Without data they are written as
// zeros; the data of block 0 is the header.
EncFileError EncFileReadBlocks(EncFile* file, uint64_t first, uint64_t count, uint8_t* data);
EncFileError EncFileWriteBlocks(EncFile* file, uint64_t first, uint64_t count, const uint8_t* data);

// Makes a block the cached one, which is written back when another takes its place.
EncFileError EncFileReadBlock(EncFile* file, uint64_t number);
EncFileError EncFileWriteBlock(EncFile* file);

// Puts all that is aside in its place, where it is certain to be on storage afterwards.
EncFileError EncFileBringHome(EncFile* file);
// Gives back the space behind the data and what the last commit left.
void EncFileCut(EncFile* file);

// The first bytes of any file.
FileIOResult EncFileReadStart(const FileIODescriptor* file, void* start, size_t length);

// --- The data, whatever the header says of it (encFile.cpp)

EncFileError EncFileReadData(EncFile* file, void* buffer, uint64_t length, uint64_t* done);
EncFileError EncFileWriteData(EncFile* file, const void* buffer, uint64_t length, uint64_t* done);
void EncFileShrinkData(EncFile* file, uint64_t size);

// --- Compressed files (encFileCompressed.cpp)

EncFileError EncFileReadCompressed(EncFile* file, void* buffer, uint64_t length, uint64_t* done);
EncFileError EncFileWriteCompressed(EncFile* file, const void* buffer, uint64_t length,
                                    uint64_t* done);
