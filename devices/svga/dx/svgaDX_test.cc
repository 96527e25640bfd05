// DX contexts and their objects, with a renderer that ends the process when it is told nonsense.
#include "devices/svga/dx/svgaDX.h"

#include <gmock/gmock.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/testing/svga3dGuest.h"
#include "devices/svga/testing/svgaDXDriver.h"

namespace {

using svga3dDriver::DXContext;
using svga3dDriver::kNone;
using svga3dDriver::Mob;
using svga3dDriver::Surface;
using svgaGuest::Words;

// Flush(kCid) runs a buffer in this context, while a plain Flush() runs it without one. The id
// behind it stays undefined in these tests, which ChecksBindings makes use of.
constexpr uint32_t kCid = 7;
constexpr uint32_t kRGBA = SVGA3D_R8G8B8A8_UNORM;
// Commands are made of 32-bit words, so floats are put in by their bits.
constexpr uint32_t kFloat = std::bit_cast<uint32_t>(1.0F);

// By the number of the command.
class SVGADX : public svga3dDriver::DXDriver<svga3dGuest::Guest> {
  protected:
    // The adapter needs power before its driver can start. The scene supplies the shaders, states
    // and input elements that PrepareDraw binds.
    void SetUp() override {
        PowerOn3D("memsize = 64\n");
        StartDriver();
        scene_ = DXScene_Read(QEV_SOURCE_DIR "/mks/renderers/shim/shimScene_test.cases/scene-dx10");
    }

    // Whether the adapter takes a command of the context.
    bool Takes(uint32_t id, const Words& words) {
        // The command ends its buffer and the status is read at once, so a refusal belongs to this
        // command, provided that nothing put earlier is still waiting to be flushed.
        Put(id, words);
        return Flush(kCid) == SVGA_CB_COMPLETED;
    }

    // With the context's next command, a draw is possible.
    DXContext PrepareDraw() {
        // Bind only puts commands; the flush here makes sure that they are accepted before a test
        // goes on. The returned context keeps the ids of what was made for it, such as its target
        // surface.
        DXContext context = Begin(kCid, scene_, 64, 64);
        Bind(&context, scene_.draws[0]);
        EXPECT_EQ(Flush(kCid), SVGA_CB_COMPLETED) << ErrorOffset();
        return context;
    }
    bool TakesDraw() {
        // The status alone would not show that the renderer was reached. Its count of checked
        // draws must go up by exactly one as well.
        const uint32_t before = numCheckedDraws;
        return Takes(SVGA_CMD_DX_DRAW_INDEXED, {6, 0, 0}) && numCheckedDraws == before + 1;
    }

