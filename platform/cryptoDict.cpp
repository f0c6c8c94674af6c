/*
 * Keeps text values by name in SecretBytes. Numbers are stored as decimal text and binary data as
 * base64, and the matching getters turn them back, so CryptoDict_Get can read each of them as
 * text. Export writes a count and then pairs of name and value, which CreateAndImport reads in the
 * same order. A refused set is remembered for the life of the dictionary, so one
 * CryptoDict_HadSetError after a run of sets is enough.
 */
#include "platform/cryptoDict.h"

#include <limits.h>
#include <string.h>

#include <charconv>
#include <map>
#include <memory>
#include <string>

#include "base/util.h"
#include "platform/secretInt.h"

struct CryptoDict {
    // std::less<> lets CryptoDict_Get search by a const char* without building a std::string.
    std::map<std::string, SecretBytes, std::less<>> values;  // each with its NUL
    bool setFailed = false;
};

CryptoError CryptoDict_Create(CryptoDict** dictionary) {
    *dictionary = new CryptoDict;
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict_CreateAndImport(const void* text, size_t length, CryptoDict** dictionary) {
    *dictionary = nullptr;
    RecordReader record(text, length);
    auto imported = std::make_unique<CryptoDict>();
    // A count larger than the text can satisfy ends at the first failed read. Of two pairs with
    // the same name, the later one stays.
    for (uint64_t left = record.Number(); left > 0 && !record.Failed(); --left) {
        const char* name = record.Text();
        const char* value = record.Text();
        if (!record.Failed()) {
            CryptoDict_Set(imported.get(), name, value);
        }
    }
    if (!record.Complete()) {
        return CRYPTO_ERROR_BAD_FORMAT;
    }
    *dictionary = imported.release();
    return CRYPTO_ERROR_SUCCESS;
}

void CryptoDict_Free(CryptoDict* dictionary) {
    delete dictionary;
}

CryptoError CryptoDict_Set(CryptoDict* dictionary, const char* name, const char* value) {
    if (value == nullptr) {
        dictionary->setFailed = true;
        return CRYPTO_ERROR_INVALID_OPERATION;
    }
    dictionary->values.insert_or_assign(name, SecretBytes(value, value + strlen(value) + 1));
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict_SetBase64(CryptoDict* dictionary, const char* name, const void* data,
                                 size_t length) {
    // Base64 makes 4 characters of 3 bytes, so the longest data allowed, 1073741823 bytes, becomes
    // 1431655764 characters, which still fits an int.
    if (length > INT_MAX / 2) {
        dictionary->setFailed = true;
        return CRYPTO_ERROR_BAD_BUFFER_SIZE;
    }
    SecretBytes text = EncodeBase64(data, length);
    text.push_back('\0');
    dictionary->values.insert_or_assign(name, std::move(text));
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict_SetUint32(CryptoDict* dictionary, const char* name, uint32_t value) {
    return CryptoDict_Set(dictionary, name, std::to_string(value).c_str());
}

CryptoError CryptoDict_Unset(CryptoDict* dictionary, const char* name) {
    dictionary->values.erase(name);
    return CRYPTO_ERROR_SUCCESS;
}

bool CryptoDict_HadSetError(const CryptoDict* dictionary) {
    return dictionary->setFailed;
}

// The pointer leads into the dictionary and lasts until the name is set again or unset, or the
// dictionary is freed.
CryptoError CryptoDict_Get(const CryptoDict* dictionary, const char* name, const char** value) {
    const auto found = dictionary->values.find(name);
    if (found == dictionary->values.end()) {
        *value = nullptr;
        return CryptoDict_NotFound;
    }
    *value = reinterpret_cast<const char*>(found->second.data());
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict_GetBase64(const CryptoDict* dictionary, const char* name, uint8_t** data,
                                 size_t* length) {
    *data = nullptr;
    *length = 0;
    const char* value;
    const CryptoError error = CryptoDict_Get(dictionary, name, &value);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    SecretBytes bytes;
    if (!DecodeBase64(value, strlen(value), bytes)) {
        return CRYPTO_ERROR_BAD_FORMAT;
    }
    // Taken before the extra byte is added: 16 decoded bytes give a block of 17 and a length of
    // 16.
    const size_t decoded = bytes.size();
    bytes.push_back(0);  // so that a value without bytes is a block too
    *data = static_cast<uint8_t*>(Util_Memdup(bytes.data(), bytes.size()));
    if (*data == nullptr) {
        return CRYPTO_ERROR_NO_MEMORY;
    }
    *length = decoded;
    return CRYPTO_ERROR_SUCCESS;
}

CryptoError CryptoDict_GetUint32(const CryptoDict* dictionary, const char* name, uint32_t* value) {
    *value = 0;
    const char* text;
    const CryptoError error = CryptoDict_Get(dictionary, name, &text);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return error;
    }
    const char* end = text + strlen(text);
    // The number must fill the whole text and fit 32 bits: "12x" stops at the x and "4294967296"
    // is out of range, so both are a bad format.
    const auto result = std::from_chars(text, end, *value);
    return result.ec == std::errc() && result.ptr == end ? CRYPTO_ERROR_SUCCESS
                                                         : CRYPTO_ERROR_BAD_FORMAT;
}

CryptoError CryptoDict_Export(const CryptoDict* dictionary, uint32_t, char** text, size_t* length) {
    RecordWriter record;
    record.Number(dictionary->values.size());
    for (const auto& [name, value] : dictionary->values) {
        record.Text(name.c_str());
        // The size counts the NUL, so "abc" goes out as 4 bytes.
        record.Bytes(value.data(), value.size());
    }
    return record.ToNewText(text, length);
}
