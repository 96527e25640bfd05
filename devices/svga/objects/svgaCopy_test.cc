// Commands that copy between surfaces, and between them and other memory, with a renderer that ends
// the process when it is told nonsense.
#include <gmock/gmock.h>

#include <numeric>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svga3dGuest.h"

namespace {

using svga3dDriver::kNone;
using svga3dDriver::Surface;
using svga3dDriver::SurfaceDesc;
using svgaGuest::Words;

// Pictures in these tests are 16 x 16 pixels of four bytes unless a test says otherwise: 256 words
// or 1024 bytes, with rows of 64 bytes. The expected indexes are built from this, as y * kSide +
// x.
constexpr uint32_t kSide = 16;
constexpr uint64_t kDrawn = SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE;

// Tests write pixels straight into a surface's guest memory, send one command with Takes, and have
// ReadPicture bring the result back to guest memory, where it is compared with a picture that
// Copied has worked out on its own.
class SVGACopies : public svga3dDriver::Driver<svga3dGuest::Guest> {
  protected:
    // The extra capabilities are set after the driver has started and before a test puts its first
    // command. The inner scope ends the lock before the request is posted and the frame runs.
    void SetUp() override {
        PowerOn3D("memsize = 64\n");
        StartDriver();
        {
            // Of later hardware.
            const SVGAUserLockScope lock;
            svga3dGuestCaps.guest.values[SVGA3D_CAP_LOGICOPS] = 1;
            svgaUser.shared->Set(SVGA_REG_CAP2, SVGA_CAP2_INTRA_SURFACE_COPY | SVGA_CAP2_DX2);
        }
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_DISPATCH);
        RunFrame();
    }

    // Flush also sends what was queued before, so a failure in an earlier command would look like
    // a refusal of this one. Tests with tables of cases therefore flush their definitions first.
    bool Takes(uint32_t id, const Words& words) {
        Put(id, words);
        return Flush() == SVGA_CB_COMPLETED;
    }

    // A picture whose pixels are all different.
    Surface DefinePicture(uint32_t format = SVGA3D_A8R8G8B8, uint32_t first = 0) {
        // Pixel x, y has the value first + y * 16 + x, so that a wrong pixel tells where it came
        // from: with first = 1000, pixel 3, 2 is 1035. The pixels go to guest memory only; no
        // command here tells the device about them.
        const Surface surface =
            DefineSurface({.format = format, .extent = {kSide, kSide, 1}, .flags = kDrawn});
        Write(surface.mob.address, Pixels(first));
        return surface;
    }
    static Words Pixels(uint32_t first) {
        Words pixels(kSide * kSide);
        std::iota(pixels.begin(), pixels.end(), first);
        return pixels;
    }
    // Has the renderer take it.
    void Realize(const Surface& surface) {
        // Copies the pixel at 0, 0 onto itself, which needs the surface in the renderer but leaves
        // its picture as it was. The last nine words are a box in the order of AppendBox.
        EXPECT_TRUE(
            Takes(SVGA_CMD_COPY_WITHIN_IMAGE, {surface.sid, 0, 0, 0, 0, 0, 1, 1, 1, 0, 0, 0}));
    }
    Words ReadPicture(const Surface& surface) {
        // The readback has to come first: the newest pixels may be in the renderer, and guest
        // memory would still show the old ones. For a surface with mip levels, these 256 words are
        // the first level.
        EXPECT_TRUE(Takes(SVGA_CMD_READBACK_GB_SURFACE, {surface.sid}));
        return Read<uint32_t>(surface.mob.address, kSide * kSide);
    }
};

