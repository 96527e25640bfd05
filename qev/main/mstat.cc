#include "qev/main/mstat.h"

#include <strings.h>

#include <algorithm>
#include <array>
#include <memory>
#include <numeric>
#include <optional>
#include <string_view>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/device.h"
#include "qev/main/mstatInt.h"

namespace {

constexpr MStatFunction kDefaultFunctions[] = {
    {"min", [](std::span<const uint64_t> points) { return std::ranges::min(points); }},
    {"max", [](std::span<const uint64_t> points) { return std::ranges::max(points); }},
    {"mean",
     [](std::span<const uint64_t> points) {
         return std::accumulate(points.begin(), points.end(), uint64_t{0}) / points.size();
     }},
    {"sum",
     [](std::span<const uint64_t> points) {
         return std::accumulate(points.begin(), points.end(), uint64_t{0});
     }},
};

// What is published and saved of a statistic.
struct Data {
    uint64_t value;
    uint32_t index = 0;   // of the data point that is being filled
    uint32_t filled = 0;  // data points behind it that hold something
    std::vector<uint64_t> points;
};

struct Stat {
    std::string group;
    std::string name;
    MStatOptions options;
    MStatCallpoints* callpoints;  // null: sampled through its function
    Data data;
};

}  // namespace

struct MStatCallpoints {
    std::vector<Stat*> stats;
};

namespace {

bool paused = false;
std::vector<std::unique_ptr<Stat>> stats;  // by group, then by name
std::vector<std::unique_ptr<MStatCallpoints>> callpointLists;

bool SameText(const std::string& a, std::string_view b) {
    return a.size() == b.size() && strncasecmp(a.data(), b.data(), b.size()) == 0;
}

int Compare(const Stat& stat, const std::string& group, const std::string& name) {
    const int order = strcasecmp(stat.group.c_str(), group.c_str());
    return order != 0 ? order : strcasecmp(stat.name.c_str(), name.c_str());
}

// ---- Sampling -----------------------------------------------------------------------------------

bool Rests(const Stat& stat) { return paused && (stat.options.flags & MSTAT_CHECKPOINTED) != 0; }

void MStatAddSample(Stat* stat, uint64_t sample) {
    if (Rests(*stat)) {
        return;
    }
    Data& data = stat->data;
    data.points[data.index] += sample;
    if ((stat->options.flags & MSTAT_TOTAL) != 0) {
        data.value += sample;
    }
}

void MStatPublish(void* clientData) {
    auto* stat = static_cast<Stat*>(clientData);
    if (Rests(*stat)) {
        return;
    }
    Data& data = stat->data;
    if ((stat->options.flags & MSTAT_TOTAL) == 0) {
        data.value = data.points[data.index];
    }
    QEVVmdb_UpdateMStat(stat->group, stat->name, std::to_string(data.value));
    data.index = (data.index + 1) % data.points.size();
    data.filled = std::min(data.filled + 1, stat->options.dataPoints);
    data.points[data.index] = 0;
}

void MStatSample(void* clientData) {
    auto* stat = static_cast<Stat*>(clientData);
    MStatAddSample(stat, stat->options.sample(stat->options.data));
    MStatPublish(stat);
}

PollCallbackFn TimerOf(const Stat& stat) {
    return stat.callpoints != nullptr ? MStatPublish : MStatSample;
}
uint32_t TimerFlagsOf(const Stat& stat) {
    const bool untilPowerOff = (stat.options.flags & MSTAT_UNTIL_POWER_OFF) != 0;
    return PollFlagPeriodic | (untilPowerOff ? PollFlagRemoveAtPowerOff : 0u);
}

// ---- Creation and removal -----------------------------------------------------------------------

bool MStatCreateStat(MStatCallpoints* callpoints, const MStatOptions& options, const char* format,
                     va_list arguments) {
    constexpr size_t kMaxName = 1023;
    const std::string fullName = Str_VasprintfOrPanic(format, arguments);
    VERIFY(fullName.size() <= kMaxName);
    Log("MStat: Creating Stat %s\n", fullName.c_str());
    const size_t dot = fullName.find('.');
    if (dot == std::string::npos || fullName.find('.', dot + 1) != std::string::npos) {
        Log("%s: Invalid stat name %s\n", __func__, fullName.c_str());
        return false;
    }
    const std::string group = fullName.substr(0, dot);
    const std::string name = fullName.substr(dot + 1);
    const auto place = std::ranges::find_if(
        stats, [&](const auto& other) { return Compare(*other, group, name) >= 0; });
    if (place != stats.end() && Compare(**place, group, name) == 0) {
        Log("%s: Duplicate stat already found %s\n", __func__, fullName.c_str());
        return false;
    }
    Data data = {.value = options.value, .points = {}};
    data.points.resize(size_t{options.dataPoints} + 1);
    Stat* stat =
        stats.insert(place, std::make_unique<Stat>(group, name, options, callpoints, data))->get();
    if (options.intervalSeconds != 0) {
        const PollStatus status =
            Poll_Callback(PollMaskMain, TimerFlagsOf(*stat), TimerOf(*stat), stat, PollRTime,
                          int64_t{options.intervalSeconds} * 1'000'000, nullptr);
        VERIFY(status == PollSuccess);  // only descriptors can be refused
        if (callpoints != nullptr) {
            callpoints->stats.push_back(stat);
        } else if ((options.flags & MSTAT_SAMPLE_AT_ONCE) != 0) {
            MStatSample(stat);
        }
    }
    return true;
}

template <typename Condition>
void RemoveStats(Condition condition) {
    std::erase_if(stats, [&](const std::unique_ptr<Stat>& stat) {
        if (!condition(*stat)) {
            return false;
        }
        Poll_CallbackRemove(PollMaskMain, TimerFlagsOf(*stat), TimerOf(*stat), stat.get(),
                            PollRTime);
        if (stat->callpoints != nullptr) {
            std::erase(stat->callpoints->stats, stat.get());
        }
        return true;
    });
}

void RemoveStatsUntil(MStatFlags end) {
    RemoveStats([end](const Stat& stat) { return (stat.options.flags & end) != 0; });
}

// ---- Queries ------------------------------------------------------------------------------------

// Names separated by commas.
class List {
  public:
    void Add(const std::string& text) { text_ += (text_.empty() ? "" : ",") + text; }
    const std::string& Text() const { return text_; }

