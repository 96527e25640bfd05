// The shared area: its tables of variables, its memory, and the variables that modules reserve.
#include "vmcore/sharedArea.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "lib/misc/page.h"
#include "lib/misc/pageIn.h"
#include "lib/moduleTable/moduleRows.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/host/vmmonUser.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/cpu/vcpuContext.h"
#include "vmcore/cpu/vtState.h"
#include "vmcore/intr/vcpuLapic.h"
#include "vmcore/loader/monitorImage.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"
#include "vmcore/sharedState.h"
#include "vmcore/time/vcpuTimes.h"
#include "vmmon/requests.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/qev/main/sharedArea"

void* sharedAreaBase = nullptr;
uint64_t sharedQevSubLength = 0;
uint64_t sharedNonQevSubLength = 0;
VCPUTimes** vcpuTimesPtrs = nullptr;
VCPULapic** lapicPtrs = nullptr;
VCPUContext** vcpuContextPtrs = nullptr;

namespace {

constexpr uint32_t kReservationAlignment = 64;
constexpr size_t kNameSize = sizeof(SharedAreaVarDesc::name);

struct SectionNames {
    const char* variables;
    const char* data;
};
constexpr SectionNames kSections[kSharedAreaClasses] = {
    {".shared_per_vm_qev_meta", ".shared_per_vm_qev"},
    {".shared_inter_vcpu_qev_meta", ".shared_inter_vcpu_qev"},
    {".shared_per_vcpu_qev_meta", ".shared_per_vcpu_qev"},
    {".shared_per_vm_meta", ".shared_per_vm"},
    {".shared_inter_vcpu_meta", ".shared_inter_vcpu"},
    {".shared_per_vcpu_meta", ".shared_per_vcpu"},
};

// Changes only while the machine powers on and off.
struct ClassRecord {
    std::vector<SharedAreaVarDesc> variables;
    std::unordered_map<std::string_view, const SharedAreaVarDesc*> byName;  // of `variables`
    uint64_t copyLength = 0;                                                // in whole pages
};
ClassRecord classes[kSharedAreaClasses];

struct Reservation {
    std::string name;
    uint32_t size;
    uint32_t alignment;
    uint32_t offset;  // from the start of the reserved variables
};
// By falling alignment, which wastes least; the newest first among equals.
std::vector<Reservation> reservations;

uint32_t lockedPages = 0;  // from sharedAreaBase on

std::vector<VCPUTimes*> times;
std::vector<VCPULapic*> lapics;
std::vector<VCPUContext*> contexts;

constexpr uint64_t RoundUp(uint64_t value, uint64_t alignment) {
    return (value + alignment - 1) / alignment * alignment;
}

int numVCPUs = 0;  // as many copies as there are

uint64_t CopiesLength(SharedAreaClass which) {
    return static_cast<uint64_t>(numVCPUs) * classes[which].copyLength;
}

bool HasOneCopy(SharedAreaClass which) {
    return which == SHARED_PER_VM_QEV || which == SHARED_PER_VM;
}

std::string_view NameOf(const char* name) { return {name, strnlen(name, kNameSize)}; }

uint64_t AreaLength() {
    return sharedQevSubLength + sharedNonQevSubLength + CopiesLength(SHARED_PER_VCPU) +
           CopiesLength(SHARED_PER_VCPU_QEV);
}

bool ReadVariables(const VMLoaderImage& image, size_t section, ClassRecord* record) {
    const VMLoaderSection& source = image.sections[section];
    // Room for the whole section, also when its last entry is cut short.
    std::vector<SharedAreaVarDesc> table(source.size / sizeof(SharedAreaVarDesc) + 1);
    if (VMLoader_LoadImageSection(&image, section, table.data()) != source.size) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.sharedarea.loadsection)Unexpected error loading section %s.",
                          source.name.c_str());
        return false;
    }
    table.pop_back();
    record->variables = std::move(table);
    return true;
}

bool ReadImage(const VMLoaderImage& image) {
    sharedQevSubLength = 0;
    sharedNonQevSubLength = 0;
    for (size_t section = 0; section < image.sections.size(); section++) {
        const VMLoaderSection& source = image.sections[section];
        SharedAreaClass which;
        if (SharedArea_ClassFromSectionName(source.name, &which)) {
            classes[which].copyLength = RoundUp(source.size, kPageSize);
            continue;
        }
        const auto* names = std::ranges::find(kSections, source.name, &SectionNames::variables);
        if (names != std::end(kSections) &&
            !ReadVariables(image, section, &classes[names - kSections])) {
            return false;
        }
    }
    return true;
}

// The image's sections for the machine's variables have room for the copies of every virtual CPU
// behind them.
void SplitSubAreas() {
    for (const auto& [single, copies, length] :
         {std::tuple(SHARED_PER_VM_QEV, SHARED_INTER_VCPU_QEV, &sharedQevSubLength),
          std::tuple(SHARED_PER_VM, SHARED_INTER_VCPU, &sharedNonQevSubLength)}) {
        *length = classes[single].copyLength;
        const uint64_t copiesLength = CopiesLength(copies);
        VERIFY(copiesLength <= *length);
        classes[single].copyLength = *length - copiesLength;
    }
}

