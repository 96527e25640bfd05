// The installation's rules for configurations, applied to the running machine's.
//
// Without a rules file everything passes. Main thread, except ConfigCheck_ValidateEntry.
#pragma once

#include <string>

// Checks every entry of the machine's configuration. False when a rule refuses one; the messages
// are pending.
bool ConfigCheck_CheckConfig();
// The same at start-up: tells the user and marks the process, which then refuses to power on.
bool ConfigCheck_PowerOnCheck();
// One change. False, with a pending message, when a rule refuses it. Any thread.
bool ConfigCheck_ValidateEntry(const std::string& key, const std::string& value);
void ConfigCheck_Exit();
