/*
 * Runs the drawing context of the software renderer on top of the rasterizer: constant buffers,
 * clears, blits and mipmaps. State is bound mostly through swPlugin while draws go to the pipe, so
 * the plugin must be loaded before this code runs. Clears of single rectangles are drawn as quads,
 * with the caller's state saved before and restored after. What quads and blits need is made at
 * first use, kept in the context and destroyed with it; the pipe itself is left to the caller.
 */
#include "mks/renderers/software/st/stContext.h"

#include <algorithm>
#include <bit>

#include "lib/log/log.h"
#include "mks/renderers/software/plugin/swPluginLoader.h"

namespace {

constexpr uint32_t kMinConstants = 32;
constexpr uint32_t kRegisterBytes = 16;
constexpr uint32_t kAllColors = 0x3FC;  // buffers of a clear
constexpr uint32_t kClearedDepth = 1, kClearedStencil = 2;
constexpr uint32_t kCompareAlways = 7;
constexpr uint32_t kStencilReplace = 2;
constexpr uint32_t kColorChannels = 0xF, kDepthStencilChannels = 0x30;

// What drawing a rectangle changes.
constexpr uint32_t kStateOfQuad = 0xF3AA7;

constexpr uint32_t kPositionSemantic = 0, kGenericSemantic = 5;

// Needs more than the depth colour space: red or green must have a source as well. A null
// description counts as not depth.
bool IsDepthFormat(const SWPFormatDescription* description) {
    return description && description->colorSpace == SWP_SPACE_DEPTH &&
           (description->swizzle[0] != SWP_SWIZZLE_NONE ||
            description->swizzle[1] != SWP_SWIZZLE_NONE);
}

bool IsSRGB(const SWPFormatDescription* description) {
    return description && description->colorSpace == SWP_SPACE_SRGB;
}

// Read by the two vertex elements in BindQuadState, which take four floats each: position at byte
// 0, color at byte 16, 32 bytes in all.
struct Vertex {
    std::array<float, 4> position;
    std::array<float, 4> color;
};

// Sets up a draw that changes only the chosen buffers. A setter added here needs its group in
// kStateOfQuad too, or RestoreState in ClearWithQuads would leave the quad's value in place.
void BindQuadState(st_context* context, uint32_t buffers, uint32_t stencil) {
    SWPStateContext* const state = context->state;
    SWPBlendState blend = {};
    blend.targets[0].writeMask = buffers & ST_CLEAR_COLOR ? 0xF : 0;
    swPlugin->SetBlend(state, &blend);

    static constexpr SWPVertexElement elements[] = {
        {offsetof(Vertex, position), 0, 0, SWP_FORMAT_RGBA32_FLOAT},
        {offsetof(Vertex, color), 0, 0, SWP_FORMAT_RGBA32_FLOAT}};
    swPlugin->SetVertexElements(state, std::size(elements), elements);

    SWPDepthStencilAlpha depthStencil = {};
    // The test is on so that depth gets written, and it always passes, so the old depth doesn't
    // matter. Without ST_CLEAR_DEPTH the zeroed record leaves both off.
    if (buffers & ST_CLEAR_DEPTH) {
        depthStencil.depthEnable = depthStencil.depthWrite = 1;
        depthStencil.depthFunc = kCompareAlways;
    }
    if (buffers & ST_CLEAR_STENCIL) {
        // All three outcomes replace the value, under full masks, so each covered pixel gets the
        // reference. That is the low byte of stencil: 0x1FF stores 0xFF.
        depthStencil.stencil[0] = {
            1, kCompareAlways, kStencilReplace, kStencilReplace, kStencilReplace, 0xFF, 0xFF};
        const uint8_t references[] = {static_cast<uint8_t>(stencil), 0};
        swPlugin->SetStencilRef(state, references);
    }
    swPlugin->SetDepthStencilAlpha(state, &depthStencil);
    const SWPRasterizer rasterizer = {};
    swPlugin->SetRasterizer(state, &rasterizer);

    // Both shaders are made at the first clear with quads and reused. They must agree on
    // kGenericSemantic, which carries the colour from one to the other.
    if (!context->clearPixelShader) {
        context->clearPixelShader =
            swPlugin->MakePassthroughPixelShader(context->pipe, kGenericSemantic, 0, 1);
    }
    if (!context->clearVertexShader) {
        const uint32_t semantics[] = {kPositionSemantic, kGenericSemantic};
        const uint32_t indexes[] = {0, 0};
        context->clearVertexShader =
            swPlugin->MakePassthroughVertexShader(context->pipe, 2, semantics, indexes, 0);
    }
    swPlugin->BindPixelShader(state, context->clearPixelShader);
    swPlugin->BindVertexShader(state, context->clearVertexShader);
    swPlugin->BindGeometryShader(state, nullptr);
    swPlugin->SetSampleMask(state, UINT32_MAX);
    swPlugin->SetStreamOutputs(state, 0, nullptr, nullptr);
}

void ClearWithQuads(st_context* context, uint32_t buffers, const std::array<float, 4>& color,
                    uint32_t stencil, float depth, std::span<const MKSRenderRect> rects) {
    swPlugin->SaveState(context->state, kStateOfQuad);
    BindQuadState(context, buffers, stencil);
    const float width = static_cast<float>(context->width);
    const float height = static_cast<float>(context->height);
    // Undoes place() below: at a width of 640 an x of 160 becomes 160 / 640 * 2 - 1 = -0.5, and
    // -0.5 * 320 + 320 is 160 again. Depth has scale 1 and offset 0 and arrives unchanged.
    const SWPViewport viewport = {{width / 2, height / 2, 1}, {width / 2, height / 2, 0}};
    swPlugin->SetViewport(context->state, &viewport);
    for (const MKSRenderRect& rect : rects) {
        const auto place = [](uint32_t value, float size) { return value / size * 2 - 1; };
        const float x0 = place(rect.x, width), x1 = place(rect.x + rect.width, width);
        const float y0 = place(rect.y, height), y1 = place(rect.y + rect.height, height);
        const Vertex vertices[] = {{{x0, y0, depth, 1}, color},
                                   {{x1, y0, depth, 1}, color},
                                   {{x1, y1, depth, 1}, color},
                                   {{x0, y1, depth, 1}, color}};
        // The vertices are read straight from this array, so it must live until the draw returns,
        // and the buffer is set anew for each rectangle.
        const SWPVertexBuffer buffer = {sizeof(Vertex), 0, nullptr, vertices};
        swPlugin->SetVertexBuffers(context->state, 0, 1, &buffer);
        SWPDraw draw = {};
        draw.primitive = SWP_PRIMITIVE_TRIANGLE_FAN;
        draw.count = std::size(vertices);
        draw.instanceCount = 1;
        draw.maxIndex = std::size(vertices) - 1;
        context->pipe->ops->draw(context->pipe, &draw);
    }
    swPlugin->RestoreState(context->state);
}

}  // namespace

