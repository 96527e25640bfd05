// Who may write an authenticated UEFI variable.
//
// A write carries a counter or a time, and a signature over its contents. The machine's owner holds
// the platform key ("PK"), which signs itself and the keys of "KEK"; those sign the databases of
// secure boot. Any other variable belongs to whoever wrote it first. While there is no platform key
// (setup mode) everything may be written.
//
// Writes come from the guest. The owner of the store serialises the calls.
#pragma once

#include "devices/efi/nvVarStore.h"

enum class VariableClass : int {
    PlatformKey = 0,        // written with the platform key: "PK", "KEK"
    SignatureDatabase = 1,  // with a key of "KEK" as well: variables of that vendor
    Other = 3,
    SetupMode = 4,  // one of the first two while there is no platform key
};

// `write` holds the descriptor that `content` was parsed from, and attributes as they were given,
// with APPEND. `existing` is the variable that it changes, or null. Where a counter is signed, its
// length field has the firmware's own width.
[[nodiscard]] bool VariableAuth_IsAllowed(const NvVarStore& store, VariableClass variableClass,
                                          const NvVariable& write, const NvVarContent& content,
                                          const NvVariable* existing, bool is64BitFirmware);

// Whether `a` is later; the fields behind the seconds don't count.
bool VariableAuth_IsLater(const EfiTime& a, const EfiTime& b);
