// A set of bits over all 32-bit indices, in which long runs of equal bits cost no memory.
//
// Three levels of nodes with 512 slots each. A slot of the upper two holds all zeros or all ones
// for a part of the set whose bits are equal, else the address of a node; one of the lowest level
// holds 32 bits in its low half. Nodes stay until the set is destroyed.
#include "lib/misc/containers/bitmap.h"

#include <bit>
#include <cstring>

#include "lib/misc/allocate.h"

namespace {

constexpr uint32_t kSlots = 512;
constexpr uint64_t kClear = 0;
constexpr uint64_t kSet = ~0ull;
// The index bits below a slot, by level.
constexpr uint32_t kLevelShifts[] = {23, 14, 5};

struct Node {
    // Uniform children: what merging a node back into its parent would need.
    int16_t numClear;
    int16_t numSet;
    uint64_t slots[kSlots];
};
static_assert(sizeof(Node) == 4104);

bool IsUniform(uint64_t slot) { return slot == kClear || slot == kSet; }
Node* Child(uint64_t slot) { return reinterpret_cast<Node*>(slot); }

uint32_t SlotIndex(uint64_t index, int level) {
    return index >> kLevelShifts[level] & (kSlots - 1);
}

Node* NewNode(bool value) {
    auto* node = static_cast<Node*>(Util_MallocOrPanic(sizeof(Node)));
    memset(node->slots, value ? 0xFF : 0, sizeof node->slots);
    node->numClear = value ? 0 : kSlots;
    node->numSet = value ? kSlots : 0;
    return node;
}

// Calls visit(node) for all nodes, children first.
template <typename Visit>
void ForNodes(Node* node, int level, Visit visit) {
    if (level < 2) {
        for (uint64_t slot : node->slots) {
            if (!IsUniform(slot)) {
                ForNodes(Child(slot), level + 1, visit);
            }
        }
    }
    visit(node);
}

}  // namespace

struct Bitmap {
    Node* top;
};

void Bitmap_Destroy(Bitmap* bitmap) {
    if (bitmap) {
        ForNodes(bitmap->top, 0, [](Node* node) { free(node); });
        delete bitmap;
    }
}

std::unique_ptr<Bitmap> Bitmap_Create() {
    return std::unique_ptr<Bitmap>{new Bitmap{NewNode(false)}};
}

bool Bitmap_Test(const Bitmap* bitmap, uint32_t index) {
    const Node* node = bitmap->top;
    for (int level = 0; level < 2; level++) {
        uint64_t slot = node->slots[SlotIndex(index, level)];
        if (IsUniform(slot)) {
            return slot == kSet;
        }
        node = Child(slot);
    }
    return (node->slots[SlotIndex(index, 2)] >> index % 32 & 1) != 0;
}

bool Bitmap_Set(Bitmap* bitmap, uint32_t index, bool value) {
    Node* node = bitmap->top;
    for (int level = 0; level < 2; level++) {
        uint64_t& slot = node->slots[SlotIndex(index, level)];
        if (IsUniform(slot)) {
            bool present = slot == kSet;
            if (present == value) {
                return present;
            }
            (present ? node->numSet : node->numClear)--;
            slot = reinterpret_cast<uint64_t>(NewNode(present));
        }
        node = Child(slot);
    }
    uint64_t& bits = node->slots[SlotIndex(index, 2)];
    bool present = (bits >> index % 32 & 1) != 0;
    if (present != value) {
        bits ^= 1ull << index % 32;
    }
    return present;
}

uint32_t Bitmap_NextBit(const Bitmap* bitmap, uint32_t index, bool value) {
    for (uint64_t next = uint64_t{index} + 1; next <= UINT32_MAX;) {
        const Node* node = bitmap->top;
        int level = 0;
        uint64_t slot = node->slots[SlotIndex(next, level)];
        while (level < 2 && !IsUniform(slot)) {
            slot = Child(slot)->slots[SlotIndex(next, ++level)];
        }
        if (level == 2) {
            uint32_t wanted = static_cast<uint32_t>(value ? slot : ~slot) & ~0u << next % 32;
            if (wanted != 0) {
                return static_cast<uint32_t>(next / 32 * 32 + std::countr_zero(wanted));
            }
        } else if ((slot == kSet) == value) {
            return static_cast<uint32_t>(next);
        }
        // On to the next slot of this level.
        next = ((next >> kLevelShifts[level]) + 1) << kLevelShifts[level];
    }
    return index;
}

size_t Bitmap_Size(const Bitmap* bitmap) {
    size_t size = 0;
    ForNodes(bitmap->top, 0, [&](const Node*) { size += sizeof(Node); });
    return size;
}
