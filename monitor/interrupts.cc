// The interrupt controllers are KVM's. The process counts who asserts a line and says which lines
// have changed; here their levels reach KVM's inputs:
//
//     1 to 23    pins of the I/O APIC, by line
//     32 + n     inputs of the 8259s, each on while some line that is routed there is asserted
//
// KVM's own timer drives input 0, which is input 0 of the 8259s and pin 2 of the I/O APIC. Line 2,
// on which the HPET takes that timer's place, goes there too. Input 2 joins the two 8259s.
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>

#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panic.h"
#include "monitor/vcpu.h"
#include "vmcore/intr/intrShared.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/monitorActionShared.h"
#include "vmcore/sharedArea.h"

namespace {

constexpr uint32_t kPins = 24;
constexpr uint32_t kPICInputs = 16;
constexpr uint32_t kFirstPICInput = 32;
constexpr uint32_t kTimerPin = 2;
constexpr uint32_t kCascade = 2;

// Guarded by `lock`, which is held until KVM has the levels, so that the last one counts.
struct Shared {
    const IntrLineCounts* lines;
    const IntrPICRoutes* routes;
    MXLock* lock;
    uint64_t raised;  // inputs that KVM was last told to be on
};
Shared shared;

// Before guest code first ran.
kvm_irqchip firstChips[3];  // both 8259s and the I/O APIC
kvm_pit_state2 firstTimer;

void Ask(VMMonUnit vm, unsigned long request, void* record, const char* name) {
    if (vm.Request(request, record) != 0) {
        const int error = errno;
        Panic("%s: %s\n", name, Err_ErrnoToString(error));
    }
}

uint32_t InputOf(uint32_t line) { return line == kTimerPin ? 0 : line; }

void SetInput(const MonitorVCPU& vcpu, uint32_t input, bool on) {
    kvm_irq_level level = {.level = on};
    level.irq = input;
    vcpu.guest->vm.Request(KVM_IRQ_LINE, &level);
    const uint64_t bit = uint64_t{1} << input;
    shared.raised = on ? shared.raised | bit : shared.raised & ~bit;
}

// `except` is a line that doesn't count.
bool IsPICInputOn(uint32_t input, uint32_t except = kPins) {
    for (uint32_t line = 0; line < kPins; line++) {
        if (line != except && shared.routes->inputs[line] == input &&
            shared.lines->counts[line] != 0) {
            return true;
        }
    }
    return false;
}

void SetPICInput(const MonitorVCPU& vcpu, uint32_t input, bool on) {
    if (input < kPICInputs && input != 0 && input != kCascade) {
        SetInput(vcpu, kFirstPICInput + input, on);
    }
}

void UpdateLine(const MonitorVCPU& vcpu, uint32_t line) {
    if (line == 0 || line >= kPins) {
        return;
    }
    SetInput(vcpu, InputOf(line), shared.lines->counts[line] != 0);
    const uint32_t input = shared.routes->inputs[line];
    SetPICInput(vcpu, input, IsPICInputOn(input));
}

// A line that has changed, is on, and already was for KVM has been off in between. An input that
// waits for an edge must see that, or the guest never hears of the second interrupt.
void ShowFall(const MonitorVCPU& vcpu, uint32_t line) {
    if (shared.lines->counts[line] != 0 && (shared.raised >> InputOf(line) & 1) != 0) {
        SetInput(vcpu, InputOf(line), false);
        const uint32_t input = shared.routes->inputs[line];
        if (!IsPICInputOn(input, line)) {
            SetPICInput(vcpu, input, false);
        }
    }
}

void PulseLine(const MonitorVCPU& vcpu, uint32_t line) {
    if (line == 0 || line >= kPins) {
        return;
    }
    for (const bool on : {true, false}) {
        SetInput(vcpu, InputOf(line), on);
        SetPICInput(vcpu, shared.routes->inputs[line], on);
    }
    UpdateLine(vcpu, line);
}

template <typename Visitor>
void ForEachBit(uint32_t bits, const Visitor& visit) {
    for (; bits != 0; bits &= bits - 1) {
        visit(static_cast<uint32_t>(__builtin_ctz(bits)));
    }
}

}  // namespace

