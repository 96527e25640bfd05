// The log of the VM process: a temporary file until the machine's directory is known, then
// "zorvan.log" there, and the system's log when "qev.log.syslogID" is set.
//
// Main thread. Failures leave the log where it is, with a warning.
#pragma once

#include <string>

// Starts the temporary log. `configPath` is the machine's file, or empty. False when an output that
// should exist doesn't.
[[nodiscard]] bool LogQEV_EarlyInit(const std::string& configPath);
// Moves the log, with what it holds, into the machine's directory, or ends it when "logging" is
// FALSE. Called when the machine's configuration is loaded.
void LogQEV_UpdateStateAndSwitchFile(const std::string& configDirectory);
bool LogQEV_HasTemporaryLog();
