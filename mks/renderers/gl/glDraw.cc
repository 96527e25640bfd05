/*
 * Turns the guest's draw state into GL calls, sending mostly what has changed since the last draw.
 * GLDraw_Begin makes the context current and collects the changes in glManager.dirty.
 * GLDrawSendState then works through them in a fixed order: program, sources, targets, textures,
 * fixed state, vertices and constants, and last it starts stream output and queries. The static
 * draw object remembers what GL was given, so it has to change together with GL's own state.
 * GLDraw_Init has to come before the first draw, and GLDraw_AfterDraw closes what GLDrawSendState
 * opened.
 */
#include "mks/renderers/gl/glDraw.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <optional>
#include <utility>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glDrawParts.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glSampler.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/gl/host/glContextMux.h"
#include "mks/renderers/gl/shaders/glShader.h"
#include "mks/renderers/gl/surfaces/glFbo.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/surfaces/glSurfaceBuffer.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

constexpr uint32_t kMaxConstants = 65536;     // bytes of a constant buffer
// With such a divisor the instance number divided by it stays 0, so every vertex of every instance
// reads the first element.
constexpr uint32_t kNeverSteps = UINT32_MAX;  // a divisor: all instances get the first value

// Mirrors the state of the one vertex array object, so that only differences are sent. The zeros
// match a new object, in which GL has all arrays disabled and all divisors at 0.
struct Attribs {
    uint32_t enabled = 0;  // a bit for each array
    std::array<GLuint, SHIM3D_MAX_ELEMENTS> divisors = {};
};

// What has to survive from one draw to the next. There is one instance, and GLDraw_Exit resets it
// as a whole, so that the mirrored values never outlive the GL objects they describe.
struct Draw {
    GLuint vertexArray = 0;
    Attribs attribs;
    std::unique_ptr<GLSurface> dummy;          // is drawn to when there is no target
    const GLShaderProgram* program = nullptr;  // of the last draw
    uint32_t startInstance = 0;
    uint32_t firstInstance = 0;
    // Bit i stands for target i. The value is reused while neither the shaders nor the blend state
    // change.
    uint8_t written = 0;    // colour targets of the last draw
    // Attributes that are fetched as textures take the units from this number on, so BindTextures
    // has to set it before SendVertexInput reads it.
    uint32_t numUnits = 0;  // textures that the last draw bound, without those of attributes
    // For constant buffers that GL can't bind as they are: it gets a copy, or uniforms.
    struct Constants {
        // Stays 0 until CopyConstants first needs a buffer for this stage and slot. After that the
        // same buffer is refilled.
        GLuint copy = 0;
        // Also true for constants sent as uniforms. In both cases GL doesn't see later writes to
        // the guest's buffer, so a new version has to be sent even when the slot isn't dirty.
        bool isCopied = false;
        uint64_t version = 0;  // of the contents that were copied
    };
    std::array<std::array<Constants, GLSL_CONSTANT_BUFFERS>, GLSL_STAGES> constants = {};
    // Set as soon as one slot is copied. It makes each later draw compare versions, and only a
    // forced send clears it.
    bool copiesConstants = false;
};
Draw draw;

GLTextureView* ToView(Shim3DView* view) { return static_cast<GLTextureView*>(view); }

// ---- Contents ---------------------------------------------------------------------------------

void SyncBuffer(uint32_t sid) {
    if (GLSurface* const surface = GLManager_GetSurface(sid)) {
        GLSurface_SyncMip(surface, 0, 0, 1);
    }
}

// Everything that the draw reads, before its state is sent: bringing it up to date may draw, too.
void PrepareSources(const GLShaderProgram& program, const Shim3DDrawState& state) {
    for (const GLProgramSampler& sampler : program.samplers) {
        if (GLTextureView* const view =
                ToView(state.stageBindings[sampler.stage][sampler.resource].view)) {
            GLTextureView_Prepare(view);
        }
    }
    // Only buffers that the layout refers to are synced. Elements that share a slot sync the same
    // buffer again, and slots out of range are passed over.
    if (state.elementLayout) {
        for (uint32_t i = 0; i < state.elementLayout->count; i++) {
            const uint32_t slot = state.elementLayout->elements[i].inputSlot;
            if (slot < state.vertexBuffers.size()) {
                SyncBuffer(state.vertexBuffers[slot].surfaceId);
            }
        }
    }
    SyncBuffer(state.indexBuffer.surfaceId);
}

// ---- Textures ---------------------------------------------------------------------------------

bool IsAlphaFormat(uint32_t format) { return format == SVGA3D_ALPHA8 || format == SVGA3D_A8_UNORM; }

// Unit n belongs to program.samplers[n]. A sampler without a view gets texture 0, so that the
// shader doesn't read a texture left there by an earlier draw.
void BindTextures(const GLShaderProgram& program, const Shim3DDrawState& state) {
    for (uint32_t unit = 0; unit < program.samplers.size(); unit++) {
        const GLProgramSampler& sampler = program.samplers[unit];
        GLTextureView* const view =
            ToView(state.stageBindings[sampler.stage][sampler.resource].view);
        const GLTextureBinding binding =
            view ? GLTextureView_GetTexture(view, sampler.target, sampler.comparison)
                 : GLTextureBinding{sampler.target, 0};
        _vmglActiveTexture(GL_TEXTURE0 + unit);
        _vmglBindTexture(binding.target, binding.texture);
        // GL reads buffer textures by texel index alone, without filtering or wrapping, so no
        // sampler object is needed for them.
        if (!view || binding.target == GL_TEXTURE_BUFFER) {
            continue;
        }
        GLSampler* object = nullptr;
        // The shader reads this texture without naming a sampler, so a fixed nearest one is used.
        // Whether it decodes sRGB depends on the view.
        if (sampler.sampler == GLSL_NO_SAMPLER) {
            object = GLSampler_GetFixed(GLFormat_IsSRGB(view->format) || view->decodesSRGB
                                            ? GLFixedSampler::NearestDecoding
                                            : GLFixedSampler::Nearest);
        } else {
            object = static_cast<GLSampler*>(
                state.stageBindings[sampler.stage][sampler.sampler].sampler);
            // The shader names a sampler but the guest has bound none at that slot.
            object = object ? object : GLSampler_GetFixed(GLFixedSampler::LinearDecoding);
        }
        const bool isSRGB = GLFormat_IsSRGB(view->format) || view->decodesSRGB;
        // The two flags are independent: an alpha-only view that isn't sRGB gets both, an sRGB
        // colour view gets neither.
        GLSampler_Bind(object, unit, binding.target,
                       (IsAlphaFormat(view->format) ? uint32_t{GL_SAMPLER_ALPHA_BORDER} : 0) |
                           (isSRGB ? 0 : uint32_t{GL_SAMPLER_PLAIN}));
    }
    // With three samplers and a stop, units 0 to 2 hold the textures, the stop gets unit 3, and
    // numUnits ends at 4, the first unit for fetched attributes.
    draw.numUnits = static_cast<uint32_t>(program.samplers.size());
    if (program.drawStop != -1) {
        GLDrawParts_BindStop(draw.numUnits++, program.drawStop);
    }
}

