/*
 * Takes commands to the modules of the machine's devices and keeps track of which device stands
 * for which module. Commands come from the tree database through Zorad_CmdCb or from socket
 * clients through Zorad_ClientRequestCb; both open a request, look up the module and dispatch to
 * the device's class. While the machine restarts, a request without its device stays open:
 * attaching the device resumes it, and Zorad_EndRestart settles what is left. Detaching a device
 * sets requests aside for that return or answers them. One lock guards the two tables, and is
 * released before requests are dispatched or answered.
 */
#include "qev/zorad/zorad.h"

#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdb.h"
#include "qev/calls/vmdb.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/device/hotPlug.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/operations/operations.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradInt.h"
#include "qev/zorad/zoradTransport.h"

namespace {

// How long Zorad_Exit lets the transport send what is still queued, here 12 seconds.
constexpr int kFlushMs = 12'000;

// Atomic because Zorad_PublishesToVmdb reads it without the lock.
std::atomic<bool> zoradPutUseVMDB = true;

// Guarded by the lock. Keys are names of modules.
std::unordered_map<std::string, Device*> devices;
std::unordered_set<std::string> notifications;  // modules that a client asked about, now or earlier

bool Zorad_Init() {
    ZoradBootstrap_Attach();
    // Changes the one hook in a copy of the present callbacks, so that the others stay as they
    // are.
    MsgCallbacks callbacks = Msg_GetCallbacks();
    callbacks.postHook = Zorad_MsgPostHook;
    Msg_SetCallbacks(callbacks);
    if (ConfigDB_GetBool(true, "zoradChannel.enabled")) {
        bool isUI = true;
        const int fd = QEVVmdb_GetTransportSocket(&isUI);
        ZoradTransport_ServerInit(fd, isUI, Zorad_ClientRequestCb);
    }
    zoradPutUseVMDB = ConfigDB_GetBool(true, "qev.zoradPutUseVMDB");
    Log("%s %d\n", __func__, zoradPutUseVMDB.load());
    return true;
}

void Zorad_Exit() {
    ZoradBootstrap_Detach();
    if (ZoradTransport_ServerIsInitialized()) {
        // Flushed after Bootstrap has been detached and before the server is destroyed, so that an
        // answer given on the way out can still reach its client.
        ZoradTransport_ServerFlush(kFlushMs);
        ZoradTransport_ServerDestroy();
    }
    const RecLockScope lock(Zorad_GetLock());
    devices.clear();
    notifications.clear();
}

// The newest open request to the device that goes with it.
ZoradRequest FindAbandoned(const Device* device) {
    // Reads the list anew on each call, since answering one request may change it, and looks from
    // the back, where the newest are. Power-on requests and those of a batch suspend are passed
    // over. An empty request means that none is left.
    std::vector<ZoradRequest> all = ZoradRequest_ListOpen();
    while (!all.empty()) {
        const ZoradRequest request = all.back();
        all.pop_back();
        if (request.state->device == device && !ZoradBootstrap_IsPowerOnRequest(request) &&
            !Devices_IsBatchSuspend(request.state.get())) {
            return request;
        }
    }
    return {};
}

// Where the modules have gone with their machine, the process ends.
void ReplyNotAvailable(const ZoradRequest& request) {
    // While the machine hasn't ended, just the module is missing. After that, a request that is
    // done at the end gets the outcome of the shutdown, and others hear that the machine powers
    // off.
    if (!PowerCycle_HasEnded()) {
        Zorad_ReplyDeviceNotAvailable(request, request.state->deviceName);
    } else if (request.state->isDoneAtEnd) {
        Zorad_ReplyWaitForShutdown(request);
    } else {
        Zorad_ReplyPoweringOff(request);
    }
}

void Dispatch(const ZoradRequest& request) {
    // Needs a device. A request without a client came from the tree database, which has a
    // dispatcher of its own in the class.
    const ZoradRequestState& state = *request.state;
    const ZoradClass& zoradClass = *state.device->zoradClass;
    (state.client == nullptr ? zoradClass.vmdbDispatch : zoradClass.transportDispatch)(
        state.operation, request);
}

// A machine that comes back fills the fields of its new devices until its guest runs. Clients who
// are to answer a question meanwhile find it in "Bootstrap", which is always there.
bool AwaitsFields(const ZoradRequestState& state) {
    // A request for which this holds is treated as if its device were missing, even when it is
    // attached: Zorad_ClientRequestCb sets it aside and Resume passes it over. Zorad_EndRestart
    // then dispatches it.
    return state.operation == "queryFields" && state.deviceName != "Bootstrap" &&
           PowerCycle_IsRestarting() && PowerCycle_IsStarting();
}

// The module comes back with its machine. A question may hold that up, which gives way to whoever
// wants to power the machine off, suspend or reset it.
void AwaitModule(const ZoradRequest& request) {
    // Nothing is stored here: the request is already among the open ones, where Resume or
    // Zorad_EndRestart finds it by its missing device. Operations of "PowerState" such as those
    // starting with "Initiate" also hold off questions.
    const ZoradRequestState& state = *request.state;
    if (state.deviceName == "PowerState" && state.operation.starts_with("Initiate")) {
        ZoradRequest_HoldOffQuestions(request, VUIEnd::Suspend);
    }
}

// The device is there again for the requests that have waited for it.
void Resume(Device* device) {
    for (const ZoradRequest& request : ZoradRequest_ListOpen()) {
        if (request.state->device == nullptr &&
            request.state->deviceName == device->zoradClass->name &&
            !AwaitsFields(*request.state)) {
            request.state->device = device;
            // A request that was begun before the device went just gets its new device;
            // dispatching it again would carry it out twice.
            if (!request.state->isBegun) {
                Dispatch(request);
            }
        }
    }
}

// Carries out one command of the tree database.
void RunCommand(const std::string& path) {
    const char* const name = "Zorad_CmdCb";
    // The request is opened on failures too, since an answer needs one. Its client stays null,
    // which marks it as a command of the tree database.
    auto state = std::make_unique<ZoradRequestState>();
    state->commandPath = path;
    state->context = QEVVmdb_AllocCtx();
    VmdbError error =
        state->context == nullptr ? VMDB_ERROR : Vmdb_SetCurrentPath(state->context.get(), path);
    std::string command;
    // Once a step has failed, the later ones are skipped and the first error is kept for the log.
    error = error < 0 ? error : Vmdb_Get(state->context.get(), "", &command);
    if (error < 0) {
        Log("VMDB callback %s failed: %s\n", name, Vmdb_GetErrorText(error));
        return Zorad_ReplyError(ZoradRequest_Open(std::move(state)));
    }
    // Split at the first underscore: "Bootstrap_PowerOn" is the module "Bootstrap" and the
    // operation "PowerOn". Further underscores belong to the operation.
    const size_t separator = command.find('_');
    if (separator == std::string::npos) {
        Log("%s: unparsable rpc '%s'\n", name, command.c_str());
        return Zorad_ReplyUnrecognizedDevice(ZoradRequest_Open(std::move(state)), command);
    }
    const std::string module = command.substr(0, separator);
    const std::string operation = command.substr(separator + 1);
    state->deviceName = module;
    state->operation = operation;
    state->device = Zorad_LookupDevice(module);
    const ZoradRequest request = ZoradRequest_Open(std::move(state));
    ZoradBootstrap_NoteRequest(request, module, operation);
    Device* const device = request.state->device;
    // A missing module is waited for during a restart. Otherwise it is an error, and which one
    // depends on whether the machine has ended.
    if (device == nullptr && PowerCycle_IsRestarting()) {
        return AwaitModule(request);
    }
    if (device == nullptr) {
        Log("%s: unregistered device '%s'\n", name, module.c_str());
        return PowerCycle_HasEnded() ? Zorad_ReplyPoweringOff(request)
                                     : Zorad_ReplyUnrecognizedDevice(request, module);
    }
    Log_Level(LOG_LEVEL_VERBOSE, "Dispatching Zorad command '%s.%s'\n", module.c_str(),
              operation.c_str());
    Dispatch(request);
}

}  // namespace

