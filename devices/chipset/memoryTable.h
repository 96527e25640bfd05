// The table of the ranges of guest memory that exist and that may be added, from which the firmware
// makes its memory map and its ACPI memory devices.
//
// The guest knows a range by its place in the table, so ranges that are present never move.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

inline constexpr size_t kMemoryTableEntries = 512;

enum MemoryRangeFlags : uint8_t {
    MEMORY_RANGE_STA = 0x0F,  // its device's _STA; 0 in a present range: it has no device
    MEMORY_RANGE_PRESENT = 0x20,
    MEMORY_RANGE_REMOVABLE = 0x40,
    MEMORY_RANGE_VALID = 0x80,  // always set
};

struct MemoryRange {
    uint64_t firstPPN;
    uint64_t endPPN;  // may be the same: a spare entry
    uint8_t flags;
    uint8_t node;  // virtual NUMA node

    bool IsPresent() const { return (flags & MEMORY_RANGE_PRESENT) != 0; }
    bool IsRemovable() const { return (flags & MEMORY_RANGE_REMOVABLE) != 0; }
    uint64_t NumPages() const { return endPPN - firstPPN; }
    bool operator==(const MemoryRange&) const = default;
};

struct MemoryTable {
    std::vector<MemoryRange> ranges;  // by address; the present ones come first
    uint32_t granuleMB = 0;           // in which memory is added; 0: it can't be
    uint32_t maxMB = 0;               // that the configuration allows
};

// For the machine's memory as it is now, by its configuration.
MemoryTable MemoryHotplug_BuildTable();

// Between an amount of memory and the guest page at which it ends, holes included.
uint64_t MemoryHotplug_MBToPages(uint32_t sizeMB);
uint32_t MemoryHotplug_PagesToMB(uint64_t endPPN);

// Whether added memory forms new NUMA nodes, which need virtual CPUs first.
bool MemoryTable_AddsToNewNodes();

uint64_t MemoryTable_GetPresentEnd(const MemoryTable& table);
// Makes the ranges below `endPPN` present, as far as they allow it, and returns their places.
std::vector<uint32_t> MemoryTable_Grow(MemoryTable* table, uint64_t endPPN);

void MemoryHotplug_LogNodes(const MemoryTable& table);
