// Claiming a class or type of the adapter table.
//
// A device module brings its functions with one line at global scope of its own source; nullptr
// stands for those that it hasn't:
//
//     ADAPTER_TYPE_FUNCTIONS(scsi, pvscsi, PVSCSI_Create, PVSCSI_CreateTarget);
//     ADAPTER_CLASS_FUNCTIONS(scsi, SCSIAdapters_PowerOn, nullptr, nullptr);
//
// Names, and which functions are given, are checked against adapterTable.def when the claim is
// compiled; a second claim fails the link.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/adapterTable/adapterTable.h"
#include "lib/moduleTable/moduleRows.h"

namespace adapterRows {

enum Functions : uint32_t { NONE = 0, INIT = 1, CREATE = 2, CREATE_CHILD = 4 };

struct Row {
    std::string_view className;
    std::string_view type;  // empty for the class itself
    uint32_t functions;
};

inline constexpr Row kRows[] = {
#define ADAPTER_CLASS(name, fixed, flags, max, children, functions, version, products, childTypes) \
    {#name, "", functions},
#define ADAPTER_TYPE(className, type, flags, functions, version, products) \
    {#className, #type, functions},
#include "lib/adapterTable/adapterTable.def"
#undef ADAPTER_CLASS
#undef ADAPTER_TYPE
};

constexpr bool Matches(std::string_view className, std::string_view type, uint32_t functions) {
    for (const Row& row : kRows) {
        if (row.className == className && row.type == type) {
            return row.functions == functions;
        }
    }
    return false;
}

}  // namespace adapterRows

#define ADAPTER_FUNCTIONS_CLAIM(symbol, className, type, initFn, createFn, createChildFn)       \
    static_assert(                                                                              \
        adapterRows::Matches(className, type,                                                   \
                             moduleRows::Given(initFn) * adapterRows::INIT |                    \
                                 moduleRows::Given(createFn) * adapterRows::CREATE |            \
                                 moduleRows::Given(createChildFn) * adapterRows::CREATE_CHILD), \
        "no such row in adapterTable.def, or other functions than it lists");                   \
    extern "C" {                                                                                \
    extern const AdapterFunctions symbol;                                                       \
    [[gnu::used]] const AdapterFunctions symbol = {initFn, createFn, createChildFn};            \
    }                                                                                           \
    static_assert(sizeof ::symbol != 0)

// (class, init, create, createChild)
#define ADAPTER_CLASS_FUNCTIONS(name, initFn, createFn, createChildFn) \
    ADAPTER_FUNCTIONS_CLAIM(adapterClass_##name, #name, "", initFn, createFn, createChildFn)
// (class, type, create, createChild)
#define ADAPTER_TYPE_FUNCTIONS(className, type, createFn, createChildFn)                  \
    ADAPTER_FUNCTIONS_CLAIM(adapterType_##className##_##type, #className, #type, nullptr, \
                            createFn, createChildFn)
