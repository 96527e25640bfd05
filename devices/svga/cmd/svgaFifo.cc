/*
 * Takes the guest's commands out of a ring in shared memory, copies them and runs the copies; it
 * also switches the FIFO on and off and saves it. SVGAFifo_Process reads the ring's registers
 * once, then goes through TakeHeader, TakeData and RunCommand for one command after another. The
 * single `command` keeps a copy that isn't finished between passes, and `consumerStalled` says
 * whether there is one. STOP moves as soon as words are copied, not when the command is done. A
 * checkpoint therefore saves both the ring and the pending copy.
 */
#include "devices/svga/cmd/svgaFifo.h"

#include <algorithm>
#include <array>
#include <memory>
#include <utility>

#include "devices/svga/cmd/svgaCmdBuffer.h"
#include "devices/svga/cmd/svgaCmdReader.h"
#include "devices/svga/cmd/svgaFence.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/objects/svga3d.h"
#include "devices/svga/objects/svga3dGuestCaps.h"
#include "devices/svga/screen/svgaScreen.h"
#include "devices/svga/svga.h"
#include "devices/svga/svgaCapabilities.h"
#include "devices/svga/svgaConfig.h"
#include "lib/config/configDB.h"
#include "lib/log/log.h"
#include "lib/misc/page.h"
#include "lib/panic/panic.h"
#include "mks/input/mksGamingMouse.h"
#include "qev/checkpoint/checkpoint.h"
#include "vmcore/memory/mem.h"
#include "vmcore/memory/ovhdMem.h"

namespace {

constexpr uint32_t kWord = sizeof(uint32_t);
// A FIFO with at least this much room before its commands has the registers from 4 on.
constexpr uint32_t kExtendedMin = SVGA_FIFO_3D_CAPS_END * kWord;
constexpr uint32_t kUnused = 0xFFFFFFFF;
constexpr uint32_t kDead = 2;

std::atomic<uint32_t>& Word(uint32_t number) { return svgaUser.fifo[number]; }
uint32_t Read(uint32_t number) { return Word(number).load(std::memory_order_relaxed); }

uint32_t MemWords() { return svgaUser.shared->Get(SVGA_REG_MEM_SIZE) / kWord; }

// ---- The command that is being taken -----------------------------------------------------------

constexpr uint32_t kMaxDataWords = kSVGAMaxCommandBytes / kWord;

// The guest may write a long command piece by piece. Between two passes `consumerStalled` tells
// whether there is one that isn't complete, or waits for the renderer.
struct Command {
    uint32_t id = 0;
    const SVGACmdEntry* entry = nullptr;
    uint32_t headerWords = 0;
    uint32_t dataWords = 0;
    uint32_t dataTaken = 0;
    // The data begins behind the room for the longest header; the header ends there.
    std::array<uint32_t, kSVGAMaxHeaderWords + kMaxDataWords> words;

    uint32_t* Data() { return &words[kSVGAMaxHeaderWords]; }
    // The header lies directly before the data whatever its length: one of 3 words starts 3 words
    // before Data(). All() can thus give both to the handler as one span.
    std::span<uint32_t> Header() { return {Data() - headerWords, headerWords}; }
    std::span<const uint32_t> All() { return {Data() - headerWords, headerWords + dataWords}; }
};
// One command is in progress at a time. Its contents mean something between passes only while
// `consumerStalled` is set.
Command& command = *new Command;

// The guest has written it whole and sees nothing of it in the ring any more, but it isn't done: it
// waits for the renderer, or takes long.
bool IsCommandUnfinished() {
    return svgaUser.shared->consumerStalled != 0 && command.dataTaken == command.dataWords;
}

// What the guest has written and nobody has taken. Its registers are read once.
class Ring {
  public:
    // The guest can change the registers at any time. With these copies, the bounds that IsValid
    // checks are the ones that Take and Next use, and what is written during a pass waits for the
    // next one. Byte offsets become word numbers here.
    Ring()
        : min_(Read(SVGA_FIFO_MIN) / kWord),
          max_(Read(SVGA_FIFO_MAX) / kWord),
          next_(Read(SVGA_FIFO_NEXT_CMD) / kWord),
          stop_(Read(SVGA_FIFO_STOP) / kWord) {}