    DXScene scene_;
};

// ---- What may be defined and bound -------------------------------------------------------------

constexpr uint64_t kDrawn = SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE;

// Each surface is built so that a case can sit just inside or just outside one of its limits, and
// a refused case has a valid neighbour that differs in little.
TEST_F(SVGADX, ChecksViewsAgainstTheirSurfaces) {
    DefineDXContext(kCid);
    const uint32_t cube =
        DefineSurface({.format = kRGBA,
                       .extent = {8, 8, 1},
                       .numMipLevels = 4,
                       .arraySize = 6,
                       .flags = kDrawn | SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY})
            .sid;
    const uint32_t volume = DefineSurface({.format = kRGBA,
                                           .extent = {8, 8, 8},
                                           .numMipLevels = 4,
                                           .flags = kDrawn | SVGA3D_SURFACE_VOLUME})
                                .sid;
    const uint32_t array = DefineSurface({.format = kRGBA,
                                          .extent = {8, 8, 1},
                                          .arraySize = 4,
                                          .flags = kDrawn | SVGA3D_SURFACE_ARRAY})
                               .sid;
    // 1024 bytes make 256 elements of R32_UINT, so a view from element 200 can show 56 of them and
    // no more.
    const uint32_t buffer = DefineSurface({.format = SVGA3D_BUFFER,
                                           .extent = {1024, 1, 1},
                                           .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE})
                                .sid;
    // It lacks the flag for render targets, so the case "as a colour" has no way to pass.
    const uint32_t depth = DefineSurface({.format = SVGA3D_D24_UNORM_S8_UINT,
                                          .extent = {8, 8, 1},
                                          .flags = SVGA3D_SURFACE_BIND_DEPTH_STENCIL})
                               .sid;
    // The cases are judged against these surfaces, so a failure here would make every refusal
    // below meaningless.
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();

    // Added to face 3 this gives 1 in 32 bits, and to level 2 it gives 0. A check that compares
    // the sum with the size would let both through.
    constexpr uint32_t kWraps = 0xFFFFFFFE;
    constexpr uint32_t kDepth = SVGA3D_D24_UNORM_S8_UINT;
    // Words are the surface, format and dimension, then the view's own words. Target views have
    // level, first face and number of faces there; shader views have first level, first face,
    // levels and faces; buffers have first element and count.
    const struct {
        const char* name;
        uint32_t command;
        Words words;  // behind the id
        bool isValid;
    } kCases[] = {
        {"a cube's face",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {cube, kRGBA, SVGADX_TEXTURE2D, 3, 5, 1},
         true},
        {"a cube as a cube",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {cube, kRGBA, SVGADX_TEXTURECUBE, 0, 0, 6},
         false},
        {"a seventh face",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {cube, kRGBA, SVGADX_TEXTURE2D, 0, 6, 1},
         false},
        {"faces that wrap",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {cube, kRGBA, SVGADX_TEXTURE2D, 0, 3, kWraps},
         false},
        {"no face", SVGA_CMD_DX_DEFINE_RTVIEW, {cube, kRGBA, SVGADX_TEXTURE2D, 0, 0, 0}, false},
        {"a fifth level",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {cube, kRGBA, SVGADX_TEXTURE2D, 4, 0, 1},
         false},
        {"a cube's faces",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {cube, kRGBA, SVGADX_TEXTURECUBE, 0, 0, 4, 6},
         true},
        {"two cubes of one",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {cube, kRGBA, SVGADX_TEXTURECUBE, 0, 0, 4, 12},
         false},
        {"the next cube",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {cube, kRGBA, SVGADX_TEXTURECUBE, 0, 6, 4, 6},
         false},
        {"half a cube",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {cube, kRGBA, SVGADX_TEXTURECUBE, 0, 0, 4, 3},
         false},
        {"a slice of a small level", SVGA_CMD_DX_DEFINE_RTVIEW, {volume, kRGBA, 4, 3, 0, 1}, true},
        {"a second one", SVGA_CMD_DX_DEFINE_RTVIEW, {volume, kRGBA, 4, 3, 1, 1}, false},
        {"levels that wrap", SVGA_CMD_DX_DEFINE_SRVIEW, {volume, kRGBA, 4, 2, 0, kWraps, 1}, false},
        {"some of an array",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {array, kRGBA, SVGADX_TEXTURE2D, 0, 1, 1, 3},
         true},
        {"too much of it",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {array, kRGBA, SVGADX_TEXTURE2D, 0, 2, 1, 3},
         false},
        {"another format",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {array, SVGA3D_R16_UINT, 3, 0, 0, 1, 1},
         false},
        {"no format",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {array, 5000, SVGADX_TEXTURE2D, 0, 0, 1, 1},
         false},
        {"all elements",
         SVGA_CMD_DX_DEFINE_SRVIEW,
         {buffer, SVGA3D_R32_UINT, 1, 200, 56, 0, 0},
         true},
        {"one more", SVGA_CMD_DX_DEFINE_SRVIEW, {buffer, SVGA3D_R32_UINT, 1, 200, 57, 0, 0}, false},
        {"a depth buffer",
         SVGA_CMD_DX_DEFINE_DSVIEW,
         {depth, kDepth, SVGADX_TEXTURE2D, 0, 0, 1, 0},
         true},
        {"as a volume",
         SVGA_CMD_DX_DEFINE_DSVIEW,
         {depth, kDepth, SVGADX_TEXTURE3D, 0, 0, 1, 0},
         false},
        {"as a colour",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {depth, kRGBA, SVGADX_TEXTURE2D, 0, 0, 1},
         false},
        {"no surface", SVGA_CMD_DX_DEFINE_RTVIEW, {900, kRGBA, SVGADX_TEXTURE2D, 0, 0, 1}, false},
        {"none at all",
         SVGA_CMD_DX_DEFINE_RTVIEW,
         {kNone, kRGBA, SVGADX_TEXTURE2D, 0, 0, 1},
         false},
    };
    // Ids are used up by refused cases, too, so no case can fail because an earlier one took its
    // id. They run from 0 to 23, which is below 64, where the table ends.
    uint32_t id = 0;
    for (const auto& c : kCases) {
        Words words = {id++};
        words.insert(words.end(), c.words.begin(), c.words.end());
        EXPECT_EQ(Takes(c.command, words), c.isValid) << c.name;
    }
    // Id 0 belongs to the first case, a valid render-target view that still exists. The words are
    // the same, so only the taken id can be the reason.
    EXPECT_FALSE(Takes(SVGA_CMD_DX_DEFINE_RTVIEW, {0, cube, kRGBA, SVGADX_TEXTURE2D, 0, 0, 1}))
        << "again";
    EXPECT_FALSE(Takes(SVGA_CMD_DX_DEFINE_RTVIEW, {64, cube, kRGBA, SVGADX_TEXTURE2D, 0, 0, 1}))
        << "no place";
    // The first destroy frees the entry, and the second finds nothing there.
    EXPECT_TRUE(Takes(SVGA_CMD_DX_DESTROY_RTVIEW, {0}));
    EXPECT_FALSE(Takes(SVGA_CMD_DX_DESTROY_RTVIEW, {0}));
}

// States are checked from their words alone, so no surface is needed, only a context whose tables
// can take the entries.
TEST_F(SVGADX, ChecksStates) {
    DefineDXContext(kCid);
    constexpr uint32_t kElement = 6;  // words
    // Builds 26 words: an id, one word for the whole state, then three words for each of 8
    // targets. The argument named third goes to index 3, so a case can give one target other
    // values than the rest.
    const auto blend = [](uint32_t words, uint32_t first, uint32_t third) {
        Words result = {0, words};
        for (uint32_t i = 0; i < 8; i++) {
            result.insert(result.end(), {i == 3 ? third : first, 0x0F010102, 0});
        }
        return result;
    };
    // Fills a command of 1052 bytes, or 263 words. The 64 entries of four words start at word 2,
    // so they end before word 258, which takes the stride. Entry 0 gets first and all others get
    // second, which lets two arguments describe any order of buffers that the cases need.
    const auto streams = [](uint32_t count, uint32_t first, uint32_t second, uint32_t stride) {
        Words result(1052 / 4);
        result[1] = count;
        for (uint32_t i = 0; i < 64; i++) {
            result[2 + i * 4] = i == 0 ? first : second;
            result[2 + i * 4 + 2] = 0xF;
        }
        result[2 + 64 * 4] = stride;
        return result;
    };
    // One element more than the 32 that are accepted. The last word of each wraps at 32, so the
    // 33rd element is refused for the number of elements and not for a value out of range.
    Words layout = {0};
    for (uint32_t i = 0; i < 33; i++) {
        layout.insert(layout.end(), {0, 0, SVGA3D_R32_FLOAT, 0, 0, i % 32});
    }
    // Cuts the list to an id and count elements of six words: 32 of them make 193 words, 33 make
    // 199.
    const auto elements = [&](uint32_t count) {
        return Words(layout.begin(), layout.begin() + 1 + count * kElement);
    };
    // Limits come in pairs, the last value that is accepted and the first that isn't: 32 and 33
    // elements, or shaders of 0x80000 and 0x80001 bytes.
    const struct {
        const char* name;
        uint32_t command;
        Words words;
        bool isValid;
    } kCases[] = {
        {"no element", SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, elements(0), true},
        {"all elements", SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, elements(32), true},
        {"one more", SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, elements(33), false},
        {"a blend state", SVGA_CMD_DX_DEFINE_BLEND_STATE, blend(0, 0x01010200, 0x01010200), true},
        {"a target that blends", SVGA_CMD_DX_DEFINE_BLEND_STATE, blend(0, 0x01010200, 0x01050201),
         true},
        {"no source factor", SVGA_CMD_DX_DEFINE_BLEND_STATE, blend(0, 0x01010000, 0x01010200),
         false},
        {"two flags of one", SVGA_CMD_DX_DEFINE_BLEND_STATE, blend(2, 0x01010200, 0x01010200),
         false},
        {"no depth function",
         SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE,
         {0, 0x0101, 0, 0x08010101, 0x08010101},
         false},
        {"depth and stencil",
         SVGA_CMD_DX_DEFINE_DEPTH_STENCIL_STATE,
         {0, 0x020101, 0, 0x08010101, 0x08010101},
         true},
        {"a rasterizer",
         SVGA_CMD_DX_DEFINE_RASTERIZER_STATE,
         {0, 0x0103, 0, 0, 0, 0x020001, kFloat, 0},
         true},
        {"a factor unused",
         SVGA_CMD_DX_DEFINE_RASTERIZER_STATE,
         {1, 0x0103, 0, 0, 0, 0, kFloat, 0x100},
         false},
        {"a large shader", SVGA_CMD_DX_DEFINE_SHADER, {0, SVGA3D_SHADERTYPE_VS, 0x80000}, true},
        {"a larger one", SVGA_CMD_DX_DEFINE_SHADER, {1, SVGA3D_SHADERTYPE_VS, 0x80001}, false},
        {"an empty one", SVGA_CMD_DX_DEFINE_SHADER, {1, SVGA3D_SHADERTYPE_VS, 0}, false},
        {"a hull shader", SVGA_CMD_DX_DEFINE_SHADER, {1, SVGA3D_SHADERTYPE_HS, 16}, false},
        {"streams in disorder", SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, streams(2, 1, 0, 16), false},
        {"without a stride", SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, streams(2, 0, 0, 0), false},
        {"too many", SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, streams(65, 0, 0, 16), false},
        {"with another buffer", SVGA_CMD_DX_DEFINE_STREAM_OUTPUT, streams(64, 0, 2, 0), true},
    };
    // The first word of every case is replaced with a new id. Whatever the table has there doesn't
    // matter, and no case meets an object that an earlier one has defined.
    uint32_t id = 0;
    for (const auto& c : kCases) {
        Words words = c.words;
        words[0] = id++;
        EXPECT_EQ(Takes(c.command, words), c.isValid) << c.name;
    }
}

TEST_F(SVGADX, ChecksBindings) {
    DefineDXContext(kCid);
    // 272 is 256 + 16: a range of 16 bytes at offset 256 ends exactly with the buffer, and one of
    // 32 bytes reaches past it.
    const uint32_t constants = DefineSurface({.format = SVGA3D_BUFFER,
                                              .extent = {272, 1, 1},
                                              .flags = SVGA3D_SURFACE_BIND_CONSTANT_BUFFER})
                                   .sid;
    // Bound as constants, this one is refused for its missing bind flag, as offset and size would
    // be fine.
    const uint32_t indexes = DefineSurface({.format = SVGA3D_BUFFER,
                                            .extent = {64, 1, 1},
                                            .flags = SVGA3D_SURFACE_BIND_INDEX_BUFFER})
                                 .sid;
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    const uint32_t minus = static_cast<uint32_t>(-5);
    // Constant buffers are set by slot, stage, surface, offset and size. In the case that wraps,
    // 0xFFFFFF00 + 0x100 is 0 in 32 bits and both numbers are well aligned, so only the check of
    // the range can refuse it. Shader resources may start at slot 128 if none follows, but two
    // from slot 127 are one too many.
    const struct {
        const char* name;
        uint32_t command;
        Words words;
        bool isValid;
    } kCases[] = {
        {"the end", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 1, constants, 256, 16}, true},
        {"beyond the end", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 1, constants, 256, 32}, false},
        {"not aligned", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 1, constants, 128, 16}, false},
        {"half a vector", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 1, constants, 0, 8}, false},
        {"an end that wraps",
         SVGA_CMD_DX_SET_CONSTANT_BUFFER,
         {0, 1, constants, 0xFFFFFF00, 0x100},
         false},
        {"indexes", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 1, indexes, 0, 16}, false},
        {"a slot too many", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {16, 1, constants, 0, 16}, false},
        {"a hull stage", SVGA_CMD_DX_SET_CONSTANT_BUFFER, {0, 4, constants, 0, 16}, false},
        {"no views", SVGA_CMD_DX_SET_SHADER_RESOURCES, {128, 1}, true},
        {"a view too many", SVGA_CMD_DX_SET_SHADER_RESOURCES, {127, 1, kNone, kNone}, false},
        {"an undefined view", SVGA_CMD_DX_SET_SHADER_RESOURCES, {0, 1, 3}, false},
        {"no samplers", SVGA_CMD_DX_SET_SAMPLERS, {0, 1}, false},
        {"an index buffer", SVGA_CMD_DX_SET_INDEX_BUFFER, {indexes, SVGA3D_R16_UINT, 0}, true},
        {"indexes of floats", SVGA_CMD_DX_SET_INDEX_BUFFER, {indexes, SVGA3D_R32_FLOAT, 0}, false},
        {"an offset into nothing", SVGA_CMD_DX_SET_INDEX_BUFFER, {kNone, 0, 4}, false},
        {"the last topology", SVGA_CMD_DX_SET_TOPOLOGY, {10}, true},
        {"patches", SVGA_CMD_DX_SET_TOPOLOGY, {11}, false},
        {"an empty rectangle", SVGA_CMD_DX_SET_SCISSOR_RECTS, {0, 5, 5, 5, 5}, true},
        {"a negative one", SVGA_CMD_DX_SET_SCISSOR_RECTS, {0, 0, 0, minus, 5}, false},
        {"a short command", SVGA_CMD_DX_SET_TOPOLOGY, {}, false},
        {"a long one", SVGA_CMD_DX_SET_TOPOLOGY, {1, 1}, false},
    };
    // There are no ids to keep apart here. Each case has a buffer of its own, so a refused one
    // doesn't stop the next.
    for (const auto& c : kCases) {
        EXPECT_EQ(Takes(c.command, c.words), c.isValid) << c.name;
    }
    // Two different errors: without a context the buffer runs and its command fails, whereas a
    // buffer for a context that doesn't exist is turned down by its header.
    Put(SVGA_CMD_DX_SET_TOPOLOGY, {1});
    EXPECT_EQ(Flush(), SVGA_CB_COMMAND_ERROR) << "without a context";
    Put(SVGA_CMD_DX_SET_TOPOLOGY, {1});
    EXPECT_EQ(Flush(kCid + 1), SVGA_CB_HEADER_ERROR) << "without that context";
}

