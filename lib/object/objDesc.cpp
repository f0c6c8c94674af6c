/*
 * Lets callers use the path of a descriptor file where the object layer wants an object ID. Calls
 * on an existing object read the descriptor, take the ID out of it and pass that on, many of them
 * through AskObject. Creating and cloning go through NewDescriptor: lock and descriptor file come
 * first, then the object, then Commit writes its ID, and a failure on the way takes back what was
 * made. Deleting goes from the object to the descriptor to the lock file. The lock file exists
 * only for the classes that IsSwapLike names.
 */
#include "object/objDesc.h"

#include <cerrno>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "object/objDescInt.h"
#include "object/objLibInt.h"
#include "object/objLibVec.h"
#include "platform/log.h"

namespace {

constexpr ObjClass swapClass = OBJ_CLASS_SWAP;
constexpr ObjClass replicationClass = 9;
// The descriptor's key for the path of its lock file. NewDescriptor::Create and
// ObjDescLib_CreateIODevice set it, and LockFileOf reads it.
constexpr char lockKey[] = "swapObj.lock";
constexpr char lockSuffix[] = ".lck";

// Flags of ObjLib_Unlink.
constexpr uint32_t unlinkLocked = 0x2;  // the caller keeps others away
constexpr uint32_t unlinkForced = 0x8;
constexpr uint32_t unlinkSwap = 0x200;

// The low byte alone decides: 0x200 would count as success, 0x201 as a failure. Comparing a result
// with OBJLIB_SUCCESS is stricter than this.
bool Failed(ObjLibError error) {
    return (error & 0xFF) != 0;
}

// Hands the error back unchanged, so a call can be wrapped in it right in a return statement. It
// logs nothing on success.
ObjLibError Failure(const char* what, const char* path, ObjLibError error) {
    if (Failed(error)) {
        Log("OBJDESC-LIB :  Unable to %s : %s (%s).\n", what, path, ObjLib_Err2String(error));
    }
    return error;
}

std::string DirectoryOf(const char* path) {
    char* text = nullptr;
    File_GetPathName(path, &text, nullptr);
    // The string is copied before the temporary that owns the text is destroyed at the end of the
    // statement.
    return Owned<char>(text).get();
}

// The descriptor, with the class as a number.
ObjLibError Read(const char* path, ObjDescriptor* descriptor, ObjClass* objClass = nullptr) {
    const ObjLibError error = path != nullptr ? ObjDescLibReadDescriptor(path, descriptor)
                                              : static_cast<ObjLibError>(OBJLIB_INVALID);
    if (Failed(error)) {
        // Without a path there is nothing to name in the log, so that failure is returned
        // silently.
        return path != nullptr ? Failure("read descriptor", path, error) : error;
    }
    // The class named in the descriptor wins over the file name. Only a name that the object layer
    // doesn't know falls back to the extension, so such a descriptor called "a.vswp" counts as
    // swap. The name is then rewritten to match, and an update of the descriptor stores it in that
    // form.
    const ObjClass named = ObjLib_StringToObjClass(descriptor->className.c_str());
    const ObjClass found = named != OBJ_CLASS_INVALID ? named : ObjDescLib_PathToClass(path);
    descriptor->className = ObjLib_ObjClassToString(found);
    if (objClass != nullptr) {
        *objClass = found;
    }
    return OBJLIB_SUCCESS;
}

// Gives the keys away instead of copying them: afterwards the caller owns them and the descriptor
// has none, so it must be the last use of the descriptor's keys. An empty set becomes NULL. A
// caller that passes no pointer leaves them with the descriptor, which frees them.
void HandOut(ObjDescriptor* descriptor, DDB** keys) {
    if (keys != nullptr) {
        *keys = descriptor->keys->count > 0 ? descriptor->keys.release() : nullptr;
    }
}

// --- Locks

bool IsSwapLike(ObjClass objClass) {
    return objClass == swapClass || objClass == replicationClass;
}

// Keeps others from creating or deleting the same object. The file stays for those who use it.
class ObjectLock {
public:
    ObjectLock() {
        // Marks that nothing is open yet, which is how Release tells a lock that was never taken.
        FileIO_Invalidate(&file);
    }
    ~ObjectLock() {
        // An early return thus gives up the lock but leaves the file, on which others may be
        // waiting. Deleting it takes an explicit Release(true).
        Release(false);
    }
    ObjectLock(const ObjectLock&) = delete;
    ObjectLock& operator=(const ObjectLock&) = delete;

