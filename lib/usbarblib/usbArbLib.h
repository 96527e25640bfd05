// The client side of the host's USB arbitrator: its records.
//
// A closed client's record stays in its list until the poll loop frees it, so that a client may
// close itself inside one of its own callbacks. The closing code marks the client closed and, when
// `cleanupScheduled` isn't set yet, sets it and registers UsbArbLibFreeClosedClientsCb as a
// one-shot real-time callback without delay, with the library's lock.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <vector>

struct MXUserRecLock;

struct UsbArbLibClient {
    bool open = false;  // from registration until the client is closed
};

struct UsbArbLibDevice {
    uint64_t id = 0;   // the arbitrator's number of a host device
    std::string text;  // what the arbitrator told about it
};

// `lock` guards all fields; null when the caller keeps to one thread.
struct UsbArbLibState {
    MXUserRecLock* lock = nullptr;
    std::list<UsbArbLibClient> attachedClients;  // present at the last event of the connection
    std::list<UsbArbLibClient> newClients;       // registered since, oldest first
    bool cleanupScheduled = false;
    std::vector<UsbArbLibDevice> devices;  // as last reported
};

// Poll callback; `clientData` is the UsbArbLibState. Runs with its lock held.
void UsbArbLibFreeClosedClientsCb(void* clientData);
