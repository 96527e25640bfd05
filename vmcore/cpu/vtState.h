// With VT-x, the host's control structures of a virtual CPU: the shared variable "vtState".
#pragma once

#include <cstddef>
#include <cstdint>

#include "vmcore/sharedArea.h"

struct VTState {
    struct Slot {
        uint64_t machineAddress;  // all ones: none
        uint8_t flag;
    };
    Slot slots[3];
    uint32_t current;
    uint8_t flag;
};
static_assert(offsetof(VTState, current) == 48 && offsetof(VTState, flag) == 52 &&
              sizeof(VTState) == 56);

inline constexpr SharedPerVCPU<VTState> kSharedVTState{"vtState"};
