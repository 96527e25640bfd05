// The installation's rules for configurations, applied to the running machine's.
//
// Without a rules file everything passes. Main thread, except ConfigCheck_ValidateEntry.
#pragma once

#include <string>

// Checks every entry of the machine's configuration. False when a rule refuses one; the messages
// are pending.
bool ConfigCheck_CheckConfig();
// The same at start-up, and tells the user. The process must not power the machine on then.
bool ConfigCheck_PowerOnCheck();
// One change. False, with a pending message, when a rule refuses it. Any thread.
bool ConfigCheck_ValidateEntry(const std::string& key, const std::string& value);
void ConfigCheck_Exit();
