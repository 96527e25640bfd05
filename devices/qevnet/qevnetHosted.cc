// The qevnet adapter: interrupts, driver data, the rings, clustering, ports and checkpoints.
#include "devices/qevnet/qevnetHosted.h"

#include <algorithm>
#include <atomic>
#include <utility>

#include "devices/net/netPkt.h"
#include "devices/net/portFunction.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/main/powerCycle.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t QEVNET_STATE_MAGIC = 0xFABCD321;
constexpr size_t kMaxPiecesPerFrame = 64;
constexpr size_t kDescriptorSizes[QEVNET_RINGS] = {
    sizeof(QevnetRxDescriptor), sizeof(QevnetRxDescriptor), sizeof(QevnetTxDescriptor)};
// The guest chooses its rings' lengths, and mustn't keep a thread here with that.
constexpr uint32_t kMaxDescriptorsPerPass = 0x10000;

// Written while the machine powers on.
struct {
    int32_t sendThreshold;
    int32_t sendClusterSize;
    int32_t maxSendClusterSize;
    int32_t dontClusterSize;
    int32_t recalcIntervalUs;
} qevnetCommon;

const AdapterClusterSetting kSettings[] = {
    {"sendThreshold", 80, &qevnetCommon.sendThreshold},
    {"sendClusterSize", 2, &qevnetCommon.sendClusterSize},
    {"maxSendClusterSize", 32, &qevnetCommon.maxSendClusterSize},
    {"dontClusterSize", 128, &qevnetCommon.dontClusterSize},
    {"recvThreshold", 40, nullptr},
    {"recvClusterSize", 2, nullptr},
    {"maxRecvClusterSize", 32, nullptr},
    {"recalcIntervalUS", 20000, &qevnetCommon.recalcIntervalUs},
};

bool IsEnabled(const QevnetState& state) { return (state.status & QEVNET_STATUS_ENABLED) != 0; }

template <typename Value>
Value Load(const QevnetState& state, uint64_t address) {
    Value value;
    PhysMem_Read(address, &value, sizeof value, 0, state.function->requester);
    return value;
}
template <typename Value>
void Store(const QevnetState& state, uint64_t address, const Value& value) {
    std::atomic_thread_fence(std::memory_order_release);  // owners are written last
    PhysMem_Write(address, &value, sizeof value, 0, state.function->requester);
}
#define HEADER_FIELD(state, field) \
    (uint64_t{(state).driverData} + offsetof(QevnetDriverData, field))

// ---- Interrupts --------------------------------------------------------------------------------

void SetLine(QevnetState* state, bool asserted) {
    Intr_SetLevel(state->function->line, &state->lineLevel, asserted);
}

void Interrupt(QevnetState* state) {
    state->interruptPending = state->interruptsDisabled;
    if (!state->interruptsDisabled) {
        SetLine(state, true);
    }
}

// ---- Driver data -------------------------------------------------------------------------------

enum class Indexes { FromHeader, Restored };

bool QevnetMapDriverData(QevnetState* state, Indexes indexes) {
    if (state->driverDataLength < sizeof(QevnetDriverData) ||
        !PhysMem_IsValidRange(state->driverData, state->driverDataLength)) {
        return false;
    }
    const auto header = Load<QevnetDriverData>(*state, state->driverData);
    const uint32_t lengths[] = {header.rxRingLength, header.rxRing2Length, header.txRingLength};
    QevnetState::Ring rings[QEVNET_RINGS];
    for (int i = 0; i < QEVNET_RINGS; i++) {
        const uint64_t offset = header.ringOffsets[i];
        if (header.length != state->driverDataLength || offset < sizeof header ||
            offset + lengths[i] * kDescriptorSizes[i] > header.length) {
            return false;
        }
        rings[i] = {state->driverData + offset, lengths[i],
                    indexes == Indexes::FromHeader ? header.nextIndexes[i] : state->rings[i].next};
    }
    if (std::ranges::any_of(rings,
                            [](auto& ring) { return ring.next >= std::max(ring.length, 1u); })) {
        static uint32_t complaints = 0;
        LogThrottled(
            &complaints,
            "QEVNET: invalid saved ring indices: rxRings: %u, %u, txRing: %u ring lengths: "
            "rxRings: %u, %u, txRing: %u\n",
            rings[0].next, rings[1].next, rings[2].next, lengths[0], lengths[1], lengths[2]);
        return false;
    }
    std::ranges::copy(rings, state->rings);
    return true;
}

