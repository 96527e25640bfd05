/*
 * Binds sets of texture views as framebuffers, and keeps those it has made in a cache keyed by the
 * views. A bind finds or assembles the set, brings its views up to date, and calls GL only if the
 * name isn't bound already. For that the names bound for drawing and reading are mirrored here, so
 * whoever binds a framebuffer directly must call GLFBO_ForgetBindings. Surfaces count the cached
 * sets they are in, and views must be evicted before they are destroyed. A count of waits tells
 * whether a surface may have drawing that software GL hasn't finished.
 */
#include "mks/renderers/gl/surfaces/glFbo.h"

#include <algorithm>
#include <bit>
#include <memory>
#include <unordered_map>

#include "lib/log/log.h"
#include "mks/renderers/gl/glManager.h"

namespace {

constexpr size_t kCacheSize = 512;

// Hashes the addresses of the views, as the equality of the sets compares them. The slot matters
// too: the same view as color 0 and as color 1 gives different sets.
struct Hash {
    size_t operator()(const GLFBOAttachments& attachments) const {
        size_t hash = std::bit_cast<size_t>(attachments.depth) * 31 +
                      std::bit_cast<size_t>(attachments.stencil);
        for (const GLTextureView* view : attachments.colors) {
            hash = (hash ^ hash >> 29) * 0x9E3779B97F4A7C15 + std::bit_cast<size_t>(view);
        }
        return hash;
    }
};

struct Framebuffer {
    GLuint name = 0;  // 0 for a set that GL refuses
    // The value of uses at the last bind. The smallest is evicted first.
    uint64_t lastUse = 0;
};
// The keys are bare pointers. If a view were destroyed without being evicted, a new one at the
// same address would find the old framebuffer.
std::unordered_map<GLFBOAttachments, Framebuffer, Hash> framebuffers;
uint64_t uses = 0;

// What GL has bound, as far as is known here. SetBound leaves out the call when the name matches,
// so a stale value would send drawing to the wrong framebuffer.
GLuint boundForDrawing = 0;
GLuint boundForReading = 0;
GLFBOAttachments drawn;  // what is bound for drawing
uint64_t finishes = 1;   // counts waits: what was bound before the last one is drawn

// Passes each view with its attachment point and skips empty slots. Color i keeps its own point,
// so a gap between colors stays a gap.
template <typename Visit>
void ForEachView(const GLFBOAttachments& attachments, Visit visit) {
    if (attachments.depth) {
        visit(attachments.depth, GLenum{GL_DEPTH_ATTACHMENT});
    }
    if (attachments.stencil) {
        visit(attachments.stencil, GLenum{GL_STENCIL_ATTACHMENT});
    }
    for (GLenum i = 0; i < kGLDrawBuffers; i++) {
        if (attachments.colors[i]) {
            visit(attachments.colors[i], GL_COLOR_ATTACHMENT0 + i);
        }
    }
}

// A view may be attached twice, as depth and stencil.
template <typename Visit>
void ForEachSurface(const GLFBOAttachments& attachments, Visit visit) {
    // Such a surface is therefore counted twice, which is harmless to the count, as adding and
    // releasing both go through here.
    ForEachView(attachments, [&](const GLTextureView* view, GLenum) { visit(view->surface); });
}

// Marks the surface and, if the view has one, its separate storage, so that GLFBO_FinishDrawing
// finds the drawing whichever of them it is given.
void NoteDrawing(const GLFBOAttachments& attachments) {
    ForEachView(attachments, [](GLTextureView* view, GLenum) {
        view->surface->drawnAt = finishes;
        if (view->storage) {
            view->storage->drawnAt = finishes;
        }
    });
}

void Attach(GLenum target, GLenum point, const GLTextureView& view) {
    const GLAttachment attachment = GLTextureView_GetAttachment(view);
    switch (attachment.target) {
        case GL_TEXTURE_1D:
            _vmglFramebufferTexture1D(target, point, GL_TEXTURE_1D, attachment.texture,
                                      attachment.level);
            break;
        case GL_TEXTURE_3D:
        case GL_TEXTURE_1D_ARRAY:
        case GL_TEXTURE_2D_ARRAY:
        case GL_TEXTURE_2D_MULTISAMPLE_ARRAY:
        case GL_TEXTURE_CUBE_MAP:
        case GL_TEXTURE_CUBE_MAP_ARRAY:
            // A layered attachment takes the whole level, so that a shader can choose the layer.
            // Otherwise just one layer is attached.
            if (attachment.isLayered) {
                _vmglFramebufferTexture(target, point, attachment.texture, attachment.level);
            } else {
                _vmglFramebufferTextureLayer(target, point, attachment.texture, attachment.level,
                                             attachment.layer);
            }
            break;
        default:
            _vmglFramebufferTexture2D(target, point, attachment.target, attachment.texture,
                                      attachment.level);
            break;
    }
}

// Null for nothing, or when a view has no texture.
bool CanAttach(const GLFBOAttachments& attachments) {
    // Needed besides canAll, which stays true for an empty set.
    bool isAny = false;
    bool canAll = true;
    ForEachView(attachments, [&](const GLTextureView* view, GLenum) {
        isAny = true;
        canAll = canAll && GLTextureView_GetAttachment(*view).texture != 0;
    });
    return isAny && canAll;
}

// Returns 0 when GL refuses the set. On success the new framebuffer is left bound both ways, and
// GLFBO_Bind puts the other direction back.
GLuint Assemble(const GLFBOAttachments& attachments, GLenum target) {
    GLuint name = 0;
    _vmglGenFramebuffers(1, &name);
    if (name == 0) {
        Log("GLFBO: Failed to allocate GL Framebuffer Object.\n");
        return 0;
    }
    _vmglBindFramebuffer(target, name);
    // Zero is GL_NONE, so empty slots take no output. With depth alone, both the draw buffers and
    // the read buffer are none.
    std::array<GLenum, kGLDrawBuffers> buffers = {};
    ForEachView(attachments, [&](const GLTextureView* view, GLenum point) {
        Attach(target, point, *view);
        if (point >= GL_COLOR_ATTACHMENT0 && point < GL_COLOR_ATTACHMENT0 + kGLDrawBuffers) {
            buffers[point - GL_COLOR_ATTACHMENT0] = point;
        }
    });
    // Both ways, as it may be bound either way later.
    _vmglBindFramebuffer(GL_FRAMEBUFFER, name);
    _vmglDrawBuffers(kGLDrawBuffers, buffers.data());
    _vmglReadBuffer(buffers[0]);
    const GLenum status = _vmglCheckFramebufferStatus(target);
    boundForDrawing = boundForReading = name;
    if (status == GL_FRAMEBUFFER_COMPLETE) {
        return name;
    }
    std::string formats;
    ForEachView(attachments, [&](const GLTextureView* view, GLenum) {
        formats += std::string(" ") + SVGA3dFormat_Name(view->format);
    });
    static uint32_t counter = 0;
    LogThrottled(&counter, "GLRenderer: %s: FBO assembly failed! status = 0x%04X, formats:%s\n",
                 "GLFBOCreateFBO", status, formats.c_str());
    // Comes before the deletion, so that the mirrored names don't keep one that GL may hand out
    // again.
    GLFBO_ForgetBindings();
    _vmglDeleteFramebuffers(1, &name);
    // The caller caches this 0, so a refused set isn't assembled and logged again at each draw.
    return 0;
}

// Undoes the counting in GLFBO_Bind. Refused sets were counted as well, so this is done for them
// too, though they have no name to delete.
void Release(const GLFBOAttachments& attachments, const Framebuffer& framebuffer) {
    ForEachSurface(attachments, [](GLSurface* surface) { surface->framebuffers--; });
    if (framebuffer.name != 0) {
        if (framebuffer.name == boundForDrawing || framebuffer.name == boundForReading) {
            GLFBO_ForgetBindings();
        }
        _vmglDeleteFramebuffers(1, &framebuffer.name);
    }
}

template <typename Match>
void EvictIf(Match match) {
    std::erase_if(framebuffers, [&](const auto& entry) {
        if (!match(entry.first)) {
            return false;
        }
        // Must run before the entry is erased, as it reads the views from the key.
        Release(entry.first, entry.second);
        return true;
    });
}

// Looks through the whole cache, which must not be empty. It runs only when a new set meets a full
// cache.
void EvictOldest() {
    const auto oldest = std::ranges::min_element(
        framebuffers, {}, [](const auto& entry) { return entry.second.lastUse; });
    Release(oldest->first, oldest->second);
    framebuffers.erase(oldest);
}

void SetBound(GLenum target, GLuint name) {
    GLuint& bound = target == GL_DRAW_FRAMEBUFFER ? boundForDrawing : boundForReading;
    if (bound != name) {
        _vmglBindFramebuffer(target, bound = name);
    }
}

}  // namespace

