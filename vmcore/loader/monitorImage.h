// The monitor that this machine runs, linked from the modules that it needs.
//
// It is built when it is first asked for during a power-on. Main thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct VMLoaderSection {
    std::string name;
    uint64_t size;
};

struct VMLoaderImage {
    std::vector<VMLoaderSection> sections;
    int32_t reservationOffset;  // of the reserved variables within ".shared_per_vm_qev"
};

// Null when the image can't be built; why is in the log. The loader has then asked the modules for
// their reservations (SharedArea_Reserve) and placed them.
const VMLoaderImage* VMLoader_GetImage();

// Copies a section to `destination`, which has room for it, and returns the bytes written: fewer
// than the section's size when it is damaged.
size_t VMLoader_LoadImageSection(const VMLoaderImage* image, size_t section, void* destination);

// Tells the monitor where a reserved variable lies, from the start of the reserved ones.
void VMLoader_AddReservation(const std::string& name, uint32_t offset);
