// The objects of DX contexts: define commands write entries of the context's tables, and destroy
// commands free them. Commands without a context's id act on the context that their buffer names.
#include <algorithm>
#include <array>
#include <cstring>
#include <optional>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/dx/svgaDX.h"

namespace {

using Words = std::span<const uint32_t>;

// The bytes are those of the caller's object, not a copy, so the span must not outlive it.
template <typename Entry>
std::span<const uint8_t> AsBytes(const Entry& entry) {
    return {reinterpret_cast<const uint8_t*>(&entry), sizeof entry};
}

// Writes an entry that is free.
template <typename Entry>
SVGACmdStatus Define(SVGACOTableType type, uint32_t id, const Entry& entry) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    // The entry is checked while it is still a local copy, so a bad one never reaches the guest's
    // table.
    if (context == nullptr || !SVGADXObject_Check(type, id, AsBytes(entry))) {
        return SVGACmdStatus::Refused;
    }
    const SVGAMobMapping place = SVGADX_GetCOTableEntry(*context, type, id, SVGA_MOB_READ_WRITE);
    // An entry in use is not overwritten: the guest has to destroy the object before it can define
    // the id again.
    if (!place || SVGADX_IsEntryDefined(type, place.Bytes())) {
        return SVGACmdStatus::Refused;
    }
    memcpy(place.Data(), &entry, sizeof entry);
    return SVGACmdStatus::Done;
}

struct ObjectId {
    uint32_t id;
};
template <SVGACOTableType type>
SVGACmdStatus Destroy(const ObjectId& c) {
    const SVGADXContext* const context = SVGADX_GetCurrentContext();
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    // The record goes first, whatever the guest's entry says. So it is dropped even when the entry
    // is already free or can't be reached, in which case the command is refused all the same.
    SVGADXObject_Destroy(type, context->cid, c.id);
    const SVGAMobMapping place = SVGADX_GetCOTableEntry(*context, type, c.id, SVGA_MOB_READ_WRITE);
    if (!place || !SVGADX_IsEntryDefined(type, place.Bytes())) {
        return SVGACmdStatus::Refused;
    }
    // Puts the entry back into the state that Define looks for, so the id can be used again.
    SVGADX_InitCOTableEntry(type, place.Bytes());
    return SVGACmdStatus::Done;
}

// ---- Views -------------------------------------------------------------------------------------

template <size_t words>
struct View {
    uint32_t id;
    uint32_t sid;
    uint32_t format;
    uint32_t dimension;
    // As many words as the command has, which depends on the type of view: 4 for shader resource
    // and depth views, 3 for render target views.
    std::array<uint32_t, words> desc;
};
// `kept` words of the description are stored.
template <SVGACOTableType type, size_t words, size_t kept>
SVGACmdStatus DefineView(const View<words>& c) {
    SVGADXViewEntry entry = {.sid = c.sid, .format = c.format, .dimension = c.dimension};
    // For a depth view kept is 3 and words is 4, so the fourth word of its command is dropped
    // here; the other views keep all they have.
    std::copy_n(c.desc.begin(), kept, entry.desc.begin());
    // A view needs a surface id, but whether such a surface exists isn't looked up here.
    return c.sid == kSVGA3dNoId ? SVGACmdStatus::Refused : Define(type, c.id, entry);
}

// ---- State objects -----------------------------------------------------------------------------

SVGACmdStatus DefineElementLayout(const ObjectId& c, Words more) {
    SVGADXElementLayoutEntry entry;
    entry.id = c.id;
    // The command has no count; it follows from the length of what comes after the id. The
    // division rounds down: if an element took 24 bytes, 60 bytes would make 2 elements and the
    // last 12 would be ignored.
    entry.numElements = static_cast<uint32_t>(more.size_bytes() / sizeof entry.elements[0]);
    // Must stay ahead of the copy, because the length of the command is all that decides the
    // count.
    if (entry.numElements > kSVGADXMaxElements) {
        return SVGACmdStatus::Refused;
    }
    memcpy(entry.elements.data(), more.data(), entry.numElements * sizeof entry.elements[0]);
    return Define(SVGA_COTABLE_ELEMENTLAYOUT, c.id, entry);
}

