// Opening digests, and what describes their hashes: the header and the two bitmaps.
//
// A digest belongs to a disk as it is, which is told by its content ID. One that doesn't fit starts
// anew when the disk is opened for writing: a base disk's without any hash, a child's with those of
// its parent that still hold.
#include <algorithm>
#include <memory>

#include "base/owned.h"
#include "companion/digestInt.h"
#include "companion/diskLibDigest.h"
#include "disk/descriptorInt.h"
#include "disk/digestsInt.h"
#include "disk/diskChainInt.h"
#include "disk/diskHandleInt.h"
#include "disk/diskLibIdentityInt.h"
#include "object/objLib.h"

namespace {

// Both flags together put off reading the header until DigestLib_InitAsMultiWriter. OPEN_NOFILTERS
// alone makes DigestLib_FileOpen succeed without opening a digest, and OPEN_MULTIWRITER alone
// doesn't delay anything.
constexpr DiskLibOpenFlags delayedOpen = OPEN_NOFILTERS | OPEN_MULTIWRITER;
// When it is set, Reinitialise leaves a header that doesn't fit as it is and still reports
// success.
constexpr uint32_t keepsHeader = 0x2;  // of an open request's linkFlags

bool ReadsHeader(DiskLibOpenFlags flags) {
    return (flags & OPEN_NOIO) == 0 && (flags & delayedOpen) != delayedOpen;
}

const char* Text(DiskLibError error) {
    return DiskLib_Err2String(error);
}

// Virtual volumes belong to a virtual machine: those of a digest to that of the data.
void DigestLibUpdateVmIdForPloxChain(const std::string& digestPath, DiskLibHandle dataDisk) {
    // The walk follows hints from file to file, and hints that form a ring would never end. After
    // 256 digests it stops.
    constexpr int longestChain = 256;
    ChainInfo* record = nullptr;
    if (!DiskLibOk(DiskChainGetInfo(dataDisk->chain, &record))) {
        return;
    }
    const OwnedChainInfo chain(record);
    const std::vector<ExtentInfo*>& extents = chain->links.front()->extents;
    // Points into the record that chain owns, so chain has to live until the loop is done.
    const char* dataID = !extents.empty() ? extents.front()->fileName : nullptr;
    if (dataID == nullptr || !ObjLib_IsPlox(dataID)) {
        return;
    }
    std::string path = digestPath;
    bool goesOn = true;
    for (int i = 0; i < longestChain && goesOn; i++) {
        DiskLibHandle digest = nullptr;
        OwnedDiskLibInfo info;
        // A digest that doesn't open ends the walk, since the way to its parent is then unknown.
        // An ID that can't be updated is only logged, and the walk goes on. The caller isn't told
        // of either, so its opening of the digest continues.
        const DiskLibError error = DigestOpenDisk(path.c_str(), OPEN_NOIO, 0, &digest, &info);
        if (!DiskLibOk(error)) {
            DIGEST_LOG(logError, "could not get disk info for digest: %s %s (%d).", path.c_str(),
                       Text(error), error);
            return;
        }
        char* text = nullptr;
        DiskLib_GetObjectIdByLinkOffset(digest, 0, &text);
        const Owned<char> digestID(text);
        DiskLib_Close(digest);
        const ObjLibError objError =
            digestID != nullptr ? ObjLib_UpdateVmId(dataID, digestID.get()) : OBJLIB_INVALID;
        if (objError != OBJLIB_SUCCESS) {
            DIGEST_LOG(logError, "Failed to update VM ID for object: %s err: %s", path.c_str(),
                       ObjLib_Err2String(objError));
        }
        text = nullptr;
        // The walk ends at a native linked clone or where the hints lead to no parent. The path is
        // copied into the string before the text it came from is freed at the end of the turn.
        goesOn = !info->isNativeLinkedClone &&
                 DiskLibOk(DiskLibGetParentPath(path.c_str(), info->parentFileNameHint,
                                                info->nativeParentHint, &text)) &&
                 text != nullptr;
        const Owned<char> parent(text);
        path = goesOn ? parent.get() : "";
    }
}

DigestLibError OpenDigest(DigestLibFile* digest) {
    const char* path = digest->digestPath.c_str();
    OwnedDiskLibInfo info;
    const DiskLibError error = DigestOpenDisk(path, digest->digestOpenFlags, digest->linkFlags,
                                              &digest->digestDisk, &info);
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not open digest disk '%s': %s (%d).", path, Text(error), error);
        return DIGESTLIB_DISKLIB;
    }
    digest->digestCapacity = info->capacity;
    // A child opened without its parents has one link but still records a parent's content ID, so
    // it counts as a child with an empty parentPath. Opened with one parent it has two links, and
    // the name at index 1 becomes parentPath. Reinitialise needs this difference, because only a
    // child with a known parent can be made anew.
    digest->isChild = info->numLinks > 1 || info->parentCID != DISKLIB_NO_PARENT;
    digest->parentPath = info->numLinks > 1 ? info->linkFileNames[1] : "";
    digest->onBrel = info->objParams != nullptr && info->objParams->objType == OBJ_TYPE_BREL;
    return DIGESTLIB_SUCCESS;
}

