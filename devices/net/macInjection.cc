// The hooks that shape, drop and delay an adapter's frames, and the queue that holds them.
#include "devices/net/macInjection.h"

#include <algorithm>
#include <cstdlib>
#include <deque>
#include <vector>

#include "devices/net/mac.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/poll/poll.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"

namespace {

// Latency stands nearest to the network in both directions.
constexpr uint32_t kRxLatencyPriority = 0;
// Hooks run from the lowest priority to the highest. A received frame meets latency (0), shaping
// (10) and loss (12); a sent one meets shaping, loss and then latency (100). Shaping comes before
// loss in both directions, so a frame that the loss hook drops has already used up bandwidth. The
// priority is also the key by which a setter finds its hook again.
constexpr uint32_t kShapingPriority = 10;
constexpr uint32_t kDropPriority = 12;
constexpr uint32_t kTxLatencyPriority = 100;

constexpr int64_t kUsPerMs = 1000;

// Monotonic, so that a change of the host's clock can't make a held frame look older or a tick
// look late.
int64_t NowUs() { return static_cast<int64_t>(Hostinfo_MonotonicTimeNS() / 1000); }

// Replaces a value outside the range instead of clamping it: a queue size of 5 with the range 10
// to 1000 becomes the default 50, not 10. Both ends of the range are accepted.
int32_t InRangeOr(int32_t value, int32_t lowest, int32_t highest, int32_t otherwise) {
    return value >= lowest && value <= highest ? value : otherwise;
}

const char* KeyPrefix(MACDirection direction) {
    return direction == MACDirection::Transmit ? "tx" : "rx";
}

// The adapter that a setter names, locked; null when there is none.
class LockedAdapter {
  public:
    // A caller that already holds the machine's lock gets the adapter's through
    // Device_LockWithVMLockHeld; others take it directly. VM_GetLock may give null, which must be
    // ruled out before asking who holds it.
    LockedAdapter(const char* setter, int index) : adapter_(MAC_GetAdapter(index)) {
        if (adapter_ == nullptr) {
            Log("%s: Invalid adapter index %d. No such adapter exists.\n", setter, index);
        } else if (VM_GetLock() != nullptr && MXUser_IsCurThreadHoldingRecLock(VM_GetLock())) {
            Device_LockWithVMLockHeld(adapter_->callbacks.lock);
        } else {
            MXUser_AcquireRecLock(adapter_->callbacks.lock);
        }
    }
    ~LockedAdapter() {
        if (adapter_ != nullptr) {
            MXUser_ReleaseRecLock(adapter_->callbacks.lock);
        }
    }
    // A copy would release the lock a second time.
    LockedAdapter(const LockedAdapter&) = delete;
    LockedAdapter& operator=(const LockedAdapter&) = delete;

    MACAdapter* Get() const { return adapter_; }

  private:
    MACAdapter* const adapter_;
};

// The cast is unchecked. It holds because a priority belongs to one class of hook: 10 to
// MACBWShaper, 12 to MACFIInjector, 0 and 100 to MACLatencyDelay. A new kind of hook needs a
// priority of its own. MAC_AddHook takes over the ownership, hence the second search for the
// pointer.
template <typename Hook>
Hook* FindOrAddHook(MACAdapter* adapter, MACDirection direction, uint32_t priority) {
    if (MAC_FindHook(adapter, direction, priority) == nullptr) {
        MAC_AddHook(direction, std::make_unique<Hook>(adapter, direction, priority));
    }
    return static_cast<Hook*>(MAC_FindHook(adapter, direction, priority));
}

// ---- Holding frames ----------------------------------------------------------------------------

// A hook with a queue of copied frames, and a timer that lets them go.
class HoldingHook : public MACHook {
  public:
    // The timer goes first, since its callback carries a pointer to this object. Frames still in
    // the queue are lost with it, so whoever wants them sent must call SendAll before removing the
    // hook.
    ~HoldingHook() override {
        Poll_CallbackRemoveRTime(RunTick, this, true);
        if (direction_ == MACDirection::Receive) {
            adapter->rxHeld = adapter->rxReady = false;
        }
    }

    bool IsEmpty() const { return frames_.empty(); }
    void SendAll() {
        while (!IsEmpty()) {
            SendOldest();
        }
    }

