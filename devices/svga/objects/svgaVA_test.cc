// The guest's video objects, with a renderer that counts its own.
#include "devices/svga/objects/svgaVA.h"

#include <gmock/gmock.h>

#include <set>
#include <tuple>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svga3dGuest.h"

namespace {

// The fake renderer's books: ids that CreateVideoDecoder handed out and DestroyVideoDecoder has
// not had back. They live at namespace scope because the two lambdas in SetUp capture nothing. An
// empty set means that no decoder is left over.
std::set<uint32_t> hostDecoders;
// Goes up with each decoder, so an id doesn't come back and a decoder made anew can't be taken for
// the old one.
uint32_t nextHostId = 1;
std::tuple<uint32_t, uint32_t, uint32_t, uint32_t, uint32_t> lastArguments;

class VideoObjects : public svga3dDriver::Driver<svga3dGuest::Guest> {
  protected:
    void SetUp() override {
        PowerOn3D("memsize = 64\n");
        SVGAVA_Init(true);
        StartDriver();
        mksRenderOps.active.CreateVideoDecoder = [](uint32_t profile, uint32_t width,
                                                    uint32_t height, uint32_t format,
                                                    uint32_t numTargets) {
            lastArguments = {profile, width, height, format, numTargets};
            hostDecoders.insert(nextHostId);
            return nextHostId++;
        };
        mksRenderOps.active.DestroyVideoDecoder = [](uint32_t id) {
            // erase returns 1 only for an id that is in the set, so destroying a decoder twice, or
            // one that was not made, fails the test.
            EXPECT_EQ(hostDecoders.erase(id), 1u);
        };
        // Room for the entries 0 to 199, which makes 200 the first id beyond the table.
        const uint32_t size = 200 * sizeof(SVGAVADecoderEntry);
        const auto page = static_cast<uint32_t>(Allocate(size) >> kPageShift);
        Put(SVGA_CMD_SET_OTABLE_64, {SVGA_OTABLE_VADECODER, page, 0, size, 0, SVGA_MOB_RANGE});
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    }

    static void Write(uint32_t id, const SVGAVADecoderEntry& entry) {
        EXPECT_TRUE(SVGAOTable_SetEntry(id, entry));
    }
};

TEST_F(VideoObjects, AreMadeOfValidEntriesAndDropped) {
    const SVGAVADecoderEntry good = {.profile = 2,
                                     .width = 1920,
                                     .height = 1080,
                                     .outputFormat = SVGA3D_NV12,
                                     .numRenderTargets = 128};
    struct Case {
        const char* name;
        uint32_t SVGAVADecoderEntry::*field;
        uint32_t value;
    };
    {
        const SVGAUserLockScope lock;
        // Each case spoils one field of an otherwise good entry, so a null decoder can be put down
        // to that field alone. 129 targets is one more than the good entry asks for.
        for (const Case& c : {Case{"free", &SVGAVADecoderEntry::profile, kSVGA3dNoId},
                              {"no width", &SVGAVADecoderEntry::width, 0},
                              {"no height", &SVGAVADecoderEntry::height, 0},
                              {"RGB", &SVGAVADecoderEntry::outputFormat, SVGA3D_X8R8G8B8},
                              {"targets", &SVGAVADecoderEntry::numRenderTargets, 129}}) {
            SVGAVADecoderEntry entry = good;
            entry.*c.field = c.value;
            Write(5, entry);
            EXPECT_EQ(SVGAVA_GetDecoder(5), nullptr) << c.name;
        }
        EXPECT_EQ(SVGAVA_GetDecoder(200), nullptr);  // beyond the table
        Write(5, good);
        const SVGAVADecoder* const decoder = SVGAVA_GetDecoder(5);
        ASSERT_NE(decoder, nullptr);
        EXPECT_EQ(lastArguments, std::tuple(2u, 1920u, 1080u, uint32_t{SVGA3D_NV12}, 128u));
        // A second lookup has to find the decoder that exists, not create another: the pointer is
        // the same and the set still has one id.
        EXPECT_EQ(SVGAVA_GetDecoder(5), decoder);
        EXPECT_EQ(hostDecoders.size(), 1u);
        // Another renderer gets an object of its own when the guest uses it again.
        SVGAVA_DropRendererObjects();
        EXPECT_TRUE(hostDecoders.empty());
        EXPECT_NE(SVGAVA_GetDecoder(5)->hostId, kSVGA3dNoId);
    }
    constexpr uint32_t kDropObject = 2;
    Put(SVGA_CMD_TAKE_HINT, {kDropObject, SVGA_OTABLE_VADECODER, 5});
    EXPECT_EQ(Flush(), SVGA_CB_COMPLETED);
    EXPECT_TRUE(hostDecoders.empty());

    // More than there is room for.
    const SVGAUserLockScope lock;
    // The table has room for all 100 entries and they are all valid, so what ends at 64 is the
    // number of decoders: ids 0 to 63 get one, 64 to 99 get null.
    for (uint32_t id = 0; id < 100; id++) {
        Write(id, good);
        EXPECT_EQ(SVGAVA_GetDecoder(id) != nullptr, id < 64) << id;
    }
    SVGAVA_Reclaim();
    EXPECT_TRUE(hostDecoders.empty());
}

}  // namespace
