// The tracking file: making it, opening it and writing epochs into it.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/owned.h"
#include "base/util.h"
#include "companion/changeTrackerInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "io/file.h"
#include "system/uuid.h"

namespace {

constexpr uint32_t fileMagic = 0xf61972a2;
constexpr uint32_t lastVersion = 2;
// In bytes: the header of 512 and 0x1000000 of epochs, which is 4194304 blocks at four bytes each.
// With one block more the header says version 2.
constexpr uint64_t largestFileOfVersion1 = 0x1000200;
constexpr uint32_t lastSafeEpoch = 0xFFFFFF00;  // later ones could wrap while a disk is open

constexpr uint64_t smallestBlock = 128;  // sectors
constexpr uint64_t blocksPerLimit = 8;
// Epochs are read and written in pieces of this many blocks, 64 KiB of the file at a time, so the
// memory needed doesn't grow with the disk.
constexpr uint64_t windowBlocks = 16384;
constexpr uint32_t flushInterval = 100000;
constexpr size_t copySize = 0x100000;

constexpr uint32_t accessRead = FILEIO_OPEN_ACCESS_READ;
constexpr uint32_t accessWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

// With the number of blocks as argument this is also the size of the whole file: 8 blocks need 512
// + 8 * 4 = 544 bytes.
uint64_t OffsetOf(uint64_t block) {
    return sizeof(ChangeTrackerHeader) + block * sizeof(uint32_t);
}

// Every type but the fine one gets the smaller limit. The block size must not be 0, as both tests
// divide by it.
bool HasTooManyBlocks(uint64_t capacity, uint64_t blockSize, uint32_t type) {
    const uint64_t limit = type == CHANGETRACKER_TYPE_FINE ? 0x100000 : 0x40000;
    // At 128 sectors a block, 268435456 sectors give 268435456 / 1024 = 262144, which is just the
    // limit of 0x40000; 1024 sectors more are too many. The second test rounds up, so that a last,
    // partial block has its place in the bitmap too.
    return capacity / (blockSize * blocksPerLimit) > limit ||
           (capacity + blockSize - 1) / blockSize > CBTBitmap_GetCapacity();
}

// A block size of 0 asks for an automatic one. A size that the caller chose is raised to the
// minimum, but never enlarged to fit the capacity: if it gives too many blocks, the call fails.
ChangeTrackerError SettleBlockSize(uint64_t capacity, uint32_t type, uint64_t* blockSize) {
    if (*blockSize == 0) {
        *blockSize = ChangeTrackerBlockSize(capacity, smallestBlock, type);
        CTK_LOG(logInfo, "Auto blocksize for size %ld is %ld.", capacity, *blockSize);
        return CHANGETRACKER_OK;
    }
    if (*blockSize < smallestBlock) {
        CTK_LOG(logInfo, "Rounding block size up to minimum of %ld sectors.", smallestBlock);
        *blockSize = smallestBlock;
    }
    // The header has 32 bits for the block size. Testing that first also keeps the multiplication
    // in HasTooManyBlocks from overflowing.
    return *blockSize > UINT32_MAX || HasTooManyBlocks(capacity, *blockSize, type)
               ? CHANGETRACKER_MAPTOOBIG
               : CHANGETRACKER_OK;
}

// A null path becomes the empty one, which means a tracker in memory only. No file is touched yet.
ChangeTracker* NewTracker(const char* path, uint64_t capacity, uint64_t blockSize, uint32_t type) {
    // The parentheses matter: they zero the members that have no initializer, such as readOnly,
    // mirror, the epochs and the header.
    auto* tracker = new ChangeTracker();
    tracker->path = path != nullptr ? path : "";
    FileIO_Invalidate(&tracker->file);
    tracker->capacity = capacity;
    tracker->blockSize = blockSize;
    tracker->type = type;
    tracker->flushCountdown = flushInterval;
    return tracker;
}

// For trackers that can be written only; a read-only one keeps no maps.
ChangeTrackerError StartFirstMap(ChangeTracker* tracker) {
    return ChangeTracker_AddChangeMap(tracker, nullptr, nullptr, nullptr);
}

// Reads or writes a piece of the file.
ChangeTrackerError ChangeTrackerRWWork(const FileIODescriptor* file, bool write, uint64_t offset,
                                       void* buffer, size_t length) {
    const FileIOResult result = write ? FileIO_Pwrite(file, buffer, length, offset)
                                      : FileIO_Pread(file, buffer, length, offset);
    if (result == FILEIO_SUCCESS) {
        return CHANGETRACKER_OK;
    }
    CTK_LOG(logWarning, "%s to offset %lu, len %zu on \"%s\" failed.", write ? "Write" : "Read",
            offset, length, FileIO_Filename(file));
    return CHANGETRACKER_IO;
}

// The vector isn't resized here, so it must already have room for `count` epochs.
ChangeTrackerError TransferEpochs(const ChangeTracker* tracker, bool write, uint64_t first,
                                  std::vector<uint32_t>* epochs, uint64_t count) {
    return ChangeTrackerRWWork(&tracker->file, write, OffsetOf(first), epochs->data(),
                               count * sizeof(uint32_t));
}

// Makes the file in four steps: create, open, set the size, write the header. When creation fails,
// it returns before the cleanup, so a file that was already there isn't deleted. After any later
// failure the new file is closed and removed again.
ChangeTrackerError ChangeTrackerInitOnDisk(ChangeTracker* tracker, const char* diskPath) {
    const char* path = tracker->path.c_str();
    const auto fail = [&](const char* step, ChangeTrackerError error) {
        CTK_LOG(logInfo, "%s: Failed to %s tracker file \"%s\".", __func__, step, path);
        return error;
    };
    if (!DiskLibOk(DiskLibCreateFile(path, diskPath, true))) {
        return fail("create", CHANGETRACKER_NOTOPEN);
    }
    ChangeTrackerError error = CHANGETRACKER_OK;
    if (FileIO_Open(&tracker->file, path, accessWrite, FILEIO_OPEN) != FILEIO_SUCCESS) {
        error = fail("open", CHANGETRACKER_NOTOPEN);
    } else if (!FileIO_Truncate(&tracker->file, OffsetOf(tracker->NumBlocks()))) {
        error = fail("set size of", CHANGETRACKER_IO);
    } else {
        // The header goes last, so an interrupted run leaves a file without the magic number,
        // which ReadHeader refuses. The mode says in use, because a tracker that is open can't
        // vouch for the file until it is closed properly.
        error = ChangeTrackerUpdateHeader(tracker, CTK_MODE_IN_USE);
        if (error != CHANGETRACKER_OK) {
            fail("update header of", error);
        }
    }
    if (error != CHANGETRACKER_OK) {
        FileIO_Close(&tracker->file);
        File_UnlinkIfExists(path);
    }
    return error;
}

// Whether the numbers of a header go together, and with the file.
bool IsSound(const ChangeTrackerHeader& header, const FileIODescriptor* file) {
    // The order counts: the block size is tested before the division, and the capacity before a
    // sum that could wrap. A capacity of 1000 with blocks of 128 sectors needs numBlocks to be
    // (1000 + 127) / 128 = 8. The file may be longer than its epochs need, but not shorter.
    return header.headerSize == sizeof header && header.blockSize != 0 &&
           header.capacity <= UINT64_MAX - header.blockSize &&
           (header.capacity + header.blockSize - 1) / header.blockSize == header.numBlocks &&
           header.numBlocks <= CBTBitmap_GetCapacity() && header.currentEpoch <= lastSafeEpoch &&
           FileIO_GetSize(file) >= static_cast<int64_t>(OffsetOf(header.numBlocks));
}

// Which error comes back decides what ChangeTrackerOpenInt does. After CHANGETRACKER_INVSIGNATURE
// and CHANGETRACKER_NEEDREINIT it may replace the file; an I/O error or an unknown version is
// passed on, and the file stays as it is.
ChangeTrackerError ReadHeader(const FileIODescriptor* file, bool checkClean,
                              ChangeTrackerHeader* header) {
    if (FileIO_GetSize(file) < static_cast<int64_t>(sizeof *header)) {
        return CHANGETRACKER_NEEDREINIT;  // its making was interrupted
    }
    const ChangeTrackerError error = ChangeTrackerRWWork(file, false, 0, header, sizeof *header);
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    if (header->magic != fileMagic) {
        return CHANGETRACKER_INVSIGNATURE;
    }
    if (header->version == 0 || header->version > lastVersion) {
        return CHANGETRACKER_UNKNOWNVERSION;
    }
    // Without `checkClean` a file that is in use passes too, provided that its numbers are sound.
    const bool clean = (header->flags & CTK_MODE_MASK) == CTK_MODE_CLEAN;
    return IsSound(*header, file) && (clean || !checkClean) ? CHANGETRACKER_OK
                                                            : CHANGETRACKER_NEEDREINIT;
}

// Takes over what the file says.
ChangeTrackerError ChangeTrackerOpenOnDisk(ChangeTracker* tracker, bool checkClean) {
    ChangeTrackerHeader* header = &tracker->header;
    const ChangeTrackerError error = ChangeTrackerOpenOnDiskWork(
        tracker->path.c_str(), tracker->readOnly, checkClean, &tracker->file, header);
    if (error != CHANGETRACKER_OK) {
        File_UnlinkIfExists((tracker->path + "-tmp").c_str());
        return error;
    }
    UUID uuid;
    memcpy(uuid.bytes, header->uuid, sizeof uuid.bytes);
    const Owned<char> text(UUID_ConvertToText(&uuid));
    memcpy(tracker->uuid, text.get(), strlen(text.get()) + 1);
    tracker->blockSize = header->blockSize;
    // A type beyond the known ones becomes CHANGETRACKER_TYPE_UNKNOWN. ChangeTrackerUpdateHeader
    // then leaves the type in the header alone, so the original number survives in the file.
    tracker->type = std::min(header->type, CHANGETRACKER_TYPE_UNKNOWN);
    tracker->currentEpoch = header->currentEpoch;
    // While a disk is in use the current epoch may be ahead of what is in the file.
    const bool clean = (header->flags & CTK_MODE_MASK) == CTK_MODE_CLEAN;
    // With a current epoch of 7 and a last change epoch of 5 in a file that is in use, a read-only
    // tracker takes 5, while a writable one takes 7.
    tracker->committedEpoch = clean || !tracker->readOnly
                                  ? header->currentEpoch
                                  : std::min(header->lastChangeEpoch, header->currentEpoch);
    // Comes after the type was taken over, since ChangeTrackerOpenInt still needs it for the file
    // that replaces this one.
    if (header->capacity != tracker->capacity) {
        CTK_LOG(logInfo, "Change tracking info size mismatch. Need re-init");
        return CHANGETRACKER_NEEDREINIT;
    }
    // The mark must be in the file before writes to the disk are tracked. If the process dies, the
    // next open that checks for a clean file then refuses the history instead of missing changes.
    return tracker->readOnly ? CHANGETRACKER_OK
                             : ChangeTrackerUpdateHeader(tracker, CTK_MODE_IN_USE);
}

}  // namespace

