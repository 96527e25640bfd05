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

enum UsbgAutoConnectEvent : int {
    USBG_DIALOG_CLOSED = 102,
    USBG_DIALOG_OPENED = 103,  // new devices of the host wait until the user has answered
};
void Usbg_NotifyAutoConnectEvent(int event);  // any thread

// Messages of a remote USB device's client: 0, or an error for the client.
int RemoteUSB_HandleDescription(Device* device, uint32_t argument, std::span<const uint8_t> data);
int RemoteUSB_HandleReconnect(Device* device, uint32_t argument, std::span<const uint8_t> data);
