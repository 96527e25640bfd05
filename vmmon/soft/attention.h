// How other threads reach a processor: one word that it looks at between blocks, and sleeps on.
#pragma once

#include <atomic>
#include <cstdint>

namespace soft {

inline constexpr uint64_t kNever = UINT64_MAX;  // as a time of Hostinfo_MonotonicTimeNS

class Attention {
  public:
    enum Reason : uint32_t {
        kLook = 1 << 0,     // at kicks, interrupts and deadlines
        kSignals = 1 << 1,  // an INIT, a start-up or an NMI has come
        kMemory = 1 << 2,   // the slots are about to change, or have changed
        kCode = 1 << 3,     // a part of the memory for code is wanted (codePool.h)
    };

    void Raise(Reason reason);  // any thread

    // The rest is for the processor's thread.
    const std::atomic<uint32_t>& Word() const { return word_; }
    uint32_t Take() { return word_.load(std::memory_order_relaxed) == 0 ? 0 : word_.exchange(0); }
    // Until there is a reason or the deadline has come, or sooner.
    void Sleep(uint64_t deadlineNs);

  private:
    std::atomic<uint32_t> word_ = 0;
    std::atomic<bool> sleeping_ = false;
};

}  // namespace soft
