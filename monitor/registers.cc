/*
 * Moves a virtual CPU's registers between KVM and the VCPUContext that handlers work on. After an
 * exit, MonitorRegisters_Share copies the general registers from the run record, and
 * MonitorRegisters_ShareSystem adds segments and control registers at the price of a request to
 * KVM. MonitorRegisters_TakeBack or MonitorRegisters_TakeAllBack then hands changes back and ends
 * the sharing, which `registersShared` tracks. A read that KVM hasn't completed yet is finished by
 * entering it again without running the guest. MonitorRegisters_Load instead sets the general and
 * system registers from the context, whatever KVM held.
 */
#include <cstring>

#include "lib/panic/panic.h"
#include "monitor/vcpu.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/x86Bits.h"

namespace {

// KVM's fields, in the order in which instructions number the registers.
constexpr __u64 kvm_regs::*kGeneral[] = {
    &kvm_regs::rax, &kvm_regs::rcx, &kvm_regs::rdx, &kvm_regs::rbx, &kvm_regs::rsp, &kvm_regs::rbp,
    &kvm_regs::rsi, &kvm_regs::rdi, &kvm_regs::r8,  &kvm_regs::r9,  &kvm_regs::r10, &kvm_regs::r11,
    &kvm_regs::r12, &kvm_regs::r13, &kvm_regs::r14, &kvm_regs::r15};
// The context's selectors and segments have the same order, since ShareSystem and Load use one
// index for both.
constexpr kvm_segment kvm_sregs::*kSegments[] = {&kvm_sregs::es,  &kvm_sregs::cs, &kvm_sregs::ss,
                                                 &kvm_sregs::ds,  &kvm_sregs::fs, &kvm_sregs::gs,
                                                 &kvm_sregs::ldt, &kvm_sregs::tr};

// The result has the bits of a descriptor.
uint16_t RightsOf(const kvm_segment& segment) {
    // A flat 32-bit code segment with type 11 and s, present, db and g set gives 0xC09B. Bits 8 to
    // 11, which hold part of the limit in a descriptor, stay zero.
    return static_cast<uint16_t>(segment.type | segment.s << 4 | segment.dpl << 5 |
                                 segment.present << 7 | segment.avl << 12 | segment.l << 13 |
                                 segment.db << 14 | segment.g << 15);
}

VCPUDescriptorTable TableOf(const kvm_dtable& table) { return {table.limit, table.base}; }

kvm_segment SegmentOf(uint32_t selector, const VCPUSegmentCache& cache) {
    const auto bits = [&](int first, int mask) {
        return static_cast<uint8_t>(cache.rights >> first & mask);
    };
    kvm_segment segment = {};
    segment.base = cache.base;
    segment.limit = cache.limit;
    segment.selector = static_cast<uint16_t>(selector);
    segment.type = bits(0, 15);
    segment.s = bits(4, 1);
    segment.dpl = bits(5, 3);
    segment.present = bits(7, 1);
    segment.avl = bits(12, 1);
    segment.l = bits(13, 1);
    segment.db = bits(14, 1);
    segment.g = bits(15, 1);
    // The rights have no bit for KVM's `unusable`, so it is derived: rights of 0, as for an empty
    // segment, make it 1.
    segment.unusable = segment.present == 0;
    return segment;
}

kvm_dtable TableOf(const VCPUDescriptorTable& table) {
    kvm_dtable result = {};
    result.base = table.base;
    result.limit = table.limit;
    return result;
}

kvm_regs GeneralOf(const VCPUContext& context) {
    kvm_regs regs = {};
    for (size_t i = 0; i < std::size(kGeneral); i++) {
        regs.*kGeneral[i] = context.generalRegisters[i];
    }
    regs.rip = context.instructionPointer;
    // Bit 1 of RFLAGS is always set on x86, so it is added whatever the two masks keep. With both
    // parts zero the result is 2.
    regs.rflags = (context.systemFlags & kVCPUSystemFlags) |
                  (context.arithmeticFlags & kVCPUArithmeticFlags) | 2;
    return regs;
}

// A read of a port or register ends, with its result, when KVM is entered again.
bool IsUnfinishedRead(const kvm_run& run) {
    return (run.exit_reason == KVM_EXIT_IO && run.io.direction == KVM_EXIT_IO_IN) ||
           (run.exit_reason == KVM_EXIT_MMIO && run.mmio.is_write == 0);
}

}  // namespace

