// Storage of the catalog: changes.
#include "catalog/raStorageInt.h"
#include "catalog/shardRecordInt.h"
#include "io/file.h"
#include "system/utilSleep.h"

namespace HrbLib {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr uint32_t lockedForWriting =
    FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_MANDATORY_LOCK;

// A shard above the first size is retired; one above the second doesn't stay the only one.
constexpr uint64_t fullSize = 512000;
constexpr uint64_t crowdedSize = 384000;

constexpr int openAttempts = 64;
constexpr uint32_t openPauseMs = 5;

// How long a change may hold the lock of its key, and wait for it. The lock itself allows 7 s more;
// the last second of them is left to the write.
constexpr milliseconds changeTime(1010);
constexpr seconds lockTimeout(20);
constexpr seconds writeTime(1);

// Half a record would hide what others append behind it.
ECode AppendRecord(FSFile& shard, const ::Proto::ShardItem& item, uint64_t& end, uint64_t& size) {
    ECode result = shard.Size(end);
    if (result != ECode::Success) {
        return result;
    }
    const std::string record = EncodeShardRecord(item);
    size = record.size();
    result = shard.Write(end, record.size(), record.data());
    if (result == ECode::Success) {
        return result;
    }
    CatalogKey key;
    CatalogKey::FromBytes(item.key(), key);
    tse::AddErrorContext("failed to write item");
    tse::gErr->message << ": itemKey = " << key.ToString();
    std::unique_ptr<tse::TSError> failure = tse::HandleError(result);
    const ECode cut = shard.Truncate(end);
    if (cut != ECode::Success) {
        tse::LogAndHandleError(cut);  // the next writer does it
    }
    tse::SetError(failure.release());
    return result;
}

ECode NoSuchItem(const CatalogKey& key) {
    tse::SetError(ECode::NotFound, "Item not found");
    tse::gErr->message << ": itemKey = " << key.ToString();
    return ECode::NotFound;
}

ECode SetValue(const Proto::StorageData& value, ::Proto::ShardItem& item) {
    if (value.IsInitialized() && value.SerializeToString(item.mutable_value())) {
        return ECode::Success;
    }
    tse::SetError(ECode::InvalidArgument, "The value is not properly initialized");
    return ECode::InvalidArgument;
}

}  // namespace

ECode RAStorage::Add(const CatalogKey& key, const Proto::StorageData& value, uint32_t& pts) {
    const auto decide = [&](const std::string* old, ::Proto::ShardItem& item) {
        if (old != nullptr) {
            tse::SetError(ECode::Exists, "Item already exists");
            tse::gErr->message << ": itemKey = " << key.ToString();
            return ECode::Exists;
        }
        item.set_action(::Proto::kShardActionAdd);
        return SetValue(value, item);
    };
    return Change(key, decide, pts);
}

ECode RAStorage::Update(const CatalogKey& key, const Proto::StorageData& value, uint32_t& pts) {
    const auto decide = [&](const std::string* old, ::Proto::ShardItem& item) {
        if (old == nullptr) {
            return NoSuchItem(key);
        }
        item.set_action(::Proto::kShardActionUpdate);
        return SetValue(value, item);
    };
    return Change(key, decide, pts);
}

ECode RAStorage::Patch(const CatalogKey& key, const Patcher& patch, uint32_t& pts) {
    const auto decide = [&](const std::string* old, ::Proto::ShardItem& item) {
        if (old == nullptr) {
            return NoSuchItem(key);
        }
        Proto::StorageData before;
        ECode result = ParseStorageData(*old, before);
        if (result != ECode::Success) {
            return result;
        }
        Proto::StorageData after;
        result = patch(before, after);
        if (result != ECode::Success) {
            tse::Modified(result, ECode::Unexpected);
            tse::AddErrorContext("HRB unexpected");
            return ECode::Unexpected;
        }
        item.set_action(::Proto::kShardActionUpdate);
        return SetValue(after, item);
    };
    return Change(key, decide, pts);
}