// ---- Contexts in guest memory ------------------------------------------------------------------

// Some fields of a context's image, in bytes.
constexpr uint64_t kBlendFactor = 412;
// These offsets must agree with the layout of the context in guest memory. The test both reads and
// writes through them, so a shifted field would make it look at something else.
constexpr uint64_t kNumViewports = 576;
constexpr uint64_t kShaders = 1632;
constexpr uint64_t kActiveQueries = 6368;

// Goes through both directions: first the adapter's state must survive being written and loaded,
// then values that the guest has put into the image must be corrected on loading.
TEST_F(SVGADX, ContextsComeBackAsTheyWere) {
    PrepareDraw();
    const uint64_t image = DXContextAddress(kCid);
    const uint32_t half = std::bit_cast<uint32_t>(0.5F);
    ASSERT_TRUE(Takes(SVGA_CMD_DX_SET_BLEND_STATE, {0, half, half, half, half, 0xFFFFFFFF}));
    ASSERT_TRUE(TakesDraw());
    // The second round starts from a context that has itself been loaded, so a field that is read
    // but not written again, or the other way round, shows up.
    for (int i = 0; i < 2; i++) {
        // Another table for queries has the adapter write the context back and load it again.
        const Mob queries = DefineMob(1024);
        Put(SVGA_CMD_DX_SET_COTABLE, {kCid, queries.id, SVGA_COTABLE_DXQUERY, 0});
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
        // The image proves that the context was written back, and the draw that what was loaded
        // from it is complete.
        EXPECT_EQ(Peek<uint32_t>(image + kBlendFactor), half);
        EXPECT_TRUE(TakesDraw());
    }

    // What a guest writes there itself is corrected: an old blend factor, too many viewports, and a
    // shader in another stage.
    const Mob queries = DefineMob(1024);
    // The new table has the context written back first. Only after that do the changes below last,
    // as the next command loads the context from this image.
    Put(SVGA_CMD_DX_SET_COTABLE, {kCid, queries.id, SVGA_COTABLE_DXQUERY, 0});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // As a float, these bits are a tiny number next to zero. The adapter is expected to put 1.0
    // there, not to keep it.
    Poke(image + kBlendFactor, uint32_t{1});
    // One more than the 16 there may be. The number falls to 0 instead of being cut to 16, as the
    // check below shows.
    Poke(image + kNumViewports, uint8_t{17});
    Poke(image + kShaders, uint32_t{1});
    // Query 5 isn't defined in the new table, so it can't be active.
    Poke(image + kActiveQueries, std::array<uint32_t, 2>{5, 5});
    // The draw loads the changed image and drops the shader that doesn't fit its stage. Nothing
    // takes its place, so the draw is refused.
    EXPECT_FALSE(TakesDraw()) << "without a vertex shader";
    // Has the corrected state written to guest memory, where the checks can read it.
    Put(SVGA_CMD_DX_READBACK_CONTEXT, {kCid});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    EXPECT_EQ(Peek<float>(image + kBlendFactor), 1.0F);
    EXPECT_EQ(Peek<uint8_t>(image + kNumViewports), 0);
    EXPECT_EQ(Peek<uint32_t>(image + kShaders), kNone);
    EXPECT_EQ(Peek<uint32_t>(image + kActiveQueries), kNone);
}

