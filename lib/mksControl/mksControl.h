// The protocol between a machine and its user interface, the machine's side: what windows there are
// on the host, who has the input, how large the guest's screens should be.
//
// All integers are little-endian, and nothing is aligned. The peer begins with 48 bytes:
//
//     0  u32      magic 0xFBE23EF6, or 0xE9F833D5 for peers that manage remote consoles only
//     4  u32      version: 16, or 1
//     8  u8[40]   the secret, which it has from the machine's management interface
//
// and gets magic and version back, followed by 40 zero bytes if it is of the second kind. From then
// on each message of either side has a header, {u32 type, u32 length of the whole message}. The
// tables of messages are in mksControl.cc.
//
// There is one peer at a time. The engine does no I/O: it is handed what arrives, and hands back
// what to send. Its user keeps calls apart.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "lib/region/rect.h"

inline constexpr size_t MKS_CONTROL_SECRET_SIZE = 40;

enum MKSControlWindowFlags : uint32_t {
    MKS_CONTROL_WINDOW_MOUSE = 0x1,  // shows the pointer, and `hostOrigin` is valid
    MKS_CONTROL_WINDOW_GRAB = 0x2,   // may have the host's input
    MKS_CONTROL_WINDOW_RENDERING = 0x4,
    MKS_CONTROL_WINDOW_LIMIT_RATE = 0x8,
};

// A window as the peer describes it; unchecked but for the id, which is below 4096.
struct MKSControlWindow {
    uint32_t id;
    uint32_t flags;  // MKSControlWindowFlags
    miBox sourceRect;
    int32_t sourceScreenId;
    miPoint hostOrigin;
    uint32_t pixelScale;
    miBox destRect;
    uint64_t hostWindow;
    uint64_t hostSurface;
    uint32_t generation;
    int32_t hostWidth;
    int32_t hostHeight;
};

struct MKSControlDisplay {
    int32_t x;
    int32_t y;
    uint32_t width;
    uint32_t height;
};

enum class MKSControlPref : uint32_t {
    MotionUngrab = 0,
    MotionGrab = 1,
    GrabOnKeyPress = 2,
    AllowKeyboardUngrab = 3,
    GrabOnMouseClick = 4,
    HideCursorOnUngrab = 5,
    UngrabIfObscured = 6,
    HostShortcuts = 7,
};

enum class MKSControlMouseMode : uint32_t {
    Dynamic = 0,
    Gaming = 1,
    Absolute = 2,
    AbsoluteGaming = 3,
    Relative = 4,
};

// All are called within MKSControl_Receive but `send`, which the senders call too. None may be
// null.
struct MKSControlHandlers {
    void (*send)(std::span<const uint8_t> bytes);
    void (*connected)();  // the peer has the secret: tell it how things are
    void (*pingAnswered)(uint32_t number);
    void (*closeConsole)(uint64_t consoleId, uint32_t reason);
    void (*defineWindow)(const MKSControlWindow& window);
    void (*setGrabPref)(MKSControlPref pref, bool isOn);
    void (*setMouseMode)(MKSControlMouseMode mode);
    void (*setGUIKeyDelay)(uint32_t delayMs);
    void (*grab)(uint32_t windowId, bool byMotion);  // UINT32_MAX for any window
    void (*ungrab)(bool isHard);
    void (*release)(bool isStart);  // the start and the end take turns; a disconnect ends it
    void (*allowButtonDownUngrab)(bool isAllowed);
    void (*guestRequest)(uint32_t channel, uint32_t value, std::string_view name,
                         std::span<const uint8_t> data);
    // To be answered with MKSControl_SendDisplayResult. With `isResolution` there is one display,
    // whose size alone counts.
    void (*setDisplays)(uint32_t requestId, std::span<const MKSControlDisplay> displays,
                        bool isResolution);
};

void MKSControl_Init(const MKSControlHandlers& handlers);

// A peer has connected, which must know the secret; it has left.
void MKSControl_Connected(std::span<const uint8_t, MKS_CONTROL_SECRET_SIZE> secret);
void MKSControl_Reset();
bool MKSControl_IsAuthenticated();

// Handles what has arrived. False, with a warning in the log, when the peer has broken the
// protocol: disconnect it.
[[nodiscard]] bool MKSControl_Receive(std::span<const uint8_t> bytes);

// ---- Messages to the peer. Dropped unless it is authenticated ----------------------------------

void MKSControl_SendVNCConnectionAdded(uint64_t consoleId);
void MKSControl_SendVNCConnectionRemoved(uint64_t consoleId);
void MKSControl_SendGrabState(bool isGrabbed, bool lastUngrabWasHard);

enum class MKSControlScreenState { Changed, Initial, Destroyed };
struct MKSControlScreen {
    uint32_t id;
    MKSControlDisplay display;
};
void MKSControl_SendScreen(const MKSControlScreen& screen, MKSControlScreenState state);

struct MKSControlLimits {
    uint32_t maxWidth;
    uint32_t maxHeight;
    uint32_t numDisplays;
    uint32_t maxBoundingBoxMem;
};
void MKSControl_SendTopologyLimits(const MKSControlLimits& limits);
void MKSControl_SendGuestIntegrationReply(uint32_t channel, uint32_t value, uint32_t value2,
                                          std::span<const uint8_t> data);
void MKSControl_SendGuestIntegrationEvent(uint32_t type, std::span<const uint8_t> data);
void MKSControl_SendDisplayResult(uint32_t requestId, bool isDone);
