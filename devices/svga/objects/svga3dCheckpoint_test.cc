/*
 * Saves the SVGA device into a TestCheckpoint, powers it off and on again, restores it and looks
 * at what came back. DefineObjects supplies contexts, shaders and surfaces for the tests without
 * guest-backed objects, while the later tests set up object tables or a screen target instead. The
 * refusal tests alter one saved item at a time and compare the result code. Saving must come
 * before Restore, which tears the running device down, so anything needed afterwards has to be in
 * the checkpoint or a local copy.
 */
#include "devices/svga/objects/svga3dCheckpoint.h"

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/memory/svgaOTable.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/objects/svgaHB.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svga3dGuest.h"
#include "qev/checkpoint/testing/testCheckpoint.h"

namespace {

// Versions without guest-backed objects: the first saves the objects without their numbers.
const char* const kVersions[] = {"virtualHW.version = 7\n", "virtualHW.version = 9\n"};

class SVGA3dCheckpointTest : public svga3dGuest::Guest {
  protected:
    // Restores into a freshly powered device. The restoring mode must be set before PowerOn3D,
    // because power-on code asks for it: SVGA3dCaps_Init, for one, then leaves the guest's
    // capabilities to the checkpoint. The scope lasts until the restore has returned.
    int32_t Restore(TestCheckpoint& checkpoint, const std::string& settings) {
        TearDown();
        const CheckpointModeScope restoring(CHECKPOINT_MODE_RESTORING);
        PowerOn3D(settings);
        return checkpoint.Restore("SVGA");
    }
};

SVGASurfaceEntry Describe(uint32_t format, Svga3dExtent extent, uint32_t levels,
                          uint64_t flags = 0) {
    SVGASurfaceEntry desc = {.format = format, .numMipLevels = levels, .extent = extent};
    desc.SetFlags(flags);
    SVGASurface_NormalizeDesc(&desc, SVGA_DESC_BINDS | SVGA_DESC_VOLUME);
    return desc;
}

// A context with everything set, two shaders, and surfaces of several kinds.
void DefineObjects() {
    // Held until the function returns, so the lock is free again when the caller starts saving.
    const SVGAUserLockScope lock;
    const SVGASurface* const target =
        SVGAHB_DefineSurface(5, Describe(SVGA3D_A8R8G8B8, {16, 8, 1}, 3));
    // A failed ASSERT returns from the function it stands in, which is why this helper has to be
    // void.
    ASSERT_NE(target, nullptr);
    // A recognisable fill, so that the test can tell restored surface memory from fresh memory.
    memset(SVGAHB_SurfaceMemory(*target), 0x5A, target->mobBytes);
    ASSERT_NE(SVGAHB_DefineSurface(6, Describe(SVGA3D_DXT1, {8, 8, 1}, 2, SVGA3D_SURFACE_CUBEMAP)),
              nullptr);
    // 0x7FFF is the last surface ID, as maxSurfaceIDs is 0x8000.
    ASSERT_NE(SVGAHB_DefineSurface(0x7FFF, Describe(SVGA3D_BUFFER, {100, 1, 1}, 1)), nullptr);

    SVGA3dContext* const context = SVGAHB_DefineContext(200);
    ASSERT_NE(context, nullptr);
    // The high slots, such as light 7 and texture stage 31, catch a loop that stops short of an
    // array's end. Fractions like 0.25 and 0.5 are exact in binary, so the tests may compare them
    // with plain equality.
    context->state.renderStates[SVGA3D_RS_FOG_COLOR] = 0x123456;
    context->state.lights[7].data.range = 0.25;
    context->state.clipPlanes[5] = {1, 2, 3, 4};
    context->state.transforms[14][3] = {5, 6, 7, 8};
    context->state.textureStages[31][SVGA3D_TS_MIP_FILTER] = 2;
    context->state.constants[SVGA_LEGACY_PIXEL].floats[255] = {0.5, 0, 0, -1};
    context->state.constants[SVGA_LEGACY_VERTEX].ints[3] = {-1, 2, 3, 4};
    context->state.constants[SVGA_LEGACY_PIXEL].bools[15] = 1;
    // Level 1 of surface 5 becomes a render target, which is where the SVGA_SURFACE_TARGET state
    // expected after the restore comes from.
    SVGA3dContext_BindTarget(context, SVGA3D_RT_COLOR0, {5, 0, 1});
    SVGA3dContext_BindTexture(context, 2, 6);
    const uint32_t code[] = {0xFFFE0200, 0x0000FFFF};
    // IDs 4999 and 0 sit at the ends of the range: the refusal test below shows that 5000 is not
    // accepted.
    ASSERT_NE(SVGAHB_DefineShader(4999, SVGA3D_SHADERTYPE_VS, 200, code), nullptr);
    ASSERT_NE(SVGAHB_DefineShader(0, SVGA3D_SHADERTYPE_PS, 200, code), nullptr);
    SVGA3dContext_BindShader(context, SVGA_LEGACY_VERTEX,
                             SVGAHB_LookupShaderSlot(4999, SVGA3D_SHADERTYPE_VS, 200));
    // A second context lets the refusal test give two saved contexts the same ID.
    ASSERT_NE(SVGAHB_DefineContext(201), nullptr);
}

TEST_F(SVGA3dCheckpointTest, KeepsWhatOnlyTheHostHas) {
    for (const std::string settings : kVersions) {
        SCOPED_TRACE(settings);
        PowerOn3D(settings);
        // Without guest-backed objects the contents live in the host alone, so the checkpoint is
        // their only way across the power cycle.
        ASSERT_FALSE(svgaUser.gbObjects);
        DefineObjects();
        TestCheckpoint checkpoint;
        ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);

        ASSERT_EQ(Restore(checkpoint, settings), CHECKPOINT_DONE);
        const SVGA3dContext* const context = SVGA3dContext_Lookup(200);
        ASSERT_NE(context, nullptr);
        EXPECT_EQ(context->state.lights[7].data.range, 0.25);
        EXPECT_EQ(context->textureIds[2], 6u);
        EXPECT_EQ(context->state.constants[SVGA_LEGACY_PIXEL].floats[255][0], 0.5);
        EXPECT_EQ(SVGAHB_GetShaderName(context->shaderKeys[SVGA_LEGACY_VERTEX]).shaderId, 4999u);
        EXPECT_TRUE(SVGASurface_Lookup(5)->state & SVGA_SURFACE_TARGET);
        // Byte 100 lies in the first level, which takes 16 * 8 * 4 = 512 bytes.
        EXPECT_EQ(SVGAHB_SurfaceMemory(*SVGASurface_Lookup(5))[100], 0x5A);
        // Saving the restored device once more and comparing whole checkpoints catches saved state
        // that the single expectations above do not look at.
        TestCheckpoint again;
        ASSERT_EQ(again.Save("SVGA"), CHECKPOINT_DONE);
        EXPECT_EQ(again, checkpoint);
    }
}

