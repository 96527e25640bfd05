// The MAC layer: adapters, their hooks and the way to their back-end.
#include "devices/net/mac.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "devices/net/macAddress.h"
#include "devices/net/macInjection.h"
#include "lib/config/configDB.h"
#include "lib/misc/encoding/checksum.h"
#include "lib/panic/panic.h"
#include "lib/perfmon/netPerfmon.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "lib/vprobe/fire.h"
#include "qev/calls/vmdb.h"
#include "qev/main/device/led.h"
#include "qev/main/powerCycle.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint16_t kLEDThreshold = 5;
constexpr int32_t kDefaultStatisticsMs = 1000;
constexpr int32_t kMinStatisticsMs = 100;

// Both belong to the main thread.
MACAdapter* macAdapters[kMACAdapters];
std::vector<const MACBackendOps*> backends;  // newest first

// Of an adapter's back-end state, while the machine restarts.
std::string GetKeptName(int index) { return "ethernet" + std::to_string(index); }

std::unique_ptr<MACHook>& Hooks(MACAdapter* adapter, MACDirection direction) {
    return adapter->hooks[static_cast<int>(direction)];
}

// The link that holds the first hook with this priority or a higher one.
std::unique_ptr<MACHook>& FindLink(MACAdapter* adapter, MACDirection direction, uint32_t priority) {
    std::unique_ptr<MACHook>* link = &Hooks(adapter, direction);
    while (*link != nullptr && (*link)->priority < priority) {
        link = &(*link)->next;
    }
    return *link;
}

MACStatus FireProbe(VProbeStatic probe, const MACAdapter* adapter, MACStatus status) {
    if (status >= 0) {
        uint64_t address = 0;
        memcpy(&address, adapter->configuredAddress.data(), sizeof(MACAddress));
        VProbe_FireStatic(probe, address);
    }
    return status;
}

void MACApplyIFFlags(MACAdapter* adapter) {
    if (!MAC_IsConnected(adapter)) {
        return;
    }
    uint32_t flags = adapter->interfaceFlags;
    if (adapter->noPromisc) {
        flags &= ~MAC_IF_PROMISCUOUS;
    }
    if (adapter->downWhenAddrMismatch && adapter->currentAddress != adapter->configuredAddress) {
        flags &= ~MAC_IF_UP;
    }
    adapter->ops->setIFFlags(adapter, flags);
}

void MACPerfMonCallback(void* data) {
    const MACAdapter::Statistics counts =
        std::exchange(static_cast<MACAdapter*>(data)->statistics, {});
    Perfmon_AddNetStats(counts.txBytes, counts.rxBytes, counts.txPackets, counts.rxPackets,
                        counts.txErrors, counts.rxErrors);
}

// ---- Settings of the hooks ---------------------------------------------------------------------

void AddConfiguredHooks(int index) {
    const auto setting = [index](int32_t absent, const char* key) {
        return ConfigDB_GetInt32(absent, "ethernet%d.%s", index, key);
    };
    if (const int32_t limit = setting(-1, "txbw.limit"); limit >= 0) {
        MACBW_SetTxLimit(index, limit);
    }
    if (const int32_t limit = setting(-1, "rxbw.limit"); limit >= 0) {
        MACBW_SetRxLimit(index, limit);
    }
    if (const int32_t rate = setting(0, "txfi.droprate"), burst = setting(0, "txfi.dropsize");
        rate > 0 && burst > 0) {
        MACFI_SetTxPacketDropRate(index, rate, burst);
    }
    if (const int32_t rate = setting(0, "rxfi.droprate"), burst = setting(0, "rxfi.dropsize");
        rate > 0 && burst > 0) {
        MACFI_SetRxPacketDropRate(index, rate, burst);
    }
    if (const int32_t latencyMs = setting(-1, "rxlatency.latency"); latencyMs > 0) {
        MACLatency_SetRxLatency(index, latencyMs);
    }
    if (const int32_t latencyMs = setting(-1, "txlatency.latency"); latencyMs > 0) {
        MACLatency_SetTxLatency(index, latencyMs);
    }
}

