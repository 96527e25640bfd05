// The interrupt controllers as the process and the monitor share them. "intrLock" guards all of it;
// whoever isn't part of the interrupt code has no business here.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "vmcore/intr/intr.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

// Of the variable "pics", one for each 8259.
struct PICShared {
    uint8_t icw[4];
    uint8_t ocw2;
    uint8_t ocw3;
    uint8_t irr;
    uint8_t imr;
    uint8_t isr;
    uint8_t elcr;
    uint8_t reserved10[2];
    int32_t intLine;  // its output
    uint32_t topIRQ;  // of the highest priority
    int32_t nextInitWord;
    uint8_t autoRotate;
    uint8_t reserved25[15];
};
static_assert(offsetof(PICShared, intLine) == 12 && sizeof(PICShared) == 40);
inline constexpr int kPICs = 2;

inline constexpr int kIOAPICPins = 24;

// The variable "ioapic".
struct IOAPICShared {
    uint8_t regSelect;
    uint8_t reserved1[3];
    uint32_t id;
    uint32_t version;
    uint32_t arbId;
    uint64_t redirection[kIOAPICPins];
    uint32_t intinLines;
    uint32_t latchedIRQs;
    uint32_t bootConfig;
    uint32_t regionIndex;  // of its registers
    uint64_t base;         // guest-physical
    uint8_t reserved232[8];
};
static_assert(offsetof(IOAPICShared, redirection) == 16 && offsetof(IOAPICShared, base) == 224 &&
              sizeof(IOAPICShared) == 240);

// Entries of "ioapicVectorMap" that name no pin.
inline constexpr uint8_t kVectorOfManyPins = 254;
inline constexpr uint8_t kVectorOfNoPin = 255;

// The variable "apicVersionState".
struct APICVersionState {
    uint32_t version;  // the version register of the local APICs
    uint32_t idMask;
    uint8_t xAPIC;
    uint8_t exposeIds;  // they follow the topology
    uint8_t reserved[2];
};
static_assert(sizeof(APICVersionState) == 12);

// The variable "intrVcpuHints": where interrupts will go. A source has a slot, which is that of a
// line (below kIntrVectorHints) or that of a vector.
inline constexpr int kIntrVectorHints = 128;
inline constexpr uint32_t kIntrManyTargets = 4096;  // or none that is known

struct IntrVCPUHints {
    struct Line {
        uint8_t vector;
        uint8_t marker;  // kIntrLineHint
    };
    Line lines[kIntrVectorHints];
    uint32_t targets[kIntrVectorHints];  // the virtual CPU, or kIntrManyTargets
    uint32_t x2APIC;                     // how logical destinations read; the monitor's
    uint8_t clusters[32];  // bit n: n, a logical destination, is that of a cluster; the monitor's
    uint8_t reserved804[25348];
};
static_assert(offsetof(IntrVCPUHints, targets) == 256 && sizeof(IntrVCPUHints) == 26152);
inline constexpr uint8_t kIntrLineHint = 24;

// Bodies of messages to the monitor.
struct IntrMSIMsg {        // MONITOR_MSG_MSI and MONITOR_MSG_MSI_SPECIAL
    uint32_t destination;  // an APIC's id or a logical one; in bits 24 to 31 when native
    uint32_t data;         // as the guest gave it; bit 11: the destination is logical
    uint8_t native;        // not remapped
};
struct IntrSignalMsg {  // MONITOR_MSG_CPU_SIGNAL
    uint32_t signal;    // IntrSignal
    uint32_t reserved;
    int32_t sender;  // a virtual CPU, or -1
};
enum IntrSignal : uint32_t { INTR_SIGNAL_SMI = 0x200, INTR_SIGNAL_NMI = 0x400 };
struct IntrRouteMsg {  // MONITOR_MSG_PCI_ROUTE
    uint8_t line;
    uint8_t input;  // of the 8259s
    uint8_t level;
};

// The variable "scStruct": the functions of st.h.
inline constexpr int kSTCallbacks = 8;
struct STShared {
    struct Entry {
        uint64_t reserved;
        uint8_t index;
        uint8_t reserved9[7];
        uint8_t inUse;
        uint8_t reserved17[7];
    };
    Entry entries[kSTCallbacks];
    uint32_t count;
    uint8_t reserved196[4];
    MXLock lock;  // "stTable"
    uint8_t reserved212[4];
};
static_assert(offsetof(STShared, count) == 192 && offsetof(STShared, lock) == 200 &&
              sizeof(STShared) == 216);

// The arguments of user call 360, with which the monitor has the process run one of them.
struct STRequest {
    uint8_t reserved8[16];
    uint8_t payload[32];  // at offset 24 of the block
    uint8_t index;
};
static_assert(offsetof(STRequest, payload) == 24 - 8 && offsetof(STRequest, index) == 56 - 8);

using PICs = PICShared[kPICs];
struct IntrLineCounts {
    uint32_t counts[kIntrLines];  // of the sources that assert each line
};
struct IntrPICRoutes {
    uint8_t inputs[kIntrLines];  // of the 8259s, for each line
};

inline constexpr SharedPerVM<IntrPICRoutes> kSharedPICRoutes{"IRQToPICLine"};
inline constexpr SharedPerVM<IntrLineCounts> kSharedLineCounts{"irqRefCounts"};
inline constexpr SharedPerVM<PICs> kSharedPICs{"pics"};
inline constexpr SharedPerVM<MXLock> kSharedIntrLock{"intrLock"};
inline constexpr SharedPerVM<IOAPICShared> kSharedIOAPIC{"ioapic"};
inline constexpr SharedPerVM<APICVersionState> kSharedApicVersion{"apicVersionState"};
