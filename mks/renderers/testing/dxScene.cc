/*
 * Reads a small 3D scene from text and draws it with the active renderer, so that tests can
 * compare the pixels with a picture. Reader collects rows into one pending draw, and a "draw" row
 * copies that into the scene, so later rows affect only later draws. DXScene_Draw creates a
 * context and its targets, clears them and passes the draws in turn to DrawMesh, which updates a
 * context state they share. The last functions compare pixels and convert them from and to PNG. In
 * the text, vertex signatures must precede layouts, and a layout must precede its vertices,
 * instances and indexes.
 */
#include "mks/renderers/testing/dxScene.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>

#include "lib/image/imageUtil.h"
#include "mks/renderers/mksRenderOps.h"

namespace {

using Words = std::vector<std::string>;

// Turns a word of the scene text into the number that the state structures take. A word that isn't
// in the table is parsed as a decimal number, so "depth 1" needs no entry, and one that is no
// number throws. The table serves several kinds of state at once, so a word can have just one
// value: "replace" gives 3 wherever it stands.
uint32_t Code(const std::string& name) {
    static const std::map<std::string, uint32_t> codes = {// comparisons
                                                          {"never", 1},
                                                          {"less", 2},
                                                          {"equal", 3},
                                                          {"lessequal", 4},
                                                          {"greater", 5},
                                                          {"notequal", 6},
                                                          {"greaterequal", 7},
                                                          {"always", 8},
                                                          // stencil
                                                          {"keep", 1},
                                                          {"replace", 3},
                                                          {"incr", 7},
                                                          {"decr", 8},
                                                          // culling
                                                          {"none", 1},
                                                          {"front", 2},
                                                          {"back", 3},
                                                          // blending
                                                          {"zero", 1},
                                                          {"one", 2},
                                                          {"srcalpha", 5},
                                                          {"invsrcalpha", 6},
                                                          {"blendfactor", 12},
                                                          {"add", 1},
                                                          {"subtract", 2},
                                                          {"revsubtract", 3},
                                                          // addresses
                                                          {"wrap", 1},
                                                          {"mirror", 2},
                                                          {"clamp", 3}};
    const auto found = codes.find(name);
    return found != codes.end() ? found->second : static_cast<uint32_t>(std::stoul(name));
}

// Gives the 32 bits of a shader constant, whose type follows from its spelling. "1.0" becomes the
// float bits 0x3F800000, while "1" stays the integer 1 and "-1" becomes 0xFFFFFFFF. A float
// constant must therefore be written with a point or an exponent, even when it is whole.
uint32_t NumberWord(const std::string& text) {
    return text.find_first_of(".e") == std::string::npos && text.find("inf") == std::string::npos
               ? static_cast<uint32_t>(std::stol(text))
               : std::bit_cast<uint32_t>(std::stof(text));
}

// Parses the words from index first onwards as hexadecimal; the ones before it are the row's name
// and labels. If there are none left, the result is empty.
std::vector<uint32_t> HexWords(const Words& words, size_t first) {
    std::vector<uint32_t> result;
    for (size_t i = first; i < words.size(); i++) {
        result.push_back(static_cast<uint32_t>(std::stoul(words[i], nullptr, 16)));
    }
    return result;
}

// ---- Reading -----------------------------------------------------------------------------------

class Reader {
  public:
    Reader();
    void Row(const Words& words);
    DXScene scene;

  private:
    void SetState(const Words& words);
    void SetLayout(const Words& words, bool isOfInstances);

