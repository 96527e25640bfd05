// The initialisation of an adapter's option ROM.
//
// The ROM asks for it from the copy of its image that the BIOS runs, and finds the adapter's disks
// in that copy's tables afterwards. Its header tells where they are; numbers are little-endian:
//
//     offset  size  place of
//     0x0A    2     the upper halves of the capacities, behind two words; the first is a length
//     0x0C    2     (no place) the distance between the boot vectors of two disks
//     0x0E    2     16 capacities: the lower halves, in sectors
//     0x10    2     16 geometries: sectors of a track, a mask for their numbers, heads, unused
//     0x12    2     a byte that tells that the tables are filled
//     0x14    2     8 bytes: the slots of the disks in the order in which they boot
//     0x16    2     16 bytes: the target in each slot; without them, a slot is a target
//     0x1A    2     the first expansion header
//
// Each disk has an expansion header of its own, with its name behind it:
//
//     offset  size
//     4       2     revision; length in units of 16 bytes
//     6       2     place of the next header
//     9       1     makes the sum of all bytes 0
//     10      2     the adapter's PCI device id
//     16      2     place of the name
//     18      2     kind of device; the disk's number, from 1
//     22      2     boot vector
#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "devices/firmware/oprom.h"
#include "devices/pci/pci.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/config/configDB.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// The answer to the ROM.
constexpr uint32_t kUnusable = UINT32_MAX, kHasNoDisk = 0x100, kHasDisks = 0x120;

enum ROMField : uint8_t {
    ROM_UPPER_CAPACITIES = 0x0A,
    ROM_VECTOR_DISTANCE = 0x0C,
    ROM_CAPACITIES = 0x0E,
    ROM_GEOMETRIES = 0x10,
    ROM_READY = 0x12,
    ROM_BOOT_LIST = 0x14,
    ROM_TARGETS = 0x16,
    ROM_FIRST_HEADER = 0x1A,
    ROM_FIELDS_END = 0x1C,
};
enum HeaderField : uint8_t {
    HEADER_REVISION = 4,
    HEADER_NEXT = 6,
    HEADER_CHECKSUM = 9,
    HEADER_DEVICE_ID = 10,
    HEADER_NAME = 16,
    HEADER_KIND = 18,
    HEADER_NUMBER = 19,
    HEADER_VECTOR = 22,
    HEADER_END = 32,
};

constexpr uint32_t kSlots = 16;
constexpr size_t kMaxDisks = 8;
constexpr uint32_t kUpperCapacities = 4;  // behind the start of their block
constexpr uint32_t kUpperBlockLength = kUpperCapacities + kSlots * 4;

constexpr struct {
    ROMField field;
    uint8_t length;
    uint8_t alignment;
    bool optional;
} kTables[] = {
    {ROM_UPPER_CAPACITIES, kUpperBlockLength, 1, true},
    {ROM_CAPACITIES, kSlots * 4, 4, false},
    {ROM_GEOMETRIES, kSlots * 8, 2, false},
    {ROM_READY, 1, 1, true},
    {ROM_BOOT_LIST, kMaxDisks, 1, false},
    {ROM_TARGETS, kSlots, 1, true},
    {ROM_FIRST_HEADER, HEADER_END, 1, false},
};

// A copy of the ROM's copy, which the guest can't change meanwhile.
struct Image {
    std::vector<uint8_t> bytes;

    uint16_t Get16(size_t offset) const { return LoadLittleEndian<uint16_t>(&bytes[offset]); }
    template <typename Number>
    void Put(size_t offset, Number value) {
        StoreLittleEndian<Number>(&bytes[offset], value);
    }
    void SealHeader(size_t header) {
        bytes[header + HEADER_CHECKSUM] = 0;
        bytes[header + HEADER_CHECKSUM] = OPROM_Checksum({&bytes[header], HEADER_END});
    }
};

bool IsUsable(const Image& image, uint16_t deviceId) {
    constexpr uint16_t kRevisionAndLength = 0x0201, kLengthOfOldROMs = 4;
    const size_t size = image.bytes.size();
    if (size < ROM_FIELDS_END) {
        return false;
    }
    for (const auto& table : kTables) {
        const size_t place = image.Get16(table.field);
        if (place == 0 && table.optional) {
            continue;
        }
        if (place < ROM_FIELDS_END || place + table.length > size || place % table.alignment != 0) {
            return false;
        }
    }
    if (const size_t block = image.Get16(ROM_UPPER_CAPACITIES)) {
        const uint16_t length = image.Get16(block);
        if (length != kLengthOfOldROMs && (length < kUpperBlockLength || block + length > size)) {
            return false;
        }
    }
    const size_t header = image.Get16(ROM_FIRST_HEADER);
    return image.Get16(header + HEADER_REVISION) == kRevisionAndLength &&
           image.Get16(header + HEADER_DEVICE_ID) == deviceId &&
           image.Get16(header + HEADER_VECTOR) != 0;
}

// Those that the user wants to boot from come first.
std::vector<const SCSIDevice*> ChooseDisks(const SCSIBus& bus, size_t numTargets) {
    const auto targets = std::span(bus.targets).first(std::min(numTargets, bus.targets.size()));
    std::vector<const SCSIDevice*> disks;
    const auto add = [&](const SCSIDevice* device) {
        if (disks.size() < kMaxDisks && std::ranges::count(disks, device) == 0) {
            disks.push_back(device);
        }
    };
    const std::string order = *ConfigDB_GetString("", "bios.hddOrder");
    size_t index = 0;
    while (const auto name = StrUtil_NextToken(&index, order, ", ")) {
        for (const auto& device : targets) {
            if (device != nullptr && device->IsDisk() &&
                StrUtil_EqualsNoCase(*name, device->name)) {
                add(device.get());
            }
        }
    }
    for (const auto& device : targets) {
        if (device != nullptr && device->IsDisk()) {
            add(device.get());
        }
    }
    return disks;
}