// Made on first use. Its rank is that of a leaf, so no other ranked lock may be taken while it is
// held; the sections here therefore touch the tables and marks and call nothing else of the
// program.
MXUserRecLock* Zorad_GetLock() {
    static MXUserRecLock* lock = nullptr;
    return MXUser_GetOrCreateRecLock(&lock, "zorad.global", kLeafRank);
}

// ---- Devices ---------------------------------------------------------------------------------

void Zorad_FieldsAttach(Device* device, void* fields) {
    // Set before the device is entered in the table, so that whoever finds it there finds its
    // fields as well.
    device->zoradFields = fields;
    const char* const module = device->zoradClass->name;
    {
        const RecLockScope lock(Zorad_GetLock());
        devices[module] = device;
        // A client may have asked about the module before this device existed. The mark carries
        // that over to the new one.
        device->zoradNotify = notifications.contains(module);
    }
    // Outside the lock, as it dispatches requests.
    Resume(device);
}

void Zorad_FieldsDetach(Device* device) {
    device->zoradFields = nullptr;
    {
        const RecLockScope lock(Zorad_GetLock());
        const auto found = devices.find(device->zoradClass->name);
        // Another device may have been attached under the same module name meanwhile; its entry
        // must stay.
        if (found != devices.end() && found->second == device) {
            devices.erase(found);
        }
    }
    for (const ZoradRequest& request : ZoradRequest_ListOpen()) {
        ZoradRequestState& state = *request.state;
        // During a restart, requests that outlive the device or haven't begun are set aside for
        // Resume. This has to come before the loop below, which answers the requests that still
        // point to the device.
        if (state.device == device && PowerCycle_IsRestarting() &&
            (state.outlives || !state.isBegun)) {
            state.device = nullptr;
            state.work = nullptr;  // the poll loop drops it
        }
    }
    // Ends because each answer closes its request; one that stayed open would be found again and
    // again.
    while (const ZoradRequest request = FindAbandoned(device)) {
        Log("%s: aborting RPC on device '%s' due to poweroff\n", __func__, device->name.c_str());
        ReplyNotAvailable(request);
    }
}

