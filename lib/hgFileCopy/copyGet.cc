// Files from the guest.
#include <errno.h>
#include <unistd.h>

#include <algorithm>

#include "lib/file/sizeLimit.h"
#include "lib/hgFileCopy/copyMessages.h"
#include "lib/hgFileCopy/hgFileCopyInt.h"
#include "lib/log/log.h"
#include "lib/user/msg.h"

namespace {

// The index of the pressed button is cast to the answer, so the buttons must keep the order of
// HGFileCopyAnswer. An index of 4 or more counts as Stop.
HGFileCopyAnswer AskUser(const std::string& displayName) {
    const char* const buttons[] = {
        "@&!*@*@(button.dnd.overwrite.yes)Yes", "@&!*@*@(button.dnd.overwrite.yes.all)Yes to all",
        "@&!*@*@(button.dnd.overwrite.no)No", "@&!*@*@(button.dnd.overwrite.stop)Stop", nullptr};
    const unsigned answer = MsgQuestion(
        buttons, 0,
        "@&!*@*@(msg.HGFileCopy.overwriteQuestion2)An item named \"%s\" already exists in this "
        "location. Do you want to replace it with the one from this virtual machine?",
        displayName.c_str());
    return answer < 4 ? static_cast<HGFileCopyAnswer>(answer) : HGFileCopyAnswer::Stop;
}

// Returns 0 or an errno value. The end of the block is checked against the size limit before
// anything is written. pwrite may take less than it is given: if it takes 60 of 100 bytes at
// offset 0, the next round writes 40 at offset 60.
int WriteAll(int file, std::span<const uint8_t> data, uint64_t offset) {
    if (!File_SizeIsAllowed(offset + data.size())) {
        return EFBIG;
    }
    while (!data.empty()) {
        const ssize_t actual = pwrite(file, data.data(), data.size(), static_cast<off_t>(offset));
        if (actual < 0) {
            return errno;
        }
        data = data.subspan(static_cast<size_t>(actual));
        offset += static_cast<uint64_t>(actual);
    }
    return 0;
}

}  // namespace

// Two results: a status other than 0 is an error, while `skips` with status 0 leaves out just this
// entry. HGFILECOPY_OVERWRITE goes before HGFILECOPY_SKIP_EXISTING, and that before
// HGFILECOPY_SILENT. Only when none of them decides is the user asked.
CopyStep HGFileCopyState::MayReplace(const HGFileCopyFileInfo* info, bool* skips) {
    *skips = false;
    // The prefix ends in a slash, so a yes for /x/a covers /x/a/b but not /x/ab.
    const bool isBelowReplaced =
        !replacePrefix.empty() && info->localPath.starts_with(replacePrefix);
    if (info->isClosing || Has(HGFILECOPY_OVERWRITE) || !tree.Exists(info->localPath) ||
        (isBelowReplaced && !Has(HGFILECOPY_SKIP_EXISTING))) {
        co_return 0;
    }
    if (Has(HGFILECOPY_SKIP_EXISTING)) {
        *skips = true;
        co_return 0;
    }
    if (Has(HGFILECOPY_SILENT)) {
        co_return HGFS_STATUS_FILE_EXISTS;
    }
    const std::string name = HGFileCopyDisplayName(info->localPath, '/');
    HGFileCopyAnswer chosen = HGFileCopyAnswer::Stop;
    if (caller.overwriteQuestion) {
        CopyAnswer answer;
        // The callback writes to locals of this coroutine. They live in its frame, which stays
        // while it waits for the answer.
        caller.overwriteQuestion(name, [&](HGFileCopyAnswer given) {
            chosen = given;
            answer.Arrive();
        });
        co_await answer;
    } else {
        chosen = AskUser(name);
    }
    const bool isDirectory = info->attr.type == HGFS_TYPE_DIRECTORY;
    switch (chosen) {
        case HGFileCopyAnswer::Yes:
            // A yes for a directory holds for what is below it, so its files raise no further
            // questions. A yes for a file leaves the prefix alone.
            replacePrefix = isDirectory ? info->localPath + "/" : replacePrefix;
            co_return 0;
        case HGFileCopyAnswer::YesToAll:
            // Changes the flags of the whole copy, so later calls return at the first check.
            flags |= HGFILECOPY_OVERWRITE;
            co_return 0;
        case HGFileCopyAnswer::No:
            // For a directory this records the prefix of its contents; for a file it clears an
            // older one.
            skipPrefix = isDirectory ? info->localPath + "/" : "";
            *skips = true;
            co_return 0;
        default:
            co_return HGFS_STATUS_FILE_EXISTS;
    }
}

