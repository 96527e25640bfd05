// Guest memory regions (GMRs): lists of pages that the guest's driver has gathered, 64 at most,
// each of which the adapter's commands address as one piece of memory. The region
// kSVGAGMRFrameBuffer is the frame buffer.
//
// With the user lock held.
#pragma once

#include <cstdint>
#include <span>

#include "devices/svga/svgaShared.h"
#include "qev/checkpoint/checkpoint.h"

inline constexpr uint32_t kSVGAGMRs = 64;

void SVGAGMR_Init();
void SVGAGMR_PowerOff();

// ---- Definition --------------------------------------------------------------------------------

// From the chain of descriptors that begins in that page. A chain that is wrong leaves the region
// undefined.
void SVGAGMR_DefineFromDescriptor(uint32_t id, uint32_t firstPage);

// With room for `numPages`, which SVGAGMR_Remap then fills; 0 releases the region. False, with
// nothing changed, when the guest has too many pages.
[[nodiscard]] bool SVGAGMR_Define(uint32_t id, uint32_t numPages);
void SVGAGMR_ReleaseAll();

enum SVGAGMRRemapFlags : uint32_t {
    SVGA_REMAP_VIA_GMR = 0x1,     // the page numbers are in the memory that `source` names
    SVGA_REMAP_PPN64 = 0x2,       // page numbers have 64 bits, else 32
    SVGA_REMAP_SINGLE_PPN = 0x4,  // one for all pages; not with VIA_GMR
};
// `inlinePages` holds the page numbers if `source` doesn't; too few of them are refused.
[[nodiscard]] bool SVGAGMR_Remap(uint32_t id, uint32_t flags, uint32_t firstPage, uint32_t numPages,
                                 SVGAGuestPtr source, std::span<const uint32_t> inlinePages);

// ---- Access ------------------------------------------------------------------------------------

enum SVGAGMRAccess : uint32_t { SVGA_GMR_READ = 0x1, SVGA_GMR_WRITE = 0x2 };

// The host's address of the range, or null when it isn't all there. One mapping at a time: each is
// unmapped before the next. The guest may change what is read meanwhile.
[[nodiscard]] uint8_t* SVGAGMR_Map(SVGAGuestPtr ptr, uint32_t length, uint32_t access);
void SVGAGMR_Unmap();
bool SVGAGMR_InBounds(SVGAGuestPtr ptr, uint32_t length);

// ---- Checkpoints -------------------------------------------------------------------------------

// No region is mapped from a stun, or the beginning of a restore, to Unblock.
void SVGAGMR_BlockForStun();
void SVGAGMR_Unblock();
CheckpointResult SVGAGMR_Checkpoint(CheckpointState* state);
