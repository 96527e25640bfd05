// Files to the guest.
#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>

#include "lib/hgFileCopy/copyMessages.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/log/log.h"

namespace {

// The longest names for which a request fits into the smallest packet that guests take.
constexpr size_t MAX_CREATE_DIR_NAME = 6129;
constexpr size_t MAX_LINK_NAME = 6125;
constexpr size_t MAX_LINK_NAMES = 6127;
constexpr size_t MAX_OPEN_NAME = 6121;
constexpr size_t MAX_OPEN_V3_NAME = 6054;

constexpr uint8_t OWNER_READ_WRITE = 6;
constexpr uint8_t OWNER_ALL = 7;
constexpr uint32_t STREAM_ACCESS = 0xC00E0000;  // what a Windows guest asks for backup streams
// With one of these chosen, files are sent to the guest from their start to their end.
constexpr uint32_t SEQUENTIAL_ATTRIBUTES = 0x7E00FC0;

uint32_t NameTooLong() {
    Log("%s: remote file name is too large\n", "HGFileCopy");
    return HGFS_STATUS_INVALID_NAME;
}

}  // namespace

CopyStep HGFileCopyState::SendEntry(HGFileCopyFileInfo* info) {
    const bool isReader = kind == HGFileCopyOpType::ReaderToGuest;
    const std::string name = isReader ? HGFileCopyDisplayName(info->remoteName, '\0')
                                      : HGFileCopyDisplayName(info->localPath, '/');
    if (progress.Update("@&!*@*@(msg.HGFileCopy.WriteFile)"
                        "Copying file \"%s\" to virtual machine",
                        name)) {
        co_return HGFS_STATUS_GENERIC_ERROR;
    }
    if (info->isClosing) {
        co_return co_await SetGuestFileAttr(info);
    }
    if (info->attr.type == HGFS_TYPE_DIRECTORY) {
        co_return co_await SendDirectory(info);
    }
    if (info->attr.type == HGFS_TYPE_SYMLINK) {
        co_return Has(HGFILECOPY_SKIP_SPECIAL) ? 0 : co_await SendLink(info);
    }
    if (!isReader) {
        localFile.Reset(open(info->localPath.c_str(),
                             O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
        if (!localFile) {
            const int error = errno;
            Log("%s: Local file open error %s: %d\n", "HGFileCopy", info->localPath.c_str(), error);
            co_return Fail(HgfsStatusOfError(error), MSG_NO_OPEN_LOCAL_READ);
        }
    }
    uint32_t status =
        isReader ? co_await OpenGuestFileForReader(info) : co_await OpenGuestFile(info);
    if (status == 0) {
        status = co_await SendData(info);
    }
    if (status != 0) {
        co_return status;
    }
    localFile.Reset();
    status = co_await CloseGuestFile();
    if (status != 0) {
        co_return Fail(status, MSG_NO_GUEST_CLOSE);
    }
    co_return co_await SetGuestFileAttr(info);
}

CopyStep HGFileCopyState::SendDirectory(const HGFileCopyFileInfo* info) {
    if (info->remoteName.size() > MAX_CREATE_DIR_NAME) {
        co_return NameTooLong();
    }
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).Put(OWNER_ALL).ShortName(info->remoteName);
    const uint32_t status = co_await Send(HGFS_OP_CREATE_DIR, std::move(payload));
    if (status == HGFS_STATUS_FILE_EXISTS) {
        HgfsAttr attr;
        std::string target;
        const uint32_t found = co_await GetGuestFileAttr(info->remoteName, &attr, &target);
        if (found == 0 && attr.type == HGFS_TYPE_DIRECTORY) {
            co_return 0;
        }
        Log("%s Operation aborted [%s] %d\n", "HGFileCopyIsGuestFileDirCB",
            CPName_DebugString(info->remoteName).c_str(), static_cast<int>(status));
        co_return status;
    }
    if (status != 0) {
        Log("%s: Error creating dir on guest (%d)\n", "HGFileCopyFinishedCreateDirCB",
            static_cast<int>(status));
        co_return Fail(status, status == HGFS_STATUS_NAME_TOO_LONG ? MSG_FILE_NAME_TOO_LONG
                                                                   : MSG_NO_CREATE_DIR);
    }
    co_return 0;
}

CopyStep HGFileCopyState::SendLink(const HGFileCopyFileInfo* info) {
    if (info->remoteName.size() > MAX_LINK_NAME) {
        co_return NameTooLong();
    }
    std::string target(HGFS_MAX_PATH, '\0');
    const ssize_t length = readlink(info->localPath.c_str(), target.data(), target.size());
    if (length < 0) {
        co_return Fail(HGFS_STATUS_NO_SUCH_FILE_OR_DIR, MSG_NO_OPEN_LOCAL_SYMLINK);
    }
    target.resize(static_cast<size_t>(length));
    if (target.size() >= MAX_LINK_NAMES - info->remoteName.size()) {
        co_return Fail(HGFS_STATUS_INVALID_NAME, MSG_SYMLINK_NAME_TOO_LONG);
    }
    std::replace(target.begin(), target.end(), '/', '\0');
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).ShortName(info->remoteName).ShortName(target);
    const uint32_t status = co_await Send(HGFS_OP_CREATE_SYMLINK, std::move(payload));
    if (status == 0) {
        co_return 0;  // setting attributes could reach the file that the link leads to
    }
    const bool isUnknown =
        status == HGFS_STATUS_PROTOCOL_ERROR || status == HGFS_STATUS_OPERATION_NOT_SUPPORTED;
    Log(isUnknown ? "%s: symlink not supported [%s] (%d)\n"
                  : "%s: Error creating symlink [%s] (%d)\n",
        "HGFileCopyFinishedSendSymlinkToGuestCB", CPName_DebugString(info->remoteName).c_str(),
        static_cast<int>(status));
    if (isUnknown) {
        co_return Fail(status, MSG_SYMLINK_NOT_SUPPORTED);
    }
    co_return Fail(status == HGFS_STATUS_TRANSPORT_ERROR ? status : HGFS_STATUS_GENERIC_ERROR,
                   MSG_NO_SYMLINK_CREATE);
}

