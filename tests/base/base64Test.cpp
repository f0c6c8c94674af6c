/*
 * Checks Base64 encoding and decoding against known pairs, then the decoder's rules on blanks,
 * padding, bad characters and small buffers. The Easy functions hand out memory that the tests
 * pass to Owned.
 */
#include "base/base64.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/owned.h"

namespace {

const uint8_t* Bytes(const char* text) {
    return reinterpret_cast<const uint8_t*>(text);
}

TEST(Base64, EncodesAndDecodesEveryLength) {
    const struct {
        const char* plain;
        const char* encoded;
    } cases[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"fooba", "Zm9vYmE="},
                 {"\xff\xfe", "//4="}};
    // In the last pair, the bytes FF FE split into the six-bit values 63, 63 and 56, giving "//4"
    // and one padding sign.
    for (const auto& c : cases) {
        char* text;
        ASSERT_TRUE(Base64_EasyEncode(Bytes(c.plain), strlen(c.plain), &text));
        EXPECT_STREQ(Owned<char>(text).get(), c.encoded);
        uint8_t* data;
        size_t length;
        ASSERT_TRUE(Base64_EasyDecode(c.encoded, &data, &length));
        EXPECT_EQ(std::string(reinterpret_cast<char*>(Owned<uint8_t>(data).get()), length),
                  c.plain);
    }
}

TEST(Base64, DecodingTakesBlanksButNothingElse) {
    uint8_t bytes[4];
    size_t length;
    EXPECT_TRUE(Base64_Decode("QU JD", bytes, sizeof bytes, &length));
    EXPECT_EQ(std::string(bytes, bytes + length), "ABC");
    EXPECT_TRUE(Base64_Decode("QQ", bytes, 1, &length));
    EXPECT_EQ(length, 1u);
    // The count of 4 keeps the bad characters behind it out of the decoding.
    EXPECT_TRUE(Base64_ChunkDecode("QUJD!!!!", 4, bytes, sizeof bytes, &length));
    EXPECT_FALSE(Base64_Decode("Q!==", bytes, sizeof bytes, &length));
    EXPECT_EQ(length, 0u);
    // Four characters hold three bytes, one more than fits.
    EXPECT_FALSE(Base64_Decode("QUJD", bytes, 2, &length));
    EXPECT_FALSE(Base64_DecodeFixed("QUJD", bytes, 2));
    EXPECT_TRUE(Base64_DecodeFixed("QUJD", bytes, 3));
    EXPECT_TRUE(Base64_ValidEncoding("QQ==", 4));
    // Unlike decoding, this check refuses blanks.
    EXPECT_FALSE(Base64_ValidEncoding("Q Q=", 4));

    char text[5];
    // Four characters and the terminator need 5 bytes, though the length reported leaves the
    // terminator out.
    EXPECT_FALSE(Base64_Encode(Bytes("\xff\xfe"), 2, text, 4, &length));
    EXPECT_TRUE(Base64_Encode(Bytes("\xff\xfe"), 2, text, 5, &length));
    EXPECT_EQ(length, 4u);
}

}  // namespace
