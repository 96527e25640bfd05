// The programs that legacy contexts draw with.
//
// A context's keys (stateFFPKeys.h) say which vertex, geometry and pixel program its state needs.
// Programs are kept in three caches, under their keys. `shim3D` has the entries for the keys of one
// context, the current one.
#pragma once

#include <cstdint>

#include "lib/svga/svga3dState.h"
#include "mks/renderers/shim/shimInt.h"

void Shim3DPrograms_Start();
void Shim3DPrograms_Stop();

// Makes the context the current one.
Shim3DContext& Shim3DPrograms_SetContext(uint32_t cid);
// The current context's keys have changed.
void Shim3DPrograms_KeysChanged(Shim3DContext* context);

// Forgets the programs that need this state to be computed anew, and those that are gone.
void Shim3DPrograms_Invalidate(Shim3DContext* context, uint32_t legacyGroups);
// Binds all three programs, and has their constants. False if one can't be built.
[[nodiscard]] bool Shim3DPrograms_Validate(Shim3DContext* context,
                                           const SVGALegacyContextState& state);

// The vertex program's register for an element of a vertex, SHIM3D_NO_REGISTER if it doesn't read
// it.
uint32_t Shim3DPrograms_FindInput(uint32_t usage, uint32_t usageIndex);

void Shim3DPrograms_RemoveContext(uint32_t cid);
// The guest has destroyed a shader of that context. The stage is vertex or pixel.
void Shim3DPrograms_RemoveShader(uint32_t cid, uint32_t guestShader, VMGIProgramKind stage);
