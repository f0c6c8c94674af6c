// Storage of the catalog: its tidies.
#include <algorithm>

#include "catalog/raStorageInt.h"
#include "catalog/traceInt.h"
#include "io/file.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

constexpr int openAttempts = 10;

struct Named {
    const char* name;
    uint32_t value;
};

ECode Refuse(const char* text, Named index, Named limit) {
    tse::SetError(ECode::InvalidArgument, text);
    tse::gErr->message << ": " << index.name << " = " << index.value << ", " << limit.name << " = "
                       << limit.value;
    return ECode::InvalidArgument;
}

}  // namespace

uint32_t ExtractTidyIndex(const std::string& name) {
    constexpr std::string_view end = ".dat";
    return name.ends_with(end) ? DecimalOf({name.data(), name.size() - end.size()}) : 0;
}

std::string RAStorage::TidyPath(uint32_t index) const {
    return Folder("tidy/v") + std::to_string(tidyVersion) + "/" + std::to_string(index) + ".dat";
}

uint32_t RAStorage::TidyIndex() {
    const std::shared_lock lock(mTidyMutex);
    return mTidyIndex;
}

ECode RAStorage::GetTidy(std::shared_ptr<const Tidy>& tidy) {
    std::shared_lock<std::shared_mutex> lock;
    return View(Freshness::AsItIs, lock, tidy);
}

// A host that is about to delete a tidy locks it for a moment.
ECode RAStorage::OpenTidy(uint32_t index, std::shared_ptr<const Tidy>& tidy) {
    for (int attempt = 0;; attempt++) {
        const std::string path = TidyPath(index);
        const ECode result = Tidy::Open(*mFs, path, tidy);
        if (result == ECode::Success && tidy->Index() != index) {
            tse::SetError(ECode::InvalidData, "The tidy's header is damaged");
            tse::gErr->message << ": path = " << path;
            return ECode::InvalidData;
        }
        if (result != ECode::Locked || attempt == openAttempts) {
            return result;
        }
        tse::IgnoreError();
        Util_Usleep(10000 << attempt);
    }
}

ECode RAStorage::CheckForLatestTidy(uint32_t& index) {
    std::shared_ptr<const Tidy> tidy;
    const ECode result = OpenNewestTidy(tidy);
    index = result == ECode::Success ? tidy->Index() : 0;
    return result;
}

// Deletes those before the newest that nobody has open. A damaged one doesn't count while there is
// an older one, which then stays.
ECode RAStorage::OpenNewestTidy(std::shared_ptr<const Tidy>& tidy) {
    const std::string folder = TidyPath(0).substr(0, TidyPath(0).rfind('/'));
    std::vector<uint32_t> indexes;
    for (int attempt = 0;; attempt++) {
        std::vector<std::string> names;
        ECode result = mFs->List(FS::kNameOnly, folder, "", names);
        if (result != ECode::Success) {
            return result;
        }
        indexes.clear();
        for (const std::string& name : names) {
            indexes.push_back(ExtractTidyIndex(name));
        }
        std::erase(indexes, 0);
        std::ranges::sort(indexes, std::greater());
        if (indexes.empty()) {
            tidy = std::make_shared<const Tidy>();
            return ECode::Success;
        }
        std::shared_ptr<const Tidy> cut;
        result = ECode::InvalidData;
        for (const uint32_t index : indexes) {
            tse::IgnoreError();
            result = OpenTidy(index, tidy);
            if (result == ECode::Success && !tidy->IsWhole()) {
                cut = cut != nullptr ? cut : tidy;
                result = ECode::InvalidData;
            }
            if (result != ECode::InvalidData) {
                break;
            }
        }
        if (result == ECode::InvalidData && cut != nullptr) {
            tse::IgnoreError();
            tidy = cut;
            result = ECode::Success;
        }
        if (result == ECode::Success) {
            break;
        }
        if (result != ECode::NotFound || attempt == openAttempts) {
            return result;
        }
        tse::IgnoreError();  // a newer one has come
    }
    for (const uint32_t index : indexes) {
        std::shared_ptr<FSFile> file;
        if (index >= tidy->Index() ||
            mFs->Open(TidyPath(index), FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MANDATORY_LOCK,
                      file) != ECode::Success) {
            tse::IgnoreError();
            continue;
        }
        const std::string condemned = TidyPath(index) + ".~tmp";
        const ECode renamed = mFs->RenameIfExists(TidyPath(index), condemned);
        if (renamed != ECode::Success) {
            tse::LogAndHandleError(renamed);
        }
        file.reset();
        File_UnlinkDelayed(condemned.c_str());
    }
    return ECode::Success;
}

