// What the poll implementations share: registrations, queues, wake-ups and the passes of the loops.
//
// An implementation derives from PollLoop and decides under which locks a callback runs. One loop
// object is installed at a time (lib/poll/poll.h).
//
// Everything is guarded by the poll lock, which is released around callbacks and waits: callbacks
// may register, remove and run nested loops. What a pass found due or ready may therefore be gone,
// moved or dealt with when its turn comes, so each callback is looked at again right before it
// runs. Whatever is due at the begin of a step gets its turn before the loop looks for more.
#pragma once

#include <poll.h>

#include <atomic>
#include <compare>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/poll/poll.h"

class PollLoop {
  public:
    virtual ~PollLoop();
    PollLoop(const PollLoop&) = delete;
    PollLoop& operator=(const PollLoop&) = delete;

    // The table of an implementation whose init slot installs a new loop object.
    static PollImpl Table(void (*init)());
    static void Install(std::unique_ptr<PollLoop> loop);

  protected:
    // Which class masks a removal finds.
    enum class MaskMatch { Equal, Overlapping };

    // `maxDescriptors` is the limit of each class.
    PollLoop(const char* lockName, size_t maxDescriptors, MaskMatch maskMatch);

    static constexpr int kClasses = 31;
    static constexpr int kVirtualQueue = 31;  // timers in virtual time
    static constexpr uint64_t kAnyWait = UINT64_MAX;

    struct Identity {
        PollCallbackFn fn;
        PollCallbackType type;
        uint32_t flags;
        PollClassMask mask;
        void* clientData;
        std::strong_ordering operator<=>(const Identity& other) const;
    };

    // The order in which callbacks get their turn: earliest first, of equals the newest.
    struct Place {
        int64_t dueUs = 0;  // 0 for all but timers
        uint64_t order = 0;
        bool operator==(const Place&) const = default;
        bool operator<(const Place& other) const {
            return dueUs != other.dueUs ? dueUs < other.dueUs : order > other.order;
        }
    };

    struct Registration;
    using Ref = std::shared_ptr<Registration>;
    struct ByIdentity {
        using is_transparent = void;
        bool operator()(const Ref& a, const Ref& b) const { return a->id < b->id; }
        bool operator()(const Ref& a, const Identity& b) const { return a->id < b; }
        bool operator()(const Identity& a, const Ref& b) const { return a < b->id; }
    };
    using Registry = std::multiset<Ref, ByIdentity>;

    enum class State : uint8_t {
        Waiting,  // for its time, its descriptor or the next pass
        Taken,    // a one-shot whose turn it is; the first thread that has its locks runs it
        Started,  // a one-shot whose function has been called
        Removed,
    };

    struct Registration : std::enable_shared_from_this<Registration> {
        ~Registration() { MXUser_DestroyRecLock(lock); }
        bool Periodic() const { return (id.flags & PollFlagPeriodic) != 0; }

        Identity id;
        MXUserRecLock* lock = nullptr;  // holds a reference; may be null
        void* extra = nullptr;          // of timers in stretched real time
        int fd = -1;
        int64_t periodUs = 0;
        Place place;
        uint32_t queues = 0;  // bit n: is in timers_[n]
        int timesBusy = 0;    // how often in a row its lock was held elsewhere
        bool listed = false;  // in the registry, at `self`
        Registry::iterator self;
        std::atomic<State> state = State::Waiting;
        // The newest wait when this was registered or last returned. What that wait or an earlier
        // one says about the descriptor may be out of date.
        std::atomic<uint64_t> staleWait = 0;
    };

    using Queue = std::map<Place, Registration*>;
    struct Due {
        Place place;
        Ref callback;
    };
    struct Slot {
        Registration* reader = nullptr;
        Registration* writer = nullptr;
    };
    struct Class {
        std::vector<pollfd> polled;
        std::vector<Slot> slots;  // in step with `polled`
        Queue passes;
        uint64_t changes = 0;  // counts what asks for another pass at once
        bool busy = false;     // this pass found a callback's lock held elsewhere
    };