DigestLibError CheckIsDigest(const DigestLibFile* digest) {
    bool isDigest = false;
    DiskLib_IsDigest(digest->digestDisk, &isDigest);
    if (!isDigest) {
        DIGEST_LOG(logError, "DDB_DIGEST_FLAG is not set to TRUE.");
    }
    return isDigest ? DIGESTLIB_SUCCESS : DIGESTLIB_FAILED;
}

DigestLibError SaveSector0(DigestLibFile* digest) {
    DigestHeader& header = digest->header;
    // Cleared first, so that a header carried over from other data doesn't claim a copy of sector
    // 0 when the read below is skipped or fails.
    header.sector0Saved = 0;
    if (header.formatVersion > 1 || (digest->dataDisk->openFlags & OPEN_NOIO) != 0) {
        return DIGESTLIB_SUCCESS;
    }
    const DiskLibError error =
        DiskLib_Read(digest->dataDisk, 0, 1, header.sector0Copy, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "read failed with: %s (%d).", Text(error), error);
        return DIGESTLIB_IO;
    }
    header.sector0Saved = 1;
    return DIGESTLIB_SUCCESS;
}

// The header holds for this data from now on, but none of the hashes.
DigestLibError StartAnew(DigestLibFile* digest, uint32_t contentID) {
    digest->header.contentId = contentID;
    DigestLibError error = SaveSector0(digest);
    if (error == DIGESTLIB_SUCCESS) {
        error = DigestLibZeroBitmaps(digest);
    }
    // The header goes last. Until then the disk has its former header, so a failure while the
    // bitmaps are zeroed doesn't leave a header there that claims the new content ID.
    return error == DIGESTLIB_SUCCESS ? DigestWriteHeader(digest, 1) : error;
}

DigestLibError DigestLibFileInitHeader(const DigestConfigOptions* options,
                                       const DigestVersionParams* version, uint64_t dataCapacity,
                                       uint32_t contentID, DigestLibFile* digest) {
    DigestConfigOptions kernels;
    // Looked up even when the caller brings its own options, so a format version without settings
    // ends here with DIGESTLIB_UNKNOWN.
    if (!DigestLibGetConfigOptions(&kernels, version->formatVersion)) {
        DIGEST_LOG(logError, "could not get config options.");
        return DIGESTLIB_UNKNOWN;
    }
    if (dataCapacity > DIGEST_MAX_CAPACITY) {
        return DIGESTLIB_TOOLARGE;
    }
    digest->header =
        DigestMakeHeader(options != nullptr ? *options : kernels, *version, dataCapacity);
    // OpenDigest must have set digestCapacity by now. The check has to precede StartAnew, which
    // writes zeros at the bitmap positions that this header gives.
    if (!DigestIsSound(digest->header, digest->digestCapacity)) {
        DIGEST_LOG(logError, "'%s' has no room for its hashes.", digest->digestPath.c_str());
        return DIGESTLIB_INVALID;
    }
    return StartAnew(digest, contentID);
}

DigestLibError InitHeaderByKernel(DigestLibFile* digest, uint32_t contentID) {
    // Used where no sound header exists to take the layout from: version and options are the
    // defaults, and the capacity is that of the data disk's chain.
    DigestVersionParams version;
    DigestLibGetVersionParams(&version);
    return DigestLibFileInitHeader(nullptr, &version, digest->dataDisk->chain->capacity, contentID,
                                   digest);
}

