// An encrypted descriptor: three blobs, each a 32-bit little-endian length and that many bytes.
//
//     blob  length
//     1     24      in the clear: the adapter's name (16 bytes, padded with zeros), the hardware
//                   version and the content id (4 bytes each)
//     2     any     the exported key safe that holds the descriptor's key
//     3     any     the text, encrypted and authenticated with that key and HMAC-SHA-1
#pragma once

#include <string>
#include <string_view>

#include "lib/disklib/descriptor/descriptorText.h"

bool DescriptorIsPackage(std::string_view bytes);

// `safe` comes back unlocked, for the next write. NEEDKEY when the ring can't open it, NEEDSREPAIR
// for a package that is damaged.
[[nodiscard]] DiskLibError DescriptorFileDecrypt(std::string_view package,
                                                 const KeySafeUserRing& ring, KeySafe* safe,
                                                 SecretBytes* text);
[[nodiscard]] DiskLibError DescriptorFileEncrypt(const DescriptorContents& contents,
                                                 std::string_view text, const KeySafe& safe,
                                                 std::string* package);
