#include "mks/x11/mksXInput.h"

#include <memory>
#include <string_view>
#include <vector>

#include "lib/log/log.h"
#include "mks/main/mks.h"

namespace {

constexpr XEventClass kAnyDevice = 0x10000;

struct Device {
    XDevice* handle;
    int use;  // IsXExtensionKeyboard or IsXExtensionPointer
};

struct XInput {
    std::vector<Device> devices;
    int presenceEvent = -1;
};
std::unique_ptr<XInput> xinput;  // null while there is none

const char* NameUse(int use) {
    switch (use) {
        case IsXPointer:
            return "XPointer.";
        case IsXKeyboard:
            return "XKeyboard.";
        case IsXExtensionDevice:
            return "XExtensionDevice.";
        case IsXExtensionKeyboard:
            return "XExtensionKeyboard.";
        case IsXExtensionPointer:
            return "XExtensionPointer.";
        default:
            return "Unknown class.";
    }
}

void LogKind(std::string_view name) {
    const auto has = [&](const char* word) { return name.find(word) != name.npos; };
    if (has("TouchPad") && (has("ALPS") || has("Synaptics"))) {
        Log("Touchpad device found %s.\n", name.data());
    }
    if (has("IBM TrackPoint") || has("DualPoint Stick")) {
        Log("Trackpoint device found %s.\n", name.data());
    }
}

void OpenDevice(Display* display, const XDeviceInfo& info) {
    XDevice* const handle = MKSXlib_XOpenDevice(display, info.id);
    if (handle == nullptr) {
        Warning("unable to open device %s\n", info.name);
        return;
    }
    MKS_Log(2, "Open device %s\n", info.name);
    LogKind(info.name);
    xinput->devices.push_back({handle, info.use});
}

void CloseDevices(Display* display) {
    for (const Device& device : xinput->devices) {
        MKSXlib_XCloseDevice(display, device.handle);
    }
    xinput->devices.clear();
}

void FindDevices(Display* display) {
    CloseDevices(display);
    int count = 0;
    XDeviceInfo* const devices = MKSXlib_XListInputDevices(display, &count);
    for (int i = 0; i < count; i++) {
        const XDeviceInfo& info = devices[i];
        MKS_Log(2, "XInput device: %s, id=%lu use=%s\n", info.name, info.id, NameUse(info.use));
        if (info.use == IsXExtensionKeyboard || info.use == IsXExtensionPointer) {
            OpenDevice(display, info);
        }
    }
    if (xinput->devices.empty()) {
        Log("XInput does not have any extension device found.\n");
    }
    if (devices != nullptr) {
        MKSXlib_XFreeDeviceList(devices);
    }
}

bool HasVersion(Display* display) {
    XExtensionVersion* const version = MKSXlib_XGetExtensionVersion(display, INAME);
    if (version == nullptr || version == reinterpret_cast<XExtensionVersion*>(NoSuchExtension)) {
        return false;
    }
    const bool isEnough =
        version->present && (version->major_version > 1 || version->minor_version > 3);
    Log("MKSXInput: XI major version %d, minor version %d\n", version->major_version,
        version->minor_version);
    MKSXlib_XFree(version);
    return isEnough;
}

bool Start(Display* display, Window rootWindow) {
    if (mks.config.xinfoNoXInput) {
        Log("MKSXInput: XInput disabled by config option.\n");
        return false;
    }
    if (!HasVersion(display)) {
        Log("MKSXInput: XInput failed version check.\n");
        return false;
    }
    FindDevices(display);
    if (xinput->devices.empty()) {
        return false;
    }
    xinput->presenceEvent = MKSXlib_DevicePresenceNotifyEvent(display);
    XEventClass presence = kAnyDevice | _devicePresence;
    MKSXlib_XSelectExtensionEvent(display, rootWindow, &presence, 1);
    return true;
}

void ReleaseKey(Display* display, const Device& device, unsigned keycode) {
    MKSXlib_XTestFakeDeviceKeyEvent(display, device.handle, keycode, kXFalse, nullptr, 0,
                                    CurrentTime);
}

void ReleaseKeys(Display* display, const Device& device) {
    XDeviceState* const state = MKSXlib_XQueryDeviceState(display, device.handle);
    if (state == nullptr) {
        return;
    }
    const XInputClass* part = state->data;
    for (int i = 0; i < state->num_classes; i++) {
        if (part->c_class == KeyClass) {
            const auto* keys = reinterpret_cast<const XKeyState*>(part);
            for (int keycode = 0; keycode < 8 * static_cast<int>(sizeof keys->keys); keycode++) {
                if (keys->keys[keycode / 8] >> (keycode % 8) & 1) {
                    ReleaseKey(display, device, keycode);
                }
            }
        }
        part = reinterpret_cast<const XInputClass*>(reinterpret_cast<const char*>(part) +
                                                    part->length);
    }
    MKSXlib_XFreeDeviceState(state);
}

template <typename Visit>
void ForEachKeyboard(Visit visit) {
    if (xinput != nullptr) {
        for (const Device& device : xinput->devices) {
            if (device.use == IsXExtensionKeyboard) {
                visit(device);
            }
        }
    }
}

}  // namespace

void MKSXInput_Init(Display* display, Window rootWindow) {
    xinput = std::make_unique<XInput>();
    if (!Start(display, rootWindow)) {
        Log("MKSXInput: XInput will be disabled.\n");
        xinput.reset();
    }
}

void MKSXInput_Exit(Display* display) {
    if (xinput != nullptr) {
        CloseDevices(display);
        xinput.reset();
    }
}

bool MKSXInput_IsActive() { return xinput != nullptr; }

bool MKSXInput_HandlePresence(Display* display, const XEvent& event) {
    if (xinput == nullptr || event.type != xinput->presenceEvent) {
        return false;
    }
    FindDevices(display);
    return true;
}

void MKSXInput_ReleaseKeys(Display* display) {
    ForEachKeyboard([&](const Device& device) { ReleaseKeys(display, device); });
}

void MKSXInput_ReleaseKey(Display* display, uint32_t keycode) {
    ForEachKeyboard([&](const Device& device) { ReleaseKey(display, device, keycode); });
}
