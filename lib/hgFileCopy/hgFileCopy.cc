#include "lib/hgFileCopy/hgFileCopy.h"

#include <sys/stat.h>

#include <algorithm>

#include "lib/hgFileCopy/copyMessages.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/hgfsServer/cpName.h"
#include "lib/log/log.h"
#include "lib/misc/encoding/littleEndian.h"
#include "lib/unicode/unicode.h"
#include "lib/user/msg.h"

namespace {

constexpr uint32_t REQUEST_ID = 0x80000000;
constexpr uint32_t MAX_PACKET = 63488;
constexpr uint32_t OLD_SERVER_ID = 1;  // how a server without V4 reads the version byte

using List = std::function<CopyStep(HGFileCopyState*)>;

std::optional<std::string> RemoteName(const std::string& path, uint32_t flags) {
    const bool isWindows = (flags & HGFILECOPY_WINDOWS_GUEST) != 0;
    const bool isWhole = isWindows ? path.starts_with("\\\\") || (path.size() > 1 && path[1] == ':')
                                   : path.starts_with('/');
    const std::string name =
        isWindows ? CPName_FromWindowsRootPath(path) : CPName_FromPosixRootPath(path);
    if (!isWhole || name.size() >= HGFS_MAX_PATH) {
        Log("%s: Error, cannot convert %s to CPName\n", "HGFileCopy", path.c_str());
        return std::nullopt;
    }
    return name;
}

void SendOne(HGFileCopyOpType kind, const std::string& localPath, const std::string& remotePath,
             HGFileCopyCaller caller, uint32_t flags,
             const std::optional<HGFileCopyAttrOverride>& attributes) {
    auto copy = std::make_unique<HGFileCopyState>(kind, std::move(caller), flags);
    copy->attributes = attributes;
    HGFileCopyState::Run(std::move(copy), [=](HGFileCopyState* state) -> CopyStep {
        const std::optional<std::string> name = RemoteName(remotePath, state->flags);
        if (!name) {
            co_return HGFS_STATUS_INVALID_NAME;
        }
        co_return co_await state->ListLocal(localPath, *name);
    });
}

void GetOne(HGFileCopyOpType kind, const std::string& localPath, const std::string& remotePath,
            HGFileCopyCaller caller, uint32_t flags,
            const std::optional<HGFileCopyAttrOverride>& attributes) {
    auto copy = std::make_unique<HGFileCopyState>(kind, std::move(caller), flags);
    copy->attributes = attributes;
    HGFileCopyState::Run(std::move(copy), [=](HGFileCopyState* state) -> CopyStep {
        const std::optional<std::string> name = RemoteName(remotePath, state->flags);
        if (!name) {
            co_return HGFS_STATUS_INVALID_NAME;
        }
        const size_t slash = localPath.rfind('/');
        state->displayBase = slash == std::string::npos ? "" : localPath.substr(0, slash + 1);
        if (const int error = state->tree.Open(state->displayBase); error != 0) {
            co_return HgfsStatusOfError(error);
        }
        co_return co_await state->ListRemote(*name, localPath.substr(state->displayBase.size()));
    });
}

}  // namespace

std::string HGFileCopyDisplayName(const std::string& path, char separator) {
    const std::string name = path.substr(path.rfind(separator) + 1);
    return Unicode_IsValidUTF8String(name)
               ? name
               : Unicode_EscapeBuffer(name.data(), static_cast<ptrdiff_t>(name.size()),
                                      UnicodeEncoding::Utf8);
}

uint32_t HGFileCopyState::Fail(uint32_t status, const char* text, const std::string& argument) {
    message_ = text;
    messageArgument_ = argument;
    return status;
}

bool HGFileCopyState::FallBack(uint32_t status, uint32_t* operation, uint32_t older) {
    if (status != HGFS_STATUS_PROTOCOL_ERROR || *operation == older) {
        return false;
    }
    *operation = older;
    return true;
}

bool HGFileCopyState::IsSequential(const HgfsAttr& attr) const {
    return Has(HGFILECOPY_SEQUENTIAL) ||
           (Has(HGFILECOPY_SKIP_SPECIAL) && (attr.flags & HGFS_FLAG_NOT_SEEKABLE) != 0);
}

CopyStep HGFileCopyState::Exchange(std::vector<uint8_t> packet) {
    CopyAnswer answer;
    uint32_t status = 0;
    caller.transport(packet, [&](uint32_t result, std::span<const uint8_t> bytes) {
        status = result;
        reply.assign(bytes.begin(), bytes.end());
        answer.Arrive();
    });
    co_await answer;
    co_return status;
}

