// Blocks of encrypted data files: enciphering, authenticating and placing them.
#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <bit>

#include "base/util.h"
#include "base/verify.h"
#include "object/encFileInt.h"
#include "platform/log.h"

namespace {

// Turns runs of data blocks into enciphered blocks of the file and back. A new version of a block
// that the last commit relies on goes aside, far behind the data, if there is room, and
// EncFileBringHome later copies it to its place; other blocks are written home at once.
// EncFileStart lays out a new file, while EncFileFind opens one and picks up what was left aside.
// EncFileReadBlock and EncFileWriteBlock keep a single block cached on top of the runs. One run
// buffer serves them all, so its contents last only until the next use.
constexpr uint32_t highestVersion = 2;
constexpr uint32_t usualBlock = 4096;
constexpr uint32_t largestData = 0x40000;
constexpr uint32_t largestExtra = 4096;
constexpr uint64_t runBytes = 512 << 10;  // moved at once; they stay in the processor's cache
constexpr uint64_t leastAside = 512;

// This holds for blocks at home. Blocks aside carry a MAC in any file, as it alone tells a
// complete one from a torn one or a hole.
bool HasMACs(const EncFile* file) {
    return (file->header.flags & ENCFILE_NO_MAC) == 0;
}

// A block is its data, the vector, the MAC and extra bytes, in this order. With 4064 bytes of data
// and a vector of 16, the vector starts at 4064 and the MAC at 4080.
uint8_t* Vector(const EncFile* file, uint8_t* block) {
    return block + file->header.dataBytes;
}

uint8_t* MAC(const EncFile* file, uint8_t* block) {
    return Vector(file, block) + file->header.ivBytes;
}

void PrepareBuffers(EncFile* file) {
    // The header's sizes must be final here, as BlockBytes() follows from them. Blocks of 4096
    // bytes give runs of 524288 / 4096 = 128.
    file->runBlocks = std::max<uint64_t>(runBytes / file->BlockBytes(), 1);
    void* run;
    // Aligned for files opened unbuffered.
    VERIFY(posix_memalign(&run, usualBlock, file->runBlocks * file->BlockBytes()) == 0);
    file->run.reset(static_cast<uint8_t*>(run));
    file->cache.data = static_cast<uint8_t*>(UtilSafeMalloc0(file->header.dataBytes));
    file->cache.length = file->header.dataBytes;
}

EncFileError FromCrypto(CryptoError error) {
    return error == CRYPTO_ERROR_SUCCESS     ? FILEIO_SUCCESS
           : error == CRYPTO_ERROR_NO_MEMORY ? ENCFILE_NO_MEMORY
                                             : ENCFILE_CRYPTO;
}

EncFileError EncFileComputeMAC(const EncFile* file, uint64_t number, uint8_t* block, uint8_t* mac) {
    // The number is authenticated too, so a block that turns up in another one's place fails. It
    // is the same at home and aside, which lets EncFileBringHome copy blocks without deciphering
    // them. The extra bytes aren't covered.
    const iovec pieces[] = {{&number, sizeof number},
                            {block, size_t{file->header.dataBytes} + file->header.ivBytes}};
    const uint8_t* key;
    size_t keyLength;
    CryptoKey_GetKeyData(file->key.get(), &key, &keyLength);
    return FromCrypto(CryptoKeyedHash_ComputeIov(file->hash, key, keyLength, pieces,
                                                 std::size(pieces), mac, file->header.macBytes));
}

EncFileError CheckMAC(const EncFile* file, uint64_t number, uint8_t* block) {
    uint8_t mac[64];
    VERIFY(file->header.macBytes <= sizeof mac);
    const EncFileError error = EncFileComputeMAC(file, number, block, mac);
    if (error != FILEIO_SUCCESS) {
        Log("%s: MAC failed: %s\n", "EncFileReadBlock", EncFile_ErrorEnglish(error));
        return error;
    }
    return Util_ConstTimeMemDiff(mac, MAC(file, block), file->header.macBytes) ? ENCFILE_BAD_MAC
                                                                               : FILEIO_SUCCESS;
}

// Fills in a block: its data, then what belongs to them.
EncFileError Seal(EncFile* file, uint64_t number, const uint8_t* data, bool withMAC,
                  uint8_t* block) {
    const EncFileHeader& header = file->header;
    const size_t vectorBytes = file->vector.length;
    // Without a MAC these bytes stay zero, which CheckFirstBlock asks for.
    memset(MAC(file, block), 0, size_t{header.macBytes} + header.extraBytes);
    if (data == nullptr) {
        memset(block, 0, header.dataBytes);
        data = block;
    }
    // The header is authenticated but not enciphered, for its sizes are needed before a block can
    // be read. Block 0 has to come with null data: other data isn't copied, and the rest of the
    // block would keep what the buffer held.
    if (number == 0) {
        memcpy(block, &header, sizeof header);
        memset(Vector(file, block), 0, header.ivBytes);
    } else {
        memcpy(Vector(file, block), file->vector.data, vectorBytes);
        const CryptoError error = CryptoKey_CBCEncrypt(file->key.get(), file->vector.data,
                                                       vectorBytes, data, block, header.dataBytes);
        if (error != CRYPTO_ERROR_SUCCESS) {
            Log("%s: crypto failed: %s.\n", "EncFileWriteBlock", CryptoError_ToString(error));
            return ENCFILE_CRYPTO;
        }
        // The end of the enciphered data becomes the vector of the next block sealed, whatever its
        // number, so the same data written twice gives different bytes.
        memcpy(file->vector.data, block + header.dataBytes - vectorBytes, vectorBytes);
    }
    const EncFileError error =
        withMAC ? EncFileComputeMAC(file, number, block, MAC(file, block)) : FILEIO_SUCCESS;
    if (error != FILEIO_SUCCESS) {
        Log("%s: MAC failed: %s.\n", "EncFileWriteBlock", EncFile_ErrorEnglish(error));
    }
    return error;
}

// Checks a block and hands out its data.
EncFileError Unseal(const EncFile* file, uint64_t number, bool withMAC, uint8_t* block,
                    uint8_t* data) {
    // Checked before deciphering, so a block that fails leaves data untouched. Block 0 isn't
    // enciphered and must not come here.
    const EncFileError error = withMAC ? CheckMAC(file, number, block) : FILEIO_SUCCESS;
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    const CryptoError failed =
        CryptoKey_CBCDecrypt(file->key.get(), Vector(file, block), file->header.ivBytes, block,
                             data, file->header.dataBytes);
    if (failed != CRYPTO_ERROR_SUCCESS) {
        Log("%s: crypto failed: %s\n", "EncFileReadBlock", CryptoError_ToString(failed));
        return ENCFILE_CRYPTO;
    }
    return FILEIO_SUCCESS;
}

// Moves what is in the run buffer.
FileIOResult Put(const EncFile* file, uint64_t place, uint64_t count) {
    const uint64_t bytes = file->BlockBytes();
    return FileIO_Pwrite(&file->file, file->run.get(), count * bytes, place * bytes);
}

FileIOResult Get(const EncFile* file, uint64_t place, uint64_t count) {
    const uint64_t bytes = file->BlockBytes();
    return FileIO_Pread(&file->file, file->run.get(), count * bytes, place * bytes);
}

// Writes what is in the run buffer to where it belongs.
EncFileError PutHome(EncFile* file, uint64_t first, uint64_t count) {
    // A block made for the area aside has a MAC even in a file without them. At home such a file
    // has zeros there, so they are restored on the way.
    for (uint64_t i = 0; i < count && !HasMACs(file); i++) {
        memset(MAC(file, file->run.get() + i * file->BlockBytes()), 0, file->header.macBytes);
    }
    const FileIOResult result = Put(file, first, count);
    if (result != FILEIO_SUCCESS) {
        Log("%s: write failed: %s.\n", "EncFileWriteBlock", FileIO_ErrorEnglish(result));
        return result;
    }
    // The farthest end reached at home. EncFileBringHome cuts the file to this length, so a write
    // not counted here would be lost.
    file->homeLength = std::max(file->homeLength, (first + count) * file->BlockBytes());
    return FILEIO_SUCCESS;
}

// --- Versions aside

// Where a block is now. `count` shrinks to the number of blocks that follow one another there.
uint64_t Place(const EncFile* file, uint64_t number, uint64_t* count) {
    if (file->aside == nullptr || number >= file->keptBlocks) {
        return number;
    }
    bool isAside;
    uint32_t length;
    // The extent ends where the bit changes, so that one read doesn't mix both areas: with blocks
    // 5 to 7 at home and 8 aside, ten blocks from 5 shrink to 3.
    BitVector_GetExtent(file->aside.get(), static_cast<uint32_t>(number), &isAside, &length);
    *count = std::min<uint64_t>(*count, length);
    return isAside ? file->asideStart + number : number;
}

// Whether new versions can go aside. Block 0 goes first: by it a later open knows that there are
// others, and finds the header when it is half written in its place. As the start is a power of two
// and nothing else reaches it, the file's length tells where that is.
bool StartAside(EncFile* file) {
    if (file->aside != nullptr) {
        return true;
    }
    const int64_t length = FileIO_GetSize(&file->file);
    OwnedBitVector aside(BitVector_Alloc(file->keptBlocks));
    if (length < 0 || aside == nullptr) {
        return false;
    }
    // The start is at least twice the blocks in use, so the area, no longer than keptBlocks, ends
    // before the next power of two. 300 used blocks give bit_ceil(600) = 1024 and an end of at
    // most 1324, from which bit_floor in FindAside gets 1024 again.
    const uint64_t used = std::max({file->keptBlocks, file->BlockCount(),
                                    static_cast<uint64_t>(length) / file->BlockBytes() + 1});
    file->asideStart = std::max(std::bit_ceil(2 * used), leastAside);
    rlimit limit;
    if (getrlimit(RLIMIT_FSIZE, &limit) != 0 ||
        limit.rlim_cur / file->BlockBytes() < file->asideStart + file->keptBlocks) {
        return false;  // a longer file would end the process
    }
    // The copy of the header gets a MAC in any file, as FindAside knows the area by it. If this
    // fails, the file is cut back to its old length and the caller writes in place.
    if (Seal(file, 0, nullptr, true, file->run.get()) != FILEIO_SUCCESS ||
        Put(file, file->asideStart, 1) != FILEIO_SUCCESS) {
        FileIO_Truncate(&file->file, static_cast<uint64_t>(length));
        return false;
    }
    file->homeLength = static_cast<uint64_t>(length);
    // Set only once the area exists; until then Place finds everything at home. The bit of block 0
    // isn't set here: this copy is a marker, not a newer version.
    file->aside = std::move(aside);
    return true;
}

// Looks for what a process that didn't come to its end has left aside.
EncFileError FindAside(EncFile* file, uint64_t fileBlocks, EncFileError headerError) {
    const uint64_t start = std::bit_floor(fileBlocks);
    // A start too early or within the data, or a block there without a valid MAC, means that there
    // is no area. Opening then ends as it would have without this search.
    if (start < leastAside || start < file->BlockCount() || Get(file, start, 1) != FILEIO_SUCCESS ||
        CheckMAC(file, 0, file->run.get()) != FILEIO_SUCCESS) {
        return headerError;
    }
    // A header that passed its check is kept. Otherwise the copy replaces it and counts as
    // changed, so that the commit below writes it home.
    if (headerError != FILEIO_SUCCESS) {
        memcpy(&file->header, file->run.get(), sizeof file->header);
        file->headerChanged = true;
    }
    file->keptBlocks = file->BlockCount();
    file->aside.reset(BitVector_SafeAlloc(file->keptBlocks));
    file->asideStart = start;
    file->homeLength = file->keptBlocks * file->BlockBytes();
    // The file may end before the area is full: with 300 kept blocks, a start of 1024 and 1124
    // blocks in all, only 100 need a look.
    const uint64_t end = std::min(file->keptBlocks, fileBlocks - start);
    for (uint64_t number = 1; number < end;) {
        const auto from = static_cast<int64_t>((start + number) * file->BlockBytes());
        // Skips holes; the position found is rounded down to its block. ENXIO means that no data
        // follows. After another error, such as a file system that can't do this, the blocks are
        // simply read.
        const int64_t data = FileIO_Seek(&file->file, from, SEEK_DATA);
        if (data > from) {
            number = static_cast<uint64_t>(data) / file->BlockBytes() - start;
        }
        if (number >= end || (data == -1 && errno == ENXIO)) {
            break;
        }
        const uint64_t count = std::min(file->runBlocks, end - number);
        const FileIOResult result = Get(file, start + number, count);
        if (result != FILEIO_SUCCESS) {
            return result;
        }
        for (uint64_t i = 0; i < count; i++, number++) {
            // One that the power failed under is no loss: its place wasn't touched yet.
            uint8_t* block = file->run.get() + i * file->BlockBytes();
            BitVector_SetBit(file->aside.get(), number,
                             CheckMAC(file, number, block) == FILEIO_SUCCESS);
        }
    }
    // A writer commits at once. A reader can't, so it keeps the map, and Place sends its reads
    // aside.
    return file->IsWritable() ? EncFile_Commit(file) : FILEIO_SUCCESS;
}

// --- The header

EncFileError CheckHeader(const EncFile* file, uint64_t fileSize) {
    const EncFileHeader& header = file->header;
    if (header.magic != encFileMagic) {
        return ENCFILE_BAD_MAGIC;
    }
    if (header.version > highestVersion) {
        return ENCFILE_BAD_VERSION;
    }
    // These sizes follow from the key, so a mismatch points to a wrong one. CBC takes whole cipher
    // blocks only, hence the remainder.
    if (header.ivBytes != file->vector.length ||
        header.macBytes != CryptoKeyedHash_GetOutputSize(file->hash) ||
        header.dataBytes % header.ivBytes != 0) {
        return ENCFILE_BAD_MAC;
    }
    // Checked before PrepareBuffers allocates by these sizes. The data part must have room for the
    // header in block 0.
    if (header.dataBytes < sizeof header || header.dataBytes > largestData ||
        header.extraBytes > largestExtra) {
        return ENCFILE_CORRUPT;
    }
    return file->BlockCount() > fileSize / file->BlockBytes() ? ENCFILE_CORRUPT : FILEIO_SUCCESS;
}

// Files without codes have zeros there, also in the header.
EncFileError CheckFirstBlock(EncFile* file) {
    const FileIOResult result = Get(file, 0, 1);
    if (result != FILEIO_SUCCESS) {
        return result;
    }
    uint8_t* block = file->run.get();
    if (HasMACs(file)) {
        return CheckMAC(file, 0, block);
    }
    const uint8_t* mac = MAC(file, block);
    // Flag and bytes must agree: a header whose flag was changed to say that there are no MACs
    // still has its old MAC here and is refused.
    return std::all_of(mac, mac + file->header.macBytes, [](uint8_t byte) { return byte == 0; })
               ? FILEIO_SUCCESS
               : ENCFILE_BAD_MAC;
}

}  // namespace

