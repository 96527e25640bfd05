// The device "heci": a PCI function through which the guest's driver talks to the clients of the
// host's management engine (ME).
//
// The device plays the engine's part of the bus protocol itself, and carries the clients' messages
// to and from the host, with a descriptor for each of the guest's connections. Everything runs
// under the default device lock.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "devices/heci/heciHost.h"
#include "devices/pci/pci.h"
#include "lib/adapterTable/adapterRows.h"
#include "lib/config/configDB.h"
#include "lib/log/guestLog.h"
#include "lib/misc/page.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "vmcore/intr/intr.h"
#include "vmcore/memory/physMem.h"

namespace {

// ---- Registers ---------------------------------------------------------------------------------

enum Register : uint32_t {
    REG_HOST_WINDOW = 0x0,  // writes fill the host's buffer
    REG_HOST_CONTROL = 0x4,
    REG_ME_WINDOW = 0x8,  // reads empty the engine's buffer
    REG_ME_CONTROL = 0xC,
};

constexpr uint32_t kInterruptEnable = 0x01;
constexpr uint32_t kInterruptStatus = 0x02;
constexpr uint32_t kInterruptGenerate = 0x04;
constexpr uint32_t kReady = 0x08;
constexpr uint32_t kReset = 0x10;

constexpr uint32_t kDepth = 128;  // of both buffers, in dwords
constexpr uint32_t kOverflow = kDepth + 1;

// One side's control register.
struct Control {
    uint32_t flags = 0;
    uint32_t readIndex = 0;
    uint32_t writeIndex = 0;  // kOverflow: more was written than fits

    uint32_t Get() const { return kDepth << 24 | writeIndex << 16 | readIndex << 8 | flags; }
    void Set(uint32_t value) { *this = {value & 0x1F, value >> 8 & 0xFF, value >> 16 & 0xFF}; }
    bool Has(uint32_t flag) const { return (flags & flag) != 0; }
};
constexpr Control kMEAtStart = {.flags = kReady | kInterruptEnable};

using Buffer = std::array<uint32_t, kDepth>;

// ---- Messages ----------------------------------------------------------------------------------

// The first dword of each piece in a buffer. The payload follows, padded to whole dwords.
struct Header {
    uint8_t me;
    uint8_t host;
    uint16_t length;
    bool complete;

    static Header Parse(uint32_t dword) {
        return {static_cast<uint8_t>(dword), static_cast<uint8_t>(dword >> 8),
                static_cast<uint16_t>(dword >> 16 & 0x1FF), dword >> 31 != 0};
    }
    uint32_t Encode() const {
        return uint32_t{complete} << 31 | uint32_t{length} << 16 | uint32_t{host} << 8 | me;
    }
    uint32_t Dwords() const { return 1 + (length + 3u) / 4; }
};

// Addresses 0 and 0 are those of the bus itself.
enum BusCommand : uint8_t {
    BUS_START = 0x01,
    BUS_STOP = 0x02,
    BUS_ENUMERATE = 0x04,
    BUS_PROPERTIES = 0x05,
    BUS_CONNECT = 0x06,
    BUS_DISCONNECT = 0x07,
    BUS_FLOW_CONTROL = 0x08,
    BUS_RESET_CONNECTION = 0x09,
    BUS_RESPONSE = 0x80,
    BUS_DISCONNECTED = BUS_DISCONNECT | BUS_RESPONSE,
};
constexpr size_t kLongestBusMessage = 8;  // of the guest's

enum ConnectStatus : uint8_t {
    CONNECT_DONE = 0,
    CONNECT_NO_CLIENT = 1,
    CONNECT_ALREADY = 2,
    CONNECT_TOO_MANY = 3,
    CONNECT_REFUSED = 4,
};

struct HECIMessage {
    uint8_t host;
    uint8_t me;
    std::vector<uint8_t> bytes;
};
// A driver that asks on and on without reading the answers gets a reset.
constexpr size_t kMaxQueued = 1024;

struct HECIState;

struct HECIConnection {
    HECIState* heci = nullptr;
    uint8_t host = 0;  // its index
    uint8_t me = 0;    // the client; 0: not connected
    bool disconnecting = false;
    bool polling = false;
    int fd = -1;
    uint32_t credits = 0;  // messages that the guest has room for
    std::vector<uint8_t> partial;
};

struct HECIClient {
    bool valid = false;
    HECIClientProperties properties = {};
    uint32_t numConnections = 0;
};

struct HECIState : Device {
    explicit HECIState(const DeviceOps* deviceOps) : Device("heci", deviceOps) {
        for (size_t i = 0; i < connections.size(); i++) {
            connections[i].heci = this;
            connections[i].host = static_cast<uint8_t>(i);
        }
    }

