// The gate of address line 20, which the keyboard controller drives: while it is off, the second
// mebibyte of the guest's addresses shows the first. The monitor applies it, together with its own
// fast gate.
//
// From the power-on of "A20" on; any thread, under the keyboard controller's lock.
#pragma once

#include <cstdint>

uint8_t A20_GetGate();  // 1: the line is on
void A20_SetGate(uint8_t value);
// The chipset's own gate, at port 0x92, under the chipset's lock. Either gate turns the line on.
bool A20_GetFastGate();
void A20_SetFastGate(bool on);
// What both gates come to, as the monitor last applied them.
bool A20_IsEnabled();
