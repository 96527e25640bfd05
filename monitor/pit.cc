// The state of KVM's interval timer in that of the device (devices/pit/pitShared.h). What the
// device has besides follows from its counts and from the time at which they began.
#include "devices/pit/pitShared.h"

#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "monitor/vcpu.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTrackerShared.h"

namespace {

// Of KVM's "rw_mode", and of the two states that say which byte the next access is for. With both
// bytes, KVM counts on from the third.
constexpr uint8_t kHighByte = 2;
constexpr uint8_t kBothBytes = 3;
constexpr uint8_t kSecondOfBoth = 4;
constexpr uint8_t kNeverProgrammed = 0xFF;  // KVM's mode until the guest sets one
constexpr uint8_t kModes = 7;               // which no guest can set: 6 and 7 are 2 and 3

constexpr int64_t kNsPerSecond = 1'000'000'000;

// The present values of both clocks.
struct Now {
    // One set serves a whole save or load, so that the channels are converted against the same
    // moment and keep their distances in time.
    int64_t hostNs = static_cast<int64_t>(Hostinfo_MonotonicTimeNS());
    uint64_t apparentHz = *kSharedApparentHz.Get();
    uint64_t apparentTime =
        __atomic_load_n(&kSharedTimeTracker.Get()->apparentTime, __ATOMIC_RELAXED);
};

// KVM has separate states for reading and writing where the device has a single flip-flop, so they
// are folded into that here. `awaitsCount` and `outputLatched` let StateOf tell them apart again.
void Save(const kvm_pit_channel_state& state, const Now& now, PITShared::Counter* counter) {
    const bool halfWritten = state.write_state == kSecondOfBoth;
    // KVM turns a latch of both bytes from 3 to 2 once the low one has been read, so 2 means here
    // that the high byte is still to come.
    const bool halfRead = state.rw_mode == kBothBytes && state.count_latched == kHighByte;
    // The old count goes on until the new one is complete.
    counter->count = static_cast<uint16_t>(state.count);
    counter->input = halfWritten ? state.write_latch : counter->count;
    counter->awaitsCount = halfWritten;
    // The mask turns KVM's 0xFF for an unprogrammed channel into 7, by which StateOf knows it
    // again.
    counter->status = static_cast<uint8_t>(state.rw_mode << kPITAccessShift |
                                           (state.mode & kModes) << kPITModeShift |
                                           (state.bcd != 0 ? kPITBCD : 0));
    counter->bcd = state.bcd != 0;
    counter->gate = state.gate != 0;
    counter->counts = counter->gate;
    counter->out = 1;
    counter->strobeDone = 0;
    counter->outputLatched = state.count_latched != 0;
    counter->outputLatch = state.latched_count;
    counter->statusLatched = state.status_latched != 0;
    counter->statusLatch = state.status;
    counter->flipFlop = halfWritten || halfRead || state.read_state == kSecondOfBoth;
    const int64_t elapsedNs = now.hostNs - state.count_load_time;
    // The product needs 128 bits: 10 s at 3 GHz make 10^10 * 3 * 10^9 = 3 * 10^19, more than 64
    // bits hold. The subtraction may wrap below zero; StateOf subtracts in the same width and gets
    // the span back.
    counter->startedAt = now.apparentTime -
                         static_cast<uint64_t>(static_cast<__int128>(elapsedNs) *
                                               static_cast<int64_t>(now.apparentHz) / kNsPerSecond);
}

kvm_pit_channel_state StateOf(const PITShared::Counter& counter, const Now& now) {
    constexpr uint32_t kLargestCount = 0x10000;
    // While a count is half written, `input` has just its low byte, so the one that still runs
    // comes from `count`.
    const uint16_t count = counter.awaitsCount != 0 ? counter.count : counter.input;
    const auto access = static_cast<uint8_t>(counter.status >> kPITAccessShift & 3);
    const auto mode = static_cast<uint8_t>(counter.status >> kPITModeShift & kModes);
    const bool half = counter.flipFlop != 0 && access == kBothBytes;
    // A set flip-flop stands for a half-done write if a count is awaited, and for a half-done read
    // if not.
    const bool halfWritten = half && counter.awaitsCount != 0;
    const bool latched = counter.outputLatched != 0;
    kvm_pit_channel_state state = {};
    // The largest count doesn't fit in the device's 16 bits and is 0 there, as it is when the
    // guest writes it.
    state.count = count == 0 ? kLargestCount : count;
    state.latched_count = counter.outputLatch;
    // With both bytes wanted, a latched count is 3 while untouched and 2 once its low byte is
    // gone. A half-done read without a latch goes into `read_state` instead, as 4.
    state.count_latched = !latched ? 0 : half && !halfWritten ? kHighByte : access;
    state.status_latched = counter.statusLatched;
    state.status = counter.statusLatch;
    state.read_state = half && !halfWritten && !latched ? kSecondOfBoth : access;
    state.write_state = halfWritten ? kSecondOfBoth : access;
    state.write_latch = halfWritten ? static_cast<uint8_t>(counter.input) : 0;
    state.rw_mode = access;
    state.mode = mode == kModes ? kNeverProgrammed : mode;
    state.bcd = (counter.status & kPITBCD) != 0;
    state.gate = counter.gate;
    const auto elapsed = static_cast<int64_t>(now.apparentTime - counter.startedAt);
    // The reverse of Save: 6,000,000 elapsed at 3 GHz put the start 2 ms before now. `apparentHz`
    // must not be zero here.
    state.count_load_time =
        now.hostNs - static_cast<int64_t>(static_cast<__int128>(elapsed) * kNsPerSecond /
                                          static_cast<int64_t>(now.apparentHz));
    return state;
}

}  // namespace

