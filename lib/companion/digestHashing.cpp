// Hashing the data of a disk.
//
// The calling thread reads a piece of the data while others hash the one before; on a single core
// it does both. Hashes are written by whole chunks, which fill whole sectors of the digest. The
// header isn't valid meanwhile, and is again when hashes and bitmaps are on storage.
#include <sched.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "base/verify.h"
#include "companion/digestInt.h"
#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"
#include "platform/cryptoHash.h"

namespace {

constexpr uint64_t pieceSize = 1 << 20;      // of data, read at a time
constexpr uint64_t entriesSize = 640 << 10;  // written at a time
constexpr uint32_t allLinks = 0;
// These must equal the sizes in EntrySize, as the length of an entry is what tells HashBlock which
// hashes belong in it.
constexpr size_t sha1Size = 20;
constexpr size_t sha256Size = 32;

// Goes by the entry's size and not by hashAlgorithm: 52 bytes take a SHA-1 followed by a SHA-256,
// 20 a SHA-1 and others a SHA-256. Several threads run this at once, so it must touch nothing but
// its arguments.
bool HashBlock(const DigestHeader& header, const uint8_t* block, uint8_t* entry) {
    const auto hash = [&](const CryptoHash* algorithm, uint8_t* output, size_t size) {
        const CryptoError error =
            CryptoHash_Compute(algorithm, block, header.blockSize, output, size);
        if (error != CRYPTO_ERROR_SUCCESS) {
            DIGEST_LOG(logError, "crypto hash error : %s (%d)", CryptoError_ToString(error), error);
        }
        return error == CRYPTO_ERROR_SUCCESS;
    };
    if (header.entrySize == sha1Size + sha256Size) {
        return hash(CryptoHash_SHA1, entry, sha1Size) &&
               hash(CryptoHash_SHA256, entry + sha1Size, sha256Size);
    }
    return hash(header.entrySize == sha1Size ? CryptoHash_SHA1 : CryptoHash_SHA256, entry,
                header.entrySize);
}

// How many cores this thread may use.
size_t CountCores() {
    // The affinity mask counts and not the machine's cores, so a process bound to two gets one
    // helper. If the call fails, the answer is 1 and the hashing is done without helpers. It
    // mustn't be 0, since HashTeam subtracts one.
    cpu_set_t cores;
    return sched_getaffinity(0, sizeof cores, &cores) == 0 ? static_cast<size_t>(CPU_COUNT(&cores))
                                                           : 1;
}

// Threads that hash on all other cores what their owner reads. The owner helps them when it has to
// wait. Without any it hashes at once, while the data is in the core's cache.
class HashTeam {
public:
    // Keeps a reference to the header, which must outlive the team.
    explicit HashTeam(const DigestHeader& digestHeader) : header(digestHeader) {
        constexpr size_t mostHelpers = 15;
        const size_t wanted = std::min(CountCores() - 1, mostHelpers);
        // Started here and not in the initialisers because Serve uses the lock, the queue and the
        // conditions at once, and those are declared after `helpers`.
        try {
            while (helpers.size() < wanted) {
                helpers.emplace_back([this] { Serve(); });
            }
        } catch (const std::system_error&) {
            // Then there are fewer of them.
        }
    }
    ~HashTeam() {
        // The pieces point into buffers of the owner, so they are finished before the helpers are
        // told to stop.
        Finish();
        {
            // Set under the lock so that a helper can't miss it between looking at isOver and
            // beginning to wait, which would leave join() hanging.
            const std::lock_guard guard(lock);
            isOver = true;
        }
        wake.notify_all();
        for (std::thread& helper : helpers) {
            helper.join();
        }
    }
    HashTeam(const HashTeam&) = delete;
    HashTeam& operator=(const HashTeam&) = delete;

