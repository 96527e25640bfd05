// The two 8237 DMA controllers of the ISA bus: channels 0 to 3 move bytes, 4 to 7 words.
//
// No data passes through here. A device waits for its channel, asks where the guest wants the data,
// moves it itself, and tells how much that was. `dma` is theCurrentVM->dma; all calls are made with
// the default device lock held, and so are the callbacks.
#pragma once

#include <cstdint>

struct DMA;
struct VmTimeVirtualRealClock;

inline constexpr unsigned kDMAChannels = 8;

// Called once: at once if the channel is unmasked, else when the guest unmasks it. Null withdraws
// the request that waits.
using DMARequestFn = void (*)(unsigned channel, void* data);
void DMA_RegisterRequest(DMA* dma, unsigned channel, DMARequestFn callback, void* data);

enum DMATransferType : uint8_t {
    DMA_VERIFY = 0,
    DMA_TO_MEMORY = 1,
    DMA_FROM_MEMORY = 2,
    DMA_INVALID = 3,  // also for a masked channel, which has address 0xFFFFFFFF and no bytes
};
// Guest-physical addresses. Devices move data upward, even where the guest counts addresses down.
struct DMATransfer {
    DMATransferType type;
    uint32_t address;  // of the next byte
    uint32_t bytes;    // that are left
    uint32_t baseAddress;
    uint32_t baseBytes;  // of the whole buffer
};
DMATransfer DMA_GetTransfer(DMA* dma, unsigned channel);

// The device has moved that many bytes; more than were left count as those. At the buffer's end the
// channel begins again if it initialises itself, and is masked otherwise.
void DMA_Advance(DMA* dma, unsigned channel, uint32_t bytes);

// For a device that streams: the guest sees address and count move round the buffer by that many
// bytes a second. A rate of 0 ends it. `clock` is borrowed until then.
void DMA_SetTimedRate(DMA* dma, unsigned channel, uint32_t bytesPerSecond,
                      VmTimeVirtualRealClock* clock);
void DMA_StartTimed(DMA* dma, unsigned channel, uint32_t bytesGone);  // counts on from there
