// The module "NamespaceMgr", through which clients would share keys and events with the guest.
// Clients find it, and hear that this host has no such thing.
#include "zorad/modules/NamespaceMgr.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/device/device.h"

namespace {

template <typename... Arguments>
bool Refuse(Device*, Arguments...) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.namespaceMgr.notImplemented)Namespace manager is not implemented on this "
        "platform.");
    return false;
}

bool NamespaceMgr_PowerOn() {
    auto* const device = new Device("NamespaceMgr", &Device_DefaultOps);
    device->zoradClass = NamespaceMgr_GetZoradClass();
    Device_Register(device);
    return true;
}

}  // namespace

const ZoradVTable_NamespaceMgr _zoradvtable_NamespaceMgr = {
    .CreateNamespace = {.sync = Refuse},
    .DestroyNamespace = {.sync = Refuse},
    .SetDeleteKeys = {.sync = Refuse},
    .GetKeysValues = {.sync = Refuse},
    .UpdateNamespace = {.sync = Refuse},
    .SendEventToGuest = {.sync = Refuse},
    .GetEventsFromGuest = {.sync = Refuse},
};

POWERON_ROW(147, "NamespaceMgr", NamespaceMgr_PowerOn, nullptr);
