// The functions of an LSI Logic adapter other than SCSI I/O and configuration pages, and its
// events.
#include <algorithm>

#include "devices/lsilogic/lsiInt.h"
#include "devices/scsi/hbaCommon.h"
#include "devices/scsi/hbaHosted.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/pollQEV.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/time/vmTime.h"

namespace {

// ---- Events ------------------------------------------------------------------------------------

enum Event : uint32_t {
    EVENT_RESCAN = 0x06,
    EVENT_SWITCHED = 0x0A,
    EVENT_SCSI_DEVICE = 0x0C,
    EVENT_SAS_DEVICE = 0x0F,
    EVENT_SAS_LINK = 0x12,
};
constexpr uint8_t kMoreFollows = 0x80;  // of an event's flags
constexpr uint8_t kReasonAdded = 3, kReasonGone = 4;
// Bounds the memory that waiting events can take while the guest is slow to get them.
constexpr size_t kMaxQueuedEvents = 1024;

template <typename Data>
MPIMessage MakeEvent(const LSIAdapter& adapter, Event event, const Data& data, bool more = true) {
    // The data's size is told in dwords, so it has to be a multiple of 4: the 36 bytes of a SAS
    // device change give 9, in a reply of 28 + 36 = 64 bytes. `more` is false for the event that
    // closes a registration, after which its context gets no further ones.
    constexpr size_t kEventOffset = 20, kDataOffset = 28;
    MPIMessage reply =
        MPIMessage::ReplyTo({.function = MPI_EVENT_NOTIFICATION, .context = adapter.eventContext},
                            kDataOffset + sizeof data);
    reply.byte0 = sizeof data / 4;
    reply.flags = more ? kMoreFollows : 0;
    reply.Put(kEventOffset, event);
    reply.Put(kDataOffset, data);
    return reply;
}

// Runs as the timer's callback and is also called directly, so it may find the queue empty. It
// sends one event and arms the timer for the next, which lets the queue drain at the set spacing.
void SendFirstEvent(void* data) {
    auto* const adapter = static_cast<LSIAdapter*>(data);
    if (adapter->events.empty()) {
        return;
    }
    adapter->shared->dirty = 1;
    LSILogicSendReply(adapter, adapter->events.front());
    adapter->events.pop_front();
    // Set before the timer is armed, because LSILogicScheduleEvents() derives the delay from it.
    adapter->nextEventTime = VmTime_ReadVirtualTime() + adapter->eventSpacingUs;
    LSILogicScheduleEvents(adapter);
}

// Some guests lose events that follow each other closely.
void LSILogicSendEvent(LSIAdapter* adapter, const MPIMessage& event) {
    // When the queue is full, the oldest event goes out ahead of its time, so that none is
    // dropped.
    if (adapter->events.size() >= kMaxQueuedEvents) {
        SendFirstEvent(adapter);
    }
    adapter->events.push_back(event);
    // Others were waiting already, so the timer is armed and will come to this event in its turn.
    if (adapter->events.size() > 1) {
        return;
    }
    // With a spacing of 1000 us and the last event sent at 5000, a new one at 5400 waits for 600
    // us, while one at 6200 goes at once.
    if (VmTime_ReadVirtualTime() >= adapter->nextEventTime) {
        SendFirstEvent(adapter);
    } else {
        LSILogicScheduleEvents(adapter);
    }
}

// Returns the event that confirms it.
MPIMessage SwitchEvents(LSIAdapter* adapter, const MPIMessage& request) {
    // The context is stored first, as MakeEvent() takes it from the adapter: the confirmation
    // already bears the new one.
    adapter->eventContext = request.context;
    adapter->shared->eventState = request.byte0;
    return MakeEvent(*adapter, EVENT_SWITCHED, uint32_t{request.byte0}, request.byte0 != 0);
}

void SwitchEventsByQueue(LSIAdapter* adapter, const MPIMessage& request) {
    // The guest registers anew under another context. The old one gets a closing event first,
    // while eventContext still holds it.
    if (adapter->shared->eventState != 0 && request.context != adapter->eventContext) {
        LSILogicSendEvent(adapter,
                          MakeEvent(*adapter, EVENT_SWITCHED, uint32_t{request.byte0}, false));
    }
    LSILogicSendEvent(adapter, SwitchEvents(adapter, request));
    // Once switched off, the guest gets what still waits, the confirmation included, without
    // spacing. SendFirstEvent() moves nextEventTime ahead each time, so it is set back to now
    // after the loop, and the first event of a later registration isn't held up.
    if (request.byte0 == 0) {
        while (!adapter->events.empty()) {
            SendFirstEvent(adapter);
        }
        adapter->nextEventTime = VmTime_ReadVirtualTime();
    }
}

// Tells the guest of a change in two events: first that the link of the parent's phy went up or
// down, then that the device came or went. Both need the parent's handle, so nothing is sent if
// the device or its parent can't be found.
void SendSASEvents(LSIAdapter* adapter, uint32_t target, bool removed) {
    const std::optional<LSISASDevice> device =
        LSILogicFindSASDevice(*adapter, kLSITargetHandles + target);
    const std::optional<LSISASDevice> parent =
        device ? LSILogicFindSASDevice(*adapter, device->parent) : std::nullopt;
    if (!parent) {
        return;
    }
    constexpr uint8_t kLinkUp = 0x90, kLinkDown = 0x09;  // the new rate above the old one
    const struct [[gnu::packed]] {
        uint8_t phy, rates;
        uint16_t handle;
        uint64_t address;
    } link = {device->parentPhy, removed ? kLinkDown : kLinkUp, parent->handle, parent->address};
    LSILogicSendEvent(adapter, MakeEvent(*adapter, EVENT_SAS_LINK, link));

    Log("LSI:Event notification sent for SAS device scsi%u:%u...\n", adapter->index, target);
    struct [[gnu::packed]] Change {
        // The guest reads these bytes as they lie, so the order and the packing matter. The
        // numbers in the reserved fields' names are their offsets, which helps to check a change:
        // handle is at 6, info at 8, address at 16.
        uint8_t target, bus = 0, reason, reserved3[3] = {};
        uint16_t handle;
        uint32_t info;
        uint16_t parent;
        uint8_t phy, reserved15 = 0;
        uint64_t address, lun = UINT64_MAX;
        uint16_t taskTag = UINT16_MAX, reserved34 = 0;
    };
    LSILogicSendEvent(adapter, MakeEvent(*adapter, EVENT_SAS_DEVICE,
                                         Change{.target = device->target,
                                                .reason = removed ? kReasonGone : kReasonAdded,
                                                .handle = device->handle,
                                                .info = device->info,
                                                .parent = device->parent,
                                                .phy = device->parentPhy,
                                                .address = device->address}));
}

// ---- Functions ---------------------------------------------------------------------------------

MPIMessage InitIOC(LSIAdapter* adapter, const MPIMessage& request) {
    // Takes over what the guest sets up and makes the adapter operational. The values kept here
    // are reported back by LSILogicIOCFacts(), and senseHigh also completes the sense addresses in
    // DeliverSense().
    constexpr size_t kFramesHigh = 16, kSenseHigh = 20;
    constexpr uint8_t kWhoInitMask = 0x7;
    LSILogicShared* const shared = adapter->shared;
    MPIMessage reply = MPIMessage::ReplyTo(request, sizeof(MPIHeader));
    reply.byte0 = request.byte0 & kWhoInitMask;
    // Kept shifted in the shared state; LSILogicIOCFacts() shifts it back.
    shared->whoInit = uint32_t{reply.byte0} << kLSIWhoInitShift;
    reply.byte5 = adapter->maxDevices = request.byte5;
    reply.byte6 = adapter->maxBuses = request.byte6;
    shared->replyFrameSize = request.word12;
    shared->framesHigh = request.Get<uint32_t>(kFramesHigh);
    shared->senseHigh = request.Get<uint32_t>(kSenseHigh);
    shared->state = kLSIStateOperational;
    return reply;
}

MPIMessage LSILogicIOCFacts(const LSIAdapter& adapter, const MPIMessage& request) {
    // Lies behind the header just as the guest reads it, so fields can't be reordered. They fill
    // 40 bytes without padding, which with the header's 20 makes the 60 of the parallel model; the
    // SAS model's reply is 20 bytes longer.
    struct Facts {
        uint8_t maxChainDepth, whoInit, blockSize = 8, flags = 0;
        uint16_t replyQueueDepth = kLSIQueueDepth, requestFrameDwords, reserved = 0, product = 1;
        uint32_t framesHigh;
        uint16_t credits = kLSIQueueDepth;
        uint8_t numPorts = 1, eventState;
        uint32_t senseHigh;
        uint16_t replyFrameSize;
        uint8_t maxDevices, maxBuses;
        uint32_t fwImageSize, capabilities = 0, fwVersion;
    };
    const LSILogicShared& shared = *adapter.shared;
    const bool sas = adapter.IsSAS();
    MPIMessage reply = MPIMessage::ReplyTo(request, sas ? 80 : 60);
    reply.Put<uint16_t>(0, sas ? 0x0105 : 0x0102);  // the version of MPI
    reply.byte6 = static_cast<uint8_t>(adapter.index);
    reply.Put(sizeof(MPIHeader),
              Facts{.maxChainDepth = static_cast<uint8_t>(sas ? 34 : 48),
                    .whoInit = static_cast<uint8_t>(shared.whoInit >> kLSIWhoInitShift),
                    .requestFrameDwords = static_cast<uint16_t>(shared.requestFrameSize / 4),
                    .framesHigh = shared.framesHigh,
                    .eventState = shared.eventState,
                    .senseHigh = shared.senseHigh,
                    .replyFrameSize = shared.replyFrameSize,
                    .maxDevices = adapter.maxDevices,
                    .maxBuses = adapter.maxBuses,
                    .fwImageSize = shared.fwImageSize,
                    .fwVersion = shared.fwVersion});
    return reply;
}

MPIMessage LSILogicPortFacts(const LSIAdapter& adapter, const MPIMessage& request) {
    constexpr uint8_t kParallelPort = 0x01, kSASPort = 0x30;
    constexpr uint16_t kInitiator = 0x0008;
    // The number of devices is that of the bus's slots, not the limit that the guest has set
    // through InitIOC().
    const struct {
        uint8_t reserved, type;
        uint16_t maxDevices, ownId, protocols;
    } facts = {0, adapter.IsSAS() ? kSASPort : kParallelPort,
               static_cast<uint16_t>(adapter.bus->targets.size()),
               static_cast<uint16_t>(adapter.IsSAS() ? adapter.sas.portSCSIID : adapter.ownId),
               kInitiator};
    MPIMessage reply = MPIMessage::ReplyTo(request, 40);
    reply.Put(sizeof(MPIHeader), facts);
    return reply;
}

MPIMessage EnablePort(const MPIMessage& request) {
    MPIMessage reply = MPIMessage::ReplyTo(request, sizeof(MPIHeader));
    // The adapter reports a single port in its facts, so 0 is the one valid number.
    if (request.byte6 != 0) {
        GUEST_LOG("LSI: ValidatePort: Port # out of bound 0x%x\n", request.byte6);
        reply.byte6 = request.byte6;
        reply.status = MPI_INVALID_FUNCTION;
    }
    return reply;
}

MPIMessage Echo(const MPIMessage& request, MPIStatus status) {
    MPIMessage reply = {static_cast<const MPIHeader&>(request), {}};
    // The header came from the request along with the request's own length, so it is replaced by
    // that of a bare header, in dwords.
    reply.length = sizeof(MPIHeader) / 4;
    reply.status = status;
    return reply;
}

MPIMessage LSILogicUnknownFunction(const MPIMessage& request) {
    GUEST_LOG("LSI: Unknown Function %#x Ctx %#x.\n", request.function, request.context);
    // Even when the VM is to be suspended the guest gets its reply, so the request isn't left
    // open.
    if (ConfigDB_GetBool(false, "lsilogic.suspendOnUnknownFunction")) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.qevlsilogic.suspendOnUnknownFunction)The guest OS attempted to issue an "
            "unknown request 0x%02X to the LSI adapter. The virtual machine will be suspended. "
            "Please file a bug and provide this suspended VM and details about the incident.\n\nIf "
            "you are just issuing random commands to the adapter to verify it behaves correctly, "
            "please add lsilogic.suspendOnUnknownFunction=\"FALSE\" to VM's configuration file "
            "(this option defaults to FALSE in released builds).\n",
            request.function);
        QEVRequestSuspend(nullptr, nullptr);
    }
    return Echo(request, MPI_INVALID_FUNCTION);
}

