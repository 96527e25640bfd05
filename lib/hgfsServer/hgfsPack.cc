/*
 * Translates between the bytes of HGFS packets and the structures that the server works with.
 * HgfsUnpackHeaderV4 comes first: it tells the forms of header apart and finds the payload, from
 * which the unpacking function of the operation takes its fields in the order they have in the
 * packet. A reader that has run out of bytes stays failed, so one question at the end covers the
 * fields before it, and a short packet gives no request. Replies go the other way through
 * HgfsWriter, which appends to a vector; their header is packed apart from the payload.
 */
#include "lib/hgfsServer/hgfsPack.h"

#include <errno.h>

#include <algorithm>

#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"

namespace {

constexpr uint32_t NAME_BY_HANDLE = 1;
// A tick is 100 nanoseconds.
constexpr uint64_t TICKS_PER_SECOND = 10'000'000;
// The 11,644,473,600 seconds between the two years, in ticks.
constexpr uint64_t TICKS_1601_TO_1970 = 0x19DB1DED53E8000;

// Goes by the number alone, so operations that came after V3 count as well. Whether the packet has
// a V4 header is another matter: HgfsHeader::isV4.
bool IsV3(uint32_t operation) { return operation >= HGFS_OP_OPEN_V3; }

// A reader of the payload behind the header that V1 and V2 keep in it.
HgfsReader PayloadReader(const HgfsHeader& header) {
    // Without a V4 header, the payload of a V1 or V2 operation is the whole packet, as
    // HgfsUnpackHeaderV4 leaves it, so the fields start behind the old header.
    HgfsReader reader(header.payload);
    reader.Skip(IsV3(header.operation) ? 0 : HGFS_OLD_HEADER_SIZE);
    return reader;
}

// Gives the request only if no read before it has failed. Fields taken after a failure mean
// nothing, so they mustn't be used without this check.
template <typename T>
std::optional<T> IfOk(const HgfsReader& reader, const T& request) {
    return reader.Ok() ? std::optional<T>(request) : std::nullopt;
}

// Bytes 1 to 3 are the rights of owner, group and others, the order on which IsReadOnly relies. V1
// has just the byte of the owner, which goes to index 1.
std::array<uint8_t, 4> TakePerms(HgfsReader* reader) {
    std::array<uint8_t, 4> perms;
    for (uint8_t& bits : perms) {
        bits = reader->Take<uint8_t>();
    }
    return perms;
}

// The V2 form of a name that can be a handle: the handle has a field of its own before the name.
HgfsFileName TakeHandleOrName(HgfsReader* reader, bool byHandle) {
    HgfsFileName file;
    // The field is there in both cases and must be read to reach the name. By handle, the name
    // behind it is left unread. The handle is stored last, since ShortName replaces the whole of
    // `file`.
    const uint32_t handle = reader->Take<uint32_t>();
    if (!byHandle) {
        file = reader->ShortName();
    }
    file.handle = handle;
    file.byHandle = byHandle;
    return file;
}

// The fields of a V4 directory entry.
enum EntryMask : uint32_t {
    ENTRY_NAME = 0x1,
    ENTRY_SIZE = 0x4,
    ENTRY_ALLOCATION_SIZE = 0x8,
    ENTRY_TIMES = 0x20,
    ENTRY_FLAGS = 0x40,
    ENTRY_TYPE = 0x80,
    ENTRY_FILE_ID = 0x200,
};

constexpr uint64_t PERMS_MASK =
    HGFS_ATTR_OWNER_PERMS | HGFS_ATTR_GROUP_PERMS | HGFS_ATTR_OTHER_PERMS;

// Several attributes share one bit of an entry, and one of them is enough to set it. Example: a
// mask with the size and the write time gives 0x1 | 0x4 | 0x20 = 0x25. Permissions count for the
// flags because the read-only flag is derived from them.
uint32_t EntryMaskOf(uint64_t mask) {
    constexpr struct {
        uint64_t attr;
        uint32_t entry;
    } fields[] = {
        {HGFS_ATTR_SIZE, ENTRY_SIZE},
        {HGFS_ATTR_ALLOCATION_SIZE, ENTRY_ALLOCATION_SIZE},
        {HGFS_ATTR_CREATION_TIME | HGFS_ATTR_ACCESS_TIME | HGFS_ATTR_WRITE_TIME |
             HGFS_ATTR_CHANGE_TIME,
         ENTRY_TIMES},
        {HGFS_ATTR_TYPE, ENTRY_TYPE},
        {PERMS_MASK | HGFS_ATTR_FLAGS, ENTRY_FLAGS},
        {HGFS_ATTR_FILE_ID, ENTRY_FILE_ID},
    };
    uint32_t entry = ENTRY_NAME;
    for (const auto& field : fields) {
        entry |= (mask & field.attr) != 0 ? field.entry : 0;
    }
    return entry;
}

// Read-only for a guest is what no class of users may write.
bool IsReadOnly(const HgfsAttr& attr) {
    constexpr uint8_t write = 2;
    constexpr uint64_t masks[] = {HGFS_ATTR_OWNER_PERMS, HGFS_ATTR_GROUP_PERMS,
                                  HGFS_ATTR_OTHER_PERMS};
    // A class whose permissions aren't known is passed over. Example: 6, 4, 4 isn't read-only,
    // since 6 & 2 is set for the owner; 4, 4, 4 is.
    for (size_t i = 0; i < std::size(masks); i++) {
        if ((attr.mask & masks[i]) != 0 && (attr.perms[i + 1] & write) != 0) {
            return false;
        }
    }
    // Without any known permissions nothing can be said, and the file isn't shown as read-only.
    return (attr.mask & PERMS_MASK) != 0;
}

// u32 next entry, u32 index, u32 mask, u64 flags, u32 type, u64 size, u64 allocation size, 4 u64
// times, u64 file id, 16 reserved, 52 for a short name, u32 name length, name, NUL
void PutEntryV4(const HgfsEntry& entry, HgfsWriter writer) {
    // The 16 reserved bytes and the 52 of the short name, written as zeros in one go.
    constexpr size_t reservedAndShortName = 68;
    const HgfsAttr& attr = entry.attr;
    const uint64_t flags = attr.flags | (IsReadOnly(attr) ? HGFS_FLAG_READ_ONLY : 0);
    // The first field is the distance to the next entry. It stays 0 in the last one;
    // HgfsPackSearchReadReplyRecord fills it in when another follows.
    writer.Put<uint32_t>(0).Put(entry.index).Put(EntryMaskOf(attr.mask)).Put(flags);
    writer.Put(attr.type).Put(attr.size).Put(attr.allocationSize);
    writer.Put(attr.creationTime).Put(attr.accessTime).Put(attr.writeTime).Put(attr.changeTime);
    writer.Put(attr.fileId).Zeros(reservedAndShortName).ShortName(entry.name);
}

}  // namespace

