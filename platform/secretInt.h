// Memory for secrets, and the text form in which they travel.
#pragma once

#include <openssl/crypto.h>

#include <cstddef>
#include <cstdint>
#include <new>
#include <vector>

#include "platform/cryptoError.h"

// Wipes every block before it is freed, those that a growing vector leaves behind included.
template <typename T>
struct WipingAllocator {
    using value_type = T;

    WipingAllocator() = default;
    template <typename U>
    WipingAllocator(const WipingAllocator<U>&) {}

    T* allocate(size_t count) {
        return static_cast<T*>(::operator new(count * sizeof(T)));
    }
    void deallocate(T* block, size_t count) {
        OPENSSL_cleanse(block, count * sizeof(T));
        ::operator delete(block);
    }
    template <typename U>
    bool operator==(const WipingAllocator<U>&) const {
        return true;
    }
};

using SecretBytes = std::vector<uint8_t, WipingAllocator<uint8_t>>;

// The length must stay below half of INT_MAX.
SecretBytes EncodeBase64(const void* data, size_t length);
// FALSE for any text that encoding doesn't give.
bool DecodeBase64(const void* text, size_t length, SecretBytes& bytes);

// Writes numbers and strings one after another.
class RecordWriter {
public:
    void Number(uint64_t value);
    void Bytes(const void* data, size_t length);
    void Text(const char* text);
    // The record in Base64, with a digest that shows every later change: a new block from malloc,
    // with a NUL that the length leaves out.
    CryptoError ToNewText(char** text, size_t* length) const;

private:
    SecretBytes mBytes;
};

// Reads them back in the same order. After the first thing that doesn't fit, all reading fails.
class RecordReader {
public:
    // The length may count a NUL at the end. A text that no writer made is an empty record that has
    // failed already.
    RecordReader(const void* text, size_t length);

    uint64_t Number();
    // What is returned is valid as long as the reader.
    const uint8_t* Bytes(size_t* length);
    // NULL after a failure, for which a NUL among the bytes also counts.
    const char* Text();

    bool Failed() const {
        return mFailed;
    }
    // Whether all was read, and nothing failed.
    bool Complete() const {
        return !mFailed && mPosition == mEnd;
    }

private:
    SecretBytes mBytes;
    size_t mPosition = 0;
    size_t mEnd = 0;
    bool mFailed = false;
};