// A new child reads as its parent, which holds for all data but what the child's disk has written.
DigestLibError DigestLibFileInitHeaderFromParent(DigestLibFile* digest, uint32_t contentID) {
    DigestHeader& header = digest->header;
    DigestLibError error = DigestReadHeader(digest, &header);
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    if (!DigestIsSound(header, digest->digestCapacity)) {
        DIGEST_LOG(logError, "corrupted header 0x%x.", header.magic);
        return InitHeaderByKernel(digest, contentID);
    }
    // The inherited hashes count only if the parent's digest described the very data that the
    // child was made from. If the header has content ID 0x11 and the child's descriptor names
    // parent 0x11, they hold. If the header still has 0x10, the parent was changed without its
    // digest, and the child starts without hashes.
    const bool holds = header.valid == 1 &&
                       header.contentId == digest->dataDisk->chain->links->descriptor->parentCID;
    // Has to follow the comparison above, which needs the parent's ID in this field.
    header.contentId = contentID;
    bool any = false;
    // The journal is processed only for hashes that hold. If that fails, they are given up as
    // well, which costs the hashes but not the digest.
    if (!holds || DigestLibFileProcessJournal(digest, true, &any) != DIGESTLIB_SUCCESS) {
        return StartAnew(digest, contentID);
    }
    error = SaveSector0(digest);
    return error == DIGESTLIB_SUCCESS ? DigestWriteHeader(digest, 1) : error;
}

// Replaces the digest of a child by a new one.
DigestLibError DigestLibFileInitHeaderUnlinkAndRFP(DigestLibFile* digest, uint32_t contentID) {
    // A copy, because OpenDigest sets parentPath again further down.
    const std::string parent = digest->parentPath;
    DiskLibError error = DiskLib_Close(digest->digestDisk);
    // Cleared even if closing failed, so that DigestLib_FileClose doesn't close the same handle
    // again. The bitmaps go too, since they describe the disk that is being replaced.
    digest->digestDisk = nullptr;
    digest->hashBitmap.reset();
    digest->journalBitmap.reset();
    if (DiskLibOk(error)) {
        error = DiskLib_Unlink(digest->digestPath.c_str(), nullptr);
    }
    if (DiskLibOk(error)) {
        error = DigestCreateChild(digest->digestPath.c_str(), parent.c_str(),
                                  digest->dataCreateType, digest->dataGrain);
    }
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not make '%s' anew: %s (%d).", digest->digestPath.c_str(),
                   Text(error), error);
        return DIGESTLIB_DISKLIB;
    }
    // Opens the new disk with the flags of the old one and takes capacity and parent from it,
    // which the soundness check of the header relies on.
    const DigestLibError openError = OpenDigest(digest);
    if (openError != DIGESTLIB_SUCCESS) {
        return openError;
    }
    // Digests above this one would read hashes that it has no more.
    error = DiskChainUpdateContentID(digest->digestDisk->chain, 0);
    return DiskLibOk(error) ? DigestLibFileInitHeaderFromParent(digest, contentID)
                            : DIGESTLIB_DISKLIB;
}

DigestLibError Reinitialise(DigestLibFile* digest, uint32_t contentID) {
    const char* path = digest->digestPath.c_str();
    // Success here doesn't mean that the hashes can be used. The header stays as it was read, with
    // a wrong content ID or not valid, and DigestIsCurrent tells that later.
    if (digest->IsReadOnly()) {
        DIGEST_LOG(logInfo, "Digest opened read-only, skipping digest header re-init 0x%x on '%s'.",
                   contentID, path);
        return DIGESTLIB_SUCCESS;
    }
    if ((digest->linkFlags & keepsHeader) != 0) {
        DIGEST_LOG(logInfo,
                   "Digest opened with no cid updated, skipping digest header re-init on '%s'.",
                   path);
        return DIGESTLIB_SUCCESS;
    }
    if (digest->isChild) {
        // Alone it can't be made anew. It will be when the disk is opened with its parents.
        return !digest->parentPath.empty() ? DigestLibFileInitHeaderUnlinkAndRFP(digest, contentID)
                                           : DIGESTLIB_SUCCESS;
    }
    // Digests of children may read hashes here, which therefore stay where they are.
    return DigestIsSound(digest->header, digest->digestCapacity)
               ? StartAnew(digest, contentID)
               : InitHeaderByKernel(digest, contentID);
}

