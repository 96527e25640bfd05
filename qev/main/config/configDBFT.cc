// The checkpoint group "configdbFT". It holds two items:
//
//     qevconfiglen  uint64   length of the text, its NUL included
//     qevconfig     bytes    the text of the primary's configuration file, and a NUL
//
// The keys of encrypted files aren't in the text: nothing says that the channel between the two
// processes is protected, and the secondary has its own.
#include "qev/main/config/configDBFT.h"

#include <atomic>
#include <string>

#include "lib/ftConfig/ftConfig.h"
#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "qev/checkpoint/checkpoint.h"
#include "qev/main/config/configDBInt.h"
#include "qev/main/config/configFile.h"
#include "qev/main/device/device.h"

namespace {

// Far above any configuration; the length comes from the other process.
constexpr uint64_t kMaxLength = 64 << 20;

std::atomic<bool> isStale = false;

bool Save(CheckpointState* state) {
    const DictionaryPtr config = ConfigDB_CopyConfig();
    for (const char* key : kConfigDBDataKeys) {
        Dictionary_Unset(config.get(), key);
    }
    std::string text;
    if (!Dictionary_WriteToBuffer(config.get(), DictionaryEncrypt::No, &text)) {
        Log_Level(LOG_LEVEL_ERROR, "Obtaining latest dictionary\n");
        return false;
    }
    uint64_t length = text.size() + 1;
    bool saved = false;
    if (!Checkpoint_Uint64(state, "qevconfiglen", &length)) {
        Log_Level(LOG_LEVEL_ERROR, "Checkpointing length of qev config buffer\n");
    } else if (!Checkpoint_Block(state, "qevconfig", text.data(), length)) {
        Log_Level(LOG_LEVEL_ERROR, "Checkpoint qev config buffer\n");
    } else {
        saved = true;
    }
    Dictionary_Wipe(&text);
    return saved;
}

// Makes `text` the machine's configuration.
bool TakeOver(const std::string& text) {
    const DictionaryPtr received = Dictionary_Create();
    if (!Dictionary_LoadFromBuffer(received.get(), text, DictionaryKeep::Nothing)) {
        Log_Level(LOG_LEVEL_ERROR, "Error loading source config into dictionary\n");
        return false;
    }
    const DictionaryPtr before = ConfigDB_CopyConfig();
    const DictionaryPtr config = ConfigDB_CloneConfig();
    const std::string path = ConfigDB_GetConfigFilePath().value_or("");
    const std::string name = ConfigDB_GetConfigFileName().value_or("");
    if (config == nullptr ||
        !FT_SyncConfigDicts(FTDiskNames::Own, FTUniqueNames::No, received.get(), name, path,
                            config.get(), name, path)) {
        Log_Level(LOG_LEVEL_ERROR, "Error syncing dictionaries\n");
        return false;
    }
    for (const char* key : kConfigDBDataKeys) {
        if (!Dictionary_NotSet(before.get(), key)) {
            Dictionary_SetStringEncrypted(
                config.get(), Dictionary_GetAsString(before.get(), key).value_or("").c_str(), "%s",
                key);
        }
    }
    if (!ConfigDB_ReplaceConfig(config.get())) {
        Log_Level(LOG_LEVEL_ERROR, "Error writing into config file\n");
        return false;
    }
    return true;
}

bool Restore(CheckpointState* state) {
    uint64_t length = 0;
    if (!Checkpoint_Uint64(state, "qevconfiglen", &length) || length == 0 || length > kMaxLength) {
        Log_Level(LOG_LEVEL_ERROR, "Checkpointing length of qev config buffer\n");
        return false;
    }
    std::string text(length, '\0');
    if (!Checkpoint_Block(state, "qevconfig", text.data(), length)) {
        Log_Level(LOG_LEVEL_ERROR, "Checkpoint qev config buffer\n");
        return false;
    }
    text.resize(text.find('\0') == std::string::npos ? length : text.find('\0'));
    const bool taken = TakeOver(text);
    Dictionary_Wipe(&text);
    return taken;
}

int32_t ConfigDBFT_Checkpoint(CheckpointState* state, void*) {
    if (!Checkpoint_IsFaultTolerance(state)) {
        return CHECKPOINT_DONE;
    }
    const bool done =
        Checkpoint_GetMode() == CHECKPOINT_MODE_RESTORING ? Restore(state) : Save(state);
    isStale = false;
    return done ? CHECKPOINT_DONE : CHECKPOINT_FAILED;
}

constexpr CheckpointGroupOps kCheckpointOps = {
    .checkpoint = ConfigDBFT_Checkpoint,
    .saveNeeded = [](void*) { return isStale.load(); },
};

bool ConfigDBFT_PowerOn() {
    auto* device = new Device("configdbFT", &Device_DefaultOps);
    device->checkpointOps = &kCheckpointOps;
    isStale = true;
    Device_Register(device);
    return true;
}

}  // namespace

void ConfigDBFT_MarkStale() { isStale = true; }

POWERON_ROW(144, "ConfigDBFT", ConfigDBFT_PowerOn, nullptr);
