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
        // Each round gives its pages another version, so that none comes back to a page. After
        // years of rounds no version is left, and pages stay open.
        if (round_ == CodePages::kLastVersion - CodePages::kClosing) {
            hasWork_ = false;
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
    for (CodePages::Page* const page : closing_) {
        page->Watch(CodePages::kClosing + round_);
    }
    closing_.clear();
    hasWork_ = !wanted_.empty();
}

}  // namespace soft
