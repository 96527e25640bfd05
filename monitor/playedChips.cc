/*
 * Plays the interrupt chips and the timer of a PC in software: local APICs, the I/O APIC, the two
 * 8259s and the PIT, with their state in KVM's own structures. The guest reaches them through Read
 * and Write for memory and through In and Out for ports. SetLine sends a line along the routes to
 * the I/O APIC and the 8259s, so SetRoutes has to come first. What the I/O APIC, messages and
 * other processors send ends in PlayedLapic::Accept, which notes it and wakes the processor;
 * Acknowledge then hands out the vector. Advance drives the timers by the host's monotonic clock,
 * and holds back the PIT's next tick until the guest has ended the interrupt of the last.
 */
#include "monitor/playedChips.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "lib/misc/host/hostinfo.h"

namespace {

constexpr uint64_t kSecond = 1'000'000'000;

// Offsets into the APIC's page, where registers lie 16 bytes apart.
enum LapicRegister : uint32_t {
    ID = 0x20,
    VERSION = 0x30,
    TASK_PRIORITY = 0x80,
    END_OF_INTERRUPT = 0xB0,
    LOGICAL_ID = 0xD0,
    SPURIOUS = 0xF0,
    IN_SERVICE = 0x100,  // 256 bits each, 32 to a register
    TRIGGER_MODE = 0x180,
    REQUESTED = 0x200,
    COMMAND = 0x300,
    COMMAND_TARGET = 0x310,
    TIMER = 0x320,
    LINT0 = 0x350,
    INITIAL_COUNT = 0x380,
    CURRENT_COUNT = 0x390,
    DIVIDER = 0x3E0,
};
constexpr uint32_t kEnabled = 0x100;   // of SPURIOUS
constexpr uint32_t kMasked = 0x10000;  // of TIMER and LINT0
constexpr uint32_t kPeriodic = 0x20000;
constexpr uint32_t kLapicAddress = 0xFEE00000;
constexpr uint32_t kIOAPICAddress = 0xFEC00000;

// Numbered as in bits 8 to 10 of COMMAND, LINT0 and a message's data. Accept refuses 2 and 3,
// which have no name here, and EXTERNAL.
enum Delivery : uint32_t { FIXED, LOWEST_PRIORITY, NMI = 4, INIT, START_UP, EXTERNAL };

constexpr uint32_t kTimerPin = 2;  // of the I/O APIC
constexpr int kCascade = 2;        // input of the first 8259
constexpr uint64_t kPITHz = 1'193'182;

}  // namespace

// ---- Local APICs -------------------------------------------------------------------------------

PlayedLapic::PlayedLapic(uint32_t number) : wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    At(ID) = number << 24;
    At(VERSION) = 0x50014;
    // Without kEnabled, so fixed interrupts are refused until the guest switches the APIC on.
    At(SPURIOUS) = 0xFF;
    At(TIMER) = kMasked;
    // The first processor takes the 8259s' interrupts from the start, before the guest has set up
    // any APIC; the others have to be told to.
    At(LINT0) = number == 0 ? EXTERNAL << 8 : kMasked;
}

// The flag goes up before the write, so that a thread which the eventfd wakes can find it set.
// Several wakes before a read add up in the eventfd and are taken together.
void PlayedLapic::Wake() {
    news = true;
    eventfd_write(wake, 1);
}

void PlayedLapic::SetVector(uint32_t set, uint8_t vector, bool on) {
    // Vector 0x31 is 49: word 49 / 32 = 1, so the register at `set` + 0x10, and there bit 49 % 32
    // = 17.
    uint32_t& word = At(set + vector / 32 * 16);
    word = on ? word | 1u << vector % 32 : word & ~(1u << vector % 32);
}

// Goes from the top word down, as higher vectors come first. With just 0x31 set, word 1 has 14
// leading zeros: 32 + 31 - 14 = 49. An empty set gives -1.
int PlayedLapic::Highest(uint32_t set) {
    for (int word = 7; word >= 0; word--) {
        if (const uint32_t bits = At(set + static_cast<uint32_t>(word) * 16); bits != 0) {
            return word * 32 + 31 - std::countl_zero(bits);
        }
    }
    return -1;
}

