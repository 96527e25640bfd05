// What the guest's tools tell of a file: its name and its icons.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

struct GuestFileInfo {
    struct Icon {
        uint32_t width;
        uint32_t height;
        std::span<const uint8_t> bgra;  // 4 bytes a pixel
    };
    std::string_view name;
    std::vector<Icon> icons;
};
// The answer is a sequence of texts that end with a NUL: the name, the number of icons, at most 20,
// and for each its width, height and size in bytes, and the pixels. The result points into it;
// empty when it isn't such an answer.
std::optional<GuestFileInfo> GuestFileInfo_ParseReply(std::string_view answer);
