// What the catalog's storage is made of.
#include <google/protobuf/descriptor.pb.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "catalog/fileVClockInt.h"
#include "catalog/future_shard_item.pb.h"
#include "catalog/metadata.pb.h"
#include "catalog/optimisticFileMutexInt.h"
#include "catalog/shardRecordInt.h"
#include "catalog/shardStatesInt.h"
#include "catalog/sync_token.pb.h"
#include "catalog/tributaryInt.h"
#include "catalogFixture.h"

namespace {

using HrbLib::FileVClock;
using HrbLib::FS;
using HrbLib::OptimisticFileMutex;
using std::chrono::milliseconds;

TEST(CatalogRecordsTest, AreWhatOtherHostsWrite) {
    // Gives the name of the .proto file that a message comes from and the encoded size of its
    // schema. An added or removed field changes the size; a change that keeps the length goes
    // unnoticed.
    const auto size = [](const google::protobuf::Message& message) {
        google::protobuf::FileDescriptorProto file;
        message.GetDescriptor()->file()->CopyTo(&file);
        return file.name() + " " + std::to_string(file.ByteSizeLong());
    };
    EXPECT_EQ(size(HrbLib::Proto::Metadata()), "metadata.proto 119");
    EXPECT_EQ(size(HrbLib::Proto::StorageData()), "storage_data.proto 670");
    EXPECT_EQ(size(::Proto::Future::ShardItem()), "future_shard_item.proto 419");
    EXPECT_EQ(size(::Proto::ShardItem()), "shard_item.proto 357");
    EXPECT_EQ(size(::Proto::SyncToken()), "sync_token.proto 85");

    // A change that a later version wrote keeps what this one doesn't know.
    ::Proto::Future::ShardItem future;
    future.set_action(::Proto::Future::kShardActionFuture);
    future.set_pts(5);
    future.set_future(9);
    ::Proto::ShardItem item;
    ASSERT_TRUE(item.ParseFromString(future.SerializeAsString()));
    EXPECT_EQ(item.action(), ::Proto::kShardActionUnknown);
    // The older type has no field for the 9, yet parsing and writing it again brings the 9 back.
    EXPECT_TRUE(future.ParseFromString(item.SerializeAsString()));
    EXPECT_EQ(future.future(), 9);

    item.Clear();
    item.set_action(::Proto::kShardActionNewShard);
    item.set_pts(5);
    const std::string record = HrbLib::EncodeShardRecord(item);
    // The first four bytes are left out of the comparison. The explicit 8 is needed because the
    // literal would otherwise end at its first zero byte.
    EXPECT_EQ(record.substr(4), std::string("\x04\0\0\0\x08\x01\x10\x05", 8));
    EXPECT_EQ(HrbLib::DecodeShardRecord(record.data(), record.size(), item), record.size());
    // Decoding returns the number of bytes used, and 0 for a record that lacks even its last byte,
    // so a reader can tell a cut record from a whole one.
    EXPECT_EQ(HrbLib::DecodeShardRecord(record.data(), record.size() - 1, item), 0);

    const HrbLib::CatalogKey key = KeyOf(0);
    EXPECT_EQ(key.Bytes().substr(0, 4), std::string("d\0\0\0", 4));
    EXPECT_NE(key.Hash(), KeyOf(1).Hash());
    // The combined hash of two words: boost's, by hand.
    EXPECT_EQ(HrbLib::CatalogKey().Hash(), 0xE6546B64u * 0xC6A4A7935BD1E995u + 0xE6546B64u);
}

TEST(CatalogRecordsTest, NameFiles) {
    using HrbLib::ExtractShardPts;
    using HrbLib::ExtractTidyIndex;
    EXPECT_EQ(ExtractShardPts("/x/shard/shard_42.dat"), 42);
    EXPECT_EQ(ExtractShardPts("shard_42.dat.full"), 42);
    // 0 stands for "not a shard". Temporary names must give it too, or a file that is still being
    // written would be read as a shard.
    for (const char* const name : {"shard_42.dat.tmp", ".tmp-shard_42.dat", "shard_.dat", ".dat",
                                   "shard_4x2.dat", "xshard_42.dat", "shard_42.full", ""}) {
        EXPECT_EQ(ExtractShardPts(name), 0) << name;
    }
    EXPECT_EQ(ExtractTidyIndex("7.dat"), 7);
    // Unlike a shard, a tidy has no .full form, so that ending is refused here.
    for (const char* const name : {"7.dat.full", "7x.dat", ".dat", "tidy7", "7.dat.~tmp"}) {
        EXPECT_EQ(ExtractTidyIndex(name), 0) << name;
    }
}

// The safe stamp is the smallest last stamp of the shards, carried on over the stamps seen right
// after it, and held down by SetListed. This rests on stamps rising within a shard.
TEST(ShardStatesTest, KnowsUpToWhereNothingIsMissing) {
    HrbLib::ShardStates shards;
    EXPECT_EQ(shards.LastSafePts(), 0);
    shards.Add(1);
    shards.Add(2);
    shards.SetListed(20);
    // Plays one pass over a shard: it notes the new stamps as seen, moves the shard's last stamp
    // to the final one and hands both to Finish.
    const auto read = [&](uint32_t shard, std::initializer_list<uint32_t> stamps) {
        HrbLib::ShardState state = *shards.Find(shard);
        HrbLib::PtsIntervals seen;
        for (const uint32_t pts : stamps) {
            seen.Add(pts, pts);
            state.lastPts = pts;
        }
        shards.Finish(shard, state, seen);
    };
    read(1, {3, 5, 6});
    EXPECT_EQ(shards.LastSafePts(), 3);  // 4 may be in the other one
    // The shards now end at 6 and 8. The smaller is 6, and 7 was not seen, so it stops there.
    read(2, {4, 8});
    EXPECT_EQ(shards.LastSafePts(), 6);  // 7 may still come
    // Now they end at 9 and 8. Neither can bring a 7 any more, so 8 is safe, and 9 follows because
    // it was seen.
    read(1, {9});
    EXPECT_EQ(shards.LastSafePts(), 9);  // 7 never does
    read(1, {21});
    read(2, {22});
    EXPECT_EQ(shards.LastSafePts(), 20);  // there may be shards that nobody has looked for
    // A tidy holds whatever came up to its stamp, so it lifts the limit past the 20 that was
    // listed.
    shards.SetTidy(30);
    EXPECT_EQ(shards.LastSafePts(), 30);
}

// A file system that fails now and then.
class MoodyFS : public FS {
public:
    ECode Rename(const std::string& source, const std::string& target) override {
        // Counts failed attempts as well, which lets a test see how often a caller tried. With an
        // error set, no file is touched.
        renames++;
        return rename != ECode::Success ? (tse::SetError(rename), rename)
                                        : FS::Rename(source, target);
    }
    ECode List(EPathType type, const std::string& directory, const std::string& prefix,
               std::vector<std::string>& entries) override {
        const ECode result = FS::List(type, directory, prefix, entries);
        // Plays a listing that lags behind: the call still succeeds but shows nothing. It happens
        // once, so a caller that looks again gets the true entries.
        if (hideOnce) {
            hideOnce = false;
            entries.clear();
        }
        return result;
    }

