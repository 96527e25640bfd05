// The bytes that a PS/2 device has for the guest. Changed under the keyboard's lock; the count may
// be read without it.
#pragma once

#include <atomic>
#include <cstdint>
#include <span>

struct CheckpointState;

class KeyboardQueue {
  public:
    static constexpr uint32_t kSize = 4096;

    uint32_t Count() const { return count_; }

    // Bytes belong together: when they don't all fit, none is taken.
    void Append(std::span<const uint8_t> bytes);
    void Prepend(std::span<const uint8_t> bytes);  // ahead of those that wait: an answer
    bool HasAnswer() const { return numAnswers_ != 0; }
    uint8_t Take();  // there must be one
    void Clear() { count_ = numAnswers_ = 0; }

    // `index` tells the queues of a group apart.
    [[nodiscard]] bool Checkpoint(CheckpointState* state, int index);

  private:
    void Store(uint32_t place, std::span<const uint8_t> bytes);

    uint32_t first_ = 0;
    std::atomic<uint32_t> count_ = 0;
    uint32_t numAnswers_ = 0;  // of these bytes
    uint8_t data_[kSize] = {};
};
