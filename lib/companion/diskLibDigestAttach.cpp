// Giving a disk a digest that exists, or empty ones for its chain.
#include <cstdlib>
#include <string>
#include <vector>

#include "base/isZeroInt.h"
#include "base/owned.h"
#include "companion/diskLibDigestInt.h"
#include "disk/diskLibIdentityInt.h"
#include "io/file.h"
#include "object/objLib.h"

namespace {

// Attaches a digest to a disk: either an existing file is moved to the place derived from the
// disk's path, or empty digests are created along the chain. One Attaching object serves one call,
// and Run drives it: check the options and the given file, open the disk, clear the place, move or
// create, then register. The open disk, its info and the target path are shared by these steps, so
// Open must succeed before the later ones run. Registering comes last, so the disk names a digest
// only once it is in place.
constexpr uint32_t knownPlaces =
    DIGEST_ATTACH_IF_NONE | DIGEST_ATTACH_REPLACE | DIGEST_ATTACH_CREATE;

// One disk on its way to a digest.
class Attaching {
public:
    // Keeps the pointers without copying the strings, so both paths must outlive the object.
    Attaching(const char* path, const char* digestPath, KeySafeUserRing* keyRing, uint32_t flags)
        : given(digestPath), options(flags), ring(keyRing), diskPath(path) {}
    // Closes the disk on every way out of Run, so its early returns need no cleanup. The handle is
    // still null when CheckGiven refused the call.
    ~Attaching() {
        if (disk != nullptr) {
            DiskLib_Close(disk);
        }
    }
    Attaching(const Attaching&) = delete;
    Attaching& operator=(const Attaching&) = delete;

    // The order matters: the given file is checked before the disk is opened, and the old digest
    // is removed only after both have passed.
    DiskLibError Run() {
        DiskLibError error = CheckGiven();
        if (DiskLibOk(error)) {
            error = Open();
        }
        if (!DiskLibOk(error)) {
            return error;
        }
        const bool creates = (options & DIGEST_ATTACH_CREATE) != 0;
        const bool exists = File_Exists(target.c_str());
        // However it is spelt.
        const bool isInPlace =
            given != nullptr && (exists ? File_IsSameFile(given, target.c_str()) : target == given);
        // Attaching the digest that the disk already names is a success that changes nothing, for
        // example with DIGEST_ATTACH_REPLACE (0x2). With DIGEST_ATTACH_CREATE alone (0x4) the test
        // fails, since 0x4 & ~0x4 is 0, and the digest is made anew.
        if (isInPlace && exists && info->digestFilename != nullptr &&
            (options & ~DIGEST_ATTACH_CREATE) != 0) {
            DISKLIB_LOG(logInfo, "LIB_DIGEST   ", "The digest '%s' is already attached.",
                        target.c_str());
            return DISKLIB_SUCCESS;
        }
        // A given file that already lies in the right place must survive a replace, as it is the
        // very one to attach. Creating clears the place in either case.
        if (exists && (creates || (!isInPlace && (options & DIGEST_ATTACH_REPLACE) != 0))) {
            error = RemoveOld();
        }
        if (DiskLibOk(error) && creates) {
            error = CreateChain();
        } else if (DiskLibOk(error) && !isInPlace) {
            // The given file leaves its old path here. One that is in place already needs no move,
            // just the registration below.
            error = DiskLib_Move(given, target.c_str(), nullptr, nullptr, nullptr);
        }
        return DiskLibOk(error) ? Register() : DigestFailed("attach", target.c_str(), error);
    }

private:
    // A disk that holds anything but a digest must not become one: it would be deleted as such.
    static bool LooksLikeDigest(const char* path) {
        DiskLibHandle handle = nullptr;
        OwnedDiskLibInfo info;
        if (DigestIsDigest(path)) {
            return true;
        }
        // Opened for reading alone, because the file may turn out to be an ordinary disk.
        constexpr DiskLibOpenFlags reading = OPEN_LOCK | OPEN_PARENT | OPEN_RDONLY;
        if (!DiskLibOk(DigestOpenDisk(path, reading, 0, &handle, &info))) {
            return false;
        }
        DigestHeader header = {};
        const bool isRead =
            DiskLibOk(DiskLib_Read(handle, 0, DIGEST_HEADER_SECTORS, &header, nullptr, nullptr));
        DiskLib_Close(handle);
        // A digest that was created but never initialised has no magic yet. It is accepted if its
        // header is all zeros and its CID is unchanged; zeros alone could also be the start of a
        // disk that holds data further on.
        const bool isNew = info->cidUnchanged && IsZero(&header, sizeof header);
        return isRead && (header.magic == DIGEST_MAGIC || isNew);
    }