// Gives either the full count or nothing, and a failure is final. Example: with 5 bytes left,
// asking for 6 fails, and asking for 2 afterwards fails too, so later fields can't be read from
// the wrong offset.
std::span<const uint8_t> HgfsReader::Bytes(size_t count) {
    if (!ok_ || count > left_.size()) {
        ok_ = false;
        return {};
    }
    const std::span<const uint8_t> bytes = left_.first(count);
    left_ = left_.subspan(count);
    return bytes;
}

// With HgfsNameEnd::Nul a byte must follow the name; with Packet the name may also be the last
// thing in the packet. Example: a length of 3 with 3 bytes left is a name for Packet and a failure
// for Nul. The view points into the packet, so it is valid no longer than that.
std::string_view HgfsReader::NameBytes(size_t length, HgfsNameEnd end) {
    const std::span<const uint8_t> bytes = Bytes(length);
    if (end == HgfsNameEnd::Nul || !left_.empty()) {
        Skip(1);
    }
    return ok_ ? std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size())
               : std::string_view();
}

HgfsFileName HgfsReader::ShortName(HgfsNameEnd end) {
    HgfsFileName file;
    file.name = NameBytes(Take<uint32_t>(), end);
    return file;
}

// Four numbers come before the name: length, flags, case type and handle. They are taken in any
// case, since the flags decide which of the others count.
HgfsFileName HgfsReader::LongName(HgfsNameEnd end) {
    HgfsFileName file;
    const uint32_t length = Take<uint32_t>();
    file.byHandle = (Take<uint32_t>() & NAME_BY_HANDLE) != 0;
    file.caseType = Take<uint32_t>();
    file.handle = Take<uint32_t>();
    // At least one byte has to follow the numbers, also for a handle or an empty name.
    if (left_.empty()) {
        ok_ = false;
    } else if (file.byHandle) {
        file.caseType = 0;
        // A handle still has one byte in place of the name, and the length is ignored. Skipping it
        // puts the reader at the second name of a rename.
        Skip(1);
    } else {
        file.name = NameBytes(length, end);
    }
    return file;
}

