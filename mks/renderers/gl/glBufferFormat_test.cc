// Shaders read what a buffer has in every format that guests are offered, as vertices and as
// elements of a view.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dFormat.h"
#include "lib/svga/svga3dLimits.h"
#include "mks/renderers/gl/testing/glDrawFixture.h"

namespace {

using Words = std::array<uint32_t, 4>;

// Decodes a 32-bit float directly, and smaller ones by hand with 5 bits of exponent and a bias of
// 15. A size of 16 has 10 bits of mantissa and a sign; 11 and 10 have 6 and 5 bits and no sign.
// For example, 0x3C00 at size 16 has exponent 15 and mantissa 0, which gives 1.
float DecodeFloat(uint32_t bits, uint32_t size) {
    if (size == 32) {
        return std::bit_cast<float>(bits);
    }
    const int mantissaBits = size == 16 ? 10 : static_cast<int>(size) - 5;
    const int exponent = static_cast<int>(bits >> mantissaBits & 31);
    const auto mantissa = static_cast<float>(bits & ((1U << mantissaBits) - 1));
    // The implicit one is missing when the exponent is 0, and such values scale like exponent 1:
    // 0x0001 at size 16 is 2^-10 * 2^-14 = 2^-24.
    const float value = std::ldexp(mantissa, -mantissaBits) + (exponent != 0 ? 1.0F : 0.0F);
    // NaNs and negative infinities also come out as INFINITY, which is enough for the test, as it
    // draws again for any value that isn't finite.
    return exponent == 31             ? INFINITY
           : size == 16 && bits >> 15 ? -std::ldexp(value, std::max(exponent, 1) - 15)
                                      : std::ldexp(value, std::max(exponent, 1) - 15);
}

// A register's bits, by the table of formats.
Words Decode(const Svga3dFormatInfo& info, const std::array<uint8_t, 16>& element) {
    const bool isInteger = !(info.flags & (SVGA3D_FMT_NORMALIZED | SVGA3D_FMT_FLOAT));
    const auto toBits = [](float value) { return std::bit_cast<uint32_t>(value); };
    // Channels that the format lacks read as 0, and alpha as 1, in the register's own type: the
    // integer 1 or the bits of 1.0.
    Words result = {0, 0, 0, isInteger ? 1 : toBits(1)};
    constexpr SVGA3dChannel kChannels[] = {SVGA3D_RED, SVGA3D_GREEN, SVGA3D_BLUE, SVGA3D_ALPHA};
    for (size_t i = 0; i < result.size(); i++) {
        const uint32_t size = info.bitDepth[kChannels[i]], at = info.bitOffset[kChannels[i]];
        // Also keeps the shifts below by 32 - size under 32, beyond which they would be undefined.
        if (size == 0) {
            continue;
        }
        uint64_t words = 0;
        // Starts at the byte that holds the channel's first bit. The minimum stops at the
        // element's end: a channel at bit 96 has just 4 bytes left.
        memcpy(&words, &element[at / 8], std::min<size_t>(sizeof words, element.size() - at / 8));
        // Moves the channel to the top of the word, which drops its neighbours. A channel of 10
        // bits at offset 10 starts in byte 1, goes right by 2 and left by 22. Shifting back by 22
        // gives 1023 for ten ones, or -1 in the signed variant, where the sign is carried along.
        const auto bits = static_cast<uint32_t>(words >> at % 8 << (32 - size));
        const uint32_t number = bits >> (32 - size);
        const int32_t signedNumber = static_cast<int32_t>(bits) >> (32 - size);
        const double most = std::ldexp(1.0, static_cast<int>(size)) - 1;
        if (info.flags & SVGA3D_FMT_FLOAT) {
            result[i] = toBits(DecodeFloat(number, size));
        } else if (isInteger) {
            result[i] =
                info.flags & SVGA3D_FMT_SIGNED ? static_cast<uint32_t>(signedNumber) : number;
        } else {
            // With 8 bits, unsigned values are divided by 255 and signed ones by 127. That would
            // take -128 below -1, hence the maximum.
            result[i] = toBits(static_cast<float>(
                info.flags & SVGA3D_FMT_SIGNED ? std::max(signedNumber / std::floor(most / 2), -1.0)
                                               : number / most));
        }
    }
    return result;
}

// Hands the second attribute on.
const SM4Tokens kAttributeShader = SM4Stream(
    SM4_VS_4_0,
    {SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 0}),
     SM4Instr(SM4_OP_DCL_INPUT, {SM4Dst(SM4_OPERAND_INPUT), 1}),
     SM4Instr(SM4_OP_DCL_OUTPUT_SIV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4_SYSTEM_POSITION}),
     SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 1}),
     SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 0}),
     SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 1, SM4Src(SM4_OPERAND_INPUT), 1}),
     SM4Instr(SM4_OP_RET)});
