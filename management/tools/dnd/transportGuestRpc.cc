/*
 * Carries drag and clipboard packets to and from the guest's tools over guest RPC, as framed
 * packets for versions 3 and 4 and as plain text commands for version 2. Commands from the guest
 * may arrive on any thread; their handlers post the bytes to the main thread, where the listener
 * for that kind gets them. Handlers, queued packets and pending answers refer to a Listeners
 * object that the transport owns, so what arrives after the transport's end is dropped. Outgoing
 * packets are sent as messages straight from Transmit.
 */
#include <atomic>
#include <map>

#include "lib/log/guestLog.h"
#include "management/tools/dnd/dndTransports.h"
#include "management/tools/tools.h"
#include "qev/calls/guestRpc.h"

namespace {

constexpr char kApplication[] = "toolbox-dnd";
constexpr uint64_t kTimeoutUs = 8'000'000;

// What packets find that come after their transport's end: nothing.
class Listeners : public std::enable_shared_from_this<Listeners> {
  public:
    // Any thread. False when the guest sends faster than the main thread takes.
    bool Post(DnDCPKind kind, uint32_t source, std::string_view packet) {
        constexpr int kMaxWaiting = 64;
        // Counts first and checks afterwards, so that two threads can't both take the last place:
        // at 63 one of them gets 63 and goes on, the other gets 64, takes its count back and
        // refuses.
        if (waiting_.fetch_add(1) >= kMaxWaiting) {
            waiting_.fetch_sub(1);
            return false;
        }
        // The bytes are copied because the task runs after the handler has returned. The weak
        // pointer lets the transport end in between; the packet is then dropped.
        Tools_RunOnMainThread([self = weak_from_this(), kind, source, bytes = std::string(packet)] {
            if (const std::shared_ptr<Listeners> listeners = self.lock()) {
                listeners->waiting_.fetch_sub(1);
                listeners->Deliver(kind, source, bytes);
            }
        });
        return true;
    }
    // Main thread.
    void Deliver(DnDCPKind kind, uint32_t source, std::string_view packet) {
        // Calls a copy, so that a listener which replaces itself during the call stays alive until
        // it returns. A kind without a listener loses its packets.
        if (const DnDCPTransport::Listener listener = byKind[kind]) {
            listener(source, {reinterpret_cast<const uint8_t*>(packet.data()), packet.size()});
        }
    }

    std::map<DnDCPKind, DnDCPTransport::Listener> byKind;  // main thread

  private:
    std::atomic<int> waiting_ = 0;
};

class GuestTransport : public DnDCPTransport {
  public:
    void SetListener(DnDCPKind kind, Listener listener) override {
        listeners_->byKind[kind] = std::move(listener);
    }

  protected:
    // Handlers get this as a plain pointer. The derived destructors unregister their commands
    // before this member goes.
    const std::shared_ptr<Listeners> listeners_ = std::make_shared<Listeners>();
};

// ---- Versions 3 and 4 --------------------------------------------------------------------------

struct ChannelRow {
    DnDCPKind kind;
    GuestRpcRow row;
    const char* command;
    const char* isolation;
};
// The position is part of the meaning: Transmit picks 0 for drags and 1 for the clipboard, and
// Take is instantiated with the same indexes.
constexpr ChannelRow kChannels[] = {
    {DnDCPKind::DnD, GUESTRPC_DND_TRANSPORT, "dnd.transport", "dndDisable"},
    {DnDCPKind::CopyPaste, GUESTRPC_COPYPASTE_TRANSPORT, "copypaste.transport", "copyDisable"},
};

class GuestRpc final : public GuestTransport {
  public:
    GuestRpc() {
        GuestRpc_RegisterCommand(kChannels[0].row, kChannels[0].isolation, kChannels[0].command,
                                 Take<0>, listeners_.get());
        GuestRpc_RegisterCommand(kChannels[1].row, kChannels[1].isolation, kChannels[1].command,
                                 Take<1>, listeners_.get());
    }
    ~GuestRpc() override {
        for (const ChannelRow& channel : kChannels) {
            GuestRpc_UnregisterCommand(channel.row);
        }
    }

    bool Transmit(DnDCPKind kind, std::span<const uint8_t> packet) override {
        const ChannelRow& channel = kChannels[kind == DnDCPKind::DnD ? 0 : 1];
        // Gives dnd.transport, a space and the raw bytes. Null characters in the packet survive,
        // because the string carries its length.
        std::string message = channel.command + std::string(" ");
        message.append(packet.begin(), packet.end());
        return GuestRpc_SendTCLOMsg(kApplication, message, kTimeoutUs) != 0;
    }