    PCIConfigHeader config = {};
    uint32_t line = kIntrNoLine;
    uint32_t lineLevel = 0;
    uint32_t region = kPhysMemNoRegion;
    uint32_t mapping = 0;

    Control host;
    Control me = kMEAtStart;
    Buffer hostBuffer = {};
    Buffer meBuffer = {};
    std::deque<HECIMessage> queue;  // to the guest
    size_t numSent = 0;             // bytes of the first one

    std::array<HECIConnection, 256> connections;  // by host address
    std::array<HECIClient, 256> clients;          // by ME address
    HECIClientMap clientMap = {};
};

void SetLine(HECIState* heci) {
    Intr_SetLevel(heci->line, &heci->lineLevel,
                  heci->host.Has(kInterruptEnable) && heci->host.Has(kInterruptStatus));
}

void Interrupt(HECIState* heci) {
    heci->host.flags |= kInterruptStatus;
    SetLine(heci);
}

// The guest's driver starts again after it.
void HECIMeReset(HECIState* heci) {
    GUEST_WARNING("XXX HECI ME reset\n");
    heci->me.flags = (heci->me.flags & ~kReady) | kReset;
    Interrupt(heci);
}

// ---- To the guest ------------------------------------------------------------------------------

void HECIDeliverMeMessage(HECIState* heci) {
    if (heci->me.Has(kReset) || heci->me.readIndex < heci->me.writeIndex) {
        return;
    }
    heci->me.readIndex = heci->me.writeIndex = 0;
    if (heci->queue.empty()) {
        return;
    }
    const HECIMessage& message = heci->queue.front();
    constexpr size_t kMaxPayload = (kDepth - 1) * sizeof(uint32_t);
    const size_t left = message.bytes.size() - heci->numSent;
    const size_t length = std::min(left, kMaxPayload);
    const Header header = {message.me, message.host, static_cast<uint16_t>(length), length == left};
    heci->meBuffer.fill(0);
    heci->meBuffer[0] = header.Encode();
    if (length != 0) {
        memcpy(&heci->meBuffer[1], &message.bytes[heci->numSent], length);
    }
    heci->me.writeIndex = header.Dwords();
    heci->numSent += length;
    if (header.complete) {
        heci->queue.pop_front();
        heci->numSent = 0;
    }
    Interrupt(heci);
}

void Send(HECIState* heci, HECIMessage message) {
    if (!heci->host.Has(kReady)) {
        return;
    }
    if (heci->queue.size() >= kMaxQueued) {
        HECIMeReset(heci);
        return;
    }
    heci->queue.push_back(std::move(message));
    HECIDeliverMeMessage(heci);
}

void SendBus(HECIState* heci, std::vector<uint8_t> bytes) { Send(heci, {0, 0, std::move(bytes)}); }

// The client has room for one more message.
void SendFlowControl(const HECIConnection& connection) {
    SendBus(connection.heci, {BUS_FLOW_CONTROL, connection.me, connection.host, 0, 0, 0, 0, 0});
}

// ---- Connections -------------------------------------------------------------------------------

void HECIHostReceivePoll(void* data);

void SetPolling(HECIConnection* connection, bool on) {
    constexpr uint32_t kFlags = PollFlagRead | PollFlagRemoveAtPowerOff;
    if (on == connection->polling) {
        return;
    }
    connection->polling =
        on && Poll_Callback(PollMaskMain, kFlags, HECIHostReceivePoll, connection, PollDevice,
                            connection->fd, connection->heci->lock) == PollSuccess;
    if (!on) {
        Poll_CallbackRemove(PollMaskMain, kFlags, HECIHostReceivePoll, connection, PollDevice);
    }
}

void CloseHost(HECIConnection* connection) {
    SetPolling(connection, false);
    if (connection->fd != -1) {
        close(std::exchange(connection->fd, -1));
    }
}

void Release(HECIConnection* connection) {
    CloseHost(connection);
    if (connection->me != 0) {
        connection->heci->clients[connection->me].numConnections--;
    }
    connection->me = 0;
    connection->credits = 0;
    connection->disconnecting = false;
    connection->partial.clear();
}

// The engine ends the connection; the guest confirms.
void HECIDisconnectClient(HECIConnection* connection) {
    CloseHost(connection);
    connection->partial.clear();
    if (!std::exchange(connection->disconnecting, true)) {
        SendBus(connection->heci, {BUS_DISCONNECT, connection->me, connection->host, 0});
    }
}

// Takes one message of the host's, if there is one.
void Receive(HECIConnection* connection) {
    HECIState* const heci = connection->heci;
    SetPolling(connection, false);
    if (connection->credits == 0 || connection->fd == -1) {
        return;
    }
    std::vector<uint8_t> bytes(heci->clients[connection->me].properties.maxMessageLength);
    const ssize_t length = HECIHost_Read(connection->fd, bytes.data(), bytes.size());
    if (length >= 0) {
        bytes.resize(static_cast<size_t>(length));
        connection->credits--;
        Send(heci, {connection->host, connection->me, std::move(bytes)});
    } else if (errno != EAGAIN) {
        const int error = errno;
        GUEST_LOG("HECI read %zd returned %zd error %s\n", bytes.size(), length, strerror(error));
        HECIDisconnectClient(connection);
        return;
    }
    SetPolling(connection, connection->credits != 0);
}

void HECIHostReceivePoll(void* data) {
    auto* const connection = static_cast<HECIConnection*>(data);
    connection->polling = false;  // the callback was for once
    Receive(connection);
}

void SendToClient(HECIConnection* connection, std::span<const uint8_t> bytes) {
    if (connection->polling) {
        Receive(connection);
    }
    if (connection->fd == -1) {
        return;
    }
    const ssize_t length = HECIHost_Write(connection->fd, bytes.data(), bytes.size());
    if (length < 0 || static_cast<size_t>(length) != bytes.size()) {
        const int error = errno;
        GUEST_LOG("HECI write %zd returned %zd error %s\n", bytes.size(), length, strerror(error));
        HECIDisconnectClient(connection);
        return;
    }
    SendFlowControl(*connection);
}

ConnectStatus ConnectHost(HECIConnection* connection, const HECIClient& client) {
    const int fd = HECIHost_Open();
    if (fd == -1) {
        const int error = errno;
        GUEST_LOG("Cannot open \"%s\": %s.\n", kHECIHostPath, strerror(error));
    } else if (HECIHost_Connect(fd, client.properties.protocol)) {
        connection->fd = fd;
        return CONNECT_DONE;
    } else {
        const int error = errno;
        GUEST_LOG("HECI ioctl(IOCTL_HECI_CONNECT_CLIENT) failed: %s.\n", strerror(error));
        close(fd);
    }
    GUEST_LOG("HECI connect failed\n");
    return CONNECT_REFUSED;
}

ConnectStatus Connect(HECIState* heci, uint8_t me, uint8_t host) {
    HECIClient& client = heci->clients[me];
    HECIConnection& connection = heci->connections[host];
    if (me == 0) {
        return CONNECT_REFUSED;
    }
    if (!client.valid) {
        return CONNECT_NO_CLIENT;
    }
    if (client.properties.fixedAddress != 0) {
        return CONNECT_REFUSED;
    }
    if (client.numConnections >= client.properties.maxConnections) {
        return CONNECT_TOO_MANY;
    }
    if (host == 0 || connection.me != 0) {
        return connection.me == me && host != 0 ? CONNECT_ALREADY : CONNECT_REFUSED;
    }
    const ConnectStatus status = ConnectHost(&connection, client);
    if (status == CONNECT_DONE) {
        connection.me = me;
        client.numConnections++;
    }
    return status;
}

// ---- From the guest ----------------------------------------------------------------------------

// The connection that a bus message names, or null.
HECIConnection* FindConnection(HECIState* heci, std::span<const uint8_t> bytes) {
    HECIConnection& connection = heci->connections[bytes[2]];
    return bytes[2] != 0 && bytes[1] != 0 && connection.me == bytes[1] ? &connection : nullptr;
}

void Answer(HECIState* heci, std::span<const uint8_t> request) {
    const auto command = static_cast<uint8_t>(request[0] | BUS_RESPONSE);
    HECIConnection* const connection = FindConnection(heci, request);
    switch (request[0]) {
        case BUS_START:
            if (request[3] == 1) {
                SendBus(heci, {command, 1, request[2], 1});
            } else {
                SendBus(heci, {command, 0, 0, 1});
            }
            break;
        case BUS_STOP:
            SendBus(heci, {command, 0, 0, 0});
            break;
        case BUS_ENUMERATE: {
            std::vector<uint8_t> answer = {command, 0, 0, 0};
            answer.insert(answer.end(), heci->clientMap.begin(), heci->clientMap.end());
            SendBus(heci, std::move(answer));
            break;
        }
        case BUS_PROPERTIES: {
            const HECIClient& client = heci->clients[request[1]];
            std::vector<uint8_t> answer(4 + sizeof client.properties);
            answer[0] = command;
            answer[1] = request[1];
            answer[2] = !client.valid;
            memcpy(&answer[4], &client.properties, sizeof client.properties);
            SendBus(heci, std::move(answer));
            break;
        }
        case BUS_CONNECT: {
            const ConnectStatus status = Connect(heci, request[1], request[2]);
            SendBus(heci, {command, request[1], request[2], status});
            if (status == CONNECT_DONE) {
                SendFlowControl(heci->connections[request[2]]);
            }
            break;
        }
        case BUS_DISCONNECT:
            if (connection != nullptr) {
                Release(connection);
                SendBus(heci, {command, request[1], request[2], 0});
            }
            break;
        case BUS_FLOW_CONTROL:
            if (connection != nullptr && !connection->disconnecting && connection->credits++ == 0) {
                Receive(connection);
            }
            break;
        case BUS_RESET_CONNECTION:
            if (connection != nullptr) {
                connection->partial.clear();
                connection->credits = 0;
            }
            break;
        case BUS_DISCONNECTED:
            if (connection != nullptr && connection->disconnecting && request[3] == 0) {
                Release(connection);
            }
            break;
        default:
            break;
    }
}

bool IsBusMessage(std::span<const uint8_t> bytes) {
    constexpr uint8_t kShort[] = {
        BUS_START,   BUS_STOP,       BUS_ENUMERATE,        BUS_PROPERTIES,
        BUS_CONNECT, BUS_DISCONNECT, BUS_RESET_CONNECTION, BUS_DISCONNECTED};
    return (bytes.size() == 4 && std::ranges::find(kShort, bytes[0]) != std::end(kShort)) ||
           (bytes.size() == 8 && bytes[0] == BUS_FLOW_CONTROL);
}

// One piece of a message.
void Accept(HECIState* heci, const Header& header, const uint32_t* payload) {
    HECIConnection* const connection = &heci->connections[header.host];
    const bool isBus = header.host == 0;
    if (isBus ? header.me != 0 : header.me == 0 || header.me != connection->me) {
        if (isBus) {
            HECIMeReset(heci);
        }
        return;
    }
    if (!isBus && connection->disconnecting) {
        return;
    }
    const size_t limit =
        isBus ? kLongestBusMessage : heci->clients[header.me].properties.maxMessageLength;
    if ((!header.complete && header.length % sizeof *payload != 0) ||
        connection->partial.size() + header.length > limit) {
        if (isBus) {
            connection->partial.clear();
            HECIMeReset(heci);
        } else {
            HECIDisconnectClient(connection);
        }
        return;
    }
    const auto* const bytes = reinterpret_cast<const uint8_t*>(payload);
    connection->partial.insert(connection->partial.end(), bytes, bytes + header.length);
    if (!header.complete) {
        return;
    }
    const std::vector<uint8_t> message = std::exchange(connection->partial, {});
    if (!isBus) {
        SendToClient(connection, message);
    } else if (IsBusMessage(message)) {
        Answer(heci, message);
    } else {
        HECIMeReset(heci);
    }
}

void ProcessHostBuffer(HECIState* heci) {
    const uint32_t end = heci->host.writeIndex;
    if (end > kDepth) {
        HECIMeReset(heci);
        return;
    }
    for (uint32_t next = 0; next < end && !heci->me.Has(kReset);) {
        const Header header = Header::Parse(heci->hostBuffer[next]);
        if (header.Dwords() > end - next) {
            HECIMeReset(heci);
            return;
        }
        Accept(heci, header, heci->hostBuffer.data() + next + 1);
        next += header.Dwords();
    }
}

// ---- Accesses ----------------------------------------------------------------------------------

void ForgetMessages(HECIState* heci) {
    heci->queue.clear();
    heci->numSent = 0;
    for (HECIConnection& connection : heci->connections) {
        Release(&connection);
    }
}

void ResetHost(HECIState* heci) {
    GUEST_WARNING("XXX HECI host reset\n");
    heci->host.flags &= ~kReady;
    heci->host.readIndex = heci->host.writeIndex = 0;
    heci->me.flags = (heci->me.flags & ~kReset) | kReady;
    heci->me.readIndex = heci->me.writeIndex = 0;
    ForgetMessages(heci);
    heci->host.flags |= kInterruptStatus;
}

void WriteHostControl(HECIState* heci, uint32_t value) {
    constexpr uint32_t kWritten = kInterruptEnable | kInterruptGenerate | kReady | kReset;
    const bool wasReset = heci->host.Has(kReset);
    uint32_t status = heci->host.flags & kInterruptStatus;
    if ((value & kInterruptStatus) != 0) {
        status = 0;
    }
    heci->host.flags = (value & kWritten) | status;
    if (!wasReset && heci->host.Has(kReset)) {
        ResetHost(heci);
    }
    if (heci->host.Has(kInterruptGenerate)) {
        heci->host.flags &= ~kInterruptGenerate;
        if (!heci->host.Has(kReset) && !heci->me.Has(kReset) && heci->host.writeIndex != 0) {
            ProcessHostBuffer(heci);
            heci->host.writeIndex = 0;
            heci->host.flags |= kInterruptStatus;
        }
        HECIDeliverMeMessage(heci);
    }
    SetLine(heci);
}

uint32_t ReadRegister(HECIState* heci, uint32_t offset) {
    switch (offset) {
        case REG_HOST_WINDOW:
            return 0;
        case REG_HOST_CONTROL:
            return heci->host.Get();
        case REG_ME_WINDOW:
            if (!heci->me.Has(kReady)) {
                return UINT32_MAX;
            }
            return heci->me.readIndex < heci->me.writeIndex ? heci->meBuffer[heci->me.readIndex++]
                                                            : 0;
        case REG_ME_CONTROL:
            return heci->me.Get();
        default:
            return UINT32_MAX;
    }
}

void HECIMMIOAccess(void* data, uint64_t busAddress, uint32_t size, uint32_t direction,
                    void* buffer) {
    auto* const heci = static_cast<HECIState*>(data);
    const uint32_t offset = busAddress % kPageSize;
    const bool isRead = (direction & PHYSMEM_DIRECTION_READ) != 0;
    uint32_t value;
    if (size != sizeof value) {
        if (isRead) {
            memset(buffer, 0xFF, size);
        }
        return;
    }
    if (isRead) {
        value = ReadRegister(heci, offset);
        memcpy(buffer, &value, sizeof value);
        return;
    }
    memcpy(&value, buffer, sizeof value);
    if (offset == REG_HOST_CONTROL) {
        WriteHostControl(heci, value);
    } else if (offset == REG_HOST_WINDOW && heci->me.Has(kReady)) {
        if (heci->host.writeIndex < kDepth) {
            heci->hostBuffer[heci->host.writeIndex] = value;
        }
        heci->host.writeIndex = std::min(heci->host.writeIndex + 1, kOverflow);
    }
}

// ---- Configuration space -----------------------------------------------------------------------

void MapRegisters(HECIState* heci) {
    if (heci->mapping != 0) {
        PhysMem_UnmapRegion(std::exchange(heci->mapping, 0));
    }
    if ((heci->config.command & kPCICommandMemory) != 0) {
        heci->mapping = PhysMem_MapRegion(heci->region, heci->config.bars[0] >> kPageShift,
                                          PHYSMEM_PRIORITY_DEVICE);
    }
}

void HECIConfigAccess(uint32_t address, PCIConfigFlags flags, uint32_t* value, void* context) {
    constexpr uint16_t kWritableCommand = kPCICommandIO | kPCICommandMemory | kPCICommandBusMaster;
    constexpr uint8_t kWritableLatency = 0xF0;
    auto* const heci = static_cast<HECIState*>(context);
    PCIConfigHeader& config = heci->config;
    const uint32_t offset = PCI_DwordOffset(address);
    if (!PCI_IsWrite(flags)) {
        *value = PCI_ReadImage(config, offset);
        return;
    }
    const PCIConfigHeader old = config;
    switch (offset) {
        case PCI_REG_COMMAND:
            config.command = *value & kWritableCommand;
            break;
        case PCI_REG_CACHE_LINE:
            config.latencyTimer = *value >> 8 & kWritableLatency;
            break;
        case PCI_REG_BAR0:
            config.bars[0] = *value & ~static_cast<uint32_t>(kPageSize - 1);
            break;
        case PCI_REG_INTERRUPT:
            config.interruptLine = static_cast<uint8_t>(*value);
            break;
        default:
            break;
    }
    if (((old.command ^ config.command) & kPCICommandMemory) != 0 ||
        old.bars[0] != config.bars[0]) {
        MapRegisters(heci);
    }
}

void InitConfig(HECIState* heci) {
    constexpr int32_t kDefaultDeviceId = 0x2A74;
    heci->config = {
        .vendorId = kPCIVendorIntel,
        .deviceId = static_cast<uint16_t>(
            ConfigDB_GetInt32(kDefaultDeviceId, "%s.deviceID", heci->name.c_str())),
        .classRevision = 0x07800007,
        .subsystemVendorId = kPCIVendorSystem,
        .subsystemId = 0x1976,
        .interruptLine = 0xFF,
        .interruptPin = 1,
        .minGrant = 6,
        .maxLatency = 0xFF,
    };
}

// ---- Reset -------------------------------------------------------------------------------------

void HECIReset(Device* device) {
    auto* const heci = static_cast<HECIState*>(device);
    ForgetMessages(heci);
    heci->host = {};
    heci->me = kMEAtStart;
    SetLine(heci);
    InitConfig(heci);
    MapRegisters(heci);
}

// ---- Checkpoint --------------------------------------------------------------------------------
//
// The host's connections end with the process, so a restored guest finds the engine in reset.

int32_t HECICheckpoint(CheckpointState* state, void* data) {
    auto* const heci = static_cast<HECIState*>(data);
    const bool restoring = Checkpoint_IsRestoring();
    uint32_t host = heci->host.Get();
    uint32_t me = heci->me.Get();
    Checkpoint_Uint8(state, "pci.intrLine", &heci->config.interruptLine);
    Checkpoint_Uint16(state, "pci.commandReg", &heci->config.command);
    Checkpoint_Uint8(state, "pci.latencyTimer", &heci->config.latencyTimer);
    Checkpoint_Uint32(state, "pci.base10", &heci->config.bars[0]);
    Intr_CheckpointLine(state, heci->line, "irq", &heci->lineLevel);
    Checkpoint_Uint32(state, "hcsr", &host);
    Checkpoint_Uint32(state, "mecsr", &me);
    Checkpoint_Block(state, "hbuf", heci->hostBuffer.data(), sizeof heci->hostBuffer);
    Checkpoint_Block(state, "mebuf", heci->meBuffer.data(), sizeof heci->meBuffer);
    if (restoring) {
        heci->host.Set(host);
        if (heci->host.writeIndex > kOverflow) {
            return CHECKPOINT_FAILED;
        }
        MapRegisters(heci);
        HECIMeReset(heci);
    }
    return CHECKPOINT_DONE;
}

// ---- Power-on ----------------------------------------------------------------------------------

void HECIPowerOff(Device* device) {
    auto* const heci = static_cast<HECIState*>(device);
    for (HECIConnection& connection : heci->connections) {
        CloseHost(&connection);
    }
    if (heci->mapping != 0) {
        PhysMem_UnmapRegion(heci->mapping);
    }
    Intr_Lower(heci->line, &heci->lineLevel);
    PCI_UnregisterDevice(heci);
    Device_DefaultPowerOff(heci);
}

constexpr DeviceOps kDeviceOps = {.powerOff = HECIPowerOff, .reset = HECIReset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = HECICheckpoint};

bool ReadClients(HECIState* heci, int fd) {
    if (!HECIHost_Enumerate(fd, &heci->clientMap)) {
        const int error = errno;
        Msg_AppendFormatted(
            "@&!*@*@(msg.heciLinux.enumerateFailed)Failed to enumerate ME clients: %s.\n",
            strerror(error));
        return false;
    }
    for (size_t i = 0; i < heci->clients.size(); i++) {
        HECIClient& client = heci->clients[i];
        client.valid = (heci->clientMap[i / 8] >> i % 8 & 1) != 0;
        if (client.valid &&
            !HECIHost_GetProperties(fd, static_cast<uint8_t>(i), &client.properties)) {
            const int error = errno;
            Msg_AppendFormatted(
                "@&!*@*@(msg.heciLinux.clientPropFailed)Failed to query properties for ME client "
                "%d: %s.\n",
                static_cast<int>(i), strerror(error));
            return false;
        }
    }
    return true;
}

bool FindClients(HECIState* heci) {
    const int fd = HECIHost_Open();
    if (fd == -1) {
        const int error = errno;
        Msg_AppendFormatted("@&!*@*@(msg.heciLinux.openFailed)Cannot open \"%s\": %s.\n",
                            kHECIHostPath, strerror(error));
        return false;
    }
    const bool found = ReadClients(heci, fd);
    close(fd);
    return found;
}

bool Start(HECIState* heci) {
    if (PCI_RegisterDevice(HECIConfigAccess, heci, heci, &heci->line, PCIHandle::None()) ==
        nullptr) {
        Msg_AppendFormatted("@&!*@*@(msg.heci.noPCI)Too many PCI devices.\n");
        return false;
    }
    heci->region = PhysMem_CreateUserMMIORegion(1, 0, "heci", HECIMMIOAccess, heci->lock, heci);
    if (heci->region == kPhysMemNoRegion) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.heci.noMemIO)Failed to allocate memory-mapped I/O region.\n");
    } else if (FindClients(heci)) {
        return true;
    }
    PCI_UnregisterDevice(heci);
    return false;
}

bool HECI_PowerOn(const std::string&, int, Device** device) {
    auto heci = std::make_unique<HECIState>(&kDeviceOps);
    heci->lock = Device_GetDefaultLock();
    heci->checkpointOps = &kCheckpointOps;
    InitConfig(heci.get());
    Intr_InitLine(&heci->lineLevel);
    if (!Start(heci.get())) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.heci.createAdapter)Failed to initialize HECI device.\n");
        return false;
    }
    *device = heci.release();
    Device_Register(*device);
    return true;
}

}  // namespace

ADAPTER_CLASS_FUNCTIONS(heci, nullptr, HECI_PowerOn, nullptr);
