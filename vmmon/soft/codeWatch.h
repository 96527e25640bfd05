// Makes the pages watched whose code runs (vmmon/codePages.h).
//
// A watched page has no write tag in any TLB, so that the first store to it comes to Translate, as
// with the log of written pages. The way there takes a *round*, for all pages that have been asked
// for meanwhile: each processor drops its write tags between two instructions, and one that isn't
// inside guest code does so before it goes on. Who writes to a page in that time keeps it open.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "vmmon/codePages.h"

namespace soft {

class TLB;

class CodeWatch {
  public:
    // A processor, as the others see it.
    class Member {
      public:
        // Not before Attend, which comes next, has returned does the processor use its TLBs.
        void Enter() { isInside_ = true; }
        void Leave() { isInside_ = false; }

      private:
        friend class CodeWatch;
        std::atomic<bool> isInside_ = false;
        std::atomic<uint32_t> round_ = 0;  // the last one for which it has dropped its write tags
    };

    // `waits`: rounds are some time apart, since each costs all processors some.
    explicit CodeWatch(bool waits) : intervalNs_(waits ? kIntervalNs : 0) {}
    bool Waits() const { return intervalNs_ != 0; }
    // While no processor runs.
    void Add(Member* member) { members_.push_back(member); }

    // Any processor: code in a page begins to run often, or does so while the page is open.
    void Ask(CodePages::Page* page) {
        if (page->Get() == CodePages::kOpen && (!Waits() || page->IsDue())) {
            Want(page);
        }
    }
    // Between two instructions. Both TLBs are the processor's.
    void Attend(Member* member, TLB* supervisorTLB, TLB* userTLB) {
        if (member->round_.load(std::memory_order_relaxed) != round_.load()) [[unlikely]] {
            DropWriteTags(member, supervisorTLB, userTLB);
        }
        if (hasWork_.load(std::memory_order_relaxed)) [[unlikely]] {
            Advance(member, supervisorTLB, userTLB);
        }
    }

  private:
    static constexpr uint64_t kIntervalNs = 10'000'000;
    static constexpr size_t kMostWanted = 1024;

    void Want(CodePages::Page* page);
    void DropWriteTags(Member* member, TLB* supervisorTLB, TLB* userTLB);
    void Advance(Member* member, TLB* supervisorTLB, TLB* userTLB);
    bool IsComplete() const;

    const uint64_t intervalNs_;
    std::vector<Member*> members_;
    std::atomic<uint32_t> round_ = 0;
    std::atomic<bool> hasWork_ = false;

    std::mutex lock_;  // guards the rest
    std::vector<CodePages::Page*> wanted_;
    std::vector<CodePages::Page*> closing_;  // in this round; empty between two
    uint64_t nextRoundNs_ = 0;
};

}  // namespace soft