// ---- Targets ----------------------------------------------------------------------------------

// Some drivers refuse integer colours beside 16 bits of depth: then the depth gets 32.
GLTextureView* WidenDepth(GLTextureView* depth, const GLFBOAttachments& attachments) {
    // The depth view is returned as it is unless the driver has the quirk, a colour target is an
    // integer one and the depth has 16 bits. The colours in attachments must be filled in before
    // the call.
    const bool hasIntegers = std::ranges::any_of(
        attachments.colors, [](const GLTextureView* view) { return view && view->gl.IsInteger(); });
    if (!glManager.quirks.noIntegerColorWithD16 || !hasIntegers ||
        depth->gl.internalFormat != GL_DEPTH_COMPONENT16) {
        return depth;
    }
    // The wide view covers the same mips and slices as the original. It is made once and then
    // owned by the view it replaces, so later draws find it there.
    if (!depth->depth32) {
        depth->depth32.reset(
            GLTextureView_Create({.kind = SHIM3D_VIEW_DEPTH_STENCIL,
                                  .sid = depth->surface->id,
                                  .format = SVGA3D_Z_D32,
                                  .srgb = false,
                                  .dimension = static_cast<MKSSurfaceUsageKind>(depth->dimension),
                                  .firstMip = depth->firstMip,
                                  .mipLevels = depth->mipCount,
                                  .firstSlice = depth->firstSlice,
                                  .arraySize = depth->sliceCount,
                                  .firstElement = 0,
                                  .numElements = 0},
                                 false));
    }
    // If the wide view couldn't be made, the draw goes on with 16 bits.
    return depth->depth32 ? depth->depth32.get() : depth;
}

// The first view met sets the size that the others are compared with; value_or keeps it from then
// on. That view is compared with itself and so never differs, and empty targets don't count.
bool HaveDifferentSizes(const Shim3DDrawState& state) {
    std::optional<Svga3dExtent> first;
    const auto isOther = [&](Shim3DView* target) {
        const GLTextureView* const view = ToView(target);
        return view && GLTextureView_GetExtent(*view) !=
                           (first = first.value_or(GLTextureView_GetExtent(*view)));
    };
    return isOther(state.depthStencilView) || std::ranges::any_of(state.renderTargetViews, isOther);
}

// Begins with the outputs of the program and clears the targets whose write mask is 0. Outputs
// 0b0111 with nothing written to target 1 give 0b0111 & 0xFD = 0b0101. Without a blend state all
// outputs count as written.
uint8_t GetWrittenTargets(const GLShaderProgram& program, const Shim3DDrawState& state) {
    const auto* const blend = static_cast<const GLBlendState*>(state.blendState);
    uint8_t written = program.colorOutputs;
    for (uint32_t i = 0; blend && i < kGLDrawBuffers; i++) {
        written &= static_cast<uint8_t>(blend->targets[i].writeMask != 0 ? 0xFF : ~(1U << i));
    }
    return written;
}

GLFBOAttachments GetAttachments(const Shim3DDrawState& state) {
    GLFBOAttachments attachments;
    for (size_t i = 0; i < attachments.colors.size(); i++) {
        attachments.colors[i] = ToView(state.renderTargetViews[i]);
    }
    if (GLTextureView* const depth = ToView(state.depthStencilView)) {
        // Has to follow the loop over the colours, because WidenDepth looks for integer formats
        // among them. The stencil is then taken from the view that was chosen, which may be the
        // wide one.
        attachments.depth = WidenDepth(depth, attachments);
        attachments.stencil = attachments.depth->gl.HasStencil() ? attachments.depth : nullptr;
    }
    return attachments;
}

// GL has one encoding switch for the whole framebuffer, so a single sRGB target turns it on. A
// texture stored as sRGB but viewed with a plain format doesn't count by itself.
bool EncodesSRGB(const Shim3DDrawState& state) {
    return std::ranges::any_of(state.renderTargetViews, [](Shim3DView* target) {
        const GLTextureView* const view = ToView(target);
        return view && view->gl.internalFormat == GL_SRGB8_ALPHA8 &&
               (GLFormat_IsSRGB(view->format) || view->decodesSRGB);
    });
}

// Only the first colour target is asked, or the depth if there is none, since GL wants the same
// number of samples in all attachments.
bool HasMultisampledTarget(const Shim3DDrawState& state) {
    const GLTextureView* const view =
        ToView(state.renderTargetViews[0] ? state.renderTargetViews[0] : state.depthStencilView);
    return view && GLTextureView_GetSamples(*view) != 0;
}

// ---- Viewports --------------------------------------------------------------------------------