ECode RAStorage::Remove(const CatalogKey& key, ::Proto::EShardAction action, uint32_t& pts) {
    const auto decide = [&](const std::string* old, ::Proto::ShardItem& item) {
        item.set_action(action);
        return old != nullptr ? ECode::Success : NoSuchItem(key);
    };
    return Change(key, decide, pts);
}

ECode RAStorage::RemoveIf(const CatalogKey& key,
                          const std::function<bool(const Proto::StorageData&)>& agrees,
                          uint32_t& pts) {
    const auto decide = [&](const std::string* old, ::Proto::ShardItem& item) {
        Proto::StorageData record;
        const ECode result = old != nullptr ? ParseStorageData(*old, record) : NoSuchItem(key);
        item.set_action(::Proto::kShardActionRemove);
        return result != ECode::Success || agrees(record) ? result : NoSuchItem(key);
    };
    return Change(key, decide, pts);
}

// One host at a time looks at a key's record and writes what follows from it.
ECode RAStorage::Change(const CatalogKey& key, const Decision& decide, uint32_t& pts) {
    const Borrowing work(mWork);
    OptimisticFileMutex mutex(Folder("mutex"), std::to_string(key.Hash()), mFs);
    ECode result = mutex.Lock(changeTime, lockTimeout);
    if (result != ECode::Success) {
        tse::Modified(result, ECode::Overload);
        tse::AddErrorContext("HRB mutex timeout");
        return ECode::Overload;
    }
    std::string old;
    const ECode found = Lookup(key, latest, Freshness::Synced, old);
    if (found == ECode::NotFound) {
        tse::IgnoreError();
    } else if (found != ECode::Success) {
        return found;
    }
    ::Proto::ShardItem item;
    item.set_key(key.Bytes());
    result = decide(found == ECode::Success ? &old : nullptr, item);
    if (result == ECode::Success) {
        result = Write(item, mutex.Deadline() - writeTime);
        pts = static_cast<uint32_t>(item.pts());
    }
    return result;
}

ECode RAStorage::Write(::Proto::ShardItem& item, Clock::time_point deadline) {
    std::shared_ptr<FSFile> shard;
    ECode result = GetWriteableShard(shard);
    uint32_t pts = 0;
    if (result == ECode::Success) {
        result = mVClock.Tick(pts);
    }
    if (result != ECode::Success) {
        return result;
    }
    if (Clock::now() >= deadline) {  // another host may have the key by now
        tse::SetError(ECode::Overload, "HRB mutex timeout");
        return ECode::Overload;
    }
    item.set_pts(pts);
    uint64_t offset = 0;
    uint64_t size = 0;
    result = AppendRecord(*shard, item, offset, size);
    if (result != ECode::Success) {
        return result;
    }
    NoteOwnChange(ExtractShardPts(shard->Path()), offset, size, item);
    const ECode retired = RetireIfFull(*shard);
    if (retired != ECode::Success) {
        tse::LogAndHandleError(retired);  // the item is stored, and the next writer tries again
    }
    return ECode::Success;
}

// Writers spread over the active shards. When most of these are taken, there is one more.
ECode RAStorage::GetWriteableShard(std::shared_ptr<FSFile>& shard) {
    thread_local std::minstd_rand random{std::random_device()()};
    std::vector<uint32_t> candidates;
    bool first = true;
    for (int attempt = 0; attempt < openAttempts; attempt++) {
        if (candidates.empty()) {
            if (!first) {
                const ECode result = Sync();
                if (result != ECode::Success) {
                    return result;
                }
            }
            first = false;
            const std::lock_guard lock(mShardMutex);
            candidates = mShards.Active();
            if (candidates.empty()) {
                continue;
            }
        }
        uint32_t& candidate = candidates[random() % candidates.size()];
        const ECode result = OpenForWriting(candidate, shard);
        if (result == ECode::Success) {
            if (attempt < openAttempts / 2) {
                return ECode::Success;
            }
            const std::shared_ptr<FSFile> previous = std::move(shard);
            return CreateNewShard(previous.get(), shard);
        }
        tse::IgnoreError();
        if (result == ECode::NotFound || result == ECode::BadState) {
            candidate = candidates.back();
            candidates.pop_back();
        } else {
            PauseUpTo(openPauseMs);
        }
    }
    mLogger->LogMessage(__func__, __LINE__, Logger::kInfo, "There are no available shards");
    return CreateNewShard(nullptr, shard);
}

