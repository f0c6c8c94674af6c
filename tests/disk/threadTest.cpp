// Disks that many threads use at once.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <list>
#include <thread>

#include "base/bitVector.h"
#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"
#include "platform/hostRuntime.h"
#include "support/diskFixture.h"
#include "support/testAIOMgr.h"
#include "system/preference.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t capacity = 6000;
constexpr int numThreads = 4;

using DiskThreadTest = DiskTest;

// Runs with each I/O manager.
class ManagerTest : public DiskTest, public testing::WithParamInterface<const char*> {
protected:
    ManagerTest() {
        // The preferences come first, so that the queue size is set before the managers start. The
        // destructor goes the other way round and keeps the preferences until the runtime has
        // stopped.
        Preference_DisableUserPreferences();
        Preference_Init();
        Preference_SetFromString("aioMgr.eventQueueSize=256", true);
        EXPECT_TRUE(HostRuntime_Start());
        AIOGeneric_InitEx(4);
        EXPECT_TRUE(AioKernel_PowerOn());
    }
    ~ManagerTest() override {
        HostRuntime_Stop();
        Preference_Exit();
    }

    // A new disk, opened with the manager.
    DiskLibHandle Make(const DiskKind& kind, const std::string& path, bool encrypted) {
        DiskLibCreateParam param = Param(kind.type, path, capacity);
        kind.Adjust(&param);
        if (encrypted) {
            Encrypt(&param);
        }
        keys = encrypted ? ring : nullptr;
        EXPECT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = OPEN_LOCK | OPEN_NO_LOCK_RETRY;
        request.cryptoParams = keys;
        request.aioMgrName = GetParam();
        DiskLibHandle disk = nullptr;
        EXPECT_DISK_OK(DiskLib_OpenEx(&request, &disk));
        return disk;
    }

    const TestAIOMgr manager;
    KeySafeUserRing* keys = nullptr;
};

INSTANTIATE_TEST_SUITE_P(, ManagerTest,
                         testing::Values("Simple", "Generic", "Kernel", TestAIOMgr::name),
                         [](const auto& info) { return std::string(info.param); });

