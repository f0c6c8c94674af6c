/*
 * Carries out the operations on first-class disks by joining two sides that must agree: the disk
 * files, handled through Util and the disk library, and the shared catalog gCatalog, which maps a
 * datastore and uuid to a path. Calls that name a disk by uuid look up its path first and then
 * work on the file. New disks are made under a guard, labelled, recorded and only then accepted,
 * while deletion removes the file before the record. Metadata lives in a sidecar object attached
 * to the disk, which is read, merged and written back as a whole.
 */
#include <algorithm>
#include <cstdio>

#include "base/owned.h"
#include "companion/diskLibSidecar.h"
#include "hrb/disk.h"
#include "hrb/diskRecordsInt.h"
#include "hrb/diskUtilInt.h"
#include "io/file.h"
#include "system/featureState.h"

// The format must be a string literal, as it is joined with the prefix and the newline. __VA_OPT__
// adds the comma only when arguments follow.
#define DISK_LOG(format, ...) Log("HRBLIB-DiskImpl:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

constexpr char layoutFolder[] = "/hrb/";
constexpr char machineUuidKey[] = "uuid";

// On failure the uuid is appended to the pending error, which keeps its code. Delete relies on
// that code to tell NotFound from other failures.
ECode Unrecord(const IDisk::Datastore& datastore, const IDisk::Uuid& uuid, uint64_t& pts) {
    const ECode result = gCatalog->Remove(datastore, uuid, pts);
    if (result != ECode::Success) {
        tse::AddErrorContext("Unable to remove the disk from the catalog");
        tse::gErr->message << ": uuid->AsString() = " << uuid->AsString();
    }
    return result;
}

// The datastore of a folder, with its layout.
ECode FindLayout(const IDisk::Datastore& folder, std::string& component, std::string& rest,
                 std::shared_ptr<TreeLayout>& layout) {
    // The folder may lie deep inside a datastore, but layouts are kept by datastore, so the path
    // is split and the lookup uses the root. component and rest are handed back for callers that
    // care where in the datastore the folder is.
    if (folder == nullptr) {
        return Refuse("DatastorePath is null");
    }
    std::string root;
    IDisk::Datastore datastore;
    ECode result = DatastorePath::GetPathComponents(folder->Value(), root, component, rest);
    if (result == ECode::Success) {
        result = DatastorePath::Create(root, datastore);
    }
    return result == ECode::Success ? gCatalog->GetDiskLayout(datastore, layout) : result;
}

std::string WithoutSlash(const std::string& folder) {
    // Any number of trailing slashes goes: "/a/b//" has its last other character at index 3, so
    // four characters stay, "/a/b". With nothing but slashes the search gives npos, adding 1 wraps
    // to 0, and the result is empty.
    return folder.substr(0, folder.find_last_not_of('/') + 1);
}

// A key that is missing is no error: the result is Success and value stays as the caller had it.
// Callers who need to know the difference must clear value first.
ECode ReadKeyOf(const std::string& path, const char* key, std::string& value) {
    OwnedDisk disk;
    ECode result = OpenDisk(path, OPEN_INFO_ONLY | OPEN_RDONLY | OPEN_PARENT, disk);
    std::string text;
    bool found = false;
    if (result == ECode::Success) {
        result = ReadDiskKey(disk.get(), key, text, found);
    }
    if (found) {
        value = text;
    }
    return result;
}

// The metadata sidecar of a disk that nobody has open.
class HrbSidecar : public IObjLibHandle {
public:
    ~HrbSidecar() override {
        // The destructor body runs before the members are destroyed, so the sidecar is closed
        // while mDisk is still open. An object of 0 means that none was opened.
        if (mObject != 0) {
            DiskLib_SidecarClose(mDisk.get(), kKey, &mObject);
        }
    }

    // A disk without metadata has no sidecar, which IsOpen tells.
    ECode OpenRead(const std::string& path) {
        // The lock makes the open fail while someone else holds the disk. The disk stays in mDisk,
        // since the sidecar handle depends on it.
        const ECode result = OpenDisk(path, OPEN_RDONLY | OPEN_LOCK, mDisk);
        if (result != ECode::Success) {
            return result;
        }
        const DiskLibError error = DiskLib_SidecarOpen(mDisk.get(), kKey, SIDECAR_OPEN, &mObject);
        // A missing sidecar is told apart from real failures, because a disk that has never had
        // metadata is normal. Success with mObject still 0 is the sign for it, so callers have to
        // ask IsOpen before they read.
        if (DiskLibErrorCode(error) == DISKLIB_FILENOTFOUND) {
            Warning("HRBLIB-DiskImpl:Sidecar does not exist for %s\n", path.c_str());
            return ECode::Success;
        }
        return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_SidecarOpen", path);
    }
    // Unlike OpenRead, this makes the sidecar when there is none, so after Success the object can
    // be used without asking IsOpen. The disk is opened without OPEN_RDONLY for that reason.
    ECode OpenWrite(const std::string& path) {
        constexpr uint64_t size = 0x21000;
        const ECode result = OpenDisk(path, OPEN_LOCK, mDisk);
        if (result != ECode::Success) {
            return result;
        }
        const DiskLibError error =
            DiskLib_SidecarCreate(mDisk.get(), kKey, size, SIDECAR_OPEN_OR_RECREATE, &mObject);
        if (!DiskLibOk(error)) {
            DiskFailure(error, "DiskLib_SidecarCreate", path);
            return tse::Modified(ECode::Disk, ECode::Disk);
        }
        return ECode::Success;
    }
    bool IsOpen() const {
        return mObject != 0;
    }

