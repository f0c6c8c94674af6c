/*
 * Copies one link of a disk within the process and reports on disk files. Jpt_CloneFileExt makes a
 * Copy object, whose Run opens the source, chooses between the path for deltas and the one for
 * base disks and device maps, and then settles the identity of the result. Both paths fill a
 * creation record, let ChooseKey decide on its encryption and give it to the disk library. Errors
 * travel as DiskLibError through each step, the later steps being skipped after the first failure,
 * until Finish turns them into 0 or 1 and keeps their text in the session.
 */
#include "platform/jpt.h"

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "base/owned.h"
#include "disk/diskLib.h"
#include "filter/filtLib.h"
#include "object/keySafeUserRing.h"
#include "system/msgList.h"

struct JptSession {
    std::string lastError;
};

namespace {

// Entries of the disk's database that mark it as a snapshot. SettleIdentity removes them from each
// copy.
constexpr const char* snapshotKeys[] = {"hrb.snap.Id", "hrb.snap.CreateTime", "hrb.snap.Desc"};
constexpr char deviceFolder[] = "/garn/devices/disks/";

struct DiskCloser {
    void operator()(DiskLibHandleInt* disk) const {
        DiskLib_Close(disk);
    }
};
using OwnedDisk = std::unique_ptr<DiskLibHandleInt, DiskCloser>;

DiskLibError Open(const char* path, DiskLibOpenFlags flags, OwnedDisk* disk) {
    DiskLibHandle handle = nullptr;
    const DiskLibError error = DiskLib_Open(path, flags, nullptr, &handle);
    // Whatever handle the library has returned is owned from here on; the null it started with
    // leaves *disk empty.
    disk->reset(handle);
    return error;
}

// Frees what the library has put into it.
struct CreateRecord : DiskLibCreateParam {
    // The base is value-initialised, so the destructor finds zeroed fields if the record was never
    // filled.
    CreateRecord() : DiskLibCreateParam() {}
    ~CreateRecord() {
        DiskLib_FreeObjExtParams(&objParams);
        DiskLib_CleanupCryptoCreateParams(this);
    }
    CreateRecord(const CreateRecord&) = delete;
    CreateRecord& operator=(const CreateRecord&) = delete;
};

// One link on its way.
class Copy {
public:
    // Only the pointers are kept, so all three arguments must outlive Run.
    Copy(const char* destination, const JptCloneSpec* spec, const JptProgress* progress)
        : mDestination(destination), mSpec(spec), mProgress(progress) {}

    DiskLibError Run(const char* sourcePath) {
        OwnedDisk source;
        DiskLibError error = Open(sourcePath, OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK, &source);
        if (DiskLibOk(error)) {
            error = mSpec->fileType == JPT_FILE_DELTA ? CopyDelta(source.get())
                                                      : CopyBase(source.get());
        }
        char* text = nullptr;
        // The UUID must be read while the source is open. Only a move hands it on; otherwise it
        // stays NULL, and SettleIdentity sets none.
        if (DiskLibOk(error) && (mSpec->flags & JPT_COPY_MOVE) != 0) {
            error = DiskLib_DBGet(source.get(), "uuid", &text);
        }
        const Owned<char> machineUuid(text);
        source.reset();
        if (!DiskLibOk(error)) {
            return error;
        }
        // By now the copy exists. If this step fails it is deleted, because it could still carry
        // the snapshot entries or lack the UUID of the disk that moves.
        error = SettleIdentity(machineUuid.get());
        if (!DiskLibOk(error)) {
            DiskLib_Unlink(mDestination, nullptr);
        }
        return error;
    }

private:
    // The parent is opened without I/O, just to derive the creation record from it, and closed
    // before the clone, which gets its path instead.
    DiskLibError CopyDelta(DiskLibHandle source) {
        OwnedDisk parent;
        DiskLibError error = Open(mSpec->parent, OPEN_NOIO | OPEN_RDONLY, &parent);
        CreateRecord record;
        if (DiskLibOk(error)) {
            error = DiskLib_CreateChildCreateParam(parent.get(), mDestination, &record);
        }
        parent.reset();
        if (DiskLibOk(error)) {
            error = ChooseKey(source, &record);
        }
        return DiskLibOk(error)
                   ? DiskLib_CloneChildWithDestParent(source, mSpec->parent, &record,
                                                      mProgress->function, mProgress->data, 0)
                   : error;
    }

