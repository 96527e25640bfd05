// The guest's surfaces in GL: each is a texture or a buffer.
//
// An image is one face, array element or sheet of depth at one mip level. Views can't always share
// the surface's texture: some have textures of their own (glTextureView.h), which then hold the
// newest contents of some images. So whoever reads an image of a surface calls GLSurfaceImage_Sync
// before, and whoever writes one calls GLSurfaceImage_MarkWritten after it.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "mks/renderers/gl/surfaces/glFormat.h"
#include "mks/renderers/mksRenderTypes.h"
#include "mks/renderers/video/videoCache.h"

class GLContextRecord;
struct GLQuery;
struct GLSurface;

// ---- Contents in other textures ---------------------------------------------------------------

// A texture beside the surface's own that holds some of its images.
class GLImageClaim {
  public:
    GLImageClaim() = default;
    GLImageClaim(const GLImageClaim&) = delete;
    GLImageClaim& operator=(const GLImageClaim&) = delete;
    virtual ~GLImageClaim() = default;

    // Write the claim's images of one mip level into the surface, and the other way round. Slices
    // are the surface's.
    virtual void CopyBack(uint32_t mip, uint32_t firstSlice, uint32_t count) = 0;
    virtual void Refresh(uint32_t mip, uint32_t firstSlice, uint32_t count) = 0;

    GLSurface* surface = nullptr;
    uint32_t firstMip = 0;
    uint32_t mipCount = 0;
    uint32_t firstSlice = 0;
    uint32_t sliceCount = 0;
    std::vector<uint64_t> versions;  // by image of the surface; 0 for never
};

void GLImageClaim_Init(GLImageClaim* claim, GLSurface* surface, uint32_t firstMip,
                       uint32_t mipCount, uint32_t firstSlice, uint32_t sliceCount);
// The claim's texture has been written, or is about to be read.
void GLImageClaim_Claim(GLImageClaim* claim, uint32_t mip, uint32_t firstSlice, uint32_t count);
void GLImageClaim_Sync(GLImageClaim* claim, uint32_t mip, uint32_t firstSlice, uint32_t count);
// Ends the claim; its newer images go back to the surface or are lost.
enum class GLImageRelease : bool { Drop, CopyBack };
void GLImageClaim_Release(GLImageClaim* claim, GLImageRelease release);

// ---- Surfaces ---------------------------------------------------------------------------------

struct GLSurface : MKSRenderSurface {
    uint32_t id = MKS_RENDER_NO_ID;  // none for the renderer's own
    uint32_t storedFormat = 0;       // of the texels in GL
    bool storedAsArray = false;      // a compressed volume, whose sheets are an array's elements
    GLFormatInfo gl = {};
    uint32_t framebuffers = 0;  // cached ones that it is attached to
    uint64_t drawnAt = 0;       // see GLFBO_FinishDrawing

    // Textures.
    GLuint texture = 0;
    bool hasImmutableStorage = false;
    uint32_t samples = 0;                 // 0: not multisampled
    std::unique_ptr<GLSurface> resolved;  // of a multisampled texture, made when it is needed

    // Buffers: in GL, or for surfaces over their caller's memory, there.
    GLuint buffer = 0;
    uint8_t* memory = nullptr;
    bool ownsMemory = false;
    uint64_t contentsVersion = 0;  // no two buffers have the same

    // Stream output: how far it is filled, and the statistics that haven't been added yet.
    MKSRenderStreamOutState streamOut = {};
    std::unique_ptr<GLQuery> streamOutQuery;
    uint32_t streamOutVertexSize = 0;
    GLenum streamOutMode = GL_NONE;

    // By image, empty while there is no claim. The newest version of an image is its owner's.
    struct Image {
        GLImageClaim* owner = nullptr;
        uint64_t version = 1;  // of what the surface's own texture holds
    };
    std::vector<Image> images;

    std::unique_ptr<VideoCacheSurface> video;  // once a video decoder was asked for it

    GLSurface();
    ~GLSurface();
    bool IsBuffer() const { return usageKind == MKS_USAGE_BUFFER; }
    bool IsVolume() const { return usageKind == MKS_USAGE_3D; }
    uint32_t Width() const { return extent.width; }
};

// Null when GL can't make it. `memory` may hold a buffer.
std::unique_ptr<GLSurface> GLSurface_Create(const MKSRenderSurface& definition, void* memory);

GLenum GLSurface_GetTarget(const GLSurface& surface);
GLenum GLSurface_GetFaceTarget(const GLSurface& surface, uint32_t face);  // of a cube
// Binds the texture to unit 0.
void GLSurface_BindTexture(const GLSurface& surface);
Svga3dExtent GLSurface_MipExtent(const GLSurface& surface, uint32_t mip);
uint32_t GLSurface_GetSliceCount(const GLSurface& surface, uint32_t mip);  // faces, or depth

// An image, or of a volume one mip level with all its sheets.
struct GLSurfaceImage {
    GLSurface* surface = nullptr;
    uint32_t face = 0;
    uint32_t mip = 0;

    Svga3dExtent Extent() const { return GLSurface_MipExtent(*surface, mip); }
};
// Its surface is null when there is none of that id.
GLSurfaceImage GLSurface_GetImage(const MKSRenderImageId& image);

void GLSurfaceImage_Sync(const GLSurfaceImage& image);
void GLSurfaceImage_MarkWritten(const GLSurfaceImage& image);
void GLSurface_SyncMip(GLSurface* surface, uint32_t mip, uint32_t firstSlice, uint32_t count);
void GLSurface_MarkMipWritten(GLSurface* surface, uint32_t mip, uint32_t firstSlice,
                              uint32_t count);

// ---- Render operations: see mksRenderOpsTable.h -----------------------------------------------

void GLSurface_MapImage(const MKSRenderImageId& image, uint32_t mode, MKSRenderImageMap* map);
void GLSurface_MapImageBox(const MKSRenderImageId& image, const MKSRenderBox& box, uint32_t mode,
                           MKSRenderImageMap* map);
void GLSurface_UnmapImage(MKSRenderImageMap* map);
