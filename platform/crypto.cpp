/*
 * Wipes blocks before it frees them, with errno saved around both calls since either might change
 * it, and fills buffers from OpenSSL's generator, where any result but 1 is a failure.
 */
#include "platform/crypto.h"

#include <errno.h>
#include <openssl/crypto.h>
#include <openssl/rand.h>
#include <stdlib.h>

#include "platform/cryptoRandom.h"

void Crypto_Free(void* block, size_t length) {
    if (block != nullptr) {
        const int keptErrno = errno;
        OPENSSL_cleanse(block, length);
        free(block);
        errno = keptErrno;
    }
}

CryptoError CryptoRandom_GetBytes(void* buffer, size_t length) {
    return RAND_bytes_ex(nullptr, static_cast<unsigned char*>(buffer), length, 0) == 1
               ? CRYPTO_ERROR_SUCCESS
               : CRYPTO_ERROR_FAILED;
}
