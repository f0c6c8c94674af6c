// What is needed to read UTF-8: single characters, offsets, arrays of code points, and the check
// that every text from outside goes through.
#include <string.h>

#include <array>

#include "base/codeSet.h"
#include "base/codeSetInt.h"
#include "base/util.h"

namespace {

// What a position in a text still needs, as the bit where its field lies in a row of `transitions`.
enum State : uint64_t {
    // A state's value is also its shift, so states are multiples of six: nine fields of six bits
    // fill the low 54 bits of a row. A new state needs its own multiple of six, and its field must
    // still end within the 64 bits.
    boundary = 0,
    invalid = 6,
    needsOne = 12,
    needsTwo = 18,
    needsThree = 24,
    afterE0 = 30,  // these four allow fewer second bytes than others, which rules out overlong
    afterED = 36,  // forms, surrogates and what lies above the last code point
    afterF0 = 42,
    afterF4 = 48,
};

// At a boundary the order of the tests matters: E0, ED, F0 and F4 are picked out before or between
// the wider ranges that would swallow them. Bytes 0x80 to 0xC1 are refused there as stray
// continuation bytes or as leads of overlong two-byte forms.
constexpr State Next(State state, int byte) {
    const auto follow = [byte](int first, int last, State next) {
        return byte >= first && byte <= last ? next : invalid;
    };
    switch (state) {
        case boundary:
            return byte < 0x80    ? boundary
                   : byte < 0xC2  ? invalid
                   : byte < 0xE0  ? needsOne
                   : byte == 0xE0 ? afterE0
                   : byte == 0xED ? afterED
                   : byte < 0xF0  ? needsTwo
                   : byte == 0xF0 ? afterF0
                   : byte < 0xF4  ? needsThree
                   : byte == 0xF4 ? afterF4
                                  : invalid;
        case needsOne:
            return follow(0x80, 0xBF, boundary);
        case needsTwo:
            return follow(0x80, 0xBF, needsOne);
        case needsThree:
            return follow(0x80, 0xBF, needsTwo);
        case afterE0:
            return follow(0xA0, 0xBF, needsOne);
        case afterED:
            return follow(0x80, 0x9F, needsOne);
        case afterF0:
            return follow(0x90, 0xBF, needsTwo);
        case afterF4:
            return follow(0x80, 0x8F, needsTwo);
        // No byte leads out of this state, so a single bad byte still shows when the whole text
        // has been read.
        case invalid:
            break;
    }
    return invalid;
}

// For each byte, the next state after every state. A shift by the state brings up the next one, so
// that the check costs one load and one shift a byte.
constexpr std::array<uint64_t, 256> transitions = [] {
    std::array<uint64_t, 256> rows{};
    for (int byte = 0; byte < 256; ++byte) {
        for (const State state : {boundary, invalid, needsOne, needsTwo, needsThree, afterE0,
                                  afterED, afterF0, afterF4}) {
            // For byte 0xC3 the field at bit 0 gets needsOne (12), and the eight other fields get
            // invalid (6). The enum's 64-bit type lets the shift reach the upper fields.
            rows[byte] |= Next(state, byte) << state;
        }
    }
    return rows;
}();

// IsAsciiBlock joins exactly four words of eight bytes, so this size can't change without it.
constexpr size_t blockSize = 32;

bool IsAsciiBlock(const char* block) {
    uint64_t words[blockSize / sizeof(uint64_t)];
    // Copying allows a block to start at any address, aligned or not.
    memcpy(words, block, blockSize);
    return ((words[0] | words[1] | words[2] | words[3]) & 0x8080808080808080) == 0;
}

}  // namespace

// Follows the table from byte to byte: C3 leads from 0 to 12, and the row of A9 shifted by 12
// leads back to 0. Empty text is valid, text that ends within a character isn't, and a NUL byte
// counts as plain ASCII.
bool CodeSet_IsValidUTF8(const char* buffer, size_t size) {
    // Only the low six bits count; the shift drops the others by itself.
    uint64_t state = boundary;
    const auto read = [&](size_t count) {
        for (size_t i = 0; i < count; ++i) {
            state = transitions[static_cast<uint8_t>(buffer[i])] >> (state & 63);
        }
        buffer += count;
    };
    for (; size >= blockSize; size -= blockSize) {
        // A block may be skipped only at a boundary. After an unfinished character even pure ASCII
        // has to be read, because its first byte makes the text invalid.
        if ((state & 63) == boundary && IsAsciiBlock(buffer)) {
            buffer += blockSize;
        } else {
            read(blockSize);
        }
    }
    read(size);
    return (state & 63) == boundary;
}

bool CodeSet_IsStringValidUTF8(const char* text) {
    return CodeSet_IsValidUTF8(text, strlen(text));
}

