// Floppy disks of remote clients. The client carries out the guest's commands and sends back their
// results and data.
//
// Both sides send the same message, little-endian:
//
//     offset  size  meaning
//     0       4     version: 1
//     4       4     id of the request, which its reply repeats
//     8       4     kind (MessageKind)
//     12      1     1: carries a command
//     13      1     flags: 1 the data rate is valid, 2 READ ID shall tell the real position
//     14      1     data rate
//     16      4     reply: a result, and the error number behind it; negative for a failure
//     24      4     reply to a media check: FloppyChange
//     28      4     status bits
//     32      32    the operation (OperationBlock), which the reply repeats
//     64      16    parameters, which the reply repeats
//     80      16    results
//     96      4     row of the command in the table of commands
//     108     4     length of the data, which follows
//
// One request is under way at most: the controller starts nothing else meanwhile.
#include <algorithm>
#include <cstring>
#include <vector>

#include "devices/floppy/floppyInt.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/misc/host/hostinfo.h"
#include "qev/main/device/remoteDevice.h"

// Steps by one for each message, so a late answer to an abandoned request doesn't match the next
// one. It may wrap, since it is compared with the one pending id alone.
uint32_t remoteFloppyNextId = 0;

namespace {

// The machine is paused while it waits. A client that has once let it wait in vain gets less
// time until it answers again.
constexpr int kReplyTimeoutMs = 25'000;
constexpr int kSilentClientTimeoutMs = 500;

// The numbers are part of the message. Their order counts too: IsQuestion takes everything from
// MESSAGE_CHECK_MEDIA on as a question, which has no transfer to finish.
enum MessageKind : uint32_t {
    MESSAGE_READ = 0,
    MESSAGE_WRITE = 1,
    MESSAGE_GENERIC = 2,
    MESSAGE_FORMAT = 3,
    MESSAGE_CHECK_MEDIA = 4,
    MESSAGE_READ_STATUS = 5,
};
enum MessageOffset : size_t {
    MESSAGE_ID = 4,
    MESSAGE_KIND = 8,
    MESSAGE_HAS_COMMAND = 12,
    MESSAGE_FLAGS = 13,
    MESSAGE_RATE = 14,
    MESSAGE_CHANGE = 24,
    MESSAGE_STATUS = 28,
    MESSAGE_OPERATION = 32,
    MESSAGE_PARAMETERS = 64,
    MESSAGE_RESULTS = 80,
    MESSAGE_ROW = 96,
    MESSAGE_DATA_LENGTH = 108,
    MESSAGE_DATA = 112,
};
enum MessageFlags : uint8_t { FLAG_RATE_VALID = 1, FLAG_REAL_READ_ID = 2 };
enum Status : uint32_t {
    STATUS_IN_FLIGHT = 0x01,
    STATUS_HAS_DATA = 0x04,
    STATUS_HAS_DMA = 0x08,
    STATUS_LOST = 0x10,
};

// Copied into the message and compared with the reply as raw bytes, so the order and size of the
// fields can't change without changing the protocol.
struct OperationBlock {
    enum Operation : uint32_t { kRead = 1, kWrite = 2, kReadId = 3, kStatus = 4, kGeneric = 5 };