// ---- Objects -----------------------------------------------------------------------------------

TEST_F(SVGADX, DrawsWithMoreObjectsThanThereIsRoomFor) {
    // All of these layouts go through one buffer, so room for new ones has to be made while the
    // buffer is still running.
    constexpr uint32_t kLayouts = 600;
    PrepareDraw();
    // A table of 600 entries with 1024 bytes for each; ids up to 599 need a place in guest memory,
    // whatever the adapter itself keeps.
    const Mob layouts = DefineMob(kLayouts * 1024);
    Put(SVGA_CMD_DX_SET_COTABLE, {kCid, layouts.id, SVGA_COTABLE_ELEMENTLAYOUT, 0});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    const uint32_t before = numCheckedDraws;
    for (uint32_t id = 0; id < kLayouts; id++) {
        // Every layout has the elements of the scene's draw, so each one fits the vertex shader
        // and only the id differs.
        Words layout = {id};
        for (const MKSRenderInputElement& element : scene_.draws[0].elements) {
            svga3dDriver::Append(&layout, element);
        }
        Put(SVGA_CMD_DX_DEFINE_ELEMENT_LAYOUT, layout);
        Put(SVGA_CMD_DX_SET_ELEMENT_LAYOUT, {id});
        Put(SVGA_CMD_DX_DRAW_INDEXED, {6, 0, 0});
    }
    EXPECT_EQ(Flush(kCid), SVGA_CB_COMPLETED) << ErrorOffset();
    // A layout that was dropped too early would cost a draw, so the number must match exactly.
    EXPECT_EQ(numCheckedDraws - before, kLayouts);
}

