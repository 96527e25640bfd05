#include "management/tools/unityUpdate.h"

#include <gmock/gmock.h>

#include <string>

using namespace std::string_literals;

namespace {

// "TYPE WINDOW: VALUES TEXTS"
std::string Describe(const UnityUpdate& update) {
    std::string line =
        std::to_string(static_cast<int>(update.type)) + " " + std::to_string(update.windowId) + ":";
    for (const int32_t value : update.values) {
        line += " " + std::to_string(value);
    }
    for (const std::string_view text : update.texts) {
        line += text.empty() ? "" : " " + std::string(text);
    }
    if (update.region != nullptr) {
        line += " " + std::to_string(miRegionBoxes(*update.region).size()) + " boxes";
    }
    return line;
}

std::string Parse(const std::string& buffer) {
    std::string lines;
    UnityWindowTracker_ParseUnityUpdate(
        buffer,
        [](void* data, const UnityUpdate& update) {
            *static_cast<std::string*>(data) += Describe(update) + "\n";
        },
        &lines);
    return lines;
}

TEST(UnityUpdate, AcceptsWhatIsWellFormed) {
    const struct {
        std::string text;
        const char* update;
    } kCases[] = {
        {"add 5 windowPath=a execPath=b x", "0 5: a b\n"},
        {"add", ""},
        {"move 5 0 0 10 10", "1 5: 0 0 10 10\n"},
        {"move 5 10 0 0 10", ""},
        {"move 5 0 0 40000 10", ""},
        {"move 5 0 0 10", ""},
        {"remove 5", "2 5:\n"},
        {"region 5 0", "3 5:\n"},
        {"region 5 2\0rect 0 0 10 10\0rect 20 0 30 10"s, "3 5: 2 boxes\n"},
        {"region 5 2\0rect 0 0 10 10\0rect 9 0 1 1"s, "3 5: 1 boxes\n"},
        {"title 5 two words", "4 5: two words\n"},
        {"title 5", "4 5:\n"},
        {"zorder 2 7 8", "5 0: 7 8\n"},
        {"zorder 3 7 8", ""},
        {"attr 5 29 1", "7 5: 29 1\n"},
        {"attr 5 30 1", ""},
        {"icon 5 1", ""},
        {"activedesktop 2", "11 0: 2\n"},
        {"secondarywindows 5 3 7 x", "14 5: 7\n"},
        {"resizingedge 5 1 2 2 1 9", ""},
        {"resizingedge 5 0 2 2 1 9", "15 5: 0 2 2 1 9\n"},
        {"dance 5", ""},
    };
    for (const auto& test : kCases) {
        EXPECT_EQ(Parse(test.text + "\0remove 9\0\0"s), test.update + "2 9:\n"s) << test.text;
    }
    EXPECT_EQ(Parse("remove 5\0"s), "");
    EXPECT_EQ(Parse("\0\0remove 5\0\0"s), "");
}

}  // namespace
