// Open, read, write and close.
#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>

#include "lib/file/sizeLimit.h"
#include "lib/hgfsServer/hgfsServerInt.h"
#include "lib/log/guestLog.h"

namespace {

constexpr uint32_t DESIRED_ACCESS_DELETE = 1u << 16;
// Of a read's reply: what comes before the data, and a NUL after it.
constexpr size_t READ_HEAD_SIZE = 12;

// Host flags for HgfsOpenFlags, by its value.
constexpr int openFlags[] = {0, O_TRUNC, O_CREAT, O_CREAT | O_EXCL, O_CREAT | O_TRUNC};
// Host flags for the access in HgfsOpenMode, by its value.
constexpr int accessFlags[] = {O_RDONLY, O_WRONLY, O_RDWR};

// What an open that the share's rights forbid is told, by whether there is such a file.
int ErrorOfForbidden(const HgfsPlace& place, int flags, int errorOfNew) {
    const int missing = HgfsName_Exists(place);
    if (missing == 0) {
        return (flags & O_EXCL) != 0 ? EEXIST : EACCES;
    }
    return missing == ENOENT && (flags & O_CREAT) != 0 ? errorOfNew : missing;
}

// Opens the file if the share's rights allow it. `mode` is that of the request, lowered for shares
// that are only read.
int OpenByRequest(const HgfsOpenRequest& wanted, uint32_t mode, const HgfsPlace& place,
                  HgfsNode* node, Descriptor* file) {
    const uint32_t access = mode & HGFS_MODE_ACCESS_MASK;
    if (access >= std::size(accessFlags)) {
        GUEST_LOG("%s: Invalid HgfsOpenMode %d\n", "HgfsServerGetOpenMode", static_cast<int>(mode));
        return EPROTO;
    }
    if (wanted.flags >= std::size(openFlags)) {
        GUEST_LOG("%s: Invalid HgfsOpenFlags %d\n", "HgfsServerGetOpenFlags",
                  static_cast<int>(wanted.flags));
        return EPROTO;
    }
    const int flags = openFlags[wanted.flags];
    const bool deletes = (wanted.mask & HGFS_OPEN_HAS_DESIRED_ACCESS) != 0 &&
                         (wanted.desiredAccess & DESIRED_ACCESS_DELETE) != 0;
    // Truncating and creating change the share as much as writing does, hence `flags != 0`. A wish
    // to delete counts as a write too, even if the access is to read.
    if (!place.share.mayWrite && (flags != 0 || access != HGFS_MODE_READ_ONLY || deletes)) {
        return ErrorOfForbidden(place, flags, EACCES);
    }
    // From here on nothing is opened without the right to read, not even for writing. A create of
    // a name that isn't there is told ENOENT, the rest EACCES.
    if (!place.share.mayRead) {
        const bool isNew = (flags & O_CREAT) != 0 && HgfsName_Exists(place) == ENOENT;
        return isNew ? ENOENT : EACCES;
    }
    // For the owner, and by HgfsModeOfPerms for group and others as well: 0666 when the request
    // has no permissions, before the process's umask.
    constexpr unsigned readAndWrite = 6;
    node->access = accessFlags[access];
    *file = HgfsName_OpenFile(
        place, flags | node->access,
        HgfsModeOfPerms(wanted.perms, wanted.mask, HGFS_OPEN_HAS_SPECIAL_PERMS, readAndWrite));
    // HgfsName_OpenFile opens with O_NONBLOCK, and Linux then answers EAGAIN when somebody holds a
    // conflicting lease on the file. The guest is told that as a refusal.
    if (!*file) {
        return errno == EAGAIN ? EACCES : errno;
    }
    struct stat status;
    if (fstat(file->Get(), &status) != 0) {
        return errno;
    }
    // Taken from the descriptor and not by name, so they belong to the file that was opened even
    // if the name leads elsewhere by now.
    node->device = status.st_dev;
    node->inode = status.st_ino;
    return 0;
}

// Where a write of the node would end.
uint64_t EndOfWrite(const HgfsNode& node, int file, uint64_t offset, uint32_t size) {
    // An appending write starts at the current end of the file, a sequential one at the
    // descriptor's position, the others at the offset sent. The file can still grow before the
    // write, so this serves for the size check alone.
    struct stat status;
    if (node.append && fstat(file, &status) == 0) {
        offset = static_cast<uint64_t>(status.st_size);
    } else if (node.sequential) {
        const off_t position = lseek(file, 0, SEEK_CUR);
        offset = position < 0 ? 0 : static_cast<uint64_t>(position);
    }
    // Stops at the maximum in place of wrapping: offset UINT64_MAX - 10 with size 50 would come
    // out as 39 and pass for a tiny file.
    return offset > UINT64_MAX - size ? UINT64_MAX : offset + size;
}

}  // namespace

