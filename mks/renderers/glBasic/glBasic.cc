#include "mks/renderers/glBasic/glBasic.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <iterator>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/main/mks.h"
#include "mks/main/mksMemMgr.h"
#include "mks/renderers/gl/host/glHost.h"
#include "mks/renderers/glBasic/glBasicBlit.h"
#include "mks/renderers/glBasic/glBasicShader.h"
#include "mks/renderers/glBasic/glBasicVideo.h"
#include "mks/renderers/mksRenderGeneric.h"
#include "mks/renderers/mksRenderOps.h"

GLBasicState glBasic;

namespace {

constexpr MKSMemTag kMemTag = MKSMemTag::GLBasic;

// ---- Formats ----------------------------------------------------------------------------------

struct Format {
    uint32_t format;
    GLenum internalFormat;
    GLenum pixelFormat;
    GLenum pixelType;
};
constexpr Format kFormats[] = {
    {SVGA3D_X8R8G8B8, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV},
    {SVGA3D_A8R8G8B8, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV},
    {SVGA3D_R5G6B5, GL_RGB565, GL_RGB, GL_UNSIGNED_SHORT_5_6_5},
    {SVGA3D_X1R5G5B5, GL_RGB5, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV},
    {SVGA3D_A1R5G5B5, GL_RGB5_A1, GL_BGRA, GL_UNSIGNED_SHORT_1_5_5_5_REV},
    {SVGA3D_UYVY, GL_RG8, GL_RG, GL_UNSIGNED_BYTE},
    {SVGA3D_YUY2, GL_RG8, GL_RG, GL_UNSIGNED_BYTE},
    {SVGA3D_R8G8B8A8_UNORM, GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE},
    {SVGA3D_P8, GL_R8, GL_RED, GL_UNSIGNED_BYTE},
    {SVGA3D_YV12, GL_R8, GL_RED, GL_UNSIGNED_BYTE},
    {SVGA3D_B8G8R8A8_UNORM, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV},
    {SVGA3D_B8G8R8X8_UNORM, GL_RGBA8, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV},
};

GLenum GetInternalFormat(const Format& format) {
    // Old contexts have no name for six bits of green, and would keep five of them.
    const bool has565 = vmGL_ARB_es2_compatibility.present;
    return format.internalFormat == GL_RGB565 && !has565 ? GL_RGB8 : format.internalFormat;
}

// ---- Surfaces ---------------------------------------------------------------------------------

// Binds the new texture to unit 0, which is always the active one.
GLuint CreateTexture() {
    GLuint texture = 0;
    _vmglGenTextures(1, &texture);
    _vmglBindTexture(GL_TEXTURE_2D, texture);
    for (const GLenum side : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}) {
        _vmglTexParameteri(GL_TEXTURE_2D, side, GL_CLAMP_TO_EDGE);
    }
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER}) {
        _vmglTexParameteri(GL_TEXTURE_2D, filter, GL_NEAREST);
    }
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, 0);
    return texture;
}

GLuint CreateFramebuffer(GLuint texture) {
    GLuint framebuffer = 0;
    _vmglGenFramebuffers(1, &framebuffer);
    _vmglBindFramebuffer(GL_FRAMEBUFFER, framebuffer);
    _vmglFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
    return framebuffer;
}

bool IsFramebufferComplete() {
    return _vmglCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
}