// A rectangle of 5 x 4 pixels, from 1, 2 to 7, 9.
constexpr Svga3dCopyRegion kBox = {7, 9, 0, 5, 4, 1, 1, 2, 0};
// Takes the words by value, so a caller's command stays as it was and can be extended again. The
// nine words are the destination, the size and then the source, the order in which the commands
// expect a box.
Words AppendBox(Words words, const Svga3dCopyRegion& box = kBox) {
    words.insert(words.end(), {box.x, box.y, box.z, box.width, box.height, box.depth, box.srcX,
                               box.srcY, box.srcZ});
    return words;
}
// Works out the picture that a copy should leave. The destination is a copy of its own, so passing
// one picture as both is fine: reads see the pixels from before. For kBox the first step sets
// index 9 * 16 + 7 = 151 from index 2 * 16 + 1 = 33. Only one slice is handled; z and depth are
// ignored.
Words Copied(const Words& source, Words destination, const Svga3dCopyRegion& box = kBox) {
    for (uint32_t y = 0; y < box.height; y++) {
        for (uint32_t x = 0; x < box.width; x++) {
            // Nothing is checked here, so a box must lie within both pictures. Tests of boxes that
            // reach outside pass the part that should remain.
            destination[(box.y + y) * kSide + box.x + x] =
                source[(box.srcY + y) * kSide + box.srcX + x];
        }
    }
    return destination;
}

TEST_F(SVGACopies, FindPixelsWhereverTheyAre) {
    // The newest pixels of either surface may be in guest memory or in the renderer. The two loops
    // go through the four combinations, with new surfaces for each.
    for (const bool isSourceRealized : {false, true}) {
        for (const bool isDestinationRealized : {false, true}) {
            SCOPED_TRACE(testing::Message() << isSourceRealized << isDestinationRealized);
            const Surface source = DefinePicture();
            const Surface destination = DefinePicture(SVGA3D_A8R8G8B8, 1000);
            if (isSourceRealized) {
                Realize(source);
            }
            if (isDestinationRealized) {
                Realize(destination);
            }
            ASSERT_TRUE(
                Takes(SVGA_CMD_COPY_SURFACE, AppendBox({source.sid, 0, 0, destination.sid, 0, 0})));
            // The destination starts at 1000, so the copied pixels, 33 and up, can't be mistaken
            // for its own.
            const Words once = Copied(Pixels(0), Pixels(1000));
            EXPECT_EQ(ReadPicture(destination), once);

            // Copies rows 8 to 10 back to rows 0 to 2 of the source. Rows 9 and 10 hold part of
            // the first box, so this copy must see the result of the one before.
            constexpr Svga3dCopyRegion kBack = {0, 0, 0, 16, 3, 1, 0, 8, 0};
            ASSERT_TRUE(Takes(SVGA_CMD_DX_COPY_SIMPLE_SURFACE,
                              AppendBox({destination.sid, source.sid}, kBack)));
            EXPECT_EQ(ReadPicture(source), Copied(once, Pixels(0), kBack));
            // A renderer's copy may be all that a later command looks at.
            Realize(source);
            // Source and destination are now one image. The box begins in row 2, which the copy
            // back has just changed: pixel 7, 9 becomes what was at 1, 2, and that came from 1, 10
            // of the other picture, 1161.
            ASSERT_TRUE(Takes(SVGA_CMD_COPY_WITHIN_IMAGE, AppendBox({source.sid, 0, 0})));
            const Words twice = Copied(once, Pixels(0), kBack);
            EXPECT_EQ(ReadPicture(source), Copied(twice, twice));

            // This command has no box: the destination must become equal to the source in full,
            // including pixels that the earlier boxes never touched.
            ASSERT_TRUE(Takes(SVGA_CMD_COPY_WHOLE_SURFACE, {source.sid, destination.sid}));
            EXPECT_EQ(ReadPicture(destination), Copied(twice, twice));
        }
    }
}