    // `made` says whether the file is new.
    static ObjLibError Provide(const std::string& path, bool* made) {
        FileIODescriptor created;
        FileIO_Invalidate(&created);
        // Creating with CREATE_NEW makes the file system decide who was first: of two callers one
        // gets `made` as true, and the other gets FILEIO_EXISTS, which is no error here.
        const FileIOResult result =
            FileIO_Create(&created, path.c_str(), 0, FILEIO_OPEN_CREATE_NEW, 0600);
        *made = result == FILEIO_SUCCESS;
        if (*made) {
            // Only the existence of the file matters at this point. Take opens it again with the
            // access that locks.
            FileIO_Close(&created);
        } else if (result != FILEIO_EXISTS) {
            const ObjLibError error = ObjLibFromFileIO(result);
            Log("OBJDESC-LIB :  Error creating lock file '%s': %d (%s).\n", path.c_str(), result,
                FileIO_ErrorEnglish(result));
            return error;
        }
        return OBJLIB_SUCCESS;
    }

    // Works in two steps: it makes sure that the file exists, then opens it with a mandatory lock
    // and keeps it open. The lock lasts as long as the open file, until Release or the destructor.
    ObjLibError Take(const std::string& path) {
        const ObjLibError error = Provide(path, &isNew);
        if (Failed(error)) {
            return error;
        }
        const FileIOResult result =
            FileIO_Open(&file, path.c_str(),
                        FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_MANDATORY_LOCK, FILEIO_OPEN);
        // Any failure to open is reported as EBUSY, the code by which ObjDescLibUnlink recognises
        // an object in use.
        return result == FILEIO_SUCCESS ? OBJLIB_SUCCESS : ObjLibFromErrno(EBUSY);
    }

    // NewDescriptor asks this before it cleans up, so that it deletes only a lock file of its own
    // making and leaves one that was there before.
    bool IsNew() const {
        return isNew;
    }

    void Release(bool remove) {
        // For classes without a lock file Take was never called, and there is nothing to close.
        if (!FileIO_IsValid(&file)) {
            return;
        }
        const FileIOResult result = remove ? FileIO_CloseAndUnlink(&file) : FileIO_Close(&file);
        if (result != FILEIO_SUCCESS) {
            Log("OBJDESC-LIB :  Failed to delete lock file: %s (%d)\n", FileIO_ErrorEnglish(result),
                result);
        }
    }

private:
    FileIODescriptor file;
    bool isNew = false;
};

// Only a lock file is ever taken for one, whatever the descriptor says.
std::string LockFileOf(const char* path, const DDB* keys) {
    // A recorded "/vm/a.lck" is used as it stands. With no entry, or with one such as "/vm/a.img",
    // the lock file of "/vm/b.vswp" is "/vm/b.vswp.lck". The suffix matters because a deletion
    // ends with Release(true), which would delete whatever file was named here.
    const Owned<char> recorded(DDBGet(keys, lockKey));
    const bool usable =
        recorded != nullptr && std::string_view(recorded.get()).ends_with(lockSuffix);
    return usable ? recorded.get() : std::string(path) + lockSuffix;
}

// --- New descriptors

// A descriptor on its way: with its object, or not at all.
class NewDescriptor {
public:
    NewDescriptor(const char* descriptorPath, ObjClass descriptorClass)
        : path(descriptorPath), objClass(descriptorClass) {
        FileIO_Invalidate(&file);
    }
    ~NewDescriptor() {
        // A file that is still open means that Commit didn't get as far as closing it. The
        // descriptor goes first, while the lock is still held, and then the lock file, if it was
        // made here. After a successful Commit neither is touched.
        if (FileIO_IsValid(&file)) {
            FileIO_CloseAndUnlink(&file);
            lock.Release(lock.IsNew());
        }
    }
    NewDescriptor(const NewDescriptor&) = delete;
    NewDescriptor& operator=(const NewDescriptor&) = delete;

