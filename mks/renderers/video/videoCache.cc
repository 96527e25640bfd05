/*
 * Links each decoded picture to an image, to a slot and to an index, and deletes it when it has
 * neither image nor slot. The helpers change one link at a time, on both of its sides, and leave
 * freeing to FreeIfUnused, which a caller runs once it has taken a link away. In a frame,
 * VideoCachePool_BeginFrame clears the marks, VideoCachePool_GetRef marks what is read, and
 * VideoCachePool_AcquireTarget then chooses among the unmarked, so references must be named before
 * the target. Pools point into the cache and must go before it.
 */
#include "mks/renderers/video/videoCache.h"

#include <algorithm>
#include <array>
#include <functional>
#include <unordered_map>

namespace {

struct KeyHash {
    size_t operator()(const VideoCacheKey& key) const {
        // The shift binds tighter than the xor, so it's the slice's hash that moves up by one bit.
        // Keys that still collide are told apart by their operator==.
        return std::hash<const void*>()(key.surface) ^ std::hash<uint32_t>()(key.slice) << 1;
    }
};

constexpr uint32_t kNone = UINT32_MAX;

}  // namespace

// Lives while it is bound or has a slot.
struct VideoCacheEntry {
    VideoCache* cache;
    VideoPictureSize size;
    std::unique_ptr<VideoPicture> picture;
    VideoCacheKey key;  // without a surface while it is unbound
    // Together with `slot` it mirrors pool->slots[slot]. Both sides change together in EnterSlot
    // and LeaveSlot.
    VideoCachePool* slotPool = nullptr;
    uint32_t slot = kNone;
    VideoCachePool* indexPool = nullptr;  // may be another decoder's
    uint32_t index = kNone;
    // The pool's numUses when this was last a target, or 0 if it hasn't been one. Being read as a
    // reference doesn't change it.
    uint64_t lastUse = 0;
    bool isInUse = false;  // by the frame that is being decoded
};

struct VideoCache {
    VideoPictureFactory create;
    // Holds one entry for an image. Removing an entry from here doesn't delete it, as a slot may
    // still hold it.
    std::unordered_map<VideoCacheKey, VideoCacheEntry*, KeyHash> bound;
};

struct VideoCachePool {
    VideoCache* cache;
    VideoPictureSize size;
    VideoPoolFill fill;
    uint64_t numUses = 0;
    std::vector<VideoCacheEntry*> slots;
    // It ends just before VIDEO_NO_PICTURE_INDEX, so the bounds check on an index also turns that
    // value away.
    std::array<VideoCacheEntry*, VIDEO_NO_PICTURE_INDEX> byIndex = {};
};

