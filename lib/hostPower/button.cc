#include "lib/hostPower/button.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/hostPower/acpid.h"
#include "lib/lock/userLock.h"
#include "lib/log/log.h"
#include "lib/misc/posix.h"

namespace {

struct ButtonBackend {
    Acpid acpid{"Button"};
    Descriptor lidFile;  // may be missing
};

// "buttonLock" guards both.
MXUserRecLock* lockSlot = nullptr;
bool initialised = false;
std::unique_ptr<ButtonBackend> backend;  // null: no events, and the lid is open

MXUserRecLock* ButtonLock() {
    return MXUser_GetOrCreateRecLock(&lockSlot, "buttonLock", 0xf0000000);
}

// The state file of the host's lid, of which some hosts list several.
Descriptor OpenLidFile(const std::string& acpiDirectory) {
    const std::string lids = acpiDirectory + "/button/lid";
    std::vector<std::string> names = File_ListDirectory(lids).value_or(std::vector<std::string>());
    std::ranges::sort(names);
    std::string found;
    for (const std::string& name : names) {
        const std::string path = lids + "/" + name + "/state";
        if ((found.empty() || name == "LID") && File_Exists(path)) {
            found = path;
        }
    }
    if (found.empty()) {
        return {};
    }
    Descriptor file(Posix_Open(found, O_RDONLY | O_CLOEXEC));
    if (!file) {
        Log("%s: Can't open '%s'.\n", "ButtonGetDriver", found.c_str());
    }
    return file;
}

std::unique_ptr<ButtonBackend> ButtonAcpidConnect() {
    const std::string directory =
        ConfigDB_GetString("/proc", "button.procDir").value_or("") + "/acpi";
    auto connected = std::make_unique<ButtonBackend>();
    if (!File_IsDirectory(directory) ||
        !connected->acpid.Connect(
            ConfigDB_GetString(kAcpidDefaultSocket, "button.acpidSocketName").value_or(""))) {
        return {};
    }
    connected->lidFile = OpenLidFile(directory);
    return connected;
}

ButtonEvent Translate(const AcpidEvent& event) {
    static constexpr struct {
        std::string_view deviceClass;
        uint64_t type;
        ButtonEvent event;
    } kEvents[] = {
        {"button/sleep", ACPID_STATUS_CHANGED, ButtonEvent::Sleep},
        {"button/power", ACPID_STATUS_CHANGED, ButtonEvent::Power},
        {"button/lid", ACPID_STATUS_CHANGED, ButtonEvent::Lid},
        {"video", 0x86, ButtonEvent::BrightnessUp},
        {"video", 0x87, ButtonEvent::BrightnessDown},
        {"video", 0x80, ButtonEvent::SwitchDisplay},
    };
    for (const auto& row : kEvents) {
        if (event.deviceClass == row.deviceClass && event.type == row.type) {
            return row.event;
        }
    }
    return ButtonEvent::None;
}

bool ButtonAcpiQueryLid(int lidFile) {
    if (lseek(lidFile, 0, SEEK_SET) != 0) {
        Log("%s: Seek on lid file failed.\n", __func__);
        return true;
    }
    char buffer[64];
    const ssize_t length = read(lidFile, buffer, sizeof buffer);
    const std::string_view state(buffer, static_cast<size_t>(std::max<ssize_t>(length, 0)));
    if (state.starts_with("state:      closed")) {
        return false;
    }
    if (!state.starts_with("state:      open")) {
        Log("%s: Can't determine lid state, assuming lid is open\n", __func__);
    }
    return true;
}

}  // namespace

void Button_Init() {
    const RecLockScope lock(ButtonLock());
    if (!initialised) {
        initialised = true;
        if (ConfigDB_GetBool(false, "chipset.useHotButtons")) {
            backend = ButtonAcpidConnect();
        }
    }
}

void Button_Exit() {
    backend.reset();
    initialised = false;
    MXUser_DestroyRecLock(std::exchange(lockSlot, nullptr));
}

ButtonEvent Button_GetEvent() {
    const RecLockScope lock(ButtonLock());
    Button_Init();
    ButtonEvent event = ButtonEvent::None;
    while (backend != nullptr && event == ButtonEvent::None) {
        const auto next = backend->acpid.Next();
        if (!next) {
            break;
        }
        event = Translate(*next);
    }
    return event;
}

bool Button_QueryLid() {
    const RecLockScope lock(ButtonLock());
    Button_Init();
    return backend == nullptr || !backend->lidFile || ButtonAcpiQueryLid(backend->lidFile.Get());
}
