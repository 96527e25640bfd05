// A VNC server: the protocol RFB 3.8 (RFC 6143) and its registered extensions, for one client.
//
// The server is a state machine. It does no I/O, takes no locks and starts no threads: whoever
// created it moves the bytes, and serves the callbacks below.
//
//     auto server = VNCEncode_ServerCreate(std::move(config), &callbacks, me);
//     VNCEncode_ServerSetTopology(server, screens);
//     VNCEncode_ServerStart(server);          // callbacks.recv asks for the first bytes
//     ...
//     VNCEncode_ServerRecvDone(server, n);    // they have come
//
// All calls for one server are made on one thread, or under one lock. Callbacks run inside them and
// may call everything but Create, Start, RecvDone, Update, Poll, Shutdown and Free.
//
// A call that returns anything but VNC_SUCCESS has ended the session: the owner closes the
// connection, after what was given to `send` is on its way, and frees the server. Whatever a client
// sends, nothing else happens.
//
// Map of the files:
//     vnc.h            the server and its callbacks
//     vncKeymap.h      from keysyms to scan codes
//     rfb.h            the protocol's numbers, for both sides
//     vncServerInt.h   the server's inside, with a map of its sources
//     testing/         a client for tests
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/crypto/des.h"
#include "lib/region/rect.h"
#include "lib/vnc/vncKeymap.h"

struct TileBitmap;  // lib/region/tileBitmap.h
struct VNCServer;

enum VNCResult : uint32_t {
    VNC_SUCCESS = 186,
    VNC_CLOSED = 187,        // the session is over already
    VNC_BAD_VERSION = 188,   // the client doesn't speak RFB
    VNC_BAD_SECURITY = 189,  // it chose a security type that wasn't offered
    VNC_WRONG_PASSWORD = 190,
    VNC_NOT_SUPPORTED = 191,  // by the client
    VNC_BAD_MESSAGE = 192,    // the client sent what the protocol doesn't allow
    VNC_TOO_LARGE = 193,      // a screen beyond the protocol's 65535 pixels
    VNC_NO_MEMORY = 194,
    VNC_REFUSED = 195,  // VNCServerConfig::refusal
};
// In English; never null.
const char* VNCEncode_ErrorText(uint32_t result);

// ---- What the client sends -------------------------------------------------------------------

// The bits of VNCPointerEvent::buttons.
enum VNCButton : uint8_t {
    VNC_BUTTON_LEFT = 0x01,
    VNC_BUTTON_MIDDLE = 0x02,
    VNC_BUTTON_RIGHT = 0x04,
    VNC_BUTTON_BACK = 0x08,
};

struct VNCPointerEvent {
    bool isAbsolute;  // x and y are a position in the frame buffer, else a movement
    int32_t x;
    int32_t y;
    uint8_t buttons;  // VNCButton: those held down now
    int8_t wheel;     // 1: up, away from the user; -1: down
    int8_t pan;       // 1: right; -1: left
};

// A scan code is one of set 1, with 0x100 for those that follow 0xE0. With this bit the guest has
// to see the right Alt key held down around the key; only in presses.
inline constexpr uint16_t VNC_SCANCODE_ALTGR = 0x200;

// What the server asks of its owner. Slots that may be null say so.
struct VNCServerCallbacks {
    // Receive exactly `length` bytes, more than 0, into the buffer, then call
    // VNCEncode_ServerRecvDone. One receive is posted at a time.
    void (*recv)(void* me, void* buffer, size_t length);
    // Send the buffer, which stays as it is until VNCEncode_ServerMKSDataSent has it back. Several
    // may wait, but for no more than a few hundred KiB in all.
    void (*send)(void* me, const void* buffer, size_t length);
    // False while the host's buffers for the connection are full. The server then encodes nothing.
    bool (*canSend)(void* me);

    // Marks in `changes` the tiles of that screen that have changed since the last call.
    void (*takeChanges)(void* me, unsigned screen, TileBitmap* changes);
    // VNCEncode_ServerPoll is to be called some 50 times a second, until this says otherwise. Asked
    // for only while something waits for its time.
    void (*requestPoll)(void* me, bool on);
    // VNCEncode_ServerUpdate is to be called soon, and not inside this callback: there is more to
    // encode than one call may take time for. May be asked for again before it has happened.
    void (*scheduleUpdate)(void* me);

    // The client has answered with the password or with another one. May be null.
    void (*passwordTried)(void* me, bool isRight);
    // The client is past the handshake. False refuses it, since there are too many. May be null.
    bool (*admit)(void* me);

    void (*key)(void* me, uint16_t scancode, bool isPressed);
    void (*pointer)(void* me, const VNCPointerEvent& event);
    // In UTF-8, without NULs. Null: the client's clipboard isn't wanted.
    void (*cutText)(void* me, std::string_view text);
    // The client would like the guest's screens to be so. Null: it can't have that. Whoever grants
    // it sets the new topology, sooner or later.
    void (*layout)(void* me, std::span<const miBox> screens);

    int64_t (*nowUs)(void* me);  // a monotonic clock
};

// ---- The server ------------------------------------------------------------------------------

// Where the guest has its pointer, as far as the clients know: a guest that takes only movements
// doesn't tell. It belongs to the machine, so all its servers share one.
struct VNCGuestPointer {
    std::optional<miPoint> position;  // in the frame buffer; nothing until somebody has pointed
};

