// Multisampled surfaces, sample by sample: how the adapter moves them between the guest's memory
// and the renderer.
//
// Nobody can map a multisampled surface. So each sample has an ordinary surface of its own, and a
// rectangle is drawn over the one with the contents of the other. The shaders get the sample from a
// constant buffer. Stencil values can't be written by a shader: they are drawn bit by bit, where
// the write mask has one bit and pixels without that bit are left out.
#include <cstring>
#include <optional>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dCompat.h"
#include "lib/svga/svga3dFormat.h"
#include "mks/renderers/shim/shimInt.h"
#include "mks/renderers/shim/shimQuadBlit.h"

#undef VERIFY_SOURCE
// Moves the samples of one mip level and face between memory images, one for each sample, and a
// multisampled surface. Each entry point builds a temporary Transfer: its constructor picks the
// formats and the surface to work on, Run does the work, and its destructor frees what was made. A
// write uploads each image to an ordinary surface and draws that into a single sample; a read
// draws each sample to its own surface, then copies that to memory. The draws of a transfer share
// one constant buffer, one dirty set and a private context, so their order matters.
#define VERIFY_SOURCE "mks/hostops/shim/shimMS"

namespace {

constexpr uint32_t kMaxSamples = 16;
constexpr uint32_t kConstantBytes = 64;
constexpr uint32_t kStencilBits = 8;
constexpr uint8_t kWriteAll = 0xF;

// Seen from the multisampled surface: Write brings samples_ into target_, Read takes target_ out
// to samples_.
enum class Direction { Write, Read };

// ---- Formats ----

// A format whose bits pass through a shader unchanged.
uint32_t ColorFormat(uint32_t format) {
    switch (format) {
        // Renderers may keep these two as sRGB, and decode them when a shader loads a texel.
        case SVGA3D_A8R8G8B8:
            return SVGA3D_B8G8R8A8_UNORM;
        case SVGA3D_X8R8G8B8:
            return SVGA3D_B8G8R8X8_UNORM;
        // Typeless formats are viewed as unsigned integers, so that a shader passes on the raw
        // bits. A float view might change some of them, such as those of a NaN.
        case SVGA3D_R32G32B32A32_TYPELESS:
            return SVGA3D_R32G32B32A32_UINT;
        case SVGA3D_R32G32B32_TYPELESS:
            return SVGA3D_R32G32B32_UINT;
        case SVGA3D_R16G16B16A16_TYPELESS:
            return SVGA3D_R16G16B16A16_UINT;
        case SVGA3D_R32G32_TYPELESS:
            return SVGA3D_R32G32_UINT;
        case SVGA3D_R10G10B10A2_TYPELESS:
            return SVGA3D_R10G10B10A2_UINT;
        case SVGA3D_R8G8B8A8_TYPELESS:
            return SVGA3D_R8G8B8A8_UINT;
        case SVGA3D_R16G16_TYPELESS:
            return SVGA3D_R16G16_UINT;
        case SVGA3D_R32_TYPELESS:
            return SVGA3D_R32_UINT;
        case SVGA3D_R8G8_TYPELESS:
            return SVGA3D_R8G8_UINT;
        case SVGA3D_R16_TYPELESS:
            return SVGA3D_R16_UINT;
        case SVGA3D_R8_TYPELESS:
            return SVGA3D_R8_UINT;
        default:
            return SVGA3dFormat_TypelessToTyped(format, SVGA3dTypelessUse::Color);
    }
}

// How a depth format's planes are read: surfaces of a typeless format have a view for each.
struct DepthFormats {
    uint32_t surface;
    uint32_t depthPlane;
    // Zero if the format has no stencil. Prepare uses it only when hasStencil_ is set.
    uint32_t stencilPlane;
};
DepthFormats GetDepthFormats(uint32_t format) {
    switch (format) {
        case SVGA3D_D16_UNORM:
        case SVGA3D_Z_D16:
        case SVGA3D_Z_DF16:
            return {SVGA3D_R16_TYPELESS, SVGA3D_R16_UNORM, 0};
        case SVGA3D_D32_FLOAT:
        case SVGA3D_Z_D32:
            return {SVGA3D_R32_TYPELESS, SVGA3D_R32_FLOAT, 0};
        case SVGA3D_D32_FLOAT_S8X24_UINT:
            return {SVGA3D_R32G8X24_TYPELESS, SVGA3D_R32_FLOAT_X8X24_TYPELESS,
                    SVGA3D_X32_G8X24_UINT};
        // Any depth format not listed above is handled as 24 bits of depth with 8 bits beside
        // them, so one with another layout needs its own case.
        default:
            return {SVGA3D_R24G8_TYPELESS, SVGA3D_R24_UNORM_X8, SVGA3D_X24_G8_UINT};
    }
}

// Which of a group of three shaders a format needs.
uint32_t NumberClass(uint32_t format) {
    const uint32_t flags = SVGA3dFormat_GetInfo(format).flags;
    // These flags are tested before the sign, so a normalized format that is also marked as signed
    // still gets the third shader and not the one for signed integers.
    if (flags & (SVGA3D_FMT_FLOAT | SVGA3D_FMT_NORMALIZED)) {
        return 2;
    }
    return flags & SVGA3D_FMT_SIGNED ? 0 : flags & SVGA3D_FMT_UNSIGNED ? 1 : 2;
}

// ---- The transfer ----

MKSRenderSurface OwnSurface(MKSRenderSurface surface, uint16_t flags) {
    // The argument is a copy of another surface's description, so its extent, array size and
    // sample count are kept. The flags replace the old ones and aren't added to them.
    surface.flags = flags;
    surface.bindKind = MKS_BIND_DEFAULT;
    surface.usageClass = MKS_SURFACE_RENDERER;
    return surface;
}

MKSRenderCopyBox WholeBox(const Svga3dExtent& size) {
    MKSRenderCopyBox box = {};
    box.width = size.width;
    box.height = size.height;
    box.depth = size.depth;
    return box;
}

class Transfer {
  public:
    Transfer(Direction direction, const MKSRenderImageId& target,
             std::span<const MKSRenderImageMap> samples);
    ~Transfer();
    Transfer(const Transfer&) = delete;
    Transfer& operator=(const Transfer&) = delete;

