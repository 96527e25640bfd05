// Random numbers.
#include "lib/misc/random.h"

#include <fcntl.h>
#include <unistd.h>

#include <bit>
#include <cerrno>

#include "lib/log/log.h"
#include "lib/misc/err.h"

bool Random_Crypto(size_t size, void* buffer) {
    static const char kName[] = "RandomBytesPosix";
    static const char kDevice[] = "/dev/urandom";
    const int fd = open(kDevice, O_RDONLY | O_CLOEXEC);
    if (fd < 0) {
        Log("%s: failed to open %s: %s\n", kName, kDevice, Err_LastErrnoString());
        return false;
    }
    auto* next = static_cast<char*>(buffer);
    size_t missing = size;
    // A read may deliver less than was asked for, so the loop goes on behind what has arrived.
    // EINTR matches none of the branches and simply leads to another try. With size 0 nothing is
    // read, and opening the device is enough for success.
    while (missing > 0) {
        const ssize_t length = read(fd, next, missing);
        if (length > 0) {
            next += length;
            missing -= static_cast<size_t>(length);
        } else if (length == 0) {
            // Without this exit a device at its end would keep the loop running forever.
            Log("%s: zero length read while reading from %s\n", kName, kDevice);
            break;
        } else if (errno != EINTR) {
            Log("%s: %zu byte read failed while reading from %s: %s\n", kName, missing, kDevice,
                Err_LastErrnoString());
            break;
        }
    }
    // Only logged: the bytes have already arrived, so the result doesn't depend on it.
    if (close(fd) != 0) {
        Log("%s: failed to close %s: %s\n", kName, kDevice, Err_LastErrnoString());
    }
    return missing == 0;
}

RandomTT800 Random_TT800New(uint32_t seed) {
    // The published initial state of TT800.
    RandomTT800 state = {
        .x = {0x95f24dab, 0x0b685215, 0xe76ccae7, 0xaf3ec239, 0x715fad23, 0x24a590ad, 0x69e4b5ef,
              0xbf456141, 0x96bc1b7b, 0xa7bdf825, 0xc1de75b7, 0x8858a9c9, 0x2da87693, 0xb657f9dd,
              0xffdc8a9f, 0x8121da71, 0x8b823ecb, 0x885d05f5, 0x4e20cd47, 0x5a9ad5d9, 0x512c0c03,
              0xea857ccd, 0x4cc1d30f, 0x8891a8a1, 0xa6b7aadb},
        .i = 24,
        .j = 6,
    };
    // Seed 0 keeps the table as it is. Since the words differ from each other, no seed can turn
    // them all into 0, a state that would yield nothing but zeros.
    for (uint32_t& word : state.x) {
        word ^= seed;
    }
    return state;
}

uint32_t Random_TT800Next(RandomTT800* state) {
    // Steps through the 25 words in a circle. From the initial 24 and 6 the first call gets to 0
    // and 7, and the distance of 7 stays.
    const auto after = [](uint32_t index) { return index == 24 ? 0 : index + 1; };
    state->i = after(state->i);
    state->j = after(state->j);
    const uint32_t y = state->x[state->i];
    uint32_t r = (y >> 1) ^ state->x[state->j] ^ ((y & 1) != 0 ? 0x8ebfd028 : 0);
    // Unlike in the published generator the new word is the next one to be read: sequences must
    // stay as they are.
    state->x[after(state->i)] = r;
    // Only the returned value is mixed further; the state keeps the plain word.
    r ^= (r << 7) & 0x2b5b2500;
    r ^= (r << 15) & 0xdb8b0000;
    return r ^ (r >> 16);
}

namespace {

constexpr uint64_t kPcgMultiplier = 6364136223846793005;

// Folds the upper bits into the lower ones, keeps bits 27 to 58 and rotates them by the number in
// the top five bits, 0 to 31.
uint32_t PcgOutput(uint64_t state) {
    return std::rotr(static_cast<uint32_t>(((state >> 18) ^ state) >> 27),
                     static_cast<int>(state >> 59));
}

}  // namespace

uint32_t Random_PCG32Next(RandomPCG32* generator) {
    // The output comes from the state before the step.
    const uint64_t old = generator->state;
    generator->state = old * kPcgMultiplier + generator->increment;
    return PcgOutput(old);
}

// Doubling drops the top bit of `sequence`, so numbers 2^63 apart choose the same sequence. The
// first step turns state 0 into the increment, and the second mixes in the initial state; both
// outputs are discarded.
void Random_PCG32Seed(RandomPCG32* generator, uint64_t initialState, uint64_t sequence) {
    *generator = {.state = 0, .increment = 2 * sequence + 1};
    Random_PCG32Next(generator);
    generator->state += initialState;
    Random_PCG32Next(generator);
}

// The address is made odd to serve as increment. A state that is moved elsewhere therefore goes on
// with another sequence.
uint32_t Random_PCG32AddrNext(uint64_t* state) {
    const uint64_t old = *state;
    *state = old * kPcgMultiplier + (reinterpret_cast<uintptr_t>(state) | 1);
    return PcgOutput(old);
}

int32_t Random_ParkMillerNext(int32_t seed) {
    // seed * 16807 modulo 2^31 - 1 without a division: the product's bits from 31 on count once
    // each, and doubling it first puts them into the upper word.
    const uint64_t doubled = static_cast<uint64_t>(static_cast<uint32_t>(seed)) * (2 * 16807);
    uint32_t next = static_cast<uint32_t>(doubled) / 2 + static_cast<uint32_t>(doubled >> 32);
    // Taking away 2^31 and adding 1 subtracts the modulus; once is enough, as the upper part is
    // below 16807. Seed 0 gives 1 and so can't get stuck at 0.
    if (next == 0 || next > 0x7fffffff) {
        next = (next & 0x7fffffff) + 1;
    }
    return static_cast<int32_t>(next);
}
