/*
 * Turns a plug-in's name into a path below the plug-in directory, opens the library there and
 * trades lookup functions with its entry point. Both public loading functions go through Load and
 * differ only in the function that opens the library. The new loader has an owner from the start,
 * so a failure after that ends in PluginLdr_Unload, which runs the clean-ups registered so far and
 * then closes the library.
 */
#include "lib/misc/host/pluginLdr.h"

#include "lib/config/preference.h"
#include "lib/log/log.h"
#include "lib/misc/host/pluginLdrApi.h"
#include "lib/misc/posix.h"
#include "lib/misc/util.h"
#include "lib/panic/panic.h"
#include "lib/productState/productState.h"
#include "lib/user/msgList.h"

#include <dlfcn.h>

#include <cstdlib>
#include <cstring>
#include <vector>

struct PluginLdr {
    // Stays null when the library couldn't be opened, and PluginLdr_Unload then has nothing to
    // close.
    void* library = nullptr;
    std::string name;
    // Set from what the entry point returns. Until then PluginLdr_GetInterface answers null, also
    // while the entry point runs.
    PluginLdr_LookupFn pluginLookup = nullptr;
    PluginLdr_LookupFn hostLookup = nullptr;
    // These may point into the library's code, so they have to run before it is closed.
    std::vector<void (*)()> cleanups;
};

namespace {

// It has static storage, so a plug-in may keep the pointer for as long as it is loaded.
const PluginLdrApi api = {
    .log = Log_Level,
    .logV = LogV,
    .panic = Panic,
    .malloc = malloc,
    .calloc = calloc,
    .realloc = realloc,
    .free = free,
    .registerCleanup = PluginLdr_RegisterCleanup,
    .dlsym = PluginLdr_Dlsym,
};

// What the plug-in looks up at the process.
const void* LookUp(PluginLdr* loader, const char* interfaceId) {
    if (interfaceId == nullptr) {
        return nullptr;
    }
    // The loader's own identifier is compared first, so `hostLookup` is never asked for it and
    // can't replace this table.
    if (strcmp(interfaceId, PLUGIN_LDR_API_ID) == 0) {
        return &api;
    }
    return loader != nullptr && loader->hostLookup != nullptr ? loader->hostLookup(interfaceId)
                                                              : nullptr;
}

// dlerror, which is null when nothing failed since the last call.
const char* LoaderError() {
    // dlerror clears the message it returns, so it is read once and kept for both the test and the
    // result.
    const char* error = dlerror();
    return error != nullptr ? error : "(null)";
}

// Calls the entry point.
bool Import(PluginLdr* loader, const std::string& entrySymbol, MsgList* messages) {
    const auto entry =
        reinterpret_cast<PluginLdr_EntryFn>(PluginLdr_Dlsym(loader, entrySymbol.c_str()));
    if (entry == nullptr) {
        Log("%s: Unable to load symbol %s: %s\n", "PluginLdrImport", entrySymbol.c_str(),
            LoaderError());
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.symbol.missing)Plugin '%s' does not export symbol '%s'.",
                       loader->name.c_str(), entrySymbol.c_str());
        return false;
    }
    // The entry point may already look up tables, register clean-ups and find symbols through
    // `loader` during this call. Clean-ups it registered stay in the list even if it then returns
    // null.
    loader->pluginLookup = entry(loader, LookUp);
    if (loader->pluginLookup == nullptr) {
        Log("%s: unable to initialize plugin %s:%s\n", "PluginLdrImport", loader->name.c_str(),
            entrySymbol.c_str());
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.init.error)Unable to initialize plugin '%s' with entry "
                       "point '%s'.",
                       loader->name.c_str(), entrySymbol.c_str());
        return false;
    }
    return true;
}

// Opens the library of the plug-in. `path` is null when there is none.
void* Open(const std::string& name, const char* path) {
    // A null path has to stop here, since dlopen takes it to mean the main program.
    if (path == nullptr) {
        Log("%s: Unable to load library '%s', path could not be determined.\n", "PluginLdr_Load",
            name.c_str());
        return nullptr;
    }
    void* library = Posix_Dlopen(path, RTLD_LAZY);
    if (library == nullptr) {
        Log("%s: Unable to load library '%s': \"%s\".\n", "PluginLdr_Load", path, LoaderError());
    } else {
        Log("%s: Loaded plugin '%s' from '%s'\n", "PluginLdr_Load", name.c_str(), path);
    }
    return library;
}