void AppendReservations(int32_t start) {
    for (const Reservation& reservation : reservations) {
        SharedAreaVarDesc variable = {};
        Str_Strcpy(variable.name, reservation.name.c_str(), sizeof variable.name);
        variable.offset = static_cast<uint32_t>(start) + reservation.offset;
        variable.size = reservation.size;
        classes[SHARED_PER_VM_QEV].variables.push_back(variable);
    }
}

void IndexNames() {
    for (ClassRecord& record : classes) {
        for (const SharedAreaVarDesc& variable : record.variables) {
            record.byName.emplace(NameOf(variable.name), &variable);  // the first one stays
        }
    }
}

void InitVCPU(int vcpu) {
    char* threadName = *kSharedThreadName.Get(vcpu);
    Str_Sprintf(threadName, 16, "vcpu-%d", vcpu);
    *SharedArea_GetPerVCPU<int32_t>(vcpu, "curVcpuid") = vcpu;
    SharedArea_GetPerVCPU<VCPUSet>(vcpu, "curVcpuidSet")->words[vcpu / 64] |= uint64_t{1}
                                                                              << vcpu % 64;
    auto* vtState = kSharedVTState.Get(vcpu);
    *vtState = {};
    for (VTState::Slot& slot : vtState->slots) {
        slot.machineAddress = UINT64_MAX;
    }
    times.push_back(SharedArea_GetInterVCPU<VCPUTimes>(vcpu, "vcpuTimes"));
    lapics.push_back(SharedArea_GetInterVCPU<VCPULapic>(vcpu, "lapic"));
    contexts.push_back(kSharedContext.Get(vcpu));
}

void Clear() {
    if (sharedAreaBase != nullptr) {
        for (uint32_t page = 0; page < lockedPages; page++) {
            VMMon_UnlockPage(static_cast<char*>(sharedAreaBase) + page * kPageSize);
        }
        Mem_Unmap(std::exchange(sharedAreaBase, nullptr));
    }
    lockedPages = 0;
    for (ClassRecord& record : classes) {
        record = {};
    }
    reservations.clear();
    vcpuTimesPtrs = nullptr;
    lapicPtrs = nullptr;
    vcpuContextPtrs = nullptr;
    times.clear();
    lapics.clear();
    contexts.clear();
}

bool PowerOn() {
    Clear();
    numVCPUs = theCurrentVM->numVCPUs;
    const VMLoaderImage* image = VMLoader_GetImage();
    if (image == nullptr) {
        Msg_AppendAndPost(
            MsgSeverity::Error,
            "@&!*@*@(msg.sharedarea.read.vmmaddr)Could not read monitor binary (%s).\n",
            "Possible file corruption");
        return false;
    }
    if (!ReadImage(*image)) {
        Clear();
        return false;
    }
    AppendReservations(image->reservationOffset);
    IndexNames();
    SplitSubAreas();
    VERIFY(AreaLength() <= UINT32_MAX - kPageSize);  // references have 32 bits
    // Locked by SharedAreaLate, when the host's nodes for the machine's memory are chosen.
    sharedAreaBase =
        Mem_Map(OvhdUser_SharedArea, AreaLength(), nullptr, MEM_SHARED | MEM_KEEP | MEM_NO_DUMP);
    if (sharedAreaBase == nullptr) {
        Msg_AppendAndPost(MsgSeverity::Error,
                          "@&!*@*@(msg.sharedArea.noMappedMem)Failed to allocate shared memory.\n");
        Clear();
        return false;
    }
    for (int vcpu = 0; vcpu < numVCPUs; vcpu++) {
        InitVCPU(vcpu);
    }
    vcpuTimesPtrs = times.data();
    lapicPtrs = lapics.data();
    vcpuContextPtrs = contexts.data();
    return true;
}

uint32_t chargedPages = 0;

void PowerOff(Device*) {
    OvhdMem_FreePages(OvhdUser_SharedArea, std::exchange(chargedPages, 0));
    Clear();
}

bool PowerOnLate() {
    const auto pages = static_cast<uint32_t>(AreaLength() / kPageSize);
    OvhdMem_AllocPages(OvhdUser_SharedArea, pages);
    chargedPages = pages;
    PageIn_ForWriting(sharedAreaBase, AreaLength());
    for (; lockedPages < pages; lockedPages++) {
        uint64_t mpn;
        if (QEV_LockPage(static_cast<char*>(sharedAreaBase) + lockedPages * kPageSize, false,
                         &mpn) != VMMON_LOCKED) {
            Msg_AppendAndPost(MsgSeverity::Error,
                              "@&!*@*@(msg.sharedArea.noLockedMem)Failed to lock shared memory.\n");
            return false;
        }
    }
    return true;
}

// Places the reservations one after another and returns their end.
uint32_t PlaceReservations() {
    uint64_t end = 0;
    for (Reservation& reservation : reservations) {
        end = RoundUp(end, reservation.alignment);
        reservation.offset = static_cast<uint32_t>(end);
        end += reservation.size;
        VERIFY(end <= INT32_MAX);
    }
    return static_cast<uint32_t>(RoundUp(end, kReservationAlignment));
}

}  // namespace

