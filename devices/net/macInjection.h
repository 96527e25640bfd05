// Making an adapter's network worse on purpose, to see how a guest copes: limits of bandwidth,
// lost frames and latency, each for one direction.
//
// Every setting is a hook of the adapter (mac.h) that exists only while the setting is in force.
// Frames that find a hook's queue full are dropped; the adapter is told that they were sent.
//
// Main thread; the calls take the adapter's lock. They return false, with a line in the log, when
// there is no such adapter or the value is refused.
#pragma once

#include <cstdint>

inline constexpr int32_t kMACInjectionOff = -1;  // a limit or a latency
inline constexpr int32_t kMACMaxLimitKbps = 10485760;
inline constexpr int32_t kMACMaxLatencyMs = 2000;

// A kilobit has 1,024 bits. Frames that are held when the limit ends are still delivered.
bool MACBW_SetTxLimit(int index, int32_t limitKbps);
bool MACBW_SetRxLimit(int index, int32_t limitKbps);

// Of every 1,000 frames `rate` are dropped on average, `burst` in a row; a rate of 0 ends that.
bool MACFI_SetTxPacketDropRate(int index, uint32_t rate, int32_t burst);
bool MACFI_SetRxPacketDropRate(int index, uint32_t rate, int32_t burst);

// 4 ms to kMACMaxLatencyMs; any other latency counts as 20 ms. When it ends, held frames are sent
// at once, and those that were received are dropped.
bool MACLatency_SetTxLatency(int index, int32_t latencyMs);
bool MACLatency_SetRxLatency(int index, int32_t latencyMs);
