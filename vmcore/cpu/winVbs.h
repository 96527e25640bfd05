// Windows guests that protect themselves with virtualization (VBS). They control which code may run
// in which mode; where the host's processor can't, the monitor simulates it.
//
// Main thread.
#pragma once

bool WinVBS_IsEnabled();        // the machine is set up for such a guest
bool WinVBS_SimMBXPermitted();  // the machine may use the simulation
bool WinVBS_SimMBXEnabled();    // and needs it on this host
