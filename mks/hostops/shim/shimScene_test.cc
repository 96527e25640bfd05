// Whole scenes of a DX guest, drawn by OpenGL, against pictures that another implementation has
// drawn. The cases are in shimScene_test.cases; their rows:
//
//     clear R G B A DEPTH STENCIL
//     tokens KIND WORDS          and `signature`, which tells the registers of a vertex's parts
//     texture, texels, sampler   for unit 0 of the pixel shader
//     buffer KIND 0 VALUES       a constant buffer; a number without a point is an integer
//     state NAME VALUE...        of the pipeline
//     layout NAME COUNT...       begins a mesh: `v` rows are vertices, `i` rows triangles
//     instancelayout, iv         the same for what each instance has
//     draw
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>
#include <map>
#include <sstream>

#include "lib/image/imageUtil.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

// Plays a text file of rows as a small DX program and compares the result with a stored picture.
// Scene::Draw makes a context with a colour and a depth target, then hands the rows one by one to
// Row, which gathers shaders, buffers, mesh data and state in the Scene's members. A draw row
// turns what has been gathered into buffers and state objects and draws, so the order of rows
// matters: whatever a draw uses must stand above it. The test reads the target back and counts the
// pixels that differ too much.
constexpr uint32_t kSize = 128;
constexpr uint32_t kNone = MKS_RENDER_NO_ID;

using Words = std::vector<std::string>;

// All groups share one table, so a name has one number wherever it is used. Other text is read as
// a decimal number, so \"255\" gives 255, while a misspelt name makes stoul throw.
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
    return found != codes.end() ? found->second : std::stoul(name);
}

// A point, an exponent or \"inf\" makes it a float, whose bits are returned: \"1\" gives 1,
// \"1.0\" gives 0x3F800000. A negative integer wraps, so \"-1\" becomes 0xFFFFFFFF.
uint32_t NumberWord(const std::string& text) {
    return text.find_first_of(".e") == std::string::npos && text.find("inf") == std::string::npos
               ? static_cast<uint32_t>(std::stol(text))
               : std::bit_cast<uint32_t>(std::stof(text));
}

// The values of all vertices lie one after another, in the order of the layout, and can be copied
// into a buffer as they are.
struct Mesh {
    std::vector<std::pair<std::string, uint32_t>> layout;  // names and floats
    std::vector<float> values;
    // In bytes: parts of 3 and 4 floats make 28.
    uint32_t Stride() const {
        uint32_t floats = 0;
        for (const auto& part : layout) {
            floats += part.second;
        }
        return floats * sizeof(float);
    }
    // With a stride of 28, 84 values are 84 * 4 / 28 = 12 vertices. The layout must have at least
    // one float, since the stride is the divisor.
    uint32_t Count() const { return values.size() * sizeof(float) / Stride(); }
};

// Made for one file: state, mesh and registers carry over from row to row, and thus from one draw
// to the next, until other rows replace them.
class Scene {
  public:
    std::vector<uint32_t> Draw(const std::string& path);

  private:
    static uint32_t DefineBuffer(const void* data, size_t size, MKSSurfaceFlags flags);
    void Row(const Words& words);
    void Tokens(const Words& words);
    void Texture(const Words& words);
    void SetState(const Words& words);
    void Begin();
    void Run();
    uint32_t DefineLayout();

    const MKSRenderOpsTable& ops_ = mksRenderOps.active;
    uint32_t cid_ = 0;
    uint32_t target_ = 0;
    SVGADXContextState state_;
    // Begin marks everything as changed and nothing clears it, so each clear and draw applies the
    // whole of state_. That is why rows can alter the state without noting what they touched.
    SVGADXDirtySet all_ = {};

    // From the name of a vertex input to its register, filled by signature rows and read by
    // DefineLayout.
    std::map<std::string, uint32_t> registers_;
    Mesh vertices_, instances_;
    std::vector<uint32_t> indexes_;

    // These three are descriptions, which SetState edits. Run makes state objects of them at each
    // draw, so an edit affects the draws after it and not those before.
    MKSRenderDepthStencilState depthStencil_ = {};
    MKSRenderRasterizerState rasterizer_ = {};
    MKSRenderBlendState blend_ = {};
};

