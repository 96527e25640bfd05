// PCI devices that live in a plug-in (pciPluginApi.h): loading it, what it may call, the guest's
// accesses to its registers, and its state in checkpoints.
//
//     The plug-in's tables    what it may call
//     Accesses                of the guest
//     Checkpoint
//     Power-on
#include "devices/pcipassthru/pciPluginApi.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "devices/pci/pci.h"
#include "devices/pcipassthru/pciPassthru.h"
#include "devices/pcipassthru/pciPluginDisplay.h"
#include "devices/pcipassthru/pciPluginShared.h"
#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/pluginLdr.h"
#include "lib/misc/page.h"
#include "lib/misc/rateConv.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/thread/vthread.h"
#include "lib/user/msg.h"
#include "qev/calls/pci.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/powerCycle.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/intr/intrSource.h"
#include "vmcore/memory/physMem.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"
#include "vmcore/userCalls.h"
#include "zorad/modules/PCIPassthru.h"

// ---- Records -----------------------------------------------------------------------------------

namespace {

// Stands for "not mapped" both in a region's base and in the address that the plug-in passes to
// DeviceIfMapRegion.
constexpr uint64_t kUnmapped = UINT64_MAX;
// Adapter n gets a lock of rank 1010 + n, so no two plug-in devices share a rank.
constexpr uint32_t kFirstLockRank = 1010;

// Which registers the plug-in wants to see; all of them until it says otherwise.
struct Forwarding {
    // Empty until the first call of ConfigureForwarding, and empty means that everything is
    // forwarded.
    std::vector<bool> reads;  // by dword
    std::vector<bool> writes;

    // Widens the access to whole dwords and asks whether one of them is forwarded. Four bytes at
    // offset 6 touch dwords 1 and 2: the search starts at 6 / 4 = 1 and ends before (6 + 4 + 3) /
    // 4 = 3.
    bool Covers(uint64_t offset, uint32_t length, bool write) const {
        const std::vector<bool>& bits = write ? writes : reads;
        // The end is held to the number of bits and the start to the end, so an access beyond the
        // last dword searches an empty range instead of running past the vector.
        const uint64_t end = std::min<uint64_t>((offset + length + 3) / 4, bits.size());
        return bits.empty() ||
               std::find(bits.begin() + static_cast<ptrdiff_t>(std::min(offset / 4, end)),
                         bits.begin() + static_cast<ptrdiff_t>(end),
                         true) != bits.begin() + static_cast<ptrdiff_t>(end);
    }
};

// Registers, and who serves them.
struct Registers {
    // PCI_PLUGIN_CONFIG, PCI_PLUGIN_PORTS or PCI_PLUGIN_MEMORY; the plug-in is told it with each
    // forwarded access.
    int space;
    PCIPluginAccessFn access;  // may be null
    void* context;
    // Not owned. For a region it points into the region's own vector, for a function to the
    // configuration space that the plug-in has passed in, which must outlive the function.
    uint8_t* memory;
    uint64_t size;
    Forwarding forwarding = {};
};

}  // namespace

// A slot, taken by DeviceIfRegisterPciDevice, and the function that DeviceIfRegisterPciFunction
// later puts in it. The plug-in keeps the record's address as its handle, so the device holds it
// by unique_ptr: the vector may grow without moving it.
struct PCIPluginFunction {
    ~PCIPluginFunction();

    PCIPluginDevice* device;
    PCISlot* slot;
    PCIFunction* function = nullptr;  // null until it is registered
    // Stays 0 until the function is registered, which RequesterOf relies on.
    uint32_t handle = 0;
    uint32_t intxLevel = 0;
    IntrSource interrupt = {};
    Registers config = {};
};

// A range of ports or of guest memory, with its contents in `memory`. A finished region has a
// `desc` exactly when it is one of memory, and the functions below tell the two kinds apart by
// that.
struct PCIPluginRegion {
    ~PCIPluginRegion();

    PCIPluginDevice* device;
    std::string name;
    std::vector<uint8_t> memory;
    Registers registers = {};
    // Unmap acts on this field, so it may differ from kUnmapped only while the ports or the
    // mapping really exist.
    uint64_t base = kUnmapped;  // port or guest-physical address
    uint32_t portOwner = 0;
    // Of regions of memory.
    PCIPluginRegionDesc* desc = nullptr;
    // Made once with the region and kept while it moves; `mapping` is its present place and has a
    // meaning only while `base` is set.
    uint32_t region = kPhysMemNoRegion;
    uint32_t mapping = 0;
    // Independent of `base`: Unmap leaves these alone, and they last until the plug-in takes them
    // back one by one or the region is destroyed.
    std::map<uint64_t, uint32_t> pageMappings;  // by guest address
};

// The device of one adapter. It owns what the plug-in has created, and holds the plug-in's
// callbacks with the context they are called with. Its descriptors and the storage of its lock are
// in the shared block, which belongs to the adapter number and not to this object.
struct PCIPluginDevice : Device {
    PCIPluginDevice(const std::string& adapterName, uint32_t number, const DeviceOps* deviceOps)
        : Device(adapterName, deviceOps),
          adapter(number),
          configPrefix(adapterName + ".cfg."),
          block(&kSharedPCIPlugins.Get()->blocks[number]) {}
    // Regions go before functions, and both while the block and the library are still there: a
    // region's destructor writes to its descriptor in the block.
    ~PCIPluginDevice() override {
        regions.clear();
        functions.clear();
    }

    const uint32_t adapter;
    const std::string configPrefix;
    PCIPluginBlock* const block;
    PluginLdr_Ptr library;
    std::vector<std::unique_ptr<PCIPluginFunction>> functions;
    std::vector<std::unique_ptr<PCIPluginRegion>> regions;

    // The plug-in's own pointer, never looked into here; it is the first argument of each callback
    // below.
    void* context = nullptr;
    PCIPluginResetFn resetFn = nullptr;  // all may be null
    PCIPluginPowerOffFn powerOffFn = nullptr;
    PCIPluginPanicFn panicFn = nullptr;
    PCIPluginSaveFn saveFn = nullptr;
    PCIPluginRestoreFn restoreFn = nullptr;
    PCIPluginStateFn stateFn = nullptr;
    bool hasDisplays = false;
};

