// The host's selection: text that the guest takes from it, and the guest's own that is offered.
//
// A selection's owner writes its text to a property of the window that asks for it, whole or in
// chunks: then the property's type is INCR, each deletion asks for the next chunk, and an empty one
// is the last.
#include <algorithm>
#include <array>
#include <string>

#include "lib/log/log.h"
#include "mks/main/mks.h"
#include "mks/main/mksGuestState.h"
#include "mks/swb/hwinMuxMain.h"
#include "mks/x11/mksX.h"
#include "mks/x11/mksXInt.h"
#include "mks/x11/xInfo.h"

namespace {

constexpr size_t kMaxText = 65'435;
constexpr long kPropertyUnits = 16'359;  // of 32 bits: a little more than kMaxText bytes
constexpr int64_t kRequestTimeoutUs = 1'000'000;

struct Transfer {
    std::string text;
    bool isIncremental = false;
    bool isPending = false;  // asked for, and not delivered
    bool isCut = false;      // delivered; the owner still waits for us to take the rest
    int64_t lastDataUs = 0;
};
Transfer transfer;

Atom GetAtom(const char* name) { return MKSXlib_XInternAtom(xinfo.display, name, kXFalse); }

// The window in whose name the selection is asked for and offered: the last one that may have the
// host's input. kXNone without any.
Window ChooseWindow() {
    Window chosen = kXNone;
    bool takesInput = false;
    for (const uint32_t id : SWBWindow_GetIdSet()) {
        const bool allowsGrab = SWBWindow_Get(id)->flags & SWB_WINDOW_ALLOW_GRAB;
        const Window window = HWinMux_GetWindowHandles(id).hostWindow;
        if (window != kXNone && (allowsGrab || !takesInput)) {
            chosen = window;
            takesInput = allowsGrab;
        }
    }
    if (chosen == kXNone) {
        Log("MKS X: No valid windows found for clipboard contents.\n");
    }
    return chosen;
}

enum class Owner { None, Machine, Other };
Owner GetOwner(Atom selection) {
    const Window owner = MKSXlib_XGetSelectionOwner(xinfo.display, selection);
    if (owner == kXNone) {
        return Owner::None;
    }
    return HWinMux_FindWindowByHostWindow(owner) == SWB_NO_WINDOW ? Owner::Other : Owner::Machine;
}

void Deliver() {
    transfer.isPending = false;
    MKSX_DeliverHostText(transfer.text);
    transfer.text.clear();
}

void TakeChunk(std::string_view chunk) {
    // Some owners end with a line break instead of an empty chunk.
    const bool isEnd = chunk.empty() || chunk == "\n" || chunk == "\r";
    if (transfer.isCut) {
        transfer.isCut = !isEnd;
        return;
    }
    if (!isEnd) {
        transfer.text += chunk.substr(0, kMaxText - transfer.text.size());
    }
    if (isEnd || !transfer.isIncremental || transfer.text.size() == kMaxText) {
        transfer.isCut = !isEnd && transfer.isIncremental;
        Deliver();
    }
}

constexpr std::array<const char*, 3> kTextTargets = {"STRING", "UTF8_STRING", "COMPOUND_TEXT"};

// Writes what is asked for to the property. False when there is no such thing.
bool Answer(const XSelectionRequestEvent& request, Atom property) {
    const std::optional<std::string_view> text = MKS_GetGuestSelection();
    if (!text) {
        return false;
    }
    std::array<Atom, kTextTargets.size()> targets;
    std::transform(kTextTargets.begin(), kTextTargets.end(), targets.begin(), GetAtom);
    if (request.target == GetAtom("TARGETS")) {
        MKSXlib_XChangeProperty(xinfo.display, request.requestor, property, XA_ATOM, 32,
                                PropModeReplace, reinterpret_cast<unsigned char*>(targets.data()),
                                static_cast<int>(targets.size()));
        return true;
    }
    if (std::find(targets.begin(), targets.end(), request.target) == targets.end()) {
        return false;
    }
    MKSXlib_XChangeProperty(xinfo.display, request.requestor, property, request.target, 8,
                            PropModeReplace, reinterpret_cast<const unsigned char*>(text->data()),
                            static_cast<int>(text->size()));
    return true;
}

}  // namespace

