/*
 * Works out how long a new connection waits, from the source's recent wrong passwords and its
 * undecided connections. TakeDelayUs and NoteWrong both go through Remember, which drops old
 * entries and bounds the map. There is no lock here, so calls must not overlap.
 */
#include "mks/main/mksPasswordGuard.h"

#include <algorithm>

namespace {

constexpr int64_t kSecondUs = 1'000'000;
constexpr int64_t kFirstDelayUs = kSecondUs / 4;
constexpr int64_t kLongestDelayUs = 30 * kSecondUs;
constexpr int64_t kDelaysPerInterval = 10;  // between two greetings
constexpr int64_t kLongestQueueUs = 120 * kSecondUs;
constexpr unsigned kFreeConnections = 4;        // of people who open several viewers
constexpr int64_t kMemoryUs = 600 * kSecondUs;  // since the last wrong one
constexpr size_t kMaxSources = 1000;            // then the oldest is forgotten

}  // namespace

int64_t MKSPasswordGuard::TakeDelayUs(const std::string& source, unsigned undecided,
                                      int64_t nowUs) {
    const auto found = tries_.find(source);
    const bool isKnown = found != tries_.end() && nowUs - found->second.lastUs <= kMemoryUs;
    // Subtracting the minimum can't go below zero: 3 undecided count as 0, 6 as 2.
    const unsigned guesses =
        (isKnown ? found->second.wrong : 0) + undecided - std::min(undecided, kFreeConnections);
    if (guesses == 0) {
        return 0;
    }
    // One guess gives 0.25 s, two 0.5 s, eight 32 s cut to 30 s. Stopping at the limit keeps large
    // counts from overflowing.
    int64_t delayUs = kFirstDelayUs;
    for (unsigned i = 1; i < guesses && delayUs < kLongestDelayUs; i++) {
        delayUs *= 2;
    }
    delayUs = std::min(delayUs, kLongestDelayUs);
    Tries& tries = Remember(source, nowUs);
    // At 30 s, queued greetings are 3 s apart.
    tries.greetingUs =
        std::min(std::max(nowUs + delayUs, tries.greetingUs + delayUs / kDelaysPerInterval),
                 nowUs + kLongestQueueUs);
    return tries.greetingUs - nowUs;
}

bool MKSPasswordGuard::NoteWrong(const std::string& source, int64_t nowUs) {
    return Remember(source, nowUs).wrong++ == 0;
}

MKSPasswordGuard::Tries& MKSPasswordGuard::Remember(const std::string& source, int64_t nowUs) {
    std::erase_if(tries_, [&](const auto& it) { return nowUs - it.second.lastUs > kMemoryUs; });
    // A known source adds no entry, so it pushes none out.
    if (tries_.size() >= kMaxSources && !tries_.contains(source)) {
        tries_.erase(
            std::ranges::min_element(tries_, {}, [](const auto& it) { return it.second.lastUs; }));
    }
    Tries& tries = tries_[source];
    tries.lastUs = nowUs;
    return tries;
}