HgfsAttr HgfsReader::AttrV1() {
    HgfsAttr attr;
    attr.type = Take<uint32_t>();
    attr.size = Take<uint64_t>();
    attr.creationTime = Take<uint64_t>();
    attr.accessTime = Take<uint64_t>();
    attr.writeTime = Take<uint64_t>();
    attr.changeTime = Take<uint64_t>();
    attr.perms[1] = Take<uint8_t>();
    // V1 sends no mask, so the fields it has are declared valid here. HgfsUnpackSetAttr puts its
    // own mask in place of this one.
    attr.mask = HGFS_ATTR_TYPE | HGFS_ATTR_SIZE | HGFS_ATTR_CREATION_TIME | HGFS_ATTR_ACCESS_TIME |
                HGFS_ATTR_WRITE_TIME | HGFS_ATTR_CHANGE_TIME | HGFS_ATTR_OWNER_PERMS;
    return attr;
}

// The fields are at fixed places and are read whatever the mask says; which of them count is for
// the user of the mask to check. The form takes 104 bytes, with the 8 skipped at the end.
HgfsAttr HgfsReader::AttrV2() {
    const uint64_t mask = Take<uint64_t>();
    HgfsAttr attr;
    attr.type = Take<uint32_t>();
    attr.size = Take<uint64_t>();
    attr.creationTime = Take<uint64_t>();
    attr.accessTime = Take<uint64_t>();
    attr.writeTime = Take<uint64_t>();
    attr.changeTime = Take<uint64_t>();
    attr.perms = TakePerms(this);
    attr.flags = Take<uint64_t>();
    attr.allocationSize = Take<uint64_t>();
    attr.userId = Take<uint32_t>();
    attr.groupId = Take<uint32_t>();
    attr.fileId = Take<uint64_t>();
    attr.volumeId = Take<uint32_t>();
    attr.effectivePerms = Take<uint32_t>();
    Skip(sizeof(uint64_t));
    attr.mask = mask;
    return attr;
}

// resize() fills what it adds with zeros. A count of 0 changes nothing, so callers can pass a
// condition's result.
HgfsWriter& HgfsWriter::Zeros(size_t count) {
    out_->resize(out_->size() + count);
    return *this;
}

HgfsWriter& HgfsWriter::Text(std::string_view text) {
    out_->insert(out_->end(), text.begin(), text.end());
    return *this;
}

// The length leaves out the NUL that follows: `ab` is sent with length 2 and takes 4 + 2 + 1 = 7
// bytes.
HgfsWriter& HgfsWriter::ShortName(std::string_view name) {
    return Put(static_cast<uint32_t>(name.size())).Text(name).Zeros(1);
}

// Writes the four numbers in the order in which HgfsReader::LongName takes them. The NUL at the
// end also serves as the byte that the reader wants after a handle.
HgfsWriter& HgfsWriter::LongName(const HgfsFileName& file) {
    Put(static_cast<uint32_t>(file.name.size())).Put(file.byHandle ? NAME_BY_HANDLE : 0);
    return Put(file.caseType).Put(file.handle).Text(file.name).Zeros(1);
}

HgfsWriter& HgfsWriter::AttrV1(const HgfsAttr& attr) {
    // Whatever isn't a directory, a link included, goes out as a regular file in this form. The
    // mask isn't sent either.
    Put<uint32_t>(attr.type == HGFS_TYPE_DIRECTORY ? HGFS_TYPE_DIRECTORY : HGFS_TYPE_REGULAR);
    Put(attr.size).Put(attr.creationTime).Put(attr.accessTime).Put(attr.writeTime);
    return Put(attr.changeTime).Put(attr.perms[1]);
}

// Has to keep the order of fields of HgfsReader::AttrV2, including the 8 zero bytes at the end.
HgfsWriter& HgfsWriter::AttrV2(const HgfsAttr& attr) {
    Put(attr.mask).Put(attr.type).Put(attr.size).Put(attr.creationTime).Put(attr.accessTime);
    Put(attr.writeTime).Put(attr.changeTime);
    for (const uint8_t bits : attr.perms) {
        Put(bits);
    }
    Put(attr.flags).Put(attr.allocationSize).Put(attr.userId).Put(attr.groupId).Put(attr.fileId);
    return Put(attr.volumeId).Put(attr.effectivePerms).Zeros(sizeof(uint64_t));
}

