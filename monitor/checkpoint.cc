// What the process saves of a stopped machine and gives back when it is restored: the virtual CPUs
// in "__VC", "lapic" and "apicRegisters", the interrupt controllers in "pics" and "ioapic".
#include <algorithm>
#include <cstring>
#include <utility>

#include "monitor/clock.h"
#include "monitor/vcpu.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmcore/vcpuProgress.h"

namespace {

// The clock that the TSCs are saved by. It is that of the first virtual CPU for all, so that they
// stay in step, and stands now.
uint64_t VirtualTime() { return VCPUProgress_GetCycles(0); }

// ---- Local APIC --------------------------------------------------------------------------------

constexpr uint32_t kISR = 0x100;  // 256 bits each, 32 to a register, which are 16 bytes apart
constexpr uint32_t kIRR = 0x200;
constexpr uint64_t kBootProcessor = 0x100;  // of the APIC's base register
constexpr uint64_t kX2APIC = 0x400;
constexpr uint64_t kEnabled = 0x800;

// This points into the shared area itself and not at a copy, so what TakeBackInterrupt changes
// through it is changed in the saved state, while KVM's own APIC stays as it was.
uint8_t* ApicRegistersOf(const MonitorVCPU& vcpu) { return *kSharedApicRegisters.Get(vcpu.index); }

// The byte that holds a vector's bit in one of the 256-bit sets; the bit within it is vector % 8.
// Vector 0x51 is 81: register 81 / 32 = 2 starts 32 bytes in, and its byte is 81 / 8 % 4 = 2, so
// in kIRR the bit is bit 1 of offset 0x222.
uint8_t* ByteOf(uint8_t* registers, uint32_t set, uint32_t vector) {
    return &registers[set + vector / 32 * 16 + vector / 8 % 4];
}

// Searches from the top, since a higher vector has the higher priority. Vector 0 isn't looked at,
// so a result of 0 means that the set is empty.
uint8_t HighestVector(uint8_t* registers, uint32_t set) {
    for (uint32_t vector = 255; vector != 0; vector--) {
        if ((*ByteOf(registers, set, vector) >> vector % 8 & 1) != 0) {
            return static_cast<uint8_t>(vector);
        }
    }
    return 0;
}

// An interrupt that has been acknowledged, but hasn't reached the guest, is requested again. False
// when it isn't one of the local APIC.
bool TakeBackInterrupt(uint8_t* registers, uint32_t vector) {
    const auto bit = static_cast<uint8_t>(1 << vector % 8);
    uint8_t* const inService = ByteOf(registers, kISR, vector);
    if ((*inService & bit) == 0) {
        return false;
    }
    *inService = static_cast<uint8_t>(*inService & ~bit);
    *ByteOf(registers, kIRR, vector) |= bit;
    return true;
}

// Needs the events and the run state that SaveVCPU has read already. The register page is copied
// first and corrected next, and the fields of `lapic` are derived last, so that the highest
// vectors agree with the corrected page.
void SaveApic(MonitorVCPU* vcpu, const kvm_vcpu_events& events, uint32_t mpState) {
    kvm_lapic_state state = {};
    MONITOR_ASK(vcpu, KVM_GET_LAPIC, &state);
    uint8_t* const registers = ApicRegistersOf(*vcpu);
    memcpy(registers, state.regs, sizeof state.regs);
    // -1 stands for none. Any other value is a vector that the local APIC doesn't have in service,
    // which SaveMachine later gives back to the 8259s. A software interrupt is left out, because
    // no controller acknowledged it.
    vcpu->unservedVector = -1;
    if (events.interrupt.injected != 0 && events.interrupt.soft == 0 &&
        !TakeBackInterrupt(registers, events.interrupt.nr)) {
        vcpu->unservedVector = events.interrupt.nr;
    }
    VCPULapic* const lapic = lapicPtrs[vcpu->index];
    kvm_sregs sregs = {};
    MONITOR_ASK(vcpu, KVM_GET_SREGS, &sregs);
    const uint64_t base = sregs.apic_base;
    // A base of 0xFEE00900 gives page 0xFEE00 and the enable bit. The boot processor's bit, 0x100,
    // isn't kept: LoadVCPU sets it again for index 0.
    lapic->basePage = base >> 12;
    lapic->globalEnable = (base & kEnabled) != 0;
    lapic->hardwareEnabled = lapic->globalEnable;
    lapic->x2apic = (base & kX2APIC) != 0;
    lapic->highestISRV = HighestVector(registers, kISR);
    lapic->highestIRRV = HighestVector(registers, kIRR);
    lapic->priorityClass = lapic->highestIRRV >> 4;
    // The two states share one flag, so a virtual CPU saved in either of them comes back as
    // KVM_MP_STATE_INIT_RECEIVED.
    lapic->waitForSIPI =
        mpState == KVM_MP_STATE_UNINITIALIZED || mpState == KVM_MP_STATE_INIT_RECEIVED;
}

// ---- Events ------------------------------------------------------------------------------------

void SaveEvents(VCPUContext* context, const kvm_vcpu_events& events) {
    // Joins the bits whose condition holds; with none of them the result is 0.
    const auto bits = [](std::initializer_list<std::pair<bool, uint16_t>> signals) {
        uint16_t result = 0;
        for (const auto& [set, bit] : signals) {
            result = static_cast<uint16_t>(set ? result | bit : result);
        }
        return result;
    };
    // An NMI that KVM has injected but not delivered counts as pending again, since EventsOf gives
    // back pending ones only.
    context->pendingSignals =
        bits({{(events.nmi.pending | events.nmi.injected) != 0, VCPU_SIGNAL_NMI},
              {events.smi.pending != 0, VCPU_SIGNAL_SMI},
              {events.smi.latched_init != 0, VCPU_SIGNAL_INIT}});
    // An NMI that hasn't reached the guest yet blocks nothing.
    context->blockedSignals =
        bits({{events.interrupt.shadow != 0, VCPU_SIGNAL_ALL},
              {events.nmi.masked != 0 && events.nmi.injected == 0, VCPU_SIGNAL_NMI}});
    context->inSMM = events.smi.smm;
    context->resumeBlocksNMI = events.smi.smm_inside_nmi;
}

// The reverse of SaveEvents. The fields for an injected interrupt or NMI stay zero, because saving
// has turned these back into requests; filling them in as well would deliver the same event twice.
kvm_vcpu_events EventsOf(const VCPUContext& context) {
    const auto pending = [&](uint16_t bit) { return (context.pendingSignals & bit) != 0; };
    kvm_vcpu_events events = {};
    // KVM takes the pending NMI and the shadow only if their flags are set here. Without them it
    // would keep its own values for both.
    events.flags = KVM_VCPUEVENT_VALID_NMI_PENDING | KVM_VCPUEVENT_VALID_SHADOW;
    events.nmi.pending = pending(VCPU_SIGNAL_NMI);
    events.nmi.masked = (context.blockedSignals & VCPU_SIGNAL_NMI) != 0;
    // Either kind of shadow ends with the next instruction, but Intel's processors refuse that of
    // STI while interrupts are off.
    events.interrupt.shadow =
        (context.blockedSignals & VCPU_SIGNAL_ALL) != 0 ? KVM_X86_SHADOW_INT_MOV_SS : 0;
    if (context.inSMM != 0 || pending(VCPU_SIGNAL_SMI)) {  // not every KVM takes these
        events.flags |= KVM_VCPUEVENT_VALID_SMM;
        events.smi.smm = context.inSMM;
        events.smi.pending = pending(VCPU_SIGNAL_SMI);
        events.smi.smm_inside_nmi = context.resumeBlocksNMI;
        events.smi.latched_init = pending(VCPU_SIGNAL_INIT);
    }
    return events;
}

// ---- The 8259s ---------------------------------------------------------------------------------

constexpr uint8_t kNeedsICW4 = 0x1;
constexpr uint8_t kAutoEOI = 0x2;  // of ICW4
constexpr uint8_t kSpecialNested = 0x10;
constexpr uint8_t kReadISR = 0x3;  // of OCW3
constexpr uint8_t kReadIRR = 0x2;
constexpr uint8_t kPoll = 0x4;
constexpr uint8_t kSpecialMask = 0x60;
constexpr uint8_t kCascadeBit = 0x4;

// Rebuilds the command words that would have put the 8259 into this state. KVM's state has no
// field for the cascade wiring, so icw[2] isn't written.
void SavePIC(const kvm_pic_state& state, PICShared* pic) {
    pic->icw[0] = static_cast<uint8_t>(0x10 | (state.init4 != 0 ? kNeedsICW4 : 0));
    pic->icw[1] = state.irq_base;
    pic->icw[3] = static_cast<uint8_t>(0x1 | (state.auto_eoi != 0 ? kAutoEOI : 0) |
                                       (state.special_fully_nested_mode != 0 ? kSpecialNested : 0));
    pic->ocw3 = static_cast<uint8_t>((state.read_reg_select != 0 ? kReadISR : kReadIRR) |
                                     (state.poll != 0 ? kPoll : 0) |
                                     (state.special_mask != 0 ? kSpecialMask : 0));
    pic->irr = state.irr;
    pic->imr = state.imr;
    pic->isr = state.isr;
    pic->elcr = state.elcr;
    pic->topIRQ = state.priority_add;
    pic->nextInitWord = state.init_state;
    pic->autoRotate = state.rotate_on_auto_eoi;
}

// Changes a state that has just been read from KVM, so a field that isn't assigned here, such as
// the mask of the ELCR, keeps KVM's value.
void LoadPIC(const PICShared& pic, uint8_t levels, kvm_pic_state* state) {
    state->last_irr = levels;  // so that a line that is still on isn't an edge
    state->irr = pic.irr;
    state->imr = pic.imr;
    state->isr = pic.isr;
    // Cut down to 0 to 7, as it numbers one of eight inputs.
    state->priority_add = static_cast<uint8_t>(pic.topIRQ & 7);
    state->irq_base = pic.icw[1];
    // kReadISR contains the bit of kReadIRR, so both bits must be compared: an ocw3 of 0x2 selects
    // the IRR, though its AND with 0x3 isn't zero.
    state->read_reg_select = (pic.ocw3 & kReadISR) == kReadISR;
    state->poll = (pic.ocw3 & kPoll) != 0;
    state->special_mask = (pic.ocw3 & kSpecialMask) == kSpecialMask;
    state->init_state = static_cast<uint8_t>(pic.nextInitWord & 3);
    state->auto_eoi = (pic.icw[3] & kAutoEOI) != 0;
    state->rotate_on_auto_eoi = pic.autoRotate;
    state->special_fully_nested_mode = (pic.icw[3] & kSpecialNested) != 0;
    state->init4 = (pic.icw[0] & kNeedsICW4) != 0;
    state->elcr = pic.elcr;
}

// Like TakeBackInterrupt, for an interrupt of the 8259s.
void TakeBackPICInterrupt(PICShared* pics, int vector) {
    // The low three bits of a vector are the input, and the rest is the base of its 8259. With a
    // base of 0x70 on the second one, vector 0x75 clears bit 0x20 of its ISR and sets it in its
    // IRR. A vector that matches neither base changes nothing. Unlike in TakeBackInterrupt, the
    // ISR isn't asked first, since with automatic EOI its bit is clear already.
    for (int i = 0; i < kPICs; i++) {
        const auto bit = static_cast<uint8_t>(1 << (vector & 7));
        if (pics[i].icw[1] == (vector & ~7)) {
            pics[i].isr = static_cast<uint8_t>(pics[i].isr & ~bit);
            pics[i].irr |= bit;
            // An interrupt of the second 8259 was acknowledged on the first one as well, at the
            // cascade input. Unless that is requested again too, the first would not pass the
            // interrupt on.
            if (i == 1) {
                pics[0].isr = static_cast<uint8_t>(pics[0].isr & ~kCascadeBit);
                pics[0].irr |= kCascadeBit;
            }
            return;
        }
    }
}

// The chips belong to the virtual machine, so the request goes to `vm` and not to the virtual CPU.
// KVM reads chip_id to learn which chip is meant, and SetChip relies on its still being there.
kvm_irqchip GetChip(MonitorVCPU* vcpu, uint32_t number) {
    kvm_irqchip chip = {};
    chip.chip_id = number;
    MonitorAsk(vcpu, vcpu->guest->vm, KVM_GET_IRQCHIP, &chip, "KVM_GET_IRQCHIP");
    return chip;
}
void SetChip(MonitorVCPU* vcpu, kvm_irqchip* chip) {
    MonitorAsk(vcpu, vcpu->guest->vm, KVM_SET_IRQCHIP, chip, "KVM_SET_IRQCHIP");
}

constexpr int kIdShift = 24;  // of the I/O APIC's register

// ---- TSC ---------------------------------------------------------------------------------------

// The counter goes on from that of virtual CPU `saved`.
void LoadTSC(const MonitorVCPU& vcpu, int saved, uint64_t startCount) {
    // The offset may be negative. Unsigned arithmetic wraps, so the sum is still right. With a
    // virtual time of 1000, an offset of 500 and 20 counts since startCount, the TSC becomes 1520;
    // the last term keeps virtual CPUs that are loaded one after another in step.
    const auto offset = static_cast<uint64_t>(vcpuTimesPtrs[saved]->tscOffset);
    MonitorMSRs_Set(vcpu, kMonitorTSC,
                    VirtualTime() + offset + (MonitorClock_Count() - startCount));
}

}  // namespace

