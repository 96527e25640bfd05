// Division of lockable memory: cheap machines receive, costly ones give.
#include <algorithm>

#include "vmcore/memory/memSchedInt.h"

namespace {

// What a machine holds beyond its active memory costs the idle tax. Shares make memory cheaper.
uint64_t CostOf(const MemSchedShare& share, uint32_t idleTaxMultiplier) {
    // The product is formed in 64 bits, since a percentage times a large page count can exceed 32.
    const uint64_t active = uint64_t{share.vm->touchedPct} * share.vm->memorySize / 100;
    const uint64_t allocation = share.allocation;
    // Pages up to the active ones count once, idle ones `idleTaxMultiplier` times. With 1,000
    // pages of memory, 80 percent touched and a multiplier of 1024, 800 pages cost 800 and 801
    // cost 1,824.
    const uint64_t cost =
        allocation <= active ? allocation : (allocation - active) * idleTaxMultiplier + active;
    // Zero shares count as one, which keeps the division defined.
    return cost * (0x80000000u / std::max(1u, share.vm->shares));
}

// What a machine needs beside its guest's memory is never taken.
uint32_t FloorOf(const MemSchedShare& share) {
    // The inner minimum keeps the unsigned difference at 0 when the guest's memory exceeds `max`.
    return share.vm->max - std::min(share.vm->max, share.vm->memorySize);
}

class Division {
  public:
    Division(std::vector<MemSchedShare>* shares, uint32_t idleTaxMultiplier)
        : shares_(*shares), idleTaxMultiplier_(idleTaxMultiplier) {
        for (MemSchedShare& share : shares_) {
            Set(&share, share.allocation);
        }
    }

    // Each turn either meets the demand or brings one machine to its floor, where Costliest passes
    // over it, so the loop ends. This may go below `vm->min`; pages that nobody can give stay
    // untaken.
    void TakeBack(uint64_t pages) {
        while (pages > 0) {
            MemSchedShare* giver = Costliest(FloorOf);
            if (giver == nullptr) {
                return;
            }
            const uint64_t amount = std::min<uint64_t>(giver->allocation - FloorOf(*giver), pages);
            Set(giver, giver->allocation - static_cast<uint32_t>(amount));
            pages -= amount;
        }
    }

    void GiveOut(uint64_t pages) {
        while (pages > 0) {
            MemSchedShare* receiver = Cheapest();
            if (receiver == nullptr) {
                return;
            }
            const uint64_t amount =
                std::min<uint64_t>(receiver->vm->max - receiver->allocation, pages);
            Set(receiver, receiver->allocation + static_cast<uint32_t>(amount));
            pages -= amount;
        }
    }

    // GiveOut and TakeBack fill or drain one machine at a time; this evens out the result. Givers
    // stop at `vm->min` here, and the number of rounds is bounded.
    void Balance() {
        for (size_t round = 0; round < 2 * shares_.size(); round++) {
            MemSchedShare* giver =
                Costliest([](const MemSchedShare& share) { return share.vm->min; });
            MemSchedShare* receiver = Cheapest();
            // Move comes last because it changes both machines. It relies on the checks before it:
            // a strictly cheaper receiver is also a different machine.
            if (giver == nullptr || receiver == nullptr || receiver->cost >= giver->cost ||
                Move(giver, receiver) == 0) {
                return;
            }
        }
    }

  private:
    void Set(MemSchedShare* share, uint32_t allocation) {
        share->allocation = allocation;
        share->cost = CostOf(*share, idleTaxMultiplier_);
    }

    // Among those that hold more than `least` pages.
    template <typename Least>
    MemSchedShare* Costliest(Least least) {
        MemSchedShare* found = nullptr;
        for (MemSchedShare& share : shares_) {
            if (share.responsive && share.allocation > least(share) &&
                (found == nullptr || share.cost > found->cost)) {
                found = &share;
            }
        }
        return found;
    }

    // Among those that can use more.
    MemSchedShare* Cheapest() {
        MemSchedShare* found = nullptr;
        for (MemSchedShare& share : shares_) {
            if (share.responsive && share.allocation < share.vm->max &&
                (found == nullptr || share.cost < found->cost)) {
                found = &share;
            }
        }
        return found;
    }

    // As much as leaves the receiver no costlier than the giver. Returns the pages moved.
    uint32_t Move(MemSchedShare* giver, MemSchedShare* receiver) {
        const uint32_t given = giver->allocation;
        const uint32_t received = receiver->allocation;
        // Applies the amount for real, counted from the original allocations, so the last call
        // decides what both hold.
        const auto tryAmount = [&](uint32_t amount) {
            Set(giver, given - amount);
            Set(receiver, received + amount);
            return receiver->cost <= giver->cost;
        };
        uint32_t fits = 0;
        uint32_t tooMuch = std::min(given - giver->vm->min, receiver->vm->max - received);
        if (tryAmount(tooMuch)) {
            return tooMuch;
        }
        // Bisection: `fits` leaves the receiver no costlier, `tooMuch` does not. Zero fits at the
        // start because the receiver was the cheaper one.
        while (tooMuch - fits > 1) {
            const uint32_t middle = fits + (tooMuch - fits) / 2;
            (tryAmount(middle) ? fits : tooMuch) = middle;
        }
        // The last probe may have been one that was too much, so the allocations are set once
        // more.
        tryAmount(fits);
        return fits;
    }

    std::vector<MemSchedShare>& shares_;
    const uint32_t idleTaxMultiplier_;
};

}  // namespace

void MemSchedDivide(std::vector<MemSchedShare>* shares, uint64_t goal, uint32_t idleTaxMultiplier) {
    uint64_t sum = 0;
    // Silent machines get their minimum too and count in the sum, though no later step picks them;
    // the responsive ones have to make up for them.
    for (MemSchedShare& share : *shares) {
        share.allocation = share.vm->min;
        sum += share.allocation;
    }
    Division division(shares, idleTaxMultiplier);
    if (sum >= goal) {
        division.TakeBack(sum - goal);
    } else {
        division.GiveOut(goal - sum);
    }
    division.Balance();
}