void MonitorInterrupts_Init(const VMMonGuest& guest) {
    shared = {.lines = kSharedLineCounts.Get(),
              .routes = kSharedPICRoutes.Get(),
              .lock = kSharedIntrLock.Get(),
              .raised = 0};
    constexpr size_t kBytes =
        sizeof(kvm_irq_routing) + (kPins + kPICInputs) * sizeof(kvm_irq_routing_entry);
    const auto bytes = std::make_unique<uint64_t[]>(kBytes / sizeof(uint64_t) + 1);
    auto* const table = reinterpret_cast<kvm_irq_routing*>(bytes.get());
    const auto add = [&](uint32_t input, uint32_t chip, uint32_t pin) {
        kvm_irq_routing_entry& entry = table->entries[table->nr++];
        entry.gsi = input;
        entry.type = KVM_IRQ_ROUTING_IRQCHIP;
        entry.u.irqchip.irqchip = chip;
        entry.u.irqchip.pin = pin;
    };
    add(0, KVM_IRQCHIP_PIC_MASTER, 0);
    add(0, KVM_IRQCHIP_IOAPIC, kTimerPin);
    for (uint32_t pin = 1; pin < kPins; pin++) {
        if (pin != kTimerPin) {
            add(pin, KVM_IRQCHIP_IOAPIC, pin);
        }
    }
    for (uint32_t input = 1; input < kPICInputs; input++) {
        if (input != kCascade) {
            add(kFirstPICInput + input, input < 8 ? KVM_IRQCHIP_PIC_MASTER : KVM_IRQCHIP_PIC_SLAVE,
                input % 8);
        }
    }
    const VMMonUnit vm = guest.vm;
    Ask(vm, KVM_SET_GSI_ROUTING, table, "KVM_SET_GSI_ROUTING");
    for (uint32_t i = 0; i < std::size(firstChips); i++) {
        firstChips[i] = {.chip_id = i, .pad = 0, .chip = {}};
        Ask(vm, KVM_GET_IRQCHIP, &firstChips[i], "KVM_GET_IRQCHIP");
    }
    Ask(vm, KVM_GET_PIT2, &firstTimer, "KVM_GET_PIT2");
}

void MonitorInterrupts_Reset(const MonitorVCPU& vcpu) {
    const VMMonUnit vm = vcpu.guest->vm;
    for (kvm_irqchip& chip : firstChips) {
        Ask(vm, KVM_SET_IRQCHIP, &chip, "KVM_SET_IRQCHIP");
    }
    Ask(vm, KVM_SET_PIT2, &firstTimer, "KVM_SET_PIT2");
    MonitorInterrupts_SetAllLines(vcpu);
}

void MonitorInterrupts_UpdateLines(const MonitorVCPU& vcpu) {
    const MXLockScope scope(shared.lock);
    const uint32_t edges = vcpu.actions->lineEdges.exchange(0);
    const uint32_t changes = vcpu.actions->lineChanges.exchange(0);
    ForEachBit(changes, [&](uint32_t line) {
        ShowFall(vcpu, line);
        UpdateLine(vcpu, line);
    });
    ForEachBit(edges, [&](uint32_t line) { PulseLine(vcpu, line); });
}

MonitorInterruptLevels MonitorInterrupts_GetLevels(uint32_t lines) {
    MonitorInterruptLevels levels = {};
    const MXLockScope scope(shared.lock);
    for (uint32_t line = 1; line < kPins; line++) {
        const bool on = (lines >> line & 1) != 0 && shared.lines->counts[line] != 0;
        const uint32_t input = line == kTimerPin ? 0 : shared.routes->inputs[line];
        levels.pins |= uint32_t{on} << line;
        levels.inputs |= input < kPICInputs ? uint32_t{on} << input : 0;
    }
    return levels;
}

void MonitorInterrupts_SetAllLines(const MonitorVCPU& vcpu) {
    const MXLockScope scope(shared.lock);
    for (uint32_t line = 1; line < kPins; line++) {
        UpdateLine(vcpu, line);
    }
}

void MonitorInterrupts_UpdateRoute(const MonitorVCPU& vcpu, const IntrRouteMsg& msg) {
    const MXLockScope scope(shared.lock);
    SetPICInput(vcpu, msg.input, IsPICInputOn(msg.input));
}

void MonitorInterrupts_SendMSI(const MonitorVCPU& vcpu, const IntrMSIMsg& msg) {
    constexpr uint32_t kWindow = 0xFEE00000;
    constexpr uint32_t kLogicalAddress = 0x4;
    constexpr uint32_t kLogicalData = 0x800;
    constexpr uint32_t kDeliveryMode = 0x700;
    constexpr uint32_t kSMI = 0x200;
    if ((msg.data & kDeliveryMode) == kSMI) {
        MonitorInterrupts_Signal(vcpu, {.signal = INTR_SIGNAL_SMI, .reserved = 0, .sender = -1});
        return;
    }
    const uint32_t id = msg.native != 0 ? msg.destination >> 24 : msg.destination;
    kvm_msi msi = {};
    msi.address_lo =
        kWindow | (id & 0xFF) << 12 | ((msg.data & kLogicalData) != 0 ? kLogicalAddress : 0);
    msi.address_hi = id & ~0xFFu;
    msi.data = msg.data & ~kLogicalData;
    vcpu.guest->vm.Request(KVM_SIGNAL_MSI, &msi);
}

void MonitorInterrupts_Signal(const MonitorVCPU& vcpu, const IntrSignalMsg& msg) {
    if (msg.signal != INTR_SIGNAL_NMI) {
        // In its management mode KVM sees another address space, where there is no memory: the
        // guest would not come back from there.
        static std::atomic<bool> logged = false;
        if (!logged.exchange(true)) {
            Log("vcpu-%d: SMIs are dropped.\n", vcpu.index);
        }
        return;
    }
    if (vcpu.unit.Request(KVM_NMI) != 0) {
        const int error = errno;
        static uint32_t logged;
        LogThrottled(&logged, "vcpu-%d: no NMI: %s\n", vcpu.index, Err_ErrnoToString(error));
    }
}
