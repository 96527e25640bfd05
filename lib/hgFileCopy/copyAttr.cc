// Attributes on both sides of a copy.
#include <sys/stat.h>

#include <algorithm>

#include "lib/hgFileCopy/copyMessages.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/log/log.h"

namespace {

// The longest names for which a request fits into the smallest packet that guests take.
constexpr size_t MAX_GET_ATTR_NAME = 6120;
constexpr size_t MAX_SET_ATTR_NAME = 6016;
constexpr size_t MAX_LINK_TARGET = 6028;

// The flag that keeps an attribute is its set flag moved up by 16 bits: 0x4 would become 0x40000.
constexpr uint32_t KEEP_SHIFT = 16;
constexpr uint8_t MAY_READ = 4;
constexpr uint8_t MAY_WRITE = 2;

uint32_t NameTooLong(const std::string& name) {
    Log("%s: file name %zu exceeds HGFS packet\n", "HGFileCopy", name.size());
    return HGFS_STATUS_INVALID_NAME;
}

// Times and permissions of a file of the host.
HgfsAttr LocalAttr(const std::string& path) {
    HgfsAttr attr;
    struct stat status;
    // lstat describes a symbolic link itself, not the file it points to.
    if (lstat(path.c_str(), &status) != 0) {
        Log("%s: File %s error get attributes.\n", "HGFileCopyGetLocalAttr", path.c_str());
        return attr;
    }
    attr.mask = HGFS_ATTR_CREATION_TIME | HGFS_ATTR_ACCESS_TIME | HGFS_ATTR_WRITE_TIME |
                HGFS_ATTR_CHANGE_TIME | HGFS_ATTR_SPECIAL_PERMS | HGFS_ATTR_OWNER_PERMS |
                HGFS_ATTR_GROUP_PERMS | HGFS_ATTR_OTHER_PERMS;
    // struct stat has no creation time in POSIX, so the access time stands in for it.
    attr.creationTime = attr.accessTime = HgfsTimeToWire(status.st_atim);
    attr.writeTime = HgfsTimeToWire(status.st_mtim);
    attr.changeTime = HgfsTimeToWire(status.st_ctim);
    for (size_t i = 0; i < attr.perms.size(); i++) {
        // Takes three bits at a time from the top: special, owner, group, others. Mode 04755 gives
        // 4, 7, 5, 5.
        attr.perms[i] = static_cast<uint8_t>(status.st_mode >> (9 - 3 * i) & 7);
    }
    return attr;
}

// What the first version of the request has in place of a mask.
uint8_t UpdateByte(uint64_t mask) {
    // Maps mask bits to update bits; attributes without a row are dropped. Write time with owner
    // permissions gives 0x88 | 0x20 = 0xa8, while group permissions alone give 0.
    constexpr struct {
        uint64_t attr;
        uint8_t update;
    } bits[] = {
        {HGFS_ATTR_CREATION_TIME, 0x02},
        {HGFS_ATTR_ACCESS_TIME, 0x44},  // and that it is a value of ours
        {HGFS_ATTR_WRITE_TIME, 0x88},
        {HGFS_ATTR_CHANGE_TIME, 0x10},
        {HGFS_ATTR_OWNER_PERMS, 0x20},
    };
    uint8_t update = 0;
    for (const auto& bit : bits) {
        update |= (mask & bit.attr) != 0 ? bit.update : uint8_t{0};
    }
    return update;
}

}  // namespace

// Lays the caller's wishes over attributes that were already read. Without any wishes they stay as
// they are. Otherwise an attribute with neither a set flag nor a keep flag leaves the mask, so it
// is not passed on.
void HGFileCopyState::Override(HgfsAttr* attr) const {
    if (!attributes) {
        return;
    }
    const HGFileCopyAttrOverride& wanted = *attributes;
    // Three outcomes: the set flag stores the value and adds the mask bit, the keep flag changes
    // nothing, and neither clears the mask bit. The set flag wins when both are given. The
    // parameters are `auto` because the fields differ in type.
    const auto apply = [&](uint32_t flag, uint64_t mask, auto* to, auto value) {
        if ((wanted.flags & flag) != 0) {
            *to = value;
            attr->mask |= mask;
        } else if ((wanted.flags & flag << KEEP_SHIFT) == 0) {
            attr->mask &= ~mask;
        }
    };
    apply(HGFILECOPY_SET_CREATION_TIME, HGFS_ATTR_CREATION_TIME, &attr->creationTime,
          wanted.creationTime);
    apply(HGFILECOPY_SET_WRITE_TIME, HGFS_ATTR_WRITE_TIME, &attr->writeTime, wanted.writeTime);
    apply(HGFILECOPY_SET_ACCESS_TIME, HGFS_ATTR_ACCESS_TIME, &attr->accessTime, wanted.accessTime);
    apply(HGFILECOPY_SET_CHANGE_TIME, HGFS_ATTR_CHANGE_TIME, &attr->changeTime, wanted.changeTime);
    apply(HGFILECOPY_SET_OWNER_PERMS, HGFS_ATTR_OWNER_PERMS, &attr->perms[1], wanted.ownerPerms);
    apply(HGFILECOPY_SET_GROUP_PERMS, HGFS_ATTR_GROUP_PERMS, &attr->perms[2], wanted.groupPerms);
    apply(HGFILECOPY_SET_OTHER_PERMS, HGFS_ATTR_OTHER_PERMS, &attr->perms[3], wanted.otherPerms);
    apply(HGFILECOPY_SET_SPECIAL_PERMS, HGFS_ATTR_SPECIAL_PERMS, &attr->perms[0],
          wanted.specialPerms);
    apply(HGFILECOPY_SET_USER_ID, HGFS_ATTR_USER_ID, &attr->userId, wanted.userId);
    apply(HGFILECOPY_SET_GROUP_ID, HGFS_ATTR_GROUP_ID, &attr->groupId, wanted.groupId);
    // File flags have no keep flag: unless they are set, flags and mask bit stay untouched.
    if ((wanted.flags & HGFILECOPY_SET_FILE_FLAGS) == 0) {
        return;
    }
    // Moves three bits to their places on the wire: 0x2 to 0x1, 0x4 to 0x2 and 0x20 to 0x4. So
    // 0x22 becomes 0x5.
    attr->flags = ((wanted.fileFlags & 0x2) != 0 ? 0x1 : 0) |
                  ((wanted.fileFlags & 0x4) != 0 ? 0x2 : 0) |
                  ((wanted.fileFlags & 0x20) != 0 ? 0x4 : 0);
    attr->mask |= HGFS_ATTR_FLAGS;
    if ((wanted.fileFlags & 0x1) != 0) {
        // Bit 0x1 has no place in the flags and is expressed by the owner's permissions. This must
        // follow the calls of `apply`, which decide whether perms[1] counts. Permissions of 7
        // become 5; when the mask lacks them, the old value is ignored and the result is 4.
        const bool hasPerms = (attr->mask & HGFS_ATTR_OWNER_PERMS) != 0;
        const unsigned perms = hasPerms ? attr->perms[1] & ~unsigned{MAY_WRITE} : 0u;
        attr->perms[1] = static_cast<uint8_t>(perms | MAY_READ);
        attr->mask |= HGFS_ATTR_OWNER_PERMS;
    }
}

