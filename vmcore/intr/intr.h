// Interrupt lines, signals between processors, and the interrupt controllers' settings.
//
// The controllers themselves, two 8259s, the I/O APIC and the local APICs, belong to the monitor.
// The process counts who asserts a line and tells the monitor when that changes. Lines 0 to 15 are
// those of the ISA bus; 16 to 23 are PCI's, each routed to an input of the 8259s.
//
// A device that only has a line keeps a level of its own, under its lock, and sets it here. One
// that can send messages instead uses intrSource.h.
//
// From the power-on of "Intr" on, on any thread. The calls take "intrLock" (rank 1996) themselves.
// No interrupt may change while the machine is being saved, except by a reset of the devices: that
// ends the process.
#pragma once

#include <cstdint>
#include <vector>

struct CheckpointState;
struct TimeTrackerClient;
struct VCPUSet;

// ---- Lines -------------------------------------------------------------------------------------

inline constexpr uint32_t kIntrLines = 32;
inline constexpr uint32_t kIntrFirstPCILine = 16;
inline constexpr uint32_t kIntrPCILines = 8;
inline constexpr uint32_t kIntrNoLine = 255;  // accepted everywhere: only the level is kept
inline constexpr uint8_t kIntrNoPICInput = 255;

void Intr_InitLine(uint32_t* level);  // not asserted
// True when the level has changed. An assertion that is taken back before the monitor has looked
// goes unnoticed: pulses go through Intr_PostEdge.
bool Intr_SetLevel(uint32_t line, uint32_t* level, bool asserted);
void Intr_Lower(uint32_t line, uint32_t* level);  // nothing while the machine is stopped
void Intr_PostEdge(uint32_t line);                // a pulse
// Saves the level, or restores it and asserts the line again. `item` is the name of its item.
void Intr_CheckpointLine(CheckpointState* state, uint32_t line, const char* item, uint32_t* level);

// Routes a PCI line to an input of the 8259s, or to none.
void Intr_SetPCIRoute(uint32_t line, uint8_t input);

// ---- Processors --------------------------------------------------------------------------------

void Intr_SendNMI(int vcpu);
void Intr_SendSMI(const VCPUSet& vcpus);
// Without those that take no SMI.
VCPUSet Intr_FilterVCPUSet(const VCPUSet& vcpus);

uint32_t Intr_VCPUToApicId(int vcpu);
// The same for all virtual CPUs, by number, before the module is powered on.
std::vector<uint32_t> Intr_GetConfiguredApicIds();

// ---- Hints -------------------------------------------------------------------------------------
//
// Whoever delivers an interrupt on the monitor's behalf must know when the guest sends it
// elsewhere.

inline constexpr int kIntrFirstVectorHint = 128;  // to 255

// `function` is called with the slot's number when the target of its interrupt has changed; any
// thread, without a lock, and possibly once more when it has just been unregistered. Each slot has
// one at most.
using IntrHintFn = void (*)(void* data, int slot);
void Intr_RegisterHintCallbacks(int firstSlot, int count, IntrHintFn function, void* data);
void Intr_UnregisterHintCallbacks(int firstSlot, int count);

// ---- APIC timers -------------------------------------------------------------------------------

TimeTrackerClient* Intr_GetApicTimerClient(int vcpu);
// For `durationUs` of virtual time the timers of the local APICs advance by at least `progressUs`
// at each interrupt. `flag` goes to the time tracker meanwhile. Main thread.
void Intr_OverrideApicTimerProgress(uint32_t progressUs, bool flag, uint32_t durationUs);
void Intr_EndApicTimerOverride();  // at once