    // Kept after a "draw" row, so a scene states just what changes between two draws.
    DXSceneDraw draw_;  // the next
    // Register of each vertex shader input by name, filled by "signature" rows and looked up by
    // SetLayout. Entries outlive a draw, and a later row with the same name replaces the number.
    std::map<std::string, uint32_t> registers_;
};

// Sets the state that holds until a "state" row changes it. The stencil masks and the two stencil
// fail operations have no row of their own in SetState, so they keep these values for the whole
// scene.
Reader::Reader() {
    MKSRenderDepthStencilState& depthStencil = draw_.depthStencil;
    depthStencil.depthWriteMask = 1;
    depthStencil.depthFunc = static_cast<uint8_t>(Code("less"));
    depthStencil.frontEnable = depthStencil.backEnable = 1;
    depthStencil.stencilReadMask = depthStencil.stencilWriteMask = 0xFF;
    for (uint8_t* op : {&depthStencil.frontStencilFailOp, &depthStencil.frontStencilDepthFailOp,
                        &depthStencil.frontStencilPassOp, &depthStencil.backStencilFailOp,
                        &depthStencil.backStencilDepthFailOp, &depthStencil.backStencilPassOp}) {
        *op = static_cast<uint8_t>(Code("keep"));
    }
    depthStencil.frontStencilFunc = depthStencil.backStencilFunc =
        static_cast<uint8_t>(Code("always"));
    draw_.rasterizer.fillMode = 3;
    draw_.rasterizer.cullMode = static_cast<uint8_t>(Code("none"));
    draw_.rasterizer.depthClipEnable = 1;
    draw_.rasterizer.lineWidth = 1;
    // Blending is off, with factors one and zero and the operation add, in the order that the
    // "blend0" row uses.
    draw_.blend.targets.fill({0, 2, 1, 1, 2, 1, 1, 0xF, 0, 0});
}

void Reader::SetState(const Words& words) {
    const std::string& name = words[1];
    MKSRenderDepthStencilState& depthStencil = draw_.depthStencil;
    // Rebuilt on each call because the pointers lead into this Reader's own draw_. The stencil
    // names without "back" set the front faces alone, so a two-sided scene needs both rows.
    const std::map<std::string, uint8_t*> bytes = {
        {"depth", &depthStencil.depthEnable},
        {"depthwrite", &depthStencil.depthWriteMask},
        {"depthfunc", &depthStencil.depthFunc},
        {"stencil", &depthStencil.stencilEnable},
        {"stencilfunc", &depthStencil.frontStencilFunc},
        {"stencilpass", &depthStencil.frontStencilPassOp},
        {"stencilzfail", &depthStencil.frontStencilDepthFailOp},
        {"backstencilfunc", &depthStencil.backStencilFunc},
        {"backstencilpass", &depthStencil.backStencilPassOp},
        {"backstencilzfail", &depthStencil.backStencilDepthFailOp},
        {"cull", &draw_.rasterizer.cullMode},
        {"scissor", &draw_.rasterizer.scissorEnable}};
    if (const auto found = bytes.find(name); found != bytes.end()) {
        *found->second = static_cast<uint8_t>(Code(words[2]));
    } else if (name == "stencilref") {
        draw_.stencilRef = Code(words[2]);
    } else if (name == "depthbias") {
        draw_.rasterizer.depthBias = std::stoi(words[2]);
    } else if (name == "slopescaleddepthbias") {
        draw_.rasterizer.slopeScaledDepthBias = std::stof(words[2]);
    } else if (name == "blendfactor") {
        for (size_t i = 0; i < 4; i++) {
            draw_.blendFactor[i] = std::stof(words[2 + i]);
        }
    } else if (name == "writemask0") {
        // Despite the 0 in its name, the row applies to all targets, as "blend0" does.
        for (MKSRenderBlendTarget& target : draw_.blend.targets) {
            target.renderTargetWriteMask = static_cast<uint8_t>(Code(words[2]));
        }
    } else if (name == "blend0") {
        // All targets alike: without shader model 4.1 they can't differ.
        const auto code = [&](size_t i) { return static_cast<uint8_t>(Code(words[i])); };
        // Saved because fill replaces whole targets. With it, "writemask0" and "blend0" rows can
        // come in either order.
        const uint8_t mask = draw_.blend.targets[0].renderTargetWriteMask;
        // The leading 1 turns blending on, and it stays on for the draws that follow.
        draw_.blend.targets.fill(
            {1, code(2), code(3), code(4), code(5), code(6), code(7), mask, 0, 0});
    } else {
        // An unknown state fails the test but doesn't stop the reading, so one run can report
        // several of them.
        ADD_FAILURE() << name;
    }
}

// Reads pairs of an input name and its number of floats, and packs the elements without gaps.
// Three floats and then two get offsets 0 and 12, and a stride of 20.
void Reader::SetLayout(const Words& words, bool isOfInstances) {
    // Indexed by the number of floats, which must be 1 to 4.
    constexpr SVGA3dFormat kFormats[] = {SVGA3D_FORMAT_INVALID, SVGA3D_R32_FLOAT,
                                         SVGA3D_R32G32_FLOAT, SVGA3D_R32G32B32_FLOAT,
                                         SVGA3D_R32G32B32A32_FLOAT};
    // A "layout" row begins a new mesh and drops the old one. An "instancelayout" row adds its
    // elements to those of the vertices, so it has to come second.
    if (!isOfInstances) {
        draw_.elements.clear();
        draw_.vertices.clear();
        draw_.indexes.clear();
    }
    // Cleared for both kinds of row: a mesh with no "iv" rows after its layout is drawn without
    // instancing.
    draw_.instances.clear();
    uint32_t offset = 0;
    for (size_t i = 1; i < words.size(); i += 2) {
        const std::string& name = words[i];
        const auto floats = static_cast<uint32_t>(std::stoul(words[i + 1]));
        // A name without an index means index 0: "texcoord" is looked up as "texcoord0" unless the
        // signature has the plain name.
        const auto reg = registers_.find(registers_.contains(name) ? name : name + "0");
        // On failure this leaves the function before the stride is stored, and reading goes on
        // with the next row.
        ASSERT_NE(reg, registers_.end()) << name;
        // The first value is the vertex buffer slot, 0 for vertices and 1 for instances, which
        // must match the slots that DrawMesh binds.
        draw_.elements.push_back(
            {isOfInstances, offset, kFormats[floats], isOfInstances, isOfInstances, reg->second});
        offset += floats * sizeof(float);
    }
    (isOfInstances ? draw_.instanceStride : draw_.vertexStride) = offset;
}

// Applies one row, already split into words, of which there must be at least one. Rows with an
// unknown first word are ignored, unlike unknown states.
void Reader::Row(const Words& words) {
    const std::string& row = words[0];
    const auto floats = [&](std::vector<float>* values) {
        for (size_t i = 1; i < words.size(); i++) {
            values->push_back(std::stof(words[i]));
        }
    };
    // Chooses the shader stage in rows that name one: index 0 for "vertex", and 1 for anything
    // else.
    const bool isOfVertices = words.size() > 1 && words[1] == "vertex";
    if (row == "clear") {
        std::vector<float> values;
        floats(&values);
        scene.clearColor = {values[0], values[1], values[2], values[3]};
        scene.clearDepth = values[4];
        scene.clearStencil = static_cast<uint16_t>(values[5]);
    } else if (row == "tokens") {
        draw_.shaders[isOfVertices ? 0 : 1] = HexWords(words, 2);
    } else if (row == "signature") {
        // Only vertex shader inputs matter here, since those are what a layout feeds.
        if (isOfVertices && words[2] == "input") {
            registers_[words[5]] = static_cast<uint32_t>(std::stoul(words[3]));
        }
    } else if (row == "texels") {
        draw_.texels = HexWords(words, 4);
        // DefineTexture copies this many texels without looking at the size.
        ASSERT_EQ(draw_.texels.size(), kDXSceneTextureSize * kDXSceneTextureSize);
    } else if (row == "sampler") {
        constexpr uint32_t kLinear = 0x15;
        const auto address = static_cast<uint8_t>(Code(words[5]));
        draw_.sampler = {kLinear, address, address, address, 1, 8, 0, {}, 0, 1000};
    } else if (row == "buffer") {
        // A "buffer" row replaces the constants of its stage, whereas "v", "iv" and "i" rows
        // append, so a mesh can span many rows.
        std::vector<uint32_t>& constants = draw_.constants[isOfVertices ? 0 : 1];
        constants.clear();
        for (size_t i = 3; i < words.size(); i++) {
            constants.push_back(NumberWord(words[i]));
        }
    } else if (row == "state") {
        SetState(words);
    } else if (row == "scissor") {
        draw_.scissor = {std::stoi(words[1]), std::stoi(words[2]), std::stoi(words[3]),
                         std::stoi(words[4])};
    } else if (row == "layout" || row == "instancelayout") {
        SetLayout(words, row != "layout");
    } else if (row == "v") {
        floats(&draw_.vertices);
    } else if (row == "iv") {
        floats(&draw_.instances);
    } else if (row == "i") {
        for (size_t i = 1; i < words.size(); i++) {
            draw_.indexes.push_back(static_cast<uint32_t>(std::stoul(words[i])));
        }
    } else if (row == "draw") {
        // Pushes a copy. Two "draw" rows with a "state" row between them draw the same mesh twice,
        // with different state.
        scene.draws.push_back(draw_);
    }
}

// ---- Drawing -----------------------------------------------------------------------------------

template <typename Value>
uint32_t DefineBuffer(const std::vector<Value>& values, MKSSurfaceFlags flags) {
    // In bytes, as the surface is one row of single bytes: 6 floats make a width of 24.
    const size_t size = values.size() * sizeof(Value);
    MKSRenderSurface surface = {.format = SVGA3D_BUFFER,
                                .extent = {static_cast<uint32_t>(size), 1, 1},
                                .usageClass = MKS_SURFACE_GUEST};
    surface.flags = flags;
    surface.usageKind = MKS_USAGE_BUFFER;
    const uint32_t sid = MKSRenderOps_DefineSurface(surface);
    MKSRenderImageMap map;
    // The old contents can be discarded because the copy below fills the whole buffer.
    mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    memcpy(map.data, values.data(), size);
    mksRenderOps.active.UnmapImage(&map);
    return sid;
}

// Makes a square texture of kDXSceneTextureSize from tightly packed texels, and returns its
// surface.
uint32_t DefineTexture(const std::vector<uint32_t>& texels) {
    const uint32_t sid =
        MKSRenderOps_DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                                    .extent = {kDXSceneTextureSize, kDXSceneTextureSize, 1},
                                    .usageClass = MKS_SURFACE_GUEST});
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    for (uint32_t y = 0; y < kDXSceneTextureSize; y++) {
        // Copied by rows because the mapped rowPitch can be larger than the texels of a row.
        memcpy(map.data + size_t{y} * map.rowPitch, &texels[size_t{y} * kDXSceneTextureSize],
               kDXSceneTextureSize * sizeof(uint32_t));
    }
    mksRenderOps.active.UnmapImage(&map);
    return sid;
}

