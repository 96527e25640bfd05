/*
 * Plays the viewer in an RFB session and decodes what the server draws into `pixels`, one 0xRRGGBB
 * word a pixel. Open comes first, since it settles the size and the pixel format that the decoders
 * rely on. After that, small methods send one message apiece, and ReadMessage takes one server
 * message and hands its rectangles to the decoder of their encoding. The compressed streams live
 * as long as the client, so rectangles must be decoded completely and in order. A failure returns
 * false and leaves its first cause in error_; the position in the byte stream is then lost.
 */
#include "lib/vnc/testing/rfbClient.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <poll.h>
#include <sys/socket.h>
#include <turbojpeg.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>

#include "lib/crypto/des.h"
#include "lib/misc/encoding/bigEndian.h"

// ---- The connection --------------------------------------------------------------------------

RfbSocket::~RfbSocket() {
    if (fd_ >= 0) {
        close(fd_);
    }
}

// Hands out an object even if the connection fails. Its descriptor is then -1, so the first Read
// or Write reports the failure.
std::unique_ptr<RfbSocket> RfbSocket::Connect(const char* address, uint16_t port) {
    sockaddr_in to = {.sin_family = AF_INET, .sin_port = htons(port)};
    inet_pton(AF_INET, address, &to.sin_addr);
    int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (connect(fd, reinterpret_cast<const sockaddr*>(&to), sizeof to) != 0) {
        close(fd);
        fd = -1;
    }
    return std::make_unique<RfbSocket>(fd);
}

// Gathers pieces until the length is complete. The timeout applies to the wait for each piece, not
// to the whole, and silence, an error and the end of the connection all give false.
bool RfbSocket::Read(void* buffer, size_t length) {
    auto* next = static_cast<char*>(buffer);
    while (length > 0) {
        pollfd wait = {.fd = fd_, .events = POLLIN};
        const ssize_t got =
            fd_ >= 0 && poll(&wait, 1, timeoutMs) == 1 ? read(fd_, next, length) : 0;
        if (got <= 0) {
            return false;
        }
        next += got;
        length -= static_cast<size_t>(got);
    }
    return true;
}

bool RfbSocket::Write(const void* buffer, size_t length) {
    // Without MSG_NOSIGNAL, writing to a server that has closed the connection would raise SIGPIPE
    // and end the process. A message taken in part counts as failed.
    return send(fd_, buffer, length, MSG_NOSIGNAL) == static_cast<ssize_t>(length);
}

// ---- Messages --------------------------------------------------------------------------------

namespace {

constexpr size_t kZrleStream = 4;  // behind those of tight
constexpr uint32_t kReturn = 0xFF0D;

// Builds a message.
class Message {
  public:
    explicit Message(uint8_t type) : bytes_{type} {}
    template <typename T>
    Message& Put(T value) {
        // The width of the field on the wire is the size of T, so callers cast to the exact type
        // the protocol wants.
        bytes_.resize(bytes_.size() + sizeof value);
        StoreBigEndian(bytes_.data() + bytes_.size() - sizeof value, value);
        return *this;
    }
    Message& Text(std::string_view text) {
        // Appends the bare bytes; a length field, where there is one, is the caller's to put
        // first.
        bytes_.insert(bytes_.end(), text.begin(), text.end());
        return *this;
    }
    Message& Padding(size_t count) {
        // The bytes added are zero, so this also serves for fields whose value is 0.
        bytes_.resize(bytes_.size() + count);
        return *this;
    }
    // A view into the message, good for as long as that lives. A temporary lasts to the end of the
    // statement, so it outlives the call of Send.
    std::span<const uint8_t> bytes() const { return bytes_; }

  private:
    std::vector<uint8_t> bytes_;
};

// Reads bytes that are there already.
class Bytes {
  public:
    explicit Bytes(std::span<const uint8_t> bytes) : left_(bytes) {}
    const uint8_t* Take(size_t length) {
        // Reading past the end gives zeros and clears isGood_ for good, so decoders can check once
        // per tile instead of at each pixel. The zeros suffice for requests of up to 65536 bytes;
        // pixels take 4 at most.
        if (length > left_.size()) {
            isGood_ = false;
            static constexpr uint8_t kNothing[65536] = {};
            return kNothing;
        }
        const uint8_t* const at = left_.data();
        left_ = left_.subspan(length);
        return at;
    }
    uint8_t U8() { return *Take(1); }
    bool isGood() const { return isGood_; }
    bool isAtEnd() const { return isGood_ && left_.empty(); }

