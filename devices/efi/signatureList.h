// Lists of signatures, of which the databases of secure boot consist: certificates and hashes, each
// with the GUID of its owner.
//
//     offset  length
//     0       16      type of the signatures, a GUID
//     16      4       length of the list, with everything here
//     20      4       length of the header
//     24      4       length of each signature, with its owner
//     28              header
//                     signatures: owner, a GUID, and data
//
// Buffers may come from the guest.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "lib/uuid/uuid.h"

inline constexpr size_t kSigListHeaderSize = 28;
inline constexpr size_t kSigOwnerSize = 16;

struct SigList {
    EFIGuid type;
    uint32_t signatureSize;
    std::span<const uint8_t> header;
    std::span<const uint8_t> signatures;
};
bool SigList_SameHeader(const SigList& a, const SigList& b);

enum class SigWalk { Continue, SkipList, Stop };
// `signature` begins with its owner.
using SigListFn = std::function<SigWalk(const SigList& list, std::span<const uint8_t> signature)>;
// Calls `each` for the signatures of that type, or of all types with null. False when the buffer
// isn't a sequence of whole lists; the signatures before that have been seen. An empty one is.
bool SigList_Walk(std::span<const uint8_t> buffer, const EFIGuid* type, const SigListFn& each);

// Adds a list with one signature.
void SigList_Append(std::vector<uint8_t>* buffer, const EFIGuid& type, const EFIGuid& owner,
                    std::span<const uint8_t> data);

// Both buffers' lists, in which each signature of `added` that `existing` hasn't yet is in the
// first list of its kind. None when either buffer is malformed.
std::optional<std::vector<uint8_t>> SigList_Merge(std::span<const uint8_t> existing,
                                                  std::span<const uint8_t> added);