// Each thread gets its own copy of work and its number from 0 to 3. All are joined before this
// returns, so work may refer to locals of the caller. An assertion that fails in work ends that
// thread's part, not the others.
template <typename Work>
void InThreads(Work work) {
    std::vector<std::thread> threads;
    for (int i = 0; i < numThreads; i++) {
        threads.emplace_back([=] { work(i); });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

// A request with a callback, and the memory that it needs until then.
struct Pending {
    std::vector<uint64_t> data;
    std::atomic<int> calls = 0;
    std::atomic<DiskLibError> error = DISKLIB_ASYNC;
};

void Done(void* clientData, DiskLibError error) {
    auto* pending = static_cast<Pending*>(clientData);
    // The error is stored before the call is counted: who waits looks at calls first and then
    // reads error, perhaps in another thread.
    pending->error = error;
    pending->calls++;
}

// Each word of a sector names the write and the sector.
void Fill(std::vector<uint64_t>* data, uint64_t write, uint64_t start) {
    for (size_t i = 0; i < data->size(); i++) {
        (*data)[i] = write << 32 | (start + i * sizeof(uint64_t) / sectorSize);
    }
}

// Sends 100 requests of random kind and place, with up to 8 in flight. Request i uses slot i % 8
// and first waits for the request that had the slot, as its memory is in use until the callback.
// The seed is the thread's number, so the threads draw different requests.
void ReadAndWrite(DiskLibHandle disk, int thread, bool readOnly) {
    std::mt19937 random(thread);
    std::vector<Pending> pending(8);
    for (int i = 0; i < 100; i++) {
        const uint64_t count = 1 + random() % 60;
        // A place in the first quarter times 1 to 4, so that the threads overlap. It stays inside
        // the disk: with a count of 60 the last start is 1439 * 4 = 5756, and the request ends at
        // 5816.
        const uint64_t start = random() % (capacity / 4 - count) * (1 + random() % 4);
        Pending& request = pending[i % pending.size()];
        if (i >= static_cast<int>(pending.size())) {
            while (request.calls == 0) {
                ASSERT_DISK_OK(DiskLib_Wait(disk));
            }
            ASSERT_DISK_OK(request.error);
        }
        request.calls = 0;
        request.data.assign(count * sectorSize / sizeof(uint64_t), 0);
        const bool read = readOnly || random() % 2 == 0;
        const bool wait = random() % 2 == 0;
        // Numbers of writes differ between threads and are never 0: thread 0 uses 4, 8 and so on,
        // thread 3 uses 7, 11 and so on. A word of 0 therefore means that nothing was written.
        Fill(&request.data, read ? 0 : uint64_t{1} * (i + 1) * numThreads + thread, start);
        // Without a callback the call returns when the request is done; with one it returns
        // DISKLIB_ASYNC. The first way calls Done by hand, so that the slot looks the same to
        // whoever takes it next.
        const DiskLibError error = read ? DiskLib_Read(disk, start, count, request.data.data(),
                                                       wait ? nullptr : Done, &request)
                                        : DiskLib_Write(disk, start, count, request.data.data(),
                                                        wait ? nullptr : Done, &request);
        ASSERT_EQ(error, wait ? DISKLIB_SUCCESS : DISKLIB_ASYNC);
        if (wait) {
            Done(&request, error);
        }
        if (i % 20 == 0) {
            ASSERT_DISK_OK(DiskLib_Sync(disk, nullptr, nullptr));
        }
    }
    ASSERT_DISK_OK(DiskLib_Wait(disk));
    // Each slot has been used, as 100 requests went through 8 of them. Waiting for all of them
    // also keeps pending alive until the last callback, which writes into it.
    for (const Pending& request : pending) {
        while (request.calls == 0) {
            ASSERT_DISK_OK(DiskLib_Wait(disk));
        }
        EXPECT_EQ(request.calls, 1);
        EXPECT_DISK_OK(request.error);
    }
}

// Every sector is empty or whole from one write to it.
void ExpectWholeSectors(DiskLibHandle disk) {
    // Which of several overlapping writes wins isn't checked, since their order is open. Within a
    // sector, though, all words have to be equal: a mix would mean that a sector was torn between
    // two writes.
    std::vector<uint64_t> data(capacity * sectorSize / sizeof(uint64_t));
    ASSERT_DISK_OK(DiskLib_Read(disk, 0, capacity, data.data(), nullptr, nullptr));
    for (uint64_t sector = 0; sector < capacity; sector++) {
        const uint64_t* words = &data[sector * sectorSize / sizeof(uint64_t)];
        ASSERT_TRUE(words[0] == 0 || (words[0] & UINT32_MAX) == sector) << sector;
        ASSERT_TRUE(std::all_of(words, words + sectorSize / sizeof(uint64_t), [=](uint64_t word) {
            return word == words[0];
        })) << sector;
    }
}

TEST_P(ManagerTest, RequestsThatOverlapLeaveWholeSectors) {
    const std::string path = folder / "disk.qld";
    for (const DiskKind& kind : diskKinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            const bool stream = kind.type == DISKLIB_CREATE_STREAM_OPTIMIZED;
            DiskLibHandle disk = Make(kind, path, encrypted);
            ASSERT_NE(disk, nullptr);
            if (stream) {  // can't be written to out of order
                std::vector<uint64_t> data(capacity * sectorSize / sizeof(uint64_t));
                Fill(&data, 1, 0);
                ASSERT_DISK_OK(DiskLib_Write(disk, 0, capacity, data.data(), nullptr, nullptr));
            }
            InThreads([=](int thread) { ReadAndWrite(disk, thread, stream); });
            ExpectWholeSectors(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            // The first look goes through the handle that was used, the second sees what has
            // reached the file. The new handle isn't given the manager's name.
            disk = Open(path, OPEN_LOCK, keys);
            ASSERT_NE(disk, nullptr);
            ExpectWholeSectors(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
        }
    }
}

TEST_P(ManagerTest, EveryKindKeepsWhatWasWritten) {
    const std::string path = folder / "disk.qld";
    for (const DiskKind& kind : diskKinds) {
        for (const bool encrypted : {false, true}) {
            SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : ""));
            DiskLibHandle disk = Make(kind, path, encrypted);
            ASSERT_NE(disk, nullptr);
            DiskModel model(capacity, 1);
            if (kind.type == DISKLIB_CREATE_STREAM_OPTIMIZED) {
                model.WriteInOrder(disk);
            } else {
                model.WriteRandomly(disk, 100);
            }
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            disk = Open(path, OPEN_LOCK, keys);
            ASSERT_NE(disk, nullptr);
            model.ExpectEqual(disk);
            ASSERT_DISK_OK(DiskLib_Close(disk));
            ASSERT_DISK_OK(DiskLib_Unlink(path.c_str(), keys));
        }
    }
}

// Requests that end inside a grain, with the next ones already waiting.
TEST_P(ManagerTest, AStreamIsWrittenInTheOrderOfTheRequests) {
    std::mt19937 random(1);
    for (const bool encrypted : {false, true}) {
        const std::string path = folder / (encrypted ? "encrypted" : "plain");
        DiskLibHandle disk = Make(diskKinds[2], path, encrypted);
        ASSERT_NE(disk, nullptr);
        // A list, because the address of each request goes to its callback and must stay the same
        // while more are added.
        std::list<Pending> requests;
        for (uint64_t start = 0; start < capacity;) {
            const uint64_t count = std::min(1 + random() % 200, capacity - start);
            Pending& request = requests.emplace_back();
            request.data.resize(count * sectorSize / sizeof(uint64_t));
            Fill(&request.data, requests.size(), start);
            EXPECT_EQ(DiskLib_Write(disk, start, count, request.data.data(), Done, &request),
                      DISKLIB_ASYNC);
            start += count;
        }
        std::vector<uint64_t> expected;
        // The requests follow each other without gaps, so their data in the order of the list is
        // what the disk should contain from sector 0 to the end.
        for (const Pending& request : requests) {
            while (request.calls == 0) {
                ASSERT_DISK_OK(DiskLib_Wait(disk));
            }
            ASSERT_DISK_OK(request.error);
            expected.insert(expected.end(), request.data.begin(), request.data.end());
        }
        std::vector<uint64_t> data(expected.size());
        ASSERT_DISK_OK(DiskLib_Read(disk, 0, capacity, data.data(), nullptr, nullptr));
        EXPECT_TRUE(data == expected);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }
}

// Reads on, from callback to callback, as long as there is something left to do.
struct Chain {
    DiskLibHandle disk;
    std::atomic<int> left;
    std::atomic<bool> ended = false;
    char buffer[sectorSize] = {};

    // Each callback starts the next read, so a chain has one request in flight and can use one
    // buffer for all of them. With left at 20000 there are 20000 reads, and the call after them
    // sets ended. That is the callback's last access to the chain, which may go away once AwaitEnd
    // has returned.
    void Next() {
        if (left-- > 0) {
            EXPECT_EQ(DiskLib_Read(disk, 0, 1, buffer, GoOn, this), DISKLIB_ASYNC);
        } else {
            ended = true;
        }
    }
    static void GoOn(void* chain, DiskLibError error) {
        EXPECT_DISK_OK(error);
        static_cast<Chain*>(chain)->Next();
    }
    void AwaitEnd() {
        while (!ended) {
            ASSERT_DISK_OK(DiskLib_Wait(disk));
        }
    }
};

TEST_P(ManagerTest, LongChainsOfRequestsNeedNoStack) {
    const DiskLibHandle disk = Make(diskKinds[0], folder / "disk.qld", false);
    ASSERT_NE(disk, nullptr);
    // A manager that ran each callback inside the call that queued its request would nest Next,
    // the read and GoOn up to 20000 times.
    Chain chain = {disk, 20000};
    chain.Next();
    chain.AwaitEnd();
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// Which can come before the call that queued its request has returned.
TEST_P(ManagerTest, TheLastCallbackMayCloseTheDisk) {
    const std::string name = GetParam();
    if (name != "Simple" && name != "Generic") {
        GTEST_SKIP() << "its files are closed by other threads than it completes on";
    }
    struct Reads {
        DiskLibHandle disk;
        // Starts at the full number instead of being counted up, so it can't reach 0 before the
        // last read has been queued, even if the earlier ones are done by then.
        std::atomic<int> left = 8;
        std::atomic<bool> closed = false;
        char buffers[8][sectorSize] = {};
    };
    for (int i = 0; i < 40; i++) {
        const std::string path = folder / (std::to_string(i) + ".qld");
        Reads reads = {Make(diskKinds[i % 2 * 3], path, i % 4 == 0)};
        ASSERT_NE(reads.disk, nullptr);
        ASSERT_DISK_OK(DiskLib_Write(reads.disk, 0, 1, reads.buffers[0], nullptr, nullptr));
        const auto done = [](void* data, DiskLibError error) {
            auto* all = static_cast<Reads*>(data);
            EXPECT_DISK_OK(error);
            if (--all->left == 0) {
                // The close happens inside the callback. closed is set after it, as the callback's
                // last use of reads, which goes away soon after the test sees it.
                EXPECT_DISK_OK(DiskLib_Close(all->disk));
                all->closed = true;
            }
        };
        const DiskLibHandle disk = reads.disk;
        for (char* buffer : reads.buffers) {
            EXPECT_EQ(DiskLib_Read(disk, 0, 1, buffer, done, &reads), DISKLIB_ASYNC);
        }
        // No DiskLib_Wait here: the callback may have closed the disk already.
        while (!reads.closed) {
            std::this_thread::yield();
        }
    }
}

TEST_P(ManagerTest, WhoWaitsForARequestDoesntWaitForThoseOfOthers) {
    const DiskLibHandle disk = Make(diskKinds[0], folder / "disk.qld", false);
    ASSERT_NE(disk, nullptr);
    std::vector<char> data(65536, 'x');
    ASSERT_DISK_OK(DiskLib_Write(disk, 0, 1, data.data(), nullptr, nullptr));
    Chain chains[] = {{disk, INT_MAX}, {disk, INT_MAX}};  // one is always in flight
    std::thread others([&] {
        for (Chain& chain : chains) {
            chain.Next();
        }
        for (Chain& chain : chains) {
            chain.AwaitEnd();
        }
    });
    // If a wait included the requests of others, these calls wouldn't return, as the chains keep
    // reading. The bound leaves room for the read, which starts 64 sectors later: the last start
    // is 5760, and its read ends at 5952.
    for (uint64_t start = 0; start < capacity - 128; start += 128) {
        EXPECT_DISK_OK(DiskLib_Write(disk, start, 128, data.data(), nullptr, nullptr));
        EXPECT_DISK_OK(DiskLib_Read(disk, start + 64, 128, data.data(), nullptr, nullptr));
    }
    for (Chain& chain : chains) {
        // The read in flight ends its chain: its callback finds nothing left and sets ended. The
        // thread is joined before the close, so that no request is under way then.
        chain.left = 0;
    }
    others.join();
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

void Ask(DiskLibHandle disk) {
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    EXPECT_EQ(info->capacity, capacity);
    DiskLib_FreeInfo(info);
    DiskLibSizeInfo size = {};
    EXPECT_DISK_OK(DiskLib_GetSize(disk, 0, 1, &size));
    uint64_t chunkSize = 0;
    BitVector* chunks = nullptr;
    EXPECT_DISK_OK(DiskLib_GetAllocatedChunksAll(disk, 0, 0, &chunkSize, &chunks));
    BitVector_Free(chunks);
    uint32_t contentID = 0;
    EXPECT_DISK_OK(DiskLib_GetContentID(disk, &contentID));
    free(DiskLib_GetLastBrokenFile());
    DiskLib_Periodic();
}

TEST_F(DiskThreadTest, DisksAreMadeAskedAndDeletedAtTheSameTime) {
    const std::string sharedPath = folder / "shared.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, sharedPath, capacity);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    const DiskLibHandle shared = Open(sharedPath);
    ASSERT_NE(shared, nullptr);
    // Filled before the threads start, so the vector doesn't move while they use it. Each entry
    // has a file of its own: with five kinds, thread 2 would have entries 10 to 14.
    std::vector<DiskLibCreateParam> params;
    for (int thread = 0; thread < numThreads; thread++) {
        for (const DiskKind& kind : diskKinds) {
            params.push_back(
                Param(kind.type, folder / std::to_string(params.size()) + ".qld", capacity));
            kind.Adjust(&params.back());
        }
    }
    InThreads([&](int thread) {
        const std::string key = "key" + std::to_string(thread);
        for (size_t i = 0; i < std::size(diskKinds); i++) {
            DiskLibCreateParam& own = params[thread * std::size(diskKinds) + i];
            ASSERT_DISK_OK(DiskLib_Create(&own, nullptr, nullptr));
            DiskModel model(capacity, thread);
            const DiskLibHandle disk = Open(own.fileName);
            ASSERT_NE(disk, nullptr);
            model.WriteInOrder(disk);
            Ask(disk);
            // Each thread has its own key and its own 8 sectors on the shared disk, so the value
            // read back must be its own, though others write at the same time.
            EXPECT_DISK_OK(DiskLib_DBSet(shared, key.c_str(), std::to_string(i).c_str()));
            EXPECT_DISK_OK(
                DiskLib_Write(shared, thread * 8, 8, model.data.data(), nullptr, nullptr));
            Ask(shared);
            char* value = nullptr;
            EXPECT_DISK_OK(DiskLib_DBGet(shared, key.c_str(), &value));
            EXPECT_STREQ(value, std::to_string(i).c_str());
            free(value);
            // No file has this name. The error must be the one of this open, whatever the other
            // threads are doing.
            DiskLibHandle missing = nullptr;
            EXPECT_EQ(DiskLib_Open((folder / key).c_str(), OPEN_LOCK, nullptr, &missing),
                      DISKLIB_FILENOTFOUND);
            model.ExpectEqual(disk);
            EXPECT_DISK_OK(DiskLib_Close(disk));
            EXPECT_DISK_OK(DiskLib_Unlink(own.fileName, nullptr));
        }
    });
    EXPECT_DISK_OK(DiskLib_Close(shared));
}

}  // namespace
