/*
 * Keeps the answers that questions got while the machine started, so that a restart can give them
 * again without asking anyone. VUISettle stores an answer under the question's text and the count
 * of power-ons, and VUITakeSettled hands it out in a later one. Both hold the mutex while they use
 * the list.
 */
#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

#include "qev/main/powerCycle.h"
#include "qev/main/vuiInt.h"

namespace {

struct Settled {
    std::string question;
    int answer;
    uint32_t powerOn;  // that has asked or used it last
};

std::mutex mutex;
std::vector<Settled>& settled = *new std::vector<Settled>;  // guarded by it

}  // namespace

std::optional<int> VUITakeSettled(const std::string& question) {
    if (!PowerCycle_IsRestarting()) {
        return std::nullopt;
    }
    const std::lock_guard lock(mutex);
    const uint32_t powerOn = PowerCycle_CountPowerOns();
    const auto found = std::ranges::find_if(settled, [&](const Settled& earlier) {
        return earlier.powerOn != powerOn && earlier.question == question;
    });
    if (found == settled.end()) {
        return std::nullopt;
    }
    // Used up for this power-on, yet ready for the next. With answers 1 and 0 to the same
    // question, a restart gets 1, then 0, then nothing.
    found->powerOn = powerOn;
    return found->answer;
}

void VUISettle(const std::string& question, int answer) {
    const PowerPhase phase = PowerCycle_GetState().phase;
    const bool restarts = PowerCycle_IsRestarting();
    if (!restarts && phase != PowerPhase::Starting && phase != PowerPhase::Launching) {
        return;
    }
    const std::lock_guard lock(mutex);
    const uint32_t powerOn = PowerCycle_CountPowerOns();
    if (!restarts) {  // an earlier machine's don't count
        std::erase_if(settled, [=](const Settled& other) { return other.powerOn != powerOn; });
    }
    settled.push_back({question, answer, powerOn});
}