int PlayedLapic::FindInterrupt() {
    const int vector = Highest(REQUESTED);
    const int priority = std::max(Highest(IN_SERVICE), static_cast<int>(At(TASK_PRIORITY) & 0xFF));
    // Only the upper four bits count: with 0x55 in service, 0x5A has to wait and 0x61 gets
    // through. An empty REQUESTED gives -1, which stays -1 when shifted and so loses even to a
    // priority of 0.
    return vector >> 4 > priority >> 4 ? vector : -1;
}

// The result says whether the interrupt was taken. Deliver relies on it to pick a single processor
// for LOWEST_PRIORITY, and ServePin to know whether an end of interrupt will follow.
bool PlayedLapic::Accept(uint32_t mode, uint8_t vector, bool isLevel) {
    switch (mode) {
        case FIXED:
        case LOWEST_PRIORITY:
            if ((At(SPURIOUS) & kEnabled) == 0) {
                return false;
            }
            SetVector(REQUESTED, vector, true);
            SetVector(TRIGGER_MODE, vector, isLevel);
            break;
        case NMI:
            nmi = true;
            break;
        case INIT:
            init = true;
            // Forgets an earlier START_UP, so that the processor waits for one that comes after
            // this INIT.
            startVector = -1;
            break;
        case START_UP:
            startVector = vector;
            break;
        default:
            return false;
    }
    Wake();
    return true;
}

// One comparison for two conditions: the mask bit is clear and the mode is EXTERNAL.
bool PlayedLapic::TakesPICs() { return (At(LINT0) & (kMasked | 0x700)) == EXTERNAL << 8; }

// A count takes a nanosecond, or up to 128 with the divider.
uint32_t PlayedLapic::TimerShift() { return ((At(DIVIDER) & 3) + (At(DIVIDER) >> 1 & 4) + 1) % 8; }
uint32_t PlayedLapic::TimerCount() {
    const uint64_t now = Hostinfo_MonotonicTimeNS();
    // A timer that is off has a `timerDue` of 0, and like one that is overdue it reads as 0
    // instead of wrapping.
    return static_cast<uint32_t>((std::max(timerDue, now) - now) >> TimerShift());
}
kvm_lapic_state PlayedLapic::Save() {
    // The register is otherwise stale, since Read works the count out afresh.
    At(CURRENT_COUNT) = TimerCount();
    return std::bit_cast<kvm_lapic_state>(registers);
}
void PlayedLapic::Load(const kvm_lapic_state& state) {
    memcpy(registers, state.regs, sizeof registers);
    // The shift depends on the divider just loaded, so the registers have to be copied first. What
    // is left becomes a time on this host's clock.
    const uint64_t left = uint64_t{At(CURRENT_COUNT)} << TimerShift();
    timerDue = left == 0 ? 0 : Hostinfo_MonotonicTimeNS() + left;
    Wake();
}
uint64_t PlayedLapic::Period() { return uint64_t{At(INITIAL_COUNT)} << TimerShift(); }

uint32_t PlayedChips::ReadIOAPIC() const {
    const uint32_t reg = ioapic.ioregsel;
    // Two registers to a pin, the low half first: 0x15 is the upper half of pin 2. Numbers below
    // 0x10 wrap to huge pins and so fail the test.
    const uint32_t pin = (reg - 0x10) / 2;
    if (pin < KVM_IOAPIC_NUM_PINS) {
        return static_cast<uint32_t>(ioapic.redirtbl[pin].bits >> 32 * (reg % 2));
    }
    constexpr uint32_t kVersion = 0x11;
    return reg == 0 ? ioapic.id << 24 : reg == 1 ? (KVM_IOAPIC_NUM_PINS - 1) << 16 | kVersion : 0;
}

