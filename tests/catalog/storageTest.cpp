/*
 * Runs the catalog's storage on real files, where several storages opened on one folder play the
 * hosts and learn of each other's changes through that folder. Changes are written to shards;
 * Sync, SelectMigrationTidy and MigrateTidy then gather them into a tidy, and readers must find
 * the same records before and after. Other tests reach past the storage to cut, zero, rename or
 * remove its files, and then open it again. A storage opened late is the usual final check, as it
 * knows nothing but what the files hold.
 */
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <random>
#include <set>
#include <thread>

#include "catalogFixture.h"
#include "io/file.h"

namespace {

using HrbLib::CatalogKey;
using HrbLib::FS;
using HrbLib::RAStorage;
using HrbLib::Proto::StorageData;

// The order of the entries is unspecified, so taking the first one makes sense only where the
// folder holds a single file.
std::vector<std::string> Files(const std::string& folder) {
    std::vector<std::string> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        files.push_back(entry.path());
    }
    return files;
}

TEST_F(CatalogTest, StoresChangesForAllHosts) {
    const auto one = Open();
    const auto other = Open();
    uint32_t pts = 0;
    EXPECT_EQ(one->Add(KeyOf(1), RecordOf("a"), pts), ECode::Success) << Reason();
    // The second host never called Sync, yet it must refuse: a change first has to take in what
    // others have written.
    EXPECT_EQ(other->Add(KeyOf(1), RecordOf("b"), pts), ECode::Exists);
    EXPECT_EQ(PathOf(*other, 1), "a");
    EXPECT_EQ(SetPath(*other, KeyOf(1), "b"), ECode::Success);
    EXPECT_EQ(PathOf(*one, 1), "b");
    EXPECT_EQ(other->Add(KeyOf(2), RecordOf("c"), pts), ECode::Success);
    EXPECT_EQ(NumListed(*one), 2);
    EXPECT_EQ(one->Remove(KeyOf(1), ::Proto::kShardActionRemove, pts), ECode::Success);
    EXPECT_EQ(SetPath(*other, KeyOf(1), "d"), ECode::NotFound);
    EXPECT_EQ(other->Remove(KeyOf(1), ::Proto::kShardActionRemove, pts), ECode::NotFound);
    EXPECT_EQ(PathOf(*other, 1), "");
    EXPECT_EQ(NumListed(*other), 1);

    // Only the path is set, unlike in what RecordOf gives. Such a record is refused before
    // anything is written, so a new host still lists one key.
    StorageData unfinished;
    unfinished.set_path("e");
    EXPECT_EQ(one->Add(KeyOf(3), unfinished, pts), ECode::InvalidArgument);
    EXPECT_EQ(NumListed(*Open()), 1);
}

