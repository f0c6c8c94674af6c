// The managers "Simple", "Generic" and "Kernel" must give the same results.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"
#include "platform/hostRuntime.h"
#include "support/logCapture.h"
#include "support/ownVolume.h"
#include "support/tempDir.h"
#include "system/preference.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
constexpr AIOMgrError noSpace = AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NO_SPACE);
constexpr size_t page = 4096;

// The letter depends on the position and the seed, so misplaced data shows up. Seeds 1 and 2
// differ at every equal position: at 0 they give 'b' and 'c'.
std::string Pattern(size_t size, int seed) {
    std::string data(size, '\0');
    for (size_t i = 0; i < size; i++) {
        data[i] = static_cast<char>('a' + (i / 7 + i * i + seed) % 26);
    }
    return data;
}

// Tries O_DIRECT for real, since some file systems refuse it at open. The file is created when it
// is missing and stays there afterwards.
bool CanBeUnbuffered(const std::string& path) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT | O_DIRECT, 0600);
    return file != -1 && close(file) == 0;
}

// Completions may run on another thread. The count is atomic and raised last; bytes and error are
// plain fields, so read them after AIOMgr_Wait or AIOMgr_Close. The atomic also makes the type
// impossible to copy, which is why vectors of it are built at their final size.
struct Outcome {
    uint64_t bytes = 0;
    AIOMgrError error = AIOMGR_ASYNC;
    std::atomic<int> calls = 0;

    static void Store(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error) {
        auto* outcome = static_cast<Outcome*>(clientData);
        // All requests in these tests are queued with token 7.
        EXPECT_EQ(token, 7U);
        outcome->bytes = bytes;
        outcome->error = error;
        outcome->calls++;
    }
};

// A buffer in several entries, at an address that is so far off a page's.
class Buffer {
public:
    // Lays the entries end to end in one block, the first of them shift bytes behind a page
    // boundary. Shift 0 gives the alignment that unbuffered files need, shift 3 breaks it.
    Buffer(const std::vector<size_t>& sizes, size_t shift) {
        for (const size_t size : sizes) {
            mSize += size;
        }
        // aligned_alloc wants a multiple of the alignment. Rounding down and adding a page gives
        // one that is large enough: 100 bytes with shift 3 take 4096, a full page with shift 0
        // takes 8192.
        mBlock = static_cast<char*>(aligned_alloc(page, (mSize + shift) / page * page + page));
        mData = mBlock + shift;
        char* next = mData;
        for (const size_t size : sizes) {
            mEntries.push_back({next, size});
            next += size;
        }
    }
    ~Buffer() {
        free(mBlock);
    }
    // A copy would free the block a second time, and its entries would point into the first
    // object's memory.
    Buffer(const Buffer&) = delete;
    Buffer& operator=(const Buffer&) = delete;

    // Without an outcome no completion is passed either, so the return value is the final result.
    // With one, both the outcome and this buffer must live until the request has completed. Reads
    // fill the buffer in spite of the const, which covers the pointers and not the bytes behind
    // them.
    AIOMgrError Queue(AIOHandle* handle, bool write, uint64_t offset, Outcome* outcome) const {
        return AIOMgr_Queue(handle, mEntries.data(), static_cast<uint32_t>(mEntries.size()), write,
                            offset, mSize, 7, outcome == nullptr ? nullptr : Outcome::Store,
                            outcome);
    }
    char* data() const {
        return mData;
    }
    size_t size() const {
        return mSize;
    }

private:
    size_t mSize = 0;
    char* mBlock;
    char* mData;
    std::vector<iovec> mEntries;
};

class ManagersTest : public testing::Test {
protected:
    // Settings come before AioKernel_PowerOn, which picks up the queue size; a later change needs
    // a power off and on, as TheKernelsQueueMayBeFull does. User preferences are turned off so
    // that those of the machine can't change the results.
    ManagersTest() {
        Preference_DisableUserPreferences();
        Preference_Init();
        Preference_SetFromString("aioMgr.eventQueueSize=256", true);
        EXPECT_TRUE(HostRuntime_Start());
        AIOMgr_Init();
        AIOGeneric_InitEx(4);
        EXPECT_TRUE(AioKernel_PowerOn());
    }
    ~ManagersTest() override {
        HostRuntime_Stop();
        AIOMgr_Cleanup();
        Preference_Exit();
    }

