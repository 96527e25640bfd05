// The guest's screens are shown at "mks/screen/#", and a user interface describes the host's
// windows at "mks/window/#" and the pictures that it lays over them at "mks/windowOverlayBitmap/#".
// Elements are named by their ids in decimal.
#include "mks/main/swbvmdb.h"

#include <charconv>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "lib/image/imageUtil.h"
#include "lib/log/log.h"
#include "lib/vmdb/vmdbPath.h"
#include "mks/main/mksFrame.h"
#include "mks/main/mksLocks.h"
#include "mks/main/mksVmdbInt.h"
#include "mks/swb/swbListeners.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"
#include "qev/vmdb/qevVmdb.h"

namespace {

// Keeps the broker's windows in step with the "window" subtree, loads overlay pictures from the
// tree on request and publishes the guest's screens into it. OnWindows gathers the ids that a
// batch of updates touches, then UpdateWindow rereads each of those elements whole instead of
// applying single updates. Fence requests from the same subtree wait in Trees until
// SWBVmdbSignalFence answers them. Screens are published only from SWBVmdb_PowerOn to
// SWBVmdb_PowerOff, which isActive marks.
constexpr char kWindows[] = "window";
constexpr char kBitmaps[] = "windowOverlayBitmap";

// Under the MKS lock.
struct Trees {
    bool isActive = false;
    std::vector<std::string> fences;  // that are answered with the next frame
};
// Allocated on first use and never freed, so no destructor runs at exit and the reference stays
// valid for late callers.
Trees& GetTrees() {
    static Trees& trees = *new Trees;
    return trees;
}

// The element's id and what is behind it: "#12/groupId/" gives 12 and "groupId/".
struct ElementPath {
    uint32_t id;
    // Points into the parsed path, so it must not outlive that string.
    std::string_view rest;
};
// Needs the slash behind the id: "#12" alone, "#/" and "#4294967296/", which overflows the id, all
// give nothing.
std::optional<ElementPath> ParseElement(std::string_view path) {
    ElementPath element = {};
    const size_t end = path.find('/');
    if (!path.starts_with('#') || end == path.npos) {
        return std::nullopt;
    }
    // The number has to end exactly at the slash, or "#12a/" would pass as element 12. As the path
    // starts with '#', the slash is at index 1 or later and the range is never reversed.
    const auto [parsed, error] = std::from_chars(path.data() + 1, path.data() + end, element.id);
    element.rest = path.substr(end + 1);
    return error == std::errc() && parsed == path.data() + end ? std::optional(element)
                                                               : std::nullopt;
}

// ---- Windows -----------------------------------------------------------------------------------

// Reads one window; nodes that aren't set leave the definition as it is.
class WindowReader {
  public:
    // The element must end with a slash, since node names are appended to it as they are.
    WindowReader(VmdbCtx* context, std::string element)
        : context_(context), element_(std::move(element)) {}

    // The latest failure, or VMDB_SUCCESS. Reading goes on after a failure and later successes
    // don't clear it, so one question at the end covers the whole window.
    VmdbError Error() const { return error_; }

    template <typename Integer>
    void Read(const std::string& node, Integer* value) {
        int64_t number = 0;
        // An unset node stops at IsSet, so it is neither an error nor a change of the value.
        if (IsSet(node) && Check(Vmdb_GetLong(context_, element_ + node, &number))) {
            *value = static_cast<Integer>(number);
        }
    }
    void ReadFlag(const std::string& node, uint32_t flag, uint32_t* flags) {
        // Starts from the flag's present state, so an unset node keeps the caller's default
        // instead of clearing the flag.
        bool isOn = (*flags & flag) != 0;
        ReadBool(node, &isOn);
        *flags = isOn ? *flags | flag : *flags & ~flag;
    }
    void ReadBool(const std::string& node, bool* value) {
        if (IsSet(node)) {
            Check(Vmdb_GetBool(context_, element_ + node, value));
        }
    }
    // The sides are separate nodes: if only "right" is set, the other three keep what the
    // definition had.
    void ReadRect(const std::string& node, miBox* rect) {
        Read(node + "/left", &rect->x1);
        Read(node + "/top", &rect->y1);
        Read(node + "/right", &rect->x2);
        Read(node + "/bottom", &rect->y2);
    }
    void ReadRegion(const std::string& node, SWBRectListRef* region, const char* complaint) {
        std::string text;
        if (IsSet(node) && Check(Vmdb_Get(context_, element_ + node, &text))) {
            *region = SWBRectList_Parse(text);
            // Malformed text is logged but isn't an error: the region becomes null and the rest of
            // the window still counts.
            if (*region == nullptr && !text.empty()) {
                Log("%s %s.\n", complaint, element_.c_str());
            }
        }
    }

