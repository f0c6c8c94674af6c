#include <openssl/evp.h>

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/util.h"
#include "platform/cryptoHash.h"
#include "platform/secretInt.h"

namespace {

constexpr size_t digestSize = 16;

// The first bytes of the SHA-256 digest.
bool AppendDigest(SecretBytes& bytes) {
    uint8_t digest[32];
    if (CryptoHash_Compute(CryptoHash_SHA256, bytes.data(), bytes.size(), digest, sizeof digest) !=
        CRYPTO_ERROR_SUCCESS) {
        return false;
    }
    bytes.insert(bytes.end(), digest, digest + digestSize);
    return true;
}

}  // namespace

SecretBytes EncodeBase64(const void* data, size_t length) {
    SecretBytes text((length + 2) / 3 * 4 + 1);
    EVP_EncodeBlock(text.data(), static_cast<const uint8_t*>(data), static_cast<int>(length));
    text.pop_back();  // the NUL
    return text;
}

bool DecodeBase64(const void* text, size_t length, SecretBytes& bytes) {
    const auto* characters = static_cast<const uint8_t*>(text);
    bytes.clear();
    if (length == 0) {
        return true;
    }
    if (length % 4 != 0 || length > INT_MAX) {
        return false;
    }
    bytes.resize(length / 4 * 3);
    if (EVP_DecodeBlock(bytes.data(), characters, static_cast<int>(length)) !=
        static_cast<int>(bytes.size())) {
        return false;
    }
    const size_t padding = characters[length - 1] != '='   ? 0
                           : characters[length - 2] != '=' ? 1
                                                           : 2;
    bytes.resize(bytes.size() - padding);
    // The decoder alone passes over blanks and spare bits.
    const SecretBytes again = EncodeBase64(bytes.data(), bytes.size());
    return std::equal(again.begin(), again.end(), characters, characters + length);
}

void RecordWriter::Number(uint64_t value) {
    for (; value >= 0x80; value >>= 7) {
        mBytes.push_back(static_cast<uint8_t>(value | 0x80));
    }
    mBytes.push_back(static_cast<uint8_t>(value));
}

void RecordWriter::Bytes(const void* data, size_t length) {
    Number(length);
    const auto* bytes = static_cast<const uint8_t*>(data);
    mBytes.insert(mBytes.end(), bytes, bytes + length);
}

void RecordWriter::Text(const char* text) {
    Bytes(text, strlen(text) + 1);
}

CryptoError RecordWriter::ToNewText(char** text, size_t* length) const {
    *text = nullptr;
    *length = 0;
    SecretBytes bytes = mBytes;
    if (bytes.size() > INT_MAX / 2 - digestSize || !AppendDigest(bytes)) {
        return CRYPTO_ERROR_FAILED;
    }
    SecretBytes characters = EncodeBase64(bytes.data(), bytes.size());
    characters.push_back('\0');
    *text = static_cast<char*>(Util_Memdup(characters.data(), characters.size()));
    if (*text == nullptr) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    *length = characters.size() - 1;
    return CRYPTO_ERROR_SUCCESS;
}

RecordReader::RecordReader(const void* text, size_t length) {
    const auto* characters = static_cast<const uint8_t*>(text);
    if (length != 0 && characters[length - 1] == '\0') {
        --length;
    }
    if (DecodeBase64(characters, length, mBytes) && mBytes.size() >= digestSize) {
        mEnd = mBytes.size() - digestSize;
        SecretBytes expected(mBytes.begin(), mBytes.begin() + static_cast<ptrdiff_t>(mEnd));
        mFailed = !AppendDigest(expected) || expected != mBytes;
    } else {
        mFailed = true;
    }
}

uint64_t RecordReader::Number() {
    uint64_t value = 0;
    for (int shift = 0; shift < 64 && !mFailed && mPosition < mEnd; shift += 7) {
        const uint8_t byte = mBytes[mPosition++];
        value |= static_cast<uint64_t>(byte & 0x7F) << shift;
        if (byte < 0x80) {
            return value;
        }
    }
    mFailed = true;
    return 0;
}

const uint8_t* RecordReader::Bytes(size_t* length) {
    const uint64_t size = Number();
    if (mFailed || size > mEnd - mPosition) {
        mFailed = true;
        *length = 0;
        return nullptr;
    }
    *length = size;
    mPosition += size;
    return mBytes.data() + mPosition - size;
}

const char* RecordReader::Text() {
    size_t length;
    const auto* text = reinterpret_cast<const char*>(Bytes(&length));
    if (text == nullptr || length == 0 || strnlen(text, length) != length - 1) {
        mFailed = true;
        return nullptr;
    }
    return text;
}
