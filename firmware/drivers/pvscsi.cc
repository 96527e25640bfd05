// Paravirtual SCSI adapters, through their ports and one request at a time, without rings. A
// drive's `unit` is its target.
#include "firmware/drivers/drivers.h"
#include "firmware/drivers/scsi.h"
#include "firmware/memory.h"

namespace {

constexpr uint16_t kVendor = 0xC9B1;
constexpr uint16_t kDevice = 0x07C0;
constexpr uint8_t kOwnTarget = 7;
constexpr uint32_t kFewestTargets = 16;  // of adapters that don't tell

enum Port : uint16_t { REGISTER_OFFSET = 0, REGISTER_DATA = 4 };
enum Register : uint32_t { COMMAND = 0x0, COMMAND_DATA = 0x4, COMMAND_STATUS = 0x8 };
enum Command : uint32_t { RESET = 0, ISSUE = 1, GET_MAX_TARGETS = 17 };
constexpr uint32_t kUnknown = UINT32_MAX;

struct Request {
    uint64_t context;
    uint64_t dataAddress;
    uint64_t dataBytes;
    uint64_t senseAddress;
    uint32_t senseBytes;
    uint32_t flags;
    uint8_t cdb[16];
    uint8_t cdbBytes;
    uint8_t lun[8];
    uint8_t tag;
    uint8_t bus;
    uint8_t target;
    uint8_t reserved[60];
};
static_assert(sizeof(Request) == 128);
constexpr uint32_t kNoData = 0x04;
constexpr uint32_t kFromDevice = 0x08;
constexpr uint32_t kToDevice = 0x10;

struct Completion {
    uint64_t context;
    uint64_t dataBytes;
    uint32_t senseBytes;
    uint16_t hostStatus;
    uint16_t scsiStatus;
    uint64_t reserved;
};
constexpr uint16_t kUnfinished = UINT16_MAX;  // ours
constexpr uint16_t kCheckCondition = 0x02;
constexpr uint32_t kSenseKeyOffset = 2;

struct Memory {
    alignas(128) Request request;
    volatile Completion completion;
    uint8_t sense[18];
};

void WriteRegister(uint16_t base, Register offset, uint32_t value) {
    Out32(base + REGISTER_OFFSET, offset);
    Out32(base + REGISTER_DATA, value);
}

SCSIResult Execute(const Drive& drive, const SCSICommand& command) {
    auto* const memory = static_cast<Memory*>(drive.state);
    const uint16_t base = drive.registers;
    const uint32_t direction = command.direction == Direction::Write ? kToDevice : kFromDevice;
    memory->request = {.dataAddress = Address(transferBuffer),
                       .dataBytes = command.dataBytes,
                       .senseAddress = Address(memory->sense),
                       .senseBytes = sizeof memory->sense,
                       .flags = command.dataBytes == 0 ? kNoData : direction,
                       .cdbBytes = command.cdbBytes,
                       .target = drive.unit};
    memcpy(memory->request.cdb, command.cdb, sizeof command.cdb);
    memory->completion.hostStatus = kUnfinished;
    WriteRegister(base, COMMAND, ISSUE);
    const uint32_t addresses[] = {Address(&memory->request),
                                  Address(const_cast<Completion*>(&memory->completion))};
    for (const uint32_t address : addresses) {
        WriteRegister(base, COMMAND_DATA, address);
        WriteRegister(base, COMMAND_DATA, 0);  // its upper half
    }
    if (!WaitUntil([memory] { return memory->completion.hostStatus != kUnfinished; })) {
        // Its data would still come and go through the next command's buffer.
        WriteRegister(base, COMMAND, RESET);
        return SCSIResult::Failed;
    }
    if (memory->completion.hostStatus != 0) {
        return SCSIResult::Failed;
    }
    const uint16_t status = memory->completion.scsiStatus;
    return status == 0                 ? SCSIResult::Good
           : status == kCheckCondition ? SCSI_ResultOfSense(memory->sense[kSenseKeyOffset])
                                       : SCSIResult::Failed;
}

uint32_t CountTargets(uint16_t base) {
    WriteRegister(base, COMMAND, GET_MAX_TARGETS);
    Out32(base + REGISTER_OFFSET, COMMAND_STATUS);
    const uint32_t count = In32(base + REGISTER_DATA);
    return count == kUnknown ? kFewestTargets : count;
}

}  // namespace

void PVSCSI_Probe(const PCIFunction& function) {
    const bool isOurs = function.vendor == kVendor && function.device == kDevice;
    const uint16_t base = isOurs ? PCI_GetBar(function.address, 0) : 0;
    if (base == 0) {
        return;
    }
    auto* const memory =
        reinterpret_cast<Memory*>(Memory_Allocate(sizeof(Memory), alignof(Memory)));
    const uint32_t targets = CountTargets(base);
    for (uint32_t target = 0; target < targets; target++) {
        if (target != kOwnTarget) {
            SCSI_AddUnit({.adapter = function.address,
                          .unit = static_cast<uint8_t>(target),
                          .registers = base,
                          .state = memory,
                          .execute = Execute});
        }
    }
}