void QevnetWriteBackIndexes(const QevnetState& state) {
    for (int i = 0; i < QEVNET_RINGS; i++) {
        Store(state, HEADER_FIELD(state, nextIndexes) + i * sizeof(uint32_t), state.rings[i].next);
    }
}

void SetInterfaceFlags(QevnetState* state, uint32_t flags) {
    state->interfaceFlags = flags;
    MAC_SetIFFlags(state->mac, flags);
}

void SetMulticastFilter(const QevnetState& state) {
    MAC_SetMulticastFilter(
        state.mac, {.hash = uint64_t{state.multicastHash[1]} << 32 | state.multicastHash[0]});
}

// ---- The rings ---------------------------------------------------------------------------------

uint64_t NextDescriptor(const QevnetState& state, QevnetRingNumber number) {
    return state.rings[number].address + state.rings[number].next * kDescriptorSizes[number];
}

void Advance(QevnetState::Ring* ring) { ring->next = (ring->next + 1) % ring->length; }

// Empty when neither ring has a buffer.
std::optional<QevnetRingNumber> FindBuffer(const QevnetState& state,
                                           QevnetRxDescriptor* descriptor) {
    for (const QevnetRingNumber number : {QEVNET_RX_RING, QEVNET_RX_RING2}) {
        if (state.rings[number].length != 0) {
            *descriptor = Load<QevnetRxDescriptor>(state, NextDescriptor(state, number));
            if (descriptor->owner == QEVNET_OWNER_DEVICE) {
                return number;
            }
        }
    }
    return {};
}

void Qevnet_RCV(void* data) {
    auto* const state = static_cast<QevnetState*>(data);
    if (!IsEnabled(*state)) {
        MAC_DrainReceive(state->mac);
        return;
    }
    uint32_t frames = 0;
    for (; frames < kMaxDescriptorsPerPass && MAC_HasFramesToReceive(state->mac); frames++) {
        QevnetRxDescriptor descriptor;
        const std::optional<QevnetRingNumber> ring = FindBuffer(*state, &descriptor);
        if (!ring) {
            break;
        }
        MACSGList buffer(MACSGList::GuestPhysical);
        buffer.Append(static_cast<uint32_t>(descriptor.address),
                      static_cast<uint16_t>(descriptor.bufferLength));
        const MACStatus status = MAC_Receive(state->mac, buffer);
        if (status == kMACBufferTooSmall || status == kMACBadAddress) {
            MAC_DrainReceive(state->mac);
        }
        if (status <= 0) {
            break;
        }
        const uint64_t address = NextDescriptor(*state, *ring);
        Store<uint32_t>(*state, address + offsetof(QevnetRxDescriptor, frameLength),
                        status - kEthFCSSize);
        Store(*state, address + offsetof(QevnetRxDescriptor, owner), QEVNET_OWNER_DRIVER);
        Advance(&state->rings[*ring]);
    }
    if (frames != 0) {
        Interrupt(state);
    }
}

void Send(const QevnetState& state, const MACSGList& frame, const QevnetTxDescriptor& first) {
    const bool segments = (first.flags & QEVNET_TX_SEGMENT) != 0;
    NetPktOffload offload = {.tucEnable = (first.flags & QEVNET_TX_CHECKSUM) != 0,
                             .mss = segments ? static_cast<uint16_t>(first.mss) : uint16_t{0},
                             .pseudoValid = segments};
    if (!offload.tucEnable && !segments) {
        MAC_Transmit(state.mac, frame);
    } else if (NetPkt_ParseTxHeaders(state.mac, frame, &offload)) {
        const NetPktSegments frames = NetPkt_TxOffload(state.mac, frame, offload);
        for (const NetPktSegment* segment = frames.get(); segment; segment = segment->next) {
            MAC_Transmit(state.mac, MACSGList(segment->Frame()));
        }
    }
}