  private:
    std::span<const uint8_t> left_;
    bool isGood_ = true;
};

bool DecodeJpeg(std::span<const uint8_t> file, int width, int height, uint32_t* pixels) {
    // Loaded at the first call and kept, so programs that never see a JPEG rectangle don't load
    // it.
    static void* const library = dlopen("libturbojpeg.so.0", RTLD_LAZY);
    const auto init = reinterpret_cast<decltype(&tjInitDecompress)>(  //
        dlsym(library, "tjInitDecompress"));
    const auto decompress =
        reinterpret_cast<decltype(&tjDecompress2)>(dlsym(library, "tjDecompress2"));
    const auto destroy = reinterpret_cast<decltype(&tjDestroy)>(dlsym(library, "tjDestroy"));
    const tjhandle jpeg = init();
    // A pitch of 0 means rows without gaps. BGRX in memory reads as 0xXXRRGGBB on a little-endian
    // machine, and the X byte is left for the caller to clear.
    const int result =
        decompress(jpeg, file.data(), file.size(), reinterpret_cast<unsigned char*>(pixels), width,
                   0, height, TJPF_BGRX, 0);
    destroy(jpeg);
    return result == 0;
}

size_t Area(const miBox& box) {
    // Widened before multiplying: 65535 by 65535, the largest rectangle of the protocol, doesn't
    // fit an int.
    return static_cast<size_t>(Rect_Width(box)) * static_cast<size_t>(Rect_Height(box));
}

}  // namespace

RfbClient::RfbClient(std::unique_ptr<RfbTransport> transport) : transport_(std::move(transport)) {}

RfbClient::~RfbClient() {
    for (size_t i = 0; i < streams_.size(); i++) {
        // Streams are opened at first use in Inflate; the others have nothing to release.
        if (isStreamOpen_[i]) {
            inflateEnd(&streams_[i]);
        }
    }
}

// Returns false so that callers can write "return Fail(...)" or "... || Fail(...)". The first text
// stays, because later failures tend to be its consequences.
bool RfbClient::Fail(std::string text) {
    if (error_.empty()) {
        error_ = std::move(text);
    }
    return false;
}

bool RfbClient::Read(void* buffer, size_t length) {
    // Counted before the attempt, so a failed read is included with its full length.
    bytesRead += length;
    return transport_->Read(buffer, length) || Fail("the connection has ended, or is silent");
}

bool RfbClient::Read(std::vector<uint8_t>* buffer, size_t length) {
    buffer->resize(length);
    return length == 0 || Read(buffer->data(), length);
}

template <typename T>
bool RfbClient::Get(T* value) {
    // The size of T decides how many bytes are taken. On failure the value keeps what the caller
    // put there.
    uint8_t bytes[sizeof(T)];
    if (!Read(bytes, sizeof bytes)) {
        return false;
    }
    *value = LoadBigEndian<T>(bytes);
    return true;
}

void RfbClient::Send(std::span<const uint8_t> bytes) {
    // There is no result to check; a failed write shows in error_.
    if (!transport_->Write(bytes.data(), bytes.size())) {
        Fail("the connection takes no more");
    }
}

bool RfbClient::Refused() {
    uint32_t length = 0;
    std::vector<uint8_t> reason;
    // The server gives its reason as a length and text, of which at most 1000 bytes are read. If
    // reading fails, that error is already recorded, and the plain "refused" below doesn't replace
    // it.
    if (Get(&length) && Read(&reason, std::min(length, 1000U))) {
        return Fail("refused: " + std::string(reason.begin(), reason.end()));
    }
    return Fail("refused");
}

