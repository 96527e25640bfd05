// For tests of DX: a driver that draws scenes (mks/renderers/testing/dxScene.h) with commands, from
// guest memory.
//
//     class Scene : public svga3dDriver::DXDriver<svga3dGuest::Guest> {};
//
//     DXContext context = Begin(0, scene, 128, 128);
//     for (const DXSceneDraw& draw : scene.draws) Draw(&context, draw);
//     const std::vector<uint32_t> pixels = Finish(context);
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <cstring>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/dx/svgaDXEntries.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "mks/renderers/testing/dxScene.h"

namespace svga3dDriver {

// Copies the value's raw bytes, so floats arrive in the words as their bit patterns. Value has to
// be a flat record: given a std::vector, it would copy the vector's own pointers and not the
// elements.
template <typename Value>
void Append(std::vector<uint32_t>* words, const Value& value) {
    static_assert(sizeof value % sizeof(uint32_t) == 0);
    const size_t end = words->size();
    // The old size is kept as an index, not as a pointer, since resize may move the storage.
    words->resize(end + sizeof value / sizeof(uint32_t));
    memcpy(&(*words)[end], &value, sizeof value);
}

// A context of its own with a target.
struct DXContext {
    uint32_t cid;
    uint32_t width;
    uint32_t height;
    Surface target;
    // A draw without texels leaves this as it was, so it can be from an earlier draw.
    Surface texture;                                // of the last draw
    // The next free id of each type, counted from 0 for this context. Ids are not given back, so
    // each draw's objects stay defined beside the earlier ones. Begin numbers its two views itself
    // and doesn't count them here.
    std::array<uint32_t, kSVGACOTables> used = {};  // ids of each type

    uint32_t NewId(SVGACOTableType type) { return used[type]++; }
};

// A test calls Begin once for a context, then Draw for each draw, then Finish. The DXContext
// carries the ids and the target between these calls, so Draw needs the same object each time, not
// a copy.
template <typename Guest>
class DXDriver : public Driver<Guest> {
  protected:
    using Base = Driver<Guest>;
    using Base::DefineBuffer, Base::DefineDXContext, Base::DefineMob, Base::DefineSurface;
    using Base::ErrorOffset, Base::Flush, Base::Put, Base::Write;
    using typename Base::Words;

    // The target is cleared.
    DXContext Begin(uint32_t cid, const DXScene& scene, uint32_t width, uint32_t height,
                    uint64_t targetFlags = 0) {
        DefineDXContext(cid);
        DXContext context = {
            .cid = cid, .width = width, .height = height, .target = {}, .texture = {}};
        context.target = DefineSurface({.format = kDXSceneTargetFormat,
                                        .extent = {width, height, 1},
                                        .flags = SVGA3D_SURFACE_BIND_RENDER_TARGET | targetFlags});
        const Surface depth = DefineSurface({.format = kDXSceneDepthFormat,
                                             .extent = {width, height, 1},
                                             .flags = SVGA3D_SURFACE_BIND_DEPTH_STENCIL});
        // The last three words choose mip level 0 and a single slice, starting at slice 0.
        Put(SVGA_CMD_DX_DEFINE_RTVIEW,
            {0, context.target.sid, kDXSceneTargetFormat, SVGADX_TEXTURE2D, 0, 0, 1});
        Put(SVGA_CMD_DX_DEFINE_DSVIEW,
            {0, depth.sid, kDXSceneDepthFormat, SVGADX_TEXTURE2D, 0, 0, 1, 0});
        // The depth view comes first, then the target's view. Both ids are 0 but count in separate
        // tables.
        Put(SVGA_CMD_DX_SET_RENDER_TARGETS, {0, 0});
        // The viewport records follow one leading word in this command, as the scissor rectangles
        // do in BindStates.
        Words viewport = {0};
        Append(&viewport,
               SVGADXViewport{0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1});
        Put(SVGA_CMD_DX_SET_VIEWPORTS, viewport);
        Put(SVGA_CMD_DX_SET_TOPOLOGY, {SVGA3D_PRIMITIVE_TRIANGLELIST});
        Words color = {0};
        Append(&color, scene.clearColor);
        Put(SVGA_CMD_DX_CLEAR_RTVIEW, color);
        constexpr uint16_t kDepthAndStencil = 6;
        // The flags fill the low 16 bits of the first word and the stencil value the high ones: a
        // clearStencil of 5 gives 0x50006. The depth goes as float bits, so 1.0 is sent as
        // 0x3F800000, where a plain conversion would send 1.
        Put(SVGA_CMD_DX_CLEAR_DSVIEW, {kDepthAndStencil | uint32_t{scene.clearStencil} << 16, 0,
                                       std::bit_cast<uint32_t>(scene.clearDepth)});
        // Checked here so that a mistake in the setup isn't blamed on the first draw. EXPECT and
        // not ASSERT, which can't be used in a function that returns a value.
        EXPECT_EQ(Flush(cid), SVGA_CB_COMPLETED) << ErrorOffset();
        return context;
    }

