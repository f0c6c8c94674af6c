#include "object/encFileFastLZ.h"

#include <string.h>

#include <algorithm>
#include <cstdint>

namespace {

constexpr uint32_t tableBits = 13;
constexpr size_t tableSize = 1 << tableBits;

constexpr size_t longestRun = 32;
constexpr size_t shortestMatch = 3;
constexpr size_t longestShortMatch = 8;    // whose length fits into the first byte
constexpr size_t longestFirstLevel = 264;  // with one more byte
constexpr size_t nearDistances = 8191;     // one more at the first level
constexpr size_t farDistances = nearDistances + 1 + UINT16_MAX;
constexpr size_t shortestFarMatch = 5;  // below that the data would grow

// Readers may look beyond the bytes of a match, so that the data ends with a run.
constexpr size_t lastRun = 8;

class Compressor {
public:
    Compressor(int level, const uint8_t* input, size_t length, uint8_t* output, uint32_t* table)
        : mSecond(level == 2), mInput(input), mLength(length), mOutput(output), mTable(table) {}

    int Compress() {
        memset(mTable, 0, tableSize * sizeof *mTable);
        uint8_t* const start = mOutput;
        const size_t end = mLength > lastRun ? mLength - lastRun : 0;
        size_t done = 0;  // what the output holds
        size_t at = 0;
        while (at < end) {
            const size_t from = Previous(at);
            const size_t length = from == at ? 0 : MatchLength(from, at, end);
            if (length < (at - from > nearDistances ? shortestFarMatch : shortestMatch)) {
                // Ever faster through what can't be compressed.
                at += 1 + ((at - done) >> 6);
                continue;
            }
            PutRuns(done, at);
            PutMatch(at - from, length);
            at += length;
            done = at;
            Previous(at - 1);
        }
        PutRuns(done, mLength);
        start[0] = static_cast<uint8_t>(start[0] | (mSecond ? 1 << 5 : 0));
        return static_cast<int>(mOutput - start);
    }

private:
    // Where the next bytes were last, or `at` itself; from now on they were here.
    size_t Previous(size_t at) {
        uint32_t bytes;
        memcpy(&bytes, mInput + at, sizeof bytes);
        uint32_t& entry = mTable[((bytes << 8) * 2654435769U) >> (32 - tableBits)];
        const size_t from = entry;
        entry = static_cast<uint32_t>(at) + 1;
        const size_t farthest = mSecond ? farDistances : nearDistances + 1;
        return from == 0 || at - (from - 1) > farthest ? at : from - 1;
    }

    size_t MatchLength(size_t from, size_t at, size_t end) const {
        const size_t longest = mSecond ? end - at : std::min(end - at, longestFirstLevel);
        size_t length = 0;
        while (length < longest && mInput[from + length] == mInput[at + length]) {
            length++;
        }
        return length;
    }

    void PutRuns(size_t from, size_t end) {
        while (from < end) {
            const size_t length = std::min(end - from, longestRun);
            Put(length - 1);
            memcpy(mOutput, mInput + from, length);
            mOutput += length;
            from += length;
        }
    }

    void PutMatch(size_t distance, size_t length) {
        const bool isFar = mSecond && distance > nearDistances;
        const size_t field = isFar ? 31 << 8 | 255 : distance - 1;
        Put(std::min(length - 2, size_t{7}) << 5 | field >> 8);
        if (length > longestShortMatch) {
            size_t rest = length - longestShortMatch - 1;
            for (; mSecond && rest >= 255; rest -= 255) {
                Put(255);
            }
            Put(rest);
        }
        Put(field);
        if (isFar) {
            Put((distance - nearDistances - 1) >> 8);
            Put(distance - nearDistances - 1);
        }
    }

    void Put(size_t byte) {
        *mOutput++ = static_cast<uint8_t>(byte);
    }

