// The back-end for the host's virtual networks.
//
// In this order: waiting for frames, the link's state, frames, the adapter's filter, attaching.
#include "devices/net/macVNet.h"

#include <algorithm>
#include <cstring>

#include "devices/net/macAddress.h"
#include "devices/net/macFilter.h"
#include "devices/net/macVNetPortLinux.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/device/led.h"
#include "qev/main/pollQEV.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

// Registering and removing a callback pass the same flags and classes, so a change here must reach
// both.
constexpr uint32_t kReadPollFlags = PollFlagPeriodic | PollFlagRemoveAtPowerOff | PollFlagRead;
constexpr PollClassMask kReceiveClasses = PollMaskMain | PollMaskGuest;
constexpr int64_t kPeriodicPollUs = 10'000;
// A port that the adapter took nothing from is tried again after 10 ms, but a lost one is renewed
// at most once a second.
constexpr int64_t kReceiveRetryUs = 10'000;
constexpr int64_t kRenewRetryUs = 1'000'000;
constexpr int kMaxDrainedFrames = 4096;  // more than the host queues, but an end under a flood

constexpr int32_t kDefaultDelayUs = 100'000;
constexpr int32_t kDefaultHoldUs = 5'000'000;
constexpr int32_t kSlowDriverHoldUs = 10'000'000;  // for drivers that poll the link

// The guest's link follows the host's after a delay, and then keeps its state for a hold time, so
// that the guest notices. Bit 0 is the link that the guest sees.
enum LSPState : uint32_t {
    // With the default times, a host link that is lost for one second goes like this: 7 at once, 0
    // after 0.1 s, 2 when the host is back at 1 s, 6 at 5.1 s, 1 at 5.2 s and 5 at 10.2 s. The
    // guest sees its link down from 0.1 s to 5.2 s. States 4 and 5 are the ones at rest, with no
    // timer running. The log shows these numbers.
    LSP_DOWN_HELD = 0,
    LSP_UP_HELD = 1,
    LSP_DOWN_HELD_HOST_UP = 2,
    LSP_UP_HELD_HOST_DOWN = 3,
    LSP_DOWN = 4,
    LSP_UP = 5,
    LSP_GOING_UP = 6,
    LSP_GOING_DOWN = 7,
};
bool IsUp(LSPState state) { return (state & 1) != 0; }

// The state says which callback is registered: none when Off, OnReadable on the port's descriptor
// when Waiting, and the single-shot timer OnRested when Resting. MACVNetSetReceivePoll is the one
// place that changes it, so the two stay in step.
enum class ReceivePoll {
    Off,
    Waiting,  // for the port to become readable
    Resting,  // the adapter took nothing: until it asks for a frame, or a timer tries again
};

// What the back-end keeps for one attached adapter, owned by adapter->backendState. The poll and
// timer callbacks get the adapter as their data and find this through StateOf; they are registered
// with the adapter's lock. It can outlive a detach, when the host's port still holds connections.
struct MACVNetState : MACBackendState {
    std::unique_ptr<MACVNetPort> port;
    std::optional<MACAddress> lastAddress;
    // The answer for lastAddress, given again when the adapter repeats that address.
    bool lastAddressConflicts = false;

    ReceivePoll receivePoll = ReceivePoll::Off;
    bool serving = false;          // the main thread is in OnReadable
    bool adapterReceived = false;  // since then
    bool eventPollRegistered = false;
    bool periodicPollRegistered = false;

    bool followsHost = false;  // the guest's link does
    // Stays up for an adapter that doesn't follow the host, so its guest has a link from the
    // start.
    LSPState lspState = LSP_UP;
    // The first word names the link that the guest sees while the time runs: downDelayUs is spent
    // still down before the link comes up, and upDelayUs still up before it goes down.
    int32_t downHoldUs = 0, downDelayUs = 0, upHoldUs = 0, upDelayUs = 0;  // of the machine's time
    uint32_t lastEventAdapter = UINT32_MAX;  // the host's interface that last lost its link
    bool suspended = false;                  // for a checkpoint
    bool deferredTimeout = false;
};

// An unchecked cast: the adapter must have a state, and it must be this back-end's.
MACVNetState& StateOf(const MACAdapter* adapter) {
    return static_cast<MACVNetState&>(*adapter->backendState);
}

// ---- Waiting for frames ------------------------------------------------------------------------

void OnReadable(void* data);
void OnRested(void* data);