// A draw finds out what is missing, and says so; nothing of it reaches the renderer.
TEST_F(SVGADX, RefusesDrawsWithoutWhatTheyNeed) {
    const DXContext context = PrepareDraw();
    // Shows that the draw works beforehand, so the refusal that follows comes from what is
    // destroyed.
    ASSERT_TRUE(TakesDraw());
    // Destroying a bound state is accepted. The loss is noticed at the next draw, and the id can't
    // be bound again either.
    ASSERT_TRUE(Takes(SVGA_CMD_DX_DESTROY_BLEND_STATE, {0}));
    EXPECT_FALSE(TakesDraw());
    EXPECT_FALSE(Takes(SVGA_CMD_DX_SET_BLEND_STATE, {0, 0, 0, 0, 0, 0}));
    Put(SVGA_CMD_DESTROY_GB_SURFACE, {context.target.sid});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    EXPECT_FALSE(TakesDraw());
}

// ---- Queries -----------------------------------------------------------------------------------

TEST_F(SVGADX, QueriesGoTheirWay) {
    PrepareDraw();
    const Mob results = DefineMob(4096);
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // Reads the first word of the result anew at each call. The 16 is the offset that
    // SET_QUERY_OFFSET gives the query below.
    const auto state = [&] { return Peek<uint32_t>(results.address + 16); };

    // Each step is tried too early before it is done properly: a query has to be defined, then
    // bound to memory, then begun, then ended, and only then may draws depend on it.
    EXPECT_FALSE(Takes(SVGA_CMD_DX_BEGIN_QUERY, {3})) << "not defined";
    EXPECT_TRUE(Takes(SVGA_CMD_DX_DEFINE_QUERY, {3, SVGA3D_QUERY_OCCLUSION_PREDICATE, 0}));
    EXPECT_FALSE(Takes(SVGA_CMD_DX_DEFINE_QUERY, {3, SVGA3D_QUERY_OCCLUSION_PREDICATE, 0}))
        << "again";
    EXPECT_FALSE(Takes(SVGA_CMD_DX_BEGIN_QUERY, {3})) << "without a place for the result";
    EXPECT_TRUE(Takes(SVGA_CMD_DX_BIND_QUERY, {3, results.id}));
    EXPECT_TRUE(Takes(SVGA_CMD_DX_SET_QUERY_OFFSET, {3, 16}));
    EXPECT_FALSE(Takes(SVGA_CMD_DX_END_QUERY, {3})) << "not begun";
    EXPECT_TRUE(Takes(SVGA_CMD_DX_BEGIN_QUERY, {3}));
    EXPECT_FALSE(Takes(SVGA_CMD_DX_BEGIN_QUERY, {3})) << "again";
    EXPECT_FALSE(Takes(SVGA_CMD_DX_SET_PREDICATION, {3, 1})) << "before it has ended";
    // The state is 0 while the query runs, and 1 once its result has arrived.
    EXPECT_EQ(state(), 0u);
    EXPECT_TRUE(TakesDraw());
    EXPECT_TRUE(Takes(SVGA_CMD_DX_END_QUERY, {3}));
    EXPECT_EQ(state(), 1u);
    EXPECT_TRUE(Takes(SVGA_CMD_DX_SET_PREDICATION, {3, 1}));
    EXPECT_TRUE(TakesDraw());
    EXPECT_FALSE(Takes(SVGA_CMD_DX_BEGIN_QUERY, {3})) << "while draws depend on it";

    // Whoever changes a query waits for its result, in the same buffer, too.
    EXPECT_TRUE(Takes(SVGA_CMD_DX_SET_PREDICATION, {kNone, 0}));
    // No flush comes between these commands, so the test gives no result time to arrive.
    // Predication had to be lifted first, as the query can't begin while draws depend on it.
    Put(SVGA_CMD_DX_BEGIN_QUERY, {3});
    Put(SVGA_CMD_DX_END_QUERY, {3});
    Put(SVGA_CMD_DX_BEGIN_QUERY, {3});
    Put(SVGA_CMD_DX_END_QUERY, {3});
    Put(SVGA_CMD_DX_DESTROY_QUERY, {3});
    Put(SVGA_CMD_DX_DEFINE_QUERY, {3, SVGA3D_QUERY_OCCLUSION, 0});
    EXPECT_EQ(Flush(kCid), SVGA_CB_COMPLETED) << ErrorOffset();

    constexpr uint32_t kMaxActive = 64;
    // Room for 100 queries of 16 bytes, so that id 64 fails for the number of active queries and
    // not for want of an entry.
    const Mob table = DefineMob(100 * 16);
    Put(SVGA_CMD_DX_SET_COTABLE, {kCid, table.id, SVGA_COTABLE_DXQUERY, 0});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // Begins 65 queries and ends none. Ids 0 to 63 are accepted and 64 is the first refused. Id 3
    // can be defined once more because the table is a new one.
    for (uint32_t id = 0; id <= kMaxActive; id++) {
        Put(SVGA_CMD_DX_DEFINE_QUERY, {id, SVGA3D_QUERY_OCCLUSION, 0});
        Put(SVGA_CMD_DX_BIND_QUERY, {id, results.id});
        EXPECT_EQ(Takes(SVGA_CMD_DX_BEGIN_QUERY, {id}), id < kMaxActive) << id;
    }
    EXPECT_TRUE(TakesDraw());
}

