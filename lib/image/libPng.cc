/*
 * Loads libpng at run time into a table of function pointers, which exists only if every function
 * in the header's list was found.
 */
#include "lib/image/libPng.h"

#include <dlfcn.h>

#include <optional>

#include "lib/log/log.h"

namespace {

std::optional<LibPng> Load() {
    void* const library = dlopen("libpng16.so.16", RTLD_LAZY | RTLD_LOCAL);
    if (library == nullptr) {
        Warning("PNG: %s\n", dlerror());
        return std::nullopt;
    }
    LibPng functions;
#define LIBPNG_FUNCTION(name)                                                           \
    functions.name = reinterpret_cast<decltype(functions.name)>(dlsym(library, #name)); \
    if (functions.name == nullptr) {                                                    \
        Warning("PNG: %s\n", dlerror());                                                \
        return std::nullopt;                                                            \
    }
    LIBPNG_FUNCTIONS(LIBPNG_FUNCTION)
#undef LIBPNG_FUNCTION
    return functions;
}

}  // namespace

// The static runs Load once, even when threads race for it. A failure is kept too, so there is one
// warning and no second try.
const LibPng* LibPng_Get() {
    static const std::optional<LibPng> functions = Load();
    return functions ? &*functions : nullptr;
}