  protected:
    HoldingHook(MACAdapter* owner, MACDirection direction, uint32_t hookPriority, size_t capacity,
                int32_t tickMs)
        : MACHook(owner, hookPriority),
          direction_(direction),
          tickUs_(tickMs * kUsPerMs),
          capacity_(capacity) {
        // RunTick casts the pointer back to HoldingHook, the type that is registered here, and the
        // destructor must name the same function and pointer to remove the timer. The lock is the
        // adapter's, which the setters also hold while they make, change or remove a hook.
        Poll_CallbackRTime(RunTick, this, tickUs_, true, owner->callbacks.lock);
    }

    // May destroy the hook, as its last step.
    virtual void Tick() = 0;

    // Copies the frame, as the list's memory belongs to the caller. A full queue or a frame longer
    // than kMACBufferSize drops it silently.
    void Hold(const MACSGList& list, size_t length) {
        if (frames_.size() < capacity_ && length <= kMACBufferSize) {
            frames_.push_back({std::vector<uint8_t>(length), NowUs()});
            MAC_Gather(adapter, list, frames_.back().bytes);
        }
    }
    // Reads the front entry, so the queue must not be empty; IsDue tests that first.
    int64_t OldestAgeUs() const { return NowUs() - frames_.front().sinceUs; }

    // Both return the frame's length; the second keeps a frame that the buffer is too small for.
    MACStatus SendOldest() {
        // The entry leaves the queue before the frame goes on, so the queue is already consistent
        // when the hooks behind this one run. The queue must not be empty.
        const std::vector<uint8_t> bytes = std::move(frames_.front().bytes);
        frames_.pop_front();
        MAC_TransmitBehind(*this, MACSGList(bytes));
        return static_cast<MACStatus>(bytes.size());
    }
    MACStatus DeliverOldest(const MACSGList& buffer) {
        const size_t length = frames_.front().bytes.size();
        if (buffer.Length() < length) {
            return kMACBufferTooSmall;
        }
        MAC_Scatter(adapter, buffer, frames_.front().bytes);
        frames_.pop_front();
        return static_cast<MACStatus>(length);
    }

    const MACDirection direction_;
    const int64_t tickUs_;

  private:
    static void RunTick(void* data) { static_cast<HoldingHook*>(data)->Tick(); }

    struct Frame {
        std::vector<uint8_t> bytes;
        int64_t sinceUs;
    };
    const size_t capacity_;
    std::deque<Frame> frames_;
};

// ---- Bandwidth ---------------------------------------------------------------------------------

// A token bucket that holds one tick's worth of bytes. A frame passes while there is any credit,
// and may leave a debt.
class MACBWShaper : public HoldingHook {
  public:
    MACBWShaper(MACAdapter* owner, MACDirection direction, uint32_t hookPriority)
        : HoldingHook(owner, direction, hookPriority,
                      InRangeOr(ConfigDB_GetInt32(kDefaultCapacity, "ethernet%d.%sbw.queuesize",
                                                  owner->index, KeyPrefix(direction)),
                                10, 1000, kDefaultCapacity),
                      InRangeOr(ConfigDB_GetInt32(kDefaultTickMs, "vnet.bwInterval"), 10, 10000,
                                kDefaultTickMs)) {}

    // Turns the limit into bytes for one tick: 1000 Kbps with a tick of 100 ms give 1000 * 128 *
    // 100000 / 1000000 = 12800 bytes. A limit of 0 adds no credit, so frames are held until the
    // queue is full. Tokens or debt from an earlier limit carry over, and the next tick caps them.
    void SetLimit(int32_t limitKbps) {
        unlimited_ = limitKbps == kMACInjectionOff;
        bytesPerTick_ = unlimited_ ? 0 : limitKbps * kBytesPerKilobit * tickUs_ / 1'000'000;
        if (direction_ == MACDirection::Receive) {
            PublishHeld();
        }
    }

    MACStatus Process(const MACSGList& list, MACStatus status) override {
        return direction_ == MACDirection::Transmit ? Transmit(list) : Receive(list, status);
    }

  private:
    static constexpr int32_t kDefaultCapacity = 50;
    static constexpr int32_t kDefaultTickMs = 100;
    static constexpr int64_t kBytesPerKilobit = 128;