    bool IsValid() const { return SVGAFifo_RegistersValid(next_, stop_, min_, max_, MemWords()); }
    uint32_t Position() const { return stop_; }
    uint32_t End() const { return next_; }
    uint32_t NumWords() const { return Distance(stop_, next_); }
    uint32_t NumFree() const { return max_ - min_ - NumWords(); }

    void Take(uint32_t count, uint32_t* words) {
        for (uint32_t i = 0; i < count; i++) {
            words[i] = Read(stop_);
            stop_ = Next(stop_);
        }
    }
    void PutBack(uint32_t position) { stop_ = position; }
    // Release order: the words must have been copied before the guest sees their space as free and
    // overwrites it.
    void WriteStop() const { Word(SVGA_FIFO_STOP).store(stop_ * kWord, std::memory_order_release); }

    uint32_t Next(uint32_t position) const { return position + 1 == max_ ? min_ : position + 1; }

  private:
    uint32_t Distance(uint32_t from, uint32_t to) const {
        // With min 100, max 200, from 190 and to 110 this is 200 - 190 + 110 - 100 = 20. Equal
        // positions mean an empty ring, so a full one still has a free word.
        return to >= from ? to - from : max_ - from + to - min_;
    }

    const uint32_t min_;
    const uint32_t max_;
    const uint32_t next_;
    uint32_t stop_;
};

// False when the guest hasn't written the whole header yet.
bool TakeHeader(Ring* ring) {
    // The ring must hold at least one word. Until TakeData writes STOP, taking is local to `ring`,
    // so an incomplete header is put back and read anew in a later pass.
    const uint32_t start = ring->Position();
    ring->Take(1, &command.id);
    command.entry = &SVGACmdReader_Find(command.id);
    command.headerWords = command.entry->headerWords;
    if (ring->NumWords() < command.headerWords) {
        ring->PutBack(start);
        return false;
    }
    ring->Take(command.headerWords, command.Header().data());
    // The length comes from the copied header, as the guest could still change the words in the
    // ring.
    const auto countMore = command.entry->countMore;
    command.dataWords = countMore != nullptr ? countMore(command.Header()) : 0;
    command.dataTaken = 0;
    if (command.dataWords > kMaxDataWords) {
        // Too long for anyone: it is refused, and what follows its header is the next command.
        command.entry = &SVGACmdReader_Find(UINT32_MAX);
        command.headerWords = command.dataWords = 0;
    }
    return true;
}

// False when data is still to come.
bool TakeData(Ring* ring) {
    // Takes what is there and frees it at once, so that a command may be longer than the ring: the
    // guest fills the space again while the rest is awaited. STOP is written even when `count` is
    // 0, which is what frees the header.
    const uint32_t count = std::min(command.dataWords - command.dataTaken, ring->NumWords());
    ring->Take(count, command.Data() + command.dataTaken);
    command.dataTaken += count;
    ring->WriteStop();
    return command.dataTaken == command.dataWords;
}

// False when the command has to wait.
bool RunCommand() {
    // A refused command counts as finished, and the next one follows. Only Retry keeps it: its
    // words stay in `command`, and the request brings the thread back to it.
    const SVGACmdStatus status = SVGACmdReader_Run(*command.entry, command.id, command.All());
    if (status == SVGACmdStatus::Retry) {
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_WAKE);
        return false;
    }
    return true;
}

// ---- Registers ---------------------------------------------------------------------------------