// What is written to a surface counts, even if nobody needed what was there before.
TEST_F(SVGACopies, FillInvalidPictures) {
    // The box covers the whole picture. After an invalidation the old pixels count for nothing, so
    // a smaller box would leave pixels about which nothing can be expected.
    constexpr Svga3dCopyRegion kAll = {0, 0, 0, kSide, kSide, 1, 0, 0, 0};
    const Surface source = DefinePicture();
    const Surface onlyHost = DefinePicture();
    const Surface picture = DefinePicture(SVGA3D_A8R8G8B8, 1000);
    const Surface mipmap = DefineSurface({.format = SVGA3D_A8R8G8B8,
                                          .extent = {kSide, kSide, 1},
                                          .numMipLevels = 2,
                                          .flags = kDrawn});
    // This source goes to the renderer before the cases run, while the other one has not been used
    // by a command yet, so both ways of filling a picture are tried.
    Realize(onlyHost);
    // The cases hold references to the surfaces above, which live until the end of the test. Each
    // command fills its surface with the values 0 to 255, so one comparison serves them all.
    const struct {
        const char* name;
        const Surface& surface;
        uint32_t id;
        Words words;
    } kCases[] = {
        {"copied", picture, SVGA_CMD_COPY_SURFACE,
         AppendBox({source.sid, 0, 0, picture.sid, 0, 0}, kAll)},
        {"from the renderer", picture, SVGA_CMD_COPY_SURFACE,
         AppendBox({onlyHost.sid, 0, 0, picture.sid, 0, 0}, kAll)},
        {"copied twice", picture, SVGA_CMD_DX_COPY_SIMPLE_SURFACE,
         AppendBox({source.sid, picture.sid}, kAll)},
        {"byte by byte", picture, SVGA_CMD_COPY_WHOLE_SURFACE, {source.sid, picture.sid}},
        {"by the guest", mipmap, SVGA_CMD_UPDATE_GB_SURFACE, {mipmap.sid}},
    };
    // Fills the first level, 256 words; the smaller second level isn't written. The update command
    // is then what makes these bytes count after the invalidation.
    Write(mipmap.mob.address, Pixels(0));
    for (const auto& test : kCases) {
        SCOPED_TRACE(test.name);
        EXPECT_TRUE(Takes(SVGA_CMD_INVALIDATE_GB_SURFACE, {test.surface.sid}));
        EXPECT_TRUE(Takes(test.id, test.words));
        // Between the write and the readback the surface is used in the renderer. If the write had
        // not marked the surface as valid, the pixels could be dropped at this point.
        Realize(test.surface);
        EXPECT_EQ(ReadPicture(test.surface), Pixels(0));
        // The picture has the values 0 to 255 after the first case, so copying it to the other
        // surface leaves that one fit to be a source in the next case.
        EXPECT_TRUE(Takes(SVGA_CMD_COPY_WHOLE_SURFACE,
                          {picture.sid, onlyHost.sid}));  // out of the renderer
    }
}

TEST_F(SVGACopies, BuffersHoldPicturesForTransfers) {
    constexpr uint32_t kOffset = 32;
    // Five pixels take 20 bytes, so 8 bytes at the end of each row of 28 belong to no pixel and
    // must be skipped.
    constexpr uint32_t kRow = 28;  // of 5 pixels, and more
    const Surface picture = DefinePicture();
    // 64 words are 256 bytes. The box ends at byte 32 + 3 * 28 + 20 = 136 and so fits.
    const Surface buffer = DefineBuffer(Words(64), SVGA3D_SURFACE_TRANSFER_FROM_BUFFER);
    Words bytes(64);
    std::iota(bytes.begin(), bytes.end(), 5000);
    Write(buffer.mob.address, bytes);
    const Words box = {7, 9, 0, 5, 4, 1};
    // The box stays the same; the offset and the sizes of a row and of a slice, in bytes, are what
    // the refusals below vary.
    const auto transfer = [&](uint32_t offset, uint32_t row, uint32_t slice) {
        Words words = {buffer.sid, offset, row, slice, picture.sid, 0};
        words.insert(words.end(), box.begin(), box.end());
        return Takes(SVGA_CMD_DX_TRANSFER_FROM_BUFFER, words);
    };
    ASSERT_TRUE(transfer(kOffset, kRow, 4 * kRow));
    Words expected = Pixels(0);
    for (uint32_t i = 0; i < 20; i++) {
        // Offset 32 is word 8 and a row is 7 words. For i = 7, in row 1 and column 2, pixel 9, 10
        // at index 169 becomes 5000 + 8 + 7 + 2 = 5017.
        expected[(9 + i / 5) * kSide + 7 + i % 5] = 5000 + kOffset / 4 + i / 5 * kRow / 4 + i % 5;
    }
    EXPECT_EQ(ReadPicture(picture), expected);
    // Offset 36 is refused although it is a whole number of pixels and the box would still fit.
    EXPECT_FALSE(transfer(kOffset + 4, kRow, 4 * kRow));
    // A row of 16 bytes is too short for the 20 bytes of five pixels.
    EXPECT_FALSE(transfer(kOffset, 16, 64));
    // 30 bytes are enough for a row but not a whole number of pixels.
    EXPECT_FALSE(transfer(kOffset, kRow + 2, 4 * (kRow + 2)));
    // 116 bytes are enough for a slice but not a whole number of rows of 28.
    EXPECT_FALSE(transfer(kOffset, kRow, 4 * kRow + 4));
    // The last row would end at byte 160 + 3 * 28 + 20 = 264, and the buffer has 256.
    EXPECT_FALSE(transfer(160, kRow, 4 * kRow));  // beyond the end
    // In 32 bits this offset plus the 104 bytes of the box wraps round to 88, which looks as if it
    // were inside the buffer. The sum has to be checked without wrapping.
    EXPECT_FALSE(transfer(0xFFFFFFF0, kRow, 4 * kRow));

    const Surface result = DefineBuffer(Words(64), SVGA3D_SURFACE_TRANSFER_TO_BUFFER);
    Words words = {picture.sid, 0};
    words.insert(words.end(), box.begin(), box.end());
    // The other way the rows are packed: 20 bytes for a row and 80 for four of them, from byte 16.
    // The last word is 0 here; with 2 the same command is refused.
    words.insert(words.end(), {result.sid, 16, 20, 80, 0});
    ASSERT_TRUE(Takes(SVGA_CMD_DX_TRANSFER_TO_BUFFER, words));
    // Compares the first row of the box, the values 5008 to 5012 that the first transfer put into
    // the picture.
    EXPECT_EQ(Read<uint32_t>(result.mob.address + 16, 5),
              Words(expected.begin() + 9 * kSide + 7, expected.begin() + 9 * kSide + 12));
    words.back() = 2;
    EXPECT_FALSE(Takes(SVGA_CMD_DX_TRANSFER_TO_BUFFER, words));
}

