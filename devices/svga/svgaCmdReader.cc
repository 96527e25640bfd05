/*
 * Finds out how long each of the adapter's commands is, whether the guest may use it now, and runs
 * it. Source files register their rows through SVGACmdRows objects; the first lookup gathers them
 * into a table by id, and BuildTable adds to each row an answer that holds until the next
 * BuildTable. A command passes through HeaderWords, CountMore with the header that was read,
 * Check, and at last Run. An older range of 3D ids has its lengths here, so that such commands can
 * be stepped over.
 */
#include "devices/svga/svgaCmdReader.h"

#include <algorithm>
#include <array>
#include <utility>

#include "devices/svga/svga3d.h"
#include "devices/svga/svgaFifo.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dSize.h"
#include "lib/user/msg.h"
#include "mks/swb/renderMain.h"

#undef VERIFY_SOURCE
#define VERIFY_SOURCE "devices/svga/svgaCmdReader"

namespace {

// The head of the list of registered rows. It is null before any constructor runs, so files may
// register in whatever order their statics are built.
SVGACmdRows* first;

// ---- An older 3D interface ---------------------------------------------------------------------

// Nobody serves its commands any more. They are skipped, for which their lengths must be known.
constexpr uint32_t kFirstLegacy = 1000;
constexpr uint32_t kLastLegacy = 1035;
constexpr uint32_t kEndOf3D = 3000;  // ids up to here have their size behind them

// Header lengths in words without the id, indexed by id - 1000; command 1002 has 7. CountLegacy
// reads its counts out of these headers, so a shorter entry here would make it read past the end.
constexpr std::array<uint8_t, kLastLegacy - kFirstLegacy + 1> kLegacyHeaders = {
    8, 1,  7, 4, 4, 5, 2,  4,  5, 2, 4,  5,  //
    1, 18, 3, 2, 5, 2, 19, 31, 3, 5, 6,  6,  //
    2, 5,  7, 4, 3, 2, 2,  8,  2, 3, 15, 5};

bool IsLegacy(uint32_t id) { return id >= kFirstLegacy && id <= kLastLegacy; }

// Returns the words behind a legacy header, which must be there in full. The counts are whatever
// the guest wrote, so they are added and multiplied with the SVGA3dSize functions and not with
// plain operators.
uint32_t CountLegacy(uint32_t id, std::span<const uint32_t> header) {
    constexpr uint32_t kWithRects = 1000;  // 5 words each, counted by stage
    constexpr uint32_t kFirstCount = 2;
    constexpr uint32_t kNumCounts = 6;
    // Commands with one array behind the header. For id 1002 with 10 in header word 6, 10 * 6 = 60
    // words follow.
    constexpr struct {
        uint32_t id;
        uint32_t word;  // of the header: a count
        uint32_t size;  // of each, in words
    } kArrays[] = {{1002, 6, 6}, {1003, 3, 6}, {1004, 3, 6}, {1015, 1, 2}, {1017, 1, 3},
                   {1023, 5, 4}, {1024, 1, 6}, {1027, 3, 1}, {1032, 1, 1}, {1033, 2, 1}};
    if (id == kWithRects) {
        uint32_t count = 0;
        // Words 2 to 7 are the counts of six stages. With 3, 1, 0, 0, 0, 0 there are 4 rectangles,
        // which take 20 words.
        for (const uint32_t part : header.subspan(kFirstCount, kNumCounts)) {
            count = SVGA3dSize_Add(count, part);
        }
        return SVGA3dSize_Multiply(count, 5);
    }
    const auto* const array =
        std::ranges::find(kArrays, id, [](const auto& row) { return row.id; });
    // An id that isn't in the list has nothing behind its header.
    return array != std::end(kArrays) ? SVGA3dSize_Multiply(header[array->word], array->size) : 0;
}

void WarnOfLegacy() {
    // Never reset, so the message appears once in the life of the process, however many such
    // commands come.
    static bool told = false;
    if (!std::exchange(told, true)) {
        Msg_AppendAndPost(
            MsgSeverity::Warning,
            "@&!*@*@(msg.svga3d.legacy3D)The display driver is not synchronized with the current "
            "virtual machine display hardware. Press Alt-Tab to switch back to the desktop and "
            "exit the 3D application. Then upgrade %s.",
            "Zorvan Tools");
    }
}

// ---- The table ---------------------------------------------------------------------------------

struct Command {
    const SVGACmdRow* row = nullptr;
    // Refused until BuildTable has run, and for good where an id has no row.
    SVGACmdStatus access = SVGACmdStatus::Refused;
};
using Table = std::array<Command, kSVGACommandsEnd>;

// The first call gathers the rows, and rows registered after it are not seen. So it must not come
// before all statics are built. The table keeps pointers into the registered spans, whose arrays
// must therefore stay where they are.
Table& Commands() {
    static Table& table = *new Table([] {
        Table rows;
        for (const SVGACmdRows* part = SVGACmdRows::First(); part != nullptr; part = part->Next()) {
            for (const SVGACmdRow& row : part->Rows()) {
                // An id belongs to one row at most; a second row would silently replace the first.
                VERIFY(row.id < rows.size() && rows[row.id].row == nullptr);
                rows[row.id].row = &row;
            }
        }
        return rows;
    }());
    return table;
}

const SVGACmdRow* FindRow(uint32_t id) {
    return id < kSVGACommandsEnd ? Commands()[id].row : nullptr;
}

// Goes by the range alone, so a 3D command without a row still has a known length and can be
// skipped.
bool Is3D(uint32_t id) { return id >= kSVGAFirstCommand3D && id < kEndOf3D; }

SVGACmdStatus Decide(bool isOffered) {
    return isOffered ? SVGACmdStatus::Done : SVGACmdStatus::Refused;
}
// For commands that draw: they wait while another renderer runs.
SVGACmdStatus DecideDrawing(bool isOffered) {
    // Retry is only for what is offered. A command that isn't offered is refused at once, as
    // another renderer would not change that.
    return isOffered && !renderMainIn.has3D ? SVGACmdStatus::Retry : Decide(isOffered);
}

// Judges by the registers, the FIFO's capabilities and the running renderer as they are at this
// moment. The result is stored, so a change in any of these takes effect only with the next
// BuildTable.
SVGACmdStatus GetAccess(SVGACmdNeeds needs) {
    const SVGAShared& svga = *svgaUser.shared;
    const bool has3D = svga.Has(SVGA_CAP_3D);
    const bool hasGB = svgaUser.gbObjects;
    const bool hasDX = svga.Has(SVGA_CAP_DX);
    const auto hasCap2 = [&](SVGACapability2 bit) { return (svga.Get(SVGA_REG_CAP2) & bit) != 0; };
    // One of the given bits is enough: ScreenObject passes two, and a FIFO with either of them
    // will do.
    const auto hasFifo = [&](uint32_t bits) {
        return svgaUser.fifoExtended && (svgaUser.fifoCaps & bits) != 0;
    };
    const auto hasExtendedFifo = [&](uint32_t bits) {
        return svga.Has(SVGA_CAP_EXTENDED_FIFO) && hasFifo(bits);
    };
    switch (needs) {
        case SVGACmdNeeds::Nothing:
            return SVGACmdStatus::Done;
        case SVGACmdNeeds::RectCopy:
            return Decide(svga.Has(SVGA_CAP_RECT_COPY));
        case SVGACmdNeeds::Cursor:
            return Decide(svga.Has(SVGA_CAP_CURSOR));
        case SVGACmdNeeds::AlphaCursor:
            return Decide(svga.Has(SVGA_CAP_ALPHA_CURSOR));
        case SVGACmdNeeds::AccelFront:
            return Decide(hasExtendedFifo(SVGA_FIFO_CAP_ACCEL_FRONT));
        case SVGACmdNeeds::Fence:
            return Decide(svgaUser.fifoExtended);
        case SVGACmdNeeds::Escape:
            return Decide(hasExtendedFifo(SVGA_FIFO_CAP_ESCAPE));
        case SVGACmdNeeds::ScreenObject:
            return Decide(hasFifo(SVGA_FIFO_CAP_SCREEN_OBJECT | SVGA_FIFO_CAP_SCREEN_OBJECT_2));
        case SVGACmdNeeds::GMR2:
            return Decide(svga.Has(SVGA_CAP_GMR2) && hasFifo(SVGA_FIFO_CAP_GMR2));
        case SVGACmdNeeds::GuestBacked:
            return Decide(hasGB);
        // This case and GuestBacked3D exclude each other: with guest-backed objects on, the
        // host-backed commands are refused and not delayed.
        case SVGACmdNeeds::HostBacked3D:
            return DecideDrawing(has3D && !hasGB);
        case SVGACmdNeeds::Renderer3D:
            return DecideDrawing(has3D);
        case SVGACmdNeeds::GuestBacked3D:
            return DecideDrawing(has3D && hasGB);
        case SVGACmdNeeds::Any3DOrGuestBacked:
            return Decide(has3D || hasGB);
        case SVGACmdNeeds::Capability3D:
            return Decide(has3D);
        case SVGACmdNeeds::DX:
            return Decide(hasDX);
        case SVGACmdNeeds::DX3D:
            return DecideDrawing(has3D && hasDX);
        case SVGACmdNeeds::DXContext:
            return DecideDrawing(has3D && SVGA3d_GetDevCap(SVGA3D_CAP_DXCONTEXT) != 0);
        case SVGACmdNeeds::SM41:
            return DecideDrawing(has3D && SVGA3d_GetDevCap(SVGA3D_CAP_SM41) != 0);
        case SVGACmdNeeds::LogicOps:
            return DecideDrawing(has3D && SVGA3d_GetDevCap(SVGA3D_CAP_LOGICOPS) != 0);
        case SVGACmdNeeds::PriorityQueue:
            return Decide(svga.Has(SVGA_CAP_HP_CMD_QUEUE));
        case SVGACmdNeeds::GrowOTable:
            return Decide(hasCap2(SVGA_CAP2_GROW_OTABLE));
        case SVGACmdNeeds::IntraSurfaceCopy:
            return Decide(hasCap2(SVGA_CAP2_INTRA_SURFACE_COPY));
        case SVGACmdNeeds::DX2:
            return Decide(hasCap2(SVGA_CAP2_DX2));
        case SVGACmdNeeds::DX23D:
            return DecideDrawing(has3D && hasCap2(SVGA_CAP2_DX2));
        case SVGACmdNeeds::Development: {
            constexpr uint32_t kCommands = 0x4;
            return Decide((svga.Get(SVGA_REG_DEVEL_CAP) & kCommands) != 0);
        }
        case SVGACmdNeeds::Never:
            return SVGACmdStatus::Refused;
    }
    NOT_REACHED();
}

}  // namespace

