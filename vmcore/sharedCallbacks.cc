#include "vmcore/sharedCallbacks.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <vector>

#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/user/msg.h"
#include "vmcore/loader/monitorImage.h"

namespace {

// An entry of the image's section ".scb".
struct SCBEntry {
    char name[80];  // padded with NULs, which a name of 80 characters has none of
    uint64_t address;
    uint64_t reserved;
};
static_assert(offsetof(SCBEntry, address) == 80 && sizeof(SCBEntry) == 96);

std::vector<SCBEntry> callbacks;  // from power-on to power-off

constexpr const char* kCorrupted = "Possible file corruption";

bool FailUnreadable() {
    Msg_AppendAndPost(MsgSeverity::Error,
                      "@&!*@*@(msg.scb_user.monitor)Could not read monitor binary (%s).\n",
                      kCorrupted);
    return false;
}

bool PowerOn() {
    const VMLoaderImage* image = VMLoader_GetImage();
    if (image == nullptr) {
        return FailUnreadable();
    }
    const auto section = std::ranges::find(image->sections, ".scb", &VMLoaderSection::name);
    if (section == image->sections.end()) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.scb_user.notfound)Could not read monitor binary (%s).\n",
                          kCorrupted);
        return false;
    }
    std::vector<uint8_t> contents(section->size);
    const auto index = static_cast<size_t>(section - image->sections.begin());
    if (VMLoader_LoadImageSection(image, index, contents.data()) != contents.size()) {
        return FailUnreadable();
    }
    callbacks.resize(contents.size() / sizeof(SCBEntry));
    memcpy(callbacks.data(), contents.data(), callbacks.size() * sizeof(SCBEntry));
    return true;
}

void PowerOff(Device*) { callbacks = {}; }

}  // namespace

uint32_t SCB_GetHandle(const char* name) {
    const auto found = std::ranges::find_if(callbacks, [name](const SCBEntry& entry) {
        return strncmp(name, entry.name, sizeof entry.name) == 0;
    });
    if (found == callbacks.end()) {
        Panic("SCB_GetHandle: %s not found.\n", name);
    }
    return static_cast<uint32_t>(found - callbacks.begin());
}

uint64_t SCB_GetCallback(uint32_t handle) { return callbacks[handle].address; }

POWERON_ROW(33, "SCBUser", PowerOn, PowerOff);
