#include "qev/zorad/zoradRequest.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "lib/log/log.h"
#include "lib/misc/host/hostinfo.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "lib/vmdb/vmdbUtil.h"
#include "qev/calls/automation.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"

namespace {

constexpr uint64_t kMinReportUs = 200'000;
constexpr uint64_t kMaxReportUs = 60'000'000;
constexpr uint64_t kPumpUs = 1'000'000;

std::vector<ZoradRequest> openRequests;  // oldest first; guarded by the lock

uint64_t NowUs() { return Hostinfo_MonotonicTimeNS() / 1000; }

// ---- Work ------------------------------------------------------------------------------------

// The state is alive: whoever answers the request takes its work out of the poll loop first.
void RunWork(void* data) {
    const std::vector<ZoradRequest> all = ZoradRequest_ListOpen();
    const auto request =
        std::ranges::find(all, data, [](const ZoradRequest& r) -> void* { return r.state.get(); });
    if (request != all.end()) {
        request->state->isBegun = true;
        const auto urgent = std::move(request->state->urgent);
        std::exchange(request->state->work, nullptr)(*request, request->state->workArgument);
    }
}

// ---- Answers ---------------------------------------------------------------------------------

// Closes the request. False when that has happened before.
bool Close(const ZoradRequest& request) {
    if (request.state == nullptr) {
        return false;
    }
    {
        const RecLockScope lock(Zorad_GetLock());
        if (!std::exchange(request.state->open, false)) {
            return false;
        }
        std::erase(openRequests, request);
    }
    if (std::exchange(request.state->work, nullptr) != nullptr) {
        Poll_CallbackRemove(request.state->workClasses, request.state->workFlags, RunWork,
                            request.state.get(), PollRTime);
    }
    request.state->urgent.reset();
    return true;
}

struct Progress {
    uint64_t done;
    uint64_t total;
    int percent;
};

VmdbError SetStatus(VmdbCtx* context, const Progress* progress, bool isError,
                    const MsgList* messages) {
    if (progress != nullptr) {
        VMDB_TRY(Vmdb_Set(context, "status/", "inProgress"));
        VMDB_TRY(Vmdb_SetInt(context, "status/inProgress/percentDone/", progress->percent));
        VMDB_TRY(Vmdb_SetULong(context, "status/inProgress/current/", progress->done));
        VMDB_TRY(Vmdb_SetULong(context, "status/inProgress/maximum/", progress->total));
        if (messages != nullptr) {
            VMDB_TRY(
                Vmdb_Set(context, "status/inProgress/statusMessage", Msg_ListToString(*messages)));
        }
    } else if (isError) {
        VMDB_TRY(Vmdb_Set(context, "status/", "error"));
        VMDB_TRY(Vmdb_SetInt(context, "status/error/errCode/", VMDB_MESSAGE));
        VMDB_TRY(Vmdb_Set(context, "status/error/errMsg/", Msg_ListToString(*messages)));
    } else {
        VMDB_TRY(Vmdb_Set(context, "status/", "done"));
    }
    return VmdbUtil_SetMsgList(context, messages == nullptr ? MsgList() : *messages);
}

// Writes the status next to the command's "op" node, on any thread. A command that is over leaves
// this database then; the client's own has it still.
void WriteStatus(const ZoradRequestState& request, const Progress* progress, bool isError,
                 const MsgList* messages) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    VmdbError error = context == nullptr ? VMDB_ERROR : VMDB_SUCCESS;
    for (const std::string_view path : {std::string_view(request.commandPath), {".."}}) {
        error = error < 0 ? error : Vmdb_SetCurrentPath(context.get(), path);
    }
    error = error < 0 ? error : Vmdb_BeginTransaction(context.get());
    if (error >= 0) {
        error = SetStatus(context.get(), progress, isError, messages);
        const VmdbError end =
            Vmdb_EndTransaction(context.get(), error < 0 ? VmdbEnd::Abort : VmdbEnd::Commit);
        error = error < 0 ? error : end;
    }
    if (error < 0) {
        Log("Failed to send RPC error stack to client\n");
    } else if (progress == nullptr) {
        (void)Vmdb_LocalArrayUnset(context.get(), "", VmdbCommands::All);  // it may be gone
    }
}

