/*
 * Ties sidecar files to the disk they belong to. The disk's database holds a list of keys and file
 * names, and the SidecarContext of an open handle holds the same in memory. DiskLibSidecarInit
 * fills the context from the list, and DiskLibSidecarUpdateConfig writes the list from the context
 * after a change. Where both files and list change, new files are made before the list names them,
 * and old ones go after it has stopped to. Copies for clones, collapsed links and new keys go
 * through CopySidecars, under random names, so that nothing is overwritten.
 */
#include "companion/diskLibSidecar.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/random.h"
#include "base/util.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibKeysInt.h"
#include "disk/diskLinkNativeInt.h"
#include "disk/sidecarsInt.h"
#include "filter/filtLib.h"
#include "io/file.h"
#include "io/fileCopy.h"
#include "io/fileIO.h"
#include "object/keySafeUserRing.h"
#include "object/objDesc.h"
#include "platform/cryptoHash.h"
#include "system/posix.h"

#define SIDECAR_LOG(level, format, ...) DISKLIB_LOG(level, "LIB_SIDECAR ", format, __VA_ARGS__)

namespace {

constexpr char databaseKey[] = "sidecars";
constexpr char metadataKey[] = "hrbmdsidecar";  // what the keys of a disk's metadata begin with
constexpr char blanks[] = " \t\r\n";
// Both the alignment of the copy buffer and the unit of its requests, because the sidecars are
// opened unbuffered.
constexpr uint64_t blockSize = 4096;
constexpr uint64_t progressStep = 512;  // of each sidecar

using Infos = std::vector<SidecarInfo*>;

// Only the low byte decides: 0x0200 passes for success, 0x0203 doesn't. Comparing a result with
// OBJLIB_SUCCESS would be a stricter test.
constexpr bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Hands the error through unchanged, so that callers can log and return in one expression. Success
// isn't logged.
DiskLibError Failure(const char* what, const char* name, DiskLibError error) {
    if (!DiskLibOk(error)) {
        Log("DISKLIB-LIB_SIDECAR : Failed to %s '%s': %s (%d).\n", what, name,
            DiskLib_Err2String(error), error);
    }
    return error;
}

DiskLibError Failure(const char* what, const char* name, ObjLibError error) {
    return Failure(what, name, DiskLib_MakeErrorFromObj(error));
}

// Doesn't make a context: a valid handle without one gets DISKLIB_NOIO, as happens after
// DiskLibSidecarInit has passed over a no-I/O disk. With DISKLIB_INVAL the output isn't written,
// so callers set it to null beforehand.
DiskLibError GetContext(DiskLibHandle handle, SidecarContext** context) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    *context = handle->sidecars;
    if (*context == nullptr) {
        Log("DISKLIB-LIB_SIDECAR : There is no sidecar context for this handle.\n");
        return DISKLIB_NOIO;
    }
    return DISKLIB_SUCCESS;
}

// Only the array is freed here. The records belong to the context, so the result is of use just as
// long as the context lives and keeps them; what is written to a record is seen by the context,
// too.
Infos InfosOf(const SidecarContext* context) {
    SidecarInfo** list = nullptr;
    uint32_t count = 0;
    Sidecar_GetInfo(context, &list, &count);
    const Owned<SidecarInfo*> owned(list);
    return {list, list + count};
}

// The first link is the disk itself, the one whose database and directory the handle's sidecars go
// with.
const char* DiskPath(DiskLibHandle handle) {
    return DiskLinkFileName(handle->chain->links);
}

std::string BaseOf(const char* path) {
    char* text = nullptr;
    File_GetPathName(path, nullptr, &text);
    return Owned<char>(text).get();
}

std::string DirectoryOf(const char* path) {
    char* text = nullptr;
    File_GetPathName(path, &text, nullptr);
    return Owned<char>(text).get();
}

// --- The list in the disk's database: pairs of key and file name

bool IsValidKey(const char* key) {
    // A key has to come back from the list as it went in. Split cuts at ',' and ';', and Trim
    // drops blanks at the ends, so "a " would return as "a". Blanks inside are fine. The length is
    // tested first because strchr also finds the null that ends an empty key.
    const size_t length = key != nullptr ? strlen(key) : 0;
    return length > 0 && strpbrk(key, ",;") == nullptr && strchr(blanks, key[0]) == nullptr &&
           strchr(blanks, key[length - 1]) == nullptr;
}

// " a b\t" becomes "a b": the first other character is at 1, the last at 3, which makes a length
// of 3. Text of nothing but blanks becomes empty.
std::string Trim(const std::string& text) {
    const size_t first = text.find_first_not_of(blanks);
    return first != std::string::npos
               ? text.substr(first, text.find_last_not_of(blanks) - first + 1)
               : "";
}

// Empty fields are dropped, so "a,x;;b,y;" split at ';' gives two entries. It also means that ",x"
// split at ',' gives one field, not two, which the reader of the list then takes for malformed.
std::vector<std::string> Split(const std::string& text, char delimiter) {
    std::vector<std::string> fields;
    for (size_t start = 0; start < text.size();) {
        const size_t end = std::min(text.find(delimiter, start), text.size());
        if (end > start) {
            fields.push_back(text.substr(start, end - start));
        }
        start = end + 1;
    }
    return fields;
}

DiskLibError GetLinkInfo(DiskLink* link, OwnedDiskLinkInfo* info) {
    DiskLinkInfo* record = nullptr;
    const DiskLibError error = DiskLinkGetInfo(link, &record);
    // Before the error is looked at, so that a record is owned whatever the outcome.
    info->reset(record);
    return error;
}

