// Opening, checking and closing hosted sparse extents.
#include <fcntl.h>
#include <string.h>

#include <algorithm>
#include <bit>
#include <chrono>

#include "base/byteReader.h"
#include "base/hostType.h"
#include "disk/diskLib.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibSizeInt.h"
#include "extent/extentInterfacesInt.h"
#include "extent/legacyChecker.h"
#include "extent/seSparseFormatInt.h"
#include "extent/sparseChecker.h"
#include "extent/sparseCompressionInt.h"
#include "extent/sparseInt.h"
#include "io/fileIO.h"
#include "platform/cryptoSector.h"

namespace {

// Being 64 bits wide, this makes a product such as a sector number times the size a 64-bit byte
// offset, also where the other factor is narrower.
constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

// What went wrong, and how to tell it in the log.
struct Failure {
    // Whether something failed is read from the reason, not from this field. A result with an
    // error code but no reason would count as success, so each failing return fills in both.
    DiskLibError error = DISKLIB_SUCCESS;
    const char* reason = nullptr;

    explicit operator bool() const {
        return reason != nullptr;
    }
};

// Callers of the check see this as a bare `void*`. The flag records which checker made the inner
// results, because repair and free have to hand them back to that same checker.
struct CheckOutcome {
    bool legacy;
    void* results;  // of the checker that fits
};

// Zero has no bit set and fails here, so the divisions and bit counts in MakeLayout never see it.
// With a minimum of 8, the values 8 and 128 pass if the maximum allows them, while 4 and 24 do
// not.
bool IsPowerOfTwo(uint64_t value, uint64_t minimum, uint64_t maximum) {
    return std::has_single_bit(value) && value >= minimum && value <= maximum;
}

// A manager named by the caller wins over the direct one, and the direct one is used only if the
// flag asks for it and one is configured. If the chosen manager fails, whatever the error, the
// default gets one more try and its result is what counts.
ObjLibError OpenFile(const ExtentOpenParams* params, const char* path, const char* directory,
                     ObjHandle* handle) {
    const DiskLibOpenFlags flags = params->openFlags;
    const DiskLibMiscOptions& options = diskLibMiscOptions;
    const bool direct = (flags & OPEN_DIRECT) != 0 && options.aioMgrDirectName != nullptr;
    ObjOpenParams open = {
        .objectID = path,
        .openFlags = (DiskLibFlagsToObjFlags(flags) & ~OBJ_OPEN_NO_IO) | FILEIO_OPEN_ACCESS_READ,
        .openAction = FILEIO_OPEN,
        .lockRetries = (flags & OPEN_NO_LOCK_RETRY) != 0 ? 0 : options.lockRetries,
        .ioManager = params->ioMgrName != nullptr ? params->ioMgrName
                     : direct                     ? options.aioMgrDirectName
                                                  : options.aioMgrName,
        .basePath = directory,
        .keyRing = nullptr,
        .objClass = OBJ_CLASS_VDISK,
    };
    const ObjLibError error = ObjLib_Open(&open, handle);
    if (error == OBJLIB_SUCCESS || strcmp(open.ioManager, options.aioMgrName) == 0) {
        return error;
    }
    Log("DISKLIB-SPARSE: Opening unbuffered failed; trying Simple.\n");
    open.ioManager = options.aioMgrName;
    return ObjLib_Open(&open, handle);
}

// On success exactly one of `header` and `legacy` is set, and the rest of the code tells the two
// formats apart by testing these pointers. The newer format is tried first. Only when its magic
// number does not match is the file examined as a legacy one.
DiskLibError LoadHeader(SparseExtent* extent) {
    extent->header = std::make_unique<SparseHeader>();
    const DiskLibError error =
        SparseUtil_RWBlock(extent->handle, sizeof(SparseHeader), false, extent->header.get(), 0);
    if (!DiskLibOk(error) || extent->header->magicNumber == SPARSE_MAGIC) {
        return error;
    }
    // The constant is cut to its low 32 bits because only that much is held in the header's field.
    // Testing it here gives such files a "not supported" error instead of "invalid disk".
    if (extent->header->magicNumber == static_cast<uint32_t>(SESPARSE_CONST_MAGIC)) {
        Log("DISKLIB-SPARSE: Only the hypervisor's kernel reads space-efficient files.\n");
        return DISKLIB_NOTSUPPORTED;
    }
    // This has to be null before the legacy header is loaded, since a header left behind would
    // make CheckVersion and MakeLayout treat the file as the newer format.
    extent->header = nullptr;
    if (!SparseExtentIsLegacyExtent(extent->handle, nullptr, nullptr)) {
        return DISKLIB_INVALIDDISK;
    }
    extent->legacy = std::make_unique<SparseLegacyHeader>();
    return SparseUtil_RWBlock(extent->handle, sizeof(SparseLegacyHeader), false,
                              extent->legacy.get(), 0);
}

// Incompatible flags have a meaning only at the highest supported version. There an unknown one
// refuses the file; in older versions they are cleared and the file is accepted. A version above
// the maximum is refused before any flag is considered.
Failure CheckVersion(SparseExtent* extent) {
    SparseHeader* header = extent->header.get();
    const uint32_t incompatible = header->flags & SPARSE_INCOMPATIBLE_FLAGS;
    if (header->version > SPARSE_MAX_VERSION) {
        return {DISKLIB_UNSUPPORTEDDISKVERSION, "Unsupported file header version."};
    }
    if (header->version == SPARSE_MAX_VERSION) {
        return (incompatible & ~SPARSE_KNOWN_INCOMPATIBLE_FLAGS) != 0
                   ? Failure{DISKLIB_UNSUPPORTEDFEATURE, "Unsupported incompatible flags."}
                   : Failure{};
    }
    if (incompatible != 0) {
        Warning(
            "DISKLIB-SPARSE: Dropping incompatible flags from disk whose version pre-dates "
            "incompatible flags.\n");
        header->flags &= ~SPARSE_INCOMPATIBLE_FLAGS;
        // The correction is made in memory only. It reaches the file when a writable extent is
        // closed and SparseExtentFinishFile finds the header dirty.
        extent->headerDirty = true;
    }
    return {};
}

// Everything later trusts the layout, so every field of the header that goes into it is checked.
bool MakeLayout(SparseExtent* extent, uint64_t fileSectors) {
    SparseLayout& layout = extent->layout;
    if (const SparseHeader* header = extent->header.get()) {
        if (!IsPowerOfTwo(header->grainSize, 8, SPARSE_MAX_GRAIN_SIZE) ||
            !IsPowerOfTwo(header->numGTEsPerGT, 1, SPARSE_MAX_GTES_PER_GT) ||
            header->capacity > SPARSE_MAX_SECTOR) {
            return false;
        }
        layout.grainSize = header->grainSize;
        layout.numGTEsPerGT = header->numGTEsPerGT;
        // One directory entry covers a full table of grains, and a partly used last table still
        // needs an entry, so the division rounds up. With grains of 128 sectors and 512 entries
        // per table, coverage is 65536 sectors; a capacity of 100000 then gives (100000 + 65535) /
        // 65536 = 2 entries.
        const uint64_t coverage = layout.grainSize * layout.numGTEsPerGT;
        layout.numGDEs = static_cast<uint32_t>((header->capacity + coverage - 1) / coverage);
        layout.gdOffset = header->gdOffset;
        layout.rgdOffset = header->rgdOffset;
        layout.overHead = header->overHead;
    } else {
        const SparseLegacyHeader* legacy = extent->legacy.get();
        // The legacy header does not tell the number of entries per table, so it follows from the
        // kind: 4096 or 512. The smallest allowed grain depends on the kind too, which is why
        // `isGarn` must be settled before this runs.
        if (!IsPowerOfTwo(legacy->grainSize, extent->isGarn ? 1 : 8, SPARSE_MAX_GRAIN_SIZE)) {
            return false;
        }
        layout.grainSize = legacy->grainSize;
        layout.numGTEsPerGT = extent->isGarn ? 4096 : 512;
        layout.numGDEs = legacy->numRootEntries;
        layout.gdOffset = legacy->rootOffset;
        layout.rgdOffset = 0;
    }
    // Both values were found to be powers of two, so shifts can replace divisions: a grain of 128
    // sectors gives 7 and 512 entries give 9. One directory entry then covers 1 << (7 + 9) = 65536
    // sectors.
    layout.grainShift = static_cast<uint32_t>(std::countr_zero(layout.grainSize));
    layout.tableShift = static_cast<uint32_t>(std::countr_zero(layout.numGTEsPerGT));
    layout.gtSectors = SparseUtil_GTSizeInSectors(layout.numGTEsPerGT);
    layout.gdSectors = SparseUtil_GTSizeInSectors(layout.numGDEs);
    // A legacy header has no field for the overhead, so it is taken to end right behind the
    // directory. This has to wait until `gdSectors` is known.
    if (extent->legacy != nullptr) {
        layout.overHead = layout.gdOffset + layout.gdSectors;
    }
    // Sector 0 holds the header, so a directory offset of 0 cannot be right. The second directory
    // may have offset 0, which InitMetadata takes to mean that there is none.
    return layout.gdOffset != 0 && LiesWithin(layout.gdOffset, layout.gdSectors, fileSectors) &&
           LiesWithin(layout.rgdOffset, layout.gdSectors, fileSectors);
}

// A file that was written as a stream has the header with the place of the directory at its end.
Failure LoadFooter(SparseExtent* extent, uint64_t fileSize) {
    const Failure failure = {DISKLIB_INVALIDDISK, "Unable to read footer."};
    const uint64_t fromEnd = 2 * sectorSize;
    SparseHeader* header = extent->header.get();
    if (fileSize < fromEnd ||
        !DiskLibOk(SparseUtil_RWBlock(extent->handle, sizeof *header, false, header,
                                      fileSize - fromEnd)) ||
        header->magicNumber != SPARSE_MAGIC || header->gdOffset == SPARSE_IN_FOOTER) {
        return failure;
    }
    // The header at the start of the file still has the placeholder for the directory. Marking it
    // dirty lets a writable close write out the real offset.
    extent->headerDirty = true;
    return CheckVersion(extent);
}

// Without the end-of-stream marker the last sector belongs to a grain.
DiskLibError FindMarker(SparseExtent* extent) {
    char sector[sectorSize];
    const DiskLibError error = SparseUtil_RWBlock(extent->handle, sizeof sector, false, sector,
                                                  (extent->endOfFile - 1) * sectorSize);
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool found =
        std::all_of(std::begin(sector), std::end(sector), [](char byte) { return byte == 0; });
    extent->markerDue = !found;
    extent->endOfFile -= found ? 1 : 0;
    return DISKLIB_SUCCESS;
}

// The first cast widens the whole product of cylinders, heads and sectors to 64 bits. For a file
// of a set, the capacity is what remains of the disk behind `startSector`, but no more than one
// file may hold. With a total of 10000000, a limit of 4000000 and a start of 8000000 it is
// 2000000; a start beyond the total gives 0 rather than wrapping around.
uint64_t LegacyCapacity(const SparseLegacyHeader& header, uint64_t startSector) {
    const bool root = (header.flags & SPARSE_LEGACY_ROOT) != 0;
    if ((header.flags & SPARSE_LEGACY_BIG) == 0) {
        return root ? uint64_t{header.root.cylinders} * header.root.heads * header.root.sectors
                    : header.numSectors;
    }
    const uint64_t total =
        root ? header.totalCapacity : std::max<uint32_t>(header.numSectors, header.totalCapacity);
    return std::min<uint64_t>(header.singleCOWDiskSize, total - std::min(total, startSector));
}

// Whether some of the file's metadata is worth a look before anything relies on it.
Failure CheckOnOpen(SparseExtent* extent) {
    const bool legacy = extent->legacy != nullptr;
    const bool unclean = !legacy && extent->header->uncleanShutdown != 0;
    const bool full = diskLibMiscOptions.sparseCheckOnClose || unclean;
    if (!full && !legacy && !extent->Writable()) {
        return {};
    }
    DiskLibCheckResults summary = {};
    void* results = nullptr;
    const DiskLibError error = SparseExtentCheckInternal(extent, !full, &summary, &results);
    if (!DiskLibOk(error)) {
        return {error, full ? "Failed trying to check disk for errors (regular check)."
                            : "Failed trying to check disk for errors (quick check)."};
    }
    // The checker hands out results only if it found something, so the pointer alone tells of
    // damage and its contents can be freed at once.
    const bool damaged = results != nullptr;
    SparseExtentCheckResultsFree(results);
    if (legacy && extent->Writable()) {
        SparseLegacyHeader* header = extent->legacy.get();
        const bool marked = (header->flags & SPARSE_LEGACY_INCONSISTENT) != 0;
        // The header is rewritten only if its record differs from the finding. For a generation of
        // 7, a consistent file gets a saved generation of 7 and a damaged one gets 8, so after
        // damage the two differ and the flag is set as well. Failing to write this is only logged
        // and does not change the result of the open.
        if (damaged || marked || header->savedGeneration != header->generation) {
            header->flags = damaged ? header->flags | SPARSE_LEGACY_INCONSISTENT
                                    : header->flags & ~SPARSE_LEGACY_INCONSISTENT;
            header->savedGeneration = header->generation + (damaged ? 1 : 0);
            if (!DiskLibOk(SparseUtil_WriteHeader(extent))) {
                Log("DISKLIB-SPARSE: Failed to write header to update consistency info\n");
            }
        }
    }
    return damaged ? Failure{DISKLIB_NEEDSREPAIR, "Disk needs repair."} : Failure{};
}

// Makes the second copy of the tables, or clears it, and has the header say so.
DiskLibError ToggleRedundant(SparseExtent* extent, bool enable) {
    const SparseLayout& layout = extent->layout;
    const char* path = extent->path.c_str();
    Log("DISKLIB-SPARSE: \"%s\" : %s redundant metadata\n", path,
        enable ? "Enabling" : "Disabling");
    SparseUtil_SetUnclean(extent);
    // The buffer starts out as zeros. When disabling, nothing is read into it, and these zeros are
    // what clears each table of the second copy. If a table takes 4 sectors, the buffer has 4 *
    // 512 / 4 = 512 entries.
    std::vector<uint32_t> table(layout.gtSectors * sectorSize / sizeof(uint32_t));
    for (uint32_t i = 0; i < layout.numGDEs; i++) {
        if (enable) {
            const DiskLibError error =
                SparseUtil_RWGT(extent, false, GDCacheGetGDE(extent->gd, i), 1, table.data());
            if (!DiskLibOk(error)) {
                Log("DISKLIB-SPARSE: \"%s\" : toggle grain MD failed to read GT #%d (%d)\n", path,
                    i, error);
                return error;
            }
        }
        const DiskLibError error =
            SparseUtil_RWGT(extent, true, GDCacheGetRGDE(extent, i), 1, table.data());
        if (!DiskLibOk(error)) {
            Log("DISKLIB-SPARSE: \"%s\" : toggle grain MD failed to write RGT #%d (%d)\n", path, i,
                error);
            return error;
        }
    }
    extent->header->flags ^= SPARSE_FLAG_REDUNDANT;
    const DiskLibError error = SparseUtil_WriteHeader(extent);
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : ToggleRedundant failed to write header\n", path);
    }
    return error;
}