    // Takes the lock before it makes the descriptor file, so nobody who respects the lock can
    // create or delete the same object in between. The lock file's path is put among the keys now,
    // and so becomes part of the text that Commit writes.
    ObjLibError Create() {
        if (IsSwapLike(objClass)) {
            const std::string lockFile = std::string(path) + lockSuffix;
            const ObjLibError error = lock.Take(lockFile);
            if (Failed(error)) {
                return error;
            }
            DDBSet(descriptor.keys.get(), lockKey, "%s", lockFile.c_str());
        }
        // CREATE_NEW refuses a path that exists, so a descriptor of another object is never
        // overwritten. The file stays open and empty until Commit.
        const FileIOResult result =
            FileIO_Create(&file, path, FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN_CREATE_NEW, 0600);
        if (result == FILEIO_SUCCESS) {
            return CheckText();
        }
        const ObjLibError error = ObjLibFromFileIO(result);
        Log("OBJDESC-LIB : %s: Error creating file '%s': %d (%s).\n", "ObjDescLibCreateDescriptor",
            path, result, FileIO_ErrorEnglish(result));
        // The destructor cleans up only when the descriptor file is open, which it isn't here, so
        // a newly made lock file has to be removed at this point.
        lock.Release(lock.IsNew());
        return error;
    }

    // The object is there: records it. It goes when this fails.
    ObjLibError Commit(const char* objectID, ObjExtParams* params) {
        descriptor.objectID = objectID;
        descriptor.className = ObjLib_ObjClassToString(objClass);
        std::string text;
        // Composes the text, writes it, lets the back end finish the object and closes the file;
        // the first failure skips the steps after it.
        ObjLibError error = ObjDescLibComposeDescriptor(descriptor, &text);
        if (!Failed(error)) {
            error = ObjLibFromFileIO(FileIO_Write(&file, text.data(), text.size(), nullptr));
        }
        if (!Failed(error)) {
            error = ObjLib_CreateFinalize(objectID, params);
            // A back end that doesn't offer this step has nothing to finish, so its answer counts
            // as success.
            error = error == OBJLIB_UNSUPPORTED ? OBJLIB_SUCCESS : error;
        }
        if (!Failed(error)) {
            // Closing is part of the commit, because a write error may show up only here. The
            // destructor acts on an open file only, so after a failed close the descriptor is
            // removed by its path.
            error = ObjLibFromFileIO(FileIO_Close(&file));
            if (Failed(error)) {
                File_UnlinkIfExists(path);
            }
        }
        if (Failed(error)) {
            Log("OBJDESC-LIB : %s: Error creating descriptor : %s (%s).\n",
                "ObjDescLibCommitDescriptor", path, ObjLib_Err2String(error));
            // Without its descriptor nothing would name the object any more, so it is deleted as
            // well. For swap-like classes this object still holds the lock, which unlinkLocked
            // tells the object layer. The caller gets the first error, not that of this clean-up.
            ObjLib_Unlink(objectID, IsSwapLike(objClass) ? unlinkLocked : 0,
                          DirectoryOf(path).c_str());
        }
        return error;
    }

private:
    // Before the object is made for it.
    ObjLibError CheckText() {
        // Composes the text once with a short ID and throws it away. Keys that can't be written
        // thus show up while there is no object to delete again. Commit sets the real ID and
        // composes anew.
        descriptor.objectID = "id";
        descriptor.className = ObjLib_ObjClassToString(objClass);
        std::string text;
        return ObjDescLibComposeDescriptor(descriptor, &text);
    }

