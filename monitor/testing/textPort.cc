// The port through which the guests of tests talk.
#include "monitor/testing/textPort.h"

#include <string>
#include <utility>

#include "lib/log/log.h"
#include "lib/moduleTable/moduleRows.h"
#include "vmcore/ports/ioSpace.h"

namespace {

bool enabled = false;
std::string line;  // guarded by the VM lock

uint32_t Access(void*, uint16_t, uint32_t, uint32_t, uint32_t direction, void* buffer) {
    const char c = *static_cast<const char*>(buffer);
    if (direction == IOSPACE_OUT && c == '\n') {
        Log("Guest: %s\n", std::exchange(line, {}).c_str());
    } else if (direction == IOSPACE_OUT) {
        line += c;
    }
    return 1;
}

bool PowerOn() {
    if (!enabled) {
        return true;
    }
    line.clear();
    IOSpace_RegisterPort(
        {.port = 0xE9, .name = "Text", .owner = kIOSpacePlatform, .flags = IOSPACE_VM_LOCK}, Access,
        nullptr);
    return true;
}

POWERON_ROW(179, "DizoBridge", PowerOn, nullptr);  // a row that the program leaves free

}  // namespace

void TextPort_Enable() { enabled = true; }
