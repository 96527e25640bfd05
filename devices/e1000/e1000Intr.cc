// Interrupts of the e1000 adapters: from causes and their mask to a line, a message, or one of five
// MSI-X vectors.
#include <algorithm>
#include <utility>

#include "devices/e1000/e1000Int.h"
#include "vmcore/time/vmTime.h"
#include "vmcore/time/vtDelay.h"

namespace {

// The 82574 sums its causes up in five groups, each with a bit of ICR and a field of IVAR.
constexpr uint32_t kReceiveCauses = 0x00000090;
constexpr uint32_t kTransmitCauses = 0x00008003;
constexpr uint32_t kOtherCauses = 0x00070244;
constexpr uint32_t kGroupCauses[] = {kReceiveCauses, kReceiveCauses, kTransmitCauses,
                                     kTransmitCauses, kOtherCauses};
constexpr uint32_t kGroups = std::size(kGroupCauses);
constexpr uint32_t kAllGroups = (1u << kGroups) - 1;

constexpr uint32_t kIVARFieldBits = 4;
constexpr uint32_t kIVARVector = 0x7;
constexpr uint32_t kIVARValid = 0x8;

constexpr int kDelayVCPU = 0;

constexpr uint32_t GroupBit(uint32_t group) { return 1u << (kE1000FirstGroupBit + group); }

uint32_t Pending(const E1000Adapter& adapter) {
    return adapter.Reg(E1000_ICR) & adapter.Reg(E1000_IMS);
}

// Null when the guest has given the group no vector, or one that doesn't exist.
IntrSource* SourceOf(E1000Adapter* adapter, uint32_t group) {
    const uint32_t field = adapter->Reg(E1000_IVAR) >> (kIVARFieldBits * group);
    const uint32_t vector = field & kIVARVector;
    return (field & kIVARValid) != 0 && vector < kE1000Vectors ? &adapter->sources[vector]
                                                               : nullptr;
}

// A source sends a message for each change to a level other than 0.
void SendMessage(IntrSource* source) { IntrSource_Set(source, (source->level ^ 2) | 1); }

void DeliverGroup(E1000Adapter* adapter, uint32_t group, IntrSource* source) {
    const bool autoClear = adapter->Has(E1000_EIAC, GroupBit(group));
    if (autoClear) {
        adapter->Reg(E1000_ICR) &= ~(GroupBit(group) | kGroupCauses[group]);
    }
    if (adapter->Has(E1000_CTRL_EXT, E1000_CTRL_EXT_EIAME)) {
        adapter->Reg(E1000_IMS) &= ~(adapter->Reg(E1000_IAM) & GroupBit(group));
    }
    SendMessage(source);
    // A masked vector keeps its message: the cause is gone, and nothing would send it again.
    if (autoClear && !IntrSource_IsPending(source)) {
        IntrSource_Set(source, 0);
    }
}

void E1000ClearIntr(E1000Adapter* adapter, uint32_t groups) {
    if (adapter->intrMode != E1000IntrMode::MSIX) {
        IntrSource_Set(&adapter->sources[0], 0);
        return;
    }
    for (uint32_t group = 0; group < kGroups; group++) {
        IntrSource* const source = SourceOf(adapter, group);
        if (source != nullptr && (groups >> group & 1) != 0) {
            IntrSource_Set(source, 0);
        }
    }
}

// The guest has acknowledged an interrupt through ICR.
void AutoMask(E1000Adapter* adapter) {
    if (adapter->IsExpress() && adapter->Has(E1000_CTRL_EXT, E1000_CTRL_EXT_IAME)) {
        adapter->Reg(E1000_IMS) &= ~adapter->Reg(E1000_IAM);
    }
}

void DeliverDelayed(void* data, int) {
    auto* const adapter = static_cast<E1000Adapter*>(data);
    E1000UpdateIntr(adapter);
    adapter->delayedIntr.scheduled = false;
    adapter->delayedIntr.nonDelayedCount = 0;
    adapter->delayedIntr.startUs = 0;
}

}  // namespace

void E1000UpdateIntr(E1000Adapter* adapter) {
    adapter->changed = true;
    if (adapter->IsExpress() && adapter->Has(E1000_ICR, kOtherCauses)) {
        adapter->Reg(E1000_ICR) |= E1000_ICR_OTHER;
    }
    const uint32_t pending = Pending(*adapter);
    switch (adapter->intrMode) {
        case E1000IntrMode::INTx:
            IntrSource_Set(&adapter->sources[0], pending != 0);
            break;
        case E1000IntrMode::MSI:
            if (pending != 0) {
                SendMessage(&adapter->sources[0]);
            }
            break;
        case E1000IntrMode::MSIX:
            for (uint32_t group = 0; group < kGroups; group++) {
                IntrSource* const source = SourceOf(adapter, group);
                if (source != nullptr && (pending & GroupBit(group)) != 0) {
                    DeliverGroup(adapter, group, source);
                }
            }
            break;
    }
}

void E1000RaiseIntr(E1000Adapter* adapter, uint32_t causes) {
    adapter->Reg(E1000_ICR) |= causes;
    E1000UpdateIntr(adapter);
}

E1000IntrMode E1000GetConfiguredIntrMode(const E1000Adapter& adapter) {
    if (adapter.pci.msix.IsEnabled()) {
        return E1000IntrMode::MSIX;
    }
    return adapter.pci.msi.IsEnabled() ? E1000IntrMode::MSI : E1000IntrMode::INTx;
}