// Handles one entry of the listing. A directory comes by twice: the first time it is created, the
// second time it gets its attributes. Links are made here, and everything else goes to GetData.
CopyStep HGFileCopyState::GetEntry(HGFileCopyFileInfo* info) {
    const bool isReader = kind == HGFileCopyOpType::ReaderFromGuest;
    if (!info->isClosing && progress.Update("@&!*@*@(msg.HGFileCopy.ReadFile)"
                                            "Copying file \"%s\" from virtual machine",
                                            HGFileCopyDisplayName(info->remoteName, '\0'))) {
        co_return HGFS_STATUS_GENERIC_ERROR;
    }
    // A reader receives the bytes itself, so there is no local file that could be in the way.
    if (!isReader) {
        bool skips;
        const uint32_t status = co_await MayReplace(info, &skips);
        if (status != 0 || skips) {
            co_return status;
        }
    }
    // A directory gets its attributes after its contents. Set earlier, its write time would change
    // with each new file, and permissions without write access could keep files out.
    if (info->isClosing) {
        tree.SetAttr(info->localPath, info->attr);
        co_return 0;
    }
    if (info->attr.type == HGFS_TYPE_DIRECTORY) {
        const int error = tree.CreateDirectory(info->localPath, &info->isCreated);
        if (error != 0) {
            Log("%s: Error create directory - (%s) on host [%s](%zu)\n",
                "HGFileCopyGetFileFromGuest", error == EEXIST ? "exists" : "access",
                info->localPath.c_str(), info->localPath.size());
            co_return Fail(error == EEXIST ? HGFS_STATUS_FILE_EXISTS : HGFS_STATUS_ACCESS_DENIED,
                           MSG_NO_CREATE_HOST_DIR);
        }
        co_return 0;
    }
    if (info->attr.type == HGFS_TYPE_SYMLINK) {
        if (info->linkTarget.empty()) {  // directory searches don't tell it
            // These attributes are dropped; only the link target is wanted, and those from the
            // listing stay in force.
            HgfsAttr attr;
            const uint32_t status =
                co_await GetGuestFileAttr(info->remoteName, &attr, &info->linkTarget);
            if (status != 0) {
                co_return Fail(status, MSG_NO_GUEST_GET_ATTR);
            }
        }
        if (tree.CreateLink(info->localPath, info->linkTarget) != 0) {
            co_return Fail(HGFS_STATUS_OPERATION_NOT_PERMITTED, MSG_NO_CREATE_SYMLINK);
        }
        info->isCreated = true;
        co_return 0;
    }
    co_return co_await GetData(info);
}

