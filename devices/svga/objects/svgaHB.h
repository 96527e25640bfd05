// Host-backed objects: what the device keeps for a guest without guest-backed objects.
//
// Such a guest defines surfaces, contexts and shaders by commands alone and gives no memory for
// them. The device then makes the tables of surfaces and of memory objects itself, and gives each
// surface a memory object of SVGA_MOB_HOST, whose base is an address in this process. So the rest
// of the 3D has one form of surfaces. Contexts and shaders need no memory: their records stay until
// the guest destroys them.
//
// Everything that a guest can ask for too often is refused: memory, ids and shaders.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>
#include <span>

struct SVGA3dContext;
struct SVGA3dShader;
struct SVGASurface;
struct SVGASurfaceEntry;

// Nothing more is to be called unless the machine has 3D and no guest-backed objects.
void SVGAHB_Init(bool has3D, bool isGuestBacked);
void SVGAHB_Exit();

// ---- Memory objects ----------------------------------------------------------------------------

enum class SVGAHBMemory { None, Zeroed };
// kSVGA3dNoId when there is no id or no memory left.
uint32_t SVGAHB_AllocMob(uint32_t size, SVGAHBMemory memory);
void SVGAHB_FreeMob(uint32_t mobid);

// ---- Surfaces ----------------------------------------------------------------------------------

// The description has been checked. A surface of that id is replaced: the new one is bound wherever
// the old one was, as far as it may be. Null when there is no memory; the old one is gone, too.
SVGASurface* SVGAHB_DefineSurface(uint32_t sid, const SVGASurfaceEntry& desc);
void SVGAHB_DestroySurface(uint32_t sid);
// Give a surface without memory some, and take it away. False when there is none left.
[[nodiscard]] bool SVGAHB_ActivateSurface(SVGASurface* surface);
void SVGAHB_DeactivateSurface(SVGASurface* surface);
// The surface's images, one behind the other; null for an inactive surface.
uint8_t* SVGAHB_SurfaceMemory(const SVGASurface& surface);

// The guest overwrites a whole buffer that the renderer may still read. The buffer keeps its memory
// and gets another memory object; its renderer's surface is parked under the old one. False when it
// can't be parked.
[[nodiscard]] bool SVGAHB_RenameSurfaceMob(SVGASurface* surface);
// The parked surface is gone, so its memory object may go, too. False if it isn't one of these.
bool SVGAHB_ReleaseParkedMob(uint32_t sid, uint32_t mobid);

// ---- Contexts ----------------------------------------------------------------------------------

inline constexpr uint32_t kSVGAHBMaxCid = 255;
SVGA3dContext* SVGAHB_DefineContext(uint32_t cid);  // there is none of that id
void SVGAHB_DestroyContext(uint32_t cid);           // and its shaders

// ---- Shaders -----------------------------------------------------------------------------------

// A shader has an id and a type within its context. All shaders share one table, where its slot is
// the key by which SVGA3dShader_Lookup knows it.
inline constexpr uint32_t kSVGAHBMaxShaderId = 4999;
inline constexpr uint32_t kSVGAHBMaxShadersOfType = 20000;
inline constexpr uint32_t kSVGAHBNoSlot = 0xFFFFFFFF;

// The size has been checked. Replaces a shader of the same name. Null when the table is full.
SVGA3dShader* SVGAHB_DefineShader(uint32_t shaderId, uint32_t type, uint32_t cid,
                                  std::span<const uint32_t> bytecode);
void SVGAHB_DestroyShader(SVGA3dShader* shader);
uint32_t SVGAHB_LookupShaderSlot(uint32_t shaderId, uint32_t type, uint32_t cid);
struct SVGAHBShaderName {
    uint32_t shaderId;
    uint32_t type;
    uint32_t cid;
};
SVGAHBShaderName SVGAHB_GetShaderName(uint32_t slot);
