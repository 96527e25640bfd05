#include "devices/chipset/piix4Bridge.h"

#include <algorithm>
#include <cstring>

#include "devices/chipset/chipset.h"
#include "devices/chipset/piix4PM.h"
#include "devices/chipset/piix4Shared.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/monitorAction.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/sharedCallbacks.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

constexpr uint32_t kDevice = 7;

constexpr uint32_t XBCS = 0x4C;  // the dword that holds it
constexpr uint32_t kXBCSValue = 0x00100000;
constexpr uint32_t PIRQRC = 0x60;  // a byte for each of PIRQA to PIRQD
constexpr uint32_t kRoutesAtReset = 0x80808080;
constexpr uint32_t kRoutesWritable = 0x8F8F8F8F;
constexpr uint32_t kRouteDisabled = 0x80;
constexpr uint32_t kRoutableInputs = 0xDEF8;  // all but 0, 1, 2, 8 and 13

constexpr uint16_t kAPMControlPort = 0xB2;
constexpr uint16_t kAPMStatusPort = 0xB3;
constexpr uint16_t kResetPort = 0xCF9;
constexpr uint16_t kFastGatePort = 0x92;

constexpr uint8_t kResetHard = 0x2;
constexpr uint8_t kResetNow = 0x4;

constexpr uint16_t kPostPortKind = 0x083F;
constexpr struct {
    uint16_t port;
    const char* name;  // also of its checkpoint item
    SharedPerVM<PIIX4PostPort> variable;
    uint32_t keptBits;
    uint32_t setBits;
} kPostPorts[] = {
    {0x80, "PIIX4_Port80", kSharedPort80, 0xFF, 0},
    {0x84, "PIIX4_Port84", kSharedPort84, 0xFF, 0},
    {0xED, "PIIX4_PortED", kSharedPortED, 0, UINT32_MAX},
};

// Lines are numbered as the I/O APIC's pins, where the timer has pin 2.
void InitInterruptRoutes() {
    constexpr uint32_t kTimerLine = 2;
    uint8_t* const inputs = kSharedPICRoutes.Get()->inputs;
    for (uint32_t line = 0; line < kIntrLines; line++) {
        inputs[line] = line < kIntrFirstPCILine ? static_cast<uint8_t>(line) : kIntrNoPICInput;
    }
    inputs[0] = kIntrNoPICInput;
    inputs[kTimerLine] = 0;
}

}  // namespace

// ---- Accesses ----------------------------------------------------------------------------------

void PIIX4Bridge::WriteRoutes(uint32_t value) {
    routes_ = value & kRoutesWritable;
    changed_ = true;
    for (uint32_t i = 0; i < sizeof routes_; i++) {
        const auto input = static_cast<uint8_t>(routes_ >> 8 * i);
        const bool routed = (input & kRouteDisabled) == 0 && (kRoutableInputs >> input & 1) != 0;
        Intr_SetPCIRoute(kIntrFirstPCILine + i, routed ? input : kIntrNoPICInput);
    }
}

void PIIX4Bridge::AccessConfig(uint32_t address, PCIConfigFlags flags, uint32_t* value,
                               void* bridge) {
    auto* const self = static_cast<PIIX4Bridge*>(bridge);
    const uint32_t offset = PCI_DwordOffset(address);
    if (!PCI_IsWrite(flags)) {
        *value = offset == PIRQRC ? self->routes_
                 : offset == XBCS ? kXBCSValue
                                  : PCI_ReadImage(self->header_, offset);
    } else if (offset == PIRQRC) {
        self->WriteRoutes(*value);
    }
}

uint32_t PIIX4Bridge::ReadPort(uint16_t port) const {
    return port == kResetPort       ? resetControl_
           : port == kAPMStatusPort ? apmStatus_
                                    : uint32_t{apmStatus_} << 8 | apmControl_;
}

void PIIX4Bridge::WritePort(uint16_t port, uint32_t size, uint32_t value) {
    changed_ = true;
    const auto byte = static_cast<uint8_t>(value);
    if (port == kAPMStatusPort) {
        apmStatus_ = byte;
    } else if (port == kAPMControlPort) {
        apmControl_ = byte;
        if (size > 1) {
            apmStatus_ = static_cast<uint8_t>(value >> 8);
        }
        PIIX4PM_APMControlWritten();
    } else {
        resetControl_ = byte & kResetHard;
        if ((byte & kResetNow) != 0 && resetControl_ != 0) {
            Chipset_GuestInitiatedHardReset();
        } else if ((byte & kResetNow) != 0) {
            MonitorAction_RequestReset(false);
        }
    }
}

