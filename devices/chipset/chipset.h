// The chipset: which model the machine has, what it can do, and the services that other devices
// get from it. There is one model, an Intel 440BX with a PIIX4 (cs440bx.h).
//
// The version and the PCI hole follow from the configuration and may be asked for at any time. The
// rest exists from the power-on of "Chipset" to the machine's power-off; it takes the chipset's
// lock, the default device lock, itself.
#pragma once

#include <cstdint>

#include "devices/pci/pci.h"
#include "qev/calls/chipset.h"  // Chipset_GetVersion

struct CheckpointState;

enum ChipsetType : int { CHIPSET_440BX = 0 };
ChipsetType Chipset_GetType();

// Gives the header the subsystem ids of the machine's own functions, or none where the
// configuration asks for that.
void Chipset_SetSubsystemIds(PCIConfigHeader* header);

// ---- The model's operations --------------------------------------------------------------------

// The functions of the south bridge, device 7 of bus 0, and their handles.
enum ChipsetFunction : uint32_t {
    CHIPSET_FUNCTION_ISA = 0,
    CHIPSET_FUNCTION_IDE = 1,
    CHIPSET_FUNCTION_UHCI = 2,
    CHIPSET_FUNCTION_PM = 3,
    CHIPSET_FUNCTION_VMCI = 7,
};
inline constexpr PCIHandle kChipsetHandleISA = PCIHandle::Fixed(4);
inline constexpr PCIHandle kChipsetHandleVMCI = PCIHandle::Fixed(5);
inline constexpr PCIHandle kChipsetHandleUHCI = PCIHandle::Fixed(6);
inline constexpr PCIHandle kChipsetHandleIDE = PCIHandle::Fixed(7);

struct ChipsetPCIFunction {
    PCIConfigAccessFn handler;
    void* context;
    Device* owner;
};

// The firmware's ROM, which ends at 4 GiB and which the guest can't write.
struct ChipsetBiosRom {
    uint8_t* bytes;   // zeros until the flash ROM device has loaded the image
    uint32_t region;  // of physMem.h
    uint32_t size;    // 512 KiB, or 2 MiB for EFI
};

inline constexpr uint32_t kChipsetSleepButton = 2;  // for Chipset_PressButton
enum class ChipsetSleepKind : uint32_t { SleepButton = 0 };

// Only the functions below call through the table. No slot is null.
struct ChipsetOps {
    bool (*powerOn)();
    void (*setGlobalSMISource)(bool raise);
    PCIFunction* (*registerPCIFunction)(const ChipsetPCIFunction& function, uint32_t number,
                                        PCIHandle handle);
    bool (*isOnlineStandby)();
    ChipsetBiosRom* (*getBiosRomRegion)();
    bool (*pressButton)(uint32_t button);
    void (*setGPESource)(uint32_t source, bool asserted);
    bool (*sleepRequest)(ChipsetSleepKind kind);
    bool (*pciHotPlugReady)();
    void (*pciHotPlugNotify)(int32_t bridgeId, uint32_t device, bool add);
};

void Chipset_SetGlobalSMISource(bool raise);
// Null when the function's number is taken.
PCIFunction* Chipset_RegisterPCIFunction(const ChipsetPCIFunction& function, uint32_t number,
                                         PCIHandle handle);
// Whether a guest in S1 idles in the running machine, rather than being suspended with it.
bool Chipset_IsOnlineStandby();
ChipsetBiosRom* Chipset_GetBiosRomRegion();
// Other buttons than the sleep button are those of hotButton.h. False when the guest has none such.
bool Chipset_PressButton(uint32_t button);
// General-purpose event 9 is asserted while any of the sources 0 to 31 is.
void Chipset_SetGPESource(uint32_t source, bool asserted);
bool Chipset_SleepRequest(ChipsetSleepKind kind);  // false unless the guest is in ACPI mode
// Whether the firmware's ACPI code serves hot plug; if not, the guest listens to the root ports.
bool Chipset_PCIHotPlugReady();
void Chipset_PCIHotPlugNotify(int32_t bridgeId, uint32_t device, bool add);

// ---- The PCI hole: the addresses below 4 GiB that have no main memory --------------------------

extern uint32_t pciHoleDynStartMB;  // where the firmware wants it to begin; 0: it hasn't said

// Its first page. A configuration that puts it outside 4 to 4,064 MB gets the nearer of the two.
uint64_t Chipset_GetPCIHoleStart();
void Chipset_SetPCIHoleDynStart(uint64_t page);  // kept in the configuration
[[nodiscard]] bool Chipset_CheckpointPCIHole(CheckpointState* state);
bool Chipset_PCIHoleRemap();  // whether the memory that it covers appears above 4 GiB

// ---- Requests of the guest ---------------------------------------------------------------------
//
// On a virtual CPU's thread, with the VM lock held. Both return before it has happened.

void Chipset_GuestInitiatedPowerOff();
void Chipset_GuestInitiatedHardReset();

// ---- For the firmware's ACPI services ----------------------------------------------------------

// The guest can't move the power-management ports any more, until the machine is reset.
void PIIX4PM_Lock();
