/*
 * Emulates a Super I/O chip whose registers, reached through an index port and a data port, enable
 * serial ports, a parallel port and the floppy controller and give them addresses and IRQs. A
 * write to the data port goes to WriteRegister and then to SIOUpdateDevices, which works out a
 * Place for each device and lets Move change what differs. Further ports take their places from
 * the settings or from two windows, whose writes end in SIOUpdateDevices, too, as do reset,
 * power-on and restoring a checkpoint. The state is one SIOState, which theSIO points to.
 */
#include "devices/legacy/sio.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "devices/chipset/extCfg.h"
#include "devices/legacy/sioZorad.h"
#include "devices/parallel/parallel.h"
#include "devices/serial/serial.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/calls/disk.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hwversionQEV.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/ports/ioSpace.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

enum Register : uint8_t {
    REG_FER = 0x00,  // function enable
    REG_FAR = 0x01,  // function address: two bits each for LPT1, COM1, COM2 and the COM3/4 group
    REG_PTR = 0x02,  // power and test
    REG_FCR = 0x03,
    REG_PCR = 0x04,  // printer control
    REG_PMC = 0x06,  // power management control
    REG_SID = 0x08,
    REG_ASC = 0x09,
    REG_PNP0 = 0x1B,        // the upper half is LPT1's IRQ
    REG_PNP1 = 0x1C,        // the IRQs of COM1 and, in the upper half, COM2
    REG_BASE_LATCH = 0x20,  // out of the guest's reach: REG_BASE_HIGH as last written
    REG_PNP2 = 0x41,        // the floppy controller's IRQ and, in bits 4 to 6, its DMA channel
    REG_LPT1_BASE = 0x42,   // pairs: bits 2 to 9 of the address, then bits 10 to 15
    REG_COM1_BASE = 0x44,
    REG_COM2_BASE = 0x46,
    REG_FDC_BASE = 0x48,
    REG_BASE_LOW = 0x4A,  // of the chip's own ports
    REG_BASE_HIGH = 0x4B,
    REG_IRQ15_PIN = 0x4C,
    REG_IRQ12_PIN = 0x50,
};
constexpr size_t kRegisters = 0x52;
// Bit 5 is dropped, so the guest can't form 0x20, the index of REG_BASE_LATCH. Indexes 0x52 to
// 0x5F remain possible and are caught by the test against kRegisters.
constexpr uint8_t kIndexMask = 0x5F;

constexpr uint8_t FER_LPT1 = 0x01;
constexpr uint8_t FER_COM1 = 0x02;
constexpr uint8_t FER_COM2 = 0x04;
constexpr uint8_t FER_FDC = 0x08;
constexpr uint8_t FER_FDC_FOUR_DRIVES = 0x10;
constexpr uint8_t FER_FDC_SECONDARY = 0x20;
constexpr uint8_t PTR_LPT_IRQ7 = 0x08;
constexpr uint8_t PTR_LOCK = 0x40;
constexpr uint8_t PTR_LPT_BIDIRECTIONAL = 0x80;
constexpr uint8_t PCR_EPP = 0x01;
constexpr uint8_t PCR_ECP = 0x04;
constexpr uint8_t PMC_LOCK_FOUR_DRIVES = 0x20;
constexpr uint8_t ASC_NO_IRQ5 = 0x01;
constexpr uint8_t PNP0_ENABLE = 0x08;
constexpr uint8_t kIRQ15PinOtherUse = 0xC0;
constexpr uint8_t kIRQ12PinOtherUse = 0x08;

// Registers not listed start as 0, REG_FER among them, so the chip enables no device after a
// reset. REG_FAR 0x10 selects 0x378 for LPT1, 0x3F8 for COM1 and 0x2F8 for COM2; REG_PNP2 0x30
// selects DMA channel 2; the chip's own ports are at 0x2E and 0x2F.
constexpr std::pair<Register, uint8_t> kResetValues[] = {
    {REG_FAR, 0x10}, {REG_FCR, 0x01},  {REG_SID, 0xB0},
    {REG_ASC, 0xC0}, {REG_PNP2, 0x30}, {REG_BASE_LOW, 0x2E},
};

constexpr unsigned kChipSerialPorts = 2;  // those that the registers cover
constexpr uint8_t kChipSerialEnable[kChipSerialPorts] = {FER_COM1, FER_COM2};
constexpr uint16_t kSerialBaseMask = 0xFFF8;
constexpr uint16_t kParallelBaseMask = 0xFFFC;
constexpr uint8_t kNoDMA = 255;

// ---- State -------------------------------------------------------------------------------------

struct Place {
    uint16_t base = 0;  // 0: nowhere
    uint8_t irq = kIntrNoLine;
    ParallelMode mode = PARALLEL_STANDARD;  // of a parallel port
    uint8_t dma = kNoDMA;                   // of the floppy controller

