// The device "vsock": sockets to programs in the guest, for the whole process, and for management
// clients through the module VSock.
//
// Clients listen, or connect to a program in the guest that does.
#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>
#include <vector>

#include "devices/crosstalk/vmci.h"
#include "devices/vsock/asyncVmciSocket.h"
#include "devices/vsock/vsockCheckpoint.h"
#include "devices/vsock/vsockSocket.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/misc/err.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zoradRequest.h"
#include "zorad/modules/VSock.h"

namespace {

constexpr int32_t kMaxRead = 16 << 20;
constexpr size_t kMaxSockets = 256;

// A client's socket, and its entry in the fields that clients see.
struct Socket {
    AsyncSocket* asock = nullptr;
    VSockFields::VSocket entry;
    ZoradRequest connect;  // until there is a connection
    ZoradRequest read;
    std::vector<uint8_t> buffer;  // of the read
};

struct VSockDevice : Device {
    using Device::Device;
    std::vector<std::unique_ptr<Socket>> sockets;
};
VSockDevice* vsockDevice = nullptr;

void GetFields(Device* device, VSockFields* fields) {
    fields->sockets.clear();
    for (const auto& socket : static_cast<VSockDevice*>(device)->sockets) {
        fields->sockets.push_back(socket->entry);
    }
}

// The socket, or null with a message.
Socket* Find(int32_t id) {
    const auto socket = std::ranges::find_if(
        vsockDevice->sockets, [=](const auto& item) { return item->entry.id == id; });
    if (socket == vsockDevice->sockets.end()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vsock.invalidId)%d does not correspond to a valid vSocket.", id);
        return nullptr;
    }
    return socket->get();
}

// Answers what will not end any more.
void EndRequests(Socket* socket, const MsgList& why) {
    for (ZoradRequest* const waiting : {&socket->connect, &socket->read}) {
        if (const ZoradRequest request = std::exchange(*waiting, {})) {
            Zorad_ReplyError(request, why);
        }
    }
}

void OnError(AsyncSocketError error, AsyncSocket* asock, void* data) {
    auto* const socket = static_cast<Socket*>(data);
    socket->entry.state = VSockFields::VSOCK_STATE_DISCONNECTED;
    socket->entry.error = error;
    AsyncSocket_Close(asock);
    socket->asock = nullptr;
    EndRequests(socket,
                MsgList_Create("@&!*@*@(msg.vsock.error)An error occurred on vSocket %d: %d.",
                               socket->entry.id, static_cast<int>(error)));
    VSock_Publish();
}

Socket* Add(AsyncSocket* asock, VSockFields::State state) {
    auto socket = std::make_unique<Socket>();
    socket->asock = asock;
    socket->entry = {
        .id = AsyncSocket_GetID(asock), .state = state, .localPort = -1, .remotePort = -1};
    uint32_t port;
    if (AsyncSocket_GetLocalVsockAddr(asock, nullptr, &port) == ASOCKERR_SUCCESS) {
        socket->entry.localPort = static_cast<int32_t>(port);
    }
    if (AsyncSocket_GetRemoteVsockAddr(asock, nullptr, &port) == ASOCKERR_SUCCESS) {
        socket->entry.remotePort = static_cast<int32_t>(port);
    }
    AsyncSocket_SetErrorFn(asock, OnError, socket.get());
    vsockDevice->sockets.push_back(std::move(socket));
    return vsockDevice->sockets.back().get();
}

// Closed ones stay in the list until the client has seen why, so the guest can't add any number.
void OnAccept(AsyncSocket* asock, void*) {
    if (vsockDevice->sockets.size() >= kMaxSockets) {
        GUEST_LOG("VSock: Too many sockets for clients.\n");
        AsyncSocket_Close(asock);
        return;
    }
    Add(asock, VSockFields::VSOCK_STATE_CONNECTED);
    VSock_Publish();
}

AsyncSocketPollParams PollParams() {
    return {.flags = PollFlagNoVMLock, .lock = Device_GetDefaultLock()};
}

// ---- What clients ask for ----------------------------------------------------------------------

bool Listen(Device*, int32_t port) {
    const AsyncSocketPollParams poll = PollParams();
    int error;
    AsyncSocket* const asock =
        AsyncSocketQEV_Listen(static_cast<uint32_t>(port), OnAccept, nullptr, &poll, &error);
    if (asock == nullptr) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.vsock.listenFailed)Failed to listen on vSocket port %u: %s (%d).",
            static_cast<uint32_t>(port), Err_ErrnoToString(error), error);
        return false;
    }
    Add(asock, VSockFields::VSOCK_STATE_LISTENING);
    VSock_Publish();
    return true;
}

