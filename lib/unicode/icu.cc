/*
 * Loads ICU's common library at run time and fills a table of pointers to its functions. ICU_Get
 * keeps the outcome of the first attempt, so a failed load isn't tried again.
 */
#include "lib/unicode/icu.h"

#include <dlfcn.h>

#include <optional>

#include "lib/log/log.h"
#include "lib/panic/panic.h"

namespace {

std::optional<ICUFunctions> Load() {
    constexpr char kLibrary[] = "libicuuc.so." U_ICU_VERSION_SHORT;
    // The handle is never closed, since the pointers in the table need the library to stay loaded.
    void* const library = dlopen(kLibrary, RTLD_LAZY | RTLD_LOCAL);
    if (library == nullptr) {
        Log("Cannot load %s: %s\n", kLibrary, dlerror());
        return std::nullopt;
    }
    ICUFunctions functions;
// ICU's headers give every name the version's suffix, so what is looked up is the expanded name.
#define TEXT(name) #name
#define ICU_FUNCTION(name)                                                                   \
    functions.name = reinterpret_cast<decltype(functions.name)>(dlsym(library, TEXT(name))); \
    VERIFY(functions.name != nullptr);
    ICU_FUNCTIONS(ICU_FUNCTION)
#undef ICU_FUNCTION
#undef TEXT
    return functions;
}

}  // namespace

const ICUFunctions* ICU_Get() {
    static const std::optional<ICUFunctions> functions = Load();
    return functions ? &*functions : nullptr;
}
