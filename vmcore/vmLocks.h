// The two locks of the whole machine, shared with the monitor: "userlevelLock" (rank 1000), the VM
// lock, and "bigDeviceLock" (rank 1101), lent to devices without a lock of their own.
//
// The "Mutex" module makes them at power-on, with the layer of shared locks, and puts them into the
// VM record (qev/main/vm.h).
#pragma once

struct Device;

// Whether the locks exist: after "Mutex" has powered on and before it powers off. Any thread.
bool VMLocks_Ready();

// The module's power-off. The caller holds the VM lock, which is destroyed with that hold.
void VMLocks_PowerOff(Device* device);
