// Writing descriptors to their files.
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "disk/databaseKeysInt.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibCreateParamInt.h"
#include "disk/diskLibObjectsInt.h"
#include "io/file.h"
#include "object/keySafe.h"
#include "system/err.h"
#include "system/stdIO.h"
#include "system/utilSleep.h"

namespace {

// A write with 10 retries thus sleeps 3 seconds at most.
constexpr uint32_t lockRetryPause = 300000;  // microseconds

// A failure that left errno at 0 must not turn into success.
DiskLibError SystemError() {
    return DiskLib_MakeErrorFromSystem(errno != 0 ? errno : EIO);
}

DiskLibError Fail(const char* what, const char* path, FileIOResult result) {
    const DiskLibError error = DiskLib_MakeErrorFromFileIO(result);
    Log("DISKLIB-DSCPTR: Failed to %s '%s': %s\n", what, path, DiskLib_Err2String(error));
    return error;
}

// Rewrites the open file in place, so that a reader sees the old text or the new one: first room
// that is really there, then the text with a NUL that ends it, then the cut.
DiskLibError DirectWrite(const char* path, const std::string& text, FileIODescriptor* file) {
    const int64_t size = FileIO_GetSize(file);
    const uint64_t length = text.size();
    // Growing from 100 to 150 bytes: 50 NULs are put behind the old text and synced, so a full
    // disk shows up while the old text is still whole. Then the 150 bytes go in without another
    // NUL. An empty file has no old text to protect and skips this.
    if (size > 0 && static_cast<uint64_t>(size) < length) {
        const std::string room(length - size, '\0');
        FileIOResult result = FileIO_Pwrite(file, room.data(), room.size(), size);
        if (result == FILEIO_SUCCESS) {
            result = FileIO_Sync(file);
        }
        if (result != FILEIO_SUCCESS) {
            const DiskLibError error = Fail("extend descriptor", path, result);
            // Cuts off whatever part of the room was written, which leaves the old text at its old
            // length.
            FileIO_Truncate(file, size);
            return error;
        }
    }
    // Shrinking from 150 to 100 bytes: 101 bytes are written, the last one the NUL of c_str(), and
    // synced before the cut, so that a crash in between leaves a text that ends at 100. A size
    // that couldn't be read counts as longer, as there may be an old rest.
    const bool longer = size < 0 || static_cast<uint64_t>(size) > length;
    FileIOResult result = FileIO_Pwrite(file, text.c_str(), length + (longer ? 1 : 0), 0);
    if (result == FILEIO_SUCCESS && longer) {
        result = FileIO_Sync(file);
        if (result == FILEIO_SUCCESS && !FileIO_Truncate(file, length)) {
            result = FILEIO_ERROR;
        }
    }
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Sync(file);
    }
    return result == FILEIO_SUCCESS ? DISKLIB_SUCCESS : Fail("update descriptor", path, result);
}

// Waits for a lock that another process holds on a volume of the hypervisor. FALSE when this write
// has waited often enough.
bool WaitForLock(const char* what, const char* path, uint32_t* retries) {
    if (*retries == 0) {
        return false;
    }
    DESCRIPTOR_LOG(logInfo, "%s '%s' is locked (retries left %u/%u).", what, path, *retries,
                   diskLibMiscOptions.lockRetries);
    --*retries;
    Util_Usleep(lockRetryPause);
    return true;
}