// A buffer is a surface whose width is its size in bytes. The data is copied before this returns,
// so the caller's memory needn't outlive the call.
uint32_t Scene::DefineBuffer(const void* data, size_t size, MKSSurfaceFlags flags) {
    MKSRenderSurface surface = {.format = SVGA3D_BUFFER,
                                .extent = {static_cast<uint32_t>(size), 1, 1},
                                .usageClass = MKS_SURFACE_GUEST};
    surface.flags = flags;
    surface.usageKind = MKS_USAGE_BUFFER;
    const uint32_t sid = MKSRenderOps_DefineSurface(surface);
    MKSRenderImageMap map;
    mksRenderOps.active.MapImage({sid, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    std::memcpy(map.data, data, size);
    mksRenderOps.active.UnmapImage(&map);
    return sid;
}

// Must run before the first row, as rows use the context and the views made here. It also sets
// defaults, so that a scene's file names just what differs from them.
void Scene::Begin() {
    SVGA3dState_InitDxBindings(&state_);
    SVGA3dState_MarkAllChanged(&all_);
    cid_ = ops_.DXDefineContext();
    MKSRenderSurface surface = {.format = SVGA3D_B8G8R8A8_UNORM,
                                .extent = {kSize, kSize, 1},
                                .usageClass = MKS_SURFACE_GUEST};
    target_ = MKSRenderOps_DefineSurface(surface);
    // The description is reused for the depth surface, which thereby has the same size as the
    // colour target.
    surface.format = SVGA3D_D24_UNORM_S8_UINT;
    surface.flags = MKS_SURFACE_DEPTH_STENCIL;
    const uint32_t depth = MKSRenderOps_DefineSurface(surface);
    state_.renderTargetViewIds[0] =
        ops_.DXDefineRenderTargetView(target_, SVGA3D_B8G8R8A8_UNORM, 3, {0, 0, 1});
    state_.depthStencilViewId =
        ops_.DXDefineDepthStencilView(depth, SVGA3D_D24_UNORM_S8_UINT, 3, 0, 0, 1, 0);
    state_.viewports[0] = {0, 0, kSize, kSize, 0, 1};
    state_.scissorRects[0] = {0, 0, kSize, kSize};
    state_.topology = SVGA3D_PRIMITIVE_TRIANGLELIST;
    state_.sampleMask = UINT32_MAX;

    // Depth and stencil tests are off until a state row enables them, as their enable fields
    // remain 0. The values here take effect from then on.
    depthStencil_.depthWriteMask = 1;
    depthStencil_.depthFunc = Code("less");
    depthStencil_.frontEnable = depthStencil_.backEnable = 1;
    depthStencil_.stencilReadMask = depthStencil_.stencilWriteMask = 0xFF;
    for (uint8_t* op : {&depthStencil_.frontStencilFailOp, &depthStencil_.frontStencilDepthFailOp,
                        &depthStencil_.frontStencilPassOp, &depthStencil_.backStencilFailOp,
                        &depthStencil_.backStencilDepthFailOp, &depthStencil_.backStencilPassOp}) {
        *op = Code("keep");
    }
    depthStencil_.frontStencilFunc = depthStencil_.backStencilFunc = Code("always");
    rasterizer_.fillMode = 3;
    rasterizer_.cullMode = Code("none");
    rasterizer_.depthClipEnable = 1;
    rasterizer_.lineWidth = 1;
    // In the terms of Code: blending off, source one, destination zero, add, for colour and alpha
    // alike, and all channels written. This goes for every target, while state rows change target
    // 0 alone.
    blend_.targets.fill({0, 2, 1, 1, 2, 1, 1, 0xF, 0, 0});
}

// The words from the third on are the shader's tokens in hexadecimal. Any kind but \"vertex\"
// counts as the pixel shader, and the type is also the index of its stage.
void Scene::Tokens(const Words& words) {
    std::vector<uint32_t> tokens;
    for (size_t i = 2; i < words.size(); i++) {
        tokens.push_back(std::stoul(words[i], nullptr, 16));
    }
    const uint32_t type = words[1] == "vertex" ? 0 : 1;
    state_.stages[type].shaderId = ops_.DXDefineShader(
        type, {reinterpret_cast<const uint8_t*>(tokens.data()), tokens.size() * sizeof(uint32_t)});
    // Leaves this method but not the scene: the failure is recorded, and the following rows still
    // run.
    ASSERT_NE(state_.stages[type].shaderId, kNone);
}

// The texels begin at the fifth word, and exactly 16 are needed for 4 x 4. With another number the
// test fails here and the texture bound before stays.
void Scene::Texture(const Words& words) {
    std::vector<uint32_t> texels;
    for (size_t i = 4; i < words.size(); i++) {
        texels.push_back(std::stoul(words[i], nullptr, 16));
    }
    constexpr uint32_t kTextureSize = 4;
    ASSERT_EQ(texels.size(), kTextureSize * kTextureSize);
    const uint32_t texture = MKSRenderOps_DefineSurface({.format = SVGA3D_R8G8B8A8_UNORM,
                                                         .extent = {kTextureSize, kTextureSize, 1},
                                                         .usageClass = MKS_SURFACE_GUEST});
    MKSRenderImageMap map;
    ops_.MapImage({texture, 0, 0}, MKS_MAP_WRITE | MKS_MAP_DISCARD, &map);
    // Row by row, because the mapped surface may have a longer pitch than the 16 bytes that four
    // texels take.
    for (uint32_t y = 0; y < kTextureSize; y++) {
        std::memcpy(map.data + size_t{y} * map.rowPitch, &texels[y * kTextureSize],
                    kTextureSize * sizeof(uint32_t));
    }
    ops_.UnmapImage(&map);
    state_.stages[1].shaderResourceViewIds[0] =
        ops_.DXDefineShaderResourceView(texture, SVGA3D_R8G8B8A8_UNORM, 3, {0, 0, 1, 1});
}

void Scene::SetState(const Words& words) {
    const std::string& name = words[1];
    // States that fit a byte are written through this table, with names and numbers both read by
    // Code: \"state cull back\" stores 3, \"state depth 1\" stores 1. The pointers are into this
    // Scene, so the table is built anew in each call.
    const std::map<std::string, uint8_t*> bytes = {
        {"depth", &depthStencil_.depthEnable},
        {"depthwrite", &depthStencil_.depthWriteMask},
        {"depthfunc", &depthStencil_.depthFunc},
        {"stencil", &depthStencil_.stencilEnable},
        {"stencilfunc", &depthStencil_.frontStencilFunc},
        {"stencilpass", &depthStencil_.frontStencilPassOp},
        {"stencilzfail", &depthStencil_.frontStencilDepthFailOp},
        {"backstencilfunc", &depthStencil_.backStencilFunc},
        {"backstencilpass", &depthStencil_.backStencilPassOp},
        {"backstencilzfail", &depthStencil_.backStencilDepthFailOp},
        {"cull", &rasterizer_.cullMode},
        {"scissor", &rasterizer_.scissorEnable},
        {"writemask0", &blend_.targets[0].renderTargetWriteMask}};
    if (const auto found = bytes.find(name); found != bytes.end()) {
        *found->second = Code(words[2]);
    } else if (name == "stencilref") {
        state_.stencilRef = Code(words[2]);
    } else if (name == "depthbias") {
        rasterizer_.depthBias = std::stoi(words[2]);
    } else if (name == "slopescaleddepthbias") {
        rasterizer_.slopeScaledDepthBias = std::stof(words[2]);
    } else if (name == "blendfactor") {
        for (size_t i = 0; i < 4; i++) {
            state_.blendFactor[i] = std::stof(words[2 + i]);
        }
    } else if (name == "blend0") {
        const auto code = [&](size_t i) { return static_cast<uint8_t>(Code(words[i])); };
        // Carried over, so that a blend0 row doesn't undo an earlier writemask0.
        const uint8_t mask = blend_.targets[0].renderTargetWriteMask;
        blend_.targets[0] = {1, code(2), code(3), code(4), code(5), code(6), code(7), mask, 0, 0};
    } else {
        // A state that isn't known fails the test, so a typing error in a scene can't pass
        // unnoticed. The rows after it still run.
        ADD_FAILURE() << name;
    }
}

// Describes both meshes in one layout. Offsets begin at 0 in each: parts of 3 and 4 floats lie at
// 0 and 12. The number of floats picks the format, so it has to be from 1 to 4.
uint32_t Scene::DefineLayout() {
    static constexpr SVGA3dFormat formats[] = {SVGA3D_FORMAT_INVALID, SVGA3D_R32_FLOAT,
                                               SVGA3D_R32G32_FLOAT, SVGA3D_R32G32B32_FLOAT,
                                               SVGA3D_R32G32B32A32_FLOAT};
    std::vector<MKSRenderInputElement> elements;
    for (const Mesh* mesh : {&vertices_, &instances_}) {
        // Used as a number below, where it is first of all the buffer slot: 0 for vertices, 1 for
        // instances, as bound in Run.
        const bool isInstance = mesh == &instances_;
        uint32_t offset = 0;
        for (const auto& [name, floats] : mesh->layout) {
            // A layout may leave out the index 0: a name without a register of its own is looked
            // up again with \"0\" appended. The signature row for it must come before the draw.
            const auto reg = registers_.find(registers_.contains(name) ? name : name + "0");
            EXPECT_NE(reg, registers_.end()) << name;
            elements.push_back(
                {isInstance, offset, formats[floats], isInstance, isInstance, reg->second});
            offset += floats * sizeof(float);
        }
    }
    return ops_.DXDefineElementLayout(elements);
}

// Makes new buffers and state objects for each draw, from the members as they are now. The mesh is
// kept, so another draw row can show it again under a different state.
void Scene::Run() {
    const auto bind = [&](uint32_t slot, const Mesh& mesh) {
        // An empty mesh leaves its slot as it was. After a layout row has emptied the instances,
        // DefineLayout has no elements for slot 1 either.
        if (!mesh.values.empty()) {
            state_.vertexBuffers[slot] = {
                DefineBuffer(mesh.values.data(), mesh.values.size() * sizeof(float),
                             MKS_SURFACE_VERTEX_BUFFER),
                mesh.Stride(), 0};
        }
    };
    bind(0, vertices_);
    bind(1, instances_);
    state_.indexBuffer = {
        DefineBuffer(indexes_.data(), indexes_.size() * sizeof(uint32_t), MKS_SURFACE_INDEX_BUFFER),
        sizeof(uint32_t), 0, SVGA3D_R32_UINT};
    state_.elementLayoutId = DefineLayout();
    state_.depthStencilStateId = ops_.DXDefineDepthStencilState(depthStencil_);
    state_.rasterizerStateId = ops_.DXDefineRasterizerState(rasterizer_);
    state_.blendStateId = ops_.DXDefineBlendState(blend_);
    // Instance rows decide which call is used. The number of instances comes from their values and
    // stride, not from the file.
    if (instances_.values.empty()) {
        ops_.DXDrawIndexed(cid_, state_, all_, indexes_.size(), 0, 0);
    } else {
        ops_.DXDrawIndexedInstanced(cid_, state_, all_, indexes_.size(), instances_.Count(), 0, 0,
                                    0);
    }
}

// Rows of a kind not listed here are passed over. That includes \"texture\", as the size and
// format are fixed in Texture.
void Scene::Row(const Words& words) {
    const std::string& row = words[0];
    const auto floats = [&](size_t first, std::vector<float>* values) {
        for (size_t i = first; i < words.size(); i++) {
            values->push_back(std::stof(words[i]));
        }
    };
    // Starts the mesh afresh, with its old values gone, and reads pairs of a name and a number of
    // floats.
    const auto layout = [&](Mesh* mesh) {
        *mesh = {};
        for (size_t i = 1; i < words.size(); i += 2) {
            mesh->layout.emplace_back(words[i], std::stoul(words[i + 1]));
        }
    };
    if (row == "clear") {
        // Six numbers are needed: four for the colour, then depth at index 4 and stencil at index
        // 5.
        std::vector<float> values;
        floats(1, &values);
        ops_.DXClearRenderTargetView(cid_, state_, all_, state_.renderTargetViewIds[0],
                                     {values[0], values[1], values[2], values[3]});
        ops_.DXClearDepthStencilView(cid_, state_, all_, 6, static_cast<uint16_t>(values[5]),
                                     state_.depthStencilViewId, values[4]);
    } else if (row == "tokens") {
        Tokens(words);
    } else if (row == "signature") {
        // Just the inputs of the vertex shader matter, since they are what a layout has to be
        // matched with.
        if (words[1] == "vertex" && words[2] == "input") {
            registers_[words[5]] = std::stoul(words[3]);
        }
    } else if (row == "texels") {
        Texture(words);
    } else if (row == "sampler") {
        // One address mode serves all three axes.
        const uint8_t address = Code(words[5]);
        state_.stages[1].samplerIds[0] = ops_.DXDefineSamplerState(
            {0x15 /* linear */, address, address, address, 1, 8, 0, {}, 0, 1000});
    } else if (row == "buffer") {
        std::vector<uint32_t> values;
        // The values begin at the fourth word. The number before them isn't read, and the buffer
        // goes to slot 0 of its stage.
        for (size_t i = 3; i < words.size(); i++) {
            values.push_back(NumberWord(words[i]));
        }
        const uint32_t size = values.size() * sizeof(uint32_t);
        state_.stages[words[1] == "vertex" ? 0 : 1].constantBuffers[0] = {
            DefineBuffer(values.data(), size, MKS_SURFACE_CONSTANT_BUFFER), 0, size};
    } else if (row == "state") {
        SetState(words);
    } else if (row == "scissor") {
        state_.scissorRects[0] = {std::stoi(words[1]), std::stoi(words[2]), std::stoi(words[3]),
                                  std::stoi(words[4])};
    } else if (row == "layout") {
        // A new mesh drops the instances and indexes of the last one, so an instancelayout row has
        // to come after the layout row, and a mesh without one is drawn plainly.
        layout(&vertices_);
        instances_ = {};
        indexes_.clear();
    } else if (row == "instancelayout") {
        layout(&instances_);
    } else if (row == "v") {
        floats(1, &vertices_.values);
    } else if (row == "iv") {
        floats(1, &instances_.values);
    } else if (row == "i") {
        // A row may hold any number of indexes; they are simply appended.
        for (size_t i = 1; i < words.size(); i++) {
            indexes_.push_back(std::stoul(words[i]));
        }
    } else if (row == "draw") {
        Run();
    }
}

// A missing file is recorded as a failure and then reads as one without rows. Lines are split at
// white space, and blank ones are skipped.
std::vector<uint32_t> Scene::Draw(const std::string& path) {
    Begin();
    std::ifstream file(path);
    EXPECT_TRUE(file) << path;
    for (std::string line; std::getline(file, line);) {
        std::istringstream stream(line);
        const Words words{std::istream_iterator<std::string>(stream), {}};
        if (!words.empty()) {
            Row(words);
        }
    }
    std::vector<uint32_t> pixels(kSize * kSize);
    // The rows are packed without gaps: 128 pixels of 4 bytes, or 512 bytes each.
    MKSRenderOps_ReadSurfaceToBuffer({target_, 0, 0}, pixels.data(), kSize * 4);
    return pixels;
}

class ShimSceneTest : public testing::TestWithParam<const char*> {};

TEST_P(ShimSceneTest, LooksLikeItsPicture) {
    // Must be there before the Scene is made and outlast it, as the Scene draws through the
    // renderer that this starts.
    GLTest gl({});
    if (!gl.Starts()) {
        GTEST_SKIP() << "there is no OpenGL here";
    }
    const std::string path =
        std::string(QEV_SOURCE_DIR) + "/mks/hostops/shim/shimScene_test.cases/" + GetParam();
    std::vector<uint32_t> pixels = Scene().Draw(path + ".txt");
    ImageInfo expected;
    ASSERT_TRUE(ImageUtil_ReadPNGFileAs32(&expected, path + ".png", IMAGE_READ_ADD_ALPHA));

    // Edges of triangles may fall differently, and the rest may be off by one step.
    constexpr int kEdgePixels = 100;
    int differences = 0;
    for (uint32_t i = 0; i < pixels.size(); i++) {
        // Finds the pixel by the picture's own stride, which may be longer than a row: i = 300 is
        // row 2, column 44, and so lies at 2 * stride + 176.
        const uint8_t* want = expected.data.get() + i / kSize * expected.stride + i % kSize * 4;
        // Blue, green and red, from the lowest byte up: 0xFF204060 gives 0x60, 0x40 and 0x20.
        // Alpha isn't compared.
        for (int channel = 0; channel < 3; channel++) {
            const int have = pixels[i] >> 8 * channel & 0xFF;
            if (std::abs(have - want[channel]) > 1) {
                // Counts pixels, not channels: the first channel that is off by more than one step
                // ends the look at this pixel.
                differences++;
                break;
            }
        }
    }
    // Allows 100 of the 16384 pixels. It doesn't end the test on failure, so that the drawn
    // picture can still be written out below.
    EXPECT_LE(differences, kEdgePixels);
    if (differences > kEdgePixels) {
        ImageInfo drawn;
        drawn.width = drawn.height = kSize;
        drawn.depth = 24;
        drawn.bpp = 32;
        drawn.stride = kSize * 4;
        // Lends the memory of the vector to the image. It has to be released again before `drawn`
        // goes, or it would be freed twice. Hence the write is checked with EXPECT, as ASSERT
        // would return before the release.
        drawn.data.reset(reinterpret_cast<uint8_t*>(pixels.data()));
        const std::string left = testing::TempDir() + GetParam() + ".png";
        EXPECT_TRUE(ImageUtil_WritePNGFile(drawn, left, {}));
        (void)drawn.data.release();
        std::cout << "drawn: " << left << "\n";
    }
}

// The names are those of the files in the folder of cases, where each needs a .txt with the rows
// and a .png with the expected picture.
INSTANTIATE_TEST_SUITE_P(Scenes, ShimSceneTest,
                         testing::Values("scene-dx10", "scene-dx10-instances"));

}  // namespace
