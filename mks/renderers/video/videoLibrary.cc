/*
 * Loads a host library at run time and looks up its functions by name, logging each one that can't
 * be found.
 */
#include "mks/renderers/video/videoLibrary.h"

#include <dlfcn.h>

#include <utility>

#include "lib/log/log.h"
#include "lib/misc/posix.h"

bool VideoLibrary::Open(const char* name) {
    library_ = Posix_Dlopen(name, RTLD_LAZY | RTLD_GLOBAL);
    return library_ != nullptr;
}

void VideoLibrary::Close() {
    if (library_) {
        // The handle is nulled as well, so a second Close does nothing.
        dlclose(std::exchange(library_, nullptr));
    }
}

void* VideoLibrary::Find(const char* name) const {
    void* const address = dlsym(library_, name);
    if (!address) {
        const char* const error = dlerror();
        Log("DLSYM: Failed to resolve %s: %s\n", name, error ? error : "null");
    }
    return address;
}
