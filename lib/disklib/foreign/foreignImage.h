// Images of other programs: telling them by their first bytes, and what their formats share. None
// of them can be created here, and none is ever encrypted.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "lib/disklib/extent.h"
#include "lib/unicode/unicode.h"

// On an open file. One that can't be read is of no format.
bool VhdxExtentIsVhdxExtent(ObjLibHandle file);
bool VpcSparseExtent_Recognize(ObjLibHandle file);
bool VpcFlatExtent_Recognize(ObjLibHandle file);
bool ParallelsSparseExtent_Recognize(ObjLibHandle file);  // a whole disk in one file
// By the path.
bool Parallels_IsPlainImage(const std::string& path);
bool Parallels_IsDescribedImage(const std::string& path);  // see parallelsDescriptor.h

// The extent's first sector is sector `imageOffset` of the image. Blocks that the image lacks can't
// be written.
[[nodiscard]] DiskLibError ParallelsSparseExtent_Open(const DiskExtentOpenParams& params,
                                                      const std::string& path, uint64_t imageOffset,
                                                      std::unique_ptr<DiskExtent>* extent);

// ---- For the formats ----------------------------------------------------------------------------

// These images have no content ids. All get this one, so that any child fits its parent.
inline constexpr uint32_t FOREIGN_CONTENT_ID = 1;

// A disk of one file, without a parent, with the geometry that VHD images derive from their size.
DescriptorLegacyInfo ForeignImage_LegacyInfo(uint64_t capacity, uint32_t virtualHWVersion);
void ForeignImage_SetParent(const std::string& parentPath, DescriptorLegacyInfo* info);

// Whether any two of the blocks, all of that length, share sectors of the file. A write to one part
// of the disk would then change another.
bool ForeignImage_BlocksOverlap(std::vector<uint32_t> firstSectors, uint32_t absent,
                                uint64_t blockSectors);

// A path as another system has stored it, up to its first NUL and with "/" for "\". Empty when the
// bytes are no text.
std::optional<std::string> ForeignImage_DecodePath(std::span<const uint8_t> bytes,
                                                   UnicodeEncoding encoding);
// `relative` from the directory of the image at `imagePath`.
std::string ForeignImage_PathBeside(const std::string& imagePath, const std::string& relative);