// Sends the next frame and returns the number of its descriptors; 0 while the driver still has one
// of them. A frame with too many pieces is dropped.
uint32_t SendNextFrame(QevnetState* state, AdapterTxPass* pass) {
    QevnetState::Ring& ring = state->rings[QEVNET_TX_RING];
    MACSGList frame(MACSGList::GuestPhysical);
    QevnetTxDescriptor first = {};
    bool valid = true;
    uint32_t count = 0;
    for (bool more = true; more && count < std::min(ring.length, kMaxDescriptorsPerPass); count++) {
        const auto descriptor = Load<QevnetTxDescriptor>(
            *state, ring.address + (ring.next + count) % ring.length * sizeof(QevnetTxDescriptor));
        if (descriptor.owner != QEVNET_OWNER_DEVICE) {
            return 0;
        }
        if (count == 0) {
            first = descriptor;
        }
        more = (descriptor.flags & QEVNET_TX_MORE) != 0;
        const size_t total = frame.count + descriptor.numPieces;
        if (descriptor.numPieces > std::size(descriptor.pieces) || total > kMaxPiecesPerFrame) {
            ADAPTER_ONCE(Log("QEVNET: Invalid SG length %d or total SG length %d\n",
                             descriptor.numPieces, static_cast<int>(total)));
            valid = false;
            continue;
        }
        for (const auto& piece : std::span(descriptor.pieces).first(descriptor.numPieces)) {
            frame.Append(uint64_t{piece.addressHigh} << 32 | piece.addressLow, piece.length);
        }
        if (!more && valid && frame.count != 0 && pass->HasTime()) {
            Send(*state, frame, first);
        }
    }
    for (uint32_t i = 0; i < count; i++) {
        Store(*state, NextDescriptor(*state, QEVNET_TX_RING) + offsetof(QevnetTxDescriptor, owner),
              QEVNET_OWNER_DRIVER);
        Advance(&ring);
    }
    return count;
}

void QevnetTransmit(QevnetState* state) {
    const uint32_t ringLength = state->rings[QEVNET_TX_RING].length;
    AdapterTxPass pass;
    uint32_t work = 0;
    while (work < std::min(ringLength, kMaxDescriptorsPerPass)) {
        const uint32_t count = SendNextFrame(state, &pass);
        if (count == 0) {
            break;
        }
        work += count;
    }
    state->cluster.descriptors += work;
    if (work != 0 && state->cluster.on) {
        const uint32_t limit = std::min<uint32_t>(ringLength, qevnetCommon.maxSendClusterSize);
        const auto length = Load<uint32_t>(*state, HEADER_FIELD(*state, txClusterLength));
        Store(*state, HEADER_FIELD(*state, txClusterLength),
              work >= length ? std::min(limit, length + 1) : length - 1);
    }
    MAC_ReceiveAfterSend(state->mac);
    if (work != 0) {
        Interrupt(state);
    }
}

// ---- Clustering --------------------------------------------------------------------------------

// A busy driver is told to queue several frames before it sends; the timer sends what it has left.
void QevnetClusterTimer(void* data) {
    auto* const state = static_cast<QevnetState*>(data);
    auto& cluster = state->cluster;
    Store(*state, HEADER_FIELD(*state, txDeferred), uint32_t{0});
    QevnetTransmit(state);
    cluster.rate = cluster.rate / 2 + std::exchange(cluster.descriptors, 0);
    const bool on = qevnetCommon.sendClusterSize > 1 &&
                    cluster.rate > static_cast<uint32_t>(qevnetCommon.sendThreshold);
    if (std::exchange(cluster.on, on) == on) {
        return;
    }
    Store(*state, HEADER_FIELD(*state, txClusterLength), on ? qevnetCommon.sendClusterSize : 1);
    if (on) {
        Store(*state, HEADER_FIELD(*state, dontClusterSize), qevnetCommon.dontClusterSize);
    }
}