CopyStep HGFileCopyState::Send(uint32_t operation, std::vector<uint8_t> payload) {
    const bool hasOldHeader = operation < HGFS_OP_OPEN_V3;
    std::vector<uint8_t> packet;
    HgfsWriter writer(&packet);
    if (isV4_) {
        const size_t size =
            HGFS_V4_HEADER_SIZE + (hasOldHeader ? HGFS_OLD_HEADER_SIZE : 0) + payload.size();
        writer.Put<uint32_t>(version_).Put(HGFS_V4_MARKER).Put(static_cast<uint32_t>(size));
        writer.Put(static_cast<uint32_t>(HGFS_V4_HEADER_SIZE)).Put(REQUEST_ID).Put(operation);
        writer.Put<uint32_t>(0).Put(HGFS_V4_REQUEST).Put<uint32_t>(0).Put(session_).Zeros(8);
    }
    if (!isV4_ || hasOldHeader) {
        writer.Put(REQUEST_ID).Put(operation);
    }
    packet.insert(packet.end(), payload.begin(), payload.end());
    const uint32_t delivered = co_await Exchange(std::move(packet));
    if (delivered != 0) {
        co_return delivered;
    }
    if (reply.size() < HGFS_OLD_HEADER_SIZE) {
        co_return HGFS_STATUS_GENERIC_ERROR;
    }
    uint32_t status = LoadLittleEndian<uint32_t>(&reply[4]);
    size_t headerSize = HGFS_OLD_HEADER_SIZE;
    if (isV4_) {
        HgfsHeader header;
        if (HgfsUnpackHeaderV4(reply, &header) != 0 || !header.isV4 ||
            header.operation != operation || header.requestId != REQUEST_ID) {
            co_return HGFS_STATUS_PROTOCOL_ERROR;
        }
        status = LoadLittleEndian<uint32_t>(&reply[24]);
        if (status == 0 && operation != HGFS_OP_CREATE_SESSION_V4 && header.sessionId != session_) {
            co_return HGFS_STATUS_STALE_SESSION;
        }
        headerSize = static_cast<size_t>(header.payload.data() - reply.data()) +
                     (hasOldHeader ? HGFS_OLD_HEADER_SIZE : 0);
    } else if (LoadLittleEndian<uint32_t>(reply.data()) != REQUEST_ID) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    if (status == 0 && reply.size() < headerSize) {
        co_return HGFS_STATUS_PROTOCOL_ERROR;
    }
    headerSize_ = headerSize;
    co_return status;
}

HgfsReader HGFileCopyState::Reply() const {
    // That of a failure may end before its header does.
    return HgfsReader(std::span(reply).subspan(std::min(headerSize_, reply.size())));
}

CopyStep HGFileCopyState::CreateSession() {
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).Put<uint32_t>(0).Put(MAX_PACKET).Zeros(16);
    isV4_ = true;
    uint32_t status = co_await Send(HGFS_OP_CREATE_SESSION_V4, std::move(payload));
    if (status == 0) {
        HgfsReader reader = Reply();
        session_ = reader.Take<uint64_t>();
        version_ = reply[0];
        hasSession_ = reader.Ok();
        status = reader.Ok() ? status : uint32_t{HGFS_STATUS_PROTOCOL_ERROR};
        Log("%s: Successfully created the session.\n", "HGFileCopyCreateSessionCB");
        co_return status;
    }
    isV4_ = false;
    const bool isOldServer = reply.size() >= HGFS_OLD_HEADER_SIZE &&
                             reply.size() < HGFS_V4_HEADER_SIZE &&
                             LoadLittleEndian<uint32_t>(reply.data()) == OLD_SERVER_ID &&
                             LoadLittleEndian<uint32_t>(&reply[4]) == HGFS_STATUS_PROTOCOL_ERROR;
    if (isOldServer) {
        co_return 0;
    }
    Log("%s: Error (%d)\n", "HGFileCopyCreateSessionCB", static_cast<int>(status));
    co_return status == HGFS_STATUS_TRANSPORT_ERROR ? HGFS_STATUS_PROTOCOL_ERROR : status;
}

CopyStep HGFileCopyState::CloseGuestFile() {
    std::vector<uint8_t> payload;
    HgfsWriter(&payload).Put(*guestFile);
    guestFile.reset();
    co_return co_await Send(HGFS_OP_CLOSE, std::move(payload));
}

