/*
 * Plays the speaker's tones into buffers and examines the samples, with the sound library and the
 * clock replaced. A tone enters through the user call that the timer device handles, or directly
 * through PcSpeaker_Beep. Play then moves the clock on and calls the fill callback of the open
 * stream, as a sound library would. The pointer to the open stream's callbacks is null once that
 * stream is destroyed, which is how tests see it close. Closing is deferred to a poll callback, so
 * RunTimers has to come before that check.
 */
#include "devices/pit/pcSpeaker.h"

#include "devices/pit/pitShared.h"
#include "lib/soundlib/soundLib.h"
#include "qev/calls/screen.h"
#include "qev/main/host/ptsc.h"
#include "vmcore/testing/fakeGuest.h"
#include "vmcore/time/timeTracker.h"

namespace {

// Isn't reset between tests, so they measure from its current value.
uint64_t now;
int opened = 0;
const SoundStreamCallbacks* openStream;

struct Stream : SoundStream {
    explicit Stream(const SoundStreamCallbacks& given) : callbacks(given) {}
    ~Stream() override { openStream = nullptr; }
    void Start() override { openStream = &callbacks; }
    // A copy, because PcSpeaker_Beep passes a temporary that is gone when OpenStream returns.
    const SoundStreamCallbacks callbacks;
};
struct Backend : SoundBackend {
    std::unique_ptr<SoundStream> OpenStream(const SoundFormat&,
                                            const SoundStreamCallbacks& callbacks, void*) override {
        opened++;
        return std::make_unique<Stream>(callbacks);
    }
};

}  // namespace

std::unique_ptr<SoundBackend> SoundLib_CreateBackend(SoundDirection) {
    return std::make_unique<Backend>();
}
// With no window, PcSpeaker_Beep would turn each tone into silence.
unsigned SWBWindow_GetCount() { return 1; }
uint64_t PTSC_Get() { return now; }  // counts frames
uint64_t TimeTracker_GetApparentTime() { return 0; }
void TimeTracker_InitClient(TimeTrackerClient*, const char*, int64_t, uint64_t) {}

namespace {

class Speaker : public fakeGuest::Guest {
  protected:
    void SetUp() override {
        Guest::SetUp();
        ASSERT_TRUE(PowerOnModule("Timer"));
        ASSERT_TRUE(PowerOnModule("PcSpeaker"));
    }
    void TearDown() override {
        PowerOffModule("PcSpeaker");
        Guest::TearDown();
    }
    // The frames up to this time.
    static std::vector<int16_t> Play(uint64_t from, size_t frames) {
        std::vector<int16_t> samples(frames);
        // Fill takes the current time as the end of its buffer, so the clock has to move first. A
        // tick is then one frame.
        now = from + frames;
        openStream->fill(nullptr, samples);
        return samples;
    }
};

TEST_F(Speaker, SoundsTheTimersFrequency) {
    // The input of 1193182 Hz is divided by the count: 1193 gives 1000. A count of 0 means 65536,
    // or 10000 in BCD, hence 18 and 119. A count of 50 gives 23863 Hz, above half the sampling
    // rate of 44100, and is silent.
    const struct {
        uint16_t count;
        uint8_t bcd;
        int hz;
    } kCases[] = {{1193, 0, 1000}, {0, 0, 18}, {0, 1, 119}, {50, 0, 0}};
    for (const auto& c : kCases) {
        PITShared::Counter& counter = kSharedPIT.Get()->counters[kSpeakerCounter];
        counter.input = c.count;
        counter.bcd = c.bcd;
        kSharedSpeaker.Get()->beepOn = 1;
        UserCall_GetEntry(USERCALL_SPEAKER)->handler(&block_);
        const std::vector<int16_t> second = Play(now, 44100);
        int periods = 0;
        for (size_t i = 1; i < second.size(); i++) {
            periods += second[i - 1] >= 0 && second[i] < 0;
        }
        EXPECT_NEAR(periods, c.hz, 1);
        // The default volume of 25 percent, at 163 for each percent, allows a peak of 4075.
        EXPECT_LE(std::ranges::max(second), 25 * 163);
    }
}

TEST_F(Speaker, OpensAFailedStreamAgainForTheNextTone) {
    const auto look = [&](uint16_t count) {
        kSharedPIT.Get()->counters[kSpeakerCounter].input = count;
        kSharedSpeaker.Get()->beepOn = 1;
        UserCall_GetEntry(USERCALL_SPEAKER)->handler(&block_);
    };
    opened = 0;
    look(1000);
    openStream->error(nullptr);
    RunTimers();
    // The same count gives the same tone, which the timer device doesn't report twice, so the
    // closed stream stays closed.
    look(1000);
    EXPECT_EQ(opened, 1);
    look(2000);
    EXPECT_EQ(opened, 2);
}

TEST_F(Speaker, EndsAtAZeroCrossingAndClosesLater) {
    const uint64_t start = now;
    PcSpeaker_Beep(100);  // 441 frames a period
    now += 300;
    // The list holds 100 changes. Once it is full, a new one replaces the last, so the final 0 is
    // kept and the tone does end.
    for (uint32_t i = 0; i < 200; i++) {  // more changes than are kept
        PcSpeaker_Beep(100 + i % 2);
    }
    PcSpeaker_Beep(100);
    PcSpeaker_Beep(0);
    const std::vector<int16_t> samples = Play(start, 1000);
    // The tone is switched off at frame 300, in the negative half of its period, and goes on to
    // the crossing near frame 441.
    EXPECT_LT(samples[435], 0);
    EXPECT_THAT(std::span(samples).subspan(441), testing::Each(0));
    // The fill above began with changes to play and doesn't count as silent. Of the 997 that
    // follow, about ten seconds, only the last schedules the closing, so no timer may run before
    // it.
    for (int fills = 0; fills < 997; fills++) {
        ASSERT_THAT(RunTimers(), testing::IsEmpty());
        Play(now, 442);
    }
    RunTimers();
    EXPECT_EQ(openStream, nullptr);

    PcSpeaker_Beep(440);
    openStream->error(nullptr);
    RunTimers();
    EXPECT_EQ(openStream, nullptr);
}

}  // namespace