// One bad entry fails the whole list, but the entries before it have been added by then. Callers
// therefore drop the context on an error instead of using a part of the list.
DiskLibError DiskLibSidecarAddFromDDB(const std::string& value, DiskLink* disk,
                                      SidecarContext* context) {
    OwnedDiskLinkInfo info;
    const DiskLibError error = GetLinkInfo(disk, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    // A sidecar is deleted one day, and the disk's own files with it if they passed for one.
    const auto isDisks = [&](const std::string& path) {
        return File_IsSameFile(path.c_str(), info->fileName) ||
               std::any_of(info->extents.begin(), info->extents.end(), [&](const ExtentInfo* one) {
                   return one->fileName != nullptr && File_IsSameFile(path.c_str(), one->fileName);
               });
    };
    const std::string directory = DirectoryOf(info->fileName);
    for (const std::string& entry : Split(value, ';')) {
        // "k1, sub/x.vmfd" gives the key "k1" and the name "x.vmfd": the directory is cut off, and
        // that of the disk put in its place. Fields after the second are ignored.
        const std::vector<std::string> fields = Split(entry, ',');
        const std::string key = !fields.empty() ? Trim(fields[0]) : "";
        // Only beside the disk, whatever its database says.
        const std::string name = fields.size() > 1 ? BaseOf(Trim(fields[1]).c_str()) : "";
        if (key.empty() || name.empty()) {
            SIDECAR_LOG(logError, "Malformed sidecar DDB entry \"%s\".", entry.c_str());
            return DISKLIB_INVAL;
        }
        const std::string path = directory + "/" + name;
        // The disk's own files are ruled out first, so that such a path doesn't get into the
        // context.
        if (isDisks(path) || Failed(Sidecar_Add(context, key.c_str(), path.c_str()))) {
            SIDECAR_LOG(logError, "Failed to add sidecar entry for filter '%s'.", key.c_str());
            return DISKLIB_INVAL;
        }
    }
    return DISKLIB_SUCCESS;
}

// The counterpart of DiskLibSidecarAddFromDDB: "k1" at /d/x.vmfd and "k2" at /d/y.vmfd become
// "k1,x.vmfd;k2,y.vmfd". Without directories the list stays true when the disk and its sidecars
// move together.
std::string ValueOf(const Infos& infos) {
    std::string value;
    for (const SidecarInfo* info : infos) {
        value += value.empty() ? "" : ";";
        value.append(info->key).append(",").append(BaseOf(info->path));
    }
    return value;
}

// What the disk has, but for the sidecar that is about to go.
DiskLibError DiskLibSidecarUpdateConfig(DiskLibHandle handle, const char* without = nullptr) {
    // Writes from the context, so a change has to be made there first. The exception is a sidecar
    // to be deleted: the context still has it, and only the copy of the list made here leaves it
    // out.
    Infos infos = InfosOf(handle->sidecars);
    std::erase_if(infos, [&](const SidecarInfo* info) {
        return without != nullptr && strcasecmp(info->key, without) == 0;
    });
    // With no sidecars left the entry is removed from the database, not set to an empty value.
    const std::string value = ValueOf(infos);
    const DiskLibError error = value.empty()
                                   ? DiskLibDBRemove(handle, databaseKey, false)
                                   : DiskLibDBSet(handle, databaseKey, value.c_str(), false, false);
    return Failure("set value for DDB", databaseKey, error);
}

// --- Names

bool IsOwn(const SidecarContext* context, const char* path) {
    // Compares the paths as text, not the files behind them. A missing context owns nothing.
    const Infos infos = context != nullptr ? InfosOf(context) : Infos();
    return std::any_of(infos.begin(), infos.end(),
                       [&](const SidecarInfo* info) { return strcmp(info->path, path) == 0; });
}

// A symbolic link takes up the name even when what it points to is gone.
bool IsTaken(const char* path) {
    return File_Exists(path) || File_IsSymLink(path);
}

// A name that nothing has; empty after many tries.
std::string DiskLibSidecarMakeFileNameRandom(const char* diskPath, const char* key) {
    constexpr int attempts = 11;
    for (int i = 0; i < attempts; i++) {
        // The 16 bytes become 32 hex digits behind the key. They only go into the hash in the file
        // name, so the name gets no longer, and the list keeps the plain key.
        uint8_t bytes[16];
        char digits[2 * sizeof bytes + 1] = {};
        if (!Random_Crypto(sizeof bytes, bytes)) {
            // Callers can't tell this from running out of tries: both give an empty name, which
            // they turn into DISKLIB_FILEEXISTS.
            return "";
        }
        for (size_t at = 0; at < sizeof bytes; at++) {
            // Writes two digits and a null, which the next round overwrites. The last round ends
            // at 33 characters, the size of the array.
            snprintf(digits + 2 * at, 3, "%02X", bytes[at]);
        }
        const Owned<char> name(
            DiskLib_SidecarMakeFileName(diskPath, (std::string(key) + digits).c_str()));
        if (!IsTaken(name.get())) {
            return name.get();
        }
    }
    SIDECAR_LOG(logError, "Failed to generate sidecar file name for %s", key);
    return "";
}

// The usual name, unless another disk's sidecar has it.
std::string NewName(const char* diskPath, const char* key) {
    // The name is free only at the time of the test. GiveName still has to deal with somebody who
    // takes it in between.
    const Owned<char> usual(DiskLib_SidecarMakeFileName(diskPath, key));
    return !IsTaken(usual.get()) ? usual.get() : DiskLibSidecarMakeFileNameRandom(diskPath, key);
}

// --- Flags and keys

uint32_t DiskLibSidecarOpenFlagsFromDiskFlags(DiskLibOpenFlags flags) {
    // Unbuffered in both cases, which is why DiskLibSidecarCopy works in whole blocks. OPEN_RDONLY
    // goes before OPEN_MULTIWRITER: with both set the sidecar is opened for reading only.
    constexpr uint32_t readOnly = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_UNBUFFERED;
    constexpr uint32_t readWrite = readOnly | FILEIO_OPEN_ACCESS_WRITE;
    // Left out for a disk that several hosts write to, which gets the multi-writer lock in its
    // stead. On other hosts a disk that isn't shared asks for no particular lock.
    const uint32_t lock = HostType_OSIsMlb() ? uint32_t{FILEIO_OPEN_ACCESS_MANDATORY_LOCK} : 0;
    if ((flags & OPEN_RDONLY) != 0) {
        return readOnly | lock;
    }
    return (flags & OPEN_MULTIWRITER) != 0 ? readWrite | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK
                                           : readWrite | lock;
}

// The key of an encrypted disk, for its sidecars; none for others.
DiskLibError DiskLibSidecarGetUserRing(DiskLink* disk, OwnedKeySafeUserRing* ring) {
    // Three outcomes: a disk without encryption is a success with the ring left empty, one with a
    // cipher context gets a ring made from it, and one that has a key safe but no cipher context
    // was opened without its key and fails with DISKLIB_NEEDKEY.
    OwnedDiskLinkInfo link;
    DiskLibError error = GetLinkInfo(disk, &link);
    if (!DiskLibOk(error) || (link->cipherCtx == nullptr && !link->hasKeySafe)) {
        return error;
    }
    KeySafeUserRing* made = nullptr;
    error = link->cipherCtx != nullptr ? DiskLibCreateUserRingFromCipherCtx(link->cipherCtx, &made)
                                       : DISKLIB_NEEDKEY;
    ring->reset(made);
    return Failure("get user ring for sidecars of", link->fileName, error);
}

// --- Copying

// Several sidecars as one operation.
struct Progress {
    DiskLibProgressFunc function;
    void* data;
    uint64_t count;
    uint64_t index = 0;  // of the one being copied

    // False means that the user cancelled; without a function the work goes on. With three
    // sidecars the total is 1536, and the second one half done is 512 + 256 = 768. The size
    // mustn't be 0, which holds because an empty sidecar has no pieces to report.
    bool Report(uint64_t done, uint64_t size) const {
        return function == nullptr ||
               function(data, index * progressStep + done * progressStep / size,
                        count * progressStep);
    }
};

// An empty sidecar skips the loop and is only truncated and synced. The handles stay open, and a
// half-written destination is left to the caller to delete.
DiskLibError DiskLibSidecarCopy(ObjHandle source, ObjHandle destination, uint64_t size,
                                const Progress& progress) {
    constexpr uint64_t pieceSize = 1 << 20;
    // The piece size is a multiple of the block size, as aligned_alloc requires and as the
    // rounding below relies on: a rounded piece can't outgrow the buffer.
    const Owned<char> buffer(static_cast<char*>(aligned_alloc(blockSize, pieceSize)));
    for (uint64_t offset = 0; offset < size; offset += pieceSize) {
        // Unbuffered requests take whole blocks, the last one ends with the file.
        const uint64_t length = std::min(size - offset, pieceSize);
        // For a sidecar of 5000 bytes length is 5000 and rounded 8192. The buffer is zeroed from
        // 4096 to 8192 before the read, so nothing of an earlier piece gets behind the data. When
        // length is in whole blocks already, there is nothing to zero.
        const uint64_t rounded = (length + blockSize - 1) / blockSize * blockSize;
        std::fill(buffer.get() + length / blockSize * blockSize, buffer.get() + rounded, '\0');
        ObjLibError error = ObjLib_Pread(source, buffer.get(), length, offset);
        if (Failed(error)) {
            // The exact length is tried first, and whole blocks if that is refused. Reading past
            // the end then reports OBJLIB_READ_EOF, which is expected when the piece was rounded
            // up. If it wasn't, the source is shorter than its size says, and the error stands.
            error = ObjLib_Pread(source, buffer.get(), rounded, offset);
            if (error == OBJLIB_READ_EOF && rounded != length) {
                error = OBJLIB_SUCCESS;
            }
        }
        if (!Failed(error)) {
            error = ObjLib_Pwrite(destination, buffer.get(), rounded, offset);
        }
        if (Failed(error)) {
            return Failure("copy", "sidecar data", error);
        }
        if (!progress.Report(offset + length, size)) {
            SIDECAR_LOG(logInfo, "%s", "Sidecar clone operation cancelled.");
            return DISKLIB_CANCELLED;
        }
    }
    // Cuts off what the rounding added: 8192 bytes written become 5000 again.
    ObjLibError error = ObjLib_Truncate(destination, size, 0);
    if (!Failed(error)) {
        // The data has to be on the storage before a list names the copy and the old sidecar is
        // deleted.
        error = ObjLib_Sync(destination);
    }
    return Failure("write out", "sidecar data", error);
}

// Copies a sidecar into a new file, encrypted with the destination's key.
DiskLibError DiskLibSidecarOpenAndCopyInt(const SidecarInfo* info, KeySafeUserRing* sourceRing,
                                          const std::string& path, KeySafeUserRing* ring,
                                          const Progress& progress) {
    // A sidecar that is open is read through the handle it has. Only one opened here is closed
    // again at the end, so the context's handle stays as it was.
    ObjHandle source = info->handle;
    ObjLibError error = OBJLIB_SUCCESS;
    if (source == 0) {
        // Without context and key the opened file isn't entered anywhere, and closing it is up to
        // this function. The same goes for the destination below.
        error = Sidecar_Open(nullptr, nullptr, info->path, 0,
                             DiskLibSidecarOpenFlagsFromDiskFlags(OPEN_RDONLY), SIDECAR_OPEN,
                             sourceRing, &source);
        if (Failed(error)) {
            return Failure("open sidecar", info->path, error);
        }
    }
    uint64_t size = 0;
    ObjHandle destination = 0;
    error = ObjLib_GetSize(source, &size);
    if (!Failed(error)) {
        error = Sidecar_Open(nullptr, nullptr, path.c_str(), size,
                             DiskLibSidecarOpenFlagsFromDiskFlags(0), SIDECAR_CREATE, ring,
                             &destination);
    }
    DiskLibError result = Failure("create sidecar", path.c_str(), error);
    if (DiskLibOk(result)) {
        result = DiskLibSidecarCopy(source, destination, size, progress);
        // An error on closing counts as one of the copy, unless there was one before. Only a file
        // that was created here is deleted: after a failed creation the name may be somebody
        // else's.
        const ObjLibError closeError = ObjLib_Close(&destination);
        result = DiskLibOk(result) ? DiskLib_MakeErrorFromObj(closeError) : result;
        if (!DiskLibOk(result)) {
            Sidecar_DeleteByPath(path.c_str());
        }
    }
    if (info->handle == 0) {
        ObjLib_Close(&source);
    }
    return result;
}

// To another file system. What is encrypted, or names an object elsewhere, goes on doing so.
DiskLibError CopyFile(const char* from, const char* to) {
    if (!File_Copy(from, to, false)) {
        // A failure that left no errno becomes EIO, as an error of 0 would read as success.
        return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : EIO);
    }
    // The copy is opened again only to be synced, because the original is deleted once the list
    // has the new name. A copy that can't be synced is removed.
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    FileIOResult result = FileIO_Open(&file, to, FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN);
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Sync(&file);
        FileIO_Close(&file);
    }
    if (result != FILEIO_SUCCESS) {
        File_UnlinkIfExists(to);
    }
    return DiskLib_MakeErrorFromFileIO(result);
}