// Caches made before a failure are left in the extent, since the caller's Release frees whichever
// are set. `reason` is set ahead of each step so that the log names the one that failed.
DiskLibError InitMetadata(SparseExtent* extent) {
    const char* reason = "Failed to initialize GD cache.";
    DiskLibError error = GDCacheInit(extent, &extent->gd);
    if (DiskLibOk(error)) {
        reason = "Failed to initialize GT cache.";
        error = GTCacheInit(extent->layout.numGDEs,
                            static_cast<uint32_t>(extent->layout.gtSectors * sectorSize),
                            &extent->visitors, &extent->gt);
    }
    if (!DiskLibOk(error)) {
        Log("DISKLIB-SPARSE: \"%s\" : Grain MD init failed : %s\n", extent->path.c_str(), reason);
        return error;
    }
    SparseExtentInitTables(extent);
    SparseExtentSetWritePolicy(extent, diskLibMiscOptions.sparseHintNormal);
    const bool redundant = diskLibMiscOptions.sparseRedundantGT;
    // The second copy is brought in line with the configured setting only where this can be done:
    // the header is of the newer kind, the extent is writable, space for a second directory exists
    // and the file is not one with markers.
    if (extent->header != nullptr && extent->Writable() && extent->layout.rgdOffset != 0 &&
        !extent->HasFlag(SPARSE_FLAG_MARKERS) &&
        extent->HasFlag(SPARSE_FLAG_REDUNDANT) != redundant) {
        error = ToggleRedundant(extent, redundant);
    }
    return error;
}