// Removes the callback of the old state before registering that of the new one, so there is at
// most one. An adapter without a receiveReady callback can't be told of frames, and stays Off.
[[gnu::hot]] void MACVNetSetReceivePoll(MACAdapter* adapter, ReceivePoll wanted) {
    MACVNetState& state = StateOf(adapter);
    if (state.receivePoll == wanted || adapter->callbacks.receiveReady == nullptr) {
        return;
    }
    if (state.receivePoll == ReceivePoll::Waiting) {
        Poll_CallbackRemove(kReceiveClasses, kReadPollFlags, OnReadable, adapter, PollDevice);
    } else if (state.receivePoll == ReceivePoll::Resting) {
        Poll_CallbackRemove(kReceiveClasses, PollFlagRemoveAtPowerOff, OnRested, adapter,
                            PollRTime);
    }
    // A descriptor that can't be polled, such as that of a lost port, falls through to the timer
    // below, whose OnRested then tries again.
    if (wanted == ReceivePoll::Waiting &&
        Poll_Callback(kReceiveClasses, kReadPollFlags, OnReadable, adapter, PollDevice,
                      MACVNetPort_GetDataFd(*state.port), adapter->callbacks.lock) != PollSuccess) {
        wanted = ReceivePoll::Resting;
    }
    if (wanted == ReceivePoll::Resting) {
        static_cast<void>(Poll_Callback(
            kReceiveClasses, PollFlagRemoveAtPowerOff, OnRested, adapter, PollRTime,
            state.port->isLost ? kRenewRetryUs : kReceiveRetryUs, adapter->callbacks.lock));
    }
    state.receivePoll = wanted;
}

// While the guest's link is down nothing is polled, so no frame is offered to it. Frames that the
// port has already read don't make its descriptor readable again, so with those the timer has to
// bring the adapter back.
void PollWhileLinkIsUp(MACAdapter* adapter) {
    const MACVNetState& state = StateOf(adapter);
    MACVNetSetReceivePoll(adapter, !IsUp(state.lspState)                ? ReceivePoll::Off
                                   : MACVNetPort_HasFrames(*state.port) ? ReceivePoll::Resting
                                                                        : ReceivePoll::Waiting);
}

// Reads frames and throws them away, until there are none, the port fails or the limit is reached.
void MACVNetDrainReceive(MACAdapter* adapter) {
    uint8_t scratch[kMACBufferSize];
    for (int i = 0; i < kMaxDrainedFrames; i++) {
        if (MACVNetPort_ReceivePacket(StateOf(adapter).port.get(), scratch) <= 0) {
            return;
        }
    }
}

// A port stays readable while the adapter has no buffers, and would keep the main thread spinning.
void OnReadable(void* data) {
    auto* const adapter = static_cast<MACAdapter*>(data);
    MACVNetState& state = StateOf(adapter);
    // MACVNetReceive sets this when the adapter fetches a frame from within MAC_ReceiveReady,
    // which is how the code below learns whether it had room.
    state.adapterReceived = false;
    if ((state.port->interfaceFlags & MAC_IF_UP) != 0) {
        // While this is set, MACVNetReceive leaves the poll alone, and the choice is made once, at
        // the end, instead of with each frame.
        state.serving = true;
        MACVNetPort_ReadAhead(state.port.get(), true);
        MAC_ReceiveReady(adapter);
        MACVNetPort_ReadAhead(state.port.get(), false);
        // An adapter may take only so many at a time.
        for (size_t i = 0;
             i < kMACMaxFrames && state.adapterReceived && MACVNetPort_HasFrames(*state.port);
             i++) {
            // Cleared before each round, so an adapter that stops taking frames ends the loop.
            state.adapterReceived = false;
            MAC_ReceiveReady(adapter);
        }
        state.serving = false;
    } else {
        // An interface that isn't up must not let frames pile up in the port. Nothing counts as
        // received here, so the poll goes to Resting.
        MACVNetDrainReceive(adapter);
    }
    // Waiting goes on only when the adapter took something and the port has nothing left over. A
    // full adapter would otherwise be called again at once, and leftover frames would sit
    // unnoticed.
    if (!state.adapterReceived || MACVNetPort_HasFrames(*state.port)) {
        MACVNetSetReceivePoll(adapter, ReceivePoll::Resting);
    }
}

// Frames that found no room have left the descriptor, and wait in the port.
void OnRested(void* data) {
    auto* const adapter = static_cast<MACAdapter*>(data);
    MACVNetPort* const port = StateOf(adapter).port.get();
    if (port->isLost) {
        MACVNetPort_Renew(port);
    }
    // The state must leave Resting before OnReadable runs. The timer has fired and won't repeat,
    // and a request for Resting while already Resting returns early, so no new timer would be set.
    MACVNetSetReceivePoll(adapter, ReceivePoll::Waiting);
    if (MACVNetPort_HasFrames(*port)) {
        OnReadable(adapter);
    }
}

