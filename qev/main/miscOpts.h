// Settings of the machine that belong to no device, as management clients see and change them.
//
// Main thread, while the machine is powered on. The changing calls write the machine's file and
// publish the fields and the configuration again; a setting that equals its default is removed from
// the file. False with a message among the thread's pending ones.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

enum class MiscOptsViewMode : int { Windowed = 0, FullScreen = 1, Unity = 2, None = 3 };

// The published fields by the names of their settings. A string that isn't set is absent.
struct MiscOptsFields {
    std::map<std::string, int64_t> integers;  // also words: by their numbers
    std::map<std::string, bool> booleans;
    std::map<std::string, std::string> strings;
    std::vector<std::string> readmeFiles;
    std::optional<std::string> keyServerId;
    std::optional<std::string> keyId;
};
// Read from the configuration at each call.
MiscOptsFields MiscOpts_GetFields();

bool MiscOpts_SetViewModeAtPowerOn(MiscOptsViewMode mode);
bool MiscOpts_SetLastPoweredViewMode(MiscOptsViewMode mode);
bool MiscOpts_EnableLogVmSample(bool enable);
bool MiscOpts_SetCtkEnabled(bool enabled);
bool MiscOpts_SetMaxHotRemoveWait(int32_t seconds);
bool MiscOpts_SetQEVBuildType(int buildType);  // never possible here
// Always false: the machine's encryption can't be changed while it runs on this platform.
bool MiscOpts_CryptographyControl(int operation, const char* keyServerId, const char* keyId,
                                  bool destructive);