void* OpenShared(const std::string& name, const char* path) {
    // RTLD_GLOBAL is the difference from Open: it offers the library's symbols to those loaded
    // afterwards.
    void* library = path != nullptr ? Posix_Dlopen(path, RTLD_LAZY | RTLD_GLOBAL) : nullptr;
    if (library == nullptr) {
        Log("%s: Unable to load library %s (%s).\n", "PluginLdr_LoadShared",
            path != nullptr ? path : "(null)", LoaderError());
    } else {
        Log("%s: Loaded shared plugin %s from %s\n", "PluginLdr_LoadShared", name.c_str(), path);
    }
    return library;
}

PluginLdr_Ptr Load(void* (*open)(const std::string&, const char*), const std::string& name,
                   const std::string& entrySymbol, PluginLdr_LookupFn hostLookup,
                   MsgList* messages) {
    PluginLdr_Ptr loader(new PluginLdr{.name = name, .hostLookup = hostLookup});
    const std::optional<std::string> path = PluginLdr_GetPluginPath(name);
    loader->library = open(name, path ? path->c_str() : nullptr);
    if (loader->library == nullptr) {
        MsgList_Append(messages,
                       "@&!*@*@(msg.plugin.load.error)Unable to load plugin '%s' from '%s'.",
                       name.c_str(), path ? path->c_str() : "<null>");
        return nullptr;
    }
    // The loader is moved out only on success. Otherwise it is destroyed on return, which runs the
    // clean-ups and closes the library.
    return Import(loader.get(), entrySymbol, messages) ? std::move(loader) : nullptr;
}

}  // namespace

std::optional<std::string> PluginLdr_GetPluginPath(const std::string& name) {
    if (name.starts_with('/')) {
        Log("%s: Absolute path (\"%s\") is not allowed.\n", "PluginLdr_GetPluginPath",
            name.c_str());
        return {};
    }
    for (size_t i = 0; i < name.size(); i++) {
        const char c = name[i];
        const bool isAlphanumeric =
            (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
        // Another character passes only where ".so" begins. In "bad.so.1" the first dot passes and
        // the second, followed by "1", doesn't. The first dot of ".." fails in the same way, so a
        // name can't climb out of the directory. Near the end of the name compare takes just what
        // is left.
        if (!isAlphanumeric && c != '-' && c != '/' && c != '_' && name.compare(i, 3, ".so") != 0) {
            Log("%s: non-alpha-numeric characters in \"%s\" are not allowed.\n",
                "PluginLdr_GetPluginPath", name.c_str());
            return {};
        }
    }
    const std::optional<std::string> library = Preference_GetPathName("/usr/lib/zorvan", "libdir");
    if (!library) {
        Log("%s: unable to determine %s install path.\n", "PluginLdr_GetPluginPath",
            ProductState_GetName());
        return {};
    }
    return Util_RealPath(*library + "/plugin64/" + name);
}

PluginLdr_Ptr PluginLdr_Load(const std::string& name, const std::string& entrySymbol,
                             PluginLdr_LookupFn hostLookup, MsgList* messages) {
    return Load(Open, name, entrySymbol, hostLookup, messages);
}

PluginLdr_Ptr PluginLdr_LoadShared(const std::string& name, const std::string& entrySymbol,
                                   PluginLdr_LookupFn hostLookup, MsgList* messages) {
    return Load(OpenShared, name, entrySymbol, hostLookup, messages);
}

void PluginLdr_Unload(PluginLdr* loader) {
    if (loader == nullptr) {
        return;
    }
    while (!loader->cleanups.empty()) {
        // The clean-up is copied and removed before it is called, so it may register another one:
        // the list can grow during the call, and the loop runs the newcomer next.
        const auto cleanup = loader->cleanups.back();
        loader->cleanups.pop_back();
        cleanup();
    }
    if (loader->library != nullptr) {
        dlclose(loader->library);
    }
    delete loader;
}

const void* PluginLdr_GetInterface(PluginLdr* loader, const char* interfaceId) {
    return loader != nullptr && loader->pluginLookup != nullptr && interfaceId != nullptr
               ? loader->pluginLookup(interfaceId)
               : nullptr;
}

void PluginLdr_RegisterCleanup(PluginLdr* loader, void (*cleanup)()) {
    // A null loader is ignored, and the clean-up is then never called.
    if (loader != nullptr) {
        loader->cleanups.push_back(cleanup);
    }
}

void* PluginLdr_Dlsym(PluginLdr* loader, const char* symbol) {
    return loader != nullptr ? dlsym(loader->library, symbol) : nullptr;
}
