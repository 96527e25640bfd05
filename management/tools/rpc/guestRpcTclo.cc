// Messages to the programs of the guest's tools.
//
// A program asks for work by sending a message, and the machine answers with the next command, or
// with none. On a new channel the first command is "reset", whose answer names the program:
//
//     guest     anything       ""                  "OK pong"      ""
//     machine          "reset"     …  "ping"                  -
//                             "OK ATR toolbox"
//
// A program that breaks the protocol loses its channel, and all that was queued for it is done.
#include <algorithm>
#include <list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "devices/firmware/backdoor.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/guestLog.h"
#include "lib/misc/secret.h"
#include "lib/panic/panic.h"
#include "lib/poll/workQueue.h"
#include "lib/productState/productState.h"
#include "lib/unicode/unicode.h"
#include "management/tools/rpc/guestMsg.h"
#include "management/tools/rpc/guestRpc.h"
#include "management/tools/rpc/guestRpcInt.h"
#include "management/tools/tools.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "vmcore/time/vmTime.h"

namespace {

// ---- State -------------------------------------------------------------------------------------

constexpr unsigned kProtocolSlot = 1;
constexpr uint32_t kProtocolMagic = 0x4F4C4354;  // "TCLO"
constexpr char kProtocol[] = "TCLO";
// What a guest's program can leave unread. The guest can cause messages by its own commands.
constexpr size_t kMaxQueuedMessages = 4'096;
constexpr size_t kMaxNameLength = 64;

struct Message {
    GuestRpcMessageId id;
    SecretText text;      // may hold a password
    GuestRpcDoneFn done;  // may be null
    void* data;
    bool hasTimer;
    bool isFetched = false;   // by the guest, whose answer is to come
    bool isFinished = false;  // `done` is called only once, also if the answer comes late
};

enum AppStatus : int { STOPPED = 0, RUNNING = 1, MISSED_PING = 2 };

struct Application {
    std::string name;
    uint64_t id;               // never used twice: timers find it again, or not
    std::list<Message> queue;  // the guest has, or is being given, the first
    int channel = -1;          // -1: it hasn't registered
    AppStatus status = STOPPED;
    bool isAlive = true;  // it has fetched something since the last ping that it missed
    bool pingIsScheduled = false;
    int32_t pingIntervalS = 0;
    int32_t pingTimeoutS = 0;
};

enum class ChannelState {
    New,
    ResetOffered,  // until the guest has fetched it
    ResetFetched,  // the program is to name itself
    Idle,
    CommandOffered,
    CommandFetched,  // its answer is to come
};
struct Channel {
    ChannelState state = ChannelState::New;
    Application* application = nullptr;
};

// Guarded by the default device lock.
bool isOn = false;
// Those of guest messages, and behind them the vSockets. There the guest needn't ask for work.
constexpr unsigned kFirstVsock = kGuestMsgChannels;
Channel channels[kFirstVsock + kGuestRpcVsockChannels];
std::list<Application> applications;
uint64_t lastId = 0;

uint64_t NewId() { return ++lastId; }
void* ToData(uint64_t id) { return reinterpret_cast<void*>(id); }
uint64_t FromData(const void* data) { return reinterpret_cast<uint64_t>(data); }

Application* FindApplication(std::string_view name) {
    const auto found = std::ranges::find(applications, name, &Application::name);
    return found == applications.end() ? nullptr : &*found;
}

Application* FindApplication(uint64_t id) {
    const auto found = std::ranges::find(applications, id, &Application::id);
    return found == applications.end() ? nullptr : &*found;
}

Application* GetOrCreateApplication(std::string_view name) {
    Application* const known = FindApplication(name);
    return known != nullptr
               ? known
               : &applications.emplace_back(Application{.name = std::string(name), .id = NewId()});
}

// ---- Completions -------------------------------------------------------------------------------

bool ScheduleCompletions(PollCallbackFn callback, void* data) {
    return Poll_Callback(PollMaskMain | PollMaskPaused, PollFlagRemoveAtPowerOff, callback, data,
                         PollRTime, 0, nullptr) == PollSuccess;
}

WorkQueue& Completions() {
    static WorkQueue& queue = *new WorkQueue("guestRpcDoneLock", ScheduleCompletions);
    return queue;
}

void OnTimeout(void* data);

void Finish(Message* message, uint32_t flags, GuestRpcStatus status = GUESTRPC_OK,
            std::string_view text = {}) {
    if (std::exchange(message->isFinished, true)) {
        return;
    }
    if (message->hasTimer) {
        Poll_CallbackRemoveRTime(OnTimeout, ToData(message->id), false);
    }
    if (message->done != nullptr) {
        Completions().Post(
            [done = message->done, data = message->data,
             answer = GuestRpcAnswer{flags, status, std::string(text)}] { done(data, answer); });
    }
}

// ---- Channels ----------------------------------------------------------------------------------

unsigned IndexOf(const Channel& channel) { return static_cast<unsigned>(&channel - channels); }

bool IsVsock(unsigned index) { return index >= kFirstVsock; }

void CloseTransport(unsigned index) {
    IsVsock(index) ? GuestRpcVsock_Close(index - kFirstVsock) : GuestMsg_CloseChannel(index);
}

int64_t GetLastActivity(unsigned index) {
    return IsVsock(index) ? GuestRpcVsock_GetLastActivity(index - kFirstVsock)
                          : GuestMsg_GetLastActivity(index);
}

// Whether the guest would learn anything if it asked.
void SetHint(unsigned index, bool hasNews) {
    if (!IsVsock(index)) {
        Backdoor_SetRpcChannelFlag(hasNews, index);
    }
}

void SchedulePing(Application* application);
void OnPing(void* data);

void SetStatus(Application* application, AppStatus status, uint32_t endFlags = 0) {
    const AppStatus old = std::exchange(application->status, status);
    if (old != status) {
        ToolsSetAppRunningStatusVMDB(application->name, status, old, endFlags);
    }
}

// Forgets an application and all that waits for it.
void DestroyApplication(Application* application, uint32_t flags, uint32_t endFlags) {
    if (application->pingIsScheduled) {
        Poll_CallbackRemoveRTime(OnPing, ToData(application->id), false);
    }
    for (Message& message : application->queue) {
        Finish(&message, flags | (message.isFetched ? 0 : uint32_t{GUESTRPC_NOT_SENT}));
    }
    SetStatus(application, STOPPED, endFlags);
    applications.remove_if([&](const Application& other) { return &other == application; });
}

// Starts a channel anew. The program behind it has to open it again, unless a checkpoint goes by.
void Reinitialize(Channel* channel, uint32_t flags, uint32_t endFlags = 0) {
    if (channel->state == ChannelState::New) {
        return;
    }
    const unsigned index = IndexOf(*channel);
    channel->state = ChannelState::New;
    if (Application* const application = std::exchange(channel->application, nullptr)) {
        GUEST_LOG("GuestRpc: Reinitializing Channel %u(%s)\n", index, application->name.c_str());
        DestroyApplication(application, flags | GUESTRPC_CHANNEL_CLOSED, endFlags);
    }
    if ((flags & GUESTRPC_CHECKPOINT) == 0) {
        CloseTransport(index);
    }
    SetHint(index, true);
}

void OfferNext(Channel* channel);

// What was offered has been fetched, or taken back. When the channel closes, or a checkpoint drops
// the offer, the channel is told of that itself.
void OnOfferDone(void*, unsigned index, uint32_t flags) {
    Channel* const channel = &channels[index];
    const bool isReset = channel->state == ChannelState::ResetOffered;
    if ((!isReset && channel->state != ChannelState::CommandOffered) ||
        (flags & (GUESTMSG_DONE_CLOSED | GUESTMSG_DONE_CHECKPOINT)) != 0) {
        return;
    }
    if (flags == GUESTMSG_DONE_READ && isReset) {
        channel->state = ChannelState::ResetFetched;
    } else if (flags == GUESTMSG_DONE_READ) {
        channel->state = ChannelState::CommandFetched;
        channel->application->queue.front().isFetched = true;
        channel->application->isAlive = true;
    } else if ((flags & GUESTMSG_DONE_UNPOSTED) != 0 && !isReset) {
        channel->application->queue.pop_front();
        OfferNext(channel);
    } else {
        GUEST_LOG("GuestRpc: Channel %u, unable to send %s.\n", index,
                  isReset ? "the reset rpc" : "an rpc");
        Reinitialize(channel, GUESTRPC_CHANNEL_CLOSED);
    }
}

void Offer(Channel* channel, ChannelState state, std::string_view text) {
    const unsigned index = IndexOf(*channel);
    channel->state = state;
    SetHint(index, true);
    if (!(IsVsock(index) ? GuestRpcVsock_Send(index - kFirstVsock, text)
                         : GuestMsg_Post(index, text, OnOfferDone, nullptr))) {
        Reinitialize(channel, GUESTRPC_CHANNEL_CLOSED);
    } else if (IsVsock(index)) {
        OnOfferDone(nullptr, index, GUESTMSG_DONE_READ);  // on its way
    }
}

void OfferNext(Channel* channel) {
    const Application& application = *channel->application;
    if (application.queue.empty()) {
        channel->state = ChannelState::Idle;
        SetHint(IndexOf(*channel), false);
        return;
    }
    const std::string_view text = application.queue.front().text;
    GuestRpcAudit(kProtocol, IndexOf(*channel), GuestRpcDirection::Outgoing, application.name,
                  text);
    Offer(channel, ChannelState::CommandOffered, text);
}

// ---- Registration ------------------------------------------------------------------------------

// A setting may be raised, not lowered.
int32_t GetPingSetting(const std::string& key, int32_t least) {
    constexpr int32_t kMost = 2'147;
    const int32_t value = ConfigDB_GetInt32(least, "%s", key.c_str());
    if (value >= least && value <= kMost) {
        return value;
    }
    Log("GuestRpc: Invalid value %d for %s: Must be in the range [%d-%d]. Using default value %d "
        "seconds.\n",
        value, key.c_str(), least, kMost, least);
    return least;
}

bool IsAlive(const Application& application) {
    const auto index = static_cast<unsigned>(application.channel);
    if (application.status == STOPPED) {
        GUEST_LOG("GuestRpc: Channel %u app has stopped.\n", index);
        return false;
    }
    const int64_t timeoutUs = int64_t{1'000'000} * ConfigDB_GetInt32(60, "guest_rpc.tclo.timeout");
    if (VmTime_ReadVirtualTime() - GetLastActivity(index) > timeoutUs) {
        GUEST_LOG("GuestRpc: Channel %u app has timed out.\n", index);
        return false;
    }
    return true;
}

bool IsName(std::string_view name) {
    return !name.empty() && name.size() <= kMaxNameLength &&
           std::ranges::all_of(name, [](char c) { return c > ' ' && c <= '~'; });
}

void Register(Channel* channel, std::string_view name) {
    const unsigned index = IndexOf(*channel);
    Application* const old = FindApplication(name);
    if (old != nullptr && old->channel >= 0) {
        if (IsAlive(*old)) {
            GUEST_LOG(
                "GuestRpc: Channel conflict: guest application %s tried to register, but it is "
                "still registered on channel %u\n",
                old->name.c_str(), static_cast<unsigned>(old->channel));
            return Reinitialize(channel, GUESTRPC_CHANNEL_CLOSED);
        }
        Reinitialize(&channels[old->channel], GUESTRPC_CHANNEL_CLOSED | GUESTRPC_RECLAIMED);
    }
    Application* const application = GetOrCreateApplication(name);
    application->channel = static_cast<int>(index);
    channel->application = application;
    GUEST_LOG("GuestRpc: Channel %u, guest application %s.\n", index, application->name.c_str());
    const bool isUpgrader = name == "tools-upgrader";
    application->pingIntervalS = isUpgrader ? GetPingSetting("upgrader.ping.interval", 120)
                                            : GetPingSetting("tools.ping.interval", 15);
    application->pingTimeoutS = isUpgrader ? GetPingSetting("upgrader.ping.timeout", 60)
                                           : GetPingSetting("tools.ping.timeout", 5);
    Tools_AppChannelReady(application->name);
    SetStatus(application, RUNNING);
    SchedulePing(application);
    OfferNext(channel);
}

// ---- What the guest sends ----------------------------------------------------------------------

bool TakePrefix(std::string_view* text, std::string_view prefix) {
    if (!text->starts_with(prefix)) {
        return false;
    }
    text->remove_prefix(prefix.size());
    return true;
}

// Completes the first message. False for what isn't an answer.
bool TakeAnswer(Application* application, std::string_view answer) {
    GuestRpcStatus status = GUESTRPC_OK;
    if (answer == "OK Unknown command" || answer.starts_with("ERROR ")) {
        status = GUESTRPC_ERROR;
    }
    if (!TakePrefix(&answer, "OK ") && !TakePrefix(&answer, "ERROR ")) {
        return false;
    }
    Finish(&application->queue.front(), GUESTRPC_ANSWERED, status, answer);
    application->queue.pop_front();
    SetStatus(application, RUNNING);
    return true;
}

bool Receive(unsigned index, std::string_view message) {
    Channel* const channel = &channels[index];
    ToolsRunningStatus_NoteActivity();
    switch (channel->state) {
        case ChannelState::New:
            Offer(channel, ChannelState::ResetOffered, "reset");
            return true;
        case ChannelState::ResetOffered:
        case ChannelState::CommandOffered:
            GUEST_LOG(
                "GuestRpc: Channel %u, protocol error: the guest application was expected to fetch "
                "%s's %srpc before sending any result\n",
                index, ProductState_GetName(),
                channel->state == ChannelState::ResetOffered ? "reset " : "");
            break;
        case ChannelState::ResetFetched:
            if (TakePrefix(&message, "OK ATR ") && IsName(message)) {
                Register(channel, message);
                return true;
            }
            GUEST_LOG(
                "GuestRpc: Channel %u, protocol error: expected an ATR from the guest "
                "application\n",
                index);
            break;
        case ChannelState::Idle:
            if (message.empty()) {
                OfferNext(channel);
                return true;
            }
            GUEST_LOG(
                "GuestRpc: Channel %u, protocol error: expected an empty message from the guest "
                "application %s\n",
                index, channel->application->name.c_str());
            break;
        case ChannelState::CommandFetched:
            GuestRpcAudit(kProtocol, index, GuestRpcDirection::Incoming, channel->application->name,
                          message);
            if (TakeAnswer(channel->application, message)) {
                OfferNext(channel);
                return true;
            }
            GUEST_LOG(
                "GuestRpc: Channel %u, protocol error: expected an OK or ERROR reply message from "
                "the guest application %s\n",
                index, channel->application->name.c_str());
            break;
    }
    Reinitialize(channel, GUESTRPC_CHANNEL_CLOSED);
    return false;
}

void OnChannelClosed(unsigned index, GuestMsgCloseReason reason) {
    Reinitialize(&channels[index],
                 reason == GuestMsgCloseReason::Reclaimed
                     ? GUESTRPC_CHANNEL_CLOSED | GUESTRPC_RECLAIMED
                     : GUESTRPC_CHANNEL_CLOSED,
                 reason == GuestMsgCloseReason::Guest ? uint32_t{TOOLS_APP_LEFT_CLEANLY} : 0);
}

// ---- Queued messages ---------------------------------------------------------------------------

struct Place {
    Application* application = nullptr;  // null: there is no such message
    std::list<Message>::iterator message;
};

template <typename Predicate>
Place FindMessage(Predicate isIt) {
    for (Application& application : applications) {
        const auto found = std::ranges::find_if(application.queue, [&](const Message& message) {
            return !message.isFinished && isIt(application, message);
        });
        if (found != application.queue.end()) {
            return {&application, found};
        }
    }
    return {};
}

// The guest's answer to a message that it has fetched is still awaited, though nobody wants it.
void Cancel(const Place& place, GuestRpcStatus status) {
    const bool isFetched = place.message->isFetched;
    Finish(&*place.message, isFetched ? 0 : uint32_t{GUESTRPC_NOT_SENT}, status);
    if (isFetched) {
        return;
    }
    Application* const application = place.application;
    if (application->channel >= 0 && place.message == application->queue.begin() &&
        channels[application->channel].state == ChannelState::CommandOffered) {
        GuestMsg_Unpost(static_cast<unsigned>(application->channel), 0);
    } else {
        application->queue.erase(place.message);
    }
}

void OnTimeout(void* data) {
    const RecLockScope lock(Device_GetDefaultLock());
    const Place place = FindMessage(
        [&](const Application&, const Message& message) { return message.id == FromData(data); });
    if (place.application != nullptr) {
        Log("%s: message to %s timed out.\n", "GuestRpcSendTimedOut",
            place.application->name.c_str());
        place.message->hasTimer = false;
        Cancel(place, GUESTRPC_TIMED_OUT);
    }
}

// ---- Pings -------------------------------------------------------------------------------------

void SchedulePing(Application* application) {
    if (!std::exchange(application->pingIsScheduled, true)) {
        Poll_CallbackRTime(OnPing, ToData(application->id),
                           int64_t{1'000'000} * application->pingIntervalS, false, nullptr);
    }
}

// The second ping in a row that got nowhere ends the application.
void MissPing(Application* application, bool wasFetched) {
    if (application->status == MISSED_PING && !application->isAlive) {
        Log("GuestRpc: app %s's second ping timeout; assuming app is down\n",
            application->name.c_str());
        Reinitialize(&channels[application->channel], GUESTRPC_CHANNEL_CLOSED);
        return;
    }
    SetStatus(application, MISSED_PING);
    application->isAlive =
        application->queue.empty() ? wasFetched : application->queue.front().isFetched;
    SchedulePing(application);
}

void OnPingDone(void* data, const GuestRpcAnswer& answer) {
    const RecLockScope lock(Device_GetDefaultLock());
    Application* const application = FindApplication(FromData(data));
    if (application == nullptr || application->channel < 0 ||
        (answer.flags & (GUESTRPC_CHANNEL_CLOSED | GUESTRPC_POWER_OFF)) != 0) {
        return;
    }
    if (answer.status == GUESTRPC_TIMED_OUT) {
        return MissPing(application, (answer.flags & GUESTRPC_NOT_SENT) == 0);
    }
    application->isAlive = true;
    SchedulePing(application);
}

void OnPing(void* data) {
    constexpr std::string_view kPing("ping\0", 5);
    const RecLockScope lock(Device_GetDefaultLock());
    Application* const application = FindApplication(FromData(data));
    if (application == nullptr) {
        return;
    }
    application->pingIsScheduled = false;
    if (GuestRpc_SendTCLOMsg(application->name, kPing,
                             uint64_t{1'000'000} * application->pingTimeoutS, OnPingDone,
                             data) == 0) {
        SchedulePing(application);  // its queue is full, or the machine is stopped
    }
}

void DestroyAll(uint32_t flags, uint32_t endFlags) {
    for (Channel& channel : channels) {
        Reinitialize(&channel, flags, endFlags);
    }
    while (!applications.empty()) {
        DestroyApplication(&applications.front(), flags, endFlags);
    }
}

}  // namespace