// Puts a new file in the place of the old one. After a failure the old text stands, and
// `mayRewrite` tells whether to write over it instead.
DiskLibError AtomicWrite(const char* path, const std::string& text, FileIODescriptor* file,
                         uint32_t* retries, bool* mayRewrite) {
    FileIODescriptor temporary;
    FileIO_Invalidate(&temporary);
    FileIOResult result = FileIO_AtomicTempFile(file, &temporary);
    while (result == FILEIO_LOCK_FAILED &&
           WaitForLock("Temporary descriptor file", path, retries)) {
        result = FileIO_AtomicTempFile(file, &temporary);
    }
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Pwrite(&temporary, text.data(), text.size(), 0);
    }
    if (result == FILEIO_SUCCESS) {
        // The content must be on the disk before the swap, or a crash could leave the name on a
        // file without it.
        result = FileIO_Sync(&temporary);
    }
    // Stays 0 when an earlier step failed. Then `mayRewrite` is false on the hypervisor, and a
    // full volume, say, doesn't lead to writing over the only good text.
    int replaced = 0;
    if (result == FILEIO_SUCCESS) {
        replaced = FileIO_AtomicUpdateEx(&temporary, file, false);
        result = replaced == 1 ? FILEIO_SUCCESS : FILEIO_ERROR;
    }
    const DiskLibError error =
        result == FILEIO_SUCCESS ? DISKLIB_SUCCESS : Fail("replace descriptor", path, result);
    // On the hypervisor only a volume that can't swap files is a reason to do without.
    *mayRewrite = !HostType_OSIsMlb() || replaced == -1;
    if (FileIO_IsValid(&temporary) && FileIO_CloseAndUnlink(&temporary) != FILEIO_SUCCESS) {
        DESCRIPTOR_LOG(logInfo,
                       "Ignoring failure to close and unlink temporary descriptor '%s': %s", path,
                       Err_ErrString());
    }
    return error;
}

DiskLibError WriteEmbedded(const DescriptorTarget& target, const std::string& text,
                           FileIODescriptor* file) {
    std::string region = text;
    // The NULs fill the region to its end and wipe the rest of a longer old text: 700 bytes in a
    // region of 10240 are followed by 9540 NULs. DescriptorWriteFromBuffer has refused a longer
    // text before, which resize would cut.
    region.resize(target.embeddedSize);
    FileIOResult result = FileIO_Pwrite(file, region.data(), region.size(), target.embeddedOffset);
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Sync(file);
    }
    return result == FILEIO_SUCCESS ? DISKLIB_SUCCESS
                                    : Fail("update embedded descriptor", target.path, result);
}

// Whether the file says already what is to be written: another process, for which this one waited,
// may have written it.
bool IsUpToDate(const char* path, const std::string& text) {
    DiskLibOpenParam request = {};
    request.fileName = path;
    request.flags = OPEN_RDONLY | OPEN_LOCK | OPEN_NOIO | OPEN_NO_LOCK_RETRY;
    Descriptor* stored = nullptr;
    std::string storedText;
    DiskLibError error = DescriptorOpen(&request, nullptr, &stored, nullptr);
    if (DiskLibOk(error)) {
        // Compares composed texts, not the bytes in the file, so `text` has to come from
        // DescriptorCompose as well. WriteText therefore doesn't ask for this with a package.
        error = DescriptorCompose(stored, &storedText);
        DescriptorFree(stored);
    }
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logInfo,
                       "Failed to read the descriptor (%s). Will try updating it anyway: %s", path,
                       DiskLib_Err2String(error));
        return false;
    }
    return storedText == text;
}

// Opens the file for writing. `upToDate` tells that there is nothing left to write.
DiskLibError OpenForWriting(const DescriptorTarget& target, const std::string& text,
                            FileIODescriptor* file, uint32_t* retries, bool* upToDate) {
    uint32_t access = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
    if (HostType_OSIsMlb() && !target.isLocked) {  // elsewhere the link has the lock
        access |= FILEIO_OPEN_ACCESS_LOCK;
    }
    FileIOResult result = FileIO_Open(file, target.path, access, FILEIO_OPEN);
    // After each wait the file is compared, if asked for, before it's opened again. A match
    // returns success with `file` not open, so the caller must look at `upToDate` before it uses
    // or closes it.
    while (result == FILEIO_LOCK_FAILED && WaitForLock("Descriptor file", target.path, retries)) {
        if (target.skipIfSame && IsUpToDate(target.path, text)) {
            DESCRIPTOR_LOG(logInfo, "Descriptor file '%s' up-to-date. Skip updating it again.",
                           target.path);
            *upToDate = true;
            return DISKLIB_SUCCESS;
        }
        result = FileIO_Open(file, target.path, access, FILEIO_OPEN);
    }
    if (result == FILEIO_SUCCESS) {
        return DISKLIB_SUCCESS;
    }
    const DiskLibError error = Fail("open descriptor for writing", target.path, result);
    if (result == FILEIO_LOCK_FAILED) {
        DiskLibGatherFileLockInfo(target.path, nullptr);
    }
    return error;
}

