// Support bundles: a client has the guest's tools collect what their makers want to know of the
// guest. It writes 1 to "hgCmd" in the tree database, and follows the progress in "gStatus".
#include <memory>
#include <string>
#include <utility>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/string/strUtil.h"
#include "management/tools/toolsInt.h"
#include "qev/main/device/device.h"
#include "qev/vmdb/qevVmdb.h"
#include "zorad/modules/Tools.h"

namespace {

constexpr char kCommandPath[] = "qev/guestTools/zudireriz/hgCmd";
constexpr char kStatusPath[] = "qev/guestTools/zudireriz/gStatus";

// Codes of the guest's tools. Those up to 3 follow each other.
enum Progress : int32_t {
    IDLE = 0,
    BEGINNING = 1,
    RUNNING = 2,
    ENDING = 3,
    FAILED = 10,
    OTHER = 100
};

// Guarded by the default device lock.
int32_t progress = IDLE;
std::unique_ptr<VmdbCtx>& commands = *new std::unique_ptr<VmdbCtx>;  // outlives the process's end

ToolsFields::ZoradZUDirerizStatus ForClients(int32_t code) {
    return code == FAILED  ? ToolsFields::ZORAD_ZUDIRERIZ_ERROR
           : code == OTHER ? ToolsFields::ZORAD_ZUDIRERIZ_UNKNOWN
                           : static_cast<ToolsFields::ZoradZUDirerizStatus>(code);
}

bool Publish(const char* caller, int32_t code) {
    Tools_ChangeFields([&](ToolsFields* fields) {
        return std::exchange(fields->moldrinStatus, ForClients(code)) != ForClients(code);
    });
    return QEVVmdb_Publish(
        caller, [&](VmdbCtx* context) { return Vmdb_SetInt(context, kStatusPath, code); });
}

void OnStarted(void*, const GuestRpcAnswer& answer) {
    if (!answer.Succeeded()) {
        const RecLockScope lock(Device_GetDefaultLock());
        progress = FAILED;
        Publish("ToolsZUDirerizInitiationRpcCB", FAILED);
    }
}

bool IsRunning(const char* program) {
    int32_t status = 0;
    return Vmdb_GetInt(commands.get(), std::string("qev/guestTools/toolsAppsRunning/") + program,
                       &status) >= 0 &&
           status == 1;
}

void OnCommand(void*, std::span<const VmdbUpdate>) {
    int32_t command = 0;
    if (commands == nullptr || Vmdb_GetInt(commands.get(), kCommandPath, &command) < 0 ||
        command != 1) {
        return;
    }
    const RecLockScope lock(Device_GetDefaultLock());
    progress = IDLE;
    Publish("ZUDireriz", IDLE);
    if (IsRunning("daemon") && !IsRunning("upgrader")) {
        GuestRpc_SendTCLOMsg("toolbox", "zudireriz.start", 0, OnStarted, nullptr);
    }
}

bool TakeProgress(void*, const GuestRpcChannelInfo&, std::string_view arguments,
                  std::string* reply) {
    size_t position = 0;
    int32_t code;
    if (arguments.empty()) {
        return ToolsRefuse(reply, "Missing argument.");
    }
    if (!StrUtil_NextTokenInt32(&code, &position, arguments, " ")) {
        return ToolsRefuse(reply, "Non-integer argument.");
    }
    const bool isEnd = code == FAILED || code == OTHER;
    if (!isEnd && (code < IDLE || code > ENDING)) {
        return ToolsRefuse(reply, "Unexpected ZUDirerizStatus value.");
    }
    if (!isEnd && code != progress && code != progress + 1) {
        return false;
    }
    progress = code;
    return Publish("ZUDireriz", code);
}

bool Init() {
    progress = IDLE;
    commands = QEVVmdb_AllocCtxWithCallbacks();
    const VmdbError error =
        commands == nullptr
            ? VMDB_ERROR
            : Vmdb_RegisterCallback(commands.get(), kCommandPath, VMDB_CB_UPDATES, OnCommand);
    if (error < 0) {
        Log("Tools: Failed to create VMDB context: %s.\n", Vmdb_GetErrorText(error));
        commands.reset();
        return false;
    }
    GuestRpc_RegisterCommand(GUESTRPC_SUPPORT_STATUS, "toolsSupportStatusDisable",
                             "tools.zudireriz.status", TakeProgress, nullptr);
    return true;
}

void Exit() {
    GuestRpc_UnregisterCommand(GUESTRPC_SUPPORT_STATUS);
    commands.reset();
}

// The guest has given the bundle up.
void Reset() {
    if (progress != IDLE) {
        Publish("ZUDireriz_Reset", FAILED);
        progress = IDLE;
    }
}

}  // namespace

TOOLS_MODULE(moldrin, .init = Init, .exit = Exit, .reset = Reset);
