// Rewriting a hosted sparse extent: its grains go to a new file in the order of the disk, and that
// file takes the place of the old one.
//
// Writes wait until the new file is in place, reads only while the files change hands. Until then
// the old file stays as it is, so a failure or a crash leaves the disk as it was.
#include <errno.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/iov.h"
#include "base/isZeroInt.h"
#include "disk/diskLibIOInt.h"
#include "disk/diskLibInt.h"
#include "extent/sparseInt.h"
#include "io/file.h"
#include "system/posix.h"
#include "system/utilSleep.h"
#include "thread/mxUser.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
// Bounds the buffer and how long a cancellation waits. Larger grains go one at a time.
constexpr uint64_t runSectors = 2048;  // read and written at a time

// Serves a single Run. `mCopy` and `mExists` record how far it got, so that Discard can clean up
// after a failure at whatever step. The source's record stays at its address throughout; on
// success just its contents change.
class Copying {
public:
    Copying(SparseExtent* extent, DiskLibProgressRecord* progress, const char* alternateDirectory)
        : mSource(extent),
          mProgress(progress),
          mAlternateDirectory(alternateDirectory == nullptr ? "" : alternateDirectory) {
        // Renaming onto a symbolic link would replace the link and leave its target as it was.
        const Owned<char> path(File_FullPath(extent->path.c_str()));  // behind any links
        mPath = path != nullptr ? path.get() : extent->path;
    }

    // `dropZeros`: grains of zeros aren't copied. `markZeros`: what was or would be such a grain is
    // marked in its table, so that it hides what a parent has.
    DiskLibError Run(bool dropZeros, bool markZeros) {
        mDropZeros = dropZeros;
        mMarkZeros = markZeros;
        SparseExtentSetGate(mSource, SPARSE_GATE_SHUT);  // until what was being written is written
        SparseExtentSetGate(mSource, SPARSE_GATE_READS_ONLY);
        DiskLibError error = ChoosePlace();
        if (DiskLibOk(error)) {
            error = Create();
            if (DiskLibOk(error)) {
                Prepare();
                error = CopyGrains();
            } else {
                Log("DISKLIB-SPARSE: failed to create extent from extent.\n");
            }
            if (DiskLibOk(error)) {
                error = Install();
            }
            // Needed after success too: `mCopy` then holds the old file, which has to be closed.
            Discard();
        }
        // The steps return early on errors but come back through here, so the gate doesn't stay
        // shut.
        SparseExtentSetGate(mSource, SPARSE_GATE_OPEN);
        return error;
    }

private:
    // A negative answer, when the free space can't be told, counts as no room.
    bool HasRoom(uint64_t bytes) const {
        const int64_t free = ObjLib_GetFreeSpace(mCopyPath.c_str());
        return free >= 0 && static_cast<uint64_t>(free) >= bytes;
    }

    // Takes the old file's size as the room needed. The place beside the old file comes first,
    // because a rename within one volume is enough there; the alternate directory may lie on
    // another volume, which leads to MoveAcross.
    DiskLibError ChoosePlace() {
        uint64_t bytes;
        const ObjLibError error = ObjLib_GetSize(mSource->handle, &bytes);
        if (error != OBJLIB_SUCCESS) {
            return DiskLib_MakeErrorFromObj(error);
        }
        mCopyPath = mPath + diskLibMiscOptions.tmpSuffix;
        if (HasRoom(bytes)) {
            return DISKLIB_SUCCESS;
        }
        Log("DISKLIB-SPARSE: Not enough space for '%s'\n", mCopyPath.c_str());
        if (mAlternateDirectory.empty()) {
            return DISKLIB_NOSPACE;
        }
        // `/vm/a.vmdk` with the directory `/spare` gives `/spare/a.vmdk` and the suffix. For a
        // path without a slash, `npos + 1` is 0 and the whole path is the name.
        mCopyPath = mAlternateDirectory + (mAlternateDirectory.ends_with('/') ? "" : "/") +
                    mPath.substr(mPath.rfind('/') + 1) + diskLibMiscOptions.tmpSuffix;
        if (HasRoom(bytes)) {
            return DISKLIB_SUCCESS;
        }
        Log("DISKLIB-SPARSE: Not enough space.  You need %lu bytes free.\n", bytes);
        return DISKLIB_NOSPACE;
    }