// Follows the handshake in its fixed order: greeting, security type, password challenge, result,
// then the description of the desktop. Minor version 3, 7 or 8 decides which of these steps exist.
bool RfbClient::Open(std::string_view password, int minorVersion) {
    char version[RFB_VERSION_LENGTH + 1] = {};
    if (!Read(version, RFB_VERSION_LENGTH)) {
        return false;
    }
    if (strcmp(version, "RFB 003.008\n") != 0) {
        return Fail("not the protocol's greeting");
    }
    // Answers with the server's own greeting, its last digit replaced: 7 gives "RFB 003.007". So
    // the minor version must have one digit.
    version[10] = static_cast<char>('0' + minorVersion);
    Send({reinterpret_cast<const uint8_t*>(version), RFB_VERSION_LENGTH});
    uint32_t security = 0;
    // In version 3 the server decides and sends its choice as 32 bits, with no reply expected.
    // Later versions send a list of bytes, from which the client picks one.
    if (minorVersion == 3) {
        if (!Get(&security)) {
            return false;
        }
        if (security == RFB_SECURITY_INVALID) {
            return Refused();
        }
    } else {
        uint8_t count = 0;
        std::vector<uint8_t> types;
        if (!Get(&count) || !Read(&types, count)) {
            return false;
        }
        if (count == 0) {
            return Refused();
        }
        // An empty password asks for no authentication, and another asks for the challenge. There
        // is no falling back to a type that wasn't wanted.
        const uint8_t wanted = password.empty() ? RFB_SECURITY_NONE : RFB_SECURITY_VNC_AUTH;
        if (std::ranges::find(types, wanted) == types.end()) {
            return Fail("the server asks for another way in");
        }
        security = wanted;
        Send(std::span(&wanted, 1));
    }
    if (security == RFB_SECURITY_VNC_AUTH) {
        uint8_t challenge[RFB_CHALLENGE_LENGTH];
        if (!Read(challenge, sizeof challenge)) {
            return false;
        }
        const DesKeySchedule key = Des_SetKey(password, DesMode::Encrypt);
        // The 16 bytes are two DES blocks, each encrypted by itself and written back in place, so
        // `challenge` becomes the response.
        for (size_t at = 0; at < sizeof challenge; at += DES_BLOCK_SIZE) {
            const DesBlock block = Des_CryptBlock(
                key, std::span<const uint8_t, DES_BLOCK_SIZE>(challenge + at, DES_BLOCK_SIZE));
            memcpy(challenge + at, block.data(), block.size());
        }
        Send(challenge);
    }
    uint32_t result = 0;
    // Versions before 8 send no result when there is no authentication. Waiting for one would
    // stall, since the server is itself waiting for the next byte from here; `result` stays 0,
    // which means success.
    if ((security == RFB_SECURITY_VNC_AUTH || minorVersion == 8) && !Get(&result)) {
        return false;
    }
    if (result != 0) {
        // Only version 8 follows a failure with a reason.
        return minorVersion == 8 ? Refused() : Fail("refused");
    }
    // Asks the server to leave other clients connected.
    const uint8_t isShared = 1;
    Send(std::span(&isShared, 1));
    uint16_t newWidth = 0;
    uint16_t newHeight = 0;
    uint8_t format[RFB_PIXEL_FORMAT_LENGTH];
    uint32_t nameLength = 0;
    std::vector<uint8_t> text;
    if (!Get(&newWidth) || !Get(&newHeight) || !Read(format, sizeof format) || !Get(&nameLength) ||
        !Read(&text, std::min(nameLength, 10000U))) {
        return false;
    }
    // Pixels come in the server's own format until SetPixelFormat asks for another.
    format_ = VNCPixelFormatRead(format);
    name.assign(text.begin(), text.end());
    Resize(newWidth, newHeight);
    return true;
}

void RfbClient::SetPixelFormat(const VNCPixelFormat& format) {
    uint8_t bytes[RFB_PIXEL_FORMAT_LENGTH];
    VNCPixelFormatWrite(format, bytes);
    // Decoding switches at once, so no update in the old format may still be on its way when this
    // is called.
    format_ = format;
    Send(Message(RFB_SET_PIXEL_FORMAT)
             .Padding(3)
             .Text({reinterpret_cast<const char*>(bytes), sizeof bytes})
             .bytes());
}

// The list replaces the one sent before. Pseudo-encodings are negative and go out as two's
// complement: -223 becomes 0xFFFFFF21.
void RfbClient::SetEncodings(std::initializer_list<int32_t> encodings) {
    Message message(RFB_SET_ENCODINGS);
    message.Padding(1).Put(static_cast<uint16_t>(encodings.size()));
    for (const int32_t encoding : encodings) {
        message.Put(static_cast<uint32_t>(encoding));
    }
    Send(message.bytes());
}

void RfbClient::RequestUpdate(bool isIncremental) {
    RequestUpdate(isIncremental, {0, 0, width, height});
}

// The protocol wants a corner and a size, not two corners. A request that isn't incremental asks
// for the area even if nothing in it has changed.
void RfbClient::RequestUpdate(bool isIncremental, const miBox& area) {
    Send(Message(RFB_UPDATE_REQUEST)
             .Put(uint8_t{isIncremental})
             .Put(static_cast<uint16_t>(area.x1))
             .Put(static_cast<uint16_t>(area.y1))
             .Put(static_cast<uint16_t>(Rect_Width(area)))
             .Put(static_cast<uint16_t>(Rect_Height(area)))
             .bytes());
}

void RfbClient::EnableContinuousUpdates(bool isOn) {
    Send(Message(RFB_ENABLE_CONTINUOUS_UPDATES)
             .Put(uint8_t{isOn})
             .Padding(4)
             .Put(static_cast<uint16_t>(width))
             .Put(static_cast<uint16_t>(height))
             .bytes());
}

void RfbClient::Key(uint32_t keysym, bool isPressed) {
    Send(Message(RFB_KEY_EVENT).Put(uint8_t{isPressed}).Padding(2).Put(keysym).bytes());
}

void RfbClient::ExtendedKey(uint32_t keysym, uint32_t scancode, bool isPressed) {
    Send(Message(RFB_CLIENT_EXTENDED)
             .Put(uint8_t{RFB_EXTENDED_KEY_EVENT})
             .Put(uint16_t{isPressed})
             .Put(keysym)
             .Put(scancode)
             .bytes());
}

