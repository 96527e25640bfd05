// What the power cycle asks of the layers above it: devices, screens and guest tools. They define
// these calls. Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>

// --- Screens and input ---

void SVGA_StopThread();        // when the virtual CPUs have stopped; waits for the thread's end
void MKSThread_Stop();         // after that
void MKSGrab_Hold(bool hold);  // keeps the input grab; nests
void MKS_SetOutputGPUCaps();   // the screens' start-up then prints what the host's GPU can do

// --- Disks ---

void Disk_PostPowerOn();       // the guest runs; with the VM lock held
void Disk_CheckMBR();          // the guest boots from a disk; virtual CPU's thread, VM lock held
bool Disk_LastIOWasMBR();      // the last access of any disk was to its boot record. Any thread.
bool Disk_AttachDEZAFilter();  // the host's cache of disk contents; true also where there is none

// --- Guest tools ---

void Tools_PostPowerOn();      // the guest runs; with the VM lock held
int Tools_GetRunningStatus();  // 0: not running
bool Tools_IsoImageExists();   // there are tools to install for the guest system
// False when the application ("toolbox") has never told its status. `leftCleanly` says that it
// ended in good order, when the status is 0.
bool Tools_GetAppStatus(const std::string& application, int* status, bool* leftCleanly);

// Has the guest's tools set its clock to the host's time, backwards too if that is asked for. Does
// nothing where the configuration forbids it.
void Tools_TimeSynchronize(bool backward);

enum ToolsStateChange : int {
    TOOLS_HALT = 1,
    TOOLS_REBOOT = 2,
    TOOLS_POWER_ON = 3,
    TOOLS_RESUME = 4,
    TOOLS_SUSPEND = 5,
};
// Asks the guest's tools for a change of state. False when they refuse; `done` (may be null) is
// called once otherwise.
bool ToolsRunningStatus_RequestStateChange(ToolsStateChange change, void (*done)(bool ok, void*),
                                           void (*suspend)(void*), void* data);
