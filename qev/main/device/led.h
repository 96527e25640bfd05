// The lights of the devices: activity and connection, as the user interface shows them.
//
// Devices only note what they do. At most every 100 ms, and only while a user interface shows the
// machine, the main thread publishes the lights that have changed.
#pragma once

#include <cstdint>
#include <string>

// The numbers are shared with the user interface.
enum LEDType : int {
    LED_GENERIC = 0,
    LED_FLOPPY = 1,
    LED_DISK = 2,
    LED_CDROM = 3,
    LED_SCSI = 4,
    LED_SERIAL = 5,
    LED_PARALLEL = 6,
    LED_NIC = 7,
    LED_USB = 8,
    LED_SOUND = 9,
    LED_SSL = 10,
};
enum LEDState : int {
    LED_OFF = 0,
    LED_ON = 1,
    LED_DISCONNECTED = 2,
};

struct LED;

// A light that is off. It shows activity when the device is active at least `threshold` times
// within 100 ms; 0: any activity. Lives until LED_Destroy or power-off. Main thread.
LED* LED_Create(const std::string& deviceName, LEDType type, uint16_t threshold);
void LED_Destroy(LED* led);

// Any thread; neither blocks nor allocates while the publisher waits.
void LED_SetActive(LED* led, bool active);
void LED_SetEnabled(LED* led, bool enabled);  // connected

// The user interface's views of the machine have changed. Any thread.
void LED_Refresh();
