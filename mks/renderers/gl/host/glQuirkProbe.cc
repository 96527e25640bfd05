/*
 * Finds driver faults by small drawings, copies and shaders whose right result is known, and
 * compares what comes back. A probe builds a Scene, which binds a vertex array and a framebuffer
 * of its own, keeps the names of what the probe makes, and deletes them at the end of the
 * function. These calls go to GL directly, past the state that GLState remembers, so the
 * destructor has to put that right. Where a render target can't be completed, a probe gives the
 * answer that is the default in GLQuirks.
 */
#include "mks/renderers/gl/host/glQuirkProbe.h"

#include <array>
#include <cmath>
#include <cstring>
#include <string>
#include <vector>

#include "lib/log/log.h"
#include "mks/renderers/gl/glState.h"
#include "mks/renderers/gl/host/glManagerUtil.h"
#include "mks/renderers/gl/host/vmgl.h"

namespace {

// A power of two with exactly six levels: 32, 16, 8, 4, 2 and 1.
constexpr GLsizei kSize = 32;
// The background that no test draws, so a pixel that is still gray wasn't touched.
constexpr uint32_t kGray = 0x7F7F7FFF;  // red in the highest byte
constexpr uint32_t kRed = 0xFF0000FF;
// The order matters, as probes use the index for a layer or level and expect the colour found
// there: 1 is green, 2 is blue and 3 is cyan. Channels are 0 or 255, which sRGB encoding leaves
// alone.
constexpr std::array<uint32_t, 6> kColors = {kRed,       0x00FF00FF, 0x0000FFFF,
                                             0x00FFFFFF, 0xFF00FFFF, 0xFFFF00FF};
constexpr uint32_t kCyan = kColors[3];

// Arrays with two floats for a vertex are enough, because GL fills in z = 0 and w = 1.
constexpr char kPlainVertex[] = "#version 150\nin vec4 Attr0; void main() { gl_Position = Attr0; }";

// What one probe makes, and the context's state around it.
class Scene {
  public:
    Scene() {
        // Errors from before must not be taken for the probe's.
        GLManagerUtil_DrainErrors();
        _vmglGenVertexArrays(1, &array_);
        // A core profile draws nothing without a vertex array bound.
        _vmglBindVertexArray(array_);
        _vmglGenFramebuffers(1, &framebuffer_);
        _vmglBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
        _vmglActiveTexture(GL_TEXTURE0);
        // As large as the targets, so that the pixels read back lie where the probes reckon.
        _vmglViewport(0, 0, kSize, kSize);
    }
    // Objects are unbound before they are deleted; a program in use would otherwise live on until
    // another took its place.
    ~Scene() {
        _vmglUseProgram(0);
        _vmglDeleteProgram(program_);
        _vmglBindFramebuffer(GL_FRAMEBUFFER, 0);
        _vmglDeleteFramebuffers(1, &framebuffer_);
        _vmglBindVertexArray(0);
        _vmglDeleteVertexArrays(1, &array_);
        _vmglDeleteTextures(static_cast<GLsizei>(textures_.size()), textures_.data());
        _vmglDeleteBuffers(static_cast<GLsizei>(buffers_.size()), buffers_.data());
        // Without an index this switches the test off for all viewports, including the one that
        // the indexed scissor probe switched on.
        _vmglDisable(GL_SCISSOR_TEST);
        _vmglColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
        // A probe may provoke errors on a faulty driver, and they must not show up in the
        // renderer's next check.
        GLManagerUtil_DrainErrors();
        // Buffers were bound and deleted here without GLState's knowledge, so what it remembers of
        // them no longer holds.
        GLState_ForgetBuffers();
    }
    Scene(const Scene&) = delete;
    Scene& operator=(const Scene&) = delete;

