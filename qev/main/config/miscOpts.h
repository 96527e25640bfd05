// Settings of the machine that belong to no device, as management clients see and change them.
//
// Main thread, while the machine is powered on. The changing calls write the machine's file and
// publish the fields and the configuration again; a setting that equals its default is removed from
// the file. `messages` (may be null) explain a failure.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

struct MsgList;

// Nothing where the setting is absent and has no default. Words are numbers, as below.
using MiscOptsValue = std::variant<std::monostate, bool, int64_t, std::string>;

struct MiscOptsFields {
    std::vector<std::pair<std::string, MiscOptsValue>> settings;  // by their names
    std::vector<std::string> readmeFiles;
    // The key server, and its name for the key, that open the machine's encrypted configuration.
    std::optional<std::string> keyServerId;
    std::optional<std::string> keyId;
};
// Read from the configuration at each call. Paths are absolute.
MiscOptsFields MiscOpts_GetFields();

enum class MiscOptsViewMode : int { Windowed = 0, FullScreen = 1, Unity = 2, None = 3 };
enum class MiscOptsBuildType : int { Default = 0, Release = 1, Debug = 2, Stats = 3 };
enum class MiscOptsHostLocalSwap : int { Disabled = 0, Enabled = 1, Inherit = 2 };

bool MiscOpts_SetViewModeAtPowerOn(MiscOptsViewMode mode);
bool MiscOpts_SetLastPoweredViewMode(MiscOptsViewMode mode);
bool MiscOpts_EnableLogVmSample(bool enable);
bool MiscOpts_SetCtkEnabled(bool enabled);
bool MiscOpts_SetMaxHotRemoveWait(int32_t seconds, MsgList* messages);
// Never possible on this platform.
bool MiscOpts_SetQEVBuildType(MiscOptsBuildType type, MsgList* messages);
bool MiscOpts_CryptographyControl(int operation, MsgList* messages);
