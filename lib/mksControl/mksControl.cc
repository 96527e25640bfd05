#include "lib/mksControl/mksControl.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <optional>
#include <type_traits>
#include <vector>

#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/mksControl/mksControlBuf.h"

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kHeaderSize = 8;
constexpr size_t kOpeningSize = 8 + MKS_CONTROL_SECRET_SIZE;
constexpr uint32_t kMaxMessageSize = 1 << 20;
constexpr uint32_t kMaxWindows = 4096;
constexpr size_t kMaxConsoles = 40;
constexpr size_t kMaxDisplays = 32;
constexpr uint32_t kMaxDisplaySize = 8192;
constexpr int kMaxDisplayRequests = 16;

// What peers of each kind say first.
struct Kind {
    uint32_t magic;
    uint32_t version;
    uint32_t lastType;  // of the messages that it may send
    size_t tokenSize;   // of zeros in the answer
};
constexpr Kind kKinds[] = {
    {0xFBE23EF6, 16, UINT32_MAX, 0},
    {0xE9F833D5, 1, 14, 40},
};

// Messages to the peer.
enum SentType : uint32_t {
    SENT_PING_ANSWER = 2,       // u32 the ping's number
    SENT_CONSOLE_ADDED = 4,     // u64 id, u8[41] zero
    SENT_CONSOLE_REMOVED = 5,   // u64 id
    SENT_READY = 6,             // all of the initial state is sent
    SENT_SYNC_ANSWER = 18,      // u64 the sequence number
    SENT_GRAB_STATE = 25,       // u8 input is grabbed, u8 the last ungrab was hard
    SENT_SCREEN = 30,           // u32 id, i32 x, i32 y, u32 width, u32 height, u8 it exists,
                                // u8 part of the initial state
    SENT_LIMITS = 34,           // u32 width, u32 height, u32 displays, u32 bytes, u8 zero
    SENT_GUEST_REPLY = 36,      // u32 channel, u32 value, u32 second value, data
    SENT_GUEST_EVENT = 37,      // u32 type, data
    SENT_DISPLAYS_RESULT = 39,  // u32 request id, i32 DisplaysResult
};
enum DisplaysResult : int32_t { DISPLAYS_DONE = 0, DISPLAYS_FAILED = 1, DISPLAYS_BUSY = -1 };

struct Control {
    MKSControlHandlers handlers;

    // Of one connection.
    MKSControlBuf buffer;
    std::array<uint8_t, MKS_CONTROL_SECRET_SIZE> secret;
    const Kind* kind = nullptr;      // null until the peer has proved itself
    std::vector<uint64_t> consoles;  // that it has been told of
    bool isReleased = false;
    uint64_t lastSequence = 0;
    std::vector<uint32_t> displayRequests;  // that aren't answered
};
Control control;

// ---- Sending -----------------------------------------------------------------------------------

template <typename... Fields>
void Send(SentType type, Bytes data, Fields... fields) {
    if (control.kind == nullptr) {
        return;
    }
    std::vector<uint8_t> message(kHeaderSize + (sizeof(Fields) + ... + 0));
    uint8_t* to = message.data();
    const auto put = [&to](auto value) {
        StoreLittleEndian(to, value);
        to += sizeof value;
    };
    put(uint32_t{type});
    put(static_cast<uint32_t>(message.size() + data.size()));
    (put(fields), ...);
    message.insert(message.end(), data.begin(), data.end());
    control.handlers.send(message);
}

// ---- Received messages -------------------------------------------------------------------------
//
// Each handler gets what follows the header. It answers with 0, or the number of what is wrong with
// the message, which is for the log alone.

uint32_t Get32(Bytes body, size_t offset) { return LoadLittleEndian<uint32_t>(&body[offset]); }
int32_t GetInt(Bytes body, size_t offset) { return LoadLittleEndian<int32_t>(&body[offset]); }
uint64_t Get64(Bytes body, size_t offset) { return LoadLittleEndian<uint64_t>(&body[offset]); }
miPoint GetPoint(Bytes body, size_t offset) {
    return {GetInt(body, offset), GetInt(body, offset + 4)};
}
miBox GetBox(Bytes body, size_t offset) {
    const miPoint corner = GetPoint(body, offset);
    const miPoint end = GetPoint(body, offset + 8);
    return {corner.x, corner.y, end.x, end.y};
}

// A byte that is 0 or 1.
int HandleSwitch(Bytes body, int error, void (*handler)(bool)) {
    if (body[0] > 1) {
        return error;
    }
    handler(body[0] != 0);
    return 0;
}

