// What the VGA's files share in the process.
#pragma once

#include <atomic>

#include "devices/vga/vgaShared.h"

struct VGAUser {
    VGAShared* shared = nullptr;  // null while the machine has no VGA
    uint8_t* memory = nullptr;    // the four planes
    // While a checkpoint holds the machine, the monitor takes no messages. Guarded by the shared
    // user lock, like `refreshMissed`.
    bool isStunned = false;
    bool refreshMissed = false;
};
extern VGAUser vgaUser;

// Has the monitor look at registers and memory anew, and ask for a picture. With the user lock
// held.
void VGARefresh();

// vgaScreen.cc: the VGA's part of the screen begins and ends with the machine.
void VGAScreenPowerOn();
void VGAScreenPowerOff();
