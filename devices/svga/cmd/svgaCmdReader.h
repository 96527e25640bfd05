// Which of the adapter's commands the guest may use now, how long each is, and running one. The
// rows are those of svgaCommand.h. What a command needs is looked up when the capabilities or the
// renderer change, not for each command.
//
// A command is its id, a header that tells how long it is, and the rest. On the adapter's thread
// with the user lock held.
#pragma once

#include <cstdint>
#include <span>

#include "devices/svga/cmd/svgaCommand.h"

inline constexpr uint32_t kSVGAMaxHeaderWords = 64;

struct SVGACmdEntry {
    uint8_t headerWords = 0;  // without the id; of a 3D command, its size
    // Done: the command may be run. Retry: it waits for the renderer.
    SVGACmdStatus access = SVGACmdStatus::Refused;
    // The words behind the header; UINT32_MAX for too many. Null: none.
    uint32_t (*countMore)(std::span<const uint32_t> header) = nullptr;
    const SVGACmdRow* row = nullptr;
};

// Looks up anew what the adapter offers.
void SVGACmdReader_BuildTable();

// Any id; an unknown command has no header and is refused.
const SVGACmdEntry& SVGACmdReader_Find(uint32_t id);

// Runs a command if it may be. `words` are its header and the rest. One that waits for the renderer
// asks for it.
SVGACmdStatus SVGACmdReader_Run(const SVGACmdEntry& entry, uint32_t id,
                                std::span<const uint32_t> words);