    DiskLibError CopyBase(DiskLibHandle source) {
        const bool isMap = mSpec->fileType == JPT_FILE_DEVICE_MAP;
        // isPhysical shares its storage with parent, so it may be read only when the file type
        // says that this is a map.
        const DiskLibCreateType type = !isMap              ? DISKLIB_CREATE_GARN
                                       : mSpec->isPhysical ? DISKLIB_CREATE_GARN_PASSTHROUGH_RDM
                                                           : DISKLIB_CREATE_GARN_RDM;
        // The result of the query isn't checked; this value stands unless the library puts another
        // in its place.
        DiskLibAdapterType adapter = DISKLIB_ADAPTER_LSILOGIC;
        DiskLib_GetAdapterType(source, &adapter);
        CreateRecord record;
        DiskLibError error = DiskLib_CloneCreateParam(source, 2, mDestination, adapter, type,
                                                      Allocation(), nullptr, &record);
        // The record only points into this string, which therefore has to live until
        // DiskLib_Create or DiskLib_Clone has returned. For a device named x it is
        // /garn/devices/disks/x.
        const std::string device = isMap ? std::string(deviceFolder) + mSpec->deviceName : "";
        record.devicePath = isMap ? device.c_str() : nullptr;
        if (DiskLibOk(error) && mSpec->policy != nullptr && *mSpec->policy != '\0') {
            error = DiskLib_CreateObjExtParams(mDestination, type, 0, mSpec->policy, nullptr,
                                               &record.objParams);
        }
        if (DiskLibOk(error)) {
            error = ChooseKey(source, &record);
        }
        // When the source already maps the same device, a clone would copy the device onto itself.
        // A new map is enough then, and the progress function isn't passed on.
        if (DiskLibOk(error) && isMap && IsMapOf(source, mSpec->deviceName)) {
            return DiskLib_Create(&record, nullptr, nullptr);  // the data is there
        }
        return DiskLibOk(error)
                   ? DiskLib_Clone(source, &record, mProgress->function, mProgress->data)
                   : error;
    }

    static bool IsMapOf(DiskLibHandle disk, const char* device) {
        DiskLibInfo* info = nullptr;
        DiskLib_GetInfo(disk, &info);
        // A query that yields no info counts as "not the same device", which leads to a full copy.
        const bool isMap =
            info != nullptr && info->devicePath != nullptr && strcmp(info->devicePath, device) == 0;
        DiskLib_FreeInfo(info);
        return isMap;
    }

    // Without a key the copy of an encrypted disk is encrypted like it, if the policy has a filter
    // for that.
    DiskLibError ChooseKey(DiskLibHandle source, CreateRecord* record) const {
        if (mSpec->keyId != nullptr) {
            const char* provider = mSpec->keyProviderId;
            KeySafeUserRing* made = nullptr;
            // Until it is handed to the creation parameters, the ring belongs to the local owner,
            // which frees it on the error return below.
            KeySafeError error = KeySafeUserRing_Create(&made);
            OwnedKeySafeUserRing ring(made);
            if (error == KEYSAFE_ERROR_SUCCESS) {
                error = KeySafeUserRing_AddFQID(made, provider != nullptr ? provider : "",
                                                mSpec->keyId, nullptr);
            }
            if (error != KEYSAFE_ERROR_SUCCESS) {
                return DiskLib_MakeError(DISKLIB_KEYSAFE, error);
            }
            // The record may have taken over parameters from the source or parent; they are freed
            // before the pointer is overwritten.
            DiskLib_CleanupCryptoCreateParams(record);
            record->crypto = DiskLibCryptoCreateParam_Create(1);
            DiskLibCryptoCreateParam_SetUserRing(record->crypto, ring.release());
            record->flags |= CREATE_CHANGE_CONFIG;
            return DISKLIB_SUCCESS;
        }
        DiskLibInfo* info = nullptr;
        const DiskLibError error = DiskLib_GetInfo(source, &info);
        const bool isEncrypted = DiskLibOk(error) && info->hasKeySafe;
        DiskLib_FreeInfo(info);
        // Returns the error of the query or, for a source without encryption, success with the
        // record unchanged.
        if (!isEncrypted) {
            return error;
        }
        FiltLibFilterConfig* filters = nullptr;
        MsgList* messages = nullptr;
        const DulseStatus status =
            FiltLib_GetFilterConfig(mSpec->policy, nullptr, nullptr, &filters, nullptr, &messages);
        MsgList_Free(messages);
        // The reason isn't passed on: each failure to get the filters becomes DISKLIB_INVAL.
        if (status != DULSE_SUCCESS) {
            return DISKLIB_INVAL;
        }
        // With an encryption filter in the policy the record stays as the library filled it;
        // without one the configuration is marked as changed.
        if (!FiltLib_ConfigHasDiskEncryption(filters)) {
            record->flags |= CREATE_CHANGE_CONFIG;
        }
        FiltLib_FreeFilterConfig(filters);
        return DISKLIB_SUCCESS;
    }