struct BlendState {
    uint32_t id;
    uint8_t alphaToCoverageEnable;
    uint8_t independentBlendEnable;
    // Fills the gap between the two flags and the targets, and isn't passed on to the entry.
    uint16_t reserved;
    std::array<SVGADXBlendTarget, 8> targets;
};
SVGACmdStatus DefineBlendState(const BlendState& c) {
    SVGADXBlendStateEntry entry;
    entry.alphaToCoverageEnable = c.alphaToCoverageEnable;
    entry.independentBlendEnable = c.independentBlendEnable;
    entry.targets = c.targets;
    return Define(SVGA_COTABLE_BLENDSTATE, c.id, entry);
}

struct DepthStencilState {
    uint32_t id;
    // The command has the entry's own layout after the id, so it is stored as it comes, without
    // the field by field copy that blend states need.
    SVGADXDepthStencilEntry entry;
};
SVGACmdStatus DefineDepthStencilState(const DepthStencilState& c) {
    return Define(SVGA_COTABLE_DEPTHSTENCIL, c.id, c.entry);
}

struct RasterizerState {
    uint32_t id;
    MKSRenderRasterizerState state;
};
SVGACmdStatus DefineRasterizerState(const RasterizerState& c) {
    return Define(SVGA_COTABLE_RASTERIZERSTATE, c.id, SVGADXRasterizerStateEntry{.state = c.state});
}

struct Sampler {
    uint32_t id;
    std::array<uint32_t, 10> entry;  // the beginning of a SVGADXSamplerEntry
};
SVGACmdStatus DefineSampler(const Sampler& c) {
    SVGADXSamplerEntry entry;
    // Fills only the first 40 bytes (10 words of 4); what the entry has beyond them stays as its
    // declaration left it.
    memcpy(static_cast<void*>(&entry), &c.entry, sizeof c.entry);
    return Define(SVGA_COTABLE_SAMPLER, c.id, entry);
}

struct StreamOutput {
    uint32_t id;
    uint32_t numDecls;
    std::array<SVGADXStreamOutputDecl, kSVGADXMaxStreamOutputDecls> decls;
    std::array<uint32_t, 4> strides;
    uint32_t rasterizedStream;  // not kept
};
// Guards the layout of the command: 8 bytes of id and count, 16 of strides and 4 of stream leave
// 1024 for the declarations. A change to their type or maximum number stops the build here.
static_assert(sizeof(StreamOutput) == 1052);
SVGACmdStatus DefineStreamOutput(const StreamOutput& c) {
    SVGADXStreamOutputEntry entry;
    entry.numDecls = c.numDecls;
    entry.decls = c.decls;
    entry.strides = c.strides;
    return Define(SVGA_COTABLE_STREAMOUTPUT, c.id, entry);
}

// ---- Shaders -----------------------------------------------------------------------------------

struct Shader {
    uint32_t id;
    uint32_t type;  // SVGA3dShaderType
    uint32_t sizeInBytes;
};
SVGACmdStatus DefineShader(const Shader& c) {
    // A shader begins with only a type and a size. Its memory and offset come later, from Bind or
    // MoveShaders.
    return Define(SVGA_COTABLE_DXSHADER, c.id,
                  SVGADXShaderEntry{.type = c.type, .sizeInBytes = c.sizeInBytes});
}

