// The machine's device "MKSQEV": what management clients see and ask of the screens and their
// input (the module "MKS"), and what the guest's tools ask through the backdoor.
//
// Its last step of power-on lets the MKS thread into its loop.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "mks/role/local/mksRoleLocal.h"

// What the guest's tools can do, as they tell it; an empty value leaves the field as it is.
struct MKSGuestCaps {
    std::optional<bool> resolutionSet;
    std::optional<bool> topologySet;
    std::optional<bool> topologyModesSet;
    std::optional<bool> globalOffset;  // displays left of and above the first one
};
void MKSQEV_SetGuestCaps(const MKSGuestCaps& caps);

// The list of remote connections has changed: publishes it from the main thread. Any thread.
void MKSQEV_PublishConnections();

// The displays that a client describes as text: "COUNT LEFT TOP RIGHT BOTTOM LEFT ... ". Any byte
// separates the numbers, and one ends the last of them, with a further byte behind it. A count of 0
// gives no displays. Empty, with a line in the log, when it isn't such a text.
std::optional<std::vector<MKSDisplayRect>> MKSQEV_DeserializeDisplayTopology(
    std::span<const uint8_t> blob);
