// Release of what the host's crypto library returns.
#pragma once

#include <cstddef>

extern "C" {

// Wipes `length` bytes of the block and frees it. NULL is ignored; errno is kept.
void Crypto_Free(void* block, size_t length);
}
