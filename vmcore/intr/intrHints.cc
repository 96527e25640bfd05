// Where interrupts will go, for those who deliver them without asking the interrupt controllers.
#include <algorithm>
#include <bit>

#include "lib/panic/panic.h"
#include "vmcore/intr/intr.h"
#include "vmcore/intr/intrInt.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

namespace {

struct Callback {
    IntrHintFn function;
    void* data;
};
Callback callbacks[kIntrVectorHints];  // guarded by "intrLock"

// The virtual CPU that a message reaches, or kIntrManyTargets.
uint32_t FindTarget(uint32_t destination, uint32_t data) {
    constexpr uint32_t kLogical = 0x800;
    constexpr uint32_t kNotDirected = 0xC0600;  // shorthands, and other than to be delivered as is
    constexpr uint32_t kXAPICLogical = 0x8000;
    if ((data & kNotDirected) != 0) {
        return kIntrManyTargets;
    }
    if ((data & kLogical) == 0) {
        return destination < lapicPtrs[0]->apicIdLimit ? destination & 0xFFF : kIntrManyTargets;
    }
    const IntrVCPUHints& hints = *intrMachine.hints;
    if (hints.x2APIC != 0) {
        const uint32_t members = destination & 0xFFFF;
        return std::has_single_bit(members)
                   ? (destination >> 16) * 16 + static_cast<uint32_t>(std::countr_zero(members))
                   : kIntrManyTargets;
    }
    const uint32_t id = destination & 0xFF;
    const bool isCluster = (hints.clusters[id / 8] >> id % 8 & 1) != 0;
    return std::has_single_bit(isCluster ? id & 0xF : id) ? id | kXAPICLogical : kIntrManyTargets;
}

void Call(int slot) {
    Callback callback;
    {
        IntrScope scope;
        callback = callbacks[slot - kIntrFirstVectorHint];
    }
    if (callback.function != nullptr) {
        callback.function(callback.data, slot);
    }
}

// The monitor has seen the target of a slot change.
void ServeHint(UserCallBlock* block) {
    const int32_t slot = *block->As<int32_t>();
    VERIFY(slot >= kIntrFirstVectorHint && slot < kIntrFirstVectorHint + kIntrVectorHints);
    Call(slot);
}
USER_CALL(USERCALL_INTR_HINT, UserCallVMLock::Free, ServeHint);

void SetCallbacks(int firstSlot, int count, Callback callback) {
    VERIFY(firstSlot >= kIntrFirstVectorHint && count >= 0 &&
           count <= kIntrFirstVectorHint + kIntrVectorHints - firstSlot);
    IntrScope scope;
    for (int i = firstSlot - kIntrFirstVectorHint; count > 0; i++, count--) {
        callbacks[i] = callback;
        const uint64_t bit = uint64_t{1} << i % 64;
        if (callback.function != nullptr) {
            intrMachine.hintCallbacks[i / 64] |= bit;
        } else {
            intrMachine.hintCallbacks[i / 64] &= ~bit;
        }
    }
}

}  // namespace

void IntrResetHints() {
    std::ranges::fill(callbacks, Callback{});
    std::ranges::fill(intrMachine.hints->targets, kIntrManyTargets);
}

void IntrUpdateLineHint(uint32_t pin, uint8_t vector) {
    intrMachine.hints->lines[pin] = {vector, kIntrLineHint};
}

void IntrUpdateHint(uint16_t slot, uint32_t destination, uint32_t data) {
    {
        IntrScope scope;
        if (slot < kIntrFirstVectorHint) {
            IntrUpdateLineHint(slot, static_cast<uint8_t>(data));
            return;
        }
        intrMachine.hints->targets[slot - kIntrFirstVectorHint] = FindTarget(destination, data);
    }
    Call(slot);
}

void Intr_RegisterHintCallbacks(int firstSlot, int count, IntrHintFn function, void* data) {
    SetCallbacks(firstSlot, count, {function, data});
}
void Intr_UnregisterHintCallbacks(int firstSlot, int count) {
    SetCallbacks(firstSlot, count, {nullptr, nullptr});
}
