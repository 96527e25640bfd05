// Devices as elements of the configuration tree.
//
// Each device is an element of "dev/#" with the same fields: its place among all devices ("ix"),
// its name, the key that its settings begin with, its medium and its class. Fields of its own lie
// below "class" and the class's name. A device is in the configuration while its "present" key is
// true; a client removes one by removing the element, or by setting the element's "present" to
// false.
#pragma once

#include <string>

#include "lib/vmdbvmcfg/mapRows.h"

enum class VmdbVmCfgMedia { Fixed, Removable };

struct VmdbVmCfgDevice {
    std::string element;    // "dev/#_nic0/"
    std::string className;  // "nic"
    std::string classNode;  // "dev/#_nic0/class/nic/"
    std::string key;        // "ethernet0"
    VmdbVmCfgMedia media;
    int number;
};

// `number` is what follows the class's name in the element's, and may be empty.
VmdbVmCfgDevice VmdbVmCfgMakeDevice(const std::string& className, const std::string& number,
                                    const std::string& key, VmdbVmCfgMedia media);

// A read: publishes the common fields, and selects the class.
VmdbError VmdbVmCfgPublishDevice(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device,
                                 int32_t order, const std::string& name);
// Selects the medium, and maps whether a removable one is connected. A part of the call above.
VmdbError VmdbVmCfgMapMedia(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device);

// A kind whose devices have plain numbers, or of which there is one at most.
struct VmdbVmCfgDeviceKind {
    const char* className;
    const char* key;    // its number follows: "ethernet"
    const char* name;   // likewise, unless there is one at most: "Ethernet 1"
    int32_t order;      // of its first device
    int count = 0;      // 0 for a single device without a number
    int firstName = 0;  // the number in the name of device 0
    VmdbVmCfgMedia media = VmdbVmCfgMedia::Fixed;
    std::span<const VmdbVmCfgRow> rows = {};  // below the class's node
    // More than the rows can say. May be null.
    VmdbError (*mapMore)(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) = nullptr;
    int presentByDefault = 0;    // so many devices are there unless the configuration denies it
    bool isAlwaysThere = false;  // has no "present" key
};

// A write leaves the keys of a device alone that is always there but not in the tree.
VmdbError VmdbVmCfgMapDevices(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDeviceKind& kind);

// ---- What backs a device on the host ---------------------------------------------------------

struct VmdbVmCfgBacking {
    const char* type;    // "fileType" of the configuration
    const char* hostif;  // the same in the tree, where it is also the node of the rows
    std::span<const VmdbVmCfgRow> rows;
};
enum class VmdbVmCfgUnknownType { IsFirst, HasNoBacking };
// Maps "fileType" and the fields of that backing. The first one is the default. The configuration
// keeps the fields of the other backings, and all of them when the tree selects none.
VmdbError VmdbVmCfgMapBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device,
                              std::span<const VmdbVmCfgBacking> backings,
                              VmdbVmCfgUnknownType unknown);
