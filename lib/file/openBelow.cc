#include "lib/file/openBelow.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

Descriptor File_OpenDirectoryBelow(int root, const std::string& path) {
    open_how how = {};
    how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS;
    const char* name = path.empty() ? "." : path.c_str();
    return Descriptor(static_cast<int>(syscall(SYS_openat2, root, name, &how, sizeof how)));
}
