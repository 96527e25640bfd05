// A surface's contents are in guest memory, in the renderer, or in parts here and there. Whatever
// is done with surfaces, and whatever the adapter does with them meanwhile, the guest finds what it
// put there: commands at random are compared with plain copies of all images.
//
// QEV_TEST_COMMANDS says how many commands are sent, QEV_TEST_SEED which.
#include <gmock/gmock.h>

#include <cstdlib>
#include <random>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/objects/svgaSurface.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "devices/svga/testing/svga3dGuest.h"
#include "lib/svga/sDraw.h"
#include "lib/svga/svga3dBlt.h"
#include "mks/renderers/gl/testing/glTest.h"

namespace {

using svga3dDriver::Mob;
using svga3dDriver::SurfaceDesc;
using svgaGuest::Words;
using Bytes = std::vector<uint8_t>;

// Each step of a test picks an image and an action with a seeded generator, works out the result
// in truth_, plain byte arrays laid out like the surfaces' memory, and sends the matching command.
// Readbacks bring the newest contents to guest memory, where they are compared with truth_.
// SVGAContents holds these steps, SVGAContentsInGL runs them with the OpenGL renderer, and
// SVGAKeptContents puts its own start, commands and steps in their place. The surface list, mobs_,
// spares_ and truth_ are indexed by surface id, so StartMachine has to fill what the steps use
// before the first of them runs.
constexpr uint64_t kDrawn = SVGA3D_SURFACE_BIND_RENDER_TARGET | SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
constexpr uint64_t kTexture = SVGA3D_SURFACE_BIND_SHADER_RESOURCE;
// Filled anew by each StartMachine, so that one test leaves nothing for the next. The position in
// the list serves as the surface id, which holds only while surfaces are defined in this order and
// their ids count up from 0.
std::vector<SurfaceDesc> surfaces;  // these, and others of any format
const SurfaceDesc kSurfaces[] = {
    {.format = SVGA3D_A8R8G8B8, .extent = {16, 16, 1}, .flags = kDrawn},
    {.format = SVGA3D_A8R8G8B8, .extent = {16, 16, 1}, .flags = kDrawn},
    {.format = SVGA3D_A8R8G8B8, .extent = {17, 9, 1}, .numMipLevels = 3, .flags = kDrawn},
    {.format = SVGA3D_A8R8G8B8,
     .extent = {12, 7, 1},
     .arraySize = 3,
     .flags = kTexture | SVGA3D_SURFACE_ARRAY},
    {.format = SVGA3D_DXT1, .extent = {20, 12, 1}, .numMipLevels = 5, .flags = kTexture},
    {.format = SVGA3D_DXT1, .extent = {16, 8, 1}, .flags = kTexture},
    {.format = SVGA3D_A8R8G8B8, .extent = {20, 10, 1}, .flags = SVGA3D_SURFACE_SCREENTARGET},
    {.format = SVGA3D_R8_UNORM,
     .extent = {5, 6, 1},
     .numMipLevels = 3,
     .arraySize = 2,
     .flags = kTexture | SVGA3D_SURFACE_ARRAY | SVGA3D_SURFACE_ALIGN16},
    {.format = SVGA3D_A8R8G8B8, .extent = {6, 5, 4}, .flags = kTexture | SVGA3D_SURFACE_VOLUME},
    {.format = SVGA3D_BUFFER, .extent = {300, 1, 1}, .flags = SVGA3D_SURFACE_BIND_VERTEX_BUFFER},
    {.format = SVGA3D_BUFFER, .extent = {256, 1, 1}, .flags = SVGA3D_SURFACE_BIND_INDEX_BUFFER},
    {.format = SVGA3D_BUFFER, .extent = {8192, 1, 1}, .flags = SVGA3D_SURFACE_TRANSFER_FROM_BUFFER},
    {.format = SVGA3D_BUFFER, .extent = {8192, 1, 1}, .flags = SVGA3D_SURFACE_TRANSFER_TO_BUFFER},
};
// Positions in kSurfaces, which have to follow when that list changes. Copy and TakeStep also name
// surfaces 0, 1 and 6 by number.
constexpr uint32_t kFromBuffer = 11;
constexpr uint32_t kToBuffer = 12;

uint32_t GetSetting(const char* name, uint32_t otherwise) {
    const char* const text = getenv(name);
    // Base 0 takes decimal, 0x for hexadecimal and a leading 0 for octal. Text that is no number
    // gives 0, and with 0 commands a test passes without having done a step.
    return text != nullptr ? static_cast<uint32_t>(strtoul(text, nullptr, 0)) : otherwise;
}

// An image of the model.
struct Image {
    uint32_t sid;
    uint32_t face;
    uint32_t mipLevel;