// A file that is open tells quickly that it may grow so far. Its path tells whether it may not.
bool SupportsSize(const SparseExtent* extent, uint64_t bytes) {
    const bool isFile = extent->plain != nullptr && !HostType_OSIsMlb();
    const FileIODescriptor file =
        FileIO_CreateFDPosix(isFile ? ObjLib_GetPosixFD(extent->handle) : -1, O_RDWR);
    return (isFile && FileIO_SupportsFileSize(&file, bytes)) ||
           DiskLibSupportsSize(extent->path.c_str(), bytes, false);
}

// Fills in an extent whose file is open.
Failure Load(SparseExtent* extent) {
    const ExtentOpenParams& params = extent->params;
    DiskLibError error = LoadHeader(extent);
    if (!DiskLibOk(error)) {
        return {error, "Failed to load header."};
    }
    // The extent line alone does not decide this. A file with a header of the newer kind loses the
    // mark, so later code may use `legacy` wherever `isGarn` is set.
    extent->isGarn &= extent->legacy != nullptr;
    uint64_t fileSize;
    const ObjLibError objError = ObjLib_GetSize(extent->handle, &fileSize);
    if (objError != OBJLIB_SUCCESS) {
        return {DiskLib_MakeErrorFromObj(objError), "Failed to determine file size."};
    }
    extent->fileSize = fileSize;
    // `endOfFile` counts whole sectors only, while `touchedEnd` includes a partial one at the end:
    // a file of 1300 bytes gives 2 and 3.
    extent->endOfFile = fileSize / sectorSize;
    extent->touchedEnd = (fileSize + sectorSize - 1) / sectorSize;
    if (extent->header != nullptr) {
        if (const Failure failure = CheckVersion(extent)) {
            return failure;
        }
        if (extent->HasFlag(SPARSE_FLAG_MARKERS) && extent->header->gdOffset == SPARSE_IN_FOOTER) {
            if (const Failure failure = LoadFooter(extent, fileSize)) {
                return failure;
            }
        }
    }
    if (!MakeLayout(extent, extent->endOfFile)) {
        return {DISKLIB_NEEDSREPAIR, "Failed to check header."};
    }
    if (extent->HasFlag(SPARSE_FLAG_MARKERS)) {
        error = FindMarker(extent);
        if (!DiskLibOk(error)) {
            return {error, "Failed to read the end of the file."};
        }
    }
    if (extent->HasFlag(SPARSE_FLAG_COMPRESSED) && extent->header->compressAlgorithm != 0) {
        extent->compressor = DiskLibGetCompressor(extent->header->compressAlgorithm);
        if (extent->compressor == nullptr) {
            Log("DISKLIB-SPARSE: \"%s\" : unknown compression algorithm %d.\n",
                extent->path.c_str(), extent->header->compressAlgorithm);
            return {DISKLIB_CMPUNSUP, "Unknown compression algorithm."};
        }
    }
    const SparseLayout& layout = extent->layout;
    // A size of 0 means that the caller leaves it to the file. `params` refers to the extent's own
    // copy, so the size stored here is the one that the tests below see.
    if (params.size == 0) {
        extent->params.size = extent->header != nullptr
                                  ? extent->header->capacity
                                  : LegacyCapacity(*extent->legacy, params.startSector);
    }
    // The tables must be able to map the whole size. Two directory entries with shifts of 7 and 9
    // reach 2 << 16 = 131072 sectors, so a larger size is refused.
    if (params.size > uint64_t{layout.numGDEs} << (layout.grainShift + layout.tableShift)) {
        return {DISKLIB_INVALIDDISK, "The file is too small for its part of the disk."};
    }
    // Such an extent gets neither a check nor caches. Its `gt` stays null, which is how
    // SparseExtentClose knows that there is nothing to flush or finish.
    if ((params.openFlags & OPEN_NOIO) != 0) {
        return {};
    }
    // A writable file may still grow until every grain is allocated, so it is judged by its full
    // size with metadata. A read-only one has to be supported only at its present size.
    const uint64_t fullSize =
        extent->Writable()
            ? (params.size + SparseUtil_OverHeadSizeInSectorsFromExtent(extent)) * sectorSize
            : fileSize;
    if (diskLibMiscOptions.checkFileSizeSupport && !SupportsSize(extent, fullSize)) {
        return {DiskLib_MakeError(DISKLIB_FILEIO, FILEIO_FILE_TOO_LARGE),
                "Underlying file system does not support files that large."};
    }
    if (const Failure failure = CheckOnOpen(extent)) {
        return failure;
    }
    if (extent->isGarn && extent->Writable()) {
        extent->endOfFile = extent->legacy->freeSector;  // was found to lie behind all grains
    }
    // This comes after the legacy free sector may have replaced `endOfFile`, so that both start
    // from the same value.
    extent->syncedEnd = extent->endOfFile;
    error = InitMetadata(extent);
    return DiskLibOk(error) ? Failure{} : Failure{error, "Failed to init meta data cache."};
}

