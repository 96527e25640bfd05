#include "devices/keyboard/keyboardQueue.h"

#include <algorithm>

#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"

void KeyboardQueue::Store(uint32_t place, std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes) {
        data_[place++ % kSize] = byte;
    }
    count_ += static_cast<uint32_t>(bytes.size());
}

void KeyboardQueue::Append(std::span<const uint8_t> bytes) {
    if (bytes.size() <= kSize - count_) {
        Store(first_ + count_, bytes);
    }
}

void KeyboardQueue::Prepend(std::span<const uint8_t> bytes) {
    if (bytes.size() <= kSize - count_) {
        first_ = (first_ - static_cast<uint32_t>(bytes.size())) % kSize;
        Store(first_, bytes);
        numAnswers_ += static_cast<uint32_t>(bytes.size());
    }
}

uint8_t KeyboardQueue::Take() {
    VERIFY(count_ != 0);
    const uint8_t byte = data_[first_];
    first_ = (first_ + 1) % kSize;
    count_--;
    numAnswers_ -= numAnswers_ != 0 ? 1 : 0;
    return byte;
}

bool KeyboardQueue::Checkpoint(CheckpointState* state, int index) {
    std::ranges::rotate(data_, data_ + first_);
    first_ = 0;
    uint32_t count = count_;
    Checkpoint_Uint32(state, {"queueCount", index}, &count);
    if (count > kSize ||
        (count != 0 && !Checkpoint_Block(state, {"queueData", index}, data_, count))) {
        return false;
    }
    count_ = count;
    return true;
}
