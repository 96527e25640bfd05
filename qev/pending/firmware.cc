// Firmware without the devices that belong to it: the file that "bios440.filename" names is the ROM
// below 4 GiB, whose last 128 KiB are also seen below 1 MiB. What the guest writes to port 0xE9
// goes to the log, line by line.
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <fstream>
#include <string>

#include "devices/misc/chipset.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/user/msg.h"
#include "qev/main/memory/mem.h"
#include "qev/main/memory/ovhdMem.h"
#include "vmcore/qev/main/memory/physMem.h"
#include "vmcore/qev/main/ports/ioSpace.h"

namespace {

constexpr size_t kSizeUnit = 64 << 10;
constexpr size_t kMaxSize = 512 << 10;
constexpr uint16_t kTextPort = 0xE9;

std::string line;  // guarded by the VM lock

uint32_t WriteText(void*, uint16_t, uint32_t count, uint32_t size, uint32_t direction,
                   void* buffer) {
    if (direction == IOSPACE_OUT) {
        const auto* const text = static_cast<const char*>(buffer);
        for (uint32_t i = 0; i < count; i++) {
            const char c = text[i * size];
            if (c == '\n' || line.size() == 256) {
                Log("Guest: %s\n", line.c_str());
                line.clear();
            }
            if (c != '\n') {
                line += c;
            }
        }
    }
    return count;
}

// One byte more than fits tells a file that is too long.
std::string ReadImage(const std::string& path) {
    std::string image(kMaxSize + 1, '\0');
    std::ifstream file(path, std::ios::binary);
    file.read(image.data(), static_cast<std::streamsize>(image.size()));
    image.resize(static_cast<size_t>(file.gcount()));
    return image;
}

bool PowerOnFirmware() {
    line.clear();
    IOSpace_RegisterPort(
        {.port = kTextPort, .name = "Text", .owner = kIOSpacePlatform, .flags = IOSPACE_VM_LOCK},
        WriteText, nullptr);
    const std::string path = ConfigDB_GetPathName(nullptr, "bios440.filename").value_or("");
    if (path.empty()) {
        Log("The machine has no firmware: \"bios440.filename\" isn't set.\n");
        return true;
    }
    const std::string image = ReadImage(path);
    if (image.empty() || image.size() % kSizeUnit != 0 || image.size() > kMaxSize) {
        Msg_AppendFormatted("@&!*@*@(msg.loader.biossz2)BIOS %s has unexpected file size 0x%zx.\n",
                            path.c_str(), image.size());
        return false;
    }
    const ChipsetBiosRom* const rom = Chipset_GetBiosRomRegion();
    memcpy(rom->bytes + rom->size - image.size(), image.data(), image.size());
    return true;
}

}  // namespace

POWERON_ROW(133, "FlashRam", PowerOnFirmware, nullptr);
