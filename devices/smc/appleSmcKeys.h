// The keys of the system management controller: what each holds, and what it begins with.
#pragma once

#include <cstdint>
#include <vector>

// Four characters; the first is the highest byte, as the guest sends them.
constexpr uint32_t AppleSMCCode(const char (&text)[5]) {
    return uint32_t{static_cast<uint8_t>(text[0])} << 24 |
           uint32_t{static_cast<uint8_t>(text[1])} << 16 |
           uint32_t{static_cast<uint8_t>(text[2])} << 8 | static_cast<uint8_t>(text[3]);
}

enum AppleSMCKeyAttributes : uint8_t {
    SMC_KEY_READABLE = 0x80,
    SMC_KEY_WRITABLE = 0x40,
    SMC_KEY_FUNCTION = 0x10,  // only told to the guest
};
inline constexpr uint32_t kAppleSMCLargestValue = 32;

struct AppleSMCKey {
    uint32_t key;
    uint32_t type;       // only told to the guest
    uint8_t length;      // 1 to 32
    uint8_t attributes;  // AppleSMCKeyAttributes
    uint8_t initial[8];  // the rest is zeros
    uint32_t offset;     // of its value among all
};

struct AppleSMCKeyTable {
    const AppleSMCKey* Find(uint32_t key) const;  // null when there is none

    std::vector<AppleSMCKey> keys;
    uint32_t dataSize;  // of all values
};

const AppleSMCKeyTable& AppleSMC_GetKeyTable(int version);  // 0 or 1