    bool operator==(const Place&) const = default;
};

constexpr Place kStandardSerial[] = {{0x3F8, 4}, {0x2F8, 3}, {0x3E8, 4}, {0x2E8, 3}};
constexpr Place kStandardParallel[kSIOParallelPorts] = {{0x3BC, 7}, {0x378, 5}, {0x278, 9}};
constexpr Place kStandardFloppy = {.base = 0x3F0, .irq = 6, .dma = 2};
constexpr uint16_t kSecondaryFloppyBase = 0x370;

template <typename PortDevice>
struct Port {
    PortDevice* device = nullptr;  // made at power-on
    bool present = false;          // only with a device
    // What the registers, the windows or the settings ask for. For parallel port 0 of an enabled
    // chip it stays unused, as SIOUpdateDevices works out that place anew.
    Place configured;
    // What the device has now. Changed by Move alone, so that it agrees with the last enabling or
    // disabling.
    Place mapped;
};
using SIOSerialPort = Port<SerialPort>;
using SIOParallelPort = Port<ParallelPort>;

// Guarded by the default device lock.
struct SIOState : Device {
    using Device::Device;

    bool Has(Register reg, uint8_t bits) const { return (regs[reg] & bits) != 0; }

    // Masked with kIndexMask on the way in, so the upper bytes that a wider read of the index port
    // copies are 0.
    uint32_t index = 0;
    std::array<uint8_t, kRegisters> regs = {};
    // While set, writes to REG_BASE_LOW are ignored and the chip's ports stay where they are.
    bool baseLocked = false;
    const uint32_t owner = IOSpace_NewOwnerId();
    // While true, the ports are registered at IndexPort(), so the base registers may change only
    // after UnregisterConfigPorts.
    bool hasPorts = false;

    // Machines whose checkpoint is older than the chip go on without its registers.
    bool disabled = false;
    bool fixedFloppy = false;

    SIOSerialPort serial[kSIOSerialPorts];
    SIOParallelPort parallel[kSIOParallelPorts];
    bool hasFloppy = false;
    Place floppy;

    ExtCfgRegion* pnpWindow = nullptr;
    ExtCfgRegion* serialWindow = nullptr;
    bool touched = false;  // since the last checkpoint
};
// Set by SIOChip and cleared by SIOPowerOff; SIO_LockIoBase and SIO_GetSerialPort may be called
// only in between.
SIOState* theSIO = nullptr;

// ---- Where the devices belong ------------------------------------------------------------------

uint8_t ValidIRQ(int32_t irq) {
    constexpr uint32_t kUsable = 0xFFDEF8;  // 3 to 7, 9 to 12, 14 to 23
    // The range is tested first, because shifting by a negative number or by 32 and more is
    // undefined.
    return irq >= 0 && irq < 32 && (kUsable >> irq & 1) != 0 ? static_cast<uint8_t>(irq)
                                                             : kIntrNoLine;
}

uint8_t SIOIrqFromNibble(const SIOState& sio, unsigned irq, const char* device) {
    static uint32_t complaints;
    if (irq == 0) {
        return kIntrNoLine;
    }
    // 14 passes ValidIRQ but is refused here. Of the other values that a nibble can hold, 1, 2, 8
    // and 13 are refused, too.
    if (ValidIRQ(static_cast<int32_t>(irq)) == kIntrNoLine || irq == 14) {
        LogThrottled(&complaints, "SIO: Invalid IRQ %u requested for %s.\n", irq, device);
        return kIntrNoLine;
    }
    if ((irq == 5 && sio.Has(REG_ASC, ASC_NO_IRQ5)) ||
        (irq == 12 && sio.Has(REG_IRQ12_PIN, kIRQ12PinOtherUse)) ||
        (irq == 15 && sio.Has(REG_IRQ15_PIN, kIRQ15PinOtherUse))) {
        LogThrottled(&complaints, "SIO: IRQ %u requested for %s although pin is not connected.\n",
                     irq, device);
        return kIntrNoLine;
    }
    return static_cast<uint8_t>(irq);
}

// With plug-and-play addressing.
Place ProgrammedPlace(const SIOState& sio, int baseRegister, uint16_t mask, unsigned irq,
                      const char* device) {
    static uint32_t complaints;
    // The low register holds bits 2 to 9, and the high one bits 10 to 15 in its upper six bits.
    // 0xFE and 0x00 give 0xFE << 2 = 0x3F8. The mask then aligns the base to the size of the
    // device's range.
    const auto base = static_cast<uint16_t>(
        ((sio.regs[baseRegister + 1] & 0xFC) << 8 | sio.regs[baseRegister] << 2) & mask);
    // Base 0 means nowhere, so the device stays unmapped although its enable bit is set.
    if (base == 0) {
        LogThrottled(&complaints, "SIO: %s was enabled at base address 0.\n", device);
    }
    return {base, SIOIrqFromNibble(sio, irq & 0xF, device)};
}