// From the poll loop. `data` is the adapter's number above the target's byte.
void RemoveTarget(void* data) {
    // Undoes the packing of RequestRemoval(): 0x205 is target 5 of adapter 2.
    const auto unit = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(data));
    // The adapter may have gone between the request and this callback.
    if (HBACommon_IsAdapterPresent(StorageKind::SCSI, unit >> 8)) {
        // The poll loop calls without the VM lock, unlike the callers of the adapter's other
        // functions, so it is taken here.
        const RecLockScope scope(VM_GetLock());
        Disk_HotRemoveByName(StorageKind::SCSI, unit >> 8, unit & 0xFF, nullptr, nullptr);
    }
}

// Checks the request and leaves the removal itself to the poll loop. Success thus means that the
// removal is scheduled, not that it is done. A request without the expected mark, signature and
// zeros is answered like an unknown function.
MPIMessage RequestRemoval(const LSIAdapter& adapter, const MPIMessage& request) {
    constexpr uint8_t kMark = 0xDD;
    constexpr uint32_t kSignature = 0xABCD0101;
    constexpr size_t kSignatureOffset = 12, kZerosOffset = 16, kTargetOffset = 24;
    const auto target = request.Get<uint8_t>(kTargetOffset);
    MPIMessage reply = Echo(request, MPI_SUCCESS);
    // Echo() carries the request's header over, so this field would otherwise hold bytes of the
    // request.
    reply.logInfo = 0;
    if (request.byte0 != kMark || request.Get<uint32_t>(kSignatureOffset) != kSignature ||
        request.Get<uint64_t>(kZerosOffset) != 0) {
        reply.status = MPI_INVALID_FUNCTION;
    } else if (!adapter.HasTarget(target)) {
        reply.status = MPI_INVALID_TARGET;
    } else {
        void* const unit = reinterpret_cast<void*>(uintptr_t{adapter.number << 8 | target});
        // An earlier request for the same target may still wait, so it is taken back first and
        // repeated requests lead to one removal.
        Poll_CallbackRemoveRTime(RemoveTarget, unit, false);
        Poll_CallbackRTime(RemoveTarget, unit, 0, false, nullptr);
    }
    return reply;
}

