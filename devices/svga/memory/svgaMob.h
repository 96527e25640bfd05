// Memory objects ("MOBs"): pieces of guest memory, by number, that hold the guest's surfaces,
// contexts, shaders and commands. An entry of an object table (svgaOTable.h) says where the pages
// of each are.
//
//     const SVGAMobMapping shader = SVGAMob_MapRange(entry.mobid, SVGA_MOB_READ, offset, size);
//     if (!shader) return SVGACmdStatus::Refused;
//     ... shader.Bytes() ...
//
// A mapped object is one piece of the process's memory. Mappings are cached, as it takes long to
// collect the pages, so that a command that names an object again finds it at once. The guest may
// write to the memory at any time: copy what is to be checked.
//
// On the adapter's thread with the user lock held, or while the thread is stopped.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

struct SVGAMobEntry;

void SVGAMob_Init();
void SVGAMob_Exit();

// ---- Access ------------------------------------------------------------------------------------

enum SVGAMobAccess : uint32_t {
    SVGA_MOB_READ = 0x1,
    SVGA_MOB_WRITE = 0x2,
    SVGA_MOB_READ_WRITE = 0x3,
};

struct SVGAMobCached;  // of svgaMob.cc

// A range of an object, while this exists. False in a condition: it couldn't be mapped.
class [[nodiscard]] SVGAMobMapping {
  public:
    SVGAMobMapping() = default;
    SVGAMobMapping(SVGAMobCached* mob, SVGAMobAccess access, std::span<uint8_t> bytes)
        : mob_(mob), access_(access), bytes_(bytes) {}
    SVGAMobMapping(SVGAMobMapping&& other) noexcept
        : mob_(std::exchange(other.mob_, nullptr)), access_(other.access_), bytes_(other.bytes_) {}
    SVGAMobMapping& operator=(SVGAMobMapping&& other) noexcept {
        std::swap(mob_, other.mob_);
        std::swap(access_, other.access_);
        std::swap(bytes_, other.bytes_);
        return *this;
    }
    ~SVGAMobMapping() { Unmap(); }

    explicit operator bool() const { return mob_ != nullptr; }
    std::span<uint8_t> Bytes() const { return bytes_; }
    uint8_t* Data() const { return bytes_.data(); }
    uint32_t Size() const { return static_cast<uint32_t>(bytes_.size()); }
    void Unmap() {
        if (mob_ != nullptr) {
            Release();
        }
    }
    // Leaves a part of it.
    void Narrow(uint32_t offset, uint32_t length) { bytes_ = bytes_.subspan(offset, length); }

  private:
    void Release();

    SVGAMobCached* mob_ = nullptr;
    SVGAMobAccess access_ = SVGA_MOB_READ;
    std::span<uint8_t> bytes_;
};

// The whole object; false for kSVGA3dNoId, one that isn't defined, and one without pages.
SVGAMobMapping SVGAMob_Map(uint32_t mobid, SVGAMobAccess access);
// False, too, unless the object has all of the range.
SVGAMobMapping SVGAMob_MapRange(uint32_t mobid, SVGAMobAccess access, uint32_t offset,
                                uint32_t length);

// Whether the object has the range. True for kSVGA3dNoId and for an object without pages, which can
// be bound but hold nothing.
bool SVGAMob_CoversRange(uint32_t mobid, uint32_t offset, uint32_t length);

// Writes up to 8 bytes when all that the renderer has been told so far is done: see
// SVGAFence_AddEffect. The caller has checked the range.
void SVGAMob_WriteWhenDone(uint32_t mobid, uint32_t offset, uint64_t value, uint32_t length);

// ---- Definition --------------------------------------------------------------------------------

enum class SVGAMobEmpty { Refuse, Allow };
// Whether the guest may define such an object.
bool SVGAMob_ValidateEntry(uint32_t mobid, const SVGAMobEntry& entry, SVGAMobEmpty empty);

// The numbers of the object's pages. Empty when it has none, or when one isn't main memory.
std::vector<uint64_t> SVGAMob_GetPPNList(uint32_t mobid);

// ---- The cache ---------------------------------------------------------------------------------
//
// Mappings that someone holds stay good until they are given up, whatever happens here.

bool SVGAMob_Evict(uint32_t mobid);  // false when it wasn't cached
bool SVGAMob_Trim();                 // drops what nobody uses; false when there was nothing
bool SVGAMob_NeedsTrim();
void SVGAMob_FlushAll();
