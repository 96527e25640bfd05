#include "mks/input/mksInputState.h"

#include <algorithm>
#include <utility>

#include "lib/log/log.h"

namespace {

// Of several primary contacts the first one is it.
void KeepOnePrimary(MKSInputEvent* event) {
    bool found = false;
    for (int i = 0; i < event->contactCount; i++) {
        uint32_t& flags = event->contacts[i].flags;
        if ((flags & MKS_INPUT_PRIMARY) != 0 && std::exchange(found, true)) {
            flags &= ~uint32_t{MKS_INPUT_PRIMARY};
        }
    }
}

void MergeContacts(MKSInputEvent* event, const MKSInputEvent& source) {
    const int kept =
        std::min<int>(event->contactCount, MKSInputEvent::kMaxContacts - source.contactCount);
    std::copy_backward(event->contacts, event->contacts + kept,
                       event->contacts + source.contactCount + kept);
    std::copy_n(source.contacts, source.contactCount, event->contacts);
    event->contactCount = static_cast<uint8_t>(source.contactCount + kept);
    KeepOnePrimary(event);
}

}  // namespace

void MKSInputState_Reset(MKSInputEvent* event) {
    const MKSInputKind kind = event->kind;
    const uint32_t flags = event->flags;
    *event = {};
    event->kind = kind;
    event->flags = flags;
}

void MKSInputState_AddEntry(MKSInputEvent* event, const MKSInputEntry& entry) {
    if (event->entryCount == MKSInputEvent::kMaxEntries) {
        thread_local uint32_t times = 0;  // a client may hold as many keys as it likes
        WarningThrottled(&times, "Input state size exceeded.\n");
        return;
    }
    event->entries[event->entryCount++] = entry;
}

void MKSInputState_Merge(MKSInputEvent* event, const MKSInputEvent& source) {
    for (const MKSInputEntry& entry : source.Entries()) {
        MKSInputState_AddEntry(event, entry);
    }
    event->flags = source.flags;
    if (event->kind == MKSInputKind::Pointer) {
        event->absolute = source.absolute;
        event->x = source.x;
        event->y = source.y;
        event->wheel = source.wheel;
        event->pan = source.pan;
        event->pressure = source.pressure;
        event->screen = source.screen;
        MergeContacts(event, source);
    }
}

void MKSInputState_Consume(MKSInputEvent* event) {
    MKSInputState_RemoveIf(
        event, [](const MKSInputEntry& entry) { return (entry.flags & MKS_INPUT_TYPEMATIC) != 0; });
    for (MKSInputEntry& entry : event->Entries()) {
        entry.flags &= ~uint32_t{MKS_INPUT_PRESSED};
    }
    event->absolute = false;
    event->x = event->y = event->pressure = 0;
    event->wheel = event->pan = 0;
    event->contactCount = 0;
}

const MKSInputEntry* MKSInputState_FindEntry(const MKSInputEvent& event, uint32_t usage) {
    const auto entries = event.Entries();
    const auto found =
        std::find_if(entries.begin(), entries.end(),
                     [=](const MKSInputEntry& entry) { return entry.usage == usage; });
    return found == entries.end() ? nullptr : &*found;
}

const MKSInputEntry* MKSInputState_LastWith(const MKSInputEvent& event, MKSInputFlags flag) {
    for (int i = event.entryCount; i-- > 0;) {
        if ((event.entries[i].flags & flag) != 0) {
            return &event.entries[i];
        }
    }
    return nullptr;
}

bool MKSInputState_IsFromHostDevice(const MKSInputEvent& event) {
    return MKSInputState_LastWith(event, MKS_INPUT_HOST_DEVICE) != nullptr;
}

void MKSInputState_AppendFollowUp(MKSInputEvent* event, MKSInputFollowUps* followUps,
                                  const MKSInputEvent& next) {
    if (event->entryCount == 0) {
        *event = next;
    } else {
        followUps->push_back(next);
    }
}