Place ChipSerialPlace(const SIOState& sio, unsigned n) {
    constexpr uint16_t kBases[4][4] = {{0x3F8, 0x3F8, 0x3F8, 0x3F8},  // by selector and group
                                       {0x2F8, 0x2F8, 0x2F8, 0x2F8},
                                       {0x3E8, 0x338, 0x2E8, 0x220},
                                       {0x2E8, 0x238, 0x2E0, 0x228}};
    if (!sio.Has(REG_FER, kChipSerialEnable[n])) {
        return {};
    }
    if (sio.Has(REG_PNP0, PNP0_ENABLE)) {
        return ProgrammedPlace(sio, n == 0 ? REG_COM1_BASE : REG_COM2_BASE, kSerialBaseMask,
                               sio.regs[REG_PNP1] >> 4 * n, n == 0 ? "COM1" : "COM2");
    }
    // Two bits for each port, from bit 2 on; the topmost two are the group, which matters for
    // selectors 2 and 3. REG_FAR 0x10 gives COM2 the selector 0x10 >> 4 & 3 = 1, thus 0x2F8 and
    // IRQ 3.
    const unsigned selector = sio.regs[REG_FAR] >> (2 + 2 * n) & 3;
    return {kBases[selector][sio.regs[REG_FAR] >> 6], kStandardSerial[selector].irq};
}

Place ChipParallelPlace(const SIOState& sio) {
    if (!sio.Has(REG_FER, FER_LPT1)) {
        return {};
    }
    const uint8_t irq = sio.Has(REG_ASC, ASC_NO_IRQ5) ? 7 : 5;
    // Chosen by the lowest two bits of REG_FAR; 3 means nowhere. PTR_LPT_IRQ7 matters for 0x378
    // alone.
    const Place selectable[] = {
        {0x378, sio.Has(REG_PTR, PTR_LPT_IRQ7) ? uint8_t{7} : irq}, {0x3BC, 7}, {0x278, irq}, {}};
    Place place = sio.Has(REG_PNP0, PNP0_ENABLE)
                      ? ProgrammedPlace(sio, REG_LPT1_BASE, kParallelBaseMask,
                                        sio.regs[REG_PNP0] >> 4, "LPT1")
                      : selectable[sio.regs[REG_FAR] & 3];
    // Several of these bits may be set; EPP goes before ECP, and ECP before bidirectional.
    place.mode = sio.Has(REG_PCR, PCR_EPP)                 ? PARALLEL_EPP
                 : sio.Has(REG_PCR, PCR_ECP)               ? PARALLEL_ECP
                 : sio.Has(REG_PTR, PTR_LPT_BIDIRECTIONAL) ? PARALLEL_BIDIRECTIONAL
                                                           : PARALLEL_STANDARD;
    return place;
}

Place FloppyPlace(const SIOState& sio) {
    constexpr unsigned kLastDMASelector = 4;  // channel 3
    static uint32_t complaints;
    // Comes first, so that it holds even when FER_FDC is clear.
    if (sio.fixedFloppy) {
        return kStandardFloppy;
    }
    if (!sio.Has(REG_FER, FER_FDC)) {
        return {};
    }
    const uint8_t pnp2 = sio.regs[REG_PNP2];
    Place place = kStandardFloppy;
    if (sio.Has(REG_PNP0, PNP0_ENABLE)) {
        place = ProgrammedPlace(sio, REG_FDC_BASE, kSerialBaseMask, pnp2, "FDC");
    } else if (sio.Has(REG_FER, FER_FDC_SECONDARY)) {
        place.base = kSecondaryFloppyBase;
    }
    // 0 means no DMA, and 1 to 4 mean channels 0 to 3: REG_PNP2 0x30 gives 3, thus channel 2. 5 to
    // 7 are treated like 0, with a warning.
    const unsigned selector = pnp2 >> 4 & 7;
    if (selector > kLastDMASelector) {
        WarningThrottled(&complaints, "SIO: Invalid DMA Channel for FDC (PNP2 = 0x%02x).\n", pnp2);
    }
    place.dma =
        selector == 0 || selector > kLastDMASelector ? kNoDMA : static_cast<uint8_t>(selector - 1);
    return place;
}

// A change of the IRQ, the mode or the DMA channel alone also disables the device and enables it
// again. disable runs before *mapped changes and enable after it, since some callers' lambdas read
// the new place from there. Base 0 on either side skips that half.
template <typename Disable, typename Enable>
void Move(Place* mapped, const Place& target, Disable disable, Enable enable) {
    if (*mapped == target) {
        return;
    }
    if (mapped->base != 0) {
        disable();
    }
    *mapped = target;
    if (target.base != 0) {
        enable();
    }
}