int HandlePing(Bytes body) {
    Send(SENT_PING_ANSWER, {}, Get32(body, 0));
    return 0;
}

int HandlePingAnswer(Bytes body) {
    control.handlers.pingAnswered(Get32(body, 0));
    return 0;
}

int HandleCloseConsole(Bytes body) {
    constexpr uint32_t kByUser = 1;
    const uint64_t id = Get64(body, 0);
    if (Get32(body, 12) != kByUser) {
        return 667;
    }
    if (std::find(control.consoles.begin(), control.consoles.end(), id) == control.consoles.end()) {
        Log("MKSResponse: Invalid VNC connectionId(%ld) for termination\n", static_cast<long>(id));
    } else {
        control.handlers.closeConsole(id, Get32(body, 8));
    }
    return 0;
}

int HandleWindow(Bytes body) {
    const MKSControlWindow window = {
        .id = Get32(body, 0),
        .flags = Get32(body, 4),
        .sourceRect = GetBox(body, 12),
        .sourceScreenId = GetInt(body, 28),
        .hostOrigin = GetPoint(body, 32),
        .pixelScale = Get32(body, 40),
        .destRect = GetBox(body, 44),
        .hostWindow = Get64(body, 60),
        .hostSurface = Get64(body, 68),
        .generation = Get32(body, 76),
        .hostWidth = GetInt(body, 80),
        .hostHeight = GetInt(body, 84),
    };
    if (window.id >= kMaxWindows) {
        return 734;
    }
    control.handlers.defineWindow(window);
    return 0;
}

int HandleGrabPref(Bytes body) {
    const uint32_t pref = Get32(body, 0);
    const uint32_t value = Get32(body, 4);
    if (pref > static_cast<uint32_t>(MKSControlPref::HostShortcuts)) {
        return 1180;
    }
    if (value > 1) {
        return 1186;
    }
    control.handlers.setGrabPref(static_cast<MKSControlPref>(pref), value != 0);
    return 0;
}

// The peer learns when all that it has sent before is done.
int HandleSync(Bytes body) {
    const uint64_t sequence = Get64(body, 0);
    if (sequence <= control.lastSequence) {
        return 626;
    }
    control.lastSequence = sequence;
    Send(SENT_SYNC_ANSWER, {}, sequence);
    return 0;
}

int HandleMouseMode(Bytes body) {
    const uint32_t mode = Get32(body, 0);
    if (mode > static_cast<uint32_t>(MKSControlMouseMode::Relative)) {
        return 1224;
    }
    control.handlers.setMouseMode(static_cast<MKSControlMouseMode>(mode));
    return 0;
}

int HandleGUIKeyDelay(Bytes body) {
    control.handlers.setGUIKeyDelay(Get32(body, 0));
    return 0;
}

int HandleGrab(Bytes body) {
    if (body[4] > 1) {
        return 1364;
    }
    control.handlers.grab(Get32(body, 0), body[4] != 0);
    return 0;
}

int HandleUngrab(Bytes body) { return HandleSwitch(body, 1406, control.handlers.ungrab); }

int HandleRelease(Bytes body) {
    if (body[0] > 1) {
        return 1444;
    }
    const bool isStart = body[0] != 0;
    if (isStart == control.isReleased) {
        return 1453;
    }
    control.isReleased = isStart;
    control.handlers.release(isStart);
    return 0;
}

int HandleIgnoredSwitch(Bytes body) {
    return HandleSwitch(body, 1530, [](bool) {});
}

int HandleButtonDownUngrab(Bytes body) {
    return HandleSwitch(body, 1608, control.handlers.allowButtonDownUngrab);
}

int HandleGuestRequest(Bytes body) {
    const Bytes text = body.subspan(8);
    const auto end = std::find(text.begin(), text.end(), 0);
    if (end == text.begin() || end == text.end()) {
        return 1911;
    }
    const std::string_view name(reinterpret_cast<const char*>(text.data()),
                                static_cast<size_t>(end - text.begin()));
    control.handlers.guestRequest(Get32(body, 0), Get32(body, 4), name,
                                  text.subspan(name.size() + 1));
    return 0;
}

// The places of up to kMaxDisplays displays, of 17 bytes each, then how many there are and whether
// only the size of the first one counts.
constexpr size_t kDisplaySize = 17;
constexpr size_t kDisplaysSize = 4 + kMaxDisplays * kDisplaySize + 5;

