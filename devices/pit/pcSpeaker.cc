// Guests play tunes, and even samples, by switching the speaker quickly. Each change is therefore
// noted with its time, and takes effect at the matching place of the next buffer. The stream is
// open from the first beep until some ten seconds after the last one.
#include "devices/pit/pcSpeaker.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/soundlib/soundLib.h"
#include "qev/calls/screen.h"
#include "qev/main/host/ptsc.h"

namespace {

constexpr uint32_t kRate = 44100;  // also the steps of the phase in a period
constexpr uint32_t kHalfPeriod = kRate / 2;
constexpr uint32_t kQuarterPeriod = kRate / 4;
constexpr SoundFormat kFormat = {.framesPerSecond = kRate, .channels = 1, .framesPerCallback = 442};
constexpr uint32_t kSilentFillsBeforeClose = 997;
constexpr uint64_t kLeadMs = 5;  // silence before a stream's first beep
constexpr uint32_t kLockRank = 1106;

// ---- The waveform ------------------------------------------------------------------------------

// A sine that is blended, at low frequencies, with a shape that is nearly square, as the real
// speaker's. At high ones its overtones would be beyond the sampling rate.
class Synthesizer {
  public:
    explicit Synthesizer(int amplitude) {
        constexpr double kSquareness = 0.4;
        for (uint32_t i = 0; i < kQuarterPeriod; i++) {
            const double sine = std::sin(i * std::numbers::pi / kHalfPeriod);
            sine_[i] = static_cast<int16_t>(amplitude * sine);
            shape_[i] = static_cast<int16_t>(amplitude * std::pow(sine, kSquareness) - sine_[i]);
        }
    }

    void Restart() { phase_ = hz_ = lastHz_ = 0; }
    void SetFrequency(uint32_t hz) {
        hz_ = hz;
        lastHz_ = hz != 0 ? hz : lastHz_;
    }
    bool IsSilent() const { return hz_ == 0 && phase_ == 0; }

    // A tone that has ended goes on to its next zero crossing, which spares the listener a click.
    int16_t NextSample() {
        if (IsSilent()) {
            return 0;
        }
        const uint32_t before = std::exchange(phase_, (phase_ + lastHz_) % kRate);
        if (hz_ == 0 && (before > kHalfPeriod) != (phase_ > kHalfPeriod)) {
            phase_ = 0;
            return 0;
        }
        constexpr int kBlendShift = 11;
        constexpr int kLastBlendedHz = 2304;
        const uint32_t inHalf = phase_ % kHalfPeriod;
        const uint32_t i = inHalf < kQuarterPeriod ? inHalf : kHalfPeriod - 1 - inHalf;
        const int blend =
            std::clamp(kLastBlendedHz - static_cast<int>(lastHz_), 0, 1 << kBlendShift);
        const int sample = (blend * shape_[i] >> kBlendShift) + sine_[i];
        return static_cast<int16_t>(phase_ < kHalfPeriod ? sample : -sample);
    }

  private:
    std::array<int16_t, kQuarterPeriod> sine_;
    std::array<int16_t, kQuarterPeriod> shape_;  // less the sine
    uint32_t phase_ = 0;
    uint32_t hz_ = 0;
    uint32_t lastHz_ = 0;  // other than 0
};

// ---- The stream --------------------------------------------------------------------------------

struct Change {
    uint64_t time;  // of the pseudo-TSC
    uint32_t hz;
};

struct Speaker {
    const std::unique_ptr<MXUserExclLock> lock{
        MXUser_CreateExclLock("pcSpeakerBeepLock", kLockRank)};
    int amplitude = 0;
    std::unique_ptr<SoundBackend> backend;