TEST_F(SVGA3dCheckpointTest, RefusesImpossibleObjects) {
    // The older version saves objects without their numbers, and several cases below overwrite
    // just those.
    const std::string settings = kVersions[1];
    PowerOn3D(settings);
    DefineObjects();
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    // Each row replaces one saved value. Setting the second svgaCid to 200 or the second svgaSid
    // to 5 makes a duplicate of the first. The width case breaks the mip chain: level 1 of a
    // surface 16 wide must be 8 wide, not 9. The dataLen of 100 matches none of that surface's
    // levels, which take 512, 128 and 32 bytes. The rows expecting CHECKPOINT_DONE mark values
    // that look odd but are accepted.
    static const struct {
        CheckpointItem item;
        uint32_t value;
        int32_t result;
    } kCases[] = {
        {{"svgaCid", 0}, 256, CHECKPOINT_IO_ERROR},
        {{"svgaCid", 1}, 200, CHECKPOINT_IO_ERROR},
        {"numContexts", 257, CHECKPOINT_IO_ERROR},
        {{"numRS", 0}, 150, CHECKPOINT_DONE},
        {{"numLights", 0}, 9, CHECKPOINT_IO_ERROR},
        {{"numTextureStages", 0}, 33, CHECKPOINT_IO_ERROR},
        {{"shaderProgSize", 0, 1}, 0x40000000, CHECKPOINT_IO_ERROR},
        {{"shaderProgId", 0, 1}, 5000, CHECKPOINT_IO_ERROR},
        {{"svgaSid", 1}, 5, CHECKPOINT_IO_ERROR},
        {{"surfaceFormat", 0}, 0, CHECKPOINT_DONE},  // no surface
        {{"surfaceFormat", 0}, 5000, CHECKPOINT_IO_ERROR},
        {{"numMipLevels", 1, 4}, 1, CHECKPOINT_IO_ERROR},
        {{"numMipLevels", 0, 0}, 0xFFFFFFFF, CHECKPOINT_IO_ERROR},
        {{"width", 0, 1}, 9, CHECKPOINT_IO_ERROR},
        {{"dataLen", 0}, 100, CHECKPOINT_IO_ERROR},
    };
    for (const auto& [item, value, result] : kCases) {
        SCOPED_TRACE(std::string(item.name) + " " + std::to_string(value));
        // A fresh copy for each row keeps the damage of earlier rows out of the result.
        TestCheckpoint damaged = checkpoint;
        // Guards against a row whose item is not in the checkpoint, which would test nothing.
        ASSERT_TRUE(damaged.Has(item));
        damaged.Set(item, value);
        EXPECT_EQ(Restore(damaged, settings), result);
    }
    TestCheckpoint damaged = checkpoint;
    // Read as a record of SVGA3dCaps_BuildRecord, a length of 503 leaves 501 words after the two
    // header words, an odd number that cannot be split into pairs.
    damaged.Set("svga3dCapabilitiesHeader", std::array<uint32_t, 2>{503, 0x100});
    EXPECT_EQ(Restore(damaged, settings), CHECKPOINT_IO_ERROR);
}

