// A file descriptor with one owner, closed with it.
#pragma once

#include <unistd.h>

#include <utility>

class Descriptor {
  public:
    Descriptor() = default;
    explicit Descriptor(int fd) : fd_(fd) {}  // takes it; negative for none
    Descriptor(Descriptor&& other) noexcept : fd_(other.Take()) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        Reset(other.Take());
        return *this;
    }
    ~Descriptor() { Reset(); }

    explicit operator bool() const { return fd_ >= 0; }
    int Get() const { return fd_; }
    int Take() { return std::exchange(fd_, -1); }
    void Reset(int fd = -1) {
        if (const int old = std::exchange(fd_, fd); old >= 0) {
            close(old);
        }
    }

  private:
    int fd_ = -1;
};