void RfbClient::Type(std::string_view text) {
    for (const char c : text) {
        // Latin-1 characters are their own keysyms. The cast keeps a byte such as 0xE4 from
        // turning into 0xFFFFFFE4 where char is signed.
        const uint32_t keysym = c == '\n' ? kReturn : static_cast<uint8_t>(c);
        Key(keysym, true);
        Key(keysym, false);
    }
}

// Coordinates go out as their low 16 bits. Once the server has switched to movements, the caller
// adds RFB_NO_MOVEMENT itself: five to the right is 0x7FFF + 5 = 0x8004.
void RfbClient::Pointer(uint8_t buttons, int x, int y) {
    Send(Message(RFB_POINTER_EVENT)
             .Put(buttons)
             .Put(static_cast<uint16_t>(x))
             .Put(static_cast<uint16_t>(y))
             .bytes());
}

void RfbClient::CutText(std::string_view text) {
    Send(Message(RFB_CLIENT_CUT_TEXT)
             .Padding(3)
             .Put(static_cast<uint32_t>(text.size()))
             .Text(text)
             .bytes());
}

// Describes one screen that fills the new frame buffer. The picture here keeps its size until the
// server's answer arrives as a rectangle.
void RfbClient::SetDesktopSize(int newWidth, int newHeight) {
    Send(Message(RFB_SET_DESKTOP_SIZE)
             .Padding(1)
             .Put(static_cast<uint16_t>(newWidth))
             .Put(static_cast<uint16_t>(newHeight))
             .Put(uint8_t{1})
             .Padding(1)
             .Padding(8)  // id, x and y
             .Put(static_cast<uint16_t>(newWidth))
             .Put(static_cast<uint16_t>(newHeight))
             .Padding(4)
             .bytes());
}

// The length has one byte, and the protocol allows 64 bytes of payload, so longer ones must not be
// passed.
void RfbClient::Fence(uint32_t flags, std::string_view payload) {
    Send(Message(RFB_CLIENT_FENCE)
             .Padding(3)
             .Put(flags)
             .Put(static_cast<uint8_t>(payload.size()))
             .Text(payload)
             .bytes());
}

// Takes one message to its last byte, including fields of no interest, because nothing in the
// stream marks where the next one starts.
bool RfbClient::ReadMessage() {
    uint8_t type = 0;
    uint8_t padding[3];
    if (!Get(&type)) {
        return false;
    }
    switch (type) {
        case RFB_UPDATE: {
            uint16_t count = 0;
            if (!Read(padding, 1) || !Get(&count)) {
                return false;
            }
            rects.clear();
            // A server that doesn't know the number in advance may announce too many rectangles
            // and end with RFB_LAST_RECT.
            bool isLast = false;
            for (unsigned i = 0; i < count && !isLast; i++) {
                if (!ReadRect(&isLast)) {
                    return false;
                }
            }
            // Counted after the last rectangle, so ReadUpdate returns with a complete picture.
            updates++;
            return true;
        }
        case RFB_SET_COLOUR_MAP: {
            uint16_t first = 0;
            uint16_t count = 0;
            std::vector<uint8_t> colours;
            // Read and dropped; an entry is three 16-bit values, hence 6 bytes.
            return Read(padding, 1) && Get(&first) && Get(&count) && Read(&colours, count * 6U);
        }
        case RFB_BELL:
            return true;
        case RFB_SERVER_CUT_TEXT: {
            uint32_t length = 0;
            std::vector<uint8_t> text;
            if (!Read(padding, sizeof padding) || !Get(&length) || !Read(&text, length)) {
                return false;
            }
            cutText.assign(text.begin(), text.end());
            return true;
        }
        case RFB_END_OF_CONTINUOUS_UPDATES:
            // Servers also send this message to announce that they know the extension, not just
            // when updates stop.
            offersContinuousUpdates = true;
            return true;
        case RFB_SERVER_FENCE: {
            uint32_t flags = 0;
            uint8_t length = 0;
            std::vector<uint8_t> payload;
            if (!Read(padding, sizeof padding) || !Get(&flags) || !Get(&length) ||
                !Read(&payload, length)) {
                return false;
            }
            const std::string text(payload.begin(), payload.end());
            // A request goes back with the same payload but without the request bit; with it, the
            // server would take the answer for a new request. Fences without the bit answer our
            // own and are kept for the test.
            if ((flags & RFB_FENCE_REQUEST) != 0) {
                Fence(flags & ~RFB_FENCE_REQUEST, text);
            } else {
                fences.push_back(text);
            }
            return true;
        }
        default:
            // The length of an unknown message can't be known, so there is no skipping it.
            return Fail("message " + std::to_string(type));
    }
}

// Other messages that arrive before the update are handled on the way.
bool RfbClient::ReadUpdate() {
    for (const unsigned before = updates; updates == before;) {
        if (!ReadMessage()) {
            return false;
        }
    }
    return true;
}

