// Opening and closing virtual volumes, and the locks that keep hosts off each other's volumes.
//
// The lock is that of a file in the volume's namespace. The device knows which file it is: while
// the lock changes, the kernel holds the requests back that reach the device.
#include <cerrno>
#include <new>

#include "base/util.h"
#include "io/file.h"
#include "object/objLibInt.h"
#include "platform/kernel.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibOpen.h"
#include "plox/ploxObjInt.h"
#include "system/err.h"
#include "system/utilSleep.h"

namespace {

// Told to the device in place of a file ID before PloxObjSetOpenFlags gives the old lock up. It
// holds until TellLock() delivers the ID of the new one.
constexpr uint64_t changingLock = static_cast<uint64_t>(-2);
constexpr int deviceRetries = 3;
constexpr uint32_t relockRetries = 3;

// Those that FileIO would take for its own.
constexpr uint32_t objectFlags =
    OBJ_OPEN_NO_IO | OBJ_OPEN_NO_LOCK | OBJ_OPEN_SESSION_LOCK | OBJ_OPEN_RELEASE_ON_CLOSE;
constexpr uint32_t lockModes =
    FILEIO_OPEN_ACCESS_MANDATORY_LOCK | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK;

int64_t MicrosecondsSince(int64_t start) {
    return PloxLib_GetCurrentRawUS() - start;
}

// The exclusive lock is held on the lock file and not on the device, which is opened as shared
// instead: READ | WRITE | MANDATORY_LOCK becomes READ | WRITE | MULTIWRITER_LOCK. Without the
// mandatory lock just the object flags are taken out.
uint32_t DeviceAccess(uint32_t openFlags) {
    const uint32_t access = openFlags & ~objectFlags;
    return (access & FILEIO_OPEN_ACCESS_MANDATORY_LOCK) == 0
               ? access
               : (access & ~FILEIO_OPEN_ACCESS_MANDATORY_LOCK) |
                     FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK;
}

// One call of PloxObjOpen. What it has is given back unless Finish() takes it over.
class Opening {
public:
    explicit Opening(const ObjOpenParams& params) : mParams(params) {
        FileIO_Invalidate(&mLock);
    }
    // Runs after a successful open too, when Finish() has left neither device nor lock behind. The
    // device goes first, so this opening doesn't use the volume any more when the lock becomes
    // free for others.
    ~Opening() {
        if (mDevice != nullptr) {
            const AIOMgrError error = PloxLib_Close(mDevice, mId.v());
            if (AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
                Log("OBJLIB-PLOXOBJ : %s: Failed to close Plox '%s' on open failure: %s\n",
                    "PloxObjOpen", mId.v(), AIOMgr_Err2String(error));
            }
        }
        FileIO_Close(&mLock);
    }
    Opening(const Opening&) = delete;
    Opening& operator=(const Opening&) = delete;

    // Parses, locks and binds, in this order: Bind() hands on the ID of the lock file and the size
    // that Lock() read from the cache.
    ObjLibError Run() {
        ObjLibError error = PloxObjParseURI(mParams.objectID, &mId);
        if (PloxObjFailed(error)) {
            Log("OBJLIB-PLOXOBJ : %s: Could not parse the object uri '%s'.\n", "PloxObjOpen",
                mParams.objectID);
            return error;
        }
        // Such an object has an ID but neither device nor lock; PloxObjClose skips both and
        // PloxObjSetOpenFlags refuses it.
        if ((mParams.openFlags & OBJ_OPEN_NO_IO) != 0) {
            return OBJLIB_SUCCESS;
        }
        error = (mParams.openFlags & OBJ_OPEN_NO_LOCK) == 0 ? Lock() : CheckLockless();
        return PloxObjFailed(error) ? error : Bind();
    }