    // The caller's buffer must hold at least size bytes, as its own length is not compared here.
    // Write differs: it takes the length from the buffer and writes the whole of it.
    ObjLibError Read(AlignedBuffer& buffer, int64_t offset, int64_t size) override {
        return ObjLib_Pread(mObject, buffer.data(), static_cast<uint64_t>(size),
                            static_cast<uint64_t>(offset));
    }
    ObjLibError Write(const AlignedBuffer& buffer, int64_t offset) override {
        return ObjLib_Pwrite(mObject, buffer.data(), buffer.size(), static_cast<uint64_t>(offset));
    }
    ObjLibError Sync() override {
        return ObjLib_Sync(mObject);
    }

private:
    // This key names the sidecar on the disk. Opening, creating and closing must use the same one,
    // and changing it would hide the metadata already stored.
    static constexpr char kKey[] = "hrbmdsidecar";

    // mDisk has to outlive mObject, which was opened through it.
    OwnedDisk mDisk;
    ObjHandle mObject = 0;
};

}  // namespace

// --- Making disks, and letting the catalog know them

ECode DiskImpl::Create(const DiskCreateParam& request, Info& info, uint64_t& pts,
                       DiskLibProgressFunc progress, void* progressData) const {
    if (request.datastore == nullptr) {
        return Refuse("DatastorePath is null");
    }
    Path path;
    Uuid uuid;
    Datastore datastore;
    std::string root, component, rest;
    // The request may name a folder. The new path is generated in that folder, while the guard and
    // the catalog record use the root of the datastore.
    ECode result =
        DatastorePath::GetPathComponents(request.datastore->Value(), root, component, rest);
    if (result == ECode::Success) {
        result = DatastorePath::Create(root, datastore);
    }
    if (result == ECode::Success) {
        result = DiskUuid::GenerateRandom(uuid);
    }
    if (result == ECode::Success) {
        result = Util::GenerateDiskPath(request.datastore, path);
    }
    if (result != ECode::Success) {
        return result;
    }
    DISK_LOG("HRB creating disk = %s uuid=%s", path->CValue(), uuid->AsString().c_str());
    // The guard is set up before the first byte of the disk exists, so a failure in any later step
    // finds it in place.
    Util::DiskGuard guard(datastore, uuid, path);
    result = guard.Begin();
    if (result == ECode::Success) {
        result = Util::CreateDisk(request, path, progress, progressData);
    }
    OfflineDiskDDBHandle keys(path);
    const int32_t flags = request.changeTracking ? Util::kChangeTrackingBit : 0;
    if (result == ECode::Success) {
        // The label puts the uuid, name and control flags on the disk itself. It must come before
        // GetDiskInfo, which reads them back, and before the record, so that the catalog does not
        // name a disk without its uuid.
        result = Util::LabelDisk(keys, uuid, path, request.name, Util::kNow, flags, true, false);
    }
    Info made;
    if (result == ECode::Success) {
        result = Util::GetDiskInfo(path, DiskInfo::kAll, made);
    }
    // The guard finishes before the record is added but is accepted after it. In between, a failed
    // AddRecord still leaves the disk unaccepted.
    if (result == ECode::Success) {
        result = guard.Finish();
    }
    if (result == ECode::Success) {
        result = AddRecord(datastore, uuid, path, pts);
    }
    if (result == ECode::Success) {
        guard.Accept();
        // The tentative state belongs to the catalog record, and the information was read before
        // there was one, so it is filled in by hand. The caller's info is replaced only when
        // everything has worked.
        made->tentative = false;
        info = made;
    }
    return result;
}