TEST_F(SVGACopies, RegionsOfGuestMemoryHoldPictures) {
    constexpr uint32_t kRegion = 1;
    const uint64_t memory = Allocate(kPageSize);
    PutWords({SVGA_CMD_DEFINE_GMR2, kRegion, 1});
    // Gives the region its one page, named by page number and not by address. Both commands are
    // flushed before a transfer names the region.
    PutWords({SVGA_CMD_REMAP_GMR2, kRegion, 0x4, 0, 1, static_cast<uint32_t>(memory / kPageSize)});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    const Surface picture = DefinePicture();
    Words pixels = Pixels(7000);
    Write(memory, pixels);
    // Direction 1 writes to the surface and 2 reads from it. The boxes follow the seven fixed
    // words, and their number has to come from the length of the command.
    const auto copy = [&](uint32_t direction, Words more) {
        Words words = {kRegion, 0, kSide * 4, picture.sid, 0, 0, direction};
        words.insert(words.end(), more.begin(), more.end());
        return Takes(SVGA_CMD_SURFACE_DMA, words);
    };
    // In memory the rows are 64 bytes long, as in the picture, so the box's source 1, 2 is word 33
    // of the region and Copied can treat the region as a picture.
    ASSERT_TRUE(copy(1, AppendBox({})));
    const Words expected = Copied(pixels, Pixels(0));
    EXPECT_EQ(ReadPicture(picture), expected);
    // What is outside the surface isn't copied, and the size that the guest gives isn't needed.
    ASSERT_TRUE(copy(1, AppendBox({}, {14, 14, 0, 9, 9, 1, 0, 0, 0})));
    // From 14, 14 only 2 x 2 of the 9 x 9 pixels are inside the surface. They get 7000, 7001, 7016
    // and 7017: cutting the box must not move its source.
    EXPECT_EQ(ReadPicture(picture), Copied(pixels, expected, {14, 14, 0, 2, 2, 1, 0, 0, 0}));
    // A command without a box is taken, and so is the next one, whose box begins at x = 16 and has
    // no pixel inside the surface.
    EXPECT_TRUE(copy(1, {}));
    EXPECT_TRUE(copy(1, AppendBox({}, {16, 0, 0, 1, 1, 1, 0, 0, 0})));

    // Clears the memory, so that what the surface doesn't write there must still read as zero.
    Write(memory, Words(kSide * kSide));
    // The first position of a box is in the surface and the second in guest memory, whichever way
    // the pixels go. This box therefore reads 1, 2 of the picture and writes 7, 9 of the memory,
    // which is kBox as Copied sees it.
    ASSERT_TRUE(copy(2, AppendBox({}, {1, 2, 0, 5, 4, 1, 7, 9, 0})));
    EXPECT_EQ(Read<uint32_t>(memory, kSide * kSide),
              Copied(ReadPicture(picture), Words(kSide * kSide)));

    Words suffix = AppendBox({});
    // Three more words, 12 bytes, may follow the last box. They are fewer than the nine of a box
    // and must not be taken for one.
    suffix.insert(suffix.end(), {12, kNone, 1});
    EXPECT_TRUE(copy(1, suffix));
    EXPECT_FALSE(copy(0, AppendBox({})));
    EXPECT_FALSE(copy(3, AppendBox({})));
    // Row 64 of 64 bytes begins at byte 4096, just after the region's single page. A box that
    // leaves the surface is cut, but one that leaves the region is refused.
    EXPECT_FALSE(copy(1, AppendBox({}, {0, 0, 0, 16, 16, 1, 0, 64, 0})));  // beyond the region
}

