// Finds decoded blocks and compiled code by a key: the host's address of the guest's code, with
// what else they depend on in the bits above.
//
// A table lies in memory that is all zeros, and is empty then. It grows with what it holds, within
// its own memory, so that a small guest touches little of that.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>

namespace soft {

template <typename Value, uint32_t kMostSets>
class CodeTable {
  public:
    // Keys that share a place. The last one that was entered comes first, so that the oldest goes
    // when a fifth one comes.
    struct alignas(64) Set {
        uint64_t keys[4];
        Value* values[4];
    };

    // Null: there is none.
    Value* Find(uint64_t key) const {
        const Set& set = sets_[PlaceOf(key)];
        const auto* const found = std::ranges::find(set.keys, key);
        return found != std::end(set.keys) ? set.values[found - set.keys] : nullptr;
    }
    // In place of the key's old value.
    void Enter(uint64_t key, Value* value) {
        if (mask_ == 0) {
            mask_ = kFewestSets - 1;
        } else if (count_ > kWays / 2 * NumSets() && NumSets() < kMostSets) {
            Grow();
        }
        Push(&sets_[PlaceOf(key)], key, value);
    }
    template <typename IsOld>  // of a value
    void Remove(const IsOld& isOld) {
        for (uint32_t i = 0; i < NumSets(); i++) {
            const auto isOldOrNone = [&](const Value* value) {
                return value != nullptr && isOld(value);
            };
            if (std::ranges::any_of(sets_[i].values, isOldOrNone)) {
                Refill(&sets_[i], isOldOrNone);
            }
        }
    }
    void Clear() {
        std::fill_n(sets_, NumSets(), Set{});
        count_ = 0;
    }

    // For code that looks keys up itself, like Find.
    static constexpr unsigned kHashShift = 13;
    const Set* First() const { return sets_; }
    const uint32_t* Mask() const { return &mask_; }

  private:
    static constexpr uint32_t kWays = 4;
    static constexpr uint32_t kFewestSets = 1024;

    uint32_t PlaceOf(uint64_t key) const {
        const auto low = static_cast<uint32_t>(key);
        return (low ^ low >> kHashShift) & mask_;
    }
    uint32_t NumSets() const { return mask_ + 1; }
    void Push(Set* set, uint64_t key, Value* value) {
        auto* const old = std::ranges::find(set->keys, key);
        auto* const place = old != std::end(set->keys) ? old : std::ranges::find(set->keys, 0u);
        const auto last = std::min<ptrdiff_t>(place - set->keys, kWays - 1);
        count_ += place != std::end(set->keys) && *place == 0;
        std::shift_right(set->keys, set->keys + last + 1, 1);
        std::shift_right(set->values, set->values + last + 1, 1);
        set->keys[0] = key;
        set->values[0] = value;
    }
    // Enters what a set holds anew, but for what is old.
    template <typename IsOld>
    void Refill(Set* set, const IsOld& isOld) {
        const Set old = std::exchange(*set, {});
        for (uint32_t way = kWays; way-- != 0;) {
            if (old.keys[way] != 0) {
                count_--;
                if (!isOld(old.values[way])) {
                    Push(&sets_[PlaceOf(old.keys[way])], old.keys[way], old.values[way]);
                }
            }
        }
    }
    // Twice as many sets: each key stays where it is, or moves up by as many as there were.
    void Grow() {
        const uint32_t numOld = NumSets();
        mask_ += numOld;
        for (uint32_t i = 0; i < numOld; i++) {
            Refill(&sets_[i], [](const Value*) { return false; });
        }
    }

    Set sets_[kMostSets];
    uint32_t mask_;  // one less than the sets in use
    uint32_t count_;
};

}  // namespace soft
