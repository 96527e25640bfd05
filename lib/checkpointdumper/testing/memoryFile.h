// For tests: the storage of a checkpoint file in memory, any of whose calls can be made to fail.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "lib/checkpointdumper/dumper.h"

struct DumperMemoryFile {
    static constexpr uint64_t kErrorCode = 77;

    std::vector<uint8_t> bytes;
    bool isStream = false;  // it has no size and is never synchronised
    // A letter for each call: r(ead), w(rite), h (a write of the header), s(ync), c(lose).
    std::string calls;
    size_t failingCall = SIZE_MAX;  // the index in `calls` of the one that fails

    // A DumperOpenFn, whose data is the file.
    static void* Open(Dumper* dumper, const std::string& path, DumperAccess access, void* file);
    // A handle that opens this file under any path.
    DumperPtr CreateDumper();
};
