// The journal of space-efficient sparse files. The kernel writes changes of a file's tables there
// before it makes them; after a crash they are made again here.
//
// What was replayed is on storage before the journal's header says so, and that before the file
// counts as clean: a crash in between only repeats the work.
#include <algorithm>
#include <cstring>
#include <vector>

#include "extent/seSparseFormatInt.h"
#include "extent/seSparseInt.h"

namespace {

// Bounds what Read allocates, since the number of slots comes from the file's header: 128 << 20 is
// 134,217,728 bytes.
constexpr uint64_t largestJournal = 128 << 20;  // the kernel's have 1 or 8 MiB
// It also is the level from which HashOf starts its chain.
constexpr uint64_t hashSeed = 42;               // stands for the hash while it is computed

// Sums and differences wrap at 64 bits by intent. Each of the three lines uses what the lines
// before it have just changed, so neither their order nor that of the shifts may change: the
// hashes recorded in the files would no longer match, and IsValid would skip those transactions.
void Mix(uint64_t& a, uint64_t& b, uint64_t& c) {
    constexpr uint32_t shifts[][3] = {{43, 9, 8}, {38, 23, 5}, {35, 49, 11}, {12, 18, 22}};
    for (const auto& [first, second, third] : shifts) {
        a = (a - b - c) ^ (c >> first);
        b = (b - c - a) ^ (a << second);
        c = (c - a - b) ^ (b >> third);
    }
}

// Jenkins' 64-bit hash, of data that is a multiple of 8 bytes.
uint64_t Hash(const uint8_t* data, uint64_t length, uint64_t level) {
    // The level goes into both words, so a hash that is passed in as the level chains one block of
    // data to the next.
    uint64_t a = level;
    uint64_t b = level;
    uint64_t c = 0x9E3779B97F4A7C13;
    uint64_t words[3];
    uint64_t rest = length;
    // Takes 24 bytes a round. For 4096 bytes that is 170 rounds, which use 4080 and leave 16 for
    // the code below.
    for (; rest >= sizeof words; rest -= sizeof words, data += sizeof words) {
        memcpy(words, data, sizeof words);
        a += words[0];
        b += words[1];
        c += words[2];
        Mix(a, b, c);
    }
    // With a multiple of 8 bytes the rest is 0, 8 or 16, so the third word stays zero and the
    // length goes into c in its place. This last round also runs for no data at all, so an empty
    // run still changes a chained hash.
    memset(words, 0, sizeof words);
    memcpy(words, data, rest);
    a += words[0];
    b += words[1];
    c += length;
    Mix(a, b, c);
    return c;
}

// A journal in memory.
class Journal {
public:
    // The version must not be null. Regions count in units, and both divisions round down: a
    // partial slot at the end of the region is ignored, and so is a partial unit at the end of the
    // file.
    Journal(ObjHandle handle, const SESparseVersion* version, const SESparseRegion& region,
            uint64_t fileSize)
        : mHandle(handle),
          mVersion(version->major),
          mUnit(version->unit),
          mFileUnits(fileSize / version->unit),
          mStart(region.offset * version->unit),
          mSlots(region.size / SESPARSE_SLOT_UNITS) {}

    DiskLibError Read() {
        if (mSlots * SlotBytes() > largestJournal) {
            SESPARSE_LOG("The journal has %lu slots", mSlots);
            return DISKLIB_INVALIDDISK;
        }
        // The buffer gets its final size here. Pointers that Slot and HeaderOf give out stay valid
        // because nothing resizes it later.
        mBytes.resize(mSlots * SlotBytes());
        // A region smaller than one slot leaves the buffer empty. Nothing is read then, and Replay
        // succeeds without finding a transaction.
        const ObjLibError error = mBytes.empty()
                                      ? OBJLIB_SUCCESS
                                      : ObjLib_Pread(mHandle, mBytes.data(), mBytes.size(), mStart);
        if (error != OBJLIB_SUCCESS) {
            SESPARSE_LOG("failed to get txn from journal (SE ver %u): %s", mVersion,
                         ObjLib_Err2String(error));
            return DiskLib_MakeErrorFromObj(error);
        }
        for (uint64_t slot = 0; slot < mSlots; slot++) {
            mOrder.push_back(slot);
        }
        // Slots are reused, so their place says nothing about age. Numbers 7, 5 and 6 in slots 0,
        // 1 and 2 give the order 1, 2, 0, and where two transactions write the same unit the later
        // one wins. Headers are not checked yet: unused or damaged slots are sorted by whatever
        // number they hold, and Replay skips them.
        std::stable_sort(mOrder.begin(), mOrder.end(), [this](uint64_t a, uint64_t b) {
            return HeaderOf(a)->txnSeqNumber < HeaderOf(b)->txnSeqNumber;
        });
        return DISKLIB_SUCCESS;
    }