// Reads the header and sees to it that it fits the disk's data.
DigestLibError PrepareHeader(DigestLibFile* digest) {
    DigestHeader& header = digest->header;
    uint32_t contentID = 0;
    DigestLibError error = DigestReadHeader(digest, &header);
    // Both are needed for a decision: without the disk's content ID a header can't be matched with
    // the data, so nothing is rebuilt on a mere read error.
    if (error != DIGESTLIB_SUCCESS ||
        !DiskLibOk(DiskLib_GetContentID(digest->dataDisk, &contentID))) {
        return DIGESTLIB_IO;
    }
    const bool isSound = DigestIsSound(header, digest->digestCapacity);
    DigestVersionParams version = DigestVersionOf(header);
    // The version fields of an unsound header mean nothing, so the default version takes their
    // place.
    if (!isSound) {
        DigestLibGetVersionParams(&version);
    }
    DigestConfigOptions options;
    // A format version without settings is turned down here, before the journal is processed or
    // anything is written.
    if (!DigestLibGetConfigOptions(&options, version.formatVersion)) {
        DIGEST_LOG(logError, "could not get config options.");
        return DIGESTLIB_UNKNOWN;
    }
    if (!isSound) {
        DIGEST_LOG(logInfo, "header not valid (magic 0x%x).", header.magic);
    } else if (header.contentId != contentID) {
        DIGEST_LOG(logInfo, "CID mismatch -> disk=0x%x, header=0x%x.", contentID, header.contentId);
    } else {
        bool any = false;
        // A read-only digest keeps its journal unprocessed. DigestLibInitBitmaps makes up for it
        // in memory by dropping the hashes of the chunks that the journal marks.
        error = digest->IsReadOnly() ? DIGESTLIB_SUCCESS
                                     : DigestLibFileProcessJournal(digest, false, &any);
        if (error == DIGESTLIB_SUCCESS && any) {
            error = DigestWriteHeader(digest, 1);
        }
        if (error != DIGESTLIB_SUCCESS) {
            DIGEST_LOG(logError, "could not process journal for disk '%s'.",
                       digest->digestPath.c_str());
            return error;
        }
        // A matching content ID isn't enough. A header that was left with valid at 0 is set up
        // anew like one that doesn't fit.
        if (header.valid == 1) {
            return DIGESTLIB_SUCCESS;
        }
        DIGEST_LOG(logInfo, "Header not valid after processing journal, reinitializing.");
    }
    error = Reinitialise(digest, contentID);
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logError, "could not init digest header: %s (%d).",
                   DigestLibError_ToString(error), error);
    }
    return error;
}

OwnedBitVector NewBitmap(uint64_t sectors) {
    // Sized in whole sectors, so that the words can be read from and written to the disk directly.
    return OwnedBitVector(BitVector_Alloc(sectors * DIGEST_BITS_PER_SECTOR));
}

DigestLibError ReadBitmap(const DigestLibFile* digest, uint64_t sector, uint64_t sectors,
                          uint64_t numBits, OwnedBitVector* result) {
    OwnedBitVector bits = NewBitmap(sectors);
    if (bits == nullptr) {
        DIGEST_LOG(logError, "failed to allocate memory for a bitmap.");
        return DIGESTLIB_MEMORY;
    }
    const DiskLibError error =
        DiskLib_Read(digest->digestDisk, sector, sectors, bits->words, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not read the bitmap: %s (%d).", Text(error), error);
        return DIGESTLIB_IO;
    }
    // The last sector may have bits beyond those in use, and what the disk has there must not
    // count. With 4096 bits to a sector, one sector and 4000 blocks, the 96 bits from 4000 on are
    // cleared.
    if (numBits < bits->numBits) {
        BitVector_SetExtent(bits.get(), numBits, bits->numBits - numBits, false);
    }
    *result = std::move(bits);
    return DIGESTLIB_SUCCESS;
}

}  // namespace

// --- The digest's disk

DiskLibError DigestOpenDisk(const char* path, DiskLibOpenFlags flags, uint32_t linkFlags,
                            DiskLibHandle* disk, OwnedDiskLibInfo* info) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    // OPEN_KEEP_CID is added for each caller, and so is the link flag that marks the disk as a
    // digest.
    request.flags = flags | OPEN_KEEP_CID;
    request.linkFlags = linkFlags | DISKLIB_LINK_IS_DIGEST;
    DiskLibInfo* record = nullptr;
    const DiskLibError error = DiskLibOpenInt(&request, false, false, disk, &record, nullptr);
    // The record belongs to the caller if it asked for one and is freed here otherwise, also when
    // the opening failed.
    if (info != nullptr) {
        info->reset(record);
    } else {
        DiskLib_FreeInfo(record);
    }
    return error;
}

// A disk that can't be opened counts as no digest. DigestLib_FileUnlink relies on this to refuse
// whatever it can't identify.
bool DigestIsDigest(const char* path) {
    DiskLibHandle disk = nullptr;
    bool isDigest = false;
    if (DiskLibOk(DigestOpenDisk(path, OPEN_INFO_ONLY | OPEN_RDONLY | OPEN_FILLER_EXTENTS, 0, &disk,
                                 nullptr))) {
        DiskLib_IsDigest(disk, &isDigest);
        DiskLib_Close(disk);
    }
    return isDigest;
}

