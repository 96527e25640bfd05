#include "vmcore/intr/intrSource.h"

#include "lib/log/log.h"
#include "qev/main/powerCycle.h"
#include "vmcore/intr/intrInt.h"
#include "vmcore/memory/viommu.h"
#include "vmcore/monitorAction.h"

namespace {

constexpr uint16_t kNoHint = UINT16_MAX;

// Addresses of messages. A write to this window is an interrupt.
constexpr uint64_t kWindow = 0xFEE00000;
constexpr uint64_t kWindowSize = 0x100000;
constexpr uint64_t kAddressLogical = 0x4;
constexpr uint64_t kAddressRedirectionHint = 0x8;

// Data of messages.
constexpr uint32_t kDataLogical = 0x800;
constexpr uint32_t kDataCompatible = 0xC7FF;  // the bits that mean something
constexpr int kDeliveryModeShift = 8;
enum DeliveryMode : uint32_t {
    DELIVERY_FIXED = 0,
    DELIVERY_LOWEST_PRIORITY = 1,
    DELIVERY_SMI = 2,
    DELIVERY_NMI = 4,
    DELIVERY_INIT = 5,
    DELIVERY_STARTUP = 6,
};

uint32_t DeliveryModeOf(uint32_t data) { return data >> kDeliveryModeShift & 7; }

void PostMSI(uint32_t destination, uint32_t data, bool native) {
    const uint32_t mode = DeliveryModeOf(data);
    const bool special = mode == DELIVERY_SMI || mode == DELIVERY_NMI || mode == DELIVERY_INIT ||
                         mode == DELIVERY_STARTUP;
    const IntrMSIMsg msg = {destination, data, native};
    MonitorAction_EnqueueMsg(
        MonitorAction_BuildMsg(special ? MONITOR_MSG_MSI_SPECIAL : MONITOR_MSG_MSI, msg),
        MonitorAction_TargetVCPU());
}

void SendRemapped(IntrSource* source) {
    uint64_t address = source->address;
    uint32_t data = source->data;
    if (viommuOps.remapMSI == nullptr || !viommuOps.remapMSI(source, &address, &data, true)) {
        return;
    }
    const auto destination = static_cast<uint32_t>(address);
    if (destination != source->lastDestination || data != source->lastData) {
        source->lastDestination = destination;
        source->lastData = data;
        if (source->hintSlot != kNoHint) {
            IntrUpdateHint(source->hintSlot, destination, data);
        }
    }
    PostMSI(destination, data, false);
}

void SendMSI(IntrSource* source, bool fromIOMMU) {
    if (source->mode != INTR_SOURCE_MSI && source->mode != INTR_SOURCE_MSI_REMAPPED) {
        return;
    }
    IntrVerifyCanPost();
    if (source->mode == INTR_SOURCE_MSI_REMAPPED) {
        SendRemapped(source);
    } else if (fromIOMMU || viommuOps.allowsCompatibilityMSI(source->sourceId)) {
        PostMSI(source->destination, source->compatibilityData, true);
    }
}

void Set(IntrSource* source, uint32_t level, bool fromIOMMU) {
    if (level == source->level) {
        return;
    }
    if (source->masked) {
        source->pending = level != 0;
    } else if (source->mode == INTR_SOURCE_INTX) {
        if ((level != 0) != (source->level != 0)) {
            IntrCountLine(source->line, level != 0);
        }
    } else if (level != 0) {
        SendMSI(source, fromIOMMU);
    }
    source->level = level;
}

bool DrivesLine(const IntrSource* source) {
    return source->mode == INTR_SOURCE_INTX && !source->masked && source->level != 0;
}

// After the source was unmasked or its mode has changed.
void Redeliver(IntrSource* source) {
    if (DrivesLine(source)) {
        IntrCountLine(source->line, true);
    } else if (source->pending) {
        SendMSI(source, false);
    }
    source->pending = false;
}

void SetMasked(IntrSource* source, bool masked) {
    if (masked == source->masked) {
        return;
    }
    IntrSource_Detach(source);
    source->masked = masked;
    if (!masked) {
        Redeliver(source);
    }
}

// Turns what the guest has programmed into a destination and the data that APICs understand.
void ProgramCompatible(IntrSource* source, uint64_t address, uint32_t data) {
    static uint32_t logged;
    const bool redirects = (address & kAddressRedirectionHint) != 0;
    const uint32_t mode = DeliveryModeOf(data);
    if (mode > DELIVERY_LOWEST_PRIORITY) {
        LogThrottled(&logged, "MSI: Invalid DM in MSI addr %lX data %08X\n", address, data);
    }
    data &= kDataCompatible;
    if (redirects && mode == DELIVERY_FIXED) {
        data |= DELIVERY_LOWEST_PRIORITY << kDeliveryModeShift;
    } else if (redirects && mode > DELIVERY_LOWEST_PRIORITY) {
        LogThrottled(&logged, "MSI: Invalid RH/DM in MSI addr %lX data %08X\n", address, data);
    }
    if ((address & kAddressLogical) != 0) {
        data |= kDataLogical;
    }
    source->destination = static_cast<uint32_t>(address >> 12) << 24;
    source->compatibilityData = data;
}

}  // namespace

