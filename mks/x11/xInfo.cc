#include "mks/x11/xInfo.h"

#include <algorithm>
#include <memory>
#include <string>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/x11/xConnection.h"

XInfo xinfo;
XErrorEvent xinfoLastError;
std::atomic<int32_t> xinfoErrorLogDepth = 0;

namespace {

// ---- Modifiers ---------------------------------------------------------------------------------

constexpr int kModifiers = 8;  // Shift, Lock, Control, and 1 to 5
constexpr int kEmptyKeys = 3;  // a modifier, in the empty map
constexpr int kUsualKeys = 4;

// The key codes of the usual modifier keys, as servers number them that use Linux's input events.
constexpr KeyCode kUsualModifiers[kModifiers][kUsualKeys] = {
    {50, 62},              // Shift
    {66},                  // Lock
    {37, 105},             // Control
    {64, 108, 205},        // 1: Alt, Meta
    {77},                  // 2: number lock
    {},                    // 3
    {133, 134, 206, 207},  // 4: GUI keys
    {92, 203},             // 5: AltGr
};

XModifierKeymap* MakeEmptyMap(int keysPerModifier) {
    XModifierKeymap* const map = MKSXlib_XNewModifiermap(keysPerModifier);
    if (map != nullptr) {
        std::fill_n(map->modifiermap, kModifiers * keysPerModifier, KeyCode{0});
    }
    return map;
}

bool MakeModifierMaps() {
    xinfo.emptyModifierMap = MakeEmptyMap(kEmptyKeys);
    if (xinfo.emptyModifierMap == nullptr) {
        Warning("XINFO Cannot create X server empty modifier keymap.\n");
        return false;
    }
    std::copy_n(kUsualModifiers[ShiftMapIndex], kEmptyKeys, xinfo.emptyModifierMap->modifiermap);
    xinfo.defaultModifierMap = MakeEmptyMap(kUsualKeys);
    if (xinfo.defaultModifierMap == nullptr) {
        Warning("XINFO Cannot create X server default modifier keymap.\n");
        return false;
    }
    std::copy_n(&kUsualModifiers[0][0], kModifiers * kUsualKeys,
                xinfo.defaultModifierMap->modifiermap);
    return true;
}

// ---- The server --------------------------------------------------------------------------------

template <typename T>
struct Freed {
    void operator()(T* block) const { MKSXlib_XFree(block); }
};

void LogPixmapFormat(const XVisualInfo& visual) {
    int count = 0;
    const std::unique_ptr<XPixmapFormatValues, Freed<XPixmapFormatValues>> formats(
        MKSXlib_XListPixmapFormats(xinfo.display, &count));
    int bitsPerPixel = 0;
    for (int i = 0; i < count; i++) {
        if (formats.get()[i].depth == visual.depth) {
            bitsPerPixel = formats.get()[i].bits_per_pixel;
        }
    }
    Log("XINFO depth %d bpp %d class %d\n", visual.depth, bitsPerPixel, visual.c_class);
}

bool CheckVisual(int screen) {
    Visual* const visual = MKSXlib_DefaultVisual(xinfo.display, screen);
    if (visual == nullptr) {
        return false;  // the server has just gone
    }
    XVisualInfo wanted{};
    wanted.visualid = MKSXlib_XVisualIDFromVisual(visual);
    int count = 0;
    const std::unique_ptr<XVisualInfo, Freed<XVisualInfo>> visuals(
        MKSXlib_XGetVisualInfo(xinfo.display, VisualIDMask, &wanted, &count));
    if (visuals == nullptr || count == 0) {
        Warning("XINFO Failed to get X server visual information (visual ID %ld).\n",
                wanted.visualid);
        return false;
    }
    if (count > 1) {
        Warning("XINFO there are too many (%d) X server visuals (visual ID %ld).\n", count,
                wanted.visualid);
        return false;
    }
    if (visuals->depth == 32) {
        Warning(
            "XINFO 32 bit depth is not supported. Configure the X server for a depth of 8, "
            "15, 16, or 24 bits.\n");
        return false;
    }
    LogPixmapFormat(*visuals);
    return true;
}

void IdentifyServer() {
    const MKSConfig& config = mks.config;
    xinfo.xorgCompatible = !config.xinfoNotXFree86;
    Log("XINFO  ServerVendor: \"%s\"\n", MKSXlib_ServerVendor(xinfo.display));
    Log("XINFO VendorRelease: %d\n", config.xinfoVendorRelease != 0
                                         ? config.xinfoVendorRelease
                                         : MKSXlib_VendorRelease(xinfo.display));
    if (!xinfo.xorgCompatible) {
        Log("XINFO: X Server will NOT be treated as X.Org compatible.\n");
    }
}

void FindExtensions() {
    int event;
    int error;
    int major = 1;
    int minor = 0;
    xinfo.xkbAvailable =
        !mks.config.xinfoNoXKB &&
        MKSXlib_XkbQueryExtension(xinfo.display, nullptr, &event, &error, &major, &minor);
    Log("XINFO XKB %s, version %d.%d\n", xinfo.xkbAvailable ? "available" : "unavailable", major,
        minor);
    const char* const lights[] = {"Scroll Lock", "Num Lock", "Caps Lock"};
    std::transform(
        std::begin(lights), std::end(lights), xinfo.indicatorAtoms,
        [](const char* name) { return MKSXlib_XInternAtom(xinfo.display, name, kXFalse); });

    major = minor = 0;
    xinfo.xtestAvailable =
        !mks.config.xinfoNoXTEST &&
        MKSXlib_XTestQueryExtension(xinfo.display, &event, &error, &major, &minor);
    Log("XINFO XTEST %s, version %d.%d\n", xinfo.xtestAvailable ? "available" : "unavailable",
        major, minor);
    Log(MKSXlib_XineramaQueryExtension(xinfo.display, &event, &error)
            ? "XINFO Xinerama available\n"
            : "XINFO Xinerama unavailable\n");
}

// A mask without any bit shows nothing, whatever the source and its colours are.
bool MakeInvisibleCursor(Window root) {
    constexpr int kSize = 16;
    constexpr char kNoBits[kSize * kSize / 8] = {};
    MKSXlib_XSync(xinfo.display, kXFalse);
    xinfoLastError.error_code = 0;
    const Pixmap mask = MKSXlib_XCreateBitmapFromData(xinfo.display, root, kNoBits, kSize, kSize);
    XColor black{};
    xinfo.invisibleCursor = xinfo.currentCursor =
        MKSXlib_XCreatePixmapCursor(xinfo.display, mask, mask, &black, &black, 0, 0);
    MKSXlib_XFreePixmap(xinfo.display, mask);
    MKSXlib_XSync(xinfo.display, kXFalse);
    if (xinfoLastError.error_code != 0) {
        char text[512] = "";
        MKSXlib_XGetErrorText(xinfo.display, xinfoLastError.error_code, text, sizeof text);
        Warning("XINFO Cannot create invisible cursor: %s.\n", text);
        return false;
    }
    if (xinfo.invisibleCursor == 0) {
        Warning("XINFO Cannot create invisible cursor.\n");
        return false;
    }
    return true;
}

bool Connect() {
    xinfo.mainDisplayReferenced = XConnection_ReferenceDisplay();
    {
        const MKSXlibScope lock;
        xinfo.display = XConnection_GetDisplay();
    }
    if (xinfo.display == nullptr) {
        Warning("Cannot open display.\n");
        return false;
    }
    Log("XINFO X fd is %d\n", MKSXlib_ConnectionNumber(xinfo.display));
    const char* const name = MKSXlib_DisplayString(xinfo.display);
    xinfo.localDisplay = name != nullptr && name[0] == ':';

    const int screen = MKSXlib_DefaultScreen(xinfo.display);
    const Window root = MKSXlib_RootWindow(xinfo.display, screen);
    if (!CheckVisual(screen)) {
        return false;
    }
    IdentifyServer();
    if (!MakeModifierMaps() || !MakeInvisibleCursor(root)) {
        return false;
    }
    FindExtensions();
    xinfo.rootWindow = root;
    return xinfo.display != nullptr;  // unless it was lost meanwhile
}

}  // namespace

