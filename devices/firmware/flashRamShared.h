// The flash part of the firmware's ROM between the process and the monitor.
//
// The guest reads the ROM as memory. The monitor asks once which of its pages take writes, and
// hands the process each write to them. It stores nothing in the ROM itself.
#pragma once

#include <cstdint>

inline constexpr int kFlashRamUserCall = 342;  // served with the VM lock held

enum FlashRamRequestKind : uint32_t {
    FLASH_RAM_QUERY = 0,
    FLASH_RAM_WRITE = 1,
};

struct FlashRamRequest {
    FlashRamRequestKind kind;

    // The answer to a query: pages of a memory region. No pages: there is no flash part.
    uint32_t region;
    uint32_t firstPage;
    uint32_t numPages;

    // A write, which lies within those pages.
    uint32_t address;  // within the ROM
    uint32_t size;     // 1 to 8
    uint64_t value;
};
