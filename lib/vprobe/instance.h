// The state of the probe engine. There is one instance in the process, reached only under
// safeCallLock (engine.h), but for what running probes read.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/vprobe/variables.h"

struct VpAggrTable;

struct VpInstance {
    bool running;  // a script is attached
    bool started;  // and its probes may fire

    // Emitted code reads the address of the heap's base.
    alignas(16) VpHeap perDomainHeap;
    VpHeap perHostHeap;  // empty here: scripts can't share variables with the host's others

    // Null before VpInstanceStart.
    VpExecState* execState;
    VpTransStore* transStore;
    VpGlobalData* globalData;
    VpAggrTable* aggregates;
    VpPerThread* perThreadTemplate;  // what a thread's own variables begin with
};
static_assert(offsetof(VpInstance, perDomainHeap) == 16 && offsetof(VpInstance, perHostHeap) == 40);
