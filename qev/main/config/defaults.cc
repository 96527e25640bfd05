// The defaults of the most common devices and of the user interface.
//
// They are registered before the machine's file is read, so that every module which asks for one of
// these keys later works with the same default, whatever it passes itself. Booleans and missing
// texts aren't recorded, but what the files of the host say for these keys is converted here.
#include <span>
#include <string>
#include <string_view>

#include "lib/moduleTable/moduleRows.h"
#include "lib/string/strUtil.h"
#include "qev/main/config/configLayers.h"

namespace {

struct Default {
    const char* key;  // below the device's name, where the table is one of devices
    DictionaryValueType type;
    int32_t number;    // Bool and Int32
    const char* text;  // String
};

constexpr Default Bool(const char* key, bool value) {
    return {key, DictionaryValueType::Bool, value, nullptr};
}
constexpr Default Int32(const char* key, int32_t value) {
    return {key, DictionaryValueType::Int32, value, nullptr};
}
constexpr Default String(const char* key, const char* value) {
    return {key, DictionaryValueType::String, 0, value};
}

constexpr Default kDisk[] = {
    String(".deviceType", "disk"),  // the only one that is recorded
    Bool(".present", false),
    String(".fileName", nullptr),
    Bool(".autodetect", false),
};

constexpr Default kScsiController[] = {
    Bool(".present", false),
};

constexpr Default kFloppies[] = {
    Bool("floppy0.present", true),        String("floppy0.fileName", "/dev/fd0"),
    Bool("floppy0.startConnected", true), Bool("floppy0.autodetect", false),
    Bool("floppy1.present", false),       String("floppy1.fileName", "/dev/fd1"),
    Bool("floppy1.startConnected", true), Bool("floppy1.autodetect", false),
};

constexpr Default kEthernet[] = {
    Bool(".present", false),
    String(".connectionType", "bridged"),
    String(".vnet", ""),
};

constexpr Default kParallelPort[] = {
    Bool(".present", false),    Bool(".devicePresent", false), String(".fileType", "device"),
    String(".fileName", ""),    Bool(".bidirectional", true),  Bool(".startConnected", true),
    Bool(".autodetect", false),
};

constexpr Default kSerialPort[] = {
    Bool(".present", false),       String(".fileType", "device"), String(".fileName", ""),
    Bool(".startConnected", true), Bool(".autodetect", false),
};

constexpr Default kOthers[] = {
    Bool("sound.present", false),
    String("sound.device", "/dev/dsp"),
    Bool("sound.startConnected", true),
    Int32("memsize", 32),
    Bool("gui.controlShiftAlt", false),
    Bool("gui.fullScreenAtPowerOn", false),
    String("gui.viewModeAtPowerOn", "windowed"),
    Bool("logging", true),
    String("qev.buildType", "default"),
    String("redologdir", nullptr),
};

void Register(std::span<const Default> rows, const std::string& device = "") {
    for (const Default& row : rows) {
        DictionaryValue value = DictionaryValue::String(row.text);
        value.type = row.type;
        value.number = row.number;
        ConfigDB_Get(value, ConfigLayer::Code, device + row.key);
    }
}

void Register(std::span<const Default> rows, const char* device, int count) {
    for (int number = 0; number < count; number++) {
        Register(rows, device + std::to_string(number));
    }
}

bool IsAnyKeySet(std::string_view prefix) {
    bool isSet = false;
    ConfigDB_IterateLayers([&](const std::string& name, const auto&, const auto&, int) {
        isSet = StrUtil_StartsWithNoCase(name, prefix);
        return !isSet;
    });
    return isSet;
}

// Most of the thousand disks that there may be have no settings. Then only what is recorded counts.
void RegisterScsiDisks() {
    const std::span<const Default> rows =
        std::span(kDisk).first(IsAnyKeySet("scsi") ? std::size(kDisk) : 1);
    for (int controller = 0; controller < 4; controller++) {
        const std::string bus = "scsi" + std::to_string(controller) + ":";
        Register(rows, bus.c_str(), 255);
    }
}

bool Defaults_Init() {
    Register(kDisk, "ide0:", 2);
    Register(kDisk, "ide1:", 2);
    Register(kScsiController, "scsi", 4);
    RegisterScsiDisks();
    Register(kFloppies);
    Register(kEthernet, "ethernet", 10);
    Register(kParallelPort, "parallel", 4);
    Register(kSerialPort, "serial", 4);
    Register(kOthers);
    return true;
}

// Everything is registered early.
bool DefaultsLate_Init() { return true; }

}  // namespace

INIT_ROW(9, "Defaults", Defaults_Init, nullptr);
INIT_ROW(27, "DefaultsLate", DefaultsLate_Init, nullptr);
