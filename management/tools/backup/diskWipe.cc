// Has the guest's tools overwrite the free space of its disks with zeros (qev/calls/diskWipe.h).
//
//     machine                                      the tools' service
//     diskwiper.initiate.wipe XDR(time, id)    ──►
//                                              ◄── tools.disk.wipe.progress ID PERCENT, over and
//                                              over
//     diskwiper.cancel.wipe                    ──►
//
// A report with another id or an impossible number ends the wipe.
#include "qev/calls/diskWipe.h"

#include <cinttypes>
#include <cstdio>
#include <memory>
#include <random>
#include <utility>

#include "lib/log/guestLog.h"
#include "lib/string/strUtil.h"
#include "lib/user/msg.h"
#include "management/tools/rpc/xdrBuf.h"
#include "management/tools/toolsInt.h"
#include "qev/main/config/guestOSSettings.h"

namespace {

constexpr char kService[] = "toolbox";

// Guarded by the VM lock, which the guest's reports hold too.
struct Wipe {
    uint32_t id = 0;
    ToolsDiskWipeProgressFn progress = nullptr;  // null: none runs
    void* data = nullptr;
};
Wipe current;

struct Call {
    ToolsDiskWipeDoneFn done;
    void* data;
    uint32_t id;
};

// Main thread.
void End(const std::string& text) {
    const Wipe ended = std::exchange(current, {});
    if (ended.progress != nullptr) {
        ended.progress(ended.data, false, 0, text);
    }
}

void HaveInitiated(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<Call> call(static_cast<Call*>(data));
    const bool ok = answer.Succeeded();
    if (!ok) {
        GUEST_LOG("%s: Disk wipe initiated RPC Error: rpcStatus: %d,tclStatus: %d result '%s'\n",
                  "ToolsDiskWipeInitiated", answer.flags, answer.status, answer.text.c_str());
        if (current.id == call->id) {
            current = {};
        }
    }
    call->done(call->data, ok, answer.text);
}

bool TakeProgress(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    if (arguments.empty()) {
        return ToolsRefuse(reply, "1 argument expected");
    }
    if (current.progress == nullptr) {
        return ToolsRefuse(reply, "No ongoing wipe operation");
    }
    constexpr int32_t kMostPercent = 100;
    const std::string text(arguments.substr(0, arguments.find('\0')));
    size_t position = 0;
    uint32_t id;
    int32_t percent;
    const bool runs = StrUtil_NextTokenUint32(&id, &position, text, " ") &&
                      StrUtil_NextTokenInt32(&percent, &position, text, " ") && id == current.id &&
                      percent >= 0 && percent <= kMostPercent;
    if (!runs) {
        GUEST_LOG("%s: progress response: %s \n", "ToolsRpcDiskWipeProgress", text.c_str());
        percent = 0;
    }
    Tools_RunOnMainThread([runs, percent, text, id = current.id] {
        if (current.progress == nullptr || current.id != id) {
            return;
        }
        if (runs) {
            current.progress(current.data, true, percent, text);
        } else {
            End(text);
        }
    });
    return true;
}

void HaveCancelled(void* data, const GuestRpcAnswer& answer) {
    const std::unique_ptr<Call> call(static_cast<Call*>(data));
    if (!answer.Succeeded()) {
        GUEST_LOG("%s: Disk wipe cancel RPC Error: rpcStatus: %d, tclStatus: %d result '%s'\n",
                  "ToolsDiskWipeCancelCompletionCB", answer.flags, answer.status,
                  answer.text.c_str());
    }
    if (call->done != nullptr) {
        call->done(call->data, answer.Succeeded(), answer.text);
    }
    if (current.id == call->id) {
        End("Operation cancelled");
    }
}

const char* FindObstacle() {
    if (!GuestOS_IsWindows(GuestOS_GetId())) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.zorad.wipe.unsupportedGuest)Disk wipe operations are not support "
            "with the current guest operating system.");
        return "Disk wipe operations are not supported for the current Guest OS";
    }
    if (Tools_GetRunningStatus() == TOOLS_NOT_RUNNING) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.disk.zorad.wipe.toolsNotRunning)Zorvan Tools is not running in the "
            "guest.\n");
        return "Zorvan Tools is not running in the Guest OS";
    }
    return nullptr;
}

// Ids of different runs of the process differ, so that a guest that still wipes for an earlier one
// is told apart.
uint32_t NewId() {
    static std::mt19937 random{std::random_device()()};
    uint32_t id;
    do {
        id = static_cast<uint32_t>(random());
    } while (id == 0);
    return id;
}

bool Init() {
    GuestRpc_RegisterCommand(GUESTRPC_DISK_WIPE_PROGRESS, "toolsDiskWiperProgress",
                             "tools.disk.wipe.progress", TakeProgress, nullptr);
    return true;
}

void Exit() {
    GuestRpc_UnregisterCommand(GUESTRPC_DISK_WIPE_PROGRESS);
    current = {};
}

void Reset() {
    Tools_RunOnMainThread([id = current.id] {
        if (current.id == id) {
            End("Device reset");
        }
    });
}

}  // namespace

TOOLS_MODULE(diskWipe, .init = Init, .exit = Exit, .reset = Reset);

void ToolsDiskWipe_Initiate(ToolsDiskWipeDoneFn started, void* startedData,
                            ToolsDiskWipeProgressFn progress, void* progressData, int timeoutS) {
    if (const char* const obstacle = FindObstacle()) {
        return started(startedData, false, obstacle);
    }
    constexpr int kDefaultTimeoutS = 10;
    const Wipe wipe = {.id = NewId(), .progress = progress, .data = progressData};
    DiskWiperInputV1 input = {.first = timeoutS, .second = wipe.id};
    DiskWiperInput record = {.ver = GUEST_MESSAGE_V1, .DiskWiperInput_u = {.v1 = &input}};
    std::string message = "diskwiper.initiate.wipe ";
    if (!Xdr_Append(&message, xdr_DiskWiperInput, &record)) {
        Log("%s: %s\n", __func__, "Could not encode XDR buffer");
        return started(startedData, false, "Could not encode XDR buffer");
    }
    current = wipe;
    auto* const call = new Call{started, startedData, wipe.id};
    if (GuestRpc_SendTCLOMsg(
            kService, message,
            uint64_t{1'000'000} * static_cast<uint64_t>(timeoutS > 0 ? timeoutS : kDefaultTimeoutS),
            HaveInitiated, call) == 0) {
        constexpr char kNotSent[] = "Could not send disk wipe RPC";
        Log("%s: %s\n", __func__, kNotSent);
        delete call;
        current = {};
        started(startedData, false, kNotSent);
    }
}

void ToolsDiskWipe_Cancel(ToolsDiskWipeDoneFn done, void* data) {
    auto* const call = new Call{done, data, current.id};
    if (GuestRpc_SendTCLOMsg(kService, "diskwiper.cancel.wipe ", 0, HaveCancelled, call) != 0) {
        return;
    }
    delete call;
    if (done != nullptr) {
        done(data, false, "Could not send disk wipe cancel RPC");
    }
    End("Operation cancelled");
}