void InitExtendedRegisters(uint32_t minBytes) {
    const uint32_t caps = svgaUser.fifoCaps;
    // Words from MIN on belong to commands, so registers that would lie there are left out.
    const uint32_t end =
        minBytes / kWord < SVGA_FIFO_REGISTERS ? minBytes / kWord : uint32_t{SVGA_FIFO_REGISTERS};
    for (uint32_t i = SVGA_FIFO_CAPABILITIES; i < end; i++) {
        Word(i) = 0;
    }
    Word(SVGA_FIFO_CAPABILITIES) = caps;
    if (!svgaUser.gbObjects) {
        const uint32_t version = SVGA3d_GetHWVersion();
        Word(SVGA_FIFO_3D_HWVERSION) = svgaUser.legacy3dHWVersion ? version : 0;
        Word(SVGA_FIFO_3D_HWVERSION_REVISED) = version;
        for (uint32_t i = SVGA_FIFO_3D_CAPS; const uint32_t word : SVGA3dCaps_FifoRecord()) {
            Word(i++) = word;
        }
    }
    Word(SVGA_FIFO_RESERVED) = kUnused;
    if ((caps & SVGA_FIFO_CAP_DEAD) != 0) {
        Word(SVGA_FIFO_DEAD) = kDead;
    }
    if ((caps & (SVGA_FIFO_CAP_SCREEN_OBJECT | SVGA_FIFO_CAP_SCREEN_OBJECT_2)) != 0) {
        Word(SVGA_FIFO_CURSOR_SCREEN_ID) = kUnused;
    }
}

void ClearExtendedRegisters() {
    for (const SVGAFifoRegister number :
         {SVGA_FIFO_CAPABILITIES, SVGA_FIFO_FLAGS, SVGA_FIFO_FENCE, SVGA_FIFO_PITCHLOCK,
          SVGA_FIFO_CURSOR_ON, SVGA_FIFO_CURSOR_X, SVGA_FIFO_CURSOR_Y, SVGA_FIFO_CURSOR_COUNT,
          SVGA_FIFO_CURSOR_LAST_UPDATED, SVGA_FIFO_3D_CAPS}) {
        Word(number) = 0;
    }
    // 0 would say that no words are reserved; this value says that nothing is known of a
    // reservation, and MoveCommands then assumes its usual one.
    Word(SVGA_FIFO_RESERVED) = kUnused;
}

void SwitchOn() {
    // A command half taken before the FIFO was set up anew must not go on with the new contents,
    // so the stall and the state of a long command are both dropped.
    svgaUser.shared->consumerStalled = 0;
    SVGALongCommand_SelectSource(SVGACommandSource::Fifo);
    SVGALongCommand_Ended();
    const uint32_t minBytes = Read(SVGA_FIFO_MIN);
    svgaUser.fifoExtended = minBytes >= kExtendedMin;
    if (svgaUser.fifoExtended) {
        InitExtendedRegisters(minBytes);
        return;
    }
    static bool logged = false;
    if (!std::exchange(logged, true)) {
        Log("SVGA: Can't enable extended FIFO.\n");
    }
}

void SwitchOff() {
    SVGAShared* const svga = svgaUser.shared;
    svga->consumerStalled = 0;
    MKSGamingMouse_Reset();
    SVGA3d_FifoOff();
    {
        const MXLockScope lock(&svga->commandBufferLock);
        for (SVGACommandContext& context : svga->contexts) {
            context.readIndex = context.writeIndex = context.queued = 0;
            context.enabled = context.preempt = 0;
        }
        SVGA_UpdateCmdBufPending(svga);
    }
    SVGACB_Reset();
    // Without the extended FIFO these words may be commands, so they are cleared only if they were
    // registers.
    if (std::exchange(svgaUser.fifoExtended, false)) {
        ClearExtendedRegisters();
    }
    SVGAScreen_RebuildLegacy();
}

}  // namespace

// ---- Power -------------------------------------------------------------------------------------

void SVGAFifo_Init() {
    svgaUser.legacy3dHWVersion = ConfigDB_GetBool(true, "svga.enableLegacy3dHwVersion");
    svgaUser.fifoCaps = SVGACaps_FIFO();
    if (!Checkpoint_IsRestoring()) {
        SVGAFifo_AllocMem();
    }
}