    // How many pieces of data keep everybody busy.
    size_t MostPieces() const {
        // With 3 helpers this is 5. Hashing gives its BlockReader as many buffers, and so decides
        // with it how soon one is used again.
        return helpers.empty() ? 1 : helpers.size() + 2;
    }
    // The data stays as it is until the piece is finished.
    void Add(const uint8_t* blocks, uint64_t count, uint8_t* entries) {
        {
            const std::lock_guard guard(lock);
            // The count must not be 0: nobody would take such a piece, and Finish would wait for
            // it.
            pieces.push_back({blocks, entries, count, 0, count});
        }
        wake.notify_all();
        // The result can be dropped here because a failure is remembered and comes out of the next
        // Finish.
        if (helpers.empty()) {
            Finish();
        }
    }
    // Returns when at most so many pieces are left, the last ones. FALSE when a hash couldn't be
    // worked out.
    bool Finish(size_t left = 0) {
        std::unique_lock guard(lock);
        while (pieces.size() > left) {
            // The owner hashes as long as there are blocks to take. After that the remaining
            // pieces are in the hands of helpers, and it sleeps until one is done. Looking and
            // waiting happen under one lock, so no notification gets lost.
            if (!HashSome(&guard)) {
                idle.wait(guard);
            }
        }
        // Nothing resets hasFailed, so one failed hash makes each later call return FALSE as well.
        return !hasFailed;
    }

private:
    // `next` moves when blocks are taken and `unhashed` when they are done. A piece may have
    // nothing left to take while threads still read its data, so only unhashed == 0 means that
    // it's finished.
    struct Piece {
        const uint8_t* blocks;
        uint8_t* entries;
        uint64_t count;
        uint64_t next;      // the first block that nobody has taken
        uint64_t unhashed;  // blocks
    };

    void Serve() {
        std::unique_lock guard(lock);
        while (!isOver) {
            if (!HashSome(&guard)) {
                wake.wait(guard);
            }
        }
    }

    // FALSE when all blocks are taken.
    bool HashSome(std::unique_lock<std::mutex>* guard) {
        // With blocks of 4096 bytes a thread takes 32 at a time. For blocks larger than the share
        // the division gives 0, and one is taken.
        constexpr uint64_t share = 128 << 10;  // of the data, taken at a time
        const auto found = std::find_if(pieces.begin(), pieces.end(),
                                        [](const Piece& one) { return one.next < one.count; });
        if (found == pieces.end()) {
            return false;
        }
        // The reference outlasts the unlocked stretch below: adding to the end of a deque doesn't
        // move its elements, and this piece can't be removed before its share is subtracted from
        // `unhashed`.
        Piece& piece = *found;  // stays there until all of it is hashed
        const uint64_t first = piece.next;
        const uint64_t end =
            std::min(first + std::max<uint64_t>(share / header.blockSize, 1), piece.count);
        // Moved before the lock is released, so no two threads get the same blocks. Their entries
        // don't overlap either, which is why hashing needs no lock.
        piece.next = end;
        guard->unlock();
        bool isHashed = true;
        // Goes on after a failure, because the whole share is counted as done below.
        for (uint64_t i = first; i < end; i++) {
            isHashed &= HashBlock(header, piece.blocks + i * header.blockSize,
                                  piece.entries + i * header.entrySize);
        }
        guard->lock();
        hasFailed |= !isHashed;
        piece.unhashed -= end - first;
        // Pieces leave from the front alone, so one that is done early stays behind an unfinished
        // older one. Thus what is left are the latest pieces, as reusing the reader's buffers in
        // turn requires. The piece above may be gone after this loop.
        while (!pieces.empty() && pieces.front().unhashed == 0) {
            pieces.pop_front();
            // One is enough, as nobody but the owner waits for this.
            idle.notify_one();
        }
        return true;
    }

    const DigestHeader& header;
    std::vector<std::thread> helpers;
    std::mutex lock;  // around what follows
    // Wakes helpers, for new blocks or for the end.
    std::condition_variable wake;
    // Wakes the owner when a piece has left the queue.
    std::condition_variable idle;
    std::deque<Piece> pieces;
    bool isOver = false;
    bool hasFailed = false;
};

// Reads a disk block by block, whatever its size: what is missing of the last one is zeros.
class BlockReader {
public:
    // A read takes 256 blocks of 4096 bytes, or a single one when blocks are larger than a piece.
    BlockReader(const DigestLibFile* file, size_t numBuffers)
        : digest(file),
          most(std::max<uint64_t>(pieceSize / file->header.blockSize, 1)),
          buffers(numBuffers) {
        for (Owned<uint8_t>& buffer : buffers) {
            constexpr size_t alignment = 4096;
            // The size is rounded up below because aligned_alloc may demand a multiple of the
            // alignment.
            const size_t size = most * digest->header.blockSize;
            buffer.reset(static_cast<uint8_t*>(
                aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment)));
            VERIFY(buffer != nullptr);
        }
    }