    uint32_t operation;
    uint32_t drive;
    uint32_t rawFlags;
    uint32_t mode;       // 2 for commands that write a track
    uint32_t direction;  // as DMATransferType; 3: no data
    uint32_t dmaType;
    uint32_t dmaAddress;
    uint32_t length;  // last, since a reply without data may have another
};
static_assert(sizeof(OperationBlock) == 32);

// The one request under way. Clearing drive marks it answered or abandoned, while kind, block and
// change stay readable for whoever handles the answer.
struct Pending {
    FloppyDrive* drive = nullptr;  // null: nothing is under way
    uint32_t id;
    MessageKind kind;
    OperationBlock block;
    FloppyChange change;
};
Pending pending;
// Shared by all drives. Wait sets it on a timeout; a reply that matches the pending request clears
// it, even one whose contents are then rejected.
bool clientIsSilent = false;

int64_t NowMs() { return Hostinfo_MonotonicTimeNS() / 1'000'000; }

bool IsQuestion(MessageKind kind) { return kind >= MESSAGE_CHECK_MEDIA; }

// Translates the transfer into the client's terms. Fields not set below stay zero. Operations
// without a kind of their own travel as MESSAGE_GENERIC, but ReadId keeps its own operation code
// and so has its status bits checked in OutcomeOf.
OperationBlock Describe(const FloppyController& fdc, MessageKind* kind) {
    using enum FloppyOperation;
    constexpr uint32_t kWritesTrack = 2;
    const FloppyTransfer& transfer = fdc.transfer;
    OperationBlock block = {.operation = OperationBlock::kGeneric,
                            .drive = static_cast<uint32_t>(transfer.drive - fdc.drives.data()),
                            .rawFlags = FloppyLib_RawFlags(transfer.operation),
                            .dmaType = transfer.dma.type,
                            .dmaAddress = transfer.dma.address,
                            .length = fdc.request.length};
    *kind = MESSAGE_GENERIC;
    switch (transfer.operation) {
        case Read:
            *kind = MESSAGE_READ;
            block.operation = OperationBlock::kRead;
            block.direction = transfer.dma.type == DMA_VERIFY ? DMA_VERIFY : DMA_TO_MEMORY;
            break;
        case Write:
            *kind = MESSAGE_WRITE;
            block.operation = OperationBlock::kWrite;
            block.direction = DMA_FROM_MEMORY;
            break;
        case ReadId:
            block.operation = OperationBlock::kReadId;
            block.direction = DMA_VERIFY;
            break;
        case ReadTrack:
        case ReadDeleted:
            block.direction = DMA_TO_MEMORY;
            break;
        case Format:
            *kind = MESSAGE_FORMAT;
            // Format falls through both cases below and gets mode 2 and data from memory.
            // WriteDeleted gets the same under the generic kind, Scan the direction without the
            // mode.
            [[fallthrough]];
        case WriteDeleted:
            block.mode = kWritesTrack;
            [[fallthrough]];
        case Scan:
            block.direction = DMA_FROM_MEMORY;
            break;
        default:
            block.direction = DMA_INVALID;
    }
    return block;
}

void Send(FloppyController* fdc, FloppyDrive* drive, MessageKind kind,
          const OperationBlock& block) {
    const FloppyRequest& request = fdc->request;
    std::vector<uint8_t> message(MESSAGE_DATA);
    const auto store = [&](size_t offset, uint32_t value) {
        StoreLittleEndian(&message[offset], value);
    };
    // Registered before the message goes out, so the answer finds its request whenever it comes.
    pending = {.drive = drive, .id = remoteFloppyNextId++, .kind = kind, .block = block};
    store(0, 1);
    store(MESSAGE_ID, pending.id);
    store(MESSAGE_KIND, kind);
    message[MESSAGE_FLAGS] = IsQuestion(kind) && drive->medium.realReadId ? FLAG_REAL_READ_ID : 0;
    if (kind == MESSAGE_CHECK_MEDIA) {
        store(MESSAGE_ROW, UINT32_MAX);
    } else {
        message[MESSAGE_HAS_COMMAND] = 1;
        if (request.rate != FLOPPY_RATE_ANY) {
            message[MESSAGE_FLAGS] |= FLAG_RATE_VALID;
            message[MESSAGE_RATE] = request.HostRate();
        }
        store(MESSAGE_STATUS,
              kind == MESSAGE_READ || kind == MESSAGE_WRITE ? uint32_t{STATUS_IN_FLIGHT} : 0);
        memcpy(&message[MESSAGE_OPERATION], &block, sizeof block);
        std::ranges::copy(request.parameters, &message[MESSAGE_PARAMETERS]);
        std::ranges::copy(request.results, &message[MESSAGE_RESULTS]);
        store(MESSAGE_ROW, FloppyLib_CommandRow(*fdc->regs.command));
        if (block.direction == DMA_FROM_MEMORY) {
            store(MESSAGE_DATA_LENGTH, block.length);
            message.insert(message.end(), request.buffer.begin(),
                           request.buffer.begin() + block.length);
        }
    }
    RemoteDevice_SendData(drive->device, 0, message);
}

// What the client has done, if the message answers what it was asked.
bool TakeReply(FloppyController* fdc, std::span<const uint8_t> message) {
    FloppyRequest& request = fdc->request;
    const OperationBlock& block = pending.block;
    const auto length = LoadLittleEndian<uint32_t>(&message[MESSAGE_DATA_LENGTH]);
    const size_t repeated =
        IsQuestion(pending.kind) ? offsetof(OperationBlock, length) : sizeof block;
    // Nothing is copied until all checks have passed. The caller has made sure of at least
    // MESSAGE_DATA bytes, without which the last subtraction would wrap and let a wrong length
    // through.
    if (message[MESSAGE_HAS_COMMAND] == 0 ||
        memcmp(&message[MESSAGE_OPERATION], &block, repeated) != 0 ||
        !std::ranges::equal(request.parameters,
                            message.subspan(MESSAGE_PARAMETERS, request.parameters.size())) ||
        length > kFloppyBufferBytes || length > message.size() - MESSAGE_DATA) {
        static uint32_t count = 0;
        LogThrottled(&count, "RemoteFloppyQEV:Invalid response received\n");
        return false;
    }
    std::ranges::copy(message.subspan(MESSAGE_RESULTS, request.results.size()),
                      request.results.begin());
    // A reply may hold more than was asked for, and the surplus is dropped: 1024 bytes for a
    // request of 512 fill 512.
    if (block.direction == DMA_TO_MEMORY) {
        std::ranges::copy(message.subspan(MESSAGE_DATA, std::min(length, block.length)),
                          request.buffer.begin());
    }
    return true;
}

// Lost wins over everything, and a generic operation is done without a look at the other bits. For
// the rest, 0x0C means Done, 0x08 alone Failed and 0x04 alone Refused, since data doesn't count
// without DMA.
FloppyOutcome OutcomeOf(uint32_t status, const OperationBlock& block) {
    if ((status & STATUS_LOST) != 0) {
        return FloppyOutcome::Lost;
    }
    if (block.operation == OperationBlock::kGeneric) {
        return FloppyOutcome::Done;
    }
    if ((status & STATUS_HAS_DMA) == 0) {
        return FloppyOutcome::Refused;
    }
    return (status & STATUS_HAS_DATA) != 0 ? FloppyOutcome::Done : FloppyOutcome::Failed;
}

// Gives the request up on this side; the client isn't told. With pending.drive cleared,
// RemoteFloppy_Receive ignores an answer that comes later. The results and the outcome are set,
// but Floppy_FinishTransfer isn't called from here.
void Fail(FloppyController* fdc) {
    Log("RemoteFloppyQEV: Remote cmd uniqueId %d is being aborted.\n",
        static_cast<int>(pending.id));
    pending.drive = nullptr;
    FloppyLib_SetResults(&fdc->request, FloppyResult::MissingAddressMark);
    fdc->transfer.outcome = FloppyOutcome::Refused;
}

// False when the client hasn't answered in time, or is gone.
bool Wait() {
    // The deadline covers the whole wait, not each message. RemoteFloppy_Receive clears
    // pending.drive when the answer comes in and thereby ends the loop. With nothing pending the
    // result is true at once.
    const int64_t endMs = NowMs() + (clientIsSilent ? kSilentClientTimeoutMs : kReplyTimeoutMs);
    while (pending.drive != nullptr) {
        const int64_t leftMs = endMs - NowMs();  // it may be talking about something else
        // pending.drive is looked at again because the answer may have arrived during a call that
        // returned false. On a timeout it stays set, and the caller has to clear it.
        if ((leftMs <= 0 || !RemoteDevice_Wait(pending.drive->device, static_cast<int>(leftMs))) &&
            pending.drive != nullptr) {
            clientIsSilent = true;
            Log("RemoteFloppyQEV: Remote cmd uid %d timed out.\n", static_cast<int>(pending.id));
            return false;
        }
    }
    return true;
}

}  // namespace

