// Shows the host's windows on an X server: the back-end for renderers whose surfaces are in memory.
//
// A machine's window is a child of the user interface's own, and fills it. Its picture is kept in
// an X image, the store: in memory that the server shares, where it can, else in our own, which
// goes through the connection. The server draws from the store at any time later, so a surface
// itself, which changes meanwhile, can't be handed to it.
#include <poll.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/raster/rasterConv.h"
#include "mks/main/mks.h"
#include "mks/renderers/mksRenderOps.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/x11/xConnection.h"

namespace {

// Each host window gets an Entry, which holds a child window, its graphics context and the store
// for its picture. Start connects to the display, picks the pixel format and decides on shared
// memory. UpdateWindow then creates, moves and destroys the children, and keeps each store large
// enough. Present copies what has changed from the mapped surface into the store and has the
// server draw it, unless an earlier question to the server is still open. The functions in the
// table at the end take the backend's lock, and the helpers below them expect it to be held.
constexpr uint32_t kLockRank = 1997;
constexpr int32_t kSizeUnit = 32;  // stores grow in steps, so that most changes of size need none
// Takes effect for an empty or negative size, which rounds to 0 or less. From 1 on, rounding
// already gives 32 or more.
constexpr int32_t kMinSize = 4;
constexpr uint32_t kTrueColorDepth = 24;
constexpr uint32_t kSurfaceBytes = 4;  // a pixel

constexpr long kHostEvents = KeyPressMask | ButtonPressMask | ButtonReleaseMask | EnterWindowMask |
                             LeaveWindowMask | PointerMotionMask | FocusChangeMask |
                             PropertyChangeMask;
constexpr long kChildEvents = ExposureMask | VisibilityChangeMask | StructureNotifyMask;

// The depth counts the bits that carry colour, bitsPerPixel those that a pixel takes in memory: 24
// and 32 on a common server. A depth of 0 means that no format has been found.
struct PixmapFormat {
    int depth = 0;
    int bitsPerPixel = 0;
    int scanlinePad = 0;  // bits

    // The converters call this depth 32 where a pixel has 4 bytes.
    uint32_t RasterDepth() const { return bitsPerPixel == 32 ? 32 : static_cast<uint32_t>(depth); }
};

// ---- Stores ------------------------------------------------------------------------------------

struct StoreSize {
    int32_t width;
    int32_t height;
    uint32_t stride;

    // With 32 bits per pixel and a pad of 32, content of 801 x 600 gives a width of 832, a height
    // of 608 and a stride of 832 * 32 / 8 = 3328 bytes. The pad mustn't be 0, as it is a divisor;
    // SelectPixmap has taken it from the server before a store is made.
    StoreSize(const miBox& content, const PixmapFormat& format) {
        const auto round = [](int32_t size) {
            return std::max(kMinSize, (size + kSizeUnit - 1) / kSizeUnit * kSizeUnit);
        };
        width = round(Rect_Width(content));
        height = round(Rect_Height(content));
        const uint32_t pad = static_cast<uint32_t>(format.scanlinePad);
        stride =
            (static_cast<uint32_t>(width) * static_cast<uint32_t>(format.bitsPerPixel) + pad - 1) /
            pad * pad / 8;
    }
    // The product is formed in size_t, so that a large window doesn't overflow 32 bits.
    size_t NumBytes() const { return size_t{stride} * static_cast<size_t>(height); }
};

// Owns one image with its memory. One of the two Allocate calls must have succeeded before Data,
// Clear or Put, which use image_ unchecked. After a failure the object may hold some of its parts,
// and the destructor releases just those.
class Store {
  public:
    Store(Display* display, const StoreSize& size) : size_(size), display_(display) {}
    ~Store() {
        if (image_ != nullptr) {
            // XDestroyImage would free the pixels along with the image, and memory_ would then
            // free them a second time.
            image_->data = nullptr;  // freed here
            MKSXlib_XDestroyImage(image_);
        }
        // The server has an attachment of its own, which it drops when this request reaches it. So
        // our mapping can go right away, without waiting for the server.
        if (isAttached_) {
            MKSXlib_XShmDetach(display_, &segment_);
        }
        // Also reached when the server couldn't attach: by then the segment was mapped here
        // already.
        if (segment_.shmaddr != nullptr) {
            shmdt(segment_.shmaddr);
        }
    }
    Store(const Store&) = delete;
    Store& operator=(const Store&) = delete;

