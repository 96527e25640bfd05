/*
 * Finds out for each command id how long the command is, whether the guest may use it now, and
 * what runs it. SVGACmdRows objects link their rows into a list while the program starts, and the
 * first use of Entries makes one table from them. SVGACmdReader_BuildTable then sets the access of
 * each row from the adapter's capabilities, and this holds until it is called again.
 * SVGACmdReader_Find hands out an entry, and SVGACmdReader_Run checks access and length before it
 * calls the handler.
 */
#include "devices/svga/cmd/svgaCmdReader.h"

#include <array>
#include <utility>

#include "devices/svga/cmd/svgaFifo.h"
#include "devices/svga/cmd/svgaLongCommand.h"
#include "devices/svga/objects/svga3d.h"
#include "lib/panic/panic.h"
#include "lib/svga/svga3dCaps.h"
#include "lib/svga/svga3dSize.h"
#include "lib/user/msg.h"
#include "mks/swb/renderMain.h"

namespace {

// Head of the list. It is null before any constructor runs, so the rows of different sources can
// be linked in whatever order they are constructed.
SVGACmdRows* first;

// ---- An older 3D interface ---------------------------------------------------------------------

// Nobody serves its commands any more. They are skipped, for which their lengths must be known.
constexpr uint32_t kFirstLegacy = 1000;
// The words of each header by id, counted from kFirstLegacy: 36 values, for 1000 to 1035. IsLegacy
// takes its limit from this length.
constexpr uint8_t kLegacyHeaders[] = {8, 1,  7, 4, 4, 5, 2,  4,  5, 2, 4,  5,  //
                                      1, 18, 3, 2, 5, 2, 19, 31, 3, 5, 6,  6,  //
                                      2, 5,  7, 4, 3, 2, 2,  8,  2, 3, 15, 5};

// A word of the header counts what follows, in pieces of `size` words.
template <size_t word, uint32_t size>
uint32_t CountPieces(std::span<const uint32_t> header) {
    // The word must lie within the header of that command. For 1002 the header has 7 words and the
    // count is in word 6, the last one; a count of 3 there means 18 more words.
    return SVGA3dSize_Multiply(header[word], size);
}

// Words 2 to 7 hold a count for each of six faces, and each piece counted takes 5 words. Counts of
// 4, 0, 0, 0, 0, 0 make 20 more words. The sums go through the SVGA3dSize functions because the
// guest chooses the counts.
uint32_t CountTextures(std::span<const uint32_t> header) {
    constexpr size_t kFaces = 6;
    uint32_t count = 0;
    for (const uint32_t ofFace : header.subspan(2, kFaces)) {
        count = SVGA3dSize_Add(count, ofFace);
    }
    return SVGA3dSize_Multiply(count, 5);
}

// Only commands with a variable part are listed; for the others the header is the whole length.
constexpr struct {
    uint32_t id;
    uint32_t (*countMore)(std::span<const uint32_t> header);
} kLegacyCounts[] = {
    {1000, CountTextures},     {1002, CountPieces<6, 6>}, {1003, CountPieces<3, 6>},
    {1004, CountPieces<3, 6>}, {1015, CountPieces<1, 2>}, {1017, CountPieces<1, 3>},
    {1023, CountPieces<5, 4>}, {1024, CountPieces<1, 6>}, {1027, CountPieces<3, 1>},
    {1032, CountPieces<1, 1>}, {1033, CountPieces<2, 1>},
};

bool IsLegacy(uint32_t id) {
    return id >= kFirstLegacy && id < kFirstLegacy + std::size(kLegacyHeaders);
}

void WarnOfLegacy() {
    static bool told = false;
    // The mark is set as it is read, so the message appears once in the life of the process,
    // however many old commands come.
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

// Ids from kSVGAFirstCommand3D up to here have their size behind them, whether they exist or not.
constexpr uint32_t kEndOf3D = 3000;
using Table = std::array<SVGACmdEntry, kEndOf3D>;

// The size is in bytes and doesn't include its own word: 12 means 3 more words.
uint32_t CountOf3D(std::span<const uint32_t> header) { return header[0] / sizeof header[0]; }

Table MakeTable() {
    Table entries;
    for (uint32_t i = 0; i < std::size(kLegacyHeaders); i++) {
        entries[kFirstLegacy + i].headerWords = kLegacyHeaders[i];
    }
    for (const auto& legacy : kLegacyCounts) {
        entries[legacy.id].countMore = legacy.countMore;
    }
    // Ids without a row get a length as well, so that an unknown command can be skipped and the
    // next one found.
    for (uint32_t id = kSVGAFirstCommand3D; id < kEndOf3D; id++) {
        entries[id] = {.headerWords = 1, .countMore = CountOf3D};
    }
    for (const SVGACmdRows* part = SVGACmdRows::First(); part != nullptr; part = part->Next()) {
        for (const SVGACmdRow& row : part->Rows()) {
            // Stops at an id outside the range and at one that two rows claim, as one of them
            // would silently lose.
            VERIFY(row.id < kSVGACommandsEnd && entries[row.id].row == nullptr);
            SVGACmdEntry& entry = entries[row.id];
            entry.row = &row;
            // Only 2D commands take their length from the row. A 3D command keeps the length from
            // its size word, and SVGACmdReader_Run compares that with the row.
            if (row.id < kSVGACommands2D) {
                VERIFY(row.fixedWords <= kSVGAMaxHeaderWords);
                entry.headerWords = static_cast<uint8_t>(row.fixedWords);
                entry.countMore = row.countMore;
            }
        }
    }
    return entries;
}

Table& Entries() {
    // Made on the first call, which must come after all rows have been linked, since later ones
    // would be missing. It is never destroyed, so entries that were handed out stay valid.
    static Table& table = *new Table(MakeTable());
    return table;
}

SVGACmdStatus Decide(bool isOffered) {
    return isOffered ? SVGACmdStatus::Done : SVGACmdStatus::Refused;
}
// For commands that draw: they wait while another renderer runs.
SVGACmdStatus DecideDrawing(bool isOffered) {
    // Waiting helps only a command that is offered. One that isn't is refused at once, whatever
    // the renderer does.
    return isOffered && !renderMainIn.has3D ? SVGACmdStatus::Retry : Decide(isOffered);
}

SVGACmdStatus GetAccess(SVGACmdNeeds needs) {
    const SVGAShared& svga = *svgaUser.shared;
    const bool has3D = svga.Has(SVGA_CAP_3D);
    const bool hasGB = svgaUser.gbObjects;
    const bool hasDX = svga.Has(SVGA_CAP_DX);
    const auto hasCap2 = [&](SVGACapability2 bit) { return (svga.Get(SVGA_REG_CAP2) & bit) != 0; };
    const auto hasFifo = [&](uint32_t bits) {
        // One of the bits is enough: a screen object needs either of its two capabilities.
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
            // The device capability is asked for only when there is 3D at all.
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

// Each object puts itself in front of the list. It keeps only a view of the rows, and the table
// points at them, so the array must live as long as the program.
SVGACmdRows::SVGACmdRows(std::span<const SVGACmdRow> rows)
    : rows_(rows), next_(std::exchange(first, this)) {}

const SVGACmdRows* SVGACmdRows::First() { return first; }

void SVGACmdReader_BuildTable() {
    for (SVGACmdEntry& entry : Entries()) {
        // Entries without a row keep their initial access. That must never be Done, because
        // SVGACmdReader_Run uses the row then.
        if (entry.row != nullptr) {
            entry.access = GetAccess(entry.row->needs);
        }
    }
}

const SVGACmdEntry& SVGACmdReader_Find(uint32_t id) {
    // Static, because a reference to it is returned for ids from 3000 on.
    static constexpr SVGACmdEntry kUnknown;
    return id < kEndOf3D ? Entries()[id] : kUnknown;
}

SVGACmdStatus SVGACmdReader_Run(const SVGACmdEntry& entry, uint32_t id,
                                std::span<const uint32_t> words) {
    if (entry.access != SVGACmdStatus::Done) {
        // The command stays to be tried again, and the request asks for 3D to become active, for
        // which it waits.
        if (entry.access == SVGACmdStatus::Retry) {
            SVGAThread_PostRequest(svgaUser.shared, SVGA_REQUEST_3D_ACTIVE);
            return entry.access;
        }
        if (IsLegacy(id)) {
            WarnOfLegacy();
        }
        SVGALongCommand_Ended();
        return entry.access;
    }
    const SVGACmdRow& row = *entry.row;
    // For 3D commands the first word is the size, which handlers don't get to see.
    const std::span<const uint32_t> body = words.subspan(id >= kSVGAFirstCommand3D ? 1 : 0);
    // Handlers read their fixed part without checking its length, so a short command must be
    // stopped here. A longer one passes only if the row allows it.
    const bool fits = row.isExact ? body.size() == row.fixedWords : body.size() >= row.fixedWords;
    const SVGACmdStatus status =
        row.run != nullptr && fits ? row.run({id, body}) : SVGACmdStatus::Refused;
    // After Retry the same command comes again, so it hasn't ended yet. Done and Refused both end
    // it.
    if (status != SVGACmdStatus::Retry) {
        SVGALongCommand_Ended();
    }
    return status;
}
