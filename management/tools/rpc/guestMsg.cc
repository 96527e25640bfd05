/*
 * Carries messages between programs in the guest and protocols of the machine over a fixed set of
 * channels. The guest drives the transfers by numbered steps of a backdoor command, 4 bytes at a
 * time in RBX, or in bulk through the high-bandwidth port. RunStep checks channel, cookie and
 * state before a step runs; a message that is whole goes through Deliver to the protocol that the
 * channel was opened for. In the other direction GuestMsg_Post leaves a message until the guest
 * has asked for its size, fetched it and confirmed it, which completes the post. Callbacks may
 * call back into this code, so a channel's state is settled before they run.
 */
#include "management/tools/rpc/guestMsg.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <optional>
#include <utility>

#include "devices/firmware/backdoor.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/misc/random.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/ports/ioSpace.h"
#include "vmcore/time/vmTime.h"

namespace {

// ---- State -------------------------------------------------------------------------------------

constexpr uint32_t kMaxMessageSize = 0x10000;
constexpr uint32_t kHBCommand = 0;

// The order matters too: checkpoints cut off a transfer from RECEIVING upwards, unposting goes
// back to IDLE from SENDING upwards, and a restored number above SENT is refused.
enum ChannelState : uint32_t {  // as in checkpoints
    CLOSED = 0,
    IDLE = 1,
    RECEIVING = 2,  // a message of the guest
    SENDING = 3,    // the machine's message
    SENT = 4,       // the guest has it whole, and will say whether it is well
};

// The message is a view, not a copy, and Send reads from it at each step. Its bytes have to stay
// where they are until done is called.
struct Posted {
    std::string_view message;
    GuestMsgDoneFn done = nullptr;  // null: nothing is posted
    void* data = nullptr;
};

// One record serves many openings. Closing frees the buffer and the post but leaves the other
// fields stale, so Open has to set those that the next program depends on.
struct Channel {
    ChannelState state = CLOSED;
    unsigned protocol = 0;
    uint32_t opening = 0;  // counts, so that a callback that closes the channel is noticed
    bool cutByCheckpoint = false;
    // Virtual time of the opening or the last step that succeeded. TakeChannel picks the channel
    // to reclaim by it.
    int64_t lastActivityUs = 0;

    std::unique_ptr<char[]> incoming;  // kept for the next message
    // The bytes allocated, one more than the largest message that fits; 0 when there is no buffer.
    uint32_t capacity = 0;
    uint32_t incomingSize = 0;
    uint32_t incomingLeft = 0;

    Posted posted;
    // Has a meaning only once the guest has asked for the size; ReceiveSize sets it from the
    // posted message.
    uint32_t outgoingLeft = 0;

