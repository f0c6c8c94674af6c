/*
 * Stores a grain of a disk as one zlib stream behind a small header, padded to whole sectors, and
 * reads it back. A write has two steps: DiskLibPrepareCompressedWrite builds the finished block in
 * a token, and DiskLibCommitCompressedWrite queues it, after which WriteDone frees the token. A
 * read fetches as many sectors as a grain can take, and ReadDone has Unpack check the header,
 * decrypt and inflate straight into the caller's buffers. The zlib streams belong to their
 * threads, so compression needs no lock.
 */
#include <stdlib.h>
#include <string.h>
#include <zlib.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "base/owned.h"
#include "base/verify.h"
#include "disk/diskLibCreateParam.h"
#include "extent/sparseCompressionInt.h"
#include "extent/sparseInt.h"
#include "platform/cryptoSector.h"

struct DiskLibCmpToken {
    Owned<char> buffer;
    size_t length;
    uint64_t plainBytes;
    ObjCompletionFn completion;
    void* clientData;
};

namespace {

constexpr size_t sectorSize = DISKLIB_SECTOR_SIZE;

#pragma pack(push, 1)
// What stands ahead of a grain's stream; without markers the size alone.
struct GrainHeader {
    uint64_t sectorNumber;
    uint32_t size;
};
#pragma pack(pop)
// This is the layout on disk. Without packing, padding could change its length, and the size would
// no longer end where the stream begins.
static_assert(sizeof(GrainHeader) == 12);

// With or without markers the size is the last four bytes before the stream, so writer and reader
// both find it at `stream - sizeof size`.
size_t HeaderSize(bool markers) {
    return markers ? sizeof(GrainHeader) : sizeof(uint32_t);
}

// Whole multiples stay as they are, 0 included; one byte more takes another sector.
size_t RoundUp(size_t bytes) {
    return (bytes + sectorSize - 1) / sectorSize * sectorSize;
}

// Streams are kept by their threads: making one costs more than compressing a small grain.
struct Deflater {
    z_stream stream = {};
    int level;

    // A failure is fatal here, so the destructor can end the stream without asking whether it was
    // made.
    explicit Deflater(int wanted) : level(wanted) {
        const int result = deflateInit(&stream, level);
        if (result != Z_OK) {
            Panic("Deflate failed (%s)\n", zError(result));
        }
    }
    ~Deflater() {
        deflateEnd(&stream);
    }
};

struct Inflater {
    z_stream stream = {};
    // Must be declared after `stream`, as members are initialised in that order. A failure is only
    // noted; Inflate then reports it as an error.
    bool ready = inflateInit(&stream) == Z_OK;