ECode DiskImpl::CreateLoadBalancedDatastorePath(const Datastore& folder, std::string& path) const {
    std::string component, rest;
    std::shared_ptr<TreeLayout> layout;
    const ECode result = FindLayout(folder, component, rest, layout);
    if (result != ECode::Success) {
        return result;
    }
    DISK_LOG("CreateLoadBalancedDatastorePath: Creating datastore path : %s", folder->CValue());
    const std::string directory = WithoutSlash(folder->Value());
    // The root of the datastore, or of its layout, is no particular folder, so the layout chooses
    // a directory itself. Any other folder is taken as the caller's choice and created if needed.
    if (component.empty() || directory == layout->GetRootDirectory()) {
        return layout->Obtain(path);
    }
    if (!File_CreateDirectoryHierarchy(directory.c_str(), nullptr)) {
        tse::SetError(ECode::Fs, "Failed to create");
        tse::gErr->message << ": directory = " << directory;
        return ECode::Fs;
    }
    // Only folders below the layout folder take part in balancing. The test uses the path as
    // given: one ending in "/hrb/5" matches, while one ending in "/hrb" without the slash does
    // not.
    if (folder->Value().find(layoutFolder) != std::string::npos) {
        layout->AddLayoutDirectory(directory);
    }
    // The path goes back as it came in, with any trailing slashes, though the directory was
    // created and added without them.
    path = folder->Value();
    return ECode::Success;
}

ECode DiskImpl::DeleteDatastorePath(const Datastore& folder) const {
    std::string component, rest;
    std::shared_ptr<TreeLayout> layout;
    const ECode result = FindLayout(folder, component, rest, layout);
    if (result != ECode::Success) {
        return result;
    }
    DISK_LOG("DeleteDatastorePath: Deleting datastorePath : %s", folder->CValue());
    // The slashes are cut as in CreateLoadBalancedDatastorePath, so that the layout is asked for
    // the same spelling under which the directory was added.
    return layout->DeleteLayoutDirectory(WithoutSlash(folder->Value()));
}

ECode DiskImpl::Register(const Datastore& datastore, const Path& disk, const Name& name, Info& info,
                         uint64_t& pts, bool useDefaultControlFlags) const {
    // A disk that is not attached to a running machine gets an offline handle for its keys.
    // Everything else is shared with the powered-on case, where the caller brings the handle.
    OfflineDiskDDBHandle keys(disk);
    return RegisterPoweredOnVmDisk(keys, datastore, disk, name, info, pts, useDefaultControlFlags);
}

ECode DiskImpl::RegisterPoweredOnVmDisk(IDiskDDBHandle& keys, const Datastore& datastore,
                                        const Path& disk, const Name& name, Info& info,
                                        uint64_t& pts, bool useDefaultControlFlags) const {
    if (disk == nullptr) {
        return Refuse("Path is nullptr");
    }
    if (datastore == nullptr) {
        return Refuse("Datastore path is nullptr");
    }
    OwnedDisk open;
    // This open serves just to read the uuid. It is closed before the labelling and the later
    // reads, which reach the disk through their own handles.
    ECode result = OpenDisk(disk->Value(), OPEN_INFO_ONLY | OPEN_PARENT, open);
    Uuid uuid;
    bool isVoid = false;
    if (result == ECode::Success) {
        result = ReadDiskUuid(open.get(), uuid, isVoid);
    }
    open.reset();
    if (result != ECode::Success) {
        return result;
    }
    if (isVoid) {
        tse::SetError(ECode::BadState, "Cannot register a linked clone VM.");
        return ECode::BadState;
    }
    // A disk that already has a uuid keeps it, along with its name and flags: the name argument is
    // not applied. It is refused only if the catalog has that uuid at this very path, so a disk
    // that was moved can still be recorded.
    if (uuid != nullptr) {
        Path recorded;
        if (FindDisk(datastore, uuid, recorded) == ECode::Success &&
            recorded->Value() == disk->Value()) {
            tse::SetError(ECode::Exists, "Disk is already registered");
            tse::gErr->message << ": path->Value() = " << disk->Value()
                               << ", uuid->AsString() = " << uuid->AsString();
            return ECode::Exists;
        }
        // The lookup may have failed because the uuid is unknown, which is the expected case here.
        // Its pending error must not stay behind a successful registration.
        tse::IgnoreError();
    } else {
        bool isNative = false;
        result = DiskUuid::GenerateRandom(uuid);
        if (result == ECode::Success) {
            // This is found out before labelling, because LabelDisk needs to know whether the disk
            // is a native child.
            result = Util::IsNativeChild(disk, isNative);
        }
        if (result == ECode::Success) {
            result = Util::LabelDisk(
                keys, uuid, disk, name, Util::kNow,
                useDefaultControlFlags ? Util::kDefaultControlFlags : Util::kNoControlFlags, true,
                isNative);
        }
    }
    if (result == ECode::Success) {
        // Both branches meet here with a uuid that is on the disk as well, so record and disk
        // agree.
        result = AddRecord(datastore, uuid, disk, pts);
    }
    return result == ECode::Success ? Util::GetDiskInfo(disk, DiskInfo::kAll, info) : result;
}

ECode DiskImpl::Reregister(const Datastore& datastore, const Path& disk, Info& info,
                           uint64_t& pts) const {
    // The recording is left to the other overload. If reading the information fails afterwards,
    // the record stays and the caller gets the error of the read.
    const ECode result = Reregister(datastore, disk, pts);
    return result == ECode::Success ? Util::GetDiskInfo(disk, DiskInfo::kAll, info) : result;
}