// Must follow any change that affects a place or whether a port is present. Without a change it
// does nothing to the devices, since Move compares first.
void SIOUpdateDevices(SIOState* sio) {
    for (unsigned n = 0; n < kSIOSerialPorts; n++) {
        SIOSerialPort& port = sio->serial[n];
        // The window "sioSerial" shows configured, so it is kept in step with the registers.
        if (n < kChipSerialPorts && !sio->disabled) {
            port.configured = ChipSerialPlace(*sio, n);
        }
        // An absent port is sent to the empty place, so its device, which may be null, isn't
        // enabled.
        Move(
            &port.mapped, port.present ? port.configured : Place(),
            [&] { Serial_DisablePort(port.device); },
            [&] { Serial_EnablePort(port.device, port.mapped.base, port.mapped.irq); });
    }
    for (unsigned n = 0; n < kSIOParallelPorts; n++) {
        SIOParallelPort& port = sio->parallel[n];
        const Place target = n == 0 && !sio->disabled ? ChipParallelPlace(*sio) : port.configured;
        Move(
            &port.mapped, port.present ? target : Place(),
            [&] { Parallel_DisablePort(port.device); },
            [&] { Parallel_EnablePort(port.device, target.base, target.irq, target.mode); });
    }
    if (sio->hasFloppy) {
        Move(&sio->floppy, FloppyPlace(*sio), Floppy_DisablePorts,
             [&] { Floppy_EnablePorts(sio->floppy.base, sio->floppy.irq, sio->floppy.dma); });
    }
}

// ---- Which ports there are ---------------------------------------------------------------------

// The chip's own ports of older machines exist whether they are configured or not.
bool IsBuiltIn(const SIOState& sio, bool onChip) {
    return onChip && !sio.disabled && !HWVersionQEV_ConfigGetBool("sio.optionalDevs");
}

bool WantsSerialPort(const SIOState& sio, unsigned n) {
    return IsBuiltIn(sio, n < kChipSerialPorts) || ConfigDB_GetBool(false, "serial%u.present", n) ||
           static_cast<int32_t>(n) < GuestOS_ConfigGetInt32("sio.serialPortsAlwaysPresent");
}

bool WantsParallelPort(const SIOState& sio, unsigned n) {
    return IsBuiltIn(sio, n == 0) || ConfigDB_GetBool(false, "parallel%u.present", n);
}

// The settings may have changed since the devices were made, so both count.
void SIOConfigureSerialPort(SIOState* sio, unsigned n) {
    SIOSerialPort& port = sio->serial[n];
    port.present = port.device != nullptr && WantsSerialPort(*sio, n);
    port.configured = {};
    // The chip's own ports get their places from the registers, unless the chip is disabled. Ports
    // from the fifth on have no standard place and stay nowhere until the guest sets a base.
    if (port.present && n < std::size(kStandardSerial) &&
        (n >= kChipSerialPorts || sio->disabled)) {
        port.configured = {static_cast<uint16_t>(
                               ConfigDB_GetInt32(kStandardSerial[n].base, "serial%u.baseAddr", n)),
                           ValidIRQ(ConfigDB_GetInt32(kStandardSerial[n].irq, "serial%u.irq", n))};
    }
}

void ConfigureParallelPort(SIOState* sio, unsigned n) {
    SIOParallelPort& port = sio->parallel[n];
    port.present = port.device != nullptr && WantsParallelPort(*sio, n);
    port.configured = {};
    if (port.present && (n != 0 || sio->disabled)) {
        port.configured = kStandardParallel[n];
        if (ConfigDB_GetBool(true, "parallel%u.bidirectional", n)) {
            port.configured.mode = PARALLEL_BIDIRECTIONAL;
        }
    }
}

// ---- The chip's two ports ----------------------------------------------------------------------

uint16_t IndexPort(const SIOState& sio) {
    return static_cast<uint16_t>((sio.regs[REG_BASE_HIGH] << 8 | sio.regs[REG_BASE_LOW]) & ~1);
}

// Declared early because the calls form a circle: this registers SIODataPortAccess, which calls
// WriteRegister, which registers the ports again at a new base.
void SIORegisterConfigPorts(SIOState* sio);

// Finds the ports through the base registers, so it must run before these change. A second call
// does nothing.
void UnregisterConfigPorts(SIOState* sio) {
    if (std::exchange(sio->hasPorts, false)) {
        IOSpace_UnregisterPorts(IndexPort(*sio), 2, sio->owner);
    }
}

// The bits of REG_FER that belong to devices that exist.
uint8_t ExistingFunctions(const SIOState& sio) {
    // WriteRegister relies on the order of the lowest four bits. Index 0x46 gives (0x46 - 0x42) /
    // 2 = 2, the bit of COM2, and the floppy controller's pair at 0x48 gives 3.
    return (sio.parallel[0].present ? FER_LPT1 : 0) | (sio.serial[0].present ? FER_COM1 : 0) |
           (sio.serial[1].present ? FER_COM2 : 0) |
           (sio.hasFloppy ? FER_FDC | FER_FDC_FOUR_DRIVES | FER_FDC_SECONDARY : 0);
}

