// The guest's model-specific registers: all that KVM says make up a processor. Most have a place in
// the state that the process saves; the others are listed there when they have changed.
#include <algorithm>
#include <memory>

#include "lib/log/log.h"
#include "monitor/vcpu.h"
#include "vmcore/cpu/msr.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vcpuOtherMSRs.h"
#include "vmcore/cpu/vmceShared.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/vcpuTimes.h"

namespace {

constexpr uint32_t kTSCAdjust = 0x3B;
constexpr uint32_t kTSCDeadline = 0x6E0;

// KVM takes several at once, too, but stops at the first that the host lacks.
struct OneMSR {
    uint32_t count;
    uint32_t reserved;
    kvm_msr_entry entry;
};

// Calls `visit` with the number and the place of each register that has one, in an order in which
// they can be set. The deadline only holds once the local APIC knows of it.
template <typename Visitor>
void ForEachPlaced(const MonitorVCPU& vcpu, const Visitor& visit) {
    VCPUContext* const context = vcpu.registers;
    visit(0x174, &context->sysenterCS);
    visit(0x175, &context->sysenterESP);
    visit(0x176, &context->sysenterEIP);
    for (uint32_t i = 0; i < 4; i++) {  // STAR and those that follow
        visit(0xC0000081 + i, &context->syscallMSRs[i]);
    }
    visit(0xC0000102, &context->kernelGSBase);
    visit(0xC0000103, &context->tscAux);
    visit(0x277, &context->pat);
    constexpr uint32_t kFixed[] = {0x250, 0x258, 0x259, 0x268, 0x269, 0x26A,
                                   0x26B, 0x26C, 0x26D, 0x26E, 0x26F};
    for (size_t i = 0; i < std::size(kFixed); i++) {
        visit(kFixed[i], &context->mtrrFixed[i]);
    }
    for (uint32_t i = 0; i < std::size(context->mtrrBases); i++) {
        visit(0x200 + 2 * i, &context->mtrrBases[i]);
        visit(0x201 + 2 * i, &context->mtrrMasks[i]);
    }
    visit(0xFE, &context->mtrrCapabilities);
    visit(0x2FF, &context->mtrrDefaultType);
    visit(0x48, &context->specControl);
    visit(0x1D9, &context->debugControl);
    visit(0xD90, &context->boundsConfig);
    visit(0xC0011029, &context->decodeConfig);
    visit(0x9E, &context->smbase);
    auto* const machineCheck = kSharedVMCE.Get(vcpu.index);
    const auto banks = std::min<uint32_t>(machineCheck->mcgCap & 0xFF, kVMCEBanks);
    if (banks != 0) {
        visit(0x17A, &machineCheck->mcgStatus);
        visit(0x17B, &machineCheck->mcgCtl);
    }
    for (uint32_t i = 0; i < banks; i++) {
        VMCEShared::Bank& bank = machineCheck->banks[i];
        visit(0x400 + 4 * i, &bank.ctl);
        visit(0x401 + 4 * i, &bank.status);
        visit(0x402 + 4 * i, &bank.addr);
        visit(0x403 + 4 * i, &bank.misc);
        visit(0x280 + i, &machineCheck->ctl2[i]);
    }
    visit(kTSCAdjust, &vcpuTimesPtrs[vcpu.index]->tscAdjustDelta);
    visit(kTSCDeadline, &context->tscDeadline);
}

std::vector<uint32_t> ListAll(const MonitorVCPU& vcpu) {
    kvm_msr_list empty = {};
    vcpu.guest->host.Request(KVM_GET_MSR_INDEX_LIST, &empty);  // refused, but counts them
    std::vector<uint32_t> words(1 + empty.nmsrs);
    words[0] = empty.nmsrs;
    if (vcpu.guest->host.Request(KVM_GET_MSR_INDEX_LIST, words.data()) != 0) {
        return {};
    }
    return {words.begin() + 1, words.end()};
}

// The process decides which flaws the guest's processor is said to be free of, so that the machine
// can move between hosts. It doesn't know the newer bits; these stay KVM's.
void SetArchCapabilities(const MonitorVCPU& vcpu) {
    constexpr uint64_t kDecided = kArchCapRDCLNo | kArchCapIBRSAll | kArchCapRSBA |
                                  kArchCapSkipL1DFlush | kArchCapSSBNo | kArchCapMDSNo;
    uint64_t value;
    if (MonitorMSRs_Get(vcpu, kMSRArchCapabilities, &value)) {
        value = (value & ~kDecided) | (MSR_GetGuest(kMSRArchCapabilities) & kDecided);
        MonitorMSRs_Set(vcpu, kMSRArchCapabilities, value);
    }
}

// Clocks go on through a reset. The numbers from 0x40000000 on belong to interfaces between KVM and
// its guests, which this guest doesn't see.
bool IsReset(uint32_t number) {
    return number != kMonitorTSC && number != kTSCAdjust && number != kTSCDeadline &&
           number >> 28 != 4;
}

}  // namespace

