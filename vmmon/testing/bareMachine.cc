/*
 * Builds a small virtual machine out of KVM's requests, which go to the software engine or to the
 * host's KVM alike. The constructor maps guest memory, creates the machine, its interrupt
 * controllers and timer, and then the processors. Run enters one processor until it exits or is
 * kicked. CopyFrom reads the state of another machine by the same requests, so it also works from
 * one engine to the other.
 */
#include "vmmon/testing/bareMachine.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "vmmon/soft/architecture.h"
#include "vmmon/soft/instructions/msrs.h"

namespace {

constexpr size_t kGuardBytes = 16 * kPageSize;
// KVM may use three pages from here, up to 0xFF000000, so no slot may cover them.
constexpr uintptr_t kTSSAddress = 0xFEFFD000;

// The list ends in an array without a size, so the entry that follows it in memory is its first
// element.
struct OneMSR {
    kvm_msrs list;
    kvm_msr_entry entry;
};

void SetModel(VMMonUnit vcpu, soft::Vendor vendor) {
    struct {
        kvm_cpuid2 list;
        kvm_cpuid_entry2 entries[32];
    } cpuid = {};
    for (kvm_cpuid_entry2 leaf : soft::ModelLeaves(vendor)) {
        // The top byte of EBX in this leaf is the APIC id: processor 3 gets 0x03000000.
        leaf.ebx |=
            leaf.function == soft::kFeaturesLeaf ? static_cast<uint32_t>(vcpu.number) << 24 : 0;
        cpuid.entries[cpuid.list.nent++] = leaf;
    }
    VERIFY(vcpu.Request(KVM_SET_CPUID2, &cpuid) == 0);
}

uint8_t* MapMemory(size_t bytes) {
    // The whole range starts out inaccessible and just the middle is opened, which leaves a guard
    // on either side. Huge pages are merely a hint, so a failure of madvise doesn't matter.
    void* const whole =
        mmap(nullptr, bytes + 2 * kGuardBytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    VERIFY(whole != MAP_FAILED);
    uint8_t* const memory = static_cast<uint8_t*>(whole) + kGuardBytes;
    VERIFY(mprotect(memory, bytes, PROT_READ | PROT_WRITE) == 0);
    madvise(memory, bytes, MADV_HUGEPAGE);
    return memory;
}

}  // namespace

bool BareEngine_IsAvailable(BareEngine engine) {
    return engine == BareEngine::Software || VMMonEngine_IsKVMAvailable();
}

const char* BareEngine_Name(BareEngine engine) {
    return engine == BareEngine::Software ? "Software" : "HostsKVM";
}

SoftCompiling BareMachine_Compiling() {
    const char* const wanted = getenv("QEV_COMPILING");
    // An unknown value turns compiling off, the same as "off".
    return wanted == nullptr || strcmp(wanted, "often") == 0 ? SoftCompiling::Often
           : strcmp(wanted, "always") == 0                   ? SoftCompiling::Always
                                                             : SoftCompiling::Off;
}

BareMachine::BareMachine(const Options& options)
    : options_(options),
      memory_(MapMemory(options.memoryBytes)),
      pages_(memory_, options.memoryBytes),
      engine_(options.engine == BareEngine::Software
                  ? VMMonEngine_CreateSoftware(options.compiling)
                  : VMMonEngine_CreateKVM(Descriptor(open("/dev/kvm", O_RDWR | O_CLOEXEC)))) {
    // The order matters: KVM wants the interrupt controllers to exist before the timer and before
    // the first processor.
    VERIFY(Unit(kVMMonHostUnit).Request(KVM_CREATE_VM) == 0);
    VERIFY(VM().RequestValue(KVM_SET_TSS_ADDR, kTSSAddress) == 0);
    VERIFY(VM().Request(KVM_CREATE_IRQCHIP) == 0);
    Set(KVM_CREATE_PIT2, kvm_pit_config{.flags = KVM_PIT_SPEAKER_DUMMY}, kVMMonMachineUnit);
    AddSlot(0, 0, 0, options.memoryBytes, KVM_MEM_LOG_DIRTY_PAGES);
    for (int vcpu = 0; vcpu < options.numVCPUs; vcpu++) {
        VERIFY(VM().RequestValue(KVM_CREATE_VCPU, static_cast<uintptr_t>(vcpu)) == 0);
        SetModel(Unit(vcpu), options.vendor);
    }
}

BareMachine::~BareMachine() {
    // The slots refer to this memory, so the engine has to go before it is unmapped.
    engine_.reset();
    munmap(memory_ - kGuardBytes, options_.memoryBytes + 2 * kGuardBytes);
}

void BareMachine::AddSlot(uint32_t number, uint64_t address, uint64_t from, uint64_t bytes,
                          uint32_t flags) {
    Set(KVM_SET_USER_MEMORY_REGION,
        kvm_userspace_memory_region{number, flags, address, bytes,
                                    reinterpret_cast<uintptr_t>(memory_ + from)},
        kVMMonMachineUnit);
}

bool BareMachine::GetMSR(uint32_t number, uint64_t* value, int vcpu) {
    OneMSR msr = {.list = {.nmsrs = 1}, .entry = {.index = number}};
    const bool known = Unit(vcpu).Request(KVM_GET_MSRS, &msr) == 1;
    *value = msr.entry.data;
    return known;
}

bool BareMachine::SetMSR(uint32_t number, uint64_t value, int vcpu) {
    OneMSR msr = {.list = {.nmsrs = 1}, .entry = {.index = number, .data = value}};
    return Unit(vcpu).Request(KVM_SET_MSRS, &msr) == 1;
}

bool BareMachine::Run(int vcpu) {
    if (!options_.keepsMemory) {
        pages_.Hold(0, options_.memoryBytes / kPageSize);
        pages_.Release(0, options_.memoryBytes / kPageSize);
    }
    // A stray signal also interrupts the request. The flag tells a kick from it, and reading and
    // clearing it in one step loses no kick; without the flag the processor is entered again.
    while (Unit(vcpu).Request(KVM_RUN) != 0) {
        VERIFY(errno == EINTR || errno == EAGAIN);
        if (__atomic_exchange_n(&RunRecord(vcpu).immediate_exit, 0, __ATOMIC_SEQ_CST) != 0) {
            return false;
        }
    }
    return true;
}

bool BareMachine::Finish(int vcpu) {
    // With this flag KVM completes the pending access and returns before it enters the guest. Run
    // then finds the flag and returns false, unless the access needs another exit.
    __atomic_store_n(&RunRecord(vcpu).immediate_exit, 1, __ATOMIC_SEQ_CST);
    return Run(vcpu);
}

void BareMachine::CopyVCPUFrom(BareMachine& other, int vcpu) {
    // Read first, because a pending INIT changes the registers; those copied earlier would not
    // match this state.
    const auto mpState = other.Get<kvm_mp_state>(KVM_GET_MP_STATE, vcpu);  // which takes an INIT
    Set(KVM_SET_SREGS, other.SystemRegisters(vcpu), vcpu);
    Set(KVM_SET_REGS, other.Registers(vcpu), vcpu);
    Set(KVM_SET_XSAVE, other.Get<kvm_xsave>(KVM_GET_XSAVE, vcpu), vcpu);
    Set(KVM_SET_DEBUGREGS, other.Get<kvm_debugregs>(KVM_GET_DEBUGREGS, vcpu), vcpu);
    Set(KVM_SET_LAPIC, other.Get<kvm_lapic_state>(KVM_GET_LAPIC, vcpu), vcpu);
    // The engines may know different MSRs, so one that is unknown or refused is skipped.
    for (const uint32_t number : soft::ListedMSRs()) {
        if (uint64_t value; other.GetMSR(number, &value, vcpu)) {
            SetMSR(number, value, vcpu);
        }
    }
    // The flags choose which optional parts are applied. Those left out here keep their values in
    // the new machine.
    auto events = other.Get<kvm_vcpu_events>(KVM_GET_VCPU_EVENTS, vcpu);
    events.flags = KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SHADOW;
    Set(KVM_SET_VCPU_EVENTS, events, vcpu);
    Set(KVM_SET_MP_STATE, mpState, vcpu);
}

void BareMachine::CopyFrom(BareMachine& other) {
    // Neither machine may run meanwhile. Slots from AddSlot aren't copied and have to be added
    // again.
    memcpy(memory_, other.memory_, options_.memoryBytes);
    for (int vcpu = 0; vcpu < options_.numVCPUs; vcpu++) {
        CopyVCPUFrom(other, vcpu);
    }
    for (uint32_t chip = 0; chip <= KVM_IRQCHIP_IOAPIC; chip++) {
        Set(KVM_SET_IRQCHIP,
            other.Get(KVM_GET_IRQCHIP, kVMMonMachineUnit, kvm_irqchip{.chip_id = chip}),
            kVMMonMachineUnit);
    }
    Set(KVM_SET_PIT2, other.Get<kvm_pit_state2>(KVM_GET_PIT2, kVMMonMachineUnit),
        kVMMonMachineUnit);
}

kvm_segment BareMachine_CodeSegment(uint16_t selector, int bits) {
    kvm_segment segment = BareMachine_DataSegment(selector);
    segment.type = soft::kCodeRights & soft::kTypeMask;
    // In 64-bit mode `l` and `db` must not both be set; for 16 bits both are clear.
    segment.db = bits == 32;
    segment.l = bits == 64;
    return segment;
}

// The privilege level follows from the selector's low two bits: 0x18 gives 0 and 0x2B gives 3.
kvm_segment BareMachine_DataSegment(uint16_t selector) {
    return {.base = 0,
            .limit = UINT32_MAX,
            .selector = selector,
            .type = soft::kDataRights & soft::kTypeMask,
            .present = 1,
            .dpl = static_cast<uint8_t>(selector & soft::kSelectorRPL),
            .db = 1,
            .s = 1,
            .g = 1};
}