// Creates the objects of one draw, binds them in the caller's state and draws. The state carries
// over from the previous draw, so a slot that isn't set here keeps its earlier binding.
void DrawMesh(uint32_t cid, const DXSceneDraw& draw, SVGADXContextState* state) {
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    for (uint32_t stage = 0; stage < draw.shaders.size(); stage++) {
        const std::vector<uint32_t>& tokens = draw.shaders[stage];
        state->stages[stage].shaderId = ops.DXDefineShader(
            stage,
            {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * sizeof(uint32_t)});
        // Leaves DrawMesh without drawing; DXScene_Draw still goes on to the next draw.
        ASSERT_NE(state->stages[stage].shaderId, MKS_RENDER_NO_ID);
        const std::vector<uint32_t>& constants = draw.constants[stage];
        if (!constants.empty()) {
            state->stages[stage].constantBuffers[0] = {
                DefineBuffer(constants, MKS_SURFACE_CONSTANT_BUFFER), 0,
                static_cast<uint32_t>(constants.size() * sizeof(uint32_t))};
        }
    }
    // Texture and sampler are bound to stage 1 only, so vertex shaders get none.
    if (!draw.texels.empty()) {
        state->stages[1].shaderResourceViewIds[0] = ops.DXDefineShaderResourceView(
            DefineTexture(draw.texels), SVGA3D_R8G8B8A8_UNORM, 3, {0, 0, 1, 1});
        state->stages[1].samplerIds[0] = ops.DXDefineSamplerState(draw.sampler);
    }
    state->vertexBuffers[0] = {DefineBuffer(draw.vertices, MKS_SURFACE_VERTEX_BUFFER),
                               draw.vertexStride, 0};
    // Slot 1 may still hold an earlier draw's instances, but a plain "layout" row leaves no
    // element that refers to it.
    if (!draw.instances.empty()) {
        state->vertexBuffers[1] = {DefineBuffer(draw.instances, MKS_SURFACE_VERTEX_BUFFER),
                                   draw.instanceStride, 0};
    }
    state->indexBuffer = {DefineBuffer(draw.indexes, MKS_SURFACE_INDEX_BUFFER), sizeof(uint32_t), 0,
                          SVGA3D_R32_UINT};
    state->elementLayoutId = ops.DXDefineElementLayout(draw.elements);
    state->depthStencilStateId = ops.DXDefineDepthStencilState(draw.depthStencil);
    state->stencilRef = draw.stencilRef;
    state->rasterizerStateId = ops.DXDefineRasterizerState(draw.rasterizer);
    state->blendStateId = ops.DXDefineBlendState(draw.blend);
    state->blendFactor = draw.blendFactor;

    SVGADXDirtySet all;
    // Everything is marked, as nearly all bindings are new in each draw. A renderer that relies on
    // the marks would otherwise miss changes, and the checking renderer would end the process.
    SVGA3dState_MarkAllChanged(&all);
    const auto numIndexes = static_cast<uint32_t>(draw.indexes.size());
    if (draw.instances.empty()) {
        ops.DXDrawIndexed(cid, *state, all, numIndexes, 0, 0);
    } else {
        ops.DXDrawIndexedInstanced(cid, *state, all, numIndexes, draw.NumInstances(), 0, 0, 0);
    }
}

}  // namespace

