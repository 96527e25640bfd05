// Surfaces as a driver uses them: memory of scattered pages behind them, what each side has drawn
// on its way to the other, and screens that show them.
#include "devices/svga/objects/svgaSurface.h"

#include <numeric>

#include "devices/svga/cmd/svgaCmdReader.h"
#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/memory/svgaTransfer.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svgaConfig.h"
#include "devices/svga/testing/svga3dGuest.h"
#include "mks/main/mksThread.h"

// No MKS thread runs.
bool MKSThread_RunLater(PollCallbackFn, void*, int64_t) { return false; }
bool MKSThread_Cancel(PollCallbackFn, void*) { return false; }

namespace {

using Words = std::vector<uint32_t>;
constexpr auto Done = SVGACmdStatus::Done;
constexpr auto Refused = SVGACmdStatus::Refused;

constexpr uint32_t kTables = 0x100;       // pages, one for each table
constexpr uint32_t kPageNumbers = 0x110;  // of memory objects, a page each
// Gaps between the pages make sure that an object's memory is never one contiguous run.
constexpr uint32_t kObjects = 0x120;      // their pages; every other one
constexpr uint32_t kPagesOfObject = 4;

constexpr uint32_t kSid = 3;
// At 4 bytes a pixel this is 4096 bytes, a quarter of a memory object.
constexpr uint32_t kSide = 32;  // of a surface, in pixels

// A guest with guest-backed objects and empty tables. Tests hold the locks of a command's
// execution all the time and give them up through Unlocked for whatever else the machine does.
// Pages are placed by fixed formulas, so a test can find any byte of an object without asking the
// adapter.
class Surfaces : public svga3dGuest::Guest {
  protected:
    void SetUp() override { PowerOnGuestBacked("mks.enable3d = TRUE\n"); }

    // The frame after CONFIG_DONE has to run before guest-backed objects are there. The locks are
    // taken only after it, as every RunFrame here runs without them.
    void PowerOnGuestBacked(const std::string& settings) {
        PowerOn("virtualHW.version = 16\nsvga.enableScreenDMA = TRUE\n" + settings);
        SetMode(640, 480, 32);
        Set(SVGA_REG_CONFIG_DONE, 1);
        RunFrame();
        ASSERT_TRUE(svgaUser.gbObjects);
        locks_ = std::make_unique<Locks>();
        // Each table gets one page and zero valid bytes, so its entries all start free.
        for (uint32_t type = 0; type < SVGA_OTABLE_VADECODER; type++) {
            ASSERT_EQ(Run(SVGA_CMD_SET_OTABLE_64,
                          {type, kTables + type, 0, kPageSize, 0, SVGA_MOB_RANGE}),
                      Done);
        }
    }
    void TearDown() override {
        // The locks must be gone before the base class takes the machine down.
        locks_.reset();
        Guest::TearDown();
    }

    // As the adapter's thread runs commands.
    static SVGACmdStatus Run(uint32_t id, Words words) {
        // The command's length in bytes goes in front, without counting itself: {3} becomes {4,
        // 3}.
        words.insert(words.begin(), static_cast<uint32_t>(words.size() * sizeof(uint32_t)));
        // The queue is selected just for the command and set to None again, so nothing that
        // follows is taken for part of it.
        SVGAFence_SelectQueue(SVGAFenceQueue::Fifo);
        const SVGACmdStatus status = SVGACmdReader_Run(SVGACmdReader_Find(id), id, words);
        SVGAFence_SelectQueue(SVGAFenceQueue::None);
        return status;
    }
    // Whatever the thread does between commands.
    template <typename Function>
    void Unlocked(Function function) {
        // The function may run frames or touch the guest's registers, which the tests do without
        // these locks. They are taken again before the next command.
        locks_.reset();
        function();
        locks_ = std::make_unique<Locks>();
    }

    static uint32_t PageOf(uint32_t mobid, uint32_t i) {
        // Object 1 starts at page 0x120 + 4 * 2 = 0x128 and goes on with 0x12A, 0x12C and 0x12E.
        return kObjects + (mobid * kPagesOfObject + i) * 2;
    }
    // Writes the four page numbers as 32-bit values before the command, because the object is
    // defined by the page that lists them. The id must be one that is still free.
    static void DefineMob(uint32_t mobid) {
        for (uint32_t i = 0; i < kPagesOfObject; i++) {
            Poke((kPageNumbers + mobid) * kPageSize + i * 4, PageOf(mobid, i));
        }
        ASSERT_EQ(Run(SVGA_CMD_DEFINE_MOB_64,
                      {mobid, SVGA_MOB_PT_1, kPageNumbers + mobid, 0, kPagesOfObject * kPageSize}),
                  Done);
    }
    // The offset picks the page first and then the place in it: byte 4100 of object 0 is byte 4 of
    // page 0x122. A value that crosses a page's end can't be written with one Poke.
    static uint64_t AddressOf(uint32_t mobid, uint32_t offset) {
        return uint64_t{PageOf(mobid, offset / kPageSize)} * kPageSize + offset % kPageSize;
    }
    // Writes all 16 KiB, more than a surface of 32 x 32 pixels uses.
    static void Fill(uint32_t mobid, uint32_t value) {
        for (uint32_t offset = 0; offset < kPagesOfObject * kPageSize; offset += 4) {
            Poke(AddressOf(mobid, offset), value);
        }
    }

