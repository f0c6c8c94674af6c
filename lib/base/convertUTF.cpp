/*
 * Converts text between UTF-8, UTF-16 and UTF-32 with a single loop for all six directions. The
 * exported functions only fix the types; Convert then takes one code point through the Read
 * overload for the source's unit and hands it to the Write overload for the target's. Read and
 * Write each handle a whole character or leave their position alone, and Convert moves the
 * caller's source only after the write. Both positions therefore always match when a call returns,
 * and the caller can go on from there.
 */
#include "base/convertUTF.h"

#include <algorithm>

namespace {

constexpr uint32_t replacementCharacter = 0xFFFD;
constexpr uint32_t lastCodePoint = 0x10FFFF;

bool IsHighSurrogate(uint32_t unit) {
    return unit >= 0xD800 && unit <= 0xDBFF;
}

bool IsLowSurrogate(uint32_t unit) {
    return unit >= 0xDC00 && unit <= 0xDFFF;
}

bool IsSurrogate(uint32_t unit) {
    return IsHighSurrogate(unit) || IsLowSurrogate(unit);
}

// What the first byte of a character says about its length, right or wrong.
int AnnouncedLength(uint8_t lead) {
    // Stray continuation bytes count as 1, and 5 and 6 are lengths no well-formed character has.
    // The result only decides whether the source ended too soon: F8 with three bytes behind it is
    // exhausted, with four it is illegal.
    return lead < 0xC0   ? 1
           : lead < 0xE0 ? 2
           : lead < 0xF0 ? 3
           : lead < 0xF8 ? 4
           : lead < 0xFC ? 5
                         : 6;
}

// Refuses overlong forms, surrogates and what lies above the last code point by the range of the
// second byte, as the Unicode Standard's table of well-formed sequences does.
bool IsWellFormed(const uint8_t* bytes, int length) {
    const uint8_t lead = bytes[0];
    if (length == 1) {
        return lead < 0x80;
    }
    // C0 and C1 could only begin overlong forms, and leads from F5 on lie above the last code
    // point. This also turns away lengths 5 and 6. The caller has to make sure that `length` bytes
    // can be read.
    if (lead < 0xC2 || lead > 0xF4) {
        return false;
    }
    // Without these bounds E0 80 80 would pass as an overlong 0, ED A0 80 as the surrogate 0xD800
    // and F4 90 80 80 as 0x110000.
    const uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    const uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    return bytes[1] >= lowest && bytes[1] <= highest &&
           std::all_of(bytes + 2, bytes + length,
                       [](uint8_t byte) { return (byte & 0xC0) == 0x80; });
}

// Read takes one character and moves the source only when that went well.

ConvertUTFResult Read(const uint8_t*& source, const uint8_t* end, ConvertUTFFlags,
                      uint32_t& character) {
    const int length = AnnouncedLength(*source);
    // Comes before the check of the bytes, which would otherwise read past the end. A cut
    // character is therefore exhausted even if its bytes are already wrong, as in E2 41.
    if (length > end - source) {
        return CONVERT_UTF_SOURCE_EXHAUSTED;
    }
    if (!IsWellFormed(source, length)) {
        return CONVERT_UTF_SOURCE_ILLEGAL;
    }
    // A single byte is taken whole, as the mask for length 1 would be 0x3F and lose a bit. F0 9F
    // 98 80 starts with 0 and grows to 0x1F, 0x7D8 and 0x1F600.
    character = length == 1 ? *source : *source & (0x7F >> length);
    for (int i = 1; i < length; i++) {
        character = character << 6 | (source[i] & 0x3F);
    }
    source += length;
    return CONVERT_UTF_OK;
}

ConvertUTFResult Read(const uint16_t*& source, const uint16_t* end, ConvertUTFFlags flags,
                      uint32_t& character) {
    character = *source;
    if (IsHighSurrogate(character)) {
        // With either flag, a high surrogate at the very end is unfinished rather than illegal,
        // since the next piece may bring its partner.
        if (end - source < 2) {
            return CONVERT_UTF_SOURCE_EXHAUSTED;
        }
        if (IsLowSurrogate(source[1])) {
            // Each half carries ten bits: D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600.
            character = 0x10000 + ((character - 0xD800) << 10) + (source[1] - 0xDC00);
            source += 2;
            return CONVERT_UTF_OK;
        }
    }
    // What is still a surrogate here has no partner. Lenient reading takes just this one unit, so
    // the next is judged on its own.
    if (flags == CONVERT_UTF_STRICT && IsSurrogate(character)) {
        return CONVERT_UTF_SOURCE_ILLEGAL;
    }
    source++;
    return CONVERT_UTF_OK;
}

// Values above the last code point pass here, as Convert deals with them.
ConvertUTFResult Read(const uint32_t*& source, const uint32_t*, ConvertUTFFlags flags,
                      uint32_t& character) {
    character = *source;
    if (flags == CONVERT_UTF_STRICT && IsSurrogate(character)) {
        return CONVERT_UTF_SOURCE_ILLEGAL;
    }
    source++;
    return CONVERT_UTF_OK;
}

// Write puts down a whole character, or nothing when there is no room for it.

bool Write(uint32_t character, uint8_t*& target, const uint8_t* end) {
    // Four bytes suffice for the rest because Convert replaces larger values before it calls
    // Write.
    const int length = character < 0x80 ? 1 : character < 0x800 ? 2 : character < 0x10000 ? 3 : 4;
    if (length > end - target) {
        return false;
    }
    if (length == 1) {
        *target++ = static_cast<uint8_t>(character);
        return true;
    }
    // Fills from the back, six bits at a time, until only the lead's bits are left: 0x20AC puts
    // down AC, then 82, and leaves 2.
    for (int i = length - 1; i > 0; i--) {
        target[i] = static_cast<uint8_t>(0x80 | (character & 0x3F));
        character >>= 6;
    }
    // The low byte of the shifted constant is the lead's mark: C0, E0 or F0 for lengths 2, 3 and
    // 4. The cast drops the bits above it.
    target[0] = static_cast<uint8_t>(0xF00 >> length | character);
    target += length;
    return true;
}

bool Write(uint32_t character, uint16_t*& target, const uint16_t* end) {
    const int length = character < 0x10000 ? 1 : 2;
    if (length > end - target) {
        return false;
    }
    // Surrogates arrive here only from lenient UTF-32. Written as they are, two in a row could be
    // read back as one pair.
    if (length == 1) {
        *target++ =
            static_cast<uint16_t>(IsSurrogate(character) ? replacementCharacter : character);
        return true;
    }
    // Leaves 20 bits, ten for each half: 0x1F600 becomes 0xF600, which splits into 0x3D and 0x200
    // and is written as D83D DE00.
    character -= 0x10000;
    *target++ = static_cast<uint16_t>(0xD800 + (character >> 10));
    *target++ = static_cast<uint16_t>(0xDC00 + (character & 0x3FF));
    return true;
}

bool Write(uint32_t character, uint32_t*& target, const uint32_t* end) {
    if (target == end) {
        return false;
    }
    *target++ = character;
    return true;
}

template <typename Source, typename Target>
ConvertUTFResult Convert(const Source** source, const Source* sourceEnd, Target** target,
                         Target* targetEnd, ConvertUTFFlags flags) {
    // Matters only for UTF-32 sources, as the other two can't yield a code point above 0x10FFFF.
    constexpr bool toUTF16 = sizeof(Target) == sizeof(uint16_t);
    ConvertUTFResult result = CONVERT_UTF_OK;
    while (*source < sourceEnd) {
        // Reading moves a copy, so that a full target leaves the character to be read again in the
        // next call.
        const Source* next = *source;
        uint32_t character;
        const ConvertUTFResult read = Read(next, sourceEnd, flags, character);
        if (read != CONVERT_UTF_OK) {
            // Here the source stands at the offending character. The SOURCE_ILLEGAL kept in
            // `result` is returned only once the source is used up, which is how a caller can tell
            // the two apart.
            return read;
        }
        bool leftOut = false;
        if (character > lastCodePoint) {
            leftOut = toUTF16 && flags == CONVERT_UTF_STRICT;
            if (!toUTF16 || leftOut) {
                result = CONVERT_UTF_SOURCE_ILLEGAL;
            }
            character = replacementCharacter;
        }
        // A code point that is left out needs no room, so it is passed over even when the target
        // is full.
        if (!leftOut && !Write(character, *target, targetEnd)) {
            return CONVERT_UTF_TARGET_EXHAUSTED;
        }
        *source = next;
    }
    return result;
}

}  // namespace

