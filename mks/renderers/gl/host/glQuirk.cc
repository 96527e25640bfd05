/*
 * Decides which faults the renderer must work around on the current driver, and leaves the answers
 * in glManager.quirks. Extensions that the settings or the vendor rule out are switched off first,
 * because the probing that follows looks at their present flags. The probes run once for a
 * renderer string, and later checks with the same string take the stored answers. Two steps come
 * after that on both paths: the transform feedback quirk is worked out anew, and a copy fault that
 * was found switches its extension off.
 */
#include "mks/renderers/gl/host/glQuirk.h"

#include <map>
#include <string>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/host/glQuirkProbe.h"
#include "mks/renderers/gl/host/vmgl.h"

namespace {

// Whole answers are kept, including those that came from the settings, so a later change of these
// settings has no effect for a renderer that is already here.
std::map<std::string, GLQuirks> known;  // by renderer string

// Logs only when there was something to switch off.
void Disable(VMGLExtension* extension, const char* message) {
    if (extension->present) {
        extension->present = false;
        Log("%s", message);
    }
}

// -1 asks the driver, other values say it.
template <typename Probe>
bool Decide(int32_t setting, bool canProbe, Probe probe) {
    // At -1 a driver that can't be probed counts as having answered no. A setting above 0 says yes
    // even without the extension, and 0 says no without running the probe.
    return setting == -1 ? canProbe && probe() : setting > 0;
}

// Hands its argument back, so that an answer can be logged while it is stored.
bool Report(bool isFaulty, const char* message) {
    if (isFaulty) {
        Log("%s", message);
    }
    return isFaulty;
}

GLQuirks Probe() {
    const MKSConfig& config = mks.config;
    const bool hasViews = vmGL_ARB_texture_view.present && vmGL_ARB_texture_storage.present;
    const bool hasBits = vmGL_ARB_shader_bit_encoding.present;
    GLQuirks quirks;
    // The extension is looked at first, since the probe calls a function that may not exist
    // without it. The same order holds below.
    quirks.avoidGetTextureSubImage =
        Report(vmGL_ARB_get_texture_sub_image.present && GLQuirkProbe_GetTextureSubImageFails(),
               "GLQuirk: Disabling getTexSubImage usage.\n");
    // Here true is the good answer, against the sense of its neighbours: a setting above 0 allows
    // the maximum level, and 0 asks for the workaround. Without views there is nothing to work
    // around.
    quirks.allowTextureViewMaxLevel =
        !hasViews || Decide(config.glAllowNvidiaBuggyTextureViewMaxLevel, true,
                            GLQuirkProbe_ViewsKeepToTheirLevels);
    // Called for its message alone, as the flag has the opposite sense.
    Report(!quirks.allowTextureViewMaxLevel,
           "GLQuirk: The host GL driver has the TextureViewMaxLevel bug.  Will apply its "
           "workaround.\n");
    quirks.buggySRGBView = Report(
        Decide(config.glBuggySRGBView, hasViews, GLQuirkProbe_SRGBViewsSwapChannels),
        "GLQuirk: The host GL driver has the BuggySRGBView issue.  Will apply its workaround.\n");
    quirks.buggySRGBCopy = Report(
        Decide(config.glBuggySRGBCopy, vmGL_ARB_copy_image.present, GLQuirkProbe_SRGBCopiesFail),
        "GLQuirk: The host GL driver has the BuggySRGBCopy issue.  Will apply its workaround.\n");
    quirks.buggyScissorIndexed =
        Report(vmGL_ARB_viewport_array.present && GLQuirkProbe_IndexedScissorFails(),
               "GLQuirk: The host GL driver has the glScissorIndexed() bug.  Will use only the "
               "0-th scissor box to fix this issue partially.\n");
    // When GLQuirk_Check has already switched the extension off for NVIDIA at -1, no probe runs
    // and this stays false; the extension is off all the same.
    quirks.buggyCopyImageAfterClear =
        Report(Decide(config.glHasBuggyCopyImage, vmGL_ARB_copy_image.present,
                      GLQuirkProbe_CopyAfterClearFails),
               "GLQuirk: The host GL driver fails glCopyImageSubData after glClearBuffer. "
               "Disabling ARB_copy_image.\n");
    quirks.nvidiaGpuFreezingBug = config.glHasNvidiaGpuFreezingBug;
    // Logs its own finding, so it needs no Report.
    quirks.vertexIDIncludesBaseVertex = GLQuirkVertexIDIncludesBaseVertex();
    quirks.uintBitwiseIssue =
        Report(hasBits && GLQuirkProbe_UintBitwiseFails(),
               "GLQuirk: Host has the uint bitwise operator issue.  Will apply the workaround.\n");
    // The probe's shader makes its numbers and conditions with the bit encoding functions, so it
    // can't be asked without them.
    quirks.buggyGLSLMix =
        Report(Decide(config.glHasBuggyGLSLMix, hasBits, GLQuirkProbe_MixFails),
               "GLQuirk: The host GL driver has a buggy GLSL mix(). Will apply its workaround.\n");
    quirks.buggyProvokingVertexLines = Report(
        Decide(config.glWorkaroundBuggyProvVertex, true, GLQuirkProbe_LinesIgnoreFirstVertex),
        "GLQuirk: The host GL driver does not respect provoking vertex for lines. Will apply its "
        "workaround.\n");
    quirks.buggyPointSpritePixelShader = config.glWorkaroundBuggyPointSpritePixelShader > 0;
    // Without texture swizzles the probe has nothing to set, and the usual behaviour is assumed.
    quirks.borderColorSwizzled = !glManager.textureSwizzle || GLQuirkProbe_BorderColorIsSwizzled();
    Report(!quirks.borderColorSwizzled,
           "GLQuirk: The host GL driver does NOT swizzle texture border color.\n");
    quirks.shadowArrayOffsetType = GLQuirkProbe_GetShadowArrayOffsetType();
    quirks.noIntegerColorWithD16 = Report(GLQuirkProbe_IntegerColorWithD16Fails(),
                                          "GLQuirk: The host GL driver does NOT support SINT/UINT "
                                          "color and D16 depth format combinations.\n");
    return quirks;
}

}  // namespace