    // An empty texture without mipmaps, bound.
    GLuint NewTexture(GLenum target) {
        GLuint texture = 0;
        _vmglGenTextures(1, &texture);
        // The scene owns the name from here on, and callers don't delete it.
        textures_.push_back(texture);
        _vmglBindTexture(target, texture);
        return texture;
    }
    // GL's default minifying filter wants mipmaps. A texture with one level would be incomplete
    // and couldn't be sampled, so the filter is changed and the last level set to 0.
    void SetNearest(GLenum target) {
        _vmglTexParameteri(target, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        _vmglTexParameteri(target, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
        _vmglTexParameteri(target, GL_TEXTURE_MAX_LEVEL, 0);
    }
    GLuint NewColorTexture(GLenum internalFormat, uint32_t color) {
        const GLuint texture = NewTexture(GL_TEXTURE_2D);
        const std::vector<uint32_t> pixels(kSize * kSize, color);
        // The packed type puts red in the highest byte on hosts of either byte order, which lets
        // the constants above be compared as plain numbers. The texture stays bound.
        _vmglTexImage2D(GL_TEXTURE_2D, 0, static_cast<GLint>(internalFormat), kSize, kSize, 0,
                        GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, pixels.data());
        SetNearest(GL_TEXTURE_2D);
        return texture;
    }
    bool Attach(GLuint texture, GLenum point = GL_COLOR_ATTACHMENT0) {
        _vmglFramebufferTexture2D(GL_FRAMEBUFFER, point, GL_TEXTURE_2D, texture, 0);
        // The status is that of the whole framebuffer, so a second attachment is judged together
        // with the first.
        return _vmglCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE;
    }
    bool MakeTarget() { return Attach(NewColorTexture(GL_RGBA8, kGray)); }

    // Once for each scene, since program_ holds a single name. The fragment shader isn't compiled
    // when the vertex shader fails, and the result is then false. On success the program is in
    // use.
    bool MakeProgram(const char* vertex, const char* fragment, const char* varying = nullptr) {
        program_ = _vmglCreateProgram();
        const bool isCompiled =
            Compile(GL_VERTEX_SHADER, vertex) && Compile(GL_FRAGMENT_SHADER, fragment);
        // Locations and varyings count only from the next link, so they must be set before it.
        // Naming an attribute that the shader lacks does no harm.
        _vmglBindAttribLocation(program_, 0, "Attr0");
        _vmglBindAttribLocation(program_, 1, "Attr1");
        if (varying) {
            _vmglTransformFeedbackVaryings(program_, 1, &varying, GL_INTERLEAVED_ATTRIBS);
        }
        _vmglLinkProgram(program_);
        GLint isLinked = GL_FALSE;
        _vmglGetProgramiv(program_, GL_LINK_STATUS, &isLinked);
        if (isLinked) {
            _vmglUseProgram(program_);
        }
        return isCompiled && isLinked;
    }
    // Null data reserves the size without filling it. The buffer stays bound to the target, which
    // the attribute pointers and indexed draws rely on.
    GLuint NewBuffer(GLenum target, const void* data, GLsizeiptr size) {
        GLuint buffer = 0;
        _vmglGenBuffers(1, &buffer);
        buffers_.push_back(buffer);
        _vmglBindBuffer(target, buffer);
        _vmglBufferData(target, size, data, GL_STATIC_DRAW);
        return buffer;
    }
    void DrawSquare() {
        // A strip through the four corners, lower right, upper right, lower left and upper left,
        // which covers the whole viewport.
        static constexpr std::array<float, 8> kVertices = {1, -1, 1, 1, -1, -1, -1, 1};
        NewBuffer(GL_ARRAY_BUFFER, kVertices.data(), sizeof kVertices);
        // Takes the buffer that is bound at this moment, so it must follow NewBuffer.
        _vmglVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, nullptr);
        _vmglEnableVertexAttribArray(0);
        _vmglDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
    }
    uint32_t ReadPixel(GLint x, GLint y) {
        // If the read fails the value stays gray, and the answer doesn't hang on chance.
        uint32_t pixel = kGray;
        _vmglReadPixels(x, y, 1, 1, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, &pixel);
        return pixel;
    }
    // Of the bound texture's first level.
    uint32_t ReadTexture() {
        // GL hands out the whole level, so there must be room for it although one pixel is used.
        // The bound texture may be no larger than kSize each way.
        std::vector<uint32_t> pixels(kSize * kSize, kGray);
        _vmglGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8, pixels.data());
        return pixels[0];
    }
    void SetFloat(const char* name, float value) {
        // Sets the program in use, so MakeProgram must have succeeded before.
        _vmglUniform1f(_vmglGetUniformLocation(program_, name), value);
    }

  private:
    // Needs program_ to exist, as the shader is attached at once. Deleting it afterwards only
    // marks it, and it lives as long as it is attached.
    bool Compile(GLenum type, const char* text) {
        const GLuint shader = _vmglCreateShader(type);
        _vmglShaderSource(shader, 1, &text, nullptr);
        _vmglCompileShader(shader);
        GLint isCompiled = GL_FALSE;
        _vmglGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
        _vmglAttachShader(program_, shader);
        _vmglDeleteShader(shader);
        return isCompiled != GL_FALSE;
    }

