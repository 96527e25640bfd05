// Core dumps of a process that goes on: what sig.cc and the tests need of coreDump.cc.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <optional>
#include <string>

// Makes Sig_SetCoreDumpRegion work, and ends that.
void CoreDump_InitRegions();
void CoreDump_ExitRegions();

// Copies memory of this process that may not be there or not readable. False when it isn't. Allowed
// in signal handlers.
bool CoreDump_ReadMemory(void* to, const void* from, size_t length);

// The core file that the kernel writes for a process of this user on SIGABRT, found from the
// kernel's settings "core_pattern" and "core_uses_pid" ("" and false when they can't be read). A
// pattern with parts that can't be known is looked up in the file system; empty unless exactly one
// file matches.
std::optional<std::string> SigGetCoreFileName(std::string pattern, bool usesPid, pid_t pid);
