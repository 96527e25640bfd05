// The I/O APIC, and the wiring between all the chips.
#include "vmmon/soft/chips/chips.h"

#include <span>
#include <utility>

#include "lib/misc/host/hostinfo.h"

namespace soft {
namespace {

constexpr uint64_t kIOAPICAddress = 0xFEC00000;
constexpr uint64_t kIOAPICBytes = 0x100;
constexpr uint64_t kSelect = 0x00;
constexpr uint64_t kWindow = 0x10;
enum IOAPICRegister : uint32_t { kId, kVersion, kArbitration, kFirstEntry = 0x10 };
constexpr uint32_t kPins = KVM_IOAPIC_NUM_PINS;
// With KVM's 24 pins this is 23 << 16 | 0x11, or 0x170011: the number of the last entry, not the
// count, sits above bit 16.
constexpr uint32_t kVersionValue = (kPins - 1) << 16 | 0x11;
constexpr unsigned kIdShift = 24;
constexpr uint32_t kIdMask = 0xF;

constexpr uint32_t kTimerLine = 0;
constexpr uint32_t kPICInputs = 8;

// The address of an MSI.
constexpr unsigned kMSIDestinationShift = 12;
constexpr uint32_t kMSILogical = 1 << 2;

// This reads the base without the lock, which works because the base only changes on the
// processor's own thread. An APIC that is off claims no address.
bool IsApicAddress(const LocalApic& apic, uint64_t address) {
    return apic.IsOn() && address / kPageSize == apic.Base() / kPageSize;
}

}  // namespace

// Until it is told otherwise, each line leads to the inputs of its number.
Chips::Chips() {
    ioapic_.base_address = kIOAPICAddress;
    for (uint32_t line = 0; line < kPins; line++) {
        ioapic_.redirtbl[line].fields.mask = 1;
        routes_.push_back({line, KVM_IRQCHIP_IOAPIC, line});
        if (line < 2 * kPICInputs) {
            routes_.push_back({line, line / kPICInputs, line % kPICInputs});
        }
    }
}

// The order of these calls matters: the APIC that is added first is the one whose deadline covers
// the PIT's.
void Chips::Add(LocalApic* apic) {
    const std::lock_guard guard(lock_);
    apics_.push_back(apic);
    Publish(apic);
}

// ---- Between the chips -------------------------------------------------------------------------

void Chips::Publish(LocalApic* apic) {
    apic->Publish(pics_.HasRequest(), apic == apics_[0] ? pit_.DueNs() : kNever);
}

// The PICs' request is part of what each APIC publishes, so a change in the PICs has to be
// followed by this and not by a single Publish.
void Chips::PublishAll() {
    for (LocalApic* const apic : apics_) {
        Publish(apic);
    }
}

// A line drives all of its routes. Send publishes the APICs that a pin's message reaches, but
// nothing here publishes a change in the PICs, so callers follow up with PublishAll.
void Chips::DriveLine(uint32_t line, bool on) {
    for (const Route& route : routes_) {
        if (route.line == line && route.chip == KVM_IRQCHIP_IOAPIC) {
            SetPin(route.pin, on);
        } else if (route.line == line) {
            pics_.SetInput(route.chip, route.pin, on);
        }
    }
}

// Returns whether at least one APIC took the message. A lowest-priority message goes to a single
// APIC, which is known only after the loop has compared them all; the others are delivered as the
// loop meets them. The sender matters only for kSelf and kOthers.
bool Chips::Send(const ApicMessage& message, const LocalApic* sender) {
    bool accepted = false;
    const auto deliver = [&](LocalApic* apic) {
        accepted |= apic->Accept(message);
        Publish(apic);
    };
    LocalApic* lowest = nullptr;
    for (LocalApic* const apic : apics_) {
        const bool isMeant = message.targets == ApicMessage::kNamed
                                 ? apic->IsAddressed(message)
                                 : message.targets == ApicMessage::kAll ||
                                       (apic == sender) == (message.targets == ApicMessage::kSelf);
        if (isMeant && message.delivery != ApicMessage::kLowestPriority) {
            // Only enabled APICs compete. The comparison is strict, so among equals the one added
            // first wins.
            deliver(apic);
        } else if (isMeant && apic->IsEnabled() &&
                   (lowest == nullptr || apic->Priority() < lowest->Priority())) {
            lowest = apic;
        }
    }
    if (lowest != nullptr) {
        deliver(lowest);
    }
    return accepted;
}

// ---- The I/O APIC ------------------------------------------------------------------------------
//
// As in KVM, a pin is on when its line is, whatever polarity its entry names, and an edge that
// comes while the pin is masked is lost.

void Chips::SetPin(uint32_t pin, bool on) {
    // The old level must be looked at before it is overwritten, or no edge would be seen. A
    // level-triggered pin is served on each report that it is on, and ServePin drops the repeats.
    const uint32_t bit = 1u << pin;
    const bool rises = on && (ioapic_.irr & bit) == 0;
    ioapic_.irr = on ? ioapic_.irr | bit : ioapic_.irr & ~bit;
    if (rises || (on && ioapic_.redirtbl[pin].fields.trig_mode != 0)) {
        ServePin(pin);
    }
}

void Chips::ServePin(uint32_t pin) {
    auto& entry = ioapic_.redirtbl[pin];
    const ApicMessage message =
        ApicMessage::From(static_cast<uint32_t>(entry.bits), entry.fields.dest_id);
    // A level-triggered pin sends once and then waits, with remote_irr set, for the end of its
    // interrupt. When no APIC accepts the message, remote_irr stays 0, so that the next
    // ServeLevelPins tries again.
    if (entry.fields.mask == 0 && !(message.isLevel && entry.fields.remote_irr != 0)) {
        entry.fields.remote_irr = Send(message) && message.isLevel;
    }
}

// Offers each level-triggered pin that is on once more. This is for moments when something that
// held a pin back may have gone: a mask, an unfinished interrupt or a replaced state.
void Chips::ServeLevelPins() {
    for (uint32_t pin = 0; pin < kPins; pin++) {
        if ((ioapic_.irr >> pin & 1) != 0 && ioapic_.redirtbl[pin].fields.trig_mode != 0) {
            ServePin(pin);
        }
    }
}

// Entries that share the vector are all released, as the vector is all that the APIC reports. A
// pin whose line is still on then sends its interrupt again.
void Chips::EndLevelInterrupt(uint8_t vector) {
    for (auto& entry : ioapic_.redirtbl) {
        if (entry.fields.vector == vector) {
            entry.fields.remote_irr = 0;
        }
    }
    ServeLevelPins();
}

uint32_t Chips::ReadIOAPIC() const {
    const uint32_t reg = ioapic_.ioregsel;
    // Each entry takes two registers, low half first: register 0x13 gives pin 1 and, being odd,
    // the high half. Below 0x10 the unsigned subtraction wraps to a huge number, which fails the
    // test against kPins.
    if (const uint32_t pin = (reg - kFirstEntry) / 2; pin < kPins) {
        return static_cast<uint32_t>(ioapic_.redirtbl[pin].bits >> 32 * (reg % 2));
    }
    return reg == kVersion                     ? kVersionValue
           : reg == kId || reg == kArbitration ? (ioapic_.id & kIdMask) << kIdShift
                                               : UINT32_MAX;
}

// Systems end a level-triggered interrupt that hangs by making its entry edge-triggered for a
// moment.
void Chips::WriteIOAPIC(uint32_t value) {
    const uint32_t reg = ioapic_.ioregsel;
    if (reg == kId) {
        ioapic_.id = value >> kIdShift & kIdMask;
    } else if (const uint32_t pin = (reg - kFirstEntry) / 2; pin < kPins) {
        auto& entry = ioapic_.redirtbl[pin];
        // The guest can't write remote_irr. Its old value is kept aside here, since the new half
        // may overwrite it, and is put back below only if the entry is still level-triggered.
        const bool awaitsEnd = entry.fields.remote_irr != 0;
        const unsigned shift = 32 * (reg % 2);
        entry.bits = (entry.bits & ~(uint64_t{UINT32_MAX} << shift)) | uint64_t{value} << shift;
        entry.fields.delivery_status = 0;
        entry.fields.remote_irr = awaitsEnd && entry.fields.trig_mode != 0;
        // A level-triggered pin that is on and has just been unmasked or released sends now, since
        // its line may not be reported again.
        ServeLevelPins();
    }
}

// ---- For a processor ---------------------------------------------------------------------------

bool Chips::In(uint16_t port, uint32_t* value) {
    if (PICs::HasPort(port)) {
        const std::lock_guard guard(lock_);
        *value = pics_.In(port);
        // Even a read can change the PICs: after a poll command it accepts a request.
        PublishAll();
        return true;
    }
    if (PIT::HasPort(port)) {
        const std::lock_guard guard(lock_);
        *value = pit_.In(port, Hostinfo_MonotonicTimeNS());
        return true;
    }
    return false;
}

bool Chips::Out(uint16_t port, uint32_t value) {
    if (!PICs::HasPort(port) && !PIT::HasPort(port)) {
        return false;
    }
    const std::lock_guard guard(lock_);
    if (PICs::HasPort(port)) {
        pics_.Out(port, static_cast<uint8_t>(value));
    } else {
        pit_.Out(port, static_cast<uint8_t>(value), Hostinfo_MonotonicTimeNS());
    }
    PublishAll();
    return true;
}

bool Chips::Read(LocalApic* apic, uint64_t address, uint64_t* value) {
    if (IsApicAddress(*apic, address)) {
        const std::lock_guard guard(lock_);
        // The timer is brought up to the present before the registers are read, and Publish passes
        // on what that has changed.
        apic->RunTimer(Hostinfo_MonotonicTimeNS());
        Publish(apic);
        *value = apic->Read(address % kPageSize);
        return true;
    }
    // An address below the I/O APIC's wraps to a huge offset, so one comparison checks both ends
    // of the range.
    const uint64_t offset = address - kIOAPICAddress;
    if (offset >= kIOAPICBytes) {
        return false;
    }
    const std::lock_guard guard(lock_);
    *value = offset == kSelect ? ioapic_.ioregsel : offset == kWindow ? ReadIOAPIC() : 0;
    return true;
}

bool Chips::Write(LocalApic* apic, uint64_t address, unsigned bytes, uint64_t value) {
    if (IsApicAddress(*apic, address)) {
        // Writes of other sizes are swallowed: they change nothing, yet count as answered.
        if (bytes == sizeof(uint32_t)) {
            const std::lock_guard guard(lock_);
            const LocalApic::Effects effects =
                apic->Write(address % kPageSize, static_cast<uint32_t>(value));
            if (effects.message) {
                Send(*effects.message, apic);
            }
            if (effects.endedLevelVector) {
                EndLevelInterrupt(*effects.endedLevelVector);
            }
            // Send and EndLevelInterrupt publish only the APICs they deliver to, so the writer's
            // own changes are published here.
            Publish(apic);
        }
        return true;
    }
    const uint64_t offset = address - kIOAPICAddress;
    if (offset >= kIOAPICBytes) {
        return false;
    }
    const std::lock_guard guard(lock_);
    if (offset == kSelect) {
        ioapic_.ioregsel = static_cast<uint8_t>(value);
    } else if (offset == kWindow) {
        WriteIOAPIC(static_cast<uint32_t>(value));
    }
    return true;
}

void Chips::SetApicBase(LocalApic* apic, uint64_t value) {
    const std::lock_guard guard(lock_);
    apic->SetBase(value);
    Publish(apic);
}

void Chips::SetTaskPriority(LocalApic* apic, uint8_t priority) {
    const std::lock_guard guard(lock_);
    apic->SetTaskPriority(priority);
    Publish(apic);
}

void Chips::RunTimers(LocalApic* apic) {
    const std::lock_guard guard(lock_);
    const uint64_t nowNs = Hostinfo_MonotonicTimeNS();
    apic->RunTimer(nowNs);
    // Any processor that gets here may take the PIT's tick. The line goes on and off under one
    // hold of the lock, which leaves a single edge. The tick may concern other processors through
    // the PICs, hence PublishAll.
    if (pit_.TakeTick(nowNs)) {
        DriveLine(kTimerLine, true);
        DriveLine(kTimerLine, false);
        PublishAll();
    }
    Publish(apic);
}

std::optional<uint8_t> Chips::Acknowledge(LocalApic* apic) {
    const std::lock_guard guard(lock_);
    std::optional<uint8_t> vector;
    // The PICs go before the APIC's own interrupts. The result is empty when neither has one,
    // which can happen if the request went away after the processor saw its flag.
    if (apic->TakesPICs() && pics_.HasRequest()) {
        vector = pics_.Acknowledge();
        PublishAll();
    } else if (apic->FindInterrupt()) {
        vector = apic->Acknowledge();
    }
    Publish(apic);
    return vector;
}

Signals Chips::TakeSignals(LocalApic* apic) {
    const std::lock_guard guard(lock_);
    if (apic->signals_.init) {
        apic->Reset();
        Publish(apic);
    }
    // Signals are handed over and cleared under the same lock that guards their arrival, so none
    // is lost or taken twice.
    return std::exchange(apic->signals_, {});
}

// ---- For the engine's requests -----------------------------------------------------------------

void Chips::SetRoutes(const kvm_irq_routing& table) {
    const std::lock_guard guard(lock_);
    // The new table replaces the old one whole, the constructor's routes included. Pins and inputs
    // keep their levels until a line is next driven.
    routes_.clear();
    for (const kvm_irq_routing_entry& entry : std::span(table.entries, table.nr)) {
        routes_.push_back({entry.gsi, entry.u.irqchip.irqchip, entry.u.irqchip.pin});
    }
}

void Chips::SetLine(uint32_t line, bool on) {
    const std::lock_guard guard(lock_);
    DriveLine(line, on);
    PublishAll();
}

bool Chips::SendMessage(const kvm_msi& msi) {
    // The cast keeps bits 12 to 19 of the address: 0xFEE03000 names destination 3. Whether that is
    // logical also comes from the address, so it is set after From has read the data.
    ApicMessage message =
        ApicMessage::From(msi.data, static_cast<uint8_t>(msi.address_lo >> kMSIDestinationShift));
    message.isLogical = (msi.address_lo & kMSILogical) != 0;
    const std::lock_guard guard(lock_);
    return Send(message);
}

bool Chips::SaveChip(kvm_irqchip* chip) {
    const std::lock_guard guard(lock_);
    // Numbers below the I/O APIC's are the two PICs. For a higher number the record is left as it
    // is.
    if (chip->chip_id == KVM_IRQCHIP_IOAPIC) {
        chip->chip.ioapic = ioapic_;
    } else if (chip->chip_id < KVM_IRQCHIP_IOAPIC) {
        chip->chip.pic = pics_.Save(chip->chip_id);
    }
    return chip->chip_id <= KVM_IRQCHIP_IOAPIC;
}

bool Chips::LoadChip(const kvm_irqchip& chip) {
    const std::lock_guard guard(lock_);
    if (chip.chip_id == KVM_IRQCHIP_IOAPIC) {
        ioapic_ = chip.chip.ioapic;
        // The loaded state may hold level-triggered pins that are on and have not been sent, and
        // their lines need not change again.
        ServeLevelPins();
    } else if (chip.chip_id < KVM_IRQCHIP_IOAPIC) {
        pics_.Load(chip.chip_id, chip.chip.pic);
    }
    PublishAll();
    return chip.chip_id <= KVM_IRQCHIP_IOAPIC;
}

kvm_pit_state2 Chips::SavePIT() {
    const std::lock_guard guard(lock_);
    return pit_.Save(Hostinfo_MonotonicTimeNS());
}

void Chips::LoadPIT(const kvm_pit_state2& state) {
    const std::lock_guard guard(lock_);
    // One reading of the clock serves the PIT and all the APICs' timers, so that they go on from
    // the same moment.
    const uint64_t nowNs = Hostinfo_MonotonicTimeNS();
    pit_.Load(state, nowNs);
    for (LocalApic* const apic : apics_) {
        apic->RunTimer(nowNs);
        apic->timer_.DropLate();
    }
    PublishAll();
}

kvm_lapic_state Chips::SaveApic(LocalApic* apic) {
    const std::lock_guard guard(lock_);
    return apic->Save();
}

void Chips::LoadApic(LocalApic* apic, const kvm_lapic_state& state) {
    const std::lock_guard guard(lock_);
    apic->Load(state);
    Publish(apic);
}

}  // namespace soft
