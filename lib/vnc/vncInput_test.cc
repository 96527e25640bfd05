#include "lib/vnc/vncInput.h"

#include <gtest/gtest.h>

#include <fstream>

#include "lib/misc/testing/testDirectory.h"
#include "lib/vnc/rfb.h"

namespace {

constexpr uint32_t kShift = 0xFFE1;
constexpr uint32_t kControl = 0xFFE3;
constexpr uint32_t kAltGr = 0xFE03;
constexpr uint32_t kF1 = 0xFFBE;

// What the guest's keyboard does: scan codes, with a minus for releases.
constexpr VNCServerCallbacks kKeysToText = {.key = [](void* me, uint16_t scancode, bool isPressed) {
    char text[16];
    snprintf(text, sizeof text, "%s%x ", isPressed ? "" : "-", unsigned{scancode});
    *static_cast<std::string*>(me) += text;
}};

struct KeyEvent {
    uint32_t keysym;
    bool isPressed;
};
constexpr KeyEvent Down(uint32_t keysym) { return {keysym, true}; }
constexpr KeyEvent Up(uint32_t keysym) { return {keysym, false}; }

std::shared_ptr<const VNCKeymap> LoadKeymap(const char* text) {
    const TestDirectory directory;
    std::ofstream(directory.Path("keymap")) << text;
    return VNCKeymap_LoadFile(directory.Path("keymap"));
}

constexpr const char* kGerman = R"(keysym.0x007a = "0x15 letter"
keysym.0x0040 = "0x10 altgr"
keysym.0x002f = "0x08 shift"
keysym.0x0037 = "0x08"
keysym.0x00e4 = "0x28 letter"
keysym.0x00e5 = "0x1e up"
keysym.0x00e6 = "0x200"
keysym.0x005e = "0x29 dead"
keysym.0x0060 = "0x0d shift dead"
)";

TEST(VNCKeyboard, TypesWhatTheClientMeans) {
    const struct {
        const char* name;
        bool isGerman;
        bool hasCapsLock;
        std::vector<KeyEvent> events;
        const char* scancodes;
    } cases[] = {
        {"a letter", false, false, {Down('a'), Up('a')}, "1e -1e "},
        {"with Shift",
         false,
         false,
         {Down(kShift), Down('A'), Up('A'), Up(kShift)},
         "2a 1e -1e -2a "},
        {"repeated", false, false, {Down('a'), Down('a'), Up('a')}, "1e 1e -1e "},
        {"Shift goes up first",
         false,
         false,
         {Down(kShift), Down('A'), Up(kShift), Up('a')},
         "2a 1e -2a -1e "},
        {"needs Shift only in the guest", false, false, {Down('?'), Up('?')}, "2a 35 -35 -2a "},
        {"needs Shift only at the client",
         false,
         false,
         {Down(kShift), Down('/'), Up('/'), Down('A'), Up('A'), Up(kShift)},
         "2a -2a 35 -35 2a 1e -1e -2a "},
        {"rolled over",
         false,
         false,
         {Down('?'), Down('a'), Up('?'), Up('a')},
         "2a 35 -2a 1e -35 -1e "},
        {"Caps Lock at both ends", false, true, {Down('A'), Up('A')}, "1e -1e "},
        {"Caps Lock in the guest", false, true, {Down('a'), Up('a')}, "2a 1e -1e -2a "},
        {"digits don't care for Caps Lock", false, true, {Down('1'), Up('1')}, "2 -2 "},
        {"a shortcut",
         false,
         false,
         {Down(kControl), Down(kShift), Down('C'), Up('C'), Up(kShift), Up(kControl)},
         "1d 2a 2e -2e -2a -1d "},
        {"a key that takes either",
         false,
         false,
         {Down(kShift), Down(kF1), Up(kF1), Up(kShift)},
         "2a 3b -3b -2a "},
        {"AltGr at the client",
         false,
         false,
         {Down(kAltGr), Down('@'), Up('@'), Up(kAltGr)},
         "138 2a -138 3 -3 -2a 138 -138 "},
        {"AltGr in the guest", true, false, {Down('@'), Up('@')}, "210 -10 "},
        {"AltGr at both ends",
         true,
         false,
         {Down(kAltGr), Down('@'), Up('@'), Up(kAltGr)},
         "138 10 -10 -138 "},
        {"another layout",
         true,
         false,
         {Down('z'), Up('z'), Down(0xE4), Up(0x010000E4)},
         "15 -15 28 -28 "},
        {"dead keys",
         true,
         false,
         {Down('^'), Down('^'), Up('^'), Down('`'), Up('`')},
         "29 -29 39 29 -29 39 -39 2a d -d -2a 39 -39 "},
        {"keys that nobody has",
         true,
         false,
         {Down('a'), Up('a'), Down(0xE5), Down(0xE6), Up('z'), Down(0)},
         ""},
    };
    for (const auto& c : cases) {
        std::string scancodes;
        VNCKeyboard keyboard(&kKeysToText, &scancodes,
                             c.isGerman ? LoadKeymap(kGerman) : VNCKeymap_NewDefault());
        keyboard.SetCapsLock(c.hasCapsLock);
        for (const KeyEvent& event : c.events) {
            keyboard.Keysym(event.keysym, event.isPressed);
        }
        EXPECT_EQ(scancodes, c.scancodes) << c.name;
    }
}

