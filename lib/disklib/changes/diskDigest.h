// Giving a disk a digest, a hash of each of its blocks (tracking/digestFile.h), and asking for it.
//
// The digest of NAME.EXT is the disk NAME-digest.EXT, and every link of a chain has its own. It is
// opened with its disk, and follows it through the library's jobs. The calls that take a path want
// the disk to be closed. A failure of the digest itself is DIGEST.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/diskLib.h"
#include "lib/disklib/tracking/digestFile.h"

inline constexpr char DISKLIB_DIGEST_TYPE_FILE[] = "file";  // what DDB_DIGEST_TYPE says

std::string DiskLib_DigestFileName(const std::string& diskPath);
DiskLibError DiskLib_MakeErrorFromDigest(DigestLibError error);

// ---- Making and removing ---------------------------------------------------------------------

inline void DiskLib_DigestInitDefaultOptions(DigestOptions* options) {
    DigestLib_InitDefaultOptions(options);
}

// Computes a digest for each link that has none, and anew for the top link. The options count for
// the base link, whose children inherit them. After a failure the links that were done keep theirs.
// Encrypted disks can't have a digest.
[[nodiscard]] DiskLibError DiskLib_DigestEnableWithOptions(const std::string& path,
                                                           const KeySafeUserRing* ring,
                                                           const DigestOptions& options,
                                                           DiskLibProgressCallback progress = {});
// These two take the host's configured options. This host has none, and so they work only on a
// chain whose base has its digest. The second keeps what there is, and computes no hashes.
[[nodiscard]] DiskLibError DiskLib_DigestEnable(const std::string& path,
                                                const KeySafeUserRing* ring,
                                                DiskLibProgressCallback progress = {});
[[nodiscard]] DiskLibError DiskLib_DigestCreateEmpty(const std::string& path,
                                                     const KeySafeUserRing* ring,
                                                     DiskLibProgressCallback progress = {});

// Brings the top link's digest up to date, or makes it anew; with options always the latter.
enum class DiskLibDigestRecompute { Missing, Full };
[[nodiscard]] DiskLibError DiskLib_DigestRecompute(const std::string& path,
                                                   const KeySafeUserRing* ring,
                                                   DiskLibDigestRecompute how,
                                                   DiskLibProgressCallback progress = {});
[[nodiscard]] DiskLibError DiskLib_DigestRecomputeWithOptions(
    const std::string& path, const KeySafeUserRing* ring,
    const std::optional<DigestOptions>& options, DiskLibProgressCallback progress = {});

// Deletes the digests of all links. Unless forced it leaves a chain of several links as it is,
// since other disks may build on them.
enum class DiskLibDigestForce { No, Yes };
[[nodiscard]] DiskLibError DiskLib_DigestDisable(const std::string& path,
                                                 const KeySafeUserRing* ring,
                                                 DiskLibDigestForce force);

enum DiskLibDigestAttachOptions : uint32_t {
    DISKLIB_DIGEST_ATTACH = 0x1,  // the given disk becomes the digest, and takes its name
    DISKLIB_DIGEST_CREATE = 0x2,  // digests with the default options are made instead
    DISKLIB_DIGEST_FORCE = 0x4,   // the same in place of the top link's; needs no digestPath
};
[[nodiscard]] DiskLibError DiskLib_DigestDiskAttach(const std::string& path,
                                                    const std::string& digestPath,
                                                    const KeySafeUserRing* ring, uint32_t options,
                                                    DiskLibProgressCallback progress = {});

// ---- Asking. These three are INVAL for a disk without a digest. --------------------------------

[[nodiscard]] DiskLibError DiskLib_DigestNeedRecompute(const std::string& path,
                                                       const KeySafeUserRing* ring, bool* needed);
[[nodiscard]] DiskLibError DiskLib_DigestCheck(const std::string& path, const KeySafeUserRing* ring,
                                               DiskLibProgressCallback progress,
                                               std::vector<DigestMismatch>* mismatches);
// Like DigestLib_FileGetHashByOffset, in the disk's own digest.
[[nodiscard]] DiskLibError DiskLib_DigestGetHashByOffset(DiskLibHandle* handle,
                                                         std::span<uint64_t> sectors,
                                                         BitVector* found,
                                                         std::span<uint8_t> entries);

// `diskInfo` may be null.
[[nodiscard]] DiskLibError DiskLib_DigestGetInfo(DiskLibHandle* handle, DiskLibInfo* diskInfo,
                                                 std::optional<DigestInfo>* info);
// INVAL when the disk names a digest that isn't open.
[[nodiscard]] DiskLibError DiskLib_HasDigestAndOpened(DiskLibHandle* handle, bool* hasDigest);
DiskLibHandle* DiskLib_DigestGetDisk(const DiskLibHandle* handle);  // borrowed; null without one

// The object type is that of the data disk, or OBJTYPE_INVALID for the default of the path.
[[nodiscard]] DiskLibError DiskLib_CreateDigestObjExtParams(
    const std::string& digestPath, DiskLibCreateType type, ObjLibType objType,
    const std::optional<std::string>& policy, ObjLibExtParams* params);

// ---- Inside the library ----------------------------------------------------------------------

[[nodiscard]] DiskLibError DiskLibDigestInitMultiWriter(DiskLibHandle* handle);
