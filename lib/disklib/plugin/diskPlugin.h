// Loading shared libraries that serve whole disks (diskPluginApi.h), and finding the one for a
// path. Any thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "lib/disklib/diskLibError.h"
#include "lib/disklib/plugin/diskPluginApi.h"

// A library, or each one in a directory. Records that are unfit, or whose name and type are taken,
// are passed over. INVAL for a single file that is no such library.
[[nodiscard]] DiskLibError DiskLib_LoadPlugins(const std::string& path);
// The same for a library that the caller has loaded, and keeps.
[[nodiscard]] DiskLibError DiskLib_PluginAddLib(void* library);
// "file:nbdssl:nbd", and the names of the disk plug-ins.
std::string DiskLib_ListTransportModes();

// Unloads them all, except those that are in use. The last DiskLib_Exit calls it.
void DiskLibPlugin_Exit();

// Keeps its plug-in loaded.
struct DiskLibPluginRef {
    std::shared_ptr<const DiskLibPlugin> plugin;
    std::string rest;  // of the path, behind "://"
};
std::optional<DiskLibPluginRef> DiskLibPlugin_FindForPath(std::string_view path);

// The path without the secrets that it may carry.
std::string DiskLibPlugin_PathForLog(const DiskLibPluginRef& reference);

// Calls a function of a plug-in twice: for the size, and for the bytes. Returns its last answer.
using DiskLibPluginFill = std::function<uint64_t(char* buffer, size_t size, size_t* needed)>;
uint64_t DiskLibPlugin_FillBuffer(const DiskLibPluginFill& fill, std::string* bytes);
