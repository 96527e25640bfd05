// Commands that define the shaders of legacy contexts. Their code comes with the command, or is in
// guest memory.
#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaHB.h"

namespace {

// ---- Code in the command -----------------------------------------------------------------------

constexpr uint64_t kMaxTotalBytes = 8u << 20;

// All three values together name a shader: the lookup takes its number, its type and its context.
struct Shader {
    uint32_t cid;
    uint32_t shader;
    uint32_t type;
};

// Tells whether the three values are usable, not whether such a shader exists. Define needs no
// more than that, and Destroy looks the shader up afterwards.
bool IsShader(const Shader& c) {
    return SVGA3dContext_Lookup(c.cid) != nullptr && c.shader <= kSVGAHBMaxShaderId &&
           (c.type == SVGA3D_SHADERTYPE_VS || c.type == SVGA3D_SHADERTYPE_PS);
}

// Defining comes last in the chain, so nothing is made unless the limits hold. The new size counts
// towards the total: with 8388600 bytes in use, 16 more would pass the limit of 8388608 and are
// refused.
SVGACmdStatus Define(const Shader& c, std::span<const uint32_t> bytecode) {
    const auto size = static_cast<uint32_t>(bytecode.size_bytes());
    return SVGACmd_DoneIf(IsShader(c) && SVGA3dShader_CheckSize(c.type, size) &&
                          SVGA3dShader_Count(c.type) < kSVGAHBMaxShadersOfType &&
                          SVGA3dShader_GetTotalBytes() + size <= kMaxTotalBytes &&
                          SVGAHB_DefineShader(c.shader, c.type, c.cid, bytecode) != nullptr);
}

SVGACmdStatus Destroy(const Shader& c) {
    SVGA3dShader* const shader =
        IsShader(c) ? SVGA3dShader_Lookup(SVGAHB_LookupShaderSlot(c.shader, c.type, c.cid))
                    : nullptr;
    if (shader == nullptr) {
        return SVGACmdStatus::Refused;
    }
    SVGAHB_DestroyShader(shader);
    return SVGACmdStatus::Done;
}

// ---- Code in guest memory ----------------------------------------------------------------------

// The copy of the shader goes, and contexts find it anew when they draw.
void Forget(uint32_t id, SVGA3dUnbind unbind) {
    // Without a copy there is nothing to do, and that isn't an error.
    if (SVGA3dShader* const shader = SVGA3dShader_Lookup(id)) {
        SVGA3dShader_Destroy(shader, unbind);
    }
}

// Type 0 marks a free entry, so a free entry and one that can't be read look the same to the
// callers.
std::optional<SVGAShaderEntry> FindEntry(uint32_t id) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAShaderEntry>(id);
    return entry && entry->type != 0 ? entry : std::nullopt;
}

struct DefineShader {
    uint32_t id;
    uint32_t type;
    uint32_t sizeInBytes;
};
// Only fills in the table's entry, with no memory object yet; BindGB adds that. The entry must be
// free, so a shader has to be destroyed before its id can be defined anew.
SVGACmdStatus DefineGB(const DefineShader& c) {
    const std::optional entry = SVGAOTable_GetEntry<SVGAShaderEntry>(c.id);
    return SVGACmd_DoneIf(
        SVGA3dShader_CheckSize(c.type, c.sizeInBytes) && entry && entry->type == 0 &&
        SVGAOTable_SetEntry(c.id, SVGAShaderEntry{c.type, c.sizeInBytes, 0, kSVGA3dNoId}));
}

struct DestroyShader {
    uint32_t id;
};
SVGACmdStatus DestroyGB(const DestroyShader& c) {
    // Before the entry is looked at, so the copy goes even if the entry is already free and the
    // command is refused.
    Forget(c.id, SVGA3dUnbind::Yes);
    return SVGACmd_DoneIf(FindEntry(c.id) && SVGAOTable_InitEntry(SVGA_OTABLE_SHADER, c.id));
}

struct BindShader {
    uint32_t id;
    uint32_t mobid;
    uint32_t offsetInBytes;
};
SVGACmdStatus BindGB(const BindShader& c) {
    std::optional entry = FindEntry(c.id);
    // The whole code must lie in the memory object: 512 bytes at offset 4096 need the bytes up to
    // 4607.
    if (!entry || !SVGAMob_CoversRange(c.mobid, c.offsetInBytes, entry->sizeInBytes)) {
        return SVGACmdStatus::Refused;
    }
    // The copy may come from the old memory. It goes only once the new range has been accepted, so
    // a refused command keeps it.
    Forget(c.id, SVGA3dUnbind::No);
    entry->mobid = c.mobid;
    // Without a memory object the offset is 0 again, as DefineGB leaves it.
    entry->offsetInBytes = c.mobid != kSVGA3dNoId ? c.offsetInBytes : 0;
    return SVGACmd_DoneIf(SVGAOTable_SetEntry(c.id, *entry));
}

using enum SVGACmdNeeds;
constexpr SVGACmdRow kRows[] = {
    SVGACmd_Row<Define>(SVGA_CMD_DEFINE_SHADER, HostBacked3D),
    SVGACmd_Row<Destroy>(SVGA_CMD_DESTROY_SHADER, HostBacked3D),
    SVGACmd_ExactRow<DefineGB>(SVGA_CMD_DEFINE_GB_SHADER, GuestBacked3D),
    SVGACmd_ExactRow<DestroyGB>(SVGA_CMD_DESTROY_GB_SHADER, GuestBacked3D),
    SVGACmd_ExactRow<BindGB>(SVGA_CMD_BIND_GB_SHADER, GuestBacked3D),
};
const SVGACmdRows rows(kRows);

}  // namespace