void MKSX_ResetSelection() { transfer = {}; }

void MKSX_RequestSelection() {
    if (xinfo.display == nullptr ||
        (transfer.isPending && MKS_NowUs() - transfer.lastDataUs < kRequestTimeoutUs)) {
        return;
    }
    const Window window = ChooseWindow();
    transfer = {};
    for (const Atom selection : {XA_PRIMARY, GetAtom("CLIPBOARD")}) {
        if (window != kXNone && GetOwner(selection) == Owner::Other) {
            MKS_Log(3, "MKS X: RequestSelection: queueing request with XConvertSelection\n");
            MKSXlib_XConvertSelection(xinfo.display, selection, GetAtom("UTF8_STRING"), selection,
                                      window, CurrentTime);
            MKSX_ScheduleEvents(MKSXFlush::Yes);
            transfer.isPending = true;
            transfer.lastDataUs = MKS_NowUs();
            return;
        }
    }
}

void MKSX_HandlePropertyEvent(const XPropertyEvent& event) {
    if ((!transfer.isPending && !transfer.isCut) || event.state != PropertyNewValue ||
        (event.atom != XA_PRIMARY && event.atom != GetAtom("CLIPBOARD"))) {
        return;
    }
    Atom type = kXNone;
    int format = 0;
    unsigned long numItems = 0;
    unsigned long bytesLeft = 0;
    unsigned char* data = nullptr;
    const int status = MKSXlib_XGetWindowProperty(xinfo.display, event.window, event.atom, 0,
                                                  kPropertyUnits, kXTrue, AnyPropertyType, &type,
                                                  &format, &numItems, &bytesLeft, &data);
    if (status == kXSuccess && type != kXNone) {
        transfer.lastDataUs = MKS_NowUs();
        if (type == GetAtom("INCR")) {
            transfer.isIncremental = true;
        } else if (format == 8) {
            TakeChunk({reinterpret_cast<const char*>(data), numItems});
        }
        if (bytesLeft != 0) {
            // It is only deleted, and the next chunk sent, when it has been read to its end.
            MKSXlib_XDeleteProperty(xinfo.display, event.window, event.atom);
        }
    }
    if (data != nullptr) {
        MKSXlib_XFree(data);
    }
}

void MKSX_DeliverHostText(std::string_view text) {
    std::string_view list = text;
    for (const std::string_view verb : {"copy\n", "cut\n"}) {
        if (list.starts_with(verb)) {
            list.remove_prefix(verb.size());
            list.remove_prefix(std::min(list.find_first_not_of("\n\r "), list.size()));
            break;
        }
    }
    if (!list.starts_with("file:/")) {
        MKSRole_HostTextArrived(text);
    }
}

void MKSX_SetSelectionOwner() {
    if (xinfo.display == nullptr) {
        return;
    }
    const Window window = MKS_GetGuestSelection() ? ChooseWindow() : kXNone;
    for (const Atom selection : {GetAtom("CLIPBOARD"), XA_PRIMARY}) {
        if (window != kXNone || GetOwner(selection) == Owner::Machine) {
            MKSXlib_XSetSelectionOwner(xinfo.display, selection, window, CurrentTime);
        }
    }
    MKSX_ScheduleEvents(MKSXFlush::Yes);
}

void MKSX_HandleSelectionRequest(const XSelectionRequestEvent& request) {
    XEvent reply{};
    reply.xselection = {.type = SelectionNotify,
                        .send_event = kXTrue,
                        .display = request.display,
                        .requestor = request.requestor,
                        .selection = request.selection,
                        .target = request.target,
                        .property = kXNone,
                        .time = request.time};
    // Old clients leave the choice of the property to the owner.
    const Atom property = request.property == kXNone ? request.target : request.property;
    if (Answer(request, property)) {
        reply.xselection.property = property;
    }
    MKSXlib_XSendEvent(xinfo.display, request.requestor, kXFalse, NoEventMask, &reply);
}
