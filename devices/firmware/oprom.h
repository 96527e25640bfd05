// Option ROMs of PCI functions, and the files that hold the images of all ROMs.
//
// A device creates its ROM when it is created itself; the images are loaded late in the power-on,
// when all devices are there. From then on the ROM follows the function's command register and its
// expansion ROM base register (configuration offset 0x30):
//
//     rom = OPROM_Create(0x10000, "PVSCSIBIOS", "pvscsibios", category);
//     ... after a write of either register, and after a reset:
//     OPROM_UpdateMapping(rom.get(), command, romBase);
//
// Creation and destruction belong to the main thread; the other calls are made under the lock of
// the ROM's device.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

struct CheckpointState;
struct PhysMemHandle;

struct OPROM;
// Unmaps the ROM. Its memory stays until the machine powers off. Accepts null.
void OPROM_Destroy(OPROM* rom);
template <>
struct std::default_delete<OPROM> {
    void operator()(OPROM* rom) const { OPROM_Destroy(rom); }
};

// `size` is that of the window, 0 for no ROM; it is rounded up, with a warning, to a power of two
// of at least 4,096. `name` is that of the memory region, `romName` the key of the image
// (ROMImage_Load), empty for none. `category` is charged with the pages
// (vmcore/memory/ovhdMem.h). Never null.
std::unique_ptr<OPROM> OPROM_Create(size_t size, const std::string& name,
                                    const std::string& romName, int category);

// After rounding; a restored checkpoint may have changed it. 0 for null.
size_t OPROM_GetSize(const OPROM* rom);

// Fills the image in place of a file. False fails the power-on.
using OPROMLoader = bool (*)(OPROM* rom, std::span<uint8_t> image, void* data);
void OPROM_SetLoader(OPROM* rom, OPROMLoader loader, void* data);

// Shows the ROM where the two registers say, or nowhere. `rom` may be null.
void OPROM_UpdateMapping(OPROM* rom, uint16_t command, uint32_t romBase);

// Saves or restores `*romBase`, as the item `baseItem`, and the image, all under `index` (-1 for
// none). A restored ROM is mapped anew, for which `command` must have been restored before.
[[nodiscard]] bool OPROM_Checkpoint(CheckpointState* state, OPROM* rom, int index, uint16_t command,
                                    uint32_t* romBase, const char* baseItem);

// Makes the image that of a function with these ids and keeps its checksums right. False when it
// has no valid headers; a ROM that wasn't loaded at this power-on is left alone.
[[nodiscard]] bool OPROM_SetIds(OPROM* rom, uint16_t vendorId, uint16_t deviceId);

// Maps, for reading and writing, the copy of the image that the BIOS has made at a guest-physical
// address; `handle->length` is its length. False, with nothing to release, when no image of at most
// the ROM's size is there.
[[nodiscard]] bool OPROM_GetGuestImage(const OPROM* rom, uint64_t address, PhysMemHandle* handle);

// The byte that makes the sum of all 0.
uint8_t OPROM_Checksum(std::span<const uint8_t> bytes);

// Whether there is a file that ROMImage_Load would read.
bool ROMImage_IsInstalled(const std::string& romName);

// Reads the file that the setting "ROMNAME.filename" names, or else the installation's file of that
// ROM in "roms", to the start of `buffer`. Returns its length. Empty for an unknown name, and, with
// a message to the user, for a file that can't be read or is too long.
[[nodiscard]] std::optional<size_t> ROMImage_Load(const std::string& romName,
                                                  std::span<uint8_t> buffer);
