// Coroutines for a copy, which waits for one answer of the guest after the other.
//
// Everything runs on one thread.
#pragma once

#include <coroutine>
#include <cstdint>
#include <utility>

#include "lib/misc/task.h"

using CopyTask = DetachedTask;
using CopyStep = TaskStep<uint32_t>;  // its result is an HgfsStatusCode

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