    // Borrowed, not copied: the caller's string must outlive this object, whose destructor and
    // Commit still use it.
    const char* path;
    ObjClass objClass;
    FileIODescriptor file;
    ObjectLock lock;
    ObjDescriptor descriptor;
};

// Makes the object on the back end that the path belongs to and has the descriptor record it. It
// never removes the descriptor file itself: on a failure it just returns, and the caller's
// NewDescriptor cleans up.
ObjLibError CreateObject(const char* path, const char* policy, ObjClass objClass,
                         ObjAllocType allocType, uint64_t size, KeySafeUserRing* keyRing,
                         NewDescriptor* descriptor) {
    ObjType type = OBJ_TYPE_NONE;
    ObjLibError error = ObjLib_PathToType(path, &type);
    if (Failed(error)) {
        return Failure("determine object type", path, error);
    }
    // Refused before an object is made, so only the empty descriptor and its lock have to be taken
    // back.
    if (type == OBJ_TYPE_FILE) {
        Log("OBJDESC-LIB :  File backend is not supported, '%s'.\n", path);
        return OBJLIB_UNSUPPORTED;
    }
    ObjExtParams* params = nullptr;
    error = ObjLib_CreateExtParams(path, type, objClass, allocType, policy, nullptr, &params);
    if (Failed(error)) {
        return Failure("initialize object creation params", path, error);
    }
    params->keyRing = keyRing;
    // Both conditions are needed: a thin object of the swap class gets 0, and so does a
    // replicationClass object with another allocation.
    params->sparse = allocType == OBJ_ALLOC_THIN && objClass == replicationClass ? 1 : 0;
    ObjCreateParams create = {};
    create.size = size;
    create.openAction = FILEIO_OPEN_CREATE_NEW;
    create.access = FILEIO_OPEN_ACCESS_WRITE;
    create.mode = 0600;
    create.extParams = params;
    error = ObjLib_Create(&create);
    // Takes over the ID before the error is looked at, so it is freed on either path.
    const Owned<char> objectID(create.objectID);
    if (Failed(error)) {
        Log("OBJDESC-LIB :  Cannot create the requested object : %s (%lu)\n",
            ObjLib_Err2String(error), error);
    } else {
        error = descriptor->Commit(objectID.get(), params);
    }
    // Freed only now because Commit passes the parameters on to ObjLib_CreateFinalize.
    ObjLib_FreeExtParams(&params);
    return error;
}

// --- Deleting

// A bad id or argument, or an object that is gone, doesn't keep its descriptor.
bool LetsDescriptorGo(ObjLibError error) {
    // The first two are compared by kind, whatever detail they carry. ENOENT is compared as a
    // whole value, since other system errors, such as a refused access, must keep the descriptor.
    return ObjLib_GetErrorType(error) == OBJLIB_INVALID ||
           ObjLib_GetErrorType(error) == OBJLIB_INVALID_OBJID || error == ObjLibFromErrno(ENOENT);
}

ObjLibError ObjDescLibUnlink(const char* path, bool force, uint32_t flags, DDB** keys) {
    if (keys != nullptr) {
        *keys = nullptr;
    }
    ObjDescriptor descriptor;
    ObjClass objClass = OBJ_CLASS_INVALID;
    ObjLibError error = Read(path, &descriptor, &objClass);
    // Without `force`, an unreadable descriptor stops the deletion unless its error is of the
    // OBJLIB_INVALID kinds; then only the file is removed. A missing descriptor is reported as
    // ENOENT, on which ObjDescLib_UnlinkIfExists relies.
    if (Failed(error) && !force && (!LetsDescriptorGo(error) || error == ObjLibFromErrno(ENOENT))) {
        return error;
    }
    // Declared outside the block below so that the lock is still held when the descriptor file is
    // deleted.
    ObjectLock lock;
    if (!Failed(error)) {
        if (IsSwapLike(objClass)) {
            error = lock.Take(LockFileOf(path, descriptor.keys.get()));
            // Somebody else uses the object, and even `force` doesn't override that.
            if (error == ObjLibFromErrno(EBUSY)) {
                return error;
            }
        }
        // Only the swap class gets these two flags, although replicationClass takes the lock as
        // well. A forced deletion of a swap object with no flags from the caller arrives as 0x20A.
        flags |= objClass == swapClass ? unlinkLocked | unlinkSwap : 0;
        flags |= force ? unlinkForced : 0;
        const std::string directory = DirectoryOf(path);
        const char* objectID = descriptor.objectID.c_str();
        // The object goes before its descriptor, which holds the only ID known here. If the object
        // can't be deleted, the descriptor stays and the call can be repeated; with `force`, or
        // when the object is already gone, the descriptor is deleted all the same.
        error = ObjLib_Unlink(objectID, flags, directory.c_str());
        if (Failed(error)) {
            Log("OBJDESC-LIB :  Failed to unlink object '%s': %s (%lx)\n", objectID,
                ObjLib_Err2String(error), error);
            if (!force && !LetsDescriptorGo(error)) {
                return error;
            }
        }
        // An object deleted under a lock of the caller's leaves its own lock file.
        char* text = nullptr;
        // With the unique ID "u1" and the directory "/vm" the file is "/vm/.u1.lck". It is a
        // different file from the one that LockFileOf names.
        if (ObjLibTypeOfID(objectID) == OBJ_TYPE_PMEM &&
            ObjLib_GetUniqueID(objectID, &text) == OBJLIB_SUCCESS) {
            const Owned<char> uuid(text);
            File_UnlinkIfExists((directory + "/." + uuid.get() + lockSuffix).c_str());
        }
    }
    const int systemError = File_UnlinkIfExists(path);
    Log("OBJDESC-LIB :  Unlinked descriptor file: %s\n", path);
    // Comes last, so that nobody can take the lock while the old descriptor is still in place.
    lock.Release(true);
    // The keys go to the caller only together with the loss of the file. When the descriptor
    // couldn't be deleted, the caller keeps the NULL from the start.
    if (systemError == 0) {
        HandOut(&descriptor, keys);
    }
    return systemError == 0 ? OBJLIB_SUCCESS : ObjLibFromErrno(systemError);
}

// Asks the object layer about the object behind a descriptor.
template <typename Question>
ObjLibError AskObject(const char* path, const char* what, Question question) {
    ObjDescriptor descriptor;
    const ObjLibError error = Read(path, &descriptor);
    // A failed Read has been logged already, so only the question's own failure is logged, with
    // `what` as its wording. The ID belongs to the local descriptor, so the question must not keep
    // the pointer.
    return Failed(error) ? error : Failure(what, path, question(descriptor.objectID.c_str()));
}

ObjLibError GetAllocSize(const char* path, ObjAllocSizeInfo* info) {
    constexpr uint32_t swapFlag = 0x8;
    return AskObject(path, "get object size", [&](const char* objectID) {
        // If the type can't be found it stays OBJ_TYPE_NONE and the query runs without the flag.
        // The class is taken from the file name here, not from the descriptor.
        ObjType type = OBJ_TYPE_NONE;
        ObjLib_PathToType(path, &type);
        const bool swap = type == OBJ_TYPE_PLOX && ObjDescLib_PathToClass(path) == swapClass;
        return ObjLib_GetAllocSizeByPath(objectID, swap ? swapFlag : 0, info);
    });
}

template <typename Call>
ObjLibError Hint(const char* path, const char* what, Call call) {
    // Treats the one ID as a list of length 1 by passing the address of the pointer.
    return AskObject(path, what, [&](const char* objectID) {
        ObjLibBatchResult* result = nullptr;
        ObjLibError error = call(&objectID, &result);
        // The call may succeed as a whole while the object was refused, so the object's own error
        // replaces the result. It is copied out before the list is freed.
        if (!Failed(error) && result != nullptr && result->count > 0) {
            error = result->errors[0];
        }
        ObjLib_FreeBatchResult(result);
        return error;
    });
}

}  // namespace