// Ends at the first value that can't be read or is refused.
bool ApplyPublishedSettings(const MACAdapter& adapter) {
    const auto read = [&adapter](const char* path, int32_t* value) {
        std::optional<std::string> text;
        return Vmdb_AllocGet(adapter.vmdb.get(), path, &text) == VMDB_SUCCESS && text &&
               StrUtil_ParseInt32(value, *text);
    };
    const int index = adapter.index;
    int32_t value = 0;
    int32_t burst = 0;
    return read("class/nic/bandwidthLimitKbps/outgoing", &value) &&
           MACBW_SetTxLimit(index, value) &&
           read("class/nic/bandwidthLimitKbps/incoming", &value) &&
           MACBW_SetRxLimit(index, value) &&
           read("class/nic/packetLoss/outgoing/millirate", &value) &&
           read("class/nic/packetLoss/outgoing/numPackets", &burst) &&
           MACFI_SetTxPacketDropRate(index, value, burst) &&
           read("class/nic/packetLoss/incoming/millirate", &value) &&
           read("class/nic/packetLoss/incoming/numPackets", &burst) &&
           MACFI_SetRxPacketDropRate(index, value, burst) &&
           read("class/nic/latency/outgoing", &value) && MACLatency_SetTxLatency(index, value) &&
           read("class/nic/latency/incoming", &value) && MACLatency_SetRxLatency(index, value);
}

// The database doesn't tell whose settings have changed; applying them again does no harm.
void MACVmdbNicCallback(void*, std::span<const VmdbUpdate>) {
    for (const MACAdapter* adapter : macAdapters) {
        if (adapter != nullptr && adapter->vmdb != nullptr) {
            ApplyPublishedSettings(*adapter);
        }
    }
}

// An adapter works without this: clients then can't change its hooks while it runs.
void WatchPublishedSettings(MACAdapter* adapter) {
    adapter->vmdb = QEVVmdb_AllocCtxWithCallbacks();
    VmdbCtx* const context = adapter->vmdb.get();
    const std::string node = Str_AsprintfOrPanic("qev/cfgState/val/dev/#_nic%d/", adapter->index);
    if (context == nullptr || Vmdb_SetCurrentPath(context, node) < 0) {
        adapter->vmdb.reset();
        return;
    }
    for (const char* path :
         {"class/nic/bandwidthLimitKbps", "class/nic/packetLoss", "class/nic/latency"}) {
        if (Vmdb_RegisterCallback(context, path, VMDB_CB_SUBTREE, MACVmdbNicCallback) < 0) {
            return;
        }
    }
}

}  // namespace

// ---- Frames ------------------------------------------------------------------------------------

[[gnu::hot]] size_t MACSGList::Length() const {
    size_t length = 0;
    for (const Entry& entry : Entries()) {
        length += entry.length;
    }
    return length;
}

[[gnu::hot]] void MAC_Gather(const MACAdapter* adapter, const MACSGList& list,
                             std::span<uint8_t> destination) {
    for (const MACSGList::Entry& entry : list.Entries()) {
        const size_t length = std::min<size_t>(entry.length, destination.size());
        if (list.kind == MACSGList::GuestPhysical) {
            PhysMem_Read(entry.address, destination.data(), length, 0,
                         adapter->callbacks.dmaRequester);
        } else {
            std::copy_n(reinterpret_cast<const uint8_t*>(entry.address), length,
                        destination.data());
        }
        destination = destination.subspan(length);
    }
}

[[gnu::hot]] void MAC_Scatter(const MACAdapter* adapter, const MACSGList& list,
                              std::span<const uint8_t> source) {
    for (const MACSGList::Entry& entry : list.Entries()) {
        const size_t length = std::min<size_t>(entry.length, source.size());
        if (list.kind == MACSGList::GuestPhysical) {
            PhysMem_Write(entry.address, source.data(), length, 0, adapter->callbacks.dmaRequester);
        } else {
            std::copy_n(source.data(), length, reinterpret_cast<uint8_t*>(entry.address));
        }
        source = source.subspan(length);
    }
}