TEST_F(SVGACopies, AreRefusedWhereTheyMakeNoSense) {
    const Surface picture = DefinePicture();
    const Surface other = DefinePicture(SVGA3D_X8R8G8B8);
    const auto define = [this](SurfaceDesc desc) { return DefineSurface(desc); };
    const Surface depth = define({.format = SVGA3D_Z_D24S8,
                                  .extent = {kSide, kSide, 1},
                                  .flags = SVGA3D_SURFACE_BIND_DEPTH_STENCIL});
    const Surface packed = define({.format = SVGA3D_DXT1,
                                   .extent = {kSide, kSide, 1},
                                   .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    const Surface volume = define({.format = SVGA3D_A8R8G8B8,
                                   .extent = {kSide, kSide, 4},
                                   .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    const Surface generated = define({.format = SVGA3D_A8R8G8B8,
                                      .extent = {kSide, kSide, 1},
                                      .flags = kDrawn | SVGA3D_SURFACE_AUTOGENMIPMAPS});
    const Surface buffer = DefineBuffer(Words(16), SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
    const Surface buffer2 = DefineBuffer(Words(16), SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
    // Sends the definitions on their own, so that a surface that fails to be defined isn't
    // mistaken for the answer to the first case.
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();

    const auto copy = [](const Surface& from, const Surface& to, const Svga3dCopyRegion& box) {
        return AppendBox({from.sid, 0, 0, to.sid, 0, 0}, box);
    };
    // Two boxes, the first for the source, 8 x 8, and the second for the destination, width x 8. A
    // width of 16 therefore scales, and 8 doesn't. Both begin in slice z.
    const auto stretch = [](const Surface& from, const Surface& to, uint32_t z, uint32_t width,
                            uint32_t mode) {
        return Words{from.sid, 0, 0, to.sid, 0, 0, 0, 0, z, 8, 8, 1, 0, 0, z, width, 8, 1, mode};
    };
    // Both boxes are 8 x 8, so nothing is scaled and only the surfaces and the mode decide. Mode 3
    // is the highest that is taken here.
    const auto present = [](const Surface& from, const Surface& to, uint32_t mode) {
        return Words{from.sid, 0, to.sid, 0, 0, 0, 0, 8, 8, 1, 0, 0, 0, 8, 8, 1, mode};
    };
    const Surface volume2 = define({.format = SVGA3D_A8R8G8B8,
                                    .extent = {kSide, kSide, 4},
                                    .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    // Reaches from 12 to 17, one pixel too far. As a copy within one image it is taken by
    // SVGA_CMD_COPY_SURFACE but refused by SVGA_CMD_COPY_WITHIN_IMAGE, so the two can't share one
    // check.
    constexpr Svga3dCopyRegion kOutside = {12, 0, 0, 5, 1, 1, 0, 0, 0};
    // Most refusals have a neighbour that is taken and differs in little. The buffers have 64
    // bytes, for example: 4 bytes at offset 60 end exactly there, and 5 are one too many.
    const struct {
        const char* name;
        uint32_t id;
        Words words;
        bool isTaken;
    } kCases[] = {
        {"to another format", SVGA_CMD_COPY_SURFACE, copy(picture, other, kBox), true},
        {"from depth", SVGA_CMD_COPY_SURFACE, copy(depth, picture, kBox), false},
        {"from a packed format", SVGA_CMD_COPY_SURFACE, copy(packed, picture, kBox), false},
        {"an empty box", SVGA_CMD_COPY_SURFACE, copy(picture, other, {}), false},
        {"outside", SVGA_CMD_COPY_SURFACE, copy(picture, other, kOutside), false},
        {"outside, in one image", SVGA_CMD_COPY_SURFACE, copy(picture, picture, kOutside), true},
        {"a mip level that isn't there", SVGA_CMD_COPY_SURFACE,
         AppendBox({picture.sid, 0, 1, other.sid, 0, 0}), false},
        {"within an image", SVGA_CMD_COPY_WITHIN_IMAGE, AppendBox({picture.sid, 0, 0}, kOutside),
         false},
        {"to itself", SVGA_CMD_DX_COPY_SIMPLE_SURFACE, AppendBox({picture.sid, picture.sid}),
         false},
        {"another size", SVGA_CMD_COPY_WHOLE_SURFACE, {picture.sid, volume.sid}, false},
        {"bytes", SVGA_CMD_DX_COPY_BUFFER, {buffer.sid, buffer2.sid, 60, 0, 4}, true},
        {"bytes beyond the end",
         SVGA_CMD_DX_COPY_BUFFER,
         {buffer.sid, buffer2.sid, 60, 0, 5},
         false},
        {"bytes of a picture", SVGA_CMD_DX_COPY_BUFFER, {picture.sid, buffer2.sid, 0, 0, 4}, false},
        {"scaled", SVGA_CMD_STRETCH_SURFACE, stretch(picture, other, 0, 16, 1), true},
        {"mode 2", SVGA_CMD_STRETCH_SURFACE, stretch(picture, other, 0, 16, 2), false},
        {"slices", SVGA_CMD_STRETCH_SURFACE, stretch(volume, volume2, 1, 8, 0), true},
        {"scaled slices", SVGA_CMD_STRETCH_SURFACE, stretch(volume, volume2, 1, 16, 0), false},
        {"to the same image", SVGA_CMD_STRETCH_SURFACE, stretch(picture, picture, 0, 8, 0), false},
        {"presented", SVGA_CMD_DX_PRESENT_BLT, present(picture, other, 3), true},
        {"from a range it hasn't", SVGA_CMD_DX_PRESENT_BLT, present(picture, other, 4), false},
        {"presented depth", SVGA_CMD_DX_PRESENT_BLT, present(depth, other, 0), false},
        {"mip levels", SVGA_CMD_GENERATE_MIPMAPS, {generated.sid, 3}, true},
        {"an unknown filter", SVGA_CMD_GENERATE_MIPMAPS, {generated.sid, 4}, false},
        {"mip levels of another kind", SVGA_CMD_GENERATE_MIPMAPS, {picture.sid, 1}, false},
    };
    // Cases that are taken come after ones that are refused, so this also shows that a refusal
    // leaves the device ready for the next command.
    for (const auto& test : kCases) {
        EXPECT_EQ(Takes(test.id, test.words), test.isTaken) << test.name;
    }
}

// A box that begins or ends within a block takes the whole block along.
TEST_F(SVGACopies, CompressedPicturesAreCopiedInBlocks) {
    // Blocks are 4 x 4 pixels, so a width of 10 needs three of them, the last one only partly
    // used. With two rows that makes six blocks of 8 bytes, or 12 words.
    const SurfaceDesc desc = {
        .format = SVGA3D_DXT1, .extent = {10, 8, 1}, .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE};
    const Surface source = DefineSurface(desc);
    const Surface destination = DefineSurface(desc);
    Words blocks(12);  // of two words: three, and three below
    std::iota(blocks.begin(), blocks.end(), 1);
    Write(source.mob.address, blocks);
    for (const Surface& surface : {source, destination}) {
        Realize(surface);
    }
    // The source, 1 to 5 across and 1 to 3 down, touches blocks 0 and 1 of the first row. The
    // destination, 5 to 9 and 5 to 7, touches blocks 1 and 2 of the second. Words 0 to 3 therefore
    // go to words 8 to 11, and the rest stays zero.
    ASSERT_TRUE(Takes(SVGA_CMD_COPY_SURFACE, AppendBox({source.sid, 0, 0, destination.sid, 0, 0},
                                                       {5, 5, 0, 5, 3, 1, 1, 1, 0})));
    ASSERT_TRUE(Takes(SVGA_CMD_READBACK_GB_SURFACE, {destination.sid}));
    EXPECT_EQ(Read<uint32_t>(destination.mob.address, 12),
              (Words{0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4}));
}

// Raster operations, colour keys, fills and text.
TEST_F(SVGACopies, OfWindowingSystemsAreChecked) {
    const Surface a = DefinePicture();
    const Surface b = DefinePicture(SVGA3D_B8G8R8X8_UNORM);
    const Surface volume = DefineSurface({.format = SVGA3D_A8R8G8B8,
                                          .extent = {kSide, kSide, 4},
                                          .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    const auto letters = [this](Svga3dExtent extent) {
        return DefineSurface({.format = SVGA3D_ALPHA8,
                              .extent = extent,
                              .flags = SVGA3D_SURFACE_BIND_SHADER_RESOURCE});
    };
    const Surface gamma = letters({512, 16, 1});
    const Surface wrongGamma = letters({512, 8, 1});
    const Surface text = letters({64, 8, 1});
    ASSERT_EQ(Flush(), SVGA_CB_COMPLETED) << ErrorOffset();

    // The low half of the operation word selects the operation and the high half is its extension.
    // Operation 7 is taken with 0xFF there and refused with 0x100; operation 1 is taken with
    // 0xFFFF, but 3 is refused with 0.
    const auto blit = [&](uint32_t operation, const Svga3dCopyRegion& box) {
        return AppendBox({a.sid, 0, 0, b.sid, 0, 0, operation}, box);
    };
    // The boxes have different sizes, 4 x 4 at 0, 0 and 9 x 9 at 1, 1, so these commands must
    // accept scaling. The resize adds six zero words at the end, since the command is 26 words
    // long.
    const auto toBox = [&](const Surface& to, uint32_t flags) {
        Words words = {a.sid, 0, 0, to.sid, 0, 0, 0x123456, flags, 0, 0,
                       0,     4, 4, 1,      1, 1, 0,        9,     9, 1};
        words.resize(26);
        return words;
    };
    // The index picks a row of the gamma image, which must be 512 x 16: 15 is the last, and 16 is
    // refused. An index of kNone goes with no gamma image at all, and naming one with it is
    // refused.
    const auto blend = [&](const Surface& table, uint32_t index, uint32_t offset) {
        return Words{a.sid, 0,    0,      b.sid,  0, 0, table.sid, 0, 0, text.sid, 0, 0,
                     index, 0xFF, 0x1000, offset, 0, 1, 2,         0, 8, 6,        1};
    };
    const struct {
        const char* name;
        uint32_t id;
        Words words;
        bool isTaken;
    } kCases[] = {
        {"copy", SVGA_CMD_BIT_BLT, blit(0xFFFF0001, kBox), true},
        {"operation 0", SVGA_CMD_BIT_BLT, blit(0xFFFF0000, kBox), false},
        {"operation 8", SVGA_CMD_BIT_BLT, blit(0xFFFF0008, kBox), false},
        {"an extension that isn't read", SVGA_CMD_BIT_BLT, blit(0x00000003, kBox), false},
        {"an extension", SVGA_CMD_BIT_BLT, blit(0x00FF0007, kBox), true},
        {"too large an extension", SVGA_CMD_BIT_BLT, blit(0x01000007, kBox), false},
        {"a box outside", SVGA_CMD_BIT_BLT, blit(0xFFFF0001, {12, 0, 0, 5, 1, 1, 0, 0, 0}), false},
        {"colour key", SVGA_CMD_TRANSPARENT_BLT, toBox(b, 1), true},
        {"flag 2", SVGA_CMD_TRANSPARENT_BLT, toBox(b, 2), false},
        {"translucent", SVGA_CMD_ALPHA_BLEND, toBox(b, 0), true},
        {"to a volume", SVGA_CMD_ALPHA_BLEND, toBox(volume, 0), false},
        {"fill", SVGA_CMD_COLOR_FILL, {a.sid, 0, 0, 0xFF, 0xFFFF0001, 15, 15, 1, 1}, true},
        {"fill nothing", SVGA_CMD_COLOR_FILL, {a.sid, 0, 0, 0xFF, 0xFFFF0001, 3, 3, 0, 1}, true},
        {"fill outside", SVGA_CMD_COLOR_FILL, {a.sid, 0, 0, 0xFF, 0xFFFF0001, 15, 15, 2, 1}, false},
        {"text", SVGA_CMD_CLEAR_TYPE_BLEND, blend(gamma, 15, 50), true},
        {"text without gamma", SVGA_CMD_CLEAR_TYPE_BLEND, blend({}, kNone, 0), true},
        {"a gamma image for nothing", SVGA_CMD_CLEAR_TYPE_BLEND, blend(gamma, kNone, 0), false},
        {"gamma 16", SVGA_CMD_CLEAR_TYPE_BLEND, blend(gamma, 16, 0), false},
        {"a small gamma image", SVGA_CMD_CLEAR_TYPE_BLEND, blend(wrongGamma, 0, 0), false},
        {"no more letters", SVGA_CMD_CLEAR_TYPE_BLEND, blend(gamma, 15, 56), false},
        {"letters from before the first", SVGA_CMD_CLEAR_TYPE_BLEND, blend(gamma, 15, kNone - 1),
         false},
    };
    // An empty fill is taken here, unlike the empty box of SVGA_CMD_COPY_SURFACE in the test
    // above. A fill from 15 may be one pixel wide but not two.
    for (const auto& test : kCases) {
        EXPECT_EQ(Takes(test.id, test.words), test.isTaken) << test.name;
    }
}

// More pixels than a renderer draws at a time: the command is done in parts, and no box twice.
TEST_F(SVGACopies, TakeTurnsWithOthers) {
    constexpr uint32_t kWide = 4096, kBoxes = 150;
    // The functions put into the renderer's table below capture nothing, so what they count has to
    // be static.
    static uint32_t numCopies, numFences;
    const auto define = [&] {
        return DefineSurface(
            {.format = SVGA3D_R8_UNORM, .extent = {kWide, kWide, 1}, .flags = kDrawn});
    };
    const Surface source = define();
    const Surface destination = define();
    Words command = {source.sid, 0, 0, destination.sid, 0, 0};
    // Each box is 4096 x 4096, about 16.8 million pixels, and 150 of them make about 2.5 billion
    // in a single command.
    for (uint32_t i = 0; i < kBoxes; i++) {
        command = AppendBox(command, {0, 0, 0, kWide, kWide, 1, 0, 0, 0});
    }
    // Both surfaces are in the renderer before its functions are replaced and the counters set to
    // zero, so the work of getting them there isn't counted.
    Realize(source);
    Realize(destination);
    {
        const SVGAUserLockScope lock;
        numCopies = numFences = 0;
        mksRenderOps.active.SurfaceCopy = [](const auto&, const auto&, const auto&) {
            numCopies++;
        };
        // Fences are numbered from 1, so that none of them is 0.
        mksRenderOps.active.CreateFence = []() -> uint64_t { return ++numFences; };
    }
    EXPECT_TRUE(Takes(SVGA_CMD_COPY_SURFACE, command));
    const SVGAUserLockScope lock;
    // Exactly one copy for each box: going on after a pause neither repeats the box it stopped at
    // nor leaves one out. The fences show that there were pauses.
    EXPECT_EQ(numCopies, kBoxes);
    EXPECT_GE(numFences, 3u);
}

}  // namespace
