// Histograms of what the samples find.
#include <algorithm>
#include <iterator>

#include "lib/log/log.h"
#include "vmcore/memory/memSchedInt.h"

// Keeps only the name. The minimum starts at the greatest value so that samples can lower it.
void MemSchedHistogram::Reset(uint32_t newGreatest) {
    *this = {.name = name, .greatest = newGreatest, .min = newGreatest};
}

void MemSchedHistogram::Add(uint32_t value) {
    // A greatest value of 0 is divided by as 1. Of 100, a value of 95 falls into the last tenth;
    // 100 does too, but also counts as overflow.
    const uint64_t percent = uint64_t{value} * 100 / std::max(1u, greatest);
    buckets[std::min<uint64_t>(percent / 10, 9)]++;
    zeroCount += value == 0;
    overflowCount += percent > 99;
    min = std::min(min, value);
    max = std::max(max, value);
}

// Gives the upper edge of the tenth that holds the wanted sample, or 1 if zeros suffice or there
// are no samples. `percent` must not exceed 100, or the search would run past the buckets.
uint32_t MemSchedHistogram::Percentile(uint32_t percent) const {
    uint64_t total = 0;
    for (uint32_t count : buckets) {
        total += count;
    }
    const uint64_t wanted = (percent * total + 99) / 100;
    if (wanted == 0 || zeroCount >= wanted) {
        return 1;
    }
    uint64_t sum = 0;
    uint32_t bucket = 0;
    while (sum + buckets[bucket] < wanted) {
        sum += buckets[bucket++];
    }
    return (bucket + 1) * 10;
}

void MemSchedHistogram::Log() const {
    const char* const prefix = "MemSched:";
    ::Log("%s %s HIST [0, %u]: %u %u %u %u %u %u %u %u %u %u %u %u\n", prefix, name, greatest,
          zeroCount, buckets[0], buckets[1], buckets[2], buckets[3], buckets[4], buckets[5],
          buckets[6], buckets[7], buckets[8], buckets[9], overflowCount);
    ::Log("%s %s P50 %u P70 %u P90 %u MIN %u MAX %u\n", prefix, name, Percentile(50),
          Percentile(70), Percentile(90), min, max);
}