    static SVGACmdStatus Define(uint32_t sid, uint32_t flags, uint32_t format,
                                Svga3dExtent extent) {
        // One mip level, no samples and one array element. The new surface has no memory until a
        // bind command gives it some.
        return Run(SVGA_CMD_DEFINE_GB_SURFACE_2,
                   {sid, flags, format, 1, 0, 0, extent.width, extent.height, extent.depth, 1, 0});
    }
    // A surface of 32 x 32 pixels with the first memory object behind it.
    static SVGASurface* DefineBound(uint32_t flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE |
                                                     SVGA3D_SURFACE_BIND_RENDER_TARGET) {
        DefineMob(0);
        // Left unbound, for the tests that change the memory behind the surface or need a place
        // for copies.
        DefineMob(1);
        EXPECT_EQ(Define(kSid, flags, SVGA3D_X8R8G8B8, {kSide, kSide, 1}), Done);
        EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kSid, 0}), Done);
        return SVGASurface_Get(kSid);
    }

    // A legacy context that has bound the surface.
    static SVGA3dContext* DefineContextWithTexture() {
        constexpr uint32_t kContextMob = 2;
        // The context needs memory of its own, apart from objects 0 and 1 that belong to the
        // surface.
        DefineMob(kContextMob);
        EXPECT_EQ(Run(SVGA_CMD_DEFINE_GB_CONTEXT, {0}), Done);
        EXPECT_EQ(Run(SVGA_CMD_BIND_GB_CONTEXT, {0, kContextMob, 0}), Done);
        EXPECT_EQ(Run(SVGA_CMD_SET_TEXTURE_STATES, {0, 0, SVGA3D_TS_BOUND_TEXTURE, kSid}), Done);
        return SVGA3dContext_Get(0);
    }
    // The guest changes its table by itself, after the adapter has dropped its record.
    template <typename Value>
    static void ChangeEntry(size_t offset, const Value& value) {
        // Evicting comes first, so that the adapter reads the changed entry when it next needs the
        // surface. Pointers to the record from before are no longer good.
        SVGASurface_Evict(kSid);
        Poke((kTables + SVGA_OTABLE_SURFACE) * kPageSize + kSid * sizeof(SVGASurfaceEntry) + offset,
             value);
    }

    // Reads what the renderer has, without realizing the surface first, so a test sees whether an
    // earlier step brought the contents there.
    static uint32_t HostPixel(const SVGASurface& surface, uint32_t x, uint32_t y) {
        const MKSLockScope lock;
        return ReadPixel(surface.hostSid, x, y);
    }
    static uint32_t ShownPixel(uint32_t screen, uint32_t x, uint32_t y) {
        const MKSLockScope lock;
        // The compositor's number is one above the guest's screen. The top byte isn't part of the
        // colour and is masked off.
        return ReadPixel(SWBScreenComp_GetPresentSurface(static_cast<int32_t>(screen + 1)), x, y) &
               0xFFFFFF;
    }
    // For formats of 4 bytes a pixel, with the MKS lock held by the caller. Rows are found by the
    // renderer's pitch, which may be longer than the pixels need.
    static uint32_t ReadPixel(uint32_t hostSid, uint32_t x, uint32_t y) {
        MKSRenderImageMap map;
        mksRenderOps.active.MapImage({hostSid, 0, 0}, MKS_MAP_READ, &map);
        uint32_t pixel;
        memcpy(&pixel, map.data + y * map.rowPitch + x * sizeof pixel, sizeof pixel);
        mksRenderOps.active.UnmapImage(&map);
        return pixel;
    }
    // The renderer draws.
    static void HostFill(SVGASurface* surface, uint32_t color) {
        ASSERT_TRUE(SVGASurface_Realize(surface));
        // Tells the adapter that the renderer's copy is about to be the newer one. Without it a
        // readback or release would have no reason to write the colour to guest memory.
        SVGASurface_HostWrites({surface, 0, 0});
        const MKSLockScope lock;
        mksRenderOps.active.FillRect({surface->hostSid, 0, 0}, color, {0, 0, kSide, kSide});
    }

  private:
    struct Locks {
        // Members are made in this order and destroyed in reverse, so the user lock is taken last
        // and released first.
        MKSGLLockScope gl;
        SVGAUserLockScope user;
    };
    std::unique_ptr<Locks> locks_;
};

// ---- Contents ----------------------------------------------------------------------------------

TEST_F(Surfaces, GoToTheRendererAndBack) {
    // Follows one pixel both ways: up with the first realization, up again by an update of a box,
    // and back only when the guest asks.
    SVGASurface* const surface = DefineBound();
    ASSERT_NE(surface, nullptr);
    const uint32_t offset = (31 * kSide + 5) * 4;  // in another page than the first
    Poke(AddressOf(0, offset), 0x112233u);
    ASSERT_TRUE(SVGASurface_Realize(surface));
    EXPECT_EQ(HostPixel(*surface, 5, 31), 0x112233u);

    Poke(AddressOf(0, offset), 0x445566u);
    // Changed without telling the adapter and outside the box of the next update, so the renderer
    // must still have 0 there.
    Poke(AddressOf(0, 0), 0x77u);
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 4, 31, 0, 8, 1, 1}), Done);
    EXPECT_EQ(HostPixel(*surface, 5, 31), 0x445566u);
    EXPECT_EQ(HostPixel(*surface, 0, 0), 0u);
    // The box starts at row 31, and two rows would reach 33 of 32.
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 4, 31, 0, 8, 2, 1}), Refused);
    // The surface has a single level, so level 1 doesn't exist.
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 1, 0, 0, 0, 1, 1, 1}), Refused);

    HostFill(surface, 0xAABBCC);
    // Drawing alone doesn't touch guest memory; the readback below does.
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, offset)), 0x445566u);
    EXPECT_EQ(Run(SVGA_CMD_READBACK_GB_SURFACE, {kSid}), Done);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, offset)), 0xAABBCCu);

    HostFill(surface, 0x1);
    // The guest gives up the contents, so the release that follows must not write the 1 back over
    // 0xAABBCC.
    EXPECT_EQ(Run(SVGA_CMD_INVALIDATE_GB_SURFACE, {kSid}), Done);
    SVGASurface_ReleaseHost(surface);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, offset)), 0xAABBCCu);
}

TEST_F(Surfaces, LeaveContextsThatTheyDontFit) {
    DefineBound();
    SVGA3dContext* const context = DefineContextWithTexture();
    ASSERT_NE(context, nullptr);
    // The surface stays valid but loses its binding as a shader resource. The context must let go
    // of it while the surface itself lives on.
    ChangeEntry(offsetof(SVGASurfaceEntry, flagsLow), uint32_t{SVGA3D_SURFACE_BIND_RENDER_TARGET});
    EXPECT_TRUE(SVGA3dContext_Prepare(context, SVGA3D_PREPARE_TEXTURES));
    EXPECT_EQ(context->textureIds[0], kSVGA3dNoId);
    EXPECT_NE(SVGASurface_Get(kSid), nullptr);
}

TEST_F(Surfaces, LeaveScreensThatTheyDontFit) {
    constexpr uint32_t kScreen = 1;
    DefineBound(SVGA3D_SURFACE_SCREENTARGET);
    ASSERT_EQ(Run(SVGA_CMD_DEFINE_SCREEN_TARGET, {kScreen, kSide, kSide, 0, 0, 0, 0}), Done);
    ASSERT_EQ(Run(SVGA_CMD_BIND_SCREEN_TARGET, {kScreen, kSid, 0, 0}), Done);
    ASSERT_NE(SVGAScreen_Get(kScreen)->surface, kSVGA3dNoId);
    // Still a valid screen target, but 8 x 8 pixels don't cover a screen of 32 x 32, so the
    // refresh has to unbind it.
    ChangeEntry(offsetof(SVGASurfaceEntry, extent), Svga3dExtent{8, 8, 1});
    SVGAScreen_RefreshTargets();
    EXPECT_EQ(SVGAScreen_Get(kScreen)->surface, kSVGA3dNoId);
    // An update of a screen that has lost its surface is still accepted, and must not bring the
    // surface back.
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_SCREEN_TARGET, {kScreen, 0, 0, kSide, kSide}), Done);
    EXPECT_EQ(SVGAScreen_Get(kScreen)->surface, kSVGA3dNoId);
    EXPECT_EQ(SVGAScreen_Get(kScreen)->target.image.surfaceId, kSVGA3dNoId);
}