bool PlayedChips::Read(PlayedLapic* lapic, uint32_t address, uint32_t* value) {
    // Addresses below the APIC wrap to large offsets, so one comparison checks both ends. False
    // means that the address belongs to none of these chips.
    const uint32_t reg = address - kLapicAddress;
    if (reg < KVM_APIC_REG_SIZE) {
        *value = reg == CURRENT_COUNT ? lapic->TimerCount() : lapic->At(reg);
    } else if (address == kIOAPICAddress) {
        *value = ioapic.ioregsel;
    } else if (address == kIOAPICAddress + 0x10) {
        *value = ReadIOAPIC();
    } else {
        return false;
    }
    return true;
}

bool PlayedChips::Write(PlayedLapic* lapic, uint32_t address, uint32_t value) {
    const uint32_t reg = address - kLapicAddress;
    if (address == kIOAPICAddress) {
        ioapic.ioregsel = value & 0xFF;
    } else if (address == kIOAPICAddress + 0x10) {
        const uint32_t pin = (ioapic.ioregsel - 0x10) / 2;
        if (pin < KVM_IOAPIC_NUM_PINS) {
            const uint32_t shift = 32 * (ioapic.ioregsel % 2);
            __u64& bits = ioapic.redirtbl[pin].bits;
            bits = (bits & ~(uint64_t{UINT32_MAX} << shift)) | uint64_t{value} << shift;
            // The line may have gone on while the entry was masked; if it is still on, its
            // interrupt is delivered now.
            ServePin(pin);
        }
    } else if (reg >= KVM_APIC_REG_SIZE) {
        return false;
    } else if (reg == END_OF_INTERRUPT) {
        // The written value doesn't matter: the highest vector in service is the one that ends.
        // With none in service, nothing happens.
        if (const int vector = lapic->Highest(IN_SERVICE); vector >= 0) {
            lapic->SetVector(IN_SERVICE, static_cast<uint8_t>(vector), false);
            EndAPICInterrupt(static_cast<uint8_t>(vector));
        }
    } else if (reg != ID && reg != VERSION && reg != CURRENT_COUNT) {
        lapic->At(reg) = value;
        // The command goes out at once, so the guest has to write COMMAND_TARGET before it.
        if (reg == COMMAND) {
            SendIPI(lapic);
        } else if (reg == INITIAL_COUNT) {
            lapic->timerDue = value == 0 ? 0 : Hostinfo_MonotonicTimeNS() + lapic->Period();
        }
    }
    return true;
}

bool PlayedChips::Deliver(uint32_t destination, bool isLogical, uint32_t mode, uint8_t vector,
                          bool isLevel) {
    constexpr uint32_t kAll = 0xFF;
    bool delivered = false;
    for (PlayedLapic* const lapic : lapics) {
        // A logical destination is a set of bits, of which one in common is enough; a physical one
        // is a number, or 0xFF for everybody.
        const bool meant = isLogical ? (lapic->At(LOGICAL_ID) >> 24 & destination) != 0
                                     : destination == kAll || lapic->At(ID) >> 24 == destination;
        if (meant && !(delivered && mode == LOWEST_PRIORITY)) {
            // Accept stands first so that it is called even after another APIC has taken the
            // interrupt. For LOWEST_PRIORITY the test above ends it with the first in `lapics`
            // that accepts.
            delivered = lapic->Accept(mode, vector, isLevel) || delivered;
        }
    }
    return delivered;
}

void PlayedChips::SendIPI(PlayedLapic* lapic) {
    enum { NAMED, SELF, ALL, OTHERS };
    constexpr uint32_t kLevelOff = 0x8000;  // with the bit below it clear: the end of an INIT
    const uint32_t command = lapic->At(COMMAND);
    const uint32_t mode = command >> 8 & 7;
    const uint32_t targets = command >> 18 & 3;
    const auto vector = static_cast<uint8_t>(command);
    // Accepting this as another INIT would wipe out a START_UP that has already come.
    if (mode == INIT && (command & 0xC000) == kLevelOff) {
        return;
    }
    if (targets == NAMED) {
        Deliver(lapic->At(COMMAND_TARGET) >> 24, (command & 0x800) != 0, mode, vector, false);
        return;
    }
    for (PlayedLapic* const other : lapics) {
        // For SELF this holds for the sender alone, for OTHERS for everyone but the sender.
        if (targets == ALL || (other == lapic) == (targets == SELF)) {
            other->Accept(mode, vector, false);
        }
    }
}

