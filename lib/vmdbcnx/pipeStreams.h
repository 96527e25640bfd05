// Pipes of the tree database over sockets.
#pragma once

#include <memory>

#include "lib/vmdb/pipe.h"

struct SSLSock;

// The pipe owns the stream and closes it. The descriptor must be non-blocking. A TLS handshake that
// isn't complete yet goes on while the pipe reads and writes.
std::unique_ptr<VmdbPipe> VmdbPipeStreams_Create(int fd);
std::unique_ptr<VmdbPipe> VmdbPipeStreams_Create(SSLSock* socket);