bool Answer(const ZoradRequest& request, bool isError, const MsgList* messages,
            std::span<const uint8_t> fields = {}) {
    if (!Close(request)) {
        return true;
    }
    const ZoradRequestState& state = *request.state;
    if (state.client == nullptr) {
        WriteStatus(state, nullptr, isError, messages);
        return true;
    }
    return ZoradTransport_ServerSendResponse(
        state.client, {.sequence = state.sequence,
                       .device = state.deviceName,
                       .operationId = state.operationId,
                       .status = isError ? ZoradReplyStatus::Error : ZoradReplyStatus::Done,
                       .messages = messages,
                       .data = fields});
}

// With the calling thread's pending messages.
void AnswerWithPending(const ZoradRequest& request, bool isError) {
    MsgList messages = Msg_TakeList();
    if (request.state != nullptr && request.state->client != nullptr) {
        messages.messages.reverse();  // the socket's side expects the newest first
    }
    Answer(request, isError, MsgList_HasMsg(messages) ? &messages : nullptr);
}

}  // namespace

ZoradRequest ZoradRequest_Open(std::unique_ptr<ZoradRequestState> state) {
    const ZoradRequest request{std::move(state)};
    const RecLockScope lock(Zorad_GetLock());
    request.state->open = true;
    openRequests.push_back(request);
    return request;
}

std::vector<ZoradRequest> ZoradRequest_ListOpen() {
    const RecLockScope lock(Zorad_GetLock());
    return openRequests;
}

bool ZoradRequest_IsOpen(const ZoradRequest& request) {
    const RecLockScope lock(Zorad_GetLock());
    return request.state != nullptr && request.state->open;
}

bool ZoradRequest_HasClient(const ZoradRequest& request) {
    return request.state->client == nullptr ||
           ZoradTransport_ServerIsConnected(request.state->client);
}

Device* ZoradRequest_GetDevice(const ZoradRequest& request) { return request.state->device; }

const std::string& ZoradRequest_GetDeviceName(const ZoradRequest& request) {
    return request.state->deviceName;
}

VmdbCtx* ZoradRequest_GetVmdbCtx(const ZoradRequest& request) {
    return request.state->context.get();
}

std::span<const uint8_t> ZoradRequest_GetPayload(const ZoradRequest& request) {
    return request.state->payload;
}

void ZoradRequest_OutliveRestart(const ZoradRequest& request) { request.state->outlives = true; }

void ZoradRequest_BeginAfterRestart(const ZoradRequest& request) { request.state->isBegun = false; }

void ZoradRequest_HoldOffQuestions(const ZoradRequest& request, VUIEnd end) {
    request.state->urgent = std::make_unique<VUIUrgentRequest>(end);
}

void ZoradRequest_QueueWork(const ZoradRequest& request, ZoradWorkFn work, const void* argument,
                            MXUserRecLock* lock, ZoradWorkTime time) {
    if (!ZoradRequest_IsOpen(request)) {
        return;
    }
    ZoradRequestState* const state = request.state.get();
    VERIFY(state->work == nullptr);
    state->work = work;
    state->workArgument = argument;
    // At power-off the devices go, which answers their requests. "Bootstrap" stays.
    if (state->device->registration != nullptr) {
        state->workFlags = PollFlagRemoveAtPowerOff;
    }
    state->workClasses =
        time == ZoradWorkTime::Always ? PollMaskMainThread : PollMaskMain | PollMaskPaused;
    VERIFY(Poll_Callback(state->workClasses, state->workFlags, RunWork, state, PollRTime, 0,
                         lock) == PollSuccess);
}

// ---- Answers ---------------------------------------------------------------------------------

void Zorad_ReplyDone(const ZoradRequest& request) { AnswerWithPending(request, false); }

void Zorad_ReplyError(const ZoradRequest& request, const MsgList& messages) {
    if (MsgList_HasMsg(messages)) {
        Answer(request, true, &messages);
        return;
    }
    if (!Msg_HasPending()) {
        Msg_AppendFormatted("@&!*@*@(msg.rpc.error.generic)Unknown error.");
    }
    AnswerWithPending(request, true);
}

bool Zorad_SendFields(const ZoradRequest& request, std::span<const uint8_t> fields) {
    const bool ok = Answer(request, false, nullptr, fields);
    if (!ok) {
        Warning("%s: failed to send fields info for '%s' to %p.\n", __func__,
                request.state->deviceName.c_str(), static_cast<void*>(request.state->client.get()));
    }
    return ok;
}