// Puts itself at the head of the list. The list keeps the object's address, so it must neither
// move nor end while the table may still be built.
SVGACmdRows::SVGACmdRows(std::span<const SVGACmdRow> rows)
    : rows_(rows), next_(std::exchange(first, this)) {}

const SVGACmdRows* SVGACmdRows::First() { return first; }

// Only the answers are computed anew; the rows stay as they were gathered.
void SVGACmdReader_BuildTable() {
    for (Command& command : Commands()) {
        if (command.row != nullptr) {
            command.access = GetAccess(command.row->needs);
        }
    }
}

// ---- Lengths -----------------------------------------------------------------------------------

uint32_t SVGACmdReader_HeaderWords(uint32_t id) {
    if (Is3D(id)) {
        return 1;
    }
    if (IsLegacy(id)) {
        return kLegacyHeaders[id - kFirstLegacy];
    }
    const SVGACmdRow* const row = FindRow(id);
    return row != nullptr ? row->fixedWords : 0;
}

uint32_t SVGACmdReader_CountMore(uint32_t id, std::span<const uint32_t> header) {
    if (Is3D(id)) {
        // The size is in bytes and rounded down to words: 12 gives 3, and so does 14.
        return header[0] / sizeof header[0];
    }
    if (IsLegacy(id)) {
        return CountLegacy(id, header);
    }
    const SVGACmdRow* const row = FindRow(id);
    return row != nullptr && row->countMore != nullptr ? row->countMore(header) : 0;
}

