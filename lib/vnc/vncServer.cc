/*
 * Leads a client through the handshake and takes in what the owner reports about screens, cursor,
 * clipboard and keyboard lights. The handshake is a chain of handlers: each checks one piece of
 * input, writes its answer to `messages` and names the next piece with VNCServerExpect, until
 * VNCServerMessageType takes over. VNCEncode_ServerRecvDone runs the handler, and VNCServerGoOn
 * then sends the answers and asks for more input. Once `result` is no longer VNC_SUCCESS, no more
 * input is asked for. The owner's reports mostly just change state and call VNCServerWake.
 */
#include <algorithm>
#include <cstring>

#include "lib/crypto/cryptoRandom.h"
#include "lib/panic/panic.h"
#include "lib/unicode/codeSet.h"
#include "lib/vnc/vncServerInt.h"

namespace {

constexpr char kVersion[] = "RFB 003.008\n";
// With more than this on its way to a client, it gets no more answers, so its messages wait too.
constexpr size_t kMaxUnread = 1024 * 1024;

// Writes the protocol's ServerInit: size, pixel format and name, in this order. The client size
// has to be set first, since the size sent and the tiles of `rough` are both taken from it.
// Setting isInSession also releases clipboard text that was set during the handshake.
void StartSession(VNCServer* server) {
    VNCOutput& out = server->messages;
    server->picture.SetClientSize(server->picture.desktopWidth(), server->picture.desktopHeight());
    const miBox size = server->picture.ClientBox();
    server->rough.Reset(size.x2, size.y2);
    out.U16(static_cast<uint32_t>(size.x2));
    out.U16(static_cast<uint32_t>(size.y2));
    const size_t formatAt = out.Reserve(RFB_PIXEL_FORMAT_LENGTH);
    VNCPixelFormatWrite(server->wanted.format, out.building.data() + formatAt);
    out.U32(static_cast<uint32_t>(server->config.name.size()));
    out.Text(server->config.name);
    server->isInSession = true;
    VNCServerExpect(server, VNC_MESSAGE_TYPE_LENGTH, VNCServerMessageType);
}

VNCResult ClientInit(VNCServer* server, std::span<const uint8_t>) {
    // Without an `admit` callback everyone is let in. It is asked after the password, and a
    // refusal here gives the client no reason.
    if (server->callbacks->admit != nullptr && !server->callbacks->admit(server->me)) {
        return VNC_REFUSED;
    }
    // The byte asks for the machine to be shared with other clients, which it always is.
    StartSession(server);
    return VNC_SUCCESS;
}

void PutReason(VNCServer* server, std::string_view reason) {
    server->messages.U32(static_cast<uint32_t>(reason.size()));
    server->messages.Text(reason);
}

// Encrypts the challenge with the configured key, one DES block at a time, and compares the result
// with the answer. Differences are gathered over all bytes instead of stopping at the first, so
// the time taken doesn't tell how much was right.
VNCResult ChallengeAnswer(VNCServer* server, std::span<const uint8_t> answer) {
    static constexpr char kReason[] = "Authentication failed";
    constexpr uint32_t kFailed = 1;
    unsigned difference = 0;
    for (size_t at = 0; at < RFB_CHALLENGE_LENGTH; at += DES_BLOCK_SIZE) {
        const DesBlock expected = Des_CryptBlock(
            *server->config.key,
            std::span<const uint8_t, DES_BLOCK_SIZE>(server->challenge + at, DES_BLOCK_SIZE));
        for (size_t i = 0; i < expected.size(); i++) {
            difference |= static_cast<unsigned>(expected[i] ^ answer[at + i]);
        }
    }
    if (server->callbacks->passwordTried != nullptr) {
        server->callbacks->passwordTried(server->me, difference == 0);
    }
    if (difference == 0) {
        server->knowsPassword = true;
        server->messages.U32(0);
        VNCServerExpect(server, 1, ClientInit);
        return VNC_SUCCESS;
    }
    server->messages.U32(kFailed);
    // Older versions of the protocol have no reason after the failure code, so a client would not
    // expect these bytes.
    if (server->minorVersion >= 8) {
        PutReason(server, kReason);
    }
    return VNC_WRONG_PASSWORD;
}

// Goes on once the type is settled, whether the client chose it or, in version 3, the server did.
// With a password the next piece is the answer to the challenge, otherwise it is ClientInit.
VNCResult StartSecurity(VNCServer* server, RfbSecurity type) {
    if (type == RFB_SECURITY_VNC_AUTH) {
        // Without random bytes there is no challenge, and the session ends instead of going on
        // with the old contents.
        if (CryptoRandom_GetBytes(server->challenge) != CryptoError::Success) {
            return VNC_BAD_SECURITY;
        }
        server->messages.Bytes(server->challenge);
        server->isAskedForPassword = true;
        VNCServerExpect(server, RFB_CHALLENGE_LENGTH, ChallengeAnswer);
        return VNC_SUCCESS;
    }
    // Version 8 sends a result even when there was nothing to check; the earlier ones go straight
    // to ClientInit.
    if (server->minorVersion >= 8) {
        server->messages.U32(0);
    }
    VNCServerExpect(server, 1, ClientInit);
    return VNC_SUCCESS;
}

// Just one type is offered, decided by whether there is a key, so a client can't choose to go
// without the password.
RfbSecurity OfferedSecurity(const VNCServer* server) {
    return server->config.key ? RFB_SECURITY_VNC_AUTH : RFB_SECURITY_NONE;
}

VNCResult SecurityChoice(VNCServer* server, std::span<const uint8_t> data) {
    const RfbSecurity offered = OfferedSecurity(server);
    return data[0] == offered ? StartSecurity(server, offered) : VNC_BAD_SECURITY;
}

// Expects exactly the 12 bytes of a version line, which VNCServerExpect has arranged, so the fixed
// positions are within the text.
VNCResult ClientVersion(VNCServer* server, std::span<const uint8_t> data) {
    const std::string_view text(reinterpret_cast<const char*>(data.data()), data.size());
    const auto isNumber = [](std::string_view digits) {
        return std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; });
    };
    if (!text.starts_with("RFB ") || !isNumber(text.substr(4, 3)) || text[7] != '.' ||
        !isNumber(text.substr(8, 3)) || text[11] != '\n') {
        return VNC_BAD_VERSION;
    }
    // Versions that were never published count as the next older one.
    const std::string_view version = text.substr(4, 7);
    // With a fixed number of digits, comparing as text is comparing as numbers: "003.005" gives 3
    // and "003.889" gives 8.
    server->minorVersion = version < "003.007" ? 3 : version == "003.007" ? 7 : 8;
    if (!server->config.refusal.empty()) {
        // Both forms say that there is no security type, and a reason follows: version 3 expects a
        // type of four bytes, later ones a count of one byte.
        if (server->minorVersion == 3) {
            server->messages.U32(RFB_SECURITY_INVALID);
        } else {
            server->messages.U8(0);  // types to choose from
        }
        PutReason(server, server->config.refusal);
        return VNC_REFUSED;
    }
    const RfbSecurity offered = OfferedSecurity(server);
    if (server->minorVersion == 3) {  // the server decides
        server->messages.U32(offered);
        return StartSecurity(server, offered);
    }
    server->messages.U8(1);  // how many types there are to choose from
    server->messages.U8(offered);
    VNCServerExpect(server, 1, SecurityChoice);
    return VNC_SUCCESS;
}

