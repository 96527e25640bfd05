// The PCI function that vlance and qevnet adapters have: a header without capabilities, one range
// of ports, an interrupt line and a boot ROM. Guarded by the adapter's lock.
#pragma once

#include <cstdint>
#include <memory>

#include "devices/firmware/oprom.h"
#include "devices/net/adapterParts.h"
#include "devices/pci/pciRegs.h"
#include "devices/pci/pciWindow.h"
#include "vmcore/intr/intr.h"

// Written to the command and status register, it resets the adapters that have no other way.
inline constexpr uint32_t kPortFunctionReset = 0xFFFF0000;

// An adapter's record derives from this one.
struct PortFunction : Device {
    PortFunction(int index, const DeviceOps* deviceOps);

    virtual uint32_t IOSize() const = 0;
    virtual void PlacePorts() = 0;  // at IOBase
    virtual void StopDMA() = 0;     // the guest has turned bus mastering off
    virtual void ResetByCommand() {}

    // 0 while the function doesn't decode its ports.
    uint32_t IOBase() const {
        return (header.command & kPCICommandIO) != 0 ? header.bars[0] & ~(IOSize() - 1) : 0;
    }
    bool IsBusMaster() const { return (header.command & kPCICommandBusMaster) != 0; }

    const int number;
    PCIConfigHeader header = {};
    PCIPorts ports;
    std::unique_ptr<OPROM> rom;
    uint32_t line = kIntrNoLine;
    uint32_t requester = 0;
};

struct PortFunctionIdentity {
    uint16_t vendorId;
    uint16_t deviceId;
    const char* romName;
    const char* noROMKey;  // the setting that leaves the ROM out
};
// The adapter has its lock. False, with a message, when the machine has no slot for it.
[[nodiscard]] bool PortFunction_Register(PortFunction* function,
                                         const PortFunctionIdentity& identity);
void PortFunction_Unregister(PortFunction* function);

// The boot ROM and its base register, after the command register.
[[nodiscard]] bool PortFunction_CheckpointROM(CheckpointState* state, PortFunction* function);
