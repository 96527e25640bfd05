// Numbers in big-endian records, at any alignment.
#pragma once

#include <cstddef>
#include <cstdint>

// `width` is in bytes, for fields that are narrower than the type: LoadBigEndian<uint32_t>(at, 3).
template <typename T>
constexpr T LoadBigEndian(const uint8_t* from, size_t width = sizeof(T)) {
    uint64_t value = 0;
    for (size_t i = 0; i < width; i++) {
        value = value << 8 | from[i];
    }
    return static_cast<T>(value);
}

template <typename T>
constexpr void StoreBigEndian(uint8_t* to, T value, size_t width = sizeof(T)) {
    for (size_t i = 0; i < width; i++) {
        to[i] = static_cast<uint8_t>(static_cast<uint64_t>(value) >> 8 * (width - 1 - i));
    }
}
