// Mask strings and their defaults.
#include "lib/cpuid/cpuidMask.h"

#include <algorithm>
#include <array>

#include "lib/config/configDB.h"
#include "lib/cpuid/cpuidArray.h"
#include "lib/cpuid/cpuidFields.h"
#include "lib/cpuid/cpuidNames.h"

namespace {

constexpr int kBits = 32;
constexpr char kKeep = '-';

// The upper case of the characters that count in a mask; 0 for all others.
constexpr std::array<char, 256> kMeanings = [] {
    std::array<char, 256> meanings = {};
    for (const char character : std::string_view("-01FHRTXfhrtx")) {
        meanings[static_cast<uint8_t>(character)] =
            character >= 'a' ? character - 'a' + 'A' : character;
    }
    return meanings;
}();

char MeaningOf(char character) { return kMeanings[static_cast<uint8_t>(character)]; }
bool IsSignificant(char character) { return MeaningOf(character) != 0; }

// Where the character of a bit is in a default mask, which has eight groups of four.
size_t PositionOf(int bit) {
    const auto index = static_cast<size_t>(kBits - 1 - bit);
    return index + index / 4;
}

// ---- The defaults of all guests ----

constexpr std::string_view kAll0 = "0000:0000:0000:0000:0000:0000:0000:0000";
constexpr std::string_view kAllH = "HHHH:HHHH:HHHH:HHHH:HHHH:HHHH:HHHH:HHHH";
constexpr std::string_view kAllX = "XXXX:XXXX:XXXX:XXXX:XXXX:XXXX:XXXX:XXXX";

struct RegisterBits {
    std::string_view mask = kAll0;
    uint32_t reserved = 0;
};

constexpr struct {
    uint32_t leaf;
    uint32_t firstSubleaf;
    uint32_t lastSubleaf;
    RegisterBits registers[4];
} kLeaves[] = {
#include "lib/cpuid/cpuidMaskBits.inc"
};

const RegisterBits* FindRegisters(uint32_t leaf, uint32_t subleaf) {
    for (const auto& row : kLeaves) {
        if (row.leaf == leaf && subleaf >= row.firstSubleaf && subleaf <= row.lastSubleaf) {
            return row.registers;
        }
    }
    return nullptr;
}

RegisterBits BitsOf(uint32_t leaf, uint32_t subleaf, CPUIDReg reg) {
    const RegisterBits* registers = FindRegisters(leaf, subleaf);
    return registers != nullptr ? registers[reg] : RegisterBits{kAllX};
}

// ---- Exceptions ----

enum class Hosts { Any, Intel, AMD };  // Hygon's processors count as AMD's

bool IsAMDLike(CPUIDVendor vendor) {
    return vendor == CPUID_VENDOR_AMD || vendor == CPUID_VENDOR_HYGON;
}

bool Is32Bit(GuestOSId id) { return !GuestOS_Is64Bit(id); }
bool IdlesWithoutMwait(GuestOSId id) { return !GuestOS_IsDarwin(id) && !GuestOS_IsZULkernel(id); }
bool FailsWithMCA(GuestOSId id) { return id == GUEST_OS_WINNET || GuestOS_IsSolaris(id); }

constexpr uint32_t kEveryHW = UINT32_MAX;

constexpr struct CPUIDMaskRule {
    CPUIDField bit;
    char character;
    Hosts hosts;
    uint32_t lastHW;
    bool (*takes)(GuestOSId id) = nullptr;  // null: every guest
} kRules[] = {
#include "lib/cpuid/cpuidMaskRules.inc"
};

bool Applies(const CPUIDMaskRule& rule, GuestOSId guest, CPUIDVendor vendor, uint32_t hwVersion) {
    const bool host = rule.hosts == Hosts::Intel ? vendor == CPUID_VENDOR_INTEL
                                                 : rule.hosts == Hosts::Any || IsAMDLike(vendor);
    return host && hwVersion <= rule.lastHW && (rule.takes == nullptr || rule.takes(guest));
}

std::optional<std::string> ReadMask(uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                                    const char* end) {
    const char* const name = CPUID_RegName(reg);
    std::optional mask = ConfigDB_GetString(nullptr, "cpuid.%x.%x.%s%s", leaf, subleaf, name, end);
    return mask || subleaf != 0 ? mask
                                : ConfigDB_GetString(nullptr, "cpuid.%x.%s%s", leaf, name, end);
}

}  // namespace