void SendViewports(const Shim3DDrawState& state) {
    const SVGADXViewport& first = state.viewports[0];
    const uint32_t count =
        std::min<uint32_t>(glManager.dirty.viewportCount, glManager.maxViewports);
    if (!vmGL_ARB_viewport_array.present) {
        // Without viewport arrays only the first viewport is sent, in whole pixels: an x of 10.75
        // becomes 10. GL refuses negative sizes, so they become 0.
        _vmglViewport(static_cast<GLint>(first.x), static_cast<GLint>(first.y),
                      static_cast<GLsizei>(std::max(first.width, 0.0F)),
                      static_cast<GLsizei>(std::max(first.height, 0.0F)));
        _vmglDepthRange(first.minDepth, first.maxDepth);
        return;
    }
    for (uint32_t i = 0; i < count; i++) {
        const SVGADXViewport& viewport = state.viewports[i];
        _vmglViewportIndexedf(i, viewport.x, viewport.y, std::max(viewport.width, 0.0F),
                              std::max(viewport.height, 0.0F));
        _vmglDepthRangeIndexed(i, viewport.minDepth, viewport.maxDepth);
    }
}

// Turns edges into a corner and a size. From left -5 to right 20 becomes left 0 and width 20, as
// the part left of 0 is cut off first. A rectangle with right before left gets width 0, because GL
// refuses negative sizes.
void SendScissors(const Shim3DDrawState& state) {
    const uint32_t count = std::min<uint32_t>(glManager.dirty.scissorCount, glManager.maxViewports);
    for (uint32_t i = 0; i < count; i++) {
        const SVGADXScissorRect& rect = state.scissorRects[i];
        const GLint left = std::max(rect.left, 0), top = std::max(rect.top, 0);
        const GLsizei width = std::max(rect.right, left) - left;
        const GLsizei height = std::max(rect.bottom, top) - top;
        if (vmGL_ARB_viewport_array.present) {
            // Without viewport arrays GL has one scissor rectangle, so the others are dropped.
            _vmglScissorIndexed(i, left, top, width, height);
        } else if (i == 0) {
            _vmglScissor(left, top, width, height);
        }
    }
}

// ---- Fixed state ------------------------------------------------------------------------------

void SendStencil(const Shim3DFixedState& fixed) {
    // GL takes a signed reference and clamps negative ones to 0. Without the top bit, 0x800000FF
    // stays usable as 0xFF. Both faces share the reference and the masks.
    const auto ref = static_cast<GLint>(fixed.stencilRef & INT32_MAX);
    _vmglStencilOpSeparate(GL_FRONT, GLMapStencilOp(fixed.stencilFailOp),
                           GLMapStencilOp(fixed.stencilDepthFailOp),
                           GLMapStencilOp(fixed.stencilPassOp));
    _vmglStencilOpSeparate(GL_BACK, GLMapStencilOp(fixed.backStencilFailOp),
                           GLMapStencilOp(fixed.backStencilDepthFailOp),
                           GLMapStencilOp(fixed.backStencilPassOp));
    _vmglStencilFuncSeparate(GL_FRONT, GLMapCompareFunc(fixed.stencilFunc), ref,
                             fixed.stencilReadMask);
    _vmglStencilFuncSeparate(GL_BACK, GLMapCompareFunc(fixed.backStencilFunc), ref,
                             fixed.stencilReadMask);
    _vmglStencilMask(fixed.stencilWriteMask);
}

// Depends on the format of the depth target as well as on the fixed state, so it has to be sent
// again when the targets change. With a bias of 4 a float buffer gets 4 units, and any other, or
// none, gets 2.
void SendDepthBias(const Shim3DDrawState& state) {
    const Shim3DFixedState& fixed = state.fixed;
    const bool isOn = fixed.depthBias != 0 || fixed.slopeScaledDepthBias != 0;
    GLState_Set(GLSwitch::PolygonOffset, isOn);
    if (isOn) {
        const GLTextureView* const depth = ToView(state.depthStencilView);
        const bool isFloat = depth && (depth->gl.internalFormat == GL_DEPTH_COMPONENT32F ||
                                       depth->gl.internalFormat == GL_DEPTH32F_STENCIL8);
        // The steps of other buffers count twice.
        _vmglPolygonOffset(fixed.slopeScaledDepthBias,
                           isFloat ? fixed.depthBias : fixed.depthBias / 2);
    }
}

