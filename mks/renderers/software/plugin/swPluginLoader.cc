/*
 * Brings the rasterizer library into the process and starts and stops the device that draws with
 * it. SVGA3DSWPlugin_LoadLibrary finds the file, opens it, calls its entry function with the
 * settings and puts the returned table in swPlugin. The renderer calls the rasterizer through that
 * pointer, so loading has to succeed first. A flag, isRendering, pairs each svga2_stop with a
 * start that worked.
 */
#include "mks/renderers/software/plugin/swPluginLoader.h"

#include <dlfcn.h>

#include <optional>
#include <string>

#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/string/str.h"
#include "mks/main/mks.h"
#include "mks/renderers/software/svga2/svga2.h"
#include "qev/main/config/hostConfig.h"

const SWPluginTable* swPlugin;

namespace {

constexpr char kName[] = "svga3dsw";
constexpr char kDefaultLibDir[] = "/usr/lib/zorvan";

bool isRendering = false;

// The library is in a directory of its own name.
std::optional<std::string> FindLibrary() {
    const std::optional<std::string> libDir = HostConfig_GetPathName(kDefaultLibDir, "libdir");
    if (!libDir) {
        Log("SWP: unable to determine install path.\n");
        return std::nullopt;
    }
    // With the libdir /usr/lib/zorvan this gives
    // /usr/lib/zorvan/lib/libsvga3dsw.so/libsvga3dsw.so.
    const std::string path = *libDir + "/lib/libsvga3dsw.so/libsvga3dsw.so";
    const std::optional<std::string> fullPath = File_FullPath(path);
    if (!fullPath || !File_Exists(*fullPath)) {
        Log_Level(LOG_LEVEL_WARNING, "SWP: plugin not found at %s.\n", path.c_str());
        return std::nullopt;
    }
    return fullPath;
}

SWPluginSettings GetSettings() {
    const MKSConfig& config = mks.config;
    SWPluginSettings settings = {.certification = config.swCertification,
                                 .fulltc = config.swFulltc,
                                 .force128bitVectors = config.swForce128bitVectors,
                                 .numThreads = {}};
    Str_Snprintf(settings.numThreads, sizeof settings.numThreads, "%d", config.swNumThreads);
    return settings;
}

}  // namespace

bool SVGA3DSWPlugin_LoadLibrary() {
    const std::optional<std::string> path = FindLibrary();
    if (!path) {
        Log("SWP: unable to find plugin \"%s\"\n", kName);
        return false;
    }
    // RTLD_LAZY resolves functions at their first call, so a missing one doesn't show here. The
    // handle isn't kept: once loading succeeds, nothing closes the library and swPlugin stays
    // valid.
    void* const library = dlopen(path->c_str(), RTLD_LAZY | RTLD_GLOBAL);
    if (!library) {
        Log("SWP: Unable to load plugin %s (%s).\n", path->c_str(), dlerror());
        return false;
    }
    const auto entry = reinterpret_cast<SWPluginEntry>(dlsym(library, kSWPluginEntry));
    if (!entry) {
        Log("SWP: %s not found in plugin %s.\n", kSWPluginEntry, path->c_str());
        dlclose(library);
        return false;
    }
    const SWPluginSettings settings = GetSettings();
    swPlugin = entry(&settings);
    if (!swPlugin) {
        Log("SWP: Failed to init plugin %s.\n", path->c_str());
        dlclose(library);
        return false;
    }
    return true;
}

bool SVGA3DSWPlugin_Load() {
    // The static keeps the first result, a failure too, and threads that come meanwhile wait for
    // it.
    static const bool isLoaded = SVGA3DSWPlugin_LoadLibrary();
    return isLoaded;
}

bool SVGA3DSWPlugin_StartRendering3d() {
    isRendering = svga2_start();
    if (!isRendering) {
        Log_Level(LOG_LEVEL_WARNING, "VMIOPSVGA3D: %s Failed to start 3d rendering device.\n",
                  __func__);
    }
    return isRendering;
}

void SVGA3DSWPlugin_StopRendering3d() {
    // Does nothing after a failed start or at a second stop.
    if (isRendering) {
        svga2_stop();
        isRendering = false;
    }
}
