// LSI Logic adapters, parallel and SAS, through their ports. A drive's `unit` is its target.
#include "firmware/drivers/drivers.h"
#include "firmware/drivers/scsi.h"
#include "firmware/memory.h"

namespace {

constexpr uint16_t kVendor = 0x1000;
constexpr uint16_t kParallelDevice = 0x0030;
constexpr uint16_t kSASDevice = 0x0054;
constexpr uint32_t kParallelTargets = 16;
constexpr uint32_t kSASTargets = 64;

enum Port : uint16_t {
    DOORBELL = 0x00,
    INTERRUPT_STATUS = 0x30,
    INTERRUPT_MASK = 0x34,
    REQUEST_QUEUE = 0x40,
    REPLY_QUEUE = 0x44,  // read: a reply; written: a free frame for one
};
constexpr uint32_t kDoorbellReset = 0x40 << 24;
constexpr uint32_t kDoorbellHandshake = 0x42 << 24;
constexpr int kDoorbellDwordsShift = 16;
constexpr uint32_t kDoorbellInUse = 0x08000000;
constexpr int kDoorbellStateShift = 28;
constexpr uint32_t kStateReady = 1;
constexpr uint32_t kDoorbellInterrupt = 0x1;
constexpr uint32_t kReplyInterrupt = 0x8;
constexpr uint32_t kReplyIsFrame = 0x80000000;  // else it is the context of a good command
constexpr uint32_t kNoReply = UINT32_MAX;

constexpr uint16_t kReplyBytes = 64;
constexpr uint32_t kReplyStatusOffset = 12;  // SCSI status, SCSI state, the adapter's 16 bits
constexpr uint32_t kOnlyUnderrun = 0x0045 << 16;
constexpr uint8_t kCheckCondition = 0x02;
constexpr uint32_t kSenseKeyOffset = 2;

struct IOCInitRequest {
    uint8_t whoInit = 1;  // the system's BIOS
    uint8_t reserved[2];
    uint8_t function = 0x02;
    uint8_t flags;
    uint8_t maxDevices = 255;
    uint8_t maxBuses = 1;
    uint8_t messageFlags;
    uint32_t context;
    uint32_t replyFrameBytes = kReplyBytes;
    uint32_t framesHigh;
    uint32_t senseHigh;
};

struct IORequest {
    uint8_t target;
    uint8_t bus;
    uint8_t chainOffset;
    uint8_t function;  // 0: SCSI I/O
    uint8_t cdbBytes;
    uint8_t senseBytes;
    uint8_t reserved;
    uint8_t messageFlags;
    uint32_t context;
    uint8_t lun[8];
    uint32_t control;
    uint8_t cdb[16];
    uint32_t dataBytes;
    uint32_t senseAddress;
    uint32_t elementFlagsAndBytes;
    uint32_t elementAddress;
};
constexpr uint32_t kControlWrite = 1 << 24;
constexpr uint32_t kControlRead = 2 << 24;
constexpr uint32_t kOnlySimpleElement = 0xD1000000;  // last, ends buffer and list
constexpr uint32_t kElementToAdapter = 0x04000000;

struct Frames {
    alignas(128) IORequest request;
    alignas(128) uint8_t reply[kReplyBytes];
    uint8_t sense[18];
};

bool AwaitDoorbell(uint16_t base) {
    const bool rang =
        WaitUntil([base] { return In32(base + INTERRUPT_STATUS) & kDoorbellInterrupt; });
    Out32(base + INTERRUPT_STATUS, 0);
    return rang;
}

// The message goes in dwords, and the reply, which says nothing of interest, comes in words.
bool Initialise(uint16_t base) {
    IOCInitRequest request = {};
    Out32(base + INTERRUPT_MASK, kDoorbellInterrupt | kReplyInterrupt);
    Out32(base + INTERRUPT_STATUS, 0);
    Out32(base + DOORBELL, kDoorbellHandshake | sizeof request / 4 << kDoorbellDwordsShift);
    if (!AwaitDoorbell(base)) {
        return false;
    }
    for (uint32_t offset = 0; offset < sizeof request; offset += 4) {
        Out32(base + DOORBELL, Field<uint32_t>(&request, offset));
    }
    const bool replied = AwaitDoorbell(base) &&
                         WaitUntil([base] { return !(In32(base + DOORBELL) & kDoorbellInUse); });
    Out32(base + INTERRUPT_STATUS, 0);
    return replied;
}

bool Start(uint16_t base, const Frames* frames) {
    const bool started = Initialise(base);
    if (started) {
        Out32(base + REPLY_QUEUE, Address(frames->reply));
    }
    return started;
}

// Ends a command that takes too long. Otherwise its reply would be taken for that of the next one,
// and its data would come and go through the same buffer.
void Restart(uint16_t base, const Frames* frames) {
    Out32(base + DOORBELL, kDoorbellReset);
    WaitUntil([base] { return In32(base + DOORBELL) >> kDoorbellStateShift == kStateReady; });
    Start(base, frames);
}

SCSIResult Execute(const Drive& drive, const SCSICommand& command) {
    auto* const frames = static_cast<Frames*>(drive.state);
    const uint16_t base = drive.registers;
    const bool write = command.direction == Direction::Write;
    frames->request = {.target = drive.unit,
                       .cdbBytes = command.cdbBytes,
                       .senseBytes = sizeof frames->sense,
                       .context = 1,
                       .control = write ? kControlWrite : kControlRead,
                       .dataBytes = command.dataBytes,
                       .senseAddress = Address(frames->sense),
                       .elementFlagsAndBytes =
                           kOnlySimpleElement | (write ? kElementToAdapter : 0) | command.dataBytes,
                       .elementAddress = Address(transferBuffer)};
    memcpy(frames->request.cdb, command.cdb, sizeof command.cdb);
    Out32(base + REQUEST_QUEUE, Address(&frames->request));
    if (!WaitUntil([base] { return In32(base + INTERRUPT_STATUS) & kReplyInterrupt; })) {
        Restart(base, frames);
        return SCSIResult::Failed;
    }
    const uint32_t reply = In32(base + REPLY_QUEUE);
    if (reply == kNoReply) {
        return SCSIResult::Failed;
    }
    In32(base + REPLY_QUEUE);  // finding the queue empty ends the interrupt
    if (!(reply & kReplyIsFrame)) {
        return SCSIResult::Good;
    }
    const uint32_t status = Field<uint32_t>(frames->reply, kReplyStatusOffset);
    Out32(base + REPLY_QUEUE, Address(frames->reply));
    return status == kOnlyUnderrun              ? SCSIResult::Good
           : (status & 0xFF) == kCheckCondition ? SCSI_ResultOfSense(frames->sense[kSenseKeyOffset])
                                                : SCSIResult::Failed;
}

}  // namespace

void LSILogic_Probe(const PCIFunction& function) {
    const bool isOurs = function.vendor == kVendor &&
                        (function.device == kParallelDevice || function.device == kSASDevice);
    const uint16_t base = isOurs ? PCI_GetBar(function.address, 0) : 0;
    if (base == 0) {
        return;
    }
    auto* const frames =
        reinterpret_cast<Frames*>(Memory_Allocate(sizeof(Frames), alignof(Frames)));
    if (!Start(base, frames)) {
        return;
    }
    const uint32_t targets = function.device == kSASDevice ? kSASTargets : kParallelTargets;
    for (uint8_t target = 0; target < targets; target++) {
        SCSI_AddUnit({.adapter = function.address,
                      .unit = target,
                      .registers = base,
                      .state = frames,
                      .execute = Execute});
    }
}
