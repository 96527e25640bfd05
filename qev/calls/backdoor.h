// Calls into the guest's backdoor port, for the layers below, which can't include the owner's own
// headers. Main thread, unless said otherwise.
#pragma once

#include <cstdint>

struct MXUserRecLock;

enum BackdoorCmdFlags : uint32_t {
    BACKDOOR_VM_LOCK = 0x2,        // the handler runs with the VM lock held
    BACKDOOR_ANY_PRIVILEGE = 0x8,  // all guest code may call, also that of nested guests
};
// Serves a command of the guest's backdoor port on the virtual CPU's thread; the result is what the
// guest reads. `isolation` names the setting that forbids the command; it then has no handler.
// `lock` may be null.
using BackdoorHandler = uint32_t (*)(void* data);
void Backdoor_RegisterCommand(int command, const char* isolation, BackdoorHandler handler,
                              void* data, MXUserRecLock* lock, uint32_t flags);
// The calling virtual CPU has asked something that firmware asks while it starts. Nothing happens
// unless it runs firmware: in real mode, with CS 0xF000.
void Backdoor_NoteFirmwareCall();

// The last value that the guest has reported through the backdoor. Any thread, with any lock held.
uint64_t Backdoor_GetLastGuestValue();
