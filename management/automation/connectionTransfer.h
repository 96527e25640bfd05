// Clients move with their machine to another process: so that they don't notice, the old process
// passes the new one their sockets, with what they have sent and not yet been answered.
//
// The old process is a client of the new one for this, and tells it three things a connection:
// the client's socket, each of its waiting requests, and the beginning of the next one.
#pragma once

#include <cstdint>
#include <span>

#include "lib/misc/descriptor.h"
#include "management/automation/automationInt.h"

// The old process's side: hands the connection over. Blocks, for 20 seconds a step at most. The
// caller closes the connection, which its client sees only if this has failed.
void VMAutomationTransferConnection(const VMAutomationConnectionPtr& connection);

// The new one's: serves a connection that has been handed over. `received` is the beginning of its
// next request, and `passedFd` a descriptor that came with it.
void VMAutomation_StartTransferredConnection(const VMAutomationConnectionPtr& connection,
                                             std::span<const uint8_t> received,
                                             Descriptor passedFd);
