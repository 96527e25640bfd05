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
//     88      8     bytes of the signature
//     96      8     "SHA-256" and a NUL
//
// Signed is all before the signature. lib/cdromlib/toolsISO.h has the call that drives use.
#pragma once

#include <strings.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "lib/toolsversion/codeSign.h"

struct ToolsISOHashData {
    std::vector<uint8_t> bytes;  // the file
    uint32_t blockSize;
    uint64_t firstHash;
    uint64_t numHashes;
    uint64_t signature;  // where it begins; 0: in a file of its own

    std::span<const uint8_t> Signed() const {
        return std::span(bytes).first(signature != 0 ? signature : bytes.size());
    }
};

// Names of systems and components are compared without regard to case.
struct ToolsNameLess {
    bool operator()(const std::string& a, const std::string& b) const {
        return strcasecmp(a.c_str(), b.c_str()) < 0;
    }
};

// Files of at most 256 MiB.
[[nodiscard]] bool ToolsISO_ReadFile(const std::string& path, std::vector<uint8_t>* bytes);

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
