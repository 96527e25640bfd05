// Asynchronous sockets (lib/asyncsocket/asyncSocket.h) over connections from the guest. They are
// made by AsyncSocketQEV_Listen (qev/calls/vsock.h).
//
// Their lock is the default device lock, whatever lock the poll parameters name.
#pragma once

#include <string>

#include "qev/calls/vsock.h"

struct CheckpointState;

// Saves a socket with its queued data, or makes it again: as `*asock`, with `accept` for a
// listener. The sockets beneath must have been restored before.
[[nodiscard]] bool AsyncSocketQEV_Checkpoint(AsyncSocket** asock, AsyncSocketConnectFn accept,
                                             void* clientData, const AsyncSocketPollParams* poll,
                                             CheckpointState* state, int index);
// Before a machine is saved: does what waits for the poll loop now.
void AsyncSocketQEV_Sync(AsyncSocket* asock);
