// A guest that beeps, heard through a back-end of the test's own.
#include <gmock/gmock.h>

#include "lib/moduleTable/moduleRows.h"
#include "lib/soundlib/soundLib.h"
#include "monitor/testing/directedGuest.h"
#include "monitor/testing/wholeMachineTest.h"
#include "qev/calls/screen.h"
#include "qev/main/vm.h"

namespace {

// Null until the machine starts its stream. Atomic, as the stream may be started on another thread
// than the one that asks for the guest's next step.
std::atomic<const SoundStreamCallbacks*> openStream = nullptr;

struct Stream : SoundStream {
    explicit Stream(const SoundStreamCallbacks& given) : callbacks(given) {}
    void Start() override { openStream = &callbacks; }
    // A copy, as openStream keeps pointing at it after OpenStream's argument is gone.
    const SoundStreamCallbacks callbacks;
};
struct Backend : SoundBackend {
    std::unique_ptr<SoundStream> OpenStream(const SoundFormat&,
                                            const SoundStreamCallbacks& callbacks, void*) override {
        return std::make_unique<Stream>(callbacks);
    }
};

}  // namespace

std::unique_ptr<SoundBackend> SoundLib_CreateBackend(SoundDirection) {
    return std::make_unique<Backend>();
}
unsigned SWBWindow_GetCount() { return 1; }

namespace {

// The periods in a tenth of a second.
int CountPeriods() {
    // A tenth of a second at 44,100 samples per second, on one channel.
    std::vector<int16_t> samples(4410);
    openStream.load()->fill(nullptr, samples);
    int periods = 0;
    for (size_t i = 1; i < samples.size(); i++) {
        // Counts the steps from zero or above to below it, one in each period. Silence has none,
        // whatever constant level it holds.
        periods += samples[i - 1] >= 0 && samples[i] < 0;
    }
    return periods;
}

class Beeper : public Director {
  public:
    DirectedStep Next(int) override {
        if (next_ < std::size(kWrites)) {
            // 1,193 is 0x4A9, so the timer gets 0xA9 and then 4, in the order that the control
            // byte before them announces. The speaker is turned on last.
            const auto& [port, value] = kWrites[next_++];
            return {DIRECTED_OUT, port, value};
        }
        const int periods = openStream == nullptr ? 0 : CountPeriods();
        // 1,000 Hz make 100 periods in a tenth of a second; one more or less depends on where the
        // samples begin. Until the tone is right, the guest is given nothing to do and the next
        // call listens again.
        if (waitsFor_ == TONE && periods >= 99 && periods <= 101) {
            waitsFor_ = SILENCE;
            return {DIRECTED_OUT, 0x61, 0};
        }
        // Silence counts only after the tone was heard, so a speaker that has yet to start doesn't
        // pass.
        if (waitsFor_ == SILENCE && periods == 0) {
            waitsFor_ = NOTHING;
            Log("Speaker: a tone and silence\n");
            theCurrentVM->runState = VM_POWER_OFF_REQUESTED;
            QEV_WakeMainLoop();
        }
        return {DIRECTED_NOTHING};
    }

  private:
    // 1,193 counts of the timer are 1,000 Hz.
    static constexpr std::pair<uint16_t, uint8_t> kWrites[] = {
        {0x43, 0xB6}, {0x42, 1193 & 0xFF}, {0x42, 1193 >> 8}, {0x61, 3}};
    size_t next_ = 0;
    enum { TONE, SILENCE, NOTHING } waitsFor_ = TONE;
};

bool AddDirector() {
    static Beeper director;
    DirectedGuest_Attach(&director);
    alarm(600);
    return true;
}

class Speaker : public WholeMachineTest {};

TEST_P(Speaker, SoundsAsTheGuestProgramsIt) {
    RunFirmware(DirectedGuest_GetROM(), 1);
    EXPECT_THAT(LinesWith("Speaker: "), testing::ElementsAre("a tone and silence"));
}
INSTANTIATE_TEST_SUITE_P(, Speaker, testing::Bool(), WholeMachineTest::NameOf);

}  // namespace

POWERON_ROW(122, "GuestAppMonitor", AddDirector, nullptr);
