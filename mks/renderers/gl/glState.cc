/*
 * Remembers what GL was last told and passes on only what differs, which saves calls into the
 * driver. GLState_Init brings GL and the copy in glState to the same start, and the setters then
 * compare, store and send. It reads the profile and the quirks from glManager, so these have to be
 * known before it runs. The copy describes one current context: whatever changes this state by
 * direct GL calls has to restore it or use one of the Forget functions, or later setters leave out
 * calls that are needed.
 */
#include "mks/renderers/gl/glState.h"

#include "mks/renderers/gl/glManager.h"
#include "mks/renderers/gl/glStreamOut.h"

GLState glState;

namespace {

constexpr GLuint kUnknown = UINT32_MAX;  // so that the next binding reaches GL

// There is no default case, so that a compiler can warn when a new switch has no capability here.
GLenum CapabilityOf(GLSwitch which) {
    switch (which) {
        case GLSwitch::PointSize:
            return GL_PROGRAM_POINT_SIZE;
        case GLSwitch::CullFace:
            return GL_CULL_FACE;
        case GLSwitch::SeamlessCube:
            return GL_TEXTURE_CUBE_MAP_SEAMLESS;
        case GLSwitch::LineStipple:
            return GL_LINE_STIPPLE;
        case GLSwitch::LineSmooth:
            return GL_LINE_SMOOTH;
        case GLSwitch::PrimitiveRestart:
            return GL_PRIMITIVE_RESTART;
        case GLSwitch::RasterizerDiscard:
            return GL_RASTERIZER_DISCARD;
        case GLSwitch::PolygonOffset:
            return GL_POLYGON_OFFSET_FILL;
        case GLSwitch::StencilTest:
            return GL_STENCIL_TEST;
        case GLSwitch::Multisample:
            return GL_MULTISAMPLE;
        case GLSwitch::DepthClamp:
            return GL_DEPTH_CLAMP;
        case GLSwitch::DepthTest:
            return GL_DEPTH_TEST;
        case GLSwitch::FramebufferSRGB:
            return GL_FRAMEBUFFER_SRGB;
        case GLSwitch::ScissorTest:
            return GL_SCISSOR_TEST;
        case GLSwitch::LogicOp:
            return GL_COLOR_LOGIC_OP;
        case GLSwitch::AlphaToCoverage:
            return GL_SAMPLE_ALPHA_TO_COVERAGE;
        case GLSwitch::Dither:
            return GL_DITHER;
        case GLSwitch::Count:
            break;
    }
    return GL_NONE;
}

void Enable(GLenum capability, bool isOn) {
    if (isOn) {
        _vmglEnable(capability);
    } else {
        _vmglDisable(capability);
    }
}

void SendSwitch(GLSwitch which, bool isOn) {
    // The core profile doesn't know this capability and would record an error. The value is still
    // stored by GLState_Set.
    if (which == GLSwitch::LineStipple && !glManager.compatibilityProfile) {
        return;
    }
    // On these hosts the scissor test is turned on for viewport 0 alone. Turning it off takes the
    // usual way below, which covers all viewports.
    if (which == GLSwitch::ScissorTest && isOn && glManager.quirks.buggyScissorIndexed) {
        _vmglEnablei(GL_SCISSOR_TEST, 0);
        return;
    }
    Enable(CapabilityOf(which), isOn);
    // GL has a separate offset switch for each polygon mode. Setting the three together keeps the
    // offset right when GLState_SetPolygonMode changes the mode later.
    if (which == GLSwitch::PolygonOffset) {
        Enable(GL_POLYGON_OFFSET_LINE, isOn);
        Enable(GL_POLYGON_OFFSET_POINT, isOn);
    }
}

// Stores the value; true when GL has to hear of it.
template <typename T>
bool Change(T* field, const T& value) {
    if (*field == value) {
        return false;
    }
    *field = value;
    return true;
}

// The mask is kept by channel, with one bit for each buffer, while GL wants the four channels of
// one buffer. If mask[0] is 5, red is written in buffers 0 and 2.
void SendColorMask(GLuint buffer, const GLColorMask& mask) {
    const auto isWritten = [&](int channel) -> GLboolean { return mask[channel] >> buffer & 1; };
    _vmglColorMaski(buffer, isWritten(0), isWritten(1), isWritten(2), isWritten(3));
}

}  // namespace

