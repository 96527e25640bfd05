// The sections are read through the ELF reader, from the program's file.
#include "qev/main/host/executableSections.h"

#include <cstdint>
#include <span>

#include "lib/elf/loader.h"
#include "qev/main/qev.h"

namespace {

// No section of ours comes near it; a damaged file doesn't make the process ask for more.
constexpr uint64_t kMaxSectionBytes = 256 << 20;

}  // namespace

std::optional<std::string> VMLoader_LoadSection(const std::string& name) {
    const LoaderElfPtr program = Loader_OpenElfFd(QEV_OpenOwnExecutable());
    const int section = program ? Loader_FindSection(program.get(), name) : -1;
    if (section <= 0) {  // the first one is none
        return {};
    }
    const uint64_t inflated = Loader_GetSectionEntSize(program.get(), section);
    const uint64_t size = inflated != 0 ? inflated : Loader_GetSectionSize(program.get(), section);
    if (size > kMaxSectionBytes) {
        return {};
    }
    std::string bytes(size, '\0');
    if (Loader_LoadSection(program.get(), section, inflated != 0,
                           std::as_writable_bytes(std::span(bytes))) !=
        static_cast<ssize_t>(size)) {
        return {};
    }
    return bytes;
}
