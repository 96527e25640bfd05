// Hot-plug: checking requests, and carrying out what is queued by suspending the machine.
#include "qev/main/device/hotPlug.h"

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/poll/poll.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/chipset.h"
#include "qev/calls/disk.h"
#include "qev/calls/pci.h"
#include "qev/calls/usb.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/appState.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/config/guestOSSettings.h"
#include "qev/main/config/hardwareSettings.h"
#include "qev/main/device/deviceInt.h"
#include "qev/main/device/devicePowerOnInt.h"
#include "qev/main/powerCycle.h"
#include "qev/operations/operations.h"

namespace {

constexpr int64_t kSecondUs = 1'000'000;
constexpr int kRetries = 5;
constexpr PollClassMask kClasses = PollMaskMain | PollMaskPaused;
constexpr int kSourceFailed = 4;  // how a hand-over says that it can't be tried again

enum class State {
    Idle,
    Scheduled,   // waits for further requests, or to try again
    Suspending,  // suspends and resumes in this process
    // A hand-over to a new process, which reads the configuration for itself:
    HandingOver,
    HandOverOutdated,  // the configuration has changed since it began
    HandOverSaved,     // the machine's state is on its way
    HandOverSavedOutdated,
};

struct Action {
    std::string name;
    bool add;
    HotPlugActionDoneFn done;
    void* data;
    bool inBatch = false;     // that is open
    bool carriedOut = false;  // by the power-on that resumes
};

State state = State::Idle;
OperationTicket ticket;  // from the suspend or hand-over until the machine runs again
int retriesLeft = 0;
std::vector<Action> actions;  // oldest first. They outlive the machine that is being resumed.

int batchMode = HOTPLUG_BATCH_NONE;
int outsideBatch = 0;               // HotPlugOutsideBatch that live
HotPlugDoneFn batchDone = nullptr;  // of a committed batch
void* batchData = nullptr;

// --- Carrying out ---

void Append(std::string* names, const std::string& name) {
    names->append(names->empty() ? "" : ", ").append(name);
}

void ReportFailure(const std::vector<Action>& failed, MsgList* messages) {
    std::string adds;
    std::string removals;
    for (const Action& action : failed) {
        Append(action.add ? &adds : &removals, action.name);
    }
    if (!adds.empty()) {
        MsgList_Append(messages, "@&!*@*@(msg.devices.hotadd.failed)Hot-add of '%s' failed.\n",
                       adds.c_str());
    }
    if (!removals.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devices.hotremove.failed)Hot-remove of '%s' failed.\n",
                       removals.c_str());
    }
    MsgList_Append(messages, "@&!*@*@(msg.devices.hotplug.failed)The hot-plug operation failed.\n");
}

// Newest first.
void FinishActions(std::vector<Action> finished, int status, MsgList* messages) {
    std::reverse(finished.begin(), finished.end());
    for (const Action& action : finished) {
        if (action.done != nullptr) {
            action.done(action.data, status);
        }
    }
    if (status < 0) {
        ReportFailure(finished, messages);
    }
}

void CompleteActions(std::vector<Action> finished, int status, MsgList messages) {
    state = State::Idle;
    ticket.Answer([] {});  // the actions have their own answers
    FinishActions(std::move(finished), status, &messages);
    if (batchDone != nullptr) {
        std::exchange(batchDone, nullptr)(batchData, status, messages);
    } else if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
}

void Complete(int status, MsgList messages) {
    CompleteActions(std::exchange(actions, {}), status, std::move(messages));
}

MsgList EarlyPowerOff() {
    return MsgList_Create(
        "@&!*@*@(msg.devices.hotplug.earlyPowerOff)The virtual machine powered off during a hot "
        "plug operation.");
}

void Start(void*);

void Schedule(int64_t delayUs) {
    state = State::Scheduled;
    Poll_CallbackRemove(kClasses, PollFlagRemoveAtPowerOff, Start, nullptr, PollRTime);
    VERIFY(Poll_Callback(kClasses, PollFlagRemoveAtPowerOff, Start, nullptr, PollRTime, delayUs,
                         nullptr) == PollSuccess);
}

void Retry(int64_t delayUs, MsgList messages) {
    if (retriesLeft > 0 && !PowerCycle_HasStopped()) {
        retriesLeft--;
        ticket.Answer([] {});
        Schedule(delayUs);
        return;
    }
    Log("Devices: Migration failed.  Aborting hot-plug.\n");
    Complete(HOTPLUG_FAILED, std::move(messages));
}

