// The modules through which clients control the machine as a whole. They are there from early in
// the power-on to the power-off. Main thread.
#pragma once

void ZoradPowerState_Register();
void ZoradPowerState_GuestRebooted();  // publishes it

void ZoradHotPlugManager_Register();
void ZoradVMVariable_Register();