// Makes KVM store the general registers in the run record at each exit, which spares Share a
// request.
void MonitorRegisters_Init(MonitorVCPU* vcpu) { vcpu->run->kvm_valid_regs = KVM_SYNC_X86_REGS; }

// Does nothing when the registers are shared already: a second copy would overwrite what handlers
// have changed since the first.
void MonitorRegisters_Share(MonitorVCPU* vcpu) {
    if (!vcpu->hasRegisters || vcpu->registersShared) {
        return;
    }
    vcpu->registersShared = true;
    vcpu->systemRegistersShared = false;
    const kvm_regs& regs = vcpu->run->s.regs.regs;
    VCPUContext* const context = vcpu->registers;
#pragma GCC unroll 16  // makes plain moves of it
    for (size_t i = 0; i < std::size(kGeneral); i++) {
        context->generalRegisters[i] = regs.*kGeneral[i];
    }
    // TakeBack finds changes by comparing with this copy. It has no instruction pointer or flags,
    // so changes to those go back through TakeAllBack only.
    memcpy(vcpu->sharedValues, context->generalRegisters, sizeof vcpu->sharedValues);
    context->instructionPointer = regs.rip;
    context->systemFlags = static_cast<uint32_t>(regs.rflags) & kVCPUSystemFlags;
    context->arithmeticFlags = static_cast<uint32_t>(regs.rflags) & kVCPUArithmeticFlags;
}

void MonitorRegisters_ShareSystem(MonitorVCPU* vcpu) {
    if (!vcpu->registersShared || vcpu->systemRegistersShared) {
        return;
    }
    kvm_sregs sregs = {};
    VERIFY(vcpu->unit.Request(KVM_GET_SREGS, &sregs) == 0);
    vcpu->systemRegistersShared = true;
    VCPUContext* const context = vcpu->registers;
    for (size_t i = 0; i < std::size(kSegments); i++) {
        const kvm_segment& segment = sregs.*kSegments[i];
        context->selectors[i] = segment.selector;
        context->segments[i].base = segment.base;
        context->segments[i].limit = segment.limit;
        context->segments[i].rights = RightsOf(segment);
    }
    context->gdtr = TableOf(sregs.gdt);
    context->idtr = TableOf(sregs.idt);
    context->cr0 = static_cast<uint32_t>(sregs.cr0);
    context->cr2 = sregs.cr2;
    context->cr3 = sregs.cr3;
    context->cr4 = static_cast<uint32_t>(sregs.cr4);
    context->cr8 = static_cast<uint32_t>(sregs.cr8);
    context->efer = sregs.efer;
    // The current privilege level is that of SS. The one in CS can differ, when the code segment
    // is conforming.
    context->privilegeLevel = sregs.ss.dpl;
    // CS.L counts only while long mode is active. With LMA set, L clear and DB set, as in
    // compatibility mode, the size is 4; in real mode, with DB clear, it is 2.
    context->codeSize = (sregs.efer & kEferLMA) != 0 && sregs.cs.l != 0 ? 8
                        : sregs.cs.db != 0                              ? 4
                                                                        : 2;
}

bool MonitorRegisters_FinishExit(MonitorVCPU* vcpu) {
    // With this set, KVM_RUN completes the pending access and then fails with EINTR before the
    // guest executes anything. It is still set on return.
    __atomic_store_n(&vcpu->run->immediate_exit, 1, __ATOMIC_SEQ_CST);
    const int result = vcpu->unit.Request(KVM_RUN);
    vcpu->hasRegisters = true;
    if (result < 0) {
        // Replaces the old reason, so that the completed access isn't taken for a pending one
        // again.
        vcpu->run->exit_reason = KVM_EXIT_INTR;
        return false;
    }
    // Completing one access can raise another exit, such as the next piece of a split read. It is
    // served here, and true tells the caller to look again.
    Monitor_ServeExit(vcpu);
    return true;
}

// The data of the current read must be in the run record already, since entering KVM consumes it.
void MonitorRegisters_FinishAccess(MonitorVCPU* vcpu) {
    while (IsUnfinishedRead(*vcpu->run) && MonitorRegisters_FinishExit(vcpu)) {
    }
}

