// A machine that stops for a checkpoint and goes on from it in a new process: whatever KVM tells of
// its processors, its interrupt controllers and its timer must reach KVM again.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "devices/pit/pitShared.h"
#include "lib/moduleTable/moduleRows.h"
#include "monitor/vcpu.h"
#include "qev/checkpoint/testing/testCheckpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/host/ptsc.h"
#include "qev/main/testing/modules.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/cptVcpu.h"
#include "vmcore/cpu/cpuid.h"
#include "vmcore/cpu/vcpuCheck.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/testing/fakeSharedArea.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/time/timeTrackerShared.h"
#include "vmcore/vcpuProgress.h"

namespace {

// ---- A KVM that keeps what it is told ----------------------------------------------------------

constexpr uint32_t kTSC = 0x10;
constexpr uint32_t kKVMMSR = 0x4B564D01;  // of an interface that the guest doesn't see

// By the request that tells it, and by the number of the chip.
using Records = std::map<std::pair<unsigned long, uint32_t>, std::vector<uint8_t>>;
// What the host holds for the units of both machines in the test. It outlives each machine, so the
// records of the stopped one can still be compared with those of its successor.
struct Host {
    std::map<int, Records> records;  // by unit
    std::map<int, std::map<uint32_t, uint64_t>> msrs;
};
Host host;
// The only clocks in the test: they stand still until it sets them, which makes every expected
// time exact.
uint64_t hostCount;
uint64_t hostNs;

// Each request that reads a record, with the one that writes it. Both use the record under the
// reading request's number, so what is set is what a later get returns, and what the test looks
// up.
constexpr std::pair<unsigned long, unsigned long> kPairs[] = {
    {KVM_GET_REGS, KVM_SET_REGS},           {KVM_GET_SREGS, KVM_SET_SREGS},
    {KVM_GET_XSAVE, KVM_SET_XSAVE},         {KVM_GET_XCRS, KVM_SET_XCRS},
    {KVM_GET_DEBUGREGS, KVM_SET_DEBUGREGS}, {KVM_GET_VCPU_EVENTS, KVM_SET_VCPU_EVENTS},
    {KVM_GET_MP_STATE, KVM_SET_MP_STATE},   {KVM_GET_LAPIC, KVM_SET_LAPIC},
    {KVM_GET_IRQCHIP, KVM_SET_IRQCHIP},     {KVM_GET_PIT2, KVM_SET_PIT2},
};

// Moves one MSR and returns how many were moved, as KVM does. Only the first entry of the list is
// looked at. An MSR that the unit doesn't have gives 0 and isn't added, so a unit has just the
// MSRs that Machine's constructor gave it.
int MoveMSR(int unit, unsigned long request, kvm_msrs* list) {
    auto& msrs = host.msrs[unit];
    kvm_msr_entry& entry = list->entries[0];
    const auto msr = msrs.find(entry.index);
    if (msr == msrs.end()) {
        return 0;
    }
    request == KVM_GET_MSRS ? entry.data = msr->second : msr->second = entry.data;
    return 1;
}

// The record as the structure that KVM defines for it, zeroed if it is new. `request` must be the
// reading one of a pair, since records are kept under that, and Record the structure that belongs
// to it: Serve resizes the same bytes to the size encoded in the request. As that size is equal,
// the reference stays valid.
template <typename Record>
Record& Find(int unit, unsigned long request, uint32_t chip = 0) {
    std::vector<uint8_t>& bytes = host.records[unit][{request, chip}];
    bytes.resize(sizeof(Record));
    return *reinterpret_cast<Record*>(bytes.data());
}

int Serve(int unit, unsigned long request, void* argument) {
    if (request == KVM_GET_MSRS || request == KVM_SET_MSRS) {
        return MoveMSR(unit, request, static_cast<kvm_msrs*>(argument));
    }
    if (request == KVM_GET_MSR_INDEX_LIST) {
        // The host names only these five. The test still expects the other MSRs of Machine's
        // constructor, such as 0x277, to reach the new machine.
        constexpr uint32_t kList[] = {kTSC, 0x174, 0x1A0, 0xDA0, kKVMMSR};
        auto* const words = static_cast<uint32_t*>(argument);
        // As with KVM, a list that is too short fails but learns the length it needs: a caller
        // with room for 0 is told 5, and can ask again with enough room.
        const bool fits = words[0] >= std::size(kList);
        words[0] = std::size(kList);
        if (fits) {
            std::ranges::copy(kList, words + 1);
        }
        return fits ? 0 : -1;
    }
    for (const auto& [get, set] : kPairs) {
        // The three interrupt controllers share one request, and the argument tells which is
        // meant. Each needs a record of its own, or the last one set would replace the others.
        const uint32_t chip =
            get == KVM_GET_IRQCHIP ? static_cast<kvm_irqchip*>(argument)->chip_id : 0;
        std::vector<uint8_t>& bytes = host.records[unit][{get, chip}];
        // The number of a request contains the size of its argument. A record that nobody has set
        // reads as zeros.
        bytes.resize(_IOC_SIZE(get));
        if (request == get) {
            memcpy(argument, bytes.data(), bytes.size());
            if (get == KVM_GET_IRQCHIP) {
                // A record that was never set has 0 here, which would name the first chip
                // whichever was asked for.
                static_cast<kvm_irqchip*>(argument)->chip_id = chip;
            }
            return 0;
        }
        if (request == set) {
            memcpy(bytes.data(), argument, bytes.size());
            return 0;
        }
    }
    return 0;
}

// The units of each engine have numbers of their own at the host.
class KeepingEngine : public VMMonEngine {
  public:
    // The first engine has 10 and the second 20, so the processors of the stopped machine are
    // units 10 and 11 and those of the next one 20 and 21. Neither can find the other's records by
    // accident.
    int Request(int unit, unsigned long number, void* argument) override {
        return Serve(first + unit, number, argument);
    }
    kvm_run* RunRecord(int vcpu) override { return &runs_[vcpu]; }
    void Kick(int) override {}