  private:
    bool IsSet(const std::string& node) {
        const VmdbError isSet = Vmdb_IsSet(context_, element_ + node);
        // A negative result is a failure and is recorded by Check. Any other result than
        // VMDB_SUCCESS just means that the node isn't there.
        return Check(isSet) && isSet == VMDB_SUCCESS;
    }
    bool Check(VmdbError error) {
        error_ = error < 0 ? error : error_;
        return error >= 0;
    }

    VmdbCtx* const context_;
    const std::string element_;
    VmdbError error_ = VMDB_SUCCESS;
};

void ReadOverlay(WindowReader* reader, const std::string& node, SWBWindowOverlay* overlay) {
    reader->Read(node + "source/bitmapId", &overlay->bitmapId);
    reader->Read(node + "source/alpha", &overlay->alpha);
    reader->ReadBool(node + "dest/aboveMouse", &overlay->aboveMouse);
    reader->ReadRect(node + "dest/rect", &overlay->destRect);
}

VmdbError ReadWindow(VmdbCtx* context, const std::string& element, SWBWindowDef* window) {
    WindowReader reader(context, element);
    reader.Read("groupId", &window->groupId);
    reader.ReadRect("source/rect", &window->sourceRect);
    reader.Read("source/screenId", &window->sourceScreenId);
    reader.Read("dest/hostOrigin/x", &window->hostOrigin.x);
    reader.Read("dest/hostOrigin/y", &window->hostOrigin.y);
    reader.ReadRect("dest/rect", &window->destRect);
    reader.Read("dest/pixelScale", &window->pixelScale);
    reader.Read("dest/hostWindow/window", &window->hostWindow);
    reader.Read("dest/hostWindow/surface", &window->hostSurface);
    reader.Read("dest/hostWindow/generation", &window->generation);
    reader.Read("dest/hostWindow/width", &window->hostWidth);
    reader.Read("dest/hostWindow/height", &window->hostHeight);
    reader.ReadBool("dest/hostWindow/uiDraws", &window->uiDraws);
    reader.ReadFlag("flags/enableMouse", SWB_WINDOW_ENABLE_MOUSE, &window->flags);
    reader.ReadFlag("flags/hasHostOrigin", SWB_WINDOW_HAS_HOST_ORIGIN, &window->flags);
    reader.ReadFlag("flags/allowMKSGrab", SWB_WINDOW_ALLOW_GRAB, &window->flags);
    reader.ReadFlag("flags/isRendering", SWB_WINDOW_IS_RENDERING, &window->flags);
    reader.ReadFlag("flags/limitRefreshRate", SWB_WINDOW_LIMIT_REFRESH_RATE, &window->flags);
    reader.ReadRegion("dest/clipRegion", &window->clipRegion,
                      "SWBVmdb: Couldn't parse malformed clip object for window");
    reader.ReadRegion("mouseUngrabRegion", &window->mouseUngrabRegion,
                      "SWBVmdb: Couldn't parse malformed mouse ungrab region for window");
    // The number in the path is the slot's index, so the definition's own size decides how many
    // overlays are looked for.
    for (size_t i = 0; i < window->overlays.size(); i++) {
        ReadOverlay(&reader, "overlays/#" + std::to_string(i) + "/", &window->overlays[i]);
    }
    return reader.Error();
}

// Brings the broker's window into line with the tree.
void UpdateWindow(VmdbCtx* context, uint32_t id) {
    const std::string element = std::string(kWindows) + "/#" + std::to_string(id) + "/";
    // What holds when the tree is silent: mouse and grabbing are on, while the host origin,
    // rendering and the refresh limit must be switched on by their nodes.
    SWBWindowDef window = {.id = id, .flags = SWB_WINDOW_ENABLE_MOUSE | SWB_WINDOW_ALLOW_GRAB};
    const VmdbError isSet = Vmdb_IsSet(context, element);
    // An absent element isn't read. Its result isn't negative, so it passes the error test below
    // and leads to the removal of the window.
    const VmdbError error = isSet == VMDB_SUCCESS ? ReadWindow(context, element, &window) : isSet;
    // After a failed read the window is left alone, since a half-read definition says nothing
    // about what the user interface wants.
    if (error < 0) {
        QEVVmdb_LogFailure("SWBVmdbUpdateWindow", error);
        return;
    }
    // Looked up before anything is destroyed, and not to be dereferenced after a SWBWindow_Destroy
    // below.
    const SWBWindow* const old = SWBWindow_Get(id);
    if (isSet != VMDB_SUCCESS) {
        SWBWindow_Destroy(id);
        return;
    }
    // An invalid definition takes an existing window away rather than leaving it with its former
    // contents. Without an existing window it is dropped silently.
    if (!SWBWindow_Validate(&window)) {
        if (old != nullptr) {
            Log("SWBVmdb: Destroy SWB Window Id #%u because an invalid MKSWindow definition is "
                "recevied from UI over VMDB.\n",
                id);
            SWBWindow_Destroy(id);
        }
        return;
    }
    // Another host window, another surface or a switched refresh limit needs a window made from
    // scratch, so the old one goes first. The XOR leaves the bits that differ and the mask keeps
    // just the limit. Other changes, such as rectangles, go straight to SWBWindow_Define.
    if (old != nullptr &&
        (old->hostWindow != window.hostWindow || old->hostSurface != window.hostSurface ||
         ((old->flags ^ window.flags) & SWB_WINDOW_LIMIT_REFRESH_RATE) != 0)) {
        SWBWindow_Destroy(id);
    }
    SWBWindow_Define(window);
}

void QueueFence(const std::string& request) {
    GetTrees().fences.push_back(request);
    // Switches on the watcher through which the next frame answers the fence. The frame is
    // requested as well, or the user interface could wait until something else causes one.
    MKSFrame_SetWatching(MKSFrameWatcher::WindowFences, true);
    MKSFrame_Request();
}

void OnWindows(void*, std::span<const VmdbUpdate> updates) {
    // The GL lock comes before the MKS lock, the same order as in the legacy view's Refresh.
    // Taking them the other way round could deadlock.
    const MKSGLLockScope gl;
    const MKSLockScope lock;
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    std::string root;
    // Updates carry absolute paths. The parsing below relies on the root ending with a slash: with
    // the root ".../window/", the path ".../window/#3/groupId/" leaves "#3/groupId/".
    if (context == nullptr || Vmdb_GetAbsPath(context.get(), kWindows, &root) < 0) {
        return;
    }
    // A set, so that a commit that touches ten nodes of one window rereads it once.
    std::set<uint32_t> changed;
    for (const VmdbUpdate& update : updates) {
        // The minimum keeps substr from throwing when a path is shorter than the root; such a path
        // leaves an empty node, which matches nothing below.
        const std::string_view node =
            std::string_view(update.path).substr(std::min(root.size(), update.path.size()));
        if (const std::optional<ElementPath> element = ParseElement(node);
            element && element->id < SWB_MAX_WINDOWS) {
            // An empty rest means that the element itself was unset, not one of its nodes.
            // Rereading alone would show just the element that replaced it, and the old window
            // would be redefined instead of made anew.
            if (update.action == VmdbAction::Unset && element->rest.empty()) {
                SWBWindow_Destroy(element->id);  // the same commit may make a new one
            }
            changed.insert(element->id);
        } else if (node == "fence/request/" && update.action == VmdbAction::Set) {
            // The request's text is kept as it is, because it is sent back as the event by which
            // the user interface knows its fence.
            QueueFence(update.value.value_or(""));
        }
    }
    for (const uint32_t id : changed) {
        UpdateWindow(context.get(), id);
    }
}

// ---- Overlays ----------------------------------------------------------------------------------

// The user interface asks for the removal, since windows may still have shown the picture.
void OnBitmaps(void*, std::span<const VmdbUpdate> updates) {
    constexpr std::string_view kDelete = "/deleteMe/";
    for (const VmdbUpdate& update : updates) {
        // Only setting the node to something other than "0" asks for removal; a missing value
        // counts as "0". The Unset below can't set off another round, as its action fails the
        // first test.
        if (update.action != VmdbAction::Set || !update.path.ends_with(kDelete) ||
            update.value.value_or("0") == "0") {
            continue;
        }
        // For ".../#5/deleteMe/" this is the element "#5", so the request goes away together with
        // the picture.
        const std::string element(VmdbUtil_ParentPath(update.path));
        QEVVmdb_Publish("SWBVmdbDeleteWindowOverlayBitmap",
                        [&](VmdbCtx* context) { return Vmdb_Unset(context, element); });
    }
}

struct BitmapNodes {
    // Signed as read from the tree; MakeBitmap refuses zero and negative sizes before it converts
    // them.
    int32_t width = 0;
    int32_t height = 0;
    int32_t pitch = 0;
    int32_t imageSize = 0;
    bool isPng = false;
    bool isFlipped = false;
    bool isDamage = false;  // one colour, to make what is redrawn visible
    // Stays 0 for ordinary pictures, whose pixels are then overwritten by CopyRows.
    uint32_t damageColor = 0;
    std::vector<uint8_t> data;
};

VmdbError ReadBitmapNodes(VmdbCtx* context, const std::string& element, BitmapNodes* nodes) {
    // Width and height come first, so that the log in SWBVmdb_ReadWindowOverlayBitmap can name
    // them even if a later node fails.
    VMDB_TRY(Vmdb_GetInt(context, element + "width", &nodes->width));
    VMDB_TRY(Vmdb_GetInt(context, element + "height", &nodes->height));
    VMDB_TRY(Vmdb_GetBool(context, element + "isPng", &nodes->isPng));
    VMDB_TRY(Vmdb_GetBool(context, element + "isDamageOverlay", &nodes->isDamage));
    // A damage overlay is described by its colour alone, so the nodes of the image aren't asked
    // for and may be missing.
    if (nodes->isDamage) {
        return Vmdb_GetUint(context, element + "damageColor", &nodes->damageColor);
    }
    VMDB_TRY(Vmdb_GetBool(context, element + "isFlipped", &nodes->isFlipped));
    VMDB_TRY(Vmdb_GetInt(context, element + "pitch", &nodes->pitch));
    VMDB_TRY(Vmdb_GetInt(context, element + "imageSize", &nodes->imageSize));
    return Vmdb_GetBinary(context, element + "imageData", &nodes->data);
}

// Copies rows of 32-bit pixels. False when the data doesn't have them all.
bool CopyRows(std::span<const uint8_t> data, int64_t pitch, SWBOverlayBitmap* bitmap) {
    const int64_t rowSize = int64_t{bitmap->width} * static_cast<int64_t>(sizeof(uint32_t));
    // The pitch is compared first, which also rules out dividing by zero or by a negative pitch.
    // Each row needs its full pitch, even the last: for 100 x 10 pixels with a pitch of 512, 5100
    // bytes count as 9 rows and are refused, although the pixels end at byte 5008.
    if (pitch < rowSize || static_cast<int64_t>(data.size()) / pitch < bitmap->height) {
        return false;
    }
    for (uint32_t y = 0; y < bitmap->height; y++) {
        // Padding at the end of the source rows is dropped; the bitmap's rows follow each other
        // directly.
        memcpy(&bitmap->pixels[size_t{y} * bitmap->width], &data[y * static_cast<size_t>(pitch)],
               static_cast<size_t>(rowSize));
    }
    return true;
}

bool DecodePng(const BitmapNodes& nodes, SWBOverlayBitmap* bitmap) {
    ImageInfo image;
    if (nodes.data.empty()) {
        Warning("SWBVmdb: 0-byte imageSize passed for PNG overlay bitmap\n");
    } else if (!ImageUtil_ReadPNGBuffer(&image, nodes.data,
                                        IMAGE_READ_KEEP_ALPHA | IMAGE_READ_ADD_ALPHA |
                                            (nodes.isFlipped ? IMAGE_READ_BOTTOM_UP : 0u))) {
        Warning("SWBVmdb: Failed to decode PNG\n");
    } else if (image.bpp != 32) {
        // CopyRows takes four bytes for each pixel, so no other depth may get through.
        Warning("SWBVmdb: PNG not 32-bpp\n");
    } else if (image.width != bitmap->width) {
        // The pixels were already allocated by the size in the tree, which therefore has to agree
        // with the image's own.
        Warning("SWBVmdb: PNG width not correct\n");
    } else if (image.height != bitmap->height) {
        Warning("SWBVmdb: PNG height not correct\n");
    } else {
        return CopyRows({image.data.get(), size_t{image.stride} * image.height}, image.stride,
                        bitmap);
    }
    return false;
}

std::optional<SWBOverlayBitmap> MakeBitmap(const BitmapNodes& nodes) {
    if (nodes.isPng && nodes.isDamage) {
        Warning("SWBVmdb: Png format shouldn't be used for damage overlay\n");
        return std::nullopt;
    }
    // The signs are tested before the casts, since a width of -1 would turn into 4294967295.
    if (nodes.width <= 0 || nodes.height <= 0 ||
        !SWBScreen_ValidateSize(static_cast<uint32_t>(nodes.width),
                                static_cast<uint32_t>(nodes.height))) {
        return std::nullopt;
    }
    SWBOverlayBitmap bitmap = {.width = static_cast<uint32_t>(nodes.width),
                               .height = static_cast<uint32_t>(nodes.height),
                               .pixels = {}};
    // For a damage overlay this fill is the finished picture.
    bitmap.pixels.resize(size_t{bitmap.width} * bitmap.height, nodes.damageColor);
    if (nodes.isDamage) {
        return bitmap;
    }
    // Zero stands for tightly packed rows: 100 x 50 pixels without pitch and imageSize give 400
    // and 20000. Both are computed in 64 bits, so large sizes don't overflow.
    const int64_t pitch = nodes.pitch == 0 ? int64_t{4} * nodes.width : nodes.pitch;
    const int64_t imageSize = nodes.imageSize == 0 ? pitch * nodes.height : nodes.imageSize;
    // Raw data must have exactly the stated size, and CopyRows then checks it against the rows.
    // For a PNG the stated size and pitch aren't used, because the decoded image brings its own
    // stride.
    const bool isWhole = nodes.isPng ? DecodePng(nodes, &bitmap)
                                     : static_cast<int64_t>(nodes.data.size()) == imageSize &&
                                           CopyRows(nodes.data, pitch, &bitmap);
    return isWhole ? std::optional(std::move(bitmap)) : std::nullopt;
}

}  // namespace