void DefineSurface(uint32_t sid, const MKSRenderSurface& definition, void* memory) {
    const Format* const format = std::ranges::find(kFormats, definition.format, &Format::format);
    VERIFY(format != std::end(kFormats));  // guests without 3D can't have others
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(definition.format);
    const uint32_t pitch = SVGA3dFormat_GetRowPitch(info, definition.extent);
    if (sid >= glBasic.surfaces.size()) {
        glBasic.surfaces.resize(sid + 1);
    }
    GLBasicSurface& surface = glBasic.surfaces[sid];
    const uint32_t bytesPerTexel = (info.flags & SVGA3D_FMT_PLANAR) ? 1
                                   : (info.flags & SVGA3D_FMT_YUV)  ? 2
                                                                    : info.bytesPerBlock;
    surface = {
        .format = definition.format,
        .extent = definition.extent,
        .width = static_cast<GLsizei>(pitch / bytesPerTexel),
        .height =
            static_cast<GLsizei>(SVGA3dFormat_GetImageSize(info, definition.extent, pitch) / pitch),
        .pixelFormat = format->pixelFormat,
        .pixelType = format->pixelType,
        .texture = CreateTexture(),
    };
    const auto allocate = [&](GLenum internalFormat) {
        _vmglTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(internalFormat), surface.width,
                        surface.height, 0, surface.pixelFormat, surface.pixelType, memory);
    };
    allocate(GetInternalFormat(*format));
    surface.framebuffer = CreateFramebuffer(surface.texture);
    surface.isComplete = IsFramebufferComplete();
    if (!surface.isComplete) {  // not every driver draws to every format
        allocate(GL_RGBA8);
        surface.isComplete = IsFramebufferComplete();
    }
    if (!surface.isComplete) {
        Warning("GLBasic: The host's GPU has no room for a surface of %d x %d\n", surface.width,
                surface.height);
    }
}

void DestroySurface(uint32_t sid) {
    BasicVideo_SurfaceDestroyed(sid);
    GLBasicSurface& surface = glBasic.surfaces[sid];
    _vmglDeleteFramebuffers(1, &surface.framebuffer);
    _vmglDeleteTextures(1, &surface.texture);
    surface = {};
}

// ---- Mapping ----------------------------------------------------------------------------------
//
// Mapped pixels are copies. The last block that was large enough is kept for the next one.

struct Staging {
    void* block = nullptr;
    size_t size = 0;
    bool isMapped = false;
};
Staging staging;

// Blocks begin as zeros: a context that is lost leaves them as they are, and a guest may get to see
// them.
void* TakeStaging(size_t size) {
    if (staging.isMapped) {
        return MKSMemMgrSafeCalloc(kMemTag, 1, size);  // callers rarely map two images at once
    }
    if (size > staging.size) {
        MKSMemMgrFree(kMemTag, staging.block);
        staging.block = MKSMemMgrSafeCalloc(kMemTag, 1, size);
        staging.size = size;
    }
    staging.isMapped = true;
    return staging.block;
}

void ReturnStaging(void* block) {
    if (block == staging.block) {
        staging.isMapped = false;
    } else {
        MKSMemMgrFree(kMemTag, block);
    }
}

// What of the texture is moved: blocks of several pixels only all together.
struct Texels {
    GLint x, y;
    GLsizei width, height;
};
Texels GetTexels(const MKSRenderImageMap& map) {
    const GLBasicSurface& surface = glBasic.surfaces[map.image.surfaceId];
    const MKSRenderBox& box = map.box;
    if (box.width == 0 || !MKSRenderOps_IsBoxMappable(mksRenderOps.surfaces[map.image.surfaceId])) {
        return {0, 0, surface.width, surface.height};
    }
    return {static_cast<GLint>(box.x), static_cast<GLint>(box.y), static_cast<GLsizei>(box.width),
            static_cast<GLsizei>(box.height)};
}

