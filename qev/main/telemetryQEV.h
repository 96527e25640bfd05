// The telemetry file: what the process measures about a run, where the user has agreed to it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Values that are empty or 0 are left out.
struct TelemetryDataItem {
    std::string name;
    std::string val;
    uint64_t tot = 0;
    uint64_t max = 0;
    uint64_t min = 0;
    uint64_t cur = 0;
    double avg = 0;
    double med = 0;
    double std = 0;
    uint64_t cnt = 0;
};
struct TelemetryData {
    std::string name;
    uint64_t count = 0;  // 0: none is written
    std::vector<TelemetryDataItem> items;
};

// A writer adds its data with TelemetryQEV_WriteData whenever the file is written, on the main
// thread, and passes a false on. It may take any of the machine's locks, and is forgotten at
// power-off. False when nothing is collected or 16 writers are registered.
using TelemetryWriter = bool (*)();
bool TelemetryQEV_RegisterCallback(TelemetryWriter writer);

// Inside a writer only. False when the file can't be written.
[[nodiscard]] bool TelemetryQEV_WriteData(const TelemetryData& data);
