// The variables of secure boot: the machine's keys ("PK", "KEK"), its databases of what may run
// ("db") and what may not ("dbx"), and what firmware reads about them.
//
// The keys begin with the defaults of the installation, or with those that the machine's
// configuration gives; from then on they belong to the guest.
#pragma once

#include <string_view>

#include "devices/efi/nvVarStore.h"
#include "devices/efi/variableAuth.h"

enum SecureBootVariableIndex : int {
    SECURE_BOOT_PK = 0,
    SECURE_BOOT_KEK = 1,
    SECURE_BOOT_DB = 2,
    SECURE_BOOT_DBX = 3,
    SECURE_BOOT_DBT = 4,
    SECURE_BOOT_DBR = 5,
    SECURE_BOOT_STATE = 6,  // "SecureBoot"
};
inline constexpr int kSecureBootKeys = 6;

struct SecureBootVariable {
    std::u16string_view name;
    EFIGuid vendor;
    std::u16string_view defaultName;  // the variable with its default, for the firmware's menus
};
extern const SecureBootVariable secureBootVariables[kSecureBootKeys + 1];

// The attributes that a key has, and the only ones with which it may be written.
inline constexpr uint32_t kSecureBootKeyAttributes =
    NVVAR_NON_VOLATILE | NVVAR_BOOT_ACCESS | NVVAR_RUNTIME_ACCESS | NVVAR_TIME_AUTH_WRITE;
bool SecureBoot_IsKey(const NvVariable& variable);

VariableClass PvNvram_ClassifyVariable(const NvVarStore& store, const NvVariable& variable);

// The signature lists of that key's default; empty for none. Bad settings are logged.
std::vector<uint8_t> SecureBoot_GetDefaultValue(int index);

// Makes all of the variables, at power-on and whenever the machine starts anew. When the store
// holds others than it could hold, the user is told and the machine powers off.
void SecureBoot_SetupVariables(NvVarStore* store);
// The platform key has come or gone.
bool PvNvram_UpdateSetupMode(NvVarStore* store);

// Puts a variable of the platform's own into the store, in the place of the one with its name.
bool PvNvram_SetPlatformVariable(NvVarStore* store, const EFIGuid& vendor, std::u16string_view name,
                                 uint32_t attributes, std::vector<uint8_t> content);
