/*
 * Searches the objects loaded in the process for one whose file name starts with libLLVM, takes a
 * handle to that very copy, and passes one switch to its command line parser.
 */
#include "mks/renderers/gl/host/llvmOptions.h"

#include <dlfcn.h>
#include <link.h>

#include <array>
#include <string>
#include <string_view>

namespace {

// The path of LLVM's library, or nothing.
std::string FindLoaded() {
    std::string path;
    dl_iterate_phdr(
        [](dl_phdr_info* info, size_t, void* result) {
            const std::string_view name = info->dlpi_name;
            // Without a slash rfind gives npos, and npos + 1 wraps to 0, so a bare file name is
            // tested whole.
            if (name.substr(name.rfind('/') + 1).starts_with("libLLVM")) {
                *static_cast<std::string*>(result) = name;
                return 1;
            }
            return 0;
        },
        &path);
    return path;
}

}  // namespace

bool LLVMOptions_SkipLoopReduction() {
    using Parse = void (*)(int, const char* const*, const char*);
    const std::string path = FindLoaded();
    // RTLD_NOLOAD gives a handle only to what is loaded already; a second copy would have options
    // of its own, which Mesa's compiler doesn't read.
    void* const library = path.empty() ? nullptr : dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (!library) {
        return false;
    }
    const auto parse = reinterpret_cast<Parse>(dlsym(library, "LLVMParseCommandLineOptions"));
    if (parse) {
        // An option that LLVM doesn't know, or has already, changes nothing.
        constexpr std::array<const char*, 2> kArguments = {"qev", "-disable-lsr"};
        parse(kArguments.size(), kArguments.data(), "");
    }
    // Gives back just the reference that dlopen took above.
    dlclose(library);
    return parse != nullptr;
}
