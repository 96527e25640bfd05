#include "lib/hwversion/hwversion.h"

#include <gtest/gtest.h>

#include "lib/dict/dictionary.h"
#include "lib/log/capturedLog.h"

namespace {

constexpr int32_t kHosted = ADAPTER_PRODUCT_HOSTED;
constexpr int32_t kBareMetal = ADAPTER_PRODUCT_BARE_METAL;
constexpr int32_t kAny = HWVERSION_ANY_PRODUCT;

DictionaryPtr Parse(const std::string& text) {
    DictionaryPtr dict = Dictionary_Create();
    EXPECT_TRUE(Dictionary_LoadFromBuffer(dict.get(), text, DictionaryKeep::Nothing));
    return dict;
}

std::string ToText(Dictionary* dict) {
    std::string text;
    Dictionary_Iterate(
        dict,
        [&](const std::string& name, const std::string& value, int) {
            text += name + "=" + value + "\n";
            return true;
        },
        false);
    return text;
}

// "KEY:STATUS", with a "!" where the user isn't told.
std::string ToText(const std::vector<HWVersionDevice>& devices) {
    std::string text;
    for (const HWVersionDevice& device : devices) {
        text += (text.empty() ? "" : " ") + device.key + ":" +
                std::to_string(static_cast<int>(device.status)) + (device.report ? "" : "!");
    }
    return text;
}

}  // namespace

TEST(HWVersion, AnswersOptions) {
    const struct {
        uint32_t version;
        int32_t products;
        const char* option;
        bool expected;
    } kCases[] = {
        {7, kAny, "cpu.allow4", true},
        {1, kAny, "cpu.allow4", true},
        {1, kHosted, "cpu.allow4", false},
        {17, kHosted, "CPU.ALLOWMAX", true},
        {16, kHosted, "cpu.allowMax", false},
        {4, kHosted, "mainMem.save.vmem", true},
        {4, kAny, "mainMem.save.vmem", false},
        {11, kAny, "mainMem.save.vmem", true},
        {17, kHosted, "tools.VUsbInstall", true},
        {17, kBareMetal, "tools.VUsbInstall", false},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(HWVersion_IsSupported(row.version, row.products, row.option), row.expected)
            << row.version << " " << row.products << " " << row.option;
    }
    EXPECT_FALSE(HWVersion_IsSupported(17, kAny, "no.such"));
    EXPECT_NE(capturedLog.find("HWVersion: HWVersion: No table entry for option: no.such\n"),
              std::string::npos);
}

TEST(HWVersion, LimitsProcessorsAndMemory) {
    const struct {
        uint32_t version;
        int32_t products;
        uint32_t vcpus;
        uint32_t memoryMB;
    } kCases[] = {
        {1, kHosted, 1, 3600},        {3, kHosted, 1, 3600},       {3, kBareMetal, 4, 16384},
        {6, kHosted, 2, 8192},        {7, kHosted, 8, 32768},      {8, kHosted, 32, 1035264},
        {10, kHosted, 64, 1035264},   {12, kHosted, 128, 4177920}, {16, kHosted, 128, 6275072},
        {17, kHosted, 2048, 8372224},
    };
    for (const auto& row : kCases) {
        EXPECT_EQ(HWVersion_GetMaxVCPUs(row.version, row.products), row.vcpus) << row.version;
        EXPECT_EQ(HWVersion_GetMaxMemoryMB(row.version, row.products), row.memoryMB) << row.version;
    }
}

TEST(HWVersion, FindsUnsupportedDevices) {
    const struct {
        const char* what;
        const char* config;
        uint32_t current;
        uint32_t target;
        const char* expected;
    } kCases[] = {
        {"nothing to lose",
         "ethernet0.present=TRUE\nscsi0.present=TRUE\nscsi0.virtualDev=lsilogic\n"
         "ide1:0.present=TRUE\nide1:0.deviceType=cdrom-image",
         16, 4, ""},
        {"fourth network adapter", "ethernet3.present=TRUE", 16, 5, "ethernet3.present:1"},
        {"later adapter types",
         "scsi0.present=TRUE\nscsi0.virtualDev=PVSCSI\nethernet0.present=TRUE\n"
         "ethernet0.virtualDev=e1000e\nsound.present=TRUE\nsound.virtualDev=what",
         16, 6, "scsi0.present:1 ethernet0.present:1 sound.present:1"},
        {"an adapter with its children", "sata0.present=TRUE\nsata0:1.present=TRUE", 16, 9,
         "sata0.present:1 sata0:1.present:1"},
        {"a child alone", "usb.present=TRUE\nusb:0.present=TRUE\nusb:0.deviceType=video", 16, 10,
         "usb:0.present:2"},
        {"memory modules are of no type", "nvdimm0.present=TRUE\nnvdimm0:0.present=TRUE", 14, 16,
         ""},
        {"before there were bridges",
         "pciBridge0.present=TRUE\nehci.present=TRUE\nvmci0.present=TRUE\nvmi.present=TRUE", 16, 5,
         "pciBridge0.present:1 ehci.present:1 vmci0.present:1"},
        {"settings",
         "vcpu.hotadd=TRUE\nmem.hotadd=FALSE\nvmi.present=TRUE\nnamespaceMgr.dbFile=x.db\n"
         "svga.numDisplays=2\nsvga.maxWidth=800\nserial1.present=TRUE\nserial1.fileType=thinprint\n"
         "serial4.present=TRUE\nvpmc.enable=TRUE",
         16, 4,
         "serial1.present:2 vcpu.hotadd:2 vmi.present:1 namespaceMgr.present:2 svga.numDisplays:2 "
         "svga.maxWidth:2 serial4.present:1 vpmc.enable:0"},
        {"xHCI ports change their numbers",
         "usb_xhci.present=TRUE\nusb_xhci:4.present=TRUE\nusb_xhci:4.deviceType=hid", 16, 10,
         "usb_xhci:4.present:0!"},
        {"unless they are set",
         "usb_xhci.present=TRUE\nusb_xhci.numPorts=8\nusb_xhci:4.present=TRUE\n"
         "usb_xhci:4.deviceType=hid",
         16, 10, ""},
        {"a guest whose driver needs a later xHCI",
         "guestOS=windows9-64\nusb_xhci.present=TRUE\nusb_xhci:4.present=TRUE", 16, 10,
         "usb_xhci.present:1 usb_xhci:4.present:1!"},
        {"the same by its hint", "hint.guestOS=windows7\nusb_xhci.present=TRUE", 16, 11,
         "usb_xhci.present:1"},
    };
    for (const auto& row : kCases) {
        const DictionaryPtr dict = Parse(row.config);
        EXPECT_EQ(
            ToText(HWVersion_GetUnsupportedDevices(dict.get(), row.current, row.target, kAny)),
            row.expected)
            << row.what;
    }
}

