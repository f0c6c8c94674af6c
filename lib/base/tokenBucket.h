// Limits how often something happens: each time takes tokens from a bucket that fills up again at a
// steady rate.
#pragma once

#include <atomic>
#include <cstdint>

struct TokenBucket {
    std::atomic<uint64_t> refilled;  // monotonic clock, in milliseconds
    std::atomic<uint32_t> tokens;
    uint32_t capacity;
    uint32_t millisecondsPerToken;
};

extern "C" {

void TokenBucket_Init(TokenBucket* bucket, uint32_t capacity, uint32_t millisecondsPerToken);

// Takes the tokens and returns 0, or takes none and returns the milliseconds until there are
// enough. From any thread.
uint64_t TokenBucket_Consume(TokenBucket* bucket, uint32_t tokens);
}