// Passes on input 1, which kAttributeShader filled from the attribute under test.
const SM4Tokens kInputPixels =
    SM4Stream(SM4_PS_4_0,
              {SM4Instr(SM4_OP_DCL_INPUT_PS, {SM4Dst(SM4_OPERAND_INPUT), 1}, 1),
               SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
               SM4Instr(SM4_OP_MOV, {SM4Dst(SM4_OPERAND_OUTPUT), 0, SM4Src(SM4_OPERAND_INPUT), 1}),
               SM4Instr(SM4_OP_RET)});
SM4Tokens LoadPixels(uint32_t element, uint32_t returnType) {
    constexpr uint32_t kBuffer = 1;
    // The multiplication repeats the type for all four components: 5 becomes 0x5555.
    return SM4Stream(SM4_PS_4_0,
                     {SM4Instr(SM4_OP_DCL_RESOURCE,
                               {SM4Plain(SM4_OPERAND_RESOURCE), 0, returnType * 0x1111}, kBuffer),
                      SM4Instr(SM4_OP_DCL_OUTPUT, {SM4Dst(SM4_OPERAND_OUTPUT), 0}),
                      SM4Instr(SM4_OP_LD, {SM4Dst(SM4_OPERAND_OUTPUT), 0, 0x4002, element, 0, 0, 0,
                                           SM4Src(SM4_OPERAND_RESOURCE), 0}),
                      SM4Instr(SM4_OP_RET)});
}

// Draws into a target of unsigned integers, so what a shader read comes back as plain register
// bits and not as a converted colour. The test runs each format through this twice, as a vertex
// attribute and as a buffer view, and compares both with Decode.
class GLBufferFormatTest : public GLDrawFixture {
  protected:
    GLBufferFormatTest() {
        if (gl_.Starts()) {
            bits_ = Define(SVGA3D_R32G32B32A32_UINT, 1);
            state_.renderTargetViewIds[0] =
                Ops().DXDefineRenderTargetView(bits_, SVGA3D_R32G32B32A32_UINT, 3, {0, 0, 1});
        }
    }
    Words DrawBits() {
        Draw();
        std::vector<Words> pixels(kSize * kSize);
        MKSRenderOps_ReadSurfaceToBuffer({bits_, 0, 0}, pixels.data(), kSize * sizeof(Words));
        // The pixel at (1, 1). One is enough, because the vertices and elements in the buffer are
        // all alike.
        return pixels[kSize + 1];
    }
    static void ExpectNear(const Svga3dFormatInfo& info, const Words& got, const Words& wanted,
                           const char* what) {
        for (size_t i = 0; i < got.size(); i++) {
            const bool isInteger = !(info.flags & (SVGA3D_FMT_NORMALIZED | SVGA3D_FMT_FLOAT));
            const float value = std::bit_cast<float>(wanted[i]);
            // Integers must match to the bit. Floats may differ by a small share of the value, and
            // the constant lets values near zero pass: around 0.5 the limit is about 5.1e-6.
            const bool isSame = isInteger ? got[i] == wanted[i]
                                          : std::fabs(std::bit_cast<float>(got[i]) - value) <=
                                                std::fabs(value) * 1e-5F + 1e-7F;
            EXPECT_TRUE(isSame) << SVGA3dFormat_Name(info.id) << " as " << what << ", component "
                                << i << ": " << std::hex << got[i] << " instead of " << wanted[i];
        }
    }
    uint32_t bits_ = 0;
};
INSTANTIATE_TEST_SUITE_P(, GLBufferFormatTest, testing::Values(GLTestHost{}, kOldGL),
                         [](const auto& info) { return info.param.name; });

