// The transfers that the machine's disks make on the host. Null while nobody has added them.
#pragma once

#include "lib/perfmon/perfmon.h"

inline PerfmonCounter* diskLibPerfmonNumHostIOs = nullptr;
inline PerfmonCounter* diskLibPerfmonNumHostIOBytes = nullptr;
inline PerfmonCounter* diskLibPerfmonNumHostReads = nullptr;
inline PerfmonCounter* diskLibPerfmonNumHostReadBytes = nullptr;
inline PerfmonCounter* diskLibPerfmonNumHostWrites = nullptr;
inline PerfmonCounter* diskLibPerfmonNumHostWriteBytes = nullptr;