// Takes the message apart: address 0xFEE01000 with data 0x41 goes to the APIC with ID 1, as a
// fixed, edge-triggered interrupt with vector 0x41.
bool PlayedChips::SendMessage(uint64_t address, uint32_t data) {
    return Deliver(address >> 12 & 0xFF, (address & 4) != 0, data >> 8 & 7,
                   static_cast<uint8_t>(data), (data & 0x8000) != 0);
}

// ---- The I/O APIC ------------------------------------------------------------------------------

void PlayedChips::SetPin(uint32_t pin, bool on) {
    const uint32_t bit = 1u << pin;
    // `irr` has the present level of the lines, so a line that is set again while on sends nothing
    // new.
    const bool isEdge = on && (ioapic.irr & bit) == 0;
    ioapic.irr = on ? ioapic.irr | bit : ioapic.irr & ~bit;
    if (isEdge) {
        ServePin(pin);
    }
}

void PlayedChips::ServePin(uint32_t pin) {
    auto& entry = ioapic.redirtbl[pin].fields;
    const bool isLevel = entry.trig_mode != 0;
    if ((ioapic.irr >> pin & 1) == 0 || entry.mask != 0 || (isLevel && entry.remote_irr != 0)) {
        return;
    }
    const bool delivered =
        Deliver(entry.dest_id, entry.dest_mode != 0, entry.delivery_mode, entry.vector, isLevel);
    // Blocks a level-triggered pin until EndAPICInterrupt. If no APIC took the interrupt it stays
    // clear, so that a later write to the entry can try again.
    entry.remote_irr = delivered && isLevel;
}

void PlayedChips::EndAPICInterrupt(uint8_t vector) {
    // Goes through all pins, since several may share a vector.
    for (uint32_t pin = 0; pin < KVM_IOAPIC_NUM_PINS; pin++) {
        auto& entry = ioapic.redirtbl[pin].fields;
        if (entry.vector != vector) {
            continue;
        }
        tickServed_ = tickServed_ || pin == kTimerPin;
        if (entry.remote_irr != 0) {
            // Has to be cleared before ServePin, which would otherwise turn back. A line that is
            // still on then interrupts again.
            entry.remote_irr = 0;
            ServePin(pin);
        }
    }
}

// ---- The 8259s ---------------------------------------------------------------------------------

void PlayedChips::SetPICInput(uint32_t input, bool on) {
    kvm_pic_state& pic = pics[input / 8];
    const auto bit = static_cast<uint8_t>(1 << input % 8);
    // `last_irr` has the level of the lines. An edge input makes a request when it rises and keeps
    // it after the line falls; a level input, marked in `elcr`, has one as long as the line is on.
    const bool requested = on && ((pic.last_irr & bit) == 0 || (pic.elcr & bit) != 0);
    pic.last_irr = static_cast<uint8_t>(on ? pic.last_irr | bit : pic.last_irr & ~bit);
    if (requested) {
        pic.irr |= bit;
    } else if (!on && (pic.elcr & bit) != 0) {
        pic.irr = static_cast<uint8_t>(pic.irr & ~bit);
    }
    if (!lapics.empty()) {
        lapics[0]->Wake();
    }
}

// The lowest input comes first, and only before those that are being served.
int PlayedChips::FindPICInterrupt(const kvm_pic_state& pic) const {
    uint32_t requests = pic.irr;
    // The first chip sees the second as its input 2. The chip is known by its address, so `pic`
    // must be an element of `pics` and not a copy.
    if (&pic == &pics[0] && FindPICInterrupt(pics[1]) >= 0) {
        requests |= 1 << kCascade;
    }
    requests &= ~uint32_t{pic.imr};
    // An empty set gives 32, so with nothing in service any input gets through; with input 1 in
    // service, input 3 has to wait.
    const int input = std::countr_zero(requests);
    const int served = std::countr_zero(uint32_t{pic.isr});
    return requests != 0 && input < served ? input : -1;
}

