/*
 * Lists plug-in libraries, loads them, and runs the KBZ_Start of each loaded one on its own
 * thread. KBZLDR_EnumeratePlugins fills the list, LoadKbzPlugin walks it, ShutdownPlugins waits
 * for the starts and calls KBZ_Stop, and UnloadKbzPlugin empties it; keep to that order, as
 * running threads point into the list. The index given at load selects a row of functions
 * generated at compile time, which add that index to the KBZLIB calls. The list and the next index
 * are globals without a lock here, so these calls must not overlap.
 */
#include "lib/kbzlib/kbzPluginLoader.h"

#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <list>
#include <utility>

#include "lib/config/preference.h"
#include "lib/file/file.h"
#include "lib/kbzlib/kbzSession.h"
#include "lib/misc/posix.h"
#include "lib/thread/vthread.h"

// ---- Thunks ----------------------------------------------------------------------------------
//
// A plug-in calls plain functions, so each index has its own.

namespace {

// The index is a template argument because a C function pointer has no room for it. A call through
// one of these pointers thus tells the library which plug-in is calling.
template <uint32_t plugin>
struct Thunks {
    static int32_t GetIntf(const KbzVersion* version, KbzIntf* intf) {
        return KBZLIB_GetIntf(plugin, version, intf);
    }
    static int32_t CreateListener(int32_t sessionId, const char* name,
                                  const KbzListenerEvents* events, void* clientData,
                                  KbzListener** listener) {
        return KBZLIB_CreateListener(plugin, sessionId, name, events, clientData, listener);
    }
    // Reads just three callbacks from the caller's structure and leaves the rest of the copy null,
    // so whatever else the caller's structure holds is never looked at.
    static int32_t CreateListenerV10(int32_t sessionId, const char* name,
                                     const KbzListenerEvents* events, void* clientData,
                                     KbzListener** listener) {
        if (events == nullptr) {
            return KBZ_INVALID_ARGUMENT;
        }
        const KbzListenerEvents whole = {.onConnect = events->onConnect,
                                         .onPeerOpen = events->onPeerOpen,
                                         .onClose = events->onClose};
        return CreateListener(sessionId, name, &whole, clientData, listener);
    }
    // Takes the session id by pointer and rejects null, zero and negative ids before anything is
    // created. The variants that take it by value pass it on unchecked.
    static int32_t CreateListenerBySid(const int32_t* sessionId, const char* name,
                                       const KbzListenerEvents* events, void* clientData,
                                       KbzListener** listener) {
        if (sessionId == nullptr) {
            KBZ_LOG(KBZ_LOG_ERROR,
                    "KBZ: (ERROR) Failed to create kbz listener, invalid kbz session id\n");
            return KBZ_INVALID_ARGUMENT;
        }
        if (*sessionId <= 0) {
            KBZ_LOG(KBZ_LOG_ERROR,
                    "KBZ: (ERROR) Failed to create listener. Invalid kbz session id (<=0) %d.\n",
                    *sessionId);
            return KBZ_INVALID_ARGUMENT;
        }
        return CreateListener(*sessionId, name, events, clientData, listener);
    }
};

struct ThunkRow {
    KbzPluginGetIntfFn getIntf;
    decltype(KbzIntf::CreateListenerInstance) createListener;
    decltype(KbzIntf::CreateListenerInstance) createListenerV10;
    decltype(KbzIntf::CreateListener) createListenerBySid;
};

// Expands the indexes 0 to kKbzMaxPlugins - 1 into one row each, so that row n holds the functions
// compiled for plug-in n. Raising the maximum adds rows with no other change here.
constexpr auto kThunks = []<uint32_t... plugin>(std::integer_sequence<uint32_t, plugin...>) {
    return std::array<ThunkRow, sizeof...(plugin)>{
        ThunkRow{Thunks<plugin>::GetIntf, Thunks<plugin>::CreateListener,
                 Thunks<plugin>::CreateListenerV10, Thunks<plugin>::CreateListenerBySid}...};
}
(std::make_integer_sequence<uint32_t, kKbzMaxPlugins>());

}  // namespace

