#include "firmware/video.h"

#include "firmware/pci.h"
#include "firmware/platform.h"

namespace {

constexpr uint32_t kVideoROM = 0xC0000;
constexpr uint32_t kVideoROMBytes = 32 * KiB;
constexpr uint16_t kROMSignature = 0xAA55;

// The host bridge's register for 0xC0000 to 0xC7FFF, a byte of this word.
constexpr uint8_t kPAMLow = 0x58;
constexpr uint32_t kPAMVideoMask = 0xFF0000;
constexpr uint32_t kPAMVideoWritable = 0x330000;
constexpr uint32_t kPAMVideoReadOnly = 0x110000;

constexpr uint32_t kVideoVector = 0x10 * 4;
constexpr uint32_t kTextMemory = 0xB8000;
constexpr uint8_t kTextMode = 3;
constexpr uint8_t kCRTCCursorHigh = 0x0E;
constexpr uint8_t kCRTCCursorLow = 0x0F;
constexpr uint16_t kCRTCIndex = 0x3D4;

void SetAccess(uint32_t access) {
    PCI_Write32(kHostBridge, kPAMLow, (PCI_Read32(kHostBridge, kPAMLow) & ~kPAMVideoMask) | access);
}

}  // namespace

void Video_Install() {
    for (const PCIFunction& function : PCI_GetFunctions()) {
        if (function.classCode != kPCIClassVGA) {
            continue;
        }
        const uint32_t rom = PCI_ShowROM(function.address);
        if (rom != 0 && *Pointer<uint16_t>(rom) == kROMSignature) {
            SetAccess(kPAMVideoWritable);
            memcpy(Pointer(kVideoROM), Pointer(rom), kVideoROMBytes);
            SetAccess(kPAMVideoReadOnly);
        }
        PCI_HideROM(function.address);
        return;
    }
}

void Video_ShowText(const void* cells, int columns, int rows) {
    const bool isOwned = *Pointer<uint16_t>(kVideoVector + 2) == kVideoROM >> 4;
    if (!isOwned || *Pointer(kBDAVideoMode) != kTextMode) {
        return;
    }
    memcpy(Pointer(kTextMemory), cells, 2 * columns * rows);
    const uint8_t* const cursor = Pointer(kBDACursor);
    const uint32_t place = cursor[1] * columns + cursor[0];
    Out16(kCRTCIndex, (place & 0xFF00) | kCRTCCursorHigh);
    Out16(kCRTCIndex, (place & 0xFF) << 8 | kCRTCCursorLow);
}