// Drivers bind their shaders anew whenever the memory may have moved. A record whose bytes are in
// the new place, too, stays; bindings find the bytes of another one when they need them.
void DropIfChanged(uint32_t cid, uint32_t id, const SVGADXShaderEntry& entry) {
    // Without a record nothing has been kept of the old bytes, so there is nothing to compare.
    const SVGADXObject* const shader = SVGADXObject_Lookup(SVGA_COTABLE_DXSHADER, cid, id);
    if (shader == nullptr) {
        return;
    }
    const std::span<const uint8_t> bytes = {
        reinterpret_cast<const uint8_t*>(shader->bytecode.data()),
        shader->bytecode.size() * sizeof shader->bytecode[0]};
    // Callers must have put the new place into the entry already, since this is where the bytes
    // are looked for.
    const SVGAMobMapping place =
        SVGAMob_MapRange(entry.mobid, SVGA_MOB_READ, entry.offsetInBytes, entry.sizeInBytes);
    // The comparison covers the length too, so a prefix that matches isn't enough. Memory that
    // can't be mapped counts as changed.
    if (!place || !std::ranges::equal(place.Bytes(), bytes)) {
        SVGADXObject_Remove(SVGA_COTABLE_DXSHADER, cid, id);
    }
}

struct BindShader {
    uint32_t cid;
    uint32_t id;
    uint32_t mobid;
    uint32_t offsetInBytes;
};
SVGACmdStatus Bind(const BindShader& c) {
    // Looks up the context that the command names, which need not be the current one.
    const SVGADXContext* const context = SVGADX_GetContext(c.cid);
    if (context == nullptr) {
        return SVGACmdStatus::Refused;
    }
    std::optional entry =
        SVGADX_ReadEntry<SVGADXShaderEntry>(*context, SVGA_COTABLE_DXSHADER, c.id);
    // A type of 0 marks an entry without a shader. The new memory must hold all of the code: 256
    // bytes at offset 4096 need an object of at least 4352 bytes.
    if (!entry || entry->type == 0 ||
        !SVGAMob_CoversRange(c.mobid, c.offsetInBytes, entry->sizeInBytes)) {
        return SVGACmdStatus::Refused;
    }
    entry->mobid = c.mobid;
    entry->offsetInBytes = c.offsetInBytes;
    // Runs on the local copy, which has the new place by now; the guest's table gets it just
    // after, and that write decides the status.
    DropIfChanged(c.cid, c.id, *entry);
    return SVGACmd_DoneIf(
        SVGADX_WriteEntry(*context, SVGA_COTABLE_DXSHADER, c.id, AsBytes(*entry)));
}

// Gives shaders of a context other memory: those for which isMeant(entry).
template <typename Predicate>
SVGACmdStatus MoveShaders(uint32_t cid, uint32_t mobid, Predicate isMeant) {
    const std::optional table = SVGADXContext_GetTableMob(cid, SVGA_COTABLE_DXSHADER);
    // Asks only that the object exists with room for one word. Whether each shader's bytes are
    // there shows in DropIfChanged, one entry at a time.
    if (!table || !SVGAMob_CoversRange(mobid, 0, sizeof(uint32_t))) {
        return SVGACmdStatus::Refused;
    }
    const SVGAMobMapping mapping = SVGAMob_Map(*table, SVGA_MOB_READ_WRITE);
    if (!mapping) {
        return SVGACmdStatus::Refused;
    }
    // Walks the whole table, as nothing tells which ids are in use. The division rounds down, so a
    // part of an entry at the end is not touched.
    for (uint32_t id = 0; id < mapping.Size() / sizeof(SVGADXShaderEntry); id++) {
        uint8_t* const place = mapping.Data() + id * sizeof(SVGADXShaderEntry);
        SVGADXShaderEntry entry;
        // Works on a copy and writes back only entries that are meant, so free ones and those of
        // other memory keep their bytes.
        memcpy(static_cast<void*>(&entry), place, sizeof entry);
        if (entry.type != 0 && isMeant(entry)) {
            // Only the object changes; the offset stays. A shader at offset 512 of the old memory
            // is expected at offset 512 of the new.
            entry.mobid = mobid;
            memcpy(place, &entry, sizeof entry);
            DropIfChanged(cid, id, entry);
        }
    }
    return SVGACmdStatus::Done;
}