// Example: 1.5 seconds after 1970 are 10,000,000 + 5,000,000 ticks on top of the offset; what is
// less than 100 nanoseconds is dropped. Seconds before 1970 are negative and wrap as unsigned
// numbers, but adding the offset wraps them back, so -1 second gives the offset less 10,000,000.
uint64_t HgfsTimeToWire(const timespec& time) {
    return static_cast<uint64_t>(time.tv_sec) * TICKS_PER_SECOND +
           static_cast<uint64_t>(time.tv_nsec) / 100 + TICKS_1601_TO_1970;
}

std::optional<timespec> HgfsTimeFromWire(uint64_t time) {
    // Times before 1970 give nothing, so this isn't the full reverse of HgfsTimeToWire. The offset
    // itself gives 0 seconds and 0 nanoseconds.
    if (time < TICKS_1601_TO_1970) {
        return std::nullopt;
    }
    time -= TICKS_1601_TO_1970;
    // The remainder is at most 9,999,999 ticks, thus 999,999,900 nanoseconds, which keeps tv_nsec
    // below a full second.
    return timespec{static_cast<time_t>(time / TICKS_PER_SECOND),
                    static_cast<long>(time % TICKS_PER_SECOND * 100)};
}

HgfsStatusCode HgfsStatusOfError(int error) {
    constexpr struct {
        int error;
        HgfsStatusCode status;
    } statuses[] = {
        {0, HGFS_STATUS_SUCCESS},
        {ENOENT, HGFS_STATUS_NO_SUCH_FILE_OR_DIR},
        {EBADF, HGFS_STATUS_INVALID_HANDLE},
        {EPERM, HGFS_STATUS_OPERATION_NOT_PERMITTED},
        {EEXIST, HGFS_STATUS_FILE_EXISTS},
        {EISDIR, HGFS_STATUS_FILE_EXISTS},
        {ENOTDIR, HGFS_STATUS_NOT_DIRECTORY},
        {ENOTEMPTY, HGFS_STATUS_DIR_NOT_EMPTY},
        {EPROTO, HGFS_STATUS_PROTOCOL_ERROR},
        {EACCES, HGFS_STATUS_ACCESS_DENIED},
        {EINVAL, HGFS_STATUS_INVALID_NAME},
        {ENOSPC, HGFS_STATUS_NO_SPACE},
        {EOPNOTSUPP, HGFS_STATUS_OPERATION_NOT_SUPPORTED},
        {ENAMETOOLONG, HGFS_STATUS_NAME_TOO_LONG},
        {HGFS_INVALID_PARAMETER_ERROR, HGFS_STATUS_INVALID_PARAMETER},
        {EXDEV, HGFS_STATUS_NOT_SAME_DEVICE},
        {ENETRESET, HGFS_STATUS_STALE_SESSION},
        {ECONNREFUSED, HGFS_STATUS_TOO_MANY_SESSIONS},
    };
    // An error without a row, such as EIO or EMFILE, reaches the guest as the generic error.
    // EISDIR shares the status of EEXIST.
    const auto* row = std::find_if(std::begin(statuses), std::end(statuses),
                                   [error](const auto& each) { return each.error == error; });
    return row == std::end(statuses) ? HGFS_STATUS_GENERIC_ERROR : row->status;
}

