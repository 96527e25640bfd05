// The 64-bit CityHash in its version 1.0.
#include "lib/misc/encoding/cityHash.h"

#include <bit>
#include <cstring>
#include <utility>

namespace {

constexpr uint64_t k0 = 0xc3a5c85c97cb3127;
constexpr uint64_t k1 = 0xb492b66fbe98f273;
constexpr uint64_t k2 = 0x9ae16a3b2f90404f;
constexpr uint64_t k3 = 0xc949d7c7509e6557;
constexpr uint64_t kMultiplier = 0x9ddfea08eb382d69;

using Pair = std::pair<uint64_t, uint64_t>;

template <typename T>
T Load(const char* bytes) {
    T value;
    memcpy(&value, bytes, sizeof value);
    return value;
}
uint64_t Load64(const char* bytes) { return Load<uint64_t>(bytes); }

// A product's low bits never depend on higher bits of its factors; this brings upper bits down to
// them.
uint64_t Mix(uint64_t value) { return value ^ value >> 47; }

// Not symmetric: `b` enters a second time, so swapped arguments generally give another value.
uint64_t Combine(uint64_t a, uint64_t b) {
    uint64_t first = Mix((a ^ b) * kMultiplier);
    return Mix((b ^ first) * kMultiplier) * kMultiplier;
}

uint64_t HashUpTo16(const char* s, size_t length) {
    // The two loads overlap below 16 bytes and together cover all: at length 9 they share bytes 1
    // to 7.
    if (length > 8) {
        uint64_t first = Load64(s);
        uint64_t last = Load64(s + length - 8);
        return Combine(first, std::rotr(last + length, static_cast<int>(length))) ^ last;
    }
    if (length >= 4) {
        return Combine(length + (uint64_t{Load<uint32_t>(s)} << 3), Load<uint32_t>(s + length - 4));
    }
    if (length > 0) {
        auto byte = [&](size_t i) { return uint32_t{static_cast<uint8_t>(s[i])}; };
        // The three positions coincide in short input: length 1 reads byte 0 three times, length 2
        // reads 0, 1, 1, and length 3 reads 0, 1, 2.
        uint32_t y = byte(0) + (byte(length / 2) << 8);
        uint32_t z = static_cast<uint32_t>(length) + (byte(length - 1) << 2);
        return Mix(y * k2 ^ z * k3) * k2;
    }
    // Empty input gives a constant, and the pointer isn't read.
    return k2;
}

uint64_t Hash17To32(const char* s, size_t length) {
    // Needs at least 16 bytes, or the load at length - 16 would start before the data. The first
    // and last 16 overlap below 32.
    uint64_t a = Load64(s) * k1;
    uint64_t b = Load64(s + 8);
    uint64_t c = Load64(s + length - 8) * k2;
    uint64_t d = Load64(s + length - 16) * k0;
    return Combine(std::rotr(a - b, 43) + std::rotr(c, 30) + d,
                   a + std::rotr(b ^ k3, 20) - c + length);
}

uint64_t Hash33To64(const char* s, size_t length) {
    // 32 bytes, of which the last 8 also enter through `z`.
    auto half = [](uint64_t a, uint64_t z, const char* middle) {
        // `b` and `c` take `a` before the middle words are added to it, so the order of these
        // lines is part of the result.
        uint64_t b = std::rotr(a + z, 52);
        uint64_t c = std::rotr(a, 37);
        a += Load64(middle);
        c += std::rotr(a, 7);
        a += Load64(middle + 8);
        return Pair{a + z, b + std::rotr(a, 31) + c};
    };
    const char* end = s + length;
    // `v` covers the first 32 bytes and `w` the last 32, which overlap below 64. Each also takes
    // in a word from the other end.
    Pair v = half(Load64(s) + (length + Load64(end - 16)) * k0, Load64(s + 24), s + 8);
    Pair w = half(Load64(s + 16) + Load64(end - 32), Load64(end - 8), end - 24);
    uint64_t r = Mix((v.first + w.second) * k2 + (w.first + v.second) * k0);
    return Mix(r * k0 + v.second) * k2;
}

// Mixes 32 bytes into two seeds.
Pair Absorb(const char* s, uint64_t a, uint64_t b) {
    a += Load64(s);
    b = std::rotr(b + a + Load64(s + 24), 21);
    // Keeps `a` with only the first word added, for the second half of the result.
    uint64_t c = a;
    a += Load64(s + 8);
    a += Load64(s + 16);
    b += std::rotr(a, 44);
    return {a + Load64(s + 24), b + c};
}

}  // namespace

uint64_t CityHash64(const void* bytes, size_t length) {
    auto* s = static_cast<const char*>(bytes);
    if (length <= 16) {
        return HashUpTo16(s, length);
    }
    if (length <= 32) {
        return Hash17To32(s, length);
    }
    if (length <= 64) {
        return Hash33To64(s, length);
    }
    // The last 64 bytes first, then all blocks of 64 before the end.
    const char* end = s + length;
    uint64_t x = Load64(end - 40);
    uint64_t y = Load64(end - 16) + Load64(end - 56);
    uint64_t z = Combine(Load64(end - 48) + length, Load64(end - 24));
    Pair v = Absorb(end - 64, length, z);
    Pair w = Absorb(end - 32, y + k1, x);
    x = x * k1 + Load64(s);
    // Subtracting 1 leaves a final full block to the loads above: 128 bytes make one round, 129
    // make two, and a page of 4096 makes 63.
    for (size_t blocks = (length - 1) / 64; blocks != 0; blocks--, s += 64) {
        x = std::rotr(x + y + v.first + Load64(s + 8), 37) * k1;
        y = std::rotr(y + v.second + Load64(s + 48), 42) * k1;
        x ^= w.second;
        y += v.first + Load64(s + 40);
        z = std::rotr(z + w.first, 33) * k1;
        // Each line uses what the ones before it have just changed: `v` is replaced before `w`,
        // which needs the new `z` and `y`. Any other order gives other hashes.
        v = Absorb(s, v.second * k1, x + w.first);
        w = Absorb(s + 32, z + w.second, y + Load64(s + 16));
        std::swap(z, x);
    }
    return Combine(Combine(v.first, w.first) + Mix(y) * k1 + z, Combine(v.second, w.second) + x);
}