// Each side has something that the other hasn't.
TEST_F(Surfaces, KeepWhatIsAroundAnUpdate) {
    constexpr uint32_t kGuest = 0x112233, kHost = 0xAABBCC, kNext = 0x445566;
    SVGASurface* const surface = DefineBound();
    const auto updatePixel = [&](uint32_t mobid) {
        Poke(AddressOf(mobid, 0), kGuest);
        EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 0, 0, 0, 1, 1, 1}), Done);
    };
    // The renderer is ahead with all pixels and the guest then updates one. After the release
    // memory must have the guest's pixel at offset 0 and the renderer's at offset 4.
    HostFill(surface, kHost);
    updatePixel(0);
    SVGASurface_ReleaseHost(surface);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, 0)), kGuest);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, 4)), kHost);

    ASSERT_TRUE(SVGASurface_Realize(surface));
    Fill(1, kNext);
    // New memory makes the whole surface out of date. Updating one pixel mustn't pass for a full
    // upload, so its neighbour is expected to come from object 1 as well.
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kSid, 1}), Done);
    updatePixel(1);
    EXPECT_EQ(HostPixel(*surface, 0, 0), kGuest);
    EXPECT_EQ(HostPixel(*surface, 1, 0), kNext);
}

TEST_F(Surfaces, OfScreensAreTexturesOfWhatTheGuestHasDrawn) {
    const SVGASurface* const surface =
        DefineBound(SVGA3D_SURFACE_SCREENTARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE);
    SVGA3dContext* const context = DefineContextWithTexture();
    ASSERT_NE(context, nullptr);
    // One round would pass with just the first upload; the later colours show that each update
    // reaches a texture that is already in use.
    for (const uint32_t color : {0x112233u, 0x445566u, 0x778899u}) {
        Poke(AddressOf(0, 0), color);
        EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 0, 0, 0, 1, 1, 1}), Done);
        ASSERT_TRUE(SVGA3dContext_Prepare(context, SVGA3D_PREPARE_TEXTURES));
        EXPECT_EQ(HostPixel(*surface, 0, 0), color);
    }
}

// A command that needs more surfaces than the adapter's memory holds mustn't wait for ever.
TEST_F(Surfaces, OfOneCommandMayNeedMoreThanThereIs) {
    constexpr uint32_t kOther = kSid + 1;
    SVGASurface* const surface = DefineBound();
    EXPECT_EQ(Define(kOther, SVGA3D_SURFACE_BIND_SHADER_RESOURCE, SVGA3D_X8R8G8B8, {32, 32, 1}),
              Done);
    SVGASurface* const other = SVGASurface_Get(kOther);
    // Two surfaces of 4 KiB need 8, so the second can't be had within the limit of 6.
    svgaUser.shared->Set(SVGA_REG_SUGGESTED_GBOBJECT_MEM_SIZE_KB, 6);  // each has 4 KiB
    int tries = 0;
    // Each failure flushes and tries both again. The bound allows two flushes; after that both
    // must be realized at once, over the limit if need be.
    while (!SVGASurface_MakeReady(surface) || !SVGASurface_MakeReady(other)) {
        ASSERT_LT(++tries, 3);
        SVGA3d_FlushSurfaces();
    }
    EXPECT_TRUE(surface->IsRealized() && other->IsRealized());
}

TEST_F(Surfaces, ShowOtherMemoryBeforeTheyAreUsedAgain) {
    SVGASurface* const surface = DefineBound();
    Fill(0, 1);
    Fill(1, 2);
    ASSERT_TRUE(SVGASurface_Realize(surface));
    // Binding other memory must lead to an upload at the next realization, though the surface was
    // already realized.
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kSid, 1}), Done);
    ASSERT_TRUE(SVGASurface_Realize(surface));
    EXPECT_EQ(HostPixel(*surface, 9, 9), 2u);

    HostFill(surface, 3);
    // The command binds only if the surface has the memory named first. It has object 1 and not 0,
    // so the command succeeds and changes nothing.
    EXPECT_EQ(Run(SVGA_CMD_COND_BIND_GB_SURFACE, {kSid, 0, 0, SVGA_REBIND_READBACK}),
              Done);  // has another
    EXPECT_EQ(surface->backingMob, 1u);
    // The condition holds this time. The renderer's 3 goes back to object 1 before object 0 takes
    // its place, and the next realization shows the 1 that object 0 was filled with.
    EXPECT_EQ(Run(SVGA_CMD_COND_BIND_GB_SURFACE, {kSid, 1, 0, SVGA_REBIND_READBACK}), Done);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(1, 0)), 3u);
    ASSERT_TRUE(SVGASurface_Realize(surface));
    EXPECT_EQ(HostPixel(*surface, 9, 9), 1u);
    EXPECT_EQ(Run(SVGA_CMD_COND_BIND_GB_SURFACE, {kSid, 0, 1, 3}), Refused);

    // The guest's entry follows when someone reads it.
    EXPECT_EQ(Peek<SVGASurfaceEntry>((kTables + SVGA_OTABLE_SURFACE) * kPageSize + kSid * 64).mobid,
              kSVGA3dNoId);
    EXPECT_EQ(SVGAOTable_GetEntry<SVGASurfaceEntry>(kSid)->mobid, 0u);
}

