/*
 * Settles at power-on which UUID the machine has, and brings the entries for it and for the file's
 * location up to date. UUIDQEV_PowerOn computes a UUID from the file's path, UpdateIdentity
 * compares it with the stored one and asks if need be, and then a device is registered whose
 * checkpoint block carries the UUID through suspend and resume. `biosUUID` and `biosValid` are
 * shared with other threads: the value is written first and the flag set afterwards. Power-off
 * clears the flags, and the next power-on starts over.
 */
#include "qev/main/config/uuidQEV.h"

#include <atomic>

#include "lib/config/cfgView.h"
#include "lib/config/configDB.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/productState/productState.h"
#include "lib/user/msg.h"
#include "qev/calls/vmdb.h"
#include "qev/checkpoint/migrate.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/vm.h"
#include "zorad/modules/UUIDQEV.h"

namespace {

constexpr char kBiosKey[] = "uuid.bios";
constexpr char kLocationKey[] = "uuid.location";
constexpr char kActionKey[] = "uuid.action";
constexpr char kVcKey[] = "vc.uuid";

// The first entry, without a name, is the result for a missing or unknown text; the last one ends
// the table.
constexpr CfgEnumEntry kActions[] = {{nullptr, UUIDQEVFields::UUIDQEV_ACTION_NONE},
                                     {"create", UUIDQEVFields::UUIDQEV_ACTION_CREATE},
                                     {"keep", UUIDQEVFields::UUIDQEV_ACTION_KEEP},
                                     {"ask", UUIDQEVFields::UUIDQEV_ACTION_ASK},
                                     {nullptr, -1}};

bool poweredOn = false;
// Set by the user's answer alone. A copy declared through "uuid.action" doesn't count.
bool copied = false;
UUID biosUUID;  // changes only while it isn't valid
// Tells other threads that `biosUUID` may be read. Setting it before the value is complete would
// let them see a torn UUID.
std::atomic<bool> biosValid = false;

// What to do when the machine's file isn't where it was.
UUIDQEVFields::ActionType GetAction() {
    return static_cast<UUIDQEVFields::ActionType>(
        CfgView_GetEnum(ConfigDB_GetCfgView(), kActionKey, kActions));
}

// A UUID of the configuration; one that can't be read is logged and counts as none.
std::optional<UUID> ReadUUID(const char* key, const char* invalid) {
    // The key is passed as an argument, so it isn't taken as a format itself.
    const std::string text = ConfigDB_GetString("", "%s", key).value_or("");
    const auto uuid = UUID_ParseSpaced(text);
    // A missing or empty entry is normal and stays silent; a text such as "56 4d" is logged
    // through `invalid`, a format with one %s.
    if (!uuid && !text.empty()) {
        Log(invalid, text.c_str());
    }
    return uuid;
}

// ---- Power-on -----------------------------------------------------------------------------------

enum class Origin { Moved, Copied, Unknown };

// Cancel comes back as Unknown, which stops the power-on. The default is button 2, a copy,
// matching the advice in the text.
Origin AskUser() {
    constexpr char kCancel[] = "@&!*@*@(button.uuid.cancel)Cancel";
    constexpr char kMoved[] = "@&!*@*@(button.uuid.movedTheVM)I _Moved It";
    constexpr char kCopied[] = "@&!*@*@(button.uuid.copiedTheVM)I Co_pied It";
    const char* const kButtons[] = {kCancel, kMoved, kCopied, nullptr};
    const unsigned button = MsgQuestion(
        kButtons, 2,
        "@&!*@*@(msg.uuid.altered)This virtual machine might have been moved or copied.\nIn order "
        "to configure certain management and networking features, %s needs to know if this virtual "
        "machine was moved or copied. \n\nIf you don't know, answer \"%s\".\n\n",
        ProductState_GetName(), Msg_LocalizeButtonLabel(kCopied).c_str());
    copied = button == 2;
    return button == 0 ? Origin::Unknown : button == 1 ? Origin::Moved : Origin::Copied;
}

// The machine's file isn't where it was.
Origin FindOrigin() {
    // Comes before the action is read: a migrated machine keeps its UUID without a question, even
    // with "create" set.
    if (Migrate_InProgress()) {
        return Origin::Moved;
    }
    switch (GetAction()) {
        case UUIDQEVFields::UUIDQEV_ACTION_CREATE:
            return Origin::Copied;
        case UUIDQEVFields::UUIDQEV_ACTION_KEEP:
            return Origin::Moved;
        case UUIDQEVFields::UUIDQEV_ACTION_NONE:
            // NONE covers a missing entry as well as an unknown one, and only the latter deserves
            // a log line. Both end in the question.
            if (const auto text = ConfigDB_GetString(nullptr, kActionKey)) {
                Log("UUID: Invalid uuid.action setting: '%s'.\n", text->c_str());
            }
            break;
        case UUIDQEVFields::UUIDQEV_ACTION_ASK:
            break;
    }
    return AskUser();
}

// May run only while `biosValid` is false, since it changes `biosUUID`. The entry reaches the file
// later, with UpdateIdentity's ConfigDB_WriteConfig.
void WriteBios(const UUID& uuid) {
    const std::string text = UUID_FormatSpaced(uuid);
    Log("UUID: Writing uuid.bios value: '%s'\n", text.c_str());
    ConfigDB_SetString(text.c_str(), kBiosKey);
    QEVVmdb_SetUUIDBios(text);
    biosUUID = uuid;
}

void WriteLocation(const UUID& uuid) {
    const std::string text = UUID_FormatSpaced(uuid);
    Log("UUID: Writing uuid.location value: '%s'\n", text.c_str());
    ConfigDB_SetString(text.c_str(), kLocationKey);
    QEVVmdb_SetUUIDLocation(text);
}

// False when the user doesn't want to go on.
bool UpdateIdentity(const std::string& path, UUID location) {
    const auto bios = ReadUUID(kBiosKey, "UUID: Invalid uuid.bios setting '%s'.\n");
    const auto storedLocation =
        ReadUUID(kLocationKey, "UUID: Invalid uuid.location setting '%s'.\n");
    // Empty when nothing is stored or the stored UUID doesn't belong to this path. Otherwise it is
    // the UUID to store from now on, which can differ from the stored one if that had an older
    // form.
    const auto sameLocation =
        storedLocation ? UUID_RenewLocation(*storedLocation, path) : std::nullopt;
    // Without a readable UUID a new one is due in any case, so the user isn't asked.
    bool newBios = !bios;
    if (bios) {
        biosUUID = *bios;
        // With no stored location there is nothing to compare, and the machine keeps its UUID.
        if (storedLocation && !sameLocation) {
            const Origin origin = FindOrigin();
            if (origin == Origin::Unknown) {
                // Leaves before anything is written, so the next power-on finds the old location
                // and asks again.
                return false;
            }
            newBios = origin == Origin::Copied;
        }
    }
    if (newBios) {
        // A new UUID is the one just computed from the path, so after a copy "uuid.bios" and
        // "uuid.location" are equal.
        WriteBios(location);
    }
    location = sameLocation.value_or(location);
    // An empty optional differs from any UUID, so a missing location is written too.
    if (storedLocation != location) {
        WriteLocation(location);
    }
    ConfigDB_WriteConfig();
    return true;
}

// ---- The device ---------------------------------------------------------------------------------

int32_t UUIDQEVCheckpoint(CheckpointState* state, void*) {
    // Saving and restoring both come through here. The block works on a local copy, so a failed
    // restore leaves `biosUUID` as it was.
    UUID uuid = biosUUID;
    if (!Checkpoint_Block(state, "BIOSUUID", uuid.data(), uuid.size()) &&
        !Checkpoint_IsGroupMissing(state)) {
        return CHECKPOINT_FAILED;
    }
    // False only while a restored machine waits for its state. When saving, the flag is already
    // true and nothing changes.
    if (!biosValid) {
        biosUUID = uuid;
        biosValid = true;
    }
    return CHECKPOINT_DONE;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = UUIDQEVCheckpoint,
};

void PowerOff(Device* device) {
    poweredOn = false;
    copied = false;
    biosValid = false;
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

// Gives the texts as they are in the configuration, even ones that aren't UUIDs.
void FieldsGet(Device*, UUIDQEVFields* fields) {
    *fields = {.uuidAction = GetAction(),
               .uuidBios = ConfigDB_GetString(nullptr, kBiosKey),
               .uuidLocation = ConfigDB_GetString(nullptr, kLocationKey),
               .tesvUUID = ConfigDB_GetString(nullptr, kVcKey)};
}

bool SetTesvUUID(Device*, const std::optional<std::string>& text) {
    // Checked before anything changes, so a bad text leaves the old entry. Null passes and removes
    // it.
    if (text && !UUID_ParseSpaced(*text)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.UUIDQEV.invalidUUIDQEVTesvUUID)The UUIDQEV tesvUUID field value is "
            "invalid %s.",
            text->c_str());
        return false;
    }
    UUIDQEV_SetVcUUIDAndPublish(text ? text->c_str() : nullptr);
    return true;
}