void WriteRegister(SIOState* sio, uint32_t index, uint8_t value) {
    static uint32_t complaints;
    uint8_t& reg = sio->regs[index];
    if (index == REG_FER) {
        // While PMC_LOCK_FOUR_DRIVES is set, this bit keeps its value, and the rest of the
        // register can still be written.
        const uint8_t kept = sio->Has(REG_PMC, PMC_LOCK_FOUR_DRIVES) ? FER_FDC_FOUR_DRIVES : 0;
        reg = static_cast<uint8_t>((value & ExistingFunctions(*sio) & ~kept) | (reg & kept));
    } else if (index >= REG_LPT1_BASE && index < REG_BASE_LOW) {
        // The pairs are in the order of the enable bits.
        reg = (ExistingFunctions(*sio) >> (index - REG_LPT1_BASE) / 2 & 1) != 0 ? value : 0;
    } else if (index == REG_SID) {
        WarningThrottled(&complaints, "SIO: Write access to read-only register SID.\n");
    } else if (index == REG_BASE_HIGH) {
        // Held here until REG_BASE_LOW is written, so the ports move once, with both halves. With
        // 0x01 here, writing 0x5C to REG_BASE_LOW moves them to 0x15C and 0x15D.
        sio->regs[REG_BASE_LATCH] = value;
    } else if (index != REG_BASE_LOW) {
        reg = value;
    } else if (!sio->baseLocked) {
        UnregisterConfigPorts(sio);
        sio->regs[REG_BASE_HIGH] = sio->regs[REG_BASE_LATCH];
        reg = value;
        SIORegisterConfigPorts(sio);
    }
}

uint32_t SIOIndexPortAccess(void* data, uint16_t, uint32_t, uint32_t size, uint32_t direction,
                            void* buffer) {
    auto* const sio = static_cast<SIOState*>(data);
    if (direction == IOSPACE_OUT) {
        sio->index = *static_cast<uint8_t*>(buffer) & kIndexMask;
        sio->touched = true;
    } else {
        memcpy(buffer, &sio->index, size);
    }
    return 1;
}

uint32_t SIODataPortAccess(void* data, uint16_t port, uint32_t count, uint32_t, uint32_t direction,
                           void* buffer) {
    auto* const sio = static_cast<SIOState*>(data);
    auto* const byte = static_cast<uint8_t*>(buffer);
    const bool exists = sio->index < kRegisters;
    if (direction == IOSPACE_IN) {
        *byte = sio->disabled ? 0 : exists ? sio->regs[sio->index] : 0xFF;
    } else if (!sio->disabled && exists && !sio->Has(REG_PTR, PTR_LOCK)) {
        // PTR_LOCK guards REG_PTR as well, so the guest can't clear it through this port; a reset
        // does.
        sio->touched = true;
        WriteRegister(sio, sio->index, *byte);
        // The base registers place no device, so nothing needs updating when the ports have just
        // moved.
        if (IndexPort(*sio) + 1 != port) {
            return count;  // the rest goes to a port that the chip has left
        }
        SIOUpdateDevices(sio);
    }
    return 1;
}

void SIORegisterConfigPorts(SIOState* sio) {
    IOSpacePort port = {.port = IndexPort(*sio),
                        .name = "SIO index reg",
                        .owner = sio->owner,
                        .flags = IOSPACE_VM_LOCK,
                        .lock = sio->lock};
    IOSpace_RegisterPort(port, SIOIndexPortAccess, sio);
    port.port++;
    port.name = "SIO data reg";
    IOSpace_RegisterPort(port, SIODataPortAccess, sio);
    sio->hasPorts = true;
}

// ---- The window "sio" --------------------------------------------------------------------------
//
// Four slots: serial ports 2 and 3, parallel ports 1 and 2.
//
//     offset  size  meaning
//          0     1  1: present
//          1     1  1: enabled; writing 0 disables
//          2     1  IRQ
//          4     2  no DMA channels: all ones
//          8     2  base
//         12     4  mode of a parallel port

constexpr uint32_t kPnPWindowOffset = 0x2A0;
// Room for four slots of 32 bytes in the first window and 32 slots of 4 bytes in the second. The
// latter index SIOState::serial directly, so that must have at least 32 ports.
constexpr uint32_t kWindowSize = 0x80;
constexpr uint32_t kPnPSlotSize = 32;
enum PnPField : uint32_t {
    PNP_PRESENT = 0,
    PNP_ENABLED = 1,
    PNP_IRQ = 2,
    PNP_DMA = 4,
    PNP_BASE = 8,
    PNP_BASE_HIGH = 9,
    PNP_MODE = 12,
};

