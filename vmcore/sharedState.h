// The shared variables of plain types that several modules use (sharedArea.h). Those with a record
// of their own are declared beside it.
#pragma once

#include <atomic>
#include <cstdint>

#include "vmcore/sharedArea.h"
#include "vmmon/requests.h"

inline constexpr SharedPerVM<std::atomic<uint8_t>> kSharedA20Enabled{"A20_enabled"};
inline constexpr SharedPerVM<std::atomic<uint32_t>> kSharedCurCptState{"curCptState"};
inline constexpr SharedPerVM<std::atomic<uint32_t>> kSharedRequestedCptState{"requestedCptState"};
inline constexpr SharedPerVM<uint32_t> kSharedHVCapabilities{"hvCapabilities"};
inline constexpr SharedPerVM<std::atomic<uint32_t>> kSharedPanicState{"monPanicState"};
inline constexpr SharedPerVM<int32_t> kSharedPanicVCPU{"panicVcpuid"};
inline constexpr SharedPerVM<std::atomic<uint8_t>> kSharedPaused{"monPaused"};
inline constexpr SharedPerVM<std::atomic<int32_t>> kSharedPauseCount{"pauseCount"};
inline constexpr SharedPerVM<std::atomic<uint8_t>> kSharedVCPUsExiting{"monVCPUsExiting"};
inline constexpr SharedPerVM<uint32_t> kSharedPhysAddressBits{"physMemPASize"};
inline constexpr SharedInterVCPU<std::atomic<uint8_t>> kSharedRunningInVMM{"runningInVMM"};
inline constexpr SharedPerVCPU<char[16]> kSharedThreadName{"vcpuThreadName"};
inline constexpr SharedPerVM<VCPUSet> kSharedCptVCPUs{"cptVCPUs"};