bool CPUID_IsValidMask(std::string_view mask) {
    return std::ranges::count_if(mask, IsSignificant) == kBits;
}

void CPUID_ParseMask(std::string_view mask, std::string_view characters, uint32_t* bits) {
    uint32_t value = *bits;
    int left = kBits;
    for (const char character : mask) {
        if (!IsSignificant(character)) {
            continue;
        }
        if (--left < 0) {
            return;
        }
        if (character != kKeep) {
            const bool set = std::ranges::count(characters, MeaningOf(character)) != 0;
            value = (value & ~(1u << left)) | uint32_t{set} << left;
        }
    }
    if (left == 0) {
        *bits = value;
    }
}

void CPUID_MergeMask(std::string* mask, std::string_view overlay) {
    auto place = mask->begin();
    for (const char character : overlay) {
        if (!IsSignificant(character)) {
            continue;
        }
        place = std::find_if(place, mask->end(), IsSignificant);
        if (place == mask->end()) {
            return;
        }
        *place = character == kKeep ? *place : character;
        place++;
    }
}

std::optional<std::string> CPUID_GetConfigMask(uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                                               CPUIDVendor hostVendor) {
    if (IsAMDLike(hostVendor)) {
        std::optional mask = ReadMask(leaf, subleaf, reg, ".amd");
        if (mask && CPUID_IsValidMask(*mask)) {
            return mask;
        }
    }
    return ReadMask(leaf, subleaf, reg, "");
}

std::string CPUID_DefaultMask(GuestOSId guest, uint32_t leaf, uint32_t subleaf, CPUIDReg reg,
                              CPUIDVendor hostVendor, uint32_t hwVersion) {
    std::string mask(BitsOf(leaf, subleaf, reg).mask);
    for (const CPUIDMaskRule& rule : kRules) {
        if (rule.bit.leaf == leaf && rule.bit.subleaf == subleaf && rule.bit.reg == reg &&
            Applies(rule, guest, hostVendor, hwVersion)) {
            mask[PositionOf(rule.bit.shift)] = rule.character;
        }
    }
    return mask;
}

bool CPUID_HasSubleaf(uint32_t leaf, uint32_t subleaf) {
    return FindRegisters(leaf, subleaf) != nullptr;
}

CPUIDPassthrough CPUID_PassthroughBits(uint32_t leaf, uint32_t subleaf, CPUIDReg reg) {
    const std::string_view mask = BitsOf(leaf, subleaf, reg).mask;
    CPUIDPassthrough passthrough = {};
    CPUID_ParseMask(mask, "HX", &passthrough.bits);
    CPUID_ParseMask(mask, "X", &passthrough.unchecked);
    return passthrough;
}

uint32_t CPUID_ReservedBits(uint32_t leaf, uint32_t subleaf, CPUIDReg reg) {
    return BitsOf(leaf, subleaf, reg).reserved;
}

void CPUID_ApplyPassthrough(CPUIDSet* set, CPUIDUnchecked unchecked) {
    for (const CPUIDFixedLeaf& fixed : CPUIDFixedLeaves) {
        for (uint32_t subleaf = 0; subleaf < fixed.subleaves; subleaf++) {
            CPUIDRegs& regs = CPUID_EditRegs(set, fixed.leaf, subleaf);
            for (const CPUIDReg reg : kCPUIDRegs) {
                const CPUIDPassthrough pass = CPUID_PassthroughBits(fixed.leaf, subleaf, reg);
                regs[reg] &= pass.bits;
                regs[reg] |= unchecked == CPUIDUnchecked::Set ? pass.unchecked : 0;
            }
        }
    }
    CPUID_UpdateVendor(set);
}
