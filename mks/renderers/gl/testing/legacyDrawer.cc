/*
 * Replays the draws of a shader case on a LegacyDevice and compares the pixels that come out with
 * the case's own values or with a PNG. The constructor makes a colour and a depth target and
 * clears them. Draw then builds a whole context state from the case's settings, gives its shaders
 * fresh ids, defines the buffers and issues one draw: a point or rectangle whose vertices are
 * computed here, or a mesh read from text rows. Nothing is cleared between draws, so they add up
 * in the same two targets and their order matters. Check and CheckPicture read the colour target
 * back, so they belong after the draws.
 */
#include "mks/renderers/gl/testing/legacyDrawer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <map>
#include <ranges>

#include "lib/image/imageUtil.h"
#include "lib/svga/svga3dSurface.h"
#include "mks/lib/stateFFP/stateRefValues.h"
#include "mks/lib/stateFFP/testing/legacyCases.h"

namespace {

// The loops run over the case's constants, so the destination needs at least as many of each kind.
void SetConstants(const VMGITestState& from, SVGALegacyConstants* to) {
    for (size_t i = 0; i < from.floatConsts.size(); i++) {
        to->floats[i] = VMGI_Floats(from.floatConsts[i]);
    }
    for (size_t i = 0; i < from.intConsts.size(); i++) {
        // The bits are kept as they are and read as signed integers; no value is converted.
        to->ints[i] = std::bit_cast<std::array<int32_t, 4>>(from.intConsts[i]);
    }
    for (size_t i = 0; i < from.boolConsts.size(); i++) {
        // Just the first component of a boolean constant counts; the others are ignored.
        to->bools[i] = from.boolConsts[i][0] != 0;
    }
}

// `linear` decides how texels within a level are filtered. Levels are picked by the nearest one
// even then, and without `useLevels` the mip filter is off.
void SetFilters(const VMGITestSampler& sampler, Svga3dTextureStage* stage) {
    const uint32_t filter = sampler.linear ? SVGA3D_TEX_FILTER_LINEAR : SVGA3D_TEX_FILTER_NEAREST;
    (*stage)[SVGA3D_TS_MIN_FILTER] = (*stage)[SVGA3D_TS_MAG_FILTER] = filter;
    (*stage)[SVGA3D_TS_MIP_FILTER] =
        sampler.useLevels ? SVGA3D_TEX_FILTER_NEAREST : SVGA3D_TEX_FILTER_NONE;
}

// `sampler UNIT addressu MODE`, and the same for v and w. Without it textures repeat.
void SetAddressModes(const ShaderCaseSettings& settings, SVGALegacyContextState* state) {
    static const std::map<std::string, SVGA3dTextureState> axes = {
        {"addressu", SVGA3D_TS_ADDRESS_U},
        {"addressv", SVGA3D_TS_ADDRESS_V},
        {"addressw", SVGA3D_TS_ADDRESS_W}};
    static const std::map<std::string, uint32_t> modes = {{"wrap", SVGA3D_TEX_ADDRESS_WRAP},
                                                          {"mirror", SVGA3D_TEX_ADDRESS_MIRROR},
                                                          {"clamp", SVGA3D_TEX_ADDRESS_CLAMP},
                                                          {"border", SVGA3D_TEX_ADDRESS_BORDER}};
    // Each stage goes back to wrap on its three axes first, so the rows below need to name just
    // the exceptions.
    for (Svga3dTextureStage& stage : state->textureStages) {
        for (const auto& [name, axis] : axes) {
            stage[axis] = SVGA3D_TEX_ADDRESS_WRAP;
        }
    }
    // A row `sampler 2 addressv clamp` sets the V axis of stage 2 to clamp. Sampler rows whose
    // third word isn't an axis are passed over, but an unknown mode after an axis makes at()
    // throw.
    for (const ShaderCaseRow& row : settings.others) {
        if (row[0] == "sampler" && axes.contains(row[2])) {
            state->textureStages[std::stoul(row[1])][axes.at(row[2])] = modes.at(row[3]);
        }
    }
}

// Makes a 32-bit colour with alpha on top, then red, green and blue. {1, 0.5, 0, 1} becomes
// 0xFFFF8000, as 127.5 is rounded to 128. Components have to lie within 0 to 1: a larger one would
// spill into the channel above it.
uint32_t Pack(const VMGIFloats& color) {
    const auto channel = [&color](size_t i) {
        return static_cast<uint32_t>(std::lround(color[i] * 255));
    };
    return channel(3) << 24 | channel(0) << 16 | channel(1) << 8 | channel(2);
}

// A vertex buffer from rows of floats, and the elements that its layout names.
struct Stream {
    std::vector<float> data;
    std::vector<MKSRenderVertexDecl> decls;
    // Counted apart from the data, since for the instance stream this is the number of instances
    // to draw.
    uint32_t rows = 0;
};

// Reads pairs of a name and a number of floats after the keyword, and drops what the stream held
// before. `layout position 3 texcoord1 2` gives a position of type 2 at offset 0, and a texcoord
// of type 1 with usage index 1 at offset 12, both with a stride of 20. A name at the end without a
// number is ignored.
void ReadLayout(const ShaderCaseRow& row, Stream* stream) {
    static const std::map<std::string, uint32_t> usages = {
        {"position", 0}, {"normal", 3}, {"texcoord", 5}, {"color", 10}};
    *stream = {};
    uint32_t floats = 0;
    for (size_t i = 1; i + 1 < row.size(); i += 2) {
        // One digit at most is taken as the index, and it is cut off before the name is looked up.
        // Names without a digit have index 0.
        const bool isNumbered = std::isdigit(row[i].back()) != 0;
        const auto count = static_cast<uint32_t>(std::stoul(row[i + 1]));
        stream->decls.push_back(
            {.type = count - 1,
             .usage = usages.at(row[i].substr(0, row[i].size() - isNumbered)),
             .usageIndex = isNumbered ? static_cast<uint32_t>(row[i].back() - '0') : 0,
             .offset = floats * uint32_t{sizeof(float)}});
        floats += count;
    }
    // The stride is the size of a whole row, so it is known after the last element has been
    // counted.
    for (MKSRenderVertexDecl& decl : stream->decls) {
        decl.stride = floats * uint32_t{sizeof(float)};
    }
}

}  // namespace

