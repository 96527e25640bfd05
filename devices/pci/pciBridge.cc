// What both kinds of bridge share comes first, then the conventional bridge, then the root port.
#include "devices/pci/pciBridge.h"

#include <memory>
#include <string>

#include "devices/chipset/chipset.h"
#include "devices/pci/pciCap.h"
#include "devices/pci/pciInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "vmcore/intr/intrSource.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint16_t kConventionalId = 0x0790;
constexpr uint16_t kRootPortId = 0x07A0;
// The low byte is the revision and the upper three are the class code. 0x060400 and 0x060401
// differ only in the interface byte, which tells the guest whether the bridge also claims
// addresses outside its windows.
constexpr uint32_t kClassPositiveDecode = 0x06040001;
constexpr uint32_t kClassSubtractiveDecode = 0x06040102;

// Offsets of the capabilities. The conventional bridge has only the first.
constexpr uint8_t kSubsystemCap = 0x40;
constexpr uint8_t kPMCap = 0x48;
constexpr uint8_t kExpressCap = 0x50;
constexpr uint8_t kMSICap = 0x8C;
// End of the MSI capability. On a root port, offsets from 0x48 up to here belong to the capability
// structures and all others to the header image.
constexpr uint8_t kCapsEnd = 0xA4;

// A write replaces the whole command register with these bits, so others that the guest sets, such
// as interrupt disable, read back as 0.
constexpr uint16_t kCommandWritable = kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster;
// The BAR decodes in steps of 4 KB: the low 12 bits ignore what the guest writes, which is how it
// finds the size when it writes all ones.
constexpr uint32_t kBarAddressMask = 0xFFFFF000;
constexpr uint16_t kWindow64Bit = 0x1;
// The low four bits of a window register tell its address width. They are read-only to the guest,
// and PCIBridge_WriteWindow keeps them.
constexpr uint16_t kWindowWidthMask = 0xF;
constexpr uint8_t kNoInterruptLine = 0xFF;

// The bridge control register.
constexpr uint16_t kControlLegacyDecoding = 0x001C;  // ISA, VGA, and VGA with 16 bits
constexpr uint16_t kControlSecondaryReset = 0x0040;
// Bits outside these masks are stored as 0 by WriteControl. The conventional bridge drops bit 10
// and everything above bit 11; the root port keeps only bits 0 to 4 and 6.
constexpr uint16_t kConventionalControlWritable = 0x0BFF;
constexpr uint16_t kRootPortControlWritable = 0x005F;

// Devices 0 to 30 may be given out, but not 31.
constexpr uint32_t kConventionalSlots = 0x7FFFFFFF;
// A PCI Express link has a single device at its far end, so only device 0 may be given out.
constexpr uint32_t kRootPortSlots = 0x1;
constexpr uint32_t kIndicesPerFunction = 32;  // between the buses of one device's root ports

// ---- Both kinds --------------------------------------------------------------------------------

struct BridgeImage {
    // The members lie at their register offsets, because reads are answered straight from the
    // image by offset. Moving one changes what the guest sees.
    PCIBridgeHeader header;
    uint8_t subsystemCapId;
    uint8_t subsystemCapNext;
    uint16_t reserved;
    uint16_t subsystemVendorId;
    uint16_t subsystemId;
};
// The image must end exactly where the root port's first own capability begins, as
// PCIeRootPortConfigAccess splits the offsets there.
static_assert(offsetof(BridgeImage, subsystemCapId) == kSubsystemCap &&
              sizeof(BridgeImage) == kPMCap);

// State of either kind of bridge. It is the device and also the context of the configuration
// handler and the hot-plug callback, so its address must stay the same from registration to
// power-off.
struct Bridge : Device {
    Bridge(std::string deviceName, const DeviceOps* deviceOps, uint16_t id)
        : Device(std::move(deviceName), deviceOps),
          image{.header = {.vendorId = kPCIVendorSystem,
                           .deviceId = id,
                           .status = kPCIStatusCapabilities,
                           .classRevision = kClassPositiveDecode,
                           .headerType = kPCIHeaderTypeBridge,
                           .prefetchBase = kWindow64Bit,
                           .prefetchLimit = kWindow64Bit,
                           .capabilities = kSubsystemCap,
                           .interruptLine = kNoInterruptLine},
                .subsystemCapId = PCI_CAP_BRIDGE_SUBSYSTEM,
                .subsystemVendorId = kPCIVendorSystem,
                .subsystemId = id} {
        // Must be set before the function is registered, since registration takes over the owner's
        // lock. It is also the PCI lock, so calls from here into the PCI module take a lock that
        // may already be held, which a recursive lock allows.
        lock = Device_GetDefaultLock();
    }