    const SurfaceDesc& Desc() const { return surfaces[sid]; }
    Svga3dExtent Extent() const { return SVGA3dExtent_MipLevel(Desc().extent, mipLevel); }
    const Svga3dFormatInfo& Info() const { return SVGA3dFormat_GetInfo(Desc().format); }
    // The argument is the start of the whole surface's bytes, be it truth_, a copy of guest memory
    // or fresh random pixels; the view points into it and owns nothing. The offset has to follow
    // the layout of the guest's memory, including the alignment flag, or the wrong bytes would be
    // compared.
    Svga3dImageView ViewOf(uint8_t* surface) const {
        Svga3dImageView view = {.format = Desc().format, .extent = Extent()};
        view.rowPitch = SVGA3dFormat_GetRowPitch(Info(), view.extent);
        SVGA3dSurface_ComputeSlicePitch(&view);
        const bool isAligned = (Desc().flags & SVGA3D_SURFACE_ALIGN16) != 0;
        view.data = surface + SVGA3dSurface_GetImageOffset(Desc().format, Desc().extent,
                                                           Desc().numMipLevels, Desc().arraySize,
                                                           mipLevel, face, 0, isAligned ? 4 : 0);
        return view;
    }
    // Mip levels of one face lie together: with 3 levels, level 2 of face 1 is subresource 1 * 3 +
    // 2 = 5.
    uint32_t Subresource() const { return face * Desc().numMipLevels + mipLevel; }
    bool operator==(const Image&) const = default;
};

class SVGAContents : public svga3dDriver::Driver<svga3dGuest::Guest> {
  protected:
    void SetUp() override { StartMachine(); }
    // Apart from SetUp so that SVGAContentsInGL can first find out whether OpenGL is there, and
    // SVGAKeptContents can start another machine behind the same check.
    virtual void StartMachine() {
        PowerOn3D("memsize = 64\n");
        StartDriver();
        {
            // Of later hardware.
            const SVGAUserLockScope lock;
            svgaUser.shared->Set(SVGA_REG_CAP2, SVGA_CAP2_INTRA_SURFACE_COPY | SVGA_CAP2_DX2);
        }
        // The request and a frame come between the change of the register and the first surface,
        // so that the adapter has had its turn to take up the new capabilities.
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_DISPATCH);
        RunFrame();
        AddFormats();
        for (const SurfaceDesc& desc : surfaces) {
            const svga3dDriver::Surface surface = DefineSurface(desc);
            mobs_.push_back(surface.mob);
            spares_.push_back(DefineMob(surface.mob.size));
            // The same random bytes go to the model and to guest memory. No update command
            // follows, so the contents start out in guest memory alone.
            truth_.push_back(RandomBytes(surface.mob.size));
            Write(surface.mob.address, truth_.back());
        }
        ASSERT_EQ(Flush(), SVGA_CB_COMPLETED);
    }

    // Not all bytes are numbers that OpenGL keeps, or there are no pixels.
    static bool IsRounded(uint32_t format) {
        // Random bytes may form floating-point values, such as NaNs, whose bits need not survive a
        // way through the renderer. The range test relies on the numbers of the formats from
        // SVGA3D_R32G8X24_TYPELESS to SVGA3D_X32_G8X24_UINT following each other. Only the random
        // formats are sifted by this, not those in kSurfaces.
        return (SVGA3dFormat_GetInfo(format).flags & (SVGA3D_FMT_FLOAT | SVGA3D_FMT_BUFFER)) != 0 ||
               format == SVGA3D_Z_DF24 ||
               (format >= SVGA3D_R32G8X24_TYPELESS && format <= SVGA3D_X32_G8X24_UINT);
    }
    void AddFormats() {
        constexpr uint32_t kFormats = 8;
        const SVGAUserLockScope lock;
        surfaces.assign(std::begin(kSurfaces), std::end(kSurfaces));
        // Draws until eight descriptions have been accepted. Those turned down use up random
        // numbers too, so a change of the conditions here changes all commands that follow for the
        // same seed.
        while (surfaces.size() < std::size(kSurfaces) + kFormats) {
            const SurfaceDesc desc = {.format = 1 + Below(kSVGA3dFormats - 1),
                                      .extent = {1 + Below(20), 1 + Below(20), 1},
                                      .numMipLevels = 1 + Below(2),
                                      .flags = kTexture};
            SVGASurfaceEntry entry = {.format = desc.format,
                                      .numMipLevels = desc.numMipLevels,
                                      .extent = desc.extent,
                                      .arraySize = 1};
            entry.SetFlags(desc.flags);
            if (!IsRounded(desc.format) && SVGASurface_IsActiveDesc(0, entry)) {
                surfaces.push_back(desc);
            }
        }
    }

