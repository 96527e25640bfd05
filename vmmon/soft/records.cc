// The requests that get and set a virtual CPU's state, between KVM's records and the processor's
// own form.
#include <algorithm>
#include <cstring>
#include <span>

#include "vmmon/soft/instructions/msrs.h"
#include "vmmon/soft/instructions/x87.h"
#include "vmmon/soft/memory.h"
#include "vmmon/soft/model.h"
#include "vmmon/soft/rules.h"
#include "vmmon/soft/vcpu.h"

namespace soft {
namespace {

constexpr __u64 kvm_regs::*kGeneral[kRegisters] = {
    &kvm_regs::rax, &kvm_regs::rcx, &kvm_regs::rdx, &kvm_regs::rbx, &kvm_regs::rsp, &kvm_regs::rbp,
    &kvm_regs::rsi, &kvm_regs::rdi, &kvm_regs::r8,  &kvm_regs::r9,  &kvm_regs::r10, &kvm_regs::r11,
    &kvm_regs::r12, &kvm_regs::r13, &kvm_regs::r14, &kvm_regs::r15};
constexpr kvm_segment kvm_sregs::*kSegmentFields[kSegments] = {
    &kvm_sregs::es, &kvm_sregs::cs, &kvm_sregs::ss, &kvm_sregs::ds, &kvm_sregs::fs, &kvm_sregs::gs};

kvm_segment RecordOf(const Segment& segment) {
    return {.base = segment.base,
            .limit = segment.limit,
            .selector = segment.selector,
            .type = static_cast<uint8_t>(segment.rights & kTypeMask),
            .present = segment.Has(kPresent),
            .dpl = static_cast<uint8_t>(segment.DPL()),
            .db = segment.Has(kBig),
            .s = segment.Has(kCodeOrData),
            .l = segment.Has(kLong),
            .g = segment.Has(kGranular),
            .avl = segment.Has(kAvailable),
            .unusable = !segment.Has(kPresent)};
}

Segment SegmentOf(const kvm_segment& record) {
    const auto bitIf = [](bool on, uint16_t bit) { return on ? bit : 0; };
    return {.base = record.base,
            .limit = record.limit,
            .selector = record.selector,
            .rights = static_cast<uint16_t>(
                (record.type & kTypeMask) | (record.dpl & 3) << kDPLShift |
                bitIf(record.present && !record.unusable, kPresent) | bitIf(record.s, kCodeOrData) |
                bitIf(record.avl, kAvailable) | bitIf(record.l, kLong) | bitIf(record.db, kBig) |
                bitIf(record.g, kGranular))};
}

kvm_xsave GetExtended(const CPU& cpu) {
    constexpr XSaveHeader kHeader = {.parts = kXSaveX87 | kXSaveSSE};
    kvm_xsave record = {};
    memcpy(record.region, &cpu.fx, sizeof cpu.fx);
    memcpy(reinterpret_cast<char*>(record.region) + sizeof cpu.fx, &kHeader, sizeof kHeader);
    return record;
}

// Parts that the header doesn't name are in their initial state. Those that this processor lacks
// are dropped: a guest that was told of none of them has left nothing there.
int SetExtended(CPU& cpu, const kvm_xsave& record) {
    if (const int error = CheckRecord(record); error != 0) {
        return -error;
    }
    FXImage given;
    memcpy(&given, record.region, sizeof given);
    const uint64_t parts = HeaderOf(record).parts;
    FXImage image = (parts & kXSaveX87) != 0 ? given : InitialFXImage();
    image.mxcsr = (parts & (kXSaveX87 | kXSaveSSE)) != 0 ? given.mxcsr : kMXCSRInitial;
    for (size_t i = 0; i < std::size(image.xmm); i++) {
        image.xmm[i] = (parts & kXSaveSSE) != 0 ? given.xmm[i] : FXImage::XMM{};
    }
    LoadFXImage(cpu, image);
    return 0;
}

kvm_debugregs GetDebugRegisters(const CPU& cpu) {
    kvm_debugregs record = {.dr6 = cpu.dr6, .dr7 = cpu.dr7};
    std::ranges::copy(cpu.breakpoints, record.db);
    return record;
}

int SetDebugRegisters(CPU& cpu, const kvm_debugregs& record) {
    if (const int error = CheckRecord(record); error != 0) {
        return -error;
    }
    std::ranges::copy(record.db, cpu.breakpoints);
    cpu.dr6 = record.dr6;
    cpu.dr7 = record.dr7;
    return 0;
}

}  // namespace

kvm_regs VCPU::GetRegisters() const {
    kvm_regs regs;
#pragma GCC unroll 16  // makes plain moves of it
    for (size_t i = 0; i < kRegisters; i++) {
        regs.*kGeneral[i] = cpu_.regs[i];
    }
    regs.rip = cpu_.RIP();
    regs.rflags = cpu_.RFlags();
    return regs;
}

void VCPU::SetRegisters(const kvm_regs& regs) {
    for (size_t i = 0; i < kRegisters; i++) {
        cpu_.regs[i] = regs.*kGeneral[i];
    }
    cpu_.RIP() = regs.rip;
    cpu_.SetRFlags(regs.rflags);
    RefreshMode(cpu_);
    if ((regs.rflags & kRF) != 0) {
        ResumeAtBreakpoint(cpu_);
    }
    registersSet_ = true;
}

kvm_sregs VCPU::GetSystemRegisters() const {
    kvm_sregs sregs = {.tr = RecordOf(cpu_.tr),
                       .ldt = RecordOf(cpu_.ldt),
                       .gdt = {.base = cpu_.gdt.base, .limit = cpu_.gdt.limit},
                       .idt = {.base = cpu_.idt.base, .limit = cpu_.idt.limit},
                       .cr0 = cpu_.cr0,
                       .cr2 = cpu_.cr2,
                       .cr3 = cpu_.cr3,
                       .cr4 = cpu_.cr4,
                       .cr8 = uint64_t{apic_.TaskPriority()} >> kCR8Shift,
                       .efer = cpu_.efer,
                       .apic_base = apic_.Base()};
    for (size_t i = 0; i < kSegments; i++) {
        sregs.*kSegmentFields[i] = RecordOf(cpu_.segments[i]);
    }
    sregs.ss.dpl = cpu_.cpl;  // the record has no other place for it
    return sregs;
}

int VCPU::SetSystemRegisters(const kvm_sregs& sregs) {
    if (const int error = CheckRecord(sregs, cpu_.physicalBits); error != 0) {
        return -error;
    }
    cpu_.tr = SegmentOf(sregs.tr);
    cpu_.ldt = SegmentOf(sregs.ldt);
    cpu_.gdt = {sregs.gdt.base, sregs.gdt.limit};
    cpu_.idt = {sregs.idt.base, sregs.idt.limit};
    cpu_.cr0 = sregs.cr0;
    cpu_.cr2 = sregs.cr2;
    cpu_.cr3 = sregs.cr3;
    cpu_.cr4 = sregs.cr4;
    cpu_.efer = sregs.efer;
    cpu_.cpl = (sregs.cr0 & kCR0PE) != 0 ? sregs.ss.dpl & 3 : 0;
    for (const SegmentName name : {ES, CS, SS, DS, FS, GS}) {
        SetSegment(cpu_, name, SegmentOf(sregs.*kSegmentFields[name]));
    }
    DropTranslations(cpu_);
    machine_.chips.SetApicBase(&apic_, sregs.apic_base);
    if (sregs.cr8 != uint64_t{apic_.TaskPriority()} >> kCR8Shift) {
        machine_.chips.SetTaskPriority(&apic_, static_cast<uint8_t>(sregs.cr8 << kCR8Shift));
    }
    return 0;
}

// The processor delivers an event in one go, so only one that a request has injected can be under
// way.
kvm_vcpu_events VCPU::GetEvents() {
    TakeSignals();
    kvm_vcpu_events events = {};
    events.flags =
        KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SHADOW | KVM_VCPUEVENT_VALID_SMM;
    events.interrupt.shadow = cpu_.shadow;
    events.nmi.pending = pendingNMIs_;
    events.nmi.masked = cpu_.nmiBlocked;
    if (injected_ && injected_->source == Source::Fault) {
        events.exception.injected = 1;
        events.exception.nr = injected_->vector;
        events.exception.has_error_code = injected_->error.has_value();
        events.exception.error_code = injected_->error.value_or(0);
    } else if (injected_ && injected_->vector == kNMI) {
        events.nmi.injected = 1;
    } else if (injected_) {
        events.interrupt.injected = 1;
        events.interrupt.nr = injected_->vector;
    }
    return events;
}

int VCPU::SetEvents(const kvm_vcpu_events& events) {
    if (const int error = CheckRecord(events); error != 0) {
        return -error;
    }
    TakeSignals();
    if ((events.flags & KVM_VCPUEVENT_VALID_SHADOW) != 0) {
        cpu_.shadow =
            events.interrupt.shadow & (KVM_X86_SHADOW_INT_MOV_SS | KVM_X86_SHADOW_INT_STI);
    }
    if ((events.flags & KVM_VCPUEVENT_VALID_NMI_PENDING) != 0) {
        pendingNMIs_ = 0;
    }
    cpu_.nmiBlocked = events.nmi.masked != 0 || events.nmi.injected != 0;
    if ((events.flags & KVM_VCPUEVENT_VALID_NMI_PENDING) != 0) {
        AddNMIs(events.nmi.pending);
    }
    injected_.reset();
    if (events.exception.injected != 0) {
        injected_ = {events.exception.nr, Source::Fault};
        if (events.exception.has_error_code != 0) {
            injected_->error = events.exception.error_code;
        }
    } else if (events.nmi.injected != 0) {
        injected_ = {kNMI, Source::Interrupt};
    } else if (events.interrupt.injected != 0 && events.interrupt.soft == 0) {  // INT runs again
        injected_ = {events.interrupt.nr, Source::Interrupt};
    }
    return 0;
}

kvm_mp_state VCPU::GetMPState() {
    TakeSignals();
    return {cpu_.halted ? KVM_MP_STATE_HALTED : mpState_};
}

int VCPU::SetMPState(const kvm_mp_state& state) {
    if (state.mp_state > KVM_MP_STATE_HALTED) {
        return -EINVAL;
    }
    cpu_.halted = state.mp_state == KVM_MP_STATE_HALTED;
    mpState_ = cpu_.halted ? KVM_MP_STATE_RUNNABLE : state.mp_state;
    return 0;
}

// These two stop at the first register that can't be moved, and tell how many have been.
int VCPU::GetMSRs(kvm_msrs* list) {
    int moved = 0;
    for (kvm_msr_entry& entry : std::span(list->entries, list->nmsrs)) {
        const std::optional<uint64_t> value = ReadMSR(cpu_, entry.index);
        if (!value) {
            break;
        }
        entry.data = *value;
        moved++;
    }
    return moved;
}

int VCPU::SetMSRs(const kvm_msrs& list) {
    int moved = 0;
    for (const kvm_msr_entry& entry : std::span(list.entries, list.nmsrs)) {
        if (!RestoreMSR(cpu_, entry.index, entry.data)) {
            break;
        }
        if (entry.index == kMSRTSC) {
            MatchTSC();
        }
        moved++;
    }
    return moved;
}

// As in KVM, counters that are set to within about a second of each other are meant to be the same:
// the threads of a restored machine can't set them at the same moment.
void VCPU::MatchTSC() {
    constexpr uint64_t kCloseCycles = uint64_t{1} << 31;
    const std::lock_guard guard(machine_.tscLock);
    uint64_t& offset = cpu_.msrs.tscOffset;
    if (machine_.lastTSCOffset &&
        offset - *machine_.lastTSCOffset + kCloseCycles < 2 * kCloseCycles) {
        offset = *machine_.lastTSCOffset;
    }
    machine_.lastTSCOffset = offset;
}

// The processor stays what the guest has seen.
int VCPU::SetCPUID(const kvm_cpuid2& list) {
    if (const int error = hasRun_ ? EINVAL : CheckRecord(list); error != 0) {
        return -error;
    }
    cpu_.leaves.assign(list.entries, list.entries + list.nent);
    cpu_.isIntel = VendorOf(cpu_.leaves) == Vendor::Intel;
    cpu_.physicalBits = PhysicalBitsOf(cpu_.leaves);
    cpu_.mode.missing = MissingFeatures(cpu_.leaves);
    return 0;
}

// The only attribute is how far the counter is ahead of the host's.
int VCPU::MoveTSCOffset(const kvm_device_attr& attribute, bool isSet) {
    if (attribute.group != KVM_VCPU_TSC_CTRL || attribute.attr != KVM_VCPU_TSC_OFFSET) {
        return -ENXIO;
    }
    auto* const offset = reinterpret_cast<uint64_t*>(attribute.addr);
    if (isSet) {
        const std::lock_guard guard(machine_.tscLock);
        machine_.lastTSCOffset = cpu_.msrs.tscOffset = *offset;
    } else {
        *offset = cpu_.msrs.tscOffset;
    }
    return 0;
}

// KVM_GUESTDBG_INJECT_BP gives the guest an INT3 that guest code was left for.
int VCPU::SetGuestDebug(const kvm_guest_debug& request) {
    if ((request.control & ~kDebugControls) != 0) {
        return -EINVAL;
    }
    const uint8_t before = cpu_.debugging.executed;
    SetDebugging(cpu_, request);
    if ((before | cpu_.debugging.executed) != 0) {
        blocks_.DropAll();
    }
    if ((request.control & KVM_GUESTDBG_INJECT_BP) != 0) {
        cpu_.RIP()++;
        injected_ = {kBreakpoint, Source::Software};
    }
    return 0;
}

int VCPU::Request(unsigned long number, void* argument) {
    const std::lock_guard guard(lock_);
    switch (number) {
        case KVM_RUN:
            return argument == nullptr ? Run() : -EINVAL;
        case KVM_GET_REGS:
            return Give(GetRegisters(), argument);
        case KVM_SET_REGS:
            SetRegisters(RecordAt<kvm_regs>(argument));
            return 0;
        case KVM_GET_SREGS:
            return Give(GetSystemRegisters(), argument);
        case KVM_SET_SREGS:
            return SetSystemRegisters(RecordAt<kvm_sregs>(argument));
        case KVM_GET_XSAVE:
            return Give(GetExtended(cpu_), argument);
        case KVM_SET_XSAVE:
            return SetExtended(cpu_, RecordAt<kvm_xsave>(argument));
        case KVM_GET_XCRS:
            return Give(kvm_xcrs{.nr_xcrs = 1, .flags = 0, .xcrs = {{.value = xcr0_}}}, argument);
        case KVM_SET_XCRS: {
            const int error = CheckRecord(RecordAt<kvm_xcrs>(argument));
            xcr0_ = error == 0 ? RecordAt<kvm_xcrs>(argument).xcrs[0].value : xcr0_;
            return -error;
        }
        case KVM_GET_DEBUGREGS:
            return Give(GetDebugRegisters(cpu_), argument);
        case KVM_SET_DEBUGREGS:
            return SetDebugRegisters(cpu_, RecordAt<kvm_debugregs>(argument));
        case KVM_GET_VCPU_EVENTS:
            return Give(GetEvents(), argument);
        case KVM_SET_VCPU_EVENTS:
            return SetEvents(RecordAt<kvm_vcpu_events>(argument));
        case KVM_GET_MP_STATE:
            return Give(GetMPState(), argument);
        case KVM_SET_MP_STATE:
            return SetMPState(RecordAt<kvm_mp_state>(argument));
        case KVM_GET_LAPIC:
            return Give(machine_.chips.SaveApic(&apic_), argument);
        case KVM_SET_LAPIC:
            machine_.chips.LoadApic(&apic_, RecordAt<kvm_lapic_state>(argument));
            return 0;
        case KVM_NMI:
            AddNMIs(1);
            return 0;
        case KVM_GET_MSRS:
            return GetMSRs(&RecordAt<kvm_msrs>(argument));
        case KVM_SET_MSRS:
            return SetMSRs(RecordAt<kvm_msrs>(argument));
        case KVM_GET_DEVICE_ATTR:
        case KVM_SET_DEVICE_ATTR:
            return MoveTSCOffset(RecordAt<kvm_device_attr>(argument),
                                 number == KVM_SET_DEVICE_ATTR);
        case KVM_SET_GUEST_DEBUG:
            return SetGuestDebug(RecordAt<kvm_guest_debug>(argument));
        case KVM_SET_CPUID2:
            return SetCPUID(RecordAt<kvm_cpuid2>(argument));
        default:
            return -ENOTTY;
    }
}

}  // namespace soft
