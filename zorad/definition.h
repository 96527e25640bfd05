// The type tables of the management modules, which zoradGen writes from their definitions
// (README.md). The tree's schema is declared from them, and the runtime (qev/zorad/zoradStub.h)
// reads arguments and publishes fields along them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

struct Device;
struct ProtobufCMessageDescriptor;
struct ZoradArgument;
struct ZoradRequest;

enum class ZoradType : uint8_t {
    String,
    Bool,
    Int32,
    Int64,
    Double,
    Bytes,
    Enum,
    Record,
    Union,     // in memory, the place of the member in use comes first: 1 for the first, 0 for none
    Messages,  // a MsgList
};

// How to read a vector without its type.
struct ZoradListOps {
    size_t (*size)(const void* list);
    const void* (*data)(const void* list);
    size_t elementSize;
};

// A field, a member of a record or union, or an argument.
struct ZoradMember {
    const char* name;
    ZoradType type;
    bool secret = false;  // logs hide it
    bool hidden = false;  // never published
    bool list = false;
    int32_t numValues = 0;                      // Enum
    std::span<const ZoradMember> members = {};  // Record, Union
    // Of the module's C++ types, where it has any:
    size_t offset = 0;  // in the record
    const ZoradListOps* listOps = nullptr;
};

enum class ZoradOutcome {
    Pending,  // the handler answers the request
    Done,
    Failed,
};

struct ZoradOperation {
    const char* name;
    std::span<const ZoradMember> arguments = {};
    bool atOnce = false;
    bool withoutVM = false;
    bool query = false;
    bool vmdbOnly = false;
    // These three are null in modules without C++ types. `table` is the module's ZoradVTable_M.
    const ProtobufCMessageDescriptor* message = nullptr;  // also null without arguments
    bool (*implemented)(const void* table) = nullptr;
    ZoradOutcome (*call)(const void* table, Device* device, const ZoradRequest& request,
                         std::span<const ZoradArgument> arguments) = nullptr;
};

struct ZoradModule {
    const char* name;
    std::span<const ZoradMember> fields;
    std::span<const ZoradOperation> operations;
    const ProtobufCMessageDescriptor* message = nullptr;  // null in modules without C++ types
    bool readWhenAsked = false;
};

// All modules, in the order in which they are declared.
std::span<const ZoradModule* const> Zorad_GetModules();
