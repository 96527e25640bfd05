// The monitor's image until there is one: it declares the variables that the monitor will share.
#include "vmcore/loader/monitorImage.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "qev/main/vm.h"
#include "qev/pending/pending.h"
#include "vmcore/qev/main/ioSpace.h"
#include "vmcore/qev/main/sharedArea.h"

namespace {

// Lists the variables and callbacks of monitor/interface.inc, which is included twice so that each
// pass picks out one kind. VMLoader_GetImage lays out the variables of each class, works out the
// size of each section and keeps the result in a static image. VMLoader_LoadImageSection then
// copies a variable table or the callbacks to the caller. The tables and the first sections share
// their indexes, so the order in which sections are appended matters.
struct Shared {
    const char* section;
    const char* name;
    uint32_t size;
};
constexpr Shared kShared[] = {
#define SHARED(which, name, size) {".shared_" #which, name, size},
#define CALLBACK(name)
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
};

// As the section ".scb" holds them.
struct Callback {
    char name[80];
    uint64_t address;
    uint64_t reserved;
};
constexpr Callback kCallbacks[] = {
#define SHARED(which, name, size)
#define CALLBACK(name) {name, 0, 0},
#include "monitor/interface.inc"
#undef CALLBACK
#undef SHARED
};

// The sum is made in 64 bits, so it doesn't wrap before the division. RoundUp(70, 64) is 133 / 64
// * 64 = 128, and a value that is already a multiple stays.
constexpr uint32_t RoundUp(uint64_t value, uint32_t alignment) {
    return static_cast<uint32_t>((value + alignment - 1) / alignment * alignment);
}

struct Image : VMLoaderImage {
    std::vector<std::vector<SharedAreaVarDesc>> tables;  // of the first sections
};

}  // namespace

PENDING const VMLoaderImage* VMLoader_GetImage() {
    static Image image;
    if (SharedArea_ReservedSize() != 0) {
        return &image;  // built for this power-on
    }
    // The tables and sections are only appended to below, so those of an earlier build have to go
    // first.
    image = {};
    IOSpace_ReserveShared();
    uint32_t ends[kSharedAreaClasses] = {};
    for (int which = 0; which < kSharedAreaClasses; which++) {
        const std::string section = SharedArea_ClassSectionName(which);
        std::vector<SharedAreaVarDesc>& table = image.tables.emplace_back();
        for (const Shared& shared : kShared) {
            if (shared.section == section) {
                SharedAreaVarDesc& variable = table.emplace_back();
                memcpy(variable.name, shared.name, strlen(shared.name));
                variable.offset = ends[which];
                variable.size = shared.size;
                // The next variable starts on a multiple of 64: after 100 bytes at offset 0 it
                // starts at 128.
                ends[which] = RoundUp(uint64_t{ends[which]} + shared.size, 64);
            }
        }
        image.sections.push_back({section + "_meta", table.size() * sizeof(SharedAreaVarDesc)});
    }
    // Each VCPU gets its own block of whole pages: 4 VCPUs and an end of 5000 need 4 * 8192 =
    // 32768 bytes.
    const auto copies = [&](SharedAreaClass which) {
        return static_cast<uint32_t>(theCurrentVM->numVCPUs) * RoundUp(ends[which], 4096);
    };
    // This has to be read before the end is overwritten. With variables up to 5000 and 100
    // reserved bytes, the reservations start at 8192 and the VCPUs' copies at 12288.
    image.reservationOffset = static_cast<int32_t>(RoundUp(ends[SHARED_PER_VM_QEV], 4096));
    ends[SHARED_PER_VM_QEV] =
        RoundUp(uint64_t{RoundUp(ends[SHARED_PER_VM_QEV], 4096)} + SharedArea_ReservedSize(),
                4096) +
        copies(SHARED_INTER_VCPU_QEV);
    ends[SHARED_PER_VM] = RoundUp(ends[SHARED_PER_VM], 4096) + copies(SHARED_INTER_VCPU);
    SharedArea_LayoutReservations();
    for (int which = 0; which < kSharedAreaClasses; which++) {
        image.sections.push_back({SharedArea_ClassSectionName(which), ends[which]});
    }
    image.sections.push_back({".scb", sizeof kCallbacks});
    return &image;
}

// Apart from ".scb", only the "_meta" sections can be loaded, since the index goes straight into
// the tables. The destination must have room for the whole section.
PENDING size_t VMLoader_LoadImageSection(const VMLoaderImage* image, size_t section,
                                         void* destination) {
    if (image->sections[section].name == ".scb") {
        memcpy(destination, kCallbacks, sizeof kCallbacks);
        return sizeof kCallbacks;
    }
    const auto& table = static_cast<const Image*>(image)->tables[section];
    std::ranges::copy(table, static_cast<SharedAreaVarDesc*>(destination));
    return table.size() * sizeof(SharedAreaVarDesc);
}

PENDING void VMLoader_AddReservation(const std::string&, uint32_t) {}