void MACVNetPollCallback(void* data) {
    const MACCallbacks& callbacks = static_cast<MACAdapter*>(data)->callbacks;
    if (callbacks.poll != nullptr) {
        callbacks.poll(callbacks.clientData);
    }
}

// Returns whether the adapter has a poll callback at all, also when switching off. The flag makes
// repeated calls harmless: the timer is touched only when the wish changes.
bool MACVNetSetPeriodicPoll(MACAdapter* adapter, bool on) {
    const bool wanted = on && adapter->callbacks.poll != nullptr;
    if (std::exchange(StateOf(adapter).periodicPollRegistered, wanted) != wanted) {
        if (wanted) {
            Poll_CallbackRTime(MACVNetPollCallback, adapter, kPeriodicPollUs, true,
                               adapter->callbacks.lock);
        } else {
            Poll_CallbackRemoveRTime(MACVNetPollCallback, adapter, true);
        }
    }
    return adapter->callbacks.poll != nullptr;
}

// ---- The link's state --------------------------------------------------------------------------

void MACVNetLinkStateTimerHandler(void* data);

void MACVNetCancelLinkStateTimer(MACAdapter* adapter) {
    PollQEV_RemoveVTimeTimer(MACVNetLinkStateTimerHandler, adapter);
}

// Cancelling first means that an adapter has at most one link timer, whose meaning follows from
// lspState when it fires.
void MACVNetArmLinkStateTimer(MACAdapter* adapter, int32_t delayUs) {
    MACVNetCancelLinkStateTimer(adapter);
    PollQEV_AddVTimeTimer(MACVNetLinkStateTimerHandler, adapter, delayUs, adapter->callbacks.lock);
}

// Stores the next state before telling anyone, since isLinkUp reads it. The poll and the adapter
// are touched only when bit 0 changes: going from 5 to 7 passes unnoticed by the guest, and from 7
// to 0 takes its link down.
void EnterState(const char* handler, MACAdapter* adapter, LSPState next) {
    const LSPState previous = std::exchange(StateOf(adapter).lspState, next);
    if (previous == next) {
        return;
    }
    Log("VNET: %s: 'ethernet%d' state from %d to %d.\n", handler, adapter->index, previous, next);
    if (IsUp(previous) != IsUp(next)) {
        PollWhileLinkIsUp(adapter);
        MAC_LinkStateChanged(adapter);
    }
}

// Gives the state that follows when the host's link comes up, and sets the timer that this state
// needs; the caller enters it. If interface 2 loses its link and returns within the delay, the
// guest notices nothing. If interface 3 comes instead, the guest's link goes down for the full
// hold time.
LSPState AfterHostUp(MACAdapter* adapter, uint32_t hostAdapter) {
    const MACVNetState& state = StateOf(adapter);
    // Another interface means another network: the guest must see its link drop to renew its lease.
    if ((state.lspState == LSP_UP_HELD_HOST_DOWN || state.lspState == LSP_GOING_DOWN) &&
        hostAdapter != state.lastEventAdapter) {
        MACVNetArmLinkStateTimer(adapter, state.downHoldUs);
        return LSP_DOWN_HELD_HOST_UP;
    }
    switch (state.lspState) {
        // In the held states the running timer is kept, and only the host's side is noted, so the
        // hold time isn't lengthened. The states left to the default already count the host as up.
        case LSP_DOWN_HELD:
            return LSP_DOWN_HELD_HOST_UP;
        case LSP_UP_HELD_HOST_DOWN:
            return LSP_UP_HELD;
        case LSP_DOWN:
            MACVNetArmLinkStateTimer(adapter, state.downDelayUs);
            return LSP_GOING_UP;
        case LSP_GOING_DOWN:
            MACVNetCancelLinkStateTimer(adapter);
            return LSP_UP;
        default:
            return state.lspState;
    }
}