void GLQuirk_Check() {
    const MKSConfig& config = mks.config;
    // Every value but 0 switches it off, the default of -1 too; the sign only chooses the message.
    if (config.glHasBuggyClearTexture != 0) {
        Disable(
            &vmGL_ARB_clear_texture,
            config.glHasBuggyClearTexture > 0
                ? "GLQuirk: Honored the config option to disable GL_ARB_clear_texture extension.\n"
                : "GLQuirk: Disabling buggy GL_ARB_clear_texture extension by default.\n");
    }
    // Above 0 it is off on every GPU, at -1 on NVIDIA's without a probe, and 0 keeps it even
    // there.
    if (config.glHasBuggyCopyImage > 0) {
        Disable(&vmGL_ARB_copy_image,
                "GLQuirk: Honored the config option to disable GL_ARB_copy_image extension.\n");
    } else if (config.glHasBuggyCopyImage == -1 && glManager.isNVIDIA) {
        Disable(&vmGL_ARB_copy_image,
                "GLQuirk: Disabling buggy nVidia GL_ARB_copy_image extension.\n");
    }
    if (glManager.isAMD && config.glHasAMDBuggyBaseInstance != 0) {
        Disable(&vmGL_ARB_base_instance,
                "GLQuirk: Disabling buggy AMD GL_ARB_base_instance extension.\n");
    }

    const auto* const text = reinterpret_cast<const char*>(_vmglGetString(GL_RENDERER));
    // The driver may return null, from which a std::string must not be made. The name is then
    // empty and still serves as a key.
    const std::string name = text ? text : "";
    const auto found = known.find(name);
    if (found != known.end()) {
        Log("%s: GLManager has GLQuirk info for gpu %s, only set up untestable quirks.\n",
            "GLQuirk_Check", name.c_str());
        glManager.quirks = found->second;
    } else {
        glManager.quirks = Probe();
        // Stored before noDrawTransformFeedback is set, so the stored copy doesn't have it and
        // each check works it out from the setting and the name.
        known.emplace(name, glManager.quirks);
        Log("%s: Collected GLQuirk on gpu %s\n", "GLQuirk_Check", name.c_str());
    }
    // Mesa's software drivers draw nothing when a vertex has several attributes.
    glManager.quirks.noDrawTransformFeedback =
        config.glHasAmdBuggyDrawTF > 0 || name.starts_with("llvmpipe") || name == "softpipe";
    if (glManager.quirks.noDrawTransformFeedback) {
        Log("GLQuirk: Disabling buggy glDrawTransformFeedback().\n");
    }
    // Stands after both branches, so that a remembered answer switches the extension off just as a
    // fresh one does.
    if (glManager.quirks.buggyCopyImageAfterClear) {
        vmGL_ARB_copy_image.present = false;
    }
}