// Checkpoints of old have the capabilities in the FIFO alone.
TEST_F(SVGA3dCheckpointTest, FindsCapabilitiesWhereTheyAre) {
    const std::string settings = kVersions[1];
    PowerOn3D(settings);
    // These registers hold byte offsets while the array is indexed by words, hence the factor 4.
    // Starting the command area behind all registers leaves the capability block inside the FIFO,
    // and equal NEXT_CMD and STOP mean an empty queue.
    svgaUser.fifo[SVGA_FIFO_MIN] = SVGA_FIFO_REGISTERS * 4;
    svgaUser.fifo[SVGA_FIFO_MAX] = 0x10000;
    svgaUser.fifo[SVGA_FIFO_NEXT_CMD] = svgaUser.fifo[SVGA_FIFO_STOP] = SVGA_FIFO_REGISTERS * 4;
    Set(SVGA_REG_CONFIG_DONE, 1);
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    // Copied by value, since each power cycle resets svga3dGuestCaps.
    const SVGA3dCaps caps = svga3dGuestCaps.guest;

    checkpoint.Erase("svga3dCapabilitiesHeader");
    // A record has two header words and then pairs of index and value, so capability i has its
    // index at word 2 + 2 * i and its value at word 3 + 2 * i.
    checkpoint.Set({"FIFO", SVGA_FIFO_3D_CAPS + 3 + 2 * SVGA3D_CAP_MAX_TEXTURE_WIDTH}, 1234u);
    ASSERT_EQ(Restore(checkpoint, settings), CHECKPOINT_DONE);
    EXPECT_EQ(SVGA3d_GetDevCap(SVGA3D_CAP_MAX_TEXTURE_WIDTH), 1234u);

    // Word 1 of the record is its type. With that zeroed the record no longer counts, so the 1234
    // still lying in the FIFO must be ignored and the original capabilities come back.
    checkpoint.Set({"FIFO", SVGA_FIFO_3D_CAPS + 1}, 0u);
    ASSERT_EQ(Restore(checkpoint, settings), CHECKPOINT_DONE);
    EXPECT_EQ(svga3dGuestCaps.guest, caps);
}