// Sends the whole group each time. Several values also depend on the program or on the targets,
// which is why GLDrawSendState calls it when those change, too.
void SendFixedState(const GLShaderProgram& program, const Shim3DDrawState& state) {
    const Shim3DFixedState& fixed = state.fixed;
    const bool makesSprites =
        (program.key.flags & (GLSL_KEY_SPRITES_FROM_POINTS | GLSL_KEY_SPRITES_FROM_TRIANGLES)) != 0;
    // The guest's rows begin at the top. Where pixels are sampled at their corners GL would give
    // the edge of the first row to nobody, if it turned the picture itself.
    const bool isTurned = !vmGL_ARB_clip_control.present || fixed.pixelCenter == 0;
    GLState_SetClipControl(isTurned ? GL_LOWER_LEFT : GL_UPPER_LEFT, GL_ZERO_TO_ONE);
    GLState_Set(GLSwitch::DepthTest, fixed.depthEnable);
    GLState_SetDepthWrite(fixed.depthWriteEnable);
    GLState_Set(GLSwitch::Dither, fixed.ditherEnable);
    GLState_Set(GLSwitch::StencilTest, fixed.stencilEnable);
    // Clamping is the reverse of clipping: in GL, turning the clamp on turns off clipping at the
    // near and far planes.
    GLState_Set(GLSwitch::DepthClamp, !fixed.depthClipEnable);
    GLState_Set(GLSwitch::ScissorTest, fixed.scissorEnable);
    _vmglDepthFunc(GLMapCompareFunc(fixed.depthFunc));
    SendStencil(fixed);
    SendDepthBias(state);

    const GLenum cullMode = GLMapCullMode(fixed.cullMode);
    // Sprites and lines that are built from triangles have a winding the guest didn't choose, so
    // culling by it could remove them.
    const bool culls = cullMode != GL_NONE && !makesSprites && !program.linesAreTriangles;
    GLState_Set(GLSwitch::CullFace, culls);
    if (culls) {
        GLState_SetCullFace(cullMode);
    }
    // Turning the picture upside down reverses the winding on the screen, so the mapping has to
    // know about it.
    _vmglFrontFace(GLMapFrontFace(fixed.frontWinding, isTurned));
    // Sprites are filled even when the guest asks for wireframe, which would otherwise show the
    // outlines of their triangles.
    GLState_SetPolygonMode(makesSprites ? GL_FILL : GLMapFillMode(fixed.fillMode));
    if (!makesSprites) {
        _vmglPointSize(std::max(fixed.pointSize, 1.0F));
    }
    // While this switch is on, GL takes the size that the shader writes and ignores the one from
    // glPointSize.
    GLState_Set(GLSwitch::PointSize, program.writesPointSize && !makesSprites);
    GLState_SetProvokingVertexLast(fixed.provokingVertexLast);

    const bool isStippled = fixed.linePattern.enable != 0;
    // GL refuses widths of 0 or less, so the least is 0.001, and a width that isn't finite becomes
    // 1. The guest stores the repeat count less one: 0 there is a factor of 1. A pattern of 0xFFFF
    // is a solid line.
    GLState_SetLine(std::isfinite(fixed.lineWidth) ? std::max(fixed.lineWidth, 0.001F) : 1,
                    isStippled ? fixed.linePattern.repeatMinus1 + 1 : 1,
                    isStippled ? fixed.linePattern.pattern : uint16_t{0xFFFF});
    GLState_Set(GLSwitch::LineStipple, isStippled);
    // When the shader key already asks for smooth lines, GL must not smooth them a second time.
    GLState_Set(GLSwitch::LineSmooth,
                fixed.antialiasedLineEnable && !(program.key.flags & GLSL_KEY_SMOOTH_LINES));

    // One bit for each sample the host can have: 8 samples give 0xFF. The limit of 31 keeps the
    // shift defined. Bits of the guest's mask above these don't matter.
    const uint32_t allSamples = (1U << std::min(glManager.maxSamples, 31U)) - 1;
    const bool hasAllSamples = (fixed.sampleMask & allSamples) == allSamples;
    // GL ignores the sample mask while multisampling is off. It is therefore turned on for a
    // multisampled target as well when the mask leaves out samples or the program reads them.
    GLState_Set(GLSwitch::Multisample,
                fixed.multisampleEnable ||
                    (HasMultisampledTarget(state) && (program.readsSamples || !hasAllSamples)));
    // Masks that cover every sample are sent as one and the same value, whatever their upper bits
    // are.
    GLState_SetSampleMask(hasAllSamples ? UINT32_MAX : fixed.sampleMask);
}

// A draw without a blend state uses the defaults of kNone, and an empty target has format 0. The
// colour mask comes out of the same step, as it depends on the blend state and the formats.
void SendBlendState(const GLShaderProgram& program, const Shim3DDrawState& state) {
    static const GLBlendState kNone;
    const auto* const blend = static_cast<const GLBlendState*>(state.blendState);
    std::array<uint32_t, kGLDrawBuffers> formats = {};
    for (size_t i = 0; i < formats.size(); i++) {
        const GLTextureView* const view = ToView(state.renderTargetViews[i]);
        formats[i] = view ? view->format : 0;
    }
    GLColorMask mask = GLBlendState_Apply(blend ? *blend : kNone, state.blendFactor, formats);
    // Each entry is one channel with a bit for each target, so one AND removes the targets that
    // the program doesn't write.
    for (uint8_t& channel : mask) {
        channel &= program.colorOutputs;  // others would get undefined colours
    }
    GLState_SetColorMask(mask);
}

// ---- Vertices ---------------------------------------------------------------------------------

// How a shader reads an attribute by itself: see glslMain.cc.
std::array<GLint, 4> GetFetchFormat(const GLVertexFormat& format) {
    // The result holds the number of components, the bytes of each, the kind and whether red and
    // blue are swapped. The shader gets the kind as a number, so the order of this enum matters.
    // Normalized unsigned bytes in BGRA order give {4, 1, 0, 1}.
    enum { kUnorm, kSnorm, kUint, kInt, kFloat };
    // These starting values describe 32-bit floats, which reach the default case unchanged.
    GLint bytes = 4;
    GLint kind = kFloat;
    switch (format.type) {
        case GL_UNSIGNED_BYTE:
            bytes = 1;
            kind = format.isNormalized ? kUnorm : kUint;
            break;
        case GL_BYTE:
            bytes = 1;
            kind = format.isNormalized ? kSnorm : kInt;
            break;
        case GL_UNSIGNED_SHORT:
            bytes = 2;
            kind = format.isNormalized ? kUnorm : kUint;
            break;
        case GL_SHORT:
            bytes = 2;
            kind = format.isNormalized ? kSnorm : kInt;
            break;
        case GL_HALF_FLOAT:
            bytes = 2;
            break;
        case GL_UNSIGNED_INT:
            kind = kUint;
            break;
        case GL_INT:
            kind = kInt;
            break;
        case GL_UNSIGNED_INT_2_10_10_10_REV:
            // Zero marks the packed format, whose components don't fill whole bytes.
            bytes = 0;
            kind = format.isNormalized ? kUnorm : kUint;
            break;
        default:
            break;
    }
    // GL_BGRA stands in the place of the size but is a GL token, not a number of components, so it
    // is replaced by 4.
    const bool isBGRA = format.size == GL_BGRA;
    return {isBGRA ? 4 : format.size, bytes, kind, isBGRA};
}

