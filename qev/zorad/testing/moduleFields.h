// For tests of a module's owner.
#pragma once

struct Device;

// What the module would publish now: ModuleFields(_zoradvtable_Serial).perDevice.
template <typename Table>
auto ModuleFields(const Table& table) {
    const auto read = []<typename Fields>(void (*fieldsGet)(Device*, Fields*)) {
        Fields fields;
        fieldsGet(nullptr, &fields);
        return fields;
    };
    return read(table.fieldsGet);
}
