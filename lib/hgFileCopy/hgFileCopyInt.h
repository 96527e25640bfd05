// The record of a running copy. hgFileCopy.h has the map.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lib/hgFileCopy/copyTask.h"
#include "lib/hgFileCopy/copyTree.h"
#include "lib/hgFileCopy/hgFileCopy.h"
#include "lib/hgfsServer/hgfsPack.h"
#include "lib/misc/descriptor.h"

inline constexpr uint32_t HGFILECOPY_CHUNK = 61440;
inline constexpr uint32_t HGFILECOPY_OLD_CHUNK = 4096;  // of the first version's reads and writes
// Of the names that a copy lists before it begins. A guest could go on for ever.
inline constexpr size_t HGFILECOPY_MAX_LISTING = 512 << 20;

enum class HGFileCopyOpType {
    Send,
    SendWithAttr,
    Get,
    GetWithAttr,
    ReaderToGuest,
    ReaderFromGuest
};

struct HGFileCopyFileInfo {
    std::string localPath;  // of a get: below the tree
    std::string remoteName;
    std::string linkTarget;
    HgfsAttr attr;
    bool isClosing = false;  // a directory after its contents, for its attributes alone
    bool isCreated = false;  // on the host, by this copy
};

// What the user sees of a copy. Nothing when it is silent.
class CopyProgress {
  public:
    CopyProgress(const HGFileCopyCaller* caller, bool silent);
    // Returns true when the user cancels. `message` is a message string, with one argument when
    // `name` isn't empty; null when only the bytes have changed.
    [[nodiscard]] bool Update(const char* message, const std::string& name);
    void End();
    void AddTotal(uint64_t bytes) { total_ += bytes; }
    void AddCopied(uint64_t bytes) { copied_ += bytes; }

  private:
    const HGFileCopyCaller* caller_;
    bool silent_;
    bool isModal_ = false;
    bool hasStarted_ = false;
    void* lazy_ = nullptr;
    uint64_t total_ = 0;
    uint64_t copied_ = 0;
    uint64_t lastUs_ = 0;
    int lastPercent_ = -1;
};

class HGFileCopyState {
  public:
    HGFileCopyState(HGFileCopyOpType type, HGFileCopyCaller functions, uint32_t copyFlags)
        : kind(type), flags(copyFlags), caller(std::move(functions)) {}

    // Runs the copy and frees it. `list` says what to copy; it is called at once for a send, and
    // for a get after the session with the guest is made.
    static CopyTask Run(std::unique_ptr<HGFileCopyState> copy,
                        std::function<CopyStep(HGFileCopyState*)> list);

    bool IsGet() const {
        return kind == HGFileCopyOpType::Get || kind == HGFileCopyOpType::GetWithAttr;
    }
    bool IsFromGuest() const { return IsGet() || kind == HGFileCopyOpType::ReaderFromGuest; }
    bool Has(uint32_t flag) const { return (flags & flag) != 0; }
    // Whether the guest's file is read or written at its current position.
    bool IsSequential(const HgfsAttr& attr) const;
    // Sets the message that the user gets when the copy ends with this status.
    uint32_t Fail(uint32_t status, const char* text, const std::string& argument = {});
    // For an operation that the guest doesn't know: takes the older one from now on.
    static bool FallBack(uint32_t status, uint32_t* operation, uint32_t older);

    // --- Requests. The payload doesn't have the header that the first versions keep in it. The
    // reply is in `reply` until the next request.
    CopyStep Send(uint32_t operation, std::vector<uint8_t> payload);
    HgfsReader Reply() const;
    CopyStep CloseGuestFile();

    // --- Listing
    CopyStep ListLocal(std::string localPath, std::string remoteName);
    CopyStep ListRemote(std::string remoteName, std::string localPath);
    CopyStep ListRemoteDirectory(std::string remoteName, std::string localPath);
    uint32_t AddFileInfo(const HGFileCopyFileInfo& info);

    // --- Entries
    CopyStep SendEntry(HGFileCopyFileInfo* info);
    CopyStep SendDirectory(const HGFileCopyFileInfo* info);
    CopyStep SendLink(const HGFileCopyFileInfo* info);
    CopyStep SendData(const HGFileCopyFileInfo* info);
    CopyStep OpenGuestFile(const HGFileCopyFileInfo* info);
    CopyStep OpenGuestFileForReader(const HGFileCopyFileInfo* info);
    CopyStep WriteChunk(std::span<const uint8_t> data);
    CopyStep GetEntry(HGFileCopyFileInfo* info);
    CopyStep GetData(HGFileCopyFileInfo* info);
    CopyStep MayReplace(const HGFileCopyFileInfo* info, bool* skips);

    // --- Attributes
    CopyStep GetGuestFileAttr(std::string remoteName, HgfsAttr* attr, std::string* linkTarget);
    CopyStep SetGuestFileAttr(const HGFileCopyFileInfo* info);
    void Override(HgfsAttr* attr) const;

    const HGFileCopyOpType kind;
    uint32_t flags;
    const HGFileCopyCaller caller;
    std::optional<HGFileCopyAttrOverride> attributes;
    HGFileCopyReader reader;
    CopyProgress progress{&caller, Has(HGFILECOPY_SILENT)};
    CopyTree tree;            // of a get
    std::string displayBase;  // the tree's path, for people
    std::vector<HGFileCopyFileInfo> entries;
    uint32_t leftOut = 0;     // things of the host that are no files, below what the user named
    std::string leftOutName;  // the first of them
    size_t listingSize = 0;   // bytes that the entries take, roughly

    // Below an existing directory that the user wants kept, or replaced.
    std::string skipPrefix;
    std::string replacePrefix;

    // The newest operations that the guest is taken to know.
    uint32_t getAttrOp = HGFS_OP_GETATTR_V2;
    uint32_t setAttrOp = HGFS_OP_SETATTR_V2;
    uint32_t searchReadOp = HGFS_OP_SEARCH_READ_V2;
    uint32_t readOp = HGFS_OP_READ_V3;
    uint32_t writeOp = HGFS_OP_WRITE_V3;
    uint32_t openOp = HGFS_OP_OPEN;

    std::vector<uint8_t> reply;
    std::optional<uint32_t> guestFile;
    bool guestFileIsSequential = false;  // it is read and written without regard to offsets
    Descriptor localFile;
    uint64_t offset = 0;

  private:
    CopyStep Exchange(std::vector<uint8_t> packet);
    CopyStep CreateSession();
    CopyStep Work(std::function<CopyStep(HGFileCopyState*)> list);
    void DeleteCopied(size_t current);

    bool isV4_ = false;
    bool hasSession_ = false;
    uint8_t version_ = 1;
    uint64_t session_ = 0;
    size_t headerSize_ = 0;  // of the reply
    size_t current_ = 0;     // of entries
    const char* message_ = nullptr;
    std::string messageArgument_;
};

// The name on the host of a component that the guest has named; nothing for one that isn't a name.
std::optional<std::string> HGFileCopyLocalName(const std::string& component);
// The last component of a path or cross-platform name, fit to be shown.
std::string HGFileCopyDisplayName(const std::string& path, char separator);