// Scales the scissor from the scene's own kDXSceneSize square to the size of the target. An edge
// in the middle of the scene lands at 320 when the width is 640.
SVGADXScissorRect DXSceneDraw::ScissorAt(uint32_t width, uint32_t height) const {
    const auto scale = [](int32_t value, uint32_t size) {
        // Multiplies before dividing to keep precision, and rounds down. The value must not be
        // negative, and its product with the size must fit in 32 bits.
        return static_cast<int32_t>(static_cast<uint32_t>(value) * size / kDXSceneSize);
    };
    return {scale(scissor.left, width), scale(scissor.top, height), scale(scissor.right, width),
            scale(scissor.bottom, height)};
}

// Takes the path without its extension. If the file can't be opened, the test fails and the scene
// comes back without draws.
DXScene DXScene_Read(const std::string& path) {
    Reader reader;
    std::ifstream file(path + ".txt");
    EXPECT_TRUE(file) << path;
    for (std::string line; std::getline(file, line);) {
        std::istringstream stream(line);
        // The empty braces are the end iterator, so this splits the line at any run of white
        // space.
        const Words words{std::istream_iterator<std::string>(stream), {}};
        // Row reads the first word unchecked, so blank lines must stop here.
        if (!words.empty()) {
            reader.Row(words);
        }
    }
    return reader.scene;
}

