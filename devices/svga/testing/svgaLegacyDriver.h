// For tests of legacy contexts: a driver that gives the renderers' cases (mks/renderers/gl/testing/
// legacyDrawer.h) to the adapter, by commands alone.
//
//     class Scene : public svgaLegacyDriver::Driver<svgaGLGuest::Guest> {};
//
//     PowerOn(kGuestBacked);
//     StartLegacyDriver();
//     const auto device = MakeDevice(7);
//     LegacyDrawer drawer(test, device.get());
//     drawer.DrawAll();
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <memory>
#include <numeric>
#include <span>
#include <vector>

#include "devices/svga/cmd/svgaCommandId.h"
#include "devices/svga/objects/svgaContext.h"
#include "devices/svga/testing/svga3dDriver.h"
#include "lib/svga/svga3dSurface.h"
#include "mks/renderers/gl/testing/legacyRenderOps.h"

namespace svgaLegacyDriver {

using svga3dDriver::Mob;

// Mip levels and faces default to one, so a target or buffer gives just format and extent. Where a
// surface has contents, they are faces * mipLevels images, all levels of face 0 first, then those
// of face 1.
struct Surface {
    uint32_t format;
    Svga3dExtent extent;
    uint32_t mipLevels = 1;
    uint32_t faces = 1;  // 6: a cube
};

// What a device needs of its guest.
class Guest {
  public:
    virtual ~Guest() = default;

    // A 3D command: its parts follow one another, each a record or a span of records.
    template <typename... Parts>
    void Put(uint32_t id, const Parts&... parts) {
        // The command's body in 32-bit words; the id travels beside it to PutCommand.
        std::vector<uint32_t> words;
        const auto append = [&words](const auto& part) {
            std::span<const std::byte> bytes;
            // A vector, array or span contributes its elements, anything else its own bytes.
            // Without this test a vector would send its internal pointers instead of its contents.
            // An empty span adds no words.
            if constexpr (requires { std::span(part); }) {
                bytes = std::as_bytes(std::span(part));
            } else {
                bytes = std::as_bytes(std::span(&part, 1));
            }
            // The end is kept as an index because resize may move the storage; data() is asked for
            // again afterwards.
            const size_t end = words.size();
            // The division rounds down while memcpy copies every byte, so each part must be a
            // multiple of four bytes. Smaller fields have to be packed into one record first, as
            // GuestBacked::SendDraw does.
            words.resize(end + bytes.size() / sizeof(uint32_t));
            memcpy(words.data() + end, bytes.data(), bytes.size());
        };
        (append(parts), ...);
        PutCommand(id, words);
    }
    // Memory that a command fills may be read only after this, and memory that a command takes its
    // input from may be reused only after this.
    virtual void Run() = 0;  // the commands
    virtual Mob DefineMob(uint32_t bytes) = 0;
    // Stays 0 in a Driver with guest-backed objects, since StartLegacyDriver then defines no
    // region.
    virtual uint64_t Region() const = 0;    // the address of kRegion's memory
    // Surfaces and shaders draw from one counter, shared by all devices of the guest, so two
    // contexts never get the same id from it.
    uint32_t NewId() { return nextId_++; }  // of a surface or shader

    template <typename Value>
    static Value Peek(uint64_t address) {
        // Reads guest physical memory directly, so whatever a command was to write there must have
        // been run before.
        Value value;
        PhysMem_Read(address, &value, sizeof value, 0, PHYSMEM_REQUESTER_CPU);
        return value;
    }

  protected:
    virtual void PutCommand(uint32_t id, const std::vector<uint32_t>& words) = 0;

    uint32_t nextId_ = 1;
};

// A guest memory region, for guests without guest-backed objects.
inline constexpr uint32_t kRegion = 3;
// Each image and each readback starts at the region's first byte, so this bounds the largest
// single image, not the sum of a texture's images.
inline constexpr uint32_t kRegionBytes = 8 << 20;

// ---- A driver's contexts -----------------------------------------------------------------------

// Sends what differs from what it has sent before.
class Device : public LegacyDevice {
  public:
    Device(Guest* guest, uint32_t cid) : guest_(guest), cid_(cid) {
        // The copy has to begin as a new context does: SendState leaves out whatever equals it, so
        // a wrong starting value here would leave the device with a state that the case didn't ask
        // for.
        SVGA3dState_InitLegacy(&sent_);
    }