// Binds the buffer as a texture of bytes behind those of the program.
void SendFetchedAttrib(const GLShaderProgram& program, const MKSRenderInputElement& element,
                       const GLVertexFormat& format, GLSurface* buffer, uint32_t stride,
                       uint32_t offset, GLuint divisor, uint32_t unit) {
    // The uniforms carry the register in their names: register 17 has attr_S17, attr_format17 and
    // attr_place17.
    const std::string reg = std::to_string(element.inputRegister);
    const auto locate = [&](const char* name) {
        return _vmglGetUniformLocation(program.name, (name + reg).c_str());
    };
    const GLint texture = locate("attr_S");
    if (texture == -1 || !buffer) {
        return;
    }
    GLTextureView* const view =
        GLTextureView_GetInternal(SHIM3D_VIEW_SHADER_RESOURCE, buffer, 0, 0, GLSlices::One);
    // The texture is made once and stays with the buffer's view. As GL_R8UI it gives the shader
    // single bytes, from which it can assemble any format at any offset.
    if (view->texture == 0) {
        _vmglGenTextures(1, &view->texture);
        view->textureTarget = GL_TEXTURE_BUFFER;
        _vmglActiveTexture(GL_TEXTURE0 + unit);
        _vmglBindTexture(GL_TEXTURE_BUFFER, view->texture);
        _vmglTexBuffer(GL_TEXTURE_BUFFER, GL_R8UI, buffer->buffer);
    }
    _vmglActiveTexture(GL_TEXTURE0 + unit);
    _vmglBindTexture(GL_TEXTURE_BUFFER, view->texture);
    _vmglUniform1i(texture, static_cast<GLint>(unit));
    const std::array<GLint, 4> layout = GetFetchFormat(format);
    // Order: stride, offset, divisor. The limit is for kNeverSteps, which as a signed number would
    // turn into -1; INT32_MAX is still larger than any real instance count.
    const std::array<GLint, 4> place = {static_cast<GLint>(stride), static_cast<GLint>(offset),
                                        static_cast<GLint>(std::min<GLuint>(divisor, INT32_MAX)),
                                        0};
    _vmglUniform4iv(locate("attr_format"), 1, layout.data());
    _vmglUniform4iv(locate("attr_place"), 1, place.data());
}

// False when GL can't read the vertices.
bool SendVertexInput(const GLShaderProgram& program, const Shim3DDrawState& state,
                     const GLDrawCall& call) {
    // Pointers and divisors are sent element by element, while the arrays to enable are only
    // collected and switched at the end. An early return therefore leaves the enabled bits in step
    // with GL.
    GLState_BindVertexArray(draw.vertexArray);
    const bool hasBaseInstance = GLDraw_HasBaseInstance(state, call.startInstance);
    uint32_t enabled = 0;
    uint32_t numFetched = 0;
    const Shim3DElementLayout* const layout = state.elementLayout;
    for (uint32_t i = 0; layout && i < layout->count; i++) {
        const MKSRenderInputElement& element = layout->elements[i];
        const GLVertexFormat format =
            GLDraw_GetVertexFormat(element.format, layout->isGuestDefined);
        // Such an element is left out and its bit stays clear, so the loop at the end disables the
        // array if an earlier draw had enabled it.
        if (element.inputRegister >= SHIM3D_MAX_ELEMENTS || format.type == GL_NONE ||
            element.inputSlot >= state.vertexBuffers.size()) {
            continue;
        }
        const Svga3dVertexBuffer& binding = state.vertexBuffers[element.inputSlot];
        GLSurface* const buffer = GLManager_GetSurface(binding.surfaceId);
        const bool hasBuffer = buffer && buffer->buffer != 0;
        // Without a buffer, stride and offset are 0 and the attribute reads from the shared buffer
        // of zeros below.
        const uint32_t stride = hasBuffer ? binding.stride : 0;
        if (stride > glManager.maxVertexAttribStride) {
            static uint32_t counter = 0;
            WarningThrottled(&counter, "GLDraw: stride (%u) is larger than the HW limit(%d)!\n",
                             stride, glManager.maxVertexAttribStride);
            return false;
        }
        const bool isInstanced = element.inputSlotClass != 0;
        const uint32_t step = element.instanceDataStepRate;
        uint32_t offset = hasBuffer ? element.alignedByteOffset + binding.offset : 0;
        if (isInstanced) {
            // Moves the start by whole steps: firstInstance 5 with a step of 2 and a stride of 16
            // gives 5 / 2 * 16 = 32 bytes.
            offset += step != 0 ? call.firstInstance / step * stride : 0;
            // GL adds the base instance after dividing by the divisor, so the replacement doesn't
            // divide either: a start of 3 with a stride of 16 adds 48 bytes, whatever the step is.
            offset += hasBaseInstance ? 0 : call.startInstance * stride;
        }
        // A stride of 0 means "packed" to GL, and the same value for all to the guest.
        const GLuint divisor = stride == 0    ? kNeverSteps
                               : !isInstanced ? 0
                               : step == 0    ? kNeverSteps
                                              : step;
        const GLuint reg = element.inputRegister;
        // GL has no array for this register, so the shader fetches the attribute itself from a
        // texture unit behind those of the program.
        if (reg >= glManager.maxVertexAttribs) {
            SendFetchedAttrib(program, element, format, hasBuffer ? buffer : nullptr, stride,
                              offset, divisor, draw.numUnits + numFetched++);
            continue;
        }
        GLState_BindArrayBuffer(hasBuffer ? buffer->buffer : GLSurfaceBuffer_GetZeros());
        const auto* const place = reinterpret_cast<const void*>(uintptr_t{offset});
        // The plain call would convert the integers to floats, which an integer input of a shader
        // can't read.
        if (format.IsInteger()) {
            _vmglVertexAttribIPointer(reg, format.size, format.type, static_cast<GLsizei>(stride),
                                      place);
        } else {
            _vmglVertexAttribPointer(reg, format.size, format.type, format.isNormalized,
                                     static_cast<GLsizei>(stride), place);
        }
        // The assignment inside the call keeps the mirror equal to GL, even if a later element
        // makes the method return early.
        if (draw.attribs.divisors[reg] != divisor) {
            _vmglVertexAttribDivisorARB(reg, draw.attribs.divisors[reg] = divisor);
        }
        enabled |= 1U << reg;
    }
    if (numFetched != 0) {
        static bool isLogged = false;
        if (!std::exchange(isLogged, true)) {
            Log("GLDraw: Shader has %d attributes, supported %d attributes!\n", layout->count,
                glManager.maxVertexAttribs);
        }
        // gl_InstanceID doesn't include the base instance, so fetching shaders have to add it.
        // Where GL can't apply it the offsets already contain it, and the uniform is 0.
        _vmglUniform1i(_vmglGetUniformLocation(program.name, "baseInstance"),
                       hasBaseInstance ? static_cast<GLint>(call.startInstance) : 0);
    }
    // Only the bits that differ are switched. From 0b0011 to 0b0110 the difference is 0b0101:
    // array 2 is enabled, array 0 disabled, and array 1 left alone.
    const uint32_t changed = enabled ^ draw.attribs.enabled;
    for (GLuint reg = 0; reg < glManager.maxVertexAttribs; reg++) {
        if (changed >> reg & 1) {
            if (enabled >> reg & 1) {
                _vmglEnableVertexAttribArray(reg);
            } else {
                _vmglDisableVertexAttribArray(reg);
            }
        }
    }
    draw.attribs.enabled = enabled;
    return true;
}