bool LacksDisk(const MsgList& messages) {
    return std::any_of(
        messages.messages.begin(), messages.messages.end(), [](const MsgList_Message& message) {
            return message.id == "msg.disk.noBackEnd" || message.id == "msg.disk.noBackEnd2";
        });
}

void HandOverDone(void*, int status, const MsgList& messages) {
    if (status == 0) {
        return;
    }
    if (status == kSourceFailed) {
        Log("Devices: Migration failed on source.  Aborting hot-plug.\n");
        Complete(HOTPLUG_FAILED, messages);
    } else if (state == State::HandOverOutdated || state == State::HandOverSavedOutdated) {
        retriesLeft++;  // the change made it fail
        Retry(5 * kSecondUs, messages);
    } else if (LacksDisk(messages)) {
        Complete(HOTPLUG_FAILED, messages);
    } else {
        Retry(kSecondUs, messages);
    }
}

void SuspendDone(void*, int error) {
    if (error == 0) {
        return;  // the resumed machine completes the actions
    }
    MsgList messages = Devices_TakeMessages();
    MsgList_Append(&messages,
                   "@&!*@*@(msg.devices.hotplug.suspendFailed)The suspend initiated by a hot plug "
                   "operation has failed. Aborting the hot plug operation.");
    Complete(HOTPLUG_FAILED, std::move(messages));
}

bool StartOperation() {
    if (ConfigDB_GetBool(false, "hotplug.fsr")) {
        state = State::HandingOver;
        if (FSR_Start(HandOverDone, nullptr)) {
            return true;
        }
    }
    if (ConfigDB_GetBool(true, "hotplug.suspend")) {
        state = State::Suspending;
        if (Checkpoint_SuspendResume(SuspendDone, nullptr)) {
            return true;
        }
    }
    return false;
}

void Begin(OperationTicket granted) {
    // While it waited, an earlier one or a restart may have carried out all that was queued.
    if (batchMode != HOTPLUG_BATCH_NONE || std::ranges::all_of(actions, &Action::carriedOut)) {
        return granted.Answer([] {});
    }
    ticket = std::move(granted);
    if (!StartOperation()) {
        Log("HotPlug: Unable to initiate hot-plug operation...\n");
        Retry(2 * kSecondUs,
              MsgList_Create("@&!*@*@(msg.devices.hotplug.cannotStart)Hot plug operation failed to "
                             "start."));
    }
}

// The next power-on finds what the configuration has, unless a client is to hear of a failure.
void EndUnanswered(OperationEnd why) {
    ticket.Answer([] {});
    if (why == OperationEnd::Refused) {
        Complete(HOTPLUG_FAILED, Devices_TakeMessages());
    } else if (batchDone != nullptr) {
        Complete(HOTPLUG_FAILED, EarlyPowerOff());
    } else {
        Complete(HOTPLUG_DONE, {});
    }
}

void Start(void*) {
    Operations_Request({.operation = Operation::HotAdd,
                        .begin = Begin,
                        .unanswered = EndUnanswered,
                        .spansRestart = true});
}

// --- The module's device ---

std::vector<Action> TakeActions(bool Action::*kind) {
    std::vector<Action> taken;
    std::vector<Action> others;
    for (Action& action : std::exchange(actions, {})) {
        (action.*kind ? taken : others).push_back(std::move(action));
    }
    actions = std::move(others);
    return taken;
}

// Later ones are still to be carried out.
void CompleteAfterPowerOn(void*) {
    std::vector<Action> carriedOut = TakeActions(&Action::carriedOut);
    if (!carriedOut.empty() || ticket) {
        const State next = state;
        CompleteActions(std::move(carriedOut), HOTPLUG_DONE, {});
        state = next;
    }
}

void PowerOff(Device* device) {
    const bool inBatch = std::exchange(batchMode, HOTPLUG_BATCH_NONE) != HOTPLUG_BATCH_NONE;
    if (!actions.empty()) {
        if (inBatch) {
            Complete(HOTPLUG_FAILED, EarlyPowerOff());
        } else if (AppState_Get(AppStateVariable::Checkpoint) == APPSTATE_HANDED_OVER) {
            Complete(HOTPLUG_DONE, {});
        } else if (!PowerCycle_IsRestarting()) {
            EndUnanswered(OperationEnd::PoweredOff);
        }
    }
    Device_DefaultPowerOff(device);
}

