/*
 * Turns a guest's sampler settings, or the renderer's fixed ones, into GL parameters and applies
 * them to a texture unit. A GLSamplerDesc is filled first, GLSampler_Create keeps it, and
 * GLSampler_Bind later passes it to GL with what the texture needs. With sampler objects, up to
 * four variants of one description are kept and bound by name; otherwise the same values are
 * written into the bound texture. Both ways go through Apply, so they can't drift apart. The fixed
 * samplers live in one table that GLSampler_InitFixed fills and GLSampler_ExitFixed empties, and
 * GL has to be current for both.
 */
#include "mks/renderers/gl/glSampler.h"

#include <algorithm>

#include "lib/svga/svga3dNames.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glStateMap.h"

namespace {

// The entries are null before GLSampler_InitFixed and after GLSampler_ExitFixed, and
// GLSampler_GetFixed then returns null.
std::array<GLSampler*, static_cast<size_t>(GLFixedSampler::Count)> fixedSamplers;

// One axis is enough, as the border colour can then be sampled.
bool ClampsToBorder(const GLSamplerDesc& desc) {
    return std::ranges::find(desc.wrap, GL_CLAMP_TO_BORDER) != desc.wrap.end();
}

// Sets all parameters, of a sampler object or of a bound texture.
template <typename SetInt, typename SetFloat, typename SetColor>
void Apply(const GLSamplerDesc& desc, uint32_t use, SetInt setInt, SetFloat setFloat,
           SetColor setColor) {
    std::array<float, 4> color = desc.borderColor;
    // The texture's alpha is read from its red channel, so the border's alpha has to be there too.
    // A border of 0, 0, 0, 1 is sent as 1, 0, 0, 1; without this, alpha would read as 0 outside
    // the texture.
    if (use & GL_SAMPLER_ALPHA_BORDER) {
        color[0] = color[3];
    }
    setColor(GL_TEXTURE_BORDER_COLOR, color.data());
    setInt(GL_TEXTURE_MIN_FILTER, desc.minFilter);
    setInt(GL_TEXTURE_MAG_FILTER, desc.magFilter);
    setInt(GL_TEXTURE_WRAP_S, desc.wrap[0]);
    setInt(GL_TEXTURE_WRAP_T, desc.wrap[1]);
    setInt(GL_TEXTURE_WRAP_R, desc.wrap[2]);
    setFloat(GL_TEXTURE_MIN_LOD, desc.minLOD);
    setFloat(GL_TEXTURE_MAX_LOD, desc.maxLOD);
    setFloat(GL_TEXTURE_LOD_BIAS, desc.lodBias);
    setInt(GL_TEXTURE_COMPARE_MODE, desc.compareMode);
    setInt(GL_TEXTURE_COMPARE_FUNC, desc.compareFunc);
    // GL knows this parameter only with the extension and would otherwise record an error. The
    // same holds for the sRGB decoding below.
    if (vmGL_EXT_texture_filter_anisotropic.present) {
        setFloat(GL_TEXTURE_MAX_ANISOTROPY_EXT, desc.maxAnisotropy);
    }
    if (glManager.srgbDecode) {
        setInt(GL_TEXTURE_SRGB_DECODE_EXT,
               use & GL_SAMPLER_PLAIN ? GL_SKIP_DECODE_EXT : desc.srgbDecode);
    }
}

// Returns 0 when GL gives no name, and then sets no parameters.
GLuint MakeObject(const GLSamplerDesc& desc, uint32_t use) {
    GLuint name = 0;
    _vmglGenSamplers(1, &name);
    if (name != 0) {
        Apply(
            desc, use,
            [&](GLenum parameter, GLint value) { _vmglSamplerParameteri(name, parameter, value); },
            [&](GLenum parameter, float value) { _vmglSamplerParameterf(name, parameter, value); },
            [&](GLenum parameter, const float* value) {
                _vmglSamplerParameterfv(name, parameter, value);
            });
    }
    return name;
}

}  // namespace

GLSamplerDesc GLSamplerDesc_FromGuest(const Shim3DSamplerDesc& guest) {
    GLSamplerDesc desc;
    // Filters other than point, anisotropic ones among them, count as linear here. The degree of
    // anisotropy is passed on separately.
    desc.magFilter = guest.magFilter == SHIM3D_FILTER_POINT ? GL_NEAREST : GL_LINEAR;
    const bool isSmooth = guest.minFilter != SHIM3D_FILTER_POINT;
    // GL joins the filter within a level and the one between levels in a single value. A point
    // minFilter with a linear mipFilter ends in the default case as GL_NEAREST_MIPMAP_LINEAR. With
    // no mip filter the chosen value ignores the smaller levels.
    switch (guest.mipFilter) {
        case SHIM3D_FILTER_NONE:
            desc.minFilter = isSmooth ? GL_LINEAR : GL_NEAREST;
            break;
        case SHIM3D_FILTER_POINT:
            desc.minFilter = isSmooth ? GL_LINEAR_MIPMAP_NEAREST : GL_NEAREST_MIPMAP_NEAREST;
            break;
        default:
            desc.minFilter = isSmooth ? GL_LINEAR_MIPMAP_LINEAR : GL_NEAREST_MIPMAP_LINEAR;
            break;
    }
    const std::array<uint32_t, 3> modes = {guest.addressU, guest.addressV, guest.addressW};
    for (size_t i = 0; i < modes.size(); i++) {
        desc.wrap[i] = static_cast<GLint>(GlMapTexAddress(modes[i]));
    }
    desc.borderColor = guest.borderColor;
    desc.minLOD = guest.minLOD;
    desc.maxLOD = guest.maxLOD;
    desc.lodBias = guest.mipLODBias;
    // Without comparison the description keeps its GL_NONE mode, so the guest's function has no
    // effect.
    if (guest.comparison) {
        desc.compareMode = GL_COMPARE_REF_TO_TEXTURE;
        desc.compareFunc = static_cast<GLint>(GLMapCompareFunc(guest.comparisonFunc));
    }
    // GL refuses an anisotropy below 1, so a guest's 0 becomes 1.
    desc.maxAnisotropy = static_cast<float>(std::max(guest.maxAnisotropy, 1U));
    desc.srgbDecode = guest.srgbDecode ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT;
    return desc;
}