// This getter and the three after it return null for an index beyond the table, so a caller has to
// check before it calls the result.
KbzPluginGetIntfFn KbzLdrGetPluginGetIntf(uint32_t plugin) {
    return plugin < kThunks.size() ? kThunks[plugin].getIntf : nullptr;
}
decltype(KbzIntf::CreateListenerInstance) KbzLdrGetPluginCreateListener(uint32_t plugin) {
    return plugin < kThunks.size() ? kThunks[plugin].createListener : nullptr;
}
decltype(KbzIntf::CreateListenerInstance) KbzLdrGetPluginCreateListenerV10(uint32_t plugin) {
    return plugin < kThunks.size() ? kThunks[plugin].createListenerV10 : nullptr;
}
decltype(KbzIntf::CreateListener) KbzLdrGetPluginCreateListenerBySid(uint32_t plugin) {
    return plugin < kThunks.size() ? kThunks[plugin].createListenerBySid : nullptr;
}

// ---- The plug-ins ----------------------------------------------------------------------------

namespace {

constexpr char kDefaultPluginDir[] = "/usr/lib/devad/vchan_plugins";
constexpr KbzVersion kPluginVersion = {2, 0};

struct KbzPluginEntry {
    std::string name;
    std::string fileName;
    void* library = nullptr;
    void* clientData = nullptr;
    int index = -1;
    VThreadID thread = 0;  // runs KBZ_Start; 0 once it is waited for
    KbzPluginStartFn start = nullptr;
    KbzPluginStopFn stop = nullptr;
};

std::list<KbzPluginEntry> plugins;  // the start threads keep pointers to entries
// Starts at 1, so the loader never hands out row 0 of the table.
int nextIndex = 1;

void AddPluginEntry(const std::string& name, const std::string& fileName) {
    plugins.push_back({.name = name, .fileName = fileName});
    KBZ_LOG(KBZ_LOG_DEBUG, "KBZ: (DEBUG) Added plugin to list %s fileName=%s\n", name.c_str(),
            fileName.c_str());
}

// Adds to the list without clearing it, so several directories can be read in turn. A directory
// that can't be listed adds nothing and is no error.
void KbzLdrLoadPluginsFromDir(const std::string& directory) {
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) Loading all plugins from directory '%s'.\n",
            directory.c_str());
    const auto names = File_ListDirectory(directory);
    if (!names.has_value()) {
        KBZ_LOG(KBZ_LOG_TRACE,
                "KBZ: (TRACE) Plugin directory does not exist no plugins loaded. \n");
        return;
    }
    for (const std::string& name : *names) {
        // Tests for the letters "so" without the dot: "a.so" is taken, "a.so.1" is not, and a file
        // called just "so" is too short.
        if (name.size() > 2 && name.ends_with("so")) {
            AddPluginEntry(name, directory + "/" + name);
        }
    }
}

// dlerror returns null when no error is pending, and null must not reach a %s. Reading the error
// also clears it, so call this once for each failure.
const char* DlError() {
    const char* const error = dlerror();
    return error != nullptr ? error : "unknown";
}

template <typename Fn>
Fn FindEntryPoint(void* library, const char* name, const char* what) {
    // Drops any older error, so that the one logged below belongs to this lookup.
    dlerror();
    void* const address = dlsym(library, name);
    if (address == nullptr) {
        KBZ_LOG(KBZ_LOG_WARN, "KBZ: Failed to get plugin %s function address with error %s\n", what,
                DlError());
    }
    return reinterpret_cast<Fn>(address);
}

