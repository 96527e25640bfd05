// What a script defines, and where it is stored.
#include <algorithm>
#include <bit>
#include <cstring>

#include "lib/vprobe/aggregate.h"
#include "lib/vprobe/bag.h"
#include "lib/vprobe/compilerInt.h"
#include "lib/vprobe/language.h"

namespace {

// A power of two, so rounding an accepted capacity up in DeclareBag can't go past it.
constexpr uint64_t kLargestBag = 65536;

// The target must have room for kVpStringSize bytes. Longer text is cut to 255 bytes without an
// error, which leaves the last byte for the NUL.
void CopyText(char* target, std::string_view text) {
    const size_t length = std::min(text.size(), kVpStringSize - 1);
    memcpy(target, text.data(), length);
    target[length] = '\0';
}

void CheckNotReserved(const std::string& name) {
    if (VpIsReservedName(name)) {
        VpCompileError("'%s' is a reserved builtin name", name.c_str());
    }
}

}  // namespace

// The position in the order of declaration, or -1 when no parameter has the name.
int VpFunction::FindParameter(std::string_view parameter) const {
    for (size_t i = 0; i < parameters.size(); i++) {
        if (parameters[i].name == parameter) {
            return static_cast<int>(i);
        }
    }
    return -1;
}

// Takes the next free entry of the table; its index is the count before the call. Slot and
// reference stay as VpStorageReset left them, so the caller must fill in the one that its kind of
// variable uses. The check counts on VpCompileError not returning, since the write below it would
// otherwise be past the table.
uint32_t VpSymbols::Register(VpType type) {
    VpExecState* const state = instance_.execState;
    if (state->count == kVpVariables) {
        VpCompileError("failed to allocated variable id (too many)");
    }
    state->variables[state->count].type = type;
    return state->count++;
}

uint32_t VpSymbols::Register(const std::string& name, VpType type) {
    const uint32_t index = Register(type);
    CheckNotReserved(name);
    // An existing entry isn't replaced by emplace, which reports it instead; that is how a second
    // declaration is noticed.
    if (!variables_.emplace(name, VpVariable{.type = {.type = type}, .index = index}).second) {
        VpCompileError("variable is redefined: '%s'", name.c_str());
    }
    return index;
}

VpVarDesc& VpSymbols::DescOf(uint32_t variable) { return instance_.execState->variables[variable]; }
const VpVarDesc& VpSymbols::Describe(uint32_t variable) const {
    return instance_.execState->variables[variable];
}

// Slots are given out in order, from 0 to 255, and the returned one is where the caller puts the
// initial value. The variable must be registered before, because the message for a full template
// depends on its type.
VpSlot& VpSymbols::TakeSlot(uint32_t variable, const std::string& name) {
    if (usedSlots_ == kVpSlots) {
        VpCompileError(
            DescOf(variable).type == kVpTypeInteger
                ? "failed to allocate space for perthread integer '%s' (maximum number of "
                  "variables reached)"
                : "failed to allocate space for perthread string '%s' (maximum number of "
                  "variables reached)",
            name.c_str());
    }
    DescOf(variable).slot = usedSlots_;
    return instance_.perThreadTemplate->slots[usedSlots_++];
}

// A variable of each thread gets a slot and no reference. A shared one gets 8 bytes of the heap,
// aligned to 8, and keeps kVpNoSlot.
void VpSymbols::DeclareInteger(const std::string& name, uint64_t value, VpStorage storage) {
    const uint32_t index = Register(name, kVpTypeInteger);
    if (storage == VpStorage::PerThread) {
        memcpy(TakeSlot(index, name).bytes, &value, sizeof value);
        return;
    }
    const auto ref =
        VpHeapAlloc(&instance_.perDomainHeap, VP_HEAP_INTEGER, sizeof value, sizeof value);
    if (!ref) {
        VpCompileError("failed to create %s integer: %s", "perdomain", name.c_str());
    }
    DescOf(index).ref = *ref;
    memcpy(VpHeapResolve(instance_, *ref), &value, sizeof value);
}