// Closes the file and frees everything; work that is still on its way holds on to the record alone.
DiskLibError Release(SparseExtent* extent) {
    // The number is copied because ObjLib_Close is given the address of the field, and the log
    // still needs the old value.
    const ObjHandle handle = extent->handle;
    const ObjLibError error = handle == 0 ? OBJLIB_SUCCESS : ObjLib_Close(&extent->handle);
    if (error != OBJLIB_SUCCESS) {
        Log("DISKLIB-SPARSE:%s: Failed to close objhandle %d: %s (%lu)\n", "SparseExtentClose",
            handle, ObjLib_Err2String(error), error);
    }
    // The extent owns itself through this pointer, and moving it out ends that. The local keeps
    // the record alive until this function returns; a caller that needs it longer must hold a
    // reference of its own.
    const std::shared_ptr<SparseExtent> self = std::move(extent->self);
    {
        const std::lock_guard lock(extent->lock);
        SparseExtentFreeTables(extent);
        if (extent->gt != nullptr) {
            GTCacheExit(extent->gt);
            extent->gt = nullptr;
        }
        if (extent->gd != nullptr) {
            GDCacheExit(extent->gd);
            extent->gd = nullptr;
        }
    }
    CryptoSector_CipherCtxRelease(extent->cipher);
    extent->cipher = nullptr;
    return DiskLib_MakeErrorFromObj(error);
}

}  // namespace