CopyStep HGFileCopyState::OpenGuestFile(const HGFileCopyFileInfo* info) {
    if (info->remoteName.size() > MAX_OPEN_NAME) {
        co_return NameTooLong();
    }
    const bool isForced = kind == HGFileCopyOpType::SendWithAttr && attributes &&
                          (attributes->flags & SEQUENTIAL_ATTRIBUTES) != 0;
    guestFileIsSequential = isForced || IsSequential(info->attr);
    const uint32_t mode = (IsFromGuest() ? HGFS_MODE_READ_ONLY : HGFS_MODE_WRITE_ONLY) |
                          (guestFileIsSequential ? HGFS_MODE_SEQUENTIAL : 0u);
    const uint32_t open = IsFromGuest() ? HGFS_OPEN_EXISTING : HGFS_OPEN_CREATE_OR_TRUNCATE;
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).Put(mode).Put(open).Put(OWNER_READ_WRITE).ShortName(info->remoteName);
    const uint32_t status = co_await Send(HGFS_OP_OPEN, std::move(payload));
    HgfsReader opened = Reply();
    const uint32_t handle = opened.Take<uint32_t>();
    if (status != 0) {
        Log("%s: Error opening [%s] result (%d)\n", "HGFileCopyFinishedOpenFileCB",
            CPName_DebugString(info->remoteName).c_str(), static_cast<int>(status));
        co_return Fail(status, status == HGFS_STATUS_NAME_TOO_LONG ? MSG_FILE_NAME_TOO_LONG
                                                                   : MSG_NO_GUEST_OPEN);
    }
    if (!opened.Ok()) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    guestFile = handle;
    offset = 0;
    co_return 0;
}

CopyStep HGFileCopyState::OpenGuestFileForReader(const HGFileCopyFileInfo* info) {
    if (info->remoteName.size() > MAX_OPEN_V3_NAME) {
        co_return NameTooLong();
    }
    guestFileIsSequential = reader.useStream || IsSequential(info->attr);
    const uint32_t mode =
        HGFS_MODE_WRITE_ONLY | (guestFileIsSequential ? HGFS_MODE_SEQUENTIAL : 0u);
    const uint64_t mask = HGFS_OPEN_HAS_MODE | HGFS_OPEN_HAS_FLAGS | HGFS_OPEN_HAS_OWNER_PERMS |
                          HGFS_OPEN_HAS_NAME |
                          (reader.useStream ? uint64_t{HGFS_OPEN_HAS_DESIRED_ACCESS} : 0);
    std::vector<uint8_t> payload;
    HgfsWriter writer(&payload);
    writer.Put(mask).Put(mode).Put<uint32_t>(HGFS_OPEN_CREATE_OR_TRUNCATE);
    writer.Put<uint8_t>(0).Put(OWNER_READ_WRITE).Zeros(2 + 2 * sizeof(uint64_t));
    writer.Put(reader.useStream ? STREAM_ACCESS : 0u);
    writer.Zeros(2 * sizeof(uint32_t) + 2 * sizeof(uint64_t)).LongName({.name = info->remoteName});
    const uint32_t status = co_await Send(HGFS_OP_OPEN_V3, std::move(payload));
    if (status == HGFS_STATUS_PROTOCOL_ERROR && !reader.useStream) {
        co_return co_await OpenGuestFile(info);
    }
    HgfsReader opened = Reply();
    const uint32_t handle = opened.Take<uint32_t>();
    if (status != 0 || !opened.Ok()) {
        co_return Fail(status != 0 ? status : uint32_t{HGFS_STATUS_PROTOCOL_ERROR},
                       MSG_NO_GUEST_OPEN);
    }
    guestFile = handle;
    offset = 0;
    co_return 0;
}

