#include "management/tools/unityUpdate.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <span>
#include <string>

#include "lib/log/guestLog.h"

namespace {

constexpr size_t kMaxWindows = 1'024;
constexpr size_t kMaxSecondaryWindows = 16;

// ---- Values ------------------------------------------------------------------------------------

// Takes the next word of a text whose words are separated by single blanks.
std::string_view TakeWord(std::string_view* rest) {
    const std::string_view word = rest->substr(0, rest->find(' '));
    rest->remove_prefix(std::min(word.size() + 1, rest->size()));
    return word;
}

// Signed and unsigned numbers alike are kept in 32 bits.
std::optional<int32_t> TakeNumber(std::string_view* rest) {
    const std::string_view word = TakeWord(rest);
    int64_t number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    return error == std::errc() && end == word.data() + word.size() && number >= INT32_MIN &&
                   number <= UINT32_MAX
               ? std::optional(static_cast<int32_t>(number))
               : std::nullopt;
}

bool TakeNumbers(std::string_view* rest, size_t count, std::vector<int32_t>* numbers) {
    for (size_t i = 0; i < count; ++i) {
        const std::optional<int32_t> number = TakeNumber(rest);
        if (!number) {
            return false;
        }
        numbers->push_back(*number);
    }
    return true;
}

bool IsRect(std::span<const int32_t> values) {
    constexpr int32_t kFarthest = 36'863;
    return values[0] <= values[2] && values[1] <= values[3] &&
           std::ranges::all_of(
               values, [](int32_t value) { return value >= -kFarthest && value <= kFarthest; });
}

bool IsAny(const std::vector<int32_t>&) { return true; }
bool IsMove(const std::vector<int32_t>& values) { return IsRect(values); }
bool IsAttribute(const std::vector<int32_t>& values) {
    constexpr uint32_t kAttributes = 30;
    return static_cast<uint32_t>(values[0]) < kAttributes;
}
bool IsWindowType(const std::vector<int32_t>& values) {
    constexpr uint32_t kWindowTypes = 17;
    return static_cast<uint32_t>(values[0]) < kWindowTypes;
}
bool IsIcon(const std::vector<int32_t>& values) { return values[0] == 0; }
// Limits of the size, unless the edge can't be moved.
bool IsResizingEdge(const std::vector<int32_t>& values) {
    return values[0] == 0 ||
           (values[1] >= 1 && values[2] >= 1 && values[3] >= values[1] && values[4] >= values[2]);
}

// ---- Updates of numbers alone ------------------------------------------------------------------

struct NumberUpdate {
    std::string_view name;
    UnityUpdateType type;
    bool hasWindow;
    size_t values;
    bool (*isValid)(const std::vector<int32_t>& values);
};
constexpr NumberUpdate kNumberUpdates[] = {
    {"remove", UnityUpdateType::Remove, true, 0, IsAny},
    {"move", UnityUpdateType::Move, true, 4, IsMove},
    {"state", UnityUpdateType::State, true, 1, IsAny},
    {"attr", UnityUpdateType::Attribute, true, 2, IsAttribute},
    {"type", UnityUpdateType::Type, true, 1, IsWindowType},
    {"icon", UnityUpdateType::Icon, true, 1, IsIcon},
    {"desktop", UnityUpdateType::Desktop, true, 1, IsAny},
    {"activedesktop", UnityUpdateType::ActiveDesktop, false, 1, IsAny},
    {"titlebararea", UnityUpdateType::TitleBarArea, true, 4, IsMove},
    {"primarywindow", UnityUpdateType::PrimaryWindow, true, 1, IsAny},
    {"resizingedge", UnityUpdateType::ResizingEdge, true, 5, IsResizingEdge},
    {"borderhittestresult", UnityUpdateType::BorderHitTestResult, true, 1, IsAny},
    {"resizingborder", UnityUpdateType::ResizingBorder, false, 2, IsAny},
    {"guestappchanged", UnityUpdateType::GuestAppChanged, true, 0, IsAny},
    {"caretposition", UnityUpdateType::CaretPosition, true, 4, IsAny},
};

bool ParseNumbers(const NumberUpdate& row, std::string_view rest, UnityUpdate* update) {
    update->type = row.type;
    if (row.hasWindow) {
        const std::optional<int32_t> window = TakeNumber(&rest);
        if (!window) {
            return false;
        }
        update->windowId = static_cast<uint32_t>(*window);
    }
    return TakeNumbers(&rest, row.values, &update->values) && row.isValid(update->values);
}

// ---- The others --------------------------------------------------------------------------------

// "windowPath=X", each text as far as the next name.
bool ParseAdd(std::string_view rest, UnityUpdate* update) {
    constexpr std::string_view kNames[] = {"windowPath=", "execPath=", "appEntitlementID="};
    const std::optional<int32_t> window = TakeNumber(&rest);
    while (!rest.empty()) {
        const std::string_view word = TakeWord(&rest);
        for (size_t i = 0; i < std::size(kNames); ++i) {
            if (word.starts_with(kNames[i])) {
                update->texts[i] = word.substr(kNames[i].size());
            }
        }
    }
    update->type = UnityUpdateType::Add;
    update->windowId = static_cast<uint32_t>(window.value_or(0));
    return window.has_value();
}

bool ParseTitle(std::string_view rest, UnityUpdate* update) {
    const std::optional<int32_t> window = TakeNumber(&rest);
    update->type = UnityUpdateType::Title;
    update->windowId = static_cast<uint32_t>(window.value_or(0));
    update->texts[0] = rest;
    return window.has_value();
}

bool ParseZOrder(std::string_view rest, UnityUpdate* update) {
    const std::optional<int32_t> count = TakeNumber(&rest);
    update->type = UnityUpdateType::ZOrder;
    return count && *count >= 0 &&
           TakeNumbers(&rest, std::min<size_t>(static_cast<size_t>(*count), kMaxWindows),
                       &update->values);
}

bool ParseSecondaryWindows(std::string_view rest, UnityUpdate* update) {
    const std::optional<int32_t> window = TakeNumber(&rest);
    const std::optional<int32_t> count = window ? TakeNumber(&rest) : std::nullopt;
    update->type = UnityUpdateType::SecondaryWindows;
    update->windowId = static_cast<uint32_t>(window.value_or(0));
    if (!count || *count < 0) {
        return false;
    }
    // The message may have fewer than it says.
    TakeNumbers(&rest, std::min<size_t>(static_cast<size_t>(*count), kMaxSecondaryWindows),
                &update->values);
    return true;
}

// ---- The buffer --------------------------------------------------------------------------------

// Takes the next text and its NUL; empty at the end.
std::string_view TakeText(std::string_view* buffer) {
    const std::string_view text = buffer->substr(0, buffer->find('\0'));
    if (!text.empty()) {
        buffer->remove_prefix(text.size() + 1);
    }
    return text;
}

// The rectangles follow as texts of their own.
bool ParseRegion(std::string_view rest, std::string_view* buffer, miRegion* region,
                 UnityUpdate* update) {
    const std::optional<int32_t> window = TakeNumber(&rest);
    const std::optional<int32_t> count = window ? TakeNumber(&rest) : std::nullopt;
    if (!count || *count < 0) {
        return false;
    }
    update->type = UnityUpdateType::Region;
    update->windowId = static_cast<uint32_t>(*window);
    update->region = *count > 0 ? region : nullptr;
    for (int32_t i = 0; i < *count; ++i) {
        std::string_view text = TakeText(buffer);
        if (text.empty()) {
            break;
        }
        std::vector<int32_t> values;
        if (TakeWord(&text) != "rect" || !TakeNumbers(&text, 4, &values) || !IsRect(values)) {
            GUEST_WARNING("Invalid region rect, ignoring.\n");
            continue;
        }
        miRegionOpRect(region, region, {values[0], values[1], values[2], values[3]}, miUnion);
    }
    return true;
}

bool ParseText(std::string_view text, std::string_view* buffer, miRegion* region,
               UnityUpdate* update) {
    struct TextUpdate {
        std::string_view name;
        bool (*parse)(std::string_view rest, UnityUpdate* update);
    };
    constexpr TextUpdate kTextUpdates[] = {{"add", ParseAdd},
                                           {"title", ParseTitle},
                                           {"zorder", ParseZOrder},
                                           {"secondarywindows", ParseSecondaryWindows}};
    std::string_view rest = text;
    const std::string_view name = TakeWord(&rest);
    if (name == "region") {
        return ParseRegion(rest, buffer, region, update);
    }
    for (const TextUpdate& row : kTextUpdates) {
        if (row.name == name) {
            return row.parse(rest, update);
        }
    }
    const auto* const row = std::ranges::find(kNumberUpdates, name, &NumberUpdate::name);
    return row != std::end(kNumberUpdates) && ParseNumbers(*row, rest, update);
}

}  // namespace

void UnityWindowTracker_ParseUnityUpdate(std::string_view buffer, UnityUpdateFn callback,
                                         void* data) {
    if (buffer.size() < 2 || !buffer.ends_with(std::string_view("\0\0", 2))) {
        GUEST_WARNING("%s called with non-double null terminated string!\n", __func__);
        return;
    }
    for (std::string_view text = TakeText(&buffer); !text.empty(); text = TakeText(&buffer)) {
        UnityUpdate update = {};
        miRegion region;
        if (ParseText(text, &buffer, &region, &update)) {
            callback(data, update);
        } else {
            GUEST_WARNING("Malformed unity response string: %s.\n", std::string(text).c_str());
        }
    }
}
