// The xHCI controller as a part of the machine: its PCI function, settings, life and checkpoint.
//
//     usb_xhci.numPorts            8, or 4 before hardware version 11
//     mouse.vusb.enable            TRUE: the pointer is connected
//     mouse.vusb.useBoundingBox    TRUE: positions go over all screens; FALSE: over the primary one
#include <algorithm>
#include <cstring>

#include "devices/usb/usbTablet.h"
#include "devices/usb/xhciInt.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/devicePowerOn.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/memory/physMemHandle.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kLockRank = 640;
constexpr SharedPerVM<MXRecLock> kSharedLock{"xhciLock"};

constexpr uint16_t kDeviceId = 0x0840;
// Class 0x0C is a serial bus, 0x03 under it USB and 0x30 xHCI. InitConfigSpace shifts this up by 8
// to 0x0C033000, which leaves revision 0 in the low byte.
constexpr uint32_t kClassXHCI = 0x0C0330;
constexpr uint16_t kPowerCapabilities = 0x0003;  // version 3, without events
// The xHCI standard puts the serial bus release number here, outside the common PCI header; 0x30
// reads as 3.0.
constexpr uint32_t kReleaseOffset = 0x60;
constexpr uint32_t kUSB3 = 0x30;
// These must overlap neither each other nor the byte at 0x60. Power management takes 8 bytes, 0x40
// to 0x47, and MSI needs at most 24, which end at 0x5F.
constexpr PCICapabilityPlace kCapabilities[] = {
    {PCIDeviceCap::Power, 0x40}, {PCIDeviceCap::MSI, 0x48}, {PCIDeviceCap::Express, 0x80}};

constexpr uint32_t kMinPorts = 2;  // one of each kind

// The cast is unchecked. It holds because the operations that use it are installed by
// XHCIController's own constructor.
XHCIController* ControllerOf(Device* device) { return static_cast<XHCIController*>(device); }
XHCIController* ControllerOf(const PCIDevice* pci) { return ControllerOf(pci->owner); }

// ---- PCI ---------------------------------------------------------------------------------------

constexpr PCIDeviceOps kPCIOps = {
    .commandChanged =
        [](PCIDevice* pci, uint16_t) {
            // Bus mastering is part of IsRunning, so a change of the PCI command register can let
            // waiting work go ahead. During a restore that has to wait; Sync calls XHCIRun
            // afterwards.
            if (!Checkpoint_IsRestoring()) {
                XHCIRun(ControllerOf(pci));
            }
        },
    .access =
        [](PCIDevice* pci, const PCIWindow&, uint64_t offset, bool isWrite, uint32_t size,
           void* buffer) { XHCIAccessRegister(ControllerOf(pci), offset, isWrite, size, buffer); },
    .interruptsChanged = [](PCIDevice* pci) { XHCIUpdateInterrupt(ControllerOf(pci)); },
    .reset = [](PCIDevice* pci) { XHCIReset(ControllerOf(pci)); },
};

void InitConfigSpace(PCIDevice* pci) {
    pci->header = {.vendorId = kPCIVendorSystem,
                   .deviceId = kDeviceId,
                   .classRevision = kClassXHCI << 8,
                   .subsystemVendorId = kPCIVendorSystem,
                   .subsystemId = kDeviceId,
                   .interruptLine = UINT8_MAX,
                   .interruptPin = 1};
    PCIDevice_InitCapabilities(pci, {.power = kPowerCapabilities});
    if (HWVersionQEV_ConfigGetBool("usb.supportsFLR")) {
        pci->express.deviceCapabilities |= kPCIeDeviceFLRCapable;
    }
}

// ---- Checkpoint --------------------------------------------------------------------------------

void MoveRing(const CheckpointItems& item, const std::string& name, XHCIRing* ring) {
    item(name + ".address", &ring->address);
    item(name + ".cycle", &ring->cycle);
}

// The prefix tells a slot's two endpoints apart and the index tells the slots apart:
// "reports.cycle" at index 2 belongs to the slot that the guest calls 3.
void MoveEndpoint(CheckpointState* state, const std::string& name, int slot,
                  XHCIEndpoint* endpoint) {
    const CheckpointItems item(state, slot);
    item(name + ".state", &endpoint->state);
    item.Each(name + ".settings", endpoint->settings);
    item(name + ".lengths", &endpoint->lengths);
    MoveRing(item, name, &endpoint->ring);
    item(name + ".rung", &endpoint->isRung);
}

// Both event places use the same item names, so the index alone separates them: 0 is the next
// event's, 1 the saved one's.
void MoveEventPlace(CheckpointState* state, int index, XHCIEventPlace* place) {
    const CheckpointItems item(state, index);
    item("event.segment", &place->segment);
    item("event.index", &place->index);
    item("event.cycle", &place->cycle);
}