// ---- The module --------------------------------------------------------------------------------

void GuestRpcTclo_PowerOn() {
    std::ranges::fill(channels, Channel{});
    applications.clear();
    GuestMsg_RegisterProtocol(kProtocolSlot, {.magic = kProtocolMagic,
                                              .receive = Receive,
                                              .close = OnChannelClosed,
                                              .checkpointable = true});
    isOn = true;
}

void GuestRpcTclo_Reset() { DestroyAll(GUESTRPC_CHANNEL_CLOSED, 0); }

void GuestRpcTclo_PowerOff() {
    isOn = false;
    DestroyAll(GUESTRPC_POWER_OFF, 0);
    GuestMsg_UnregisterProtocol(kProtocolSlot);
}

void GuestRpcTclo_Save() { DestroyAll(GUESTRPC_CHECKPOINT, TOOLS_APP_CHECKPOINT); }

// A program behind a vSocket waits to be spoken to: it only notices the end of its connection.
void GuestRpcTclo_Continue() {
    for (unsigned i = 0; i < kGuestRpcVsockChannels; ++i) {
        if (channels[kFirstVsock + i].state == ChannelState::New) {
            GuestRpcVsock_Close(i);
        }
    }
}

void GuestRpcTclo_Connected(unsigned channel) {
    Offer(&channels[kFirstVsock + channel], ChannelState::ResetOffered, "reset");
}