    // Returns null after a failed open, which is recorded but doesn't stop the test.
    static AIOHandle* Open(const std::string& path, uint32_t access, const char* manager) {
        AIOHandle* handle = nullptr;
        EXPECT_EQ(AIOMgr_Open(&handle, path.c_str(), access, FILEIO_OPEN_CREATE, manager),
                  AIOMGR_SUCCESS);
        return handle;
    }

    TempDir folder;
};

class AIOMgrsTest : public ManagersTest, public testing::WithParamInterface<const char*> {};

// The empty prefix and the name function make the tests end in "/Simple", "/Generic" or "/Kernel"
// instead of an index.
INSTANTIATE_TEST_SUITE_P(, AIOMgrsTest, testing::Values("Simple", "Generic", "Kernel"),
                         [](const auto& info) { return std::string(info.param); });

// One request against a file of fileSize bytes. The entries are lengths that follow each other in
// the buffer, and missing is the part of their sum that a read can't deliver.
struct Case {
    const char* name;
    bool write;
    size_t fileSize;
    uint64_t offset;
    std::vector<size_t> entries;
    AIOMgrError error = AIOMGR_SUCCESS;
    uint64_t missing = 0;  // bytes
};

// Requests that every manager serves, also on files opened unbuffered.
const Case alignedCases[] = {
    {"read one", false, 3 * page, page, {page}},
    {"read several", false, 5 * page, page, {page, 512, 512, 2 * page - 1024}},
    {"read over the end", false, page + 1000, page, {page}, AIOMGR_END_OF_FILE, page - 1000},
    {"read several over the end", false, 2 * page, 0, {page, 2 * page}, AIOMGR_END_OF_FILE, page},
    {"read at the end", false, page, page, {512}, AIOMGR_END_OF_FILE, 512},
    {"read behind the end", false, page, 5 * page, {512}, AIOMGR_END_OF_FILE, 512},
    {"write one", true, 3 * page, page, {page}},
    {"write several", true, 3 * page, 512, {512, page}},
    {"write over the end", true, page, 0, {page, 512}},
    {"write behind the end", true, 1000, 2 * page, {page}},
    {"write 20", true, 0, 0, std::vector<size_t>(20, 512)},
};

// Requests that only buffered files take, or "Generic".
const Case unalignedCases[] = {
    {"read within a block", false, page, 700, {100}},
    {"read across blocks", false, 2 * page, 500, {13, 1000, 1}},
    {"read an odd file whole", false, 1000, 0, {1000}},
    {"read over the odd end", false, 1000, 700, {150, 300}, AIOMGR_END_OF_FILE, 150},
    {"write within a block", true, page, 700, {100}},
    {"write across blocks", true, 2 * page, 500, {13, 1000, 1}},
    {"write within an odd last block", true, 1000, 900, {50}},
    {"write over the odd end", true, 1000, 900, {150, 300}},
    {"write behind the end", true, 1000, 5000, {10}},
    {"write into nothing", true, 0, 0, {3}},
};

// How a request is issued: without a completion, with one, or with one while the handle is in
// forced sync mode.
enum class Way { now, queued, forced };

