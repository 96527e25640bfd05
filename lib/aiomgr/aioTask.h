// Coroutines over asynchronous I/O: what waits for one request after the other reads like code that
// blocks, and blocks nobody.
//
//     AIOTask<bool> IsLoaded(AIOHandle* drive) {
//         const AIOMgrError status = co_await AIO_IoctlValue(drive, CDROM_DRIVE_STATUS, 0);
//         co_return AIOMgr_SubError(status) == CDS_DISC_OK;
//     }
//     AIOAction Report(AIOHandle* drive) {
//         const bool loaded = co_await IsLoaded(drive);
//         Log("%d\n", loaded);
//     }
//
// A task runs when it is awaited, an action from its call on, and is on its own. Both go on where
// the AIO manager completes the request: within the call, in the poll loop, or on the thread that
// waits for the handle, without a lock. What a coroutine uses must live until it ends; whoever
// frees it waits first (AIOMgr_Wait, until there is nothing to wait for).
#pragma once

#include <coroutine>
#include <optional>
#include <utility>

#include "lib/aiomgr/aioMgr.h"
#include "lib/panic/panic.h"

struct AIOAction {
    struct promise_type {
        AIOAction get_return_object() { return {}; }
        std::suspend_never initial_suspend() noexcept { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { NOT_REACHED(); }
    };
};

template <typename T>
class [[nodiscard]] AIOTask {
  public:
    struct promise_type {
        struct ResumeCaller {
            bool await_ready() noexcept { return false; }
            std::coroutine_handle<> await_suspend(
                std::coroutine_handle<promise_type> task) noexcept {
                return task.promise().caller;
            }
            void await_resume() noexcept {}
        };

        AIOTask get_return_object() {
            return AIOTask(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_always initial_suspend() noexcept { return {}; }
        ResumeCaller final_suspend() noexcept { return {}; }
        void return_value(T result) { value = std::move(result); }
        void unhandled_exception() { NOT_REACHED(); }

        std::coroutine_handle<> caller;
        std::optional<T> value;
    };

    AIOTask(AIOTask&& other) noexcept : task_(std::exchange(other.task_, nullptr)) {}
    AIOTask& operator=(AIOTask&&) = delete;
    ~AIOTask() {
        if (task_) {
            task_.destroy();
        }
    }

    bool await_ready() const { return false; }
    std::coroutine_handle<> await_suspend(std::coroutine_handle<> caller) {
        task_.promise().caller = caller;
        return task_;
    }
    T await_resume() { return std::move(*task_.promise().value); }

  private:
    explicit AIOTask(std::coroutine_handle<promise_type> task) : task_(task) {}

    std::coroutine_handle<promise_type> task_;
};

// Starts a request with its completion and returns what the manager answered.
template <typename Start>
class AIOAwaiter {
  public:
    explicit AIOAwaiter(Start start) : start_(start) {}

    bool await_ready() const { return false; }
    // A request that is under way may have ended the coroutine, and this object, on return.
    void await_suspend(std::coroutine_handle<> caller) {
        caller_ = caller;
        const AIOMgrError error = start_(Done, this);
        if (error != AIOMGR_PENDING) {
            Done(this, 0, 0, error);
        }
    }
    AIOMgrError await_resume() const { return result_; }

  private:
    static void Done(void* data, uint32_t, uint64_t, AIOMgrError result) {
        auto* const awaiter = static_cast<AIOAwaiter*>(data);
        awaiter->result_ = result;
        awaiter->caller_.resume();
    }

    const Start start_;
    std::coroutine_handle<> caller_;
    AIOMgrError result_ = AIOMGR_SUCCESS;
};

// `argument` must live until the request is completed.
inline auto AIO_Ioctl(AIOHandle* file, uint64_t request, void* argument) {
    return AIOAwaiter([=](AIOMgrCompletionFn done, void* data) {
        return AIOMgr_Ioctl(file, request, argument, 0, done, data);
    });
}
// For requests that take a number.
inline auto AIO_IoctlValue(AIOHandle* file, uint64_t request, uintptr_t value) {
    return AIO_Ioctl(file, request, reinterpret_cast<void*>(value));
}

enum class AIODirection { Read, Write };
inline auto AIO_Transfer(AIOHandle* file, AIODirection direction, std::span<uint8_t> buffer,
                         uint64_t offset) {
    return AIOAwaiter([=](AIOMgrCompletionFn done, void* data) {
        const iovec entry = {buffer.data(), buffer.size()};
        return AIOMgr_Queue(file, {.entries = {&entry, 1},
                                   .write = direction == AIODirection::Write,
                                   .offset = offset,
                                   .size = buffer.size(),
                                   .done = done,
                                   .clientData = data});
    });
}
