// The machine's TPM, as other devices of the platform use it.
#pragma once

#include <cstdint>

// Whether the machine is configured with one. Any thread.
bool VTPM_IsPresent();

// Allows the guest to use a locality, 0 to 4, or forbids it. With the default device lock.
void VTPM_SetLocalityAccess(bool allow, int locality);

// The monitor's request to measure what a secure launch is about to run, at locality 3, or to close
// that locality again.
struct VTPMMeasureRequest {
    uint8_t close;
    int32_t result;  // 0: done
    uint64_t address;
    uint64_t length;
};
void VTPM_MeasureGuestRange(VTPMMeasureRequest* request);  // with the VM lock
