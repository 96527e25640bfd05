// Settings that wait in the machine's file for the next power-on that starts the guest afresh.
//
//     qev.onpoweronkeys = "1"               how many; some may be missing
//     qev.onpoweron0.key = "memsize"
//     qev.onpoweron0.value = "128"
//     qev.onpoweron0.insteadOf = "64"       what the file says of "memsize"; empty without a line
//
// They survive the process: what it has to undo while it runs is undone even if it is killed. A
// person who edits the setting's own line in the file later has the last word: then nothing waits
// for it any more.
//
// Which settings of a guest's hardware have to wait is told by qev/main/config/hardwareSettings.h.
#pragma once

#include <optional>
#include <string>

#include "lib/dict/dictionary.h"

// Replaces what waits for the key.
void ConfigDB_SetAtPowerOn(const std::string& key, const std::string& value);
// False when nothing waits.
bool ConfigDB_ForgetAtPowerOn(const std::string& key);

// What waits, by key.
DictionaryPtr ConfigDB_CopyAtPowerOn();
// What waits for the key; empty when nothing does.
std::optional<std::string> ConfigDB_GetAtPowerOn(const std::string& key);
// What waits in the settings of another file of this machine is to wait here, and nothing else.
void ConfigDB_ReplaceAtPowerOn(Dictionary* settings);

// A client has set the key, and who has edited its line in the file before has no say any more.
void ConfigDB_OverruleEdit(const std::string& key);

// The power-on starts the guest afresh, and nobody has read the settings yet.
void ConfigDB_ApplyAtPowerOn();

// For configFile.cc, of a dictionary that was read from the machine's file or is about to be
// written there: notes what the file says, and forgets what waits for lines that were edited.
void ConfigDBSettleAtPowerOn(Dictionary* config, const std::string& path);
