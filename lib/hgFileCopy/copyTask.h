// Coroutines for a copy, which waits for one answer of the guest after the other.
//
// They start at once and suspend only while an answer is outstanding, so that a loop over requests
// that are answered inside their call stays a loop. Arguments are taken by value. Everything runs
// on one thread.
#pragma once

#include <coroutine>
#include <functional>
#include <utility>

#include "lib/panic/panic.h"

// Runs on its own and frees itself.
struct CopyTask {
    struct promise_type {
        CopyTask get_return_object() { return {}; }
        std::suspend_never initial_suspend() { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { NOT_REACHED(); }
    };
};

// A part of a copy, whose caller awaits its status: an HgfsStatusCode.
class [[nodiscard]] CopyStep {
  public:
    struct promise_type {
        struct ResumeCaller : std::suspend_always {
            std::coroutine_handle<> await_suspend(
                std::coroutine_handle<promise_type> step) const noexcept {
                return step.promise().caller;
            }
        };

        CopyStep get_return_object() {
            return CopyStep(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_never initial_suspend() { return {}; }
        ResumeCaller final_suspend() noexcept { return {}; }
        void return_value(uint32_t status) { result = status; }
        void unhandled_exception() { NOT_REACHED(); }

        std::coroutine_handle<> caller = std::noop_coroutine();
        uint32_t result = 0;
    };

    CopyStep(CopyStep&& other) noexcept : step_(std::exchange(other.step_, nullptr)) {}
    ~CopyStep() {
        if (step_) {
            step_.destroy();
        }
    }

    bool await_ready() const { return step_.done(); }
    void await_suspend(std::coroutine_handle<> caller) const { step_.promise().caller = caller; }
    uint32_t await_resume() const { return step_.promise().result; }

  private:
    explicit CopyStep(std::coroutine_handle<promise_type> step) : step_(step) {}

    std::coroutine_handle<promise_type> step_;
};

// Waits until a call that was started says that it is done, inside itself or later. Lives in the
// coroutine's frame:
//     CopyAnswer answer;
//     Start([&answer] { answer.Arrive(); });
//     co_await answer;
class CopyAnswer {
  public:
    CopyAnswer() = default;
    CopyAnswer(const CopyAnswer&) = delete;
    CopyAnswer& operator=(const CopyAnswer&) = delete;

    void Arrive() {
        hasArrived_ = true;
        if (caller_) {
            std::exchange(caller_, nullptr).resume();
        }
    }
    bool await_ready() const { return hasArrived_; }
    void await_suspend(std::coroutine_handle<> caller) { caller_ = caller; }
    void await_resume() const {}

  private:
    std::coroutine_handle<> caller_;
    bool hasArrived_ = false;
};
