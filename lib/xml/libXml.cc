#include "lib/xml/libXml.h"

#include <dlfcn.h>

#include <mutex>
#include <type_traits>

const LibXml* LibXml_Load() {
    static std::mutex lock;
    static LibXml functions;
    static bool isLoaded = false;
    std::lock_guard scope(lock);
    if (isLoaded) {
        return &functions;
    }
    void* library = dlopen("libxml2.so.2", RTLD_LAZY | RTLD_GLOBAL);
    if (library == nullptr) {
        return nullptr;
    }
    const auto resolve = [library](const char* name, auto* function) {
        *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(  //
            dlsym(library, name));
        return *function != nullptr;
    };
    isLoaded = resolve("xmlReadMemory", &functions.xmlReadMemory) &&
               resolve("xmlDocGetRootElement", &functions.xmlDocGetRootElement) &&
               resolve("xmlNodeBufGetContent", &functions.xmlNodeBufGetContent) &&
               resolve("xmlFreeDoc", &functions.xmlFreeDoc) &&
               resolve("xmlBufferCreate", &functions.xmlBufferCreate) &&
               resolve("xmlBufferFree", &functions.xmlBufferFree) &&
               resolve("xmlBufferContent", &functions.xmlBufferContent);
    if (!isLoaded) {
        dlclose(library);
        return nullptr;
    }
    return &functions;
}