[[gnu::hot]] bool MAC_LiesInGuestMemory(const MACSGList& list) {
    return list.kind != MACSGList::GuestPhysical ||
           std::ranges::all_of(list.Entries(), [](const MACSGList::Entry& entry) {
               return entry.length == 0 || PhysMem_IsValidRange(entry.address, entry.length);
           });
}

// ---- Life cycle --------------------------------------------------------------------------------

MACAdapterPtr MAC_Init(int index, const MACCallbacks& callbacks) {
    VERIFY(index >= 0 && index < kMACAdapters && macAdapters[index] == nullptr);
    const std::optional<MACAddress> address = MACSetupAddress(index);
    if (!address) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.mac.setupMacAddressFailed)Could not set up 'macAddress' for 'ethernet%d'.",
            index);
        return nullptr;
    }
    const auto flag = [index](const char* key) {
        return ConfigDB_GetBool(false, "ethernet%d.%s", index, key);
    };
    MACAdapterPtr adapter(new MACAdapter{
        .index = index,
        .displayName = Str_AsprintfOrPanic("Ethernet%d", index),
        .callbacks = callbacks,
        .configuredAddress = *address,
        .currentAddress = *address,
        .noPromisc = flag("noPromisc"),
        .downWhenAddrMismatch = flag("downWhenAddrMismatch"),
        .noForgedSrcAddr = flag("noForgedSrcAddr"),
        .backendState = Restart_Take<MACBackendState>(GetKeptName(index)),
    });
    adapter->led = LED_Create(adapter->displayName, LED_NIC, kLEDThreshold);
    LED_SetEnabled(adapter->led, false);
    const int32_t periodMs = ConfigDB_GetInt32(kDefaultStatisticsMs, "ethernet.perfMonInterval");
    if (periodMs != 0) {
        Poll_CallbackRTime(MACPerfMonCallback, adapter.get(),
                           int64_t{std::max(periodMs, kMinStatisticsMs)} * 1000, true,
                           callbacks.lock);
    }
    macAdapters[index] = adapter.get();
    AddConfiguredHooks(index);
    WatchPublishedSettings(adapter.get());
    return adapter;
}

void MAC_Exit(MACAdapter* adapter) {
    if (MAC_IsConnected(adapter)) {
        MAC_Disconnect(adapter, MACDisconnectMode::Quiet);
    }
    if (PowerCycle_IsResuming()) {
        Restart_Keep(GetKeptName(adapter->index), std::move(adapter->backendState));
    }
    Hooks(adapter, MACDirection::Transmit).reset();
    Hooks(adapter, MACDirection::Receive).reset();
    macAdapters[adapter->index] = nullptr;
    LED_Destroy(adapter->led);
    Poll_CallbackRemoveRTime(MACPerfMonCallback, adapter, true);
    delete adapter;
}

std::optional<MACAddress> MAC_GetConfiguredAddress(int index) { return MACSetupAddress(index); }

MACAdapter* MAC_GetAdapter(int index) {
    return index >= 0 && index < kMACAdapters ? macAdapters[index] : nullptr;
}

void MAC_SetCallbacks(MACAdapter* adapter, const MACCallbacks& callbacks) {
    adapter->callbacks = callbacks;
}

MACCoalescingConfig MAC_GetCoalescingConfig(int index) {
    return {*ConfigDB_GetString("default", "ethernet%d.coalescingScheme", index),
            *ConfigDB_GetString("", "ethernet%d.coalescingParams", index)};
}

// ---- The back-end ------------------------------------------------------------------------------

void MAC_RegisterBackend(const MACBackendOps* ops) {
    std::erase(backends, ops);
    backends.insert(backends.begin(), ops);
}

