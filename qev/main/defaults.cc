// The defaults of the most common devices and of the user interface.
//
// They are registered before the machine's file is read, so that every module which asks for one of
// these keys later works with the same default, whatever it passes itself.
#include <optional>
#include <string>

#include "lib/moduleTable/moduleRows.h"
#include "lib/string/str.h"
#include "qev/main/configDB.h"

namespace {

void Register(const std::string& prefix, const char* key, const DictionaryValue& value) {
    ConfigDB_Get(value, ConfigLayer::Code, prefix + key);
}

// Booleans and missing texts aren't recorded, but a value that a file has is converted here.
void RegisterDisk(const std::string& prefix) {
    Register(prefix, "present", DictionaryValue::Bool(false));
    Register(prefix, "deviceType", DictionaryValue::String("disk"));
    Register(prefix, "fileName", DictionaryValue::String(nullptr));
    Register(prefix, "autodetect", DictionaryValue::Bool(false));
}

void RegisterPort(const std::string& prefix) {
    Register(prefix, "present", DictionaryValue::Bool(false));
    Register(prefix, "fileType", DictionaryValue::String("device"));
    Register(prefix, "fileName", DictionaryValue::String(""));
    Register(prefix, "startConnected", DictionaryValue::Bool(true));
    Register(prefix, "autodetect", DictionaryValue::Bool(false));
}

bool Defaults_Init() {
    for (int bus = 0; bus < 2; bus++) {
        for (int unit = 0; unit < 2; unit++) {
            RegisterDisk(Str_AsprintfOrPanic("ide%d:%d.", bus, unit));
        }
    }
    for (int controller = 0; controller < 4; controller++) {
        Register(Str_AsprintfOrPanic("scsi%d.", controller), "present",
                 DictionaryValue::Bool(false));
        for (int target = 0; target < 255; target++) {
            RegisterDisk(Str_AsprintfOrPanic("scsi%d:%d.", controller, target));
        }
    }
    for (int drive = 0; drive < 2; drive++) {
        const std::string prefix = Str_AsprintfOrPanic("floppy%d.", drive);
        Register(prefix, "present", DictionaryValue::Bool(drive == 0));
        Register(prefix, "fileName", DictionaryValue::String(drive == 0 ? "/dev/fd0" : "/dev/fd1"));
        Register(prefix, "startConnected", DictionaryValue::Bool(true));
        Register(prefix, "autodetect", DictionaryValue::Bool(false));
    }
    for (int adapter = 0; adapter < 10; adapter++) {
        const std::string prefix = Str_AsprintfOrPanic("ethernet%d.", adapter);
        Register(prefix, "present", DictionaryValue::Bool(false));
        Register(prefix, "connectionType", DictionaryValue::String("bridged"));
        Register(prefix, "vnet", DictionaryValue::String(""));
    }
    for (int port = 0; port < 4; port++) {
        const std::string parallel = Str_AsprintfOrPanic("parallel%d.", port);
        RegisterPort(parallel);
        Register(parallel, "devicePresent", DictionaryValue::Bool(false));
        Register(parallel, "bidirectional", DictionaryValue::Bool(true));
        RegisterPort(Str_AsprintfOrPanic("serial%d.", port));
    }
    Register("", "sound.present", DictionaryValue::Bool(false));
    Register("", "sound.device", DictionaryValue::String("/dev/dsp"));
    Register("", "sound.startConnected", DictionaryValue::Bool(true));
    Register("", "memsize", DictionaryValue::Int32(32));
    Register("", "gui.controlShiftAlt", DictionaryValue::Bool(false));
    Register("", "gui.fullScreenAtPowerOn", DictionaryValue::Bool(false));
    Register("", "gui.viewModeAtPowerOn", DictionaryValue::String("windowed"));
    Register("", "logging", DictionaryValue::Bool(true));
    Register("", "qev.buildType", DictionaryValue::String("default"));
    Register("", "redologdir", DictionaryValue::String(nullptr));
    return true;
}

// Everything is registered early.
bool DefaultsLate_Init() { return true; }

}  // namespace

INIT_ROW(9, "Defaults", Defaults_Init, nullptr);
INIT_ROW(27, "DefaultsLate", DefaultsLate_Init, nullptr);