// Functions that real adapters have and this one fails, each with a reply of its own shape.
std::optional<MPIMessage> Refuse(const MPIMessage& request) {
    // `echoed` masks the first two bytes read as a little-endian word, so 0x00FF keeps the first
    // byte and 0xFF00 the second. A toolbox request that begins with 12 34 gives the word 0x3412,
    // and its reply begins with 12 00.
    constexpr struct {
        MPIFunction function;
        uint8_t length;
        MPIStatus status;
        uint16_t echoed;  // of the first two bytes
    } kRefusals[] = {
        {MPI_FIRMWARE_UPLOAD, 24, MPI_INVALID_FUNCTION, 0x00FF},
        {MPI_TOOLBOX, 20, MPI_INVALID_FUNCTION, 0x00FF},
        {MPI_SMP_PASSTHROUGH, 28, MPI_SMP_FAILED, 0xFF00},
        {MPI_SATA_PASSTHROUGH, 48, MPI_INVALID_FUNCTION, 0xFFFF},
    };
    constexpr uint8_t kBIOSImage = 2;
    if (request.function == MPI_FIRMWARE_UPLOAD && request.byte0 != kBIOSImage) {
        GUEST_LOG("LSI:Firmware upload triggered: Image type %02X, ImageOffset %u, ImageSize %u\n",
                  request.byte0, request.Get<uint32_t>(20), request.Get<uint32_t>(24));
    }
    for (const auto& refusal : kRefusals) {
        if (refusal.function == request.function) {
            MPIMessage reply = MPIMessage::ReplyTo(request, refusal.length);
            reply.Put<uint16_t>(0, request.Get<uint16_t>() & refusal.echoed);
            reply.flags = request.function == MPI_TOOLBOX ? request.flags : 0;
            reply.status = refusal.status;
            return reply;
        }
    }
    // Not one of these functions: LSILogicProcessRequest() goes on to Answer().
    return {};
}