// `*extent` is set only on success. Until the file is open there is nothing to undo; after that, a
// failure goes through Release. The extent returned is a plain pointer that stays valid until
// SparseExtentClose.
DiskLibError SparseExtentOpen(const ExtentOpenParams* params, const char* text,
                              const char* directory, CryptoSectorCipherCtx* cipher,
                              Extent** extent) {
    // The path is what lies between the first and the last quote, so a quote inside the name is
    // kept: `"a"b"` gives `a"b`. Both searches give the same pointer if there is no quote or just
    // one, and a single comparison covers both cases.
    const char* first = text == nullptr ? nullptr : strchr(text, '"');
    const char* last = first == nullptr ? nullptr : strrchr(text, '"');
    if (last == first) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to %s (%d): %s\n", text == nullptr ? "" : text,
            "parse", DISKLIB_INVALIDDISK,
            first == nullptr ? "Failed to parse first quote in extent line."
                             : "Failed to parse last quote in extent line.");
        return DISKLIB_INVALIDDISK;
    }
    std::string path(first + 1, last);
    if (path[0] != '/' && directory != nullptr && directory[0] != '\0' &&
        ObjLib_IsFile(path.c_str())) {
        path = std::string(directory) + "/" + path;
    }
    const auto Fail = [&](const Failure& failure) {
        Log("DISKLIB-SPARSE: \"%s\" : failed to %s (%d): %s\n", path.c_str(), "open", failure.error,
            failure.reason);
        return failure.error;
    };
    ObjHandle handle = 0;
    const ObjLibError error = OpenFile(params, path.c_str(), directory, &handle);
    if (error != OBJLIB_SUCCESS) {
        DiskLibSetLastBrokenFile(path.c_str());
        return Fail({DiskLib_MakeErrorFromObj(error), "ObjLib_Open failed"});
    }

    const auto sparse = std::make_shared<SparseExtent>();
    // This cycle keeps the extent alive once the local pointer is gone, as the caller gets only a
    // raw one. Release breaks it.
    sparse->self = sparse;
    sparse->interface = &sparseExtentInterface;
    sparse->params = *params;
    if (params->ioMgrName != nullptr) {
        sparse->ioManager = params->ioMgrName;
        // Copying the parameters copies only the pointer to the name. It is redirected to the
        // extent's own string, so `ioManager` must not be changed while `params` is in use.
        sparse->params.ioMgrName = sparse->ioManager.c_str();
    }
    sparse->path = path;
    sparse->directory = directory == nullptr ? "" : directory;
    sparse->handle = handle;
    sparse->Opened();
    sparse->cipher = CryptoSector_CipherCtxGrab(cipher);
    sparse->isGarn = strcmp(last + 1, "garnSparse") == 0;
    if (const Failure failure = Load(sparse.get())) {
        Release(sparse.get());
        return Fail(failure);
    }
    *extent = sparse.get();
    return DISKLIB_SUCCESS;
}