    // At most `count` blocks, fewer when there isn't room for all. They stay there until all other
    // buffers were used. NULL after a failure.
    const uint8_t* Read(uint64_t first, uint64_t* count) {
        const DigestHeader& header = digest->header;
        *count = std::min(*count, most);
        // The buffers go round in a circle. The caller must have finished the piece that was read
        // into this one before, or its data would change while it's being hashed.
        uint8_t* buffer = buffers[turn].get();
        turn = (turn + 1) % buffers.size();
        const uint64_t start = first * header.BlockSectors();
        // The disk may end within the last block. With 8 sectors a block and 20 covered, block 2
        // starts at 16 and has 4 to read. `first` must lie below numBlocks, or the subtraction
        // would wrap.
        const uint64_t sectors =
            std::min(*count * header.BlockSectors(), header.coveredSectors - start);
        const DiskLibError error =
            DiskLib_Read(digest->dataDisk, start, sectors, buffer, nullptr, nullptr);
        if (!DiskLibOk(error)) {
            DIGEST_LOG(logError, "failed to read: %s (%d).", DiskLib_Err2String(error), error);
            return nullptr;
        }
        const uint64_t size = sectors * DISKLIB_SECTOR_SIZE;
        // The buffer still has what was read into it earlier, and the hash of a short last block
        // must not depend on that.
        memset(buffer + size, 0, *count * header.blockSize - size);
        return buffer;
    }

private:
    const DigestLibFile* digest;
    const uint64_t most;
    std::vector<Owned<uint8_t>> buffers;
    size_t turn = 0;
};

// One pass over a disk.
class Hashing {
public:
    // Links are counted from the top, so the base has the highest index. With 3 links, index 2
    // starts the progress at 0 and index 0 at two thirds. linkIndex must be below linkCount.
    Hashing(DigestLibFile* file, DiskLibProgressFunc function, void* data, uint32_t linkIndex,
            uint32_t linkCount)
        : digest(file),
          header(file->header),
          progress(function),
          progressData(data),
          chunksBefore(uint64_t{linkCount - linkIndex - 1} * file->header.numJournalBits),
          chunksInAll(uint64_t{linkCount} * file->header.numJournalBits),
          isLastLink(linkIndex == 0) {}

    // The marked chunks are hashed, or known to hold nothing but zeros.
    DigestLibError Run(const BitVector* chunks, const BitVector* zeros) {
        if (digest->IsReadOnly()) {
            return BitVector_IsZero(chunks) ? DIGESTLIB_SUCCESS : DIGESTLIB_IO;
        }
        // Marks the digest as not valid before any hash is overwritten. A pass that breaks off
        // leaves it so, since Commit alone writes the 1.
        DigestLibError error = DigestWriteHeader(digest, 0);
        if (error == DIGESTLIB_SUCCESS) {
            error = ForEachRun(chunks, &Hashing::HashRun);
            team.Finish();  // after a failure some may still be at work
        }
        if (error == DIGESTLIB_SUCCESS) {
            error = ForEachRun(zeros, &Hashing::StampRun);
        }
        // Chunks that are zeros or were already valid aren't reported, so the progress may have
        // stopped short of the total. The callback can still cancel here, before anything is
        // committed.
        if (error == DIGESTLIB_SUCCESS && isLastLink && lastReport != chunksInAll) {
            error = Report(header.numJournalBits);
        }
        if (error == DIGESTLIB_SUCCESS) {
            error = Commit();
        }
        if (error != DIGESTLIB_SUCCESS) {
            // Write has set bits for hashes that weren't committed, so the bitmap in memory is
            // given up.
            digest->hashBitmap.reset();
            DIGEST_LOG(logError, "bitmap processing failed: %s (%d).",
                       DigestLibError_ToString(error), error);
        }
        return error;
    }

private:
    using RunFunction = DigestLibError (Hashing::*)(uint64_t first, uint64_t end);

