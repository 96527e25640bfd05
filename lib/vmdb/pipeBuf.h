// One direction of a pipe: the bytes that wait, and how they hold tokens and messages (pipe.h).
#pragma once

#include <string>
#include <string_view>

#include "lib/vmdb/vmdbError.h"

// A peer that never ends its message, or that asks for the same subtree a thousand times, must not
// take all memory. A machine's whole state has a few megabytes.
inline constexpr size_t kVmdbMaxMessageBytes = 64 << 20;

class VmdbPipeBuf {
  public:
    // ---- For sending. VMDB_NO_MEMORY when the message gets too long.
    VmdbError WriteStr(std::string_view text);
    void EndMessage() { bytes_ += '\0'; }
    bool IsEmpty() const { return bytes_.empty(); }
    // What hasn't been handed to the stream yet. Stays in place until it is consumed.
    std::string_view Pending() const { return std::string_view(bytes_).substr(position_); }
    void Consume(size_t count);

    // ---- For receiving
    VmdbError AddReceived(std::string_view bytes);  // VMDB_NO_MEMORY as above
    bool IsReadable() const { return messageEnd_ != std::string::npos; }
    // As VmdbPipe::ReadStr. VMDB_PIPE_READ_FAILED for what isn't a token of the first message.
    VmdbError ReadStr(std::string* text, size_t maxLength);

  private:
    void Drop(size_t count);

    std::string bytes_;
    size_t position_ = 0;                    // the next token, or the next byte to send
    size_t messageEnd_ = std::string::npos;  // the NUL of the first complete message
};