// Builds a host mode from permissions that may be sent in part. `specialBit` is the mask bit for
// perms[0], and the next three bits are for owner, group and other. Group and other fall back to
// the owner, not to the default: an owner of 7 and a group of 5 without other give 0757. Of the
// special permissions just the sticky bit is taken.
unsigned HgfsModeOfPerms(const std::array<uint8_t, 4>& perms, uint64_t mask, uint64_t specialBit,
                         unsigned defaultOwner) {
    constexpr unsigned all = 7;
    const unsigned sticky = (mask & specialBit) != 0 ? perms[0] & 1u : 0;
    const unsigned owner = (mask & specialBit << 1) != 0 ? perms[1] & all : defaultOwner;
    const unsigned group = (mask & specialBit << 2) != 0 ? perms[2] & all : owner;
    const unsigned other = (mask & specialBit << 3) != 0 ? perms[3] & all : owner;
    return sticky << 9 | owner << 6 | group << 3 | other;
}

// Finds the place of the file, opens it with OpenByRequest and keeps node and descriptor under a
// handle, which the reply carries. A request without flags is refused after the name has been
// looked up, so an error in the name goes first.
int HgfsServerOpen(HgfsRequest* request) {
    const std::optional<HgfsOpenRequest> wanted = HgfsUnpackOpen(request->header);
    if (!wanted || (wanted->mask & HGFS_OPEN_HAS_MODE) == 0) {
        return EPROTO;
    }
    HgfsPlace place;
    const HgfsNameResult result = HgfsServerGetLocalNameInfo(request->server, wanted->file, &place);
    if (result != HgfsNameResult::Complete) {
        // A name without a NUL is a share alone. Creating one that isn't there is refused with
        // EACCES, not reported as missing.
        const bool creates = (wanted->mask & HGFS_OPEN_HAS_FLAGS) != 0 &&
                             wanted->flags >= HGFS_OPEN_OR_CREATE &&
                             wanted->flags <= HGFS_OPEN_CREATE_OR_TRUNCATE;
        const bool isShare = wanted->file.name.find('\0') == std::string_view::npos;
        return result == HgfsNameResult::Missing && creates && isShare ? EACCES
                                                                       : HgfsErrorOfName(result);
    }
    if ((wanted->mask & HGFS_OPEN_HAS_FLAGS) == 0) {
        return EPROTO;
    }
    uint32_t mode = wanted->mode;
    // A share without the right to write still serves a read-write open, lowered to reading. A
    // write-only one has nothing left after that and is refused.
    if (!place.share.mayWrite) {
        if (!place.share.mayRead || (mode != HGFS_MODE_READ_ONLY && mode != HGFS_MODE_READ_WRITE)) {
            return EACCES;
        }
        mode = HGFS_MODE_READ_ONLY;
    }
    HgfsNode node;
    node.session = request->session;
    node.place = place;
    node.sequential = (mode & HGFS_MODE_SEQUENTIAL) != 0;
    Descriptor file;
    if (const int error = OpenByRequest(*wanted, mode, place, &node, &file); error != 0) {
        // When the mode was lowered, a missing file counts as a refusal: the guest asked to write
        // too. ENOENT is for those who asked just to read.
        return error == ENOENT && mode != wanted->mode ? EACCES : error;
    }
    const std::optional<uint32_t> handle =
        request->server->nodes.Add(std::move(node), std::move(file));
    if (!handle) {
        return HGFS_INTERNAL_ERROR;
    }
    HgfsWriter writer = request->Reply();
    writer.Put(*handle);
    if (request->header.operation != HGFS_OP_OPEN) {
        writer.Put<uint32_t>(0);  // no lock is granted
    }
    writer.Zeros(request->IsOld() ? 0 : sizeof(uint64_t));
    return 0;
}