constexpr VNCEncoding kEncodings[] = {
    {RFB_RAW, "Raw"},
    {RFB_COPY_RECT, "CopyRect"},
    {RFB_TIGHT, "Tight"},
    {RFB_ZRLE, "ZRLE"},
    {RFB_DESKTOP_SIZE, "DesktopSize"},
    {RFB_LAST_RECT, "LastRect"},
    {RFB_CURSOR, "Cursor"},
    {RFB_CURSOR_WITH_ALPHA, "CursorWithAlpha"},
    {RFB_POINTER_MOVEMENT, "PointerMovement"},
    {RFB_EXTENDED_KEYS, "ExtendedKeys"},
    {RFB_LED_STATE, "LEDState"},
    {RFB_EXTENDED_DESKTOP_SIZE, "ExtendedDesktopSize"},
    {RFB_FENCE, "Fence"},
    {RFB_CONTINUOUS_UPDATES, "ContinuousUpdates"},
};

}  // namespace

// Keyboard and pointer read `config`, not the parameter, which has been moved from by then. This
// relies on `config` being declared before them.
VNCServer::VNCServer(VNCServerConfig serverConfig, const VNCServerCallbacks* serverCallbacks,
                     void* owner)
    : config(std::move(serverConfig)),
      callbacks(serverCallbacks),
      me(owner),
      keyboard(serverCallbacks, owner, config.keymap ? config.keymap : VNCKeymap_NewDefault()),
      pointer(serverCallbacks, owner,
              config.guestPointer ? config.guestPointer : std::make_shared<VNCGuestPointer>()) {}

