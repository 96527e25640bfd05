// The inside of a VNC server. Private to this directory.
//
//     vncServer.cc    life, the way in for a client, and what the owner tells
//     vncMessages.cc  the client's messages
//     vncUpdate.cc    when the client gets what of the picture
//     vncPicture.h    the frame buffer as the client has it, and what it hasn't seen yet
//     vncScroll.h     what the client can copy from its own picture
//     vncRough.h      what it has only as JPEG
//     vncEncoder.h    rectangles in the client's encoding
//     vncInput.h      keys and pointer
//     vncOutput.h     buffers on their way to the client
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/vnc/rfb.h"
#include "lib/vnc/vnc.h"
#include "lib/vnc/vncEncoder.h"
#include "lib/vnc/vncInput.h"
#include "lib/vnc/vncOutput.h"
#include "lib/vnc/vncPicture.h"
#include "lib/vnc/vncRough.h"
#include "lib/vnc/vncScroll.h"

// The client's last word on a change of its screens.
struct VNCSizeAnswer {
    RfbSizeReason reason = RFB_SIZE_BY_SERVER;
    RfbSizeStatus status = RFB_SIZE_OK;
};

struct VNCServer {
    VNCServer(VNCServerConfig serverConfig, const VNCServerCallbacks* serverCallbacks, void* owner);

    VNCServerConfig config;
    const VNCServerCallbacks* const callbacks;
    void* const me;
    VNCResult result = VNC_SUCCESS;  // of the session so far

    // ---- Receiving: one piece of a message at a time, of a length known before.
    using Handler = VNCResult (*)(VNCServer* server, std::span<const uint8_t> data);
    Handler handler = nullptr;     // of the piece that comes next
    std::vector<uint8_t> input;    // which goes here
    std::vector<uint8_t> handled;  // the last one
    bool isReceiving = false;      // it was asked for
    struct {
        uint32_t cutTextLeft = 0;  // bytes that are only read to get past them
        uint32_t fenceFlags = 0;
        miPoint desktopSize = {};
    } message;  // what its first part has told

    // ---- Sending. Between the rectangles of an update nothing else may go out.
    VNCOutput output;
    VNCOutput messages;                  // what waits for the end of the update
    std::optional<std::string> cutText;  // the guest's, not sent yet

    // ---- The client
    int minorVersion = 8;  // of the protocol: 3, 7 or 8
    uint8_t challenge[RFB_CHALLENGE_LENGTH] = {};
    bool isAskedForPassword = false;
    bool knowsPassword = false;
    bool isInSession = false;  // it knows the picture's size and may ask for it
    struct {
        bool copyRect = false;
        bool lastRect = false;
        bool cursor = false;
        bool alphaCursor = false;
        bool desktopSize = false;
        bool extendedDesktopSize = false;
        bool ledState = false;
        bool pointerMovement = false;
        bool extendedKeys = false;
        bool fence = false;
        bool continuousUpdates = false;

        bool canResize() const { return desktopSize || extendedDesktopSize; }
        bool drawsCursor() const { return cursor || alphaCursor; }
    } client;
    VNCEncoderSettings wanted;  // from the next update on
    VNCKeyboard keyboard;
    VNCPointer pointer;
    VNCPointerMode toldPointerMode = VNCPointerMode::Absolute;  // to a client that can follow

    // ---- The picture
    VNCPicture picture;
    VNCEncoder encoder;
    VNCScroll scroll;         // what the client has, if it copies
    VNCRough rough;           // what it has only roughly
    bool hasChanges = false;  // that the owner hasn't been asked for yet
    std::optional<VNCCursor> cursor;
    uint8_t leds = 0;

    // What the next update has to tell beside pixels.
    struct {
        bool cursor = false;
        bool leds = false;
        bool extendedKeys = false;
        std::optional<VNCSizeAnswer> size;
    } news;

    // ---- Updates
    std::optional<miBox> requested;       // by the client, not answered yet
    std::optional<miBox> continuousArea;  // sent without being asked for
    bool isUpdating = false;
    bool endsEarly = false;  // with fewer rectangles than it announced
    struct Piece {
        miBox box;
        VNCDetail least;
    };
    std::deque<Piece> pieces;  // of the update that is being sent
    size_t exactPieces = 1;    // of what the client had roughly, in the last update with any
    int64_t updateStartUs = 0;
    size_t updateStartBytes = 0;
    int64_t nextUpdateUs = 0;
    bool isPolling = false;

    // Updates that the client hasn't confirmed yet, by the time of their end.
    std::deque<int64_t> unconfirmed;
    uint32_t confirmed = 0;  // the number of the first of them
    int64_t minRoundTripUs = INT64_MAX;
};

// ---- vncServer.cc ----------------------------------------------------------------------------

// Asks for the next `length` bytes of the client. `handler` gets them.
void VNCServerExpect(VNCServer* server, size_t length, VNCServer::Handler handler);
// Sends waiting messages, unless an update is being sent, and goes on receiving unless the client
// doesn't read its answers.
void VNCServerGoOn(VNCServer* server);

// ---- vncMessages.cc --------------------------------------------------------------------------

// The first byte of a message, which is what the server waits for during the session.
inline constexpr size_t VNC_MESSAGE_TYPE_LENGTH = 1;
VNCResult VNCServerMessageType(VNCServer* server, std::span<const uint8_t> data);

// ---- vncUpdate.cc ----------------------------------------------------------------------------

// Arranges for whatever is to be done next. Called after each change of the server's state.
void VNCServerWake(VNCServer* server);
// The client has received the update with this number.
void VNCServerConfirmUpdate(VNCServer* server, uint32_t number);
// The cursor has changed, or who draws it.
void VNCServerShowCursor(VNCServer* server);
