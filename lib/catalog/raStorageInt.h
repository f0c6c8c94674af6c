// The catalog of one datastore: records by their keys, in files that several hosts share.
//
// Below the storage's folder lie
//     shard/shard_<stamp>.dat        changes, appended by whichever host has the file's lock
//     shard/shard_<stamp>.dat.full   the same, retired
//     tidy/v1/<stamp>.dat            all records as of a stamp
//     vclock/                        the clock that gives every change its stamp
//     mutex/                         locks of single keys
//
// A host answers from the newest tidy and from the changes after it, which it keeps in memory. It
// looks for new ones before every answer. Any thread may use a storage once Init has succeeded.
//
// Locks are taken in this order: the tidy's, the shards', the cache's. None of them is held during
// calls to functions that the caller gave.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <string>
#include <vector>

#include "catalog/catalogKey.h"
#include "catalog/fileVClockInt.h"
#include "catalog/fsInt.h"
#include "catalog/healthInt.h"
#include "catalog/itemCacheInt.h"
#include "catalog/loggerInt.h"
#include "catalog/optimisticFileMutexInt.h"
#include "catalog/shardStatesInt.h"
#include "catalog/shard_item.pb.h"
#include "catalog/storage_data.pb.h"
#include "catalog/tidyInt.h"
#include "catalog/tributaryInt.h"

namespace HrbLib {

class RAStorage {
public:
    enum EInitFeedback {
        kExistingStorage = 0,
        kNewStorage = 1,
        kFirstTidyGenerated = 2,
    };
    using Clock = std::chrono::steady_clock;
    // Gets the event's name and the storage's folder.
    using EventLogger = void (*)(const std::string&, const std::string&);
    // Makes the new record from the old one.
    using Patcher = std::function<ECode(const Proto::StorageData&, Proto::StorageData&)>;
    using KeyFn = std::function<ECode(const CatalogKey&)>;
    using RecordFn = std::function<ECode(const CatalogKey&, const Proto::StorageData&)>;

    static constexpr uint32_t latest = UINT32_MAX;

    explicit RAStorage(std::shared_ptr<IObj> obj, EventLogger eventLogger = nullptr,
                       std::shared_ptr<FS> fs = std::make_shared<FS>());

    // --- Start (raStorageInit.cpp)

    // Creates what is missing and reads what is there. BadEnvironment where files can't be locked;
    // InvalidData when the tidy can't be read. `feedback` is also set by most failures.
    ECode Init(EInitFeedback& feedback);
    // Removes everything, for all hosts, and starts anew.
    ECode Reset();
    // Has long work end with Canceled.
    void Cancel() {
        mCancelled = true;
    }
    ECode CheckCancelled() const;
    // Returns when nothing is being read or written.
    void WaitForWork() {
        mWork.WaitUntilNone();
    }

    // --- Changes (raStorageWrite.cpp). `pts` is the stamp of the change.

    ECode Add(const CatalogKey& key, const Proto::StorageData& value, uint32_t& pts);  // Exists
    ECode Update(const CatalogKey& key, const Proto::StorageData& value,
                 uint32_t& pts);                                              // NotFound
    ECode Patch(const CatalogKey& key, const Patcher& patch, uint32_t& pts);  // NotFound
    // `action` is kShardActionRemove or kShardActionMoveOut.
    ECode Remove(const CatalogKey& key, ::Proto::EShardAction action, uint32_t& pts);  // NotFound

    // Of a record that the function agrees to; NotFound for any other, too.
    ECode RemoveIf(const CatalogKey& key,
                   const std::function<bool(const Proto::StorageData&)>& agrees, uint32_t& pts);

    // --- Answers (raStorageQuery.cpp)

    // NotFound, or InvalidData for a record that can't be read.
    ECode Get(const CatalogKey& key, Proto::StorageData& value);
    // As of a stamp, without a look for new changes; BadState when the tidy is newer.
    ECode GetAt(uint32_t pts, const CatalogKey& key, Proto::StorageData& value);
    ECode Has(const CatalogKey& key, bool& has);
    ECode VerifyHasKey(const CatalogKey& key);
    // All keys as of the last safe stamp, in no order.
    ECode List(std::vector<CatalogKey>& keys);
    // All changes after the tidy with stamps from `first` to `last`, by their stamps.
    std::vector<KeyChange> Changes(uint32_t first, uint32_t last) const {
        return mCache.Changes(first, last);
    }
    // What has changed after the stamp, as far as all is known, without a look for news: the last
    // change of each disk. All disks when the stamp says nothing any more.
    struct DeltaResult {
        bool isFull = false;
        std::vector<KeyChange> changes;
        uint32_t next = 0;  // where to go on
    };
    ECode Delta(uint32_t from, DeltaResult& delta);
    // Tells every change up to the last safe stamp once, the oldest first. A function that fails
    // ends this, and its change is told again; an empty one is skipped.
    ECode Notify(const KeyFn& onRemoved, const RecordFn& onUpdated, const KeyFn& onUnknown);

    // --- Changes of all hosts (raStorageRead.cpp)

    ECode Sync();
    // All changes up to this stamp are known here.
    uint32_t LastSafePts();

    // --- Tidies (raStorageTidy.cpp)

