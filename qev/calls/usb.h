// Calls into the USB devices, for the layers below, which can't include the owner's own headers.
// Main thread, unless said otherwise.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/dict/dictionary.h"
#include "qev/main/device/hotPlug.h"

struct Device;

void VUsb_HotAddDevice(const std::string& name, DictionaryPtr settings, bool clean,
                       HotPlugDoneFn done, void* data);
void VUsb_HotRemoveDevice(const std::string& name, HotPlugDoneFn done, void* data);
bool VUsb_IsDeviceName(const std::string& name);
bool VUsb_IsPresent();  // the machine has the first USB controller
bool VUsb_IsEnabled();  // it works

// The sensors that the guest sees as USB devices: 0 accelerometer, 1 gyrometer, 2 compass, 3
// ambient light, 4 orientation, 5 inclinometer, 6 location. Modes: 0 disabled, 1 manual, 2 the
// host's own. The values are those of a sensor in manual mode. False when the device refuses.
bool UsbSensors_SetMode(int sensor, int mode);
bool UsbSensors_SetAccelerometer(double x, double y, double z);
bool UsbSensors_SetGyrometer(double x, double y, double z);
bool UsbSensors_SetCompass(double compensatedMagneticNorth);
bool UsbSensors_SetAmbientLight(double illuminance);
bool UsbSensors_SetOrientation(double a, double b, double c, double d);
bool UsbSensors_SetInclinometer(double x, double y, double z);
bool UsbSensors_SetLocation(double latitude, double longitude, double altitude,
                            double horizontalAccuracy, double verticalAccuracy);

enum UsbgAutoConnectEvent : int {
    USBG_INPUT_GRABBED = 100,  // new devices of the host go to the machine that has the input
    USBG_INPUT_UNGRABBED = 101,
    USBG_DIALOG_CLOSED = 102,
    USBG_DIALOG_OPENED = 103,  // new devices of the host wait until the user has answered
};
void Usbg_NotifyAutoConnectEvent(int event);  // any thread

// Messages of a remote USB device's client: 0, or an error for the client.
int RemoteUSB_HandleDescription(Device* device, uint32_t argument, std::span<const uint8_t> data);
int RemoteUSB_HandleReconnect(Device* device, uint32_t argument, std::span<const uint8_t> data);