    GLuint array_ = 0;
    GLuint framebuffer_ = 0;
    GLuint program_ = 0;
    std::vector<GLuint> textures_;
    std::vector<GLuint> buffers_;
};

}  // namespace

bool GLQuirkProbe_GetTextureSubImageFails() {
    constexpr GLsizei kLayers = 4;
    Scene scene;
    const GLuint texture = scene.NewTexture(GL_TEXTURE_1D_ARRAY);
    std::vector<uint32_t> pixels;
    for (GLsizei i = 0; i < kLayers; i++) {
        // One row of a single colour for each layer, so layer 3 is cyan.
        pixels.insert(pixels.end(), kSize, kColors[static_cast<size_t>(i)]);
    }
    _vmglTexImage2D(GL_TEXTURE_1D_ARRAY, 0, GL_RGBA8, kSize, kLayers, 0, GL_RGBA,
                    GL_UNSIGNED_INT_8_8_8_8, pixels.data());
    std::array<uint32_t, kSize> row = {};
    // In an array of 1D textures the y offset chooses the layer, here 3, and the height of 1 takes
    // just that one. A call that fails leaves the zeros in place, which count as a fault too.
    _vmglGetTextureSubImage(texture, 0, 0, 3, 0, kSize, 1, 1, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8,
                            sizeof row, row.data());
    return row[0] != kCyan;
}

bool GLQuirkProbe_ViewsKeepToTheirLevels() {
    constexpr GLsizei kLevels = 6;
    constexpr GLuint kShown = 3;
    Scene scene;
    if (!scene.MakeTarget()) {
        return true;
    }
    const GLuint texture = scene.NewTexture(GL_TEXTURE_2D);
    _vmglTexStorage2D(GL_TEXTURE_2D, kLevels, GL_RGBA8, kSize, kSize);
    for (GLint level = 0; level < kLevels; level++) {
        // Large enough for level 0. Smaller levels read only the beginning, which is the same
        // colour.
        const std::vector<uint32_t> pixels(kSize * kSize, kColors[static_cast<size_t>(level)]);
        _vmglTexSubImage2D(GL_TEXTURE_2D, level, 0, 0, kSize >> level, kSize >> level, GL_RGBA,
                           GL_UNSIGNED_INT_8_8_8_8, pixels.data());
    }
    // A view must not have been bound when it is made.
    GLuint view = 0;
    // NewTexture would bind the name, so it isn't used here. The scene therefore doesn't know the
    // view, and it is deleted below by hand.
    _vmglGenTextures(1, &view);
    // The view has one level, the texture's level 3, which is its own level 0.
    _vmglTextureView(view, GL_TEXTURE_2D, texture, GL_RGBA8, kShown, 1, 0, 1);
    _vmglBindTexture(GL_TEXTURE_2D, view);
    scene.SetNearest(GL_TEXTURE_2D);
    // Deliberately past the view's end. GL should hold this to the levels that the view has, so
    // that level 0 still shows cyan; a driver that reckons in the texture's levels shows another
    // colour.
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, kLevels - 1);
    const bool isSetUp =
        scene.MakeProgram(kPlainVertex,
                          "#version 150\nuniform sampler2D s; out vec4 fragColor0;"
                          "void main() { fragColor0 = texelFetch(s, ivec2(0, 0), 0); }");
    if (isSetUp) {
        scene.DrawSquare();
    }
    const uint32_t pixel = scene.ReadPixel(0, 0);
    _vmglDeleteTextures(1, &view);
    // A program that doesn't build proves nothing against views, so it counts as good.
    return !isSetUp || pixel == kCyan;
}

bool GLQuirkProbe_SRGBViewsSwapChannels() {
    Scene scene;
    const GLuint texture = scene.NewTexture(GL_TEXTURE_2D);
    _vmglTexStorage2D(GL_TEXTURE_2D, 1, GL_RGBA8, kSize, kSize);
    const std::vector<uint32_t> pixels(kSize * kSize, kRed);
    _vmglTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, kSize, kSize, GL_RGBA, GL_UNSIGNED_INT_8_8_8_8,
                       pixels.data());
    GLuint view = 0;
    _vmglGenTextures(1, &view);
    _vmglTextureView(view, GL_TEXTURE_2D, texture, GL_SRGB8_ALPHA8, 0, 1, 0, 1);
    _vmglBindTexture(GL_TEXTURE_2D, view);
    // The view is the texture bound last, so it is what gets read.
    const uint32_t pixel = scene.ReadTexture();
    _vmglDeleteTextures(1, &view);
    // Red with its red and blue changed over is blue. Another wrong colour isn't this fault.
    return pixel == kColors[2];
}