// A process that takes the machine over must have read the same configuration.
int32_t CheckpointHotPlug(CheckpointState* checkpoint, void*) {
    const CheckpointMode mode = Checkpoint_GetMode();
    if (Migrate_IsSource() && mode == CHECKPOINT_MODE_SAVING) {
        if (state == State::HandingOver) {
            state = State::HandOverSaved;
        } else if (state == State::HandOverOutdated) {
            state = State::HandOverSavedOutdated;
        }
        bool modified = state != State::Idle && state != State::HandOverSaved;
        return Checkpoint_Bool(checkpoint, "configModified", &modified) ? CHECKPOINT_DONE
                                                                        : CHECKPOINT_FAILED;
    }
    bool modified = false;
    if (Migrate_IsDestination() && mode != CHECKPOINT_MODE_SAVING &&
        Checkpoint_Bool(checkpoint, "configModified", &modified) && modified) {
        Log("Devices: Aborting migration, hotplug operation occured on  source after destination "
            "powered on.\n");
        Msg_AppendAndPost(MsgSeverity::Error, kHotPlugDuringMigration);
        return CHECKPOINT_FAILED;
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = CheckpointHotPlug,
};

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
    // Called on a virtual CPU's thread.
    .postPowerOn =
        [](Device*) {
            VERIFY(Poll_Callback(kClasses, PollFlagRemoveAtPowerOff, CompleteAfterPowerOn, nullptr,
                                 PollRTime, 0, nullptr) == PollSuccess);
        },
};

// --- Requests ---

// Answers one request, with all that it has to say.
class Request {
  public:
    Request(std::string name, bool add, HotPlugDoneFn done, void* data)
        : name_(std::move(name)), add_(add), done_(done), data_(data) {}

    MsgList* Messages() { return &messages_; }

    void Answer(int status) {
        if (status != HOTPLUG_DONE) {
            const char* name = name_.empty() ? "?" : name_.c_str();
            if (add_) {
                MsgList_Append(&messages_,
                               "@&!*@*@(msg.devicePowerOn.hotAddRequest.failed)Device '%s' could "
                               "not be hot-added.",
                               name);
            } else {
                MsgList_Append(&messages_,
                               "@&!*@*@(msg.devicePowerOn.hotRemoveRequest.failed)Device '%s' "
                               "could not be hot removed.",
                               name);
            }
        }
        if (done_ != nullptr) {
            done_(data_, status, messages_);
        } else if (MsgList_HasMsg(messages_)) {
            Msg_PostMsgList(MsgSeverity::Error, messages_);
        }
    }

  private:
    const std::string name_;
    const bool add_;
    const HotPlugDoneFn done_;
    void* const data_;
    MsgList messages_;
};

bool IsIde(const FTConfigDevice& disk) { return strcmp(disk.prefix, "ide") == 0; }

// The machine goes on without the adapter.
void HotAddDone(void* data, int status) {
    const std::unique_ptr<std::string> name(static_cast<std::string*>(data));
    if (status >= 0) {
        return;
    }
    Log("HotPlug: Hot-add of %s failed.\n", name->c_str());
    ConfigDB_SetBool(false, "%s.present", name->c_str());
    Devices_ReleaseSlot(*name);
    ConfigDB_WriteConfig();
}

void AppendTooMany(const AdapterClass& row, MsgList* messages) {
    MsgList_Append(messages,
                   "@&!*@*@(msg.devicePowerOn.hotAddAdapter.tooMany)The virtual machine can have "
                   "%d devices of the kind \"%s\".\n",
                   row.maxInstances, row.name);
}

