// Copies files between the host and the guest, by requests to the file server in the guest's tools.
//
//   hgFileCopy.cc    the way of a copy from its start to its end, and its requests
//   copyListing.cc   what there is to copy
//   copySend.cc      files to the guest
//   copyGet.cc       files from the guest
//   copyAttr.cc      attributes on both sides
//   copyProgress.cc  what the user sees of it
//   copyTree.cc      the host's files of a copy from the guest
//
// A call starts a copy and returns; the completion function is called once, maybe before that. All
// calls, the transport's answers and the functions of the caller are on the main thread. Copies may
// run beside each other; each has one request in flight.
//
// The guest decides over names, types and data of what it sends. Its names are escaped one by one
// (lib/hgfsServer/hgfsEscape.h) and lead to no place outside the directory that the caller gave.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

enum HGFileCopyFlags : uint32_t {
    HGFILECOPY_SILENT = 0x1,          // no progress, question or message
    HGFILECOPY_DELETE_ALL = 0x2,      // a get that fails deletes all that it made
    HGFILECOPY_DELETE_CURRENT = 0x4,  // only the item in progress
    HGFILECOPY_OVERWRITE = 0x8,       // existing items of the host, without asking
    HGFILECOPY_SKIP_EXISTING = 0x10,  // the same
    HGFILECOPY_WINDOWS_GUEST = 0x20,  // remote paths begin with a drive, or two backslashes
    HGFILECOPY_SEQUENTIAL = 0x40,     // guest files may have no offsets
    HGFILECOPY_SKIP_SPECIAL = 0x80,   // skips links; guest files tell whether they have offsets
};

// Attributes that the caller chooses. A bit of `flags` takes the record's value, the bit 16 places
// higher keeps the file's own; an attribute with neither isn't applied.
enum HGFileCopyAttrFlags : uint32_t {
    HGFILECOPY_SET_CREATION_TIME = 0x1,
    HGFILECOPY_SET_WRITE_TIME = 0x2,
    HGFILECOPY_SET_ACCESS_TIME = 0x4,
    HGFILECOPY_SET_CHANGE_TIME = 0x8,
    HGFILECOPY_SET_FILE_FLAGS = 0x10,
    HGFILECOPY_SET_OWNER_PERMS = 0x40,
    HGFILECOPY_SET_GROUP_PERMS = 0x80,
    HGFILECOPY_SET_OTHER_PERMS = 0x100,
    HGFILECOPY_SET_SPECIAL_PERMS = 0x200,
    HGFILECOPY_SET_USER_ID = 0x400,
    HGFILECOPY_SET_GROUP_ID = 0x800,
    HGFILECOPY_KEEP_ALL = 0x7EF0000,
};
struct HGFileCopyAttrOverride {
    uint32_t flags = HGFILECOPY_KEEP_ALL;
    uint64_t creationTime = 0;  // 100 ns from 1601, like all times here
    uint64_t writeTime = 0;
    uint64_t accessTime = 0;
    uint64_t changeTime = 0;
    uint32_t fileFlags = 0;  // 0x1 read-only, 0x2 hidden, 0x4 system, 0x20 archive
    uint8_t ownerPerms = 0;  // read 4, write 2, execute 1
    uint8_t groupPerms = 0;
    uint8_t otherPerms = 0;
    uint8_t specialPerms = 0;
    uint32_t userId = 0;
    uint32_t groupId = 0;
};

// Called once for a request with 0 and the guest's answer, which is borrowed for the call, or with
// HGFS_STATUS_TRANSPORT_ERROR.
using HGFileCopyReplyHandler = std::function<void(uint32_t status, std::span<const uint8_t> reply)>;
// The request is borrowed for the call.
using HGFileCopyTransport =
    std::function<void(std::span<const uint8_t> request, HGFileCopyReplyHandler done)>;

enum class HGFileCopyAnswer { Yes, YesToAll, No, Stop };

struct HGFileCopyCaller {
    HGFileCopyTransport transport;
    // With an HgfsStatusCode. False after a success undoes the copy like a failure, which is then
    // reported with status 0.
    std::function<bool(bool success, uint32_t status)> completion;
    // Optional. True cancels the copy. The name is empty when it is the same file still.
    std::function<bool(int percent, const std::string& displayName)> progress;
    // Optional. True cancels the copy, whoever shows its progress.
    std::function<bool()> isCancelled;
    // Optional: whether an existing item may be replaced. The answer can come later.
    std::function<void(const std::string& displayName,
                       std::function<void(HGFileCopyAnswer)> answer)>
        overwriteQuestion;
};

// `localPaths` become `remoteNames`, relative paths, in the directory with the cross-platform name
// `remoteBase`.
void HGFileCopy_SendFiles(const std::vector<std::string>& localPaths,
                          const std::vector<std::string>& remoteNames,
                          const std::string& remoteBase, HGFileCopyCaller caller, uint32_t flags);
// Cross-platform names into a directory, which is created. What follows the last "/" of
// `stagingDirectory` is put in front of the names there.
void HGFileCopy_GetFiles(const std::string& stagingDirectory,
                         const std::vector<std::string>& remoteNames, HGFileCopyCaller caller,
                         uint32_t flags);

// One file or directory; `remotePath` is the guest's own path.
void HGFileCopy_SendFile(const std::string& localPath, const std::string& remotePath,
                         HGFileCopyCaller caller, uint32_t flags);
void HGFileCopy_SendFileWithAttr(const std::string& localPath, const std::string& remotePath,
                                 HGFileCopyCaller caller, uint32_t flags,
                                 const HGFileCopyAttrOverride& attributes);
void HGFileCopy_GetFile(const std::string& localPath, const std::string& remotePath,
                        HGFileCopyCaller caller, uint32_t flags);
void HGFileCopy_GetFileWithAttr(const std::string& localPath, const std::string& remotePath,
                                HGFileCopyCaller caller, uint32_t flags,
                                const HGFileCopyAttrOverride& attributes);

// One guest file whose other end is a function.
struct HGFileCopyReader {
    // To the guest: fills `data` from `offset` on and sets `*count`, 0 at the end. From the guest:
    // takes all of `data`; empty at the end. Returns 0 or an errno value.
    std::function<int(std::span<uint8_t> data, uint64_t offset, uint32_t* count)> transfer;
    bool useStream = false;   // write a backup stream of a Windows guest
    bool noSecurity = false;  // without the stream's access rights
};
enum class HGFileCopyDirection { ToGuest, FromGuest };
void HGFileCopy_TransferFileUsingReader(const HGFileCopyReader& reader,
                                        const std::string& remotePath, HGFileCopyCaller caller,
                                        uint32_t flags,
                                        const std::optional<HGFileCopyAttrOverride>& attributes,
                                        HGFileCopyDirection direction);
