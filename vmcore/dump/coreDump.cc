// The monitor's core dump "vmmcores": an ELF core file that holds a core file for each virtual CPU.
//
//     headers             program headers: notes, build block, one for each virtual CPU, and one
//                         for all that follows them
//     notes, build block
//     per virtual CPU     a core file: headers, notes, the 64 MiB of its monitor, build block
//     address space       the pages of the monitor's address space that the virtual CPUs share
//     machine memory      every other locked page of the machine
//
// A virtual CPU's core file refers to the last two as if they followed it: cut it out, append them,
// and a debugger reads the result. All parts but the first two begin at pages.
//
// The count of program headers is in section header 0, since a machine can have more virtual
// CPUs than the ELF header can count.
#include "vmcore/dump/coreDump.h"

#include <elf.h>
#include <sys/procfs.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <span>
#include <vector>

#include "lib/config/configDB.h"
#include "lib/file/file.h"
#include "lib/log/log.h"
#include "lib/misc/err.h"
#include "lib/panic/panicSupport.h"
#include "lib/productState/productState.h"
#include "lib/string/str.h"
#include "lib/user/msg.h"
#include "qev/main/config/numVCPUs.h"
#include "qev/main/host/vmmonUser.h"
#include "vmcore/cpu/vcpuRegisters.h"
#include "vmcore/dump/coreDumpInt.h"
#include "vmcore/dump/monitorPanic.h"
#include "vmcore/memory/physMemShared.h"
#include "vmcore/monitorPageTables.h"
#include "vmcore/sharedArea.h"
#include "vmcore/sharedState.h"

uint8_t coreDumpSection[128];

namespace {

constexpr const char* kFileName = "vmmcores";
constexpr uint64_t kPage = kCoreDumpPage;

// Program headers of our own.
constexpr uint32_t kBuildBlock = 0x70031337;
constexpr uint32_t kFirstVCPU = 0x70070000;
constexpr uint32_t kSharedMemory = 0x7cab005e;

constexpr uint64_t kMonitorSize = kMonitorPages * kPage;  // at the end of all addresses
constexpr uint64_t kMachineMemoryAddress = 0x80000000;

// The part of the monitor's address space that its virtual CPUs share.
constexpr uint64_t kWindowStart = 0x110000000000;
constexpr uint64_t kWindowEnd = 0x1173c0000000;

constexpr size_t kBatch = 2048;                      // of locked pages
constexpr size_t kGroup = kPage / sizeof(uint64_t);  // pages behind one list of their numbers

constexpr uint64_t RoundUp(uint64_t bytes) { return (bytes + kPage - 1) / kPage * kPage; }

std::string DumpPath(const std::string& name) {
    char directory[PATH_MAX];
    return (getcwd(directory, sizeof directory) == nullptr ? "." : std::string(directory)) + "/" +
           name + ".gz";
}

// `place` tells people which step it was; the numbers never change.
bool LogError(int place) {
    Log("CoreDump error line %d, error %s\n", place, Err_LastErrnoString());
    return false;
}

// ---- What is dumped ----------------------------------------------------------------------------

struct Range {
    uint64_t start;
    uint64_t end;
};

struct Layout {
    int numVCPUs;
    std::string build;
    std::vector<Range> ranges;        // of the shared address space, highest first
    std::vector<uint64_t> rangeMPNs;  // sorted
    uint64_t rangeBytes = 0;
    uint64_t numLocked = 0;   // pages outside the address space
    uint64_t numEntries = 0;  // of main memory
    uint64_t memoryBytes = 0;