ConvertUTFResult ConvertUTF32toUTF16(const uint32_t** source, const uint32_t* sourceEnd,
                                     uint16_t** target, uint16_t* targetEnd,
                                     ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

ConvertUTFResult ConvertUTF32toUTF8(const uint32_t** source, const uint32_t* sourceEnd,
                                    uint8_t** target, uint8_t* targetEnd, ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

ConvertUTFResult ConvertUTF16toUTF32(const uint16_t** source, const uint16_t* sourceEnd,
                                     uint32_t** target, uint32_t* targetEnd,
                                     ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

// Three bytes for each source unit are always enough, since a pair of two units takes four. A
// lenient lone D800 comes out as ED A0 80.
ConvertUTFResult ConvertUTF16toUTF8(const uint16_t** source, const uint16_t* sourceEnd,
                                    uint8_t** target, uint8_t* targetEnd, ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

// The flags make no difference for UTF-8 sources. The target never needs more units than the
// source has bytes.
ConvertUTFResult ConvertUTF8toUTF16(const uint8_t** source, const uint8_t* sourceEnd,
                                    uint16_t** target, uint16_t* targetEnd, ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

ConvertUTFResult ConvertUTF8toUTF32(const uint8_t** source, const uint8_t* sourceEnd,
                                    uint32_t** target, uint32_t* targetEnd, ConvertUTFFlags flags) {
    return Convert(source, sourceEnd, target, targetEnd, flags);
}

// Judges the first character only; what follows it isn't looked at. An empty range gives false.
bool isLegalUTF8Sequence(const uint8_t* source, const uint8_t* sourceEnd) {
    if (source >= sourceEnd) {
        return false;
    }
    const int length = AnnouncedLength(*source);
    return length <= sourceEnd - source && IsWellFormed(source, length);
}