void MonitorRegisters_ShareExtended(MonitorVCPU* vcpu) {
    kvm_xsave extended = {};
    MONITOR_ASK(vcpu, KVM_GET_XSAVE, &extended);
    // The copy runs past the `fxsave` member into the fields behind it, and must end before `cr2`.
    static_assert(offsetof(VCPUContext, cr2) - offsetof(VCPUContext, fxsave) >= sizeof extended);
    memcpy(reinterpret_cast<uint8_t*>(vcpu->registers) + offsetof(VCPUContext, fxsave), &extended,
           sizeof extended);
}

void MonitorRegisters_LoadExtended(MonitorVCPU* vcpu) {
    kvm_xsave extended = {};
    memcpy(&extended, reinterpret_cast<uint8_t*>(vcpu->registers) + offsetof(VCPUContext, fxsave),
           sizeof extended);
    MONITOR_ASK(vcpu, KVM_SET_XSAVE, &extended);
}

void MonitorRegisters_TakeAllBack(MonitorVCPU* vcpu) {
    constexpr uint8_t kX87AndSSE = 3;
    VCPUContext* const context = vcpu->registers;
    // Compares everything, including the instruction pointer and flags, and leaves KVM's registers
    // alone when nothing differs.
    if (const kvm_regs regs = GeneralOf(*context);
        memcmp(&regs, &vcpu->run->s.regs.regs, sizeof regs) != 0) {
        vcpu->run->s.regs.regs = regs;
        vcpu->run->kvm_dirty_regs = KVM_SYNC_X86_REGS;
    }
    vcpu->registersShared = false;
    kvm_xsave extended = {};
    MONITOR_ASK(vcpu, KVM_GET_XSAVE, &extended);
    // Only a difference in this part causes a load, but the load takes the whole area from the
    // context. The rest must therefore be current, as ShareExtended leaves it.
    if (memcmp(context->fxsave, &extended, sizeof context->fxsave) != 0) {
        context->xsaveHeader[0] |= kX87AndSSE;  // else they'd get their initial values
        MonitorRegisters_LoadExtended(vcpu);
    }
}

void MonitorRegisters_Load(MonitorVCPU* vcpu, uint64_t apicBase) {
    const VCPUContext& context = *vcpu->registers;
    kvm_regs regs = GeneralOf(context);
    // The interrupt bitmap stays zero, so KVM_SET_SREGS queues no interrupt.
    kvm_sregs sregs = {};
    for (size_t i = 0; i < std::size(kSegments); i++) {
        sregs.*kSegments[i] = SegmentOf(context.selectors[i], context.segments[i]);
    }
    sregs.gdt = TableOf(context.gdtr);
    sregs.idt = TableOf(context.idtr);
    sregs.cr0 = context.cr0;
    sregs.cr2 = context.cr2;
    sregs.cr3 = context.cr3;
    sregs.cr4 = context.cr4;
    sregs.cr8 = context.cr8;
    sregs.efer = context.efer;
    sregs.apic_base = apicBase;
    MONITOR_ASK(vcpu, KVM_SET_SREGS, &sregs);
    MONITOR_ASK(vcpu, KVM_SET_REGS, &regs);
}

void MonitorRegisters_TakeBack(MonitorVCPU* vcpu) {
    const uint64_t* const values = vcpu->registers->generalRegisters;
    if (!vcpu->registersShared ||
        memcmp(values, vcpu->sharedValues, sizeof vcpu->sharedValues) == 0) {
        vcpu->registersShared = false;
        return;
    }
    kvm_run* const run = vcpu->run;
    // What IN has read is in RAX, whatever the handler has put there.
    const size_t first = run->exit_reason == KVM_EXIT_IO && IsUnfinishedRead(*run) ? 1 : 0;
    // Must follow the choice of `first`, as it changes the exit reason, and precede the stores
    // below, as KVM writes the read's result into the registers. `registersShared` stays true
    // meanwhile, so exits served here can't replace the handler's values.
    MonitorRegisters_FinishAccess(vcpu);
    for (size_t i = first; i < std::size(kGeneral); i++) {
        // Only changed registers are stored over KVM's new values. If a handler of IN changes RBX,
        // RBX is the handler's, while RAX and RIP are those KVM has just produced.
        if (values[i] != vcpu->sharedValues[i]) {
            run->s.regs.regs.*kGeneral[i] = values[i];
        }
    }
    run->kvm_dirty_regs = KVM_SYNC_X86_REGS;
    vcpu->registersShared = false;
}
