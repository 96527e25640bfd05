// Statistics of the machine: numbers that are sampled at intervals, published to management clients
// and answered to text queries.
//
// A statistic has a name of two parts, "GROUP.NAME", and keeps its last data points in a ring.
// Everything runs on the main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>

struct CheckpointState;

enum MStatFlags : uint32_t {
    MSTAT_UNTIL_EXIT = 0x1,       // removed when the process ends
    MSTAT_UNTIL_POWER_OFF = 0x2,  // removed when the machine powers off
    // Belongs to the machine: is paused with it, and is suspended and resumed with it. Its
    // name has at most 52 characters.
    MSTAT_CHECKPOINTED = 0x4,
    MSTAT_TOTAL = 0x8,           // the published value is the sum of all samples
    MSTAT_SAMPLE_AT_ONCE = 0x10  // the first sample is taken when the statistic is created
};

// What a query may ask about a statistic's latest data points. Never called without any.
struct MStatFunction {
    const char* name;
    uint64_t (*compute)(std::span<const uint64_t> newestFirst);
};
extern const std::span<const MStatFunction> MStat_DefaultFunctions;  // min, max, mean, sum

struct MStatOptions {
    uint32_t flags = 0;
    const char* units = "";
    uint64_t limit = 0;  // shown to clients
    uint64_t value = 0;  // until a sample is published
    uint32_t dataPoints = 1;
    uint32_t intervalSeconds = 0;  // 0: not sampled
    std::span<const MStatFunction> functions = MStat_DefaultFunctions;
    uint64_t (*sample)(void* data) = nullptr;  // needed with an interval
    // Saves or restores what the sample function keeps in `data`, under item names that begin with
    // `key`, and may change the statistic's value. False when that can't be restored. May be null.
    bool (*checkpoint)(CheckpointState* state, const std::string& key, void* data,
                       uint64_t* value) = nullptr;
    void* data = nullptr;  // the caller's, until the statistic is removed
};

// False, with a line in the log, for a name of another form and for one that exists, compared
// without regard to case.
[[nodiscard]] bool MStat_CreateStat(const MStatOptions& options, const char* nameFormat, ...)
    __attribute__((format(printf, 2, 3)));

// Statistics that are fed instead of sampled: a list hands each value to all of its statistics,
// which publish what has come in during the interval. Lists and statistics go at power-off.
struct MStatCallpoints;
MStatCallpoints* MStat_NewCallpoints();
void MStat_Report(MStatCallpoints* callpoints, uint64_t value);
// `options` without a sample function.
[[nodiscard]] bool MStat_CreateCallpointStat(const MStatOptions& options,
                                             MStatCallpoints* callpoints, const char* nameFormat,
                                             ...) __attribute__((format(printf, 3, 4)));

void MStat_RemoveGroup(const std::string& group);

// Answers a query, at most 2,047 bytes. Case doesn't matter.
//
//     devices              the groups
//     GROUP.stats          the group's statistics
//     GROUP.NAME           the value
//     GROUP.NAME.info units:seconds:allocation:-:limit:0:datapoints:720:interval:60:functions:…
//     GROUP.NAME[1,10]     min,max,mean,sum:4,4,4,4:1,4,2,22: the functions of the statistic, then
//                          their values over the last data point and over the last ten
//
// False when `answer` is an error text.
bool MStat_Query(const std::string& query, std::string* answer);