    // One byte of credit lets a whole frame pass. With 1 token left, a frame of 1500 bytes leaves
    // -1499; at 1280 bytes a tick, the next punctual tick brings -219 and the one after it 1061,
    // and frames pass again.
    bool HasCredit() const { return unlimited_ || tokens_ + extra_ > 0; }

    void PublishHeld() {
        adapter->rxHeld = !IsEmpty();
        adapter->rxReady = !IsEmpty() && HasCredit();
    }

    MACStatus Transmit(const MACSGList& frame) {
        const size_t length = frame.Length();
        // A frame must not overtake those in the queue, so credit alone isn't enough to send it. A
        // held frame is charged when Tick sends it.
        if (IsEmpty() && HasCredit()) {
            tokens_ -= static_cast<int64_t>(length);
            return MAC_TransmitBehind(*this, frame);
        }
        Hold(frame, length);
        return static_cast<MACStatus>(length);
    }

    MACStatus Receive(const MACSGList& buffer, MACStatus status) {
        // A new frame joins the end of the queue before the oldest is written into the same
        // buffer; the other way round it would be overwritten. A status of 0 means that nothing
        // new came, and the call can still fetch a held frame.
        if (status > 0 && (!IsEmpty() || !HasCredit())) {
            Hold(buffer, status);
            status = 0;
        }
        if (!IsEmpty()) {
            status = HasCredit() ? DeliverOldest(buffer) : 0;
        }
        PublishHeld();
        if (status <= 0) {
            return status;
        }
        tokens_ -= status;
        return MAC_ReceiveBehind(*this, buffer, status);
    }

    void Tick() override {
        const int64_t nowUs = NowUs();
        // How far the tick is off, in percent of its length: with a tick of 100 ms, 150 ms since
        // the last one give 50, and 90 ms give -10. At 12800 bytes a tick extra_ is then 6400 or
        // -1280.
        const int64_t latePercent = (nowUs - lastTickUs_) * 100 / tickUs_ - 100;
        lastTickUs_ = nowUs;
        // The cap keeps an idle time from saving up more than one tick's bytes, while a debt is
        // paid off in full. extra_ is replaced on each tick and not added to the tokens, so a
        // correction lasts until the next tick.
        tokens_ = std::min(tokens_ + bytesPerTick_, bytesPerTick_);
        extra_ = bytesPerTick_ * latePercent / 100;
        if (direction_ == MACDirection::Transmit) {
            while (!IsEmpty() && HasCredit()) {
                tokens_ -= SendOldest();
            }
            return;
        }
        PublishHeld();
        if (adapter->rxReady) {
            MAC_ReceiveReady(adapter);
        }
        // The limit was lifted while frames were held, and SetLimit left the hook in place to hand
        // them out. Removing it destroys this object, so nothing may follow.
        if (unlimited_ && IsEmpty()) {
            MAC_RemoveHook(adapter, direction_, priority);
        }
    }

    bool unlimited_ = false;  // the hook only waits for its queue to drain
    int64_t bytesPerTick_ = 0;
    // Starts at 0, so a new shaper holds frames until its first tick.
    int64_t tokens_ = 0;
    int64_t extra_ = 0;  // makes up for a tick that came late or early
    int64_t lastTickUs_ = NowUs();
};

bool SetLimit(const char* setter, int index, MACDirection direction, int32_t limitKbps) {
    const LockedAdapter adapter(setter, index);
    if (adapter.Get() == nullptr) {
        return false;
    }
    const bool transmit = direction == MACDirection::Transmit;
    if (limitKbps < kMACInjectionOff || limitKbps > kMACMaxLimitKbps) {
        Log("%s: Failed setting adapter %d to %s bandwidth %d. Valid %s bandwidths are [-1,%d].\n",
            setter, index, KeyPrefix(direction), limitKbps, KeyPrefix(direction), kMACMaxLimitKbps);
        return false;
    }
    auto* const shaper = FindOrAddHook<MACBWShaper>(adapter.Get(), direction, kShapingPriority);
    Log("MACBW: Setting %s bandwidth to %d Kbps\n", transmit ? "TX" : "RX", limitKbps);
    shaper->SetLimit(limitKbps);
    if (limitKbps == kMACInjectionOff) {
        // Outgoing frames can be pushed out at once, so a transmit shaper is empty here and goes
        // away. Received ones must wait until the adapter asks for them; the hook then stays
        // without a limit, and Tick removes it when the queue is empty.
        if (transmit) {
            shaper->SendAll();
        }
        if (shaper->IsEmpty()) {
            MAC_RemoveHook(adapter.Get(), direction, kShapingPriority);
        }
    }
    return true;
}

// ---- Loss --------------------------------------------------------------------------------------

constexpr uint32_t kFullDropRate = 1000;

// Keeps no frames and has no timer: a frame's fate is settled as it passes. A dropped frame is
// reported as sent in one direction, and as no frame at all (0) in the other.
class MACFIInjector : public MACHook {
  public:
    MACFIInjector(MACAdapter* owner, MACDirection direction, uint32_t hookPriority)
        : MACHook(owner, hookPriority), direction_(direction) {}