int HgfsUnpackHeaderV4(std::span<const uint8_t> packet, HgfsHeader* header) {
    *header = {};
    if (packet.size() < HGFS_OLD_HEADER_SIZE) {
        return HGFS_INTERNAL_ERROR;
    }
    HgfsReader old(packet);
    header->requestId = old.Take<uint32_t>();
    header->operation = old.Take<uint32_t>();
    // The marker is where an old header has its operation, so the second number tells which form
    // the packet has. The first one is then not a request id, and the fields are read again from
    // the start.
    if (header->operation != HGFS_V4_MARKER) {
        // V3 payloads begin behind the header, while V1 and V2 count it as part of theirs;
        // PayloadReader skips it for them.
        header->payload = IsV3(header->operation) ? packet.subspan(HGFS_OLD_HEADER_SIZE) : packet;
        // Later operations need a V4 header. The request id and operation are already set when
        // this fails.
        return header->operation <= HGFS_OP_WRITE_WIN32_STREAM_V3 ? 0 : HGFS_INTERNAL_ERROR;
    }
    HgfsReader reader(packet);
    const uint8_t version = reader.Take<uint8_t>();
    // Three reserved bytes complete the first number, and four are the marker.
    reader.Skip(7);  // reserved, the marker
    const uint32_t packetSize = reader.Take<uint32_t>();
    const uint32_t headerSize = reader.Take<uint32_t>();
    header->isV4 = true;
    header->requestId = reader.Take<uint32_t>();
    header->operation = reader.Take<uint32_t>();
    reader.Skip(sizeof(uint32_t));  // the status
    const uint32_t flags = reader.Take<uint32_t>();
    reader.Skip(sizeof(uint32_t));  // the information
    header->sessionId = reader.Take<uint64_t>();
    reader.Skip(sizeof(uint64_t));
    // These checks have to come before the payload is cut out: with a header larger than the
    // packet size the subtraction below would wrap. Example: of 100 bytes received with sizes 80
    // and 52, the payload is the 28 bytes from 52 on, and the last 20 are ignored.
    if (!reader.Ok() || packetSize > packet.size() || packetSize < headerSize || version == 0) {
        return EPROTO;
    }
    // Flags of 0 are accepted in any version, and version 1 may have any flags. From version 2 on,
    // flags that are set must include the request or the reply bit.
    if (version > 1 && flags != 0 && (flags & (HGFS_V4_REQUEST | HGFS_V4_REPLY)) == 0) {
        return EPROTO;
    }
    header->payload = packet.subspan(headerSize, packetSize - headerSize);
    // Worth a message but no error: an operation that needs fields fails later, when its reader
    // finds none.
    if (header->payload.empty()) {
        static uint32_t count;
        LogThrottled(&count, "%s: HGFS packet with header and no payload!\n", __func__);
    }
    return 0;
}

size_t HgfsReplyHeaderSize(const HgfsHeader& request) {
    if (request.isV4) {
        return HGFS_V4_HEADER_SIZE;
    }
    // 0 for V1 and V2, since their reply header is counted in the payload, as in their requests.
    return IsV3(request.operation) ? HGFS_OLD_HEADER_SIZE : 0;
}

// Builds the header in a vector first, so that a reply buffer that is too small stays untouched
// and gives false. `payloadSize` matters to V4 alone, whose header holds the size of the whole
// packet.
bool HgfsPackReplyHeader(const HgfsHeader& request, int error, size_t payloadSize,
                         std::span<uint8_t> reply) {
    std::vector<uint8_t> bytes;
    HgfsWriter writer(&bytes);
    const uint32_t status = HgfsStatusOfError(error);
    if (request.isV4) {
        // As the reader sees it, this is version 1 in the first byte and three reserved zeros.
        writer.Put<uint32_t>(1).Put(HGFS_V4_MARKER);
        writer.Put(static_cast<uint32_t>(payloadSize + HGFS_V4_HEADER_SIZE));
        writer.Put(static_cast<uint32_t>(HGFS_V4_HEADER_SIZE)).Put(request.requestId);
        // The status is sent twice, the second time in the information field.
        writer.Put(request.operation).Put(status).Put(HGFS_V4_REPLY).Put(status);
        writer.Put(request.sessionId).Zeros(sizeof(uint64_t));
    } else {
        writer.Put(request.requestId).Put(status);
    }
    if (reply.size() < bytes.size()) {
        return false;
    }
    std::copy(bytes.begin(), bytes.end(), reply.begin());
    return true;
}

