// The region of a sparse extent that holds a descriptor: the text or the package, then zeros.
//
// A power cut can tear a write between two pages. A descriptor that has more than one is therefore
// first stored at the region's end, where other programs don't look:
//
//     bytes  meaning
//     any    the new descriptor
//     8      the letters "qevRedo\0"
//     4      its length, little-endian
//     4      its CRC-32, little-endian
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Finishes in memory what a power cut interrupted.
void EmbeddedDescriptor_Redo(std::string* region);

struct EmbeddedDescriptorStep {
    size_t offset;  // in the region
    std::string bytes;
};
// What replaces the descriptor, each step to be written and synced before the next. `fileOffset` is
// the region's. One that doesn't fit twice is overwritten at once.
std::vector<EmbeddedDescriptorStep> EmbeddedDescriptor_PlanWrite(std::string region,
                                                                 uint64_t fileOffset,
                                                                 std::string_view descriptor);
