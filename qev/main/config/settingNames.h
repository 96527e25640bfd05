// Which names of settings the program knows, to tell people of those in a machine's file that do
// nothing.
//
// Modules read their settings when they need them, and put many names together, so no list of them
// is kept anywhere. The build collects the texts of the sources instead (tools/listSettings), and a
// name is known when a text, or a text before a dot and another behind it, can make it. So a name
// that a module reads is always known; one that nothing reads can be, when its parts occur.
#pragma once

#include <string>
#include <vector>

struct SettingComplaint {
    std::string name;    // of a setting, or of a place for a device, such as "sata9:0"
    std::string reason;  // what is wrong, as the rest of a sentence
};

// What is wrong with the names in the machine's file: unknown and unused ones, those that ask for
// what this system lacks, places that don't exist, and devices on adapters that the machine lacks.
// In the order of the file.
std::vector<SettingComplaint> SettingNames_Check();

// Tells the user of them in one message, for which the power-on doesn't wait.
void SettingNames_Warn();

// What the build has collected, each text with a newline behind it: all that can be names, parts of
// names or their formats, the single words among them that are names for sure, and names that are
// read but never used.
extern const char settingTexts[];
extern const char settingWords[];
extern const char settingsWithoutUse[];