    BridgeImage image;
    PCIFunction* function = nullptr;
    // Created after the function, as the bus needs its bridge. The module keeps the bus until the
    // machine ends, so the bridge only refers to it.
    PCIBus* bus = nullptr;
    // The slots of the secondary bus that the guest knows of, when it comes from a checkpoint.
    uint32_t knownDevices = UINT32_MAX;
    bool changed = false;  // since the last save
};

// The pointer must have been a Device* when it became a void*. The configuration handlers and
// hot-plug callbacks get the derived pointer instead and cast straight back to it.
Bridge* BridgeOf(void* device) { return static_cast<Bridge*>(static_cast<Device*>(device)); }

// Takes the whole dword of the interrupt register, whose upper half is bridge control.
void WriteControl(Bridge* bridge, uint32_t dword, uint16_t writable) {
    const auto control = static_cast<uint16_t>(dword >> 16 & writable);
    // Only a change of the reset bit from 0 to 1 resets the bus. With an old control of 0, a dword
    // of 0x00400000 gives 0x0040 and a reset; writing it again finds the bit already set and does
    // nothing. The old value is therefore replaced only afterwards.
    if ((control & ~bridge->image.header.bridgeControl & kControlSecondaryReset) != 0) {
        PCIBridge_ResetSecondaryBus(bridge->bus);
    }
    bridge->image.header.bridgeControl = control;
}

// Handles the registers that act alike on both kinds of bridge; each caller adds its own
// afterwards. `value` is a full dword, and read-only parts of it are dropped.
void WriteHeader(Bridge* bridge, uint32_t offset, uint32_t value) {
    PCIBridgeHeader& header = bridge->image.header;
    switch (offset) {
        case PCI_REG_COMMAND:
            // The upper half of the dword is the status register, which a write leaves as it is.
            header.command = value & kCommandWritable;
            break;
        case PCI_REG_CACHE_LINE:
            header.cacheLineSize = static_cast<uint8_t>(value);
            break;
        case PCI_REG_BUS_NUMBERS:
            // A value of 0x00050302 makes the primary bus 2, the secondary 3 and the subordinate
            // 5. The top byte, the secondary latency timer, is left to the conventional bridge.
            header.primaryBus = static_cast<uint8_t>(value);
            header.secondaryBus = static_cast<uint8_t>(value >> 8);
            header.subordinateBus = static_cast<uint8_t>(value >> 16);
            // The header field alone routes nothing: the PCI module finds the bus by the number it
            // is told here.
            PCI_SetBusNumber(bridge->bus, header.secondaryBus);
            break;
        case PCI_REG_PREFETCH_BASE_HIGH:
            header.prefetchBaseHigh = value;
            break;
        case PCI_REG_PREFETCH_LIMIT_HIGH:
            header.prefetchLimitHigh = value;
            break;
        default:
            // Offsets that aren't windows fall through this call without effect.
            PCIBridge_WriteWindow(&header, offset, value);
    }
}

// Bit d is set when device d has a slot record, whether or not a function is in it. Devices 0 and
// 3 give 0x9.
uint32_t PresentDevices(const PCIBus& bus) {
    uint32_t mask = 0;
    for (uint32_t device = 0; device < kPCIDevicesPerBus; device++) {
        mask |= uint32_t{bus.slots[device] != nullptr} << device;
    }
    return mask;
}

// Devices that have been added while the machine was saved are hot-added now.
void PCIBridgeLatePowerOn(Device* device) {
    const Bridge* const bridge = BridgeOf(device);
    const PCIBus& bus = *bridge->bus;
    // With 0xB present and 0x3 known, 0x8 remains and device 3 is announced. After a power-on
    // without a checkpoint, `knownDevices` is all ones, so nothing counts as added.
    const uint32_t added = PresentDevices(bus) & ~bridge->knownDevices;
    for (uint32_t number = 0; number < kPCIDevicesPerBus; number++) {
        if ((added >> number & 1) != 0) {
            bus.notify(bus.notifyData, number, true, true);
        }
    }
}