bool XInfo_Init() {
    if (Connect()) {
        return true;
    }
    XInfo_Exit();
    return false;
}

void XInfo_Exit() {
    for (XModifierKeymap* map : {xinfo.emptyModifierMap, xinfo.defaultModifierMap}) {
        if (map != nullptr) {
            MKSXlib_XFreeModifiermap(map);
        }
    }
    if (xinfo.display != nullptr) {
        if (xinfo.currentCursor != 0 && xinfo.currentCursor != xinfo.invisibleCursor) {
            MKSXlib_XFreeCursor(xinfo.display, xinfo.currentCursor);
        }
        if (xinfo.invisibleCursor != 0) {
            MKSXlib_XFreeCursor(xinfo.display, xinfo.invisibleCursor);
        }
    }
    const bool isReferenced = xinfo.mainDisplayReferenced;
    {
        const MKSXlibScope lock;
        xinfo = {};
    }
    if (isReferenced) {
        XConnection_UnreferenceDisplay();
    }
}

bool XInfo_SupportsARGBCursor() {
    return xinfo.display != nullptr && MKSXlib_XcursorSupportsARGB(xinfo.display);
}

Cursor XInfo_CreateARGBCursor(uint32_t hotX, uint32_t hotY, uint32_t width, uint32_t height,
                              std::span<const uint32_t> pixels) {
    XcursorImage* const image =
        MKSXlib_XcursorImageCreate(static_cast<int>(width), static_cast<int>(height));
    if (image == nullptr) {
        return 0;
    }
    image->xhot = hotX;
    image->yhot = hotY;
    std::copy_n(pixels.begin(), size_t{width} * height, image->pixels);
    const Cursor cursor = MKSXlib_XcursorImageLoadCursor(xinfo.display, image);
    MKSXlib_XcursorImageDestroy(image);
    return cursor;
}

int XInfoXErrorHandler(Display* display, XErrorEvent* event) {
    XErrorEvent* const known = XConnection_GetLastError(display);
    if (known != nullptr) {
        *known = *event;
    }
    xinfoLastError = *event;
    if (mks.config.xPrintXError || xinfoErrorLogDepth > 0) {
        char text[80] = "";
        MKSXlib_XGetErrorText(display, event->error_code, text, sizeof text);
        Warning("XINFO XErrorEvent: knownDisplay=%d, request %d.%d, error %d: %s\n",
                known != nullptr, event->request_code, event->minor_code, event->error_code, text);
    }
    return 0;
}