void Map(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
         MKSRenderImageMap* map) {
    const GLBasicSurface& surface = glBasic.surfaces[image.surfaceId];
    const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(surface.format);
    *map = {{.format = surface.format, .extent = surface.extent}, image, box, mode, nullptr};
    const bool isWhole = box.width == 0;
    const bool isBox =
        !isWhole && MKSRenderOps_IsBoxMappable(mksRenderOps.surfaces[image.surfaceId]);
    if (isBox) {
        map->extent = {box.width, box.height, 1};
    }
    map->rowPitch = SVGA3dFormat_GetRowPitch(info, map->extent);
    SVGA3dSurface_ComputeSlicePitch(map);
    const uint32_t size = SVGA3dFormat_GetImageSize(info, map->extent, map->rowPitch);
    map->inner = TakeStaging(size);
    map->data = static_cast<uint8_t*>(map->inner);
    const Texels texels = GetTexels(*map);
    const bool isOverwritten = (mode & MKS_MAP_BOX_WRITE) && (isBox || isWhole);
    if ((mode & MKS_MAP_DISCARD) || !surface.isComplete) {
        memset(map->inner, 0, size);
    } else if (!isOverwritten) {
        _vmglBindFramebuffer(GL_FRAMEBUFFER, surface.framebuffer);
        _vmglReadPixels(texels.x, texels.y, texels.width, texels.height, surface.pixelFormat,
                        surface.pixelType, map->inner);
    }
    if (!isWhole && !isBox) {
        MKSRenderOps_SetBox(map, box);
    }
}

void MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map) {
    Map(image, {}, mode, map);
}

void UnmapImage(MKSRenderImageMap* map) {
    const GLBasicSurface& surface = glBasic.surfaces[map->image.surfaceId];
    if (map->mode & MKS_MAP_WRITE) {
        const Texels texels = GetTexels(*map);
        _vmglBindTexture(GL_TEXTURE_2D, surface.texture);
        _vmglTexSubImage2D(GL_TEXTURE_2D, 0, texels.x, texels.y, texels.width, texels.height,
                           surface.pixelFormat, surface.pixelType, map->inner);
    }
    ReturnStaging(map->inner);
    map->data = nullptr;
    map->inner = nullptr;
}

// ---- Fences -----------------------------------------------------------------------------------

uint64_t CreateFence() {
    uint64_t fence = 0;
    GLuint name = 0;
    if (vmGL_ARB_sync.present) {
        fence = reinterpret_cast<uintptr_t>(_vmglFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0));
    } else if (vmGL_NV_fence.present) {
        _vmglGenFencesNV(1, &name);
        _vmglSetFenceNV(name, GL_ALL_COMPLETED_NV);
    } else {
        _vmglGenFencesAPPLE(1, &name);
        _vmglSetFenceAPPLE(name);
    }
    _vmglFlush();
    return fence != 0 ? fence : name;
}

void DeleteFence(uint64_t fence) {
    const auto name = static_cast<GLuint>(fence);
    if (vmGL_ARB_sync.present) {
        _vmglDeleteSync(reinterpret_cast<GLsync>(fence));
    } else if (vmGL_NV_fence.present) {
        _vmglDeleteFencesNV(1, &name);
    } else {
        _vmglDeleteFencesAPPLE(1, &name);
    }
}

void WaitFence(uint64_t fence) {
    constexpr GLuint64 kWaitNs = 1'000'000;
    const auto name = static_cast<GLuint>(fence);
    if (vmGL_ARB_sync.present) {
        const auto sync = reinterpret_cast<GLsync>(fence);
        while (_vmglClientWaitSync(sync, GL_SYNC_FLUSH_COMMANDS_BIT, kWaitNs) ==
               GL_TIMEOUT_EXPIRED) {
        }
    } else if (vmGL_NV_fence.present) {
        _vmglFinishFenceNV(name);
    } else {
        _vmglFinishFenceAPPLE(name);
    }
    DeleteFence(fence);
}

bool QueryFence(uint64_t fence) {
    const auto name = static_cast<GLuint>(fence);
    bool isPassed;
    if (vmGL_ARB_sync.present) {
        GLint status = GL_SIGNALED;  // of a fence that a lost context has no answer for
        _vmglGetSynciv(reinterpret_cast<GLsync>(fence), GL_SYNC_STATUS, 1, nullptr, &status);
        isPassed = status == GL_SIGNALED;
    } else if (vmGL_NV_fence.present) {
        isPassed = _vmglTestFenceNV(name) != GL_FALSE;
    } else {
        isPassed = _vmglTestFenceAPPLE(name) != GL_FALSE;
    }
    if (isPassed) {
        DeleteFence(fence);
    }
    return isPassed;
}

