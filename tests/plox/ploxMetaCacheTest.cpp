/*
 * Checks the cache of volume metadata, which is kept as a small text file in a folder and, once it
 * has been built, in the memory of the process too. The fixture sends pairs through the cache's
 * write function and turns what is read back into one string, or into the error's number, so that
 * a test compares a whole answer at once. Some tests write or remove the file by hand to learn
 * what the reader accepts and which of the two places has answered. The last test lets several
 * threads work on the memory alone.
 */
#include "plox/ploxLibMetaCache.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "plox/ploxLib.h"
#include "plox/ploxLibRecordsInt.h"
#include "support/logCapture.h"
#include "support/tempDir.h"

namespace {

constexpr char volume[] = "naa.000102030405060708090a0b0c0d0e0f";

class PloxMetaCacheTest : public testing::Test {
protected:
    // The memory belongs to the process and not to the fixture. If it stayed, the next test would
    // get answers for the same volume name from it. A test may have torn it down already, so a
    // second call has to be harmless.
    ~PloxMetaCacheTest() override {
        PloxLibMetaCache_TearDownMemCache();
    }
    PloxLibError Write(const std::vector<std::pair<std::string, std::string>>& pairs,
                       bool replace = true) {
        const OwnedDDB metadata(DDBCreate());
        for (const auto& [key, value] : pairs) {
            DDBSet(metadata.get(), key.c_str(), "%s", value.c_str());
        }
        return PloxLibMetaCache_WriteData(volume, folder.path().c_str(), metadata.get(), replace);
    }
    // "key=value key=value", or the error.
    std::string Read() {
        DDB* found;
        const PloxLibError error = PloxLibMetaCache_ReadData(volume, folder.path().c_str(), &found);
        // Takes over whatever was found before the error is looked at, so both ways out free it.
        // This needs the reader to set the pointer even when it fails, since it starts without a
        // value.
        const OwnedDDB metadata(found);
        if (error != PLOXLIB_SUCCESS) {
            EXPECT_EQ(found, nullptr);
            return std::to_string(error);
        }
        std::string text;
        for (const DDBEntry* entry = found->entries; entry != nullptr; entry = entry->next) {
            text += (text.empty() ? "" : " ") + std::string(entry->key) + "=" + entry->value;
        }
        return text;
    }

