#include "devices/firmware/oprom.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <string_view>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/file/fileIO.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/qev.h"
#include "vmcore/memory/physMemHandle.h"

struct OPROM {
    const std::string name;
    const std::string romName;
    const int category;
    size_t size = 0;
    OPROMLoader loader = nullptr;
    void* loaderData = nullptr;

    uint32_t region = kPhysMemNoRegion;
    bool loaded = false;
    uint32_t mapping = 0;  // 0: not mapped
    uint32_t address = 0;  // of the mapping
};

namespace {

// Of the function's configuration space.
constexpr uint16_t kCommandMemorySpace = 0x2;
constexpr uint32_t kROMEnable = 0x1;

constexpr uint32_t kMappingPriority = 10;
constexpr size_t kLargestROM = 16 << 20;  // that a base register can ask for

// An image begins with a header:
//
//     offset  size  meaning
//          0     2  0x55, 0xAA
//          2     1  length in units of 512 bytes; the last byte makes the sum of all 0
//       0x18     2  offset of the PCI data structure: vendor id at 4, device id at 6
//       0x1A     2  offset of the expansion header: checksum at 9, device id at 10
constexpr uint16_t kSignature = 0xAA55;
constexpr size_t kLength = 2;
constexpr size_t kLengthUnit = 512;
constexpr size_t kPCIDataOffset = 0x18;
constexpr size_t kExpansionOffset = 0x1A;
constexpr size_t kHeaderSize = 0x1C;
constexpr size_t kPCIDataSize = 0x18;
constexpr size_t kPCIDataVendorId = 4;
constexpr size_t kPCIDataDeviceId = 6;
constexpr size_t kExpansionSize = 0x20;
constexpr size_t kExpansionChecksum = 9;
constexpr size_t kExpansionDeviceId = 10;

constexpr struct {
    std::string_view romName;
    const char* file;
} kROMFiles[] = {
    {"lsibios", "53C1030.ROM"},
    {"ahcibios", "AHCI.ROM"},
    {"bios440", "BIOS.440.ROM"},
    {"efi32", "EFI32.ROM"},
    {"efi64", "EFI64.ROM"},
    {"nvmebios", "NVME.ROM"},
    {"pvscsibios", "PVSCSI.ROM"},
    {"e1000bios", "PXE-E1000.ROM"},
    {"e1000ebios", "PXE-E1000E.ROM"},
    {"nbios", "PXE-LANCE.ROM"},
    {"nxbios", "PXE-QEVNET.ROM"},
    {"nx3bios", "PXE-VORIVI3.ROM"},
    {"sas1068bios", "SAS1068.ROM"},
    {"sbios", "SCSI.ROM"},
    {"vbios", "VGA.ROM"},
};

std::vector<OPROM*> roms;  // in the order of their creation; main thread

size_t RoundSize(size_t size, const std::string& name) {
    if (size == 0) {
        return 0;
    }
    if (!std::has_single_bit(size)) {
        const size_t rounded = std::bit_ceil(std::min(size, kLargestROM));
        Warning("OPROM: %s: Option ROM size must be a power of 2, rounding %zu up to %zu\n",
                name.c_str(), size, rounded);
        size = rounded;
    }
    if (size < kPageSize) {
        Warning("OPROM: %s: Option ROM size must be at least 4KB\n", name.c_str());
    }
    return std::clamp(size, kPageSize, kLargestROM);
}

bool CreateRegion(OPROM* rom) {
    const auto numPages = static_cast<uint32_t>(rom->size / kPageSize);
    rom->region = PhysMem_CreateBackedRegion(numPages, 0, rom->name.c_str(), rom->category);
    if (rom->region == kPhysMemNoRegion) {
        return false;
    }
    PhysMem_SetReadOnly(rom->region, 0, numPages, true);
    return true;
}

std::span<uint8_t> ImageOf(const OPROM& rom) {
    return {static_cast<uint8_t*>(physMemRegionsQEV[rom.region].data), rom.size};
}

void Unmap(OPROM* rom) {
    if (rom->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(rom->mapping, 0));
    }
}