bool MonitorMSRs_Get(const MonitorVCPU& vcpu, uint32_t number, uint64_t* value) {
    OneMSR msr = {.count = 1, .reserved = 0, .entry = {.index = number, .reserved = 0, .data = 0}};
    if (vcpu.unit.Request(KVM_GET_MSRS, &msr) != 1) {
        return false;
    }
    *value = msr.entry.data;
    return true;
}

void MonitorMSRs_Set(const MonitorVCPU& vcpu, uint32_t number, uint64_t value) {
    OneMSR msr = {
        .count = 1, .reserved = 0, .entry = {.index = number, .reserved = 0, .data = value}};
    vcpu.unit.Request(KVM_SET_MSRS, &msr);
}

// Setting the register wouldn't do: KVM takes a value that is close to what the others have for
// theirs.
void MonitorMSRs_TurnTSCBack(const MonitorVCPU& vcpu, uint64_t cycles) {
    uint64_t offset = 0;  // from the host's
    kvm_device_attr attribute = {.flags = 0,
                                 .group = KVM_VCPU_TSC_CTRL,
                                 .attr = KVM_VCPU_TSC_OFFSET,
                                 .addr = reinterpret_cast<uintptr_t>(&offset)};
    if (vcpu.unit.Request(KVM_GET_DEVICE_ATTR, &attribute) == 0) {
        offset -= cycles;
        vcpu.unit.Request(KVM_SET_DEVICE_ATTR, &attribute);
    }
}

void MonitorMSRs_Init(MonitorVCPU* vcpu) {
    SetArchCapabilities(*vcpu);
    std::vector<MonitorMSR>& first = vcpu->firstMSRs;
    const auto add = [&](uint32_t number, bool placed) {
        uint64_t value;
        if (IsReset(number) && MonitorMSRs_Get(*vcpu, number, &value)) {
            first.push_back({.number = number, .placed = placed, .value = value});
        }
    };
    ForEachPlaced(*vcpu, [&](uint32_t number, const auto*) { add(number, true); });
    for (const uint32_t number : ListAll(*vcpu)) {
        if (std::ranges::find(first, number, &MonitorMSR::number) == first.end()) {
            add(number, false);
        }
    }
}

void MonitorMSRs_Reset(const MonitorVCPU& vcpu) {
    for (const MonitorMSR& msr : vcpu.firstMSRs) {
        uint64_t value;
        if (MonitorMSRs_Get(vcpu, msr.number, &value) && value != msr.value) {
            MonitorMSRs_Set(vcpu, msr.number, msr.value);
        }
    }
}

void MonitorMSRs_Save(const MonitorVCPU& vcpu) {
    ForEachPlaced(vcpu, [&](uint32_t number, auto* place) {
        uint64_t value;
        if (MonitorMSRs_Get(vcpu, number, &value)) {
            *place = static_cast<std::remove_reference_t<decltype(*place)>>(value);
        }
    });
    auto* const others = kSharedOtherMSRs.Get(vcpu.index);
    others->count = 0;
    for (const MonitorMSR& msr : vcpu.firstMSRs) {
        uint64_t value;
        if (msr.placed || !MonitorMSRs_Get(vcpu, msr.number, &value) || value == msr.value) {
            continue;
        }
        if (others->count == kVCPUOtherMSRs) {
            Warning("vcpu-%d: MSR %#x and those behind it aren't saved.\n", vcpu.index, msr.number);
            return;
        }
        others->numbers[others->count] = msr.number;
        others->values[others->count++] = value;
    }
}

void MonitorMSRs_Load(const MonitorVCPU& vcpu) {
    const auto& others = *kSharedOtherMSRs.Get(vcpu.index);
    for (uint32_t i = 0; i < others.count; i++) {
        MonitorMSRs_Set(vcpu, others.numbers[i], others.values[i]);
    }
    ForEachPlaced(
        vcpu, [&](uint32_t number, const auto* place) { MonitorMSRs_Set(vcpu, number, *place); });
}
