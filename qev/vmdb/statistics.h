// Figures of the running machine, as clients see them. Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// The clock rate of each virtual CPU.
void QEVVmdb_UpdateMHz2(std::span<const uint32_t> mhz);

// The monitor's statistics, in numbered groups, unless "plm.disableStats" (the default) is set.
void QEVVmdb_InitVmmPlmStat(int32_t group, int32_t number, const std::string& name,
                            const std::string& description);
void QEVVmdb_InitVmmPlmStatCount(int32_t group, int32_t count);
void QEVVmdb_UpdateVmmPlmStats(int32_t group, std::span<const uint8_t> values);

void QEVVmdb_RecordNextRollingTake(int64_t time);  // of the next scheduled snapshot
bool QEVVmdb_ShowWirelessConfig();                 // the guest's user wants to choose a network
bool QEVVmdb_SetStreamInfo(int32_t sizeMB, int32_t downloadRate);
