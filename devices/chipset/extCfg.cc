#include "devices/chipset/extCfg.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <list>
#include <memory>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "qev/calls/chipset.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/ports/ioSpace.h"

struct ExtCfgRegion {
    std::string name;
    uint64_t start;
    uint64_t end;
    ExtCfgAccessFn read;
    ExtCfgAccessFn write;
    void* data;
};

namespace {

// The base registers work like BARs. One without its type bits doesn't exist: a machine may come
// from a checkpoint without this device.
constexpr uint32_t kIOBaseMask = 0xFFE0;
constexpr uint32_t kIOBaseAtReset = 0x1;
constexpr uint32_t kMMIOBaseMask = 0xFFE00000;
constexpr uint32_t kMMIOBaseAtReset = 0x8;

// From the I/O base.
constexpr uint16_t kIndexPort = 0;
constexpr uint16_t kDataPort = 4;
constexpr uint16_t kFirstDirectPort = 16;
constexpr uint16_t kDirectPorts = 16;

// What lies at the memory base: the space itself, then the ROMs.
struct Window {
    uint32_t offset;
    uint32_t numPages;
};
constexpr Window kWindows[] = {{0, 24}, {kExtCfgROM0, 1}, {kExtCfgROM1, 2}};
constexpr size_t kFirstROM = 1;

}  // namespace

// Guarded by the default device lock.
struct ExtCfgDevice : Device {
    explicit ExtCfgDevice(const DeviceOps* deviceOps) : Device("ExtCfgDevice", deviceOps) {}

    uint32_t ioBase = kIOBaseAtReset;
    uint32_t mmioBase = kMMIOBaseAtReset;
    uint32_t index = 0;
    bool locked = false;
    std::list<ExtCfgRegion> regions;  // by start

    const uint32_t portOwner = IOSpace_NewOwnerId();
    std::array<uint32_t, std::size(kWindows)> memoryRegions = {};
    std::array<uint32_t, std::size(kWindows)> mappings = {};  // 0: none
};

