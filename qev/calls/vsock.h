// Stream sockets between the guest and this process, for those who can't include the owner's own
// headers. Once made they are like all others (lib/asyncsocket/asyncSocket.h).
#pragma once

#include "lib/asyncsocket/asyncSocket.h"

// A listener on the process's port. Null, with the errno in `error`, when there is none; so it is
// without a device through which the guest could connect. Main thread.
AsyncSocket* AsyncSocketQEV_Listen(uint32_t port, AsyncSocketConnectFn accept, void* clientData,
                                   const AsyncSocketPollParams* poll, int* error);
// A socket that connects to a port of the guest, and calls `connected` when it has; its error
// handler hears when it can't. Otherwise the same.
AsyncSocket* AsyncSocketQEV_Connect(uint32_t port, AsyncSocketConnectFn connected, void* clientData,
                                    const AsyncSocketPollParams* poll, int* error);