// The counterpart of AfterHostUp. The interface is noted in every state, because AfterHostUp
// compares with it later. A host link that drops again during LSP_GOING_UP cancels the timer, and
// the guest never sees that it had come up.
LSPState AfterHostDown(MACAdapter* adapter, uint32_t hostAdapter) {
    MACVNetState& state = StateOf(adapter);
    state.lastEventAdapter = hostAdapter;
    switch (state.lspState) {
        case LSP_UP_HELD:
            return LSP_UP_HELD_HOST_DOWN;
        case LSP_DOWN_HELD_HOST_UP:
            return LSP_DOWN_HELD;
        case LSP_UP:
            MACVNetArmLinkStateTimer(adapter, state.upDelayUs);
            return LSP_GOING_DOWN;
        case LSP_GOING_UP:
            MACVNetCancelLinkStateTimer(adapter);
            return LSP_DOWN;
        default:
            return state.lspState;
    }
}

void MACVNetLinkStateEventHandler(void* data) {
    auto* const adapter = static_cast<MACAdapter*>(data);
    const MACVNetState& state = StateOf(adapter);
    // Read before the test of followsHost, because adapters that don't follow the host poll for
    // events, too, and each event has to be taken from the port.
    const std::optional<VNetLinkEvent> event = MACVNetPort_ReceiveEvent(state.port.get());
    if (!event || !state.followsHost) {
        return;
    }
    Log("VNET: %s: event, up:%d, adapter:%d\n", __func__, event->up,
        static_cast<int>(event->hostAdapter));
    EnterState(__func__, adapter,
               event->up ? AfterHostUp(adapter, event->hostAdapter)
                         : AfterHostDown(adapter, event->hostAdapter));
}

void MACVNetLinkStateTimerHandler(void* data) {
    auto* const adapter = static_cast<MACAdapter*>(data);
    MACVNetState& state = StateOf(adapter);
    // The link must not change during a checkpoint. The state is left as it is, and
    // MACVNetCheckpointNotify runs this handler again when the machine goes on.
    if (state.suspended) {
        Log("VNET: %s: deferred timeout handling.\n", __func__);
        state.deferredTimeout = true;
        return;
    }
    // A hold ends in a state at rest if the host still agrees with the guest's link, and otherwise
    // starts the delay towards the other link. A delay ends by changing the guest's link and
    // starting a hold.
    switch (state.lspState) {
        case LSP_DOWN_HELD:
            return EnterState(__func__, adapter, LSP_DOWN);
        case LSP_UP_HELD:
            return EnterState(__func__, adapter, LSP_UP);
        case LSP_DOWN_HELD_HOST_UP:
            MACVNetArmLinkStateTimer(adapter, state.downDelayUs);
            return EnterState(__func__, adapter, LSP_GOING_UP);
        case LSP_UP_HELD_HOST_DOWN:
            MACVNetArmLinkStateTimer(adapter, state.upDelayUs);
            return EnterState(__func__, adapter, LSP_GOING_DOWN);
        case LSP_GOING_UP:
            MACVNetArmLinkStateTimer(adapter, state.upHoldUs);
            return EnterState(__func__, adapter, LSP_UP_HELD);
        case LSP_GOING_DOWN:
            MACVNetArmLinkStateTimer(adapter, state.downHoldUs);
            return EnterState(__func__, adapter, LSP_DOWN_HELD);
        default:
            Log("VNET: %s: don't know what to do in state %d.\n", __func__, state.lspState);
    }
}

void MACVNetSetEventPoll(MACAdapter* adapter, bool on) {
    MACVNetState& state = StateOf(adapter);
    if (!state.port->events || state.eventPollRegistered == on) {
        return;
    }
    // The flag records whether registering worked, so after a failure there is nothing to remove
    // and a later call tries again.
    if (on) {
        state.eventPollRegistered =
            Poll_Callback(PollMaskMain, kReadPollFlags, MACVNetLinkStateEventHandler, adapter,
                          PollDevice, MACVNetPort_GetEventFd(*state.port),
                          adapter->callbacks.lock) == PollSuccess;
    } else {
        Poll_CallbackRemove(PollMaskMain, kReadPollFlags, MACVNetLinkStateEventHandler, adapter,
                            PollDevice);
        state.eventPollRegistered = false;
    }
}

void MACVNetCheckpointNotify(MACAdapter* adapter, CheckpointMode mode) {
    MACVNetState& state = StateOf(adapter);
    if (mode == CHECKPOINT_MODE_STUNNING) {
        // The link timer isn't cancelled here; the suspended flag catches it if it fires.
        MACVNetSetReceivePoll(adapter, ReceivePoll::Off);
        MACVNetSetEventPoll(adapter, false);
        state.suspended = true;
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        PollWhileLinkIsUp(adapter);
        MACVNetSetEventPoll(adapter, true);
        // Must be cleared before the deferred timeout runs, or the handler would only defer it
        // again.
        state.suspended = false;
        if (std::exchange(state.deferredTimeout, false)) {
            MACVNetLinkStateTimerHandler(adapter);
        }
    }
}

