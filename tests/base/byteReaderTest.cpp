/*
 * Reads numbers and length-prefixed fields from one small array in both byte orders, then checks
 * that a failed read spoils the reader for good and that range checks don't overflow.
 */
#include "base/byteReader.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr uint8_t data[] = {1, 2, 3, 0, 2, 7, 8, 9};

TEST(ByteReader, ReadsNumbersAndFieldsInEitherOrder) {
    ByteReader<std::endian::big> big(data, sizeof data);
    EXPECT_EQ(big.Number(3), 0x010203U);
    // The length 0, 2 takes two bytes and the field the next two, 7 and 8, which leaves only the
    // 9.
    ByteReader<std::endian::big> field = big.Field(2);
    EXPECT_EQ(field.Number(2), 0x0708U);
    EXPECT_EQ(big.Left(), 1U);
    ByteReader<std::endian::little> little(data, sizeof data);
    EXPECT_EQ(little.Number(8), 0x0908070200030201U);
    EXPECT_EQ(little.Left(), 0U);
    EXPECT_FALSE(little.Failed());

    uint8_t written[5] = {};
    PutNumber<std::endian::little>(PutNumber<std::endian::big>(written, 0x010203, 3), 0x0200, 2);
    EXPECT_TRUE(std::equal(written, written + 5, data));
}

TEST(ByteReader, GivesNothingMoreAfterTheEnd) {
    ByteReader<std::endian::big> reader(data, sizeof data);
    reader.Number(3);
    const ByteReader<std::endian::big> field = reader.Field(3);  // says 519 bytes
    EXPECT_EQ(field.Left(), 0U);
    EXPECT_TRUE(reader.Failed());
    // After a failure even an empty read gives null, though two bytes remain.
    EXPECT_EQ(reader.Bytes(0), nullptr);
    EXPECT_EQ(reader.Number(1), 0U);
}

TEST(ByteReader, RangesCanNotWrapAround) {
    EXPECT_TRUE(LiesWithin(3, 5, 8));
    EXPECT_TRUE(LiesWithin(8, 0, 8));
    EXPECT_FALSE(LiesWithin(3, 6, 8));
    EXPECT_FALSE(LiesWithin(9, 0, 8));
    // Added up, 3 and UINT64_MAX - 1 would wrap to 1 and seem to fit.
    EXPECT_FALSE(LiesWithin(3, UINT64_MAX - 1, 8));
}

}  // namespace