    // To be called once, after Run() has succeeded. Object and record share one block, which
    // PloxObjClose frees as one, so the record must not be freed by itself.
    ObjLibObject* Finish(size_t recordSize) {
        // Rounds up to a multiple of 16, so the record behind the object is aligned: 200 bytes
        // would give (200 + 15) & ~15 = 208.
        constexpr size_t size = (sizeof(PloxObj) + 15) & ~size_t{15};
        auto* block = static_cast<char*>(UtilSafeCalloc0(1, size + recordSize));
        auto* object = new (block) PloxObj{};
        object->backEnd = &ploxObjBE;
        object->record = reinterpret_cast<ObjLibHandleRecord*>(block + size);
        object->record->object = object;
        object->id = mId;
        object->openFlags = mParams.openFlags | (mHasParent ? OBJ_OPEN_RELEASE_ON_CLOSE : 0);
        object->objClass = mParams.objClass;
        object->io = std::exchange(mDevice, nullptr);
        object->nameSpace = mParams.basePath == nullptr ? "" : mParams.basePath;
        object->lockPath = mLockPath;
        object->lock = mLock;
        object->size = mSize;
        // The descriptor was copied above and now belongs to the object. If it were still valid
        // here, the destructor would close it and the lock would be lost.
        FileIO_Invalidate(&mLock);
        PoolCtx_Init(&object->wrappers, PloxObjWrapperSize());
        Log("OBJLIB-PLOXOBJ : %s: Object opened with flags - %x\n", "PloxObjOpen",
            object->openFlags);
        return object;
    }

private:
    // OBJ_CLASS_QEBPERSIST is the one class that may go without a lock. Its lock path stays empty,
    // and so TakeSize() leaves the cache alone and PloxObjSetOpenFlags refuses to change the lock.
    ObjLibError CheckLockless() const {
        if (mParams.objClass == OBJ_CLASS_QEBPERSIST) {
            return OBJLIB_SUCCESS;
        }
        Log("OBJLIB-PLOXOBJ : %s: OBJ_OPEN_NO_LOCK is not supported for object class '%s'\n",
            "PloxObjOpen", ObjLib_ObjClassToString(mParams.objClass));
        return OBJLIB_UNSUPPORTED;
    }

    // What the cache tells holds as long as the lock does.
    ObjLibError Lock() {
        if (mParams.basePath == nullptr) {
            Log("OBJLIB-PLOXOBJ : %s: Base path not specified.\n", "PloxObjOpen");
            return OBJLIB_INVALID;
        }
        mLockPath = PloxObjLockPath(mParams.basePath, mId.volume);
        const ObjLibError error = PloxObjLock(mLockPath, mParams.openFlags, mParams.openAction,
                                              mParams.lockRetries, &mLock, &mLockId);
        if (PloxObjFailed(error)) {
            return error;
        }
        const OwnedDDB cached = PloxObjReadCache(mId.volume, mParams.basePath);
        mHasParent = PloxObjHasParent(cached.get());
        mWasMarked = PloxObjHas(cached.get(), PLOX_KEY_SIZE_INCONSISTENT);
        // A marked size isn't passed on. The cached size then stays 0, as it does for a cache
        // without sizes.
        if (PloxObjHoldsSizes(cached.get()) && !mWasMarked) {
            DDBGetUint64(cached.get(), PLOX_KEY_SIZE_LOGICAL_MB, &mCachedMB);
        }
        return OBJLIB_SUCCESS;
    }

    ObjLibError Bind() {
        DDB* told = nullptr;
        const AIOMgrError error = PloxLib_Open(
            mId.v(), mId.c(), PloxObjClassToPloxType(mParams.objClass), PLOX_OPEN_BIND_OPTION,
            DeviceAccess(mParams.openFlags), mParams.openAction != 0, mParams.ioManager, mLockId,
            mCachedMB, &mDevice, nullptr, nullptr, &told);
        const OwnedDDB metadata(told);
        if (AIOMgr_ErrorType(error) != AIOMGR_SUCCESS) {
            Log("OBJLIB-PLOXOBJ : %s: Could not open the Plox with openFlags=%#x '%s' (%s).\n",
                "PloxObjOpen", mParams.openFlags, mId.v(), AIOMgr_Err2String(error));
            return PloxObjAIOMgrToObjLibError(error);
        }
        const AIOMgrError sizeError = AIOMgr_GetSize(mDevice, &mSize);
        if (AIOMgr_ErrorType(sizeError) != AIOMGR_SUCCESS) {
            return PloxObjAIOMgrToObjLibError(sizeError);
        }
        if (metadata != nullptr) {
            TakeSize(metadata.get());
        }
        return OBJLIB_SUCCESS;
    }