void SVGAFifo_AllocMem() {
    if (svgaUser.shared->vgaOnly == 0) {
        svgaUser.fifo = static_cast<std::atomic<uint32_t>*>(Mem_Map(
            OvhdUser_SVGAMEM, svgaUser.shared->Get(SVGA_REG_MEM_SIZE), nullptr, MEM_SHARED));
        VERIFY_ALLOCATED(svgaUser.fifo);
    }
}

void SVGAFifo_Free() {
    if (svgaUser.fifo != nullptr) {
        Mem_Unmap(svgaUser.fifo);
    }
    svgaUser.fifo = nullptr;
    svgaUser.fifoExtended = false;
    svgaUser.shared->consumerStalled = 0;
    SVGACB_Reset();
    svgaUser.fifoCaps = 0;
}

// ---- The FIFO ----------------------------------------------------------------------------------

void SVGAFifo_ConfigDone(uint8_t value) {
    SVGAShared* const svga = svgaUser.shared;
    // A VGA-only adapter has no FIFO memory mapped by SVGAFifo_AllocMem, so there are no registers
    // to touch.
    if (svga->vgaOnly != 0) {
        return;
    }
    svga->fifoOn = value;
    value != 0 ? SwitchOn() : SwitchOff();
    SVGAThread_PostRequest(svga, SVGA_REQUEST_DISPATCH);
}

bool SVGAFifo_RegistersValid(uint32_t next, uint32_t stop, uint32_t min, uint32_t max,
                             uint32_t memWords) {
    // All in words. `max` within the memory keeps reads inside the mapping, and `next` and `stop`
    // must be below `max`, since a position that reaches it wraps to `min`.
    return min < max && max <= memWords && min <= stop && stop < max && min <= next && next < max;
}

bool SVGAFifo_IsIdle() {
    if (IsCommandUnfinished()) {
        return false;
    }
    const uint32_t next = Read(SVGA_FIFO_NEXT_CMD);
    const uint32_t stop = Read(SVGA_FIFO_STOP);
    // If not 0, this is how far the guest had written when a pass finished no command and wasn't
    // interrupted. Until NEXT_CMD moves, another pass would be in vain. Invalid registers count as
    // idle too, as SVGAFifo_Process returns at once for them.
    const uint32_t lastPosition = svgaUser.shared->lastFifoPosition;
    return next == stop || (lastPosition != 0 && next == lastPosition) ||
           !SVGAFifo_RegistersValid(next / kWord, stop / kWord, Read(SVGA_FIFO_MIN) / kWord,
                                    Read(SVGA_FIFO_MAX) / kWord, MemWords());
}

void SVGAFifo_BuildDispatch() { SVGACmdReader_BuildTable(); }

uint32_t SVGAFifo_Process() {
    constexpr uint32_t kMaxCommands = 512;  // then fences and requests have their turn
    SVGAShared* const svga = svgaUser.shared;
    Ring ring;
    if (!ring.IsValid()) {
        return 0;
    }
    const uint32_t start = ring.Position();
    // An extended FIFO needn't reach as far as this register, so MIN is checked for it separately.
    const bool tellsBusy = svgaUser.fifoExtended && Read(SVGA_FIFO_MIN) > SVGA_FIFO_BUSY * kWord;
    if (tellsBusy) {
        Word(SVGA_FIFO_BUSY) = 1;
    }
    SVGAFence_SelectQueue(SVGAFenceQueue::Fifo);
    SVGALongCommand_SelectSource(SVGACommandSource::Fifo);
    uint32_t count = 0;
    bool isInterrupted = false;
    // A stalled command is in `command` already, so its header isn't taken again. If data was
    // missing, TakeData goes on where it stopped; if the command is to be retried, TakeData takes
    // 0 words and RunCommand runs the same copy.
    bool isStalled = svga->consumerStalled != 0;
    while (count < kMaxCommands) {
        // Looked at before each command, so that a request doesn't have to wait for up to 512 of
        // them.
        isInterrupted = svga->requests != 0;
        if (isInterrupted || (!isStalled && (ring.NumWords() == 0 || !TakeHeader(&ring)))) {
            break;
        }
        isStalled = true;
        if (!TakeData(&ring)) {
            break;
        }
        isInterrupted = !RunCommand();
        if (isInterrupted) {
            break;
        }
        isStalled = false;
        count++;
    }
    // Must be set before IsCommandUnfinished reads it below. BUSY stays on while a command that
    // was taken whole waits to run again, though the ring may be empty.
    svga->consumerStalled = isStalled;
    SVGAFence_SelectQueue(SVGAFenceQueue::None);
    if (tellsBusy && ring.NumWords() == 0 && !IsCommandUnfinished()) {
        Word(SVGA_FIFO_BUSY) = 0;
    }
    // The rest of a command is to come: nothing can be done before the guest writes on.
    svga->lastFifoPosition = count == 0 && !isInterrupted ? ring.End() * kWord : 0;
    if (ring.Position() != start) {
        SVGA_RaiseIrq(SVGA_IRQ_FIFO_PROGRESS);
    }
    return count;
}

