/*
 * Emulates the pair of 8259s on two of KVM's records. Port accesses and changes of input lines
 * alter a record, FindRequest works out from it which input may interrupt, and Accept moves that
 * input from requested to in service, for an acknowledgement and a poll alike. The second chip
 * hangs on input 2 of the first, so UpdateCascade has to run after each change that may affect the
 * second chip's request or the first chip's irr. There is no lock here: the caller holds one.
 */
#include "vmmon/soft/chips/pic.h"

#include <optional>
#include <utility>

namespace soft {
namespace {

constexpr uint16_t kCommandPorts[] = {0x20, 0xA0};  // the data port follows
constexpr uint16_t kTriggerPort = 0x4D0;  // and the next: a bit for each level-triggered input
constexpr uint8_t kMayBeLevel[] = {0xF8, 0xDE};

constexpr unsigned kInputs = 8;
constexpr unsigned kCascade = 2;
constexpr unsigned kSpurious = 7;

constexpr uint8_t kICW1 = 0x10;
constexpr uint8_t kICW1NeedsICW4 = 0x01;
constexpr uint8_t kICW2Base = 0xF8;
constexpr uint8_t kICW4AutoEOI = 0x02;
constexpr uint8_t kICW4SpecialNested = 0x10;
constexpr uint8_t kOCW2EOI = 0x20;
constexpr uint8_t kOCW2Specific = 0x40;
constexpr uint8_t kOCW2Rotate = 0x80;
constexpr uint8_t kOCW3 = 0x08;
constexpr uint8_t kOCW3ReadISR = 0x01;
constexpr uint8_t kOCW3SetsRead = 0x02;
constexpr uint8_t kOCW3Poll = 0x04;
constexpr uint8_t kOCW3SpecialMask = 0x20;
constexpr uint8_t kOCW3SetsSpecialMask = 0x40;
constexpr uint8_t kPolledRequest = 0x80;
enum InitState : uint8_t { kReady, kAwaitsICW2, kAwaitsICW3, kAwaitsICW4 };

void SetBit(uint8_t* bits, unsigned input, bool on) {
    *bits = static_cast<uint8_t>((*bits & ~(1u << input)) | unsigned{on} << input);
}
bool HasBit(unsigned bits, unsigned input) { return (bits >> input & 1) != 0; }

// Priorities fall from the input "priority_add" on.
std::optional<unsigned> MostUrgent(const kvm_pic_state& pic, unsigned inputs) {
    // With priority_add at 3, the order is 3, 4, 5, 6, 7, 0, 1, 2.
    for (unsigned rank = 0; rank < kInputs; rank++) {
        if (const unsigned input = (rank + pic.priority_add) % kInputs; HasBit(inputs, input)) {
            return input;
        }
    }
    return {};
}

// In the special mask mode, a masked input that is in service holds back nothing.
unsigned InService(const kvm_pic_state& pic) {
    return pic.isr & ~(pic.special_mask != 0 ? pic.imr : 0u);
}

// In the special fully nested mode, the second chip may interrupt its own service.
std::optional<unsigned> FindRequest(const kvm_pic_state& pic, bool isFirst) {
    // Requests and inputs in service compete together. If input 3 is in service, a request from 5
    // loses to it and nothing is found, while one from 1 wins and interrupts. An input that is
    // itself in service is held back too, unless it nests.
    const unsigned requests = pic.irr & ~unsigned{pic.imr};
    const std::optional<unsigned> input = MostUrgent(pic, requests | InService(pic));
    const bool nests = isFirst && input == kCascade && pic.special_fully_nested_mode != 0;
    return input && HasBit(requests, *input) && (nests || !HasBit(InService(pic), *input))
               ? input
               : std::nullopt;
}

// After input 3, priority_add is 4: 4 comes first and 3 last.
void MakeLeastUrgent(kvm_pic_state* pic, unsigned input) {
    pic->priority_add = (input + 1) % kInputs;
}

void Accept(kvm_pic_state* pic, unsigned input) {
    // An edge is used up by being accepted. A level-triggered request stays for as long as its
    // line is on.
    if (!HasBit(pic->elcr, input)) {
        SetBit(&pic->irr, input, false);
    }
    // With automatic EOI the input never enters service, so it holds back nothing and the rotation
    // happens at once.
    if (pic->auto_eoi == 0) {
        SetBit(&pic->isr, input, true);
    } else if (pic->rotate_on_auto_eoi != 0) {
        MakeLeastUrgent(pic, input);
    }
}

void WriteOCW2(kvm_pic_state* pic, uint8_t value) {
    const bool rotates = (value & kOCW2Rotate) != 0;
    // Without either bit, the command only switches rotation for automatic EOI: 0x80 on, 0x00 off.
    if ((value & (kOCW2EOI | kOCW2Specific)) == 0) {
        pic->rotate_on_auto_eoi = rotates;
        return;
    }
    // 0x20 ends the most urgent input in service, 0x63 ends input 3, and 0xC2 makes input 2 the
    // least urgent without ending anything. With nothing in service, 0x20 has no effect.
    const std::optional<unsigned> input =
        (value & kOCW2Specific) != 0 ? value % kInputs : MostUrgent(*pic, InService(*pic));
    if (input && (value & kOCW2EOI) != 0) {
        SetBit(&pic->isr, *input, false);
    }
    if (input && rotates) {
        MakeLeastUrgent(pic, *input);
    }
}

void WriteCommand(kvm_pic_state* pic, uint8_t value) {
    // Initialization starts over: mask, service, priorities and modes are cleared, and remembered
    // edges are lost. Level-triggered inputs whose lines are on keep their requests, and the
    // vector base stays until ICW2 comes.
    if ((value & kICW1) != 0) {
        *pic = {.last_irr = pic->last_irr,
                .irr = static_cast<uint8_t>(pic->last_irr & pic->elcr),
                .irq_base = pic->irq_base,
                .init_state = kAwaitsICW2,
                .init4 = (value & kICW1NeedsICW4) != 0,
                .elcr = pic->elcr,
                .elcr_mask = pic->elcr_mask};
    } else if ((value & kOCW3) != 0) {
        pic->poll = (value & kOCW3Poll) != 0;
        // The read selection and the special mask each change only if their own "sets" bit is
        // there, so 0x0B selects the ISR and leaves the special mask alone.
        if ((value & kOCW3SetsRead) != 0) {
            pic->read_reg_select = (value & kOCW3ReadISR) != 0;
        }
        if ((value & kOCW3SetsSpecialMask) != 0) {
            pic->special_mask = (value & kOCW3SpecialMask) != 0;
        }
    } else {
        WriteOCW2(pic, value);
    }
}

void WriteData(kvm_pic_state* pic, uint8_t value) {
    switch (pic->init_state) {
        case kReady:
            pic->imr = value;
            break;
        case kAwaitsICW2:
            // The low three bits are left for the input's number, which Acknowledge adds.
            pic->irq_base = value & kICW2Base;
            pic->init_state = kAwaitsICW3;
            break;
        case kAwaitsICW3:  // the wiring is fixed
            // Without ICW4, its modes stay off, as ICW1 has cleared them.
            pic->init_state = pic->init4 != 0 ? kAwaitsICW4 : kReady;
            break;
        default:
            pic->auto_eoi = (value & kICW4AutoEOI) != 0;
            pic->special_fully_nested_mode = (value & kICW4SpecialNested) != 0;
            pic->init_state = kReady;
    }
}

bool IsTriggerPort(uint16_t port) { return (port & ~1) == kTriggerPort; }
// Ports of neither chip yield 0 as well; HasPort relies on that and then compares with the first
// chip's ports.
unsigned ChipOf(uint16_t port) {
    return IsTriggerPort(port) ? port % 2 : (port & ~1) == kCommandPorts[1];
}

}  // namespace

PICs::PICs() {
    Load(0, {});
    Load(1, {});
}

bool PICs::HasPort(uint16_t port) {
    return IsTriggerPort(port) || (port & ~1) == kCommandPorts[ChipOf(port)];
}

void PICs::UpdateCascade() {
    // The cascade follows the second chip's request both ways, with no edge needed, so a request
    // that is withdrawn or masked there also disappears here.
    SetBit(&chips_[0].irr, kCascade, FindRequest(chips_[1], false).has_value());
}

uint8_t PICs::In(uint16_t port) {
    kvm_pic_state& pic = chips_[ChipOf(port)];
    if (IsTriggerPort(port)) {
        return pic.elcr;
    }
    // A poll command lasts for one read, whether or not that read finds a request.
    if (std::exchange(pic.poll, 0) == 0) {
        return port % 2 != 0 ? pic.imr : pic.read_reg_select != 0 ? pic.isr : pic.irr;
    }
    const std::optional<unsigned> input = FindRequest(pic, ChipOf(port) == 0);
    if (!input) {
        return kSpurious;
    }
    Accept(&pic, *input);
    UpdateCascade();
    // Input 3 reads as 0x83. The top bit tells a request from the bare 7 that is returned above
    // when there is none.
    return static_cast<uint8_t>(kPolledRequest | *input);
}

void PICs::Out(uint16_t port, uint8_t value) {
    kvm_pic_state& pic = chips_[ChipOf(port)];
    if (IsTriggerPort(port)) {
        pic.elcr = value & pic.elcr_mask;
        // Inputs that are now level-triggered take their request from the line's present level;
        // the others keep what they had.
        pic.irr = static_cast<uint8_t>((pic.irr & ~pic.elcr) | (pic.last_irr & pic.elcr));
    } else if (port % 2 != 0) {
        WriteData(&pic, value);
    } else {
        WriteCommand(&pic, value);
    }
    UpdateCascade();
}

// An edge is remembered even when the line has fallen again.
void PICs::SetInput(unsigned chip, unsigned input, bool on) {
    kvm_pic_state& pic = chips_[chip];
    // A level-triggered request follows its line up and down. Otherwise only a rise sets it, and
    // last_irr is what shows a rise.
    if (HasBit(pic.elcr, input) || (on && !HasBit(pic.last_irr, input))) {
        SetBit(&pic.irr, input, on);
    }
    SetBit(&pic.last_irr, input, on);
    UpdateCascade();
}

bool PICs::HasRequest() const { return FindRequest(chips_[0], true).has_value(); }

uint8_t PICs::Acknowledge() {
    kvm_pic_state* pic = &chips_[0];
    std::optional<unsigned> input = FindRequest(*pic, true);
    // An input of the second chip enters service on both chips, so the guest has to end it on
    // both. With that chip's base at 0x38, its input 4 gives vector 0x3C.
    if (input == kCascade) {
        Accept(pic, kCascade);
        pic = &chips_[1];
        input = FindRequest(*pic, false);
    }
    if (input) {
        Accept(pic, *input);
    }
    UpdateCascade();
    // If the request has gone, the chip that was asked last answers with its input 7, and nothing
    // enters service for it.
    return static_cast<uint8_t>(pic->irq_base + input.value_or(kSpurious));
}

void PICs::Load(unsigned chip, const kvm_pic_state& state) {
    chips_[chip] = state;
    // Which inputs may be level-triggered is fixed for each chip, whatever the loaded record says.
    chips_[chip].elcr_mask = kMayBeLevel[chip];
    UpdateCascade();
}

}  // namespace soft
