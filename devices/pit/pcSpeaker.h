// The PC's speaker: turns the frequency that the timer drives it with into sound on the host.
//
// Settings: "mks.noBeep" (FALSE) and "mks.beepVolumePercent" (25).
//
// From the power-on of "PcSpeaker" to its power-off, on any thread.
#pragma once

#include <cstdint>

bool PcSpeaker_IsAudible();  // false: beeps go nowhere

// From now on; 0 is silence. So is everything while no user interface shows the machine.
void PcSpeaker_Beep(uint32_t hz);