    // ---- What an implementation decides. Called with the poll lock held, unless it says else.

    // The loop itself, without the poll lock.
    virtual void Loop(bool loop, const PollExitFlag* exitFlag, int pollClass, uint32_t timeoutUs);
    // Runs a callback whose turn it is: Take, then Unlock, Start, the function, End and Lock, then
    // Finish. False, and nothing changed, when its lock is held elsewhere and it must wait.
    virtual bool Run(const Ref& callback, int64_t nowUs, uint64_t wait) = 0;
    virtual bool LockingEnabled() const = 0;
    virtual void BeginPass(int /*pollClass*/) {}
    // Enters a timer of one of the virtual types.
    virtual void AddVirtual(Registration& timer, int64_t delayUs) = 0;
    virtual void RunVirtualTimers(int /*pollClass*/) {}
    // True when a real-time timer that is due has moved to virtual time instead.
    virtual bool MoveToVirtualTime(Registration&, int64_t /*nowUs*/) { return false; }
    virtual void VirtualTimersChanged() {}  // without the poll lock
    // A polled descriptor turned out to be closed. Must take it out of the class.
    virtual void DescriptorClosed(int pollClass, size_t slot, const pollfd& polled) = 0;

    // ---- Tools for that, with the poll lock held unless they say else.

    void Lock() { MXUser_AcquireExclLock(lock_.get()); }
    void Unlock() { MXUser_ReleaseExclLock(lock_.get()); }

    PollStatus Add(const Identity& id, int64_t info, MXUserRecLock* lock,
                   void* extra);  // without it

    // A one-shot leaves its queues and descriptors, a periodic timer gets its next time.
    void Take(Registration& callback, int64_t nowUs);
    // Without the poll lock, with the callback's own locks: true when its function is to be called.
    static bool Start(Registration& callback, uint64_t wait);
    void End(Registration& callback) { callback.staleWait = waits_.load(); }
    void Finish(Registration& callback);

    // False when a one-shot had already started.
    bool Discard(const Ref& callback);
    void DropSlot(int pollClass, size_t slot);

    static int64_t NowUs();  // monotonic
    void Enqueue(Registration& timer, uint32_t queues, int64_t dueUs);
    void Dequeue(Registration& timer);
    // What is due in a queue; periodic callbacks also when they are due within the window.
    static std::vector<Due> CollectDue(const Queue& queue, int64_t nowUs, int64_t windowUs);
    static bool StillDue(const Due& due) {
        return due.callback->state == State::Waiting && due.callback->place == due.place;
    }

    void Wake(PollClassMask mask);    // loops that wait
    void Notify(PollClassMask mask);  // the same, and the next wait of the others ends at once

    Registry registry_;
    Queue timers_[32];  // by class, and kVirtualQueue
    Class classes_[kClasses];

  private:
    struct Waiter;

    static void Exit();
    bool Remove(const Identity& id, bool anyClientData, void** clientData);
    void NotifyChange(PollClassMask mask);

    bool AddDescriptor(Registration& callback);
    void Unlink(Registration& callback);
    void Delist(Registration& callback);
    void RunPassCallbacks(int pollClass);
    void RunTimers(int pollClass);
    void Wait(int pollClass, int64_t timeoutUs);
    void Dispatch(int pollClass, const pollfd& polled, size_t hint, uint64_t wait);
    Waiter* TakeWaiter();

    // How many changes of each class the calling thread knew of when it last returned from a wait.
    // Whatever came later, even between two calls of the loop, makes its next wait end at once.
    static inline constinit thread_local uint64_t knownChanges_[kClasses] = {};

    const std::unique_ptr<MXUserExclLock> lock_;
    const size_t maxDescriptors_;
    const MaskMatch maskMatch_;
    uint64_t lastOrder_ = 0;
    std::atomic<uint64_t> waits_ = 0;  // number of the newest wait; changes under the poll lock
    std::vector<std::unique_ptr<Waiter>> waiters_;
};
