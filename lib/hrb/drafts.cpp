#include <algorithm>
#include <cstring>

#include "base/hexDigit.h"
#include "base/owned.h"
#include "hrb/diskUtilInt.h"
#include "hrb/draftsInt.h"
#include "io/file.h"

namespace HrbLib {

namespace {

constexpr char mark[] = "a draft:";  // how their identities begin
constexpr size_t markLength = sizeof mark - 1;
constexpr size_t nameLength = 32;

// The identity for the draft of which this could be a link. Empty when the library doesn't give
// such names.
std::shared_ptr<DiskUuid> DraftOf(const std::string& link) {
    const std::string name = link.substr(link.rfind('/') + 1);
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
    memcpy(uuid.bytes, mark, markLength);
    return DiskUuid::Create(uuid);
}

}  // namespace

ECode Draft::Begin() {
    const std::shared_ptr<DiskUuid> uuid = DraftOf(mDisk->Value());
    uint64_t pts = 0;
    const ECode result =
        gCatalog->Add(mDatastore, uuid, mDisk, StorageData::kTentativeExistence, pts);
    if (result == ECode::Success) {
        mMark.emplace(mDatastore, uuid);
    }
    return result;
}

ECode Draft::Finish() {
    if (!mMark.has_value()) {
        return ECode::Success;
    }
    uint64_t pts = 0;
    const ECode result = gCatalog->Remove(mDatastore, DraftOf(mDisk->Value()), pts);
    if (result == ECode::Success) {
        mMark.reset();
    }
    return result;
}

bool IsDraft(const DiskUuid& uuid) {
    return memcmp(uuid.AsCatalogKey().Uuid().bytes, mark, markLength) == 0;
}

bool IsDraft(const std::shared_ptr<DatastorePath>& datastore, const std::string& link) {
    const std::shared_ptr<DiskUuid> draft = DraftOf(link);
    std::shared_ptr<StorageData> record;
    const bool isDraft =
        draft != nullptr && gCatalog->Get(datastore, draft, record) == ECode::Success;
    tse::IgnoreError();
    return isDraft;
}

ECode NameDraftLink(const std::shared_ptr<DiskPath>& draft, size_t offset,
                    std::shared_ptr<DiskPath>& link) {
    const std::string stem = draft->Value().substr(0, draft->Value().rfind('.'));
    return DiskPath::Create(stem + "_" + std::to_string(offset) + DiskPath::kExtension, link);
}

ECode DeleteDraftFiles(const std::string& draft) {
    const size_t start = draft.rfind('/') + 1;
    const std::string folder = draft.substr(0, start);
    const std::string stem = draft.substr(start, nameLength);
    char** names = nullptr;
    const int count = File_ListDirectory(folder.c_str(), &names);
    const Owned<char*> array(names);
    std::vector<std::string> files;
    for (int i = 0; i < count; i++) {
        const Owned<char> name(names[i]);
        if (std::string_view(name.get()).starts_with(stem)) {
            files.push_back(folder + name.get());
        }
    }
    std::ranges::sort(files);  // the links from the uppermost to the base
    for (const std::string& file : files) {
        if (!file.ends_with(DiskPath::kExtension) || file.find('-', start) != std::string::npos ||
            File_GetSize(file.c_str()) == 0) {  // nothing has been written to it yet
            continue;
        }
        const ECode result = DeleteLink(file);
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

}  // namespace HrbLib