// What both roads serve.
MPIMessage Answer(LSIAdapter* adapter, const MPIMessage& request) {
    // MPI_IOC_INIT isn't among these, since it is served through the handshake alone; sent by the
    // queue it ends as an unknown function.
    switch (request.function) {
        case MPI_IOC_FACTS:
            return LSILogicIOCFacts(*adapter, request);
        case MPI_CONFIG:
            return LSILogicProcessConfig(adapter, request);
        case MPI_PORT_FACTS:
            return LSILogicPortFacts(*adapter, request);
        case MPI_PORT_ENABLE:
            return EnablePort(request);
        default:
            return LSILogicUnknownFunction(request);
    }
}

}  // namespace

std::optional<MPIMessage> LSILogicProcessHandshakeMessage(LSIAdapter* adapter,
                                                          const MPIMessage& request) {
    switch (request.function) {
        case MPI_TASK_MANAGEMENT:
            // Sends its own reply through the queue, hence the empty result.
            LSILogicManageTask(adapter, request);
            return {};
        case MPI_IOC_INIT:
            return InitIOC(adapter, request);
        case MPI_EVENT_NOTIFICATION:
            // The confirmation is the handshake's reply, so it bypasses the queue of events and
            // its spacing. Unlike SwitchEventsByQueue(), this neither closes an old context nor
            // sends the events that wait.
            return SwitchEvents(adapter, request);
        default:
            return Answer(adapter, request);
    }
}