// Returns whether it saves.
bool CheckpointBridge(CheckpointState* state, Bridge* bridge) {
    const bool saving = Checkpoint_IsSaving();
    PCIBridgeHeader& header = bridge->image.header;
    if (saving) {
        // Cleared as the save begins; any later configuration access or hot-plug call sets it
        // again.
        bridge->changed = false;
    } else {
        header.classRevision = kClassPositiveDecode;  // of checkpoints without the item
    }
    Checkpoint_Uint16(state, "pci.bridge.commandReg", &header.command);
    Checkpoint_Uint16(state, "pci.bridge.statusReg", &header.status);
    Checkpoint_Uint32(state, "pci.bridge.classCode", &header.classRevision);
    Checkpoint_Uint8(state, "pci.bridge.cacheLineSize", &header.cacheLineSize);
    Checkpoint_Uint8(state, "pci.bridge.latencyTimer", &header.latencyTimer);
    Checkpoint_Uint8(state, "pci.bridge.busNum", &header.primaryBus);
    Checkpoint_Uint8(state, "pci.bridge.busNum2", &header.secondaryBus);
    Checkpoint_Uint8(state, "pci.bridge.subBusNum", &header.subordinateBus);
    Checkpoint_Uint8(state, "pci.bridge.latencyTimer2", &header.secondaryLatencyTimer);
    Checkpoint_Uint8(state, "pci.bridge.ioBase", &header.ioBase);
    Checkpoint_Uint8(state, "pci.bridge.ioLimit", &header.ioLimit);
    Checkpoint_Uint16(state, "pci.bridge.statusReg2", &header.secondaryStatus);
    Checkpoint_Uint16(state, "pci.bridge.memBase", &header.memoryBase);
    Checkpoint_Uint16(state, "pci.bridge.memLimit", &header.memoryLimit);
    Checkpoint_Uint16(state, "pci.bridge.prefetchMemBase", &header.prefetchBase);
    Checkpoint_Uint16(state, "pci.bridge.prefetchMemLimit", &header.prefetchLimit);
    Checkpoint_Uint32(state, "pci.bridge.prefetchBaseHi32", &header.prefetchBaseHigh);
    Checkpoint_Uint32(state, "pci.bridge.prefetchLimitHi32", &header.prefetchLimitHigh);
    Checkpoint_Uint8(state, "pci.bridge.intrLine", &header.interruptLine);
    Checkpoint_Uint16(state, "pci.bridge.bridgeCtrl", &header.bridgeControl);
    Checkpoint_Uint32(state, "pci.bridge.bar10", &header.bars[0]);
    Checkpoint_Uint32(state, "pci.bridge.bar14", &header.bars[1]);
    if (!saving) {
        // Restoring the header doesn't tell the PCI module, so the bus would stay out of the
        // guest's reach without this call.
        PCI_SetBusNumber(bridge->bus, header.secondaryBus);
    }
    // When restoring, all ones is the default for a checkpoint without the item: every device
    // counts as known and PCIBridgeLatePowerOn adds none.
    bridge->knownDevices = saving ? PresentDevices(*bridge->bus) : UINT32_MAX;
    Checkpoint_Uint32(state, "pci.bridge.devsPresent", &bridge->knownDevices);
    return saving;
}

bool PCIBridgeNeedsSave(void* data) { return BridgeOf(data)->changed; }

// The root bus has number 0, so the guest can't reach this one any more.
void DetachBus(const Bridge& bridge) {
    PCI_SetBusNumber(bridge.bus, 0);
    // The bus outlasts the bridge, so it must not keep a callback whose data is the bridge.
    PCI_SetHotPlugCallback(bridge.bus, nullptr, nullptr);
}

// ---- The conventional bridge -------------------------------------------------------------------

void PCIBridgeConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    auto* const bridge = static_cast<Bridge*>(context);
    PCIBridgeHeader& header = bridge->image.header;
    const uint32_t offset = PCI_DwordOffset(address);
    // Reads set this as well, so one access of either kind is enough to have the bridge saved.
    bridge->changed = true;
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(bridge->image, offset);
        return;
    }
    // The shared registers come first. The branches below add the parts that only the conventional
    // bridge has, such as the upper bytes of dwords that WriteHeader has already handled in part.
    WriteHeader(bridge, offset, *value);
    // The type bits in BAR 0 double as the sign that the bridge has a BAR at all. Without them,
    // writes to both BARs are ignored and the guest reads back what was there.
    const bool hasBar = (header.bars[0] & kPCIBarMemory64) != 0;
    if (offset == PCI_REG_CACHE_LINE) {
        header.latencyTimer = static_cast<uint8_t>(*value >> 8);
    } else if (offset == PCI_REG_BAR0 && hasBar) {
        // The type bits must be put back on every write, or the next access would take the BAR for
        // absent.
        header.bars[0] = (*value & kBarAddressMask) | kPCIBarMemory64;
    } else if (offset == PCI_REG_BAR1 && hasBar) {
        // The upper half of the 64-bit address has no fixed bits.
        header.bars[1] = *value;
    } else if (offset == PCI_REG_BUS_NUMBERS) {
        header.secondaryLatencyTimer = static_cast<uint8_t>(*value >> 24);
    } else if (offset == PCI_REG_INTERRUPT) {
        WriteControl(bridge, *value, kConventionalControlWritable);
    }
}