    // A file of the same kind.
    DiskLibError Create() {
        const SparseLayout& layout = mSource->layout;
        DiskLibExtentCreateParam param = {};
        DiskLibLegacyMagic magic = {};
        param.backingFile = mCopyPath.data();
        param.hintFile = mPath.c_str();
        param.extentType = EXTENT_SPARSE;
        param.sparse.grainSize = layout.grainSize;
        if (const SparseHeader* header = mSource->header.get()) {
            // CopyDescription writes the embedded descriptor at the old offset, so that has to be
            // where the new file keeps its own. Otherwise it would land on something else.
            if (header->descriptorOffset != 0 &&
                header->descriptorOffset != SparseUtil_HdrNumSectors()) {
                return DISKLIB_NOTSUPPORTED;  // the link will look for it in the same place
            }
            param.length = header->capacity;
            param.sparse.sparseLegacyType = SPARSE_KIND_NEW;
            param.sparse.embeddedDescSize = header->descriptorSize;
            param.sparse.compressAlgorithm = header->compressAlgorithm;
            param.sparse.streamOptimized = mSource->HasFlag(SPARSE_FLAG_MARKERS);
        } else {
            // What describes the disk comes from the old header in the end.
            param.length = uint64_t{layout.numGDEs} << (layout.grainShift + layout.tableShift);
            param.sparse.sparseLegacyType = SPARSE_KIND_LEGACY;
            param.sparse.legacyMagic = &magic;
            param.sparse.dynamicAllocGT = true;
            magic.isRoot = true;
            magic.driveType = "scsi";
            magic.numDisks = 1;
            magic.totalCapacity = static_cast<uint32_t>(param.length);
        }
        if (ObjLib_Exists(mCopyPath.c_str())) {  // an interrupted copy left it
            Unlink();
        }
        const DiskLibError error = SparseExtentCreate(&param, nullptr, 0, nullptr);
        // Set before the file is opened, so that one which was made but can't be opened is still
        // deleted.
        mExists = DiskLibOk(error);
        return DiskLibOk(error) ? OpenCopy(mCopyPath) : error;
    }

    // Opens with the source's parameters and cipher, as the result is to stand in for the source's
    // file. MoveAcross uses it again for the file's final place.
    DiskLibError OpenCopy(const std::string& path) {
        Extent* copy = nullptr;
        const DiskLibError error = SparseExtentOpen(&mSource->params, ('"' + path + '"').c_str(),
                                                    nullptr, mSource->cipher, &copy);
        mCopy = SparseOf(copy);
        return error;
    }

    void Prepare() {
        // Table changes are held back for both copies of the tables while the grains go over;
        // Install writes them out. The source gets its own policies back in TakeOver.
        constexpr uint32_t policies[] = {SPARSE_WRITE_LATER, SPARSE_WRITE_LATER};
        SparseExtentSetWritePolicy(mCopy, policies);
        SparseHeader* header = mCopy->header.get();
        if (header != nullptr && mMarkZeros) {
            // The version follows from the flags, so it has to be calculated again after this.
            // Without `mMarkZeros` the new file does without the flag, even if the old one had it.
            header->flags |= SPARSE_FLAG_ZERO_GRAINS;
            header->version = SparseUtil_CalculateVersionGivenFlags(header->flags);
            mCopy->headerDirty = true;
        }
    }

    // --- Grains

    // Reads or writes whole grains. Without a buffer zeros are written.
    static DiskLibError Transfer(SparseExtent* extent, uint64_t sector, uint64_t numSectors,
                                 void* buffer, bool read) {
        IOVector piece;
        struct iovec entry;
        IOV_MakeSingleIOV(&piece, &entry, sector, numSectors, sectorSize, buffer, read);
        if (buffer == nullptr) {
            // The address `iovNoData` stands for zeros, so no buffer of them is needed.
            entry = {reinterpret_cast<void*>(iovNoData), 0};
        }
        std::atomic<DiskLibError> result = DISKLIB_ASYNC;
        DiskLinkCompletionRecord record;
        DiskLinkCompletionRecordInit(&record, numSectors * sectorSize, DiskLibAsyncDone, &result,
                                     true);
        SparseExtentDoRWv(extent, {nullptr, &record}, &piece);
        // DISKLIB_ASYNC serves as "not finished yet". The acquire load makes what the completing
        // thread wrote, such as the data read, visible here.
        while (result.load(std::memory_order_acquire) == DISKLIB_ASYNC) {
            SparseExtentAwaitChange(extent);
        }
        return result;
    }

