// Work queues that wake a poll loop through an event descriptor.
#include "lib/vmdb/wqPool.h"

#include <sys/eventfd.h>

#include <algorithm>
#include <deque>
#include <map>
#include <utility>

#include "lib/lock/lockRanks.h"
#include "lib/lock/userLock.h"
#include "lib/misc/descriptor.h"
#include "lib/misc/host/eventfd.h"
#include "lib/panic/panic.h"
#include "lib/vmdbpoll/onPoll.h"

// Its descriptor is registered for as long as it lives.
struct WQPoll {
    ~WQPoll();

    std::shared_ptr<VmdbOnPoll> poll;
    Descriptor event;
    std::deque<WQPollEntry*> signalled;  // under the pool's lock
};

struct WQPollEntry {
    std::shared_ptr<WQPoll> queue;
    std::function<void()> function;
    bool signalled = false;  // under the pool's lock
};

namespace {

// The poll loop is never called under the pool's lock.
struct Pool {
    MXUserExclLock* const lock = MXUser_CreateExclLock("vmdbWqpoolLock", kLeafRank);
    // A poll callback may still come after its queue has gone. It therefore finds the queue here,
    // by the address that it gets, and never follows that address itself.
    std::map<const void*, std::weak_ptr<WQPoll>> byAddress;
    std::map<const VmdbOnPoll*, std::weak_ptr<WQPoll>> byAdaptor;
};

Pool& ThePool() {
    static Pool* const pool = new Pool;  // other threads may still use it while the process exits
    return *pool;
}

template <typename Table>
std::shared_ptr<WQPoll> Find(const Table& table, typename Table::key_type key) {
    const ExclLockScope locked(ThePool().lock);
    const auto found = table.find(key);
    return found == table.end() ? nullptr : found->second.lock();
}

void WQPoolPollCb(void* address) {
    const std::shared_ptr<WQPoll> queue = Find(ThePool().byAddress, address);
    if (queue == nullptr) {
        return;
    }
    uint64_t count;
    static_cast<void>(
        Eventfd_Read(queue->event.Get(), &count));  // a nested pass may have been first

    // Entries that are signalled from now on wait for the next pass, so that they can't starve the
    // loop's other callbacks.
    size_t due = SIZE_MAX;
    for (;;) {
        ExclLockScope locked(ThePool().lock);
        due = std::min(due, queue->signalled.size());
        if (due-- == 0) {
            return;
        }
        WQPollEntry* const entry = queue->signalled.front();
        queue->signalled.pop_front();
        entry->signalled = false;
        const std::function<void()> function = entry->function;
        locked.Release();
        function();
    }
}

}  // namespace

WQPoll::~WQPoll() {
    poll->RemoveFdCallback(VmdbOnPoll::kRead, WQPoolPollCb, this);
    Pool& pool = ThePool();
    const ExclLockScope locked(pool.lock);
    pool.byAddress.erase(this);
    std::erase_if(pool.byAdaptor, [](const auto& row) { return row.second.expired(); });
}

VmdbError WQPoolAllocPoll(const std::shared_ptr<VmdbOnPoll>& poll, std::function<void()> function,
                          std::unique_ptr<WQPollEntry>* entry) {
    entry->reset();
    Pool& pool = ThePool();
    std::shared_ptr<WQPoll> queue = Find(pool.byAdaptor, poll.get());
    if (queue == nullptr) {
        // Two threads that come here at once make a queue each, which does no harm.
        queue = std::make_shared<WQPoll>();
        queue->poll = poll;
        queue->event.Reset(Eventfd_Create(0, EFD_NONBLOCK | EFD_CLOEXEC));
        if (!queue->event || poll->AddFdCallback(VmdbOnPoll::kRead, WQPoolPollCb, queue.get(),
                                                 queue->event.Get()) < 0) {
            return VMDB_ERROR;
        }
        const ExclLockScope locked(pool.lock);
        pool.byAddress[queue.get()] = queue;
        pool.byAdaptor[poll.get()] = queue;
    }
    entry->reset(new WQPollEntry{std::move(queue), std::move(function)});
    return VMDB_SUCCESS;
}

void WQPoolFreeEntry(WQPollEntry* entry) {
    {
        const ExclLockScope locked(ThePool().lock);
        std::erase(entry->queue->signalled, entry);
    }
    delete entry;
}

void WQPoolSignal(WQPollEntry* entry) {
    {
        const ExclLockScope locked(ThePool().lock);
        if (std::exchange(entry->signalled, true)) {
            return;
        }
        entry->queue->signalled.push_back(entry);
    }
    VERIFY(Eventfd_Write(entry->queue->event.Get(), 1) == 0);
}

std::shared_ptr<VmdbOnPoll> WQPoolGetEntryPoll(const WQPollEntry* entry) {
    return entry->queue->poll;
}
