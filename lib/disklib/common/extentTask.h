// Coroutines for the parts of a request that take several transfers, one after the other.
//
// They run only under their chain's lock, start at once, and suspend only where a transfer really
// is still under way. So a loop over transfers that complete inside their calls stays a loop,
// however long it is. Arguments that are needed after a suspension are taken by value.
#pragma once

#include <coroutine>
#include <memory>
#include <utility>
#include <vector>

#include "lib/disklib/extent.h"
#include "lib/panic/panic.h"

// Runs on its own and frees itself. It reports through the counter that it was given.
struct ExtentTask {
    struct promise_type {
        ExtentTask get_return_object() { return {}; }
        std::suspend_never initial_suspend() { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { NOT_REACHED(); }
    };
};

// A part of a task, with a result. Its caller awaits it.
class [[nodiscard]] ExtentStep {
  public:
    struct promise_type {
        struct ResumeCaller : std::suspend_always {
            std::coroutine_handle<> await_suspend(
                std::coroutine_handle<promise_type> step) const noexcept {
                return step.promise().caller;
            }
        };

        ExtentStep get_return_object() {
            return ExtentStep(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_never initial_suspend() { return {}; }
        ResumeCaller final_suspend() noexcept { return {}; }
        void return_value(DiskLibError error) { result = error; }
        void unhandled_exception() { NOT_REACHED(); }

        std::coroutine_handle<> caller = std::noop_coroutine();
        DiskLibError result = DISKLIB_SUCCESS;
    };

    ExtentStep(ExtentStep&& other) noexcept : step_(std::exchange(other.step_, nullptr)) {}
    ~ExtentStep() {
        if (step_) {
            step_.destroy();
        }
    }

    bool await_ready() const { return step_.done(); }
    void await_suspend(std::coroutine_handle<> caller) const { step_.promise().caller = caller; }
    DiskLibError await_resume() const { return step_.promise().result; }

  private:
    explicit ExtentStep(std::coroutine_handle<promise_type> step) : step_(step) {}

    std::coroutine_handle<promise_type> step_;
};

// Where tasks wait for each other, as threads do at a condition variable: whoever ends something
// that others may wait for wakes them all, and each tests its own condition again.
class ExtentWaiters {
  public:
    struct Awaiter : std::suspend_always {
        void await_suspend(std::coroutine_handle<> task) const { waiters->tasks_.push_back(task); }

        ExtentWaiters* waiters;
    };

    Awaiter Wait() { return {{}, this}; }
    // They go on in the order in which they came, inside this call.
    void WakeAll();

  private:
    std::vector<std::coroutine_handle<>> tasks_;
    bool waking_ = false;
    bool wakeAgain_ = false;
};

// One transfer on an object, through the data key if there is one, under the sector numbers from
// `cipherSector` on. The entries are borrowed for the call; their memory must outlive the step.
ExtentStep ExtentTask_Transfer(DiskExtent* extent, ObjLibHandle object,
                               std::span<const iovec> entries, bool write, uint64_t offsetBytes,
                               uint64_t bytes, const std::shared_ptr<CryptoDataKey>& dataKey,
                               uint64_t cipherSector);
// The same for metadata in one buffer.
ExtentStep ExtentTask_Read(DiskExtent* extent, ObjLibHandle object, void* buffer, size_t bytes,
                           uint64_t offsetBytes);
ExtentStep ExtentTask_Write(DiskExtent* extent, ObjLibHandle object, const void* buffer,
                            size_t bytes, uint64_t offsetBytes);
// What the sectors hold underneath this extent: the parent's data, or zeros.
ExtentStep ExtentTask_ReadParent(DiskExtent* extent, DiskRoute route, uint64_t sector,
                                 uint64_t count, void* buffer);