EncFileError EncFileStart(EncFile* file, uint32_t flags) {
    const auto ivBytes = static_cast<uint32_t>(file->vector.length);
    const auto macBytes = static_cast<uint32_t>(CryptoKeyedHash_GetOutputSize(file->hash));
    // Flags need version 2. The data gets what is left of 4096 bytes, so 16 each for vector and
    // MAC leave 4096 - 32 = 4064, provided the header fits in that.
    file->header = {
        .magic = encFileMagic,
        .version = flags == 0 ? 1U : 2U,
        .dataBytes = std::max<uint32_t>(usualBlock - ivBytes - macBytes, sizeof(EncFileHeader)),
        .ivBytes = ivBytes,
        .macBytes = macBytes,
        .flags = flags,
    };
    PrepareBuffers(file);
    file->headerChanged = true;
    return EncFile_Commit(file);
}

EncFileError EncFileFind(EncFile* file, uint64_t fileSize) {
    const FileIOResult result = EncFileReadStart(&file->file, &file->header, sizeof file->header);
    if (result != FILEIO_SUCCESS) {
        return result;
    }
    EncFileError error = CheckHeader(file, fileSize);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    PrepareBuffers(file);
    file->keptBlocks = file->BlockCount();
    error = CheckFirstBlock(file);
    const uint64_t fileBlocks = fileSize / file->BlockBytes();
    // A bad MAC may come from a header half written while its copy lies aside, so the search goes
    // on; a read error ends it. An area can exist only if the file is longer than its header says.
    const bool mayBeAside = error == FILEIO_SUCCESS || error == ENCFILE_BAD_MAC;
    return mayBeAside && fileBlocks > file->BlockCount() ? FindAside(file, fileBlocks, error)
                                                         : error;
}