    // In blocks.
    DigestLibError ForEachRun(const BitVector* chunks, RunFunction function) {
        const uint64_t numChunks = std::min<uint64_t>(header.numJournalBits, chunks->numBits);
        uint64_t first = 0;
        uint64_t length = 0;
        DigestLibError error = DIGESTLIB_SUCCESS;
        // The vector may be longer than the digest has chunks, so each run is checked and clipped.
        for (uint64_t next = 0;
             error == DIGESTLIB_SUCCESS && next < numChunks &&
             BitVector_NextExtent64(chunks, next, true, &first, &length) && first < numChunks;
             next = first + length) {
            const uint64_t end = std::min(first + length, numChunks) * header.BlocksPerChunk();
            // The last chunk may be partly filled. With 2048 blocks a chunk and 5000 in all, chunk
            // 2 ends at 5000 and not at 6144.
            error = (this->*function)(first * header.BlocksPerChunk(),
                                      std::min<uint64_t>(end, header.numBlocks));
        }
        return error;
    }

    // `first` must be the start of a chunk. Entries pile up in one buffer from block `written` on,
    // and go out at a chunk boundary once there are enough. With 2048 blocks a chunk and 20 bytes
    // an entry, that is after 16 chunks.
    DigestLibError HashRun(uint64_t first, uint64_t end) {
        const uint64_t chunk = header.BlocksPerChunk();
        uint64_t written = first;
        // Just below the limit another whole chunk may still be added, and Write pads up to a
        // sector. The size must be settled before the first Add, since the helpers hold pointers
        // into the buffer.
        entries.resize(entriesSize + (chunk + 1) * header.entrySize + DISKLIB_SECTOR_SIZE);
        for (uint64_t block = first; block < end;) {
            // A piece never crosses the end of a chunk, so the loop passes each boundary where it
            // may write and report. Read may shorten the count further: 8 MiB are read in 8
            // pieces.
            uint64_t count = std::min(chunk - block % chunk, end - block);
            if (block % chunk == 0 && (block - written) * header.entrySize >= entriesSize) {
                const DigestLibError error = Write(written, block);
                if (error != DIGESTLIB_SUCCESS) {
                    return error;
                }
                written = block;
            }
            // Frees the buffer that Read takes next: with 5 of them, at most 4 pieces may be left.
            // A failed hash is noticed in Write.
            team.Finish(team.MostPieces() - 1);
            const uint8_t* data = reader.Read(block, &count);
            if (data == nullptr) {
                return DIGESTLIB_IO;
            }
            team.Add(data, count, entries.data() + (block - written) * header.entrySize);
            block += count;
            // Tells what was read and handed over; its hashing may still be going on. Rounding up
            // counts a short last chunk: block 5000 of 5000 gives 3.
            if (block % chunk == 0 || block == end) {
                const DigestLibError error = Report((block + chunk - 1) / chunk);
                if (error != DIGESTLIB_SUCCESS) {
                    return error;
                }
            }
        }
        return Write(written, end);
    }

    // All of these blocks have one hash.
    DigestLibError StampRun(uint64_t first, uint64_t end) {
        // One block of zeros is hashed, and its entry copied for the whole run without reading the
        // disk.
        const std::vector<uint8_t> zeros(header.blockSize);
        uint8_t entry[sha1Size + sha256Size];
        if (!HashBlock(header, zeros.data(), entry)) {
            return DIGESTLIB_CRYPTO;
        }
        const uint64_t chunk = header.BlocksPerChunk();
        // Whole chunks, so that each Write begins at a sector. Entries of 52 bytes and 2048 blocks
        // a chunk give 12603 / 2048 = 6 chunks, or 12288 blocks.
        const uint64_t most = std::max(entriesSize / header.entrySize / chunk, uint64_t{1}) * chunk;
        entries.resize(most * header.entrySize + DISKLIB_SECTOR_SIZE);
        for (uint64_t i = 0; i < std::min(most, end - first); i++) {
            memcpy(&entries[i * header.entrySize], entry, header.entrySize);
        }
        DigestLibError error = DIGESTLIB_SUCCESS;
        // The same entries serve for each round. Padding in Write can only overwrite some after
        // the last one, as whole chunks fill their sectors.
        for (; first < end && error == DIGESTLIB_SUCCESS; first += most) {
            error = Write(first, std::min(first + most, end));
        }
        return error;
    }

