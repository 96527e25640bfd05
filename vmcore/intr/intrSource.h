// What a device raises its interrupts with.
//
// The device holds one record for each interrupt and sets its level; whether that drives an
// interrupt line or sends a message (MSI) is how the guest has programmed the device. The device's
// lock guards the record. Any thread, from the power-on of "Intr" on.
#pragma once

#include <cstdint>

#include "vmcore/intr/intr.h"

enum IntrSourceMode : uint32_t {
    INTR_SOURCE_INTX = 0,         // a line
    INTR_SOURCE_MSI_INVALID = 1,  // a message to an address without interrupts: never sent
    INTR_SOURCE_MSI = 2,
    INTR_SOURCE_MSI_REMAPPED = 3,  // through the virtual IOMMU
    INTR_SOURCE_NONE = 4,          // no line
};

struct IntrSource {
    uint32_t level;  // as last set; 0: not asserted
    IntrSourceMode mode;
    uint64_t address;            // of the message, as programmed
    uint32_t data;               // of the message, as programmed
    uint32_t destination;        // of INTR_SOURCE_MSI: what the monitor is told,
    uint32_t compatibilityData;  // made from the two
    uint32_t lastDestination;    // of INTR_SOURCE_MSI_REMAPPED: what the IOMMU last made of them
    uint32_t lastData;
    uint32_t line;      // kIntrNoLine: none
    uint32_t sourceId;  // requester id of the PCI function
    uint16_t hintSlot;  // intrShared.h
    bool masked;
    bool pending;  // asserted while masked
};

// `line` may be kIntrNoLine. The source is neither asserted nor masked.
void IntrSource_Init(IntrSource* source, uint32_t line, uint32_t sourceId);
// Takes the source off its line: when the device goes. Only Init may follow.
void IntrSource_Detach(IntrSource* source);

// 0 takes the interrupt back, other values assert it. A message is sent for each change to a value
// other than 0. While the source is masked it only becomes pending.
void IntrSource_Set(IntrSource* source, uint32_t level);
// For the IOMMU's own interrupts, which it doesn't check.
void IntrSource_SetFromIOMMU(IntrSource* source, uint32_t level);

// The guest programs the device. An interrupt that is pending is delivered by the call that leaves
// the source unmasked.
void IntrSource_SetMSI(IntrSource* source, uint64_t address, uint32_t data, bool masked);
void IntrSource_SetINTx(IntrSource* source, bool masked);
// Only while the source uses messages, and only while it uses a line; nothing happens otherwise.
void IntrSource_SetMSIMasked(IntrSource* source, bool masked);
void IntrSource_SetINTxMasked(IntrSource* source, bool masked);

uint32_t IntrSource_GetINTxLevel(const IntrSource* source);  // 0 when it uses messages
bool IntrSource_IsPending(const IntrSource* source);

// From a checkpoint, after the source has been initialised and programmed as it was.
void IntrSource_Restore(IntrSource* source, uint32_t level, bool pending);