    // Thin is tested first and wins: flags with 0x80 and 0x40 both set, 0xC0, give allocation on
    // demand. With neither, the space is scrubbed, also for JPT_COPY_LAZY_ZEROED.
    DiskLibAllocateType Allocation() const {
        return (mSpec->flags & JPT_COPY_THIN) != 0           ? DISKLIB_ALLOCATE_ON_DEMAND
               : (mSpec->flags & JPT_COPY_EAGER_ZEROED) != 0 ? DISKLIB_ALLOCATE_EAGER_ZEROED
                                                             : DISKLIB_ALLOCATE_SCRUBBED;
    }

    // Makes the copy an ordinary disk by removing the snapshot entries, then gives it the source's
    // UUID if it was moved and isn't a delta.
    DiskLibError SettleIdentity(const char* machineUuid) {
        OwnedDisk copy;
        DiskLibError error = Open(mDestination, OPEN_INFO_ONLY, &copy);
        for (const char* key : snapshotKeys) {
            char* value = nullptr;
            // After an error the remaining rounds do nothing, as value stays NULL. An entry that
            // yields no value needs no removal.
            if (DiskLibOk(error)) {
                error = DiskLib_DBGet(copy.get(), key, &value);
            }
            if (value != nullptr) {
                error = DiskLib_DBRemove(copy.get(), key);
            }
            free(value);
        }
        // Closed first, because DiskLib_SetUUID works on the path and not on this handle.
        copy.reset();
        return DiskLibOk(error) && machineUuid != nullptr && mSpec->fileType != JPT_FILE_DELTA
                   ? DiskLib_SetUUID(mDestination, machineUuid, true)
                   : error;
    }

    const char* const mDestination;
    const JptCloneSpec* const mSpec;
    const JptProgress* const mProgress;
};

// A success clears the text of an earlier failure, so the session tells only of the latest
// operation that ended here.
int Finish(JptSession* session, DiskLibError error) {
    session->lastError = DiskLibOk(error) ? "" : DiskLib_Err2String(error);
    return DiskLibOk(error) ? 0 : 1;
}

}  // namespace

// Copies within the process need no preparation, so the arguments are ignored; the same goes for
// Jpt_NewClient.
bool Jpt_Init(uint32_t, uint32_t, uint32_t, uint32_t, JptLimits) {
    return true;
}

// The caller owns the session and gives it back with Jpt_CloseSession.
int Jpt_AllocateSession(JptSession** session) {
    *session = new JptSession();
    return 0;
}

void Jpt_InitParams(JptParams* params) {
    *params = {};
}

int Jpt_NewClient(const JptParams*, JptSession*) {
    return 0;
}

void Jpt_CloseSession(JptSession* session) {
    delete session;
}

const char* Jpt_GetLastError(JptSession* session) {
    return session->lastError.c_str();
}

int Jpt_GetLocalFileInfo(JptSession* session, JptFileInfo* info) {
    OwnedDisk disk;
    DiskLibInfo* record = nullptr;
    DiskLibError error = Open(info->path, OPEN_INFO_ONLY, &disk);
    if (DiskLibOk(error)) {
        error = DiskLib_GetInfo(disk.get(), &record);
    }
    if (DiskLibOk(error)) {
        const uint64_t size = record->capacity * DISKLIB_SECTOR_SIZE;
        // The place is 20 or, for a delta, 28; with 8 bytes for the size it ends at 36 at most,
        // within the 40 of the reply. It needn't be aligned for a 64-bit integer, hence memcpy.
        // After an error the reply isn't touched.
        memcpy(info->reply + JptSizeOffset(info->fileType), &size, sizeof size);
        DiskLib_FreeInfo(record);
    }
    info->status = DiskLibOk(error) ? 0 : 1;
    return Finish(session, error);
}

// The count is ignored: one call copies one link, described by one spec.
int Jpt_CloneFileExt(JptSession* session, const char* source, const char* destination,
                     const JptCloneSpec* spec, uint32_t, const JptProgress* progress) {
    return Finish(session, Copy(destination, spec, progress).Run(source));
}