uint8_t PlayedChips::AcknowledgePIC(kvm_pic_state* pic, int input) {
    const auto bit = static_cast<uint8_t>(1 << input);
    pic->isr |= bit;
    // The request of a level input stays until its line falls.
    if ((pic->elcr & bit) == 0) {
        pic->irr = static_cast<uint8_t>(pic->irr & ~bit);
    }
    if (pic->auto_eoi != 0) {
        EndPICInterrupt(pic, input);
    }
    return static_cast<uint8_t>(pic->irq_base + input);
}

void PlayedChips::EndPICInterrupt(kvm_pic_state* pic, int input) {
    pic->isr = static_cast<uint8_t>(pic->isr & ~(1 << input));
    tickServed_ = tickServed_ || (pic == &pics[0] && input == 0);
}

void PlayedChips::WritePIC(kvm_pic_state* pic, bool data, uint8_t value) {
    if (!data && (value & 0x10) != 0) {
        *pic = {.last_irr = pic->last_irr, .init_state = 1, .elcr = pic->elcr};
        pic->init4 = value & 1;
        tickServed_ = true;  // what was requested is forgotten
    } else if (!data && (value & 0x08) != 0) {
        pic->read_reg_select = (value & 2) != 0 ? value & 1 : pic->read_reg_select;
    } else if (!data) {  // the end of the named interrupt, or of the one that is served
        // 0x20 ends the lowest input in service, 0x61 ends input 1. With nothing in service the
        // count is 32, which the next test turns away.
        const int input = (value & 0x40) != 0 ? value & 7 : std::countr_zero(uint32_t{pic->isr});
        if ((value & 0x20) != 0 && input < 8) {
            EndPICInterrupt(pic, input);
        }
    } else {
        // After the command come the vector base, the cascade and, if bit 0 of the command was
        // set, the mode: 0x11 leads through states 1, 2, 3 and 0, 0x10 through 1, 2 and 0. Outside
        // of that, a write sets the mask.
        switch (pic->init_state) {
            case 0:
                pic->imr = value;
                break;
            case 1:
                pic->irq_base = value & 0xF8;
                pic->init_state = 2;
                break;
            case 2:  // the cascade, which is always there
                pic->init_state = pic->init4 != 0 ? 3 : 0;
                break;
            default:
                pic->auto_eoi = value >> 1 & 1;
                pic->init_state = 0;
        }
    }
}

// ---- The PIT -----------------------------------------------------------------------------------

// Clock ticks since the count was loaded.
uint64_t PlayedChips::TicksOf(const kvm_pit_channel_state& channel) const {
    const uint64_t passed =
        Hostinfo_MonotonicTimeNS() - static_cast<uint64_t>(channel.count_load_time);
    // Whole seconds and the rest are converted apart, as `passed` * kPITHz would overflow 64 bits
    // after some 4.3 hours.
    return passed / kSecond * kPITHz + passed % kSecond * kPITHz / kSecond;
}

uint32_t PlayedChips::CountOf(const kvm_pit_channel_state& channel) const {
    const uint64_t ticks = TicksOf(channel);
    // A channel without a count has 0 here, by which the remainders below can't be taken. After 30
    // ticks of 100, mode 3 is at 40, as it goes down by two, and mode 2 at 70.
    const uint64_t count = std::max(channel.count, 1u);
    return static_cast<uint32_t>(channel.mode == 0   ? count - ticks
                                 : channel.mode == 3 ? count - 2 * ticks % count
                                                     : count - ticks % count);
}

void PlayedChips::CommandPIT(uint8_t value) {
    const uint32_t number = value >> 6;
    const uint8_t access = value >> 4 & 3;
    if (number == 3) {
        return;
    }
    kvm_pit_channel_state& channel = pit.channels[number];
    if (access == 0) {
        channel.latched_count = static_cast<uint16_t>(CountOf(channel));
        channel.count_latched = 1;
        return;
    }
    const auto mode = static_cast<uint8_t>(value >> 1 & 7);
    // Clears the count, latch and byte states. The gate belongs to port 0x61 and stays. Channel 0
    // then doesn't tick until WritePIT has a full count.
    channel = {.rw_mode = access, .mode = mode, .gate = channel.gate};
    tickDue_ = number == 0 ? 0 : tickDue_;
}

