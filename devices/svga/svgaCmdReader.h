// Which of the adapter's commands the guest may use now, how long each is, and running one. The
// rows are those of svgaCommand.h. What a command needs is looked up when the capabilities or the
// renderer change, not for each command.
//
// A command is its id, a header that tells how long it is, and the rest. On the adapter's thread
// with the user lock held.
#pragma once

#include <cstdint>
#include <span>

#include "devices/svga/svgaCommand.h"

inline constexpr uint32_t kSVGAMaxHeaderWords = 64;

// Looks up anew what the adapter offers.
void SVGACmdReader_BuildTable();

// The words of the command's header, without the id; at most kSVGAMaxHeaderWords. The header of a
// 3D command is its size. Any id; 0 for those that nobody knows.
uint32_t SVGACmdReader_HeaderWords(uint32_t id);
// The words behind the header; UINT32_MAX for too many.
uint32_t SVGACmdReader_CountMore(uint32_t id, std::span<const uint32_t> header);

// Done: the command may be run. Retry: it waits for the renderer, which has been asked for.
SVGACmdStatus SVGACmdReader_Check(uint32_t id);
// Runs a command that has passed the check. `words` are its header and the rest.
SVGACmdStatus SVGACmdReader_Run(uint32_t id, std::span<const uint32_t> words);
