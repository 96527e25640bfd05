// For devices whose registers are dwords: accesses of any size and alignment, dword by dword, and
// registers behind two ports.
#pragma once

#include <algorithm>
#include <cstdint>

#include "monitor/devices/halves.h"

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

// The first of two ports holds `*offset`, the second is the register there: calls
// `access(offset, size, isWrite, value)`. `windowSize` is a power of two.
template <typename Accessor>
void MonitorHalves_AccessThroughPorts(MonitorPortAccess* port, uint32_t* offset,
                                      uint32_t windowSize, Accessor access) {
    if (port->port % 8 != 0) {
        uint64_t value = port->value;
        access(*offset & (windowSize - 4), port->size, port->isWrite, &value);
        port->value = static_cast<uint32_t>(value);
    } else if (port->isWrite) {
        *offset = port->value;
    } else {
        port->value = *offset;
    }
}