bool MAC_Connect(MACAdapter* adapter, std::optional<std::string>* deviceName) {
    for (const MACBackendOps* ops : backends) {
        if (ops->attach(adapter, deviceName)) {
            adapter->ops = ops;
            MAC_LinkStateChanged(adapter);
            return true;
        }
    }
    return false;
}

void MAC_Disconnect(MACAdapter* adapter, MACDisconnectMode mode) {
    std::exchange(adapter->ops, nullptr)->detach(adapter);
    if (mode == MACDisconnectMode::Notify && !PowerCycle_HasStopped()) {
        MAC_LinkStateChanged(adapter);
    }
}

bool MAC_IsLinkUp(const MACAdapter* adapter) {
    return MAC_IsConnected(adapter) && adapter->ops->isLinkUp(adapter);
}

void MAC_LinkStateChanged(MACAdapter* adapter) {
    if (adapter->callbacks.linkChanged != nullptr) {
        adapter->callbacks.linkChanged(adapter->callbacks.clientData);
    }
}

void MAC_ForgetNetwork(int index) {
    Restart_TakeAny(GetKeptName(index)).reset();
    if (MACAdapter* const adapter = macAdapters[index];
        adapter != nullptr && !MAC_IsConnected(adapter)) {
        adapter->backendState.reset();
    }
}

void MAC_SetIFFlags(MACAdapter* adapter, uint32_t flags) {
    adapter->interfaceFlags = flags;
    MACApplyIFFlags(adapter);
}

bool MAC_SetAddress(MACAdapter* adapter, const MACAddress& address) {
    adapter->currentAddress = address;
    MACApplyIFFlags(adapter);
    return !MAC_IsConnected(adapter) || adapter->ops->setAddress(adapter, address);
}

uint32_t MAC_MulticastHashBit(const MACAddress& address) {
    constexpr int kUpperSixBits = 26;
    return ~Util_Crc32(address.data(), address.size()) >> kUpperSixBits;
}

void MAC_SetMulticastFilter(MACAdapter* adapter, const MACMulticastFilter& filter) {
    VERIFY(filter.addresses.size() <= MACMulticastFilter::kMaxAddresses);
    if (MAC_IsConnected(adapter)) {
        adapter->ops->setMulticastFilter(adapter, filter);
    }
}

void MAC_CheckpointNotify(MACAdapter* adapter, CheckpointMode mode) {
    if (mode == CHECKPOINT_MODE_STUNNING || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        adapter->stunned = mode == CHECKPOINT_MODE_STUNNING;
    }
    if (MAC_IsConnected(adapter)) {
        adapter->ops->checkpointNotify(adapter, mode);
    }
}

bool MAC_WantsCallbackChip(const MACAdapter* adapter) {
    return MAC_IsConnected(adapter) && adapter->ops->wantsCallbackChip(adapter);
}

bool MAC_SetPeriodicPoll(MACAdapter* adapter, bool on) {
    return MAC_IsConnected(adapter) && adapter->ops->setPeriodicPoll(adapter, on);
}

// ---- Sending and receiving ---------------------------------------------------------------------

[[gnu::hot]] MACStatus MAC_Transmit(MACAdapter* adapter, const MACSGList& frame) {
    if (!MAC_IsConnected(adapter)) {
        return kMACNoBackend;
    }
    MACHook* const hook = Hooks(adapter, MACDirection::Transmit).get();
    return FireProbe(
        VProbeStatic::MAC_SendPacket, adapter,
        hook != nullptr ? hook->Process(frame, 0) : adapter->ops->transmit(adapter, frame));
}

[[gnu::hot]] void MACTxBatch::Add(const MACSGList& frame, uint32_t tag) {
    const size_t length = frame.Length();
    if (length > kMACBufferSize || !MAC_LiesInGuestMemory(frame)) {
        Send();
        done_(data_, frame, MAC_Transmit(adapter_, frame), tag);
        return;
    }
    const std::span<uint8_t> copy(bytes_[count_], length);
    MAC_Gather(adapter_, frame, copy);
    frames_[count_] = {copy};
    tags_[count_] = tag;
    if (++count_ == kMACMaxFrames) {
        Send();
    }
}

