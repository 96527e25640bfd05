/*
 * Checks a file's proposed end against the signed 64-bit range and RLIMIT_FSIZE.
 */
#include "lib/file/sizeLimit.h"

#include <sys/resource.h>

bool File_SizeIsAllowed(uint64_t end) {
    rlimit limit;
    return end <= static_cast<uint64_t>(INT64_MAX) && getrlimit(RLIMIT_FSIZE, &limit) == 0 &&
           (limit.rlim_cur == RLIM_INFINITY || end <= limit.rlim_cur);
}
