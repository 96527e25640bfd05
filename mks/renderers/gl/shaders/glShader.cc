/*
 * Turns the guest's shaders and draw state into linked GL programs, and feeds those their
 * uniforms. Shaders are translated once, when they are defined; the programs are made at draw
 * time, because the GLSL also depends on formats, targets, topology and other state. All of that
 * goes into one key, which is rebuilt only when a relevant dirty group is set and then looked up
 * in a map of programs. A miss first drops programs that have long been unused if the texts have
 * grown too large, then builds. Uniforms follow once the program is in use, normally only those
 * that have changed.
 */
#include "mks/renderers/gl/shaders/glShader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <string>
#include <unordered_map>

#include "lib/log/guestLog.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/cityHash.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/glDraw.h"
#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/glStateMap.h"
#include "mks/renderers/gl/glStreamOut.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/shaders/glslBody.h"
#include "mks/renderers/gl/shaders/glslGeometry.h"
#include "mks/renderers/gl/shaders/glslTexture.h"
#include "mks/renderers/gl/surfaces/glSurface.h"
#include "mks/renderers/gl/surfaces/glTextureView.h"

namespace {

// Keys are compared and hashed as bytes, so they are made from zeros.
struct KeyHash {
    size_t operator()(const GLShaderProgramKey& key) const {
        return CityHash64(reinterpret_cast<const char*>(&key), sizeof key);
    }
};
struct KeyEqual {
    bool operator()(const GLShaderProgramKey& a, const GLShaderProgramKey& b) const {
        return memcmp(&a, &b, sizeof a) == 0;
    }
};
// Owns the programs. Each lies in its own allocation, so a plain pointer such as `current` stays
// good while the map grows, until Forget is called for it.
std::unordered_map<GLShaderProgramKey, std::unique_ptr<GLShaderProgram>, KeyHash, KeyEqual>
    programs;
// A clock for GLShaderProgram::lastUse. It ticks when a program is looked up, not for each draw,
// and gives no value twice.
uint64_t numUses = 0;
size_t textBytes = 0;  // of all programs

// A guest gets as many programs of one shader as it has formats and other states to draw with.
// Mesa takes 300 bytes for each byte of a program's text, so those that haven't been used for long
// make room for others.
constexpr size_t kMostText = 4 << 20;
// The limit where glManager.drawsWithProcessor is false; otherwise kMostText holds.
constexpr size_t kMostTextWithGPU = 64 << 20;
// Of a program that the driver compiles for a tenth of a second or more.
constexpr size_t kLongText = 16 << 10;
// Compared with the compileCost of a single shader. Either this or a long text is enough to make a
// program count as long.
constexpr uint32_t kLongCost = 250;

// The key of the last draw, and its program while nothing that matters has changed.
GLShaderProgramKey drawKey;
// Points into `programs`. Null makes the next GLShader_BindProgram rebuild the key. It may also be
// a program that GL refused, whose name is 0.
GLShaderProgram* current = nullptr;

// Must cover each piece of draw state that UpdateKey reads. If one were left out, a change of it
// would go unnoticed and the draw would use the program for the old state.
constexpr uint32_t kKeyGroups = SHIM3D_DIRTY_SHADERS | SHIM3D_DIRTY_FIXED_STATE |
                                SHIM3D_DIRTY_RENDER_TARGETS | SHIM3D_DIRTY_ELEMENT_LAYOUT |
                                SHIM3D_DIRTY_TOPOLOGY | SHIM3D_DIRTY_SHADER_RESOURCES |
                                SHIM3D_DIRTY_SAMPLERS | SHIM3D_DIRTY_STREAM_OUTPUT |
                                SHIM3D_DIRTY_BLEND_STATE | SHIM3D_DIRTY_CLIP_PLANES;

// Undoes what GLShader_BindProgram recorded for a program, and deletes it in GL. The map entry is
// left to the caller, which has to erase it right afterwards.
void Forget(GLShaderProgram* program) {
    current = current == program ? nullptr : current;
    textBytes -= program->textBytes;
    GLState_ForgetProgram(program->name);
    _vmglDeleteProgram(program->name);
    // The next one may lie at the same address, and needs all its uniforms.
    glManager.dirty.groups |= SHIM3D_DIRTY_SHADERS;
}

template <typename Match>
void DropIf(Match match) {
    std::erase_if(programs, [&](const auto& entry) {
        if (!match(entry.first)) {
            return false;
        }
        Forget(entry.second.get());
        return true;
    });
    // Even if nothing matched. drawKey may still hold the address of the object that is going
    // away, and a null `current` makes sure it is filled in again before it is used.
    current = nullptr;
}

// Does nothing up to the limit. Above it, the programs used longest ago go until at most half the
// limit is left, so that the work isn't repeated for each new program. With a limit of 4 MiB, that
// leaves 2 MiB or less. The program about to be built isn't counted yet.
void MakeRoom() {
    const size_t most = glManager.drawsWithProcessor ? kMostText : kMostTextWithGPU;
    if (textBytes <= most) {
        return;
    }
    std::vector<const GLShaderProgram*> oldest;
    for (const auto& [key, program] : programs) {
        oldest.push_back(program.get());
    }
    std::ranges::sort(oldest, {}, &GLShaderProgram::lastUse);
    size_t rest = textBytes;
    uint64_t firstKept = 0;
    for (size_t i = 0; i < oldest.size() && rest > most / 2; i++) {
        rest -= oldest[i]->textBytes;
        // Everything used before this goes. If the programs with uses 3 and 7 are enough,
        // firstKept is 8 and the one with use 9 stays. Since no two programs share a value, this
        // hits exactly the ones that were counted.
        firstKept = oldest[i]->lastUse + 1;
    }
    std::erase_if(programs, [=](const auto& entry) {
        GLShaderProgram* const program = entry.second.get();
        if (program->lastUse >= firstKept) {
            return false;
        }
        // While the entry still exists, as Forget reads the program's size and name.
        Forget(program);
        return true;
    });
}

// ---- The key ----------------------------------------------------------------------------------

constexpr uint8_t kFlat = 1;
constexpr uint8_t kFillPoint = 1;

bool IsLine(GLenum topology) {
    return topology == GL_LINES || topology == GL_LINE_STRIP || topology == GL_LINES_ADJACENCY ||
           topology == GL_LINE_STRIP_ADJACENCY;
}
// Triangles with adjacency are not included, so GetFlags doesn't treat them as points when the
// fill mode is points.
bool IsTriangle(GLenum topology) {
    return topology == GL_TRIANGLES || topology == GL_TRIANGLE_STRIP || topology == GL_TRIANGLE_FAN;
}

// Looks at the first target only, and is false when none is bound there.
bool HasMultisampledTarget(const Shim3DDrawState& state) {
    const auto* const view = static_cast<const GLTextureView*>(state.renderTargetViews[0]);
    return view && GLTextureView_GetSamples(*view) != 0;
}

// Reduces the fixed state to the features that change the GLSL. Flags are set only where they
// matter for the topology: a line pattern, for instance, leaves no trace in the key of a triangle
// draw, so both kinds of draw state can share a program.
uint16_t GetFlags(const Shim3DDrawState& state, bool isPolyline) {
    const Shim3DFixedState& fixed = state.fixed;
    const GLenum topology = GLMapTopology(state.topology);
    const bool isLine = IsLine(topology);
    // Triangles that are filled as points count as points too. The two cases part again at the
    // end, where sprites are made either from points or from the corners of triangles.
    const bool isPoint =
        topology == GL_POINTS || (IsTriangle(topology) && fixed.fillMode == kFillPoint);
    // GL draws lines itself in a compatibility context, else a geometry stage does.
    // Stream output takes what the guest's own stages write: without them, shapes are plain.
    const auto* const output = static_cast<const GLStreamOutput*>(state.streamOutput);
    const bool isCaptured = output && !output->entries.empty();
    const bool emulatesLines =
        isLine && mks.config.glCadLines && !glManager.compatibilityProfile && !isCaptured;
    uint32_t flags = 0;
    const auto set = [&](bool condition, GLSLKeyFlags flag) {
        flags |= condition ? uint32_t{flag} : 0;
    };
    set(fixed.shadeMode == kFlat, GLSL_KEY_FLAT_SHADING);
    set(isPoint && fixed.pointSpriteEnable, GLSL_KEY_POINT_SPRITES);
    set(emulatesLines && fixed.linePattern.enable, GLSL_KEY_STIPPLED_LINES);
    set(emulatesLines && fixed.lineWidth != 1.0F, GLSL_KEY_WIDE_LINES);
    set(emulatesLines && fixed.antialiasedLineEnable && fixed.lineWidth != 1.0F && !isPolyline,
        GLSL_KEY_SMOOTH_LINES);
    set(fixed.clipPlaneEnable != 0, GLSL_KEY_CLIP_PLANES);
    set(fixed.pixelCenter != 0, GLSL_KEY_PIXEL_CENTERS);
    // Alpha to coverage needs samples to work on. Where multisampling is off or the first target
    // has just one sample, the shader gets an alpha test in its place.
    const auto* const blend = static_cast<const GLBlendState*>(state.blendState);
    set(blend && blend->alphaToCoverage &&
            (!fixed.multisampleEnable || !HasMultisampledTarget(state)),
        GLSL_KEY_ALPHA_TEST);
    set(isPolyline, GLSL_KEY_POLYLINE);
    set(isLine && fixed.shadeMode == kFlat && glManager.quirks.buggyProvokingVertexLines &&
            !isCaptured,
        GLSL_KEY_PROVOKING_LINES);
    set(blend && blend->IsDualSource(), GLSL_KEY_DUAL_SOURCE);
    // Plain points of size 1 or less are left to GL, which spares them the extra geometry stage.
    const bool makesSprites = isPoint && mks.config.glEmulatePointSprite && !isCaptured &&
                              (fixed.pointSpriteEnable || fixed.pointSize > 1.0F);
    set(makesSprites && topology == GL_POINTS, GLSL_KEY_SPRITES_FROM_POINTS);
    set(makesSprites && topology != GL_POINTS, GLSL_KEY_SPRITES_FROM_TRIANGLES);
    // All the flags have to fit into 16 bits; a higher one would be lost here and the key would
    // not tell the two states apart.
    return static_cast<uint16_t>(flags);
}

// Tells how the pixel shader has to write its colour for this target. The order matters: a view
// that needs its output converted is Swapped whatever its format, and the alpha and luminance
// formats are picked out before the general test for integers.
GLSLTargetClass GetTargetClass(const GLTextureView& view) {
    if (GLTextureView_NeedsOutputConversion(view)) {
        return GLSLTargetClass::Swapped;
    }
    switch (view.format) {
        case SVGA3D_ALPHA8:
        case SVGA3D_A8_UNORM:
            return GLSLTargetClass::Alpha;
        case SVGA3D_LUMINANCE4_ALPHA4:
        case SVGA3D_LUMINANCE8_ALPHA8:
            return GLSLTargetClass::LuminanceAlpha;
        default:
            break;
    }
    if (!view.gl.IsInteger()) {
        return GLSLTargetClass::Plain;
    }
    if (!view.gl.IsSigned()) {
        return GLSLTargetClass::Uint;
    }
    // A signed integer target is either what the guest asked for or a replacement for a signed
    // normalized format. In the second case the shader has to scale its output, to the range of 8
    // or 16 bits.
    return !view.isSubstituted           ? GLSLTargetClass::Int
           : view.gl.channelBits[0] == 8 ? GLSLTargetClass::Snorm8
                                         : GLSLTargetClass::Snorm16;
}

// What the shader does with the elements of a buffer.
uint8_t GetBufferConversion(uint32_t format) {
    // Longer than the list for textures because GL has no swizzle for buffer textures: even a
    // change in the order of the channels is up to the shader.
    switch (format) {
        case SVGA3D_A8R8G8B8:
        case SVGA3D_B8G8R8A8_UNORM:
            return GLSL_CONVERT_BGRA;
        case SVGA3D_B8G8R8X8_UNORM:
            return GLSL_CONVERT_BGR1;
        case SVGA3D_R8G8B8A8_SNORM:
            return GLSL_CONVERT_SNORM8;
        // One and two channels can share a code, as GL returns 0 for a green channel that the
        // format lacks.
        case SVGA3D_R8G8_SNORM:
        case SVGA3D_R8_SNORM:
            return GLSL_CONVERT_SNORM8_RG01;
        case SVGA3D_R16G16B16A16_SNORM:
            return GLSL_CONVERT_SNORM16;
        case SVGA3D_R16G16_SNORM:
        case SVGA3D_R16_SNORM:
            return GLSL_CONVERT_SNORM16_RG01;
        case SVGA3D_V16U16:
            return GLSL_CONVERT_SNORM16_RG11;
        case SVGA3D_R10G10B10_XR_BIAS_A2_UNORM:
        case SVGA3D_R10G10B10A2_UNORM:
            return GLSL_CONVERT_R10G10B10A2;
        case SVGA3D_A2R10G10B10:
            return GLSL_CONVERT_A2R10G10B10;
        case SVGA3D_R10G10B10A2_UINT:
            return GLSL_CONVERT_R10G10B10A2_UINT;
        case SVGA3D_R11G11B10_FLOAT:
            return GLSL_CONVERT_R11G11B10;
        case SVGA3D_RG_S10E5:
        case SVGA3D_RG_S23E8:
        case SVGA3D_G16R16:
            return GLSL_CONVERT_RG11;
        case SVGA3D_R_S10E5:
        case SVGA3D_R_S23E8:
            return GLSL_CONVERT_R111;
        default:
            return GLSL_CONVERT_NONE;
    }
}

// What it does with the texels of a view.
uint8_t GetConversion(const GLTextureView& view) {
    // Only the format counts here, so views of different sizes or surfaces lead to the same
    // program.
    if (view.IsBuffer()) {
        return GetBufferConversion(view.requestedFormat);
    }
    switch (view.requestedFormat) {
        case SVGA3D_X8R8G8B8:
        case SVGA3D_X1R5G5B5:
        case SVGA3D_CxV8U8:
        case SVGA3D_B8G8R8X8_TYPELESS:
        case SVGA3D_B8G8R8X8_UNORM_SRGB:
        case SVGA3D_B8G8R8X8_UNORM:
        case SVGA3D_R8G8_B8G8_UNORM:
        case SVGA3D_G8R8_G8B8_UNORM:
            return GLSL_CONVERT_RGB1;
        // Depth appears in all four channels, whereas GL may give it in red alone.
        case SVGA3D_Z_D32:
        case SVGA3D_Z_D16:
        case SVGA3D_Z_D24S8:
        case SVGA3D_Z_D15S1:
        case SVGA3D_Z_D24X8:
        case SVGA3D_Z_DF16:
        case SVGA3D_Z_DF24:
        case SVGA3D_Z_D24S8_INT:
            return GLSL_CONVERT_RRRR;
        case SVGA3D_LUMINANCE8:
        case SVGA3D_LUMINANCE16:
            return GLSL_CONVERT_RRR1;
        case SVGA3D_LUMINANCE4_ALPHA4:
        case SVGA3D_LUMINANCE8_ALPHA8:
            return GLSL_CONVERT_RRRG;
        case SVGA3D_BUMPX8L8V8U8:
        case SVGA3D_X8L8V8U8:
            return GLSL_CONVERT_X8L8V8U8;
        case SVGA3D_V8U8:
        case SVGA3D_RG_S10E5:
        case SVGA3D_RG_S23E8:
        case SVGA3D_V16U16:
        case SVGA3D_G16R16:
            return GLSL_CONVERT_RG11;
        case SVGA3D_A2W10V10U10:
            return GLSL_CONVERT_A2W10V10U10;
        case SVGA3D_ALPHA8:
        case SVGA3D_A8_UNORM:
            return GLSL_CONVERT_000R;
        case SVGA3D_R_S10E5:
        case SVGA3D_R_S23E8:
            return GLSL_CONVERT_R111;
        case SVGA3D_X32_G8X24_UINT:
        case SVGA3D_X24_G8_UINT:
            return GLSL_CONVERT_STENCIL;
        case SVGA3D_ATI2:
            return GLSL_CONVERT_GR11;
        default:
            return GLSL_CONVERT_NONE;
    }
}

// Fills in the codes by sampler number, not by resource slot, since the shader text is built per
// sampler. It reads drawKey.stages, which must be up to date.
void UpdateResources(const Shim3DDrawState& state) {
    drawKey.gammaDecodes = 0;
    for (uint32_t stage = 0; stage < GLSL_STAGES; stage++) {
        // Cleared first, so that codes of an earlier draw don't make equal states look different.
        drawKey.resourceCodes[stage] = {};
        if (!drawKey.stages[stage]) {
            continue;
        }
        const std::vector<GLSLSampler>& samplers = drawKey.stages[stage]->stage.samplerMap.samplers;
        for (uint32_t i = 0; i < samplers.size(); i++) {
            const auto* const view = static_cast<const GLTextureView*>(
                state.stageBindings[stage][samplers[i].resource].view);
            if (!view) {
                continue;
            }
            // The bound bit tells a view that needs no conversion from a slot without a view,
            // which keeps the code 0.
            drawKey.resourceCodes[stage][i] =
                static_cast<uint8_t>(GLSL_RESOURCE_BOUND | GetConversion(*view));
            // GL decodes GL_SRGB8_ALPHA8 itself when it samples. Only views in other formats leave
            // the decoding to the pixel shader, and their samplers get a bit: sampler 3 gives 0x8.
            // The mask has room for 32.
            const bool isStoredAsSRGB = view->gl.internalFormat == GL_SRGB8_ALPHA8;
            if (stage == VMGI_PROGRAM_PIXEL && i < 32 && view->decodesSRGB && !isStoredAsSRGB) {
                drawKey.gammaDecodes |= 1U << i;
            }
        }
    }
}

// Rewrites drawKey in place from the draw state. The stages come first and the resources last,
// because the latter are found through the sampler lists of the shaders.
void UpdateKey(const Shim3DDrawState& state, bool isPolyline) {
    for (uint32_t stage = 0; stage < GLSL_STAGES; stage++) {
        drawKey.stages[stage] = GLManager_GetShader(state.shaders[stage]);
    }
    drawKey.streamOutput = static_cast<const GLStreamOutput*>(state.streamOutput);
    drawKey.flags = GetFlags(state, isPolyline);
    for (size_t i = 0; i < drawKey.targetClasses.size(); i++) {
        const auto* const view = static_cast<const GLTextureView*>(state.renderTargetViews[i]);
        // An empty slot counts as Plain, so binding a plain colour target or none makes no
        // difference to the key.
        drawKey.targetClasses[i] = view ? GetTargetClass(*view) : GLSLTargetClass::Plain;
    }
    drawKey.attribTypes = {};
    if (const Shim3DElementLayout* const layout = state.elementLayout) {
        for (uint32_t i = 0; i < layout->count; i++) {
            const MKSRenderInputElement& element = layout->elements[i];
            // The key has room for 32 registers. Elements beyond are left out of it.
            if (element.inputRegister < 32) {
                drawKey.attribTypes[element.inputRegister] =
                    GLDraw_GetVertexFormat(element.format, layout->isGuestDefined).attribType;
            }
        }
    }
    UpdateResources(state);
}

// ---- Building ---------------------------------------------------------------------------------

constexpr std::array<GLenum, GLSL_STAGES> kShaderTypes = {GL_VERTEX_SHADER, GL_FRAGMENT_SHADER,
                                                          GL_GEOMETRY_SHADER};

// Compiles one stage from several texts, which GL joins in order. Returns false when it fails,
// with the driver's reasons in the log.
bool CompileAndAttachShader(GLuint program, GLenum type, std::span<const std::string> texts) {
    const GLuint shader = _vmglCreateShader(type);
    if (shader == 0) {
        static uint32_t counter = 0;
        LogThrottled(&counter, "%s: Failed to allocate GL shader object.\n", __func__);
        return false;
    }
    std::vector<const char*> pointers;
    // The pointers lead into the caller's strings, which is enough because GL copies the source in
    // glShaderSource.
    for (const std::string& text : texts) {
        pointers.push_back(text.c_str());
        if (mks.config.glDumpShaders) {
            Log_Level(LOG_LEVEL_INFO, "%s\n", text.c_str());
        }
    }
    _vmglShaderSource(shader, static_cast<GLsizei>(pointers.size()), pointers.data(), nullptr);
    _vmglCompileShader(shader);
    GLint isCompiled = GL_FALSE;
    _vmglGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
    if (!isCompiled) {
        GLManagerUtil_LogInfoLog(shader, GLLogKind::Shader, __func__, "Shader compile error");
    }
    // Attached even after a failure, so that the deletion of the program also frees the shader.
    // Until it is detached, glDeleteShader only marks it.
    _vmglAttachShader(program, shader);
    _vmglDeleteShader(shader);
    return isCompiled != GL_FALSE;
}

// What drivers keep to link a program again takes several times its own memory.
void DropShaders(GLuint program) {
    // One place for each kind of stage is enough: the renderer adds a geometry stage only where
    // the guest has none.
    std::array<GLuint, GLSL_STAGES> shaders = {};
    GLsizei count = 0;
    _vmglGetAttachedShaders(program, shaders.size(), &count, shaders.data());
    for (GLsizei i = 0; i < count; i++) {
        // The shaders were marked for deletion when they were attached, so this frees them. The
        // linked program doesn't need them any more.
        _vmglDetachShader(program, shaders[static_cast<size_t>(i)]);
    }
}

// The geometry stage that the renderer adds for this state. Empty for none.
std::string BuildGeometry(const GLShaderProgramKey& key, const GLShaderVMGISignature* pixel,
                          bool* linesAreTriangles) {
    // A program can have just one geometry stage, and the guest's own comes first. The flags for
    // lines and sprites have no effect then.
    if (key.stages[VMGI_PROGRAM_GEOMETRY]) {
        return "";
    }
    const GLShaderVMGIStage& vertex = key.stages[VMGI_PROGRAM_VERTEX]->stage;
    // Smooth lines need no test here, as GetFlags sets that flag only together with the one for
    // wide lines. This stage is asked for before the one for the provoking vertex, since a line
    // draw can have both flags.
    if (key.flags & (GLSL_KEY_STIPPLED_LINES | GLSL_KEY_WIDE_LINES)) {
        return GLShaderVMGI_BuildLineGS(glManager.glsl, vertex, pixel, key.flags,
                                        linesAreTriangles);
    }
    if (key.flags & GLSL_KEY_PROVOKING_LINES) {
        return GLShaderVMGI_BuildLinePassGS(glManager.glsl, vertex, pixel, key.flags);
    }
    if (key.flags & (GLSL_KEY_SPRITES_FROM_POINTS | GLSL_KEY_SPRITES_FROM_TRIANGLES)) {
        return GLShaderVMGI_BuildPointGS(glManager.glsl, vertex, pixel,
                                         key.flags & GLSL_KEY_SPRITES_FROM_POINTS
                                             ? GLSLSpriteSource::Points
                                             : GLSLSpriteSource::TriangleVertices,
                                         key.flags);
    }
    return "";
}

// Ties each colour output to a draw buffer and notes in colorOutputs which ones are written:
// outputs 0 and 2 give 0b101. GL applies the bindings at the next link, so this comes before it.
void BindOutputs(const GLShaderProgramKey& key, GLShaderProgram* program) {
    if (!key.stages[VMGI_PROGRAM_PIXEL]) {
        return;
    }
    for (const GLSLSignatureEntry& output :
         key.stages[VMGI_PROGRAM_PIXEL]->stage.signature.outputs) {
        if (output.semantic != VMGI_SEMANTIC_COLOR || output.semanticIndex >= kGLDrawBuffers) {
            continue;
        }
        const std::string name = "fragColor" + std::to_string(output.semanticIndex);
        // Both outputs go to draw buffer 0 here, as its first and second blend source, so
        // colorOutputs never has more than its lowest bit. Further outputs are ignored.
        if (key.flags & GLSL_KEY_DUAL_SOURCE) {
            if (output.semanticIndex < 2) {
                _vmglBindFragDataLocationIndexed(program->name, 0, output.semanticIndex,
                                                 name.c_str());
                program->colorOutputs |= 1;
            }
        } else {
            _vmglBindFragDataLocation(program->name, output.semanticIndex, name.c_str());
            program->colorOutputs |= static_cast<uint8_t>(1 << output.semanticIndex);
        }
    }
}

// Names what GL is to capture, in the order of the guest's declaration. It has to be called before
// the link, which is when GL reads the list.
void SetStreamOutVaryings(const GLShaderProgramKey& key, GLuint program) {
    const GLStreamOutput* const declaration = key.streamOutput;
    if (!declaration || declaration->entries.empty()) {
        return;
    }
    // The last stage of the guest's own before the rasterizer, because its outputs are the ones
    // captured.
    const GLShaderObject* const source = key.stages[VMGI_PROGRAM_GEOMETRY]
                                             ? key.stages[VMGI_PROGRAM_GEOMETRY]
                                             : key.stages[VMGI_PROGRAM_VERTEX];
    const bool isInterleaved = declaration->slots == 1;
    std::vector<std::string> names;
    uint32_t components = 0;
    // Leaves a gap of `count` components. GL's names for gaps go up to 4, so a gap of 6 becomes
    // gl_SkipComponents4 and gl_SkipComponents2.
    const auto skip = [&](uint32_t count) {
        for (; count != 0; count -= std::min(count, 4U)) {
            names.push_back("gl_SkipComponents" + std::to_string(std::min(count, 4U)));
        }
    };
    for (const MKSRenderStreamOutputEntry& entry : declaration->entries) {
        const auto& outputs = source->stage.signature.outputs;
        const auto output = std::ranges::find_if(outputs, [&](const GLSLSignatureEntry& candidate) {
            return candidate.reg == entry.registerIndex;
        });
        // One component for each bit of the mask: 0x7 takes three.
        const auto count = static_cast<uint32_t>(std::popcount(entry.registerMask));
        components += count;
        // The shader doesn't write this register. The gap keeps the entries that follow at their
        // places in the buffer.
        if (output == outputs.end()) {
            skip(count);
        } else {
            names.push_back(GLShaderVMGI_StreamOutName(glManager.glsl, *output, entry.registerMask,
                                                       source->stage.kind)
                                .name);
        }
    }
    // Pads each vertex to the guest's stride, which is in bytes. With a stride of 32, or 8
    // components, and entries of 6, a gap of 2 is added.
    if (isInterleaved && declaration->stride / 4 > components) {
        skip(declaration->stride / 4 - components);
    }
    std::vector<const char*> pointers;
    // Only now that the list is complete: adding to it could move the strings and leave the
    // pointers dangling.
    for (const std::string& name : names) {
        pointers.push_back(name.c_str());
    }
    _vmglTransformFeedbackVaryings(program, static_cast<GLsizei>(pointers.size()), pointers.data(),
                                   isInterleaved ? GL_INTERLEAVED_ATTRIBS : GL_SEPARATE_ATTRIBS);
}

// Shadow samplers use the same target as plain ones, since the comparison belongs to the sampler
// and not to the texture. Dimensions that aren't listed are 2D.
GLenum ToTarget(GLSLDimension dimension) {
    switch (dimension) {
        case GLSL_DIM_1D:
        case GLSL_DIM_1D_SHADOW:
            return GL_TEXTURE_1D;
        case GLSL_DIM_3D:
            return GL_TEXTURE_3D;
        case GLSL_DIM_CUBE:
        case GLSL_DIM_CUBE_SHADOW:
            return GL_TEXTURE_CUBE_MAP;
        case GLSL_DIM_1D_ARRAY:
        case GLSL_DIM_1D_ARRAY_SHADOW:
            return GL_TEXTURE_1D_ARRAY;
        case GLSL_DIM_2D_ARRAY:
        case GLSL_DIM_2D_ARRAY_SHADOW:
            return GL_TEXTURE_2D_ARRAY;
        case GLSL_DIM_BUFFER:
            return GL_TEXTURE_BUFFER;
        case GLSL_DIM_2D_MS:
            return GL_TEXTURE_2D_MULTISAMPLE;
        case GLSL_DIM_2D_MS_ARRAY:
            return GL_TEXTURE_2D_MULTISAMPLE_ARRAY;
        case GLSL_DIM_CUBE_ARRAY:
        case GLSL_DIM_CUBE_ARRAY_SHADOW:
            return GL_TEXTURE_CUBE_MAP_ARRAY;
        default:
            return GL_TEXTURE_2D;
    }
}

// Gives each sampler that the driver has kept a texture unit.
void AssignSamplers(const GLShaderProgramKey& key, GLShaderProgram* program) {
    // Units are numbered through all stages without gaps, so the place of an entry in
    // program->samplers is its texture unit. If the vertex stage keeps one sampler and the pixel
    // stage its numbers 0 and 2, they get units 0, 1 and 2. The program must be in use, as the
    // units are set as uniforms.
    for (uint32_t stage = 0; stage < GLSL_STAGES; stage++) {
        if (!key.stages[stage]) {
            continue;
        }
        const std::vector<GLSLSampler>& samplers = key.stages[stage]->stage.samplerMap.samplers;
        const size_t count = std::min<size_t>(samplers.size(), glManager.textureUnits[stage]);
        for (uint32_t i = 0; i < count; i++) {
            const std::string name = GLSLSamplerName(static_cast<VMGIProgramKind>(stage), i);
            const GLint location = _vmglGetUniformLocation(program->name, name.c_str());
            // The driver has removed a sampler that has no influence on the result. It takes no
            // unit and gets no entry.
            if (location == -1) {
                continue;
            }
            _vmglUniform1i(location, static_cast<GLint>(program->samplers.size()));
            program->samplers.push_back({static_cast<uint8_t>(stage), static_cast<uint8_t>(i),
                                         samplers[i].resource, samplers[i].sampler,
                                         samplers[i].comparison, ToTarget(samplers[i].dimension)});
        }
    }
}

// Looks the locations up once, after the link. A uniform that the program doesn't have or use is
// kept as -1, which the code that sends it tests for.
void FindUniforms(GLShaderProgram* program) {
    const GLuint name = program->name;
    const auto locate = [name](const std::string& uniform) {
        return _vmglGetUniformLocation(name, uniform.c_str());
    };
    program->pixelCenterAdjustment = locate("PixelCenterAdjustment");
    program->viewportDimension = locate("ViewportDimension");
    program->planeEquations = locate("planeEquations");
    program->enableGammaDecodes = locate("enableGammaDecodes");
    program->stippleFactor = locate("stippleFactor");
    program->stipplePattern = locate("stipplePattern");
    program->lineWidth = locate("lineWidth");
    program->vertexBias = locate("vertexBias");
    program->instanceBias = locate("instanceBias");
    program->primitiveBias = locate("primitiveBias");
    program->drawStop = locate("drawStop");
    program->pointSize = locate("pointSize");
    program->winding = locate("winding");
    program->cullFace = locate("cullFace");
    program->numRTSamples = locate("numRTSamples");
    program->samplePatternRT = locate("samplePatternRT");
    for (uint32_t i = 0; i < GLSL_STAGES; i++) {
        const auto kind = static_cast<VMGIProgramKind>(i);
        const std::string prefix = GLSLStagePrefix(kind);
        GLShaderProgram::Stage& stage = program->stages[i];
        stage.floats = locate(prefix + "C");
        stage.ints = locate(prefix + "CI");
        stage.bools = locate(prefix + "CB");
        stage.stateConstants = locate(prefix + "CS");
        for (uint32_t slot = 0; slot < GLSL_CONSTANT_BUFFERS; slot++) {
            stage.constantBuffers[slot] = -1;
            // Guest constant buffers are either plain uniform arrays, with a location, or uniform
            // blocks, with a binding point. The choice must be the same that the shader texts were
            // built with. With blocks the location stays -1.
            if (!program->usesUniformBlocks) {
                stage.constantBuffers[slot] = locate(GLSLConstantArrayName(kind, slot));
                continue;
            }
            const GLuint block =
                _vmglGetUniformBlockIndex(name, GLSLConstantBlockName(kind, slot).c_str());
            if (block != GL_INVALID_INDEX) {
                // Each stage has its own stretch of binding points. With 14 blocks per stage, slot
                // 3 of stage 2 is at 2 * 14 + 3 = 31. The stretches don't overlap, because
                // UsesUniformBlocks refuses shaders with a slot at or above maxUniformBlocks.
                _vmglUniformBlockBinding(name, block, i * glManager.maxUniformBlocks + slot);
            }
        }
    }
}

// Decides for the whole program, as all its stages must agree. Blocks are out as soon as a buffer
// in use has too high a slot, or, on hosts with noUBOsAbove14, when the stages together use more
// than 14. A buffer is in use when its size isn't 0.
bool UsesUniformBlocks(const GLShaderProgramKey& key) {
    constexpr uint32_t kMost = 14;
    uint32_t count = 0;
    for (const GLShaderObject* shader : key.stages) {
        for (uint32_t slot = 0; shader && slot < GLSL_CONSTANT_BUFFERS; slot++) {
            count += shader->stage.constantBufferSizes[slot] != 0;
            if (shader->stage.constantBufferSizes[slot] != 0 &&
                slot >= glManager.maxUniformBlocks) {
                return false;
            }
        }
    }
    return !glManager.noUBOsAbove14 || count <= kMost;
}

// False when GL refuses one of them.
bool CompileStages(const GLShaderProgramKey& key, GLShaderProgram* program) {
    const GLShaderObject* const pixelShader = key.stages[VMGI_PROGRAM_PIXEL];
    const GLShaderVMGISignature* const pixel =
        pixelShader ? &pixelShader->stage.signature : nullptr;
    // Built first, since the texts of the other stages depend on whether there is a geometry stage
    // between vertex and pixel shader.
    const std::string geometry = BuildGeometry(key, pixel, &program->linesAreTriangles);
    const bool hasGeometry = key.stages[VMGI_PROGRAM_GEOMETRY] || !geometry.empty();
    bool isGood = geometry.empty() ||
                  CompileAndAttachShader(program->name, GL_GEOMETRY_SHADER, {&geometry, 1});
    // The part of the key that shapes the main text. Resource codes and gamma are passed
    // separately below, for the stage in question.
    GLSLMainTextKey textKey;
    textKey.flags = key.flags;
    textKey.attribTypes = key.attribTypes;
    textKey.targetClasses = key.targetClasses;
    if (key.streamOutput) {
        textKey.streamOut = key.streamOutput->captures;
    }
    for (uint32_t i = 0; i < GLSL_STAGES; i++) {
        if (!key.stages[i]) {
            continue;
        }
        const GLShaderVMGIStage& stage = key.stages[i]->stage;
        // The stage whose outputs this one reads, always one of the guest's. When the renderer
        // adds a geometry stage, the pixel shader still gets the vertex shader's signature, along
        // with hasGeometry.
        const GLShaderObject* const previous =
            i == VMGI_PROGRAM_PIXEL && key.stages[VMGI_PROGRAM_GEOMETRY]
                ? key.stages[VMGI_PROGRAM_GEOMETRY]
                : key.stages[VMGI_PROGRAM_VERTEX];
        std::array<std::string, 3> texts;
        // For polylines the guest's vertex shader isn't run: a stage that only hands the position
        // on takes its place. The two other texts stay empty.
        if (i == VMGI_PROGRAM_VERTEX && (key.flags & GLSL_KEY_POLYLINE)) {
            texts[0] =
                "#version 150\nin vec2 A0;\nout vec2 gs_position0;\n"
                "void main() { gs_position0 = A0; }\n";
        } else {
            texts = {
                GLShaderVMGI_BuildMainText(
                    glManager.glsl,
                    {.stage = stage,
                     .previous = i == VMGI_PROGRAM_VERTEX ? nullptr : &previous->stage.signature,
                     .pixel = pixel,
                     .key = textKey,
                     .resourceCodes = key.resourceCodes[i],
                     .decodesGamma = key.gammaDecodes != 0,
                     .hasGeometry = hasGeometry,
                     .usesUniformBlocks = program->usesUniformBlocks}),
                stage.declarations, stage.body};
        }
        // Compiles before it looks at isGood, so that one failure doesn't hide the errors of the
        // stages after it.
        isGood = CompileAndAttachShader(program->name, kShaderTypes[i], texts) && isGood;
        for (const std::string& text : texts) {
            // The measure that MakeRoom goes by. It is counted even for a stage that fails, and
            // Forget subtracts the same sum later.
            program->textBytes += text.size();
        }
        if (i != VMGI_PROGRAM_PIXEL) {
            // Vertex and geometry stage both add their planes to the mask.
            program->clipDistances |= static_cast<uint8_t>(stage.clipDistanceMask);
        } else {
            // True when an input is the sample's number or is interpolated for each sample, which
            // makes the shader depend on single samples.
            program->readsSamples =
                std::ranges::any_of(stage.signature.inputs, [](const GLSLSignatureEntry& input) {
                    return input.semantic == VMGI_SEMANTIC_SAMPLE_INDEX ||
                           input.interpolation == VMGI_INTERPOLATION_NO_PERSPECTIVE_SAMPLE ||
                           input.interpolation == VMGI_INTERPOLATION_LINEAR_SAMPLE;
                });
        }
    }
    return isGood;
}

// Gives each attribute the number of its input register, so that vertex layouts can use registers
// as locations. It must run before the link. The key must have a vertex shader, which
// GLShader_BindProgram checks.
void BindInputs(const GLShaderProgramKey& key, GLShaderProgram* program) {
    for (const GLSLSignatureEntry& input :
         key.stages[VMGI_PROGRAM_VERTEX]->stage.signature.inputs) {
        const std::optional<std::string> name = GLShaderVMGI_AttribName(input);
        if (name) {
            program->vertexInputs++;
            // GL would reject a higher location. The input is still counted in vertexInputs.
            if (input.reg < glManager.maxVertexAttribs) {
                _vmglBindAttribLocation(program->name, input.reg, name->c_str());
            }
        }
    }
}

bool Link(GLuint program) {
    _vmglLinkProgram(program);
    GLint isLinked = GL_FALSE;
    _vmglGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    if (!isLinked) {
        GLManagerUtil_LogInfoLog(program, GLLogKind::Program, "GLShaderCreateVMGIProgram",
                                 "Shader link error");
    }
    DropShaders(program);
    return isLinked != GL_FALSE;
}

// A program whose name is 0 when GL refuses it: then it isn't tried again.
std::unique_ptr<GLShaderProgram> CreateProgram(const GLShaderProgramKey& key) {
    auto program = std::make_unique<GLShaderProgram>();
    program->key = key;
    program->name = _vmglCreateProgram();
    if (program->name == 0) {
        static uint32_t counter = 0;
        LogThrottled(&counter, "GLShader: Failed to allocate GL program object\n");
        return program;
    }
    // Settled before any text is built, since both the texts and FindUniforms follow it.
    program->usesUniformBlocks = UsesUniformBlocks(key);
    BindOutputs(key, program.get());
    const bool isCompiled = CompileStages(key, program.get());
    BindInputs(key, program.get());
    SetStreamOutVaryings(key, program->name);
    // All bindings of outputs, inputs and captured varyings have been made by now; after the link
    // they would have no effect. If a stage failed, linking is skipped.
    if (!isCompiled || !Link(program->name)) {
        GUEST_WARNING("GLShader: Failed to create shader program.\n");
        _vmglDeleteProgram(program->name);
        program->name = 0;
        return program;
    }
    // The last vertex or geometry shader of the guest decides whether the point size comes from a
    // shader.
    const GLShaderObject* const last = key.stages[VMGI_PROGRAM_GEOMETRY]
                                           ? key.stages[VMGI_PROGRAM_GEOMETRY]
                                           : key.stages[VMGI_PROGRAM_VERTEX];
    program->writesPointSize =
        std::ranges::any_of(last->stage.signature.outputs, [](const GLSLSignatureEntry& output) {
            return output.semantic == VMGI_SEMANTIC_POINT_SIZE;
        });
    // AssignSamplers sets uniforms, and those go to the program in use.
    GLState_UseProgram(program->name);
    AssignSamplers(key, program.get());
    FindUniforms(program.get());
    _vmglUseProgram(program->name);  // some drivers check stream output before they see a new one
    return program;
}

// ---- Uniforms ---------------------------------------------------------------------------------

struct Range {
    int32_t first;
    int32_t count;
};
// What of an array is to be sent.
Range GetRange(const Svga3dRange& changed, uint32_t size, bool isForced) {
    // Indices are inclusive. For an array of 32, a change of 5 to 40 gives first 5 and count 27,
    // and a change of 40 to 50 gives count 0. An empty array has a last index of -1 and gives
    // count 0 even when forced.
    const int32_t last = static_cast<int32_t>(size) - 1;
    const int32_t from = isForced ? 0 : std::max(changed.lowest, 0);
    const int32_t to = isForced ? last : std::min(changed.highest, last);
    return {from, std::max(to - from + 1, 0)};
}

// Sends a stage's constants from the ranges that have changed, or whole arrays when forced. No
// range is longer than what the shader declares. The key must have a shader for this stage.
void SendConstants(const GLShaderProgram& program, const Shim3DDrawState& state, uint32_t stage,
                   bool isForced) {
    const GLShaderProgram::Stage& locations = program.stages[stage];
    const GLShaderVMGIStage& shader = program.key.stages[stage]->stage;
    const Shim3DDirtySet& dirty = glManager.dirty;
    const auto& changed = dirty.constantRanges[stage];
    if (locations.stateConstants != -1) {
        const Range range =
            GetRange(dirty.stateConstantRanges[stage],
                     std::min(shader.stateConstants, uint32_t{STATEREF_SLOTS}), isForced);
        // More than a shortcut: with a count of 0, the first index may lie beyond the end of the
        // array.
        if (range.count != 0) {
            _vmglUniform4fv(locations.stateConstants + range.first, range.count,
                            state.ffpConstants[stage][static_cast<size_t>(range.first)].data());
        }
    }
    // What follows are the constants of legacy shaders, which exist just for the first stages and
    // only with legacy state.
    if (!state.legacyState || stage >= kSVGALegacyShaderStages) {
        return;
    }
    const SVGALegacyConstants& constants = state.legacyState->constants[stage];
    if (locations.floats != -1) {
        const Range range =
            GetRange(changed[0], std::min(shader.floatConstants, kSVGA3dFloatConstants), isForced);
        const bool hasOverrides =
            stage == VMGI_PROGRAM_VERTEX && !state.vertexConstantOverrides.empty();
        if (range.count != 0) {
            const auto first = static_cast<size_t>(range.first);
            if (!hasOverrides) {
                _vmglUniform4fv(locations.floats + range.first, range.count,
                                constants.floats[first].data());
            } else {
                // The overrides are laid over a copy, so the guest's own constants keep their
                // values for the draws after this one.
                std::array<Svga3dVector, kSVGA3dFloatConstants> values = constants.floats;
                for (const StateRefLiteral& literal : state.vertexConstantOverrides) {
                    if (literal.reg < values.size()) {
                        values[literal.reg] = literal.value;
                    }
                }
                _vmglUniform4fv(locations.floats + range.first, range.count, values[first].data());
            }
        }
    }
    if (locations.ints != -1) {
        const Range range =
            GetRange(changed[1], std::min(shader.intConstants, kSVGA3dIntConstants), isForced);
        if (range.count != 0) {
            _vmglUniform4iv(locations.ints + range.first, range.count,
                            constants.ints[static_cast<size_t>(range.first)].data());
        }
    }
    if (locations.bools != -1) {
        const Range range =
            GetRange(changed[2], std::min(shader.boolConstants, kSVGA3dBoolConstants), isForced);
        // Each bool fills all four components of an integer vector, so it is sent one at a time.
        // With a count of 0 the loop doesn't run.
        for (int32_t i = range.first; i < range.first + range.count; i++) {
            const auto value = static_cast<GLint>(constants.bools[static_cast<size_t>(i)]);
            const std::array<GLint, 4> vector = {value, value, value, value};
            _vmglUniform4iv(locations.bools + i, 1, vector.data());
        }
    }
}

constexpr uint32_t kCenterPattern = 2;  // all samples are in the pixel's centre

void SendSampleCount(GLint count, GLint pattern, const GLSurface& surface) {
    if (count != -1) {
        // A surface without multisampling has 0 samples here, but the shader is to see 1.
        _vmglUniform1ui(count, std::max(surface.samples, 1U));
    }
    if (pattern != -1) {
        _vmglUniform1i(pattern, surface.samplePattern != kCenterPattern);
    }
}

// Counts that GLSL can't tell by itself.
void SendTextureCounts(const GLShaderProgram& program, const Shim3DDrawState& state) {
    for (const GLProgramSampler& sampler : program.samplers) {
        const GLShaderVMGIStage& stage = program.key.stages[sampler.stage]->stage;
        const auto* const view = static_cast<const GLTextureView*>(
            state.stageBindings[sampler.stage][sampler.resource].view);
        // Without a view there is nothing to count. Most shaders ask for neither number, and they
        // are spared the search for names.
        if (!view || (!stage.queriesSampleCount && !stage.queriesTextureSize)) {
            continue;
        }
        // The names end in the stage's prefix and the sampler's number, as in "numLevels" + prefix
        // + "2" for sampler 2.
        const std::string suffix =
            GLSLStagePrefix(stage.kind) + std::to_string(uint32_t{sampler.number});
        const auto locate = [&](const char* name) {
            return _vmglGetUniformLocation(program.name, (name + suffix).c_str());
        };
        // With this extension GLSL can ask for the number of levels itself.
        if (stage.queriesTextureSize && !vmGL_ARB_texture_query_levels.present) {
            _vmglUniform1i(locate("numLevels"), static_cast<GLint>(view->mipCount));
        }
        if (stage.queriesSampleCount) {
            SendSampleCount(locate("numSamples"), locate("samplePattern"), *view->surface);
        }
    }
}

}  // namespace

