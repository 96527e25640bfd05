// NVMe controllers, one command at a time. A drive's `registers` are those of its controller, and
// its `unit` is its namespace.
#include "firmware/drivers/drivers.h"
#include "firmware/memory.h"

namespace {

constexpr uint32_t kClassCode = 0x010802;

constexpr uint32_t CAP_HIGH = 0x04;  // its low 4 bits give the distance between doorbells
constexpr uint32_t INTMS = 0x0C;
constexpr uint32_t CC = 0x14;
constexpr uint32_t CSTS = 0x1C;
constexpr uint32_t AQA = 0x24;
constexpr uint32_t ASQ = 0x28;
constexpr uint32_t ACQ = 0x30;
constexpr uint32_t kDoorbells = 0x1000;
constexpr uint32_t CC_EN = 0x1;
constexpr uint32_t kEntrySizes = 6 << 16 | 4 << 20;  // of CC: 64 and 16 bytes
constexpr uint32_t CSTS_RDY = 0x1;

enum Opcode : uint32_t {
    ADMIN_CREATE_SUBMISSION_QUEUE = 0x01,
    ADMIN_CREATE_COMPLETION_QUEUE = 0x05,
    ADMIN_IDENTIFY = 0x06,
    IO_WRITE = 0x01,
    IO_READ = 0x02,
};
constexpr uint32_t kIdentifyNamespace = 0;
constexpr uint32_t kIdentifyController = 1;
constexpr uint32_t kContiguous = 0x1;

// Offsets in the answers to Identify.
constexpr uint32_t kNamespaceCount = 516;
constexpr uint32_t kNamespaceBlocks = 0;
constexpr uint32_t kFormatInUse = 26;
constexpr uint32_t kFirstBlockShift = 130;  // of the formats, which are 4 bytes apart

struct Command {
    uint32_t opcode;
    uint32_t nameSpace;
    uint64_t reserved[2];
    uint64_t firstPage;
    uint64_t morePages;  // the second page, or a list of them
    uint32_t words[6];
};

constexpr uint32_t kEntries = 4;
constexpr uint32_t kCompletionBytes = 16;
constexpr uint32_t kStatusOffset = 12;
constexpr uint32_t kPhase = 1 << 16;
constexpr int kStatusShift = 17;
constexpr uint32_t kIOQueueId = 1;

// A submission queue with its completion queue.
struct Queue {
    Command* commands;
    uint32_t completions;
    uint32_t submitDoorbell;
    uint32_t completeDoorbell;
    uint32_t used;  // commands so far
    bool isStuck;   // the last one took too long
};

struct Controller {
    Queue admin;
    Queue io;
    alignas(8) uint64_t
        pageList[kTransferBytes / kPageSize - 1];  // of the transfer buffer but for its first
};

Queue MakeQueue(uint32_t base, uint32_t id) {
    const uint32_t stride = 4 << (Read32(base + CAP_HIGH) & 0xF);
    return {.commands = reinterpret_cast<Command*>(Memory_Allocate(kPageSize, kPageSize)),
            .completions = Address(Memory_Allocate(kPageSize, kPageSize)),
            .submitDoorbell = base + kDoorbells + 2 * id * stride,
            .completeDoorbell = base + kDoorbells + (2 * id + 1) * stride};
}

void Clear(Queue* queue) {
    queue->used = 0;
    queue->isStuck = false;
    memset(Pointer(queue->completions), 0, kEntries * kCompletionBytes);
}

bool Execute(Queue* queue, const Command& command) {
    const uint32_t slot = queue->used % kEntries;
    const uint32_t phase = queue->used / kEntries % 2 == 0 ? kPhase : 0;
    const uint32_t status = queue->completions + slot * kCompletionBytes + kStatusOffset;
    queue->commands[slot] = command;
    const uint32_t next = ++queue->used % kEntries;
    Write32(queue->submitDoorbell, next);
    if (!WaitUntil([=] { return (Read32(status) & kPhase) == phase; })) {
        queue->isStuck = true;
        return false;
    }
    Write32(queue->completeDoorbell, next);
    return Read32(status) >> kStatusShift == 0;
}

// With empty queues. The disabling ends commands that are still under way, which else would move
// data through the buffer of the next ones.
bool Enable(uint32_t base, Controller* controller) {
    Write32(base + CC, 0);
    if (!WaitUntil([base] { return !(Read32(base + CSTS) & CSTS_RDY); })) {
        return false;
    }
    Clear(&controller->admin);
    Clear(&controller->io);
    const Queue& admin = controller->admin;
    Write32(base + AQA, (kEntries - 1) << 16 | (kEntries - 1));
    Write32(base + ASQ, Address(admin.commands));
    Write32(base + ASQ + 4, 0);
    Write32(base + ACQ, admin.completions);
    Write32(base + ACQ + 4, 0);
    Write32(base + CC, kEntrySizes | CC_EN);
    Write32(base + INTMS, UINT32_MAX);
    return WaitUntil([base] { return Read32(base + CSTS) & CSTS_RDY; });
}

bool CreateIOQueue(Queue* admin, const Queue& io) {
    constexpr uint32_t kSizeAndId = (kEntries - 1) << 16 | kIOQueueId;
    return Execute(admin, {.opcode = ADMIN_CREATE_COMPLETION_QUEUE,
                           .firstPage = io.completions,
                           .words = {kSizeAndId, kContiguous}}) &&
           Execute(admin, {.opcode = ADMIN_CREATE_SUBMISSION_QUEUE,
                           .firstPage = Address(io.commands),
                           .words = {kSizeAndId, kIOQueueId << 16 | kContiguous}});
}

bool Start(uint32_t base, Controller* controller) {
    return Enable(base, controller) && CreateIOQueue(&controller->admin, controller->io);
}

bool Transfer(const Drive& drive, uint64_t block, uint32_t count, Direction direction) {
    auto* const controller = static_cast<Controller*>(drive.state);
    const bool needsList = count * drive.blockBytes > 2 * kPageSize;
    const bool good = Execute(
        &controller->io,
        {.opcode = direction == Direction::Read ? IO_READ : IO_WRITE,
         .nameSpace = drive.unit,
         .firstPage = Address(transferBuffer),
         .morePages = needsList ? Address(controller->pageList) : controller->pageList[0],
         .words = {static_cast<uint32_t>(block), static_cast<uint32_t>(block >> 32), count - 1}});
    if (controller->io.isStuck) {
        Start(drive.registers, controller);
    }
    return good;
}

bool Identify(Queue* admin, uint32_t what, uint32_t nameSpace) {
    return Execute(admin, {.opcode = ADMIN_IDENTIFY,
                           .nameSpace = nameSpace,
                           .firstPage = Address(transferBuffer),
                           .words = {what}});
}

}  // namespace

