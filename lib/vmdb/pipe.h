// The stream under a connection of the tree database: it frames texts into messages, buffers both
// directions, and moves bytes when it is asked to.
//
// A message is a run of tokens and a NUL. A token is the length of its text in hexadecimal ("%x"),
// a blank, and the text, which holds no NUL:
//
//     31 20 41  32 20 42 43  00      "A", "BC", end
//
// A message can be read once it is complete. Pipes have no lock: the connection's guards them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "lib/vmdb/vmdbError.h"

enum class VmdbPipeDirection { Read, Write };

class VmdbPipe {
  public:
    virtual ~VmdbPipe() = default;  // closes the stream

    // These never block. After a failure the pipe is broken for good, except after
    // VMDB_PIPE_WOULD_BLOCK (an earlier message is still being written, or no message is complete)
    // and VMDB_BUFFER_TOO_SMALL.
    virtual VmdbError WriteStr(std::string_view text) = 0;  // to the message that Flush ends
    virtual VmdbError Flush() = 0;                          // does nothing for an empty message
    // VMDB_FALSE when the token ended the last complete message, and VMDB_BUFFER_TOO_SMALL, with
    // the token left in place, when it has more than `maxLength` bytes.
    virtual VmdbError ReadStr(std::string* text, size_t maxLength) = 0;
    // Moves what can be moved. VMDB_FALSE when that is nothing.
    virtual VmdbError ProcessIO() = 0;

    // Blocks until a message is readable (Read) or the last one is written (Write). VMDB_TIMED_OUT
    // when nothing moves for that long.
    virtual VmdbError BlockTimeout(VmdbPipeDirection direction, int64_t timeoutMs) = 0;

    // The peer of a local socket can't send any more, and the end of what it has sent is no
    // failure.
    virtual void EndReading() = 0;

    virtual bool IsReadable() const = 0;    // a complete message is buffered
    virtual bool IsWriterIdle() const = 0;  // all that was flushed has been handed to the stream
    virtual bool IsBroken() const = 0;
    virtual int GetEvent(VmdbPipeDirection direction) const = 0;  // the descriptor to poll
};