void QevnetStopClusterTimer(QevnetState* state) {
    if (std::exchange(state->cluster.timerRuns, false)) {
        Poll_CallbackRemoveRTime(QevnetClusterTimer, state, true);
    }
}

void QevnetStartClusterTimer(QevnetState* state) {
    constexpr int32_t kMinIntervalUs = 1000;
    if (IsEnabled(*state) && MAC_WantsCallbackChip(state->mac) &&
        !std::exchange(state->cluster.timerRuns, true)) {
        Poll_CallbackRTime(QevnetClusterTimer, state,
                           std::max(qevnetCommon.recalcIntervalUs, kMinIntervalUs), true,
                           state->function->lock);
    }
}

// ---- Ports -------------------------------------------------------------------------------------

void Enable(QevnetState* state, uint32_t length) {
    state->driverDataLength = length;
    if (!QevnetMapDriverData(state, Indexes::FromHeader)) {
        return;
    }
    state->interruptsDisabled = state->interruptPending = false;
    state->status |= QEVNET_STATUS_ENABLED;
    state->cluster = {};
    SetInterfaceFlags(state, state->interfaceFlags | MAC_IF_UP | MAC_IF_BROADCAST);
    Store(*state, HEADER_FIELD(*state, txClusterLength), uint32_t{1});
    QevnetStartClusterTimer(state);
}

void Execute(QevnetState* state, uint32_t command) {
    state->lastCommand = command;
    if (!IsEnabled(*state)) {
        return;
    }
    switch (command) {
        case QEVNET_CMD_UPDATE_FLAGS: {
            const auto flags = Load<uint32_t>(*state, HEADER_FIELD(*state, filterFlags));
            const auto asks = [flags](uint32_t flag) { return (flags & flag) != 0; };
            SetInterfaceFlags(state, MAC_IF_UP | asks(QEVNET_PROMISCUOUS) * MAC_IF_PROMISCUOUS |
                                         asks(QEVNET_BROADCAST) * MAC_IF_BROADCAST |
                                         asks(QEVNET_MULTICAST) * MAC_IF_MULTICAST);
            break;
        }
        case QEVNET_CMD_UPDATE_FILTER:
            state->multicastHash =
                Load<decltype(state->multicastHash)>(*state, HEADER_FIELD(*state, multicastHash));
            SetMulticastFilter(*state);
            break;
        case QEVNET_CMD_ACKNOWLEDGE:
            SetLine(state, false);
            break;
        case QEVNET_CMD_DISABLE_INTERRUPTS:
            state->interruptsDisabled = true;
            break;
        case QEVNET_CMD_ENABLE_INTERRUPTS:
            state->interruptsDisabled = false;
            if (state->interruptPending) {
                Interrupt(state);
            }
            break;
    }
}

uint32_t AnswerOf(const QevnetState& state) {
    switch (state.lastCommand) {
        case QEVNET_CMD_GET_RECEIVE_BUFFERS:
            return state.numReceiveBuffers;
        case QEVNET_CMD_GET_TRANSMIT_BUFFERS:
            return state.numTransmitBuffers;
        case QEVNET_CMD_GET_FEATURES:
            return state.features;
        default:
            return 0;
    }
}

uint32_t ReadDword(const QevnetState& state, uint32_t offset) {
    switch (offset) {
        case QEVNET_INIT_LENGTH:
            return state.status & QEVNET_STATUS_ENABLED;
        case QEVNET_COMMAND:
            return AnswerOf(state);
        case QEVNET_LOW_VERSION:
        case QEVNET_HIGH_VERSION:
            return kQevnetVersion;
        case QEVNET_STATUS:
            return state.status;
        default:
            return UINT32_MAX;
    }
}