// ---- Constant buffers -------------------------------------------------------------------------

// A copy of the guest's constants with zeros behind them, for where GL needs more bytes or another
// place than the guest's.
GLuint CopyConstants(uint32_t stage, uint32_t slot, const GLSurface* buffer, uint32_t offset,
                     uint32_t size) {
    // A reference into draw, so the new name is kept for later draws.
    GLuint& copy = draw.constants[stage][slot].copy;
    if (copy == 0) {
        _vmglGenBuffers(1, &copy);
    }
    static constexpr std::array<uint8_t, kMaxConstants> kZeros = {};
    _vmglBindBuffer(GL_COPY_WRITE_BUFFER, copy);
    // Filling the whole buffer makes constants beyond the guest's data read as 0, and all of them
    // when there is no buffer. It also gives the buffer new contents without changing what earlier
    // draws read.
    _vmglBufferData(GL_COPY_WRITE_BUFFER, kMaxConstants, kZeros.data(), GL_DYNAMIC_COPY);
    if (buffer && size != 0) {
        _vmglBindBuffer(GL_COPY_READ_BUFFER, buffer->buffer);
        _vmglCopyBufferSubData(GL_COPY_READ_BUFFER, GL_COPY_WRITE_BUFFER, offset, 0, size);
    }
    return copy;
}

void SendConstantBuffers(const GLShaderProgram& program, const Shim3DDrawState& state,
                         bool isForced) {
    // A forced run looks at every slot of the program again and sets the flag anew if one still
    // needs a copy. Other runs may skip slots, so they must not clear it.
    draw.copiesConstants &= !isForced;
    for (uint32_t stage = 0; stage < GLSL_STAGES; stage++) {
        const GLShaderObject* const shader = program.key.stages[stage];
        const uint16_t dirty = glManager.dirty.slots[stage].constantBuffers;
        for (uint32_t slot = 0; shader && slot < GLSL_CONSTANT_BUFFERS; slot++) {
            // The shader's sizes are in registers of 16 bytes: 20 registers need 320 bytes, and
            // the limit is reached at 4096.
            const uint32_t needed =
                std::min(shader->stage.constantBufferSizes[slot] * 16, kMaxConstants);
            const SVGADXConstantBuffer& binding = state.constantBuffers[stage][slot];
            GLSurface* buffer = GLManager_GetSurface(binding.surfaceId);
            buffer = buffer && buffer->buffer != 0 ? buffer : nullptr;
            Draw::Constants& constants = draw.constants[stage][slot];
            const uint64_t version = buffer ? buffer->contentsVersion : 0;
            // A slot is skipped when the shader doesn't read it, or when nothing about it changed.
            // For a buffer that is bound directly the dirty bit is enough, as GL sees new contents
            // by itself; a copy also needs the same version.
            if (needed == 0 || (!isForced && !(dirty >> slot & 1) &&
                                (!constants.isCopied || version == constants.version))) {
                continue;
            }
            // Limiting the offset first keeps the subtraction below from wrapping. With a width of
            // 256, an offset of 300 becomes 256 and 0 bytes are available.
            const uint32_t offset = buffer ? std::min(binding.offset, buffer->Width()) : 0;
            const uint32_t available =
                buffer ? std::min({binding.size, buffer->Width() - offset, kMaxConstants}) : 0;
            if (program.usesUniformBlocks) {
                // Each stage has its own range of binding points: with 14 blocks per stage, slot 2
                // of stage 1 is point 16.
                const GLuint point = stage * glManager.maxUniformBlocks + slot;
                // GL needs an aligned offset and at least as many bytes as the block has. Without
                // a buffer 0 bytes are available and needed isn't 0, so this is true and the
                // direct binding below always has a buffer.
                constants.isCopied =
                    available < needed || offset % glManager.uniformBufferOffsetAlignment != 0;
                if (!constants.isCopied) {
                    _vmglBindBufferRange(GL_UNIFORM_BUFFER, point, buffer->buffer, offset,
                                         available);
                } else {
                    _vmglBindBufferBase(GL_UNIFORM_BUFFER, point,
                                        CopyConstants(stage, slot, buffer, offset, available));
                    // The contents just copied have this version. SendConstantBuffers compares it
                    // at the next draw to see whether the copy is out of date.
                    constants.version = version;
                    draw.copiesConstants = true;
                }
                continue;
            }
            const GLint location = program.stages[stage].constantBuffers[slot];
            // Uniforms are sent as whole registers: of 100 available bytes 96 are used. Without a
            // buffer the size is 0, so the mapping below isn't reached.
            const uint32_t size = std::min(available, needed) / 16 * 16;
            if (location == -1 || size == 0) {
                continue;
            }
            if (const uint8_t* const data =
                    GLSurfaceBuffer_Map(buffer, MKS_MAP_READ, offset, size)) {
                _vmglUniform4fv(location, static_cast<GLsizei>(size / 16),
                                reinterpret_cast<const GLfloat*>(data));
                GLSurfaceBuffer_Unmap(buffer);
                // Uniforms are a copy too, so later writes to the buffer have to be noticed by its
                // version.
                constants.isCopied = draw.copiesConstants = true;
                constants.version = version;
            }
        }
    }
}

}  // namespace