void OnConnected(AsyncSocket* asock, void*) {
    Socket* const socket = Find(AsyncSocket_GetID(asock));
    uint32_t port;
    if (AsyncSocket_GetLocalVsockAddr(asock, nullptr, &port) == ASOCKERR_SUCCESS) {
        socket->entry.localPort = static_cast<int32_t>(port);
    }
    socket->entry.state = VSockFields::VSOCK_STATE_CONNECTED;
    VSock_Publish();
    Zorad_ReplyDone(std::exchange(socket->connect, {}));
}

void Connect(Device*, const ZoradRequest& request, int32_t port) {
    const AsyncSocketPollParams poll = PollParams();
    int error;
    AsyncSocket* const asock =
        AsyncSocketQEV_Connect(static_cast<uint32_t>(port), OnConnected, nullptr, &poll, &error);
    if (asock == nullptr) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.vsock.connectFailed)Failed to connect to vSocket "
                                    "port %u: %s (%d).",
                                    static_cast<uint32_t>(port), Err_ErrnoToString(error), error));
    }
    Add(asock, VSockFields::VSOCK_STATE_CONNECTING)->connect = request;
    VSock_Publish();
}

void OnRead(void*, int, AsyncSocket* asock, void* data) {
    auto* const socket = static_cast<Socket*>(data);
    AsyncSocket_CancelRecvEx(asock, nullptr, nullptr, nullptr, true);
    socket->entry.recvBuf = std::move(socket->buffer);
    VSock_Publish();
    Zorad_ReplyDone(std::exchange(socket->read, {}));
}

void Read(Device*, const ZoradRequest& request, int32_t id, int32_t length) {
    Socket* const socket = Find(id);
    if (socket == nullptr) {
        return Zorad_ReplyError(request);
    }
    if (socket->read) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.vsock.recvPending)vSocket %d already has a read "
                                    "operation in progress.",
                                    id));
    }
    if (socket->entry.state != VSockFields::VSOCK_STATE_CONNECTED) {
        return Zorad_ReplyError(
            request,
            MsgList_Create("@&!*@*@(msg.vsock.notConnected)vSocket %d is not connected.", id));
    }
    AsyncSocketError error = ASOCKERR_INVALID;
    if (length > 0 && length <= kMaxRead) {
        socket->buffer.resize(static_cast<size_t>(length));
        error = AsyncSocket_Recv(socket->asock, socket->buffer.data(), length, OnRead, socket);
    }
    if (error != ASOCKERR_SUCCESS) {
        return Zorad_ReplyError(
            request,
            MsgList_Create("@&!*@*@(msg.vsock.recvFail)Failed to receive from vSocket %d: %d.", id,
                           static_cast<int>(error)));
    }
    socket->read = request;
}

struct Write {
    std::vector<uint8_t> data;
    ZoradRequest request;
    int32_t id;
};

void OnWritten(const void*, int length, AsyncSocket*, void* data) {
    const std::unique_ptr<Write> write(static_cast<Write*>(data));
    if (length == static_cast<int>(write->data.size())) {
        return Zorad_ReplyDone(write->request);
    }
    Zorad_ReplyError(
        write->request,
        MsgList_Create("@&!*@*@(msg.vsock.closed)vSocket %d has been closed.", write->id));
}

void StartWrite(Device*, const ZoradRequest& request, int32_t id,
                const std::vector<uint8_t>& data) {
    Socket* const socket = Find(id);
    if (socket == nullptr) {
        return Zorad_ReplyError(request);
    }
    auto write = std::make_unique<Write>(Write{data, request, id});
    const AsyncSocketError error =
        AsyncSocket_Send(socket->asock, write->data.data(), static_cast<int>(write->data.size()),
                         OnWritten, write.get());
    if (error != ASOCKERR_SUCCESS) {
        return Zorad_ReplyError(
            request, MsgList_Create("@&!*@*@(msg.vsock.sendFail)Failed to send to vSocket %d: %d.",
                                    id, static_cast<int>(error)));
    }
    write.release();
}

void CloseSocket(std::unique_ptr<Socket> socket) {
    if (socket->asock != nullptr) {
        AsyncSocket_Close(socket->asock);
    }
    EndRequests(socket.get(), MsgList_Create("@&!*@*@(msg.vsock.closed)vSocket %d has been closed.",
                                             socket->entry.id));
}