DiskLibError DigestMarkDisk(const char* path) {
    DiskLibHandle disk = nullptr;
    DiskLibError error = DigestOpenDisk(path, OPEN_NOIO, 0, &disk, nullptr);
    if (DiskLibOk(error)) {
        error = DiskLib_DBSet(disk, "isDigest", "true");
        DiskLib_Close(disk);
    }
    return error;
}

// Makes the child from its parent's parameters. The parent stays open until the child exists,
// because both the parameters and the creation take its handle, and each failure after its opening
// still passes the release of both at the end.
DiskLibError DigestCreateChild(const char* path, const char* parentPath, DiskLibCreateType dataType,
                               uint32_t dataGrain) {
    DiskLibHandle parent = nullptr;
    OwnedDiskLibInfo info;
    DiskLibError error = DigestOpenDisk(parentPath, OPEN_NOIO | OPEN_PARENT, 0, &parent, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    DiskLibCreateParam param = {};
    ObjExtParams* objParams = nullptr;
    error = DiskLib_CreateChildCreateParam(parent, path, &param);
    // Only a data disk of this type passes its type and grain on. For others the child keeps the
    // type and grain derived from the parent digest.
    if (DiskLibOk(error) && dataType == DISKLIB_CREATE_SE_SPARSE) {
        param.createType = dataType;
        param.cowGran = dataGrain;
    }
    if (DiskLibOk(error)) {
        error = DiskLib_CreateChildDigestObjExtParams(path, param.createType, 0, nullptr, nullptr,
                                                      info->objParams, &objParams);
    }
    if (DiskLibOk(error)) {
        param.objParams = objParams;
        param.flags |= CREATE_NO_FILTERS;
        error = DiskLib_CreateChild(parent, &param, nullptr, nullptr);
    }
    DiskLib_FreeObjExtParams(&objParams);
    DiskLib_Close(parent);
    return error;
}

// Uses the stored path and flags again and refreshes what OpenDigest derives, while the header and
// bitmaps in memory stay. If closing fails, the digest is left without a disk handle.
DigestLibError DigestReopen(DigestLibFile* digest) {
    const DiskLibError error =
        digest->digestDisk != nullptr ? DiskLib_Close(digest->digestDisk) : DISKLIB_SUCCESS;
    digest->digestDisk = nullptr;
    return DiskLibOk(error) ? OpenDigest(digest) : DIGESTLIB_DISKLIB;
}

DigestLibError DigestSync(const DigestLibFile* digest) {
    const DiskLibError error = DiskLib_Sync(digest->digestDisk, nullptr, nullptr);
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_IO;
}

// --- Header

DigestLibError DigestReadHeader(const DigestLibFile* digest, DigestHeader* header) {
    // Fills the whole header without judging it, so callers check its magic or soundness
    // themselves. Without I/O the disk isn't touched and the result is DIGESTLIB_IO.
    const DiskLibError error =
        digest->HasIO()
            ? DiskLib_Read(digest->digestDisk, 0, DIGEST_HEADER_SECTORS, header, nullptr, nullptr)
            : DISKLIB_NOIO;
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not read digest header for disk '%s': %s (%d).",
                   digest->digestPath.c_str(), Text(error), error);
    }
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_IO;
}

DigestLibError DigestWriteHeader(DigestLibFile* digest, uint8_t valid) {
    digest->header.valid = valid;
    // A header marked valid vouches for the hashes and bitmaps, so those must reach the disk
    // before it does. If the sync fails, the header isn't written. Marking it invalid promises
    // nothing and needs no sync beforehand. The second sync, after the write, makes the header
    // itself durable.
    DigestLibError error = valid != 0 ? DigestSync(digest) : DIGESTLIB_SUCCESS;
    if (error == DIGESTLIB_SUCCESS) {
        const DiskLibError writeError = DiskLib_Write(digest->digestDisk, 0, DIGEST_HEADER_SECTORS,
                                                      &digest->header, nullptr, nullptr);
        error = DiskLibOk(writeError) ? DigestSync(digest) : DIGESTLIB_IO;
    }
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logError, "could not write digest header: %s (%d).",
                   DigestLibError_ToString(error), error);
    }
    return error;
}

// Goes by the header in memory and asks the data disk for its content ID each time, so a disk
// whose ID has moved on since the opening is noticed.
bool DigestIsCurrent(const DigestLibFile* digest) {
    uint32_t contentID = 0;
    return digest->HasIO() && digest->header.valid == 1 &&
           DigestIsSound(digest->header, digest->digestCapacity) &&
           DiskLibOk(DiskLib_GetContentID(digest->dataDisk, &contentID)) &&
           contentID == digest->header.contentId;
}