    // Without a parent a grain that is absent reads as zeros anyway, so a shrink writes nothing.
    // With one it must be marked, or the parent's old data would show through.
    DiskLibError WriteZeros(uint64_t sector, uint64_t numSectors) {
        return mDropZeros && !mMarkZeros ? DISKLIB_SUCCESS
                                         : Transfer(mCopy, sector, numSectors, nullptr, false);
    }

    // Copies one run of grains that have data in the source. It reads them all at once and writes
    // them in pieces that are wholly zeros or wholly not.
    DiskLibError CopyHeld(uint64_t sector, uint64_t numSectors) {
        DiskLibError error = Transfer(mSource, sector, numSectors, mBuffer.get(), true);
        const uint64_t grainSize = mSource->layout.grainSize;
        const auto IsZeroAt = [&](uint64_t offset) {
            // When zeros aren't dropped, the buffer isn't scanned and the run goes out in one
            // write.
            return mDropZeros &&
                   IsZero(mBuffer.get() + offset * sectorSize, grainSize * sectorSize);
        };
        for (uint64_t start = 0; DiskLibOk(error) && start < numSectors;) {
            const bool zeros = IsZeroAt(start);
            uint64_t end = start + grainSize;
            // Extends the piece while the grains are alike: data, data, zeros, zeros, data makes
            // three pieces. `numSectors` has to be a multiple of the grain size, or the last step
            // would pass the end.
            while (end < numSectors && IsZeroAt(end) == zeros) {
                end += grainSize;
            }
            error = zeros ? WriteZeros(sector + start, end - start)
                          : Transfer(mCopy, sector + start, end - start,
                                     mBuffer.get() + start * sectorSize, false);
            start = end;
        }
        // Counts what was read, dropped zeros included. Grains that are absent or just marked
        // don't count.
        DiskLibProgressRecordUpdate(mProgress, numSectors * sectorSize);
        return error;
    }

    // Goes through the disk table by table in the order of its sectors, which is what puts the
    // grains of the new file in order. Within a table, neighbours of the same kind are joined into
    // runs.
    DiskLibError CopyGrains() {
        const SparseLayout& layout = mSource->layout;
        // The sectors of one table: grains of 128 sectors and 512 entries cover 65536.
        const uint64_t coverage = layout.grainSize * layout.numGTEsPerGT;
        // With grains of 128 sectors this gives 16; with 4096 the division gives 0, and the
        // maximum makes it 1.
        const uint32_t maxGrains =
            std::max<uint32_t>(1, static_cast<uint32_t>(runSectors / layout.grainSize));
        mBuffer = SparseNewBlock(maxGrains * layout.grainSize * sectorSize);
        std::vector<uint32_t> table(layout.numGTEsPerGT);
        for (uint64_t start = 0; start < mSource->params.size; start += coverage) {
            // The entries are copied out first, so the transfers run after the iteration has
            // ended. They stay true meanwhile, because the gate holds back writes to the source.
            DiskLibError error = SparseUtil_IterateOverGTEs(
                mSource, false, start, coverage,
                [](SparseExtent*, uint32_t, uint32_t gtIndex, const uint32_t* entries, void* copy) {
                    (*static_cast<std::vector<uint32_t>*>(copy))[gtIndex] = entries[gtIndex];
                },
                &table);
            for (uint32_t i = 0, count; DiskLibOk(error) && i < layout.numGTEsPerGT; i += count) {
                // Anything above SPARSE_GTE_ZERO is the place of a grain. Cutting these down to
                // one value makes grains at different places count as the same kind, so that they
                // can be read together.
                const uint32_t kind = std::min(table[i], SPARSE_GTE_ZERO + 1);
                count = 1;
                while (i + count < layout.numGTEsPerGT && count < maxGrains &&
                       std::min(table[i + count], SPARSE_GTE_ZERO + 1) == kind) {
                    count++;
                }
                const uint64_t sector = start + i * layout.grainSize;
                if (kind == SPARSE_GTE_ZERO) {
                    error = WriteZeros(sector, count * layout.grainSize);
                } else if (kind != SPARSE_GTE_ABSENT) {
                    // For an absent grain nothing is done, so it is absent in the new file too and
                    // a parent still shows through.
                    error = CopyHeld(sector, count * layout.grainSize);
                }
                // Looked at after each run. The old file hasn't been touched by then, so
                // cancelling just costs the copy. Once the last run is done, a cancellation no
                // longer has an effect.
                if (DiskLibOk(error) && mProgress != nullptr && mProgress->cancel) {
                    error = DISKLIB_CANCELLED;
                }
            }
            if (!DiskLibOk(error)) {
                return error;
            }
        }
        return DISKLIB_SUCCESS;
    }

