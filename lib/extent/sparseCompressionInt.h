// Compressed grains: one deflate stream each, behind a small header and packed to whole sectors.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

#include "extent/extentFileInt.h"

struct CryptoSectorCipherCtx;

struct SparseCompressor {
    size_t (*bound)(size_t bytes);  // how many more the compressed form may take
    // `size` gets the length of the compressed form, for which the output must have room.
    void (*compress)(const struct iovec* input, uint32_t count, void* output, size_t outputSize,
                     size_t* size);
    // Fills the output with what follows the first `skip` bytes; `rest` bytes follow behind that.
    ObjLibError (*decompress)(const void* input, size_t inputSize, size_t skip,
                              const struct iovec* output, uint32_t count, size_t rest);
};

struct DiskLibCmpToken;  // a compressed grain on its way to disk

constexpr ObjLibError SPARSE_CORRUPT = ObjLib_MakeError(OBJLIB_AIOMGR, 10);

const SparseCompressor* DiskLibGetCompressor(uint32_t algorithm);  // NULL for an unknown one

// The most that a grain can take on disk, in sectors.
uint64_t DiskLibMaxCompressedSectors(const SparseCompressor* compressor,
                                     const CryptoSectorCipherCtx* cipher, uint64_t grainSectors);

// `sectorNumber` is that of the grain's first sector in the link. The entries hold a whole grain.
void DiskLibPrepareCompressedWrite(const SparseCompressor* compressor,
                                   const CryptoSectorCipherCtx* cipher, uint64_t sectorNumber,
                                   const struct iovec* entries, uint32_t count,
                                   uint64_t grainSectors, bool markers, uint64_t* storedSectors,
                                   DiskLibCmpToken** token);
// Takes the token. The completion always follows, with the length of the plain grain when all was
// written.
void DiskLibCommitCompressedWrite(DiskLibCmpToken* token, const ExtentFile& file, bool awaited,
                                  uint64_t sector, ObjCompletionFn completion, void* clientData);
DiskLibCmpToken* DiskLibCopyCmpToken(const DiskLibCmpToken* token);  // before it is taken
void DiskLibFreeCmpToken(DiskLibCmpToken* token);

struct SparseCompressedRead {
    const SparseCompressor* compressor;
    const CryptoSectorCipherCtx* cipher;
    const ExtentFile* file;
    bool awaited;                 // as ExtentQueue takes it
    const struct iovec* entries;  // copied; the buffers must live until the completion
    uint32_t count;
    uint64_t sector;
    uint64_t grainSectors;
    uint64_t endOfFile;       // in sectors
    uint64_t* storedSectors;  // may be NULL
    size_t skip;              // bytes of the grain before the wanted ones
    size_t wanted;
    ObjCompletionFn completion;
    void* clientData;
    uint64_t sectorNumber;  // that the grain must have
    bool markers;
};
// The completion always follows. What is damaged reads as SPARSE_CORRUPT.
void DiskLibCompressedRead(const SparseCompressedRead* read);
