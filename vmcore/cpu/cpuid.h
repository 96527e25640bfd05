// The processors of the host and of the guest, as the instruction CPUID describes them.
//
// The guest's is made from the host's in steps:
//
//     each processor of the host     hostCpuid.h
//     the host                       what they have in common
//     the host for machines          less what can't be virtualized, plus what every virtual CPU
//                                    has, under the host's feature masks (featureCompat.h)
//     the guest                      under the mask strings (lib/cpuid/cpuidMask.h) and the
//                                    machine's feature masks, with a topology and leaves of its own
//                                    (guestCpuid.h); or what a checkpoint brings
//
// Main thread; the getters on any thread once the machine has powered on.
#pragma once

#include <cstdint>

#include "lib/cpuid/cpuidArray.h"
#include "lib/cpuid/cpuidSet.h"
#include "vmcore/sharedArea.h"

struct CheckpointState;
struct MSRCache;

// ---- The host ----

// Never null; empty until the process has started the modules "CPUID" and "CPUIDLate".
const CPUIDSet* CPUID_GetHost();
const CPUIDSet* CPUID_GetHostForVM();

int CPUID_NumHostCPUs();

// What a processor offers for running virtual machines, by its CPUID and the registers of
// MSR_GetHostCache (vmcore/cpu/msr.h). Each needs what the one before it needs.
bool CPUID_IsHVEnabled(const CPUIDSet* set, const MSRCache* msrs);  // by the firmware
bool CPUID_IsHVCapable(const CPUIDSet* set, const MSRCache* msrs);
bool CPUID_IsHWMMUCapable(const CPUIDSet* set, const MSRCache* msrs);  // nested page tables
// It has what a guest needs for virtual machines of its own, be it enabled or not.
bool CPUID_IsVHVCapable(const CPUIDSet* set, const MSRCache* msrs);

// The widest physical address that a processor of the host has, in bits.
int CPUID_GetHostMaxPhysAddrBits();
// The lowest of all processors, as IA32_BIOS_SIGN_ID holds it: Intel's revisions are the upper
// half. 0 when unknown.
uint64_t CPUID_GetMinMicrocode();
// CPUID can be made to fault outside the kernel.
bool CPUID_HostHasCPUIDFaulting();

// ---- The guest ----

// Never null; empty until a checkpoint is restored or "CPUID" powers on, and after power-off.
const CPUIDSet* CPUID_GetGuest();
// What each virtual CPU shows, with its own APIC id.
inline constexpr SharedPerVCPU<CPUIDArray> kSharedGuestCPUID{"guestCPUID"};

// How many virtual CPUs share a socket, from the configuration. 0 when that can't be, with a
// message to the user. With `quiet` 1 is taken instead, and the first answer holds until power-off.
int CPUID_GetCoresPerSocket(bool quiet);
// For a checkpoint: false when another number has been decided already.
[[nodiscard]] bool CPUID_SetCoresPerSocket(int cores);
// The number by which interrupts reach a virtual CPU where it follows the topology.
uint32_t CPUID_VCPUToAPICID(int vcpu);
// The firmware is to hand the processors to the guest in x2APIC mode.
bool CPUID_X2APICHandoff();

// Tells the guest where the memory of its enclaves is. Both are multiples of the page size.
void CPUID_SetSGXEPC(uint64_t base, uint64_t size);
// Whether the guest sees AMD's further registers of the local APICs.
void CPUID_SetAltMovCR8(bool on);

// Saves the guest's CPUID, or restores it and checks that this host can provide it. A
// CheckpointResult; CHECKPOINT_IO_ERROR, with messages, when the host is unfit.
int32_t CPUID_Checkpoint(CheckpointState* state);
bool CPUID_SaveNeeded(void* data);  // never: it doesn't change

// Forgets the guest and its cores per socket.
void CPUID_PowerOff();
