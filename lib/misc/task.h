// Coroutines for work that waits for one answer after the other.
//
// They start at once and suspend only while an answer is outstanding, so that a loop over requests
// that are answered inside their calls stays a loop, however long it is. Arguments that are needed
// after a suspension are taken by value. Nothing here locks.
#pragma once

#include <coroutine>
#include <utility>

#include "lib/panic/panic.h"

// Runs on its own and frees itself.
struct DetachedTask {
    struct promise_type {
        DetachedTask get_return_object() { return {}; }
        std::suspend_never initial_suspend() { return {}; }
        std::suspend_never final_suspend() noexcept { return {}; }
        void return_void() {}
        void unhandled_exception() { NOT_REACHED(); }
    };
};

// A part of a task, with a result. Its caller awaits it.
template <typename Result>
class [[nodiscard]] TaskStep {
  public:
    struct promise_type {
        struct ResumeCaller : std::suspend_always {
            std::coroutine_handle<> await_suspend(
                std::coroutine_handle<promise_type> step) const noexcept {
                return step.promise().caller;
            }
        };

        TaskStep get_return_object() {
            return TaskStep(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_never initial_suspend() { return {}; }
        ResumeCaller final_suspend() noexcept { return {}; }
        void return_value(Result value) { result = value; }
        void unhandled_exception() { NOT_REACHED(); }

        std::coroutine_handle<> caller = std::noop_coroutine();
        Result result = {};
    };

    TaskStep(TaskStep&& other) noexcept : step_(std::exchange(other.step_, nullptr)) {}
    ~TaskStep() {
        if (step_) {
            step_.destroy();
        }
    }

    bool await_ready() const { return step_.done(); }
    void await_suspend(std::coroutine_handle<> caller) const { step_.promise().caller = caller; }
    Result await_resume() const { return step_.promise().result; }

  private:
    explicit TaskStep(std::coroutine_handle<promise_type> step) : step_(step) {}

    std::coroutine_handle<promise_type> step_;
};