// The old name stays, too, if it can: until the disk's list has the new one.
DiskLibError GiveName(const char* from, const char* to, bool* staysBoth) {
    *staysBoth = Posix_Link(from, to) == 0;
    // A hard link refuses a name that exists, where a rename could replace the file. Any other
    // failure, such as a file system without links, leads to the rename, after which only the new
    // name is left.
    if (!*staysBoth && errno == EEXIST) {
        return DISKLIB_FILEEXISTS;  // somebody was faster
    }
    const int systemError = *staysBoth ? 0 : File_Rename(from, to);
    // EXDEV means that the new name is on another file system, where neither link nor rename
    // reaches. After the copy both files exist, which the caller treats like two links: it removes
    // one of them in the end.
    if (systemError != EXDEV) {
        return DiskLib_MakeErrorFromSystem(systemError);
    }
    *staysBoth = true;
    return CopyFile(from, to);
}

struct CopiedSidecar {
    std::string key;
    std::string path;
};

// All or nothing.
DiskLibError CopySidecars(const Infos& infos, KeySafeUserRing* sourceRing, const char* diskPath,
                          KeySafeUserRing* ring, DiskLibProgressFunc function, void* data,
                          std::vector<CopiedSidecar>* copies) {
    // On success copies[i] belongs to infos[i], which DiskLibSidecarRecrypt relies on. On failure
    // the list of copies is empty and their files are gone.
    Progress progress = {function, data, infos.size()};
    for (const SidecarInfo* info : infos) {
        // A random name even if the usual one is free, so that the copies can stand beside the
        // sidecars they are to replace until the list has changed.
        const std::string path = DiskLibSidecarMakeFileNameRandom(diskPath, info->key);
        const DiskLibError error =
            !path.empty() ? DiskLibSidecarOpenAndCopyInt(info, sourceRing, path, ring, progress)
                          : DISKLIB_FILEEXISTS;
        if (!DiskLibOk(error)) {
            // The one that failed has cleaned up after itself, so these are the ones finished
            // before it.
            for (const CopiedSidecar& copy : *copies) {
                Sidecar_DeleteByPath(copy.path.c_str());
            }
            copies->clear();
            return error;
        }
        copies->push_back({info->key, path});
        progress.index++;
    }
    return DISKLIB_SUCCESS;
}