// Events go on to the chipset under the firmware's number for the bridge. Slots that are merely
// made or freed need nothing here, as PresentDevices reads the slot records themselves when the
// bridge is saved.
bool PCIBridge_BridgeCB(void* data, uint32_t device, bool present, bool isEvent) {
    auto* const bridge = static_cast<Bridge*>(data);
    if (isEvent) {
        const RecLockScope scope(bridge->lock);
        bridge->changed = true;
        Chipset_PCIHotPlugNotify(PCI_GetBridgeId(bridge->bus), device, present);
    }
    return true;
}

int32_t CheckpointConventional(CheckpointState* state, void* data) {
    if (CheckpointBridge(state, BridgeOf(data))) {
        // Older versions look for the interrupt of a hot-plug controller.
        uint8_t pending = 0;
        uint32_t level = 0;
        Checkpoint_Uint8(state, "pci.shpc.intrPending", &pending);
        Checkpoint_Uint32(state, "pci.shpc.intrLevel", &level);
    }
    return CHECKPOINT_DONE;
}

// The bus is detached first, while the bridge still exists. Unlike a root port, the bridge has its
// slot to itself and gives it up with the function.
void PCIBridgePowerOff(Device* device) {
    DetachBus(*BridgeOf(device));
    PCI_UnregisterDevice(device);
    Device_DefaultPowerOff(device);
}

// PCIBridge_GetSecondaryBus knows a bridge by the address of its operations table, so each kind
// needs to keep using its own one.
constexpr DeviceOps kConventionalOps = {
    .powerOff = PCIBridgePowerOff,
    .postPowerOn = PCIBridgeLatePowerOn,
};
constexpr CheckpointGroupOps kConventionalCheckpointOps = {
    .checkpoint = CheckpointConventional,
    .saveNeeded = PCIBridgeNeedsSave,
};

// On failure the half-built bridge is freed and `*device` is left alone. On success it is handed
// over through `*device` without moving, so the pointers given out during creation stay valid.
bool PCIBridge_Create(const std::string& name, int number, Device** device) {
    if (ConfigDB_GetBool(false, "%s.hotplug", name.c_str())) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.pci.shpc.notAvailable)PCI Standard Hot-Plug Controller is not supported "
            "by this product.  Please remove %s.hotplug from your virtual machine "
            "configuration.\n",
            name.c_str());
        return false;
    }
    auto bridge = std::make_unique<Bridge>(Str_AsprintfOrPanic("PCIBridge%u", number),
                                           &kConventionalOps, kConventionalId);
    bridge->checkpointOps = &kConventionalCheckpointOps;
    PCIBridgeHeader& header = bridge->image.header;
    // Both sides of the bridge report the same timing abilities; the primary side keeps its
    // capabilities bit besides.
    header.secondaryStatus = kPCIStatusFastBackToBack | kPCIStatusDevselMedium;
    header.status |= header.secondaryStatus;
    // Only bridge 0 may decode subtractively, and the guest's settings can turn that off.
    if (number == 0 && !GuestOS_ConfigGetBool("pciBridge0.positiveDecodeOnly")) {
        header.classRevision = kClassSubtractiveDecode;
    }
    if (!HWVersionQEV_ConfigGetBool("pciBridge.noMMIO")) {
        // Just the type bits, with address 0: this is what makes the configuration handler accept
        // BAR writes.
        header.bars[0] = kPCIBarMemory64;
    }
    // Registration demands a place for the interrupt line, but the bridge itself has no further
    // use for it.
    uint32_t line = kIntrNoLine;
    // This may already read through the handler to find the interrupt pin, so the header must be
    // filled in by now.
    bridge->function = PCI_RegisterDevice(PCIBridgeConfigAccess, bridge.get(), bridge.get(), &line,
                                          PCIHandle::None());
    if (bridge->function == nullptr) {
        return false;
    }
    // Bridge 0 has bus index 1, so the slot number of device 3 behind it is 1 << 5 | 3 = 35.
    bridge->bus =
        PCI_CreateBus(bridge->function, static_cast<uint32_t>(number) + 1, PCIBusKind::Bridge);
    PCI_SetHotPlugCallback(bridge->bus, PCIBridge_BridgeCB, bridge.get());
    PCI_SetSlotMask(bridge->bus, kConventionalSlots, PCISlotKind::Conventional);
    *device = bridge.release();
    Device_Register(*device);
    return true;
}

