// What the files of the change tracker share.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "companion/cbtBitmap.h"
#include "companion/changeTracker.h"
#include "companion/changeTrackerQlx.h"
#include "io/fileIO.h"
#include "object/objLib.h"
#include "platform/log.h"

// The blocks that were written since an epoch.
struct ChangeMap {
    uint64_t capacity;  // sectors
    uint64_t blockSize;
    uint32_t epoch;
    uint32_t aggregate;  // blocks, for those that a question handed out
    uint32_t endEpoch;
    CBTBitmap* bits;

    uint32_t NumChanged() const {
        return CBTBitmap_GetBitCount(bits);
    }
};

struct ChangeMapDeleter {
    void operator()(ChangeMap* map) const {
        ChangeTracker_FreeChangeMap(map);
    }
};
using OwnedChangeMap = std::unique_ptr<ChangeMap, ChangeMapDeleter>;

// The first sector of a tracking file. An epoch for each block follows: that of the flush that last
// found it written. All numbers are little-endian.
struct ChangeTrackerHeader {
    uint32_t magic;
    uint32_t version;
    uint32_t minorVersion;
    uint32_t headerSize;
    uint64_t capacity;
    uint32_t currentEpoch;
    uint32_t lastChangeEpoch;
    uint32_t flags;
    uint32_t blockSize;
    uint32_t numBlocks;
    uint8_t uuid[16];
    uint8_t reserved1[32];
    uint32_t type;
    uint8_t reserved2[416];
};
static_assert(sizeof(ChangeTrackerHeader) == 512);

// Flags of the header. The two lowest bits are the mode of its last write.
constexpr uint32_t CTK_MODE_IN_USE = 0;
constexpr uint32_t CTK_MODE_CLEAN = 1;
constexpr uint32_t CTK_MODE_MASK = 3;
constexpr uint32_t CTK_ALL_USED_MARKED = 4;
constexpr uint32_t CTK_HANDED_ON = 8;  // a child of the disk goes on with this history

// The kernel's node before the data of a disk on its volumes, which finds what others write there.
struct KernelTracking {
    ObjHandle dataHandle;  // where the disk's requests went without it
    uint64_t dataFileID;
    ObjHandle node;
    uint64_t capacity;  // these two in bytes
    uint64_t blockSize;
    std::string path;
};

// Changes go to the newest map. A flush starts another one and writes the older ones to the file.
// There is always a map of the committed epoch, which nobody's session has; every write since the
// last flush is in it or in a newer one.
struct ChangeTracker {
    std::string path;  // empty: in memory only
    FileIODescriptor file;
    uint64_t capacity;  // sectors
    uint64_t blockSize;
    uint32_t type;
    bool readOnly;
    // The history can't be trusted: questions are refused, and the file is never marked clean.
    std::atomic<bool> invalid;
    std::unique_ptr<KernelTracking> kernel;
    // What the kernel found may be missing: the file isn't marked clean until the next time that it
    // could be asked.
    std::atomic<bool> kernelFailed;
    ChangeTrackerMirror* mirror;  // of the file, which then is the mirror's node
    ChangeTrackerHeader header;   // as it was last read or written
    std::atomic<uint32_t> flushCountdown;
    std::string sourceOfCombine;  // the file whose history this one gets; empty: the open disk's
    mutable std::recursive_mutex operationLock;  // around whole operations, but not around writes

    std::mutex mapLock;                // around what follows; taken last and never during I/O
    std::vector<OwnedChangeMap> maps;  // the oldest first; none when read-only
    char uuid[CHANGETRACKER_UUID_SIZE];
    uint32_t currentEpoch;  // of the next map or flush
    uint32_t committedEpoch;

    uint64_t NumBlocks() const {
        return (capacity + blockSize - 1) / blockSize;
    }
    bool HasFile() const {
        return !path.empty();
    }
};

#define CTK_LOG(level, format, ...) \
    Log_Level(level, "DISKLIB-CTK   : " format "\n" __VA_OPT__(, ) __VA_ARGS__)

