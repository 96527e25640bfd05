// What the two halves of a BusLogic adapter share.
//
// The half in the monitor (monitor/devices/busLogicRegs.cc) serves the interrupt register, which a
// driver reads for every interrupt on a shared line. The half in the process (busLogic.h) has the
// other registers, since any access to them can change the adapter's state.
#pragma once

#include <array>
#include <cstdint>

#include "vmcore/intr/intrSource.h"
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

enum BusLogicInterrupt : uint8_t {
    BUSLOGIC_IMBL = 0x01,  // an incoming mailbox is loaded
    BUSLOGIC_MBOA = 0x02,  // an outgoing mailbox is available
    BUSLOGIC_CMDC = 0x04,  // a host adapter command is complete
    BUSLOGIC_RSTS = 0x08,  // the SCSI bus has been reset
    BUSLOGIC_INTV = 0x80,  // the other bits are valid
};

struct BusLogicInterruptRegister {
    uint32_t bits;
    // The virtual CPU that has seen BUSLOGIC_CMDC, plus 1. Until `hiddenUntil`, an apparent time,
    // the others don't see it, and the line is down. The half in the monitor decides this.
    uint16_t reader;
    bool wasAsserted;  // the line, until then
    uint64_t hiddenUntil;
};

struct BusLogicShared {
    MXRecLock lock;  // the adapter's, which guards the rest
    BusLogicInterruptRegister interrupt;
    IntrSource source;
};
static_assert(sizeof(BusLogicShared) == 88);

inline constexpr SharedPerVM<std::array<BusLogicShared, 4>> kSharedBusLogic{"busLogicShared"};
