// The defaults of the most common devices and of the user interface.
//
// They are registered before the machine's file is read, so that every module which asks for one of
// these keys later works with the same default, whatever it passes itself. Booleans and missing
// texts aren't recorded, but what the files of the host say for these keys is converted here.
#include <span>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "qev/main/configDB.h"

namespace {

struct Default {
    const char* keyFormat;  // with the numbers of the bus and the unit, where there are any
    DictionaryValueType type;
    int32_t number;    // Bool and Int32
    const char* text;  // String
};

constexpr Default Bool(const char* keyFormat, bool value) {
    return {keyFormat, DictionaryValueType::Bool, value, nullptr};
}
constexpr Default Int32(const char* keyFormat, int32_t value) {
    return {keyFormat, DictionaryValueType::Int32, value, nullptr};
}
constexpr Default String(const char* keyFormat, const char* value) {
    return {keyFormat, DictionaryValueType::String, 0, value};
}

constexpr Default kIdeUnit[] = {
    Bool("ide%d:%d.present", false),
    String("ide%d:%d.deviceType", "disk"),
    String("ide%d:%d.fileName", nullptr),
    Bool("ide%d:%d.autodetect", false),
};

constexpr Default kScsiController[] = {
    Bool("scsi%d.present", false),
};

constexpr Default kScsiUnit[] = {
    Bool("scsi%d:%d.present", false),
    String("scsi%d:%d.deviceType", "disk"),
    String("scsi%d:%d.fileName", nullptr),
    Bool("scsi%d:%d.autodetect", false),
};

constexpr Default kFloppies[] = {
    Bool("floppy0.present", true),        String("floppy0.fileName", "/dev/fd0"),
    Bool("floppy0.startConnected", true), Bool("floppy0.autodetect", false),
    Bool("floppy1.present", false),       String("floppy1.fileName", "/dev/fd1"),
    Bool("floppy1.startConnected", true), Bool("floppy1.autodetect", false),
};

constexpr Default kEthernet[] = {
    Bool("ethernet%d.present", false),
    String("ethernet%d.connectionType", "bridged"),
    String("ethernet%d.vnet", ""),
};

constexpr Default kPorts[] = {
    Bool("parallel%d.present", false),       Bool("parallel%d.devicePresent", false),
    String("parallel%d.fileType", "device"), String("parallel%d.fileName", ""),
    Bool("parallel%d.bidirectional", true),  Bool("parallel%d.startConnected", true),
    Bool("parallel%d.autodetect", false),    Bool("serial%d.present", false),
    String("serial%d.fileType", "device"),   String("serial%d.fileName", ""),
    Bool("serial%d.startConnected", true),   Bool("serial%d.autodetect", false),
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

void Register(std::span<const Default> defaults, int bus = 0, int unit = 0) {
    for (const Default& row : defaults) {
        char key[64];
        Str_Sprintf(key, sizeof key, row.keyFormat, bus, unit);
        DictionaryValue value = DictionaryValue::String(row.text);
        value.type = row.type;
        value.number = row.number;
        ConfigDB_Get(value, ConfigLayer::Code, key);
    }
}

bool Defaults_Init() {
    for (int bus = 0; bus < 2; bus++) {
        for (int unit = 0; unit < 2; unit++) {
            Register(kIdeUnit, bus, unit);
        }
    }
    for (int controller = 0; controller < 4; controller++) {
        Register(kScsiController, controller);
        for (int target = 0; target < 255; target++) {
            Register(kScsiUnit, controller, target);
        }
    }
    Register(kFloppies);
    for (int adapter = 0; adapter < 10; adapter++) {
        Register(kEthernet, adapter);
    }
    for (int port = 0; port < 4; port++) {
        Register(kPorts, port);
    }
    Register(kOthers);
    return true;
}

// Everything is registered early.
bool DefaultsLate_Init() { return true; }

}  // namespace

INIT_ROW(9, "Defaults", Defaults_Init, nullptr);
INIT_ROW(27, "DefaultsLate", DefaultsLate_Init, nullptr);