    // Writes the transactions from the first number on that counts, in their order, and raises it
    // to the one behind the last.
    DiskLibError Replay(uint64_t* firstNumber, bool* replayed) {
        // A copy, because the number behind the pointer rises during the loop while IsValid has to
        // compare with the one at the start. From 5 on, with transactions 4, 5 and 7, number 4 is
        // skipped, 5 and 7 are written, and the result is 8. A gap such as the missing 6 does not
        // stop the replay.
        const uint64_t first = *firstNumber;
        for (const uint64_t slot : mOrder) {
            if (!IsValid(slot, first)) {
                continue;
            }
            // An error ends the replay at once, as later transactions may build on this one. The
            // caller then leaves the headers alone, so the next open starts again from the same
            // number.
            const DiskLibError error = ReplayOne(slot);
            if (!DiskLibOk(error)) {
                return error;
            }
            *firstNumber = HeaderOf(slot)->txnSeqNumber + 1;
            *replayed = true;
        }
        return DISKLIB_SUCCESS;
    }

private:
    // One factor is widened first, so that the product is computed in 64 bits.
    uint64_t SlotBytes() const {
        return uint64_t{SESPARSE_SLOT_UNITS} * mUnit;
    }
    uint8_t* Slot(uint64_t slot) {
        return &mBytes[slot * SlotBytes()];
    }
    // The header is at the start of the slot's first unit. The data of its runs follow from the
    // second unit on, without gaps.
    SESparseTxnHeader* HeaderOf(uint64_t slot) {
        return reinterpret_cast<SESparseTxnHeader*>(Slot(slot));
    }

    // The order of the checks matters: HashOf walks the runs by the sizes in the header, so these
    // must be known to stay inside the slot before the hash is computed. A slot that fails is left
    // out and does not fail the replay.
    bool IsValid(uint64_t slot, uint64_t firstNumber) {
        const SESparseTxnHeader* header = HeaderOf(slot);
        if (header->magic == 0) {
            return false;  // never used
        }
        if (header->magic != SESPARSE_TXN_MAGIC || header->version < 1 || header->version > 2 ||
            header->slotNumber >= mSlots || header->size < 1 ||
            header->size > SESPARSE_SLOT_UNITS) {
            SESPARSE_LOG(
                "Transaction describes erroneous header. magic %lx version %lu slot %lu size %lu "
                "unit %u",
                header->magic, header->version, header->slotNumber, header->size, mUnit);
            return false;
        }
        // Starts at 1 for the unit of the header. Runs of 3 and 4 units must therefore come with a
        // recorded size of 8. As that size is at most a slot, the data of all runs lie inside the
        // slot too.
        uint64_t size = 1;
        for (uint32_t i = 0; i < SESPARSE_TXN_RUNS; i++) {
            const auto [offset, count] = header->runs[i];
            // The count is compared with the file's size first, so that the subtraction cannot
            // wrap below zero. In a file of 100 units a run of 10 may start at 90 at the latest.
            // The limit for a single count also keeps the sum from overflowing.
            if (count > SESPARSE_TXN_RUNS || count > mFileUnits || offset > mFileUnits - count) {
                SESPARSE_LOG(
                    "Transaction [%lu] extent [%u] refers to sectors beyond filesize (MD alignment "
                    "%d)!!!",
                    slot, i, mUnit);
                return false;
            }
            size += count;
        }
        if (size != header->size) {
            SESPARSE_LOG(
                "Transaction describes erroneous number of sectors. computed %lu recorded %lu",
                size, header->size);
            return false;
        }
        const uint64_t hash = HashOf(slot);
        if (hash != header->hash) {
            SESPARSE_LOG("Transaction CRC64 mismatch. computed %lx recorded %lx", hash,
                         header->hash);
            return false;
        }
        // The hash covers the slot number but not where the slot lies, so a transaction that is
        // intact but stands in another slot's place is caught here.
        if (header->slotNumber != slot) {
            SESPARSE_LOG("(SE ver %u) Txn describes erroneous slot number.", mVersion);
            return false;
        }
        // Numbers below the header's are done, and old transactions stay in their slots until
        // these are reused. A number equal to the header's is still due.
        if (header->txnSeqNumber < firstNumber) {
            SESPARSE_LOG(
                "Txn at slot number %lu has a past sequence number %lu (header sequence number "
                "%lu); Skipping",
                slot, header->txnSeqNumber, firstNumber);
            return false;
        }
        return true;
    }