void IntrSource_Init(IntrSource* source, uint32_t line, uint32_t sourceId) {
    *source = {};
    source->mode = line == kIntrNoLine ? INTR_SOURCE_NONE : INTR_SOURCE_INTX;
    source->line = line;
    source->sourceId = sourceId;
    source->hintSlot = line == kIntrNoLine ? kNoHint : static_cast<uint16_t>(line);
}

void IntrSource_Detach(IntrSource* source) {
    if (DrivesLine(source) && !PowerCycle_HasStopped()) {
        IntrCountLine(source->line, false);
    }
}

void IntrSource_Set(IntrSource* source, uint32_t level) { Set(source, level, false); }
void IntrSource_SetFromIOMMU(IntrSource* source, uint32_t level) { Set(source, level, true); }

void IntrSource_SetMSI(IntrSource* source, uint64_t address, uint32_t data, bool masked) {
    IntrSource_Detach(source);
    source->address = address;
    source->data = data;
    if (viommuOps.isRemappableMSI(address)) {
        source->mode = INTR_SOURCE_MSI_REMAPPED;
    } else if (address - kWindow < kWindowSize) {
        source->mode = INTR_SOURCE_MSI;
        ProgramCompatible(source, address, data);
    } else {
        source->mode = INTR_SOURCE_MSI_INVALID;
    }
    source->masked = masked;
    if (!masked) {
        Redeliver(source);
    }
}

void IntrSource_SetINTx(IntrSource* source, bool masked) {
    const IntrSourceMode mode = source->line == kIntrNoLine ? INTR_SOURCE_NONE : INTR_SOURCE_INTX;
    if (mode == source->mode) {
        SetMasked(source, masked);
        return;
    }
    source->mode = mode;
    source->masked = masked;
    if (!masked) {
        Redeliver(source);
    }
}

void IntrSource_SetMSIMasked(IntrSource* source, bool masked) {
    if (source->mode != INTR_SOURCE_INTX && source->mode != INTR_SOURCE_NONE) {
        SetMasked(source, masked);
    }
}

void IntrSource_SetINTxMasked(IntrSource* source, bool masked) {
    if (source->mode == INTR_SOURCE_INTX) {
        SetMasked(source, masked);
    }
}

uint32_t IntrSource_GetINTxLevel(const IntrSource* source) {
    return source->mode == INTR_SOURCE_INTX ? source->level : 0;
}

bool IntrSource_IsPending(const IntrSource* source) { return source->pending; }

void IntrSource_Restore(IntrSource* source, uint32_t level, bool pending) {
    source->level = level;
    source->pending = pending;
    if (DrivesLine(source)) {
        IntrRestoreLine(source->line);
    }
}
