// Log lines kept in memory: those that can't be written yet, and those that a throttled file holds
// back.
//
// A fixed number of bytes that always holds the most recent lines. Records are in front of the
// text, so that a line that comes out later carries the time and thread of when it was logged.
// A ring has no lock of its own and allocates nothing.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

// What is known of a piece of text when it is logged; from it each output makes its own prefix.
struct LogLineRecord {
    uint8_t level;
    bool lineStart;     // the piece begins a line and gets a prefix
    bool continuation;  // the line isn't the first of its message
    char designator;    // the level's
    char threadName[32];
    char date[48];         // "2026-12-26T06:29:00"
    char milliseconds[8];  // ".123"
    char offset[8];        // from UTC: "+01:00", or "Z"
};

class LogRing {
  public:
    static constexpr uint32_t kSize = 65536;

    // Leaves the memory of the text untouched; most rings never hold any. Constants must have it.
    constexpr LogRing() {
        if (std::is_constant_evaluated()) {
            std::fill_n(bytes_, kSize, '\0');
        }
    }

    // Adds a piece, dropping the oldest lines that stand in its way. Text that can't fit at all is
    // ignored.
    void Push(const LogLineRecord& record, std::string_view text);

    // Takes the oldest piece, cut to `size` bytes. Returns its length; 0 when the ring is empty.
    size_t Pop(LogLineRecord* record, char* text, size_t size);

    uint32_t Count() const { return count_; }  // pieces
    void Clear() { read_ = used_ = count_ = 0; }

  private:
    struct Header {
        uint32_t length;
        LogLineRecord record;
    };

    Header Oldest() const;
    void DropOldest();
    void CopyIn(const void* from, size_t length);
    void CopyOut(uint32_t at, void* to, size_t length) const;

    uint32_t read_ = 0;  // offset of the oldest piece
    uint32_t used_ = 0;  // bytes in use from there on, around the end
    uint32_t count_ = 0;
    char bytes_[kSize];
};
