// Work on guest memory that the monitor is asked to come back for.
//
// The memory scheduler only notes how many pages it wants back; a virtual CPU's thread then does
// the work in batches, between two pieces of guest code. From the power-on of "BusMemServices" to
// the machine's power-off; requests at other times are refused.
#pragma once

#include <cstddef>
#include <cstdint>

enum MemServicesKind : int {
    MEM_SERVICES_RELEASE = 1,  // gives guest pages back to the host (memRelease.h)
};

// Asks for `pages` pages. False when a request is still open; with `forced` the new one takes its
// place, or its turn after one that is being worked on. Any thread.
bool MemServices_Request(MemServicesKind kind, uint32_t pages, bool forced);

// For the power-on of "BusMemServices". False when there is no memory, with a message pending.
[[nodiscard]] bool MemServices_Init();

// The record of user calls 368, which gives the monitor a batch to release, and 369, with which it
// reports that batch done. There is one list for all batches: the monitor reports one before it
// fetches the next, whichever virtual CPUs do so.
struct MemServicesWork {
    uint32_t pendingKinds;  // in and out: bit n for kind n; 0 starts afresh
    uint32_t kind;          // out of 368, in for 369
    uint32_t count;         // likewise: pages; 0 with no kind left: nothing to do
    uint32_t reserved;
    uint64_t listMPN;  // out of 368: the page with the batch's list, of PhysMemPageRef
};
static_assert(offsetof(MemServicesWork, listMPN) == 16);
