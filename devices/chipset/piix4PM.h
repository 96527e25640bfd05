// The PIIX4's power management, PCI function 00:07.3: the ACPI registers with the SCI and the sleep
// states, the sources of SMIs, and an SMBus controller with the memory modules' EEPROMs.
//
// For the chipset's other parts; devices use devices/chipset/chipset.h. Each call takes the
// chipset's lock. A reset leaves the registers as they are.
#pragma once

#include <cstdint>

struct CheckpointState;
struct Device;
struct PCISlot;

void PIIX4PM_Create(Device* chipset, PCISlot* slot);
void PIIX4PM_Destroy();

// The virtual CPUs are about to start: a guest that had the machine suspended wakes up.
void PIIX4PM_Resume();
// For the machine's reset: undoes PIIX4PM_Lock, and ends a standby.
void PIIX4PM_ResetLock();

void PIIX4PM_Checkpoint(CheckpointState* state);
bool PIIX4PM_SaveNeeded();

void PIIX4PM_APMControlWritten();  // may raise an SMI
void PIIX4PM_SetGlobalSMISource(bool raise);
void PIIX4PM_SetGPESource(uint32_t source, bool asserted);
bool PIIX4PM_PressButton();  // the one fixed button; false unless the guest is in ACPI mode
bool PIIX4PM_IsOnlineStandby();
