// What the monitor's image says of itself when the machine is created: the list of all that it
// shares with the process. The monitor compares it with its own.
#pragma once

#include <string_view>

inline constexpr std::string_view kMonitorHostParameters =
#define SHARED(which, name, size) #which " " name " " #size "\n"
#define CALLBACK(name) name "\n"
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
    ;