bool GLQuirkProbe_SRGBCopiesFail() {
    Scene scene;
    const GLuint from = scene.NewColorTexture(GL_RGBA8, kRed);
    const GLuint to = scene.NewColorTexture(GL_SRGB8_ALPHA8, kGray);
    _vmglCopyImageSubData(from, GL_TEXTURE_2D, 0, 0, 0, 0, to, GL_TEXTURE_2D, 0, 0, 0, 0, kSize,
                          kSize, 1);
    // Reads the destination, which is still bound because it was made last. Gray means that
    // nothing was copied.
    return scene.ReadTexture() != kRed;
}

bool GLQuirkProbe_IndexedScissorFails() {
    Scene scene;
    if (!scene.MakeTarget()) {
        return false;
    }
    _vmglEnablei(GL_SCISSOR_TEST, 0);
    // Box 0 is the upper right quarter, pixels 16 to 31 each way, and box 1 is empty. Only box 0
    // may limit the clear.
    _vmglScissorIndexed(0, kSize / 2, kSize / 2, kSize / 2, kSize / 2);
    _vmglScissorIndexed(1, 0, 0, 0, 0);
    _vmglClearColor(1, 0, 0, 1);
    _vmglClear(GL_COLOR_BUFFER_BIT);
    // The lower left must stay gray and the upper right turn red. A driver that ignores the boxes
    // reddens the first pixel, and one that lets the empty box 1 count leaves the last one gray.
    return scene.ReadPixel(0, 0) != kGray || scene.ReadPixel(kSize - 1, kSize - 1) != kRed;
}

bool GLQuirkProbe_CopyAfterClearFails() {
    Scene scene;
    const GLuint from = scene.NewColorTexture(GL_RGBA8, kCyan);
    const GLuint to = scene.NewColorTexture(GL_RGBA8, kGray);
    if (!scene.Attach(to)) {
        return false;
    }
    static constexpr std::array<GLfloat, 4> kRedFloats = {1, 0, 0, 1};
    // The copy comes straight after this clear and should cover it with cyan. Red at the end means
    // that the clear won.
    _vmglClearBufferfv(GL_COLOR, 0, kRedFloats.data());
    _vmglCopyImageSubData(from, GL_TEXTURE_2D, 0, 0, 0, 0, to, GL_TEXTURE_2D, 0, 0, 0, 0, kSize,
                          kSize, 1);
    return scene.ReadTexture() == kRed;
}

bool GLQuirkVertexIDIncludesBaseVertex() {
    // The probe captures the vertex shader's output, so without these extensions it isn't tried
    // and the answer is no.
    if (!vmGL_ARB_transform_feedback2.present || !vmGL_ARB_transform_feedback3.present) {
        return false;
    }
    Scene scene;
    if (!scene.MakeTarget() ||
        !scene.MakeProgram(
            "#version 150\nflat out int id;"
            "void main() { id = gl_VertexID; gl_Position = vec4(0, 0, 0, 1); }",
            "#version 150\nout vec4 fragColor0; void main() { fragColor0 = vec4(1); }", "id")) {
        return false;
    }
    // The first vertex has index 2. With the base of 2 its id is 4 when the driver includes the
    // base and 2 when it doesn't, and the check looks at that vertex only.
    static constexpr std::array<uint32_t, 2> kIndexes = {2, 1};
    constexpr GLint kBase = 2;
    scene.NewBuffer(GL_ELEMENT_ARRAY_BUFFER, kIndexes.data(), sizeof kIndexes);
    // Two ids of 4 bytes are captured, so 64 bytes are plenty.
    const GLuint captured = scene.NewBuffer(GL_TRANSFORM_FEEDBACK_BUFFER, nullptr, 64);
    _vmglBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, captured);
    _vmglBeginTransformFeedback(GL_POINTS);
    _vmglDrawElementsBaseVertex(GL_POINTS, 2, GL_UNSIGNED_INT, nullptr, kBase);
    _vmglEndTransformFeedback();
    _vmglBindBuffer(GL_COPY_READ_BUFFER, captured);
    // Neither expected value is 0, so a buffer that can't be mapped ends in the message about
    // invalid values and the answer no.
    int32_t first = 0;
    if (const void* const data =
            _vmglMapBufferRange(GL_COPY_READ_BUFFER, 0, sizeof first, GL_MAP_READ_BIT)) {
        memcpy(&first, data, sizeof first);
        _vmglUnmapBuffer(GL_COPY_READ_BUFFER);
    }
    _vmglBindBufferBase(GL_TRANSFORM_FEEDBACK_BUFFER, 0, 0);
    const bool isIncluded = first == static_cast<int32_t>(kIndexes[0]) + kBase;
    if (!isIncluded && first != static_cast<int32_t>(kIndexes[0])) {
        Log("GLQuirk: Index values in drawElementsBaseVertex are completely invalid.\n");
    }
    Log(isIncluded
            ? "%s: GLQuirk: The host GL driver includes BaseVertex in its gl_VertexID values.\n"
            : "%s: The host GL driver does not include BaseVertex in its gl_VertexID values.\n",
        __func__);
    return isIncluded;
}