TEST_P(GLBufferFormatTest, ShadersReadWhatIsThere) {
    constexpr uint32_t kVertices = 4;
    SVGA3dCaps caps;
    SVGA3dFormatSupport support;
    // The offered formats follow from the limits of the host under test, so the two hosts may
    // cover different sets.
    SVGA3dCaps_FromLimits(&caps, gl_.Limits());
    SVGA3dFormatSupport_Build(&support, caps,
                              SVGA3D_DEVICE_3D | SVGA3D_DEVICE_GUEST_BACKED | SVGA3D_DEVICE_DX);
    const uint32_t attributeShader = DefineShader(0, kAttributeShader);
    const uint32_t inputPixels = DefineShader(1, kInputPixels);
    // The fixed seed gives the same bytes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    uint32_t count = 0;
    for (uint32_t format = SVGA3D_R32G32B32A32_TYPELESS; format < kSVGA3dFormats; format++) {
        const Svga3dFormatInfo& info = SVGA3dFormat_GetInfo(format);
        if (!support.vertexBuffer.test(format)) {
            continue;
        }
        count++;
        for (uint32_t turn = 0; turn < 3; turn++) {
            std::array<uint8_t, 16> element = {};
            Words wanted;
            const auto isFinite = [](uint32_t word) {
                return std::isfinite(std::bit_cast<float>(word));
            };
            do {
                // Each call fills one byte with the low bits of a random number. Without std::ref
                // the generator would be copied and give the same bytes again, and the loop would
                // never end once a value wasn't finite.
                std::generate_n(element.begin(), info.bytesPerBlock, std::ref(random));
                wanted = Decode(info, element);
            } while (info.flags & SVGA3D_FMT_FLOAT && !std::ranges::all_of(wanted, isFinite));
            std::vector<uint8_t> bytes;
            for (uint32_t i = 0; i < kVertices; i++) {
                // Identical copies, so interpolation between vertices has nothing to blend.
                bytes.insert(bytes.end(), element.begin(), element.begin() + info.bytesPerBlock);
            }
            const uint32_t buffer =
                DefineBuffer(bytes.data(), bytes.size(),
                             MKS_SURFACE_VERTEX_BUFFER | MKS_SURFACE_SHADER_RESOURCE);
            state_.vertexBuffers[1] = {buffer, info.bytesPerBlock, 0};
            const std::array<MKSRenderInputElement, 2> inputs = {
                {{0, 0, SVGA3D_R32G32B32A32_FLOAT, 0, 0, 0}, {1, 0, format, 0, 0, 1}}};
            // The fixture's own layout is put aside, and the shader below likewise, for the second
            // draw.
            const uint32_t plain =
                std::exchange(state_.elementLayoutId, Ops().DXDefineElementLayout(inputs));
            const uint32_t position = std::exchange(state_.stages[0].shaderId, attributeShader);
            state_.stages[1].shaderId = inputPixels;
            ExpectNear(info, DrawBits(), wanted, "vertices");

            // Back to the fixture's vertices, so that now only the pixel shader reads the buffer.
            state_.elementLayoutId = plain;
            state_.stages[0].shaderId = position;
            state_.stages[1].shaderResourceViewIds[0] =
                Ops().DXDefineShaderResourceView(buffer, format, 1, {0, kVertices, 0, 0});
            // Normalised formats arrive in the shader as floats, so they are declared like them;
            // only plain integers differ by sign.
            const uint32_t type = info.flags & (SVGA3D_FMT_NORMALIZED | SVGA3D_FMT_FLOAT) ? 5
                                  : info.flags & SVGA3D_FMT_SIGNED                        ? 3
                                                                                          : 4;
            state_.stages[1].shaderId = DefineShader(1, LoadPixels(1, type));
            ExpectNear(info, DrawBits(), wanted, "elements");
            Ops().DXDestroyShaderResourceView(state_.stages[1].shaderResourceViewIds[0]);
            // The next turn draws with the attribute first and must not find the destroyed view
            // still bound.
            state_.stages[1].shaderResourceViewIds[0] = MKS_RENDER_NO_ID;
        }
    }
    // Without this the test would pass even if the table offered no formats at all.
    EXPECT_GT(count, 30u);
}

}  // namespace