bool GLFBO_Bind(const GLFBOAttachments& attachments, GLenum target) {
    auto found = framebuffers.find(attachments);
    if (found == framebuffers.end()) {
        // Unlike a set that GL refuses, this isn't cached, so the next bind looks at the views
        // again.
        if (!CanAttach(attachments)) {
            return false;
        }
        // Makes room before the new entry goes in: its lastUse is still 0 then, and it would
        // itself be taken for the oldest.
        if (framebuffers.size() >= kCacheSize) {
            EvictOldest();
        }
        ForEachSurface(attachments, [](GLSurface* surface) { surface->framebuffers++; });
        // Saved after the eviction, which may have reset the bindings, and before Assemble, which
        // changes both.
        const GLuint drawing = boundForDrawing, reading = boundForReading;
        found = framebuffers.emplace(attachments, Framebuffer{Assemble(attachments, target)}).first;
        // The one for the other direction may be half of a blit.
        if (target == GL_DRAW_FRAMEBUFFER) {
            SetBound(GL_READ_FRAMEBUFFER, reading);
        } else {
            SetBound(GL_DRAW_FRAMEBUFFER, drawing);
        }
    }
    found->second.lastUse = ++uses;
    if (found->second.name == 0) {
        return false;
    }
    // Copied, as preparing the views may bind other sets, and adding those to the map can
    // invalidate the iterator.
    const GLuint name = found->second.name;
    ForEachView(attachments, [](GLTextureView* view, GLenum) { GLTextureView_Prepare(view); });
    SetBound(target, name);  // preparing may have bound others
    if (target == GL_DRAW_FRAMEBUFFER) {
        drawn = attachments;
        // Noted at the bind, as the draws that follow don't pass through here.
        NoteDrawing(drawn);
        glManager.dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
    }
    return true;
}

