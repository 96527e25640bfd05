// A rasterizer for tests: it writes down what it is told, and keeps resources in memory.
//
// Triangles of a draw are filled with white, from positions at the beginning of the vertices in
// buffer 0. Programs are texts. Registers appear as in "T0.xy = 7 C3.xyzw T1.xxxx", where 7 is the
// opcode.
#pragma once

#include <string>
#include <vector>

#include "mks/renderers/software/plugin/swPluginTables.h"

extern const SWPluginTable memoryRasterizer;

// Since the last call.
std::vector<std::string> TakeRasterizerCalls();
// What has been emitted to the program that was built last.
std::vector<std::string> TakeProgramText();
// Resources, surfaces, views and others that are alive.
int NumRasterizerObjects();