    // The end must not be 0. std::mt19937 gives the same numbers with every library, and a plain
    // remainder keeps it so, while std::uniform_int_distribution may differ between libraries and
    // a seed would no longer stand for one run.
    uint32_t Below(uint32_t end) { return static_cast<uint32_t>(engine_() % end); }
    bool OneIn(uint32_t n) { return Below(n) == 0; }
    Bytes RandomBytes(size_t count) {
        Bytes bytes(count);
        for (uint8_t& byte : bytes) {
            byte = static_cast<uint8_t>(engine_());
        }
        return bytes;
    }
    Image AnyImage(uint32_t sid) {
        // Values in braces are evaluated from left to right, so the face is drawn before the mip
        // level with any compiler. As arguments of a function call their order would be open.
        return {sid, Below(surfaces[sid].arraySize), Below(surfaces[sid].numMipLevels)};
    }
    Image AnyImage() { return AnyImage(Below(static_cast<uint32_t>(surfaces.size()))); }

    // A part of a line of that many pixels, in whole blocks where the line has them.
    std::pair<uint32_t, uint32_t> AnyRange(uint32_t length, uint32_t block) {
        // Rounded up, so a line that ends within a block counts that block too. A length of at
        // least 1 gives at least one block, which keeps the calls of Below from dividing by 0.
        const uint32_t blocks = (length + block - 1) / block;
        const uint32_t first = OneIn(3) ? 0 : Below(blocks);
        const uint32_t count = OneIn(3) ? blocks - first : 1 + Below(blocks - first);
        // Only the last block may be cut short. A line of 10 pixels in blocks of 4 has 3 blocks;
        // the range that starts at block 2 is {8, min(4, 10 - 8)}, that is 2 pixels from pixel 8.
        return {first * block, std::min(count * block, length - first * block)};
    }
    Svga3dRegion AnyBox(const Image& image) {
        const Svga3dExtent extent = image.Extent();
        const auto [x, width] = AnyRange(extent.width, image.Info().block.width);
        const auto [y, height] = AnyRange(extent.height, image.Info().block.height);
        const auto [z, depth] = AnyRange(extent.depth, 1);
        return {x, y, z, width, height, depth};
    }
    static Words Append(Words words, const Svga3dRegion& b) {
        words.insert(words.end(), {b.x, b.y, b.z, b.width, b.height, b.depth});
        return words;
    }
    static Words Append(Words words, const Svga3dCopyRegion& b) {
        words.insert(words.end(),
                     {b.x, b.y, b.z, b.width, b.height, b.depth, b.srcX, b.srcY, b.srcZ});
        return words;
    }

    // Each command is flushed by itself and has to complete before the next step, so a failure
    // belongs to the command that is printed. SVGAKeptContents sends the same words through the
    // FIFO instead.
    virtual void Run(uint32_t id, const Words& words) {
        Put(id, words);
        EXPECT_EQ(Flush(), SVGA_CB_COMPLETED) << id << ": " << testing::PrintToString(words);
    }

    Bytes ReadGuest(uint32_t sid) { return Read<uint8_t>(mobs_[sid].address, mobs_[sid].size); }
    // To be called only when guest memory must hold the newest contents, as after a readback. At
    // other times they may be in the renderer alone, and a difference would mean nothing. Just
    // this image is compared, not the bytes between images.
    void ExpectGuestHas(const Image& image) {
        Bytes guest = ReadGuest(image.sid);
        EXPECT_TRUE(SDraw_CompareRaw(image.ViewOf(truth_[image.sid].data()),
                                     image.ViewOf(guest.data()), SDrawReport::Log))
            << "image " << image.face << ", " << image.mipLevel << " of surface " << image.sid
            << ", " << SVGA3dFormat_Name(image.Desc().format) << " " << image.Desc().extent.width
            << "x" << image.Desc().extent.height;
    }
    void ExpectGuestHasAll(uint32_t sid) {
        for (uint32_t face = 0; face < surfaces[sid].arraySize; face++) {
            for (uint32_t mipLevel = 0; mipLevel < surfaces[sid].numMipLevels; mipLevel++) {
                ExpectGuestHas({sid, face, mipLevel});
            }
        }
    }