// ---- Frames ------------------------------------------------------------------------------------

// The bytes of a list that is one piece of the process's memory; else none.
std::span<uint8_t> InOnePiece(const MACSGList& list) {
    // A list of guest memory gives none even when it has a single entry, which sends it through
    // the bounce buffer. An empty single piece also counts as none.
    if (list.kind != MACSGList::HostMemory || list.count != 1) {
        return {};
    }
    return {reinterpret_cast<uint8_t*>(list.entries[0].address), list.entries[0].length};
}

[[gnu::hot]] bool MayLeave(const MACAdapter* adapter, std::span<const uint8_t> frame) {
    // The length is tested before the source address is loaded: a frame that ends before its type
    // field may not hold a whole address, and is refused when forged addresses are.
    return MACFilter_Transmit(adapter->index, frame) &&
           (!adapter->noForgedSrcAddr ||
            (frame.size() >= kEthTypeOffset &&
             Eth_LoadAddress(&frame[kEthSourceOffset]) == adapter->currentAddress));
}

// Frames that policy drops keep a status of 0.
[[gnu::hot]] void MACVNetTransmitAll(MACAdapter* adapter, std::span<MACTxFrame> frames) {
    // The batch may have at most kMACMaxFrames frames. Pointers are collected, not copies, so that
    // the port's status lands in the caller's own entries. Refused frames are left out of the
    // statistics, too.
    MACTxFrame* leaving[kMACMaxFrames];
    size_t count = 0;
    for (MACTxFrame& frame : frames) {
        if (MayLeave(adapter, frame.bytes)) {
            leaving[count++] = &frame;
        }
    }
    MACVNetPort_SendPackets(StateOf(adapter).port.get(), {leaving, count});
    for (const MACTxFrame* frame : std::span(leaving, count)) {
        LED_SetActive(adapter->led, true);
        if (frame->status < 0) {
            adapter->statistics.txErrors++;
        } else {
            adapter->statistics.txPackets++;
            adapter->statistics.txBytes += frame->status;
        }
    }
}

// Guest memory is always copied: the guest could change a frame after it has been checked.
[[gnu::hot]] MACStatus MACVNetTransmit(MACAdapter* adapter, const MACSGList& list) {
    const size_t length = list.Length();
    // Tested before any byte is gathered, so that the bounce buffer, which has kMACBufferSize
    // bytes, is large enough.
    if (!MAC_LiesInGuestMemory(list) || length > kMACBufferSize) {
        adapter->statistics.txErrors++;
        return length > kMACBufferSize ? kMACSendFailed : kMACBadAddress;
    }
    uint8_t bounce[kMACBufferSize];
    std::span<uint8_t> bytes = InOnePiece(list);
    if (bytes.empty()) {
        bytes = {bounce, length};
        MAC_Gather(adapter, list, bytes);
    }
    // One frame takes the same path as a batch, so the filter, the check for forged addresses and
    // the statistics are applied in one place. A frame that policy drops returns 0, not an error.
    MACTxFrame frame = {bytes};
    MACVNetTransmitAll(adapter, {&frame, 1});
    return frame.status;
}

[[gnu::hot]] MACStatus MACVNetReceiveFrame(MACAdapter* adapter, std::span<uint8_t> buffer) {
    // The smallest buffer must hold a frame that is padded to the minimum, plus its check
    // sequence; this is tested before a frame is taken from the port.
    const MACStatus status = buffer.size() < kEthMinFrameSize + kEthFCSSize
                                 ? kMACBufferTooSmall
                                 : MACVNetPort_ReceivePacket(StateOf(adapter).port.get(), buffer);
    if (status <= 0) {
        adapter->statistics.rxErrors += status < 0;
        return status;
    }
    // The host's networks may hand over frames below the Ethernet minimum. An ARP frame of 42
    // bytes grows to kEthMinFrameSize + kEthFCSSize, with zeros from byte 42 on. The check
    // sequence is zeros as well and isn't calculated, and the returned length includes it.
    const size_t length = std::max<size_t>(status, kEthMinFrameSize) + kEthFCSSize;
    std::fill(buffer.data() + status, buffer.data() + length, 0);
    LED_SetActive(adapter->led, true);
    adapter->statistics.rxPackets++;
    adapter->statistics.rxBytes += length;
    return static_cast<MACStatus>(length);
}

