// What the CD-ROM library asks of the guest's tools, which define the call: whether the blocks of
// their installer's image are those that were shipped.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

class ToolsISOVerifier {
  public:
    virtual ~ToolsISOVerifier() = default;

    virtual uint32_t BlockSize() const = 0;  // divides the size of a sector
    virtual bool Verify(uint64_t offset, std::span<const uint8_t> block) = 0;
};

// `image` is a path or a URL. Null when it can't be verified.
enum class ToolsISOSignature { Ignore, Validate };
std::unique_ptr<ToolsISOVerifier> ToolsISO_CreateVerifier(const std::string& image, uint64_t size,
                                                          ToolsISOSignature signature);
