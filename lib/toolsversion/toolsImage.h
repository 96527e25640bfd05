// Whether an image of the guest's tools is as its maker has shipped it. Beside IMAGE.iso stands
// IMAGE.iso.sha, with a hash of each block and a signature over them, little-endian:
//
//     offset  size  field
//     0       32    "A Zorvan External Hashdata File" and a NUL
//     32      4     length of this header, at least 512
//     44      4     bytes of a block: 512, 1024, 2048 or 4096
//     48      4     bytes of a hash
//     52      4     bytes of a block of this file, or 0
//     64      8     where the first hash is
//     72      8     number of hashes
//     80      8     where the signature is, up to the file's end; 0: in IMAGE.iso.sig
//     88      8     bytes of the signature; so many at the file's end aren't signed
//     96      8     "SHA-256" and a NUL
//
// lib/cdromlib/toolsISO.h has the call that drives use.
//
// An image can also be on a web server: its name is then an "http://" or "https://" URL, and the
// other files' URLs have their ending behind the first ".iso". What comes over plain HTTP counts
// only with signed hashes. Reads of URLs block, each for up to 15 seconds, and belong to the thread
// of the poll loop.
#pragma once

#include <strings.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/iso9660/iso9660.h"
#include "lib/toolsversion/codeSign.h"

struct ToolsISOHashData {
    std::vector<uint8_t> bytes;  // the file
    uint32_t blockSize;
    uint64_t firstHash;
    uint64_t numHashes;
    uint64_t signature;   // where it begins; 0: in a file of its own
    uint64_t signedSize;  // of the file's beginning

    std::span<const uint8_t> Signed() const { return std::span(bytes).first(signedSize); }
};

// Names of systems and components are compared without regard to case.
struct ToolsNameLess {
    bool operator()(const std::string& a, const std::string& b) const {
        return strcasecmp(a.c_str(), b.c_str()) < 0;
    }
};

bool ToolsISO_IsURL(const std::string& name);
// Whether the server tells the image's size. Any thread; blocks for half a minute at most.
bool ToolsISO_IsReachable(const std::string& url);

// A file or URL, open for reading. One thread at a time.
class ToolsISOFile {
  public:
    static std::unique_ptr<ToolsISOFile> Open(
        const std::string& name);  // null, and a line in the log
    virtual ~ToolsISOFile() = default;

    uint64_t Size() const { return size_; }
    // All of the bytes.
    [[nodiscard]] virtual bool Read(std::span<uint8_t> data, uint64_t offset) = 0;

  protected:
    uint64_t size_ = 0;
};

// Files of at most 256 MiB.
[[nodiscard]] bool ToolsISO_ReadFile(const std::string& name, std::vector<uint8_t>* bytes);

// Null, with a line in the log, for a file with a fault.
std::unique_ptr<ToolsISOHashData> ToolsISO_ParseHashData(std::vector<uint8_t> bytes);

enum class ToolsISOHashes { Optional, Required };
// False when the hashes are missing but required, or aren't the maker's. `*hashes` is null when
// there are none.
[[nodiscard]] bool ToolsISO_LoadHashFile(const std::string& image, uint64_t size,
                                         ToolsISOHashes need, const ZlkSignTrust& trust,
                                         std::unique_ptr<ToolsISOHashData>* hashes);

// Whole blocks from `offset` on, of which the image's last one may be shorter.
[[nodiscard]] bool ToolsISO_VerifyData(const ToolsISOHashData& hashes, uint64_t offset,
                                       std::span<const uint8_t> data);

// An image whose blocks are checked as they are read.
class ToolsISOReader {
  public:
    enum class Result { Success, Inaccessible, BadSignature };
    static Result Open(const std::string& name, ToolsISOHashes need, const ZlkSignTrust& trust,
                       std::unique_ptr<ToolsISOReader>* reader);

    uint64_t Size() const { return file_->Size(); }
    uint32_t BlockSize() const { return hashes_ == nullptr ? 1 : hashes_->blockSize; }
    // Any bytes within the image. Reads the whole blocks that they lie in.
    [[nodiscard]] bool Read(std::span<uint8_t> data, uint64_t offset);

  private:
    std::unique_ptr<ToolsISOFile> file_;
    std::unique_ptr<ToolsISOHashData> hashes_;  // null: there are none
};

// The image's files; `extensions` are Iso9660Extensions (lib/iso9660/iso9660.h).
ToolsISOReader::Result ToolsISO_OpenFiles(const std::string& image, ToolsISOHashes need,
                                          uint32_t extensions,
                                          std::unique_ptr<Iso9660Reader>* reader);
