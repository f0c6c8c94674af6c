#include <zlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <compare>
#include <cstdio>
#include <cstring>

#include "base/random.h"
#include "base/util.h"

uint32_t Util_Checksum32(const void* data, int64_t length) {
    const auto* bytes = static_cast<const unsigned char*>(data);
    uint32_t checksum = 0;
    for (; length >= 4; length -= 4, bytes += 4) {
        uint32_t word;
        memcpy(&word, bytes, 4);
        checksum ^= word;
    }
    if (length > 0) {
        uint32_t rest = 0;
        memcpy(&rest, bytes, length);
        checksum ^= rest;
    }
    return checksum;
}

uint32_t Util_Checksum(const void* data, int64_t length) {
    return Util_Checksum32(data, length);
}

uint32_t Util_Checksumv(const UtilVector* entries, int32_t count) {
    uint32_t checksum = 0;
    uint32_t offset = 0;
    for (int32_t i = 0; i < count; i++) {
        const uint32_t own = Util_Checksum(entries[i].base, entries[i].length);
        checksum ^= std::rotl(own, static_cast<int>(offset % 4 * 8));
        offset += std::max(entries[i].length, 0);
    }
    return checksum;
}

uint32_t CRC_Compute(const void* data, int64_t length) {
    return length < 1 ? 0 : crc32_z(0, static_cast<const unsigned char*>(data), length);
}

uint32_t Util_HashString(const char* text) {
    uint32_t hash = 5381;
    for (; *text != '\0'; text++) {
        hash = hash * 33 + static_cast<signed char>(*text);
    }
    return hash;
}

int32_t Util_FastRand(int32_t seed) {
    return Random_Simple(seed);
}

bool Util_Throttle(uint32_t count) {
    const uint32_t interval = count < 100       ? 1
                              : count < 10000   ? 100
                              : count < 1000000 ? 10000
                                                : 1000000;
    return count % interval == 0;
}

bool Util_Data2BufferEx(char* buffer, size_t size, const void* data, size_t length,
                        char separator) {
    if (size == 0) {
        return false;
    }
    constexpr char digits[] = "0123456789ABCDEF";
    const auto* bytes = static_cast<const unsigned char*>(data);
    const size_t written = std::min(length, separator != 0 ? size / 3 : (size - 1) / 2);
    for (size_t i = 0; i < written; i++) {
        if (i > 0 && separator != 0) {
            *buffer++ = separator;
        }
        *buffer++ = digits[bytes[i] >> 4];
        *buffer++ = digits[bytes[i] & 0xF];
    }
    *buffer = '\0';
    return written == length;
}

bool Util_Data2Buffer(char* buffer, size_t size, const void* data, size_t length) {
    return Util_Data2BufferEx(buffer, size, data, length, ' ');
}

int32_t Util_CompareDotted(const char* a, const char* b) {
    using Version = std::array<long, 5>;
    const auto read = [](const char* text) {
        Version v = {};
        if (sscanf(text, "%ld.%ld.%ld.%ld.%ld", &v[0], &v[1], &v[2], &v[3], &v[4]) < 1) {
            v[0] = 1;
        }
        return v;
    };
    const auto order = read(a) <=> read(b);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}