    // --- The change of files

    // Has the extent and its descriptor for itself. Others may want the two in the other order.
    void Claim() {
        for (;;) {
            SparseExtentSetGate(mSource, SPARSE_GATE_SHUT);
            // The lock is tried and not waited for, since its holder may be waiting at the gate,
            // and then neither could go on.
            if (mSource->link == nullptr || MXUser_TryAcquireExclLock(mSource->link->lock)) {
                return;
            }
            // Lets the reads go on for a millisecond, so that the holder of the lock can finish.
            SparseExtentSetGate(mSource, SPARSE_GATE_READS_ONLY);
            Util_Usleep(1000);
        }
    }

    // What describes the disk may have changed until now.
    DiskLibError CopyDescription() {
        if (mSource->legacy != nullptr) {
            // Takes over everything from the old header but where the root entries lie and how
            // many there are, which depend on the new file.
            SparseLegacyHeader header = *mSource->legacy;
            const SparseLegacyHeader& layout = *mCopy->legacy;
            header.rootOffset = layout.rootOffset;
            header.numRootEntries = layout.numRootEntries;
            *mCopy->legacy = header;
            return SparseUtil_WriteHeader(mCopy);
        }
        const SparseHeader& header = *mSource->header;
        const size_t bytes = header.descriptorSize * sectorSize;
        // Without an embedded descriptor there is nothing in this file to bring over.
        if (bytes == 0) {
            return DISKLIB_SUCCESS;
        }
        const Owned<char> block = SparseNewBlock(bytes);
        // One offset serves both files; Create has refused extents for which it would differ.
        const uint64_t offset = header.descriptorOffset * sectorSize;
        const DiskLibError error =
            SparseUtil_RWBlock(mSource->handle, bytes, false, block.get(), offset);
        return DiskLibOk(error)
                   ? SparseUtil_RWBlock(mCopy->handle, bytes, true, block.get(), offset)
                   : error;
    }