// The caller owns the result and gives it to GLSampler_Destroy. The plain variant is made at once
// because GLSampler_Bind tells by names[0] whether sampler objects are in use.
GLSampler* GLSampler_Create(const GLSamplerDesc& desc) {
    auto* const sampler = new GLSampler{};
    sampler->desc = desc;
    if (vmGL_ARB_sampler_objects.present) {
        sampler->names[0] = MakeObject(desc, 0);
    }
    return sampler;
}

// Null is accepted, and variants that were never needed are still 0 and are passed over.
void GLSampler_Destroy(GLSampler* sampler) {
    if (sampler) {
        for (const GLuint name : sampler->names) {
            if (name != 0) {
                _vmglDeleteSamplers(1, &name);
            }
        }
        delete sampler;
    }
}

void GLSampler_Bind(GLSampler* sampler, GLuint unit, GLenum target, uint32_t use) {
    // Needs that make no difference for this sampler are dropped, so that no second object with
    // equal parameters is made. A sampler that repeats on its three axes and is asked for use 1
    // ends with use 0 and shares names[0].
    if (!ClampsToBorder(sampler->desc) || !glManager.quirks.borderColorSwizzled) {
        use &= ~uint32_t{GL_SAMPLER_ALPHA_BORDER};
    }
    if (!glManager.srgbDecode || sampler->desc.srgbDecode == GL_SKIP_DECODE_EXT) {
        use &= ~uint32_t{GL_SAMPLER_PLAIN};
    }
    if (sampler->names[0] != 0) {
        // The remaining bits are the index, so use must be below 4: 3 is the variant with both
        // needs.
        if (sampler->names[use] == 0) {
            sampler->names[use] = MakeObject(sampler->desc, use);
        }
        _vmglBindSampler(unit, sampler->names[use]);
        return;
    }
    // These targets have no sampler parameters, and setting one would be a GL error.
    if (target == GL_TEXTURE_BUFFER || target == GL_TEXTURE_2D_MULTISAMPLE ||
        target == GL_TEXTURE_2D_MULTISAMPLE_ARRAY) {
        return;
    }
    // The parameters go to the texture on the active unit, and this unit stays active afterwards.
    // They belong to the texture, so one used with two samplers needs this call at each change.
    _vmglActiveTexture(GL_TEXTURE0 + unit);
    Apply(
        sampler->desc, use,
        [&](GLenum parameter, GLint value) { _vmglTexParameteri(target, parameter, value); },
        [&](GLenum parameter, float value) { _vmglTexParameterf(target, parameter, value); },
        [&](GLenum parameter, const float* value) {
            _vmglTexParameterfv(target, parameter, value);
        });
}

bool GLSampler_InitFixed() {
    for (size_t i = 0; i < fixedSamplers.size(); i++) {
        const auto which = static_cast<GLFixedSampler>(i);
        const bool isLinear =
            which == GLFixedSampler::Linear || which == GLFixedSampler::LinearDecoding;
        const bool decodes =
            which == GLFixedSampler::NearestDecoding || which == GLFixedSampler::LinearDecoding;
        GLSamplerDesc desc;
        desc.minFilter = desc.magFilter = isLinear ? GL_LINEAR : GL_NEAREST;
        desc.wrap = {GL_CLAMP_TO_EDGE, GL_CLAMP_TO_EDGE, GL_CLAMP_TO_EDGE};
        desc.srgbDecode = decodes ? GL_DECODE_EXT : GL_SKIP_DECODE_EXT;
        fixedSamplers[i] = GLSampler_Create(desc);
        // A name of 0 is a failure only where sampler objects exist. The samplers made before it
        // stay in the table, where GLSampler_ExitFixed finds them.
        if (vmGL_ARB_sampler_objects.present && fixedSamplers[i]->names[0] == 0) {
            return false;
        }
    }
    return true;
}

void GLSampler_ExitFixed() {
    // The loop takes the pointers by reference so that they become null, which makes a second call
    // harmless.
    for (GLSampler*& sampler : fixedSamplers) {
        GLSampler_Destroy(sampler);
        sampler = nullptr;
    }
}

GLSampler* GLSampler_GetFixed(GLFixedSampler which) {
    return fixedSamplers[static_cast<size_t>(which)];
}
