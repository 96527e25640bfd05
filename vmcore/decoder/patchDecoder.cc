// Patch sets. All numbers are little-endian, all addresses those of the image:
//
// | what      | bytes  | meaning                                                               |
// |-----------|--------|-----------------------------------------------------------------------|
// | section   | 0-7    | address of the first record                                           |
// | record    | 0-3    | bytes of an element: 4, else 2; 0 ends the records                    |
// |           | 4-11   | address of the patched table                                          |
// |           | 12-19  | address of the record's patches                                       |
// | patch     | 0-1    | number of the condition; 0 ends the patches                           |
// |           | 2-3    | index of the element                                                  |
// |           | 4-7    | value                                                                 |
// |           | 8-11   | 0: set the value's bits if the condition holds; if it doesn't, 1: clear |
// |           |        | all other bits, else set the value's bits                             |
#include "vmcore/decoder/patchDecoder.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "lib/panic/panic.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/msr.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/decoder/patchDecoder"

namespace {

struct [[gnu::packed]] Record {
    uint32_t elementSize;
    uint64_t table;
    uint64_t patches;
};
struct [[gnu::packed]] Patch {
    uint16_t condition;
    uint16_t index;
    uint32_t value;
    uint32_t mode;
};
static_assert(sizeof(Record) == 20 && sizeof(Patch) == 12);

constexpr uint32_t kSetIfPresent = 0;
constexpr uint32_t kKeepIfMissing = 1;

// ---- Conditions --------------------------------------------------------------------------------

enum class Of : int { Host, Guest };
using Register = uint32_t CPUIDRegs::*;
constexpr Register kEAX = &CPUIDRegs::eax;
constexpr Register kEBX = &CPUIDRegs::ebx;
constexpr Register kECX = &CPUIDRegs::ecx;
constexpr Register kEDX = &CPUIDRegs::edx;

struct Feature {
    Of of;
    uint32_t leaf;
    Register reg;
    int bit;
    uint32_t subleaf = 0;
};

enum class With : int {
    Nothing,
    And,
    Or,
    OrUnlessIntel,  // the other feature tells it on hosts of other vendors
};

struct Condition {
    uint16_t number;
    Feature feature;
    With with = With::Nothing;
    Feature other = {};
};

constexpr Feature kAVX512F = {Of::Host, 7, kEBX, 16};

constexpr Condition kConditions[] = {
    {1, {Of::Host, 1, kEDX, 26}},                                               // SSE2
    {2, {Of::Host, 1, kEDX, 25}},                                               // SSE
    {4, {Of::Host, 1, kEDX, 23}},                                               // MMX
    {5, {Of::Host, 1, kEDX, 19}},                                               // CLFLUSH
    {6, {Of::Host, 1, kEDX, 15}},                                               // CMOV
    {7, {Of::Guest, 1, kEDX, 11}},                                              // SYSENTER
    {8, {Of::Host, 0x80000001, kEDX, 31}},                                      // 3DNow!
    {9, {Of::Host, 0x80000001, kEDX, 30}},                                      // its extensions
    {10, {Of::Host, 1, kEDX, 25}, With::Or, {Of::Host, 0x80000001, kEDX, 22}},  // MMX extensions
    {11, {Of::Host, 1, kECX, 0}},                                               // SSE3
    {12, {Of::Guest, 1, kECX, 3}},                                              // MONITOR
    {13, {Of::Host, 0x80000001, kEDX, 27}},                                     // RDTSCP
    {14, {Of::Host, 1, kECX, 9}},                                               // SSSE3
    {16, {Of::Host, 0x80000001, kECX, 5}, With::OrUnlessIntel, {Of::Host, 7, kEBX, 3}},   // LZCNT
    {17, {Of::Host, 1, kECX, 23}, With::OrUnlessIntel, {Of::Host, 0x80000001, kECX, 5}},  // POPCNT
    {18, {Of::Host, 0x80000001, kECX, 6}},                                                // SSE4A
    {19, {Of::Host, 1, kECX, 19}},                                                        // SSE4.1
    {20, {Of::Host, 1, kECX, 20}},                                                        // SSE4.2
    {21, {Of::Guest, 1, kECX, 5}},                                                        // VMX
    {24, {Of::Guest, 0x80000001, kECX, 2}},                                               // SVM
    {27, {Of::Host, 1, kECX, 1}},                                               // PCLMULQDQ
    {28, {Of::Host, 1, kECX, 25}},                                              // AES
    {29, {Of::Host, 1, kECX, 22}},                                              // MOVBE
    {30, {Of::Host, 1, kECX, 28}},                                              // AVX
    {31, {Of::Host, 7, kEBX, 5}},                                               // AVX2
    {32, {Of::Host, 1, kECX, 28}, With::And, {Of::Host, 1, kECX, 25}},          // AVX and AES
    {33, {Of::Host, 1, kECX, 28}, With::And, {Of::Host, 1, kECX, 1}},           // and PCLMULQDQ
    {34, {Of::Host, 1, kECX, 26}},                                              // XSAVE
    {35, {Of::Host, 0xd, kEAX, 0, 1}, With::Or, {Of::Guest, 0xd, kEAX, 0, 1}},  // XSAVEOPT
    {36, {Of::Host, 1, kECX, 12}},                                              // FMA
    {37, {Of::Host, 0x80000001, kECX, 11}},                                     // XOP
    {38, {Of::Host, 0x80000001, kECX, 16}},                                     // FMA4
    {39, {Of::Host, 1, kECX, 30}},                                              // RDRAND
    {40, {Of::Host, 7, kEBX, 0}},                                               // FSGSBASE
    {41, {Of::Host, 1, kECX, 29}},                                              // F16C
    {42, {Of::Host, 7, kEBX, 3}},                                               // BMI1
    {43, {Of::Host, 7, kEBX, 8}},                                               // BMI2
    {44, {Of::Host, 0x80000001, kECX, 21}},                                     // TBM
    {45, {Of::Guest, 1, kECX, 6}},                                              // SMX
    {46, {Of::Host, 7, kEBX, 4}, With::Or, {Of::Host, 7, kEBX, 11}},            // HLE
    {47, {Of::Host, 7, kEBX, 11}},                                              // RTM
    {48, {Of::Host, 7, kEBX, 10}},                                              // INVPCID
    {50, {Of::Host, 7, kEBX, 20}},                                              // SMAP
    {51, {Of::Host, 7, kEBX, 18}},                                              // RDSEED
    {52, {Of::Host, 7, kEBX, 19}},                                              // ADX
    {53, {Of::Guest, 7, kEBX, 14}},                                             // MPX
    {54, {Of::Host, 7, kEBX, 23}},                                              // CLFLUSHOPT
    {55, {Of::Host, 7, kEBX, 24}},                                              // CLWB
    {56, kAVX512F},
    {57, {Of::Host, 7, kEBX, 28}, With::And, kAVX512F},  // AVX-512CD
    {58, {Of::Host, 7, kECX, 1}, With::And, kAVX512F},   // VBMI
    {59, {Of::Host, 7, kEBX, 26}, With::And, kAVX512F},  // PF
    {60, {Of::Host, 7, kEBX, 27}, With::And, kAVX512F},  // ER
    {61, {Of::Host, 7, kEBX, 21}, With::And, kAVX512F},  // IFMA
    {62, {Of::Host, 7, kEBX, 30}, With::And, kAVX512F},  // BW
    {63, {Of::Host, 7, kEBX, 17}, With::And, kAVX512F},  // DQ
    {64, kAVX512F},
    {65, kAVX512F},
    {66, kAVX512F},
    {67, kAVX512F},
    {68, kAVX512F},
    {69, {Of::Guest, 7, kECX, 3}},                       // PKU
    {70, {Of::Host, 0xd, kEAX, 1, 1}},                   // XSAVEC
    {71, {Of::Host, 0xd, kEAX, 3, 1}},                   // XSAVES
    {73, {Of::Guest, 0x12, kEAX, 0}},                    // SGX1
    {74, {Of::Host, 7, kEBX, 29}},                       // SHA
    {75, {Of::Host, 0x80000008, kEBX, 0}},               // CLZERO
    {76, {Of::Host, 7, kEDX, 3}, With::And, kAVX512F},   // 4FMAPS
    {77, {Of::Host, 7, kEDX, 2}, With::And, kAVX512F},   // 4VNNIW
    {78, {Of::Host, 7, kECX, 14}, With::And, kAVX512F},  // VPOPCNTDQ
};

constexpr uint16_t kAlways = 3;
constexpr uint16_t kPrefetchW = 15;
constexpr uint16_t kPopcnt = 17;
constexpr uint16_t kInvVPID = 22;
constexpr uint16_t kInvEPT = 23;
constexpr uint16_t kIntel = 25;
constexpr uint16_t kNotIntel = 26;
constexpr uint16_t kVMFunctions = 49;
constexpr uint16_t kMPX = 53;

bool Has(const Feature& feature) {
    const CPUIDSet* set = feature.of == Of::Host ? CPUID_GetHost() : CPUID_GetGuest();
    const CPUIDRegs regs = CPUID_GetRegs(set, feature.leaf, feature.subleaf);
    return (regs.*feature.reg >> feature.bit & 1) != 0;
}

bool IsIntel() { return CPUID_GetHost()->vendor == CPUID_VENDOR_INTEL; }

bool Holds(uint16_t number);

// Early processors of Intel take the instruction without telling so.
bool HasPrefetchW() {
    if (!IsIntel()) {
        return Has({Of::Host, 0x80000001, kEDX, 31}) || Has({Of::Host, 0x80000001, kECX, 8});
    }
    const uint32_t version = CPUID_GetRegs(CPUID_GetHost(), 1).eax;
    const uint32_t stepping = version & 0xf;
    const uint32_t family = version >> 8 & 0xf;
    const uint32_t model = (version >> 4 & 0xf) | (version >> 12 & 0xf0);
    const bool extendedFamily = (version >> 20 & 0xff) != 0;
    return (family == 15 && (extendedFamily || model > 6 || (model == 6 && stepping != 0))) ||
           (family == 6 && model > 14) || Holds(kPopcnt);
}

bool Holds(uint16_t number) {
    switch (number) {
        case kAlways:
            return true;
        case kPrefetchW:
            return HasPrefetchW();
        case kIntel:
            return IsIntel();
        case kNotIntel:
            return !IsIntel();
        case kInvVPID:
            return (MSR_GetGuest(kMSRVMXEPTCaps) >> 32 & 1) != 0;
        case kInvEPT:
            return (MSR_GetGuest(kMSRVMXEPTCaps) >> 20 & 1) != 0;
        case kVMFunctions:
            return MSR_Allows(MSR_GetGuest(kMSRVMXSecondary), 13);
    }
    const auto* row = std::ranges::find(kConditions, number, &Condition::number);
    if (row == std::end(kConditions)) {
        NOT_REACHED();
    }
    switch (row->with) {
        case With::And:
            return Has(row->feature) && Has(row->other);
        case With::Or:
            return Has(row->feature) || Has(row->other);
        case With::OrUnlessIntel:
            return Has(row->feature) || (!IsIntel() && Has(row->other));
        default:
            return Has(row->feature);
    }
}

// ---- Patches -----------------------------------------------------------------------------------

std::byte* Find(const PatchSetSection& section, uint64_t address, size_t length) {
    VERIFY(address >= section.address);
    const uint64_t offset = address - section.address;
    VERIFY(offset <= section.bytes.size() && length <= section.bytes.size() - offset);
    return section.bytes.data() + offset;
}

template <typename T>
T Read(const PatchSetSection& section, uint64_t address) {
    T value;
    memcpy(&value, Find(section, address, sizeof value), sizeof value);
    return value;
}

template <typename Element>
void Change(const PatchSetSection& target, uint64_t table, const Patch& patch) {
    std::byte* place = Find(target, table + sizeof(Element) * patch.index, sizeof(Element));
    Element element;
    memcpy(&element, place, sizeof element);
    element = static_cast<Element>(patch.mode == kKeepIfMissing ? element & patch.value
                                                                : element | patch.value);
    if (patch.condition == kMPX) {
        element |= 1;  // without the feature its instructions do nothing
    }
    memcpy(place, &element, sizeof element);
}

}  // namespace

void PatchSet_Apply(const PatchSetSection& target, const PatchSetSection& patches,
                    PatchSetMode mode) {
    for (auto next = Read<uint64_t>(patches, patches.address);; next += sizeof(Record)) {
        const auto elementSize = Read<uint32_t>(patches, next);
        if (elementSize == 0) {
            return;
        }
        const auto record = Read<Record>(patches, next);
        for (uint64_t address = record.patches;; address += sizeof(Patch)) {
            if (Read<uint16_t>(patches, address) == 0) {
                break;
            }
            const auto patch = Read<Patch>(patches, address);
            const bool holds = mode == PatchSetMode::Force || Holds(patch.condition);
            if ((patch.mode == kSetIfPresent) != holds) {
                continue;
            }
            if (record.elementSize == sizeof(uint32_t)) {
                Change<uint32_t>(target, record.table, patch);
            } else {
                Change<uint16_t>(target, record.table, patch);
            }
        }
    }
}