bool GLState_Init() {
    GLint clipDistances = 0;
    GLint drawBuffers = 0;
    _vmglGetIntegerv(GL_MAX_CLIP_DISTANCES, &clipDistances);
    _vmglGetIntegerv(GL_MAX_DRAW_BUFFERS, &drawBuffers);
    // The setters loop over these fixed counts without asking GL again, so a host with fewer is
    // refused before anything is changed.
    if (clipDistances < static_cast<GLint>(kGLClipDistances) ||
        drawBuffers < static_cast<GLint>(kGLDrawBuffers)) {
        return false;
    }
    glState = {};
    // SendSwitch is called directly, as GLState_Set would leave out a switch that the fresh copy
    // already has off.
    for (uint32_t i = 0; i < static_cast<uint32_t>(GLSwitch::Count); i++) {
        SendSwitch(static_cast<GLSwitch>(i), false);
    }
    _vmglUseProgram(0);
    for (uint32_t i = 0; i < kGLClipDistances; i++) {
        _vmglDisable(GL_CLIP_DISTANCE0 + i);
    }
    glState.colorMask = kGLWriteAll;
    _vmglColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    _vmglDisable(GL_BLEND);
    _vmglCullFace(glState.cullFace = GL_BACK);
    glState.clipOrigin = GL_LOWER_LEFT;
    glState.clipDepth = GL_NEGATIVE_ONE_TO_ONE;
    // Without the extension the two stored values are simply GL's fixed behaviour, so the copy is
    // right in both cases.
    if (vmGL_ARB_clip_control.present) {
        _vmglClipControl(glState.clipOrigin, glState.clipDepth);
    }
    _vmglLogicOp(glState.logicOp = GL_COPY);
    _vmglPolygonMode(GL_FRONT_AND_BACK, glState.polygonMode = GL_FILL);
    // What is stored is cut to its format's range anyway, which signed formats need whole.
    _vmglClampColor(GL_CLAMP_READ_COLOR, GL_FALSE);
    glState.lineWidth = 1;
    glState.stippleFactor = 1;
    _vmglLineWidth(1);
    if (glManager.compatibilityProfile) {
        _vmglClampColor(GL_CLAMP_FRAGMENT_COLOR, GL_FALSE);
        _vmglLineStipple(1, 0);
    }
    // GL itself starts with the last vertex, so this call is needed for the first to be the
    // provoking one.
    _vmglProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
    _vmglDepthMask(glState.depthWrite = true);
    // A mask with all bits set is the same as no mask, so the test is off for it, here and in
    // GLState_SetSampleMask.
    glState.sampleMask = UINT32_MAX;
    _vmglDisable(GL_SAMPLE_MASK);
    // Every transfer describes its rows in pixels.
    _vmglPixelStorei(GL_PACK_ALIGNMENT, 1);
    _vmglPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    _vmglPixelStorei(GL_PACK_ROW_LENGTH, 0);
    _vmglPixelStorei(GL_UNPACK_ROW_LENGTH, 0);
    _vmglPixelStorei(GL_UNPACK_IMAGE_HEIGHT, 0);
    _vmglBindVertexArray(0);
    return true;
}

void GLState_Set(GLSwitch which, bool isOn) {
    if (Change(&glState.switches[static_cast<size_t>(which)], isOn)) {
        SendSwitch(which, isOn);
    }
}

void GLState_UseProgram(GLuint program) {
    if (program != glState.program) {
        // GL refuses another program while transform feedback is active, so it is ended first.
        // Using the same program again doesn't get here and leaves it running.
        GLStreamOut_EndCurrent();
        _vmglUseProgram(glState.program = program);
    }
}

// GL keeps a deleted program alive as long as it is current, and unbinding it lets it go. Program
// 0 is left out, as it is the unbound state already.
void GLState_ForgetProgram(GLuint program) {
    if (program != 0 && program == glState.program) {
        _vmglUseProgram(glState.program = 0);
    }
}

void GLState_SetClipDistances(uint8_t mask) {
    // Only the bits that differ are sent. From 0b0011 to 0b0110 the difference is 0b0101, so
    // distance 0 is disabled and distance 2 enabled.
    const uint8_t changed = mask ^ glState.clipDistances;
    for (uint32_t i = 0; i < kGLClipDistances; i++) {
        if (changed >> i & 1) {
            Enable(GL_CLIP_DISTANCE0 + i, mask >> i & 1);
        }
    }
    glState.clipDistances = mask;
}

void GLState_SetColorMask(const GLColorMask& mask) {
    uint8_t changed = 0;
    for (size_t i = 0; i < mask.size(); i++) {
        // The differences of the channels are gathered by buffer, because GL takes a buffer's four
        // channels in one call. If only alpha changes in buffer 2, the result is 4 and one call
        // follows.
        changed |= mask[i] ^ glState.colorMask[i];
    }
    for (uint32_t i = 0; i < kGLDrawBuffers; i++) {
        if (changed >> i & 1) {
            SendColorMask(i, mask);
        }
    }
    glState.colorMask = mask;
}

