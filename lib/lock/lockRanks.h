// The ranks that several modules share. Locks are taken in rising order of rank (userLock.h); a
// rank that only one module knows is beside its lock.
#pragma once

#include <cstdint>

inline constexpr uint32_t kLastRankBeforeVMLock = 999;  // locks up to here come before the VM lock
inline constexpr uint32_t kVMLockRank = 1000;
inline constexpr uint32_t kDefaultDeviceLockRank = 1101;
inline constexpr uint32_t kMonitorLeafRank = 2000;  // shared with the monitor, and taken last there
inline constexpr uint32_t kLeafRank = 0xff000000;  // under it, threads are started and lines logged