    const int first = next_ += 10;

  private:
    static inline int next_ = 0;
    kvm_run runs_[2] = {};
};

int NumberOf(VMMonUnit unit) {
    return static_cast<KeepingEngine*>(unit.engine)->first + unit.number;
}

}  // namespace

uint64_t PTSC_Get() { return hostCount; }
uint64_t Hostinfo_MonotonicTimeNS() { return hostNs; }
// The third number of leaf 1 is ECX, with bit 21 for x2APIC and bit 26 for XSAVE. Leaf 0xD allows
// the state components 0 to 2 and puts the 256 bytes of AVX at offset 576, so the saved area ends
// at 832. FillProcessor relies on these numbers.
const CPUIDSet* CPUID_GetHost() {
    // With x2APIC, XSAVE and AVX.
    static const CPUIDSet processor = {.leaves = {{1, 0, {0, 0, 1 << 21 | 1 << 26, 0}},
                                                  {0xD, 0, {7, 0, 0, 0}},
                                                  {0xD, 2, {256, 576, 0, 0}}},
                                       .vendor = CPUID_VENDOR_INTEL};
    return &processor;
}
const CPUIDSet* CPUID_GetGuest() { return CPUID_GetHost(); }
int32_t CPUID_Checkpoint(CheckpointState*) { return CHECKPOINT_DONE; }
// The registers hold patterns here.
const char* VCPUCheck_FindImpossible(const VCPUContext&, const VCPULapic&) { return nullptr; }

namespace {

// ---- The machine -------------------------------------------------------------------------------

// As each process has it.
struct Machine {
    Machine() {
        MonitorInterrupts_Init(guest);
        for (int i = 0; i < 2; i++) {
            const VMMonVCPU vcpu = {{guest.engine.get(), i}, 0, guest.engine->RunRecord(i)};
            // These values differ from the ones that FillProcessor writes, so an MSR that isn't
            // loaded into the new machine is noticed. They must be there before the virtual CPU is
            // made and its MSRs are set up, as MoveMSR finds no others.
            host.msrs[NumberOf(vcpu.unit)] = {{kTSC, 0},       {0x174, 0},      {0x277, 0x70406},
                                              {0x3B, 0},       {0x2FF, 0},      {0x1A0, 1},
                                              {0xDA0, 0},      {0x9E, 0x30000}, {0x6E0, 0},
                                              {0xC0011029, 0}, {kKVMMSR, 0}};
            guest.vcpus.push_back(vcpu);
            vcpus.push_back(std::make_unique<MonitorVCPU>(&guest, i));
            MonitorMSRs_Init(vcpus.back().get());
        }
    }

