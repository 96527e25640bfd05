// ACPI's general-purpose events 0 to 63: their status and enable bits.
//
// An event is asserted by its source, which sets its status; the guest can clear that only when the
// source has let go. The power management shows the guest the first 16, and raises the SCI.
//
// From the power-on of "AcpiGPE" to the machine's power-off, with the default device lock held or
// while no virtual CPU runs.
#pragma once

#include <cstdint>

struct CheckpointState;

enum class AcpiGPEWake { No, Yes };  // whether it can wake the machine from a sleep state

// Only registered events can be enabled.
void AcpiGPE_RegisterEvent(uint32_t event, AcpiGPEWake wake);
void AcpiGPE_UnregisterEvent(uint32_t event);

void AcpiGPE_Assert(uint32_t event);
void AcpiGPE_Deassert(uint32_t event);

// The guest's accesses to 32 bits from byte `offset` on. Offsets above 5 read 0 and ignore writes.
uint32_t AcpiGPE_ReadStatus(uint32_t offset);
uint32_t AcpiGPE_ReadEnable(uint32_t offset);
void AcpiGPE_WriteStatus(uint32_t offset, uint32_t value);  // a 1 clears
void AcpiGPE_WriteEnable(uint32_t offset, uint32_t value, uint32_t size);

// `callback` is called, within the call that has caused it, when the answers below may have
// changed. Null removes it.
void AcpiGPE_SetSCICallback(void (*callback)(void* data), void* data);
bool AcpiGPE_SCIPending();  // an enabled event has its status set
bool AcpiGPE_AnyStatus();
bool AcpiGPE_WakePending();  // among events 0 to 7

// The block has its own checkpoint group; the power management's holds the same items.
void AcpiGPE_Checkpoint(CheckpointState* state);
bool AcpiGPE_IsModified();  // since the last checkpoint