// Rewrites the file, sends one request through the open handle and compares result, byte count and
// contents. With countsRest false, a read that hits the end must report 0 bytes, and what lies in
// the buffer is not looked at.
void RunCase(AIOHandle* handle, const std::string& path, const Case& each, size_t shift, Way way,
             bool countsRest) {
    std::string contents = Pattern(each.fileSize, 1);
    // The handle stays open across cases, so this has to change the same file in place rather than
    // put a new one under its name.
    WriteFile(path, contents);
    const Buffer buffer(each.entries, shift);
    const std::string data = Pattern(buffer.size(), 2);
    // Reads start with this data in the buffer too. It has another seed than the file, so bytes
    // that never arrived aren't taken for file contents.
    data.copy(buffer.data(), data.size());

    Outcome outcome;
    if (way == Way::now) {
        EXPECT_EQ(buffer.Queue(handle, each.write, each.offset, nullptr), each.error);
    } else {
        if (way == Way::forced) {
            AIOMgr_ForceSyncMode(handle, true);
        }
        // Forced sync mode doesn't change the contract: the call still returns AIOMGR_ASYNC and
        // the completion still runs once.
        EXPECT_EQ(buffer.Queue(handle, each.write, each.offset, &outcome), AIOMGR_ASYNC);
        AIOMgr_Wait(handle);
        EXPECT_EQ(outcome.calls, 1);
        EXPECT_EQ(outcome.error, each.error);
        // "read over the end" asks for 4096 bytes at 4096 in a file of 5096: 3096 are missing, so
        // 1000 are expected.
        EXPECT_EQ(outcome.bytes, countsRest ? buffer.size() - each.missing : 0);
        if (way == Way::forced) {
            AIOMgr_ForceSyncMode(handle, false);
        }
    }
    if (each.write) {
        // Growing fills with zeros, which is how the gap before a write behind the end must read.
        // A page written at 8192 into 1000 bytes leaves zeros from 1000 to 8191.
        contents.resize(std::max(contents.size(), each.offset + data.size()));
        contents.replace(each.offset, data.size(), data);
        EXPECT_TRUE(ReadFile(path) == contents);
    } else if (countsRest) {
        const size_t arrived = buffer.size() - each.missing;
        // substr throws when the offset lies behind the end, as in "read behind the end", so an
        // empty result is handled apart.
        EXPECT_TRUE(std::string(buffer.data(), arrived) ==
                    (arrived == 0 ? "" : contents.substr(each.offset, arrived)));
    }
}

TEST_P(AIOMgrsTest, ServesEveryKindOfRequestAlike) {
    const std::string path = folder / "file";
    WriteFile(path, "");
    // Buffered files come first, so they have been tested in full when the skip below ends the
    // test.
    for (const bool unbuffered : {false, true}) {
        if (unbuffered && !CanBeUnbuffered(path)) {
            GTEST_SKIP() << "no unbuffered files here";
        }
        const uint32_t extra = unbuffered ? uint32_t{FILEIO_OPEN_ACCESS_UNBUFFERED} : 0;
        AIOHandle* handle = Open(path, readWrite | extra, GetParam());
        for (const Way way : {Way::now, Way::queued, Way::forced}) {
            for (const Case& each : alignedCases) {
                SCOPED_TRACE(each.name);
                RunCase(handle, path, each, 0, way, true);
            }
            // On an unbuffered file only "Generic" takes requests that don't fit the blocks; the
            // other managers have done their part here.
            if (unbuffered && std::string(GetParam()) != "Generic") {
                continue;
            }
            for (const Case& each : unalignedCases) {
                SCOPED_TRACE(each.name);
                // What travels through whole blocks arrives as a whole or not at all.
                RunCase(handle, path, each, 3, way, !unbuffered || each.error == AIOMGR_SUCCESS);
            }
        }
        EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
    }
}

TEST_P(AIOMgrsTest, AFullDiskIsNoSuccess) {
    const std::string disk = folder / "disk";
    ASSERT_EQ(mkdir(disk.c_str(), 0700), 0);
    // 64k are 16 pages, less than the 20 pages of the request below.
    const OwnVolume volume(disk, "64k");
    if (!volume.IsThere()) {
        GTEST_SKIP() << "may not mount";
    }
    AIOHandle* handle = Open(disk + "/file", readWrite, GetParam());
    const Buffer buffer({10 * page, 10 * page}, 0);
    memset(buffer.data(), 'x', buffer.size());
    // The first round starts at 0, where 16 pages fit and 4 don't. The second starts at 16 * page
    // on the disk that is now full, so nothing fits. Both must report the space error along with
    // the bytes that did get written.
    for (const uint64_t fitting : {16 * page, size_t{0}}) {
        Outcome outcome;
        const uint64_t offset = 16 * page - fitting;
        EXPECT_EQ(buffer.Queue(handle, true, offset, &outcome), AIOMGR_ASYNC);
        AIOMgr_Wait(handle);
        EXPECT_EQ(outcome.error, noSpace);
        EXPECT_EQ(outcome.bytes, fitting);
        EXPECT_EQ(buffer.Queue(handle, true, offset, nullptr), noSpace);
    }
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
}

