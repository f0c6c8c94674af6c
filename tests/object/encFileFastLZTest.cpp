/*
 * Checks compression and decompression against each other, against streams written by hand and
 * against random bytes. Both directions go through helpers that give the library blocks of exactly
 * the promised size. Decompress turns a refusal, which is a length of 0, into an empty string, so
 * the tests compare strings only.
 */
#include "object/encFileFastLZ.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <string>
#include <vector>

namespace {

// In a block of its own, so that the sanitizer sees every byte too far.
std::string Compress(int level, const std::string& data) {
    // Data that can't be compressed grows by a control byte for each 32 bytes. For 100 bytes that
    // is 4, and the room is 100 + 3 + 2 = 105.
    const size_t room = data.size() + data.size() / 32 + 2;
    const std::unique_ptr<char[]> output(new char[room]);
    const int size = encfile_fastlz_compress_level(level, data.data(),
                                                   static_cast<int>(data.size()), output.get());
    return std::string(output.get(), static_cast<size_t>(size));
}

std::string Decompress(const std::string& compressed, size_t room) {
    const std::unique_ptr<char[]> input(new char[compressed.size()]);
    compressed.copy(input.get(), compressed.size());
    const std::unique_ptr<char[]> output(new char[room]);
    const int size = encfile_fastlz_decompress(input.get(), static_cast<int>(compressed.size()),
                                               output.get(), static_cast<int>(room));
    return std::string(output.get(), static_cast<size_t>(size));
}

std::string RandomBytes(size_t length, std::mt19937& random) {
    std::string bytes(length, '\0');
    for (char& byte : bytes) {
        byte = static_cast<char>(random());
    }
    return bytes;
}

TEST(EncFileFastLZTest, WhatIsCompressedComesBack) {
    std::mt19937 random(1);
    std::vector<std::string> samples = {std::string(100000, 'x')};
    for (size_t length = 1; length < 300; length++) {
        samples.push_back(RandomBytes(length, random));
        samples.emplace_back(length, 'a');
    }
    // Repetitions near and far, short and long.
    for (int i = 0; i < 30; i++) {
        std::string text = RandomBytes(100, random);
        while (text.size() < 200000) {
            const size_t length = 1 + random() % (random() % 8 == 0 ? 3000 : 20);
            const size_t distance = 1 + random() % std::min<size_t>(text.size(), 80000);
            if (random() % 3 == 0) {
                text += RandomBytes(length, random);
            }
            // Byte by byte, because a distance shorter than the length reads what was just added:
            // a distance of 1 repeats the last byte.
            for (size_t j = 0; j < length; j++) {
                text += text[text.size() - distance];
            }
        }
        samples.push_back(std::move(text));
    }
    for (const std::string& sample : samples) {
        for (const int level : {1, 2}) {
            const std::string compressed = Compress(level, sample);
            // The top three bits of the first byte hold the level less one, from which the
            // decompressor knows the form.
            ASSERT_EQ(static_cast<uint8_t>(compressed[0]) >> 5, level - 1);
            ASSERT_TRUE(Decompress(compressed, sample.size()) == sample)
                << sample.size() << " bytes at level " << level;
            ASSERT_EQ(Decompress(compressed, sample.size() + 1), sample);
            // A byte too little must be refused as a whole. A sample of one byte would leave no
            // room at all, so it is left out.
            if (sample.size() > 1) {
                ASSERT_EQ(Decompress(compressed, sample.size() - 1), "");
            }
        }
    }
    // A match at the first level covers at most 264 bytes in three, about 1140 bytes here; the
    // second adds one byte for each further 255, about 400.
    EXPECT_LT(Compress(1, samples[0]).size(), 1200U);
    EXPECT_LT(Compress(2, samples[0]).size(), 500U);
}

TEST(EncFileFastLZTest, OtherWritersAreUnderstood) {
    using namespace std::string_literals;
    // A long row, which needs two bytes of 255 and more for its length at the second level, and a
    // match that reaches back over it.
    constexpr size_t row = 8192 + 0x0102 - 3;
    // Three letters, then a match at distance 1 of 9 + 33 * 255 + 23 = 8447 bytes, which is the
    // row. The last match has the distance 8192 + 0x0102 = 8450 and so starts at the x.
    const std::string far = "\x22xyz\xE0"s + std::string((row - 9) / 255, '\xFF') +
                            static_cast<char>((row - 9) % 255) + "\0\x3F\xFF\x01\x02"s;
    // In the first case 02 announces three letters, and 20 02 a match of three bytes at distance
    // 3.
    const struct {
        std::string compressed;
        std::string data;
    } cases[] = {
        {"\x02xyz\x20\x02"s, "xyzxyz"},
        {"\0a\xE0\x01\0"s, std::string(1 + 9 + 1, 'a')},
        {"\x20"s + "a\xE0\xFF\0\0"s, std::string(1 + 9 + 255, 'a')},
        {far, "xyz" + std::string(row, 'z') + "xyz"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Decompress(c.compressed, c.data.size()), c.data);
    }
}

TEST(EncFileFastLZTest, DamagedDataIsHarmless) {
    std::mt19937 random(2);
    for (int i = 0; i < 20000; i++) {
        std::string data = RandomBytes(1 + random() % 60, random);
        // Leaves only the first two levels, so that the data reaches their decoders instead of
        // being refused at once.
        data[0] = static_cast<char>(data[0] & 0x3F);
        EXPECT_LE(Decompress(data, 1 + random() % 300).size(), 300U);
    }
    EXPECT_EQ(Decompress("\x40x", 10), "");  // an unknown level
}

}  // namespace
