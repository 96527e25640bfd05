// Numbers in little-endian records, wherever they are paused.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

static_assert(std::endian::native == std::endian::little);

template <typename T>
T LoadLittleEndian(const uint8_t* from) {
    T value;
    memcpy(&value, from, sizeof value);
    return value;
}

template <typename T>
void StoreLittleEndian(uint8_t* to, T value) {
    memcpy(to, &value, sizeof value);
}