CopyStep HGFileCopyState::SendData(const HGFileCopyFileInfo* info) {
    std::vector<uint8_t> data(HGFILECOPY_CHUNK);
    for (;;) {
        // A guest that falls back to the old write, or takes less, gets the rest from here again.
        const size_t chunk = writeOp == HGFS_OP_WRITE ? HGFILECOPY_OLD_CHUNK : HGFILECOPY_CHUNK;
        const std::span<uint8_t> space = std::span(data).first(chunk);
        uint32_t count = 0;
        if (kind == HGFileCopyOpType::ReaderToGuest) {
            if (const int error = reader.transfer(space, offset, &count); error != 0) {
                co_return Fail(HgfsStatusOfError(error), MSG_ERR_READ_CALLBACK,
                               HGFileCopyDisplayName(info->remoteName, '\0'));
            }
            count = std::min(count, static_cast<uint32_t>(chunk));
        } else {
            const ssize_t actual =
                pread(localFile.Get(), space.data(), space.size(), static_cast<off_t>(offset));
            if (actual < 0) {
                const int error = errno;
                Log("%s: Error reading local file: \"%s\"(%i)\n", "HGFileCopyWriteGuestFile",
                    info->localPath.c_str(), error);
                co_return Fail(HgfsStatusOfError(error), MSG_ERR_READ_LOCAL_FILE,
                               HGFileCopyDisplayName(info->localPath, '/'));
            }
            count = static_cast<uint32_t>(actual);
        }
        if (count == 0) {
            co_return 0;
        }
        const uint32_t status = co_await WriteChunk(space.first(count));
        if (status != 0) {
            co_return status;
        }
        if (progress.Update(nullptr, "")) {
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
    }
}

// A request that a checkpoint has cut off is sent again, though the guest can have served it. So
// the data must go to their place in the file, and not to its end, wherever there are places.
CopyStep HGFileCopyState::WriteChunk(std::span<const uint8_t> data) {
    const uint8_t flags = guestFileIsSequential ? HGFS_WRITE_APPEND : 0;
    uint32_t status;
    do {
        if (writeOp == HGFS_OP_WRITE) {
            data = data.first(std::min<size_t>(data.size(), HGFILECOPY_OLD_CHUNK));
        }
        const auto size = static_cast<uint32_t>(data.size());
        std::vector<uint8_t> payload;
        HgfsWriter writer(&payload);
        if (writeOp == HGFS_OP_WRITE_WIN32_STREAM_V3) {
            writer.Put(*guestFile).Put<uint32_t>(reader.noSecurity ? 1 : 0).Put<uint32_t>(0);
            writer.Put(size).Zeros(sizeof(uint64_t));
        } else {
            writer.Put(*guestFile).Put(flags).Put(offset).Put(size);
            writer.Zeros(writeOp == HGFS_OP_WRITE ? 0 : sizeof(uint64_t));
        }
        payload.insert(payload.end(), data.begin(), data.end());
        if (writeOp == HGFS_OP_WRITE_WIN32_STREAM_V3) {
            writer.Zeros(1);
        }
        status = co_await Send(writeOp, std::move(payload));
    } while (!reader.useStream && FallBack(status, &writeOp, HGFS_OP_WRITE));
    if (status != 0) {
        Log("%s: Error writing guest file (%d)\n", "HGFileCopyFinishedWriteFileCB",
            static_cast<int>(status));
        co_return Fail(status, MSG_NO_GUEST_WRITE);
    }
    HgfsReader written = Reply();
    const uint32_t actual = written.Take<uint32_t>();
    if (!written.Ok()) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    if (actual == 0) {
        Log("%s: The Hgfs server wrote 0 bytes. Aborting copy.\n", "HGFileCopyFinishedWriteFileCB");
        co_return Fail(HGFS_STATUS_GENERIC_ERROR, MSG_GUEST_WROTE_NOTHING);
    }
    const uint64_t taken = std::min<uint64_t>(actual, data.size());
    offset += taken;
    progress.AddCopied(taken);
    co_return 0;
}
