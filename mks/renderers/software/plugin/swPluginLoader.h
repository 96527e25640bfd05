// Finds and loads the rasterizer of the software 3D renderer.
//
// It is no part of this system: without it the renderer doesn't start. It is looked for once in the
// life of the process, at the renderer's first start, and stays loaded.
#pragma once

#include "mks/renderers/software/plugin/swPluginTables.h"

// Null until the rasterizer is loaded.
extern const SWPluginTable* swPlugin;

// False if there is none, or none that works. The reason is logged the first time.
[[nodiscard]] bool SVGA3DSWPlugin_Load();
// The same, each time anew.
[[nodiscard]] bool SVGA3DSWPlugin_LoadLibrary();

// The device that draws with it (svga2.h).
[[nodiscard]] bool SVGA3DSWPlugin_StartRendering3d();
void SVGA3DSWPlugin_StopRendering3d();
