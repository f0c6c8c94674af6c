/*
 * Checks MD5 and SHA-1 against known digests of texts made of the letter "a". Digest drives either
 * algorithm through the same init, update and final sequence, Hex turns the result into text, and
 * each length runs both in one piece and in several.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string>

#include "base/md5.h"
#include "base/sha1.h"

namespace {

std::string Hex(const uint8_t* bytes, size_t length) {
    std::string text;
    for (size_t i = 0; i < length; i++) {
        // The high half of the byte comes first, so 0xd4 gives "d4".
        text += "0123456789abcdef"[bytes[i] >> 4];
        text += "0123456789abcdef"[bytes[i] & 15];
    }
    return text;
}

// Hashes the text at once, or in pieces of seven bytes.
template <typename Context, typename Length, size_t size>
std::string Digest(void (*init)(Context*), void (*update)(Context*, const void*, Length),
                   void (*final)(uint8_t*, Context*), const std::string& text, bool inPieces) {
    Context context;
    init(&context);
    // An empty text never enters the loop, so its step of 0 does no harm and update is not called
    // at all. Seven does not divide the 64-byte block, so a piece can straddle two blocks: the
    // tenth covers bytes 63 to 69.
    for (size_t i = 0; i < text.size(); i += inPieces ? 7 : text.size()) {
        const std::string piece = text.substr(i, inPieces ? 7 : std::string::npos);
        update(&context, piece.data(), piece.size());
    }
    uint8_t digest[size];
    final(digest, &context);
    // The final call must leave the whole context zeroed, so that no hash state stays in memory.
    const Context wiped = {};
    EXPECT_EQ(memcmp(&context, &wiped, sizeof context), 0);
    return Hex(digest, size);
}

TEST(Digest, HashesEveryPaddingAlikeInPiecesAndAtOnce) {
    // Padding takes at least 9 bytes, a marker and a 64-bit length. Hence 55 bytes just fill one
    // block, 56 need a second, and 119 is 64 + 55.
    const struct {
        size_t length;  // of a text of "a"
        const char* md5;
        const char* sha1;
    } cases[] = {
        {0, "d41d8cd98f00b204e9800998ecf8427e", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {1, "0cc175b9c0f1b6a831c399e269772661", "86f7e437faa5a7fce15d1ddcb9eaeaea377667b8"},
        {55, "ef1772b6dff9a122358552954ad0df65", "c1c8bbdc22796e28c0e15163d20899b65621d65a"},
        {56, "3b0c8ac703f828b04c6c197006d17218", "c2db330f6083854c99d4b5bfb6e8f29f201be699"},
        {63, "b06521f39153d618550606be297466d5", "03f09f5b158a7a8cdad920bddc29b81c18a551f5"},
        {64, "014842d480b571495a4a0363793f7367", "0098ba824b5c16427bd7a1122a5a442a25ec644d"},
        {119, "8a7bd0732ed6a28ce75f6dabc90e1613", "ee971065aaa017e0632a8ca6c77bb3bf8b1dfc56"},
        {1000, "cabe45dcc9ae5b66ba86600cca6b8ba8", "291e9a6c66994949b57ba5e650361e98fc36b1ba"},
    };
    for (const auto& c : cases) {
        const std::string text(c.length, 'a');
        for (const bool inPieces : {false, true}) {
            // The extra parentheses keep the commas between the template arguments from splitting
            // the macro's arguments.
            EXPECT_EQ(
                (Digest<MD5Context, uint32_t, 16>(MD5Init, MD5Update, MD5Final, text, inPieces)),
                c.md5)
                << c.length;
            EXPECT_EQ((Digest<SHA1Context, uint64_t, 20>(ZDR_SHA1Init, ZDR_SHA1Update,
                                                         ZDR_SHA1Final, text, inPieces)),
                      c.sha1)
                << c.length;
        }
    }
}

}  // namespace
