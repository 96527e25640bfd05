// Pictures that the host's video decoder has made, by the guest surface that each belongs to.
//
// A decoder writes into surfaces of the host's own kind. The guest knows a picture in two ways: by
// the image of its surface where it is to appear, and, inside one decoder, by a small index. A
// cache finds it by the image, the pool of a decoder by its index. A pool has a fixed number of
// slots and uses their pictures again, oldest first.
//
//     pool = VideoCachePool_Create(cache, config.numRenderTargets, VideoPoolFill::AtOnce, size);
//     VideoCachePool_BeginFrame(pool);
//     VideoCachePool_GetRef(pool, nullptr, index, &picture);  // for each reference
//     picture = VideoCachePool_AcquireTarget(pool, {&surface.video, slice}, index);
//
// A picture lives while a pool's slot holds it or an image is bound to it. Everything runs on the
// thread that calls the renderer, under its caller's locks.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

struct VideoCache;
struct VideoCacheEntry;
struct VideoCachePool;

// Part of each renderer surface that pictures can be decoded into. Its end unbinds them.
struct VideoCacheSurface {
    explicit VideoCacheSurface(uint32_t id = UINT32_MAX) : sid(id) {}
    VideoCacheSurface(const VideoCacheSurface&) = delete;
    VideoCacheSurface& operator=(const VideoCacheSurface&) = delete;
    ~VideoCacheSurface();

    uint32_t sid;                           // the renderer surface
    std::vector<VideoCacheEntry*> entries;  // the cache's
};

// An image: the surface and its array slice or face.
struct VideoCacheKey {
    VideoCacheSurface* surface = nullptr;
    uint32_t slice = 0;
    bool operator==(const VideoCacheKey&) const = default;
};

struct VideoPictureSize {
    uint32_t width;
    uint32_t height;
    bool operator==(const VideoPictureSize&) const = default;
};

// A surface of the host's decoder, always 4:2:0. Each renderer derives what else it keeps of one,
// and frees it in the destructor.
class VideoPicture {
  public:
    explicit VideoPicture(uint32_t surface) : handle(surface) {}
    VideoPicture(const VideoPicture&) = delete;
    VideoPicture& operator=(const VideoPicture&) = delete;
    virtual ~VideoPicture() = default;

    const uint32_t handle;  // a VASurfaceID or VdpVideoSurface

    // The decoder is about to write a picture for the image `key`, or has done so.
    virtual void BeforeDecode(const VideoCacheKey& /*key*/) {}
    virtual void AfterDecode(const VideoCacheKey& /*key*/) {}
    virtual void BeforeReference() {}  // the decoder is about to read it
    virtual void OnUnbind() {}         // it no longer belongs to its image
    // It is about to be written for another image, and then unbound. Whoever still needs the
    // picture copies it now.
    virtual void BeforeReuse() {}
};

// Null when the host has no surface to give.
using VideoPictureFactory = std::unique_ptr<VideoPicture> (*)(const VideoPictureSize& size);

// ---- The cache --------------------------------------------------------------------------------

VideoCache* VideoCache_Create(VideoPictureFactory create);
// Its pools are destroyed before. Null is allowed.
void VideoCache_Destroy(VideoCache* cache);
VideoPicture* VideoCache_Lookup(const VideoCache* cache, const VideoCacheKey& key);  // or null
void VideoCache_UnbindSurface(VideoCacheSurface* surface);

// ---- Pools ------------------------------------------------------------------------------------

inline constexpr uint32_t VIDEO_POOL_MAX_SLOTS = 127;
// An index of the guest's; the last value means no picture.
inline constexpr uint32_t VIDEO_NO_PICTURE_INDEX = 127;

enum class VideoPoolFill { AtOnce, OnDemand };
// From 1 to VIDEO_POOL_MAX_SLOTS slots, whatever is asked for. Null when the host can't fill them.
VideoCachePool* VideoCachePool_Create(VideoCache* cache, uint32_t numSlots, VideoPoolFill fill,
                                      const VideoPictureSize& size);
void VideoCachePool_Destroy(VideoCachePool* pool);  // null is allowed
// The pictures in the slots, for a decoder that must know them from the start.
std::vector<VideoPicture*> VideoCachePool_GetObjects(const VideoCachePool* pool);

// Forgets which pictures the last frame used.
void VideoCachePool_BeginFrame(VideoCachePool* pool);

enum class VideoRefStatus : uint32_t {
    Found = 0,
    OtherImage = 1,  // found, but the image `key` is bound to another picture
    NoPicture = 2,   // nothing has that index
    NoSlot = 3,      // it has lost its slot
};
// A reference picture, which then isn't overwritten by this frame. `key` may be null. *picture is
// null unless it was found.
VideoRefStatus VideoCachePool_GetRef(VideoCachePool* pool, const VideoCacheKey* key, uint32_t index,
                                     VideoPicture** picture);
// Binds the picture with that index to another image, and returns it; null when there is none.
VideoPicture* VideoCachePool_BindRef(VideoCachePool* pool, const VideoCacheKey& key,
                                     uint32_t index);
// The picture that the frame is decoded into. Null when the frame uses all slots, or the host has
// no more surfaces, and for VIDEO_NO_PICTURE_INDEX.
VideoPicture* VideoCachePool_AcquireTarget(VideoCachePool* pool, const VideoCacheKey& key,
                                           uint32_t index);