// True when there is nothing left to do, or the adapter has been queued.
bool HotAddAdapter(const AdapterClass& row, int number, Dictionary* settings, MsgList* messages) {
    const AdapterInstance adapter = Devices_DescribeAdapter(row, number, settings);
    const char* name = adapter.name.c_str();
    int count = 0;
    for (Device* device = Devices_NextOfClass(row, nullptr); device != nullptr;
         device = Devices_NextOfClass(row, device)) {
        if (device->instance == number) {
            Log("Devices: '%s' is already present.\n", name);
            return true;
        }
        count++;
    }
    if (count >= row.maxInstances) {
        Warning("Devices: Cannot add more than %d %s adapters.\n", row.maxInstances, row.name);
        AppendTooMany(row, messages);
        return false;
    }
    // The resumed machine couldn't power on with such an adapter.
    if (!row.virtualDevs.empty() && adapter.type == nullptr) {
        const std::string type = DevicesGetSetting(settings, "", "%s.virtualDev", name);
        Warning("Devices: %s is not valid device type for %s.\n", type.c_str(), name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.invalidDT)The device type \"%s\" specified for "
                       "\"%s\" is not supported by %s %s.\n",
                       type.c_str(), name, ProductState_GetName(), ProductState_GetVersion());
        return false;
    }
    // The resumed machine would leave it out.
    if ((adapter.type != nullptr ? adapter.type->functions : row.functions) == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotAddAdapter.notBuilt)%s has no device of the "
                       "type \"%s\".\n",
                       ProductState_GetName(),
                       adapter.type != nullptr ? adapter.type->name : row.name);
        return false;
    }
    if (adapter.NeedsSlot()) {
        if (!DeviceSlots_Validate(adapter, settings, true)) {
            Warning("Devices: Unable to validate PCI slot for hot added device.\n");
            MsgList_Append(messages,
                           "@&!*@*@(msg.devicePowerOn.hotAddAdapter.pciInUse)Requested PCI(e) slot "
                           "is already in use.\n");
            return false;
        }
        if (!DeviceSlots_Assign(adapter, settings, true)) {
            Warning("Devices: Unable to allocate slot for hot added device.\n");
            MsgList_Append(messages,
                           "@&!*@*@(msg.devicePowerOn.hotAddAdapter.pciNotAvailable)No free "
                           "hot-pluggable PCI(e) slot is available.\n");
            return false;
        }
    }
    if (settings != nullptr) {
        Devices_ApplySettings(settings);
    }
    ConfigDB_SetBool(true, "%s.present", name);
    ConfigDB_WriteConfig();
    Log("Hot-adding %s\n", name);
    Devices_QueueHotPlugAction(adapter.name, true, HotAddDone, new std::string(adapter.name));
    return true;
}

int HotAdd(const std::string& deviceName, Dictionary* settings, bool clean, MsgList* messages) {
    const char* name = deviceName.c_str();
    if (name[0] == '\0') {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotAddRequest.noName)Hot-add of unspecified "
                       "device was requested.");
        return HOTPLUG_NO_NAME;
    }
    Log("Requesting hot-add of '%s'\n", name);
    if ((Chipset_GetVersion() & CHIPSET_DEVICE_HOTPLUG) == 0) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotAddRequest.disabled.name)Hot-add is disabled "
                       "for this virtual machine. Cannot add '%s'.",
                       name);
        return HOTPLUG_DISABLED;
    }
    const AdapterClass* row;
    int number;
    const bool known = Devices_ParseAdapterName(deviceName, &row, &number);
    // Clients may spell it otherwise than the machine's settings do.
    const std::string adapterName = known ? AdapterTable_InstanceName(*row, number) : deviceName;
    name = adapterName.c_str();
    if (known ? Devices_IsInstancePresent(row->name, number)
              : ConfigDB_GetBool(false, "%s.present", name)) {
        Warning("Devices: Cannot add %s: device is already present.\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotAddDo.present)The virtual machine has the "
                       "device '%s' already.\n",
                       name);
        return HOTPLUG_FAILED;
    }
    if (!known) {
        Warning("Devices: Cannot add unknown device %s\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotAddDo.badDevice.name)Unknown device name "
                       "'%s'.",
                       name);
        return HOTPLUG_UNKNOWN_DEVICE;
    }
    if (number >= row->maxInstances) {
        Warning("Devices: Cannot add adapter %s: too many instances\n", name);
        AppendTooMany(*row, messages);
        return HOTPLUG_INVALID;
    }
    // Only now that the name is an adapter's: others are prefixes of the machine's own settings.
    if (clean && !ConfigDB_GetBool(false, "varuru.hotplug.preserve")) {
        HardwareSettings_Remove(adapterName);
        ConfigDB_WriteConfig();
    }
    return HotAddAdapter(*row, number, settings, messages) ? HOTPLUG_DONE : HOTPLUG_FAILED;
}

Device* FindAdapter(const AdapterClass& row, const std::string& name) {
    for (Device* device = Devices_NextOfClass(row, nullptr); device != nullptr;
         device = Devices_NextOfClass(row, device)) {
        if (strcasecmp(device->name.c_str(), name.c_str()) == 0) {
            return device;
        }
        if (row.maxInstances == 1) {
            Log("Devices: Adapter %s uses internal name %s.\n", name.c_str(), device->name.c_str());
            return device;
        }
    }
    Warning("Devices: Cannot find adapter %s.\n", name.c_str());
    return nullptr;
}