void Zorad_ReplyUnrecognized(const ZoradRequest& request, std::string_view device,
                             std::string_view operation) {
    Zorad_ReplyError(request,
                     MsgList_Create("@&!*@*@(msg.rpc.error.notimplemented)Unrecognized "
                                    "command '%s::%s'.",
                                    std::string(device).c_str(), std::string(operation).c_str()));
}

void Zorad_ReplyUnrecognizedDevice(const ZoradRequest& request, std::string_view device) {
    Zorad_ReplyError(request,
                     MsgList_Create("@&!*@*@(msg.rpc.error.nodev)Unrecognized device '%s'.",
                                    std::string(device).c_str()));
}

void Zorad_ReplyDeviceNotAvailable(const ZoradRequest& request, std::string_view device) {
    Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.zorad.deviceNotAvailable)Device '%s' is "
                                             "not available.",
                                             std::string(device).c_str()));
}

void Zorad_ReplyPoweringOff(const ZoradRequest& request) {
    Zorad_ReplyError(request,
                     MsgList_Create("@&!*@*@(msg.rpc.error.poweringoff)The virtual machine is "
                                    "powering off."));
}

void Zorad_ReplyWaitForShutdown(const ZoradRequest& request) {
    Zorad_ReplyError(request,
                     MsgList_Create("@&!*@*@(msg.zorad.waitForShutdown)The operation succeeded. "
                                    "Deferring completion until QEV shutdown."));
}

void Zorad_ReplyWaitForShutdownFail(const ZoradRequest& request) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.zorad.waitForShutdown.fail)The operation failed. Deferring completion until "
        "QEV shutdown.");
    Zorad_ReplyError(request);
}

void Zorad_ReplyMigrationSuccess(const ZoradRequest& request) {
    Zorad_ReplyError(request,
                     MsgList_Create("@&!*@*@(msg.zorad.migrationSuccess)The migration succeeded. "
                                    "Defer completion until QEV shutdown and skip any QEV "
                                    "reload."));
}

// ---- Progress --------------------------------------------------------------------------------

void Zorad_ReportProgress(const ZoradRequest& request, uint64_t done, uint64_t total,
                          const MsgList* message) {
    if (!ZoradRequest_IsOpen(request)) {
        return;
    }
    ZoradRequestState& state = *request.state;
    const uint64_t delayUs =
        static_cast<uint64_t>(std::max(ConfigDB_GetInt32(0, "zorad.progressDelayMS"), 0)) * 1000;
    const int percent =
        total == 0 ? 0
                   : static_cast<int>(std::min<__uint128_t>(__uint128_t{done} * 100 / total, 100));
    const bool mayPump = gettid() == getpid() || QEV_GetCurrentVCPU() >= 0;
    const uint64_t nowUs = NowUs();
    bool report = false;
    bool pump = false;
    {
        const RecLockScope lock(Zorad_GetLock());
        const uint64_t sinceReportUs = nowUs - state.lastReportUs;
        report = state.lastReportUs == 0 || sinceReportUs > kMaxReportUs ||
                 (percent != state.lastPercent && sinceReportUs > kMinReportUs);
        pump = mayPump && (percent > state.lastPercent || state.lastPumpUs == 0 ||
                           nowUs - state.lastPumpUs > kPumpUs || delayUs > 0);
        state.lastReportUs = report ? nowUs : state.lastReportUs;
        state.lastPumpUs = pump ? nowUs : state.lastPumpUs;
        state.lastPercent = percent;
    }
    VMAutomation_OpenUIDialog(false);
    if (report && state.client == nullptr) {
        const Progress progress = {done, total, percent};
        WriteStatus(state, &progress, false, message);
    } else if (report) {
        ZoradTransport_ServerSendResponse(state.client, {.sequence = state.sequence,
                                                         .device = state.deviceName,
                                                         .operationId = state.operationId,
                                                         .status = ZoradReplyStatus::InProgress,
                                                         .current = done,
                                                         .maximum = total,
                                                         .messages = message});
    }
    if (pump) {
        do {
            QEVVmdb_PumpPoll(false);
        } while (NowUs() - nowUs < delayUs);
    } else if (!mayPump && delayUs > 0) {
        usleep(static_cast<useconds_t>(delayUs));
    }
    VMAutomation_CloseUIDialog(false);
}
