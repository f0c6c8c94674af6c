/*
 * Checks what the library does without a daemon: error texts, start and stop, log settings, time
 * differences, id formats, and conversion between messages and its own records. The tests call the
 * functions directly and need no fixture. The log function and level are globals of the library,
 * so the test that sets them must pair each successful init with an exit. Several results are heap
 * texts that pass to the caller, hence the owning wrappers.
 */
#include "plox/ploxLib.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstring>
#include <string>

#include "base/ddb.h"
#include "base/owned.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibMigration.h"
#include "plox/ploxLibRecordsInt.h"
#include "support/logCapture.h"

namespace {

TEST(PloxLib, ErrorsHaveTexts) {
    EXPECT_STREQ(PloxLib_Err2MsgString(PLOXLIB_SUCCESS), "@&!*@*@(msg.ploxlib.SUCCESS)Success");
    EXPECT_STREQ(PloxLib_Err2String(PLOXLIB_TIMEOUT), "The Plox operation timed out");
    EXPECT_STREQ(PloxLib_Err2String(PLOXLIB_UNKNOWN), "Unknown Plox error code");
    // A number without a text of its own gets another answer than PLOXLIB_UNKNOWN, which is a code
    // with a text.
    EXPECT_STREQ(PloxLib_Err2String(static_cast<PloxLibError>(31)), "Unknown Plox Library Error");

    // The longest text with the longest message is longer than the buffer.
    PloxLibErrorEx error = {.code = PLOXLIB_OUT_OF_RESOURCE_EX};
    // The initializer zeroes the message, so sparing its last byte keeps it terminated. The result
    // is cut to 255 characters.
    memset(error.message, 'x', sizeof error.message - 1);
    EXPECT_EQ(strlen(PloxLib_ErrorExStr(error)), 255u);
    EXPECT_STREQ(PloxLib_ErrorExStr({.code = PLOXLIB_EXISTS, .message = "m"}),
                 "(error type: The Plox-related object already exists ) with message: m");
    EXPECT_FALSE(PloxLib_ErrorExIsSuccess(error));
    EXPECT_EQ(PloxLib_ErrorExCode(error), PLOXLIB_OUT_OF_RESOURCE_EX);
}

// Global because the log callback is a plain function and gets no context pointer.
std::string collected;

void Collect(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char text[512];
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    collected += text;
}

TEST(PloxLib, LogsWhereItsClientWants) {
    const LogCapture log;
    // Nothing has been started yet, so this fails, and the exit after it only leaves a line in the
    // log.
    EXPECT_FALSE(PloxLib_InitAsync());
    PloxLib_Exit();
    EXPECT_TRUE(log.has("PLOXLIB : PloxLib_Exit:"));
    ASSERT_TRUE(PloxLib_Init(Collect, nullptr));
    // Starts are counted. This second one passes no log function and leaves Collect in place; the
    // first exit keeps it too, and only the second resets it to null.
    ASSERT_TRUE(PloxLib_Init(nullptr, nullptr));
    EXPECT_EQ(ploxLibLogLevel, 10);
    PloxLib_SetLogLevel(4);
    // Cleared so that the text found below comes from the last call. The library keeps levels on a
    // scale of its own: 6 is logged as 12.
    collected.clear();
    PloxLib_SetLogLevel(6);
    EXPECT_NE(collected.find("Log level for ploxLib set to 12\n"), std::string::npos);
    PloxLib_Exit();
    EXPECT_EQ(ploxLibLog, &Collect);
    PloxLib_Exit();
    EXPECT_EQ(ploxLibLog, nullptr);
}

TEST(PloxLib, ComparesTimes) {
    char* now;
    PloxLib_GetUtcTimeString(&now);
    const Owned<char> text(now);
    double seconds;
    EXPECT_EQ(PloxLib_DiffUtcTimeString(now, now, &seconds), 0);
    EXPECT_EQ(seconds, 0);
    // The times span the end of February in a leap year: 10 minutes to midnight and 5 after it
    // make 900 seconds. The sign is that of the first time minus the second.
    constexpr char early[] = "2024-02-29T23:50:00";
    constexpr char late[] = "2024-03-01T00:05:00";
    EXPECT_EQ(PloxLib_DiffUtcTimeString(late, early, &seconds), 0);
    EXPECT_EQ(seconds, 900);
    EXPECT_EQ(PloxLib_DiffUtcTimeString(early, late, &seconds), 0);
    EXPECT_EQ(seconds, -900);
    EXPECT_EQ(PloxLib_DiffUtcTimeString("yesterday", late, &seconds), 1);
}

TEST(PloxLib, KnowsItsIds) {
    // Mixed case on purpose: a normalized container id must come out in lower case with dashes, as
    // in uuid.
    const std::string digits = "0123456789ABCDEF0123456789abcdef";
    const std::string uuid = "01234567-89ab-cdef-0123-456789abcdef";
    const struct {
        std::string text;
        bool isVolume;
        bool isContainer;
    } cases[] = {
        {digits, true, true},
        {"naa." + digits, true, false},
        {"naa." + digits.substr(0, 16), true, false},
        {"naa." + digits.substr(0, 17), false, false},
        {"rfc4122." + uuid, true, false},
        {"RFC4122." + uuid, false, false},
        {"rfc4122." + digits, false, false},
        {uuid, false, true},
        {"plox:" + uuid, false, true},
        {digits.substr(0, 16) + "-" + digits.substr(16), false, true},
        {uuid + "0", false, false},
        {"", false, false},
    };
    const LogCapture log;
    for (const auto& c : cases) {
        uint8_t bytes[16];
        char text[PLOXLIB_CONTAINER_ID_SIZE];
        EXPECT_EQ(PloxLib_ConvertUUIDStrToBin(c.text.c_str(), bytes), c.isVolume) << c.text;
        if (c.isVolume) {
            EXPECT_EQ(bytes[7], 0xEF);
            // A text of 20 characters is "naa." with 16 digits. They fill only the first eight
            // bytes, and the rest must be zero.
            EXPECT_EQ(bytes[15], c.text.size() == 20 ? 0 : 0xEF) << c.text;
        }
        EXPECT_EQ(PloxLib_NormalizeContainerIdString(c.text.c_str(), text), c.isContainer);
        if (c.isContainer) {
            EXPECT_EQ(text, uuid);
        }
        // A friendly name must not look like a volume id. Bare 32 digits are refused, and so are
        // texts with the naa or rfc4122 prefix even if the rest is malformed or the prefix is in
        // capitals. An empty name is valid.
        EXPECT_EQ(PloxLib_FriendlyNameIsValid(c.text.c_str()),
                  c.text.empty() ||
                      (!c.isVolume && c.text[0] != 'R' && c.text[0] != 'r' && c.text[0] != 'n'))
            << c.text;
    }
    EXPECT_FALSE(PloxLib_ConvertUUIDStrToBin(nullptr, nullptr));
    // The id is the part between "plox:" and the next slash. A path without that prefix gives
    // null.
    const Owned<char> found(PloxLib_GetContainerIDByPath("/garn/volumes/plox:abc/vm/disk"));
    EXPECT_STREQ(found.get(), "abc");
    EXPECT_EQ(PloxLib_GetContainerIDByPath("/garn/volumes/other/vm"), nullptr);
}

TEST(PloxLib, EmptyValuesRemoveKeysOrAreLeftOut) {
    const LogCapture log;
    const OwnedDDB metadata(DDBCreate());
    DDBSet(metadata.get(), "empty", "%s", "");
    // On creation there is nothing to remove, so the empty value is dropped. On an update the key
    // is sent without a value.
    EXPECT_EQ(PloxLibEncodeKVPairsIpc(metadata.get(), PloxMetadataMode::Create).count(), 0u);
    PloxLibEncodeKVPairsIpc update(metadata.get(), PloxMetadataMode::Update);
    ASSERT_EQ(update.count(), 1u);
    EXPECT_EQ(update.entries()[0]->value, nullptr);
}

TEST(PloxLib, MessagesTurnIntoRecords) {
    const LogCapture log;
    auto message = PloxMessage(ploxd__proto__virtual_volume_info__init);
    auto pair = PloxMessage(ploxd__proto__plox_metadata_info__init);
    Ploxd__Proto__PloxMetadataInfo* pairs[] = {&pair};
    char noKey[] = "";
    pair.key = noKey;
    message.n_metadata = 1;
    message.metadata = pairs;
    const OwnedPloxInfo info(PloxLibIpcToPloxInfo("test", &message));
    // The only pair was skipped, so there is no dictionary at all rather than an empty one.
    EXPECT_EQ(info->metadata, nullptr);
    EXPECT_TRUE(log.has("Ignoring empty key metadata (1)"));

    // Bits count from the lowest of each byte: 0x01 in byte 0 is bit 0, and 0x80 in byte 1 is bit
    // 8 + 7 = 15.
    uint8_t bitmap[] = {0x01, 0x80, 0x00};
    const OwnedBitVector bits(PloxLibIpcToBitVector({.len = 3, .data = bitmap}));
    EXPECT_EQ(bits->numBits, 24u);
    EXPECT_EQ(BitVector_NumBitsSet(bits.get()), 2u);
    EXPECT_TRUE(BitVector_GetBit(bits.get(), 0) && BitVector_GetBit(bits.get(), 15));
}

TEST(PloxLib, KeepsTheLastFailoverInOneText) {
    const LogCapture log;
    char* info;
    // Only the returned text is freed, so info may be used just as long as that text lives.
    const Owned<char> text(PloxLib_EncodeLastFailoverInfo("a", "b", "c/d", &info));
    EXPECT_STREQ(info, "a/b/c/d");
    char* parts[3];
    // The text is split at the first two slashes, so the third part may contain more of them. Each
    // part is a separate allocation.
    EXPECT_EQ(PloxLib_DecodeLastFailoverInfo(info, &parts[0], &parts[1], &parts[2]), 0);
    EXPECT_STREQ(parts[0], "a");
    EXPECT_STREQ(parts[1], "b");
    EXPECT_STREQ(parts[2], "c/d");
    for (char* part : parts) {
        free(part);
    }
    // One slash is too few. The call must fail without touching the null outputs.
    EXPECT_EQ(PloxLib_DecodeLastFailoverInfo("a/b", nullptr, nullptr, nullptr), 1);
}

}  // namespace