// NUL is well-formed UTF-8 but would end a C string early, hence the search. The test for size 0
// comes first because memchr must not get a null pointer even for zero bytes.
bool CodeSet_IsValidUTF8String(const char* buffer, size_t size) {
    return CodeSet_IsValidUTF8(buffer, size) && (size == 0 || memchr(buffer, 0, size) == nullptr);
}

// Returns the length in bytes, 1 to 4, or 0 at the end and for a malformed character; `codePoint`
// is written only on success and may be NULL.
int CodeSet_GetUtf8(const char* position, const char* end, uint32_t* codePoint) {
    if (position >= end) {
        return 0;
    }
    const auto* const bytes = reinterpret_cast<const uint8_t*>(position);
    uint32_t value = bytes[0];
    int length = 1;
    if (value >= 0x80) {
        if (value < 0xC2 || value > 0xF4) {
            return 0;
        }
        length = value < 0xE0 ? 2 : value < 0xF0 ? 3 : 4;
        // Checked before the loop, so that no byte at or behind `end` is read.
        if (end - position < length) {
            return 0;
        }
        // Leaves the lead's own bits: five, four or three for lengths 2, 3 and 4. E2 82 AC thus
        // goes from 0x2 to 0x82 to 0x20AC.
        value &= 0x7F >> length;
        for (int i = 1; i < length; ++i) {
            if ((bytes[i] & 0xC0) != 0x80) {
                return 0;
            }
            value = value << 6 | (bytes[i] & 0x3F);
        }
        constexpr uint32_t lowest[] = {0x80, 0x800, 0x10000};
        // Refuses overlong forms: E0 80 80 gives 0, below the 0x800 that three bytes must reach.
        if (value < lowest[length - 2]) {
            return 0;
        }
    }
    if (codePoint != nullptr) {
        *codePoint = value;
    }
    return length;
}

int64_t CodeSet_LengthInCodePoints(const char* text) {
    const char* const end = text + strlen(text);
    if (CodeSet_IsValidUTF8(text, static_cast<size_t>(end - text))) {
        // Well-formed text has one lead byte for each character, so nothing needs decoding.
        return CountLeadBytes(text, end);
    }
    // Text that fails the check may still be countable, as CodeSet_GetUtf8 also takes surrogates
    // such as ED A0 80. Only what that function refuses gives -1.
    int64_t count = 0;
    while (text != end) {
        const int length = CodeSet_GetUtf8(text, end, nullptr);
        if (length == 0) {
            return -1;
        }
        text += length;
        ++count;
    }
    return count;
}

// The offset just behind the last character is allowed: in "a" followed by C3 A9, offsets 0, 1 and
// 2 give 0, 1 and 3, while 3 gives -1. Only the characters passed over are looked at.
int64_t CodeSet_CodePointOffsetToByteOffset(const char* text, int64_t codePoints) {
    const char* const end = text + strlen(text);
    const char* position = text;
    for (; codePoints > 0; --codePoints) {
        const int length = CodeSet_GetUtf8(position, end, nullptr);
        if (length == 0) {
            return -1;
        }
        position += length;
    }
    return codePoints < 0 ? -1 : position - text;
}

bool CodeSet_UTF8ToUTF32(const char* text, uint32_t** out) {
    *out = nullptr;
    if (text == nullptr) {
        return true;
    }
    const char* const end = text + strlen(text);
    // A code point takes at least one byte, so one element for each byte and one for the
    // terminator are enough.
    Owned<uint32_t> array(
        static_cast<uint32_t*>(UtilSafeMalloc0((end - text + 1) * sizeof(uint32_t))));
    uint32_t* to = array.get();
    while (text != end) {
        const int length = CodeSet_GetUtf8(text, end, to++);
        if (length == 0) {
            // `*out` is still NULL here, because the array is handed over only after the last
            // character.
            return false;
        }
        text += length;
    }
    *to = 0;
    *out = array.release();
    return true;
}

bool CodeSet_UTF32ToUTF8(const uint32_t* codePoints, char** out) {
    *out = nullptr;
    if (codePoints == nullptr) {
        return true;
    }
    size_t count = 0;
    while (codePoints[count] != 0) {
        ++count;
    }
    // Four bytes are the most that one code point needs, and one more holds the NUL.
    Owned<char> text(static_cast<char*>(UtilSafeMalloc0(count * 4 + 1)));
    char* to = text.get();
    for (; *codePoints != 0; ++codePoints) {
        if (*codePoints > lastCodePoint) {
            return false;
        }
        to = PutUtf8(to, *codePoints);
    }
    *to = '\0';
    *out = text.release();
    return true;
}
