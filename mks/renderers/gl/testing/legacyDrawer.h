// Draws cases of legacy contexts (mks/lib/stateFFP/testing/legacyCases.h) and looks at the pixels.
// Where they are drawn is up to the test: with the render operations, or by a guest's commands.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "lib/svga/svga3dState.h"
#include "mks/lib/vmgi/testing/shaderCases.h"
#include "mks/renderers/gl/testing/glCaseTexture.h"
#include "mks/renderers/mksRenderTypes.h"

inline constexpr GLCaseFormats kLegacyTextureFormats = {
    SVGA3D_A8R8G8B8, {16, 8, 0, 24}, SVGA3D_ARGB_S23E8};

class LegacyDevice {
  public:
    virtual ~LegacyDevice() = default;

    // Surfaces live as long as the device. `bind` has one of SVGA3dSurfaceFlags.
    virtual uint32_t DefineTarget(uint32_t format, uint32_t width, uint32_t height,
                                  uint64_t bind) = 0;
    virtual uint32_t DefineBuffer(std::span<const std::byte> contents, uint64_t bind) = 0;
    virtual uint32_t DefineTexture(const VMGITestTexture& texture) = 0;
    // An id is used once.
    virtual void DefineShader(uint32_t id, SVGALegacyStage stage,
                              std::span<const uint32_t> tokens) = 0;

    // The state is complete, with the ids above.
    virtual void Clear(const SVGALegacyContextState& state, uint32_t flags, uint32_t color,
                       float depth) = 0;
    virtual void Draw(const SVGALegacyContextState& state,
                      std::span<const MKSRenderVertexDecl> decls,
                      std::span<const uint32_t> divisors, const MKSRenderPrimitiveRange& range) = 0;

    // A target of 32 bits a pixel, row by row.
    virtual std::vector<uint32_t> ReadTarget(uint32_t target) = 0;
};

class LegacyDrawer {
  public:
    LegacyDrawer(const ShaderCase& test, LegacyDevice* device);  // clears

    void Draw(const ShaderCaseDraw& draw);
    void DrawAll() {
        for (const ShaderCaseDraw& draw : test_.draws) {
            Draw(draw);
        }
    }
    uint32_t Target() const { return color_; }
    std::vector<uint32_t> Read() const { return device_->ReadTarget(color_); }
    // The pixels that the case names.
    void Check() const;
    // All of them, but for some that lie on edges. What was drawn is left behind if more differ.
    void CheckPicture(const std::string& path) const;

  private:
    void SetTargets(SVGALegacyContextState* state) const;
    void DrawMesh(const ShaderCaseSettings& settings, const SVGALegacyContextState& state);
    uint32_t DefineVertices(const ShaderCaseDraw& draw, std::span<const std::string> names);
    void DefineShader(const ShaderCaseStage& stage, SVGALegacyStage kind, uint32_t id);

    const ShaderCase& test_;
    LegacyDevice* device_;
    uint32_t color_;
    uint32_t depth_;
    uint32_t shaders_ = 0;
};

// A texture stage's constant isn't a state of these guests.
bool LegacyDrawer_HasStageConstants(const ShaderCase& test);