// The condition is tested before anything is requested, so one that holds already costs no
// traffic. The 60 seconds are checked between updates; within one, the transport's own timeout
// ends the wait.
bool RfbClient::WaitFor(const std::function<bool()>& condition) {
    using namespace std::chrono;
    constexpr seconds kLongest(60);
    const auto end = steady_clock::now() + kLongest;
    while (!condition()) {
        if (steady_clock::now() > end) {
            return Fail("what was waited for didn't come");
        }
        RequestUpdate(true);
        if (!ReadUpdate()) {
            return false;
        }
    }
    return true;
}

// ---- The picture -----------------------------------------------------------------------------

void RfbClient::Resize(int newWidth, int newHeight) {
    // The old content isn't carried over: the picture is black until the server draws it again.
    width = newWidth;
    height = newHeight;
    pixels.assign(static_cast<size_t>(width) * static_cast<size_t>(height), 0);
}

// `from` holds the rows of the box without gaps. The box must lie within the picture, which
// ReadRect checks for encodings that draw.
void RfbClient::Put(const miBox& box, std::span<const uint32_t> from) {
    for (int y = box.y1; y < box.y2; y++) {
        const size_t row = static_cast<size_t>(y - box.y1) * static_cast<size_t>(Rect_Width(box));
        std::ranges::copy(from.subspan(row, static_cast<size_t>(Rect_Width(box))),
                          pixels.begin() + static_cast<ptrdiff_t>(y) * width + box.x1);
    }
}

// Puts the bytes together in the format's order, then scales the channels to 8 bits with rounding:
// 16 of at most 31 becomes (16 * 255 + 15) / 31 = 132.
uint32_t RfbClient::Decode(const uint8_t* at, size_t length) const {
    uint32_t value = 0;
    for (size_t i = 0; i < length; i++) {
        value |= uint32_t{at[i]} << 8 * (format_.isBigEndian ? length - 1 - i : i);
    }
    // A pixel of three bytes has lost the unused byte of its 32 bits. If a channel lies in the top
    // byte, it was the lowest that was dropped, and the value must move up to fit the shifts.
    const bool isInLowBytes =
        format_.redShift < 24 && format_.greenShift < 24 && format_.blueShift < 24;
    if (length == 3 && !isInLowBytes) {
        value <<= 8;
    }
    const auto channel = [value](unsigned shift, uint32_t max) {
        return ((value >> shift & max) * 255 + max / 2) / max;
    };
    return channel(format_.redShift, format_.redMax) << 16 |
           channel(format_.greenShift, format_.greenMax) << 8 |
           channel(format_.blueShift, format_.blueMax);
}

// ZRLE shortens 32-bit pixels whenever the depth is at most 24. TightBytes is stricter: the depth
// must be exactly 24 and the channels full bytes.
size_t RfbClient::CompactBytes() const {
    return format_.bitsPerPixel == 32 && format_.depth <= 24 ? 3 : format_.bitsPerPixel / 8;
}

size_t RfbClient::TightBytes() const {
    const bool hasBytes =
        format_.redMax == 255 && format_.greenMax == 255 && format_.blueMax == 255;
    return format_.bitsPerPixel == 32 && format_.depth == 24 && hasBytes ? 3
                                                                         : format_.bitsPerPixel / 8;
}

uint32_t RfbClient::DecodeTight(const uint8_t* at) const {
    // Short pixels of tight are red, green and blue in this order, whatever the shifts of the
    // format say.
    return TightBytes() == 3 ? LoadBigEndian<uint32_t>(at, 3) : Decode(at, TightBytes());
}

// The size of `to` is the room for output on entry and the length of the output on return. A
// stream keeps its dictionary from one rectangle to the next, so skipping one would spoil those
// after it.
bool RfbClient::Inflate(size_t stream, std::span<const uint8_t> from, std::vector<uint8_t>* to) {
    z_stream& zlib = streams_[stream];
    if (!isStreamOpen_[stream]) {
        inflateInit(&zlib);
        isStreamOpen_[stream] = true;
    }
    zlib.next_in = const_cast<uint8_t*>(from.data());
    zlib.avail_in = static_cast<uInt>(from.size());
    zlib.next_out = to->data();
    zlib.avail_out = static_cast<uInt>(to->size());
    const int result = inflate(&zlib, Z_SYNC_FLUSH);
    to->resize(to->size() - zlib.avail_out);
    // Z_BUF_ERROR means no more than that zlib couldn't go on, which is fine once the input is
    // used up. Input left over means more output than there was room for.
    return ((result == Z_OK || result == Z_BUF_ERROR) && zlib.avail_in == 0) ||
           Fail("compressed data " + std::to_string(result));
}