// Doubles the size until the blocks fit, so it must not start from 0. A normal disk of 300000000
// sectors has too many blocks of 128 sectors (300000000 / 1024 = 292968, above 262144); with 256
// the quotient is 146484 and passes that limit.
uint64_t ChangeTrackerBlockSize(uint64_t capacity, uint64_t blockSize, uint32_t type) {
    while (HasTooManyBlocks(capacity, blockSize, type)) {
        blockSize *= 2;
    }
    return blockSize;
}

std::string ChangeTrackerCompanionName(const std::string& path, const char* tag) {
    const size_t slash = path.rfind('/');
    const size_t dot = path.rfind('.');
    // A dot counts only behind the last slash. With the tag "ctk", "/a/disk.vmdk" becomes
    // "/a/disk-ctk.vmdk", and "/a.b/disk" becomes "/a.b/disk-ctk".
    const bool hasExtension =
        dot != std::string::npos && (slash == std::string::npos || dot > slash);
    const size_t end = hasExtension ? dot : path.size();
    return path.substr(0, end) + "-" + tag + path.substr(end);
}

// Returns a copy on the heap, which the caller has to free. The disk path must not be null.
char* ChangeTracker_MakeFileName(const char* diskPath) {
    return UtilSafeStrdup0(ChangeTrackerCompanionName(diskPath, "ctk").c_str());
}

