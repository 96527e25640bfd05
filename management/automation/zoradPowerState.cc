// The module "PowerState": a client powers the machine off, suspends and resets it.
#include <strings.h>

#include <memory>
#include <string>
#include <utility>

#include "lib/user/msg.h"
#include "management/automation/powerCommands.h"
#include "management/automation/zoradModules.h"
#include "qev/calls/automation.h"
#include "qev/main/config/configLayers.h"
#include "qev/main/device/device.h"
#include "qev/main/powerCycle.h"
#include "qev/main/vm.h"
#include "qev/zorad/zoradBootstrap.h"
#include "qev/zorad/zoradRequest.h"
#include "zorad/modules/PowerState.h"

namespace {

using Fields = PowerStateFields;

Device* powerStateDevice = nullptr;  // while there is a machine

// A change of the fields, published. Does nothing without a machine.
template <typename Change>
void Publish(Change change) {
    if (powerStateDevice != nullptr) {
        change(PowerState_GetFields(powerStateDevice));
        PowerState_Put(powerStateDevice);
    }
}

void PublishState(Fields::Value state) {
    Publish([&](Fields* fields) { fields->powerState = state; });
}

uint32_t OptionsFor(Fields::OpType type, Fields::PowerType configured) {
    if (type == Fields::POWER_STATE_OPERATION_CONFIG_DEFAULT) {
        type = configured == Fields::POWERTYPE_HARD ? Fields::POWER_STATE_OPERATION_HARD
                                                    : Fields::POWER_STATE_OPERATION_TRY_SOFT;
    }
    switch (type) {
        case Fields::POWER_STATE_OPERATION_TRY_SOFT:
            return VM_POWER_SOFT;
        case Fields::POWER_STATE_OPERATION_REQUIRE_SOFT:
            return VM_POWER_SOFT | VM_POWER_SOFT_ONLY;
        default:
            return 0;
    }
}

// Callbacks own the copy of the request that they get.
void* Keep(const ZoradRequest& request) { return new ZoradRequest(request); }
std::unique_ptr<ZoradRequest> Take(void* data) {
    return std::unique_ptr<ZoradRequest>(static_cast<ZoradRequest*>(data));
}

// ---- Power-off -------------------------------------------------------------------------------

void ZoradPowerStatePowerOffDone(bool ok, void* data) {
    const auto request = Take(data);
    if (ok) {
        return Zorad_ReplyDone(*request);
    }
    Zorad_ReplyError(*request, MsgList_Create("@&!*@*@(msg.zorad.poweroff.fail.unknown)Failed to "
                                              "power off the virtual machine."));
}

void PowerOff(const ZoradRequest& request, uint32_t options, int64_t revertUid) {
    void* const data = Keep(request);
    bool soft = false;
    const JolError error = VMAutomation_InitiatePowerOffImpl(
        options, revertUid, ZoradPowerStatePowerOffDone, data, &soft);
    if (soft) {
        return;
    }
    Take(data);
    if (error == JOL_OK) {
        PublishState(Fields::POWER_STATE_POWERING_OFF);
        Zorad_ReplyWaitForShutdown(request);
    } else {
        if (!Msg_HasPending()) {  // a refused revert has left its reason
            Msg_AppendFormatted(
                "@&!*@*@(msg.zorad.poweroff.fail)Failed to power off the virtual machine: %s.",
                Jol_GetErrorText(error));
        }
        Zorad_ReplyError(request);
    }
}

void ZoradPowerState_InitiatePowerOff(Device* device, const ZoradRequest& request,
                                      Fields::OpType type, bool forRevert, int32_t snapshotUid) {
    uint32_t options = OptionsFor(type, PowerState_GetFields(device)->powerTypeForPowerOff);
    if (forRevert) {
        options |= VM_POWER_NO_SNAPSHOT;
    }
    PowerOff(request, options, snapshotUid);
}

// ---- Suspend ---------------------------------------------------------------------------------

struct SuspendContext {
    ZoradRequest request;
    bool soft = false;
    bool cancelled = false;
};
SuspendContext* suspendContext = nullptr;  // of the suspend under way

void EndSuspend(SuspendContext* suspend, int error) {
    const std::unique_ptr<SuspendContext> context(suspend);
    suspendContext = nullptr;
    if (error == SUSPEND_E_SUCCESS) {
        return Zorad_ReplyWaitForShutdown(context->request);
    }
    PublishState(Fields::POWER_STATE_ON);
    if (error == SUSPEND_E_CANCELLED) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.operationCancelled)The operation was cancelled by the user.");
    } else if (!Msg_HasPending()) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.suspend.fail.unknown)Failed to suspend the virtual machine.");
    }
    Zorad_ReplyError(context->request);
}

constexpr VMSuspendCallbacks kSuspendCallbacks = {
    .done =
        [](bool ok, void* data) {
            EndSuspend(static_cast<SuspendContext*>(data),
                       ok ? SUSPEND_E_SUCCESS : SUSPEND_E_UNKNOWN);
        },
    .progress =
        [](void* data, uint64_t done, uint64_t total) {
            const auto* const context = static_cast<SuspendContext*>(data);
            Zorad_ReportProgress(context->request, done, total);
            return !context->cancelled;
        },
    .ended = [](void* data, int error) { EndSuspend(static_cast<SuspendContext*>(data), error); },
};

