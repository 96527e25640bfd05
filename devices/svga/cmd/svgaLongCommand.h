// Commands that take long.
//
// With one command a guest can ask for hours of work: billions of vertices, or thousands of boxes
// that each cover a whole surface. Such a command is done in parts. After each of them the thread
// goes back to its loop, where others have their turn and the machine can be stopped; the command
// answers SVGACmdStatus::Retry, and goes on where it was when it is run again:
//
//     SVGALongList list(boxes.size());
//     while (list.Next()) {
//         Copy(boxes[list.Index()]);
//         list.AddPixels(...);
//     }
//     return list.End();
//
// Each source of commands can have one that is unfinished.
//
// On the adapter's thread with the user lock held.
#pragma once

#include <cstddef>
#include <cstdint>

#include "devices/svga/cmd/svgaCommand.h"
#include "devices/svga/svgaShared.h"
#include "lib/misc/host/hostinfo.h"
#include "mks/main/mksLocks.h"
#include "mks/renderers/mksRenderOps.h"

struct CheckpointState;

// The progress of the command that runs.
MKSRenderDrawProgress* SVGALongCommand_GetProgress();
// The renderer finishes this part first.
SVGACmdStatus SVGALongCommand_PutOff();

// How long one part may take, and others may have to wait for the locks.
inline constexpr uint64_t kSVGALongCommandPartNs = 50'000'000;

// Calls `draw`, which has the renderer draw something, with the MKS lock held. Where a single part
// has taken long, as when the host's driver compiles shaders, others have their turn before the
// next command.
template <typename Draw>
SVGACmdStatus SVGALongCommand_Draw(Draw draw) {
    MKSRenderDrawProgress* const progress = SVGALongCommand_GetProgress();
    const uint64_t startNs = Hostinfo_MonotonicTimeNS();
    {
        const MKSLockScope lock;
        const MKSRenderLongDraw scope(progress);
        draw();
    }
    if (Hostinfo_MonotonicTimeNS() - startNs > kSVGALongCommandPartNs) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_WAKE);
    }
    return progress->isUnfinished ? SVGALongCommand_PutOff() : SVGACmdStatus::Done;
}

// The numbers of a command's boxes or the like.
class SVGALongList {
  public:
    explicit SVGALongList(size_t size);
    bool Next();  // false at the end, or when the time for this part is up
    size_t Index() const { return index_; }
    bool IsBegun() const { return begin_ != 0; }  // an earlier part has been done
    void AddPixels(uint64_t pixels) { pixels_ += pixels; }
    SVGACmdStatus End();

  private:
    const size_t size_;
    const size_t begin_;
    const uint64_t startNs_;
    size_t index_;
    uint64_t pixels_ = 0;  // that the renderer may still have to draw
    bool isStarted_ = false;
};

// ---- For those who run commands ----------------------------------------------------------------

// The guest can switch command buffers off and use the FIFO while one of their commands waits.
enum class SVGACommandSource : uint8_t { Fifo, Buffers, PriorityBuffers };
void SVGALongCommand_SelectSource(SVGACommandSource source);

// These are about the selected source.
void SVGALongCommand_Ended();  // its command is done or refused, or can't be reached any more
// A command is unfinished: the guest can't take the rest of it back.
bool SVGALongCommand_IsUnfinished();

void SVGALongCommand_Reset();  // no command goes on
void SVGALongCommand_Checkpoint(CheckpointState* state);