ECode DiskImpl::Reregister(const Datastore& datastore, const Path& disk, uint64_t& pts) const {
    if (disk == nullptr) {
        return Refuse("Path is null");
    }
    if (datastore == nullptr) {
        return Refuse("Datastore path is null");
    }
    Uuid uuid;
    // Unlike Register, this does not make a uuid for a disk without one. Such a disk fails with
    // NotFound, and so does one that could not be read.
    const ECode result = GetUuid(disk, uuid);
    if (result != ECode::Success) {
        tse::AddErrorContext("Unable to retrieve UUID from the disk path");
        tse::gErr->message << ": path->Value() = " << disk->Value();
        return result;
    }
    // The stamp is an aid to the reconcile and does not decide the outcome. A failure is dropped,
    // and the disk is recorded without it.
    if (FeatureState_IsOn(FEATURE_CATALOG_RECONCILE) &&
        StampRunningPointOnDiskPath(disk) != ECode::Success) {
        tse::IgnoreError();
    }
    return gCatalog->Add(datastore, uuid, disk, 0, pts);
}

ECode DiskImpl::Unregister(const Datastore& datastore, const Uuid& uuid) const {
    // Only the record goes, and the disk file stays. The caller of this form is not told the pts
    // that the catalog returned.
    uint64_t pts = 0;
    return DeleteCatalogObject(datastore, uuid, pts);
}

ECode DiskImpl::DeleteCatalogObject(const Datastore& datastore, const Uuid& uuid,
                                    uint64_t& pts) const {
    const ECode result = Util::ValidateDiskParam(datastore, uuid);
    if (result != ECode::Success) {
        return result;
    }
    DISK_LOG("HRB Unregister path=%s uuid=%s", datastore->CValue(), uuid->AsString().c_str());
    return Unrecord(datastore, uuid, pts);
}

ECode DiskImpl::Delete(const Datastore& datastore, const Uuid& uuid, uint64_t& pts) const {
    Path path;
    ECode result = FindDisk(datastore, uuid, path);
    if (result != ECode::Success) {
        return result;
    }
    Path left;
    // The file goes before the record, so a failure halfway still leaves a record through which
    // the disk can be found and deleted again. left receives the path of what remains if the
    // deletion stops partway.
    result = Util::DeleteDisk(path, uuid, &left);
    if (result == ECode::Success) {
        result = Unrecord(datastore, uuid, pts);
        if (result != ECode::NotFound) {
            return result;
        }
        tse::IgnoreError();  // a reconcile has seen that the disk is gone
        return ECode::Success;
    }
    // The remains may lie under another path than the recorded one. The record is then patched to
    // name them, so that a later Delete finds them. A failure to patch is logged, and the caller
    // still gets the error of the deletion.
    if (left != nullptr && left->Value() != path->Value()) {
        const KeepPendingError keep;
        const ECode patched = gCatalog->PatchPath(datastore, uuid, left, pts);
        if (patched != ECode::Success) {
            tse::LogAndHandleError(patched);
        }
    }
    return result;
}

ECode DiskImpl::UpdatePath(const Datastore& datastore, const Uuid& uuid, const Path& disk,
                           uint64_t& pts) const {
    ECode result = Util::ValidateDiskParam(datastore, uuid);
    if (result != ECode::Success) {
        return result;
    }
    if (disk == nullptr) {
        return Refuse("Path is nullptr");
    }
    if (FeatureState_IsOn(FEATURE_CATALOG_RECONCILE)) {
        Path recorded;
        result = FindDisk(datastore, uuid, recorded);
        if (result != ECode::Success) {
            return result;
        }
        // The stamp is needed just for a real change of path. With the recorded path passed in
        // again it is skipped, though the catalog is still called. A failed stamp does not stop
        // the update.
        if (recorded->Value() != disk->Value() &&
            StampRunningPointOnDiskPath(disk) != ECode::Success) {
            tse::IgnoreError();
        }
    }
    return gCatalog->UpdatePath(datastore, uuid, disk, pts);
}

ECode DiskImpl::ClobberHRBMetadata(const std::string& path) const {
    Path disk;
    // The text is made into a DiskPath first, and a path that cannot be made into one is refused
    // before the disk is touched.
    const ECode result = DiskPath::Create(path, disk);
    return result == ECode::Success ? Util::ClobberHRBMetadataUtil(disk, false) : result;
}

ECode DiskImpl::AddConsumer(const Datastore&, const Uuid&,
                            const std::shared_ptr<ConsumerId>&) const {
    // Consumers are not kept anywhere: the arguments are not looked at, and even null ones
    // succeed. RemoveConsumer does the same, so the pair stays consistent.
    return ECode::Success;
}

ECode DiskImpl::RemoveConsumer(const Datastore&, const Uuid&,
                               const std::shared_ptr<ConsumerId>&) const {
    return ECode::Success;
}