// ---- Checkpoints -------------------------------------------------------------------------------

bool SVGAFifo_CanPause() { return !SVGACB_WillFinish() || svgaConfig.partialCmdBufCheckpoint; }

namespace {

void MoveWord(CheckpointState* state, uint32_t number) {
    // Serves both directions: when saving, the word is written back as it was; when restoring, the
    // loaded value replaces it.
    uint32_t value = Read(number);
    Checkpoint_Uint32(state, {"FIFO", number}, &value);
    Word(number) = value;
}

// The commands that wait, and as much behind them as the guest may have reserved and be filling.
void MoveCommands(CheckpointState* state) {
    constexpr uint32_t kUsualReserve = 6;
    const Ring ring;
    if (svgaUser.shared->fifoOn == 0 || !ring.IsValid()) {
        return;
    }
    uint32_t reserve = kUsualReserve;
    if (svgaUser.fifoExtended && (Read(SVGA_FIFO_CAPABILITIES) & SVGA_FIFO_CAP_RESERVE) != 0 &&
        Read(SVGA_FIFO_RESERVED) != kUnused) {
        reserve = Read(SVGA_FIFO_RESERVED) / kWord;
    }
    // NumFree is at least 1, as `next` and `stop` are both below `max`, so the subtraction can't
    // wrap. With min 256, max 1256, stop 1250 and next 260, 10 words wait; a reserve of 6 makes it
    // 16, namely words 1250 to 1255 and 256 to 265.
    const uint32_t count = ring.NumWords() + std::min(reserve, ring.NumFree() - 1);
    uint32_t position = ring.Position();
    for (uint32_t i = 0; i < count; i++) {
        MoveWord(state, position);
        position = ring.Next(position);
    }
}

// Older checkpoints have an item for each word of the header, by what drawing commands have there.
void RestoreOldHeader(CheckpointState* state, std::span<uint32_t, kSVGAMaxHeaderWords> header) {
    constexpr uint32_t kDefineCursor = 19;
    constexpr uint32_t kDefineAlphaCursor = 22;
    constexpr struct {
        const char* name;
        uint8_t word;
        uint8_t wordOfCursor;
    } kItems[] = {{"fifoLastID", 0, 0},    {"fifoLastWidth", 1, 3},    {"fifoLastHeight", 2, 4},
                  {"fifoLastDepth", 3, 6}, {"fifoLastANDDepth", 5, 5}, {"fifoLastX", 1, 1},
                  {"fifoLastRow", 4, 2},   {"fifoLastY", 4, 2}};
    // The place of an item depends on the command: `fifoLastWidth` is header word 3 for commands
    // 19 and 22, and word 1 for others.
    const bool isCursor = command.id == kDefineCursor || command.id == kDefineAlphaCursor;
    for (const auto& item : kItems) {
        Checkpoint_Uint32(state, item.name, &header[isCursor ? item.wordOfCursor : item.word]);
    }
}

// False for one that no adapter has saved.
bool MoveCommand(CheckpointState* state) {
    const bool saving = Checkpoint_IsSaving();
    bool isPending = saving && svgaUser.shared->consumerStalled != 0;
    Checkpoint_Bool(state, "fifoCont", &isPending);
    if (!isPending) {
        return true;
    }
    uint32_t numWords = saving ? command.headerWords : kSVGAMaxHeaderWords;
    std::array<uint32_t, kSVGAMaxHeaderWords> header = {};
    std::ranges::copy(command.Header(), header.begin());
    Checkpoint_Uint32(state, "fifoLastCommand", &command.id);
    Checkpoint_Uint32(state, "fifoLastNumArgs", &numWords);
    // A count from a checkpoint may exceed the array, so it is cut to its size.
    for (uint32_t i = 0; i < std::min(numWords, kSVGAMaxHeaderWords); i++) {
        Checkpoint_Uint32(state, {"fifoLastArgs", i}, &header[i]);
    }
    if (!saving) {
        RestoreOldHeader(state, header);
        // A pointer can't be saved, so the row is found again by the id. The header's length is
        // the row's and not the saved one, because it decides where the header starts before the
        // data.
        command.entry = &SVGACmdReader_Find(command.id);
        command.headerWords = command.entry->headerWords;
        std::copy_n(header.begin(), command.headerWords, command.Header().begin());
    }
    Checkpoint_Uint32(state, "fifoDataIndex", &command.dataTaken);
    Checkpoint_Uint32(state, "fifoDataSize", &command.dataWords);
    // Checked before the block is loaded, which could otherwise run beyond `words`, and before
    // `consumerStalled` has SVGAFifo_Process go on with the command.
    if (command.dataWords > kMaxDataWords || command.dataTaken > command.dataWords) {
        Log("Invalid pending SVGA FIFO command.\n");
        return false;
    }
    Checkpoint_Block(state, "fifoData", command.Data(), uint64_t{command.dataTaken} * kWord);
    svgaUser.shared->consumerStalled = 1;
    return true;
}

}  // namespace