  private:
    template <size_t Channel>
    static bool Take(void* data, const GuestRpcChannelInfo&, std::string_view arguments,
                     std::string*) {
        return static_cast<Listeners*>(data)->Post(kChannels[Channel].kind, kDnDCPPeer, arguments);
    }
};

// ---- Version 2 ---------------------------------------------------------------------------------

struct CompatRow {
    GuestRpcRow row;
    const char* command;
    GuestRpcHandler handler;
};

template <DnDCPV2Packet Packet>
bool TakeCompat(void* data, const GuestRpcChannelInfo&, std::string_view arguments, std::string*) {
    // No arguments means success without a packet. Otherwise the packet number is passed as the
    // source, in place of kDnDCPPeer, and so tells the listener which command came.
    return arguments.empty() ||
           static_cast<Listeners*>(data)->Post(DnDCPKind::DnD, Packet, arguments);
}

// "enable DIRECTORY": where the guest wants files. "disable".
bool TakeReady(void* data, const GuestRpcChannelInfo&, std::string_view arguments,
               std::string* reply) {
    const size_t start = arguments.find_first_not_of(' ');
    if (start == arguments.npos) {
        *reply = "Must specify ready flag";
        return false;
    }
    arguments.remove_prefix(start);
    const std::string_view flag = arguments.substr(0, arguments.find(' '));
    if (flag == "disable") {
        Tools_SetGuestDnDCapable(false);
        return true;
    }
    if (flag != "enable") {
        *reply = "Unknown ready state flag";
        return false;
    }
    // The flag and one space make 7 characters, so a directory needs at least an eighth: "enable
    // /" passes, "enable " doesn't.
    if (arguments.size() <= flag.size() + 1) {
        *reply = "Must specify guest staging directory";
        return false;
    }
    Tools_SetGuestDnDCapable(true);
    return static_cast<Listeners*>(data)->Post(DnDCPKind::DnD, DNDCP_V2_FILE_ROOT,
                                               arguments.substr(flag.size() + 1));
}

constexpr CompatRow kCompat[] = {
    {GUESTRPC_DND_READY, "dnd.ready", TakeReady},
    {GUESTRPC_DND_ENTER, "dnd.enter", TakeCompat<DNDCP_V2_ENTER>},
    {GUESTRPC_DND_DATA_SET, "dnd.data.set", TakeCompat<DNDCP_V2_SET_DATA>},
    {GUESTRPC_DND_FEEDBACK, "dnd.feedback", TakeCompat<DNDCP_V2_FEEDBACK>},
    {GUESTRPC_DND_SET_GUEST_FILE_ROOT, "dnd.setGuestFileRoot", TakeCompat<DNDCP_V2_FILE_ROOT>},
};

// Messages whose answers are packets.
struct Question {
    std::string_view text;
    DnDCPKind kind;
    DnDCPV2Packet packet;
};
constexpr Question kQuestions[] = {
    {"copypaste.gh.data.get", DnDCPKind::CopyPaste, DNDCP_V2_CLIPBOARD},
    {"dnd.data.get.file", DnDCPKind::DnD, DNDCP_V2_NEXT_FILE},
};
// What a pending question needs when its answer comes. The reference is weak because the transport
// may be gone by then; the question lies in a constant table and outlasts both.
struct Asked {
    std::weak_ptr<Listeners> listeners;
    const Question* question;
};

// Takes ownership of the Asked first, so it is freed on each path. A failure is logged and the
// listener hears nothing. The answer goes to Deliver without a detour through Post, so this has to
// run on the main thread.
void HaveAnswer(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<Asked> asked(static_cast<Asked*>(data));
    if ((answer.flags & GUESTRPC_POWER_OFF) != 0) {
        GUEST_LOG("%s: power off, ignoring: %x\n", __func__, answer.flags);
    } else if ((answer.flags & GUESTRPC_ANSWERED) == 0) {
        GUEST_LOG("%s: rpcStatus fail %x\n", __func__, answer.flags);
    } else if (answer.status != GUESTRPC_OK) {
        GUEST_LOG("%s: guest reported error: %s\n", __func__, answer.text.c_str());
    } else if (const std::shared_ptr<Listeners> listeners = asked->listeners.lock()) {
        listeners->Deliver(asked->question->kind, asked->question->packet, answer.text);
    }
}

class GuestRpcCompat final : public GuestTransport {
  public:
    GuestRpcCompat() {
        for (const CompatRow& row : kCompat) {
            GuestRpc_RegisterCommand(row.row, "dndDisable", row.command, row.handler,
                                     listeners_.get());
        }
    }
    ~GuestRpcCompat() override {
        for (const CompatRow& row : kCompat) {
            GuestRpc_UnregisterCommand(row.row);
        }
    }

    bool Transmit(DnDCPKind, std::span<const uint8_t> packet) override {
        const std::string_view text(reinterpret_cast<const char*>(packet.data()), packet.size());
        for (const Question& question : kQuestions) {
            if (question.text == text) {
                // If sending fails, no answer will come and the pointer frees the Asked here. Once
                // the message is accepted, HaveAnswer owns it, hence the release.
                auto asked = std::make_unique<Asked>(Asked{listeners_, &question});
                if (GuestRpc_SendTCLOMsg(kApplication, text, kTimeoutUs, HaveAnswer, asked.get()) ==
                    0) {
                    return false;
                }
                static_cast<void>(asked.release());
                return true;
            }
        }
        return GuestRpc_SendTCLOMsg(kApplication, text, kTimeoutUs) != 0;
    }
};

}  // namespace

std::unique_ptr<DnDCPTransport> DnDTransportGuestRpc_Create() {
    return std::make_unique<GuestRpc>();
}
std::unique_ptr<DnDCPTransport> DnDTransportGuestRpcCompat_Create() {
    return std::make_unique<GuestRpcCompat>();
}