    ~Inflater() {
        if (ready) {
            inflateEnd(&stream);
        }
    }
};

// The growth alone, not the total: a grain of 65536 bytes may take 128 + 13 = 141 more. Buffers
// and read lengths are both derived from this.
size_t DeflateBound(size_t bytes) {
    return bytes / 512 + 13;
}

void Deflate(const struct iovec* input, uint32_t count, void* output, size_t outputSize,
             size_t* size) {
    thread_local std::unique_ptr<Deflater> deflater;
    // The level is fixed when a stream is made, so a changed option needs a new one.
    if (deflater == nullptr || deflater->level != diskLibMiscOptions.deflateLevel) {
        Log("Using zlib version %s\n", zlibVersion());
        deflater = std::make_unique<Deflater>(diskLibMiscOptions.deflateLevel);
    }
    z_stream& stream = deflater->stream;
    // Keeps the level and the memory but sets `total_out` to zero, so that it counts this grain
    // alone in the end.
    deflateReset(&stream);
    stream.next_out = static_cast<Bytef*>(output);
    stream.avail_out = static_cast<uInt>(outputSize);
    int result = Z_OK;
    for (uint32_t i = 0; i < count; i++) {
        stream.next_in = static_cast<Bytef*>(input[i].iov_base);
        stream.avail_in = static_cast<uInt>(input[i].iov_len);
        // The entries form one stream, so just the last one finishes it.
        result = deflate(&stream, i + 1 == count ? Z_FINISH : Z_NO_FLUSH);
        // An empty entry leaves nothing to do, which isn't a failure.
        if (result != Z_OK && result != Z_BUF_ERROR) {
            break;
        }
    }
    // Z_STREAM_END alone proves that everything including the trailer fitted. Z_OK here means that
    // the output was too small or that there was no entry.
    if (result != Z_STREAM_END || stream.avail_in != 0) {
        Panic("Deflate failed (%s)\n", zError(result));
    }
    *size = stream.total_out;
}

// Fills the buffer, unless the stream ends or breaks before.
int InflateInto(z_stream* stream, void* buffer, size_t size) {
    stream->next_out = static_cast<Bytef*>(buffer);
    stream->avail_out = static_cast<uInt>(size);
    int result = Z_OK;
    // One call may stop early with Z_OK. When the input runs out, inflate returns Z_BUF_ERROR,
    // which ends the loop. For a size of 0 it isn't called.
    while (result == Z_OK && stream->avail_out > 0) {
        result = inflate(stream, Z_SYNC_FLUSH);
    }
    return result;
}

ObjLibError Inflate(const void* input, size_t inputSize, size_t skip, const struct iovec* output,
                    uint32_t count, size_t rest) {
    thread_local Inflater inflater;
    z_stream& stream = inflater.stream;
    // A thread whose stream couldn't be made skips the inflating below and ends in the warning.
    int result = inflater.ready ? inflateReset(&stream) : Z_MEM_ERROR;
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(input));
    stream.avail_in = static_cast<uInt>(inputSize);
    // The stream may only end with the last byte that is wanted, and when nothing follows that.
    for (unsigned char scratch[4096]; result == Z_OK && skip > 0;) {
        // A deflate stream can't be entered in the middle, so the skipped bytes are inflated and
        // thrown away: 10000 go as 4096, 4096 and 1808.
        const size_t size = std::min(skip, sizeof scratch);
        result = InflateInto(&stream, scratch, size);
        skip -= size;
    }
    size_t missing = skip;
    for (uint32_t i = 0; i < count; i++) {
        if (output[i].iov_len > 0 && result == Z_OK) {
            result = InflateInto(&stream, output[i].iov_base, output[i].iov_len);
            // What the entry still lacks. With two entries of 4096 bytes and a stream of 6000, the
            // second lacks 2192 and the grain counts as corrupt.
            missing += stream.avail_out;
        } else {
            missing += output[i].iov_len;
        }
    }
    // When more of the grain follows, inflating stops in mid-stream and the checksum at the end
    // isn't looked at.
    if (missing == 0 && result == Z_OK && rest == 0) {
        // The stream must end here, with the right checksum.
        result = inflate(&stream, Z_SYNC_FLUSH);
        // There is no output room left, so Z_OK means that the stream goes on beyond the grain.
        result = result == Z_OK ? Z_DATA_ERROR : result;
    }
    // An end of the stream while `rest` bytes should still follow means that the grain is too
    // short.
    if (missing == 0 && (result == Z_OK || (result == Z_STREAM_END && rest == 0))) {
        return OBJLIB_SUCCESS;
    }
    Warning("Inflate failed (%s)\n", zError(result));
    return SPARSE_CORRUPT;
}

constexpr SparseCompressor deflateCompressor = {
    .bound = DeflateBound,
    .compress = Deflate,
    .decompress = Inflate,
};

// Takes the token back and frees it after the completion has run. The padded length is compared,
// but the caller hears of plain bytes, or of 0 after a short write.
void WriteDone(void* clientData, uint32_t token, uint64_t bytes, ObjLibError error) {
    const std::unique_ptr<DiskLibCmpToken> write(static_cast<DiskLibCmpToken*>(clientData));
    write->completion(write->clientData, token, bytes == write->length ? write->plainBytes : 0,
                      error);
}