// More than there may be open at a time: commands wait, and all results arrive.
TEST_F(SVGADX, ManyQueriesEndAtOnce) {
    // Each query is ended as soon as it has begun, so the limit on active queries isn't touched;
    // what piles up are results that haven't arrived.
    constexpr uint32_t kQueries = 3000;
    constexpr uint32_t kPlace = 8;  // bytes for each result
    DefineDXContext(kCid);
    const Mob table = DefineMob(kQueries * 16);
    const Mob results = DefineMob(kQueries * kPlace);
    Put(SVGA_CMD_DX_SET_COTABLE, {kCid, table.id, SVGA_COTABLE_DXQUERY, 0});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    for (uint32_t id = 0; id < kQueries; id++) {
        Put(SVGA_CMD_DX_DEFINE_QUERY, {id, SVGA3D_QUERY_OCCLUSION, 0});
        Put(SVGA_CMD_DX_BIND_QUERY, {id, results.id});
        Put(SVGA_CMD_DX_SET_QUERY_OFFSET, {id, id * kPlace});
        Put(SVGA_CMD_DX_BEGIN_QUERY, {id});
        Put(SVGA_CMD_DX_END_QUERY, {id});
    }
    ASSERT_EQ(Flush(kCid), SVGA_CB_COMPLETED) << ErrorOffset();
    // Every place is two words, with the state in the first. Nothing is drawn inside the queries,
    // so no count of samples can add a 1 of its own, and exactly 3000 ones mean that every result
    // has come.
    const std::vector<uint32_t> states = Read<uint32_t>(results.address, kQueries * 2);
    EXPECT_EQ(std::ranges::count(states, 1u), kQueries);
}

