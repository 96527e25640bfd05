// The SSDT: the devices that differ from machine to machine. Their methods call those of dsdt.asl,
// whose event handlers in turn call NCPU, NMEM, NSLT and NGEN here to notify a device by number.
#include "firmware/acpi.h"
#include "firmware/aml.h"
#include "firmware/memory.h"
#include "firmware/pci.h"
#include "firmware/platform.h"

namespace {

constexpr uint32_t kDefaultOSCControls = 0x15;  // native hot plug, PME and the PCIe capability

constexpr uint16_t kMakerVendor = 0xC9B1;
constexpr uint16_t kBridgeDevice = 0x0790;
constexpr uint16_t kRootPortDevice = 0x07A0;
constexpr uint32_t kBridgeSlots = 31;
constexpr uint32_t kFirstBridgeDevice = 17;

// In a method whose arguments are a device's number and the code to send to it.
template <typename WriteName>
void NotifyIfNumberIs(AMLWriter& aml, uint32_t number, const WriteName& writeName) {
    aml.IfFirstArgumentIs(number, [&] { aml.Notify(), writeName(), aml.Argument(1); });
}

// A method without arguments that returns what a method of the DSDT does.
template <typename... Numbers>
void Forward(AMLWriter& aml, const char* name, const char* method, Numbers... numbers) {
    aml.Method(name, 0, [&] { aml.Return(), aml.Call(method, numbers...); });
}

// ---- Processors and memory ---------------------------------------------------------------------

void WriteProcessors(AMLWriter& aml) {
    const uint32_t count = platform.processors.Size();
    for (uint32_t cpu = 0; cpu < count; cpu++) {
        aml.Device(AMLNumberedName('C', cpu), [&] {
            aml.Name("_HID"), aml.String("ACPI0007");
            aml.NameInteger("_UID", cpu);
            if (platform.chipsetVersion & CHIPSET_CPU_HOTPLUG) {
                Forward(aml, "_MAT", "PMAT", cpu, platform.processors[cpu].apicId);
                Forward(aml, "_STA", "PSTA", cpu);
                aml.Method("_EJ0", 1, [&] { aml.Call("PEJT", cpu); });
            }
        });
    }
    aml.Method("NCPU", 2, [&] {
        for (uint32_t cpu = 0; cpu < count; cpu++) {
            NotifyIfNumberIs(aml, cpu, [&] { aml.Text(AMLNumberedName('C', cpu)); });
        }
    });
}

template <typename Visit>
void ForEachMemoryDevice(const Visit& visit) {
    MemoryRange range;
    for (uint32_t i = 0; Memory_GetRange(i, &range); i++) {
        if (range.isDevice) {
            visit(i, AMLNumberedName('M', i));
        }
    }
}

void WriteMemory(AMLWriter& aml) {
    ForEachMemoryDevice([&](uint32_t index, const char* name) {
        aml.Device(name, [&] {
            aml.Name("_HID"), aml.EisaId("PNP0C80");
            aml.NameInteger("_UID", index);
            Forward(aml, "_STA", "MSTA", index);
            Forward(aml, "_CRS", "MCRS", index);
            Forward(aml, "_PXM", "MPXM", index);
        });
    });
    aml.Method("NMEM", 2, [&] {
        ForEachMemoryDevice([&](uint32_t index, const char* name) {
            NotifyIfNumberIs(aml, index, [&] { aml.Text(name); });
        });
    });
}

// ---- PCI slots ---------------------------------------------------------------------------------

struct Bridge {
    uint32_t device;
    uint32_t function;
    uint32_t slots;
    AMLNumberedName name;