// Empty unless the header is that of an image of at most `room` bytes.
std::optional<size_t> ImageLength(const uint8_t* header, size_t room) {
    const size_t length = header[kLength] * kLengthUnit;
    if (LoadLittleEndian<uint16_t>(header) != kSignature || length == 0 || length > room) {
        return {};
    }
    return length;
}

// `*checksum` takes up the difference.
void PatchWord(uint8_t* place, uint16_t value, uint8_t* checksum) {
    const uint8_t before = OPROM_Checksum({place, sizeof value});
    StoreLittleEndian(place, value);
    *checksum += static_cast<uint8_t>(OPROM_Checksum({place, sizeof value}) - before);
}

std::optional<std::string> FindFile(const std::string& romName) {
    if (auto configured = ConfigDB_GetPathName(nullptr, "%s.filename", romName.c_str())) {
        return configured;
    }
    const auto* const row =
        std::ranges::find(kROMFiles, romName, [](auto& r) { return r.romName; });
    if (row == std::end(kROMFiles)) {
        return {};
    }
    const std::optional<std::string> program = Hostinfo_GetModulePath(HostinfoPrivilege::Caller);
    if (!program) {
        Log("Unable to determine %s install path.\n", QEV_GetProductInfo().name.c_str());
        return {};
    }
    std::string directory;
    File_GetPathName(*program, &directory, nullptr);
    return Str_AsprintfOrPanic("%s/../roms/%s", directory.c_str(), row->file);
}

bool Load(OPROM* rom) {
    if (rom->region != kPhysMemNoRegion || rom->size == 0) {
        return true;  // restored from a checkpoint, or no ROM
    }
    if (!CreateRegion(rom)) {
        return false;
    }
    if (rom->loader != nullptr) {
        rom->loaded = rom->loader(rom, ImageOf(*rom), rom->loaderData);
    } else if (!rom->romName.empty()) {
        rom->loaded = ROMImage_Load(rom->romName, ImageOf(*rom)).has_value();
    } else {
        return true;
    }
    return rom->loaded;
}

bool PowerOn() { return std::ranges::all_of(roms, Load); }

}  // namespace

std::unique_ptr<OPROM> OPROM_Create(size_t size, const std::string& name,
                                    const std::string& romName, int category) {
    roms.push_back(new OPROM{
        .name = name, .romName = romName, .category = category, .size = RoundSize(size, name)});
    return std::unique_ptr<OPROM>(roms.back());
}

void OPROM_Destroy(OPROM* rom) {
    if (rom != nullptr) {
        Unmap(rom);
        std::erase(roms, rom);
        delete rom;
    }
}

size_t OPROM_GetSize(const OPROM* rom) { return rom == nullptr ? 0 : rom->size; }

void OPROM_SetLoader(OPROM* rom, OPROMLoader loader, void* data) {
    rom->loader = loader;
    rom->loaderData = data;
}

void OPROM_UpdateMapping(OPROM* rom, uint16_t command, uint32_t romBase) {
    if (rom == nullptr || rom->size == 0 || rom->region == kPhysMemNoRegion) {
        return;
    }
    const auto offsetMask = static_cast<uint32_t>(rom->size - 1);
    const bool beingSized = (romBase | offsetMask) == UINT32_MAX;
    if ((command & kCommandMemorySpace) == 0 || (romBase & kROMEnable) == 0 || beingSized) {
        Unmap(rom);
        return;
    }
    const uint32_t address = romBase & ~offsetMask;
    if (rom->mapping == 0 || rom->address != address) {
        Unmap(rom);
        rom->address = address;
        rom->mapping = PhysMem_MapRegion(rom->region, address >> kPageShift, kMappingPriority);
    }
}

