#include "management/automation/hotPlugCommands.h"

#include <gtest/gtest.h>

#include <map>

#include "lib/mirraneMsg/jolProperties.h"
#include "lib/pollDefault/pollDefault.h"
#include "lib/user/msg.h"
#include "qev/main/config/configLayers.h"

static std::string plugged;  // "+NAME KEY=VALUE ..." or "-NAME"
static int result;

void Devices_HotAdd(const std::string& name, DictionaryPtr settings, bool, HotPlugDoneFn done,
                    void* data) {
    plugged += "+" + name;
    std::map<std::string, std::string> sorted;
    Dictionary_Iterate(
        settings.get(),
        [&](const std::string& key, const std::string& value, int) {
            sorted[key] = value;
            return true;
        },
        false);
    for (const auto& [key, value] : sorted) {
        plugged += " " + key + "=" + value;
    }
    done(data, result, {});
}
void Devices_HotRemove(const std::string& name, HotPlugDoneFn done, void* data) {
    plugged += "-" + name;
    done(data, result, {});
}

namespace {

struct Number {
    int32_t id;
    int32_t value;
};
struct Text {
    int32_t id;
    const char* value;
};

class HotPlugCommands : public testing::Test {
  protected:
    void SetUp() override {
        PollDefault_Init();
        ConfigDB_InitDictionaries(ConfigManagedVM::Yes);
    }
    void TearDown() override {
        ConfigDB_Exit();
        Msg_Exit();
        Poll_Exit();
    }
    static JolPropertyList List(std::span<const Number> numbers, std::span<const Text> texts) {
        JolPropertyList list;
        for (const Number& number : numbers) {
            JolPropertyList_SetInteger(&list, number.id, number.value);
        }
        for (const Text& text : texts) {
            JolPropertyList_SetString(&list, text.id, text.value);
        }
        return list;
    }
};

int answers;
void Done(void*, int, const MsgList&) { ++answers; }

TEST_F(HotPlugCommands, AddDevicesAsDescribed) {
    for (int unit = 0; unit < 7; ++unit) {
        ConfigDB_SetBool(true, "scsi0:%d.present", unit);
    }
    ConfigDB_SetBool(true, "sound.present");
    ConfigDB_SetBool(true, "ethernet0.present");
    const struct {
        int32_t type;
        std::vector<Number> numbers;
        std::vector<Text> texts;
        int32_t backingType;
        std::vector<Text> backing;
        JolError error;
        const char* plugged;
        int32_t bus, unit;
    } cases[] = {
        // 7 is the controller itself.
        {JOL_DEVICE_DISK,
         {},
         {{JOL_PROPERTY_DISK_SHARES, "high"}},
         JOL_BACKING_FILE,
         {{JOL_PROPERTY_FILE_NAME, "a.vuvu"}},
         JOL_OK,
         "+scsi0:8 sched.scsi0:8.shares=high scsi0:8.deviceType=scsi-hardDisk "
         "scsi0:8.fileName=a.vuvu",
         0,
         8},
        {JOL_DEVICE_DISK,
         {{JOL_PROPERTY_ADAPTER, 12}, {JOL_PROPERTY_BUS, 2}},
         {},
         JOL_BACKING_HOST_DEVICE,
         {{JOL_PROPERTY_FILE_NAME, "raw"}, {JOL_PROPERTY_DISK_BACKING, "SCSI-passthru-rdm"}},
         JOL_OK,
         "+sata2:0 sata2:0.deviceType=scsi-hardDisk sata2:0.fileName=raw "
         "sata2:0.mode=persistent",
         2,
         0},
        {JOL_DEVICE_DISK, {}, {}, JOL_BACKING_FILE, {}, JOL_E_INVALID_ARG, "", -1, -1},
        {JOL_DEVICE_DISK, {{JOL_PROPERTY_ADAPTER, 5}}, {}, 0, {}, JOL_E_NOT_SUPPORTED, "", -1, -1},
        {JOL_DEVICE_DISK,
         {{JOL_PROPERTY_BUS, 0}, {JOL_PROPERTY_UNIT, 16}},
         {},
         0,
         {},
         JOL_E_INVALID_ARG,
         "",
         -1,
         -1},
        {JOL_DEVICE_CDROM,
         {{JOL_PROPERTY_BUS, 1}, {JOL_PROPERTY_UNIT, 3}},
         {},
         JOL_BACKING_FILE,
         {{JOL_PROPERTY_FILE_NAME, "a.iso"}},
         JOL_OK,
         "+scsi1:3 scsi1:3.clientDevice=FALSE scsi1:3.deviceType=cdrom-image "
         "scsi1:3.fileName=a.iso",
         1,
         3},
        {JOL_DEVICE_SOUND_ES1371, {}, {}, 0, {}, kNoFreeSlot, "", -1, -1},
        {JOL_DEVICE_NIC,
         {},
         {{JOL_PROPERTY_NIC_ADDRESS, "00:11"}, {JOL_PROPERTY_NIC_ADDRESS_TYPE, "Generated"}},
         JOL_BACKING_NETWORK,
         {{JOL_PROPERTY_CONNECTION_TYPE, "hostOnly"}},
         JOL_OK,
         "+ethernet1 ethernet1.addressType=Generated ethernet1.connectionType=hostonly "
         "ethernet1.dvs.switchId= ethernet1.generatedAddress=00:11",
         -1,
         1},
        {JOL_DEVICE_PCI_PASSTHRU, {{JOL_PROPERTY_UNIT, 16}}, {}, 0, {}, kNoFreeSlot, "", -1, -1},
        {JOL_DEVICE_USB_CONTROLLER, {}, {}, 0, {}, JOL_OK, "+usb", -1, -1},
        {99, {}, {}, 0, {}, JOL_E_NOT_SUPPORTED, "", -1, -1},
    };
    for (const auto& test : cases) {
        plugged.clear();
        answers = 0;
        VMAutomationSlot slot;
        EXPECT_EQ(VMAutomationHotAddDeviceImpl(test.type, List(test.numbers, test.texts),
                                               test.backingType, List({}, test.backing), Done,
                                               nullptr, &slot),
                  test.error)
            << &test - cases;
        EXPECT_EQ(plugged, test.plugged);
        EXPECT_EQ(std::pair(slot.bus, slot.unit), std::pair(test.bus, test.unit)) << &test - cases;
        EXPECT_EQ(answers, test.error == JOL_OK) << &test - cases;
    }
}

TEST_F(HotPlugCommands, ChangeUsbControllersInSteps) {
    const struct {
        bool usb, ehci;
        int wanted;  // EHCI: -1 not said
        JolError added;
        const char* afterAdd;
        JolError removed;
        const char* afterRemove;
    } cases[] = {
        {false, false, -1, JOL_OK, "+usb", kUsbHostNotPresent, ""},
        {false, false, 1, JOL_OK, "+usb+ehci", kUsbHostNotPresent, ""},
        {true, false, 1, JOL_OK, "+ehci", kUsbHostNotPresent, ""},
        {true, false, 0, kNoFreeSlot, "", JOL_OK, "-usb"},
        {true, true, -1, kNoFreeSlot, "", JOL_OK, "-ehci-usb"},
        {true, true, 1, kNoFreeSlot, "", JOL_OK, "-ehci-usb"},
        {true, true, 0, kNoFreeSlot, "", kUsbHostStays, ""},
    };
    for (const auto& test : cases) {
        ConfigDB_SetBool(test.usb, "usb.present");
        ConfigDB_SetBool(test.ehci, "ehci.present");
        JolPropertyList device;
        if (test.wanted >= 0) {
            JolPropertyList_SetBool(&device, JOL_PROPERTY_EHCI_ENABLED, test.wanted != 0);
        }
        VMAutomationSlot slot;
        plugged.clear();
        EXPECT_EQ(VMAutomationHotAddDeviceImpl(JOL_DEVICE_USB_CONTROLLER, device, 0, {}, Done,
                                               nullptr, &slot),
                  test.added)
            << &test - cases;
        EXPECT_EQ(plugged, test.afterAdd) << &test - cases;
        plugged.clear();
        EXPECT_EQ(VMAutomationHotRemoveDeviceImpl(JOL_DEVICE_USB_CONTROLLER, device, Done, nullptr),
                  test.removed)
            << &test - cases;
        EXPECT_EQ(plugged, test.afterRemove) << &test - cases;
    }
    // A step that fails is the last one.
    result = HOTPLUG_FAILED;
    answers = 0;
    plugged.clear();
    EXPECT_EQ(VMAutomationHotRemoveDeviceImpl(JOL_DEVICE_USB_CONTROLLER, {}, Done, nullptr),
              JOL_OK);
    EXPECT_EQ(plugged, "-ehci");
    EXPECT_EQ(answers, 1);
    result = HOTPLUG_DONE;
}

TEST_F(HotPlugCommands, NameWhatIsToGo) {
    const struct {
        int32_t type;
        std::vector<Number> numbers;
        JolError error;
        const char* plugged;
    } cases[] = {
        {JOL_DEVICE_PCI_PASSTHRU, {{JOL_PROPERTY_UNIT, 3}}, JOL_OK, "-pciPassthru3"},
        {JOL_DEVICE_SATA_CONTROLLER, {{JOL_PROPERTY_CONTROLLER, 1}}, JOL_OK, "-sata1"},
        {JOL_DEVICE_SATA_CONTROLLER, {{JOL_PROPERTY_CONTROLLER, 4}}, JOL_E_INVALID_ARG, ""},
        {JOL_DEVICE_NIC, {}, JOL_E_INVALID_ARG, ""},
        {JOL_DEVICE_CDROM,
         {{JOL_PROPERTY_ADAPTER, 12}, {JOL_PROPERTY_BUS, 0}, {JOL_PROPERTY_UNIT, 29}},
         JOL_OK,
         "-sata0:29"},
        {JOL_DEVICE_DISK, {{JOL_PROPERTY_BUS, 0}, {JOL_PROPERTY_UNIT, 16}}, JOL_E_INVALID_ARG, ""},
    };
    for (const auto& test : cases) {
        plugged.clear();
        EXPECT_EQ(VMAutomationHotRemoveDeviceImpl(test.type, List(test.numbers, {}), Done, nullptr),
                  test.error)
            << &test - cases;
        EXPECT_EQ(plugged, test.plugged) << &test - cases;
    }
}

}  // namespace