bool GLFBO_BindView(GLTextureView* view, GLenum target) {
    GLFBOAttachments attachments;
    if (view->gl.IsDepth()) {
        attachments.depth = view;
        // A combined format takes both points with one view. Colors go to slot 0, which Assemble
        // also makes the read buffer.
        attachments.stencil = view->gl.HasStencil() ? view : nullptr;
    } else {
        attachments.colors[0] = view;
    }
    return GLFBO_Bind(attachments, target);
}

bool GLFBO_BindImage(const GLSurfaceImage& image, uint32_t slice, GLenum target) {
    const Shim3DViewKind kind =
        image.surface->gl.IsDepth() ? SHIM3D_VIEW_DEPTH_STENCIL : SHIM3D_VIEW_RENDER_TARGET;
    return GLFBO_BindView(
        GLTextureView_GetInternal(kind, image.surface, image.mip, slice, GLSlices::One), target);
}

void GLFBO_MarkDrawWritten() {
    ForEachView(drawn, [](GLTextureView* view, GLenum) { GLTextureView_MarkWritten(view); });
}

void GLFBO_FinishDrawing(const GLSurface& surface) {
    // If a surface was marked at 5 and finishes is 5, this waits and counts to 6. Unless it is
    // bound for drawing again, the next call finds 5 against 6 and returns at once.
    if (glManager.drawsWithProcessor && surface.drawnAt == finishes) {
        _vmglFinish();
        finishes++;
        // The framebuffer stays bound and can be drawn to without a new bind, so its surfaces must
        // carry the new count.
        NoteDrawing(drawn);  // more may come
    }
}