    // The array was asked: its answer counts more than what device and cache knew.
    void TakeSize(const DDB* told) {
        uint64_t inBandMB = 0;
        // The device counts in bytes and the array in MB. With 10240 MB at the device and 20480
        // from the array, the size becomes 20480 << 20 = 21474836480 bytes. When both agree in
        // whole MB, the exact bytes of the device are kept.
        if (DDBGetUint64(told, PLOX_KEY_SIZE_LOGICAL_MB, &inBandMB) && inBandMB != mSize >> 20) {
            Warning(
                "OBJLIB-PLOXOBJ : %s: Logical size %lu returned for plox %s is                  "
                "different from value returned in-band %lu.\n",
                "PloxObjOpen", inBandMB, mId.v(), mSize);
            mSize = inBandMB << 20;
        }
        if (!mLockPath.empty()) {
            CorrectCache();
        }
    }

    // The lambda runs under the CacheLock on a freshly read set, so it decides by what the cache
    // has now and not by what Lock() saw.
    void CorrectCache() const {
        const uint64_t sizeMB = mSize >> 20;
        const PloxLibError error =
            PloxObjChangeSizes(mId.volume, mParams.basePath, [&](DDB* cached) {
                uint64_t cachedMB = 0;
                DDBGetUint64(cached, PLOX_KEY_SIZE_LOGICAL_MB, &cachedMB);
                const bool isMarked = PloxObjHas(cached, PLOX_KEY_SIZE_INCONSISTENT);
                if (cachedMB == sizeMB && !isMarked) {
                    return false;
                }
                // The mark wasn't there when Lock() read the cache, so a change of the size is
                // under way and must not be overwritten. A mark that Lock() already saw is cleared
                // below instead, together with writing the array's size.
                if (isMarked && !mWasMarked) {
                    Warning(
                        "OBJLIB-PLOXOBJ : %s: LogicalMb is inconsistent as anotherthread is "
                        "setting it in resize or getsize\n",
                        "PloxObjOpen");
                    return false;
                }
                if (cachedMB != 0 && cachedMB != sizeMB) {
                    Warning(
                        "OBJLIB-PLOXOBJ : %s: Logical size %lu returned by VP for plox %s         "
                        "         different from cached value %lu, updating cache.\n",
                        "PloxObjOpen", sizeMB, mId.v(), cachedMB);
                }
                DDBEntryRemove(cached, PLOX_KEY_SIZE_INCONSISTENT);
                DDBSet(cached, PLOX_KEY_SIZE_LOGICAL_MB, "%lu", sizeMB);
                return true;
            });
        if (error != PLOXLIB_SUCCESS) {
            Log("OBJLIB-PLOXOBJ : %s: PloxLibMetaCache_WriteData failed to write logical size "
                "metadata to cache : %s, cache invalidated.\n",
                "PloxObjOpen", PloxLib_Err2String(error));
        }
    }