    // Without a given file the options must contain CREATE and may add just NATIVE: 0x4 and 0xC
    // pass, 0x8 lacks CREATE, and 0x5 contains the forbidden 0x1. With a given file at least one
    // of the bits in knownPlaces is needed, so 0x8 alone fails there too.
    DiskLibError CheckGiven() const {
        const uint32_t allowed =
            given != nullptr ? UINT32_MAX : DIGEST_ATTACH_CREATE | DIGEST_ATTACH_NATIVE;
        const uint32_t needed = given != nullptr ? knownPlaces : DIGEST_ATTACH_CREATE;
        if (diskPath == nullptr || (options & ~allowed) != 0 || (options & needed) == 0) {
            DISKLIB_LOG(logError, "LIB_DIGEST   ", "Invalid option 0x%x", options);
            return DISKLIB_INVAL;
        }
        // With CREATE as the sole option the given path merely gets compared with the target, so
        // the file's content doesn't matter.
        if (given == nullptr || (options & ~DIGEST_ATTACH_CREATE) == 0) {
            return DISKLIB_SUCCESS;
        }
        return LooksLikeDigest(given) && DiskLibOk(DigestMarkDisk(given))
                   ? DISKLIB_SUCCESS
                   : DigestFailed("use as digest", given, DISKLIB_INVAL);
    }

    DiskLibError Open() {
        DiskLibInfo* record = nullptr;
        DiskLibError error =
            DiskLib_OpenWithInfo(diskPath, OPEN_NOIO | OPEN_PARENT, ring, &disk, &record);
        // Taken over before the error is looked at, so that the record has an owner on the failing
        // path too.
        info.reset(record);
        if (!DiskLibOk(error)) {
            return DigestFailed("open", diskPath, error);
        }
        DigestLibGetVersionParams(&version);
        error = DigestCheckDisk(info.get(), version);
        if (DiskLibOk(error) && (options & DIGEST_ATTACH_IF_NONE) != 0 &&
            info->digestFilename != nullptr) {
            DISKLIB_LOG(logError, "LIB_DIGEST   ", "A digest disk '%s' is already attached.",
                        info->digestFilename);
            error = DISKLIB_INVAL;
        }
        // Derived from the top link, whatever name the disk currently records for its digest.
        target = Owned<char>(DiskLib_GenerateDigestFileName(info->linkFileNames[0])).get();
        return error;
    }

    // A disk without object parameters counts as a plain file. The digest's handle is closed
    // before its file goes, and the disk forgets the name last, so a failure on the way leaves it
    // registered.
    DiskLibError RemoveOld() {
        const ObjType type = info->objParams != nullptr ? info->objParams->objType : OBJ_TYPE_FILE;
        if (type != OBJ_TYPE_FILE && info->nativeParentHint != nullptr) {
            return DISKLIB_NOTSUPPORTED;  // storage may need the old one for others
        }
        const DiskLibError closeError = DiskLib_ClearDigestDiskHandle(disk);
        const DiskLibError error =
            DiskLibOk(closeError) ? DigestMakeRoom(target.c_str()) : closeError;
        return DiskLibOk(error) ? DigestUnregister(disk) : error;
    }

    // The digest of a link below, which only other disks may name.
    static std::string DigestOf(const char* path, KeySafeUserRing* ring, bool* isNamed) {
        DiskLibHandle handle = nullptr;
        DiskLibInfo* record = nullptr;
        *isNamed = false;
        if (!DiskLibOk(DiskLib_OpenWithInfo(path, OPEN_NOIO, ring, &handle, &record))) {
            return "";
        }
        const OwnedDiskLibInfo link(record);
        DiskLib_Close(handle);
        *isNamed = link->digestFilename != nullptr;
        return Owned<char>(*isNamed ? DiskLib_DigestGetDigestPathname(path, link->digestFilename)
                                    : DiskLib_GenerateDigestFileName(path))
            .get();
    }

    // Those of links that have digests are kept, as other disks may share them.
    DiskLibError CreateChain() {
        std::vector<DigestChainEntry> chain;
        std::vector<std::string> made;
        std::string below;
        DiskLibError error = DiskLibDigestGetChainList(diskPath, ring, &chain);
        // Runs from the bottom link up to the top one at index 0, because each new digest is told
        // the path of the one below. With three links i is 3, 2, 1, and `below` is empty for i =
        // 3. The top link (i == 1) always gets a new digest.
        for (size_t i = chain.size(); i > 0 && DiskLibOk(error); i--) {
            bool isNamed = false;
            const std::string path = DigestOf(chain[i - 1].path.c_str(), ring, &isNamed);
            if (i == 1 || !isNamed || !File_Exists(path.c_str())) {
                error = CreateOne(chain[i - 1], path.c_str(), below, &made);
            }
            below = path;
        }
        // Undoes the digests made by this call, newest first, so children go before their parents.
        // Those that were kept aren't in the list.
        while (!DiskLibOk(error) && !made.empty()) {
            DigestLib_FileUnlink(made.back().c_str());
            made.pop_back();
        }
        return error;
    }