// Keeps a reference to the case and the pointer to the device, so both have to outlive the drawer.
LegacyDrawer::LegacyDrawer(const ShaderCase& test, LegacyDevice* device)
    : test_(test),
      device_(device),
      color_(device->DefineTarget(SVGA3D_A8R8G8B8, test.width, test.height,
                                  SVGA3D_SURFACE_BIND_RENDER_TARGET)),
      depth_(device->DefineTarget(SVGA3D_Z_D24S8, test.width, test.height,
                                  SVGA3D_SURFACE_BIND_DEPTH_STENCIL)) {
    constexpr uint32_t kClearAll = 7;  // colour, depth and stencil
    SVGALegacyContextState state;
    SVGA3dState_InitLegacy(&state);
    SetTargets(&state);
    device->Clear(state, kClearAll, Pack(test.clearColor), test.clearDepth);
}

// The clear and the draws share this, so that they reach the same two surfaces, with a viewport
// over the whole target and the full depth range.
void LegacyDrawer::SetTargets(SVGALegacyContextState* state) const {
    state->renderTargets[SVGA3D_RT_COLOR0] = {color_, 0, 0};
    state->renderTargets[SVGA3D_RT_DEPTH] = {depth_, 0, 0};
    state->viewport = {0, 0, test_.width, test_.height};
    state->depthRange = {0, 1};
}

