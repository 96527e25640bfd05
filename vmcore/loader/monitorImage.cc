// Builds the monitor's image from the program's section "vmmblob", and answers questions about it.
#include "vmcore/loader/monitorImage.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "lib/config/configDB.h"
#include "lib/elf/loader.h"
#include "lib/log/log.h"
#include "lib/misc/l2Libc.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "lib/string/str.h"
#include "qev/main/qev.h"
#include "qev/main/vm.h"
#include "vmcore/linker/linker.h"
#include "vmcore/loader/moduleSelection.h"
#include "vmcore/sharedArea.h"
#include "vmcore/userCalls.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "vmcore/loader/vmloader"

namespace {

constexpr char kModuleSuffix[] = ".vmm64";

constexpr char kReservationsObject[] = "{SharedAreaReservations}";

// ---- What was chosen. It outlives the image: the monitor asks for it (user call 384). ----

struct Reservation {
    std::string name;
    uint32_t offset;
};
struct Selection {
    std::vector<std::string> modules;
    std::vector<Reservation> reservations;
    uint32_t numVCPUs;
    uint32_t reservedSize;
    bool useUnwind;
};
Selection selection;

// The same as the monitor gets it; offsets in bytes.
struct VMLoaderState {
    char modules[18][20];  // 0
    uint32_t numModules;   // 360
    uint8_t reserved364[24];
    struct {
        char name[40];
        uint32_t offset;
    } reservations[20];        // 388
    uint32_t numReservations;  // 1268
    uint32_t numVCPUs;
    uint32_t reservedSize;
    uint32_t useUnwind;
};
static_assert(offsetof(VMLoaderState, reservations) == 388 &&
              offsetof(VMLoaderState, numReservations) == 1268 && sizeof(VMLoaderState) == 1284);

void CopyStateToMonitor(UserCallBlock* block) {
    auto* state = block->As<VMLoaderState>();
    *state = {};
    // What doesn't fit stays out: the monitor was linked with all of it.
    state->numModules =
        static_cast<uint32_t>(std::min(selection.modules.size(), std::size(state->modules)));
    for (uint32_t index = 0; index < state->numModules; index++) {
        Str_Strcpy(state->modules[index], selection.modules[index].c_str(),
                   sizeof state->modules[index]);
    }
    state->numReservations = static_cast<uint32_t>(
        std::min(selection.reservations.size(), std::size(state->reservations)));
    for (uint32_t index = 0; index < state->numReservations; index++) {
        Str_Strcpy(state->reservations[index].name, selection.reservations[index].name.c_str(),
                   sizeof state->reservations[index].name);
        state->reservations[index].offset = selection.reservations[index].offset;
    }
    state->numVCPUs = selection.numVCPUs;
    state->reservedSize = selection.reservedSize;
    state->useUnwind = selection.useUnwind;
}

// ---- The program's file and the image ----

LoaderElfPtr blob;
LoaderElfPtr container;  // of the modules, within the blob

struct Image : VMLoaderImage {
    LinkerPtr link;
};
std::unique_ptr<Image> theImage;

// While it lives, the loader's memory comes from its own heap.
class LoaderHeapUse {
  public:
    LoaderHeapUse() { L2Libc_BeginUse(); }
    ~LoaderHeapUse() { L2Libc_EndUse(); }
    LoaderHeapUse(const LoaderHeapUse&) = delete;
    LoaderHeapUse& operator=(const LoaderHeapUse&) = delete;
};

LoaderElfPtr OpenSection(const LoaderElf* elf, const std::string& name,
                         const std::string& newName) {
    const int section = elf ? Loader_FindSection(elf, name) : -1;
    LoaderElfPtr inner = section < 0 ? nullptr : Loader_OpenElfSection(elf, section);
    if (inner) {
        Loader_SetName(inner.get(), newName);
    }
    return inner;
}

// The program's section "vmmblob", opened until VMLoader_Unload. Null when there is none.
const LoaderElf* GetBlob() {
    if (!blob) {
        const LoaderElfPtr program = Loader_OpenElfFd(QEV_OpenOwnExecutable());
        blob = OpenSection(program.get(), "vmmblob", kVMLoaderBlobName);
    }
    return blob.get();
}

LoaderElfPtr OpenModule(const std::string& module) {
    if (!container) {
        container = OpenSection(GetBlob(), "vmmmods", "vmmmods");
    }
    const std::string name = module + kModuleSuffix;
    LoaderElfPtr elf = OpenSection(container.get(), name, name);
    if (!elf) {
        Warning("VMLoader: the program has no monitor module %s.\n", name.c_str());
    }
    return elf;
}

bool IsOneOf(std::string_view name, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, name) != names.end();
}

bool IsSharedVariables(std::string_view name) {
    SharedAreaClass which;
    return SharedArea_ClassFromSectionName(name, &which);
}