void DescribeSlot(const SCSIGeometry& geometry, uint32_t slot, Image* image) {
    constexpr uint32_t kLeastMask = 7, kMostBits = 15;
    const uint32_t bits = std::bit_width(geometry.sectorsPerTrack);
    const uint32_t mask = bits > kMostBits ? UINT16_MAX : std::max((1u << bits) - 1, kLeastMask);
    const size_t entry = image->Get16(ROM_GEOMETRIES) + slot * 8;
    image->Put(entry, static_cast<uint16_t>(geometry.sectorsPerTrack));
    image->Put(entry + 2, static_cast<uint16_t>(mask));
    image->Put(entry + 4, static_cast<uint16_t>(geometry.heads));

    uint64_t capacity = geometry.capacity;
    if (const size_t block = image->Get16(ROM_UPPER_CAPACITIES)) {
        image->Put(block + kUpperCapacities + slot * 4, static_cast<uint32_t>(capacity >> 32));
    } else {
        capacity = std::min<uint64_t>(capacity, UINT32_MAX);
    }
    image->Put(image->Get16(ROM_CAPACITIES) + slot * 4, static_cast<uint32_t>(capacity));
}

// Returns where the next header may be.
size_t DescribeDisk(const SCSIDevice& disk, size_t number, size_t header, Image* image) {
    std::vector<uint8_t>& bytes = image->bytes;
    const std::string name = Str_AsprintfOrPanic("%.32s (%d:%d)", disk.ProductName(),
                                                 disk.Adapter()->index, disk.target);
    const size_t place = header + HEADER_END;
    const size_t length = std::min(name.size() + 1, bytes.size() - place);
    std::copy_n(name.c_str(), length, bytes.begin() + static_cast<ptrdiff_t>(place));
    if (length != 0) {
        bytes[place + length - 1] = 0;
    }
    image->Put(header + HEADER_NAME, static_cast<uint16_t>(place));
    bytes[header + HEADER_KIND] = static_cast<uint8_t>(disk.PnPDeviceType());
    bytes[header + HEADER_NUMBER] = static_cast<uint8_t>(number);
    return (place + length + 3) / 4 * 4;
}

uint32_t FillTables(const SCSIBus& bus, Image* image) {
    std::vector<uint8_t>& bytes = image->bytes;
    const size_t map = image->Get16(ROM_TARGETS), bootList = image->Get16(ROM_BOOT_LIST);
    for (uint8_t slot = 0; map != 0 && slot < std::min<size_t>(kSlots, bus.targets.size());
         slot++) {
        bytes[map + slot] = slot;
    }
    if (const size_t ready = image->Get16(ROM_READY)) {
        bytes[ready] = 1;
    }
    const auto disks = ChooseDisks(bus, map != 0 ? bus.targets.size() : kSlots);
    size_t header = image->Get16(ROM_FIRST_HEADER), previous = header;
    if (disks.empty()) {
        std::fill_n(&bytes[header], HEADER_END, 0);
        return kHasNoDisk;
    }
    for (size_t i = 0; i < disks.size(); i++) {
        if (header + HEADER_END > std::min<size_t>(bytes.size(), UINT16_MAX)) {
            break;
        }
        const uint32_t target = disks[i]->target;
        const uint32_t slot = map != 0 ? static_cast<uint32_t>(i) : target;
        if (map != 0) {
            bytes[map + slot] = static_cast<uint8_t>(target);
        }
        bytes[bootList + i] = static_cast<uint8_t>(slot);
        DescribeSlot(disks[i]->Geometry(), slot, image);
        if (i != 0) {
            std::copy_n(&bytes[previous], HEADER_END, &bytes[header]);
            image->Put(header + HEADER_VECTOR,
                       static_cast<uint16_t>(image->Get16(previous + HEADER_VECTOR) +
                                             image->Get16(ROM_VECTOR_DISTANCE)));
            image->Put(previous + HEADER_NEXT, static_cast<uint16_t>(header));
            image->SealHeader(previous);
        }
        previous = std::exchange(header, DescribeDisk(*disks[i], i + 1, header, image));
    }
    image->SealHeader(previous);
    return kHasDisks;
}

}  // namespace

uint32_t HBACommon_OPROMInit(const HBAAdapter& adapter, const OPROM* rom,
                             const PCIConfigHeader& header) {
    constexpr uint32_t kPortBarFlags = 0x3;
    PhysMemHandle handle;
    if (!OPROM_GetGuestImage(rom, uint64_t{VC_GetSegSelector(VCPU_CS)} * 16, &handle)) {
        return kUnusable;
    }
    Image image = {std::vector<uint8_t>(handle.length)};
    PhysMemHandle_CopyOut(&handle, 0, handle.length, image.bytes.data());
    uint32_t result = kUnusable;
    if (IsUsable(image, header.deviceId)) {
        VC_SetReg32(VCPU_RBX, header.bars[0] & ~kPortBarFlags);
        result = FillTables(*adapter.bus, &image);
        PhysMemHandle_CopyIn(&handle, 0, handle.length, image.bytes.data());
    }
    PhysMem_Release(&handle);
    return result;
}