[[gnu::hot]] MACStatus MACVNetReceive(MACAdapter* adapter, const MACSGList& list) {
    if (!MAC_LiesInGuestMemory(list)) {
        return kMACBadAddress;
    }
    uint8_t bounce[kMACBufferSize];
    std::span<uint8_t> buffer = InOnePiece(list);
    if (buffer.empty()) {
        // No larger than the guest's list, so that a frame that fits here also fits when it is
        // scattered.
        buffer = {bounce, std::min(list.Length(), sizeof bounce)};
    }
    MACStatus status = MACVNetReceiveFrame(adapter, buffer);
    // The filter sees the frame without its check sequence, but with any padding. A refused frame
    // has already been counted in the statistics, and looks to the adapter like an empty port. If
    // it lies in the bounce buffer, it never reaches the guest's memory.
    if (status > 0 && !MACFilter_Receive(adapter->index, buffer.first(status - kEthFCSSize))) {
        status = 0;
    }
    if (status > 0 && buffer.data() == bounce) {
        MAC_Scatter(adapter, list, buffer.first(status));
    }
    // A port that fails stays readable, too.
    MACVNetState& state = StateOf(adapter);
    // A refused frame or an empty port gives 0 and still counts, as the adapter did offer a
    // buffer; OnReadable then goes on to the next frame instead of resting.
    state.adapterReceived |= status >= 0;
    // The adapter asked by itself, perhaps because it has buffers again, so the poll can leave
    // Resting before the timer fires. Off is kept: the link is down or a checkpoint is under way.
    if (!state.serving && state.receivePoll != ReceivePoll::Off && status != kMACReceiveFailed) {
        const bool canWait = status >= 0 && !MACVNetPort_HasFrames(*state.port);
        MACVNetSetReceivePoll(adapter, canWait ? ReceivePoll::Waiting : ReceivePoll::Resting);
    }
    return status;
}

// ---- The adapter's filter ----------------------------------------------------------------------

void MACVNetSetIFFlags(MACAdapter* adapter, uint32_t flags) {
    MACVNetPort_SetIFFlags(StateOf(adapter).port.get(), flags);
}

// The last byte is left open, so this covers 256 addresses.
bool IsHostAdapterAddress(const MACAddress& address) {
    return MAC_HasPrefix(address, MainOUI) && address[3] == kMACRangeHost && address[4] == 0;
}

// Adapters repeat their address with every change of their filter.
bool MACVNetSetAddress(MACAdapter* adapter, const MACAddress& address) {
    MACVNetState& state = StateOf(adapter);
    // The first address differs from the empty optional, so it goes through. A repeated one gets
    // the remembered answer, without asking the port or posting the message again.
    if (std::exchange(state.lastAddress, address) == address) {
        return !state.lastAddressConflicts;
    }
    const bool detect = adapter->detectAddressConflict;
    // The port is told the address in any case; the range is looked at only if the port accepted
    // it. With detection switched off, a refusal by the port still counts as a conflict.
    state.lastAddressConflicts = !MACVNetPort_SetPADR(state.port.get(), address, detect) ||
                                 (detect && IsHostAdapterAddress(address));
    if (state.lastAddressConflicts) {
        const char* const name = adapter->displayName.c_str();
        Msg_AppendAndPost(MsgSeverity::Warning,
                          "@&!*@*@(msg.vnet.padrConflict)MAC address %02X:%02X:%02X:%02X:%02X:%02X "
                          "of adapter '%s' is within the reserved address range or is in use by "
                          "another virtual adapter on your system. Adapter '%s' may not have "
                          "network connectivity.\n",
                          address[0], address[1], address[2], address[3], address[4], address[5],
                          name, name);
    }
    return !state.lastAddressConflicts;
}

void MACVNetSetMulticastFilter(MACAdapter* adapter, const MACMulticastFilter& filter) {
    MACVNetPort_SetMcastFilter(StateOf(adapter).port.get(), filter);
}

// ---- Attaching ---------------------------------------------------------------------------------