void GLState_SetBlendEnable(uint8_t mask) {
    const uint8_t changed = mask ^ glState.blendEnable;
    if (changed == 0) {
        return;
    }
    // The call without an index sets all buffers, so it replaces whatever was set for single ones
    // before. A mix is sent by buffer: from 0x01 to 0x03 only buffer 1 is enabled.
    if (mask == 0 || mask == kGLAllDrawBuffers) {
        Enable(GL_BLEND, mask != 0);
    } else {
        for (uint32_t i = 0; i < kGLDrawBuffers; i++) {
            if (changed >> i & 1) {
                if (mask >> i & 1) {
                    _vmglEnablei(GL_BLEND, i);
                } else {
                    _vmglDisablei(GL_BLEND, i);
                }
            }
        }
    }
    glState.blendEnable = mask;
}

void GLState_SetCullFace(GLenum face) {
    if (Change(&glState.cullFace, face)) {
        _vmglCullFace(face);
    }
}

void GLState_SetClipControl(GLenum origin, GLenum depth) {
    if (!vmGL_ARB_clip_control.present) {
        return;
    }
    // The single | makes both calls to Change run. With || a new origin would keep the depth from
    // being stored, and the copy would no longer match what is sent.
    if (Change(&glState.clipOrigin, origin) | Change(&glState.clipDepth, depth)) {
        _vmglClipControl(origin, depth);
    }
}

void GLState_SetLogicOp(GLenum op) {
    if (Change(&glState.logicOp, op)) {
        _vmglLogicOp(op);
    }
}

void GLState_SetPolygonMode(GLenum mode) {
    if (Change(&glState.polygonMode, mode)) {
        _vmglPolygonMode(GL_FRONT_AND_BACK, mode);
    }
}

void GLState_SetLine(float width, GLint stippleFactor, uint16_t stipplePattern) {
    if (!glManager.compatibilityProfile) {
        return;  // a geometry stage draws them
    }
    if (Change(&glState.lineWidth, width)) {
        _vmglLineWidth(width);
    }
    // Both values have to be stored here as well, so the two results are joined without
    // short-circuiting.
    if (Change(&glState.stippleFactor, stippleFactor) |
        Change(&glState.stipplePattern, stipplePattern)) {
        _vmglLineStipple(stippleFactor, stipplePattern);
    }
}

void GLState_SetProvokingVertexLast(bool isLast) {
    if (Change(&glState.provokingVertexLast, isLast)) {
        _vmglProvokingVertex(isLast ? GL_LAST_VERTEX_CONVENTION : GL_FIRST_VERTEX_CONVENTION);
    }
}

void GLState_SetDepthWrite(bool isOn) {
    if (Change(&glState.depthWrite, isOn)) {
        _vmglDepthMask(isOn);
    }
}

void GLState_SetSampleMask(uint32_t mask) {
    if (Change(&glState.sampleMask, mask)) {
        Enable(GL_SAMPLE_MASK, mask != UINT32_MAX);
        // Word 0 of the mask covers the first 32 samples.
        _vmglSampleMaski(0, mask);
    }
}

void GLState_SetPackRowLength(GLint length) {
    if (Change(&glState.packRowLength, length)) {
        _vmglPixelStorei(GL_PACK_ROW_LENGTH, length);
    }
}

// Both lengths are in pixels and rows, not bytes, and 0 means that the data is packed as tightly
// as the transferred image. Rows of 1024 bytes with 4 bytes a pixel need a length of 256.
void GLState_SetUnpackRowLength(GLint length, GLint imageHeight) {
    if (Change(&glState.unpackRowLength, length)) {
        _vmglPixelStorei(GL_UNPACK_ROW_LENGTH, length);
    }
    if (Change(&glState.unpackImageHeight, imageHeight)) {
        _vmglPixelStorei(GL_UNPACK_IMAGE_HEIGHT, imageHeight);
    }
}

void GLState_BindVertexArray(GLuint vertexArray) {
    if (Change(&glState.vertexArray, vertexArray)) {
        _vmglBindVertexArray(vertexArray);
        // The element buffer binding is part of the vertex array, so another array brings its own,
        // which isn't known here. The array buffer binding isn't part of it and stays valid.
        glState.elementBuffer = kUnknown;
    }
}

void GLState_BindArrayBuffer(GLuint buffer) {
    if (Change(&glState.arrayBuffer, buffer)) {
        _vmglBindBuffer(GL_ARRAY_BUFFER, buffer);
    }
}

// The binding goes into the current vertex array, so GLState_BindVertexArray has to come first.
void GLState_BindElementBuffer(GLuint buffer) {
    if (Change(&glState.elementBuffer, buffer)) {
        _vmglBindBuffer(GL_ELEMENT_ARRAY_BUFFER, buffer);
    }
}

// Makes the next binding of either kind reach GL. Deleting a buffer unbinds it in GL, and its name
// can be given to a new buffer, which would otherwise seem to be bound already.
void GLState_ForgetBuffers() { glState.arrayBuffer = glState.elementBuffer = kUnknown; }
