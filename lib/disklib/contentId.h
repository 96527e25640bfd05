// The ids by which a disk's contents and its keys are known.
#pragma once

#include <cstdint>
#include <string>

// A content id changes with the first write of every open. A child remembers its parent's, and so
// notices a parent that has changed.
inline constexpr uint32_t DISKLIB_CID_NO_PARENT = 0xffffffff;
inline constexpr uint32_t DISKLIB_CID_NEW_DISK = 0xfffffffe;  // never written to

// A content id or key id that is neither 0, nor one of the two above, nor `previous`.
uint32_t DiskLibGenerateId(uint32_t previous = 0);

// 32 hexadecimal digits: 24 random ones, then the content id.
std::string DiskLibGenerateLongContentID(uint32_t cid);