// Translates a shader and stores it under its number, in place of one that was there. The old one
// goes first together with its programs, so if the translation fails, the number is left without a
// shader.
void GLShader_Define(VMGIProgramKind kind, uint32_t shader, std::span<const uint32_t> tokens) {
    GLShader_Destroy(shader);
    if (shader >= glManager.shaders.size()) {
        glManager.shaders.resize(shader + 1);
    }
    auto object = std::make_unique<GLShaderObject>();
    if (!GLShaderVMGI_TranslateBody(glManager.glsl, kind, tokens, &object->stage)) {
        GUEST_WARNING("GLShader: A shader's program can't be read\n");
        return;
    }
    glManager.shaders[shader] = std::move(object);
}

void GLShader_Destroy(uint32_t shader) {
    if (const GLShaderObject* const object = GLManager_GetShader(shader)) {
        // Keys hold shaders by address. A program that outlived its shader could later be found
        // for a new shader at the same address.
        DropIf([object](const GLShaderProgramKey& key) {
            return std::ranges::find(key.stages, object) != key.stages.end();
        });
        // Frees the shader, so it comes after DropIf, which still compares with its address.
        glManager.shaders[shader] = nullptr;
        glManager.dirty.groups |= SHIM3D_DIRTY_SHADERS;
    }
}

