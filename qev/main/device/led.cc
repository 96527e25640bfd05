#include "qev/main/device/led.h"

#include <atomic>
#include <memory>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/poll/poll.h"
#include "qev/calls/screen.h"
#include "qev/calls/vmdb.h"
#include "qev/main/powerCycle.h"

struct LED {
    int id;
    uint16_t threshold;
    LEDState publishedState = LED_OFF;  // main thread
    std::atomic<bool> enabled = true;
    std::atomic<bool> active = false;
    std::atomic<uint32_t> pulseCount = 0;  // since the last publishing
};

namespace {

constexpr int64_t kPublishIntervalUs = 100'000;

std::vector<std::unique_ptr<LED>> leds;  // main thread
int lastId = 0;
std::atomic<bool> scheduled = false;
std::atomic<bool> publishing = false;  // a user interface looks

void Publish(void*);

void SchedulePublisher() {
    // Once the machine has stopped, the word stays set until the next power-on.
    if (!scheduled.exchange(true) && !PowerCycle_HasStopped()) {
        Poll_CallbackRTime(Publish, nullptr, kPublishIntervalUs, false, nullptr);
    }
}

void ScheduleIfPublishing() {
    if (publishing) {
        SchedulePublisher();
    }
}

LEDState GetState(const LED& led, uint32_t pulses) {
    if (!led.enabled) {
        return LED_DISCONNECTED;
    }
    const bool on = led.threshold != 0 ? pulses >= led.threshold : led.active || pulses != 0;
    return on ? LED_ON : LED_OFF;
}

void Publish(void*) {
    scheduled = false;
    bool pulsed = false;
    for (const auto& led : leds) {
        const uint32_t pulses = led->pulseCount.exchange(0);
        const LEDState state = GetState(*led, pulses);
        if (state != led->publishedState) {
            led->publishedState = state;
            QEVVmdb_UpdateLED(led->id, state);
        }
        pulsed |= pulses != 0;
    }
    publishing = SWBWindow_GetCount() != 0;
    if (pulsed) {
        // A light that has stopped pulsing goes out one interval later.
        ScheduleIfPublishing();
    }
}

bool LED_PowerOn() {
    scheduled = false;
    publishing = SWBWindow_GetCount() != 0;
    return true;
}

void LED_PowerOff(Device*) {
    while (!leds.empty()) {
        LED_Destroy(leds.back().get());
    }
    lastId = 0;
}

bool MHZ_PowerOn() { return true; }

}  // namespace

LED* LED_Create(const std::string& deviceName, LEDType type, uint16_t threshold) {
    LED* led = leds.emplace_back(new LED{.id = ++lastId, .threshold = threshold}).get();
    QEVVmdb_AddLED(led->id, deviceName, type);
    return led;
}

void LED_Destroy(LED* led) {
    QEVVmdb_RemoveLED(led->id);
    std::erase_if(leds, [&](const auto& other) { return other.get() == led; });
}

[[gnu::hot]] void LED_SetActive(LED* led, bool active) {
    led->active = active;
    led->pulseCount += active;
    ScheduleIfPublishing();
}

void LED_SetEnabled(LED* led, bool enabled) {
    led->enabled = enabled;
    ScheduleIfPublishing();
}

void LED_Refresh() {
    if (SWBWindow_GetCount() != 0) {
        publishing = true;
        SchedulePublisher();
    }
}

POWERON_ROW(41, "LED", LED_PowerOn, LED_PowerOff);
POWERON_ROW(50, "MHZ", MHZ_PowerOn, nullptr);