// Runs on the plug-in's thread. A failing status is only logged: the entry still counts as loaded,
// and KBZ_Stop is still called for it later.
void RunStart(KbzPluginEntry* entry, KbzPluginGetIntfFn getIntf) {
    const int32_t status = entry->start(&kPluginVersion, getIntf, nullptr, &entry->clientData);
    if (status != 0) {
        KBZ_LOG(KBZ_LOG_ERROR,
                "KBZ: (ERROR) Failed to start plugin:%s: plugin reported failure, status: 0x%x\n",
                entry->name.c_str(), status);
    }
}
void StartThread(void* clientData) {
    auto* const entry = static_cast<KbzPluginEntry*>(clientData);
    RunStart(entry, KbzLdrGetPluginGetIntf(static_cast<uint32_t>(entry->index)));
}
// Used for any mode but 0: the plug-in starts in the same way but gets no function to fetch the
// interface with.
void StartThreadWithoutIntf(void* clientData) {
    RunStart(static_cast<KbzPluginEntry*>(clientData), nullptr);
}

// True means that the start thread was created, not that KBZ_Start succeeded, which may still be
// running. After a failure start and stop are null, and ShutdownPlugins goes by that.
bool LoadOne(KbzPluginEntry* entry, int mode) {
    // Keeps each index inside the thunk table. As 0 is not given out, one plug-in fewer than
    // kKbzMaxPlugins fits.
    if (nextIndex >= static_cast<int>(kKbzMaxPlugins)) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Failed to start plugin:%s: too many plugins, %d max\n",
                entry->name.c_str(), static_cast<int>(kKbzMaxPlugins));
        return false;
    }
    // The index is used up even if loading fails: when the second of three files is broken, the
    // third still gets 3.
    entry->index = nextIndex++;
    entry->library = Posix_Dlopen(entry->fileName.c_str(), RTLD_LAZY);
    if (entry->library == nullptr) {
        KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Failed to load plugin '%s' with error %s\n",
                entry->fileName.c_str(), DlError());
    } else {
        // Both pointers must be in the entry before the thread exists, since the thread reads
        // start from it.
        entry->start = FindEntryPoint<KbzPluginStartFn>(entry->library, "KBZ_Start", "start");
        entry->stop = FindEntryPoint<KbzPluginStopFn>(entry->library, "KBZ_Stop", "stop");
        // A library lacking either function is not started, so whatever was started can also be
        // stopped.
        if (entry->start != nullptr && entry->stop != nullptr &&
            VThread_CreateThread(mode == 0 ? StartThread : StartThreadWithoutIntf, entry,
                                 entry->name.c_str(), &entry->thread)) {
            KBZ_LOG(KBZ_LOG_INFO, "KBZ: %s: Started plugin %d: %s, filename:\"%s\"\n",
                    "LoadKbzPlugin", entry->index, entry->name.c_str(), entry->fileName.c_str());
            return true;
        }
    }
    KBZ_LOG(KBZ_LOG_WARN, "KBZ: %s: Failed to start plugin:%s, filename:\"%s\", loaded:%s\n",
            "LoadKbzPlugin", entry->name.c_str(), entry->fileName.c_str(),
            entry->library != nullptr ? "True" : "False");
    // No thread was created on this path, so no KBZ_Start is running in the library when it is
    // closed.
    if (entry->library != nullptr) {
        dlclose(std::exchange(entry->library, nullptr));
    }
    entry->start = nullptr;
    entry->stop = nullptr;
    return false;
}

}  // namespace

// Without this, a second round of loading goes on counting where the first ended and may run into
// the limit.
void KbzLdrResetPluginIndex() { nextIndex = 1; }
// Gives the next free index, not a number of plug-ins: after three attempts from a fresh start it
// is 4.
int KbzLdrGetPluginIndexCount() { return nextIndex; }
// Counts listed entries, including those that failed to load.
int KBZLDR_GetPluginCount() { return static_cast<int>(plugins.size()); }