    DiskLibError Install() {
        // The tables are written while reads still go to the old file, which keeps the time with a
        // shut gate short.
        DiskLibError error = SparseExtentFlushTableChanges(mCopy, true);
        if (DiskLibOk(error)) {
            error = SparseExtentFinishFile(mCopy);
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        Claim();
        error = CopyDescription();
        if (DiskLibOk(error)) {
            // Has to come before the rename. After a crash the disk's name could otherwise lead to
            // a file whose data never reached the disk.
            error = DiskLib_MakeErrorFromObj(ObjLib_Sync(mCopy->handle));
            mCopy->syncedEnd = mCopy->endOfFile;
        }
        if (DiskLibOk(error)) {
            error = Replace();
        }
        // The gate stays shut until the end of Run.
        if (mSource->link != nullptr) {
            MXUser_ReleaseExclLock(mSource->link->lock);
        }
        return error;
    }

    DiskLibError Replace() {
        struct stat status;
        // Owner and mode are set before the rename, so that the disk's name doesn't lead to a file
        // with other rights even briefly. The owner goes first, as changing it may clear set-id
        // bits. Failures here don't stop the change.
        if (Posix_Stat(mPath.c_str(), &status) == 0) {
            Posix_Lchown(mCopyPath.c_str(), status.st_uid, status.st_gid);
            File_SetFilePermissions(mCopyPath.c_str(), status.st_mode & 07777);
        }
        const int result = File_Rename(mCopyPath.c_str(), mPath.c_str());
        if (result == 0) {
            // The temporary name is gone, so there is nothing left for Discard to delete.
            mExists = false;
            TakeOver();
            return DISKLIB_SUCCESS;
        }
        // The two paths lie on different volumes, where a rename can't work.
        if (result == EXDEV) {
            return MoveAcross();
        }
        Log("DISKLIB-SPARSE: Failed to rename from '%s' to '%s': %s (%d)\n", mCopyPath.c_str(),
            mPath.c_str(), strerror(result), result);
        return DiskLib_MakeErrorFromSystem(result);
    }

    // The old file's volume has no room for both, so the old one has to go first. From then on the
    // copy is all there is.
    DiskLibError MoveAcross() {
        // Closed before it is moved, so that nothing is left to write at the old place. If this or
        // the unlink below fails, the old file is still whole and Discard deletes the copy.
        DiskLibError error = SparseExtentClose(mCopy);
        mCopy = nullptr;
        if (!DiskLibOk(error)) {
            return error;
        }
        const int unlinked = File_Unlink(mPath.c_str());
        if (unlinked != 0) {
            Log("DISKLIB-SPARSE: Failed to unlink source extent '%s' : %s (%d).\n", mPath.c_str(),
                strerror(unlinked), unlinked);
            return DiskLib_MakeErrorFromSystem(unlinked);
        }
        // From here Discard mustn't delete the copy, as no other holds the data.
        mExists = false;
        // The open handle keeps the unlinked file's blocks in use. Cutting it to nothing gives the
        // volume the room that the move needs.
        ObjLib_Truncate(mSource->handle, 0, 0);
        const bool moved = File_Move(mCopyPath.c_str(), mPath.c_str(), nullptr);
        if (!moved) {
            // Read before the logging, which might change it.
            error = DiskLib_MakeErrorFromSystem(errno);
            Log("DISKLIB-SPARSE: Failed to move '%s' to '%s'. The disk's data stays in the first: "
                "%s\n",
                mCopyPath.c_str(), mPath.c_str(), DiskLib_Err2String(error));
        }
        // If the move failed, the extent goes on with the file where it is. The caller still gets
        // the error of the move.
        const DiskLibError opened = OpenCopy(moved ? mPath : mCopyPath);
        if (DiskLibOk(opened)) {
            TakeOver();
        } else {
            // This handle leads to a file that is empty by now, so it mustn't serve further reads.
            ObjLib_Close(&mSource->handle);
        }
        return DiskLibOk(error) ? opened : error;
    }

    // Puts the copy's file into the record that everybody knows, and the old one into the copy's.
    void TakeOver() {
        // Takes both locks without the risk of a deadlock over their order.
        const std::scoped_lock locks(mSource->lock, mCopy->lock);
        // The explicit type limits the swap to the ExtentFile part of each record.
        std::swap<ExtentFile>(*mSource, *mCopy);
        std::swap(mSource->compressor, mCopy->compressor);
        std::swap(mSource->layout, mCopy->layout);
        std::swap(mSource->header, mCopy->header);
        std::swap(mSource->legacy, mCopy->legacy);
        std::swap(mSource->headerDirty, mCopy->headerDirty);
        std::swap(mSource->fileSize, mCopy->fileSize);
        // An atomic can't be swapped like the others: the exchange stores the source's value in
        // the copy and returns the copy's for the source.
        mSource->endOfFile = mCopy->endOfFile.exchange(mSource->endOfFile);
        std::swap(mSource->touchedEnd, mCopy->touchedEnd);
        std::swap(mSource->syncedEnd, mCopy->syncedEnd);
        std::swap(mSource->markerDue, mCopy->markerDue);
        std::swap(mSource->cutDue, mCopy->cutDue);
        std::swap(mSource->tailChecked, mCopy->tailChecked);
        std::swap(mSource->unused, mCopy->unused);
        std::swap(mSource->gd, mCopy->gd);
        std::swap(mSource->gt, mCopy->gt);
        // The pointers to the tables were just swapped, visitors included. This second swap brings
        // the visitors back to the record they belong to.
        std::swap(mSource->gt->visitors, mCopy->gt->visitors);
        std::swap(mSource->tables, mCopy->tables);
        std::swap(mSource->redundantTables, mCopy->redundantTables);
        // Likewise a second swap: the source keeps its own write policies with the new tables, not
        // the delaying ones from Prepare.
        std::swap(mSource->tables.policy, mCopy->tables.policy);
        std::swap(mSource->redundantTables.policy, mCopy->redundantTables.policy);
        mCopy->params.openFlags |= OPEN_RDONLY;  // nobody will open the old file again
    }

    // After a failure `mCopy` is the unfinished copy, after success the old file. It is null when
    // MoveAcross closed it and nothing was opened again. The file is closed before it is deleted.
    void Discard() {
        if (mCopy != nullptr) {
            mCopy->params.openFlags |= OPEN_RDONLY;
            SparseExtentClose(mCopy);
        }
        if (mExists) {
            Unlink();
        }
    }

    void Unlink() {
        // A failure is only logged, as it doesn't change what Run has achieved.
        const ObjLibError error = ObjLib_Unlink(mCopyPath.c_str(), 0, nullptr);
        if (error != OBJLIB_SUCCESS) {
            Log("DISKLIB-SPARSE: Failed to unlink '%s': %s\n", mCopyPath.c_str(),
                ObjLib_Err2String(error));
        }
    }

    SparseExtent* mSource;
    DiskLibProgressRecord* mProgress;
    std::string mAlternateDirectory;
    std::string mPath;
    std::string mCopyPath;
    SparseExtent* mCopy = nullptr;
    bool mExists = false;  // a file that has to go in the end
    bool mDropZeros = false;
    bool mMarkZeros = false;
    // CopyGrains makes it for the longest run, and CopyHeld fills it anew for each.
    Owned<char> mBuffer;
};

// The work is done when this is called, but the result goes through the record. The DISKLIB_ASYNC
// it returns therefore says nothing about success.
DiskLibError Report(SparseExtent* extent, DiskLinkCompletionRecord* record, DiskLibError error) {
    DiskLinkCompletionRecordUpdate(record, extent->params.size * sectorSize, error);
    return DISKLIB_ASYNC;
}

bool IsFileOpen(const SparseExtent* extent) {
    return extent->handle != 0 && extent->gt != nullptr;
}

}  // namespace

