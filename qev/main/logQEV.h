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
// The log is still in its temporary file, and nobody has been told that it stays there.
bool LogQEV_HasTemporaryLog();
// Where to put that log when the start fails: one file for all, which so don't add up. Empty: it
// stays where it is.
std::string LogQEV_FailedLogPath();