  private:
    std::string text_;
};

std::string FunctionNames(const Stat& stat) {
    List names;
    for (const MStatFunction& function : stat.options.functions) {
        names.Add(function.name);
    }
    return names.Text();
}

std::string Describe(const Stat& stat) {
    return Str_AsprintfOrPanic(
               "units:%s:allocation:-:limit:%lu:datapoints:%u:interval:%u:functions:",
               stat.options.units, stat.options.limit, stat.options.dataPoints,
               stat.options.intervalSeconds) +
           FunctionNames(stat);
}

std::string Compute(const Stat& stat, uint32_t count) {
    const Data& data = stat.data;
    std::vector<uint64_t> newestFirst(std::min(count, data.filled));
    for (size_t i = 0; i < newestFirst.size(); i++) {
        newestFirst[i] =
            data.points[(data.index + data.points.size() - 1 - i) % data.points.size()];
    }
    List values;
    for (const MStatFunction& function : stat.options.functions) {
        values.Add(std::to_string(newestFirst.empty() ? 0 : function.compute(newestFirst)));
    }
    return values.Text();
}

constexpr std::string_view kInvalidQuery = "Error:Invalid query string";
constexpr std::string_view kOutOfRange = "Error:Interval out of range";
constexpr std::string_view kTooMuchData = "Error:Too much data to return";
constexpr size_t kMaxAnswer = 2047;

struct Answer {
    bool ok;
    std::string text;
};
Answer Fail(std::string_view error) { return {false, std::string(error)}; }

// `counts` is what follows the bracket: "1,10]".
Answer ComputeAll(const Stat& stat, std::string_view counts) {
    std::string answer = FunctionNames(stat);
    if (counts == "]") {
        return {true, answer};
    }
    while (!counts.empty()) {
        uint64_t count = 0;
        const size_t digits = std::min(counts.find_first_not_of("0123456789"), counts.size());
        for (char digit : counts.substr(0, digits)) {
            count = std::min<uint64_t>(count * 10 + static_cast<uint64_t>(digit - '0'), UINT32_MAX);
        }
        counts.remove_prefix(digits);
        const bool last = counts == "]";
        if (digits == 0 || (!last && !counts.starts_with(','))) {
            return Fail(kInvalidQuery);
        }
        if (count == 0 || count > stat.options.dataPoints) {
            return Fail(kOutOfRange);
        }
        answer += ":" + Compute(stat, static_cast<uint32_t>(count));
        if (last) {
            return {true, answer};
        }
        if (answer.size() > kMaxAnswer) {
            return Fail(kTooMuchData);
        }
        counts.remove_prefix(1);
    }
    return Fail(kInvalidQuery);
}

Answer ListGroups() {
    List groups;
    const std::string* last = nullptr;
    for (const auto& stat : stats) {
        if (last == nullptr || !SameText(*last, stat->group)) {
            groups.Add(stat->group);
        }
        last = &stat->group;
    }
    return {true, groups.Text()};
}

Answer ListStats(std::string_view group) {
    List names;
    for (const auto& stat : stats) {
        if (SameText(stat->group, group)) {
            names.Add(stat->name);
        }
    }
    return names.Text().empty() ? Fail(kInvalidQuery) : Answer{true, names.Text()};
}

Answer Query(std::string_view query) {
    if (SameText("devices", query)) {
        return ListGroups();
    }
    const size_t dot = query.find('.');
    if (dot == std::string_view::npos) {
        return Fail(kInvalidQuery);
    }
    const std::string_view group = query.substr(0, dot);
    query.remove_prefix(dot + 1);
    if (SameText("stats", query)) {
        return ListStats(group);
    }
    const size_t nameEnd = std::min(query.find_first_of(".["), query.size());
    const std::string_view name = query.substr(0, nameEnd);
    const std::string_view what = query.substr(nameEnd);
    const auto found = std::ranges::find_if(stats, [&](const auto& stat) {
        return SameText(stat->group, group) && SameText(stat->name, name);
    });
    if (found == stats.end()) {
        return Fail(kInvalidQuery);
    }
    if (what.empty()) {
        return {true, std::to_string((*found)->data.value)};
    }
    if (what.starts_with('[')) {
        return ComputeAll(**found, what.substr(1));
    }
    return SameText(".info", what) ? Answer{true, Describe(**found)} : Fail(kInvalidQuery);
}

// ---- Checkpoints --------------------------------------------------------------------------------
//
// Items of the statistic GROUP.NAME, behind that name and a dot:
//     dataSize    int32  32, the size of the record that older versions saved whole
//     data        24 bytes:
//         0  8  value
//         8  4  index of the data point that is being filled
//        12  4  size: data points in the array
//        16  4  data points that can be asked for: size - 1
//        20  4  interval in seconds
//     dataArray   8 bytes each
//     clientData  the owner's

constexpr int32_t kDataSize = 32;

enum class Moved { Yes, Differs, Failed };

Moved MoveData(CheckpointState* state, const std::string& key, const Stat& stat, Data* data) {
    const auto size = static_cast<uint32_t>(data->points.size());
    std::array<uint8_t, 24> record;
    StoreLittleEndian(&record[0], data->value);
    StoreLittleEndian(&record[8], data->index);
    StoreLittleEndian(&record[12], size);
    StoreLittleEndian(&record[16], stat.options.dataPoints);
    StoreLittleEndian(&record[20], stat.options.intervalSeconds);
    if (!Checkpoint_Block(state, key + "data", record.data(), record.size())) {
        return Moved::Failed;
    }
    data->value = LoadLittleEndian<uint64_t>(&record[0]);
    data->index = LoadLittleEndian<uint32_t>(&record[8]);
    if (LoadLittleEndian<uint32_t>(&record[12]) != size || data->index >= size ||
        LoadLittleEndian<uint32_t>(&record[20]) != stat.options.intervalSeconds) {
        return Moved::Differs;
    }
    if (!Checkpoint_Block(state, key + "dataArray", data->points.data(),
                          size * sizeof data->points[0])) {
        return Moved::Failed;
    }
    if (stat.options.checkpoint != nullptr &&
        !stat.options.checkpoint(state, key + "clientData", stat.options.data, &data->value)) {
        return Moved::Failed;
    }
    return Moved::Yes;
}

void CheckpointStat(CheckpointState* state, Stat* stat) {
    const char* group = stat->group.c_str();
    const char* name = stat->name.c_str();
    const std::string key = stat->group + "." + stat->name + ".";
    const bool restoring = Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING;
    int32_t dataSize = restoring ? 0 : kDataSize;
    Checkpoint_Int32(state, key + "dataSize", &dataSize);
    if (dataSize != kDataSize) {
        Log("MStat: sizeof(MStatData) changed. Can't restore %s.%s\n", group, name);
        return;
    }
    Data data = stat->data;
    const Moved moved = MoveData(state, key, *stat, &data);
    if (moved == Moved::Differs) {
        Log("%s.%s differs from checkpoint. Can't restore.\n", group, name);
    } else if (moved == Moved::Failed) {
        Log("%s.%s stat data checkpoint failed. Can't restore.\n", group, name);
    } else if (restoring) {
        // A ring that has wrapped holds something behind the current data point, too.
        const auto behind = data.points.begin() + data.index + 1;
        const bool wrapped =
            std::any_of(behind, data.points.end(), [](uint64_t point) { return point != 0; });
        data.filled = wrapped ? stat->options.dataPoints : data.index;
        stat->data = std::move(data);
    }
}

int32_t MStatCheckpoint(CheckpointState* state, void*) {
    for (const auto& stat : stats) {
        if ((stat->options.flags & MSTAT_CHECKPOINTED) != 0) {
            CheckpointStat(state, stat.get());
        }
    }
    return CHECKPOINT_DONE;
}

int32_t MStatStun(CheckpointState*, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode == CHECKPOINT_MODE_STUNNING) {
        paused = true;
    } else if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        paused = false;
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = MStatCheckpoint,
    .sync = MStatStun,
};

