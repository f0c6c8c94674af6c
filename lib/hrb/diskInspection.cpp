#include <algorithm>

#include "base/owned.h"
#include "disk/diskChainInt.h"
#include "hrb/diskInspectionInt.h"
#include "platform/log.h"

namespace HrbLib {

namespace {

constexpr char uuidKey[] = "hrb.uuid";

// Empty for a base.
ECode ParentOf(const std::string& path, const char* hint, const char* nativeHint,
               std::shared_ptr<DiskPath>& parent) {
    parent.reset();
    if (hint == nullptr || *hint == '\0') {
        hint = nativeHint;
    }
    if (hint == nullptr || *hint == '\0') {
        return ECode::Success;
    }
    char* full = nullptr;
    const DiskLibError error = DiskLib_GetParentFullPath(path.c_str(), hint, &full);
    const Owned<char> owned(full);
    if (error != DISKLIB_SUCCESS) {
        DiskFailure(error, "DiskLib_GetParentFullPath", path);
        return tse::Modified(ECode::Disk, ECode::Disk);
    }
    if (full != nullptr && DiskPath::Validate(full)) {  // else the chain goes on where no disk lies
        return DiskPath::Create(full, parent);
    }
    return ECode::Success;
}

}  // namespace

ECode DiskFailure(DiskLibError error, const char* function, const std::string& path) {
    const DiskLibError code = DiskLibErrorCode(error);
    const ECode result = code == DISKLIB_FILENOTFOUND ? ECode::NotFound
                         : code == DISKLIB_OPENPARENT ? ECode::ParentUnavailable
                                                      : ECode::Disk;
    tse::SetError(result, DiskLib_Err2String(error));
    tse::gErr->message << ": api = " << function << ", path = " << path;
    return result;
}

ECode OpenDisk(const std::string& path, DiskLibOpenFlags flags, OwnedDisk& disk,
               OwnedDiskLibInfo* info) {
    disk.reset();
    DiskLibHandle handle = nullptr;
    DiskLibInfo* record = nullptr;
    const DiskLibError error =
        info != nullptr ? DiskLib_OpenWithInfo(path.c_str(), flags, nullptr, &handle, &record)
                        : DiskLib_Open(path.c_str(), flags, nullptr, &handle);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, info != nullptr ? "DiskLib_OpenWithInfo" : "DiskLib_Open", path);
    }
    disk.reset(handle);
    if (info != nullptr) {
        info->reset(record);
    }
    return ECode::Success;
}

ECode ReadDiskKey(DiskLibHandle disk, const char* key, std::string& value, bool& found) {
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(disk, key, &text);
    const Owned<char> owned(text);
    found = text != nullptr;
    value = found ? text : "";
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_DBGet", key);
}

ECode ReadDiskUuid(DiskLibHandle disk, std::shared_ptr<DiskUuid>& uuid, bool& isVoid) {
    uuid.reset();
    std::string text;
    bool found = false;
    const ECode result = ReadDiskKey(disk, uuidKey, text, found);
    isVoid = found && DiskUuid::IsVoid(text.c_str());
    return result != ECode::Success || !found || isVoid ? result
                                                        : DiskUuid::FromString(text.c_str(), uuid);
}

ECode ReadParent(DiskLibHandle disk, const std::string& path, std::shared_ptr<DiskPath>& parent) {
    ChainInfo* record = nullptr;
    const DiskLibError error = DiskChainGetInfo(disk->chain, &record);
    const OwnedChainInfo chain(record);
    if (!DiskLibOk(error)) {
        return DiskFailure(error, "DiskLib_GetInfo", path);
    }
    const DiskLinkInfo& link = *chain->links.front();
    return ParentOf(path, link.parentFileNameHint, link.nativeParentHint, parent);
}