// ---- The root port -----------------------------------------------------------------------------

struct PCIeRootPort : Bridge {
    using Bridge::Bridge;

    PCIPMCapability pm = {};
    PCIeCapability express = {};
    PCIMSICapability msi = {};
    IntrSource interrupt = {};  // messages only
};

// The events that want an interrupt, each as its own bit.
uint32_t PCIeRootPortIntrState(const PCIeRootPort& port) {
    // In this register and the next, the lower half is control and the upper half status.
    const uint32_t slot = port.express.slotControlStatus;
    const uint32_t link = port.express.linkControlStatus;
    const auto when = [](uint32_t enable, uint32_t event) { return enable != 0 ? event : 0; };
    // The enable bits are moved up onto the status bits they belong to, so that a plain AND below
    // leaves the events that have both happened and been enabled. The link change has its enable
    // elsewhere and is added by hand.
    const uint32_t slotEnabled = (slot & kPCIeSlotEventEnables) << kPCIeSlotEventShift |
                                 when(slot & kPCIeSlotLinkChangedEnable, kPCIeSlotLinkChanged);
    const uint32_t linkEnabled =
        when(link & kPCIeLinkBandwidthInterrupt, kPCIeLinkBandwidthChanged) |
        when(link & kPCIeLinkAutonomousInterrupt, kPCIeLinkAutonomousChanged);
    const bool pme = (port.express.rootControlCapabilities & kPCIeRootPMEInterrupt) != 0 &&
                     (port.express.rootStatus & kPCIeRootPMEStatus) != 0;
    // Slot events also need the slot's general interrupt enable; link events and power management
    // have enables of their own. Events are status bits in the upper halves, which leaves bit 0
    // free for power management.
    return when(slot & kPCIeSlotInterruptEnable, slot & slotEnabled) | (link & linkEnabled) |
           uint32_t{pme};
}

// Each change of the events that leaves some sends one message.
void PCIeRootPortUpdateIntr(PCIeRootPort* port, uint32_t before) {
    // `before` must be the state from before the caller touched the registers. Taken later, it
    // would equal the new state and no message would be sent.
    port->changed = true;
    const uint32_t now = PCIeRootPortIntrState(*port);
    if (now != before) {
        // Raising and dropping the level at once makes each change an edge of its own. An event
        // that is still pending and happens again leaves the state as it was, and sends nothing
        // until the guest has cleared it.
        IntrSource_Set(&port->interrupt, now);
        IntrSource_Set(&port->interrupt, 0);
    }
}

void WriteRootPortHeader(PCIeRootPort* port, uint32_t offset, uint32_t value) {
    WriteHeader(port, offset, value);
    if (offset == PCI_REG_COMMAND) {  // a port that isn't a bus master sends no messages
        // WriteHeader has already stored the new command, so this sees the current bus master bit.
        PCI_MSICapApply(&port->msi, &port->interrupt, port->image.header.command);
    }
    if (offset != PCI_REG_INTERRUPT) {
        return;
    }
    // The other registers that the conventional bridge adds, its BARs and latency timers, stay
    // untouched on a root port.
    WriteControl(port, value, kRootPortControlWritable);
    if (const uint16_t control = port->image.header.bridgeControl;
        (control & kControlLegacyDecoding) != 0) {
        static uint32_t logged;
        LogThrottled(&logged, "%s: ISA/VGA decoding enabled (ctrl %04X)\n", port->name.c_str(),
                     control);
    }
}