    // ---- What the guest does ----

    void Draw(const Image& image) {
        const Svga3dRegion box = AnyBox(image);
        Bytes pixels = RandomBytes(mobs_[image.sid].size);
        // Guest memory may be older than the surface, so the box is put into what is there now,
        // and separately into the model. Writing all of truth_ would bring the memory up to date
        // outside the box as well and hide contents that the adapter had lost.
        Bytes guest = ReadGuest(image.sid);
        const Svga3dCopyRegion copy = {box.x,     box.y, box.z, box.width, box.height,
                                       box.depth, box.x, box.y, box.z};
        for (Bytes* const bytes : {&guest, &truth_[image.sid]}) {
            SVGA3dBlt_ConvertImage(image.ViewOf(pixels.data()), image.ViewOf(bytes->data()), copy);
        }
        Write(mobs_[image.sid].address, guest);
        // Two commands for the same update: one names the image by face and mip level, the other
        // by subresource number.
        OneIn(2)
            ? Run(SVGA_CMD_UPDATE_GB_IMAGE, Append({image.sid, image.face, image.mipLevel}, box))
            : Run(SVGA_CMD_DX_UPDATE_SUBRESOURCE, Append({image.sid, image.Subresource()}, box));
    }

    void DrawAll(uint32_t sid) {
        truth_[sid] = RandomBytes(mobs_[sid].size);
        Write(mobs_[sid].address, truth_[sid]);
        Run(SVGA_CMD_UPDATE_GB_SURFACE, {sid});
    }

    void Replace(const Image& image) {
        // From here on the old contents of the image may be gone, so the model has nothing to
        // expect until the whole image has been written and updated. A box of only a part would
        // leave the rest undefined.
        Run(SVGA_CMD_INVALIDATE_GB_IMAGE, {image.sid, image.face, image.mipLevel});
        const Svga3dExtent extent = image.Extent();
        const Svga3dCopyRegion all = {0, 0, 0, extent.width, extent.height, extent.depth, 0, 0, 0};
        Bytes pixels = RandomBytes(mobs_[image.sid].size);
        Bytes guest = ReadGuest(image.sid);
        for (Bytes* const bytes : {&guest, &truth_[image.sid]}) {
            SVGA3dBlt_ConvertImage(image.ViewOf(pixels.data()), image.ViewOf(bytes->data()), all);
        }
        Write(mobs_[image.sid].address, guest);
        Run(SVGA_CMD_UPDATE_GB_IMAGE,
            Append({image.sid, image.face, image.mipLevel},
                   Svga3dRegion{0, 0, 0, extent.width, extent.height, extent.depth}));
    }

    // The spare becomes the memory of the surface, and the old one the spare for next time. New
    // bytes are in place before the bind, and the model takes them as the contents, whatever the
    // surface held before.
    void Rebind(uint32_t sid) {
        const uint32_t old = mobs_[sid].id;
        std::swap(mobs_[sid], spares_[sid]);
        truth_[sid] = RandomBytes(mobs_[sid].size);
        Write(mobs_[sid].address, truth_[sid]);
        // The conditional bind names the object that is bound now, so its condition is met. Its
        // flags are 0, 1 or 2, and with each the contents of the new object must win.
        OneIn(2) ? Run(SVGA_CMD_BIND_GB_SURFACE, {sid, mobs_[sid].id})
                 : Run(SVGA_CMD_COND_BIND_GB_SURFACE, {sid, old, mobs_[sid].id, Below(3)});
    }