ObjClass ObjDescLib_PathToClass(const char* path) {
    constexpr struct {
        std::string_view extension;
        ObjClass objClass;
    } classes[] = {{".vswp", swapClass},
                   {".vmem", OBJ_CLASS_MEMORY},
                   {".vmfd", OBJ_CLASS_SIDECAR},
                   {".psf", replicationClass}};
    const std::string_view name = path;
    // The comparison is case-sensitive and looks at the end of the name only.
    for (const auto& row : classes) {
        if (name.ends_with(row.extension)) {
            return row.objClass;
        }
    }
    // Numbered swap files.
    const size_t swap = name.rfind(classes[0].extension);
    if (swap != std::string_view::npos) {
        const std::string_view rest = name.substr(swap + classes[0].extension.size());
        if (rest.starts_with('.') && rest.find_first_not_of("0123456789", 1) == rest.npos) {
            return swapClass;
        }
    }
    return OBJ_CLASS_GENERIC;
}

ObjAllocType ObjDescLib_ClassToAllocType(ObjClass objClass) {
    return objClass == replicationClass ? OBJ_ALLOC_THIN : OBJ_ALLOC_ZEROED_THICK;
}

bool ObjDescLib_IsSupportedEx(const char* path, bool anyDatastore) {
    const ObjClass objClass = ObjDescLib_PathToClass(path);
    ObjType type = OBJ_TYPE_NONE;
    // Asks about the directory, so the answer can be had before the descriptor file exists.
    const ObjLibError error = ObjLib_PathToType(DirectoryOf(path).c_str(), &type);
    if (Failed(error)) {
        Log("OBJDESC-LIB :  Failed to determine object type, '%s': %s (%lx)\n", path,
            ObjLib_Err2String(error), error);
        return false;
    }
    // A sidecar on plox is decided by the version alone, and anyDatastore has no influence.
    // Sidecars on other types fall through to the last test, which is false for them.
    if (objClass == OBJ_CLASS_SIDECAR && type == OBJ_TYPE_PLOX) {
        uint32_t version = 0;
        return !Failed(ObjLib_GetObjTypeVersion(path, &type, &version)) && version == 1;
    }
    return (IsSwapLike(objClass) || objClass == OBJ_CLASS_MEMORY) &&
           (anyDatastore || type == OBJ_TYPE_PLOX || type == OBJ_TYPE_BREL);
}

