#include "lib/vnc/vncJpeg.h"

#include <dlfcn.h>
#include <turbojpeg.h>

#include <type_traits>

#include "lib/log/log.h"

namespace {

struct TurboJpeg {
    decltype(&::tjInitCompress) initCompress = nullptr;
    decltype(&::tjBufSize) bufSize = nullptr;
    decltype(&::tjCompress2) compress = nullptr;
    decltype(&::tjDestroy) destroy = nullptr;
};

// Null when the host doesn't have it.
const TurboJpeg* Load() {
    static const TurboJpeg* const loaded = []() -> const TurboJpeg* {
        static TurboJpeg functions;
        void* const library = dlopen("libturbojpeg.so.0", RTLD_LAZY);
        const auto resolve = [library](const char* name, auto* function) {
            *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(  //
                dlsym(library, name));
            return *function != nullptr;
        };
        if (library == nullptr || !resolve("tjInitCompress", &functions.initCompress) ||
            !resolve("tjBufSize", &functions.bufSize) ||
            !resolve("tjCompress2", &functions.compress) ||
            !resolve("tjDestroy", &functions.destroy)) {
            Log("VNC: no JPEG for remote displays: %s\n", dlerror());
            return nullptr;
        }
        return &functions;
    }();
    return loaded;
}

}  // namespace

VNCJpeg::~VNCJpeg() {
    if (compressor_ != nullptr) {
        Load()->destroy(compressor_);
    }
}

std::span<const uint8_t> VNCJpeg::Compress(std::span<const uint32_t> pixels, size_t width,
                                           int quality) {
    constexpr int kFineQuality = 80;  // from here on colours aren't halved in resolution
    const TurboJpeg* const turbo = Load();
    if (turbo == nullptr) {
        return {};
    }
    if (compressor_ == nullptr && (compressor_ = turbo->initCompress()) == nullptr) {
        return {};
    }
    const auto columns = static_cast<int>(width);
    const auto rows = static_cast<int>(pixels.size() / width);
    const int sampling = quality >= kFineQuality ? TJSAMP_444 : TJSAMP_420;
    file_.resize(turbo->bufSize(columns, rows, sampling));
    unsigned char* to = file_.data();
    unsigned long length = file_.size();
    if (turbo->compress(compressor_, reinterpret_cast<const unsigned char*>(pixels.data()), columns,
                        0, rows, TJPF_BGRX, &to, &length, sampling, quality,
                        TJFLAG_NOREALLOC | TJFLAG_FASTDCT) != 0) {
        return {};
    }
    return {file_.data(), length};
}
