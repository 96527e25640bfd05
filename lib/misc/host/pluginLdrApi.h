// What every plug-in may call of this process, and how the two meet. Plug-ins are built apart from
// it: these are C types in a fixed order.
#pragma once

#include <cstdarg>
#include <cstddef>

struct PluginLdr;

extern "C" {

#define PLUGIN_LDR_API_ID "com.zorvan.plugin.PluginLdrApi_1@1"

struct PluginLdrApi {
    void (*log)(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));
    void (*logV)(int level, const char* format, va_list arguments);
    void (*panic)(const char* format, ...)
        __attribute__((format(printf, 1, 2)));  // ends the process
    void* (*malloc)(size_t size);
    void* (*calloc)(size_t count, size_t size);
    void* (*realloc)(void* memory, size_t size);
    void (*free)(void* memory);
    void (*registerCleanup)(PluginLdr* loader, void (*cleanup)(void));
    void* (*dlsym)(PluginLdr* loader, const char* symbol);
};

// A table of the process: the loader's, or one that the plug-in's user offers. Null when there is
// none with this identifier.
typedef const void* (*PluginLdr_HostLookupFn)(PluginLdr* loader, const char* interfaceId);

// The plug-in's entry point. Returns its own lookup function, or null when it can't work here.
typedef const void* (*(*PluginLdr_EntryFn)(PluginLdr* loader,
                                           PluginLdr_HostLookupFn lookup))(const char* interfaceId);
}