struct BindAllShaders {
    uint32_t cid;
    uint32_t mobid;
};
SVGACmdStatus BindAll(const BindAllShaders& c) {
    return MoveShaders(c.cid, c.mobid, [](const SVGADXShaderEntry&) { return true; });
}

struct CondBindAllShaders {
    uint32_t cid;
    uint32_t oldMobid;
    uint32_t mobid;
};
SVGACmdStatus CondBindAll(const CondBindAllShaders& c) {
    // Sees the entry before MoveShaders changes it, so this compares the memory the shader has had
    // so far.
    return MoveShaders(c.cid, c.mobid,
                       [&](const SVGADXShaderEntry& entry) { return entry.mobid == c.oldMobid; });
}

constexpr SVGACmdNeeds kDX = SVGACmdNeeds::DXContext;
// Element layouts have the one row that isn't exact, because their command ends in a list of
// varying length.
constexpr SVGACmdRow kRows[] = {
    SVGACmd_ExactRow<DefineView<SVGA_COTABLE_SRVIEW, 4, 4>>(SVGA_CMD_DX_DEFINE_SRVIEW, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_SRVIEW>>(SVGA_CMD_DX_DESTROY_SRVIEW, kDX),
    SVGACmd_ExactRow<DefineView<SVGA_COTABLE_RTVIEW, 3, 3>>(SVGA_CMD_DX_DEFINE_RTVIEW, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_RTVIEW>>(SVGA_CMD_DX_DESTROY_RTVIEW, kDX),
    SVGACmd_ExactRow<DefineView<SVGA_COTABLE_DSVIEW, 4, 3>>(SVGA_CMD_DX_DEFINE_DSVIEW, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_DSVIEW>>(SVGA_CMD_DX_DESTROY_DSVIEW, kDX),
    SVGACmd_Row<DefineElementLayout>(SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_ELEMENTLAYOUT>>(SVGA_CMD_DX_DESTROY_ELEMENT_LAYOUT, kDX),
    SVGACmd_ExactRow<DefineBlendState>(SVGA_CMD_DX_DEFINE_BLEND_STATE, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_BLENDSTATE>>(SVGA_CMD_DX_DESTROY_BLEND_STATE, kDX),
    SVGACmd_ExactRow<DefineDepthStencilState>(SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_DEPTHSTENCIL>>(SVGA_CMD_DX_DESTROY_DEPTH_STENCIL_STATE,
                                                         kDX),
    SVGACmd_ExactRow<DefineRasterizerState>(SVGA_CMD_DX_DEFINE_RASTERIZER_STATE, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_RASTERIZERSTATE>>(SVGA_CMD_DX_DESTROY_RASTERIZER_STATE,
                                                            kDX),
    SVGACmd_ExactRow<DefineSampler>(SVGA_CMD_DX_DEFINE_SAMPLER, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_SAMPLER>>(SVGA_CMD_DX_DESTROY_SAMPLER, kDX),
    SVGACmd_ExactRow<DefineShader>(SVGA_CMD_DX_DEFINE_SHADER, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_DXSHADER>>(SVGA_CMD_DX_DESTROY_SHADER, kDX),
    SVGACmd_ExactRow<Bind>(SVGA_CMD_DX_BIND_SHADER, kDX),
    SVGACmd_ExactRow<DefineStreamOutput>(SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, kDX),
    SVGACmd_ExactRow<Destroy<SVGA_COTABLE_STREAMOUTPUT>>(SVGA_CMD_DX_DESTROY_STREAM_OUTPUT, kDX),
    SVGACmd_ExactRow<BindAll>(SVGA_CMD_DX_BIND_ALL_SHADERS, kDX),
    SVGACmd_ExactRow<CondBindAll>(SVGA_CMD_DX_COND_BIND_ALL_SHADERS, kDX),
};
const SVGACmdRows rows(kRows);

}  // namespace
