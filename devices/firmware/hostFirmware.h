// What the host's own firmware says about the host. Reading it takes root's rights; failures are
// logged. Any thread.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

[[nodiscard]] bool Host_ReadPhysMem(std::span<uint8_t> destination, uint64_t address);

// The structures of its SMBIOS table, from the kernel or else from physical memory. Empty on
// failure.
std::vector<uint8_t> Host_GetSMBIOSTable();