// Each step depends on the one before: the marker, the cut, the sync, and the header last. An
// early return leaves the flags of the unfinished steps set and the header still marked unclean.
DiskLibError SparseExtentFinishFile(SparseExtent* extent) {
    DiskLibError error = DISKLIB_SUCCESS;
    uint64_t end = extent->endOfFile;
    if (extent->markerDue) {
        char zeros[sectorSize] = {};
        // `endOfFile` itself does not move, as the marker is not counted as data. With an end of
        // 1000 the zeros go to byte 512000, and a cut that is due then leaves 1001 sectors.
        error = SparseUtil_RWBlock(extent->handle, sizeof zeros, true, zeros, end * sectorSize);
        if (DiskLibOk(error)) {
            end++;
        } else {
            Warning("DISKLIB-SPARSE: Failed to write EOS marker: %s (%d).\n",
                    DiskLib_Err2String(error), error);
            // Only a full disk is tolerated. The file is then cut at the end of its data, which
            // removes whatever part of the marker was written, and the result of the cut replaces
            // this error.
            if (error != DISKLIB_NOSPACE && error != DiskLib_MakeErrorFromSystem(ENOSPC)) {
                return error;
            }
            extent->cutDue = true;  // all data is there: it reads as well without the marker
        }
    }
    if (extent->cutDue) {
        error = DiskLib_MakeErrorFromObj(ObjLib_Truncate(extent->handle, end * sectorSize, 0));
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    extent->markerDue = extent->cutDue = false;
    if (extent->header != nullptr && extent->header->uncleanShutdown != 0) {
        // Whoever finds the clean mark relies on all the rest.
        error = DiskLib_MakeErrorFromObj(ObjLib_Sync(extent->handle));
        if (!DiskLibOk(error)) {
            return error;
        }
        extent->header->uncleanShutdown = 0;
        extent->headerDirty = true;
    }
    if (extent->headerDirty) {
        if (extent->isGarn) {
            // The next writable open takes its end of file from this field, so it has to be
            // current before the header is written.
            extent->legacy->freeSector = static_cast<uint32_t>(extent->endOfFile);
        }
        error = SparseUtil_WriteHeader(extent);
        if (!DiskLibOk(error)) {
            Warning("DISKLIB-SPARSE: Failed to write out header: %s (%d).\n",
                    DiskLib_Err2String(error), error);
        }
    }
    return error;
}

// The flush and the wait come first, so that no table change is under way when the file is
// finished. Whatever fails, the extent is released and must not be used again; the first error is
// the one returned.
DiskLibError SparseExtentClose(Extent* base) {
    SparseExtent* extent = SparseOf(base);
    // Release gives up the extent's reference to itself, and the log line after it still reads the
    // path. This reference keeps the record alive until then.
    const std::shared_ptr<SparseExtent> keep = extent->self;
    DiskLibError error = DISKLIB_SUCCESS;
    if (extent->gt != nullptr && extent->handle != 0) {
        error = SparseExtentFlushTableChanges(extent, true);
        while (SparseExtentAwaitChange(extent)) {
        }
        // After a failed flush the file is not finished, so an unclean mark in its header stays
        // and leads to a full check at the next open that does I/O.
        if (DiskLibOk(error) && extent->Writable()) {
            error = SparseExtentFinishFile(extent);
        }
        if (extent->Writable() || diskLibMiscOptions.sparseCheckOnClose) {
            DiskLibCheckResults summary = {};
            void* results = nullptr;
            const DiskLibError checked = SparseExtentCheckInternal(
                extent, !diskLibMiscOptions.sparseCheckOnClose, &summary, &results);
            // Findings do not change the result of closing; only a check that could not be carried
            // out does.
            SparseExtentCheckResultsFree(results);
            if (!DiskLibOk(checked)) {
                Log("Failed trying to check disk for errors on close.\n");
                error = DiskLibOk(error) ? checked : error;
            }
        }
    }
    const DiskLibError closed = Release(extent);
    Log_Level(logDetail, "DISKLIB-SPARSE: \"%s\" : closed.\n", extent->path.c_str());
    return DiskLibOk(error) ? closed : error;
}

// `quick` matters only for the newer format, as the legacy checker has no such mode. `*results`
// becomes null if the checker handed out nothing; otherwise the caller owns it and must pass it to
// SparseExtentCheckResultsFree.
DiskLibError SparseExtentCheckInternal(SparseExtent* extent, bool quick,
                                       DiskLibCheckResults* summary, void** results) {
    const auto start = std::chrono::steady_clock::now();
    const bool legacy = extent->legacy != nullptr;
    DiskLibError error;
    void* found = nullptr;
    if (legacy) {
        LegacyCheckerResults* outcome = nullptr;
        error = LegacyChecker_Check(extent, summary, &outcome);
        found = outcome;
    } else {
        SparseCheckerResults* outcome = nullptr;
        error = SparseChecker_Check(extent, quick, summary, &outcome);
        found = outcome;
    }
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now() - start);
    Log_Level(logDetail, "DISKLIB-SPARSE: %s: %s %sChecker_Check took %lu ms to complete\n",
              __func__, quick ? "quick" : "full", legacy ? "Legacy" : "Sparse",
              static_cast<uint64_t>(took.count()));
    *results = found == nullptr ? nullptr : new CheckOutcome{legacy, found};
    return error;
}