    // Calls the function with each run and its data, until it returns FALSE.
    template <typename Function>
    void ForEachRun(uint64_t slot, Function function) {
        const SESparseTxnHeader* header = HeaderOf(slot);
        // Counts units from the start of the slot, so it begins behind the header. The loop has no
        // limit of its own for the runs: it ends because IsValid found that their sizes add up to
        // the header's. Empty runs in between are passed on as well, which the hash depends on.
        uint64_t done = 1;
        for (uint32_t i = 0; done < header->size; i++) {
            const SESparseRegion& run = header->runs[i];
            if (!function(run, Slot(slot) + done * mUnit)) {
                return;
            }
            done += run.size;
        }
    }

    uint64_t HashOf(uint64_t slot) {
        SESparseTxnHeader* header = HeaderOf(slot);
        const uint64_t recorded = header->hash;
        // The hash field is part of the unit that is hashed, so it holds the seed meanwhile and
        // gets its value back before IsValid compares it. The buffer changes for that moment, so
        // two threads must not share a journal.
        header->hash = hashSeed;
        uint64_t hash = Hash(Slot(slot), mUnit, hashSeed);
        header->hash = recorded;
        // Each run is hashed with the result so far as its level, which makes the order of the
        // runs count.
        ForEachRun(slot, [&](const SESparseRegion& run, const uint8_t* data) {
            hash = Hash(data, run.size * mUnit, hash);
            return true;
        });
        return hash;
    }

    // Expects a slot that IsValid accepted. The writes are not synced here; MarkJournalClean does
    // that once for all transactions. If a write fails, the runs before it stay written, which
    // does no harm as a repeated replay writes the same data again.
    DiskLibError ReplayOne(uint64_t slot) {
        const SESparseTxnHeader* header = HeaderOf(slot);
        SESPARSE_LOG("SE Replaying txn at slot %lu with txnSeqNumber %lu with timestamp %lu", slot,
                     header->txnSeqNumber, header->timestamp);
        ObjLibError error = OBJLIB_SUCCESS;
        ForEachRun(slot, [&](const SESparseRegion& run, const uint8_t* data) {
            if (run.size != 0) {
                error = ObjLib_Pwrite(mHandle, data, run.size * mUnit, run.offset * mUnit);
            }
            return error == OBJLIB_SUCCESS;
        });
        if (error != OBJLIB_SUCCESS) {
            SESPARSE_LOG("failed to replay txn (SE ver %u, MD alignment %u): %s", mVersion, mUnit,
                         ObjLib_Err2String(error));
        }
        return DiskLib_MakeErrorFromObj(error);
    }

