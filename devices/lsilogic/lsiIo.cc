// The SCSI commands of an LSI Logic adapter, and the management of its tasks.
#include <algorithm>
#include <utility>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaHosted.h"
#include "devices/scsi/scsiDevice.h"
#include "lib/log/guestLog.h"
#include "vmcore/memory/physMem.h"

namespace {

constexpr uint8_t kSenseIs64Bit = 0x01;  // of a request's flags
constexpr uint8_t kCommandDecidesDirection = 0x04;
constexpr uint8_t kStateSenseValid = 0x01;  // of a reply's SCSI state
constexpr uint8_t kStateNoStatus = 0x04;
constexpr uint8_t kStateTerminated = 0x08;
constexpr uint8_t kStatusTerminated = 0x22;

// Far more than a guest that keeps to its credits has.
constexpr uint32_t kMaxCommandsInFlight = 4 * kLSIQueueDepth;
// Together with kMaxElements this bounds an ElementWalk, since the guest can write a chain that
// leads back to itself and the walk would then never end.
constexpr uint32_t kMaxChains = 64;
constexpr uint32_t kMaxElements = 4096;

// `request` is a copy of the guest's, so completion works from the values that were submitted even
// if the guest has reused the frame since. The downcasts from SCSICommand in this adapter hold
// because its commands come from NewCommand<LSICommand>(); one made as another type would break
// them.
struct LSICommand : SCSICommand {
    MPIIORequest request;
};

struct Outcome {
    MPIStatus status;
    uint8_t scsiStatus = 0;
    uint8_t state = 0;
    uint32_t transferred = 0;
    uint32_t senseBytes = 0;
};

// ---- Requests ----------------------------------------------------------------------------------

SCSITag TagOf(const LSIAdapter& adapter, const MPIIORequest& request) {
    constexpr SCSITag kTags[] = {SCSI_TAG_SIMPLE, SCSI_TAG_HEAD_OF_QUEUE, SCSI_TAG_ORDERED};
    // Bits 8 to 10 index kTags, and a value beyond the table gets the adapter's tag for untagged
    // commands. A control word of 0x02000100 gives 1, thus SCSI_TAG_HEAD_OF_QUEUE.
    const uint32_t attribute = request.control >> 8 & 7;
    return attribute < std::size(kTags) ? kTags[attribute] : adapter.untaggedTag;
}

// The guest's word counts if the flag is clear and the direction is plain. With the flag set, with
// the value 3, or with NONE despite a data length, the device's knowledge of the opcode decides
// instead. A control word of 0x02000100 holds 2 in bits 24 and 25, thus READ.
SCSIDirection DirectionOf(const LSIAdapter& adapter, const MPIIORequest& request) {
    enum Direction : uint32_t { NONE, WRITE, READ };
    const uint32_t direction = request.control >> 24 & 3;
    if ((request.flags & kCommandDecidesDirection) == 0) {
        if (direction == WRITE || direction == READ) {
            return direction == WRITE ? SCSI_DIRECTION_OUT : SCSI_DIRECTION_IN;
        }
        if (direction == NONE && request.dataLength == 0) {
            return SCSI_DIRECTION_NONE;
        }
        // Static, so the message comes once for the whole process and a guest can't flood the log
        // with it.
        static bool logged = false;
        if (direction == NONE && !std::exchange(logged, true)) {
            Log("LSI: xferType set to NONE, but dataLen = %u\n", request.dataLength);
        }
    }
    const SCSIDevice* const device = SCSI_GetDevice(adapter.bus, request.target);
    const SCSIDirection known =
        device == nullptr ? SCSI_DIRECTION_NONE : device->TransferDirection(request.cdb[0]);
    // An opcode that the device doesn't know counts as a read if the request announces data.
    return known != SCSI_DIRECTION_UNKNOWN ? known
           : request.dataLength != 0       ? SCSI_DIRECTION_IN
                                           : SCSI_DIRECTION_NONE;
}

// The elements of a request's list, through its chains.
class ElementWalk {
  public:
    // Starts with the element that was copied along with the request. `next_` is the guest address
    // right behind it in the frame, so it moves with the size of that first element.
    ElementWalk(const LSILogicShared& shared, const LSICommand& command)
        : shared_(shared),
          element_(command.request.firstElement),
          next_(command.ccbAddr + offsetof(MPIIORequest, firstElement) + element_.Size()) {}

    const MPIElement& Element() const { return element_; }