bool ObjDescLib_IsSupported(const char* path) {
    return ObjDescLib_IsSupportedEx(path, false);
}

ObjLibError ObjDescLib_CreateEx(const char* path, const char* policy, ObjClass objClass,
                                ObjAllocType allocType, uint64_t size, KeySafeUserRing* keyRing) {
    // Its destructor is the clean-up for every failure below, which is why CreateObject gets a
    // pointer to it and doesn't own it.
    NewDescriptor descriptor(path, objClass);
    const ObjLibError error = descriptor.Create();
    return Failed(error)
               ? error
               : CreateObject(path, policy, objClass, allocType, size, keyRing, &descriptor);
}

ObjLibError ObjDescLib_Create(const char* path, const char* policy, ObjClass objClass,
                              ObjAllocType allocType, uint64_t size) {
    return ObjDescLib_CreateEx(path, policy, objClass, allocType, size, nullptr);
}

ObjLibError ObjDescLib_OpenEx(const char* path, uint32_t openFlags, KeySafeUserRing* keyRing,
                              ObjHandle* handle) {
    ObjDescriptor descriptor;
    ObjClass objClass = OBJ_CLASS_INVALID;
    const ObjLibError error = Read(path, &descriptor, &objClass);
    if (Failed(error)) {
        return error;
    }
    // Needs a name of its own because `open` keeps only a pointer to the text, which must last
    // until ObjLib_Open returns.
    const std::string directory = DirectoryOf(path);
    const ObjOpenParams open = {
        .objectID = descriptor.objectID.c_str(),
        .openFlags = openFlags,
        .basePath = directory.c_str(),
        .keyRing = keyRing,
        .objClass = objClass,
    };
    return Failure("open object", path, ObjLib_Open(&open, handle));
}

ObjLibError ObjDescLib_Open(const char* path, uint32_t openFlags, ObjHandle* handle) {
    return ObjDescLib_OpenEx(path, openFlags, nullptr, handle);
}

ObjLibError ObjDescLib_UnlinkWithFlags(const char* path, bool force, uint32_t flags, DDB** keys) {
    const ObjLibError error = ObjDescLibUnlink(path, force, flags, keys);
    if (Failed(error)) {
        Log("OBJDESC-LIB :  Failed to unlink '%s': %s (%lx)\n", path, ObjLib_Err2String(error),
            error);
    }
    return error;
}

ObjLibError ObjDescLib_Unlink(const char* path, bool force, DDB** keys) {
    return ObjDescLib_UnlinkWithFlags(path, force, 0, keys);
}

ObjLibError ObjDescLib_UnlinkIfExists(const char* path, bool force, DDB** keys) {
    const ObjLibError error = ObjDescLib_Unlink(path, force, keys);
    // A missing descriptor is what the caller wanted anyway. The other errors pass through.
    return error == ObjLibFromErrno(ENOENT) ? OBJLIB_SUCCESS : error;
}

ObjLibError ObjDescLib_CreateIODevice(const char* path, ObjClass objClass, char** device,
                                      DDB** keys) {
    *device = nullptr;
    if (keys != nullptr) {
        *keys = nullptr;
    }
    ObjDescriptor descriptor;
    ObjLibError error = Read(path, &descriptor);
    if (Failed(error)) {
        return error;
    }
    // The lock file is provided but not locked: whoever uses the device finds its path among the
    // keys and can lock it. The class that counts is the caller's argument, not the one in the
    // descriptor. A caller that takes no keys couldn't learn the path, so no file is made for it.
    if (keys != nullptr && IsSwapLike(objClass)) {
        const std::string lockFile = LockFileOf(path, descriptor.keys.get());
        bool made = false;
        error = ObjectLock::Provide(lockFile, &made);
        if (Failed(error)) {
            return error;
        }
        DDBSet(descriptor.keys.get(), lockKey, "%s", lockFile.c_str());
    }
    error = ObjLib_CreateIODevice(descriptor.objectID.c_str(), objClass, device);
    if (Failed(error)) {
        return Failure("retrieve local identity", path, error);
    }
    // Only after the device exists, so a failure leaves the caller with NULL for the keys.
    HandOut(&descriptor, keys);
    return OBJLIB_SUCCESS;
}