    uint32_t DefineTarget(uint32_t format, uint32_t width, uint32_t height, uint64_t) override {
        // No images are given, so nothing is uploaded and the contents are undefined until a clear
        // or draw.
        return DefineSurface({format, {width, height, 1}}, {});
    }
    uint32_t DefineBuffer(std::span<const std::byte> contents, uint64_t) override {
        // A buffer is a surface one row high whose width is its size in bytes: 48 bytes of
        // vertices give the extent 48 x 1 x 1 and one image of 48 bytes.
        return DefineSurface({SVGA3D_BUFFER, {static_cast<uint32_t>(contents.size()), 1, 1}},
                             {{contents.begin(), contents.end()}});
    }
    uint32_t DefineTexture(const VMGITestTexture& texture) override {
        // The layout chooses the surface's format and puts the images in the order that Define
        // expects.
        const GLCaseImages laidOut = GLCase_LayOutTexture(texture, kLegacyTextureFormats);
        return DefineSurface({laidOut.format, laidOut.extent, laidOut.mipLevels, laidOut.faces},
                             laidOut.images);
    }
    void Clear(const SVGALegacyContextState& state, uint32_t flags, uint32_t color,
               float depth) override {
        // Render targets and the other states must reach the context before the clear that depends
        // on them.
        SendState(state);
        // The zero is the stencil value. The viewport is sent again as the rectangle to clear.
        guest_->Put(SVGA_CMD_CLEAR, cid_, flags, color, depth, 0u, state.viewport);
    }
    void Draw(const SVGALegacyContextState& state, std::span<const MKSRenderVertexDecl> decls,
              std::span<const uint32_t> divisors, const MKSRenderPrimitiveRange& range) override {
        SendState(state);
        SendDraw(decls, divisors, range);
    }
    std::vector<uint32_t> ReadTarget(uint32_t target) override {
        const Svga3dExtent& extent = surfaces_.at(target).extent;
        // One word for each pixel, so this suits formats of four bytes a pixel. A target that this
        // device didn't define makes at() throw.
        std::vector<uint32_t> pixels(size_t{extent.width} * extent.height);
        Read(target, std::as_writable_bytes(std::span(pixels)));
        return pixels;
    }

    // How many samples were drawn since BeginQuery.
    virtual void BeginQuery() = 0;
    virtual uint32_t EndQuery() = 0;

  protected:
    // The one way to make a surface. It is entered in surfaces_ before Define, and that entry
    // later gives Read its extent and the destructor its list of surfaces to destroy.
    uint32_t DefineSurface(const Surface& surface, std::vector<std::vector<std::byte>> images) {
        const uint32_t sid = guest_->NewId();
        surfaces_[sid] = surface;
        Define(sid, surface, images);
        return sid;
    }
    // Images may be empty; otherwise image i belongs to face i / mipLevels and level i %
    // mipLevels.
    virtual void Define(uint32_t sid, const Surface& surface,
                        const std::vector<std::vector<std::byte>>& images) = 0;
    // Fills bytes from face 0, level 0, and returns once the commands have run.
    virtual void Read(uint32_t sid, std::span<std::byte> bytes) = 0;
    virtual void SendDraw(std::span<const MKSRenderVertexDecl> decls,
                          std::span<const uint32_t> divisors,
                          const MKSRenderPrimitiveRange& range) = 0;
    // The type is the shader stage plus one, the kind an SVGA3D_CONST value, and first the
    // register of values[0].
    virtual void SendConstants(uint32_t type, uint32_t kind, uint32_t first,
                               std::span<const std::array<uint32_t, 4>> values) = 0;

    // Calls send(index) for each element that has changed.
    template <typename Array, typename Send>
    static void ForEachChange(const Array& now, Array* before, Send send) {
        for (uint32_t i = 0; i < now.size(); i++) {
            // Bits are compared, not numbers: 0.0 and -0.0 differ and are sent, while a NaN with
            // the same bits is not sent again.
            if (memcmp(&now[i], &(*before)[i], sizeof now[i]) != 0) {
                send(i);
                (*before)[i] = now[i];
            }
        }
    }
    template <typename Value>
    void SendIfChanged(uint32_t id, const Value& now, Value* before) {
        // The whole record is sent when a single byte of it differs, because these commands carry
        // no index.
        if (memcmp(&now, before, sizeof now) != 0) {
            guest_->Put(id, cid_, now);
            *before = now;
        }
    }