    // False when the list is broken.
    bool Advance() {
        // A chain element isn't data but the way to the next segment, so it has to be followed
        // before anything is read.
        if ((element_.flagsLength & MPIElement::kTypeMask) == MPIElement::kChain && !EnterChain()) {
            return false;
        }
        // An element must fit wholly into what is left of its segment. With 8 bytes left, 8 are
        // read, and if Size() then asks for more the list is broken.
        const uint64_t available = std::min<uint64_t>(sizeof element_, left_);
        if (++numElements_ > kMaxElements || !PhysMem_IsValidRange(next_, available)) {
            return false;
        }
        // Cleared first, so that after a short read no bytes of the previous element remain.
        element_ = {};
        Hba_PhysMemRead(next_, &element_, available, shared_.requester);
        if (element_.Size() > available) {
            return false;
        }
        next_ += element_.Size();
        left_ -= element_.Size();
        return true;
    }

  private:
    bool EnterChain() {
        const uint32_t length = element_.flagsLength & 0xFFFF;
        // The element gives this offset in dwords but the length in bytes. With a length of 96 and
        // an offset of 24, the next chain element would begin at byte 96, just where the segment
        // ends, so the segment is extended by one element.
        const uint32_t nextChainOffset = (element_.flagsLength >> 16 & 0xFF) * 4;
        next_ = element_.Address();
        // Some guests don't count the next chain element.
        left_ = length + (length != 0 && length == nextChainOffset ? sizeof element_ : 0);
        // A segment longer than a request frame is refused. The count runs over the whole walk,
        // not per segment.
        return length <= shared_.requestFrameSize && ++numChains_ <= kMaxChains;
    }

