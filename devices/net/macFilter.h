// The traffic filter between the adapters and the host's networks: each adapter may have a rule set
// (lib/netdetect/netFilter.h). Only IPv4 is filtered, and fragments after the first never pass.
//
// The filter starts switched off, and the sets go when the machine powers off.
#pragma once

#include <cstdint>
#include <span>

#include "lib/netdetect/netFilter.h"

// Any thread. A set takes effect with its adapter's next frame.
void MACFilter_SetEnabled(bool enabled);
void MACFilter_SetRules(int adapter, const NetFilterRuleset& set);

// Whether the frame, which has no check sequence, may pass. With the adapter's lock held.
bool MACFilter_Transmit(int adapter, std::span<const uint8_t> frame);
bool MACFilter_Receive(int adapter, std::span<const uint8_t> frame);
