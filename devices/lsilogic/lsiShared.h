// What the two halves of an LSI Logic adapter share: its registers, its reply queues, and the
// requests between the halves.
//
// The half in the monitor (monitor/devices/lsiRegs.cc) serves the registers. The half in the
// process (lsiInt.h) has the handshake and executes every message. The adapter's lock guards all of
// this.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "vmcore/intr/intrSource.h"
#include "vmcore/lock/mxLock.h"
#include "vmcore/sharedArea.h"

enum LSIRegister : uint32_t {
    LSI_DOORBELL = 0x00,
    LSI_WRITE_SEQUENCE = 0x04,
    LSI_DIAGNOSTIC = 0x08,
    LSI_DIAGNOSTIC_DATA = 0x10,
    LSI_DIAGNOSTIC_ADDRESS = 0x14,
    LSI_INTERRUPT_STATUS = 0x30,
    LSI_INTERRUPT_MASK = 0x34,
    LSI_REQUEST_QUEUE = 0x40,
    LSI_REPLY_QUEUE = 0x44,
    LSI_PRIORITY_QUEUE = 0x48,
};

inline constexpr uint32_t kLSIStateReady = 0x10000000;  // of the doorbell
inline constexpr uint32_t kLSIStateOperational = 0x20000000;
inline constexpr uint32_t kLSIDoorbellInUse = 0x08000000;
inline constexpr int kLSIWhoInitShift = 24;
inline constexpr uint32_t kLSIDoorbellInterrupt = 0x1;  // of the status and the mask
inline constexpr uint32_t kLSIReplyInterrupt = 0x8;
inline constexpr uint32_t kLSIInterrupts = kLSIDoorbellInterrupt | kLSIReplyInterrupt;
inline constexpr uint32_t kLSIQueueDepth = 128;
inline constexpr uint32_t kLSIUnlockKeys = 5;  // that the write sequence register takes
inline constexpr uint32_t kLSINoContext = UINT32_MAX;

enum LSIReplyState : uint8_t { LSI_NO_REPLY, LSI_REPLY_WORDS, LSI_EMPTY_MESSAGE };

struct LSIQueueIndices {
    uint32_t head;
    uint32_t tail;
    uint32_t count;

    bool IsFull() const { return count == kLSIQueueDepth; }
    void Push(uint32_t* entries, uint32_t value) {
        entries[tail] = value;
        tail = (tail + 1) % kLSIQueueDepth;
        count++;
    }
    uint32_t Pop(uint32_t* entries) {
        const uint32_t value = entries[head];
        entries[head] = 0;
        head = (head + 1) % kLSIQueueDepth;
        count--;
        return value;
    }
};

struct LSILogicShared {
    MXRecLock lock;
    uint8_t reserved24[16];
    IntrSource interrupt;
    int16_t channel;
    LSIReplyState replyState;
    uint8_t eventState;
    uint32_t freeFrames[kLSIQueueDepth];  // the lower halves of their addresses
    uint32_t postedReplies[kLSIQueueDepth];
    uint32_t adapterIndex;
    uint32_t abortTaskContext;  // of the command that an ABORT TASK waits for
    uint32_t abortTaskMsgContext;
    uint64_t targets[4];
    uint32_t numPendingReplies;  // that wait for a frame
    LSIQueueIndices free;
    uint32_t whoInit;  // shifted to its place in the doorbell
    uint32_t state;
    uint32_t framesHigh;  // the upper half of every frame's address
    uint32_t senseHigh;
    LSIQueueIndices posted;
    uint32_t diagnostic;
    uint32_t currFwByte;
    uint32_t fwVersion;
    uint32_t fwImageSize;
    uint32_t requestFrameSize;
    uint16_t replyFrameSize;
    uint8_t writeSequence;  // keys that have been right so far
    uint8_t negotiated;
    uint8_t reserved1228[2];
    uint8_t isSAS;
    uint8_t reserved1231[5];
    uint32_t requester;  // of its accesses to guest memory
    uint32_t doorbell;
    uint32_t interruptStatus;
    uint32_t interruptMask;
    uint32_t lastRequest;
    uint32_t lastReply;
    // A read of the doorbell has brought the next word, whose interrupt survives the guest's
    // acknowledgement of the word before.
    uint32_t nextWordWaits;
    uint8_t reserved1264;
    uint8_t inUse;
    uint8_t reserved1266;
    uint8_t dirty;  // since the last checkpoint of changed groups
    uint32_t commandsInFlight;
    uint8_t reserved1272[80];

    uint32_t InterruptLevel() const {
        return (interruptStatus & ~interruptMask & kLSIInterrupts) != 0;
    }
    void RecalcInterrupt() { IntrSource_Set(&interrupt, InterruptLevel()); }
    bool CanPostFrame() const { return free.count != 0 && !posted.IsFull(); }
};
static_assert(offsetof(LSILogicShared, freeFrames) == 92 &&
              offsetof(LSILogicShared, requester) == 1236 && sizeof(LSILogicShared) == 1352);

inline constexpr SharedPerVM<std::array<LSILogicShared, 4>> kSharedLSILogic{"lsilogicAdapters"};

enum LSIRequestType : uint32_t {
    LSI_REQUEST_DOORBELL_WRITE = 1,
    LSI_REQUEST_DOORBELL_READ = 2,
    LSI_REQUEST_MESSAGE = 3,
    LSI_REQUEST_SEND_PENDING = 6,
    LSI_REQUEST_TARGET_CHANGE = 13,
    LSI_REQUEST_RESET = 15,  // through the diagnostic register
};

struct LSIRequest {
    uint32_t adapterIndex;
    LSIRequestType type;
    uint64_t reserved;
    union {
        uint32_t value;  // of the doorbell
        uint64_t frame;  // the message's address
        struct {
            uint32_t target;
            uint32_t kind;  // HBAHotPlugKind
        } change;
    };
};
