// When the client gets what of the picture.
//
// An update begins when the client has asked for one, or wants them without asking, when there is
// something to tell, and when its time has come. It is then encoded piece by piece, a few
// milliseconds at a time, and only as fast as the client takes it.
#include <algorithm>

#include "lib/vnc/vncServerInt.h"

namespace {

constexpr int64_t kStepUs = 2000;
constexpr int64_t kSecondUs = 1000000;
constexpr size_t kMaxInFlight = 256 * 1024;  // then the client has enough to read
constexpr size_t kFlushSize = 64 * 1024;
constexpr size_t kMaxPieces = 60000;  // of one update, whose count has 16 bits

bool CanEncode(const VNCServer* server) {
    return server->output.inFlight() < kMaxInFlight && server->callbacks->canSend(server->me);
}

// Without its requests, the client's confirmations set the pace: as many updates may be under way
// as fit into the best round trip that there was.
bool IsConfirmed(const VNCServer* server) {
    if (!server->continuousArea || !server->client.fence) {
        return true;
    }
    constexpr size_t kMaxUnconfirmed = 16;
    const int64_t trip = std::min(server->minRoundTripUs, kSecondUs);
    const auto updates = static_cast<size_t>(trip * server->config.maxFps / kSecondUs);
    return server->unconfirmed.size() < std::min(updates + 2, kMaxUnconfirmed);
}

// What of its frame buffer the client waits for.
miBox WantedArea(const VNCServer* server) {
    miBox area = server->requested.value_or(miBox{});
    if (server->continuousArea) {
        Rect_Union(&area, *server->continuousArea);
    }
    return area;
}

bool HasNewPointerMode(const VNCServer* server) {
    return server->client.pointerMovement && server->toldPointerMode != server->pointer.mode();
}

bool HasNews(const VNCServer* server) {
    const auto& news = server->news;
    const auto& client = server->client;
    return (news.cursor && client.drawsCursor()) || (news.leds && client.ledState) ||
           news.extendedKeys || (news.size && client.canResize()) || HasNewPointerMode(server);
}

// The client would take an update.
bool AwaitsUpdate(const VNCServer* server) {
    return server->isInSession && server->picture.HasPixels() &&
           (server->requested || server->continuousArea);
}

// A client that looks at a part of the picture gets no other.
bool WantsAll(const VNCServer* server) {
    return Rect_ContainsRect(WantedArea(server), server->picture.ClientBox());
}

bool WantsUpdate(const VNCServer* server) {
    return AwaitsUpdate(server) &&
           (HasNews(server) || server->hasChanges || server->picture.IsDirty(WantedArea(server)) ||
            (server->rough.IsDue() && WantsAll(server)));
}

void PutCursor(VNCServer* server) {
    VNCOutput& out = server->output;
    const VNCCursor& cursor = *server->cursor;
    const miBox box = {cursor.hotX, cursor.hotY, cursor.hotX + cursor.width,
                       cursor.hotY + cursor.height};
    if (server->client.alphaCursor) {
        VNCPutRectHeader(&out, box, RFB_CURSOR_WITH_ALPHA);
        out.U32(RFB_RAW);
        for (const uint32_t pixel : cursor.argb) {
            out.U32(pixel << 8 | pixel >> 24);
        }
        return;
    }
    VNCPutRectHeader(&out, box, RFB_CURSOR);
    std::vector<uint32_t> pixels = cursor.argb;
    const VNCPixelConverter converter(server->encoder.settings().format, VNCPixelForm::Full);
    for (uint32_t& pixel : pixels) {
        pixel &= 0xFFFFFF;
    }
    converter.Convert(pixels);
    VNCPutPixels(&out.building, pixels, converter.bytes());
    constexpr uint32_t kHalfCovered = 0x80;
    for (int32_t y = 0; y < cursor.height; y++) {
        for (int32_t x = 0; x < cursor.width; x += 8) {
            unsigned mask = 0;
            for (int32_t i = x; i < std::min(x + 8, cursor.width); i++) {
                const uint32_t pixel = cursor.argb[static_cast<size_t>(y * cursor.width + i)];
                mask |= unsigned{pixel >> 24 >= kHalfCovered} << (7 - i % 8);
            }
            out.U8(static_cast<uint8_t>(mask));
        }
    }
}

void PutSize(VNCServer* server, VNCSizeAnswer answer) {
    VNCOutput& out = server->output;
    const VNCPicture& picture = server->picture;
    const miBox size = picture.ClientBox();
    if (!server->client.extendedDesktopSize) {
        VNCPutRectHeader(&out, size, RFB_DESKTOP_SIZE);
        return;
    }
    VNCPutRectHeader(
        &out, {answer.reason, answer.status, answer.reason + size.x2, answer.status + size.y2},
        RFB_EXTENDED_DESKTOP_SIZE);
    std::vector<miBox> screens;
    for (const VNCScreen& screen : picture.screens()) {
        screens.push_back(picture.ScreenBox(screen));
    }
    if (screens.empty()) {
        screens.push_back(size);
    }
    out.U8(static_cast<uint8_t>(screens.size()));
    out.Zeros(3);
    for (uint32_t id = 0; id < screens.size(); id++) {
        const miBox& box = screens[id];
        out.U32(id);
        out.U16(static_cast<uint32_t>(box.x1));
        out.U16(static_cast<uint32_t>(box.y1));
        out.U16(static_cast<uint32_t>(Rect_Width(box)));
        out.U16(static_cast<uint32_t>(Rect_Height(box)));
        out.U32(0);  // flags
    }
}

// Cuts the boxes into pieces that take little time each.
void PlanPieces(VNCServer* server, const std::vector<miBox>& boxes) {
    const miPoint size = server->encoder.PieceSize();
    for (const miBox& box : boxes) {
        for (int32_t y = box.y1; y < box.y2; y += size.y) {
            for (int32_t x = box.x1; x < box.x2; x += size.x) {
                const miBox piece = {x, y, std::min(x + size.x, box.x2),
                                     std::min(y + size.y, box.y2)};
                if (server->pieces.size() < kMaxPieces) {
                    server->pieces.push_back({piece, VNCDetail::Rough});
                } else {
                    server->picture.MarkDirty(piece);
                }
            }
        }
    }
}

// Adds some of what the client has only roughly: no more than it takes in a tenth of a second,
// since what changes next has to wait for it.
void PlanExactPieces(VNCServer* server, int64_t now) {
    constexpr int64_t kMostUs = 100'000;
    constexpr size_t kMost = 8;
    const bool isFast = now - server->updateStartUs < kMostUs;
    size_t& count = server->exactPieces;
    count = isFast ? std::min(count * 2, kMost) : std::max<size_t>(count / 2, 1);
    for (const miBox& box :
         server->rough.TakeDue(server->encoder.PieceSize(), server->pieces.empty() ? count : 1)) {
        miBox piece;
        if (Rect_Intersect(&piece, box, server->picture.ClientBox())) {
            server->pieces.push_back({piece, VNCDetail::Exact});
        }
    }
}

// Takes what the client hasn't seen: some of it as copies, the rest as pieces to encode.
std::vector<VNCCopy> PlanPicture(VNCServer* server, int64_t now) {
    VNCPicture& picture = server->picture;
    const miBox area = WantedArea(server);
    std::vector<VNCCopy> copies;
    // A cursor in the picture would be copied with it.
    const bool mayCopy = server->client.copyRect && server->client.drawsCursor();
    const bool isAll = WantsAll(server);
    if (mayCopy && isAll) {
        copies = server->scroll.Find(&picture);
        for (const VNCCopy& copy : copies) {
            server->rough.Copied(copy.to, copy.from);
        }
    }
    const std::vector<miBox> boxes = picture.TakeDirty(area);
    PlanPieces(server, boxes);
    if (isAll && server->rough.IsDue()) {
        PlanExactPieces(server, now);
    }
    if (!mayCopy) {
        server->scroll.Reset();
    } else if (!isAll) {
        server->scroll.Forget(boxes);
    } else {  // when there was more than one update can hold
        const miBox rest = picture.DirtyBounds();
        server->scroll.Forget({&rest, 1});
    }
    return copies;
}

// False when there was nothing to tell after all.
bool BeginUpdate(VNCServer* server, int64_t now) {
    auto& news = server->news;
    const auto& client = server->client;
    VNCPicture& picture = server->picture;
    if (server->hasChanges) {
        server->hasChanges = false;
        picture.TakeChanges(*server->callbacks, server->me);
    }
    const bool isNewFormat = server->wanted.format != server->encoder.settings().format;
    server->encoder.Configure(server->wanted);

    const bool tellsCursor = news.cursor && client.drawsCursor();
    const bool tellsLeds = news.leds && client.ledState;
    const bool tellsKeys = news.extendedKeys;
    const bool tellsPointer = HasNewPointerMode(server);
    const bool tellsSize = news.size && client.canResize();
    const bool isNewSize = tellsSize && (picture.ClientBox().x2 != picture.desktopWidth() ||
                                         picture.ClientBox().y2 != picture.desktopHeight());
    if (isNewSize) {
        picture.SetClientSize(picture.desktopWidth(), picture.desktopHeight());
        server->rough.Reset(picture.desktopWidth(), picture.desktopHeight());
    }
    if (isNewSize || isNewFormat) {
        server->scroll.Reset();
    }
    std::vector<VNCCopy> copies;
    if (!isNewSize) {  // else the client sees the new size first, and asks again
        copies = PlanPicture(server, now);
    }
    // A client with the old message for sizes needs none when the size is the same.
    const bool putsSize = isNewSize || (tellsSize && client.extendedDesktopSize);
    const size_t count = copies.size() + server->pieces.size() + size_t{tellsCursor} + tellsLeds +
                         tellsKeys + tellsPointer + putsSize;
    if (tellsSize && !putsSize) {
        news.size.reset();
    }
    if (count == 0) {
        return false;
    }

    server->isUpdating = true;
    server->requested.reset();
    server->updateStartUs = now;
    server->updateStartBytes = server->output.total();
    // A late update is followed by the next one the sooner.
    const int64_t intervalUs = kSecondUs / server->config.maxFps;
    server->nextUpdateUs = std::max(server->nextUpdateUs, now - intervalUs) + intervalUs;

    VNCOutput& out = server->output;
    out.U8(RFB_UPDATE);
    out.U8(0);
    out.U16(static_cast<uint32_t>(count));
    if (tellsCursor) {
        news.cursor = false;
        PutCursor(server);
    }
    if (tellsLeds) {
        news.leds = false;
        VNCPutRectHeader(&out, {}, RFB_LED_STATE);
        out.U8(server->leds);
    }
    if (tellsKeys) {
        news.extendedKeys = false;
        VNCPutRectHeader(&out, {}, RFB_EXTENDED_KEYS);
    }
    if (tellsPointer) {
        server->toldPointerMode = server->pointer.mode();
        const bool isAbsolute = server->toldPointerMode == VNCPointerMode::Absolute;
        VNCPutRectHeader(&out, Rect_Offset(picture.ClientBox(), {isAbsolute, 0}),
                         RFB_POINTER_MOVEMENT);
        server->pointer.ExpectMovement();
    }
    if (putsSize) {
        PutSize(server, *news.size);
        news.size.reset();
    }
    for (const VNCCopy& copy : copies) {
        VNCPutRectHeader(&out, copy.to, RFB_COPY_RECT);
        out.U16(static_cast<uint32_t>(copy.from.x));
        out.U16(static_cast<uint32_t>(copy.from.y));
    }
    return true;
}

void EndUpdate(VNCServer* server, int64_t now) {
    VNCOutput& out = server->output;
    if (server->endsEarly) {
        VNCPutRectHeader(&out, {}, RFB_LAST_RECT);
        server->endsEarly = false;
    }
    server->isUpdating = false;
    if (server->hasChanges && server->client.copyRect) {
        server->hasChanges = false;
        server->scroll.Forget(server->picture.TakeChanges(*server->callbacks, server->me));
    }
    if (server->continuousArea && server->client.fence) {
        const uint32_t number =
            server->confirmed + static_cast<uint32_t>(server->unconfirmed.size());
        server->unconfirmed.push_back(now);
        out.U8(RFB_SERVER_FENCE);
        out.Zeros(3);
        out.U32(RFB_FENCE_REQUEST | RFB_FENCE_BLOCK_BEFORE);
        out.U8(sizeof number);
        out.U32(number);
    }
    if (server->config.maxBytesPerSecond > 0) {
        const uint64_t bytes = out.total() + out.building.size() - server->updateStartBytes;
        server->nextUpdateUs = std::max(
            server->nextUpdateUs,
            server->updateStartUs +
                static_cast<int64_t>(bytes * kSecondUs / server->config.maxBytesPerSecond));
    }
}

}  // namespace