ObjLibError ObjDescLib_DestroyIODevice(const char* path) {
    return AskObject(path, "cleanup local identity", ObjLib_DestroyIODevice);
}

ObjLibError ObjDescLib_SetObjectURI(const char* path, const char* objectID, bool moveIdentity) {
    ObjDescriptor descriptor;
    ObjLibError error = Read(path, &descriptor);
    if (Failed(error)) {
        return error;
    }
    // Kept for the way back, and as the old identity that the object layer is told about.
    const std::string old = descriptor.objectID;
    descriptor.objectID = objectID;
    // The descriptor is changed first and the object second. If the second step fails, the
    // descriptor gets its old ID again, so the two don't drift apart.
    error = ObjDescLibUpdateDescriptor(path, descriptor);
    if (Failed(error) || !moveIdentity) {
        return error;
    }
    const Owned<char> full(File_FullPath(path));
    // Stands when no full path can be had, and leads to the same way back as a refusal by the
    // object layer.
    error = OBJLIB_INVALID;
    if (full != nullptr) {
        const std::string directory = DirectoryOf(full.get());
        ObjSetIdentityParams params = {old.c_str(), objectID, directory.c_str()};
        error = ObjLib_SetObjectId(&params);
    }
    // A back end without this operation has no identity to move, so the new descriptor stands.
    if (!Failed(error) || error == OBJLIB_UNSUPPORTED) {
        return OBJLIB_SUCCESS;
    }
    Failure("set ID for backing object", path, error);
    descriptor.objectID = old;
    // A failure to restore is only logged; the caller gets the error that started it.
    const ObjLibError revertError = ObjDescLibUpdateDescriptor(path, descriptor);
    Failure("revert descriptor object ID change after failure", path, revertError);
    return error;
}

ObjLibError ObjDescLib_GetObjectURI(const char* path, char** objectID) {
    if (objectID == nullptr) {
        return OBJLIB_INVALID;
    }
    *objectID = nullptr;
    ObjDescriptor descriptor;
    const ObjLibError error = Read(path, &descriptor);
    // The descriptor ends with this call, so the caller gets a copy of its own. On a failure the
    // pointer stays NULL.
    if (!Failed(error)) {
        *objectID = UtilSafeStrdup0(descriptor.objectID.c_str());
    }
    return error;
}

ObjLibError ObjDescLib_GetUniqueID(const char* path, char** uniqueID) {
    return uniqueID != nullptr
               ? AskObject(path, "get the unique ID",
                           [&](const char* id) { return ObjLib_GetUniqueID(id, uniqueID); })
               : OBJLIB_INVALID;
}

ObjLibError ObjDescLib_SetPolicy(const char* path, const char* policy) {
    return AskObject(path, "set policy", [&](const char* objectID) {
        return ObjLib_SetPolicy(objectID, policy, nullptr, nullptr, nullptr);
    });
}

ObjLibError ObjDescLib_GetPolicy(const char* path, char** policy) {
    return AskObject(path, "get policy",
                     [&](const char* objectID) { return ObjLib_GetPolicy(objectID, policy); });
}

ObjLibError ObjDescLib_SetSize(const char* path, uint64_t size) {
    return AskObject(path, "truncate object", [&](const char* objectID) {
        // Objects that are plain files are refused before the object layer is asked to change
        // anything.
        return ObjLib_IsFile(objectID)
                   ? OBJLIB_UNSUPPORTED
                   : ObjLib_TruncateByObjID(objectID, size, ObjDescLib_PathToClass(path), 0);
    });
}

ObjLibError ObjDescLib_GetLogicalAndAllocSize(const char* path, uint64_t* logicalSize,
                                              uint64_t* allocatedSize) {
    // Starts at zero so that both sizes have a defined value even when the query fails. Both
    // pointers are written in any case and must not be null.
    ObjAllocSizeInfo info = {};
    const ObjLibError error = GetAllocSize(path, &info);
    *logicalSize = info.logicalSize;
    *allocatedSize = info.allocatedSize;
    return error;
}