namespace {

ExtCfgDevice* TheDevice() { return theCurrentVM->extCfgDevice; }

// ---- Accesses ----------------------------------------------------------------------------------

void Route(uint64_t start, uint32_t length, bool isWrite, void* buffer) {
    if (!isWrite) {
        memset(buffer, 0, length);
    }
    const uint64_t end = start + length;
    uint64_t next = start;
    for (const ExtCfgRegion& region : TheDevice()->regions) {
        const ExtCfgAccessFn access = isWrite ? region.write : region.read;
        const uint64_t pieceEnd = std::min(end, region.end);
        next = std::max(next, region.start);
        while (next < pieceEnd) {
            const auto wanted = static_cast<uint32_t>(pieceEnd - next);
            const uint32_t handled =
                access == nullptr ? wanted
                                  : access(region.data, static_cast<uint32_t>(next - region.start),
                                           wanted, static_cast<uint8_t*>(buffer) + (next - start));
            if (handled == 0) {
                return;
            }
            next += std::min(handled, wanted);
        }
    }
}

uint32_t AccessIndexPort(void*, uint16_t, uint32_t, uint32_t size, uint32_t direction,
                         void* buffer) {
    uint32_t& index = TheDevice()->index;
    if (direction == IOSPACE_OUT) {
        index = 0;
        memcpy(&index, buffer, size);
    } else {
        memcpy(buffer, &index, size);
    }
    return 1;
}

uint32_t AccessDataPort(void*, uint16_t, uint32_t, uint32_t size, uint32_t direction,
                        void* buffer) {
    Route(TheDevice()->index, size, direction == IOSPACE_OUT, buffer);
    return 1;
}

uint32_t AccessDirectPort(void*, uint16_t port, uint32_t, uint32_t size, uint32_t direction,
                          void* buffer) {
    Route(port % kDirectPorts, size, direction == IOSPACE_OUT, buffer);
    return 1;
}

void AccessWindow(void*, uint64_t busAddress, uint32_t size, uint32_t direction, void* buffer) {
    Route(busAddress & kPhysMemBusOffsetMask, size, (direction & PHYSMEM_DIRECTION_READ) == 0,
          buffer);
}

// ---- The bases ---------------------------------------------------------------------------------

// 0 and the value of a register that is being sized are no addresses.
uint32_t AddressOf(uint32_t base, uint32_t mask) { return (base & mask) == mask ? 0 : base & mask; }

void MoveIOBase(ExtCfgDevice* device, uint32_t value) {
    const auto old = static_cast<uint16_t>(AddressOf(device->ioBase, kIOBaseMask));
    const auto base = static_cast<uint16_t>(AddressOf(value, kIOBaseMask));
    device->ioBase = value;
    if (base == old) {
        return;
    }
    if (old != 0) {
        IOSpace_UnregisterPorts(old + kIndexPort, 1, device->portOwner);
        IOSpace_UnregisterPorts(old + kDataPort, 1, device->portOwner);
        IOSpace_UnregisterPorts(old + kFirstDirectPort, kDirectPorts, device->portOwner);
    }
    if (base == 0) {
        return;
    }
    const auto add = [&](uint32_t offset, const char* name, IOSpaceHandler handler) {
        IOSpace_RegisterPort({.port = static_cast<uint16_t>(base + offset),
                              .name = name,
                              .owner = device->portOwner,
                              .flags = IOSPACE_VM_LOCK,
                              .lock = device->lock},
                             handler, nullptr);
    };
    add(kIndexPort, "ExtCfgDevice Index", AccessIndexPort);
    add(kDataPort, "ExtCfgDevice Data", AccessDataPort);
    for (uint32_t i = 0; i < kDirectPorts; i++) {
        add(kFirstDirectPort + i, "ExtCfgDevice Direct", AccessDirectPort);
    }
}

void MoveMMIOBase(ExtCfgDevice* device, uint32_t value) {
    const uint32_t old = AddressOf(device->mmioBase, kMMIOBaseMask);
    const uint32_t base = AddressOf(value, kMMIOBaseMask);
    device->mmioBase = value;
    if (base == old) {
        return;
    }
    for (size_t i = 0; i < std::size(kWindows); i++) {
        if (old != 0) {
            PhysMem_UnmapRegion(std::exchange(device->mappings[i], 0));
        }
        if (base != 0) {
            device->mappings[i] =
                PhysMem_MapRegion(device->memoryRegions[i], (base + kWindows[i].offset) / kPageSize,
                                  PHYSMEM_PRIORITY_DEVICE);
        }
    }
}

// ---- Reset, checkpoint, power-on ---------------------------------------------------------------

void Reset(Device*) {
    ExtCfgDevice* const device = TheDevice();
    MoveIOBase(device, kIOBaseAtReset);
    MoveMMIOBase(device, kMMIOBaseAtReset);
    device->index = 0;
    device->locked = false;
}

int32_t Checkpoint(CheckpointState* state, void*) {
    ExtCfgDevice* const device = TheDevice();
    const bool saving = Checkpoint_IsSaving();
    uint32_t index = saving ? device->index : 0;
    uint32_t ioBase = saving ? device->ioBase : 0;
    uint32_t mmioBase = saving ? device->mmioBase : 0;
    Checkpoint_Uint32(state, "indexReg", &index);
    Checkpoint_Uint32(state, "baseRegIO", &ioBase);
    Checkpoint_Uint32(state, "baseRegMMIO", &mmioBase);
    Checkpoint_Bool(state, "locked", &device->locked);
    device->index = index;
    MoveIOBase(device, ioBase);
    MoveMMIOBase(device, mmioBase);
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    theCurrentVM->extCfgDevice = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    .reset = Reset,
};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

uint32_t CreateROM(size_t number, uint32_t numPages) {
    const std::string name = Str_AsprintfOrPanic("ExtCfgDeviceROM%d", static_cast<int>(number));
    const uint32_t region = PhysMem_CreateBackedRegion(numPages, 0, name.c_str(), OvhdUser_ExtCfg);
    if (region != kPhysMemNoRegion) {
        memset(physMemRegionsQEV[region].data, 0xFF, numPages * kPageSize);
        PhysMem_SetReadOnly(region, 0, numPages, true);
    }
    return region;
}

bool PowerOn() {
    if (Chipset_GetVersion() == 0) {
        return true;
    }
    auto device = std::make_unique<ExtCfgDevice>(&kDeviceOps);
    device->lock = Device_GetDefaultLock();
    device->checkpointOps = &kCheckpointOps;
    device->memoryRegions[0] = PhysMem_CreateUserMMIORegion(
        kWindows[0].numPages, 0, "ExtCfgDeviceMMIO", AccessWindow, device->lock, nullptr);
    for (size_t i = kFirstROM; i < std::size(kWindows); i++) {
        device->memoryRegions[i] = CreateROM(i - kFirstROM, kWindows[i].numPages);
    }
    if (std::ranges::count(device->memoryRegions, kPhysMemNoRegion) != 0) {
        return false;
    }
    theCurrentVM->extCfgDevice = device.release();
    Device_Register(TheDevice());
    return true;
}

}  // namespace

