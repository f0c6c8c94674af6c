// New hosted sparse extents.
#include <string.h>

#include <algorithm>
#include <bit>

#include "base/util.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibSizeInt.h"
#include "extent/sparseCompressionInt.h"
#include "extent/sparseInt.h"
#include "io/fileIO.h"

namespace {

// Lays out an empty sparse file, metadata without grains, from front to back. SparseExtentCreate
// makes the file, has FillLegacy or FillNew write it through a NewFile, and unlinks it again if a
// later step fails. The fill functions write the header first and append the other pieces behind
// it, so the offsets in the header have to agree with the order and the sizes of the appends.
// NewFile keeps the length reached so far, which is where the next piece goes. The conditions on
// the parameters are in SparseExtentIsCreateParamValid; the creation doesn't repeat them, so that
// check has to come first.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// A new file, which grows piece by piece.
class NewFile {
public:
    // The path is kept as a pointer, so the string must outlive the object. No destructor closes
    // the file: once Open has succeeded, Finish has to be called, also after a failed write.
    explicit NewFile(const char* path) : mPath(path) {
        FileIO_Invalidate(&mFile);
    }

    DiskLibError Open() {
        return Made(FileIO_Open(&mFile, mPath, FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE,
                                FILEIO_OPEN));
    }

    // The buffer must hold sectors * sectorSize bytes. The length moves on even if the write
    // fails, so after an error there is nothing sensible left to do but Finish.
    DiskLibError Append(const void* data, uint64_t sectors) {
        const FileIOResult result =
            FileIO_Pwrite(&mFile, data, sectors * sectorSize, mSectors * sectorSize);
        mSectors += sectors;
        return Made(result);
    }

    // Makes the file this long; what is new reads as zeros.
    DiskLibError Extend(uint64_t sectors) {
        // The argument is the new total length, not an increment, and must be at least 1. One zero
        // byte at the very end is enough: with 512-byte sectors, a length of 3 puts it at offset
        // 1535. A byte that already stands there is overwritten.
        mSectors = sectors;
        const char zero = 0;
        return Made(FileIO_Pwrite(&mFile, &zero, sizeof zero, mSectors * sectorSize - 1));
    }

    uint64_t sectors() const {
        return mSectors;
    }

    // The descriptor, and with it a chain, is about to rely on the file.
    DiskLibError Finish() {
        // The file is closed even if the sync fails, so the descriptor doesn't leak. Of two errors
        // that of the sync is returned, as it came first.
        const FileIOResult synced = FileIO_Sync(&mFile);
        const FileIOResult closed = FileIO_Close(&mFile);
        const DiskLibError error = Made(synced == FILEIO_SUCCESS ? closed : synced);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: Error while closing descriptor for \"%s\": %s (%d)\n", mPath,
                DiskLib_Err2String(error), error);
        }
        return error;
    }

private:
    static DiskLibError Made(FileIOResult result) {
        return result == FILEIO_SUCCESS ? DISKLIB_SUCCESS : DiskLib_MakeErrorFromFileIO(result);
    }

    const char* mPath;
    FileIODescriptor mFile;
    uint64_t mSectors = 0;
};

// In the legacy parameters 0 stands for "not given": a virtualHWVersion of 0 becomes 2, while 4
// stays 4.
uint32_t LegacyOr(uint32_t value, uint32_t byDefault) {
    return value == 0 ? byDefault : value;
}