// A disk that can't be removed by itself doesn't go with its controller either. Empty without one.
std::string FindFixedDisk(const std::string& adapter) {
    if (GuestOS_ConfigGetBool("ahci.port.hotplug.enabled")) {
        return "";
    }
    const std::string prefix = adapter + ":";
    for (const FTConfigDevice& disk :
         FTConfig_ListDevices(ConfigDB_GetCfgView(), FTCONFIG_SATA | FTCONFIG_DISKS)) {
        if (strncasecmp(disk.name.c_str(), prefix.c_str(), prefix.size()) == 0) {
            return disk.name;
        }
    }
    return "";
}

int HotRemove(const std::string& deviceName, MsgList* messages) {
    const char* name = deviceName.c_str();
    if (name[0] == '\0') {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveRequest.noName)Hot remove of "
                       "unspecified device was requested.");
        return HOTPLUG_NO_NAME;
    }
    Log("Requesting hot-remove of '%s'\n", name);
    if ((Chipset_GetVersion() & CHIPSET_DEVICE_HOTPLUG) == 0) {
        Log("Devices: Hot-remove disabled\n");
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveRequest.disabled)Hot-remove is disabled "
                       "for this virtual machine. Cannot remove '%s'.",
                       name);
        return HOTPLUG_DISABLED;
    }
    const AdapterClass* row;
    int number;
    if (!Devices_ParseAdapterName(deviceName, &row, &number) || number >= row->maxInstances) {
        Warning("Devices: Cannot remove unknown device %s\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveDo.badDevice)'%s' can't be removed "
                       "while the virtual machine is powered on.\n",
                       name);
        return HOTPLUG_UNKNOWN_DEVICE;
    }
    if (number < row->fixedCount) {
        Warning("Devices: Asked to hotplug unpluggable adapter '%s'!\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveRequest.nonRemovable)Device is not "
                       "hot-removable.\n");
        return HOTPLUG_INVALID;
    }
    Device* device = FindAdapter(*row, deviceName);
    if (device == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveAdapter.absent)The virtual machine has "
                       "no device '%s'.\n",
                       name);
        return HOTPLUG_FAILED;
    }
    if (const std::string disk = FindFixedDisk(deviceName); !disk.empty()) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveAdapter.disk)'%s' can't be removed "
                       "while the virtual machine is powered on: it has the disk '%s'.\n",
                       name, disk.c_str());
        return HOTPLUG_FAILED;
    }
    if (!PCI_SendHotPlugEvent(false, device)) {
        Warning("Devices: PCI Hotplug notification failed for %s.\n", name);
        MsgList_Append(messages,
                       "@&!*@*@(msg.devicePowerOn.hotRemoveAdapter.badPCI)Device uses PCI(e) slot "
                       "without hot-remove capability.\n");
        return HOTPLUG_FAILED;
    }
    return HOTPLUG_DONE;
}

// For the reason that is pending.
void Refuse(const std::string& name, bool add, HotPlugDoneFn done, void* data) {
    Request request(name, add, done, data);
    *request.Messages() = Devices_TakeMessages();
    request.Answer(HOTPLUG_BUSY);
}

}  // namespace

void HotPlug_PowerOn() {
    state = State::Idle;
    for (Action& action : actions) {
        action.carriedOut = true;
    }
    auto* device = new Device("DevicesPowerOn", &kDeviceOps);
    device->checkpointOps = &kCheckpointOps;
    Device_Register(device);
}

void Devices_HotAdd(const std::string& name, DictionaryPtr settings, bool clean, HotPlugDoneFn done,
                    void* data) {
    if (Operations_IsRefused(Operation::HotAdd)) {
        return Refuse(name, true, done, data);
    }
    FTConfigDevice disk;
    if (FTConfig_ParseDeviceName(name, &disk)) {
        Disk_HotAdd(IsIde(disk), disk.prefix, disk.bus, disk.unit, std::move(settings), clean, done,
                    data);
        return;
    }
    if (VUsb_IsDeviceName(name)) {
        VUsb_HotAddDevice(name, std::move(settings), clean, done, data);
        return;
    }
    Request request(name, true, done, data);
    const int status = HotAdd(name, settings.get(), clean, request.Messages());
    settings.reset();
    request.Answer(status);
}