// Has to run for each virtual CPU before SaveMachine, which uses the unservedVector and tscAhead
// that are left here.
void MonitorCheckpoint_SaveVCPU(MonitorVCPU* vcpu) {
    VCPUContext* const context = vcpu->registers;
    kvm_regs& regs = vcpu->run->s.regs.regs;
    // Registers changed in the run area may not have reached KVM yet. They must go there first, or
    // KVM_GET_REGS below would overwrite them with old values.
    if (std::exchange(vcpu->run->kvm_dirty_regs, 0) != 0) {
        MONITOR_ASK(vcpu, KVM_SET_REGS, &regs);
    }
    // This comes first: it makes KVM take a pending INIT or start-up, which changes all the rest.
    kvm_mp_state mpState = {};
    MONITOR_ASK(vcpu, KVM_GET_MP_STATE, &mpState);
    MONITOR_ASK(vcpu, KVM_GET_REGS, &regs);
    vcpu->hasRegisters = true;
    vcpu->registersShared = false;
    MonitorRegisters_Share(vcpu);
    MonitorRegisters_ShareSystem(vcpu);
    MonitorRegisters_ShareExtended(vcpu);
    kvm_xcrs xcrs = {};
    // A failure is accepted here: xcr0 then keeps what it held. LoadVCPU takes 0 to mean that
    // there is nothing to set, which is no valid XCR0, as its bit 0 must be 1.
    if (vcpu->unit.Request(KVM_GET_XCRS, &xcrs) == 0 && xcrs.nr_xcrs != 0) {
        context->xcr0 = xcrs.xcrs[0].value;
    }
    kvm_debugregs debug = {};
    MONITOR_ASK(vcpu, KVM_GET_DEBUGREGS, &debug);
    std::copy_n(debug.db, 4, context->debugRegisters);
    context->debugRegisters[6] = debug.dr6;
    context->debugRegisters[7] = debug.dr7;

    // Read once and used for both SaveEvents and SaveApic, so that the two agree on what was under
    // way.
    kvm_vcpu_events events = {};
    MONITOR_ASK(vcpu, KVM_GET_VCPU_EVENTS, &events);
    SaveEvents(context, events);
    context->haltState = mpState.mp_state == KVM_MP_STATE_HALTED;
    SaveApic(vcpu, events, mpState.mp_state);
    MonitorMSRs_Save(*vcpu);
    uint64_t tsc = 0;
    MonitorMSRs_Get(*vcpu, kMonitorTSC, &tsc);
    // Holds the TSC relative to the monitor's clock without its pauses, so that SaveMachine can
    // work out the offset at a later moment.
    vcpu->tscAhead = tsc - MonitorClock_Count() + vcpu->pausedFor;
}