    void SetRate(uint32_t rate, int32_t burst) {
        rate_ = rate;
        burst_ = burst;
        remaining_ = eventsToSkip_ = 0;
    }

    MACStatus Process(const MACSGList& list, MACStatus status) override {
        if (direction_ == MACDirection::Transmit) {
            return MACFIShouldDrop() ? static_cast<MACStatus>(list.Length())
                                     : MAC_TransmitBehind(*this, list);
        }
        // Empty or failed receives must not use up a draw or a part of the burst.
        if (status <= 0) {
            return status;
        }
        return MACFIShouldDrop() ? 0 : MAC_ReceiveBehind(*this, list, status);
    }

  private:
    // A burst stands for as many drop events as it has frames, which keeps the average rate.
    bool MACFIShouldDrop() {
        if (remaining_ > 0) {
            remaining_--;
            return true;
        }
        // Scales the random number to 0 to 999, so that a rate of 1000 makes every draw a drop
        // event. The sums are done in 64 bits because the product can exceed 32, and RAND_MAX + 1
        // an int.
        if (static_cast<uint64_t>(rand()) * kFullDropRate / (RAND_MAX + 1ull) >= rate_) {
            return false;
        }
        if (eventsToSkip_ > 0) {
            eventsToSkip_--;
            return false;
        }
        // With a burst of 3, this frame and the next two are dropped, those two without a draw.
        // Then two drop events let their frames pass before a new burst can begin. With a burst of
        // 1 both counters stay at 0.
        remaining_ = eventsToSkip_ = burst_ - 1;
        return true;
    }

    const MACDirection direction_;
    uint32_t rate_ = 0;
    int32_t burst_ = 1;
    int32_t remaining_ = 0;  // of the current burst
    int32_t eventsToSkip_ = 0;
};

bool SetDropRate(const char* setter, int index, MACDirection direction, uint32_t rate,
                 int32_t burst) {
    const LockedAdapter adapter(setter, index);
    if (adapter.Get() == nullptr) {
        return false;
    }
    const bool transmit = direction == MACDirection::Transmit;
    if (rate > kFullDropRate) {
        const char* const unit = transmit ? "tenth's" : "tenths";
        Log("%s: Capping at %u %s of a percent drop rate. Rate passed was %u %s %%.\n", setter,
            kFullDropRate, unit, rate, unit);
        rate = kFullDropRate;
    }
    // Keeps the injector's burst_ - 1 from going below 0.
    burst = std::max(burst, 1);
    if (rate == 0) {
        MAC_RemoveHook(adapter.Get(), direction, kDropPriority);
    } else {
        FindOrAddHook<MACFIInjector>(adapter.Get(), direction, kDropPriority)->SetRate(rate, burst);
    }
    Log("MACFI: Setting %s drop rate to %u tenths of a percent in chunks of %d packet(s).\n",
        transmit ? "TX" : "RX", rate, burst);
    return true;
}

// ---- Latency -----------------------------------------------------------------------------------

class MACLatencyDelay : public HoldingHook {
  public:
    MACLatencyDelay(MACAdapter* owner, MACDirection direction, uint32_t hookPriority)
        : HoldingHook(
              owner, direction, hookPriority,
              InRangeOr(ConfigDB_GetInt32(kDefaultCapacity, "ethernet%d.%slatency.queuesize",
                                          owner->index, KeyPrefix(direction)),
                        1024, 4096, kDefaultCapacity),
              InRangeOr(ConfigDB_GetInt32(kDefaultTickMs, "vnet.latencyInterval"), 2, 200,
                        kDefaultTickMs)) {}

