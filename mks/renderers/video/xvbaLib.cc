/*
 * Loads the XvBA library at run time, asks it whether it decodes H.264, and copies decoded
 * pictures into GL textures. Calls into it go through one global table, which XVBA_Load fills
 * completely or leaves empty and to which XVBA_Init adds the display. The functions after
 * XVBA_Init use both without a check of their own, so it must have succeeded before they call the
 * library.
 */
#include "mks/renderers/video/xvbaLib.h"

#include <cstring>
#include <vector>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "mks/renderers/video/videoLibrary.h"
#include "mks/x11/xConnection.h"

XVBAFunctions xvba_funcs;

namespace {

constexpr int kOldestVersion = 74;
VideoLibrary xvbaLibrary;

// `data` must hold at least the list's header, which the caller checks. The count is the library's
// word, so each record is held against the real size: 40 bytes are a header of 8 and two records
// of 16, and with a count of 3 the third would end at 56, which gives false.
bool HasH264(const std::vector<uint8_t>& data) {
    XVBACapabilityList list;
    memcpy(&list, data.data(), sizeof list);
    for (uint32_t i = 0; i < list.count; i++) {
        const size_t offset = sizeof list + i * sizeof(XVBADecodeCapability);
        XVBADecodeCapability capability;
        if (offset + sizeof capability > data.size()) {
            return false;
        }
        memcpy(&capability, &data[offset], sizeof capability);
        if (capability.id == XVBA_H264 && capability.flags == XVBA_H264_HIGH) {
            return true;
        }
    }
    return false;
}

}  // namespace

void XVBA_Load() {
    if (xvba_funcs.isLoaded) {
        return;
    }
    if (!xvbaLibrary.Open("libXvBAW.so.1")) {
        return;
    }
    // `&=` doesn't stop at the first failure, so each function in the list is looked up.
    bool isGood = true;
#define XVBA_FUNCTION(name, ...) isGood &= xvbaLibrary.Resolve(#name, &xvba_funcs.name);
#include "mks/renderers/video/xvbaFunctions.inc"
#undef XVBA_FUNCTION
    xvba_funcs.isLoaded = isGood;
    if (!isGood) {
        XVBA_Unload();
    }
}

void XVBA_Unload() {
    xvbaLibrary.Close();
    // This clears the display and `isLoaded` too: XVBA_Init then fails, and XVBA_Load may try
    // again.
    xvba_funcs = {};
}

bool XVBA_Init() {
    int version = 0;
    xvba_funcs.display = XConnection_GetRenderingDisplay();
    // The order counts: the function pointer may be called only once the library is known to be
    // loaded.
    if (!xvba_funcs.isLoaded || !xvba_funcs.display ||
        !xvba_funcs.XVBAQueryExtension(xvba_funcs.display, &version) || version < kOldestVersion) {
        return false;
    }
    Log("Initialized XvBA (%d)\n", version);
    return true;
}

uint32_t XVBA_GetVideoCaps(uint32_t capability) {
    if (capability == VIDEO_CAP_PROCESS) {
        return 1;
    }
    VERIFY(capability == VIDEO_CAP_DECODE);
    XVBACreateContextInput input = {sizeof input, xvba_funcs.display, kXNone};
    XVBAHandleOutput context = {sizeof context, nullptr};
    if (xvba_funcs.XVBACreateContext(&input, &context) != XVBA_SUCCESS) {
        return 0;
    }
    XVBAHandleInput query = {sizeof query, context.handle};
    XVBASessionInfo info = {sizeof info, 0, {}};
    bool isFound = false;
    if (xvba_funcs.XVBAGetSessionInfo(&query, &info) == XVBA_SUCCESS &&
        info.capabilitiesSize >= sizeof(XVBACapabilityList)) {
        std::vector<uint8_t> list(info.capabilitiesSize);
        // The buffer starts with its own size, as the library's other records do.
        memcpy(list.data(), &info.capabilitiesSize, sizeof info.capabilitiesSize);
        isFound = xvba_funcs.XVBAGetCapDecode(&query, list.data()) == XVBA_SUCCESS && HasH264(list);
    }
    xvba_funcs.XVBADestroyContext(context.handle);
    return isFound ? VIDEO_DECODES_H264 : 0;
}

bool XVBA_CopyToTexture(const XVBAPicture& picture, void* glContext, uint32_t texture,
                        const VideoPictureSize& textureSize) {
    if (textureSize != picture.size) {
        return false;
    }
    XVBASharedSurfaceInput input = {sizeof input, picture.session, glContext, texture};
    XVBAHandleOutput shared = {sizeof shared, nullptr};
    if (xvba_funcs.XVBACreateGLSharedSurface(&input, &shared) != XVBA_SUCCESS) {
        return false;
    }
    XVBATransferSurfaceInput transfer = {.size = sizeof transfer,
                                         .session = picture.session,
                                         .src = picture.surface,
                                         .dst = shared.handle};
    // The result is kept so that the shared surface, made for this one copy, is destroyed after a
    // failure as well.
    const bool isGood = xvba_funcs.XVBATransferSurface(&transfer) == XVBA_SUCCESS;
    xvba_funcs.XVBADestroySurface(shared.handle);
    return isGood;
}
