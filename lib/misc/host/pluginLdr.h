// Plug-ins: shared libraries from the installation's plug-in directory.
//
// Process and plug-in meet through tables of functions that each looks up at the other by an
// identifier. The loader calls the plug-in's entry point with a lookup function, and the entry
// point returns the plug-in's own. The loader itself offers every plug-in one table, "com.zorvan.
// plugin.PluginLdrApi_1@1" (lib/misc/host/pluginLdrApi.h): log, panic, memory, clean-ups and
// symbols.
//
// A loader belongs to one thread at a time.
#pragma once

#include <memory>
#include <optional>
#include <string>

struct MsgList;
struct PluginLdr;

// The table of functions with this identifier, or null.
using PluginLdr_LookupFn = const void* (*)(const char* interfaceId);

// The path of a plug-in in the plug-in directory. `name` may hold letters, digits, "-", "_", "/"
// and ".so"; empty, with a log line, for other names and for files that don't exist.
std::optional<std::string> PluginLdr_GetPluginPath(const std::string& name);

void PluginLdr_Unload(PluginLdr* loader);
struct PluginLdr_Deleter {
    void operator()(PluginLdr* loader) const { PluginLdr_Unload(loader); }
};
using PluginLdr_Ptr = std::unique_ptr<PluginLdr, PluginLdr_Deleter>;

// Loads a plug-in and connects it. `hostLookup` (may be null) answers the plug-in's lookups of
// tables other than the loader's. Null on failure, explained in `messages` (may be null). The
// symbols of a shared plug-in are visible to libraries that are loaded later.
PluginLdr_Ptr PluginLdr_Load(const std::string& name, const std::string& entrySymbol,
                             PluginLdr_LookupFn hostLookup, MsgList* messages);
PluginLdr_Ptr PluginLdr_LoadShared(const std::string& name, const std::string& entrySymbol,
                                   PluginLdr_LookupFn hostLookup, MsgList* messages);

// The plug-in's table with this identifier; null when there is none. Null arguments are accepted.
const void* PluginLdr_GetInterface(PluginLdr* loader, const char* interfaceId);

// Called before the library is closed, the newest clean-up first.
void PluginLdr_RegisterCleanup(PluginLdr* loader, void (*cleanup)());

// A symbol of the plug-in's library, or null.
void* PluginLdr_Dlsym(PluginLdr* loader, const char* symbol);