// ---- The context ------------------------------------------------------------------------------

std::unique_ptr<st_context> st_context_create(SWPPipe* pipe) {
    SWPStateContext* state = swPlugin->CreateStateContext(pipe, 1);
    if (!state) {
        return nullptr;
    }
    auto context = std::make_unique<st_context>();
    context->pipe = pipe;
    context->state = state;
    context->emptyGeometryShader = std::make_unique<st_shader>();
    context->emptyGeometryShader->stage = SWP_GEOMETRY;
    context->defaultPixelShader = st_make_default_shader(pipe, SWP_PIXEL);
    context->defaultVertexShader = st_make_default_shader(pipe, SWP_VERTEX);
    swPlugin->SetVertexElements(state, 0, nullptr);
    return context;
}

// The order matters. The condition and the shaders are unbound before the query and the shaders
// are destroyed, and the blitter goes before the state context that it was created with.
st_context::~st_context() {
    swPlugin->SetRenderCondition(state, nullptr, false, 0);
    pipe->ops->flush(pipe, nullptr, 0);
    swPlugin->BindPixelShader(state, nullptr);
    swPlugin->BindGeometryShader(state, nullptr);
    swPlugin->BindVertexShader(state, nullptr);
    if (dummyQuery) {
        pipe->ops->destroyQuery(pipe, dummyQuery);
    }
    st_shader_delete(this, std::move(emptyGeometryShader));
    st_delete_object(this, SWP_VERTEX, defaultVertexShader);
    st_delete_object(this, SWP_PIXEL, defaultPixelShader);
    st_delete_object(this, SWP_PIXEL, clearPixelShader);
    st_delete_object(this, SWP_VERTEX, clearVertexShader);
    if (blitter) {
        swPlugin->DestroyBlitter(blitter);
    }
    for (uint32_t stage = 0; stage < SWP_STAGES; stage++) {
        // Unbinds the buffer before the context lets go of its reference.
        pipe->ops->setConstantBuffer(pipe, stage, 0, nullptr, 0, 0);
        constants[stage].buffer = {};
    }
    swPlugin->DestroyStateContext(state);
}

