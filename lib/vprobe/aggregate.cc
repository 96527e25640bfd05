#include "lib/vprobe/aggregate.h"

#include <algorithm>
#include <new>

#include "lib/log/log.h"

namespace {

constexpr size_t kManyKeys = 16384;
// A script that makes a key of every sample would otherwise take all memory of the host.
constexpr size_t kMaxKeys = 1 << 20;

}  // namespace

void VpTotalsAdd(VpTotals* totals, const VpTotals& more) {
    uint64_t sum = 0;
    if (__builtin_add_overflow(totals->sum, more.sum, &sum)) {
        totals->overflowed = true;
        return;
    }
    totals->sum = sum;
    totals->count += more.count;
    totals->minimum = std::min(totals->minimum, more.minimum);
    totals->maximum = std::max(totals->maximum, more.maximum);
    totals->overflowed |= more.overflowed;
}

void VpAggrTableClear(VpAggrTable* table) { *table = {}; }

uint16_t VpAggrDefine(VpAggrTable* table, std::string_view name, int integerKeys, int stringKeys) {
    table->aggregates.push_back({.name = std::string(name),
                                 .integerKeys = integerKeys,
                                 .stringKeys = stringKeys,
                                 .entries = {}});
    return static_cast<uint16_t>(table->aggregates.size() - 1);
}

bool VpAggrAddSample(VpAggrTable* table, const VpSample& sample, std::string_view key) {
    auto& entries = table->aggregates.at(sample.aggregate).entries;
    try {
        const auto [entry, isNew] = entries.try_emplace(std::string(key), sample.totals);
        if (!isNew) {
            VpTotalsAdd(&entry->second, sample.totals);
            return true;
        }
        if (++table->numKeys > kMaxKeys) {
            return false;
        }
    } catch (const std::bad_alloc&) {
        return false;
    }
    if (table->numKeys > kManyKeys) {
        WarningThrottled(&table->numWarnings, "maximum number of unique keys %d reached\n",
                         static_cast<int>(kManyKeys));
    }
    return true;
}

void VpAggrClear(VpAggrTable* table, uint64_t aggregate) {
    auto& entries = table->aggregates.at(aggregate).entries;
    table->numKeys -= entries.size();
    entries.clear();
}
