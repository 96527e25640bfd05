// Rules that an administrator sets for the values of machine configurations.
//
// A rules file holds rules, one construct a line:
//
//     rule "No shared folders"         # the name appears in messages
//     {
//         vm suffix "/payroll.qev"     # for these machines
//         key prefix "sharedFolder"    # and these keys
//         accept match "FALSE"         # these values
//         reject regex "^$"            # and not these
//     }
//
// A rule applies when one of its "vm" lines fits the machine and one of its "key" lines the key. A
// value passes when no "reject" line fits and, if there are any, one "accept" line does.
// Operators: prefix, suffix, match (the whole text) and regex (POSIX extended), without regard to
// case; with "_case" behind them, exact; with "!" in front, the opposite. A doubled quote in a
// string stands for one.
//
// A rule set has no lock; validation doesn't change it.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>

struct ConfigRules;

void ConfigRules_Destroy(ConfigRules* rules);
struct ConfigRulesDeleter {
    void operator()(ConfigRules* rules) const { ConfigRules_Destroy(rules); }
};
using ConfigRulesPtr = std::unique_ptr<ConfigRules, ConfigRulesDeleter>;

// An empty set, which accepts everything.
ConfigRulesPtr ConfigRules_Create();

enum class ConfigRulesLoad : int {
    Errors = -1,  // logged with their lines; rules read so far stay in the set
    NoFile = 0,   // can't be opened
    Loaded = 1,
};
enum class ConfigRulesErrors { Stop, Skip };  // at a broken line
[[nodiscard]] ConfigRulesLoad ConfigRules_LoadFile(ConfigRules* rules, const std::string& path,
                                                   ConfigRulesErrors);

// Removes the rules that can't apply to the machine (its configuration's path) or the key. Null
// stands for any.
void ConfigRules_Prune(ConfigRules* rules, const char* vmName, const char* key);

// True when the value passes; a null value does. Else a message is pending on the thread. With a
// null machine name only the rules' keys count.
bool ConfigRules_Validate(const ConfigRules* rules, const char* vmName, const char* key,
                          const char* value);

// Rules are known by numbers that no other rule of the process has. Returns how many there are and
// copies as many as fit.
int ConfigRules_GetRuleIds(const ConfigRules* rules, std::span<int> ids);
std::optional<std::string> ConfigRules_GetRuleName(const ConfigRules* rules, int id);