[[gnu::hot]] void MACTxBatch::Send() {
    const std::span<MACTxFrame> frames(frames_, std::exchange(count_, 0));
    const bool together = frames.size() > 1 && MAC_IsConnected(adapter_) &&
                          Hooks(adapter_, MACDirection::Transmit) == nullptr;
    if (together) {
        adapter_->ops->transmitAll(adapter_, frames);
    }
    for (size_t i = 0; i < frames.size(); i++) {
        const MACSGList frame(frames[i].bytes);
        done_(data_, frame,
              together ? FireProbe(VProbeStatic::MAC_SendPacket, adapter_, frames[i].status)
                       : MAC_Transmit(adapter_, frame),
              tags_[i]);
    }
}

[[gnu::hot]] MACStatus MAC_Receive(MACAdapter* adapter, const MACSGList& buffer) {
    if (!MAC_IsConnected(adapter)) {
        return kMACNoBackend;
    }
    const MACStatus status = adapter->ops->receive(adapter, buffer);
    MACHook* const hook = Hooks(adapter, MACDirection::Receive).get();
    return FireProbe(VProbeStatic::MAC_ReceivePacket, adapter,
                     hook != nullptr ? hook->Process(buffer, status) : status);
}

[[gnu::hot]] bool MAC_HasFramesToReceive(const MACAdapter* adapter) {
    return MAC_IsConnected(adapter) &&
           (adapter->rxReady || (!adapter->rxHeld && adapter->ops->receivePending(adapter)));
}

void MAC_ReceiveReady(MACAdapter* adapter) {
    if (!adapter->receiveBlocked && !adapter->stunned &&
        adapter->callbacks.receiveReady != nullptr) {
        adapter->callbacks.receiveReady(adapter->callbacks.clientData);
    }
}

void MAC_ReceiveAfterSend(MACAdapter* adapter) {
    if (adapter->receiveAfterSend && MAC_HasFramesToReceive(adapter) &&
        adapter->callbacks.receiveReady != nullptr) {
        adapter->callbacks.receiveReady(adapter->callbacks.clientData);
    }
}

void MAC_DrainReceive(MACAdapter* adapter) {
    if (MAC_IsConnected(adapter)) {
        adapter->ops->drainReceive(adapter);
    }
}

void MAC_SetReceiveBlocked(MACAdapter* adapter, bool blocked) { adapter->receiveBlocked = blocked; }

// ---- Hooks -------------------------------------------------------------------------------------

void MAC_AddHook(MACDirection direction, std::unique_ptr<MACHook> hook) {
    std::unique_ptr<MACHook>& link = FindLink(hook->adapter, direction, hook->priority);
    hook->next = std::move(link);
    link = std::move(hook);
}

MACHook* MAC_FindHook(MACAdapter* adapter, MACDirection direction, uint32_t priority) {
    MACHook* const hook = FindLink(adapter, direction, priority).get();
    return hook != nullptr && hook->priority == priority ? hook : nullptr;
}

void MAC_RemoveHook(MACAdapter* adapter, MACDirection direction, uint32_t priority) {
    std::unique_ptr<MACHook>& link = FindLink(adapter, direction, priority);
    if (link != nullptr && link->priority == priority) {
        const std::unique_ptr<MACHook> removed = std::move(link);
        link = std::move(removed->next);
    }
}

MACStatus MAC_TransmitBehind(const MACHook& hook, const MACSGList& frame) {
    if (hook.next != nullptr) {
        return hook.next->Process(frame, 0);
    }
    MACAdapter* const adapter = hook.adapter;
    return MAC_IsConnected(adapter) ? adapter->ops->transmit(adapter, frame) : kMACNoBackend;
}

MACStatus MAC_ReceiveBehind(const MACHook& hook, const MACSGList& buffer, MACStatus status) {
    return hook.next != nullptr ? hook.next->Process(buffer, status) : status;
}
