// Shares out the memory for compiled code among the processors of a machine.
//
// Each processor has code of its own, in parts that it fills one after the other. Only its thread
// writes, runs and drops that code; the pool only knows which parts are in use, and since when.
//
// A processor always has one part, and while the machine may have more, whoever has filled one gets
// another. Later the oldest of all makes room: its processor replaces it, or is asked to drop it,
// which it does between two instructions, and at once when it sleeps. So one that works takes over
// what others have had and don't need. Until the other one has answered there is a part too many.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace soft {

class Attention;
class CodeShare;

class CodePool {
  public:
    // Beside the first one of each processor. Any thread; it counts when a part begins.
    void SetMostParts(size_t count);

  private:
    friend class CodeShare;
    bool AskForOldest(const CodeShare& asking);

    std::vector<CodeShare*> shares_;  // doesn't change while a processor runs
    std::mutex lock_;                 // guards the rest; no other is taken while it is held
    size_t mostParts_ = 0;
    size_t numMore_ = 0;  // in use, beside the first one of each processor
    uint64_t numBegun_ = 0;
};

// What one processor has. Its thread calls all functions.
class CodeShare {
  public:
    static constexpr size_t kMostParts = 16;

    // While no processor runs. Attention::kCode asks for a call of Yield.
    CodeShare(CodePool* pool, Attention* attention);

    size_t Begin();                 // the part to fill next, in place of what it had
    std::optional<size_t> Yield();  // the part to drop, if it has been asked for one
    void EndAll();

  private:
    friend class CodePool;
    size_t NumMore() const;  // than the first one
    size_t Oldest() const;   // of those in use, if there is one

    CodePool& pool_;
    Attention& attention_;
    // Guarded by the pool's lock.
    uint64_t begun_[kMostParts] = {};  // the pool's count as each began; 0: not in use
    bool isAsked_ = false;
};

}  // namespace soft
