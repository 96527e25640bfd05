// What the devices of plug-ins share with the monitor.
#pragma once

#include <atomic>
#include <cstdint>

#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

inline constexpr uint32_t kPCIPluginDevices = 16;
inline constexpr uint32_t kPCIPluginRegions = 6;  // of memory, for each device
inline constexpr uint32_t kPCIPluginDirectRegisters = 4;
inline constexpr uint32_t kPCIPluginNone = UINT32_MAX;

struct PCIPluginRegionDesc {
    uint32_t directValues[kPCIPluginDirectRegisters];
    std::atomic<uint32_t> directOffsets[kPCIPluginDirectRegisters];  // in bytes; kPCIPluginNone
    uint32_t slot;                                                   // kPCIPluginNone: free
    uint32_t adapter;
};
static_assert(sizeof(PCIPluginRegionDesc) == 40);

struct PCIPluginBlock {
    PCIPluginRegionDesc regions[kPCIPluginRegions];
    MXRecLock lock;
    uint8_t reserved264[16];
    uint32_t adapter;
    uint32_t reserved284;
};
static_assert(offsetof(PCIPluginBlock, lock) == 240 && offsetof(PCIPluginBlock, adapter) == 280 &&
              sizeof(PCIPluginBlock) == 288);

struct PCIPluginShared {
    PCIPluginBlock blocks[kPCIPluginDevices];
};
static_assert(sizeof(PCIPluginShared) == 4608);
inline constexpr SharedPerVM<PCIPluginShared> kSharedPCIPlugins{"pciPluginShared"};

// An access to a region of memory, which the monitor passes on.
struct PCIPluginRequest {
    uint32_t kind;  // 0
    uint32_t adapter;
    uint64_t offset;  // within the region
    uint32_t length;  // 1 to 8
    uint32_t isRead;
    uint32_t slot;
    uint32_t padding;
    uint64_t data;
};
static_assert(sizeof(PCIPluginRequest) == 40);