void WriteDword(QevnetState* state, uint32_t offset, uint32_t value) {
    if (offset == QEVNET_INIT_ADDRESS) {
        QevnetDisable(state);
        state->driverData = value;
    } else if (offset == QEVNET_INIT_LENGTH && !IsEnabled(*state)) {
        Enable(state, value);
    } else if (offset == QEVNET_COMMAND) {
        Execute(state, value);
    }
}

// Returns what a read answers.
uint32_t Kick(QevnetState* state) {
    if (state->status == (QEVNET_STATUS_LINK | QEVNET_STATUS_ENABLED)) {
        QevnetTransmit(state);
        return 0;
    }
    const MACAddress& mac = state->address;
    ADAPTER_ONCE(Log("QEVNET: MAC %2X:%2X:%2X:%2X:%2X:%2X 55760.\n", mac[0], mac[1], mac[2], mac[3],
                     mac[4], mac[5]));
    return UINT32_MAX;
}

void Qevnet_ChangedLinkState(void* data) {
    auto* const state = static_cast<QevnetState*>(data);
    state->status =
        (state->status & QEVNET_STATUS_ENABLED) | MAC_IsLinkUp(state->mac) * QEVNET_STATUS_LINK;
}

bool Qevnet_PowerOn() {
    if (const char* const bad = Adapter_ReadClusterSettings(kSettings)) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.qevnet.invalidVnetParameter)Failed to power on due to invalid "
            "VNET %s parameter value.\n",
            bad);
        return false;
    }
    Log("QEVNET: send cluster threshold is %u, size = %u recalcInterval is %u ticks, "
        "dontClusterSize is %u\n",
        qevnetCommon.sendThreshold, qevnetCommon.sendClusterSize, qevnetCommon.recalcIntervalUs,
        qevnetCommon.dontClusterSize);
    return true;
}

}  // namespace

POWERON_ROW(87, "Qevnet", Qevnet_PowerOn, nullptr);

void QevnetInitState(QevnetState* state, PortFunction* function, MACAdapter* mac) {
    const auto setting = [mac](const char* key) {
        return static_cast<uint32_t>(ConfigDB_GetInt32(0, "ethernet%d.%s", mac->index, key));
    };
    *state = {.function = function,
              .mac = mac,
              .address = mac->configuredAddress,
              .aprom = mac->configuredAddress,
              .numReceiveBuffers = setting("numRecvBuffers"),
              .numTransmitBuffers = setting("numXmitBuffers"),
              .features = setting("features")};
}

MACCallbacks QevnetGetCallbacks(QevnetState* state, const PortFunction& function) {
    return {.receiveReady = Qevnet_RCV,
            .linkChanged = Qevnet_ChangedLinkState,
            .clientData = state,
            .lock = function.lock,
            .dmaRequester = function.requester,
            .kind = MACAdapterKind::Qevnet};
}

void QevnetAccessPort(QevnetState* state, uint32_t offset, bool isWrite, uint32_t size,
                      uint32_t* value) {
    const uint32_t inAddress = offset - QEVNET_MAC_ADDRESS;
    const uint32_t inAPROM = offset - QEVNET_APROM;
    if (offset == QEVNET_TRANSMIT) {
        *value = Kick(state);
    } else if (size == sizeof(uint32_t) && isWrite) {
        WriteDword(state, offset, *value);
    } else if (size == sizeof(uint32_t)) {
        *value = ReadDword(*state, offset);
    } else if (size == 1 && inAddress < sizeof(MACAddress) && isWrite) {
        state->address[inAddress] = static_cast<uint8_t>(*value);
        MAC_SetAddress(state->mac, state->address);
    } else if (size == 1 && inAddress < sizeof(MACAddress)) {
        *value = state->address[inAddress];
    } else if (size == 1 && inAPROM < sizeof(MACAddress)) {
        *value = state->aprom[inAPROM];
    }
}