    // The current one, which stays on disk as long as the pointer is held.
    ECode GetTidy(std::shared_ptr<const Tidy>& tidy);
    uint32_t TidyIndex();
    // The newest on disk, or 0. Removes those that nobody needs.
    ECode CheckForLatestTidy(uint32_t& index);
    ECode SwitchTidy(uint32_t index);
    ECode SwitchToLatestTidy();
    ECode GenerateTidy(uint32_t index);
    // The stamp that a new tidy can have; 0 when there is nothing to tidy.
    uint32_t SelectMigrationTidy();
    // Makes a tidy, changes to the newest and removes the shards that no tidy needs.
    ECode MigrateTidy(uint32_t index);

    // Reports how work on a tidy went; returns `result`.
    ECode SetHealthStatus(uint32_t index, ECode result);
    bool GetHealthStatus(std::string& time, std::string& host, std::string& name,
                         std::string& status, std::string& reason);
    ECode CurrentPts(uint32_t& pts) {
        return mVClock.Current(pts);
    }

private:
    // What is to be written for a key that has this record, or none.
    using Decision = std::function<ECode(const std::string* old, ::Proto::ShardItem& item)>;

    std::string Folder(const char* name) const {
        return mRoot + "/" + name;
    }
    std::string ShardPath(uint32_t pts) const;
    std::string TidyPath(uint32_t index) const;

    // --- Start

    ECode PrepareFolders(EInitFeedback& feedback);
    ECode PrepareClock(uint32_t atLeast);
    // Forgets everything and reads it again: the newest tidy, then the shards.
    ECode Load();
    // The same when another host has reset the catalog, unless that has been done since
    // `generation`.
    ECode LoadAgain(uint64_t generation);

    // --- Changes

    ECode Change(const CatalogKey& key, const Decision& decide, uint32_t& pts);
    ECode Write(::Proto::ShardItem& item, Clock::time_point deadline);
    ECode GetWriteableShard(std::shared_ptr<FSFile>& shard);
    // Locked, read to its end and without remains of a record that was never finished.
    ECode OpenForWriting(uint32_t pts, std::shared_ptr<FSFile>& shard);
    ECode CreateNewShard(FSFile* previous, std::shared_ptr<FSFile>& created);
    ECode RetireIfFull(FSFile& shard);
    // Takes in what was just written at this place, which saves reading it.
    void NoteOwnChange(uint32_t shard, uint64_t offset, uint64_t size,
                       const ::Proto::ShardItem& item);

    // --- Reading. BadState: what is on disk doesn't go on from what was read.

    ECode Sync(uint64_t& generation);
    ECode ReadNews();
    ECode ReadShards(uint32_t clock, bool first);
    ECode DiscoverNewShards(uint32_t clock);
    ECode ReadShard(uint32_t pts, bool first, std::vector<uint32_t>& found);
    ECode ReadAppendedItems(uint32_t pts, const FSFile& file, bool retired,
                            std::vector<uint32_t>& found);
    ECode MissingShard(uint32_t pts, bool first);
    void SettleIfStuck(uint32_t clock);

    // --- Answers

    enum class Freshness { AsItIs, Synced };
    // Opens the current tidy and has `lock` keep it and the cache together.
    ECode View(Freshness freshness, std::shared_lock<std::shared_mutex>& lock,
               std::shared_ptr<const Tidy>& tidy);
    // The serialized record, or NotFound.
    ECode Lookup(const CatalogKey& key, uint32_t pts, Freshness freshness, std::string& value);

    // --- Tidies

    ECode OpenTidy(uint32_t index, std::shared_ptr<const Tidy>& tidy);
    // An empty one when there is none.
    ECode OpenNewestTidy(std::shared_ptr<const Tidy>& tidy);
    ECode Install(const std::shared_ptr<const Tidy>& tidy);
    ECode ReopenTidy(uint32_t index, uint64_t generation, std::shared_ptr<const Tidy>& tidy);
    ECode DeleteOldShards();
    ECode CollectEntries(const Tidy& old, const std::unordered_map<CatalogKey, KeyOutcome>& changes,
                         std::vector<TidyEntry>& entries);
    ECode WriteNewTidy(uint32_t index, const Tidy& old, const std::vector<TidyEntry>& entries);

    const std::shared_ptr<IObj> mObj;
    const std::string mRoot;
    const EventLogger mEventLogger;
    const std::shared_ptr<FS> mFs;
    const std::shared_ptr<Logger> mLogger;
    FileVClock mVClock;
    std::atomic<bool> mCancelled = false;
    Borrowers mWork;  // changes, and reading what other hosts changed

    std::recursive_mutex mLoadMutex;  // around loading everything anew, also in the middle of that

    std::shared_mutex mTidyMutex;  // exclusive while the tidy changes and the cache with it
    uint32_t mTidyIndex = 0;
    std::weak_ptr<const Tidy> mTidy;
    std::atomic<uint64_t> mGeneration = 0;  // counts how often everything was forgotten

    std::mutex mShardMutex;
    ShardStates mShards;
    uint32_t mStuckPts = 0;  // where the last safe stamp stands, and since when
    Clock::time_point mStuckSince;

    ItemCache mCache;

    std::shared_mutex mHealthMutex;
    Health mHealth;
};

// The stamp in the name of a shard, or 0.
uint32_t ExtractShardPts(const std::string& path);
// The stamp in the name of a tidy, without its folder, or 0.
uint32_t ExtractTidyIndex(const std::string& name);

ECode ParseStorageData(const std::string& bytes, Proto::StorageData& value);

}  // namespace HrbLib