void VNCServerDeleter::operator()(VNCServer* server) const { VNCEncode_ServerFree(server); }

// Resizing may move the buffer, so this must not be called while a receive into it is under way.
// It has to come before the VNCServerGoOn that asks for the piece.
void VNCServerExpect(VNCServer* server, size_t length, VNCServer::Handler handler) {
    server->input.resize(length);
    server->handler = handler;
}

void VNCServerGoOn(VNCServer* server) {
    if (!server->isUpdating) {
        // Clipboard text is put into a message only when it can go out, so a newer text replaces
        // one that still waits and a slow client gets just the latest.
        if (server->output.inFlight() < kMaxUnread && server->cutText && server->isInSession) {
            server->messages.U8(RFB_SERVER_CUT_TEXT);
            server->messages.Zeros(3);
            server->messages.U32(static_cast<uint32_t>(server->cutText->size()));
            server->messages.Text(*server->cutText);
            server->cutText.reset();
        }
        // During an update this is skipped, and the messages stay in `messages` until a call after
        // its end.
        server->output.Bytes(server->messages.building);
        server->messages.building.clear();
        server->output.Flush(server->callbacks->send, server->me);
    }
    // Messages held back by an update count as well, or a client could pile up answers while one
    // is being sent.
    const size_t unread = server->output.inFlight() + server->messages.building.size();
    if (!server->isReceiving && unread < kMaxUnread && server->result == VNC_SUCCESS) {
        // Set before the call, so that it is already right if `recv` reports back from within.
        server->isReceiving = true;
        server->callbacks->recv(server->me, server->input.data(), server->input.size());
    }
}

// Keeps the pointer to the callbacks, not a copy, so they must outlive the server. A maxFps of 0
// becomes 1.
VNCServerPtr VNCEncode_ServerCreate(VNCServerConfig config, const VNCServerCallbacks* callbacks,
                                    void* me) {
    config.maxFps = std::max(config.maxFps, 1U);
    return VNCServerPtr(new VNCServer(std::move(config), callbacks, me));
}

VNCResult VNCEncode_ServerStart(VNCServer* server) {
    server->messages.Text(kVersion);
    VNCServerExpect(server, RFB_VERSION_LENGTH, ClientVersion);
    VNCServerGoOn(server);
    return VNC_SUCCESS;
}

// A right password counts as InSession even before ClientInit has arrived. Without a password the
// stage stays Silent until the session starts.
VNCStage VNCEncode_ServerGetStage(const VNCServer* server) {
    return server->isInSession || server->knowsPassword ? VNCStage::InSession
           : server->isAskedForPassword                 ? VNCStage::Password
                                                        : VNCStage::Silent;
}

// Only marks the session as closed. The server has to be freed separately.
void VNCEncode_ServerShutdown(VNCServer* server) { server->result = VNC_CLOSED; }

void VNCEncode_ServerFree(VNCServer* server) { delete server; }

// Takes a piece only as a whole: `length` must be what was asked for. The call in which a handler
// fails returns its error, later ones VNC_CLOSED.
VNCResult VNCEncode_ServerRecvDone(VNCServer* server, size_t length) {
    if (server->result != VNC_SUCCESS) {
        return VNC_CLOSED;
    }
    VERIFY(server->isReceiving && length == server->input.size());
    server->isReceiving = false;
    // The handler usually calls VNCServerExpect, which resizes `input`. The swap keeps the data it
    // is reading out of the way.
    std::swap(server->input, server->handled);
    const VNCResult result = server->handler(server, server->handled);
    if (result != VNC_SUCCESS) {
        // Set before VNCServerGoOn, which then still sends but no longer receives.
        server->result = result;
    }
    VNCServerGoOn(server);  // also with a last word to a client that is refused
    VNCServerWake(server);
    return result;
}

void VNCEncode_ServerMKSDataSent(VNCServer* server, const void* buffer) {
    if (server->output.Sent(buffer) && server->result == VNC_SUCCESS) {
        // With less on its way, receiving that was held back by kMaxUnread can go on.
        VNCServerGoOn(server);
        VNCServerWake(server);
    }
}

void VNCEncode_ServerPrepareTopology(VNCServer* server) { server->picture.ForgetPixels(); }