    // Declared before the virtual CPUs, which get its address: it is made first and destroyed
    // last.
    VMMonGuest guest = {std::make_unique<KeepingEngine>()};
    std::vector<std::unique_ptr<MonitorVCPU>> vcpus;
};

// `s` is 1 for code and data, and 0 for system segments such as those of TR and LDTR.
kvm_segment Segment(uint64_t base, uint16_t selector, uint8_t type, uint8_t s) {
    kvm_segment segment = {};
    segment.base = base;
    segment.limit = 0xFFFFF;
    segment.selector = selector;
    segment.type = type;
    segment.present = 1;
    segment.s = s;
    segment.dpl = 3;
    return segment;
}

void FillProcessor(const MonitorVCPU& vcpu) {
    const int unit = NumberOf(vcpu.unit);
    // Nearly every field takes the next number, so that two fields that change places are noticed
    // as well as one that is lost. A processor uses fewer than 0x1000 numbers, so the two never
    // share one, even where only the low 32 bits are kept.
    uint64_t next = 0x1234567800000000 + 0x1000 * static_cast<uint64_t>(vcpu.index + 1);
    auto& regs = Find<kvm_regs>(unit, KVM_GET_REGS);
    for (size_t i = 0; i < sizeof regs / sizeof(uint64_t); i++) {
        memcpy(reinterpret_cast<uint64_t*>(&regs) + i, &++next, sizeof next);
    }
    // The loop above numbered this word too, but the flags need a possible value.
    regs.rflags = 0x246;
    auto& sregs = Find<kvm_sregs>(unit, KVM_GET_SREGS);
    sregs.cs = Segment(0, 0x33, 0xB, 1);
    sregs.cs.l = 1;
    sregs.ds = sregs.es = sregs.ss = Segment(0, 0x2B, 3, 1);
    sregs.fs = Segment(++next, 0x2B, 3, 1);
    sregs.gs = Segment(++next, 0x2B, 3, 1);
    sregs.tr = Segment(++next, 0x40, 0xB, 0);
    sregs.ldt = Segment(++next, 0x48, 2, 0);
    sregs.gdt = {.base = ++next, .limit = 0x7F, .padding = {}};
    sregs.idt = {.base = ++next, .limit = 0xFFF, .padding = {}};
    // CR0, CR4 and EFER fit together and fit the code segment: 64-bit mode with paging on.
    sregs.cr0 = 0x80050033;
    sregs.cr2 = ++next;
    sregs.cr3 = ++next;
    sregs.cr4 = 0x406E0;
    // Must agree with the APIC's task priority below, which holds it in the upper four bits: 2 <<
    // 4 is 0x20.
    sregs.cr8 = 2;
    sregs.efer = 0xD01;
    // Only the first processor is marked as the one that boots.
    sregs.apic_base = 0xFEE00800 | (vcpu.index == 0 ? 0x100 : 0);
    // The run record has its own copy of the registers. Both must agree, from whichever they are
    // saved, so this comes after the flags are set.
    vcpu.run->s.regs.regs = regs;

    auto& extended = Find<kvm_xsave>(unit, KVM_GET_XSAVE);
    for (uint32_t i = 0; i < (576 + 256) / 4; i++) {
        extended.region[i] = static_cast<uint32_t>(++next);
    }
    Find<kvm_xcrs>(unit, KVM_GET_XCRS) = {.nr_xcrs = 1, .flags = 0, .xcrs = {{0, 0, 7}}};
    Find<kvm_debugregs>(unit, KVM_GET_DEBUGREGS) = {
        .db = {++next, ++next, ++next, ++next}, .dr6 = 0xFFFF0FF0, .dr7 = 0x400};
    auto& events = Find<kvm_vcpu_events>(unit, KVM_GET_VCPU_EVENTS);
    // KVM heeds the pending NMI and the shadow only if these flags declare them valid.
    events.flags = KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SHADOW;
    events.nmi.pending = events.nmi.masked = 1;
    events.interrupt.shadow = KVM_X86_SHADOW_INT_MOV_SS;
    Find<kvm_mp_state>(unit, KVM_GET_MP_STATE).mp_state =
        vcpu.index == 0 ? KVM_MP_STATE_RUNNABLE : KVM_MP_STATE_HALTED;
    auto& apic = Find<kvm_lapic_state>(unit, KVM_GET_LAPIC);
    for (char& byte : apic.regs) {
        byte = static_cast<char>(++next);
    }
    apic.regs[0x30] = 0x14;  // version
    apic.regs[0x80] = 0x20;  // the task's priority, which is CR8
    for (auto& [number, value] : host.msrs[unit]) {
        value = number == 0x9E ? 0x7F000000u + ++next % 256 : ++next;
    }
}

void FillMachine(const Machine& machine) {
    const int unit = NumberOf(machine.guest.vm);
    for (uint32_t i = 0; i < 2; i++) {
        auto& chip = Find<kvm_irqchip>(unit, KVM_GET_IRQCHIP, i);
        chip.chip_id = i;
        chip.chip.pic = {.irr = 0x10,
                         .imr = 0xA8,
                         .isr = 0x2,
                         .priority_add = 3,
                         .irq_base = static_cast<uint8_t>(0x20 + 8 * i),
                         .read_reg_select = 1,
                         .special_mask = 1,
                         .auto_eoi = 1,
                         .rotate_on_auto_eoi = 1,
                         .init4 = 1,
                         .elcr = 0x8};
    }
    auto& chip = Find<kvm_irqchip>(unit, KVM_GET_IRQCHIP, KVM_IRQCHIP_IOAPIC);
    chip.chip_id = KVM_IRQCHIP_IOAPIC;
    chip.chip.ioapic.id = 2;
    chip.chip.ioapic.ioregsel = 0x12;
    chip.chip.ioapic.irr = 0x200;
    // Each pin has its own vector, from 0x30 up, so entries that change places are noticed.
    for (uint64_t i = 0; i < KVM_IOAPIC_NUM_PINS; i++) {
        chip.chip.ioapic.redirtbl[i].bits = 0x0100000000010030 + i;
    }
    auto& pit = Find<kvm_pit_state2>(unit, KVM_GET_PIT2);
    pit.flags = KVM_PIT_FLAGS_SPEAKER_DATA_ON;
    pit.channels[0] = {
        .count = 0x10000, .read_state = 3, .write_state = 3, .rw_mode = 3, .mode = 2, .gate = 1};
    // Latched, and half read; a count of which the guest has written one byte.
    pit.channels[1] = {.count = 18,
                       .latched_count = 0x1234,
                       .count_latched = 2,
                       .read_state = 3,
                       .write_state = 3,
                       .rw_mode = 3,
                       .mode = 3,
                       .bcd = 1,
                       .gate = 1};
    pit.channels[2] = {.count = 0x55,
                       .status_latched = 1,
                       .status = 0x96,
                       .read_state = 3,
                       .write_state = 4,
                       .write_latch = 0xA9,
                       .rw_mode = 3,
                       .mode = 0,
                       .gate = 1};
    // Five seconds before the test stops the machine at 100 seconds of host time.
    for (auto& channel : pit.channels) {
        channel.count_load_time = 95'000'000'000;
    }
}

// What isn't part of a group here stays: the interrupt controllers' and the clock's.
void ForgetState() {
    // Clears what the groups must bring back, so that nothing passes the test just because both
    // machines live in one process. A name that matches no variable is passed over silently, so
    // these must follow the names of the variables.
    for (const char* name :
         {"__VC", "lapic", "apicRegisters", "vcpuTimes", "otherMSRs", "vmce", "pit", "speaker"}) {
        for (auto& [key, variable] : fakeSharedArea::variables) {
            if (std::get<2>(key) == name) {
                memset(variable.address, 0, variable.size);
            }
        }
    }
    // For VMX, all ones and not zero mean that no VMCS is current.
    vcpuContextPtrs[0]->currentVMCS = vcpuContextPtrs[1]->currentVMCS = UINT64_MAX;
}

// Takes `after` by value because looking up a missing record adds an empty one, which then fails
// on its size. Records that only `after` has are ignored. For differing bytes, the failure shows
// the offset of the first, with the request and the chip.
void ExpectSame(const Records& before, Records after) {
    for (const auto& [key, bytes] : before) {
        const std::vector<uint8_t>& now = after[key];
        ASSERT_EQ(bytes.size(), now.size());
        const auto place = std::ranges::mismatch(bytes, now).in1 - bytes.begin();
        EXPECT_EQ(place, std::ssize(bytes)) << std::hex << key.first << " " << key.second;
    }
}

TEST(MonitorCheckpoint, BringsTheMachineBack) {
    constexpr uint64_t kHz = 2'000'000'000;  // of the guest's clock; the host's has half of it
    VM vm;
    vm.numVCPUs = 2;
    theCurrentVM = &vm;
    fakeSharedArea::PowerOn(2);
    MX_Setup();
    MX_InitLock(kSharedIntrLock.Get(), 1996);
    ptscInfo.hz = kHz / 2;
    ttpriv = kSharedTimeTracker.Get();
    ttApparentHz = kSharedApparentHz.Get();
    *ttApparentHz = kHz;
    // One count of the host is two cycles of the guest, without an offset.
    ASSERT_TRUE(RateConv_ComputeParams(ptscInfo.hz, 0, kHz, 0, &ttpriv->hostToGuest));
    ASSERT_TRUE(PowerOnModule("Timer"));
    CptVCPU_RegisterGroups();

    // Stops at a virtual time of 5,000 cycles.
    ttpriv->apparentTime = 10 * kHz;
    hostCount = 700'000;
    hostNs = 100'000'000'000;
    VCPUProgress_SetCycles(0, 5000);
    Machine before;
    FillMachine(before);
    for (const auto& vcpu : before.vcpus) {
        FillProcessor(*vcpu);
        MonitorCheckpoint_SaveVCPU(vcpu.get());
    }
    // Follows the saving of all processors and precedes that of the groups.
    MonitorCheckpoint_SaveMachine(before.vcpus[0].get(), before.vcpus);
    std::map<std::string, TestCheckpoint> saved;
    for (const char* group : {"cpu", "Timer"}) {
        ASSERT_EQ(saved[group].Save(group), CHECKPOINT_DONE);
    }

    // Goes on later, on a host that was started since. The virtual CPUs don't come at once.
    ForgetState();
    // Both clocks are behind those at the stop, as after a restart of the host, so a time that is
    // taken over without conversion shows up.
    hostCount = 40'000;
    hostNs = 3'000'000'000;
    for (const char* group : {"cpu", "Timer"}) {
        ASSERT_EQ(saved[group].Restore(group), CHECKPOINT_DONE);
    }
    Machine after;
    for (const auto& vcpu : after.vcpus) {
        hostCount += 100;
        // The second argument is the guest's count at the common start: 40,000 of the host's,
        // doubled. It stays the same for both processors although each is loaded 100 counts after
        // the one before.
        MonitorCheckpoint_LoadVCPU(vcpu.get(), 2 * 40'000);
    }
    MonitorCheckpoint_LoadMachine(after.vcpus[0].get());

    for (size_t i = 0; i < 2; i++) {
        SCOPED_TRACE(i);
        const int old = NumberOf(before.vcpus[i]->unit);
        const int now = NumberOf(after.vcpus[i]->unit);
        ExpectSame(host.records[old], host.records[now]);
        for (const auto& [number, value] : host.msrs[old]) {
            // The time stamp counter goes on while the processors wait: 100 host counts are 200
            // cycles, so the first is 200 ahead of its saved value and the second 400. The MSR
            // that the guest doesn't see keeps the new machine's 0, although the host lists it.
            const uint64_t expected = number == kTSC      ? value + 200 * (i + 1)
                                      : number == kKVMMSR ? 0
                                                          : value;
            EXPECT_EQ(host.msrs[now][number], expected) << std::hex << number;
        }
    }
    const int machine = NumberOf(after.guest.vm);
    for (auto& channel : Find<kvm_pit_state2>(machine, KVM_GET_PIT2).channels) {
        // The host's clock now shows 3 seconds, so the same distance of five gives a negative
        // time. Putting the old value back lets the whole record be compared below.
        EXPECT_EQ(channel.count_load_time, -2'000'000'000);  // five seconds ago
        channel.count_load_time = 95'000'000'000;
    }
    ExpectSame(host.records[NumberOf(before.guest.vm)], host.records[machine]);

    CptVCPU_UnregisterGroups();
    DevicesPowerOffAll();
    MX_Teardown();
    // The machine is a local variable, so the pointer must not outlast the test.
    theCurrentVM = nullptr;
}

}  // namespace