DiskLibError WriteToFile(const DescriptorTarget& target, const std::string& text) {
    // A copy that OpenForWriting and AtomicWrite draw from in turn: with 10 retries, 4 waits for
    // the file leave 6 for the temporary one.
    uint32_t retries = diskLibMiscOptions.lockRetries;
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    bool upToDate = false;
    DiskLibError error = OpenForWriting(target, text, &file, &retries, &upToDate);
    if (!DiskLibOk(error) || upToDate) {
        return error;
    }
    if (target.embeddedOffset != 0) {
        error = WriteEmbedded(target, text, &file);
    } else {
        // In place at once if the descriptor asks for it; else by a swap first. `rewrite` may come
        // back true after a successful swap, so only a failure lets it stand, and DirectWrite's
        // result then replaces the swap's error.
        bool rewrite = target.directWrite;
        if (!rewrite) {
            error = AtomicWrite(target.path, text, &file, &retries, &rewrite);
            rewrite = rewrite && !DiskLibOk(error);
        }
        if (rewrite) {
            error = DirectWrite(target.path, text, &file);
        }
    }
    const FileIOResult closed = FileIO_Close(&file);
    if (DiskLibOk(error) && closed != FILEIO_SUCCESS) {
        error = Fail("close descriptor", target.path, closed);
    }
    return error;
}

// --- What to write

bool HasObjectExtent(const Descriptor* descriptor) {
    return std::any_of(descriptor->extents, descriptor->extents + descriptor->numExtents,
                       [](const DescriptorExtent& extent) {
                           const Owned<char> name = DescriptorExtentName(extent);
                           return name != nullptr && !ObjLib_IsFile(name.get());
                       });
}

// The lowest version whose readers understand what the descriptor holds.
DiskLibError UpdateVersion(Descriptor* descriptor) {
    // The version may fall as well as rise. The branches go from the highest down, so an encrypted
    // descriptor with change tracking gets 3, not 2. The database can then only raise it: version
    // 5 with plain files, no tracking and no encryption starts at 1, and an entry whose
    // `minVersion` is 2 makes it 2.
    int32_t version = 1;
    if (descriptor->version == 7) {
        uint32_t objectVersion = 0;
        // Version 7 isn't worked out anew: it's kept if the object's version is 2, and otherwise
        // the write fails with the descriptor's version untouched.
        if (ObjLib_GetObjTypeVersion(descriptor->fileName, nullptr, &objectVersion) !=
                OBJLIB_SUCCESS ||
            objectVersion != 2) {
            DESCRIPTOR_LOG(logError, "Failed to update the descriptor version of '%s'.",
                           descriptor->logName);
            return DISKLIB_INVAL;
        }
        version = 7;
    } else {
        if (descriptor->version == 4 || (descriptor->version > 4 && HasObjectExtent(descriptor))) {
            version = 4;
        } else if (descriptor->changeTrackPath != nullptr) {
            version = 3;
        } else if (descriptor->type == DESCRIPTOR_ENCRYPTED) {
            version = 2;
        }
        for (const DDBEntry* entry = descriptor->ddb->entries; entry != nullptr;
             entry = entry->next) {
            version = std::max(version, static_cast<int32_t>(DatabaseKeyOf(entry->key).minVersion));
        }
    }
    descriptor->version = version;
    return DISKLIB_SUCCESS;
}

