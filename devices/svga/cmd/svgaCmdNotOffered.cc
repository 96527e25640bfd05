// Commands that have numbers but are never offered: whoever sends one gets an error. The rows say
// that nobody has forgotten them.
#include <array>

#include "devices/svga/cmd/svgaCommand.h"

namespace {

struct Range {
    uint16_t first;
    uint16_t last;
};
constexpr Range kRanges[] = {
    // Reserved.
    {1072, 1079},
    {1083, 1090},
    {1095, 1095},
    {1223, 1225},
    {1249, 1249},
    {1251, 1254},
    // Video is decoded through surfaces alone.
    {1228, 1235},
    // Views for unordered access belong to shader model 5.
    {1245, 1248},
    {1250, 1250},
    {1258, 1258},
};

constexpr size_t CountRows() {
    size_t count = 0;
    for (const Range& range : kRanges) {
        count += range.last - range.first + 1u;
    }
    return count;
}

constexpr auto kRows = [] {
    std::array<SVGACmdRow, CountRows()> rows = {};
    size_t i = 0;
    for (const Range& range : kRanges) {
        for (uint16_t id = range.first; id <= range.last; id++) {
            rows[i++] = {.id = id,
                         .needs = SVGACmdNeeds::Never,
                         .fixedWords = 0,
                         .countMore = nullptr,
                         .run = nullptr};
        }
    }
    return rows;
}();
const SVGACmdRows rows(kRows);

}  // namespace
