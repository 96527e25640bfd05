// The host's mapping between the names of networks that users see and the devices behind them.
//
// The file is a dictionary of pairs; a network with several devices has several numbers:
//
//     network0.name = "Lab"
//     network0.device = "vmnet3"
//
// A device belongs to one network at most. The device "Lab.5" refers to the network "Lab": it is
// that network's first device with ".5" behind it. Where a device is looked for, a text with "*"
// matches every device that begins with what is before the "*". Names compare with case.
//
// Other processes share the file, under its lock. A mapping belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

inline constexpr char kNetmapPath[] = "/etc/zorvan/netmap.conf";

struct NetmapNetwork {
    std::optional<std::string> name;
    std::vector<std::string> devices;  // in the order in which they were added
    std::vector<int> numbers;          // under which the file had it
};

struct Netmap {
    std::string path;
    int64_t modTime = 0;                  // of the file when it was loaded
    std::vector<NetmapNetwork> networks;  // newest first
};

// Empty when the file is absent, locked for too long or malformed. The second call creates a file
// that is absent.
std::optional<Netmap> Netmap_Open(const std::string& path);
std::optional<Netmap> Netmap_OpenAlways(const std::string& path);
// The mapping is empty after a failure.
[[nodiscard]] bool Netmap_Reload(Netmap* mapping);

enum class NetmapSaveMode : bool { IfUnchanged, Force };
enum class NetmapSaveResult : int {
    Saved = 0,
    Failed = 5,
    FileChanged = 8,  // since it was loaded, if only by an earlier save; nothing was written
};
[[nodiscard]] NetmapSaveResult Netmap_Save(const Netmap& mapping, NetmapSaveMode mode);

bool Netmap_FindDevice(const Netmap& mapping, std::string_view device);
bool Netmap_NetworkExists(const Netmap& mapping, std::string_view name);
std::optional<std::string> Netmap_GetNetworkForDevice(const Netmap& mapping,
                                                      std::string_view device);
// The network's first device, with one reference resolved.
std::optional<std::string> Netmap_GetDeviceForNetwork(const Netmap& mapping, std::string_view name);
std::vector<std::string> Netmap_GetNetworkNames(const Netmap& mapping);  // newest first
std::vector<std::string> Netmap_GetDevices(const Netmap& mapping, std::string_view name);

// All are false, and change nothing, when what they name is absent or what they would make exists.
// A network comes with its first device and goes with its last one.
bool Netmap_AddDevice(Netmap* mapping, std::string_view name, std::string_view device);
bool Netmap_RemoveDevice(Netmap* mapping, std::string_view name, std::string_view device);
bool Netmap_RenameDevice(Netmap* mapping, const std::string& from, const std::string& to);
// References to the network follow it; networks that refer to it go with it.
bool Netmap_RenameNetwork(Netmap* mapping, const std::string& from, const std::string& to);
bool Netmap_RemoveNetwork(Netmap* mapping, const std::string& name);