void ReadSettings(MACAdapter* adapter, MACVNetState* state) {
    const auto flag = [adapter](const char* key) {
        return ConfigDB_GetBool(false, "ethernet%d.%s", adapter->index, key);
    };
    // Keys that are missing read as false, so receiving after a send and the detection of
    // conflicts are on unless switched off.
    adapter->receiveAfterSend = !flag("noReceiveAfterSend");
    adapter->reassignMACOnResume = flag("reassignMAConResume");
    adapter->detectAddressConflict = !flag("ignoreMACAddressConflict");

    const auto timeUs = [adapter](int32_t defaultUs, const char* key) {
        const int32_t value =
            ConfigDB_GetInt32(defaultUs, "ethernet%d.linkStatePropagation.%s", adapter->index, key);
        // A time of 0 is accepted, and a negative one gives the default.
        return value < 0 ? defaultUs : value;
    };
    const MACAdapterKind kind = adapter->callbacks.kind;
    const int32_t holdUs = kind == MACAdapterKind::VLance || kind == MACAdapterKind::Qevnet
                               ? kSlowDriverHoldUs
                               : kDefaultHoldUs;
    state->downHoldUs = timeUs(holdUs, "downHold");
    state->downDelayUs = timeUs(kDefaultDelayUs, "downDelay");
    state->upHoldUs = timeUs(holdUs, "upHold");
    state->upDelayUs = timeUs(kDefaultDelayUs, "upDelay");
}

void ReportUnopenedPort(const MACAdapter* adapter, const std::string& network) {
    if (network.empty()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vnet.emptyVNet)Could not connect '%s' to virtual network.  More "
            "information can be found in the zorvan.log file.\n",
            adapter->displayName.c_str());
        Log("Virtual network name is empty.\n");
    } else {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vnet.connectvnet)Could not connect '%s' to virtual network '%s'. More "
            "information can be found in the zorvan.log file.\n",
            adapter->displayName.c_str(), network.c_str());
    }
}

// For a guest whose link won't tell. False when there is no bridge.
bool ReportBridgeStatus(VNetBridgeStatus status, const char* network) {
    // A bridge that is merely down gets a warning and the adapter still attaches. One that isn't
    // running makes the attaching fail, and its messages are appended for the caller's report, not
    // posted here.
    switch (status) {
        case VNetBridgeStatus::Up:
            break;
        case VNetBridgeStatus::InterfaceDown:
            Msg_AppendAndPost(MsgSeverity::Warning,
                              "@&!*@*@(msg.vnet.bridgeDown)The network bridge on device '%s' is "
                              "temporarily down because the bridged Ethernet interface is down.  "
                              "The virtual machine may not be able to communicate with the host or "
                              "with other machines on your network.\n",
                              network);
            break;
        case VNetBridgeStatus::SomeDown:
            Msg_AppendAndPost(MsgSeverity::Warning,
                              "@&!*@*@(msg.vnet.someBridgeDown2)One or more of the network bridges "
                              "on device '%s' is temporarily down because the bridged interface is "
                              "down.  The virtual machine may not be able to communicate with all "
                              "the machines on your network.\n",
                              network);
            break;
        case VNetBridgeStatus::NotRunning:
            Msg_AppendFormatted(
                "@&!*@*@(msg.vnet.noBridge)The network bridge on device '%s' is not running.  The "
                "virtual machine will not be able to communicate with the host or with other "
                "machines on your network.\n",
                network);
            if (const std::optional<uint32_t> number = MACVNet_GetVNetNumber(network)) {
                Msg_AppendFormatted(
                    "@&!*@*@(msg.vnet.needsBridge)The host needs a bridge with the name "
                    "\"vmnet%u\". "
                    "Its administrator can make it with \"ip link add vmnet%u type bridge\" and "
                    "\"ip link set vmnet%u up\".\n",
                    *number, *number, *number);
            }
            return false;
    }
    return true;
}

// Without events the link would never come up, so it then doesn't follow the host's.
bool StartPropagation(const MACAdapter* adapter, const VNetDevice& device, MACVNetState* state) {
    // NAT networks propagate the link unless that is disabled for all adapters; other networks do
    // so only when the adapter's own key asks for it.
    const bool wanted =
        device.type == VNetConnectionType::NAT
            ? !ConfigDB_GetBool(false, "vmnat.linkStatePropagation.disable")
            : ConfigDB_GetBool(false, "ethernet%d.linkStatePropagation.enable", adapter->index);
    if (!wanted) {
        return false;
    }
    Log("VNET: 'ethernet%d' enable link state propagation, lsp.state = %d\n", adapter->index,
        state->lspState);
    if (!MACVNetPort_EnableEvents(state->port.get())) {
        Warning("VNET: %s: '%s' can't enable events for virtual network %s.\n",
                "MACVNetHostOpenDriver", adapter->displayName.c_str(), device.name.c_str());
        return false;
    }
    return true;
}