// A context for handles that have none, for as long as this lives.
class BorrowedContext {
public:
    explicit BorrowedContext(DiskLibHandle disk) : handle(disk) {
        // Has to be noted before DiskLibSidecarInit, which sets the pointer. A context that was
        // there already must outlive this object.
        own = handle->sidecars == nullptr;
        // Forced, because a disk opened with OPEN_NOIO has no context otherwise. Users must look
        // at error before they touch the handle's sidecars.
        error = DiskLibSidecarInit(handle, true);
    }
    ~BorrowedContext() {
        if (own) {
            DiskLibSidecarExit(handle);
        }
    }
    BorrowedContext(const BorrowedContext&) = delete;
    BorrowedContext& operator=(const BorrowedContext&) = delete;

    DiskLibError error;

private:
    DiskLibHandle handle;
    bool own;
};

// Opens a listed sidecar or makes a new one, by the action: a listed key is DISKLIB_FILEEXISTS for
// the two that create, an unlisted one is DISKLIB_FILENOTFOUND for SIDECAR_OPEN. With
// SIDECAR_OPEN_OR_RECREATE either will do.
DiskLibError Open(DiskLibHandle handle, const char* key, uint64_t size, uint32_t action,
                  ObjHandle* object) {
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    if (!DiskLibOk(error)) {
        return error;
    }
    if (!IsValidKey(key) || object == nullptr) {
        return DISKLIB_INVAL;
    }
    const bool mustBeNew = action == SIDECAR_CREATE || action == SIDECAR_CREATE_ZEROED;
    char* text = nullptr;
    ObjHandle opened = 0;
    const bool exists = Sidecar_Exists(context, key, &text, &opened);
    std::string path = exists ? Owned<char>(text).get() : "";
    if (exists && mustBeNew) {
        return Failure("create sidecar", key, DISKLIB_FILEEXISTS);
    }
    // The sidecar is open already, and the caller shares that handle. Size and action play no part
    // then.
    if (opened != 0) {
        *object = opened;
        return DISKLIB_SUCCESS;
    }
    if (!exists && action == SIDECAR_OPEN) {
        return Failure("open sidecar", key, DISKLIB_FILENOTFOUND);
    }
    // A new sidecar needs an entry in the database, which a read-only disk can't take. Those it
    // has can still be opened.
    if (!exists && (handle->openFlags & OPEN_RDONLY) != 0) {
        return Failure("create sidecar", key, DISKLIB_RDONLY);
    }
    if (!exists) {
        path = NewName(DiskPath(handle), key);
    }
    OwnedKeySafeUserRing ring;
    error =
        !path.empty() ? DiskLibSidecarGetUserRing(handle->chain->links, &ring) : DISKLIB_FILEEXISTS;
    if (!DiskLibOk(error)) {
        return error;
    }
    const ObjLibError objError = Sidecar_Open(
        context, key, path.c_str(), size, DiskLibSidecarOpenFlagsFromDiskFlags(handle->openFlags),
        action, ring.get(), object);
    if (Failed(objError)) {
        return Failure("open sidecar", key, objError);
    }
    // It is in the list already. Only a new one goes on to be entered.
    if (exists) {
        return DISKLIB_SUCCESS;
    }
    // The file comes first and the list second, so that the list doesn't name something that was
    // never made. If the list can't be written, the new sidecar is deleted again and the caller's
    // handle cleared.
    error = DiskLibSidecarUpdateConfig(handle);
    if (!DiskLibOk(error)) {
        bool deleted = false;
        Sidecar_Delete(context, key, &deleted);
        *object = 0;
        return error;
    }
    text = nullptr;
    // An extra for new sidecars: if the disk has no such ID the sidecar is kept all the same, and
    // the result of the update isn't looked at.
    if (DiskLibOk(DiskLib_GetObjectIdByLinkOffset(handle, 0, &text))) {
        Sidecar_UpdateVmId(path.c_str(), Owned<char>(text).get());
    }
    return DISKLIB_SUCCESS;
}

// The sidecars of any link of an open disk.
DiskLibError ReadList(DiskLink* link, SidecarContext* context) {
    // A link without the entry gives a success and leaves the context empty. Unlike
    // DiskLibSidecarInit this works on any link, as it asks the link's own database and not the
    // handle's.
    char* text = nullptr;
    const DiskLibError error = DiskLinkDDBGet(link, databaseKey, &text);
    const Owned<char> value(text);
    return DiskLibOk(error) && value != nullptr
               ? DiskLibSidecarAddFromDDB(value.get(), link, context)
               : error;
}

// For contexts that belong to no handle; those of handles are freed by DiskLibSidecarExit.
struct ContextDeleter {
    void operator()(SidecarContext* context) const {
        Sidecar_FreeContext(context);
    }
};
using OwnedContext = std::unique_ptr<SidecarContext, ContextDeleter>;

// Puts the copies into the destination's list, and deletes what they replace when the list is
// written. The source's own files are never among that.
DiskLibError ReplaceSidecars(const SidecarContext* source, DiskLibHandle destination,
                             const std::vector<CopiedSidecar>& copies, SidecarCopy mode) {
    // The new context is put in the handle before it is filled, because DiskLibSidecarUpdateConfig
    // writes what the handle has. The old one is kept until the list is written, to go back to.
    SidecarContext* old = destination->sidecars;
    destination->sidecars = Sidecar_CreateContext();
    // Here only the metadata is replaced, so the destination's other sidecars have to be carried
    // over into the new list.
    if (mode == SidecarCopy::Metadata) {
        for (const SidecarInfo* info : InfosOf(old)) {
            Sidecar_Add(destination->sidecars, info->key, info->path);
        }
    }
    ObjLibError error = OBJLIB_SUCCESS;
    for (const CopiedSidecar& copy : copies) {
        if (!Failed(error)) {
            error = Sidecar_Add(destination->sidecars, copy.key.c_str(), copy.path.c_str());
        }
    }
    const DiskLibError result =
        !Failed(error) ? DiskLibSidecarUpdateConfig(destination) : DiskLib_MakeErrorFromObj(error);
    if (!DiskLibOk(result)) {
        // The handle gets its former context back, and the new one is freed below in its place.
        // The copies are left to the caller.
        std::swap(old, destination->sidecars);
    } else {
        for (const SidecarInfo* info : InfosOf(old)) {
            // A file goes only if neither disk's list has it. The destination may name the
            // source's files, for instance when its database was copied from there, and sidecars
            // carried over are in the new list, too.
            if (!IsOwn(source, info->path) && !IsOwn(destination->sidecars, info->path)) {
                Sidecar_DeleteByPath(info->path);
            }
        }
    }
    Sidecar_FreeContext(old);
    return result;
}

}  // namespace

