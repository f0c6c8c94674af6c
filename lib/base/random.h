// Random numbers. Only Random_Crypto is fit for what nobody may guess: identifiers, keys, names of
// files that others could create first. The other generators are fast and predictable.
//
// A generator's state belongs to one caller at a time.
#pragma once

#include <cstddef>
#include <cstdint>

// TT800, a shift register of 25 words.
struct RandomQuickState {
    uint32_t words[25];
    int32_t i;
    int32_t j;
};

// PCG32. Streams with different increments, which are odd, produce different sequences.
struct RandomFastStream {
    uint64_t state;
    uint64_t increment;
};

extern "C" {

// Fills the buffer from the system's random source. FALSE, with a log line, when that fails: the
// buffer must then not be used.
bool Random_Crypto(size_t size, void* buffer);
// Does nothing.
void Random_CryptoFail();

// A new state, freed by the caller with free().
RandomQuickState* Random_QuickSeed(uint32_t seed);
uint32_t Random_Quick(RandomQuickState* state);

// The address of the state takes part: every variable is a stream of its own, and a state that
// moves goes on with another sequence.
uint32_t Random_Fast(uint64_t* state);
uint64_t Random_Fast64(uint64_t* state);

// Starts the stream, and returns its first number.
uint32_t Random_FastStreamSeed(RandomFastStream* stream, uint64_t state, uint64_t sequence);
uint32_t Random_FastStream(RandomFastStream* stream);
uint64_t Random_FastStream64(RandomFastStream* stream);

// The number after `previous` in the minimal standard sequence, 16807 * previous modulo 2^31 - 1.
int32_t Random_Simple(int32_t previous);
}