    DiskLibError CreateOne(const DigestChainEntry& entry, const char* path,
                           const std::string& below, std::vector<std::string>* made) {
        DiskLibHandle link = nullptr;
        DiskLibInfo* record = nullptr;
        DiskLibError error =
            DiskLib_OpenWithInfo(entry.path.c_str(), OPEN_NOIO, ring, &link, &record);
        const OwnedDiskLibInfo linkInfo(record);
        if (!DiskLibOk(error)) {
            return error;
        }
        error = DigestMakeRoom(path);
        if (DiskLibOk(error)) {
            error = DigestCreateDisk(path, link, linkInfo.get(), entry.isSnapshot, below, nullptr,
                                     version);
        }
        if (DiskLibOk(error)) {
            // Noted before the header is written, so that CreateChain also deletes a digest whose
            // initialisation fails.
            made->push_back(path);
        }
        if (DiskLibOk(error) && (below.empty() || entry.isSnapshot)) {
            // Nobody else ever gives it a header, as only the top link names a digest.
            DigestLibFile* digest = nullptr;
            DigestLibError digestError = DigestLib_FileInit(
                path, nullptr, &version, linkInfo->capacity, true, linkInfo->CID, link, &digest);
            if (digestError == DIGESTLIB_SUCCESS) {
                digestError = DigestLib_FileClose(digest);
            }
            if (digestError != DIGESTLIB_SUCCESS) {
                error = DigestLibFailed("initialise", path, digestError);
            }
        }
        // The link stays open until here, as both creating and initialising the digest use its
        // handle.
        DiskLib_Close(link);
        return error;
    }

    // Expects the digest at the target path, whether it was moved, created or there before. The
    // handle is closed before the disk is told the name; digestInfo stays usable, as it is owned
    // separately.
    DiskLibError Register() {
        DiskLibHandle digest = nullptr;
        OwnedDiskLibInfo digestInfo;
        DiskLibError error = DigestOpenDisk(target.c_str(), OPEN_NOIO, 0, &digest, &digestInfo);
        if (!DiskLibOk(error)) {
            return DigestFailed("reopen digest disk", target.c_str(), error);
        }
        if (info->numLinks > 1) {
            error = NameParent(digest, digestInfo.get());
        }
        DiskLib_Close(digest);
        if (DiskLibOk(error)) {
            error = DigestRegister(disk, target.c_str(),
                                   digestInfo->objParams != nullptr &&
                                       digestInfo->objParams->objType == OBJ_TYPE_BREL);
        }
        return DiskLibOk(error) ? error : DigestFailed("register", target.c_str(), error);
    }

    // Links the digest to that of the disk's parent, which is link 1, so the parent's digest must
    // exist and open. Otherwise the caller gets DISKLIB_INVAL, and the real cause goes to
    // DigestFailed.
    DiskLibError NameParent(DiskLibHandle digest, DiskLibInfo* digestInfo) const {
        bool isNamed = false;
        const std::string path = DigestOf(info->linkFileNames[1], ring, &isNamed);
        DiskLibHandle parent = nullptr;
        OwnedDiskLibInfo parentInfo;
        DiskLibError error = DigestOpenDisk(path.c_str(), OPEN_NOIO, 0, &parent, &parentInfo);
        if (!DiskLibOk(error)) {
            DigestFailed("open digest parent", path.c_str(), error);
            return DISKLIB_INVAL;
        }
        DiskLib_Close(parent);
        char* hint = nullptr;
        error = DiskLibGetRelativeFilePath(target.c_str(), path.c_str(), &hint);
        if (DiskLibOk(error)) {
            // The old hint is freed and the new one passes to digestInfo. Hint and parent CID are
            // set together, since a child is matched to its parent by both.
            free(digestInfo->parentFileNameHint);
            digestInfo->parentFileNameHint = hint;
            digestInfo->parentCID = parentInfo->CID;
            error = DiskLib_SetInfo(digest, digestInfo);
        }
        return error;
    }

    const char* given;
    const uint32_t options;
    KeySafeUserRing* ring;
    const char* diskPath;
    DiskLibHandle disk = nullptr;
    OwnedDiskLibInfo info;
    DigestVersionParams version = {};
    std::string target;  // where the digest belongs
};

}  // namespace

DiskLibError DiskLib_DigestDiskAttach(const char* path, const char* digestPath,
                                      KeySafeUserRing* ring, uint32_t options, DiskLibProgressFunc,
                                      void*) {
    // The temporary object lives until Run has returned, so the disk is closed again before the
    // caller gets the result.
    return Attaching(path, digestPath, ring, options).Run();
}