namespace {

// By adapter number, null where no plug-in device is in use. PCIPlugin_Create fills an entry after
// the plug-in has accepted the device, and DeviceIfPowerOff clears it.
std::array<PCIPluginDevice*, kPCIPluginDevices> devices;

// May be called for a region that isn't mapped, as the destructor and DeviceIfMapRegion do; it
// then does nothing.
void Unmap(PCIPluginRegion* region) {
    if (region->base == kUnmapped) {
        return;
    }
    if (region->registers.space == PCI_PLUGIN_PORTS) {
        IOSpace_UnregisterPorts(static_cast<uint16_t>(region->base),
                                static_cast<uint32_t>(region->registers.size), region->portOwner);
    } else {
        PhysMem_UnmapRegion(region->mapping);
    }
    region->base = kUnmapped;
}

// Frees the record that the plug-in has given back.
template <typename Record>
void Erase(std::vector<std::unique_ptr<Record>>* records, Record* record) {
    // Dropping the owner runs the record's destructor, which undoes its mappings or its
    // registration. The pointer is dead afterwards, for the caller and the plug-in alike.
    std::erase_if(*records, [&](const auto& owned) { return owned.get() == record; });
}

}  // namespace

PCIPluginFunction::~PCIPluginFunction() {
    // The plug-in may have taken a slot without registering a function in it; then there is no
    // line or interrupt to undo, and just the slot goes back.
    if (function != nullptr) {
        // The line is found through the function, so it has to be lowered before the function is
        // unregistered. Otherwise a level that the plug-in left high would stay on the line.
        Intr_Lower(PCI_GetIntxRoute(function), &intxLevel);
        IntrSource_Detach(&interrupt);
        PCI_UnregisterFunction(function);
    }
    PCI_FreeSlot(slot);
}

PCIPluginRegion::~PCIPluginRegion() {
    Unmap(this);
    for (const auto& [address, pageMapping] : pageMappings) {
        PhysMem_UnmapRegion(pageMapping);
    }
    // Null for ports, and for a region of memory that found no free descriptor. Resetting `slot`
    // is what lets TakeDesc hand the descriptor out again.
    if (desc != nullptr) {
        desc->slot = kPCIPluginNone;
    }
}

namespace {

// ---- Accesses ----------------------------------------------------------------------------------
//
// With the device's lock held. Writes are forwarded at once, on the virtual CPU's own thread, so
// that the plug-in sees them in the guest's order.

// `place` is what the plug-in is told in the place of the offset.
void DeviceIfAccess(const Registers& registers, uint64_t offset, uint64_t place, uint32_t length,
                    bool write, void* data) {
    // A forwarded access doesn't touch the memory here. If a dword has its writes forwarded and
    // its reads not, the plug-in must store the value in the memory itself for the guest to read
    // it back.
    if (registers.access != nullptr && registers.forwarding.Covers(offset, length, write)) {
        uint32_t result = 0;
        registers.access(registers.context, write, registers.space, place, length, data, &result);
    } else if (write) {
        // The callers have checked the offset and the length against the size, so the copies stay
        // within the memory.
        memcpy(registers.memory + offset, data, length);
    } else {
        memcpy(data, registers.memory + offset, length);
    }
}

// Cuts an access off at the region's end: of 8 bytes at offset 0xFC in a region of 0x100, the
// first 4 are served. What lies beyond is ignored, and a read leaves that part of `data` as it
// was.
void AccessRegion(PCIPluginRegion* region, uint64_t offset, uint32_t length, bool write,
                  void* data) {
    const uint64_t size = region->registers.size;
    if (offset < size) {
        length = static_cast<uint32_t>(std::min<uint64_t>(length, size - offset));
        // The plug-in is told the full port or guest address, base + offset, while the forwarding
        // bits and the memory go by the offset alone.
        DeviceIfAccess(region->registers, offset, region->base + offset, length, write, data);
    }
}

void DeviceIfConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    const Registers& config = static_cast<PCIPluginFunction*>(context)->config;
    const uint32_t offset = PCI_DwordOffset(address);
    // The whole dword has to fit, so with 256 bytes the last one served is at 252. Beyond that
    // reads give 0 and writes are dropped.
    if (offset + sizeof *value <= config.size) {
        DeviceIfAccess(config, offset, offset, sizeof *value, PCI_IsWrite(flags), value);
    } else if (!PCI_IsWrite(flags)) {
        *value = 0;
    }
}

uint32_t DeviceIfIOPortAccess(void* data, uint16_t port, uint32_t, uint32_t size,
                              uint32_t direction, void* buffer) {
    auto* const region = static_cast<PCIPluginRegion*>(data);
    // Each port is registered by itself with the same region, so the place within the region comes
    // from the port's distance to the base.
    AccessRegion(region, port - region->base, size, direction == IOSPACE_OUT, buffer);
    return 1;
}

void DeviceIfMMIOAccess(UserCallBlock* block) {
    auto* const request = block->As<PCIPluginRequest>();
    // The adapter number is used as an index on the next line, so it has to be checked first.
    VERIFY(request->kind == 0 && request->adapter < kPCIPluginDevices);
    PCIPluginDevice* const device = devices[request->adapter];
    // The adapter has no plug-in device, or has it no longer after power-off; the request is
    // dropped.
    if (device == nullptr) {
        return;
    }
    const RecLockScope lock(device->lock);
    for (const auto& region : device->regions) {
        // The request names a descriptor by its number, and the region is the one that holds this
        // descriptor. If the region has been freed, none matches and the request is dropped.
        if (region->desc == &device->block->regions[request->slot]) {
            // The data travels in the request itself, in both directions: a read leaves its result
            // there for whoever sent the request.
            AccessRegion(region.get(), request->offset, request->length, request->isRead == 0,
                         &request->data);
            return;
        }
    }
}

// ---- The device's table ------------------------------------------------------------------------

void DeviceIfSetCallbacks(PCIPluginDevice* device, void* context, PCIPluginResetFn reset,
                          PCIPluginPowerOffFn powerOff, PCIPluginPanicFn panic,
                          PCIPluginSaveFn save, PCIPluginRestoreFn restore,
                          PCIPluginStateFn stateChange) {
    // Replaces the whole set, so a null here also removes an earlier callback. The places that
    // call them test for null first.
    device->context = context;
    device->resetFn = reset;
    device->powerOffFn = powerOff;
    device->panicFn = panic;
    device->saveFn = save;
    device->restoreFn = restore;
    device->stateFn = stateChange;
}

