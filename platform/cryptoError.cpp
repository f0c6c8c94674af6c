#include "platform/cryptoError.h"

#include <string.h>

namespace {

constexpr struct {
    CryptoError error;
    const char* message;
} messages[] = {
    {CRYPTO_ERROR_SUCCESS, "@&!*@*@(msg.crypto.success)Success"},
    {CRYPTO_ERROR_UNKNOWN_ALGORITHM, "@&!*@*@(msg.crypto.unknownAlgorithm)Unknown algorithm"},
    {CRYPTO_ERROR_BAD_BUFFER_SIZE, "@&!*@*@(msg.crypto.badBufferSize)Wrong buffer size"},
    {CRYPTO_ERROR_INVALID_OPERATION, "@&!*@*@(msg.crypto.invalidOperation)Invalid operation"},
    {CRYPTO_ERROR_NO_MEMORY, "@&!*@*@(msg.crypto.noMemory)Out of memory"},
    {CRYPTO_ERROR_NEED_PASSWORD, "@&!*@*@(msg.crypto.needPassword)A password is required"},
    {CRYPTO_ERROR_BAD_PASSWORD, "@&!*@*@(msg.crypto.badPassword)Wrong key or password"},
    {CRYPTO_ERROR_FAILED, "@&!*@*@(msg.crypto.failed)The cryptographic library failed"},
    {CryptoDict_NotFound, "@&!*@*@(msg.crypto.notFound)No such entry in the dictionary"},
    {CRYPTO_ERROR_BAD_FORMAT, "@&!*@*@(msg.crypto.badFormat)Damaged or unknown data"},
};

}  // namespace

const char* CryptoError_ToMsgString(CryptoError error) {
    for (const auto& row : messages) {
        if (row.error == error) {
            return row.message;
        }
    }
    return "@&!*@*@(msg.crypto.unknown)Unknown cryptographic error";
}

const char* CryptoError_ToString(CryptoError error) {
    return strchr(CryptoError_ToMsgString(error), ')') + 1;
}