FileIOResult EncFileReadStart(const FileIODescriptor* file, void* start, size_t length) {
    // As much as a file opened unbuffered wants to have read.
    alignas(usualBlock) uint8_t bytes[usualBlock];
    const iovec entry = {bytes, sizeof bytes};
    size_t done;
    const FileIOResult result = FileIO_Preadv(file, &entry, 1, 0, sizeof bytes, &done);
    // A file shorter than 4096 bytes ends early, which is a failure only if it holds less than the
    // caller asked for. length must not exceed 4096.
    if (done < length) {
        return result;
    }
    memcpy(start, bytes, length);
    return FILEIO_SUCCESS;
}

EncFileError EncFileReadBlocks(EncFile* file, uint64_t first, uint64_t count, uint8_t* data) {
    while (count > 0) {
        uint64_t piece = std::min(count, file->runBlocks);
        const uint64_t place = Place(file, first, &piece);
        const bool isAside = place != first;
        const FileIOResult result = Get(file, place, piece);
        EncFileError error = result;
        for (uint64_t i = 0; i < piece && error == FILEIO_SUCCESS; i++) {
            error =
                Unseal(file, first + i, isAside || HasMACs(file),
                       file->run.get() + i * file->BlockBytes(), data + i * file->header.dataBytes);
        }
        // The same piece is tried again without the map and so read at home. This happens once at
        // most in a call, as isAside is false from then on.
        if (error != FILEIO_SUCCESS && isAside && !file->IsWritable()) {
            // Meanwhile the file's writer has brought all of them home.
            file->aside.reset();
            continue;
        }
        if (result != FILEIO_SUCCESS) {
            Log("%s: read failed: %s.\n", "EncFileReadBlock", FileIO_ErrorEnglish(result));
        }
        if (error != FILEIO_SUCCESS) {
            // The header says that there is more: the file was cut.
            return error == FILEIO_END_OF_FILE ? ENCFILE_CORRUPT : error;
        }
        data += piece * file->header.dataBytes;
        first += piece;
        count -= piece;
    }
    return FILEIO_SUCCESS;
}