// Random changes by two hosts, with tidies between them, against a plain map.
TEST_F(CatalogTest, HoldsWhatAMapHolds) {
    std::vector<std::unique_ptr<RAStorage>> hosts;
    hosts.push_back(Open());
    hosts.push_back(Open());
    std::map<uint64_t, std::string> expected;
    // The fixed seed makes each run take the same steps, so a failure can be repeated.
    std::mt19937 random(3);
    for (int step = 0; step < 400; step++) {
        // A reference, because one of the cases puts a newly opened storage in this place.
        auto& host = hosts[random() % hosts.size()];
        const uint64_t number = random() % 40;
        // The step number makes each written path unique, so a stale value can't pass for the
        // current one.
        const std::string path = std::to_string(step);
        uint32_t pts = 0;
        const bool present = expected.contains(number);
        // Of 16 draws, eight add, three remove, two change a path, and one each tidies, reopens
        // and counts. More adds than removes keep the 40 keys well filled, so both outcomes of a
        // change come up.
        switch (random() % 16) {
            case 0: {
                const uint32_t index =
                    host->Sync() == ECode::Success ? host->SelectMigrationTidy() : 0;
                if (index != 0) {
                    // No one else acts between the select and the tidy here, so unlike in the
                    // threaded test nothing but Success will do.
                    EXPECT_EQ(host->MigrateTidy(index), ECode::Success) << Reason();
                }
                break;
            }
            case 1:
                host = Open();
                break;
            case 2:
            case 3:
            case 4:
                EXPECT_EQ(host->Remove(KeyOf(number), ::Proto::kShardActionRemove, pts),
                          present ? ECode::Success : ECode::NotFound);
                expected.erase(number);
                break;
            case 5:
            case 6:
                EXPECT_EQ(SetPath(*host, KeyOf(number), path),
                          present ? ECode::Success : ECode::NotFound);
                if (present) {
                    expected[number] = path;
                }
                break;
            case 7:
                EXPECT_EQ(NumListed(*host), expected.size());
                break;
            default:
                EXPECT_EQ(host->Add(KeyOf(number), RecordOf(path), pts),
                          present ? ECode::Exists : ECode::Success);
                // Leaves an existing entry as it is, just as the storage does when it answers
                // Exists.
                expected.emplace(number, path);
        }
        tse::IgnoreError();
    }
    // The third host reads everything from the files, while the other two have partly followed
    // along in memory.
    hosts.push_back(Open());
    for (const auto& host : hosts) {
        EXPECT_EQ(NumListed(*host), expected.size());
        for (uint64_t number = 0; number < 40; number++) {
            EXPECT_EQ(PathOf(*host, number), expected.contains(number) ? expected[number] : "");
        }
    }
}