    const ObjOpenParams& mParams;
    PloxObjId mId;
    std::string mLockPath;
    FileIODescriptor mLock;
    uint64_t mLockId = PLOX_NO_LOCK_FILE;
    uint64_t mCachedMB = 0;
    bool mWasMarked = false;  // somebody was changing the size, or died while doing so
    bool mHasParent = false;
    AIOHandle* mDevice = nullptr;
    uint64_t mSize = 0;
};

// --- Changing the lock of an open volume

AIOMgrError TellLock(const PloxObj& object, uint64_t fileId) {
    // The ioctl gets the address of the parameter, which works because the call is synchronous.
    // With 3, 2, 1 and 0 retries left it is made up to four times, with a pause after each failure
    // but the last.
    for (int left = deviceRetries;; left--) {
        const AIOMgrError error = AIOMgr_SyncPosixIoctl(object.io, IOCTLCMD_GARN_SET_LOCK_FID,
                                                        reinterpret_cast<uintptr_t>(&fileId));
        if (AIOMgr_ErrorType(error) == AIOMGR_SUCCESS) {
            return AIOMGR_SUCCESS;
        }
        Log("OBJLIB-PLOXOBJ : %s: Failed to set new lock FID: %s, delay and retry (retries left: "
            "%d)\n",
            "PloxObjSetOpenFlags", AIOMgr_Err2String(error), left);
        if (left == 0) {
            return error;
        }
        Util_Sleep(1);
    }
}

// Has to come before the descriptor is closed, as the request is made on it and concerns that
// close. A failure isn't passed on, and the change of the lock goes ahead.
void PloxObjDeleteMultiwriterLockAtClose(const PloxObj& object) {
    if (Kernel_Ioctl(object.lock.descriptor, IOCTLCMD_GARN_DEL_MULTIWRITER_LOCK_AT_CLOSE,
                     nullptr) == 0) {
        return;
    }
    const int error = errno;
    if (error == ENOTTY || error == ENOSYS) {
        PLOXOBJ_LOG("Skipping forced lock detection for Plox %s\n", object.id.v());
    } else {
        PLOXOBJ_WARN("Failed to request lock deletion for Plox %s: %s (%d)\n", object.id.v(),
                     Err_Errno2String(error), error);
    }
}

// Gives up the old lock, takes one with the new flags and tells the device its file ID. Between
// the two there is a time without a lock, so the device has to have been told changingLock before.
ObjLibError PloxObjChangeLockFlags(PloxObj* object, uint32_t flags, bool deleteLock) {
    if (FileIO_IsValid(&object->lock)) {
        if (deleteLock) {
            PloxObjDeleteMultiwriterLockAtClose(*object);
        }
        FileIO_Close(&object->lock);
    }
    uint64_t fileId;
    ObjLibError error =
        PloxObjLock(object->lockPath, flags, FILEIO_OPEN, relockRetries, &object->lock, &fileId);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Failed to lock with new flags 0x%x (was 0x%x): %s\n", flags, object->openFlags,
                    ObjLib_Err2String(error));
        return error;
    }
    // If the device can't be told, the new lock stays open while openFlags keeps its old value.
    // The next call closes that lock first.
    error = PloxObjAIOMgrToObjLibError(TellLock(*object, fileId));
    if (!PloxObjFailed(error)) {
        object->openFlags = flags;
    }
    return error;
}

}  // namespace

// --- Lock files

std::string PloxObjLockPath(const char* nameSpace, const std::string& volume) {
    return std::string(nameSpace) + "/." + volume + ".lck";
}