    // Brings the context to the given state with commands for the differences, and updates sent_
    // along the way. Clear and Draw both call it first, so a case may change its state freely
    // between them.
    void SendState(const SVGALegacyContextState& state) {
        ForEachChange(state.renderTargets, &sent_.renderTargets, [&](uint32_t i) {
            guest_->Put(SVGA_CMD_SET_RENDER_TARGET, cid_, i, state.renderTargets[i]);
        });
        SendIfChanged(SVGA_CMD_SET_VIEWPORT, state.viewport, &sent_.viewport);
        SendIfChanged(SVGA_CMD_SET_SCISSOR_RECT, state.scissorRect, &sent_.scissorRect);
        SendIfChanged(SVGA_CMD_SET_DEPTH_RANGE, state.depthRange, &sent_.depthRange);
        // Changed render states are gathered into one command as pairs of index and value, not
        // sent one by one.
        std::vector<uint32_t> pairs;
        ForEachChange(state.renderStates, &sent_.renderStates, [&](uint32_t i) {
            pairs.insert(pairs.end(), {i, state.renderStates[i]});
        });
        // With no changes the pairs are empty, and the command still goes out with the cid alone.
        guest_->Put(SVGA_CMD_SET_RENDER_STATES, cid_, pairs);
        std::vector<uint32_t> triples;
        for (uint32_t stage = 0; stage < kSVGA3dTextureStages; stage++) {
            ForEachChange(state.textureStages[stage], &sent_.textureStages[stage], [&](uint32_t i) {
                // The stage is repeated in every triple, so one command can cover several stages:
                // states 3 and 5 of stage 1 give {1, 3, x, 1, 5, y}.
                triples.insert(triples.end(), {stage, i, state.textureStages[stage][i]});
            });
        }
        guest_->Put(SVGA_CMD_SET_TEXTURE_STATES, cid_, triples);
        // Written out rather than left to SendIfChanged because the face stands between the cid
        // and the material.
        if (memcmp(&state.material, &sent_.material, sizeof state.material) != 0) {
            guest_->Put(SVGA_CMD_SET_MATERIAL, cid_, state.materialFace, state.material);
            sent_.material = state.material;
        }
        ForEachChange(state.clipPlanes, &sent_.clipPlanes, [&](uint32_t i) {
            guest_->Put(SVGA_CMD_SET_CLIP_PLANE, cid_, i, state.clipPlanes[i]);
        });
        ForEachChange(state.transforms, &sent_.transforms, [&](uint32_t i) {
            guest_->Put(SVGA_CMD_SET_TRANSFORM, cid_, i, state.transforms[i]);
        });
        // A light is compared as a whole, so a change to its data or its switch alone sends both
        // commands.
        ForEachChange(state.lights, &sent_.lights, [&](uint32_t i) {
            guest_->Put(SVGA_CMD_SET_LIGHT_DATA, cid_, i, state.lights[i].data);
            guest_->Put(SVGA_CMD_SET_LIGHT_ENABLED, cid_, i, state.lights[i].enabled);
        });
        for (const SVGALegacyStage stage : {SVGA_LEGACY_VERTEX, SVGA_LEGACY_PIXEL}) {
            // The device counts shader types from 1: vertex is 1 and pixel is 2.
            const uint32_t type = stage + 1;
            const uint32_t id = state.shaders[stage].id;
            // The ids compared are the case's own, in sent_ too; the translation to the guest's
            // happens only when sending.
            if (id != sent_.shaders[stage].id) {
                guest_->Put(SVGA_CMD_SET_SHADER, cid_, type,
                            id != kSVGA3dNoId ? shaders_.at(id) : id);
                sent_.shaders[stage].id = id;
            }
            SendAllConstants(type, state.constants[stage], &sent_.constants[stage]);
        }
    }
    void SendAllConstants(uint32_t type, const SVGALegacyConstants& now,
                          SVGALegacyConstants* before) {
        using Vector = std::array<uint32_t, 4>;
        ForEachChange(now.floats, &before->floats, [&](uint32_t i) {
            // The bits are carried over as they are; converting the floats to integers would
            // change them.
            const auto value = std::bit_cast<Vector>(now.floats[i]);
            SendConstants(type, SVGA3D_CONST_FLOAT, i, {&value, 1});
        });
        ForEachChange(now.ints, &before->ints, [&](uint32_t i) {
            const auto value = std::bit_cast<Vector>(now.ints[i]);
            SendConstants(type, SVGA3D_CONST_INT, i, {&value, 1});
        });
        ForEachChange(now.bools, &before->bools, [&](uint32_t i) {
            // The flag fills the first word and the other three are zero, so true becomes {1, 0,
            // 0, 0}. GuestBacked sends just that first word.
            const Vector value = {now.bools[i]};
            SendConstants(type, SVGA3D_CONST_BOOL, i, {&value, 1});
        });
    }

