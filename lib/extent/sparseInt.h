// What the files of the hosted sparse extent share: its record and the steps of its I/O.
//
// Any thread may read and write, and requests complete on whatever thread the object layer calls
// from. One lock guards what tells where grains are; it is never held while a completion runs or
// while anything is waited for, except for short synchronous I/O that no completion depends on.
#pragma once

#include <string.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/bitVector.h"
#include "base/owned.h"
#include "disk/diskLibSizeInt.h"
#include "disk/diskLinkInt.h"
#include "disk/extentInt.h"
#include "extent/extentFileInt.h"
#include "extent/gdCacheInt.h"
#include "extent/gtCacheInt.h"
#include "extent/sparseUtil.h"

struct SparseCompressor;

// When changed tables are written.
enum SparseWritePolicy : uint32_t {
    SPARSE_WRITE_AT_ONCE = 0,  // before the request that changed them completes
    SPARSE_WRITE_LATER = 1,
    SPARSE_WRITE_PERIODICALLY = 2,
};

// One of the two copies of the grain tables, as far as it differs from the disk. A table is pinned
// in the cache while it is dirty or being written.
struct SparseTableCopy {
    struct Waiter {
        uint32_t gdIndex;
        DiskLinkCompletionRecord* record;
        uint64_t bytes;
    };

    bool redundant;
    uint32_t policy;
    BitVector* dirty;    // changed after their last write began
    BitVector* writing;  // one write of a table at a time, so that none overtakes a newer one
    uint32_t numDirty;
    uint32_t lowestDirty;  // none below
    std::vector<Waiter> waiters;
};

// A write to compressed grains, or what is left of it.
struct SparseStreamWrite {
    DiskRequest request;
    IOVector* piece;
};

// Grains on their way to a new place. Whoever else wants them waits.
struct SparseBusySpan {
    struct Waiter {
        DiskRequest request;
        IOVector* piece;
    };

    uint64_t firstSector;
    uint64_t numSectors;
    std::vector<Waiter> waiters;
};

// Who has to wait while data of an extent moves.
enum SparseGate : uint32_t {
    SPARSE_GATE_OPEN = 0,
    SPARSE_GATE_READS_ONLY = 1,
    SPARSE_GATE_SHUT = 2,
};

struct SparseOutsider {
    bool write;
    std::function<void()> request;
};

struct SparseExtent : Extent, ExtentFile {
    std::string path;
    std::string ioManager;  // that the host asked for
    std::string directory;  // the descriptor's
    CryptoSectorCipherCtx* cipher;
    const SparseCompressor* compressor;
    SparseLayout layout;
    bool isGarn;  // the legacy variant with large tables

    std::mutex lock;  // for all that follows
    std::unique_ptr<SparseHeader> header;
    std::unique_ptr<SparseLegacyHeader> legacy;  // in place of the other one
    bool headerDirty;
    uint64_t fileSize;  // in bytes, as far as it doesn't grow by being written
    std::atomic<uint64_t>
        endOfFile;        // where the next grain goes, in sectors; changes under the lock
    uint64_t touchedEnd;  // the file holds nothing behind it, also where it is longer; in sectors
    uint64_t syncedEnd;   // as it was when the file was last synced
    bool markerDue;       // the file doesn't end with the end-of-stream marker
    bool cutDue;          // the file may go on behind its last grain
    bool tailChecked;     // for what a crash left behind the last grain
    std::vector<std::pair<uint64_t, uint64_t>> unused;  // start and end of rooms left empty

    GDCache* gd;  // these are missing without I/O
    GTCache* gt;
    SparseTableCopy tables;
    SparseTableCopy redundantTables;
    std::list<SparseBusySpan> busy;
    std::deque<SparseStreamWrite> stream;  // the first is being worked on

    // Requests that wait for the work of others: until that work has served them, nothing of them
    // is in the object layer's hands.
    size_t parked;
    std::condition_variable changed;  // when `parked` falls, and with the gate

    std::atomic<uint32_t> gate;  // SparseGate
    ThreadSlots<GTCacheVisitors> visitors;
    std::vector<SparseOutsider> outside;  // requests that the gate keeps out, counted as parked

    std::shared_ptr<SparseExtent> self;  // until Close; work in flight has references of its own

    bool Writable() const {
        return (params.openFlags & OPEN_RDONLY) == 0;
    }
    bool HasFlag(uint32_t flag) const {
        return header != nullptr && (header->flags & flag) != 0;
    }
    bool KeepsRedundantTables() const {
        return HasFlag(SPARSE_FLAG_REDUNDANT) && layout.rgdOffset != 0;
    }
};

inline SparseExtent* SparseOf(Extent* extent) {
    return static_cast<SparseExtent*>(extent);
}

// Fields of the legacy header, which a text need not end.
template <size_t size>
std::string SparseTextOf(const char (&field)[size]) {
    return std::string(field, strnlen(field, size));
}
template <size_t size>
void SparseSetText(char (&field)[size], const char* text) {
    const std::string cut = std::string(text == nullptr ? "" : text).substr(0, size - 1);
    memset(field, 0, size);
    memcpy(field, cut.data(), cut.size());
}

// Memory that any file can be read into.
Owned<char> SparseNewBlock(size_t bytes);

// --- Opening (sparseOpen.cpp, sparseCreate.cpp)

DiskLibError SparseExtentOpen(const ExtentOpenParams* params, const char* text,
                              const char* directory, CryptoSectorCipherCtx* cipher,
                              Extent** extent);