POWERON_ROW(93, "ExtCfgDevice", PowerOn, nullptr);

ExtCfgRegion* ExtCfgDevice_RegisterRegion(const std::string& name, uint32_t offset, uint32_t size,
                                          ExtCfgAccessFn read, ExtCfgAccessFn write, void* data) {
    if (TheDevice() == nullptr) {
        Log("ExtCfgDevice: %s cannot work without extended configuration device.\n", name.c_str());
        return nullptr;
    }
    std::list<ExtCfgRegion>& regions = TheDevice()->regions;
    const auto place = std::ranges::upper_bound(regions, offset, {}, &ExtCfgRegion::start);
    return &*regions.insert(place, {name, offset, uint64_t{offset} + size, read, write, data});
}

void ExtCfgDevice_UnregisterRegion(ExtCfgRegion* region) {
    if (region != nullptr && TheDevice() != nullptr) {
        TheDevice()->regions.remove_if([=](const ExtCfgRegion& other) { return &other == region; });
    }
}

uint32_t ExtCfgDevice_ReadBytes(std::span<const uint8_t> bytes, uint32_t offset, uint32_t length,
                                void* buffer) {
    memset(buffer, 0, length);
    if (offset < bytes.size()) {
        memcpy(buffer, &bytes[offset], std::min<size_t>(length, bytes.size() - offset));
    }
    return length;
}

void ExtCfgDevice_WriteROM(uint32_t offset, std::span<const uint8_t> bytes) {
    if (TheDevice() == nullptr) {
        return;
    }
    const size_t rom = offset < kExtCfgROM1 ? kFirstROM : kFirstROM + 1;
    const Window& window = kWindows[rom];
    VERIFY(offset >= window.offset &&
           offset - window.offset + bytes.size() <= window.numPages * kPageSize);
    auto* const memory =
        static_cast<uint8_t*>(physMemRegionsQEV[TheDevice()->memoryRegions[rom]].data);
    std::ranges::copy(bytes, memory + (offset - window.offset));
}

uint32_t ExtCfgDevice_GetIOBase() { return TheDevice() == nullptr ? 0 : TheDevice()->ioBase; }

uint32_t ExtCfgDevice_GetMMIOBase() { return TheDevice() == nullptr ? 0 : TheDevice()->mmioBase; }

void ExtCfgDevice_SetIOBase(uint32_t value) {
    const uint32_t type = ExtCfgDevice_GetIOBase() & ~kIOBaseMask;
    if (type != 0 && !TheDevice()->locked) {
        MoveIOBase(TheDevice(), type | (value & kIOBaseMask));
    }
}

void ExtCfgDevice_SetMMIOBase(uint32_t value) {
    const uint32_t type = ExtCfgDevice_GetMMIOBase() & ~kMMIOBaseMask;
    if (type != 0 && !TheDevice()->locked) {
        MoveMMIOBase(TheDevice(), type | (value & kMMIOBaseMask));
    }
}

void ExtCfgDevice_Lock() {
    if (TheDevice() != nullptr) {
        TheDevice()->locked = true;
    }
}
