// The backdoor: the ports through which firmware, drivers and tools in the guest talk to the
// process.
//
// The guest executes IN or OUT on port 0x5658 with the magic value in EAX and a command in CX; many
// commands take a subcommand from the upper half of ECX. What the handler returns is the result of
// the IN. Port 0x5659 moves whole buffers with string I/O; there the command is in BX.
//
//     Backdoor_RegisterCommand(BACKDOOR_CMD_GET_DISK_GEO, "getDiskGeoDisable", GetGeometry, disk,
//                              Device_GetDefaultLock(), BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
//
// That call, its flags and the magic value are defined in qev/calls/backdoor.h.
#pragma once

#include <cstdint>

#include "qev/calls/backdoor.h"

inline constexpr uint16_t kBackdoorPort = 0x5658;
inline constexpr uint16_t kBackdoorHBPort = 0x5659;

// The commands of the devices.
enum BackdoorCommandNumber : int {
    BACKDOOR_CMD_APM = 2,
    BACKDOOR_CMD_GET_DISK_GEO = 3,
    BACKDOOR_CMD_GET_VERSION = 10,
    BACKDOOR_CMD_MONITOR_CONTROL = 16,
    BACKDOOR_CMD_GET_HW_VERSION = 17,
    BACKDOOR_CMD_OS_NOT_FOUND = 18,
    BACKDOOR_CMD_GET_UUID = 19,
    BACKDOOR_CMD_GET_MEM_SIZE = 20,
    BACKDOOR_CMD_PUT_CHAR = 25,
    BACKDOOR_CMD_INIT_SCSI_OPROM = 28,
    BACKDOOR_CMD_MESSAGE = 30,  // management/tools/rpc/guestMsg.h
    BACKDOOR_CMD_GET_IDTR = 31,
    BACKDOOR_CMD_GET_GDTR = 32,
    BACKDOOR_CMD_GET_LDTR_TR = 33,
    BACKDOOR_CMD_IS_ACPI_DISABLED = 34,
    BACKDOOR_CMD_PATCH_SMBIOS = 37,
    BACKDOOR_CMD_PATCH_ACPI_TABLES = 43,
    BACKDOOR_CMD_CHECK_FORCE_SETUP = 48,
    BACKDOOR_CMD_LAZY_TIMER_EMULATION = 49,
    BACKDOOR_CMD_BIOS_BBS = 50,
    BACKDOOR_CMD_IS_GUEST_DARWIN = 52,
    BACKDOOR_CMD_FIRMWARE_INIT = 64,
    BACKDOOR_CMD_ACPI_SERVICES = 65,
    BACKDOOR_CMD_EFI_SERIAL_CONSOLE = 69,
    BACKDOOR_CMD_ASK_DARWIN_MULTICORE = 70,
    BACKDOOR_CMD_FIRMWARE_ERROR = 71,
    BACKDOOR_CMD_ZULK_INFO = 72,
    BACKDOOR_CMD_EFI_BOOT_CONFIG = 73,
    BACKDOOR_CMD_GET_HW_MODEL = 74,
    BACKDOOR_CMD_GET_SVGA_CAPS = 75,
    BACKDOOR_CMD_GET_X2APIC = 76,
    BACKDOOR_CMD_SET_PCI_HOLE = 77,
    BACKDOOR_CMD_GET_PCI_HOLE = 78,
    BACKDOOR_CMD_GET_PCI_BAR = 79,
    BACKDOOR_CMD_GENERATE_SYSTEM_ID = 80,
    BACKDOOR_CMD_SECURE_BOOT = 89,
    BACKDOOR_CMD_FIRMWARE_UPDATE = 93,
    BACKDOOR_CMD_PUT_12_CHARS = 95,
};
inline constexpr int kBackdoorCommands = 96;

// For handlers: the upper half of the caller's ECX.
uint32_t Backdoor_GetSubcommand();
// For handlers that any code may call: whether the caller could have called a command without
// flags. Logs when it couldn't.
bool Backdoor_IsCallerPrivileged();

// Serves a whole transfer of `count` elements of `size` bytes, on the virtual CPU's thread.
// `direction` is an IOSpaceDirection (vmcore/ports/ioSpace.h).
using BackdoorHBHandler = void (*)(void* data, uint32_t count, uint32_t size, uint32_t direction,
                                   void* buffer);
inline constexpr int kBackdoorHBCommands = 2;
// As Backdoor_RegisterCommand, for the high-bandwidth port. Any guest code may call there.
void Backdoor_RegisterHBCommand(int command, const char* isolation, BackdoorHBHandler handler,
                                void* data, MXUserRecLock* lock);

// Tell the monitor whether the guest would learn anything if it asked on one of the 8 channels of
// guest RPC, or of guest messages: there is a message, or the channel is closed. All are at
// power-on and after a reset.
void Backdoor_SetRpcChannelFlag(bool hasNews, unsigned channel);
void Backdoor_SetMsgChannelFlag(bool hasNews, unsigned channel);

// The firmware can't move the PCI hole any more, until the next reset. With the default device
// lock.
void Backdoor_LockPCIHole();
