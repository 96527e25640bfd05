// Clients change the configuration as a whole: "qev/cfgState".
//
// A request holds the wanted tree. What a machine can't take over by its settings alone (devices
// that come or go, processors, memory) is written by itself: the configuration is written without
// it. A running machine makes a hot-plug action of it, which brings the settings up to date once it
// has succeeded. The settings of one that is off change at once, unless it is suspended: its guest
// goes on with the hardware that it knows, and the next power-on without a saved state changes it.
// So it does for other settings of devices that a guest has: qev/main/config/hardwareSettings.h.
#include <strings.h>

#include <array>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "devices/chipset/memoryHotplug.h"
#include "devices/hotplug/vcpuHotPlug.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/poll/poll.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "lib/vmdb/vmdbPath.h"
#include "lib/vmdbvmcfg/rwCfg.h"
#include "management/vmdb/callbacks.h"
#include "management/vmdb/configRequests.h"
#include "qev/calls/ethernet.h"
#include "qev/calls/tools.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/appState.h"
#include "qev/main/config/atPowerOn.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/device/hotPlug.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vui.h"
#include "qev/vmdb/busyOp.h"
#include "qev/vmdb/connections.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// ---- The devices of a configuration tree -------------------------------------------------------

struct CfgDevice {
    std::string element;  // its node, absolute and with a final "/"
    bool present;
};
struct CfgDevList {
    std::map<std::string, CfgDevice> devices;  // by name, as in the machine's file
    int32_t numVCPUs = 0;
    int32_t memoryMB = 0;

    bool Has(const std::string& name) const {
        const auto found = devices.find(name);
        return found != devices.end() && found->second.present;
    }
};
// "scsi0" of "scsi0:1", and of itself.
std::string ControllerOf(const std::string& device) { return device.substr(0, device.find(':')); }

// How the name of a device follows from its class.
enum class Indexes { None, One, ControllerAndUnit };
constexpr struct {
    const char* name;  // of the class
    const char* device;
    Indexes indexes;
} kClasses[] = {
    {"ideDev", "ide", Indexes::ControllerAndUnit},
    {"scsiDev", "scsi", Indexes::ControllerAndUnit},
    {"sataDev", "sata", Indexes::ControllerAndUnit},
    {"nvmeDev", "nvme", Indexes::ControllerAndUnit},
    {"scsiCtlr", "scsi", Indexes::One},
    {"sataCtlr", "sata", Indexes::One},
    {"nvmeCtlr", "nvme", Indexes::One},
    {"nic", "ethernet", Indexes::One},
    {"serial", "serial", Indexes::One},
    {"parallel", "parallel", Indexes::One},
    {"pciPassthru", "pciPassthru", Indexes::One},
    {"vmci", "vmci", Indexes::One},
    {"pciBridge", "pciBridge", Indexes::One},
    {"usbCtlr", "usb", Indexes::None},
    {"audio", "sound", Indexes::None},
    {"xhciCtlr", "usb_xhci", Indexes::None},
    {"floppy", "floppy", Indexes::One},
};
constexpr const char* kFixedClasses[] = {"vmi", "RTC", "svga", "mouse"};

VmdbError AddDevice(CfgDevList* list, const std::string& name, const std::string& element,
                    bool present) {
    return list->devices.emplace(name, CfgDevice{element, present}).second ? VMDB_SUCCESS
                                                                           : VMDB_EXISTS;
}

// `node` is that of the class.
VmdbError DeviceName(VmdbCtx* context, const std::string& node, const char* device, Indexes indexes,
                     std::string* name) {
    *name = device;
    uint32_t controller = 0;
    uint32_t unit = 0;
    if (indexes == Indexes::ControllerAndUnit) {
        VMDB_TRY(Vmdb_GetUint(context, node + "ctlrIx", &controller));
        VMDB_TRY(Vmdb_GetUint(context, node + "ix", &unit));
        *name += std::to_string(controller) + ":" + std::to_string(unit);
    } else if (indexes == Indexes::One) {
        VMDB_TRY(Vmdb_GetUint(context, node + "ix", &unit));
        *name += std::to_string(unit);
    }
    return VMDB_SUCCESS;
}

