// The module "GuestQuiesce": a client brings the guest to rest, copies its disks by its own means,
// and lets it go on. toolsBackup.h does the work.
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/zorad/zoradResult.h"
#include "management/tools/backup/toolsBackup.h"
#include "qev/main/device/device.h"
#include "qev/zorad/zoradRequest.h"
#include "zorad/modules/GuestQuiesce.h"

namespace {

// Main thread, as the module's operations and the answers of the backup.
enum class State { Idle, Beginning, Quiesced, Ending };
State state = State::Idle;
ZoradRequest request;  // the one that waits, if any

// The waiting request is taken out as it is answered, so that it can't get a second reply.
void Fail(SnapshotError error) {
    Zorad_ReplyError(std::exchange(request, {}), MsgList_CreateStr(Snapshot_Err2String(error)));
}

// Can be called twice for one Begin: first with the outcome of quiescing, and again if the guest
// fails while it is at rest, since toolsBackup.cc keeps the callback of an operation without a
// snapshot. At the second call the client already has its reply, so the failure is only logged,
// and an End that follows is refused.
void HaveBegun(void*, bool, SnapshotError error) {
    constexpr char kName[] = "GuestQuiesceBeginCb";
    if (!error.Failed()) {
        state = State::Quiesced;
        return Zorad_ReplyDone(std::exchange(request, {}));
    }
    if (state == State::Quiesced) {
        Log("%s: Quiesce operation aborted before end quiesce, error %d, state = %d.\n", kName,
            error.type, static_cast<int>(state));
    } else {
        Log("%s: Quiesce begin operation failed, error %d.\n", kName, error.type);
        Fail(error);
    }
    state = State::Idle;
}

// The state returns to Idle whether the end went well or not, so a new Begin is possible after a
// failed End.
void HaveEnded(void*, bool, SnapshotError error) {
    state = State::Idle;
    if (error.Failed()) {
        Log("%s: Quiesce end operation failed, error %d.\n", "GuestQuiesceEndCb", error.type);
        Fail(error);
    } else {
        Zorad_ReplyDone(std::exchange(request, {}));
    }
}

void Refuse(const ZoradRequest& untimely) {
    MsgList messages;
    Zorad_ErrInvalidVMState(&messages);
    Zorad_ReplyError(untimely, messages);
}

void Begin(Device*, const ZoradRequest& newRequest, bool quiesceApps, bool quiesceFS,
           bool allowHWProvider, bool execScripts, const std::optional<std::string>& scriptArg,
           int32_t timeout) {
    if (state != State::Idle) {
        Log("%s: Quiesce is already in progress, state = %d.\n", "GuestQuiesceBegin",
            static_cast<int>(state));
        return Refuse(newRequest);
    }
    // State and request are set before the call, because ToolsBackup_GuestQuiesceBegin can fail
    // and call HaveBegun before it returns. Set afterwards, they would overwrite Idle with
    // Beginning, and later Begins would be refused.
    state = State::Beginning;
    request = newRequest;
    ToolsBackup_GuestQuiesceBegin({.applications = quiesceApps,
                                   .fileSystems = quiesceFS,
                                   .hardwareProvider = allowHWProvider,
                                   .scripts = execScripts,
                                   .scriptArgument = scriptArg.value_or(""),
                                   .timeoutS = static_cast<uint32_t>(timeout)},
                                  HaveBegun, nullptr);
}

void End(Device*, const ZoradRequest& newRequest) {
    if (state != State::Quiesced) {
        Log("%s: Mismatched or stale end quiesce, state = %d.\n", "GuestQuiesceEnd",
            static_cast<int>(state));
        return Refuse(newRequest);
    }
    // Set first for the same reason as in Begin: ToolsBackup_EndQuiesce answers before it returns
    // if the operation is already lost.
    state = State::Ending;
    request = newRequest;
    ToolsBackup_EndQuiesce(0, {}, HaveEnded, nullptr);
}

bool GuestQuiesce_PowerOn() {
    // A state other than Idle left from before would make Begin refuse its first request.
    state = State::Idle;
    request = {};
    auto* const device = new Device("GuestQuiesce", &Device_DefaultOps);
    device->zoradClass = GuestQuiesce_GetZoradClass();
    Device_Register(device);
    return true;
}

}  // namespace

const ZoradVTable_GuestQuiesce _zoradvtable_GuestQuiesce = {.Begin = {.async = Begin},
                                                            .End = {.async = End}};

POWERON_ROW(165, "GuestQuiesce", GuestQuiesce_PowerOn, nullptr);