    void Copy(const Image& from, const Image& to) {
        // The model copies bytes within one format only. Pairs that differ send nothing, though
        // the step still counts.
        if (from.Desc().format != to.Desc().format) {
            return;
        }
        Svga3dRegion box = AnyBox(from);
        // Gives the place in the target and a limit for the size. The copy is as large as the
        // smaller of both boxes, so it stays within both images.
        const Svga3dRegion target = AnyBox(to);
        const Svga3dExtent block = from.Info().block;
        // Cuts the length to what both sides have and then down to whole blocks. With blocks of 4,
        // lengths 10 and 12 give 8, and lengths 2 and 4 give 0, upon which nothing is copied. A
        // depth has unit 1 and never gets to 0.
        const auto fit = [](uint32_t* length, uint32_t other, uint32_t unit) {
            *length = std::min(*length, other);
            *length = *length >= unit ? *length / unit * unit : 0;
        };
        fit(&box.width, target.width, block.width);
        fit(&box.height, target.height, block.height);
        fit(&box.depth, target.depth, 1);
        if (box.width == 0 || box.height == 0) {
            return;
        }
        const Svga3dCopyRegion copy = {target.x,  target.y, target.z, box.width, box.height,
                                       box.depth, box.x,    box.y,    box.z};
        const Svga3dImageView source = from.ViewOf(truth_[from.sid].data());
        // Source and target may overlap here, and a plain conversion could read pixels that it has
        // already overwritten. Two images of one surface share an array in truth_ but not their
        // bytes, so they take the other way.
        if (from == to) {
            SVGA3dBlt_CopyWithinImage(source, copy);
        } else {
            SVGA3dBlt_ConvertImage(source, to.ViewOf(truth_[to.sid].data()), copy);
        }
        // A buffer is a single row, so two offsets and a width say everything. Without
        // guest-backed objects, as in SVGAKeptContents, buffers go on to SVGA_CMD_COPY_SURFACE
        // below.
        if (from.Desc().format == SVGA3D_BUFFER && from.sid != to.sid && svgaUser.gbObjects &&
            OneIn(2)) {
            return Run(SVGA_CMD_DX_COPY_BUFFER, {to.sid, from.sid, copy.x, copy.srcX, copy.width});
        }
        // Surfaces 0, 1 and 6 have one image each and the same format, which is what a command
        // without face and mip level can name.
        const auto isSimple = [](uint32_t sid) {
            return svgaUser.gbObjects && (sid < 2 || sid == 6);
        };
        if (isSimple(from.sid) && isSimple(to.sid) && from.sid != to.sid && OneIn(2)) {
            Run(SVGA_CMD_DX_COPY_SIMPLE_SURFACE, Append({from.sid, to.sid}, copy));
            // No readback is sent before this check: the command itself has to leave the result in
            // guest memory.
            return ExpectGuestHas(to);
        }
        Run(SVGA_CMD_COPY_SURFACE,
            Append({from.sid, from.face, from.mipLevel, to.sid, to.face, to.mipLevel}, copy));
    }

    // To or from a buffer, with rows that are as short as can be.
    void Transfer(const Image& image) {
        const SurfaceDesc& desc = image.Desc();
        const Svga3dRegion box = AnyBox(image);
        if ((image.Info().flags & (SVGA3D_FMT_BUFFER | SVGA3D_FMT_PLANAR)) != 0) {
            return;
        }
        // Buffers have all bits, and other formats may have some without use.
        const bool isFrom = image.sid >= std::size(kSurfaces) || OneIn(2);
        const uint32_t buffer = isFrom ? kFromBuffer : kToBuffer;
        // The largest offset is 16 * 31 = 496. A box of 20 by 20 pixels at 16 bytes each takes
        // 6400 bytes and so ends at 6896, within the 8192 of either buffer. Larger surfaces or
        // offsets need larger buffers.
        const uint32_t offset = 16 * Below(32);
        Svga3dImageView view = {.format = desc.format,
                                .extent = {box.width, box.height, box.depth}};
        view.rowPitch = SVGA3dFormat_GetRowPitch(image.Info(), view.extent);
        SVGA3dSurface_ComputeSlicePitch(&view);
        // The buffer's own entry in truth_ is the source or the target, so later copies and
        // readbacks of the buffer are checked against what was transferred.
        view.data = truth_[buffer].data() + offset;
        const Svga3dImageView pixels = image.ViewOf(truth_[image.sid].data());
        if (isFrom) {
            SVGA3dBlt_ConvertImage(
                view, pixels, {box.x, box.y, box.z, box.width, box.height, box.depth, 0, 0, 0});
            Run(SVGA_CMD_DX_TRANSFER_FROM_BUFFER,
                Append({buffer, offset, view.rowPitch, view.slicePitch, image.sid,
                        image.Subresource()},
                       box));
        } else {
            SVGA3dBlt_ConvertImage(
                pixels, view, {0, 0, 0, box.width, box.height, box.depth, box.x, box.y, box.z});
            Words words = Append({image.sid, image.Subresource()}, box);
            // The two commands order their words differently: this one has the surface and box
            // first, then the buffer and its pitches, and a last word of 0.
            words.insert(words.end(), {buffer, offset, view.rowPitch, view.slicePitch, 0});
            Run(SVGA_CMD_DX_TRANSFER_TO_BUFFER, words);
        }
    }

