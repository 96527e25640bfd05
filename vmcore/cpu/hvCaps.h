// What the host's processors offer for running virtual machines: Intel VT-x with EPT, or AMD-V with
// RVI.
//
// Main thread, once the process has read the host's features; any thread once the machine has
// powered on. The modules "HVEarly", "HV" and "HVLate" prepare what the monitor needs for it.
#pragma once

#include <cstdint>

struct CPUIDSet;
struct MSRCache;

bool HV_HostSupported();
bool HV_HostEnabled();       // by the firmware
bool HV_HostHWMMUCapable();  // nested page tables
// The host can let a guest run virtual machines of its own.
bool HV_HostSupportsVHV();

// Why the host can't run the machine: a message string with one "%s" for the product's name at
// most.
const char* HV_DiagnoseHost();
// Logs what the host's processors lack for that.
void HV_LogMissingFeatures();
// "Intel VT-x/EPT", "AMD-V" and so on, as a message string.
const char* HV_FeatureName(bool hwMMU);

// Interrupts can reach the guest without an exit.
bool HV_HostHasVirtualInterruptDelivery();

// ---- The guest's TSC ----

// Whether the hardware can run the guest's time-stamp counter at `guestHz` on one of `hostHz`.
bool HV_TSCScalingUsable(uint64_t guestHz, uint64_t hostHz);
// A ratio of counters, `fraction` / 2^`shift`, without the bits that the hardware can't represent.
uint32_t HV_MaskTSCRatio(uint32_t fraction, uint32_t shift);

// ---- VT-x within the guest ("VVT") ----

// How many of the registers from 0x480 on, which tell the guest what its VT-x can do, belong to a
// checkpoint.
int HV_VVTMSRCount();
// Whether this host offers what the shared variable "vvtMSRs", restored from a checkpoint, promised
// the guest. What it lacks is logged.
[[nodiscard]] bool HV_CheckVVTMSRs();

// ---- Reports ----

// Logs what a processor offers. `title` says whose it is.
void HV_LogCapabilities(const char* title, const CPUIDSet* cpu, const MSRCache* msrs);