TEST(HWVersion, DisablesDevices) {
    const DictionaryPtr dict = Parse(
        "ethernet3.present=TRUE\nsvga.autodetect=TRUE\nnumvcpus=8\nusb_xhci:4.present=TRUE\n"
        "usb_xhci:4.deviceType=hid\nusb_xhci:4.port=4\nusb_xhci:4.parent=-1\nusb_xhci:4.speed=2\n"
        "usb_xhci:5.port=5\nmem.hotadd=TRUE");
    HWVersion_DisableUnsupportedDevices(
        dict.get(), {{"ethernet3.present", HWVersionDeviceStatus::AdapterNotSupported},
                     {"svga.autodetect", HWVersionDeviceStatus::BackendNotSupported},
                     {"numvcpus", HWVersionDeviceStatus::Other},
                     {"usb_xhci:4.present", HWVersionDeviceStatus::Other},
                     {"mem.hotadd", HWVersionDeviceStatus::Other, false},
                     {"namespaceMgr.present", HWVersionDeviceStatus::BackendNotSupported}});
    EXPECT_EQ(ToText(dict.get()), "ethernet3.present=FALSE\nusb_xhci:5.port=5\nmem.hotadd=TRUE\n");
    EXPECT_NE(capturedLog.find("HWVersion: Option 'namespaceMgr.present' is not present in the "
                               "dictionary.\n"),
              std::string::npos);
}

TEST(HWVersion, FindsAndAppliesUpgradeChanges) {
    const struct {
        const char* what;
        const char* config;
        uint32_t current;
        uint32_t target;
        const char* descriptions;
        const char* result;
    } kCases[] = {
        {"to 6", "usb.present=TRUE\npciBridge0.virtualDev=x", 4, 6, "pciBridge0,ehci,",
         "usb.present=TRUE\npciBridge0.present=TRUE\nehci.present=TRUE\n"},
        {"to 6, with the controller that version 3 has anyway", "pciBridge0.present=TRUE", 3, 6,
         "ehci,", "pciBridge0.present=TRUE\nusb.present=TRUE\nehci.present=TRUE\n"},
        {"to 7",
         "guestOS=solaris10\npciBridge4.present=TRUE\npciBridge5.present=TRUE\n"
         "pciBridge6.present=TRUE\n",
         6, 7, "pciBridge7,VMCI,LSILogic compatibility,",
         "guestOS=solaris10\npciBridge4.present=TRUE\npciBridge5.present=TRUE\n"
         "pciBridge6.present=TRUE\npciBridge7.present=TRUE\npciBridge7.virtualDev=pcieRootPort\n"
         "pciBridge7.pciSlotNumber=24\npciBridge7.functions=8\nvmci0.present=TRUE\n"
         "lsilogic.useSubsysID=FALSE\n"},
        {"to 8", "guestOS=winVista\nsound.present=TRUE\nsound.virtualDev=es1371", 7, 8,
         "HPET,Virtual Bluetooth,HDAudio,",
         "guestOS=winVista\nsound.present=TRUE\nsound.virtualDev=hdaudio\nhpet0.present=TRUE\n"
         "usb.vbluetooth.startConnected=TRUE\n"},
        {"to 16",
         "guestOS=windows8\nsensor.accelerometer=a\nsensor.ambientLight=a\nsensor.compass=a\n"
         "sensor.gyrometer=a\nsensor.inclinometer=a\nsensor.location=a",
         9, 16,
         "Virtual Orientation Sensor,SMBIOS compatibility,Zorvan Pointing Device compatibility,"
         "Vorivi3 compatibility,",
         "guestOS=windows8\nsensor.accelerometer=a\nsensor.ambientLight=a\nsensor.compass=a\n"
         "sensor.gyrometer=a\nsensor.inclinometer=a\nsensor.location=a\n"
         "sensor.orientation=pass-through\nacpi.smbiosVersion2.7=FALSE\nacpi.mouseZRV0003=FALSE\n"
         "vorivi3.serialNumberV2=FALSE\n"},
        {"down", "guestOS=windows8", 16, 4, "", "guestOS=windows8\n"},
    };
    for (const auto& row : kCases) {
        SCOPED_TRACE(row.what);
        const DictionaryPtr dict = Parse(row.config);
        const auto changes =
            HWVersion_GetUpgradeChanges(dict.get(), row.current, row.target, kHosted);
        std::string descriptions;
        for (const HWVersionChange& change : changes) {
            descriptions += change.description + ",";
        }
        EXPECT_EQ(descriptions, row.descriptions);
        HWVersion_ApplyUpgradeChanges(dict.get(), changes);
        EXPECT_EQ(ToText(dict.get()), row.result);
    }
}
