#include "lib/vmdbvmcfg/deviceKind.h"

#include <algorithm>

#include "lib/log/log.h"
#include "lib/string/strUtil.h"

namespace {

using enum VmdbVmCfgType;

constexpr VmdbVmCfgRow kRemovable[] = {
    {"media/removable/startConnected", "%s.startConnected", Bool, "1"},
    {"media/removable/allowGuestConnectionControl", "%s.allowGuestConnectionControl", Bool, "1"},
};

VmdbError MapFields(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDeviceKind& kind,
                    const VmdbVmCfgDevice& device) {
    VMDB_TRY(VmdbVmCfgMapRows(transfer, device.classNode, kind.rows, device.key));
    return kind.mapMore != nullptr ? kind.mapMore(transfer, device) : VMDB_SUCCESS;
}

VmdbError WriteOne(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDeviceKind& kind,
                   const VmdbVmCfgDevice& device, bool presentByDefault) {
    const VmdbVmCfgDevRecord* const record =
        VmdbVmCfgDevIndexLookup(transfer->devices, kind.className, {},
                                kind.count > 0 ? std::optional(device.number) : std::nullopt);
    if (kind.isAlwaysThere && record == nullptr) {
        return VMDB_SUCCESS;
    }
    const bool present = record != nullptr && record->present;
    if (!kind.isAlwaysThere) {
        VmdbVmCfgWriteBoolValue(transfer, device.key + ".present", presentByDefault, present);
        if (!present) {
            return VMDB_SUCCESS;
        }
    }
    // A client may have chosen the element's name.
    VmdbVmCfgDevice written = device;
    written.element = record->path;
    written.classNode = record->path + "class/" + kind.className + "/";
    VMDB_TRY(VmdbVmCfgMapMedia(transfer, written));
    return MapFields(transfer, kind, written);
}

}  // namespace

VmdbVmCfgDevice VmdbVmCfgMakeDevice(const std::string& className, const std::string& number,
                                    const std::string& key, VmdbVmCfgMedia media) {
    const std::string element = "dev/#_" + className + number + "/";
    return {element, className, element + "class/" + className + "/", key, media, 0};
}

VmdbError VmdbVmCfgPublishDevice(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device,
                                 int32_t order, const std::string& name) {
    transfer->seen.insert(device.element);
    VMDB_TRY(VmdbVmCfgSetInt(transfer, device.element + "ix", order));
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.element + "name", name));
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.element + "key", device.key));
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.element + "class", device.className));
    return VmdbVmCfgMapMedia(transfer, device);
}

VmdbError VmdbVmCfgMapMedia(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    const bool removable = device.media == VmdbVmCfgMedia::Removable;
    VMDB_TRY(
        VmdbVmCfgSetString(transfer, device.element + "media", removable ? "removable" : "fixed"));
    return removable ? VmdbVmCfgMapRows(transfer, device.element, kRemovable, device.key)
                     : VMDB_SUCCESS;
}

VmdbError VmdbVmCfgMapDevices(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDeviceKind& kind) {
    int32_t order = kind.order;
    for (int number = 0; number < std::max(kind.count, 1); number++) {
        const bool isNumbered = kind.count > 0;
        const std::string digits = isNumbered ? std::to_string(number) : "";
        const std::string key = kind.key + digits;
        const bool presentByDefault = number < kind.presentByDefault;
        if (!transfer->writes && !kind.isAlwaysThere &&
            !transfer->view->GetBool(presentByDefault, key + ".present")) {
            continue;
        }
        VmdbVmCfgDevice device = VmdbVmCfgMakeDevice(kind.className, digits, key, kind.media);
        device.number = number;
        if (transfer->writes) {
            VMDB_TRY(WriteOne(transfer, kind, device, presentByDefault));
            continue;
        }
        const std::string name = kind.count > 1
                                     ? kind.name + (" " + std::to_string(number + kind.firstName))
                                     : kind.name;
        VMDB_TRY(VmdbVmCfgPublishDevice(transfer, device, order++, name));
        if (isNumbered) {
            VMDB_TRY(VmdbVmCfgSetInt(transfer, device.classNode + "ix", number));
        }
        VMDB_TRY(MapFields(transfer, kind, device));
    }
    return VMDB_SUCCESS;
}

// ---- What backs a device on the host ---------------------------------------------------------

VmdbError VmdbVmCfgMapBacking(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device,
                              std::span<const VmdbVmCfgBacking> backings,
                              VmdbVmCfgUnknownType unknown) {
    const std::string hostif = device.classNode + "hostif";
    const std::string typeKey = device.key + ".fileType";
    const char* const defaultType = backings.front().type;
    std::string chosen;
    if (transfer->writes) {
        VMDB_TRY(Vmdb_Get(transfer->vmdb, hostif, &chosen));
    } else {
        chosen = transfer->view->GetString(defaultType, typeKey).value_or(defaultType);
    }
    auto backing = std::ranges::find_if(backings, [&](const VmdbVmCfgBacking& row) {
        return transfer->writes ? chosen == row.hostif : StrUtil_EqualsNoCase(chosen, row.type);
    });
    if (transfer->writes) {
        if (backing == backings.end()) {
            return VMDB_SUCCESS;
        }
        VmdbVmCfgWriteStringValue(transfer, typeKey, defaultType, backing->type);
    } else {
        if (backing == backings.end()) {
            Warning("Value `%s' for variable `%s' is not valid.\n", chosen.c_str(),
                    typeKey.c_str());
            if (unknown == VmdbVmCfgUnknownType::HasNoBacking) {
                return VmdbVmCfgSetString(transfer, hostif, "");
            }
            backing = backings.begin();
        }
        VMDB_TRY(VmdbVmCfgSetString(transfer, hostif, backing->hostif));
    }
    return VmdbVmCfgMapRows(transfer, hostif + "/" + backing->hostif + "/", backing->rows,
                            device.key);
}