TEST_F(Surfaces, SurviveWhateverTakesThemOutOfTheRenderer) {
    SVGASurface* surface = DefineBound();
    uint32_t color = 1;
    // Each of these takes the surface from the renderer in its own way. A new colour for each
    // round shows that the contents really were saved this time and aren't left from the round
    // before.
    for (void (*const take)() : {SVGA3d_BeforeRendererChange, SVGA3d_InvalidateAll,
                                 SVGA3d_FlushSurfaces, SVGASurface_EvictAll}) {
        HostFill(surface, ++color);
        take();
        // Fetched again, because evicting everything drops the record that the old pointer named.
        surface = SVGASurface_Get(kSid);
        ASSERT_NE(surface, nullptr);
        EXPECT_FALSE(surface->IsRealized());
        ASSERT_TRUE(SVGASurface_Realize(surface));
        EXPECT_EQ(HostPixel(*surface, 1, 1), color);
    }
    HostFill(surface, ++color);
    // Stunning for a checkpoint must put the renderer's contents into guest memory, as that is
    // what is read right after it.
    SVGA3d_CheckpointPhase(CHECKPOINT_MODE_STUNNING);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, 0)), color);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_GB_SURFACE, {kSid}), Done);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_GB_SURFACE, {kSid}), Refused);
    EXPECT_EQ(SVGASurface_CountRealized(), 0u);
}

// A driver fills the same buffer again and again, with another memory object each time.
TEST_F(Surfaces, BuffersKeepTheirRenderersSurfaceForEachMemory) {
    DefineMob(0);
    DefineMob(1);
    // 4096 bytes of vertices, which fit in the first page of a memory object.
    ASSERT_EQ(Define(kSid, SVGA3D_SURFACE_BIND_VERTEX_BUFFER, SVGA3D_BUFFER, {4096, 1, 1}), Done);
    SVGASurface* const surface = SVGASurface_Get(kSid);
    std::array<uint32_t, 2> hostSids = {};
    for (uint32_t i = 0; i < 6; i++) {
        ASSERT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kSid, i % 2}), Done);
        // A bind puts away the renderer's surface of the old memory, even if one for the new
        // memory is kept.
        EXPECT_FALSE(surface->IsRealized());
        ASSERT_TRUE(SVGASurface_Realize(surface));
        // The first two rounds make one surface for each object. Rounds 2 to 5 must find those
        // again instead of making new ones.
        if (i >= 2) {
            EXPECT_EQ(surface->hostSid, hostSids[i % 2]);
        }
        hostSids[i % 2] = surface->hostSid;
    }
    // The one put away counts as realized too. Destroying object 0 frees the surface kept for it,
    // and destroying the guest's surface frees the other.
    EXPECT_EQ(SVGASurface_CountRealized(), 2u);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_MOB, {0}), Done);
    EXPECT_EQ(SVGASurface_CountRealized(), 1u);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_GB_SURFACE, {kSid}), Done);
    EXPECT_EQ(SVGASurface_CountRealized(), 0u);
}

// ---- Memory objects and tables -----------------------------------------------------------------

TEST_F(Surfaces, MemoryObjectsHaveTheirLimits) {
    const uint32_t maxBytes = svgaUser.shared->Get(SVGA_REG_MOB_MAX_SIZE);
    // Pairs on either side of a limit. A page lists 1024 numbers of 32 bits or 512 of 64, so one
    // byte more than that many pages is refused. An empty object must have base 1 and size 0, and
    // a page table may not start at page 0.
    const struct {
        uint32_t mobid, format, base, sizeInBytes;
        bool isValid;
    } kCases[] = {
        {1, SVGA_MOB_PT_0, 5, 4096, true},
        {1, SVGA_MOB_PT_0, 5, 4097, false},
        {1, SVGA_MOB_PT_0, 0, 4096, false},
        {kSVGA3dNoId, SVGA_MOB_PT_0, 5, 4096, false},
        {1, SVGA_MOB_PT_1, 5, 1024 * 4096, true},
        {1, SVGA_MOB_PT_1, 5, 1024 * 4096 + 1, false},
        {1, SVGA_MOB_PT64_1, 5, 512 * 4096, true},
        {1, SVGA_MOB_PT64_1, 5, 512 * 4096 + 1, false},
        {1, SVGA_MOB_RANGE, 5, maxBytes, true},
        {1, SVGA_MOB_RANGE, 5, maxBytes + 1, false},
        {1, SVGA_MOB_PT_2, 5, 0, false},
        {1, SVGA_MOB_EMPTY, 1, 0, true},
        {1, SVGA_MOB_EMPTY, 2, 0, false},
        {1, SVGA_MOB_EMPTY, 1, 1, false},
        {1, 8, 5, 4096, false},
        {1, SVGA_MOB_HOST, 5, 4096, false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.format << " " << c.base << " " << c.sizeInBytes);
        // Empty entries are let through by the last argument, without which the row with
        // SVGA_MOB_EMPTY says nothing about its base and size.
        EXPECT_EQ(
            SVGAMob_ValidateEntry(c.mobid, SVGAMobEntry::Make(c.format, c.sizeInBytes, c.base),
                                  SVGAMobEmpty::Allow),
            c.isValid);
    }
}

TEST_F(Surfaces, MemoryIsMappedFromItsPageNumbers) {
    // Two levels of 64-bit numbers.
    Poke(kPageNumbers * kPageSize, uint64_t{kPageNumbers + 1});
    for (uint32_t i = 0; i < 3; i++) {
        Poke((kPageNumbers + 1) * kPageSize + i * 8, uint64_t{PageOf(9, i)});
        // Each page starts with its own index, so the mapping shows whether the pages come in the
        // right order.
        Poke(PageOf(9, i) * kPageSize, i);
    }
    // Two pages and 8 bytes, so the third page belongs to the object only in part.
    ASSERT_EQ(Run(SVGA_CMD_DEFINE_MOB_64, {7, SVGA_MOB_PT64_2, kPageNumbers, 0, 2 * kPageSize + 8}),
              Done);
    // An id that is in use can't be defined again, not even with the same words.
    EXPECT_EQ(Run(SVGA_CMD_DEFINE_MOB_64, {7, SVGA_MOB_PT64_2, kPageNumbers, 0, 2 * kPageSize + 8}),
              Refused);
    {
        const SVGAMobMapping mob = SVGAMob_Map(7, SVGA_MOB_READ_WRITE);
        ASSERT_TRUE(mob);
        EXPECT_EQ(mob.Size(), 2 * kPageSize + 8);
        EXPECT_EQ(mob.Data()[2 * kPageSize], 2);
        // A second mapping, though for reading only, has the same address while the first is held.
        EXPECT_EQ(SVGAMob_Map(7, SVGA_MOB_READ).Data(), mob.Data());
        // Offset 8192 and 9 bytes end at 8201, one byte past the object's 8200.
        EXPECT_FALSE(SVGAMob_MapRange(7, SVGA_MOB_READ, 2 * kPageSize, 9));
        // In 32 bits this sum would wrap round to 8 and seem to fit, so the range must be checked
        // without overflow.
        EXPECT_FALSE(SVGAMob_MapRange(7, SVGA_MOB_READ, UINT32_MAX, 9));
        // It is good as long as someone has it.
        EXPECT_EQ(Run(SVGA_CMD_DESTROY_MOB, {7}), Done);
        // The guest has destroyed the object, but the mapping still reaches its pages; the value
        // is looked for in guest memory below.
        mob.Data()[0] = 55;
    }
    EXPECT_EQ(Peek<uint8_t>(uint64_t{PageOf(9, 0)} * kPageSize), 55);
    // The id is gone for new mappings, even though the old one outlived it.
    EXPECT_FALSE(SVGAMob_Map(7, SVGA_MOB_READ));

    // A page number that doesn't fit in 32 bits. Defining the object still succeeds, since the
    // numbers are read only when it is mapped.
    Poke((kPageNumbers + 1) * kPageSize + 8, uint64_t{0x100000000});
    ASSERT_EQ(Run(SVGA_CMD_DEFINE_MOB_64, {7, SVGA_MOB_PT64_2, kPageNumbers, 0, 2 * kPageSize + 8}),
              Done);
    EXPECT_FALSE(SVGAMob_Map(7, SVGA_MOB_READ));
}

