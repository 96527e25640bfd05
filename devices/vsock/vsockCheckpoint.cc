#include "devices/vsock/vsockCheckpoint.h"

#include <algorithm>
#include <chrono>

#include "devices/vsock/vsockSocket.h"
#include "lib/log/log.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr uint16_t kStream = 1;
constexpr auto kMaxRemaining = milliseconds(60'000);

std::vector<std::pair<VSockSocket*, Clock::duration>> remaining;  // during a stun

void MoveNotify(const CheckpointItems& item, VSockNotify* notify) {
    item("notifyOps", &notify->kind);
    if (notify->kind == VSockNotifyKind::None) {
        return;
    }
    item("peerWaitingWrite", &notify->peerWaitsForRoom);
    item("peerWaitingWriteDetected", &notify->peerWaitSeen);
    item("writeNotifyWindow", &notify->window);
    item("writeNotifyMinWindow", &notify->minWindow);
    if (notify->kind != VSockNotifyKind::Packets) {
        return;
    }
    item("produceQGeneration", &notify->produceGeneration);
    item("consumeQGeneration", &notify->consumeGeneration);
    item("peerWaitingRead", &notify->peerWaitsForData);
    item("sentWaitingRead", &notify->toldWaitingForData);
    item("sentWaitingWrite", &notify->toldWaitingForRoom);
    item("peerWaitingReadInfo.generation", &notify->peerDataPlace.generation);
    item("peerWaitingReadInfo.offset", &notify->peerDataPlace.offset);
    item("peerWaitingWriteInfo.generation", &notify->peerRoomPlace.generation);
    item("peerWaitingWriteInfo.offset", &notify->peerRoomPlace.offset);
}

// What both directions move. `*handle` is that of the queues, or none.
bool MoveSocket(const CheckpointItems& item, VSockSocket* socket, VMCIHandle* handle, bool* isChild,
                uint64_t* timeout) {
    uint16_t type = kStream;
    const bool ok =
        item("type", &type) && type == kStream && item("backlogMax", &socket->backlog) &&
        item("state", &socket->state) && item("shutdown", &socket->shutdown) &&
        item("peerShutdown", &socket->peerShutdown) && item("local.port", &socket->local.port) &&
        item("remote.port", &socket->remote.port) && item("queuePairSize", &socket->queueSize) &&
        item("child", isChild) && item("qpair.context", &handle->context) &&
        item("qpair.resource", &handle->resource) && item("timeoutRemaining", timeout);
    MoveNotify(item, &socket->notify);
    return ok;
}

bool SaveOne(CheckpointState* state, int index, const VSockRef& socket) {
    VMCIHandle handle = socket->queuePair != nullptr ? socket->queuePair->handle : kVMCINoHandle;
    bool isChild = socket->listener != nullptr;
    uint64_t timeout = 0;
    for (const auto& [pending, time] : remaining) {
        if (pending == socket.get()) {
            timeout = static_cast<uint64_t>(
                std::max<int64_t>(std::chrono::duration_cast<milliseconds>(time).count(), 0));
        }
    }
    const CheckpointItems item(state, index);
    auto rest = static_cast<uint32_t>(socket->rest.size() - socket->restRead);
    return MoveSocket(item, socket.get(), &handle, &isChild, &timeout) && item("restLen", &rest) &&
           (rest == 0 ||
            Checkpoint_Block(state, {"rest", index}, socket->rest.data() + socket->restRead, rest));
}

VSockRef RestoreOne(CheckpointState* state, int index) {
    constexpr uint32_t kMaxRest = 1 << 20;
    auto socket = std::make_shared<VSockSocket>();
    VMCIHandle handle = kVMCINoHandle;
    bool isChild = false;
    uint64_t timeout = 0;
    uint32_t rest = 0;
    const CheckpointItems item(state, index);
    if (!MoveSocket(item, socket.get(), &handle, &isChild, &timeout) || !item("restLen", &rest) ||
        rest > kMaxRest || socket->notify.kind > VSockNotifyKind::QueueState) {
        return nullptr;
    }
    socket->rest.resize(rest);
    if (rest != 0 && !Checkpoint_Block(state, {"rest", index}, socket->rest.data(), rest)) {
        return nullptr;
    }
    socket->local.context = kVMCIHostContext;
    if (socket->state != VSockState::Listening) {
        socket->remote.context = VMCIDevice_GetContextId();
    }
    if (isChild) {
        for (const VSockRef& item2 : VSockSockets()) {
            if (item2->state == VSockState::Listening && item2->local.port == socket->local.port) {
                socket->listener = item2.get();
            }
        }
        if (socket->listener == nullptr) {
            Log("Failed to find parent socket bound to %u:%u.\n", socket->local.context,
                socket->local.port);
            return nullptr;
        }
        socket->deadline = Clock::now();
        remaining.emplace_back(
            socket.get(),
            std::min<milliseconds>(milliseconds(std::min<uint64_t>(timeout, kMaxRemaining.count())),
                                   kMaxRemaining));
    }
    if (handle != kVMCINoHandle) {
        socket->queuePair = VMCIQueuePair_Attach(handle);
        if (socket->queuePair != nullptr &&
            (socket->queuePair->ProduceSize() != socket->queueSize ||
             socket->queuePair->ConsumeSize() != socket->queueSize)) {
            return nullptr;
        }
    }
    return socket;
}

}  // namespace

bool VSockCheckpoint_SaveRestore(CheckpointState* state) {
    std::list<VSockRef>& sockets = VSockSockets();
    auto count = static_cast<uint32_t>(sockets.size());
    if (!Checkpoint_IsRestoring()) {
        // Listeners come first: connections that are being made look for theirs.
        // Nobody would take up what the process itself is connecting, or has only given a port.
        std::list<VSockRef> ordered = sockets;
        std::erase_if(ordered, [](const VSockRef& socket) {
            return socket->state == VSockState::Unconnected ||
                   (socket->state == VSockState::Connecting && socket->listener == nullptr);
        });
        count = static_cast<uint32_t>(ordered.size());
        ordered.sort([](const VSockRef& a, const VSockRef& b) {
            return (a->state == VSockState::Listening) > (b->state == VSockState::Listening);
        });
        bool ok = Checkpoint_Item(state, "numSockets", &count);
        for (int index = 0; const VSockRef& socket : ordered) {
            ok = ok && SaveOne(state, index++, socket);
        }
        return ok;
    }
    if (!Checkpoint_Item(state, "numSockets", &count)) {
        return false;
    }
    remaining.clear();
    for (uint32_t i = 0; i < count; i++) {
        VSockRef socket = RestoreOne(state, static_cast<int>(i));
        if (socket == nullptr) {
            return false;
        }
        sockets.push_back(std::move(socket));
    }
    return true;
}

void VSockCheckpoint_Sync() {
    const Clock::time_point now = Clock::now();
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_STUNNING) {
        remaining.clear();
        for (const VSockRef& socket : VSockSockets()) {
            if (socket->state == VSockState::Connecting) {
                remaining.emplace_back(socket.get(), socket->deadline - now);
            }
        }
        return;
    }
    for (const VSockRef& socket : VSockSockets()) {
        for (const auto& [pending, time] : remaining) {
            if (pending == socket.get()) {
                socket->deadline = now + time;
            }
        }
    }
    remaining.clear();
    VSockWatchDeadlines();
}