// Writes one VMGIFloats for each name at each vertex, interleaved in the order of `names`; the
// caller's declarations must follow that order. The bits of `i` choose the corner: 0 is (x0, y0),
// 1 is (x1, y0), 2 is (x0, y1) and 3 is (x1, y1), which is the order of a triangle strip. A point
// has just vertex 0.
uint32_t LegacyDrawer::DefineVertices(const ShaderCaseDraw& draw,
                                      std::span<const std::string> names) {
    std::vector<VMGIFloats> data;
    const auto [x0, y0, x1, y1, z] = draw.place;
    for (uint32_t i = 0; i < (draw.point ? 1u : 4u); i++) {
        const float x = (i & 1) != 0 ? x1 : x0;
        const float y = (i & 2) != 0 ? y1 : y0;
        for (const std::string& name : names) {
            const auto input = draw.inputs.find(name);
            // Inputs that the draw doesn't mention are all ones.
            VMGIFloats value{1, 1, 1, 1};
            if (name == "position") {
                // A point's place is taken as clip coordinates, with x1 serving as its z. A
                // rectangle's is in pixels and is moved by half a pixel: on a target 64 wide, x =
                // 0 gives -1.015625 and x = 64 gives 0.984375. Y is negated because clip space
                // points up while rows count down.
                value =
                    draw.point
                        ? VMGIFloats{x0, y0, x1, 1}
                        : VMGIFloats{2 * (x - 0.5F) / static_cast<float>(test_.width) - 1,
                                     1 - 2 * (y - 0.5F) / static_cast<float>(test_.height), z, 1};
            } else if (input != draw.inputs.end()) {
                for (size_t c = 0; c < 4; c++) {
                    // The slopes are per pixel, counted from (x0, y0). A value of 0 with a perX of
                    // 0.1 reaches 1 at the right edge of a rectangle 10 pixels wide.
                    value[c] = input->second.value[c] + input->second.perX[c] * (x - x0) +
                               input->second.perY[c] * (y - y0);
                }
            }
            data.push_back(value);
        }
    }
    return device_->DefineBuffer(std::as_bytes(std::span(data)), SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
}

void LegacyDrawer::DefineShader(const ShaderCaseStage& stage, SVGALegacyStage kind, uint32_t id) {
    if (!stage.tokens.empty()) {
        device_->DefineShader(id, kind, stage.tokens);
    }
}

void LegacyDrawer::Draw(const ShaderCaseDraw& draw) {
    const ShaderCaseSettings& settings = *draw.settings;
    LegacyCaseGuest guest =
        LegacyCases_MakeGuest(test_, settings, [this](uint32_t, const VMGITestTexture& texture) {
            return device_->DefineTexture(texture);
        });
    // A reference into `guest`, which therefore has to stay alive until the draw has been issued.
    SVGALegacyContextState& state = guest.state;
    SetTargets(&state);
    SetConstants(settings.vertex.state, &state.constants[SVGA_LEGACY_VERTEX]);
    SetConstants(settings.pixel.state, &state.constants[SVGA_LEGACY_PIXEL]);
    // The first four stages take their filters from the pixel shader's samplers; one that the case
    // leaves out gets the defaults of VMGITestSampler.
    for (uint32_t i = 0; i < 4; i++) {
        const auto sampler = settings.pixel.state.samplers.find(i);
        SetFilters(
            sampler != settings.pixel.state.samplers.end() ? sampler->second : VMGITestSampler(),
            &state.textureStages[i]);
    }
    SetAddressModes(settings, &state);
    // Each draw has its own shaders: ids of guests aren't used twice.
    for (SVGALegacyShader& shader : state.shaders) {
        // The counter goes on from draw to draw, beginning with id 1. A stage marked as having no
        // shader keeps that mark. This has to precede the two definitions below, which use the new
        // ids.
        shader.id = shader.id != kSVGA3dNoId ? ++shaders_ : shader.id;
    }
    DefineShader(settings.vertex, SVGA_LEGACY_VERTEX, state.shaders[SVGA_LEGACY_VERTEX].id);
    DefineShader(settings.pixel, SVGA_LEGACY_PIXEL, state.shaders[SVGA_LEGACY_PIXEL].id);

    if (draw.mesh) {
        DrawMesh(settings, state);
        return;
    }
    LegacyCaseElements elements = LegacyCases_MakeElements(draw);
    std::vector<std::string> names;
    std::ranges::copy(std::views::values(elements.names), std::back_inserter(names));
    // The names come in the order of the map's keys, and the vertices are laid out in the same
    // order. With three elements a vertex takes three VMGIFloats, and that is the stride set
    // below.
    const uint32_t vertices = DefineVertices(draw, names);
    for (MKSRenderVertexDecl& decl : elements.decls) {
        decl.surfaceId = vertices;
        decl.stride = static_cast<uint32_t>(elements.decls.size() * sizeof(VMGIFloats));
    }
    const MKSRenderPrimitiveRange range = {
        .primitiveType = draw.point ? SVGA3D_PRIMITIVE_POINTLIST : SVGA3D_PRIMITIVE_TRIANGLESTRIP,
        .primitiveCount = draw.point ? 1u : 2u,
        .indexSurfaceId = MKS_RENDER_NO_ID};
    device_->Draw(state, elements.decls, {}, range);
}

// Takes the rows in order, as a small script. `layout` starts a new mesh and forgets the vertices,
// indexes and instances so far, so the last mesh is the one drawn, and `instancelayout` has to
// come after `layout`.
void LegacyDrawer::DrawMesh(const ShaderCaseSettings& settings,
                            const SVGALegacyContextState& state) {
    constexpr uint32_t kInstanceData = 1u << 31;
    constexpr uint32_t kIndexedData = 1u << 30;
    Stream vertices, instances;
    std::vector<uint16_t> indexes;
    for (const ShaderCaseRow& row : settings.others) {
        if (row[0] == "layout") {
            ReadLayout(row, &vertices);
            indexes.clear();
            instances = {};
        } else if (row[0] == "instancelayout") {
            ReadLayout(row, &instances);
        } else if (row[0] == "v" || row[0] == "iv") {
            Stream& stream = row[0] == "v" ? vertices : instances;
            std::transform(row.begin() + 1, row.end(), std::back_inserter(stream.data),
                           [](const std::string& word) { return std::stof(word); });
            stream.rows++;
        } else if (row[0] == "i") {
            // A row may hold any number of indexes. They are stored in 16 bits, so vertices beyond
            // 65535 can't be named.
            std::transform(
                row.begin() + 1, row.end(), std::back_inserter(indexes),
                [](const std::string& word) { return static_cast<uint16_t>(std::stoul(word)); });
        }
    }

    std::vector<MKSRenderVertexDecl> decls;
    std::vector<uint32_t> divisors;
    // Each stream with a layout gets a buffer of its own. `divisors` grows in step with `decls`,
    // one entry per element. With three instances the vertex elements get 0x40000003, and the
    // instance elements 0x80000001, which moves on by one row per instance.
    for (const Stream* stream : {&vertices, &instances}) {
        if (stream->decls.empty()) {
            continue;
        }
        const uint32_t sid = device_->DefineBuffer(std::as_bytes(std::span(stream->data)),
                                                   SVGA3D_SURFACE_BIND_VERTEX_BUFFER);
        for (MKSRenderVertexDecl decl : stream->decls) {
            decl.surfaceId = sid;
            decls.push_back(decl);
            divisors.push_back(stream == &instances ? kInstanceData | 1
                                                    : kIndexedData | instances.rows);
        }
    }
    // Without instance rows this is a plain draw, which is asked for by passing no divisors.
    if (instances.rows == 0) {
        divisors.clear();
    }
    const MKSRenderPrimitiveRange range = {
        .primitiveType = SVGA3D_PRIMITIVE_TRIANGLELIST,
        .primitiveCount = static_cast<uint32_t>(indexes.size() / 3),
        .indexSurfaceId = device_->DefineBuffer(std::as_bytes(std::span(indexes)),
                                                SVGA3D_SURFACE_BIND_INDEX_BUFFER),
        .indexStride = sizeof indexes[0],
        .indexWidth = sizeof indexes[0]};
    device_->Draw(state, decls, divisors, range);
}

// A pixel differs if one of its first three bytes is off by more than 1; the fourth isn't
// compared. Up to 100 such pixels are accepted. The expected picture has to be at least as large
// as the target, whose size is used to walk through it.
void LegacyDrawer::CheckPicture(const std::string& path) const {
    constexpr uint32_t kEdgePixels = 100;
    ImageInfo expected;
    // A failed ASSERT leaves this function but not its caller, so the test itself goes on.
    ASSERT_TRUE(ImageUtil_ReadPNGFileAs32(&expected, path, IMAGE_READ_ADD_ALPHA));
    std::vector<uint32_t> pixels = device_->ReadTarget(color_);
    uint32_t different = 0;
    for (uint32_t i = 0; i < pixels.size(); i++) {
        const auto* const have = reinterpret_cast<const uint8_t*>(&pixels[i]);
        // Rows of the file may be padded, hence its stride. On a target 64 wide, pixel 130 is in
        // row 2, column 2: byte 2 * stride + 8.
        const uint8_t* const want =
            expected.data.get() + i / test_.width * expected.stride + i % test_.width * 4;
        different += std::abs(have[0] - want[0]) > 1 || std::abs(have[1] - want[1]) > 1 ||
                     std::abs(have[2] - want[2]) > 1;
    }
    if (different > kEdgePixels) {
        ImageInfo drawn;
        drawn.width = test_.width;
        drawn.height = test_.height;
        drawn.depth = 24;
        drawn.bpp = 32;
        drawn.stride = test_.width * 4;
        drawn.data.reset(static_cast<uint8_t*>(std::malloc(size_t{drawn.stride} * drawn.height)));
        std::memcpy(drawn.data.get(), pixels.data(), pixels.size() * sizeof pixels[0]);
        const std::string left = testing::TempDir() + test_.name + ".png";
        EXPECT_TRUE(ImageUtil_WritePNGFile(drawn, left, {}));
        ADD_FAILURE() << different << " pixels differ, see " << left;
    }
}

void LegacyDrawer::Check() const {
    const std::vector<uint32_t> pixels = device_->ReadTarget(color_);
    for (const ShaderCaseResult& result : test_.results) {
        // Results for other targets, and those not given as bytes, are passed over without a
        // failure.
        if (result.target != 0 || !result.bytes) {
            continue;
        }
        const VMGIFloats color = StateFFP_UnpackColor(pixels[result.y * test_.width + result.x]);
        for (size_t i = 0; i < 4; i++) {
            // Expected colours are on a scale of 0 to 255. The extra half leaves room for
            // rounding: with a tolerance of 1, an expected 128 accepts 126.5 to 129.5.
            EXPECT_NEAR(color[i] * 255, result.color[i], static_cast<float>(test_.tolerance) + 0.5F)
                << "pixel " << result.x << " " << result.y << ", channel " << i;
        }
    }
}

bool LegacyDrawer_HasStageConstants(const ShaderCase& test) {
    return std::ranges::any_of(test.draws, [](const ShaderCaseDraw& draw) {
        // Looks for rows whose first word is `stage` and whose fourth is `constant`; the size is
        // tested first because rows may be shorter.
        return std::ranges::any_of(draw.settings->others, [](const ShaderCaseRow& row) {
            return row[0] == "stage" && row.size() > 3 && row[3] == "constant";
        });
    });
}