ObjLibError PloxObjLock(const std::string& path, uint32_t flags, uint32_t action, uint32_t retries,
                        FileIODescriptor* lock, uint64_t* fileId) {
    const uint32_t access = flags & ~objectFlags;
    FileIO_Invalidate(lock);
    FileIOResult result;
    // Retries come on top of the first try and are spent on lock conflicts alone: with 0 there is
    // one try, with 3 there are up to four. Other errors end the loop at once.
    while ((result = FileIO_Open(lock, path.c_str(), access,
                                 static_cast<FileIOOpenAction>(action))) == FILEIO_LOCK_FAILED &&
           retries-- > 0) {
        Log("OBJLIB-PLOXOBJ : Couldn't obtain lock for %s, delay and retry.\n", path.c_str());
        Util_Sleep(1);
    }
    if (result != FILEIO_SUCCESS) {
        const ObjLibError error = ObjLibFromFileIO(result);  // while errno is that of the call
        PLOXOBJ_LOG("Failed to lock, File '%s': %s (%d, flags 0x%x).\n", path.c_str(),
                    FileIO_ErrorEnglish(result), result, flags);
        return error;
    }
    // Callers that bind or tell the device need the ID, so a lock without it is given back and
    // reported as a failure. A null fileId skips the question.
    if (fileId != nullptr &&
        Kernel_Ioctl(lock->descriptor, IOCTLCMD_GARN_GET_FILE_HANDLE, fileId) != 0) {
        // Saved first, since logging and closing may overwrite errno.
        const int error = errno;
        PLOXOBJ_LOG("Failed to acquire the mlb fid of lock descriptor for Plox %s: %s (%d) \n",
                    path.c_str(), Err_Errno2String(error), error);
        FileIO_Close(lock);
        *fileId = PLOX_NO_LOCK_FILE;
        return ObjLibFromErrno(error);
    }
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjBECreateLockFile(const std::string& volume, const char* nameSpace) {
    const std::string path = PloxObjLockPath(nameSpace, volume);
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    FileIOResult result = FileIO_Create(&file, path.c_str(), 0, FILEIO_OPEN_CREATE_NEW, 0600);
    // FILEIO_OPEN_CREATE_NEW doesn't touch a file that is already there. That counts as success,
    // since the file is needed for its lock and not for its content.
    if (result == FILEIO_EXISTS) {
        PLOXOBJ_WARN("Lock file already exists '%s'", path.c_str());
        return OBJLIB_SUCCESS;
    }
    if (result != FILEIO_SUCCESS) {
        const ObjLibError error = ObjLibFromFileIO(result);
        PLOXOBJ_LOG("Could not create lock file (%s) for plox:%s (%s:%d).\n", path.c_str(),
                    volume.c_str(), FileIO_ErrorEnglish(result), result);
        return error;
    }
    result = FileIO_Close(&file);
    if (result == FILEIO_SUCCESS) {
        return OBJLIB_SUCCESS;
    }
    const ObjLibError error = ObjLibFromFileIO(result);
    PLOXOBJ_LOG("Failed to close lock file '%s' (%s:%d)", path.c_str(), FileIO_ErrorEnglish(result),
                result);
    if (const int failure = File_UnlinkIfExists(path.c_str())) {
        PLOXOBJ_WARN("Unable to cleanup lockFile on error:%s\n", Err_Errno2String(failure));
    }
    return error;
}

// --- Opening and closing

ObjLibError PloxObjOpen(const ObjOpenParams* params, size_t recordSize, ObjLibObject** object) {
    Opening opening(*params);
    const ObjLibError error = opening.Run();
    if (!PloxObjFailed(error)) {
        *object = opening.Finish(recordSize);
    }
    return error;
}

// The object is gone afterwards even if an error is returned, so the caller must not close it
// again. Tracking ends while the device is still open, then the device is closed, and the lock
// goes last.
ObjLibError PloxObjClose(ObjLibObject* closed) {
    const int64_t start = PloxLib_GetCurrentRawUS();
    PloxObj* object = PloxObjOf(closed);
    ObjLibError error = OBJLIB_SUCCESS;
    if (object->allocation.state == PLOXOBJ_TRACK_RUNNING) {
        PloxObjEndBlockAllocTracking(object);
    }
    if (object->io != nullptr) {
        const AIOMgrError result = PloxLib_Close(object->io, object->id.v());
        error = PloxObjAIOMgrToObjLibError(result);
        if (PloxObjFailed(error)) {
            PLOXOBJ_LOG("Could not close the Plox '%s' (%s), Time taken: %ld microseconds.\n",
                        object->id.v(), AIOMgr_Err2String(result), MicrosecondsSince(start));
        }
        if ((object->openFlags & OBJ_OPEN_RELEASE_ON_CLOSE) != 0) {
            const char* const ids[] = {object->id.v()};
            PloxLib_ForceUnbindPloxs(ids, 1);
        }
        FileIO_Close(&object->lock);
    }
    if (!PloxObjFailed(error)) {
        PLOXOBJ_LOG("Closed Plox '%s', Time taken: %ld microseconds.\n", object->id.v(),
                    MicrosecondsSince(start));
    }
    PoolCtx_FreeAll(&object->wrappers);
    // The block came from UtilSafeCalloc0 and the object was constructed in it, so destructor and
    // free() are called separately. The record in the same block goes with it.
    object->~PloxObj();
    free(static_cast<void*>(object));
    return error;
}

uint32_t PloxObjGetOpenFlags(ObjLibObject* object) {
    return PloxObjOf(object)->openFlags;
}

// Switches the lock mode of an open volume without closing the device. After the checks the order
// is fixed: announce the change, swap the lock, and on failure go back to the former flags.
ObjLibError PloxObjSetOpenFlags(ObjLibObject* changed, uint32_t flags, bool deleteLock) {
    PloxObj* object = PloxObjOf(changed);
    constexpr uint32_t write = FILEIO_OPEN_ACCESS_WRITE;
    const uint32_t old = object->openFlags;
    const char* volume = object->id.v();
    if (object->io == nullptr) {
        PLOXOBJ_LOG("Attempt to change access mode for Plox '%s' that is opened in NOIO mode!\n",
                    volume);
        return OBJLIB_INVALID;
    }
    if (object->lockPath.empty()) {
        PLOXOBJ_LOG("No lock specified for Plox '%s'!\n", volume);
        return OBJLIB_INVALID;
    }
    // Concerns a volume opened with READ and the mandatory lock but without WRITE, and gives it an
    // error code of its own. A reader with another lock mode that asks for WRITE fails further
    // down with OBJLIB_INVALID.
    if ((flags & write) != 0 &&
        (old & (FILEIO_OPEN_ACCESS_READ | write | FILEIO_OPEN_ACCESS_MANDATORY_LOCK)) ==
            (FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_MANDATORY_LOCK)) {
        PLOXOBJ_LOG(
            "Attempt to change access mode for Plox '%s' that is opened in read-only mode!\n",
            volume);
        return OBJLIB_READ_ONLY;
    }
    // The same flags are accepted after a lost lock: this is the way to get it back.
    if (flags == old && !object->isLockLost) {
        PLOXOBJ_LOG("No change in open flags!\n");
        return OBJLIB_INVALID;
    }
    // The exclusive or leaves the bits that differ. Going from MANDATORY_LOCK to MULTIWRITER_LOCK
    // changes two, both in lockModes, and passes; a change of WRITE remains and is refused.
    if (((flags ^ old) & ~(lockModes | OBJ_OPEN_RELEASE_ON_CLOSE)) != 0) {
        PLOXOBJ_LOG(
            "Detected changes other than           MULTIWRITER_LOCK | EXCLUSIVE_LOCK | "
            "RELEASE_ON_CLOSE           %u %u\n",
            flags, old);
        return OBJLIB_INVALID;
    }
    const AIOMgrError announced = TellLock(*object, changingLock);
    if (AIOMgr_ErrorType(announced) != AIOMGR_SUCCESS) {
        PLOXOBJ_LOG("Failed to initiate Lock FID change: %s (%ld)\n", AIOMgr_Err2String(announced),
                    announced);
        return PloxObjAIOMgrToObjLibError(announced);
    }
    const ObjLibError error = PloxObjChangeLockFlags(object, flags, deleteLock);
    object->isLockLost = PloxObjFailed(error);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG(
            "Failed to lock '%s': %s (%ld, flags 0x%x), re-opening with previous flags 0x%x.\n",
            object->lockPath.c_str(), ObjLib_Err2String(error), error, flags, old);
        // The way back takes the same steps, and tells the device a file ID again. The caller gets
        // the first error even if this succeeds. If it fails as well, isLockLost lets a later call
        // with the same flags try once more.
        object->isLockLost = PloxObjFailed(PloxObjChangeLockFlags(object, old, deleteLock));
    }
    return error;
}

