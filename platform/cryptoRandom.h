// Random bytes fit for keys.
#pragma once

#include <cstddef>

#include "platform/cryptoError.h"

extern "C" {

// After a failure the buffer holds nothing that may be used.
CryptoError CryptoRandom_GetBytes(void* buffer, size_t length);
}