// place points into SIOState, so that a write through it changes what SIOUpdateDevices uses.
struct PnPSlot {
    bool present;
    Place* place;
    uint16_t baseMask;
};
PnPSlot FindPnPSlot(SIOState* sio, uint32_t offset) {
    const uint32_t slot = offset / kPnPSlotSize;
    if (slot < 2) {
        SIOSerialPort& port = sio->serial[kChipSerialPorts + slot];
        return {port.present, &port.configured, kSerialBaseMask};
    }
    // Slot 2, from offset 0x40 on, gives parallel[1]; parallel[0] belongs to the chip's registers
    // and has no slot.
    SIOParallelPort& port = sio->parallel[slot - 1];
    return {port.present, &port.configured, kParallelBaseMask};
}

// Accesses end with their slot.
uint32_t ReadSlot(std::span<const uint8_t> slot, uint32_t offset, uint32_t length, void* buffer) {
    const auto size = static_cast<uint32_t>(slot.size());
    // With slots of 4 bytes, offset 6 and length 4 start at byte 2 and copy 2 bytes.
    return ExtCfgDevice_ReadBytes(slot, offset % size, std::min(length, size - offset % size),
                                  buffer);
}

void SetByte(uint16_t* word, size_t byte, uint8_t value) {
    // Byte 0 is the lower half on a little-endian host, which the callers count on.
    reinterpret_cast<uint8_t*>(word)[byte] = value;
}

uint32_t SIOPnPWindowRead(void* data, uint32_t offset, uint32_t length, void* buffer) {
    const PnPSlot slot = FindPnPSlot(static_cast<SIOState*>(data), offset);
    uint8_t bytes[kPnPSlotSize] = {};
    bytes[PNP_PRESENT] = slot.present;
    bytes[PNP_ENABLED] = slot.place->base != 0;
    bytes[PNP_IRQ] = slot.place->irq;
    bytes[PNP_DMA] = bytes[PNP_DMA + 1] = kNoDMA;
    StoreLittleEndian(bytes + PNP_BASE, slot.place->base);
    bytes[PNP_MODE] = slot.place->mode;
    return ReadSlot(bytes, offset, length, buffer);
}

uint32_t SIOPnPWindowWrite(void* data, uint32_t offset, uint32_t length, void* buffer) {
    auto* const sio = static_cast<SIOState*>(data);
    const auto* const bytes = static_cast<const uint8_t*>(buffer);
    const PnPSlot slot = FindPnPSlot(sio, offset);
    const uint32_t field = offset % kPnPSlotSize;
    uint32_t done = 1;
    if (!slot.present) {
        return done;
    }
    // Writing anything but 0 does nothing, because a port counts as enabled when its base isn't 0.
    if (field == PNP_ENABLED && bytes[0] == 0) {
        slot.place->base = 0;
    } else if (field == PNP_IRQ) {
        slot.place->irq = ValidIRQ(bytes[0]);
    } else if (field == PNP_BASE && length >= sizeof(uint16_t)) {
        // Taken as a whole, so the port moves once. Byte by byte, going from 0x3F8 to 0x2E8 passes
        // through 0x3E8, and the device is mapped there in between.
        slot.place->base = LoadLittleEndian<uint16_t>(bytes) & slot.baseMask;
        done = sizeof(uint16_t);
    } else if (field == PNP_BASE || field == PNP_BASE_HIGH) {
        SetByte(&slot.place->base, field - PNP_BASE, bytes[0]);
        slot.place->base &= slot.baseMask;
    } else {
        return done;
    }
    sio->touched = true;
    SIOUpdateDevices(sio);
    return done;
}

// ---- The window "sioSerial" --------------------------------------------------------------------
//
// A slot for each serial port:
//
//     offset  size  meaning
//          0     1  bit 7, and the answer of ACPI's _STA; writing without bit 1 disables
//          1     1  IRQ
//          2     2  base

constexpr uint32_t kSerialWindowOffset = 0x480;
constexpr uint32_t kSerialSlotSize = 4;
enum SerialField : uint32_t { SERIAL_STATUS = 0, SERIAL_IRQ = 1, SERIAL_BASE = 2 };
constexpr uint8_t kStatusValid = 0x80;
// Bits 0, 2 and 3 of _STA: present, shown to the user and working. Bit 1, enabled, is added
// separately for a port that has a base.
constexpr uint8_t kStatusPresent = 0x0D;
constexpr uint8_t kStatusEnabled = 0x02;