VmdbError CollectDevice(VmdbCtx* context, const std::string& element, CfgDevList* list) {
    std::string type;
    VMDB_TRY(Vmdb_Get(context, element + "class", &type));
    if (type.empty()) {
        return VMDB_SUCCESS;
    }
    bool present;
    VMDB_TRY(Vmdb_GetBool(context, element + "present", &present));
    const std::string node = element + "class/" + type + "/";
    if (strcasecmp(type.c_str(), "vcpu") == 0) {
        return present ? Vmdb_GetInt(context, node + "num", &list->numVCPUs) : VMDB_SUCCESS;
    }
    if (strcasecmp(type.c_str(), "memory") == 0) {
        return present ? Vmdb_GetInt(context, node + "sizeMb", &list->memoryMB) : VMDB_SUCCESS;
    }
    for (const auto& known : kClasses) {
        if (strcasecmp(type.c_str(), known.name) != 0) {
            continue;
        }
        std::string name;
        VMDB_TRY(DeviceName(context, node, known.device, known.indexes, &name));
        VMDB_TRY(AddDevice(list, name, element, present));
        if (name != "usb") {
            return VMDB_SUCCESS;
        }
        bool ehci;
        VMDB_TRY(Vmdb_GetBool(context, node + "ehci", &ehci));
        return AddDevice(list, "ehci", element, present && ehci);
    }
    for (const char* fixed : kFixedClasses) {
        if (strcasecmp(type.c_str(), fixed) == 0) {
            return VMDB_SUCCESS;
        }
    }
    Log("Cfg2HP: Unknown class %s\n", type.c_str());
    return VMDB_SUCCESS;
}

// `tree` is the configuration's root, with a final "/".
VmdbError CollectDevices(VmdbCtx* context, const std::string& tree, CfgDevList* list) {
    std::string element = tree + "dev/#";
    for (;;) {
        const VmdbError next = Vmdb_GetNextSibling(context, element, &element);
        if (next != VMDB_SUCCESS) {
            return next;
        }
        std::string absolute;
        VMDB_TRY(Vmdb_GetAbsPath(context, element, &absolute));
        VMDB_TRY(CollectDevice(context, absolute, list));
    }
}

// ---- What isn't a matter of settings alone -----------------------------------------------------

struct HardwareChange {
    std::optional<int32_t> numVCPUs;
    std::optional<int32_t> memoryMB;
    std::map<std::string, bool> devices;  // true: add

    bool IsEmpty() const { return !numVCPUs && !memoryMB && devices.empty(); }
    // A controller that is removed takes its devices along.
    bool GoesWithController(const std::string& name) const {
        const auto controller = devices.find(ControllerOf(name));
        return controller != devices.end() && controller->first != name && !controller->second;
    }
};

struct CfgRequest {
    std::string val;     // the wanted tree, absolute and with a final "/"
    bool isOff = false;  // the machine hasn't powered on yet
    HardwareChange hardware;
    std::vector<std::string> keptDrives;  // stay, though the tree lacks them
    std::optional<int32_t> deferredMemoryMB;
};

// A setting that changes only once the action has succeeded is taken back in the request.
VmdbError PlanProcessorsAndMemory(VmdbCtx* context, const CfgDevList& now, const CfgDevList& wanted,
                                  CfgRequest* request) {
    if (now.numVCPUs != wanted.numVCPUs) {
        const VmdbError undone =
            Vmdb_SetInt(context, request->val + "dev/#_vcpu/class/vcpu/num", now.numVCPUs);
        if (undone < 0) {
            Log("Cfg2HP: Could not undo change in processor count: %d\n", undone);
            return undone;
        }
        request->hardware.numVCPUs = wanted.numVCPUs;
    }
    if (now.memoryMB != wanted.memoryMB) {
        const std::string memory = request->val + "dev/#_memory/class/memory/";
        const VmdbError undone = Vmdb_SetInt(context, memory + "sizeMb", now.memoryMB);
        if (undone < 0) {
            Log("Cfg2HP: Could not undo change in memory size: %d\n", undone);
            return undone;
        }
        bool onRestart = false;
        if (!request->isOff && Vmdb_GetBool(context, memory + "changeOnRestart", &onRestart) >= 0 &&
            onRestart) {
            request->deferredMemoryMB = wanted.memoryMB;
        } else {
            request->hardware.memoryMB = wanted.memoryMB;
        }
    }
    return VMDB_SUCCESS;
}

VmdbError UndoRemoval(VmdbCtx* context, const std::string& name, const std::string& element) {
    const VmdbError undone =
        Vmdb_SetBool(context, element + (name == "ehci" ? "class/usbCtlr/ehci" : "present"), true);
    if (undone < 0) {
        Log("Cfg2HP: Could not undo change to remove device %s: %d\n", name.c_str(), undone);
    }
    return undone;
}

