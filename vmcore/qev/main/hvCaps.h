// What the host's processors offer for running virtual machines.
//
// Main thread, once the process has read the host's features.
#pragma once

#include <cstdint>
#include <string>

bool HV_HostSupported();
bool HV_HostEnabled();       // by the firmware
bool HV_HostHWMMUCapable();  // nested page tables

// Why the host can't run the machine: a message string with one "%s" for the product's name at
// most.
const char* HV_DiagnoseHost();

// Whether the hardware can run the guest's time-stamp counter at `guestHz` on one of `hostHz`.
bool HV_TSCScalingUsable(uint64_t guestHz, uint64_t hostHz);
// A ratio of counters, `fraction` / 2^`shift`, without the bits that the hardware can't represent.
uint32_t HV_MaskTSCRatio(uint32_t fraction, uint32_t shift);