// --- Devices that are opened by others

ObjLibError PloxObjCreateIODevice(const char* uri, ObjClass objClass, char** device) {
    PloxObjId id;
    const ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    AIOHandle* handle = nullptr;
    // Opens without access and without a lock file, just to have the device bound and told to the
    // caller through the device parameter.
    const AIOMgrError opened =
        PloxLib_Open(id.v(), id.c(), PloxObjClassToPloxType(objClass),
                     PLOX_OPEN_BIND_OPTION | PLOX_OPEN_NO_ACCESS, 0, FILEIO_OPEN, nullptr,
                     PLOX_NO_LOCK_FILE, 0, &handle, nullptr, device, nullptr);
    if (AIOMgr_ErrorType(opened) != AIOMGR_SUCCESS) {
        PLOXOBJ_LOG("Could not open plox '%s' (%s).\n", uri, AIOMgr_Err2String(opened));
        return PloxObjAIOMgrToObjLibError(opened);
    }
    // Closes the handle with AIOMgr_Close, not with PloxLib_Close as PloxObjClose does. The notice
    // that the volume is closed comes later, from PloxObjDeleteIODevice.
    AIOMgr_Close(handle);
    return OBJLIB_SUCCESS;
}

ObjLibError PloxObjDeleteIODevice(const char* uri) {
    PloxObjId id;
    const ObjLibError error = PloxObjParseURI(uri, &id);
    if (PloxObjFailed(error)) {
        PLOXOBJ_LOG("Could not parse the object uri '%s'.\n", uri);
        return error;
    }
    // PloxObjCreateIODevice has kept no handle that could be closed here, so the library is told
    // by ID.
    const PloxLibError answer = PloxLib_NotifyPloxClose(id.c(), id.v());
    if (answer != PLOXLIB_SUCCESS) {
        PLOXOBJ_LOG("Failed to notify for object %s(%s)", uri, PloxLib_Err2String(answer));
    }
    return PloxLibToObjLibError(answer);
}