void GLShader_DropStreamOutput(const GLStreamOutput* streamOutput) {
    // To be called before the declaration is freed, for the same reason as with shaders: keys know
    // it by its address.
    DropIf(
        [streamOutput](const GLShaderProgramKey& key) { return key.streamOutput == streamOutput; });
}

void GLShader_Exit() {
    DropIf([](const GLShaderProgramKey&) { return true; });
    // Leaves no pointers to shaders or declarations in the key.
    drawKey = {};
}

// Returns the program for the state, or null when the draw can't go on now. It only makes sure
// that the program exists: one that was found in the map isn't put into use here, which has to
// happen before its uniforms are set.
GLShaderProgram* GLShader_BindProgram(const Shim3DDrawState& state, bool isPolyline) {
    // Read before UpdateKey overwrites the flag. A change between polylines and other draws shows
    // up in no dirty group, so it is tested separately.
    const bool wasPolyline = (drawKey.flags & GLSL_KEY_POLYLINE) != 0;
    if (!current || (glManager.dirty.groups & kKeyGroups) || isPolyline != wasPolyline) {
        UpdateKey(state, isPolyline);
        if (!drawKey.stages[VMGI_PROGRAM_VERTEX]) {
            static uint32_t counter = 0;
            WarningThrottled(&counter, "GLShader: No vertex shader bound.\n");
            return nullptr;
        }
        bool isNew = false;
        const auto found = programs.find(drawKey);
        if (found != programs.end()) {
            current = found->second.get();
        } else {
            // Before the build, so that the new program can't be among those dropped.
            MakeRoom();
            const GLCompilingScope scope(true);
            std::unique_ptr<GLShaderProgram> program = CreateProgram(drawKey);
            program->isLong =
                glManager.drawsWithProcessor &&
                (program->textBytes > kLongText ||
                 std::ranges::any_of(drawKey.stages, [](const GLShaderObject* shader) {
                     return shader && shader->stage.compileCost > kLongCost;
                 }));
            textBytes += program->textBytes;
            // Taken before the move. The map receives the pointer, while the program itself stays
            // where it is.
            current = program.get();
            // Programs that GL refused are stored as well. The next draw with this state finds the
            // name 0 and doesn't compile again.
            programs.emplace(drawKey, std::move(program));
            isNew = true;
        }
        current->lastUse = ++numUses;
        // The driver has linked it for long, and compiles as long when it draws with it. Only the
        // first part of a draw can meet a new program, so nothing has been drawn yet.
        MKSRenderDrawProgress* const progress = mksRenderOps.drawProgress;
        // Puts the draw off: the caller sees isUnfinished and can come back. By then the program
        // is in the map and no longer new, so the same draw goes through. Without a progress
        // record the draw goes on at once.
        if (isNew && progress && current->isLong && current->name != 0) {
            progress->isUnfinished = true;
            progress->numPrograms++;
            return nullptr;
        }
    }
    return current->name != 0 ? current : nullptr;
}

