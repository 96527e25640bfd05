// The model-specific registers.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "vmmon/soft/cpu.h"

namespace soft {

inline constexpr uint32_t kMSRTSC = 0x10;

MSRs InitialMSRs();
// Those that KVM_GET_MSR_INDEX_LIST names. A processor has only its vendor's.
std::span<const uint32_t> ListedMSRs();

// Nothing and false where the processor raises #GP.
std::optional<uint64_t> ReadMSR(CPU& cpu, uint32_t number);
[[nodiscard]] bool WriteMSR(CPU& cpu, uint32_t number, uint64_t value);
// From outside of the guest: the counter and the sum of its adjustments are set independently.
[[nodiscard]] bool RestoreMSR(CPU& cpu, uint32_t number, uint64_t value);

}  // namespace soft