    // Not owned. The destructors of both kinds of device still send commands through it, so the
    // guest must outlive its devices.
    Guest* const guest_;
    const uint32_t cid_;
    // What the context holds as far as the commands sent so far tell. GuestBacked corrects it
    // where its contexts start differently.
    SVGALegacyContextState sent_;
    std::map<uint32_t, Surface> surfaces_;
    std::map<uint32_t, uint32_t> shaders_;  // the guest's ids of the case's
};

// Contents go through a guest memory region.
class HostBacked : public Device {
  public:
    HostBacked(Guest* guest, uint32_t cid) : Device(guest, cid) {
        guest_->Put(SVGA_CMD_DEFINE_CONTEXT, cid_);
    }
    ~HostBacked() override {
        // The context goes before the surfaces that it may still have bound.
        guest_->Put(SVGA_CMD_DESTROY_CONTEXT, cid_);
        for (const auto& [sid, surface] : surfaces_) {
            guest_->Put(SVGA_CMD_DESTROY_SURFACE, sid);
        }
        // Runs the destruction now, so that an error in it shows in the test that made the device.
        guest_->Run();
    }

    void DefineShader(uint32_t id, SVGALegacyStage stage,
                      std::span<const uint32_t> tokens) override {
        // The tokens travel inside the command itself, and the case's id serves as the guest's.
        guest_->Put(SVGA_CMD_DEFINE_SHADER, cid_, id, stage + 1u, tokens);
        shaders_[id] = id;
    }

    void BeginQuery() override { guest_->Put(SVGA_CMD_BEGIN_QUERY, cid_, 0u); }
    uint32_t EndQuery() override {
        // The result is to be written to the start of the region, where images also pass; each use
        // runs to its end before the next begins.
        guest_->Put(SVGA_CMD_END_QUERY, cid_, 0u, kRegion, 0u);
        guest_->Run();
        // Three words: the size of the record, its state and the count. State 1 means that the
        // query succeeded.
        const auto result = Guest::Peek<std::array<uint32_t, 3>>(guest_->Region());
        EXPECT_EQ(result[1], 1u);
        return result[2];
    }