void* SharedArea_Lookup(SharedAreaClass which, int copy, const char* name, size_t size,
                        uint32_t* offset) {
    void* const base = SharedArea_ClassBase(which, copy);
    const auto& byName = classes[which].byName;
    const auto found = byName.find(NameOf(name));
    if (found == byName.end()) {
        Panic("Shared variable '%s' (%zu bytes) is unknown to the monitor\n", name, size);
    }
    const SharedAreaVarDesc& variable = *found->second;
    if (variable.size != size) {
        Panic("Size mismatch for '%s'.  Wanted %d, found %d\n", name, static_cast<int>(size),
              static_cast<int>(variable.size));
    }
    if (offset != nullptr) {
        *offset = variable.offset;
    }
    return static_cast<char*>(base) + variable.offset;
}

void* SharedArea_GetPerVM(const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_PER_VM_QEV, 0, name, size, nullptr);
}

void* SharedArea_GetInterVCPU(int vcpu, const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_INTER_VCPU_QEV, vcpu, name, size, nullptr);
}

void* SharedArea_GetPerVCPU(int vcpu, const char* name, size_t size) {
    return SharedArea_Lookup(SHARED_PER_VCPU_QEV, vcpu, name, size, nullptr);
}

SharedAreaRef SharedArea_GetRef(const void* address) {
    if (address == nullptr) {
        return 0;
    }
    const auto offset = static_cast<uint64_t>(static_cast<const char*>(address) -
                                              static_cast<char*>(sharedAreaBase));
    VERIFY(offset < AreaLength());
    return static_cast<SharedAreaRef>(offset + kPageSize);
}

void* SharedArea_ClassBase(SharedAreaClass which, int copy) {
    uint64_t start = 0;
    switch (which) {
        case SHARED_PER_VM_QEV:
            break;
        case SHARED_INTER_VCPU_QEV:
            start = classes[SHARED_PER_VM_QEV].copyLength;
            break;
        case SHARED_PER_VM:
            start = sharedQevSubLength;
            break;
        case SHARED_INTER_VCPU:
            start = sharedQevSubLength + classes[SHARED_PER_VM].copyLength;
            break;
        case SHARED_PER_VCPU:
            start = sharedQevSubLength + sharedNonQevSubLength;
            break;
        case SHARED_PER_VCPU_QEV:
            start = sharedQevSubLength + sharedNonQevSubLength + CopiesLength(SHARED_PER_VCPU);
            break;
        default:
            NOT_REACHED();
    }
    if (!HasOneCopy(which)) {
        VERIFY(copy >= 0 && copy < numVCPUs);
        start += static_cast<uint64_t>(copy) * classes[which].copyLength;
    }
    return static_cast<char*>(sharedAreaBase) + start;
}

uint64_t SharedArea_LookUpMPN(SharedAreaClass which, int copy, uint32_t page) {
    return VMMon_LookUpMPN(static_cast<char*>(SharedArea_ClassBase(which, copy)) +
                           page * kPageSize);
}

SharedAreaClassInfo SharedArea_GetClassInfo(SharedAreaClass which) {
    const ClassRecord& record = classes[which];
    return {
        .variables = record.variables.data(),
        .numVariables = static_cast<uint32_t>(record.variables.size()),
        .firstCopy = which <= SHARED_PER_VCPU_QEV ? SharedArea_ClassBase(which, 0) : nullptr,
        .pagesPerCopy = static_cast<uint32_t>(record.copyLength / kPageSize),
        .numCopies = HasOneCopy(which) ? 1 : static_cast<uint32_t>(numVCPUs),
    };
}

const char* SharedArea_ClassSectionName(int which) {
    return which >= 0 && which < kSharedAreaClasses ? kSections[which].data : nullptr;
}

bool SharedArea_ClassFromSectionName(std::string_view name, SharedAreaClass* which) {
    const auto* found = std::ranges::find(kSections, name, &SectionNames::data);
    if (found == std::end(kSections)) {
        return false;
    }
    *which = static_cast<SharedAreaClass>(found - kSections);
    return true;
}

void SharedArea_ReserveAligned(const std::string& name, uint32_t size, uint32_t alignment) {
    const auto place = std::ranges::find_if(reservations, [=](const Reservation& reservation) {
        return reservation.alignment <= alignment;
    });
    reservations.insert(place, {name, size, alignment, 0});
}

void SharedArea_Reserve(const std::string& name, uint32_t size) {
    SharedArea_ReserveAligned(name, size, kReservationAlignment);
}

uint32_t SharedArea_ReservedSize() { return PlaceReservations(); }

void SharedArea_LayoutReservations() {
    PlaceReservations();
    for (const Reservation& reservation : reservations) {
        VMLoader_AddReservation(reservation.name, reservation.offset);
    }
}

POWERON_ROW(21, "SharedArea", PowerOn, PowerOff);
POWERON_ROW(31, "SharedAreaLate", PowerOnLate, nullptr);