bool MACVNetConnectToNetwork(MACAdapter* adapter, std::optional<std::string>* deviceName) {
    std::unique_ptr<VNetHostPort> earlier;
    if (adapter->backendState != nullptr) {
        // A state left by MACVNetDisconnect still owns the host's port with its connections. The
        // port is taken out before the state is destroyed, and handed to the new connection. If
        // attaching fails, it is closed with the local pointer.
        earlier = std::move(StateOf(adapter).port->host);
        adapter->backendState.reset();
    }
    const std::optional<VNetDevice> device = VNet_GetNetworkDevice(adapter->index);
    if (!device || device->type == VNetConnectionType::Device) {
        return false;
    }
    // Built aside, and given to the adapter only when nothing can fail any more; an early return
    // just discards it.
    auto state = std::make_unique<MACVNetState>();
    ReadSettings(adapter, state.get());
    state->port = MACVNetPort_Connect(adapter->displayName, *device, std::move(earlier));
    if (state->port == nullptr) {
        ReportUnopenedPort(adapter, device->name);
        return false;
    }
    state->followsHost = StartPropagation(adapter, *device, state.get());
    const std::optional<VNetBridgeStatus> bridge = MACVNetPort_GetBridgeStatus(state->port.get());
    if (!bridge) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vnet.ioctlSIOCGIFBR)Could not query bridging status on '%s': %s\n",
            device->name.c_str(), Err_LastErrnoString());
        return false;
    }
    if (state->followsHost) {
        // The link starts in one of the states at rest, without a delay or a hold. A host-only
        // network has no outside interface to wait for, so it is up from the start.
        const bool up =
            device->type == VNetConnectionType::HostOnly || bridge == VNetBridgeStatus::Up;
        state->lspState = up ? LSP_UP : LSP_DOWN;
        Log("VNET: %s 'ethernet%d' lsp.state = %d\n", __func__, adapter->index, state->lspState);
    } else if (device->type == VNetConnectionType::Bridged &&
               !ReportBridgeStatus(*bridge, device->name.c_str())) {
        return false;
    }
    // Events are also wanted without propagation, so that the port can notice a bridge that is
    // made anew. Failing to get them costs no more than that, and the adapter attaches all the
    // same.
    if (!state->followsHost && !MACVNetPort_EnableEvents(state->port.get())) {
        Log("VNET: 'ethernet%d' won't notice a new bridge.\n", adapter->index);
    }
    if (deviceName != nullptr) {
        *deviceName = device->name;
    }
    // Must come before the polls are set, as they look the state up through the adapter.
    adapter->backendState = std::move(state);
    MACVNetSetReceivePoll(adapter, ReceivePoll::Waiting);
    MACVNetSetEventPoll(adapter, true);
    LED_SetEnabled(adapter->led, true);
    return true;
}

// Each callback that carries the adapter is removed before the state may be freed, since any of
// them would look it up.
void MACVNetDisconnect(MACAdapter* adapter) {
    MACVNetSetReceivePoll(adapter, ReceivePoll::Off);
    MACVNetSetEventPoll(adapter, false);
    MACVNetSetPeriodicPoll(adapter, false);
    MACVNetCancelLinkStateTimer(adapter);
    LED_SetEnabled(adapter->led, false);
    // A host port with open connections is kept for the next attach, and the state stays as its
    // owner.
    if (!StateOf(adapter).port->host->HoldsConnections()) {
        adapter->backendState.reset();
    }
}

// Static, as the registration keeps to its address. Functions that use StateOf may be called only
// between attach and detach.
constexpr MACBackendOps kBackendOps = {
    .attach = MACVNetConnectToNetwork,
    .detach = MACVNetDisconnect,
    .setIFFlags = MACVNetSetIFFlags,
    .setAddress = MACVNetSetAddress,
    .setMulticastFilter = MACVNetSetMulticastFilter,
    .transmit = MACVNetTransmit,
    .transmitAll = MACVNetTransmitAll,
    .receive = MACVNetReceive,
    .receivePending = [](const MACAdapter*) { return true; },  // only a read can tell
    .checkpointNotify = MACVNetCheckpointNotify,
    .drainReceive = MACVNetDrainReceive,
    .wantsCallbackChip = [](const MACAdapter*) { return true; },
    .setPeriodicPoll = MACVNetSetPeriodicPoll,
    .isLinkUp = [](const MACAdapter* adapter) { return IsUp(StateOf(adapter).lspState); },
};

// The table lists the module twice.
bool InitAgain() { return true; }

}  // namespace

bool MACVNet_Init() {
    MAC_RegisterBackend(&kBackendOps);
    return true;
}

// The first row registers the back-end; the second one must succeed without registering it again.
INIT_ROW(29, "MACVNet", MACVNet_Init, nullptr);
INIT_ROW(30, "MACVNet", InitAgain, nullptr);
