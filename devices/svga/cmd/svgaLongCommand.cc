/*
 * Keeps the progress of one long command for each source and cuts lists of work into parts.
 * SVGALongList begins at the range that the selected source's record holds, Next goes on until
 * items, pixels or time run out, and End reports Done or stores the index for the next run. The
 * source must be selected first, since the progress that a list reads and writes is the selected
 * one's.
 */
#include "devices/svga/cmd/svgaLongCommand.h"

#include <array>

#include "devices/svga/cmd/svgaFence.h"
#include "lib/misc/host/hostinfo.h"
#include "qev/checkpoint/checkpoint.h"

namespace {

// One copy of 32768 x 32768 pixels uses up a part by itself.
constexpr uint64_t kPartPixels = uint64_t{1} << 30;

std::array<MKSRenderDrawProgress, 3> unfinished;  // by source
SVGACommandSource current = SVGACommandSource::Fifo;

}  // namespace

MKSRenderDrawProgress* SVGALongCommand_GetProgress() {
    return &unfinished[static_cast<size_t>(current)];
}

SVGACmdStatus SVGALongCommand_PutOff() {
    SVGAFence_WaitToken(SVGAFence_AddHostSync());
    return SVGACmdStatus::Retry;
}

// ---- Lists -------------------------------------------------------------------------------------

SVGALongList::SVGALongList(size_t size)
    : size_(size),
      begin_(SVGALongCommand_GetProgress()->range),
      startNs_(Hostinfo_MonotonicTimeNS()),
      index_(begin_) {}

bool SVGALongList::Next() {
    // The first call skips the limits, so each part gets at least one item done and a retried
    // command moves on.
    if (!isStarted_) {
        isStarted_ = true;
        return index_ < size_;
    }
    index_++;
    return index_ < size_ && pixels_ < kPartPixels &&
           Hostinfo_MonotonicTimeNS() - startNs_ < kSVGALongCommandPartNs;
}

SVGACmdStatus SVGALongList::End() {
    // Next stops on the first item that isn't done: of 10 items with the time up after number 3,
    // range becomes 4.
    if (index_ >= size_) {
        return SVGACmdStatus::Done;
    }
    *SVGALongCommand_GetProgress() = {.isUnfinished = true, .range = static_cast<uint32_t>(index_)};
    return SVGALongCommand_PutOff();
}

// ---- Running -----------------------------------------------------------------------------------

void SVGALongCommand_SelectSource(SVGACommandSource source) { current = source; }

void SVGALongCommand_Ended() { *SVGALongCommand_GetProgress() = {}; }

bool SVGALongCommand_IsUnfinished() { return SVGALongCommand_GetProgress()->isUnfinished; }

void SVGALongCommand_Reset() { unfinished = {}; }

void SVGALongCommand_Checkpoint(CheckpointState* state) {
    if (!Checkpoint_IsSaving()) {
        SVGALongCommand_Reset();
    }
    for (size_t i = 0; i < unfinished.size(); i++) {
        MKSRenderDrawProgress& progress = unfinished[i];
        if (Checkpoint_IsSaving() && !progress.isUnfinished) {
            continue;
        }
        const CheckpointItems item(state, static_cast<int>(i));
        item("longCommand", &progress.isUnfinished);
        item("longCommandRange", &progress.range);
        item("longCommandInstance", &progress.instance);
        item("longCommandVertex", &progress.vertex);
        item("longCommandPrimitive", &progress.primitive);
        item("longCommandBand", &progress.band);
    }
}