    // Guarded by the lock, which isn't held while the library is called.
    std::unique_ptr<SoundStream> stream;
    bool opening = false;
    bool failed = false;
    std::unique_ptr<Synthesizer> synthesizer;  // made for the first beep
    std::array<Change, 100> changes;
    size_t numChanges = 0;
    uint32_t requestedHz = 0;
    uint64_t lastFill = 0;
    uint32_t silentFills = 0;
};
std::unique_ptr<Speaker> speaker;

// On the main thread: a stream can't be closed from its own callback.
void CloseStream(void*) {
    std::unique_ptr<SoundStream> stream;  // closed without the lock
    const ExclLockScope lock(speaker->lock.get());
    if (speaker->failed || (speaker->numChanges == 0 && speaker->synthesizer->IsSilent())) {
        stream = std::move(speaker->stream);
    }
}

void ScheduleClose() { Poll_CallbackRTime(CloseStream, nullptr, 0, false, nullptr); }

void Fill(void*, std::span<int16_t> samples) {
    const ExclLockScope lock(speaker->lock.get());
    Synthesizer& synthesizer = *speaker->synthesizer;
    const uint64_t start = std::exchange(speaker->lastFill, PTSC_Get());
    const uint64_t duration = std::max<uint64_t>(speaker->lastFill - start, 1);
    const bool silent = speaker->numChanges == 0 && synthesizer.IsSilent();
    size_t frame = 0;
    const auto playUntil = [&](size_t end) {
        for (; frame < std::min(end, samples.size()); frame++) {
            samples[frame] = synthesizer.NextSample();
        }
    };
    for (const Change& change :
         std::span(speaker->changes).first(std::exchange(speaker->numChanges, 0))) {
        playUntil((change.time - start) * samples.size() / duration);
        synthesizer.SetFrequency(change.hz);
    }
    playUntil(samples.size());
    speaker->silentFills = silent ? speaker->silentFills + 1 : 0;
    if (speaker->silentFills == kSilentFillsBeforeClose) {
        ScheduleClose();
    }
}

void OnError(void*) {
    Log("pcSpeaker: Got error from sound lib, closing stream.\n");
    const ExclLockScope lock(speaker->lock.get());
    speaker->failed = true;
    ScheduleClose();
}

// True when the caller is to open the stream.
bool NoteChange(uint32_t hz) {
    static bool hasDropped = false;
    const ExclLockScope lock(speaker->lock.get());
    const uint64_t now = PTSC_Get();
    const bool opens = hz != 0 && speaker->stream == nullptr && !speaker->opening;
    if (opens) {
        if (speaker->synthesizer == nullptr) {
            speaker->synthesizer = std::make_unique<Synthesizer>(speaker->amplitude);
        }
        speaker->synthesizer->Restart();
        speaker->numChanges = speaker->silentFills = 0;
        speaker->lastFill = now - RateConv_Convert(ptscInfo.msToTicks, kLeadMs);
        speaker->failed = false;
        speaker->opening = true;
    } else if (hz == speaker->requestedHz) {
        return false;
    }
    if (speaker->numChanges == speaker->changes.size()) {
        speaker->numChanges--;
        if (!std::exchange(hasDropped, true)) {
            Log("pcSpeaker: Dropped speaker beep.\n");
        }
    }
    speaker->changes[speaker->numChanges++] = {now, hz};
    speaker->requestedHz = hz;
    return opens;
}

bool PowerOn() {
    constexpr int kAmplitudePerPercent = 163;  // half of the samples' range in all
    speaker = std::make_unique<Speaker>();
    const int32_t percent = ConfigDB_GetInt32(25, "mks.beepVolumePercent");
    if (ConfigDB_GetBool(false, "mks.noBeep") || percent <= 0) {
        return true;
    }
    speaker->amplitude = std::min(percent, 100) * kAmplitudePerPercent;
    speaker->backend = SoundLib_CreateBackend(SoundDirection::Output);
    if (speaker->backend == nullptr) {
        Log("pcSpeaker: Unable to open sound device.\n");
    }
    return true;
}

void PowerOff(Device*) {
    speaker->stream.reset();
    while (Poll_CallbackRemoveRTime(CloseStream, nullptr, false)) {
    }
    speaker.reset();
}

}  // namespace

bool PcSpeaker_IsAudible() { return speaker != nullptr && speaker->backend != nullptr; }

void PcSpeaker_Beep(uint32_t hz) {
    if (!PcSpeaker_IsAudible() ||
        !NoteChange(hz > kHalfPeriod || SWBWindow_GetCount() == 0 ? 0 : hz)) {
        return;
    }
    std::unique_ptr<SoundStream> stream =
        speaker->backend->OpenStream(kFormat, {Fill, OnError}, nullptr);
    if (stream != nullptr) {
        stream->Start();
    }
    const ExclLockScope lock(speaker->lock.get());
    speaker->stream = std::move(stream);
    speaker->opening = false;
    if (speaker->failed) {  // perhaps before there was a stream to close
        ScheduleClose();
    }
}

POWERON_ROW(113, "PcSpeaker", PowerOn, PowerOff);