TEST_F(Surfaces, TablesAreCheckedSetAndGrown) {
    // No format goes with base and size 0. The rows in pairs lie on either side of a limit: 1024
    // pages against 1025 for one level of page numbers, and 0xFFFF entries of 8 bytes against
    // 0x10000. Type 8 is no table.
    const struct {
        uint32_t type, base, size, format;
        bool isValid;
    } kCases[] = {
        {SVGA_OTABLE_MOB, 0, 0, SVGA_MOB_NONE, true},
        {SVGA_OTABLE_MOB, 0, 64, SVGA_MOB_NONE, false},
        {SVGA_OTABLE_MOB, 9, 65, SVGA_MOB_RANGE, false},
        {SVGA_OTABLE_MOB, 9, 8192, SVGA_MOB_PT_0, false},
        {SVGA_OTABLE_SURFACE, 9, 1024 * 4096, SVGA_MOB_PT_1, true},
        {SVGA_OTABLE_SURFACE, 9, 1025 * 4096, SVGA_MOB_PT_1, false},
        {SVGA_OTABLE_SURFACE, 9, 4096, SVGA_MOB_PT_2, false},
        {SVGA_OTABLE_SURFACE, 0xFFFFFFFF, 4096, SVGA_MOB_PT_0, false},
        {SVGA_OTABLE_DXCONTEXT, 9, 0xFFFF * 8, SVGA_MOB_PT_1, true},
        {SVGA_OTABLE_DXCONTEXT, 9, 0x10000 * 8, SVGA_MOB_PT_1, false},
        {8, 9, 4096, SVGA_MOB_PT_0, false},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(testing::Message() << c.type << " " << c.size << " " << c.format);
        EXPECT_EQ(SVGAOTable_ValidateBase(c.type, c.base, c.size, c.format), c.isValid);
    }

    DefineMob(0);
    const uint64_t table = uint64_t{kTables} * kPageSize;
    // The valid bytes stated must match the table: 64 is refused for a table of one page, while a
    // whole page is accepted.
    EXPECT_EQ(Run(SVGA_CMD_GROW_OTABLE, {0, kTables, 0, 2 * kPageSize, 64, SVGA_MOB_RANGE}),
              Refused);
    EXPECT_EQ(Run(SVGA_CMD_GROW_OTABLE, {0, kTables, 0, 2 * kPageSize, kPageSize, SVGA_MOB_RANGE}),
              Done);
    // Growing keeps what was defined, and the entries of the added page start free.
    EXPECT_TRUE(SVGAMob_Map(0, SVGA_MOB_READ));
    EXPECT_EQ(Peek<uint32_t>(table + kPageSize), SVGA_MOB_NONE);
    // What lies beyond the valid part is made free.
    EXPECT_EQ(Run(SVGA_CMD_SET_OTABLE_64, {0, kTables, 0, kPageSize, 0, SVGA_MOB_RANGE}), Done);
    EXPECT_FALSE(SVGAMob_Map(0, SVGA_MOB_READ));
}

TEST_F(Surfaces, GuestsAreToldInTheirMemoryWhenWorkIsDone) {
    DefineMob(0);
    // The value has 8 bytes, so starting 7 before the end would write one byte too far.
    EXPECT_EQ(Run(SVGA_CMD_WRITE_VALUE_64, {1, 2, 0, kPagesOfObject * kPageSize - 7}), Refused);
    EXPECT_EQ(Run(SVGA_CMD_WRITE_VALUE_64, {1, 2, kSVGA3dNoId, 0}), Refused);
    // The value lies across two pages that aren't neighbours: its low half ends the first and its
    // high half starts the second.
    EXPECT_EQ(Run(SVGA_CMD_WRITE_VALUE_64, {1, 2, 0, kPageSize - 4}), Done);
    // Nothing may be written before the work ahead of it is done, which the fence's processing
    // brings about.
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, kPageSize)), 0u);
    SVGAFence_SyncAndProcess();
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, kPageSize - 4)), 1u);
    EXPECT_EQ(Peek<uint32_t>(AddressOf(0, kPageSize)), 2u);
}