    // Begins with a chunk, and so with a sector.
    DigestLibError Write(uint64_t first, uint64_t end) {
        // Helpers may still be filling the buffer. After a failed hash nothing is written, and the
        // blocks keep their old bits.
        if (!team.Finish()) {
            return DIGESTLIB_CRYPTO;
        }
        const uint64_t size = (end - first) * header.entrySize;
        const uint64_t sectors = (size + DISKLIB_SECTOR_SIZE - 1) / DISKLIB_SECTOR_SIZE;
        // Matters at the end of the disk only, where 5 entries of 20 bytes leave 412 of 512 bytes
        // to clear.
        memset(entries.data() + size, 0, sectors * DISKLIB_SECTOR_SIZE - size);
        const DiskLibError error =
            DiskLib_Write(digest->digestDisk,
                          header.hashAreaSector + first * header.entrySize / DISKLIB_SECTOR_SIZE,
                          sectors, entries.data(), nullptr, nullptr);
        if (!DiskLibOk(error)) {
            DIGEST_LOG(logError, "failed to write: %s (%d).", DiskLib_Err2String(error), error);
            return DIGESTLIB_IO;
        }
        // Comes after the write, so that no bit stands for a hash that didn't get to the digest.
        // The bitmap itself is written in Commit.
        BitVector_SetExtent(digest->hashBitmap.get(), first, end - first, true);
        return DIGESTLIB_SUCCESS;
    }

    // A callback that returns false cancels the pass; without a callback it can't be cancelled.
    DigestLibError Report(uint64_t chunksDone) {
        lastReport = chunksBefore + chunksDone;
        return progress == nullptr || progress(progressData, lastReport, chunksInAll)
                   ? DIGESTLIB_SUCCESS
                   : DIGESTLIB_CANCELLED;
    }

    DigestLibError Commit() {
        // The data that was hashed may be in the system's cache alone.
        if (!DiskLibOk(DiskLib_Sync(digest->dataDisk, nullptr, nullptr))) {
            return DIGESTLIB_IO;
        }
        BitVector* journal = digest->journalBitmap.get();
        BitVector_SetExtent(journal, 0, journal->numBits, false);
        // The hash bitmap must be on storage before the cleared journal is. The other way round, a
        // crash between them could leave old bits for chunks that the journal no longer names.
        DigestLibError error =
            DigestWriteBitmap(digest, digest->hashBitmap.get(), header.hashBitmapSector);
        if (error == DIGESTLIB_SUCCESS) {
            error = DigestSync(digest);
        }
        if (error == DIGESTLIB_SUCCESS) {
            error = DigestWriteBitmap(digest, journal, header.journalBitmapSector);
        }
        // Whoever writes to the disk next changes what the hashes belong to.
        DiskLinkExpectNewContentID(digest->dataDisk->chain->links);
        // The header becomes valid last, and stays invalid if any step before it failed.
        return error == DIGESTLIB_SUCCESS ? DigestWriteHeader(digest, 1) : error;
    }

    DigestLibFile* digest;
    const DigestHeader& header;
    DiskLibProgressFunc progress;
    void* progressData;
    const uint64_t chunksBefore;  // in the links below
    const uint64_t chunksInAll;
    const bool isLastLink;
    uint64_t lastReport = 0;
    std::vector<uint8_t> entries;
    // Uses `header` and has its threads write to `entries`, so it's declared after both and
    // destroyed before them.
    HashTeam team{header};
    // Destroyed before the team, whose pieces point into these buffers. That works because Run
    // finishes the team before it returns.
    BlockReader reader{digest, team.MostPieces()};
};

// A disk without its parents reads as zeros where those have the data.
bool CanHash(const DigestLibFile* digest) {
    return digest->HasIO() && (digest->dataDisk->openFlags & OPEN_NOIO) == 0 &&
           digest->dataDisk->chain->complete;
}