bool UUIDQEV_PowerOn() {
    const auto path = ConfigDB_GetConfigFilePath();
    const auto location = path ? UUID_ParseSpaced(UUID_CreateLocation(*path)) : std::nullopt;
    if (!location) {
        Log("UUID: Unable to compute the UUIDs for the VM.\n");
        return false;
    }
    // Cleared first, because UpdateIdentity may write `biosUUID` and AskUser may set `copied`.
    copied = false;
    biosValid = false;
    if (!UpdateIdentity(*path, *location)) {
        return false;
    }
    // Set only once the identity is settled; after a cancelled question UUIDQEV_GetBiosUUID stays
    // empty.
    poweredOn = true;
    // While restoring, the flag stays false until UUIDQEVCheckpoint has put the saved UUID in
    // place. Otherwise callers would get the configuration's UUID, which can be another one.
    biosValid = Checkpoint_GetMode() != CHECKPOINT_MODE_RESTORING;
    auto* device = new Device("UUIDQEV", &kDeviceOps);
    device->checkpointOps = &kCheckpointOps;
    device->zoradClass = UUIDQEV_GetZoradClass();
    Device_Register(device);
    UUIDQEV_Publish();
    return true;
}

}  // namespace

const ZoradVTable_UUIDQEV _zoradvtable_UUIDQEV = {
    .fieldsGet = FieldsGet,
    .SetTesvUUID = {.sync = SetTesvUUID},
};