DescriptorTarget TargetOf(const Descriptor* descriptor, bool create, bool skipIfSame) {
    DescriptorTarget target = {};
    target.path = descriptor->fileName;
    target.embeddedOffset = descriptor->embeddedOffset;
    target.embeddedSize = descriptor->embeddedSize;
    target.create = create;
    target.directWrite = descriptor->directWrite;
    target.skipIfSame = skipIfSame;
    return target;
}

// What is written to the file: the text, or the encrypted package around it.
DiskLibError ComposeForFile(const Descriptor* descriptor, std::string* result) {
    std::string text;
    DiskLibError error = DescriptorCompose(const_cast<Descriptor*>(descriptor), &text);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to compose descriptor '%s': %s", descriptor->logName,
                       DiskLib_Err2String(error));
        return error;
    }
    if (descriptor->type != DESCRIPTOR_ENCRYPTED) {
        *result = std::move(text);
        return DISKLIB_SUCCESS;
    }
    if (descriptor->descriptorKeySafe == nullptr) {
        DESCRIPTOR_LOG(logError, "Key safe required (forbids NOIO).");
        return DISKLIB_RDONLY;
    }
    DescriptorNoIOInfo info = {};
    const Owned<char> adapter(DDBGet(descriptor->ddb, "adapterType"));
    if (adapter != nullptr) {
        // `info` is zeroed, so a name of 8 bytes is followed by 8 zeros. One of 16 bytes or more
        // fills the field and has no NUL behind it.
        memcpy(info.adapterType, adapter.get(),
               std::min(strlen(adapter.get()), sizeof info.adapterType));
    }
    info.virtualHWVersion = 3;
    DDBGetUint32(descriptor->ddb, "virtualHWVersion", &info.virtualHWVersion);
    info.CID = descriptor->CID;
    error = DescriptorFileEncrypt(text, info, descriptor->descriptorKeySafe, result);
    if (!DiskLibOk(error)) {
        DESCRIPTOR_LOG(logError, "Failed to encrypt descriptor: %s", DiskLib_Err2String(error));
    }
    return error;
}

DiskLibError WriteText(const Descriptor* descriptor, const Extent* extents, bool create,
                       bool skipIfSame) {
    std::string text;
    const DiskLibError error = ComposeForFile(descriptor, &text);
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool isPackage = descriptor->type == DESCRIPTOR_ENCRYPTED;
    DescriptorTarget target = TargetOf(descriptor, create, skipIfSame && !isPackage);
    target.isPackage = isPackage;
    // Holds just for a descriptor inside an extent that was opened for I/O: on the hypervisor
    // OpenForWriting then leaves out the lock, which the open disk has. Callers that pass no
    // extents get the lock taken.
    target.isLocked = descriptor->embeddedOffset != 0 && extents != nullptr &&
                      (extents->params.openFlags & OPEN_NOIO) == 0;
    return DescriptorWriteFromBuffer(target, text);
}

// An old text description keeps all its lines but those with the versions, which go to its end.
DiskLibError WriteLegacyText(const Descriptor* descriptor) {
    FILE* stream = fopen(descriptor->fileName, "re");
    if (stream == nullptr) {
        return SystemError();
    }
    std::string text;
    StdIOStatus status = StdIO_Success;
    for (;;) {
        char* buffer = nullptr;
        size_t length = 0;
        status = StdIO_ReadNextLine(stream, &buffer, descriptorLineLimit, &length);
        // Takes the buffer before the status is looked at, so it's freed on the way out of the
        // loop too.
        const Owned<char> line(buffer);
        if (status != StdIO_Success) {
            break;
        }
        // A line counts only with a number: '#vm|VERSION 8' is left out, '#vm|VERSION x' stays.
        int ignored = 0;
        if (sscanf(line.get(), "#vm|VERSION %d", &ignored) != 1 &&
            sscanf(line.get(), "#vm|TOOLSVERSION %d", &ignored) != 1) {
            // A line that stays gets a plain LF, whatever ended it before, and so does a last line
            // that had none.
            text.append(line.get(), length);
            text += '\n';
        }
    }
    // Saved first, as fclose may change errno.
    const int readError = errno;
    fclose(stream);
    if (status != StdIO_EOF) {  // what was read is not the whole file
        return DiskLib_MakeErrorFromSystem(readError != 0 ? readError : EIO);
    }
    const auto append = [&](const char* name, const char* key) {
        // A key that the database lacks gives no line. A `toolsVersion` of 7 becomes
        // '#vm|TOOLSVERSION 7'.
        const Owned<char> value(DDBGet(descriptor->ddb, key));
        if (value != nullptr) {
            text += std::string("#vm|") + name + ' ' + value.get() + '\n';
        }
    };
    append("VERSION", "virtualHWVersion");
    append("TOOLSVERSION", "toolsVersion");
    return DescriptorWriteFromBuffer(TargetOf(descriptor, false, false), text);
}