namespace {

// The new entry has no image, slot or index yet. Whoever calls this must give it a slot or an
// image, or nothing will find it to free it.
VideoCacheEntry* CreateEntry(VideoCache* cache, const VideoPictureSize& size) {
    std::unique_ptr<VideoPicture> picture = cache->create(size);
    return picture
               ? new VideoCacheEntry{.cache = cache, .size = size, .picture = std::move(picture)}
               : nullptr;
}

void DropIndex(VideoCacheEntry* entry) {
    if (entry->indexPool) {
        entry->indexPool->byIndex[entry->index] = nullptr;
        entry->indexPool = nullptr;
        entry->index = kNone;
    }
}

// Keeps the table one to one: the index leaves the picture that had it, and the picture leaves the
// index it had, even in another pool's table.
void SetIndex(VideoCachePool* pool, uint32_t index, VideoCacheEntry* entry) {
    if (pool->byIndex[index] == entry) {
        return;
    }
    if (pool->byIndex[index]) {
        DropIndex(pool->byIndex[index]);
    }
    DropIndex(entry);
    pool->byIndex[index] = entry;
    entry->indexPool = pool;
    entry->index = index;
}

// An index alone doesn't keep a picture alive. It is dropped before the delete, so that no pool's
// table is left with a pointer to a freed entry.
void FreeIfUnused(VideoCacheEntry* entry) {
    if (!entry->key.surface && !entry->slotPool) {
        DropIndex(entry);
        delete entry;
    }
}

// Leaves the entry, which its caller binds again or frees if it is unused.
void Unbind(VideoCacheEntry* entry) {
    // The picture hears of it while the key is still set. The key is cleared last because both the
    // surface's list and the map are searched with it.
    if (entry->key.surface) {
        entry->picture->OnUnbind();
        std::erase(entry->key.surface->entries, entry);
        entry->cache->bound.erase(entry->key);
        entry->key = {};
    }
}

// The image must have no other entry by now: the map would silently take the new one, while the
// old kept the same key and would later erase this binding.
void Bind(VideoCacheEntry* entry, const VideoCacheKey& key) {
    entry->cache->bound[key] = entry;
    entry->key = key;
    key.surface->entries.push_back(entry);
}

VideoCacheEntry* Find(const VideoCache& cache, const VideoCacheKey& key) {
    const auto found = cache.bound.find(key);
    return found == cache.bound.end() ? nullptr : found->second;
}

// The mark goes too, since it belongs to the frame of the pool that is left. The image and the
// index stay.
void LeaveSlot(VideoCacheEntry* entry) {
    if (entry->slotPool) {
        entry->slotPool->slots[entry->slot] = nullptr;
        entry->slotPool = nullptr;
        entry->slot = kNone;
        entry->isInUse = false;
    }
}

void EnterSlot(VideoCachePool* pool, uint32_t slot, VideoCacheEntry* entry) {
    pool->slots[slot] = entry;
    entry->slotPool = pool;
    entry->slot = slot;
}

// The entry to decode into, of a pool that has all it will ever have. `bound` has the key, if any.
VideoCacheEntry* ChooseEntry(VideoCachePool* pool, VideoCacheEntry* bound) {
    // An image is decoded into its own picture again, unless this frame reads that picture: it
    // would then be overwritten while it is a reference.
    if (bound && !bound->isInUse && bound->slotPool == pool) {
        return bound;
    }
    VideoCacheEntry* oldest = nullptr;
    for (VideoCacheEntry* const entry : pool->slots) {
        // Slots that haven't been a target have 0 and win over used ones, and a tie goes to the
        // lowest slot. If slots 0 to 3 were used as 1 to 4 and slot 1 again as 5, then with slot 0
        // being read the choice is slot 2, with 3.
        if (!entry->isInUse && (!oldest || entry->lastUse < oldest->lastUse)) {
            oldest = entry;
        }
    }
    return oldest;
}

// The same, of one that makes them when they are needed.
VideoCacheEntry* ChooseOrCreateEntry(VideoCachePool* pool, VideoCacheEntry* bound) {
    if (bound && !bound->isInUse && bound->slotPool == pool) {
        return bound;
    }
    // This takes the first slot that is empty or unread, without regard to age.
    const auto free = std::ranges::find_if(
        pool->slots, [](const VideoCacheEntry* entry) { return !entry || !entry->isInUse; });
    if (free == pool->slots.end()) {
        return nullptr;
    }
    // The image's own picture can serve, also if another decoder has it, unless this frame reads
    // it.
    const bool isRead = bound && bound->slotPool == pool && bound->isInUse;
    const bool canReuse = bound && !isRead && bound->size == pool->size;
    // The picture is made before the slot is cleared, so a host that refuses leaves the slot with
    // what it had.
    VideoCacheEntry* const entry = canReuse ? bound : CreateEntry(pool->cache, pool->size);
    if (!entry) {
        return nullptr;
    }
    // The old picture lives on without a slot if an image is bound to it, and is deleted
    // otherwise. It can't be `entry`: an unread one of this pool was returned above, and a read
    // one isn't reused.
    if (VideoCacheEntry* const old = *free) {
        LeaveSlot(old);
        FreeIfUnused(old);
    }
    // Takes the picture out of another decoder's slot, which becomes empty. A new one has no slot
    // to leave.
    LeaveSlot(entry);
    EnterSlot(pool, static_cast<uint32_t>(free - pool->slots.begin()), entry);
    return entry;
}

}  // namespace

// ---- The cache --------------------------------------------------------------------------------

VideoCacheSurface::~VideoCacheSurface() { VideoCache_UnbindSurface(this); }

VideoCache* VideoCache_Create(VideoPictureFactory create) { return new VideoCache{create, {}}; }

void VideoCache_Destroy(VideoCache* cache) {
    // Unbind takes the entry out of the map, which ends the loop. An entry that still had a slot
    // would outlast it.
    while (cache && !cache->bound.empty()) {
        VideoCacheEntry* const entry = cache->bound.begin()->second;
        Unbind(entry);
        FreeIfUnused(entry);
    }
    delete cache;
}

VideoPicture* VideoCache_Lookup(const VideoCache* cache, const VideoCacheKey& key) {
    const VideoCacheEntry* const entry = Find(*cache, key);
    return entry ? entry->picture.get() : nullptr;
}

void VideoCache_UnbindSurface(VideoCacheSurface* surface) {
    // Unbind erases the entry from this list, so the end is looked up afresh each time instead of
    // iterating.
    while (!surface->entries.empty()) {
        VideoCacheEntry* const entry = surface->entries.back();
        Unbind(entry);
        FreeIfUnused(entry);
    }
}

// ---- Pools ------------------------------------------------------------------------------------