// ---- Start and stop ---------------------------------------------------------------------------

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

bool HasRequirements() {
    const bool isGL3 = VMGL_VersionAtLeast(3, 0);
    return VMGL_VersionAtLeast(2, 1) && VMGL_GLSLVersionAtLeast(120) &&
           (vmGL_ARB_sync.present || vmGL_NV_fence.present || vmGL_APPLE_fence.present) &&
           (isGL3 || (vmGL_ARB_framebuffer_object.present && vmGL_ARB_texture_rg.present));
}

// Some drivers remember that a texture was cleared, and forget what was uploaded since.
bool LosesUploadsAfterClears() {
    constexpr GLsizei kWidth = 16;
    constexpr uint32_t kPattern = 0x00FF0000;
    std::array<uint32_t, kWidth> pixels;
    pixels.fill(kPattern);
    const GLuint texture = CreateTexture();
    _vmglTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, kWidth, 1, 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                    nullptr);
    const GLuint framebuffer = CreateFramebuffer(texture);
    bool isLost = false;
    if (IsFramebufferComplete()) {
        _vmglClearColor(0, 1, 0, 0);
        _vmglClear(GL_COLOR_BUFFER_BIT);
        _vmglTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kWidth, 1, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV,
                           pixels.data());
        _vmglGetTexImage(GL_TEXTURE_2D, 0, GL_BGRA, GL_UNSIGNED_INT_8_8_8_8_REV, pixels.data());
        isLost = pixels[0] != kPattern;
    } else {
        Log("%s: Framebuffer incomplete.\n", "GLBasicCheckIntelFastClearWorkaround");
    }
    if (isLost) {
        Log("%s: readback value, %u, is inconsistent with the original value, %u. The host has "
            "Intel fast clear bug. Will apply its workaround.\n",
            "GLBasicCheckIntelFastClearWorkaround", pixels[0], kPattern);
    }
    _vmglDeleteFramebuffers(1, &framebuffer);
    _vmglDeleteTextures(1, &texture);
    return isLost;
}

uint32_t GetMaxTextureSize() {
    constexpr uint32_t kFallback = 1024;
    GLint size = 0;
    _vmglGetIntegerv(GL_MAX_TEXTURE_SIZE, &size);
    return _vmglGetError() == GL_NO_ERROR && size > 0 ? static_cast<uint32_t>(size) : kFallback;
}

bool Start(SVGA3dRendererLimits* limits) {
    *limits = {};
    if (!GLHost_Start(GLHostLoss::Fail)) {
        Log("GLBasic: Failed to start GLBasic\n");
        return false;
    }
    VMGL_QueryInfo(VMGLReport::Log, "GLBasic: ");
    if (IsRefusedDriver() || !HasRequirements()) {
        Log("GLBasic: Failed to start GLBasic\n");
        GLHost_Stop();
        return false;
    }
    Log("GLBasic: GL Basic Renderer: Starting on \"%s\"\n",
        reinterpret_cast<const char*>(_vmglGetString(GL_RENDERER)));
    glBasic = {};
    // Pages that aren't needed are never touched.
    glBasic.surfaces.reserve(MKS_MAX_SURFACES);
    GLBasicInitShaders();
    VMGL_CheckError("GLBasic: Start");
    limits->maxTextureSize = GetMaxTextureSize();
    glBasic.drawsClears = LosesUploadsAfterClears();
    GLBasicVideo_Start();
    return true;
}

