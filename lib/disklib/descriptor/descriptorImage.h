// Descriptors that are made up from the header of an image which has none.
#pragma once

#include <optional>

#include "lib/disklib/descriptor/descriptor.h"
#include "lib/objlib/objLib.h"

// Whether the path is no file but an address: DescriptorKind::Nbd or Plugin. FILENOTFOUND when
// nothing serves it.
[[nodiscard]] DiskLibError DescriptorIdentifyAddress(const std::string& path,
                                                     std::optional<DescriptorKind>* kind);
// Images whose first bytes may be the guest's. They are known by their names before those bytes are
// looked at, or a guest could write a descriptor there and name any file of the host in it.
std::optional<DescriptorKind> DescriptorIdentifyRawImage(const std::string& path,
                                                         ObjLibHandle file);
// Which other program's image the open file is, if any.
std::optional<DescriptorKind> DescriptorIdentifyImage(const std::string& path, ObjLibHandle file);

// The name of one kind of raw image is shared with a sparse format, so only the contents can tell.
// INVALIDDISK when they have told a third kind, which could name other files.
[[nodiscard]] DiskLibError DescriptorCheckKindFitsName(const std::string& path,
                                                       DescriptorKind kind);

// For DescriptorKind::LegacySparse, and the kinds from Vhdx on. Of `params` the flags and the lock
// count.
[[nodiscard]] DiskLibError DescriptorOpenImage(DiskDescriptor* descriptor,
                                               DiskExtentOpenParams params,
                                               DiskExtentList* extents);

// Stores what it can of the contents in the headers of a legacy sparse disk.
[[nodiscard]] DiskLibError DescriptorSetLegacyInfo(
    const DescriptorContents& contents, std::span<const std::unique_ptr<DiskExtent>> extents);