uint32_t PIIX4Bridge::AccessPort(void* bridge, uint16_t port, uint32_t, uint32_t size,
                                 uint32_t direction, void* buffer) {
    auto* const self = static_cast<PIIX4Bridge*>(bridge);
    uint32_t value = 0;
    if (direction == IOSPACE_OUT) {
        memcpy(&value, buffer, size);
        self->WritePort(port, size, value);
    } else {
        value = self->ReadPort(port);
        memcpy(buffer, &value, size);
    }
    return 1;
}

// ---- Checkpoint --------------------------------------------------------------------------------

// The routes in force are saved with the interrupt controllers.
void PIIX4Bridge::Checkpoint(CheckpointState* state) {
    changed_ = false;
    Checkpoint_Uint8(state, "apmControl", &apmControl_);
    Checkpoint_Uint8(state, "apmStatus", &apmStatus_);
    Checkpoint_Uint8(state, "resetControl", &resetControl_);
    Checkpoint_Uint32(state, "PIRQRC", &routes_);
    PIIX4PM_Checkpoint(state);
    for (size_t i = 0; i < postPorts_.size(); i++) {
        PostPort& port = postPorts_[i];
        port.savedValue = port.shared->value;
        Checkpoint_Uint32(state, kPostPorts[i].name, &port.savedValue);
        port.shared->value = port.savedValue;
    }
}

bool PIIX4Bridge::SaveNeeded() const {
    return changed_ || PIIX4PM_SaveNeeded() ||
           std::ranges::any_of(postPorts_, [](const PostPort& port) {
               return port.shared->value != port.savedValue;
           });
}

// ---- Power-on ----------------------------------------------------------------------------------

void PIIX4Bridge::RegisterPorts(MXUserRecLock* lock) {
    const auto describe = [=](uint16_t port, const char* name) {
        return IOSpacePort{.port = port,
                           .name = name,
                           .owner = kIOSpacePlatform,
                           .flags = IOSPACE_VM_LOCK,
                           .lock = lock};
    };
    IOSpace_RegisterPort(describe(kAPMControlPort, "PIIX4 APM Control Port"), AccessPort, this);
    IOSpace_RegisterPort(describe(kAPMStatusPort, "PIIX4 APM Status Port"), AccessPort, this);
    IOSpace_RegisterPort(describe(kResetPort, "PIIX4 Reset Register Port"), AccessPort, this);
    IOSpace_RegisterPortSCB(describe(kFastGatePort, "PIIX4_Port92"),
                            SCB_GetHandle("Port92h_Handler"), nullptr);
    for (size_t i = 0; i < postPorts_.size(); i++) {
        PIIX4PostPort* const shared = kPostPorts[i].variable.Get();
        *shared = {.keptBits = kPostPorts[i].keptBits,
                   .setBits = kPostPorts[i].setBits,
                   .kind = kPostPortKind};
        postPorts_[i].shared = shared;
        IOSpacePort port = describe(kPostPorts[i].port, kPostPorts[i].name);
        port.flags |= IOSPACE_STORE_WRITES;
        port.sharedValue = shared;
        IOSpace_RegisterPortSCB(port, SCB_GetHandle("Port8084ED_Handler"), shared);
    }
}

PIIX4Bridge::PIIX4Bridge(Device* chipset, PCIBus* rootBus)
    : slot_(PCI_ClaimSlot(rootBus, kDevice)),
      header_{.vendorId = kPCIVendorIntel,
              .deviceId = 0x7110,
              .command = kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster,
              .status = kPCIStatusDevselMedium | kPCIStatusFastBackToBack,
              .classRevision = 0x06010008,
              .headerType = kPCIHeaderTypeMultiFunction},
      routes_(kRoutesAtReset) {
    Chipset_SetSubsystemIds(&header_);
    PCI_RegisterFunction(slot_, CHIPSET_FUNCTION_ISA, AccessConfig, this, chipset,
                         kChipsetHandleISA);
    InitInterruptRoutes();
    PIIX4PM_Create(chipset, slot_);
    RegisterPorts(chipset->lock);
}

PIIX4Bridge::~PIIX4Bridge() { PIIX4PM_Destroy(); }
