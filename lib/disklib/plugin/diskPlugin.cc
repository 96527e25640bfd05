#include "lib/disklib/plugin/diskPlugin.h"

#include <dlfcn.h>

#include <algorithm>
#include <list>

#include "lib/file/file.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/mirraneMsg/jolError.h"
#include "lib/misc/posix.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"

namespace {

constexpr uint32_t kLockRank = 0xf0005010;
constexpr std::string_view kSchemeEnd = "://";
constexpr size_t kMaxBufferBytes = 16 << 20;
// In the order in which they are asked.
constexpr DiskLibPluginType kDiskTypes[] = {DISKLIB_PLUGIN_DISK, DISKLIB_PLUGIN_RESIDENT_DISK};

// Closed with its last plug-in, unless somebody needs it for longer.
struct Library {
    Library(void* loaded, bool isKept) : handle(loaded), stays(isKept) {}
    ~Library() {
        if (!stays) {
            dlclose(handle);
        }
    }
    Library(const Library&) = delete;
    Library& operator=(const Library&) = delete;

    void* const handle;
    bool stays;
};

// References share the ownership of their node, which tells whether it is in use.
struct Node {
    const DiskLibPlugin* plugin;
    std::shared_ptr<Library> library;
};

MXUserExclLock* pluginLock;
// The newest first; under the lock. Never destroyed, so that no library goes while the process
// ends.
auto& plugins = *new std::list<std::shared_ptr<Node>>;

MXUserExclLock* Lock() {
    return MXUser_GetOrCreateExclLock(&pluginLock, "diskLibPluginLock", kLockRank);
}

std::shared_ptr<Node> Find(std::string_view name, uint32_t type) {
    const auto found = std::ranges::find_if(plugins, [&](const auto& node) {
        return node->plugin->type == type && node->plugin->name == name;
    });
    return found != plugins.end() ? *found : nullptr;
}

template <void (*output)(const char*, ...)>
void Relay(const char* format, va_list arguments) {
    char line[1024];
    Str_Vsnprintf(line, sizeof line, format, arguments);
    output("%s", line);
}

bool IsFit(const DiskLibPlugin& plugin, const char* label) {
    if (plugin.name == nullptr) {
        Log("DISKLIB-PLUGIN : A plugin in library \"%s\" does not specify a name; not registering "
            "the unnamed plugin.\n",
            label);
        return false;
    }
    if (plugin.version != DISKLIB_PLUGIN_VERSION) {
        Log("DISKLIB-PLUGIN : Version mismatch: This version of disklib only supports plugins of "
            "version %d, but plugin "
            "\"%s\" in library \"%s\" is version %d.\n",
            DISKLIB_PLUGIN_VERSION, plugin.name, label, plugin.version);
        return false;
    }
    if (plugin.enable >= 0 && plugin.type > DISKLIB_PLUGIN_RESIDENT_DISK) {
        Log("DISKLIB-PLUGIN : Warning: Attempted to register plugin of unsupported type!\n");
        return false;
    }
    return plugin.enable >= 0 && plugin.open != nullptr && plugin.close != nullptr &&
           plugin.io != nullptr &&
           (plugin.type != DISKLIB_PLUGIN_NAS || plugin.describe != nullptr);
}

DiskLibError Register(const std::shared_ptr<Library>& library, const char* label) {
    const auto* const entry = static_cast<const DiskLibPlugin* const* const*>(
        dlsym(library->handle, DISKLIB_PLUGIN_ENTRY_POINT));
    if (entry == nullptr || *entry == nullptr) {
        return DISKLIB_INVAL;
    }
    for (const DiskLibPlugin* const* record = *entry; *record != nullptr; record++) {
        const DiskLibPlugin& plugin = **record;
        const ExclLockScope scope(Lock());
        if (IsFit(plugin, label) && Find(plugin.name, plugin.type) == nullptr &&
            (plugin.init == nullptr ||
             plugin.init(Relay<Log>, Relay<Warning>, Relay<Panic>) == JOL_OK)) {
            library->stays |= plugin.type == DISKLIB_PLUGIN_RESIDENT_DISK;
            plugins.push_front(std::make_shared<Node>(&plugin, library));
        }
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLibPlugin_LoadLibrary(const std::string& path) {
    if (!path.ends_with(".so")) {
        Log("DISKLIB-PLUGIN : Not loading plugin %s: Not a shared library.\n", path.c_str());
        return DISKLIB_INVAL;
    }
    void* const handle = Posix_Dlopen(path.c_str(), RTLD_LAZY);
    return handle != nullptr ? Register(std::make_shared<Library>(handle, false), path.c_str())
                             : DISKLIB_INVAL;
}

}  // namespace

DiskLibError DiskLib_LoadPlugins(const std::string& path) {
    if (!File_IsDirectory(path)) {
        return DiskLibPlugin_LoadLibrary(path);
    }
    for (const std::string& name : File_ListDirectory(path).value_or(std::vector<std::string>())) {
        static_cast<void>(DiskLibPlugin_LoadLibrary(File_PathJoin(path, name)));
    }
    return DISKLIB_SUCCESS;
}

DiskLibError DiskLib_PluginAddLib(void* library) {
    return Register(std::make_shared<Library>(library, true), "(Zorvan internal)");
}

std::string DiskLib_ListTransportModes() {
    std::string modes = "file:nbdssl:nbd";
    const ExclLockScope scope(Lock());
    for (const DiskLibPluginType type : kDiskTypes) {
        for (const auto& node : plugins) {
            if (node->plugin->type == type) {
                modes.append(":").append(node->plugin->name);
            }
        }
    }
    return modes;
}

void DiskLibPlugin_Exit() {
    const ExclLockScope scope(Lock());
    for (; !plugins.empty(); plugins.pop_front()) {
        const std::shared_ptr<Node>& node = plugins.front();
        if (node.use_count() > 1) {
            Log("DISKLIB-PLUGIN : Warning: plugin %s is still in use when unloading.\n",
                node->plugin->name);
            node->library->stays = true;
        } else if (node->plugin->exit != nullptr) {
            node->plugin->exit();
        }
    }
}

std::optional<DiskLibPluginRef> DiskLibPlugin_FindForPath(std::string_view path) {
    const size_t end = path.find(kSchemeEnd);
    if (end == path.npos) {
        return std::nullopt;
    }
    const ExclLockScope scope(Lock());
    for (const DiskLibPluginType type : kDiskTypes) {
        if (const std::shared_ptr<Node> node = Find(path.substr(0, end), type)) {
            return DiskLibPluginRef{{node, node->plugin},
                                    std::string(path.substr(end + kSchemeEnd.size()))};
        }
    }
    return std::nullopt;
}

std::string DiskLibPlugin_PathForLog(const DiskLibPluginRef& reference) {
    const DiskLibPlugin& plugin = *reference.plugin;
    std::string shown = reference.rest;
    const auto describe = [&](char* buffer, size_t size, size_t* needed) {
        return plugin.describe(reference.rest.c_str(), buffer, size, needed);
    };
    if (plugin.describe != nullptr &&
        (DiskLibPlugin_FillBuffer(describe, &shown) != JOL_OK || shown.empty())) {
        shown = "???";
    }
    return std::string(plugin.name).append(kSchemeEnd).append(shown.c_str());
}

uint64_t DiskLibPlugin_FillBuffer(const DiskLibPluginFill& fill, std::string* bytes) {
    bytes->clear();
    size_t needed = 0;
    const uint64_t answer = fill(nullptr, 0, &needed);
    if (answer != JOL_E_BUFFER_TOOSMALL || needed > kMaxBufferBytes) {
        return answer;
    }
    bytes->resize(needed);
    return fill(bytes->data(), needed, nullptr);
}