    // ---- What the adapter does ----

    virtual void Disturb() {
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        switch (Below(5)) {
            case 0:
                return SVGA3d_BeforeRendererChange();
            case 1:
                return SVGA3d_FlushSurfaces();
            case 2:
                return SVGA3d_InvalidateAll();
            case 3:
                return SVGA3d_Maintain();
            default:
                // After this phase guest memory alone must hold everything, so all surfaces are
                // compared without a readback. What the other cases lose shows only in later
                // steps.
                SVGA3d_CheckpointPhase(CHECKPOINT_MODE_STUNNING);
                for (uint32_t sid = 0; sid < static_cast<uint32_t>(surfaces.size()); sid++) {
                    ExpectGuestHasAll(sid);
                }
        }
    }

    virtual void TakeStep() {
        const Image image = AnyImage();
        // The repeated cases are weights: 3 of 14 steps draw and 3 copy. The last case disturbs
        // one time in three, so about 1 step in 42, or some 48 of 2000; otherwise it does nothing.
        switch (Below(14)) {
            case 0:
            case 1:
            case 2:
                return Draw(image);
            case 3:
                return DrawAll(image.sid);
            case 4:
                return Replace(image);
            case 5:
                return Rebind(image.sid);
            case 6:
            case 7:
            case 8:
                return Copy(image, AnyImage());
            case 9:
                return Transfer(image);
            case 10:
                if (OneIn(2)) {
                    // The whole arrays can be assigned because surfaces 0 and 1 have the same
                    // format, size and number of images.
                    truth_[1] = truth_[0];
                    return Run(SVGA_CMD_COPY_WHOLE_SURFACE, {0, 1});
                }
                std::ranges::fill(truth_[image.sid], 0);
                return Run(SVGA_CMD_ZERO_SURFACE, {image.sid});
            case 11:
                Run(SVGA_CMD_READBACK_GB_IMAGE, {image.sid, image.face, image.mipLevel});
                return ExpectGuestHas(image);
            case 12:
                Run(SVGA_CMD_READBACK_GB_SURFACE, {image.sid});
                return ExpectGuestHasAll(image.sid);
            default:
                return OneIn(3) ? Disturb() : void();
        }
    }

    void UseSurfaces(uint32_t count) {
        // The setting replaces the count of every test that comes through here. The loop ends at
        // the first failure, since later differences may only follow from it, and the trace gives
        // the number of the step.
        count = GetSetting("QEV_TEST_COMMANDS", count);
        for (uint32_t i = 0; i < count && !HasFailure(); i++) {
            SCOPED_TRACE(i);
            TakeStep();
        }
    }

    std::vector<Mob> mobs_;    // by surface
    std::vector<Mob> spares_;  // others of the same size
    // What each surface should hold now, wherever the adapter keeps it. A step changes it together
    // with the command it sends.
    std::vector<Bytes> truth_;
    std::mt19937 engine_{GetSetting("QEV_TEST_SEED", 1)};
};

TEST_F(SVGAContents, AreKept) { UseSurfaces(2000); }

class SVGAContentsInGL : public SVGAContents {
  protected:
    void SetUp() override {
        const bool hasGL = GLTest({}).Starts();
        // Done before the result is looked at, so the locks of the trial are undone whether the
        // test is skipped or goes on to StartMachine.
        MKSLocks_Exit();
        if (!hasGL) {
            GTEST_SKIP() << "there is no OpenGL here";
        }
        StartMachine();
    }
    void StartRenderer() override { StartGL(); }
};

TEST_F(SVGAContentsInGL, AreKept) { UseSurfaces(600); }