// Sends what the dirty groups name or, when forced, everything, as a program needs that hasn't got
// its values yet. The program must be in use. A location of -1 is skipped.
void GLShader_SetProgramUniforms(const GLShaderProgram& program, const Shim3DDrawState& state,
                                 const GLDrawCall& call, bool isForced) {
    const Shim3DDirtySet& dirty = glManager.dirty;
    const Shim3DFixedState& fixed = state.fixed;
    const SVGADXViewport& viewport = state.viewports[0];
    const auto setNumber = [](GLint location, int32_t value) {
        if (location != -1) {
            _vmglUniform1i(location, value);
        }
    };
    if (isForced || (dirty.groups & SHIM3D_DIRTY_VIEWPORTS)) {
        if (program.pixelCenterAdjustment != -1) {
            // Half a pixel, but for so little that nothing else notices: then what lies on an edge
            // belongs to the pixel or texel that begins there, and rounding doesn't decide.
            constexpr float kStep = 0.998F;
            // For a width of 800 this is 0.998 / 800, about 0.00125, and a pixel is 2 / 800 =
            // 0.0025 of clip space. An empty viewport gives 0 rather than a division by zero.
            _vmglUniform2f(program.pixelCenterAdjustment,
                           viewport.width != 0 ? kStep / viewport.width : 0,
                           viewport.height != 0 ? -kStep / viewport.height : 0);
        }
        if (program.viewportDimension != -1) {
            _vmglUniform4f(program.viewportDimension, viewport.x, viewport.y, viewport.width,
                           viewport.height);
        }
    }
    if (program.planeEquations != -1 && (isForced || (dirty.groups & SHIM3D_DIRTY_CLIP_PLANES))) {
        _vmglUniform4fv(program.planeEquations, kSVGA3dClipPlanes, state.clipPlanes[0].data());
    }
    if (isForced || (dirty.groups & SHIM3D_DIRTY_CONSTANTS)) {
        for (uint32_t stage = 0; stage < GLSL_STAGES; stage++) {
            if (program.key.stages[stage]) {
                SendConstants(program, state, stage, isForced);
            }
        }
    }
    // The mask is part of the key, so it can't change while the program stays the same. Once is
    // enough.
    if (program.enableGammaDecodes != -1 && isForced) {
        _vmglUniform1ui(program.enableGammaDecodes, program.key.gammaDecodes);
    }
    if (isForced || (dirty.groups & SHIM3D_DIRTY_SHADER_RESOURCES)) {
        SendTextureCounts(program, state);
    }
    if (isForced || (dirty.groups & SHIM3D_DIRTY_FIXED_STATE)) {
        const auto setFloat = [](GLint location, float value) {
            if (location != -1) {
                _vmglUniform1f(location, value);
            }
        };
        // The pattern's repeat count is stored less one: 0 means a factor of 1.
        setFloat(program.stippleFactor, static_cast<float>(fixed.linePattern.repeatMinus1) + 1);
        setNumber(program.stipplePattern, fixed.linePattern.pattern);
        setFloat(program.lineWidth, fixed.lineWidth);
        setFloat(program.pointSize, fixed.pointSize);
        setNumber(program.winding, fixed.frontWinding);
        setNumber(program.cullFace, fixed.cullMode);
    }
    // These belong to the single draw call and have no dirty group, so they are sent each time.
    setNumber(program.vertexBias, call.vertexBias);
    setNumber(program.instanceBias, static_cast<int32_t>(call.firstInstance));
    setNumber(program.primitiveBias, static_cast<int32_t>(call.firstPrimitive));
    if (program.numRTSamples != -1 || program.samplePatternRT != -1) {
        // The first target that is bound speaks for all of them. With none bound, the uniforms
        // keep their last values.
        for (const Shim3DView* target : state.renderTargetViews) {
            if (target) {
                SendSampleCount(program.numRTSamples, program.samplePatternRT,
                                *static_cast<const GLTextureView*>(target)->surface);
                break;
            }
        }
    }
}