// The chunks with a block that has no valid hash.
OwnedBitVector InvalidChunks(const DigestLibFile* digest) {
    const DigestHeader& header = digest->header;
    const uint64_t blocks = header.BlocksPerChunk();
    OwnedBitVector chunks(BitVector_SafeAlloc(header.numJournalBits));
    uint64_t first = 0;
    uint64_t length = 0;
    for (uint64_t next = 0;
         next < header.numBlocks &&
         BitVector_NextExtent64(digest->hashBitmap.get(), next, false, &first, &length) &&
         first < header.numBlocks;
         next = first + length) {
        // One block without a hash marks its whole chunk, since hashes are written by chunks. With
        // 2048 blocks a chunk, blocks 2000 to 4100 mark chunks 0 to 2.
        const uint64_t last = std::min<uint64_t>(first + length, header.numBlocks) - 1;
        BitVector_SetExtent(chunks.get(), first / blocks, last / blocks - first / blocks + 1, true);
    }
    return chunks;
}

DiskLibError GetAllocated(const DigestLibFile* digest, uint32_t numLinks, OwnedBitVector* chunks) {
    uint64_t count = digest->header.numJournalBits;
    BitVector* bits = nullptr;
    const DiskLibError error = DiskLib_GetAllocatedChunks(
        digest->dataDisk, 0, numLinks, DigestLib_FileGetChunkSize(digest), 0,
        DISKLIB_CHUNKS_WITH_NATIVE_PARENT, nullptr, nullptr, &count, &bits);
    // Takes over the bits even after an error, so the callers needn't free them.
    chunks->reset(bits);
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not retrieve allocation bitmap: %s (%d).",
                   DiskLib_Err2String(error), error);
    }
    return error;
}

// What no link holds is zeros, and needn't be read.
void MoveUnheld(const BitVector* held, BitVector* chunks, BitVector* zeros) {
    for (uint64_t i = 0; i < chunks->numBits; i++) {
        // Chunks beyond the end of `held` stay to be read, as nothing is known about them. Chunks
        // 1111 with held 101 become 1011, and zeros 0100.
        if (BitVector_GetBit(chunks, i) && i < held->numBits && !BitVector_GetBit(held, i)) {
            BitVector_SetBit(chunks, i, false);
            BitVector_SetBit(zeros, i, true);
        }
    }
}

// Owns the texts until DigestLib_DiskCheck hands them to its caller, so that its early returns
// free them.
struct Mismatches {
    std::vector<DigestDiskError> list;

    ~Mismatches() {
        for (const DigestDiskError& error : list) {
            free(error.stored);
            free(error.computed);
        }
    }
};

// Takes three characters a byte, 60 for a SHA-1. Whoever gets the text must free() it.
char* EntryText(const uint8_t* entry, size_t size) {
    auto* text = static_cast<char*>(UtilSafeMalloc0(3 * size));
    Util_Data2Buffer(text, 3 * size, entry, size);
    return text;
}

}  // namespace

DigestLibError DigestLibFileProcessJournal(DigestLibFile* digest, bool merge, bool* any) {
    *any = false;
    DigestLibError error = DigestReadJournal(digest);
    if (error == DIGESTLIB_SUCCESS && !merge && BitVector_IsZero(digest->journalBitmap.get())) {
        return error;  // as nearly always; the hashes' bitmap can be large
    }
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestLibInitBitmaps(digest);
    }
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    BitVector* journal = digest->journalBitmap.get();
    if (merge) {
        // The chunks that the top link holds count as written too, so their hashes are dropped
        // along with those in the journal. If they can't be found out, it fails before any hash is
        // dropped.
        OwnedBitVector written;
        if (!DiskLibOk(GetAllocated(digest, 1, &written))) {
            return DIGESTLIB_DISKLIB;
        }
        BitVector_Or(written.get(), journal);
        DigestDropChunks(digest, journal);
    }
    if (BitVector_IsZero(journal)) {
        return DIGESTLIB_SUCCESS;
    }
    *any = true;
    // First the bitmap without the dropped hashes, then the cleared journal. If it stops in
    // between, the journal on storage still names the chunks and can be processed again.
    error = DigestWriteBitmap(digest, digest->hashBitmap.get(), digest->header.hashBitmapSector);
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestSync(digest);
    }
    // Cleared in memory in either case, on storage only if the bitmap got there.
    BitVector_SetExtent(journal, 0, journal->numBits, false);
    return error == DIGESTLIB_SUCCESS
               ? DigestWriteBitmap(digest, journal, digest->header.journalBitmapSector)
               : error;
}