// Formats that OpenGL keeps in another way, and pairs of pixels at an odd width.
TEST_F(SVGAContentsInGL, HaveAllBytes) {
    for (const uint32_t format :
         {SVGA3D_UYVY, SVGA3D_YUY2, SVGA3D_BUMPX8L8V8U8, SVGA3D_A2W10V10U10, SVGA3D_R5G6B5}) {
        SCOPED_TRACE(SVGA3dFormat_Name(format));
        const Svga3dExtent extent = {9, 7, 1};
        const auto surface = DefineSurface({.format = format, .extent = extent, .flags = kTexture});
        // The surface is not in the list of surfaces, so Image cannot describe it and both views
        // are built by hand. The bytes come by value because a view needs a pointer it could write
        // through.
        const auto expect = [&](Bytes bytes) {
            Run(SVGA_CMD_READBACK_GB_SURFACE, {surface.sid});
            Bytes got = Read<uint8_t>(surface.mob.address, surface.mob.size);
            Svga3dImageView expected = {.format = format, .extent = extent};
            expected.rowPitch = SVGA3dFormat_GetRowPitch(SVGA3dFormat_GetInfo(format), extent);
            SVGA3dSurface_ComputeSlicePitch(&expected);
            Svga3dImageView found = expected;
            expected.data = bytes.data();
            found.data = got.data();
            EXPECT_TRUE(SDraw_CompareRaw(expected, found, SDrawReport::Log));
        };
        const Bytes bytes = RandomBytes(surface.mob.size);
        Write(surface.mob.address, bytes);
        // A copy in place leaves the newest contents in the renderer.
        Run(SVGA_CMD_COPY_SURFACE,
            {surface.sid, 0, 0, surface.sid, 0, 0, 0, 0, 0, 2, 1, 1, 0, 0, 0});
        expect(bytes);
        Run(SVGA_CMD_ZERO_SURFACE, {surface.sid});
        // The bytes themselves must be 0, also in formats where that is not black.
        expect(Bytes(surface.mob.size));
    }
}

// ---- Surfaces that the adapter keeps ------------------------------------------------------------

// Of guests without guest-backed objects: contents come and go through the frame buffer.
class SVGAKeptContents : public SVGAContentsInGL {
  protected:
    static constexpr uint32_t kToSurface = 1;
    static constexpr uint32_t kFromSurface = 2;
    static constexpr uint32_t kDiscard = 1;
    static constexpr uint32_t kMemory = 0x200000;  // in the frame buffer

    // Leaves mobs_ and spares_ empty, so steps that use them, such as Draw, Rebind or
    // ExpectGuestHas, must not run in this class.
    void StartMachine() override {
        PowerOn3D("memsize = 64\nvirtualHW.version = 9\n");
        StartDriver();
        surfaces = {
            {.format = SVGA3D_A8R8G8B8, .extent = {17, 9, 1}, .numMipLevels = 3},
            {.format = SVGA3D_A8R8G8B8, .extent = {17, 9, 1}},
            {.format = SVGA3D_A8R8G8B8,
             .extent = {8, 8, 1},
             .numMipLevels = 2,
             .arraySize = 6,
             .flags = SVGA3D_SURFACE_CUBEMAP},
            {.format = SVGA3D_DXT1, .extent = {20, 12, 1}, .numMipLevels = 3},
            {.format = SVGA3D_YUY2, .extent = {9, 7, 1}},
            {.format = SVGA3D_BUFFER, .extent = {300, 1, 1}},
            {.format = SVGA3D_BUFFER, .extent = {200, 1, 1}},
        };
        for (uint32_t sid = 0; sid < surfaces.size(); sid++) {
            const SurfaceDesc& desc = surfaces[sid];
            Words words = {sid, static_cast<uint32_t>(desc.flags), desc.format};
            // The command has six counts of mip levels, 0 for faces that are not there, and then
            // one size for each image, face by face. The cube map with 2 levels has 12 sizes, and
            // i % 2 gives the level of each.
            for (uint32_t face = 0; face < 6; face++) {
                words.push_back(face < desc.arraySize ? desc.numMipLevels : 0);
            }
            for (uint32_t i = 0; i < desc.arraySize * desc.numMipLevels; i++) {
                const Svga3dExtent extent =
                    SVGA3dExtent_MipLevel(desc.extent, i % desc.numMipLevels);
                words.insert(words.end(), {extent.width, extent.height, extent.depth});
            }
            RunOld(SVGA_CMD_DEFINE_SURFACE, words);
            // Zeros, though nothing has been uploaded: a surface that is read before it is first
            // filled is expected to be zero.
            truth_.push_back(Bytes(SVGA3dSurface_GetBackingSize(
                desc.format, desc.flags, desc.extent, desc.numMipLevels, desc.arraySize, 1, 0)));
        }
    }

