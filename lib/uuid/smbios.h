// The system's UUID in the tables that firmware leaves in memory (SMBIOS).
#pragma once

#include "lib/uuid/uuid.h"

#include <cstddef>
#include <span>

// Where the structures are, as an entry point tells.
struct SmbiosTable {
    uint64_t address;  // physical
    uint32_t length;
    uint32_t count;  // of structures
};

// The entry point of legacy firmware in the memory that it is looked for in, 0xF0000 to 0xFFFFF.
std::optional<SmbiosTable> SmbiosFindLegacy(std::span<const uint8_t> area);

// The entry point that EFI firmware points to. Empty when it isn't one.
std::optional<SmbiosTable> SmbiosReadEntryPoint(std::span<const uint8_t> entryPoint);

// The UUID of the last structure that holds one. One of equal bytes means that none was set.
std::optional<UUID> SmbiosFindUUID(std::span<const uint8_t> structures, uint32_t count);
