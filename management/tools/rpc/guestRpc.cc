// The device "GuestRpc": commands from the guest, and what both directions share.
#include "management/tools/rpc/guestRpc.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/log/logOutput.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/unicode/unicode.h"
#include "management/tools/rpc/guestMsg.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/device/device.h"

namespace {

constexpr unsigned kProtocolSlot = 0;
constexpr uint32_t kProtocolMagic = 0x49435052;  // "RPCI"
constexpr char kProtocol[] = "RPCI";
constexpr char kGuestInfoPath[] = "guest/guestInfo";

// Guarded by the default device lock, as all below.
struct Channel {
    uint64_t command = 0;    // that is being worked on; 0: none
    bool hasAnswer = false;  // which the guest hasn't fetched yet
    std::string answer;
};
Channel channels[kGuestMsgChannels];
uint64_t lastCommand = 0;
bool isAudited = false;

// ---- Commands from the guest -------------------------------------------------------------------

void OnAnswerDone(void*, unsigned index, uint32_t flags) {
    // What a checkpoint has dropped is posted again when the machine runs on.
    if ((flags & GUESTMSG_DONE_CHECKPOINT) == 0) {
        channels[index].hasAnswer = false;
    }
}

// The channel can have closed meanwhile, and have been opened by another program.
void Answer(unsigned index, uint64_t command, std::string answer) {
    Channel* const channel = &channels[index];
    if (channel->command != command) {
        return;
    }
    channel->command = 0;
    channel->answer = std::move(answer);
    GuestRpcAudit(kProtocol, index, GuestRpcDirection::Outgoing, {}, channel->answer);
    channel->hasAnswer = GuestMsg_Post(index, channel->answer, OnAnswerDone, nullptr);
}

bool Receive(unsigned index, std::string_view message) {
    Channel* const channel = &channels[index];
    if (channel->hasAnswer || channel->command != 0) {
        GUEST_LOG(
            "GuestRpc: Channel %u, Protocol error. The guest application was expected to fetch the "
            "result of the command it sent before sending another command\n",
            index);
        return false;
    }
    const std::string_view name = message.substr(0, message.find(' '));
    GuestRpcAudit(kProtocol, index, GuestRpcDirection::Incoming, name, message);
    const GuestRpcChannelInfo info = {static_cast<uint16_t>(index), false, false};
    const uint64_t command = ++lastCommand;
    channel->command = command;
    GuestRpcRunCommand(info, message,
                       [=](std::string answer) { Answer(index, command, std::move(answer)); });
    return channel->hasAnswer || channel->command == command;
}

void OnClosed(unsigned index, GuestMsgCloseReason) { channels[index].command = 0; }

bool WriteGuestLog(void*, const GuestRpcChannelInfo&, std::string_view text, std::string*) {
    if (Unicode_IsValidUTF8String(text)) {
        GuestLog_Log("Guest: %.*s%s", static_cast<int>(text.size()), text.data(),
                     text.ends_with('\n') ? "" : "\n");
    }
    return true;
}

bool GetMachineId(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    if (!arguments.empty()) {
        *reply = "No argument expected";
        return false;
    }
    const std::optional<std::string> id = ConfigDB_GetString(nullptr, "machine.id");
    *reply = id.value_or("No machine id");
    return id.has_value();
}

// ---- Reset, checkpoints, power -----------------------------------------------------------------

void ClearChannels() { std::ranges::fill(channels, Channel{}); }

void ForgetGuestInfo() {
    if (const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx()) {
        (void)Vmdb_Unset(context.get(), kGuestInfoPath);
    }
}

void Reset(Device*) {
    for (unsigned i = 0; i < kGuestMsgChannels; ++i) {
        if (channels[i].hasAnswer) {
            GuestMsg_CloseChannel(i);
        }
    }
    ClearChannels();
    GuestRpcVsock_CloseConnections();
    GuestRpcTclo_Reset();
    ForgetGuestInfo();
}

bool SaveOrRestoreAnswer(CheckpointState* state, int index) {
    constexpr uint32_t kMaxAnswerSize = 16 << 20;
    Channel* const channel = &channels[index];
    uint32_t channelState = channel->hasAnswer;
    Checkpoint_Uint32(state, {"rpci_channel.state", index}, &channelState);
    if (channelState == 0) {
        return true;
    }
    auto size = static_cast<uint32_t>(channel->answer.size());
    Checkpoint_Uint32(state, {"rpci_channel.reply.size", index}, &size);
    if (size > kMaxAnswerSize) {
        return false;
    }
    channel->answer.resize(size);
    channel->hasAnswer = true;
    return Checkpoint_Block(state, {"rpci_channel.reply.content", index}, channel->answer.data(),
                            size);
}

int32_t Checkpoint(CheckpointState* state, void*) {
    const RecLockScope lock(Device_GetDefaultLock());
    uint32_t count = kGuestMsgChannels;
    Checkpoint_Uint32(state, "channels.number", &count);
    if (count > kGuestMsgChannels) {
        return CHECKPOINT_FAILED;
    }
    for (uint32_t i = 0; i < count; ++i) {
        if (!SaveOrRestoreAnswer(state, static_cast<int>(i))) {
            return CHECKPOINT_FAILED;
        }
    }
    if (!GuestRpcVsock_Checkpoint(state)) {
        return CHECKPOINT_FAILED;
    }
    if (Checkpoint_IsSaving() &&
        Checkpoint_GetOperation(state) != CHECKPOINT_OPERATION_CHANGED_GROUPS) {
        GuestRpcTclo_Save();
    }
    return CHECKPOINT_DONE;
}

// The checkpoint has taken the answers off their channels.
int32_t Sync(CheckpointState*, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC || mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        for (unsigned i = 0; i < kGuestMsgChannels; ++i) {
            if (channels[i].hasAnswer) {  // refused when it is still posted
                (void)GuestMsg_Post(i, channels[i].answer, OnAnswerDone, nullptr);
            }
        }
    }
    if (mode == CHECKPOINT_MODE_RESTORE_SYNC) {
        GuestRpcVsock_Resume();
    } else if (mode == CHECKPOINT_MODE_CONTINUE_SYNC) {
        GuestRpcTclo_Continue();
    }
    return CHECKPOINT_DONE;
}