// Copies the contents in chunks to the local file or the reader. The local file is opened first,
// so a host that refuses it costs no request to the guest.
CopyStep HGFileCopyState::GetData(HGFileCopyFileInfo* info) {
    const bool isReader = kind == HGFileCopyOpType::ReaderFromGuest;
    if (!isReader) {
        const int error = tree.CreateFile(info->localPath, &localFile);
        if (error != 0) {
            Log("%s: Local file open error %s: %d\n", "HGFileCopy", info->localPath.c_str(), error);
            co_return Fail(HgfsStatusOfError(error), MSG_NO_OPEN_LOCAL_WRITE);
        }
        // Set as soon as the file exists, so the mark is there even if a later step fails.
        info->isCreated = true;
    }
    uint32_t status = co_await OpenGuestFile(info);
    if (status != 0) {
        co_return status;
    }
    for (bool isAtEnd = false; !isAtEnd;) {
        uint32_t chunk;
        // Chunk size and layout both depend on the version of the read, so they are chosen again
        // after a fallback.
        do {
            chunk = readOp == HGFS_OP_READ ? HGFILECOPY_OLD_CHUNK : HGFILECOPY_CHUNK;
            std::vector<uint8_t> payload;
            HgfsWriter(&payload)
                .Put(*guestFile)
                .Put(offset)
                .Put(chunk)
                .Zeros(readOp == HGFS_OP_READ ? 0 : sizeof(uint64_t));
            status = co_await Send(readOp, std::move(payload));
        } while (FallBack(status, &readOp, HGFS_OP_READ));
        if (status != 0) {
            Log("%s: Error reading guest file (%d)\n", "HGFileCopyFinishedReadFileCB",
                static_cast<int>(status));
            co_return Fail(status, MSG_NO_GUEST_READ);
        }
        HgfsReader read = Reply();
        const uint32_t count = read.Take<uint32_t>();
        read.Skip(readOp == HGFS_OP_READ ? 0 : sizeof(uint64_t));
        std::span<const uint8_t> data = read.Bytes(count);
        if (!read.Ok()) {
            co_return HGFS_STATUS_PROTOCOL_ERROR;
        }
        // A guest may send more than was asked for. The surplus is cut off, and as the offset
        // grows only by what was kept, the next read asks for it again.
        data = data.first(std::min<size_t>(data.size(), chunk));
        // An empty block is held back from the reader here, because an empty one marks the end
        // below.
        if (isReader && !data.empty()) {
            std::vector<uint8_t> copy(data.begin(), data.end());
            uint32_t ignored = 0;
            if (const int error = reader.transfer(copy, offset, &ignored); error != 0) {
                Log("%s: Error writing to reader: (%d)\n", "HGFileCopyFinishedReadFileCB", error);
                co_return Fail(HgfsStatusOfError(error), MSG_NO_WRITE_READER);
            }
        } else if (!isReader) {
            if (const int error = WriteAll(localFile.Get(), data, offset); error != 0) {
                Log("%s: Error writing to local file: (%d)\n", "HGFileCopyFinishedReadFileCB",
                    error);
                co_return Fail(HgfsStatusOfError(error), MSG_NO_WRITE_LOCAL_FILE);
            }
        }
        offset += data.size();
        progress.AddCopied(data.size());
        if (progress.Update(nullptr, "")) {
            co_return HGFS_STATUS_GENERIC_ERROR;
        }
        // A short read ends an ordinary file without another request. With chunks of 100, a file
        // of 250 bytes takes reads of 100, 100 and 50, and one of 200 needs a third read that
        // returns 0. Sequential files may give short reads midway, so for them only 0 is the end.
        isAtEnd = count == 0 || (count < chunk && !IsSequential(info->attr));
    }
    status = co_await CloseGuestFile();
    if (status != 0) {
        co_return Fail(status, MSG_NO_GUEST_CLOSE);
    }
    if (isReader) {
        uint32_t ignored = 0;
        // The empty block at the final offset tells the reader that all data has come. Its error
        // still fails the copy.
        const int error = reader.transfer({}, offset, &ignored);
        co_return error == 0 ? 0 : Fail(HgfsStatusOfError(error), MSG_NO_WRITE_READER);
    }
    // The file is closed before its attributes are set, so no write can follow and change the
    // write time.
    localFile.Reset();
    tree.SetAttr(info->localPath, info->attr);
    co_return 0;
}