    const TempDir folder;
    // Built from the folder, which therefore has to be declared before it.
    const std::string file = folder / "." + volume + ".meta";
    const LogCapture log;
};

TEST_F(PloxMetaCacheTest, KeepsMetadataInAFile) {
    // A read gives 5 when there is no file, and 1 when there is metadata that is refused.
    EXPECT_EQ(Read(), "5");
    EXPECT_EQ(Write({{"b", "x y"}, {"a", "="}, {"gone", ""}}), PLOXLIB_SUCCESS);
    // Keys are written in sorted order, the pair with the empty value is left out, and a closing
    // version line is added that nobody passed in.
    EXPECT_EQ(ReadFile(file), "a = \"=\"\nb = \"x y\"\nversion = \"2\"\n");
    struct stat status;
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_EQ(Read(), "a== b=x y version=2");
    EXPECT_EQ(PloxLibMetaCache_InvalidateCache(volume, folder.path().c_str()), PLOXLIB_SUCCESS);
    EXPECT_EQ(PloxLibMetaCache_InvalidateCache(volume, folder.path().c_str()), PLOXLIB_SUCCESS);
    // Who changes what was read doesn't bring back what somebody has deleted.
    EXPECT_EQ(Write({{"a", "b"}}, false), PLOXLIB_NOT_FOUND);
    EXPECT_EQ(Read(), "5");

    char* path;
    // Dashes are dropped, letters become small, and the 32 digits are split into two halves of 16.
    EXPECT_TRUE(PloxLibMetaCache_GetRepoPath("01234567-89AB-cdef-0123-456789abcdef", "vm", &path));
    const Owned<char> owned(path);
    EXPECT_STREQ(path, "/garn/volumes/plox:0123456789abcdef-0123456789abcdef/vm");
}

// Whatever can't be trusted is deleted, so that the daemon is asked again.
TEST_F(PloxMetaCacheTest, DamagedFilesGo) {
    const std::string longLine = "a = \"" + std::string(8200, 'x') + "\"\n";
    // The first case shows what is tolerated: comments, blank lines, carriage returns, text behind
    // the closing quote and a missing last newline. The version line comes last, so a file without
    // it counts as incomplete. The long line stands before a good version line, so that its length
    // alone is the reason. The last case needs its explicit length of 23, or the string would end
    // at the zero byte.
    const std::pair<std::string, std::string> cases[] = {
        {"# comment\n\n \t\r\na = \"b\"c\r\nversion = \"2\"", "a=b version=2"},
        {"a = \"b\"\n", "1"},  // cut
        {"a = \"b\"\nversion", "1"},
        {"", "1"},
        {"# comment\n", "1"},
        {"a = \"\"\nversion = \"2\"\n", "1"},
        {"a=\"b\"\nversion = \"2\"\n", "1"},
        {longLine + "version = \"2\"\n", "1"},
        {"metadataInconsistent = \"TRUE\"\nversion = \"2\"\n", "1"},
        {"metadataInconsistent = \"true\"\nversion = \"2\"\n",
         "metadataInconsistent=true version=2"},
        {std::string("a = \"b\0\"\nversion = \"2\"\n", 23), "a=b version=2"},
    };
    for (const auto& [contents, expected] : cases) {
        WriteFile(file, contents);
        EXPECT_EQ(Read(), expected) << contents.substr(0, 100);
        EXPECT_EQ(std::filesystem::exists(file), expected != "1");
    }
}

TEST_F(PloxMetaCacheTest, WritesOnlyWhatReadsBack) {
    // The sizeof counts six characters and the closing zero, so 8192 - 7 = 8185 are left for the
    // value. One more is the first refused case below.
    const std::string longest(8192 - sizeof "a = \"\"", 'x');
    EXPECT_EQ(Write({{"a", longest}}), PLOXLIB_SUCCESS);
    EXPECT_EQ(Read(), "a=" + longest + " version=2");
    const std::pair<std::string, std::string> refused[] = {
        {"a", longest + "x"}, {"a b", "x"}, {"#a", "x"}, {"a", "x\"y"}, {"a", "x\ny = \"z"}};
    for (const auto& [key, value] : refused) {
        // A good file is there before each refused write, so the 5 afterwards shows that the older
        // metadata was removed and not left to be read.
        ASSERT_EQ(Write({{"a", "b"}}), PLOXLIB_SUCCESS);
        EXPECT_EQ(Write({{key, value}}), PLOXLIB_SYSTEM) << key;
        EXPECT_EQ(Read(), "5");
    }
}

TEST_F(PloxMetaCacheTest, MemoryAnswersFirst) {
    ASSERT_EQ(Write({{"a", "old"}}), PLOXLIB_SUCCESS);
    EXPECT_FALSE(PloxLibMetaCache_MemIsCached(volume));
    PloxLibMetaCache_BuildMemCache(nullptr, nullptr, 0);
    // Comes from the file and fills the memory, which was built empty. With the file removed, the
    // next read can be answered from memory alone.
    EXPECT_EQ(Read(), "a=old version=2");
    std::filesystem::remove(file);
    EXPECT_EQ(Read(), "a=old version=2");
    EXPECT_EQ(Write({{"b", "new"}}), PLOXLIB_SUCCESS);
    EXPECT_EQ(Read(), "b=new version=2");

    // Marked metadata isn't to be trusted, there as little as in the file.
    EXPECT_EQ(Write({{"b", "new"}, {"metadataInconsistent", "TRUE"}}), PLOXLIB_SUCCESS);
    EXPECT_FALSE(PloxLibMetaCache_MemIsCached(volume));
    EXPECT_EQ(Read(), "1");
    // Nor is what came before metadata that couldn't be written.
    ASSERT_EQ(Write({{"a", "old"}}), PLOXLIB_SUCCESS);
    EXPECT_EQ(Write({{"a", "\""}}), PLOXLIB_SYSTEM);
    EXPECT_EQ(Read(), "5");
    ASSERT_EQ(Write({{"a", "b"}}), PLOXLIB_SUCCESS);
    PloxLibMetaCache_PurgeCache(volume);
    EXPECT_FALSE(PloxLibMetaCache_MemIsCached(volume));
    PloxLib_SetLogLevel(5);
    PloxLibMetaCache_TearDownMemCache();
    // The two hits are the reads that gave the old pair without a file and then the new one. The
    // reads that ended in an error don't count as hits.
    EXPECT_TRUE(log.has("In Mem Cache Stats: hits: 2, misses: "));
}

TEST_F(PloxMetaCacheTest, SetsAreMergedAndReplaced) {
    const OwnedDDB source(DDBCreate());
    const OwnedDDB target(DDBCreate());
    DDBSet(source.get(), "a", "%s", "1");
    DDBSet(source.get(), "b", "%s", "");
    DDBSet(target.get(), "b", "%s", "2");
    DDBSet(target.get(), "c", "%s", "3");
    EXPECT_EQ(PloxLibMetaCache_Copy(nullptr, target.get()), PLOXLIB_BAD_PARAM);
    EXPECT_EQ(PloxLibMetaCache_Copy(source.get(), target.get()), PLOXLIB_SUCCESS);
    // That is a and c: a was added, and the empty value took b out. The other function makes the
    // target equal to the source, so c goes as well.
    EXPECT_EQ(target->count, 2u);
    PloxLibMetaCache_CopyDDB(source.get(), target.get());
    EXPECT_TRUE(DDBCompare(source.get(), target.get()));
}

TEST_F(PloxMetaCacheTest, ThreadsShareTheMemory) {
    PloxLibMetaCache_BuildMemCache(nullptr, nullptr, 0);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++) {
        threads.emplace_back([i] {
            const OwnedDDB metadata(DDBCreate());
            DDBSet(metadata.get(), "thread", "%d", i);
            for (int j = 0; j < 200; j++) {
                const std::string id = std::to_string(j % 5);
                DDB* found;
                PloxLibMetaCache_MemInsertDDB(id.c_str(), metadata.get());
                // Another thread may have purged the id since the insertion, so finding nothing is
                // no failure. What is found is the caller's own copy and has to be destroyed here.
                if (PloxLibMetaCache_MemGetDDB(id.c_str(), &found)) {
                    EXPECT_EQ(found->count, 1u);
                    DDBDestroy(found);
                }
                PloxLibMetaCache_PurgeCache(id.c_str());
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
}

}  // namespace