void GuestRpcTclo_Receive(unsigned channel, std::string_view message) {
    Receive(kFirstVsock + channel, message);
}

void GuestRpcTclo_ConnectionClosed(unsigned channel) {
    Reinitialize(&channels[kFirstVsock + channel], GUESTRPC_CHANNEL_CLOSED, TOOLS_APP_LEFT_CLEANLY);
}

void GuestRpcTclo_FlushCompletions() { Completions().Flush(); }

GuestRpcMessageId GuestRpc_SendTCLOMsg(const std::string& name, std::string_view text,
                                       uint64_t timeoutUs, GuestRpcDoneFn done, void* data) {
    const RecLockScope lock(Device_GetDefaultLock());
    if (!isOn) {
        Warning(
            "GuestRpc: Attempt to send TCLO msg '%.*s' for '%s' while GuestRpc is powered "
            "down.\n",
            static_cast<int>(std::min<size_t>(text.find(' '), text.size())), text.data(),
            name.c_str());
        return 0;
    }
    if (PowerCycle_HasStopped()) {
        Log("GuestRpc: Attempt to send TCLO msg for '%s' while GuestRpc is powering off.\n",
            name.c_str());
        return 0;
    }
    Application* const application = GetOrCreateApplication(name);
    if (application->queue.size() >= kMaxQueuedMessages) {
        GUEST_WARNING("GuestRpc: %s leaves too many messages unread.\n", name.c_str());
        return 0;
    }
    const GuestRpcMessageId id = NewId();
    application->queue.push_back({.id = id,
                                  .text = SecretText(text),
                                  .done = done,
                                  .data = data,
                                  .hasTimer = timeoutUs != 0});
    if (timeoutUs != 0) {
        Poll_CallbackRTime(OnTimeout, ToData(id), static_cast<int64_t>(timeoutUs), false, nullptr);
    }
    if (application->channel >= 0) {
        SetHint(static_cast<unsigned>(application->channel), true);
        Channel* const channel = &channels[application->channel];
        if (IsVsock(IndexOf(*channel)) && channel->state == ChannelState::Idle) {
            OfferNext(channel);
        }
    }
    return id;
}