// Calls `visit` with the first and last block of every stretch of changed ones from `first` to
// `last`, until it says no.
template <typename Visit>
void ChangeMapVisit(const ChangeMap* map, uint64_t first, uint64_t last, Visit visit) {
    CBTBitmap_TraverseByExtent(
        map->bits, first, last,
        [](void* context, uint64_t start, uint64_t end) {
            return (*static_cast<Visit*>(context))(start, end);
        },
        &visit);
}

// NULL without memory.
OwnedChangeMap ChangeMapCreate(const ChangeTracker* tracker);
void ChangeMapMerge(ChangeMap* destination, const ChangeMap* source);

// --- The file

// The smallest block size for a capacity from `blockSize` on.
uint64_t ChangeTrackerBlockSize(uint64_t capacity, uint64_t blockSize, uint32_t type);
// A name for a file beside the disk or its tracking file.
std::string ChangeTrackerCompanionName(const std::string& path, const char* tag);
// Whether a file may be replaced or deleted as a tracking file: it is one, or damaged beyond
// telling.
bool ChangeTrackerOwnsFile(const char* path);
// The name that a disk's tracking file gets. Refused when a file of another kind has it.
ChangeTrackerError ChangeTrackerClaimName(const char* diskPath, std::string* trackingPath);

// Deletes the mirror that a process left which was killed.
void ChangeTrackerRemoveMirror(const char* trackingPath);

// A new tracker, and with a path its new file.
ChangeTrackerError ChangeTrackerInitInternal(const char* trackingPath, const char* diskPath,
                                             uint64_t capacity, uint64_t blockSize, uint32_t type,
                                             ChangeTracker** tracker);
// Opens a file and begins a new history where its own can't be trusted.
ChangeTrackerError ChangeTrackerOpenInt(const char* trackingPath, const char* diskPath,
                                        DiskLibOpenFlags diskFlags, uint64_t capacity,
                                        bool checkClean, ChangeTracker** tracker);
// Reads and checks the header; the file stays open.
ChangeTrackerError ChangeTrackerOpenOnDiskWork(const char* path, bool readOnly, bool checkClean,
                                               FileIODescriptor* file, ChangeTrackerHeader* header);
// Changes the flags of a file that nobody has open, unless its history has ended anyway. FALSE when
// that failed.
bool ChangeTrackerSetFlags(const char* path, uint32_t clear, uint32_t set);
ChangeTrackerError ChangeTrackerUpdateHeader(ChangeTracker* tracker, uint32_t mode);
// Gives the changed blocks an epoch in the file.
ChangeTrackerError ChangeTrackerUpdateOnDisk(ChangeTracker* tracker, const ChangeMap* changes,
                                             uint32_t epoch);
// Adds the blocks that the file says changed after an epoch.
ChangeTrackerError ChangeTrackerReadChanges(ChangeTracker* tracker, uint32_t epoch, ChangeMap* map);
// Joins each `factor` blocks of the file to one, and with `renumber` counts all epochs but 0 as 1.
ChangeTrackerError ChangeTrackerRewriteEpochs(ChangeTracker* tracker, uint64_t factor,
                                              bool renumber);
ChangeTrackerError ChangeTrackerCopyCtkFdToFile(const char* destination,
                                                const FileIODescriptor* source);

// --- Maps and flushes

// Writes everything out that changed before. The caller has the operation lock.
ChangeTrackerError ChangeTrackerFlushChangeInfo(ChangeTracker* tracker, uint32_t mode);
// Begins another history, before the epochs run out or become those of two disks. What changed in
// the old one counts as changed since the start of the new one; sessions end. The caller has the
// operation lock.
ChangeTrackerError ChangeTrackerStartOver(ChangeTracker* tracker);
// Adds the map as the newest, with the current epoch. The caller has the map lock.
void ChangeTrackerPushMap(ChangeTracker* tracker, OwnedChangeMap map);
// Takes a map out, which the next older one takes the changes of. The caller has the map lock.
OwnedChangeMap ChangeTrackerTakeMap(ChangeTracker* tracker, size_t index);
// Counts the blocks of the map as written now.
ChangeTrackerError ChangeTrackerAddChanges(ChangeTracker* tracker, const ChangeMap* changes);
// The place of the map of an epoch, or the number of maps. The caller has the map lock.
size_t ChangeTrackerFindMap(const ChangeTracker* tracker, uint32_t epoch);