CopyStep HGFileCopyState::Work(List list) {
    // The host's files are listed before the guest is bothered, the guest's can't be.
    uint32_t status = IsFromGuest() ? 0 : co_await list(this);
    if (status == 0) {
        status = co_await CreateSession();
    }
    if (status == 0 && IsFromGuest()) {
        status = co_await list(this);
    }
    for (current_ = 0; status == 0 && current_ < entries.size(); current_++) {
        HGFileCopyFileInfo* const info = &entries[current_];
        if (!skipPrefix.empty() && (info->localPath + "/").starts_with(skipPrefix)) {
            continue;
        }
        skipPrefix.clear();
        status = IsFromGuest() ? co_await GetEntry(info) : co_await SendEntry(info);
        if (status != 0) {
            break;
        }
    }
    co_return status;
}

void HGFileCopyState::DeleteCopied(size_t current) {
    if (!IsGet() || !(Has(HGFILECOPY_DELETE_ALL) || Has(HGFILECOPY_DELETE_CURRENT))) {
        return;
    }
    for (size_t i = std::min(current + 1, entries.size()); i-- > 0;) {
        const HGFileCopyFileInfo& info = entries[i];
        const bool isDeleted =
            i == current || (Has(HGFILECOPY_DELETE_ALL) && info.attr.type != HGFS_TYPE_SYMLINK);
        if (info.isCreated && isDeleted) {
            tree.Delete(info.localPath);
        }
    }
}

CopyTask HGFileCopyState::Run(std::unique_ptr<HGFileCopyState> copy, List list) {
    uint32_t status = co_await copy->Work(std::move(list));
    if (copy->guestFile && status != HGFS_STATUS_TRANSPORT_ERROR) {
        co_await copy->CloseGuestFile();
    }
    if (copy->hasSession_ && status != HGFS_STATUS_TRANSPORT_ERROR) {
        std::vector<uint8_t> payload(8);
        const uint32_t destroyed =
            co_await copy->Send(HGFS_OP_DESTROY_SESSION_V4, std::move(payload));
        if (destroyed != 0) {
            Log("%s: Error (%d)\n", "HGFileCopyDestroySessionCB", static_cast<int>(destroyed));
        }
    }
    copy->localFile.Reset();
    if (status == 0) {
        copy->progress.End();
        if (copy->caller.completion(true, 0)) {
            if (copy->leftOut != 0 && !copy->Has(HGFILECOPY_SILENT)) {
                Msg_AppendAndPost(MsgSeverity::Warning, MSG_LEFT_OUT,
                                  HGFileCopyDisplayName(copy->leftOutName, '/').c_str(),
                                  copy->leftOut);
            }
            co_return;
        }
    }
    copy->DeleteCopied(copy->current_);
    copy->caller.completion(false, status);
    copy->progress.End();
    if (copy->message_ != nullptr && !copy->Has(HGFILECOPY_SILENT)) {
        if (copy->messageArgument_.empty()) {
            Msg_AppendString(copy->message_);
            Msg_Post(MsgSeverity::Error);
        } else {
            Msg_AppendAndPost(MsgSeverity::Error, copy->message_, copy->messageArgument_.c_str());
        }
    }
}