EncFileError EncFileWriteBlocks(EncFile* file, uint64_t first, uint64_t count,
                                const uint8_t* data) {
    while (count > 0) {
        uint64_t piece = std::min(count, file->runBlocks);
        // A run lies wholly before keptBlocks or wholly behind: with keptBlocks at 10, five blocks
        // from 8 are written as two and three. The two replace committed data and should go aside;
        // the three don't.
        const bool isKept = first < file->keptBlocks;
        if (isKept) {
            piece = std::min(piece, file->keptBlocks - first);
        } else if (file->aside != nullptr && first + piece > file->asideStart) {
            // New blocks have grown into the area aside, which must be emptied and cut off before
            // they overwrite it. The next write to a kept block starts another, farther out.
            const EncFileError error = EncFileBringHome(file);
            if (error != FILEIO_SUCCESS) {
                return error;
            }
        }
        // Comes before the sealing, since StartAside puts the header through the same run buffer.
        const bool goesAside = isKept && StartAside(file);
        for (uint64_t i = 0; i < piece; i++) {
            const EncFileError error =
                Seal(file, first + i, data == nullptr ? nullptr : data + i * file->header.dataBytes,
                     goesAside || HasMACs(file), file->run.get() + i * file->BlockBytes());
            if (error != FILEIO_SUCCESS) {
                return error;
            }
        }
        if (goesAside && Put(file, file->asideStart + first, piece) == FILEIO_SUCCESS) {
            BitVector_SetExtentFast(file->aside.get(), first, piece);
        } else {
            // There is no room aside. The header at least comes after what it tells of.
            if (isKept && first == 0 && FileIO_Sync(&file->file) != FILEIO_SUCCESS) {
                return FILEIO_ERROR;
            }
            if (const EncFileError error = PutHome(file, first, piece)) {
                return error;
            }
            if (goesAside) {
                // An older version may still lie aside. With its bit set, Place would return it
                // and EncFileBringHome would copy it over the newer block.
                BitVector_SetExtent(file->aside.get(), first, piece, false);
            }
        }
        data = data == nullptr ? nullptr : data + piece * file->header.dataBytes;
        first += piece;
        count -= piece;
    }
    return FILEIO_SUCCESS;
}

