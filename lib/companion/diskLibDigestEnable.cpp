// Giving the disks of a chain digests, and taking them away.
//
// The links get theirs from the base up: the digest of a child is a child of that below, and that
// of a snapshot which the storage took is such a snapshot, too. Links that have one keep it.
#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

#include "base/owned.h"
#include "companion/diskLibDigestInt.h"
#include "disk/diskChainInt.h"
#include "io/file.h"
#include "object/objLib.h"

namespace {

// A chain that gets digests.
struct Enabling {
    const DigestConfigOptions* options;  // NULL: the kernel's
    // Filled once by DigestLibGetVersionParams, so that the checks, the digest sizes and the
    // headers of one run all go by the same format.
    DigestVersionParams version;
    KeySafeUserRing* ring;
    bool onlyLayout;  // hash nothing
    DiskLibProgressFunc progress;
    void* progressData;
    uint32_t numLinks;
    // Links that kept a digest or couldn't be locked. It grows as the chain is walked from the
    // base up, so at any link it counts only those further down.
    uint32_t numSkipped;
    // Empty until a link has been dealt with, which is how the lowest one is recognised as the
    // base.
    std::string below;  // the digest of the link below
};

// One disk of the chain that is open with all below it.
struct OpenLink {
    DiskLibHandle handle = nullptr;
    OwnedDiskLibInfo info;

    // The result of the close is lost here. A caller that needs it closes the handle itself and
    // sets it to null, as DiskLib_DigestRecomputeWithParam does.
    ~OpenLink() {
        if (handle != nullptr) {
            DiskLib_Close(handle);
        }
    }
    OpenLink() = default;
    // A copy would close the same handle a second time.
    OpenLink(const OpenLink&) = delete;
    OpenLink& operator=(const OpenLink&) = delete;

