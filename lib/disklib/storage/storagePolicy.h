// A disk's storage policy: a text for the object store that holds it. One that names I/O filters
// (DiskLibPolicyNamesFilters) is refused with DISKLIB_FILTLIB, and changes nothing.
#pragma once

#include <optional>
#include <string>

#include "lib/disklib/diskLib.h"

struct MsgList;

// For a top link of one extent. These block; `messages` may be null.
[[nodiscard]] DiskLibError DiskLib_ChangePolicy(DiskLibHandle* handle,
                                                const std::optional<std::string>& policy,
                                                MsgList* messages);
[[nodiscard]] DiskLibError DiskLib_ChangePolicyByPath(const std::string& path,
                                                      const std::optional<std::string>& policy,
                                                      MsgList* messages);

// The filters' part of a policy alone. UNSUPPORTEDFEATURE for a disk that is open in shared mode.
[[nodiscard]] DiskLibError DiskLib_ChangeFilterPolicy(DiskLibHandle* handle,
                                                      const std::string& policy);
// Success when the disk's filters are those of the policy.
[[nodiscard]] DiskLibError DiskLib_MatchFilterPolicyWithHandle(DiskLibHandle* handle,
                                                               const std::string& policy);
