// Turns positions of pointers into those of a guest's screen, as its devices take them.
#include <optional>
#include <span>

#include "mks/input/mksFilters.h"
#include "mks/main/mks.h"
#include "mks/swb/swbScreen.h"
#include "mks/swb/swbWindow.h"

namespace {

// `screen` is a screen for a position on the guest's desktop, and else a window. False when the
// position is nowhere.
bool Convert(miPoint* point, int32_t* screen, uint32_t* flags) {
    if ((*flags & MKS_INPUT_DESKTOP) != 0 && *screen != SWB_NO_SCREEN) {
        return true;
    }
    const std::optional<SWBScreenPoint> found =
        (*flags & MKS_INPUT_DESKTOP) != 0
            ? SWBScreen_FindNearest(*point, SWBNearest::AllowNearest)
            : SWBWindow_PointToScreen(static_cast<uint32_t>(*screen), *point,
                                      SWBNearest::AllowNearest);
    if (!found) {
        return false;
    }
    *point = found->local;
    *screen = found->screen.id;
    *flags |= MKS_INPUT_DESKTOP;
    return true;
}

bool ConvertPointer(MKSInputEvent* event) {
    miPoint point = {event->x, event->y};
    const bool isKnown = Convert(&point, &event->screen, &event->flags);
    event->x = point.x;
    event->y = point.y;
    return isKnown;
}

// The event is on the screen of its first contact.
bool ConvertContacts(MKSInputEvent* event) {
    const int32_t origin = event->screen;
    for (MKSInputContact& contact : std::span(event->contacts, event->contactCount)) {
        miPoint point = {contact.x, contact.y};
        int32_t screen = origin;
        if (!Convert(&point, &screen, &contact.flags)) {
            return false;
        }
        contact.x = point.x;
        contact.y = point.y;
        if (&contact == event->contacts) {
            event->screen = screen;
            event->flags = contact.flags;
        }
    }
    return true;
}

}  // namespace

bool MKSCoordinateConverter_Filter(MKSInputEvent* event, MKSInputFollowUps*) {
    if (event->kind != MKSInputKind::Pointer) {
        return true;
    }
    const bool isTouch = (event->flags & MKS_INPUT_TOUCH) != 0;
    if (event->absolute && !(isTouch ? ConvertContacts(event) : ConvertPointer(event))) {
        MKSInputState_Reset(event);
    }
    if (!isTouch && mks.config.mouseInvertScrolling) {
        event->wheel = static_cast<int8_t>(-event->wheel);
    }
    if (!isTouch && mks.config.mouseInvertHScrolling) {
        event->pan = static_cast<int8_t>(-event->pan);
    }
    return true;
}