// The adapter may have dropped its record of an object when the guest destroys it.
TEST_F(SVGADX, DrawsWithoutWhatIsDestroyed) {
    // The slot is the last one for samplers, the id one that the scene's own samplers don't need.
    constexpr uint32_t kId = 40, kLastSlot = 15;
    PrepareDraw();
    EXPECT_TRUE(Takes(SVGA_CMD_DX_DEFINE_SAMPLER, {kId, 0, 0x010101, 0, 0x0100, 0, 0, 0, 0, 0, 0}));
    EXPECT_TRUE(Takes(SVGA_CMD_DX_SET_SAMPLERS, {kLastSlot, SVGA3D_SHADERTYPE_PS, kId}));
    EXPECT_TRUE(TakesDraw());
    // The hint names this sampler of this context. The destroy that follows must work from the
    // guest's table, even if the adapter no longer holds the object.
    EXPECT_TRUE(Takes(SVGA_CMD_TAKE_HINT, {4, SVGA_COTABLE_SAMPLER, kCid, kId}));
    EXPECT_TRUE(Takes(SVGA_CMD_DX_DESTROY_SAMPLER, {kId}));
    // A sampler that is gone doesn't stop a draw, unlike the blend state in
    // RefusesDrawsWithoutWhatTheyNeed.
    EXPECT_TRUE(TakesDraw());
}

// ---- Long buffers ------------------------------------------------------------------------------

std::atomic<uint32_t> numSlowDraws;
// Atomic, like the count, as the draws run on another thread while the test changes it. Both are
// globals because the renderer's function is a plain pointer, and a lambda can become one only
// without captures.
std::atomic<bool> areDrawsSlow;

// As when the host's driver compiles shaders for each draw. There are enough of them for a test
// that comes late on a busy host; once it has come, the others needn't be slow.
class SVGASlowDX : public SVGADX {
  protected:
    // At 100 ms each these take four seconds in all, which is the time a test has to step in.
    static constexpr uint32_t kDraws = 40;

    // Returns while the buffer is still being worked on, with at least one draw finished. The
    // words in more go in behind the draws as they are, so a test can add a command that is
    // malformed.
    void SendDraws(const Words& more = {}) {
        PrepareDraw();
        numSlowDraws = 0;
        areDrawsSlow = true;
        // Replaces the function only after PrepareDraw, so the setup has run with the usual
        // renderer. From here on draws raise numSlowDraws and not numCheckedDraws.
        mksRenderOps.active.DXDrawIndexed = [](uint32_t, const SVGADXContextState&,
                                               const SVGADXDirtySet&, uint32_t, uint32_t, int32_t) {
            std::this_thread::sleep_for(std::chrono::milliseconds(areDrawsSlow ? 100 : 0));
            numSlowDraws++;
        };
        for (uint32_t i = 0; i < kDraws; i++) {
            Put(SVGA_CMD_DX_DRAW_INDEXED, {6, 0, 0});
        }
        PutWords(more);
        Send(kCid);
        // Send doesn't wait for the buffer. Without this loop a test could act before the first
        // draw and would prove nothing about the time between draws.
        while (numSlowDraws == 0) {
            std::this_thread::yield();
        }
    }
};

TEST_F(SVGASlowDX, LeavesTheLockToOthersBetweenDraws) {
    SendDraws();
    {
        // The scope waits for the lock that the drawing thread uses. Getting it with draws still
        // to come shows that it is released along the way; if it were held for the whole buffer,
        // all 40 would be done by now.
        const SVGAUserLockScope lock;
        EXPECT_LT(numSlowDraws, kDraws);
        areDrawsSlow = false;
    }
    // The lock has to be given back before this, as the remaining draws need it.
    EXPECT_EQ(Await(), SVGA_CB_COMPLETED);
    EXPECT_EQ(numSlowDraws, kDraws);
}

TEST_F(SVGASlowDX, IsSavedBetweenDraws) {
    SendDraws();
    // The setup may have raised this count already, so only what is added from here on is
    // compared.
    const uint32_t before = numCheckedDraws;
    Suspend("mks.enable3d = TRUE\nmemsize = 64\n");
    EXPECT_LT(numSlowDraws, kDraws);
    EXPECT_EQ(Await(), SVGA_CB_COMPLETED) << ErrorOffset();
    // After the resume, the usual renderer takes the remaining draws, so each one raises one of
    // the two counts. With 3 slow draws, 37 checked ones must follow; a repeated draw would make
    // the sum 41.
    EXPECT_EQ(numSlowDraws + numCheckedDraws - before, kDraws) << "none is lost or done twice";
}