    void Run();

  private:
    // Depth or colour, and stencil if there is one.
    struct Plane {
        std::unique_ptr<Shim3DDrawState> state;
        uint32_t format = 0;  // in which it is read
        bool isStencil = false;
        Shim3DView* source = nullptr;  // when reading samples
    };

    bool IsReading() const { return direction_ == Direction::Read; }
    uint32_t TargetFormat(uint32_t surfaceFormat) const {
        return isDepth_ ? SVGA3dFormat_TypelessToTyped(surfaceFormat, SVGA3dTypelessUse::Depth)
                        : ColorFormat(surfaceFormat);
    }
    Shim3DView* CreateView(Shim3DViewKind kind, const MKSRenderImageId& image, uint32_t format);
    Shim3DView* CreateTargetView(const MKSRenderImageId& image);
    void BindTarget(Shim3DDrawState* state, Shim3DView* view);
    void ClearStencil(const Plane& plane, Shim3DView* view);
    [[nodiscard]] bool SetConstants(uint32_t sample, uint32_t stencilBit);

    void ChooseFormats();
    void ChooseSurface();
    void AddPlane(uint32_t shader, uint32_t format, bool isStencil);
    [[nodiscard]] bool Prepare();
    [[nodiscard]] bool DrawSample(const Plane& plane, uint32_t sample);
    [[nodiscard]] bool DrawPlane(const Plane& plane, uint32_t sample);

    const Direction direction_;
    const MKSRenderImageId target_;
    // Borrowed from the caller, as is the memory the maps point to, so both must outlive Run. The
    // index in this span is the sample's number.
    const std::span<const MKSRenderImageMap> samples_;
    const MKSRenderSurface surface_;  // of the target

    bool isDepth_ = false;
    bool hasStencil_ = false;
    uint32_t format_ = 0;  // of our own surfaces