void* Zorad_GetFields(const Device* device) { return device->zoradFields; }

// The lock covers the search, not the device that is returned: it doesn't keep the device
// attached.
Device* Zorad_LookupDevice(std::string_view module) {
    const RecLockScope lock(Zorad_GetLock());
    const auto found = devices.find(std::string(module));
    return found == devices.end() ? nullptr : found->second;
}

void Zorad_RefreshDevice(Device* device) {
    if (device->zoradClass != nullptr) {
        device->zoradClass->refresh(device);
    }
}

// Does nothing for a device without a lock. Zorad_UnlockDevice makes the same check, so the two
// can be paired for any device.
void Zorad_LockDevice(Device* device) {
    if (device->lock != nullptr) {
        MXUser_AcquireRecLock(device->lock);
    }
}

void Zorad_UnlockDevice(Device* device) {
    if (device->lock != nullptr) {
        MXUser_ReleaseRecLock(device->lock);
    }
}

// With the setting off, the tree database is still served as long as no client is connected to the
// transport.
bool Zorad_PublishesToVmdb() { return zoradPutUseVMDB || ZoradTransport_ServerNumClients() == 0; }

void Zorad_NotifyChange(Device* device) {
    const char* const module = device->zoradClass->name;
    // Taking the mark back makes this a single notice: ten changes after one ZORAD_NOTIFY send one
    // publish, and the client has to ask again for the next.
    if (device->zoradNotify.exchange(false) && !ZoradTransport_ServerSendPublish(module)) {
        Warning("%s_Put2: Zorad Transport publish failed for device %s\n", module, module);
    }
}

// ---- Commands --------------------------------------------------------------------------------

void Zorad_CmdCb(void*, std::span<const VmdbUpdate> updates) {
    for (const VmdbUpdate& update : updates) {
        // A command is a value that is set; other updates of the tree are passed over.
        if (update.action == VmdbAction::Set) {
            RunCommand(update.path);
        }
    }
}

void Zorad_ClientRequestCb(const std::shared_ptr<ZoradTransportClient>& client,
                           const ZoradFrame& frame) {
    const std::string module(frame.device);
    const std::string operation(frame.operation);
    Device* device = Zorad_LookupDevice(module);
    // Asking for a notice gets no answer of its own. If the module is missing and no restart will
    // bring it back, the frame goes on as a request and is refused below.
    if (frame.opcode == ZORAD_NOTIFY && (device != nullptr || PowerCycle_IsRestarting())) {
        Log_Level(LOG_LEVEL_VERBOSE, "%s: marking device '%s' for future notification.\n", __func__,
                  module.c_str());
        const RecLockScope lock(Zorad_GetLock());
        notifications.insert(module);  // marks it also when it comes back
        if (device != nullptr) {
            device->zoradNotify = true;
        }
        return;
    }
    auto state = std::make_unique<ZoradRequestState>();
    state->deviceName = module;
    state->operation = operation;
    // The device is left out on purpose while its fields are being filled, which sends the request
    // to AwaitModule.
    device = AwaitsFields(*state) ? nullptr : device;
    state->device = device;
    state->client = client;
    state->sequence = frame.sequence;
    state->operationId = frame.operationId;
    // Copied, as the request may wait for its module long after this call has returned.
    state->payload.assign(frame.data.begin(), frame.data.end());
    const ZoradRequest request = ZoradRequest_Open(std::move(state));
    ZoradBootstrap_NoteRequest(request, module, operation);
    if (device == nullptr && PowerCycle_IsRestarting()) {
        return AwaitModule(request);
    }
    if (device == nullptr) {
        Log("%s: failed to do op=%d on unregistered device '%s' (cmd=%s)\n", __func__,
            static_cast<int>(frame.opcode), module.c_str(), operation.c_str());
        return ReplyNotAvailable(request);
    }
    Log_Level(LOG_LEVEL_VERBOSE, "%s: Dispatching Zorad command '%s.%s'\n", __func__,
              module.c_str(), operation.c_str());
    Dispatch(request);
}

void Zorad_EndRestart() {
    for (const ZoradRequest& request : ZoradRequest_ListOpen()) {
        // Requests that have a device are under way and left alone. The others get a last lookup:
        // what is there now is dispatched, the rest refused, so that none waits for a module that
        // doesn't return.
        if (request.state->device != nullptr) {
            continue;
        }
        request.state->device = Zorad_LookupDevice(request.state->deviceName);
        request.state->device != nullptr ? Dispatch(request) : ReplyNotAvailable(request);
    }
}

void Zorad_StopListen() {
    // The server exists only if "zoradChannel.enabled" let Zorad_Init start it.
    if (ZoradTransport_ServerIsInitialized()) {
        ZoradTransport_ServerStopListen(PowerCycle_IsMoreToCome());
    }
}

INIT_ROW(4, "Zorad", Zorad_Init, Zorad_Exit);
