// The lights of the host's keyboard, which show the guest's while it has the keyboard. Lights are
// MKSLEDs (mks/main/mksGuestState.h). On the MKS thread, under "mksKeyboardLock".
#pragma once

#include <cstdint>

void HostLED_Set(uint32_t leds);

// Around a grab, in this order.
void HostLED_SaveState();
void HostLED_TakeOver();  // and the guest's lock keys follow the host's, as configured
void HostLED_RestoreIndicators();
void HostLED_RestoreState();
