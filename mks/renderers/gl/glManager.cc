/*
 * Measures what the current GL context can do, records it in glManager, starts the modules that
 * draw, and takes everything down again. GLManager_Init resets the struct, reads the vendor
 * strings, checks limits and extensions, and then starts the modules. The order matters, since
 * later stages read what earlier ones stored: FillGLSLTarget copies limits, quirks and vendor
 * flags for the shaders. A refusal at any of these stages ends in GLManager_Exit, which puts the
 * struct back to its defaults. Between start and stop, other code finds its objects here by id and
 * marks in the dirty set what has to be sent again.
 */
#include "mks/renderers/gl/glManager.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glDraw.h"
#include "mks/renderers/gl/glDrawOps.h"
#include "mks/renderers/gl/glDrawParts.h"
#include "mks/renderers/gl/glSampler.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/host/llvmOptions.h"
#include "mks/renderers/gl/shaders/glPrograms.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glChangeMap.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glSurfaceTexture.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"
#include "mks/renderers/gl/video/glVideo.h"

// Holds its defaults before GLManager_Init and after GLManager_Exit. The vectors are empty then,
// so lookups by id return null.
GLManager glManager;

namespace {

constexpr uint32_t kMinCombinedUnits = 20;
// With fewer viewports DX10 stays on and the log says so. Too few combined texture units, in
// contrast, stop the start.
constexpr uint32_t kGuestViewports = 16;
constexpr uint32_t kMaxConstantBuffers = 14;  // that a guest may use

// A query that fails leaves value untouched, so a name that the context doesn't know reads as 0.
// Negative answers become 0 as well: the cast alone would turn -1 into 4294967295. The GL error
// stays pending, and callers that care have to drain it.
uint32_t GetLimit(GLenum name) {
    GLint value = 0;
    _vmglGetIntegerv(name, &value);
    return static_cast<uint32_t>(std::max(value, 0));
}

// Goes through the whole list instead of stopping at the first gap, so that one log names
// everything that is missing.
bool HasAll(std::initializer_list<const VMGLExtension*> extensions, const char* prefix) {
    bool hasAll = true;
    for (const VMGLExtension* extension : extensions) {
        if (!extension->present) {
            Log("%sRequired extension %s is missing.\n", prefix, extension->name);
            hasAll = false;
        }
    }
    return hasAll;
}

// Needs maxViewports, so it runs after that has been read. DX10.1 is looked at only once DX10 has
// passed, hence dx10_1 implies dx10. On the early return both keep the false that GLManager_Init
// gave them.
void CheckDX10() {
    if (mks.config.glIsCrashingBroadwellMac > 0) {
        return;
    }
    glManager.dx10 = HasAll(
        {&vmGL_ARB_blend_func_extended, &vmGL_ARB_sampler_objects, &vmGL_ARB_shader_bit_encoding,
         &vmGL_ARB_timer_query, &vmGL_ARB_transform_feedback2, &vmGL_ARB_transform_feedback3},
        "GLManagerDX10: ");
    if (!glManager.dx10) {
        Log("Required DX10 extensions missing, DX10 support disabled.\n");
        return;
    }
    if (!vmGL_ARB_texture_view.present) {
        Log("GLManager: Missing accelerated texture views, perfomance may be poor in some "
            "cases.\n");
    }
    if (!vmGL_ARB_viewport_array.present) {
        Log("GLManager: Missing multiple viewport extension.\n");
    }
    // Without the viewport extension maxViewports is still 1, so this message follows the one
    // above it.
    if (glManager.maxViewports < kGuestViewports) {
        Log("GLManager: Not enough viewports supported (need %d). DX10 will not be fully "
            "supported.\n",
            kGuestViewports);
    }
    glManager.dx10_1 = HasAll(
        {&vmGL_ARB_texture_gather, &vmGL_ARB_draw_buffers_blend, &vmGL_ARB_texture_cube_map_array,
         &vmGL_ARB_sample_shading, &vmGL_ARB_texture_query_lod, &vmGL_ARB_stencil_texturing},
        "GLManagerDX10.1: ");
    if (!glManager.dx10_1) {
        Log("Required DX10.1 extensions missing, DX10.1 support disabled.\n");
    }
}

// A result of 1 means no multisampling, and GLManager_GetRenderCaps then withholds SM4.1 even if
// dx10_1 is set.
uint32_t GetMaxSamples() {
    if (!mks.config.glUseMultisample) {
        return 1;
    }
    const uint32_t limit = GetLimit(GL_MAX_SAMPLES);
    uint32_t samples = 16;
    // Ends at the largest power of two within the limit, 16 at most: a limit of 6 goes 16, 8, 4,
    // and a limit of 32 stays at 16. Counting a limit of 0 as 1 makes the loop stop at 1 instead
    // of running on at 0 for ever.
    while (samples > std::max(limit, 1U)) {
        samples /= 2;
    }
    Log("GLManager: Host supports %dx multisampling.\n", samples);
    return samples;
}

// The vertices of a polyline travel as uniforms, and come out of one geometry shader.
uint32_t GetLineStippleVertices() {
    const uint32_t uniforms = GetLimit(GL_MAX_GEOMETRY_UNIFORM_COMPONENTS);
    const uint32_t components = GetLimit(GL_MAX_GEOMETRY_TOTAL_OUTPUT_COMPONENTS);
    const uint32_t vertices = GetLimit(GL_MAX_GEOMETRY_OUTPUT_VERTICES);
    Log("GLManager: Host supports %d total geometry output components.\n", components);
    Log("GLManager: Host supports %d geometry output vertices.\n", vertices);
    Log("GLManager: Host supports %d geometry uniform components.\n", uniforms);
    // A vertex takes four components, and 128 are kept out of the count: 1024 uniform components
    // give 224 vertices. With 128 or fewer the unsigned subtraction would wrap to a huge number,
    // so the result is 0.
    const uint32_t fromUniforms = uniforms > 128 ? (uniforms - 128) / 4 : 0;
    // Each vertex that comes out costs 5 components. With 1024 of them, 204 vertices fit, which is
    // the result if the uniforms allow 224 and the host 256 output vertices. One failed query
    // makes it 0.
    const uint32_t count = std::min(fromUniforms, std::min(components / 5, vertices));
    Log("GLManager: Host is capable of HQ line stipple emulation with %d vertices per draw.\n",
        count);
    return count;
}

// False, with the reason in the log, when the host won't do.
bool GLManagerCheckCaps() {
    // A refusal further down leaves the fields that are already filled as they are. GLManager_Init
    // clears them by way of GLManager_Exit.
    if (!VMGL_VersionAtLeast(3, 2)) {
        Log("GLManager: Your host does not have OpenGL %d.%d support. 3D will be disabled.\n", 3,
            2);
        return false;
    }
    if (!HasAll({&vmGL_ARB_instanced_arrays}, "GLManager: ")) {
        return false;
    }
    // Goes straight into the shader target. FillGLSLTarget doesn't set it again, but relies on it
    // for buggyUndefined.
    glManager.glsl.version400 = VMGL_GLSLVersionAtLeast(400);
    if (!VMGL_GLSLVersionAtLeast(150)) {
        Log("GLManager: Shader Version 1.50 not supported\n");
        return false;
    }
    Log(glManager.glsl.version400 ? "GLManager: Shader Version 4.00 supported\n"
                                  : "GLManager: Shader Version 1.50 supported\n");
    glManager.combinedTextureUnits = GetLimit(GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS);
    if (glManager.combinedTextureUnits < kMinCombinedUnits) {
        Log("GLManager: Not enough texture images supported (need %d).\n", kMinCombinedUnits);
        return false;
    }
    glManager.maxSamples = GetMaxSamples();
    if (vmGL_ARB_blend_func_extended.present) {
        Log("GLManager: Host supports %d dual-source blend draw buffers.\n",
            GetLimit(GL_MAX_DUAL_SOURCE_DRAW_BUFFERS));
    }
    if (vmGL_ARB_viewport_array.present) {
        // Asked only with the extension. Otherwise the default of 1 stands, which plain GL 3.2
        // offers.
        glManager.maxViewports = std::max(GetLimit(GL_MAX_VIEWPORTS), 1U);
        Log("GLManager: Host supports %d viewports.\n", glManager.maxViewports);
    }
    if (vmGL_ARB_sampler_objects.present) {
        Log("GLManager: Using sampler objects.\n");
    }
    if (vmGL_ARB_texture_view.present) {
        Log("GLManager: Using texture views.\n");
    }
    glManager.noUBOsAbove14 = mks.config.glBuggyKeplerUBO > 0;
    if (glManager.noUBOsAbove14) {
        Log("GLManager: Not using UBOs in shaders if more than %d constant buffers are bound. "
            "Performance may be slow in those cases\n",
            kMaxConstantBuffers);
    }
    const uint32_t bindings = GetLimit(GL_MAX_UNIFORM_BUFFER_BINDINGS);
    const uint32_t vertexBlocks = GetLimit(GL_MAX_VERTEX_UNIFORM_BLOCKS);
    const uint32_t fragmentBlocks = GetLimit(GL_MAX_FRAGMENT_UNIFORM_BLOCKS);
    const uint32_t geometryBlocks = GetLimit(GL_MAX_GEOMETRY_UNIFORM_BLOCKS);
    // Binding points are one set for all stages, so each stage gets an equal share; with three
    // stages, 36 bindings give 12. The block limits are per stage, and the smallest of them
    // counts, so that one number holds for every stage.
    glManager.maxUniformBlocks = std::min({vertexBlocks, fragmentBlocks, geometryBlocks,
                                           bindings / GLSL_STAGES, GLSL_CONSTANT_BUFFERS});
    Log("GLManager: Host supports %d uniform buffers %d vertex blocks %d fragment blocks and %d "
        "geometry blocks\n",
        bindings, vertexBlocks, fragmentBlocks, geometryBlocks);
    Log("GLManager: Host supports %d byte uniform blocks.\n", GetLimit(GL_MAX_UNIFORM_BLOCK_SIZE));
    // A failed query gives 0, which is no alignment. 1 means that every offset will do.
    glManager.uniformBufferOffsetAlignment =
        std::max(GetLimit(GL_UNIFORM_BUFFER_OFFSET_ALIGNMENT), 1U);
    Log("GLManager: Uniform buffer offset alignment is %d bytes.\n",
        glManager.uniformBufferOffsetAlignment);
    if (vmGL_ARB_texture_buffer_range.present) {
        glManager.textureBufferOffsetAlignment =
            std::max(GetLimit(GL_TEXTURE_BUFFER_OFFSET_ALIGNMENT), 1U);
    }
    glManager.lineStippleVertices = GetLineStippleVertices();
    if (mks.config.glEmulatePointSprite) {
        Log("GLManager: Emulating point sprites with quads.\n");
    }
    // The outcome doesn't decide the start: a host without DX10 carries on with dx10 false.
    CheckDX10();
    if (GetLimit(GL_MAX_CLIP_DISTANCES) < kGLClipDistances) {
        Log("GLManager: Too few clip distances supported\n");
        return false;
    }
    if (GetLimit(GL_MAX_DRAW_BUFFERS) < kGLDrawBuffers) {
        Log("GLManager: Too few draw buffers supported\n");
        return false;
    }
    // The mask exists from GL 3.2 on, which has been required above. StartModules and
    // FillGLSLTarget use the result.
    glManager.compatibilityProfile =
        (GetLimit(GL_CONTEXT_PROFILE_MASK) & GL_CONTEXT_COMPATIBILITY_PROFILE_BIT) != 0;
    Log("GLManager: using %s profile\n", glManager.compatibilityProfile ? "compatibility" : "core");
    // The stride limit can be asked from GL 4.4 on. An older context would answer with an error
    // and thus 0, so the default of 2048 is kept for it.
    glManager.gl44 = VMGL_VersionAtLeast(4, 4);
    if (glManager.gl44) {
        glManager.maxVertexAttribStride = GetLimit(GL_MAX_VERTEX_ATTRIB_STRIDE);
    }
    Log("GLManager: maxVertAttrStride = %d\n", glManager.maxVertexAttribStride);
    glManager.maxVertexAttribs = GetLimit(GL_MAX_VERTEX_ATTRIBS);
    Log("GLManager: max vertex attributes = %d.\n", glManager.maxVertexAttribs);
    // -1 leaves the host's number in place.
    if (mks.config.glMaxVertexAttrs != -1) {
        glManager.maxVertexAttribs = static_cast<uint32_t>(mks.config.glMaxVertexAttrs);
        Log("GLManager: override max vertex attribute = %d.\n", glManager.maxVertexAttribs);
    }
    // Comes after the override, so that neither the host nor the configuration can push the number
    // past SHIM3D_MAX_ELEMENTS.
    glManager.maxVertexAttribs = std::min(glManager.maxVertexAttribs, SHIM3D_MAX_ELEMENTS);
    return true;
}

// Reads only strings, so it can run before any limit is known. FillGLSLTarget needs
// drawsWithProcessor later, so this has to come before StartModules.
void CheckVendor() {
    glManager.isNVIDIA = VMGL_VendorContains("NVIDIA");
    glManager.isIntel = VMGL_VendorContains("Intel");
    glManager.isAMD = VMGL_VendorContains("ATI Tech") || VMGL_VendorContains("AMD");
    glManager.drawsWithProcessor = VMGL_RendererContains("llvmpipe") ||
                                   VMGL_RendererContains("softpipe") ||
                                   VMGL_RendererContains("Software");
    glManager.isIntelHD3000 = glManager.isIntel && VMGL_RendererContains("HD Graphics 3000");
}

// Vendor and renderer must both match, which is narrower than drawsWithProcessor: Mesa with an
// llvmpipe renderer is not refused here, and goes on as a host that draws with the processor.
bool IsRefusedDriver() {
    const bool isSoftware =
        (VMGL_VendorContains("Zorvan") &&
         (VMGL_RendererContains("SVGA3D") || VMGL_RendererContains("llvmpipe"))) ||
        (VMGL_VendorContains("Mesa") && VMGL_RendererContains("Software"));
    if (isSoftware && !mks.config.glAllowSoftwareAndZorvanDrivers) {
        Log("Disabling GL due to software/Zorvan card found.\n");
        return true;
    }
    return false;
}

void ReadTextureUnits() {
    // The order of this list has to agree with the VMGI_PROGRAM_ numbers by which the array is
    // read below: vertex, pixel, geometry.
    glManager.textureUnits = {GetLimit(GL_MAX_VERTEX_TEXTURE_IMAGE_UNITS),
                              GetLimit(GL_MAX_TEXTURE_IMAGE_UNITS),
                              GetLimit(GL_MAX_GEOMETRY_TEXTURE_IMAGE_UNITS)};
    Log("GLManager: Host supports %d vertex texture units, %d fragment texture units, %d geometry "
        "texture units and %d combined texture units.\n",
        glManager.textureUnits[VMGI_PROGRAM_VERTEX], glManager.textureUnits[VMGI_PROGRAM_PIXEL],
        glManager.textureUnits[VMGI_PROGRAM_GEOMETRY], glManager.combinedTextureUnits);
}

// Takes copies, so a field of glManager that changes afterwards doesn't reach the shaders. The
// limits, the quirks and textureSwizzle must therefore be final before this call.
void FillGLSLTarget() {
    const GLQuirks& quirks = glManager.quirks;
    GLSLTarget& target = glManager.glsl;
    target.rendersSignedNormalized = glManager.gl44;
    target.compatibilityProfile = glManager.compatibilityProfile;
    target.clipControl = vmGL_ARB_clip_control.present;
    target.cullDistance = vmGL_ARB_cull_distance.present;
    target.fragmentCoordConventions = vmGL_ARB_fragment_coord_conventions.present;
    target.fragmentLayerViewport = vmGL_ARB_fragment_layer_viewport.present;
    target.sampleShading = vmGL_ARB_sample_shading.present;
    target.shaderBitEncoding = vmGL_ARB_shader_bit_encoding.present;
    target.textureGather = vmGL_ARB_texture_gather.present;
    target.textureQueryLevels = vmGL_ARB_texture_query_levels.present;
    target.textureQueryLod = vmGL_ARB_texture_query_lod.present;
    target.textureSwizzle = glManager.textureSwizzle;
    target.viewportArray = vmGL_ARB_viewport_array.present;
    target.emulatesPointSprites = mks.config.glEmulatePointSprite;
    target.buggyPointSpritePixelShader = quirks.buggyPointSpritePixelShader;
    target.buggyMix = quirks.buggyGLSLMix;
    target.buggyUintBitwise = quirks.uintBitwiseIssue;
    target.shadowArrayOffsetType = quirks.shadowArrayOffsetType;
    target.maxVertexAttribs = glManager.maxVertexAttribs;
    target.lineStippleVertices = glManager.lineStippleVertices;
    target.stopsLoops = glManager.drawsWithProcessor && vmGL_ARB_buffer_storage.present;
    // Needs both a processor that draws and a shader language that can convert bits, which comes
    // either with version 4.00 or with the extension.
    target.buggyUndefined =  // with conversions of bits
        glManager.drawsWithProcessor && (target.version400 || target.shaderBitEncoding);
    target.buggyStrips = target.slowDivision = target.slowCompiler = glManager.drawsWithProcessor;
    // Narrower than the flags above: it takes llvmpipe by name, and only while
    // LLVMOptions_SkipLoopReduction says no.
    target.slowLoops = VMGL_RendererContains("llvmpipe") && !LLVMOptions_SkipLoopReduction();
}

bool StartModules() {
    // Limits that the host doesn't know have left errors pending. They are dropped here so that
    // nobody takes them for errors of the start.
    GLManagerUtil_DrainErrors();
    // The first of two calls: this one comes before the probes of GLQuirk_Check, the second clears
    // up after them.
    if (!GLState_Init()) {
        return false;
    }
    glManager.es2Compatibility = vmGL_ARB_es2_compatibility.present;
    glManager.srgbDecode = vmGL_EXT_texture_sRGB_decode.present;
    glManager.stencilTexturing = vmGL_ARB_stencil_texturing.present;
    glManager.textureSwizzle = vmGL_ARB_texture_swizzle.present || vmGL_EXT_texture_swizzle.present;
    ReadTextureUnits();
    GLQuirk_Check();
    FillGLSLTarget();
    // The probes have left the context's state behind them.
    if (!GLState_Init()) {
        return false;
    }
    // Core profiles always draw point sprites and reject this enable as an invalid name.
    if (glManager.compatibilityProfile) {
        _vmglEnable(GL_POINT_SPRITE);
    }
    // GL's own default is the upper left. This follows the second GLState_Init, so it is set on
    // the state that drawing starts with.
    _vmglPointParameteri(GL_POINT_SPRITE_COORD_ORIGIN, GL_LOWER_LEFT);
    GLTextureView_InitCache();
    // Stops at the first module that fails. GLManager_Exit then also calls the exits of modules
    // that never started, so each exit has to cope with that.
    return GLSurfaceBuffer_InitZeros() && GLSampler_InitFixed() && GLPrograms_Init() &&
           GLDraw_Init() && GLDrawParts_Init();
}

}  // namespace