// --- Information

ECode DiskImpl::GetInfo(const Datastore& datastore, const Uuid& uuid, DiskInfo::Flags flags,
                        Info& info) const {
    return GetInfo(datastore, uuid, flags, info, 0);
}

ECode DiskImpl::GetInfo(const Datastore& datastore, const Uuid& uuid, DiskInfo::Flags flags,
                        Info& info, DiskLibOpenFlags openFlags) const {
    ECode result = Util::ValidateDiskParam(datastore, uuid);
    // With no flags there is nothing to read, so the call works as a check of the parameters and
    // leaves info untouched.
    if (result != ECode::Success || flags == 0) {
        return result;
    }
    Path path;
    std::shared_ptr<StorageData> record;
    result = FindDisk(datastore, uuid, path, &record);
    if (result == ECode::Success) {
        // The tentative bit is taken out because the disk does not hold that state. It comes from
        // the record, which the same lookup has fetched. Bits outside kAll are dropped as well.
        result = GetInfo(path, flags & DiskInfo::kAll & ~DiskInfo::kTentative, info, openFlags);
    }
    if (result == ECode::Success && (flags & DiskInfo::kTentative) != 0) {
        info->tentative = record->TentativeState() != 0;
    }
    return result;
}

ECode DiskImpl::GetInfo(const Path& disk, DiskInfo::Flags flags, Info& info,
                        DiskLibOpenFlags openFlags) const {
    return Util::GetDiskInfo(disk, flags, info, nullptr, openFlags);
}

ECode DiskImpl::AddDummyValuesToMandatoryFields(DiskInfo::Flags flags, Info& info) const {
    if (info == nullptr) {
        return Refuse("info is nullptr");
    }
    // Meant for information read with the given flags: a parent path nobody asked for is removed,
    // a creation time of -1 becomes 0, and a missing name gets a placeholder. Values that are
    // present stay as they are.
    if ((flags & DiskInfo::kParentPath) == 0) {
        info->parentPath.reset();
    }
    if (info->createTime == -1) {
        info->createTime = 0;
    }
    return info->name == nullptr ? ObjectName::Create("DummyHrbName", info->name) : ECode::Success;
}

ECode DiskImpl::GetUuid(const Path& disk, Uuid& uuid) const {
    Uuid found;
    const ECode result = GetUuidIfExists(disk, found, nullptr);
    // GetUuidIfExists reports Success for a disk without a uuid, so the empty pointer is what
    // tells. The caller's uuid changes only when one was found.
    if (result == ECode::Success && found == nullptr) {
        tse::SetError(ECode::NotFound);
        return ECode::NotFound;
    }
    if (result == ECode::Success) {
        uuid = found;
    }
    return result;
}

ECode DiskImpl::GetUuidIfExists(const Path& disk, Uuid& uuid, DiskLibHandleInt* handle) const {
    if (disk == nullptr) {
        return Refuse("path is null");
    }
    Info info;
    // A failed read counts as having no uuid: it is logged, its error dropped, and Success
    // returned with uuid unchanged. Only a null path is an error here. Callers must therefore pass
    // in an empty uuid and test it afterwards.
    if (Util::GetDiskInfo(disk, DiskInfo::kUuid, info, handle) != ECode::Success) {
        DISK_LOG("UUID not found for diskPath %s", disk->CValue());
        tse::IgnoreError();
    } else if (info->uuid != nullptr) {
        uuid = info->uuid;
    }
    return ECode::Success;
}

ECode DiskImpl::GetParentPath(const Path& disk, Path& parent) const {
    return Util::GetParentPath(disk, parent);
}

ECode DiskImpl::GetInaccessibleAncestorPath(const Path& disk, Path& ancestor) const {
    if (disk == nullptr) {
        return Refuse("path is null");
    }
    // The paths already visited are kept, because a damaged chain could lead back to itself. For
    // A, B, A the third step finds A again and ends the walk as if the chain were complete.
    std::vector<std::string> seen;
    for (Path link = disk; link != nullptr;) {
        // Set before the link is tried, so that on an error the caller has the link at which the
        // walk stopped. In a chain A, B, C where B cannot be opened, the result is B with
        // NotFound.
        ancestor = link;
        // Opening the file is the test of access, and the handle closes at the end of the round.
        // unique_ptr does not call fclose for a null pointer, so a failed open needs no extra
        // care.
        const std::unique_ptr<FILE, int (*)(FILE*)> file(fopen(link->CValue(), "re"), fclose);
        if (file == nullptr) {
            tse::SetError(ECode::NotFound);
            return ECode::NotFound;
        }
        if (std::ranges::find(seen, link->Value()) != seen.end()) {
            break;
        }
        seen.push_back(link->Value());
        Path parent;
        const ECode result = GetParentPath(link, parent);
        if (result != ECode::Success) {
            return result;
        }
        link = parent;
    }
    // The walk has reached the end and each link could be opened, so none is named.
    ancestor.reset();
    return ECode::Success;
}

