// What the adapter takes from guests for their legacy contexts, and what it makes of wrong values.
#include "devices/svga/objects/svgaContext.h"

#include <gmock/gmock.h>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svga3dGuest.h"

namespace {

using svga3dDriver::kNone;
using svga3dDriver::Mob;
using svga3dDriver::Surface;
using svgaGuest::Words;

// The only context that the tests define; CheckValues takes kCid + 1 for one that doesn't exist.
constexpr uint32_t kCid = 7;
// Commands are made of words, so a float goes in by its bits: F(1) is 0x3F800000.
constexpr uint32_t F(float value) { return std::bit_cast<uint32_t>(value); }

class SVGAContexts : public svga3dDriver::Driver<svga3dGuest::Guest> {
  protected:
    void Start(const std::string& version) {
        PowerOn3D("memsize = 64\nvirtualHW.version = " + version + "\n");
        StartDriver();
    }
    // Flushes after this one command, so that the status is its own. Commands put earlier and not
    // flushed yet would count as well, which is why the tests flush their setup first.
    bool Takes(uint32_t id, const Words& words) {
        Put(id, words);
        return Flush() == SVGA_CB_COMPLETED;
    }

    struct Case {
        const char* name;
        uint32_t id;
        Words words;
        bool isTaken;
    };
    // Cases run in order on the same machine, and many depend on what earlier ones have defined or
    // bound, so they can't be sorted or left out at will. After a failure the rest still run.
    void Check(std::initializer_list<Case> cases) {
        for (const Case& test : cases) {
            EXPECT_EQ(Takes(test.id, test.words), test.isTaken) << test.name;
        }
    }
    // Needs kCid defined, with memory if the guest has such objects, and a colour target with a
    // single mip level.
    void CheckValues(uint32_t target);
};

// Appends `count` words to a command's start: With({kCid, 14}, 16) is a transform of 16 zeros, and
// 15 of them make it too short.
Words With(Words words, size_t count, uint32_t value = 0) {
    words.resize(words.size() + count, value);
    return words;
}

// Commands that both kinds of guests have.
void SVGAContexts::CheckValues(uint32_t target) {
    // Limits are tried on both sides where that is possible: transform 14 is the last, light 7
    // too, and material faces end at 4. Of the clears, 8 is taken together with 1, as 9, but not
    // alone and not with 2 as well, which is 11.
    Check({
        {"a transform", SVGA_CMD_SET_TRANSFORM, With({kCid, 14}, 16), true},
        {"transform 15", SVGA_CMD_SET_TRANSFORM, With({kCid, 15}, 16), false},
        {"no context", SVGA_CMD_SET_TRANSFORM, With({kCid + 1, 14}, 16), false},
        {"too short", SVGA_CMD_SET_TRANSFORM, With({kCid, 14}, 15), false},
        {"a target", SVGA_CMD_SET_RENDER_TARGET, {kCid, 2, target, 0, 0}, true},
        {"target 10", SVGA_CMD_SET_RENDER_TARGET, {kCid, 10, kNone, 0, 0}, false},
        {"a mip level that isn't there",
         SVGA_CMD_SET_RENDER_TARGET,
         {kCid, 3, target, 0, 1},
         false},
        {"colour as depth", SVGA_CMD_SET_RENDER_TARGET, {kCid, 0, target, 0, 0}, false},
        {"a surface that isn't there", SVGA_CMD_SET_RENDER_TARGET, {kCid, 3, 999, 0, 0}, false},
        {"render states, wrong ones too",
         SVGA_CMD_SET_RENDER_STATES,
         {kCid, 13, 77, 27, 64, 0, 1, 99, 1, 1, 2, 4, 1, 5},
         true},
        {"texture states", SVGA_CMD_SET_TEXTURE_STATES, {kCid, 0, 2, 26, 31, 12, 2}, true},
        {"a wrong one among them",
         SVGA_CMD_SET_TEXTURE_STATES,
         {kCid, 1, 2, 5, 1, 2, 27, 1, 5, 6},
         false},
        {"texture stage 32", SVGA_CMD_SET_TEXTURE_STATES, {kCid, 32, 2, 1}, false},
        {"a material", SVGA_CMD_SET_MATERIAL, With({kCid, 4}, 17), true},
        {"face 5", SVGA_CMD_SET_MATERIAL, With({kCid, 5}, 17), false},
        {"a light", SVGA_CMD_SET_LIGHT_DATA, With({kCid, 7, 4}, 28), true},
        {"light 8", SVGA_CMD_SET_LIGHT_DATA, With({kCid, 8, 4}, 28), false},
        {"light type 0", SVGA_CMD_SET_LIGHT_DATA, With({kCid, 7, 0}, 28), false},
        {"light 8", SVGA_CMD_SET_LIGHT_ENABLED, {kCid, 8, 1}, false},
        {"clip plane 6", SVGA_CMD_SET_CLIP_PLANE, With({kCid, 6}, 4), false},
        {"clear colour and depth", SVGA_CMD_CLEAR, {kCid, 3, 0, F(1), 0}, true},
        {"fill", SVGA_CMD_CLEAR, {kCid, 9, 0, F(1), 0}, true},
        {"clear 8", SVGA_CMD_CLEAR, {kCid, 8, 0, F(1), 0}, false},
        {"clear 11", SVGA_CMD_CLEAR, {kCid, 11, 0, F(1), 0}, false},
        {"clear 16", SVGA_CMD_CLEAR, {kCid, 16, 0, F(1), 0}, false},
        {"no shader", SVGA_CMD_SET_SHADER, {kCid, 1, kNone}, true},
        {"shader type 3", SVGA_CMD_SET_SHADER, {kCid, 3, kNone}, false},
        {"a shader that isn't there", SVGA_CMD_SET_SHADER, {kCid, 2, 40}, false},
    });
    // The adapter carries out commands with this lock held, so nothing may be flushed while the
    // scope lasts.
    const SVGAUserLockScope lock;
    const SVGA3dContext* const context = SVGA3dContext_Lookup(kCid);
    ASSERT_NE(context, nullptr);
    const auto& states = context->state.renderStates;
    // The command had pairs of state and value. State 13 has its 77 and state 4 its 1, but the 64
    // for state 27 and the 2 for state 1 weren't kept. States 0 and 99 don't exist, and the last 5
    // has no value; none of this made the command fail.
    EXPECT_EQ(states[13], 77u);
    EXPECT_EQ(states[27], 0u);
    EXPECT_EQ(states[1], 1u);
    EXPECT_EQ(states[4], 1u);
    EXPECT_EQ(context->state.textureStages[0][2], 26u);
    // This command did fail, yet its good entries count: state 2 has the 5 and not the 27 that
    // came next, and state 5 has the 6 from behind the wrong entry.
    EXPECT_EQ(context->state.textureStages[1][2], 5u);
    EXPECT_EQ(context->state.textureStages[1][5], 6u);
}

TEST_F(SVGAContexts, OfGuestsWithoutMemoryOfTheirOwn) {
    constexpr uint32_t kTarget = 3;
    Start("9");
    // Eight words from constant 255 on are two constants: the first is the last there is and the
    // second is ignored, while a start at 256 is refused. Shader ids end at 4999 and context ids
    // at 255. The shader is replaced under its id, bound, and then destroyed while it is bound.
    Check({
        {"a context", SVGA_CMD_DEFINE_CONTEXT, {kCid}, true},
        {"the same again", SVGA_CMD_DEFINE_CONTEXT, {kCid}, false},
        {"context 256", SVGA_CMD_DEFINE_CONTEXT, {256}, false},
        {"a surface",
         SVGA_CMD_DEFINE_SURFACE,
         {kTarget, 0, SVGA3D_A8R8G8B8, 1, 0, 0, 0, 0, 0, 8, 8, 1},
         true},
        {"constants, and more than there are", SVGA_CMD_SET_CONSTANTS, With({kCid, 255, 1, 0}, 8),
         true},
        {"constant 256", SVGA_CMD_SET_CONSTANTS, With({kCid, 256, 1, 0}, 4), false},
        {"integer 16", SVGA_CMD_SET_CONSTANTS, With({kCid, 16, 2, 1}, 4), false},
        {"a vertex shader", SVGA_CMD_DEFINE_SHADER, {kCid, 4999, 1, 0xFFFE0200, 0xFFFF}, true},
        {"another in its place",
         SVGA_CMD_DEFINE_SHADER,
         {kCid, 4999, 1, 0xFFFE0200, 1, 0xFFFF},
         true},
        {"shader 5000", SVGA_CMD_DEFINE_SHADER, {kCid, 5000, 1, 0xFFFE0200, 0xFFFF}, false},
        {"an empty shader", SVGA_CMD_DEFINE_SHADER, {kCid, 1, 1}, false},
        {"a pixel shader that isn't there", SVGA_CMD_DESTROY_SHADER, {kCid, 4999, 2}, false},
        {"used", SVGA_CMD_SET_SHADER, {kCid, 1, 4999}, true},
        {"as a pixel shader", SVGA_CMD_SET_SHADER, {kCid, 2, 4999}, false},
        {"drawn with", SVGA_CMD_CLEAR, {kCid, 1, 0, 0, 0}, true},
        {"destroyed", SVGA_CMD_DESTROY_SHADER, {kCid, 4999, 1}, true},
        {"twice", SVGA_CMD_DESTROY_SHADER, {kCid, 4999, 1}, false},
        {"query type 1", SVGA_CMD_BEGIN_QUERY, {kCid, 1}, false},
    });
    CheckValues(kTarget);
    {
        const SVGAUserLockScope lock;
        EXPECT_EQ(SVGA3dContext_Lookup(kCid)->shaderKeys[SVGA_LEGACY_VERTEX], kNone);
        // Two shaders were defined under id 4999 and one was destroyed, so this is 0 only if the
        // second definition freed the first.
        EXPECT_EQ(SVGA3dShader_GetTotalBytes(), 0u);
    }
    EXPECT_TRUE(Takes(SVGA_CMD_DESTROY_CONTEXT, {kCid}));
    EXPECT_FALSE(Takes(SVGA_CMD_DESTROY_CONTEXT, {kCid}));
}

TEST_F(SVGAContexts, InGuestMemory) {
    Start("16");
    const Surface target = DefineSurface({.format = SVGA3D_A8R8G8B8,
                                          .extent = {8, 8, 1},
                                          .flags = SVGA3D_SURFACE_BIND_RENDER_TARGET});
    // 64 words are 256 bytes, or 16 vertices at the stride of 16 that the draws use.
    const Surface vertices = DefineBuffer(Words(64), SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
    const Surface indexes = DefineBuffer(Words(8), SVGA3D_SURFACE_BIND_INDEX_BUFFER);
    const Mob state = DefineMob(kSVGA3dContextBytes);
    // One byte short of what a context needs, for the binding that must fail.
    const Mob small = DefineMob(kSVGA3dContextBytes - 1);
    // Just the two words of the shader. Bound at offset 4, its 8 bytes would end at byte 12,
    // beyond this memory.
    const Mob code = DefineMob(8);
    Write(code.address, Words{0xFFFE0200, 0xFFFF});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // A draw with one vertex declaration, on `buffer`, and one range of primitives of kind `type`.
    // Its indexes come from `index`, where kNone stands for a draw without any.
    const auto declare = [&](uint32_t buffer, uint32_t index, uint32_t type) {
        return Words{kCid, 1, 1, 3, 0, 0, 0, buffer, 0, 16, 0, 0, type, 99, index, 0, 2, 2, 0};
    };
    const uint32_t drawsBefore = numCheckedDraws;
    // An element's first word has the offset in the lower half, then the stream, then the type. So
    // 0x11800000 is type 17, and 0x03A00000 has 0xA0 as its stream, which is 32 without the
    // highest bit that the accepted 0x03800000 has too. Packed constants are stricter than the
    // unpacked ones of older guests: three from 254 on are refused as a whole.
    Check({
        {"undefined", SVGA_CMD_BIND_GB_CONTEXT, {kCid, state.id, 0}, false},
        {"defined", SVGA_CMD_DEFINE_GB_CONTEXT, {kCid}, true},
        {"twice", SVGA_CMD_DEFINE_GB_CONTEXT, {kCid}, false},
        {"too little memory", SVGA_CMD_BIND_GB_CONTEXT, {kCid, small.id, 0}, false},
        {"without memory", SVGA_CMD_SET_DEPTH_RANGE, {kCid, 0, 0}, false},
        {"with memory", SVGA_CMD_BIND_GB_CONTEXT, {kCid, state.id, 0}, true},
        {"words too many", SVGA_CMD_READBACK_GB_CONTEXT, {kCid, 0}, false},

        {"a shader", SVGA_CMD_DEFINE_GB_SHADER, {5, 1, 8}, true},
        {"the same again", SVGA_CMD_DEFINE_GB_SHADER, {5, 1, 8}, false},
        {"a part of a word", SVGA_CMD_DEFINE_GB_SHADER, {6, 1, 6}, false},
        {"too long", SVGA_CMD_DEFINE_GB_SHADER, {6, 1, 0x40004}, false},
        {"beyond its memory", SVGA_CMD_BIND_GB_SHADER, {5, code.id, 4}, false},
        {"its memory", SVGA_CMD_BIND_GB_SHADER, {5, code.id, 0}, true},
        {"set", SVGA_CMD_SET_SHADER, {kCid, 1, 5}, true},
        {"set as another type", SVGA_CMD_SET_SHADER, {kCid, 2, 5}, false},

        {"half a constant", SVGA_CMD_SET_PACKED_CONSTANTS, With({kCid, 0, 1, 0}, 5), false},
        {"two constants", SVGA_CMD_SET_PACKED_CONSTANTS, With({kCid, 254, 1, 0}, 8), true},
        {"three of them", SVGA_CMD_SET_PACKED_CONSTANTS, With({kCid, 254, 1, 0}, 12), false},
        {"booleans", SVGA_CMD_SET_PACKED_CONSTANTS, With({kCid, 0, 2, 2}, 16, 1), true},
        {"the wrong query", SVGA_CMD_BEGIN_GB_QUERY, {kCid, 1}, false},

        {"a draw without a vertex", SVGA_CMD_DRAW, {kCid, 1, 0, 1}, false},
        {"streams", SVGA_CMD_SET_STREAMS, {kCid, 1, vertices.sid, 16, 0}, true},
        {"none", SVGA_CMD_SET_STREAMS, {kCid, 0}, false},
        {"a stream of indexes", SVGA_CMD_SET_STREAMS, {kCid, 1, indexes.sid, 16, 0}, false},
        {"elements", SVGA_CMD_SET_ELEMENTS, {kCid, 1, 0x03800000, 0}, true},
        {"of type 17", SVGA_CMD_SET_ELEMENTS, {kCid, 1, 0x11800000, 0}, false},
        {"of stream 32", SVGA_CMD_SET_ELEMENTS, {kCid, 1, 0x03A00000, 0}, false},
        {"a draw", SVGA_CMD_DRAW, {kCid, 1, 0, 1}, true},
        {"from before the first vertex", SVGA_CMD_DRAW, {kCid, 1, kNone, 1}, false},
        {"of another kind", SVGA_CMD_DRAW, {kCid, 1, 0, 7}, false},
        {"of more than there is", SVGA_CMD_DRAW, {kCid, kNone, 0, 1}, true},
        {"declared", SVGA_CMD_DRAW_PRIMITIVES, declare(vertices.sid, indexes.sid, 1), true},
        {"without indexes", SVGA_CMD_DRAW_PRIMITIVES, declare(vertices.sid, kNone, 1), true},
        {"with vertices as indexes", SVGA_CMD_DRAW_PRIMITIVES,
         declare(vertices.sid, vertices.sid, 1), false},
        {"with a picture's", SVGA_CMD_DRAW_PRIMITIVES, declare(target.sid, kNone, 1), false},
        {"of another kind", SVGA_CMD_DRAW_PRIMITIVES, declare(vertices.sid, kNone, 7), false},
    });
    // The four draws that were taken: the plain one, the one of more than there is, and the
    // declared ones with and without indexes. A refused draw must not get as far as being counted.
    EXPECT_EQ(numCheckedDraws, drawsBefore + 4);
    CheckValues(target.sid);
}

// A guest writes what it likes into its context's memory.
TEST_F(SVGAContexts, WrongMemoryIsRepaired) {
    Start("16");
    const Surface buffer = DefineBuffer(Words(64), SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
    const Mob state = DefineMob(kSVGA3dContextBytes);
    Put(SVGA_CMD_DEFINE_GB_CONTEXT, {kCid});
    Put(SVGA_CMD_BIND_GB_CONTEXT, {kCid, state.id, 0});
    Put(SVGA_CMD_SET_RENDER_STATES, {kCid, 25, 0x123456});
    // Writes the context's state to its memory, which gives the test a block of good values to
    // spoil later.
    Put(SVGA_CMD_READBACK_GB_CONTEXT, {kCid});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // Byte offsets of renderStates and numElements, turned into indexes of words. The layout in
    // svgaContextState.cc asserts the same 184 and 3836.
    constexpr uint32_t kRenderStates = 184 / 4;
    constexpr uint32_t kCounts = 3836 / 4;
    Words words = Read<uint32_t>(state.address, kSVGA3dContextBytes / 4);
    EXPECT_EQ(words[kRenderStates + 25], 0x123456u);

    Write(state.address, Words(words.size(), 0xFFFFFFFF));
    // The 1 at the end has the adapter take the state from the memory as it is.
    ASSERT_TRUE(Takes(SVGA_CMD_BIND_GB_CONTEXT, {kCid, state.id, 1}));
    // Sets no state, but names the context and so has it loaded. The lookup below doesn't load
    // anything itself.
    EXPECT_TRUE(Takes(SVGA_CMD_SET_RENDER_STATES, {kCid}));
    {
        const SVGAUserLockScope lock;
        const SVGA3dContext* const context = SVGA3dContext_Lookup(kCid);
        // 0xFFFFFFFF is more than the 32 there are, and a count that is too great becomes 0.
        EXPECT_EQ(context->numElements, 0u);
        EXPECT_EQ(context->numStreams, 0u);
        EXPECT_EQ(context->numDivisors, 0u);
        EXPECT_EQ(context->state.renderStates[1], 0u);
        EXPECT_EQ(context->state.textureStages[31][2], 0u);
        // Here the repair isn't 0, because 0 is no type of light either.
        EXPECT_EQ(context->state.lights[7].data.type, uint32_t{SVGA3D_LIGHTTYPE_POINT});
    }
    EXPECT_TRUE(Takes(SVGA_CMD_CLEAR, {kCid, 1, 0, 0, 0}));

    // Bindings that no command would have made.
    words[40 / 4 + 6] = buffer.sid;  // the first colour target
    // Two elements in use, so that the check reaches the first. That one gets stream 255 and type
    // 255 from the next line and is cleared for it.
    words[kCounts] = 2;
    words[160 / 4] = 0xFFFFFFFF;  // the first element
    words[2784 / 4] = 12;         // a vertex shader that isn't there
    Write(state.address, words);
    ASSERT_TRUE(Takes(SVGA_CMD_BIND_GB_CONTEXT, {kCid, state.id, 1}));
    // The repair keeps a shader that can't be found, so it is the draw that fails. The causes are
    // then taken away one by one, and the draw passes once shader, target and streams are all in
    // order.
    EXPECT_FALSE(Takes(SVGA_CMD_DRAW, {kCid, 1, 0, 1}));
    EXPECT_TRUE(Takes(SVGA_CMD_SET_SHADER, {kCid, 1, kNone}));
    EXPECT_FALSE(Takes(SVGA_CMD_DRAW, {kCid, 1, 0, 1}));  // a buffer is no target
    EXPECT_TRUE(Takes(SVGA_CMD_SET_RENDER_TARGET, {kCid, 2, kNone, 0, 0}));
    EXPECT_TRUE(Takes(SVGA_CMD_SET_STREAMS, {kCid, 1, buffer.sid, 16, 0}));
    EXPECT_TRUE(Takes(SVGA_CMD_DRAW, {kCid, 1, 0, 1}));
}

}  // namespace