DiskLibError SparseExtentCheck(Extent* extent, DiskLibCheckResults* summary, void** results) {
    const SparseVisit visit(extent);
    SparseExtent* sparse = SparseOf(extent);
    // Changes held in memory must reach the file before it is checked, or the check would judge
    // outdated tables. If the flush fails, no check is made and `summary` and `results` are left
    // untouched.
    const DiskLibError error = SparseExtentFlushTableChanges(sparse, true);
    return DiskLibOk(error) ? SparseExtentCheckInternal(sparse, false, summary, results) : error;
}

// `results` must not be null and must come from a check of this same extent. It is not freed here,
// so the caller still has to do that.
DiskLibError SparseExtentRepair(Extent* extent, void* results) {
    const auto* outcome = static_cast<CheckOutcome*>(results);
    return outcome->legacy
               ? LegacyChecker_Repair(SparseOf(extent),
                                      static_cast<LegacyCheckerResults*>(outcome->results))
               : SparseChecker_Repair(SparseOf(extent),
                                      static_cast<SparseCheckerResults*>(outcome->results));
}

void SparseExtentCheckResultsFree(void* results) {
    // Null is allowed, as that is what a check without findings gives. The pointer owns only the
    // wrapper, so the inner results go back to their own checker before it is deleted on return.
    const std::unique_ptr<CheckOutcome> outcome(static_cast<CheckOutcome*>(results));
    if (outcome == nullptr) {
        return;
    }
    if (outcome->legacy) {
        LegacyChecker_CheckResultsFree(static_cast<LegacyCheckerResults*>(outcome->results));
    } else {
        SparseChecker_CheckResultsFree(static_cast<SparseCheckerResults*>(outcome->results));
    }
}