    bool mSecond;
    const uint8_t* mInput;
    size_t mLength;
    uint8_t* mOutput;
    uint32_t* mTable;  // by what three bytes hash to: the place behind their first one, or 0
};

// Reads the bytes of compressed data. Behind the end there are zeros, and `failed`.
class Input {
public:
    Input(const uint8_t* data, size_t length) : mNext(data), mEnd(data + length) {}

    size_t Byte() {
        if (mNext == mEnd) {
            failed = true;
            return 0;
        }
        return *mNext++;
    }
    const uint8_t* Bytes(size_t length) {
        if (static_cast<size_t>(mEnd - mNext) < length) {
            failed = true;
            return nullptr;
        }
        mNext += length;
        return mNext - length;
    }
    bool AtEnd() const {
        return mNext == mEnd;
    }

    bool failed = false;

private:
    const uint8_t* mNext;
    const uint8_t* mEnd;
};

struct Match {
    size_t distance;
    size_t length;
};

Match ReadMatch(Input* input, size_t first, bool second) {
    Match match = {.length = (first >> 5) + 2};
    if (match.length > longestShortMatch) {
        size_t more;
        do {
            more = input->Byte();
            match.length += more;
        } while (second && more == 255);
    }
    const size_t field = (first & 31) << 8 | input->Byte();
    match.distance = field + 1;
    if (second && field == (31 << 8 | 255)) {
        match.distance = nearDistances + 1 + (input->Byte() << 8);
        match.distance += input->Byte();
    }
    return match;
}

// A match may reach into the bytes that it writes itself.
void Repeat(uint8_t* output, const Match& match) {
    const uint8_t* from = output - match.distance;
    if (match.distance >= match.length) {
        memcpy(output, from, match.length);
        return;
    }
    for (size_t i = 0; i < match.length; i++) {
        output[i] = from[i];
    }
}

}  // namespace

int encfile_fastlz_compress(const void* input, int length, void* output) {
    uint32_t table[tableSize];
    return encfile_fastlz_compress_scratch(input, length, output, table);
}

int encfile_fastlz_compress_level(int level, const void* input, int length, void* output) {
    uint32_t table[tableSize];
    return encfile_fastlz_compress_level_scratch(level, input, length, output, table);
}

int encfile_fastlz_compress_scratch(const void* input, int length, void* output, void* scratch) {
    return encfile_fastlz_compress_level_scratch(length < 65536 ? 1 : 2, input, length, output,
                                                 scratch);
}

int encfile_fastlz_compress_level_scratch(int level, const void* input, int length, void* output,
                                          void* scratch) {
    if (length < 1 || (level != 1 && level != 2)) {
        return 0;
    }
    return Compressor(level, static_cast<const uint8_t*>(input), static_cast<size_t>(length),
                      static_cast<uint8_t*>(output), static_cast<uint32_t*>(scratch))
        .Compress();
}

size_t encfile_fastlz_scratch_size(void) {
    return tableSize * sizeof(uint32_t);
}

int encfile_fastlz_decompress(const void* input, int length, void* output, int outputSize) {
    if (length < 1 || outputSize < 1) {
        return 0;
    }
    Input compressed(static_cast<const uint8_t*>(input), static_cast<size_t>(length));
    auto* const bytes = static_cast<uint8_t*>(output);
    const auto size = static_cast<size_t>(outputSize);
    size_t done = 0;
    size_t first = compressed.Byte();
    const size_t level = first >> 5;
    if (level > 1) {
        return 0;
    }
    first &= 31;
    for (;;) {
        if (first < 32) {
            const size_t run = first + 1;
            const uint8_t* data = compressed.Bytes(run);
            if (data == nullptr || run > size - done) {
                return 0;
            }
            memcpy(bytes + done, data, run);
            done += run;
        } else {
            const Match match = ReadMatch(&compressed, first, level == 1);
            if (compressed.failed || match.distance > done || match.length > size - done) {
                return 0;
            }
            Repeat(bytes + done, match);
            done += match.length;
        }
        if (compressed.AtEnd()) {
            return static_cast<int>(done);
        }
        first = compressed.Byte();
    }
}
