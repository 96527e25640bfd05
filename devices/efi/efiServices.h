// The UEFI service SetVariable, with its rules for attributes, appending writes, run-time access
// and authenticated variables, and what the machine does when certain variables change.
#pragma once

#include <cstdint>
#include <span>

#include "devices/efi/nvVarStore.h"

// What a service answers. The numbers are those that the firmware reads.
enum EfiServiceStatus : uint32_t {
    EFI_SERVICE_SUCCESS = 0,
    EFI_SERVICE_OUT_OF_RESOURCES = 1,
    EFI_SERVICE_NOT_FOUND = 2,
    EFI_SERVICE_BUFFER_TOO_SMALL = 3,
    EFI_SERVICE_PAYLOAD_TOO_LARGE = 4,
    EFI_SERVICE_INVALID_PARAMETER = 5,
    EFI_SERVICE_WRITE_PROTECTED = 6,
    EFI_SERVICE_UNSUPPORTED = 7,
    EFI_SERVICE_SECURITY_VIOLATION = 8,
};

struct EfiWriteRules {
    bool atRuntime;            // an operating system runs, which may write less
    bool skipsAuthentication;  // signatures aren't checked
    bool is64BitFirmware;
};

// Carries the write out. `record` is a variable as nvVarStore.h describes it, from the guest or
// from a client. With the VM lock and the store's lock held, on any thread.
EfiServiceStatus EfiServices_SetVariable(NvVarStore* store, std::span<const uint8_t> record,
                                         const EfiWriteRules& rules);

// The variable with which a macOS guest starts its recovery system, while the configuration asks
// for an installation.
bool EfiServices_PrepareRecoveryMode(NvVarStore* store);