SparseLegacyHeader MakeLegacyHeader(const DiskLibExtentCreateParam* param) {
    // Dereferenced without a test; the parameter check makes sure that a legacy extent has a
    // legacyMagic and a new one has none.
    const DiskLibLegacyMagic& magic = *param->sparse.legacyMagic;
    SparseLegacyHeader header = {};
    header.magicNumber = SPARSE_LEGACY_MAGIC;
    header.version = 3;
    header.flags = SPARSE_LEGACY_CHECKCAPABLE | SPARSE_LEGACY_BIG | SPARSE_LEGACY_VERSIONED;
    // A root takes its own length here, a child the capacity given in the magic.
    header.numSectors = magic.isRoot ? static_cast<uint32_t>(param->length) : magic.totalCapacity;
    header.grainSize = static_cast<uint32_t>(param->sparse.grainSize);
    header.rootOffset = SparseUtil_LegacyHdrNumSectors();
    header.numRootEntries = static_cast<uint32_t>(SparseUtil_NumGDEsFromEcp(param));
    header.freeSector = static_cast<uint32_t>(SparseUtil_OverHeadSizeInSectorsFromEcp(param));
    // A header describes either a root, with its extent and geometry, or a child, with the name
    // and generation of its parent; the flag tells a reader which of the two was filled in.
    if (magic.isRoot) {
        header.flags |= SPARSE_LEGACY_ROOT;
        header.root = {static_cast<uint32_t>(param->length), 1, 1};
        header.totalCylinders = magic.totalCylinders;
        header.totalHeads = magic.totalHeads;
        header.totalSectors = magic.totalSectors;
    } else {
        SparseSetText(header.child.parentFileName, magic.parentFileName);
        header.child.parentGeneration = magic.parentGeneration;
    }
    header.totalCapacity = magic.totalCapacity;
    header.generation = header.savedGeneration = magic.generation;
    SparseSetText(header.driveType, magic.driveType);
    header.diskNum = magic.diskNum;
    header.numDisks = magic.numDisks;
    header.singleCOWDiskSize = LegacyOr(magic.singleCOWDiskSize, SPARSE_LEGACY_MAX_COW_SIZE);
    header.virtualHWVersion = LegacyOr(magic.virtualHWVersion, 2);
    header.toolsVersion = magic.toolsVersion;
    return header;
}

SparseHeader MakeHeader(const DiskLibExtentCreateParam* param) {
    const bool stream = param->sparse.streamOptimized;
    const bool compressed = param->sparse.compressAlgorithm != COMPRESS_NONE;
    const uint64_t metadata = SparseUtil_GrainMetadataSizeInSectorsFromEcp(param);
    SparseHeader header = {};
    header.magicNumber = SPARSE_MAGIC;
    header.flags = SPARSE_FLAG_LINE_ENDS;
    if (stream) {
        header.flags |= SPARSE_FLAG_MARKERS;
    }
    // The redundant flag is set for files that are neither compressed nor a stream, and then if
    // the option asks for it.
    if (compressed) {
        header.flags |= SPARSE_FLAG_COMPRESSED;
    } else if (!stream && diskLibMiscOptions.sparseRedundantGT) {
        header.flags |= SPARSE_FLAG_REDUNDANT;
    }
    // The version is derived from the flags, so this has to stay behind the last change to them.
    header.version = SparseUtil_CalculateVersionGivenFlags(header.flags);
    header.capacity = param->length;
    header.grainSize = param->sparse.grainSize;
    header.descriptorSize = param->sparse.embeddedDescSize;
    header.descriptorOffset = header.descriptorSize == 0 ? 0 : SparseUtil_HdrNumSectors();
    header.numGTEsPerGT = diskLibMiscOptions.numGTEsPerGT;
    // The offsets mirror the appends in FillNew. If the header took 1 sector, the descriptor 20
    // and an area 100, then firstArea would be 21, rgdOffset 21 and gdOffset 121. A stream has
    // gdOffset at 21 and no rgdOffset.
    const uint64_t firstArea = SparseUtil_HdrNumSectors() + header.descriptorSize;
    header.rgdOffset = stream ? 0 : firstArea;
    header.gdOffset = stream ? firstArea : firstArea + metadata;
    header.overHead = SparseUtil_OverHeadSizeInSectorsFromEcp(param);
    memcpy(header.lineEnds, SPARSE_LINE_ENDS, sizeof header.lineEnds);
    header.compressAlgorithm = static_cast<uint16_t>(param->sparse.compressAlgorithm);
    return header;
}