void GLFBO_ForgetBindings() {
    boundForDrawing = boundForReading = 0;
    // Without this, GLFBO_MarkDrawWritten would go on marking views that are no longer bound.
    drawn = {};
    _vmglBindFramebuffer(GL_FRAMEBUFFER, 0);
    glManager.dirty.groups |= SHIM3D_DIRTY_RENDER_TARGETS;
}

void GLFBO_EvictView(const GLTextureView* view) {
    // The count spares a search of the whole cache for surfaces that are in no set.
    if (view->surface && view->surface->framebuffers != 0) {
        EvictIf([&](const GLFBOAttachments& attachments) {
            return attachments.depth == view || attachments.stencil == view ||
                   std::ranges::find(attachments.colors, view) != attachments.colors.end();
        });
    }
}

void GLSurface_EvictFramebuffers(const GLSurface* surface) {
    // Compares surfaces, not views, so a set goes if one of its views belongs to this surface.
    EvictIf([&](const GLFBOAttachments& attachments) {
        bool isAttached = false;
        ForEachSurface(attachments,
                       [&](const GLSurface* other) { isAttached |= other == surface; });
        return isAttached;
    });
}

void GLFBO_ExitCache() {
    EvictIf([](const GLFBOAttachments&) { return true; });
}

void GLFBO_ClearMip(GLSurface* surface, uint32_t mip) {
    const GLFormatInfo& format = surface->gl;
    GLManager_MarkDisturbed();
    // Clears obey the scissor, the rasterizer discard and the write masks. State left from an
    // earlier draw would keep parts of the image from becoming zero.
    GLState_Set(GLSwitch::ScissorTest, false);
    GLState_Set(GLSwitch::RasterizerDiscard, false);
    GLState_SetColorMask(kGLWriteAll);
    GLState_SetDepthWrite(true);
    _vmglStencilMask(UINT32_MAX);
    GLState_SetSampleMask(UINT32_MAX);
    static constexpr std::array<GLfloat, 4> kFloats = {};
    static constexpr std::array<GLint, 4> kInts = {};
    static constexpr std::array<GLuint, 4> kUints = {};
    for (uint32_t slice = 0; slice < GLSurface_GetSliceCount(*surface, mip); slice++) {
        if (!GLFBO_BindImage({surface, slice, mip}, slice, GL_DRAW_FRAMEBUFFER)) {
            return;
        }
        // Tested before depth alone, so that combined formats have both parts cleared by one call.
        if (format.HasStencil()) {
            _vmglClearBufferfi(GL_DEPTH_STENCIL, 0, 0, 0);
        } else if (format.IsDepth()) {
            // The call must fit the kind of format: GL leaves the result undefined if an integer
            // color buffer is cleared with floats, or signed with unsigned.
            _vmglClearBufferfv(GL_DEPTH, 0, kFloats.data());
        } else if (!format.IsInteger()) {
            _vmglClearBufferfv(GL_COLOR, 0, kFloats.data());
        } else if (format.IsSigned()) {
            _vmglClearBufferiv(GL_COLOR, 0, kInts.data());
        } else {
            _vmglClearBufferuiv(GL_COLOR, 0, kUints.data());
        }
    }
}
