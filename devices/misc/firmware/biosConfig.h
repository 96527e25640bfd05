// How the firmware boots: settings that it reads through the backdoor, and that management clients
// read and change through the device "Bios".
#pragma once

#include <cstdint>
#include <optional>
#include <string>

struct MsgList;

enum BiosFirmwareType : int32_t { FIRMWARE_BIOS = 0, FIRMWARE_EFI = 1 };
enum BiosNetworkBootProtocol : int32_t { NETWORKBOOT_INET = 0, NETWORKBOOT_INET6 = 1 };

// What management clients see. Delays are milliseconds.
struct BiosFields {
    BiosFirmwareType firmware;
    BiosNetworkBootProtocol networkBootProtocol;
    int32_t biosBootDelay;
    int32_t biosBootRetryDelay;
    std::optional<std::string> biosBootDeviceClasses;  // "allow:cd,hd" or "deny:net"
    std::optional<std::string> biosBootOrder;          // "cdrom,hdd,ethernet0"
    std::optional<std::string> biosHddOrder;           // "sata0:1,ide0:0"
    bool biosBootRetryEnabled;
    bool biosForceSetupOnce;
    bool efiLegacyBootEnabled;
    bool efiSecureBootEnabled;
};
BiosFields Bios_GetFields();

// The clients' operations: each changes a setting, writes the machine's file and publishes both.
// False, with a message and without a change, for a value that isn't valid. Null removes an order.
// Main thread.
[[nodiscard]] bool Bios_SetBiosBootDelay(int32_t delayMs, MsgList* messages);
[[nodiscard]] bool Bios_SetBiosBootRetryDelay(int32_t delayMs, MsgList* messages);
void Bios_SetBiosBootRetryEnabled(bool enabled);
void Bios_SetBiosForceSetupOnce(bool force);  // also on a virtual CPU's thread
void Bios_SetBiosBootOrder(const char* order);
void Bios_SetBiosHddOrder(const char* order);
void Bios_SetEFILegacyBootEnabled(bool enabled);
[[nodiscard]] bool Bios_SetFirmware(int32_t firmwareType, MsgList* messages);
[[nodiscard]] bool Bios_SetNetworkBootProtocol(int32_t protocol, MsgList* messages);

// For the backdoor's power-on.
void Bios_RegisterCommands();
