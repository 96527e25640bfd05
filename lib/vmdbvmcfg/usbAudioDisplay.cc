#include "lib/vmdbvmcfg/usbAudioDisplay.h"

#include "lib/hwversion/hwversion.h"
#include "lib/vmdbvmcfg/deviceKind.h"

namespace {

using enum VmdbVmCfgType;

bool Has(const VmdbVmCfgTransfer* transfer, const char* option) {
    return HWVersion_IsAvailable(static_cast<uint32_t>(transfer->hwVersion), option);
}

// ---- USB controllers -------------------------------------------------------------------------

constexpr VmdbVmCfgEnumRow kPluginActions[] = {{"ask"}, {"guest"}, {"host"}};
constexpr VmdbVmCfgRow kUsb[] = {
    {"autoconnectDevices", "usb.generic.autoconnect", Bool, "1"},
    {"pluginAction", "usb.generic.pluginAction", Word, "ask", kPluginActions},
    {"uhci", "usb.uhci.present", Bool, "1", {}, VmdbVmCfgWay::ReadOnly},
    {"allowHID", "usb.generic.allowHID", Bool},
    {"ehci", "ehci.present", Bool},
    {"pciSlotNumber", "usb.pciSlotNumber", Int, "-1"},
    {"ehciPciSlotNumber", "ehci.pciSlotNumber", Int, "-1"},
};
constexpr VmdbVmCfgRow kXhci[] = {{"pciSlotNumber", "usb_xhci.pciSlotNumber", Int, "-1"}};

// ---- Sound card ------------------------------------------------------------------------------

constexpr VmdbVmCfgRow kAudio[] = {
    {"pciSlotNumber", "sound.pciSlotNumber", Int, "-1"},
    {"echoCancellation", "sound.enableAEC", Bool},
};
constexpr const char* kHostSound = "/dev/dsp";
constexpr const char* kAnyHostSound = "-1";  // "sound.fileName" then says that any will do

constexpr VmdbVmCfgEnumRow kEmulations[] = {{"es1371"}, {"hdaudio"}, {nullptr, "sb16"}};

VmdbError ReadEmulation(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    CfgView* const view = transfer->view;
    const char* const usual = Has(transfer, "sound.useES1371") ? "es1371" : "sb16";
    const std::string emulation = VmdbVmCfgValueOf(*VmdbVmCfgFindWord(
        kEmulations, view->NotSet("sound.virtualDev")
                         ? usual
                         : view->GetString("es1371", "sound.virtualDev").value_or("es1371")));
    VMDB_TRY(VmdbVmCfgSetString(transfer, device.classNode + "emulation", emulation));
    const std::string node = device.classNode + "emulation/" + emulation + "/";
    const std::string host = emulation == "sb16"
                                 ? view->GetString(kHostSound, "sound.device").value_or("")
                                 : view->GetString(nullptr, "sound.fileName").value_or(kHostSound);
    const bool autodetect =
        view->GetBool(false, "sound.autodetect") || (emulation != "sb16" && host == kAnyHostSound);
    VMDB_TRY(VmdbVmCfgSetString(transfer, node + "hostdev", host));
    return VmdbVmCfgSetBool(transfer, node + "autodetect", autodetect);
}

VmdbError WriteEmulation(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    std::string emulation;
    std::string host;
    bool autodetect;
    VMDB_TRY(Vmdb_Get(transfer->vmdb, device.classNode + "emulation", &emulation));
    if (emulation.empty()) {
        return VMDB_SUCCESS;
    }
    const std::string node = device.classNode + "emulation/" + emulation + "/";
    VMDB_TRY(Vmdb_GetBool(transfer->vmdb, node + "autodetect", &autodetect));
    VMDB_TRY(Vmdb_Get(transfer->vmdb, node + "hostdev", &host));
    VmdbVmCfgWriteStringValue(transfer, "sound.virtualDev", "es1371", emulation);
    if (emulation == "sb16") {
        if (autodetect) {
            VmdbVmCfgWriteIntValue(transfer, "sound.deviceNr", -1, -1);
        }
        if (autodetect || !host.empty()) {
            VmdbVmCfgWriteStringValue(transfer, "sound.device", kHostSound,
                                      autodetect ? kHostSound : host);
        }
    } else if (autodetect) {
        VmdbVmCfgWriteStringValue(transfer, "sound.fileName", nullptr, kAnyHostSound);
    } else if (host == kHostSound) {
        VmdbVmCfgUnset(transfer, "sound.fileName");
    } else if (!host.empty()) {
        VmdbVmCfgWriteStringValue(transfer, "sound.fileName", nullptr, host);
    }
    VmdbVmCfgWriteBoolValue(transfer, "sound.autodetect", false, autodetect);
    return VMDB_SUCCESS;
}

VmdbError MapEmulation(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    return transfer->writes ? WriteEmulation(transfer, device) : ReadEmulation(transfer, device);
}

// ---- Display ---------------------------------------------------------------------------------

constexpr VmdbVmCfgEnumRow kRenderers[] = {{"automatic"}, {"hardware"}, {"software"}};
constexpr VmdbVmCfgRow kDisplay[] = {
    {"autodetect", "svga.autodetect", Bool, "1"},
    {"accel3D", "mks.enable3d", Bool},
    {"use3dRenderer", "mks.use3dRenderer", Word, "automatic", kRenderers},
    {"graphicsMemoryKB", "svga.graphicsMemoryKB", Int, "262144"},
};
// The host's displays decide these while they are detected.
constexpr VmdbVmCfgRow kDisplaySize[] = {
    {"numDisplays", "svga.numDisplays", Int, "1"},
    {"maxWidth", "svga.maxWidth", Int, "2560"},
    {"maxHeight", "svga.maxHeight", Int, "1600"},
};

VmdbError MapDisplaySize(VmdbVmCfgTransfer* transfer, const VmdbVmCfgDevice& device) {
    if (transfer->writes) {
        bool autodetect;
        VMDB_TRY(Vmdb_GetBool(transfer->vmdb, device.classNode + "autodetect", &autodetect));
        if (autodetect) {
            return VMDB_SUCCESS;
        }
    }
    return VmdbVmCfgMapRows(transfer, device.classNode, kDisplaySize);
}

}  // namespace

