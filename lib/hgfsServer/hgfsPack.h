// Packets of the shared-folder protocol as records, for both of its ends: the server reads requests
// and writes replies, the file copy the other way round. The numbers are in hgfsProto.h.
//
// Requests are outside input. The reader copies each field once and never leaves its bytes; what an
// operation's function returns has been checked to lie inside the packet.
#pragma once

#include <time.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "lib/hgfsServer/hgfsProto.h"

// Whether a name's bytes are followed by a NUL that must be in the packet too.
enum class HgfsNameEnd { Nul, Packet };

// A file as requests name it. `name` lies in the packet and is empty in the handle form.
struct HgfsFileName {
    std::string_view name;
    uint32_t caseType = 0;
    uint32_t handle = 0;
    bool byHandle = false;
};

struct HgfsAttr {
    uint64_t mask = 0;  // of HgfsAttrMask
    uint32_t type = HGFS_TYPE_REGULAR;
    uint64_t size = 0;
    uint64_t creationTime = 0;  // times as on the wire
    uint64_t accessTime = 0;
    uint64_t writeTime = 0;
    uint64_t changeTime = 0;
    std::array<uint8_t, 4> perms = {};  // special, owner, group, other
    uint64_t flags = 0;
    uint64_t allocationSize = 0;
    uint32_t userId = 0;
    uint32_t groupId = 0;
    uint64_t fileId = 0;
    uint32_t volumeId = 0;
    uint32_t effectivePerms = 0;
};

// Takes fields off the front of a packet. Once one isn't there, Ok() is false and all that follows
// reads as 0.
class HgfsReader {
  public:
    explicit HgfsReader(std::span<const uint8_t> bytes) : left_(bytes) {}

    template <typename T>
    T Take() {
        uint8_t raw[sizeof(T)] = {};
        const std::span<const uint8_t> from = Bytes(sizeof(T));
        std::copy(from.begin(), from.end(), raw);
        T value = 0;
        for (size_t i = 0; i < sizeof(T); i++) {
            value = static_cast<T>(value | static_cast<T>(static_cast<T>(raw[i]) << (8 * i)));
        }
        return value;
    }
    std::span<const uint8_t> Bytes(size_t count);
    void Skip(size_t count) { Bytes(count); }
    // u32 length, the bytes, NUL.
    HgfsFileName ShortName(HgfsNameEnd end = HgfsNameEnd::Nul);
    // u32 length, u32 flags (1: by handle), u32 case type, u32 handle, the bytes, NUL.
    HgfsFileName LongName(HgfsNameEnd end = HgfsNameEnd::Nul);
    HgfsAttr AttrV1();  // 45 bytes
    HgfsAttr AttrV2();  // 104 bytes
    size_t Left() const { return left_.size(); }
    bool Ok() const { return ok_; }

  private:
    std::string_view NameBytes(size_t length, HgfsNameEnd end);

    std::span<const uint8_t> left_;
    bool ok_ = true;
};

// Appends fields to a packet.
class HgfsWriter {
  public:
    explicit HgfsWriter(std::vector<uint8_t>* out) : out_(out) {}

    template <typename T>
    HgfsWriter& Put(T value) {
        for (size_t i = 0; i < sizeof(T); i++) {
            out_->push_back(static_cast<uint8_t>(value >> (8 * i)));
        }
        return *this;
    }
    HgfsWriter& Zeros(size_t count);
    HgfsWriter& Text(std::string_view text);
    HgfsWriter& ShortName(std::string_view name);
    HgfsWriter& LongName(const HgfsFileName& name);
    HgfsWriter& AttrV1(const HgfsAttr& attr);
    HgfsWriter& AttrV2(const HgfsAttr& attr);

  private:
    std::vector<uint8_t>* out_;
};

// Times on the wire count 100 ns from 1601. A value before 1970 has no host time.
uint64_t HgfsTimeToWire(const timespec& time);
std::optional<timespec> HgfsTimeFromWire(uint64_t time);

// What replies tell of an errno value or one of the server's own errors.
HgfsStatusCode HgfsStatusOfError(int error);

struct HgfsHeader {
    bool isV4 = false;
    uint64_t sessionId = HGFS_NO_SESSION;  // V4 only
    uint32_t requestId = 0;
    uint32_t operation = 0;
    std::span<const uint8_t> payload;
};
// 0, EPROTO for a malformed V4 header, or HGFS_INTERNAL_ERROR for a packet that gets no reply.
[[nodiscard]] int HgfsUnpackHeaderV4(std::span<const uint8_t> packet, HgfsHeader* header);

