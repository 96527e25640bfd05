// Upgrades of the machine's virtual hardware: on request, and scheduled ones.
//
// A machine whose virtual hardware is older or newer than this program runs isn't powered on. A
// client can upgrade a machine that is powered off, or schedule that: the upgrade then runs when
// the machine is powered off and on anyway. The schedule is in the machine's configuration
// under "virtualHW.scheduledUpgrade.".
//
// Main thread. An upgrade blocks as long as the disks take.
#pragma once

#include <cstdint>

struct MsgList;

enum UpgradeFlags : uint32_t {
    // Ask whether to go on when the guest's tools are too old to keep its network settings.
    UPGRADE_CHECK_TOOLS = 0x1,
    // Nobody is there to be asked, and the schedule stays as it is.
    UPGRADE_SCHEDULED = 0x4,
};

// Upgrades to a version, 0 for the newest, and clears the schedule. True also when the machine has
// that version. On failure `messages` say why, and *cancelled is set when the user said no.
[[nodiscard]] bool Upgrade_DoUpgrade(uint32_t flags, int32_t targetVersion, bool* cancelled,
                                     MsgList* messages);

// The guest reboots: a scheduled upgrade turns that into a power cycle. With the VM lock held.
void Upgrade_GuestReboot();

// An upgrade would be carried out now, if the machine were powered off.
bool Upgrade_IsPending();
