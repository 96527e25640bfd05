// The automation server's life, and the socket through which clients come in.
#include <algorithm>
#include <utility>

#include "lib/config/preference.h"
#include "lib/connect/cnx.h"
#include "lib/connect/cnxUnix.h"
#include "lib/crypto/cryptoKeyedHash.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "lib/user/msg.h"
#include "management/automation/automationInt.h"
#include "management/automation/guestCommands.h"
#include "management/automation/powerCommands.h"
#include "management/automation/zoradModules.h"
#include "qev/calls/automation.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "zorad/modules/VMAutomation.h"

VMAutomationServer vmAutomation;

namespace {

constexpr char kSocketName[] = "testAutomation";
constexpr uint32_t kAcceptFlags = PollFlagPeriodic | PollFlagRead;

std::unique_ptr<CnxConnection> listener;
bool accepting = false;

// ---- Clients that come -----------------------------------------------------------------------

// A client of the daemon sends the token first that the daemon has told us.
void CheckToken(const VMAutomationConnectionPtr& connection, const std::string& token) {
    connection->message.assign(token.size(), 0);
    connection->token = token;
    const auto check = [](void*, int, AsyncSocket*, void* data) {
        const auto& all = VMAutomation_GetConnections();
        const auto found = std::ranges::find(all, data, &VMAutomationConnectionPtr::get);
        if (found == all.end()) {
            return;
        }
        const VMAutomationConnectionPtr client = *found;
        const std::string expected = std::exchange(client->token, {});
        const std::span<const uint8_t> bytes(reinterpret_cast<const uint8_t*>(expected.data()),
                                             expected.size());
        if (CryptoKeyedHash_Equal(client->message, bytes)) {
            Log("%s: new connection from authd authenticated\n", "VMAutomationQEVAuthdSecurity");
            VMAutomationListenForNextMessage(client);
        } else {
            Log("%s: failed client auth check!\n", "VMAutomationQEVAuthdSecurity");
            VMAutomationCloseConnection(client, VMAutomationEnd::Closed);
        }
    };
    const AsyncSocketError error =
        AsyncSocket_Recv(connection->socket, connection->message.data(),
                         static_cast<int>(connection->message.size()), check, connection.get());
    if (error != ASOCKERR_SUCCESS) {
        VMAutomationCloseConnection(connection, VMAutomationEnd::Closed);
    }
}

void TakeClient(void*, std::unique_ptr<CnxConnection> accepted) {
    if (accepted == nullptr) {
        Warning("VMAutomation: Unable to accept a connection.\n");
        return;
    }
    const bool isSSL = Cnx_IsSSL(accepted.get());
    const std::string token = Cnx_GetPeerExtraInfo(accepted.get());
    if (isSSL && token.empty() && ConfigDB_GetBool(false, "vmAutomation.secureHandoff")) {
        Log("VMAutomation: cannot authenticate 2nd SSL session\n");
        return;
    }
    const VMAutomationConnectionPtr connection = VMAutomationNewConnection(
        Cnx_GetPeerFD(accepted.get(), true), Cnx_GetPeerIP(accepted.get()) == "local", isSSL);
    if (connection == nullptr) {
        return;
    }
    VMAutomationAddConnection(connection);
    if (token.empty()) {
        VMAutomationListenForNextMessage(connection);
    } else {
        CheckToken(connection, token);
    }
}

void VMAutomationAcceptConnection(void*) { Cnx_Accept(listener.get(), {.receive = TakeClient}); }

bool VMAutomationOpenListenerSocket() {
    if (listener != nullptr) {
        return true;
    }
    const std::unique_ptr<CnxConnectParams> params = Cnx_NewConnectParams();
    Cnx_SetUnixSocketParams(params.get(), kSocketName, nullptr, nullptr, 3);
    Cnx_StopListening(params.get());  // removes the socket's file if there is one
    std::unique_ptr<CnxConnection> connection = Cnx_NewConnection();
    if (!Cnx_PrepareToListen(params.get(), connection.get()) ||
        Poll_Callback(PollMaskMainThread, kAcceptFlags, VMAutomationAcceptConnection, nullptr,
                      PollDevice, Cnx_GetWaitFD(connection.get(), false), nullptr) != PollSuccess) {
        Warning("VMAutomation: Unable to open the listener socket.\n");
        return false;
    }
    listener = std::move(connection);
    accepting = true;
    Jol_Debug("%s() listening\n", __func__);
    return true;
}

// ---- With the process ------------------------------------------------------------------------

bool VMAutomation_Init() {
    jolDebugGlobalSpewLevel = Preference_GetInt32(0, "jol.debugLevel");
    Log("VMAutomation: Initializing VMAutomation.\n");
    vmAutomation = {.initialized = true, .qevIsInitializing = true};
    AsyncSocket_Init();
    // A process without a directory for its sockets runs its machine without such clients.
    VMAutomationOpenListenerSocket();
    VMAutomation_WatchConnections();
    return true;
}

// Another process of the machine takes the clients over.
bool IsHandedOver() { return AppState_Get(AppStateVariable::Checkpoint) == APPSTATE_HANDED_OVER; }

void VMAutomation_LateShutdown() {
    VMAutomation_StopListen();
    listener.reset();
    const bool handOver = IsHandedOver();
    if (handOver) {
        Log("Passing sockets to new QEV.\n");
    }
    for (const VMAutomationConnectionPtr& connection : std::vector(VMAutomation_GetConnections())) {
        VMAutomationCloseConnection(
            connection, handOver ? VMAutomationEnd::HandedOver : VMAutomationEnd::PowerOff);
    }
    VMAutomation_UnwatchConnections();
    vmAutomation.initialized = false;
}

// ---- With the machine ------------------------------------------------------------------------

// What the guest was running has ended with it, and nobody reports that.
void DiscardPrograms() {
    for (const bool ofUser : {false, true}) {
        VMAutomation_DiscardPrograms(JOL_E_TOOLS_NOT_RUNNING, ofUser);
    }
}

void VMAutomationReset(Device*) { VMAutomation_QueueOnMainThread(DiscardPrograms); }

void VMAutomationPowerOff(Device* device) {
    Device_DefaultPowerOff(device);
    VMAutomationClearCachedState();
    vmAutomation.toolsServiceRuns = false;
    vmAutomation.toolsUserRuns = false;
    vmAutomation.toolsHaveCapabilities = false;
    if (PowerCycle_IsMoreToCome()) {
        Log("VMAutomation: Leaving module running until next state change.\n");
        if (!PowerCycle_IsResuming()) {
            DiscardPrograms();
        }
        return;
    }
    VMAutomationDiscardActiveCommands(nullptr, VMAutomationEnd::PowerOff);
    VMAutomation_RefuseQueuedCommands();
    CnxUnix_SetConfigFileLink(ConfigDB_GetConfigFilePath().value_or(""), false);
}
constexpr DeviceOps kOps = {.powerOff = VMAutomationPowerOff, .reset = VMAutomationReset};

// Behind what guest RPC has to tell of the messages that the checkpoint has cut off.
int32_t VMAutomationCheckpointSync(CheckpointState*, void*) {
    if (Checkpoint_GetMode() == CHECKPOINT_MODE_CONTINUE_SYNC) {
        VMAutomation_QueueOnMainThread(VMAutomationResendQueuedCommands);
    }
    return CHECKPOINT_DONE;
}

// A machine that moves while a client has paused it stays paused.
int32_t VMAutomationCheckpoint(CheckpointState* state, void*) {
    constexpr char kPaused[] = "paused";
    bool paused = VMAutomation_IsPaused();
    if (!Checkpoint_IsSaving()) {
        if (Checkpoint_HasItem(state, kPaused)) {
            VMAutomation_PauseVCPUs(true, __func__);
        }
    } else if (paused && Migrate_InProgress()) {
        Checkpoint_Bool(state, kPaused, &paused);
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {.checkpoint = VMAutomationCheckpoint,
                                               .sync = VMAutomationCheckpointSync};

bool VMAutomation_EarlyPowerOn() {
    VMAutomation_InitPause();
    auto* const device = new Device("VMAutomation", &kOps);
    device->zoradClass = VMAutomation_GetZoradClass();
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
    VMAutomationPublishState();
    ZoradHotPlugManager_Register();
    ZoradVMVariable_Register();
    ZoradPowerState_Register();
    return true;
}

bool VMAutomation_PowerOn() {
    vmAutomation.qevIsInitializing = false;
    (void)Poll_Callback(
        PollMaskMain | PollMaskPaused, PollFlagPeriodic | PollFlagRemoveAtPowerOff,
        [](void*) { VMAutomationProcessQueuedCommands(); }, nullptr, PollLoopPass, 0, nullptr);
    VMAutomationPublishStaticState();
    VMAutomationOpenListenerSocket();
    CnxUnix_SetConfigFileLink(ConfigDB_GetConfigFilePath().value_or(""), true);
    return true;
}

}  // namespace

void VMAutomation_StopListen() {
    if (std::exchange(accepting, false)) {
        Log("%s. Closing listener socket.\n", __func__);
        Poll_CallbackRemove(PollMaskMainThread, kAcceptFlags, VMAutomationAcceptConnection, nullptr,
                            PollDevice);
        Cnx_AcceptLast(listener.get(), {.receive = TakeClient});
    }
}

void VMAutomation_EndIntake() {
    constexpr int kTimeoutMs = 1000;  // for what has come already
    if (IsHandedOver()) {             // with what their sockets hold
        return;
    }
    for (const VMAutomationConnectionPtr& connection : std::vector(VMAutomation_GetConnections())) {
        if (connection->socket != nullptr) {
            (void)AsyncSocket_TCPEndRecv(connection->socket, kTimeoutMs);
        }
    }
}

INIT_ROW(6, "VMAutomation", VMAutomation_Init, VMAutomation_LateShutdown);
POWERON_ROW(53, "VMAutomationEarly", VMAutomation_EarlyPowerOn, nullptr);
POWERON_ROW(180, "VMAutomation", VMAutomation_PowerOn, nullptr);