std::optional<HgfsOpenRequest> HgfsUnpackOpen(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsOpenRequest request;
    if (header.operation == HGFS_OP_OPEN) {
        // V1 has no mask: its fields are fixed, so they are declared present for code that looks
        // at the mask.
        request.mask = HGFS_OPEN_HAS_MODE | HGFS_OPEN_HAS_FLAGS | HGFS_OPEN_HAS_OWNER_PERMS |
                       HGFS_OPEN_HAS_NAME;
        request.mode = reader.Take<uint32_t>();
        request.flags = reader.Take<uint32_t>();
        request.perms[1] = reader.Take<uint8_t>();
        request.file = reader.ShortName();
        return IfOk(reader, request);
    }
    request.mask = reader.Take<uint64_t>();
    request.mode = reader.Take<uint32_t>();
    request.flags = reader.Take<uint32_t>();
    request.perms = TakePerms(&reader);
    reader.Skip(2 * sizeof(uint64_t));  // attribute flags, allocation size
    request.desiredAccess = reader.Take<uint32_t>();
    request.shareAccess = reader.Take<uint32_t>();
    reader.Skip(sizeof(uint32_t) + 2 * sizeof(uint64_t));  // the desired lock, reserved
    // V2 and V3 agree in the fields up to here; what differs is the form of the name.
    if (IsV3(header.operation)) {
        request.file = reader.LongName();
    } else {
        request.file = reader.ShortName();
    }
    // Opening needs a name. A handle, or a mask that denies the name, makes the request malformed
    // even if all bytes were there.
    if ((request.mask & HGFS_OPEN_HAS_NAME) == 0 || request.file.byHandle) {
        return std::nullopt;
    }
    return IfOk(reader, request);
}

std::optional<HgfsReadRequest> HgfsUnpackRead(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsReadRequest request;
    request.handle = reader.Take<uint32_t>();
    request.offset = reader.Take<uint64_t>();
    // How much the guest wants. It isn't limited here, so the caller has to do that.
    request.size = reader.Take<uint32_t>();
    reader.Skip(IsV3(header.operation) ? sizeof(uint64_t) : 0);
    return IfOk(reader, request);
}

std::optional<HgfsWriteRequest> HgfsUnpackWrite(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsWriteRequest request;
    request.handle = reader.Take<uint32_t>();
    request.flags = reader.Take<uint8_t>();
    request.offset = reader.Take<uint64_t>();
    request.size = reader.Take<uint32_t>();
    reader.Skip(IsV3(header.operation) ? sizeof(uint64_t) : 0);
    // At least one byte must follow the fields, even for a size of 0 or for a write whose data
    // isn't taken from here.
    if (reader.Left() == 0) {
        return std::nullopt;
    }
    // The fast write leaves `data` unset; its bytes have to come from elsewhere. For the others a
    // size beyond the end of the packet fails in Bytes, so `data` is never shorter than `size` in
    // a request that is returned.
    if (header.operation != HGFS_OP_WRITE_FAST_V4) {
        request.data = reader.Bytes(request.size);
    }
    return IfOk(reader, request);
}

std::optional<uint32_t> HgfsUnpackClose(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    const uint32_t handle = reader.Take<uint32_t>();
    reader.Skip(IsV3(header.operation) ? sizeof(uint64_t) : 0);
    return IfOk(reader, handle);
}

std::optional<HgfsSearchReadRequest> HgfsUnpackSearchRead(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsSearchReadRequest request;
    // V4 alone has a mask, flags and a maximum size, and the handle comes after the first two. For
    // older forms these keep their defaults.
    if (header.operation == HGFS_OP_SEARCH_READ_V4) {
        request.mask = reader.Take<uint32_t>();
        request.flags = reader.Take<uint32_t>();
        request.handle = reader.Take<uint32_t>();
        request.maxSize = reader.Take<uint32_t>();
        request.index = reader.Take<uint32_t>();
    } else {
        request.handle = reader.Take<uint32_t>();
        request.index = reader.Take<uint32_t>();
    }
    return IfOk(reader, request);
}

std::optional<HgfsNameRequest> HgfsUnpackSearchOpen(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsNameRequest request;
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));
        request.file = reader.LongName(HgfsNameEnd::Packet);
    } else {
        request.file = reader.ShortName(HgfsNameEnd::Packet);
    }
    // A search starts from a name, so a handle is refused here and not left to the caller.
    return request.file.byHandle ? std::nullopt : IfOk(reader, request);
}

std::optional<HgfsNameRequest> HgfsUnpackGetAttr(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsNameRequest request;
    if (header.operation == HGFS_OP_GETATTR) {
        request.file = reader.ShortName();
    } else if (header.operation == HGFS_OP_GETATTR_V2) {
        request.hints = reader.Take<uint64_t>();
        // In V2 a bit of the hints decides between handle and name; from V3 on it is a flag inside
        // the name itself.
        const bool byHandle = (request.hints & HGFS_ATTR_HINT_BY_HANDLE) != 0;
        request.file = TakeHandleOrName(&reader, byHandle);
    } else {
        request.hints = reader.Take<uint64_t>();
        reader.Skip(sizeof(uint64_t));
        request.file = reader.LongName(HgfsNameEnd::Packet);
    }
    return IfOk(reader, request);
}

