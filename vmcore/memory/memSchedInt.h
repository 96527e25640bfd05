// The parts of the memory scheduler: division of the host's memory, histograms, and the admission.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "vmcore/memory/memSched.h"
#include "vmmon/requests.h"

// ---- Division of the host's lockable memory among its machines (memSchedDivide.cc) ----

struct MemSchedShare {
    const VMMonMemInfoVM* vm;
    bool responsive;      // its process still updates its entry
    uint32_t allocation;  // pages
    uint64_t cost = 0;    // of what it holds; the cheaper, the more deserving
};

// Starts from each machine's least number of pages and gives out or takes back what `goal` leaves,
// then moves pages from the costliest machines to the cheapest. A machine that doesn't respond
// keeps what it has.
void MemSchedDivide(std::vector<MemSchedShare>* shares, uint64_t goal, uint32_t idleTaxMultiplier);

// ---- Histograms (memSchedHistogram.cc) ----

struct MemSchedHistogram {
    const char* name;
    uint32_t buckets[10] = {};  // tenths of the greatest value
    uint32_t greatest = 0;
    uint32_t zeroCount = 0;
    uint32_t overflowCount = 0;  // at the greatest value and above
    uint32_t min = 0;            // seen so far
    uint32_t max = 0;

    void Reset(uint32_t newGreatest);
    void Add(uint32_t value);
    uint32_t Percentile(uint32_t percent) const;  // as percent of the greatest value
    void Log() const;
};

// ---- Admission (memSchedAdmit.cc) ----

// Has the machine admitted with its current reservations. False when it can't be; the user has been
// told why and what would fit. `info` is then undefined. Blocks for up to 7 seconds.
[[nodiscard]] bool MemSchedAdmit(uint32_t guestPages, VMMonMemInfo* info);
