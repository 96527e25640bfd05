// For devices whose registers are dwords: accesses of any size and alignment, dword by dword.
#pragma once

#include <algorithm>
#include <cstdint>

// Calls `read(offset)`, which returns the dword, or `write(offset, value, mask)`, where `mask` has
// the bits of the bytes that the guest writes, for each dword that the access touches, lowest
// first. `*value` is the guest's data of `size` bytes.
template <typename Reader, typename Writer>
void MonitorHalves_AccessDwords(uint64_t offset, uint32_t size, bool isWrite, uint64_t* value,
                                Reader read, Writer write) {
    uint64_t result = 0;
    for (uint32_t done = 0; done < size;) {
        const auto first = static_cast<uint32_t>((offset + done) % 4);
        const auto dword = static_cast<uint32_t>(offset + done - first);
        const uint32_t count = std::min(size - done, 4 - first);
        const uint32_t mask = UINT32_MAX >> (32 - 8 * count) << 8 * first;
        if (isWrite) {
            write(dword, static_cast<uint32_t>(*value >> 8 * done << 8 * first) & mask, mask);
        } else {
            result |= uint64_t{read(dword) & mask} >> 8 * first << 8 * done;
        }
        done += count;
    }
    if (!isWrite) {
        *value = result;
    }
}