VideoCachePool* VideoCachePool_Create(VideoCache* cache, uint32_t numSlots, VideoPoolFill fill,
                                      const VideoPictureSize& size) {
    auto* const pool = new VideoCachePool{.cache = cache, .size = size, .fill = fill};
    // Asking for 0 gives 1 slot, and asking for 128 gives 127.
    pool->slots.resize(std::clamp(numSlots, 1U, VIDEO_POOL_MAX_SLOTS));
    for (uint32_t slot = 0; fill == VideoPoolFill::AtOnce && slot < pool->slots.size(); slot++) {
        VideoCacheEntry* const entry = CreateEntry(cache, size);
        if (!entry) {
            // The slots not yet reached are null, which the destruction skips, so a half-filled
            // pool can be handed to it.
            VideoCachePool_Destroy(pool);
            return nullptr;
        }
        EnterSlot(pool, slot, entry);
    }
    return pool;
}

void VideoCachePool_Destroy(VideoCachePool* pool) {
    if (!pool) {
        return;
    }
    // This can't be left to the slots: a picture that lost its slot may still have an index here,
    // and would keep a pointer to the deleted pool.
    for (VideoCacheEntry* const entry : pool->byIndex) {
        if (entry) {
            DropIndex(entry);
        }
    }
    // Goes through a copy, because LeaveSlot writes to the pool's own list. Pictures bound to an
    // image survive the pool.
    for (VideoCacheEntry* const entry : std::vector(pool->slots)) {
        if (entry) {
            LeaveSlot(entry);
            FreeIfUnused(entry);
        }
    }
    delete pool;
}

std::vector<VideoPicture*> VideoCachePool_GetObjects(const VideoCachePool* pool) {
    std::vector<VideoPicture*> pictures;
    for (const VideoCacheEntry* const entry : pool->slots) {
        if (entry) {
            pictures.push_back(entry->picture.get());
        }
    }
    return pictures;
}

void VideoCachePool_BeginFrame(VideoCachePool* pool) {
    for (VideoCacheEntry* const entry : pool->slots) {
        if (entry) {
            entry->isInUse = false;
        }
    }
}

VideoRefStatus VideoCachePool_GetRef(VideoCachePool* pool, const VideoCacheKey* key, uint32_t index,
                                     VideoPicture** picture) {
    *picture = nullptr;
    VideoCacheEntry* const entry = index < pool->byIndex.size() ? pool->byIndex[index] : nullptr;
    if (!entry) {
        return VideoRefStatus::NoPicture;
    }
    // The picture is still bound to an image, but its slot went to another, so the decoder can't
    // refer to it.
    if (!entry->slotPool) {
        return VideoRefStatus::NoSlot;
    }
    entry->isInUse = true;
    *picture = entry->picture.get();
    // A differing image is reported but doesn't stop the frame: the picture found by index is
    // returned and marked all the same.
    const VideoCacheEntry* const bound = key ? Find(*pool->cache, *key) : nullptr;
    return bound && bound != entry ? VideoRefStatus::OtherImage : VideoRefStatus::Found;
}

VideoPicture* VideoCachePool_BindRef(VideoCachePool* pool, const VideoCacheKey& key,
                                     uint32_t index) {
    VideoCacheEntry* const entry = index < pool->byIndex.size() ? pool->byIndex[index] : nullptr;
    if (!entry) {
        return nullptr;
    }
    VideoCacheEntry* const bound = Find(*pool->cache, key);
    // The picture moves with its contents and keeps slot and index. What the image had before is
    // unbound first, as an image has one entry, and is freed if no slot holds it.
    if (bound != entry) {
        if (bound) {
            Unbind(bound);
            FreeIfUnused(bound);
        }
        Unbind(entry);
        Bind(entry, key);
    }
    return entry->picture.get();
}

VideoPicture* VideoCachePool_AcquireTarget(VideoCachePool* pool, const VideoCacheKey& key,
                                           uint32_t index) {
    // Checked before anything is chosen, so a frame without a usable index changes no binding and
    // no slot.
    if (index >= pool->byIndex.size()) {
        return nullptr;
    }
    VideoCacheEntry* const bound = Find(*pool->cache, key);
    VideoCacheEntry* const target = pool->fill == VideoPoolFill::AtOnce
                                        ? ChooseEntry(pool, bound)
                                        : ChooseOrCreateEntry(pool, bound);
    if (!target) {
        return nullptr;
    }
    target->isInUse = true;
    if (target != bound) {
        // BeforeReuse comes first, while the old contents and the old image are both still there
        // to be copied.
        if (target->key.surface) {
            target->picture->BeforeReuse();
            Unbind(target);
        }
        // When the frame reads the image's former picture, that one loses its image here but keeps
        // its slot and index, and so lasts through the decoding.
        if (bound) {
            Unbind(bound);
            FreeIfUnused(bound);
        }
        Bind(target, key);
    }
    SetIndex(pool, index, target);
    // Counting starts at 1, which keeps a used picture apart from the 0 of an unused one.
    target->lastUse = ++pool->numUses;
    return target->picture.get();
}