std::optional<SWBOverlayBitmap> SWBVmdb_ReadWindowOverlayBitmap(uint32_t bitmapId) {
    const std::unique_ptr<VmdbCtx> context = MKSVmdb_AllocCtx();
    const std::string element = std::string(kBitmaps) + "/#" + std::to_string(bitmapId) + "/";
    BitmapNodes nodes;
    std::optional<SWBOverlayBitmap> bitmap;
    // Without a context nothing is read, and the log below then reports 0 x 0.
    if (context != nullptr && ReadBitmapNodes(context.get(), element, &nodes) >= 0) {
        bitmap = MakeBitmap(nodes);
    }
    if (!bitmap) {
        Log("SWBVmdb: Unable to get the overlay image data from vmdb for bmp id#%u (%d x %d). Use "
            "default image data instead.\n",
            bitmapId, nodes.width, nodes.height);
    }
    return bitmap;
}

// ---- Screens -----------------------------------------------------------------------------------

void SWBVmdb_SWBManageScreen(const SWBScreen& screen, uint32_t changes) {
    if (!GetTrees().isActive) {
        return;
    }
    QEVVmdb_Publish("SWBVmdb_SWBManageScreen", [&](VmdbCtx* context) -> VmdbError {
        const std::string element = "mks/screen/#" + std::to_string(screen.id) + "/";
        // Destruction wins over any other change in the mask: the whole element goes and nothing
        // is written to it.
        if ((changes & SWB_SCREEN_DESTROYED) != 0) {
            return Vmdb_Unset(context, element);
        }
        const auto setFlag = [&](const char* name, bool isOn) {
            // Every value is offered whatever the mask says; the IfModified calls spare the tree
            // those that are the same as before.
            return Vmdb_SetBoolIfModified(context, element + "flags/" + name, isOn, nullptr);
        };
        const auto setNumber = [&](const char* name, int64_t value) {
            return Vmdb_SetLongIfModified(context, element + name, value, nullptr);
        };
        VMDB_TRY(setFlag("hasRoot", true));
        VMDB_TRY(setFlag("isPrimary", (screen.flags & SWB_SCREEN_PRIMARY) != 0));
        VMDB_TRY(setFlag("fullscreenHint", (screen.flags & SWB_SCREEN_FULLSCREEN_HINT) != 0));
        VMDB_TRY(setNumber("size/width", screen.width));
        VMDB_TRY(setNumber("size/height", screen.height));
        VMDB_TRY(setNumber("root/x", screen.x));
        return setNumber("root/y", screen.y);
    });
}