DigestLibError DigestLoadHashes(DigestLibFile* digest) {
    const DigestLibError error = DigestLibInitBitmaps(digest);
    // Hashes of other contents count for nothing. Clearing the bits, in memory alone, makes
    // InvalidChunks return the whole disk.
    if (error == DIGESTLIB_SUCCESS && !DigestIsCurrent(digest)) {
        BitVector* hashes = digest->hashBitmap.get();
        BitVector_SetExtent(hashes, 0, hashes->numBits, false);
    }
    return error;
}

DigestLibError DigestLib_FileProcessLink(DigestLibFile* digest, DiskLibProgressFunc progress,
                                         void* progressData, bool isBase, uint32_t linkIndex,
                                         uint32_t linkCount, const BitVector* chunks) {
    const DigestLibError error = CanHash(digest) ? DigestLoadHashes(digest) : DIGESTLIB_INVALID;
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    const OwnedBitVector hashed = InvalidChunks(digest);
    const OwnedBitVector zeros(BitVector_SafeAlloc(hashed->numBits));
    // `chunks` is what this link holds. Below the base there is nothing, so what it lacks is
    // zeros. A link above it may hide older data in its chunks, so these are hashed again even if
    // their hashes were valid.
    if (isBase) {
        MoveUnheld(chunks, hashed.get(), zeros.get());
    } else {
        BitVector_Or(chunks, hashed.get());
    }
    return Hashing(digest, progress, progressData, linkIndex, linkCount)
        .Run(hashed.get(), zeros.get());
}

DigestLibError DigestLib_FileHashRecompute(DigestLibFile* digest, DiskLibProgressFunc progress,
                                           void* progressData) {
    const uint64_t capacity = digest->dataDisk->chain->capacity;
    DigestLibError error = CanHash(digest) ? DIGESTLIB_SUCCESS : DIGESTLIB_INVALID;
    if (error == DIGESTLIB_SUCCESS && digest->header.coveredSectors < capacity) {
        // A grow that was interrupted.
        error = DigestLib_FileGrow(digest, digest->digestPath.c_str(), capacity, 0, 0);
    }
    if (error == DIGESTLIB_SUCCESS) {
        // Comes after the grow, which changes how many blocks there are to load bits for.
        error = DigestLoadHashes(digest);
    }
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    // Set after DigestLoadHashes, so that its test sees the digest as it was found.
    digest->header.contentId = digest->dataDisk->chain->links->descriptor->CID;
    const OwnedBitVector chunks = InvalidChunks(digest);
    const OwnedBitVector zeros(BitVector_SafeAlloc(chunks->numBits));
    OwnedBitVector held;
    // This just saves reading. Without the answer `zeros` stays empty, and all invalid chunks are
    // read.
    if (DiskLibOk(GetAllocated(digest, allLinks, &held))) {
        MoveUnheld(held.get(), chunks.get(), zeros.get());
    }
    return Hashing(digest, progress, progressData, 0, 1).Run(chunks.get(), zeros.get());
}

bool DigestLib_FileNeedRecompute(DigestLibFile* digest) {
    if (!digest->HasIO()) {
        DIGEST_LOG(logInfo, "digest opened with NOIO - can't tell if the disk needs recompute.");
        return false;
    }
    // A bitmap that can't be loaded counts as a need to recompute and isn't reported as an error.
    if (!DigestIsCurrent(digest) || DigestLibInitBitmaps(digest) != DIGESTLIB_SUCCESS ||
        digest->header.coveredSectors != digest->dataDisk->chain->capacity) {
        DIGEST_LOG(logInfo, "'%s' doesn't fit the disk's data.", digest->digestPath.c_str());
        return true;
    }
    return BitVector_NumBitsSet(digest->hashBitmap.get()) < digest->header.numBlocks;
}

