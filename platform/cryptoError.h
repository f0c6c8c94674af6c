// What the functions of the host's crypto library return.
#pragma once

#include <cstdint>

enum CryptoError : uint32_t {
    CRYPTO_ERROR_SUCCESS = 0,
    CRYPTO_ERROR_UNKNOWN_ALGORITHM = 2,
    CRYPTO_ERROR_BAD_BUFFER_SIZE = 3,
    CRYPTO_ERROR_INVALID_OPERATION = 4,
    CRYPTO_ERROR_NO_MEMORY = 5,
    CRYPTO_ERROR_NEED_PASSWORD = 6,
    CRYPTO_ERROR_BAD_PASSWORD = 7,  // a wrong key or password, or data that was changed
    CRYPTO_ERROR_FAILED = 9,        // the cryptography underneath refused
    CryptoDict_NotFound = 10,       // a dictionary holds no such name
    CRYPTO_ERROR_BAD_FORMAT = 12,   // a text that none of the exports wrote, or that was changed
};

extern "C" {

// Texts that stay valid: in English, and as a message that can be localised.
const char* CryptoError_ToString(CryptoError error);
const char* CryptoError_ToMsgString(CryptoError error);
}