// Reads straight into the packet, behind the room for the head, and fills in the head afterwards,
// when the number of bytes is known. The fast variant puts the data in the packet's separate data
// buffer.
int HgfsServerRead(HgfsRequest* request) {
    const std::optional<HgfsReadRequest> wanted = HgfsUnpackRead(request->header);
    if (!wanted) {
        return EPROTO;
    }
    const bool isFast = request->header.operation == HGFS_OP_READ_FAST_V4;
    const size_t headerSize = HgfsReplyHeaderSize(request->header);
    const std::span<uint8_t> out = request->packet->reply;
    const size_t inlineSize = isFast ? 0 : wanted->size;
    // Checked before the read, which writes to this memory: 100 bytes need 113 behind the header,
    // 12 for the head and one for the NUL. The fast variant needs 13 there and a data buffer of
    // 100.
    if (out.size() < headerSize + READ_HEAD_SIZE + inlineSize + 1 ||
        (isFast && request->packet->data.size() < wanted->size)) {
        return EINVAL;
    }
    HgfsDescriptor file;
    HgfsNode node;
    if (const int error = request->server->nodes.Open(request->session, wanted->handle,
                                                      HgfsAppend::AsOpened, &file, &node);
        error != 0) {
        return error;
    }
    const std::span<uint8_t> payload = out.subspan(headerSize);
    uint8_t* data = isFast ? request->packet->data.data() : payload.data() + READ_HEAD_SIZE;
    // A sequential node reads at the descriptor's position and moves it, and the offset sent is
    // ignored; pread leaves the position alone. A short count, or 0 at the end of the file, is a
    // success.
    const ssize_t actual = node.sequential ? read(file->Get(), data, wanted->size)
                                           : pread(file->Get(), data, wanted->size,
                                                   static_cast<off_t>(wanted->offset));
    if (actual < 0) {
        return errno;
    }
    // V1 has its header and then the size, V3 the size and then 8 reserved bytes.
    HgfsWriter head = request->Reply();
    head.Put(static_cast<uint32_t>(actual)).Zeros(request->IsOld() ? 0 : sizeof(uint64_t));
    // Goes in front of the data that is already there, so it must not be longer than
    // READ_HEAD_SIZE, or it would overwrite the first bytes.
    std::copy(request->reply.begin(), request->reply.end(), payload.begin());
    const size_t inlineActual = isFast ? 0 : static_cast<size_t>(actual);
    payload[READ_HEAD_SIZE + inlineActual] = 0;
    // With 5 bytes read this is 18, the NUL being at index 17. The fast variant has 13 and tells
    // its 5 in dataSize.
    request->sizeInPlace = READ_HEAD_SIZE + inlineActual + 1;
    request->packet->dataSize = isFast ? static_cast<size_t>(actual) : 0;
    return 0;
}

int HgfsServerWrite(HgfsRequest* request) {
    const std::optional<HgfsWriteRequest> wanted = HgfsUnpackWrite(request->header);
    if (!wanted) {
        return EPROTO;
    }
    std::span<const uint8_t> data = wanted->data;
    if (request->header.operation == HGFS_OP_WRITE_FAST_V4) {
        // The size comes from the request and the bytes from the packet; first() with more than
        // the buffer holds is undefined.
        if (request->packet->data.size() < wanted->size) {
            return EINVAL;
        }
        data = request->packet->data.first(wanted->size);
    }
    const bool appends = (wanted->flags & HGFS_WRITE_APPEND) != 0;
    HgfsDescriptor file;
    HgfsNode node;
    if (const int error = request->server->nodes.Open(
            request->session, wanted->handle, appends ? HgfsAppend::Yes : HgfsAppend::AsOpened,
            &file, &node);
        error != 0) {
        return error;
    }
    // A descriptor that was closed to make room can have lost an earlier write.
    if (const int error = node.closings->error.exchange(0); error != 0) {
        return error;
    }
    ssize_t actual = 0;
    if (!data.empty()) {
        if (!File_SizeIsAllowed(EndOfWrite(node, file->Get(), wanted->offset, wanted->size))) {
            return EFBIG;
        }
        actual = node.sequential ? write(file->Get(), data.data(), data.size())
                                 : pwrite(file->Get(), data.data(), data.size(),
                                          static_cast<off_t>(wanted->offset));
        if (actual < 0) {
            return errno;
        }
    }
    // A partial write isn't repeated here: the guest gets the smaller count. An empty one skips
    // the size check and answers 0.
    HgfsWriter writer = request->Reply();
    writer.Put(static_cast<uint32_t>(actual)).Zeros(request->IsOld() ? 0 : sizeof(uint64_t));
    return 0;
}

int HgfsServerClose(HgfsRequest* request) {
    const std::optional<uint32_t> handle = HgfsUnpackClose(request->header);
    if (!handle) {
        return HGFS_INTERNAL_ERROR;
    }
    const int error = request->server->nodes.Close(request->session, *handle);
    return error != 0 ? error : request->Done();
}