void ZoradPowerState_InitiateSuspend(Device* device, const ZoradRequest& request,
                                     Fields::OpType type) {
    JolError error = JOL_E_OBJECT_IS_BUSY;
    if (suspendContext == nullptr) {
        suspendContext = new SuspendContext{request};
        ZoradRequest_OutliveRestart(request);
        bool soft = false;
        error = VMAutomation_SuspendImpl(
            OptionsFor(type, PowerState_GetFields(device)->powerTypeForSuspend), kSuspendCallbacks,
            suspendContext, &soft);
        if (error == JOL_OK) {
            if (!soft) {
                PublishState(Fields::POWER_STATE_SUSPENDING);
            }
            return;
        }
        delete std::exchange(suspendContext, nullptr);
    }
    Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.zorad.suspend.fail)Failed to suspend the "
                                             "virtual machine: %s.",
                                             Jol_GetErrorText(error)));
}

bool ZoradPowerState_SuspendCancel(Device*) {
    if (suspendContext != nullptr) {
        suspendContext->cancelled = true;
    }
    return true;
}

void ZoradPowerState_InitiateSuspendAndResume(Device*, const ZoradRequest& request) {
    Msg_AppendString(
        Jol_GetErrorText(Jol_ReportError(JOL_E_NOT_SUPPORTED, __func__, __LINE__, __FILE__,
                                         "SuspendResume is not supported on hosted products")));
    Zorad_ReplyError(request);
}

// ---- Reset -----------------------------------------------------------------------------------

void ZoradPowerStateResetDone(bool ok, void* data) {
    const auto request = Take(data);
    if (ok) {
        return Zorad_ReplyDone(*request);
    }
    Zorad_ReplyError(*request, MsgList_Create("@&!*@*@(msg.zorad.reset.fail.unknown)Failed to "
                                              "reset the virtual machine."));
}

void ZoradPowerState_InitiateReset(Device* device, const ZoradRequest& request,
                                   Fields::OpType type) {
    Publish([](Fields* fields) { fields->isGuestRebooted = false; });
    void* const data = Keep(request);
    bool soft = false;
    const JolError error =
        VMAutomation_ResetImpl(OptionsFor(type, PowerState_GetFields(device)->powerTypeForReset),
                               ZoradPowerStateResetDone, data, &soft);
    if (soft) {
        return Publish([](Fields* fields) { fields->isSoftReset = true; });
    }
    Take(data);
    if (error == JOL_OK) {
        Publish([](Fields* fields) {
            fields->powerState = Fields::POWER_STATE_RESETTING;
            fields->isSoftReset = false;
        });
        Zorad_Reset(request);
    } else {
        Zorad_ReplyError(request, MsgList_Create("@&!*@*@(msg.zorad.reset.fail)Failed to reset the "
                                                 "virtual machine: %s.",
                                                 Jol_GetErrorText(error)));
    }
}

// ---- The device ------------------------------------------------------------------------------

Fields::PowerType GetConfiguredType(const char* operation) {
    const std::string type = ConfigDB_GetString("soft", "powerType.%s", operation).value_or("");
    return strcasecmp(type.c_str(), "hard") == 0      ? Fields::POWERTYPE_HARD
           : strcasecmp(type.c_str(), "default") == 0 ? Fields::POWERTYPE_DEFAULT
                                                      : Fields::POWERTYPE_SOFT;
}

void ZoradPowerState_PowerOff(Device* device) {
    powerStateDevice = nullptr;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kOps = {.powerOff = ZoradPowerState_PowerOff};

}  // namespace

const ZoradVTable_PowerState _zoradvtable_PowerState = {
    .InitiatePowerOff = {.async = ZoradPowerState_InitiatePowerOff},
    .InitiateSuspend = {.async = ZoradPowerState_InitiateSuspend},
    .SuspendCancel = {.sync = ZoradPowerState_SuspendCancel},
    .InitiateReset = {.async = ZoradPowerState_InitiateReset},
    .InitiateSuspendAndResume = {.async = ZoradPowerState_InitiateSuspendAndResume},
};

void ZoradPowerState_PowerOffHard(const ZoradRequest& request) {
    if (theCurrentVM == nullptr || PowerCycle_IsStarting()) {
        Zorad_ReplyWaitForShutdown(request);  // now: the process ends inside the call
    }
    PowerOff(request, 0, kNoRevert);
}

void ZoradPowerState_GuestRebooted() {
    Publish([](Fields* fields) { fields->isGuestRebooted = true; });
}

void ZoradPowerState_Register() {
    auto* const device = new Device("PowerState", &kOps);
    device->zoradClass = PowerState_GetZoradClass();
    Device_Register(device);
    powerStateDevice = device;
    Publish([](Fields* fields) {
        // The file tells of the last run until this one has come up.
        *fields = {.powerState = Fields::POWER_STATE_ON,
                   .cleanShutdown = ConfigDB_GetBool(false, "cleanShutdown"),
                   .softPowerOff = ConfigDB_GetBool(false, "softPowerOff"),
                   .powerTypeForPowerOn = GetConfiguredType("powerOn"),
                   .powerTypeForPowerOff = GetConfiguredType("powerOff"),
                   .powerTypeForSuspend = GetConfiguredType("suspend"),
                   .powerTypeForReset = GetConfiguredType("reset")};
    });
}

void ZoradPowerState_PoweredOn() { PublishState(Fields::POWER_STATE_ON); }
