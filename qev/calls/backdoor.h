// The registry of the guest's backdoor commands, as far as the layers below the devices use it. The
// port and the rest of the interface are defined in devices/firmware/backdoor.h.
#pragma once

#include <cstdint>

struct MXUserRecLock;

inline constexpr uint32_t kBackdoorMagic = 0x51455668;
// The answer of a command that is unknown, refused, or has no value to give.
inline constexpr uint32_t kBackdoorUnavailable = 0xFFFFFFFF;

// Without flags only privilege level 0 of the guest itself may call.
enum BackdoorCmdFlags : uint32_t {
    BACKDOOR_VM_LOCK = 0x2,        // the handler runs with the VM lock held
    BACKDOOR_ANY_PRIVILEGE = 0x8,  // all guest code may call, also that of nested guests
    BACKDOOR_NESTED = 0x10,        // privileged code of nested guests may call, too
};

// Serves a command on the virtual CPU's thread; the result is what the guest reads. Arguments and
// further results are in the registers (vmcore/cpu/vcpuRegisters.h).
using BackdoorHandler = uint32_t (*)(void* data);

// `command` is below 96; a later registration replaces an earlier one, and all end at power-off.
// `isolation` names the setting that forbids the command, which then has no handler. `lock` is held
// around the handler, inside the VM lock, and may be null. Main thread, while the machine powers on
// or its virtual CPUs are paused.
void Backdoor_RegisterCommand(int command, const char* isolation, BackdoorHandler handler,
                              void* data, MXUserRecLock* lock, uint32_t flags);

// The calling virtual CPU has asked something that firmware asks while it starts. For a BIOS that
// doesn't announce its start, which is taken to run in real mode with CS 0xF000, this stands for
// the announcement.
void Backdoor_CheckLegacyFirmwareInit();

// The entry point that a ZUL kernel in the guest has reported, or 0. Any thread, with any lock
// held.
uint64_t Backdoor_GetZulkEntryPoint();