std::optional<HgfsNameRequest> HgfsUnpackDelete(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsNameRequest request;
    // The V1 operations have to be tested first, since they too aren't V3 and would otherwise be
    // read as V2, with hints that they don't have.
    if (header.operation == HGFS_OP_DELETE_FILE || header.operation == HGFS_OP_DELETE_DIR) {
        request.file = reader.ShortName();
    } else if (!IsV3(header.operation)) {
        request.hints = reader.Take<uint64_t>();
        const bool byHandle = (request.hints & HGFS_DELETE_HINT_BY_HANDLE) != 0;
        request.file = TakeHandleOrName(&reader, byHandle);
    } else {
        request.hints = reader.Take<uint64_t>();
        reader.Skip(sizeof(uint64_t));
        request.file = reader.LongName(HgfsNameEnd::Packet);
    }
    return IfOk(reader, request);
}

// A name given by handle is passed on: HgfsServerQueryVolume answers it with EINVAL, while a
// malformed packet gets EPROTO.
std::optional<HgfsNameRequest> HgfsUnpackQueryVolume(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsNameRequest request;
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));
        request.file = reader.LongName(HgfsNameEnd::Packet);
    } else {
        request.file = reader.ShortName(HgfsNameEnd::Packet);
    }
    return IfOk(reader, request);
}

std::optional<HgfsSetAttrRequest> HgfsUnpackSetAttr(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsSetAttrRequest request;
    if (header.operation == HGFS_OP_SETATTR) {
        // Bits 0 to 4 say that the size and the four times are valid, bit 5 the permissions; bits
        // 6 and 7 that the times are the guest's own.
        const uint8_t update = reader.Take<uint8_t>();
        request.attr = reader.AttrV1();
        // Replaces the mask that AttrV1 has set. Bits 0 to 4 move up by one to bits 1 to 5, and
        // bit 5 moves to bit 7. Example: an update of 0x21, size and permissions, gives 0x02 |
        // 0x80 = 0x82.
        request.attr.mask = static_cast<uint64_t>(update & 0x1F) << 1;
        request.attr.mask |= static_cast<uint64_t>(update & 0x20) << 2;
        // The two highest bits become hints 0 to 3; an update of 0xC0 gives 3.
        request.hints = update >> 6;
        request.file = reader.ShortName();
        return IfOk(reader, request);
    }
    request.hints = reader.Take<uint64_t>();
    request.attr = reader.AttrV2();
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));
        request.file = reader.LongName(HgfsNameEnd::Packet);
    } else {
        const bool byHandle = (request.hints & HGFS_ATTR_HINT_BY_HANDLE) != 0;
        request.file = TakeHandleOrName(&reader, byHandle);
    }
    return IfOk(reader, request);
}

std::optional<HgfsCreateDirRequest> HgfsUnpackCreateDir(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsCreateDirRequest request;
    if (header.operation == HGFS_OP_CREATE_DIR) {
        // V1 brings just the owner's permissions and the name, which the mask has to say, since
        // HgfsServerCreateDir derives the mode from it.
        request.mask = HGFS_CREATE_DIR_HAS_OWNER_PERMS | HGFS_CREATE_DIR_HAS_NAME;
        request.perms[1] = reader.Take<uint8_t>();
        request.file = reader.ShortName();
        return IfOk(reader, request);
    }
    request.mask = reader.Take<uint64_t>();
    request.perms = TakePerms(&reader);
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));  // attribute flags
        request.file = reader.LongName();
    } else {
        request.file = reader.ShortName();
    }
    // A new directory can't be meant by a handle, so the name is required, as in HgfsUnpackOpen.
    if ((request.mask & HGFS_CREATE_DIR_HAS_NAME) == 0 || request.file.byHandle) {
        return std::nullopt;
    }
    return IfOk(reader, request);
}

