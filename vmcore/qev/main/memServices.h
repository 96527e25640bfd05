// Work on guest memory that the monitor is asked to come back for.
#pragma once

#include <cstdint>

enum MemServicesKind : int {
    MEM_SERVICES_RELEASE = 1,  // gives guest pages back to the host
};

// Asks for `pages` pages. False when a request is still open; with `forced` the new one takes its
// place. Any thread.
bool MemServices_Request(MemServicesKind kind, uint32_t pages, bool forced);