VNCResult VNCEncode_ServerSetTopology(VNCServer* server, std::span<const VNCScreen> screens) {
    if (server->result != VNC_SUCCESS) {
        return VNC_CLOSED;
    }
    // Screens that don't fit end the session, not just this call.
    if (!server->picture.SetScreens(screens)) {
        server->result = VNC_TOO_LARGE;
        return VNC_TOO_LARGE;
    }
    // Only a client that knows LastRect accepts fewer rectangles than were announced. For others
    // the update has to be completed.
    if (server->isUpdating && server->client.lastRect && !server->pieces.empty()) {
        server->pieces.clear();  // they would show what is no longer there
        server->endsEarly = true;
    }
    // The hashes belong to the old size. The next search starts empty and takes the new one.
    server->scroll.Reset();
    server->news.size.emplace();
    VNCServerWake(server);
    return VNC_SUCCESS;
}

void VNCEncode_ServerFramebufferChanged(VNCServer* server) {
    // Just a flag, so several changes before the owner is asked count as one.
    server->hasChanges = true;
    VNCServerWake(server);
}

void VNCEncode_ServerSetCursor(VNCServer* server, const VNCCursor& cursor) {
    // The picture has to let go of the old cursor before that is overwritten.
    server->picture.SetCursor(nullptr);
    server->cursor = cursor;
    VNCCursor& mine = *server->cursor;
    const bool isUsable =
        mine.width > 0 && mine.width <= VNC_MAX_CURSOR_SIZE && mine.height > 0 &&
        mine.height <= VNC_MAX_CURSOR_SIZE &&
        mine.argb.size() == static_cast<size_t>(mine.width) * static_cast<size_t>(mine.height);
    // A cursor of a wrong size, or whose pixels don't match its size, becomes an empty one instead
    // of an error.
    if (!isUsable) {
        mine = {};
    }
    // Keeps the hot spot inside: 40 in a cursor 32 wide becomes 31. The inner max keeps the range
    // valid for an empty cursor, where it is 0 to 0.
    mine.hotX = std::clamp(mine.hotX, 0, std::max(mine.width - 1, 0));
    mine.hotY = std::clamp(mine.hotY, 0, std::max(mine.height - 1, 0));
    VNCServerShowCursor(server);
    VNCServerWake(server);
}

void VNCEncode_ServerSetCursorPosition(VNCServer* server, int32_t x, int32_t y) {
    server->picture.MoveCursor({x, y});
    VNCServerWake(server);
}

// The protocol's plain clipboard message carries Latin-1, so each code point becomes one byte: é
// stays, € becomes a question mark. Text that can't be decoded counts as empty. Before the session
// starts the text is only kept.
VNCResult VNCEncode_ServerSetCutText(VNCServer* server, std::string_view text) {
    constexpr char32_t kLastLatin = 0xFF;
    std::string latin;
    for (const char32_t c : CodeSet_Utf8ToCodePoints(text).value_or(U"")) {
        latin += c <= kLastLatin ? static_cast<char>(c) : '?';
    }
    server->cutText = std::move(latin);
    if (server->isInSession && server->result == VNC_SUCCESS) {
        VNCServerGoOn(server);
    }
    return server->result;
}

void VNCEncode_ServerSetLEDState(VNCServer* server, uint8_t leds) {
    constexpr uint8_t kCapsLock = 0x4;
    server->keyboard.SetCapsLock((leds & kCapsLock) != 0);
    // Compared before the new value is stored. It stays set until told, even if the lights change
    // back in the meantime.
    server->news.leds |= leds != server->leds;
    server->leds = leds;
    VNCServerWake(server);
}

void VNCEncode_ServerSetPointerMode(VNCServer* server, VNCPointerMode mode) {
    server->pointer.SetMode(mode);
    VNCServerWake(server);
}

// Refers to a constant table, so the span stays valid for the whole run.
std::span<const VNCEncoding> VNCEncode_GetEncodings() { return kEncodings; }

// Takes a plain number, so values outside the enum get a text too. The texts are literals and must
// not be freed.
const char* VNCEncode_ErrorText(uint32_t result) {
    switch (result) {
        case VNC_SUCCESS:
            return "Success";
        case VNC_CLOSED:
            return "The session is closed";
        case VNC_BAD_VERSION:
            return "The client speaks another protocol";
        case VNC_BAD_SECURITY:
            return "The client chose a security type that was not offered";
        case VNC_WRONG_PASSWORD:
            return "Authentication failed";
        case VNC_BAD_MESSAGE:
            return "The client sent an invalid message";
        case VNC_TOO_LARGE:
            return "The screens are too large for the protocol";
        case VNC_NO_MEMORY:
            return "Out of memory";
        case VNC_REFUSED:
            return "The client is not let in";
        default:
            return "Unknown error";
    }
}