int HandleDisplays(Bytes body) {
    const uint32_t requestId = Get32(body, 0);
    const Bytes places = body.subspan(4);
    const uint32_t count = Get32(places, kMaxDisplays * kDisplaySize);
    const bool isResolution = places[kMaxDisplays * kDisplaySize + 4] != 0;
    if (control.displayRequests.size() >= kMaxDisplayRequests) {
        Send(SENT_DISPLAYS_RESULT, {}, requestId, int32_t{DISPLAYS_BUSY});
        return 0;
    }
    control.displayRequests.push_back(requestId);
    std::vector<MKSControlDisplay> displays;
    for (size_t i = 0; i < std::min<size_t>(count, kMaxDisplays); i++) {
        const Bytes place = places.subspan(i * kDisplaySize, kDisplaySize);
        displays.push_back({GetInt(place, 0), GetInt(place, 4), Get32(place, 8), Get32(place, 12)});
    }
    const bool fits = std::all_of(displays.begin(), displays.end(), [](const auto& display) {
        return display.width <= kMaxDisplaySize && display.height <= kMaxDisplaySize;
    });
    if (count == 0 || count > kMaxDisplays || (isResolution && count != 1) || !fits) {
        MKSControl_SendDisplayResult(requestId, false);
    } else {
        control.handlers.setDisplays(requestId, displays, isResolution);
    }
    return 0;
}

struct MessageType {
    uint32_t type;
    uint32_t bodySize;  // at least
    int (*handle)(Bytes body);
};
constexpr MessageType kMessages[] = {
    {1, 4, HandlePing},           // u32 a number, which comes back
    {2, 4, HandlePingAnswer},     // u32 the number of a ping
    {7, 16, HandleCloseConsole},  // u64 id, u32 reason, u32 1
    {15, 88, HandleWindow},
    {16, 8, HandleGrabPref},          // u32 MKSControlPref, u32 0 or 1
    {17, 8, HandleSync},              // u64 sequence number, which grows
    {19, 4, HandleMouseMode},         // u32 MKSControlMouseMode
    {20, 4, HandleGUIKeyDelay},       // u32 milliseconds
    {21, 5, HandleGrab},              // u32 window, u8 because of the pointer's movement
    {22, 1, HandleUngrab},            // u8 hard
    {23, 1, HandleRelease},           // u8 start or end
    {26, 1, HandleIgnoredSwitch},     // u8
    {27, 1, HandleIgnoredSwitch},     // u8
    {28, 1, HandleButtonDownUngrab},  // u8
    {35, 10, HandleGuestRequest},     // u32 channel, u32 value, name with a NUL, data
    {38, kDisplaysSize, HandleDisplays},
};

// ---- Framing -----------------------------------------------------------------------------------

// Like a message's handler.
int HandleOpening(Bytes opening) {
    const uint32_t magic = Get32(opening, 0);
    const uint32_t version = Get32(opening, 4);
    const Kind* const kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                          [&](const Kind& each) { return each.magic == magic; });
    if (kind == std::end(kKinds)) {
        return 364;
    }
    if (kind->version != version) {
        Warning("MKSControl version mismatch\n");
        return 376;
    }
    if (CRYPTO_memcmp(&opening[8], control.secret.data(), control.secret.size()) != 0) {
        return 388;
    }
    control.kind = kind;
    std::vector<uint8_t> answer(8 + kind->tokenSize);
    StoreLittleEndian(&answer[0], magic);
    StoreLittleEndian(&answer[4], version);
    control.handlers.send(answer);
    control.handlers.connected();
    Send(SENT_READY, {});
    return 0;
}

// The number of bytes that the first message of `bytes` takes, or 0 while it isn't complete. Below
// 0 the number of what is wrong.
int64_t HandleFirst(Bytes bytes) {
    if (control.kind == nullptr) {
        if (bytes.size() < kOpeningSize) {
            return 0;
        }
        const int error = HandleOpening(bytes.first(kOpeningSize));
        return error != 0 ? -error : int64_t{kOpeningSize};
    }
    if (bytes.size() < kHeaderSize) {
        return 0;
    }
    const uint32_t type = Get32(bytes, 0);
    const uint32_t size = Get32(bytes, 4);
    const MessageType* const message =
        std::find_if(std::begin(kMessages), std::end(kMessages),
                     [&](const MessageType& each) { return each.type == type; });
    if (type > control.kind->lastType) {
        return -227;
    }
    if (message == std::end(kMessages)) {
        return -318;
    }
    if (size > kMaxMessageSize || size < kHeaderSize + message->bodySize) {
        return -1032;
    }
    if (bytes.size() < size) {
        return 0;
    }
    const int error = message->handle(bytes.subspan(kHeaderSize, size - kHeaderSize));
    return error != 0 ? -error : int64_t{size};
}

