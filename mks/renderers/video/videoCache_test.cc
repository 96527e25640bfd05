/*
 * Runs the cache and its pools with pictures that hold no video, and checks which picture a frame
 * gets and when pictures are told, unbound and freed. The fixture's factory numbers pictures in
 * the order they are made, and Decode plays one frame in the order the pool needs: begin,
 * references, target. The tests then compare those numbers, the text in `events` and the count of
 * living pictures.
 */
#include "mks/renderers/video/videoCache.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// These are globals because the factory is a plain function pointer and its lambda can capture
// nothing. The fixture's constructor resets them.
std::string events;
uint32_t numPictures;
uint32_t nextHandle;
// The factory returns null once this many are alive, which plays a host that has run out of
// surfaces.
uint32_t maxPictures;

class TestPicture final : public VideoPicture {
  public:
    explicit TestPicture(uint32_t surface) : VideoPicture(surface) { numPictures++; }
    ~TestPicture() override { numPictures--; }
    void OnUnbind() override { events += "unbind" + std::to_string(handle) + " "; }
    void BeforeReuse() override { events += "reuse" + std::to_string(handle) + " "; }
};

class VideoCacheTest : public testing::Test {
  protected:
    VideoCacheTest() {
        events.clear();
        numPictures = nextHandle = 0;
        maxPictures = 1000;
        cache_ = VideoCache_Create([](const VideoPictureSize&) -> std::unique_ptr<VideoPicture> {
            return numPictures == maxPictures ? nullptr
                                              : std::make_unique<TestPicture>(nextHandle++);
        });
    }
    ~VideoCacheTest() override {
        VideoCache_Destroy(cache_);
        // By now the test's surfaces and pools are gone, so a picture that is left was leaked.
        EXPECT_EQ(numPictures, 0U);
    }

    // A frame that reads the given pictures. -1 when there was no target.
    int Decode(VideoCachePool* pool, VideoCacheSurface* surface, uint32_t index,
               std::initializer_list<uint32_t> references) {
        VideoCachePool_BeginFrame(pool);
        for (const uint32_t reference : references) {
            VideoPicture* picture;
            EXPECT_EQ(VideoCachePool_GetRef(pool, nullptr, reference, &picture),
                      VideoRefStatus::Found);
        }
        const VideoPicture* const picture = VideoCachePool_AcquireTarget(pool, {surface, 0}, index);
        return picture ? static_cast<int>(picture->handle) : -1;
    }

    VideoCache* cache_;
};

constexpr VideoPictureSize kSize = {64, 64};

TEST_F(VideoCacheTest, UsesTheOldestSlotAgain) {
    VideoCachePool* const pool = VideoCachePool_Create(cache_, 4, VideoPoolFill::AtOnce, kSize);
    EXPECT_EQ(VideoCachePool_GetObjects(pool).size(), 4U);
    VideoCacheSurface surfaces[6];
    for (uint32_t i = 0; i < 4; i++) {
        EXPECT_EQ(Decode(pool, &surfaces[i], i, {}), static_cast<int>(i));
    }
    EXPECT_EQ(Decode(pool, &surfaces[1], 1, {}), 1) << "its own again";
    EXPECT_EQ(events, "");
    // The uses so far are 1, 5, 3 and 4 for pictures 0 to 3. Picture 0 is read, so 2 is the oldest
    // left.
    EXPECT_EQ(Decode(pool, &surfaces[4], 4, {0}), 2) << "the oldest that isn't read";
    EXPECT_EQ(events, "reuse2 unbind2 ");
    EXPECT_EQ(VideoCache_Lookup(cache_, {&surfaces[2], 0}), nullptr);
    VideoPicture* picture;
    // Picture 2 now has index 4, and a picture has one index, so its former index finds nothing.
    EXPECT_EQ(VideoCachePool_GetRef(pool, nullptr, 2, &picture), VideoRefStatus::NoPicture);
    EXPECT_EQ(Decode(pool, &surfaces[5], 5, {0, 1, 3, 4}), -1) << "all are read";
    EXPECT_EQ(Decode(pool, &surfaces[5], VIDEO_NO_PICTURE_INDEX, {}), -1);
    VideoCachePool_Destroy(pool);
    EXPECT_NE(VideoCache_Lookup(cache_, {&surfaces[0], 0}), nullptr) << "outlives its decoder";
}

TEST_F(VideoCacheTest, FillsSlotsWhenTheyAreNeeded) {
    VideoCachePool* const pool = VideoCachePool_Create(cache_, 2, VideoPoolFill::OnDemand, kSize);
    VideoCachePool* const other = VideoCachePool_Create(cache_, 2, VideoPoolFill::OnDemand, kSize);
    VideoCacheSurface surfaces[4];
    EXPECT_EQ(numPictures, 0U);
    EXPECT_EQ(Decode(pool, &surfaces[0], 0, {}), 0);
    EXPECT_EQ(Decode(pool, &surfaces[1], 1, {0}), 1);
    // Slot 0 is the first that isn't read, so picture 0 gives way there. Surface 0 still holds it,
    // and its index still finds it, hence NoSlot below instead of NoPicture.
    EXPECT_EQ(Decode(pool, &surfaces[2], 2, {1}), 2);
    EXPECT_NE(VideoCache_Lookup(cache_, {&surfaces[0], 0}), nullptr) << "still bound";
    VideoPicture* picture;
    EXPECT_EQ(VideoCachePool_GetRef(pool, nullptr, 0, &picture), VideoRefStatus::NoSlot);
    EXPECT_EQ(Decode(pool, &surfaces[3], 3, {1, 2}), -1) << "both slots are read";
    // Another decoder takes the picture over, and with it the index.
    EXPECT_EQ(Decode(other, &surfaces[1], 5, {}), 1);
    EXPECT_EQ(VideoCachePool_GetRef(pool, nullptr, 1, &picture), VideoRefStatus::NoPicture);
    // Reading and writing one image takes two pictures.
    EXPECT_EQ(Decode(pool, &surfaces[2], 6, {2}), 3);
    const VideoCacheKey key = {&surfaces[3], 0};
    // Index 6 stays with picture 3 while its image changes from surface 2 to surface 3.
    const VideoPicture* const moved = VideoCachePool_BindRef(pool, key, 6);
    EXPECT_EQ(moved->handle, 3U);
    EXPECT_EQ(VideoCache_Lookup(cache_, key), moved);
    VideoCachePool_Destroy(pool);
    VideoCachePool_Destroy(other);
}

TEST_F(VideoCacheTest, OutlivesSurfacesAndFullHosts) {
    maxPictures = 3;
    // The fourth picture is refused, and the three already made are freed with the pool.
    EXPECT_EQ(VideoCachePool_Create(cache_, 128, VideoPoolFill::AtOnce, kSize), nullptr);
    EXPECT_EQ(numPictures, 0U);
    VideoCachePool* const pool = VideoCachePool_Create(cache_, 3, VideoPoolFill::AtOnce, kSize);
    {
        VideoCacheSurface surface;
        Decode(pool, &surface, 0, {});
        events.clear();
    }
    // Handles run on from the failed pool, so this one begins with 3. The surface's end unbinds
    // the picture, but its slot keeps it alive.
    EXPECT_EQ(events, "unbind3 ");
    EXPECT_EQ(numPictures, 3U);
    VideoCachePool_Destroy(pool);
}

}  // namespace
