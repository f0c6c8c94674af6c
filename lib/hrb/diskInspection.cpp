#include <algorithm>

#include "base/owned.h"
#include "disk/diskLibInfoInt.h"
#include "hrb/diskInspectionInt.h"

namespace HrbLib {

namespace {

constexpr char uuidKey[] = "hrb.uuid";

// Empty for a base.
ECode ParentOf(const std::string& path, const DiskLibInfo& info,
               std::shared_ptr<DiskPath>& parent) {
    parent.reset();
    const char* hint = info.parentFileNameHint;
    if (hint == nullptr || *hint == '\0') {
        hint = info.nativeParentHint;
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
    const DiskLibError code = error & 0xFF;
    const ECode result = code == DISKLIB_FILENOTFOUND ? ECode::NotFound
                         : code == DISKLIB_OPENPARENT ? ECode::ParentUnavailable
                                                      : ECode::Disk;
    tse::SetError(result, DiskLib_Err2String(error));
    tse::gErr->message << ": api = " << function << ", path = " << path;
    return result;
}

ECode ReadDiskUuid(DiskLibHandle disk, std::shared_ptr<DiskUuid>& uuid, bool& isVoid) {
    uuid.reset();
    isVoid = false;
    char* text = nullptr;
    const DiskLibError error = DiskLib_DBGet(disk, uuidKey, &text);
    const Owned<char> owned(text);
    if (error != DISKLIB_SUCCESS) {
        return DiskFailure(error, "DiskLib_DBGet", uuidKey);
    }
    isVoid = text != nullptr && DiskUuid::IsVoid(text);
    return text == nullptr || isVoid ? ECode::Success : DiskUuid::FromString(text, uuid);
}

ECode ReadDiskChain(const std::shared_ptr<DiskPath>& path, std::vector<std::string>& links,
                    std::shared_ptr<DiskUuid>& uuid) {
    links.clear();
    uuid.reset();
    bool hasIdentity = false;
    for (std::shared_ptr<DiskPath> link = path; link != nullptr;) {
        if (std::ranges::find(links, link->Value()) != links.end()) {
            tse::SetError(ECode::Disk, "The links of the disk form a ring");
            tse::gErr->message << ": path = " << path->Value();
            return ECode::Disk;
        }
        links.push_back(link->Value());
        DiskLibHandle handle = nullptr;
        DiskLibInfo* info = nullptr;
        const DiskLibError error =
            DiskLib_OpenWithInfo(link->CValue(), OPEN_INFO_ONLY, nullptr, &handle, &info);
        if (error != DISKLIB_SUCCESS) {
            return DiskFailure(error, "DiskLib_OpenWithInfo", link->Value());
        }
        const OwnedDisk disk(handle);
        const OwnedDiskLibInfo ownedInfo(info);
        ECode result = ParentOf(links.back(), *info, link);
        if (result == ECode::Success && !hasIdentity) {
            bool isVoid = false;
            result = ReadDiskUuid(handle, uuid, isVoid);
            hasIdentity = uuid != nullptr || isVoid;
        }
        if (result != ECode::Success) {
            return result;
        }
    }
    return ECode::Success;
}

}  // namespace HrbLib
