// Memory for sector data, aligned as direct I/O needs it. It starts out with arbitrary contents.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>

class DiskLibSectorBuffer {
  public:
    explicit DiskLibSectorBuffer(size_t bytes)
        : data_(static_cast<uint8_t*>(::operator new(bytes, kAlignment))) {}

    uint8_t* Data() const { return data_.get(); }

  private:
    static constexpr std::align_val_t kAlignment{4096};
    struct Free {
        void operator()(uint8_t* data) const { ::operator delete(data, kAlignment); }
    };

    std::unique_ptr<uint8_t, Free> data_;
};
