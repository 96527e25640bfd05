// What the two halves of a BusLogic adapter share.
//
// The half in the monitor (monitor/devices/busLogicRegs.cc) serves the interrupt register, which a
// driver reads for every interrupt on a shared line. The half in the process (busLogic.h) has the
// other registers, since any access to them can change the adapter's state.
#pragma once

#include <array>
#include <cstdint>

#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

// Ports of one byte each, by their offsets.
enum BusLogicRegister : uint16_t {
    BUSLOGIC_STATUS = 0,  // writes go to the control register
    BUSLOGIC_DATA = 1,    // commands and parameters out, replies in
    BUSLOGIC_INTERRUPT = 2,
    BUSLOGIC_GEOMETRY = 3,
};
inline constexpr uint16_t kBusLogicRegisters = 4;

struct BusLogicShared {
    MXRecLock lock;      // the adapter's, which guards the rest
    uint32_t interrupt;  // the register
    uint32_t reserved;
};
static_assert(sizeof(BusLogicShared) == 32);

inline constexpr SharedPerVM<std::array<BusLogicShared, 4>> kSharedBusLogic{"busLogicShared"};