// Returns without waiting. The outcome comes through RemoteFloppy_Receive, or from Fail if a wait
// runs out or the transfer is aborted.
void RemoteFloppy_Send(FloppyController* fdc) {
    MessageKind kind;
    const OperationBlock block = Describe(*fdc, &kind);
    Send(fdc, fdc->transfer.drive, kind, block);
}

void RemoteFloppy_WaitDrive(FloppyController* fdc) {
    if (!Wait()) {
        Fail(fdc);
    }
}

void RemoteFloppy_AbortDrive(FloppyController* fdc) {
    if (pending.drive != nullptr) {
        Fail(fdc);
    }
}

FloppyChange RemoteFloppy_CheckMedia(FloppyController* fdc) {
    Send(fdc, &fdc->Drive(), MESSAGE_CHECK_MEDIA, {});
    if (Wait()) {
        return pending.change;
    }
    // Cleared by hand: Fail would also overwrite the results and the outcome of the transfer,
    // which a media check has no part in.
    pending.drive = nullptr;
    return FloppyChange::Empty;
}

uint8_t RemoteFloppy_ReadStatus(FloppyController* fdc) {
    const OperationBlock block = {.operation = OperationBlock::kStatus,
                                  .drive = fdc->regs.currentDrive,
                                  .direction = DMA_INVALID};
    Send(fdc, &fdc->Drive(), MESSAGE_READ_STATUS, block);
    if (!Wait()) {
        Fail(fdc);
    }
    return fdc->request.results[0];
}