TEST_F(SVGA3dCheckpointTest, KeepsTheGuestsTables) {
    const std::string settings = "virtualHW.version = 16\n";
    PowerOn3D(settings);
    ASSERT_TRUE(svgaUser.gbObjects);
    {
        // The inner block releases the lock before the checkpoint is saved.
        const SVGAUserLockScope lock;
        SVGAOTable_Set(SVGA_OTABLE_SURFACE, 16, 4096, SVGA_MOB_RANGE);
        SVGAOTable_Set(SVGA_OTABLE_DXCONTEXT, 17, 800, SVGA_MOB_PT_0);
    }
    TestCheckpoint checkpoint;
    ASSERT_EQ(checkpoint.Save("SVGA"), CHECKPOINT_DONE);
    ASSERT_EQ(Restore(checkpoint, settings), CHECKPOINT_DONE);
    // The table was set by size in bytes: 4096 bytes at 64 bytes an entry give 64 entries.
    EXPECT_EQ(SVGAOTable_Get(SVGA_OTABLE_SURFACE).numEntries, 64u);
    EXPECT_EQ(SVGAOTable_Get(SVGA_OTABLE_DXCONTEXT).base, 17u);
    // A table that was not set before saving must not appear after the restore.
    EXPECT_FALSE(SVGAOTable_Get(SVGA_OTABLE_MOB).IsSet());
    EXPECT_EQ(SVGA3d_GetDevCap(SVGA3D_CAP_3D), 1u);

    static const struct {
        CheckpointItem item;
        uint32_t value;
        int32_t result;
    } kCases[] = {
        {"svgaOTableMax", 7, CHECKPOINT_IO_ERROR},
        {{"otablePTDepth", 1}, SVGA_MOB_HOST, CHECKPOINT_IO_ERROR},
        {{"otableBase", 1}, 0xFFFFFFFF, CHECKPOINT_IO_ERROR},
        {"gartBarOffset", 1, CHECKPOINT_IO_ERROR},
    };
    for (const auto& [item, value, result] : kCases) {
        SCOPED_TRACE(std::string(item.name));
        TestCheckpoint damaged = checkpoint;
        damaged.Set(item, value);
        EXPECT_EQ(Restore(damaged, settings), result);
    }
}

// Drivers that arrange displays in registers and then define screen targets.
class SVGA3dResume : public svga3dDriver::Driver<svga3dGuest::Guest> {};

TEST_F(SVGA3dResume, LeavesScreenTargets) {
    constexpr uint32_t kSide = 64;
    const std::string settings = "virtualHW.version = 16\nmemsize = 64\n";
    PowerOn3D(settings);
    // The display arrangement in registers comes first, so that the test can show the later screen
    // target still in charge after a resume.
    Set(SVGA_REG_NUM_GUEST_DISPLAYS, 1);
    StartDriver();
    const auto picture = DefineSurface({.format = SVGA3D_X8R8G8B8,
                                        .extent = {kSide, kSide, 1},
                                        .flags = SVGA3D_SURFACE_SCREENTARGET});
    Put(SVGA_CMD_DEFINE_SCREEN_TARGET, {0, kSide, kSide, 0, 0, 1, 0});
    Put(SVGA_CMD_BIND_SCREEN_TARGET, {0, picture.sid, 0, 0});
    // The commands must have completed before the first suspend, or there would be no screen
    // target to keep.
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    // The second round suspends a device that has itself been resumed, which catches state that
    // survives only once.
    for (int i = 0; i < 2; i++) {
        Suspend("mks.enable3d = TRUE\n" + settings);
        // Declared inside the loop so that the lock is dropped before the next Suspend.
        const SVGAUserLockScope lock;
        const SVGAScreen* const screen = SVGAScreen_Get(0);
        ASSERT_NE(screen, nullptr);
        EXPECT_EQ(screen->type, SVGAScreenType::ScreenTarget);
        EXPECT_EQ(screen->target.image.surfaceId, picture.sid);
    }
}

}  // namespace
