// Names of processors, and the log.
#include "lib/cpuid/cpuidNames.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "lib/cpuid/cpuidFields.h"
#include "lib/log/log.h"
#include "lib/log/logTogether.h"

namespace {

constexpr struct {
    std::string_view name;
    CPUIDVendor vendor;
} kVendors[] = {
    {"GenuineIntel", CPUID_VENDOR_INTEL}, {"AuthenticAMD", CPUID_VENDOR_AMD},
    {"CyrixInstead", CPUID_VENDOR_CYRIX}, {"CentaurHauls", CPUID_VENDOR_CENTAUR},
    {"HygonGenuine", CPUID_VENDOR_HYGON},
};

constexpr struct {
    CPUIDVendor vendor;
    uint32_t mask;
    uint32_t signature;
    const char* name;
} kCodenames[] = {
#include "lib/cpuid/cpuidCodenames.inc"
};

std::string VendorString(const CPUIDRegs& regs) {
    const uint32_t words[] = {regs.ebx, regs.edx, regs.ecx};
    const auto* text = reinterpret_cast<const char*>(words);
    return std::string(text, strnlen(text, sizeof words));
}

std::string_view Codename(const CPUIDSet* set) {
    return CPUID_GetCodename(set->vendor, CPUID_GetField(set, CPUID_SIGNATURE));
}

// The leaf that tells about XSAVE has 64 subleaves, of which the last are usually empty.
bool IsEmptyXSAVETail(std::span<const CPUIDLeaf> rest) {
    return rest[0].leaf == CPUID_LEAF_XSAVE && std::ranges::none_of(rest, [](const CPUIDLeaf& r) {
               return r.leaf == CPUID_LEAF_XSAVE && r.regs != CPUIDRegs{};
           });
}

void LogModel(const char* prefix, const char* whose, const CPUIDSet* set) {
    const auto [family, model, stepping] = CPUID_GetModel(set);
    Log("%s%s family: 0x%x model: 0x%x stepping: 0x%x\n", prefix, whose, family, model, stepping);
}

void LogBoth(const char* prefix, const char* what, std::string_view guest, std::string_view host) {
    Log("%s guest %s: %s\n", prefix, what, std::string(guest).c_str());
    if (host != guest) {
        Log("%s *host %s: %s\n", prefix, what, std::string(host).c_str());
    }
}

void LogComparedLeaf(const char* prefix, const char* whose, const CPUIDLeaf& r) {
    Log("%s %s level %08x, %2x: 0x%08x 0x%08x 0x%08x 0x%08x\n", prefix, whose, r.leaf, r.subleaf,
        r.regs.eax, r.regs.ebx, r.regs.ecx, r.regs.edx);
}

}  // namespace

const char* CPUID_RegName(CPUIDReg reg) { return std::array{"eax", "ebx", "ecx", "edx"}[reg]; }

CPUIDVendor CPUID_VendorFromRegs(const CPUIDRegs& regs) {
    const std::string name = VendorString(regs);
    for (const auto& row : kVendors) {
        if (row.name == name) {
            return row.vendor;
        }
    }
    return CPUID_VENDOR_UNKNOWN;
}

std::string CPUID_GetVendorString(const CPUIDSet* set) {
    return VendorString(CPUID_GetRegs(set, CPUID_LEAF_VENDOR));
}

const char* CPUID_GetCodename(CPUIDVendor vendor, uint32_t signature) {
    for (const auto& row : kCodenames) {
        if (row.vendor == vendor && (signature & row.mask) == row.signature) {
            return row.name;
        }
    }
    return "Unknown";
}

std::string CPUID_GetBrandString(const CPUIDSet* set) {
    CPUIDRegs leaves[kCPUIDBrandBytes / sizeof(CPUIDRegs)];
    for (uint32_t i = 0; i < std::size(leaves); i++) {
        leaves[i] = CPUID_GetRegs(set, CPUID_LEAF_BRAND + i);
    }
    const auto* text = reinterpret_cast<const char*>(leaves);
    std::string brand(text, strnlen(text, kCPUIDBrandBytes - 1));
    return brand.erase(0, brand.find_first_not_of(' '));
}

void CPUID_Log(const char* prefix, const CPUIDSet* set, CPUIDIdentity identity,
               const CPUIDSet* other) {
    if (set == nullptr || set->leaves.empty()) {
        Log("%s <None>\n", prefix);
        return;
    }
    const auto differs = [&](auto get) { return other == nullptr || get(set) != get(other); };
    if (identity == CPUIDIdentity::With) {
        if (differs(CPUID_GetVendorString)) {
            Log("%s vendor: %s\n", prefix, CPUID_GetVendorString(set).c_str());
        }
        if (differs(CPUID_GetModel)) {
            LogModel(prefix, "", set);
        }
        if (differs(Codename)) {
            Log("%s codename: %s\n", prefix, std::string(Codename(set)).c_str());
        }
    }
    const std::string brand = CPUID_GetBrandString(set);
    if (brand != (other != nullptr ? CPUID_GetBrandString(other) : "")) {
        Log("%s name: %s\n", prefix, brand.c_str());
    }
    for (std::span rest = set->leaves; !rest.empty(); rest = rest.subspan(1)) {
        const CPUIDLeaf& r = rest[0];
        const CPUIDLeaf* same =
            other != nullptr ? CPUID_FindLeaf(other, r.leaf, r.subleaf) : nullptr;
        if ((same == nullptr || same->regs != r.regs) && !IsEmptyXSAVETail(rest)) {
            Log("%s level %08x, %x: 0x%08x 0x%08x 0x%08x 0x%08x\n", prefix, r.leaf, r.subleaf,
                r.regs.eax, r.regs.ebx, r.regs.ecx, r.regs.edx);
        }
    }
}

void CPUID_LogCompare(const char* prefix, const CPUIDSet* guest, const CPUIDSet* host) {
    if (guest == nullptr || guest->leaves.empty() || host == nullptr) {
        Log("%s <None>\n", prefix);
        return;
    }
    const LogTogether together;
    LogBoth(prefix, "vendor", CPUID_GetVendorString(guest), CPUID_GetVendorString(host));
    LogModel(prefix, " guest", guest);
    if (CPUID_GetModel(host) != CPUID_GetModel(guest)) {
        LogModel(prefix, " *host", host);
    }
    LogBoth(prefix, "codename", Codename(guest), Codename(host));
    LogBoth(prefix, "name", CPUID_GetBrandString(guest), CPUID_GetBrandString(host));
    Log("%s       level %s, %s: %10s %10s %10s %10s\n", prefix, "eaxIn", "ecxIn", "eax", "ebx",
        "ecx", "edx");
    for (const CPUIDLeaf& record : guest->leaves) {
        LogComparedLeaf(prefix, "guest", record);
        const CPUIDLeaf* same = CPUID_FindLeaf(host, record.leaf, record.subleaf);
        if (same != nullptr && same->regs != record.regs) {
            LogComparedLeaf(prefix, "*host", *same);
        }
    }
}