// Serves a request from the guest's queue. SCSI commands, task management and event switching send
// their replies themselves; for the rest the reply is sent here.
void LSILogicProcessRequest(LSIAdapter* adapter, uint64_t frame) {
    MPIMessage request = {};
    // Copies as much as the largest request read here needs, a SCSI I/O; any bytes of the message
    // beyond that stay zero.
    Hba_PhysMemRead(frame, &request, sizeof(MPIIORequest), adapter->shared->requester);
    switch (request.function) {
        case MPI_SCSI_IO:
            return LSILogicProcessSCSIIO(adapter, request.Get<MPIIORequest>(), frame);
        case MPI_TASK_MANAGEMENT:
            return LSILogicManageTask(adapter, request);
        case MPI_EVENT_NOTIFICATION:
            return SwitchEventsByQueue(adapter, request);
        case MPI_REMOVE_TARGET:
            return LSILogicSendReply(adapter, RequestRemoval(*adapter, request));
    }
    // Asked before Answer(), so that these known functions don't count as unknown and can't lead
    // to the suspension in LSILogicUnknownFunction().
    const std::optional<MPIMessage> refusal = Refuse(request);
    LSILogicSendReply(adapter, refusal ? *refusal : Answer(adapter, request));
}

// Tells the guest of a device that came or went in the form that fits the model. With events off
// the guest hears nothing until it rescans. A parallel adapter asks for a rescan of the bus unless
// the option allows an event that names the target.
void LSILogicDeviceChange(LSIAdapter* adapter, uint32_t target, bool removed) {
    if (adapter->shared->eventState == 0) {
        Log("LSI:Event notifications disabled for scsi%u:%u, please do rescan in the guest.\n",
            adapter->index, target);
    } else if (adapter->IsSAS()) {
        SendSASEvents(adapter, target, removed);
    } else if (ConfigDB_GetBool(false, "lsilogic.spiNotifyDeviceStatus")) {
        Log("LSI:Event notification sent for SPI device scsi%u:%u...\n", adapter->index, target);
        const std::array<uint8_t, 8> change = {static_cast<uint8_t>(target), 0,
                                               removed ? kReasonGone : kReasonAdded};
        LSILogicSendEvent(adapter, MakeEvent(*adapter, EVENT_SCSI_DEVICE, change));
    } else {
        Log("LSI:Rescan requested for scsi%u...\n", adapter->index);
        LSILogicSendEvent(adapter, MakeEvent(*adapter, EVENT_RESCAN, uint32_t{0}));
    }
    // Done after the events, which look the device up while they are built, and done as well when
    // the guest has events switched off.
    if (removed) {
        HBACommon_RemoveTarget(adapter, target);
    }
}

// Arms the timer for the first waiting event, replacing one that is already set, so that no two
// run at once.
void LSILogicScheduleEvents(LSIAdapter* adapter) {
    LSILogicUnscheduleEvents(adapter);
    if (!adapter->events.empty()) {
        // With a spacing of 1000 and the event due at 7000, the delay is 600 at 6400 and 0 at
        // 9000. At 2000 it is 1000 instead of 5000, so a due time too far ahead can't hold events
        // back for longer than one spacing. The spacing mustn't be negative, as std::clamp needs
        // ordered bounds.
        const int64_t delayUs = std::clamp<int64_t>(
            adapter->nextEventTime - VmTime_ReadVirtualTime(), 0, adapter->eventSpacingUs);
        PollQEV_AddVTimeTimer(SendFirstEvent, adapter, delayUs, adapter->lock);
    }
}

// Stops the timer but keeps the events; LSILogicScheduleEvents() takes them up again.
void LSILogicUnscheduleEvents(LSIAdapter* adapter) {
    PollQEV_RemoveVTimeTimer(SendFirstEvent, adapter);
}