DigestLibError DigestLib_UpdateContentID(const DigestLibFile* digest, uint32_t cid) {
    // Works on a copy read from the disk. The header in the digest object keeps its former content
    // ID, and valid is written back as it was found.
    DigestHeader header;
    const DigestLibError error = DigestReadHeader(digest, &header);
    if (error != DIGESTLIB_SUCCESS) {
        return error;
    }
    if (header.magic != DIGEST_MAGIC || header.hashAreaSector == 0) {
        DIGEST_LOG(logError, "digest header is corrupted (magic 0x%x, offset=%lu, valid 0x%x).",
                   header.magic, header.hashAreaSector, header.valid);
        return DIGESTLIB_INVALID;
    }
    DIGEST_LOG(logInfo, "CID is set from 0x%x to 0x%x", header.contentId, cid);
    header.contentId = cid;
    return DiskLibOk(DiskLib_Write(digest->digestDisk, 0, DIGEST_HEADER_SECTORS, &header, nullptr,
                                   nullptr))
               ? DIGESTLIB_SUCCESS
               : DIGESTLIB_IO;
}

DigestLibError DigestLib_ForceSync(DigestLibFile* digest) {
    // While a hold is in place a second call changes nothing, so lastSyncValid keeps the state
    // from before the first one. A failed read doesn't set the hold.
    if ((digest->digestOpenFlags & OPEN_NOIO) != 0 || digest->syncHeld) {
        return DIGESTLIB_SUCCESS;
    }
    DigestHeader header;
    const DigestLibError error = DigestReadHeader(digest, &header);
    if (error == DIGESTLIB_SUCCESS) {
        digest->lastSyncValid = header.valid != 0;
        // Only a header that is valid on the disk replaces the one in memory. Otherwise the one in
        // memory stays, and just the flag is remembered.
        if (header.magic == DIGEST_MAGIC && header.valid != 0) {
            digest->header = header;
        }
        digest->syncHeld = true;
    }
    return error;
}

void DigestLib_ResumeSync(DigestLibFile* digest) {
    // Writes the header back with the validity that DigestLib_ForceSync found. Without a hold
    // there is no such value, and without a sound header nothing worth writing. The hold ends in
    // each case, even if the write fails.
    if (digest->syncHeld && digest->HasIO() && !digest->IsReadOnly() &&
        DigestIsSound(digest->header, digest->digestCapacity)) {
        DigestWriteHeader(digest, digest->lastSyncValid);
    }
    digest->syncHeld = false;
}

// --- Bitmaps

DigestLibError DigestReadJournal(DigestLibFile* digest) {
    const DigestHeader& header = digest->header;
    // The soundness check comes first because position and length of the read are taken from the
    // header. Each call reads the journal again and replaces the bitmap in memory if that
    // succeeds.
    return digest->HasIO() && DigestIsSound(header, digest->digestCapacity)
               ? ReadBitmap(digest, header.journalBitmapSector, header.journalBitmapSectors,
                            header.numJournalBits, &digest->journalBitmap)
               : DIGESTLIB_INVALID;
}

DigestLibError DigestLibInitBitmaps(DigestLibFile* digest) {
    const DigestHeader& header = digest->header;
    DigestLibError error = DigestReadJournal(digest);
    // A hash bitmap that is already in memory is kept, as reading it again would lose bits changed
    // since. The journal is read each time.
    if (error == DIGESTLIB_SUCCESS && digest->hashBitmap == nullptr) {
        error = ReadBitmap(digest, header.hashBitmapSector, header.hashBitmapSectors,
                           header.numBlocks, &digest->hashBitmap);
    }
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logError, "could not read read bitmaps for digest");
        return error;
    }
    // Needs both bitmaps in place. Blocks in chunks marked by the journal may have changed after
    // they were hashed, so their bits are cleared, in memory only.
    DigestDropChunks(digest, digest->journalBitmap.get());
    return DIGESTLIB_SUCCESS;
}

void DigestDropChunks(DigestLibFile* digest, const BitVector* chunks) {
    // One bit of the journal stands for a chunk of several blocks, one bit of the hash bitmap for
    // a single block. With 8 blocks to a chunk and 20 blocks in all, a mark on chunk 2 gives start
    // 16 and end 24, cut to 20, so bits 16 to 19 are cleared. A chunk that lies wholly past the
    // end gives an empty range and is skipped.
    const uint64_t blocks = digest->header.BlocksPerChunk();
    const uint64_t numBlocks = digest->header.numBlocks;
    uint64_t first = 0;
    uint64_t length = 0;
    for (uint64_t next = 0; BitVector_NextExtent64(chunks, next, true, &first, &length);
         next = first + length) {
        const uint64_t start = std::min(first * blocks, numBlocks);
        const uint64_t end = std::min((first + length) * blocks, numBlocks);
        if (start < end) {
            BitVector_SetExtent(digest->hashBitmap.get(), start, end - start, false);
        }
    }
}

