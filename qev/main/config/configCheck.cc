#include "qev/main/config/configCheck.h"

#include <atomic>
#include <string>

#include "lib/configrules/configRules.h"
#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/config/configFile.h"
#include "qev/main/config/configLayers.h"

namespace {

// Where the installation keeps its rules. Products without rules have a name here that isn't a
// path; it is never looked for in the working directory.
constexpr const char* kRulesFile = "nonexisting_path";

// Set once on the main thread, before others validate; not changed afterwards.
std::atomic<ConfigRules*> rules = nullptr;

ConfigRulesLoad LoadRules(ConfigRules* set) {
    return Util_IsAbsolutePath(kRulesFile)
               ? ConfigRules_LoadFile(set, kRulesFile, ConfigRulesErrors::Stop)
               : ConfigRulesLoad::NoFile;
}

// False, and the user has been told, when the file has errors.
bool CreateRules() {
    ConfigRulesPtr set = ConfigRules_Create();
    switch (LoadRules(set.get())) {
        case ConfigRulesLoad::Errors:
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.main.rulesfile.cannotread) Error loading the rules file "
                              "%s.\n\n",
                              kRulesFile);
            return false;
        case ConfigRulesLoad::NoFile:
            Log("ConfigCheck: No rules file found. Checks are disabled.\n");
            break;
        case ConfigRulesLoad::Loaded:
            ConfigRules_Prune(set.get(), ConfigDB_GetConfigFilePath().value_or("").c_str(),
                              nullptr);
            break;
    }
    rules = set.release();
    return true;
}

}  // namespace

bool ConfigCheck_ValidateEntry(const std::string& key, const std::string& value) {
    const ConfigRules* set = rules;
    // The rules of other machines have been removed.
    return set == nullptr || ConfigRules_Validate(set, nullptr, key.c_str(), value.c_str());
}

bool ConfigCheck_CheckConfig() {
    if (rules == nullptr && !CreateRules()) {
        return false;
    }
    bool passed = true;
    ConfigDB_IterateDictionary(
        [&passed](const std::string& name, const std::string& text, int) {
            passed &= ConfigCheck_ValidateEntry(name, text);
            return true;
        },
        ConfigLayer::Config);
    return passed;
}

bool ConfigCheck_PowerOnCheck() {
    const bool passed = ConfigCheck_CheckConfig();
    if (!passed) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.main.rulesfile.failedtopass) This virtual machine is not "
                          "configured according to rules specified in %s.\n\n",
                          kRulesFile);
    }
    return passed;
}

void ConfigCheck_Exit() { ConfigRules_Destroy(rules.exchange(nullptr)); }

INIT_ROW(13, "ConfigCheck", nullptr, ConfigCheck_Exit);