  protected:
    void Define(uint32_t sid, const Surface& surface,
                const std::vector<std::vector<std::byte>>& images) override {
        const bool isCube = surface.faces == 6;
        // One level count for each face; the rest stay zero. With three levels a plain texture
        // gives {3, 0, 0, 0, 0, 0} and a cube {3, 3, 3, 3, 3, 3}.
        std::array<uint32_t, 6> levels = {surface.mipLevels};
        if (isCube) {
            levels.fill(surface.mipLevels);
        }
        std::vector<Svga3dExtent> sizes;
        for (uint32_t i = 0; i < surface.faces * surface.mipLevels; i++) {
            // The remainder starts the levels again for each face. For a cube with three levels,
            // index 4 is face 1, level 1, so half the full extent.
            sizes.push_back(SVGA3dExtent_MipLevel(surface.extent, i % surface.mipLevels));
        }
        guest_->Put(SVGA_CMD_DEFINE_SURFACE, sid, isCube ? uint32_t{SVGA3D_SURFACE_CUBEMAP} : 0u,
                    surface.format, levels, sizes);
        for (uint32_t i = 0; i < images.size(); i++) {
            // Every image overwrites the one before it at the region's start. That works because
            // Copy runs its command before it returns.
            PhysMem_Write(guest_->Region(), images[i].data(), images[i].size(), 0,
                          PHYSMEM_REQUESTER_CPU);
            const Svga3dExtent& e = sizes[i];
            Copy({sid, i / surface.mipLevels, i % surface.mipLevels}, e, 1);
        }
    }
    void Read(uint32_t sid, std::span<std::byte> bytes) override {
        // Direction 2 brings the surface's image to guest memory, and 1, as in Define, takes it
        // from there.
        Copy({sid, 0, 0}, surfaces_.at(sid).extent, 2);
        PhysMem_Read(guest_->Region(), bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    void SendConstants(uint32_t type, uint32_t kind, uint32_t first,
                       std::span<const std::array<uint32_t, 4>> values) override {
        guest_->Put(SVGA_CMD_SET_CONSTANTS, cid_, first, type, kind, values);
    }
    void SendDraw(std::span<const MKSRenderVertexDecl> decls, std::span<const uint32_t> divisors,
                  const MKSRenderPrimitiveRange& range) override {
        // The counts of declarations and ranges come first, then the records in that order; there
        // is always one range here. The divisors come last and may be empty.
        guest_->Put(SVGA_CMD_DRAW_PRIMITIVES, cid_, static_cast<uint32_t>(decls.size()), 1u, decls,
                    range, divisors);
    }

  private:
    void Copy(const Svga3dImageId& image, const Svga3dExtent& size, uint32_t direction) {
        // The two zeros after the region are the offset and the pitch; a pitch of zero stands for
        // rows without gaps, which is how both callers hold their images.
        guest_->Put(SVGA_CMD_SURFACE_DMA, kRegion, 0u, 0u, image, direction,
                    Svga3dCopyRegion{0, 0, 0, size.width, size.height, size.depth, 0, 0, 0});
        guest_->Run();
    }
};

// Surfaces have memory of their own.
class GuestBacked : public Device {
  public:
    GuestBacked(Guest* guest, uint32_t cid) : Device(guest, cid) {
        guest_->Put(SVGA_CMD_DEFINE_GB_CONTEXT, cid_);
        // The context keeps its state in this memory, so it must be bound before any state is
        // sent. The last zero says that the memory holds no valid state yet.
        guest_->Put(SVGA_CMD_BIND_GB_CONTEXT, cid_, DefineMob(kSVGA3dContextBytes).id, 0u);
        // These contexts begin with other values for two texture stage states. The copy must say
        // so, or ForEachChange would skip a value that the context doesn't have.
        for (Svga3dTextureStage& stage : sent_.textureStages) {
            stage[SVGA3D_TS_TEX_INDEX] = 0;
            stage[SVGA3D_TS_UNUSED_30] = UINT32_MAX;
        }
    }
    ~GuestBacked() override {
        guest_->Put(SVGA_CMD_DESTROY_GB_CONTEXT, cid_);
        for (const auto& [sid, surface] : surfaces_) {
            guest_->Put(SVGA_CMD_DESTROY_GB_SURFACE, sid);
        }
        // Memory goes last, after the context and the surfaces that were bound to it.
        for (const Mob& mob : mobs_) {
            guest_->Put(SVGA_CMD_DESTROY_MOB, mob.id);
        }
        guest_->Run();
    }

    void DefineShader(uint32_t id, SVGALegacyStage stage,
                      std::span<const uint32_t> tokens) override {
        const auto bytes = static_cast<uint32_t>(tokens.size_bytes());
        const Mob mob = DefineMob(bytes);
        // The tokens must be in place before the shader is bound to the memory.
        PhysMem_Write(mob.address, tokens.data(), bytes, 0, PHYSMEM_REQUESTER_CPU);
        // Here shader ids belong to the whole guest, not to one context, so a new one is taken and
        // remembered under the case's id.
        shaders_[id] = guest_->NewId();
        guest_->Put(SVGA_CMD_DEFINE_GB_SHADER, shaders_[id], stage + 1u, bytes);
        guest_->Put(SVGA_CMD_BIND_GB_SHADER, shaders_[id], mob.id, 0u);
    }

    void BeginQuery() override { guest_->Put(SVGA_CMD_BEGIN_GB_QUERY, cid_, 0u); }
    uint32_t EndQuery() override {
        // Each query gets a page of its own, kept until the device is destroyed.
        const Mob mob = DefineMob(kPageSize);
        // The result is placed 16 bytes into the page, and the read below must use the same
        // offset.
        guest_->Put(SVGA_CMD_END_GB_QUERY, cid_, 0u, mob.id, 16u);
        guest_->Run();
        const auto result = Guest::Peek<std::array<uint32_t, 3>>(mob.address + 16);
        EXPECT_EQ(result[1], 1u);
        return result[2];
    }

  protected:
    void Define(uint32_t sid, const Surface& surface,
                const std::vector<std::vector<std::byte>>& images) override {
        const bool isCube = surface.faces == 6;
        // The zeros are the sample count and the filter for generated levels. Unlike HostBacked,
        // it sends only the full extent, not a size for each level.
        guest_->Put(SVGA_CMD_DEFINE_GB_SURFACE, sid, isCube ? uint32_t{SVGA3D_SURFACE_CUBEMAP} : 0u,
                    surface.format, surface.mipLevels, 0u, 0u, surface.extent);
        // One piece of memory holds every face and level.
        const Mob mob = DefineMob(SVGA3dSurface_GetSerializedSize(
            surface.format, surface.extent, surface.mipLevels, surface.faces, 1, 0));
        memory_[sid] = mob.address;
        uint64_t address = mob.address;
        // The images lie end to end in the order of faces and levels. With four bytes a pixel, a 4
        // x 4 image takes 64 bytes, so the 2 x 2 level starts at 64 and the 1 x 1 level at 80.
        for (const std::vector<std::byte>& image : images) {
            PhysMem_Write(address, image.data(), image.size(), 0, PHYSMEM_REQUESTER_CPU);
            address += image.size();
        }
        guest_->Put(SVGA_CMD_BIND_GB_SURFACE, sid, mob.id);
        // Binding only names the memory; this makes the device take its contents, so it must
        // follow both the writes and the bind.
        guest_->Put(SVGA_CMD_UPDATE_GB_SURFACE, sid);
    }
    void Read(uint32_t sid, std::span<std::byte> bytes) override {
        // Face 0, level 0, which lies at the very start of the surface's memory, so the read below
        // needs no offset.
        guest_->Put(SVGA_CMD_READBACK_GB_IMAGE, sid, 0u, 0u);
        guest_->Run();
        PhysMem_Read(memory_.at(sid), bytes.data(), bytes.size(), 0, PHYSMEM_REQUESTER_CPU);
    }
    void SendConstants(uint32_t type, uint32_t kind, uint32_t first,
                       std::span<const std::array<uint32_t, 4>> values) override {
        // Packed constants have no padding: a flag is one word, while a float or int vector is
        // four.
        if (kind == SVGA3D_CONST_BOOL) {
            guest_->Put(SVGA_CMD_SET_PACKED_CONSTANTS, cid_, first, type, kind, values[0][0]);
        } else {
            guest_->Put(SVGA_CMD_SET_PACKED_CONSTANTS, cid_, first, type, kind, values);
        }
    }

    // A buffer is a stream.
    void SendDraw(std::span<const MKSRenderVertexDecl> decls, std::span<const uint32_t> divisors,
                  const MKSRenderPrimitiveRange& range) override {
        // Marks the stream number as valid; the number itself has the lower seven bits.
        constexpr uint8_t kHasStream = 0x80;
        std::vector<Svga3dVertexBuffer> streams;
        std::vector<uint32_t> streamDivisors;
        std::vector<SVGA3dVertexElement> elements;
        for (size_t i = 0; i < decls.size(); i++) {
            const MKSRenderVertexDecl& decl = decls[i];
            // Neighbouring declarations of one surface share a stream: surfaces 5, 5, 9 give
            // streams 0, 0, 1. A surface that returns after another gets a new stream.
            if (streams.empty() || streams.back().surfaceId != decl.surfaceId) {
                streams.push_back({decl.surfaceId, decl.stride, 0});
                // A stream has one divisor, taken from its first declaration. Declarations beyond
                // the end of divisors count as 0, which means not instanced.
                streamDivisors.push_back(i < divisors.size() ? divisors[i] : 0);
            }
            elements.push_back({.offset = static_cast<uint16_t>(decl.offset),
                                .stream = static_cast<uint8_t>(kHasStream | (streams.size() - 1)),
                                .type = static_cast<uint8_t>(decl.type),
                                .method = 0,
                                .usage = static_cast<uint8_t>(decl.usage),
                                .usageIndex = static_cast<uint8_t>(decl.usageIndex),
                                .reserved = 0});
        }
        const auto put = [this](uint32_t id, const auto& records) {
            // These commands carry the number of records before the records.
            guest_->Put(id, cid_, static_cast<uint32_t>(records.size()), records);
        };
        put(SVGA_CMD_SET_STREAMS, streams);
        put(SVGA_CMD_SET_ELEMENTS, elements);
        put(SVGA_CMD_SET_DIVISORS, streamDivisors);
        // Without indices there is no index buffer to name, and the bias serves as the first
        // vertex.
        if (range.indexSurfaceId == MKS_RENDER_NO_ID) {
            guest_->Put(SVGA_CMD_DRAW, cid_, range.primitiveCount, range.indexBias,
                        range.primitiveType);
            return;
        }
        // Packed, because the fields after primitiveType aren't aligned: indexSurface starts at
        // byte 5. The six reserved bytes bring the record to 28, the seven whole words that Put
        // needs.
        struct [[gnu::packed]] {
            uint32_t cid;
            uint8_t primitiveType;
            uint32_t indexSurface;
            uint32_t indexOffset;
            uint8_t indexWidth;
            int32_t baseVertex;
            uint32_t primitiveCount;
            uint8_t reserved[6];
        } const draw = {cid_,
                        static_cast<uint8_t>(range.primitiveType),
                        range.indexSurfaceId,
                        range.indexOffset,
                        static_cast<uint8_t>(range.indexWidth),
                        range.indexBias,
                        range.primitiveCount,
                        {}};
        guest_->Put(SVGA_CMD_DRAW_INDEXED, draw);
    }

  private:
    // The reference holds only until the next call, which may move the vector's elements. Callers
    // that need it longer copy the Mob.
    const Mob& DefineMob(uint32_t bytes) { return mobs_.emplace_back(guest_->DefineMob(bytes)); }

    std::vector<Mob> mobs_;
    // Where each surface's contents start in guest memory, for Read.
    std::map<uint32_t, uint64_t> memory_;  // by surface
};

// ---- The driver --------------------------------------------------------------------------------

template <typename Machine>
class Driver : public svga3dDriver::Driver<Machine>, public Guest {
  protected:
    using Base = svga3dDriver::Driver<Machine>;
    using Guest::Peek, Guest::Put;

    // The machine runs, and has no devices yet.
    void StartLegacyDriver() {
        this->StartDriver();
        // Ids start over with each started machine, which is why no device may exist at this
        // point: its ids would be given out again.
        nextId_ = 1;
        if (!svgaUser.gbObjects) {
            DefineRegion();
        }
    }
    // Chooses by the same setting as StartLegacyDriver, so a HostBacked device finds its region
    // defined. The device points back at this driver and must be destroyed first.
    std::unique_ptr<Device> MakeDevice(uint32_t cid) {
        if (svgaUser.gbObjects) {
            return std::make_unique<GuestBacked>(this, cid);
        }
        return std::make_unique<HostBacked>(this, cid);
    }

    void Run() override {
        const uint32_t status = this->Flush();
        // An expectation, not an assertion: the test goes on and reports the offset of the command
        // that failed.
        EXPECT_EQ(status, SVGA_CB_COMPLETED) << "at " << this->ErrorOffset();
    }
    // Both bases have this method; the override joins Guest's interface to the driver's
    // implementation.
    Mob DefineMob(uint32_t bytes) override { return Base::DefineMob(bytes); }
    uint64_t Region() const override { return region_; }

  private:
    void PutCommand(uint32_t id, const std::vector<uint32_t>& words) override {
        // The base must be named. A plain Put here is Guest's, which would call PutCommand again
        // without end.
        Base::Put(id, words);
    }
    // All of a region is one piece of memory here.
    void DefineRegion() {
        region_ = this->Allocate(kRegionBytes);
        std::vector<uint32_t> pages(kRegionBytes / kPageSize);
        // Pages are numbered one after another from the first. With 4 KB pages, a region at
        // 0x100000 has the pages 0x100, 0x101 and so on, 2048 in all.
        std::iota(pages.begin(), pages.end(), static_cast<uint32_t>(region_ / kPageSize));
        const auto count = static_cast<uint32_t>(pages.size());
        this->PutWords({SVGA_CMD_DEFINE_GMR2, kRegion, count});
        // The zeros are the flags, meaning 32-bit page numbers, and the first page to map. The
        // page list must follow directly, as it is part of this command.
        this->PutWords({SVGA_CMD_REMAP_GMR2, kRegion, 0, 0, count});
        this->PutWords(pages);
        Run();
    }

    uint64_t region_ = 0;
};

}  // namespace svgaLegacyDriver
