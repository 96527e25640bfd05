// One of the zlib streams that a client keeps open for the whole session: what it has seen once
// costs little the next time.
#pragma once

#include <zlib.h>

#include <cstdint>
#include <span>
#include <vector>

class VNCDeflate {
  public:
    VNCDeflate() = default;
    ~VNCDeflate();
    VNCDeflate(const VNCDeflate&) = delete;
    VNCDeflate& operator=(const VNCDeflate&) = delete;

    // Appends the compressed bytes, all that the client needs to have the input back. The level is
    // zlib's, 1 to 9. False when memory runs out.
    [[nodiscard]] bool Compress(std::span<const uint8_t> input, int level,
                                std::vector<uint8_t>* output);

  private:
    z_stream stream_ = {};
    int level_ = 0;  // 0: not open yet
};