bool SVGAFifo_Checkpoint(CheckpointState* state) {
    SVGAShared* const svga = svgaUser.shared;
    const bool saving = Checkpoint_IsSaving();
    bool isOn = svga->fifoOn != 0;
    if (!Checkpoint_Bool(state, "fifoOn", &isOn) && !saving) {
        Checkpoint_Bool(state, "accelerated", &isOn);
    }
    svga->fifoOn = isOn && svga->vgaOnly == 0;
    // When restoring, this starts as false, whatever the adapter had before.
    svgaUser.fifoExtended &= saving;
    Checkpoint_Bool(state, "fifoExtended", &svgaUser.fifoExtended);
    if (svga->vgaOnly != 0) {
        svgaUser.fifoExtended = false;
        return true;
    }
    // These come first: MIN limits the loop below, and all four give MoveCommands the ring that it
    // walks.
    for (uint32_t i = SVGA_FIFO_MIN; i <= SVGA_FIFO_STOP; i++) {
        MoveWord(state, i);
    }
    const uint32_t end = std::min(Read(SVGA_FIFO_MIN) / kWord, uint32_t{SVGA_FIFO_REGISTERS});
    for (uint32_t i = SVGA_FIFO_CAPABILITIES; i < end; i++) {
        MoveWord(state, i);
    }
    MoveCommands(state);
    if (!MoveCommand(state)) {
        return false;
    }
    SVGALongCommand_Checkpoint(state);
    if (svgaUser.fifoExtended) {
        // Without the item, the restored register tells which capabilities the guest was shown.
        if (!Checkpoint_Uint32(state, "fifoCapabilities", &svgaUser.fifoCaps) && !saving) {
            svgaUser.fifoCaps = Read(SVGA_FIFO_CAPABILITIES);
        }
        if (!saving && (svgaUser.fifoCaps & SVGA_FIFO_CAP_ACCEL_FRONT) != 0) {
            Word(SVGA_FIFO_FLAGS).fetch_and(~1u);
        }
    }
    if (!saving) {
        SVGACB_Restored();
        SVGAThread_PostRequest(svga, SVGA_REQUEST_DISPATCH);
    }
    return true;
}