    // Defines all that the draw needs, binds it and draws.
    void Draw(DXContext* context, const DXSceneDraw& draw) {
        Bind(context, draw);
        const auto numIndexes = static_cast<uint32_t>(draw.indexes.size());
        // BindMesh makes the same test to fill vertex buffer slot 1, so the two have to agree.
        if (draw.instances.empty()) {
            Put(SVGA_CMD_DX_DRAW_INDEXED, {numIndexes, 0, 0});
        } else {
            Put(SVGA_CMD_DX_DRAW_INDEXED_INSTANCED, {numIndexes, draw.NumInstances(), 0, 0, 0});
        }
        EXPECT_EQ(Flush(context->cid), SVGA_CB_COMPLETED) << ErrorOffset();
    }

    // The pixels as the guest finds them in its memory.
    std::vector<uint32_t> Finish(const DXContext& context) {
        // The readback brings the drawn pixels into the target's guest memory, so it has to
        // complete before the Read below.
        Put(SVGA_CMD_READBACK_GB_SURFACE, {context.target.sid});
        EXPECT_EQ(Flush(), SVGA_CB_COMPLETED);
        // Reads one 32-bit word a pixel, with no gap between rows. The size_t keeps the product
        // from wrapping at 32 bits.
        return this->template Read<uint32_t>(context.target.mob.address,
                                             size_t{context.width} * context.height);
    }

    // Everything but the last command, for a test's own.
    void Bind(DXContext* context, const DXSceneDraw& draw) {
        // None of the three steps draws. A test that adds its own draw command flushes with the
        // context's cid afterwards, as Draw does.
        BindShaders(context, draw);
        BindMesh(context, draw);
        BindStates(context, draw);
    }

    void DefineSampler(uint32_t id, const MKSRenderSamplerState& s) {
        Words words = {id};
        Append(&words, SVGADXSamplerEntry{.filter = s.filter,
                                          .addressU = s.addressU,
                                          .addressV = s.addressV,
                                          .addressW = s.addressW,
                                          .mipLODBias = s.mipLODBias,
                                          .maxAnisotropy = s.maxAnisotropy,
                                          .comparisonFunc = s.comparisonFunc,
                                          .borderColor = s.borderColor,
                                          .minLOD = s.minLOD,
                                          .maxLOD = s.maxLOD});
        // The id and the first ten words of the entry make 11.
        words.resize(11);  // the rest is reserved
        Put(SVGA_CMD_DX_DEFINE_SAMPLER, words);
    }

  private:
    void BindShaders(DXContext* context, const DXSceneDraw& draw) {
        for (uint32_t stage = 0; stage < draw.shaders.size(); stage++) {
            // Shader types count from 1: index 0 is the vertex shader, index 1 the pixel shader.
            const uint32_t type = stage + 1;
            const auto size = static_cast<uint32_t>(draw.shaders[stage].size() * sizeof(uint32_t));
            const Mob code = DefineMob(size);
            Write(code.address, draw.shaders[stage]);
            const uint32_t shader = context->NewId(SVGA_COTABLE_DXSHADER);
            // The order matters: the id has to be defined before code can be bound to it, and the
            // shader is made current last. Sizes are in bytes, so 5 words of code give 20.
            Put(SVGA_CMD_DX_DEFINE_SHADER, {shader, type, size});
            Put(SVGA_CMD_DX_BIND_SHADER, {context->cid, shader, code.id, 0});
            Put(SVGA_CMD_DX_SET_SHADER, {shader, type});

            const std::vector<uint32_t>& values = draw.constants[stage];
            // A stage without constants sends nothing, so a buffer from an earlier draw stays
            // bound in slot 0.
            if (!values.empty()) {
                const Surface constants = DefineBuffer(values, SVGA3D_SURFACE_BIND_CONSTANT_BUFFER);
                Put(SVGA_CMD_DX_SET_CONSTANT_BUFFER,
                    {0, type, constants.sid, 0,
                     static_cast<uint32_t>(values.size() * sizeof(uint32_t))});
            }
        }
        // Anything added below this return is skipped for draws without texels.
        if (draw.texels.empty()) {
            return;
        }
        const Surface texture =
            DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                           .extent = {kDXSceneTextureSize, kDXSceneTextureSize, 1},
                           .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
        Write(texture.mob.address, draw.texels);
        context->texture = texture;
        const uint32_t view = context->NewId(SVGA_COTABLE_SRVIEW);
        Put(SVGA_CMD_DX_DEFINE_SRVIEW,
            {view, texture.sid, SVGA3D_R8G8B8A8_UNORM, SVGADX_TEXTURE2D, 0, 0, 1, 1});
        // Texture and sampler go to slot 0 of the pixel shader alone.
        Put(SVGA_CMD_DX_SET_SHADER_RESOURCES, {0, SVGA3D_SHADERTYPE_PS, view});
        const uint32_t sampler = context->NewId(SVGA_COTABLE_SAMPLER);
        DefineSampler(sampler, draw.sampler);
        Put(SVGA_CMD_DX_SET_SAMPLERS, {0, SVGA3D_SHADERTYPE_PS, sampler});
    }