uint64_t DiskImpl::GetUsedSpaceForDiskChain(const Path& disk) const {
    if (disk == nullptr) {
        // The one return value carries sizes and errors alike: an error is the number of its code,
        // here and after the second open.
        return static_cast<uint64_t>(Refuse("path is null"));
    }
    OwnedDisk open;
    OwnedDiskLibInfo info;
    // OPEN_NOIO is tried first and OPEN_INFO_ONLY is the fallback. The first error is dropped, so
    // the caller sees the second one if both fail. OPEN_PARENT brings in the whole chain, whose
    // number of links is needed below.
    if (OpenDisk(disk->Value(), OPEN_NOIO | OPEN_PARENT, open, &info) != ECode::Success) {
        tse::IgnoreError();
        const ECode result = OpenDisk(disk->Value(), OPEN_INFO_ONLY | OPEN_PARENT, open, &info);
        if (result != ECode::Success) {
            return static_cast<uint64_t>(result);
        }
    }
    const auto numLinks = static_cast<uint32_t>(info->numLinks);
    // The shift turns bytes into whole mebibytes, rounded down: 5,767,168 bytes, or 5.5 MiB, give
    // 5, and anything under 1,048,576 bytes gives 0.
    return Util::GetDiskAllocatedBytes(disk->Value(), open.get(), numLinks) >> 20;
}

ECode DiskImpl::GetDiskUuid(const std::string& path, std::string& uuid) const {
    DISK_LOG("Get uuid for disk with path=%s", path.c_str());
    // This is the uuid under which the catalog knows the disk, kept under its own key.
    // QueryDiskDDBUuid reads a different key, so the two values must not be exchanged.
    return ReadKeyOf(path, "hrb.uuid", uuid);
}

ECode DiskImpl::QueryDiskDDBUuid(const std::string& path, std::string& uuid) const {
    DISK_LOG("Querrying ddb.uuid for disk with path=%s", path.c_str());
    return ReadKeyOf(path, machineUuidKey, uuid);
}

ECode DiskImpl::SetDiskDDBUuid(const std::string& path, const std::string& uuid) const {
    DISK_LOG("Setting ddb.uuid for disk: %s with uuid=%s", path.c_str(), uuid.c_str());
    // An empty uuid is passed on as null, not as an empty string.
    const DiskLibError error =
        DiskLib_SetUUID(path.c_str(), uuid.empty() ? nullptr : uuid.c_str(), true);
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_SetUUID", path);
}

// --- Changes

ECode DiskImpl::Rename(const Datastore& datastore, const Uuid& uuid, const Name& name) const {
    Path path;
    // The new name goes to the disk at the recorded path. The catalog is not told, since its
    // record is found by uuid and path.
    const ECode result = FindDisk(datastore, uuid, path);
    return result == ECode::Success ? Util::RenameDisk(path, name) : result;
}

ECode DiskImpl::Extend(const Datastore& datastore, const Uuid& uuid, uint64_t newCapacityBytes,
                       DiskLibProgressFunc progress, void* progressData) const {
    Path path;
    const ECode result = FindDisk(datastore, uuid, path);
    return result == ECode::Success
               ? Util::ExtendDisk(path, newCapacityBytes, progress, progressData)
               : result;
}

ECode DiskImpl::Inflate(const Datastore& datastore, const Uuid& uuid, DiskLibProgressFunc progress,
                        void* progressData) const {
    // The datastore is used right here, before FindDisk gets a chance to check it, so null has to
    // be caught first.
    if (datastore == nullptr) {
        return Refuse("Datastore path is nullptr");
    }
    if (datastore->IsObjectDatastore()) {
        tse::SetError(ECode::NotSupported, "Inflate disk is not supported on object datastore.");
        return ECode::NotSupported;
    }
    Path path;
    // The type of datastore has been settled by now, so an unsupported one is refused without a
    // catalog lookup.
    const ECode result = FindDisk(datastore, uuid, path);
    return result == ECode::Success ? Util::InflateDisk(path, progress, progressData) : result;
}

ECode DiskImpl::UpdatePolicy(const Path& disk, const std::string& policy,
                             const std::string& provisioning, DiskLibProgressFunc progress,
                             void* progressData) const {
    return Util::UpdateDiskPolicy(disk, policy, provisioning, progress, progressData);
}

ECode DiskImpl::UpdateDiskControlFlags(IDiskDDBHandle& keys, const Path& disk, int32_t bits,
                                       bool changeTracking, bool set) {
    return Util::UpdateDiskControlBits(keys, disk, bits, changeTracking, set);
}

ECode DiskImpl::StampRunningPointOnDiskPath(const Path& disk) const {
    return Util::StampRunningPointOnDiskPath(disk);
}

// --- Snapshots