// How many bytes of a reply come before its payload. The payload of V1 and V2 includes the header.
size_t HgfsReplyHeaderSize(const HgfsHeader& request);
// Writes the header of a reply whose payload has `payloadSize` bytes; false when it doesn't fit.
[[nodiscard]] bool HgfsPackReplyHeader(const HgfsHeader& request, int error, size_t payloadSize,
                                       std::span<uint8_t> reply);

struct HgfsOpenRequest {
    uint64_t mask = 0;  // of HgfsOpenMask
    uint32_t mode = 0;
    uint32_t flags = 0;
    std::array<uint8_t, 4> perms = {};
    uint32_t desiredAccess = 0;
    uint32_t shareAccess = 0;
    HgfsFileName file;
};
struct HgfsReadRequest {
    uint32_t handle = 0;
    uint64_t offset = 0;
    uint32_t size = 0;
};
struct HgfsWriteRequest {
    uint32_t handle = 0;
    uint8_t flags = 0;
    uint64_t offset = 0;
    uint32_t size = 0;
    std::span<const uint8_t> data;  // empty for the fast form
};
struct HgfsSearchReadRequest {
    uint32_t mask = ~0u;  // of the V4 entry's fields
    uint32_t flags = 0;
    uint32_t handle = 0;
    uint32_t maxSize = 0;
    uint32_t index = 0;
};
// Get attributes, delete, search open and volume information.
struct HgfsNameRequest {
    uint64_t hints = 0;
    HgfsFileName file;
};
struct HgfsSetAttrRequest {
    uint64_t hints = 0;
    HgfsAttr attr;
    HgfsFileName file;
};
struct HgfsCreateDirRequest {
    uint64_t mask = 0;  // of HgfsCreateDirMask
    std::array<uint8_t, 4> perms = {};
    HgfsFileName file;
};
// Rename, and a symbolic link at `from` that leads to `to`.
struct HgfsTwoNamesRequest {
    uint64_t hints = 0;
    HgfsFileName from;
    HgfsFileName to;
};
struct HgfsSessionRequest {
    uint32_t maxPacketSize = 0;
    uint32_t flags = 0;
};

// Each takes every operation of its family, and returns nothing for a payload that is too short.
std::optional<HgfsOpenRequest> HgfsUnpackOpen(const HgfsHeader& header);
std::optional<HgfsReadRequest> HgfsUnpackRead(const HgfsHeader& header);
std::optional<HgfsWriteRequest> HgfsUnpackWrite(const HgfsHeader& header);
std::optional<uint32_t> HgfsUnpackClose(const HgfsHeader& header);  // of files and searches
std::optional<HgfsSearchReadRequest> HgfsUnpackSearchRead(const HgfsHeader& header);
std::optional<HgfsNameRequest> HgfsUnpackSearchOpen(const HgfsHeader& header);
std::optional<HgfsNameRequest> HgfsUnpackGetAttr(const HgfsHeader& header);
std::optional<HgfsNameRequest> HgfsUnpackDelete(const HgfsHeader& header);
std::optional<HgfsNameRequest> HgfsUnpackQueryVolume(const HgfsHeader& header);
std::optional<HgfsSetAttrRequest> HgfsUnpackSetAttr(const HgfsHeader& header);
std::optional<HgfsCreateDirRequest> HgfsUnpackCreateDir(const HgfsHeader& header);
std::optional<HgfsTwoNamesRequest> HgfsUnpackRename(const HgfsHeader& header);
std::optional<HgfsTwoNamesRequest> HgfsUnpackCreateSymlink(const HgfsHeader& header);
std::optional<HgfsSessionRequest> HgfsUnpackCreateSession(const HgfsHeader& header);

struct HgfsEntry {
    uint32_t index = 0;
    HgfsAttr attr;
    std::string name;  // empty at the end of the directory
};
// Appends one directory entry in the form of `operation`, one of the four search reads, when it
// fits in `space` bytes. V4 entries begin at multiples of 8; `previous` is where the last one
// begins, which is told of the new one. Returns false when it doesn't fit. The entry that ends a
// directory has no bytes in V4.
[[nodiscard]] bool HgfsPackSearchReadReplyRecord(uint32_t operation, const HgfsEntry& entry,
                                                 size_t space, std::optional<size_t>* previous,
                                                 std::vector<uint8_t>* out);