// Floppy drives aren't plugged: a new one waits for the next power-on. One that was only taken out
// of the settings would be gone after the next resume, without a word to the guest. So one that the
// request doesn't mention stays.
VmdbError TakeFloppyDrivesOut(CfgDevList* now, CfgDevList* wanted,
                              std::vector<std::string>* unmentioned) {
    const auto isFloppy = [](const auto& row) { return row.first.starts_with("floppy"); };
    for (const auto& [name, device] : now->devices) {
        const auto found = wanted->devices.find(name);
        if (!name.starts_with("floppy") || !device.present) {
            continue;
        }
        if (found == wanted->devices.end()) {
            unmentioned->push_back(name);
        } else if (!found->second.present) {
            Msg_AppendFormatted(
                "@&!*@*@(msg.qevvmdb.floppyRemoval)\"%s\" can't be removed while the virtual "
                "machine is powered on.\n",
                name.c_str());
            return VMDB_BAD_STATE;
        }
    }
    std::erase_if(now->devices, isFloppy);
    std::erase_if(wanted->devices, isFloppy);
    return VMDB_SUCCESS;
}

VmdbError PlanDevices(VmdbCtx* context, const CfgDevList& now, const CfgDevList& wanted,
                      HardwareChange* hardware) {
    const auto goes = [&](const std::string& name) { return now.Has(name) && !wanted.Has(name); };
    std::map<std::string, bool> changes;  // true: add
    for (const auto& [name, device] : now.devices) {
        if (device.present && (goes(name) || goes(ControllerOf(name)))) {
            const auto found = wanted.devices.find(name);
            if (found != wanted.devices.end()) {
                VMDB_TRY(UndoRemoval(context, name, found->second.element));
            }
            changes[name] = false;
        }
    }
    for (const auto& [name, device] : wanted.devices) {
        if (device.present && !now.Has(name)) {
            changes[name] = true;
        }
    }
    for (const auto& [name, add] : changes) {
        const auto controller = changes.find(ControllerOf(name));
        if (controller == changes.end() || add == controller->second) {
            hardware->devices[name] = add;
        } else {
            Log("Cfg2HP: '%s' can't change when its controller does the opposite.\n", name.c_str());
        }
    }
    return VMDB_SUCCESS;
}

// ---- Hot-plug actions: they run once the request has been answered -----------------------------

struct PluggedDevice {
    std::string name;
};

void ReportHotPlug(const std::string& what, int status, const MsgList& messages,
                   const char* message, const std::string& device) {
    if (status >= 0) {
        Log("%s%s successfully initiated, %d\n", what.c_str(), device.empty() ? " request" : "",
            status);
        return;
    }
    Log("%s request failed, %d\n", what.c_str(), status);
    Msg_AppendMsgList(messages);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    Msg_AppendAndPost(MsgSeverity::Error, message, device.c_str());
#pragma GCC diagnostic pop
}

void QEVVmdbHotAddDone(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<PluggedDevice> device(static_cast<PluggedDevice*>(data));
    ReportHotPlug("Device " + device->name + " hotadd", status, messages,
                  "@&!*@*@(msg.qevvmdb.devhotadd)Could not add device %s.\n", device->name);
}
void QEVVmdbHotRemoveDone(void* data, int status, const MsgList& messages) {
    const std::unique_ptr<PluggedDevice> device(static_cast<PluggedDevice*>(data));
    ReportHotPlug("Device " + device->name + " hotremove", status, messages,
                  "@&!*@*@(msg.qevvmdb.devhotremove)Could not remove device %s.\n", device->name);
}
void QEVVmdbMemHotPlugDone(void*, int status, const MsgList& messages) {
    ReportHotPlug("Memory hotplug", status, messages,
                  "@&!*@*@(msg.qevvmdb.memoryhotplug)Could not initiate memory hot plug.\n", "");
}
void QEVVmdbCPUHotPlugDone(void*, int status, const MsgList& messages) {
    ReportHotPlug("CPU hotplug", status, messages,
                  "@&!*@*@(msg.qevvmdb.cpuhotplug)Could not initiate CPU hot plug.\n", "");
}
void QEVVmdbHotPlugBatchDone(void*, int, const MsgList& messages) {
    if (MsgList_HasMsg(messages)) {
        Msg_PostMsgList(MsgSeverity::Error, messages);
    }
}