// One compressed grain, or what can be read of it, on its way from disk.
struct GrainRead {
    // A copy, so the caller's structure needn't outlive the call. Its `entries` pointer isn't used
    // later; the vector below takes its place.
    SparseCompressedRead request;
    std::vector<struct iovec> entries;
    Owned<char> buffer;
    size_t length;
};

ObjLibError Unpack(const GrainRead& read, size_t bytes) {
    const SparseCompressedRead& request = read.request;
    const size_t headerSize = HeaderSize(request.markers);
    if (bytes < headerSize) {
        return SPARSE_CORRUPT;
    }
    char* const stream = read.buffer.get() + headerSize;
    uint32_t size;
    memcpy(&size, stream - sizeof size, sizeof size);
    // Without markers no number is stored, so the expected one is compared with itself; decryption
    // still gets it.
    uint64_t sectorNumber = request.sectorNumber;
    if (request.markers) {
        memcpy(&sectorNumber, read.buffer.get(), sizeof sectorNumber);
    }
    const size_t room = bytes - headerSize;
    // A size beyond what was read would send decryption and inflating past the buffer. This check
    // also keeps `room - size` below from wrapping.
    if (sectorNumber != request.sectorNumber || size > room) {
        return SPARSE_CORRUPT;
    }
    size_t expansion = 0;
    if (request.cipher != nullptr) {
        expansion = CryptoSector_CipherCtxExpansion(request.cipher, size);
        // The cipher's extra bytes lie behind the stream and aren't part of `size`, so they need
        // room of their own. Sector number and size go in as they did at encryption.
        if (expansion > room - size ||
            CryptoSector_HMACDecrypt(request.cipher, sectorNumber, &size, sizeof size, stream,
                                     size) != CRYPTO_ERROR_SUCCESS) {
            return SPARSE_CORRUPT;
        }
    }
    if (request.storedSectors != nullptr) {
        *request.storedSectors = RoundUp(headerSize + size + expansion) / sectorSize;
    }
    // The last argument is what follows the wanted part: of 65536 bytes with 4096 skipped and 8192
    // wanted, 53248. Skipped and wanted bytes together mustn't exceed the grain, or it wraps.
    return request.compressor->decompress(
        stream, size, request.skip, read.entries.data(), request.count,
        request.grainSectors * sectorSize - request.skip - request.wanted);
}

void ReadDone(void* clientData, uint32_t token, uint64_t bytes, ObjLibError error) {
    const std::unique_ptr<GrainRead> read(static_cast<GrainRead*>(clientData));
    if (error == OBJLIB_SUCCESS) {
        // A short read is no error in itself: the grain may end before the bytes that are lacking.
        error = Unpack(*read, std::min<uint64_t>(bytes, read->length));
    }
    read->request.completion(read->request.clientData, token,
                             error == OBJLIB_SUCCESS ? read->request.wanted : 0, error);
}

}  // namespace

const SparseCompressor* DiskLibGetCompressor(uint32_t algorithm) {
    return algorithm == COMPRESS_DEFLATE ? &deflateCompressor : nullptr;
}

uint64_t DiskLibMaxCompressedSectors(const SparseCompressor* compressor,
                                     const CryptoSectorCipherCtx* cipher, uint64_t grainSectors) {
    const size_t grain = grainSectors * sectorSize;
    const size_t expansion = cipher == nullptr ? 0 : CryptoSector_CipherCtxMaxExpansion(cipher);
    // Counts the larger header even without markers, so the bound holds for both forms. With
    // sectors of 512 bytes and no cipher, a grain of 65536 needs at most 65536 + 141 + 12 = 65689
    // bytes, thus 129 sectors.
    return RoundUp(grain + compressor->bound(grain) + sizeof(GrainHeader) + expansion) / sectorSize;
}