// ---- Running -----------------------------------------------------------------------------------

SVGACmdStatus SVGACmdReader_Check(uint32_t id) {
    if (IsLegacy(id)) {
        WarnOfLegacy();
    }
    const SVGACmdStatus access =
        id < kSVGACommandsEnd ? Commands()[id].access : SVGACmdStatus::Refused;
    if (access == SVGACmdStatus::Retry) {
        // Posted each time a waiting command is checked again, until BuildTable finds a renderer
        // with 3D.
        SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_3D_ACTIVE);
    }
    return access;
}

SVGACmdStatus SVGACmdReader_Run(uint32_t id, std::span<const uint32_t> words) {
    // There must be a row, which holds for ids that passed the check: only those with a row ever
    // get an answer other than Refused.
    const SVGACmdRow& row = *FindRow(id);
    // The size word of a 3D command is dropped, so that its function sees the fields alone: {8, a,
    // b} becomes {a, b}. Other commands keep their header.
    const std::span<const uint32_t> body = words.subspan(Is3D(id) ? 1 : 0);
    // The guest chooses the size of a 3D command, so a body shorter than its fixed part is refused
    // before the function reads it. A longer one is passed on whole.
    return row.run != nullptr && body.size() >= row.fixedWords ? row.run({id, body})
                                                               : SVGACmdStatus::Refused;
}