// Those of answered requests, oldest first, until the main loop comes to them.
std::vector<HardwareChange> plannedChanges;

void HotPlug(const HardwareChange& change) {
    const bool inBatch = Devices_HotPlugBeginBatch(HOTPLUG_BATCH_RUN) == HOTPLUG_DONE;
    std::optional<HotPlugOutsideBatch> outside;
    if (!inBatch) {
        outside.emplace();
    }
    if (change.numVCPUs) {
        VCPUHotPlug_Request(*change.numVCPUs, QEVVmdbCPUHotPlugDone, nullptr);
    }
    if (change.memoryMB) {
        MemoryHotplug_Request(*change.memoryMB, QEVVmdbMemHotPlugDone, nullptr);
    }
    for (const auto& [name, add] : change.devices) {
        if (change.GoesWithController(name)) {
            continue;
        }
        auto* const device = new PluggedDevice{name};
        if (add) {
            Devices_HotAdd(name, nullptr, false, QEVVmdbHotAddDone, device);
        } else {
            Devices_HotRemove(name, QEVVmdbHotRemoveDone, device);
        }
    }
    if (inBatch) {
        Devices_HotPlugCommitBatch(true, QEVVmdbHotPlugBatchDone, nullptr);
    }
}

void QEVVmdbHotPlugRun(void*) {
    if (!PowerCycle_IsRunning()) {
        return;  // QEVVmdbSettleHotPlug
    }
    for (const HardwareChange& change : std::exchange(plannedChanges, {})) {
        HotPlug(change);
    }
}

// ---- A machine without a guest that runs -------------------------------------------------------

void ChangeSettings(const HardwareChange& change) {
    // A saved state needs the hardware that it was saved with.
    const bool isSaved = AppState_Get(AppStateVariable::Checkpoint) != APPSTATE_NO_CHECKPOINT ||
                         PowerCycle_IsResuming();
    const auto set = [isSaved](const std::string& key, const std::string& value) {
        if (isSaved) {
            ConfigDB_SetAtPowerOn(key, value);
        } else {
            ConfigDB_ForgetAtPowerOn(key);
            ConfigDB_SetAny(value, key);
        }
    };
    if (change.numVCPUs) {
        set("numvcpus", std::to_string(*change.numVCPUs));
    }
    if (change.memoryMB) {
        set("memsize", std::to_string(*change.memoryMB));
    }
    for (const auto& [name, add] : change.devices) {
        set(name + ".present", add ? "TRUE" : "FALSE");
    }
}

// ---- Devices that are connected anew, so that they take changed settings over ------------------

class RemoteDevices {
  public:
    // `path` is the node above "remDev/#", with a final "/".
    RemoteDevices(VmdbCtx* context, std::string path) : context_(context), path_(std::move(path)) {}
    RemoteDevices(const RemoteDevices&) = delete;
    ~RemoteDevices() {  // a refused request leaves everything as it was
        for (const std::string& name : disconnected_) {
            Device_ConnectByName(name, true);
        }
    }

    // VMDB_CANCELED when a device can't be disconnected at once, VMDB_ERROR when it can't at all.
    VmdbError Disconnect() {
        return ForEach([this](const std::string& name, const Device* device, bool) {
            if (!Device_IsConnected(device)) {
                return VMDB_SUCCESS;
            }
            if (const auto adapter = AdapterIndex(name)) {
                oldNetworks_[*adapter] = Network(*adapter);
                Zorad_EthernetCancelReconnect(*adapter);
            }
            switch (Device_ConnectByName(name, false)) {
                case DEVICE_CONNECT_DONE:
                    disconnected_.push_back(name);
                    return VMDB_SUCCESS;
                case DEVICE_CONNECT_LATER:
                    disconnected_.push_back(name);
                    return VMDB_CANCELED;
                default:
                    Log("%s failed to disconnect device %s\n", "QEVVmdbEditRemDevices",
                        name.c_str());
                    return VMDB_ERROR;
            }
        });
    }