DiskLibError SparseExtentClose(Extent* extent);
// Ends the file behind its last grain and says in the header that all is well.
DiskLibError SparseExtentFinishFile(SparseExtent* extent);
DiskLibError SparseExtentCheck(Extent* extent, DiskLibCheckResults* summary, void** results);
DiskLibError SparseExtentRepair(Extent* extent, void* results);
void SparseExtentCheckResultsFree(void* results);
// The checker that fits the file; `quick` leaves out tables where that is possible.
DiskLibError SparseExtentCheckInternal(SparseExtent* extent, bool quick,
                                       DiskLibCheckResults* summary, void** results);

DiskLibError SparseExtentIsCreateParamValid(const DiskLibExtentCreateParam* param);
DiskLibError SparseExtentCreateSpaceRequired(const DiskLibExtentCreateParam* param,
                                             DiskLibSpaceReqList** list, bool* supported);
DiskLibError SparseExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx* cipher,
                                uint64_t firstSector, DiskLibProgressRecord* progress);

// --- Grains (sparseGrains.cpp)

DiskLibError SparseExtentRWv(Extent* extent, const DiskRequest& request, IOVector* piece);
DiskLibError SparseExtentDoRWv(Extent* extent, const DiskRequest& request, IOVector* piece);

ExtentDirect SparseExtentDirect(Extent* extent, const IOVector* vector, const ExtentAnswer* answer);

// Hands a piece to the link run by run. Takes the piece.
void SparseExtentRoute(const std::shared_ptr<SparseExtent>& extent, const DiskRequest& request,
                       IOVector* piece);

// --- Writes to compressed grains (sparseStream.cpp)

// The same for a piece to write, after those that came before it.
void SparseExtentWriteStream(const std::shared_ptr<SparseExtent>& extent,
                             const DiskRequest& request, IOVector* piece);

// --- What the tables tell (sparseAllocation.cpp)

DiskLibError SparseExtentGetAllocatedSectorChunks(Extent* extent, uint64_t chunkSize,
                                                  uint64_t start, uint64_t count, uint32_t option,
                                                  void* argument, BitVector* chunks);
DiskLibError SparseExtentGetFragmentation(Extent* extent, uint32_t* fragmented,
                                          uint32_t* allocated);
bool SparseExtentGetWorkNeeded(ExtentWork work, Extent* extent, uint64_t argument1,
                               uint64_t argument2, uint64_t* sectors);

// --- Moving data (sparseCompaction.cpp, sparseCopying.cpp)
//
// Writes wait until it is over, reads only while files or places change hands.

DiskLibError SparseExtentInvalidateSectorChunks(Extent* extent, uint64_t chunkSize,
                                                DiskLibProgressRecord* progress,
                                                const BitVector* chunks);
// Drops grains of zeros and fills their room with the last ones.
DiskLibError SparseExtentShrinkInPlace(SparseExtent* extent, DiskLibProgressRecord* progress);
DiskLibError SparseExtentDefragment(Extent* extent, DiskLinkCompletionRecord* record,
                                    DiskLibProgressRecord* progress,
                                    const char* alternateDirectory);
DiskLibError SparseExtentShrink(Extent* extent, DiskLinkCompletionRecord* record,
                                DiskLibProgressRecord* progress, bool hasParent, uint32_t mode,
                                const char* alternateDirectory);
DiskLibError SparseExtentShrinkCancel(Extent* extent, DiskLinkCompletionRecord* record);

// --- Upkeep of the tables (sparseTables.cpp)

void SparseExtentInitTables(SparseExtent* extent);
void SparseExtentFreeTables(SparseExtent* extent);
void SparseExtentSetWritePolicy(SparseExtent* extent, const uint32_t policies[2]);

// Sees to it that a changed table gets written, in both copies, and accounts the bytes when that
// has happened: at once, or as far as the policies make the request wait. `lock` is released.
void SparseExtentWriteGT(SparseExtent* extent, uint32_t gdIndex, bool atOnce,
                         DiskLinkCompletionRecord* record, uint64_t bytes,
                         std::unique_lock<std::mutex>& lock);
// Starts writing every changed table, and with `wait` returns when all are on disk.
DiskLibError SparseExtentFlushTableChanges(SparseExtent* extent, bool wait);

// --- The gate (sparseGate.cpp)

// A request comes in before it touches anything of the extent, or waits outside. Its call leaves in
// the end; what it has set in motion may go on.
bool SparseExtentEnter(SparseExtent* extent, bool write);
void SparseExtentLeave(SparseExtent* extent);
// The same for a call that first looks at tables without the lock.
bool SparseExtentEnterToLook(SparseExtent* extent, bool write);
void SparseExtentWaitOutside(SparseExtent* extent, bool write, std::function<void()> request);
// When this has shut the gate, nothing of the extent is in use: only the caller changes it.
void SparseExtentSetGate(SparseExtent* extent, SparseGate gate);

// For calls that aren't requests: waits for the gate.
class SparseVisit {
public:
    explicit SparseVisit(Extent* extent);
    ~SparseVisit();
    SparseVisit(const SparseVisit&) = delete;
    SparseVisit& operator=(const SparseVisit&) = delete;

private:
    SparseExtent* extent;
};

// --- Waiting

// Runs work at once, or when this thread is running such work already, after that: requests that
// wait for one another in turn don't pile up on the stack.
void SparseExtentRunSoon(std::function<void()> work);
void SparseExtentUnpark(SparseExtent* extent, size_t count);
// Waits until something in flight may have changed; FALSE when there is nothing.
bool SparseExtentAwaitChange(SparseExtent* extent);
bool SparseExtentAwaitParked(SparseExtent* extent);  // the same for parked requests alone