bool GLQuirkProbe_UintBitwiseFails() {
    Scene scene;
    // Nothing is drawn. The fault shows in the driver's refusal to compile or link a bitwise and
    // of two converted vectors.
    return !scene.MakeProgram(
        "#version 150\n#extension GL_ARB_shader_bit_encoding : enable\n"
        "in vec4 Attr0, Attr1; out vec4 color;\n"
        "#define AND(v0, v1) uintBitsToFloat(floatBitsToUint(v0) & floatBitsToUint(v1))\n"
        "void main() { gl_Position = Attr0; color = clamp(AND(Attr0, Attr1), 0.0, 1.0); }",
        "#version 150\nin vec4 color; out vec4 fragColor0; void main() { fragColor0 = color; }");
}

bool GLQuirkProbe_MixFails() {
    Scene scene;
    const GLuint target = scene.NewTexture(GL_TEXTURE_2D);
    // Floats, because a target of 8 bit channels couldn't keep not a number for the check.
    _vmglTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, kSize, kSize, 0, GL_RGBA, GL_FLOAT, nullptr);
    scene.SetNearest(GL_TEXTURE_2D);
    // Not a number is in what isn't chosen, and mustn't come through. The conditions are a uniform,
    // so that the compiler doesn't choose itself.
    if (!scene.Attach(target) ||
        !scene.MakeProgram(
            kPlainVertex,
            "#version 150\n#extension GL_ARB_shader_bit_encoding : enable\n"
            "uniform float one; out vec4 fragColor0;"
            "void main() { float nan = intBitsToFloat(-1);"
            "vec4 a = vec4(0.25, 1.0, nan, nan) * one; vec4 b = vec4(nan, nan, 0.5, 1.0) * one;"
            "fragColor0 = mix(a, b, bvec4(floatBitsToUint(vec4(0.0, 0.0, one, one)))); }")) {
        return false;
    }
    // Uniforms start at 0, which would make all four conditions false and the numbers 0, so this
    // must come before the drawing.
    scene.SetFloat("one", 1);
    scene.DrawSquare();
    std::array<float, 4> pixel = {};
    _vmglReadPixels(0, 0, 1, 1, GL_RGBA, GL_FLOAT, pixel.data());
    // The first two channels come from a and the last two from b. The numbers are exact in binary,
    // so they can be compared directly, and not a number is unequal to everything.
    return pixel != std::array<float, 4>{0.25F, 1.0F, 0.5F, 1.0F};
}

bool GLQuirkProbe_LinesIgnoreFirstVertex() {
    Scene scene;
    if (!scene.MakeTarget() ||
        !scene.MakeProgram("#version 150\nin vec4 Attr0; in vec4 Attr1; flat out vec4 color;"
                           "void main() { gl_Position = Attr0; color = Attr1; }",
                           "#version 150\nflat in vec4 color; out vec4 fragColor0;"
                           "void main() { fragColor0 = color; }")) {
        return false;
    }
    // A row is 2/32 high in clip space, so 1/32 is the middle of row 16, the row that is read. On
    // the border between two rows the line could fall into either.
    constexpr float kMiddle = 1.0F / kSize;  // of a row of pixels
    // A position and then a colour for each vertex: the first is red and the second green.
    static constexpr std::array<float, 16> kVertices = {-1, kMiddle, 0, 1, 1, 0, 0, 1,
                                                        1,  kMiddle, 0, 1, 0, 1, 0, 1};
    scene.NewBuffer(GL_ARRAY_BUFFER, kVertices.data(), sizeof kVertices);
    constexpr GLsizei kStride = 8 * sizeof(float);
    _vmglVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, kStride, nullptr);
    _vmglVertexAttribPointer(1, 4, GL_FLOAT, GL_FALSE, kStride,
                             reinterpret_cast<const void*>(4 * sizeof(float)));
    _vmglEnableVertexAttribArray(0);
    _vmglEnableVertexAttribArray(1);
    // GL starts with the last vertex as the provoking one, so the first has to be asked for.
    _vmglProvokingVertex(GL_FIRST_VERTEX_CONVENTION);
    _vmglDrawArrays(GL_LINES, 0, 2);
    // The flat colour should be the first vertex's red. Green means that the last vertex still
    // decides; gray, where no line was drawn, isn't counted.
    return scene.ReadPixel(kSize / 2, kSize / 2) == kColors[1];
}

