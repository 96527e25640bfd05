// How the firmware boots: settings that it reads through the backdoor, and that management clients
// read and change through the device "Bios".
#pragma once

// The firmware's setup screens come up at the next start, or not. Any thread.
void Bios_SetBiosForceSetupOnce(bool force);

// For the backdoor's power-on.
void Bios_RegisterCommands();