// --- What the disk needs

DiskLibError DiskLibSidecarInit(DiskLibHandle handle, bool force) {
    // A context that exists is kept and not read again. A no-I/O disk is a success without a
    // context unless forced; operations that need one then report DISKLIB_NOIO.
    if (handle->sidecars != nullptr || ((handle->openFlags & OPEN_NOIO) != 0 && !force)) {
        return DISKLIB_SUCCESS;
    }
    char* text = nullptr;
    DiskLibError error = DiskLibDBGet(handle, databaseKey, false, &text);
    const Owned<char> value(text);
    SidecarContext* context = Sidecar_CreateContext();
    if (DiskLibOk(error) && value != nullptr) {
        error = DiskLibSidecarAddFromDDB(value.get(), handle->chain->links, context);
    }
    if (!DiskLibOk(error)) {
        Sidecar_FreeContext(context);  // its list would leave out what couldn't be read
        return Failure("load sidecar information of", DiskPath(handle), error);
    }
    handle->sidecars = context;
    return DISKLIB_SUCCESS;
}

// The null lets DiskLibSidecarInit load the list anew. Pointers to the context's records are of no
// use after this.
void DiskLibSidecarExit(DiskLibHandle handle) {
    Sidecar_FreeContext(handle->sidecars);
    handle->sidecars = nullptr;
}

// DiskLibSidecarInit alone would keep the present context, so it has to go first. If loading fails
// the handle is left without one.
DiskLibError DiskLibSidecarReInit(DiskLibHandle handle, bool force) {
    DiskLibSidecarExit(handle);
    return DiskLibSidecarInit(handle, force);
}

// Copies the sidecars of one open disk to another: it picks them, gets both keys, makes the
// copies, and then has ReplaceSidecars change the list. Until that last step the destination's own
// sidecars aren't touched, so a failure or a cancel leaves it as it was.
DiskLibError DiskLibSidecarClone(DiskLibHandle source, DiskLibHandle destination,
                                 DiskLibProgressFunc progress, void* progressData,
                                 SidecarCopy mode) {
    // These must live to the end of the function, as the records in infos are those of the
    // source's context.
    const BorrowedContext from(source);
    const BorrowedContext to(destination);
    if (!DiskLibOk(from.error) || !DiskLibOk(to.error)) {
        return DiskLibOk(from.error) ? to.error : from.error;
    }
    Infos infos = InfosOf(source->sidecars);
    if (mode == SidecarCopy::Metadata) {
        std::erase_if(infos, [](const SidecarInfo* info) {
            // Keeps the keys that begin with metadataKey, in whatever case: "HRBMDSIDECAR_1"
            // stays, "cache" is dropped.
            return strncasecmp(info->key, metadataKey, strlen(metadataKey)) != 0;
        });
    }
    // Nothing to copy also means nothing to replace: the destination keeps the sidecars it has.
    if (infos.empty()) {
        return DISKLIB_SUCCESS;
    }
    OwnedKeySafeUserRing sourceRing;
    OwnedKeySafeUserRing ring;
    DiskLibError error = DiskLibSidecarGetUserRing(source->chain->links, &sourceRing);
    if (DiskLibOk(error)) {
        error = DiskLibSidecarGetUserRing(destination->chain->links, &ring);
    }
    std::vector<CopiedSidecar> copies;
    if (DiskLibOk(error)) {
        error = CopySidecars(infos, sourceRing.get(), DiskPath(destination), ring.get(), progress,
                             progressData, &copies);
    }
    if (DiskLibOk(error)) {
        error = ReplaceSidecars(source->sidecars, destination, copies, mode);
        if (!DiskLibOk(error)) {
            // ReplaceSidecars has put the old list back by now, so no list of the destination
            // names these files.
            for (const CopiedSidecar& copy : copies) {
                Sidecar_DeleteByPath(copy.path.c_str());
            }
        }
    }
    return Failure("copy sidecars to", DiskPath(destination), error);
}

// Gives the link at destination the sidecars of the one at top, in place of its own. The handle's
// context covers only the first link, so both lists are read from the links' databases into
// contexts that last for this call.
DiskLibError DiskLibSidecarCollapse(DiskLibHandle handle, uint32_t top, uint32_t destination,
                                    DiskLibProgressFunc progress, void* progressData) {
    DiskLink* source = DiskChainGetLink(handle->chain, top);
    DiskLink* link = DiskChainGetLink(handle->chain, destination);
    const OwnedContext upper(Sidecar_CreateContext());
    const OwnedContext old(Sidecar_CreateContext());
    DiskLibError error = ReadList(source, upper.get());
    if (DiskLibOk(error)) {
        error = ReadList(link, old.get());
    }
    const Infos infos = InfosOf(upper.get());
    // If only the lower link has sidecars the work goes on: its list is removed and the files are
    // deleted, since the upper link has none to take their place.
    if (!DiskLibOk(error) || (infos.empty() && !Sidecar_HasSidecars(old.get()))) {
        return error;
    }
    // The first link's sidecars may be open in the handle's context. Their handles are put in the
    // records here so that the copying reads through them and doesn't open the files a second
    // time.
    for (SidecarInfo* info : top == 0 && handle->sidecars != nullptr ? infos : Infos()) {
        Sidecar_Exists(handle->sidecars, info->key, nullptr, &info->handle);  // lent
    }
    OwnedKeySafeUserRing sourceRing;
    OwnedKeySafeUserRing ring;
    error = DiskLibSidecarGetUserRing(source, &sourceRing);
    if (DiskLibOk(error)) {
        error = DiskLibSidecarGetUserRing(link, &ring);
    }
    std::vector<CopiedSidecar> copies;
    if (DiskLibOk(error)) {
        error = CopySidecars(infos, sourceRing.get(), DiskLinkFileName(link), ring.get(), progress,
                             progressData, &copies);
    }
    // The handles belong to the handle's context, and the temporary one mustn't have them when it
    // is freed. This has to happen after a failed copy as well, so there may be no return between
    // the lending and here.
    for (SidecarInfo* info : infos) {
        info->handle = 0;
    }
    std::string value;
    for (const CopiedSidecar& copy : copies) {
        value += (value.empty() ? "" : ";") + copy.key + "," + BaseOf(copy.path.c_str());
    }
    if (DiskLibOk(error)) {
        // Up to here the link's old sidecars are untouched. Once this has succeeded they are no
        // longer named and can go; if it fails the copies go instead.
        error = value.empty() ? DiskLinkDDBRemove(link, databaseKey, false)
                              : DiskLinkDDBSet(link, databaseKey, value.c_str(), false);
    }
    if (!DiskLibOk(error)) {
        for (const CopiedSidecar& copy : copies) {
            Sidecar_DeleteByPath(copy.path.c_str());
        }
        return Failure("copy sidecars to", DiskLinkFileName(link), error);
    }
    for (const SidecarInfo* info : InfosOf(old.get())) {
        // The upper link still names its own files, so one that both lists had is spared.
        if (!IsOwn(upper.get(), info->path)) {
            Sidecar_DeleteByPath(info->path);
        }
    }
    return DISKLIB_SUCCESS;
}