bool GLManager_Init() {
    constexpr uint32_t kFirstContexts = 16;
    constexpr uint32_t kFirstQueries = 256;
    // Some fields are written only if an extension or version is there, such as maxViewports and
    // textureBufferOffsetAlignment. The reset keeps values of an earlier start from lingering in
    // them.
    glManager = {};
    // Set before anything can fail, because GLManager_Exit does nothing without it.
    glManager.started = true;
    Shim3DDirtySet_Init(&glManager.dirty);
    // Nothing has been sent to this context yet, so the first draw has to send everything.
    Shim3DDirtySet_MarkAll(&glManager.dirty);
    MKSRenderOpsIDPool_Init(&glManager.contextIds, kFirstContexts, kGLMaxContexts);
    MKSRenderOpsIDPool_Init(&glManager.queryIds, kFirstQueries, kGLMaxQueries);
    CheckVendor();
    // The cheapest test comes first, and each runs only if the one before it passed. A refused
    // driver is never asked for its limits.
    if (IsRefusedDriver() || !GLManagerCheckCaps() || !StartModules()) {
        GLManager_Exit();
        return false;
    }
    // After this error GL's state is undefined, so the start is given up. An error of another kind
    // is merely drained.
    if (_vmglGetError() == GL_OUT_OF_MEMORY) {
        Log("GLManager: Unable to start: out of memory.\n");
        GLManager_Exit();
        return false;
    }
    GLManagerUtil_DrainErrors();
    return true;
}

