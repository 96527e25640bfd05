// The runtime that all management modules share. It reads the arguments of operations, calls the
// module's handlers, and publishes the module's fields, all along the module's type table
// (zorad/definition.h).
//
// Only generated code includes this header: zorad/README.md tells how a module's owner uses it.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "qev/zorad/zorad.h"
#include "zorad/definition.h"
#include "zorad/moduleTypes.h"

// The class of a module.
struct ZoradStub : ZoradClass {
    const ZoradModule* module;
    const void* table;  // the module's ZoradVTable_M
    // For the module's record of fields:
    void* (*createFields)();
    void (*clearFields)(void* fields);
    void (*destroyFields)(void* fields);
    bool (*getFields)(const void* table, Device* device, void* fields);  // false: can't be asked
    // Fills the fields for the module's query. Null for modules without one.
    bool (*query)(const void* table, Device* device, void* fields, MsgList* messages);
};

void ZoradStub_Attach(Device* device);
void ZoradStub_Detach(Device* device);
void ZoradStub_VmdbDispatch(std::string_view operation, const ZoradRequest& request);
void ZoradStub_TransportDispatch(std::string_view operation, const ZoradRequest& request);
void ZoradStub_Refresh(Device* device);
bool ZoradStub_Put(Device* device);
// The same for changes of which no client is to be told. They are seen by those who look.
bool ZoradStub_PutQuietly(Device* device);
void ZoradStub_PublishModule(const char* name);

template <typename Fields, typename Table>
constexpr ZoradStub ZoradStub_Make(const ZoradModule* module, const Table* table,
                                   decltype(ZoradStub::query) query = nullptr) {
    return {
        {
            .name = module->name,
            .attach = ZoradStub_Attach,
            .detach = ZoradStub_Detach,
            .vmdbDispatch = ZoradStub_VmdbDispatch,
            .transportDispatch = ZoradStub_TransportDispatch,
            .refresh = ZoradStub_Refresh,
        },
        module,
        table,
        []() -> void* { return new Fields(); },
        [](void* fields) { *static_cast<Fields*>(fields) = Fields(); },
        [](void* fields) { delete static_cast<Fields*>(fields); },
        [](const void* anyTable, Device* device, void* fields) {
            const auto get = static_cast<const Table*>(anyTable)->fieldsGet;
            if (get != nullptr) {
                get(device, static_cast<Fields*>(fields));
            }
            return get != nullptr;
        },
        query,
    };
}

// ---- What the type tables refer to -----------------------------------------------------------

template <typename List>
inline constexpr ZoradListOps zoradListOps = {
    .size = [](const void* list) { return static_cast<const List*>(list)->size(); },
    .data = [](const void* list) -> const void* { return static_cast<const List*>(list)->data(); },
    .elementSize = sizeof(typename List::value_type),
};

// An argument on its way to the handler; its type tells which member counts.
struct ZoradArgument {
    int64_t number = 0;  // Bool, Int32, Int64, Enum
    double real = 0;
    std::optional<std::string> text;
    std::vector<uint8_t> bytes;

    template <typename T>
    decltype(auto) As() const {
        if constexpr (std::is_same_v<T, const std::optional<std::string>&>) {
            return (text);
        } else if constexpr (std::is_same_v<T, const std::vector<uint8_t>&>) {
            return (bytes);
        } else if constexpr (std::is_same_v<T, double>) {
            return real;
        } else {
            return static_cast<T>(number);
        }
    }
};

// Calls the handler in a slot of the module's table.
template <auto slot>
struct ZoradSlot;

template <typename Table, typename... Arguments, ZoradHandler<Arguments...> Table::*slot>
struct ZoradSlot<slot> {
    static bool Implemented(const void* table) {
        const auto& handler = static_cast<const Table*>(table)->*slot;
        return handler.async != nullptr || handler.sync != nullptr;
    }
    static ZoradOutcome Call(const void* table, Device* device, const ZoradRequest& request,
                             std::span<const ZoradArgument> arguments) {
        const auto& handler = static_cast<const Table*>(table)->*slot;
        return [&]<size_t... i>(std::index_sequence<i...>) {
            if (handler.async != nullptr) {
                handler.async(device, request, arguments[i].template As<Arguments>()...);
                return ZoradOutcome::Pending;
            }
            return handler.sync(device, arguments[i].template As<Arguments>()...)
                       ? ZoradOutcome::Done
                       : ZoradOutcome::Failed;
        }
        (std::index_sequence_for<Arguments...>());
    }
};

template <typename Table, typename... Arguments, ZoradAsyncHandler<Arguments...> Table::*slot>
struct ZoradSlot<slot> {
    static bool Implemented(const void* table) {
        return (static_cast<const Table*>(table)->*slot).async != nullptr;
    }
    static ZoradOutcome Call(const void* table, Device* device, const ZoradRequest& request,
                             std::span<const ZoradArgument> arguments) {
        [&]<size_t... i>(std::index_sequence<i...>) {
            (static_cast<const Table*>(table)->*slot)
                .async(device, request, arguments[i].template As<Arguments>()...);
        }
        (std::index_sequence_for<Arguments...>());
        return ZoradOutcome::Pending;
    }
};

template <typename Fields, auto slot>
struct ZoradQuerySlot;
template <typename Fields, typename Table, ZoradQueries<Fields> Table::*slot>
struct ZoradQuerySlot<Fields, slot> {
    static bool Run(const void* table, Device* device, void* fields, MsgList* messages) {
        for (const auto query : static_cast<const Table*>(table)->*slot) {
            if (query != nullptr && !query(device, static_cast<Fields*>(fields), messages)) {
                return false;
            }
        }
        return true;
    }
};
