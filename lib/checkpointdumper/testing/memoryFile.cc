// A checkpoint file in memory.
#include "lib/checkpointdumper/testing/memoryFile.h"

#include <algorithm>
#include <cstring>

namespace {

DumperMemoryFile& FileOf(const Dumper* dumper) {
    return *static_cast<DumperMemoryFile*>(Dumper_GetStorageHandle(dumper));
}

bool Succeeds(Dumper* dumper, char call, bool possible = true) {
    DumperMemoryFile& file = FileOf(dumper);
    file.calls += call;
    if (possible && file.calls.size() - 1 != file.failingCall) {
        return true;
    }
    Dumper_SetError(dumper, DumperMemoryFile::kErrorCode);
    return false;
}

bool Read(Dumper* dumper, void* buffer, size_t count) {
    const std::vector<uint8_t>& bytes = FileOf(dumper).bytes;
    const uint64_t at = Dumper_GetPosition(dumper);
    if (!Succeeds(dumper, 'r', at <= bytes.size() && count <= bytes.size() - at)) {
        return false;
    }
    memcpy(buffer, &bytes[at], count);
    return true;
}

bool Write(Dumper* dumper, const void* buffer, size_t count) {
    std::vector<uint8_t>& bytes = FileOf(dumper).bytes;
    const uint64_t at = Dumper_GetPosition(dumper);
    if (!Succeeds(dumper, at == 0 ? 'h' : 'w')) {
        return false;
    }
    bytes.resize(std::max(bytes.size(), at + count));
    memcpy(&bytes[at], buffer, count);
    return true;
}

bool Close(Dumper* dumper) { return Succeeds(dumper, 'c'); }
bool Sync(Dumper* dumper) { return Succeeds(dumper, 's'); }
std::optional<uint64_t> Size(Dumper* dumper) { return FileOf(dumper).bytes.size(); }
std::string ErrorText(uint64_t) { return "The test's file failed"; }

constexpr DumperStorageOps kFileOps = {
    .close = Close,
    .read = Read,
    .write = Write,
    .sync = Sync,
    .size = Size,
    .errorText = ErrorText,
};
constexpr DumperStorageOps kStreamOps = {
    .close = Close,
    .read = Read,
    .write = Write,
    .errorText = ErrorText,
};

}  // namespace

void* DumperMemoryFile::Open(Dumper* dumper, const std::string&, DumperAccess, void* file) {
    const bool isStream = static_cast<DumperMemoryFile*>(file)->isStream;
    Dumper_SetStorageOps(dumper, isStream ? &kStreamOps : &kFileOps);
    return file;
}

DumperPtr DumperMemoryFile::CreateDumper() { return Dumper_Create(Open, this); }