ObjLibError ObjDescLib_GetSize(const char* path, uint64_t* size) {
    // Only there because the call below writes both sizes.
    uint64_t allocated = 0;
    return ObjDescLib_GetLogicalAndAllocSize(path, size, &allocated);
}

ObjLibError ObjDescLib_CheckAccessibility(const char* path) {
    // Uses the size query as a probe: it needs the object but no handle. The sizes are dropped,
    // and only the error counts.
    return AskObject(path, "reach the object", [](const char* objectID) {
        ObjAllocSizeInfo info = {};
        return ObjLib_GetAllocSizeByPath(objectID, 0, &info);
    });
}

ObjLibError ObjDescLib_GlidoraHintBegin(const char* path, const char* destinationHost) {
    return Hint(path, "begin the hint", [&](const char* const* id, ObjLibBatchResult** result) {
        return ObjLib_GlidoraHintBegin(id, 1, destinationHost, nullptr, result);
    });
}

ObjLibError ObjDescLib_GlidoraHintCancel(const char* path) {
    return Hint(path, "cancel the hint", [](const char* const* id, ObjLibBatchResult** result) {
        return ObjLib_GlidoraHintCancel(id, 1, result);
    });
}

ObjLibError ObjDescLib_GlidoraHintComplete(const char* path) {
    return Hint(path, "complete the hint", [](const char* const* id, ObjLibBatchResult** result) {
        return ObjLib_GlidoraHintComplete(id, 1, result);
    });
}

ObjLibError ObjDescLib_Clone(const char* source, const char* destination, const char* policy,
                             uint32_t cloneFlags, const ObjProgress* progress) {
    ObjDescriptor original;
    ObjLibError error = Read(source, &original);
    if (Failed(error)) {
        return error;
    }
    // The class follows the name of the copy: cloning "a.vswp" to "b.vmem" records a memory
    // object.
    const ObjClass objClass = ObjDescLib_PathToClass(destination);
    NewDescriptor copy(destination, objClass);
    // Lock and descriptor of the copy are made before any work on the source, so a destination
    // that exists fails early and cheaply.
    error = copy.Create();
    if (Failed(error)) {
        return error;
    }
    const std::string directory = DirectoryOf(source);
    const char* objectID = original.objectID.c_str();
    ObjExtParams* sourceParams = nullptr;
    ObjExtParams* params = nullptr;
    // The second argument carries the address of the directory's text as a number, so `directory`
    // has to stay alive during the call.
    error =
        ObjLib_GetExtParams(objectID, reinterpret_cast<uint64_t>(directory.c_str()), &sourceParams);
    if (!Failed(error)) {
        // Needed for this one call only and freed at the end of the block.
        const OwnedDDB keys(DDBCreate());
        ObjType type = OBJ_TYPE_NONE;
        ObjLib_PathToType(destination, &type);
        error = ObjLib_CloneExtParams(sourceParams, source, destination, type, objClass, policy,
                                      keys.get(), 0, &params);
    }
    ObjHandle handle = 0;
    if (!Failed(error)) {
        const ObjOpenParams open = {
            .objectID = objectID,
            .openFlags = OBJ_OPEN_NO_IO,
            .basePath = directory.c_str(),
            .objClass = ObjDescLib_PathToClass(source),
        };
        error = ObjLib_Open(&open, &handle);
    }
    if (!Failed(error)) {
        ObjCloneParams clone = {};
        clone.flags = cloneFlags;
        clone.destination = params;
        if (progress != nullptr) {
            clone.progress = *progress;
        }
        error = ObjLib_Clone(handle, &clone);
        // Taken over before the error is checked, so that an ID is freed even if the clone failed.
        const Owned<char> newID(clone.objectID);
        // The source is no longer needed once the clone call is over, so its handle is closed
        // before the outcome is looked at, on success and failure alike.
        ObjLib_Close(&handle);
        if (!Failed(error)) {
            // A success without an ID can't be recorded and is treated as a failure. The
            // destructor of `copy` then removes the new descriptor.
            error = newID != nullptr ? copy.Commit(newID.get(), params) : OBJLIB_UNKNOWN;
        }
    }
    // Comes after Commit, which still uses `params`. Both pointers began as nullptr, so a step
    // that was skipped leaves no stray address here.
    ObjLib_FreeExtParams(&sourceParams);
    ObjLib_FreeExtParams(&params);
    return Failure("clone object", source, error);
}