TEST_P(AIOMgrsTest, ServesManyRequestsAtATime) {
    constexpr size_t threadCount = 4;
    constexpr size_t rounds = 5;
    constexpr size_t depth = 40;  // more than are collected at once
    const std::string path = folder / "file";
    std::string contents = Pattern(threadCount * depth * page, 1);
    WriteFile(path, contents);
    std::vector<std::thread> threads;
    for (size_t t = 0; t < threadCount; t++) {
        threads.emplace_back([&, t] {
            for (size_t round = 0; round < rounds; round++) {
                AIOHandle* handle = Open(path, readWrite, GetParam());
                std::vector<Outcome> written(depth);
                std::vector<std::unique_ptr<Buffer>> buffers;
                for (size_t i = 0; i < depth; i++) {
                    // The blocks are dealt out in turn: thread 1 gets 1, 5, 9 and so on. No two
                    // threads touch the same block or the same part of contents, so contents needs
                    // no lock.
                    const size_t place = (i * threadCount + t) * page;
                    // Even requests are split into 3996 and 100 bytes, odd ones are a single page,
                    // so both shapes are in flight together.
                    buffers.push_back(std::make_unique<Buffer>(
                        i % 2 ? std::vector{page} : std::vector{page - 100, size_t{100}}, 0));
                    // The seed changes with the round, so a block left over from an earlier round
                    // would be noticed at the end.
                    const std::string data = Pattern(page, static_cast<int>(round + i));
                    data.copy(buffers[i]->data(), page);
                    data.copy(&contents[place], page);
                    EXPECT_EQ(buffers[i]->Queue(handle, true, place, &written[i]), AIOMGR_ASYNC);
                }
                // Closing waits for them.
                EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
                for (const Outcome& outcome : written) {
                    EXPECT_EQ(outcome.calls, 1);
                    EXPECT_EQ(outcome.error, AIOMGR_SUCCESS);
                }
            }
        });
    }
    for (auto& thread : threads) {
        thread.join();
    }
    EXPECT_TRUE(ReadFile(path) == contents);
}

TEST_F(ManagersTest, TheKernelsQueueMayBeFull) {
    // 5000 reads of 512 bytes, far more than a queue set up for one event is meant for. None may
    // be refused, lost or completed twice.
    constexpr size_t pieces = 5000;
    // The fixture has already powered on with 256, so the manager must be restarted to take the
    // new size.
    AioKernel_PowerOff();
    Preference_SetFromString("aioMgr.eventQueueSize=1", true);
    EXPECT_TRUE(AioKernel_PowerOn());
    const std::string contents = Pattern(page * pieces / 8, 1);
    const std::string path = folder / "file";
    WriteFile(path, contents);
    AIOHandle* handle = Open(path, readWrite, "Kernel");
    ASSERT_NE(handle, nullptr);
    std::string read(contents.size(), '\0');
    std::vector<Outcome> outcomes(pieces);
    for (size_t i = 0; i < pieces; i++) {
        // The entry lasts for one turn of the loop, while the memory it points to stays in place
        // until the handle is closed.
        const iovec entry = {&read[i * page / 8], page / 8};
        EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, false, i * page / 8, page / 8, 7, Outcome::Store,
                               &outcomes[i]),
                  AIOMGR_ASYNC);
    }
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
    for (const Outcome& outcome : outcomes) {
        EXPECT_EQ(outcome.calls, 1);
        EXPECT_EQ(outcome.error, AIOMGR_SUCCESS);
    }
    EXPECT_TRUE(read == contents);
}

