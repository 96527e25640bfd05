// What the host's processors offer for running virtual machines.
//
// Main thread, once the process has read the host's features.
#pragma once

#include <string>

bool HV_HostSupported();
bool HV_HostEnabled();       // by the firmware
bool HV_HostHWMMUCapable();  // nested page tables

// Why the host can't run the machine: a message string with one "%s" for the product's name at
// most.
const char* HV_DiagnoseHost();
