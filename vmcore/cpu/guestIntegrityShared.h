// Guest integrity between the process and the monitor.
#pragma once

#include <cstddef>
#include <cstdint>

// An object in the guest's memory, made of the pages of a page table.
struct GIMob {
    uint64_t basePPN;
    uint32_t size;
    uint8_t ptDepth;
    uint8_t reserved[3];
};

// The variable "GI": what the monitor knows of the guest's agent. The process only saves it.
struct GIShared {
    GIMob ring;  // of events
    uint64_t ringProducer;
    uint64_t ringConsumer;
    uint32_t ringMaxEvents;
    uint8_t ringInitialized;
    uint8_t reserved37[3];
    GIMob store;
    uint32_t storeMappingsStart;
    uint32_t storeMappingsSize;
    uint32_t storeMappingsCount;
    uint32_t storePPNsStart;
    uint32_t storePPNsSize;
    uint32_t storePPNsCount;
    uint32_t storePPNsMaxProbe;
    uint8_t storeInitialized;
    uint8_t alertsInitialized;
    uint8_t entryPointInitialized;
    uint8_t nonFaultingReadInitialized;
    uint32_t alertTable[256];
    uint8_t alertTexts[3072];
    uint64_t entryPointRip;
    uint64_t nonFaultingReadRip;
    uint8_t reserved[24];
};
static_assert(offsetof(GIShared, alertTable) == 88 && sizeof(GIShared) == 4224);

enum GIRequestStatus : uint32_t {
    GI_REQUEST_ACCEPTED = 0,
    GI_REQUEST_QUEUE_FULL = 8,
    GI_REQUEST_NO_MEMORY = 10,
};

// The arguments of user call 383.
struct GIRequest {
    uint32_t kind;    // 0: a message for the consumer; else the machine must stop
    uint32_t status;  // out: GIRequestStatus
    uint16_t length;
    uint8_t payload[4200];
};
static_assert(offsetof(GIRequest, payload) == 10);
