// The device "Timer": the programmable interval timer, which the monitor runs.
#include <algorithm>
#include <type_traits>
#include <utility>

#include "devices/legacy/timerClient.h"
#include "devices/pit/pcSpeaker.h"
#include "devices/pit/pitShared.h"
#include "lib/config/configDB.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "vmcore/sharedArea.h"
#include "vmcore/time/timeTracker.h"
#include "vmcore/userCalls.h"

// Owns little itself: the counters and the speaker's state are in areas shared with the monitor,
// to which it keeps pointers. PowerOn fills the counters in, and Checkpoint saves and restores
// them in place.
struct PIT : Device {
    explicit PIT(const DeviceOps* deviceOps) : Device("Timer", deviceOps) {}

    PITShared* const shared = kSharedPIT.Get();
    SpeakerShared* const speaker = kSharedSpeaker.Get();
    uint32_t beepHz = 0;  // as last reported; by virtual CPU 0 alone
};

namespace {

constexpr uint32_t kLockRank = 300;

constexpr DeviceOps kDeviceOps = {
    .powerOff = Device_DefaultPowerOffWithLock,
};

// ---- The speaker -------------------------------------------------------------------------------

uint32_t GetBeepHz(const PIT& pit) {
    // The timer's input clock. The result is rounded down: a count of 1193 gives 1000 Hz.
    constexpr uint32_t kInputHz = 1'193'182;
    const PITShared::Counter& counter = pit.shared->counters[kSpeakerCounter];
    // A count of 0 stands for the largest one, 65536 in binary or 10000 in BCD, as on the real
    // chip. This also keeps the division below from dividing by zero.
    const uint32_t largestCount = counter.bcd != 0 ? 10'000 : 0x10000;
    return pit.speaker->beepOn == 0
               ? 0
               : kInputHz / (counter.input != 0 ? counter.input : largestCount);
}

// The monitor looks often. A stream that has failed is only opened again for another tone.
void PIT_UpdateSpeaker(UserCallBlock* block) {
    const bool isAudible = PcSpeaker_IsAudible();
    if (isAudible) {
        PIT* const pit = theCurrentVM->pit;
        const uint32_t hz = GetBeepHz(*pit);
        // Stores the new tone and compares it with the former one in a single step. Without the
        // comparison each look would reach PcSpeaker_Beep, which opens a stream for a tone
        // whenever there is none, so one that keeps failing would be opened again and again.
        if (hz != std::exchange(pit->beepHz, hz)) {
            PcSpeaker_Beep(hz);
        }
    }
    // Answered in either case. Before the speaker has powered on, PcSpeaker_IsAudible is false
    // too.
    block->As<SpeakerRequest>()->isAudible = isAudible;
}

// ---- Checkpoints -------------------------------------------------------------------------------

void CheckpointFlag(CheckpointState* state, const char* name, int index, uint8_t* flag) {
    // The shared flags are bytes, while the checkpoint has a bool. Any nonzero byte is saved as
    // true, and a restored flag is exactly 0 or 1.
    bool value = *flag != 0;
    Checkpoint_Bool(state, {name, index}, &value);
    *flag = value;
}

// Serves both directions, with the same items in the same order. The status, the gate and
// awaitsCount have to come before doCountdown, whose handling below relies on their restored
// values.
void CheckpointCounter(CheckpointState* state, int i, PITShared::Counter* counter) {
    Checkpoint_Uint16(state, {"counterInput", i}, &counter->input);
    Checkpoint_Uint16(state, {"counter", i}, &counter->count);
    Checkpoint_Uint8(state, {"status", i}, &counter->status);
    CheckpointFlag(state, "gate", i, &counter->gate);
    CheckpointFlag(state, "flipFlop", i, &counter->flipFlop);
    CheckpointFlag(state, "outputLatched", i, &counter->outputLatched);
    Checkpoint_Uint16(state, {"outputLatch", i}, &counter->outputLatch);
    CheckpointFlag(state, "statusLatched", i, &counter->statusLatched);
    Checkpoint_Uint8(state, {"statusLatch", i}, &counter->statusLatch);
    CheckpointFlag(state, "out", i, &counter->out);
    CheckpointFlag(state, "strobeDone", i, &counter->strobeDone);
    CheckpointFlag(state, "awaitingCount", i, &counter->awaitsCount);

    // Older versions want to see the gate here while a counter awaits its count, unless only the
    // gate starts it.
    const bool gateStarts = (counter->status >> kPITModeShift & 3) == 1;
    // The test above keeps the two low bits of the mode, so it holds for modes 1 and 5, in which
    // the gate triggers the counter. For the others, a waiting counter with an open gate is
    // written as counting even though counts may be 0.
    uint8_t counts = counter->awaitsCount != 0 && !gateStarts ? counter->gate : counter->counts;
    CheckpointFlag(state, "doCountdown", i, &counts);
    // Undoes that on the way back: doCountdown 1 with awaitsCount 1 gives counts 0, and only a
    // counter that has its count goes on. The BCD flag has no item of its own and is taken from
    // the status.
    if (Checkpoint_GetMode() != CHECKPOINT_MODE_SAVING) {
        counter->counts = counts != 0 && counter->awaitsCount == 0;
        counter->bcd = counter->status & kPITBCD;
        counter->startedAt = TimeTracker_GetApparentTime();
    }
    Checkpoint_Uint64(state, {"counterVATS", i}, &counter->startedAt);
}

int32_t Checkpoint(CheckpointState* state, void*) {
    PIT* const pit = theCurrentVM->pit;
    constexpr uint32_t kCounters = std::extent_v<decltype(PITShared::counters)>;
    uint32_t count = kCounters;
    Checkpoint_Uint32(state, "numtimers", &count);
    // The number may come from a checkpoint, so it is limited to the size of the array; a larger
    // one must not lead to writes beyond it.
    for (uint32_t i = 0; i < std::min(count, kCounters); i++) {
        CheckpointCounter(state, static_cast<int>(i), &pit->shared->counters[i]);
    }
    Checkpoint_Uint8(state, "data", &pit->speaker->data);
    CheckpointFlag(state, "beepOn", -1, &pit->speaker->beepOn);
    CheckpointFlag(state, "timer0MaskedIntrs", -1, &pit->shared->masked);
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = Checkpoint,
};

// Sets up the shared state before the device is registered, and sets the virtual machine's pointer
// before that as well, since the speaker's handler and Checkpoint find the device through it.
bool PowerOn() {
    auto* const pit = new PIT(&kDeviceOps);
    PITShared* const shared = pit->shared;
    pit->lock = MX_CreateBoundRecLock(&shared->lock, kLockRank);
    for (int i = 0; i < static_cast<int>(std::size(shared->counters)); i++) {
        const bool runs = i != kSpeakerCounter;  // whose gate is closed at first
        // Assigns the whole counter, so that fields not named here, such as the latches and the
        // BCD flag, become 0 whatever the shared memory held.
        shared->counters[i] = {.startedAt = TimeTracker_GetApparentTime(),
                               .number = i,
                               .input = 0,
                               .count = 0xFFFF,
                               .status = 0x64,
                               .gate = runs,
                               .out = 1,
                               .counts = runs};
    }
    pit->checkpointOps = &kCheckpointOps;
    theCurrentVM->pit = pit;
    Device_Register(pit);
    TimerClient_Init(&shared->client, "timer0", "timer.minProgressUsec", 0);
    shared->stopCount = static_cast<uint8_t>(ConfigDB_GetInt32(255, "timer.stopCount"));
    return true;
}

}  // namespace

USER_CALL(USERCALL_SPEAKER, UserCallVMLock::Free, PIT_UpdateSpeaker);
// There is no power-off function in this row; the device's own operations have one.
POWERON_ROW(112, "Timer", PowerOn, nullptr);