void Devices_HotRemove(const std::string& name, HotPlugDoneFn done, void* data) {
    if (Operations_IsRefused(Operation::HotAdd)) {
        return Refuse(name, false, done, data);
    }
    FTConfigDevice disk;
    if (FTConfig_ParseDeviceName(name, &disk)) {
        Disk_HotRemove(IsIde(disk), disk.prefix, disk.bus, disk.unit, done, data);
        return;
    }
    if (VUsb_IsDeviceName(name)) {
        VUsb_HotRemoveDevice(name, done, data);
        return;
    }
    Request request(name, false, done, data);
    request.Answer(HotRemove(name, request.Messages()));
}

void Devices_QueueHotPlugAction(const std::string& name, bool add, HotPlugActionDoneFn done,
                                void* data) {
    const char* kind = add ? "add" : "removal";
    Action action{name, add, done, data, outsideBatch == 0 && batchMode != HOTPLUG_BATCH_NONE};
    if (batchMode != HOTPLUG_BATCH_NONE) {
        actions.push_back(std::move(action));
        Log("HotPlug: Queued %s %s.\n", name.c_str(), kind);
        return;
    }
    if (state == State::HandOverSaved || state == State::HandOverSavedOutdated) {
        // Too late for the process that takes over, which wouldn't know of the change.
        MsgList messages;
        FinishActions({std::move(action)}, HOTPLUG_FAILED, &messages);
        Msg_PostMsgList(MsgSeverity::Error, messages);
        return;
    }
    actions.push_back(std::move(action));
    retriesLeft = kRetries;
    if (state == State::Idle || state == State::Scheduled) {
        Schedule(add ? kSecondUs : 0);  // adds often come together
    } else if (state == State::HandingOver) {
        Log("HotPlug: Another hotplug operation is already in progress, will restart operation.\n");
        state = State::HandOverOutdated;
    }
    Log("HotPlug: Scheduled %s %s.\n", name.c_str(), kind);
}

bool Devices_GiveUpHotPlug() {
    if (actions.empty()) {
        return false;
    }
    Log("HotPlug: The machine can't resume. Giving the hot-plug operation up.\n");
    Complete(HOTPLUG_FAILED, Devices_TakeMessages());
    return true;
}

bool Devices_IsHotAddQueued(const std::string& name) {
    return std::any_of(actions.begin(), actions.end(), [&](const Action& action) {
        return action.add && strcasecmp(action.name.c_str(), name.c_str()) == 0;
    });
}

void Devices_HotPlugNoteChange(const std::string& name, bool add) {
    retriesLeft = kRetries;
    if (state == State::HandingOver) {
        state = State::HandOverOutdated;
        Log("HotPlug: Aborting migration due to %s of %s.\n", add ? "hot-add" : "hot-remove",
            name.c_str());
    }
}

int Devices_HotPlugBeginBatch(int mode) {
    if (mode != HOTPLUG_BATCH_RUN && mode != HOTPLUG_BATCH_KEEP) {
        return HOTPLUG_INVALID;
    }
    if (batchMode != HOTPLUG_BATCH_NONE || state != State::Idle) {
        return HOTPLUG_BUSY;
    }
    batchMode = mode;
    return HOTPLUG_DONE;
}

void Devices_HotPlugCommitBatch(bool commit, HotPlugDoneFn done, void* data) {
    const int mode = std::exchange(batchMode, HOTPLUG_BATCH_NONE);
    if (mode == HOTPLUG_BATCH_NONE) {
        done(data, HOTPLUG_NO_BATCH, {});
    } else if (mode == HOTPLUG_BATCH_KEEP) {
        done(data, HOTPLUG_NOT_IN_THIS_BATCH, {});
    } else if (actions.empty()) {
        done(data, HOTPLUG_DONE, {});
    } else if (!commit) {
        // Whoever wants that needn't be told.
        MsgList messages;
        FinishActions(TakeActions(&Action::inBatch), HOTPLUG_ROLLED_BACK, &messages);
        MsgList_Log(messages);
        if (!actions.empty()) {
            retriesLeft = kRetries;
            Schedule(0);
        }
        done(data, HOTPLUG_DONE, {});
    } else {
        batchDone = done;
        batchData = data;
        retriesLeft = kRetries;
        state = State::Scheduled;
        Start(nullptr);
    }
}

HotPlugOutsideBatch::HotPlugOutsideBatch() { outsideBatch++; }
HotPlugOutsideBatch::~HotPlugOutsideBatch() { outsideBatch--; }

bool Devices_IsBatchSuspend(const void* data) {
    return batchDone != nullptr && batchData == data && state == State::Suspending;
}