// Splits the space by offset: the header image, then power management, Express and MSI, each
// handled by its capability's own code. Those take the index of a dword within the capability:
// offset 0x54 is Express dword 1.
void PCIeRootPortConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value,
                              void* context) {
    auto* const port = static_cast<PCIeRootPort*>(context);
    const uint32_t offset = PCI_DwordOffset(address);
    port->changed = true;
    if (offset < kPMCap || offset >= kCapsEnd) {
        if (PCI_IsWrite(flags)) {
            WriteRootPortHeader(port, offset, *value);
        } else {
            *value = PCI_ReadImage(port->image, offset);
        }
    } else if (offset < kExpressCap) {
        PCI_PMCapConfigAccess(&port->pm, (offset - kPMCap) / 4, flags, value);
    } else if (offset < kMSICap) {
        // A write can clear an event or enable one that is already pending, so the interrupt state
        // is compared around the access. A read that changes nothing sends nothing.
        const uint32_t before = PCIeRootPortIntrState(*port);
        PCI_PCIeCapConfigAccess(&port->express, port, (offset - kExpressCap) / 4, flags, value,
                                PCIePortType::RootPort, port->bus);
        PCIeRootPortUpdateIntr(port, before);
    } else {
        PCI_MSICapConfigAccess(&port->msi, &port->interrupt, port->image.header.command,
                               (offset - kMSICap) / 4, flags, value);
    }
}

// Brings the presence and link bits in line with `present` and records a change only where there
// was one, so calling it twice is harmless. It sends no interrupt; that is up to the caller.
void SetPresence(PCIeCapability* express, bool present) {
    if (((express->slotControlStatus & kPCIeSlotPresent) != 0) != present) {
        express->slotControlStatus ^= kPCIeSlotPresent;
        express->slotControlStatus |= kPCIeSlotPresenceChanged;
    }
    // Only a port that reports its link state to the guest shows the link going up or down.
    if ((express->linkCapabilities & kPCIeLinkReportsActive) != 0 &&
        ((express->linkControlStatus & kPCIeLinkActive) != 0) != present) {
        express->linkControlStatus ^= kPCIeLinkActive;
        express->slotControlStatus |= kPCIeSlotLinkChanged;
    }
}

// The firmware's ACPI code tells the guest, or else the slot's attention button does.
void SignalHotPlug(PCIeRootPort* port, bool present) {
    PCIeCapability& express = port->express;
    // For a removal the device stays present for now: the guest is only being asked. The presence
    // bit goes when the slot is freed, by way of PCIeRootPortHotPlugNotify without `isEvent`.
    if (present) {
        SetPresence(&express, true);
    }
    if (Chipset_PCIHotPlugReady()) {
        if (present) {
            // Clears the power-off control here, so the slot is powered before the firmware
            // announces the device.
            express.slotControlStatus &= ~kPCIeSlotPowerOff;
        }
        Chipset_PCIHotPlugNotify(PCI_GetBridgeId(port->bus), 0, present);
    } else if ((express.slotCapabilities & kPCIeSlotHasButton) != 0) {
        express.slotControlStatus |= kPCIeSlotButtonPressed;
    }
}

// Covers three cases: an event for the guest, a slot that was made, and a slot that was freed. The
// device number is ignored, since the bus gives out only device 0.
bool PCIeRootPortHotPlugNotify(void* data, uint32_t, bool present, bool isEvent) {
    auto* const port = static_cast<PCIeRootPort*>(data);
    const RecLockScope scope(port->lock);
    const uint32_t before = PCIeRootPortIntrState(*port);
    port->changed = true;
    if (isEvent) {
        SignalHotPlug(port, present);
        PCIeRootPortUpdateIntr(port, before);
    } else if (present) {
        // A new slot record shows as powered and occupied, but sends no message; telling the guest
        // is left to the event.
        port->express.slotControlStatus &= ~kPCIeSlotPowerOff;
        SetPresence(&port->express, true);
    } else if (PowerCycle_IsRunning()) {
        SetPresence(&port->express, false);
        PCIeRootPortUpdateIntr(port, before);
    }
    return true;
}

int32_t CheckpointRootPort(CheckpointState* state, void* data) {
    auto* const port = static_cast<PCIeRootPort*>(BridgeOf(data));
    const bool saving = CheckpointBridge(state, port);
    if (!PCI_MSICapCheckpoint(state, &port->msi)) {
        return CHECKPOINT_FAILED;
    }
    // When restoring, both values start at 0 for a checkpoint that lacks them.
    uint32_t level = saving ? port->interrupt.level : 0;
    uint8_t pending = saving && IntrSource_IsPending(&port->interrupt);
    // If the level is there, the pending flag must be, too. If the level is missing, that is a
    // failure only while saving; a checkpoint without it restores with no interrupt.
    if (Checkpoint_Uint32(state, "pci.bridge.intrLevel", &level)
            ? !Checkpoint_Uint8(state, "pci.bridge.intrPending", &pending)
            : saving) {
        return CHECKPOINT_FAILED;
    }
    if (!saving) {
        // The restored capability and command must reach the interrupt source before its level and
        // pending state are put back.
        PCI_MSICapApply(&port->msi, &port->interrupt, port->image.header.command);
        IntrSource_Restore(&port->interrupt, level, pending != 0);
    }
    return PCI_PMCapCheckpoint(state, &port->pm) && PCI_PCIeCapCheckpoint(state, &port->express)
               ? CHECKPOINT_DONE
               : CHECKPOINT_FAILED;
}