void* DeviceIfGetContext(PCIPluginDevice* device) { return device->context; }
const char* DeviceIfGetConfigPrefix(PCIPluginDevice* device) {
    // For the adapter pciPassthru0 this is "pciPassthru0.cfg.", to which the plug-in can add its
    // own keys. The text lives as long as the device.
    return device->configPrefix.c_str();
}

int DeviceIfReservePassthru(PCIPluginDevice* device, const char* vgpuType, void*,
                            MsgList* messages) {
    const char* const name = device->name.c_str();
    // These types need no device of the host, so they succeed. The result is 1 for success and 0
    // for failure here, not one of the PCI_PLUGIN codes; the reason for a failure goes into
    // `messages`.
    if (vgpuType == nullptr || std::string_view(vgpuType).starts_with("mockup")) {
        Log("VMIOP: %s is mockup vgpu %s, skipping SBDF reservation.\n", name,
            vgpuType == nullptr ? "" : vgpuType);
        return 1;
    }
    const std::optional<std::string> id = ConfigDB_GetString(nullptr, "%s.cfg.gpu-pci-id", name);
    // The highest value of each field, together ffff:ff:1f.7, stands for "no device". It remains
    // when nothing is configured, and an id written that way is treated the same.
    unsigned segment = 0xFFFF;
    unsigned bus = 0xFF;
    unsigned slot = 0x1F;
    unsigned function = 7;
    // The fields are hexadecimal and all four must be there: "0000:3b:00.0" gives 0, 0x3b, 0 and
    // 0, while "3b:00.0" is reported as invalid.
    if (id && sscanf(id->c_str(), "%4x:%2x:%2x.%x", &segment, &bus, &slot, &function) != 4) {
        Log("VMIOP: could not parse %s.cfg.gpu-pci-id.\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.qev.plugin.vmiop.invalid.deviceId)Device ID '%s' is invalid "
                       "for plugin %s.",
                       id->c_str(), name);
    } else if (segment == 0xFFFF && bus == 0xFF && slot == 0x1F && function == 7) {
        Log("VMIOP: no graphics device is available for vGPU %s.\n", vgpuType);
        MsgList_Append(messages,
                       "@&!*@*@(msg.qev.plugin.vmiop.vgpu.not.avail)No graphics device is "
                       "available for vGPU '%s'.",
                       vgpuType);
    } else {
        // A well-formed id is refused too. `id` has a value here: without one the four defaults
        // would still stand, and the branch above would have been taken.
        Log("VMIOP: device '%s' is not available for vGPU %s.\n", id->c_str(), vgpuType);
        MsgList_Append(messages,
                       "@&!*@*@(msg.qev.plugin.vmiop.device.not.avail)Device '%s' is not available "
                       "for vGPU '%s'.",
                       id->c_str(), vgpuType);
    }
    return 0;
}

