// Finding out what kind of disk a file is, and opening it accordingly.
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/hostType.h"
#include "base/owned.h"
#include "base/util.h"
#include "disk/descriptorLegacyInt.h"
#include "disk/descriptorTextInt.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLinkInt.h"
#include "disk/diskPluginsInt.h"
#include "disk/imageFormatsInt.h"
#include "io/file.h"
#include "object/keySafe.h"
#include "platform/crypto.h"
#include "platform/cryptoKey.h"
#include "platform/cryptoKeyedHash.h"
#include "system/utilSleep.h"

namespace {

// Opens a disk in stages that share one Descriptor. DescriptorOpen locks the file when extents are
// wanted, OpenAndDetect settles the type from the path or the content, and OpenByType parses the
// text or hands over to the opener for that type. The object opened for detection stays open while
// the text is read and is closed before extents are opened, whereas the lock stays until the
// descriptor is freed. DescriptorReread goes through the same detection and parsing for a second
// look at the text, but takes no lock through Lock and opens no extents.
constexpr uint32_t lockRetryPause = 300000;       // microseconds
constexpr uint64_t detectionLimit = 1024 * 1024;  // a text says what it is within that

// Takes the lock of the descriptor's file, which stands for the whole link. It is held until the
// descriptor is freed.
DiskLibError Lock(Descriptor* descriptor, DiskLibOpenFlags flags) {
    const uint32_t access = DiskLibFlagsToObjFlags(flags) | FILEIO_OPEN_ACCESS_READ;
    // Counts the tries after the first one. With 3 there are up to four tries with three pauses of
    // 0.3 seconds between them, with 0 a single try.
    uint32_t retries = (flags & OPEN_NO_LOCK_RETRY) != 0 ? 0 : diskLibMiscOptions.lockRetries;
    for (;;) {
        FileIO_Init(&descriptor->lockFile, descriptor->fileName);
        const FileIOResult result = FileIO_Lock(&descriptor->lockFile, access);
        if (result == FILEIO_SUCCESS) {
            return DISKLIB_SUCCESS;
        }
        // Saved at once, since the calls below may overwrite errno before the message is written.
        const int reason = errno;
        const DiskLibError error = DiskLib_MakeErrorFromFileIO(result);
        // The next turn of the loop initialises the same structure again, so each failed try has
        // to give up what it holds first.
        FileIO_Cleanup(&descriptor->lockFile);
        FileIO_Invalidate(&descriptor->lockFile);
        // Waiting helps only when somebody else has the lock. Other failures end the loop at once,
        // however many retries are left.
        if (result != FILEIO_LOCK_FAILED || retries-- == 0) {
            DESCRIPTOR_LOG(logError, "Failed to lock descriptor file %s: %s%s", descriptor->logName,
                           DiskLib_Err2String(error),
                           reason == ENOSPC ? ". The volume has no room for the lock's file" : "");
            return error;
        }
        Util_Usleep(lockRetryPause);
    }
}

// Opens the descriptor's file for reading. The disk's flags may ask for a lock, which the
// descriptor may have already.
DiskLibError OpenObject(Descriptor* descriptor, DiskLibOpenFlags flags, uint64_t* size) {
    // If the descriptor has its lock already, OPEN_LOCK is taken out of the flags below. Otherwise
    // this open would compete with the descriptor's own lock.
    const bool locked = descriptor->lockFile.lock != nullptr;
    // Non-zero means that the open is not retried: either of the two flags sets params.lockRetries
    // to 0.
    const uint32_t retries = flags & (OPEN_DESCRIPTOR_ONLY | OPEN_NO_LOCK_RETRY);
    // Direct I/O commonly demands aligned buffers, offsets and lengths, which the reading of lines
    // and packages doesn't keep to.
    flags &= ~(OPEN_DIRECT | OPEN_SYNC | (locked ? OPEN_LOCK : 0));
    ObjOpenParams params = {};
    params.objectID = descriptor->fileName;
    // The text is opened for reading only, even when the disk is to be written. The no-I/O bit
    // goes too, because a disk opened with OPEN_NOIO still needs its descriptor read.
    params.openFlags = (DiskLibFlagsToObjFlags(flags) | FILEIO_OPEN_ACCESS_READ) &
                       ~(FILEIO_OPEN_ACCESS_WRITE | OBJ_OPEN_NO_IO);
    // Such files get an optimistic lock in place of both other kinds, also when the flags asked
    // for no lock.
    if (File_SupportsOptimisticLock(descriptor->fileName)) {
        params.openFlags &= ~(FILEIO_OPEN_ACCESS_LOCK | OBJ_OPEN_SESSION_LOCK);
        params.openFlags |= FILEIO_OPEN_ACCESS_OPTIMISTIC_LOCK;
    }
    params.lockRetries = retries != 0 ? 0 : diskLibMiscOptions.lockRetries;
    params.ioManager = "Simple";
    params.objClass = OBJ_CLASS_VDISK;
    ObjLibError error = ObjLib_Open(&params, &descriptor->objectHandle);
    if (error != OBJLIB_SUCCESS) {
        DESCRIPTOR_LOG(logError, "failed to open '%s' with flags %#x: %s", descriptor->logName,
                       params.openFlags, ObjLib_Err2String(error));
        return DiskLib_MakeErrorFromObj(error);
    }
    // Set before the size is asked for, so that CloseObject still closes the handle when that
    // fails.
    descriptor->objectOpen = true;
    error = ObjLib_GetSize(descriptor->objectHandle, size);
    if (error != OBJLIB_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to get file size: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// May be called repeatedly. The mark is cleared before the close, so a second call succeeds
// without touching the handle, even when the first close failed.
DiskLibError CloseObject(Descriptor* descriptor) {
    if (!descriptor->objectOpen) {
        return DISKLIB_SUCCESS;
    }
    descriptor->objectOpen = false;
    const ObjLibError error = ObjLib_Close(&descriptor->objectHandle);
    if (error != OBJLIB_SUCCESS) {
        DESCRIPTOR_LOG(logError, "Failed to close: %s", ObjLib_Err2String(error));
    }
    return DiskLib_MakeErrorFromObj(error);
}

// The first line that is neither blank nor a comment decides. A text starting with `# x` and then
// `version=1` is accepted, one that starts with `CID=1` is not, even if a version follows. The
// limit keeps a large file from being searched to its end.
bool IsNormalText(ObjHandle handle, uint64_t size) {
    const auto lines = DescriptorLinesOfObject(handle, 0, std::min(size, detectionLimit));
    std::string line;
    while (lines->Next(&line)) {
        if (DescriptorIsMeaningful(line)) {
            int version = 0;
            return sscanf(line.c_str(), "version=%d", &version) == 1;
        }
    }
    return false;
}

// Asks for neither key safe nor text, so no key is needed and only the lengths of the first two
// pieces are checked. A failed read counts as no package too.
bool IsPackage(ObjHandle handle, uint64_t offset, uint64_t size) {
    return DiskLibOk(DescriptorReadPackage(handle, offset, size, nullptr, nullptr));
}

// Reads what the open file is.
DiskLibError Detect(Descriptor* descriptor, uint64_t size) {
    const ObjHandle handle = descriptor->objectHandle;
    // The first test that matches settles the type, so the order of the tests is part of the
    // result.
    if (IsNormalText(handle, size)) {
        descriptor->type = DESCRIPTOR_NORMAL;
        return DISKLIB_SUCCESS;
    }
    bool fileForm = false;
    // Only the answer is used here, the form of the text is dropped.
    if (DescriptorIsLegacyText(handle, size, &fileForm)) {
        descriptor->type = DESCRIPTOR_LEGACY;
        return DISKLIB_SUCCESS;
    }
    if (const ImageFormat* format = ImageFormatOfFile(handle, descriptor->fileName, true)) {
        descriptor->type = format->type;
        return DISKLIB_SUCCESS;
    }
    if (sparseFileFormat.IsLegacy(handle, nullptr, nullptr)) {
        descriptor->type = DESCRIPTOR_LEGACY_COW;
        return DISKLIB_SUCCESS;
    }
    // Also finds where the embedded descriptor lies. Offset and size stay in the descriptor, and
    // the parsing steps read from there.
    if (sparseFileFormat.IsSparse(handle, 0, nullptr, 0, &descriptor->embeddedOffset,
                                  &descriptor->embeddedSize, nullptr)) {
        // Offset 0 is the sparse file's own start, so it serves as the sign that no descriptor is
        // embedded.
        if (descriptor->embeddedOffset == 0) {
            descriptor->type = DESCRIPTOR_SPARSE_WITHOUT;
            return DISKLIB_SUCCESS;
        }
        // The whole area is overwritten when the descriptor changes.
        if (!sparseFileFormat.IsDescriptorAreaValid(handle)) {
            DESCRIPTOR_LOG(logError, "The room for the descriptor holds other things too.");
            return DISKLIB_INVALIDDISK;
        }
        // Whatever is no package is taken for plain text without looking at it. If it is something
        // else, the parser refuses it later.
        descriptor->type = IsPackage(handle, descriptor->embeddedOffset, descriptor->embeddedSize)
                               ? DESCRIPTOR_ENCRYPTED
                               : DESCRIPTOR_NORMAL;
        return DISKLIB_SUCCESS;
    }
    // The second lookup, with its last argument false, comes after the sparse tests, so a format
    // it finds can't hide a sparse file.
    if (const ImageFormat* format = ImageFormatOfFile(handle, descriptor->fileName, false)) {
        descriptor->type = format->type;
        return DISKLIB_SUCCESS;
    }
    // The weakest test comes last, since it looks at little more than lengths. The size is stored
    // as embeddedSize so that ParseEncrypted can read a file that is all package in the same way
    // as an embedded one.
    if (IsPackage(handle, 0, size)) {
        descriptor->type = DESCRIPTOR_ENCRYPTED;
        descriptor->embeddedSize = size;
        return DISKLIB_SUCCESS;
    }
    DESCRIPTOR_LOG(logError, "Unknown descriptor content.");
    return DISKLIB_INVALIDDISK;
}

// Plugins and network block devices are known by their path alone, and no object is opened for
// them. For other files the object is left open after success, since the text is still to be
// parsed from it, and the caller has to close it.
DiskLibError OpenAndDetect(Descriptor* descriptor, DiskLibOpenFlags flags) {
    const char* path = descriptor->fileName;
    descriptor->plugin = diskPlugins.Attach(path);
    if (descriptor->plugin != nullptr) {
        DESCRIPTOR_LOG(logDetail, "Found matching Disklib Plugin '%s'.", descriptor->logName);
        descriptor->type = DESCRIPTOR_PLUGIN;
        return DISKLIB_SUCCESS;
    }
    if (diskPlugins.IsNetworkBlockDevice(path)) {
        descriptor->type = DESCRIPTOR_NBD;
        return DISKLIB_SUCCESS;
    }
    // A path in a plugin's form that no plugin has taken must not be tried as an ordinary file.
    if (DiskLibIsPluginPath(path)) {
        DESCRIPTOR_LOG(logError, "Attempt to open non-existent plugin '%s'.", descriptor->logName);
        return DISKLIB_FILENOTFOUND;
    }
    uint64_t size = 0;
    DiskLibError error = OpenObject(descriptor, flags, &size);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Caught before Detect, so that the log names the real reason instead of unknown content.
    if (size == 0) {
        DESCRIPTOR_LOG(
            logError,
            "Cannot open disk descriptor \"%s\" because it is an empty file. If this is in "
            "the context of s/xglidora, it is most likely because the workflow initially "
            "creates empty destination disk descriptor files as placeholders.",
            descriptor->logName);
        return DISKLIB_INVALIDDISK;
    }
    error = Detect(descriptor, size);
    if (DiskLibOk(error)) {
        DESCRIPTOR_LOG(logDetail, "Opened '%s' (descriptor type '%d').", descriptor->logName,
                       descriptor->type);
    }
    return error;
}

DiskLibError ParseNormal(Descriptor* descriptor, const DiskLibOpenParam* request,
                         DiskLibDataKeys* keys) {
    // A separate file has no size of its own set here, so the largest number lets the file's size
    // decide below. With an embedded area at 512 of size 10240 in a file of 65536 bytes,
    // min(10240, 65024) gives the 10240 bytes of the area.
    const uint64_t size = descriptor->embeddedOffset != 0 ? descriptor->embeddedSize : UINT64_MAX;
    uint64_t fileSize = 0;
    ObjLib_GetSize(descriptor->objectHandle, &fileSize);
    const auto lines =
        DescriptorLinesOfObject(descriptor->objectHandle, descriptor->embeddedOffset,
                                std::min(size, fileSize - descriptor->embeddedOffset));
    return DescriptorParse(lines.get(), descriptor, request->flags, request->cryptoParams, keys);
}

// Reads the text out of an encrypted package, whose key safe is unlocked.
DiskLibError ParsePackage(Descriptor* descriptor, const DiskLibOpenParam* request,
                          DiskLibDataKeys* keys, const KeySafe* unlocked, const std::string& data) {
    CryptoKey* keyText = nullptr;
    // The key is put in its owner before the error is looked at, so each return below frees it.
    DiskLibError error = DescriptorGetKeyFromKeySafe(unlocked, &keyText);
    const OwnedCryptoKey key(keyText);
    if (!DiskLibOk(error)) {
        return error;
    }
    uint8_t* plain = nullptr;
    size_t length = 0;
    // The MAC fails for altered data as well as for a wrong key, and both end as
    // DISKLIB_NEEDSREPAIR here. DescriptorReread relies on this code to notice a changed key.
    if (CryptoKey_DecryptWithMAC(key.get(), CryptoKeyedHash_HMAC_SHA1, data.data(), data.size(),
                                 &plain, &length) != CRYPTO_ERROR_SUCCESS) {
        Log("DISKLIB-DSCPTR:%s: Failed to decrypt crypto key with MAC.\n", __func__);
        return DISKLIB_NEEDSREPAIR;
    }
    // The lines are views into the decrypted buffer, so it may be freed only after the parser is
    // done.
    const auto lines = DescriptorLinesOfText({reinterpret_cast<const char*>(plain), length});
    error = DescriptorParse(lines.get(), descriptor, request->flags, request->cryptoParams, keys);
    Crypto_Free(plain, length);
    return error;
}

DiskLibError ParseEncrypted(Descriptor* descriptor, const DiskLibOpenParam* request,
                            DiskLibDataKeys* keys) {
    // Without parameters nothing could be unlocked, so the caller is told to bring a key before
    // anything is read.
    if (request->cryptoParams == nullptr) {
        return DISKLIB_NEEDKEY;
    }
    std::string data;
    DiskLibError error =
        DescriptorReadPackage(descriptor->objectHandle, descriptor->embeddedOffset,
                              descriptor->embeddedSize, &descriptor->descriptorKeySafe, &data);
    if (!DiskLibOk(error)) {
        return error;
    }
    // Unlocked in place: ParsePackage takes the key for the text out of this same key safe, which
    // stays with the descriptor afterwards.
    if (KeySafe_Unlock(nullptr, descriptor->descriptorKeySafe, request->cryptoParams) !=
        KEYSAFE_ERROR_SUCCESS) {
        Log("DISKLIB-DSCPTR:%s: Failed to unlock key safe.\n", __func__);
        return DISKLIB_NEEDKEY;
    }
    return ParsePackage(descriptor, request, keys, descriptor->descriptorKeySafe, data);
}

DiskLibError OpenPlugin(Descriptor* descriptor, const DiskLibOpenParam* request, Extent** extents) {
    Extent* extent = nullptr;
    const DiskLibError error =
        diskPlugins.Open(descriptor, request->flags, request->reserved, &extent);
    // The plugin is asked for its extent in either case. A caller without room for it wants only
    // the descriptor, so the extent is closed again and the result of closing is returned.
    if (DiskLibOk(error) && extents == nullptr) {
        return DiskLinkCloseExtents(extent);
    }
    if (DiskLibOk(error)) {
        *extents = extent;
    }
    return error;
}

DiskLibError OpenByType(Descriptor* descriptor, const DiskLibOpenParam* request,
                        DiskLibDataKeys* keys, Extent** extents) {
    DiskLibError error = DISKLIB_SUCCESS;
    // Types with a text leave the switch by break and share the steps at the end, which open their
    // extents. The others return from their case, since their openers deliver the extents
    // themselves.
    switch (descriptor->type) {
        case DESCRIPTOR_NORMAL:
            error = ParseNormal(descriptor, request, keys);
            break;
        case DESCRIPTOR_ENCRYPTED:
            error = ParseEncrypted(descriptor, request, keys);
            break;
        case DESCRIPTOR_LEGACY:
            error = DescriptorParseLegacy(descriptor);
            break;
        case DESCRIPTOR_PLUGIN:
            return OpenPlugin(descriptor, request, extents);
        case DESCRIPTOR_LEGACY_COW:
            // The handle was only needed for detection. Its result can be ignored, because nothing
            // more is read through it.
            CloseObject(descriptor);
            return DescriptorOpenLegacyCOW(descriptor, request, extents);
        default:
            CloseObject(descriptor);
            // Types without a case of their own come here, network block devices and sparse files
            // without a descriptor among them. A type with no entry in the table is refused.
            const ImageFormat* format = ImageFormatOfType(descriptor->type);
            return format != nullptr ? format->Open(descriptor, request, format, extents)
                                     : DISKLIB_INVALIDDISK;
    }
    // Done after a failed parse too, and before the extents are opened, since with an embedded
    // descriptor the extent is this very file.
    CloseObject(descriptor);
    if (DiskLibOk(error) && extents != nullptr) {
        error = DescriptorOpenExtents(descriptor, request->flags, request->aioMgrName,
                                      request->msgList, extents);
    }
    return error;
}

}  // namespace

DiskLibError DescriptorOpen(const DiskLibOpenParam* request, DiskLibDataKeys* keys,
                            Descriptor** result, Extent** extents) {
    std::unique_ptr<Descriptor, void (*)(Descriptor*)> descriptor(DescriptorNew(request->fileName),
                                                                  DescriptorFree);
    DESCRIPTOR_LOG(logDetail + 1, "Opening '%s': flags \"0x%08x\"", descriptor->logName,
                   request->flags);
    // Locked before it is read: what is read then stays true.
    DiskLibError error = DISKLIB_SUCCESS;
    // Only a caller that wants extents gets the lock, and only for an existing ordinary file.
    // Other paths, such as those of plugins, have no such file to lock.
    if (extents != nullptr && !HostType_OSIsMlb() && ObjLib_IsFile(request->fileName) &&
        File_Exists(request->fileName)) {
        error = Lock(descriptor.get(), request->flags);
    }
    if (DiskLibOk(error)) {
        error = OpenAndDetect(descriptor.get(), request->flags);
        if (!DiskLibOk(error)) {
            DESCRIPTOR_LOG(logError, "Failed to open: %s", DiskLib_Err2String(error));
        }
    }
    // Ends after detection: the type and the embedded position are known, but no text is parsed
    // and `*extents` stays as it was.
    if (DiskLibOk(error) && (request->flags & OPEN_DESCRIPTOR_ONLY) != 0) {
        error = CloseObject(descriptor.get());
    } else if (DiskLibOk(error)) {
        error = OpenByType(descriptor.get(), request, keys, extents);
        if (!DiskLibOk(error)) {
            // Failures of the lock or of detection don't get here, so they name no broken file.
            DiskLibSetLastBrokenFile(request->fileName);
        }
    }
    if (!DiskLibOk(error)) {
        return error;
    }
    const bool isText =
        descriptor->type == DESCRIPTOR_NORMAL || descriptor->type == DESCRIPTOR_ENCRYPTED;
    // Applies to a text opened for writing with extents but without a lock, where others may still
    // change the file in the meantime. With a lock or with OPEN_RDONLY it is skipped.
    if (extents != nullptr && isText && (request->flags & OPEN_RDONLY) == 0 &&
        descriptor->lockFile.lock == nullptr && !HostType_OSIsMlb()) {
        DescriptorRemember(descriptor.get());
    }
    *result = descriptor.release();
    return DISKLIB_SUCCESS;
}

DiskLibError DescriptorReread(const Descriptor* descriptor, Descriptor** result) {
    std::unique_ptr<Descriptor, void (*)(Descriptor*)> fresh(DescriptorNew(descriptor->fileName),
                                                             DescriptorFree);
    DiskLibOpenParam request = {};
    request.fileName = descriptor->fileName;
    // OPEN_DESCRIPTOR_ONLY doesn't stop the parsing here, since OpenAndDetect is called directly.
    // It switches off lock retries and makes the parser leave the disk's keys alone.
    request.flags = OPEN_NOIO | OPEN_RDONLY | OPEN_DESCRIPTOR_ONLY;
    DiskLibError error = OpenAndDetect(fresh.get(), request.flags);
    if (DiskLibOk(error) && fresh->type == DESCRIPTOR_ENCRYPTED) {
        std::string data;
        // The package's own key safe isn't imported, as there is nothing here to unlock it with.
        // The one unlocked at the first reading serves instead, so asRead has to be set for an
        // encrypted descriptor.
        error = DescriptorReadPackage(fresh->objectHandle, fresh->embeddedOffset,
                                      fresh->embeddedSize, nullptr, &data);
        const KeySafe* keySafe = descriptor->asRead->descriptorKeySafe;
        if (DiskLibOk(error)) {
            error = keySafe != nullptr ? ParsePackage(fresh.get(), &request, nullptr, keySafe, data)
                                       : DISKLIB_NEEDKEY;
        }
        if (error == DISKLIB_NEEDSREPAIR) {  // others have given it another key
            error = DISKLIB_NEEDKEY;
        }
    } else if (DiskLibOk(error)) {
        error = fresh->type == DESCRIPTOR_NORMAL ? ParseNormal(fresh.get(), &request, nullptr)
                                                 : DISKLIB_INVALIDDISK;
    }
    // Needed on failures too, since detection may have left the object open.
    CloseObject(fresh.get());
    if (DiskLibOk(error)) {
        *result = fresh.release();
    }
    return error;
}