    // The number by which the process knows a slot.
    uint32_t SlotId(uint32_t slot) const {
        const bool isShort = device >= kFirstBridgeDevice && function == 0;
        return (isShort ? device - kFirstBridgeDevice : device << 3 | function) << 16 | slot;
    }
    // That which systems show. It is "pciSlotNumber" where the bridges lie in their usual order.
    uint32_t SlotNumber(uint32_t slot) const {
        return (device - (kFirstBridgeDevice - 1)) % 32 * 32 + function + slot;
    }
};

template <typename Visit>
void ForEachHotPlugBridge(const Visit& visit) {
    if (!(platform.chipsetVersion & CHIPSET_DEVICE_HOTPLUG)) {
        return;
    }
    for (const PCIFunction& f : PCI_GetFunctions()) {
        if (f.address >> 8 == 0 && f.vendor == kMakerVendor &&
            (f.device == kBridgeDevice || f.device == kRootPortDevice)) {
            visit(Bridge{.device = f.address / 8u,
                         .function = f.address % 8u,
                         .slots = f.device == kBridgeDevice ? kBridgeSlots : 1,
                         .name = AMLNumberedName('B', f.address)});
        }
    }
}

void WriteBridges(AMLWriter& aml) {
    ForEachHotPlugBridge([&](const Bridge& bridge) {
        aml.Device(bridge.name, [&] {
            aml.NameInteger("_ADR", bridge.device << 16 | bridge.function);
            for (uint32_t slot = 0; slot < bridge.slots; slot++) {
                aml.Device(AMLNumberedName('S', slot), [&] {
                    aml.NameInteger("_ADR", slot << 16);
                    aml.NameInteger("_SUN", bridge.SlotNumber(slot));
                    aml.Method("_EJ0", 1, [&] { aml.Call("SEJT", bridge.SlotId(slot)); });
                });
            }
        });
    });
}

void WriteSlotNotifier(AMLWriter& aml) {
    aml.Method("NSLT", 2, [&] {
        ForEachHotPlugBridge([&](const Bridge& bridge) {
            for (uint32_t slot = 0; slot < bridge.slots; slot++) {
                NotifyIfNumberIs(aml, bridge.SlotId(slot), [&] {
                    aml.Path("PCI0", bridge.name, AMLNumberedName('S', slot));
                });
            }
        });
    });
}

// ---- Devices that no bus announces -------------------------------------------------------------

void WriteSerialPort(AMLWriter& aml, uint32_t number, uint16_t port, int irq) {
    aml.Device(AMLNumberedName('U', number), [&] {
        aml.Name("_HID"), aml.EisaId("PNP0501");
        aml.NameInteger("_UID", number + 1);
        aml.Resources([&] { aml.Ports(port, 8), aml.IRQ(irq); });
    });
}

void WriteSerialPorts(AMLWriter& aml) {
    constexpr int kIRQs[] = {4, 3};
    for (uint32_t i = 0; i < Count(kSerialPorts); i++) {
        if (platform.hasSerial[i]) {
            WriteSerialPort(aml, i, kSerialPorts[i], kIRQs[i]);
        }
    }
    // The machine's file places COM3 and COM4: a status byte, the IRQ, the first port.
    constexpr uint8_t kPlaced = 0x8F;
    for (uint32_t i = 2; i < 4; i++) {
        const uint32_t place = ExtCfg_Read32(EXTCFG_SERIAL_PORTS + 4 * i);
        if (const int irq = place >> 8 & 0xFF; (place & 0xFF) == kPlaced && irq < 16) {
            WriteSerialPort(aml, i, place >> 16, irq);
        }
    }
}

void WriteParallelPorts(AMLWriter& aml) {
    for (uint32_t i = 0; i < Count(platform.parallel); i++) {
        const ParallelPort port = platform.parallel[i];
        if (port.base != 0) {
            aml.Device(AMLNumberedName('L', i), [&] {
                aml.Name("_HID"), aml.EisaId("PNP0400");
                aml.NameInteger("_UID", i + 1);
                aml.Resources([&] {
                    aml.Ports(port.base, 3);
                    if (port.irq < 16) {
                        aml.IRQ(port.irq);
                    }
                });
            });
        }
    }
}

void WriteLegacyDevices(AMLWriter& aml) {
    WriteSerialPorts(aml);
    WriteParallelPorts(aml);
    if (platform.hasFloppyController) {
        aml.Device("FDC0", [&] {
            aml.Name("_HID"), aml.EisaId("PNP0700");
            aml.Resources(
                [&] { aml.Ports(0x3F0, 6), aml.Ports(0x3F7, 1), aml.IRQ(6), aml.DMA(2); });
        });
    }
    if (ExtCfg_Read32(EXTCFG_HPET_ID) != 0) {
        aml.Device("HPET", [&] {
            aml.Name("_HID"), aml.EisaId("PNP0103");
            aml.Resources([&] { aml.Memory(ExtCfg_Read32(EXTCFG_HPET_ADDRESS), KiB); });
        });
    }
    aml.Device("MOUS", [&] {
        const uint32_t ownId = ACPI_GetSetting(ACPI_SETTING_MOUSE_ID, 0);
        if (ownId != 0) {
            aml.NameInteger("_HID", __builtin_bswap32(ownId));
        }
        aml.Name(ownId != 0 ? "_CID" : "_HID"), aml.EisaId("PNP0F13");
        aml.Resources([&] { aml.IRQ(12); });
    });
}

// The process keeps a number in a buffer of ours, which changes when the machine was copied or
// reverted. The register keeps the address only if the machine has that device.
void WriteGenerationCounter(AMLWriter& aml) {
    constexpr uint32_t kEnable = 1;
    const uint32_t buffer = Address(Memory_Allocate(kPageSize, kPageSize));
    ExtCfg_Write32(EXTCFG_GENERATION_COUNTER, buffer | kEnable);
    const bool exists = ExtCfg_Read32(EXTCFG_GENERATION_COUNTER) == (buffer | kEnable);
    if (exists) {
        aml.Device("GENC", [&] {
            aml.Name("_HID"), aml.String("ZRV0001");
            aml.Name("_CID"), aml.String("VM_Gen_Counter");
            aml.Name("ADDR"), aml.Package(buffer, 0);
        });
    }
    aml.Method("NGEN", 1, [&] {
        if (exists) {
            aml.Notify(), aml.Text("GENC"), aml.Argument(0);
        }
    });
}

}  // namespace

void ACPI_WriteSSDT(AMLWriter& aml) {
    aml.Scope("\\_SB_", [&] {
        aml.NameInteger("OSCC", ACPI_GetSetting(ACPI_SETTING_OSC_CONTROLS, kDefaultOSCControls));
        WriteProcessors(aml);
        WriteMemory(aml);
        WriteGenerationCounter(aml);
        aml.Scope("PCI0", [&] {
            WriteBridges(aml);
            aml.Scope("ISA0", [&] { WriteLegacyDevices(aml); });
        });
        WriteSlotNotifier(aml);
    });
}
