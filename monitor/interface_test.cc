// Whatever the process looks up in the monitor by name must be on the list from which the monitor's
// image is made: a missing name would end the process, but only on the machine that needs it.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <regex>
#include <set>
#include <string>

namespace {

// Entries join the area and the name, as in per_vm_qev a20Lines, so a name that is listed for
// another area doesn't match. Sizes are left out and aren't compared here.
const std::set<std::string> kShared = {
#define SHARED(which, name, size) #which " " name,
#define CALLBACK(name)
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
};
const std::set<std::string> kCallbacks = {
#define SHARED(which, name, size)
#define CALLBACK(name) name,
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
};

std::string Sources() {
    std::string text;
    for (const char* top :
         {"lib", "vmmon", "vmcore", "monitor", "devices", "qev", "mks", "management"}) {
        const auto root = std::filesystem::path(QEV_SOURCE_DIR) / top;
        if (!std::filesystem::exists(root)) {
            continue;
        }
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) {
            const std::string name = entry.path().filename();
            if ((name.ends_with(".cc") || name.ends_with(".h") ||
                 name == "monitorActionTable.inc") &&
                entry.path().parent_path().filename() != "testing" && !name.ends_with("_test.cc") &&
                !name.ends_with("_bench.cc")) {
                std::ifstream file(entry.path());
                for (std::string line; getline(file, line);) {
                    // Only lines that begin with the slashes are dropped; an indented comment is
                    // still searched. The line break stays, so that a pattern can find a name on
                    // the line after its call.
                    text += line.starts_with("//") ? "" : line + "\n";  // examples don't count
                }
            }
        }
    }
    return text;
}

// Calls `found` with the groups of each match.
template <typename Found>
void ForEach(const std::string& text, const char* pattern, const Found& found) {
    // The iterator refers to both the expression and the text, so they must outlive it. A pattern
    // needs two groups; one that took no part in the match arrives as an empty string.
    const std::regex expression(pattern, std::regex::optimize);
    for (std::sregex_iterator match(text.begin(), text.end(), expression), end; match != end;
         ++match) {
        found((*match)[1].str(), (*match)[2].str());
    }
}

TEST(MonitorInterface, HoldsAllThatTheProcessLooksUp) {
    const std::string text = Sources();
    // Names that the sources reserve themselves pass without being on the list, whatever area they
    // are looked up in.
    std::set<std::string> reserved;
    ForEach(text, R"re(SharedArea_Reserve(Aligned)?\(\s*"(\w+)")re",
            [&](const std::string&, const std::string& name) { reserved.insert(name); });
    int lookups = 0;
    ForEach(
        text,
        R"re(Shared(?:Area_Get)?(Per\w+|InterVCPU)(?:<[^(){]*>)?(?:\s+k\w+\{|\((?:[^"();]*,)?)\s*"(\w+)")re",
        [&](const std::string& kind, const std::string& name) {
            // SharedArea_GetPerVM("a20Lines", 2) arrives as PerVM and a20Lines, and is looked for
            // as per_vm_qev a20Lines. Other kinds that begin with Per count as per virtual CPU.
            const char* which = kind == "PerVM"       ? "per_vm_qev "
                                : kind == "InterVCPU" ? "inter_vcpu_qev "
                                                      : "per_vcpu_qev ";
            EXPECT_TRUE(kShared.contains(which + name) || reserved.contains(name)) << which << name;
            lookups++;
        });
    // A pattern that no longer matched the sources would check nothing and pass; this count makes
    // that fail.
    EXPECT_GT(lookups, 20);
    ForEach(text, R"re((SCB_GetHandle\(|MONITOR_ACTION\(\w+,)\s*"(\w+)")re",
            [&](const std::string&, const std::string& name) {
                EXPECT_TRUE(kCallbacks.contains(name)) << name;
            });
}

}  // namespace