// One directory with its tables, whose entries are all 0.
DiskLibError AppendArea(NewFile* file, const DiskLibExtentCreateParam* param) {
    // The area begins where the file ends now. The directory entries are computed from this start,
    // so two areas appended one after the other refer each to their own tables.
    const uint64_t start = file->sectors();
    const uint64_t gdSectors = SparseUtil_GDSizeInSectorsFromEcp(param);
    const uint64_t size = SparseUtil_GrainMetadataSizeInSectorsFromEcp(param);
    Log_Level(logDetail, "DISKLIB-SPARSE: Creating GD @%#lx\n", start * sectorSize);
    if (!param->sparse.dynamicAllocGT) {
        Log_Level(logDetail, "DISKLIB-SPARSE: Creating GT @%#lx\n",
                  (start + gdSectors) * sectorSize);
        // What is left of the area after the directory, shared equally among the tables: with 41
        // sectors, 1 of them for the directory, and 10 tables, each table gets 4.
        const uint64_t gtSectors = (size - gdSectors) / SparseUtil_NumGDEsFromEcp(param);
        // The last sector is filled to its end.
        std::vector<uint32_t> entries(gdSectors * sectorSize / sizeof(uint32_t));
        for (size_t i = 0; i < entries.size(); i++) {
            entries[i] = SparseUtil_ComputeGDE(start, gdSectors, gtSectors, i);
        }
        const DiskLibError error = file->Append(entries.data(), gdSectors);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    // Brings the tables into being without writing them out. With dynamicAllocGT the directory
    // wasn't written either, so it too reads as zeros.
    return file->Extend(start + size);
}

DiskLibError FillLegacy(NewFile* file, const DiskLibExtentCreateParam* param) {
    Log_Level(logDetail, "DISKLIB-SPARSE: Creating legacy header @%#lx\n", uint64_t{0});
    const SparseLegacyHeader header = MakeLegacyHeader(param);
    // The header says that the directory starts at SparseUtil_LegacyHdrNumSectors, so the area has
    // to be appended directly behind it.
    DiskLibError error = file->Append(&header, SparseUtil_LegacyHdrNumSectors());
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: Failed to create legacy sparse header: %d\n", error);
        return error;
    }
    error = AppendArea(file, param);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: Failed to create secondary GD: %d\n", error);
    }
    return error;
}

DiskLibError FillNew(NewFile* file, const DiskLibExtentCreateParam* param) {
    const uint32_t algorithm = param->sparse.compressAlgorithm;
    // Tested before anything is written, so an unknown algorithm costs no more than removing an
    // empty file.
    if (algorithm != COMPRESS_NONE && DiskLibGetCompressor(algorithm) == nullptr) {
        Warning("DISKLIB-SPARSE: Unsupported compression algorithm %d.\n", algorithm);
        return DISKLIB_CMPUNSUP;
    }
    Log_Level(logDetail, "DISKLIB-SPARSE:Creating Header @%#lx\n", uint64_t{0});
    const SparseHeader header = MakeHeader(param);
    DiskLibError error = file->Append(&header, SparseUtil_HdrNumSectors());
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: Failed to create sparse header: %d\n", error);
        return error;
    }
    // The space is filled with zeros to its full size, which puts the next append at the firstArea
    // of MakeHeader.
    if (header.descriptorSize != 0) {
        Log_Level(logDetail, "DISKLIB-SPARSE: Creating ED @%#lx\n", file->sectors() * sectorSize);
        const std::vector<char> zeros(header.descriptorSize * sectorSize);
        error = file->Append(zeros.data(), header.descriptorSize);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: Failed to create embedded descriptor: %d\n", error);
            return error;
        }
    }
    // Unless it is a stream, the first round lands at rgdOffset and the second at gdOffset. The
    // names serve the log message alone.
    for (const char* name : {"primary", "secondary"}) {
        error = AppendArea(file, param);
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: Failed to create %s GD: %d\n", name, error);
            return error;
        }
    }
    // A stream ends with a sector of zeros.
    error = file->Extend(header.overHead + (param->sparse.streamOptimized ? 1 : 0));
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: Failed to grow file: %d\n", error);
    }
    return error;
}

}  // namespace