bool OPROM_Checkpoint(CheckpointState* state, OPROM* rom, int index, uint16_t command,
                      uint32_t* romBase, const char* baseItem) {
    const bool saving = Checkpoint_IsSaving();
    const bool hasRegion = rom->region != kPhysMemNoRegion;
    Checkpoint_Uint32(state, {baseItem, index}, romBase);
    uint64_t size = hasRegion ? rom->size : 0;  // that of a hot-added device has no image
    if (!Checkpoint_Uint64(state, {"oprom.size", index}, &size)) {
        return !saving;
    }
    if (size == 0) {
        Unmap(rom);
        rom->size = 0;
        return true;
    }
    if (RoundSize(size, rom->name) != size || (hasRegion && size != rom->size)) {
        Log("OPROM: Checkpointed ROM size %lu does not match %s requirements.\n", size,
            rom->name.c_str());
        return false;
    }
    rom->size = size;
    if ((!hasRegion && !CreateRegion(rom)) ||
        !Checkpoint_Block(state, {"oprom.image", index}, ImageOf(*rom).data(), size)) {
        Log("OPROM: %s ROM: Cannot %s checkpoint\n", rom->name.c_str(),
            saving ? "save to" : "load from");
        return false;
    }
    if (!saving) {
        OPROM_UpdateMapping(rom, command, *romBase);
    }
    return true;
}

bool OPROM_SetIds(OPROM* rom, uint16_t vendorId, uint16_t deviceId) {
    if (!rom->loaded) {
        return true;
    }
    uint8_t* const image = ImageOf(*rom).data();
    const std::optional<size_t> length = ImageLength(image, rom->size);
    const size_t pciData = LoadLittleEndian<uint16_t>(image + kPCIDataOffset);
    const size_t expansion = LoadLittleEndian<uint16_t>(image + kExpansionOffset);
    if (!length || pciData < kHeaderSize || pciData >= rom->size - kPCIDataSize ||
        expansion < kHeaderSize || expansion >= rom->size - kExpansionSize) {
        return false;
    }
    uint8_t* const checksum = image + *length - 1;
    PatchWord(image + pciData + kPCIDataDeviceId, deviceId, checksum);
    PatchWord(image + pciData + kPCIDataVendorId, vendorId, checksum);
    PatchWord(image + expansion + kExpansionDeviceId, deviceId,
              image + expansion + kExpansionChecksum);
    return true;
}

bool OPROM_GetGuestImage(const OPROM* rom, uint64_t address, PhysMemHandle* handle) {
    uint8_t header[kHeaderSize];
    PhysMem_Read(address, header, sizeof header, 0, PHYSMEM_REQUESTER_CPU);
    const std::optional<size_t> length = ImageLength(header, rom->size);
    return length &&
           PhysMem_GetChecked(address, *length, PHYSMEM_READ_WRITE, PHYSMEM_REQUESTER_CPU, handle);
}

uint8_t OPROM_Checksum(std::span<const uint8_t> bytes) {
    return static_cast<uint8_t>(-std::accumulate(bytes.begin(), bytes.end(), 0u));
}

bool ROMImage_IsInstalled(const std::string& romName) {
    const std::optional<std::string> path = FindFile(romName);
    return path && File_Exists(*path);
}

std::optional<size_t> ROMImage_Load(const std::string& romName, std::span<uint8_t> buffer) {
    const std::optional<std::string> path = FindFile(romName);
    if (!path) {
        return {};
    }
    FileIODescriptor file;
    const bool isSpecial = File_Exists(*path) && !File_IsFile(*path);  // a FIFO would never answer
    FileIOResult result = isSpecial ? FIO_ERROR : FileIO_Open(&file, *path, FIO_READ, FIO_ACT_OPEN);
    if (result != FIO_SUCCESS) {
        Msg_AppendAndPost(MsgSeverity::Error, "@&!*@*@(msg.loader.biosfd)Could not open %s (%s).\n",
                          path->c_str(), FileIO_MsgError(result));
        return {};
    }
    const auto length = static_cast<size_t>(FileIO_GetSize(file));  // a failure is too long
    if (length > buffer.size()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.loader.biossz3)BIOS %s has unexpected file size 0x%lx.\n",
                          path->c_str(), length);
        return {};
    }
    result = length == 0 ? FIO_SUCCESS : FileIO_Pread(file, buffer.data(), length, 0);
    if (result != FIO_SUCCESS) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.loader.biosio)Unexpected error loading BIOS %s (%s).\n",
                          path->c_str(), FileIO_MsgError(result));
        return {};
    }
    return length;
}

POWERON_ROW(151, "OPROM", PowerOn, nullptr);