void VNCServerWake(VNCServer* server) {
    bool needsPoll = false;
    if (AwaitsUpdate(server) && server->rough.IsAny() && WantsAll(server)) {
        server->rough.Pass(server->callbacks->nowUs(server->me));
        needsPoll = !server->rough.IsDue();  // there will be more to send in a moment
    }
    const bool mayGoOn = server->result == VNC_SUCCESS &&
                         (server->isUpdating || (WantsUpdate(server) && IsConfirmed(server)));
    if (mayGoOn && CanEncode(server)) {
        if (server->isUpdating || server->callbacks->nowUs(server->me) >= server->nextUpdateUs) {
            server->callbacks->scheduleUpdate(server->me);
        } else {
            needsPoll = true;
        }
    } else if (mayGoOn && server->output.inFlight() == 0) {
        needsPoll = true;  // nobody will tell when the host's buffers have room again
    }
    if (needsPoll != server->isPolling && server->result == VNC_SUCCESS) {
        server->isPolling = needsPoll;
        server->callbacks->requestPoll(server->me, needsPoll);
    }
}

void VNCServerConfirmUpdate(VNCServer* server, uint32_t number) {
    while (server->confirmed <= number && !server->unconfirmed.empty()) {
        server->minRoundTripUs =
            std::min(server->minRoundTripUs,
                     server->callbacks->nowUs(server->me) - server->unconfirmed.front());
        server->unconfirmed.pop_front();
        server->confirmed++;
    }
}