TEST_F(Surfaces, GartShowsPagesBehindTheFrameBuffersAddress) {
    constexpr uint32_t kPlace = 3;  // in the GART
    DefineMob(0);
    DefineMob(1);
    // Marks the object's second page, which is looked for one page after the place where the
    // object is mapped.
    Poke(AddressOf(1, kPageSize), 0x1234u);
    // Before the GART is enabled nothing can be mapped into it.
    EXPECT_EQ(Run(SVGA_CMD_MAP_INTO_GART, {1, kPlace * kPageSize}), Refused);
    EXPECT_EQ(Run(SVGA_CMD_ENABLE_GART, {0, 1, 0}), Refused);
    EXPECT_EQ(Run(SVGA_CMD_ENABLE_GART, {0, 0, 0}), Done);
    EXPECT_EQ(Run(SVGA_CMD_ENABLE_GART, {0, 0, 0}), Refused);
    // One byte off a page's start; only whole pages can be shown.
    EXPECT_EQ(Run(SVGA_CMD_MAP_INTO_GART, {1, kPlace * kPageSize + 1}), Refused);
    // Takes four pages from place 3 on, so the same command again finds them taken.
    EXPECT_EQ(Run(SVGA_CMD_MAP_INTO_GART, {1, kPlace * kPageSize}), Done);
    EXPECT_EQ(Run(SVGA_CMD_MAP_INTO_GART, {1, kPlace * kPageSize}), Refused);  // taken
    EXPECT_EQ(Run(SVGA_CMD_MAP_INTO_GART, {1, 0xFFFFF000}), Refused);
    const uint64_t address = svgaGuest::kFrameBuffer + (kPlace + 1) * kPageSize;
    Unlocked([&] {
        // The guest's view of its addresses has changed, and it has to be taken over before memory
        // is read through it.
        TakeOverMap();
        EXPECT_EQ(Peek<uint32_t>(address), 0x1234u);
        // Written through the frame buffer's address and found below in the object's own page:
        // both are the same memory, not a copy.
        Poke(address, 0x5678u);
    });
    EXPECT_EQ(Peek<uint32_t>(AddressOf(1, kPageSize)), 0x5678u);
    Unlocked([&] {
        constexpr uint32_t kElsewhere = 0xE0000000;
        // When the guest moves the frame buffer, the pages of the GART must move along with it.
        WriteConfig(svgaGuest::kBdf, PCI_REG_BAR1, kElsewhere);
        RunFrame();
        TakeOverMap();
        EXPECT_EQ(Peek<uint32_t>(kElsewhere + (kPlace + 1) * kPageSize), 0x5678u);
        // With memory decoding off, the address must stop leading to the object.
        WriteConfig(svgaGuest::kBdf, PCI_REG_COMMAND, kPCICommandIO);
        RunFrame();
        TakeOverMap();
        EXPECT_NE(Peek<uint32_t>(kElsewhere + (kPlace + 1) * kPageSize), 0x5678u);
        // Decoding is turned on again and the old address restored, after which the mapping must
        // be back without a new command.
        WriteConfig(svgaGuest::kBdf, PCI_REG_COMMAND, kPCICommandIO | kPCICommandMemory);
        WriteConfig(svgaGuest::kBdf, PCI_REG_BAR1, svgaGuest::kFrameBuffer);
        RunFrame();
        TakeOverMap();
        EXPECT_EQ(Peek<uint32_t>(address), 0x5678u);
    });
    // Counts in pages: the four that the object took.
    EXPECT_EQ(Run(SVGA_CMD_UNMAP_FROM_GART, {kPlace * kPageSize, kPagesOfObject}), Done);
    EXPECT_EQ(Run(SVGA_CMD_DISABLE_GART, {}), Done);
    // Like enabling, disabling is refused when it is already so.
    EXPECT_EQ(Run(SVGA_CMD_DISABLE_GART, {}), Refused);
    EXPECT_FALSE(SVGA3d_HasGart());
}

// ---- Descriptions ------------------------------------------------------------------------------

TEST_F(Surfaces, DescriptionsAreChecked) {
    constexpr uint32_t kTexture = SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
    constexpr uint32_t kTarget = SVGA3D_SURFACE_BIND_RENDER_TARGET;
    // Most rows differ from a valid one in a single respect, so that a refusal can be traced to
    // one rule. For 32 x 16 pixels the chain has 6 levels, so 7 are refused; 7 elements don't make
    // whole cubes; and 65 bytes aren't a multiple of a constant buffer's 16.
    const struct {
        uint32_t flags, format, numMipLevels;
        Svga3dExtent extent;
        uint32_t arraySize;
        bool isValid;
    } kCases[] = {
        {kTexture, SVGA3D_A8R8G8B8, 6, {32, 16, 1}, 1, true},
        {kTexture, SVGA3D_A8R8G8B8, 7, {32, 16, 1}, 1, false},
        {kTexture, SVGA3D_A8R8G8B8, 0, {32, 16, 1}, 1, false},
        {kTexture, SVGA3D_A8R8G8B8, 1, {32, 0, 1}, 1, false},
        {kTexture, SVGA3D_A8R8G8B8, 1, {0x10000, 1, 1}, 1, false},
        {kTexture, SVGA3D_A8R8G8B8, 1, {8, 8, 2}, 1, false},
        {kTexture | SVGA3D_SURFACE_VOLUME, SVGA3D_A8R8G8B8, 1, {8, 8, 2}, 1, true},
        {kTexture | SVGA3D_SURFACE_VOLUME, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 1, true},
        {kTexture, 0, 1, {8, 8, 1}, 1, false},
        {kTexture, 145, 1, {8, 8, 1}, 1, false},
        {kTexture | SVGA3D_SURFACE_ARRAY, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 512, true},
        {kTexture | SVGA3D_SURFACE_ARRAY, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 513, false},
        {kTexture, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 2, false},
        {kTexture | SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY,
         SVGA3D_A8R8G8B8,
         1,
         {8, 8, 1},
         6,
         true},
        {kTexture | SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY,
         SVGA3D_A8R8G8B8,
         1,
         {8, 8, 1},
         7,
         false},
        {kTexture | SVGA3D_SURFACE_CUBEMAP | SVGA3D_SURFACE_ARRAY,
         SVGA3D_A8R8G8B8,
         1,
         {8, 4, 1},
         6,
         false},
        {kTarget | SVGA3D_SURFACE_BIND_DEPTH_STENCIL, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 1, false},
        {SVGA3D_SURFACE_BIND_DEPTH_STENCIL, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 1, false},
        {SVGA3D_SURFACE_BIND_DEPTH_STENCIL, SVGA3D_Z_D24S8, 1, {8, 8, 1}, 1, true},
        {SVGA3D_SURFACE_BIND_CONSTANT_BUFFER, SVGA3D_BUFFER, 1, {64, 1, 1}, 1, true},
        {SVGA3D_SURFACE_BIND_CONSTANT_BUFFER, SVGA3D_BUFFER, 1, {65, 1, 1}, 1, false},
        {SVGA3D_SURFACE_BIND_CONSTANT_BUFFER | SVGA3D_SURFACE_BIND_VERTEX_BUFFER,
         SVGA3D_BUFFER,
         1,
         {64, 1, 1},
         1,
         false},
        {SVGA3D_SURFACE_BIND_VERTEX_BUFFER, SVGA3D_BUFFER, 1, {64, 2, 1}, 1, false},
        {SVGA3D_SURFACE_BIND_VERTEX_BUFFER, SVGA3D_A8R8G8B8, 1, {64, 1, 1}, 1, false},
        {SVGA3D_SURFACE_SCREENTARGET, SVGA3D_X8R8G8B8, 1, {640, 480, 1}, 1, true},
        {SVGA3D_SURFACE_SCREENTARGET, SVGA3D_X8R8G8B8, 2, {640, 480, 1}, 1, false},
        {SVGA3D_SURFACE_SCREENTARGET, SVGA3D_R_S23E8, 1, {640, 480, 1}, 1, false},
        {SVGA3D_SURFACE_MOB_PITCH, SVGA3D_X8R8G8B8, 1, {8, 8, 1}, 1, false},  // without a pitch
        {SVGA3D_SURFACE_1D | kTexture, SVGA3D_A8R8G8B8, 1, {8, 1, 1}, 1, true},
        {SVGA3D_SURFACE_1D | kTexture, SVGA3D_DXT1, 1, {8, 1, 1}, 1, false},
        {SVGA3D_SURFACE_VADECODE, SVGA3D_NV12, 1, {8, 8, 1}, 1, false},
        {SVGA3D_SURFACE_STAGING_UPLOAD, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 1, true},
        {SVGA3D_SURFACE_STAGING_UPLOAD | kTexture, SVGA3D_A8R8G8B8, 1, {8, 8, 1}, 1, false},
    };
    for (const auto& c : kCases) {
        // The row's index, counted from 0, names the case that fails.
        SCOPED_TRACE(testing::Message() << "row " << &c - kCases);
        // Fields not named here are zero, so sample count, filter and pitch pass as unused.
        const SVGASurfaceEntry desc = {.format = c.format,
                                       .flagsLow = c.flags,
                                       .numMipLevels = c.numMipLevels,
                                       .extent = c.extent,
                                       .arraySize = c.arraySize};
        EXPECT_EQ(SVGASurface_ValidateDesc(1, desc), c.isValid);
    }
}