bool ChangeTrackerOwnsFile(const char* path) {
    struct stat status;
    if (stat(path, &status) != 0) {
        // A name that is still free may be used. Any other failure leaves open what is there, so
        // the answer is no.
        return errno == ENOENT;
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    // The kind of file is tested before the open, because opening something like a pipe could
    // block.
    if (!S_ISREG(status.st_mode) ||
        FileIO_Open(&file, path, accessRead, FILEIO_OPEN) != FILEIO_SUCCESS) {
        return false;
    }
    uint32_t magic = 0;  // as a file that never got its header has it
    size_t length = 0;
    // An empty file leaves the 0 in place and therefore counts as a tracking file.
    FileIO_Read(&file, &magic, sizeof magic, &length);
    FileIO_Close(&file);
    return magic == fileMagic || magic == 0;
}

// Reserves and creates nothing. The name is stored even when it is refused, so callers must look
// at the result.
ChangeTrackerError ChangeTrackerClaimName(const char* diskPath, std::string* trackingPath) {
    *trackingPath = ChangeTrackerCompanionName(diskPath, "ctk");
    if (!ChangeTrackerOwnsFile(trackingPath->c_str())) {
        CTK_LOG(logError, "%s is no change tracking file.", trackingPath->c_str());
        return CHANGETRACKER_FILEEXISTS;
    }
    return CHANGETRACKER_OK;
}

// Settles the block size, gives the history a new random UUID, adds the first map and only then
// makes the file. The caller owns the tracker on success; on failure `*result` is null and the
// tracker is already disposed of.
ChangeTrackerError ChangeTrackerInitInternal(const char* trackingPath, const char* diskPath,
                                             uint64_t capacity, uint64_t blockSize, uint32_t type,
                                             ChangeTracker** result) {
    *result = nullptr;
    ChangeTrackerError error = SettleBlockSize(capacity, type, &blockSize);
    if (error != CHANGETRACKER_OK) {
        return error;
    }
    const Owned<char> uuid(UUID_CreateRandom());
    if (uuid == nullptr) {
        Warning("%s: UUID generation failure", __func__);
        return CHANGETRACKER_FAILED;
    }
    ChangeTracker* tracker = NewTracker(trackingPath, capacity, blockSize, type);
    memcpy(tracker->uuid, uuid.get(), strlen(uuid.get()) + 1);
    error = StartFirstMap(tracker);
    if (error == CHANGETRACKER_OK && tracker->HasFile()) {
        // ChangeTrackerUpdateHeader doesn't set the epoch, so it has to be in the header before
        // the file is made, and it is taken after the first map was added.
        tracker->header.currentEpoch = tracker->currentEpoch;
        error = ChangeTrackerInitOnDisk(tracker, diskPath);
    }
    if (error != CHANGETRACKER_OK) {
        ChangeTracker_Done(tracker);
        return error;
    }
    *result = tracker;
    return CHANGETRACKER_OK;
}

// Fills in the header from the tracker and writes it, except for currentEpoch and lastChangeEpoch:
// a caller that wants new values there must store them in tracker->header first.
ChangeTrackerError ChangeTrackerUpdateHeader(ChangeTracker* tracker, uint32_t mode) {
    ChangeTrackerHeader& header = tracker->header;
    header.magic = fileMagic;
    header.version = OffsetOf(tracker->NumBlocks()) <= largestFileOfVersion1 ? 1 : lastVersion;
    header.minorVersion = 0;
    header.headerSize = sizeof header;
    header.capacity = tracker->capacity;
    // Only the two mode bits change; flags such as CTK_HANDED_ON stay. Flags of 5 with the mode
    // CTK_MODE_IN_USE become 4. A tracker that may lack changes is written as in use whatever mode
    // was asked for.
    header.flags = (header.flags & ~CTK_MODE_MASK) |
                   (tracker->invalid || tracker->kernelFailed ? CTK_MODE_IN_USE : mode);
    header.blockSize = static_cast<uint32_t>(tracker->blockSize);
    header.numBlocks = static_cast<uint32_t>(tracker->NumBlocks());
    UUID uuid = {};
    UUID_ConvertToBin(&uuid, tracker->uuid);
    memcpy(header.uuid, uuid.bytes, sizeof header.uuid);
    if (tracker->type != CHANGETRACKER_TYPE_UNKNOWN) {
        header.type = tracker->type;
    }
    const ChangeTrackerError error =
        ChangeTrackerRWWork(&tracker->file, true, 0, &header, sizeof header);
    // Success means that the header was also synced, not just written.
    return error == CHANGETRACKER_OK && FileIO_Sync(&tracker->file) != FILEIO_SUCCESS
               ? CHANGETRACKER_IO
               : error;
}

// The caller closes the file after success only; on any error it is closed here. `file` must have
// been invalidated before.
ChangeTrackerError ChangeTrackerOpenOnDiskWork(const char* path, bool readOnly, bool checkClean,
                                               FileIODescriptor* file,
                                               ChangeTrackerHeader* header) {
    const FileIOResult result =
        FileIO_Open(file, path, readOnly ? accessRead : accessWrite, FILEIO_OPEN);
    ChangeTrackerError error = CHANGETRACKER_OK;
    // A missing file can be made anew, so it counts as a need to reinitialize. Other failures to
    // open get an error of their own, because the file may be intact.
    if (result == FILEIO_NOT_FOUND) {
        CTK_LOG(logInfo, "%s: Change tracking file %s is missing.", __func__, path);
        error = CHANGETRACKER_NEEDREINIT;
    } else if (result != FILEIO_SUCCESS) {
        CTK_LOG(logInfo, "%s: Could not open tracking file %s (%d).", __func__, path, result);
        error = CHANGETRACKER_NOTOPEN;
    } else {
        error = ReadHeader(file, checkClean, header);
    }
    if (error != CHANGETRACKER_OK) {
        CTK_LOG(logInfo, "Could not open change tracking file \"%s\": %s.", path,
                ChangeTracker_Err2String(error));
        FileIO_Close(file);
    }
    return error;
}

ChangeTrackerError ChangeTrackerOpenInt(const char* trackingPath, const char* diskPath,
                                        DiskLibOpenFlags diskFlags, uint64_t capacity,
                                        bool checkClean, ChangeTracker** result) {
    *result = nullptr;
    // Block size and type are provisional until the header replaces them. The block size can't be
    // 0 meanwhile, as NumBlocks divides by it.
    ChangeTracker* tracker =
        NewTracker(trackingPath, capacity, smallestBlock, CHANGETRACKER_TYPE_NORMAL);
    tracker->readOnly = (diskFlags & (OPEN_NOIO | OPEN_RDONLY)) != 0;
    // OPEN_NOIO waives the clean check, so the file of a disk that is in use elsewhere can still
    // be opened.
    ChangeTrackerError error =
        ChangeTrackerOpenOnDisk(tracker, checkClean && (diskFlags & OPEN_NOIO) == 0);
    const bool untrusted = error == CHANGETRACKER_INVSIGNATURE || error == CHANGETRACKER_NEEDREINIT;
    // A read-only tracker can't repair the file, so the open succeeds with a tracker marked
    // invalid, and the disk stays usable.
    if (untrusted && tracker->readOnly) {
        CTK_LOG(logInfo, "Change tracking info is unclean. Queries will fail.");
        tracker->invalid = true;
        error = CHANGETRACKER_OK;
    } else if (untrusted) {
        CTK_LOG(logInfo, "Change tracking invalid; reinitializing.");
        // Read before the tracker goes away. After a size mismatch it is the type from the file;
        // if the header was refused, it is still CHANGETRACKER_TYPE_NORMAL from NewTracker. The 0
        // passed below lets the block size be chosen again for the capacity.
        const uint32_t type = tracker->type;
        ChangeTracker_Done(tracker);
        return ChangeTrackerInitInternal(trackingPath, diskPath, capacity, 0, type, result);
    } else if (error == CHANGETRACKER_OK && !tracker->readOnly) {
        error = StartFirstMap(tracker);
    }
    if (error != CHANGETRACKER_OK) {
        ChangeTracker_Done(tracker);
        return error;
    }
    *result = tracker;
    return CHANGETRACKER_OK;
}

// Goes through the file window by window and rewrites only windows with changes in them. Block
// 20000 lies in the window that starts at 16384, as entry 20000 - 16384 = 3616. After an error,
// earlier windows may already have the new epoch.
ChangeTrackerError ChangeTrackerUpdateOnDisk(ChangeTracker* tracker, const ChangeMap* changes,
                                             uint32_t epoch) {
    const uint64_t numBlocks = tracker->NumBlocks();
    std::vector<uint32_t> epochs(windowBlocks);
    for (uint64_t first = 0; first < numBlocks; first += windowBlocks) {
        const uint64_t count = std::min(windowBlocks, numBlocks - first);
        bool read = false;
        ChangeTrackerError error = CHANGETRACKER_OK;
        ChangeMapVisit(changes, first, first + count - 1, [&](uint64_t start, uint64_t end) {
            // The read waits for the first changed stretch, so untouched windows cost no I/O. It
            // can't be left out: the whole window is written back, and the other blocks must keep
            // their epochs.
            if (!read) {
                error = TransferEpochs(tracker, false, first, &epochs, count);
                read = true;
            }
            std::fill(epochs.begin() + static_cast<int64_t>(start - first),
                      epochs.begin() + static_cast<int64_t>(end - first + 1), epoch);
            // Ends the visit after a failed read; the write below is then skipped as well.
            return error == CHANGETRACKER_OK;
        });
        if (read && error == CHANGETRACKER_OK) {
            error = TransferEpochs(tracker, true, first, &epochs, count);
        }
        if (error != CHANGETRACKER_OK) {
            return error;
        }
    }
    // The header that declares them comes after them.
    return FileIO_Sync(&tracker->file) == FILEIO_SUCCESS ? CHANGETRACKER_OK : CHANGETRACKER_IO;
}

// Reads all epochs of the file. If a later window fails, the map may already hold changes from
// earlier ones.
ChangeTrackerError ChangeTrackerReadChanges(ChangeTracker* tracker, uint32_t epoch,
                                            ChangeMap* map) {
    const uint64_t numBlocks = tracker->NumBlocks();
    struct Window {
        std::vector<uint32_t> epochs;
        uint32_t after;
    } window = {std::vector<uint32_t>(windowBlocks), epoch};
    for (uint64_t first = 0; first < numBlocks; first += windowBlocks) {
        const uint64_t count = std::min(windowBlocks, numBlocks - first);
        ChangeTrackerError error = TransferEpochs(tracker, false, first, &window.epochs, count);
        if (error == CHANGETRACKER_OK) {
            const auto isLater = [](void* context, uint64_t index) {
                const auto* read = static_cast<const Window*>(context);
                // The index counts from the start of the window. The comparison is strict: asked
                // for epoch 5, a block with 5 is left out and one with 6 is added.
                return read->epochs[index] > read->after;
            };
            error = ChangeTracker_UpdateChanges(map, first, count, isLater, &window);
        }
        if (error != CHANGETRACKER_OK) {
            return error;
        }
    }
    return CHANGETRACKER_OK;
}

// Works in place, so after a failure the file can hold a mix of old and joined epochs. Neither the
// header nor the tracker's block size is changed here. The factor must be at least 1.
ChangeTrackerError ChangeTrackerRewriteEpochs(ChangeTracker* tracker, uint64_t factor,
                                              bool renumber) {
    const uint64_t oldBlocks = tracker->NumBlocks();
    // A multiple of the factor, so each window starts at the first part of a joined block, and
    // first / factor has no remainder.
    std::vector<uint32_t> old(factor * windowBlocks);
    std::vector<uint32_t> joined(windowBlocks);
    // What is written never reaches what is still to be read.
    for (uint64_t first = 0; first < oldBlocks; first += old.size()) {
        const uint64_t count = std::min<uint64_t>(old.size(), oldBlocks - first);
        ChangeTrackerError error = TransferEpochs(tracker, false, first, &old, count);
        if (error != CHANGETRACKER_OK) {
            return error;
        }
        // The buffer is used again for each window, and the maximum below needs to start from 0.
        std::fill(joined.begin(), joined.end(), 0);
        for (uint64_t i = 0; i < count; i++) {
            const uint32_t epoch = renumber ? std::min(old[i], uint32_t{1}) : old[i];
            // A joined block changed as late as the latest of its parts: with a factor of 4, the
            // epochs 0, 7, 3 and 5 give 7, or 1 when renumbered. Parts that are all 0 stay 0.
            joined[i / factor] = std::max(joined[i / factor], epoch);
        }
        error =
            TransferEpochs(tracker, true, first / factor, &joined, (count + factor - 1) / factor);
        if (error != CHANGETRACKER_OK) {
            return error;
        }
    }
    // Cuts off the old epochs behind the joined ones. The last block may have fewer parts: 10
    // blocks with a factor of 4 leave 3.
    return FileIO_Truncate(&tracker->file, OffsetOf((oldBlocks + factor - 1) / factor))
               ? CHANGETRACKER_OK
               : CHANGETRACKER_IO;
}

// Copies by offset in pieces of up to 1 MiB; 2.5 MiB take two full pieces and a half one. After a
// failure, what was written so far stays at the destination.
ChangeTrackerError ChangeTrackerCopyCtkFdToFile(const char* destination,
                                                const FileIODescriptor* source) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    const FileIOResult result =
        FileIO_Open(&file, destination, FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN_TRUNCATE);
    if (result != FILEIO_SUCCESS) {
        CTK_LOG(logInfo, "%s: Failed to open CTK file %s: %s.", __func__, destination,
                FileIO_ErrorEnglish(result));
        return CHANGETRACKER_NOTOPEN;
    }
    std::vector<char> buffer(copySize);
    const int64_t size = FileIO_GetSize(source);
    ChangeTrackerError error = size >= 0 ? CHANGETRACKER_OK : CHANGETRACKER_IO;
    for (int64_t offset = 0; offset < size && error == CHANGETRACKER_OK;) {
        const size_t length = std::min<uint64_t>(copySize, size - offset);
        error = ChangeTrackerRWWork(source, false, offset, buffer.data(), length);
        if (error == CHANGETRACKER_OK) {
            error = ChangeTrackerRWWork(&file, true, offset, buffer.data(), length);
        }
        offset += static_cast<int64_t>(length);
    }
    // Closing can still report a failed write, so its result counts, but it doesn't replace an
    // earlier error.
    if (FileIO_Close(&file) != FILEIO_SUCCESS && error == CHANGETRACKER_OK) {
        CTK_LOG(logInfo, "%s: Failed to close CTK file %s.", __func__, destination);
        error = CHANGETRACKER_IO;
    }
    return error;
}

