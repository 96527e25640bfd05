// Plug-ins: shared libraries whose channel endpoints run inside this process.
//
// The main instance loads them (KBZ_INIT_LOAD_PLUGINS) and starts each on a thread of its own. A
// plug-in exports
//
//     int32_t KBZ_Start(const KbzVersion* version, KbzPluginGetIntfFn getIntf, void* reserved,
//                       void** clientData);      // 0 for success
//     int32_t KBZ_Stop(void* reserved, void* clientData);
//
// and reaches the library through the KbzIntf that `getIntf` fills, which knows the plug-in's
// index: its events have a queue of their own. Index 0 is the program itself.
//
// Which plug-ins there are is the user's and the host's decision (lib/config/preference.h), never
// that of a machine's file, which may come from elsewhere:
//
//     kbz.loadAllPluginsInDir       TRUE: every library in the folders
//     kbz.pluginLoadDir             the first folder, before kKbzSecondPluginDir
//     kbz.plugins                   else: names, separated by semicolons
//     kbz.plugins.NAME.filename     and where each of them is
//
// The calls are made on the thread that begins or ends the main instance.
#pragma once

#include <cstdint>
#include <string>

#include "lib/kbzlib/kbzLib.h"

inline constexpr char kKbzSecondPluginDir[] = "/usr/lib/zorvan/vchan_plugins";

using KbzPluginGetIntfFn = int32_t (*)(const KbzVersion* version, KbzIntf* intf);
using KbzPluginStartFn = int32_t (*)(const KbzVersion* version, KbzPluginGetIntfFn getIntf,
                                     void* reserved, void** clientData);
using KbzPluginStopFn = int32_t (*)(void* reserved, void* clientData);

void KbzLdrResetPluginIndex();
bool KBZLDR_EnumeratePlugins();  // finds them; false when no folder is configured
int KBZLDR_GetPluginCount();
// Starts them all; true when each could be. Mode 0 gives them their interface, mode 1 none.
bool LoadKbzPlugin(int mode);
int KbzLdrGetPluginIndexCount();  // indices given out, and 1
void ShutdownPlugins();           // waits for each plug-in's start
bool UnloadKbzPlugin();           // forgets them; their libraries stay loaded

// The entries of one plug-in's interface; null for an index above 31.
KbzPluginGetIntfFn KbzLdrGetPluginGetIntf(uint32_t plugin);
decltype(KbzIntf::CreateListenerInstance) KbzLdrGetPluginCreateListener(uint32_t plugin);
// For tables before 1.2, whose events end before onDisconnect.
decltype(KbzIntf::CreateListenerInstance) KbzLdrGetPluginCreateListenerV10(uint32_t plugin);
decltype(KbzIntf::CreateListener) KbzLdrGetPluginCreateListenerBySid(uint32_t plugin);