void Stop() {
    Log("GLBasic: GL Basic Renderer: Stopping\n");
    GLBasicVideo_Stop();
    for (uint32_t sid = 0; sid < glBasic.surfaces.size(); sid++) {
        if (glBasic.surfaces[sid].format != 0) {
            DestroySurface(sid);
        }
    }
    GLBasicDestroyShaders();
    MKSMemMgrFree(kMemTag, staging.block);
    staging = {};
    glBasic = {};
    GLHost_Stop();
}

bool QueryFeature(uint32_t feature) {
    VERIFY(feature < MKS_NUM_FEATURES);
    return feature == MKS_FEATURE_FAST_PRESENT || feature == 13;  // 13 is known to the adapter
}

using Generic = MKSRenderGeneric<mksRenderOpsGLBasic>;

}  // namespace

bool GLBasicPresentToWindow(uint32_t sid, const MKSRenderBox& box, uint32_t windowWidth,
                            uint32_t windowHeight) {
    const GLBasicSurface& surface = glBasic.surfaces[sid];
    if (!surface.isComplete || !GLBasicUseProgram(GLBasicProgram::BlitXRGB)) {
        return false;
    }
    _vmglBindFramebuffer(GL_FRAMEBUFFER, 0);
    _vmglDrawBuffer(GL_BACK);
    _vmglBindTexture(GL_TEXTURE_2D, surface.texture);
    const GLBasicRect source = {.x = static_cast<float>(box.x),
                                .y = static_cast<float>(box.y),
                                .width = static_cast<float>(box.width),
                                .height = static_cast<float>(box.height),
                                .wholeWidth = static_cast<float>(surface.width),
                                .wholeHeight = static_cast<float>(surface.height)};
    GLBasicRect target = source;
    target.wholeWidth = static_cast<float>(windowWidth);
    target.wholeHeight = static_cast<float>(windowHeight);
    target.y = target.wholeHeight - source.y;
    target.height = -source.height;
    GLBasicDrawQuad(source, target);
    return true;
}

const MKSRenderOpsTable mksRenderOpsGLBasic = {
    .Start = Start,
    .Stop = Stop,
    .DefineSurface = DefineSurface,
    .DestroySurface = DestroySurface,
    .ClearSurface = GLBasicClearSurface,
    .SurfaceCopy = GLBasicSurfaceCopy,
    .CopyWithinSurface = Generic::CopyWithinSurface,
    .PaletteBlit = GLBasicPaletteBlit,
    .ZeroSurface = GLBasicClearSurface,
    .SurfaceStretchBlt = GLBasicStretchBlt,
    .ScaledBlit = GLBasicWindowScaleBlt,
    .ColorKeyBlit = GLBasicApplyColorKey,
    .ScreenRegionRead = Generic::ScreenRegionRead,
    .WriteSurfaceBox = Generic::WriteSurfaceBox,
    .ReadSurfaceBox = Generic::ReadSurfaceBox,
    .MapImage = MapImage,
    .UnmapImage = UnmapImage,
    .MapImageBox = Map,
    .UnmapImageBox = UnmapImage,
    .QueryFeature = QueryFeature,
    .CreateFence = CreateFence,
    .DestroyFence = WaitFence,
    .IsFenceSignalled = QueryFence,
    .BasicBitBlt = GLBasicBitBlt,
    .FillRect = GLBasicColorFill,
    .BasicAlphaBlend = GLBasicAlphaBlend,
    .DebugMarker = [](const char*) {},
    .FillSurfaceOnes = Generic::FillSurfaceOnes,
    .CreateVideoDecoder = VideoRenderer_DefineDecoder,
    .DestroyVideoDecoder = VideoRenderer_DestroyDecoder,
    .VideoDecodeFrame = VideoRenderer_DecodeFrame,
    .VideoDecoderQuery = VideoRenderer_DecodeFrameFromPtr,
    .CreateVideoProcessor = BasicVideo_DefineProcessor,
    .DestroyVideoProcessor = BasicVideo_DestroyProcessor,
    .VideoProcessorBlt = BasicVideo_ProcessFrame,
};
