#include "lib/adapterTable/adapterTable.h"

#include <strings.h>

#include <algorithm>
#include <iterator>
#include <string_view>

// Weak: a class or type that no module claims has no functions.
extern "C" {
#define ADAPTER_CLASS(name, ...) \
    extern const AdapterFunctions adapterClass_##name __attribute__((weak));
#define ADAPTER_TYPE(className, type, ...) \
    extern const AdapterFunctions adapterType_##className##_##type __attribute__((weak));
#include "lib/adapterTable/adapterTable.def"
#undef ADAPTER_CLASS
#undef ADAPTER_TYPE
}

namespace {

// The words of adapterTable.def.
constexpr uint32_t PCI = ADAPTER_SLOT_PCI;
constexpr uint32_t HOTPLUG = ADAPTER_HOTPLUG;
constexpr uint32_t PCIE = ADAPTER_SLOT_PCIE;
constexpr int32_t HOSTED = ADAPTER_PRODUCT_HOSTED;
constexpr int32_t BARE_METAL = ADAPTER_PRODUCT_BARE_METAL;
constexpr int32_t ANY_PRODUCT = HOSTED | BARE_METAL;

constexpr std::span<const AdapterChildType> NoChildTypes;

constexpr AdapterChildType AtaChildTypes[] = {
    {"disk", 4, ANY_PRODUCT},        {"ata-hardDisk", 1, ANY_PRODUCT},
    {"rawDisk", 1, ANY_PRODUCT},     {"plainDisk", 1, ANY_PRODUCT},
    {"cdrom-raw", 1, ANY_PRODUCT},   {"cdrom-image", 1, ANY_PRODUCT},
    {"atapi-cdrom", 1, ANY_PRODUCT}, {"scsi-cdrom", 1, ANY_PRODUCT},
};

constexpr AdapterChildType ScsiChildTypes[] = {
    {"disk", 4, ANY_PRODUCT},
    {"scsi-hardDisk", 1, ANY_PRODUCT},
    {"rawDisk", 1, ANY_PRODUCT},
    {"plainDisk", 1, ANY_PRODUCT},
    {"scsi-nonpassthru-rdm", 3, BARE_METAL},
    {"scsi-passThru-rdm", 3, BARE_METAL},
    {"cdrom-raw", 1, ANY_PRODUCT},
    {"cdrom-image", 1, ANY_PRODUCT},
    {"atapi-cdrom", 1, ANY_PRODUCT},
    {"scsi-cdrom", 1, ANY_PRODUCT},
    {"scsi-passThru", 1, ANY_PRODUCT},
};

constexpr AdapterChildType UsbChildTypes[] = {
    {"mouse", 7, ANY_PRODUCT}, {"hid", 7, ANY_PRODUCT},   {"hub", 7, ANY_PRODUCT},
    {"disk", 7, ANY_PRODUCT},  {"cdrom", 7, ANY_PRODUCT}, {"bluetooth", 7, ANY_PRODUCT},
    {"video", 11, ANY_PRODUCT}};

constexpr AdapterChildType NvmeChildTypes[] = {{"disk", 4, ANY_PRODUCT}};

// The types of all classes, those of a class together.
constexpr std::string_view kTypeClasses[] = {
#define ADAPTER_CLASS(...)
#define ADAPTER_TYPE(className, ...) #className,
#include "lib/adapterTable/adapterTable.def"
#undef ADAPTER_TYPE
};

const AdapterType kTypes[] = {
#define ADAPTER_TYPE(className, type, flags, functions, version, products) \
    {#type, flags, version, products, &adapterType_##className##_##type},
#include "lib/adapterTable/adapterTable.def"
#undef ADAPTER_TYPE
#undef ADAPTER_CLASS
};

std::span<const AdapterType> TypesOf(std::string_view className) {
    const auto first = std::find(std::begin(kTypeClasses), std::end(kTypeClasses), className);
    const auto last = std::find_if(first, std::end(kTypeClasses),
                                   [=](std::string_view other) { return other != className; });
    return {kTypes + (first - kTypeClasses), static_cast<size_t>(last - first)};
}

const AdapterClass kClasses[] = {
#define ADAPTER_CLASS(name, fixed, flags, max, children, functions, version, products, childTypes) \
    {#name,   fixed,    flags,          max,        children,                                      \
     version, products, TypesOf(#name), childTypes, &adapterClass_##name},
#define ADAPTER_TYPE(...)
#include "lib/adapterTable/adapterTable.def"
#undef ADAPTER_TYPE
#undef ADAPTER_CLASS
};

template <typename Row>
const Row* Find(std::span<const Row> rows, const std::string& name) {
    const auto row = std::find_if(rows.begin(), rows.end(), [&](const Row& candidate) {
        return strcasecmp(candidate.name, name.c_str()) == 0;
    });
    return row == rows.end() ? nullptr : &*row;
}

}  // namespace

constinit const std::span<const AdapterClass> adapterTable = kClasses;

const AdapterClass* AdapterTable_FindClass(const std::string& name) {
    return Find(adapterTable, name);
}

const AdapterType* AdapterTable_FindType(const AdapterClass& row, const std::string& name) {
    return Find(row.virtualDevs, name);
}

std::string AdapterTable_InstanceName(const AdapterClass& row, int instance) {
    return row.maxInstances == 1 ? row.name : row.name + std::to_string(instance);
}