    // False when a device couldn't be connected again at once: the settings are in force by now, so
    // that this is no failure of the request. An adapter that changes its network is connected
    // later, so that the guest notices.
    bool Reconnect() {
        bool allConnected = true;
        disconnected_.clear();
        uint32_t delayed = 0;
        const VmdbError error = ForEach([&](const std::string& name, Device* device, bool connect) {
            if (Device_IsConnected(device) == connect) {
                return VMDB_SUCCESS;
            }
            const auto adapter = AdapterIndex(name);
            if (adapter && connect && oldNetworks_.count(*adapter) != 0 &&
                strcasecmp(oldNetworks_[*adapter].c_str(), Network(*adapter).c_str()) != 0) {
                Log("%s: Reconnect of ethernet%u would be delayed.\n", "QEVVmdbEditRemDevices",
                    *adapter);
                delayed |= uint32_t{1} << *adapter;
                return VMDB_SUCCESS;
            }
            allConnected &= Device_ConnectByName(name, connect) == DEVICE_CONNECT_DONE;
            return VMDB_SUCCESS;
        });
        if (delayed != 0) {
            Zorad_EthernetScheduleReconnect(delayed);
        }
        return error >= 0 && allConnected;
    }

  private:
    static std::optional<unsigned> AdapterIndex(const std::string& name) {
        constexpr std::string_view kPrefix = "ethernet";
        constexpr unsigned kMaxAdapters = 32;
        if (strncasecmp(name.c_str(), kPrefix.data(), kPrefix.size()) != 0) {
            return std::nullopt;
        }
        const auto index =
            static_cast<unsigned>(strtoul(name.c_str() + kPrefix.size(), nullptr, 10));
        return index < kMaxAdapters ? std::optional(index) : std::nullopt;
    }

    // What the adapter is connected to; empty when that isn't known.
    static std::string Network(unsigned adapter) {
        std::string type =
            ConfigDB_GetString("", "ethernet%u.connectionType", adapter).value_or("");
        if (type.empty()) {
            type = "bridged";
        }
        if (strcasecmp(type.c_str(), "custom") == 0) {
            return ConfigDB_GetString("", "ethernet%u.vnet", adapter).value_or("");
        }
        return strcasecmp(type.c_str(), "pvn") == 0
                   ? ConfigDB_GetString("", "ethernet%u.pvnID", adapter).value_or("")
                   : type;
    }

    template <typename Visit>
    VmdbError ForEach(const Visit& visit) {
        if (AppState_Get(AppStateVariable::Power) != APPSTATE_POWERED_ON) {
            return VMDB_SUCCESS;
        }
        std::string element = path_ + "remDev/#";
        for (;;) {
            const VmdbError next = Vmdb_GetNextSibling(context_, element, &element);
            if (next != VMDB_SUCCESS) {
                return next;
            }
            std::string name;
            bool connect;
            VMDB_TRY(Vmdb_Get(context_, element + "key", &name));
            VMDB_TRY(Vmdb_GetBool(context_, element + "connected", &connect));
            Device* const device = Device_Lookup(name);
            if (device == nullptr) {
                Log("%s: invalid removable device %s\n", "QEVVmdbEditRemDevices", name.c_str());
                continue;
            }
            VMDB_TRY(visit(name, device, connect));
        }
    }

    VmdbCtx* const context_;
    const std::string path_;
    std::vector<std::string> disconnected_;
    std::map<unsigned, std::string> oldNetworks_;
};

// ---- The request -------------------------------------------------------------------------------

VmdbError Plan(VmdbCtx* context, CfgRequest* request) {
    CfgDevList now;
    CfgDevList wanted;
    VMDB_TRY(CollectDevices(context, std::string(kVmPath) + "/qev/cfgState/val/", &now));
    VMDB_TRY(CollectDevices(context, request->val, &wanted));
    if (!request->isOff) {
        VMDB_TRY(TakeFloppyDrivesOut(&now, &wanted, &request->keptDrives));
    }
    VMDB_TRY(PlanProcessorsAndMemory(context, now, wanted, request));
    return PlanDevices(context, now, wanted, &request->hardware);
}

VmdbError WriteSettings(VmdbCtx* context, const CfgRequest& request, bool* changed) {
    VMDB_TRY(Vmdb_SetCurrentPath(context, request.val));
    return QEVVmdb_ChangeConfig([&](CfgView* view) -> VmdbError {
        VMDB_TRY(QEVVmdb_WriteChanges(context, view, changed));
        for (const auto& [name, add] : request.hardware.devices) {
            view->SetBool(!add, name + ".present");
        }
        for (const std::string& name : request.keptDrives) {
            view->SetBool(true, name + ".present");
        }
        if (request.deferredMemoryMB) {
            ConfigDB_SetAtPowerOn("memsize", std::to_string(*request.deferredMemoryMB));
            *changed = true;
        } else if (request.hardware.memoryMB) {
            *changed |= ConfigDB_ForgetAtPowerOn("memsize");
        }
        return VMDB_SUCCESS;
    });
}

