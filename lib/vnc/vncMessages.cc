// What a client says during the session. Each message is read in pieces: its type, the part that is
// always there, and what that announces.
#include <algorithm>

#include "lib/misc/encoding/bigEndian.h"
#include "lib/unicode/unicode.h"
#include "lib/vnc/vncServerInt.h"

namespace {

using Data = std::span<const uint8_t>;

// Of a text from the client's clipboard; the rest is dropped.
constexpr uint32_t kMaxCutText = 65536;

uint16_t U16(Data data, size_t at) { return LoadBigEndian<uint16_t>(data.data() + at); }
uint32_t U32(Data data, size_t at) { return LoadBigEndian<uint32_t>(data.data() + at); }
// x, y, width and height
miBox BoxAt(Data data, size_t at) {
    const int32_t x = U16(data, at);
    const int32_t y = U16(data, at + 2);
    return {x, y, x + U16(data, at + 4), y + U16(data, at + 6)};
}

VNCResult NextMessage(VNCServer* server) {
    VNCServerExpect(server, VNC_MESSAGE_TYPE_LENGTH, VNCServerMessageType);
    return VNC_SUCCESS;
}

VNCResult SetPixelFormat(VNCServer* server, Data data) {
    constexpr size_t kPadding = 3;
    VNCPixelFormat format = VNCPixelFormatRead(data.data() + kPadding);
    if (!VNCPixelFormatIsValid(format)) {
        return VNC_BAD_MESSAGE;
    }
    if (!format.isTrueColour) {
        const VNCPixelFormat colours = VNC_INDEXED_COLOURS;
        const uint8_t bits = format.bitsPerPixel;
        const bool isBigEndian = format.isBigEndian;
        format = colours;
        format.bitsPerPixel = bits;
        format.isBigEndian = isBigEndian;
        VNCOutput& out = server->messages;
        out.U8(RFB_SET_COLOUR_MAP);
        out.U8(0);
        out.U16(0);  // the first index
        out.U16(256);
        for (uint32_t index = 0; index < 256; index++) {
            constexpr uint32_t kBrightest = 65535;
            out.U16((index >> colours.redShift & colours.redMax) * kBrightest / colours.redMax);
            out.U16((index >> colours.greenShift & colours.greenMax) * kBrightest /
                    colours.greenMax);
            out.U16((index >> colours.blueShift & colours.blueMax) * kBrightest / colours.blueMax);
        }
    }
    server->wanted.format = format;
    return NextMessage(server);
}

void AcceptEncoding(VNCServer* server, int32_t encoding, bool* hasChoice) {
    auto& client = server->client;
    if (std::ranges::find(server->config.disabledEncodings, encoding) !=
        server->config.disabledEncodings.end()) {
        return;
    }
    switch (encoding) {
        case RFB_RAW:
        case RFB_TIGHT:
        case RFB_ZRLE:
            if (!*hasChoice) {  // the client's favourite comes first
                server->wanted.encoding = static_cast<RfbEncoding>(encoding);
                *hasChoice = true;
            }
            break;
        case RFB_COPY_RECT:
            client.copyRect = true;
            break;
        case RFB_LAST_RECT:
            client.lastRect = true;
            break;
        case RFB_CURSOR:
            client.cursor = true;
            break;
        case RFB_CURSOR_WITH_ALPHA:
            client.alphaCursor = true;
            break;
        case RFB_DESKTOP_SIZE:
            client.desktopSize = true;
            break;
        case RFB_EXTENDED_DESKTOP_SIZE:
            client.extendedDesktopSize = true;
            break;
        case RFB_LED_STATE:
            client.ledState = true;
            break;
        case RFB_POINTER_MOVEMENT:
            client.pointerMovement = true;
            break;
        case RFB_EXTENDED_KEYS:
            client.extendedKeys = true;
            break;
        case RFB_FENCE:
            client.fence = true;
            break;
        case RFB_CONTINUOUS_UPDATES:
            client.continuousUpdates = true;
            break;
        default:
            break;
    }
    if (encoding >= RFB_JPEG_QUALITY_0 && encoding <= RFB_JPEG_QUALITY_9 &&
        !server->config.isLossless) {
        constexpr unsigned kBestLevel = RFB_JPEG_QUALITY_9 - RFB_JPEG_QUALITY_0;
        const unsigned low = std::clamp(server->config.minJpegQuality, 1U, 100U);
        const unsigned high = std::clamp(server->config.maxJpegQuality, low, 100U);
        const auto level = static_cast<unsigned>(encoding - RFB_JPEG_QUALITY_0);
        server->wanted.jpegQuality = static_cast<int>(low + (high - low) * level / kBestLevel);
    } else if (encoding >= RFB_COMPRESSION_0 && encoding <= RFB_COMPRESSION_9) {
        server->wanted.zlibLevel = std::max(encoding - RFB_COMPRESSION_0, 1);
    }
}

VNCResult Encodings(VNCServer* server, Data data) {
    const auto before = server->client;
    server->client = {};
    server->wanted = {.format = server->wanted.format};
    bool hasChoice = false;
    for (size_t at = 0; at < data.size(); at += sizeof(int32_t)) {
        AcceptEncoding(server, static_cast<int32_t>(U32(data, at)), &hasChoice);
    }
    // What needs a word from the server, which the client waits for.
    const auto& client = server->client;
    server->news.extendedKeys |= client.extendedKeys && !before.extendedKeys;
    server->news.leds |= client.ledState && !before.ledState;
    if (client.extendedDesktopSize && !before.extendedDesktopSize && !server->news.size) {
        server->news.size.emplace();
    }
    if (client.fence && !before.fence) {
        server->messages.U8(RFB_SERVER_FENCE);
        server->messages.Zeros(3);
        server->messages.U32(RFB_FENCE_REQUEST | RFB_FENCE_SYNC_NEXT);
        server->messages.U8(0);
    }
    if (client.continuousUpdates && !before.continuousUpdates) {
        server->messages.U8(RFB_END_OF_CONTINUOUS_UPDATES);
    }
    VNCServerShowCursor(server);
    return NextMessage(server);
}

VNCResult SetEncodings(VNCServer* server, Data data) {
    const size_t count = U16(data, 1);
    if (count == 0) {
        return Encodings(server, {});
    }
    VNCServerExpect(server, count * sizeof(int32_t), Encodings);
    return VNC_SUCCESS;
}

VNCResult UpdateRequest(VNCServer* server, Data data) {
    const bool isIncremental = data[0] != 0;
    const miBox area = BoxAt(data, 1);
    if (!isIncremental) {
        server->picture.MarkDirty(area);
    }
    if (!server->requested) {
        server->requested.emplace();
    }
    Rect_Union(&*server->requested, area);
    return NextMessage(server);
}

VNCResult KeyEvent(VNCServer* server, Data data) {
    server->keyboard.Keysym(U32(data, 3), data[0] != 0);
    return NextMessage(server);
}

VNCResult PointerEvent(VNCServer* server, Data data) {
    const miBox size = server->picture.ClientBox();
    server->pointer.Event(data[0], {U16(data, 1), U16(data, 3)}, size.x2, size.y2);
    return NextMessage(server);
}

// The rest of a text that is too long.
VNCResult SkipCutText(VNCServer* server, Data) {
    if (server->message.cutTextLeft == 0) {
        return NextMessage(server);
    }
    const uint32_t length = std::min(server->message.cutTextLeft, kMaxCutText);
    server->message.cutTextLeft -= length;
    VNCServerExpect(server, length, SkipCutText);
    return VNC_SUCCESS;
}

VNCResult CutText(VNCServer* server, Data data) {
    if (server->callbacks->cutText != nullptr) {
        std::string text = Unicode_AllocWithLength(data.data(), static_cast<ptrdiff_t>(data.size()),
                                                   UnicodeEncoding::Latin1);
        std::erase(text, '\0');
        server->callbacks->cutText(server->me, text);
    }
    return SkipCutText(server, {});
}

VNCResult ClientCutText(VNCServer* server, Data data) {
    const uint32_t length = U32(data, 3);
    const uint32_t wanted = std::min(length, kMaxCutText);
    server->message.cutTextLeft = length - wanted;
    if (wanted == 0) {
        return CutText(server, {});
    }
    VNCServerExpect(server, wanted, CutText);
    return VNC_SUCCESS;
}

VNCResult EnableContinuousUpdates(VNCServer* server, Data data) {
    if (data[0] != 0) {
        server->continuousArea = BoxAt(data, 1);
    } else {
        server->continuousArea.reset();
        server->messages.U8(RFB_END_OF_CONTINUOUS_UPDATES);
    }
    return NextMessage(server);
}

VNCResult FencePayload(VNCServer* server, Data payload) {
    const uint32_t flags = server->message.fenceFlags;
    if ((flags & RFB_FENCE_REQUEST) == 0) {
        if (payload.size() == sizeof(uint32_t)) {
            VNCServerConfirmUpdate(server, U32(payload, 0));
        }
        return NextMessage(server);
    }
    // Messages are done one after the other, which is all that the flags ask for.
    VNCOutput& out = server->messages;
    out.U8(RFB_SERVER_FENCE);
    out.Zeros(3);
    out.U32(flags & (RFB_FENCE_BLOCK_BEFORE | RFB_FENCE_BLOCK_AFTER | RFB_FENCE_SYNC_NEXT));
    out.U8(static_cast<uint8_t>(payload.size()));
    out.Bytes(payload);
    return NextMessage(server);
}

VNCResult ClientFence(VNCServer* server, Data data) {
    constexpr size_t kFlagsAt = 3;
    const size_t length = data[kFlagsAt + sizeof(uint32_t)];
    if (length > RFB_MAX_FENCE_PAYLOAD) {
        return VNC_BAD_MESSAGE;
    }
    server->message.fenceFlags = U32(data, kFlagsAt);
    if (length == 0) {
        return FencePayload(server, {});
    }
    VNCServerExpect(server, length, FencePayload);
    return VNC_SUCCESS;
}

VNCResult DesktopScreens(VNCServer* server, Data data) {
    const miBox desktop = {0, 0, server->message.desktopSize.x, server->message.desktopSize.y};
    std::vector<miBox> screens;
    bool isValid = !Rect_IsEmpty(desktop) && !data.empty() &&
                   data.size() <= VNC_MAX_SCREENS * RFB_SCREEN_LENGTH;
    for (size_t at = 0; isValid && at < data.size(); at += RFB_SCREEN_LENGTH) {
        screens.push_back(BoxAt(data, at + sizeof(uint32_t)));
        isValid = !Rect_IsEmpty(screens.back()) && Rect_ContainsRect(desktop, screens.back());
    }
    VNCSizeAnswer answer = {RFB_SIZE_BY_CLIENT, RFB_SIZE_FORWARDED};
    if (server->callbacks->layout == nullptr) {
        answer.status = RFB_SIZE_PROHIBITED;
    } else if (!isValid) {
        answer.status = RFB_SIZE_INVALID;
    } else {
        server->callbacks->layout(server->me, screens);
    }
    server->news.size = answer;
    return NextMessage(server);
}

VNCResult SetDesktopSize(VNCServer* server, Data data) {
    server->message.desktopSize = {U16(data, 1), U16(data, 3)};
    const size_t count = data[5];
    if (count == 0) {
        return DesktopScreens(server, {});
    }
    VNCServerExpect(server, count * RFB_SCREEN_LENGTH, DesktopScreens);
    return VNC_SUCCESS;
}

VNCResult ExtendedKeyEvent(VNCServer* server, Data data) {
    const bool isPressed = U16(data, 0) != 0;
    const uint32_t scancode = U32(data, 6);
    if (scancode != 0) {
        server->keyboard.Scancode(scancode, isPressed);
    } else {
        server->keyboard.Keysym(U32(data, 2), isPressed);
    }
    return NextMessage(server);
}

VNCResult ExtendedMessage(VNCServer* server, Data data) {
    constexpr size_t kKeyEventLength = 10;
    if (data[0] != RFB_EXTENDED_KEY_EVENT) {
        return VNC_BAD_MESSAGE;
    }
    VNCServerExpect(server, kKeyEventLength, ExtendedKeyEvent);
    return VNC_SUCCESS;
}

constexpr struct {
    uint8_t type;
    size_t length;  // of what always follows the type
    VNCServer::Handler handler;
} kMessages[] = {
    {RFB_SET_PIXEL_FORMAT, 19, SetPixelFormat},
    {RFB_SET_ENCODINGS, 3, SetEncodings},
    {RFB_UPDATE_REQUEST, 9, UpdateRequest},
    {RFB_KEY_EVENT, 7, KeyEvent},
    {RFB_POINTER_EVENT, 5, PointerEvent},
    {RFB_CLIENT_CUT_TEXT, 7, ClientCutText},
    {RFB_ENABLE_CONTINUOUS_UPDATES, 9, EnableContinuousUpdates},
    {RFB_CLIENT_FENCE, 8, ClientFence},
    {RFB_SET_DESKTOP_SIZE, 7, SetDesktopSize},
    {RFB_CLIENT_EXTENDED, 1, ExtendedMessage},
};

}  // namespace

VNCResult VNCServerMessageType(VNCServer* server, std::span<const uint8_t> data) {
    for (const auto& message : kMessages) {
        if (message.type == data[0]) {
            VNCServerExpect(server, message.length, message.handler);
            return VNC_SUCCESS;
        }
    }
    return VNC_BAD_MESSAGE;
}