// Gives a virtual CPU the offset saved for the first one, so that their TSCs agree. Nothing else
// of its state is loaded.
void MonitorCheckpoint_AddVCPU(const MonitorVCPU& vcpu, uint64_t startCount) {
    LoadTSC(vcpu, 0, startCount);
}

// `startCount` is the reading of the monitor's clock from which the TSC runs on; virtual CPUs that
// are to stay in step need the same one.
void MonitorCheckpoint_LoadVCPU(MonitorVCPU* vcpu, uint64_t startCount) {
    VCPUContext* const context = vcpu->registers;
    const VCPULapic& lapic = *lapicPtrs[vcpu->index];
    const uint64_t apicBase = lapic.basePage << 12 | (lapic.hardwareEnabled != 0 ? kEnabled : 0) |
                              (lapic.x2apic != 0 ? kX2APIC : 0) |
                              (vcpu->index == 0 ? kBootProcessor : 0);
    MonitorRegisters_Load(vcpu, apicBase);
    if (context->xcr0 != 0) {
        kvm_xcrs xcrs = {};
        xcrs.nr_xcrs = 1;
        xcrs.xcrs[0].value = context->xcr0;
        MONITOR_ASK(vcpu, KVM_SET_XCRS, &xcrs);
    }
    MonitorRegisters_LoadExtended(vcpu);
    kvm_debugregs debug = {};
    std::copy_n(context->debugRegisters, 4, debug.db);
    debug.dr6 = context->debugRegisters[6];
    debug.dr7 = context->debugRegisters[7];
    MONITOR_ASK(vcpu, KVM_SET_DEBUGREGS, &debug);

    kvm_lapic_state registers = {};
    memcpy(registers.regs, ApicRegistersOf(*vcpu), sizeof registers.regs);
    // The order matters to the APIC's timer. KVM ignores a TSC deadline while the timer isn't in
    // deadline mode, so the APIC's registers go in before the MSRs, and the TSC, by which a
    // deadline is measured, before both.
    LoadTSC(*vcpu, vcpu->index, startCount);
    MONITOR_ASK(vcpu, KVM_SET_LAPIC, &registers);
    MonitorMSRs_Load(*vcpu);
    kvm_vcpu_events events = EventsOf(*context);
    MONITOR_ASK(vcpu, KVM_SET_VCPU_EVENTS, &events);
    kvm_mp_state mpState = {.mp_state = KVM_MP_STATE_RUNNABLE};
    // Waiting for a start-up takes precedence over being halted, as such a virtual CPU has nothing
    // to run until the start-up arrives.
    if (lapic.waitForSIPI != 0) {
        mpState.mp_state = KVM_MP_STATE_INIT_RECEIVED;
    } else if (context->haltState == 1) {
        mpState.mp_state = KVM_MP_STATE_HALTED;
    }
    MONITOR_ASK(vcpu, KVM_SET_MP_STATE, &mpState);
}