    // Call it once per object, since a second open would overwrite the handle without closing the
    // first. The record is taken over before the error is looked at, so one that came with a
    // failure is freed as well.
    DiskLibError Open(const char* path, DiskLibOpenFlags flags, KeySafeUserRing* ring) {
        DiskLibInfo* record = nullptr;
        const DiskLibError error = DiskLib_OpenWithInfo(path, flags, ring, &handle, &record);
        info.reset(record);
        return error;
    }
    // Needs a successful Open, as info is dereferenced. The temporary owner lives until the end of
    // the return expression, so the text is copied into the string before it is freed. An empty
    // result means that the disk names no digest; a name alone doesn't prove that the file is
    // still there.
    std::string Digest() const {
        return info->digestFilename != nullptr
                   ? Owned<char>(DiskLib_DigestGetDigestPathname(info->linkFileNames[0],
                                                                 info->digestFilename))
                         .get()
                   : "";
    }
};

// Storage may want the digest to be kept as its disk is.
DiskLibError DiskLibDigestDeterminePolicy(DiskLibHandle disk, const ObjExtParams* params,
                                          Owned<char>* policy) {
    // Success with the policy left null means that the digest is created without one.
    if (params == nullptr ||
        !ObjLib_IsCapabilitySupported(params->objType, "digestInheritsPolicy")) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    const DiskLibError error = DiskLib_GetObjectIdByLinkOffset(disk, 0, &text);
    const Owned<char> objectID(text);
    if (!DiskLibOk(error)) {
        return error;
    }
    // objectID owns the old pointer by now. If it stayed in text and the next call failed without
    // setting it, two owners would free the same memory.
    text = nullptr;
    const ObjLibError objError = ObjLib_GetPolicy(objectID.get(), &text);
    policy->reset(text);
    // Storage that knows no policies is no reason to refuse a digest, so only the other errors are
    // passed on.
    return ObjLib_GetErrorType(objError) == OBJLIB_UNSUPPORTED ? DISKLIB_SUCCESS
                                                               : DiskLib_MakeErrorFromObj(objError);
}

// A disk that the storage takes snapshots of needs a digest of which it does so, too.
DiskLibError CheckNativeCapability(const ObjExtParams* params, const ObjExtParams* digestParams) {
    if (params == nullptr || params->objType == OBJ_TYPE_FILE) {
        return DISKLIB_SUCCESS;
    }
    bool isCapable = false;
    bool isDigestCapable = false;
    ObjLibError error =
        ObjLib_IsCapabilitySupportedByObjID(nullptr, params, "nativePossible", &isCapable);
    if (error == OBJLIB_SUCCESS && isCapable) {
        error = ObjLib_IsCapabilitySupportedByObjID(nullptr, digestParams, "nativePossible",
                                                    &isDigestCapable);
    }
    // Just one combination is refused: a capable disk with a digest that is not. If the disk
    // itself isn't capable, the digest is never asked about and the result is success; a failed
    // query returns its own error.
    return error == OBJLIB_SUCCESS && isCapable && !isDigestCapable
               ? DISKLIB_NOTSUPPORTED
               : DiskLib_MakeErrorFromObj(error);
}

// A snapshot of the digest below, for the digest of a snapshot. Storage takes one of a disk alone.
DiskLibError CreateSnapshot(const char* path, const char* below, uint64_t capacity) {
    // DISKLIB_NOTSUPPORTED from here is no final failure: DigestCreateDisk takes it as the sign to
    // create a digest that stands alone. Other errors end the work.
    DiskLibHandle parent = nullptr;
    OwnedDiskLibInfo info;
    DiskLibError error = DigestOpenDisk(below, OPEN_NOIO, 0, &parent, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    const ObjType type = info->objParams != nullptr ? info->objParams->objType : OBJ_TYPE_FILE;
    // The digest below must lie in object storage, must be large enough, and must not have an
    // object parent of its own. If it holds 1000 and the disk, having grown, now needs 1200, a
    // snapshot of it would be too small.
    if (type == OBJ_TYPE_FILE || info->capacity < capacity ||
        DiskLinkValue(parent->chain->links, "objectParentUri") != nullptr) {
        error = DISKLIB_NOTSUPPORTED;
    }
    DiskLibCreateParam param = {};
    if (DiskLibOk(error)) {
        error = DiskLib_CreateChildCreateParam(parent, path, &param);
    }
    if (DiskLibOk(error)) {
        // Set after the call that fills param, which could otherwise overwrite them. The
        // assignment also replaces any flags which that call had chosen.
        param.flags = CREATE_NATIVE_SNAPSHOT | CREATE_NO_FILTERS;
        error = DiskLib_CreateChild(parent, &param, nullptr, nullptr);
    }
    DiskLib_Close(parent);
    return error;
}

// Creates a digest with nothing below it, for the base of a chain or for a snapshot whose digest
// can't be one itself. The capacity is that of the digest, not of the disk.
DiskLibError CreateBase(const char* path, DiskLibHandle disk, const DiskLibInfo* info,
                        uint64_t capacity) {
    DiskLibCreateParam param = {};
    param.capacity = capacity;
    Owned<char> policy;
    DiskLibError error = DiskLibDigestDeterminePolicy(disk, info->objParams, &policy);
    if (!DiskLibOk(error)) {
        return DigestFailed("determine policy for", path, error);
    }
    // An unknown adapter type isn't worth failing for, so IDE stands in.
    if (!DiskLibOk(DiskLib_GetAdapterType(disk, &param.adapterType))) {
        param.adapterType = DISKLIB_ADAPTER_IDE;
    }
    // The parameter wants a writable char pointer, so the name is copied into a buffer of its own,
    // which has to live until DiskLib_Create returns.
    std::string name = path;
    param.fileName = name.data();
    param.createType =
        info->topCreateType == DISKLIB_CREATE_SE_SPARSE ? info->topCreateType : DISKLIB_CREATE_GARN;
    param.allocType = DISKLIB_ALLOCATE_ON_DEMAND;
    param.cowGran = DigestDataGrain(disk, info);
    param.logicalSectorSize = info->logicalSectorSize;
    param.physicalSectorSize = info->physicalSectorSize;
    param.flags = CREATE_NO_FILTERS;
    param.hintFile = info->linkFileNames[0];
    error = DiskLib_CreateDigestObjExtParams(
        path, param.createType, info->objParams != nullptr ? info->objParams->objType : 0,
        policy.get(), nullptr, &param.objParams);
    if (DiskLibOk(error)) {
        // Checked before the create, so that an unsuitable object is refused while there is
        // nothing yet to remove.
        error = CheckNativeCapability(info->objParams, param.objParams);
    }
    if (DiskLibOk(error)) {
        error = DiskLib_Create(&param, nullptr, nullptr);
    }
    // Reached after success and failure alike, since the parameters were filled before the check
    // and the create.
    DiskLib_FreeObjExtParams(&param.objParams);
    return error;
}

// Fills the new digest at path and then makes the disk name it. isBase is also true for a
// snapshot, whose digest is processed as one that starts afresh.
DiskLibError DiskLibDigestDiskProcess(const Enabling& enabling, const OpenLink& link, bool isBase,
                                      uint32_t index, const char* path) {
    DigestLibFile* digest = nullptr;
    DigestLibError error =
        DigestLib_FileInit(path, enabling.options, &enabling.version, link.info->capacity, isBase,
                           link.info->CID, link.handle, &digest);
    if (error != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("initialise digest", path, error);
    }
    DiskLibError diskError = DISKLIB_SUCCESS;
    // When only the layout is wanted, the digest is initialised, closed and registered without any
    // chunk being read for hashing.
    if (!enabling.onlyLayout) {
        uint64_t count = UINT64_MAX;
        BitVector* record = nullptr;
        // The bitmap is asked for in the digest's own chunk size, so that its entries match the
        // chunks which are hashed. It is owned from the next statement on, even if the call
        // failed.
        diskError = DiskLib_GetAllocatedChunks(
            link.handle, 0, 1, DigestLib_FileGetChunkSize(digest), 0,
            DISKLIB_CHUNKS_WITH_NATIVE_PARENT, nullptr, nullptr, &count, &record);
        const OwnedBitVector chunks(record);
        if (DiskLibOk(diskError)) {
            // The total for the progress leaves out the skipped links below: with three links of
            // which the base kept its digest, the other two are each processed with a total of 3 -
            // 1 = 2.
            error = DigestLib_FileProcessLink(
                digest, enabling.progress, enabling.progressData, isBase, index,
                enabling.numLinks - enabling.numSkipped, chunks.get());
        }
    }
    // Has to be read before the close, after which digest must not be used any more.
    const bool onBrel = digest->onBrel;
    const DigestLibError closeError = DigestLib_FileClose(digest);
    // The first error wins; that of the close counts only if the hashing went well.
    error = error == DIGESTLIB_SUCCESS ? closeError : error;
    if (error != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("compute hashes for", path, error);
    }
    // The disk is told of its digest last, so a failure in hashing or closing never leaves it
    // naming an incomplete one.
    return DiskLibOk(diskError) ? DigestRegister(link.handle, path, onBrel) : diskError;
}

// Links that others use can't be changed, but have their digest already.
DiskLibError FindDigest(const char* path, KeySafeUserRing* ring, DiskLibError reason,
                        std::string* digest) {
    OpenLink link;
    // Opened without a lock and without the parents, as only the name of the digest is wanted. If
    // this fails too, the caller gets the reason of the first, locked open, and the string stays
    // as it was.
    if (DiskLibOk(link.Open(path, OPEN_NOIO, ring)) && link.handle->digest != nullptr) {
        *digest = link.Digest();
        return DISKLIB_SUCCESS;
    }
    return DigestFailed("open", path, reason);
}

// Handles one link and leaves the path of its digest in enabling->below, where the next link up
// looks for it. That is why the links must come strictly from the base to the top.
DiskLibError DiskLibDigestDiskCreateAndProcess(Enabling* enabling, const DigestChainEntry& entry,
                                               uint32_t index) {
    const char* linkPath = entry.path.c_str();
    OpenLink link;
    DiskLibError error = link.Open(linkPath, OPEN_PARENT | OPEN_LOCK, enabling->ring);
    if (!DiskLibOk(error)) {
        enabling->numSkipped++;
        return FindDigest(linkPath, enabling->ring, error, &enabling->below);
    }
    // A digest that is already there is kept and becomes the one below for the next link. A run
    // that stopped halfway can therefore be repeated and goes on where digests are lacking.
    if (link.handle->digest != nullptr) {
        enabling->numSkipped++;
        enabling->below = link.Digest();
        return DISKLIB_SUCCESS;
    }
    const Owned<char> path(DiskLib_GenerateDigestFileName(link.info->linkFileNames[0]));
    error = DigestMakeRoom(path.get());
    if (!DiskLibOk(error)) {
        return DigestFailed("make room for", path.get(), error);
    }
    error = DigestCreateDisk(path.get(), link.handle, link.info.get(), entry.isSnapshot,
                             enabling->below, enabling->options, enabling->version);
    if (!DiskLibOk(error)) {
        return DigestFailed("create digest", path.get(), error);
    }
    // For a base A, a child B and a snapshot C this gives true, false and true: A has nothing
    // below, B builds on the digest of A, and C counts as a base although it has one below. It
    // must be worked out before the path below is replaced.
    error = DiskLibDigestDiskProcess(*enabling, link, enabling->below.empty() || entry.isSnapshot,
                                     index, path.get());
    // Removes the file that was just created, so that a failed link leaves no digest behind to be
    // taken for a finished one.
    if (!DiskLibOk(error)) {
        DigestLib_FileUnlink(path.get());
    }
    enabling->below = path.get();
    return error;
}

// Null options pass unchecked, since they stand for the defaults. Others must be valid in
// themselves and also suit the format version.
DiskLibError CheckOptions(const DigestConfigOptions* options, const DigestVersionParams& version) {
    if (options == nullptr || (DiskLibVerifyDigestOptions(options) &&
                               DigestFillsSectors(options, version.formatVersion))) {
        return DISKLIB_SUCCESS;
    }
    DISKLIB_LOG(logError, "LIB_DIGEST   ", "invalid configuration found.");
    return DISKLIB_INVAL;
}

// One that lost its digest may get another.
DiskLibError DropOldDigest(const char* path, KeySafeUserRing* ring, const std::string& digest) {
    // If the file is there, the whole disabling is done for this one link, with its test for a
    // deletable disk. If it is gone, only the entry in the disk has to be removed.
    if (File_Exists(digest.c_str())) {
        DISKLIB_LOG(logInfo, "LIB_DIGEST   ", "disk '%s' is associated with a digest disk '%s'.",
                    path, digest.c_str());
        return DiskLibDigestDisableInt(path, ring, false);
    }
    OpenLink disk;
    const DiskLibError error = disk.Open(path, OPEN_NOIO, ring);
    return DiskLibOk(error) ? DigestUnregister(disk.handle) : error;
}

// The top disk is checked and closed, the chain is listed, an old digest of the top is dropped,
// and then the links get theirs. Digests of lower links are not dropped, so those links are
// skipped later.
DiskLibError DiskLibDigestEnableInt(const char* path, KeySafeUserRing* ring,
                                    const DigestConfigOptions* options, bool repairs,
                                    DiskLibProgressFunc progress, void* progressData) {
    if (path == nullptr) {
        return DISKLIB_INVAL;
    }
    Enabling enabling = {};
    enabling.options = options;
    enabling.ring = ring;
    enabling.onlyLayout = repairs;
    enabling.progress = progress;
    enabling.progressData = progressData;
    DigestLibGetVersionParams(&enabling.version);
    std::vector<DigestChainEntry> links;
    std::string oldDigest;
    {
        // The scope closes the disk before the steps below open the same files with a lock.
        OpenLink disk;
        DiskLibError error = disk.Open(path, OPEN_NOIO | OPEN_PARENT, ring);
        if (!DiskLibOk(error)) {
            return DigestFailed("open disk", path, error);
        }
        error = DigestCheckDisk(disk.info.get(), enabling.version);
        if (DiskLibOk(error)) {
            error = CheckOptions(options, enabling.version);
        }
        // Both checks have reported their failure already, so it is returned as it is.
        if (!DiskLibOk(error)) {
            return error;
        }
        oldDigest = disk.Digest();
    }
    DiskLibError error = DiskLibDigestGetChainList(path, ring, &links);
    enabling.numLinks = static_cast<uint32_t>(links.size());
    // A repair leaves the old digest alone and only fills gaps. Otherwise the top must lose its
    // digest first, or it would be skipped as a link that has one.
    if (DiskLibOk(error) && !repairs && !oldDigest.empty()) {
        error = DropOldDigest(path, ring, oldDigest);
    }
    // The list starts at the top, so it is walked backwards: three links are handled as links[2],
    // links[1] and links[0]. Counting i from the length down to 1 keeps the unsigned counter from
    // wrapping, and an empty list does nothing.
    for (uint32_t i = enabling.numLinks; i > 0 && DiskLibOk(error); i--) {
        error = DiskLibDigestDiskCreateAndProcess(&enabling, links[i - 1], i - 1);
    }
    return error;
}

DiskLibError RecomputeFull(const char* path, KeySafeUserRing* ring, DiskLibProgressFunc progress,
                           void* progressData, const DigestConfigOptions* options) {
    {
        OpenLink disk;
        const DiskLibError error = disk.Open(path, OPEN_NOIO, ring);
        // The order matters, as Digest() may only be called after a successful open. A recorded
        // name is enough here; whether the file exists is sorted out when the old digest is
        // dropped.
        if (!DiskLibOk(error) || disk.Digest().empty()) {
            return DigestFailed("find the digest of", path,
                                DiskLibOk(error) ? DISKLIB_INVAL : error);
        }
    }
    return DiskLibDigestEnableInt(path, ring, options, false, progress, progressData);
}

// Takes the digest away from one link.
DiskLibError DisableLink(const char* path, KeySafeUserRing* ring, bool force) {
    std::string digest;
    {
        OpenLink link;
        DiskLibError error = link.Open(path, OPEN_NOIO, ring);
        if (!DiskLibOk(error)) {
            return error;
        }
        // Stays true with force, which skips the question altogether.
        bool isDeletable = true;
        if (!force) {
            error = DiskLib_IsDeletable(link.handle, &isDeletable);
        }
        if (!DiskLibOk(error) || !isDeletable) {
            return DigestFailed("disable the digest of", path,
                                DiskLibOk(error) ? DISKLIB_INVAL : error);
        }
        digest = link.Digest();
        if (digest.empty()) {  // as that of a chain that only its top link names
            digest = Owned<char>(DiskLib_GenerateDigestFileName(path)).get();
        }
        // The entry goes before the file. Should this fail, the digest is still there for the disk
        // that names it.
        error = DigestUnregister(link.handle);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    // The name may only have been derived from the path, so the file need not exist. The disk is
    // closed by now and no longer has the digest open.
    if (File_Exists(digest.c_str())) {
        DigestLib_FileUnlink(digest.c_str());
    }
    return DISKLIB_SUCCESS;
}

}  // namespace

// Expects info of an opened disk and logs its refusals itself. Encrypted disks and unsuitable
// kinds give DISKLIB_NOTSUPPORTED, an unsuitable create type gives DISKLIB_INVAL.
DiskLibError DigestCheckDisk(const DiskLibInfo* info, const DigestVersionParams& version) {
    const char* path = info->linkFileNames[0];
    const ObjType type = info->objParams != nullptr ? info->objParams->objType : OBJ_TYPE_FILE;
    constexpr uint32_t largeSectors = 4096;
    if (info->encrypted || info->cipher != nullptr) {
        return DigestFailed("enable digest for the encrypted disk", path, DISKLIB_NOTSUPPORTED);
    }
    // Sectors of 4096 bytes need format version 3 or later: version 2 accepts a disk with 512 and
    // refuses one with 4096.
    if (type == OBJ_TYPE_RERO || type == OBJ_TYPE_PMEM ||
        (version.formatVersion < 3 && info->logicalSectorSize == largeSectors)) {
        return DigestFailed("enable digest for a disk of this kind", path, DISKLIB_NOTSUPPORTED);
    }
    return DigestSupportsType(info->createType)
               ? DISKLIB_SUCCESS
               : DigestFailed("enable digest for a disk of this type", path, DISKLIB_INVAL);
}

uint32_t DigestDataGrain(DiskLibHandle handle, const DiskLibInfo* info) {
    uint32_t grain = 1;
    // Only this type is asked for its grain; the others get 1. If the entry can't be read, 8 is
    // set explicitly, whatever the call left in the variable.
    if (info->topCreateType == DISKLIB_CREATE_SE_SPARSE &&
        !DiskLib_DBGetUint32(handle, "grain", &grain)) {
        grain = 8;
    }
    return grain;
}

// Appends the links from the top to the base, going on across snapshots which the storage took. If
// C and B open as one chain and B has the native parent A, the list becomes C, B, A with B marked
// as the snapshot. On failure it may hold only the upper part.
DiskLibError DiskLibDigestGetChainList(const char* path, KeySafeUserRing* ring,
                                       std::vector<DigestChainEntry>* chain) {
    std::string next = path;
    while (!next.empty()) {
        OpenLink part;
        const DiskLibError error = part.Open(next.c_str(), OPEN_NOIO | OPEN_PARENT, ring);
        if (!DiskLibOk(error)) {
            return DigestFailed("open", next.c_str(), error);
        }
        for (int32_t i = 0; i < part.info->numLinks; i++) {
            chain->push_back({part.info->linkFileNames[i], false});
        }
        next.clear();
        char* text = nullptr;
        // The parent of a linked clone isn't followed, so the clone ends the list and is treated
        // as a base. If no path can be found, text stays null and the list ends as well.
        if (part.info->nativeParentHint != nullptr && !part.info->isNativeLinkedClone) {
            DiskLib_GetParentFullPath(chain->back().path.c_str(), part.info->nativeParentHint,
                                      &text);
        }
        const Owned<char> parent(text);
        // Keeps a hint that leads back into the list from making the loop endless. Files are
        // compared instead of names, since one file can be reached by several paths.
        const bool isKnown =
            parent != nullptr && std::any_of(chain->begin(), chain->end(), [&](const auto& entry) {
                return File_IsSameFile(entry.path.c_str(), parent.get());
            });
        if (parent != nullptr && !isKnown && File_Exists(parent.get())) {  // it may be deleted
            // Marked only when the parent is really followed. With a parent that is gone the link
            // stays unmarked and becomes the base.
            chain->back().isSnapshot = true;
            next = parent.get();
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DigestCreateDisk(const char* path, DiskLibHandle link, const DiskLibInfo* info,
                              bool isSnapshot, const std::string& below,
                              const DigestConfigOptions* options,
                              const DigestVersionParams& version) {
    // An ordinary link above another gets a child digest. No size is worked out for it, unlike for
    // the two kinds below.
    if (!below.empty() && !isSnapshot) {
        return DigestCreateChild(path, below.c_str(), info->topCreateType,
                                 DigestDataGrain(link, info));
    }
    uint64_t capacity = 0;
    const DigestLibError sizeError =
        DigestLib_FileGetCreateSize(info->capacity, options, &version, &capacity);
    if (sizeError != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("find the size of", path, sizeError);
    }
    // A base starts out as not supported and so goes straight to CreateBase. A snapshot gets there
    // only if storage can't take one of the digest below; any other error of CreateSnapshot is
    // returned without a second try.
    const DiskLibError error =
        !below.empty() ? CreateSnapshot(path, below.c_str(), capacity) : DISKLIB_NOTSUPPORTED;
    return error == DISKLIB_NOTSUPPORTED ? CreateBase(path, link, info, capacity) : error;
}

DiskLibError DiskLibDigestDisableInt(const char* path, KeySafeUserRing* ring, bool force) {
    {
        OpenLink disk;  // nobody else may use it
        // The disk is closed again at the end of the scope, as DisableLink opens it anew. With
        // force the parents must open, too.
        const DiskLibError error = disk.Open(path, OPEN_LOCK | (force ? OPEN_PARENT : 0), ring);
        if (!DiskLibOk(error)) {
            return DigestFailed("open", path, error);
        }
    }
    std::vector<DigestChainEntry> links = {{path, false}};
    DiskLibError error = DISKLIB_SUCCESS;
    // Without force only the given disk is treated; with it the list is built anew and covers the
    // whole chain.
    if (force) {
        links.clear();
        error = DiskLibDigestGetChainList(path, ring, &links);
    }
    // Goes from the top down, so a child digest is removed before the one it builds on. The first
    // error stops it, and the links further down keep theirs.
    for (size_t i = 0; i < links.size() && DiskLibOk(error); i++) {
        error = DisableLink(links[i].path.c_str(), ring, force);
    }
    return error;
}

DiskLibError DiskLib_DigestEnableWithParam(const char* path, KeySafeUserRing* ring,
                                           DiskLibProgressFunc progress, void* progressData,
                                           const DigestConfigOptions* options) {
    return DiskLibDigestEnableInt(path, ring, options, false, progress, progressData);
}

DiskLibError DiskLib_DigestEnable(const char* path, KeySafeUserRing* ring,
                                  DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_DigestEnableWithParam(path, ring, progress, progressData, nullptr);
}

DiskLibError DiskLib_DigestRecover(const char* path, KeySafeUserRing* ring,
                                   DiskLibProgressFunc progress, void* progressData) {
    // Links without a digest get one with its layout but no computed hashes, and existing digests
    // are kept.
    return DiskLibDigestEnableInt(path, ring, nullptr, true, progress, progressData);
}

DiskLibError DiskLib_DigestReconstructChain(const char* path, KeySafeUserRing* ring,
                                            DiskLibProgressFunc progress, void* progressData) {
    return DiskLib_DigestRecover(path, ring, progress, progressData);
}

DiskLibError DiskLib_DigestDisable(const char* path, KeySafeUserRing* ring, bool force) {
    bool isChain = false;
    {
        // Closed before the disabling below, which takes the lock itself.
        OpenLink disk;
        const DiskLibError error = disk.Open(path, OPEN_PARENT | OPEN_LOCK, ring);
        if (!DiskLibOk(error)) {
            return DigestFailed("open", path, error);
        }
        if (disk.Digest().empty()) {
            DISKLIB_LOG(logError, "LIB_DIGEST   ", "No digest disk associated.");
            return DISKLIB_INVAL;
        }
        isChain = disk.info->numLinks > 1;
    }
    // A chain of several links keeps its digests unless force is given, and the call still
    // succeeds.
    return isChain && !force ? DISKLIB_SUCCESS : DiskLibDigestDisableInt(path, ring, force);
}

DiskLibError DiskLib_DigestRecomputeWithParam(const char* path, KeySafeUserRing* ring,
                                              DiskLibProgressFunc progress, void* progressData,
                                              const DigestConfigOptions* options) {
    // Other options can't be applied to the digest that exists, so it is dropped and created anew.
    // Without options the hashes are computed again in place.
    if (options != nullptr) {
        return RecomputeFull(path, ring, progress, progressData, options);
    }
    OpenLink disk;
    DiskLibError error = disk.Open(path, OPEN_PARENT | OPEN_LOCK, ring);
    if (!DiskLibOk(error)) {
        return DigestFailed("open disk", path, error);
    }
    const DigestLibError digestError =
        disk.handle->digest != nullptr
            ? DigestLib_FileHashRecompute(disk.handle->digest, progress, progressData)
            : DIGESTLIB_FILENOTFOUND;
    if (digestError != DIGESTLIB_SUCCESS) {
        return DigestLibFailed("recompute hashes for", path, digestError);
    }
    // Closed by hand because the close can fail and the caller must hear of it. The handle is then
    // cleared, or the destructor would close it twice.
    error = DiskLib_Close(disk.handle);
    disk.handle = nullptr;
    return error;
}

DiskLibError DiskLib_DigestRecompute(const char* path, KeySafeUserRing* ring,
                                     DiskLibProgressFunc progress, void* progressData, bool full) {
    // Even without options, full replaces the digest of the top link instead of rewriting its
    // hashes.
    return full ? RecomputeFull(path, ring, progress, progressData, nullptr)
                : DiskLib_DigestRecomputeWithParam(path, ring, progress, progressData, nullptr);
}

DiskLibError DiskLib_DigestNeedRecompute(const char* path, KeySafeUserRing* ring, bool* needed) {
    OpenLink disk;
    const DiskLibError error = disk.Open(path, OPEN_LOCK, ring);
    // An opened disk without a digest is reported as DISKLIB_INVAL, and the caller's flag is then
    // left untouched.
    if (!DiskLibOk(error) || disk.handle->digest == nullptr) {
        return DigestFailed("find the digest of", path, DiskLibOk(error) ? DISKLIB_INVAL : error);
    }
    *needed = DigestLib_FileNeedRecompute(disk.handle->digest);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_DigestCheck(const char* path, KeySafeUserRing* ring, bool flag,
                                 DiskLibProgressFunc progress, void* progressData, uint32_t* count,
                                 DigestDiskError** errors) {
    *count = 0;
    *errors = nullptr;
    // Both results were cleared first, so the caller may pass them to DiskLib_DigestFreeDiskError
    // even if the open fails.
    OpenLink disk;
    const DiskLibError error = disk.Open(path, OPEN_PARENT | OPEN_LOCK, ring);
    if (!DiskLibOk(error) || disk.handle->digest == nullptr) {
        return DigestFailed("find the digest of", path, DiskLibOk(error) ? DISKLIB_INVAL : error);
    }
    const DigestLibError digestError =
        DigestLib_DiskCheck(disk.handle->digest, flag, progress, progressData, count, errors);
    return digestError == DIGESTLIB_SUCCESS ? DISKLIB_SUCCESS
                                            : DigestLibFailed("check digest of", path, digestError);
}

void DiskLib_DigestFreeDiskError(uint32_t count, DigestDiskError* errors) {
    // The count must be the one that came with the array, as each entry owns two buffers. Zero and
    // null are fine: the loop doesn't run, and free ignores a null pointer.
    for (uint32_t i = 0; i < count; i++) {
        free(errors[i].stored);
        free(errors[i].computed);
    }
    free(errors);
}