void VpSymbols::DeclareString(const std::string& name, std::string_view value) {
    CopyText(TakeSlot(Register(name, kVpTypeString), name).bytes, value);
}

// Without a name, the string can't be found by FindVariable, but it still uses up one of the 256
// slots. The name passed here only appears in the message when they run out.
uint32_t VpSymbols::AddResultString() {
    const uint32_t index = Register(kVpTypeString);
    CopyText(TakeSlot(index, "<anonymous>").bytes, "");
    return index;
}

// Constants are in the shared heap, so they take no slots. Each takes 256 bytes there, however
// short its text is, and equal texts aren't merged.
uint32_t VpSymbols::AddStringConstant(std::string_view text) {
    const uint32_t index = Register(kVpTypeString);
    const auto ref = VpHeapAlloc(&instance_.perDomainHeap, VP_HEAP_STRING, 1, kVpStringSize);
    if (!ref) {
        VpCompileError("failed to allocate space for string constant '%s'",
                       std::string(text).c_str());
    }
    DescOf(index).ref = *ref;
    CopyText(VpHeapResolve<char>(instance_, *ref), text);
    return index;
}

void VpSymbols::DeclareBag(const std::string& name, uint64_t capacity) {
    const uint32_t index = Register(name, kVpTypeBag);
    if (capacity == 0 || capacity > kLargestBag) {
        VpCompileError("invalid size for bag '%s', must be between 1 and %u", name.c_str(),
                       static_cast<uint32_t>(kLargestBag));
    }
    // The capacity becomes the next power of two: 100 gives 128, and 128 stays as it is. The range
    // check must come first, as it keeps the result within 32 bits.
    const auto rounded = static_cast<uint32_t>(std::bit_ceil(capacity));
    const auto ref =
        VpHeapAlloc(&instance_.perDomainHeap, VP_HEAP_BAG, sizeof(VpBagSlot),
                    static_cast<uint32_t>(sizeof(VpBag) + rounded * sizeof(VpBagSlot)));
    if (!ref) {
        VpCompileError("failed to alloc bag '%s' of size: %u", name.c_str(), rounded);
    }
    DescOf(index).ref = *ref;
    auto* const bag = VpHeapResolve<VpBag>(instance_, *ref);
    bag->capacity = rounded;
    // No NUL is written by copy. The name is still terminated because VpHeapAlloc has zeroed the
    // bytes and the last one is left alone; a longer name is cut.
    name.copy(bag->name, sizeof bag->name - 1);
}

void VpSymbols::DeclareAggr(const std::string& name, uint32_t numIntegers, uint32_t numStrings) {
    // The type carries the shape of the key: one integer and no strings give 4 + (1 << 8) = 260.
    // The slot then holds the aggregate's id, so none of the per-thread slots is used.
    const uint32_t index = Register(name, VpAggrType(numIntegers, numStrings));
    DescOf(index).slot = VpAggrDefine(instance_.aggregates, name, static_cast<int>(numIntegers),
                                      static_cast<int>(numStrings));
}

// Functions have a map of their own, so this check for duplicates doesn't see variables.
VpFunction* VpSymbols::DeclareFunction(const std::string& name) {
    CheckNotReserved(name);
    const auto [function, isNew] = functions_.emplace(name, VpFunction{.name = name});
    if (!isNew) {
        VpCompileError("function is redefined: '%s'", name.c_str());
    }
    return &function->second;
}

VpVariable* VpSymbols::FindVariable(const std::string& name) {
    const auto found = variables_.find(name);
    return found == variables_.end() ? nullptr : &found->second;
}

VpFunction* VpSymbols::FindFunction(const std::string& name) {
    const auto found = functions_.find(name);
    return found == functions_.end() ? nullptr : &found->second;
}