ECode RAStorage::OpenForWriting(uint32_t pts, std::shared_ptr<FSFile>& shard) {
    std::shared_ptr<FSFile> file;
    ECode result = mFs->Open(ShardPath(pts), lockedForWriting, file);
    if (result != ECode::Success) {
        return result;
    }
    std::vector<uint32_t> found;
    while ((result = ReadAppendedItems(pts, *file, false, found)) == ECode::Busy) {
        tse::IgnoreError();
        Util_Usleep(1000);
    }
    if (result != ECode::Success) {
        return result;
    }
    uint64_t end = 0;
    {
        const std::lock_guard lock(mShardMutex);
        ShardState* const state = mShards.Find(pts);
        if (state == nullptr) {
            tse::SetError(ECode::BadState);
            return ECode::BadState;
        }
        if (!state->torn) {
            shard = std::move(file);
            return ECode::Success;
        }
        end = state->offset;
        state->torn = false;
    }
    tse::SetError(ECode::Unexpected, "HRB shard truncate");
    tse::gErr->message << ": shardState.mOffset = " << end << ", pts = " << pts;
    tse::LogAndHandleError(ECode::Unexpected);
    result = file->Truncate(end);
    if (result == ECode::Success) {
        shard = std::move(file);
    }
    return result;
}

// The new shard is open and locked. Other hosts find it by a note in the previous one, or in the
// folder.
ECode RAStorage::CreateNewShard(FSFile* previous, std::shared_ptr<FSFile>& created) {
    uint32_t pts = 0;
    ECode result = mVClock.Tick(pts);
    if (result != ECode::Success) {
        return result;
    }
    const std::string path = ShardPath(pts);
    const std::string temporary = Folder("shard/.tmp-") + path.substr(path.rfind('/') + 1);
    std::shared_ptr<FSFile> file;
    result = mFs->CreateForWrite(temporary, FILEIO_OPEN_ACCESS_MANDATORY_LOCK, file);
    if (result == ECode::Success) {
        result = mFs->Rename(temporary, path);
        if (result != ECode::Success) {
            File_UnlinkDelayed(temporary.c_str());
        }
    }
    if (result != ECode::Success) {
        tse::Modified(result, ECode::Fs);
        tse::AddErrorContext("failed to create shard");
        tse::gErr->message << ": shard = " << path;
        return ECode::Fs;
    }
    created = std::move(file);
    {
        const std::lock_guard lock(mShardMutex);
        mShards.Add(pts);
    }
    if (previous == nullptr) {
        return ECode::Success;
    }
    ::Proto::ShardItem note;
    note.set_action(::Proto::kShardActionNewShard);
    note.set_pts(pts);
    uint64_t offset = 0;
    uint64_t size = 0;
    return AppendRecord(*previous, note, offset, size);
}

void RAStorage::NoteOwnChange(uint32_t shard, uint64_t offset, uint64_t size,
                              const ::Proto::ShardItem& item) {
    const auto pts = static_cast<uint32_t>(item.pts());
    CatalogKey key;
    CatalogKey::FromBytes(item.key(), key);
    const std::shared_lock tidyLock(mTidyMutex);
    const std::lock_guard lock(mShardMutex);
    if (mShards.Wrote(shard, offset, size, pts) && pts > mTidyIndex) {
        mCache.Add(key, {pts, item.action(), item.value()});
    }
}

ECode RAStorage::RetireIfFull(FSFile& shard) {
    uint64_t size = 0;
    ECode result = shard.Size(size);
    if (result != ECode::Success || size <= crowdedSize) {
        return result;
    }
    if (size <= fullSize) {
        const std::lock_guard lock(mShardMutex);
        if (mShards.NumActive() > 1) {
            return ECode::Success;
        }
    }
    std::shared_ptr<FSFile> next;
    result = CreateNewShard(&shard, next);
    if (result == ECode::Success && size > fullSize) {
        result = mFs->RenameIfExists(shard.Path(), shard.Path() + ".full");
    }
    return result;
}

}  // namespace HrbLib
