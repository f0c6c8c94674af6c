/*
 * Writes the keys that give a disk its identity, name, creation time, control flags and running
 * point into the descriptors of its links. Labels and flags go as one map through a handle's Set,
 * which picks the links; a rename and the stamp of the running point walk the chain themselves and
 * write to the links directly. Whether the storage made the disk as a snapshot has to be known
 * before Set is called, as that decides between the base and all links. Change tracking is
 * switched last, on the opened disk.
 */
#include "hrb/diskKeys.h"

#include <algorithm>

#include "base/hostType.h"
#include "companion/diskLibBlockTrack.h"
#include "hrb/diskUtilInt.h"
#include "system/featureState.h"

namespace HrbLib {

namespace {

constexpr char nameKey[] = "hrb.name";
constexpr char runningPointKey[] = "hrb.running.point";
constexpr char controlFlagsKey[] = "hrb.controlFlags";

// A descriptor keeps texts in one line.
std::string OneLine(std::string text) {
    // A line break would end the entry in the descriptor. Each character is replaced by itself, so
    // "a\r\nb" gets two blanks and keeps its length.
    std::ranges::replace(text, '\n', ' ');
    std::ranges::replace(text, '\r', ' ');
    return text;
}

}  // namespace

ECode OfflineDiskDDBHandle::Set(const std::map<std::string, std::string>& entries, bool chain,
                                bool nativeChild) {
    if (entries.empty()) {
        Log("HRBLIB-DiskImpl:No HRB DDB entries to be set on path: %s\n", mDisk->CValue());
        return ECode::Success;
    }
    // Without `chain` this is the whole list: the disk's own link and nothing below it.
    std::vector<std::string> links = {mDisk->Value()};
    ECode result = ECode::Success;
    if (chain) {
        // The visitor does nothing, as the walk is needed just for the list of links.
        result = WalkDiskChain(mDisk, links, [](const DiskLink&) { return ECode::Success; });
        if (!nativeChild) {
            // The walk ends at the base, so the last link is the one to keep: of c, b, a there
            // remains a. After a failed walk that is the link that failed, but then the loop below
            // writes nothing.
            links.erase(links.begin(), links.end() - 1);
        }
    }
    // Stops at the first failure; links that were written before it keep the new entries.
    for (size_t i = 0; i < links.size() && result == ECode::Success; i++) {
        result = WriteDiskKeys(links[i], entries);
    }
    return result;
}

ECode Util::LabelDisk(IDiskDDBHandle& keys, const std::shared_ptr<DiskUuid>& uuid,
                      const std::shared_ptr<DiskPath>& runningPoint,
                      const std::shared_ptr<ObjectName>& name, int64_t createTime,
                      int32_t controlFlags, bool chain, bool nativeChild) {
    if (uuid == nullptr) {
        return Refuse("Disk Uuid is nullptr");
    }
    if (name == nullptr) {
        return Refuse("Disk Name is nullptr");
    }
    DiskKeys entries = {{"hrb.uuid", uuid->AsString()}, {nameKey, OneLine(name->Value())}};
    // With this feature the running point is a required part of the label, so a missing path is
    // refused before anything is written.
    if (FeatureState_IsOn(FEATURE_CATALOG_RECONCILE)) {
        if (runningPoint == nullptr) {
            return Refuse("Disk Path is nullptr");
        }
        entries[runningPointKey] = runningPoint->Value();
    }
    // Negative flags mean that the key is left out; 0 is a value and is written.
    if (controlFlags >= 0) {
        entries[controlFlagsKey] = std::to_string(controlFlags);
    }
    // `kNow` stands for the time of the call; another value is written as given, so a disk can
    // keep an older creation time.
    if (createTime == kNow) {
        Hostinfo_GetTimeOfDay(&createTime);
    }
    entries["hrb.createTime"] = std::to_string(createTime);
    const ECode result = keys.Set(entries, chain, nativeChild);
    if (result != ECode::Success) {
        tse::AddErrorContext("Failed to set HRB DDB");
    }
    return result;
}

ECode Util::LabelWholeDisk(const std::shared_ptr<DiskPath>& disk,
                           const std::shared_ptr<DiskUuid>& uuid,
                           const std::shared_ptr<ObjectName>& name, int64_t createTime,
                           int32_t controlFlags) {
    bool isNative = false;
    OfflineDiskDDBHandle keys(disk);
    // Asked first, because the answer tells LabelDisk which links get the keys. The disk's own
    // path serves as the running point.
    const ECode result = IsNativeChild(disk, isNative);
    return result == ECode::Success
               ? LabelDisk(keys, uuid, disk, name, createTime, controlFlags, true, isNative)
               : result;
}

ECode Util::RenameDisk(const std::shared_ptr<DiskPath>& disk,
                       const std::shared_ptr<ObjectName>& name) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    if (name == nullptr) {
        return Refuse("DiskName is nullptr");
    }
    std::shared_ptr<DiskInfo> info;
    ECode result = GetDiskInfo(disk, DiskInfo::kName, info);
    if (result != ECode::Success) {
        return result;
    }
    const std::string text = OneLine(name->Value());
    // Compared after the line breaks are gone, in the form that would be stored; otherwise a name
    // with a line break would be written again each time.
    if (info->name->Value() == text) {
        HRB_LOG("Name is not changed. Disk name: %s", text.c_str());
        return ECode::Success;
    }
    // A link with a name of its own would bring the old one back.
    std::vector<std::string> links;
    std::vector<std::string> named;
    // Collects the links to be written: those with a name of their own, and the base in any case.
    // If c and a have one in the chain c, b, a, the list is c, a, and b goes on without.
    result = WalkDiskChain(disk, links, [&](const DiskLink& link) {
        std::string own;
        bool found = false;
        const ECode read = ReadDiskKey(link.disk.get(), nameKey, own, found);
        if (found || link.parent == nullptr) {
            named.push_back(link.path->Value());
        }
        return read;
    });
    // From the base upwards, so a failure leaves the old name in the upper links. The test comes
    // before the decrement: two links give 1, then 0, and the unsigned index doesn't wrap inside
    // the loop.
    for (size_t i = named.size(); i-- > 0 && result == ECode::Success;) {
        result = WriteDiskKeys(named[i], {{nameKey, text}});
    }
    return result;
}

