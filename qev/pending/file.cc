// Files until all of them are built.
#include "lib/file/file.h"

#include "qev/pending/pending.h"

PENDING std::optional<std::string> File_GetSafeTmpDir(bool) {
    LOG_PENDING_ONCE();
    return std::nullopt;
}