DigestLibError DigestWriteBitmap(const DigestLibFile* digest, const BitVector* bits,
                                 uint64_t sector) {
    const DiskLibError error =
        DiskLib_Write(digest->digestDisk, sector, bits->numBits / DIGEST_BITS_PER_SECTOR,
                      bits->words, nullptr, nullptr);
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not write the bitmap: %s (%d).", Text(error), error);
    }
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_IO;
}

DigestLibError DigestLibZeroBitmaps(DigestLibFile* digest) {
    const DigestHeader& header = digest->header;
    // The copies in memory are dropped so that DigestLibInitBitmaps reads the zeros from the disk
    // instead of keeping old bits.
    digest->hashBitmap.reset();
    digest->journalBitmap.reset();
    const struct {
        uint64_t sector;
        // The hash bitmap comes first. If the second write fails, no block counts as hashed and
        // the journal's marks do no harm. The other way round, old hash bits would remain without
        // the marks that rule some of them out.
        uint64_t sectors;
    } regions[] = {{header.hashBitmapSector, header.hashBitmapSectors},
                   {header.journalBitmapSector, header.journalBitmapSectors}};
    for (const auto& region : regions) {
        const OwnedBitVector zeros = NewBitmap(region.sectors);
        const DigestLibError error = zeros != nullptr
                                         ? DigestWriteBitmap(digest, zeros.get(), region.sector)
                                         : DIGESTLIB_MEMORY;
        if (error != DIGESTLIB_SUCCESS) {
            return error;
        }
    }
    return DIGESTLIB_SUCCESS;
}

// --- Opening and closing

DigestLibError DigestLib_FileOpen(const DiskLibOpenParam* request, DiskLibHandle dataDisk,
                                  DiskLibCreateType dataCreateType, uint32_t dataGrain,
                                  DigestLibFile** result) {
    *result = nullptr;
    // Success with a null result: callers have to expect that there is no digest.
    if ((request->flags & delayedOpen) == OPEN_NOFILTERS) {
        return DIGESTLIB_SUCCESS;
    }
    auto digest = std::make_unique<DigestLibFile>();
    digest->dataDisk = dataDisk;
    digest->digestPath = request->fileName;
    // Its buffers aren't made for requests past the system's cache.
    digest->digestOpenFlags =
        (request->flags & ~(OPEN_NOFILTERS | OPEN_INFO_ONLY | OPEN_DIRECT)) | OPEN_KEEP_CID;
    digest->linkFlags = request->linkFlags;
    // Stored before the header is prepared, because a child that is made anew there takes its type
    // and grain from these two fields.
    digest->dataCreateType = dataCreateType;
    digest->dataGrain = dataGrain;
    if (ReadsHeader(request->flags)) {
        DigestLibUpdateVmIdForPloxChain(digest->digestPath, dataDisk);
    }
    DigestLibError error = OpenDigest(digest.get());
    if (error == DIGESTLIB_SUCCESS) {
        error = CheckIsDigest(digest.get());
    }
    if (error == DIGESTLIB_SUCCESS && ReadsHeader(request->flags)) {
        error = PrepareHeader(digest.get());
    }
    if (error != DIGESTLIB_SUCCESS) {
        // DigestLib_FileClose deletes the object, so the pointer has to give it up first. The
        // precise error is in the log only, as the caller gets DIGESTLIB_FAILED for each cause.
        DigestLib_FileClose(digest.release());
        return DIGESTLIB_FAILED;
    }
    *result = digest.release();
    return DIGESTLIB_SUCCESS;
}

// Sets up the header of a digest disk that exists already. With create it is built from options
// and version and has no hashes. Otherwise it is taken over from the parent, and these two
// arguments aren't used. The result is written only on success, and the caller then closes it with
// DigestLib_FileClose.
DigestLibError DigestLib_FileInit(const char* path, const DigestConfigOptions* options,
                                  const DigestVersionParams* version, uint64_t dataCapacity,
                                  bool create, uint32_t dataCid, DiskLibHandle dataDisk,
                                  DigestLibFile** result) {
    if (dataCapacity > DIGEST_MAX_CAPACITY) {
        return DIGESTLIB_TOOLARGE;
    }
    auto digest = std::make_unique<DigestLibFile>();
    digest->dataDisk = dataDisk;
    digest->digestPath = path;
    digest->digestOpenFlags = OPEN_PARENT | OPEN_LOCK | OPEN_KEEP_CID;
    DigestLibError error = OpenDigest(digest.get());
    if (error == DIGESTLIB_SUCCESS) {
        error = create
                    ? DigestLibFileInitHeader(options, version, dataCapacity, dataCid, digest.get())
                    : DigestLibFileInitHeaderFromParent(digest.get(), dataCid);
    }
    if (error != DIGESTLIB_SUCCESS) {
        DIGEST_LOG(logError, "could not initialize header: %s (%d).",
                   DigestLibError_ToString(error), error);
        DigestLib_FileClose(digest.release());
        return error;
    }
    *result = digest.release();
    return DIGESTLIB_SUCCESS;
}