ECode Util::StampRunningPointOnDiskPath(const std::shared_ptr<DiskPath>& disk) {
    if (disk == nullptr) {
        return Refuse("DiskPath is nullptr");
    }
    std::vector<std::string> links;
    const ECode result = WalkDiskChain(disk, links, [](const DiskLink&) { return ECode::Success; });
    if (result != ECode::Success) {
        return result;
    }
    // The last link is the base, which is the disk itself if it has just one link.
    HRB_LOG("Stamping Running-pt: %s on BaseDisk: %s", disk->CValue(), links.back().c_str());
    return WriteDiskKeys(links.back(), {{runningPointKey, disk->Value()}});
}

ECode Util::UpdateDiskControlBits(IDiskDDBHandle& keys, const std::shared_ptr<DiskPath>& disk,
                                  int32_t mask, bool changeTracking, bool set) {
    std::shared_ptr<DiskInfo> info;
    ECode result = GetDiskInfo(disk, DiskInfo::kControlFlags, info);
    if (result != ECode::Success) {
        return result;
    }
    const int32_t before = info->controlFlags;
    // With flags 5, setting mask 2 gives 7 and clearing mask 4 gives 1; bits outside the mask
    // stay.
    const int32_t after = set ? before | mask : before & ~mask;
    HRB_LOG("Updating controlFlags = %d for diskpath %s", after, disk->CValue());
    // Unchanged flags save the write, but change tracking is still brought in line below.
    if (after != before) {
        bool isNative = false;
        result = IsNativeChild(disk, isNative);
        if (result != ECode::Success) {
            return result;
        }
        result = keys.Set({{controlFlagsKey, std::to_string(after)}}, true, isNative);
        if (result != ECode::Success) {
            tse::AddErrorContext("Failed to update control flags");
            return result;
        }
    }
    if (!changeTracking) {
        return ECode::Success;
    }
    OwnedDisk open;
    result = OpenDisk(disk->Value(), OPEN_PARENT | OPEN_LOCK, open);
    // A failed open returns before the empty handle is asked. If tracking is already as wanted,
    // `result` is Success and there is nothing to do.
    if (result != ECode::Success || DiskLib_BlockTrackIsActive(open.get()) == set) {
        return result;
    }
    // The flags are written by now and stay so if this fails.
    const DiskLibError error = set ? DiskLib_BlockTrackActivate(open.get(), 0, true, 0)
                                   : DiskLib_BlockTrackDeactivate(open.get());
    return DiskLibOk(error)
               ? ECode::Success
               : DiskFailure(error,
                             set ? "DiskLib_BlockTrackActivate" : "DiskLib_BlockTrackDeactivate",
                             disk->Value());
}

}  // namespace HrbLib
