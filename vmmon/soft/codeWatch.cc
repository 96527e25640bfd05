#include "vmmon/soft/codeWatch.h"

#include <algorithm>

#include "lib/misc/host/hostinfo.h"
#include "vmmon/soft/tlb.h"

namespace soft {

void CodeWatch::Want(CodePages::Page* page) {
    const std::lock_guard lock(lock_);
    if (wanted_.size() < kMostWanted && page->Change(CodePages::kOpen, CodePages::kWanted)) {
        wanted_.push_back(page);
        hasWork_ = true;
    }
}

// The round comes first: what is dropped was entered before it, or before the processor came back.
void CodeWatch::DropWriteTags(Member* member, TLB* supervisorTLB, TLB* userTLB) {
    const uint32_t round = round_.load();
    supervisorTLB->DropWriteTags();
    userTLB->DropWriteTags();
    member->round_ = round;
}

bool CodeWatch::IsComplete() const {
    return std::ranges::all_of(members_, [&](const Member* member) {
        return !member->isInside_ || member->round_ == round_;
    });
}

// Pages that are written meanwhile are open again, and don't change here.
void CodeWatch::Advance(Member* member, TLB* supervisorTLB, TLB* userTLB) {
    const std::unique_lock lock(lock_, std::try_to_lock);
    if (!lock.owns_lock()) {
        return;
    }
    if (closing_.empty()) {
        const uint64_t now = intervalNs_ != 0 ? Hostinfo_MonotonicTimeNS() : 0;
        if (now < nextRoundNs_) {
            return;
        }
        nextRoundNs_ = now + intervalNs_;
        for (CodePages::Page* const page : wanted_) {
            if (page->Change(CodePages::kWanted, CodePages::kClosing)) {
                closing_.push_back(page);
            }
        }
        wanted_.clear();
        round_++;
        DropWriteTags(member, supervisorTLB, userTLB);
    }
    if (!IsComplete()) {
        return;
    }
    // Versions never come again. After years of changes none are left, and pages stay open.
    for (CodePages::Page* const page : closing_) {
        if (version_ < CodePages::kLastVersion) {
            const bool isWatched = page->Change(CodePages::kClosing, version_);
            version_ += isWatched;
            page->numWatches += isWatched;
        }
    }
    closing_.clear();
    hasWork_ = !wanted_.empty();
}

}  // namespace soft
