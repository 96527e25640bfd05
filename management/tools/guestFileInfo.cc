/*
 * Takes apart the answer in which the guest's tools describe a file, and accepts it whole or not
 * at all. Small helpers each cut one field off the front of a shared view, so they must be called
 * in the order of the fields. Nothing is copied: the name and pixels point into the caller's
 * buffer, which has to outlive the result.
 */
#include "management/tools/guestFileInfo.h"

#include <charconv>

namespace {

// Takes `size` bytes and the NUL behind them.
std::optional<std::string_view> TakeBytes(std::string_view* rest, size_t size) {
    // Also covers a find that met no NUL: its npos is at least as large as any size.
    if (rest->size() <= size || (*rest)[size] != '\0') {
        return std::nullopt;
    }
    const std::string_view bytes = rest->substr(0, size);
    rest->remove_prefix(size + 1);
    return bytes;
}

std::optional<uint32_t> TakeNumber(std::string_view* rest) {
    const auto text = TakeBytes(rest, rest->find('\0'));
    uint32_t number = 0;
    if (!text || text->empty()) {
        return std::nullopt;
    }
    const char* const end = text->data() + text->size();
    const auto parsed = std::from_chars(text->data(), end, number);
    // Requires digits to the very end, so "12a" fails, as does a number beyond 32 bits.
    return parsed.ec == std::errc() && parsed.ptr == end ? std::optional(number) : std::nullopt;
}

std::optional<GuestFileInfo::Icon> TakeIcon(std::string_view* rest) {
    constexpr uint64_t kPixelSize = 4;
    const std::optional<uint32_t> width = TakeNumber(rest);
    const std::optional<uint32_t> height = width ? TakeNumber(rest) : std::nullopt;
    const std::optional<uint32_t> size = height ? TakeNumber(rest) : std::nullopt;
    // The limit on the height keeps the 64-bit product from overflowing. An icon of 16 by 16 must
    // state 16 * 16 * 4 = 1024 bytes.
    if (!size || *height > UINT32_MAX / kPixelSize ||
        uint64_t{*width} * (*height * kPixelSize) != *size) {
        return std::nullopt;
    }
    const auto pixels = TakeBytes(rest, *size);
    if (!pixels) {
        return std::nullopt;
    }
    return GuestFileInfo::Icon{
        *width, *height, {reinterpret_cast<const uint8_t*>(pixels->data()), pixels->size()}};
}

}  // namespace

std::optional<GuestFileInfo> GuestFileInfo_ParseReply(std::string_view answer) {
    constexpr uint32_t kMaxIcons = 20;
    const auto name = TakeBytes(&answer, answer.find('\0'));
    const std::optional<uint32_t> count =
        name && !name->empty() ? TakeNumber(&answer) : std::nullopt;
    if (!count || *count > kMaxIcons) {
        return std::nullopt;
    }
    GuestFileInfo info = {.name = *name, .icons = {}};
    for (uint32_t i = 0; i < *count; ++i) {
        const std::optional<GuestFileInfo::Icon> icon = TakeIcon(&answer);
        if (!icon) {
            return std::nullopt;
        }
        info.icons.push_back(*icon);
    }
    // Bytes left over after the last icon make the answer invalid.
    return answer.empty() ? std::optional(info) : std::nullopt;
}
