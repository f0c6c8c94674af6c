/*
 * Makes, lists, deletes, reverts to and copies snapshots, which are links in a disk's chain.
 * Taking one puts a child on top; the old running point becomes the snapshot and gets its id, time
 * and description as keys. GetSnapshotInfo reads them back from the running point downwards, and
 * the other operations use its list to find a snapshot and its neighbours by position. Links that
 * the storage made as snapshots go their own way when deleting and reverting. Steps are ordered so
 * that the old link goes last, after the chain no longer needs it.
 */
#include "hrb/diskSnapshots.h"

#include <algorithm>

#include "base/owned.h"
#include "base/strUtil.h"
#include "companion/diskLibBlockTrack.h"
#include "disk/descriptorInt.h"
#include "disk/diskLibNative.h"
#include "hrb/diskUtilInt.h"
#include "io/fileIO.h"
#include "object/objLib.h"

// Adds the line end itself. `__VA_OPT__` puts the comma there only if arguments follow, so a plain
// text works too.
#define SNAPSHOT_LOG(format, ...) \
    Log("HRBLIB-DiskLibSnapshotProvider: " format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

constexpr char idKey[] = "hrb.snap.Id";
constexpr char createTimeKey[] = "hrb.snap.CreateTime";
constexpr char descriptionKey[] = "hrb.snap.Desc";
// Common to the three keys above, so one call removes them all. It also tells them from a disk's
// other "hrb." keys, which must outlive the snapshot.
constexpr char keyPrefix[] = "hrb.snap.";

using Snapshots = std::vector<std::shared_ptr<DiskSnapshot>>;

// The keys of a disk that hold this information; what isn't known is left out.
ECode ToDiskKeys(const std::map<std::string, std::string>& information, DiskKeys& keys) {
    const std::map<std::string, std::string> names = {
        {DiskSnapshot::HRB_SNAPID, idKey},
        {DiskSnapshot::HRB_SNAPCREATETIME, createTimeKey},
        {DiskSnapshot::HRB_SNAPDESCRIPTION, descriptionKey}};
    for (const auto& [name, value] : information) {
        const auto key = names.find(name);
        if (key == names.end()) {
            continue;
        }
        std::string text = value;
        std::ranges::replace(text, '\n', ' ');
        std::ranges::replace(text, '\r', ' ');
        // Tested after the line breaks are replaced, so these alone don't cause a refusal. Callers
        // drop the keys gathered so far when it fails.
        if (!DescriptorIsEntryStorable(key->second.c_str(), text.c_str())) {
            return Refuse("The text can't be kept with a disk", "key", name);
        }
        keys[key->second] = text;
    }
    return ECode::Success;
}

// The snapshot must have an id, which callers check or know from finding it by that id. The time
// is written back as the text that was read, not made anew from the number.
DiskKeys KeysOf(const DiskSnapshot& snapshot) {
    return {{idKey, snapshot.id->AsString()},
            {createTimeKey, snapshot.createTimeText},
            {descriptionKey, snapshot.description}};
}

ECode RemoveHRBSnapshotDDBEntries(const std::shared_ptr<DiskPath>& path) {
    DiskLink link;
    const ECode result = link.Open(path);
    return result == ECode::Success ? link.RemoveKeys(keyPrefix) : result;
}

// The keys of a link that begin so.
ECode ReadKeys(const std::string& path, const std::string& prefix, DiskKeys& keys) {
    OwnedDisk disk;
    ECode result = OpenDisk(path, OPEN_INFO_ONLY, disk);
    const Owned<char*> all(result == ECode::Success ? DiskLib_DBEnum(disk.get()) : nullptr);
    // Runs to the end even after a failure, because each string of the list is owned by itself and
    // has to be taken over to be released.
    for (char** next = all.get(); next != nullptr && *next != nullptr; next++) {
        const Owned<char> key(*next);
        bool found = false;
        if (result == ECode::Success && std::string_view(key.get()).starts_with(prefix)) {
            result = ReadDiskKey(disk.get(), key.get(), keys[key.get()], found);
        }
    }
    return result;
}

ECode ReadUniqueId(const DiskLink& link, std::string& uniqueId) {
    ObjType type = OBJ_TYPE_FILE;
    ObjLibError error = ObjLib_PathToType(link.path->CValue(), &type);
    if (error != OBJLIB_SUCCESS) {
        return ObjectFailure(error, "ObjLib_PathToType");
    }
    // For a plain file `uniqueId` stays as it is; only other objects have an id to read.
    return type == OBJ_TYPE_FILE ? ECode::Success : ReadObjectId(link.disk.get(), uniqueId);
}

// Of one link; `latest` is the last snapshot above it, and becomes this one if it is one.
ECode ReadSnapshot(const DiskLink& link, DiskSnapshot& snapshot,
                   std::shared_ptr<DiskSnapshot>& latest, bool& isSnapshot) {
    snapshot.path = link.path->Value();
    std::string id;
    // A link without an id is no snapshot, but it is no error either: the path, the unique id and
    // the change epoch are still filled in.
    ECode result = ReadDiskKey(link.disk.get(), idKey, id, isSnapshot);
    if (result == ECode::Success && isSnapshot) {
        bool found = false;
        result = SnapshotUuid::FromString(id.c_str(), snapshot.id);
        if (result == ECode::Success) {
            result = ReadDiskKey(link.disk.get(), createTimeKey, snapshot.createTimeText, found);
        }
        // A missing time is accepted and leaves the number alone; a text that is no number is
        // refused.
        if (result == ECode::Success && !snapshot.createTimeText.empty() &&
            !StrUtil_StrToInt64(&snapshot.createTime, snapshot.createTimeText.c_str())) {
            return Refuse("Create time is invalid.", "path", snapshot.path);
        }
        if (result == ECode::Success) {
            result = ReadDiskKey(link.disk.get(), descriptionKey, snapshot.description, found);
        }
        // The walk goes downwards, so a snapshot learns its parent only when the next one is
        // reached. With s3, a plain link and s1, the plain link is passed over and s3 gets the id
        // of s1.
        if (latest != nullptr) {
            latest->parentId = snapshot.id;
        }
    }
    if (result == ECode::Success) {
        result = ReadUniqueId(link, snapshot.uniqueId);
    }
    if (result == ECode::Success && DiskLib_BlockTrackIsActive(link.disk.get())) {
        BlockTrackEpoch epoch = {};
        const DiskLibError error = DiskLib_BlockTrackGetEpoch(link.disk.get(), &epoch);
        if (DiskLibErrorCode(error) == DISKLIB_CHANGETRACK) {
            return result;  // a history that is lost is no reason to keep the snapshot
        }
        if (!DiskLibOk(error)) {
            return DiskFailure(error, "DiskLib_BlockTrackGetEpoch", snapshot.path);
        }
        // Identity and number in one text: epoch 7 ends in "/7". It stays empty without change
        // tracking.
        snapshot.changeEpoch = std::string(epoch.uuid) + "/" + std::to_string(epoch.epoch);
    }
    return result;
}

// A disk as its links, with one of its snapshots.
struct Chain {
    std::shared_ptr<DiskPath> disk;
    // From top to bottom, down to the base, with links that are no snapshots included; positions
    // would be wrong without them.
    Snapshots below;   // the running point
    size_t index = 0;  // of the snapshot

    // Fills `below`, which must be empty before, as the provider appends to it. The caller chooses
    // the code for a snapshot that isn't there.
    ECode Find(const IDiskSnapshotProvider& provider, const std::string& id, ECode missing) {
        const ECode result = provider.GetSnapshotInfo(disk, below);
        if (result != ECode::Success) {
            return result;
        }
        const auto found = std::ranges::find_if(below, [&](const auto& snapshot) {
            return snapshot->id != nullptr && snapshot->id->AsString() == id;
        });
        if (found == below.end()) {
            return Missing(id, missing);
        }
        index = static_cast<size_t>(found - below.begin());
        return ECode::Success;
    }
    // The same for a snapshot that is going to change: one that the disk stands on may be another
    // disk's.
    ECode FindOwn(const IDiskSnapshotProvider& provider, const std::string& id, ECode missing) {
        std::vector<std::string> links;
        std::string identity;
        ECode result = Find(provider, id, missing);
        if (result == ECode::Success) {
            result = FindOwnLinks(disk, links, identity);
        }
        // `links` counts the running point too, so the snapshot is at `index` + 1 in it. If the
        // disk's own links are d and s2, then s2 with index 0 passes (1 < 2), and s1 with index 1
        // is treated as missing (2 >= 2).
        return result == ECode::Success && index + 1 >= links.size() ? Missing(id, missing)
                                                                     : result;
    }
    ECode Missing(const std::string& id, ECode code) const {
        tse::SetError(code, "Disk doesn't have given snapshot.");
        tse::gErr->message << ": diskPath->Value() = " << disk->Value() << ", snapshotID = " << id;
        return code;
    }
    // Counted from the running point, which is 0.
    const std::string& Link(size_t offset) const {
        // With the disk d on s2 on s1, 0 is d, 1 is s2 and 2 is s1. A snapshot's own offset is
        // `index` + 1, so Link(index) is the link that stands right on it.
        return offset == 0 ? disk->Value() : below[offset - 1]->path;
    }
    const std::string& SnapshotPath() const {
        return below[index]->path;
    }
    // Looks at the link above the snapshot, not at the snapshot: the link made on top of it tells
    // which kind of snapshot it was.
    ECode IsNativeChild(bool& isNative) const {
        std::shared_ptr<DiskPath> path;
        DiskLink link;
        ECode result = DiskPath::Create(Link(index), path);
        if (result == ECode::Success) {
            result = link.Open(path);
        }
        isNative = result == ECode::Success && link.IsNativeChild();
        return result;
    }
};

// Opens all links for writing, each by itself.
ECode OpenAll(const Chain& chain, OwnedDisk& disk) {
    // From the base up, because a link is attached to a parent that is already open. With two
    // links below, the offsets are 2, 1, 0, and `disk` ends as the running point.
    for (size_t offset = chain.below.size() + 1; offset-- > 0;) {
        const std::string& path = chain.Link(offset);
        OwnedDisk link;
        const ECode result = OpenDisk(path, OPEN_LOCK, link);
        if (result != ECode::Success) {
            return result;
        }
        if (disk != nullptr) {
            // The parent leaves `disk` here, which makes room for the child as the new top of the
            // chain.
            const DiskLibError error = DiskLib_Attach(disk.release(), link.get());
            if (!DiskLibOk(error)) {
                return DiskFailure(error, "DiskLib_Attach", path);
            }
        }
        disk = std::move(link);
    }
    return ECode::Success;
}

ECode Reparent(const std::string& child, const std::string& parent, bool updateContentID) {
    const DiskLibReparentParam param = {
        .child = child.c_str(), .parent = parent.c_str(), .updateContentID = updateContentID};
    const DiskLibError error = DiskLib_ReparentEx(&param);
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_Reparent", child);
}

// Holds nothing but the datastore, where links to be deleted are noted. Each call reads the chain
// afresh, so no list gets stale between calls.
class DiskLibSnapshotProvider : public IDiskSnapshotProvider {
public:
    explicit DiskLibSnapshotProvider(std::shared_ptr<DatastorePath> datastore)
        : mDatastore(std::move(datastore)) {}

    ECode CreateSnapshot(const std::shared_ptr<DiskPath>& disk,
                         const std::shared_ptr<SnapshotUuid>& uuid,
                         const std::map<std::string, std::string>& information,
                         std::shared_ptr<DiskPath>& child) const override {
        SNAPSHOT_LOG("Creating snapshot for diskPath: %s", disk->CValue());
        DiskKeys keys;
        std::shared_ptr<DiskPath> path;
        // Comes first, so a text that can't be kept is refused before there is a child to remove.
        // The snapshot's id comes from `information`; `uuid` only names the child.
        ECode result = ToDiskKeys(information, keys);
        if (result == ECode::Success) {
            result = NameLink(*disk, *uuid, path);
        }
        if (result == ECode::Success) {
            SNAPSHOT_LOG("Creating child disk for diskPath: %s, childPath: %s", disk->CValue(),
                         path->CValue());
            result = CreateChildDisk(disk, path, 0);
        }
        if (result != ECode::Success) {
            return result;
        }
        SNAPSHOT_LOG("Stamping HRB snapshot info on %s", disk->CValue());
        // The keys go to the old running point, which is the snapshot from now on, and not to the
        // child. They are written after the child exists, so a failure to make it leaves the disk
        // unmarked.
        result = keys.empty() ? ECode::Success : WriteDiskKeys(disk->Value(), keys);
        if (result != ECode::Success) {
            RemoveSnapshot(disk, path);
            return result;
        }
        child = path;
        return result;
    }

    ECode StampDiskSnapshotInfo(
        const std::shared_ptr<DiskPath>& disk,
        const std::map<std::string, std::string>& information) const override {
        if (information.empty()) {
            SNAPSHOT_LOG("No HRB DDB entries to be stamped on path: %s", disk->CValue());
            return ECode::Success;
        }
        DiskKeys keys;
        const ECode result = ToDiskKeys(information, keys);
        // Writes to the given link alone; neither its parents nor the links above are touched.
        return result == ECode::Success ? WriteDiskKeys(disk->Value(), keys) : result;
    }

    ECode GetSnapshotInfo(const std::shared_ptr<DiskPath>& disk,
                          Snapshots& snapshots) const override {
        SNAPSHOT_LOG("Getting snapshot info for diskPath: %s", disk->CValue());
        std::shared_ptr<DiskSnapshot> latest;
        std::vector<std::string> links;
        return WalkDiskChain(disk, links, [&](const DiskLink& link) {
            // The walk adds a link to `links` before it visits it, so the size is 1 at the first.
            if (links.size() == 1) {  // the running point
                return ECode::Success;
            }
            const auto snapshot = std::make_shared<DiskSnapshot>();
            bool isSnapshot = false;
            const ECode result = ReadSnapshot(link, *snapshot, latest, isSnapshot);
            if (result == ECode::Success) {
                // Links that are no snapshots go in as well, so that positions match the chain;
                // only real ones become `latest`.
                snapshots.push_back(snapshot);
                latest = isSnapshot ? snapshot : latest;
            }
            return result;
        });
    }

    // The data of the link above goes down into the snapshot's file, and that link is deleted
    // instead. With d on s2 on s1, deleting s1 folds s2 into the file of s1, points d to it,
    // removes the file of s2 and gives the other the keys of s2.
    ECode DeleteSnapshot(const std::shared_ptr<DiskPath>& disk, const std::string& id,
                         const MovedFn& moved) const override {
        SNAPSHOT_LOG("Deleting snapshotID: %s for diskPath: %s", id.c_str(), disk->CValue());
        Chain chain = {disk, {}};
        bool isNative = false;
        ECode result = chain.FindOwn(*this, id, ECode::NotFound);
        if (result == ECode::Success) {
            result = chain.IsNativeChild(isNative);
        }
        if (result != ECode::Success) {
            return result;
        }
        if (isNative) {
            // Needs no combining, since such a link doesn't depend on the snapshot's data.
            return DeleteNative(chain);
        }
        std::shared_ptr<DiskPath> snapshot, child;
        result = DiskPath::Create(chain.SnapshotPath(), snapshot);
        if (result == ECode::Success) {
            result = DiskPath::Create(chain.Link(chain.index), child);
        }
        // What names the upper one of the two links that are combined.
        const auto pointTo = [&](const std::shared_ptr<DiskPath>& link) {
            // Either the next link up names it as its parent, or, if the running point was folded,
            // the caller's record does. Without a callback there is nothing to move in that case.
            // The content stays the same, so the content ID isn't renewed.
            return chain.index != 0 ? Reparent(chain.Link(chain.index - 1), link->Value(), false)
                   : moved          ? moved(link)
                                    : ECode::Success;
        };
        if (result == ECode::Success) {
            result = Combine(chain);
        }
        // Both read the same now.
        OldLink old(mDatastore, child);
        if (result == ECode::Success) {
            // Noted before the pointer moves, because after that nothing in the chain leads to the
            // old link any more.
            result = old.Begin();
        }
        if (result == ECode::Success) {
            result = pointTo(snapshot);
        }
        if (result == ECode::Success) {
            result = old.End(DeleteLink(child->Value()));
            if (result != ECode::Success) {
                const KeepPendingError keep;
                // The old link is still there and reads the same, so the chain can go back to it.
                // Its result isn't looked at; the error of the deletion is the one returned.
                pointTo(child);
            }
        }
        if (result != ECode::Success) {
            // It stays for another try. The combine has given it the keys of the link above.
            const KeepPendingError keep;
            WriteDiskKeys(snapshot->Value(), KeysOf(*chain.below[chain.index]));
            return result;
        }
        // The file now stands for the link that was folded into it and has to carry that link's
        // keys. If that was the running point or had no id, the file must no longer look like a
        // snapshot, and the keys go.
        const DiskSnapshot* above = chain.index != 0 ? chain.below[chain.index - 1].get() : nullptr;
        const ECode stamped = above != nullptr && above->id != nullptr
                                  ? WriteDiskKeys(snapshot->Value(), KeysOf(*above))
                                  : RemoveHRBSnapshotDDBEntries(snapshot);
        if (stamped != ECode::Success) {  // the data is where it belongs
            tse::LogAndHandleError(stamped);
        }
        return ECode::Success;
    }

    ECode RevertToSnapshot(const std::shared_ptr<DiskPath>& disk,
                           const std::string& id) const override {
        SNAPSHOT_LOG("Reverting to snapshotID: %s for diskPath: %s", id.c_str(), disk->CValue());
        Chain chain = {disk, {}};
        bool isNative = false;
        ECode result = chain.FindOwn(*this, id, ECode::InvalidArgument);
        if (result == ECode::Success) {
            result = chain.IsNativeChild(isNative);
        }
        std::shared_ptr<DiskPath> snapshot;
        if (result == ECode::Success) {
            // Done before the first change and for both kinds, so a refusal leaves the disk as it
            // was.
            result = CheckNewerSnapshots(chain);
        }
        if (result == ECode::Success && isNative) {
            return RevertNative(chain);
        }
        if (result == ECode::Success) {
            result = DiskPath::Create(chain.SnapshotPath(), snapshot);
        }
        std::shared_ptr<SnapshotUuid> name;
        if (result == ECode::Success) {
            result = SnapshotUuid::GenerateRandom(name);
        }
        std::shared_ptr<DiskPath> aside;
        if (result == ECode::Success) {
            // The random id serves only to give the old running point a free name in the same
            // folder.
            result = NameLink(*disk, *name, aside);
        }
        if (result != ECode::Success) {
            return result;
        }
        // The old running point is kept until there is a new one.
        DiskLibError error = DiskLib_Rename(disk->CValue(), aside->CValue(), nullptr);
        if (!DiskLibOk(error)) {
            return DiskFailure(error, "DiskLib_Rename", disk->Value());
        }
        // The new running point takes over the disk's path, so whoever knows the disk by its path
        // needn't be told.
        result = CreateChildDisk(snapshot, disk, CREATE_FILTER_KIND7);
        if (result != ECode::Success) {
            // Puts the old running point back. If that fails too, the warning is the one place
            // that tells both names; the caller gets the error from making the child.
            error = DiskLib_Rename(aside->CValue(), disk->CValue(), nullptr);
            if (!DiskLibOk(error)) {
                Warning("HRBLIB-DiskLibSnapshotProvider: The disk '%s' is now called '%s': %s\n",
                        disk->CValue(), aside->CValue(), DiskLib_Err2String(error));
            }
            return result;
        }
        // The old running point goes first, then the newer snapshots from the top down, so none is
        // deleted while a link stands on it. With index 2 these are positions 0 and 1. A failure
        // is returned although the disk already stands on the snapshot.
        result = DeleteLink(aside->Value());
        for (size_t i = 0; i < chain.index && result == ECode::Success; i++) {
            result = DeleteLink(chain.below[i]->path);
        }
        return result;
    }

    ECode ResurfaceSnapshot(const std::shared_ptr<DiskPath>& disk, const std::string& id,
                            const std::shared_ptr<DiskPath>& newDisk, bool linkedClone,
                            const std::string& policy, const std::string& provisioning,
                            const DiskCrypto& crypto, DiskLibProgressFunc progress,
                            void* progressData) const override {
        SNAPSHOT_LOG("Resurfacing snapshot for currDiskPath: %s", disk->CValue());
        Chain chain = {disk, {}};
        // Find is enough, as the snapshot is just read: one that belongs to another disk's links
        // may be copied too.
        ECode result = chain.Find(*this, id, ECode::InvalidArgument);
        if (result != ECode::Success) {
            return result;
        }
        if (linkedClone) {
            std::shared_ptr<DiskPath> snapshot;
            result = DiskPath::Create(chain.SnapshotPath(), snapshot);
            // A linked clone is a child of the snapshot with an identity of its own. Policy,
            // provisioning and crypto matter only for the full copy below.
            return result == ECode::Success
                       ? CreateChildDisk(snapshot, newDisk, CREATE_NEW_IDENTITY)
                       : result;
        }
        OwnedDisk base;
        OwnedDiskLibInfo info;
        // The last link is the base, whose allocation the copy takes over unless `provisioning`
        // names another.
        result = OpenDisk(chain.below.back()->path, OPEN_NOIO, base, &info);
        if (result != ECode::Success) {
            return result;
        }
        CopyRequest request = {.crypto = crypto, .policy = policy};
        request.allocation = DiskLib_FileAllocTypeToAllocType(info->fileAllocType);
        if (!provisioning.empty()) {
            result = Util::UpdateAllocType(provisioning, request.allocation);
        }
        // Closed before the snapshot is opened with its parents, as the base is one of them and
        // gets locked there.
        base.reset();
        OwnedDisk source;
        if (result == ECode::Success) {
            // Opened at the snapshot, so what was written above it isn't part of the copy.
            result = OpenDisk(chain.SnapshotPath(), OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK, source);
        }
        if (result == ECode::Success) {
            result = Util::CopyDisk(source.get(), newDisk, request, progress, progressData);
        }
        // Changes the new disk after the copy is complete; the source isn't touched.
        return result == ECode::Success && crypto.type == DiskCrypto::kShallowRecrypt
                   ? Util::ShallowRecryptDisk(newDisk, crypto)
                   : result;
    }

    ECode PrepareSnapshotDelete(const std::shared_ptr<DiskPath>& disk, const std::string& id,
                                const HrbPrepareSnapRevertHandlerCommon& handler) const override {
        SNAPSHOT_LOG("Preparing to delete snapshotID: %s for diskPath: %s", id.c_str(),
                     disk->CValue());
        Chain chain = {disk, {}};
        ECode result = chain.Find(*this, id, ECode::NotFound);
        // A missing snapshot goes on for one step, so the handler learns the id in this case too,
        // before NotFound is returned.
        if (result != ECode::Success && result != ECode::NotFound) {
            return result;
        }
        handler.SetSnapshotDetails(idKey, id);
        if (result != ECode::Success) {
            return result;
        }
        const DiskSnapshot& snapshot = *chain.below[chain.index];
        handler.SetSnapshotDetails("path", snapshot.path);
        handler.SetSnapshotDetails(createTimeKey, snapshot.createTimeText);
        handler.SetSnapshotDetails(descriptionKey, snapshot.description);
        std::shared_ptr<DiskPath> path;
        result = DiskPath::Create(snapshot.path, path);
        // Last, because the disk doesn't know the snapshot any more once its keys are gone, and
        // the handler must have the details by then. The link and its data remain.
        return result == ECode::Success ? RemoveHRBSnapshotDDBEntries(path) : result;
    }

    ECode RestampSnapshotInfo(const std::shared_ptr<DiskPath>& disk,
                              const Snapshots& snapshots) const override {
        SNAPSHOT_LOG("Restamping snapshot info for diskPath: %s", disk->CValue());
        if (snapshots.empty()) {
            return ECode::Success;
        }
        Snapshots own;
        ECode result = GetSnapshotInfo(disk, own);
        // Entries are matched by position, so both lists must have the same length; only that is
        // compared, not the ids.
        if (result == ECode::Success && own.size() != snapshots.size()) {
            return Refuse("Disk and snapshotStamp doesn't have same snapshot chain ",
                          "diskPath->Value()", disk->Value());
        }
        for (size_t i = 0; i < own.size() && result == ECode::Success; i++) {
            // An entry without an id belongs to a link that is no snapshot. It holds its place in
            // the order, and its link is left alone.
            if (snapshots[i]->id != nullptr) {
                result = WriteDiskKeys(own[i]->path, KeysOf(*snapshots[i]));
            }
        }
        return result;
    }

private:
    // Those that somebody reads couldn't be deleted, and nobody would know them any more.
    static ECode CheckNewerSnapshots(const Chain& chain) {
        // Covers the links that a revert would delete: with index 2, positions 0 and 1. The
        // running point and the snapshot aren't tried.
        for (size_t i = 0; i < chain.index; i++) {
            const std::string& path = chain.below[i]->path;
            DiskLibHandle handle = nullptr;
            const DiskLibError error =
                DiskLib_Open(path.c_str(), OPEN_LOCK | OPEN_NO_LOCK_RETRY, nullptr, &handle);
            // Gives the lock back at the end of each turn; an empty handle isn't closed.
            const OwnedDisk disk(handle);
            // Only a lock that somebody else holds stops the revert. Other failures to open are
            // passed over here.
            if (error == DiskLib_MakeErrorFromFileIO(FILEIO_LOCK_FAILED)) {
                return DiskFailure(error, "DiskLib_Open", path);
            }
        }
        return ECode::Success;
    }

    // The running point gets the snapshot's contents and stays itself.
    static ECode RevertNative(const Chain& chain) {
        const std::string& disk = chain.disk->Value();
        const std::string& snapshot = chain.SnapshotPath();
        DiskKeys before;
        // Kept because the reparent below changes what the running point names as its parent.
        ECode result = ReadKeys(disk, "nativeParent", before);
        // With index 0 the running point already stands on the snapshot, and only its contents
        // have to go back.
        if (result == ECode::Success && chain.index != 0) {
            const DiskLibError error =
                DiskLib_Reparent(disk.c_str(), snapshot.c_str(), nullptr, false);
            result = DiskLibOk(error) ? result : DiskFailure(error, "DiskLib_Reparent", disk);
        }
        OwnedDisk source, child;
        if (result == ECode::Success) {
            result = OpenDisk(snapshot, OPEN_LOCK, source);
        }
        if (result == ECode::Success) {
            result = OpenDisk(disk, OPEN_LOCK, child);
        }
        if (result == ECode::Success) {
            const DiskLibError error =
                DiskLib_RevertChild(child.get(), source.get(), nullptr, nullptr, 0);
            result = DiskLibOk(error) ? result : DiskFailure(error, "DiskLib_RevertChild", disk);
        }
        // Both are closed before descriptors are written and links deleted, so their locks aren't
        // in the way.
        child.reset();
        source.reset();
        if (result != ECode::Success && chain.index != 0) {  // the newer snapshots are still there
            const KeepPendingError keep;
            WriteDiskKeys(disk, before);
        }
        // Reached with success only after the contents are back, so the newer snapshots are there
        // for as long as the step may have to be undone.
        for (size_t i = 0; i < chain.index && result == ECode::Success; i++) {
            result = DeleteLink(chain.below[i]->path);
        }
        return result;
    }

    // The link above has all its data: it only stops naming the snapshot.
    ECode DeleteNative(const Chain& chain) const {
        const std::string& child = chain.Link(chain.index);
        const std::string& snapshot = chain.SnapshotPath();
        DiskKeys before, identity;
        // What the child says about its parent now, to be written back if the snapshot can't be
        // deleted.
        ECode result = ReadKeys(child, "nativeParent", before);
        if (result == ECode::Success) {
            result = ReadKeys(snapshot, "hrb.", identity);
        }
        DiskKeys own;
        if (result == ECode::Success) {
            result = ReadKeys(child, "hrb.", own);
        }
        // The base of a disk has its identity, and may be the snapshot.
        std::erase_if(identity, [&](const auto& entry) {
            return entry.first.starts_with(keyPrefix) || own.contains(entry.first);
        });
        if (result == ECode::Success && !identity.empty()) {
            // Written before the child lets go of the snapshot, so the chain isn't without the
            // identity at any step.
            result = WriteDiskKeys(child, identity);
        }
        std::shared_ptr<DiskPath> path;
        if (result == ECode::Success) {
            result = DiskPath::Create(snapshot, path);
        }
        OldLink old(mDatastore, path);
        if (result == ECode::Success) {
            result = old.Begin();
        }
        if (result != ECode::Success) {
            return result;
        }
        // The last position has nothing below it: index 2 of three links. The child then becomes a
        // base itself; otherwise it is pointed to the link under the snapshot.
        const bool isBase = chain.index + 1 == chain.below.size();
        const DiskLibError error =
            isBase ? DiskLib_RemoveNativeParent(child.c_str(), nullptr)
                   : DiskLib_Reparent(child.c_str(), chain.below[chain.index + 1]->path.c_str(),
                                      nullptr, false);
        if (!DiskLibOk(error)) {
            return DiskFailure(error, isBase ? "DiskLib_RemoveNativeParent" : "DiskLib_Reparent",
                               child);
        }
        result = old.End(DeleteLink(snapshot));
        if (result != ECode::Success) {  // it stays for another try
            const KeepPendingError keep;
            // Makes the child name the snapshot again. Identity keys that were copied stay, and a
            // second try finds them as the child's own.
            WriteDiskKeys(child, before);
        }
        return result;
    }

    // Folds the link above the snapshot into it. The disk is whole afterwards in any case.
    static ECode Combine(const Chain& chain) {
        SNAPSHOT_LOG("Sync-combining: offsetFromRunningPoint %zu", chain.index);
        OwnedDisk disk;
        const ECode result = OpenAll(chain, disk);
        if (result != ECode::Success) {
            return result;
        }
        // Combines two links, counted from the running point: with index 1 these are offsets 1 and
        // 2, the link above the snapshot and the snapshot.
        DiskLibError error = DiskLib_SyncCombine(disk.get(), static_cast<uint32_t>(chain.index), 2,
                                                 nullptr, nullptr);
        if (!DiskLibOk(error)) {
            return DiskFailure(error, "DiskLib_SyncCombine", chain.disk->Value());
        }
        // Closed by hand, as OwnedDisk would drop the error, and a failure here means that the
        // combine isn't complete.
        error = DiskLib_Close(disk.release());  // writes what belongs to the data
        // Tried even if the close failed, since the snapshot's data has changed already: the child
        // must accept its parent with the new content ID. The error of the close comes first.
        const ECode reparented = Reparent(chain.Link(chain.index), chain.SnapshotPath(), true);
        return DiskLibOk(error) ? reparented
                                : DiskFailure(error, "DiskLib_Close", chain.disk->Value());
    }

    const std::shared_ptr<DatastorePath> mDatastore;
};

}  // namespace

// The same disk folder and id give the same path each time, which lets a caller know a link's name
// before it is made.
ECode NameLink(const DiskPath& disk, const SnapshotUuid& uuid, std::shared_ptr<DiskPath>& link) {
    std::string directory;
    disk.GetDirectoryName(directory);
    return DiskPath::Create(directory + "/" + uuid.AsHexString() + DiskPath::kExtension, link);
}

void RemoveSnapshot(const std::shared_ptr<DiskPath>& disk, const std::shared_ptr<DiskPath>& child) {
    const KeepPendingError keep;
    // Both calls run in this order before the loop starts, so the keys are removed even if the
    // child can't be deleted. Failures are logged, and the caller's pending error is kept.
    for (const ECode result : {DeleteLink(child->Value()), RemoveHRBSnapshotDDBEntries(disk)}) {
        if (result != ECode::Success) {
            tse::LogAndHandleError(result);
        }
    }
}

// Makes a new provider for each call, so callers share no state through it.
std::shared_ptr<IDiskSnapshotProvider> DiskSnapshotProviderFactory::GetProvider(
    const std::shared_ptr<DatastorePath>& datastore) {
    return std::make_shared<DiskLibSnapshotProvider>(datastore);
}

}  // namespace HrbLib
