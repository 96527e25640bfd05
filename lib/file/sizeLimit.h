// The host's limit on the size of files.
#pragma once

#include <cstdint>

// Whether this process may write a file up to `end`. The host ends a process that tries more, so
// ask before writing what a guest has chosen.
[[nodiscard]] bool File_SizeIsAllowed(uint64_t end);
