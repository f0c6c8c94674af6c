// Texts inside automation messages: strings in Base64 behind an 'a', and scrambled credentials.
#include <stdlib.h>
#include <string.h>

#include <string_view>

#include "base/base64.h"
#include "net/quvMsg.h"

namespace {

// A buffer for bytes that may be a password: wiped before it is freed.
class SecretBuffer {
public:
    explicit SecretBuffer(size_t size)
        : mBytes(static_cast<uint8_t*>(QuvMsg_MallocClientData(size))), mSize(size) {}
    ~SecretBuffer() {
        if (mBytes != nullptr) {
            explicit_bzero(mBytes, mSize);
            free(mBytes);
        }
    }
    SecretBuffer(const SecretBuffer&) = delete;
    SecretBuffer& operator=(const SecretBuffer&) = delete;

    uint8_t* get() const {
        return mBytes;
    }
    char* text() const {
        return reinterpret_cast<char*>(mBytes);
    }
    size_t size() const {
        return mSize;
    }
    // The buffer is now the caller's.
    char* release() {
        char* bytes = text();
        mBytes = nullptr;
        return bytes;
    }

private:
    uint8_t* mBytes;
    const size_t mSize;
};

// Other writers may escape characters: a backslash and a digit stand for the one at its place, from
// 1 on.
constexpr std::string_view escaped = "\\'\" \r\n\t";

bool Unescape(const char* from, char* to) {
    for (; *from != '\0'; from++) {
        if (*from == '\\') {
            from++;
            if (*from < '1' || *from >= '1' + static_cast<int>(escaped.size())) {
                return false;
            }
            *to++ = escaped[*from - '1'];
        } else {
            *to++ = *from;
        }
    }
    *to = '\0';
    return true;
}

// The same again turns it back.
void Scramble(uint8_t* bytes, size_t size) {
    uint8_t mask = 0xA7;
    for (size_t i = 0; i < size; i++) {
        bytes[i] ^= mask;
        mask = static_cast<uint8_t>(mask * 13 + 101);
    }
}

}  // namespace

QuvError QuvMsg_EncodeString(const char* text, char** encoded) {
    *encoded = nullptr;
    text = text == nullptr ? "" : text;
    const auto* bytes = reinterpret_cast<const uint8_t*>(text);
    const size_t length = strlen(text);
    const size_t size = Base64_EncodedLength(bytes, length);
    SecretBuffer result(size + 1);
    if (result.get() == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    // Base64 has none of the characters that would need an escape.
    *result.text() = 'a';
    Base64_Encode(bytes, length, result.text() + 1, size, nullptr);
    *encoded = result.release();
    return QUV_OK;
}

QuvError QuvMsg_DecodeString(const char* encoded, char** text) {
    *text = nullptr;
    if (encoded == nullptr || *encoded != 'a') {
        return QUV_E_INVALID_ARG;
    }
    const SecretBuffer base64(strlen(encoded));
    SecretBuffer result(base64.size());  // Base64 is longer than what it stands for
    if (base64.get() == nullptr || result.get() == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    size_t length;
    if (Unescape(encoded + 1, base64.text()) &&
        Base64_Decode(base64.text(), result.get(), result.size() - 1, &length)) {
        result.get()[length] = '\0';
        *text = result.release();
    }
    return QUV_OK;
}

QuvError QuvMsg_ObfuscateNamePassword(const char* userName, const char* password, char** result) {
    *result = nullptr;
    userName = userName == nullptr ? "" : userName;
    password = password == nullptr ? "" : password;
    const size_t nameSize = strlen(userName) + 1;
    const size_t passwordSize = strlen(password) + 1;
    const SecretBuffer both(nameSize + passwordSize);
    if (both.get() == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    memcpy(both.get(), userName, nameSize);
    memcpy(both.get() + nameSize, password, passwordSize);
    Scramble(both.get(), both.size());
    return Base64_EasyEncode(both.get(), both.size(), result) ? QUV_OK : QUV_E_OUT_OF_MEMORY;
}

QuvError QuvMsg_DeObfuscateNamePassword(const char* text, char** userName, char** password) {
    if (userName != nullptr) {
        *userName = nullptr;
    }
    if (password != nullptr) {
        *password = nullptr;
    }
    if (text == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    const SecretBuffer both(strlen(text) + 1);
    if (both.get() == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    size_t size;
    if (!Base64_Decode(text, both.get(), both.size(), &size)) {
        return QUV_E_INVALID_ARG;
    }
    Scramble(both.get(), size);
    // Two strings, and nothing behind them.
    const size_t nameSize = strnlen(both.text(), size) + 1;
    if (nameSize >= size ||
        nameSize + strnlen(both.text() + nameSize, size - nameSize) + 1 != size) {
        return QUV_E_INVALID_ARG;
    }
    SecretBuffer nameCopy(nameSize);
    SecretBuffer passwordCopy(size - nameSize);
    if (nameCopy.get() == nullptr || passwordCopy.get() == nullptr) {
        return QUV_E_OUT_OF_MEMORY;
    }
    memcpy(nameCopy.get(), both.get(), nameCopy.size());
    memcpy(passwordCopy.get(), both.get() + nameSize, passwordCopy.size());
    if (userName != nullptr) {
        *userName = nameCopy.release();
    }
    if (password != nullptr) {
        *password = passwordCopy.release();
    }
    return QUV_OK;
}
