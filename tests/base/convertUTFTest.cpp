/*
 * Checks the conversions between UTF-8, UTF-16 and UTF-32 by their result code, by what they wrote
 * and by how far they read. Each converter moves the source and target pointers it is given. When
 * it stops, both stand at the start of the character that it couldn't convert, so a caller can go
 * on from there with more input or room. The strict and lenient flags differ in their treatment of
 * surrogates and of values above U+10FFFF.
 */
#include "base/convertUTF.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

// The one shape shared by the converters, which lets Expect take any of them.
template <typename Source, typename Target>
using Converter = ConvertUTFResult (*)(const Source**, const Source*, Target**, Target*,
                                       ConvertUTFFlags);

// One conversion with what it wrote and how far it read.
template <typename Source, typename Target>
void Expect(Converter<Source, Target> convert, const std::vector<Source>& source,
            ConvertUTFFlags flags, const std::vector<Target>& expected, size_t read,
            ConvertUTFResult result, size_t room = 8) {
    std::vector<Target> target(room);
    const Source* from = source.data();
    Target* to = target.data();
    // The room is counted in elements of the target, not in bytes.
    EXPECT_EQ(convert(&from, from + source.size(), &to, to + room, flags), result);
    EXPECT_EQ(from - source.data(), static_cast<ptrdiff_t>(read));
    EXPECT_EQ(std::vector<Target>(target.data(), to), expected);
}

constexpr auto strict = CONVERT_UTF_STRICT;
constexpr auto lenient = CONVERT_UTF_LENIENT;
constexpr auto ok = CONVERT_UTF_OK;
constexpr auto sourceExhausted = CONVERT_UTF_SOURCE_EXHAUSTED;
constexpr auto targetExhausted = CONVERT_UTF_TARGET_EXHAUSTED;
constexpr auto illegal = CONVERT_UTF_SOURCE_ILLEGAL;

TEST(ConvertUTF, FromUTF8) {
    using Bytes = std::vector<uint8_t>;
    const Bytes each = {0x41, 0xC3, 0xA9, 0xE2, 0x82, 0xAC, 0xF0, 0x9F, 0x98, 0x80};
    Expect(ConvertUTF8toUTF16, each, strict, {0x41, 0xE9, 0x20AC, 0xD83D, 0xDE00}, 10, ok, 5);
    // The last character needs two units and only one is left. Neither half is written, and the
    // source stays at byte 6, before that character.
    Expect(ConvertUTF8toUTF16, each, strict, {0x41, 0xE9, 0x20AC}, 6, targetExhausted, 4);
    Expect(ConvertUTF8toUTF32, each, strict, {0x41, 0xE9, 0x20AC, 0x1F600}, 10, ok, 4);
    Expect(ConvertUTF8toUTF32, {}, strict, {}, 0, ok, 0);
    Expect(ConvertUTF8toUTF32, {0x41, 0xE2, 0x82}, strict, {0x41}, 1, sourceExhausted);
    // Being lenient doesn't help malformed UTF-8: an encoded surrogate, an overlong zero and a
    // stray continuation byte are refused all the same.
    for (const Bytes& bad : {Bytes{0x41, 0xED, 0xA0, 0x80}, {0x41, 0xC0, 0x80}, {0x41, 0x80}}) {
        Expect(ConvertUTF8toUTF32, bad, lenient, {0x41}, 1, illegal);
    }
}

