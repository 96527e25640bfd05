// The enumerations of the 3D commands, and names for diagnostic texts.
//
// Each enumeration of svga3dNames.inc is a type with a function for its names: of SVGA3dFace, say,
// SVGA3dFace_Name. A value that isn't in it has a name, too.
#pragma once

#include <cstdint>
#include <string>

// clang-format off
#define ENUM(type, integer) enum type : integer {
#define VALUE(value, name) name = value,
#define NAMED_VALUE(value, enumerator, name) enumerator = value,
#define END(otherwise) };
#include "lib/svga/svga3dNames.inc"
#undef ENUM
#undef VALUE
#undef NAMED_VALUE
#undef END

#define ENUM(type, integer) const char* type##_Name(integer value);
#define VALUE(value, name)
#define NAMED_VALUE(value, enumerator, name)
#define END(otherwise)
#include "lib/svga/svga3dNames.inc"
#undef ENUM
#undef VALUE
#undef NAMED_VALUE
#undef END
// clang-format on

uint32_t SVGA3dQuery_ResultSize(uint32_t type);  // in bytes

// The names of the bits that are set, as "DEPTH|STENCIL"; "NONE" if there are none.
std::string SVGA3dSurfaceFlags_Names(uint64_t flags);  // SVGA3dSurfaceFlags
std::string SVGA3dClearFlags_Names(uint32_t flags);
std::string SVGA3dHonorAlpha_Names(uint32_t flags);
std::string SVGA3dSourceAlpha_Names(uint32_t flags);
std::string SVGA3dMirrorFlags_Names(uint32_t flags);
std::string SVGA3dVertexBlend_Names(uint32_t flags);
std::string SVGA3dWrapCoord_Names(uint32_t flags);
std::string SVGA3dClipPlanes_Names(uint32_t flags);
std::string SVGA3dTexTransform_Names(uint32_t flags);
