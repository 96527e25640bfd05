// The numbers of the protocol RFB (RFC 6143) and of its registered extensions, for both sides. All
// multi-byte fields are big-endian.
#pragma once

#include <cstddef>
#include <cstdint>

// ---- Before the session ----------------------------------------------------------------------

enum RfbSecurity : uint8_t {
    RFB_SECURITY_INVALID = 0,
    RFB_SECURITY_NONE = 1,
    RFB_SECURITY_VNC_AUTH = 2,  // the client encrypts 16 random bytes with its password
};
inline constexpr size_t RFB_VERSION_LENGTH = 12;  // "RFB 003.008\n"
inline constexpr size_t RFB_CHALLENGE_LENGTH = 16;

// ---- Messages --------------------------------------------------------------------------------

enum RfbClientMessage : uint8_t {
    RFB_SET_PIXEL_FORMAT = 0,
    RFB_SET_ENCODINGS = 2,
    RFB_UPDATE_REQUEST = 3,
    RFB_KEY_EVENT = 4,
    RFB_POINTER_EVENT = 5,
    RFB_CLIENT_CUT_TEXT = 6,
    RFB_ENABLE_CONTINUOUS_UPDATES = 150,
    RFB_CLIENT_FENCE = 248,
    RFB_SET_DESKTOP_SIZE = 251,
    RFB_CLIENT_EXTENDED = 255,  // followed by one of:
};
enum RfbExtendedMessage : uint8_t {
    RFB_EXTENDED_KEY_EVENT = 0,  // a key with its scan code
};

enum RfbServerMessage : uint8_t {
    RFB_UPDATE = 0,
    RFB_SET_COLOUR_MAP = 1,
    RFB_BELL = 2,
    RFB_SERVER_CUT_TEXT = 3,
    RFB_END_OF_CONTINUOUS_UPDATES = 150,
    RFB_SERVER_FENCE = 248,
};

enum RfbFence : uint32_t {
    RFB_FENCE_BLOCK_BEFORE = 0x1,
    RFB_FENCE_BLOCK_AFTER = 0x2,
    RFB_FENCE_SYNC_NEXT = 0x4,
    RFB_FENCE_REQUEST = 0x80000000,  // wants an answer
};
inline constexpr size_t RFB_MAX_FENCE_PAYLOAD = 64;

// ---- Encodings -------------------------------------------------------------------------------

enum RfbEncoding : int32_t {
    RFB_RAW = 0,
    RFB_COPY_RECT = 1,
    RFB_TIGHT = 7,
    RFB_ZRLE = 16,

    // Pseudo-encodings tell what the client understands. Those that stand for a rectangle have it
    // described here.
    RFB_JPEG_QUALITY_0 = -32,  // to -23, which is the best
    RFB_JPEG_QUALITY_9 = -23,
    RFB_DESKTOP_SIZE = -223,   // the frame buffer's new size is the rectangle's; no data
    RFB_LAST_RECT = -224,      // ends an update before the announced number of rectangles
    RFB_CURSOR = -239,         // x, y: hot spot. Pixels, then a mask of one bit a pixel
    RFB_COMPRESSION_0 = -256,  // to -247: how hard to try
    RFB_COMPRESSION_9 = -247,
    // x: whether the client's pointer events have positions, as at first; else they have movements.
    RFB_POINTER_MOVEMENT = -257,
    RFB_EXTENDED_KEYS = -258,          // the server takes RFB_EXTENDED_KEY_EVENT; no data
    RFB_LED_STATE = -261,              // a byte: scroll, number and caps lock in bits 0 to 2
    RFB_EXTENDED_DESKTOP_SIZE = -308,  // x: RfbSizeReason, y: RfbSizeStatus, then the screens
    RFB_FENCE = -312,
    RFB_CONTINUOUS_UPDATES = -313,
    RFB_CURSOR_WITH_ALPHA = -314,  // as RFB_CURSOR, with an encoding and R, G, B, A bytes
};

// What a coordinate of a pointer event has when the pointer hasn't moved.
inline constexpr int32_t RFB_NO_MOVEMENT = 0x7FFF;

enum RfbSizeReason : uint16_t {
    RFB_SIZE_BY_SERVER = 0,
    RFB_SIZE_BY_CLIENT = 1,  // this client asked for it
    RFB_SIZE_BY_OTHER_CLIENT = 2,
};
enum RfbSizeStatus : uint16_t {
    RFB_SIZE_OK = 0,
    RFB_SIZE_PROHIBITED = 1,
    RFB_SIZE_NO_RESOURCES = 2,
    RFB_SIZE_INVALID = 3,
    RFB_SIZE_FORWARDED = 4,  // to somebody who may do it later
};
inline constexpr size_t RFB_SCREEN_LENGTH = 16;  // id, x, y, width, height, flags

// ---- ZRLE: the first byte of a tile (RFC 6143, 7.7.6) ------------------------------------------

inline constexpr int32_t RFB_ZRLE_TILE = 64;
enum RfbZrle : uint8_t {
    RFB_ZRLE_RAW = 0,
    RFB_ZRLE_SOLID = 1,
    RFB_ZRLE_MAX_PACKED = 16,  // 2 to 16: colours of a packed palette
    RFB_ZRLE_PLAIN_RLE = 128,
    RFB_ZRLE_PALETTE_RLE = 128,  // plus 2 to 127 colours
};

// ---- Tight: the first byte of a rectangle ------------------------------------------------------

enum RfbTight : uint8_t {
    RFB_TIGHT_RESET_STREAMS = 0x0F,  // a bit for each of the four
    RFB_TIGHT_STREAM_SHIFT = 4,      // bits 4 and 5: which stream the data belong to
    RFB_TIGHT_HAS_FILTER = 0x40,     // a byte RfbTightFilter follows
    RFB_TIGHT_FILL = 0x80,           // one pixel
    RFB_TIGHT_JPEG = 0x90,
};
enum RfbTightFilter : uint8_t {
    RFB_TIGHT_COPY = 0,
    RFB_TIGHT_PALETTE = 1,
    RFB_TIGHT_GRADIENT = 2,
};
inline constexpr size_t RFB_TIGHT_MIN_TO_COMPRESS = 12;  // fewer bytes are sent as they are
inline constexpr int32_t RFB_TIGHT_MAX_WIDTH = 2048;