void E1000UpdateIntrMode(E1000Adapter* adapter) {
    const E1000IntrMode mode = E1000GetConfiguredIntrMode(*adapter);
    const E1000IntrMode previous = std::exchange(adapter->intrMode, mode);
    if (mode != previous && mode == E1000IntrMode::INTx) {
        IntrSource_Set(&adapter->sources[0], 0);
    }
    // Turning MSI-X off leaves the first source programmed for its vector.
    if (mode != previous && previous == E1000IntrMode::MSIX) {
        PCI_MSICapApply(&adapter->pci.msi, adapter->sources, adapter->pci.header.command);
    }
    if (adapter->IsExpress() || mode == E1000IntrMode::INTx) {
        E1000UpdateIntr(adapter);
    }
}

uint32_t E1000ReadICR(E1000Adapter* adapter, uint32_t) {
    const uint32_t causes = adapter->Reg(E1000_ICR);
    if (Pending(*adapter) == 0) {
        // The 82574 keeps its causes from the handler of a line that it only shares.
        if (!adapter->IsExpress() || adapter->Reg(E1000_IMS) == 0) {
            adapter->Reg(E1000_ICR) = 0;
        }
        return causes;
    }
    adapter->Reg(E1000_ICR) = 0;
    AutoMask(adapter);
    E1000ClearIntr(adapter, kAllGroups);
    E1000UpdateIntr(adapter);
    return causes | adapter->IsExpress() * E1000_ICR_INT_ASSERTED;
}

void E1000WriteICR(E1000Adapter* adapter, uint32_t, uint32_t value) {
    const bool wasPending = Pending(*adapter) != 0;
    adapter->Reg(E1000_ICR) &= ~value;
    if (!wasPending) {
        return;
    }
    AutoMask(adapter);
    if (const uint32_t acknowledged = adapter->Reg(E1000_IMS) & value & (GroupBit(kGroups) - 1)) {
        E1000ClearIntr(adapter, acknowledged >> kE1000FirstGroupBit);
    }
    E1000UpdateIntr(adapter);
}

void E1000WriteICS(E1000Adapter* adapter, uint32_t, uint32_t value) {
    const bool wasPending = Pending(*adapter) != 0;
    adapter->Reg(E1000_ICR) |= value;
    if (!wasPending && adapter->Has(E1000_IMS, value)) {
        E1000UpdateIntr(adapter);
    }
}

// Some drivers unmask while they still handle the last interrupt, and starve if the next one always
// comes at once. For their guests one unmasking in many takes effect only after a delay.
void E1000WriteIMS(E1000Adapter* adapter, uint32_t, uint32_t value) {
    adapter->Reg(E1000_IMS) |= value;
    if (value == UINT32_MAX && adapter->Has(E1000_CTRL_EXT, E1000_CTRL_EXT_TIMERS_CLEAR)) {
        adapter->Reg(E1000_TADV) = adapter->Reg(E1000_RDTR) = 0;
    }
    auto& delayed = adapter->delayedIntr;
    if (delayed.scheduled) {
        return;
    }
    if (delayed.delayUs == 0 || delayed.nonDelayedCount < delayed.threshold) {
        delayed.nonDelayedCount += delayed.delayUs != 0 && Pending(*adapter) != 0;
        E1000UpdateIntr(adapter);
        return;
    }
    delayed.scheduled = true;
    delayed.startUs = VmTime_ReadVirtualTime();
    E1000ResumeDelayedIntr(adapter);
}

void E1000WriteIMC(E1000Adapter* adapter, uint32_t, uint32_t value) {
    const bool wasPending = Pending(*adapter) != 0;
    adapter->Reg(E1000_IMS) &= ~value;
    if (wasPending && Pending(*adapter) == 0) {
        E1000UpdateIntr(adapter);
    }
}

void E1000WritePBACLR(E1000Adapter* adapter, uint32_t, uint32_t value) {
    if (value == 0) {
        return;
    }
    uint32_t& causes = adapter->Reg(E1000_ICR);
    causes &= ~(value << kE1000FirstGroupBit);
    uint32_t summedUp = 0;
    for (uint32_t group = 0; group < kGroups; group++) {
        summedUp |= (causes & GroupBit(group)) != 0 ? kGroupCauses[group] : 0;
    }
    causes &= ~((kReceiveCauses | kTransmitCauses | kOtherCauses) & ~summedUp);
    E1000UpdateIntr(adapter);
}

void E1000StopDelayedIntr(E1000Adapter* adapter) {
    if (adapter->delayedIntr.scheduled) {
        VTDelay_Remove(DeliverDelayed, adapter, kDelayVCPU);
    }
}

void E1000ResumeDelayedIntr(E1000Adapter* adapter) {
    const auto& delayed = adapter->delayedIntr;
    if (!delayed.scheduled) {
        return;
    }
    const int64_t nowUs = VmTime_ReadVirtualTime();
    const int64_t passedUs = nowUs - std::clamp(delayed.startUs, nowUs - delayed.delayUs, nowUs);
    E1000StopDelayedIntr(adapter);
    VTDelay_Add(DeliverDelayed, adapter, static_cast<uint32_t>(delayed.delayUs - passedUs),
                kDelayVCPU, adapter->lock, VTDelayNotify::No);
}