DigestLibError DigestLib_InitAsMultiWriter(DiskLibHandle dataDisk, DigestLibFile* digest,
                                           DiskLibOpenFlags dataFlags) {
    // Has to be set before PrepareHeader, which asks this disk for its content ID. This is the
    // half of the opening that DigestLib_FileOpen left out when both delaying flags were given. On
    // failure the digest stays open and remains the caller's.
    digest->dataDisk = dataDisk;
    DIGEST_LOG(logInfo, "Init in multi-writer mode disk flags %x digest flags %x", dataFlags,
               digest->digestOpenFlags);
    return PrepareHeader(digest) == DIGESTLIB_SUCCESS ? DIGESTLIB_SUCCESS : DIGESTLIB_FAILED;
}

DiskLibError DigestLib_SetOpenFlags(DigestLibFile* digest, DiskLibOpenFlags flags, bool set) {
    // The digest has flags of its own beside this one.
    const DiskLibOpenFlags change = (digest->digestOpenFlags ^ flags) & OPEN_MULTIWRITER;
    // Nothing is called if the digest already agrees with the request on OPEN_MULTIWRITER. Without
    // an open disk the change is only recorded, for the next OpenDigest. If the disk refuses it,
    // digestOpenFlags stays as it was.
    const DiskLibError error =
        change != 0 && digest->digestDisk != nullptr
            ? DiskLib_SetOpenFlags(digest->digestDisk, digest->digestDisk->openFlags ^ change, set)
            : DISKLIB_SUCCESS;
    digest->digestOpenFlags ^= DiskLibOk(error) ? change : 0;
    return error;
}

// The object is gone afterwards even if closing the disk failed, so the pointer can't be used
// again whatever is returned.
DigestLibError DigestLib_FileClose(DigestLibFile* digest) {
    if (digest == nullptr) {
        return DIGESTLIB_SUCCESS;
    }
    const DiskLibError error =
        digest->digestDisk != nullptr ? DiskLib_Close(digest->digestDisk) : DISKLIB_SUCCESS;
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "error closing the digest disk: %s (%d).", Text(error), error);
    }
    DigestLib_FileReleaseResources(digest);
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_FAILED;
}

// Frees the object without closing its disk, which DigestLib_FileClose does before it comes here.
void DigestLib_FileReleaseResources(DigestLibFile* digest) {
    delete digest;
}

DigestLibError DigestLib_FileUnlink(const char* path) {
    // Checked first, so that a path to an ordinary disk gives an error and doesn't cost its data.
    const DiskLibError error =
        DigestIsDigest(path) ? DiskLib_Unlink(path, nullptr) : DISKLIB_INVALIDDISK;
    if (!DiskLibOk(error)) {
        DIGEST_LOG(logError, "could not unlink digest disk '%s': %s (%d).", path, Text(error),
                   error);
    }
    return DiskLibOk(error) ? DIGESTLIB_SUCCESS : DIGESTLIB_DISKLIB;
}

DiskLibHandle DigestLib_FileGetDisklibHandle(const DigestLibFile* digest) {
    return digest->digestDisk;
}

void DigestLib_FileSetDisklibHandle(DigestLibFile* digest, DiskLibHandle disk) {
    // The former handle isn't closed, and capacity, parent and the other values from OpenDigest
    // stay those of the former disk.
    digest->digestDisk = disk;
}

uint64_t DigestLib_FileGetChunkSize(const DigestLibFile* digest) {
    // Turns bytes into sectors: with sectors of 512 bytes, a coverage of 1048576 gives 2048. The
    // value holds only once a header has been read or made.
    return digest->header.journalCoverage / DISKLIB_SECTOR_SIZE;
}

uint32_t DigestLib_DigestGetObjCreateType(const DigestLibFile* digest) {
    // Rests on what OpenDigest saw in the disk's object parameters. A disk without any counts as a
    // file.
    return digest->onBrel ? OBJ_TYPE_BREL : OBJ_TYPE_FILE;
}
