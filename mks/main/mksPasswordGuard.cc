#include "mks/main/mksPasswordGuard.h"

#include <algorithm>

namespace {

constexpr int64_t kSecondUs = 1'000'000;
constexpr int64_t kFirstDelayUs = kSecondUs / 4;
// A person behind the same address as an attacker waits no longer than this.
constexpr int64_t kLongestDelayUs = 30 * kSecondUs;
constexpr int64_t kMemoryUs = 600 * kSecondUs;  // since the last wrong one
constexpr size_t kMaxSources = 1000;            // then the oldest is forgotten

}  // namespace

int64_t MKSPasswordGuard::DelayUs(const std::string& source, int64_t nowUs) const {
    const auto found = tries_.find(source);
    if (found == tries_.end() || nowUs - found->second.lastUs > kMemoryUs) {
        return 0;
    }
    int64_t delayUs = kFirstDelayUs;
    for (unsigned i = 1; i < found->second.wrong && delayUs < kLongestDelayUs; i++) {
        delayUs *= 2;
    }
    return std::min(delayUs, kLongestDelayUs);
}

bool MKSPasswordGuard::NoteWrong(const std::string& source, int64_t nowUs) {
    std::erase_if(tries_, [&](const auto& it) { return nowUs - it.second.lastUs > kMemoryUs; });
    const auto [tries, isNew] = tries_.try_emplace(source);
    tries->second.wrong++;
    tries->second.lastUs = nowUs;
    if (tries_.size() > kMaxSources) {
        tries_.erase(
            std::ranges::min_element(tries_, {}, [](const auto& it) { return it.second.lastUs; }));
    }
    return isNew;
}