    ECode rename = ECode::Success;
    // Atomic because several threads rename through one file system; the other two fields are
    // changed while no such thread runs.
    std::atomic<int> renames = 0;
    bool hideOnce = false;
};

TEST(FileVClockTest, GivesEachValueOnce) {
    const TempDir folder;
    const auto fs = std::make_shared<MoodyFS>();
    FileVClock clock(fs);
    clock.Attach(folder / "vclock", nullptr);
    ASSERT_EQ(clock.Init(), ECode::Success);
    std::vector<std::thread> threads;
    std::atomic<uint64_t> sum = 0;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int j = 0; j < 25; j++) {
                uint32_t value = 0;
                EXPECT_EQ(clock.Tick(value), ECode::Success);
                sum += value;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    // Four threads with 25 ticks each draw 1 to 100, which add up to 5050.
    EXPECT_EQ(sum, 100 * 101 / 2);

    uint32_t value = 0;
    // The clock's value is part of its file's name. With two files there, the higher value must
    // win and the lower file must go.
    WriteFile(folder / "vclock/vclock-0", "");  // made by a host that saw none
    EXPECT_EQ(clock.Current(value), ECode::Success);
    EXPECT_EQ(value, 100);
    EXPECT_FALSE(std::filesystem::exists(folder / "vclock/vclock-0"));
    // One empty listing must not be taken for a missing clock.
    fs->hideOnce = true;
    EXPECT_EQ(clock.Current(value), ECode::Success);
    EXPECT_EQ(clock.Raise(120), ECode::Success);
    // Raising to a lower value succeeds without effect, so the next tick gives 121 and not 111.
    EXPECT_EQ(clock.Raise(110), ECode::Success);
    EXPECT_EQ(clock.Tick(value), ECode::Success);
    EXPECT_EQ(value, 121);

    fs->renames = 0;
    fs->rename = ECode::Fs;
    EXPECT_EQ(clock.Tick(value), ECode::Unable);
    // A tick moves the clock by a rename, and gives up after 32 failed ones. The file is still
    // vclock-121 then, which the next step removes.
    EXPECT_EQ(fs->renames, 32);
    std::filesystem::remove(folder / "vclock/vclock-121");
    // With no file left, the clock reports an error instead of a made-up value.
    EXPECT_EQ(clock.Current(value), ECode::Unexpected);
    tse::IgnoreError();
}

TEST(OptimisticFileMutexTest, LetsOneHostAtATimeIn) {
    const TempDir folder;
    std::atomic<int> inside = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([&] {
            for (int j = 0; j < 5; j++) {
                // There is no unlock call: the lock is given back as the mutex goes out of scope,
                // after inside has gone down again.
                OptimisticFileMutex mutex(folder.path(), "lock", std::make_shared<FS>());
                EXPECT_EQ(mutex.Lock(milliseconds(10), std::chrono::seconds(20)), ECode::Success);
                // Any other number means that two threads were in at once.
                EXPECT_EQ(++inside, 1);
                std::this_thread::yield();
                inside--;
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
}

TEST(OptimisticFileMutexTest, BreaksTheLocksOfTheDead) {
    const TempDir folder;
    const auto fs = std::make_shared<MoodyFS>();
    // The mutex ends as the lambda returns, so a lock that was won is already released when the
    // folder is checked.
    const auto lock = [&](const std::string& id, milliseconds timeout) {
        OptimisticFileMutex mutex(folder.path(), "lock", fs);
        return mutex.Lock(id, milliseconds(0), timeout);
    };
    // The last number of the name decides here: a lock with 50 counts as dead within the five
    // seconds, while one with 60000 outlasts the 50 ms that its rival waits.
    WriteFile(folder / "lock 00000000 0 other 50", "");
    // A name that can't be parsed must not block the lock for good, so it's cleared away too.
    WriteFile(folder / "lock unreadable", "");
    EXPECT_EQ(lock("own", std::chrono::seconds(5)), ECode::Success);
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));

    WriteFile(folder / "lock 00000000 0 other 60000", "");
    EXPECT_EQ(lock("own", milliseconds(50)), ECode::Timeout);
    std::filesystem::remove(folder / "lock 00000000 0 other 60000");
    fs->hideOnce = true;  // the own file isn't in the listing yet
    EXPECT_EQ(lock("own", std::chrono::seconds(5)), ECode::Success);
    // Spaces separate the parts of a lock's file name, so an id may not hold one.
    EXPECT_EQ(lock("two words", milliseconds(50)), ECode::InvalidArgument);
    EXPECT_EQ(lock(std::string(129, 'x'), milliseconds(50)), ECode::InvalidArgument);
    // This also covers the attempt that timed out: it had to take its own file back.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path()));
    tse::IgnoreError();
}

TEST(TributaryTest, WaitsForBorrowersBeforeAnObjectGoes) {
    HrbLib::TributaryMap<std::string, std::atomic<int>> map;
    ASSERT_EQ(map.Subscribe("a", std::make_shared<std::atomic<int>>(0)), ECode::Success);
    EXPECT_EQ(map.Subscribe("a", nullptr), ECode::Exists);
    std::atomic<bool> removed = false;
    std::thread remover;
    {
        const auto guard = map.GetInterface("a");
        ASSERT_EQ(guard.Check(), ECode::Success);
        remover = std::thread([&] {
            map.Unsubscribe("a");
            removed = true;
        });
        // Once borrowing fails, Unsubscribe has surely begun and turns new borrowers away. Without
        // this wait, removed could be false just because the thread hadn't started.
        while (map.GetInterface("a").Check() == ECode::Success) {
            std::this_thread::yield();
        }
        EXPECT_FALSE(removed);
        // The borrowed object is still usable. The guard ends with this block, before the join;
        // joining inside it would wait forever.
        ++*guard.operator->();
    }
    remover.join();
    map.Unsubscribe("a");
    EXPECT_TRUE(map.Keys().empty());

    HrbLib::TributaryArray<int> array;
    // These become result codes: 100 is Success and 601 is Db. The two objects with 100 are both
    // accepted, so it's the pointer and not the value that makes a duplicate.
    const int codes[] = {100, 601, 100};
    std::vector<std::shared_ptr<int>> objects;
    for (const int code : codes) {
        objects.push_back(std::make_shared<int>(code));
        EXPECT_EQ(array.Subscribe(objects.back()), ECode::Success);
    }
    EXPECT_EQ(array.Subscribe(objects[0]), ECode::Exists);
    int calls = 0;
    const auto call = [&](const std::shared_ptr<int>& object) {
        calls++;
        return static_cast<ECode>(*object);
    };
    EXPECT_EQ(array.Dispatch(call), ECode::Db);
    // Dispatch stops at the first failure, so the third object isn't called.
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(array.Unsubscribe(objects[1]), ECode::Success);
    EXPECT_EQ(array.Unsubscribe(objects[1]), ECode::NotFound);
    EXPECT_EQ(array.Dispatch(call), ECode::Success);
    tse::IgnoreError();
}

TEST(CatalogLoggerTest, WritesWhatItsFolderAsksFor) {
    const TempDir folder;
    // Makes a new logger each time, so that it meets the folder's level files as they are now. The
    // log is emptied after reading, so the next call returns its own lines only.
    const auto log = [&] {
        HrbLib::Logger logger("part", folder.path(), "name", HrbLib::Logger::kFileLog);
        logger.LogMessage("Here", 12, HrbLib::Logger::kInfo, "news");
        logger.LogMessage("Here", 13, HrbLib::Logger::kVerbose, "detail");
        const std::string path = folder / (HrbLib::HostNameText() + "-name.log");
        const std::string text = ReadFile(path);
        std::filesystem::resize_file(path, 0);
        return text;
    };
    const std::string text = log();
    EXPECT_NE(text.find("\tpart\tInfo   \tHere:12\tnews\n"), std::string::npos);
    EXPECT_EQ(text.find("detail"), std::string::npos);
    WriteFile(folder / "LogLevel.Trace", "");
    EXPECT_NE(log().find("detail"), std::string::npos);
    // LogLevel.Trace is still there, so this also shows that Error wins over it.
    WriteFile(folder / "LogLevel.Error", "");
    EXPECT_EQ(log(), "");

    std::filesystem::remove(folder / "LogLevel.Error");
    const std::string path = folder / (HrbLib::HostNameText() + "-name.log");
    // Fills the log to 20 MiB. The first message still goes into it, then the file is moved to the
    // .0 name and the second message starts a new one.
    std::filesystem::resize_file(path, 20 << 20);
    const std::string rest = log();  // the first message filled the file
    EXPECT_EQ(rest.find("news"), std::string::npos);
    EXPECT_NE(rest.find("detail"), std::string::npos);
    EXPECT_EQ(std::filesystem::file_size(folder / (HrbLib::HostNameText() + "-name.0")) >> 20, 20);
}

}  // namespace