// The slot stays for the device's other functions.
void PCIeRootPortPowerOff(Device* device) {
    auto* const port = static_cast<PCIeRootPort*>(device);
    DetachBus(*port);
    // The interrupt source was set up with the function's handle, so it is detached before the
    // function goes.
    IntrSource_Detach(&port->interrupt);
    PCI_UnregisterFunction(port->function);
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kRootPortOps = {
    .powerOff = PCIeRootPortPowerOff,
    .postPowerOn = PCIBridgeLatePowerOn,
};
constexpr CheckpointGroupOps kRootPortCheckpointOps = {
    .checkpoint = CheckpointRootPort,
    .saveNeeded = PCIBridgeNeedsSave,
};

// Null on failure.
PCIeRootPort* CreateRootPortFunction(const std::string& adapterName, uint32_t bridgeNumber,
                                     PCISlot* slot, uint32_t number, bool multiFunction) {
    // Function 0 takes the bridge's usual name; function 2 of an adapter "pciBridge4" is called
    // "pciBridge4:2".
    auto port = std::make_unique<PCIeRootPort>(
        number == 0 ? Str_AsprintfOrPanic("PCIBridge%u", bridgeNumber)
                    : Str_AsprintfOrPanic("%s:%u", adapterName.c_str(), number),
        &kRootPortOps, kRootPortId);
    port->checkpointOps = &kRootPortCheckpointOps;
    if (multiFunction) {
        // Every function of the slot carries the bit, although a guest looks for it in function 0
        // to decide whether to probe the rest.
        port->image.header.headerType |= kPCIHeaderTypeMultiFunction;
    }
    // The chain runs 0x40, 0x48, 0x50, 0x8C. The offsets must match the split in
    // PCIeRootPortConfigAccess, or the guest would follow a pointer into another capability.
    port->image.subsystemCapNext = kPMCap;
    PCI_PMCapInit(&port->pm, 0);
    port->pm.next = kExpressCap;
    PCI_PCIeCapInit(&port->express, PCIePortType::RootPort);
    port->express.next = kMSICap;
    // Distinct for each port, as function numbers fit in the low three bits: bridge 4, function 2
    // gives 5 << 5 | 2 = 162.
    const uint32_t physicalSlot = (bridgeNumber + 1) << 5 | number;
    port->express.slotCapabilities |= physicalSlot << kPCIeSlotNumberShift;
    PCI_MSICapInit(&port->msi, kPCIMSI64Bit | kPCIMSIMaskable);

    uint32_t handle = 0;
    // Fills in `handle`, which the interrupt source needs next. On failure the port is freed on
    // return.
    port->function = PCI_RegisterFunction(slot, number, PCIeRootPortConfigAccess, port.get(),
                                          port.get(), PCIHandle::Dynamic(&handle));
    if (port->function == nullptr) {
        return nullptr;
    }
    IntrSource_Init(&port->interrupt, kIntrNoLine, handle);
    // Function 0 of bridge 4 gets bus index 5 and function 2 gets 5 + 64 = 69, so the functions of
    // one device don't collide with the neighbouring bridges.
    port->bus = PCI_CreateBus(port->function, bridgeNumber + 1 + kIndicesPerFunction * number,
                              PCIBusKind::RootPort);
    PCI_SetHotPlugCallback(port->bus, PCIeRootPortHotPlugNotify, port.get());
    PCI_SetSlotMask(port->bus, kRootPortSlots, PCISlotKind::Express);
    Device_Register(port.get());
    return port.release();
}

// Makes one device slot with one root port per function, each a Device with its own secondary bus.
// `*device` gets only the port at function 0.
bool PCIeRootPort_Create(const std::string& name, int bridgeNumber, Device** device) {
    const auto count = static_cast<uint32_t>(ConfigDB_GetInt32(1, "%s.functions", name.c_str()));
    // A negative setting becomes a huge unsigned number and fails the upper bound.
    if (count < 1 || count > kPCIFunctionsPerSlot) {
        Warning("PCIBridge: PCIe root port %s can have only 1-8 ports.\n", name.c_str());
        Msg_AppendFormatted(
            "@&!*@*@(msg.pciBridge.badFunctions)\"%s.functions\" must be between 1 and %u.\n",
            name.c_str(), kPCIFunctionsPerSlot);
        return false;
    }
    PCISlot* const slot = PCI_AllocSlot(name);
    if (slot == nullptr) {
        Warning("PCIBridge: Could not allocate PCI slot for %s.\n", name.c_str());
        return false;
    }
    for (uint32_t number = 0; number < count; number++) {
        if (CreateRootPortFunction(name, static_cast<uint32_t>(bridgeNumber), slot, number,
                                   count > 1) == nullptr) {
            return false;
        }
    }
    *device = slot->functions[0]->owner;
    return true;
}

}  // namespace

