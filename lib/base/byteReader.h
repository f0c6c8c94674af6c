// Data from outside, which may end anywhere and say anything: whether a range lies in it, and its
// numbers in either byte order.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

// Whether a range lies in something of the given size, whatever the numbers are.
constexpr bool LiesWithin(uint64_t start, uint64_t length, uint64_t size) {
    return start <= size && length <= size - start;
}

// A number of up to eight bytes.
template <std::endian order>
uint64_t GetNumber(const uint8_t* bytes, size_t size) {
    uint64_t value = 0;
    for (size_t i = 0; i < size; i++) {
        value = value << 8 | bytes[order == std::endian::big ? i : size - 1 - i];
    }
    return value;
}
// Returns the place behind it.
template <std::endian order>
uint8_t* PutNumber(uint8_t* place, uint64_t value, size_t size) {
    for (size_t i = 0; i < size; i++) {
        place[order == std::endian::big ? size - 1 - i : i] = static_cast<uint8_t>(value >> 8 * i);
    }
    return place + size;
}

// Reads one thing after another. After the first that isn't there, nothing is: numbers are 0,
// places NULL, and the fields empty.
template <std::endian order>
class ByteReader {
public:
    ByteReader(const void* data, size_t size)
        : mNext(static_cast<const uint8_t*>(data)), mLeft(size) {}

    const uint8_t* Next() const {
        return mNext;
    }
    size_t Left() const {
        return mLeft;
    }
    bool Failed() const {
        return mFailed;
    }

    const uint8_t* Bytes(size_t count) {
        mFailed |= count > mLeft;
        if (mFailed) {
            mLeft = 0;
            return nullptr;
        }
        mNext += count;
        mLeft -= count;
        return mNext - count;
    }
    uint64_t Number(size_t size) {
        const uint8_t* bytes = Bytes(size);
        return bytes != nullptr ? GetNumber<order>(bytes, size) : 0;
    }
    // A length of so many bytes, and what it counts.
    ByteReader Field(size_t lengthSize) {
        const uint64_t length = Number(lengthSize);
        const uint8_t* bytes = Bytes(length);
        return {bytes, bytes != nullptr ? length : 0};
    }

private:
    const uint8_t* mNext;
    size_t mLeft;
    bool mFailed = false;
};
