// Random numbers.
//
// Random_Crypto is for whatever an attacker must not predict: keys, nonces, salts, identifiers.
// The generators are for jitter, masks and temporary names; they are fast, never fail and repeat
// for the same seed. A generator's state is used by one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>

// Fills the buffer from the host's random device. False, and logged, when that fails: the buffer
// must not be used then. Any thread; opens the device on every call.
[[nodiscard]] bool Random_Crypto(size_t size, void* buffer);

// TT800: a period of 2^800.
struct RandomTT800 {
    uint32_t x[25];
    uint32_t i;  // the word read last
    uint32_t j;  // 7 words ahead of it
};
RandomTT800 Random_TT800New(uint32_t seed);
uint32_t Random_TT800Next(RandomTT800* state);

// PCG32: 2^63 different sequences, chosen by `sequence`.
struct RandomPCG32 {
    uint64_t state;
    uint64_t increment;  // odd
};
void Random_PCG32Seed(RandomPCG32* generator, uint64_t initialState, uint64_t sequence);
uint32_t Random_PCG32Next(RandomPCG32* generator);
// With the state alone; its address chooses the sequence.
uint32_t Random_PCG32AddrNext(uint64_t* state);

// The minimal standard generator: the next of the numbers 1 to 2^31 - 2, which is also the seed of
// the one after.
int32_t Random_ParkMillerNext(int32_t seed);