uint32_t SIOSerialWindowRead(void* data, uint32_t offset, uint32_t length, void* buffer) {
    const SIOSerialPort& port = static_cast<SIOState*>(data)->serial[offset / kSerialSlotSize];
    uint8_t bytes[kSerialSlotSize] = {kStatusValid, port.configured.irq};
    if (port.present) {
        bytes[SERIAL_STATUS] |= kStatusPresent | (port.configured.base != 0 ? kStatusEnabled : 0);
    }
    StoreLittleEndian(bytes + SERIAL_BASE, port.configured.base);
    return ReadSlot(bytes, offset, length, buffer);
}

uint32_t SIOSerialWindowWrite(void* data, uint32_t offset, uint32_t length, void* buffer) {
    auto* const sio = static_cast<SIOState*>(data);
    const auto* const bytes = static_cast<const uint8_t*>(buffer);
    const uint32_t n = offset / kSerialSlotSize;
    const uint32_t first = offset % kSerialSlotSize;
    length = std::min(length, kSerialSlotSize - first);
    if (!sio->serial[n].present) {
        return length;
    }
    Place& place = sio->serial[n].configured;
    // The chip's own ports don't take their base and IRQ from here, so bytes for them are passed
    // over. For the others, 0x02, 0x04, 0xE8, 0x03 from the start of a slot give IRQ 4 and base
    // 0x3E8.
    for (uint32_t field = first; field < first + length && n >= kChipSerialPorts; field++) {
        if (field == SERIAL_IRQ) {
            place.irq = ValidIRQ(bytes[field - first]);
        } else if (field >= SERIAL_BASE) {
            SetByte(&place.base, field - SERIAL_BASE, bytes[field - first]);
            place.base &= kSerialBaseMask;
        }
    }
    // Comes after the loop, so a clear enabled bit wins over a base in the same write. Setting the
    // bit has no effect of its own.
    if (first == SERIAL_STATUS && (bytes[0] & kStatusEnabled) == 0) {
        if (n < kChipSerialPorts) {
            sio->regs[REG_FER] &= static_cast<uint8_t>(~kChipSerialEnable[n]);
        } else {
            place.base = 0;
        }
    }
    sio->touched = true;
    SIOUpdateDevices(sio);
    return length;
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void ResetRegisters(SIOState* sio) {
    sio->regs = {};
    for (const auto& [reg, value] : kResetValues) {
        sio->regs[reg] = value;
    }
}

void SIOStart(Device* device) {
    auto* const sio = static_cast<SIOState*>(device);
    // Makes this work whether or not the ports are registered already; after SIOReset they aren't.
    UnregisterConfigPorts(sio);
    SIORegisterConfigPorts(sio);
    SIOUpdateDevices(sio);
}

void SIOReset(Device* device) {
    auto* const sio = static_cast<SIOState*>(device);
    sio->baseLocked = false;
    sio->touched = true;
    UnregisterConfigPorts(sio);
    ResetRegisters(sio);
    for (unsigned n = 0; n < kSIOSerialPorts; n++) {
        // Settles present and configured while the device is still mapped at its old place;
        // SIOStart moves or disables it in the end.
        SIOConfigureSerialPort(sio, n);
        if (sio->serial[n].present) {
            Serial_Reset(sio->serial[n].device);
        }
    }
    for (unsigned n = 0; n < kSIOParallelPorts; n++) {
        ConfigureParallelPort(sio, n);
        if (sio->parallel[n].present) {
            Parallel_Reset(sio->parallel[n].device);
        }
    }
    SIOStart(sio);
}

// Those that the guest places through the windows.
bool CheckpointFurtherPorts(CheckpointState* state, SIOState* sio) {
    for (unsigned n = kChipSerialPorts; n < kSIOSerialPorts; n++) {
        if (Place& place = sio->serial[n].configured; sio->serial[n].present) {
            Checkpoint_Uint16(state, {"sioSerialBase", n}, &place.base);
            Checkpoint_Uint8(state, {"sioSerialIRQ", n}, &place.irq);
            // A checkpoint may hold any value, so these are brought into the form that the windows
            // keep.
            place.base &= kSerialBaseMask;
            place.irq = ValidIRQ(place.irq);
        }
    }
    for (unsigned n = 1; n < kSIOParallelPorts; n++) {
        if (Place& place = sio->parallel[n].configured; sio->parallel[n].present) {
            // Goes through a byte and is checked before the cast, so that place.mode doesn't get a
            // value beyond PARALLEL_EPP.
            uint8_t mode = place.mode;
            Checkpoint_Uint16(state, {"sioParallelBase", n}, &place.base);
            Checkpoint_Uint8(state, {"sioParallelIRQ", n}, &place.irq);
            Checkpoint_Uint8(state, {"sioParallelMode", n}, &mode);
            if (mode > PARALLEL_EPP) {
                return false;
            }
            place.base &= kParallelBaseMask;
            place.irq = ValidIRQ(place.irq);
            place.mode = static_cast<ParallelMode>(mode);
        }
    }
    return true;
}

int32_t SIOCheckpoint(CheckpointState* state, void*) {
    SIOState* const sio = theSIO;
    const bool restoring = !Checkpoint_IsSaving();
    if (restoring) {
        sio->disabled = sio->fixedFloppy = true;  // without their items
    }
    sio->touched = false;
    Checkpoint_Bool(state, "disabled", &sio->disabled);
    // IsBuiltIn depends on disabled, so the chip's three ports are configured anew, now from the
    // settings. The remaining items aren't read.
    if (restoring && sio->disabled) {
        SIOConfigureSerialPort(sio, 0);
        SIOConfigureSerialPort(sio, 1);
        ConfigureParallelPort(sio, 0);
        SIOUpdateDevices(sio);
        return CHECKPOINT_DONE;
    }
    Checkpoint_Bool(state, "sioFDC", &sio->fixedFloppy);
    Checkpoint_Uint32(state, "IR", &sio->index);
    sio->index &= kIndexMask;
    if (restoring) {
        UnregisterConfigPorts(sio);  // SIOStart registers them where the checkpoint has them
    }
    Checkpoint_Block(state, "CR", sio->regs.data(), kRegisters);
    // Without a window the guest can't move these ports, and their places follow from the
    // settings.
    if ((sio->pnpWindow != nullptr || sio->serialWindow != nullptr) &&
        !CheckpointFurtherPorts(state, sio)) {
        return CHECKPOINT_FAILED;
    }
    if (restoring) {
        SIOUpdateDevices(sio);
    }
    Checkpoint_Bool(state, "sioIoBaseLocked", &sio->baseLocked);
    return CHECKPOINT_DONE;
}

// touched is set by guest writes, SIO_LockIoBase and a reset, and cleared by SIOCheckpoint.
bool SIONeedsSave(void*) { return theSIO->touched; }

void SIOPowerOff(Device* device) {
    // The windows' handlers get the device as their data, so the windows go before it.
    ExtCfgDevice_UnregisterRegion(theSIO->serialWindow);
    ExtCfgDevice_UnregisterRegion(theSIO->pnpWindow);
    theSIO = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = SIOPowerOff, .postPowerOn = SIOStart, .reset = SIOReset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = SIOCheckpoint,
                                               .saveNeeded = SIONeedsSave};

// False when a window that the settings ask for can't be registered, which makes SIOChip fail; a
// window that isn't wanted is no failure.
bool CreateWindows(SIOState* sio) {
    if (HWVersionQEV_ConfigGetBool("sio.fullPnP")) {
        sio->pnpWindow = ExtCfgDevice_RegisterRegion("sio", kPnPWindowOffset, kWindowSize,
                                                     SIOPnPWindowRead, SIOPnPWindowWrite, sio);
        if (sio->pnpWindow == nullptr) {
            return false;
        }
    }
    if (HWVersionQEV_ConfigGetBool("sio.serial32")) {
        sio->serialWindow =
            ExtCfgDevice_RegisterRegion("sioSerial", kSerialWindowOffset, kWindowSize,
                                        SIOSerialWindowRead, SIOSerialWindowWrite, sio);
        return sio->serialWindow != nullptr;
    }
    return true;
}

bool SIOChip() {
    auto* const sio = new SIOState("SIO", &kDeviceOps);
    theSIO = sio;
    sio->lock = Device_GetDefaultLock();
    sio->checkpointOps = &kCheckpointOps;
    ResetRegisters(sio);
    Device_Register(sio);
    if (!CreateWindows(sio)) {
        return false;
    }
    for (unsigned n = 0; n < kSIOSerialPorts; n++) {
        // Devices of serial ports are made here and not at a reset, so a port that the settings
        // add later has none and stays absent.
        sio->serial[n].device = WantsSerialPort(*sio, n) ? Serial_New(n) : nullptr;
        SIOConfigureSerialPort(sio, n);
    }
    for (unsigned n = 0; n < kSIOParallelPorts; n++) {
        sio->parallel[n].device = WantsParallelPort(*sio, n) ? Parallel_New(n) : nullptr;
        ConfigureParallelPort(sio, n);
    }
    // The floppy device has to be registered before this, or the chip treats its functions as
    // missing.
    sio->hasFloppy = Device_Lookup("Floppy") != nullptr;
    SIOZorad_RegisterDevices();
    return true;
}

}  // namespace

// Lasts until a reset; touched is set because the lock is part of the checkpoint.
void SIO_LockIoBase() { theSIO->baseLocked = theSIO->touched = true; }

// Null for a number out of range or a port without a device. A port that a reset has found
// unwanted still gives its device.
SerialPort* SIO_GetSerialPort(unsigned number) {
    return number < kSIOSerialPorts ? theSIO->serial[number].device : nullptr;
}

POWERON_ROW(138, "SIOChip", SIOChip, nullptr);