TEST_F(Surfaces, MemoryMayHaveAPitchOfItsOwn) {
    const SVGASurface* const surface = DefineBound(SVGA3D_SURFACE_SCREENTARGET);
    // A row of 32 pixels takes 128 bytes and this pitch is 124.
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, {kSid, 0, kSide * 4 - 4}), Refused);
    // The refused command still leaves a trace: object 0, bound before, is no longer behind the
    // surface.
    EXPECT_EQ(surface->backingMob, kSVGA3dNoId);
    // 32 rows of 4096 bytes are 128 KiB, and the object has 16.
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, {kSid, 0, kPageSize}),
              Refused);  // too long for the memory
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, {kSid, 0, 0}), Refused);
    // 32 rows of 256 bytes are 8 KiB and fit in the object.
    EXPECT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE_WITH_PITCH, {kSid, 0, 256}), Done);
    // Pixel 4 of row 3 lies at 3 * 256 + 16 = 784. Without the pitch it would be looked for at 3 *
    // 128 + 16 = 400.
    Poke(AddressOf(0, 3 * 256 + 4 * 4), 0x987654u);
    ASSERT_TRUE(SVGASurface_Realize(SVGASurface_Get(kSid)));
    EXPECT_EQ(HostPixel(*surface, 4, 3), 0x987654u);
}

// ---- Screen targets ----------------------------------------------------------------------------

class ScreenTargets : public Surfaces, public testing::WithParamInterface<const char*> {
  protected:
    // Replaces the base's setup instead of adding to it; the parameter is the line that decides
    // about 3D.
    void SetUp() override { PowerOnGuestBacked(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(, ScreenTargets,
                         testing::Values("mks.enable3d = TRUE\n", "mks.enable3d = FALSE\n"),
                         [](const auto& p) { return p.index == 0 ? "With3D" : "Without3D"; });

TEST_P(ScreenTargets, ShowSurfaces) {
    DefineBound(SVGA3D_SURFACE_SCREENTARGET);
    Fill(0, 0x010203);
    EXPECT_EQ(Run(SVGA_CMD_DEFINE_SCREEN_TARGET, {1, kSide, kSide, 0, 0, 0, 0}), Done);
    // A screen that exists must be destroyed before it can be defined again.
    EXPECT_EQ(Run(SVGA_CMD_DEFINE_SCREEN_TARGET, {1, kSide, kSide, 0, 0, 0, 0}), Refused);
    // Level 1 of a surface with one level.
    EXPECT_EQ(Run(SVGA_CMD_BIND_SCREEN_TARGET, {1, kSid, 0, 1}), Refused);
    EXPECT_EQ(Run(SVGA_CMD_BIND_SCREEN_TARGET, {1, kSid, 0, 0}), Done);
    Unlocked([] {
        RunFrame();
        EXPECT_EQ(ShownPixel(1, 3, 3), 0x010203u);
    });

    // Drawn in guest memory, told of, and shown with the screen's update.
    Poke(AddressOf(0, (3 * kSide + 3) * 4), 0x556677u);
    // Both commands are needed: this one brings the pixel from guest memory to the surface, and
    // the next has the screen show it.
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 3, 3, 0, 1, 1, 1}), Done);
    EXPECT_EQ(Run(SVGA_CMD_UPDATE_SCREEN_TARGET, {1, 3, 3, 1, 1}), Done);
    Unlocked([] {
        RunFrame();
        EXPECT_EQ(ShownPixel(1, 3, 3), 0x556677u);
    });

    // The guest turns its screens dark for a while.
    Unlocked([this] {
        // Runs a frame first, so that the compositor has seen the register's new value. Number 2
        // is the guest's screen 1, as in ShownPixel.
        const auto getShown = [] {
            RunFrame();
            const MKSLockScope lock;
            return SWBScreenComp_GetBackingSurface(2);
        };
        // The register is a switch: 2 turns it on and reads back as 1.
        Set(SVGA_REG_BLANK_SCREEN_TARGETS, 2);
        EXPECT_EQ(Get(SVGA_REG_BLANK_SCREEN_TARGETS), 1u);
        EXPECT_EQ(getShown(), MKS_RENDER_NO_ID);
        Set(SVGA_REG_BLANK_SCREEN_TARGETS, 0);
        EXPECT_NE(getShown(), MKS_RENDER_NO_ID);
    });

    // The picture outlives the renderer's surface, and goes with the guest's.
    SVGA3d_FlushSurfaces();
    EXPECT_NE(SVGAScreen_Get(1)->surface, kSVGA3dNoId);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_GB_SURFACE, {kSid}), Done);
    EXPECT_EQ(SVGAScreen_Get(1)->surface, kSVGA3dNoId);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_SCREEN_TARGET, {1}), Done);
    EXPECT_EQ(Run(SVGA_CMD_DESTROY_SCREEN_TARGET, {1}), Refused);
    EXPECT_EQ(SVGAScreen_Get(1), nullptr);
}

