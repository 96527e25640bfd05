// Aggregates: what a script's samples add up to under each key.
//
// A probe adds a sample to its thread's own buffer (exec.h), which folds samples of the same key.
// The drain thread merges those records into the aggregate's store, clears it and prints it; nobody
// else touches a store, so there is no lock.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

// Samples under one key. Minimum and maximum compare without signs.
struct VpTotals {
    uint64_t count;
    uint64_t sum;
    uint64_t minimum;
    uint64_t maximum;
    bool overflowed;  // samples are missing, as the sum would have passed 64 bits
};
// One of two VpTotals takes in the other.
void VpTotalsAdd(VpTotals* totals, const VpTotals& more);

// The samples of one key on their way to the drain; the key's bytes follow. A key has 8 bytes for
// each integer, last one first, then the strings with their NULs, last one first.
struct VpSample {
    VpTotals totals;
    uint16_t keyLength;
    uint16_t aggregate;  // its index in the table
    uint32_t next;       // the thread's buffer: 1 + the offset of the next record, 0 at the end
};
inline constexpr size_t kVpMaxKeyLength = 440;

struct VpAggr {
    std::string name;
    int integerKeys;
    int stringKeys;
    std::unordered_map<std::string, VpTotals> entries;
};

// The aggregates of a script, by index.
struct VpAggrTable {
    std::vector<VpAggr> aggregates;
    size_t numKeys = 0;  // of all of them
    uint32_t numWarnings = 0;
};

void VpAggrTableClear(VpAggrTable* table);
// Returns the aggregate's index. A script has no more of them than variables.
uint16_t VpAggrDefine(VpAggrTable* table, std::string_view name, int integerKeys, int stringKeys);
// False when there is no room for another key.
[[nodiscard]] bool VpAggrAddSample(VpAggrTable* table, const VpSample& sample,
                                   std::string_view key);
void VpAggrClear(VpAggrTable* table, uint64_t aggregate);

// ---- Printing (printa.cc) ----------------------------------------------------------------------

enum VpPrintaFlags : uint64_t {
    VP_PRINTA_STACKS = 1,  // string keys are stack traces unless the format says otherwise
    VP_PRINTA_LIMIT = 2,   // only the entries with the greatest sums, `limit` of them
};

using VpWriteFn = std::function<void(std::string_view text)>;

// Writes a table to `output`: a line of labels and one line a key, the greatest sum last. Nothing
// for an aggregate without samples. Returns how many keys were printed.
//
// `format` has text and columns. A column is "%", flags, a width and a conversion; it shows the
// next of the integer keys, string keys, avg, count, min, max and pct, and after the format's end
// come those that are left. "%N$", "%count$", "%avg$", "%min$", "%max$" or "%pct$" instead of "%"
// choose a column; from the first of these on all must, and none is added. Flags: "-"
// left-justifies, "0" pads with zeros, "=" doesn't pad at all. Conversions: d, u, x and X for
// numbers, s for strings and t for strings that are stack traces. A format that is wrong is
// reported to `errors`.
size_t VpAggrPrinta(const VpAggr& aggregate, std::string_view format, uint64_t flags,
                    uint64_t limit, const VpWriteFn& output, const VpWriteFn& errors);