void NVMe_Probe(const PCIFunction& function) {
    const uint32_t base = function.classCode == kClassCode ? PCI_GetBar(function.address, 0) : 0;
    if (base == 0) {
        return;
    }
    auto* const controller = reinterpret_cast<Controller*>(Memory_Allocate(kPageSize, kPageSize));
    controller->admin = MakeQueue(base, 0);
    controller->io = MakeQueue(base, kIOQueueId);
    for (size_t i = 0; i < Count(controller->pageList); i++) {
        controller->pageList[i] = Address(transferBuffer) + (i + 1) * kPageSize;
    }
    Queue* const admin = &controller->admin;
    if (!Start(base, controller) || !Identify(admin, kIdentifyController, 0)) {
        return;
    }
    // The controller gives no list of its namespaces; one that is gone has no blocks.
    const uint32_t count =
        Min<uint32_t>(Field<uint32_t>(transferBuffer, kNamespaceCount), UINT8_MAX);
    for (uint32_t id = 1; id <= count; id++) {
        if (Identify(admin, kIdentifyNamespace, id) &&
            Field<uint64_t>(transferBuffer, kNamespaceBlocks) != 0) {
            const uint32_t format = transferBuffer[kFormatInUse] & 0xF;
            Drives_Add({.kind = DriveKind::Disk,
                        .adapter = function.address,
                        .unit = static_cast<uint8_t>(id),
                        .registers = base,
                        .state = controller,
                        .blockBytes = 1u << (transferBuffer[kFirstBlockShift + 4 * format] & 31),
                        .blocks = Field<uint64_t>(transferBuffer, kNamespaceBlocks),
                        .transfer = Transfer});
        }
    }
}