EncFileError EncFileReadBlock(EncFile* file, uint64_t number) {
    if (file->cachedNumber == number) {
        return FILEIO_SUCCESS;
    }
    EncFileError error = EncFileWriteBlock(file);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    // 0 means that nothing is cached, as block 0 holds the header. It stays so when the read
    // fails, after which the buffer may be half filled.
    file->cachedNumber = 0;
    error = EncFileReadBlocks(file, number, 1, file->cache.data);
    if (error != FILEIO_SUCCESS) {
        return error;
    }
    // Behind the end there may be data from before the file shrank.
    const uint64_t used = file->header.dataSize % file->header.dataBytes;
    // With 5000 bytes in blocks of 4064, the last block uses 936; bytes 936 to 4063 are cleared so
    // that they read as zeros if the file grows again.
    if (number + 1 == file->BlockCount() && used != 0) {
        memset(file->cache.data + used, 0, file->header.dataBytes - used);
    }
    file->cachedNumber = number;
    return FILEIO_SUCCESS;
}

EncFileError EncFileWriteBlock(EncFile* file) {
    if (!file->cacheChanged) {
        return FILEIO_SUCCESS;
    }
    const EncFileError error = EncFileWriteBlocks(file, file->cachedNumber, 1, file->cache.data);
    // After a failure the block stays changed, so the next call tries again.
    file->cacheChanged = error != FILEIO_SUCCESS;
    return error;
}

