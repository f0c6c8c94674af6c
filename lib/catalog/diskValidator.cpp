#include "catalog/diskValidator.h"

#include <errno.h>
#include <sys/stat.h>

#include <algorithm>

#include "base/owned.h"
#include "catalog/catalogInt.h"
#include "hrb/diskInspectionInt.h"
#include "hrb/diskUtilInt.h"
#include "hrb/draftsInt.h"
#include "io/file.h"

#define VALIDATOR_LOG(format, ...) \
    Log("HRBLIB-DiskValidator:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

// Whether a descriptor lies there. Fails when that can't be told at this moment: a record that is
// removed for a passing trouble is lost for all hosts.
ECode FindDescriptor(const std::shared_ptr<DiskPath>& path, bool& found) {
    found = path->IsDescriptorFile();
    struct stat status;
    if (found || (stat(path->CValue(), &status) != 0 && errno == ENOENT)) {
        return ECode::Success;
    }
    DiskLibHandle disk = nullptr;
    const DiskLibError error = DiskLib_Open(path->CValue(), OPEN_INFO_ONLY, nullptr, &disk);
    const OwnedDisk owned(disk);
    switch (error & 0xFF) {
        case DISKLIB_SUCCESS:
            found = true;
            return ECode::Success;
        case DISKLIB_INVALIDDISK:
            return ECode::Success;
        default:
            return DiskFailure(error, "DiskLib_Open", path->Value());
    }
}

// Opens the disk, or if there is trouble with its data, just the descriptor.
OwnedDisk OpenForInspection(const std::shared_ptr<DiskPath>& path) {
    for (const DiskLibOpenFlags flags : {OPEN_NOIO | OPEN_PARENT, OPEN_INFO_ONLY | OPEN_PARENT}) {
        DiskLibHandle disk = nullptr;
        if (DiskLib_Open(path->CValue(), flags, nullptr, &disk) == DISKLIB_SUCCESS) {
            return OwnedDisk(disk);
        }
    }
    return nullptr;
}

// Whether its disk still leads to an old link, or nobody knows that disk. Fails when that can't be
// told at this moment.
ECode IsLinkNeeded(const std::shared_ptr<DatastorePath>& datastore,
                   const std::shared_ptr<DiskPath>& link, bool& needed) {
    needed = true;
    OwnedDisk opened;
    std::shared_ptr<DiskUuid> uuid;
    std::shared_ptr<DiskPath> disk;
    bool isVoid = false;
    // Some of its data may have gone.
    ECode result = OpenDisk(link->Value(),
                            OPEN_INFO_ONLY | OPEN_NOIO | OPEN_FILLER_EXTENTS | OPEN_PARENT, opened);
    if (result == ECode::Success) {
        result = ReadDiskUuid(opened.get(), uuid, isVoid);
    }
    if (result == ECode::Success && uuid != nullptr) {
        result = FindDisk(datastore, uuid, disk);
    }
    if (result == ECode::NotFound || result == ECode::ParentUnavailable) {
        tse::IgnoreError();
        return ECode::Success;
    }
    if (result != ECode::Success || disk == nullptr) {
        return result;
    }
    std::vector<std::string> links;
    result = WalkDiskChain(disk, links, [](const DiskLink&) { return ECode::Success; });
    // A file may be called by several paths, but hardly by several names.
    const std::string name = link->Value().substr(link->Value().rfind('/'));
    needed = std::ranges::any_of(links, [&](const std::string& used) {
        return used.ends_with(name) || File_IsSameFile(used.c_str(), link->CValue());
    });
    return result;
}

// Whoever was making the disk or deleting the link has ended, or it seems so: only one of the two
// gets the record.
ECode GiveUpDraft(const std::shared_ptr<DatastorePath>& datastore,
                  const std::shared_ptr<DiskUuid>& draft, const std::shared_ptr<DiskPath>& path) {
    const bool isOld = IsOldLink(*draft);
    // A damaged record must not cost anybody a disk.
    bool stays = !isOld && !IsDraft(datastore, path->Value());
    uint64_t pts = 0;
    ECode result = gCatalog->Remove(datastore, draft, pts);
    if (result != ECode::Success) {
        return result;
    }
    if (isOld) {
        // Not before: a host that lives after all gives the disk the link first, and then looks for
        // the record.
        result = IsLinkNeeded(datastore, path, stays);
        DeleteRemains(path->Value());
    }
    if (result == ECode::Success && !stays) {
        VALIDATOR_LOG("Deleting %s, which %s", path->CValue(),
                      isOld ? "its disk doesn't need any more" : "was never finished");
        result = isOld ? DeleteLink(path->Value()) : DeleteDraftFiles(path->Value());
    }
    if (result == ECode::Success || result == ECode::NotFound) {
        tse::IgnoreError();
        return ECode::Success;
    }
    tse::LogAndHandleError(result);  // for another try
    return gCatalog->Add(datastore, draft, path, StorageData::kTentativeExistence, pts);
}

bool HasKey(DiskLibHandle disk, const char* key) {
    char* value = nullptr;
    const bool read = DiskLib_DBGet(disk, key, &value) == DISKLIB_SUCCESS;
    const Owned<char> owned(value);
    return read && value != nullptr;
}

}  // namespace