    bool AllocateShared(Visual* visual, const PixmapFormat& format);
    bool AllocatePrivate(Visual* visual, const PixmapFormat& format);

    const StoreSize& Size() const { return size_; }
    bool IsShared() const { return isAttached_; }
    uint8_t* Data() { return reinterpret_cast<uint8_t*>(image_->data); }
    void Clear() { memset(image_->data, 0, size_.NumBytes()); }

    // The store's origin is that of the child, so source and target have the same coordinates.
    // This merely queues a request, and the caller flushes. With shared memory the server reads
    // the pixels when it gets to the request, so they must stay as they are until then; XPutImage
    // sends a copy.
    void Put(Window window, GC gc, const miBox& box) {
        const auto width = static_cast<unsigned>(Rect_Width(box));
        const auto height = static_cast<unsigned>(Rect_Height(box));
        if (isAttached_) {
            MKSXlib_XShmPutImage(display_, window, gc, image_, box.x1, box.y1, box.x1, box.y1,
                                 width, height, kXFalse);
        } else {
            MKSXlib_XPutImage(display_, window, gc, image_, box.x1, box.y1, box.x1, box.y1, width,
                              height);
        }
    }

  private:
    StoreSize size_;
    Display* display_;
    XImage* image_ = nullptr;
    // The image made by XShmCreateImage keeps a pointer to this, so it mustn't move while the
    // image exists. Entries may move in their vector, since they hold the store by pointer.
    XShmSegmentInfo segment_{};
    bool isAttached_ = false;  // by the server
    std::unique_ptr<char, decltype(&free)> memory_{nullptr, free};
};

void LogShmFailure(const char* call) {
    // Taken first, since logging may itself change errno.
    const int error = errno;
    Log("X11-Backend: SHM %s failed: %s\n", call, strerror(error));
}

// Creates a segment, maps it here, wraps it in an image and has the server attach. When it returns
// false, the store is of no use except to be destroyed; MakeStore then begins again with a private
// one.
bool Store::AllocateShared(Visual* visual, const PixmapFormat& format) {
    const int id = shmget(IPC_PRIVATE, size_.NumBytes(), IPC_CREAT | S_IRUSR | S_IWUSR);
    if (id < 0) {
        LogShmFailure("shmget");
        return false;
    }
    void* const address = shmat(id, nullptr, 0);
    if (address == reinterpret_cast<void*>(-1)) {
        LogShmFailure("shmat");
        // Nobody is attached, so this removes the segment at once. Without it the segment would
        // outlive the process.
        shmctl(id, IPC_RMID, nullptr);
        return false;
    }
    segment_ = {.shmseg = 0, .shmid = id, .shmaddr = static_cast<char*>(address), .readOnly = 1};
    image_ = MKSXlib_XShmCreateImage(
        display_, visual, static_cast<unsigned>(format.depth), ZPixmap, segment_.shmaddr, &segment_,
        static_cast<unsigned>(size_.width), static_cast<unsigned>(size_.height));
    XErrorEvent* const lastError = XConnection_GetLastError(display_);
    if (image_ == nullptr || lastError == nullptr) {
        Log("X11-Backend: SHM XShmCreateImage failed\n");
    } else {
        // XShmAttach reports failure as an error that arrives later. The first XSync brings in the
        // errors of earlier requests, so that clearing the code drops them; the second waits for
        // the attach itself. A code that is still 0 then means success.
        MKSXlib_XSync(display_, kXFalse);
        lastError->error_code = 0;
        MKSXlib_XShmAttach(display_, &segment_);
        MKSXlib_XSync(display_, kXFalse);
        isAttached_ = lastError->error_code == 0;
        if (!isAttached_) {
            Log("X11-Backend: SHM X server unable to attach, falling back: %d\n",
                lastError->error_code);
        }
    }
    // Must come after the second XSync, since the server finds the segment by its id. Marked this
    // way, it also vanishes if the process dies. If the server didn't attach, our own mapping is
    // the last one, and the destructor ends that.
    shmctl(id, IPC_RMID, nullptr);  // it lives as long as someone is attached
    return isAttached_;
}

// The memory starts zeroed, so parts not drawn yet are black. The stride is handed to the library,
// so that its rows lie where NumBytes and CopyToStore expect them.
bool Store::AllocatePrivate(Visual* visual, const PixmapFormat& format) {
    memory_.reset(static_cast<char*>(calloc(1, size_.NumBytes())));
    if (memory_ == nullptr) {
        return false;
    }
    image_ = MKSXlib_XCreateImage(display_, visual, static_cast<unsigned>(format.depth), ZPixmap, 0,
                                  memory_.get(), static_cast<unsigned>(size_.width),
                                  static_cast<unsigned>(size_.height), format.scanlinePad,
                                  static_cast<int>(size_.stride));
    if (image_ != nullptr) {
        image_->byte_order = LSBFirst;  // ours; XPutImage turns it into the server's
    }
    return image_ != nullptr;
}

// ---- Windows -----------------------------------------------------------------------------------

struct Entry {
    Window hostWindow = kXNone;  // the user interface's
    Window child = kXNone;
    GC gc = nullptr;
    std::unique_ptr<Store> store;  // while the window is rendering
    // Starts at 0, and no serial is behind that, so the first picture of a shared store goes out
    // without waiting.
    uint64_t askedSerial = 0;      // of the last request that the server answers
    bool isAsked = false;          // for a picture that is still to be sent
};

struct Backend {
    MXUserExclLock* const lock = MXUser_CreateExclLock("mksX11BackendLock", kLockRank);
    // Under it.
    Display* display = nullptr;
    Visual* visual = nullptr;
    PixmapFormat format;
    // Start's decision for the whole display. A single store may still fall back to private memory
    // when its own allocation fails.
    bool usesSharedMemory = false;
    // Ids are indexes, so destroyed windows and ids not seen yet leave empty slots. Growing the
    // vector makes pointers to entries invalid.
    std::vector<std::optional<Entry>> entries;  // by window id
};
// The object is never deleted, so the lock stays usable while the process destroys its static
// objects at exit.
Backend& GetBackend() {
    static Backend& backend = *new Backend;
    return backend;
}

// Null both for an id beyond the table and for a slot that is empty. The pointer holds until the
// table grows or the slot is reset.
Entry* GetEntry(Backend* backend, uint32_t id) {
    return id < backend->entries.size() && backend->entries[id] ? &*backend->entries[id] : nullptr;
}

unsigned GetSize(int32_t size) { return static_cast<unsigned>(std::max(1, size)); }  // X needs one

// The child sits at the host window's origin, so its size is the right and bottom edge of the host
// rectangle, not the width and height. The entry must be a fresh one, as earlier handles in it
// would be overwritten.
void CreateChild(const Backend& backend, const SWBWindow& window, Entry* entry) {
    const miBox host = SWBWindow_GetHostRect(window);
    const unsigned long black =
        MKSXlib_BlackPixel(backend.display, MKSXlib_DefaultScreen(backend.display));
    entry->hostWindow = window.hostWindow;
    entry->child = MKSXlib_XCreateSimpleWindow(backend.display, entry->hostWindow, 0, 0,
                                               GetSize(host.x2), GetSize(host.y2), 0, black, black);
    XGCValues values{};
    values.graphics_exposures = kXFalse;
    entry->gc = MKSXlib_XCreateGC(backend.display, entry->child, GCGraphicsExposures, &values);
    MKSXlib_XSelectInput(backend.display, entry->hostWindow, kHostEvents);
    MKSXlib_XSelectInput(backend.display, entry->child, kChildEvents);
    // Below its siblings, so that other children of the host window stay visible above the
    // picture.
    MKSXlib_XLowerWindow(backend.display, entry->child);
    // The server doesn't clear what it exposes: the picture comes with the next frame.
    XSetWindowAttributes attributes{};
    attributes.background_pixmap = kXNone;
    MKSXlib_XChangeWindowAttributes(backend.display, entry->child, CWBackPixmap, &attributes);
    MKSXlib_XStoreName(backend.display, entry->child,
                       ("MKSWindow#" + std::to_string(window.id)).c_str());
    MKSXlib_XMapWindow(backend.display, entry->child);
    // Waits until the server has handled all of this, so the child exists there before the lock is
    // released and GetWindows can hand out its id.
    MKSXlib_XSync(backend.display, kXFalse);
}

// Releases what the entry refers to but leaves the entry itself filled, so the callers reset or
// overwrite it. The host window isn't ours and stays; just the events that CreateChild selected on
// it are cancelled.
void DestroyChild(const Backend& backend, Entry* entry) {
    entry->store.reset();
    MKSXlib_XSelectInput(backend.display, entry->hostWindow, NoEventMask);
    if (entry->gc != nullptr) {
        MKSXlib_XFreeGC(backend.display, entry->gc);
    }
    MKSXlib_XDestroyWindow(backend.display, entry->child);
    MKSXlib_XFlush(backend.display);
}

// A failed shared attempt is thrown away whole, and the private one starts from a new object.
// Shared memory is tried again for the next store. Null means that neither worked: the window
// stays without a store, and Present skips it.
std::unique_ptr<Store> MakeStore(const Backend& backend, uint32_t id, const StoreSize& size) {
    if (backend.usesSharedMemory) {
        auto store = std::make_unique<Store>(backend.display, size);
        if (store->AllocateShared(backend.visual, backend.format)) {
            return store;
        }
        Log("X11-Backend: Failed to allocate shm for mksWindowID=%d\n", id);
    }
    auto store = std::make_unique<Store>(backend.display, size);
    if (!store->AllocatePrivate(backend.visual, backend.format)) {
        Log("X11-Backend: Failed to allocate x11Window backing store: mksWindowID=%d\n", id);
        return nullptr;
    }
    return store;
}

// A store that is large enough is kept, so it doesn't shrink while the window renders. One of 832
// x 608 also serves a window of 700 x 500, which wants 704 x 512. It is cleared, because Present
// also shows pixels between the changed boxes, and those would come from the old picture.
void UpdateStore(const Backend& backend, const SWBWindow& window, Entry* entry) {
    if (!(window.flags & SWB_WINDOW_IS_RENDERING)) {
        entry->store.reset();
        return;
    }
    const StoreSize wanted(SWBWindow_GetHostRect(window), backend.format);
    if (entry->store != nullptr && entry->store->Size().width >= wanted.width &&
        entry->store->Size().height >= wanted.height) {
        entry->store->Clear();
        return;
    }
    entry->store.reset();  // first, so that both never take memory at once
    entry->store = MakeStore(backend, window.id, wanted);
}

// Destruction is dealt with first and ends the call. Otherwise the child is created, replaced or
// resized as needed, and the store follows last, since its size depends on the window's new state.
void UpdateWindow(const SWBWindow& window, uint32_t changes) {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    Entry* entry = GetEntry(&backend, window.id);
    if (changes & SWB_WINDOW_DESTROYED) {
        if (entry != nullptr) {
            DestroyChild(backend, entry);
            backend.entries[window.id].reset();
        }
        return;
    }
    if (entry == nullptr) {
        // Changes of a window whose definition didn't reach a running backend are ignored. A null
        // display means that it isn't started.
        if (!(changes & SWB_WINDOW_DEFINED) || backend.display == nullptr) {
            return;
        }
        // The slots in between stay empty: id 5 with a table of two gives six slots, of which 2 to
        // 4 hold nothing.
        if (window.id >= backend.entries.size()) {
            backend.entries.resize(window.id + 1);
        }
        entry = &backend.entries[window.id].emplace();
        CreateChild(backend, window, entry);
    } else if (changes & SWB_WINDOW_HOST && entry->hostWindow != window.hostWindow) {
        // A new host window gets a new child. Clearing the entry also drops the store and the open
        // question to the server, and SWB_WINDOW_HOST among the store changes below makes a new
        // store.
        DestroyChild(backend, entry);
        *entry = {};
        CreateChild(backend, window, entry);
    } else if (changes & (SWB_WINDOW_DEST | SWB_WINDOW_HOST)) {
        const miBox host = SWBWindow_GetHostRect(window);
        MKSXlib_XMoveResizeWindow(backend.display, entry->child, 0, 0, GetSize(host.x2),
                                  GetSize(host.y2));
    }
    constexpr uint32_t kStoreChanges = SWB_WINDOW_DEFINED | SWB_WINDOW_SOURCE_SCREEN |
                                       SWB_WINDOW_SOURCE_RECT | SWB_WINDOW_DEST | SWB_WINDOW_HOST |
                                       SWB_WINDOW_RENDERING;
    if (changes & kStoreChanges) {
        UpdateStore(backend, window, entry);
    }
}

// ---- Start -------------------------------------------------------------------------------------

template <typename T>
struct Freed {
    void operator()(T* block) const { MKSXlib_XFree(block); }
};

// The format of the default visual's pixmaps.
bool SelectPixmap(Backend* backend) {
    const int screen = MKSXlib_DefaultScreen(backend->display);
    backend->visual = MKSXlib_DefaultVisual(backend->display, screen);
    const int depth = MKSXlib_DefaultDepth(backend->display, screen);
    int count = 0;
    const std::unique_ptr<XPixmapFormatValues, Freed<XPixmapFormatValues>> formats(
        MKSXlib_XListPixmapFormats(backend->display, &count));
    backend->format = {};
    // Runs to the end even after a match, so that the log lists all formats when the default depth
    // is unusual.
    for (int i = 0; i < count; i++) {
        const XPixmapFormatValues& format = formats.get()[i];
        if (format.depth == depth) {
            backend->format = {depth, format.bits_per_pixel, format.scanline_pad};
        }
        if (depth != kTrueColorDepth) {
            Log("X11-Backend: depth %d, bits per pixel %d, scanline pad %d\n", format.depth,
                format.bits_per_pixel, format.scanline_pad);
        }
    }
    // Still 0 when no format had the default depth, or when the server returned no list.
    if (backend->format.depth == 0) {
        Log("X11-Backend: Unable to find matching pixmap format\n");
        return false;
    }
    const PixmapFormat& selected = backend->format;
    if (depth != kTrueColorDepth) {
        Log("X11-Backend: Selected pixmap: depth=%d, bpp=%d, scanline_pad=%d\n", selected.depth,
            selected.bitsPerPixel, selected.scanlinePad);
    }
    return Raster_IsModeSupported(static_cast<uint32_t>(selected.depth),
                                  static_cast<uint32_t>(selected.bitsPerPixel), false);
}

// Shared memory needs a server on this host, which is told by the display's name: \":0\" is taken
// as local, \"host:10.0\" is not.
bool CanShareMemory(Display* display) {
    const char* const name = MKSXlib_DisplayString(display);
    if (name == nullptr || name[0] != ':') {
        Log("X11-Backend: Disabling SHM due to non-local X-server.\n");
        return false;
    }
    int major = 0;
    int minor = 0;
    Bool hasPixmaps = kXFalse;
    const bool isThere = MKSXlib_XShmQueryVersion(display, &major, &minor, &hasPixmaps);
    Log("X11-Backend: XINFO SHM %savailable, version %d.%d, %sshared pixmaps\n",
        isThere ? "" : "un", major, minor, hasPixmaps ? "" : "no ");
    // The images are made as ZPixmap, so the server's shared format has to be that, too, unless
    // the configuration waives the check. The format is asked for just when the extension exists.
    return isThere &&
           (mks.config.xinfoNoSHMPixmapFormatCheck || MKSXlib_XShmPixmapFormat(display) == ZPixmap);
}

// On failure the display is null again and the reference is given back, so UpdateWindow creates
// nothing and Stop isn't needed.
bool Start() {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    if (!XConnection_ReferenceDisplay()) {
        Log("X11-Backend: Failed to reference the X11 console\n");
        return false;
    }
    backend.display = XConnection_GetDisplay();
    if (!SelectPixmap(&backend)) {
        Log("X11-Backend: Failed to find usable pixmap format\n");
        backend.display = nullptr;
        XConnection_UnreferenceDisplay();
        return false;
    }
    backend.usesSharedMemory = !mks.config.noSharedMemoryImages && CanShareMemory(backend.display);
    Log("X11-Backend: successfully started by HWinMux to do window composition.\n");
    return true;
}

// The children go while the connection is still referenced, since destroying them sends requests
// over it. Belongs to a Start that succeeded, whose reference it returns.
void Stop() {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    for (std::optional<Entry>& entry : backend.entries) {
        if (entry) {
            DestroyChild(backend, &*entry);
        }
    }
    backend.entries.clear();
    backend.display = nullptr;
    XConnection_UnreferenceDisplay();
    Log("X11-Backend: stopped by HWinMux to do window composition.\n");
}

// ---- Pictures ----------------------------------------------------------------------------------

void CopyToStore(const PixmapFormat& format, const MKSRenderImageMap& surface, const miBox& box,
                 Store* store) {
    // The same box is read and written. It must lie within both the surface and the store: a
    // negative coordinate would become a huge unsigned one. Present clips it for that.
    Raster_ConvertPixels(
        store->Data(), store->Size().stride, format.RasterDepth(), surface.data, surface.rowPitch,
        8 * kSurfaceBytes, nullptr, static_cast<uint32_t>(box.x1), static_cast<uint32_t>(box.y1),
        static_cast<uint32_t>(box.x1), static_cast<uint32_t>(box.y1),
        static_cast<uint32_t>(Rect_Width(box)), static_cast<uint32_t>(Rect_Height(box)));
}

// Another client may have the server to itself, such as a window manager whose menu is open.
// Requests then fill the connection, and the one that finds it full waits, with all who need the
// locks of the MKS. So there is one picture on the way at most, and one that goes through the
// connection isn't sent before the server has answered.
//
// The answer is an event for ourselves: with that, or any later one, the library learns how far the
// server is.
void AskForAnswer(const Backend& backend, Entry* entry) {
    // Keeps other threads from sending between the next two calls. Otherwise the serial noted
    // could belong to a request of theirs and not to our event.
    const MKSXlibDisplayScope lock(backend.display);
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = entry->child;
    event.xclient.message_type = XA_INTEGER;
    event.xclient.format = 32;
    entry->askedSerial = MKSXlib_NextRequest(backend.display);
    // With an empty event mask, the event goes to the client that created the window, which is
    // this connection.
    MKSXlib_XSendEvent(backend.display, entry->child, kXFalse, NoEventMask, &event);
    MKSXlib_XFlush(backend.display);
}

// Doesn't block, and leaves events in the queue for whoever handles them. If 120 was asked and 118
// is the last one known, it reads what has arrived; an event with serial 120 or later makes the
// answer true.
bool HasAnswered(const Backend& backend, const Entry& entry) {
    const auto isBehind = [&] {
        return MKSXlib_LastKnownRequestProcessed(backend.display) < entry.askedSerial;
    };
    if (isBehind()) {
        MKSXlib_XEventsQueued(backend.display, QueuedAfterReading);
    }
    return !isBehind();
}

// False when there is no answer yet: then the picture waits for a later frame.
bool MaySendPicture(const Backend& backend, Entry* entry) {
    constexpr int kPatienceMs = 5;  // servers of this host need less than one
    // The question was sent after the previous picture, so its answer means that the server has
    // finished reading the store, and that it may be overwritten.
    if (entry->store->IsShared()) {
        return HasAnswered(backend, *entry);
    }
    // Here the question goes out before the picture. The wait happens once per question; later
    // frames just look whether the answer has come, so a blocked server costs one short delay and
    // not one per frame.
    if (!entry->isAsked) {
        AskForAnswer(backend, entry);
        entry->isAsked = true;
        pollfd connection = {.fd = MKSXlib_ConnectionNumber(backend.display), .events = POLLIN};
        // The result doesn't matter: other events wake this as well, and HasAnswered decides.
        poll(&connection, 1, kPatienceMs);
    }
    entry->isAsked = !HasAnswered(backend, *entry);
    return !entry->isAsked;
}

// False means that the picture couldn't be sent yet and the region is still to be shown. True also
// covers cases where there is nothing to do or no store to draw from, so that the caller doesn't
// retry.
bool Present(const SWBWindow& window, uint32_t surface, const miRegion& region) {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    Entry* const entry = GetEntry(&backend, window.id);
    if (!miRegionNotEmpty(&region) || entry == nullptr) {
        return true;
    }
    if (entry->store == nullptr) {
        Log("X11-Backend: Unable to update x11Window without a backing store: mksWindowID=%d\n",
            window.id);
        return true;
    }
    // Comes before the surface is mapped and the store written, since the server may still be
    // reading the previous picture from the store.
    if (!MaySendPicture(backend, entry)) {
        return false;
    }
    MKSRenderImageMap map;
    mksRenderOps.numMapped++;
    mksRenderOps.active.MapImage({surface, 0, 0}, MKS_MAP_READ, &map);
    // What both have: a store of 832 x 608 and a surface of 800 x 600 leave 800 x 600.
    const miBox valid = {
        0, 0, std::min(entry->store->Size().width, static_cast<int32_t>(map.extent.width)),
        std::min(entry->store->Size().height, static_cast<int32_t>(map.extent.height))};
    for (const miBox& box : miRegionBoxes(region)) {
        if (miBox part; Rect_Intersect(&part, box, valid)) {
            CopyToStore(backend.format, map, part, entry->store.get());
        }
    }
    mksRenderOps.active.UnmapImage(&map);
    mksRenderOps.numMapped--;
    // One request covers all boxes. Changes at (0,0)-(10,10) and (50,50)-(60,60) send
    // (0,0)-(60,60), and the gap shows what the store kept from earlier frames.
    if (miBox part; Rect_Intersect(&part, miRegionExtents(&region), valid)) {
        entry->store->Put(entry->child, entry->gc, part);
        if (entry->store->IsShared()) {
            // The server works in order, so an answer to this means that the picture before it is
            // done.
            AskForAnswer(backend, entry);
        }
        MKSXlib_XFlush(backend.display);
    }
    return true;
}

// Accepts the user interface's window as well as our child, and searches all slots, as the table
// is ordered by id.
uint32_t FindWindow(uint64_t hostWindow) {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    for (uint32_t id = 0; id < backend.entries.size(); id++) {
        const std::optional<Entry>& entry = backend.entries[id];
        if (entry && (entry->hostWindow == hostWindow || entry->child == hostWindow)) {
            return id;
        }
    }
    return SWB_NO_WINDOW;
}

// When there is no such window, the outputs are left untouched.
bool GetWindows(uint32_t id, uint64_t* hostWindow, uint64_t* backendWindow) {
    Backend& backend = GetBackend();
    const ExclLockScope lock(backend.lock);
    const Entry* const entry = GetEntry(&backend, id);
    if (entry == nullptr) {
        return false;
    }
    *hostWindow = entry->hostWindow;
    *backendWindow = entry->child;
    return true;
}

}  // namespace

const HWinMuxBackendOps x11HWinMuxOps = {
    .Start = Start,
    .Stop = Stop,
    .WindowChanged = UpdateWindow,
    .FindWindowByHostWindow = FindWindow,
    .GetWindowHandles = GetWindows,
    .PresentWindow = Present,
};