    void BindMesh(DXContext* context, const DXSceneDraw& draw) {
        Words layout = {context->NewId(SVGA_COTABLE_ELEMENTLAYOUT)};
        for (const MKSRenderInputElement& element : draw.elements) {
            // Elements are sent as they lie in memory, so MKSRenderInputElement has to keep the
            // layout that the command expects.
            Append(&layout, element);
        }
        Put(SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, layout);
        Put(SVGA_CMD_DX_SET_ELEMENT_LAYOUT, {layout[0]});
        // Each draw gets new buffers, so the data of earlier draws is never overwritten.
        const Surface vertices = DefineBuffer(draw.vertices, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
        Put(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {0, vertices.sid, draw.vertexStride, 0});
        if (!draw.instances.empty()) {
            const Surface instances =
                DefineBuffer(draw.instances, SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
            Put(SVGA_CMD_DX_SET_VERTEX_BUFFERS, {1, instances.sid, draw.instanceStride, 0});
        }
        const Surface indexes = DefineBuffer(draw.indexes, SVGA3D_SURFACE_BIND_INDEX_BUFFER);
        // The format fixes the indexes at 32 bits each.
        Put(SVGA_CMD_DX_SET_INDEX_BUFFER, {indexes.sid, SVGA3D_R32_UINT, 0});
    }

    void BindStates(DXContext* context, const DXSceneDraw& draw) {
        // The 0 after the id leaves alpha to coverage and independent blending off.
        Words blend = {context->NewId(SVGA_COTABLE_BLENDSTATE), 0};
        for (const MKSRenderBlendTarget& target : draw.blend.targets) {
            Append(&blend, SVGADXBlendTarget{target, 0});
        }
        Put(SVGA_CMD_DX_DEFINE_BLEND_STATE, blend);
        Words setBlend = {blend[0]};
        Append(&setBlend, draw.blendFactor);
        // The sample mask, with all bits set: a cleared bit would keep its sample from being
        // written.
        setBlend.push_back(UINT32_MAX);
        Put(SVGA_CMD_DX_SET_BLEND_STATE, setBlend);

        Words depthStencil = {context->NewId(SVGA_COTABLE_DEPTHSTENCIL)};
        Append(&depthStencil, draw.depthStencil);
        Put(SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE, depthStencil);
        // The stencil reference belongs to this command, not to the defined state.
        Put(SVGA_CMD_DX_SET_DEPTH_STENCIL_STATE, {depthStencil[0], draw.stencilRef});

        Words rasterizer = {context->NewId(SVGA_COTABLE_RASTERIZERSTATE)};
        Append(&rasterizer, draw.rasterizer);
        Put(SVGA_CMD_DX_DEFINE_RASTERIZER_STATE, rasterizer);
        Put(SVGA_CMD_DX_SET_RASTERIZER_STATE, {rasterizer[0]});
        Words scissor = {0};
        // The rectangle is worked out for this context's size, as a scene can be drawn at
        // different sizes. It is set for each draw, so none inherits the one before.
        Append(&scissor, draw.ScissorAt(context->width, context->height));
        Put(SVGA_CMD_DX_SET_SCISSOR_RECTS, scissor);
    }
};

}  // namespace svga3dDriver