ECode RAStorage::SwitchTidy(uint32_t index) {
    std::shared_ptr<const Tidy> tidy;
    const ECode result = OpenTidy(index, tidy);
    if (result == ECode::NotFound) {
        tse::ModifyError(ECode::InvalidArgument);
        tse::AddErrorContext("The file for this tidy is missing");
        return ECode::InvalidArgument;
    }
    return result == ECode::Success ? Install(tidy) : result;
}

ECode RAStorage::SwitchToLatestTidy() {
    std::shared_ptr<const Tidy> tidy;
    const ECode result = OpenNewestTidy(tidy);
    if (result != ECode::Success || tidy->Index() <= TidyIndex()) {
        return result;  // an older one means that another host has reset the catalog: see Sync
    }
    return Install(tidy);
}

// InvalidArgument for one that is older than the current tidy.
ECode RAStorage::Install(const std::shared_ptr<const Tidy>& tidy) {
    const std::unique_lock lock(mTidyMutex);
    const uint32_t index = tidy->Index();
    if (index < mTidyIndex) {
        return Refuse("It is too late to switch to such tidy", {"index", index},
                      {"currentTidy", mTidyIndex});
    }
    mTidy = tidy;
    if (index > mTidyIndex) {
        mTidyIndex = index;
        mCache.Rebase(index);
        const std::lock_guard shardLock(mShardMutex);
        mShards.SetTidy(index);
    }
    return ECode::Success;
}

// The current tidy may have been deleted for a newer one.
ECode RAStorage::ReopenTidy(uint32_t index, uint64_t generation,
                            std::shared_ptr<const Tidy>& tidy) {
    ECode result = OpenTidy(index, tidy);
    if (result == ECode::NotFound) {
        tse::IgnoreError();
        result = OpenNewestTidy(tidy);
        if (result == ECode::Success && tidy->Index() == 0) {
            tse::SetError(ECode::Unexpected,
                          "The current tidy is missing and we are unable to select a new one");
            return ECode::Unexpected;
        }
    }
    if (result != ECode::Success) {
        return result;
    }
    result = Install(tidy);
    if (result == ECode::InvalidArgument) {
        tse::IgnoreError();
        // Either another thread has changed to a newer one, or another host has reset the catalog.
        return TidyIndex() == index ? LoadAgain(generation) : ECode::Success;
    }
    return result;
}

uint32_t RAStorage::SelectMigrationTidy() {
    const uint32_t safe = LastSafePts();
    return safe == TidyIndex() ? 0 : safe;
}

ECode RAStorage::MigrateTidy(uint32_t index) {
    mLogger->LogMessage(__func__, __LINE__, Logger::kVerbose,
                        "Migrating to new tidy. index: " + std::to_string(index));
    ECode result = GenerateTidy(index);
    if (result == ECode::Success) {
        result = SwitchToLatestTidy();
    }
    return result == ECode::Success ? DeleteOldShards() : result;
}