// Both bytes, the low one first, unless only one is wanted.
void PlayedChips::WritePIT(uint32_t number, uint8_t value) {
    enum { LOW = 1, HIGH, BOTH };
    kvm_pit_channel_state& channel = pit.channels[number];
    if (channel.rw_mode == BOTH && channel.write_state == 0) {
        channel.write_latch = value;
        channel.write_state = 1;
        return;
    }
    // With the high byte alone, the latch is still 0 from CommandPIT. For both bytes, 0x9C and
    // then 0x2E make 0x2E9C = 11932, about 10 ms.
    const uint32_t count = channel.rw_mode == LOW ? value : value << 8 | channel.write_latch;
    channel.write_state = 0;
    channel.count = count == 0 ? 0x10000 : count;
    channel.count_load_time = static_cast<int64_t>(Hostinfo_MonotonicTimeNS());
    if (number == 0) {
        StartTicks();
    }
}

uint8_t PlayedChips::ReadPIT(uint32_t number) {
    enum { LOW = 1, HIGH, BOTH };
    kvm_pit_channel_state& channel = pit.channels[number];
    const uint32_t count = channel.count_latched != 0 ? channel.latched_count : CountOf(channel);
    const bool isHigh = channel.rw_mode == HIGH || channel.read_state != 0;
    channel.read_state = channel.rw_mode == BOTH && !isHigh;
    // The latch holds until its last byte is read: for both bytes the first read sets `read_state`
    // and keeps it, the second clears both.
    channel.count_latched = channel.count_latched != 0 && channel.read_state != 0;
    return static_cast<uint8_t>(isHigh ? count >> 8 : count);
}

void PlayedChips::StartTicks() {
    tickDue_ = Hostinfo_MonotonicTimeNS() + pit.channels[0].count * kSecond / kPITHz;
    // No tick of the new count is outstanding, and Advance would wait for one that belonged to the
    // old.
    tickServed_ = true;
}

void PlayedChips::SetPIT(const kvm_pit_state2& state) {
    pit = state;
    // The first tick comes a full period from now, however far the given state had counted.
    if (pit.channels[0].count != 0) {
        StartTicks();
    }
}

// ---- All together ------------------------------------------------------------------------------

PlayedChips::PlayedChips() {
    for (auto& entry : ioapic.redirtbl) {
        entry.fields.mask = 1;
    }
}

// A tick that comes before the last one has been served waits for that.
uint64_t PlayedChips::Advance(uint64_t now) {
    uint64_t next = UINT64_MAX;
    if (tickDue_ != 0 && tickServed_) {
        if (now >= tickDue_) {
            const kvm_pit_channel_state& channel = pit.channels[0];
            // Counts on from when the tick was due, not from now, so that delays don't add up.
            // Mode 0 fires once.
            tickDue_ = channel.mode == 0 ? 0 : tickDue_ + channel.count * kSecond / kPITHz;
            tickServed_ = false;
            // A short pulse is enough for edge inputs, which keep the request after the line has
            // fallen.
            SetLine(0, true);
            SetLine(0, false);
        } else {
            next = tickDue_;
        }
    }
    for (PlayedLapic* const lapic : lapics) {
        if (lapic->timerDue != 0 && now >= lapic->timerDue) {
            const uint32_t timer = lapic->At(TIMER);
            lapic->timerDue = (timer & kPeriodic) != 0 ? lapic->timerDue + lapic->Period() : 0;
            // A masked timer runs on, but doesn't interrupt.
            if ((timer & kMasked) == 0) {
                lapic->Accept(FIXED, static_cast<uint8_t>(timer), false);
            }
        }
        next = lapic->timerDue != 0 ? std::min(next, lapic->timerDue) : next;
    }
    return next;
}

void PlayedChips::SetRoutes(const kvm_irq_routing& table) {
    routes_.assign(table.entries, table.entries + table.nr);
}

