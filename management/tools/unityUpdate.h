// The guest's account of its top-level windows ("tools.unity.push.update"): a sequence of texts
// that each end with a NUL, and an empty one at the end.
//
//     add 5 windowPath=X execPath=Y appEntitlementID=Z
//     move 5 0 0 640 480
//     region 5 2        followed by two texts "rect 0 0 10 10"
//     title 5 A title with blanks
//     remove 5
//
// unityUpdate.cc has all of them.
//
// For a user interface that shows the guest's windows among the host's. This program doesn't link
// it.
#pragma once

#include <cstdint>
#include <string_view>
#include <variant>
#include <vector>

#include "lib/region/miRegion.h"
#include "lib/region/rect.h"

// The numbers are those of the guest's tools.
enum class UnityUpdateType : int {
    Add = 0,
    Move = 1,
    Remove = 2,
    Region = 3,
    Title = 4,
    ZOrder = 5,
    State = 6,
    Attribute = 7,
    Type = 8,
    Icon = 9,
    Desktop = 10,
    ActiveDesktop = 11,
    TitleBarArea = 12,
    PrimaryWindow = 13,
    SecondaryWindows = 14,
    ResizingEdge = 15,
    BorderHitTestResult = 16,
    ResizingBorder = 17,
    GuestAppChanged = 18,
    CaretPosition = 19,
};

struct UnityUpdate {
    UnityUpdateType type;
    uint32_t windowId = 0;        // 0 where none is meant
    std::vector<int32_t> values;  // the numbers behind the window's, in their order
    // Of Add: the window's path, that of its program, and its entitlement. Of Title: the title.
    std::string_view texts[3] = {};
    const miRegion* region = nullptr;  // of Region; null for a window without one
};

// Calls `callback` for each well-formed text, in order. An update is valid during the call.
using UnityUpdateFn = void (*)(void* data, const UnityUpdate& update);
void UnityWindowTracker_ParseUnityUpdate(std::string_view buffer, UnityUpdateFn callback,
                                         void* data);
