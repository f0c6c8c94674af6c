/*
 * Exercises the I/O manager layer from registration to error texts, with files in a temporary
 * folder and /dev/full as targets. The fixture starts the registry before a test and ends it
 * afterwards. A request queued without a completion returns its final result; one with a
 * completion returns AIOMGR_ASYNC and reports through Outcome::Store. The tests look at the
 * Outcome without waiting, which holds only for a manager that completes a request within the
 * call.
 */
#include "io/aioMgr.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "io/fileIO.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

class AIOMgrTest : public testing::Test {
protected:
    AIOMgrTest() {
        AIOMgr_Init();
    }
    ~AIOMgrTest() override {
        AIOMgr_Cleanup();
    }
    TempDir mFolder;
};

struct Outcome {
    uint32_t token = 0;
    uint64_t bytes = 0;
    AIOMgrError error = AIOMGR_ASYNC;

    static void Store(void* clientData, uint32_t token, uint64_t bytes, AIOMgrError error) {
        *static_cast<Outcome*>(clientData) = {token, bytes, error};
    }
};

TEST_F(AIOMgrTest, SimpleReadsAndWritesWithAndWithoutACompletion) {
    AIOHandle* handle = nullptr;
    ASSERT_EQ(
        AIOMgr_Open(&handle, (mFolder / "file").c_str(), readWrite, FILEIO_OPEN_CREATE, "SIMPLE"),
        AIOMGR_SUCCESS);
    char text[] = "0123456789";
    // The lengths add up to the 10 passed as total. Written at offset 3, they make the file 13
    // bytes long.
    const iovec entries[] = {{text, 4}, {text + 4, 6}};
    EXPECT_EQ(AIOMgr_Queue(handle, entries, 2, true, 3, 10, 7, nullptr, nullptr), AIOMGR_SUCCESS);

    char back[10];
    const iovec entry = {back, sizeof back};
    Outcome outcome;
    EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, false, 3, 10, 7, Outcome::Store, &outcome),
              AIOMGR_ASYNC);
    EXPECT_EQ(outcome.error, AIOMGR_SUCCESS);
    EXPECT_EQ(outcome.token, 7U);
    EXPECT_EQ(std::string(back, outcome.bytes), text);

    // Over the end of the file.
    AIOMgr_Queue(handle, &entry, 1, false, 8, 10, 0, Outcome::Store, &outcome);
    // A read of 10 bytes at offset 8 finds 13 - 8 = 5, and the completion gets that partial count
    // along with the error.
    EXPECT_EQ(outcome.error, AIOMGR_END_OF_FILE);
    EXPECT_EQ(outcome.bytes, 5U);

    uint64_t size;
    EXPECT_EQ(AIOMgr_Truncate(handle, 5), AIOMGR_SUCCESS);
    EXPECT_EQ(AIOMgr_GetSize(handle, &size), AIOMGR_SUCCESS);
    EXPECT_EQ(size, 5U);
    EXPECT_EQ(AIOMgr_SetAllocSize(handle, 100, Outcome::Store, &outcome), AIOMGR_ASYNC);
    EXPECT_EQ(outcome.error, AIOMGR_UNSUPPORTED);
    EXPECT_EQ(AIOMgr_Close(handle), AIOMGR_SUCCESS);
}

TEST_F(AIOMgrTest, AFullDiskIsNoSuccess) {
    AIOHandle* handle = nullptr;
    if (AIOMgr_Open(&handle, "/dev/full", FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN, nullptr) !=
        AIOMGR_SUCCESS) {
        GTEST_SKIP() << "no /dev/full";
    }
    char byte = 0;
    const iovec entry = {&byte, 1};
    EXPECT_EQ(AIOMgr_Queue(handle, &entry, 1, true, 0, 1, 0, nullptr, nullptr),
              AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NO_SPACE));
    AIOMgr_Close(handle);
}

int exits;

TEST_F(AIOMgrTest, AManagerEndsWithItsLastHandle) {
    // Static, because the manager is registered again at the end and must outlive the test body
    // until the fixture calls AIOMgr_Cleanup.
    static AIOMgrInterface own = gSimpleAIOMgr;
    own.name = "Own";
    own.Exit = [](AIOMgrEntry*) { exits++; };
    ASSERT_TRUE(AIOMgr_AddMgr(&own));
    const std::string path = mFolder / "file";
    AIOHandle* handle = nullptr;
    ASSERT_EQ(AIOMgr_Open(&handle, path.c_str(), readWrite, FILEIO_OPEN_CREATE, "own"),
              AIOMGR_SUCCESS);
    AIOHandle* other = nullptr;
    AIOMgr_EnableMgr(false, &own);
    // A disabled manager takes no new file, while the handle opened earlier stays usable. The name
    // "own" finds "Own", so case doesn't matter.
    EXPECT_EQ(AIOMgr_Open(&other, path.c_str(), readWrite, FILEIO_OPEN, "own"), AIOMGR_INVALID);
    // Removing a manager that has an open handle is put off: Exit runs when that handle is closed,
    // and then the same structure can be added again.
    AIOMgr_DelMgr(&own);
    EXPECT_EQ(exits, 0);
    AIOMgr_Close(handle);
    EXPECT_EQ(exits, 1);
    EXPECT_TRUE(AIOMgr_AddMgr(&own));
}

TEST_F(AIOMgrTest, ErrorsHaveTexts) {
    AIOHandle* handle = nullptr;
    const AIOMgrError missing =
        AIOMgr_Open(&handle, (mFolder / "none").c_str(), readWrite, FILEIO_OPEN, nullptr);
    EXPECT_EQ(missing, AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NOT_FOUND));
    EXPECT_STREQ(AIOMgr_Err2String(missing), "Could not find the file");
    EXPECT_STREQ(AIOMgr_Err2String(AIOMgr_MakeError(AIOMGR_ERRNO, ENOENT)),
                 "No such file or directory");
    EXPECT_STREQ(AIOMgr_Err2String(AIOMgr_MakeError(AIOMGR_HTTP, 3)), "HTTP file not found error");
    EXPECT_STREQ(AIOMgr_Err2String(4), "Invalid IO Manager error");
}

}  // namespace