bool Close(Device*, int32_t id) {
    Socket* const socket = Find(id);
    if (socket == nullptr) {
        return false;
    }
    auto& sockets = vsockDevice->sockets;
    const auto place =
        std::ranges::find_if(sockets, [=](const auto& item) { return item.get() == socket; });
    std::unique_ptr<Socket> closed = std::move(*place);
    sockets.erase(place);
    VSock_Publish();
    CloseSocket(std::move(closed));
    return true;
}

// ---- The device --------------------------------------------------------------------------------

void CloseAll(Device*) {
    for (auto& socket : std::exchange(vsockDevice->sockets, {})) {
        CloseSocket(std::move(socket));
    }
    VSock_Publish();
}

void PowerOff(Device* device) {
    {
        const RecLockScope lock(device->lock);
        CloseAll(device);
        VSock_Stop();
        vsockDevice = nullptr;
    }
    Device_DefaultPowerOff(device);
}

int32_t Checkpoint(CheckpointState* state, void* data) {
    if (Checkpoint_IsRestoring() && Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_DONE;  // it came with a VMCI device that was plugged in
    }
    auto* const device = static_cast<VSockDevice*>(data);
    const RecLockScope lock(device->lock);
    if (!VSockCheckpoint_SaveRestore(state)) {
        return CHECKPOINT_FAILED;
    }
    const AsyncSocketPollParams poll = PollParams();
    if (!Checkpoint_IsRestoring()) {
        std::vector<AsyncSocket*> open;
        for (const auto& socket : device->sockets) {
            if (socket->asock != nullptr && !socket->connect) {
                open.push_back(socket->asock);
            }
        }
        auto count = static_cast<uint32_t>(open.size());
        bool ok = Checkpoint_Item(state, "numZoradSockets", &count);
        for (int index = 0; AsyncSocket * asock : open) {
            ok = ok && AsyncSocketQEV_Checkpoint(&asock, nullptr, nullptr, &poll, state, index++);
        }
        return ok ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
    }
    uint32_t count = 0;
    Checkpoint_Item(state, "numZoradSockets", &count);
    for (uint32_t i = 0; i < count; i++) {
        AsyncSocket* asock = nullptr;
        if (!AsyncSocketQEV_Checkpoint(&asock, OnAccept, nullptr, &poll, state,
                                       static_cast<int>(i))) {
            return CHECKPOINT_FAILED;
        }
        Add(asock, AsyncSocket_GetState(asock) == AsyncSocketConnected
                       ? VSockFields::VSOCK_STATE_CONNECTED
                       : VSockFields::VSOCK_STATE_LISTENING);
    }
    VSock_Publish();
    return CHECKPOINT_DONE;
}

int32_t Sync(CheckpointState*, void* data) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORE_SYNC) {
        VSockDropOrphans();
    }
    VSockCheckpoint_Sync();
    std::vector<AsyncSocket*> open;  // a callback may close one
    for (const auto& socket : static_cast<VSockDevice*>(data)->sockets) {
        if (socket->asock != nullptr) {
            open.push_back(socket->asock);
            AsyncSocket_AddRef(socket->asock);
        }
    }
    for (AsyncSocket* const asock : open) {
        AsyncSocketQEV_Sync(asock);
        AsyncSocket_Release(asock);
    }
    return CHECKPOINT_DONE;
}

constexpr DeviceOps kDeviceOps = {.powerOff = PowerOff, .reset = CloseAll};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};

bool VSock_PowerOn() {
    if (!VMCIDevice_IsPresent()) {
        return true;
    }
    const int32_t result = VSock_Start();
    if (result != VMCI_SUCCESS) {
        VSock_Stop();
        Log("VSock: Failed to start (%d).\n", result);
        return false;
    }
    vsockDevice = new VSockDevice("vsock", &kDeviceOps);
    vsockDevice->lock = Device_GetDefaultLock();
    vsockDevice->checkpointOps = &kCheckpointOps;
    vsockDevice->zoradClass = VSock_GetZoradClass();
    Device_Register(vsockDevice);
    return true;
}

}  // namespace

const ZoradVTable_VSock _zoradvtable_VSock = {.fieldsGet = GetFields,
                                              .Listen = {.sync = Listen},
                                              .Connect = {.async = Connect},
                                              .Read = {.async = Read},
                                              .Write = {.async = StartWrite},
                                              .Close = {.sync = Close}};

POWERON_ROW(108, "VSock", VSock_PowerOn, nullptr);
