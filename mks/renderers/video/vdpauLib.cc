/*
 * Loads libvdpau, creates a device on the rendering display and fills vdpau_funcs with the
 * driver's entry points. The library itself is asked just for the function that creates a device;
 * the others come through getProcAddress, so they are there only after VDPAU_Start. VDPAU_Stop
 * must come before VDPAU_Unload, because unloading clears both the device and the function that
 * destroys it.
 */
#include "mks/renderers/video/vdpauLib.h"

#include <cstring>

#include "lib/log/log.h"
#include "lib/panic/panic.h"
#include "mks/main/mks.h"
#include "mks/renderers/video/videoDecoder.h"
#include "mks/renderers/video/videoLibrary.h"
#include "mks/x11/xConnection.h"

VDPAUFunctions vdpau_funcs;

namespace {

VideoLibrary vdpauLibrary;

// Needs the device and getProcAddress that VDPAU_Start obtains. Stores null on failure, which
// VDPAU_Stop and VDPAU_Check test for before they call.
template <typename Function>
bool Resolve(VdpFuncId id, Function** function) {
    void* address = nullptr;
    if (vdpau_funcs.getProcAddress(vdpau_funcs.device, id, &address) != VDP_STATUS_OK) {
        address = nullptr;
    }
    if (!address) {
        Log("GETPROC: Failed to resolve %d\n", id);
    }
    *function = reinterpret_cast<Function*>(address);
    return address != nullptr;
}

bool ResolveAll() {
    // Goes on after a failure, so each missing function is logged and deviceDestroy can still be
    // found for the VDPAU_Stop that follows.
    bool isGood = true;
#define VDPAU_FUNCTION(field, type, id) isGood &= Resolve(id, &vdpau_funcs.field);
#include "mks/renderers/video/vdpauFunctions.inc"
#undef VDPAU_FUNCTION
    return isGood;
}

}  // namespace

bool VDPAU_Load() {
    if (vdpau_funcs.isLoaded) {
        return true;
    }
    if (!vdpauLibrary.Open("libvdpau.so.1")) {
        return false;
    }
    if (!vdpauLibrary.Resolve("vdp_device_create_x11", &vdpau_funcs.deviceCreateX11)) {
        VDPAU_Unload();
        return false;
    }
    vdpau_funcs.isLoaded = true;
    Log("VDPAU Loaded\n");
    return true;
}

void VDPAU_Unload() {
    vdpauLibrary.Close();
    vdpau_funcs = {};
}

bool VDPAU_Start() {
    Display* const display = XConnection_GetRenderingDisplay();
    if (!vdpau_funcs.isLoaded || !display) {
        return false;
    }
    if (vdpau_funcs.deviceCreateX11(display, MKSXlib_DefaultScreen(display), &vdpau_funcs.device,
                                    &vdpau_funcs.getProcAddress) != VDP_STATUS_OK) {
        Log("VDPAU_Start: Failed to initialize VDPAU\n");
        // 0 stands for no device, so a later VDPAU_Stop has nothing to destroy.
        vdpau_funcs.device = 0;
        return false;
    }
    if (!ResolveAll()) {
        VDPAU_Stop();
        return false;
    }
    // Stays null when the query fails, which doesn't fail the start.
    const char* information = nullptr;
    VDPAU_Check(vdpau_funcs.getInformationString(&information), "VDPAU_Start",
                "vdpGetInformationString");
    Log("Initialized VDPAU (%s)\n", information ? information : "Unknown");
    // Drivers that call themselves so take nothing but slices.
    vdpau_funcs.filtersBitstream =
        (information && strcasestr(information, "G3DVL")) || mks.config.vmvaFilterUnsupportedNALU;
    return true;
}

// Can follow a start that failed halfway or another stop, since clearing the device keeps it from
// being destroyed twice.
void VDPAU_Stop() {
    if (vdpau_funcs.deviceDestroy && vdpau_funcs.device != 0) {
        VDPAU_Check(vdpau_funcs.deviceDestroy(vdpau_funcs.device), "VDPAU_Stop",
                    "vdpDeviceDestroy");
    }
    vdpau_funcs.device = 0;
}

uint32_t VDPAU_GetVideoCaps(uint32_t capability) {
    if (capability == VIDEO_CAP_PROCESS) {
        return 1;
    }
    VERIFY(capability == VIDEO_CAP_DECODE);
    VdpBool isSupported = VDP_FALSE;
    // The call wants somewhere to put these four, but they are never read, so they need no initial
    // values.
    uint32_t maxLevel, maxMacroblocks, maxWidth, maxHeight;
    const VdpStatus status = vdpau_funcs.decoderQueryCapabilities(
        vdpau_funcs.device, VDP_DECODER_PROFILE_H264_HIGH, &isSupported, &maxLevel, &maxMacroblocks,
        &maxWidth, &maxHeight);
    return VDPAU_Check(status, "VDPAU_GetVideoCaps", "vdpDecoderQueryCapabilities") && isSupported
               ? VIDEO_DECODES_H264
               : 0;
}

bool VDPAU_Check(VdpStatus status, const char* caller, const char* call) {
    static uint32_t numLogged;
    if (status == VDP_STATUS_OK) {
        return true;
    }
    // Null until VDPAU_Start has resolved it; the message then has an empty reason.
    const char* const reason =
        vdpau_funcs.getErrorString ? vdpau_funcs.getErrorString(status) : nullptr;
    LogThrottled(&numLogged, "%s: %s failed: \"%s\"\n", caller, call, reason ? reason : "");
    return false;
}

// ---- Surfaces ---------------------------------------------------------------------------------

VDPAUPicture::~VDPAUPicture() {
    // Calls through vdpau_funcs without a test, so pictures must go before VDPAU_Unload clears it.
    VDPAU_Check(vdpau_funcs.videoSurfaceDestroy(handle), "VDPAUCache_Destroy",
                "vdpVideoSurfaceDestroy");
}

VdpVideoSurface VDPAU_CreateSurface(const VideoPictureSize& size) {
    VdpVideoSurface surface = VDP_INVALID_HANDLE;
    const VdpStatus status = vdpau_funcs.videoSurfaceCreate(vdpau_funcs.device, VDP_CHROMA_TYPE_420,
                                                            size.width, size.height, &surface);
    // The id counts only when the call succeeded; whatever a failed one left in surface is
    // dropped.
    return VDPAU_Check(status, "VDPAUCache_Alloc", "vdpVideoSurfaceCreate") ? surface
                                                                            : VDP_INVALID_HANDLE;
}