bool RfbClient::ReadRect(bool* isLast) {
    uint16_t x = 0;
    uint16_t y = 0;
    uint16_t w = 0;
    uint16_t h = 0;
    int32_t encoding = 0;
    if (!Get(&x) || !Get(&y) || !Get(&w) || !Get(&h) || !Get(&encoding)) {
        return false;
    }
    rects.push_back(encoding);
    const miBox box = {x, y, x + w, y + h};
    // Pseudo-encodings are exempt, since they use these fields for other things, such as a hot
    // spot or a size larger than the present picture.
    if (encoding >= 0 && !Rect_ContainsRect({0, 0, width, height}, box)) {
        return Fail("a rectangle outside the picture");
    }
    switch (encoding) {
        case RFB_RAW: {
            std::vector<uint8_t> bytes;
            const size_t size = format_.bitsPerPixel / 8;
            if (!Read(&bytes, Area(box) * size)) {
                return false;
            }
            std::vector<uint32_t> colours;
            for (size_t at = 0; at < bytes.size(); at += size) {
                colours.push_back(Decode(&bytes[at], size));
            }
            Put(box, colours);
            return true;
        }
        case RFB_COPY_RECT: {
            uint16_t fromX = 0;
            uint16_t fromY = 0;
            if (!Get(&fromX) || !Get(&fromY)) {
                return false;
            }
            if (fromX + w > width || fromY + h > height) {
                return Fail("a copy from outside the picture");
            }
            // Copied aside first because source and target may overlap: moving a picture down by
            // one row would otherwise read rows already overwritten.
            std::vector<uint32_t> colours;
            for (int row = fromY; row < fromY + h; row++) {
                const auto start = pixels.begin() + static_cast<ptrdiff_t>(row) * width + fromX;
                colours.insert(colours.end(), start, start + w);
            }
            Put(box, colours);
            return true;
        }
        case RFB_ZRLE:
            return ReadZrle(box);
        case RFB_TIGHT:
            return ReadTight(box);
        case RFB_LAST_RECT:
            *isLast = true;
            return true;
        case RFB_DESKTOP_SIZE:
            Resize(w, h);
            return true;
        case RFB_EXTENDED_DESKTOP_SIZE:
            return ReadScreens(box);
        case RFB_CURSOR:
            return ReadCursor(box, false);
        case RFB_CURSOR_WITH_ALPHA:
            return ReadCursor(box, true);
        case RFB_POINTER_MOVEMENT:
            // x is a flag here: 0 means that pointer events have to carry movements.
            isPointerAbsolute = box.x1;
            return true;
        case RFB_EXTENDED_KEYS:
            takesScancodes = true;
            return true;
        case RFB_LED_STATE: {
            uint8_t state = 0;
            if (!Get(&state)) {
                return false;
            }
            leds = state;
            return true;
        }
        default:
            return Fail("encoding " + std::to_string(encoding));
    }
}

bool RfbClient::ReadScreens(const miBox& box) {
    uint8_t count = 0;
    std::vector<uint8_t> bytes;
    // The three bytes are padding, overwritten by the screens that follow.
    if (!Get(&count) || !Read(&bytes, 3) || !Read(&bytes, count * RFB_SCREEN_LENGTH)) {
        return false;
    }
    sizeReason = box.x1;
    sizeStatus = box.y1;
    // Resize clears the picture, so an answer that leaves the size as it was must not reach it.
    if (Rect_Width(box) != width || Rect_Height(box) != height) {
        Resize(Rect_Width(box), Rect_Height(box));
    }
    screens.clear();
    for (size_t at = 0; at < bytes.size(); at += RFB_SCREEN_LENGTH) {
        // Skips the id of 4 bytes; indexes 0 to 3 are x, y, width and height. The screens are kept
        // as corners: x 100 with width 800 gives x2 = 900.
        const auto field = [&](size_t index) {
            return int32_t{LoadBigEndian<uint16_t>(&bytes[at + 4 + 2 * index])};
        };
        screens.push_back({field(0), field(1), field(0) + field(2), field(1) + field(3)});
    }
    return true;
}

bool RfbClient::ReadCursor(const miBox& box, bool hasAlpha) {
    cursor.hotX = box.x1;
    cursor.hotY = box.y1;
    cursor.width = Rect_Width(box);
    cursor.height = Rect_Height(box);
    cursor.argb.clear();
    cursor.updates++;
    std::vector<uint8_t> bytes;
    if (hasAlpha) {
        int32_t encoding = 0;
        if (!Get(&encoding) || encoding != RFB_RAW || !Read(&bytes, Area(box) * 4)) {
            return Fail("a cursor in an unknown encoding");
        }
        for (size_t at = 0; at < bytes.size(); at += 4) {
            const auto rgba = LoadBigEndian<uint32_t>(&bytes[at]);
            // Moves alpha from the lowest byte to the highest: 0x11223344 becomes 0x44112233.
            cursor.argb.push_back(rgba >> 8 | rgba << 24);
        }
        return true;
    }
    std::vector<uint8_t> mask;
    const size_t size = format_.bitsPerPixel / 8;
    // Mask rows are padded to whole bytes: 10 pixels take 2.
    const size_t maskRow = static_cast<size_t>(cursor.width + 7) / 8;
    if (!Read(&bytes, Area(box) * size) ||
        !Read(&mask, maskRow * static_cast<size_t>(cursor.height))) {
        return false;
    }
    // An empty cursor has no area, so the loop doesn't run and the width of 0 isn't divided by.
    for (size_t i = 0; i < Area(box); i++) {
        const size_t x = i % static_cast<size_t>(cursor.width);
        const size_t y = i / static_cast<size_t>(cursor.width);
        // The leftmost pixel is in the highest bit: x = 10 is bit 5 of the second byte.
        const bool isVisible = (mask[y * maskRow + x / 8] >> (7 - x % 8) & 1) != 0;
        cursor.argb.push_back(isVisible ? Decode(&bytes[i * size], size) | 0xFF000000 : 0);
    }
    return true;
}