// A refusal comes back as the return value and leaves the record alone. Once the copying has run,
// its result goes to the record, even when it failed.
DiskLibError SparseExtentDefragment(Extent* base, DiskLinkCompletionRecord* record,
                                    DiskLibProgressRecord* progress,
                                    const char* alternateDirectory) {
    SparseExtent* extent = SparseOf(base);
    if (extent->isGarn || !ObjLib_IsFile(extent->path.c_str())) {
        return DISKLIB_NOTSUPPORTED;
    }
    if (!IsFileOpen(extent)) {
        return DISKLIB_INVAL;
    }
    // Grains that are only marked as zeros stay so: as data they would take room.
    const bool marksZeros = extent->HasFlag(SPARSE_FLAG_ZERO_GRAINS);
    return Report(extent, record,
                  Copying(extent, progress, alternateDirectory).Run(false, marksZeros));
}

// Modes 0 and 2 rewrite the extent without its grains of zeros, mode 1 works within the file. As
// with SparseExtentDefragment, the record is completed just when the work was begun.
DiskLibError SparseExtentShrink(Extent* base, DiskLinkCompletionRecord* record,
                                DiskLibProgressRecord* progress, bool hasParent, uint32_t mode,
                                const char* alternateDirectory) {
    constexpr uint32_t inPlace = 1;
    constexpr uint32_t maxMode = 2;  // like 0: by way of a copy
    SparseExtent* extent = SparseOf(base);
    const char* path = extent->path.c_str();
    if (extent->isGarn || !ObjLib_IsFile(path)) {
        return DISKLIB_NOTSUPPORTED;
    }
    if (mode > maxMode) {
        Warning("DISKLIB-SPARSE:Shrink: \"%s\": invalid mode parameter.\n", path);
        return DISKLIB_INVAL;
    }
    if (!IsFileOpen(extent)) {
        return DISKLIB_INVAL;
    }
    if (mode != inPlace) {
        if (!hasParent && extent->HasFlag(SPARSE_FLAG_ZERO_GRAINS)) {
            Log("DISKLIB-SPARSE: Removed MAGIC_GTE from older sparse base disk.\n");
        }
        // `hasParent` decides about marking: a child must hide what its parent has, while a base
        // can simply leave the grains out.
        return Report(extent, record,
                      Copying(extent, progress, alternateDirectory).Run(true, hasParent));
    }
    if (hasParent) {
        Log("DISKLIB-SPARSE: Shrink: \"%s\": SHRINK_IN_PLACE not implemented for child links, "
            "falling back to SHRINK_COPY.\n",
            path);
        return DISKLIB_INVAL;
    }
    if (extent->legacy != nullptr) {
        Warning("DISKLIB-SPARSE:Shrink: \"%s\": in-place shrink not supported for legacy disks.\n",
                path);
        return DISKLIB_INVAL;
    }
    if (extent->compressor != nullptr || extent->HasFlag(SPARSE_FLAG_MARKERS)) {
        return DISKLIB_INVAL;  // grains of different sizes can't take each other's places
    }
    return Report(extent, record, SparseExtentShrinkInPlace(extent, progress));
}

// A running copy is stopped by `cancel` in its progress record instead.
DiskLibError SparseExtentShrinkCancel(Extent*, DiskLinkCompletionRecord*) {
    return DISKLIB_NOTSUPPORTED;
}