void GLManager_Exit() {
    // Makes a second call harmless, such as one after a failed start.
    if (!glManager.started) {
        return;
    }
    GLContextMux_DestroyAll();
    // The vectors own their objects. They are emptied here, step by step, and not left to the
    // reset at the end, so that destructors run before the modules and caches further down are
    // gone.
    glManager.queries.clear();
    GLShader_Exit();
    glManager.shaders.clear();
    GLDraw_ExitPolylines();
    GLDraw_Exit();
    GLDrawParts_Exit();
    GLChangeMap_Exit();
    GLPrograms_Exit();
    GLSurfaceTexture_ExitStaging();
    GLTextureView_ExitCache();
    glManager.surfaces.clear();
    GLFBO_ExitCache();
    GLSurfaceBuffer_ExitZeros();
    GLSampler_ExitFixed();
    // Also clears started, so the next call returns at once.
    glManager = {};
}

void GLManager_GetRenderCaps(SVGA3dRendererLimits* limits) {
    // Draining first keeps an old error from being blamed on this query. If the query itself
    // raises one, the fallback counts: a host that rejects GL_MAX_3D_TEXTURE_SIZE is reported with
    // 256.
    const auto get = [](GLenum name, uint32_t fallback) {
        GLManagerUtil_DrainErrors();
        const uint32_t value = GetLimit(name);
        return GLManagerUtil_DrainErrors() ? fallback : value;
    };
    GLManagerUtil_DrainErrors();
    std::array<GLfloat, 2> pointSizes = {1, 1};
    _vmglGetFloatv(GL_POINT_SIZE_RANGE, pointSizes.data());
    // The range is smallest, then largest, and only the largest is reported. After an error it is
    // 1.
    if (GLManagerUtil_DrainErrors()) {
        pointSizes[1] = 1;
    }
    const bool hasCADLines = mks.config.glCadLines;
    // The extensions alone aren't enough: with glUseMultisample off, maxSamples is 1 and SM4.1
    // isn't offered.
    const bool hasSM41 = glManager.dx10_1 && glManager.maxSamples > 1;
    constexpr float kMaxLineWidth = 10;
    *limits = {
        .supports3D = true,
        .dxContext = glManager.dx10,
        .sm41 = hasSM41,
        .multisample2x = hasSM41,
        .multisample4x = hasSM41,
        .maxPointSize = pointSizes[1],
        .maxTextureSize = get(GL_MAX_TEXTURE_SIZE, 1024),
        .maxVolumeExtent = get(GL_MAX_3D_TEXTURE_SIZE, 256),
        .maxTextureAnisotropy = vmGL_EXT_texture_filter_anisotropic.present
                                    ? get(GL_MAX_TEXTURE_MAX_ANISOTROPY_EXT, 2)
                                    : 2,
        .surfaceFormatAYUV = true,
        .lineAA = hasCADLines,
        .lineStipple = hasCADLines,
        .maxLineWidth = hasCADLines ? kMaxLineWidth : 1,
        .maxAALineWidth = hasCADLines ? kMaxLineWidth : 1,
        .dxProvokingVertex = true,
        .dxMaxConstantBuffers = kMaxConstantBuffers,
        .videoDecode = GLVideo_GetVideoCaps(VIDEO_CAP_DECODE),
        .videoProcess = GLVideo_GetVideoCaps(VIDEO_CAP_PROCESS),
        .logicOps = mks.config.glUseLogicOps,
        .logicBlendOps = true,
        .allowD16L16Copy = true,
    };
}