VmdbError SetCfgState(VmdbCtx* context, const std::string& requestPath, const std::string& remDev) {
    CfgRequest request;
    request.val = requestPath + "val/";
    request.isOff = PowerCycle_GetState().phase == PowerPhase::Off;
    int32_t generation;
    int32_t basedOn;
    VMDB_TRY(Vmdb_GetInt(context, kConfigGeneration, &generation));
    VMDB_TRY(Vmdb_GetInt(context, request.val + "generationNo", &basedOn));
    if (basedOn != -1 && basedOn != generation) {
        Warning("[QEVVMDB] CfgState has been concurrently updated\n");
        return VMDB_STALE;
    }
    ConfigDB_WriteConfig();  // the request takes from the tree what its client has left out
    VMDB_TRY(Plan(context, &request));

    bool syncTime;
    VMDB_TRY(Vmdb_GetBool(context, request.val + "toolsSyncTime", &syncTime));
    const bool changesSyncTime = syncTime != ConfigDB_GetBool(false, "tools.syncTime");

    RemoteDevices devices(context, remDev);
    VMDB_TRY(devices.Disconnect());
    bool changed = false;
    VMDB_TRY(WriteSettings(context, request, &changed));
    const bool allConnected = devices.Reconnect();
    if (request.isOff && !request.hardware.IsEmpty()) {
        ChangeSettings(request.hardware);
        changed = true;
    }

    if (changesSyncTime) {  // the tools hear of it
        Tools_SetOption("synctime", syncTime ? "1" : "0");
    }
    bool saved = true;
    if (changed) {
        VMDB_TRY(QEVVmdb_EndConfigChange(context, &saved));
    }
    if (!request.isOff && !request.hardware.IsEmpty()) {
        plannedChanges.push_back(request.hardware);
        (void)Poll_Callback(PollMaskMain, PollFlagRemoveAtPowerOff, QEVVmdbHotPlugRun, nullptr,
                            PollLoopPass, 0, nullptr);
        Poll_NotifyChange(PollMaskMain);
    }
    return allConnected && saved ? VMDB_SUCCESS : VMDB_MESSAGE_SHOWN;
}

VmdbError LoggedSetCfgState(const char* caller, VmdbCtx* context, const std::string& request,
                            const std::string& remDev) {
    const VmdbError error = SetCfgState(context, request, remDev);
    if (error < 0) {
        Log("%s Failed: %s\n", "QEVVmdbSetCfgState", Vmdb_GetErrorText(error));
    } else {
        Log("%s: cfgReqPath=%s, remDevPath=%s\n", caller, request.c_str(), remDev.c_str());
    }
    return error;
}

}  // namespace

void QEVVmdbSettleHotPlug() {
    if (plannedChanges.empty()) {
        return;
    }
    for (const HardwareChange& change : std::exchange(plannedChanges, {})) {
        ChangeSettings(change);
    }
    ConfigDB_WriteConfig();
}

void QEVVmdbCbVmQevCfgState(void*, std::span<const VmdbUpdate> updates) {
    std::string request;
    const std::unique_ptr<VmdbCtx> context = QEVVmdbBeginBusyOpFromVmdbUpdate(updates, &request);
    if (context != nullptr) {
        const VUIClientRequest asker(VUI_HasTreeClient);
        const VmdbError error =
            LoggedSetCfgState(__func__, context.get(), request, request + "param/");
        if (error < 0 && Msg_HasPending()) {
            QEVVmdb_SetBusyOpError(Msg_TakeText());
        }
        (void)QEVVmdbEndBusyOp(request, error, error >= 0 || error == VMDB_MESSAGE_SHOWN);
    }
}

VmdbError QEVVmdb_SetCfgState(const std::string& inputPath) {
    const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx();
    if (context == nullptr) {
        return VMDB_ERROR;
    }
    std::string input;
    std::string request;
    VMDB_TRY(Vmdb_GetAbsPath(context.get(), inputPath, &input));
    VMDB_TRY(Vmdb_NewArrayIndex(context.get(), "qev/cfgState/req/#", &request));
    VMDB_TRY(Vmdb_GetAbsPath(context.get(), request, &request));
    VMDB_TRY(Vmdb_CopyTree(context.get(), input + "in/val", request + "val"));
    const VmdbError error = LoggedSetCfgState(__func__, context.get(), request, input + "in/");
    (void)Vmdb_Unset(context.get(), request);
    return error;
}
