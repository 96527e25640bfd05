/*
 * Turns transfers that end in a callback into steps that a coroutine can await. Each step keeps a
 * Completion in its own frame, starts the operation with a pointer to it, and awaits it.
 * Transfers, syncs and requests to the parent all end in Completion::Finish, which takes the
 * chain's lock, stores the result and resumes the step if it waits already. ExtentWaiters works
 * apart from this, as a queue in which tasks wait for each other.
 */
#include "lib/disklib/common/extentTask.h"

#include <cerrno>

#include "lib/disklib/diskLibOptions.h"
#include "lib/disklib/encryptedIO.h"

namespace {

// The end of one operation, which may come before anybody waits for it, and on any thread.
struct Completion {
    struct Awaiter {
        // True if the operation ended inside the call that started it. The task then goes on
        // without suspending, and Finish has found no waiter to resume.
        bool await_ready() const { return completion->finished; }
        void await_suspend(std::coroutine_handle<> task) const { completion->waiter = task; }
        DiskLibError await_resume() const { return completion->result; }

        Completion* completion;
    };

    Awaiter Wait() { return {this}; }

    static void Finish(void* data, DiskLibError result) {
        auto* const completion = static_cast<Completion*>(data);
        // The callback may come on any thread, and the resumed task runs inside this scope, so it
        // has the lock that it needs.
        const DiskChainLockScope scope(completion->extent->lock);
        completion->finished = true;
        completion->result = result;
        if (completion->waiter) {
            // This may run the step to its end and free the frame that holds the Completion, so
            // nothing may touch it afterwards.
            completion->waiter.resume();
        }
    }

    static void TransferDone(void* data, uint32_t, uint64_t bytes, ObjLibError error) {
        // A transfer that ends early without an error still fails: 512 bytes out of an expected
        // 4096 give OBJLIB_READ_EOF.
        const bool isShort =
            !ObjLib_Failed(error) && bytes < static_cast<Completion*>(data)->expectedBytes;
        Finish(data, DiskLib_MakeErrorFromObjLib(isShort ? OBJLIB_READ_EOF : error));
    }

    DiskExtent* extent;
    uint64_t expectedBytes;
    bool finished = false;
    DiskLibError result = DISKLIB_SUCCESS;
    std::coroutine_handle<> waiter;
};

}  // namespace

void ExtentWaiters::WakeAll() {
    // A woken task may call this in its turn. The outermost call does the work, so that the stack
    // doesn't grow with the number of tasks.
    wakeAgain_ = true;
    // If A and B wait and A calls this when it is resumed, that inner call leaves its mark in
    // `wakeAgain_` and returns. B is resumed next, and then the loop takes another round for
    // whoever has queued up meanwhile.
    if (std::exchange(waking_, true)) {
        return;
    }
    while (std::exchange(wakeAgain_, false)) {
        // The list is taken out first, because a resumed task may find its condition still false
        // and wait again. It then joins the next round, and the list being walked doesn't change.
        for (const std::coroutine_handle<> task : std::exchange(tasks_, {})) {
            task.resume();
        }
    }
    waking_ = false;
}

ExtentStep ExtentTask_Transfer(DiskExtent* extent, ObjLibHandle object,
                               std::span<const iovec> entries, bool write, uint64_t offsetBytes,
                               uint64_t bytes, const std::shared_ptr<CryptoDataKey>& dataKey,
                               uint64_t cipherSector) {
    Completion completion = {extent, bytes};
    const ObjLibIORequest request = {.entries = entries,
                                     .write = write,
                                     .offset = offsetBytes,
                                     .size = bytes,
                                     .done = Completion::TransferDone,
                                     .clientData = &completion};
    // The step's result comes through TransferDone, so the returned value is dropped.
    static_cast<void>(DiskLibEncryptedQueue(dataKey, object, request, cipherSector));
    co_return co_await completion.Wait();
}

ExtentStep ExtentTask_Read(DiskExtent* extent, ObjLibHandle object, void* buffer, size_t bytes,
                           uint64_t offsetBytes) {
    const iovec entry = {buffer, bytes};
    // `entry` is gone when the caller awaits the step, which is allowed since the entries are
    // borrowed for the call alone.
    return ExtentTask_Transfer(extent, object, {&entry, 1}, false, offsetBytes, bytes, nullptr, 0);
}

ExtentStep ExtentTask_Write(DiskExtent* extent, ObjLibHandle object, const void* buffer,
                            size_t bytes, uint64_t offsetBytes) {
    const iovec entry = {const_cast<void*>(buffer), bytes};
    return ExtentTask_Transfer(extent, object, {&entry, 1}, true, offsetBytes, bytes, nullptr, 0);
}

ExtentStep ExtentTask_Sync(DiskExtent* extent, ObjLibHandle object) {
    // With 0 bytes expected, TransferDone can't take the sync for a short transfer.
    Completion completion = {extent, 0};
    static_cast<void>(ObjLib_StartSync(object, Completion::TransferDone, &completion));
    co_return co_await completion.Wait();
}

ExtentStep ExtentTask_ReadParent(DiskExtent* extent, DiskRoute route, uint64_t sector,
                                 uint64_t count, void* buffer) {
    if (count == 0) {
        co_return DISKLIB_SUCCESS;
    }
    IOVector request;
    iovec entry;
    IOV_InitSingleEntry(&request, &entry, sector, count, DISKLIB_SECTOR_SIZE, buffer, true);
    Completion completion = {extent, request.numBytes};
    route.forward(route.WithoutHook(), extent, request,
                  DiskLibIOCounter_Create(request.numBytes, Completion::Finish, &completion),
                  DiskPieceSource::Parent);
    co_return co_await completion.Wait();
}

TaskStep<bool> ExtentTask_ParentHasData(DiskExtent* extent, DiskRoute route, uint64_t sector,
                                        uint64_t count) {
    if (route.findData == nullptr) {
        co_return false;
    }
    bool hasData = false;
    // `route` is this step's own copy, so the caller's stays as it was. The hook points into the
    // frame, which lasts until the answer is there.
    route.forward = route.findData;
    route.hook = &hasData;
    iovec marker = {IOV_ZERO_MARKER, 0};
    const IOVector request = {.startSector = sector,
                              .numSectors = count,
                              .numBytes = count * DISKLIB_SECTOR_SIZE,
                              .numEntries = 1,
                              .read = true,
                              .entries = &marker};
    Completion completion = {extent, request.numBytes};
    route.forward(route, extent, request,
                  DiskLibIOCounter_Create(request.numBytes, Completion::Finish, &completion),
                  DiskPieceSource::Parent);
    const DiskLibError error = co_await completion.Wait();
    // After a failure the contents are unknown and count as data, since taking them for zeros
    // could hide what the parent holds.
    co_return hasData || DiskLib_Failed(error);
}
