// The local socket over which the machine's user interface talks to the MKS, one at a time. What it
// says is the business of lib/mksControl.
//
// Its file is in a directory that only the machine's user can use, "/tmp/zorvan-USER/mksctrl". If
// somebody else has taken that, it is "/tmp/zorvan-USER-NUMBER/mksctrl".
// Name and secret stay the same as long as the process lives, and management clients may read them.
//
// With the MKS lock held, but where a call says otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/mksControl/mksControl.h"

// Any thread, with any lock held.
std::string MKSControlSocket_GetName();
std::span<const uint8_t, MKS_CONTROL_SECRET_SIZE> MKSControlSocket_GetSecret();

// Called on the MKS thread with the MKS lock held.
struct MKSControlSocketCallbacks {
    void (*connected)();
    // With the GL lock held, too. False to disconnect.
    bool (*received)(std::span<const uint8_t> bytes);
    void (*disconnected)();
};

// False, with the reason in the log, when there can't be such a socket.
[[nodiscard]] bool MKSControlSocket_Open(const MKSControlSocketCallbacks& callbacks);
void MKSControlSocket_Close();
// The machine restarts, and the MKS with it: the socket stays open, and what comes meanwhile waits.
// Continue returns false when it wasn't open.
void MKSControlSocket_Pause();
bool MKSControlSocket_Continue();
// Copies the bytes. Without a connection they are dropped.
void MKSControlSocket_Write(std::span<const uint8_t> bytes);