ECode DiskImpl::CreateSnapshot(const Datastore& datastore, const Uuid& uuid,
                               const std::string& description, Snapshot& snapshot,
                               uint64_t& pts) const {
    Path path;
    // The uuid and datastore go along with the path, because a snapshot can concern the record as
    // well as the files. pts comes back from that call.
    const ECode result = FindDisk(datastore, uuid, path);
    return result == ECode::Success
               ? Util::CreateDiskSnapshot(uuid, datastore, path, description, snapshot, pts)
               : result;
}

ECode DiskImpl::StampNewSnapshotInfo(const Path& disk, const std::string& description,
                                     Snapshot& snapshot) const {
    // Works on the path alone and takes no datastore or uuid, so there is no catalog lookup here
    // and null has to be caught by hand.
    return disk == nullptr ? Refuse("path is null")
                           : Util::StampDiskSnapshotInfo(disk, description, snapshot);
}

ECode DiskImpl::DeleteSnapshot(const Datastore& datastore, const Uuid& uuid,
                               const Snapshot& snapshot, uint64_t& pts) const {
    Path path;
    const ECode result = FindDisk(datastore, uuid, path);
    if (result != ECode::Success) {
        return result;
    }
    // The snapshot is checked after the lookup, so an unknown disk is reported first when both are
    // wrong.
    return snapshot == nullptr ? Refuse("snapshot is null")
                               : Util::DeleteDiskSnapshot(uuid, datastore, path, snapshot, pts);
}

ECode DiskImpl::GetSnapshotInfo(const Datastore& datastore, const Uuid& uuid, bool onlySnapshots,
                                std::vector<std::shared_ptr<DiskSnapshot>>& snapshots) const {
    // Cleared at the start, so that entries from an earlier call do not survive a failed lookup.
    snapshots.clear();
    Path path;
    ECode result = FindDisk(datastore, uuid, path);
    if (result == ECode::Success) {
        result = DiskSnapshotProviderFactory::GetProvider()->GetSnapshotInfo(path, snapshots);
    }
    if (onlySnapshots) {
        // An entry without an id is not a snapshot of its own, and callers can have those left
        // out. On an error this runs too, on whatever the provider has filled in.
        std::erase_if(snapshots, [](const auto& snapshot) { return snapshot->id == nullptr; });
    }
    return result;
}

ECode DiskImpl::CreateDiskFromSnapshot(const Datastore& datastore, const Uuid& uuid,
                                       const Snapshot& snapshot, const Name& name, bool linked,
                                       const std::string& policy, const std::string& provisioning,
                                       const DiskCrypto& crypto, const Datastore& folder,
                                       Uuid& newUuid, uint64_t& pts, DiskLibProgressFunc progress,
                                       void* progressData) const {
    if (linked) {
        return Refuse("Linked Clones are not supported.");
    }
    Path source;
    ECode result = FindDisk(datastore, uuid, source);
    // The lookup comes first here too. When it has failed, this test is passed over and its error
    // is returned further down.
    if (result == ECode::Success && (snapshot == nullptr || name == nullptr)) {
        return Refuse(snapshot == nullptr ? "snapshot is null" : "Disk Name is nullptr");
    }
    Path path;
    Uuid made;
    if (result == ECode::Success) {
        // The folder decides just where the file goes. The guard and the record use the datastore
        // of the source disk in either case.
        result = Util::GenerateDiskPath(folder != nullptr ? folder : datastore, path);
    }
    if (result == ECode::Success) {
        result = DiskUuid::GenerateRandom(made);
    }
    if (result != ECode::Success) {
        return result;
    }
    // The order is that of Create: the guard begins, the disk is made and labelled, the guard
    // finishes, the record is added and the guard accepts. A step that fails skips the rest, so
    // newUuid is set only for a recorded disk.
    Util::DiskGuard guard(datastore, made, path);
    OfflineDiskDDBHandle keys(path);
    result = guard.Begin();
    if (result == ECode::Success) {
        result = DiskSnapshotProviderFactory::GetProvider()->ResurfaceSnapshot(
            source, snapshot->AsString(), path, false, policy, provisioning, crypto, progress,
            progressData);
    }
    if (result == ECode::Success && !policy.empty()) {
        result = Util::UpdateDiskPolicy(path, policy, "", nullptr, nullptr);
    }
    if (result == ECode::Success) {
        result = Util::ClobberHRBMetadataUtil(path, false);  // what the copy has brought along
    }
    if (result == ECode::Success) {
        // Labelling must follow the clearing above, which would otherwise remove the new uuid and
        // name as well. The disk gets change tracking in its flags from the start.
        result = Util::LabelDisk(keys, made, path, name, Util::kNow, Util::kChangeTrackingBit,
                                 false, false);
    }
    if (result == ECode::Success) {
        result = guard.Finish();
    }
    if (result == ECode::Success) {
        result = AddRecord(datastore, made, path, pts);
    }
    if (result == ECode::Success) {
        guard.Accept();
        newUuid = made;
    }
    return result;
}