EncFileError EncFileBringHome(EncFile* file) {
    if (file->aside == nullptr) {
        return FILEIO_SUCCESS;
    }
    // The versions aside must be on storage before the first place is overwritten. If the power
    // fails during the copying, FindAside can still find them whole.
    if (FileIO_Sync(&file->file) != FILEIO_SUCCESS) {
        return FILEIO_ERROR;
    }
    uint64_t first = 0;
    uint64_t count;
    // The bits stay set while copying: after a failure the next call starts over, and copying a
    // block twice changes nothing.
    while (BitVector_NextExtent64(file->aside.get(), first, true, &first, &count)) {
        count = std::min(count, file->runBlocks);
        const FileIOResult result = Get(file, file->asideStart + first, count);
        if (result != FILEIO_SUCCESS) {
            Log("%s: read failed: %s.\n", "EncFileReadBlock", FileIO_ErrorEnglish(result));
            return result;
        }
        if (const EncFileError error = PutHome(file, first, count)) {
            return error;
        }
        first += count;
    }
    // The blocks at home must be on storage before the cut removes their copies aside.
    if (FileIO_Sync(&file->file) != FILEIO_SUCCESS ||
        !FileIO_Truncate(&file->file, file->homeLength)) {
        return FILEIO_ERROR;
    }
    file->aside.reset();
    return FILEIO_SUCCESS;
}

void EncFileCut(EncFile* file) {
    // Blocks of the last commit stay even if the data has shrunk since.
    const uint64_t length = std::max(file->keptBlocks, file->BlockCount()) * file->BlockBytes();
    // The area goes first: it lies behind length, so cutting would take versions not yet brought
    // home. A failure is passed over, as CheckHeader accepts a file that is too long.
    if (EncFileBringHome(file) == FILEIO_SUCCESS &&
        FileIO_GetSize(&file->file) > static_cast<int64_t>(length)) {
        FileIO_Truncate(&file->file, length);
    }
}