void PowerOff(Device* device) {
    ForgetGuestInfo();
    GuestRpc_UnregisterCommand(GUESTRPC_LOG);
    GuestRpc_UnregisterCommand(GUESTRPC_MACHINE_ID_GET);
    {
        const RecLockScope lock(device->lock);
        for (unsigned i = 0; i < kGuestMsgChannels; ++i) {
            if (channels[i].hasAnswer) {
                GuestMsg_Unpost(i, GUESTMSG_DONE_POWER_OFF);
            }
        }
        ClearChannels();
        GuestRpcVsock_Stop();
        GuestMsg_UnregisterProtocol(kProtocolSlot);
        GuestRpcTclo_PowerOff();
    }
    GuestRpcTclo_FlushCompletions();
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff, .postPowerOn = [](Device*) { GuestRpcVsock_Start(); }, .reset = Reset};
constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = Checkpoint, .sync = Sync};

bool PowerOn() {
    MXUserRecLock* const deviceLock = Device_GetDefaultLock();
    isAudited = ConfigDB_GetBool(false, "guest_rpc.auditLogs");
    GuestRpc_RegisterCommand(GUESTRPC_LOG, "logDisable", "log", WriteGuestLog, nullptr);
    GuestRpc_RegisterCommand(GUESTRPC_MACHINE_ID_GET, "getMachineIdDisable", "machine.id.get",
                             GetMachineId, nullptr);
    {
        const RecLockScope lock(deviceLock);
        ClearChannels();
        GuestMsg_RegisterProtocol(kProtocolSlot, {.magic = kProtocolMagic,
                                                  .receive = Receive,
                                                  .close = OnClosed,
                                                  .checkpointable = true});
        GuestRpcTclo_PowerOn();
    }
    auto* const device = new Device("GuestRpc", &kDeviceOps);
    device->lock = deviceLock;
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    return true;
}

}  // namespace

POWERON_ROW(110, "GuestRpc", PowerOn, nullptr);

void GuestRpcAudit(const char* protocol, unsigned channel, GuestRpcDirection direction,
                   std::string_view peer, std::string_view payload) {
    constexpr size_t kShown = 31;
    if (!isAudited) {
        return;
    }
    std::string start(payload.substr(0, kShown));
    if (payload.empty()) {
        start = "[none]";
    } else if (!Unicode_IsValidUTF8String(start)) {
        start = "[binary]";
    }
    const bool isIncoming = direction == GuestRpcDirection::Incoming;
    const char* const what = isIncoming ? "incoming" : "outgoing";
    if (peer.empty()) {
        Log("GuestRpc: protocol %s, channel %u: %s data, payload start = '%s'\n", protocol, channel,
            what, start.c_str());
    } else {
        Log("GuestRpc: protocol %s, channel %u: %s data, %s %s, payload start = '%s'\n", protocol,
            channel, what, isIncoming ? "source" : "destination",
            std::string(peer.substr(0, kShown)).c_str(), start.c_str());
    }
}