// Works in two passes. The first gives each sidecar its new name and keeps the old one where it
// can, then the list is written. The second removes the old names, or after a failure takes
// everything back.
DiskLibError DiskLibSidecarRename(DiskLibHandle handle, const char* newPath) {
    const BorrowedContext context(handle);
    if (!DiskLibOk(context.error)) {
        return context.error;
    }
    const Infos infos = InfosOf(handle->sidecars);
    if (infos.empty()) {
        return DISKLIB_SUCCESS;
    }
    struct Renamed {
        std::string from;
        std::string to;
        bool staysBoth;
    };
    std::vector<Renamed> renamed;
    DiskLibError error = DISKLIB_SUCCESS;
    for (const SidecarInfo* info : infos) {
        // A sidecar that has the usual name for the new path keeps it. NewName would find that
        // name taken, by the sidecar itself, and make up a random one.
        const Owned<char> usual(DiskLib_SidecarMakeFileName(newPath, info->key));
        const std::string name =
            strcmp(usual.get(), info->path) == 0 ? info->path : NewName(newPath, info->key);
        bool staysBoth = false;
        if (name.empty()) {
            error = DISKLIB_FILEEXISTS;
        } else if (name != info->path) {
            error = GiveName(info->path, name.c_str(), &staysBoth);
        }
        if (!DiskLibOk(error)) {
            Failure("rename sidecar", info->path, error);
            break;
        }
        // The old path is copied before Sidecar_UpdatePath changes the record. Position i here is
        // position i in infos, which the way back depends on.
        renamed.push_back({info->path, name, staysBoth});
        Sidecar_UpdatePath(handle->sidecars, info->key, name.c_str());
    }
    if (DiskLibOk(error)) {
        error = DiskLibSidecarUpdateConfig(handle);
    }
    // With both names there, success removes the old one and failure the new one. With one name
    // success needs nothing, and failure renames the file back. Going backwards undoes the latest
    // step first.
    for (size_t i = renamed.size(); i-- > 0;) {
        const Renamed& one = renamed[i];
        if (one.staysBoth) {
            File_UnlinkIfExists((DiskLibOk(error) ? one.from : one.to).c_str());
        } else if (!DiskLibOk(error)) {
            File_Rename(one.to.c_str(), one.from.c_str());
        }
        if (!DiskLibOk(error)) {
            // The context has to name the old paths again, as the list in the database still does.
            Sidecar_UpdatePath(handle->sidecars, infos[i]->key, one.from.c_str());
        }
    }
    return error;
}

// Only makes the copies, encrypted with the new ring and named after the new path. The list and
// the old files stay as they are: the caller gets the old paths, the new ones and the finished
// value of the list to complete the change.
DiskLibError DiskLibSidecarRecrypt(DiskLibHandle handle, const char* newDiskPath,
                                   KeySafeUserRing* ring, DiskLibProgressFunc progress,
                                   void* progressData, DiskLibSidecarRecryptOutInfo* info) {
    *info = {};
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    OwnedKeySafeUserRing sourceRing;
    if (DiskLibOk(error)) {
        error = DiskLibSidecarGetUserRing(handle->chain->links, &sourceRing);
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    const Infos infos = InfosOf(context);
    std::vector<CopiedSidecar> copies;
    error =
        CopySidecars(infos, sourceRing.get(), newDiskPath, ring, progress, progressData, &copies);
    // After a failure copies is empty, and so is what the caller gets.
    for (size_t i = 0; i < copies.size(); i++) {
        info->oldPaths.emplace_back(infos[i]->path);
        info->newPaths.push_back(copies[i].path);
        info->value += (i > 0 ? ";" : "") + copies[i].key + "," + BaseOf(copies[i].path.c_str());
    }
    return Failure("recrypt sidecars of", DiskPath(handle), error);
}

// A sidecar that is an object's descriptor gives two entries, the URI of the object and then the
// path. If the URI can't be had, the path is listed alone.
DiskLibError DiskLibSidecarFiles(DiskLibHandle handle, std::vector<std::string>* files) {
    const BorrowedContext context(handle);
    if (!DiskLibOk(context.error)) {
        return context.error;
    }
    for (const SidecarInfo* info : InfosOf(handle->sidecars)) {
        char* text = nullptr;
        if (ObjDescLib_IsSupported(info->path) &&
            !Failed(ObjDescLib_GetObjectURI(info->path, &text))) {
            files->push_back(Owned<char>(text).get());
        }
        files->push_back(info->path);
    }
    return DISKLIB_SUCCESS;
}

// --- Names

char* DiskLib_SidecarMakeFileName(const char* path, const char* key) {
    // Makes the usual name from the disk's path and the key, without a look at what exists: the
    // same two give the same name. "/d/a,b.vmdk" becomes "/d/a_b-", 16 hex digits and ".vmfd". The
    // caller frees it.
    if (path == nullptr || key == nullptr) {
        return nullptr;
    }
    const Owned<char> full(File_IsFullPath(path) ? UtilSafeStrdup0(path) : File_FullPath(path));
    if (full == nullptr) {
        return nullptr;
    }
    std::string stem = BaseOf(full.get());
    // Cuts at the last dot, so "a.b.vmdk" leaves "a.b". Without a dot rfind gives npos, and the
    // minimum keeps the whole name.
    stem.resize(std::min(stem.rfind('.'), stem.size()));
    // These two separate the entries and fields of the list, where the file name is going to
    // stand.
    std::replace_if(
        stem.begin(), stem.end(), [](char c) { return c == ',' || c == ';'; }, '_');
    CryptoHashSHA1State state;
    uint8_t digest[20];
    CryptoHash_InitSHA1(&state);
    // The stem and the key are hashed, but not the directory: a disk that moves without a new name
    // keeps the usual names of its sidecars.
    CryptoHash_UpdateSHA1(&state, stem.data(), stem.size());
    CryptoHash_UpdateSHA1(&state, key, strlen(key));
    CryptoHash_FinalSHA1(&state, digest);
    uint64_t number = 0;
    // The first 8 of the 20 bytes, in the byte order of the host. They make 16 digits, and the
    // array has room for the null.
    memcpy(&number, digest, sizeof number);
    char digits[17];
    snprintf(digits, sizeof digits, "%016lx", number);
    return UtilSafeStrdup0((DirectoryOf(full.get()) + "/" + stem + "-" + digits + ".vmfd").c_str());
}

DiskLibError DiskLib_SidecarUpdateDDB(DiskLibHandle handle) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    // Read anew, because the context may be older than the database. Then the context's paths are
    // set to the usual names for the disk's present path and the list is written. No file is
    // renamed here, so the files must have these names already.
    const DiskLibError error = DiskLibSidecarReInit(handle, true);
    if (!DiskLibOk(error) || !Sidecar_HasSidecars(handle->sidecars)) {
        return error;
    }
    for (const SidecarInfo* info : InfosOf(handle->sidecars)) {
        const Owned<char> name(DiskLib_SidecarMakeFileName(DiskPath(handle), info->key));
        Sidecar_UpdatePath(handle->sidecars, info->key, name.get());
    }
    return DiskLibSidecarUpdateConfig(handle);
}

