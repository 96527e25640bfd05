/*
 * Loads the GL and EGL libraries at run time and fills global function pointers with the addresses
 * they export. The same lists of names are expanded several times, first to define the pointers
 * and flags, then to build the tables that the loops walk over. One loader object holds the
 * library, the display and the parsed versions, which the tests for version, vendor and renderer
 * read. VMGL_LoadGL comes first, then a context is made current, then VMGL_QueryInfo reads the
 * versions, sets the flags and resolves the GL pointers again. VMGL_UnloadGL points GL and GLX
 * back at the panicking stub and empties the loader, while EGL's pointers stay.
 */
#include "mks/renderers/gl/host/vmgl.h"

#include <dlfcn.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <optional>
#include <span>
#include <string>

#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"
#include "lib/panic/backtrace.h"
#include "lib/panic/panic.h"
#include "mks/main/mks.h"
#include "mks/renderers/gl/host/vmglWindow.h"
#include "mks/x11/xConnection.h"

void DLSym_Null() { Panic("DLSym_Null called\n"); }

namespace {

using Function = void (*)();

// Each pointer starts out at the same stub, whatever its signature, so a call before loading ends
// with a message instead of a jump to null.
template <typename Pointer>
Pointer NullFunction() {
    return reinterpret_cast<Pointer>(static_cast<Function>(&DLSym_Null));
}

}  // namespace

// For glGetString this defines _vmglGetString with the type of the header's prototype. decltype
// doesn't evaluate the name, so nothing here needs to be linked against the GL library.
#define GL_FUNCTION(name) decltype(&name) _vm##name = NullFunction<decltype(&name)>();
#define GLX_FUNCTION(name) GL_FUNCTION(name)
#define EGL_FUNCTION(name) GL_FUNCTION(name)
#include "mks/renderers/gl/host/eglFunctions.inc"
#include "mks/renderers/gl/host/glFunctions.inc"
#include "mks/renderers/gl/host/glxFunctions.inc"
#undef GL_FUNCTION
#undef GLX_FUNCTION
#undef EGL_FUNCTION

// The name is kept as text because it serves twice: as the word to find in the driver's list and
// as the end of the setting's key.
#define GL_EXTENSION(extension) VMGLExtension vm##extension = {false, #extension};
#include "mks/renderers/gl/host/glExtensions.inc"
#undef GL_EXTENSION