void VNCServerShowCursor(VNCServer* server) {
    const bool isTold = server->client.drawsCursor();
    server->picture.SetCursor(server->cursor && !isTold ? &*server->cursor : nullptr);
    server->news.cursor = server->cursor && isTold;
}

VNCResult VNCEncode_ServerUpdate(VNCServer* server) {
    if (server->result != VNC_SUCCESS) {
        return VNC_CLOSED;
    }
    int64_t now = server->callbacks->nowUs(server->me);
    const int64_t endUs = now + kStepUs;
    const bool isGoing =
        CanEncode(server) &&
        (server->isUpdating || (WantsUpdate(server) && IsConfirmed(server) &&
                                now >= server->nextUpdateUs && BeginUpdate(server, now)));
    while (isGoing && server->isUpdating) {
        if (server->pieces.empty()) {
            EndUpdate(server, now);
            break;
        }
        const VNCServer::Piece piece = server->pieces.front();
        server->pieces.pop_front();
        const std::optional<VNCDetail> detail =
            server->encoder.PutRect(server->picture, piece.box, piece.least, &server->output);
        if (!detail) {
            server->result = VNC_NO_MEMORY;
            return VNC_NO_MEMORY;
        }
        server->rough.Sent(piece.box, *detail == VNCDetail::Exact);
        if (server->output.building.size() >= kFlushSize) {
            server->output.Flush(server->callbacks->send, server->me);
            if (!CanEncode(server)) {
                break;
            }
        }
        now = server->callbacks->nowUs(server->me);
        if (now >= endUs) {
            break;
        }
    }
    server->output.Flush(server->callbacks->send, server->me);
    VNCServerGoOn(server);
    VNCServerWake(server);
    return VNC_SUCCESS;
}

VNCResult VNCEncode_ServerPoll(VNCServer* server) { return VNCEncode_ServerUpdate(server); }