int RemoteFloppy_Receive(FloppyController* fdc, FloppyDrive* drive,
                         std::span<const uint8_t> message) {
    if (message.size() < MESSAGE_DATA) {
        static uint32_t count = 0;
        LogThrottled(&count, "RemoteFloppyQEV:Too short message received\n");
        return 0;
    }
    const auto id = LoadLittleEndian<uint32_t>(&message[MESSAGE_ID]);
    // While nothing is under way pending.drive is null, so late, repeated and unasked messages end
    // here without touching the request.
    if (pending.drive != drive || pending.id != id) {
        static uint32_t count = 0;
        LogThrottled(&count, "RemoteFloppyQEV: remoteMsg with uid %d is not found on the list.\n",
                     static_cast<int>(id));
        return 0;
    }
    // Cleared before the answer is handled, so that Wait stops and Floppy_FinishTransfer runs with
    // no request under way.
    pending.drive = nullptr;
    clientIsSilent = false;
    // A media check is sent without a command, and TakeReply rejects replies that have none.
    // Values beyond Empty count as an empty drive.
    if (pending.kind == MESSAGE_CHECK_MEDIA) {
        const auto change = LoadLittleEndian<uint32_t>(&message[MESSAGE_CHANGE]);
        pending.change = change <= static_cast<uint32_t>(FloppyChange::Empty)
                             ? static_cast<FloppyChange>(change)
                             : FloppyChange::Empty;
        return 0;
    }
    const bool accepted = TakeReply(fdc, message);
    if (!accepted) {
        FloppyLib_SetResults(&fdc->request, FloppyResult::MissingAddressMark);
    }
    // The functions that ask questions wait and read the answer themselves. A transfer has to be
    // completed here, once its results, data and outcome are in place.
    if (!IsQuestion(pending.kind)) {
        fdc->transfer.outcome =
            accepted
                ? OutcomeOf(LoadLittleEndian<uint32_t>(&message[MESSAGE_STATUS]), pending.block)
                : FloppyOutcome::Refused;
        Floppy_FinishTransfer(fdc);
    }
    return 0;
}
