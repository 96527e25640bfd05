// XvBA, the video decoder of some older drivers, which is loaded when a renderer wants it.
//
// Its library comes without a header, so its records are here. Each begins with its own size. The
// handles are pointers into the library. On the thread that calls the renderer, under its caller's
// locks.
#pragma once

#include "mks/x11/mksXlib.h"  // before the library's own types

#include <cstdint>
#include <memory>

#include "mks/renderers/video/videoRenderer.h"

inline constexpr int XVBA_SUCCESS = 0;

struct XVBAHandleInput {  // of a context or session
    uint32_t size;
    void* handle;
};
struct XVBAHandleOutput {
    uint32_t size;
    void* handle;
};
static_assert(sizeof(XVBAHandleInput) == 16 && sizeof(XVBAHandleOutput) == 16);

struct XVBACreateContextInput {
    uint32_t size;
    Display* display;
    XID drawable;
};
static_assert(sizeof(XVBACreateContextInput) == 24);

struct XVBASessionInfo {
    uint32_t size;
    uint32_t capabilitiesSize;  // of what XVBAGetCapDecode writes
    uint32_t reserved[2];
};
static_assert(sizeof(XVBASessionInfo) == 16);

struct XVBADecodeCapability {
    uint32_t size;
    uint32_t id;
    uint32_t flags;
    uint32_t surfaceType;
};
static_assert(sizeof(XVBADecodeCapability) == 16);
enum XVBACapabilityNumber : uint32_t {
    XVBA_H264 = 0x100,
    XVBA_H264_HIGH = 3,  // flags
};
inline constexpr uint32_t XVBA_NV12 = 'N' | 'V' << 8 | '1' << 16 | '2' << 24;
inline constexpr uint32_t XVBA_AYUV = 'A' | 'Y' << 8 | 'U' << 16 | 'V' << 24;
inline constexpr uint32_t XVBA_ARGB = 'A' | 'R' << 8 | 'G' << 16 | 'B' << 24;

struct XVBACapabilityList {  // followed by `count` capabilities
    uint32_t size;
    uint32_t count;
};

struct XVBACreateDecodeInput {
    uint32_t size;
    uint32_t width;
    uint32_t height;
    void* context;
    const XVBADecodeCapability* capability;
};
static_assert(sizeof(XVBACreateDecodeInput) == 32);

struct XVBACreateSurfaceInput {
    uint32_t size;
    void* session;
    uint32_t width;
    uint32_t height;
    uint32_t type;
};
static_assert(sizeof(XVBACreateSurfaceInput) == 32);

struct XVBAStartPictureInput {
    uint32_t size;
    void* session;
    void* surface;
};
static_assert(sizeof(XVBAStartPictureInput) == 24);

enum XVBABufferType : uint32_t {
    XVBA_BUFFER_PICTURE = 1,
    XVBA_BUFFER_DATA = 2,
    XVBA_BUFFER_CONTROL = 3,
    XVBA_BUFFER_MATRICES = 4,
};
struct XVBACreateBuffersInput {
    uint32_t size;
    void* session;
    uint32_t type;
    uint32_t count;
};
static_assert(sizeof(XVBACreateBuffersInput) == 24);

struct XVBABuffer {  // the library's
    uint32_t size;
    uint32_t type;
    uint32_t capacity;
    void* data;
    uint32_t dataSize;
    uint32_t dataOffset;
};

struct XVBABuffersInput {
    uint32_t size;
    void* session;
    uint32_t count;
    XVBABuffer** buffers;
};
static_assert(sizeof(XVBABuffersInput) == 32);

struct XVBASyncSurfaceInput {
    uint32_t size;
    void* session;
    void* surface;
    uint32_t query;
};
static_assert(sizeof(XVBASyncSurfaceInput) == 32);
struct XVBASyncSurfaceOutput {
    uint32_t size;
    uint32_t status;
    uint32_t reserved[3];
};
static_assert(sizeof(XVBASyncSurfaceOutput) == 20);
inline constexpr uint32_t XVBA_QUERY_STATUS = 1;
inline constexpr uint32_t XVBA_PENDING = 1;

struct XVBAGetSurfaceInput {
    uint32_t size;
    void* session;
    void* surface;
    void* pixels;
    uint32_t pitch;
    uint32_t width;
    uint32_t height;
    struct {
        uint32_t size;
        uint32_t type;
        uint32_t flag;
    } target;
    uint32_t reserved[4];
};
static_assert(sizeof(XVBAGetSurfaceInput) == 72);

struct XVBASharedSurfaceInput {
    uint32_t size;
    void* session;
    void* context;  // of GLX
    uint32_t texture;
};
static_assert(sizeof(XVBASharedSurfaceInput) == 32);

struct XVBATransferSurfaceInput {
    uint32_t size;
    void* session;
    void* src;
    void* dst;
    uint32_t flags;
    uint32_t reserved[4];
};
static_assert(sizeof(XVBATransferSurfaceInput) == 56);

struct XVBAFunctions {
#define XVBA_FUNCTION(name, ...) int (*name)(__VA_ARGS__);
#include "mks/renderers/video/xvbaFunctions.inc"
#undef XVBA_FUNCTION
    Display* display;
    bool isLoaded;
};
extern XVBAFunctions xvba_funcs;

void XVBA_Load();
void XVBA_Unload();
// On the rendering display. False when the driver is too old.
[[nodiscard]] bool XVBA_Init();
// Answers a question of VideoCapability (videoDecoder.h).
uint32_t XVBA_GetVideoCaps(uint32_t capability);

// ---- Decoding ---------------------------------------------------------------------------------

// A decoded picture. It stays until its image's next one, or the decoder's end.
struct XVBAPicture {
    void* session;
    void* surface;
    VideoPictureSize size;  // the decoder's; the guest's image may have another
};

// What a renderer does with the pictures. The functions may be null.
struct XVBARenderer {
    void (*OnDecoded)(const VideoCacheKey& key, const XVBAPicture& picture);
    // The picture goes. Its image may have gone before: only the key's address counts.
    void (*OnDestroy)(const VideoCacheKey& key, const XVBAPicture& picture);
};
// The cache isn't used. See VAAPI_CreateDecoder.
std::unique_ptr<VideoDecoder> XVBA_CreateDecoder(const VideoDecoderConfig& config,
                                                 const XVBARenderer& renderer);

// The back-end of such a renderer:
//
//     const BasicVideoBackend basicVideo = {.host = XVBA_MakeBackend<kRenderer>("BXVBA"), ...};
//
// Each renderer needs a name of its own, also where it is private to its file: GCC 14 takes the
// lambdas below for the same if their renderers have the same name.
template <const XVBARenderer& kRenderer>
constexpr VideoBackend XVBA_MakeBackend(const char* name) {
    return {
        .name = name,
        .needsLongSlices = false,
        .Start = XVBA_Init,
        .Stop = [] {},
        .createPicture = nullptr,
        .CreateDecoder =
            [](const VideoDecoderConfig& config) { return XVBA_CreateDecoder(config, kRenderer); },
    };
}

// Copies a picture into a texture that GL has. False when the driver can't, or the sizes differ.
[[nodiscard]] bool XVBA_CopyToTexture(const XVBAPicture& picture, void* glContext, uint32_t texture,
                                      const VideoPictureSize& textureSize);
