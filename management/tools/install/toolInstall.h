// Installing the tools in the guest, or upgrading them. There are two ways:
//
//     by a disc       the tools' image is inserted into a drive of the machine in place of what
//                     that holds. The user or the guest starts the installer, which reports its
//                     end; the drive gets its old disc back
//     by the guest    an upgrader from the image is copied into the guest and started there. It
//                     asks for the whole image, which it installs
//
//     IDLE ──► BEGINNING ──► INSERTED ──► COPYING ──► INSTALLING ──► IDLE
//                               │        (by the guest only)          ▲
//                               └──────────► ENDING ──────────────────┘
//
//     toolInstall.cc        the states, what clients and the guest ask for, checkpoints
//     toolInstallMedia.cc   the drive
//     toolInstallGuest.cc   the copies into the guest
//     qev/calls/tools.h     starting and cancelling
//
// Main thread.
#pragma once

#include "qev/calls/tools.h"

// By the guest. False when it can't.
bool ToolInstall_StartAutoUpgrade();
// The next upgrade that the guest begins asks nobody.
void ToolInstall_SetQuietOnce(bool quiet);