std::optional<UUID> UUIDQEV_GetValidBiosUUID() {
    return biosValid ? std::optional(biosUUID) : std::nullopt;
}

// Reads the configuration and not `biosUUID`, so after a restore it can differ from what
// UUIDQEV_GetValidBiosUUID returns.
std::optional<UUID> UUIDQEV_GetBiosUUID() {
    const auto text = poweredOn ? ConfigDB_GetString(nullptr, kBiosKey) : std::nullopt;
    if (!text) {
        return {};
    }
    const auto uuid = UUID_ParseSpaced(*text);
    if (!uuid) {
        Warning("UUID: Invalid UUID %s.\n", text->c_str());
    }
    return uuid;
}

bool UUIDQEV_WasCopied() { return copied; }

void UUIDQEV_SetVcUUID(const char* text) {
    const auto wanted = text == nullptr ? std::nullopt : std::optional<std::string>(text);
    // A null text equals a missing entry, so an unchanged value or a needless removal writes no
    // file.
    if (ConfigDB_GetString(nullptr, kVcKey) == wanted) {
        return;
    }
    // The default is null, so a null text takes the entry out.
    CfgView_SetStringIfNotDefault(ConfigDB_GetCfgView(), nullptr, kVcKey, nullptr, text);
    const RecLockScope lock(VM_GetLock());
    ConfigDB_WriteConfig();
}

void UUIDQEV_SetVcUUIDAndPublish(const char* text) {
    UUIDQEV_SetVcUUID(text);
    UUIDQEV_Publish();
}

// The row has just a power-on function; the device registered there brings its own power-off.
POWERON_ROW(63, "UUIDQEV", UUIDQEV_PowerOn, nullptr);
