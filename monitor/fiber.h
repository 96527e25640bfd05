// A second stack for a thread: code that hands control back in the middle and goes on later.
//
// The thread resumes the fiber, which runs until it suspends itself. Both ends stay on one thread.
// A switch costs no system call; the signal mask is the thread's on both stacks.
#pragma once

#include <cstddef>

class Fiber {
  public:
    // `run` starts with the first Resume and never returns; a fiber that is done suspends itself
    // for good.
    Fiber(void (*run)(void* data), void* data);
    ~Fiber();  // while it is suspended. Nothing on its stack is destroyed.
    Fiber(const Fiber&) = delete;
    Fiber& operator=(const Fiber&) = delete;

    void Resume();   // from the thread's own stack
    void Suspend();  // from the fiber

  private:
    static void Start(Fiber* self);
    void Arrive();  // on the fiber's stack

    void (*run_)(void*);
    void* data_;
    char* stack_;  // behind a page that catches overflows
    // The saved stacks, while the other one is in use.
    void* threadTop_ = nullptr;
    void* fiberTop_;
    // What the sanitizers know of the two stacks.
    void* threadFakeStack_ = nullptr;
    void* fiberFakeStack_ = nullptr;
    const void* threadStack_ = nullptr;
    size_t threadStackBytes_ = 0;
    void* threadState_ = nullptr;
    void* fiberState_ = nullptr;
};