    bool hasCookie = false;
    uint32_t cookie[2] = {};
};

// All guarded by the default device lock.
struct GuestMsgState {
    // Channels hold the slot's number, so a slot can be emptied or refilled while channels still
    // refer to it. Whoever looks one up has to expect an empty slot.
    std::optional<GuestMsgProtocol> protocols[kGuestMsgProtocols];
    Channel channels[kGuestMsgChannels];
    bool anySize = false;
    bool highBandwidth = false;
};
GuestMsgState guestMsg;

// Works by the record's place in the array, so it needs a reference to the element itself; a copy
// of a Channel would give a meaningless number.
unsigned IndexOf(const Channel& channel) {
    return static_cast<unsigned>(&channel - guestMsg.channels);
}

// ---- Closing, completing -----------------------------------------------------------------------

void CompletePost(Channel* channel, uint32_t flags) {
    // The post is taken out before its callback runs, so that the callback can post the next
    // message at once; GuestMsg_Post refuses while an old one is there.
    const Posted posted = std::exchange(channel->posted, {});
    // An open channel's flag means that a message waits. A closed one keeps the flag raised, as
    // FreeChannel has just set it.
    if (channel->state != CLOSED) {
        Backdoor_SetMsgChannelFlag(false, IndexOf(*channel));
    }
    if (posted.done != nullptr) {
        posted.done(posted.data, IndexOf(*channel), flags);
    }
}

// Tells the poster but not the protocol, which is up to Close. The state is CLOSED before the post
// completes, so a callback that tries to post again is turned away.
void FreeChannel(Channel* channel, uint32_t flags) {
    channel->incoming.reset();
    channel->capacity = 0;
    channel->state = CLOSED;
    Backdoor_SetMsgChannelFlag(true, IndexOf(*channel));
    CompletePost(channel, flags | GUESTMSG_DONE_CLOSED);
}

// The protocol is copied first, since the post's callback runs before the protocol hears of the
// closing and might unregister it.
void Close(Channel* channel, uint32_t flags, GuestMsgCloseReason reason) {
    const std::optional<GuestMsgProtocol> protocol = guestMsg.protocols[channel->protocol];
    FreeChannel(channel, flags);
    if (protocol && protocol->close != nullptr) {
        protocol->close(IndexOf(*channel), reason);
    }
}

// Hands the guest's message over. The protocol may close the channel meanwhile, which then stays
// closed.
bool Deliver(Channel* channel) {
    const std::optional<GuestMsgProtocol> protocol = guestMsg.protocols[channel->protocol];
    const uint32_t opening = channel->opening;
    const uint32_t capacity = std::exchange(channel->capacity, 0);
    // The buffer leaves the channel for the time of the call. Otherwise a protocol that closes the
    // channel would free the bytes it is still reading.
    std::unique_ptr<char[]> buffer = std::move(channel->incoming);
    // Set before the call and not after it, or a close by the protocol would be overwritten and
    // the channel would seem open.
    channel->state = IDLE;
    const bool ok =
        protocol && protocol->receive(IndexOf(*channel), {buffer.get(), channel->incomingSize});
    // The state alone isn't enough: a channel closed and opened again meanwhile is open too, but
    // its count has gone from 4 to 5, say. The old buffer is then freed on return instead of going
    // to the new opening.
    if (channel->state != CLOSED && channel->opening == opening) {
        channel->incoming = std::move(buffer);
        channel->capacity = capacity;
    }
    return ok;
}

// ---- The guest's steps -------------------------------------------------------------------------

// The results of a step; 0 refuses it.
using Status = uint32_t;

// The same flag decides in PowerOn whether the port is registered, so the guest isn't offered one
// that isn't there.
Status Offer() { return guestMsg.highBandwidth ? uint32_t{GUESTMSG_HIGH_BANDWIDTH} : 0; }

// The lower half becomes 0: a value of 3 gives 0x30000.
void SetUpper(int reg, uint32_t value) { VC_SetReg32(reg, value << 16); }

// The channel for a new program: a closed one, or the one that has been silent for longest.
Channel* TakeChannel() {
    for (Channel& channel : guestMsg.channels) {
        if (channel.state == CLOSED) {
            return &channel;
        }
    }
    const int64_t timeoutUs =
        int64_t{1'000'000} * ConfigDB_GetInt32(30, "guest_msg.channel.in.timeout");
    Channel* const oldest =
        std::ranges::min_element(guestMsg.channels, {}, &Channel::lastActivityUs);
    // All channels are open here. With the default of 30 seconds, one last active at 100 s is
    // still kept at 130 s exactly and can be taken just after that; if the oldest is too recent,
    // so are the others.
    if (oldest->lastActivityUs >= VmTime_ReadVirtualTime() - timeoutUs) {
        return nullptr;
    }
    Close(oldest, GUESTMSG_DONE_RECLAIMED, GuestMsgCloseReason::Reclaimed);
    return oldest;
}

// RBX holds the protocol's magic number, with one flag bit that asks for a cookie. That bit is
// masked out before the search, and empty slots are skipped.
Status Open() {
    const uint32_t argument = VC_GetReg32(VCPU_RBX);
    const uint32_t magic = argument & ~kGuestMsgCookieFlag;
    const auto* const protocol = std::ranges::find_if(
        guestMsg.protocols, [&](const auto& slot) { return slot && slot->magic == magic; });
    if (protocol == std::end(guestMsg.protocols)) {
        GUEST_LOG("GuestMsg: Unknown protocol magic number.\n");
        return 0;
    }
    Channel* const channel = TakeChannel();
    if (channel == nullptr) {
        GUEST_LOG("GuestMsg: Too many channels opened.\n");
        return 0;
    }
    // The channel is still CLOSED at this point, so a failure leaves it free for the next attempt.
    // A cookie is made even if the guest didn't ask for one; hasCookie decides whether it is
    // handed out and checked.
    if (!Random_Crypto(sizeof channel->cookie, channel->cookie)) {
        GUEST_LOG("GuestMsg: Unable to generate a cookie.\n");
        return 0;
    }
    const unsigned index = IndexOf(*channel);
    channel->hasCookie = (argument & kGuestMsgCookieFlag) != 0;
    channel->protocol = static_cast<unsigned>(protocol - guestMsg.protocols);
    channel->cutByCheckpoint = false;
    channel->opening++;
    channel->state = IDLE;
    channel->lastActivityUs = VmTime_ReadVirtualTime();
    Backdoor_SetMsgChannelFlag(false, index);
    // FindChannel expects the number in the same half of RDX, and RunStep expects the cookie in
    // RSI and RDI, so the guest can leave these registers as they are for its next steps.
    SetUpper(VCPU_RDX, index);
    if (channel->hasCookie) {
        VC_SetReg32(VCPU_RSI, channel->cookie[0]);
        VC_SetReg32(VCPU_RDI, channel->cookie[1]);
    }
    return GUESTMSG_SUCCESS;
}

Status SendSize(Channel* channel) {
    const unsigned index = IndexOf(*channel);
    const uint32_t size = VC_GetReg32(VCPU_RBX);
    if (!guestMsg.anySize && size > kMaxMessageSize) {
        GUEST_LOG(
            "GuestMsg: Channel %u, Message is larger than %u bytes. Denial of service attack?\n",
            index, kMaxMessageSize);
        return 0;
    }
    // Matters when any size is allowed: size + 1 would wrap to 0, the capacity would seem
    // sufficient, and the message would be written without room for it.
    if (size == UINT32_MAX) {
        GUEST_LOG("GuestMsg: Channel %u, message size limit exceeded.\n", index);
        return 0;
    }
    // A message of 100 bytes needs 101, and a kept buffer of at least that size is used again. If
    // the allocation fails, the old buffer is gone as well, so the capacity has to drop to 0 with
    // it.
    if (channel->capacity < size + 1) {
        channel->incoming.reset(new (std::nothrow) char[size + 1]);
        channel->capacity = channel->incoming != nullptr ? size + 1 : 0;
        if (channel->capacity == 0) {
            GUEST_LOG("GuestMsg: Channel %u, Not enough memory to receive a message\n", index);
            return 0;
        }
    }
    channel->incomingSize = size;
    channel->incomingLeft = size;
    // An empty message has no payload step that could complete it, so it is delivered right away
    // and the channel doesn't enter RECEIVING.
    if (size == 0) {
        return Deliver(channel) ? GUESTMSG_SUCCESS | Offer() : 0;
    }
    channel->state = RECEIVING;
    return GUESTMSG_SUCCESS | Offer();
}

// Takes the next bytes of the guest's message.
bool Receive(Channel* channel, const void* bytes, uint32_t size) {
    // Of a 10-byte message with 6 bytes left, the next go to offset 4. The size must not exceed
    // what is left: SendPayload caps it and TransferHB refuses a larger one.
    memcpy(channel->incoming.get() + (channel->incomingSize - channel->incomingLeft), bytes, size);
    channel->incomingLeft -= size;
    return channel->incomingLeft != 0 || Deliver(channel);
}

Status SendPayload(Channel* channel) {
    const uint32_t bytes = VC_GetReg32(VCPU_RBX);
    // A message of 10 bytes comes as 4, 4 and 2; the rest of the last register is ignored.
    const uint32_t size = std::min<uint32_t>(channel->incomingLeft, sizeof bytes);
    return Receive(channel, &bytes, size) ? uint32_t{GUESTMSG_SUCCESS} : 0;
}

Status ReceiveSize(Channel* channel) {
    // Having nothing to send is no error. The guest gets success without GUESTMSG_HAS_MESSAGE and
    // the channel stays IDLE, so it can ask again.
    if (channel->posted.done == nullptr) {
        return GUESTMSG_SUCCESS;
    }
    channel->outgoingLeft = static_cast<uint32_t>(channel->posted.message.size());
    // An empty message skips SENDING, as there is no payload to fetch, and waits only for the
    // guest's status.
    channel->state = channel->outgoingLeft != 0 ? SENDING : SENT;
    SetUpper(VCPU_RDX, 1);
    VC_SetReg32(VCPU_RBX, channel->outgoingLeft);
    return GUESTMSG_SUCCESS | GUESTMSG_HAS_MESSAGE | Offer();
}

// The state alone doesn't prove that there is a post, and Send would otherwise read through an
// empty view.
bool HasMessage(const Channel& channel) {
    if (channel.posted.done == nullptr) {
        GUEST_LOG("GuestMsg: Channel %u, Protocol error, out msg not present.\n", IndexOf(channel));
        return false;
    }
    return true;
}

// The step succeeds for the guest either way; only the poster learns of a failure, by flags of 0.
// IDLE is set before the callback, so that one which closes the channel has the last word.
Status FinishSending(Channel* channel, bool guestIsWell) {
    if (!guestIsWell) {
        GUEST_LOG("GuestMsg: Channel %u, Unable to send a message\n", IndexOf(*channel));
    }
    channel->state = IDLE;
    CompletePost(channel, guestIsWell ? uint32_t{GUESTMSG_DONE_READ} : 0);
    return GUESTMSG_SUCCESS;
}

// Gives the guest the next bytes of the machine's message.
void Send(Channel* channel, void* bytes, uint32_t size) {
    const std::string_view message = channel->posted.message;
    memcpy(bytes, message.data() + (message.size() - channel->outgoingLeft), size);
    channel->outgoingLeft -= size;
    // The post isn't completed yet: the poster hears of it only when ReceiveStatus has the guest's
    // answer.
    if (channel->outgoingLeft == 0) {
        channel->state = SENT;
    }
}

Status ReceivePayload(Channel* channel) {
    if (!HasMessage(*channel)) {
        return 0;
    }
    // Bit 0 of RBX is the guest's word that it is well so far. Without it the transfer is given
    // up, even with bytes left to send.
    if ((VC_GetReg32(VCPU_RBX) & 1) == 0) {
        return FinishSending(channel, false);
    }
    // Starts at 0 so that the bytes after a short last part are 0 and not remains of the stack.
    uint32_t bytes = 0;
    Send(channel, &bytes, std::min<uint32_t>(channel->outgoingLeft, sizeof bytes));
    SetUpper(VCPU_RDX, 2);
    VC_SetReg32(VCPU_RBX, bytes);
    return GUESTMSG_SUCCESS;
}

Status ReceiveStatus(Channel* channel) {
    return HasMessage(*channel) ? FinishSending(channel, (VC_GetReg32(VCPU_RBX) & 1) != 0) : 0;
}

// The channel that a request names, whose cookie it must know. Null when it may not have it.
Channel* FindChannel(uint32_t cookie0, uint32_t cookie1) {
    const uint32_t index = VC_GetReg32(VCPU_RDX) >> 16;
    if (index >= kGuestMsgChannels) {
        GUEST_LOG("GuestMsg: Invalid argument: Channel %u is out of range\n", index);
        return nullptr;
    }
    Channel* const channel = &guestMsg.channels[index];
    // A closed channel passes without a cookie; the callers turn it away by its state.
    if (channel->state != CLOSED && channel->hasCookie &&
        (cookie0 != channel->cookie[0] || cookie1 != channel->cookie[1])) {
        GUEST_LOG("GuestMsg: channel %u: wrong cookie, discarding message.\n", index);
        return nullptr;
    }
    return channel;
}

bool IsIn(const Channel& channel, ChannelState state) {
    if (channel.state != state) {
        GUEST_LOG("GuestMsg: Channel %u, Protocol error, state: %u\n", IndexOf(channel),
                  channel.state);
        return false;
    }
    return true;
}

// A transfer that a checkpoint has cut off is over; the guest starts anew.
bool TakeCheckpointCut(Channel* channel) {
    // The mark is cleared as it is read, so the guest is told once and its next message goes
    // through normally.
    if (!std::exchange(channel->cutByCheckpoint, false)) {
        return false;
    }
    channel->state = IDLE;
    return true;
}

Status CloseByGuest(Channel* channel) {
    if (channel->state == CLOSED) {
        GUEST_LOG("GuestMsg: Cannot close channel %u: it is not opened\n", IndexOf(*channel));
        return 0;
    }
    Close(channel, 0, GuestMsgCloseReason::Guest);
    return GUESTMSG_SUCCESS;
}

struct Step {
    ChannelState state;
    Status (*run)(Channel* channel);
};
// RunStep indexes this by the step's number, so the order has to follow the enumeration. Opening
// and closing are handled before the lookup; the empty first entry has no function to run.
constexpr Step kSteps[] = {
    // by GuestMsgStep
    {},
    {IDLE, SendSize},
    {RECEIVING, SendPayload},
    {IDLE, ReceiveSize},
    {SENDING, ReceivePayload},
    {SENT, ReceiveStatus},
};

Status RunStep(uint32_t number) {
    if (number == GUESTMSG_OPEN) {
        return Open();
    }
    Channel* const channel = FindChannel(VC_GetReg32(VCPU_RSI), VC_GetReg32(VCPU_RDI));
    if (channel == nullptr) {
        return 0;
    }
    if (number == GUESTMSG_CLOSE) {
        return CloseByGuest(channel);
    }
    const Step& step = kSteps[number];
    if (!IsIn(*channel, step.state)) {
        return 0;
    }
    // Only states from RECEIVING upwards are marked as cut, so steps that start from IDLE needn't
    // look. The state check comes first: a cut channel still has its old state, which is what the
    // guest's next step expects.
    if (step.state != IDLE && TakeCheckpointCut(channel)) {
        channel->lastActivityUs = VmTime_ReadVirtualTime();
        return GUESTMSG_CHECKPOINT;
    }
    const Status status = step.run(channel);
    // A refused step doesn't count as activity, so a program that only makes errors can't keep its
    // channel from being reclaimed.
    if (status != 0) {
        channel->lastActivityUs = VmTime_ReadVirtualTime();
    }
    return status;
}

uint32_t Serve(void*) {
    const uint32_t number = Backdoor_GetSubcommand();
    // Also keeps the number within what RunStep can look up. A known step that is refused still
    // returns 0 here; the guest sees the refusal as 0 in the upper half of RCX.
    if (number > GUESTMSG_CLOSE) {
        GUEST_LOG("GuestMsg: Unknown basic request type %u\n", number);
        return kBackdoorUnavailable;
    }
    SetUpper(VCPU_RCX, RunStep(number));
    return 0;
}

// ---- The high-bandwidth port -------------------------------------------------------------------

// Above the command in BX.
enum HBStatus : uint32_t {
    HB_REFUSED = 0,
    HB_SUCCESS = 1 << 16,
    HB_CHECKPOINT = 1 << 20,
};

void SetHBStatus(uint32_t status) {
    VC_SetReg32(VCPU_RBX, (VC_GetReg32(VCPU_RBX) & 0xFFFF) | status);
}

// Moves what the guest asks for, or nothing. A transfer that leaves a part for the next one doesn't
// change the status.
void TransferHB(bool toGuest, void* buffer, uint64_t length) {
    // String I/O needs RDI as the destination when reading a port and RSI as the source when
    // writing one. The half of the cookie that would be in that register comes in RBP instead.
    const uint32_t rbp = VC_GetReg32(VCPU_RBP);
    Channel* const channel =
        toGuest ? FindChannel(VC_GetReg32(VCPU_RSI), rbp) : FindChannel(rbp, VC_GetReg32(VCPU_RDI));
    if (channel == nullptr) {
        return SetHBStatus(HB_REFUSED);
    }
    // The guest starts with this bit set. A refusal or a checkpoint clears it, so the remaining
    // parts of the same transfer move nothing and the first failure stays visible.
    if ((VC_GetReg32(VCPU_RBX) & HB_SUCCESS) == 0) {
        return;
    }
    if (!IsIn(*channel, toGuest ? SENDING : RECEIVING)) {
        return SetHBStatus(HB_REFUSED);
    }
    if (TakeCheckpointCut(channel)) {
        return SetHBStatus(HB_CHECKPOINT);
    }
    if (toGuest && !HasMessage(*channel)) {
        return SetHBStatus(HB_REFUSED);
    }
    // Compared in 64 bits, before the length is narrowed: 0x40000000 items of 4 bytes would be 0
    // in 32 bits and pass.
    if (length > (toGuest ? channel->outgoingLeft : channel->incomingLeft)) {
        GUEST_LOG("GuestMsg: Channel %u, Protocol error, %s payload is larger than expected\n",
                  IndexOf(*channel), toGuest ? "outgoing" : "incoming");
        return SetHBStatus(HB_REFUSED);
    }
    const auto size = static_cast<uint32_t>(length);
    channel->lastActivityUs = VmTime_ReadVirtualTime();
    if (toGuest) {
        Send(channel, buffer, size);
    } else if (!Receive(channel, buffer, size)) {
        return SetHBStatus(HB_REFUSED);
    }
    if ((toGuest ? channel->outgoingLeft : channel->incomingLeft) == 0) {
        SetHBStatus(HB_SUCCESS);
    }
}

void ServeHB(void*, uint32_t count, uint32_t size, uint32_t direction, void* buffer) {
    // Widened before the multiplication, so that the product can't wrap.
    TransferHB(direction == IOSPACE_IN, buffer, uint64_t{count} * size);
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

template <typename Function>
void ForEachOpenChannel(Function function) {
    for (Channel& channel : guestMsg.channels) {
        // Looked at just before each call, so a channel that an earlier callback has closed is
        // passed over.
        if (channel.state != CLOSED) {
            function(&channel);
        }
    }
}

void Reset(Device*) {
    ForEachOpenChannel([](Channel* channel) { Close(channel, 0, GuestMsgCloseReason::Host); });
}

// Serves both directions: each item is written when saving and read when restoring, so the order
// and the conditions have to suit both.
bool SaveOrRestoreChannel(CheckpointState* state, int index) {
    Channel* const channel = &guestMsg.channels[index];
    const bool saving = Checkpoint_IsSaving();
    const bool keepsRunning =
        saving && Checkpoint_GetOperation(state) == CHECKPOINT_OPERATION_CHANGED_GROUPS;
    const CheckpointItems item(state, index);
    uint32_t channelState = channel->state;
    uint32_t magic = 0;
    if (saving && channelState != CLOSED) {
        const auto& protocol = guestMsg.protocols[channel->protocol];
        // A channel whose protocol can't be checkpointed, or is gone, is saved as closed. Only the
        // local value changes; the running channel stays open.
        channelState = protocol && protocol->checkpointable ? channelState : uint32_t{CLOSED};
        magic = protocol ? protocol->magic : 0;
    }
    item("channel.state", &channelState);
    if (channelState == CLOSED) {
        return true;
    }
    // The magic number is saved, not the slot, so the protocol may have another slot when the
    // checkpoint is restored.
    item("channel.protocol.magic", &magic);
    if (!saving) {
        const auto* const protocol = std::ranges::find_if(
            guestMsg.protocols, [&](const auto& slot) { return slot && slot->magic == magic; });
        if (protocol == std::end(guestMsg.protocols) || channelState > SENT) {
            Log("GuestMsg: The checkpoint references an unknown protocol.\n");
            return false;
        }
        channel->protocol = static_cast<unsigned>(protocol - guestMsg.protocols);
        channel->state = static_cast<ChannelState>(channelState);
        channel->opening++;
        channel->lastActivityUs = VmTime_ReadVirtualTime();
        Backdoor_SetMsgChannelFlag(false, static_cast<unsigned>(index));
    }
    // Neither the posted message nor the part received so far is saved, so they can't go on after
    // a restore. A channel saved as SENDING is marked as cut, and the guest's next payload step
    // answers GUESTMSG_CHECKPOINT; an IDLE one has nothing to cut.
    if (!keepsRunning) {
        if (channel->posted.done != nullptr) {
            CompletePost(channel, GUESTMSG_DONE_CHECKPOINT);
        }
        channel->cutByCheckpoint = channel->state >= RECEIVING;
    }
    item("channel.in.timestamp", &channel->lastActivityUs);
    item("channel.cookie.check", &channel->hasCookie);
    Checkpoint_Block(state, {"channel.cookie.data", index}, channel->cookie,
                     sizeof channel->cookie);
    return true;
}

int32_t Checkpoint(CheckpointState* state, void*) {
    const RecLockScope lock(Device_GetDefaultLock());
    uint32_t count = kGuestMsgChannels;
    Checkpoint_Uint32(state, "channels.number", &count);
    // A higher count would index past the array. With a lower one, only the channels that the
    // checkpoint has are restored.
    if (count > kGuestMsgChannels) {
        Log("GuestMsg: The checkpoint was made when the maximum number of channels was higher.\n");
        return CHECKPOINT_FAILED;
    }
    for (uint32_t i = 0; i < count; ++i) {
        if (!SaveOrRestoreChannel(state, static_cast<int>(i))) {
            return CHECKPOINT_FAILED;
        }
    }
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    {
        const RecLockScope lock(device->lock);
        // FreeChannel rather than Close: posters get their completion, but the protocols aren't
        // called.
        ForEachOpenChannel([](Channel* channel) { FreeChannel(channel, GUESTMSG_DONE_POWER_OFF); });
    }
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint};

bool PowerOn() {
    constexpr char kIsolation[] = "messageDisable";
    MXUserRecLock* const deviceLock = Device_GetDefaultLock();
    {
        const RecLockScope lock(deviceLock);
        // Empties the protocol slots as well, so a protocol registered before this point would be
        // lost.
        guestMsg = {};
        guestMsg.anySize = ConfigDB_GetBool(false, "guest_msg.disableMaxSize");
        guestMsg.highBandwidth = ConfigDB_GetBool(true, "guest_msg.capability.hb");
    }
    Backdoor_RegisterCommand(BACKDOOR_CMD_MESSAGE, kIsolation, Serve, nullptr, deviceLock,
                             BACKDOOR_VM_LOCK | BACKDOOR_ANY_PRIVILEGE);
    if (guestMsg.highBandwidth) {
        Backdoor_RegisterHBCommand(kHBCommand, kIsolation, ServeHB, nullptr, deviceLock);
    }
    auto* const device = new Device("GuestMsg", &kDeviceOps);
    device->lock = deviceLock;
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    return true;
}

}  // namespace

POWERON_ROW(109, "GuestMsg", PowerOn, nullptr);

// ---- For the protocols -------------------------------------------------------------------------

void GuestMsg_RegisterProtocol(unsigned slot, const GuestMsgProtocol& protocol) {
    VERIFY(slot < kGuestMsgProtocols);
    // Replaces whatever the slot had. If two slots share a magic number, Open and the restore both
    // take the lower one.
    guestMsg.protocols[slot] = protocol;
}

void GuestMsg_UnregisterProtocol(unsigned slot) {
    VERIFY(slot < kGuestMsgProtocols);
    // Channels already open for the protocol stay open. Messages that the guest completes on them
    // are refused, and their closing is reported to no one.
    guestMsg.protocols[slot].reset();
}

// Takes one message at a time per channel. After false, done won't be called for this message.
// Posting while the guest is sending is allowed; the message waits until the channel is IDLE
// again.
bool GuestMsg_Post(unsigned channel, std::string_view message, GuestMsgDoneFn done, void* data) {
    VERIFY(channel < kGuestMsgChannels && done != nullptr);
    Channel& record = guestMsg.channels[channel];
    if (record.state == CLOSED || record.posted.done != nullptr) {
        return false;
    }
    record.posted = {message, done, data};
    Backdoor_SetMsgChannelFlag(true, channel);
    return true;
}

bool GuestMsg_Unpost(unsigned channel, uint32_t reason) {
    VERIFY(channel < kGuestMsgChannels);
    Channel& record = guestMsg.channels[channel];
    if (record.posted.done == nullptr) {
        if (record.state != CLOSED) {
            GUEST_LOG(
                "GuestMsg: Channel %u, Cannot unpost because the previous post is already "
                "completed\n",
                channel);
        }
        return false;
    }
    // The guest may be halfway through the message; back in IDLE, its next payload or status step
    // is refused. A message that the guest itself is sending goes on untouched. A cut mark left
    // behind would wrongly end the next transfer, so it goes too.
    if (record.state >= SENDING) {
        record.state = IDLE;
        record.cutByCheckpoint = false;
    }
    CompletePost(&record, reason | GUESTMSG_DONE_UNPOSTED);
    return true;
}

// A protocol may call this while it receives a message; Deliver then leaves the channel closed.
void GuestMsg_CloseChannel(unsigned channel) {
    VERIFY(channel < kGuestMsgChannels);
    if (guestMsg.channels[channel].state != CLOSED) {
        Close(&guestMsg.channels[channel], 0, GuestMsgCloseReason::Host);
    }
}

int64_t GuestMsg_GetLastActivity(unsigned channel) {
    VERIFY(channel < kGuestMsgChannels);
    // A closed channel still gives the time of its last use, and one not used since the power-on
    // gives 0.
    return guestMsg.channels[channel].lastActivityUs;
}