    const LSILogicShared& shared_;
    MPIElement element_;
    uint64_t next_;
    uint64_t left_ = UINT64_MAX;  // of the segment; the request's own has no end
    uint32_t numElements_ = 0;
    uint32_t numChains_ = 0;
};

// ---- Replies -----------------------------------------------------------------------------------

void LSILogicSendSCSIIOReply(LSIAdapter* adapter, const MPIIORequest& request, uint64_t frame,
                             const Outcome& outcome) {
    // The short way: a command without anything to report is answered by its bare context. If the
    // guest's queue of replies has no room for it, the whole reply below is made and handed to
    // LSILogicSendReply().
    if (outcome.status == MPI_SUCCESS && outcome.scsiStatus == 0 &&
        LSILogicPostContext(adapter, request.context)) {
        return;
    }
    MPIMessage reply =
        MPIMessage::ReplyTo({.context = request.context}, adapter->IsSAS() ? 36 : 32);
    reply.byte0 = request.target;
    reply.byte1 = request.bus;
    reply.byte4 = request.cdbLength;
    reply.byte5 = request.senseLength;
    // The state goes into the high byte. Valid sense after a check condition gives 0x01 << 8 |
    // 0x02, thus 0x0102.
    reply.word12 = static_cast<uint16_t>(outcome.state << 8 | outcome.scsiStatus);
    reply.status = outcome.status;
    reply.Put(sizeof(MPIHeader), std::array{outcome.transferred, outcome.senseBytes});
    LSILogicSendReply(adapter, reply, frame);
}

// Returns the bytes that the guest has got.
uint32_t DeliverSense(const LSIAdapter& adapter, const LSICommand& command) {
    const MPIIORequest& request = command.request;
    // The guest has left no room for sense data, so it stays pending with the device. The 0
    // returned keeps kStateSenseValid out of the reply.
    if (request.senseLength == 0) {
        if (SCSIDevice* const device = SCSI_GetDevice(adapter.bus, request.target)) {
            SCSIDevice_SetPendingSense(device, command.Sense());
        }
        return 0;
    }
    // Requests carry 32 bits of the address; the upper half was set once by InitIOC(). With
    // senseHigh 1 and senseAddress 0x2000, the flag makes the address 0x100002000, and without it
    // 0x2000.
    const uint64_t high = (request.flags & kSenseIs64Bit) != 0 ? adapter.shared->senseHigh : 0;
    const uint64_t address = high << 32 | request.senseAddress;
    const uint32_t length = std::min<uint32_t>(request.senseLength, command.senseLen);
    if (length != 0 && !Hba_PhysMemWrite(address, command.sense, length, command.requester)) {
        GUEST_LOG("%s: Failed to map sense buf at 0x%lx, length %zu\n", adapter.name.c_str(),
                  address, size_t{length});
        return 0;
    }
    return length;
}

// The host status is judged first, because after a failure on the way to the device there is no
// device status to report, which kStateNoStatus tells the guest.
Outcome OutcomeOf(const LSIAdapter& adapter, const LSICommand& command) {
    const auto scsiStatus = static_cast<uint8_t>(command.sdstat);
    switch (command.btstat) {
        case SCSI_HOST_OK:
            break;
        case SCSI_HOST_SELECTION_TIMEOUT:
            return {MPI_DEVICE_NOT_THERE, 0, kStateNoStatus};
        case SCSI_HOST_DATA_RUN:
            return {MPI_DATA_OVERRUN, 0, kStateNoStatus};
        case SCSI_HOST_INVALID_PARAMETER:
            return {MPI_INVALID_SGL, 0, kStateNoStatus};
        case SCSI_HOST_HARDWARE_ERROR:
        case SCSI_HOST_SOFTWARE_ERROR:
            return {MPI_INTERNAL_ERROR, 0, kStateNoStatus};
        default:
            return {MPI_PROTOCOL_ERROR, 0, kStateNoStatus};
    }
    // A short transfer is no plain success: a request for 4096 bytes that moved 512 becomes
    // MPI_DATA_UNDERRUN with 512, and so takes the whole reply, which alone can carry the count.
    if (command.sdstat == SCSI_STATUS_GOOD) {
        const uint32_t transferred = command.BytesTransferred();
        return {
            .status = transferred < command.request.dataLength ? MPI_DATA_UNDERRUN : MPI_SUCCESS,
            .transferred = transferred};
    }
    // The adapter did its part, so the MPI status is success and the SCSI status carries the
    // failure. The transferred count is reported as 0 here.
    const uint32_t senseBytes =
        command.sdstat == SCSI_STATUS_CHECK_CONDITION ? DeliverSense(adapter, command) : 0;
    return {MPI_SUCCESS, scsiStatus, senseBytes != 0 ? kStateSenseValid : uint8_t{0}, 0,
            senseBytes};
}

// The common end of commands, whether they succeeded, failed or were aborted. During a reset they
// end silently. A command with the context that LSILogicManageTask() is aborting is reported as
// terminated, whatever its real outcome. The comparison with kLSINoContext keeps a request that
// bears this very value from matching while no abort runs.
void End(LSIAdapter* adapter, SCSICommand* ended) {
    const auto& command = *static_cast<LSICommand*>(ended);
    if (adapter->resetDepth != 0) {
        GUEST_LOG(
            "LSI: CCB %#lx cmd %#x btstat %#x sdstat %#x resid %d completed during target or "
            "adapter reset\n",
            command.ccbAddr, command.Opcode(), command.btstat, command.sdstat, command.residual);
    } else if (command.request.context == adapter->shared->abortTaskContext &&
               command.request.context != kLSINoContext) {
        // LSILogicManageTask() reports the growth of this count. If several commands share the
        // context, they all match and all count.
        adapter->numAborted++;
        LSILogicSendSCSIIOReply(adapter, command.request, command.ccbAddr,
                                {MPI_IOC_TERMINATED, kStatusTerminated, kStateTerminated});
    } else {
        LSILogicSendSCSIIOReply(adapter, command.request, command.ccbAddr,
                                OutcomeOf(*adapter, command));
    }
    // Must come last, as it deletes the command that `command` refers to.
    adapter->Flushed(ended);
}

}  // namespace

void LSILogicProcessSCSIIO(LSIAdapter* adapter, const MPIIORequest& request, uint64_t frame) {
    // Refused before a command exists, so nothing has to be counted or freed.
    if (adapter->shared->commandsInFlight >= kMaxCommandsInFlight) {
        return LSILogicSendSCSIIOReply(adapter, request, frame,
                                       {MPI_INSUFFICIENT_RESOURCES, 0, kStateNoStatus});
    }
    auto* const command = adapter->NewCommand<LSICommand>();
    command->request = request;
    // BuildSGList() later finds the rest of the list through this address, behind the first
    // element.
    command->ccbAddr = frame;
    std::ranges::copy(request.cdb, command->cdb.begin());
    command->cdbLen = request.cdbLength;
    // The second byte of the eight-byte LUN holds the number: 00 05 00 ... is unit 5.
    command->lun = request.lun[1];
    command->requester = adapter->shared->requester;
    command->tag = TagOf(*adapter, request);
    command->xferType = DirectionOf(*adapter, request);
    // Counted before the submission, because Flushed() lowers the count again and the command may
    // end before SCSI_SubmitCommand() returns. For the same reason `command` isn't touched after
    // that call.
    adapter->shared->commandsInFlight++;
    SCSI_SubmitCommand(adapter->bus, command, request.target);
}

