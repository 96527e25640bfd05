// The state of the probe engine. There is one instance in the process, reached only under
// safeCallLock (engine.h), but for what running probes read.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "lib/vprobe/variables.h"

struct VpAggrTable;

struct VpInstance {
    uint32_t domain;       // 0
    bool loaded;           // the shared memory below is there
    bool running;          // a script is attached
    bool started;          // and its probes may fire
    bool troubleshoot;     // the script says that it is for that
    bool firingLoadProbe;  // QEVLoad fires, while vprobeExecMask doesn't let probes fire yet

    // Emitted code reads the address of the heap's base.
    VpHeap perDomainHeap;
    VpHeap perHostHeap;  // empty here: scripts can't share variables with the host's others

    VpExecState* execState;
    VpTransStore* transStore;
    VpGlobalData* globalData;
    VpAggrTable* aggregates;
    VpPerThread* perThreadTemplate;  // what a thread's own variables begin with

    bool stopping;  // the drain thread has asked for an unload

    std::string script;  // the text of the loaded one
    std::vector<std::string> sources;

    struct {
        bool experimental;
        bool destructive;
        uint32_t codeBytes;
        uint32_t perDomainBytes;
        uint32_t perHostBytes;
    } loadStatistics;

    // In PTSC cycles.
    struct {
        uint64_t load;
        uint64_t start;
        uint64_t stop;
        uint64_t unload;
        std::atomic<uint64_t> overheadAbort;  // the first one; 0: none
    } times;
};
static_assert(offsetof(VpInstance, perDomainHeap) == 16 && offsetof(VpInstance, perHostHeap) == 40);