void QevnetDisable(QevnetState* state) {
    if (!IsEnabled(*state)) {
        return;
    }
    if (!PowerCycle_HasStopped()) {
        QevnetWriteBackIndexes(*state);
    }
    QevnetPowerOffState(state);
}

void QevnetPowerOffState(QevnetState* state) {
    QevnetStopClusterTimer(state);
    SetInterfaceFlags(state, 0);
    Intr_Lower(state->function->line, &state->lineLevel);
    state->interruptsDisabled = true;
    state->interruptPending = false;
    state->driverData = state->driverDataLength = 0;
    state->status &= ~QEVNET_STATUS_ENABLED;
}

void QevnetBindBackend(void* data) {
    auto* const state = static_cast<QevnetState*>(data);
    MAC_SetAddress(state->mac, state->address);
    SetMulticastFilter(*state);
    MAC_SetIFFlags(state->mac, state->interfaceFlags);
    Qevnet_ChangedLinkState(state);
    QevnetStopClusterTimer(state);
    QevnetStartClusterTimer(state);
}

void QevnetCheckpointSync(QevnetState* state) {
    const CheckpointMode mode = Checkpoint_GetMode();
    MAC_CheckpointNotify(state->mac, mode);
    if (mode == CHECKPOINT_MODE_STUNNING && IsEnabled(*state)) {
        QevnetWriteBackIndexes(*state);
        QevnetStopClusterTimer(state);
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        QevnetStartClusterTimer(state);
    }
}

bool QevnetCheckpoint(CheckpointState* checkpoint, QevnetState* state) {
    const CheckpointItems item(checkpoint);
    uint32_t magic = QEVNET_STATE_MAGIC;
    uint32_t ioBase = state->function->IOBase();  // follows from the configuration space
    item("magic", &magic);
    item("ddPA", &state->driverData);
    item("ddPALen", &state->driverDataLength);
    item("ioBaseAddr", &ioBase);
    item("ifflags", &state->interfaceFlags);
    item("statusReg", &state->status);
    // The elements of these two have no index, and are restored in their order.
    for (uint32_t& bits : state->multicastHash) {
        item("LADRF", &bits);
    }
    for (uint8_t& byte : state->address) {
        item("PADR", &byte);
    }
    item.Each("QEVNET APROM", state->aprom);
    item("noRxBufs", &state->numReceiveBuffers);
    item("noTxBufs", &state->numTransmitBuffers);
    item("features", &state->features);
    item("lastCmd", &state->lastCommand);
    item("intrDis", &state->interruptsDisabled);
    item("intrPen", &state->interruptPending);
    Intr_CheckpointLine(checkpoint, state->function->line, "levelState", &state->lineLevel);
    const bool hasIndexes = item("recvNICNext", &state->rings[QEVNET_RX_RING].next) &&
                            item("recvNICNext2", &state->rings[QEVNET_RX_RING2].next) &&
                            item("xmitNICNext", &state->rings[QEVNET_TX_RING].next);
    if (!Checkpoint_IsRestoring()) {
        bool linkUp = MAC_IsLinkUp(state->mac);
        return item("zulkLinkUp", &linkUp);
    }
    if (IsEnabled(*state) &&
        !QevnetMapDriverData(state, hasIndexes ? Indexes::Restored : Indexes::FromHeader)) {
        Log("QEVNET: Failed to map ring.\n");
        state->status = 0;
        return false;
    }
    // The driver may still be clustering; the timer then ends that.
    state->cluster.on = true;
    QevnetBindBackend(state);
    return true;
}

void QevnetCheckpointMorphable(CheckpointState* checkpoint, QevnetState* state) {
    const CheckpointItems item(checkpoint);
    item.Each("QEVNET APROM", state->aprom);
    item("rxNicNext", &state->rings[QEVNET_RX_RING].next);
    item("rxNicNext2", &state->rings[QEVNET_RX_RING2].next);
    item("txNicNext", &state->rings[QEVNET_TX_RING].next);
}
