// Devices as clients see them while the machine runs: what can be connected, which lights are on,
// and how much memory there is.
#include <strings.h>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/calls/automation.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/vui.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

constexpr char kMemory[] = "qev/runtimeState/dev/#_memory";

// The element of "qev/remDev/#", with a final "/". VMDB_FALSE when the device has none.
VmdbError FindRemDev(VmdbCtx* context, const std::string& name, std::string* element) {
    *element = "qev/remDev/#";
    for (;;) {
        const VmdbError next = Vmdb_GetNextSibling(context, *element, element);
        if (next != VMDB_SUCCESS) {
            return next;
        }
        std::string key;
        VMDB_TRY(Vmdb_Get(context, *element + "key", &key));
        if (strcasecmp(key.c_str(), name.c_str()) == 0) {
            return VMDB_SUCCESS;
        }
    }
}

// Clients know network adapters by the names in the machine's file.
VmdbError SetDevKey(VmdbCtx* context, const std::string& element, std::string name) {
    if (name.starts_with("Ethernet")) {
        name[0] = 'e';
    }
    return Vmdb_Set(context, element + "key", name);
}

std::string LEDPath(int id) { return Str_AsprintfOrPanic("led/dev/#%x/", id); }

const char* PresenceName(int connectResult) {
    switch (connectResult) {
        case DEVICE_CONNECT_DONE:
            return "present";
        case DEVICE_CONNECT_NOT_CONNECTABLE:
            return "recoverableError";
        default:
            return "unrecoverableError";
    }
}

}  // namespace

// ---- Devices that clients connect and disconnect -----------------------------------------------

void QEVVmdb_RegisterConfigurableDevice(const std::string& name) {
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        std::string element;
        const VmdbError found = FindRemDev(context, name, &element);
        VMDB_TRY(found);
        if (found == VMDB_SUCCESS) {
            Log("%s(%s): Device already registered!\n", "QEVVmdb_RegisterConfigurableDevice",
                name.c_str());
            return found;
        }
        VMDB_TRY(Vmdb_NewArrayIndex(context, "qev/remDev/#", &element));
        return SetDevKey(context, element, name);
    });
}

void QEVVmdb_UnregisterConfigurableDevice(const std::string& name) {
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        std::string element;
        const VmdbError found = FindRemDev(context, name, &element);
        if (found == VMDB_FALSE) {
            Log("%s(%s): Device not registered!\n", "QEVVmdb_UnregisterConfigurableDevice",
                name.c_str());
        }
        return found == VMDB_SUCCESS ? Vmdb_Unset(context, element) : found;
    });
}

void QEVVmdb_Connect(const std::string& name, const char* client) {
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        std::string element;
        const VmdbError found = FindRemDev(context, name, &element);
        VMDB_TRY(found);
        if (found == VMDB_FALSE) {
            Log("%s: device not found!\n", "QEVVmdb_Connect");
            return VMDB_ERROR;
        }
        return Vmdb_Set(context, element + "connectState/val",
                        client != nullptr ? "connected" : "disconnected");
    });
}

void QEVVmdb_SetDevPresent(const std::string& name, int connectResult) {
    const char* const presence = PresenceName(connectResult);
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        std::string element;
        const VmdbError found = FindRemDev(context, name, &element);
        if (found == VMDB_FALSE) {
            Log("%s: device not found!\n", "QEVVmdb_SetDevPresent");
        }
        return found == VMDB_SUCCESS ? Vmdb_Set(context, element + "status", presence) : found;
    });
}

namespace {

// Whether to try again at each power-on. The guest goes on while the user thinks.
bool AskWhetherToKeepTrying(const std::string& device) {
    const VUIGuestGoesOn guestGoesOn;
    const unsigned answer = MsgQuestion(
        Msg_YesNoButtons, 0,
        "@&!*@*@(msg.noAutodetectBackingQuestion)Cannot connect the virtual device %s because no "
        "corresponding device is available on the host.\n\nDo you want to try to connect this "
        "virtual device every time you power on the virtual machine?",
        device.c_str());
    return Msg_CompareButton(Msg_YesNoButtons, answer, "No") != 0;
}

}  // namespace

// Callers have given up the locks of single devices.
std::optional<std::string> QEVVmdb_GetAutodetectHostDevice(const std::string& device) {
    if (const std::unique_ptr<VmdbCtx> context = QEVVmdb_AllocCtx()) {
        std::string chosen;
        if (Vmdb_Get(context.get(), "qev/autodetect/#_" + device + "/hostdev", &chosen) ==
            VMDB_SUCCESS) {
            return chosen;
        }
    }
    const bool keep = AskWhetherToKeepTrying(device);
    if (ConfigDB_GetBool(true, "%s.startConnected", device.c_str()) != keep) {
        ConfigDB_SetBool(keep, "%s.startConnected", device.c_str());
        ConfigDB_WriteConfig();
    }
    return std::nullopt;
}

// ---- Lights ------------------------------------------------------------------------------------

void QEVVmdb_AddLED(int id, const std::string& deviceName, int type) {
    constexpr const char* kTypes[] = {"generic",  "floppy", "disk", "cdrom", "scsi", "serial",
                                      "parallel", "nic",    "usb",  "sound", "ssl"};
    const bool known = type >= 0 && static_cast<size_t>(type) < std::size(kTypes);
    QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(SetDevKey(context, LEDPath(id), deviceName));
        return Vmdb_Set(context, LEDPath(id) + "type", kTypes[known ? type : 0]);
    });
}

void QEVVmdb_UpdateLED(int id, int state) {
    constexpr const char* kStates[] = {"off", "on", "disconnected"};
    if (state >= 0 && static_cast<size_t>(state) < std::size(kStates)) {
        QEVVmdb_Publish(__func__, [&](VmdbCtx* context) {
            return Vmdb_Set(context, LEDPath(id) + "state", kStates[state]);
        });
    }
}

void QEVVmdb_RemoveLED(int id) {
    QEVVmdb_Publish(__func__, [id](VmdbCtx* context) { return Vmdb_Unset(context, LEDPath(id)); });
}

// ---- Memory ------------------------------------------------------------------------------------

bool QEVVmdb_SetMemorySize(uint32_t sizeMB) {
    return QEVVmdb_Publish(__func__, [sizeMB](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, kMemory));
        VMDB_TRY(Vmdb_Set(context, "key", "memory"));
        VMDB_TRY(Vmdb_Set(context, "class", "memory"));
        return Vmdb_SetUint(context, "class/memory/sizeMb", sizeMB);
    });
}

bool QEVVmdb_SetMemoryHotAdd(uint32_t granuleMB, uint32_t maxMB) {
    const bool published = QEVVmdb_Publish(__func__, [&](VmdbCtx* context) -> VmdbError {
        VMDB_TRY(Vmdb_SetCurrentPath(context, kMemory));
        VMDB_TRY(Vmdb_SetUint(context, "class/memory/hotadd/maxSizeMb", maxMB));
        return Vmdb_SetUint(context, "class/memory/hotadd/growStepMb", granuleMB);
    });
    if (published) {
        VMAutomation_SetMemoryHotAddParams(granuleMB, maxMB);
    }
    return published;
}
