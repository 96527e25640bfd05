// A LegacyDevice that calls the renderer itself. Between MKSRenderOps_InstallRenderer and its end,
// with the MKS lock held.
#pragma once

#include <cstring>
#include <vector>

#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/gl/testing/legacyDrawer.h"
#include "mks/renderers/mksRenderOps.h"

// Owns one renderer context and the surfaces defined through it. Each Define call for a surface
// passes the new id through Keep, so that the destructor can destroy it. Clear and Draw hand over
// the complete state every time and keep nothing of it here.
class LegacyRenderOps : public LegacyDevice {
  public:
    LegacyRenderOps() : cid_(mksRenderOps.active.CreateContext()) {}
    ~LegacyRenderOps() override {
        // The context goes first, while the surfaces that its draws used still exist.
        mksRenderOps.active.DestroyContext(cid_);
        for (const uint32_t sid : surfaces_) {
            MKSRenderOps_DestroySurface(sid);
        }
    }

    uint32_t DefineTarget(uint32_t format, uint32_t width, uint32_t height,
                          uint64_t bind) override {
        return Keep(MKSRenderOps_DefineSurface({.format = format,
                                                .extent = {width, height, 1},
                                                .usageClass = MKS_SURFACE_GUEST,
                                                .flags = MKSRenderOps_SurfaceFlagsFromSVGA(bind)}));
    }
    uint32_t DefineBuffer(std::span<const std::byte> contents, uint64_t bind) override {
        return Keep(GLCase_DefineBuffer(contents, MKSRenderOps_SurfaceFlagsFromSVGA(bind)));
    }
    uint32_t DefineTexture(const VMGITestTexture& texture) override {
        return Keep(GLCase_DefineTexture(texture, kLegacyTextureFormats).sid);
    }
    void DefineShader(uint32_t id, SVGALegacyStage stage,
                      std::span<const uint32_t> tokens) override {
        // The renderer takes bytes, while the tokens are 32-bit words: 10 tokens are 40 bytes.
        mksRenderOps.active.DefineShader(
            cid_, id, stage, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * 4});
    }
    void Clear(const SVGALegacyContextState& state, uint32_t flags, uint32_t color,
               float depth) override {
        // The clear covers one rectangle, the viewport, so the state's viewport has to span
        // whatever is to be cleared.
        const MKSRenderRect& all = state.viewport;
        mksRenderOps.active.ClearLegacy(cid_, state, Changes(), flags, color, 0, depth, {&all, 1});
    }
    void Draw(const SVGALegacyContextState& state, std::span<const MKSRenderVertexDecl> decls,
              std::span<const uint32_t> divisors, const MKSRenderPrimitiveRange& range) override {
        mksRenderOps.active.DrawPrimitives(cid_, state, Changes(), decls, 0, divisors, {&range, 1});
    }
    std::vector<uint32_t> ReadTarget(uint32_t target) override {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({target, 0, 0}, MKS_MAP_READ, &map);
        const Svga3dExtent extent = map.extent;
        std::vector<uint32_t> pixels(size_t{extent.width} * extent.height);
        // Mapped rows may be padded, whereas callers index the result as y * width + x. With a
        // width of 100 and a pitch of 512, row 2 is read from byte 1024 and lands at pixel 200.
        for (uint32_t y = 0; y < extent.height; y++) {
            std::memcpy(&pixels[size_t{y} * extent.width], map.data + y * map.rowPitch,
                        extent.width * sizeof pixels[0]);
        }
        mksRenderOps.active.UnmapImage(&map);
        return pixels;
    }

  private:
    // Everything counts as changed on each call, since nobody here tracks what differs from the
    // call before. With fewer marks the renderer could go on using state of an earlier draw.
    static SVGALegacyDirtySet Changes() {
        SVGALegacyDirtySet changes;
        SVGA3dState_MarkAllChanged(&changes);
        return changes;
    }
    uint32_t Keep(uint32_t sid) {
        surfaces_.push_back(sid);
        return sid;
    }

    uint32_t cid_;
    std::vector<uint32_t> surfaces_;
};
