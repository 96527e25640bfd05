// The size of a page, of the host and of the guest alike.
#pragma once

#include <cstdint>

inline constexpr int kPageShift = 12;
inline constexpr uint64_t kPageSize = uint64_t{1} << kPageShift;
