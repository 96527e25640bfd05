// What goes out to the client: messages are built here, and handed to the owner of the connection
// in buffers that stay until they are sent.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <span>
#include <string_view>
#include <vector>

#include "lib/misc/encoding/bigEndian.h"

class VNCOutput {
  public:
    using SendFn = void (*)(void* me, const void* buffer, size_t length);

    void U8(uint8_t value) { building.push_back(value); }
    void U16(uint32_t value) { Number(static_cast<uint16_t>(value)); }
    void U32(uint32_t value) { Number(value); }
    void Zeros(size_t count) { building.resize(building.size() + count); }
    void Bytes(std::span<const uint8_t> bytes) {
        building.insert(building.end(), bytes.begin(), bytes.end());
    }
    void Text(std::string_view text) { building.insert(building.end(), text.begin(), text.end()); }
    // The length comes before what it counts: reserve its place, and fill it in afterwards.
    size_t Reserve(size_t count) {
        Zeros(count);
        return building.size() - count;
    }

    // Hands over what was built.
    void Flush(SendFn send, void* me);
    // False when it isn't one of the buffers being sent.
    bool Sent(const void* buffer);

    size_t inFlight() const { return inFlight_; }  // bytes being sent
    size_t total() const { return total_; }        // bytes handed over so far

    std::vector<uint8_t> building;

  private:
    template <typename T>
    void Number(T value) {
        const size_t at = Reserve(sizeof value);
        StoreBigEndian(building.data() + at, value);
    }

    std::deque<std::vector<uint8_t>> sending_;
    std::vector<uint8_t> spare_;  // the last buffer that came back
    size_t inFlight_ = 0;
    size_t total_ = 0;
};
