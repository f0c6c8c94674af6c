/*
 * Exercises the DDB dictionary of string keys and values: key order, change logging, number
 * parsing and comparison. OwnedDdb destroys each dictionary when its test ends, and Keys flattens
 * the current keys into one string, so that one comparison checks both content and order.
 */
#include "base/ddb.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <memory>
#include <string>

#include "base/owned.h"
#include "support/logCapture.h"

namespace {

struct DestroyDdb {
    void operator()(DDB* ddb) const {
        DDBDestroy(ddb);
    }
};
using OwnedDdb = std::unique_ptr<DDB, DestroyDdb>;

// The array and each string in it are released here, hence the two Owned wrappers. An empty
// dictionary must still give an array with its closing null, as the loop reads *key at once.
std::string Keys(const DDB* ddb) {
    std::string all;
    const Owned<char*> keys(DDBEnumerate(ddb));
    for (char** key = keys.get(); *key != nullptr; key++) {
        all += Owned<char>(*key).get();
        all += ' ';
    }
    return all;
}

TEST(Ddb, KeepsKeysInByteOrder) {
    const OwnedDdb ddb(DDBCreate());
    EXPECT_EQ(Keys(ddb.get()), "");
    for (const char* key : {"b", "a", "c", "B", "ab"}) {
        DDBSet(ddb.get(), key, "%s.%d", key, 1);
    }
    EXPECT_EQ(Keys(ddb.get()), "B a ab b c ");
    EXPECT_STREQ(Owned<char>(DDBGet(ddb.get(), "ab")).get(), "ab.1");
    EXPECT_EQ(DDBGet(ddb.get(), "aa"), nullptr);
    EXPECT_EQ(DDBGet(nullptr, "a"), nullptr);

    DDBEntryRemove(ddb.get(), "aa");
    DDBEntryRemove(ddb.get(), "B");
    DDBEntryRemove(ddb.get(), "c");
    EXPECT_EQ(Keys(ddb.get()), "a ab b ");
    EXPECT_EQ(ddb->count, 3U);
}

TEST(Ddb, LogsOnlyChanges) {
    const LogCapture log;
    const OwnedDdb ddb(DDBCreate());
    // Neither the first value of a key nor a repeat of it is logged. The percent sign in the value
    // shows that the later log line prints it as data, not as a format.
    DDBSet(ddb.get(), "uuid", "%s", "100%s");
    DDBSet(ddb.get(), "uuid", "%s", "100%s");
    EXPECT_EQ(log.text(), "");
    DDBSet(ddb.get(), "uuid", "%u", 5U);
    EXPECT_EQ(log.text(), "DDB: \"uuid\" = \"5\" (was \"100%s\")\n");
}

TEST(Ddb, Numbers) {
    const OwnedDdb ddb(DDBCreate());
    // Leading digits are enough, and "-1" wraps to the largest value of either width. 4026531841
    // is 0xF0000001, above INT32_MAX, so it must not stop at the signed limit.
    const struct {
        const char* text;
        bool valid;
        uint32_t small;
        uint64_t large;
    } cases[] = {
        {"-1", true, UINT32_MAX, UINT64_MAX},
        {"12kb", true, 12, 12},
        {"4026531841", true, 0xF0000001, 0xF0000001},
        {"kb", false, 0, 0},
        {"", false, 0, 0},
    };
    for (const auto& c : cases) {
        DDBSet(ddb.get(), "n", "%s", c.text);
        uint32_t small = 0;
        uint64_t large = 0;
        EXPECT_EQ(DDBGetUint32(ddb.get(), "n", &small), c.valid) << c.text;
        EXPECT_EQ(DDBGetUint64(ddb.get(), "n", &large), c.valid) << c.text;
        EXPECT_EQ(small, c.small) << c.text;
        EXPECT_EQ(large, c.large) << c.text;
    }
}

TEST(Ddb, ComparesByContent) {
    const OwnedDdb a(DDBCreate());
    const OwnedDdb b(DDBCreate());
    EXPECT_TRUE(DDBCompare(a.get(), b.get()));
    DDBSet(a.get(), "x", "1");
    EXPECT_FALSE(DDBCompare(a.get(), b.get()));
    DDBSet(a.get(), "y", "2");
    // The keys go in here in the opposite order, which must not matter.
    DDBSet(b.get(), "y", "2");
    DDBSet(b.get(), "x", "1");
    EXPECT_TRUE(DDBCompare(a.get(), b.get()));
    DDBSet(b.get(), "y", "3");
    EXPECT_FALSE(DDBCompare(a.get(), b.get()));
    EXPECT_FALSE(DDBCompare(a.get(), nullptr));
}

}  // namespace