void MoveRegisters(CheckpointState* state, XHCIController* c) {
    const CheckpointItems item(state);
    item("command", &c->command);
    item("status", &c->status);
    item("notifications", &c->notifications);
    item("maxSlots", &c->maxSlots);
    item("contextTable", &c->contextTable);
    // Only the ports in use are moved, say 8 of the 15 in the array. Their number is not an item
    // here; it comes from the settings in Create.
    item.Each("port", std::span(c->ports).first(c->numPorts));
    item("changedPorts", &c->changedPorts);
    MoveRing(item, "commands", &c->commands);
    item("commandsRun", &c->commandsRun);
    item("commandsStopped", &c->commandsStopped);
    item("interrupterFlags", &c->interrupterFlags);
    item("moderation", &c->moderation);
    item("numSegments", &c->numSegments);
    item("segmentTable", &c->segmentTable);
    for (int i = 0; XHCIEventSegment & segment : c->segments) {
        const CheckpointItems ofSegment(state, i++);
        ofSegment("segment.base", &segment.base);
        ofSegment("segment.size", &segment.size);
    }
    item("eventsRead", &c->eventsRead);
    item("hasNewEvents", &c->hasNewEvents);
}

void MoveSlots(CheckpointState* state, XHCIController* c) {
    for (int i = 0; XHCISlot & slot : c->slots) {
        const CheckpointItems item(state, i);
        item("slot.enabled", &slot.isEnabled);
        item("slot.state", &slot.state);
        item.Each("slot.settings", slot.settings);
        item("slot.output", &slot.output);
        MoveEndpoint(state, "control", i, &slot.control);
        MoveEndpoint(state, "reports", i, &slot.reports);
        i++;
    }
}

// The last report goes along because Sync hands it to the tablet after a restore.
void MovePointer(CheckpointState* state, XHCIController* c) {
    const CheckpointItems item(state);
    item("pointer.slot", &c->pointerSlot);
    item("pointer.configuration", &c->pointer.configuration);
    item("pointer.buttons", &c->pointer.last.buttons);
    item("pointer.x", &c->pointer.last.x);
    item("pointer.y", &c->pointer.last.y);
}

// The segment is tested first because it then indexes the array. With a size of 256, index 255
// passes and 256 does not. Segment 0 with index 0 passes even at size 0, the state before the
// guest has set up an event ring.
bool IsPossible(const XHCIController& c, const XHCIEventPlace& place) {
    const uint32_t segment = place.segment;
    return segment < kXHCIEventSegments &&
           (place.index < c.segments[segment].size || (place.index == 0 && segment == 0));
}

// The guest could have brought about what is left here, whatever the file said.
bool IsPossible(const XHCIController& c) {
    // Slot numbers run from 1 to 8 and are used as slots[slot - 1], with 0 for none, so 8 is the
    // highest pointerSlot allowed. The second event segment may have a size only if the first has
    // one. States are compared with the last value of their enum, as a file can hold any number.
    return std::ranges::all_of(c.segments,
                               [](const XHCIEventSegment& s) { return s.size <= UINT16_MAX; }) &&
           (c.segments[0].size != 0 || c.segments[1].size == 0) && IsPossible(c, c.nextEvent) &&
           (!c.savedEvent || c.savedEvent->segment < kXHCIEventSegments) &&
           c.pointerSlot <= kXHCISlots && c.pointer.configuration <= 1 &&
           std::ranges::all_of(c.slots, [](const XHCISlot& slot) {
               return slot.state <= XHCISlotState::Configured &&
                      slot.control.state <= XHCIEndpointState::Error &&
                      slot.reports.state <= XHCIEndpointState::Error;
           });
}

int32_t MoveState(CheckpointState* state, void* data) {
    XHCIController* const c = ControllerOf(static_cast<Device*>(data));
    if (Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // the controller is new to the machine
    }
    MoveRegisters(state, c);
    MoveEventPlace(state, 0, &c->nextEvent);
    // The optional is moved as a flag and a place. The place is moved even when there is none,
    // with default values, and the flag alone decides whether it counts afterwards.
    bool hasSaved = c->savedEvent.has_value();
    CheckpointItems{state}("savedEvent", &hasSaved);
    XHCIEventPlace saved = c->savedEvent.value_or(XHCIEventPlace{});
    MoveEventPlace(state, 1, &saved);
    c->savedEvent = hasSaved ? std::optional(saved) : std::nullopt;
    MoveSlots(state, c);
    MovePointer(state, c);
    // The values are already in the controller here, so refusing them takes a reset as well.
    // Otherwise a pointerSlot of 200, for one, would stay behind and index far past the eight
    // slots.
    if (!IsPossible(*c)) {
        Log("XHCI: The checkpoint's state of the controller is impossible.\n");
        XHCIReset(c);
        return CHECKPOINT_FAILED;
    }
    if (!PCIDevice_Checkpoint(state, &c->pci)) {
        return CHECKPOINT_FAILED;
    }
    PCIDevice_CheckpointSources(state, &c->pci);
    return CHECKPOINT_DONE;
}