void MonitorCheckpoint_SaveMachine(MonitorVCPU* vcpu,
                                   const std::vector<std::unique_ptr<MonitorVCPU>>& vcpus) {
    PICs& pics = *kSharedPICs.Get();
    // The 8259s must be copied before the loop below takes interrupts back, because that corrects
    // the copies and would otherwise be overwritten.
    for (uint32_t i = 0; i < kPICs; i++) {
        SavePIC(GetChip(vcpu, i).chip.pic, &pics[i]);
    }
    // Completes the offsets. Say a TSC was 5000 at count 2000 with 100 paused, so tscAhead is
    // 3100. At count 2600 with 400 paused and a virtual time of 1600, `behind` is 600 and the
    // offset 3700. That makes the TSC 1600 + 3700 = 5300: 600 counts have passed, of which 300
    // were paused.
    const uint64_t behind = MonitorClock_Count() - MonitorClock_PausedFor() - VirtualTime();
    for (const auto& other : vcpus) {
        if (other->unservedVector >= 0) {
            TakeBackPICInterrupt(pics, other->unservedVector);
        }
        vcpuTimesPtrs[other->index]->tscOffset = static_cast<int64_t>(other->tscAhead + behind);
    }
    MonitorPIT_Save(vcpu);
    const kvm_irqchip chip = GetChip(vcpu, KVM_IRQCHIP_IOAPIC);
    const kvm_ioapic_state& state = chip.chip.ioapic;
    auto* const ioapic = kSharedIOAPIC.Get();
    ioapic->regSelect = static_cast<uint8_t>(state.ioregsel);
    // The register has the ID in its top byte, so an ID of 2 is kept as 0x2000000. LoadMachine
    // shifts it back.
    ioapic->id = state.id << kIdShift;
    ioapic->latchedIRQs = state.irr;
    ioapic->intinLines = MonitorInterrupts_GetLevels().pins;
    for (int pin = 0; pin < kIOAPICPins; pin++) {
        ioapic->redirection[pin] = state.redirtbl[pin].bits;
    }
}

