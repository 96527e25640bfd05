/*
 * Connects the module with a user interface through commands in the tree database. A send command
 * carries a packet in and is answered when the listener has run; a recv command takes a packet
 * out, or waits for one. Packets that find no waiting command are queued up to a limit, separately
 * for drags and the clipboard. When a client goes, Forget ends its waiting command and clears what
 * was queued for it.
 */
#include <utility>

#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"
#include "management/tools/dnd/dndTransports.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// A guest can send much that nobody fetches.
constexpr size_t kMaxQueued = 16 << 20;
constexpr size_t kOverhead = 64;  // that a packet takes beside its bytes

// Writes the packet as the answer of the waiting command at `op`.
bool DnDCP_SetVmdbCmd(const std::string& op, std::span<const uint8_t> packet) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr || Vmdb_IsSet(context.get(), op) != VMDB_SUCCESS) {
        Log("%s: Expected command isn't set: %s\n", __func__, op.c_str());
        return false;
    }
    // The packet is written before the status, so whoever sees done finds the data in place.
    const VmdbError error = Vmdb_SetBinary(context.get(), op + "recv/out/data", packet);
    if (error >= 0) {
        (void)Vmdb_SetCurrentPath(context.get(), VmdbUtil_ParentPath(op));
        DnDCP_SetVmdbResultCode(context.get(), DnDCmdStatus::Done);
    } else {
        QEVVmdb_LogFailure(__func__, error);
    }
    return error >= 0;
}

}  // namespace

// Writes below the context's current path, which must be the command's element. Status and error
// details go in one transaction, so a reader never sees half of them. Busy has a fixed message and
// ignores the text. Unless the command is still in progress, it then leaves the local array.
void DnDCP_SetVmdbResultCode(VmdbCtx* context, DnDCmdStatus status, int32_t errorCode,
                             const std::string& text) {
    const auto write = [&] {
        switch (status) {
            case DnDCmdStatus::Done:
                return Vmdb_Set(context, "status", "done");
            case DnDCmdStatus::InProgress:
                return Vmdb_Set(context, "status", "inProgress");
            default:
                VMDB_TRY(Vmdb_Set(context, "status", "error"));
                VMDB_TRY(Vmdb_SetInt(context, "status/error/errCode", errorCode));
                if (status == DnDCmdStatus::Busy) {
                    return Vmdb_Set(context, "status/error/errMsg",
                                    "Another file transfer is in progress.");
                }
                return text.empty() ? VMDB_SUCCESS : Vmdb_Set(context, "status/error/errMsg", text);
        }
    };
    VmdbError error = Vmdb_BeginTransaction(context);
    if (error >= 0) {
        error = write();
        const VmdbError ended =
            Vmdb_EndTransaction(context, error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
        error = error < 0 ? error : ended;
    }
    if (error < 0) {
        QEVVmdb_LogFailure(__func__, error);
    }
    if (status != DnDCmdStatus::InProgress) {
        (void)Vmdb_LocalArrayUnset(context, Vmdb_GetCurrentPath(context), VmdbCommands::All);
    }
}

void DnDTransportVmdb::SetListener(DnDCPKind kind, Listener listener) {
    channels_[kind].listener = std::move(listener);
}

// A command waits only while the queue is empty, so handing it the new packet overtakes nothing.
// It is forgotten whether or not the write succeeds; after a failure the packet is queued.
bool DnDTransportVmdb::Transmit(DnDCPKind kind, std::span<const uint8_t> packet) {
    Channel& channel = channels_[kind];
    // The command that waits can have been taken back.
    if (!channel.waiting.empty() && DnDCP_SetVmdbCmd(std::exchange(channel.waiting, {}), packet)) {
        return true;
    }
    // The overhead makes empty packets count too: at 64 bytes apiece, 262,144 of them fill the 16
    // MiB.
    if (channel.queuedBytes + packet.size() + kOverhead > kMaxQueued) {
        return false;
    }
    channel.packets.emplace_back(packet.begin(), packet.end());
    channel.queuedBytes += packet.size() + kOverhead;
    return true;
}

void DnDTransportVmdb::Send(DnDCPKind kind, VmdbCtx* context, const std::string& op) {
    std::vector<uint8_t> packet;
    // Noted before the listener runs, for Forget to know whose queue this is.
    channels_[kind].client = QEVVmdb_GetClient(op);
    const bool ok = Vmdb_GetBinary(context, op + "send/in/data", &packet) >= 0;
    if (const Listener listener = ok ? channels_[kind].listener : Listener()) {
        listener(kDnDCPPeer, packet);
    }
    DnDCP_SetVmdbResultCode(context, ok ? DnDCmdStatus::Done : DnDCmdStatus::Error);
}

void DnDTransportVmdb::Receive(DnDCPKind kind, VmdbCtx* context, const std::string& op) {
    Channel& channel = channels_[kind];
    if (channel.packets.empty()) {
        // A newer recv takes the place of one that already waits.
        channel.waiting = op;
        return DnDCP_SetVmdbResultCode(context, DnDCmdStatus::InProgress);
    }
    const std::vector<uint8_t> packet = std::move(channel.packets.front());
    channel.packets.pop_front();
    channel.queuedBytes -= packet.size() + kOverhead;
    // On success the status has been written along with the packet. On failure the packet is lost,
    // as it has left the queue.
    if (!DnDCP_SetVmdbCmd(op, packet)) {
        DnDCP_SetVmdbResultCode(context, DnDCmdStatus::Error);
    }
}

bool DnDTransportVmdb::Forget(DnDCPKind kind, const std::string& client) {
    Channel& channel = channels_[kind];
    if (!channel.waiting.empty() && QEVVmdb_GetClient(channel.waiting) == client) {
        const std::string element(VmdbUtil_ParentPath(std::exchange(channel.waiting, {})));
        const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
        if (context != nullptr && Vmdb_SetCurrentPath(context.get(), element) >= 0) {
            DnDCP_SetVmdbResultCode(context.get(), DnDCmdStatus::Error);
        }
    }
    // The queue belongs to the client that sent last. Another client's departure leaves it alone
    // and returns false.
    if (channel.client != client) {
        return false;
    }
    channel.client.clear();
    channel.packets.clear();
    channel.queuedBytes = 0;
    return true;
}