// Old images keep what describes them in the headers of their extents.
DiskLibError WriteLegacyEmbedded(const Descriptor* descriptor, Extent* extents) {
    DiskLibLegacyInfo info = {};
    const DDB* ddb = descriptor->ddb;
    info.numMembers = static_cast<uint32_t>(descriptor->numExtents);
    info.CID = descriptor->CID;
    DDBGetUint32(ddb, "toolsVersion", &info.toolsVersion);
    const Owned<char> adapter(DDBGet(ddb, "adapterType"));
    info.adapterType =
        adapter != nullptr ? DiskLibStr2AdapterType(adapter.get()) : DISKLIB_ADAPTER_NONE;
    info.hasParent =
        descriptor->parentFileNameHint != nullptr && *descriptor->parentFileNameHint != '\0';
    // Tools version and adapter type may be missing, but the hardware version is needed in each
    // case, and the geometry too unless there's a parent.
    bool complete = DDBGetUint32(ddb, "virtualHWVersion", &info.virtualHWVersion);
    if (info.hasParent) {
        info.parentCID = descriptor->parentCID;
        info.parentFileName = descriptor->parentFileNameHint;
    } else {
        complete = DDBGetUint32(ddb, "geometry.cylinders", &info.geometry.cylinders) &&
                   DDBGetUint32(ddb, "geometry.heads", &info.geometry.heads) &&
                   DDBGetUint32(ddb, "geometry.sectors", &info.geometry.sectors) && complete;
    }
    // No header is touched, yet this is a success to the caller, so Write clears `changed`.
    if (!complete) {
        DESCRIPTOR_LOG(logWarning, "Attempt to write incomplete descriptor cancelled.");
        return DISKLIB_SUCCESS;
    }
    // An error stops the loop with earlier extents already written. `changed` then stays set, and
    // the next write starts again from the first one.
    for (Extent* extent = extents; extent != nullptr; extent = extent->next) {
        const DiskLibError error = ExtentSetLegacyInfo(extent, &info);
        if (!DiskLibOk(error)) {
            DESCRIPTOR_LOG(logError, "Failed to set legacy info: %s", DiskLib_Err2String(error));
            return error;
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError WriteByType(Descriptor* descriptor, Extent* extents, bool create, bool skipIfSame) {
    switch (descriptor->type) {
        case DESCRIPTOR_NORMAL:
        case DESCRIPTOR_ENCRYPTED:
            return WriteText(descriptor, extents, create, skipIfSame);
        case DESCRIPTOR_LEGACY:
            return WriteLegacyText(descriptor);
        case DESCRIPTOR_LEGACY_COW:
        case DESCRIPTOR_LEGACY_GARN:
        case DESCRIPTOR_LEGACY_GARN_SPARSE:
        case DESCRIPTOR_LEGACY_GARN_RDM:
            return WriteLegacyEmbedded(descriptor, extents);
        case DESCRIPTOR_SPARSE_WITHOUT:
            return DISKLIB_INVALIDDISK;
        default:  // images of other makers have nothing to write to
            return DISKLIB_SUCCESS;
    }
}

DiskLibError Write(Descriptor* descriptor, Extent* extents, bool create, bool skipIfSame) {
    if (!descriptor->changed) {
        return DISKLIB_SUCCESS;
    }
    // A descriptor with `asRead` is merged with what the file holds now. DescriptorWriteShared
    // comes back here with the merged one, and that one must have no `asRead`, or it would be sent
    // round again. A file about to be created has nothing to merge with.
    if (descriptor->asRead != nullptr && !create) {
        return DescriptorWriteShared(descriptor);
    }
    // Must come first, as WriteByType composes the text from this descriptor.
    DiskLibError error = UpdateVersion(descriptor);
    if (DiskLibOk(error)) {
        error = WriteByType(descriptor, extents, create, skipIfSame);
    }
    // A failed write leaves the change pending for the next call.
    descriptor->changed = !DiskLibOk(error);
    return error;
}

}  // namespace

DiskLibError DescriptorWriteFromBuffer(const DescriptorTarget& target, const std::string& text) {
    // The checks of size and line length come before the file is touched, so a refused text leaves
    // the old one whole and creates nothing.
    const bool embedded = target.embeddedOffset != 0;
    if (embedded && text.size() > target.embeddedSize) {
        DESCRIPTOR_LOG(logError,
                       "Descriptor file (%zu bytes) is longer than embedded descriptor size (%lu).",
                       text.size(), target.embeddedSize);
        return DISKLIB_INVAL;
    }
    if (!target.isPackage &&
        StrUtil_GetLongestLineLength(text.data(), text.size()) > descriptorLineLimit) {
        DESCRIPTOR_LOG(logError, "A line in the descriptor exceeds maximum line length %zu.",
                       descriptorLineLimit);
        return DISKLIB_INVAL;
    }
    bool created = false;
    if (target.create) {
        const DiskLibError error = DiskLibCreateFile(target.path, target.hintFile, false);
        // Stays false for a file that was there before. It's then written over, and a failed write
        // doesn't delete it; only a file made by this call is unlinked.
        created = DiskLibOk(error);
        if (!created && error != DISKLIB_FILEEXISTS) {
            DESCRIPTOR_LOG(logError, "Failed to create descriptor file '%s': %s", target.path,
                           DiskLib_Err2String(error));
            return error;
        }
    }
    const DiskLibError error = WriteToFile(target, text);
    if (!DiskLibOk(error) && created) {
        File_Unlink(target.path);
    }
    return error;
}

// Counts the encrypted size for an encrypted descriptor. In a region of 10240 bytes a text of up
// to 9984 fits, which leaves the 256 spare. A descriptor with its own file has no limit, and an
// embedded one that can't be composed doesn't fit.
bool DescriptorFits(const Descriptor* descriptor) {
    constexpr size_t ownKeys = 256;  // that the library adds by itself
    std::string text;
    return descriptor->embeddedOffset == 0 || (DiskLibOk(ComposeForFile(descriptor, &text)) &&
                                               text.size() + ownKeys <= descriptor->embeddedSize);
}

DiskLibError DescriptorWrite(Descriptor* descriptor, Extent* extents, bool create) {
    return Write(descriptor, extents, create, false);
}

// The comparison takes place only after a wait for the file's lock; a write that gets the file at
// once isn't compared. With `asRead` set the flag is dropped, since merging finds out by itself
// whether anything differs.
DiskLibError DescriptorWriteCompareDDB(Descriptor* descriptor, Extent* extents) {
    return Write(descriptor, extents, false, true);
}

// Goes past Write: it doesn't look at `changed` or clear it, and the version is written as it
// stands. The file is created if missing, and the type matters only as encrypted or not, so a
// legacy descriptor comes out as text too.
DiskLibError DescriptorWriteFromDescriptor(Descriptor* descriptor) {
    return WriteText(descriptor, nullptr, true, false);
}