// ---- Constants --------------------------------------------------------------------------------

void st_set_constant_buffer(st_context* context, uint32_t stage, uint32_t slot, SWPResource* buffer,
                            uint32_t offset, uint32_t size) {
    context->pipe->ops->setConstantBuffer(context->pipe, stage, slot, buffer, offset, size);
    // The context's own buffer for the stage also uses slot 0. Binding another one there displaces
    // it, so the next st_reserve_constants has to bind it again.
    if (slot == 0) {
        context->constants[stage].needsBinding = true;
    }
}

// Makes room for count registers and puts the stage's own buffer in slot 0. Call it before
// st_write_constants: growing makes a new buffer and copies nothing over, so earlier values have
// to be written again.
void st_reserve_constants(st_context* context, uint32_t stage, uint32_t count) {
    SWPPipe* const pipe = context->pipe;
    st_constant_buffer& constants = context->constants[stage];
    if (constants.size < count) {
        // Rounding up to a power of two, at least 32, saves a new buffer at each small increase: 5
        // gives 32 registers, 33 gives 64, or 1024 bytes.
        constants.size = std::max(std::bit_ceil(count), kMinConstants);
        SWPResourceDesc desc = {};
        desc.width = constants.size * kRegisterBytes;
        desc.height = desc.depth = desc.arraySize = 1;
        desc.format = SWP_FORMAT_R8;
        desc.target = SWP_TARGET_BUFFER;
        desc.bindings = SWP_BIND_CONSTANT_BUFFER;
        constants.buffer =
            SWPRef<SWPResource>(pipe->screen->ops->createResource(pipe->screen, &desc));
        constants.needsBinding = true;
    }
    if (constants.needsBinding) {
        SWPResource* const buffer = constants.buffer.get();
        pipe->ops->setConstantBuffer(pipe, stage, 0, buffer, 0, buffer ? buffer->desc.width : 0);
        constants.needsBinding = false;
    }
}

void st_write_constants(st_context* context, uint32_t stage, uint32_t firstRegister,
                        std::span<const std::array<uint32_t, 4>> values) {
    const st_constant_buffer& constants = context->constants[stage];
    // Writes all values or none. In a buffer of 32 registers, two from register 30 on fit (30 + 2
    // = 32) and go to byte 480; three would end at 33 and are dropped.
    if (constants.buffer && !values.empty() && firstRegister + values.size() <= constants.size) {
        context->pipe->ops->writeBuffer(context->pipe, constants.buffer.get(), SWP_TRANSFER_WRITE,
                                        firstRegister * kRegisterBytes, values.size_bytes(),
                                        values.data());
    }
}

// ---- Clears -----------------------------------------------------------------------------------