    void RunOld(uint32_t id, Words words) {
        // The size counts only the words after this header, and is taken before the two are
        // inserted: five words give 20 bytes.
        words.insert(words.begin(), {id, static_cast<uint32_t>(words.size() * sizeof(uint32_t))});
        RunFromFifo(words);
    }

    // The box in the frame buffer, in rows as short as can be.
    Svga3dImageView InMemory(const Image& image, const Svga3dRegion& box) {
        Svga3dImageView view = {.format = image.Desc().format,
                                .extent = {box.width, box.height, box.depth}};
        view.rowPitch = SVGA3dFormat_GetRowPitch(image.Info(), view.extent);
        SVGA3dSurface_ComputeSlicePitch(&view);
        view.data = svgaUser.frameBuffer + kMemory;
        return view;
    }
    void Move(const Image& image, const Svga3dRegion& box, uint32_t direction, uint32_t flags) {
        // The box has its place in the surface and starts at 0 in memory, where only its own
        // pixels lie. The last three words are a suffix that begins with its own size, 12 bytes.
        RunOld(SVGA_CMD_SURFACE_DMA,
               {kSVGAGMRFrameBuffer, kMemory, InMemory(image, box).rowPitch, image.sid, image.face,
                image.mipLevel, direction, box.x, box.y, box.z, box.width, box.height, box.depth, 0,
                0, 0, 12, UINT32_MAX, flags});
    }

    void Fill(const Image& image) {
        const Svga3dExtent extent = image.Extent();
        const Svga3dRegion all = {0, 0, 0, extent.width, extent.height, extent.depth};
        const Svga3dRegion box = OneIn(3) ? all : AnyBox(image);
        const Svga3dImageView memory = InMemory(image, box);
        // One slice is the whole box, because all surfaces of this class have a depth of 1.
        const Bytes pixels = RandomBytes(memory.slicePitch);
        memcpy(memory.data, pixels.data(), pixels.size());
        SVGA3dBlt_ConvertImage(memory, image.ViewOf(truth_[image.sid].data()),
                               {box.x, box.y, box.z, box.width, box.height, box.depth, 0, 0, 0});
        // Discard lets the adapter drop what the image held, so it is given only when the box
        // covers all of it; the model keeps the pixels outside a smaller box.
        Move(image, box, kToSurface, box == all && OneIn(2) ? kDiscard : 0);
    }

    void Expect(const Image& image) {
        const Svga3dRegion box = AnyBox(image);
        const Svga3dImageView memory = InMemory(image, box);
        Bytes expected(memory.slicePitch);
        // Clears what the last transfer left in the same place, so that a command that writes
        // nothing is not taken for a right answer.
        memset(memory.data, 0, memory.slicePitch);
        Svga3dImageView view = memory;
        view.data = expected.data();
        SVGA3dBlt_ConvertImage(image.ViewOf(truth_[image.sid].data()), view,
                               {0, 0, 0, box.width, box.height, box.depth, box.x, box.y, box.z});
        Move(image, box, kFromSurface, 0);
        EXPECT_TRUE(SDraw_CompareRaw(view, memory, SDrawReport::Log))
            << "image " << image.face << ", " << image.mipLevel << " of surface " << image.sid;
    }

    void TakeStep() override {
        const Image image = AnyImage();
        switch (Below(8)) {
            case 0:
            case 1:
            case 2:
                return Fill(image);
            case 3:
            case 4:
                return Copy(image, AnyImage());
            case 5:
            case 6:
                return Expect(image);
            default:
                return OneIn(2) ? Disturb() : void();
        }
    }
    void Run(uint32_t id, const Words& words) override { RunOld(id, words); }
    void Disturb() override {
        const MKSGLLockScope glLock;
        const SVGAUserLockScope lock;
        // Each of the three comes one time in three, the last two by halving the remaining two
        // thirds. Nothing is compared here, as these surfaces have no guest memory of their own; a
        // loss shows in a later Expect.
        OneIn(3)   ? SVGA3d_BeforeRendererChange()
        : OneIn(2) ? SVGA3d_FlushSurfaces()
                   : SVGA3d_CheckpointPhase(CHECKPOINT_MODE_STUNNING);
    }
};

TEST_F(SVGAKeptContents, AreKept) { UseSurfaces(600); }

}  // namespace