// Builds the list anew, either from all files in two directories or from the names in a
// preference. False comes only from an empty or absent directory setting; a list that ends up
// empty still gives true.
bool KBZLDR_EnumeratePlugins() {
    // This destroys the old entries, so no start thread may still be using one.
    plugins.clear();
    if (Preference_GetBool(true, "kbz.loadAllPluginsInDir")) {
        const auto directory = Preference_GetString(kDefaultPluginDir, "kbz.pluginLoadDir");
        if (!directory.has_value() || directory->empty()) {
            KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) Invalid plugin directory configured!\n");
            return false;
        }
        KbzLdrLoadPluginsFromDir(*directory);
        // Files of the same name in both directories become two entries.
        KbzLdrLoadPluginsFromDir(kKbzSecondPluginDir);
        return true;
    }
    std::string names = Preference_GetString("", "kbz.plugins").value_or("");
    KBZ_LOG(KBZ_LOG_TRACE, "KBZ: (TRACE) EnumValidPlugin pluginsList=%s\n", names.c_str());
    while (!names.empty()) {
        // The last name has no semicolon after it; find then gives npos, which the minimum turns
        // into the end of the string.
        const size_t end = std::min(names.find(';'), names.size());
        const std::string name = names.substr(0, end);
        // Removes the name with its separator; erase stops at the end when there is none. "a;;b"
        // thus yields "a", an empty name that is skipped, and "b".
        names.erase(0, end + 1);
        if (name.empty()) {
            continue;
        }
        const std::string key = "kbz.plugins." + name + ".filename";
        const std::string fileName = Preference_GetString("", key.c_str()).value_or("");
        if (fileName.empty()) {
            KBZ_LOG(KBZ_LOG_ERROR, "KBZ: (ERROR) Filename is missing for pluginName=%s\n",
                    name.c_str());
        } else {
            AddPluginEntry(name, fileName);
        }
    }
    return true;
}

// Tries every entry even after a failure, and returns true only if all of them loaded, which
// includes an empty list.
bool LoadKbzPlugin(int mode) {
    int loaded = 0;
    for (KbzPluginEntry& entry : plugins) {
        loaded += LoadOne(&entry, mode) ? 1 : 0;
    }
    KBZ_LOG(KBZ_LOG_INFO, "KBZ: KBZLDR_LoadPlugins: Plugin entries found:%d, loaded:%d\n",
            KBZLDR_GetPluginCount(), loaded);
    return loaded == KBZLDR_GetPluginCount();
}

void ShutdownPlugins() {
    for (KbzPluginEntry& entry : plugins) {
        // A null stop marks an entry that was not started, so it has neither a thread to wait for
        // nor anything to stop.
        if (entry.stop == nullptr) {
            continue;
        }
        if (entry.thread != 0) {
            KBZ_LOG(KBZ_LOG_INFO,
                    "KBZ: %s: Waiting for start complete event plugin %d: %s,filename:\"%s\", TID: "
                    "%lu\n",
                    __func__, entry.index, entry.name.c_str(), entry.fileName.c_str(),
                    entry.thread);
            // KBZ_Start must be over before KBZ_Stop is called: it fills in the clientData that is
            // passed to stop below. The exchange leaves 0, so the thread is not waited for twice.
            VThread_DestroyThread(std::exchange(entry.thread, 0));
        }
        KBZ_LOG(KBZ_LOG_DEBUG,
                "KBZ: (DEBUG) %s: Sending KBZ Stop to plugin id %d: %s,filename:\"%s\"\n", __func__,
                entry.index, entry.name.c_str(), entry.fileName.c_str());
        entry.stop(nullptr, entry.clientData);
    }
}

// Call ShutdownPlugins first, because a start thread still running would be left with a pointer to
// a destroyed entry. The result tells whether there was anything in the list.
bool UnloadKbzPlugin() {
    const bool any = !plugins.empty();
    plugins.clear();
    return any;
}
