// Reading and writing descriptors within a time.
//
// The time is the caller's for the whole call, by the monotonic clock; signals don't extend it. The
// descriptor may block or not. False leaves the reason in errno: ETIMEDOUT when the time ran out, 0
// at the end of the stream.
#pragma once

#include <sys/socket.h>

#include <cstddef>

// Until there is something to read (the end of the stream counts), or room to write.
[[nodiscard]] bool FdUtil_WaitReadable(int fd, int timeoutMs);
[[nodiscard]] bool FdUtil_WaitWritable(int fd, int timeoutMs);

// True when all bytes arrived or went. `done` is their number in any case and may be null.
[[nodiscard]] bool FdUtil_ReadFully(int fd, void* buffer, size_t length, size_t* done,
                                    int timeoutMs);
[[nodiscard]] bool FdUtil_WriteFully(int fd, const void* data, size_t length, size_t* done,
                                     int timeoutMs);

// The bytes that can be read at once; 0 also on failure.
size_t FdUtil_CountReadable(int fd);

[[nodiscard]] bool FdUtil_SetNonBlocking(int fd);

// Connects a non-blocking socket.
[[nodiscard]] bool FdUtil_Connect(int socket, const sockaddr* address, socklen_t length,
                                  int timeoutMs);