TEST_F(CatalogTest, ServesSeveralThreads) {
    constexpr uint64_t numThreads = 4;
    constexpr uint64_t changes = 40;
    const auto storage = Open();
    std::atomic<bool> done = false;
    std::atomic<uint64_t> told = 0;
    std::thread upkeep([&] {
        while (!done) {
            EXPECT_EQ(storage->Sync(), ECode::Success) << Reason();
            storage->Notify(
                nullptr,
                [&](const CatalogKey&, const StorageData&) {
                    told++;
                    return ECode::Success;
                },
                nullptr);
            const uint32_t index = storage->SelectMigrationTidy();
            const ECode result = index != 0 ? storage->MigrateTidy(index) : ECode::Success;
            // Writers go on while a tidy is chosen and made, so InvalidArgument is put up with
            // here.
            EXPECT_TRUE(result == ECode::Success || result == ECode::InvalidArgument) << Reason();
            tse::IgnoreError();
        }
    });
    std::vector<std::thread> threads;
    for (uint64_t i = 0; i < numThreads; i++) {
        threads.emplace_back([&, i] {
            // Each thread takes every fourth number: thread 1 has 1, 5, 9 and so on. No key is
            // shared, so each thread can tell exactly what its own reads must give.
            for (uint64_t number = i; number < changes * numThreads; number += numThreads) {
                uint32_t pts = 0;
                EXPECT_EQ(storage->Add(KeyOf(number), RecordOf("path"), pts), ECode::Success)
                    << Reason();
                EXPECT_EQ(PathOf(*storage, number), "path");
                if (number % 3 == 0) {
                    EXPECT_EQ(storage->Remove(KeyOf(number), ::Proto::kShardActionRemove, pts),
                              ECode::Success)
                        << Reason();
                    EXPECT_EQ(PathOf(*storage, number), "");
                }
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // Set after the writers have ended, so that syncs, notifications and tidies run beside them to
    // the last change.
    done = true;
    upkeep.join();
    EXPECT_GT(told, 0);
    // Of the numbers 0 to 159, the 54 that divide by 3 were removed, which leaves 106. The integer
    // division of 320 by 3 gives the same.
    EXPECT_EQ(NumListed(*Open()), changes * numThreads * 2 / 3);
}

TEST_F(CatalogTest, TellsEachChangeOnceAndAgainAfterAFailure) {
    const auto storage = Open();
    uint32_t pts = 0;
    for (const uint64_t number : {1, 2, 3}) {
        ASSERT_EQ(storage->Add(KeyOf(number), RecordOf(std::to_string(number)), pts),
                  ECode::Success);
    }
    std::string told;
    // The callback fails on this path. Notify then stops, returns the callback's error and keeps
    // the change as untold.
    std::string refused = "2";
    const auto notify = [&] {
        EXPECT_EQ(storage->Sync(), ECode::Success);
        return storage->Notify(
            [&](const CatalogKey&) {
                told += "removed ";
                return ECode::Success;
            },
            [&](const CatalogKey& key, const StorageData& record) {
                // It may call the storage that tells it.
                StorageData current;
                // If Notify held a lock that Get needs, this call would never return.
                EXPECT_EQ(storage->Get(key, current), ECode::Success);
                told += record.path() + " ";
                return record.path() == refused ? ECode::Disk : ECode::Success;
            },
            nullptr);
    };
    EXPECT_EQ(notify(), ECode::Disk);
    EXPECT_EQ(told, "1 2 ");
    refused.clear();
    EXPECT_EQ(notify(), ECode::Success);
    // The second round begins with the refused 2 and not with 1, which had been accepted.
    EXPECT_EQ(told, "1 2 2 3 ");
    EXPECT_EQ(notify(), ECode::Success);
    EXPECT_EQ(told, "1 2 2 3 ");

    // What a tidy takes over before it was told comes with the whole tidy.
    told.clear();
    ASSERT_EQ(SetPath(*storage, KeyOf(2), "4"), ECode::Success);
    // Brings the change in without telling it, so that the tidy takes over something still untold.
    ASSERT_EQ(storage->Sync(), ECode::Success);
    ASSERT_EQ(storage->MigrateTidy(storage->SelectMigrationTidy()), ECode::Success) << Reason();
    EXPECT_EQ(notify(), ECode::Success);
    // Only looks for the 4, since records that were told before may come again with it.
    EXPECT_NE(told.find("4 "), std::string::npos);
}

TEST_F(CatalogTest, PutsRetiredShardsAway) {
    const auto storage = Open();
    const auto other = Open();
    uint32_t pts = 0;
    // Sixty records of 20000 bytes make about 1.2 MB, enough for some shards to be closed and
    // renamed to .full.
    const std::string longPath(20000, 'x');
    for (uint64_t number = 0; number < 60; number++) {
        ASSERT_EQ(storage->Add(KeyOf(number), RecordOf(longPath), pts), ECode::Success);
    }
    const std::vector<std::string> shards = Files(mRoot + "/shard");
    EXPECT_GT(std::ranges::count_if(
                  shards, [](const std::string& name) { return name.ends_with(".full"); }),
              0);
    // The tidy covers what the storage has read, so Sync comes first.
    ASSERT_EQ(storage->Sync(), ECode::Success);
    ASSERT_EQ(storage->MigrateTidy(storage->SelectMigrationTidy()), ECode::Success) << Reason();
    EXPECT_LT(Files(mRoot + "/shard").size(), shards.size());

    // This host hadn't read them.
    EXPECT_EQ(NumListed(*other), 60);
    ASSERT_EQ(storage->Add(KeyOf(60), RecordOf("new"), pts), ECode::Success);
    EXPECT_EQ(NumListed(*other), 61);
    EXPECT_EQ(PathOf(*other, 3), longPath);
}

// Of several files that are damaged in one way or another, only what was hit is lost.
TEST_F(CatalogTest, ReadsAroundDamage) {
    constexpr uint64_t count = 30;
    const auto fill = [&] {
        const auto storage = Open();
        uint32_t pts = 0;
        for (uint64_t number = 0; number < count; number++) {
            EXPECT_EQ(storage->Add(KeyOf(number), RecordOf("path"), pts), ECode::Success);
        }
    };
    const auto shard = [&] { return Files(mRoot + "/shard").at(0); };
    fill();
    const std::string whole = ReadFile(shard());
    // The records are equally long, so record number 5 starts at 5 times this size.
    const size_t record = whole.size() / count;
    // One way to spoil the bytes of a whole shard. The first three hit the sixth record; the last
    // cuts the final one short. The changed length byte is the third of four and adds more than 8
    // million, far past the end of the file, so a reader can't use it to find the next record.
    struct Case {
        const char* name;
        std::function<void(std::string&)> damage;
    };
    const Case cases[] = {
        {"checksum", [&](std::string& bytes) { bytes[5 * record] ^= 1; }},
        {"length", [&](std::string& bytes) { bytes[5 * record + 6] = 127; }},
        {"zeros", [&](std::string& bytes) { bytes.replace(5 * record, 30, 30, '\0'); }},
        {"cut", [&](std::string& bytes) { bytes.resize(bytes.size() - 7); }},
    };
    for (const Case& damaged : cases) {
        SCOPED_TRACE(damaged.name);
        // Starts from the whole bytes each time, so that damages don't add up.
        std::string bytes = whole;
        damaged.damage(bytes);
        WriteFile(shard(), bytes);
        const auto storage = Open();
        const size_t left = NumListed(*storage);
        // Of 30 records one or two may be lost. Losing none would mean that the damage went
        // unnoticed.
        EXPECT_GE(left, count - 2);
        EXPECT_LT(left, count);
        // Going on to write erases nothing of it.
        uint32_t pts = 0;
        EXPECT_EQ(storage->Add(KeyOf(count), RecordOf("new"), pts), ECode::Success);
        // A new host must see all that was left plus the new record, so the writer neither cut off
        // nor overwrote what follows the damage.
        EXPECT_EQ(NumListed(*Open()), left + 1);
    }
}

TEST_F(CatalogTest, PrefersAnOlderTidyToADamagedOne) {
    uint32_t pts = 0;
    {
        const auto storage = Open();
        for (uint64_t number = 0; number < 10; number++) {
            ASSERT_EQ(storage->Add(KeyOf(number), RecordOf("path"), pts), ECode::Success);
        }
        ASSERT_EQ(storage->Sync(), ECode::Success);
        ASSERT_EQ(storage->MigrateTidy(storage->SelectMigrationTidy()), ECode::Success);
        // The eleventh record comes after the tidy, so it stands in a shard alone and shows that
        // both are read together.
        ASSERT_EQ(storage->Add(KeyOf(10), RecordOf("path"), pts), ECode::Success);
    }
    const std::string tidy = Files(mRoot + "/tidy/v1").at(0);
    // The high number makes this the newest tidy, the one a host would otherwise start from.
    const std::string newer = mRoot + "/tidy/v1/900.dat";
    const std::string bytes = ReadFile(tidy);
    for (const size_t size : {size_t(0), size_t(10), size_t(200), bytes.size() - 1}) {
        WriteFile(newer, bytes.substr(0, size));
        EXPECT_EQ(NumListed(*Open()), 11) << size;
        // The whole tidy must not be cleared away in favour of the damaged one, or its ten records
        // would be gone.
        EXPECT_TRUE(File_Exists(tidy.c_str()));
    }
    File_Unlink(newer.c_str());

    // Without an older one, what is left of it counts.
    WriteFile(tidy, bytes.substr(0, bytes.size() - 1));
    const auto storage = Open();
    // The listing still counts 11 though one record can no longer be read, as the loop below
    // finds.
    EXPECT_EQ(NumListed(*storage), 11);
    size_t readable = 0;
    for (uint64_t number = 0; number < 11; number++) {
        StorageData record;
        readable += storage->Get(KeyOf(number), record) == ECode::Success;
        tse::IgnoreError();
    }
    EXPECT_EQ(readable, 10);

    WriteFile(tidy, std::string(bytes.size(), '\0'));
    RAStorage::EInitFeedback feedback;
    // With nothing readable in the only tidy, Init fails rather than offer the one record in the
    // shard as the whole catalog.
    EXPECT_EQ(Make()->Init(feedback), ECode::InvalidData);
}

TEST_F(CatalogTest, LeavesNoHalfRecordOnAFullVolume) {
    const auto storage = Open();
    uint32_t pts = 0;
    ASSERT_EQ(storage->Add(KeyOf(0), RecordOf("path"), pts), ECode::Success);
    std::string shard;
    for (const std::string& file : Files(mRoot + "/shard")) {
        // Keeps the file that has something in it, as there may be empty ones beside it.
        shard = File_GetSizeByPath(file.c_str()) > 0 ? file : shard;
    }
    const std::string before = ReadFile(shard);
    // Going over the size limit raises this signal, which would end the process. When it's
    // ignored, the write fails with an error, much as on a full volume.
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
    // Leaves room for 20 bytes, less than a record, so that a write can begin but not finish. The
    // hard limit stays, since lowering it couldn't be undone without privileges.
    const rlimit tight = {before.size() + 20, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &tight), 0);
    const ECode result = storage->Add(KeyOf(1), RecordOf("path"), pts);
    // Put back before anything is checked, so that the limit can't hit other files that are
    // written.
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    EXPECT_EQ(result, ECode::Fs);
    tse::IgnoreError();
    // Whatever part of the record got in was taken back. Left there, it would stand in the way of
    // the next record.
    EXPECT_EQ(ReadFile(shard), before);
    EXPECT_EQ(storage->Add(KeyOf(1), RecordOf("path"), pts), ECode::Success);
    EXPECT_EQ(NumListed(*Open()), 2);
}

TEST_F(CatalogTest, FollowsAResetByAnotherHost) {
    const auto storage = Open();
    const auto other = Open();
    uint32_t pts = 0;
    for (uint64_t number = 0; number < 20; number++) {
        ASSERT_EQ(storage->Add(KeyOf(number), RecordOf("old"), pts), ECode::Success);
    }
    ASSERT_EQ(storage->Sync(), ECode::Success);
    ASSERT_EQ(storage->MigrateTidy(storage->SelectMigrationTidy()), ECode::Success);
    // Makes the other host learn all the old records first, so that it has something to forget.
    EXPECT_EQ(NumListed(*other), 20);

    // The new clock soon passes the old one.
    ASSERT_EQ(storage->Reset(), ECode::Success) << Reason();
    EXPECT_EQ(NumListed(*storage), 0);
    // Sixty changes take the new clock beyond the stamps that the other host has seen. It can't
    // rely on the clock running backwards to notice the reset.
    for (uint64_t number = 100; number < 160; number++) {
        ASSERT_EQ(storage->Add(KeyOf(number), RecordOf("new"), pts), ECode::Success);
    }
    EXPECT_EQ(PathOf(*other, 1), "");
    EXPECT_EQ(PathOf(*other, 130), "new");
    EXPECT_EQ(NumListed(*other), 60);
}

TEST_F(CatalogTest, MendsAClockBehindTheShards) {
    uint32_t pts = 0;
    {
        const auto storage = Open();
        for (uint64_t number = 0; number < 20; number++) {
            ASSERT_EQ(storage->Add(KeyOf(number), RecordOf("old"), pts), ECode::Success);
        }
    }
    // Without its files the clock would start again from the beginning, below the stamps in the
    // shards.
    std::filesystem::remove_all(mRoot + "/vclock");
    const uint32_t last = pts;
    const auto storage = Open();
    ASSERT_EQ(storage->Add(KeyOf(20), RecordOf("new"), pts), ECode::Success);
    // A stamp at or below the last one would make the new change look older than what is already
    // stored.
    EXPECT_GT(pts, last);
    EXPECT_EQ(NumListed(*Open()), 21);
}

// Of a host that drew a stamp and died, nothing can come any more.
TEST_F(CatalogTest, ListsPastAChangeThatNeverCame) {
    const auto storage = Open();
    uint32_t pts = 0;
    ASSERT_EQ(storage->Add(KeyOf(0), RecordOf("path"), pts), ECode::Success);
    // Draws a stamp from the storage's own clock without writing a change for it, as a host does
    // that dies in between.
    HrbLib::FileVClock clock;
    clock.Attach(mRoot + "/vclock", nullptr);
    ASSERT_EQ(clock.Tick(pts), ECode::Success);
    EXPECT_EQ(storage->Sync(), ECode::Success);
    // At first the change may still be on its way, so the safe stamp stays below it. After more
    // than a second without it, Sync stops waiting.
    EXPECT_LT(storage->LastSafePts(), pts);
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    EXPECT_EQ(storage->Sync(), ECode::Success);
    EXPECT_EQ(storage->LastSafePts(), pts);
}

TEST_F(CatalogTest, NeedsLocksAndAKnownVersion) {
    RAStorage::EInitFeedback feedback;
    Kernel_SetHost(KernelHost::Linux);
    EXPECT_EQ(Make()->Init(feedback), ECode::BadEnvironment);
    // The refusal comes before anything is created, so not even the root folder is there.
    EXPECT_FALSE(File_Exists(mRoot.c_str()));
    Kernel_SetHost(KernelHost::Hypervisor);
    EXPECT_EQ(Make()->Init(feedback), ECode::Success);
    EXPECT_EQ(feedback, RAStorage::kNewStorage);
    EXPECT_EQ(Make()->Init(feedback), ECode::Success);
    EXPECT_EQ(feedback, RAStorage::kExistingStorage);
    // The folder's name carries the version, so this looks like a catalog of a layout that isn't
    // known.
    std::filesystem::rename(mRoot + "/tidy/v1", mRoot + "/tidy/v2");
    EXPECT_EQ(Make()->Init(feedback), ECode::BadVersion);
}

TEST_F(CatalogTest, TellsHowTheLastTidyWent) {
    // Static because the callback captures nothing; it's set to 0 in the body so that a repeated
    // run starts afresh.
    static int events;
    events = 0;
    RAStorage storage(std::make_shared<HrbLib::FSObj>(mRoot),
                      [](const std::string&, const std::string&) { events++; });
    RAStorage::EInitFeedback feedback;
    ASSERT_EQ(storage.Init(feedback), ECode::Success);
    std::string time, host, name, status, reason;
    const std::string health = mRoot + "/catalog-health.txt";
    // The status is the file's first line. The note below it must outlast the rewriting of that
    // line.
    WriteFile(health, ReadFile(health) + "a note\n");
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(storage.SetHealthStatus(7, ECode::Fs), ECode::Fs);
        EXPECT_EQ(storage.SetHealthStatus(9, ECode::InvalidArgument), ECode::InvalidArgument);
    }
    // Four calls, one event: the same failure isn't reported twice, and InvalidArgument counts as
    // no failure of the tidy. That's why the name below is still 7 and not 9.
    EXPECT_EQ(events, 1);
    ASSERT_TRUE(storage.GetHealthStatus(time, host, name, status, reason));
    EXPECT_EQ(name + " " + status + " " + reason, "7 unhealthy fs");
    EXPECT_EQ(storage.SetHealthStatus(8, ECode::Success), ECode::Success);
    ASSERT_TRUE(storage.GetHealthStatus(time, host, name, status, reason));
    // The reason is empty once a tidy went well, hence the space at the end.
    EXPECT_EQ(name + " " + status + " " + reason, "8 healthy ");
    EXPECT_TRUE(ReadFile(health).ends_with(" healthy\na note\n"));
    WriteFile(health, "too few words\n");
    EXPECT_FALSE(storage.GetHealthStatus(time, host, name, status, reason));
}

}  // namespace