TEST_P(ScreenTargets, AreCopiedIntoMemory) {
    constexpr uint32_t kReport = 2;
    constexpr int32_t kRects = -14;
    constexpr int32_t kNoReport = -15;
    DefineBound(SVGA3D_SURFACE_SCREENTARGET);
    DefineMob(kReport);
    Fill(0, 7);
    ASSERT_EQ(Run(SVGA_CMD_DEFINE_SCREEN_TARGET, {1, kSide, kSide, 0, 0, 0, 0}), Done);
    ASSERT_EQ(Run(SVGA_CMD_BIND_SCREEN_TARGET, {1, kSid, 0, 0}), Done);

    // The report object is used both ways: the guest writes the wanted format and its room at the
    // start, and the answer takes the place of both. The picture itself goes to object 1.
    const auto copy = [&](int32_t format, uint32_t room) {
        Poke(AddressOf(kReport, 0), std::array<int32_t, 2>{format, static_cast<int32_t>(room)});
        EXPECT_EQ(Run(SVGA_CMD_COPY_SCREEN_TARGET, {1, 0, 1, kSide * 4, kReport}), Done);
        return Peek<std::array<int32_t, 2>>(AddressOf(kReport, 0));
    };
    EXPECT_EQ(copy(kRects, kPageSize)[0], kNoReport);  // the first picture is all new
    EXPECT_EQ(Peek<uint32_t>(AddressOf(1, (kSide + 1) * 4)), 7u);

    Poke(AddressOf(0, (9 * kSide + 9) * 4), 8u);
    // The surface and then the screen are told of the one changed pixel, so the next copy has just
    // that to report.
    ASSERT_EQ(Run(SVGA_CMD_UPDATE_GB_IMAGE, {kSid, 0, 0, 9, 9, 0, 1, 1, 1}), Done);
    ASSERT_EQ(Run(SVGA_CMD_UPDATE_SCREEN_TARGET, {1, 9, 9, 1, 1}), Done);
    const auto [format, size] = copy(kRects, kPageSize);
    EXPECT_EQ(format, kRects);
    // One box of four 32-bit numbers.
    EXPECT_EQ(size, 16);
    // Pixel 9 is reported as part of a larger box: 9 goes down to 8, and its end at 10 goes up to
    // 16.
    EXPECT_EQ(Peek<miBox>(AddressOf(kReport, kPageSize)), (miBox{8, 8, 16, 16}));
    EXPECT_EQ(Peek<uint32_t>(AddressOf(1, (9 * kSide + 9) * 4)), 8u);
    // With one byte less of room there is no report, but the command itself still succeeds.
    EXPECT_EQ(copy(kRects, kPageSize - 1)[0], kNoReport);
    // A row of 32 pixels needs 128 bytes, so 127 is refused.
    EXPECT_EQ(Run(SVGA_CMD_COPY_SCREEN_TARGET, {1, 0, 1, kSide * 4 - 1, kReport}), Refused);

    ASSERT_EQ(Define(4, SVGA3D_SURFACE_BIND_SHADER_RESOURCE, SVGA3D_A8R8G8B8, {kSide, kSide, 1}),
              Done);
    ASSERT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {4, 1}), Done);
    // Clears the picture that the copies left in object 1, so that what is found there below was
    // put there by the read.
    Fill(1, 0);
    EXPECT_EQ(Run(SVGA_CMD_READ_SCREEN_TARGET, {1, 4, 0, 0, kReport, 0, 0, 0}), Refused);
    EXPECT_EQ(Run(SVGA_CMD_READ_SCREEN_TARGET, {1, 4, 0, 0, kReport, 0, kSVGA3dNoId, 0}), Done);
    // The format has alpha in the top byte, which isn't part of what is compared.
    EXPECT_EQ(Peek<uint32_t>(AddressOf(1, (9 * kSide + 9) * 4)) & 0xFFFFFF, 8u);
    // The report's value is written when the fence is processed, so it is looked for only after
    // that.
    SVGAFence_SyncAndProcess();
    EXPECT_EQ(Peek<uint32_t>(AddressOf(kReport, 0)), 1u);
}

// A screen of palette indexes is read into surfaces of other formats. Each copy must have the
// colour the palette gives, in the order of its own format, while a copy with indexes keeps them.
TEST_P(ScreenTargets, OfIndexesAreCopiedInColor) {
    DefineMob(0);
    DefineMob(1);
    ASSERT_EQ(Define(kSid, SVGA3D_SURFACE_SCREENTARGET, SVGA3D_P8, {kSide, kSide, 1}), Done);
    ASSERT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kSid, 0}), Done);
    // Four pixels to a word, each with index 7.
    Fill(0, 0x07070707);
    ASSERT_EQ(Run(SVGA_CMD_DEFINE_SCREEN_TARGET, {1, kSide, kSide, 0, 0, 0, 0}), Done);
    ASSERT_EQ(Run(SVGA_CMD_BIND_SCREEN_TARGET, {1, kSid, 0, 0}), Done);
    Unlocked([this] {
        // Three registers make one colour, so this is the first part, red, of entry 7. The frame
        // lets the adapter take it over before the reads.
        Set(SVGA_REG_PALETTE + 3 * 7, 0xFF);
        RunFrame();
    });
    // Pure red by format: the third byte in X8R8G8B8, the first in R8G8B8A8, and the top five
    // bits, 0xF800, in R5G6B5, where a word holds two pixels. The mask leaves out the top byte of
    // the 32-bit formats.
    const struct {
        uint32_t format, pixels, mask;
    } kCases[] = {{SVGA3D_X8R8G8B8, 0xFF0000, 0xFFFFFF},
                  {SVGA3D_R8G8B8A8_UNORM, 0x0000FF, 0xFFFFFF},
                  {SVGA3D_R5G6B5, 0xF800F800, 0xFFFFFFFF},
                  {SVGA3D_P8, 0x07070707, 0xFFFFFFFF}};
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.format);
        constexpr uint32_t kCopy = 4;
        ASSERT_EQ(Define(kCopy, 0, c.format, {kSide, kSide, 1}), Done);
        // Each round reads into the same memory, so the value checked is replaced by the next
        // format's.
        ASSERT_EQ(Run(SVGA_CMD_BIND_GB_SURFACE, {kCopy, 1}), Done);
        EXPECT_EQ(
            Run(SVGA_CMD_READ_SCREEN_TARGET, {1, kCopy, 0, 0, kSVGA3dNoId, 0, kSVGA3dNoId, 0}),
            Done);
        EXPECT_EQ(Peek<uint32_t>(AddressOf(1, 0)) & c.mask, c.pixels);
        // Frees the id, which the next round defines again.
        EXPECT_EQ(Run(SVGA_CMD_DESTROY_GB_SURFACE, {kCopy}), Done);
    }
}

}  // namespace