void HGFileCopy_SendFiles(const std::vector<std::string>& localPaths,
                          const std::vector<std::string>& remoteNames,
                          const std::string& remoteBase, HGFileCopyCaller caller, uint32_t flags) {
    auto copy = std::make_unique<HGFileCopyState>(HGFileCopyOpType::Send, std::move(caller), flags);
    HGFileCopyState::Run(std::move(copy), [=](HGFileCopyState* state) -> CopyStep {
        if (localPaths.size() != remoteNames.size()) {
            co_return HGFS_STATUS_INVALID_NAME;
        }
        if (state->progress.Update("@&!*@*@(msg.HGFileCopy.preparewrite)"
                                   "Preparing to copy files to virtual machine",
                                   "")) {
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
        for (size_t i = 0; i < localPaths.size(); i++) {
            std::string name = remoteBase;
            name += '\0';
            name += CPName_FromPosixPath(remoteNames[i]);
            const uint32_t status = co_await state->ListLocal(localPaths[i], name);
            if (status != 0) {
                co_return status;
            }
        }
        co_return 0;
    });
}

void HGFileCopy_GetFiles(const std::string& stagingDirectory,
                         const std::vector<std::string>& remoteNames, HGFileCopyCaller caller,
                         uint32_t flags) {
    auto copy = std::make_unique<HGFileCopyState>(HGFileCopyOpType::Get, std::move(caller), flags);
    HGFileCopyState::Run(std::move(copy), [=](HGFileCopyState* state) -> CopyStep {
        if (stagingDirectory.empty()) {
            Warning("%s: caller didn't supply staging directory\n", "HGFileCopy_GetFiles");
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
        if (remoteNames.empty()) {
            Log("%s: invalid remote file list\n", "HGFileCopy_GetFiles");
            co_return HGFS_STATUS_INVALID_NAME;
        }
        const size_t slash = stagingDirectory.rfind('/');
        const size_t baseSize = slash == std::string::npos ? 0 : slash + 1;
        state->displayBase = stagingDirectory.substr(0, baseSize);
        constexpr mode_t ownerOnly = 0700;
        mkdir(state->displayBase.c_str(), ownerOnly);
        if (state->tree.Open(state->displayBase) != 0) {
            Log("%s: Unable to create staging directory [%s]\n", "HGFileCopy_GetFiles",
                stagingDirectory.c_str());
            co_return HGFS_STATUS_NO_SUCH_FILE_OR_DIR;
        }
        if (state->progress.Update("@&!*@*@(msg.HGFileCopy.prepareread)"
                                   "Preparing to copy files from virtual machine",
                                   "")) {
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
        for (const std::string& name : remoteNames) {
            const std::string last = name.substr(name.rfind('\0') + 1);
            const std::optional<std::string> local = HGFileCopyLocalName(last);
            if (!local) {
                co_return HGFS_STATUS_INVALID_NAME;
            }
            const uint32_t status =
                co_await state->ListRemote(name, stagingDirectory.substr(baseSize) + *local);
            if (status != 0) {
                co_return status;
            }
        }
        co_return 0;
    });
}

void HGFileCopy_SendFile(const std::string& localPath, const std::string& remotePath,
                         HGFileCopyCaller caller, uint32_t flags) {
    SendOne(HGFileCopyOpType::Send, localPath, remotePath, std::move(caller), flags, {});
}

void HGFileCopy_SendFileWithAttr(const std::string& localPath, const std::string& remotePath,
                                 HGFileCopyCaller caller, uint32_t flags,
                                 const HGFileCopyAttrOverride& attributes) {
    SendOne(HGFileCopyOpType::SendWithAttr, localPath, remotePath, std::move(caller), flags,
            attributes);
}

void HGFileCopy_GetFile(const std::string& localPath, const std::string& remotePath,
                        HGFileCopyCaller caller, uint32_t flags) {
    GetOne(HGFileCopyOpType::Get, localPath, remotePath, std::move(caller), flags, {});
}

void HGFileCopy_GetFileWithAttr(const std::string& localPath, const std::string& remotePath,
                                HGFileCopyCaller caller, uint32_t flags,
                                const HGFileCopyAttrOverride& attributes) {
    GetOne(HGFileCopyOpType::GetWithAttr, localPath, remotePath, std::move(caller), flags,
           attributes);
}

void HGFileCopy_TransferFileUsingReader(const HGFileCopyReader& reader,
                                        const std::string& remotePath, HGFileCopyCaller caller,
                                        uint32_t flags,
                                        const std::optional<HGFileCopyAttrOverride>& attributes,
                                        HGFileCopyDirection direction) {
    const HGFileCopyOpType kind = direction == HGFileCopyDirection::ToGuest
                                      ? HGFileCopyOpType::ReaderToGuest
                                      : HGFileCopyOpType::ReaderFromGuest;
    auto copy = std::make_unique<HGFileCopyState>(kind, std::move(caller), flags);
    copy->attributes = attributes;
    copy->reader = reader;
    copy->openOp = kind == HGFileCopyOpType::ReaderToGuest ? HGFS_OP_OPEN_V3 : HGFS_OP_OPEN;
    copy->writeOp = reader.useStream ? HGFS_OP_WRITE_WIN32_STREAM_V3 : HGFS_OP_WRITE_V3;
    HGFileCopyState::Run(std::move(copy), [=](HGFileCopyState* state) -> CopyStep {
        const std::optional<std::string> name = RemoteName(remotePath, state->flags);
        if (!name) {
            co_return HGFS_STATUS_INVALID_NAME;
        }
        if (state->IsFromGuest()) {
            co_return co_await state->ListRemote(*name, "");
        }
        co_return state->AddFileInfo({.remoteName = *name});
    });
}