ECode DiskImpl::RevertToSnapshot(const Datastore& datastore, const Uuid& uuid,
                                 const Snapshot& snapshot) const {
    Path path;
    const ECode result = FindDisk(datastore, uuid, path);
    if (result != ECode::Success) {
        return result;
    }
    // The provider does the work on the files at the recorded path. Nothing is changed in the
    // catalog here, so the disk keeps its uuid and path.
    return snapshot == nullptr ? Refuse("snapshot is null")
                               : DiskSnapshotProviderFactory::GetProvider()->RevertToSnapshot(
                                     path, snapshot->AsString());
}

ECode DiskImpl::PrepareSnapshotDelete(const Path& disk, const Snapshot& snapshot,
                                      const HrbPrepareSnapRevertHandlerCommon& handler) const {
    if (disk == nullptr || snapshot == nullptr) {
        // Both pointers are checked together, and a missing path is named first when both are
        // null.
        return Refuse(disk == nullptr ? "path is null" : "snapshot is null");
    }
    return DiskSnapshotProviderFactory::GetProvider()->PrepareSnapshotDelete(
        disk, snapshot->AsString(), handler);
}

// --- Metadata

ECode DiskImpl::SetDiskMetadata(const Path& disk, const std::vector<std::string>& toDelete,
                                const DiskMetadata& toSet) const {
    if (disk == nullptr) {
        return Refuse("path is null");
    }
    // Validation comes before the open because OpenWrite can create a sidecar. A request that is
    // refused must not leave one on the disk.
    ECode result = Util::ValidateDiskMetadata(toSet, toDelete);
    HrbSidecar sidecar;
    if (result == ECode::Success) {
        result = sidecar.OpenWrite(disk->Value());
    }
    return result == ECode::Success ? SetAttachedDiskMetadata(sidecar, toDelete, toSet) : result;
}

ECode DiskImpl::GetDiskMetadata(const Datastore& datastore, const Uuid& uuid,
                                const Snapshot& snapshot, DiskMetadata& entries) const {
    Path path;
    ECode result = FindDisk(datastore, uuid, path);
    if (result == ECode::Success) {
        // The path of the disk goes in and the path for the snapshot comes out in the same
        // variable, so from here on it no longer names the recorded disk.
        result = Util::GetDiskSnapshotPath(path, snapshot, path);
    }
    HrbSidecar sidecar;
    if (result == ECode::Success) {
        result = sidecar.OpenRead(path->Value());
    }
    // Without a sidecar the call succeeds and entries stays as it was, which callers should read
    // as no metadata if they passed in an empty map.
    return result == ECode::Success && sidecar.IsOpen() ? Util::GetMetadata(sidecar, entries)
                                                        : result;
}

ECode DiskImpl::SetAttachedDiskMetadata(IObjLibHandle& sidecar,
                                        const std::vector<std::string>& toDelete,
                                        const DiskMetadata& toSet) const {
    // Checked again, although SetDiskMetadata has done so, because callers with a sidecar of their
    // own come here directly.
    ECode result = Util::ValidateDiskMetadata(toSet, toDelete);
    DiskMetadata entries;
    if (result == ECode::Success) {
        // The sidecar is written as a whole, so the present entries are read first. Leaving this
        // out would lose the keys that the request does not mention.
        result = Util::GetMetadata(sidecar, entries);
    }
    if (result != ECode::Success) {
        return result;
    }
    for (const auto& [key, value] : toSet) {
        entries[key] = value;
    }
    // Deletion follows setting, so a key in both lists that passed validation would end up gone.
    // With {a: 1, b: 2} stored, setting b to 3 and deleting a leaves {b: 3}. Erasing a key that is
    // not there does nothing.
    for (const std::string& key : toDelete) {
        entries.erase(key);
    }
    return Util::SetMetadata(sidecar, entries);
}

ECode DiskImpl::GetAttachedDiskMetadata(IObjLibHandle& sidecar, DiskMetadata& entries) const {
    return Util::GetMetadata(sidecar, entries);
}

// --- Datastores

ECode DiskInfrastructure::UpdateDatastoreConnectivityStatus(
    const std::shared_ptr<DatastorePath>& datastore, ConnectivityState state) {
    // An unreachable datastore is merely suspended, since it may come back, and a connection
    // resumes it. A disconnected or removed one is unsubscribed. Suspending gives no result to
    // pass on, so that case reports Success.
    switch (state) {
        case kConnected:
        case kReconnected:
            return gCatalog->ResumeDatastore(datastore);
        case kUnreachable:
            gCatalog->SuspendDatastore(datastore);
            return ECode::Success;
        case kDisconnected:
        case kRemoved:
            return gCatalog->UnsubscribeDatastore(datastore);
    }
    // Reached for a value outside the listed states, which changes nothing in the catalog.
    return ECode::Success;
}

}  // namespace HrbLib