// The name is taken by value, so the coroutine keeps its own copy while it waits for the guest.
CopyStep HGFileCopyState::GetGuestFileAttr(std::string remoteName, HgfsAttr* attr,
                                           std::string* linkTarget) {
    if (remoteName.size() > MAX_GET_ATTR_NAME) {
        co_return NameTooLong(remoteName);
    }
    uint32_t status;
    // The payload is built anew in each round, because Send takes it away and its layout depends
    // on getAttrOp. That is a member, so a change to it outlasts this call.
    do {
        std::vector<uint8_t> payload;
        // The second version has hints and a handle before the name.
        HgfsWriter(&payload)
            .Zeros(getAttrOp == HGFS_OP_GETATTR ? 0 : sizeof(uint64_t) + sizeof(uint32_t))
            .ShortName(remoteName);
        status = co_await Send(getAttrOp, std::move(payload));
    } while (FallBack(status, &getAttrOp, HGFS_OP_GETATTR));
    if (status != 0) {
        co_return status;
    }
    HgfsReader reader = Reply();
    // Only the second version brings a link target. After the first one it stays empty, which
    // GetEntry takes as not yet known.
    linkTarget->clear();
    if (getAttrOp == HGFS_OP_GETATTR) {
        *attr = reader.AttrV1();
    } else {
        *attr = reader.AttrV2();
        *linkTarget = reader.ShortName().name;
        // The target arrives with zero bytes between its parts: a\0b becomes a/b.
        std::replace(linkTarget->begin(), linkTarget->end(), '\0', '/');
    }
    // One check after all the reads covers a reply that is cut short. A type is required because
    // the listing chooses its path by it.
    if (!reader.Ok() || (attr->mask & HGFS_ATTR_TYPE) == 0) {
        Log("%s: getattr V2 remote file type is not valid: protocol error\n",
            "HGFileCopyFinishedGetFileAttrCB");
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    if (linkTarget->size() > MAX_LINK_TARGET) {
        co_return Fail(HGFS_STATUS_INVALID_NAME, MSG_TARGET_TOO_LONG);
    }
    co_return 0;
}

// A guest that refuses attributes has the file all the same.
CopyStep HGFileCopyState::SetGuestFileAttr(const HGFileCopyFileInfo* info) {
    const bool hasLocal = kind == HGFileCopyOpType::Send;
    // Only a send starts from the host's file. For other kinds the attributes come from the
    // override alone.
    HgfsAttr attr = hasLocal ? LocalAttr(info->localPath) : HgfsAttr{};
    Override(&attr);
    // With nothing left to set, no request goes out.
    if (attr.mask == 0) {
        co_return 0;
    }
    // Unlike a refusal by the guest, a name that is too long is returned to the caller as an
    // error.
    if (info->remoteName.size() > MAX_SET_ATTR_NAME) {
        co_return NameTooLong(info->remoteName);
    }
    uint32_t status;
    do {
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        // The first version starts with the update byte, the second with hints, and the second has
        // four more bytes before the name. The loop therefore writes the whole request again after
        // a fallback.
        if (setAttrOp == HGFS_OP_SETATTR) {
            writer.Put(UpdateByte(attr.mask)).AttrV1(attr);
        } else {
            const uint64_t hints =
                ((attr.mask & HGFS_ATTR_ACCESS_TIME) != 0 ? HGFS_ATTR_HINT_SET_ACCESS_TIME : 0) |
                ((attr.mask & HGFS_ATTR_WRITE_TIME) != 0 ? HGFS_ATTR_HINT_SET_WRITE_TIME : 0);
            writer.Put(hints).AttrV2(attr).Zeros(sizeof(uint32_t));
        }
        writer.ShortName(info->remoteName);
        status = co_await Send(setAttrOp, std::move(payload));
    } while (FallBack(status, &setAttrOp, HGFS_OP_SETATTR));
    if (status != 0) {
        Log("%s: Error setting guest file attr (%d)\n", "HGFileCopyFinishedSetFileAttrCB",
            static_cast<int>(status));
    }
    // A refusal is only logged. A transport error is passed on, since it concerns the connection
    // and not this one file.
    co_return status == HGFS_STATUS_TRANSPORT_ERROR ? status : 0;
}