// Ids past the end and emptied slots both give null. The vector keeps ownership, so the pointer is
// good only until the surface is destroyed or its id defined anew.
GLSurface* GLManager_GetSurface(uint32_t sid) {
    return sid < glManager.surfaces.size() ? glManager.surfaces[sid].get() : nullptr;
}
GLShaderObject* GLManager_GetShader(uint32_t shader) {
    return shader < glManager.shaders.size() ? glManager.shaders[shader].get() : nullptr;
}
GLQuery* GLManager_GetQuery(uint32_t query) {
    return query < glManager.queries.size() ? glManager.queries[query].get() : nullptr;
}

// Adds to what is already dirty and takes nothing away. Input and constant buffers aren't among
// the groups marked here.
void GLManager_MarkDisturbed() {
    Shim3DDirtySet& dirty = glManager.dirty;
    dirty.groups |= SHIM3D_DIRTY_VIEWPORTS | SHIM3D_DIRTY_RENDER_TARGETS |
                    SHIM3D_DIRTY_FIXED_STATE | SHIM3D_DIRTY_BLEND_STATE;
    // The groups have finer detail beside them, which is widened to all fixed items and all
    // viewports.
    dirty.fixedState = SHIM3D_ALL_FIXED_ITEMS;
    dirty.viewportCount = kSVGADXViewports;
}
