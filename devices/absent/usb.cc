// Of USB, qev has a controller with a pointer that gives positions (devices/usb). These are the
// answers for the modules that would talk to other controllers and devices.
#include "qev/calls/usb.h"

#include "lib/user/msgList.h"
#include "qev/calls/keyboard.h"
#include "qev/main/config/configLayers.h"

namespace {

constexpr int kRemoteNotSupported = 8;

void Refuse(HotPlugDoneFn done, void* data) {
    if (done != nullptr) {
        done(data, HOTPLUG_FAILED, {});
    }
}

}  // namespace

void VUsb_HotAddDevice(const std::string&, DictionaryPtr, bool, HotPlugDoneFn done, void* data) {
    Refuse(done, data);
}

void VUsb_HotRemoveDevice(const std::string&, HotPlugDoneFn done, void* data) {
    Refuse(done, data);
}

bool VUsb_IsDeviceName(const std::string&) { return false; }

// What the machine's file says, so that the controller keeps its slot and the user is told.
bool VUsb_IsPresent() { return ConfigDB_GetBool(false, "usb.present"); }

bool VUsb_IsEnabled() { return false; }

bool UsbSensors_SetMode(int, int) { return false; }
bool UsbSensors_SetAccelerometer(double, double, double) { return false; }
bool UsbSensors_SetGyrometer(double, double, double) { return false; }
bool UsbSensors_SetCompass(double) { return false; }
bool UsbSensors_SetAmbientLight(double) { return false; }
bool UsbSensors_SetOrientation(double, double, double, double) { return false; }
bool UsbSensors_SetInclinometer(double, double, double) { return false; }
bool UsbSensors_SetLocation(double, double, double, double, double) { return false; }

void Usbg_NotifyAutoConnectEvent(int) {}

int RemoteUSB_HandleDescription(Device*, uint32_t, std::span<const uint8_t>) {
    return kRemoteNotSupported;
}

int RemoteUSB_HandleReconnect(Device*, uint32_t, std::span<const uint8_t>) {
    return kRemoteNotSupported;
}

// Keys go to the PS/2 keyboard.
bool VUsbKeyboard_IsReady() { return true; }
bool VUsbKeyboard_IsActive() { return false; }
void VUsbKeyboard_InsertKey(const MKSInputEvent&) {}
bool VUsbMouse_IsAbsolute() { return false; }
bool VUsbMouse_InsertEvent(const MKSInputEvent&, bool) { return false; }

// The backdoor's absolute pointer isn't there either.
bool VMMouse_IsEnabled() { return false; }
bool VMMouse_IsActive() { return false; }
