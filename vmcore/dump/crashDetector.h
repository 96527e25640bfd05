// Tells management clients that the guest has crashed.
//
// Whoever notices a crash reports it here: the monitor, the display code for stop screens, the
// store of firmware variables for panic records. A reset clears the flag. Any thread.
#pragma once

#include <cstdint>
#include <string>

// Ignored, with a line in the log, once the machine powers off.
void CrashDetector_SetCrashed();
void CrashDetector_LogWarning(const std::string& text);

// The guest wrote `value` to a crash register.
void CrashDetector_ReportSyntheticMSR(uint32_t msr, uint64_t value);
