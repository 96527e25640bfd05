/*
 * Turns the renderer's values into what GL takes, and GL's errors and logs into something the
 * renderer can use. The packing function changes GL's state through GLState, while the conversions
 * at the end depend on their arguments alone. These work in double where a channel can have 32
 * bits, because a float can't hold the largest such integers exactly.
 */
#include "mks/renderers/gl/host/glManagerUtil.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <string>

#include "lib/log/log.h"
#include "lib/misc/util.h"
#include "mks/renderers/gl/glState.h"

bool GLManagerUtil_DrainErrors() {
    bool hadErrors = false;
    // A lost context reports the same error for ever.
    for (int i = 0; i < 64 && _vmglGetError() != GL_NO_ERROR; i++) {
        hadErrors = true;
    }
    return hadErrors;
}

void GLManagerUtil_SetupImagePixelPacking(const Svga3dImageView& image, GLTransfer direction) {
    const Svga3dFormatInfo& format = SVGA3dFormat_GetInfo(image.format);
    uint32_t pitch = image.rowPitch;
    uint32_t rowLength = pitch;  // planes are rows of bytes
    if (!(format.flags & SVGA3D_FMT_PLANAR)) {
        if (pitch % format.bytesPerBlock != 0) {
            // Such a pitch is no whole number of blocks and can't be told to GL as a row length,
            // so the pitch that follows from the format and the extent takes its place.
            pitch = SVGA3dFormat_GetRowPitch(format, image.extent);
        }
        // GL counts pixels, not bytes. With blocks of 16 bytes that are 4 pixels wide, a pitch of
        // 256 is 16 blocks and gives 64.
        rowLength = pitch / format.bytesPerBlock * format.block.width;
    }
    if (direction == GLTransfer::Download) {
        GLState_SetPackRowLength(static_cast<GLint>(rowLength));
    } else {
        // A pitch of 0 must not reach the division.
        const uint32_t rows = pitch == 0 ? 0 : image.slicePitch / pitch;
        GLState_SetUnpackRowLength(static_cast<GLint>(rowLength), static_cast<GLint>(rows));
    }
}

void GLManagerUtil_LogInfoLog(GLuint name, GLLogKind kind, const char* label, const char* message) {
    static std::atomic<uint32_t> occurrences;
    // One count serves shaders and programs under all labels. It is atomic, so calls from several
    // threads don't lose counts.
    if (!Util_Throttle(occurrences++)) {
        return;  // guests can have many
    }
    const bool isShader = kind == GLLogKind::Shader;
    Warning("%s: handle %u: %s\n", label, name, message);
    GLint length = 0;
    if (isShader) {
        _vmglGetShaderiv(name, GL_INFO_LOG_LENGTH, &length);
    } else {
        _vmglGetProgramiv(name, GL_INFO_LOG_LENGTH, &length);
    }
    if (length <= 0) {
        return;
    }
    // The length that GL gives includes the closing null, so the buffer has room for it.
    std::string text(static_cast<size_t>(length), '\0');
    GLsizei written = 0;
    if (isShader) {
        _vmglGetShaderInfoLog(name, length, &written, text.data());
    } else {
        _vmglGetProgramInfoLog(name, length, &written, text.data());
    }
    // Cuts the closing null off, which the written count leaves out. If the driver writes nothing,
    // the count stays 0 and no line is logged.
    text.resize(static_cast<size_t>(std::clamp(written, 0, length)));
    std::string_view rest = text;
    while (!rest.empty()) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        Warning("%s: %.*s\n", message, static_cast<int>(end), rest.data());
        // Skips the line feed too. The last line may have none, and then end + 1 would lie past
        // the end: "ab\ncd" leaves "cd" and then nothing.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
}

int32_t GLManagerUtil_FloatToSInt(uint32_t bits, float value) {
    // 8 bits give -128 to 127. The value is clamped before the cast, as casting a float that
    // doesn't fit is undefined. bits must be at least 1.
    const double most = std::exp2(bits - 1) - 1;
    return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp<double>(value, -most - 1, most));
}

uint32_t GLManagerUtil_FloatToUInt(uint32_t bits, float value) {
    const double most = std::exp2(bits) - 1;
    return std::isnan(value) ? 0 : static_cast<uint32_t>(std::clamp<double>(value, 0, most));
}

int32_t GLManagerUtil_FloatToSnorm(uint32_t bits, float value) {
    if (std::isnan(value)) {
        return 0;
    }
    const double scaled = (std::exp2(bits - 1) - 1) * std::clamp(value, -1.0F, 1.0F);
    // The cast cuts towards zero, so half is added away from zero to round. With 8 bits, 0.5 gives
    // 63.5 and then 64, and -1 gives -127; -128 doesn't occur.
    return static_cast<int32_t>(scaled + (value < 0 ? -0.5 : 0.5));
}

uint32_t GLManagerUtil_FloatToUnorm(uint32_t bits, float value) {
    if (std::isnan(value)) {
        return 0;
    }
    const double most = std::exp2(bits) - 1;
    // With 8 bits, 0.5 gives 127.5 + 0.5 = 128. For 1 the sum is 255.5, which is held to 255.
    return static_cast<uint32_t>(std::min(most, most * std::clamp(value, 0.0F, 1.0F) + 0.5));
}

float GLManagerUtil_ClampToHalfRange(float value) {
    constexpr float kMost = 65504;
    // 65504 is the largest finite half float. Infinities and not a number have halves of their own
    // and pass through.
    return std::isfinite(value) ? std::clamp(value, -kMost, kMost) : value;
}

float GLManagerUtil_LinearToSRGB(float value) {
    if (std::isnan(value) || value <= 0) {
        return 0;
    }
    if (value >= 1) {
        return 1;
    }
    // The curve is a straight line near black and a power above it; 0.5 gives about 0.735.
    return value < 0.0031308F
               ? 12.92F * value
               : static_cast<float>(1.055 * std::pow(static_cast<double>(value), 0.41666) - 0.055);
}