Bytes GetUnread(const MKSControlBuf& buffer) {
    const std::string_view held = DynBuf_Get(&buffer.storage).substr(buffer.consumed);
    return {reinterpret_cast<const uint8_t*>(held.data()), held.size()};
}

}  // namespace

void MKSControl_Init(const MKSControlHandlers& handlers) {
    control = {};
    control.handlers = handlers;
}

void MKSControl_Connected(std::span<const uint8_t, MKS_CONTROL_SECRET_SIZE> secret) {
    MKSControl_Reset();
    std::copy(secret.begin(), secret.end(), control.secret.begin());
}

void MKSControl_Reset() {
    if (control.isReleased) {
        control.handlers.release(false);
    }
    const MKSControlHandlers handlers = control.handlers;
    control = {};
    control.handlers = handlers;
}

bool MKSControl_IsAuthenticated() { return control.kind != nullptr; }

bool MKSControl_Receive(std::span<const uint8_t> bytes) {
    MKSControlBuf& buffer = control.buffer;
    DynBuf_AppendOrPanic(&buffer.storage, bytes.data(), bytes.size());
    while (!buffer.failed) {
        const int64_t result = HandleFirst(GetUnread(buffer));
        if (result < 0) {
            Warning("MKSResponse Error: (%d)\n", static_cast<int>(-result));
            buffer.failed = true;
        } else if (result == 0) {
            break;
        }
        buffer.consumed += static_cast<uint32_t>(std::max<int64_t>(0, result));
    }
    const Bytes rest = GetUnread(buffer);
    std::copy(rest.begin(), rest.end(), buffer.storage.data);
    buffer.storage.size = buffer.length = static_cast<uint32_t>(rest.size());
    buffer.consumed = 0;
    return !buffer.failed;
}

// ---- Senders -----------------------------------------------------------------------------------

void MKSControl_SendVNCConnectionAdded(uint64_t consoleId) {
    if (control.kind != nullptr && control.consoles.size() < kMaxConsoles &&
        std::find(control.consoles.begin(), control.consoles.end(), consoleId) ==
            control.consoles.end()) {
        constexpr std::array<uint8_t, 41> kZeros{};
        control.consoles.push_back(consoleId);
        Send(SENT_CONSOLE_ADDED, kZeros, consoleId);
    }
}

void MKSControl_SendVNCConnectionRemoved(uint64_t consoleId) {
    std::erase(control.consoles, consoleId);
    Send(SENT_CONSOLE_REMOVED, {}, consoleId);
}

void MKSControl_SendGrabState(bool isGrabbed, bool lastUngrabWasHard) {
    Send(SENT_GRAB_STATE, {}, uint8_t{isGrabbed}, uint8_t{lastUngrabWasHard});
}

void MKSControl_SendScreen(const MKSControlScreen& screen, MKSControlScreenState state) {
    const MKSControlDisplay& display = screen.display;
    Send(SENT_SCREEN, {}, screen.id, display.x, display.y, display.width, display.height,
         uint8_t{state != MKSControlScreenState::Destroyed},
         uint8_t{state == MKSControlScreenState::Initial});
}

void MKSControl_SendTopologyLimits(const MKSControlLimits& limits) {
    Send(SENT_LIMITS, {}, limits.maxWidth, limits.maxHeight, limits.numDisplays,
         limits.maxBoundingBoxMem, uint8_t{0});
}

void MKSControl_SendGuestIntegrationReply(uint32_t channel, uint32_t value, uint32_t value2,
                                          std::span<const uint8_t> data) {
    Send(SENT_GUEST_REPLY, data, channel, value, value2);
}

void MKSControl_SendGuestIntegrationEvent(uint32_t type, std::span<const uint8_t> data) {
    Send(SENT_GUEST_EVENT, data, type);
}

void MKSControl_SendDisplayResult(uint32_t requestId, bool isDone) {
    // An answer for a peer that has left means nothing to the next one.
    const auto request =
        std::find(control.displayRequests.begin(), control.displayRequests.end(), requestId);
    if (request != control.displayRequests.end()) {
        control.displayRequests.erase(request);
        Send(SENT_DISPLAYS_RESULT, {}, requestId,
             int32_t{isDone ? DISPLAYS_DONE : DISPLAYS_FAILED});
    }
}