// --- Sidecars of an open disk

DiskLibError DiskLib_SidecarInit(DiskLibHandle handle) {
    return DiskLibHandleIsValid(handle) ? DiskLibSidecarInit(handle, true) : DISKLIB_INVAL;
}

DiskLibError DiskLib_SidecarCreate(DiskLibHandle handle, const char* key, uint64_t size,
                                   uint32_t action, ObjHandle* object) {
    return action != SIDECAR_OPEN && action <= SIDECAR_CREATE_ZEROED
               ? Open(handle, key, size, action, object)
               : DISKLIB_INVAL;
}

// Passes a size of 0, as an existing sidecar has its own. That is also what
// SIDECAR_OPEN_OR_RECREATE asks for when it has to make one.
DiskLibError DiskLib_SidecarOpen(DiskLibHandle handle, const char* key, uint32_t action,
                                 ObjHandle* object) {
    return action == SIDECAR_OPEN || action == SIDECAR_OPEN_OR_RECREATE
               ? Open(handle, key, 0, action, object)
               : DISKLIB_INVAL;
}

// Stops at the first failure and leaves those before it open. Their handles aren't lost with the
// local variable: the context has them, and a later open of the key returns them.
DiskLibError DiskLib_SidecarOpenAll(DiskLibHandle handle, uint32_t action) {
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    for (const SidecarInfo* info : DiskLibOk(error) ? InfosOf(context) : Infos()) {
        ObjHandle object = 0;
        error = DiskLib_SidecarOpen(handle, info->key, action, &object);
        if (!DiskLibOk(error)) {
            break;
        }
    }
    return error;
}

DiskLibError DiskLib_SidecarClose(DiskLibHandle handle, const char* key, ObjHandle* object) {
    SidecarContext* context = nullptr;
    const DiskLibError error = GetContext(handle, &context);
    return DiskLibOk(error) ? Failure("close sidecar", key, Sidecar_Close(context, key, object))
                            : error;
}

