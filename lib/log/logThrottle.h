// Keeps a runaway writer from filling the disk: the first bytes are free, afterwards the average
// rate counts. Used under its owner's lock.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/misc/host/hostinfo.h"

class LogThrottle {
  public:
    static constexpr uint32_t kUnlimited = UINT32_MAX;

    // A rate of 0 lets nothing pass after the threshold.
    void Configure(uint32_t thresholdBytes, uint32_t bytesPerSec) {
        *this = {};
        threshold_ = thresholdBytes;
        bytesPerSec_ = bytesPerSec;
    }
    // More bytes than this between two measurements are too many at once, whatever the rate.
    void LimitBursts(uint64_t bytes) { burst_ = bytes; }
    void Disable() {
        bytesPerSec_ = kUnlimited;
        throttled_ = false;
    }
    void SetBytes(uint64_t bytes) { bytes_ = bytes; }

    bool IsThrottled() const { return throttled_; }
    void SetThrottled(bool throttled) { throttled_ = throttled; }

    // Counts bytes that somebody wants to write. True when the owner should be throttled now: the
    // rate is measured again after 5 seconds, while throttled after 60.
    bool Exceeds(size_t bytes) {
        if (bytesPerSec_ == kUnlimited) {
            return false;
        }
        bytes_ += bytes;
        if (bytes_ < threshold_) {
            return false;
        }
        if (bytesPerSec_ == 0) {
            return true;
        }
        const uint64_t now = Hostinfo_MonotonicTimeNS() / 1000;
        const uint64_t elapsedUs = now - lastCheckUs_;
        if (elapsedUs <= (throttled_ ? 60'000'000 : 5'000'000)) {
            return throttled_ || bytes_ - bytesAtLastCheck_ > burst_;
        }
        const uint64_t rate = (bytes_ - bytesAtLastCheck_) * 1'000'000 / elapsedUs;
        lastCheckUs_ = now;
        bytesAtLastCheck_ = bytes_;
        return rate > bytesPerSec_;
    }

  private:
    bool throttled_ = false;
    uint32_t threshold_ = 0;
    uint32_t bytesPerSec_ = kUnlimited;
    uint64_t burst_ = UINT64_MAX;
    uint64_t bytes_ = 0;
    uint64_t lastCheckUs_ = 0;
    uint64_t bytesAtLastCheck_ = 0;
};
