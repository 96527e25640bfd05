// A small VNC client for tests: it reads a machine's screen, types and points.
//
//     RfbClient client(RfbSocket::Connect("127.0.0.1", 5900));
//     ASSERT_TRUE(client.Open("password")) << client.error();
//     client.SetEncodings({RFB_ZRLE, RFB_DESKTOP_SIZE});
//     ASSERT_TRUE(client.WaitFor([&] { return client.At(10, 10) == 0xFF0000; })) << client.error();
//     client.Type("ls\n");
//
// It checks what the server sends, and keeps the picture as the server described it.
#pragma once

#include <zlib.h>

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/region/rect.h"
#include "lib/vnc/rfb.h"
#include "lib/vnc/vncPixel.h"

// Moves whole pieces, and waits for them. False when the connection is over or nothing came for
// long.
struct RfbTransport {
    virtual ~RfbTransport() = default;
    virtual bool Read(void* buffer, size_t length) = 0;
    virtual bool Write(const void* buffer, size_t length) = 0;
};

class RfbSocket : public RfbTransport {
  public:
    explicit RfbSocket(int fd) : fd_(fd) {}  // takes it
    ~RfbSocket() override;
    static std::unique_ptr<RfbSocket> Connect(const char* address, uint16_t port);

    bool Read(void* buffer, size_t length) override;
    bool Write(const void* buffer, size_t length) override;
    int fd() const { return fd_; }

    int timeoutMs = 10000;

  private:
    int fd_;  // -1 when there was no connection
};

class RfbClient {
  public:
    explicit RfbClient(std::unique_ptr<RfbTransport> transport);
    ~RfbClient();
    RfbClient(const RfbClient&) = delete;
    RfbClient& operator=(const RfbClient&) = delete;

    // Up to the first picture's size. `minorVersion` is the protocol's: 3, 7 or 8.
    [[nodiscard]] bool Open(std::string_view password = {}, int minorVersion = 8);
    const std::string& error() const { return error_; }

    void SetPixelFormat(const VNCPixelFormat& format);
    void UseFormat(const VNCPixelFormat& format) { format_ = format; }  // what indexes stand for
    void SetEncodings(std::initializer_list<int32_t> encodings);
    void RequestUpdate(bool isIncremental);
    void RequestUpdate(bool isIncremental, const miBox& area);
    void EnableContinuousUpdates(bool isOn);
    void Key(uint32_t keysym, bool isPressed);
    void ExtendedKey(uint32_t keysym, uint32_t scancode, bool isPressed);
    void Type(std::string_view text);  // ASCII; '\n' is Return
    void Pointer(uint8_t buttons, int x, int y);
    void CutText(std::string_view text);  // Latin-1
    void SetDesktopSize(int width, int height);
    void Fence(uint32_t flags, std::string_view payload);
    void Send(std::span<const uint8_t> bytes);  // anything

    // The next message of the server.
    [[nodiscard]] bool ReadMessage();
    // Up to the end of the next update.
    [[nodiscard]] bool ReadUpdate();
    // Asks for updates until the condition holds.
    [[nodiscard]] bool WaitFor(const std::function<bool()>& condition);

    // ---- What the server has told
    std::string name;
    int width = 0;
    int height = 0;
    std::vector<uint32_t> pixels;  // 0x00RRGGBB
    uint32_t At(int x, int y) const { return pixels[static_cast<size_t>(y * width + x)]; }

    struct {
        int width = 0;
        int height = 0;
        int hotX = 0;
        int hotY = 0;
        std::vector<uint32_t> argb;
        unsigned updates = 0;
    } cursor;
    int leds = -1;  // -1: not told
    std::string cutText;
    std::vector<miBox> screens;
    int sizeReason = -1;
    int sizeStatus = -1;
    bool takesScancodes = false;
    int isPointerAbsolute = -1;  // -1: not told
    bool offersContinuousUpdates = false;
    std::vector<std::string> fences;  // answers
    unsigned updates = 0;
    std::vector<int32_t> rects;  // encodings in the last update
    uint64_t bytesRead = 0;

  private:
    bool Fail(std::string text);
    bool Refused();  // reads the reason
    bool Read(void* buffer, size_t length);
    bool Read(std::vector<uint8_t>* buffer, size_t length);
    template <typename T>
    bool Get(T* value);
    // A pixel of the client's format as 0x00RRGGBB, of which 3 bytes may be all there is.
    uint32_t Decode(const uint8_t* at, size_t length) const;
    uint32_t DecodeTight(const uint8_t* at) const;
    size_t CompactBytes() const;
    size_t TightBytes() const;

    bool ReadRect(bool* isLast);
    bool ReadZrle(const miBox& box);
    bool ReadTight(const miBox& box);
    bool ReadCursor(const miBox& box, bool hasAlpha);
    bool ReadScreens(const miBox& box);
    bool Inflate(size_t stream, std::span<const uint8_t> from, std::vector<uint8_t>* to);
    void Resize(int newWidth, int newHeight);
    void Put(const miBox& box, std::span<const uint32_t> from);

    std::unique_ptr<RfbTransport> transport_;
    std::string error_;
    VNCPixelFormat format_;
    std::array<z_stream, 5> streams_ = {};  // ZRLE's, and the four of tight
    std::array<bool, 5> isStreamOpen_ = {};
};