DiskLibError DiskLib_SidecarDelete(DiskLibHandle handle, const char* key) {
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    if (DiskLibOk(error) && (handle->openFlags & OPEN_RDONLY) != 0) {
        error = DISKLIB_RDONLY;
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    // A disk that names a missing sidecar can't have children: the list changes first.
    const bool exists = Sidecar_Exists(context, key, nullptr, nullptr);
    // For a key that isn't listed there is nothing to write, and Sidecar_Delete decides on the
    // error.
    error = exists ? DiskLibSidecarUpdateConfig(handle, key) : DISKLIB_SUCCESS;
    if (!DiskLibOk(error)) {
        return error;
    }
    bool deleted = false;
    error = Failure("delete sidecar", key, Sidecar_Delete(context, key, &deleted));
    // The sidecar is still there, and so is its record in the context. Writing the list from the
    // context enters it again.
    if (exists && !deleted) {
        DiskLibSidecarUpdateConfig(handle);
    }
    return error;
}

DiskLibError DiskLib_SidecarDeleteAll(DiskLibHandle handle) {
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    if (DiskLibOk(error) && (handle->openFlags & OPEN_RDONLY) != 0) {
        error = DISKLIB_RDONLY;
    }
    if (!DiskLibOk(error) || !Sidecar_HasSidecars(context)) {
        return error;
    }
    // The list goes before the files, as in DiskLib_SidecarDelete.
    error = DiskLibDBRemove(handle, databaseKey, false);
    if (!DiskLibOk(error)) {
        return Failure("remove DDB", databaseKey, error);
    }
    bool all = false;
    error = Failure("delete sidecars of", DiskPath(handle), Sidecar_DeleteAll(context, &all));
    // Some may be gone and others not. The list is written again from what the context still has.
    if (!all) {
        DiskLibSidecarUpdateConfig(handle);
    }
    return error;
}

// Goes by the context alone and doesn't look at the file. The path may be asked for or not; if it
// is, the caller frees it.
DiskLibError DiskLib_SidecarExists(DiskLibHandle handle, const char* key, char** path) {
    SidecarContext* context = nullptr;
    const DiskLibError error = GetContext(handle, &context);
    if (!DiskLibOk(error)) {
        return error;
    }
    return Sidecar_Exists(context, key, path, nullptr) ? DISKLIB_SUCCESS : DISKLIB_FILENOTFOUND;
}

// Without a context this returns DISKLIB_INVAL, as DiskLib_SidecarTruncate does, and not the
// DISKLIB_NOIO of the other calls.
DiskLibError DiskLib_SidecarGetSize(DiskLibHandle handle, const char* key, uint64_t* size) {
    SidecarContext* context = nullptr;
    const DiskLibError error = GetContext(handle, &context);
    return DiskLibOk(error)
               ? Failure("get size of sidecar", key, Sidecar_GetSize(context, key, size))
               : DISKLIB_INVAL;
}

DiskLibError DiskLib_SidecarTruncate(DiskLibHandle handle, const char* key, uint64_t size) {
    SidecarContext* context = nullptr;
    const DiskLibError error = GetContext(handle, &context);
    return DiskLibOk(error) ? Failure("truncate sidecar", key, Sidecar_Truncate(context, key, size))
                            : DISKLIB_INVAL;
}

// Also for handles without a context, which get one for the length of the call. The callback has
// to copy the key and path to keep them, and mustn't delete sidecars, as the records still to come
// are the context's.
DiskLibError DiskLib_SidecarEnum(DiskLibHandle handle, DiskLibSidecarCB callback, void* data) {
    if (!DiskLibHandleIsValid(handle) || callback == nullptr) {
        return DISKLIB_INVAL;
    }
    const BorrowedContext context(handle);
    if (!DiskLibOk(context.error)) {
        return context.error;
    }
    const Infos infos = InfosOf(handle->sidecars);
    const auto count = static_cast<uint32_t>(infos.size());
    for (uint32_t i = 0; i < count; i++) {
        callback(data, infos[i]->key, infos[i]->path, count, i);
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_SidecarChangeHandle(DiskLibHandle handle, const char* key, ObjHandle object) {
    SidecarContext* context = nullptr;
    DiskLibError error = GetContext(handle, &context);
    if (DiskLibOk(error)) {
        error = Failure("change handle of", key, Sidecar_ChangeHandle(context, key, object));
    }
    if (DiskLibOk(error)) {  // it may be a filter's
        FiltLib_UpdateSidecarHandle(handle->filtLib, key, object);
    }
    return error;
}

// --- Flags

DiskLibError DiskLib_SidecarGetObjOpenFlags(DiskLibHandle handle, uint32_t* openFlags) {
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    *openFlags = DiskLibSidecarOpenFlagsFromDiskFlags(handle->openFlags);
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_SidecarSetOpenFlags(DiskLibHandle handle, DiskLibOpenFlags flags, bool set) {
    SidecarContext* context = nullptr;
    const DiskLibError error = GetContext(handle, &context);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Has to be called while the handle still has its former flags: they tell what changes, and
    // they are what a failure goes back to.
    const bool onlyMultiWriter = (flags ^ handle->openFlags) == OPEN_MULTIWRITER;
    const Infos infos = InfosOf(context);
    for (size_t i = 0; i < infos.size(); i++) {
        const ObjLibError objError = Sidecar_SetOpenFlags(
            context, infos[i]->key, DiskLibSidecarOpenFlagsFromDiskFlags(flags), set);
        // A sidecar whose object can't change its flags doesn't stand in the way when only
        // OPEN_MULTIWRITER differs. Other errors, and other changes, do.
        if (!Failed(objError) ||
            (onlyMultiWriter && ObjLib_GetErrorType(objError) == OBJLIB_UNSUPPORTED)) {
            continue;
        }
        // Undoes those before the one that failed: with a failure at 2 it restores 1 and then 0.
        // The loop leaves i wrapped around, so the function must return after it.
        while (i-- > 0) {
            Sidecar_SetOpenFlags(context, infos[i]->key,
                                 DiskLibSidecarOpenFlagsFromDiskFlags(handle->openFlags), true);
        }
        return Failure("set open flags for sidecars of", DiskPath(handle), objError);
    }
    return DISKLIB_SUCCESS;
}

// --- Other disks

DiskLibError DiskLib_SidecarClone(DiskLibHandle source, const char* destination,
                                  KeySafeUserRing* cryptoParams, DiskLibProgressFunc progress,
                                  void* progressData) {
    if (!DiskLibHandleIsValid(source)) {
        return DISKLIB_INVAL;
    }
    DiskLibHandle handle = nullptr;
    // Without I/O, as only the database and the sidecars are needed. DiskLibSidecarClone makes the
    // context that such a handle lacks.
    DiskLibError error = DiskLib_Open(destination, OPEN_NOIO, cryptoParams, &handle);
    if (!DiskLibOk(error)) {
        return error;
    }
    error = DiskLibSidecarClone(source, handle, progress, progressData);
    const DiskLibError closeError = DiskLib_Close(handle);
    // The error of the copying goes first; one on closing counts only if the copying worked.
    return DiskLibOk(error) ? closeError : error;
}

DiskLibError DiskLib_SidecarCloneWithDstHandle(DiskLibHandle source, DiskLibHandle destination,
                                               DiskLibProgressFunc progress, void* progressData) {
    return DiskLibHandleIsValid(source) && DiskLibHandleIsValid(destination)
               ? DiskLibSidecarClone(source, destination, progress, progressData)
               : DISKLIB_INVAL;
}

// Enters the file in no context and no list, so the caller closes the handle itself. The flags are
// those of files, as DiskLib_SidecarGetObjOpenFlags gives them, not those of disks, and no key is
// passed.
DiskLibError DiskLib_SidecarOpenWithoutDisk(const char* path, uint32_t action, uint64_t size,
                                            uint32_t openFlags, ObjHandle* object) {
    if (path == nullptr || object == nullptr) {
        return DISKLIB_INVAL;
    }
    return Failure("create and open sidecar file", path,
                   Sidecar_Open(nullptr, nullptr, path, size, openFlags, action, nullptr, object));
}

DiskLibError DiskLib_SidecarGetAllObjURIs(DiskLibHandle handle, char*** uris, uint32_t* count) {
    *uris = nullptr;
    *count = 0;
    if (!DiskLibHandleIsValid(handle)) {
        return DISKLIB_INVAL;
    }
    char* text = nullptr;
    const DiskLibError error = DiskLib_GetObjectIdByLinkOffset(handle, 0, &text);
    const Owned<char> diskID(text);
    // A disk that isn't such an object, or has no sidecars, is a success with a count of 0 and no
    // array.
    if (!DiskLibOk(error) || diskID == nullptr || !ObjLib_IsPlox(diskID.get()) ||
        !Sidecar_HasSidecars(handle->sidecars)) {
        return DISKLIB_SUCCESS;
    }
    std::vector<Owned<char>> found;
    for (const SidecarInfo* info : InfosOf(handle->sidecars)) {
        text = nullptr;
        const bool isObject = ObjDescLib_IsSupported(info->path);
        // The URIs found so far are freed with the vector, and the outputs are still null and 0.
        if (!File_Exists(info->path) ||
            (isObject && Failed(ObjDescLib_GetObjectURI(info->path, &text)))) {
            return DISKLIB_SUCCESS;  // a part of them is of no use
        }
        if (!isObject) {
            continue;
        }
        found.emplace_back(text);
    }
    *count = static_cast<uint32_t>(found.size());
    *uris = static_cast<char**>(UtilSafeCalloc0(found.size() + 1, sizeof(char*)));
    // The strings now belong to the caller, who frees them and the array. It has one element more
    // than count, which stays null and marks the end; if all sidecars are plain files it is the
    // only one.
    std::transform(found.begin(), found.end(), *uris,
                   [](Owned<char>& uri) { return uri.release(); });
    return DISKLIB_SUCCESS;
}
