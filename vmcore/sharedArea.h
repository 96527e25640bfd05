// The memory that the process and the monitor both address, variable by variable.
//
// Every variable has a class, a name and an exact size. Most are declared by the monitor's image
// (monitor/interface.inc lists them), some reserved by modules of the process while the image is
// loaded. The area exists from the power-on of "SharedArea" to its power-off, zeroed at first; its
// pages are locked from "SharedAreaLate" on. Pointers into it end with it.
//
// Lookups may be made on any thread and take no lock. Who may change a variable is its owner's
// business. Everything else here belongs to the main thread.
//
// Tests use testing/fakeSharedArea.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

struct SharedAreaVarDesc;
struct VCPUContext;
struct VCPULapic;
struct VCPUTimes;

// The process part is what the process and its devices share with the monitor; the monitor part
// serves the monitor alone, in the same area.
enum SharedAreaClass : int {
    SHARED_PER_VM_QEV = 0,
    SHARED_INTER_VCPU_QEV = 1,  // one copy for each virtual CPU, read by the others too
    SHARED_PER_VCPU_QEV = 2,    // one private copy for each virtual CPU
    SHARED_PER_VM = 3,
    SHARED_INTER_VCPU = 4,
    SHARED_PER_VCPU = 5,
};
inline constexpr int kSharedAreaClasses = 6;

// ---- Variables ---------------------------------------------------------------------------------
//
// The address of the variable, or of its copy for one virtual CPU. An unknown name ends the
// process, and so does a size other than the declared one.

void* SharedArea_GetPerVM(const char* name, size_t size);
void* SharedArea_GetInterVCPU(int vcpu, const char* name, size_t size);
void* SharedArea_GetPerVCPU(int vcpu, const char* name, size_t size);

// The same for a record: SharedArea_GetPerVM<MiscShared>("miscShared").
template <typename Record>
Record* SharedArea_GetPerVM(const char* name) {
    return static_cast<Record*>(SharedArea_GetPerVM(name, sizeof(Record)));
}
template <typename Record>
Record* SharedArea_GetInterVCPU(int vcpu, const char* name) {
    return static_cast<Record*>(SharedArea_GetInterVCPU(vcpu, name, sizeof(Record)));
}
template <typename Record>
Record* SharedArea_GetPerVCPU(int vcpu, const char* name) {
    return static_cast<Record*>(SharedArea_GetPerVCPU(vcpu, name, sizeof(Record)));
}

// A variable that several places use is declared once, with its type, beside that type or in
// sharedState.h, and found through the declaration:
//
//     inline constexpr SharedPerVM<PITShared> kSharedPIT{"pit"};
//     PITShared* pit = kSharedPIT.Get();
//
// Get searches by name: a hot path keeps the pointer.
template <typename Record>
struct SharedPerVM {
    const char* name;
    Record* Get() const { return SharedArea_GetPerVM<Record>(name); }
};
template <typename Record>
struct SharedInterVCPU {
    const char* name;
    Record* Get(int vcpu) const { return SharedArea_GetInterVCPU<Record>(vcpu, name); }
};
template <typename Record>
struct SharedPerVCPU {
    const char* name;
    Record* Get(int vcpu) const { return SharedArea_GetPerVCPU<Record>(vcpu, name); }
};

// A variable of any class. `copy` is the virtual CPU, 0 for the classes with one copy. `*offset`
// (may be null) gets the variable's place within its copy.
void* SharedArea_Lookup(SharedAreaClass which, int copy, const char* name, size_t size,
                        uint32_t* offset);

extern void* sharedAreaBase;  // null while there is no area

// One for each virtual CPU: the variables "vcpuTimes", "lapic" and "__VC". Null while there is no
// area.
extern VCPUTimes** vcpuTimesPtrs;
extern VCPULapic** lapicPtrs;
extern VCPUContext** vcpuContextPtrs;

// ---- References --------------------------------------------------------------------------------
//
// Records of the area refer to one another by offset, so that the monitor can follow them.

using SharedAreaRef = uint32_t;  // the offset from the area's start plus 4096; 0: none

// `address` lies in the area or is null.
SharedAreaRef SharedArea_GetRef(const void* address);
template <typename Record>
Record* SharedArea_FromRef(SharedAreaRef ref) {
    return ref == 0 ? nullptr
                    : reinterpret_cast<Record*>(static_cast<char*>(sharedAreaBase) + ref - 4096);
}

// ---- Reservations ------------------------------------------------------------------------------
//
// Made while the monitor's image is loaded, from the functions that choose its modules: room for
// all devices of a kind, also those that may come later. The variable belongs to SHARED_PER_VM_QEV.
// Names have at most 39 characters.

void SharedArea_Reserve(const std::string& name, uint32_t size);  // aligned to 64 bytes
// `alignment` is a power of two; 4096 gives a page of its own to registers that guests map.
void SharedArea_ReserveAligned(const std::string& name, uint32_t size, uint32_t alignment);

// For the loader of the image, when all choices are made: the bytes that the reservations need, and
// then their places, which go to VMLoader_AddReservation.
uint32_t SharedArea_ReservedSize();
void SharedArea_LayoutReservations();

// ---- The area as a whole -----------------------------------------------------------------------
//
// With N virtual CPUs, the copies lie in this order: class 0, N of class 1 (together
// sharedQevSubLength bytes); class 3, N of class 4 (together sharedNonQevSubLength bytes); N of
// class 5; N of class 2. Copies are whole pages.

extern uint64_t sharedQevSubLength;
extern uint64_t sharedNonQevSubLength;

void* SharedArea_ClassBase(SharedAreaClass which, int copy);
// The machine page number of a page of that copy.
uint64_t SharedArea_LookUpMPN(SharedAreaClass which, int copy, uint32_t page);

struct SharedAreaClassInfo {
    const SharedAreaVarDesc* variables;
    uint32_t numVariables;
    void* firstCopy;  // classes 0 to 2, else null
    uint32_t pagesPerCopy;
    uint32_t numCopies;
};
SharedAreaClassInfo SharedArea_GetClassInfo(SharedAreaClass which);

// The sections of the image that hold a class: ".shared_per_vm" and its like. Null, or false, for
// what is no class.
const char* SharedArea_ClassSectionName(int which);
[[nodiscard]] bool SharedArea_ClassFromSectionName(std::string_view name, SharedAreaClass* which);

// An entry of the image's tables of variables: sections ".shared_per_vm_meta" and its like.
struct SharedAreaVarDesc {
    char name[40];    // padded with NULs, which a name of 40 characters has none of
    uint32_t offset;  // within one copy of the class
    uint32_t size;
};
static_assert(sizeof(SharedAreaVarDesc) == 48 && offsetof(SharedAreaVarDesc, offset) == 40);