TEST(VNCKeyboard, PassesScanCodesOn) {
    std::string scancodes;
    VNCKeyboard keyboard(&kKeysToText, &scancodes, VNCKeymap_NewDefault());
    for (const uint32_t code : {0x1EU, 0x9DU, 0xC8U, 0x100U, 0x80000001U}) {
        keyboard.Scancode(code, true);
    }
    EXPECT_EQ(scancodes, "1e 11d 148 ");
}

TEST(VNCKeymap, ABadFileIsNone) {
    EXPECT_EQ(VNCKeymap_LoadFile("/nowhere"), nullptr);
    EXPECT_EQ(VNCKeymap_LoadFile("/dev/ptmx"), nullptr);  // where a read would wait
    EXPECT_EQ(LoadKeymap("keysym.0x41 = \"\"\n"), nullptr);
}

// A guest's mouse pointer, which stops at the edges of its screen.
struct GuestPointer {
    int32_t width;
    int32_t height;
    int32_t x;
    int32_t y;
};
constexpr VNCServerCallbacks kMove = {.pointer = [](void* me, const VNCPointerEvent& event) {
    auto* guest = static_cast<GuestPointer*>(me);
    guest->x = std::clamp(event.isAbsolute ? event.x : guest->x + event.x, 0, guest->width - 1);
    guest->y = std::clamp(event.isAbsolute ? event.y : guest->y + event.y, 0, guest->height - 1);
}};

TEST(VNCPointer, BothPointersMeetAtTheEdges) {
    GuestPointer guest = {800, 600, 420, 310};
    const auto shared = std::make_shared<VNCGuestPointer>();
    VNCPointer pointers[] = {{&kMove, &guest, shared}, {&kMove, &guest, shared}};
    const struct {
        size_t client;
        miPoint position;
        miPoint guest;
    } steps[] = {
        {0, {10, 20}, {30, 30}},    // it isn't quite in the middle, where it would begin
        {0, {20, 15}, {40, 25}},    // it moves by as much
        {0, {0, 15}, {0, 25}},      // and is at the edge when the client's is
        {0, {30, 15}, {30, 25}},    // from here on they agree in x
        {0, {30, 599}, {30, 599}},  // and now in y
        {0, {799, 100}, {799, 100}}, {1, {400, 300}, {400, 300}},  // also for another client
        {0, {900, 0}, {799, 0}},  // which may point beyond the picture
    };
    for (const auto& step : steps) {
        pointers[step.client].SetMode(VNCPointerMode::Relative);
        pointers[step.client].Event(0, step.position, 800, 600);
        EXPECT_EQ((miPoint{guest.x, guest.y}), step.guest)
            << "at " << step.position.x << ", " << step.position.y;
    }
}

// A client can send movements once it has heard of it. What is on its way then comes in the other
// form, whatever the guest takes.
TEST(VNCPointer, TakesMovements) {
    constexpr auto Absolute = VNCPointerMode::Absolute;
    constexpr auto Relative = VNCPointerMode::Relative;
    constexpr int32_t kStill = RFB_NO_MOVEMENT;
    GuestPointer guest = {800, 600, 100, 100};
    VNCPointer pointer(&kMove, &guest, std::make_shared<VNCGuestPointer>());
    const struct {
        VNCPointerMode mode;
        bool isTold;
        miPoint position;
        miPoint guest;
    } steps[] = {
        {Absolute, false, {200, 200}, {200, 200}},
        {Absolute, false, {kStill, kStill}, {799, 599}},  // only a place outside
        {Relative, true, {699, 499}, {699, 499}},
        {Relative, true, {kStill - 100, kStill + 7}, {599, 506}},
        {Relative, true, {kStill, kStill}, {599, 506}},
        {Absolute, true, {kStill + 1, kStill - 6}, {600, 500}},
        {Absolute, true, {30, 40}, {30, 40}},
    };
    for (const auto& step : steps) {
        pointer.SetMode(step.mode);
        if (step.isTold) {
            pointer.ExpectMovement();
        }
        pointer.Event(0, step.position, 800, 600);
        EXPECT_EQ((miPoint{guest.x, guest.y}), step.guest)
            << "at " << step.position.x << ", " << step.position.y;
    }
}

TEST(VNCPointer, WheelsTurnOnceAClick) {
    std::vector<VNCPointerEvent> events;
    constexpr VNCServerCallbacks kKeep = {.pointer = [](void* me, const VNCPointerEvent& event) {
        static_cast<std::vector<VNCPointerEvent>*>(me)->push_back(event);
    }};
    VNCPointer pointer(&kKeep, &events, std::make_shared<VNCGuestPointer>());
    const struct {
        uint8_t buttons;
        uint8_t held;
        int wheel;
        int pan;
    } steps[] = {
        {0x01, VNC_BUTTON_LEFT, 0, 0},
        {0x09, VNC_BUTTON_LEFT, 1, 0},
        {0x09, VNC_BUTTON_LEFT, 0, 0},
        {0x10, 0, -1, 0},
        {0x20, 0, 0, -1},
        {0x40, 0, 0, 1},
        {0x80, VNC_BUTTON_BACK, 0, 0},
        {0x06, VNC_BUTTON_MIDDLE | VNC_BUTTON_RIGHT, 0, 0},
    };
    for (const auto& step : steps) {
        pointer.Event(step.buttons, {5, 7}, 100, 100);
        const VNCPointerEvent& event = events.back();
        EXPECT_TRUE(event.isAbsolute && event.x == 5 && event.y == 7);
        EXPECT_EQ(event.buttons, step.held) << int{step.buttons};
        EXPECT_EQ(event.wheel, step.wheel) << int{step.buttons};
        EXPECT_EQ(event.pan, step.pan) << int{step.buttons};
    }
}

}  // namespace
