// Which tools the guest has, how they compare with those that the host ships, and whether they are
// to be upgraded.
//
//     the guest reports a version ──► it is recorded, also on the machine's disks
//            │
//            └► its manifest is copied ──► compared on a worker thread (lib/toolsversion)
//                                                    │
//     clients see the status ◄───────────────────────┴──► an upgrade starts, if the policy says so
//
// Main thread, with the VM lock, unless said otherwise.
#pragma once

#include <cstdint>
#include <string>

#include "devices/disk/disk.h"
#include "lib/toolsversion/toolsVersion.h"
#include "qev/calls/tools.h"

// The version of the tools that the host ships, packed as ToolsVersionGuest has it: 10.3.10.
inline constexpr uint32_t kPackagedToolsVersion = 10 << 10 | 3 << 5 | 10;

// As the guest has reported them since the power-on, else as the disks have them.
DiskToolsVersion Tools_GetVersionAndType();

// After a report the comparison can lead to an upgrade; after an installation clients are told that
// it is news.
enum class ToolsManifestReason { Report, Installation };
void Tools_CopyGuestManifest(ToolsManifestReason reason);
void Tools_PublishManifestInfo(const std::string& manifest, ToolsManifestReason reason);
void Tools_BumpUpdateCounter();  // clients see that there are other tools

bool Tools_IsAutoUpgradeAllowedByPolicy();
// TOOL_INSTALL_SUCCESS when the tools can upgrade themselves and would get better ones.
ToolInstallError Tools_FindUpgradeObstacle();
// Without the tools' own means, by a program that the machine starts in the guest.
bool Tools_IsRunProgramUpgradeSupported();
bool Tools_IsUpgradeAtShutdownEnabled();

// An upgrade isn't considered again until the guest starts anew.
void Tools_SetAutoupgradeChecked(bool checked);

// What the upgrader in the guest understands.
int32_t Tools_GetAutoUpgradeVersion();
bool Tools_GetUpgraderParametersSupported();
void Tools_SetUpgraderParametersSupported(bool supported);

// The guest has told how many seconds it has been up. One that is below the last has started anew.
void Tools_GuestUptimeChanged(const std::string& seconds);