// ---- Start and end ------------------------------------------------------------------------------

void MStat_PowerOff(Device* device) {
    RemoveStatsUntil(MSTAT_UNTIL_POWER_OFF);
    callpointLists.clear();
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = MStat_PowerOff,
};

bool MStat_PowerOn() {
    auto* device = new Device("MStats", &kDeviceOps);
    device->checkpointOps = &kCheckpointOps;
    paused = false;
    Device_Register(device);
    MStatCommon_Init();
    return true;
}

void MStat_Exit() { RemoveStatsUntil(MSTAT_UNTIL_EXIT); }

}  // namespace

constinit const std::span<const MStatFunction> MStat_DefaultFunctions = kDefaultFunctions;

bool MStat_CreateStat(const MStatOptions& options, const char* nameFormat, ...) {
    va_list arguments;
    va_start(arguments, nameFormat);
    const bool created = MStatCreateStat(nullptr, options, nameFormat, arguments);
    va_end(arguments);
    return created;
}

MStatCallpoints* MStat_NewCallpoints() {
    return callpointLists.emplace_back(std::make_unique<MStatCallpoints>()).get();
}

void MStat_Report(MStatCallpoints* callpoints, uint64_t value) {
    for (Stat* stat : callpoints->stats) {
        MStatAddSample(stat, value);
    }
}

bool MStat_CreateCallpointStat(const MStatOptions& options, MStatCallpoints* callpoints,
                               const char* nameFormat, ...) {
    MStatOptions fed = options;
    fed.flags |= MSTAT_UNTIL_POWER_OFF;
    va_list arguments;
    va_start(arguments, nameFormat);
    const bool created = MStatCreateStat(callpoints, fed, nameFormat, arguments);
    va_end(arguments);
    return created;
}

void MStat_RemoveGroup(const std::string& group) {
    RemoveStats([&](const Stat& stat) { return SameText(stat.group, group); });
}

bool MStat_Query(const std::string& query, std::string* answer) {
    Answer result = Query(query);
    if (result.text.size() > kMaxAnswer) {
        result = Fail(kTooMuchData);
    }
    *answer = std::move(result.text);
    return result.ok;
}

INIT_ROW(15, "MStat", nullptr, MStat_Exit);
POWERON_ROW(68, "MStat", MStat_PowerOn, nullptr);