TEST(ConvertUTF, FromUTF16) {
    const std::vector<uint16_t> each = {0x41, 0xE9, 0x20AC, 0xD83D, 0xDE00};
    Expect(ConvertUTF16toUTF32, each, strict, {0x41, 0xE9, 0x20AC, 0x1F600}, 5, ok);
    Expect(ConvertUTF16toUTF8, each, strict,
           {0x41, 0xC3, 0xA9, 0xE2, 0x82, 0xAC, 0xF0, 0x9F, 0x98, 0x80}, 5, ok, 10);
    Expect(ConvertUTF16toUTF8, each, strict, {0x41, 0xC3, 0xA9, 0xE2, 0x82, 0xAC}, 3,
           targetExhausted, 9);
    // A high surrogate at the very end may still get its partner, so it counts as missing input
    // and not as an error, even when lenient.
    Expect(ConvertUTF16toUTF32, {0x41, 0xD83D}, lenient, {0x41}, 1, sourceExhausted);
    Expect(ConvertUTF16toUTF32, {0xDE00, 0xD83D, 0x41}, strict, {}, 0, illegal);
    // Lenient conversion passes unpaired surrogates through, into UTF-32 as they are and into
    // UTF-8 as three bytes each.
    Expect(ConvertUTF16toUTF32, {0xDE00, 0xD83D, 0x41}, lenient, {0xDE00, 0xD83D, 0x41}, 3, ok);
    Expect(ConvertUTF16toUTF8, {0xD83D, 0x41}, lenient, {0xED, 0xA0, 0xBD, 0x41}, 2, ok);
}

TEST(ConvertUTF, FromUTF32) {
    Expect(ConvertUTF32toUTF16, {0x41, 0x1F600}, strict, {0x41, 0xD83D, 0xDE00}, 2, ok);
    Expect(ConvertUTF32toUTF16, {0x41, 0x1F600}, strict, {0x41}, 1, targetExhausted, 2);
    Expect(ConvertUTF32toUTF8, {0x1F600}, strict, {0xF0, 0x9F, 0x98, 0x80}, 1, ok);
    Expect(ConvertUTF32toUTF16, {0x41, 0xD800}, strict, {0x41}, 1, illegal);
    // UTF-16 can't hold a lone surrogate apart from half a pair, so U+FFFD replaces it; UTF-8 gets
    // its three bytes.
    Expect(ConvertUTF32toUTF16, {0x41, 0xD800}, lenient, {0x41, 0xFFFD}, 2, ok);
    Expect(ConvertUTF32toUTF8, {0xD800, 0x41}, strict, {}, 0, illegal);
    Expect(ConvertUTF32toUTF8, {0xD800, 0x41}, lenient, {0xED, 0xA0, 0x80, 0x41}, 2, ok);
    // What lies above the last code point never stops a conversion.
    Expect(ConvertUTF32toUTF16, {0x41, 0x110000, 0x42}, strict, {0x41, 0x42}, 3, illegal);
    // Strict conversion leaves such a value out and reports it at the end. Lenient conversion
    // writes U+FFFD, which is reported as illegal only on the way to UTF-8.
    Expect(ConvertUTF32toUTF16, {0x110000, 0x42}, lenient, {0xFFFD, 0x42}, 2, ok);
    Expect(ConvertUTF32toUTF8, {0xFFFFFFFF, 0x42}, lenient, {0xEF, 0xBF, 0xBD, 0x42}, 2, illegal);
}

TEST(ConvertUTF, LegalSequences) {
    const struct {
        std::vector<uint8_t> bytes;
        bool legal;
    } cases[] = {
        {{0x7F}, true},
        {{0xEF, 0xBF, 0xBF}, true},
        {{0xF4, 0x8F, 0xBF, 0xBF}, true},
        {{0xF4, 0x90, 0x80, 0x80}, false},
        {{0xF5, 0x80, 0x80, 0x80}, false},
        {{0xF8, 0x88, 0x80, 0x80, 0x80}, false},
        {{0xE0, 0x80, 0x80}, false},
        {{0xF0, 0x8F, 0x80, 0x80}, false},
        {{0xE2, 0x82, 0x41}, false},
        {{0xE2, 0x82}, false},
        {{0xC1, 0xBF}, false},
        {{}, false},
    };
    for (const auto& c : cases) {
        const uint8_t* bytes = c.bytes.data();
        // The whole sequence must be there: a cut one is not legal, nor is an empty range.
        EXPECT_EQ(isLegalUTF8Sequence(bytes, bytes + c.bytes.size()), c.legal)
            << testing::PrintToString(c.bytes);
    }
}

}  // namespace
