#include "devices/svga/cmd/svgaCmdBuffer.h"

#include <array>
#include <optional>
#include <utility>

#include "devices/svga/cmd/svgaCmdReader.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/dx/svgaDXContext.h"
#include "devices/svga/memory/svgaMob.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/svgaConfig.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dCaps.h"
#include "vmcore/memory/physMemHandle.h"

namespace {

constexpr uint32_t kMaxLength = 0x80000;
constexpr uint32_t kWord = sizeof(uint32_t);

// By context: the first buffer of its ring has been begun.
std::array<bool, kSVGAContexts> isPutBack;

// Of the buffer that runs.
uint32_t currentDXContext = kSVGA3dNoId;

// The command that runs, without its id.
std::array<uint32_t, kSVGAMaxHeaderWords + kSVGAMaxBufferedCommandBytes / kWord> words;

// ---- The rings ---------------------------------------------------------------------------------

struct Buffer {
    uint64_t header;
    uint32_t context;
};

std::optional<Buffer> SVGACB_TakeNext() {
    SVGAShared* const svga = svgaUser.shared;
    const MXLockScope lock(&svga->commandBufferLock);
    if (svga->commandBuffersPending == 0) {
        return {};
    }
    const uint32_t number = svga->contexts[1].queued != 0 ? 1 : 0;
    SVGACommandContext& context = svga->contexts[number];
    if (context.preempt != 0) {
        SVGAThread_PostRequest(svga, SVGA_REQUEST_WAKE);  // ends the buffer before its next command
    }
    const Buffer buffer = {context.ring[context.readIndex], number};
    context.ring[context.readIndex] = 0;
    context.readIndex = (context.readIndex + 1) % kSVGAContextRing;
    context.queued--;
    context.taken++;
    SVGA_UpdateCmdBufPending(svga);
    return buffer;
}

// With the rings' lock held. The monitor leaves room for buffers that are taken.
void SVGACB_PutBack(const Buffer& buffer) {
    SVGACommandContext& context = svgaUser.shared->contexts[buffer.context];
    VERIFY(context.queued < kSVGAContextRing);
    context.readIndex = (context.readIndex + kSVGAContextRing - 1) % kSVGAContextRing;
    context.ring[context.readIndex] = buffer.header;
    context.queued++;
    context.taken -= context.taken != 0;
    isPutBack[buffer.context] = true;
    SVGA_UpdateCmdBufPending(svgaUser.shared);
}

// ---- Headers -----------------------------------------------------------------------------------

void WriteHeader(const Buffer& buffer, size_t field, uint32_t value) {
    PhysMem_Write(buffer.header + field, &value, sizeof value, 0, svgaUser.requester);
}

void Complete(const Buffer& buffer, SVGACBStatus status) {
    SVGAShared* const svga = svgaUser.shared;
    SVGALongCommand_Ended();  // the guest may have changed the buffer under its command
    if (status != SVGA_CB_COMPLETED) {
        const MXLockScope lock(&svga->commandBufferLock);
        SVGACommandContext& context = svga->contexts[buffer.context];
        context.enabled = context.preempt = 0;
        SVGA_UpdateCmdBufPending(svga);
    }
    SVGAFence_AddCBCompletion(buffer.header, status, buffer.context);
}

void CompleteAt(const Buffer& buffer, SVGACBStatus status, uint32_t offset) {
    WriteHeader(buffer, offsetof(SVGACBHeader, errorOffset), offset);
    Complete(buffer, status);
}

bool IsHeaderValid(const SVGACBHeader& header, bool wasPutBack) {
    return header.length <= kMaxLength && header.offset <= header.length &&
           (header.offset == 0 || header.offset == header.length || wasPutBack ||
            svgaConfig.partialCmdBufCheckpoint);
}

// False when the buffer names a DX context that doesn't exist.
bool SelectDXContext(const SVGACBHeader& header) {
    if ((header.flags & SVGA_CB_DX_CONTEXT) == 0) {
        return header.dxContext == 0;
    }
    if (SVGA3d_GetDevCap(SVGA3D_CAP_DXCONTEXT) == 0 ||
        SVGADX_GetContext(header.dxContext) == nullptr) {
        return false;
    }
    currentDXContext = header.dxContext;
    return true;
}

// ---- Commands ----------------------------------------------------------------------------------

// Reads a command and runs it. On Retry the caller begins with its id again.
SVGACmdStatus RunCommand(PhysMemCursor* cursor) {
    const uint32_t id = PhysMemCursor_Read32(cursor);
    const SVGACmdEntry& entry = SVGACmdReader_Find(id);
    if (entry.access != SVGACmdStatus::Done) {
        return SVGACmdReader_Run(entry, id, {});
    }
    const uint32_t headerWords = entry.headerWords;
    if (cursor->remaining / kWord < headerWords) {
        return SVGACmdStatus::Refused;
    }
    for (uint32_t i = 0; i < headerWords; i++) {
        words[i] = PhysMemCursor_Read32(cursor);
    }
    uint32_t more = 0;
    if (entry.countMore != nullptr) {
        more = entry.countMore({words.data(), headerWords});
        if (more > kSVGAMaxBufferedCommandBytes / kWord || more > cursor->remaining / kWord) {
            return SVGACmdStatus::Refused;
        }
        PhysMemCursor_Read(cursor, more * kWord, &words[headerWords]);
    }
    return SVGACmdReader_Run(entry, id, {words.data(), headerWords + more});
}

struct Reached {
    SVGACmdStatus status;
    uint32_t remaining;  // bytes behind the last command that was run, or behind a refused one
};

// Until the end, an error, or a request to the thread. A command that has been begun gets a part
// done in any case: of a buffer that the guest wants to end, each try begins with a request.
Reached RunCommands(PhysMemCursor cursor) {
    while (cursor.remaining >= kWord) {
        const uint32_t before = cursor.remaining;
        if (svgaUser.shared->requests != 0 && !SVGALongCommand_IsUnfinished()) {
            return {SVGACmdStatus::Retry, before};
        }
        const SVGACmdStatus status = RunCommand(&cursor);
        if (status == SVGACmdStatus::Retry) {
            SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_WAKE);
            return {status, before};
        }
        if (status == SVGACmdStatus::Refused) {
            return {status, cursor.remaining};
        }
    }
    return {cursor.remaining == 0 ? SVGACmdStatus::Done : SVGACmdStatus::Refused, cursor.remaining};
}