// Each line of the included table becomes a case of the switch. Its last two columns are
// alternatives, of which isGuestDefined picks one. Formats that aren't in the table give an empty
// result.
GLVertexFormat GLDraw_GetVertexFormat(uint32_t format, bool isGuestDefined) {
    constexpr bool NORMALIZED = true, PLAIN = false;
    using enum GLSLAttribType;
    switch (format) {
#define VERTEX_FORMAT(name, type, size, normalized, legacy, guestDefined) \
    case name:                                                            \
        return {type, size, normalized, isGuestDefined ? guestDefined : legacy};
#include "mks/renderers/gl/glVertexFormat.inc"
#undef VERTEX_FORMAT
        default:
            return {};
    }
}

bool GLDraw_Begin(uint32_t cid, const Shim3DDrawState& state, Shim3DDirtySet* dirty,
                  GLPredicateUse use) {
    // After a switch GL's state may belong to another context, so everything counts as changed.
    // Otherwise the caller's changes join those still waiting from draws that weren't completed.
    if (GLContextMux_Switch(cid)) {
        Shim3DDirtySet_MarkAll(&glManager.dirty);
    } else {
        Shim3DDirtySet_Merge(*dirty, &glManager.dirty);
    }
    // The caller's marks now live on in glManager.dirty, so they can be cleared even if the draw
    // is given up later.
    Shim3DDirtySet_Clear(dirty);
    GLContextRecord* const context = GLContextMux_GetCurrent();
    if (!context) {
        return false;
    }
    const bool isChanged = (glManager.dirty.groups & SHIM3D_DIRTY_PREDICATION) != 0;
    // Conditional rendering is already under way for the same predicate, so a plain draw has
    // nothing to decide. Other uses go on and ask GLQuery_Predicate.
    if (context->isConditional && !isChanged && use == GLPredicateUse::Draw) {
        return true;
    }
    GLQuery* const query = GLManager_GetQuery(state.predicateQuery);
    const bool isWanted = GLQuery_Predicate(context, query, state.predicateValue != 0, use);
    glManager.dirty.groups &= ~SHIM3D_DIRTY_PREDICATION;
    return isWanted;
}

// GL draws only within the area that all attachments share, so a smaller target that isn't written
// would cut off the others. Colour targets that aren't written are then left out, unless neither
// depth nor a written colour would remain.
bool GLDraw_BindTargets(const Shim3DDrawState& state, uint8_t written) {
    GLFBOAttachments attachments = GetAttachments(state);
    if ((attachments.depth || written != 0) && HaveDifferentSizes(state)) {
        for (uint32_t i = 0; i < kGLDrawBuffers; i++) {
            attachments.colors[i] = written >> i & 1 ? attachments.colors[i] : nullptr;
        }
    }
    return GLFBO_Bind(attachments, GL_DRAW_FRAMEBUFFER);
}