void DiskLibPrepareCompressedWrite(const SparseCompressor* compressor,
                                   const CryptoSectorCipherCtx* cipher, uint64_t sectorNumber,
                                   const struct iovec* entries, uint32_t count,
                                   uint64_t grainSectors, bool markers, uint64_t* storedSectors,
                                   DiskLibCmpToken** token) {
    const size_t maximum =
        DiskLibMaxCompressedSectors(compressor, cipher, grainSectors) * sectorSize;
    const size_t headerSize = HeaderSize(markers);
    Owned<char> buffer = SparseNewBlock(maximum);
    char* const stream = buffer.get() + headerSize;
    size_t length;
    compressor->compress(entries, count, stream, maximum - headerSize, &length);
    // The size field on disk has 32 bits.
    VERIFY(length <= UINT32_MAX);
    const auto size = static_cast<uint32_t>(length);
    if (markers) {
        memcpy(buffer.get(), &sectorNumber, sizeof sectorNumber);
    }
    // The length before encryption, which is what Unpack expects. It stays readable, since it is
    // needed before anything can be decrypted.
    memcpy(stream - sizeof size, &size, sizeof size);
    if (cipher != nullptr) {
        VERIFY(CryptoSector_HMACEncrypt(cipher, sectorNumber, &size, sizeof size, stream, length) ==
               CRYPTO_ERROR_SUCCESS);
        length += CryptoSector_CipherCtxExpansion(cipher, length);
    }
    const size_t used = headerSize + length;
    const size_t rounded = RoundUp(used);
    // The padding goes to disk too, so it mustn't depend on what the new block held.
    memset(buffer.get() + used, 0, rounded - used);
    *storedSectors = rounded / sectorSize;
    *token = new DiskLibCmpToken{std::move(buffer), rounded, grainSectors * sectorSize, nullptr,
                                 nullptr};
}

void DiskLibCommitCompressedWrite(DiskLibCmpToken* token, const ExtentFile& file, bool awaited,
                                  uint64_t sector, ObjCompletionFn completion, void* clientData) {
    token->completion = completion;
    token->clientData = clientData;
    const struct iovec entry = {token->buffer.get(), token->length};
    const ExtentIO io = {
        .entries = &entry,
        .count = 1,
        .write = true,
        .offset = sector * sectorSize,
        .bytes = token->length,
    };
    // From here the token belongs to WriteDone and mustn't be touched.
    ExtentQueue(file, io, awaited, WriteDone, token);
}

// Each commit ends in its token being freed, so writing the same grain twice takes two tokens.
DiskLibCmpToken* DiskLibCopyCmpToken(const DiskLibCmpToken* token) {
    Owned<char> buffer = SparseNewBlock(token->length);
    memcpy(buffer.get(), token->buffer.get(), token->length);
    return new DiskLibCmpToken{std::move(buffer), token->length, token->plainBytes, nullptr,
                               nullptr};
}

void DiskLibFreeCmpToken(DiskLibCmpToken* token) {
    delete token;
}

void DiskLibCompressedRead(const SparseCompressedRead* request) {
    // Here the completion runs before the call returns. The check also keeps the subtraction below
    // from wrapping.
    if (request->sector >= request->endOfFile) {
        request->completion(request->clientData, 0, 0, OBJLIB_READ_EOF);
        return;
    }
    // How long the grain is stands in its header, which isn't read yet, so the most it can take is
    // fetched, cut off at the end of the file.
    const uint64_t sectors = std::min(
        DiskLibMaxCompressedSectors(request->compressor, request->cipher, request->grainSectors),
        request->endOfFile - request->sector);
    const size_t length = sectors * sectorSize;
    auto* read = new GrainRead{
        .request = *request,
        .entries = {request->entries, request->entries + request->count},
        .buffer = SparseNewBlock(length),
        .length = length,
    };
    const struct iovec entry = {read->buffer.get(), length};
    const ExtentIO io = {
        .entries = &entry,
        .count = 1,
        .offset = request->sector * sectorSize,
        .bytes = length,
    };
    ExtentQueue(*request->file, io, request->awaited, ReadDone, read);
}