bool IsKnown(std::string_view name) {
    return IsSharedVariables(name) ||
           (name.ends_with("_meta") && IsSharedVariables(name.substr(0, name.size() - 5))) ||
           IsOneOf(name, {".bss", ".crosspage", ".ctors", ".data", ".patch", ".patchtext",
                          ".rodata", ".scb", ".statinfo", ".statvars", ".strings", ".text",
                          ".vmmaddr", ".vmmunwind"});
}

VMLoaderSection DescribeSection(const LinkerContext* link, int index) {
    const std::string_view name = Linker_GetSectionName(link, index);
    const uint64_t size = Linker_GetSectionSize(link, index);
    if (size == 0 || !IsKnown(name)) {
        return {};
    }
    const uint64_t address = Linker_GetSectionAddr(link, index);
    return {.name = std::string(name),
            .size = size,
            .address = address,
            .writable =
                IsSharedVariables(name) || IsOneOf(name, {".data", ".ctors", ".bss", ".statvars"}),
            .executable = name == ".text",
            .oneCopy = IsOneOf(
                name, {".text", ".rodata", ".shared_per_vm_qev", ".shared_per_vm", ".vmmunwind"}),
            .mapped = address != 0 && address != 0x40000000};
}

void CheckOverlaps(const std::vector<VMLoaderSection>& sections) {
    for (const VMLoaderSection& first : sections) {
        for (const VMLoaderSection& second : sections) {
            if (&first != &second && first.mapped && second.mapped &&
                second.address >= first.address && second.address - first.address < first.size) {
                Warning("Update vmm64.modular.ld.\n");
                Warning("%lx %lx %lx %lx\n", first.address, first.size, second.address,
                        second.size);
                Panic("Monitor sections overlap: '%s' & '%s'\n", first.name.c_str(),
                      second.name.c_str());
            }
        }
    }
}

LinkerPtr Link() {
    LinkerPtr link = Linker_Create();
    for (const std::string& module : selection.modules) {
        LoaderElfPtr elf = OpenModule(module);
        if (!elf) {
            return nullptr;
        }
        Linker_AddModule(link.get(), std::move(elf));
    }
    // Room for the copies of the virtual CPUs and for the variables of the process.
    const uint64_t copies = selection.numVCPUs;
    Linker_AddSyntheticObject(link.get(), kReservationsObject, ".shared_per_vm_qev",
                              selection.reservedSize, kPageSize);
    Linker_AddSyntheticObject(link.get(), "{SharedInterVcpuQevSection}", ".shared_per_vm_qev",
                              copies * Linker_SumSectionSize(link.get(), ".shared_inter_vcpu_qev"),
                              kPageSize);
    Linker_AddSyntheticObject(link.get(), "{SharedInterVcpuSection}", ".shared_per_vm",
                              copies * Linker_SumSectionSize(link.get(), ".shared_inter_vcpu"),
                              kPageSize);
    if (!selection.useUnwind) {
        Linker_DisableSection(link.get(), ".vmmunwind");
    }
    Linker_DefineAbsolute(link.get(), "numVCPUsAsAddr", selection.numVCPUs);
    Linker_DefineAbsolute(link.get(), "{UseUnwind}", selection.useUnwind);
    for (const Reservation& reservation : selection.reservations) {
        Linker_DefineInObject(link.get(), kReservationsObject, ".shared_per_vm_qev",
                              reservation.name, reservation.offset);
    }
    Linker_Layout(link.get());
    return link;
}

std::unique_ptr<Image> Build() {
    selection = {};
    selection.modules = MonitorModules_Select();
    if (selection.modules.empty()) {
        return nullptr;
    }
    selection.numVCPUs = static_cast<uint32_t>(theCurrentVM->numVCPUs);
    selection.useUnwind = VMLoader_UseUnwind();
    selection.reservedSize = SharedArea_ReservedSize();
    SharedArea_LayoutReservations();
    auto image = std::make_unique<Image>();
    image->link = Link();
    const LinkerContext* link = image->link.get();
    if (link == nullptr) {
        return nullptr;
    }
    image->lowest = ~(kPageSize - 1);
    for (int index = 0; index < Linker_GetNumSections(link); index++) {
        const VMLoaderSection section = DescribeSection(link, index);
        if (section.mapped) {
            image->lowest = std::min(image->lowest, section.address & ~(kPageSize - 1));
            image->highest =
                std::max(image->highest,
                         (section.address + section.size + kPageSize - 1) & ~(kPageSize - 1));
        }
        image->sections.push_back(section);
    }
    CheckOverlaps(image->sections);
    image->entry = Linker_GetEntry(link);
    const int perVM = Linker_FindOutputSection(link, ".shared_per_vm_qev");
    VERIFY(perVM >= 0);
    // Without reservations there is no such place, and nobody asks for it.
    image->reservationOffset =
        selection.reservedSize == 0
            ? 0
            : static_cast<int32_t>(
                  Linker_GetInputSectionAddr(link, kReservationsObject, ".shared_per_vm_qev") -
                  Linker_GetSectionAddr(link, perVM));
    return image;
}

}  // namespace

USER_CALL(USERCALL_COPY_LOADER_STATE, UserCallVMLock::Free, CopyStateToMonitor);