namespace {

// Pairs a function's exported name with the place of its global pointer, so that one loop can fill
// pointers of many types.
struct Symbol {
    const char* name;
    void* pointer;  // to the function pointer
};
#define GL_FUNCTION(name) {#name, &_vm##name},
#define GLX_FUNCTION(name) GL_FUNCTION(name)
#define EGL_FUNCTION(name) GL_FUNCTION(name)
// GL and GLX share a table because both are looked up in the GL library and reset with it. EGL has
// a table of its own, since its library is opened separately and stays.
const Symbol kGLSymbols[] = {
#include "mks/renderers/gl/host/glFunctions.inc"
#include "mks/renderers/gl/host/glxFunctions.inc"
};
const Symbol kEGLSymbols[] = {
#include "mks/renderers/gl/host/eglFunctions.inc"
};
#undef GL_FUNCTION
#undef GLX_FUNCTION
#undef EGL_FUNCTION

VMGLExtension* const kExtensions[] = {
#define GL_EXTENSION(name) &vm##name,
#include "mks/renderers/gl/host/glExtensions.inc"
#undef GL_EXTENSION
};

struct Loader {
    // Empty until the first attempt. A failure is kept as false, so it isn't tried again until
    // VMGL_UnloadGL empties this.
    std::optional<bool> result;  // of VMGL_LoadGL
    void* library = nullptr;
    EGLDisplay eglDisplay = EGL_NO_DISPLAY;  // that the contexts belong to, or else they are GLX's
    std::string path;
    int32_t major = 0, minor = 0, release = 0;
    int32_t glslMajor = 0, glslMinor = 0;
    int32_t nvidiaMajor = 0, nvidiaMinor = 0;
    std::string vendor;
    std::string renderer;
};
Loader loader;
// Outside the loader, so that resetting the loader doesn't lose the handle.
void* eglLibrary = nullptr;

// Function pointers are as wide as others on every system with dlsym, which relies on it, too.
void Store(const Symbol& symbol, const void* address) {
    // The pointer's real type isn't known here, so the address is copied as bytes.
    memcpy(symbol.pointer, &address, sizeof address);
}

void* Open(const std::string& path) {
    // It stays in memory: Xlib calls it when a connection is closed, whenever that is.
    void* const library = Posix_Dlopen(path.c_str(), RTLD_LAZY | RTLD_GLOBAL | RTLD_NODELETE);
    if (!library) {
        // Reading the message also clears it, so it is fetched once and kept for both uses.
        const char* const error = dlerror();
        Log("DLSym: Error opening shared library \"%s\" (%s)\n", path.c_str(),
            error ? error : "unknown error");
    }
    return library;
}

// The addresses may change when a context becomes current.
void ResolveGL() {
    using Resolver = Function (*)(const char* name);
    Resolver resolver = nullptr;
    if (loader.eglDisplay) {
        // VMGL_LoadEGL has to come before this, or the pointer is still the stub and the first
        // lookup panics.
        resolver = reinterpret_cast<Resolver>(_vmeglGetProcAddress);
    } else {
        // Looked up by name rather than through the table, which the loop below is about to fill.
        resolver = reinterpret_cast<Resolver>(dlsym(loader.library, "glXGetProcAddressARB"));
    }
    for (const Symbol& symbol : kGLSymbols) {
        const void* address =
            resolver ? reinterpret_cast<const void*>(resolver(symbol.name)) : nullptr;
        // A resolver may give null for functions that the library exports itself, so those are
        // looked up directly.
        if (!address) {
            address = dlsym(loader.library, symbol.name);
        }
        // A name that isn't found keeps what it had: the stub on the first pass, the earlier
        // address on a later one.
        if (address) {
            Store(symbol, address);
        }
    }
}

bool ContainsNoCase(const std::string& text, std::string_view part) {
    // strcasestr needs a terminated string, which a view needn't be, hence the copy. An empty part
    // is found in any text.
    return part.empty() || strcasestr(text.c_str(), std::string(part).c_str()) != nullptr;
}

// Compares whole words, since a plain search for "GL_EXT_a" would also succeed within "GL_EXT_ab".
// For the word "GL_EXT_ab" in "GL_EXT_a GL_EXT_ab", the first end is 8 against 9, 9 characters are
// dropped, and the rest matches.
bool HasWord(std::string_view text, std::string_view word) {
    while (!text.empty()) {
        const size_t end = std::min(text.find(' '), text.size());
        if (end == word.size() && strncasecmp(text.data(), word.data(), end) == 0) {
            return true;
        }
        // The last word has no blank behind it, and end + 1 would be more than what is left.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return false;
}

// A setting decides in either direction, even when the text is null. Without one a flag is only
// ever raised, so several lists can be applied one after the other.
void ParseExtensions(const char* text, VMGLReport report, const char* prefix) {
    for (VMGLExtension* extension : kExtensions) {
        if (!ConfigDB_NotSet("vmgl.%s", extension->name)) {
            extension->present = ConfigDB_GetBool(false, "vmgl.%s", extension->name);
            if (report == VMGLReport::Log) {
                Log("%sVMGL: Config file overriding support for %s (%s)\n", prefix, extension->name,
                    extension->present ? "enabling" : "disabling");
            }
        } else if (text && HasWord(text, extension->name)) {
            extension->present = true;
        }
    }
}

const char* GetEGLExtensions() {
    return loader.eglDisplay ? _vmeglQueryString(loader.eglDisplay, EGL_EXTENSIONS) : nullptr;
}

const char* GetGLXExtensions() {
    Display* display = XConnection_GetRenderingDisplay();
    // Falls back on the other connection when there is none for rendering. With neither, or a lost
    // one, the result is null, which counts as an empty list.
    if (!display) {
        display = XConnection_GetDisplay();
    }
    if (!display || MKSXlib_IsDisplayLost(display)) {
        return nullptr;
    }
    const MKSXlibDisplayScope scope(display);
    return _vmglXQueryExtensionsString(display, MKSXlib_DefaultScreen(display));
}

std::string GetGLExtensions() {
    // Core profiles, which begin with 3.2, refuse the single string, so the names are fetched one
    // by one and joined with blanks, as HasWord expects them. The version must be parsed before
    // this is called.
    if (!VMGL_VersionAtLeast(3, 2)) {
        const char* const text = reinterpret_cast<const char*>(_vmglGetString(GL_EXTENSIONS));
        return text ? text : "";
    }
    std::string text;
    GLint count = 0;
    _vmglGetIntegerv(GL_NUM_EXTENSIONS, &count);
    VMGL_CheckError("Failed to retrieve extension number.\n");
    for (GLint i = 0; i < count; i++) {
        const GLubyte* const name = _vmglGetStringi(GL_EXTENSIONS, static_cast<GLuint>(i));
        if (name) {
            text += reinterpret_cast<const char*>(name);
            text += ' ';
        }
    }
    return text;
}

// In lines of at most 100 characters, broken at blanks.
void LogExtensions(const char* prefix, const char* label, const char* text) {
    constexpr size_t kWidth = 100;
    std::string_view rest = text ? text : "";
    while (!rest.empty()) {
        size_t length = rest.size();
        if (length > kWidth) {
            // The search starts at index 99, so a line with its blank has at most 100 characters.
            // Without a blank the text is cut at 100, and each round removes at least one
            // character.
            const size_t blank = rest.rfind(' ', kWidth - 1);
            length = blank == std::string_view::npos ? kWidth : blank + 1;
        }
        Log("%s%s%.*s\n", prefix, label, static_cast<int>(length), rest.data());
        rest.remove_prefix(length);
    }
}

void SetImpliedExtensions() {
    // Drivers needn't list as an extension what is part of their version, so here the version
    // alone raises the flag.
    const struct {
        int32_t major, minor;
        VMGLExtension* extension;
    } kImplied[] = {
        {3, 2, &vmGL_ARB_sync},
        {3, 3, &vmGL_ARB_blend_func_extended},
        {3, 3, &vmGL_ARB_instanced_arrays},
        {3, 3, &vmGL_ARB_occlusion_query2},
        {3, 3, &vmGL_ARB_sampler_objects},
        {3, 3, &vmGL_ARB_shader_bit_encoding},
        {3, 3, &vmGL_ARB_texture_rgb10_a2ui},
        {3, 3, &vmGL_ARB_texture_swizzle},
        {3, 3, &vmGL_ARB_timer_query},
        {3, 3, &vmGL_ARB_vertex_type_2_10_10_10_rev},
        {4, 2, &vmGL_ARB_es2_compatibility},
    };
    for (const auto& row : kImplied) {
        if (VMGL_VersionAtLeast(row.major, row.minor)) {
            row.extension->present = true;
        }
    }
}

void ClearExtensions() {
    for (VMGLExtension* extension : kExtensions) {
        extension->present = false;
    }
}

const char* OrNull(const char* text) { return text ? text : "(null)"; }

}  // namespace

bool VMGL_LoadEGL() {
    if (!eglLibrary) {
        eglLibrary =
            Open(ConfigDB_GetPathName("libEGL.so.1", "vmgl.libEGL").value_or("libEGL.so.1"));
        for (const Symbol& symbol : kEGLSymbols) {
            // A name without an address keeps its stub, and the library still counts as loaded.
            if (const void* const address = eglLibrary ? dlsym(eglLibrary, symbol.name) : nullptr) {
                Store(symbol, address);
            }
        }
    }
    return eglLibrary != nullptr;
}

bool VMGL_LoadGL() {
    if (loader.result) {
        return *loader.result;
    }
    // This also forgets a display that was set before, so VMGL_SetEGLDisplay has to come after
    // loading.
    loader = {};
    // The tracing library is taken only when it is both asked for and named in the settings.
    const bool traces = mks.config.glUseTracingGL && !ConfigDB_NotSet("vmgl.tracingLibGL");
    loader.path = ConfigDB_GetPathName("libGL.so.1", traces ? "vmgl.tracingLibGL" : "vmgl.libGL")
                      .value_or("libGL.so.1");
    loader.library = Open(loader.path);
    loader.result = loader.library != nullptr;
    if (loader.library) {
        // A first pass without a context, since the GLX functions that make one are needed
        // already.
        ResolveGL();
        ClearExtensions();
        if (mks.config.glDumpModulesOnGLInit) {
            Backtrace_LogLoadedObjects(true);
        }
    }
    return *loader.result;
}

void VMGL_UnloadGL() {
    for (const Symbol& symbol : kGLSymbols) {
        Store(symbol, reinterpret_cast<const void*>(&DLSym_Null));
    }
    if (loader.library) {
        // Open passed RTLD_NODELETE, so this drops the reference while the code stays mapped.
        dlclose(loader.library);
    }
    loader = {};
}

void VMGL_QueryInfo(VMGLReport report, const char* prefix) {
    // Without a library the first query would run into the stub and panic.
    if (!loader.result.value_or(false)) {
        return;
    }
    const bool logs = report == VMGLReport::Log;
    const auto getString = [](GLenum name) {
        return reinterpret_cast<const char*>(_vmglGetString(name));
    };
    // sscanf leaves alone what it can't match, so numbers of an earlier context would survive:
    // "3.2" sets no release.
    loader.major = loader.minor = loader.release = 0;
    loader.glslMajor = loader.glslMinor = 0;
    loader.nvidiaMajor = loader.nvidiaMinor = 0;
    const char* const version = getString(GL_VERSION);
    if (version) {
        sscanf(version, "%d.%d.%d", &loader.major, &loader.minor, &loader.release);
    }
    const char* const renderer = getString(GL_RENDERER);
    const char* const vendor = getString(GL_VENDOR);
    loader.renderer = renderer ? renderer : "";
    loader.vendor = vendor ? vendor : "";
    if (logs) {
        Log("%sOpenGL Version: \"%s\" (%d.%d.%d)\n", prefix, OrNull(version), loader.major,
            loader.minor, loader.release);
        Log("%sOpenGL Vendor: \"%s\"\n", prefix, OrNull(vendor));
        Log("%sOpenGL Renderer: \"%s\"\n", prefix, OrNull(renderer));
    }
    if (!version) {
        if (logs) {
            Log("%sDriver Version: was not retrieved.\n", prefix);
        }
    } else {
        if (VMGL_VendorContains("NVIDIA")) {
            // From "4.2.0 NVIDIA 300.10" this skips three numbers and a word and stores 300 and
            // 10. With just two numbers in front the match stops early and both stay 0. The vendor
            // must be stored by now, as the test above reads it.
            sscanf(version, "%*d.%*d.%*d %*s %d.%d", &loader.nvidiaMajor, &loader.nvidiaMinor);
        }
        if (logs) {
            Log("%sDriver Version: \"%s\" (%d.%d)\n", prefix, version, loader.nvidiaMajor,
                loader.nvidiaMinor);
        }
    }
    // The name is known to GL from 2.0 on; asking an older context would leave an error pending.
    const char* const glsl =
        VMGL_VersionAtLeast(2, 0) ? getString(GL_SHADING_LANGUAGE_VERSION) : nullptr;
    if (glsl) {
        sscanf(glsl, "%d.%d", &loader.glslMajor, &loader.glslMinor);
    } else if (logs) {
        Log("%sGLSL version string failure\n", prefix);
    }
    if (logs) {
        Log("%sGLSL Version: \"%s\" (%d.%d.%d)\n", prefix, OrNull(glsl), loader.glslMajor,
            loader.glslMinor, 0);
    }

    ClearExtensions();
    const char* const egl = GetEGLExtensions();
    const char* const glx = GetGLXExtensions();
    const std::string gl = GetGLExtensions();
    if (logs) {
        LogExtensions(prefix, "EGL Host Extensions: ", egl);
        LogExtensions(prefix, "OpenGL Host Extensions: ", glx);
        LogExtensions(prefix, "OpenGL Extensions: ", gl.c_str());
    }
    // The order matters: the versions raise flags first, so that a setting read afterwards can
    // still switch one off.
    SetImpliedExtensions();
    ParseExtensions(gl.c_str(), report, prefix);
    // Quiet, since the call above has already logged the settings, which are the same for each
    // list.
    ParseExtensions(glx, VMGLReport::Quiet, prefix);
    ParseExtensions(egl, VMGLReport::Quiet, prefix);
    if (logs && mks.config.glPrintGLExtensions) {
        for (const VMGLExtension* extension : kExtensions) {
            Log("%sVMGL: Extension %s, %s\n", prefix, extension->present ? "present" : "missing",
                extension->name);
        }
    }
    // After VMGL_SetEGLDisplay these addresses come from EGL's resolver, while those from loading
    // came through GLX.
    ResolveGL();
}

void VMGL_SetEGLDisplay(void* display) { loader.eglDisplay = display; }

void VMGL_RefreshExtensions() {
    ParseExtensions(GetEGLExtensions(), VMGLReport::Quiet, "");
    ParseExtensions(GetGLXExtensions(), VMGLReport::Quiet, "");
}

bool VMGL_VersionAtLeast(int32_t major, int32_t minor) {
    // The last test keeps a request for 0.0 false while no version is known. Otherwise 4.1 passes
    // for 3.2 by its major number, and 3.1 fails by its minor one.
    return loader.major > major || (loader.major == major && loader.minor >= minor && major > 0);
}

bool VMGL_GLSLVersionAtLeast(int32_t version) {
    // "1.50" is parsed as 1 and 50, which gives 150, and "4.00" gives 400.
    return loader.glslMajor * 100 + loader.glslMinor >= version;
}

bool VMGL_VendorContains(std::string_view text) {
    // An empty part would match even an unknown vendor without the first test.
    return !loader.vendor.empty() && ContainsNoCase(loader.vendor, text);
}

bool VMGL_RendererContains(std::string_view text) {
    return !loader.renderer.empty() && ContainsNoCase(loader.renderer, text);
}

void VMGL_GetNvidiaDriverVersion(int32_t* major, int32_t* minor) {
    if (VMGL_VendorContains("NVIDIA")) {
        *major = loader.nvidiaMajor;
        *minor = loader.nvidiaMinor;
    }
}

const char* VMGL_ErrorString(GLenum error) {
    switch (error) {
        case GL_NO_ERROR:
            return "no error";
        case GL_INVALID_ENUM:
            return "invalid enumerant";
        case GL_INVALID_VALUE:
            return "invalid value";
        case GL_INVALID_OPERATION:
            return "invalid operation";
        case GL_STACK_OVERFLOW:
            return "stack overflow";
        case GL_STACK_UNDERFLOW:
            return "stack underflow";
        case GL_OUT_OF_MEMORY:
            return "out of memory";
        case GL_INVALID_FRAMEBUFFER_OPERATION:
            return "invalid framebuffer operation";
        case GL_TABLE_TOO_LARGE:
            return "table too large";
        default:
            return "unknown error";
    }
}

GLenum VMGL_CheckError(const char* context) {
    // Reading the error also clears it, so a caller has to use the result: asking again won't give
    // it back.
    const GLenum error = _vmglGetError();
    if (error != GL_NO_ERROR) {
        Log("%s. Caught GL error 0x%x: %s\n", context, error, VMGL_ErrorString(error));
    }
    return error;
}