    // Frames remember when they came and not when they are due, so a new latency also applies to
    // those already in the queue.
    void SetLatency(int32_t latencyMs) { latencyUs_ = latencyMs * kUsPerMs; }

    MACStatus Process(const MACSGList& list, MACStatus status) override {
        if (direction_ == MACDirection::Transmit) {
            const size_t length = list.Length();
            // The new frame goes to the end of the queue before the oldest may leave, which keeps
            // the order. Between ticks, each call lets at most one due frame go.
            Hold(list, length);
            SendDue(1);
            return static_cast<MACStatus>(length);
        }
        if (status > 0) {
            Hold(list, status);
            status = 0;
        }
        if (IsDue()) {
            status = DeliverOldest(list);
        }
        adapter->rxHeld = adapter->rxReady = true;
        // Called even with a status of 0, because the shaper stands behind this hook and may have
        // a held frame of its own to deliver.
        return MAC_ReceiveBehind(*this, list, status);
    }

  private:
    static constexpr int32_t kDefaultCapacity = 2048;
    static constexpr int32_t kDefaultTickMs = 4;

    bool IsDue() const { return !IsEmpty() && OldestAgeUs() >= latencyUs_; }

    // The queue is in order of arrival, so the first frame that isn't due ends the loop. Tick
    // passes framesPerTick_: 256 when the key is unset, but 512 when its value lies outside 1 to
    // 1024.
    void SendDue(int32_t maxFrames) {
        for (; maxFrames > 0 && IsDue(); maxFrames--) {
            SendOldest();
        }
    }

    void Tick() override {
        if (direction_ == MACDirection::Transmit) {
            SendDue(framesPerTick_);
        } else if (IsDue()) {
            adapter->rxHeld = adapter->rxReady = true;
            MAC_ReceiveReady(adapter);
        }
    }

    // A long backlog mustn't hold up the main thread.
    const int32_t framesPerTick_ =
        InRangeOr(ConfigDB_GetInt32(256, "vnet.latencyBurstPkts"), 1, 1024, 512);
    int64_t latencyUs_ = 0;
};

bool SetLatency(const char* setter, int index, MACDirection direction, int32_t latencyMs) {
    const LockedAdapter adapter(setter, index);
    if (adapter.Get() == nullptr) {
        return false;
    }
    const bool transmit = direction == MACDirection::Transmit;
    const uint32_t priority = transmit ? kTxLatencyPriority : kRxLatencyPriority;
    auto* const delay = FindOrAddHook<MACLatencyDelay>(adapter.Get(), direction, priority);
    // Must be caught before the range check below, which would turn -1 into 20 ms. Removing the
    // hook destroys its queue, so the transmit side is emptied first.
    if (latencyMs == kMACInjectionOff) {
        if (transmit) {
            delay->SendAll();
        }
        MAC_RemoveHook(adapter.Get(), direction, priority);
        return true;
    }
    latencyMs = InRangeOr(latencyMs, 4, kMACMaxLatencyMs, 20);
    delay->SetLatency(latencyMs);
    Log(transmit ? "MACLatency: Setting TX latency %d succeed. \n"
                 : "MACLatency: Setting RX latency %d succeed.\n",
        latencyMs);
    return true;
}

}  // namespace

// __func__ hands down the public name, so that the log shows which setter was called.
bool MACBW_SetTxLimit(int index, int32_t limitKbps) {
    return SetLimit(__func__, index, MACDirection::Transmit, limitKbps);
}
bool MACBW_SetRxLimit(int index, int32_t limitKbps) {
    return SetLimit(__func__, index, MACDirection::Receive, limitKbps);
}

bool MACFI_SetTxPacketDropRate(int index, uint32_t rate, int32_t burst) {
    return SetDropRate(__func__, index, MACDirection::Transmit, rate, burst);
}
bool MACFI_SetRxPacketDropRate(int index, uint32_t rate, int32_t burst) {
    return SetDropRate(__func__, index, MACDirection::Receive, rate, burst);
}

bool MACLatency_SetTxLatency(int index, int32_t latencyMs) {
    return SetLatency(__func__, index, MACDirection::Transmit, latencyMs);
}
bool MACLatency_SetRxLatency(int index, int32_t latencyMs) {
    return SetLatency(__func__, index, MACDirection::Receive, latencyMs);
}