// What the guest does meanwhile: it polls, draws something urgent, and has made a mistake.
TEST_F(SVGASlowDX, EndsWhereItWouldInOnePiece) {
    // The added draw claims 4 bytes of arguments where three words are needed, so it is the
    // mistake that ends the buffer.
    SendDraws({SVGA_CMD_DX_DRAW_INDEXED, 4, 0, 0});
    constexpr uint32_t kUrgent = 1;  // slot and context
    // A buffer of two words, a fence and its value, in another slot and context. It must complete
    // while the long one still has draws to do.
    Submit({.length = 8}, {SVGA_CMD_FENCE, 5}, kUrgent, kUrgent);
    EXPECT_EQ(WaitForBuffer(kUrgent).status, uint32_t{SVGA_CB_COMPLETED});
    EXPECT_LT(numSlowDraws, kDraws);
    areDrawsSlow = false;
    // The guest waits in the old way, by polling the register. It may read 0 only when every draw
    // is done, which the next check confirms.
    Set(SVGA_REG_SYNC, 1);
    while (Get(SVGA_REG_BUSY) != 0) {
    }
    EXPECT_EQ(numSlowDraws, kDraws);
    EXPECT_EQ(Await(), SVGA_CB_COMMAND_ERROR);
    constexpr uint32_t kCommandBytes = 5 * sizeof(uint32_t);
    // The offset lies behind the faulty command: 40 draws of 20 bytes, then its two header words
    // and one word of arguments, which makes 812.
    EXPECT_EQ(ErrorOffset(), kDraws * kCommandBytes + 3 * sizeof(uint32_t));
}

TEST_F(SVGASlowDX, EndsWithItsDriver) {
    SendDraws();
    // The driver leaves in the middle of the buffer, and the adapter must drop the rest instead of
    // finishing it first.
    Set(SVGA_REG_CONFIG_DONE, 0);
    EXPECT_LT(numSlowDraws, kDraws);
    const uint32_t before = numSlowDraws;
    // The header's status is still 0: nothing is reported to a driver that is gone.
    EXPECT_EQ(Peek<SVGACBHeader>(svgaGuest::kHeader).status, 0u);
    // A new driver must start with nothing left over. If an old draw were still to run, the count
    // would rise past the one taken above.
    StartDriver();
    PrepareDraw();
    EXPECT_EQ(numSlowDraws, before);
    EXPECT_EQ(svgaUser.shared->contexts[0].taken, 0u);
}

// The guest stops its buffer while a draw is in its midst: the draw is finished, and no other
// begun.
TEST_F(SVGASlowDX, IsStoppedBehindADrawThatIsBegun) {
    // Each draw takes this many calls of the renderer, so numSlowDraws counts parts in this test
    // and not whole draws.
    constexpr uint32_t kParts = 4;
    PrepareDraw();
    numSlowDraws = 0;
    mksRenderOps.active.DXDrawIndexed = [](uint32_t, const SVGADXContextState&,
                                           const SVGADXDirtySet&, uint32_t, uint32_t, int32_t) {
        MKSRenderDrawProgress* const progress = mksRenderOps.drawProgress;
        std::this_thread::sleep_for(std::chrono::milliseconds(60));
        // The first call of a draw sets vertex to 1 and the following ones go on from there. Parts
        // 1 to 3 leave isUnfinished set, which asks for another call, and part 4 clears it.
        progress->vertex = progress->isUnfinished ? progress->vertex + 1 : 1;
        progress->isUnfinished = progress->vertex < kParts;
        numSlowDraws++;
    };
    for (uint32_t i = 0; i < 3; i++) {
        Put(SVGA_CMD_DX_DRAW_INDEXED, {6, 0, 0});
    }
    // Three draws are sent, so two are still waiting when the first part of the first one is done.
    Send(kCid);
    while (numSlowDraws == 0) {
        std::this_thread::yield();
    }
    constexpr uint32_t kCommandBytes = 5 * sizeof(uint32_t);
    Poke(0x8000, std::array<uint32_t, 2>{2, 0});
    // The second buffer has its header one step behind the first, because the running buffer still
    // needs its own for the status.
    Poke(svgaGuest::kHeader + svgaGuest::kHeaderStep,
         SVGACBHeader{.length = 8, .commands = 0x8000});
    // The low bits of the address name the context, here the device's own, so the command isn't
    // queued behind the draws that it is to stop.
    Set(SVGA_REG_COMMAND_LOW,
        static_cast<uint32_t>(svgaGuest::kHeader + svgaGuest::kHeaderStep) | kSVGADeviceContext);
    EXPECT_EQ(Await(), SVGA_CB_PREEMPTED);
    // The offset is that of the second draw, 20 bytes in, where the guest can take up the rest.
    // Four parts are one whole draw: the one begun was finished, and no other was started.
    EXPECT_EQ(ErrorOffset(), kCommandBytes);
    EXPECT_EQ(numSlowDraws, kParts);
}

TEST_F(SVGASlowDX, IsGivenUpAtPowerOff) {
    SendDraws();
    // Stopping must not wait for the rest of the buffer, so it returns with draws left undone.
    SVGAThread_Stop();
    EXPECT_LT(numSlowDraws, kDraws);
}

}  // namespace