std::optional<HgfsTwoNamesRequest> HgfsUnpackRename(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsTwoNamesRequest request;
    if (header.operation == HGFS_OP_RENAME) {
        request.from = reader.ShortName();
        request.to = reader.ShortName();
        return IfOk(reader, request);
    }
    request.hints = reader.Take<uint64_t>();
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));
        request.from = reader.LongName();
        request.to = reader.LongName();
        return IfOk(reader, request);
    }
    // In V2 both handles come before both names, so they are kept aside until the names, which
    // replace the whole of `from` and `to`, have been read.
    const uint32_t fromHandle = reader.Take<uint32_t>();
    const uint32_t toHandle = reader.Take<uint32_t>();
    const bool toByHandle = (request.hints & HGFS_RENAME_HINT_TARGET_BY_HANDLE) != 0;
    // The source's name is in the packet even when its handle counts, and has to be read to reach
    // the target's. The target's is the last field and is left out when its handle counts.
    request.from = reader.ShortName();
    request.from.handle = fromHandle;
    request.from.byHandle = (request.hints & HGFS_RENAME_HINT_SOURCE_BY_HANDLE) != 0;
    request.to = toByHandle ? HgfsFileName{} : reader.ShortName();
    request.to.handle = toHandle;
    request.to.byHandle = toByHandle;
    return IfOk(reader, request);
}

// The link comes first, then its target. Handles aren't refused here but in
// HgfsServerCreateSymlink.
std::optional<HgfsTwoNamesRequest> HgfsUnpackCreateSymlink(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsTwoNamesRequest request;
    if (IsV3(header.operation)) {
        reader.Skip(sizeof(uint64_t));
        request.from = reader.LongName();
        request.to = reader.LongName();
    } else {
        request.from = reader.ShortName();
        request.to = reader.ShortName();
    }
    return IfOk(reader, request);
}

std::optional<HgfsSessionRequest> HgfsUnpackCreateSession(const HgfsHeader& header) {
    HgfsReader reader = PayloadReader(header);
    HgfsSessionRequest request;
    // The number of capabilities, kept in 64 bits so that the product below can't wrap: 0x20000000
    // of them take 2^32 bytes, which in 32 bits would be 0 and pass as if nothing had to follow.
    const uint64_t capabilities = reader.Take<uint32_t>();
    request.maxPacketSize = reader.Take<uint32_t>();
    request.flags = reader.Take<uint32_t>();
    if (capabilities != 0) {
        reader.Skip(sizeof(uint32_t));
        // Each capability is two numbers of 4 bytes. With 3 of them, 4 + 24 = 28 bytes are
        // skipped; their contents aren't used.
        reader.Skip(capabilities * 2 * sizeof(uint32_t));
    }
    return IfOk(reader, request);
}

// Appends one entry to a reply, or returns false and leaves `out` as it was when the entry doesn't
// fit in `space`. `previous` holds the offset of the last record from call to call. V1 and V2
// records don't start with a distance, so for these it must be empty on entry, or the start of the
// earlier record would be overwritten.
bool HgfsPackSearchReadReplyRecord(uint32_t operation, const HgfsEntry& entry, size_t space,
                                   std::optional<size_t>* previous, std::vector<uint8_t>* out) {
    constexpr size_t alignment = 8;
    std::vector<uint8_t> record;
    HgfsWriter writer(&record);
    size_t padding = 0;
    switch (operation) {
        case HGFS_OP_SEARCH_READ:
            writer.AttrV1(entry.attr).ShortName(entry.name);
            break;
        case HGFS_OP_SEARCH_READ_V2:
            writer.AttrV2(entry.attr).ShortName(entry.name);
            break;
        case HGFS_OP_SEARCH_READ_V3:
            writer.Put<uint32_t>(0).AttrV2(entry.attr).LongName({.name = entry.name});
            break;
        default:
            // In V4 an entry without a name adds nothing and still counts as done. The older forms
            // do send it.
            if (entry.name.empty()) {
                return true;
            }
            // V4 entries start at multiples of 8. Example: an entry named `a.txt` takes 152 + 5 +
            // 1 = 158 bytes, so the next one gets 2 bytes of padding and starts at 160.
            padding = (alignment - out->size() % alignment) % alignment;
            PutEntryV4(entry, writer);
            break;
    }
    // The first test keeps the subtraction in the second from wrapping. Example: with 158 of 200
    // bytes used, 2 + 158 more don't fit in the 42 left.
    if (out->size() > space || padding + record.size() > space - out->size()) {
        return false;
    }
    out->resize(out->size() + padding);
    // The earlier record learns only now that another follows. The distance counts from its own
    // start and includes the padding: 160 in the example above. This has to happen after the
    // padding is added.
    if (*previous) {
        StoreLittleEndian(out->data() + **previous,
                          static_cast<uint32_t>(out->size() - **previous));
    }
    *previous = out->size();
    out->insert(out->end(), record.begin(), record.end());
    return true;
}