    uint64_t HeadBytes() const;  // of a virtual CPU's core file: what is before its memory
    uint64_t VCPUBytes() const { return HeadBytes() + kMonitorSize + RoundUp(build.size()); }
    uint64_t NumVCPUHeaders() const { return ranges.size() + 4; }
};

using TablePage = std::array<uint64_t, 512>;

// Calls `found` with the address and the machine page of every 4 KiB page within the window, in
// order of the addresses.
template <typename Found>
void WalkTables(uint64_t tableMPN, int level, uint64_t start, const Found& found) {
    constexpr uint64_t kPresent = 0x1, kLargePage = 0x80;
    constexpr uint64_t kMPNMask = 0xffffffffff;
    TablePage table;
    const char* error;
    if (!VMMon_ReadPage(tableMPN, table.data(), &error)) {
        return;
    }
    const int shift = 12 + 9 * (level - 1);
    for (size_t i = 0; i < table.size(); i++) {
        const uint64_t address = start + (i << shift);
        const uint64_t mpn = table[i] >> 12 & kMPNMask;
        if (address >= kWindowEnd || address + (uint64_t{1} << shift) <= kWindowStart ||
            (table[i] & kPresent) == 0) {
            continue;
        }
        if (level == 1) {
            found(address, mpn);
        } else if ((table[i] & kLargePage) == 0) {
            WalkTables(mpn, level - 1, address, found);
        }
    }
}

uint64_t SharedRoot() { return *SharedArea_GetPerVCPU<uint64_t>(0, "monASCR3") / kPage; }

void FindAddressSpace(Layout* layout) {
    if (const uint64_t root = SharedRoot(); root != 0) {
        WalkTables(root, 4, 0, [&](uint64_t address, uint64_t mpn) {
            if (layout->ranges.empty() || layout->ranges.back().end != address) {
                layout->ranges.push_back({address, address});
            }
            layout->ranges.back().end += kPage;
            layout->rangeBytes += kPage;
            layout->rangeMPNs.push_back(mpn);
        });
    }
    std::reverse(layout->ranges.begin(), layout->ranges.end());
    std::sort(layout->rangeMPNs.begin(), layout->rangeMPNs.end());
}

// Calls `found` with batches of the locked pages outside the address space, each in order.
template <typename Found>
void WalkLockedPages(const Layout& layout, const Found& found) {
    std::vector<uint64_t> batch;
    batch.reserve(kBatch);
    uint64_t mpn = kVMMonNoMPN;
    do {
        batch.clear();
        while (batch.size() < kBatch && (mpn = VMMon_NextLockedMPN(mpn)) != kVMMonNoMPN) {
            if (!std::binary_search(layout.rangeMPNs.begin(), layout.rangeMPNs.end(), mpn)) {
                batch.push_back(mpn);
            }
        }
        std::sort(batch.begin(), batch.end());
        found(batch);
    } while (mpn != kVMMonNoMPN);
}

std::string BuildBlock(int numVCPUs) {
    const uint32_t version = 6;
    std::string block(reinterpret_cast<const char*>(&version), sizeof version);
    for (const std::string& text :
         {std::string(ProductState_GetVersionWithBuild()), std::string(),
          Str_AsprintfOrPanic("panicVcpuid=%d", *kSharedPanicVCPU.Get()),
          Str_AsprintfOrPanic("vmm64-vcpus:%4u", static_cast<unsigned>(numVCPUs)),
          theMonitor->moduleList, theMonitor->bootloader}) {
        block.append(text.c_str(), strlen(text.c_str()) + 1);
    }
    return block;
}

Layout Plan(int numVCPUs) {
    Layout layout = {.numVCPUs = numVCPUs, .build = BuildBlock(numVCPUs)};
    FindAddressSpace(&layout);
    WalkLockedPages(layout,
                    [&](const std::vector<uint64_t>& batch) { layout.numLocked += batch.size(); });
    if (thePhysMem != nullptr && physMemRegionsQEV[kPhysMemMainMemory].pages != nullptr) {
        layout.numEntries = thePhysMem->regions[kPhysMemMainMemory].numPages;
    }
    // A page of heading, the pages with their lists, and the table of page entries behind a page.
    const uint64_t lists = (layout.numLocked + kGroup - 1) / kGroup;
    layout.memoryBytes =
        (layout.numLocked + lists + 2) * kPage + layout.numEntries * sizeof(PhysMemPageEntry);
    return layout;
}

// ---- ELF ---------------------------------------------------------------------------------------

constexpr uint64_t kProgramHeaders = sizeof(Elf64_Ehdr) + sizeof(Elf64_Shdr);

bool WriteELFHeader(CoreDumpFile* file, uint64_t numProgramHeaders) {
    Elf64_Ehdr header = {};
    memcpy(header.e_ident, ELFMAG, SELFMAG);
    header.e_ident[EI_CLASS] = ELFCLASS64;
    header.e_ident[EI_DATA] = ELFDATA2LSB;
    header.e_ident[EI_VERSION] = EV_CURRENT;
    header.e_type = ET_CORE;
    header.e_machine = EM_X86_64;
    header.e_version = EV_CURRENT;
    header.e_phoff = kProgramHeaders;
    header.e_shoff = sizeof header;
    header.e_ehsize = sizeof header;
    header.e_phentsize = sizeof(Elf64_Phdr);
    header.e_phnum = PN_XNUM;
    header.e_shentsize = sizeof(Elf64_Shdr);
    header.e_shnum = 1;
    Elf64_Shdr section = {};
    section.sh_info = static_cast<uint32_t>(numProgramHeaders);
    return file->WriteRecord(header) && file->WriteRecord(section);
}

struct Segment {
    uint32_t type;
    uint32_t flags;
    uint64_t offset;
    uint64_t address;
    uint64_t size;
    uint64_t alignment;
};

bool WriteSegment(CoreDumpFile* file, const Segment& segment) {
    const Elf64_Phdr header = {
        .p_type = segment.type,
        .p_flags = segment.flags,
        .p_offset = segment.offset,
        .p_vaddr = segment.address,
        .p_paddr = 0,
        .p_filesz = segment.size,
        .p_memsz = segment.type == PT_NOTE ? 0 : segment.size,
        .p_align = segment.alignment,
    };
    return file->WriteRecord(header);
}

constexpr char kNoteName[] = {'C', 'O', 'R', 'E'};
constexpr uint64_t kEmptyNoteBytes = 512;
constexpr uint64_t kNotesBytes = 3 * (sizeof(Elf64_Nhdr) + sizeof kNoteName) +
                                 sizeof(elf_prstatus) + sizeof(elf_prpsinfo) + kEmptyNoteBytes;
static_assert(sizeof(elf_prstatus) == 336 && sizeof(elf_prpsinfo) == 136);

// All lengths are multiples of 4, so that nothing needs filling.
bool WriteNote(CoreDumpFile* file, uint32_t type, const void* data, uint32_t size) {
    const Elf64_Nhdr header = {.n_namesz = sizeof kNoteName, .n_descsz = size, .n_type = type};
    if (!file->WriteRecord(header)) {
        return LogError(1198);
    }
    if (!file->WriteRecord(kNoteName)) {
        return LogError(1201);
    }
    return file->Write(data, size) || LogError(1210);
}

// `registers` may be null.
bool WriteNotes(CoreDumpFile* file, const MonitorRegisterBlock* registers) {
    constexpr int kProcess = 4753;  // stands for the monitor
    elf_prstatus status = {};
    status.pr_info.si_signo = SIGSEGV;
    status.pr_cursig = SIGSEGV;
    status.pr_pid = kProcess;
    if (registers != nullptr) {
        static_assert(sizeof status.pr_reg == sizeof *registers);
        memcpy(&status.pr_reg, registers, sizeof status.pr_reg);
    }
    elf_prpsinfo info = {};
    info.pr_sname = 'R';
    info.pr_uid = kProcess;
    info.pr_gid = kProcess;
    Str_Strcpy(info.pr_fname, "vmm64", sizeof info.pr_fname);
    Str_Strcpy(info.pr_psargs, "zorvan vmm", sizeof info.pr_psargs);
    static constexpr uint8_t kNoFloatingPoint[kEmptyNoteBytes] = {};
    return WriteNote(file, NT_PRSTATUS, &status, sizeof status) &&
           WriteNote(file, NT_PRPSINFO, &info, sizeof info) &&
           WriteNote(file, NT_FPREGSET, kNoFloatingPoint, sizeof kNoFloatingPoint);
}

uint64_t Layout::HeadBytes() const {
    return RoundUp(kProgramHeaders + NumVCPUHeaders() * sizeof(Elf64_Phdr) + kNotesBytes);
}

// ---- A virtual CPU's core file -----------------------------------------------------------------

bool WriteVCPUHeaders(CoreDumpFile* file, const Layout& layout) {
    const uint64_t numHeaders = layout.NumVCPUHeaders();
    const uint64_t notes = kProgramHeaders + numHeaders * sizeof(Elf64_Phdr);
    const uint64_t memory = layout.HeadBytes();
    // The last byte of all addresses isn't counted, so that their end doesn't wrap around; and the
    // header of the build block begins there, one byte before the block.
    constexpr uint64_t kCounted = kMonitorSize - 1;
    bool ok =
        WriteELFHeader(file, numHeaders) &&
        WriteSegment(file, {PT_NOTE, 0, notes, 0, kNotesBytes, 0}) &&
        WriteSegment(file, {PT_LOAD, PF_R | PF_W | PF_X, memory, -kMonitorSize, kCounted, kPage}) &&
        WriteSegment(file, {kBuildBlock, 0, memory + kCounted, 0, layout.build.size(), 0});
    uint64_t offset = layout.VCPUBytes();
    for (const Range& range : layout.ranges) {
        const uint64_t size = range.end - range.start;
        ok = ok &&
             WriteSegment(file, {PT_LOAD, PF_R | PF_W | PF_X, offset, range.start, size, kPage});
        offset += size;
    }
    return ok && WriteSegment(file, {PT_LOAD, PF_R | PF_W, offset, kMachineMemoryAddress,
                                     layout.memoryBytes, kPage});
}

bool WriteMonitorPages(CoreDumpFile* file, int vcpu) {
    Log("Beginning monitor coredump\n");
    const auto write = [](void* data, const void* page) {
        auto* const to = static_cast<CoreDumpFile*>(data);
        const bool failedBefore = to->Failed();
        return to->Write(page, kPage) || failedBefore;  // logged once is enough
    };
    Monitor_DumpPages(vcpu, kMonitorPages, write, file);
    Log("End monitor coredump\n");
    return !file->Failed();
}

bool WriteVCPU(CoreDumpFile* file, const Layout& layout, int vcpu) {
    Log("Dumping core for vcpu-%d\n", vcpu);
    const uint64_t start = file->Offset();
    if (!WriteVCPUHeaders(file, layout)) {
        return LogError(2061);
    }
    MonitorRegisterBlock registers;
    Monitor_GetVCPUContext(vcpu, &registers);
    return WriteNotes(file, &registers) && file->WriteZerosUntil(start + layout.HeadBytes()) &&
           WriteMonitorPages(file, vcpu) && file->Write(layout.build.data(), layout.build.size()) &&
           file->WriteZerosUntil(start + layout.VCPUBytes());
}

// ---- What all virtual CPUs share ---------------------------------------------------------------

// The tables may have changed since they were measured. What has gone reads as ones, so that the
// rest of the file stays in its place.
bool WriteAddressSpace(CoreDumpFile* file, const Layout& layout) {
    if (layout.ranges.empty()) {
        return true;
    }
    std::vector<std::pair<uint64_t, uint64_t>> pages;  // address, MPN
    WalkTables(SharedRoot(), 4, 0,
               [&](uint64_t address, uint64_t mpn) { pages.emplace_back(address, mpn); });
    for (const Range& range : layout.ranges) {
        uint64_t numRead = 0;
        for (uint64_t address = range.start; address < range.end; address += kPage) {
            const auto page =
                std::lower_bound(pages.begin(), pages.end(), std::pair(address, uint64_t{0}));
            const bool mapped = page != pages.end() && page->first == address;
            bool read = false;
            if (!file->WriteMachinePage(mapped ? page->second : kVMMonNoMPN, address / kPage,
                                        &read)) {
                return false;
            }
            if (!read) {
                Log("couldn't dump page at LA %lx\n", address);
            }
            numRead += read;
        }
        if (numRead != (range.end - range.start) / kPage) {
            Log("CoreDump: size mismatch in MonAS segment at %#lx\n", range.start);
        }
    }
    return true;
}

// The list of the pages' numbers, then the pages. 0 stands for a page that has gone.
bool WriteGroup(CoreDumpFile* file, std::span<const uint64_t> mpns) {
    std::array<uint64_t, kGroup> list = {};
    std::copy(mpns.begin(), mpns.end(), list.begin());
    bool ok = file->WriteRecord(list);
    for (const uint64_t mpn : mpns) {
        ok = ok && (mpn == 0 ? file->WriteZeros(kPage) : file->WriteMachinePage(mpn, mpn, nullptr));
    }
    return ok;
}

// Exactly as many pages as were announced, whatever has been locked or unlocked since.
bool WriteLockedPages(CoreDumpFile* file, const Layout& layout) {
    uint64_t missing = layout.numLocked;
    std::vector<uint64_t> found;
    bool ok = true;
    const auto writeGroups = [&] {
        size_t done = 0;
        while (ok && missing != 0) {
            const size_t size = std::min<uint64_t>(kGroup, missing);
            if (found.size() - done < size) {
                break;
            }
            ok = WriteGroup(file, std::span(found).subspan(done, size));
            done += size;
            missing -= size;
        }
        found.erase(found.begin(), found.begin() + static_cast<ptrdiff_t>(done));
    };
    uint64_t numFound = 0;
    WalkLockedPages(layout, [&](const std::vector<uint64_t>& batch) {
        numFound += batch.size();
        if (missing != 0) {
            found.insert(found.end(), batch.begin(), batch.end());
            writeGroups();
        }
    });
    if (numFound < layout.numLocked) {
        Log("Coredump encountered underflow %ld:%ld \n", layout.numLocked, numFound);
        while (ok && missing != 0) {
            found.resize(std::min<uint64_t>(kGroup, missing), 0);
            writeGroups();
        }
    } else if (numFound > layout.numLocked) {
        Log("Coredump encountered overflow %ld:%ld \n", layout.numLocked, numFound);
    }
    return ok;
}

// In the file, an entry without a machine page says so also when it never had one.
bool WritePageEntries(CoreDumpFile* file, uint64_t numEntries) {
    const std::span entries(physMemRegionsQEV[kPhysMemMainMemory].pages, numEntries);
    std::array<PhysMemPageEntry, kPage / sizeof(PhysMemPageEntry)> block;
    bool ok = true;
    for (size_t done = 0; ok && done < entries.size(); done += block.size()) {
        const auto part = entries.subspan(done, std::min(block.size(), entries.size() - done));
        std::ranges::copy(part, block.begin());
        for (PhysMemPageEntry& entry : block) {
            entry.SetMPN(entry.GetMPN());
        }
        ok = file->Write(block.data(), part.size_bytes());
    }
    return ok;
}

bool WriteMachineMemory(CoreDumpFile* file, const Layout& layout) {
    const uint64_t start = file->Offset();
    const uint64_t reserved = 0;  // the monitor's
    bool ok = file->WriteRecord(coreDumpSection) && file->WriteRecord(layout.numLocked) &&
              file->WriteZerosUntil(start + kPage) && WriteLockedPages(file, layout) &&
              file->WriteRecord(reserved) && file->WriteZeros(kPage - sizeof reserved);
    ok = ok && WritePageEntries(file, layout.numEntries);
    return (ok && file->Offset() - start == layout.memoryBytes) || LogError(1686);
}

// ---- The whole ---------------------------------------------------------------------------------

bool WriteHeaders(CoreDumpFile* file, const Layout& layout) {
    const auto numVCPUs = static_cast<uint64_t>(layout.numVCPUs);
    const uint64_t numHeaders = numVCPUs + 3;
    if (!WriteELFHeader(file, numHeaders)) {
        return LogError(2281);
    }
    uint64_t offset = kProgramHeaders + numHeaders * sizeof(Elf64_Phdr);
    const uint64_t build = offset + kNotesBytes;
    bool ok = WriteSegment(file, {PT_NOTE, 0, offset, 0, kNotesBytes, 0}) &&
              WriteSegment(file, {kBuildBlock, 0, build, 0, layout.build.size(), 0});
    offset = RoundUp(build + layout.build.size());
    for (uint32_t vcpu = 0; vcpu < numVCPUs; vcpu++) {
        ok = ok && WriteSegment(file, {kFirstVCPU + vcpu, 0, offset, 0, layout.VCPUBytes(), kPage});
        offset += layout.VCPUBytes();
    }
    return ok && WriteSegment(file, {kSharedMemory, 0, offset, 0,
                                     layout.rangeBytes + layout.memoryBytes, kPage});
}

bool WriteDump(CoreDumpFile* file, const Layout& layout) {
    if (!WriteHeaders(file, layout) || !WriteNotes(file, nullptr) ||
        !file->Write(layout.build.data(), layout.build.size()) ||
        !file->WriteZerosUntil(RoundUp(file->Offset()))) {
        return false;
    }
    for (int vcpu = 0; vcpu < layout.numVCPUs; vcpu++) {
        if (!WriteVCPU(file, layout, vcpu)) {
            return false;
        }
    }
    return WriteAddressSpace(file, layout) && WriteMachineMemory(file, layout) && file->Close();
}

bool DumpAll(std::string* path, bool panic) {
    int numVCPUs = 0;
    for (const uint64_t word : vcpuSetFull.words) {
        numVCPUs += std::popcount(word);
    }
    if (theMonitor == nullptr || numVCPUs == 0) {
        return false;  // there is no monitor
    }
    vcFetchSystemRegisters();
    if (panic && monGuestDumpOnPanic) {
        Log("%s: dumping state of the VM\n", "CoreDump_Elf");
        CoreDump_WriteGuest(numVCPUs);
    }
    const auto file = CoreDumpFile::Create(kFileName);
    if (file == nullptr || !WriteDump(file.get(), Plan(numVCPUs))) {
        return false;
    }
    if (path != nullptr) {
        *path = file->Path();
    }
    return true;
}

}  // namespace