// Draws the scene at any size and returns its pixels row by row, without padding: pixel (x, y) is
// at y * width + x. Context and targets are new in each call, so nothing drawn before shows
// through.
std::vector<uint32_t> DXScene_Draw(const DXScene& scene, uint32_t width, uint32_t height) {
    const MKSRenderOpsTable& ops = mksRenderOps.active;
    SVGADXContextState state;
    SVGADXDirtySet all;
    SVGA3dState_InitDxBindings(&state);
    SVGA3dState_MarkAllChanged(&all);
    const uint32_t cid = ops.DXDefineContext();
    MKSRenderSurface surface = {.format = kDXSceneTargetFormat,
                                .extent = {width, height, 1},
                                .usageClass = MKS_SURFACE_GUEST};
    const uint32_t target = MKSRenderOps_DefineSurface(surface);
    // The description is reused, which keeps the depth surface the same size as the target.
    surface.format = kDXSceneDepthFormat;
    surface.flags = MKS_SURFACE_DEPTH_STENCIL;
    const uint32_t depth = MKSRenderOps_DefineSurface(surface);
    state.renderTargetViewIds[0] =
        ops.DXDefineRenderTargetView(target, kDXSceneTargetFormat, 3, {0, 0, 1});
    state.depthStencilViewId =
        ops.DXDefineDepthStencilView(depth, kDXSceneDepthFormat, 3, 0, 0, 1, 0);
    state.viewports[0] = {0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1};
    state.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    state.sampleMask = UINT32_MAX;

    constexpr uint16_t kDepthAndStencil = 6;
    ops.DXClearRenderTargetView(cid, state, all, state.renderTargetViewIds[0], scene.clearColor);
    ops.DXClearDepthStencilView(cid, state, all, kDepthAndStencil, scene.clearStencil,
                                state.depthStencilViewId, scene.clearDepth);
    for (const DXSceneDraw& draw : scene.draws) {
        // Must be set before DrawMesh, which passes the state on to the renderer.
        state.scissorRects[0] = draw.ScissorAt(width, height);
        DrawMesh(cid, draw, &state);
    }
    std::vector<uint32_t> pixels(size_t{width} * height);
    // The pitch of width * 4 relies on a target format of four bytes per pixel.
    MKSRenderOps_ReadSurfaceToBuffer({target, 0, 0}, pixels.data(), width * 4);
    return pixels;
}