void st_clear(st_context* context, uint32_t buffers, const std::array<float, 4>& color,
              uint32_t stencil, float depth, std::span<const MKSRenderRect> rects) {
    st_validate_shaders(context);
    if (!context->hasColorView) {
        buffers &= ~ST_CLEAR_COLOR;
    }
    if (!context->hasDepthView) {
        buffers &= ~(ST_CLEAR_DEPTH | ST_CLEAR_STENCIL);
    }
    if (!buffers) {
        return;
    }
    const MKSRenderRect all = {0, 0, context->width, context->height};
    // No rectangles means the whole target. Only the first is compared with it: if that one covers
    // everything, the rest add nothing and one direct clear does for all.
    if (!rects.empty() && !(rects.front() == all)) {
        ClearWithQuads(context, buffers, color, stencil, depth, rects);
        return;
    }
    SWPColor value;
    std::copy(color.begin(), color.end(), value.f);
    const uint32_t cleared = (buffers & ST_CLEAR_COLOR ? kAllColors : 0) |
                             (buffers & ST_CLEAR_DEPTH ? kClearedDepth : 0) |
                             (buffers & ST_CLEAR_STENCIL ? kClearedStencil : 0);
    context->pipe->ops->clear(context->pipe, cleared, &value, depth, stencil);
}

// ---- Blits ------------------------------------------------------------------------------------

const char* st_format_name(uint32_t format) {
    const SWPFormatDescription* description = swPlugin->GetFormatDescription(format);
    return description ? description->name : "unknown format";
}

// Gives 0 if the format has no partner, which includes the sRGB formats themselves. 7 gives 254
// from the table; 280 lies in the range of blocks and gives 280 - 279 + 293 = 294.
uint32_t st_srgb_format(uint32_t format) {
    static constexpr std::pair<uint16_t, uint16_t> kPartners[] = {
        {1, 100},   {2, 101},   {3, 102},  {4, 103},   {7, 254},   {9, 95},
        {12, 96},   {66, 97},   {67, 104}, {68, 99},   {105, 109}, {106, 110},
        {107, 111}, {108, 112}, {121, 98}, {134, 230}, {255, 256}};
    // Blocks of fixed sizes, in the same order.
    constexpr uint32_t kFirstBlock = 279, kLastBlock = 292, kFirstBlockSRGB = 293;
    if (format >= kFirstBlock && format <= kLastBlock) {
        return format - kFirstBlock + kFirstBlockSRGB;
    }
    const auto found = std::find_if(std::begin(kPartners), std::end(kPartners),
                                    [&](const auto& pair) { return pair.first == format; });
    return found == std::end(kPartners) ? 0 : found->second;
}