bool CoreDump(std::string* path, bool panic) {
    // The files have fixed names, and another thread may fail meanwhile.
    static std::atomic<bool> writing = false;
    if (!Panic_MayDumpCore()) {
        Log("CoreDump: none of an encrypted virtual machine.\n");
        return false;
    }
    if (writing.exchange(true)) {
        Log("CoreDump: one is being written.\n");
        return false;
    }
    const bool written = DumpAll(path, panic);
    writing = false;
    return written;
}

void CoreDump_RotateOld() {
    File_Rotate(DumpPath(kFileName), ConfigDB_GetInt32(3, "vmmcores.keepOld"), FileRotation::Shift);
}

// ---- Files -------------------------------------------------------------------------------------

std::unique_ptr<CoreDumpFile> CoreDumpFile::Create(const std::string& name) {
    std::unique_ptr<CoreDumpFile> file(new CoreDumpFile(DumpPath(name)));
    MsgList messages;
    file->chain_ = DataTransform_CreateGzipFileWriter(file->path_, 0600, -1, 0, &messages);
    if (file->chain_ == nullptr) {
        Log("%s", Msg_ListToString(messages).c_str());
        return nullptr;
    }
    Log("Writing monitor file `%s`\n", file->path_.c_str());
    return file;
}

bool CoreDumpFile::Write(const void* data, size_t size) {
    offset_ += size;
    ok_ = ok_ && DataTransform_Write(chain_.get(), DataTransformEnd::No,
                                     {static_cast<const uint8_t*>(data), size}, nullptr);
    return ok_;
}

bool CoreDumpFile::WriteZeros(uint64_t count) {
    static constexpr uint8_t kZeros[kPage] = {};
    while (ok_ && count != 0) {
        const uint64_t size = std::min(count, kPage);
        Write(kZeros, size);
        count -= size;
    }
    return ok_;
}

bool CoreDumpFile::WriteMachinePage(uint64_t mpn, uint64_t page, bool* read) {
    std::array<uint8_t, kPage> contents;
    const char* error = nullptr;
    const bool found = mpn != kVMMonNoMPN && VMMon_ReadPage(mpn, contents.data(), &error);
    if (!found) {
        contents.fill(0xff);
        if (error != nullptr) {
            Log("CoreDump error: %s, page %#lx (%#lx) %s\n", "Read", page, mpn, error);
        }
    }
    if (read != nullptr) {
        *read = found;
    }
    return WriteRecord(contents);
}

bool CoreDumpFile::Close() {
    ok_ = ok_ && DataTransform_Write(chain_.get(), DataTransformEnd::Yes, {}, nullptr);
    chain_.reset();
    return ok_;
}
