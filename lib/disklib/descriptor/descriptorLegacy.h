// The two older text forms of a descriptor. Both list flat extents of a base disk.
//
//     DRIVETYPE ide                            DEVICE /dev/sdb
//     #vm|VERSION 2                            #vm|VERSION 2
//     CYLINDERS 20                             RDONLY 0 62
//     ACCESS "disk1.dat" 0 20160               ACCESS 63 20159
//
// The plain form gives each extent's start and length, the device form its first and last sector.
#pragma once

#include <string>
#include <string_view>

#include "lib/disklib/descriptor/descriptorText.h"

bool DescriptorIsLegacyText(std::string_view text);

// The device form asks its device for the geometry.
[[nodiscard]] DiskLibError DescriptorReadLegacy(std::string_view text,
                                                DescriptorContents* contents);

// The text with its two version lines brought up to date. Nothing else can be stored in it.
std::string DescriptorComposeLegacy(std::string_view oldText, const DescriptorContents& contents);
