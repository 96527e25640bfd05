// The extended configuration space: 96 KiB of registers through which the firmware reads what the
// platform's devices have to tell it.
//
// Devices register regions of the space; this device only routes the accesses, which come through
// a pair of ports or a window in memory, wherever the firmware has put them. Two small ROMs lie
// behind the window. A machine whose chipset version is 0 has none of all this.
//
// From the power-on of "ExtCfgDevice" to the machine's power-off. Regions come and go on the main
// thread; the other calls are made with the default device lock held, or while no virtual CPU runs.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

struct ExtCfgRegion;

// Reads or writes `length` bytes, at least one, that lie within the region, and returns how many
// it has handled. It is called again with the rest; 0 ends the access, whose rest reads as zeros.
// On a virtual CPU's thread, with the VM lock and the default device lock held.
using ExtCfgAccessFn = uint32_t (*)(void* data, uint32_t offset, uint32_t length, void* buffer);

// `write` may be null: writes are dropped. Null, with a line in the log, when the machine has no
// such space. A region that isn't unregistered goes with the machine.
ExtCfgRegion* ExtCfgDevice_RegisterRegion(const std::string& name, uint32_t offset, uint32_t size,
                                          ExtCfgAccessFn read, ExtCfgAccessFn write, void* data);
void ExtCfgDevice_UnregisterRegion(ExtCfgRegion* region);  // may be null

struct ExtCfgRegionDeleter {
    void operator()(ExtCfgRegion* region) const { ExtCfgDevice_UnregisterRegion(region); }
};
using ExtCfgRegionPtr = std::unique_ptr<ExtCfgRegion, ExtCfgRegionDeleter>;

// For read handlers: copies from a record that is laid out as the guest sees it, with zeros beyond
// its end. Returns `length`.
uint32_t ExtCfgDevice_ReadBytes(std::span<const uint8_t> bytes, uint32_t offset, uint32_t length,
                                void* buffer);
template <typename Record>
uint32_t ExtCfgDevice_ReadRecord(const Record& record, uint32_t offset, uint32_t length,
                                 void* buffer) {
    return ExtCfgDevice_ReadBytes({reinterpret_cast<const uint8_t*>(&record), sizeof record},
                                  offset, length, buffer);
}

// The offsets of the ROMs from the window's start. They hold all ones at first.
inline constexpr uint32_t kExtCfgROM0 = 0x18000;  // 4 KiB
inline constexpr uint32_t kExtCfgROM1 = 0x28000;  // 8 KiB
// The bytes lie within one of them. Nothing happens when the machine has none.
void ExtCfgDevice_WriteROM(uint32_t offset, std::span<const uint8_t> bytes);

// The two base registers, which are part of the host bridge's configuration space.
uint32_t ExtCfgDevice_GetIOBase();
uint32_t ExtCfgDevice_GetMMIOBase();
void ExtCfgDevice_SetIOBase(uint32_t value);
void ExtCfgDevice_SetMMIOBase(uint32_t value);
void ExtCfgDevice_Lock();  // they can't be changed any more, until the machine is reset
