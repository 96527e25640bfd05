// Adapting tables to the processor: patch sets set or clear bits of table elements, depending on
// what the host and the guest's processor can do.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

enum class PatchSetMode : int {
    AskProcessor,
    Force,  // every feature counts as present
};

// A piece of an image: its bytes, and the address that the image knows them by.
struct PatchSetSection {
    std::span<std::byte> bytes;
    uint64_t address;
};

// Changes `target` as `patches`, the section of a patch set, says. Both come from this program: a
// set that reaches outside of them ends the process. Main thread, once the processor's features are
// known.
void PatchSet_Apply(const PatchSetSection& target, const PatchSetSection& patches,
                    PatchSetMode mode);
