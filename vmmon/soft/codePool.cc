#include "vmmon/soft/codePool.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "vmmon/soft/attention.h"

namespace soft {

CodeShare::CodeShare(CodePool* pool, Attention* attention) : pool_(*pool), attention_(*attention) {
    pool->shares_.push_back(this);
}

size_t CodeShare::NumMore() const {
    const auto unused = static_cast<size_t>(std::ranges::count(begun_, 0u));
    return unused != kMostParts ? kMostParts - unused - 1 : 0;
}

size_t CodeShare::Oldest() const {
    // 0 becomes the largest number.
    const auto* const oldest =
        std::ranges::min_element(begun_, {}, [](uint64_t begun) { return begun - 1; });
    return static_cast<size_t>(oldest - begun_);
}

size_t CodeShare::Begin() {
    const std::lock_guard lock(pool_.lock_);
    const auto* const unused = std::ranges::find(begun_, 0u);
    const bool isFirst = begun_[Oldest()] == 0;
    const bool getsOne =
        isFirst || (unused != std::end(begun_) &&
                    (pool_.numMore_ < pool_.mostParts_ || pool_.AskForOldest(*this)));
    const size_t part = getsOne ? static_cast<size_t>(unused - begun_) : Oldest();
    pool_.numMore_ += getsOne && !isFirst;
    begun_[part] = ++pool_.numBegun_;
    return part;
}

std::optional<size_t> CodeShare::Yield() {
    const std::lock_guard lock(pool_.lock_);
    const bool isAsked = std::exchange(isAsked_, false);
    if (!isAsked || NumMore() == 0) {
        return {};
    }
    const size_t part = Oldest();
    begun_[part] = 0;
    pool_.numMore_--;
    return part;
}

void CodeShare::EndAll() {
    const std::lock_guard lock(pool_.lock_);
    pool_.numMore_ -= NumMore();
    std::ranges::fill(begun_, 0u);
    isAsked_ = false;
}

void CodePool::SetMostParts(size_t count) {
    const std::lock_guard lock(lock_);
    mostParts_ = count;
}

// True when another processor has been asked for a part that is older than those of this one. A
// processor with a single part gets another in any case: it would drop what it has just compiled.
bool CodePool::AskForOldest(const CodeShare& asking) {
    uint64_t oldest = asking.NumMore() != 0 ? asking.begun_[asking.Oldest()] : UINT64_MAX;
    CodeShare* owner = nullptr;
    for (CodeShare* const share : shares_) {
        if (share != &asking && !share->isAsked_ && share->NumMore() != 0 &&
            share->begun_[share->Oldest()] < oldest) {
            owner = share;
            oldest = share->begun_[share->Oldest()];
        }
    }
    if (owner == nullptr) {
        return false;
    }
    owner->isAsked_ = true;
    owner->attention_.Raise(Attention::kCode);
    return true;
}

}  // namespace soft