    // Borrowed from the caller and not closed here.
    ObjHandle mHandle;
    // Used in messages only.
    uint32_t mVersion;
    // Bytes in a unit, in which the offsets and sizes of regions and runs are counted.
    uint32_t mUnit;
    uint64_t mFileUnits;
    uint64_t mStart;  // in bytes
    uint64_t mSlots;
    std::vector<uint8_t> mBytes;
    std::vector<uint64_t> mOrder;  // slots by their sequence numbers
};

// Changes one of the headers where it lies, and leaves the rest of its unit as it is.
template <typename Header, typename Change>
ObjLibError Update(ObjHandle handle, const SESparseVersion* version, const SESparseRegion& region,
                   Header* header, Change change) {
    // The whole unit is read and written back, so the header must fit into one. The caller's copy
    // is replaced by what the file holds before the change is made.
    std::vector<uint8_t> unit(version->unit);
    const uint64_t position = region.offset * version->unit;
    ObjLibError error = ObjLib_Pread(handle, unit.data(), unit.size(), position);
    if (error != OBJLIB_SUCCESS) {
        return error;
    }
    memcpy(header, unit.data(), sizeof *header);  // a transaction may have changed it
    change(header);
    memcpy(unit.data(), header, sizeof *header);
    error = ObjLib_Pwrite(handle, unit.data(), unit.size(), position);
    // The sync is what keeps the order of the two headers: when this returns without an error, the
    // change is on storage before the caller goes on to the next one.
    return error == OBJLIB_SUCCESS ? ObjLib_Sync(handle) : error;
}

// Marks what was replayed as done, and the file as clean.
ObjLibError MarkJournalClean(ObjHandle handle, const SESparseConstHeader* header,
                             SESparseVolatileHeader* volatileHeader,
                             SESparseJournalHeader* journalHeader, uint64_t number) {
    const SESparseVersion* version = SESparseFindVersion(header->majorVersion);
    ObjLibError error = OBJLIB_SUCCESS;
    // The numbers differ if at least one transaction was replayed.
    if (number != journalHeader->txnSeqNumber) {
        SESPARSE_LOG("Header txn sequence # before replay: %lu after replay: %lu",
                     journalHeader->txnSeqNumber, number);
        // Update syncs after its own write, so the replayed data need a sync before it. Otherwise
        // the raised number could reach storage first, and a crash would make the next replay skip
        // data that never arrived.
        error = ObjLib_Sync(handle);
        if (error == OBJLIB_SUCCESS) {
            error = Update(handle, version, header->regions[SESPARSE_JOURNAL_HEADER], journalHeader,
                           [=](SESparseJournalHeader* it) { it->txnSeqNumber = number; });
        }
        if (error != OBJLIB_SUCCESS) {
            SESPARSE_LOG("Failed to write out journal header (SE ver %u): %s", version->major,
                         ObjLib_Err2String(error));
            return error;
        }
    }
    // The number is raised also when an earlier replay came no further than the journal's header:
    // the kernel's next transactions would count as past.
    error = Update(handle, version, header->regions[SESPARSE_VOLATILE_HEADER], volatileHeader,
                   [=](SESparseVolatileHeader* it) {
                       // Raises the number but does not lower it: with 8 from the replay, 6
                       // becomes 8 and 12 stays 12. The flag is cleared in the same write.
                       it->nextTxnSeqNumber = std::max(it->nextTxnSeqNumber, number);
                       it->replayJournal = 0;
                   });
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("Failed to mark the journal clean (SE ver %u): %s", version->major,
                     ObjLib_Err2String(error));
    }
    return error;
}

}  // namespace

// Runs in three steps: read the journal, write its transactions, update the headers. A step that
// fails keeps the later ones from running. The header's major version must be one that
// SESparseFindVersion knows, as its result is used unchecked.
DiskLibError SESparseExtentReplayJournal(ObjHandle handle, const SESparseConstHeader* header,
                                         SESparseVolatileHeader* volatileHeader,
                                         SESparseJournalHeader* journalHeader, bool* replayed) {
    *replayed = false;
    SESPARSE_LOG("SE disk version <%u.%u>, txn seq number on header %lu", header->majorVersion,
                 header->minorVersion, journalHeader->txnSeqNumber);
    uint64_t fileSize = 0;
    ObjLibError error = ObjLib_GetSize(handle, &fileSize);
    if (error != OBJLIB_SUCCESS) {
        SESPARSE_LOG("ObjLib_GetSize failed: %s", ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    Journal journal(handle, SESparseFindVersion(header->majorVersion),
                    header->regions[SESPARSE_JOURNAL], fileSize);
    DiskLibError result = journal.Read();
    // A local copy, so that the caller's journal header keeps the old number until
    // MarkJournalClean has synced the data and can compare the two.
    uint64_t number = journalHeader->txnSeqNumber;
    if (DiskLibOk(result)) {
        result = journal.Replay(&number, replayed);
    }
    // Also reached when there was nothing to replay, because the flag that asks for a replay still
    // has to be cleared. On an error `replayed` can be true already, if some transactions were
    // written before it.
    if (DiskLibOk(result)) {
        error = MarkJournalClean(handle, header, volatileHeader, journalHeader, number);
        result = DiskLib_MakeErrorFromObj(error);
    }
    SESPARSE_LOG("Journal replay: %s", DiskLib_Err2String(result));
    return result;
}