const VMLoaderImage* VMLoader_GetImage() {
    if (!theImage) {
        const LoaderHeapUse use;
        theImage = Build();
    }
    return theImage.get();
}

const VMLoaderSection* VMLoader_FindSection(const VMLoaderImage* image, std::string_view name) {
    const auto found = std::ranges::find(image->sections, name, &VMLoaderSection::name);
    return found == image->sections.end() ? nullptr : &*found;
}

size_t VMLoader_LoadImageSection(const VMLoaderImage* image, size_t section, void* destination) {
    const LinkerPtr& link = static_cast<const Image*>(image)->link;
    const int index = static_cast<int>(section);
    return Linker_LoadSection(
        link.get(), index,
        {static_cast<std::byte*>(destination), Linker_GetSectionSize(link.get(), index)});
}

void VMLoader_AddReservation(const std::string& name, uint32_t offset) {
    selection.reservations.push_back({name, offset});
}

std::optional<VMLoaderBytes> VMLoader_ReadLinkedSection(std::string_view name) {
    const VMLoaderImage* image = VMLoader_GetImage();
    const int section = image ? Linker_FindOutputSection(theImage->link.get(), name) : -1;
    if (section < 0) {
        return {};
    }
    VMLoaderBytes result = {
        .bytes = std::string(Linker_GetSectionSize(theImage->link.get(), section), '\0'),
        .address = Linker_GetSectionAddr(theImage->link.get(), section)};
    if (VMLoader_LoadImageSection(image, static_cast<size_t>(section), result.bytes.data()) !=
        result.bytes.size()) {
        return {};
    }
    return result;
}

const SymbolTable* VMLoader_GetSymbols() {
    return VMLoader_GetImage() ? &Linker_GetSymbols(theImage->link.get()) : nullptr;
}

uint32_t VMLoader_CountPages(VMLoaderPages which) {
    if (VMLoader_GetImage() == nullptr) {
        return 0;
    }
    uint64_t pages = 0;
    for (const VMLoaderSection& section : theImage->sections) {
        if (!section.mapped || IsSharedVariables(section.name) ||
            (which == VMLoaderPages::CodeAndData &&
             !IsOneOf(section.name, {".text", ".rodata", ".data", ".bss"}))) {
            continue;
        }
        const uint64_t spanned = (section.address + section.size + kPageSize - 1) / kPageSize -
                                 section.address / kPageSize;
        pages += section.oneCopy ? spanned : spanned * selection.numVCPUs;
    }
    return static_cast<uint32_t>(pages);
}

std::string VMLoader_ModuleList() {
    VERIFY(theImage != nullptr);
    std::string list;
    const auto add = [&](const std::string& name, uint64_t value) {
        list += Str_AsprintfOrPanic("%s=0x%lx, ", name.c_str(), value);
    };
    for (const std::string& module : selection.modules) {
        list += module + kModuleSuffix + ", ";
    }
    for (const Reservation& reservation : selection.reservations) {
        add("!" + reservation.name, reservation.offset);
    }
    add("{UseUnwind}", selection.useUnwind);
    add("numVCPUsAsAddr", selection.numVCPUs);
    if (selection.reservedSize != 0) {
        add(kReservationsObject, selection.reservedSize);
    }
    const VMLoaderSection* rodata = VMLoader_FindSection(theImage.get(), ".rodata");
    const VMLoaderSection* text = VMLoader_FindSection(theImage.get(), ".text");
    VERIFY(rodata != nullptr && text != nullptr);
    add("{rodataSize}", rodata->size);
    add("{textAddr}", text->address);
    add("{textSize}", text->size);
    return list + "<MonSrcFile>";
}

bool VMLoader_UseUnwind() { return ConfigDB_GetBool(false, "monitor.useUnwind"); }

void VMLoader_Unload() {
    const LoaderHeapUse use;
    theImage.reset();
    container.reset();
    blob.reset();
}

// ---- The blob ----------------------------------------------------------------------------------

int64_t VMLoader_FindBlobSection(std::string_view name) {
    const LoaderElf* elf = GetBlob();
    const int section = elf ? Loader_FindSection(elf, name) : -1;
    return section < 0 ? -1 : static_cast<int64_t>(Loader_GetSectionOffset(elf, section));
}

std::optional<std::string> VMLoader_ReadBlobSection(std::string_view name) {
    const LoaderElf* elf = GetBlob();
    const int section = elf ? Loader_FindSection(elf, name) : -1;
    if (section < 0) {
        return {};
    }
    std::string bytes(Loader_GetSectionSize(elf, section), '\0');
    if (Loader_ReadSectionRaw(elf, section, std::as_writable_bytes(std::span(bytes))) !=
        static_cast<ssize_t>(bytes.size())) {
        return {};
    }
    return bytes;
}

std::optional<uint64_t> VMLoader_GetBlobEntry() {
    const LoaderElf* elf = GetBlob();
    return elf ? std::optional(Loader_GetEntry(elf)) : std::nullopt;
}