// An unbuffered file takes whole blocks, so a write of 50 bytes means reading a block, changing a
// part and writing it back. About ten pieces share 512 bytes; if two such updates overlapped, one
// would undo the other.
TEST_F(ManagersTest, WritesToOneBlockDontLoseEachOther) {
    constexpr size_t pieceSize = 50;
    constexpr size_t pieces = 400;
    const std::string path = folder / "file";
    if (!CanBeUnbuffered(path)) {
        GTEST_SKIP() << "no unbuffered files here";
    }
    AIOHandle* handle = Open(path, readWrite | FILEIO_OPEN_ACCESS_UNBUFFERED, "Generic");
    const std::string contents = Pattern(pieceSize * pieces, 3);
    std::vector<Outcome> outcomes(pieces);
    for (size_t i = 0; i < pieces; i++) {
        // iovec has no const variant; a write leaves the bytes as they are.
        const iovec entry = {const_cast<char*>(&contents[i * pieceSize]), pieceSize};
        AIOMgr_Queue(handle, &entry, 1, true, i * pieceSize, pieceSize, 7, Outcome::Store,
                     &outcomes[i]);
    }
    EXPECT_TRUE(AIOMgr_Wait(handle));
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
    EXPECT_TRUE(ReadFile(path) == contents);
}

TEST_F(ManagersTest, CanBeStartedAgainAfterTheRegistryHasEnded) {
    AIOMgr_Cleanup();
    // The managers are ended after the registry here, and must still come up again with a new one.
    AIOGeneric_Exit();
    AioKernel_PowerOff();
    AIOMgr_Init();
    AIOGeneric_InitEx(2);
    AIOGeneric_Exit();
    AIOGeneric_InitEx(2);
    // A value out of range is replaced by the default and logged, and doesn't keep the manager
    // from starting.
    Preference_SetFromString("aioMgr.maxProcessedEvents=32769", true);
    const LogCapture log;
    EXPECT_TRUE(AioKernel_PowerOn());
    EXPECT_TRUE(log.has("event length configured (32769); using default (16)"));
    // Powering on twice without a power off in between succeeds as well.
    EXPECT_TRUE(AioKernel_PowerOn());
    EXPECT_TRUE(log.has("returning TRUE"));
    const Buffer buffer({page}, 0);
    for (const char* manager : {"Generic", "Kernel"}) {
        AIOHandle* handle = Open(folder / manager, readWrite, manager);
        Outcome outcome;
        EXPECT_EQ(buffer.Queue(handle, true, 0, &outcome), AIOMGR_ASYNC);
        EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
        EXPECT_EQ(outcome.error, AIOMGR_SUCCESS);
    }
}

// Uses no fixture, because that one fixes the number of threads with AIOGeneric_InitEx.
// AIOGeneric_Init works it out from the configured devices instead.
TEST(GenericAIOMgr, HasThreadsForTheMachinesDisks) {
    Preference_DisableUserPreferences();
    Preference_Init();
    ASSERT_TRUE(HostRuntime_Start());
    AIOMgr_Init();
    const LogCapture log;
    AIOGeneric_Init();
    // With no device configured there is still one thread.
    EXPECT_TRUE(log.has("AIOGNRC: numThreads=1 ide=0, scsi=0, passthru=0\n"));
    for (const char* setting :
         {"ide0:0.present=TRUE", "ide0:1.present=TRUE", "ide0:1.deviceType=RawDisk",
          "ide1:0.present=TRUE", "ide1:0.deviceType=cdrom-image", "scsi1.present=TRUE",
          "scsi1.hostedEmulation=TRUE", "scsi1:0.present=TRUE", "scsi1:15.present=TRUE",
          "scsi2.present=TRUE", "scsi2:0.present=TRUE"}) {
        Preference_SetFromString(setting, true);
    }
    // The settings are read anew on this call. The devices present by now are counted as two ide,
    // two scsi and one passthru, which raises the number of threads from 1 to 30.
    AIOGeneric_Init();
    EXPECT_TRUE(log.has("AIOGNRC: numThreads=30 ide=2, scsi=2, passthru=1\n"));
    HostRuntime_Stop();
    AIOMgr_Cleanup();
    Preference_Exit();
}

}  // namespace