ADAPTER_TYPE_FUNCTIONS(pciBridge, pciBridge, PCIBridge_Create, nullptr);
ADAPTER_TYPE_FUNCTIONS(pciBridge, pcieRootPort, PCIeRootPort_Create, nullptr);

// Null for a device that isn't one of the two kinds of bridge here.
PCIBus* PCIBridge_GetSecondaryBus(const Device* device) {
    const bool isBridge = device->ops == &kConventionalOps || device->ops == &kRootPortOps;
    return isBridge ? static_cast<const Bridge*>(device)->bus : nullptr;
}

// Goes through everything below the bus. A bridge on it isn't reset itself, but the buses behind
// it are. The devices' resets are only requested here and happen later, while the machine is
// paused.
void PCIBridge_ResetSecondaryBus(const PCIBus* bus) {
    PCIForEachFunction(*bus, [](const PCIFunction* function) {
        Device* const owner = function->owner;
        if (const PCIBus* const below = PCIBridge_GetSecondaryBus(owner)) {
            PCIBridge_ResetSecondaryBus(below);
        } else if (owner->ops->reset != nullptr) {
            PCI_ResetDevice(owner);
        } else {
            Warning("%s: not resetting %s\n", "PCIBridge_ResetSecondaryBus", owner->name.c_str());
        }
    });
}

void PCIBridge_WriteWindow(PCIBridgeHeader* header, uint32_t offset, uint32_t value) {
    // The type of the field, 8 or 16 bits, cuts off the higher bits of the dword. For a prefetch
    // base and limit of 0x0001 each, the value 0xD010C000 gives 0xC001 and 0xD011: new addresses,
    // same width bits.
    const auto write = []<typename Limit>(Limit* limit, uint32_t bits) {
        *limit = static_cast<Limit>((*limit & kWindowWidthMask) | (bits & ~kWindowWidthMask));
    };
    if (offset == PCI_REG_IO_WINDOW) {
        write(&header->ioBase, value);
        // The upper half of this dword is the secondary status, which the cast to 8 bits drops.
        write(&header->ioLimit, value >> 8);
    } else if (offset == PCI_REG_MEMORY_WINDOW) {
        write(&header->memoryBase, value);
        write(&header->memoryLimit, value >> 16);
    } else if (offset == PCI_REG_PREFETCH_WINDOW) {
        write(&header->prefetchBase, value);
        write(&header->prefetchLimit, value >> 16);
    }
}

void PCI_SignalPME(const PCIFunction* function) {
    const PCIBus* bus = function->slot->bus;
    // Conventional bridges on the way are passed over. The walk ends at the bus of the nearest
    // root port, or at the root bus, where nobody is told.
    while (bus->bridge != nullptr && bus->kind != PCIBusKind::RootPort) {
        bus = bus->bridge->slot->bus;
    }
    if (bus->bridge == nullptr) {
        return;
    }
    // The cast holds because CreateRootPortFunction makes the buses of this kind with a
    // PCIeRootPort as the owner of their bridge.
    auto* const port = static_cast<PCIeRootPort*>(bus->bridge->owner);
    const RecLockScope scope(port->lock);
    const uint32_t before = PCIeRootPortIntrState(*port);
    // The low half names the function that asked: bus 3, device 0, function 1 is 0x0301. The
    // assignment replaces whatever requester was recorded before.
    port->express.rootStatus = kPCIeRootPMEStatus | PCI_GetBdf(function);
    PCIeRootPortUpdateIntr(port, before);
}