// The MKS thread runs on while the machine is paused.
int32_t Sync(CheckpointState*, void* data) {
    XHCIController* const c = ControllerOf(static_cast<Device*>(data));
    const CheckpointMode mode = Checkpoint_GetMode();
    c->isPaused = mode == CHECKPOINT_MODE_STUNNING;
    // Picks up what had to wait during a pause or a restore.
    if (!c->isPaused) {
        XHCIRun(c);
    }
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        USBTablet_GoOnFrom(c->pointer.last);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = MoveState, .sync = Sync};

// ---- Life --------------------------------------------------------------------------------------

void PowerOff(Device* device) {
    // Work on the controller is done under its lock, so holding it here keeps the tablet from
    // being detached in the middle of a report. The tablet lets go of the controller before the
    // PCI function is unregistered.
    XHCIController* const c = ControllerOf(device);
    Device_Lock(c);
    USBTablet_SetController(nullptr);
    USBTablet_SetListening(false);
    PCIDevice_Unregister(&c->pci);
    Device_Unlock(c);
    Device_DefaultPowerOff(c);
}

// The guest's registers, slots and rings go back to their defaults and the configuration space is
// filled in anew. Port count, version and hasPointer lie outside XHCIState and keep what Create
// gave them.
void Reset(Device* device) {
    XHCIController* const c = ControllerOf(device);
    XHCIReset(c);
    InitConfigSpace(&c->pci);
    PCIDevice_Reset(&c->pci);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};

// Until release() the unique_ptr owns the controller, so a failed registration destroys it. The
// tablet is told of it only after that point, and so is never left with a pointer to a controller
// that was dropped.
bool Create(const std::string& name, int, Device** device) {
    auto c = std::make_unique<XHCIController>(name);
    c->lock = MX_CreateBoundRecLock(kSharedLock.Get(), kLockRank);
    PhysMem_RegisterDeviceLock(c->lock, true);
    const int32_t defaultPorts = HWVersionQEV_ConfigGetBool("usb_xhci.default8RootPorts") ? 8 : 4;
    // The upper bound keeps numPorts within the ports array. The value is clamped as unsigned: 0
    // becomes 2, 20 becomes 15, and -1 turns into a huge number and so also becomes 15.
    c->numPorts = std::clamp<uint32_t>(ConfigDB_GetInt32(defaultPorts, "usb_xhci.numPorts"),
                                       kMinPorts, kXHCIMaxPorts);
    // The version is in BCD: 0x0100 is 1.0 and 0x0096 is 0.96.
    c->version = HWVersionQEV_ConfigGetBool("usb_xhci.defaultVersion0100") ? 0x0100 : 0x0096;
    c->hasPointer = GuestOS_ConfigGetBool("mouse.vusb.enable");
    c->pci.windows = {{.bar = 0, .type = kPCIBarMemory64, .size = kXHCIWindowSize}};
    c->pci.fixed = {kReleaseOffset, kUSB3};
    InitConfigSpace(&c->pci);
    // Registration also gets the requester, the identity under which transfers later write to
    // guest memory.
    if (!PCIDevice_Register(&c->pci, PCIPlace::Express(), &c->requester)) {
        return false;
    }
    XHCIReset(c.get());
    USBTablet_SetController(c.get());
    *device = c.release();
    Device_Register(*device);
    return true;
}

// The pointer is there whether the machine's file lists it or not.
bool CreateChild(const std::string& name, int, Device*, Device**) {
    // No device is made for any entry and the last argument stays untouched. Types other than
    // these two are reported as left out, yet the result is still true, so they don't count as a
    // failure.
    const std::string type = DevicesGetSetting(nullptr, "mouse", "%s.deviceType", name.c_str());
    if (type != "mouse" && type != "hid") {
        Devices_ReportLeftOut(name, type.c_str());
    }
    return true;
}

}  // namespace

// The interrupt array is declared before pci in the class, so it is already initialized when pci's
// constructor receives it. Keep that order.
XHCIController::XHCIController(const std::string& deviceName)
    : Device(deviceName, &kDeviceOps), pci(this, kPCIOps, kCapabilities, interrupt) {
    checkpointOps = &kCheckpointOps;
}

ADAPTER_CLASS_FUNCTIONS(usb_xhci, nullptr, Create, CreateChild);