int DeviceIfRegisterPciDevice(void*, bool express, PCIPluginDevice* device,
                              PCIPluginFunction** function) {
    PCISlot* const slot = express ? PCI_AllocPCIeSlot(device->name) : PCI_AllocSlot(device->name);
    if (slot == nullptr) {
        Log("%s: failed to reserve pci%s slot.\n", __func__, express ? "e" : "");
        return PCI_PLUGIN_NOT_AVAILABLE;
    }
    // From here the record owns the slot, and its destructor gives it back. No function is
    // registered yet; the plug-in does that with the pointer it gets here.
    device->functions.emplace_back(new PCIPluginFunction{.device = device, .slot = slot});
    *function = device->functions.back().get();
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfRegisterPciFunction(PCIPluginFunction* function, uint32_t number, uint32_t size,
                                void* config, PCIPluginAccessFn access, void* context) {
    // A record takes one function in its life: a second registration would lose the first one,
    // which the destructor has to undo.
    if (function->function == nullptr && number < kPCIFunctionsPerSlot) {
        // Filled in before the registration, because DeviceIfConfigAccess reads it as soon as the
        // function can be accessed. The bytes remain the plug-in's and aren't copied.
        function->config = {PCI_PLUGIN_CONFIG, access, context, static_cast<uint8_t*>(config),
                            size};
        function->function =
            PCI_RegisterFunction(function->slot, number, DeviceIfConfigAccess, function,
                                 function->device, PCIHandle::Dynamic(&function->handle));
        if (function->function != nullptr) {
            // Left until the registration has succeeded, since the interrupt source needs the
            // handle that comes with it.
            Intr_InitLine(&function->intxLevel);
            IntrSource_Init(&function->interrupt, kIntrNoLine, function->handle);
            return PCI_PLUGIN_SUCCESS;
        }
    }
    Log("%s: pci function %d already in use.\n", __func__, number);
    return PCI_PLUGIN_NOT_AVAILABLE;
}

int DeviceIfFreePciDevice(PCIPluginFunction* function) {
    Erase(&function->device->functions, function);
    return PCI_PLUGIN_SUCCESS;
}

// Null when the device has as many as it can, or the machine has powered on.
PCIPluginRegionDesc* TakeDesc(PCIPluginDevice* device) {
    if (!PowerCycle_IsStarting()) {
        return nullptr;
    }
    for (uint32_t i = 0; i < kPCIPluginRegions; i++) {
        PCIPluginRegionDesc& desc = device->block->regions[i];
        if (desc.slot == kPCIPluginNone) {
            // The number doubles as the mark that the descriptor is taken, and it is how
            // DeviceIfMMIOAccess finds the way back from a request.
            desc.slot = i;
            desc.adapter = device->adapter;
            // An earlier region may have left direct registers here, which must not show up in the
            // new one.
            std::ranges::fill(desc.directOffsets, kPCIPluginNone);
            return &desc;
        }
    }
    return nullptr;
}

int DeviceIfCreateGuestRegion(uint64_t size, PCIPluginAccessFn access, void* context, int space,
                              PCIPluginDevice* device, PCIPluginRegion** created) {
    if (space != PCI_PLUGIN_PORTS && space != PCI_PLUGIN_MEMORY) {
        Log("%s: trying to create a region of unknown type (%d)\n", __func__, space);
        NOT_REACHED();
    }
    // Held by a unique_ptr until the end, so each early return below also gives back the
    // descriptor that the region may have taken.
    std::unique_ptr<PCIPluginRegion> region(new PCIPluginRegion{.device = device});
    // The record's address in the name tells regions of one device apart, and the prefix tells
    // whether the plug-in serves accesses or just provides memory.
    region->name = Str_AsprintfOrPanic(access != nullptr ? "Rcallback:%p" : "Rmmap:%p",
                                       static_cast<void*>(region.get()));
    // The contents start as zeros. The vector must not be resized later, since both `registers`
    // and the plug-in keep its address.
    region->memory.resize(size);
    region->registers = {space, access, context, region->memory.data(), size};
    if (space == PCI_PLUGIN_PORTS) {
        region->portOwner = IOSpace_NewOwnerId();
    } else {
        region->desc = TakeDesc(device);
        if (region->desc == nullptr) {
            Log("%s: No MMIO region available for the plugin.\n", __func__);
            return PCI_PLUGIN_OUT_OF_RANGE;
        }
        // Rounded up to whole pages: with pages of 4 KB, 0x1800 bytes take 2. Accesses in the last
        // page but beyond `size` are ignored by AccessRegion. The reference to the descriptor is
        // what identifies the region to the handler.
        region->region = PhysMem_CreateMMIORegion(
            (size + kPageSize - 1) / kPageSize, 0, region->name.c_str(),
            SCB_GetHandle("PCIPluginMMIOHandler"), SharedArea_GetRef(region->desc), nullptr);
        if (region->region == kPhysMemNoRegion) {
            return PCI_PLUGIN_OUT_OF_RANGE;
        }
    }
    *created = region.get();
    // Moves just the owning pointer, so the address already stored in `*created` stays right.
    device->regions.push_back(std::move(region));
    return PCI_PLUGIN_SUCCESS;
}

// No device of the host is ever reserved.
int RefuseWithoutPassthru(const char* function) {
    Log("%s: Passthru not configured\n", function);
    return PCI_PLUGIN_NOT_AVAILABLE;
}
int DeviceIfCreateGuestRegionPassthru(uint64_t, uint64_t, PCIPluginDevice*, PCIPluginRegion**) {
    return RefuseWithoutPassthru(__func__);
}
int DeviceIfPinToPassthru(PCIPluginDevice*, const uint64_t*, uint64_t*, uint32_t) {
    return RefuseWithoutPassthru(__func__);
}

// The plug-in reads and writes the contents directly through this pointer, and
// DeviceIfMapRegionPages expects addresses within it.
void* DeviceIfGetRegionMemory(PCIPluginRegion* region) { return region->memory.data(); }

int DeviceIfMapRegion(PCIPluginRegion* region, uint64_t base) {
    constexpr uint64_t kPorts = 0x10000;
    const uint64_t size = region->registers.size;
    // A base that hasn't changed keeps its mapping; this also covers unmapping a region that isn't
    // mapped.
    if (base == region->base) {
        return PCI_PLUGIN_SUCCESS;
    }
    // The old place is given up before the new one is looked at, so after PCI_PLUGIN_BAD_ARGUMENT
    // the region is mapped nowhere.
    Unmap(region);
    if (base == kUnmapped) {
        return PCI_PLUGIN_SUCCESS;
    }
    if (region->registers.space == PCI_PLUGIN_MEMORY) {
        region->mapping =
            PhysMem_MapRegion(region->region, base >> kPageShift, PHYSMEM_PRIORITY_DEVICE);
    } else if (base >= kPorts || size > kPorts - base) {
        // The test of the base comes first, so kPorts - base can't wrap. From base 0xFFF0 there
        // are 0x10 ports left, and a region of 0x20 is turned away.
        return PCI_PLUGIN_BAD_ARGUMENT;  // the guest has moved it beyond the last port
    } else {
        // The counter has 64 bits on purpose: a range that ends with port 0xFFFF would make one of
        // 16 bits wrap to 0 and never finish. Passing the device's lock lets the handler run with
        // it held.
        for (uint64_t port = base; port < base + size; port++) {
            IOSpace_RegisterPort({.port = static_cast<uint16_t>(port),
                                  .name = region->name.c_str(),
                                  .owner = region->portOwner,
                                  .flags = IOSPACE_VM_LOCK,
                                  .lock = region->device->lock},
                                 DeviceIfIOPortAccess, region);
        }
    }
    // Set last, so a region that couldn't be mapped keeps kUnmapped and Unmap has nothing to undo.
    region->base = base;
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfFreeRegion(PCIPluginRegion* region) {
    // Copied out first, because the region is gone after Erase while the lock is still to be
    // released.
    PCIPluginDevice* const device = region->device;
    const RecLockScope lock(device->lock);
    Erase(&device->regions, region);
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfMapRegionPages(PCIPluginRegion* region, uint64_t, void* memory, uint64_t length,
                           uint64_t guestAddress, int map) {
    if (region->desc == nullptr) {
        Log("Unknown region type\n");
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    const uint64_t size = region->registers.size;
    // An address below the region's memory wraps to a huge offset, so the one test against `size`
    // catches both sides.
    const uint64_t offset =
        reinterpret_cast<uintptr_t>(memory) - reinterpret_cast<uintptr_t>(region->memory.data());
    // Written as size - offset so that a large length can't overflow a sum. In a region of 0x3000
    // bytes, offset 0x2000 allows a length of up to 0x1000.
    if (offset >= size || length > size - offset) {
        Log("Region %s (sz=0x%zx) does not contain (0x%zx, 0x%zx) for mapping at PA 0x%lx\n",
            region->name.c_str(), size, offset, length, guestAddress);
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    if (map != 0 && map != 1) {
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    // What was mapped at exactly this guest address goes in both cases: map 1 then replaces it,
    // and map 0 stops there. Unmapping an address that has nothing still succeeds.
    const auto old = region->pageMappings.find(guestAddress);
    if (old != region->pageMappings.end()) {
        PhysMem_UnmapRegion(old->second);
        region->pageMappings.erase(old);
    }
    if (map == 1) {
        const uint64_t firstPage = offset / kPageSize;
        // Counts the guest pages touched, but no more than the region has left. With pages of 4
        // KB, 0x1000 bytes at guest address 0x80000800 touch 2 pages: (0x1000 + 0x800 + 0xFFF) /
        // 0x1000. If they begin in the last page of the region, just 1 is mapped.
        const uint64_t numPages =
            std::min((length + guestAddress % kPageSize + kPageSize - 1) / kPageSize,
                     (size + kPageSize - 1) / kPageSize - firstPage);
        region->pageMappings[guestAddress] =
            PhysMem_MapRegionRange(region->region, guestAddress >> kPageShift, kPhysMemAllVCPUs,
                                   firstPage, numPages, PHYSMEM_PRIORITY_DEVICE);
    }
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfSetIntx(PCIPluginFunction* function, uint32_t, int level) {
    const RecLockScope lock(function->device->lock);
    const uint32_t line = PCI_GetIntxRoute(function->function);
    // Both are checked before anything changes, so a refused call leaves the line and the stored
    // level as they were.
    if (line == kIntrNoLine || (level != 0 && level != 1)) {
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    Intr_SetLevel(line, &function->intxLevel, level == 1);
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfSendMsi(PCIPluginFunction* function, uint64_t address, uint32_t data) {
    const RecLockScope lock(function->device->lock);
    // The address and the data come with each call, so the source is set up anew for each message.
    IntrSource_SetMSI(&function->interrupt, address, data, false);
    // An MSI is a message and has no level to hold. The source is raised and lowered at once, so
    // that the next call starts from 0 and raises it again.
    IntrSource_Set(&function->interrupt, 1);
    IntrSource_Set(&function->interrupt, 0);
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfNoOp() { return PCI_PLUGIN_SUCCESS; }

bool DeviceIfOutOfRange(const Registers& registers, uint32_t first, uint32_t count) {
    const uint64_t size = registers.size;
    // Worked out in 64 bits, so that large numbers from the plug-in can't wrap. With 0x100 bytes,
    // register 63 fits, since 64 * 4 is 0x100; a range that starts at 64 is refused even when it
    // is empty.
    if (uint64_t{first} * 4 < size && (uint64_t{first} + count) * 4 <= size) {
        return false;
    }
    Log("%s: registers' range (start index=%u, num regs=%u, range length=%u) is out of region's "
        "range.\n",
        __func__, first, count, static_cast<uint32_t>(size));
    return true;
}

// Sets which accesses to a run of dwords reach the plug-in; the others are served from the memory.
// With first 4, count 2 and flags 0x2, writes to the bytes 0x10 to 0x17 are forwarded and reads
// aren't.
int ConfigureForwarding(PCIPluginDevice* device, Registers* registers, uint32_t flags,
                        uint32_t first, uint32_t count, const char* function) {
    constexpr uint32_t kReads = 0x1;
    constexpr uint32_t kWrites = 0x2;
    if (DeviceIfOutOfRange(*registers, first, count)) {
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    if ((flags & ~(kReads | kWrites)) != 0) {
        Log("%s: invalid callback flags (0x%x)\n", function, flags);
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    // DeviceIfAccess reads these bits with the same lock held, so an access sees them either
    // before or after the change.
    const RecLockScope lock(device->lock);
    Forwarding& forwarding = registers->forwarding;
    // The first call creates the bits, set to true so that dwords outside its range stay
    // forwarded. Later calls find the size unchanged, and what earlier ones have set is kept.
    forwarding.reads.resize((registers->size + 3) / 4, true);
    forwarding.writes.resize(forwarding.reads.size(), true);
    for (uint32_t i = first; i < first + count; i++) {
        forwarding.reads[i] = (flags & kReads) != 0;
        forwarding.writes[i] = (flags & kWrites) != 0;
    }
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfConfigureIOAccess(PCIPluginRegion* region, uint32_t flags, uint32_t first,
                              uint32_t count) {
    return ConfigureForwarding(region->device, &region->registers, flags, first, count, __func__);
}
int DeviceIfConfigurePCIAccess(PCIPluginFunction* function, uint32_t flags, uint32_t first,
                               uint32_t count) {
    return ConfigureForwarding(function->device, &function->config, flags, first, count, __func__);
}

int DeviceIfGetDirectRegisterCount(PCIPluginRegion* region, uint32_t* count) {
    // Direct registers are kept in the descriptor, which ports don't have.
    if (region->desc == nullptr) {
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    *count = kPCIPluginDirectRegisters;
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfSetDirectRegister(PCIPluginRegion* region, uint32_t slot, uint32_t index,
                              uint32_t** value) {
    PCIPluginRegionDesc* const desc = region->desc;
    const bool isKnown = desc != nullptr && slot < kPCIPluginDirectRegisters;
    // This index gives the slot up instead of choosing a register. It succeeds even for a slot
    // that doesn't exist, and leaves `*value` alone.
    if (index == kPCIPluginNone) {
        if (isKnown) {
            desc->directOffsets[slot] = kPCIPluginNone;
        }
        return PCI_PLUGIN_SUCCESS;
    }
    if (DeviceIfOutOfRange(region->registers, index, 1) || !isKnown) {
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    // The plug-in counts registers, the descriptor bytes: index 5 becomes offset 0x14. The plug-in
    // gets the address of the value in the shared block and can change it there without another
    // call.
    desc->directOffsets[slot] = index * 4;
    *value = &desc->directValues[slot];
    return PCI_PLUGIN_SUCCESS;
}

// ---- Guest memory ------------------------------------------------------------------------------

uint32_t RequesterOf(const PCIPluginDevice* device) {
    // The device's accesses to guest memory are made in the name of its first function. Until that
    // one is registered its handle is 0, and the chipset stands in for it.
    return device->functions.empty() || device->functions.front()->handle == 0
               ? PHYSMEM_REQUESTER_CHIPSET
               : device->functions.front()->handle;
}

int DeviceIfRWGuestMemory(PCIPluginDevice* device, uint64_t address, size_t length, void* buffer,
                          bool write) {
    const RecLockScope lock(device->lock);
    // The whole range is checked first, so a transfer that would leave guest memory is refused
    // before a byte is copied.
    if (!PhysMem_IsValidRange(address, length)) {
        Log("%s: Guest paddr 0x%lx/0x%zx is not valid.\n", __func__, address, length);
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    if (write) {
        PhysMem_Write(address, buffer, length, 0, RequesterOf(device));
    } else {
        PhysMem_Read(address, buffer, length, 0, RequesterOf(device));
    }
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfMapGuestMemoryPage(PCIPluginDevice* device, uint64_t address, bool write, void** page,
                               void** handle) {
    if (address % kPageSize != 0) {
        Log("%s: Guest paddr 0x%lx is not page aligned.\n", __func__, address);
        return PCI_PLUGIN_BAD_ARGUMENT;
    }
    const RecLockScope lock(device->lock);
    // Allocated on its own because the plug-in keeps it as the opaque handle of the page. On
    // failure it is freed here; on success it belongs to the plug-in, until
    // DeviceIfUnmapGuestMemoryPage takes it back.
    auto mapped = std::make_unique<PhysMemHandle>();
    if (!PhysMem_GetChecked(address, kPageSize, write ? PHYSMEM_WRITE : PHYSMEM_READ,
                            RequesterOf(device), mapped.get())) {
        Log("%s: Guest paddr 0x%lx is not valid\n", __func__, address);
        return PCI_PLUGIN_OUT_OF_RANGE;
    }
    *page = mapped->data;
    *handle = mapped.release();
    return PCI_PLUGIN_SUCCESS;
}

int DeviceIfUnmapGuestMemoryPage(void* handle) {
    // Takes the ownership back, so the record is freed on return, after the page has been
    // released. A handle may therefore be given back just once.
    const std::unique_ptr<PhysMemHandle> mapped(static_cast<PhysMemHandle*>(handle));
    PhysMem_Release(mapped.get());
    return PCI_PLUGIN_SUCCESS;
}

// ---- The plug-in's tables ----------------------------------------------------------------------

constexpr PCIPluginApiCore kCoreApi = {
    .log = Log_Level,
    .logV = LogV,
    .panic = Panic,
    .malloc = malloc,
    .calloc = calloc,
    .realloc = realloc,
    .free = free,
    .appendMessage = MsgList_Append,
    .getVMId = QEV_GetVMId,
    .getConfig = [] { return static_cast<void*>(ConfigDB_GetCfgView()); },
    .getTime = PTSC_Get,
    .ticksToUs = [](uint64_t ticks) { return RateConv_ConvertNearest(ptscInfo.ticksToUs, ticks); },
};

constexpr PCIPluginApiSync kSyncApi = {
    .createLock = MXUser_CreateRecLock,
    .acquireLock = MXUser_AcquireRecLock,
    .tryAcquireLock = MXUser_TryAcquireRecLock,
    .releaseLock = MXUser_ReleaseRecLock,
    .destroyLock = MXUser_DestroyRecLock,
    .isHoldingLock = MXUser_IsCurThreadHoldingRecLock,
    .createCondVar = MXUser_CreateCondVarRecLock,
    .wait = MXUser_TimedWaitCondVarRecLock,
    .signal = MXUser_SignalCondVar,
    .broadcast = MXUser_BroadcastCondVar,
    .destroyCondVar = MXUser_DestroyCondVar,
    .getThreadId = VThread_CurID,
    .createThread = VThread_CreateThread,
    .destroyThread = VThread_DestroyThread,
};

// The passthrough entries are filled in too and answer PCI_PLUGIN_NOT_AVAILABLE, so a plug-in that
// tries them gets an error and not a null pointer.
constexpr PCIPluginApiDevice kDeviceApi = {
    .setCallbacks = DeviceIfSetCallbacks,
    .getContext = DeviceIfGetContext,
    .getConfigPrefix = DeviceIfGetConfigPrefix,
    .reservePassthru = DeviceIfReservePassthru,
    .registerPciDevice = DeviceIfRegisterPciDevice,
    .registerPciFunction = DeviceIfRegisterPciFunction,
    .freePciDevice = DeviceIfFreePciDevice,
    .unmapGuestMemoryPage = DeviceIfUnmapGuestMemoryPage,
    .createGuestRegion = DeviceIfCreateGuestRegion,
    .createGuestRegionPassthru = DeviceIfCreateGuestRegionPassthru,
    .getRegionMemory = DeviceIfGetRegionMemory,
    .mapRegion = DeviceIfMapRegion,
    .freeRegion = DeviceIfFreeRegion,
    .mapRegionPages = DeviceIfMapRegionPages,
    .setIntx = DeviceIfSetIntx,
    .sendMsi = DeviceIfSendMsi,
    .pinToPassthru = DeviceIfPinToPassthru,
    .noOp = DeviceIfNoOp,
    .configureIOAccess = DeviceIfConfigureIOAccess,
    .configurePCIAccess = DeviceIfConfigurePCIAccess,
    .getDirectRegisterCount = DeviceIfGetDirectRegisterCount,
    .setDirectRegister = DeviceIfSetDirectRegister,
    .rwGuestMemory = DeviceIfRWGuestMemory,
    .mapGuestMemoryPage = DeviceIfMapGuestMemoryPage,
    .registerThread = PhysMem_RegisterThread,
    .unregisterThread = PhysMem_UnregisterThread,
};

int PCIPluginMks_SetDisplayCallback(PCIPluginDevice* device, PCIPluginDisplayFn function) {
    const RecLockScope lock(device->lock);
    PCIPluginDisplaySetOwner(device, function);
    // Remembers whether there is something to give up at power-off, and whether PostPowerOn may
    // turn on the mirror. A null function ends the plug-in's displays.
    device->hasDisplays = function != nullptr;
    return PCI_PLUGIN_SUCCESS;
}

// While the plug-in still has what its function and the pictures need.
void GiveUpDisplays(PCIPluginDevice* device) {
    // Clears `hasDisplays` by way of the call below, so a second call does nothing.
    if (device->hasDisplays) {
        (void)PCIPluginMks_SetDisplayCallback(device, nullptr);
    }
}

constexpr PCIPluginApiMks kMksApi = {
    .setDisplayCallback = PCIPluginMks_SetDisplayCallback,
    .setDisplay = PCIPluginMks_SetDisplay,
    .noOp = DeviceIfNoOp,
};

const void* FindTable(const char* id) {
    // As string_views the ids are compared by their text; the plug-in has its own copy of the
    // strings, at other addresses. An id that isn't known gives null.
    const std::string_view name = id;
    return name == PCI_PLUGIN_CORE_ID     ? &kCoreApi
           : name == PCI_PLUGIN_SYNC_ID   ? &kSyncApi
           : name == PCI_PLUGIN_MKS_ID    ? &kMksApi
           : name == PCI_PLUGIN_DEVICE_ID ? static_cast<const void*>(&kDeviceApi)
                                          : nullptr;
}

// ---- Checkpoint --------------------------------------------------------------------------------
//
// The device's state is an unbroken run of pieces, "data" and its "size" by number. The plug-in is
// called without the device's lock.

constexpr uint64_t kMaxChunk = 8 << 20;

int32_t Save(PCIPluginDevice* device, CheckpointState* state) {
    // One buffer serves all the pieces, each at most 8 MB. A state of 20 MB can become the pieces
    // 0 and 1 of 8 MB and piece 2 of 4 MB.
    std::vector<uint8_t> buffer(kMaxChunk);
    bool more = true;
    for (int i = 0; more; i++) {
        uint64_t length = 0;
        // Reset before each call, so a plug-in that doesn't touch it has delivered its last piece.
        more = false;
        if (!device->saveFn(device->context, buffer.data(), buffer.size(), &more, &length) ||
            length > buffer.size()) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.qev.plugin.vmiop.checkpoint.readFailed)PCI Plugin reported error "
                "during checkpoint read for device %s.",
                device->name.c_str());
            return CHECKPOINT_FAILED;
        }
        // No data ends the state even if the plug-in announces more, which keeps the loop from
        // running on for nothing.
        if (length == 0) {
            break;
        }
        // The size goes before the data because Restore needs it to prepare its buffer, and it
        // takes the first number without a size as the end.
        if (!Checkpoint_Uint64(state, {"size", i}, &length) ||
            !Checkpoint_Block(state, {"data", i}, buffer.data(), length)) {
            return CHECKPOINT_FAILED;
        }
    }
    return CHECKPOINT_DONE;
}

int32_t Restore(PCIPluginDevice* device, CheckpointState* state) {
    std::vector<uint8_t> buffer;
    uint64_t length = 0;
    // Ends at the first number that has no size. A checkpoint without pieces thus succeeds, and
    // the plug-in isn't called.
    for (int i = 0; Checkpoint_Uint64(state, {"size", i}, &length); i++) {
        // Save never writes a larger piece, so this isn't one of its states. Checked before the
        // buffer is allocated with that size.
        if (length > kMaxChunk) {
            return CHECKPOINT_FAILED;
        }
        buffer.assign(length, 0);
        if (!Checkpoint_Block(state, {"data", i}, buffer.data(), length)) {
            return CHECKPOINT_FAILED;
        }
        // The lock is let go just for the plug-in's call. It has to be taken again before the
        // result is looked at, because the caller expects it to be held on each way out.
        MXUser_ReleaseRecLock(device->lock);
        const bool restored =
            device->restoreFn(device->context, device->adapter, buffer.data(), length, 1);
        MXUser_AcquireRecLock(device->lock);
        if (!restored) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.qev.plugin.vmiop.checkpoint.writeFailed)PCI Plugin reported error "
                "during checkpoint write for device %s.",
                device->name.c_str());
            return CHECKPOINT_FAILED;
        }
    }
    return CHECKPOINT_DONE;
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    auto* const device = static_cast<PCIPluginDevice*>(data);
    // Serves both directions. A plug-in without the callback for one of them has no state to
    // carry, which counts as success.
    if (Checkpoint_IsRestoring()) {
        return device->restoreFn == nullptr ? CHECKPOINT_DONE : Restore(device, state);
    }
    return device->saveFn == nullptr ? CHECKPOINT_DONE : Save(device, state);
}

int32_t Sync(CheckpointState*, void* data) {
    auto* const device = static_cast<PCIPluginDevice*>(data);
    const CheckpointMode mode = Checkpoint_GetMode();
    // The plug-in hears just of the machine stopping and of its two ways back to running, after a
    // restore and after a checkpoint; other modes pass without a call.
    if (device->stateFn == nullptr ||
        (mode != CHECKPOINT_MODE_STUNNING && mode != CHECKPOINT_MODE_RESTORE_SYNC &&
         mode != CHECKPOINT_MODE_CONTINUE_SYNC)) {
        return CHECKPOINT_DONE;
    }
    const char* const name = device->name.c_str();
    // Megabytes to bytes, 0 when nothing is configured. Widened before the shift, because 4096 MB
    // would already be 2 to the power of 32.
    const uint64_t stagingSize = static_cast<uint64_t>(ConfigDB_GetInt32(0, "%s.fbSizeMB", name))
                                 << 20;
    const bool isStopping = mode == CHECKPOINT_MODE_STUNNING;
    MXUser_ReleaseRecLock(device->lock);
    const bool accepted = device->stateFn(
        device->context, isStopping ? PCI_PLUGIN_STOPPING : PCI_PLUGIN_RESUMED, stagingSize);
    MXUser_AcquireRecLock(device->lock);
    // The plug-in can't keep the machine from stopping, so its answer then doesn't count. When the
    // machine is to run again, a refusal is a failure.
    if (isStopping || accepted) {
        return CHECKPOINT_DONE;
    }
    // After a failed restore the user gets a message; after a checkpoint the failure is just
    // logged. Both return CHECKPOINT_FAILED.
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.qev.plugin.vmiop.checkpoint.restoreFailed)PCI Plugin reported error "
            "during checkpoint restore for device %s.",
            name);
    } else {
        Log("PCI Plugin reported error during checkpoint unstun for device %s.\n", name);
    }
    return CHECKPOINT_FAILED;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};

bool PCIPluginCheckpointNotify(CheckpointOperation operation) {
    // Returning true lets the operation go ahead. These two do so even where checkpoints are
    // disallowed; others are refused with a message.
    if (operation == CHECKPOINT_OPERATION_QUIESCE || operation == CHECKPOINT_OPERATION_RESET) {
        return true;
    }
    Msg_AppendFormatted(
        "@&!*@*@(msg.qev.plugin.vmiop.checkpoint.notSupported)Checkpoint operation not supported "
        "for PCI Plugin.");
    return false;
}

void ForbidCheckpoints() {
    // The notifier speaks for the whole machine, so just the first plug-in device adds it. That
    // works only while the new device isn't in `devices` yet, which is why PCIPlugin_Create calls
    // this before it enters the device.
    const bool isFirst = std::ranges::count(devices, nullptr) == kPCIPluginDevices;
    if (isFirst && !ConfigDB_GetBool(true, "qev.plugin.vmiop.checkpointAllowed")) {
        Log("VMIOP: Checkpoint operation is supported for PCI plugin, but disallowed for this "
            "virtual machine in its configuration.\n");
        Checkpoint_AddStunNotifier(PCIPluginCheckpointNotify);
    }
}

// ---- Power-on ----------------------------------------------------------------------------------

void DeviceIfReset(Device* base) {
    auto* const device = static_cast<PCIPluginDevice*>(base);
    Log("Device Interface (%s) resetting.\n", device->name.c_str());
    if (device->resetFn != nullptr) {
        device->resetFn(device->context);
    }
}

void DeviceIfPowerOff(Device* base) {
    auto* const device = static_cast<PCIPluginDevice*>(base);
    Log("Device Interface (%s) powering off.\n", device->name.c_str());
    // Comes before the plug-in's own power-off, after which it may have freed what its displays
    // use.
    GiveUpDisplays(device);
    if (device->powerOffFn != nullptr) {
        device->powerOffFn(device->context, device->adapter);
    }
    // Cleared before the device is taken down, so that neither a late access to its registers nor
    // a panic finds it here.
    devices[device->adapter] = nullptr;
    Device_DefaultPowerOff(device);
}

void PostPowerOn(Device* base) {
    auto* const device = static_cast<PCIPluginDevice*>(base);
    // The mirror is off by default, and there is nothing to show unless the plug-in has set its
    // display callback.
    if (device->hasDisplays && ConfigDB_GetBool(false, "qev.plugin.vncMirror")) {
        PCIPluginDisplayEnable(device, true);
    }
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = DeviceIfPowerOff,
    .postPowerOn = PostPowerOn,
    .reset = DeviceIfReset,
};

std::unique_ptr<PCIPluginDevice> DeviceIfAlloc(const std::string& name, uint32_t adapter) {
    auto device = std::make_unique<PCIPluginDevice>(name, adapter, &kDeviceOps);
    for (PCIPluginRegionDesc& desc : device->block->regions) {
        // Just kPCIPluginNone means free. A descriptor left at 0 would look taken to TakeDesc.
        desc.slot = kPCIPluginNone;
    }
    device->block->adapter = adapter;
    // The lock's storage is in the shared block, and its rank comes from the adapter: adapter 3
    // gets 1013.
    device->lock = MX_CreateBoundRecLock(&device->block->lock, kFirstLockRank + adapter);
    PhysMem_RegisterDeviceLock(device->lock, true);
    device->checkpointOps = &kCheckpointOps;
    return device;
}

bool Attach(PCIPluginDevice* device, MsgList* messages) {
    constexpr const char* kLibrary = "libqev-vmiop.so";
    constexpr const char* kEntry = "VMIOP_InitModule";
    const char* const name = device->name.c_str();
    // The loader gets FindTable, through which the plug-in asks for the tables by their ids. The
    // device keeps the library, so the code behind its callbacks stays loaded while the device
    // exists.
    device->library = PluginLdr_LoadShared(kLibrary, kEntry, FindTable, messages);
    if (device->library == nullptr) {
        Log("VMIOP: Failed to load %s:%s\n", kLibrary, kEntry);
        return false;
    }
    Log("VMIOP: Loaded plugin %s:%s\n", kLibrary, kEntry);
    const auto* const plugin = static_cast<const PCIPluginVmiop*>(
        PluginLdr_GetInterface(device->library.get(), PCI_PLUGIN_VMIOP_ID));
    if (plugin == nullptr) {
        Log("VMIOP: plugin %s does not implement %s\n", kLibrary, PCI_PLUGIN_VMIOP_ID);
        return false;
    }
    // The library has been loaded and checked by now, but its attach isn't called: the device
    // exists without the plug-in knowing of it.
    if (ConfigDB_GetBool(false, "%s.mockup", name)) {
        Warning("MOCKUP device %s.\n", name);
        return true;
    }
    const std::optional<std::string> vgpu = ConfigDB_GetString(nullptr, "%s.vgpu", name);
    // Here the plug-in calls back into the tables to set its callbacks and create its functions
    // and regions. The strings belong to this call, so it must copy what it wants to keep; without
    // a configured vGPU it gets null.
    return plugin->attach(name, device, vgpu ? vgpu->c_str() : nullptr, messages);
}

}  // namespace

USER_CALL(USERCALL_PCI_PLUGIN, UserCallVMLock::Held, DeviceIfMMIOAccess);

bool PCIPlugin_Create(const std::string& name, int adapter, Device** created) {
    if (!ConfigDB_GetBool(false, "qev.plugin.vmiop.enable")) {
        Log("VMIOP: not enabled\n");
        return false;
    }
    std::unique_ptr<PCIPluginDevice> device = DeviceIfAlloc(name, static_cast<uint32_t>(adapter));
    MsgList messages;
    if (!Attach(device.get(), &messages)) {
        // Has to happen before the device is destroyed on return, since the displays' owner is
        // this very object.
        GiveUpDisplays(device.get());
        if (!ConfigDB_GetBool(true, "%s.closeOnError", name.c_str())) {
            (void)device->library.release();  // stays loaded, for whoever looks into the failure
        }
        // What the loader and the plug-in have gathered is shown to the user and also written to
        // the log.
        Msg_AppendMsgList(messages);
        MsgList_Log(messages);
        return false;
    }
    ForbidCheckpoints();
    // Entered only now, so that an access to registers or a panic during Attach doesn't meet a
    // device that may yet be refused.
    devices[device->adapter] = device.get();
    *created = device.release();
    Device_Register(*created);
    // Comes after Device_Register because the list for clients is made by looking up registered
    // devices; published earlier, it would lack this one.
    PCIPassthru_Publish();
    return true;
}

// Takes no device's lock, so it doesn't wait for a thread that holds one. Adapters without a
// device or without a panic callback are passed over.
void PCIPlugin_PanicAll() {
    for (const PCIPluginDevice* const device : devices) {
        if (device != nullptr && device->panicFn != nullptr) {
            device->panicFn(device->context);
        }
    }
}
