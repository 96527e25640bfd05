// The module "Migrate", through which clients move the machine away.
#include <algorithm>
#include <iterator>

#include "lib/config/configDB.h"
#include "lib/hostlog/hostlog.h"
#include "lib/user/msg.h"
#include "management/migrate/migrateInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"
#include "qev/main/qev.h"
#include "zorad/modules/Migrate.h"

namespace {

// The key has two users: SetMigrateEncryption writes it and FieldsGet reads it, so clients are
// shown what the configuration holds.
constexpr char kEncryptionKey[] = "migrate.encryptionMode";
constexpr const char* kEncryptionModes[] = {"opportunistic", "disabled", "required"};

// Ids are unsigned inside the module and signed in the fields. An id of 2^63 or more shows as
// negative, and MigrateSource and AttachPending cast it back to the same number.
void FieldsGet(Device*, MigrateFields* fields) {
    const MigrateOutcome& outcome = Migrate_GetOutcome();
    const auto id = static_cast<int64_t>(outcome.migrationId);
    fields->wid = QEV_GetVMId();
    fields->hostlog = ConfigDB_GetString(nullptr, "migrate.hostlog");
    // An id of 0 means that there has been no migration, which works because MigrateSpec_Parse
    // refuses a spec with that id.
    fields->hostLogData.migrateType =
        outcome.migrationId != 0 ? static_cast<int32_t>(MigrateType::Skelp) : 0;
    fields->hostLogData.migrationId = id;
    fields->hostLogData.source = outcome.isSource;
    fields->hostLogData.hlState = outcome.hostlogState;
    // The id is repeated here only when the outcome holds messages, so that a client can tell
    // which migration the error belongs to.
    fields->lastError.migrationId = MsgList_HasMsg(outcome.error) ? id : 0;
    fields->lastError.msgList = outcome.error;
    fields->migrateEncryption = ConfigDB_GetString(nullptr, kEncryptionKey);
    fields->instantCloneFrozen = false;
}

bool PrepareSource(Device*, const std::optional<std::string>& uuid,
                   const std::vector<uint8_t>& spec) {
    if (Migrate_PrepareSource(uuid.value_or(""), spec)) {
        return true;
    }
    // The failed call has left its reasons as pending messages, and the general sentence goes
    // after them.
    Msg_AppendFormatted("@&!*@*@(msg.migrate.prepare.failed)Unable to prepare migration.");
    return false;
}

void MigrateSource(Device*, const ZoradRequest& request, int64_t migrationId, int32_t worldId) {
    Migrate_Start(request, static_cast<uint64_t>(migrationId), static_cast<uint32_t>(worldId));
}

void AttachPending(Device*, const ZoradRequest& request, int64_t migrationId) {
    Migrate_AttachPending(request, static_cast<uint64_t>(migrationId));
}

bool Cancel(Device*) {
    Migrate_Cancel();
    return true;
}

bool SetMigrateEncryption(Device*, const std::optional<std::string>& mode) {
    // The whole text is compared, with its case: "required" is found, "Required" is not.
    const char* const* const known =
        std::find(std::begin(kEncryptionModes), std::end(kEncryptionModes), mode.value_or(""));
    if (known == std::end(kEncryptionModes)) {
        Msg_AppendFormatted(
            "@&!*@*@(msg.zorad.invalidEncryptionMode)The migration encryption mode "
            "is invalid.");
        return false;
    }
    // FieldsGet takes the mode from the configuration, so it has to be set there before the fields
    // are published.
    ConfigDB_SetString(*known, kEncryptionKey);
    ConfigDB_WriteConfig();
    Migrate_Publish();
    return true;
}

bool InstantCloneFreeze(Device*, bool) {
    Msg_AppendFormatted(
        "@&!*@*@(msg.zorad.notOnThisPlatform)This operation is not supported on "
        "this platform.");
    return false;
}

void PowerOff(Device* device) {
    Migrate_PowerOff();
    Device_DefaultPowerOff(device);
}

constexpr DeviceOps kDeviceOps = {
    .powerOff = PowerOff,
};

}  // namespace

// The async calls are handed the request itself and return nothing, since its answer comes when
// the migration has ended. The sync ones answer with their return value.
const ZoradVTable_Migrate _zoradvtable_Migrate = {
    .fieldsGet = FieldsGet,
    .PrepareSource = {.sync = PrepareSource},
    .MigrateSource = {.async = MigrateSource},
    .AttachPending = {.async = AttachPending},
    .Cancel = {.sync = Cancel},
    .SetMigrateEncryption = {.sync = SetMigrateEncryption},
    .InstantCloneFreeze = {.sync = InstantCloneFreeze},
};

void MigrateModule_Register() {
    auto* const device = new Device("Migrate", &kDeviceOps);
    // The device gets its class before it is registered, and its fields are published last.
    device->zoradClass = Migrate_GetZoradClass();
    Device_Register(device);
    Migrate_Publish();
}

void MigrateModule_Publish() { Migrate_Publish(); }