bool RfbClient::ReadZrle(const miBox& box) {
    uint32_t length = 0;
    std::vector<uint8_t> compressed;
    if (!Get(&length) || !Read(&compressed, length)) {
        return false;
    }
    // The longest form is a run of one, with 4 bytes of pixel and 1 of length. The extra 65536
    // leave room for tile kinds and palettes.
    std::vector<uint8_t> plain(Area(box) * 5 + 65536);
    if (!Inflate(kZrleStream, compressed, &plain)) {
        return false;
    }
    Bytes bytes(plain);
    const size_t size = CompactBytes();
    const auto pixel = [&] { return Decode(bytes.Take(size), size); };
    // Lengths are stored less one, as bytes to add up while they are 255: a run of 300 is 255, 44.
    // Past the end U8 gives 0, which stops the loop.
    const auto runLength = [&] {
        size_t run = 1;
        uint8_t more = 0;
        do {
            more = bytes.U8();
            run += more;
        } while (more == 255);
        return run;
    };
    for (int y = box.y1; y < box.y2; y += RFB_ZRLE_TILE) {
        for (int x = box.x1; x < box.x2; x += RFB_ZRLE_TILE) {
            // Tiles at the right and bottom edges are smaller: a width of 100 gives 64 and 36.
            const miBox tile = {x, y, std::min(x + RFB_ZRLE_TILE, box.x2),
                                std::min(y + RFB_ZRLE_TILE, box.y2)};
            const size_t area = Area(tile);
            const unsigned kind = bytes.U8();
            // The low seven bits are the number of colours: 0 for raw and plain RLE, 1 for solid,
            // 5 for kind 133.
            std::vector<uint32_t> palette(kind % RFB_ZRLE_PALETTE_RLE);
            std::ranges::generate(palette, pixel);
            std::vector<uint32_t> colours;
            const auto indexed = [&](size_t index) {
                // An index beyond the palette gives a value that Decode can't, as decoded colours
                // have a top byte of 0.
                return index < palette.size() ? palette[index] : 0xFFFFFFFF;
            };
            if (kind == RFB_ZRLE_RAW) {
                while (colours.size() < area) {
                    colours.push_back(pixel());
                }
            } else if (kind == RFB_ZRLE_SOLID) {
                colours.assign(area, palette[0]);
            } else if (kind <= RFB_ZRLE_MAX_PACKED) {
                const unsigned bits = kind == 2 ? 1 : kind <= 4 ? 2 : 4;
                while (colours.size() < area) {
                    unsigned byte = 0;
                    // Reset for each row, because rows of packed pixels start at a new byte.
                    unsigned left = 0;
                    for (int i = 0; i < Rect_Width(tile); i++) {
                        if (left == 0) {
                            byte = bytes.U8();
                            left = 8;
                        }
                        left -= bits;
                        colours.push_back(indexed(byte >> left & ((1U << bits) - 1)));
                    }
                }
            } else if (kind >= RFB_ZRLE_PLAIN_RLE && kind != RFB_ZRLE_PLAIN_RLE + 1) {
                while (colours.size() < area && bytes.isGood()) {
                    if (palette.empty()) {
                        // Read in a statement of its own: as arguments of one call, the colour and
                        // its run length could be read in either order.
                        const uint32_t colour = pixel();
                        colours.insert(colours.end(), runLength(), colour);
                    } else {
                        const unsigned index = bytes.U8();
                        // The high bit says that a run length follows: 0x83, 4 is five pixels of
                        // colour 3, while 0x03 is one.
                        colours.insert(colours.end(), index >= 128 ? runLength() : 1,
                                       indexed(index % 128));
                    }
                }
            } else {
                return Fail("a tile of kind " + std::to_string(kind));
            }
            // Runs may not go beyond their tile, so one that is too long shows up here, before Put
            // copies anything.
            if (!bytes.isGood() || colours.size() != area) {
                return Fail("a tile that is too short or too long");
            }
            Put(tile, colours);
        }
    }
    // Bytes left over would mean that a tile was misread, even if the picture looks complete.
    return bytes.isAtEnd() || Fail("more than the tiles");
}