void MonitorPIT_Save(MonitorVCPU* vcpu) {
    kvm_pit_state2 state = {};
    MonitorAsk(vcpu, vcpu->guest->vm, KVM_GET_PIT2, &state, "KVM_GET_PIT2");
    auto* const pit = kSharedPIT.Get();
    const Now now;
    for (size_t i = 0; i < std::size(state.channels); i++) {
        Save(state.channels[i], now, &pit->counters[i]);
    }
    pit->masked = (state.flags & KVM_PIT_FLAGS_HPET_LEGACY) != 0;
    // The speaker sounds while its counter's gate and the data bit are both on. Both bits are kept
    // besides, since the guest can set one without the other.
    const bool gate = state.channels[kSpeakerCounter].gate != 0;
    const bool on = (state.flags & KVM_PIT_FLAGS_SPEAKER_DATA_ON) != 0;
    *kSharedSpeaker.Get() = {
        .data = static_cast<uint8_t>((gate ? kSpeakerGate : 0) | (on ? kSpeakerOn : 0)),
        .beepOn = gate && on};
}

// Counter 0 begins a new period.
void MonitorPIT_Load(MonitorVCPU* vcpu) {
    const auto& pit = *kSharedPIT.Get();
    const auto& speaker = *kSharedSpeaker.Get();
    kvm_pit_state2 state = {};
    const Now now;
    for (size_t i = 0; i < std::size(state.channels); i++) {
        state.channels[i] = StateOf(pit.counters[i], now);
    }
    // The speaker's gate isn't taken from `speaker.data`: it goes in with that of its counter,
    // through StateOf.
    state.flags = (pit.masked != 0 ? KVM_PIT_FLAGS_HPET_LEGACY : 0) |
                  ((speaker.data & kSpeakerOn) != 0 ? KVM_PIT_FLAGS_SPEAKER_DATA_ON : 0);
    MonitorAsk(vcpu, vcpu->guest->vm, KVM_SET_PIT2, &state, "KVM_SET_PIT2");
}

// KVM takes the state as a whole, so it is read first and goes back with one flag flipped and the
// channels as they were.
void MonitorPIT_SetHPETLegacy(const MonitorVCPU* vcpu, bool on) {
    kvm_pit_state2 state = {};
    VERIFY(vcpu->guest->vm.Request(KVM_GET_PIT2, &state) == 0);
    if (on != ((state.flags & KVM_PIT_FLAGS_HPET_LEGACY) != 0)) {  // setting begins a new period
        state.flags ^= KVM_PIT_FLAGS_HPET_LEGACY;
        VERIFY(vcpu->guest->vm.Request(KVM_SET_PIT2, &state) == 0);
    }
}