void GuestRpc_BroadcastTCLOMsg(std::string_view message) {
    const RecLockScope lock(Device_GetDefaultLock());
    std::vector<std::string> names;  // a connection that fails takes its application with it
    for (const Application& application : applications) {
        if (application.channel >= 0) {
            names.push_back(application.name);
        }
    }
    for (const std::string& name : names) {
        GuestRpc_SendTCLOMsg(name, message);
    }
}

bool GuestRpc_IsPending(GuestRpcMessageId id) {
    const RecLockScope lock(Device_GetDefaultLock());
    return FindMessage([&](const Application&, const Message& message) {
               return message.id == id;
           }).application != nullptr;
}

void GuestRpc_CancelTCLOMsg(GuestRpcMessageId id) {
    const RecLockScope lock(Device_GetDefaultLock());
    const Place place =
        FindMessage([&](const Application&, const Message& message) { return message.id == id; });
    if (place.application != nullptr) {
        Cancel(place, GUESTRPC_OK);
    }
}

bool GuestRpc_CancelTCLOMsgByPrefix(const std::string& name, std::string_view prefix) {
    const RecLockScope lock(Device_GetDefaultLock());
    const Place place = FindMessage([&](const Application& application, const Message& message) {
        return application.name == name && std::string_view(message.text).starts_with(prefix);
    });
    if (place.application == nullptr) {
        return false;
    }
    Cancel(place, GUESTRPC_OK);
    return true;
}