ECode WriteDiskKeys(const std::string& link, const DiskKeys& keys) {
    OwnedDisk disk;
    const ECode result = OpenDisk(link, OPEN_INFO_ONLY, disk);
    if (result != ECode::Success) {
        return result;
    }
    std::vector<DiskLibDBEntry> entries;
    for (const auto& [key, value] : keys) {
        Log("HRBLIB-DiskImpl:HRB ddb entries Key: %s Value: %s on Path: %s\n", key.c_str(),
            value.c_str(), link.c_str());
        entries.push_back({key.c_str(), value.c_str()});
    }
    const DiskLibError error =
        DiskLib_DBEntriesSet(disk.get(), entries.data(), static_cast<uint32_t>(entries.size()));
    return DiskLibOk(error) ? ECode::Success : DiskFailure(error, "DiskLib_DBEntriesSet", link);
}

ECode DiskLink::Open(const std::shared_ptr<DiskPath>& descriptor) {
    path = descriptor;
    const ECode result = OpenDisk(path->Value(), OPEN_INFO_ONLY, disk, &info);
    return result == ECode::Success
               ? ParentOf(path->Value(), info->parentFileNameHint, info->nativeParentHint, parent)
               : result;
}

ECode DiskLink::RemoveKeys(const std::string& prefix) const {
    const Owned<char*> all(DiskLib_DBEnum(disk.get()));
    std::vector<Owned<char>> owned;
    std::vector<const char*> keys;
    for (char** key = all.get(); key != nullptr && *key != nullptr; key++) {
        owned.emplace_back(*key);
        if (std::string_view(*key).starts_with(prefix)) {
            keys.push_back(*key);
        }
    }
    if (keys.empty()) {
        return ECode::Success;
    }
    const DiskLibError error =
        DiskLib_DBEntriesRemove(disk.get(), keys.data(), static_cast<uint32_t>(keys.size()));
    return DiskLibOk(error) ? ECode::Success
                            : DiskFailure(error, "DiskLib_DBEntriesRemove", path->Value());
}

ECode WalkDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    const std::function<ECode(const DiskLink&)>& visit) {
    links.clear();
    for (std::shared_ptr<DiskPath> next = path; next != nullptr;) {
        if (std::ranges::find(links, next->Value()) != links.end()) {
            tse::SetError(ECode::Disk, "The links of the disk form a ring");
            tse::gErr->message << ": path = " << path->Value();
            return ECode::Disk;
        }
        links.push_back(next->Value());
        DiskLink link;
        ECode result = link.Open(next);
        if (result == ECode::Success) {
            result = visit(link);
        }
        if (result != ECode::Success) {
            return result;
        }
        next = link.parent;
    }
    return ECode::Success;
}

ECode ReadDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    std::shared_ptr<DiskUuid>& uuid) {
    uuid.reset();
    bool hasIdentity = false;
    return WalkDiskChain(path, links, [&](const DiskLink& link) {
        if (hasIdentity) {
            return ECode::Success;
        }
        bool isVoid = false;
        const ECode result = ReadDiskUuid(link.disk.get(), uuid, isVoid);
        hasIdentity = uuid != nullptr || isVoid;
        return result;
    });
}

ECode FindOwnLinks(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                   std::string& identity) {
    identity.clear();
    size_t own = 0;
    bool ended = false;  // what follows is another disk's
    ECode result = WalkDiskChain(path, links, [&](const DiskLink& link) {
        std::string text;
        bool found = false;
        const ECode read =
            ended ? ECode::Success : ReadDiskKey(link.disk.get(), uuidKey, text, found);
        if (read != ECode::Success || ended) {
            return read;
        }
        // The lowest link has the identity. Of a disk that the storage took snapshots of, all have.
        if (found && identity.empty()) {
            identity = text;
            own = links.size();
            ended = DiskUuid::IsVoid(text.c_str());
        } else if (identity.empty() || (found && text == identity)) {
            own = links.size();
        } else {
            ended = found;
        }
        return read;
    });
    if (ended && result != ECode::Success) {
        tse::IgnoreError();
        result = ECode::Success;
    }
    links.resize(own);
    return result;
}

}  // namespace HrbLib