void st_blit(st_context* context, const st_blit_side& src, const st_blit_side& dst,
             uint32_t flags) {
    SWPPipe* const pipe = context->pipe;
    if (!context->blitter) {
        context->blitter = swPlugin->CreateBlitter(pipe, context->state);
        if (!context->blitter) {
            return;
        }
    }
    const uint32_t srcFormat = src.resource->desc.format;
    uint32_t dstFormat = dst.resource->desc.format;
    const SWPFormatDescription* const srcDescription = swPlugin->GetFormatDescription(srcFormat);
    const SWPFormatDescription* const dstDescription = swPlugin->GetFormatDescription(dstFormat);
    const bool isDepth = IsDepthFormat(srcDescription);
    if (isDepth != IsDepthFormat(dstDescription)) {
        Log("MKS-SWP: attempt to blit between ds and color surfaces (%s -> %s)\n",
            st_format_name(srcFormat), st_format_name(dstFormat));
        return;
    }

    const bool isExtended = (flags & ST_BLIT_XR_BIAS) != 0;
    bool isSampled = IsSRGB(dstDescription) || isExtended;
    // Values that are decoded when they are read must be encoded again.
    const bool isDecoded = IsSRGB(srcDescription);
    if (!IsSRGB(dstDescription) && (isDecoded || (flags & ST_BLIT_ENCODE) != 0)) {
        const uint32_t partner = st_srgb_format(dstFormat);
        if (partner == 0) {
            Log("MKS-SWP: attempt to do %ssrgb dst copy with unsupported format %s\n",
                isDecoded ? "implied " : "", st_format_name(dstFormat));
        }
        dstFormat = partner != 0 ? partner : dstFormat;
        // From format 100 to 1 the source is decoded, so the destination is written as 100, and
        // this adds no need to sample. From 1 to 1 with ST_BLIT_ENCODE it is written as 100 too,
        // but through a sampler view. Without a partner the format stays and the view is used as
        // well.
        isSampled |= !isDecoded || partner == 0;
    }
    const SWPResourceDesc& dstDesc = dst.resource->desc;
    if (!pipe->screen->ops->isFormatSupported(pipe->screen, dstFormat, dstDesc.target,
                                              dstDesc.samples, SWP_BIND_RENDER_TARGET)) {
        Log("MKS-SWP: attempt to do blit with unsupported dst format %s\n",
            st_format_name(dstFormat));
        return;
    }
    SWPViewDesc desc = {};
    desc.format = dstFormat;
    desc.firstLevel = desc.lastLevel = dst.level;
    desc.firstLayer = desc.lastLayer = dst.layer;
    const SWPRef<SWPSurface> surface(pipe->ops->createSurface(pipe, dst.resource, &desc));
    if (!surface) {
        return;
    }

    const bool linear = (flags & ST_BLIT_SMOOTH) != 0;
    // True for a source whose green or blue is a constant 0, as with the swizzle X, 0, 0, 1. Such
    // a colour source is read through a sampler view, except for SWP_FORMAT_A8.
    const bool hasFixedChannels = srcDescription && (srcDescription->swizzle[1] == SWP_SWIZZLE_0 ||
                                                     srcDescription->swizzle[2] == SWP_SWIZZLE_0);
    if (isSampled || (!isDepth && srcFormat != SWP_FORMAT_A8 && hasFixedChannels)) {
        SWPViewDesc view = {};
        swPlugin->DefaultSamplerViewTemplate(&view, src.resource, srcFormat);
        const uint8_t target = src.resource->desc.target;
        const bool isCube = target == SWP_TARGET_CUBE || target == SWP_TARGET_CUBE_ARRAY;
        view.firstLevel = view.lastLevel = src.level;
        view.firstLayer = isCube ? 0 : src.layer;
        // A cube is viewed whole and the blit picks the layer: layer 3 of 6 gives a view of 0 to 5
        // and a source layer of 3. For other targets the view is layer 3 alone, and the source
        // layer is 0.
        view.lastLayer = isCube ? src.resource->desc.arraySize - 1 : src.layer;
        const SWPRef<SWPSamplerView> sampled(
            pipe->ops->createSamplerView(pipe, src.resource, &view));
        if (sampled) {
            swPlugin->BlitPixelsTex(context->blitter, sampled.get(), src.rect.data(),
                                    isCube ? src.layer : 0, surface.get(), dst.rect.data(), linear,
                                    isExtended);
        }
        return;
    }
    swPlugin->BlitPixels(context->blitter, src.resource, src.level, src.rect.data(), src.layer,
                         surface.get(), dst.rect.data(), linear,
                         isDepth ? kDepthStencilChannels : kColorChannels);
}

// Fills the view's later levels from its first, for the layers of the view. Filter 0 asks for
// nothing, 1 for nearest, others for linear; a view of one level has nothing to fill.
void st_generate_mipmap(st_context* context, const SWPSamplerView& view, uint32_t filter) {
    const SWPViewDesc& desc = view.desc;
    constexpr uint32_t kNearest = 1;
    if (desc.firstLevel != desc.lastLevel && filter != 0) {
        swPlugin->GenerateMipmap(context->pipe, view.resource, desc.format, desc.firstLevel,
                                 desc.lastLevel, desc.firstLayer, desc.lastLayer,
                                 filter != kNearest);
    }
}
