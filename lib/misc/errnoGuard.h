// Keeps the caller's system error number across a scope.
//
// Calls that promise to leave errno alone (every log call, clean-up on an error path) open with
//     ErrnoGuard keep;
#pragma once

#include <cerrno>

class ErrnoGuard {
  public:
    ErrnoGuard() : saved_(errno) {}
    ~ErrnoGuard() { errno = saved_; }
    ErrnoGuard(const ErrnoGuard&) = delete;
    ErrnoGuard& operator=(const ErrnoGuard&) = delete;

  private:
    const int saved_;
};