bool ChangeTrackerSetFlags(const char* path, uint32_t clear, uint32_t set) {
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    ChangeTrackerHeader header;
    // Asks for a clean file. One that is in use, missing or damaged gives an error that counts as
    // success below, since its history is going to be replaced anyway.
    const ChangeTrackerError error = ChangeTrackerOpenOnDiskWork(path, false, true, &file, &header);
    if (error != CHANGETRACKER_OK) {
        return error == CHANGETRACKER_NEEDREINIT || error == CHANGETRACKER_INVSIGNATURE;
    }
    // Clearing comes first, so a bit in both masks ends up set. Flags of 9 with 8 to clear and
    // nothing to set become 1.
    header.flags = (header.flags & ~clear) | set;
    const bool written =
        ChangeTrackerRWWork(&file, true, 0, &header, sizeof header) == CHANGETRACKER_OK &&
        FileIO_Sync(&file) == FILEIO_SUCCESS;
    FileIO_Close(&file);
    return written;
}

// An open tracker answers from memory, and the path is then ignored. Otherwise the header is read
// without the clean check, so the file may be in use. On an error `*type` is left as it was.
ChangeTrackerError ChangeTracker_GetCtkFileType(const ChangeTracker* tracker, const char* path,
                                                uint32_t* type) {
    if (tracker != nullptr) {
        *type = tracker->type;
        return CHANGETRACKER_OK;
    }
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    ChangeTrackerHeader header;
    const ChangeTrackerError error = ChangeTrackerOpenOnDiskWork(path, true, false, &file, &header);
    if (error == CHANGETRACKER_OK) {
        FileIO_Close(&file);
        *type = header.type;
    }
    return error;
}