ECode DiskValidator::ValidateExistance(EReconcileExistance kind, DatastoreReconcileParam param,
                                       const std::shared_ptr<DiskUuid>& uuid,
                                       const std::shared_ptr<DiskPath>& path) const {
    const std::string id = uuid->AsString();
    VALIDATOR_LOG("Validating the existance of path - %s with corresponding uuid %s",
                  path->CValue(), id.c_str());
    if (IsDraft(*uuid)) {
        return param.reportOnly ? ECode::Success : GiveUpDraft(param.datastore, uuid, path);
    }
    if (kind == kExistanceTentative && IsDraft(param.datastore, path->Value())) {
        return ECode::Success;  // what comes of it shows later
    }
    bool found = false;
    ECode result = FindDescriptor(path, found);
    if (result != ECode::Success) {
        return result;
    }
    if (found) {
        bool foreign = false;
        if (param.deepCleansing) {
            result = DeepReconcile(uuid, path, true);
            foreign = result == ECode::ForeignDisk;
            tse::IgnoreError();
            if (result != ECode::Success && !foreign) {
                VALIDATOR_LOG(
                    "Unable to deep reconcile path=%s, HRB uuid=%s. Please try again or verify "
                    "manually",
                    path->CValue(), id.c_str());
            }
        }
        if (kind == kExistanceTentative) {
            uint64_t pts = 0;
            result = gCatalog->SetTentative(param.datastore, uuid, 0,
                                            StorageData::kTentativeExistence, pts);
            if (result != ECode::Success) {
                return result;
            }
        }
        if (!foreign) {
            return ECode::Success;
        }
    }
    if (param.reportOnly) {
        VALIDATOR_LOG("HRB catalog needs to remove path=%s uuid=%s from datastore=%s",
                      path->CValue(), id.c_str(), param.datastore->CValue());
        return ECode::Success;
    }
    VALIDATOR_LOG("HRB ValidateExistance removing path=%s uuid=%s from datastore=%s",
                  path->CValue(), id.c_str(), param.datastore->CValue());
    result = RemoveRecordOf(param.datastore, uuid, path);
    if (result == ECode::NotFound) {
        tse::IgnoreError();
        return ECode::Success;
    }
    return result;
}

ECode DiskValidator::DeepReconcile(const std::shared_ptr<DiskUuid>& uuid,
                                   const std::shared_ptr<DiskPath>& path, bool checkUuid) const {
    VALIDATOR_LOG("Deep Reconciling %s", path->CValue());
    const OwnedDisk disk = OpenForInspection(path);
    if (disk == nullptr) {
        VALIDATOR_LOG(
            "Unable to open path=%s. Cannot deep reconcile this disk path. Please try again or "
            "verify manually",
            path->CValue());
        return ECode::Success;
    }
    if (checkUuid) {
        const std::string id = uuid->AsString();
        std::shared_ptr<DiskUuid> own;
        bool isVoid = false;
        if (ReadDiskUuid(disk.get(), own, isVoid) != ECode::Success) {
            tse::IgnoreError();
            VALIDATOR_LOG(
                "Unable to verify that the path= %s contains HRB uuid= %s. Please try again or "
                "verify manually",
                path->CValue(), id.c_str());
        } else if (own == nullptr || own->AsString() != id) {
            const char* const reason =
                own == nullptr ? "HRB Uuid not present" : "HRB Uuid does not match";
            VALIDATOR_LOG("Path= %s does not contain HRB uuid= %s. Reason= %s", path->CValue(),
                          id.c_str(), reason);
            tse::SetError(ECode::ForeignDisk, reason);
            return ECode::ForeignDisk;
        }
    }
    if (!HasKey(disk.get(), "hrb.name")) {
        VALIDATOR_LOG("Hrb name not found in path %s", path->CValue());
    }
    if (!HasKey(disk.get(), "hrb.createTime")) {
        VALIDATOR_LOG("Hrb createTime not found in path %s", path->CValue());
    }
    return ECode::Success;
}

}  // namespace HrbLib