void MonitorCheckpoint_LoadMachine(MonitorVCPU* vcpu) {
    const PICs& pics = *kSharedPICs.Get();
    const auto& ioapic = *kSharedIOAPIC.Get();
    // A device may have raised its line as it was restored. That is an edge.
    const MonitorInterruptLevels levels = MonitorInterrupts_GetLevels(ioapic.intinLines);
    for (uint32_t i = 0; i < kPICs; i++) {
        kvm_irqchip chip = GetChip(vcpu, i);
        // Each 8259 gets its own eight lines: with inputs of 0x0210, the first gets 0x10 and the
        // second 0x02.
        LoadPIC(pics[i], static_cast<uint8_t>(levels.inputs >> 8 * i), &chip.chip.pic);
        SetChip(vcpu, &chip);
    }
    // Read first for the sake of what isn't saved, such as the base address, which SetChip would
    // otherwise set to zero.
    kvm_irqchip chip = GetChip(vcpu, KVM_IRQCHIP_IOAPIC);
    kvm_ioapic_state& state = chip.chip.ioapic;
    state.ioregsel = ioapic.regSelect;
    state.id = ioapic.id >> kIdShift;
    state.irr = ioapic.latchedIRQs;
    for (int pin = 0; pin < kIOAPICPins; pin++) {
        state.redirtbl[pin].bits = ioapic.redirection[pin];
    }
    SetChip(vcpu, &chip);
    // Follows the last SetChip, since the chips must hold the saved levels before the present ones
    // are applied. Only then does a line that has risen since count as an edge.
    MonitorInterrupts_SetAllLines(*vcpu);
    MonitorPIT_Load(vcpu);
}