VmdbError VmdbVmCfgMapUsbCtlr(VmdbVmCfgTransfer* transfer) {
    // Version 3 has the controller unless the configuration denies it. What a client has seen or
    // removed is then written down, so that it outlives an upgrade.
    const bool isImplied = Has(transfer, "usb.available") && !Has(transfer, "usb.notAlwaysPresent");
    if (transfer->writes) {
        const VmdbVmCfgDevRecord* record =
            VmdbVmCfgDevIndexLookup(transfer->devices, "usbCtlr", {}, {});
        const bool present = record != nullptr && record->present;
        if (isImplied && transfer->view->NotSet("usb.present") && transfer->rehearsed == nullptr) {
            transfer->view->SetBool(present, "usb.present");
            transfer->changed = true;
        }
        if (!present) {
            VmdbVmCfgWriteBoolValue(transfer, "ehci.present", false, false);
        }
    }
    return VmdbVmCfgMapDevices(transfer, {.className = "usbCtlr",
                                          .key = "usb",
                                          .name = "USB Controller",
                                          .order = 60001,
                                          .rows = kUsb,
                                          .presentByDefault = isImplied});
}

VmdbError VmdbVmCfgMapXhciCtlr(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "xhciCtlr",
                                          .key = "usb_xhci",
                                          .name = "xHCI Controller",
                                          .order = 200001,
                                          .rows = kXhci});
}

VmdbError VmdbVmCfgMapAudio(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "audio",
                                          .key = "sound",
                                          .name = "Audio",
                                          .order = 70001,
                                          .media = VmdbVmCfgMedia::Removable,
                                          .rows = kAudio,
                                          .mapMore = MapEmulation});
}

VmdbError VmdbVmCfgMapSVGA(VmdbVmCfgTransfer* transfer) {
    return VmdbVmCfgMapDevices(transfer, {.className = "svga",
                                          .key = "svga",
                                          .name = "Display",
                                          .order = 120001,
                                          .rows = kDisplay,
                                          .mapMore = MapDisplaySize,
                                          .isAlwaysThere = true});
}
