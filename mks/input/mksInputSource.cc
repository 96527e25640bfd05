// The sources of input, and how what they hold adds up.
#include "mks/input/mksInputSource.h"

#include <algorithm>
#include <array>
#include <memory>

#include "lib/lock/userLock.h"
#include "lib/panic/panic.h"
#include "mks/input/mksInputInt.h"
#include "mks/main/mks.h"

namespace {

constexpr uint32_t kLockRank = 1999;
constexpr int kRemoteSources = 40;
constexpr int kSlots = static_cast<int>(MKSInputSlot::AnyPointer) + kRemoteSources;

struct Slot {
    std::unique_ptr<MKSInputSource> source;  // null: free
    MKSInputEvent held;                      // what its last event left held
};

struct Sources {
    MXUserExclLock* const lock = MXUser_CreateExclLock("mksInputSourceLock", kLockRank);
    std::array<Slot, kSlots> slots;  // under the lock
};

Sources& GetSources() {
    static Sources& sources = *new Sources;
    return sources;
}

MKSInputKind KindOf(MKSInputSlot slot) {
    switch (slot) {
        case MKSInputSlot::HostKeyboard:
        case MKSInputSlot::AutomationKeyboard:
        case MKSInputSlot::SingleKey:
        case MKSInputSlot::AnyKeyboard:
            return MKSInputKind::Keyboard;
        case MKSInputSlot::HostMouse:
        case MKSInputSlot::AutomationPointer:
        case MKSInputSlot::GrabClick:
        case MKSInputSlot::ClientPointer:
        case MKSInputSlot::AnyPointer:
            return MKSInputKind::Pointer;
    }
    NOT_REACHED();
}

// -1 when there is none.
int FindFreeSlot(const Sources& sources, MKSInputSlot slot) {
    const int first = static_cast<int>(slot);
    if (slot != MKSInputSlot::AnyKeyboard && slot != MKSInputSlot::AnyPointer) {
        return first;
    }
    const auto begin = sources.slots.begin() + first;
    const auto end = begin + kRemoteSources;
    const auto found = std::find_if(begin, end, [](const Slot& s) { return s.source == nullptr; });
    return found == end ? -1 : static_cast<int>(found - sources.slots.begin());
}

void RemoveUsage(MKSInputEvent* event, uint32_t usage) {
    MKSInputState_RemoveIf(event, [=](const MKSInputEntry& entry) { return entry.usage == usage; });
}

int8_t SignOf(int8_t steps) { return static_cast<int8_t>((steps > 0) - (steps < 0)); }

}  // namespace

MKSInputSource* MKSInputSource_Create(MKSInputSlot slot) {
    Sources& sources = GetSources();
    const ExclLockScope lock(sources.lock);
    const int index = FindFreeSlot(sources, slot);
    if (index == -1) {
        return nullptr;
    }
    Slot& free = sources.slots[static_cast<size_t>(index)];
    VERIFY(free.source == nullptr);
    free.source = std::make_unique<MKSInputSource>(index);
    free.source->pending.kind = KindOf(slot);
    free.held = free.source->pending;
    return free.source.get();
}

void MKSInputSource_Destroy(MKSInputSource* source) {
    if (source == nullptr) {
        return;
    }
    Sources& sources = GetSources();
    Slot& slot = sources.slots[static_cast<size_t>(source->slot)];
    if (slot.held.entryCount != 0) {
        MKSInputState_Reset(&source->pending);
        MKSInputSource_Commit(source);
    }
    const ExclLockScope lock(sources.lock);
    slot.source.reset();
}

void MKSInputSource_Commit(MKSInputSource* source) {
    if (!mks.poweredOn) {
        return;
    }
    Sources& sources = GetSources();
    const ExclLockScope lock(sources.lock);
    MKSInputEvent event;
    event.kind = source->pending.kind;
    for (const Slot& other : sources.slots) {
        if (other.source != nullptr && other.source.get() != source &&
            other.held.kind == event.kind) {
            MKSInputState_Merge(&event, other.held);
        }
    }
    MKSInputState_Merge(&event, source->pending);
    MKSInputState_Consume(&source->pending);
    sources.slots[static_cast<size_t>(source->slot)].held = source->pending;
    MKSInput_QueueIncoming(event);
}

void MKSInputSource_SendKey(MKSInputSource* source, uint32_t usage, bool down,
                            MKSAddRightAlt addRightAlt, uint32_t flags) {
    MKSInputEvent& pending = source->pending;
    const bool pressesRightAlt = addRightAlt == MKSAddRightAlt::Yes &&
                                 MKSInputState_FindEntry(pending, kMKSKeyRightAlt) == nullptr;
    if (pressesRightAlt) {
        MKSInputState_AddEntry(&pending, {kMKSKeyRightAlt, flags, 1});
    }
    if (down) {
        const bool repeats = MKSInputState_FindEntry(pending, usage) != nullptr;
        MKSInputState_AddEntry(
            &pending, {usage, flags | (repeats ? MKS_INPUT_TYPEMATIC : MKS_INPUT_PRESSED), 1});
    } else {
        RemoveUsage(&pending, usage);
    }
    pending.flags = flags;
    MKSInputSource_Commit(source);
    if (pressesRightAlt) {
        RemoveUsage(&pending, kMKSKeyRightAlt);  // so the next event releases it
    }
}

void MKSInputSource_Forget(MKSInputSource* source, uint32_t usage) {
    Sources& sources = GetSources();
    const ExclLockScope lock(sources.lock);
    RemoveUsage(&source->pending, usage);
    RemoveUsage(&sources.slots[static_cast<size_t>(source->slot)].held, usage);
}

void MKSInputSource_SendReport(MKSInputSource* source, const MKSMouseReport& report,
                               uint32_t flags) {
    MKSInputEvent& pending = source->pending;
    const MKSInputEvent before = pending;
    MKSInputState_Reset(&pending);
    pending.flags = flags;
    pending.absolute = report.absolute;
    pending.x = report.x;
    pending.y = report.y;
    pending.wheel = report.wheel;
    pending.pan = report.pan;
    pending.pressure = report.pressure;
    const auto hold = [&](uint32_t usage, bool held) {
        if (held) {
            const bool wasHeld = MKSInputState_FindEntry(before, usage) != nullptr;
            MKSInputState_AddEntry(&pending,
                                   {usage, flags | (wasHeld ? 0u : MKS_INPUT_PRESSED), 1});
        }
    };
    hold(kMKSPenInRange, report.inRange);
    hold(kMKSPenInvert, report.invert);
    for (int i = 0; i < kMKSButtons; i++) {
        hold(MKSUsage_Button(i), (report.buttons >> i & 1) != 0);
    }
    MKSInputSource_Commit(source);
}

void MKSInputSource_SendPointer(MKSInputSource* source, const MKSMouseReport& report,
                                uint32_t flags) {
    MKSMouseReport single = report;
    single.wheel = SignOf(report.wheel);
    single.pan = SignOf(report.pan);
    MKSInputSource_SendReport(source, single, flags);
}