// Commands can't be taken back from a disk, so each kind of request waits for those that it is for.
void LSILogicManageTask(LSIAdapter* adapter, const MPIMessage& request) {
    enum TaskType : uint8_t { ABORT_TASK = 1, RESET_TARGET = 3, RESET_BUS = 4, RESET_UNIT = 5 };
    constexpr size_t kTaskContextOffset = 48;
    LSILogicShared* const shared = adapter->shared;
    const uint8_t target = request.byte0, type = request.byte5;
    // The count isn't reset between requests, so the reply gives the difference: 7 before and 8
    // after the flush reports 1.
    const uint32_t abortedBefore = adapter->numAborted;
    if (type == RESET_BUS) {
        SCSI_FlushBus(adapter->bus, SCSIReset::No);
        SCSI_ResetBus(adapter->bus);
    } else if (type == RESET_TARGET || type == RESET_UNIT) {
        GUEST_LOG("LSI: resetting target scsi%d:%d\n", adapter->index, target);
        SCSI_FlushDevice(adapter->bus, target);
        SCSI_ResetDevice(adapter->bus, target, SCSILogReset::Yes);
    } else {
        // The context has to stand before the flush, as End() compares with it while the target's
        // commands drain. Other commands of the target are waited for too but keep their own
        // outcome. Afterwards it is cleared, or a later command that reuses the context would be
        // reported as terminated.
        if (type == ABORT_TASK) {
            shared->abortTaskContext = request.Get<uint32_t>(kTaskContextOffset);
            shared->abortTaskMsgContext = request.context;
        }
        SCSI_FlushDevice(adapter->bus, target);
        shared->abortTaskContext = shared->abortTaskMsgContext = kLSINoContext;
    }
    MPIMessage reply = MPIMessage::ReplyTo(request, 24);
    reply.byte0 = target;
    reply.byte1 = request.byte1;
    reply.byte5 = type;
    reply.Put(sizeof(MPIHeader), adapter->numAborted - abortedBefore);
    LSILogicSendReply(adapter, reply);
}

// Turns the guest's list into buffers until dataLength is covered. The first element is examined
// before the first Advance(), and chain elements are passed over here because Advance() follows
// them.
bool LSIAdapter::BuildSGList(SCSICommand* scsiCommand) {
    auto* const command = static_cast<LSICommand*>(scsiCommand);
    uint32_t remaining = command->request.dataLength;
    if (remaining == 0) {
        return true;
    }
    ElementWalk walk(*shared, *command);
    do {
        const MPIElement& element = walk.Element();
        const uint32_t type = element.flagsLength & MPIElement::kTypeMask;
        if (type == MPIElement::kSimple) {
            // A length of 0 is that of the whole transfer.
            const uint32_t length =
                element.Length() == 0 ? remaining : std::min(element.Length(), remaining);
            // The last buffer is cut to what remains: for 6000 bytes, two elements of 4096 give
            // buffers of 4096 and 1904.
            HBAHosted_AddBuffer(command, element.Address(), length);
            remaining -= length;
            if (remaining == 0 ||
                (element.flagsLength & MPIElement::kEndsAll) == MPIElement::kEndsAll) {
                // Also true when the guest ends its list early; the buffers then cover less than
                // dataLength.
                return true;
            }
        } else if (type != MPIElement::kChain) {
            GUEST_LOG("LSI: Invalid sge flags: 0x%x\n", element.flagsLength >> 24);
            return false;
        }
    } while (walk.Advance());
    return false;
}

void LSIAdapter::Complete(SCSICommand* command) { End(this, command); }
void LSIAdapter::CompleteWithError(SCSICommand* command) { End(this, command); }

void LSIAdapter::Aborted(SCSICommand* command) {
    GUEST_LOG("LSI: Aborting cmd %#lx\n", command->ccbAddr);
    // With the host status OK, OutcomeOf() passes the terminated status on to the guest as a SCSI
    // status instead of replacing it with a host error.
    command->btstat = SCSI_HOST_OK;
    command->sdstat = static_cast<SCSIStatus>(kStatusTerminated);
    End(this, command);
}

// Ends a command without a reply and gives its place in commandsInFlight back. It has to run once
// per command, or the limit in LSILogicProcessSCSIIO() drifts.
void LSIAdapter::Flushed(SCSICommand* command) {
    shared->commandsInFlight--;
    shared->dirty = 1;
    DeleteCommand(command);
}