bool GLQuirkProbe_BorderColorIsSwizzled() {
    Scene scene;
    if (!scene.MakeTarget()) {
        return true;
    }
    // Takes the target's place as the bound texture, since a texture can't be sampled while it is
    // drawn to.
    scene.NewColorTexture(GL_RGBA8, 0);
    // Alpha takes red's value and the other channels are 0, so a swizzled border can't be mistaken
    // for a plain one.
    static constexpr std::array<GLint, 4> kSwizzle = {GL_ZERO, GL_ZERO, GL_ZERO, GL_RED};
    static constexpr std::array<GLfloat, 4> kBorder = {0.8F, 0.6F, 0.4F, 0.2F};
    _vmglTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_RGBA, kSwizzle.data());
    _vmglTexParameterfv(GL_TEXTURE_2D, GL_TEXTURE_BORDER_COLOR, kBorder.data());
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    _vmglTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
    if (!scene.MakeProgram(kPlainVertex,
                           "#version 150\nuniform sampler2D s; out vec4 fragColor0;"
                           "void main() { fragColor0 = texture(s, vec2(-1.0, -1.0)); }")) {
        return true;
    }
    scene.DrawSquare();
    // The border's red of 0.8 is 204, or 0xCC, and lands in alpha, the lowest byte. Without the
    // swizzle the pixel would be 0xCC996633.
    return scene.ReadPixel(0, 0) == 0x000000CC;
}

uint32_t GLQuirkProbe_GetShadowArrayOffsetType() {
    // Each try has a scene of its own, because a scene holds one program. Linking is enough and
    // nothing is drawn.
    const auto compiles = [](const char* offset) {
        Scene scene;
        const std::string fragment =
            std::string(
                "#version 150\nuniform sampler2DArrayShadow s; out vec4 fragColor0;"
                "void main() { fragColor0 = vec4(textureOffset(s, vec4(0), ") +
            offset + ")); }";
        return scene.MakeProgram(kPlainVertex, fragment.c_str());
    };
    // The integer offset is what GLSL defines, so it is tried first, and a driver that takes both
    // gets 2.
    if (compiles("ivec2(0)")) {
        return 2;
    }
    if (compiles("vec2(0)")) {
        return 1;
    }
    Log("GLQuirk: The host GL driver does not support GLSampler2DArrayShadow in "
        "textureOffset().\n");
    return 0;
}

bool GLQuirkProbe_IntegerColorWithD16Fails() {
    Scene scene;
    const GLuint color = scene.NewTexture(GL_TEXTURE_2D);
    // Integer formats need the integer pixel format even when no pixels are given, or GL refuses
    // the call.
    _vmglTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32UI, kSize, kSize, 0, GL_RGBA_INTEGER,
                    GL_UNSIGNED_INT, nullptr);
    scene.SetNearest(GL_TEXTURE_2D);
    // The colour must be complete alone. Otherwise the failure would say nothing about its pairing
    // with the depth.
    if (!scene.Attach(color)) {
        return false;
    }
    const GLuint depth = scene.NewTexture(GL_TEXTURE_2D);
    _vmglTexImage2D(GL_TEXTURE_2D, 0, GL_DEPTH_COMPONENT16, kSize, kSize, 0, GL_DEPTH_COMPONENT,
                    GL_UNSIGNED_SHORT, nullptr);
    scene.SetNearest(GL_TEXTURE_2D);
    // The colour is still attached, so this status is that of the pair.
    return !scene.Attach(depth, GL_DEPTH_ATTACHMENT);
}
