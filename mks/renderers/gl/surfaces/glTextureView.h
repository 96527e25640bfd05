// Views: a part of a surface with a format of its own, for shaders and as a render target.
//
// A view uses the surface's texture if its format and range allow that; else a second texture of GL
// over the same texels; a buffer texture over a buffer; and at last a texture of its own, whose
// contents are copied when they differ (GLImageClaim in glSurface.h).
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/shim/shimTypes.h"

struct GLTextureView final : Shim3DView, GLImageClaim {
    Shim3DViewKind kind = SHIM3D_VIEW_SHADER_RESOURCE;
    uint32_t format = 0;  // after adjustment to the surface and the host
    uint32_t requestedFormat = 0;
    bool isSubstituted = false;  // signed normalized texels are drawn as integers
    bool decodesSRGB = false;    // whatever the format says
    uint32_t dimension = MKS_USAGE_2D;
    uint32_t firstElement = 0;  // of a buffer
    uint32_t numElements = 0;
    GLFormatInfo gl = {};

    GLuint texture = 0;  // over the surface's texels
    GLenum textureTarget = GL_NONE;
    std::unique_ptr<GLSurface> storage;
    uint64_t storageBytes = 0;

    // The same texels for shaders that declare another dimension, made when they are needed.
    struct Variant {
        GLenum target;
        GLuint texture;
    };
    std::vector<Variant> variants;
    std::unique_ptr<GLTextureView> depthAlias;  // of a float texture that is compared with
    std::unique_ptr<GLTextureView> depth32;     // of a 16-bit depth buffer beside integer colours

    GLTextureView() = default;
    ~GLTextureView() override;
    void CopyBack(uint32_t mip, uint32_t firstSlice, uint32_t count) override;
    void Refresh(uint32_t mip, uint32_t firstSlice, uint32_t count) override;

    bool IsBuffer() const { return dimension == MKS_USAGE_BUFFER; }
};

// Null when there is no such surface, or GL can't show it like that.
GLTextureView* GLTextureView_Create(const Shim3DViewDesc& desc, bool isSubstituted);
void GLTextureView_Destroy(GLTextureView* view);

// A view of one image, or of a whole mip level, for the renderer itself. It lives in a cache: use
// it at once.
enum class GLSlices : bool { One, All };
GLTextureView* GLTextureView_GetInternal(Shim3DViewKind kind, GLSurface* surface, uint32_t mip,
                                         uint32_t slice, GLSlices slices);
void GLTextureView_DropInternal(GLSurface* surface);
void GLTextureView_InitCache();
void GLTextureView_ExitCache();

// What to bind for a shader that declares `target`, or GL_NONE for the view's own. The texture is 0
// when the view can't be seen like that. Brings the contents up to date.
struct GLTextureBinding {
    GLenum target = GL_NONE;
    GLuint texture = 0;
};
GLTextureBinding GLTextureView_GetTexture(GLTextureView* view, GLenum target, bool comparison);

struct GLAttachment {
    GLuint texture = 0;
    GLenum target = GL_NONE;  // of a cube's face, that one
    GLint level = 0;
    GLint layer = 0;
    bool isLayered = false;  // all layers are attached
};
GLAttachment GLTextureView_GetAttachment(const GLTextureView& view);
uint32_t GLTextureView_GetSamples(const GLTextureView& view);
Svga3dExtent GLTextureView_GetExtent(const GLTextureView& view);  // as a render target

// Before GL reads the view's images or draws over them, and after it has written them.
void GLTextureView_Prepare(GLTextureView* view);
void GLTextureView_MarkWritten(GLTextureView* view);

// Colours of a driver whose views change red and blue over.
bool GLTextureView_NeedsOutputConversion(const GLTextureView& view);

// Other textures are being bound: the next draw binds its own again.
void GLTextureView_DisturbUnits();