struct VNCServerConfig {
    std::string name;                         // of the desktop, in UTF-8
    std::optional<DesKeySchedule> key;        // with a key no client gets in without the password
    std::string refusal;                      // tells the client why it doesn't get in at all
    std::shared_ptr<const VNCKeymap> keymap;  // for clients without scan codes; null: the built-in
    std::shared_ptr<VNCGuestPointer> guestPointer;  // null: the client is the only one
    std::vector<int32_t> disabledEncodings;         // numbers of VNCEncode_GetEncodings
    unsigned maxFps = 30;                           // updates a second, at least 1
    uint64_t maxBytesPerSecond = 0;                 // 0: no limit
    bool isLossless = false;                        // no JPEG, whatever the client allows
    // The range that the client's own choice of a JPEG quality, 0 to 9, is mapped to: 1 to 100.
    unsigned minJpegQuality = 25;
    unsigned maxJpegQuality = 90;
};

struct VNCServerDeleter {
    void operator()(VNCServer* server) const;  // VNCEncode_ServerFree
};
using VNCServerPtr = std::unique_ptr<VNCServer, VNCServerDeleter>;

// `callbacks` must outlive the server.
[[nodiscard]] VNCServerPtr VNCEncode_ServerCreate(VNCServerConfig config,
                                                  const VNCServerCallbacks* callbacks, void* me);
// Says hello to the client.
[[nodiscard]] VNCResult VNCEncode_ServerStart(VNCServer* server);
enum class VNCStage : uint8_t {
    Silent,     // the client hasn't said what it wants
    Password,   // it was asked for the password: a person may be typing it
    InSession,  // it knows the password, or has got past a handshake without one
};
VNCStage VNCEncode_ServerGetStage(const VNCServer* server);
// No callback runs any more, and no other call does anything. Buffers that are being sent or
// received stay valid until Free.
void VNCEncode_ServerShutdown(VNCServer* server);
void VNCEncode_ServerFree(VNCServer* server);

// The posted receive is complete: `length` is all that it asked for.
[[nodiscard]] VNCResult VNCEncode_ServerRecvDone(VNCServer* server, size_t length);
void VNCEncode_ServerMKSDataSent(VNCServer* server, const void* buffer);

// One step, of some 2 ms at most, of what the client is to see.
[[nodiscard]] VNCResult VNCEncode_ServerUpdate(VNCServer* server);
[[nodiscard]] VNCResult VNCEncode_ServerPoll(VNCServer* server);

// ---- What the client sees --------------------------------------------------------------------

// One of the guest's screens. The pixels are 32 bits, 0x00RRGGBB, and stay where they are until
// VNCEncode_ServerPrepareTopology; they may change at any time between two calls.
struct VNCScreen {
    miBox rect;              // in the guest's desktop, whose corner may be anywhere
    const uint32_t* pixels;  // null while nobody knows them: the client then gets no update
    size_t strideBytes;
};

// The tiles in which changes are told have this many pixels on each side.
inline constexpr int32_t VNC_TILE_SIZE = 8;
inline constexpr size_t VNC_MAX_SCREENS = 16;

// Forgets the screens' pixels. The client keeps what it has until the next topology.
void VNCEncode_ServerPrepareTopology(VNCServer* server);
// All of it counts as changed. A session without screens shows a small black picture.
[[nodiscard]] VNCResult VNCEncode_ServerSetTopology(VNCServer* server,
                                                    std::span<const VNCScreen> screens);
// Something has changed: the server takes the changes when the client is ready for them.
void VNCEncode_ServerFramebufferChanged(VNCServer* server);

struct VNCCursor {
    int32_t width = 0;  // at most VNC_MAX_CURSOR_SIZE
    int32_t height = 0;
    int32_t hotX = 0;
    int32_t hotY = 0;
    std::vector<uint32_t> argb;  // rows from the top, colours multiplied by alpha; empty: invisible
};
inline constexpr int32_t VNC_MAX_CURSOR_SIZE = 256;

// Clients draw the cursor themselves if they can; else it is part of the picture.
void VNCEncode_ServerSetCursor(VNCServer* server, const VNCCursor& cursor);
// Where the guest has it, in the guest's desktop.
void VNCEncode_ServerSetCursorPosition(VNCServer* server, int32_t x, int32_t y);

// UTF-8. Clients that know only Latin-1 get question marks for the rest.
[[nodiscard]] VNCResult VNCEncode_ServerSetCutText(VNCServer* server, std::string_view text);
// Bits 0 to 2: scroll, number and caps lock.
void VNCEncode_ServerSetLEDState(VNCServer* server, uint8_t leds);

// Relative: the guest has nothing that takes positions, so it gets movements. Clients that can send
// them are told to. Of the others it gets the way of the pointer; at the edges of the picture it is
// pushed on, where both pointers meet again.
enum class VNCPointerMode : uint8_t { Absolute, Relative };
void VNCEncode_ServerSetPointerMode(VNCServer* server, VNCPointerMode mode);

// ---- Encodings -------------------------------------------------------------------------------

struct VNCEncoding {
    int32_t number;
    const char* name;
};
// Everything that the server knows, real and pseudo-encodings.
std::span<const VNCEncoding> VNCEncode_GetEncodings();