// Returns the bound program, or null when nothing is to be drawn. Stream output and queries start
// only at the end, so a null result leaves neither of them open.
const GLShaderProgram* GLDrawSendState(uint32_t cid, const Shim3DDrawState& state,
                                       Shim3DDirtySet* dirtySet, const GLDrawCall& call) {
    if (!GLDraw_Begin(cid, state, dirtySet, GLPredicateUse::Draw)) {
        return nullptr;
    }
    const GLShaderProgram* const program = GLShader_BindProgram(state, call.isPolyline);
    if (!program) {
        return nullptr;
    }
    PrepareSources(*program, state);
    Shim3DDirtySet& dirty = glManager.dirty;
    // Another program has its own samplers, attributes and uniforms, so what depends on these is
    // sent again even if the guest changed nothing there.
    const bool isForced = program != draw.program || (dirty.groups & SHIM3D_DIRTY_SHADERS);
    draw.program = program;
    GLState_UseProgram(program->name);

    const bool hasTargets =
        state.depthStencilView ||
        std::ranges::any_of(state.renderTargetViews, [](auto* view) { return view != nullptr; });
    // The written targets depend only on the program's outputs and the blend state, so otherwise
    // the last value still holds.
    const uint8_t written = isForced || (dirty.groups & SHIM3D_DIRTY_BLEND_STATE)
                                ? GetWrittenTargets(*program, state)
                                : draw.written;
    const bool isWrittenChanged = std::exchange(draw.written, written) != written;
    // GLDraw_BindTargets leaves out targets only when the sizes differ, so only then does a change
    // in what is written need a new framebuffer.
    if ((dirty.groups & SHIM3D_DIRTY_RENDER_TARGETS) ||
        (isWrittenChanged && HaveDifferentSizes(state))) {
        // Without a target vertices are still written to buffers, for which GL wants one.
        const bool isBound =
            hasTargets ? GLDraw_BindTargets(state, written)
                       : GLFBO_BindImage({draw.dummy.get(), 0, 0}, 0, GL_DRAW_FRAMEBUFFER);
        if (!isBound) {
            return nullptr;
        }
        GLState_Set(GLSwitch::FramebufferSRGB, glManager.srgbDecode && EncodesSRGB(state));
    }
    // Without a target the vertices are processed but no pixels are made, so the dummy's contents
    // don't matter.
    GLState_Set(GLSwitch::RasterizerDiscard, !hasTargets);
    constexpr uint32_t kTextures = SHIM3D_DIRTY_SHADER_RESOURCES | SHIM3D_DIRTY_SAMPLERS;
    if (isForced || (dirty.groups & kTextures)) {
        BindTextures(*program, state);
    }
    // Viewports and scissors don't depend on the program, so isForced plays no part here.
    if (dirty.groups & SHIM3D_DIRTY_VIEWPORTS) {
        SendViewports(state);
    }
    if (dirty.groups & SHIM3D_DIRTY_SCISSOR_RECTS) {
        SendScissors(state);
    }
    constexpr uint32_t kRasterizer = SHIM3D_DIRTY_FIXED_STATE | SHIM3D_DIRTY_RENDER_TARGETS |
                                     SHIM3D_DIRTY_TOPOLOGY | SHIM3D_DIRTY_BLEND_STATE;
    if (isForced || (dirty.groups & kRasterizer)) {
        SendFixedState(*program, state);
        SendBlendState(*program, state);
        // Clip planes can come from the shader or from the guest's fixed state, and both sets are
        // needed.
        GLState_SetClipDistances(program->clipDistances | state.fixed.clipPlaneEnable);
        GLState_Set(GLSwitch::SeamlessCube, GLContextMux_GetCurrent()->kind == SHIM3D_CONTEXT_DX);
    }
    const GLenum topology = GLMapTopology(state.topology);
    const bool isStrip = topology == GL_LINE_STRIP || topology == GL_TRIANGLE_STRIP ||
                         topology == GL_LINE_STRIP_ADJACENCY ||
                         topology == GL_TRIANGLE_STRIP_ADJACENCY;
    // In a list the index is one like others.
    const bool restarts = call.isIndexed && state.fixed.primitiveRestartEnable && isStrip;
    GLState_Set(GLSwitch::PrimitiveRestart, restarts);
    if (restarts) {
        _vmglPrimitiveRestartIndex(state.fixed.primitiveRestartIndex);
    }
    GLShader_SetProgramUniforms(*program, state, call, isForced);
    // Changed textures are included because they may move the units behind the program's own,
    // where the fetched attributes are bound.
    constexpr uint32_t kVertices = SHIM3D_DIRTY_ELEMENT_LAYOUT | SHIM3D_DIRTY_INPUT_BUFFERS;
    // The two instance numbers are part of the offsets that were sent, so a draw with other
    // numbers needs new ones even if nothing is dirty.
    if (isForced || (dirty.groups & (kVertices | kTextures)) ||
        call.startInstance != draw.startInstance || call.firstInstance != draw.firstInstance) {
        if (!SendVertexInput(*program, state, call)) {
            return nullptr;
        }
        draw.startInstance = call.startInstance;
        draw.firstInstance = call.firstInstance;
    }
    // SendVertexInput binds the array only when it runs, and the draw needs it in any case.
    GLState_BindVertexArray(draw.vertexArray);
    // Copies can get out of date without a dirty mark, when only the contents of the guest's
    // buffer change. As long as there are any, each draw has to check them.
    if (isForced || (dirty.groups & SHIM3D_DIRTY_CONSTANT_BUFFERS) || draw.copiesConstants) {
        SendConstantBuffers(*program, state, isForced);
    }
    // The marks are cleared only here, so a draw that was given up above leaves them for the next
    // one.
    Shim3DDirtySet_Clear(&dirty);

    GLContextRecord* const context = GLContextMux_GetCurrent();
    const GLShaderObject* const geometry = program->key.stages[VMGI_PROGRAM_GEOMETRY];
    // Stream output knows only points, lines and triangles, so strips count as their basic
    // primitive. With a geometry shader its output decides instead of the topology.
    GLenum mode = topology == GL_POINTS ? GL_POINTS : GL_TRIANGLES;
    if (geometry) {
        mode = geometry->stage.outputPrimitive == VMGI_PRIMITIVE_POINTS       ? GL_POINTS
               : geometry->stage.outputPrimitive == VMGI_PRIMITIVE_LINE_STRIP ? GL_LINES
                                                                              : GL_TRIANGLES;
    } else if (topology == GL_LINES || topology == GL_LINE_STRIP ||
               topology == GL_LINES_ADJACENCY || topology == GL_LINE_STRIP_ADJACENCY) {
        mode = GL_LINES;
    }
    // Has to come after all other work: GL doesn't let the program change during stream output,
    // and draws made while preparing the sources would be captured as well.
    GLStreamOut_Begin(context, state, mode);
    GLQuery_StartObjects(context);
    return program;
}

// GL adds the base instance even to arrays that never step. With a start of 5, an attribute meant
// to repeat its first value would read element 5. One such slot therefore makes the answer false
// for the whole draw, and SendVertexInput moves the offsets instead. A start of 0 needs no such
// check.
bool GLDraw_HasBaseInstance(const Shim3DDrawState& state, uint32_t startInstance) {
    const Shim3DElementLayout* const layout = state.elementLayout;
    for (uint32_t i = 0; startInstance != 0 && layout && i < layout->count; i++) {
        const uint32_t slot = layout->elements[i].inputSlot;
        if (slot < state.vertexBuffers.size() &&
            (state.vertexBuffers[slot].stride == 0 ||
             !GLManager_GetSurface(state.vertexBuffers[slot].surfaceId))) {
            return false;
        }
    }
    return vmGL_ARB_base_instance.present;
}

// Belongs after each draw for which GLDrawSendState returned a program, as it ends the stream
// output begun there and marks the targets as written.
void GLDraw_AfterDraw() {
    GLStreamOut_EndCurrent();
    GLFBO_MarkDrawWritten();
}

// Needs a current GL context. Both objects are required: the vertex array for every draw, the
// dummy surface for draws without a target.
bool GLDraw_Init() {
    _vmglGenVertexArrays(1, &draw.vertexArray);
    draw.dummy = GLSurface_Create(
        {.format = SVGA3D_R8G8B8A8_UNORM, .extent = {4, 4, 1}, .usageClass = MKS_SURFACE_RENDERER},
        nullptr);
    if (draw.vertexArray == 0) {
        Log("%s: Failed to allocate GL VAO.\n", "GLManagerInitContext");
    }
    return draw.vertexArray != 0 && draw.dummy;
}

void GLDraw_Exit() {
    if (draw.vertexArray != 0) {
        // Unbinding first keeps GLState from holding on to a name that is about to be deleted.
        GLState_BindVertexArray(0);
        _vmglDeleteVertexArrays(1, &draw.vertexArray);
    }
    for (const auto& stage : draw.constants) {
        for (const Draw::Constants& constants : stage) {
            // GL ignores the name 0, so slots that never had a copy need no check.
            _vmglDeleteBuffers(1, &constants.copy);
        }
    }
    // Frees the dummy surface and sets the mirrored values back to 0, which is what the vertex
    // array of a later GLDraw_Init starts with.
    draw = {};
}