DigestLibError DigestLib_InvalidateHashes(DigestLibFile* digest) {
    // Without I/O or a sound header there are no bitmaps to zero, and that counts as success.
    const DigestLibError error =
        digest->HasIO() && DigestIsSound(digest->header, digest->digestCapacity)
            ? DigestLibZeroBitmaps(digest)
            : DIGESTLIB_SUCCESS;
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logWarning,
                   "Could not zero bitmaps of digest,digest maybe out of sync with disk: %s",
                   DigestLibError_ToMsgString(error));
    }
    return error;
}

// Hashes the whole disk again and compares it with the stored entries that are marked valid. If
// the digest isn't current, DigestLoadHashes has cleared the marks and no mismatch is found.
// Mismatches don't make it fail: they are told by the count.
DigestLibError DigestLib_DiskCheck(DigestLibFile* digest, bool, DiskLibProgressFunc progress,
                                   void* progressData, uint32_t* count, DigestDiskError** errors) {
    *count = 0;
    *errors = nullptr;
    DigestLibError error =
        CanHash(digest) && !digest->IsReadOnly() ? DigestLoadHashes(digest) : DIGESTLIB_INVALID;
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    const DigestHeader& header = digest->header;
    Mismatches mismatches;
    // One buffer is enough, as each piece is finished before the next is read.
    BlockReader reader(digest, 1);
    HashTeam team(header);
    std::vector<uint8_t> computed;
    std::vector<uint8_t> stored;
    for (uint64_t block = 0; block < header.numBlocks;) {
        uint64_t length = std::min<uint64_t>(header.BlocksPerChunk(), header.numBlocks - block);
        const uint8_t* data = reader.Read(block, &length);
        if (data == nullptr) {
            return DIGESTLIB_IO;
        }
        computed.resize(length * header.entrySize);
        team.Add(data, length, computed.data());
        // A piece needn't begin at a sector. With blocks of 64 KiB and entries of 20 bytes, the
        // one at block 16 starts at byte 320, so sectors 0 and 1 are read and the comparison
        // begins at 320.
        const uint64_t start = block * header.entrySize;
        const uint64_t sector = start / DISKLIB_SECTOR_SIZE;
        const uint64_t end =
            (start + computed.size() + DISKLIB_SECTOR_SIZE - 1) / DISKLIB_SECTOR_SIZE;
        stored.resize((end - sector) * DISKLIB_SECTOR_SIZE);
        const DiskLibError readError =
            DiskLib_Read(digest->digestDisk, header.hashAreaSector + sector, end - sector,
                         stored.data(), nullptr, nullptr);
        // Finish comes first, so that the helpers are done with `computed` before any return, even
        // when the read failed.
        if (!team.Finish() || !DiskLibOk(readError)) {
            return DiskLibOk(readError) ? DIGESTLIB_CRYPTO : DIGESTLIB_IO;
        }
        for (uint64_t i = 0; i < length; i++) {
            const uint8_t* is = &computed[i * header.entrySize];
            const uint8_t* was = &stored[start % DISKLIB_SECTOR_SIZE + i * header.entrySize];
            if (BitVector_GetBit(digest->hashBitmap.get(), block + i) &&
                memcmp(is, was, header.entrySize) != 0) {
                mismatches.list.push_back({(block + i) * header.BlockSectors(),
                                           EntryText(was, header.entrySize),
                                           EntryText(is, header.entrySize)});
            }
        }
        block += length;
        // Counts blocks, unlike the chunks that Hashing reports. After a cancel the caller gets no
        // mismatches, not even those already found.
        if (progress != nullptr && !progress(progressData, block, header.numBlocks)) {
            return DIGESTLIB_CANCELLED;
        }
    }
    if (!mismatches.list.empty()) {
        const size_t size = mismatches.list.size() * sizeof(DigestDiskError);
        *count = static_cast<uint32_t>(mismatches.list.size());
        *errors = static_cast<DigestDiskError*>(UtilSafeMalloc0(size));
        memcpy(*errors, mismatches.list.data(), size);
        // The copied array now has the pointers to the texts. Emptying the list keeps the
        // destructor from freeing them; from here on the array and its texts belong to the caller.
        mismatches.list.clear();
    }
    return error;
}
