/*
 * Finds out which faults and peculiarities the host's GL driver has and records them in
 * glManager.quirks. GLQuirk_Check first hides extensions that the configuration or the vendor
 * rules out, then probes the driver or reuses the answers of an earlier probe of the same
 * renderer. The order matters, because several probes are skipped when their extension is hidden.
 * A GL context must be current, and glManager's vendor flags and textureSwizzle must already be
 * set.
 */
#include "mks/renderers/gl/glQuirk.h"

#include <map>
#include <string>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glManagerUtil.h"
#include "mks/renderers/gl/glQuirkProbe.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/vmgl.h"

namespace {

// Lives as long as the process, so a renderer that is started again doesn't repeat the probes.
std::map<std::string, GLQuirks> known;  // by renderer string

void Disable(VMGLExtension* extension, const char* reason) {
    // Nothing is logged for an extension that the driver lacks anyway.
    if (extension->present) {
        extension->present = false;
        Log("GLQuirk: %s\n", reason);
    }
}

// -1 asks the driver, other values say it.
template <typename Probe>
bool Decide(int32_t setting, bool canProbe, Probe probe) {
    // 0 gives false and 1 gives true without a probe, even when canProbe is false. At -1 the &&
    // keeps the probe from running where what it needs is absent.
    return setting == -1 ? canProbe && probe() : setting > 0;
}

bool Report(bool isFaulty, const char* fault) {
    if (isFaulty) {
        Log("GLQuirk: The host GL driver %s Will apply its workaround.\n", fault);
    }
    return isFaulty;
}

GLQuirks Probe() {
    const MKSConfig& config = mks.config;
    const bool hasViews = vmGL_ARB_texture_view.present && vmGL_ARB_texture_storage.present;
    const bool hasBits = vmGL_ARB_shader_bit_encoding.present;
    GLQuirks quirks;
    quirks.avoidGetTextureSubImage =
        Report(vmGL_ARB_get_texture_sub_image.present && GLQuirkProbe_GetTextureSubImageFails(),
               "reads parts of textures wrongly.");
    // True is the good answer here, so the report below is negated. Without views there is nothing
    // that could go wrong.
    quirks.allowTextureViewMaxLevel =
        !hasViews || Decide(config.glAllowNvidiaBuggyTextureViewMaxLevel, true,
                            GLQuirkProbe_ViewsKeepToTheirLevels);
    Report(!quirks.allowTextureViewMaxLevel, "has the TextureViewMaxLevel bug.");
    quirks.buggySRGBView =
        Report(Decide(config.glBuggySRGBView, hasViews, GLQuirkProbe_SRGBViewsSwapChannels),
               "has the BuggySRGBView issue.");
    quirks.buggySRGBCopy = Report(
        Decide(config.glBuggySRGBCopy, vmGL_ARB_copy_image.present, GLQuirkProbe_SRGBCopiesFail),
        "has the BuggySRGBCopy issue.");
    quirks.buggyScissorIndexed =
        Report(vmGL_ARB_viewport_array.present && GLQuirkProbe_IndexedScissorFails(),
               "has the glScissorIndexed() bug.");
    // A setting above 0 makes this true although GLQuirk_Check has hidden the extension by then.
    // On NVIDIA at -1 the hidden extension makes it false without a probe.
    quirks.buggyCopyImageAfterClear =
        Report(Decide(config.glHasBuggyCopyImage, vmGL_ARB_copy_image.present,
                      GLQuirkProbe_CopyAfterClearFails),
               "fails glCopyImageSubData after glClearBuffer.");
    // Comes from the configuration alone; no probe looks for it.
    quirks.nvidiaGpuFreezingBug = config.glHasNvidiaGpuFreezingBug;
    quirks.vertexIDIncludesBaseVertex = GLQuirkVertexIDIncludesBaseVertex();
    quirks.uintBitwiseIssue =
        Report(hasBits && GLQuirkProbe_UintBitwiseFails(), "has the uint bitwise operator issue.");
    quirks.buggyGLSLMix = Report(Decide(config.glHasBuggyGLSLMix, hasBits, GLQuirkProbe_MixFails),
                                 "has a buggy GLSL mix().");
    quirks.buggyProvokingVertexLines = Report(
        Decide(config.glWorkaroundBuggyProvVertex, true, GLQuirkProbe_LinesIgnoreFirstVertex),
        "does not respect provoking vertex for lines.");
    quirks.buggyPointSpritePixelShader = config.glWorkaroundBuggyPointSpritePixelShader > 0;
    // Without texture swizzle no probe runs and the color counts as swizzled.
    quirks.borderColorSwizzled = !glManager.textureSwizzle || GLQuirkProbe_BorderColorIsSwizzled();
    Report(!quirks.borderColorSwizzled, "does NOT swizzle texture border color.");
    quirks.shadowArrayOffsetType = GLQuirkProbe_GetShadowArrayOffsetType();
    quirks.noIntegerColorWithD16 =
        Report(GLQuirkProbe_IntegerColorWithD16Fails(),
               "does NOT support SINT/UINT color and D16 depth format combinations.");
    return quirks;
}

}  // namespace

void GLQuirk_Check() {
    const MKSConfig& config = mks.config;
    // Both -1 and 1 disable the extension; only 0 keeps it.
    if (config.glHasBuggyClearTexture != 0) {
        Disable(&vmGL_ARB_clear_texture,
                config.glHasBuggyClearTexture > 0
                    ? "Honored the config option to disable GL_ARB_clear_texture extension."
                    : "Disabling buggy GL_ARB_clear_texture extension by default.");
    }
    if (config.glHasBuggyCopyImage > 0) {
        Disable(&vmGL_ARB_copy_image,
                "Honored the config option to disable GL_ARB_copy_image extension.");
    } else if (config.glHasBuggyCopyImage == -1 && glManager.isNVIDIA) {
        Disable(&vmGL_ARB_copy_image, "Disabling buggy nVidia GL_ARB_copy_image extension.");
    }
    if (glManager.isAMD && config.glHasAMDBuggyBaseInstance != 0) {
        Disable(&vmGL_ARB_base_instance, "Disabling buggy AMD GL_ARB_base_instance extension.");
    }

    const auto* const text = reinterpret_cast<const char*>(_vmglGetString(GL_RENDERER));
    // glGetString gives null on an error, and a std::string can't be made from that.
    const std::string name = text ? text : "";
    const auto found = known.find(name);
    if (found != known.end()) {
        Log("%s: GLManager has GLQuirk info for gpu %s, only set up untestable quirks.\n",
            "GLQuirk_Check", name.c_str());
        // Replaces all quirks. The remembered ones were stored before noDrawTransformFeedback was
        // set, so that one is worked out below for both branches.
        glManager.quirks = found->second;
    } else {
        glManager.quirks = Probe();
        known.emplace(name, glManager.quirks);
        Log("%s: Collected GLQuirk on gpu %s\n", "GLQuirk_Check", name.c_str());
    }
    // Mesa's software drivers draw nothing when a vertex has several attributes.
    glManager.quirks.noDrawTransformFeedback =
        config.glHasAmdBuggyDrawTF > 0 || name.starts_with("llvmpipe") || name == "softpipe";
    if (glManager.quirks.noDrawTransformFeedback) {
        Log("GLQuirk: Disabling buggy glDrawTransformFeedback().\n");
    }
    // Stands outside the branches so that remembered quirks hide the extension as well, not just
    // freshly probed ones.
    if (glManager.quirks.buggyCopyImageAfterClear) {
        vmGL_ARB_copy_image.present = false;
    }
}