bool RfbClient::ReadTight(const miBox& box) {
    const size_t size = TightBytes();
    const size_t area = Area(box);
    uint8_t control = 0;
    std::vector<uint8_t> bytes;
    if (Rect_Width(box) > RFB_TIGHT_MAX_WIDTH) {
        return Fail("a rectangle that is too wide");
    }
    if (!Get(&control)) {
        return false;
    }
    // Seven bits a byte, lowest first, with the high bit for "more"; the third byte gives all
    // eight. 10000 is 0x90, 0x4E: 16 + 78 * 128.
    const auto getLength = [&](size_t* length) {
        *length = 0;
        for (unsigned shift = 0; shift <= 14; shift += 7) {
            uint8_t byte = 0;
            if (!Get(&byte)) {
                return false;
            }
            *length |= (shift == 14 ? size_t{byte} : size_t{byte & 0x7FU}) << shift;
            if (shift == 14 || (byte & 0x80) == 0) {
                break;
            }
        }
        return true;
    };
    // The client doesn't support resets and fails at once, rather than decoding with a stale
    // dictionary.
    if ((control & RFB_TIGHT_RESET_STREAMS) != 0) {
        return Fail("a stream is reset");
    }
    if (control == RFB_TIGHT_FILL) {
        if (!Read(&bytes, size)) {
            return false;
        }
        Put(box, std::vector<uint32_t>(area, DecodeTight(bytes.data())));
        return true;
    }
    if (control == RFB_TIGHT_JPEG) {
        size_t length = 0;
        if (!getLength(&length) || !Read(&bytes, length)) {
            return false;
        }
        std::vector<uint32_t> colours(area);
        const bool isGood = DecodeJpeg(bytes, Rect_Width(box), Rect_Height(box), colours.data());
        // Clears the byte that the JPEG decoder leaves undefined, so the colours compare equal to
        // those of other encodings.
        for (uint32_t& colour : colours) {
            colour &= 0xFFFFFF;
        }
        Put(box, colours);
        return isGood || Fail("a JPEG picture that is none");
    }
    // Fill and JPEG are dealt with above; other values with the high bit set have no meaning here.
    if (control >= RFB_TIGHT_FILL) {
        return Fail("control byte " + std::to_string(control));
    }
    std::vector<uint32_t> palette;
    if ((control & RFB_TIGHT_HAS_FILTER) != 0) {
        uint8_t filter = 0;
        uint8_t last = 0;
        // Of the filters only the palette is accepted. Its size is sent less one, so it has 1 to
        // 256 colours.
        if (!Get(&filter) || filter != RFB_TIGHT_PALETTE || !Get(&last) ||
            !Read(&bytes, (last + 1U) * size)) {
            return Fail("a filter that isn't known");
        }
        for (size_t at = 0; at < bytes.size(); at += size) {
            palette.push_back(DecodeTight(&bytes[at]));
        }
    }
    const auto width8 = static_cast<size_t>(Rect_Width(box) + 7) / 8;
    // Two colours take one bit a pixel in rows of whole bytes, other palettes one byte. For 20 by
    // 3 pixels in two colours that is 3 * 3 = 9 bytes, short enough to come uncompressed and
    // without a length.
    const size_t expected = palette.empty()       ? area * size
                            : palette.size() == 2 ? width8 * static_cast<size_t>(Rect_Height(box))
                                                  : area;
    std::vector<uint8_t> plain;
    if (expected < RFB_TIGHT_MIN_TO_COMPRESS) {
        if (!Read(&plain, expected)) {
            return false;
        }
    } else {
        size_t length = 0;
        // One byte more than expected, so that data that are too long fail the comparison below
        // instead of being cut to the right length.
        plain.resize(expected + 1);
        if (!getLength(&length) || !Read(&bytes, length) ||
            !Inflate(control >> RFB_TIGHT_STREAM_SHIFT & 3, bytes, &plain)) {
            return false;
        }
    }
    if (plain.size() != expected) {
        return Fail("data of another length");
    }
    std::vector<uint32_t> colours;
    for (size_t i = 0; i < area; i++) {
        const size_t x = i % static_cast<size_t>(Rect_Width(box));
        const size_t y = i / static_cast<size_t>(Rect_Width(box));
        if (palette.empty()) {
            colours.push_back(DecodeTight(&plain[i * size]));
        } else if (palette.size() == 2) {
            colours.push_back(palette[plain[y * width8 + x / 8] >> (7 - x % 8) & 1]);
        } else if (plain[i] < palette.size()) {
            colours.push_back(palette[plain[i]]);
        } else {
            return Fail("a colour beyond the palette");
        }
    }
    Put(box, colours);
    return true;
}