// Nothing when the commands can't be reached.
std::optional<Reached> RunFromMemory(const SVGACBHeader& header) {
    PhysMemHandle handle;
    if (header.commands > UINT64_MAX - header.length ||
        !PhysMem_GetChecked(header.commands + header.offset, header.length - header.offset,
                            PHYSMEM_READ, svgaUser.requester, &handle)) {
        return {};
    }
    PhysMemCursor cursor;
    PhysMemCursor_InitHandle(&cursor, &handle);
    const Reached reached = RunCommands(cursor);
    PhysMem_Release(&handle);
    return reached;
}

std::optional<Reached> RunFromMob(const SVGACBHeader& header) {
    if (!svgaUser.shared->Has(SVGA_CAP_DX) || !svgaUser.gbObjects) {
        return {};
    }
    const auto mobid = static_cast<uint32_t>(header.commands);
    const auto offset = static_cast<uint32_t>(header.commands >> 32);
    const SVGAMobMapping commands = SVGAMob_MapRange(mobid, SVGA_MOB_READ, offset, header.length);
    if (!commands) {
        return {};
    }
    PhysMemCursor cursor;
    PhysMemCursor_Init(&cursor, commands.Data() + header.offset, header.length - header.offset);
    return RunCommands(cursor);
}

// The commands from `offset` on run later, unless the guest has asked to end the buffer there: then
// false. A command that has been begun isn't left undone.
bool PutOff(const Buffer& buffer, uint32_t offset) {
    SVGAShared* const svga = svgaUser.shared;
    const MXLockScope lock(&svga->commandBufferLock);
    if (svga->contexts[buffer.context].preempt != 0 && !SVGALongCommand_IsUnfinished()) {
        return false;
    }
    WriteHeader(buffer, offsetof(SVGACBHeader, offset), offset);
    SVGACB_PutBack(buffer);
    return true;
}

void Run(const Buffer& buffer) {
    SVGACBHeader header;
    PhysMem_Read(buffer.header, &header, sizeof header, 0, svgaUser.requester);
    const bool wasPutBack = std::exchange(isPutBack[buffer.context], false);
    if (!IsHeaderValid(header, wasPutBack)) {
        return Complete(buffer, SVGA_CB_HEADER_ERROR);
    }
    if (header.offset == header.length) {
        return Complete(buffer, SVGA_CB_COMPLETED);
    }
    std::optional<Reached> reached;
    if (SelectDXContext(header)) {
        reached = (header.flags & SVGA_CB_MOB) != 0 ? RunFromMob(header) : RunFromMemory(header);
        currentDXContext = kSVGA3dNoId;
    }
    if (!reached) {
        return Complete(buffer, SVGA_CB_HEADER_ERROR);
    }
    const uint32_t offset = header.length - reached->remaining;
    switch (reached->status) {
        case SVGACmdStatus::Done:
            return Complete(buffer, SVGA_CB_COMPLETED);
        case SVGACmdStatus::Refused:
            return CompleteAt(buffer, SVGA_CB_COMMAND_ERROR, offset);
        case SVGACmdStatus::Retry:
            if (!PutOff(buffer, offset)) {
                CompleteAt(buffer, SVGA_CB_PREEMPTED, offset);
            }
            return;
    }
}

}  // namespace

void SVGACB_Reset() {
    isPutBack = {};
    SVGALongCommand_Reset();
}
void SVGACB_Restored() { isPutBack.fill(true); }

uint32_t SVGACB_GetDXContext() { return currentDXContext; }

bool SVGACB_WillFinish() {
    const SVGAShared& svga = *svgaUser.shared;
    return (isPutBack[0] || isPutBack[1]) && svga.IsEnabled() && svga.commandBuffersPending != 0 &&
           svga.consumerStalled == 0;
}

void SVGACB_Process() {
    if (const std::optional<Buffer> buffer = SVGACB_TakeNext()) {
        const bool hasPriority = buffer->context != 0;
        SVGAFence_SelectQueue(hasPriority ? SVGAFenceQueue::Priority : SVGAFenceQueue::Fifo);
        SVGALongCommand_SelectSource(hasPriority ? SVGACommandSource::PriorityBuffers
                                                 : SVGACommandSource::Buffers);
        Run(*buffer);
        SVGAFence_SelectQueue(SVGAFenceQueue::None);
    }
}