DiskLibError SparseExtentIsCreateParamValid(const DiskLibExtentCreateParam* param) {
    const auto& sparse = param->sparse;
    const bool legacy = sparse.sparseLegacyType == SPARSE_KIND_LEGACY;
    const uint32_t numGTEsPerGT = diskLibMiscOptions.numGTEsPerGT;
    const uint32_t maxGrainSize = legacy ? SPARSE_LEGACY_MAX_GRAIN_SIZE : SPARSE_MAX_GRAIN_SIZE;
    // The order counts. The overhead is computed last, when the grain size and the table size are
    // known to be usable and both length and descriptor size are bounded, so the sum can't wrap. A
    // grain size of 128 passes, 100 fails as no power of two, and 4 is too small; sparseGrains.cpp
    // masks with grainSize - 1 and relies on this. Embedded descriptors are refused for legacy
    // extents, dynamicAllocGT for new ones.
    const bool valid =
        sparse.grainSize >= 8 && sparse.grainSize <= maxGrainSize &&
        std::has_single_bit(sparse.grainSize) && std::has_single_bit(numGTEsPerGT) &&
        numGTEsPerGT <= SPARSE_MAX_GTES_PER_GT &&
        (legacy || sparse.sparseLegacyType == SPARSE_KIND_NEW) &&
        legacy == (sparse.legacyMagic != nullptr) && !(legacy && sparse.embeddedDescSize != 0) &&
        !(!legacy && sparse.dynamicAllocGT) && param->length <= SPARSE_MAX_SECTOR &&
        sparse.embeddedDescSize <= SPARSE_MAX_SECTOR &&
        param->length + SparseUtil_OverHeadSizeInSectorsFromEcp(param) <= SPARSE_MAX_SECTOR;
    return valid ? DISKLIB_SUCCESS : DISKLIB_INVAL;
}

DiskLibError SparseExtentCreateSpaceRequired(const DiskLibExtentCreateParam* param,
                                             DiskLibSpaceReqList** list, bool* supported) {
    // The space list gets the overhead alone, as that is what creation takes up. Whether the size
    // is supported is asked for the fully grown file: an overhead of 128 and a length of 2048
    // sectors make 2176. The answer is in *supported, not in the return value.
    const uint64_t overHead = SparseUtil_OverHeadSizeInSectorsFromEcp(param);
    DiskLibInternal_AddToSpaceReqList(list, param->backingFile, overHead);
    *supported =
        DiskLibSupportsSize(param->backingFile, (overHead + param->length) * sectorSize, true);
    return DISKLIB_SUCCESS;
}

DiskLibError SparseExtentCreate(DiskLibExtentCreateParam* param, CryptoSectorCipherCtx*, uint64_t,
                                DiskLibProgressRecord*) {
    const char* path = param->backingFile;
    DiskLibError error = DiskLibCreateFile(path, param->hintFile, false);
    if (!DiskLibOk(error)) {
        return error;  // above all, the file may be somebody else's
    }
    NewFile file(path);
    error = file.Open();
    if (DiskLibOk(error)) {
        error = param->sparse.sparseLegacyType == SPARSE_KIND_LEGACY ? FillLegacy(&file, param)
                                                                     : FillNew(&file, param);
        // Finish runs after a failed fill too, to close the descriptor, but the earlier error is
        // the one returned.
        const DiskLibError finished = file.Finish();
        error = DiskLibOk(error) ? finished : error;
    } else {
        Log("DISKLIB-SPARSE: failed to open backing file \"%s\" (%d)\n", path, error);
    }
    if (DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: creation of sparse disk \"%s\" successful.\n", path);
        return error;
    }
    // Reached just for a file that this call has made. A failure to unlink is logged and doesn't
    // replace the error that led here.
    const ObjLibError unlinked = ObjLib_Unlink(path, 0, nullptr);
    if (unlinked != OBJLIB_SUCCESS) {
        Log("DISKLIB-SPARSE: Failed to unlink '%s': %s\n", path, ObjLib_Err2String(unlinked));
    }
    return error;
}
