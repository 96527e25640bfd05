#include "vmmon/soft/instructions/msrs.h"

#include <x86intrin.h>

#include <algorithm>

#include "vmmon/soft/chips/chips.h"
#include "vmmon/soft/memory.h"
#include "vmmon/soft/rules.h"

namespace soft {
namespace {

enum Number : uint32_t {
    kPlatformId = 0x17,
    kApicBase = 0x1B,
    kTSCAdjust = 0x3B,
    kMicrocodeRevision = 0x8B,
    kMTRRCapabilities = 0xFE,
    kSysenterCS = 0x174,
    kSysenterESP = 0x175,
    kSysenterEIP = 0x176,
    kMachineCheckCapabilities = 0x179,  // no banks
    kMachineCheckStatus = 0x17A,
    kMiscEnable = 0x1A0,
    kFirstVariableMTRR = 0x200,  // a base and a mask for each range
    kPAT = 0x277,
    kMTRRDefaultType = 0x2FF,
    kEFER = 0xC0000080,
    kStar = 0xC0000081,
    kLStar = 0xC0000082,
    kCStar = 0xC0000083,
    kSyscallMask = 0xC0000084,
    kFSBase = 0xC0000100,
    kGSBase = 0xC0000101,
    kKernelGSBase = 0xC0000102,
    kSystemConfig = 0xC0010010,
    kHardwareConfig = 0xC0010015,
    kBridgeConfig = 0xC001001F,
};
constexpr uint32_t kFixedMTRRs[] = {0x250, 0x258, 0x259, 0x268, 0x269, 0x26A,
                                    0x26B, 0x26C, 0x26D, 0x26E, 0x26F};

constexpr uint64_t kMTRRsOffered = 0x508;  // write combining, the fixed ranges and eight others
constexpr uint64_t kInitialPAT = 0x0007040600070406;
constexpr uint64_t kFastStrings = 1 << 0;
constexpr uint64_t kTSCAtFullRate = 1 << 24;

// A register that only keeps its value.
struct Kept {
    uint64_t* value = nullptr;
    bool isAddress = false;
};

Kept FindKept(CPU& cpu, uint32_t number) {
    MSRs& msrs = cpu.msrs;
    if (number - kFirstVariableMTRR < std::size(msrs.mtrrVariable)) {
        return {&msrs.mtrrVariable[number - kFirstVariableMTRR]};
    }
    if (const auto* const fixed = std::ranges::find(kFixedMTRRs, number);
        fixed != std::end(kFixedMTRRs)) {
        return {&msrs.mtrrFixed[fixed - kFixedMTRRs]};
    }
    switch (number) {
        case kSysenterCS:
            return {&msrs.sysenterCS};
        case kSysenterESP:
            return {&msrs.sysenterESP, true};
        case kSysenterEIP:
            return {&msrs.sysenterEIP, true};
        case kPAT:
            return {&msrs.pat};
        case kMTRRDefaultType:
            return {&msrs.mtrrDefaultType};
        case kStar:
            return {&msrs.star};
        case kLStar:
            return {&msrs.lstar, true};
        case kCStar:
            return {&msrs.cstar, true};
        case kSyscallMask:
            return {&msrs.syscallMask};
        case kKernelGSBase:
            return {&msrs.kernelGSBase, true};
        case kMiscEnable:
            return {cpu.isIntel ? &msrs.miscEnable : nullptr};
        case kSystemConfig:
            return {cpu.isIntel ? nullptr : &msrs.systemConfig};
        case kHardwareConfig:
            return {cpu.isIntel ? nullptr : &msrs.hardwareConfig};
        case kBridgeConfig:
            return {cpu.isIntel ? nullptr : &msrs.bridgeConfig};
        default:
            return {};
    }
}

// Only paging turns long mode on and off.
bool WriteEFER(CPU& cpu, uint64_t value) {
    if ((value & ~kEFERKnown) != 0 ||
        ((cpu.cr0 & kCR0PG) != 0 && ((value ^ cpu.efer) & kEFERLME) != 0)) {
        return false;
    }
    cpu.efer = (value & ~kEFERLMA) | (cpu.efer & kEFERLMA);
    DropTranslations(cpu);
    return true;
}

bool WriteBase(CPU& cpu, SegmentName name, uint64_t value) {
    if (!IsCanonical(value)) {
        return false;
    }
    Segment segment = cpu.segments[name];
    segment.base = value;
    SetSegment(cpu, name, segment);
    return true;
}

}  // namespace

MSRs InitialMSRs() {
    return {.pat = kInitialPAT, .miscEnable = kFastStrings, .hardwareConfig = kTSCAtFullRate};
}

std::span<const uint32_t> ListedMSRs() {
    static constexpr uint32_t kListed[] = {
        kMSRTSC,      kTSCAdjust,    kSysenterCS,   kSysenterESP,    kSysenterEIP,
        kMiscEnable,  kPAT,          kStar,         kLStar,          kCStar,
        kSyscallMask, kKernelGSBase, kSystemConfig, kHardwareConfig, kBridgeConfig};
    return kListed;
}

std::optional<uint64_t> ReadMSR(CPU& cpu, uint32_t number) {
    switch (number) {
        case kMSRTSC:
            _mm_lfence();  // the guest's own fences don't reach the host
            return __rdtsc() + cpu.msrs.tscOffset;
        case kApicBase:
            return cpu.apic->Base();
        case kTSCAdjust:
            return cpu.msrs.tscAdjust;
        case kPlatformId:  // Linux chooses microcode by it, on whatever calls itself Intel's
            return cpu.isIntel ? std::optional<uint64_t>(0) : std::nullopt;
        case kMicrocodeRevision:
        case kMachineCheckCapabilities:
        case kMachineCheckStatus:
            return 0;
        case kMTRRCapabilities:
            return kMTRRsOffered;
        case kEFER:
            return cpu.efer;
        case kFSBase:
            return cpu.segments[FS].base;
        case kGSBase:
            return cpu.segments[GS].base;
        default:
            const Kept kept = FindKept(cpu, number);
            return kept.value != nullptr ? std::optional(*kept.value) : std::nullopt;
    }
}

bool RestoreMSR(CPU& cpu, uint32_t number, uint64_t value) {
    switch (number) {
        case kMSRTSC:
            cpu.msrs.tscOffset = value - __rdtsc();
            return true;
        case kTSCAdjust:
            cpu.msrs.tscAdjust = value;
            return true;
        default:
            return WriteMSR(cpu, number, value);
    }
}

bool WriteMSR(CPU& cpu, uint32_t number, uint64_t value) {
    switch (number) {
        case kMSRTSC: {
            const uint64_t offset = value - __rdtsc();
            cpu.msrs.tscAdjust += offset - cpu.msrs.tscOffset;
            cpu.msrs.tscOffset = offset;
            return true;
        }
        case kTSCAdjust:
            cpu.msrs.tscOffset += value - cpu.msrs.tscAdjust;
            cpu.msrs.tscAdjust = value;
            return true;
        case kMachineCheckStatus:
            return value == 0;
        case kApicBase:
            if (!IsValidApicBase(value, cpu.physicalBits)) {
                return false;
            }
            cpu.chips->SetApicBase(cpu.apic, value);
            return true;
        case kMicrocodeRevision:
            return true;
        case kEFER:
            return WriteEFER(cpu, value);
        case kFSBase:
            return WriteBase(cpu, FS, value);
        case kGSBase:
            return WriteBase(cpu, GS, value);
        default:
            const Kept kept = FindKept(cpu, number);
            if (kept.value == nullptr || (kept.isAddress && !IsCanonical(value))) {
                return false;
            }
            *kept.value = value;
            return true;
    }
}

}  // namespace soft
