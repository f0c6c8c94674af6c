// What MD5 and SHA-1 have in common: they hash blocks of 64 bytes, and end a message with one bit,
// zeros and its length. The two differ in the step for a block and in the order of bytes.
#pragma once

#include <string.h>

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>

template <typename Context, typename HashBlock>
void DigestUpdate(Context* context, const void* data, uint64_t length, HashBlock hashBlock) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    uint64_t bits = context->bits[0] | uint64_t{context->bits[1]} << 32;
    size_t used = bits / 8 % sizeof context->block;
    bits += length * 8;
    context->bits[0] = static_cast<uint32_t>(bits);
    context->bits[1] = static_cast<uint32_t>(bits >> 32);

    while (length != 0) {
        if (used == 0 && length >= sizeof context->block) {
            hashBlock(context->state, bytes);
            bytes += sizeof context->block;
            length -= sizeof context->block;
            continue;
        }
        const size_t taken = std::min<uint64_t>(length, sizeof context->block - used);
        memcpy(context->block + used, bytes, taken);
        bytes += taken;
        length -= taken;
        used += taken;
        if (used == sizeof context->block) {
            hashBlock(context->state, context->block);
            used = 0;
        }
    }
}

template <std::endian order, typename Context, typename HashBlock>
void DigestFinal(uint8_t* digest, Context* context, HashBlock hashBlock) {
    constexpr bool swap = order != std::endian::native;
    constexpr uint8_t padding[64] = {0x80};
    uint64_t bits = context->bits[0] | uint64_t{context->bits[1]} << 32;
    const size_t used = bits / 8 % sizeof context->block;
    DigestUpdate(context, padding, (used < 56 ? 56 : 120) - used, hashBlock);
    bits = swap ? __builtin_bswap64(bits) : bits;
    DigestUpdate(context, &bits, sizeof bits, hashBlock);

    for (uint32_t& word : context->state) {
        word = swap ? __builtin_bswap32(word) : word;
    }
    memcpy(digest, context->state, sizeof context->state);
    explicit_bzero(context, sizeof *context);
}