void SWBVmdbSignalFence() {
    // The exchange empties the list before anything is published, so each fence is answered once.
    // The returned vector lives until the loop ends.
    for (const std::string& fence : std::exchange(GetTrees().fences, {})) {
        // One commit for each fence, in the order of the requests: they share one event node, and
        // in a single commit only the last would remain.
        QEVVmdb_Publish("SWBVmdbSignalFence", [&](VmdbCtx* context) {
            return Vmdb_Set(context, "mks/window/fence/event", fence);
        });
    }
    MKSFrame_SetWatching(MKSFrameWatcher::WindowFences, false);
}

// ---- Start and end -----------------------------------------------------------------------------

namespace {

void PublishScreens(uint32_t change) {
    uint32_t cursor = 0;
    while (const SWBScreen* const screen = SWBScreen_IterNext(&cursor)) {
        SWBVmdb_SWBManageScreen(*screen, change);
    }
}

}  // namespace

VmdbError SWBVmdb_PowerOn() {
    constexpr uint32_t kFlags = VMDB_CB_SUBTREE | VMDB_CB_UPDATES | VMDB_CB_HOLDABLE;
    VMDB_TRY(MKSVmdb_Watch(kWindows, kFlags, OnWindows));
    VMDB_TRY(MKSVmdb_Watch(kBitmaps, kFlags, OnBitmaps));
    // Has to be set before the screens are published, because SWBVmdb_SWBManageScreen returns at
    // once while it is false.
    GetTrees().isActive = true;
    PublishScreens(SWB_SCREEN_DEFINED);
    return VMDB_SUCCESS;
}

void SWBVmdb_PowerOff() {
    // Must come before the reset below, which clears isActive and would turn these removals into
    // nothing.
    PublishScreens(SWB_SCREEN_DESTROYED);
    // Fences that are still waiting are dropped unanswered, so their watcher is switched off too.
    GetTrees() = {};
    MKSFrame_SetWatching(MKSFrameWatcher::WindowFences, false);
}

void SWBVmdb_NotifyUINotPresent() {
    QEVVmdb_Publish("SWBVmdb_NotifyUINotPresent", [](VmdbCtx* context) -> VmdbError {
        // The watches name these trees relative to the module's context; a publishing context
        // starts higher up and needs "mks/" in front.
        VMDB_TRY(Vmdb_Unset(context, std::string("mks/") + kWindows));
        return Vmdb_Unset(context, std::string("mks/") + kBitmaps);
    });
}