// Counts pixels, not channels, in which one of the three low bytes differs by more than 1. So 0x80
// against 0x81 passes as rounding, 0x80 against 0x82 counts, and the top byte is ignored.
uint32_t DXScene_CountDifferences(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) {
    EXPECT_EQ(a.size(), b.size());
    uint32_t count = 0;
    // With unequal sizes the test has already failed, and the shorter length keeps the indexes in
    // range.
    for (size_t i = 0; i < std::min(a.size(), b.size()); i++) {
        bool differs = false;
        for (const uint32_t shift : {0, 8, 16}) {
            // Converted to int first, because an unsigned difference below zero would wrap to a
            // huge number.
            differs |= std::abs(static_cast<int>(a[i] >> shift & 0xFF) -
                                static_cast<int>(b[i] >> shift & 0xFF)) > 1;
        }
        count += differs;
    }
    return count;
}

// Reads a PNG, named without its extension, into packed pixels like those of DXScene_Draw. The
// width isn't returned, so the caller has to know it.
std::vector<uint32_t> DXScene_ReadPicture(const std::string& path) {
    ImageInfo image;
    EXPECT_TRUE(ImageUtil_ReadPNGFileAs32(&image, path + ".png", IMAGE_READ_ADD_ALPHA));
    std::vector<uint32_t> pixels(size_t{image.width} * image.height);
    // Rows are copied singly to drop the padding that the stride may include.
    for (uint32_t y = 0; y < image.height; y++) {
        memcpy(&pixels[size_t{y} * image.width], image.data.get() + size_t{y} * image.stride,
               image.width * sizeof(uint32_t));
    }
    return pixels;
}

// Writes packed pixels as a PNG in the test's temporary directory and returns the full path. The
// height follows from the number of pixels, so width must not be zero.
std::string DXScene_WritePicture(const std::string& name, const std::vector<uint32_t>& pixels,
                                 uint32_t width) {
    ImageInfo image;
    image.width = width;
    image.height = static_cast<uint32_t>(pixels.size()) / width;
    image.depth = 24;
    image.bpp = 32;
    image.stride = width * sizeof(uint32_t);
    std::vector<uint32_t> copy = pixels;
    // The image only borrows the vector's memory. It has to be released before the two are
    // destroyed, or the memory would be freed twice.
    image.data.reset(reinterpret_cast<uint8_t*>(copy.data()));
    const std::string path = testing::TempDir() + name + ".png";
    // EXPECT, unlike ASSERT, carries on after a failure, so the release below is still reached.
    EXPECT_TRUE(ImageUtil_WritePNGFile(image, path, {}));
    (void)image.data.release();
    return path;
}
