// What of the guest's desktop clients show on the host's: its menu, tray icons, trash and windows.
// Main thread.
//
// All return false when nothing could be published, which is logged.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>

// ---- Menu, trash and tray ----------------------------------------------------------------------

// Counts a change of the guest's launch menu, which concerns these folders.
bool QEVVmdb_SetLaunchMenuChange(std::span<const std::string> folderKeys);
bool QEVVmdb_SetTrashFolderState(bool empty);

struct QEVVmdbTrayIcon {
    struct Image {
        uint32_t width;
        uint32_t height;
        std::span<const uint8_t> png;
    };
    std::string id;  // the guest's. Texts that aren't UTF-8 are refused.
    std::optional<Image> image;
    std::optional<std::string> tooltip;
    std::optional<std::string> blacklistKey;
};
bool QEVVmdb_AddTrayIcon(const QEVVmdbTrayIcon& icon);  // up to 32
// Changes what the icon has, and leaves the rest. True also for an icon that isn't there.
bool QEVVmdb_UpdateTrayIcon(const QEVVmdbTrayIcon& icon);
bool QEVVmdb_DeleteTrayIcon(const std::string& id);
bool QEVVmdb_ClearTrayIcons();

// ---- Windows -----------------------------------------------------------------------------------

bool QEVVmdb_AddWindowContents(uint32_t windowId, uint32_t width, uint32_t height,
                               std::span<const uint8_t> png);
// False for an operation without a name.
enum class UnityOperation : int32_t { Minimize = 1 };
bool QEVVmdb_RequestUnityOperation(uint32_t sequence, uint32_t windowId, UnityOperation operation);
std::optional<std::string> QEVVmdbUnityOpToString(UnityOperation operation);
std::optional<UnityOperation> QEVVmdbUnityOpFromString(const std::string& name);
// Where the guest's window server listens.
bool QEVVmdb_SetUnityPbrpcServer(int32_t addressFamily, const std::string& address, int32_t port);
// False while no user interface is connected.
bool QEVVmdb_AddUnityUpdate(std::span<const uint8_t> update);
