/*
 * Checks the CRC functions against known values for "123456789", compares the processor's
 * instruction with the table, and shows that a checksum can be continued piece by piece.
 */
#include "base/crc32.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <vector>

#include "base/crc32Int.h"
#include "base/random.h"

namespace {

std::vector<uint8_t> SomeBytes(size_t size) {
    std::vector<uint8_t> bytes(size);
    RandomFastStream stream;
    // The fixed seed gives the same bytes on every run.
    Random_FastStreamSeed(&stream, 1, 1);
    for (uint8_t& byte : bytes) {
        byte = static_cast<uint8_t>(Random_FastStream(&stream));
    }
    return bytes;
}

TEST(Crc32, GivesThePublishedCheckValues) {
    Crc32_Init();
    Crc32_InitStd();
    EXPECT_EQ(Crc32_Compute(0, "123456789", 9), 0xE3069283);
    EXPECT_EQ(Crc32_ComputeStd(0, "123456789", 9), 0xCBF43926);
    EXPECT_EQ(crc6_update(0, "123456789", 9), 0x06);
    // Null data leaves the checksum as it was, whatever the length. Below, an empty update still
    // cuts the start value to six bits.
    EXPECT_EQ(Crc32_ComputeStd(5, nullptr, 9), 5);
    EXPECT_EQ(crc6_update(0xFF, "", 0), 0x3F);
}

TEST(Crc32, InstructionAndTableAgree) {
    if (!Crc32HasInstruction()) {
        GTEST_SKIP() << "this processor has no CRC32 instruction";
    }
    const std::vector<uint8_t> data = SomeBytes(9010);
    // Every length up to 600 is tried and then each 37th. The data has 9010 bytes, so that 9000
    // can still be read from start 7.
    for (size_t length = 0; length <= 9000; length += length < 600 ? 1 : 37) {
        for (size_t start = 0; start < 8; start++) {
            ASSERT_EQ(Crc32cByInstruction(~0U, data.data() + start, length),
                      Crc32cByTable(~0U, data.data() + start, length))
                << length << " bytes from " << start;
        }
    }
}

TEST(Crc32, PiecesGiveTheSameAsTheWhole) {
    const std::vector<uint8_t> data = SomeBytes(4600);
    const uint32_t whole = Crc32_Compute(0, data.data(), data.size());
    const uint32_t wholeStandard = Crc32_ComputeStd(0, data.data(), data.size());
    // The result for the first piece is the start value for the second. The cuts at 0 and 4600
    // make one of them empty.
    for (const size_t cut : {0, 1, 503, 504, 4079, 4080, 4600}) {
        const uint8_t* const rest = data.data() + cut;
        const size_t length = data.size() - cut;
        EXPECT_EQ(Crc32_Compute(Crc32_Compute(0, data.data(), cut), rest, length), whole);
        EXPECT_EQ(Crc32_ComputeStd(Crc32_ComputeStd(0, data.data(), cut), rest, length),
                  wholeStandard);
    }
}

}  // namespace
