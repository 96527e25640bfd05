/*
 * Prepares a draw state for one of the internal shaders; the caller adds the targets and the
 * resources, and draws. Binding sets the shared vertex shader with its layout, the pixel shader,
 * the topology and the fixed state, and for the reading and writing shaders also the vertex buffer
 * of the rectangle. The shaders and the buffer are made on first use and stay in `shim3D` until
 * the stop. Each field is written and marked only if its value differs, so repeated draws cost the
 * renderer little. When binding fails, the state may be partly changed, but what was changed is
 * marked.
 */
#include "mks/renderers/shim/shimQuadBlit.h"

#include <cstring>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "mks/renderers/shim/shimInt.h"

namespace {

constexpr uint8_t kFillSolid = 3;
constexpr uint8_t kCullNone = 1;
constexpr uint8_t kCounterClockwise = 2;
constexpr uint8_t kCompareAlways = 8;
constexpr uint8_t kStencilKeep = 1;
constexpr uint8_t kStencilReplace = 3;
constexpr uint32_t kAllStencilBits = 0xFF;

struct QuadVertex {
    float position[4];
    float texCoords[8];
};
// The corners are in the order of a triangle strip: top left, top right, bottom left, bottom
// right. From -1 to 1 in clip space they cover the whole viewport. The texture coordinates are
// zero.
constexpr std::array<QuadVertex, 4> kQuad = {{
    {{-1, 1, 0, 1}, {}},
    {{1, 1, 0, 1}, {}},
    {{-1, -1, 0, 1}, {}},
    {{1, -1, 0, 1}, {}},
}};

void BindVertexShader(Shim3DDrawState* state, Shim3DDirtySet* dirty) {
    // A definition that failed leaves no id, so the next call tries again.
    if (shim3D.blitVertexShader == MKS_RENDER_NO_ID) {
        shim3D.blitVertexShader =
            Shim3DDefineShader(VMGI_PROGRAM_VERTEX, VMGIShaders_PassThroughVS());
        shim3D.blitLayout.isGuestDefined = true;
        // The count restarts at 0, so that another try fills the same elements instead of adding
        // to them.
        shim3D.blitLayout.count = 0;
        for (const VMGIShaderElement& element : VMGIShaders_PassThroughLayout()) {
            shim3D.blitLayout.elements[shim3D.blitLayout.count++] = {
                .inputSlot = 0,
                .alignedByteOffset = element.offset,
                .format = element.format,
                .inputSlotClass = 0,
                .instanceDataStepRate = 0,
                .inputRegister = element.inputRegister,
            };
        }
    }
    if (state->shaders[VMGI_PROGRAM_VERTEX] != shim3D.blitVertexShader) {
        state->shaders[VMGI_PROGRAM_VERTEX] = shim3D.blitVertexShader;
        dirty->groups |= SHIM3D_DIRTY_SHADERS;
        dirty->stages |= 1 << VMGI_PROGRAM_VERTEX;
    }
    // There is just one such layout, so comparing addresses is enough.
    if (state->elementLayout != &shim3D.blitLayout) {
        state->elementLayout = &shim3D.blitLayout;
        dirty->groups |= SHIM3D_DIRTY_ELEMENT_LAYOUT;
        // The layout reads its elements from slot 0, so that slot counts as changed along with it.
        // A larger count from earlier changes is kept.
        dirty->vertexBufferCount = std::max<uint8_t>(dirty->vertexBufferCount, 1);
    }
}

void BindPixelShader(uint32_t shader, Shim3DDrawState* state, Shim3DDirtySet* dirty) {
    // A reference into `shim3D`, so that a shader defined below is found there by the next call.
    uint32_t& id = shim3D.internalPixelShaders[shader];
    if (id == MKS_RENDER_NO_ID) {
        id = Shim3DDefineShader(VMGI_PROGRAM_PIXEL, VMGIShaders_PixelShader(shader));
    }
    if (state->shaders[VMGI_PROGRAM_PIXEL] != id) {
        state->shaders[VMGI_PROGRAM_PIXEL] = id;
        dirty->groups |= SHIM3D_DIRTY_SHADERS;
        dirty->stages |= 1 << VMGI_PROGRAM_PIXEL;
        // The clear shader has all the render targets taken into account, the others only the
        // first. A larger count is kept.
        const uint8_t numTargets = shader == VMGI_SHADER_CLEAR ? kSVGADXRenderTargets : 1;
        dirty->renderTargetCount = std::max(dirty->renderTargetCount, numTargets);
    }
}

bool CreateQuad() {
    // The buffer takes four vertices of 12 floats, which is 4 * 48 = 192 bytes.
    MKSRenderSurface surface = {.format = SVGA3D_BUFFER,
                                .extent = {sizeof kQuad, 1, 1},
                                .usageClass = MKS_SURFACE_RENDERER};
    surface.flags = MKS_SURFACE_VERTEX_BUFFER;
    surface.usageKind = MKS_USAGE_BUFFER;
    const uint32_t buffer = MKSRenderOps_DefineSurface(surface);
    MKSRenderImageMap map = {};
    shim3D.renderOps->MapImage({buffer, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    // The buffer's id isn't stored yet, so after this failure the surface is gone and the next
    // bind starts afresh.
    if (!map.data) {
        Log_Level(LOG_LEVEL_WARNING, "Unable to create quad blit vertex buffer!\n");
        MKSRenderOps_DestroySurface(buffer);
        return false;
    }
    std::memcpy(map.data, kQuad.data(), sizeof kQuad);
    shim3D.renderOps->UnmapImage(&map);
    // Stored only when the contents are complete, so any id found here belongs to a buffer that
    // can be drawn.
    shim3D.quadVertexBuffer = buffer;
    return true;
}

bool BindQuad(Shim3DDrawState* state, Shim3DDirtySet* dirty) {
    if (shim3D.quadVertexBuffer == MKS_RENDER_NO_ID && !CreateQuad()) {
        return false;
    }
    // The rectangle is drawn without indices, so an index buffer from an earlier draw is removed.
    if (state->indexBuffer.surfaceId != MKS_RENDER_NO_ID) {
        state->indexBuffer = {MKS_RENDER_NO_ID, 0, 0, 0};
        dirty->groups |= SHIM3D_DIRTY_INPUT_BUFFERS;
    }
    // Only the id is compared. The stride of 48 bytes and the offset 0 are taken to go with it.
    if (state->vertexBuffers[0].surfaceId != shim3D.quadVertexBuffer) {
        state->vertexBuffers[0] = {shim3D.quadVertexBuffer, sizeof(QuadVertex), 0};
        dirty->groups |= SHIM3D_DIRTY_INPUT_BUFFERS;
        dirty->vertexBufferCount = std::max<uint8_t>(dirty->vertexBufferCount, 1);
    }
    return true;
}

}  // namespace

bool Shim3DQuadBlit_Bind(uint32_t shader, Shim3DDrawState* state, Shim3DDirtySet* dirty) {
    // The number is used as an index into internalPixelShaders, so it must be in range before
    // anything else happens.
    VERIFY(shader < VMGI_SHADER_COUNT);
    BindVertexShader(state, dirty);
    BindPixelShader(shader, state, dirty);
    if (state->shaders[VMGI_PROGRAM_VERTEX] == MKS_RENDER_NO_ID ||
        state->shaders[VMGI_PROGRAM_PIXEL] == MKS_RENDER_NO_ID) {
        return false;
    }
    if (state->topology != SVGA3D_PRIMITIVE_TRIANGLESTRIP) {
        state->topology = SVGA3D_PRIMITIVE_TRIANGLESTRIP;
        dirty->groups |= SHIM3D_DIRTY_TOPOLOGY;
    }

    Shim3DFixedState& fixed = state->fixed;
    // The value takes the field's type instead of taking part in the deduction, so plain literals
    // fit fields of any width. Each item is marked by itself.
    const auto set = [&]<typename T>(T* field, std::type_identity_t<T> value,
                                     Shim3DFixedItem item) {
        if (*field != value) {
            *field = value;
            dirty->MarkFixed(item);
        }
    };
    set(&fixed.pixelCenter, 1, SHIM3D_PIXEL_CENTER);
    set(&fixed.fillMode, kFillSolid, SHIM3D_FILL_MODE);
    set(&fixed.cullMode, kCullNone, SHIM3D_CULL_MODE);
    set(&fixed.frontWinding, kCounterClockwise, SHIM3D_FRONT_WINDING);
    set(&fixed.sampleMask, UINT32_MAX, SHIM3D_SAMPLE_MASK);
    set(&fixed.multisampleEnable, 1, SHIM3D_MULTISAMPLE_ENABLE);
    // The shaders before this one use the caller's vertices, and the caller's depth and stencil
    // state is left as it is.
    if (shader < VMGI_SHADER_READ_COLOR) {
        return true;
    }
    if (!BindQuad(state, dirty)) {
        return false;
    }

    // A writing shader needs the same fixed state as its reading counterpart, so its number is
    // moved down to that one: VMGI_SHADER_WRITE_COLOR + 1 becomes VMGI_SHADER_READ_COLOR + 1. Both
    // groups must therefore have the same order, with colour before depth before stencil, as the
    // comparisons below rely on it too.
    const uint32_t reading = shader < VMGI_SHADER_WRITE_COLOR
                                 ? shader
                                 : shader - (VMGI_SHADER_WRITE_COLOR - VMGI_SHADER_READ_COLOR);
    // Front and back faces get the same stencil state: the test always passes, and a pixel that
    // also passes the depth test gets 0xFF. For depth, the test must be enabled for anything to be
    // written, and comparing with "always" lets the shader's value replace whatever is there.
    if (reading >= VMGI_SHADER_READ_STENCIL) {
        set(&fixed.stencilEnable, 1, SHIM3D_STENCIL_ENABLE);
        set(&fixed.stencilReadMask, kAllStencilBits, SHIM3D_STENCIL_READ_MASK);
        set(&fixed.stencilWriteMask, kAllStencilBits, SHIM3D_STENCIL_WRITE_MASK);
        set(&fixed.stencilRef, kAllStencilBits, SHIM3D_STENCIL_REF);
        set(&fixed.stencilFunc, kCompareAlways, SHIM3D_STENCIL_FUNC);
        set(&fixed.stencilFailOp, kStencilKeep, SHIM3D_STENCIL_FAIL_OP);
        set(&fixed.stencilDepthFailOp, kStencilKeep, SHIM3D_STENCIL_DEPTH_FAIL_OP);
        set(&fixed.stencilPassOp, kStencilReplace, SHIM3D_STENCIL_PASS_OP);
        set(&fixed.backStencilFunc, kCompareAlways, SHIM3D_BACK_STENCIL_FUNC);
        set(&fixed.backStencilFailOp, kStencilKeep, SHIM3D_BACK_STENCIL_FAIL_OP);
        set(&fixed.backStencilDepthFailOp, kStencilKeep, SHIM3D_BACK_STENCIL_DEPTH_FAIL_OP);
        set(&fixed.backStencilPassOp, kStencilReplace, SHIM3D_BACK_STENCIL_PASS_OP);
    } else if (reading >= VMGI_SHADER_READ_DEPTH) {
        set(&fixed.depthEnable, 1, SHIM3D_DEPTH_ENABLE);
        set(&fixed.depthWriteEnable, 1, SHIM3D_DEPTH_WRITE_ENABLE);
        set(&fixed.depthFunc, kCompareAlways, SHIM3D_DEPTH_FUNC);
    }
    return true;
}

void Shim3DQuadBlit_Stop() {
    if (shim3D.quadVertexBuffer != MKS_RENDER_NO_ID) {
        // A renderer that is being stopped is no longer the active one.
        if (!mksRenderOps.active.DestroySurface) {
            // The active slot is empty at this point, so the renderer's part of the buffer is
            // destroyed directly, ahead of the general call.
            Shim3D_DestroySurface(shim3D.quadVertexBuffer);
        }
        MKSRenderOps_DestroySurface(shim3D.quadVertexBuffer);
    }
    // The ids aren't reset here, so nothing may be bound again until `shim3D` has been set up
    // anew.
    for (uint32_t shader : shim3D.internalPixelShaders) {
        Shim3DDestroyShader(shader);
    }
    Shim3DDestroyShader(shim3D.blitVertexShader);
}