void PlayedChips::SetLine(uint32_t line, bool on) {
    for (const kvm_irq_routing_entry& route : routes_) {
        if (route.gsi != line || route.type != KVM_IRQ_ROUTING_IRQCHIP) {
            continue;
        }
        const uint32_t pin = route.u.irqchip.pin;
        if (route.u.irqchip.irqchip == KVM_IRQCHIP_IOAPIC) {
            SetPin(pin, on);
        } else {
            // KVM numbers the 8259s 0 and 1, so pin 4 of the second becomes input 12. A line can
            // have several routes and reaches each chip named there.
            SetPICInput(pin + 8 * route.u.irqchip.irqchip, on);
        }
    }
}

// Changes nothing, unlike Acknowledge, so it can be asked at any time.
bool PlayedChips::HasInterrupt(PlayedLapic* lapic) {
    return (lapic->TakesPICs() && FindPICInterrupt(pics[0]) >= 0) || lapic->FindInterrupt() >= 0;
}

std::optional<uint8_t> PlayedChips::Acknowledge(PlayedLapic* lapic) {
    // The 8259s go before the APIC's own interrupts.
    if (const int input = lapic->TakesPICs() ? FindPICInterrupt(pics[0]) : -1; input >= 0) {
        const int second = input == kCascade ? FindPICInterrupt(pics[1]) : -1;
        const uint8_t vector = AcknowledgePIC(&pics[0], input);
        // An interrupt of the second chip is put in service in both, so the guest has to end it in
        // both. The vector is that of the second.
        return second < 0 ? vector : AcknowledgePIC(&pics[1], second);
    }
    const int vector = lapic->FindInterrupt();
    if (vector < 0) {
        return {};
    }
    // From here until the guest writes END_OF_INTERRUPT, the vector holds back others of its
    // priority and below.
    lapic->SetVector(REQUESTED, static_cast<uint8_t>(vector), false);
    lapic->SetVector(IN_SERVICE, static_cast<uint8_t>(vector), true);
    return static_cast<uint8_t>(vector);
}

bool PlayedChips::In(uint16_t port, uint32_t* value) {
    switch (port) {
        case 0x20:
        case 0xA0:
            *value =
                pics[port >> 7].read_reg_select != 0 ? pics[port >> 7].isr : pics[port >> 7].irr;
            return true;
        case 0x21:
        case 0xA1:
            *value = pics[port >> 7].imr;
            return true;
        case 0x40:
        case 0x41:
        case 0x42:
            *value = ReadPIT(port & 3);
            return true;
        case 0x61: {
            const kvm_pit_channel_state& speaker = pit.channels[2];
            // In mode 0 the output goes on when the ticks reach the count and stays on until the
            // channel is set anew, so a guest can measure time by bit 5.
            const bool isOut = speaker.mode == 0 ? TicksOf(speaker) >= speaker.count
                                                 : CountOf(speaker) > speaker.count / 2;
            *value =
                speaker.gate | (pit.flags & KVM_PIT_FLAGS_SPEAKER_DATA_ON) | uint32_t{isOut} << 5;
            return true;
        }
        case 0x4D0:
        case 0x4D1:
            *value = pics[port & 1].elcr;
            return true;
        default:
            return false;
    }
}

bool PlayedChips::Out(uint16_t port, uint32_t value) {
    const auto byte = static_cast<uint8_t>(value);
    switch (port) {
        case 0x20:
        case 0x21:
        case 0xA0:
        case 0xA1:
            WritePIC(&pics[port >> 7], (port & 1) != 0, byte);
            return true;
        case 0x40:
        case 0x41:
        case 0x42:
            WritePIT(port & 3, byte);
            return true;
        case 0x43:
            CommandPIT(byte);
            return true;
        case 0x61:
            pit.channels[2].gate = byte & 1;
            pit.flags = byte & KVM_PIT_FLAGS_SPEAKER_DATA_ON;
            return true;
        case 0x4D0:
        case 0x4D1:
            pics[port & 1].elcr = byte;
            return true;
        default:
            return false;
    }
}
