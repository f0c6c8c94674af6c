/*
 * Enters disk links in the catalog as tentative records and clears away the files of drafts. A
 * draft's identity is worked out from its file name, so the name of a link is enough to find the
 * record again, while an old link gets a random identity. A mark in the leading bytes tells these
 * identities from others. Begin adds the record, and Remove does nothing unless that succeeded.
 */
#include <algorithm>
#include <cstring>

#include "base/hexDigit.h"
#include "base/owned.h"
#include "hrb/diskUtilInt.h"
#include "hrb/draftsInt.h"
#include "io/file.h"

namespace HrbLib {

namespace {

// How their identities begin.
constexpr char mark[] = "a draft:";
constexpr char oldMark[] = "old link";
// Both marks have eight characters, so one length serves both and leaves eight of the 16 bytes to
// tell records apart.
constexpr size_t markLength = sizeof mark - 1;
constexpr size_t nameLength = 32;

// The identity for the draft of which this could be a link. Empty when the library doesn't give
// such names.
std::shared_ptr<DiskUuid> DraftOf(const std::string& link) {
    const std::string name = link.substr(link.rfind('/') + 1);
    // A dot or an underscore must follow the 32 digits, so X.ext and X_1.ext lead to the same
    // draft.
    if (name.size() <= nameLength || strchr("._", name[nameLength]) == nullptr) {
        return nullptr;
    }
    UUID uuid;
    for (size_t i = 0; i < sizeof uuid.bytes; i++) {
        const int64_t byte = HexNumber(&name[2 * i], 2);
        if (byte < 0) {
            return nullptr;
        }
        uuid.bytes[i] = static_cast<uint8_t>(byte);
    }
    // Only the digits from the 17th on count: 0123456789abcdef0011223344556677 keeps just 00 11 22
    // 33 44 55 66 77.
    memcpy(uuid.bytes, mark, markLength);
    return DiskUuid::Create(uuid);
}

bool HasMark(const DiskUuid& uuid, const char* text) {
    return memcmp(uuid.AsCatalogKey().Uuid().bytes, text, markLength) == 0;
}

// The files there whose names begin so.
std::vector<std::string> ListFiles(const std::string& folder, const std::string& start) {
    char** names = nullptr;
    const int count = File_ListDirectory(folder.c_str(), &names);
    const Owned<char*> array(names);
    std::vector<std::string> files;
    for (int i = 0; i < count; i++) {
        const Owned<char> name(names[i]);
        if (std::string_view(name.get()).starts_with(start)) {
            files.push_back(folder + name.get());
        }
    }
    return files;
}

}  // namespace

ECode LinkRecord::Add(const std::shared_ptr<DiskUuid>& uuid) {
    uint64_t pts = 0;
    const ECode result =
        gCatalog->Add(mDatastore, uuid, mLink, StorageData::kTentativeExistence, pts);
    // Set only after success, so that Remove never touches a record this object didn't add.
    if (result == ECode::Success) {
        mUuid = uuid;
        mMark.emplace(mDatastore, uuid);
    }
    return result;
}

ECode LinkRecord::Remove() {
    if (!mMark.has_value()) {
        return ECode::Success;
    }
    uint64_t pts = 0;
    const ECode result = gCatalog->Remove(mDatastore, mUuid, pts);
    if (result == ECode::Success) {
        mMark.reset();
    }
    return result;
}

ECode Draft::Begin() {
    return Add(DraftOf(mLink->Value()));
}

ECode OldLink::Begin() {
    if (mDatastore == nullptr) {
        return ECode::Success;
    }
    std::shared_ptr<DiskUuid> random;
    const ECode result = DiskUuid::GenerateRandom(random);
    if (result != ECode::Success) {
        return result;
    }
    UUID uuid = random->AsCatalogKey().Uuid();
    memcpy(uuid.bytes, oldMark, markLength);
    return Add(DiskUuid::Create(uuid));
}

ECode OldLink::End(ECode deleted) {
    ECode taken = ECode::Success;
    {
        const KeepPendingError keep;
        taken = TakeBack();
    }
    // The deletion's result counts only if the link was there and TakeBack succeeded. Otherwise
    // the answer is Success, even after a failed deletion, and the pending error that was kept
    // above is dropped to match.
    if (deleted != ECode::NotFound && taken == ECode::Success) {
        return deleted;
    }
    tse::IgnoreError();
    return ECode::Success;
}

bool IsDraft(const DiskUuid& uuid) {
    return HasMark(uuid, mark) || IsOldLink(uuid);
}

bool IsOldLink(const DiskUuid& uuid) {
    return HasMark(uuid, oldMark);
}

bool IsDraft(const std::shared_ptr<DatastorePath>& datastore, const std::string& link) {
    const std::shared_ptr<DiskUuid> draft = DraftOf(link);
    std::shared_ptr<StorageData> record;
    const bool isDraft =
        draft != nullptr && gCatalog->Get(datastore, draft, record) == ECode::Success;
    // A lookup that fails for whatever reason counts as no draft and leaves no pending error.
    tse::IgnoreError();
    return isDraft;
}

ECode NameDraftLink(const std::shared_ptr<DiskPath>& draft, size_t offset,
                    std::shared_ptr<DiskPath>& link) {
    const std::string stem = draft->Value().substr(0, draft->Value().rfind('.'));
    // The underscore keeps the name within what DraftOf accepts, so the link shares the draft's
    // identity.
    return DiskPath::Create(stem + "_" + std::to_string(offset) + DiskPath::kExtension, link);
}

ECode DeleteDraftFiles(const std::string& draft) {
    const size_t start = draft.rfind('/') + 1;
    const std::string folder = draft.substr(0, start);
    std::vector<std::string> files = ListFiles(folder, draft.substr(start, nameLength));
    // A dot sorts before an underscore, which puts X.ext ahead of X_1.ext.
    std::ranges::sort(files);  // the links from the uppermost to the base
    for (const std::string& file : files) {
        if (!file.ends_with(DiskPath::kExtension) || file.find('-', start) != std::string::npos ||
            File_GetSize(file.c_str()) == 0) {  // nothing has been written to it yet
            continue;
        }
        const ECode result = DeleteLink(file);
        // A link that is already gone is no failure. Any other error returns before the sweep
        // below, which would otherwise remove the files of links that are still there.
        if (result != ECode::Success && result != ECode::NotFound) {
            return result;
        }
    }
    // What was made before the descriptor.
    for (const std::string& file : files) {
        File_DeleteDirectoryTree(file.c_str());
        File_UnlinkIfExists(file.c_str());
    }
    return ECode::Success;
}

void DeleteRemains(const std::string& link) {
    // Other disks' files may begin like one with another kind of name.
    if (DraftOf(link) == nullptr || File_Exists(link.c_str())) {
        return;
    }
    const size_t start = link.rfind('/') + 1;
    const std::string stem = link.substr(start, link.rfind('.') - start);
    for (const std::string& file : ListFiles(link.substr(0, start), stem)) {
        // The stem must end here, so that the remains of X_10 aren't taken for those of X_1.
        if (strchr(".-", file[start + stem.size()]) != nullptr && file.ends_with("~deleted")) {
            File_UnlinkIfExists(file.c_str());
        }
    }
}

}  // namespace HrbLib