    // Only the surface ID ever differs from target_, so the mip level and face are the same in
    // both. Comparing the two IDs tells whether there is a copy to fill, copy back or destroy.
    MKSRenderImageId working_;  // the target, or one like it that can be drawn to or sampled
    uint32_t workingFormat_ = 0;
    std::vector<uint32_t> sampleSurfaces_;
    uint32_t constants_ = MKS_RENDER_NO_ID;

    uint32_t cid_ = MKS_RENDER_NO_ID;
    // Shared by the draw states of all planes. It tells what has changed since the last draw, so
    // every change to a state has to be marked here too.
    Shim3DDirtySet dirty_;
    std::vector<Plane> planes_;
    Shim3DView* targetView_ = nullptr;  // when writing samples
    Shim3DBlendState* blendState_ = nullptr;
};

Transfer::Transfer(Direction direction, const MKSRenderImageId& target,
                   std::span<const MKSRenderImageMap> samples)
    : direction_(direction),
      target_(target),
      samples_(samples),
      surface_(*MKSRenderOps_GetSurface(target.surfaceId)),
      working_(target) {
    // Keeps the shift in SetConstants in range: the highest sample, 15, gives the mask 0x8000.
    VERIFY(samples.size() <= kMaxSamples);
    ChooseFormats();
    ChooseSurface();
    cid_ = Shim3D_DXDefineContext();
    Shim3DDirtySet_Init(&dirty_);
}

Transfer::~Transfer() {
    const Shim3DOps& ops = *shim3D.ops;
    // Views go before the surfaces they look at, and the context goes last. Each handle is tested
    // first, because Prepare can stop at almost any point and leave the rest unmade.
    for (const Plane& plane : planes_) {
        if (plane.source) {
            ops.DestroyView(plane.source);
        }
    }
    if (targetView_) {
        ops.DestroyView(targetView_);
    }
    // If the IDs are equal this is the caller's own surface, which has to survive.
    if (working_.surfaceId != target_.surfaceId) {
        MKSRenderOps_DestroySurface(working_.surfaceId);
    }
    for (uint32_t surface : sampleSurfaces_) {
        MKSRenderOps_DestroySurface(surface);
    }
    if (blendState_) {
        ops.DestroyBlendState(blendState_);
    }
    if (constants_ != MKS_RENDER_NO_ID) {
        MKSRenderOps_DestroySurface(constants_);
    }
    if (cid_ != MKS_RENDER_NO_ID) {
        Shim3D_DXDestroyContext(cid_);
    }
}

void Transfer::ChooseFormats() {
    const uint32_t typed = SVGA3dFormat_TypelessToTyped(surface_.format, SVGA3dTypelessUse::Depth);
    const uint32_t flags = SVGA3dFormat_GetInfo(typed).flags;
    // A typeless format with stencil is always one for depth; the others depend on the surface.
    isDepth_ = surface_.flags & MKS_SURFACE_DEPTH_STENCIL || flags & SVGA3D_FMT_STENCIL ||
               SVGA3dFormat_GetInfo(surface_.format).flags & SVGA3D_FMT_DEPTH;
    hasStencil_ = isDepth_ && flags & SVGA3D_FMT_STENCIL;
    // Depth surfaces get a typeless format here, because depth and stencil are later read through
    // two views of different formats.
    format_ = isDepth_ ? GetDepthFormats(typed).surface : ColorFormat(surface_.format);
}

void Transfer::ChooseSurface() {
    workingFormat_ = surface_.format;
    const uint16_t targetFlag = isDepth_ ? MKS_SURFACE_DEPTH_STENCIL : MKS_SURFACE_RENDER_TARGET;
    uint16_t neededFlag = targetFlag;
    if (IsReading()) {
        neededFlag = MKS_SURFACE_SHADER_RESOURCE;
    }
    // Only typeless depth surfaces can be read plane by plane.
    if (surface_.flags & neededFlag && !(IsReading() && isDepth_)) {
        return;
    }
    MKSRenderSurface staging = OwnSurface(surface_, neededFlag);
    if (isDepth_) {
        staging.flags |= MKS_SURFACE_DEPTH_STENCIL;
    }
    staging.format = format_;
    working_.surfaceId = MKSRenderOps_DefineSurface(staging);
    workingFormat_ = format_;
}

Shim3DView* Transfer::CreateView(Shim3DViewKind kind, const MKSRenderImageId& image,
                                 uint32_t format) {
    return shim3D.ops->CreateView({
        .kind = kind,
        .sid = image.surfaceId,
        .format = format,
        .srgb = false,
        .dimension = MKS_USAGE_2D,
        .firstMip = image.mipLevel,
        .mipLevels = 1,
        .firstSlice = image.face,
        .arraySize = 1,
        .firstElement = 0,
        .numElements = 0,
    });
}

Shim3DView* Transfer::CreateTargetView(const MKSRenderImageId& image) {
    // The working surface may still have the guest's format, while the surfaces for single samples
    // have format_. The view's format has to be derived from that of the surface it belongs to.
    const uint32_t format = image == working_ ? workingFormat_ : format_;
    return CreateView(isDepth_ ? SHIM3D_VIEW_DEPTH_STENCIL : SHIM3D_VIEW_RENDER_TARGET, image,
                      TargetFormat(format));
}

void Transfer::BindTarget(Shim3DDrawState* state, Shim3DView* view) {
    // One of the two is set to null, so that no target of the other kind stays bound from before.
    state->depthStencilView = isDepth_ ? view : nullptr;
    state->renderTargetViews[0] = isDepth_ ? nullptr : view;
    dirty_.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
    dirty_.renderTargetCount = std::max<uint8_t>(dirty_.renderTargetCount, 1);
}

void Transfer::ClearStencil(const Plane& plane, Shim3DView* view) {
    shim3D.ops->ClearDepthStencilView(cid_, *plane.state, &dirty_, view, SHIM3D_CLEAR_STENCIL, 0,
                                      0);
}

bool Transfer::SetConstants(uint32_t sample, uint32_t stencilBit) {
    // A read passes the index of the sample to load, a write passes a mask with the bit of the
    // sample to change. For sample 2 that is 2 or 4.
    const std::array<uint32_t, 2> values = {IsReading() ? sample : 1u << sample, stencilBit};
    MKSRenderImageMap map = {};
    // The buffer is rewritten before each draw. Discarding the old contents lets earlier draws
    // that are still pending keep the values they were given.
    shim3D.renderOps->MapImage({constants_, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    if (!map.data) {
        Log_Level(LOG_LEVEL_WARNING, "Unable to create MSAA blit constant buffer!\n");
        return false;
    }
    std::memcpy(map.data, values.data(), sizeof values);
    shim3D.renderOps->UnmapImage(&map);
    return true;
}

void Transfer::AddPlane(uint32_t shader, uint32_t format, bool isStencil) {
    Plane plane;
    plane.state = std::make_unique<Shim3DDrawState>();
    plane.format = format;
    plane.isStencil = isStencil;
    Shim3DDrawState* state = plane.state.get();
    Shim3DDrawState_Init(state);
    // The plane is stored before its shader is bound, and state stays valid because the draw state
    // is on the heap. A failed bind drops all planes, so Prepare can take an empty planes_ as
    // failure. No plane has a view yet that would be lost.
    planes_.push_back(std::move(plane));
    if (!Shim3DQuadBlit_Bind(shader, state, &dirty_)) {
        planes_.clear();
    }
}

// Everything but the samples. False if something can't be made.
bool Transfer::Prepare() {
    if (cid_ == MKS_RENDER_NO_ID) {
        return false;
    }
    const bool isArray = surface_.arraySize > 1;
    // The shaders for writing must follow the same order as those for reading, as this one
    // distance leads from any of them to its counterpart, for depth and stencil as well as colour.
    const uint32_t step = IsReading() ? 0 : VMGI_SHADER_WRITE_COLOR - VMGI_SHADER_READ_COLOR;
    if (isDepth_) {
        const DepthFormats formats = GetDepthFormats(
            SVGA3dFormat_TypelessToTyped(surface_.format, SVGA3dTypelessUse::Depth));
        AddPlane(VMGI_SHADER_READ_DEPTH + isArray + step, formats.depthPlane, false);
        if (hasStencil_ && !planes_.empty()) {
            AddPlane(VMGI_SHADER_READ_STENCIL + isArray + step, formats.stencilPlane, true);
        }
    } else {
        // There are three shaders for plain surfaces, then three for arrays. Reading an array of
        // unsigned integers takes VMGI_SHADER_READ_COLOR + 3 + 1.
        AddPlane(VMGI_SHADER_READ_COLOR + 3 * isArray + NumberClass(format_) + step, format_,
                 false);
    }
    if (planes_.empty()) {
        return false;
    }

    MKSRenderSurface constants = {.format = SVGA3D_BUFFER,
                                  .extent = {kConstantBytes, 1, 1},
                                  .usageClass = MKS_SURFACE_RENDERER};
    constants.flags = MKS_SURFACE_CONSTANT_BUFFER;
    constants.usageKind = MKS_USAGE_BUFFER;
    constants_ = MKSRenderOps_DefineSurface(constants);
    // The values don't matter yet. This finds out whether the buffer can be mapped before any
    // image is changed.
    if (!SetConstants(0, 0)) {
        return false;
    }

    MKSRenderBlendTarget blend = {};
    blend.renderTargetWriteMask = kWriteAll;
    blendState_ = shim3D.ops->CreateBlendState(false, false, {&blend, 1});
    if (!IsReading()) {
        targetView_ = CreateTargetView(working_);
        if (!targetView_) {
            return false;
        }
    }
    // The viewport covers the chosen mip level and not the whole surface: at level 1 of a 16 by 16
    // surface it is 8 by 8.
    const Svga3dExtent size = SVGA3dExtent_MipLevel(surface_.extent, target_.mipLevel);
    for (Plane& plane : planes_) {
        Shim3DDrawState& state = *plane.state;
        state.viewports[0] = {0, 0, static_cast<float>(size.width), static_cast<float>(size.height),
                              0, 1};
        state.constantBuffers[VMGI_PROGRAM_PIXEL][0] = {constants_, 0, kConstantBytes};
        state.blendState = blendState_;
        if (IsReading()) {
            plane.source = CreateView(SHIM3D_VIEW_SHADER_RESOURCE, working_, plane.format);
            state.stageBindings[VMGI_PROGRAM_PIXEL][0].view = plane.source;
            if (!plane.source) {
                return false;
            }
        } else {
            BindTarget(&state, targetView_);
        }
    }
    Shim3DDirtySet_MarkAll(&dirty_);
    // The stencil passes can only add bits, so they have to start from zero. One clear serves all
    // samples, and it comes after the last check that can fail, so the target isn't changed for
    // nothing. The stencil plane is the last one added.
    if (!IsReading() && hasStencil_) {
        ClearStencil(planes_.back(), targetView_);
    }
    // The copy has to be filled before the first draw samples it.
    if (IsReading() && working_.surfaceId != target_.surfaceId) {
        shim3D.ops->PredCopy(cid_, *planes_[0].state, &dirty_, target_.surfaceId,
                             working_.surfaceId);
    }
    return true;
}

bool Transfer::DrawPlane(const Plane& plane, uint32_t sample) {
    const auto draw = [&] {
        shim3D.ops->Draw(cid_, *plane.state, &dirty_, 4 /* the rectangle */, 0);
    };
    if (!plane.isStencil) {
        if (!SetConstants(sample, 0)) {
            return false;
        }
        draw();
        return true;
    }
    // With a stencil value of 0xA5 the pixel is drawn in passes 0, 2, 5 and 7 and left out of the
    // others, where the cleared zero remains. Depth and colour need only one draw.
    for (uint32_t bit = 0; bit < kStencilBits; bit++) {
        if (!SetConstants(sample, 1u << bit)) {
            return false;
        }
        // The mask and the constant must name the same bit. The mask is fixed state, which isn't
        // sent again unless it is marked.
        plane.state->fixed.stencilWriteMask = 1u << bit;
        dirty_.MarkFixed(SHIM3D_STENCIL_WRITE_MASK);
        draw();
    }
    return true;
}

bool Transfer::DrawSample(const Plane& plane, uint32_t sample) {
    const MKSRenderImageId image = {sampleSurfaces_[sample], 0, 0};
    Shim3DDrawState& state = *plane.state;
    Shim3DView* view = IsReading() ? CreateTargetView(image)
                                   : CreateView(SHIM3D_VIEW_SHADER_RESOURCE, image, plane.format);
    if (!view) {
        return false;
    }
    if (IsReading()) {
        BindTarget(&state, view);
        // The depth plane has already been drawn to this surface, so only the stencil is cleared.
        // Each sample has its own surface when reading, and so needs its own clear.
        if (plane.isStencil) {
            ClearStencil(plane, view);
        }
    } else {
        state.stageBindings[VMGI_PROGRAM_PIXEL][0].view = view;
        dirty_.groups |= SHIM3D_DIRTY_SHADER_RESOURCES;
        // Bit 0 stands for slot 0, the only texture that changes from one sample to the next.
        dirty_.slots[VMGI_PROGRAM_PIXEL].shaderResources[0] |= 1;
    }
    const bool isDrawn = DrawPlane(plane, sample);
    shim3D.ops->DestroyView(view);
    return isDrawn;
}

void Transfer::Run() {
    // Without all that is needed the images are left alone.
    if (!Prepare()) {
        return;
    }
    const MKSRenderOpsTable& renderOps = *shim3D.renderOps;
    const uint16_t targetFlag = isDepth_ ? MKS_SURFACE_DEPTH_STENCIL : MKS_SURFACE_RENDER_TARGET;
    for (const MKSRenderImageMap& sample : samples_) {
        MKSRenderSurface surface = {
            .format = format_, .extent = sample.extent, .usageClass = MKS_SURFACE_RENDERER};
        surface.flags = MKS_SURFACE_SHADER_RESOURCE;
        if (IsReading()) {
            surface.flags |= targetFlag;
        }
        sampleSurfaces_.push_back(MKSRenderOps_DefineSurface(surface));
        // The contents are uploaded before any drawing, since each plane goes through all the
        // samples again.
        if (!IsReading()) {
            renderOps.WriteSurfaceBox(sample, {sampleSurfaces_.back(), 0, 0},
                                      MKS_MAP_WRITE | MKS_MAP_DISCARD, WholeBox(sample.extent));
        }
    }
    for (const Plane& plane : planes_) {
        // Each plane has its own draw state, but the context still has that of the plane before.
        // Marking everything makes the first draw send the new state in full.
        Shim3DDirtySet_MarkAll(&dirty_);
        for (uint32_t sample = 0; sample < samples_.size(); sample++) {
            if (!DrawSample(plane, sample)) {
                // When reading, this leaves the caller's memory untouched, because nothing is
                // copied there until all planes are drawn. A write through a copy likewise never
                // reaches the target.
                return;
            }
        }
    }
    if (IsReading()) {
        for (uint32_t sample = 0; sample < samples_.size(); sample++) {
            renderOps.ReadSurfaceBox({sampleSurfaces_[sample], 0, 0}, samples_[sample],
                                     WholeBox(samples_[sample].extent));
        }
    } else if (working_.surfaceId != target_.surfaceId) {
        // Only the mip level and face that were drawn are copied back. The rest of the working
        // copy was never filled.
        shim3D.ops->PredCopyRegion(
            cid_, *planes_[0].state, &dirty_, working_, target_,
            WholeBox(SVGA3dExtent_MipLevel(surface_.extent, target_.mipLevel)));
    }
}

}  // namespace

void Shim3D_WriteMultisample(std::span<const MKSRenderImageMap> samples,
                             const MKSRenderImageId& dst) {
    // The temporary is destroyed at the end of this statement, so its context, views and surfaces
    // are gone when the function returns.
    Transfer(Direction::Write, dst, samples).Run();
}

void Shim3D_ReadMultisample(const MKSRenderImageId& src,
                            std::span<const MKSRenderImageMap> samples) {
    Transfer(Direction::Read, src, samples).Run();
}