ECode RAStorage::GenerateTidy(uint32_t index) {
    const Borrowing work(mWork);
    uint64_t generation = 0;
    ECode result = Sync(generation);
    if (result != ECode::Success) {
        return result;
    }
    const uint32_t acceptable = SelectMigrationTidy();
    std::shared_lock<std::shared_mutex> lock;
    std::shared_ptr<const Tidy> old;
    result = View(Freshness::AsItIs, lock, old);
    if (result != ECode::Success) {
        return tse::Modified(result, ECode::Fs);
    }
    if (index == old->Index()) {
        return Refuse("generating tidy same as the current one is pointless", {"pts", index},
                      {"tidyPts", index});
    }
    if (index < old->Index()) {
        return Refuse("generating tidy before the current one is impossible", {"pts", index},
                      {"tidyPts", old->Index()});
    }
    if (index > acceptable || generation != mGeneration) {
        return Refuse("It is too early to generate such tidy", {"migrateTidyIndex", index},
                      {"acceptableTidyIndex", acceptable});
    }
    const std::unordered_map<CatalogKey, KeyOutcome> changes = mCache.All(index);
    lock.unlock();
    std::vector<TidyEntry> entries;
    result = CollectEntries(*old, changes, entries);
    return result == ECode::Success ? WriteNewTidy(index, *old, entries) : result;
}

ECode RAStorage::CollectEntries(const Tidy& old,
                                const std::unordered_map<CatalogKey, KeyOutcome>& changes,
                                std::vector<TidyEntry>& entries) {
    entries.reserve(changes.size() + old.Count());
    for (const auto& [key, outcome] : changes) {
        if (outcome.state == KeyState::Present) {
            entries.push_back({key, {}, &outcome.value});
        }
    }
    const ECode result = old.ForEach(0, old.Count(), [&](const TidyItem& item) {
        if (!old.Holds(item)) {  // can't be read by anybody, and would stop every later tidy
            tse::SetError(ECode::InvalidData, "Leaving a damaged record out of the tidy");
            tse::gErr->message << ": itemKey = " << item.key.ToString();
            tse::LogAndHandleError(ECode::InvalidData);
        } else if (!changes.contains(item.key)) {
            entries.push_back({item.key, item, nullptr});
        }
        return CheckCancelled();
    });
    std::ranges::sort(entries, std::less(), &TidyEntry::key);
    return result;
}

ECode RAStorage::WriteNewTidy(uint32_t index, const Tidy& old,
                              const std::vector<TidyEntry>& entries) {
    uint64_t size = 0;
    ECode result = SizeOfTidy(entries, size);
    if (result != ECode::Success) {
        return result;
    }
    const std::string folder = TidyPath(index).substr(0, TidyPath(index).rfind('/'));
    std::shared_ptr<FSFile> file;
    result = mFs->CreateUniqueFileForWriteWithSize(folder, "tidy", size, file);
    if (result != ECode::Success) {
        return result;
    }
    const std::string temporary = file->Path();
    result = WriteTidy(*file, index, old, entries, [this] { return CheckCancelled(); });
    file.reset();
    uint32_t latestIndex = 0;
    if (result == ECode::Success) {
        result = CheckForLatestTidy(latestIndex);
    }
    if (result == ECode::Success && latestIndex < index) {
        result = mFs->Rename(temporary, TidyPath(index));
        if (result == ECode::Success) {
            return result;
        }
    }
    File_UnlinkDelayed(temporary.c_str());  // failed, or another host was quicker
    return result;
}

// A host may still need what comes after the oldest tidy on disk.
ECode RAStorage::DeleteOldShards() {
    std::vector<std::string> names;
    const std::string folder = TidyPath(0).substr(0, TidyPath(0).rfind('/'));
    const ECode result = mFs->List(FS::kNameOnly, folder, "", names);
    uint32_t oldest = 0;
    for (const std::string& name : names) {
        const uint32_t index = ExtractTidyIndex(name);
        oldest = index != 0 && (oldest == 0 || index < oldest) ? index : oldest;
    }
    if (result != ECode::Success || oldest == 0) {
        return result;
    }
    std::vector<uint32_t> done;
    {
        const std::lock_guard lock(mShardMutex);
        done = mShards.DoneAt(oldest);
    }
    for (const uint32_t pts : done) {
        File_UnlinkDelayed((ShardPath(pts) + ".full").c_str());
    }
    return ECode::Success;
}

}  // namespace HrbLib
