#include "base/tokenBucket.h"

#include "base/hostType.h"

namespace {

uint64_t NowInMilliseconds() {
    return Hostinfo_SystemTimerNS() / 1000000;
}

}  // namespace

void TokenBucket_Init(TokenBucket* bucket, uint32_t capacity, uint32_t millisecondsPerToken) {
    bucket->refilled = NowInMilliseconds();
    bucket->tokens = capacity;
    bucket->capacity = capacity;
    bucket->millisecondsPerToken = millisecondsPerToken;
}

uint64_t TokenBucket_Consume(TokenBucket* bucket, uint32_t tokens) {
    const uint64_t perToken = bucket->millisecondsPerToken;
    const uint64_t now = NowInMilliseconds();
    uint32_t before = bucket->tokens;
    uint64_t refilled;
    uint64_t available;
    do {
        refilled = bucket->refilled;
        // Another thread may have refilled it after this one looked at the clock.
        const uint64_t elapsed = now > refilled ? now - refilled : 0;
        if (elapsed < (bucket->capacity - before) * perToken) {
            const uint64_t earned = elapsed / perToken;
            available = before + earned;
            refilled += earned * perToken;
        } else {
            available = bucket->capacity;
            refilled = now;
        }
        if (available < tokens) {
            return (tokens - available) * perToken;
        }
    } while (
        !bucket->tokens.compare_exchange_weak(before, static_cast<uint32_t>(available - tokens)));
    bucket->refilled = refilled;
    return 0;
}
